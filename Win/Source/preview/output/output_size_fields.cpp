/*
 * Keeps the fields for height, width, zoom and resolution in step with the image's description, in
 * both directions. A change in a field makes it the pending edit and starts a timer; the timer,
 * the loss of the focus or a caller then sends the text to Commit, which changes the description.
 * UpdateOutputSize goes the other way and writes the description's numbers into the fields. While
 * it does, m_bUpdatingControls keeps the resulting notifications from counting as typing. m_shown
 * has the text last meant for each field, by which new input is told from old.
 */
#include "Win/Source/preview/output/output_size_fields.h"

#include <cmath>
#include <set>
#include <tuple>

#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "common/scoped_value.h"
#include "engine/camera/camera.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/user_beside_work.h"

namespace {

constexpr std::uintptr_t kCommitTimer = 1;
constexpr UINT kCommitMilliseconds = 1500;
constexpr std::uint16_t kUsualResolution = 300;
constexpr int kLowestListedResolution = 30;
constexpr int kStandardResolutions[] = {72, 200, 300, 400, 600, 1000, 1200, 1500, 2000, 3000};
constexpr int kTakeCount = 6;
constexpr double kBytesPerMegabyte = 1 << 20;

constexpr OutputField kFields[] = {OutputField::Height, OutputField::Width, OutputField::Zoom,
                                   OutputField::Resolution};

// Null while there is nothing to show.
CScanner* PrepareSource() {
    CImageData* image = GetImageData();
    if (!image || !image->GetDescription() || !image->GetActiveSource()) return nullptr;
    // DescribeOutput divides by the resolution, so a 0 is replaced in the image itself.
    if (image->GetDescription()->GetResolution() == 0)
        image->GetDescription()->SetResolution(kUsualResolution);
    return image->GetActiveSource();
}

// The output resolutions at which the source needs no resampling.
void AddTakeResolutions(std::set<int>& resolutions, CScanner& source, CImageDescription description) {
    // The description is a copy, so the image keeps its resize level.
    if (description.GetResizeLevel() == kResizeTrueResolution) description.SetResizeLevel(kResizeQuality);
    // A take of 1200 at a zoom of 200 % gives 1200 * 100 / 200 = 600. The test of the zoom keeps
    // the division from a zero.
    for (int take = 0; take < kTakeCount && description.GetZoom() > 0; ++take)
        resolutions.insert(static_cast<int>(
            std::lround(source.GetTakeResolution(take, &description) * 100 / description.GetZoom())));
}

}  // namespace

// The callbacks hold `this`, so the object must stay at its address as long as the fields live.
COutputSizeFields::COutputSizeFields(CPreviewWindow& form)
    : m_form(form),
      m_width(GetLengthStep, [this](float length) { CommitStep(OutputField::Width, length); }),
      m_height(GetLengthStep, [this](float length) { CommitStep(OutputField::Height, length); }),
      m_zoom([] { return 1.0f; }, [this](float percent) { CommitStep(OutputField::Zoom, percent); }) {}

// The dialog's items must exist by now. Before this call UpdateOutputSize and FillResolutionCombo
// return at once, as they look for the window of the zoom field or the combo.
void COutputSizeFields::Attach() {
    m_width.SubclassDlgItem(FormItem::kWidth, &m_form);
    m_height.SubclassDlgItem(FormItem::kHeight, &m_form);
    m_zoom.SubclassDlgItem(FormItem::kZoom, &m_form);
    m_resolution.SubclassDlgItem(FormItem::kResolution, &m_form);
}

COutputSizeFields::Unit COutputSizeFields::GetUnit() {
    return static_cast<Unit>(GetApp()->GetPreferences()->GetMeasureUnit());
}

float COutputSizeFields::ToCentimetres(float length) {
    if (GetUnit() == Unit::Centimetres) return length;
    // At a resolution of 300, 600 pixels are 600 * 2.54 / 300 = 5.08 cm. For inches the divisor is
    // 1.
    const double perInch =
        GetUnit() == Unit::Pixels ? std::max<int>(GetImageDescription()->GetResolution(), 1) : 1;
    return static_cast<float>(length * kCentimetresPerInch / perInch);
}

CWnd& COutputSizeFields::GetControl(OutputField field) {
    // In the order of OutputField, whose value is the index here and in m_shown.
    CWnd* const controls[] = {&m_height, &m_width, &m_zoom, &m_resolution};
    return *controls[static_cast<std::size_t>(field)];
}

// --- Typing ---

