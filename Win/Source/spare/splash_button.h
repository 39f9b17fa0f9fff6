#pragma once

#include "platform/window/controls/button.h"

// A picture with two lines of text at its lower right and a status line at its lower left.
class CSplashButton : public CBitmapButton {
public:
    void SetLines(const CString& first, const CString& second);
    // Shows at once, also while no messages are delivered.
    void SetStatusText(const CString& text);
    void DrawItem(DRAWITEMSTRUCT* item) override;

private:
    CString m_firstLine;
    CString m_secondLine;
    CString m_statusLine;
};
