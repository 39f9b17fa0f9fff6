// Coordinates, zoom and scrolling.

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/tools/crop_tracker.h"
#include "Win/Source/preview/view/overlayer_image.h"
#include "common/saturate.h"
#include "engine/foundation/application/application_services.h"

namespace {

// In percent.
constexpr std::array kZoomSteps{2, 5, 10, 15, 20, 25, 33, 50, 66, 100, 200, 300, 400, 600, 800};
// Zoom values are tenths of a percent: 1000 shows the base size, and this limit is 2000 percent.
// NextZoomStep and GetZoomedSize count in the same way.
constexpr float kLargestZoom = 20000;
// In pixels, for the longer side of a zoomed capture; CanZoomIn refuses a step beyond it.
constexpr int kLargestCaptureSide = 32767;
constexpr int kWheelLines = 3;

int Round(double value) {
    return SaturateToInt(std::round(value));
}

// Rounded outwards.
CRect MapBetween(const CRect& rect, CSize from, CSize to) {
    // An empty source size would be a division by zero below.
    if (rect.IsRectEmpty() || from.cx <= 0 || from.cy <= 0) return {};
    // The 64-bit edge keeps the product from overflowing. Mapped from a length of 10 to one of 4,
    // the edges 3 and 5 become 12 / 10 = 1 and (20 + 9) / 10 = 2, so that partly covered pixels
    // are included.
    const auto down = [](std::int64_t edge, int fromLength, int toLength) {
        return static_cast<int>(edge * toLength / fromLength);
    };
    const auto up = [](std::int64_t edge, int fromLength, int toLength) {
        return static_cast<int>((edge * toLength + fromLength - 1) / fromLength);
    };
    return CRect(down(rect.left, from.cx, to.cx), down(rect.top, from.cy, to.cy),
                 up(rect.right, from.cx, to.cx), up(rect.bottom, from.cy, to.cy)) &
           CRect(CPoint(), to);
}

// While a new capture arrives, the full size is still that of the file before it.
CSize GetCaptureSize(const CCaptureFlow& flow) {
    const CSize held(flow.GetPreviewWidthOrBuffer(), flow.GetPreviewHeightOrBuffer());
    const CSize full(flow.GetFullWidth(), flow.GetFullHeight());
    if (held.cx <= 0 || held.cy <= 0) return full;
    // The full size counts only if it has the shape of the held picture, within two pixels. For
    // 1000 x 750 held, 4000 x 3000 gives the factor 4 and fits; 4000 x 2000 would need a height of
    // 500, so the held size is used.
    const double factor = 1.0 * full.cx / held.cx;
    return factor >= 1 && std::abs(full.cy / factor - held.cy) <= 2 ? full : held;
}

// The output of the whole scan area.
CSize GetScanSize(CScanner& source, const CImageDescription& description) {
    // Resolution is per inch and zoom in percent: 300 at 100 gives 30000 / 254, about 118.1 pixels
    // per centimetre.
    const double pixelsPerCentimetre = 1.0 * description.GetResolution() * description.GetZoom() / 254;
    return {Round(source.GetMaxWidth() * pixelsPerCentimetre),
            Round(source.GetMaxHeight() * pixelsPerCentimetre)};
}

}  // namespace

// ---- Coordinates

int CPreview::GetDownsampleFactor() const {
    // Whole full-size pixels for one shown pixel, rounded down and at least 1: 6000 shown as 1500
    // gives 4, shown as 4000 gives 1.
    return m_rcImage.right > 0 ? std::max(m_szFullImage.cx / m_rcImage.right, 1) : 1;
}

double CPreview::GetFullScale() const {
    return 1.0 * m_szFullImage.cx / GetDownsampleFactor() / std::max(m_rcOffScreen.Width(), 1);
}

CRect CPreview::GetVisibleImageRect() const {
    // The intersection matters when the picture is smaller than the window, whose margin is no
    // part of it.
    return (GetClientRect() + GetScrollPosition()) & m_rcImage;
}

CRect CPreview::GetVisibleOffScreenRect() const {
    return m_bHasImage ? ViewToOffScreen(GetVisibleImageRect()) : CRect();
}

CRect CPreview::ViewToOffScreen(const CRect& rect) const {
    return MapBetween(rect, m_rcImage.Size(), m_ImageDIB.GetSize());
}

CRect CPreview::OffScreenToView(const CRect& rect) const {
    return MapBetween(rect, m_ImageDIB.GetSize(), m_rcImage.Size());
}

// Neither side falls below one pixel, so that other code can divide by the shown size.
CSize CPreview::GetZoomedSize(float zoom) const {
    return {std::max(Round(m_szBaseImage.cx * 0.001 * zoom), 1),
            std::max(Round(m_szBaseImage.cy * 0.001 * zoom), 1)};
}

