/*
 * Edits one channel's tone curve, or the threshold in line art mode, by mouse, by keys and from a
 * picked colour. The curve and its selected point belong to the owner's correction; the view
 * itself keeps the channel and the state of a drag or of a run of key steps. For a curve such a
 * run begins with BeginRealTimeFeedback, each move shows a quick change through level tables, and
 * the end calls ShowChange for the real update.
 */
#include "Win/Source/tools/gradation/gradation_view.h"

#include <algorithm>
#include <utility>

#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/preview/tools/mouse_drag.h"
#include "Win/Source/tools/adjustment_window.h"
#include "Win/Source/tools/arrow_keys.h"
#include "engine/imagemodel/image_correction.h"

namespace {

constexpr int kPointRadius = 3;
// How near to the ends of the input range a click, and the picker, put a new point.
constexpr int kClickMargin = 4;
constexpr int kPickMargin = 5;
constexpr int kFirstInkChannel = 4;

std::uint8_t ToLevel(int value) {
    return static_cast<std::uint8_t>(std::clamp(value, 0, kMaxLevel8));
}

}  // namespace

const CPointCurve& CGradationView::GetCurve() const {
    return m_owner.GetCorrection().GetGradation(m_channel);
}

CPointCurve& CGradationView::EditCurve() {
    return m_owner.EditCorrection().GetGradation(m_channel);
}

bool CGradationView::IsLineArt() const {
    return m_owner.GetCorrection().GetMode() == kModeLineArt;
}

void CGradationView::SetChannel(int channel) {
    m_channel = channel;
    Invalidate(false);
}

// An undo or another setup may have taken the selected point away.
int CGradationView::GetSelectedPoint() const {
    const int index = GetCurve().GetSelectedPoint();
    return index >= 0 && index < GetCurve().GetPointCount() ? index : kNoPoint;
}

void CGradationView::SelectPoint(int index) {
    EditCurve().SetSelectedPoint(static_cast<std::int16_t>(index));
    Invalidate(false);
}

// ---- Geometry

CRect CGradationView::GetPlot() const {
    CRect plot = GetClientRect();
    plot.DeflateRect(2, 2);
    return plot;
}

CRect CGradationView::PointRect(int index) const {
    // An index outside the curve gives an empty rectangle, which contains no point and spares the
    // callers a check for the neighbours of the ends.
    if (index < 0 || index >= GetCurve().GetPointCount()) return {};
    const CRect plot = GetPlot();
    const CCurvePoint point = GetCurve().GetPoint(index);
    const int x = plot.left + (plot.Width() - 1) * point.GetX() / kMaxLevel8;
    const int y = plot.bottom - (plot.Height() - 1) * point.GetY() / kMaxLevel8 - 1;
    return {x - kPointRadius, y - kPointRadius, x + kPointRadius, y + kPointRadius};
}

// Not clamped: a mouse outside the plot gives levels below 0 or above kMaxLevel8, so the callers
// limit the result before they store it.
CPoint CGradationView::ToLevels(CPoint point) const {
    const CRect plot = GetPlot();
    return {(point.x - plot.left) * kMaxLevel8 / plot.Width(),
            (plot.bottom - point.y) * kMaxLevel8 / plot.Height()};
}

// An inner point is also taken from anywhere in its column.
int CGradationView::FindPoint(CPoint point) const {
    const int last = GetCurve().GetPointCount() - 1;
    // Squares go before columns, so that a point under the mouse wins over a neighbour whose
    // column it shares. Where squares overlap, the later point wins.
    for (int index = last; index >= 0; --index) {
        if (PointRect(index).PtInRect(point)) return index;
    }
    for (int index = last - 1; index > 0; --index) {
        if (point.x >= PointRect(index).left && point.x <= PointRect(index).right) return index;
    }
    return kNoPoint;
}

// For the mouse, edges included. The end points keep their input level whatever these say. The grip lies a
// pixel below the point's centre, so the mouse needs one above the plot to reach the highest level.
CRect CGradationView::GetTrackingLimits(int index, CPoint mouse) const {
    const CRect plot = GetPlot();
    // For neighbours centred at x 100 and 140 the point's centre may lie from 103 to 137. Grabbed
    // two pixels right of its centre, it lets the mouse go from 105 to 139.
    const CRect limits(PointRect(index - 1).right, plot.top - 1, PointRect(index + 1).left, plot.bottom - 1);
    return limits + (mouse - PointRect(index).CenterPoint());
}

// ---- Changes

// The threshold holds also while the curves are switched off.
void CGradationView::ShowChange(PreviewUpdate code) {
    if (IsLineArt())
        m_owner.UpdatePreview(code);
    else
        m_owner.UpdatePreviewFor(kGroupGradations, code);
}

