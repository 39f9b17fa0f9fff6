// The size of the off-screen pictures, and the passes that draw into them.

#include <cmath>

#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/preview/diagnostics/off_screen_param_window.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/tools/crop_tracker.h"
#include "Win/Source/preview/view/hires_renderer.h"
#include "common/scoped_value.h"
#include "engine/foundation/application/application_services.h"
#include "platform/base/error.h"
#include "platform/window/application.h"

namespace {

// Goes into each byte of a picture, so that all channels are equal and give a grey, with the same
// 100 as kEmptyArea in drawing.cpp.
constexpr std::uint8_t kEmptyByte = 100;

// Widened before multiplying: 50000 x 50000 is 2,500,000,000, more than 32 bits with a sign can
// hold.
std::int64_t Area(CSize size) {
    return std::int64_t{size.cx} * size.cy;
}

}  // namespace

void CPreview::InitOffScreenRendering() {
    CImageData* image = GetImageData();
    // An existing renderer is kept, so repeated calls do no harm.
    if (!image || m_pHiresRenderer) return;
    image->PrepareCorrections();
    m_pHiresRenderer = std::make_unique<CHiresRenderer>(*image);
}

void CPreview::CreateOffScreenImages(int width, int height) {
    // Rendering and adjustment must have ended before the pixels they work on are replaced.
    StopRendering();
    EndRealTimeAdjustment();
    if (!m_ImageDIB.Create(width, height))
        DebugLog(kDebugLogPreview, "m_ImageDIB.Create failed w:%d h:%d", width, height);
    if (!m_ShadowImageDIB.Create(width, height))
        DebugLog(kDebugLogPreview, "m_ShadowImageDIB.Create failed w:%d h:%d", width, height);
}

// ---- Geometry

void CPreview::UpdateGeometry(bool setDimensions) {
    CImageData* image = GetImageData();
    if (!m_pPreviewWindow || !image || !image->GetActiveSource()) return;
    StopRendering();
    LockRedraw();
    // Kept for the comparison below, since the calls in between compute both rectangles anew.
    const CRect formerOffScreen = m_rcOffScreen;
    const CRect formerImage = m_rcImage;
    m_nRotation = Orientation::Current().rotation;
    ReadSourceSizes();
    UpdateBaseSize(false);
    SetZoom(m_fZoom, false);

    // An embedded preview has cleared the tracker and has a size of its own, so the crop is not
    // touched while it is shown.
    if (!m_bShowShadowImage) {
        m_pCropTracker->UpdateFromCrop();
        if (m_rcOffScreen != formerOffScreen || m_rcImage != formerImage) DropCropOutsideImage();
    }
    // GetViewBits passes false, because it sizes the picture itself for its pass.
    if (setDimensions) AdjustOffScreenToFrame();
    UnlockRedraw(false);
    TraceOffScreenParam(__func__, __LINE__);
}

// Also tells the source how large its preview is.
void CPreview::ReadSourceSizes() {
    // Neither pointer is checked here: UpdateGeometry has already returned if one of them is null.
    CImageData& image = *GetImageData();
    CScanner& source = *image.GetActiveSource();
    const Orientation orientation{.rotation = m_nRotation};
    m_szFullImage = {1, 1};
    if (const CCaptureFlow* flow = GetFlowOfImage()) {
        source.SetPreviewSize(static_cast<std::uint16_t>(flow->GetPreviewWidth()),
                              static_cast<std::uint16_t>(flow->GetPreviewHeight()));
        m_szFullImage = orientation.Turn({flow->GetPreviewWidthOrBuffer(), flow->GetPreviewHeightOrBuffer()});
    } else {
        image.MakePreviewScanSpec();
    }
    // Read last, after the branch above has brought the source up to date.
    m_rcOffScreen = CRect(CPoint(), orientation.Turn({source.GetSpecPixels(), source.GetSpecLines()}));
}

void CPreview::DropCropOutsideImage() {
    // How large a camera's pictures are shows with the first one.
    if (m_pPreviewWindow->IsCameraMode() && !HasImage()) return;
    const CRect crop = m_pCropTracker->GetRect();
    // The crop of another source's whole area may differ by rounding.
    CRect allowed = m_rcImage;
    // With the image's right edge at 600, a crop that reaches 601 is kept and one that reaches 602
    // is dropped.
    allowed.InflateRect(1, 1);
    // The intersection equals the crop only when the crop lies wholly inside.
    if (crop.IsRectEmpty() || (crop & allowed) == crop || FormHasState(kStateKeepCrop)) return;
    // The description comes first, because the tracker then takes its rectangle from the crop that
    // is in force.
    GetImageDescription()->DropCrop();
    m_pPreviewWindow->UpdateOutputSize();
    m_pCropTracker->UpdateFromCrop();
}

