/*
 * Measures colours of the preview and hands them to the read-out rows, for the cursor and for a
 * list of points set by the user. A measurement takes a 14-bit pixel from before and after the
 * correction: the first gives the exposure, the second is converted to the output mode. Points are
 * stored as fractions in the image's own orientation, so they hold when the view is zoomed or
 * turned, and MeasurePoints brings them back to view pixels. Adding or removing points ends in
 * OnPointsChanged, which fits the window's height, measures again and repaints the preview.
 */
#include "Win/Source/tools/color_info/color_info_window.h"

#include "Win/Cross/Source/colour/icm_color_manager.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/tools/mouse_drag.h"
#include "Win/Source/preview/view/measure_pixel.h"
#include "Win/Source/setups/forms/setting_choices.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/tools/histogram/static_dbl_clk_aware.h"
#include "engine/camera/camera.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_correction.h"
#include "platform/window/controls/notifications.h"

using Pixel = CColorInfoWindow::Pixel;
using Values = CColorInfoView::Values;

namespace {

enum Control : UINT {
    kCursorRow = 1001,
    kPicker = 1274,
    kRemoveAll = 1278,
    // The rows' IDs follow each other, 1279 to 1283, because the index is added to this one. A
    // sixth row would collide with kHidePoints.
    kFirstPointRow = 1279,
    kHidePoints = 1284,
    kSampleCombo = 1286,
};

constexpr int kPickerCursor = 234;
constexpr int kBottomMargin = 10;

// With 8 bits of precision.
Pixel LookUp(const Pixel& pixel, const LevelTables& tables) {
    // The low six bits are dropped to index the table, and the entry is scaled back to 14 bits:
    // level 8200 reads entry 128, and a 140 found there becomes 8960. The minimum keeps a level
    // beyond 14 bits inside the table.
    const auto lookUp = [](const LevelTable& table, int level) {
        return static_cast<std::uint16_t>(table[std::min(level >> 6, kMaxLevel8)] << 6);
    };
    return {lookUp(tables.red, pixel[0]), lookUp(tables.green, pixel[1]), lookUp(tables.blue, pixel[2])};
}

// The colour manager keeps its transforms, so this builds one only after a change of profile.
std::array<std::int16_t, 4> ToOutput(Pixel pixel) {
    CColorManager& colors = *GetApp()->GetColorManager();
    const CImageCorrection& correction = *GetImageCorrection();
    std::array<std::int16_t, 4> values{};
    if (correction.GetMode() == kModeRGB || correction.GetMode() == kModeRGB16) {
        if (correction.GetConvert()) colors.RGBToRGB(kSourceDestination, pixel.data(), 1, kOutRGB);
        // From 14 to 8 bits, for 16-bit output too: 16383 is shown as 255.
        std::ranges::transform(pixel, values.begin(), [](int level) { return level >> 6; });
    } else if (correction.GetMode() == kModeCMYK) {
        std::array<std::uint8_t, 4> inks{};
        colors.RGBToCMYK(kSourceDestination, pixel.data(), inks.data(), 1);
        // Ink bytes become whole per cent, rounded down: 128 gives 50 and 255 gives 100.
        std::ranges::transform(inks, values.begin(), [](int ink) { return ink * 100 / kMaxLevel8; });
    } else {
        std::uint16_t gray = 0;
        colors.RGBToGray(pixel.data(), &gray, 1);
        // Turned over, so that dark is high: a level of 12800 is 200 in 8 bits and is shown as 55.
        // It goes to the last place, the one the view draws in grey mode.
        values[3] = static_cast<std::int16_t>(kMaxLevel8 - (gray >> 6));
    }
    return values;
}

// The exposure comes from the mean of the three uncorrected channels, so a correction doesn't move
// it. Without a camera it is 0.
Values Measure(const Pixel& before, const Pixel& after) {
    const CCamera* camera = GetCameraForStops();
    const double level = (before[0] + before[1] + before[2]) / 3.0 / kLevels14;
    return {camera ? static_cast<float>(camera->GetLog2Exposure(level)) : 0.0f, ToOutput(after)};
}

CColorInfoWindow::Place ToPlace(CPoint point, CSize area) {
    // The middle of the pixel, so that it is found again after rounding.
    CColorInfoWindow::Place place{(point.x + 0.5) / area.cx, (point.y + 0.5) / area.cy};
    // From the view's orientation to the image's. MeasurePoints turns back with the orientation
    // that holds then, so a point stays on its motif after a rotation.
    Orientation::Current().ToImage(place.x, place.y);
    return place;
}

}  // namespace

