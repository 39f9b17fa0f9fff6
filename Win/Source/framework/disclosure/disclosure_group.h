#pragma once

#include <vector>

#include "Win/Source/framework/controls/mode_button.h"

// Sections of a window that the user opens and closes. Buttons and groups are members of their window.

// From a disclosure button to its parent: wParam is the button (a CWnd*), lParam its mode.
constexpr UINT kMessageDisclosure = 1536;
// In place of a control's number.
constexpr int kNoControl = -1;

// The triangle at the head of a group; its mode is whether the group is open. Its control is an owner-drawn
// button.
class CDisclosureButton : public CModeButton {
public:
    void DrawItem(DRAWITEMSTRUCT* item) override;

protected:
    const MessageMap& GetMessageMap() const override;

private:
    bool OnClicked();
};

// A named set of controls of one window. Members are named by the window and stay visible in a closed group;
// the manager adds the other controls by their position.
class CIDTypeGroup {
public:
    virtual ~CIDTypeGroup() = default;

    virtual void Init(const CString& name, CWnd* owner, const std::vector<int>& memberIds);
    const CString& GetName() const { return m_name; }
    CWnd* GetOwner() const { return m_owner; }
    // The first one for -1; kNoControl when there is none.
    int GetMemberId(int index) const;
    virtual bool Contains(int id) const;
    // A control that stays hidden, and that the group neither enables nor disables.
    virtual void AddSuppressed(int id);

    // Both in the owner's client area unless `screen`. The first is what closing the group frees: all its
    // controls, less the height of the header. The second is its members.
    virtual CRect GetExpandedRect(bool screen) const;
    virtual CRect GetRect(bool screen) const;
    // On the screen.
    virtual CRect GetHeaderRect() const;

    virtual bool IsExpanded() const { return true; }
    virtual void Toggle() {}
    // Shows or hides the controls and resizes the owner, after the state changed.
    virtual void ApplyState() {}

    // ---- For the manager

    void AddControl(const CWnd& control);
    void MoveControls(int dy);
    bool IsShown() const;
    void ShowMembers(bool show);
    // Also decides whether the Tab key stops at them.
    void EnableControls(bool enable);

protected:
    void ShowContent(bool show);

private:
    bool IsSuppressed(const CWnd& control) const;
    std::vector<CWnd*> GetMembers() const;
    std::vector<CWnd*> GetControls() const;
    CRect Unite(const std::vector<CWnd*>& controls, bool screen) const;

    CString m_name;
    CWnd* m_owner = nullptr;
    std::vector<int> m_memberIds;
    std::vector<int> m_suppressedIds;
    // By handle, since labels share one number.
    std::vector<HWND> m_controls;
};

// A group whose first member is its CDisclosureButton.
class CDisclosureGroup : public CIDTypeGroup {
public:
    void Init(const CString& name, CWnd* owner, const std::vector<int>& memberIds) override;
    int GetButtonId() const { return m_buttonId; }

    CRect GetHeaderRect() const override;
    bool IsExpanded() const override;
    void Toggle() override;
    void ApplyState() override;

private:
    CDisclosureButton* GetButton() const;

    int m_buttonId = kNoControl;
};
