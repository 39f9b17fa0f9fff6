#pragma once

// A label with a level, which a double click opens for editing in place. Its parent owns it, and takes part
// through the messages below, whose wParam is the label (a CStaticDblClkAware*).

#include <optional>

#include "Win/Source/tools/histogram/levels.h"
#include "platform/window/controls/edit.h"
#include "platform/window/controls/static.h"

enum LabelMessage : UINT {
    // Posted after the label has taken a new text.
    kMessageLabelChanged = 7892,
    // lParam points to an int for the answer.
    kMessageLabelMinimum = 7893,
    kMessageLabelMaximum = 7894,
    kMessageLabelEditEnds = 7895,
    kMessageLabelEditBegins = 7896,
};

class CStaticDblClkAware;

class CEditFocusAware : public CEdit {
public:
    explicit CEditFocusAware(CStaticDblClkAware& label) : m_label(label) {}

protected:
    void OnKillFocus(CWnd* winner) override;

private:
    CStaticDblClkAware& m_label;
};

class CStaticDblClkAware : public CStatic {
public:
    void SetMark(LevelMark mark, int channel) { m_mark = mark, m_channel = channel; }
    LevelMark GetMark() const { return m_mark; }
    int GetChannel() const { return m_channel; }

    // Without it the label takes stops, as long as there is a camera to convert them.
    void SetDigitsOnly(bool digitsOnly);
    void SetVisible(bool visible);
    // What the user is typing stays.
    void SetText(const CString& text);
    void ShowLevel(int level);
    // Of the label's text; it may lie outside 0 to 255.
    int GetLevel() const { return ToLevel(GetWindowText()); }

    void BeginEdit();
    void EndEdit();
    // The label takes the typed text unchecked, and the parent is not told.
    void CloseEditor();

protected:
    void OnLButtonDblClk(UINT flags, CPoint point) override;

private:
    bool CreateEditor();
    void HideEditor();
    LRESULT TellParent(LabelMessage message, LPARAM lParam = 0);
    // Null while the label shows levels.
    const CCamera* GetCamera() const;
    int ToLevel(const CString& text) const;
    // The text itself or the limit that it passes; nothing when it is no number.
    std::optional<CString> Check(const CString& text) const;

    LevelMark m_mark = LevelMark::None;
    int m_channel = -1;
    bool m_visible = true;
    bool m_digitsOnly = true;
    bool m_editing = false;
    MarkRange m_range;
    CEditFocusAware m_editor{*this};
};

// The camera whose tone curve turns levels into stops: the selected one, or the one that develops files. Null
// when neither is ready.
const CCamera* GetCameraForStops();
