/*
 * Shows one magnified piece of the image, either cut from the preview's pixels or read from the
 * source at the output's resolution. SetPosition keeps the place in upright coordinates and
 * refreshes the quick picture; Render reads the region around it into m_renderer and lets
 * Reprocess run the stages that fill m_fullPicture. OnPaint draws whichever of the two
 * ShowsFullPicture picks. Changes that come while the view is held, or while the window reads, are
 * noted in m_pendingUpdate or m_pendingRead, and OnHoldChanged or a later Reprocess makes up for
 * them.
 */
#include "Win/Source/tools/detail/detail_view.h"

#include <algorithm>
#include <optional>

#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/framework/bitmaps/rotated_image_dib.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/framework/windows/rect_functions.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/tools/detail/detail_window.h"
#include "common/scoped_value.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_description.h"
#include "platform/window/drawing/look.h"
#include "platform/window/drawing/window_dc.h"

namespace {

// Around the picture, for the frame of the active view.
constexpr int kBorder = 2;
constexpr std::int32_t kScanErrorGroup = 809;
constexpr UINT kMessageReadAgain = WM_APP + 1;

// Tells the user, for a scope, that a view is being worked on. No wait cursor disturbs a drag.
class CBusyNotice {
public:
    explicit CBusyNotice(CWnd& label) : m_label(label) {
        if (!IsPrimaryButtonDown()) m_cursor.emplace();
        m_label.SetWindowText(GetLocalizedString("Updating detail window...", 41716));
        // Painted at once, since the work done in this scope can keep the message loop from
        // painting it.
        m_label.UpdateWindow();
    }
    ~CBusyNotice() { m_label.SetWindowText(""); }
    CBusyNotice(const CBusyNotice&) = delete;
    CBusyNotice& operator=(const CBusyNotice&) = delete;

private:
    CWnd& m_label;
    std::optional<CWaitCursor> m_cursor;
};

}  // namespace

TDetailView::TDetailView(TDetailWindow& window, int index) : m_window(window), m_index(index) {
    UseScreenPixels();
}

const MessageMap& TDetailView::GetMessageMap() const {
    static const MessageMap map(CWnd::GetMessageMap(),
                                {On::Message(kMessageReadAgain, &TDetailView::OnReadAgain)});
    return map;
}

void TDetailView::SetActive(bool active) {
    if (std::exchange(m_active, active) != active) Invalidate(false);
}

bool TDetailView::IsHeld() const {
    return m_window.GetHoldBox(m_index).GetCheck() == BST_CHECKED;
}

bool TDetailView::IsMagnifierOn() const {
    return m_index == 0 && m_window.IsMagnifierOn();
}

CSize TDetailView::GetInnerSize() const {
    const int borders = 2 * ScaleToClient(kBorder);
    return GetClientRect().Size() - CSize(borders, borders);
}

void TDetailView::Redraw() {
    RedrawView(this, false);
}

// --- Emptying ---

void TDetailView::ClearPictures() {
    // The lines in m_renderer stay, so RestoreFullPicture can still bring the full picture back.
    // Reset drops them as well.
    m_quickReady = m_fullReady = m_hadFullPicture = false;
    Invalidate(false);
}

void TDetailView::Reset() {
    SetActive(false);
    ClearPictures();
    m_renderer.Clear();
    m_pendingUpdate = m_pendingRead = false;
    m_window.GetHoldBox(m_index).SetCheck(BST_UNCHECKED);
}

void TDetailView::FillPictures() {
    m_quickPicture.FillBits(GetRValue(Look::kPhotoSurround));
    m_fullPicture.FillBits(GetRValue(Look::kPhotoSurround));
}

// --- The quick picture ---

