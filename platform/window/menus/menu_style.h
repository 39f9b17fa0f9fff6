// The look of menus: a column with pictures and ticks, the text, its shortcut, and a lighter bar
// on the chosen item. Lists that show menu items draw them with it too.
#pragma once

#include <QStyleOptionMenuItem>

#include "platform/window/native/look_style.h"

struct MenuColumns {
    bool icons = true;
    bool shortcuts = true;
};

void DrawMenuItem(QPainter& painter, const QStyleOptionMenuItem& item, MenuColumns columns);

class MenuStyle : public LookStyle {
public:
    static MenuStyle* Get();

    void drawControl(ControlElement element, const QStyleOption* option, QPainter* painter,
                     const QWidget* widget) const override;
    QSize sizeFromContents(ContentsType type, const QStyleOption* option, const QSize& contents,
                           const QWidget* widget) const override;
    int pixelMetric(PixelMetric metric, const QStyleOption* option, const QWidget* widget) const override;
};
