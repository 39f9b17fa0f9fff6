// The view's frames, and what a click in them does.

#include "Win/Source/tools/live_video/live_video_view.h"

#include <algorithm>

#include "Win/Cross/Source/camera/camera_pc.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/view/overlayer_image.h"
#include "Win/Source/preview/view/preview_image_dib.h"
#include "Win/Source/shell/app.h"
#include "common/clock.h"
#include "engine/camera/device/planes_lease.h"
#include "engine/camera/live_video/back_live_video.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/devices/transport/hw_interface.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/drawing/window_dc.h"

namespace {

constexpr int kCursorDetail = 320;
constexpr int kCursorPick = 321;
constexpr COLORREF kNoPicture = RGB(100, 100, 100);
// In milliseconds. Both the wait after a click and the search for a failure use it.
constexpr std::uint32_t kFrameTimeOut = 3000;

CCamera* GetConnectedCamera() {
    CCamera* camera = GetLiveCamera();
    return camera && camera->GetProtocol()->IsConnected() ? camera : nullptr;
}

const char* GetNoVideoText() {
    return GetLocalizedString("The camera sends no live video at the moment.", 64609);
}

}  // namespace

CCamera* GetLiveCamera() {
    // Also while the program quits, when the back must still be stopped.
    const CPreviewWindow* form = GetApp() ? GetApp()->GetPreviewWindow() : nullptr;
    return form ? form->GetCamera() : nullptr;
}

CLiveVideoView::CLiveVideoView(Owner* owner) : m_owner(owner) {}
CLiveVideoView::~CLiveVideoView() = default;

void CLiveVideoView::PreSubclassWindow() {
    // The detail view has no overlay, so it accepts no drops.
    if (IsDetail()) return;
    m_dropTarget.Register(this);
    DragAcceptFiles();
}

// --- Frames ---

void CLiveVideoView::SetRotation(std::int16_t rotation) {
    m_rotation = rotation;
}

CSize CLiveVideoView::GetPictureSize() const {
    CCamera* camera = GetLiveCamera();
    if (!camera) return {};
    const CLiveVideoParams& params = camera->GetLiveVideoSettings(IsDetail());
    return Orientation{.rotation = params.rotation}.Turn({params.columns, params.rows});
}

bool CLiveVideoView::StartOverview(CCamera& camera, const CPlanesLease& planes) {
    const CLiveVideoParams& params = camera.GetLiveVideoSettings();
    if (!camera.ConfigureLiveVideo({.binning = params.subsampleFactor,
                                    .rows = params.rows,
                                    .columns = params.columns,
                                    .angle = m_rotation}))
        return false;
    // Repeated at each start, since the camera may have been replaced after SetGreyPicture told
    // the former one.
    camera.GetLiveVideo().SetColor(!s_greyPicture);
    return camera.SwitchLiveVideoOn(planes);
}

void CLiveVideoView::CentreOn(CPoint sensor) {
    CCamera* camera = GetLiveCamera();
    if (!camera) return;
    const CLiveVideoParams overview = camera->GetLiveVideoSettings();
    // The back refuses a window that sticks out of the sensor.
    const auto place = [&](int centre, int count) {
        // With 1000 columns and a factor of 4 the sensor is 4000 wide: a click at 3950 would start
        // at 3822 and is moved back to 3744, and one at 50 would start at -78 and is moved to 0.
        return std::max(std::min(centre - kDetailSide / 2, count * overview.subsampleFactor - kDetailSide),
                        0);
    };
    m_started = camera->ConfigureLiveVideo({.detail = true,
                                            .firstRow = place(sensor.y, overview.rows),
                                            .firstColumn = place(sensor.x, overview.columns),
                                            .rows = kDetailSide,
                                            .columns = kDetailSide,
                                            .angle = overview.rotation});
    // The marker is the middle of the window as placed, so near the edge of the sensor it is not
    // the clicked point.
    m_marker = {kDetailSide / 2, kDetailSide / 2};
    m_markersShown = true;
}

