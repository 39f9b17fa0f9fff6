#pragma once

#include "platform/window/controls/scroll_bar.h"

// A slider of the corrections page. While the user holds it, the page adjusts the preview in real time; when
// it is let go the preview is rendered anew. In a parent that is no Page it is a plain slider.
class CFeedBackSliderCtrl : public CSliderCtrl {
public:
    enum class Index { None = -1, Contrast, Brightness, Saturation };

    // A second base class of the corrections page.
    class Page {
    public:
        virtual ~Page() = default;
        virtual void SetAdjusting(bool adjusting) = 0;
        // For contrast and brightness.
        virtual void BeginCurveChange(Index index) = 0;
        virtual void OnContrastChange() = 0;
        virtual void OnBrightnessChange() = 0;
        virtual void OnSliderKeyDown(UINT key, UINT repeatCount, UINT flags) = 0;
        virtual void OnSliderKeyUp(UINT key, UINT repeatCount, UINT flags) = 0;
    };

    explicit CFeedBackSliderCtrl(Index index = Index::None) : m_index(index) {}
    void SetIndex(Index index) { m_index = index; }
    Index GetIndex() const { return m_index; }

    // Tells the page that the value changed.
    void NotifyParentPage();

protected:
    void OnLButtonDown(UINT flags, CPoint point) override;
    void OnLButtonUp(UINT flags, CPoint point) override;
    void OnKeyDown(UINT key, UINT repeatCount, UINT flags) override;
    void OnKeyUp(UINT key, UINT repeatCount, UINT flags) override;

private:
    // Null also while the program quits.
    Page* GetPage() const;

    Index m_index;
};
