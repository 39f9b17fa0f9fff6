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
#include "engine/foundation/application_services.h"
#include "engine/foundation/scoped_value.h"

namespace {

constexpr float kSmallestChangeInCentimetres = 0.009f;
constexpr int kLowestResolution = 30;
constexpr int kHighestStorableResolution = 65535;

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
    if (m_bCommitting || text == GetShownText(field) || !GetImageData()->GetActiveSource()) return;
    const ScopedValue committing(m_bCommitting, true);
    const float number = ReadFieldNumber(text);
    switch (field) {
        case OutputField::Height:
        case OutputField::Width:
            CommitLength(field, number);
            break;
        case OutputField::Zoom:
            CommitZoom(number);
            break;
        case OutputField::FileSize:
            if (std::abs(number - ReadFieldNumber(GetShownText(field))) >= 0.01f)
                ShowLimitMessage(GetLocalizedString(
                    "The output size is not valid. Height and width must be larger than zero!", 41800));
            break;
        case OutputField::Resolution:
            CommitResolution(text);
            break;
    }
    if (!IsAppQuitting()) UpdateOutputSize();
}

void COutputSizeFields::ShowLimitMessage(const CString& text) {
    const ScopedValue committing(m_bCommitting, true);
    ShowFormMessage(text);
}

// --- Width and height ---

void COutputSizeFields::CommitLength(OutputField field, float length) {
    CImageData& image = *GetImageData();
    CImageDescription& description = *image.GetDescription();
    const bool isTurned = description.GetRotation() == 90 || description.GetRotation() == 270;
    const bool isWidth = (field == OutputField::Width) != isTurned;
    const double unit = GetUnit() == Unit::Pixels
                            ? kCentimetresPerInch / std::max<int>(description.GetResolution(), 1)
                        : GetUnit() == Unit::Inches ? kCentimetresPerInch
                                                    : 1;
    const auto centimetres = static_cast<float>(length * unit);
    const float cropped = isWidth ? image.GetCropWidthOrFull() : image.GetCropHeightOrFull();
    const float change = centimetres - description.GetZoom() * 0.01f * cropped;
    if (length <= 0 || cropped <= 0 || std::abs(change) < kSmallestChangeInCentimetres) return;

    if (m_form.IsSizeLocked()) {
        const float zoom =
            std::min(std::round(centimetres * 100 / cropped), static_cast<float>(GetHighestZoom()));
        description.SetZoom(std::max(zoom, 1.0f));
    } else {
        ResizeCrop(isWidth, centimetres);
    }
    if (IsAppQuitting()) return;
    UpdateOutputSize();
    CPreview& view = *m_form.GetPreview();
    view.GetCropTracker()->UpdateFromCrop();
    view.AddUndoStateOfKind(UndoKind::SetupUpdate);
    view.Invalidate(false);
    GetApp()->UpdateHistogramAndExposure();
}

void COutputSizeFields::ResizeCrop(bool isWidth, float centimetres) {
    CImageData& image = *GetImageData();
    CImageDescription& description = *image.GetDescription();
    if (!description.HasCrop()) image.ResetCropToFullImage();
    if (isWidth)
        description.FitCropWidth(centimetres, image.GetActiveSource()->GetMaxWidth());
    else
        description.FitCropHeight(centimetres, image.GetActiveSource()->GetMaxHeight());
    if (!ClampZoomToSource()) ShowLimitMessage(CString(GetTooLargeText(isWidth)) + "\n" + GetZoomRangeText());
}

// --- Zoom ---

void COutputSizeFields::CommitZoom(float percent) {
    CImageDescription& description = *GetImageDescription();
    if (percent < 1 || percent > static_cast<float>(GetHighestZoom())) {
        ShowLimitMessage(GetZoomRangeText());
        percent = static_cast<float>(m_nLastValidZoom);
    }
    if (IsAppQuitting() || percent == description.GetZoom()) return;
    CPreview& view = *m_form.GetPreview();
    view.StopRendering();
    description.SetZoom(percent);
    UpdateOutputSize();
    FillResolutionCombo();
    view.UpdatePreview();
}

bool COutputSizeFields::ClampZoomToSource() {
    const auto highest = static_cast<float>(GetHighestZoom());
    if (highest < 1 || GetImageDescription()->GetZoom() <= highest) return true;
    CommitZoom(highest);
    return false;
}

// --- Resolution ---

void COutputSizeFields::CommitChosenResolution() {
    CancelEditCommit();
    if (m_resolution.GetCurSel() != CB_ERR)
        Commit(OutputField::Resolution, m_resolution.GetLBText(m_resolution.GetCurSel()));
}

void COutputSizeFields::CommitResolution(const CString& text) {
    if (!text.IsEmpty() && !IsDigitsOnly(text))
        return ShowLimitMessage(GetLocalizedString("Illegal input! - only digits allowed.", 41917));
    const float typed = ReadFieldNumber(text);
    const int wanted = typed > 0 ? static_cast<int>(std::min(typed, 1e6f)) : 300;
    // A stored image keeps its pixels at any resolution.
    const bool isFile = IsTiffSourceActive();
    const int highest =
        isFile ? kHighestStorableResolution
               : std::min(GetImageData()->GetActiveSource()->GetMaxResolution(), kHighestStorableResolution);
    if ((wanted > highest || (wanted < kLowestResolution && !isFile)) && !IsRemoteRequestRunning())
        ShowValueRangeError(kLowestResolution, highest);
    if (wanted <= highest && !IsAppQuitting()) SetResolution(std::max(wanted, kLowestResolution));
}

void COutputSizeFields::SetResolution(int resolution) {
    CImageDescription& description = *GetImageDescription();
    if (resolution == description.GetResolution()) return;
    CPreview& view = *m_form.GetPreview();
    view.StopRendering();
    const CRelativeCrop crop(*GetImageData());
    description.SetResolution(static_cast<std::uint16_t>(resolution));
    crop.Restore();
    ClampZoomToSource();
    UpdateOutputSize();
    view.UpdatePreview();
}