bool CLiveVideoView::FetchFrame() {
    CCamera* camera = GetConnectedCamera();
    // Set before the camera is checked, so that the time-out in GetFailure also runs when no
    // camera answers or no first frame ever comes.
    if (!s_lastFrame) s_lastFrame = GetTickCount();
    if (!camera) return false;
    // The frames arrive in the raw plane. A development that ends for them is taken up again afterwards.
    const CPlanesLease planes(*camera);
    // A device search ends the video.
    if (!IsDetail() && !camera->IsLiveVideoOn()) m_started = false;
    // The overview starts by itself and tries again at each call until that succeeds. The detail
    // view is started by CentreOn, which knows the place.
    if (!m_started && !IsDetail()) m_started = StartOverview(*camera, planes);
    const CSize size = GetPictureSize();
    if (!m_started || !m_frame.SetSize(size.cx, size.cy)) return false;
    // A new bitmap holds no picture yet, so OnPaint fills the view with plain grey until a frame
    // is complete.
    if (m_frame.WasRecreated()) m_hasFrame = false;
    const auto stride = static_cast<std::int32_t>(m_frame.GetRowBytes());
    // The data goes into m_frame while OnPaint keeps drawing m_picture. Anything but a converted
    // frame means that the caller has to come again.
    if (camera->ReadLiveFrame(planes, IsDetail(), m_frame.GetBits(), stride, nullptr) !=
        LiveFrame::kConverted) {
        return false;
    }

    m_hasFrame = true;
    s_lastFrame = GetTickCount();
    Compose();
    return true;
}

const char* CLiveVideoView::GetFailure() {
    // The unsigned difference stays right when the tick count wraps: from 0xFFFFFF00 to 0x100 it
    // gives 512. A frame in either view restarts the time.
    if (!GetLiveCamera() || !s_lastFrame || GetTickCount() - *s_lastFrame <= kFrameTimeOut) return nullptr;
    CCamera* camera = GetConnectedCamera();
    // Another back on the same cable answers, but sends no video, and only the end of the video finds it.
    const bool isGone = !camera || camera->GetProtocol()->GetLastTransportStatus() == ScsiStatus::Failed ||
                        camera->GetTransport()->MayHaveRestarted();
    if (isGone) return GetLocalizedString("The camera is no longer available! ", 41821);
    return camera->GetLiveVideo().KeepsFailing() ? GetNoVideoText() : nullptr;
}

bool CLiveVideoView::WaitForFrame() {
    const std::uint32_t start = GetTickCount();
    // The fetch comes before the checks, so at least one attempt is made. This holds up the main
    // thread, for about three seconds at worst.
    while (!FetchFrame()) {
        if (!GetConnectedCamera() || GetTickCount() - start > kFrameTimeOut) return false;
        Sleep(1);
    }
    return true;
}

void CLiveVideoView::Close() {
    // The exchange lets Close be called repeatedly but switches the video off once. The detail
    // view leaves it on, because the overview goes on using it.
    if (std::exchange(m_started, false) && !IsDetail() && GetLiveCamera())
        GetLiveCamera()->SwitchLiveVideoOff();
    // Without this, the next opening would measure its time-out from the last frame of the
    // previous one.
    if (!IsDetail()) s_lastFrame.reset();
    m_hasFrame = m_markersShown = false;
    Invalidate(false);
}

void CLiveVideoView::SetGreyPicture(bool grey) {
    s_greyPicture = grey;
    if (CCamera* camera = GetLiveCamera()) camera->GetLiveVideo().SetColor(!grey);
}

void CLiveVideoView::OnPaint() {
    CPaintDC dc(this);
    if (!m_hasFrame) return dc.FillSolidRect(GetClientRect(), kNoPicture);
    m_picture.Draw(&dc, GetClientRect(), m_picture.GetRect());
    if (IsOverlayActive()) {
        // The overlay is drawn at each paint and is not part of m_picture, so a new opacity needs
        // a repaint but no Compose.
        m_overlay->AlphaSetMax(m_overlayOpacity);
        m_overlay->Draw(dc);
    } else if (m_overlayShown) {
        DrawOverlayHint(dc);
    }
}

