/*
 * Lets the user move the marks of a histogram that set shadow, highlight, neutral and output
 * levels. Mouse and arrow keys take the same path: BeginMovement notes the starting levels,
 * MoveSelectedMark stores each new level and shows it through quick level tables, and EndMovement
 * brings the full preview update. The tables build on the starting levels, so a movement must
 * begin before its first step. Alt with the mouse turns on a cut-off mode, in which the preview
 * shows the uncorrected image and what the mark clips.
 */
#include "Win/Source/tools/histogram/histogram_view.h"

#include <algorithm>
#include <utility>

#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/tools/mouse_drag.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/tools/arrow_keys.h"
#include "Win/Source/tools/histogram/histogram_window.h"
#include "common/scope_exit.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_correction.h"

using enum LevelMark;

namespace {

// One column for each of the 256 levels and a border of one pixel on both sides; level 0 is at
// plot.left + 1.
constexpr int kPlotWidth = 258;
constexpr CSize kMarkSize(16, 16);
constexpr int kLargeStep = 5;
// The neutral mark stays under the mouse down to this distance of the others. Between closer ones it would
// jump from level to level, so that it falls behind.
constexpr int kLeastNeutralWay = 64;

// Returns when the preview shows the levels that the marks act on.
void RenderUncorrected(CPreview& view, CImageCorrection& correction) {
    CColorManager& colors = *GetApp()->GetColorManager();
    std::vector<CorrectionGroup> applied{kGroupTone, kGroupGradations, kGroupLevels, kGroupColors};
    // Only the groups that are switched on now stay in the list, so that the restoring doesn't
    // turn on one that the user had off.
    std::erase_if(applied, [&](CorrectionGroup group) { return !IsGroupApplied(correction, group); });
    const auto apply = [&](bool on) {
        for (const CorrectionGroup group : applied)
            SetGroupApplied(correction, group, on);
    };
    // Set up before the first change, so that the groups and the colour conversion come back
    // however the function is left. The old conversion state is captured here, by value.
    const ScopeExit restore([&, converted = colors.GetConvert()] {
        colors.SetConvert(converted);
        apply(true);
    });
    apply(false);
    colors.SetConvert(false);
    // The call has to wait for the preview, since the correction is restored as soon as this
    // function returns.
    view.UpdatePreview(kUpdateAndWait, false, false);
}

}  // namespace

void CHistogramView::SetBins(const Bins& bins) {
    m_bins = bins;
    Invalidate(false);
}

void CHistogramView::ShowValueLevel(int value) {
    // Dropping six bits makes an 8-bit level: 8192 and 8255 both become 128. The view is redrawn
    // only when that level changes.
    if (std::exchange(m_valueLevel, value >> 6) != value >> 6) Invalidate(false);
}

void CHistogramView::SelectMark(LevelMark mark) {
    if (std::exchange(m_selectedMark, mark) != mark) Invalidate(false);
}

int CHistogramView::GetLevel(LevelMark mark) const {
    return GetMarkLevel(m_owner.GetCorrection(), mark, m_channel);
}

// ---- Geometry

CRect CHistogramView::GetPlot() const {
    const CRect client = GetClientRect();
    const int left = (client.Width() - kPlotWidth) / 2;
    return {left, client.top + 6, left + kPlotWidth, client.bottom - 12};
}

bool CHistogramView::HasMark(LevelMark mark) const {
    if (mark == None) return false;
    // The master channel has the output marks but no neutral one. A single channel has shadow,
    // neutral and highlight, and no marks at all in camera mode.
    return m_channel == 0 ? mark != Neutral : !IsOutputMark(mark) && !m_owner.IsCameraMode();
}

CRect CHistogramView::GetMarkRect(LevelMark mark) const {
    // The empty rectangle contains no point, so FindMark can't hit a mark that the channel doesn't
    // have.
    if (!HasMark(mark)) return {};
    const CRect plot = GetPlot();
    int level = GetLevel(mark);
    if (IsOutputMark(mark)) {
        const int y = plot.bottom - (plot.Height() - 1) * level / kMaxLevel8;
        return {CPoint(plot.right + 1, y - kMarkSize.cy / 2), kMarkSize};
    }
    // The neutral level is relative to the other two marks. With shadow 20, highlight 220 and
    // neutral 128 the mark stands at 20 + 200 * 128 / 255 = 120.
    if (mark == Neutral)
        level = GetLevel(Shadow) + (GetLevel(Highlight) - GetLevel(Shadow)) * level / kMaxLevel8;
    return {CPoint(plot.left + 1 + level - kMarkSize.cx / 2, plot.bottom + 1), kMarkSize};
}

LevelMark CHistogramView::FindMark(CPoint point) const {
    // Marks may overlap, and the first hit wins: a highlight on top of the shadow is the one that
    // can be grabbed.
    for (const LevelMark mark : {OutputHighlight, OutputShadow, Highlight, Neutral, Shadow}) {
        if (GetMarkRect(mark).PtInRect(point)) return mark;
    }
    return None;
}

// ---- Moving a mark

