#pragma once

#include "platform/window/controls/button.h"

class CProgressCtrl;

// Paints the filled part of another progress control, in that control, whenever it is painted itself.
class CThemeProgressCtrl : public CButton {
public:
    // Not owned; null for none.
    void SetProgressCtrl(CProgressCtrl* progress) { m_progress = progress; }
    // In the attached control's client area.
    CRect GetFilledRect() const;

protected:
    void OnPaint() override;

private:
    CProgressCtrl* m_progress = nullptr;
};
