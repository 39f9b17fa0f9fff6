#include "Win/Source/shell/frame/sb_ex.h"

#include "Win/Cross/Source/diagnostics/debug_log.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "common/clock.h"
#include "engine/camera/protocol/back_codes.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_correction.h"
#include "platform/window/desktop.h"
#include "platform/window/drawing/dc.h"
#include "platform/window/drawing/look.h"
#include "platform/window/frames/frame.h"

namespace {

constexpr UINT kApprovalIndicator = 7915;
constexpr UINT kProgressIndicator = 7913;
constexpr UINT kDeviceIndicator = 7914;
constexpr int kMessagePaneWidth = 176;
constexpr int kPreviewPaneWidth = 200;

constexpr UINT kPreviewBar = 2100;
constexpr UINT kProgressBar = 2101;
constexpr COLORREF kBarStart = Look::kAccent;

constexpr int kDeviceIcon = 362;
constexpr int kApprovedIcon = 532;
constexpr int kNotApprovedIcon = 534;
constexpr CSize kSmallIconSize(16, 16);
constexpr int kToggleSize = 16;
constexpr int kTogglePictureSize = 10;
constexpr UINT kApprovalTip = 1;

CPreviewWindow* GetPreviewWindow() {
    const CApp* app = GetApp();
    return app ? app->GetPreviewWindow() : nullptr;
}

}  // namespace

CSbEx::CSbEx() : m_strProgressText(GetLocalizedString(" Processing", 41545)) {}

CSbEx::~CSbEx() {
    DestroyWindow();
}

bool CSbEx::Create(CWnd* frame) {
    if (!CreateEx(frame, SBT_TOOLTIPS)) return false;
    SetIndicators({ID_SEPARATOR, kApprovalIndicator, ID_SEPARATOR, kProgressIndicator, kDeviceIndicator});
    SetPaneLayout(-1, false);
    for (int pane = 0; pane < GetPaneCount(); ++pane)
        SetPaneText(pane, "");
    return true;
}

void CSbEx::SetPaneLayout(int firstPaneWidth, bool createChildren) {
    const int width = firstPaneWidth < 0 ? kMessagePaneWidth : firstPaneWidth;
    SetPaneInfo(kMessagePane, ID_SEPARATOR, SBPS_NOBORDERS, width);
    SetPaneInfo(kApprovalPane, kApprovalIndicator, SBPS_OWNERDRAW, 12);
    SetPaneInfo(kPreviewPane, ID_SEPARATOR, m_bPreviewAnimating ? SBPS_OWNERDRAW : SBPS_NORMAL,
                kPreviewPaneWidth);
    SetPaneInfo(kProgressPane, kProgressIndicator, SBPS_OWNERDRAW, 300);
    SetPaneInfo(kDevicePane, kDeviceIndicator, SBPS_OWNERDRAW | SBPS_STRETCH, 100);
    if (createChildren) CreateChildren();
    PlaceToolTip();
}

void CSbEx::CreateChildren() {
    if (m_previewBar.m_hWnd) return;
    CreateProgressBar(m_previewBar, kPreviewBar, kPreviewPane, GetSysColor(COLOR_BTNFACE));
    CreateProgressBar(m_progressBar, kProgressBar, kProgressPane, Look::kAccent);
    m_toolTip.Create(this);
    m_toolTip.SetDelayTime(1000);
    const CRect pane;
    m_toolTip.AddTool(this, GetLocalizedString("Approval State", 44182), &pane, kApprovalTip);
}

// The bars are never visible themselves: their panes draw them.
void CSbEx::CreateProgressBar(CProgressCtrlX& bar, UINT id, Pane pane, COLORREF end) {
    bar.Create(WS_CHILD, GetItemRect(pane), this, id);
    bar.SetGradientColors(kBarStart, end);
}

void CSbEx::OnDestroy() {
    m_toolTip.DestroyWindow();
    CStatusBar::OnDestroy();
}

void CSbEx::OnSize(UINT type, int width, int height) {
    CStatusBar::OnSize(type, width, height);
    PlaceToolTip();
}

void CSbEx::PlaceToolTip() {
    if (m_toolTip.GetToolCount() > 0) m_toolTip.SetToolRect(this, kApprovalTip, GetItemRect(kApprovalPane));
}