// --- The mouse ---

CPoint CLiveVideoView::ToPicture(CPoint client) const {
    // The view may be larger or smaller than the frame: in a view 512 wide, x = 511 falls on
    // column 255 of a frame of 256. The lower limit of 1 prevents a division by zero.
    const CSize view = GetClientRect().Size();
    return {client.x * m_frame.GetWidth() / std::max(view.cx, 1),
            client.y * m_frame.GetHeight() / std::max(view.cy, 1)};
}

// Undoes the rotation in which the camera delivers the picture. In a frame of 640 x 480 turned by
// 90, the picture's point (0, 0) lies at column 0, row 639 of the unturned one. The caller must
// have made sure that there is a camera.
CPoint CLiveVideoView::ToSensorOrientation(CPoint picture) const {
    const CPoint opposite(m_frame.GetWidth() - 1 - picture.x, m_frame.GetHeight() - 1 - picture.y);
    switch (GetLiveCamera()->GetLiveVideoSettings(IsDetail()).rotation) {
        case 90:
            return {picture.y, opposite.x};
        case 180:
            return opposite;
        case 270:
            return {opposite.y, picture.x};
        default:
            return picture;
    }
}

CPoint CLiveVideoView::GetMarkerSensorPosition() const {
    if (!GetLiveCamera()) return {};
    const CLiveVideoParams& params = GetLiveCamera()->GetLiveVideoSettings(IsDetail());
    const CPoint point = ToSensorOrientation(m_marker);
    // From frame pixels to sensor pixels: with an origin of 0 and a factor of 4, column 100
    // becomes 400.
    return {params.columnOrigin + point.x * params.subsampleFactor,
            params.rowOrigin + point.y * params.subsampleFactor};
}

void CLiveVideoView::OnLButtonDown(UINT flags, CPoint point) {
    if (!m_hasFrame) return;
    // The order decides who gets the click: Alt drags the grid if one is shown, then the overlay
    // may take it, and what is left sets the marker. Without a grid, Alt picks the neutral point.
    if (m_gridShown && IsAltKeyDown()) return DragGrid(ToPicture(point));
    if (IsOverlayActive() && m_overlay->HandleLButtonDown(point)) return;
    m_marker = ToPicture(point);
    m_markersShown = true;
    // Composed before ClickOverview, which may wait for a frame, so the marker is not held back by
    // that wait.
    Compose();
    if (!IsDetail()) ClickOverview(m_marker, m_pickMode || IsAltKeyDown());
}

void CLiveVideoView::ClickOverview(CPoint picture, bool picks) {
    // The back's last frame may be one of the detail.
    if (!WaitForFrame()) {
        // The end of the video tells why it cannot go on.
        if (GetConnectedCamera() && !GetFailure()) ShowMessageBox(GetNoVideoText());
    } else if (picks) {
        const CPoint point = ToSensorOrientation(picture);
        GetLiveCamera()->GetLiveVideo().SetLiveNeutralPoint(point.x, point.y);
    } else {
        // The owner is never null here, since a view without one is a detail view and does not get
        // to ClickOverview.
        m_owner->OpenDetail(GetMarkerSensorPosition());
    }
}

bool CLiveVideoView::OnSetCursor(CWnd* window, UINT hitTest, UINT message) {
    CPoint point = GetCursorPos();
    ScreenToClient(&point);
    // The same order as in OnLButtonDown, so that the cursor announces what a click would do.
    if (m_gridShown && IsAltKeyDown())
        SetCursor(LoadCursor(IDC_CROSS));
    else if (!IsOverlayActive() || !m_overlay->SetCursor(point))
        SetCursor(LoadCursor(m_pickMode ? kCursorPick : kCursorDetail));
    return true;
}