int CGradationView::AddPointAt(CPoint point) {
    if (GetCurve().GetPointCount() >= CPointCurve::kMaxPoints) return kNoPoint;
    const CPoint levels = ToLevels(point);
    const std::uint8_t input = ToLevel(std::clamp(levels.x, kClickMargin, kMaxLevel8 - kClickMargin));
    EditCurve().AddPoint(input, ToLevel(levels.y));
    return GetCurve().FindPoint(input);
}

void CGradationView::MoveSelectedPoint(int input, int output) {
    CPointCurve& curve = EditCurve();
    curve.MovePoint(GetSelectedPoint(), ToLevel(input), ToLevel(output));
    LevelTable change = MakeIdentityTable();
    curve.BuildDeltaTable(change.data(), m_channel >= kFirstInkChannel);
    // Channel 0 changes all three primaries, and the others one each: channels 1 and 4 the first,
    // 2 and 5 the second, 3 and 6 the third. The rest get the identity table and stay as they are.
    const auto tableOf = [&](int primary) {
        return m_channel == 0 || (m_channel - 1) % 3 == primary ? change : MakeIdentityTable();
    };
    m_owner.ShowRealTimeFeedback(kGroupGradations, {tableOf(0), tableOf(1), tableOf(2)});
    Invalidate(false);
}

void CGradationView::SetThreshold(int level) {
    m_owner.EditCorrection().SetThreshold(ToLevel(level));
    Invalidate(false);
}

void CGradationView::DeleteSelectedPoint() {
    const int index = GetSelectedPoint();
    // The first point cannot be deleted, and at least two points remain. Of three points, deleting
    // 1 then selects the new 1, which is the last.
    if (IsLineArt() || m_dragging || index < 1 || GetCurve().GetPointCount() <= 2) return;
    EditCurve().RemovePoint(index);
    SelectPoint(std::max(index - 1, 1));
    ShowChange(kUpdateAfterDrag);
}

// ---- The mouse

void CGradationView::OnLButtonDown(UINT flags, CPoint point) {
    m_owner.BeginRealTimeFeedback();
    if (!IsLineArt()) {
        if (IsAltKeyDown()) {
            m_gridDivisions = m_gridDivisions == 4 ? 10 : 4;
            return Invalidate(false);
        }
        // The preview shows the curve without the point that may be added now.
        EditCurve().GetLookupTable();
        int index = FindPoint(point);
        if (index == kNoPoint) index = AddPointAt(point);
        if (index == kNoPoint) return;
        SelectPoint(index);
        // The way from the mouse to a spot one pixel left of and below the centre. OnMouseMove
        // adds it, so the point does not jump to the mouse. A centre at (100, 80) clicked at (102,
        // 79) gives (-3, 2).
        m_grip = CPoint(PointRect(index).left + 2, PointRect(index).bottom - 2) - point;
        m_trackingLimits = GetTrackingLimits(index, point);
    }
    m_lastMouse = point;
    SetFocus();
    CaptureForPull(*this);
    m_dragging = true;
}

void CGradationView::OnMouseMove(UINT flags, CPoint point) {
    if (!m_dragging || std::exchange(m_lastMouse, point) == point) return;
    if (IsLineArt()) return SetThreshold(ToLevels(point).x);
    const int index = GetSelectedPoint();
    if (index == kNoPoint) return;
    // Neighbours can stand so close that the limits cross.
    const bool keepsInput = index == 0 || index == GetCurve().GetPointCount() - 1 ||
                            m_trackingLimits.left > m_trackingLimits.right;
    // std::clamp needs a lower bound that is not above the upper one, which keepsInput has made
    // sure of here.
    if (!keepsInput) point.x = std::clamp(point.x, m_trackingLimits.left, m_trackingLimits.right);
    point.y = std::clamp(point.y, m_trackingLimits.top, m_trackingLimits.bottom);
    const CPoint levels = ToLevels(point + m_grip);
    MoveSelectedPoint(keepsInput ? GetCurve().GetPoint(index).GetX() : levels.x, levels.y);
}

void CGradationView::EndDrag() {
    // The flag falls before ReleaseCapture, which sends WM_CAPTURECHANGED during the call: a
    // second EndDrag from there would return at once.
    if (!std::exchange(m_dragging, false)) return;
    if (GetCapture() == this) ReleaseCapture();
    Invalidate(false);
    ShowChange(kUpdateAfterDrag);
}

// ---- The keys

