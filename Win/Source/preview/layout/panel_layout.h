#pragma once

// Places the controls and the picture on the preview window's form. Normally the controls stand where the
// template has them. While the picture is maximized the buttons and combo boxes form a narrow column instead,
// which hides itself unless it is locked. The form's controls own it.

#include <vector>

#include "platform/window/frames/view.h"

class CPanelLayout {
public:
    explicit CPanelLayout(CScrollView& form) : m_form(form) {}

    // Notes the controls as the template has made them.
    void Attach();

    // A control that is not in the column keeps the wish until the normal layout is back. Null is ignored.
    void SetShown(CWnd* control, bool show);
    void SetEnabled(CWnd* control, bool enable);
    // Lets a control reach to the right edge that a control, which may be itself, has in the template.
    void Widen(UINT id, UINT overId);

    bool IsMaximized() const { return m_maximized; }
    void SetMaximized(bool maximized);
    bool IsColumnShown() const { return m_maximized && m_columnShown; }
    // A locked column is not hidden.
    void SetToolColumnShown(bool show);
    // The part of the form, from its left edge on, in which the mouse calls the column up.
    bool IsInToolStrip(CPoint screen) const;

    // After the form has changed its size or was scrolled.
    void Arrange();
    // For a timer: closes the gaps in the column, and takes new controls in.
    void ApplyPendingLayout();

private:
    struct ControlLayoutRecord {
        HWND window;
        CRect rect;
        int templateRight;
        bool wantedVisible;
    };

    ControlLayoutRecord* FindLayoutRecord(const CWnd* control);
    bool IsLocked() const;
    void PlaceNormally(const ControlLayoutRecord& record) const;
    std::vector<CWnd*> ListColumnControls() const;
    // Returns the column's right edge.
    int ArrangeColumn();
    void PlacePicture(int left);

    CScrollView& m_form;
    std::vector<ControlLayoutRecord> m_records;
    int m_normalLeft = 0;
    int m_panelHeight = 0;
    // Of a small button.
    CSize m_slot;
    bool m_maximized = false;
    bool m_columnShown = false;
    bool m_layoutPending = false;
};