void CSbEx::RedrawPane(Pane pane) {
    if (!m_hWnd) return;
    const CRect rect = GetItemRect(pane);
    InvalidateRect(&rect);
    UpdateWindow();
}

void CSbEx::DrawItem(DRAWITEMSTRUCT* item) {
    switch (item->itemID) {
        case kApprovalPane:
            DrawApprovalButton(*item->pDC);
            break;
        case kPreviewPane:
            if (m_bPreviewAnimating) m_previewBar.Draw(item->pDC, item->rcItem);
            break;
        case kProgressPane:
            if (m_progressShown) m_progressBar.Draw(item->pDC, item->rcItem);
            break;
        case kDevicePane:
            DrawDeviceState(*item->pDC, item->rcItem);
            break;
        default:
            break;
    }
}

// ---- The approval of the image

CRect CSbEx::GetToggleRect() const {
    const CRect pane = GetItemRect(kApprovalPane);
    const CPoint corner(pane.left + (pane.Width() - kToggleSize) / 2,
                        pane.top + (pane.Height() - kToggleSize) / 2);
    return {corner, CSize(kToggleSize, kToggleSize)};
}

void CSbEx::DrawApprovalButton(CDC& dc) const {
    const CRect toggle = GetToggleRect();
    dc.FillSolidRect(toggle, GetSysColor(COLOR_BTNFACE));
    DrawButtonFrame(dc, toggle);
    CRect picture = toggle;
    picture.DeflateRect((kToggleSize - kTogglePictureSize) / 2, (kToggleSize - kTogglePictureSize) / 2);
    dc.DrawIcon(picture.TopLeft(),
                LoadIcon(m_bApproved && !m_bToggleDisabled ? kApprovedIcon : kNotApprovedIcon),
                picture.Size());
}

void CSbEx::DrawButtonFrame(CDC& dc, const CRect& button) const {
    const COLORREF colour = m_bToggleDisabled  ? Look::kPanel
                            : m_bTogglePressed ? Look::kAccent
                            : m_bToggleHot     ? Look::kAccentLight
                                               : Look::kLine;
    dc.Draw3dRect(button, colour, colour);
}

void CSbEx::SetApprovalState(bool approved) {
    const bool changed = std::exchange(m_bApproved, approved) != approved;
    const bool wasDisabled = m_bToggleDisabled;
    EnableToggle();
    if (changed && wasDisabled == m_bToggleDisabled) RedrawPane(kApprovalPane);
}

void CSbEx::EnableToggle() {
    const CPreviewWindow* previewWindow = GetPreviewWindow();
    const bool disabled = !previewWindow || !IsTiffSourceActive();
    if (std::exchange(m_bToggleDisabled, disabled) != disabled) RedrawPane(kApprovalPane);
}

void CSbEx::SetToggle(bool hot, bool pressed) {
    if (hot == m_bToggleHot && pressed == m_bTogglePressed) return;
    m_bToggleHot = hot;
    m_bTogglePressed = pressed;
    RedrawPane(kApprovalPane);
}

void CSbEx::OnLButtonDown(UINT flags, CPoint point) {
    CStatusBar::OnLButtonDown(flags, point);
    EnableToggle();
    SetToggle(false, !m_bToggleDisabled && GetToggleRect().PtInRect(point));
}

void CSbEx::OnLButtonUp(UINT flags, CPoint point) {
    CStatusBar::OnLButtonUp(flags, point);
    EnableToggle();
    const bool clicked = m_bTogglePressed && !m_bToggleDisabled && GetToggleRect().PtInRect(point);
    SetToggle(false, false);
    if (clicked) ToggleApproval();
}

void CSbEx::OnMouseMove(UINT flags, CPoint point) {
    CStatusBar::OnMouseMove(flags, point);
    SetToggle(GetToggleRect().PtInRect(point), m_bTogglePressed);
}

void CSbEx::OnMouseLeave() {
    CStatusBar::OnMouseLeave();
    SetToggle(false, false);
}

void CSbEx::ToggleApproval() {
    const CWaitCursor wait;
    m_bApproved = GetPreviewWindow()->SetApproved(!m_bApproved);
    RedrawPane(kApprovalPane);
}

// ---- The device