void CHistogramView::BeginMovement() {
    m_owner.BeginRealTimeFeedback();
    m_startLevel = GetLevel(m_selectedMark);
    m_startShadow = GetLevel(Shadow);
    m_startHighlight = GetLevel(Highlight);
    if (m_selectedMark != Neutral) return;
    // Brings the curves to the grey points before the movement. The lookup tables are fetched for
    // their effect on the curves, before MakeNeutralTables sets new points.
    SetNeutralCurves();
    for (CSinglePointCurve& curve : m_neutralCurves)
        curve.GetLookupTable();
}

void CHistogramView::MoveSelectedMark(int level) {
    const MarkRange range = GetMarkRange(m_owner.GetCorrection(), m_selectedMark, m_channel);
    level = std::clamp(level, range.low, range.high);
    // A mark that is held at its limit ends here, so that it neither counts as moved nor costs an
    // update.
    if (level == GetLevel(m_selectedMark)) return;
    SetMarkLevel(m_owner.EditCorrection(), m_selectedMark, m_channel, level);
    m_hasMoved = true;
    m_owner.RefreshLabels();
    Invalidate(false);
    // Cut-off mode has its own tables, as the preview then shows the uncorrected image. Output
    // marks get no quick feedback and show their effect in EndMovement.
    if (m_cutOffMode)
        UpdateCutOffModeFeedback(level);
    else if (!IsOutputMark(m_selectedMark))
        m_owner.ShowRealTimeFeedback(kGroupLevels,
                                     m_selectedMark == Neutral ? MakeNeutralTables() : MakeStretchTables());
}

// May be called when nothing has moved, as by any loss of focus. Both flags are cleared first, so
// a second call doesn't update again. After cut-off mode the preview needs an update even if the
// mark stayed where it was.
void CHistogramView::EndMovement() {
    const bool hasMoved = std::exchange(m_hasMoved, false);
    const bool showedCutOff = std::exchange(m_cutOffMode, false);
    if (IsAppQuitting()) return;
    if (hasMoved) m_owner.UpdateCutOffLevels(m_channel == 0);
    if (hasMoved || showedCutOff) m_owner.UpdatePreviewFor(kGroupLevels, kUpdateAndWait);
    if (std::exchange(m_hiresSuspended, false)) m_owner.GetPreview()->SetHiresMode(true);
}

// ---- The mouse

void CHistogramView::OnLButtonDown(UINT flags, CPoint point) {
    const LevelMark mark = FindMark(point);
    if (mark != None) m_owner.CloseEditors();
    SetFocus();
    m_owner.SelectMark(m_channel, mark);
    if (mark == None) return;
    // Needs the mark that the owner has just selected, and must come before BeginCutOffMode, which
    // shows the starting level.
    BeginMovement();
    if (IsAltKeyDown() && m_channel == 0 && !IsOutputMark(mark)) BeginCutOffMode();
    m_pressPoint = point;
    CaptureForPull(*this);
    m_dragging = true;
}

void CHistogramView::OnMouseMove(UINT flags, CPoint point) {
    if (!m_dragging || m_selectedMark == None) return;
    // Measured from the press and not from the last move, so that a mark pushed past its limit
    // picks up the mouse again at the same place.
    const CSize way = point - m_pressPoint;
    // An output mark rises as y falls. For the neutral mark a way of 10 pixels between shadow 20
    // and highlight 220 is 10 * 255 / 200 = 12 levels.
    if (IsOutputMark(m_selectedMark))
        MoveSelectedMark(m_startLevel - way.cy * kMaxLevel8 / (GetPlot().Height() - 1));
    else if (m_selectedMark == Neutral)
        MoveSelectedMark(m_startLevel +
                         way.cx * kMaxLevel8 / std::max(m_startHighlight - m_startShadow, kLeastNeutralWay));
    else
        MoveSelectedMark(m_startLevel + way.cx);
}

void CHistogramView::EndDrag() {
    // The flag is cleared before the capture is released, since that sends WM_CAPTURECHANGED at
    // once. A call that came back here through it would find nothing left to end.
    if (!std::exchange(m_dragging, false)) return;
    if (GetCapture() == this) ReleaseCapture();
    EndMovement();
}

// ---- The keys

bool CHistogramView::PreTranslateMessage(MSG* message) {
    // Taken before the dialog can use the arrow keys to move the focus. Control and Tab are taken
    // only if there is an opposite mark to select.
    if (message->message == WM_KEYDOWN && IsArrowKey(message->wParam)) {
        Step(static_cast<UINT>(message->wParam));
        return true;
    }
    const bool isControlTab =
        message->message == WM_KEYDOWN && message->wParam == VK_TAB && IsControlKeyDown();
    return (isControlTab && SelectOppositeMark()) || CButton::PreTranslateMessage(message);
}