bool COutputSizeFields::OnNotification(UINT id, UINT code) {
    for (const OutputField field : kFields) {
        if (GetControl(field).GetDlgCtrlID() != id) continue;
        const bool isCombo = field == OutputField::Resolution;
        // Setting a field's text sends EN_CHANGE just as typing does. Without this the program's
        // own number would become a pending edit.
        if (m_bUpdatingControls) return true;
        if (code == (isCombo ? CBN_EDITCHANGE : EN_CHANGE)) ScheduleEditCommit(field);
        // Another program has the keyboard for a moment, and the rest follows.
        const bool isInterrupted = isCombo && IsHalfTyped(field) && !HasKeyboard();
        // Needs no pending edit, because Commit ignores a text that is the same as the shown one.
        if (code == (isCombo ? CBN_KILLFOCUS : EN_KILLFOCUS) && !isInterrupted) CommitTyped(field);
        if (isCombo && code == CBN_SELCHANGE) CommitChosenResolution();
        return true;
    }
    return false;
}

void COutputSizeFields::ScheduleEditCommit(OutputField field) {
    m_nPendingEdit = field;
    // Setting the same timer again restarts it, so the time counts from the last key. There is one
    // pending field at a time.
    m_form.SetTimer(kCommitTimer, kCommitMilliseconds);
}

void COutputSizeFields::CancelEditCommit() {
    // The pending edit and its timer outlive a hold, so that the text can still be committed after
    // it.
    if (m_isTextHeld) return;
    if (std::exchange(m_nPendingEdit, std::nullopt)) m_form.KillTimer(kCommitTimer);
}

bool COutputSizeFields::OnTimer(std::uintptr_t id) {
    if (id != kCommitTimer) return false;
    // The timer isn't stopped here, so a held or half typed number is looked at again after the
    // next interval.
    if (!m_nPendingEdit || m_isTextHeld || IsHalfTyped(*m_nPendingEdit)) return true;
    // Lets the user type on after the commit: "5" stays "5" and doesn't become "5.00", because
    // Show leaves the field's text alone when the numbers are equal.
    const ScopedValue typing(m_typedField, m_nPendingEdit);
    CommitPendingEdit();
    return true;
}

// The number is still to come, or its decimals are. It would otherwise be typed into the old one.
bool COutputSizeFields::IsHalfTyped(OutputField field) {
    const std::string text = GetControl(field).GetWindowText().String();
    // A "3" may be on its way to "300", so a resolution below the lowest one waits.
    if (field == OutputField::Resolution) return ReadFieldNumber(text.c_str()) < kLowestResolution;
    if (text.empty()) return true;
    int start = 0;
    int end = 0;
    // The combo has returned above, so the control is one of the edit fields.
    static_cast<CEdit&>(GetControl(field)).GetSel(start, end);
    // With the caret right behind the separator, "2." may still become "2.5".
    return start > 0 && (text.at(start - 1) == '.' || text.at(start - 1) == ',');
}

bool COutputSizeFields::CommitPendingEdit() {
    if (!m_nPendingEdit || m_isTextHeld) return false;
    const auto getSize = [] {
        const CImageDescription& image = *GetImageDescription();
        return std::tuple(image.GetCropWidth(), image.GetCropHeight(), image.GetZoom(),
                          image.GetResolution());
    };
    // A commit can be refused or change nothing, so the description is compared before and after
    // it.
    const auto before = getSize();
    CommitTyped(*m_nPendingEdit);
    return getSize() != before;
}

bool COutputSizeFields::HasTypedText() {
    return m_nPendingEdit && GetControl(*m_nPendingEdit).GetWindowText() != GetShownText(*m_nPendingEdit);
}

bool COutputSizeFields::DropTypedText() {
    if (!HasTypedText()) return false;
    // Must come before the update, since the field of a pending edit isn't written.
    CancelEditCommit();
    UpdateOutputSize();
    return true;
}

const CWnd* COutputSizeFields::GetHeldField() {
    return m_isTextHeld && m_nPendingEdit ? &GetControl(*m_nPendingEdit) : nullptr;
}

void COutputSizeFields::HoldTypedText() {
    // Set before GetHeldField is asked, which returns null without it. ReleaseTypedText asks
    // before it clears the flag for the same reason.
    m_isTextHeld = true;
    if (const CWnd* field = GetHeldField()) LetUserTypeAlways(*field);
}

void COutputSizeFields::ReleaseTypedText() {
    if (const CWnd* field = GetHeldField()) LetUserTypeAlways(*field, false);
    m_isTextHeld = false;
    // If the user is still in the field, nothing is committed here: the timer has run on through
    // the hold and does it.
    if (IsAppQuitting()) return;
    // The user may have left the field meanwhile.
    if (m_nPendingEdit && CWnd::GetFocus() != &GetControl(*m_nPendingEdit)) CommitTyped(*m_nPendingEdit);
}