const MessageMap& CColorInfoWindow::GetMessageMap() const {
    static const MessageMap map(CToolWindow::GetMessageMap(),
                                {
                                    On::Clicked(kPicker, &CColorInfoWindow::OnPicker),
                                    On::Clicked(kRemoveAll, &CColorInfoWindow::RemoveAllPoints),
                                    On::Clicked(kHidePoints, &CColorInfoWindow::OnHidePoints),
                                    On::Control(CBN_SELCHANGE, kSampleCombo, &CColorInfoWindow::OnSampleSize),
                                });
    return map;
}

bool CColorInfoWindow::OnInitDialog() {
    const bool result = CToolWindow::OnInitDialog();
    m_pickerButton.SubclassDlgItem(kPicker, this);
    m_toolTip.AddWindowTool(&m_pickerButton, GetLocalizedString("Color point picker", 43141));
    GetToolManager()->SetHandler(Tool::ColorInfoPicker,
                                 std::make_unique<CColorInfoPickToolHandler>(
                                     GetPreview(), LoadCursor(kPickerCursor), &m_pickerButton, *this));
    m_sampleCombo.SubclassDlgItem(kSampleCombo, this);
    for (const Choice& size : GetPickerSizeChoices())
        m_sampleCombo.AddString(size.text);
    m_sampleCombo.SetCurSel(GetApp()->GetPreferences()->GetPickerSize());
    GetPreview()->SetShowColorInfoPoints(true);
    m_cursorRow.SubclassDlgItem(kCursorRow, this);
    for (UINT index = 0; index < kMaxPoints; ++index)
        m_pointRows[index].SubclassDlgItem(kFirstPointRow + index, this);
    SetCompact(!GetPreviewWindow()->UseCameraSetups());
    // Comes after the rows are subclassed, since it shows or hides them and they have no window
    // before.
    FitHeight();
    return result;
}

void CColorInfoWindow::OnShowWindow(bool show, UINT status) {
    CToolWindow::OnShowWindow(show, status);
    // Hiding the window also gives up its picker, whose points could no longer be read here. While
    // the program quits the tool is left as it is.
    if (!show && !IsAppQuitting()) GetToolManager()->SelectTool(Tool::Crop);
}

// Before the program's shortcuts, in which these keys delete the image.
bool CColorInfoWindow::PreTranslateMessage(MSG* message) {
    if (message->message != WM_KEYDOWN || (message->wParam != VK_BACK && message->wParam != VK_DELETE))
        return CToolWindow::PreTranslateMessage(message);
    // The last of the remaining points is selected next. If none remains this selects -1, which
    // DeleteSelectedPoint and DragPoint refuse.
    if (DeleteSelectedPoint()) SelectPoint(GetPointCount() - 1);
    // Also when there was no point to delete, as the key would otherwise go on to the shortcuts.
    return true;
}

void CColorInfoWindow::OnHidePoints() {
    GetPreview()->SetShowColorInfoPoints(!DlgItemGetCheck(this, kHidePoints));
    GetPreview()->Invalidate(false);
}

void CColorInfoWindow::OnSampleSize() {
    m_sampleCombo.ValidateSelection();
    GetApp()->GetPreferences()->SetPickerSize(static_cast<std::int8_t>(m_sampleCombo.GetCurSel()));
    MeasurePoints();
}

// ---- The read-outs

std::array<CColorInfoView*, 2> CColorInfoWindow::GetCursorRows() {
    return {&m_cursorRow, &GetPreviewWindow()->GetControls().colorReadout};
}

void CColorInfoWindow::SetCompact(bool compact) {
    for (CColorInfoView* row : GetCursorRows())
        row->SetExposureShown(!compact);
    const CColorInfoView::Gaps gaps{compact ? 3 : 6, 3, 3, 3};
    // Gaps are set for this window's rows only; the form's read-out keeps its own.
    m_cursorRow.SetGaps(gaps);
    for (CColorInfoView& row : m_pointRows) {
        row.SetExposureShown(!compact);
        row.SetGaps(gaps);
    }
}

void CColorInfoWindow::ShowCursorValues(const Pixel& before, const Pixel& after) {
    const Values values = Measure(before, after);
    for (CColorInfoView* row : GetCursorRows())
        row->SetValues(GetImageCorrection()->GetMode(), values);
}

