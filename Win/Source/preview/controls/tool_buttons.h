#pragma once

// The form's buttons that open and close other windows. Each stands for a command of the main menu.

#include <cstdint>

#include "platform/window/window.h"

class CPanelLayout;

// Where a tool window has a button, its ToolKind has the same number.
enum class ToolButton : int {
    Gradations = 0,
    Histogram = 1,
    ColorCorrection = 2,
    Texture = 3,
    BatchScan = 4,
    Import = 5,
    Detail = 6,
    Thumbnails = 7,
    Exposure = 8,
    ColorInfo = 9,
    ScanToRawFile = 11,
};

class CToolButtons {
public:
    CToolButtons(CWnd& form, CPanelLayout& layout) : m_form(form), m_layout(layout) {}

    // Runs the command of a button; false when the control is none of them.
    bool OnClicked(UINT controlId);
    static void RunCommand(ToolButton button);
    static bool HasWindow(ToolButton button);

    // All ignore a number that has no button.
    void Check(ToolButton button, bool checked);
    // A hidden button is disabled and unchecked, and one whose window does not exist is grey.
    void Offer(ToolButton button, bool offered);
    // Those that every device has.
    void OfferCommon();

private:
    CWnd* GetControl(ToolButton button) const;

    CWnd& m_form;
    CPanelLayout& m_layout;
    UINT m_lastClicked = 0;
    std::uint64_t m_lastClickTime = 0;
};