CRect TDetailView::ComputeRegion() const {
    const Orientation orientation = Orientation::Current();
    const CSize preview = GetPreview()->GetImageDIB().GetSize();
    const CSize whole = orientation.Turn(CDetailRenderer::GetWholeOutputSize());
    if (whole.cx <= 0) return {};
    // Preview pixels per output pixel. With a preview 600 wide and an output 6000 wide this is
    // 0.1, so a view 200 wide takes 20 preview pixels. Stretched to the view, they cover the same
    // part of the image as a full picture would.
    const double scale = 1.0 * preview.cx / whole.cx;
    const CSize inner = GetInnerSize();
    DetailPosition shown = m_position;
    orientation.ToView(shown.x, shown.y);
    return PlaceDetailRegion(shown, {static_cast<int>(scale * inner.cx), static_cast<int>(scale * inner.cy)},
                             preview);
}

void TDetailView::SetPosition(double x, double y) {
    // Render stores m_position as the rendered place only after its read, during which messages
    // run. A move in between would make that place differ from the region that was read.
    if (m_reading || !GetPreview() || !GetPreview()->HasImage()) return;
    // The first move after a click drops the full picture, and from then on the quick one follows
    // the point. A full picture that was not clicked stays, and the next line ignores the move.
    if (std::exchange(m_hadFullPicture, false)) m_fullReady = false;
    if (ShowsFullPicture()) return;
    Orientation::Current().ToImage(x, y);
    m_position = {x, y};
    RefreshQuickPicture();
}

void TDetailView::OnSizeChanged() {
    // The quick picture's region depends on the view's size. A full picture is not read again; it
    // is just drawn centred in the new size.
    if (m_quickReady && !ShowsFullPicture()) RefreshQuickPicture();
    Invalidate(false);
}

void TDetailView::RefreshQuickPicture() {
    if (!GetPreview() || !GetPreview()->HasImage()) return;
    const CRect region = ComputeRegion();
    if (!m_quickPicture.SetSize(region.Width(), region.Height()) ||
        !GetPreview()->GetImageDIB().CopyRectTo(m_quickPicture.GetPixels(), region))
        return;
    m_quickReady = true;
    Redraw();
}

void TDetailView::OnMagnifierToggled() {
    // The magnifier moves m_position along with the mouse. Once it is off, the place must again be
    // that of the full picture, or the next Render would read somewhere else.
    if (IsMagnifierOn())
        RefreshQuickPicture();
    else if (m_fullReady)
        m_position = m_renderedPosition;
    SetActive(false);
    Redraw();
}

// --- Choosing the view ---

void TDetailView::Select() {
    if (IsHeld() || m_reading) return;
    // This comes before m_hadFullPicture is set, because it may restore this view's own full
    // picture and it resets that flag.
    m_window.RestoreAndDeselectAll();
    m_window.SelectView(*this);
    m_hadFullPicture = m_fullReady;
    if (!m_fullReady) RefreshQuickPicture();
}

void TDetailView::OnLButtonDown(UINT flags, CPoint point) {
    SetFocus();
    Select();
}

void TDetailView::OnKeyUp(UINT key, UINT repeatCount, UINT flags) {
    // When Tab moves the focus here, the key's release arrives at this view, so reaching it by
    // keyboard selects it like a click.
    if (key == VK_TAB)
        Select();
    else
        CWnd::OnKeyUp(key, repeatCount, flags);
}

// --- The full picture ---

bool TDetailView::CanRender() const {
    CPreviewWindow* form = GetMainPreviewWindow();
    // The whole window is asked, not just this view: messages run during a read, so a click can
    // ask for a second one while another view is still reading.
    if (!form || !m_quickReady || m_window.IsReading() || form->IsOperationRunning()) return false;
    if (IsTiffSourceActive() || form->GetCurrentDevice()) return true;
    form->ReportNoDevice();
    return false;
}