void CPreview::RefreshGeometry() {
    AdjustOffScreenToFrame();
    Invalidate(false);
}

// ---- The pictures

void CPreview::AdjustOffScreenToFrame() {
    // A pass writes through the raw pointer from GetViewBits, and a resize would pull the memory
    // away from under it.
    if (m_bPictureLent && IsBackgroundWorkForbidden()) return;
    if (HiresMode())
        UpdateHiresDestination();
    else
        ResizeOffscreen(m_rcOffScreen.Size());
}

bool CPreview::SetDimensions(int width, int height) {
    if (width < 1 || height < 1) return false;
    // The same size keeps bits and pixels, and also leaves m_bPictureLent as it is.
    if (m_ImageDIB.HasBits() && m_ImageDIB.GetSize() == CSize(width, height)) return true;
    if (m_pHiresRenderer) m_pHiresRenderer->Reset();
    EndRealTimeAdjustment();
    // The bits that were lent are about to be replaced, so the pointer handed out for them no
    // longer counts.
    m_bPictureLent = false;
    if (m_ImageDIB.SetSize(width, height)) return true;
    ReportLowMemory(__LINE__);
    return false;
}

bool CPreview::ResizeOffscreen(CSize size) {
    const Orientation orientation = Orientation::Current();
    if (size.cx < 1 || size.cy < 1) return false;
    if (m_ImageDIB.HasBits() && m_ImageDIB.GetSize() == size && m_ImageDIB.GetOrientation() == orientation)
        return true;
    EndRealTimeAdjustment();
    if (m_pHiresRenderer) m_pHiresRenderer->Reset();

    // By way of the shadow picture, in the smaller of the two sizes.
    CPreviewImageDIB& former = m_ShadowImageDIB;
    // While the shadow picture is on show it cannot serve as a buffer, and the old pixels are
    // given up.
    const bool keepsPixels = m_bHasImage && m_ImageDIB.HasBits() && !m_bShowShadowImage;
    if (keepsPixels) {
        // From 800 x 600 to 400 x 300 the area falls from 480000 to 120000, so the buffer gets the
        // new size and orientation at once. When growing, it keeps the old ones, and the second
        // Resample does the enlarging and turning. Either way the buffer needs no more pixels than
        // the smaller picture.
        const bool shrinks = Area(size) < Area(m_ImageDIB.GetSize());
        const CSize kept = shrinks ? size : m_ImageDIB.GetSize();
        former.SetSize(kept.cx, kept.cy);
        former.SetOrientation(shrinks ? orientation : m_ImageDIB.GetOrientation());
        former.Resample(m_ImageDIB);
    }
    // If only the orientation differs, this returns at once with the old bits, which the Resample
    // below then overwrites.
    if (!SetDimensions(size.cx, size.cy)) return false;
    m_ImageDIB.SetOrientation(orientation);
    // If the buffer got no memory, the picture starts out empty instead.
    if (keepsPixels && former.HasBits())
        m_ImageDIB.Resample(former);
    else
        std::ranges::fill(m_ImageDIB.GetPixels(), kEmptyByte);
    Invalidate(false);
    return true;
}

void CPreview::ReportLowMemory(int line) {
    // The box runs the idle handler, which would try again.
    m_bHiresMode = m_bNeedRender = false;
    const char* text = GetLocalizedString(
        "Memory is low! LumiVista couldn't allocate sufficient memory. Try to close other applications or "
        "free some disk space",
        41647);
    ShowMessageBox(FormatCString("%s lasterror:%d file:%s lineno:%d", text, GetLastError(),
                                 "Win/Source/CPreview", line));
}

void CPreview::ClearPictures(bool repaint) {
    StopRendering();
    EndRealTimeAdjustment();
    if (m_pHiresRenderer) m_pHiresRenderer->Reset();
    m_bNeedRender = false;
    std::ranges::fill(m_ImageDIB.GetPixels(), kEmptyByte);
    if (m_bShowShadowImage) std::ranges::fill(m_ShadowImageDIB.GetPixels(), kEmptyByte);
    if (m_pPreviewWindow) m_pPreviewWindow->SetImageTitle("");
    if (!repaint) return;
    // OnDraw paints the empty area only while m_bHasImage is false, so the flag is changed just
    // around the repaint.
    const ScopedValue empty(m_bHasImage, false);
    RedrawView(this, false);
}