void CColorInfoWindow::RemeasureAll() {
    // The preferences sheet may have changed it.
    if (const int size = GetApp()->GetPreferences()->GetPickerSize(); size != m_sampleCombo.GetCurSel())
        m_sampleCombo.SetCurSel(size);
    const CImageCorrection& correction = *GetImageCorrection();
    for (CColorInfoView* row : GetCursorRows()) {
        // Values of another mode mean nothing; new ones come with the next rendering.
        const bool keepsValues = row->GetMode() == correction.GetMode() && GetPreview()->HasImage();
        // Fresh values are zeros and not negative, so the boxes show 0 meanwhile instead of
        // staying blank.
        row->SetValues(correction.GetMode(), keepsValues ? row->GetValues() : Values{});
    }
    // Has the transform built now, and not at the mouse's next move.
    if (GetPreview()->HasImage()) ToOutput({});
    GetPreviewWindow()->GetControls().colorReadout.SetSoftProof(correction.GetSoftProof());
    MeasurePoints();
}

void CColorInfoWindow::UpdateThroughTables(const LevelTables& tables) {
    MeasurePoints(&tables);
}

void CColorInfoWindow::MeasurePoints(const LevelTables* tables) {
    CPreview& view = *GetPreview();
    const CImageCorrection& correction = *GetImageCorrection();
    const CRect image = view.GetImageRect();
    for (int index = 0; index < GetPointCount(); ++index) {
        // These zeros are shown when there is no image or a scan is running.
        Values values;
        if (view.HasImage() && !view.IsScanRunning()) {
            auto [x, y] = m_points[index];
            // Works on a copy, so the stored point keeps the image's orientation.
            Orientation::Current().ToView(x, y);
            // The fractions are scaled to the present size of the view. A point set on pixel 100
            // of 200 is stored as 0.5025, and at a width of 300 it is measured at pixel 150.
            const auto [before, after] = MeasurePixel(
                view, {static_cast<int>(x * image.Width()), static_cast<int>(y * image.Height())});
            // The tables act on the corrected pixel only, on top of the correction it already has;
            // the exposure is the same with and without them.
            values = Measure(before, tables ? LookUp(after, *tables) : after);
        }
        m_pointRows[index].SetValues(correction.GetMode(), values);
    }
}

// ---- The points

void CColorInfoWindow::SelectPoint(int index) {
    m_selectedPoint = index;
    GetPreview()->Invalidate(false);
}

void CColorInfoWindow::AddPoint(CPoint point, CSize area) {
    // There are no more points than rows to show them. PtInRect excludes the right and bottom
    // edges, so a width of 100 admits 0 to 99 and the stored fractions stay below 1.
    if (GetPointCount() == kMaxPoints || !CRect({}, area).PtInRect(point)) return;
    m_points.push_back(ToPlace(point, area));
    m_selectedPoint = GetPointCount() - 1;
    OnPointsChanged();
}

void CColorInfoWindow::DragPoint(CSize area) {
    CPreview& view = *GetPreview();
    FollowMouseDrag(view, [&](CPoint point) {
        // The scroll position makes the point count from the image's origin, as the area does: 30
        // in a view scrolled by 200 is 230.
        point += view.GetScrollPosition();
        // Tested at each movement. Outside the image the point stays at its last valid place.
        if (m_selectedPoint < 0 || m_selectedPoint >= GetPointCount() || !CRect({}, area).PtInRect(point))
            return;
        m_points[m_selectedPoint] = ToPlace(point, area);
        // The number of points is the same, so the window's height needs no fitting as it does in
        // OnPointsChanged.
        MeasurePoints();
        view.Invalidate(false);
    });
}

bool CColorInfoWindow::DeleteSelectedPoint() {
    if (m_selectedPoint < 0 || m_selectedPoint >= GetPointCount()) return false;
    // Later points move up by one row. The selected index stays, and so means the following point,
    // or none after the last; PreTranslateMessage then chooses another.
    m_points.erase(m_points.begin() + m_selectedPoint);
    OnPointsChanged();
    return true;
}

void CColorInfoWindow::RemoveAllPoints() {
    m_points.clear();
    m_selectedPoint = CColorInfoPickToolHandler::kNoPoint;
    OnPointsChanged();
}

void CColorInfoWindow::OnPointsChanged() {
    FitHeight();
    MeasurePoints();
    GetPreview()->Invalidate(false);
}

void CColorInfoWindow::FitHeight() {
    for (int index = 0; index < kMaxPoints; ++index)
        WindowShow(&m_pointRows[index], index < GetPointCount());
    // The window ends below the last visible row, or below the button when there are no points.
    // With three points that row is 1279 + 3 - 1 = 1281.
    CRect last = DlgItemGetWindowRect(
        this, m_points.empty() ? UINT{kRemoveAll} : kFirstPointRow + GetPointCount() - 1);
    ScreenToClient(&last);
    // The difference may be negative, which shrinks the window after points are removed: a row
    // ending at 200 in a client area of 250 gives -40.
    GrowWindow(this, last.bottom + kBottomMargin - GetClientRect().bottom);
}