void TDetailView::Render() {
    if (IsHeld()) {
        m_pendingRead = true;
        return;
    }
    if (!CanRender()) return;
    // The region is counted in the output before its rotation, so the view's inner size is turned
    // to match. One output pixel then falls on one screen pixel at a zoom of 100.
    const CRect region = PlaceDetailRegion(m_position, Orientation::Current().Turn(GetInnerSize()),
                                           CDetailRenderer::GetWholeOutputSize());
    if (region.IsRectEmpty()) return;

    // At its end the histogram is measured in the crop, which the read changes.
    GetPreview()->StopRendering();
    ScanStatus status = ScanStatus::kCancelled;
    {
        // The notice and the flag must end with this block. With m_reading still set, Reprocess
        // below would note a pending update and draw nothing.
        const CBusyNotice notice(m_window.GetLabel(m_index));
        const ScopedValue reading(m_reading, true);
        status = m_renderer.Read(region);
    }
    // The program may have begun to quit while the read let messages run.
    if (IsAppQuitting()) return;
    if (status != ScanStatus::kFinished) return ShowReadFailure(status);

    m_quickReady = m_fullReady = true;
    m_hadFullPicture = m_pendingRead = false;
    // Stored before OnViewRendered, which may switch the magnifier off and thereby set m_position
    // of the first view back to m_renderedPosition. The ready flags are set earlier too, as
    // Reprocess returns without m_fullReady.
    m_renderedPosition = m_position;
    m_window.OnViewRendered(m_index);
    Reprocess(Stage::kResample);
}

void TDetailView::ShowReadFailure(ScanStatus status) {
    ClearPictures();
    // Statuses up to kCancelled empty the view without a message. The higher ones serve as the
    // number of their text in the group.
    if (status <= ScanStatus::kCancelled) return;
    ShowMessageBox(GetMessageGroupText(kScanErrorGroup, static_cast<std::int32_t>(status)),
                   MB_OK | MB_ICONERROR);
}

void TDetailView::Reread(bool force) {
    // For a held view Render reads nothing but sets m_pendingRead, so the new picture comes with
    // the release.
    if (m_fullReady || (force && IsHeld())) Render();
}

// Sharpening is judged at the size of the output. A film isn't scanned again unasked.
void TDetailView::FollowScale() {
    if (IsTiffSourceActive()) {
        // Posted, so that the read starts after the current change has been dealt with. If several
        // are queued, the first read restores the scale and OnReadAgain ignores the others.
        PostMessage(kMessageReadAgain);
        return;
    }
    m_renderer.Clear();
    m_fullReady = false;
    RefreshQuickPicture();
}

void TDetailView::OnReadAgain() {
    if (m_fullReady && !IsHeld() && !m_renderer.HasScaleOfOutput()) Render();
}

void TDetailView::Reprocess(Stage first, bool force) {
    // With `force` a view without a full picture is processed too, provided that its lines are
    // still there.
    if ((!m_fullReady && !force) || !m_renderer.HasLines() || IsAppQuitting()) return;
    // During a read the dust repair and the image's settings are not ours to use.
    m_pendingUpdate = m_pendingUpdate || IsHeld() || m_window.IsReading();
    if (IsHeld() || m_window.IsReading()) return;
    if (!m_renderer.HasScaleOfOutput()) return FollowScale();

    const CBusyNotice notice(m_window.GetLabel(m_index));
    // The stage of a skipped change is not remembered, so all of them run. If a kConvert was
    // skipped during a hold, a later call with kDisplay still starts at kResample.
    if (std::exchange(m_pendingUpdate, false)) first = Stage::kResample;
    if (!m_renderer.Process(first, m_fullPicture)) ClearPictures();
    m_rotation = Orientation::Current().rotation;
    Redraw();
}

void TDetailView::RestoreFullPicture() {
    m_hadFullPicture = false;
    // The move of the point dropped the picture but not the lines, so it is computed again without
    // another read.
    if (m_fullReady || !m_renderer.HasLines()) return;
    m_quickReady = m_fullReady = true;
    m_position = m_renderedPosition;
    Reprocess(Stage::kResample);
}

