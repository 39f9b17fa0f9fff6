#pragma once

#include <cstdint>

#include "platform/window/controls/button.h"

// Picture buttons that show a mode. The text of the control is never shown: it is the base name of its
// pictures in resources/bitmaps.

// On or off. Pictures: name + "U" off, "D" on, "F" and "DF" with the focus, "X" disabled; the last three may
// be missing.
class CModeButton : public CBitmapButton {
public:
    void SetMode(bool on);
    bool GetMode() const { return m_mode; }
    void ToggleMode() { SetMode(!m_mode); }

protected:
    void PreSubclassWindow() override;

private:
    void LoadPictures();

    bool m_mode = false;
};

// One of several modes. Pictures: name + "_0" and up; while it is pressed it shows the next mode's.
class CMultiModeButton : public CBitmapButton {
public:
    explicit CMultiModeButton(std::int16_t modeCount = 3) : m_modeCount(modeCount) {}

    bool AttachToDialogItem(CWnd* parent, UINT id);
    void SetModeIndex(std::int16_t index);
    std::int16_t GetModeIndex() const { return m_index; }
    void NextMode();
    CString GetBitmapName(int index) const;

private:
    std::int16_t GetNextIndex() const { return static_cast<std::int16_t>((m_index + 1) % m_modeCount); }
    void LoadPictures();

    std::int16_t m_index = 0;
    std::int16_t m_modeCount;
};