void COutputSizeFields::CommitTyped(OutputField field) {
    if (m_isTextHeld) return;
    // With no edit pending, the update after the commit may write the field in its full form, such
    // as "5.00" for "5". The field is passed by value, so clearing m_nPendingEdit doesn't affect
    // it.
    CancelEditCommit();
    Commit(field, GetControl(field).GetWindowText());
}

// An arrow key starts from the typed number.
void COutputSizeFields::CommitStep(OutputField field, float number) {
    // Otherwise the field would keep its typed text and not show the stepped number. The step goes
    // round Commit, as it has a number and no text to compare.
    CancelEditCommit();
    field == OutputField::Zoom ? CommitZoom(number) : CommitLength(field, number);
}

// --- Showing ---

void COutputSizeFields::Show(OutputField field, const CString& text) {
    // Noted even if the field keeps its text, because Commit and HasTypedText compare with it.
    // This method serves the three edit fields; the combo has ShowResolution.
    m_shown[static_cast<std::size_t>(field)] = text;
    if (field == m_nPendingEdit) return;
    auto& edit = static_cast<CEdit&>(GetControl(field));
    const CString typed = edit.GetWindowText();
    if (typed == text || (field == m_typedField && ReadFieldNumber(typed) == ReadFieldNumber(text))) return;
    const ScopedValue updating(m_bUpdatingControls, true);
    int start = 0;
    int end = 0;
    edit.GetSel(start, end);
    edit.SetWindowText(text);
    // SetWindowText moves the caret to the start, so it is put back. If something was selected,
    // the whole new number is, and the next key replaces it.
    start == end ? edit.SetSel(start, end) : edit.SetSel(0, -1);
}

void COutputSizeFields::UpdateOutputSize() {
    if (!m_zoom.m_hWnd || !PrepareSource()) return;
    const bool isStored = m_form.GetControls().modeSettings.IsStoredInUse();
    if (IsBeforeFirstCapture() && !m_form.GetPreview()->IsScanRunning() && !isStored &&
        !m_form.HasState(kStateSwitching))
        m_form.GetCaptureFlow()->FitCropToChosenType();
    // Goes before DescribeOutput, which copies the description: ShowZoom may set its zoom to 100,
    // and the lengths are multiplied by it.
    const bool zoomChanged = ShowZoom();
    const CImageDescription output = DescribeOutput();
    ShowLengths(output);
    const auto bytes = static_cast<double>(output.GetByteSize(GetImageCorrection()->GetMode()));
    m_form.SetDlgItemText(FormItem::kFileSize, FormatCString("%0.2f", bytes / kBytesPerMegabyte));
    m_form.GetPreview()->UpdateBaseSize(true);
    m_form.ShowZoomPercent();
    // The combo's list depends on the zoom, so without a new one only the number is shown.
    zoomChanged ? FillResolutionCombo() : ShowResolution();
}

void COutputSizeFields::ShowLengths(const CImageDescription& description) {
    const Unit unit = GetUnit();
    const double pixelsPerCentimetre = description.GetResolution() / kCentimetresPerInch;
    float width = description.GetCropWidth();
    float height = description.GetCropHeight();
    // CommitLength does the reverse when it picks the crop's side for a field.
    description.SwapForRotation(width, height);

    const auto format = [&](double centimetres) {
        // Centimetres times percent are hundredths of a centimetre in the output. 10 cm at 150 %
        // give 1500, shown as 15.00 cm; in inches 1500 / 2.54 rounds to 591, shown as 5.91; at a
        // resolution of 300 it is 1772 pixels.
        const double hundredths = centimetres * description.GetZoom();
        if (unit == Unit::Pixels)
            return FormatCString("%.0f", std::round(hundredths * 0.01 * pixelsPerCentimetre));
        return FormatCString(
            "%3.2f", std::round(hundredths / (unit == Unit::Inches ? kCentimetresPerInch : 1)) * 0.01);
    };
    Show(OutputField::Width, format(width));
    Show(OutputField::Height, format(height));
}

bool COutputSizeFields::IsBeforeFirstCapture() const {
    return m_form.IsCameraMode() && !m_form.GetPreview()->HasImage();
}

CImageDescription COutputSizeFields::DescribeOutput() const {
    CImageDescription output = *GetImageDescription();
    if (output.HasCrop()) return output;
    output.SetCrop(0, 0, GetImageData()->GetCropWidthOrFull(), GetImageData()->GetCropHeightOrFull());
    if (!IsBeforeFirstCapture()) return output;

    const ImageSize whole = m_form.GetCaptureFlow()->GetSizeOfNextCapture();
    // The size in pixels becomes centimetres at the output resolution: 6000 pixels at 300 are 6000
    // * 2.54 / 300 = 50.8 cm.
    const double pixel = kCentimetresPerInch / output.GetResolution();
    if (whole.width > 0 && whole.height > 0)
        output.SetCrop(0, 0, static_cast<float>(whole.width * pixel),
                       static_cast<float>(whole.height * pixel));
    return output;
}

