#include "platform/colour/color_transform.h"

#include <lcms2.h>
#include <lcms2_plugin.h>

#include <algorithm>
#include <vector>

#include "platform/base/error.h"
#include "platform/colour/color_profile.h"
#include "platform/colour/line_transforms.h"

namespace {

struct ProfileCloser {
    void operator()(void* profile) const { cmsCloseProfile(profile); }
};
using OpenProfile = std::unique_ptr<void, ProfileCloser>;

bool GetColorType(cmsHPROFILE profile, ColorType& type) {
    switch (cmsGetColorSpace(profile)) {
        case cmsSigGrayData:
            type = ColorType::Gray;
            return true;
        case cmsSigRgbData:
            type = ColorType::RGB;
            return true;
        case cmsSigCmykData:
            type = ColorType::CMYK;
            return true;
        default:
            return false;
    }
}

// Links the profiles as the library's own transforms do. A profile in the middle is left by the way that it
// was entered, so the library sees it twice.
PipelinePointer LinkProfiles(const std::vector<OpenProfile>& profiles,
                             std::span<const std::uint32_t> intents) {
    std::vector<cmsHPROFILE> steps;
    std::vector<cmsUInt32Number> stepIntents;
    std::vector<cmsBool> blackPointCompensation;
    const auto addStep = [&](cmsHPROFILE profile, std::size_t way) {
        // A header may hold more than the intent in its field.
        const std::uint32_t wanted = intents[std::min(way, intents.size() - 1)] & 0xFFFF;
        const std::uint32_t intent = wanted <= kAbsoluteColorimetric ? wanted : kPerceptual;
        // Their black point is fixed for these intents.
        const bool byIntent = intent == kPerceptual || intent == kSaturation;
        steps.push_back(profile);
        stepIntents.push_back(intent);
        blackPointCompensation.push_back(byIntent && cmsGetEncodedICCversion(profile) >= 0x4000000);
    };
    for (std::size_t i = 0; i < profiles.size(); ++i) {
        if (i > 0) addStep(profiles[i].get(), i - 1);
        if (i + 1 < profiles.size()) addStep(profiles[i].get(), i);
    }
    std::vector<cmsFloat64Number> adaptation(steps.size(), 1.0);
    return PipelinePointer(_cmsDefaultICCintents(nullptr, static_cast<cmsUInt32Number>(steps.size()),
                                                 stepIntents.data(), steps.data(),
                                                 blackPointCompensation.data(), adaptation.data(), 0));
}

}  // namespace

std::unique_ptr<CColorTransform> CColorTransform::Create(std::span<const CColorProfile* const> profiles,
                                                         std::span<const std::uint32_t> intents,
                                                         TransformUse use) {
    std::vector<OpenProfile> opened;
    for (const CColorProfile* profile : profiles) {
        const std::string& bytes = profile->GetBytes();
        opened.emplace_back(cmsOpenProfileFromMem(bytes.data(), static_cast<cmsUInt32Number>(bytes.size())));
        if (!opened.back()) opened.clear();
        if (opened.empty()) break;
    }
    ColorType inputType;
    ColorType outputType;
    PipelinePointer pipeline;
    if (opened.size() >= 2 && !intents.empty() && GetColorType(opened.front().get(), inputType) &&
        GetColorType(opened.back().get(), outputType)) {
        pipeline = LinkProfiles(opened, intents);
    }
    if (!pipeline) {
        SetLastError(ERROR_INVALID_DATA);
        return nullptr;
    }
    std::unique_ptr<CColorTransform> transform(new CColorTransform(inputType, outputType));
    if (use == TransformUse::Lines) transform->m_records = MakeLineTransform(*pipeline);
    if (!transform->m_records) transform->m_records = MakeExactTransform(std::move(pipeline));
    return transform;
}

CColorTransform::CColorTransform(ColorType inputType, ColorType outputType)
    : m_inputType(inputType), m_outputType(outputType) {}

CColorTransform::~CColorTransform() = default;

bool CColorTransform::Translate(std::span<const ColorRecord> input, ColorType inputType, ColorRecord* output,
                                ColorType outputType) const {
    if (inputType != m_inputType || outputType != m_outputType) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return false;
    }
    m_records->Translate(input, output);
    return true;
}
