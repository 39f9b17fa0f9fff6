/*
 * Ties a disclosure manager to the life of a dialog. OnInitDialog lets the base class set up
 * first, then has the derived class attach its controls and create the manager, which collects the
 * controls and closes the groups. Later a disclosure message leads through WindowProc to the group
 * of the button that sent it. The manager goes away with the window, so the methods here check for
 * null.
 */
#pragma once

#include <memory>

#include "Win/Source/framework/disclosure/disclosure_manager.h"
#include "Win/Source/framework/windows/window_functions.h"

// Gives a dialog or a tool window groups that open and close. All are closed at first.
template <class Dialog>
class CDisclosureWindow : public Dialog {
public:
    using Dialog::Dialog;

    bool OnInitDialog() override {
        const bool result = Dialog::OnInitDialog();
        InitDisclosureGroups();
        SetupDisclosure();
        SetProgramIcon(*this);
        return result;
    }

    virtual void SetAllGroupsExpanded(bool expanded) {
        for (int index = 0; m_disclosure && index < m_disclosure->GetGroupCount(); ++index)
            m_disclosure->SetGroupExpanded(index, expanded);
    }
    virtual void ToggleGroupOfButton(int buttonId) {
        CDisclosureGroup* group = m_disclosure ? m_disclosure->FindGroupByButton(buttonId) : nullptr;
        // An id that belongs to no group's button changes nothing.
        if (group) m_disclosure->ToggleGroup(true, *group);
    }
    bool IsGroupExpanded(int index) const { return m_disclosure && m_disclosure->IsGroupExpanded(index); }
    void ApplyStoredStates(bool apply) {
        if (apply && m_disclosure) m_disclosure->ApplyStoredStates();
    }

protected:
    // Attaches the window's controls, the disclosure buttons among them.
    virtual void InitDisclosureGroups() = 0;
    // A manager with the window's groups registered.
    virtual std::unique_ptr<CDisclosureManager> CreateDisclosureManager() = 0;

    virtual void SetupDisclosure() {
        m_disclosure = CreateDisclosureManager();
        // Controls are matched to headers by position, so this has to happen while the groups
        // still lie as in the template, before the next line closes them.
        if (m_disclosure) m_disclosure->CollectControls();
        SetAllGroupsExpanded(false);
    }
    virtual void OnDestroyDisclosure() {
        // The base class still finds the manager in place while it handles the message.
        Dialog::OnDestroy();
        m_disclosure.reset();
    }
    // Null while there is no window.
    CDisclosureManager* GetDisclosureManager() const { return m_disclosure.get(); }

    void OnDestroy() override { OnDestroyDisclosure(); }
    LRESULT WindowProc(UINT message, WPARAM wParam, LPARAM lParam) override {
        // The parameter carries a pointer to the button's window; without one the message is left
        // to the base class.
        if (message != kMessageDisclosure || !wParam) return Dialog::WindowProc(message, wParam, lParam);
        ToggleGroupOfButton(static_cast<int>(FromParameter<CWnd>(wParam)->GetDlgCtrlID()));
        return 0;
    }

private:
    std::unique_ptr<CDisclosureManager> m_disclosure;
};