bool CGradationView::PreTranslateMessage(MSG* message) {
    if (message->message != WM_KEYDOWN) return CButton::PreTranslateMessage(message);
    const auto key = static_cast<UINT>(message->wParam);
    if (IsArrowKey(key)) {
        // Counts just the steps that Step reports as made; with none, EndSteps updates nothing.
        if (!m_dragging && Step(key)) ++m_stepCount;
    } else if (key == VK_TAB && IsControlKeyDown()) {
        SelectNextInnerPoint();
    } else if (key == VK_BACK || key == VK_DELETE) {
        DeleteSelectedPoint();
    } else {
        return CButton::PreTranslateMessage(message);
    }
    return true;
}

bool CGradationView::Step(UINT arrowKey) {
    const int right = (arrowKey == VK_RIGHT) - (arrowKey == VK_LEFT);
    const int up = (arrowKey == VK_UP) - (arrowKey == VK_DOWN);
    if (IsLineArt()) {
        SetThreshold(m_owner.GetCorrection().GetThreshold() + right);
        return right != 0;
    }
    // Only the first step of a run prepares the feedback; the repeats of a held key build on it.
    if (m_stepCount == 0) {
        m_owner.BeginRealTimeFeedback();
        if (GetSelectedPoint() == kNoPoint && GetCurve().GetPointCount() == 3) SelectPoint(1);
        EditCurve().GetLookupTable();
    }
    if (GetSelectedPoint() == kNoPoint) return false;
    const CCurvePoint point = GetCurve().GetPoint(GetSelectedPoint());
    const int input = point.GetX() + right;
    const int output = point.GetY() + up;
    if (input != ToLevel(input) || output != ToLevel(output)) return false;
    MoveSelectedPoint(input, output);
    return true;
}

void CGradationView::EndSteps() {
    // One update serves the whole run, and the reset makes the next step begin a new one.
    if (std::exchange(m_stepCount, 0) > 0) ShowChange(kUpdateAtOnce);
    Invalidate(false);
}

void CGradationView::OnKeyUp(UINT key, UINT repeatCount, UINT flags) {
    IsArrowKey(key) ? EndSteps() : CButton::OnKeyUp(key, repeatCount, flags);
}

// The release of a held key would go to another window.
void CGradationView::OnKillFocus(CWnd* winner) {
    EndSteps();
    CButton::OnKillFocus(winner);
}

void CGradationView::SelectNextInnerPoint() {
    const int lastInner = GetCurve().GetPointCount() - 2;
    const int index = GetSelectedPoint();
    // With five points the last inner one is 3, and the selection goes 1, 2, 3, 1. With two points
    // lastInner is 0, and the test on index fails before the division.
    if (!IsLineArt() && !m_dragging && index >= 1 && index <= lastInner) SelectPoint(index % lastInner + 1);
}

// ---- The picker

int CGradationView::GetPickedInputLevel(int red, int green, int blue) const {
    // By channel: the mean, the three colours, and their complements for the inks. Red 200, green
    // 100 and blue 60 have the mean 120.
    const int targets[] = {(red + green + blue) / 3, red, green, blue, kMaxLevel8 - red, kMaxLevel8 - green,
                           kMaxLevel8 - blue};
    LevelTable table;
    GetCurve().FillTable8(table.data());
    // Reads the curve backwards: the first input whose output reaches the target. If none does,
    // the result is the highest level.
    const auto reached =
        std::ranges::find_if(table, [&](int output) { return output >= targets[m_channel]; });
    return std::min(static_cast<int>(reached - table.begin()), kMaxLevel8);
}

void CGradationView::PlacePickedPoint(int level) {
    const std::uint8_t input = ToLevel(std::clamp(level, kPickMargin, kMaxLevel8 - kPickMargin));
    CPointCurve& curve = EditCurve();
    curve.UpdateTable8();
    // Read before the change, so that the new point lies on the curve as it is.
    const std::uint8_t output = ToLevel(curve.Evaluate8(input));
    int index = curve.GetPointCount() - 1;
    // A point less than 5 levels away is moved instead of joined by another: one at 60 goes to 62.
    // The first point is never taken, as the loop ends at 0.
    while (index > 0 && std::abs(curve.GetPoint(index).GetX() - input) >= kPickMargin)
        --index;
    if (index > 0)
        curve.MovePoint(index, input, output);
    else
        index = curve.AddPoint(input, output);
    if (index != kNoPoint) SelectPoint(index);
    // A Bézier curve changes with every control point, also with one that lies on it.
    ShowChange(kUpdateAfterDrag);
    m_owner.BringWindowToTop();
    m_owner.SetForegroundWindow();
    // With the focus here the arrow keys go on to move the point.
    SetFocus();
}

void CGradationView::HighlightLevel(int level) {
    if (std::exchange(m_marker, level) != level) Invalidate(false);
}
