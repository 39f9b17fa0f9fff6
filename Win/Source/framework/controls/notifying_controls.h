#pragma once

#include "platform/window/controls/scroll_bar.h"
#include "platform/window/controls/spin_button.h"

// Sliders and spin buttons that tell their parent when the user lets go, so that expensive work is done once
// and not at every step.

// Sent to the parent with the control (a CWnd*) as wParam.
constexpr UINT kMessageSliderReleased = 30331;
constexpr UINT kMessageSpinReleased = WM_USER + 100;

class CNotifySliderCtrl : public CSliderCtrl {
protected:
    void OnKeyUp(UINT key, UINT repeatCount, UINT flags) override;
    void OnLButtonUp(UINT flags, CPoint point) override;
    virtual void OnReleased();
};

class CNotifySpinButtonCtrl : public CSpinButtonCtrl {
protected:
    void OnLButtonUp(UINT flags, CPoint point) override;
};

// A slider of the colour correction window. In a parent that is no Owner it is a plain slider.
class CExSliderCtrl : public CNotifySliderCtrl {
public:
    // A second base class of the parent.
    class Owner {
    public:
        virtual ~Owner() = default;
        // Applies the window's values, with this slider as the control that changes.
        virtual void OnSliderChanged(UINT sliderId) = 0;
    };

    // As if the user had let go; only the four sliders of the colour amounts and the saturation do it.
    virtual void NotifyChange();

protected:
    void OnKeyDown(UINT key, UINT repeatCount, UINT flags) override;
    void OnReleased() override;
};