void CPreview::SetImageSize(CSize size) {
    m_rcImage = CRect(CPoint(), size);
    SetScrollSizes(MM_TEXT, size);
}

// The base size is what a zoom of 1000 shows. With keepDisplayedSize the zoom is adapted to a new
// base, so that the picture keeps its size on the screen.
void CPreview::UpdateBaseSize(bool keepDisplayedSize) {
    CImageData* image = GetImageData();
    if (!image || !image->GetActiveSource()) return;
    const CCaptureFlow* flow = GetFlowOfImage();
    const CSize upright =
        flow ? GetCaptureSize(*flow) : GetScanSize(*image->GetActiveSource(), *image->GetDescription());
    if (upright.cx <= 0) return;
    const Orientation orientation{.rotation = m_nRotation};
    // Turned back upright, because a missing height is derived from the former proportions: a
    // width of 4000 after 3000 x 2000 gives 2667.
    const CSize former = orientation.Turn(m_szBaseImage);
    const int height =
        upright.cy > 0 ? upright.cy : std::max(Round(1.0 * upright.cx * former.cy / former.cx), 1);
    const CSize base = orientation.Turn({upright.cx, height});
    // The new base is stored even when the function returns here. Otherwise, a picture shown at
    // 1000 x 750 with a new base of 4000 x 3000 gets the zoom 250.
    if (std::exchange(m_szBaseImage, base) == base || !keepDisplayedSize || m_bShowShadowImage) return;
    // The smaller of the two, so that a fitted picture never gets a scroll bar by rounding.
    m_fZoom = static_cast<float>(
        std::min(1000.0 * m_rcImage.Width() / base.cx, 1000.0 * m_rcImage.Height() / base.cy));
    if (m_pPreviewWindow) m_pPreviewWindow->ShowZoomPercent();
}

// ---- Zoom

float CPreview::NextZoomStep(float zoom, bool up) {
    const double percent = zoom / 10;
    if (up) {
        if (percent < kZoomSteps.front()) return kZoomSteps.front() * 10;
        // The margin of a tenth skips steps that would hardly change anything: from 95 percent the
        // search starts at 104.5 and finds 200, not 100. Zooming out does the same with 0.9.
        const auto step = std::ranges::upper_bound(kZoomSteps, 1.1 * percent);
        // A small output can fill the window at more than the last step.
        return step != kZoomSteps.end() ? 10.0f * static_cast<float>(*step)
                                        : std::max(zoom, 10.0f * kZoomSteps.back());
    }
    const auto step = std::ranges::lower_bound(kZoomSteps, 0.9 * percent);
    // Below the first step there is nothing smaller, so the zoom stays as it is.
    return step == kZoomSteps.begin() ? zoom : 10.0f * static_cast<float>(*(step - 1));
}

ZoomResult CPreview::SetZoom(float zoom, bool allowResize) {
    const CSize size = GetZoomedSize(zoom);
    // The size is compared too, because a new base size changes it at the same zoom. m_bForceZoom
    // makes the next call go through even if both are equal.
    const bool isSame = std::abs(zoom - m_fZoom) < FLT_EPSILON && size == m_rcImage.Size();
    if (m_bShowShadowImage || (isSame && !m_bForceZoom)) return ZoomResult::kUnchanged;
    m_bForceZoom = false;
    // Asked before and again after the change, so that the result can tell whether the mode was
    // entered, left or kept.
    const bool wasHires = HiresMode();

    LockRedraw();
    m_fZoom = zoom;
    SetImageSize(size);
    if (m_pOverlayImage) m_pOverlayImage->Place(true);
    if (m_pCropTracker) m_pCropTracker->UpdateFromCrop();
    const bool isHires = HiresMode();
    if (wasHires && !isHires) {
        CancelHires();
        // The view needs an ordinary picture again; PollWhileWorking below sees the flag and
        // starts the timer.
        m_bNeedRender = true;
    }
    if (allowResize) UpdateHiresDestination();
    PollWhileWorking();
    UnlockRedraw();

    if (isHires) return wasHires ? ZoomResult::kStayedHires : ZoomResult::kEnteredHires;
    return wasHires ? ZoomResult::kLeftHires : ZoomResult::kNormal;
}

bool CPreview::CanZoomIn() const {
    // The limit is for captures only; other pictures may go on to kLargestZoom.
    if (!GetFlowOfImage()) return true;
    const CSize next = GetZoomedSize(NextZoomStep(m_fZoom, true));
    return std::max(next.cx, next.cy) <= kLargestCaptureSide;
}

void CPreview::ZoomIn() {
    if (IsAppQuitting() || !CanZoomIn()) return MessageBeep();
    if (m_fZoom < kLargestZoom) ZoomAboutCentre(NextZoomStep(m_fZoom, true));
}