bool COutputSizeFields::ShowZoom() {
    CImageDescription& description = *GetImageDescription();
    // Written as a negation so that it also catches a NaN, for which each comparison is false.
    if (!(description.GetZoom() >= 1)) description.SetZoom(100);
    // A source without an image has no limit to tell.
    const auto highest = static_cast<float>(GetImageData()->GetActiveSource()->GetMaxScale());
    // Limits the shown number alone. The description keeps its larger zoom until ClampZoomToSource
    // lowers it.
    const float zoom = highest >= 1 ? std::min(description.GetZoom(), highest) : description.GetZoom();
    Show(OutputField::Zoom, FormatCString("%.0f", std::round(zoom)));
    // m_shownZoom starts at 0, below any zoom shown here, so the first call reports a change and
    // has the combo filled.
    return std::exchange(m_shownZoom, zoom) != zoom;
}

void COutputSizeFields::ShowResolution() {
    const ScopedValue updating(m_bUpdatingControls, true);
    const CString text = IntToString(GetImageDescription()->GetResolution());
    m_shown[static_cast<std::size_t>(OutputField::Resolution)] = text;
    if (m_nPendingEdit == OutputField::Resolution) return;
    // The next digit follows where the caret is.
    if (m_typedField == OutputField::Resolution && m_resolution.GetWindowText() == text) return;
    // For a resolution that isn't listed this is -1, and selecting -1 empties the edit part. So
    // the text is written after the selection.
    const int item = m_resolution.FindStringExact(-1, text);
    if (m_resolution.GetCurSel() != item) m_resolution.SetCurSel(item);
    if (m_resolution.GetWindowText() != text) m_resolution.SetWindowText(text);
}

void COutputSizeFields::FillResolutionCombo() {
    CScanner* source = PrepareSource();
    if (!source || !m_resolution.m_hWnd || m_bFillingResolutions) return;
    // ResetContent would take away the text that the user is typing, so the list waits.
    if (m_form.HasState(kStateSwitching) || m_nPendingEdit == OutputField::Resolution ||
        m_typedField == OutputField::Resolution)
        return ShowResolution();
    // ClampZoomToSource below can come back here through ShowNewZoom; the flag ends that second
    // call at the top.
    const ScopedValue filling(m_bFillingResolutions, true);
    const CImageDescription& description = *GetImageDescription();
    if (description.GetResolution() > source->GetMaxResolution()) ClampZoomToSource();

    // The set sorts the numbers and drops doubles: a current 300 and the standard 300 make one
    // item. The description is a reference, so a zoom just clamped already counts.
    std::set<int> resolutions{description.GetResolution()};
    if (!m_form.IsCameraMode() || m_form.GetPreview()->HasImage())
        AddTakeResolutions(resolutions, *source, description);
    const int highest = source->GetMaxResolution();
    for (const int resolution : kStandardResolutions)
        if (resolution <= highest) resolutions.insert(resolution);

    const ScopedValue updating(m_bUpdatingControls, true);
    m_resolution.ResetContent();
    for (const int resolution : resolutions) {
        if (resolution < kLowestListedResolution) continue;
        m_resolution.AddStringWithBitmap(
            IntToString(resolution), IsOutputResolutionAllowed(resolution) ? CDPICombo::kAllowedBitmap : -1);
    }
    ShowResolution();
}

void COutputSizeFields::Refresh() {
    CancelEditCommit();
    const char* unit = GetUnit() == Unit::Pixels ? "pix." : GetUnit() == Unit::Inches ? "\"" : "cm";
    m_form.SetDlgItemText(FormItem::kWidthUnit, unit);
    m_form.SetDlgItemText(FormItem::kHeightUnit, unit);
    UpdateOutputSize();
    // UpdateOutputSize refills the list for a new zoom only, but other settings can change it too.
    FillResolutionCombo();
}

// --- For the preview window's callers ---

void CPreviewWindow::UpdateOutputSize() {
    m_pControls->outputSize.UpdateOutputSize();
}

void CPreviewWindow::FillResolutionCombo() {
    m_pControls->outputSize.FillResolutionCombo();
}

bool CPreviewWindow::IsSizeLocked() const {
    // Counts as unlocked until the controls are attached.
    return m_pControls->IsAttached() && IsDlgButtonChecked(FormItem::kSizeLock);
}

void CPreviewWindow::OnSizeLock() {
    GetApp()->GetPreferences()->SetSizeLocked(IsDlgButtonChecked(FormItem::kSizeLock));
}

void CPreviewWindow::OnOutputPageChanged(bool alsoResolution) {
    if (alsoResolution) m_pControls->outputSize.CommitChosenResolution();
}
