/*
 * Wraps a grey profile in an RGB one and takes it out again. MakeGrayCarrier gives the three
 * channels of a new RGB profile the tone curve of the grey one, and stores the grey profile's
 * complete bytes in a private tag. GetCarriedGrayProfile reads that tag back and makes a profile
 * from the bytes behind its eight-byte start.
 */
#include "platform/colour/gray_carrier.h"

#include <lcms2.h>

#include <algorithm>
#include <cmath>
#include <memory>

#include "platform/base/error.h"

namespace {

// A private element: its type, four zero bytes, and the grey profile's bytes.
constexpr auto kCarriedProfile = static_cast<cmsTagSignature>(ProfileSignature("LVgr"));
// The length is given because the text holds zeros; without it the view would end after the four
// letters.
constexpr std::string_view kElementStart("LVgr\0\0\0\0", 8);

// When a profile was made stands there.
constexpr std::size_t kDatePlace = 24;
// Six numbers of 16 bits, from the year down to the second.
constexpr std::size_t kDateSize = 12;

using ProfileHandle = std::unique_ptr<void, decltype(&cmsCloseProfile)>;
using CurvePointer = std::unique_ptr<cmsToneCurve, decltype(&cmsFreeToneCurve)>;

// From the grey level to the brightness. A curve to L* has to be bent for that.
CurvePointer MakeToneCurve(cmsHPROFILE grayProfile) {
    // What cmsReadTag returns belongs to the profile, so the caller gets a duplicate that it can
    // free.
    const auto* const stored = static_cast<const cmsToneCurve*>(cmsReadTag(grayProfile, cmsSigGrayTRCTag));
    if (!stored) return {nullptr, &cmsFreeToneCurve};
    if (cmsGetPCS(grayProfile) != cmsSigLabData) return {cmsDupToneCurve(stored), &cmsFreeToneCurve};
    constexpr std::size_t count = 4096;
    std::vector<float> brightness(count);
    for (std::size_t i = 0; i < count; ++i) {
        // The curve's 0 to 1 is L* from 0 to 100. A value of 0.5 is L* 50, and its brightness is
        // ((50 + 16) / 116)³, about 0.184. The null white point means D50, whose Y is 1, so the
        // results lie between 0 and 1 again.
        const cmsCIELab lab = {100.0 * cmsEvalToneCurveFloat(stored, float(i) / (count - 1)), 0, 0};
        cmsCIEXYZ color;
        cmsLab2XYZ(nullptr, &color, &lab);
        brightness[i] = static_cast<float>(color.Y);
    }
    return {cmsBuildTabulatedToneCurveFloat(nullptr, count, brightness.data()), &cmsFreeToneCurve};
}

ProfileHandle MakeRGBProfile(cmsToneCurve& tones) {
    // No picture has colours in it; those of most screens are as good as any.
    const cmsCIExyY white = {0.3127, 0.3290, 1};
    const cmsCIExyYTRIPLE primaries = {{0.64, 0.33, 1}, {0.30, 0.60, 1}, {0.15, 0.06, 1}};
    cmsToneCurve* const curves[] = {&tones, &tones, &tones};
    // The library copies the curves into the profile; the caller still owns the tones.
    return {cmsCreateRGBProfile(&white, &primaries, curves), &cmsCloseProfile};
}

void SetDescription(cmsHPROFILE profile, const CString& description) {
    const std::unique_ptr<cmsMLU, decltype(&cmsMLUfree)> text(cmsMLUalloc(nullptr, 1), &cmsMLUfree);
    cmsMLUsetASCII(text.get(), "en", "US", description);
    cmsWriteTag(profile, cmsSigProfileDescriptionTag, text.get());
}

std::string SaveToMemory(cmsHPROFILE profile) {
    cmsUInt32Number size = 0;
    // Without a buffer the call just tells the size; the second one fills the bytes.
    if (!cmsSaveProfileToMem(profile, nullptr, &size)) return {};
    std::string bytes(size, '\0');
    return cmsSaveProfileToMem(profile, bytes.data(), &size) ? bytes : std::string();
}

}  // namespace

std::shared_ptr<CColorProfile> MakeGrayCarrier(const CColorProfile& grayProfile) {
    const std::string& grayBytes = grayProfile.GetBytes();
    const ProfileHandle gray(
        cmsOpenProfileFromMem(grayBytes.data(), static_cast<cmsUInt32Number>(grayBytes.size())),
        &cmsCloseProfile);
    // The handle is null when the bytes are no profile, and has to be tested before its colour
    // space is asked for.
    const CurvePointer tones = gray && cmsGetColorSpace(gray.get()) == cmsSigGrayData
                                   ? MakeToneCurve(gray.get())
                                   : CurvePointer(nullptr, &cmsFreeToneCurve);
    if (!tones) {
        SetLastError(ERROR_INVALID_DATA);
        return nullptr;
    }
    const ProfileHandle carrier = MakeRGBProfile(*tones);
    // Comes before the description is written, since the library chooses that tag's type by the
    // version: another one before version 4 than from 4 on.
    cmsSetProfileVersion(carrier.get(), cmsGetProfileVersion(gray.get()));
    SetDescription(carrier.get(), grayProfile.GetDescription() + " (RGB)");
    const std::string element = std::string(kElementStart) + grayBytes;
    cmsWriteRawTag(carrier.get(), kCarriedProfile, element.data(),
                   static_cast<cmsUInt32Number>(element.size()));
    std::string bytes = SaveToMemory(carrier.get());
    // The library stamps a new profile with the current time, which would make the bytes differ
    // from run to run. The grey profile's date takes its place. The test skips this when saving
    // has failed and there are no bytes.
    if (bytes.size() > kDatePlace + kDateSize)
        std::copy_n(grayBytes.begin() + kDatePlace, kDateSize, bytes.begin() + kDatePlace);
    return CColorProfile::Read(std::move(bytes));
}

std::shared_ptr<CColorProfile> GetCarriedGrayProfile(const CColorProfile& rgbProfile) {
    const std::string element = rgbProfile.GetElement(kCarriedProfile);
    // A tag with the same signature but another beginning counts as no carried profile.
    return element.starts_with(kElementStart) ? CColorProfile::Read(element.substr(kElementStart.size()))
                                              : nullptr;
}