void CPreview::ZoomOut() {
    if (!IsAppQuitting()) ZoomAboutCentre(NextZoomStep(m_fZoom, false));
}

void CPreview::SetZoomPercent(float percent) {
    ZoomAboutCentre(percent * 10);
}

void CPreview::ZoomAboutCentre(float zoom) {
    // The visible centre is kept as a fraction of the picture. At 600 of 1000 pixels it is 0.6;
    // enlarged to 2000 it lies at 1200, and a window 800 wide scrolls to 1200 - 400 = 800.
    const CPoint centre = GetVisibleImageRect().CenterPoint();
    const double x = 1.0 * centre.x / m_rcImage.Width();
    const double y = 1.0 * centre.y / m_rcImage.Height();
    LockRedraw();
    if (SetZoom(zoom) != ZoomResult::kUnchanged) {
        const CPoint half = GetClientRect().CenterPoint();
        ScrollToPosition({Round(x * m_rcImage.Width()) - half.x, Round(y * m_rcImage.Height()) - half.y});
    }
    FinishZoom();
}

void CPreview::FitToPage() {
    if (m_bShowShadowImage) return;
    LockRedraw();
    SetZoom(GetFitZoom());
    FinishZoom();
}

// Releases the lock that the caller took before SetZoom, so the two must stay paired.
void CPreview::FinishZoom() {
    UnlockRedraw();
    if (m_pPreviewWindow) m_pPreviewWindow->ShowZoomPercent();
}

bool CPreview::IsFitted() const {
    const CSize fitted = GetZoomedSize(GetFitZoom());
    // An output size that was changed since has another fitting zoom, which is rounded differently. So are
    // the last pixels of the former size and of this one, which the zoom enlarges.
    const auto isNear = [](int length, int expected, int base) {
        // The tolerance in pixels grows with the base and the enlargement: for a base of 3000 and
        // an expected 1200 it is 1 + 3 + 0 = 4.
        return std::abs(length - expected) <= 1 + base / 1000 + 2 * expected / base;
    };
    return isNear(m_rcImage.Width(), fitted.cx, m_szBaseImage.cx) &&
           isNear(m_rcImage.Height(), fitted.cy, m_szBaseImage.cy);
}

float CPreview::GetFitZoom() const {
    const CSize room = GetClientSizeWithoutBars();
    // Starts slightly too large because of the added pixel, and the loop below corrects it. Room
    // for 800 and a base of 3000 give 267, which would show 801 pixels, so 266 with 798 is taken.
    const auto largest = [](int length, int base) { return (length + 1) * 1000 / base; };
    auto zoom = static_cast<float>(
        std::max(std::min(largest(room.cx, m_szBaseImage.cx), largest(room.cy, m_szBaseImage.cy)), 1));
    // One pixel too many would bring both scroll bars.
    while (zoom > 1 && (GetZoomedSize(zoom).cx > room.cx || GetZoomedSize(zoom).cy > room.cy))
        --zoom;
    return zoom;
}

void CPreview::LockRedraw() {
    // Locks nest: only the outermost one switches drawing off, and only its release switches it on
    // and repaints.
    if (m_nRedrawLock++ == 0) SetRedraw(false);
}

void CPreview::UnlockRedraw(bool redrawNow) {
    // A release without a lock is ignored, which keeps the counter from going below zero.
    if (m_nRedrawLock == 0 || --m_nRedrawLock > 0) return;
    SetRedraw(true);
    Invalidate(false);
    if (redrawNow) UpdateWindow();
}

// ---- Scrolling

void CPreview::OnSize(UINT type, int width, int height) {
    CScrollView::OnSize(type, width, height);
    Invalidate(false);
}

bool CPreview::OnScrollBy(CSize by, bool scroll) {
    if (!CScrollView::OnScrollBy(by, scroll)) return false;
    // The hint stays in the middle of the window.
    if (scroll && ShowsOverlayHint()) Invalidate(false);
    return true;
}

void CPreview::OnVScroll(UINT code, UINT position, CWnd* scrollBar) {
    const bool isThumb = code == SB_THUMBPOSITION || code == SB_THUMBTRACK;
    // With Alt held, line and page steps are dropped, but dragging the thumb still scrolls.
    if (isThumb || !IsAltKeyDown()) CScrollView::OnVScroll(code, position, scrollBar);
}

bool CPreview::OnMouseWheel(UINT flags, int delta, CPoint screen) {
    if (IsSlideShow()) return false;
    if (!IsAltKeyDown()) return CScrollView::OnMouseWheel(flags, delta, screen);
    // With Alt the wheel scrolls sideways. One notch is WHEEL_DELTA, so a notch forward moves
    // three lines to the left.
    OnScrollBy({-delta * kWheelLines * m_line.cx / WHEEL_DELTA, 0});
    return true;
}
