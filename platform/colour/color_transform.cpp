/*
 * Builds a colour conversion through a chain of ICC profiles and applies it to records. Create()
 * opens the profiles with lcms2, links each to the next, and joins the links into one pipeline
 * with a clamp between them. From that pipeline it makes either a transform prepared for lines or
 * an exact one. Translate() checks the colour types and hands the records on to it.
 */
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

// Asked for the two ends of a chain, whose colours have to fit a ColorRecord. Profiles in between
// may have other colour spaces.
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

// The way from one profile to the next, as the library's own transforms take it.
PipelinePointer LinkProfiles(cmsHPROFILE from, cmsHPROFILE to, std::uint32_t wantedIntent) {
    // A header may hold more than the intent in its field.
    wantedIntent &= 0xFFFF;
    // Unknown intents become perceptual: 0x00010001 is cut to 1 and stays relative colorimetric,
    // but 7 turns into 0.
    const std::uint32_t intent = wantedIntent <= kAbsoluteColorimetric ? wantedIntent : kPerceptual;
    // Their black point is fixed for these intents.
    const bool byIntent = intent == kPerceptual || intent == kSaturation;
    cmsHPROFILE profiles[] = {from, to};
    cmsUInt32Number intents[] = {intent, intent};
    cmsBool blackPointCompensation[2];
    cmsFloat64Number adaptation[] = {1.0, 1.0};
    for (int i = 0; i < 2; ++i) {
        // Decided for each profile: version 4.2, encoded as 0x04200000, passes, and 2.1, as
        // 0x02100000, doesn't. The library's usual way of linking sets this itself, but the
        // function called below takes the flags as given.
        blackPointCompensation[i] = byIntent && cmsGetEncodedICCversion(profiles[i]) >= 0x4000000;
    }
    return PipelinePointer(
        _cmsDefaultICCintents(nullptr, 2, intents, profiles, blackPointCompensation, adaptation, 0));
}

// A file holds nothing beyond the darkest and the brightest level of its profile, which curves that are a
// formula would pass on to the next profile.
bool AddClamp(cmsPipeline& pipeline) {
    const cmsUInt16Number ends[] = {0, 65535};
    const std::unique_ptr<cmsToneCurve, decltype(&cmsFreeToneCurve)> straight(
        cmsBuildTabulatedToneCurve16(nullptr, 2, ends), &cmsFreeToneCurve);
    const std::vector<cmsToneCurve*> curves(cmsPipelineOutputChannels(&pipeline), straight.get());
    cmsStage* const clamp =
        cmsStageAllocToneCurves(nullptr, static_cast<cmsUInt32Number>(curves.size()), curves.data());
    return clamp && cmsPipelineInsertStage(&pipeline, cmsAT_END, clamp);
}

PipelinePointer LinkProfiles(const std::vector<OpenProfile>& profiles,
                             std::span<const std::uint32_t> intents) {
    PipelinePointer all;
    for (std::size_t i = 0; i + 1 < profiles.size(); ++i) {
        // The last intent goes on for the remaining links: four profiles with the intents 0 and 1
        // are linked with 0, 1 and 1. The intents must not be empty, which Create() checks.
        PipelinePointer next =
            LinkProfiles(profiles[i].get(), profiles[i + 1].get(), intents[std::min(i, intents.size() - 1)]);
        if (!next) return nullptr;
        if (!all)
            all = std::move(next);
        else if (!AddClamp(*all) || !cmsPipelineCat(all.get(), next.get()))
            return nullptr;
    }
    return all;
}

}  // namespace

std::unique_ptr<CColorTransform> CColorTransform::Create(std::span<const CColorProfile* const> profiles,
                                                         std::span<const std::uint32_t> intents,
                                                         TransformUse use) {
    std::vector<OpenProfile> opened;
    for (const CColorProfile* profile : profiles) {
        const std::string& bytes = profile->GetBytes();
        opened.emplace_back(cmsOpenProfileFromMem(bytes.data(), static_cast<cmsUInt32Number>(bytes.size())));
        // One profile that can't be opened empties the list, which leads to the common failure
        // below.
        if (!opened.back()) opened.clear();
        if (opened.empty()) break;
    }
    ColorType inputType;
    ColorType outputType;
    PipelinePointer pipeline;
    // Two profiles are the least that make a way. The colour types are set only if this whole
    // condition holds, and they are used only after a pipeline came of it.
    if (opened.size() >= 2 && !intents.empty() && GetColorType(opened.front().get(), inputType) &&
        GetColorType(opened.back().get(), outputType)) {
        pipeline = LinkProfiles(opened, intents);
    }
    if (!pipeline) {
        SetLastError(ERROR_INVALID_DATA);
        return nullptr;
    }
    std::unique_ptr<CColorTransform> transform(new CColorTransform(inputType, outputType));
    // MakeLineTransform() may give nothing. It gets the pipeline by reference, so the pipeline is
    // still there for the exact transform, which takes it over.
    if (use == TransformUse::Lines) transform->m_records = MakeLineTransform(*pipeline);
    if (!transform->m_records) transform->m_records = MakeExactTransform(std::move(pipeline));
    return transform;
}

CColorTransform::CColorTransform(ColorType inputType, ColorType outputType)
    : m_inputType(inputType), m_outputType(outputType) {}

// Defined here because the header knows CRecordTransform by name only, and the pointer to it needs
// the whole type to delete it.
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
