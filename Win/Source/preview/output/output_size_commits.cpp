// What the user types into the output size's fields becomes a new crop, zoom or resolution.

#include <cmath>

#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/framework/windows/value_checks.h"
#include "Win/Source/preview/output/output_size_fields.h"
#include "Win/Source/preview/output/relative_crop.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/tools/crop_tracker.h"
#include "Win/Source/preview/undo/undo_command.h"
#include "Win/Source/shell/app.h"
#include "common/scoped_value.h"
#include "engine/foundation/application/application_services.h"

namespace {

// The largest value that fits the 16 bits to which SetResolution casts; a higher one would wrap
// round.
constexpr int kHighestStorableResolution = 65535;

// Needs an active source.
int GetHighestZoom() {
    return GetImageData()->GetActiveSource()->GetMaxScale();
}

CString GetZoomRangeText() {
    CString text = GetLocalizedString("The zoom factor must be between %1 and %2 %.", 41567);
    text.Replace("%1", "1");
    text.Replace("%2", IntToString(GetHighestZoom()));
    return text;
}

const char* GetTooLargeText(bool isWidth) {
    return isWidth ? GetLocalizedString(
                         "The image width is too large! This results in a zoom percentage larger "
                         "than the maximum allowed",
                         41783)
                   : GetLocalizedString(
                         "The image height is too large! This results in a zoom percentage larger "
                         "than the maximum allowed",
                         41784);
}

}  // namespace

// The shown numbers are rounded, so one that the user has left alone must not be taken for a new one.
void COutputSizeFields::Commit(OutputField field, const CString& text) {
    // Texts are compared, not numbers: a zoom of 66.7 shows as "67", and leaving the field would
    // otherwise make it 67.
    if (m_bCommitting || text == GetShownText(field) || !GetImageData()->GetActiveSource()) return;
    const ScopedValue committing(m_bCommitting, true);
    const float number = ReadFieldNumber(text);
    switch (field) {
        case OutputField::Height:
        case OutputField::Width:
            CommitLength(field, ReadLength(text));
            break;
        case OutputField::Zoom:
            CommitZoom(number);
            break;
        case OutputField::Resolution:
            CommitResolution(text);
            break;
    }
    // A refused value gets here too, and its field goes back to the number in force.
    if (!IsAppQuitting()) UpdateOutputSize();
}

// In the field's unit, whichever unit the user has typed behind the number.
float COutputSizeFields::ReadLength(const CString& text) {
    // Each factor says how many centimetres one such unit has. With inches as the field's unit, "5
    // cm" becomes 5 * 1 / 2.54 = 1.97. A resolution of 0 counts as 1, so that pixels don't divide
    // by zero.
    const struct {
        const char* name;
        double centimetres;
    } units[] = {
        {"mm", 0.1},
        {"cm", 1},
        {"in", kCentimetresPerInch},
        {"inch", kCentimetresPerInch},
        {"\"", kCentimetresPerInch},
        {"px", kCentimetresPerInch / std::max<int>(GetImageDescription()->GetResolution(), 1)},
    };
    const float number = ReadFieldNumber(text);
    const std::string typed = CString(text).MakeLower().String();
    // Compares the end of the text, and "inch" doesn't end with "in", so both need an entry.
    for (const auto& [name, centimetres] : units)
        if (typed.ends_with(name)) return static_cast<float>(number * centimetres / ToCentimetres(1));
    return number;
}

// The arrow keys reach CommitLength and CommitZoom without passing through Commit, so the flag
// must be set here as well.
void COutputSizeFields::ShowLimitMessage(const CString& text) {
    const ScopedValue committing(m_bCommitting, true);
    ShowFormMessage(text);
}

// --- Width and height ---

void COutputSizeFields::CommitLength(OutputField field, float length) {
    // What the field wouldn't show is no change.
    const float change = length - ReadFieldNumber(GetShownText(field));
    // An arrow step of 0.01 can come out slightly smaller as a difference of floats. With nine
    // tenths of a step as the limit it still counts, while 10.004 typed over 10.00 doesn't.
    if (length <= 0 || std::abs(change) < 0.9f * GetLengthStep()) return;

    CImageData& image = *GetImageData();
    CImageDescription& description = *image.GetDescription();
    CScanner& source = *image.GetActiveSource();
    const bool isTurned = description.GetRotation() == 90 || description.GetRotation() == 270;
    // The fields show the turned image, the crop doesn't turn. At 90 degrees Width gives true !=
    // true, so it sets the crop's height, and Height sets the crop's width.
    const bool isCropWidth = (field == OutputField::Width) != isTurned;
    const CImageDescription output = DescribeOutput();
    const float cropped = isCropWidth ? output.GetCropWidth() : output.GetCropHeight();
    const float whole = isCropWidth ? source.GetMaxWidth() : source.GetMaxHeight();
    // With the size locked, or before there is a picture to crop, a new length changes the zoom
    // and leaves the crop. Otherwise it changes the crop, which can grow up to the whole source.
    const bool scales = m_form.IsSizeLocked() || IsBeforeFirstCapture();
    const float available = scales ? cropped : whole;
    if (available <= 0) return;

    const auto highestZoom = static_cast<float>(GetHighestZoom());
    const float wanted = ToCentimetres(length);
    // Too large a length is cut, applied, and told to the user at the end. With 10 cm available
    // and a highest zoom of 400, a wanted 50 cm becomes 40 cm.
    const float centimetres = std::min(wanted, available * highestZoom / 100);
    // The same as a zoom below 1 %: 0.1 cm from a crop of 20 cm would be 0.5 %. This is refused
    // before anything has changed.
    if (scales && wanted * 100 < cropped) return ShowLimitMessage(GetZoomRangeText());

    CPreview& view = *m_form.GetPreview();
    if (!scales && !description.HasCrop()) image.ResetCropToFullImage();
    if (scales)
        description.ChooseZoom(centimetres * 100 / cropped);
    else if (isCropWidth)
        description.FitCropWidth(centimetres, whole);
    else
        description.FitCropHeight(centimetres, whole);
    UpdateOutputSize();
    view.GetCropTracker()->UpdateFromCrop();
    view.UpdatePreview();
    GetApp()->UpdateHistogramAndExposure();
    if (centimetres < wanted)
        ShowLimitMessage(CString(GetTooLargeText(field == OutputField::Width)) + "\n" + GetZoomRangeText());
}

