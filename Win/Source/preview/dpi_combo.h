#pragma once

#include "Win/Source/framework/combo_boxes/theme_combo_box.h"

class CImageData;

// The list of output resolutions. Each item begins with its number of pixels per inch.
class CDPICombo : public CThemeComboBox {
public:
    // The green dot, for AddStringWithBitmap, of the resolutions that need no resampling.
    static constexpr int kAllowedBitmap = 490;

    using CThemeComboBox::CThemeComboBox;
    bool IsNumberField() const override { return true; }
};

// Whether the image's active source delivers that resolution by itself.
bool CanDeliverResolution(CImageData& image, int pixelsPerInch);
// The same for the application's image; never in camera mode.
bool IsOutputResolutionAllowed(int pixelsPerInch);
bool IsResolutionItemAllowed(int index, const CComboBox* combo);

// -1 or an empty text when no item is allowed.
int FindLowestAllowedResolutionItem(const CComboBox* combo);
int FindHighestAllowedResolutionItem(const CComboBox* combo);
CString GetLowestAllowedResolutionText(const CComboBox* combo);
CString GetHighestAllowedResolutionText(const CComboBox* combo);