void CSbEx::SetDeviceText(const char* text, int state, bool force) {
    m_strDeviceText = text;
    if (state == m_nDeviceState && !force) return;
    m_nDeviceState = state;
    RedrawPane(kDevicePane);
}

CString CSbEx::GetDevicePaneText() const {
    const CString name = m_strDeviceText.IsEmpty() ? CString() : " (" + m_strDeviceText + ")";
    const CString noController = GetLocalizedString("Controller not found.", 41718);
    const CString controllerOnline = GetLocalizedString("Controller online", 41782);
    switch (m_nDeviceState) {
        case kCameraOnline: {
            const CPreviewWindow* previewWindow = GetPreviewWindow();
            const CameraBackState back = previewWindow ? previewWindow->ReadBackState() : CameraBackState();
            if (!back.controllerIdentified) return noController;
            if (!back.bodyConnected) return controllerOnline;
            const CPreferencesPC* preferences = GetApp()->GetPreferences();
            const bool noModel = preferences && preferences->GetCameraType() == kBodyNone;
            return (noModel ? GetLocalizedString("Camera is online. Please select model!", 41717)
                            : GetLocalizedString("Camera is online.", 41703)) +
                   name;
        }
        case kScannerOnline:
            return GetLocalizedString("Scanner is online.", 41701) + name;
        case kControllerOnline:
            return controllerOnline;
        default:
            return {};
    }
}

void CSbEx::DrawDeviceState(CDC& dc, const CRect& pane) const {
    constexpr int states[] = {kNoText, kCameraOnline, kScannerOnline, kControllerOnline};
    if (std::ranges::find(states, m_nDeviceState) == std::end(states)) return;
    const int iconTop = pane.top + (pane.Height() - kSmallIconSize.cy) / 2;
    dc.DrawIcon(CPoint(pane.left + 3, iconTop), LoadIcon(kDeviceIcon), kSmallIconSize);
    CRect place = pane;
    place.left += 25;
    dc.SetTextColor(GetSysColor(COLOR_BTNTEXT));
    dc.DrawText(GetDevicePaneText(), &place, DT_SINGLELINE | DT_VCENTER | DT_NOPREFIX | DT_END_ELLIPSIS);
}

// ---- Long operations

void CSbEx::SetProgress(const char* text, int range, bool hide, int position) {
    const bool shown = !hide && position > 0;
    if (m_strProgressText == text && range == m_progressRange && position == m_progressPosition &&
        shown == m_progressShown)
        return;
    m_strProgressText = text;
    m_progressRange = range;
    m_progressPosition = position;
    m_progressShown = shown;
    m_progressBar.SetWindowText(shown ? text : "");
    m_progressBar.SetRange32(0, range);
    m_progressBar.SetPos(shown ? position : 0);
    RedrawPane(kProgressPane);
}

// ---- The preview at work

void CSbEx::StartPreviewAnimation(const char* text) {
    if (m_bPreviewAnimating) return;
    m_bPreviewAnimating = true;
    m_previewBar.SetWindowText(text ? text : "");
    m_previewBar.SetPos(0);
    SetPaneInfo(kPreviewPane, ID_SEPARATOR, SBPS_OWNERDRAW, kPreviewPaneWidth);
    RedrawPane(kPreviewPane);
    m_animationStart = GetTickCount();
}

void CSbEx::StepPreviewAnimation() {
    if (!m_bPreviewAnimating) return;
    m_previewBar.StepIt();
    RedrawPane(kPreviewPane);
}

void CSbEx::StopPreviewAnimation() {
    if (!m_bPreviewAnimating) return;
    m_bPreviewAnimating = false;
    SetPaneInfo(kPreviewPane, ID_SEPARATOR, SBPS_NORMAL, kPreviewPaneWidth);
    RedrawPane(kPreviewPane);
    CPreferencesPC* preferences = GetApp() ? GetApp()->GetPreferences() : nullptr;
    const CImageCorrection* correction = preferences ? preferences->GetImageCorrection() : nullptr;
    if (!correction) return;
    const std::int32_t radius = correction->GetColorNoiseRadius();
    DebugLog(kDebugLogPreview, "Updating Preview (ApplyCN:%s CNRadius:%d) took %u millisecs",
             radius > 0 ? "Yes" : "No", radius, GetTickCount() - m_animationStart);
}
