#include "Win/Source/framework/controls/notifying_controls.h"

namespace {

constexpr UINT kFirstColorSlider = 1083;
constexpr UINT kLastColorSlider = 1086;

void TellParent(CWnd* control, UINT message) {
    if (const CWnd* parent = control->GetParent())
        parent->SendMessage(message, reinterpret_cast<WPARAM>(control));
}

}  // namespace

void CNotifySliderCtrl::OnKeyUp(UINT key, UINT repeatCount, UINT flags) {
    CSliderCtrl::OnKeyUp(key, repeatCount, flags);
    OnReleased();
}

void CNotifySliderCtrl::OnLButtonUp(UINT flags, CPoint point) {
    CSliderCtrl::OnLButtonUp(flags, point);
    OnReleased();
}

void CNotifySliderCtrl::OnReleased() {
    TellParent(this, kMessageSliderReleased);
}

void CNotifySpinButtonCtrl::OnLButtonUp(UINT flags, CPoint point) {
    CSpinButtonCtrl::OnLButtonUp(flags, point);
    TellParent(this, kMessageSpinReleased);
}

void CExSliderCtrl::NotifyChange() {
    if (GetDlgCtrlID() >= kFirstColorSlider && GetDlgCtrlID() <= kLastColorSlider) OnReleased();
}

void CExSliderCtrl::OnKeyDown(UINT key, UINT repeatCount, UINT flags) {
    CSliderCtrl::OnKeyDown(key, repeatCount, flags);
    // The tool window hands navigation and zoom keys on to the preview.
    if (dynamic_cast<Owner*>(GetParent())) GetParent()->SendMessage(WM_KEYDOWN, key);
}

void CExSliderCtrl::OnReleased() {
    if (auto* owner = dynamic_cast<Owner*>(GetParent())) owner->OnSliderChanged(GetDlgCtrlID());
}