// ---- Passes

ViewBits CPreview::GetViewBits(std::int32_t width, std::int32_t height) {
    StopRendering();
    EndRealTimeAdjustment();
    CancelHires();
    const Orientation orientation = Orientation::Current();
    // The pass counts in the source's orientation, while the picture is kept turned as it is
    // shown.
    const CSize size = orientation.Turn({width, height});
    if (size != m_rcOffScreen.Size() || orientation.rotation != m_nRotation) UpdateGeometry(false);
    // Must come before the resize, which does not keep the old pixels while the shadow picture is
    // shown.
    ShowShadowImage(false, true);
    m_bPictureLent = m_bNeedRender = false;
    if (!ResizeOffscreen(size)) return {nullptr, 0, width, height};
    // Set only now, since SetDimensions clears the flag when it allocates. From here on
    // AdjustOffScreenToFrame leaves the picture alone while background work is forbidden.
    m_bPictureLent = true;
    return {m_ImageDIB.GetBits(), static_cast<std::int32_t>(m_ImageDIB.GetRowBytes()), width, height};
}

void CPreview::InvalidateScanLines(std::int32_t first, std::int32_t last) {
    // With the first lines the view changes from its empty look to a picture, so all of it is
    // repainted once, not just the band.
    if (!ExchangeHasImage(true)) Invalidate(false);
    // OnDraw skips painting while the shadow buffer is in use, and the new lines would not appear.
    SetUsingShadowBuffer(false);
    m_bLinesArriving = true;

    // One row more on each side, whichever way the pass counts its last one.
    const CSize size = m_ImageDIB.GetOrientation().Turn(m_ImageDIB.GetSize());
    CRect band(0, std::max(first - 1, 0), size.cx, std::min(last + 1, size.cy));
    if (const CImageDescription* description = GetImageDescription())
        description->MapRect(false, band.left, band.top, band.right, band.bottom, size.cx, size.cy);
    // InvalidateRect expects client coordinates, so the scroll position that OnDraw adds is taken
    // off here.
    const CRect place = OffScreenToView(band) - GetScrollPosition();
    // A slide show draws the picture in another place than m_rcImage, so the band would miss it,
    // and null invalidates the whole window.
    InvalidateRect(IsSlideShow() ? nullptr : &place, false);
    // Paints at once, without waiting for the message loop.
    UpdateWindow();
}

// ---- A file's small picture

bool CPreview::ShowEmbeddedPreview(std::span<const std::uint8_t> rgb, int width, int height) {
    // Rendering is stopped first, so that it does not compete with the small picture. This stays
    // so even when the call then fails.
    SetHiresMode(false);
    StopRendering();
    m_bNeedRender = false;
    // A failure returns here, before the tracker, the image size or the choice of picture has
    // changed.
    if (!m_pPreviewWindow || !m_ShadowImageDIB.SetSize(width, height) ||
        !m_ShadowImageDIB.CopyFrom(rgb, CImageDIB::PixelOrder::RedGreenBlue, CRect(0, 0, width, height)))
        return false;

    LockRedraw();
    m_pCropTracker->Clear();
    ShowShadowImage(true, true);
    const CSize room = GetClientSizeWithoutBars();
    // The smaller factor makes both sides fit: 160 x 120 in a room of 800 x 450 gives 5 and 3.75,
    // hence 600 x 450.
    const double factor = std::min(1.0 * room.cx / width, 1.0 * room.cy / height);
    // A very flat picture could round down to 0, so each side is at least 1.
    SetImageSize(
        {std::max(static_cast<int>(width * factor), 1), std::max(static_cast<int>(height * factor), 1)});
    SetHasImage(true);
    CWnd* const frame = AfxGetMainWnd();
    if (frame && !IsSlideShow() && CWnd::GetForegroundWindow() && !IsTypingBesideMainWindow())
        frame->SetForegroundWindow();
    UnlockRedraw();
    return true;
}

void CPreview::ShowShadowImage(bool show, bool refit) {
    // Goes on only when the shadow picture was shown and now goes away. For showing, the flag is
    // all that changes, and refit has no effect.
    if (!std::exchange(m_bShowShadowImage, show) || show) return;
    // The image size still comes from the small picture, so the zoom has to be applied even if its
    // factor is the same as before.
    m_bForceZoom = true;
    SetUsingShadowBuffer(false);
    if (refit)
        FitToPage();
    else
        SetZoom(m_fZoom);
}
