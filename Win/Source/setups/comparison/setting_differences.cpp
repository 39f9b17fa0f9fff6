#include "Win/Source/setups/comparison/setting_differences.h"

#include "Win/Source/setups/forms/setting_choices.h"
#include "engine/foundation/application/application_services.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/image_setting.h"

namespace {

struct NamedValue {
    CString name;
    CString text;
};
using Values = std::vector<NamedValue>;

CString Number(double value) {
    return FormatText("%g", {value});
}

CString Switch(bool on) {
    return on ? GetLocalizedString("On", 62023) : GetLocalizedString("Off", 62024);
}

CString Profile(const CFileSpec& profile) {
    return profile.GetName().empty() ? GetNoneText() : CString(profile.GetName());
}

// The values from `first` on, with commas between them.
template <class Getter>
CString List(const CImageCorrection& correction, Getter get, int first, int count) {
    CString text;
    for (int n = first; n < first + count; ++n)
        text += (n == first ? "" : ", ") + Number((correction.*get)(n));
    return text;
}

CString Points(const CPointCurve& curve) {
    CString text;
    for (int n = 0; n < curve.GetPointCount(); ++n)
        text +=
            FormatText("%s%i:%i", {n == 0 ? "" : ", ", curve.GetPoint(n).GetX(), curve.GetPoint(n).GetY()});
    return text;
}

void AddScanValues(Values& values, const CImageCorrection& correction, const CImageDescription& description) {
    const Choices qualities = {{GetLocalizedString("Quality", 41539), 1},
                               {GetLocalizedString("Speed", 41540), 2},
                               {GetLocalizedString("True resolution", 41541), 3}};
    values.insert(
        values.end(),
        {
            {GetLocalizedString("Film type", 62025),
             GetChoiceText(GetFilmTypeChoices(), correction.GetFilmType())},
            {GetLocalizedString("Enhanced shadow detail", 62026), Switch(correction.GetEnhancedShadow())},
            {GetLocalizedString("Mode", 62027), GetChoiceText(GetOutputModeChoices(), correction.GetMode())},
            {GetLocalizedString("Resolution", 62028), Number(description.GetResolution())},
            {GetLocalizedString("Zoom", 62029), Number(description.GetZoom())},
            {GetLocalizedString("Optimize for", 62030),
             GetChoiceText(qualities, description.GetResizeLevel())},
            {GetLocalizedString("Descreen", 62031), Number(description.GetDescreen())},
            {GetLocalizedString("Adaptive light", 62032), Number(description.GetAdaptiveLight())},
        });
}

void AddToneValues(Values& values, const CImageCorrection& correction) {
    values.insert(values.end(),
                  {
                      {GetLocalizedString("Apply sliders", 62035), Switch(correction.GetApplySliders())},
                      {GetLocalizedString("Contrast", 62036), Number(correction.GetContrast())},
                      {GetLocalizedString("Brightness", 62037), Number(correction.GetBrightness())},
                      {GetLocalizedString("Gamma", 62038), Number(correction.GetGamma())},
                      {GetLocalizedString("Shadow depth", 62039), Number(correction.GetLightness())},
                      {GetLocalizedString("Threshold", 62040), Number(correction.GetThreshold())},
                      {GetLocalizedString("Apply curves", 62041), Switch(correction.GetApplyCurves())},
                  });
    const char* const curves[] = {GetLocalizedString("Master", 62042), GetLocalizedString("Red", 62043),
                                  GetLocalizedString("Green", 62044),  GetLocalizedString("Blue", 62045),
                                  GetLocalizedString("Cyan", 62046),   GetLocalizedString("Magenta", 62047),
                                  GetLocalizedString("Yellow", 62048)};
    for (int n = 0; n < CImageCorrection::kGradationCount; ++n)
        values.push_back({FormatText(GetLocalizedString("Gradation: %s", 62049), {curves[n]}),
                          Points(correction.GetGradation(n))});
}

void AddLevelValues(Values& values, const CImageCorrection& correction) {
    constexpr int highlightDot = CImageCorrection::kDotColorCount / 2;
    values.insert(
        values.end(),
        {
            {GetLocalizedString("Apply histogram", 62050), Switch(correction.GetApplyHistogram())},
            {GetLocalizedString("Shadow point", 62190),
             List(correction, &CImageCorrection::GetShadow8, 0, 4)},
            {GetLocalizedString("Neutral point", 62051), List(correction, &CImageCorrection::GetGray, 0, 4)},
            {GetLocalizedString("Highlight point", 62191),
             List(correction, &CImageCorrection::GetHighlight8, 0, 4)},
            {GetLocalizedString("Shadow dot", 62052), List(correction, &CImageCorrection::GetDotColor, 0, 3)},
            {GetLocalizedString("Highlight dot", 62053),
             List(correction, &CImageCorrection::GetDotColor, highlightDot, 3)},
            {GetLocalizedString("Darker levels", 62054),
             GetChoiceText(GetEndPointChoices(), correction.GetEndPoint(0))},
            {GetLocalizedString("Lighter levels", 62055),
             GetChoiceText(GetEndPointChoices(), correction.GetEndPoint(1))},
            {GetLocalizedString("Auto shadow", 62056), Number(correction.GetAutoShadow())},
            {GetLocalizedString("Auto highlight", 62057), Number(correction.GetAutoHighlight())},
            {GetLocalizedString("Remove cast in shadows", 62058), Switch(correction.GetRemoveCastShadow())},
            {GetLocalizedString("Remove cast in highlights", 62059),
             Switch(correction.GetRemoveCastHighlight())},
        });
}

void AddColorValues(Values& values, const CImageCorrection& correction) {
    values.insert(values.end(),
                  {
                      {GetLocalizedString("Apply color correction", 62060), Switch(correction.GetApplyCC())},
                      {GetLocalizedString("Saturation", 62061), Number(correction.GetSaturation())},
                      {GetLocalizedString("Color balance", 62062),
                       List(correction, &CImageCorrection::GetGradationSlider, 0, 6)},
                  });
    const char* const hues[] = {GetLocalizedString("Red", 62043),     GetLocalizedString("Green", 62044),
                                GetLocalizedString("Blue", 62045),    GetLocalizedString("Cyan", 62046),
                                GetLocalizedString("Magenta", 62047), GetLocalizedString("Yellow", 62048)};
    for (int hue = 0; hue < std::ssize(hues); ++hue) {
        values.push_back({FormatText(GetLocalizedString("Color correction: %s", 62063), {hues[hue]}),
                          List(correction, &CImageCorrection::GetColorCorr, 6 * hue, 6)});
    }
    values.insert(values.end(),
                  {
                      {GetLocalizedString("Input profile", 62064), Profile(correction.GetInputProfile())},
                      {GetLocalizedString("RGB profile", 62065), Profile(correction.GetRGBProfile())},
                      {GetLocalizedString("CMYK profile", 62066), Profile(correction.GetCMYKProfile())},
                      {GetLocalizedString("Gray profile", 62067), Profile(correction.GetGrayProfile())},
                      {GetLocalizedString("Convert", 62068), Switch(correction.GetConvert())},
                      {GetLocalizedString("Embed profile", 62069), Switch(correction.GetEmbedProfile())},
                      {GetLocalizedString("Soft proof", 62070), Switch(correction.GetSoftProof())},
                  });
}

void AddTextureValues(Values& values, const CImageCorrection& correction) {
    values.insert(
        values.end(),
        {
            {GetLocalizedString("Apply sharpening", 62071), Switch(correction.GetApplyUSM())},
            {GetLocalizedString("Sharpening amount", 62072), Number(correction.GetUSMAmount())},
            {GetLocalizedString("Sharpening radius", 62073), Number(correction.GetUSMRadius() / 10.0)},
            {GetLocalizedString("Dark limit", 62074), Number(correction.GetUSMDarkLimit())},
            {GetLocalizedString("Noise limit", 62075), Number(correction.GetUSMNoiseLimit())},
            {GetLocalizedString("Sharpening factors", 62076),
             List(correction, &CImageCorrection::GetUSMColFactor, 0, 3)},
            {GetLocalizedString("Apply color noise filter", 62077), Switch(correction.GetApplyCNFilter())},
            {GetLocalizedString("Color noise radius", 62078), Number(correction.GetColorNoiseRadius())},
            {GetLocalizedString("Apply dust repair", 62079), Switch(correction.GetApplyDust())},
            {GetLocalizedString("Dust level", 62080), Number(correction.GetDustLevel())},
        });
}

// The same names in the same order for every setting.
Values Describe(const CImageSetting& setting) {
    const CImageCorrection& correction = *setting.GetCorrection();
    Values values;
    AddScanValues(values, correction, *setting.GetDescription());
    AddToneValues(values, correction);
    AddLevelValues(values, correction);
    AddColorValues(values, correction);
    AddTextureValues(values, correction);
    return values;
}

}  // namespace

std::vector<SettingDifference> FindDifferences(const CImageSetting& stored, const CImageSetting& current) {
    const Values before = Describe(stored);
    const Values now = Describe(current);
    std::vector<SettingDifference> differences;
    for (std::size_t n = 0; n < before.size(); ++n) {
        if (before[n].text != now[n].text)
            differences.push_back({before[n].name, before[n].text, now[n].text});
    }
    return differences;
}