void CHistogramView::Step(UINT arrowKey) {
    const bool isVertical = arrowKey == VK_UP || arrowKey == VK_DOWN;
    // Output marks move with up and down, the others with left and right. An arrow key of the
    // wrong direction has no effect.
    if (m_dragging || !HasMark(m_selectedMark) || isVertical != IsOutputMark(m_selectedMark)) return;
    // A held key repeats. Once the mark has moved, the starting levels must stay, because the
    // feedback is reckoned from them until the key goes up.
    if (!m_hasMoved) BeginMovement();
    const int size = IsControlKeyDown() ? kLargeStep : 1;
    MoveSelectedMark(GetLevel(m_selectedMark) + (arrowKey == VK_LEFT || arrowKey == VK_DOWN ? -size : size));
}

void CHistogramView::OnKeyUp(UINT key, UINT repeatCount, UINT flags) {
    if (!IsArrowKey(key)) return CButton::OnKeyUp(key, repeatCount, flags);
    if (!m_dragging) EndMovement();
}

// The release of a held key would go to another window.
void CHistogramView::OnKillFocus(CWnd* winner) {
    if (!m_dragging) EndMovement();
    CButton::OnKillFocus(winner);
}

bool CHistogramView::SelectOppositeMark() {
    // Indexed by the selected mark, so the order must match the values of LevelMark. The entry for
    // Neutral is never read.
    constexpr LevelMark kOpposites[] = {Highlight, None, Shadow, OutputHighlight, OutputShadow};
    if (m_dragging || m_selectedMark == None || m_selectedMark == Neutral) return false;
    SelectMark(kOpposites[static_cast<int>(m_selectedMark)]);
    return true;
}

// ---- Feedback in real time

// Each channel's grey point goes to the mean of the three.
void CHistogramView::SetNeutralCurves() {
    const CImageCorrection& correction = m_owner.GetCorrection();
    // Grey points of 120, 130 and 140 have the mean 130, so the first channel is raised, the
    // second stays and the third is lowered.
    const float mean = (correction.GetGray8(1) + correction.GetGray8(2) + correction.GetGray8(3)) / 3.0f;
    for (int channel = 1; channel <= 3; ++channel) {
        m_neutralCurves[channel - 1].SetPoint(correction.GetGray8(channel), mean);
        m_neutralCurves[channel - 1].UpdateTable8();
    }
}

LevelTables CHistogramView::MakeNeutralTables() {
    SetNeutralCurves();
    LevelTables tables;
    m_neutralCurves[0].BuildDeltaTable(tables.red.data(), false);
    m_neutralCurves[1].BuildDeltaTable(tables.green.data(), false);
    m_neutralCurves[2].BuildDeltaTable(tables.blue.data(), false);
    return tables;
}

// Undoes the stretch that the preview shows, and applies the new one.
LevelTables CHistogramView::MakeStretchTables() const {
    const int shadow = GetLevel(Shadow);
    // At least 1, since it divides below and the two marks might meet.
    const int span = std::max(GetLevel(Highlight) - shadow, 1);
    const int startSpan = m_startHighlight - m_startShadow;
    LevelTable stretch = MakeIdentityTable();
    for (int shown = 1; shown < kMaxLevel8; ++shown) {
        // With a start of 0 to 255 and the shadow moved to 51, the span is 204, and a shown 153
        // becomes (-51 * 255 + 153 * 255) / 204 = 127. Levels 0 and 255 keep their identity
        // entries.
        const int level = ((m_startShadow - shadow) * kMaxLevel8 + shown * startSpan) / span;
        stretch[shown] = static_cast<std::uint8_t>(std::clamp(level, 0, kMaxLevel8));
    }
    const auto tableOf = [&](int channel) {
        // The master channel stretches all three colours, a single channel only its own.
        return m_channel == 0 || m_channel == channel ? stretch : MakeIdentityTable();
    };
    return {tableOf(1), tableOf(2), tableOf(3)};
}

void CHistogramView::BeginCutOffMode() {
    CPreview& view = *m_owner.GetPreview();
    if (!m_owner.GetCorrection().GetApplyHistogram() || !view.HasImage()) return;
    m_cutOffMode = true;
    // Remembered for EndMovement, which switches the mode back on after its update.
    m_hiresSuspended = view.HiresMode();
    if (m_hiresSuspended) view.SetHiresMode(false);
    RenderUncorrected(view, m_owner.EditCorrection());
    UpdateCutOffModeFeedback(m_startLevel);
}

// What the mark doesn't clip turns white for the shadow, and black for the highlight.
void CHistogramView::UpdateCutOffModeFeedback(int level) {
    const bool isShadow = m_selectedMark == Shadow;
    DebugLog(kDebugLogPreview,
             "CHistogramView::UpdateCutOffModeFeedback nNewVal:%i m_TrackIdx:%i m_TrackIdx:%s", level,
             static_cast<int>(m_selectedMark), isShadow ? "kShadow" : "kHighlight");
    // A shadow at 10 keeps 0 to 9 and turns 10 to 255 white. A highlight at 240 turns 0 to 240
    // black and keeps 241 to 255. The level must lie within 0 to 255, or the fill would leave the
    // table.
    LevelTable table = MakeIdentityTable();
    if (isShadow)
        std::fill(table.begin() + level, table.end(), kMaxLevel8);
    else
        std::fill_n(table.begin(), level + 1, 0);
    m_owner.ShowRealTimeFeedback(kGroupLevels, {table, table, table});
}