// --- Zoom ---

void COutputSizeFields::CommitZoom(float percent) {
    CImageDescription& description = *GetImageDescription();
    // Unlike too large a length, a zoom out of range is refused and not cut to the limit.
    if (percent < 1 || percent > static_cast<float>(GetHighestZoom()))
        return ShowLimitMessage(GetZoomRangeText());
    if (percent == description.GetZoom()) return;
    description.ChooseZoom(percent);
    // All its pixels, whatever size that is.
    if (percent == 100) description.ForgetZoomWasChosen();
    ShowNewZoom();
}

// The combo lists resolutions that are calculated from the zoom, so it is filled again.
void COutputSizeFields::ShowNewZoom() {
    UpdateOutputSize();
    FillResolutionCombo();
    m_form.GetPreview()->UpdatePreview();
}

bool COutputSizeFields::ClampZoomToSource() {
    const auto highest = static_cast<float>(GetHighestZoom());
    if (highest < 1 || GetImageDescription()->GetZoom() <= highest) return true;
    const bool wasChosen = GetImageDescription()->IsSizeChosen();
    // The next film may have room for the former one again.
    GetImageDescription()->PullZoom(m_limitedZoom = highest);
    // The answer was taken before PullZoom, so a zoom that the user hadn't chosen doesn't count as
    // chosen after the pull.
    if (!wasChosen) GetImageDescription()->ForgetZoomWasChosen();
    ShowNewZoom();
    return false;
}

// --- Resolution ---

void COutputSizeFields::CommitChosenResolution() {
    // ShowResolution doesn't write the combo while its edit is pending, so that goes first.
    CancelEditCommit();
    // During CBN_SELCHANGE the combo's edit part still has the former text, so the item's own text
    // is read.
    if (m_resolution.GetCurSel() != CB_ERR)
        Commit(OutputField::Resolution, m_resolution.GetLBText(m_resolution.GetCurSel()));
}

void COutputSizeFields::CommitResolution(const CString& text) {
    if (!text.IsEmpty() && !IsDigitsOnly(text))
        return ShowLimitMessage(GetLocalizedString("Illegal input! - only digits allowed.", 41917));
    const float typed = ReadFieldNumber(text);
    // An empty field or a 0 means 300. The cut to a million comes before the cast, because a float
    // beyond the range of int has no defined result there; it is still above the highest
    // resolution and so gets refused.
    const int wanted = typed > 0 ? static_cast<int>(std::min(typed, 1e6f)) : 300;
    // A stored image keeps its pixels at any resolution.
    const bool isFile = IsTiffSourceActive();
    const int highest =
        isFile ? kHighestStorableResolution
               : std::min(GetImageData()->GetActiveSource()->GetMaxResolution(), kHighestStorableResolution);
    if ((wanted > highest || (wanted < kLowestResolution && !isFile)) && !IsRemoteRequestRunning())
        ShowValueRangeError(kLowestResolution, highest);
    // Too low a number is raised, so 20 becomes 30. Too high a one changes nothing.
    if (wanted <= highest && !IsAppQuitting()) SetResolution(std::max(wanted, kLowestResolution));
}

void COutputSizeFields::SetResolution(int resolution) {
    CImageDescription& description = *GetImageDescription();
    if (resolution == description.GetResolution()) return;
    CPreview& view = *m_form.GetPreview();
    // Must be made before the resolution changes, as it notes the crop and a stored image's width
    // at the old one. Restore then compares that with the new width.
    const CRelativeCrop crop(*GetImageData());
    description.SetResolution(static_cast<std::uint16_t>(resolution));
    crop.Restore();
    // If the zoom is still the one to which a source had limited it, the former one is given back
    // first. ClampZoomToSource then cuts it again if there is no room at the new resolution
    // either.
    if (description.GetZoom() == m_limitedZoom) description.GiveZoomBack();
    ClampZoomToSource();
    UpdateOutputSize();
    view.UpdatePreview();
}
