// The owner-drawn menus of the program: menus with the pictures of a tool bar, whose items can also be drawn
// elsewhere, in the lists of combo boxes for example.
#pragma once

#include "platform/window/menus/menu.h"

class BCMenu : public CMenu {
public:
    enum class DrawMode { XP };

    // A menu of this kind, or null.
    static BCMenu* From(CMenu* menu) { return dynamic_cast<BCMenu*>(menu); }

    // Gives the items of this menu and its popups the pictures of the tool bar's commands.
    bool LoadToolbar(std::int32_t resourceId);

    // Draws the item at position `itemID` into the record's rectangle. Whether it is selected, greyed,
    // checked or the default one is the record's to say.
    void DrawItem(const DRAWITEMSTRUCT& item) const;
    bool m_showIconColumn = true;
    bool m_showShortcutColumn = true;

protected:
    std::unique_ptr<CMenu> MakePopup() const override { return std::make_unique<BCMenu>(); }
};
