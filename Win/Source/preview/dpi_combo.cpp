/*
 * Decides which entries of a resolution list the current source can deliver, and finds the
 * outermost allowed ones. The list functions turn an item's text into a number and pass it through
 * the check on the application's image to CanDeliverResolution.
 */
#include "Win/Source/preview/dpi_combo.h"

#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/shell/app.h"
#include "engine/imagemodel/image_description.h"
#include "engine/pipeline/source/scanner.h"

bool CanDeliverResolution(CImageData& image, int pixelsPerInch) {
    CScanner* source = image.GetActiveSource();
    if (!source || !image.GetDescription()) return false;
    // Either the source takes this resolution directly, or the description is at the true
    // resolution level and the source can reach the scale.
    return source->IsTakeResolution(pixelsPerInch) ||
           (image.GetDescription()->GetResizeLevel() == kResizeTrueResolution &&
            source->CanReachScale(pixelsPerInch));
}

bool IsOutputResolutionAllowed(int pixelsPerInch) {
    const CApp* app = GetApp();
    if (!app || !app->GetImageData() || !app->GetPreviewWindow() || app->IsCameraMode()) return false;
    return CanDeliverResolution(*app->GetImageData(), pixelsPerInch);
}

bool IsResolutionItemAllowed(int index, const CComboBox* combo) {
    if (!combo || index < 0 || index >= combo->GetCount()) return false;
    return IsOutputResolutionAllowed(CStringToInt(combo->GetLBText(index)));
}

// Lowest means first in the list: numbers aren't compared, so the result relies on items in
// ascending order.
int FindLowestAllowedResolutionItem(const CComboBox* combo) {
    for (int index = 0; combo && index < combo->GetCount(); ++index)
        if (IsResolutionItemAllowed(index, combo)) return index;
    return CB_ERR;
}

int FindHighestAllowedResolutionItem(const CComboBox* combo) {
    // A null or empty list starts at -1, so the loop is skipped and CB_ERR comes back.
    for (int index = combo ? combo->GetCount() - 1 : -1; index >= 0; --index)
        if (IsResolutionItemAllowed(index, combo)) return index;
    return CB_ERR;
}

CString GetLowestAllowedResolutionText(const CComboBox* combo) {
    return combo ? combo->GetLBText(FindLowestAllowedResolutionItem(combo)) : CString();
}

CString GetHighestAllowedResolutionText(const CComboBox* combo) {
    return combo ? combo->GetLBText(FindHighestAllowedResolutionItem(combo)) : CString();
}
