#pragma once

#include "platform/window/controls/tool_tip.h"
#include "platform/window/drawing/icons.h"
#include "platform/window/frames/status_bar.h"
#include "platform/window/kits/progress_ctrl_x.h"

class CPreviewWindow;

// The main frame's status bar: a message, the approval of the image shown, what the preview does, how far a
// long operation is, and the connected device.
class CSbEx : public CStatusBar {
public:
    enum Pane { kMessagePane, kApprovalPane, kPreviewPane, kProgressPane, kDevicePane };
    // What the device pane tells; it is empty for all other numbers.
    enum DeviceState { kNoText = 2, kCameraOnline = 3, kScannerOnline = 5, kControllerOnline = 8 };

    CSbEx();
    ~CSbEx() override;

    bool Create(CWnd* frame);

    // Sets all panes; -1 gives the first one its usual width. The progress bars and the tool tip are made
    // only when the preview window is ready for them.
    void SetPaneLayout(int firstPaneWidth, bool createChildren);

    // The user can change the approval of an image that comes from a file.
    void SetApprovalState(bool approved);
    bool IsApproved() const { return m_bApproved; }

    // The text names the device.
    void SetDeviceText(const char* text, int state, bool force);
    int GetDeviceState() const { return m_nDeviceState; }
    CString GetDevicePaneText() const;

    // Position -1 or 0 shows nothing.
    void SetProgress(const char* text, int range, bool hide, int position);

    void StartPreviewAnimation(const char* text);
    void StepPreviewAnimation();
    void StopPreviewAnimation();
    bool IsPreviewAnimating() const { return m_bPreviewAnimating; }

    void DrawItem(DRAWITEMSTRUCT* item) override;

protected:
    void OnSize(UINT type, int width, int height) override;
    void OnDestroy() override;
    void OnLButtonDown(UINT flags, CPoint point) override;
    void OnLButtonUp(UINT flags, CPoint point) override;
    void OnMouseMove(UINT flags, CPoint point) override;
    void OnMouseLeave() override;

private:
    void CreateChildren();
    void CreateProgressBar(CProgressCtrlX& bar, UINT id, Pane pane, COLORREF end);
    void PlaceToolTip();
    void RedrawPane(Pane pane);
    CRect GetToggleRect() const;
    void SetToggle(bool hot, bool pressed);
    void EnableToggle();
    void ToggleApproval();
    void DrawApprovalButton(CDC& dc) const;
    void DrawButtonFrame(CDC& dc, const CRect& button) const;
    void DrawDeviceState(CDC& dc, const CRect& pane) const;

    CString m_strProgressText;
    int m_progressRange = -1;
    int m_progressPosition = -1;
    bool m_progressShown = false;

    CString m_strDeviceText;
    int m_nDeviceState = 0;

    bool m_bApproved = false;
    bool m_bToggleHot = false;
    bool m_bTogglePressed = false;
    bool m_bToggleDisabled = true;

    bool m_bPreviewAnimating = false;
    std::uint32_t m_animationStart = 0;

    CToolTipCtrl m_toolTip;
    CProgressCtrlX m_previewBar;
    CProgressCtrlX m_progressBar;
};
