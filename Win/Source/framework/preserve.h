#pragma once

#include "platform/window/controls/combo_box.h"

// Keeps something of a control over a scope in which the control is filled anew.
template <class Control>
class CPreserve {
public:
    explicit CPreserve(Control* control) : m_control(control) {}
    virtual ~CPreserve() = default;
    CPreserve(const CPreserve&) = delete;
    CPreserve& operator=(const CPreserve&) = delete;

    virtual void Save() {}
    virtual void Restore() {}

protected:
    Control* const m_control;
};

// The position of the selected item. When there are too few items afterwards, the first one is selected.
class CPreserveComboItem final : public CPreserve<CComboBox> {
public:
    // Without a combo box it does nothing.
    explicit CPreserveComboItem(CComboBox* comboBox) : CPreserve(comboBox) { Save(); }
    ~CPreserveComboItem() override { Restore(); }

    void Save() override {
        if (m_control) m_selected = m_control->GetCurSel();
    }
    void Restore() override {
        const int count = m_control ? m_control->GetCount() : 0;
        if (count > 0) m_control->SetCurSel(m_selected >= 0 && m_selected < count ? m_selected : 0);
    }

private:
    int m_selected = -1;
};