void TDetailView::OnHoldChanged() {
    m_hadFullPicture = false;
    // A pending read comes first, since Render ends with all stages and so covers a pending update
    // as well. While the view is still held, Reprocess merely keeps the flag.
    if (!IsHeld() && std::exchange(m_pendingRead, false))
        Render();
    else if (m_pendingUpdate)
        Reprocess(Stage::kResample);
    // A quick picture is not kept: without a full one the view is emptied, whether the hold was
    // set or lifted.
    if (!m_fullReady) ClearPictures();
    if (!m_fullReady || IsHeld()) SetActive(false);
}

// --- Drawing ---

// Only a held picture stays so for long: the others are drawn anew after a rotation.
bool TDetailView::IsRotatedAgainstImage() const {
    return ShowsFullPicture() && !IsAppQuitting() && Orientation::Current().rotation != m_rotation;
}

CRect TDetailView::ComputeDrawRect() const {
    CSize size = ShowsFullPicture() ? m_fullPicture.GetSize() : GetInnerSize();
    // A quarter turn either way swaps the sides. The sign does no harm here: -270 % 180 is -90,
    // which is not 0 either.
    if (IsRotatedAgainstImage() && (Orientation::Current().rotation - m_rotation) % 180 != 0)
        size = {size.cy, size.cx};
    const int factor = m_window.GetZoom() / 100 * (IsMagnifierOn() ? 2 : 1);
    const CSize client = GetClientRect().Size();
    size = {size.cx * factor, size.cy * factor};
    // The corner may be negative. A picture 200 wide at zoom 200 under the magnifier has the
    // factor 4 and becomes 800 wide; in a client area of 204 it starts at -298, and the view shows
    // its middle.
    return {CPoint((client.cx - size.cx) / 2, (client.cy - size.cy) / 2), size};
}

void TDetailView::OnPaint() {
    CPaintDC dc(this);
    CRect inner = GetClientRect();
    dc.FillSolidRect(inner, m_active ? Look::kAccentLight : Look::kField);
    inner.DeflateRect(ScaleToClient(kBorder), ScaleToClient(kBorder));
    dc.FillSolidRect(inner, Look::kPhotoSurround);
    if (!m_quickReady) return;
    // An enlarged picture reaches beyond the view and would otherwise paint over the frame.
    dc.IntersectClipRect(inner);
    DrawPicture(dc);
    if (IsMagnifierOn()) DrawSampleSquares(dc);
}

void TDetailView::DrawPicture(CDC& dc) {
    CImageDIB& picture = ShowsFullPicture() ? m_fullPicture : m_quickPicture;
    if (!IsRotatedAgainstImage()) {
        picture.Draw(&dc, ComputeDrawRect(), picture.GetRect());
    } else if (CRotatedImageDIB turned; turned.CreateFrom(picture)) {
        // Adding 360 keeps the angle from being negative. Drawn at 270 with the image now at 0,
        // the picture is turned by 90.
        turned.RotateTo(static_cast<float>((Orientation::Current().rotation - m_rotation + 360) % 360));
        turned.Draw(&dc, ComputeDrawRect());
    }
}

// A cross that is as wide as the square over which the pickers average.
void TDetailView::DrawSampleSquares(CDC& dc) const {
    const CBrush brush(Look::kText);
    const int side = ScaleToClient(6);
    // One less than the side, so that neighbouring squares share an edge. A reach of 2 gives five
    // squares in a row, 4 * 5 + 6 = 26 wide before scaling.
    const int step = ScaleToClient(5);
    const CRect centre = CenterRectOnRect(GetClientRect(), CRect(0, 0, side, side));
    const int reach = std::clamp<int>(GetApp()->GetPreferences()->GetPickerSize(), 0, 2);
    for (int i = -reach; i <= reach; ++i) {
        dc.FrameRect(centre + CSize(i * step, 0), &brush);
        dc.FrameRect(centre + CSize(0, i * step), &brush);
    }
}
