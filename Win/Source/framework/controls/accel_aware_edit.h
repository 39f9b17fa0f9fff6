#pragma once

#include "platform/window/controls/edit.h"
#include "platform/window/menus/accelerators.h"

// Text fields of tool windows and forms in which the program's shortcuts keep working. They keep the
// clipboard and undo keys, move by words with Ctrl+Left and Ctrl+Right, and know Ctrl+Q and Ctrl+W.

constexpr std::int32_t kApplicationAccelerators = 111;
// The table of the first call, from then on.
HACCEL LoadEditAccelerators(std::int32_t resourceId = kApplicationAccelerators);

// Where Ctrl+Right and Ctrl+Left lead from a position; words are separated by blanks.
int FindWordEnd(const CString& text, int position);
int FindWordStart(const CString& text, int position);

class CEditAccelNotifier {
public:
    virtual ~CEditAccelNotifier() = default;

    // The window that Ctrl+W closes; not owned.
    void SetOwnerWindow(CWnd* owner) { m_ownerWindow = owner; }

    // Both return true when the key is used up.
    virtual bool FilterMessage(MSG* message);
    virtual bool HandleKeyDown(UINT key, UINT repeatCount, UINT flags, CWnd* parent);
    // Whether the field looks at the key before the shortcuts do: while Ctrl is held.
    virtual bool IsShortcutCandidate(const MSG* message) const;
    // Whether such a key may go on to the shortcuts.
    virtual bool PassesAccelerator(const MSG* message) const;
    // Whether Undo takes back what is typed here. A number's change is one of the picture.
    virtual bool HasOwnUndo() const { return false; }

private:
    CWnd* m_ownerWindow = nullptr;
};

// The field that has the focus, when Undo is for it; otherwise null.
CWnd* GetFocusedFieldToUndo();

// What the plain and the rich field share.
template <class Edit>
class CAccelAwareField : public Edit, public CEditAccelNotifier {
public:
    bool PreTranslateMessage(MSG* message) override;
    bool FilterMessage(MSG* message) override;

protected:
    // The arrow keys that are shortcut candidates; true when handled.
    virtual bool OnCtrlUp() { return false; }
    virtual bool OnCtrlDown() { return false; }
    virtual bool OnCtrlRight();
    virtual bool OnCtrlLeft();

    void OnKeyDown(UINT key, UINT repeatCount, UINT flags) override;

private:
    bool HandleArrowKey(WPARAM key);
};

extern template class CAccelAwareField<CEdit>;
extern template class CAccelAwareField<CRichEditCtrl>;

class CAccelAwareEdit : public CAccelAwareField<CEdit> {
public:
    bool IsNumberField() const override { return true; }
};

// For a name or other words.
class CWordsEdit : public CAccelAwareEdit {
public:
    bool IsNumberField() const override { return false; }
    bool HasOwnUndo() const override { return true; }
};

class CRichAccelAwareEdit : public CAccelAwareField<CRichEditCtrl> {
public:
    // Gets Ctrl+A even when the program's command took it.
    bool PreTranslateMessage(MSG* message) override;
};
