// The settings of a correction: resets, measured levels and the stored forms.

#include "engine/imagemodel/image_correction.h"

#include <algorithm>
#include <cmath>

#include "engine/foundation/archives/key_coder.h"
#include "engine/foundation/streams/stream.h"
#include "engine/imagemodel/curves/curve_network.h"

namespace {

// The number is the one that GetTypeID returns for this class; the two have to stay equal.
const RegisteredRecord<CImageCorrection> correctionRecord(2);

template <class Value, std::size_t size>
void WriteLongs(CKeyCoder& coder, const char* key, const std::array<Value, size>& values,
                std::size_t count = size) {
    // The whole array is widened, but only the first `count` values are written, so `count` must
    // not exceed the size.
    std::array<std::int32_t, size> longs;
    std::copy(values.begin(), values.end(), longs.begin());
    coder.WriteLongArray(key, longs.data(), static_cast<std::int32_t>(count));
}

// Asks for `count` values, which becomes the number of values that there were; the others stay.
template <class Value, std::size_t size>
void ReadLongs(CKeyCoder& coder, const char* key, std::array<Value, size>& values, std::int32_t& count) {
    std::array<std::int32_t, size> longs{};
    coder.ReadLongArray(key, longs.data(), count);
    // The count comes back from the coder and limits the loop, so it is brought into the range of
    // both arrays before anything is indexed with it.
    count = std::clamp<std::int32_t>(count, 0, size);
    for (std::int32_t i = 0; i < count; ++i) {
        values[i] = static_cast<Value>(longs[i]);
    }
}

template <class Value, std::size_t size>
void ReadAllLongs(CKeyCoder& coder, const char* key, std::array<Value, size>& values) {
    // The number of values that arrived is dropped. When fewer are stored than the array holds,
    // its last entries keep what they had before.
    std::int32_t count = size;
    ReadLongs(coder, key, values, count);
}

// A record without the key counts as switched on, which matches the defaults of the four switches
// read this way.
bool ReadSwitch(CKeyCoder& coder, const char* key) {
    return coder.HasKey(key) ? coder.ReadBool(key) : true;
}

// Only the place is written. The names of the profiles stand elsewhere in the record, so a caller
// has to write or read them separately at their own position.
void WriteProfilePlace(CStream& stream, const CFileSpec& profile) {
    stream.WriteInt16(profile.GetVRefNum());
    stream.WriteInt32(profile.GetParID());
}

void ReadProfilePlace(CStream& stream, CFileSpec& profile) {
    profile.SetVRefNum(stream.ReadInt16());
    profile.SetParID(stream.ReadInt32());
}

// From a measured level to the level before the film's and the source's own curve.
std::uint16_t RemapMeasuredLevel(std::uint16_t level, bool positive) {
    // The factor is 1 / 16383, which makes the share run from 0 to 1 over the 14-bit levels. A
    // positive level of 4096 is a share of 0.25 and comes out near 8191. For negatives the order
    // turns round: level 0 becomes the maximum and 16383 becomes 0. The power is odd, so a level
    // above 16383 gives a negative result, which the clamp turns into 0.
    const double share = level * 0.00006103888176768602;
    const double remapped = positive ? std::sqrt(share) : std::pow(1 - share, 5);
    return static_cast<std::uint16_t>(std::clamp<double>(remapped * kMaxLevel14, 0, kMaxLevel14));
}

}  // namespace

// The order matters: both calls set the dot colours, and the shadow dots shall end at the 0 of
// ResetLevels, not at the 10 of ResetToneSettings. The source kind is still the scanner here, so
// gamma starts at 2.2 and the shadows at 0.
CImageCorrection::CImageCorrection() {
    ResetToneSettings();
    SetDefaults();
}

CImageCorrection::~CImageCorrection() = default;

// Only the first three sliders belong to the colours; ResetTone clears all six. The sector weights
// made from these amounts are not touched, so PrepareColorCorrection has to run before lines are
// corrected again.
void CImageCorrection::ResetColorCorrection() {
    m_colorCorr.fill(0);
    m_saturation = 0;
    std::fill_n(m_gradationSliders.begin(), 3, std::int8_t{0});
}

// Gamma depends on the source kind, so set the kind before resetting. A later change of the kind
// does not change the gamma by itself.
void CImageCorrection::ResetTone() {
    m_brightness = 0;
    m_contrast = 0;
    m_gamma = m_sourceKind == kSourceScanner ? 2.2f : 2.0f;
    m_lightness = 0;
    m_threshold = 128;
    ResetCurveCaches();
    m_gradationSliders.fill(0);
}

// The gradations are settings that both stored forms keep, so this discards the curves as they
// were drawn. The channel tables stay as they are until BuildLookupTables runs.
void CImageCorrection::ResetCurveCaches() {
    for (CPointCurve& gradation : m_gradations) {
        gradation.Reset();
    }
}

// The arrays use different scales: grey is in 8-bit levels, highlight and shadow are in 14-bit
// ones. The shadow of 1024 for sources other than the scanner is 1024 / 64 = 16 in 8-bit levels.
void CImageCorrection::ResetLevels() {
    m_gray.fill(128);
    m_highlight.fill(kMaxLevel14);
    m_shadow.fill(m_sourceKind == kSourceScanner ? 0 : 1024);
    std::fill_n(m_dotColor.begin(), 7, std::uint8_t{0});
    std::fill_n(m_dotColor.begin() + 7, 7, std::uint8_t{255});
}

// The radius is in tenths, so 10 means one pixel. The amount of 0 is what leaves the picture
// unsharpened, while the switch m_applyUSM and the colour factors keep their values.
void CImageCorrection::ResetSharpening() {
    m_usmRadius = 10;
    m_usmDarkLimit = 10;
    m_usmAmount = 0;
    m_usmNoiseLimit = 0;
    m_colorNoiseRadius = 0;
}

// Film type, output mode, profiles, automatic percentages and end points are left alone, as are
// the switches apart from the one for dust. ResetToneSettings covers these except for the
// profiles.
void CImageCorrection::SetDefaults() {
    ResetColorCorrection();
    ResetTone();
    ResetLevels();
    ResetSharpening();
    m_showDefects = false;
    m_smoothing = false;
    m_dustLevel = 50;
    m_secondRepairLevel = 50;
    m_applyDust = false;
}

// Contrast, brightness, gamma, lightness, threshold, gradations and the three levels keep their
// values here, in spite of the name. The colour transform is switched off, but the chosen profile
// files remain set.
void CImageCorrection::ResetToneSettings() {
    m_autoHighlight = 0;
    m_autoShadow = 0;
    m_removeCastShadow = false;
    m_removeCastHighlight = false;
    std::fill_n(m_dotColor.begin(), 7, std::uint8_t{10});
    std::fill_n(m_dotColor.begin() + 7, 7, std::uint8_t{255});
    m_endPoints.fill(kEndRunsOn);
    m_applyCC = true;
    m_applyUSM = true;
    m_usmColFactor.fill(100);
    m_convert = false;
    m_softProof = false;
    m_embedProfile = false;
    m_filmType = kFilmPositive;
    m_mode = kModeRGB;
    m_enhancedShadow = false;
    ResetColorCorrection();
    ResetSharpening();
    m_filmMidpoint = 50;
    m_filmShadowCompensation = 50;
    m_filmHighlightCompensation = 50;
    m_optimizeBlackWhite = true;
    m_applySliders = true;
    m_applyCurves = true;
    m_applyHistogram = true;
    m_applyCNFilter = true;
}

// A negative reverses light and dark in RemapMeasuredLevel, so there the first point, the darker
// one as measured, supplies the highlight. The references only rename the caller's arrays, which
// is how the caller gets the adjusted levels back.
void CImageCorrection::SetLevelsFromPoints(RGBLevels& first, RGBLevels& second) {
    const bool positive = m_filmType == kFilmPositive;
    RGBLevels& shadow = positive ? first : second;
    RGBLevels& highlight = positive ? second : first;
    // The percentages are signed bytes and can reach 127; above 100 a level would be pulled beyond
    // the opposite one. Zero and negative values switch the adjustment off below.
    const std::int32_t highlightPercent = std::min<std::int32_t>(m_autoHighlight, 100);
    const std::int32_t shadowPercent = std::min<std::int32_t>(m_autoShadow, 100);
    for (std::size_t c = 0; c < shadow.size(); ++c) {
        shadow[c] = RemapMeasuredLevel(shadow[c], positive);
        highlight[c] = RemapMeasuredLevel(highlight[c], positive);
        // The distance is taken once, before either end moves, so that both percentages refer to
        // the same range. Levels of 2000 and 12000 with 5 per cent at each end become 2500 and
        // 11500.
        const std::int32_t distance = highlight[c] - shadow[c];
        if (highlightPercent > 0) highlight[c] -= highlightPercent * distance / 100;
        if (shadowPercent > 0) shadow[c] += shadowPercent * distance / 100;
    }

    // The extremes are found after the percentages are applied and before the channels are made
    // equal. They serve the master channel in any case, and all three colours where the cast is to
    // stay.
    const std::uint16_t brightest = *std::max_element(highlight.begin(), highlight.end());
    const std::uint16_t darkest = *std::min_element(shadow.begin(), shadow.end());
    if (!m_removeCastHighlight) highlight.fill(brightest);
    if (!m_removeCastShadow) shadow.fill(darkest);
    m_shadow[0] = darkest;
    m_highlight[0] = brightest;
    std::copy(shadow.begin(), shadow.end(), m_shadow.begin() + 1);
    std::copy(highlight.begin(), highlight.end(), m_highlight.begin() + 1);
}

// --- The binary form ---

void CImageCorrection::Write(CStream& stream) const {
    // There are no keys and no lengths of fields, so Read has to take the values in exactly this
    // order. A new field belongs at the end, with a higher number in GetVersion and a matching
    // branch in Read.
    stream.WriteUInt8(GetVersion());
    for (const CPointCurve& gradation : m_gradations) {
        gradation.WriteWithType(stream);
    }
    stream.WriteInt8(m_contrast);
    stream.WriteInt8(m_brightness);
    stream.WriteFloat(m_gamma);
    // Eight bits cost precision: a highlight of 16383 is written as 255 and comes back as 255 * 64
    // = 16320. The keyed form keeps all 14 bits.
    for (std::int32_t i = 0; i < 4; ++i) {
        stream.WriteUInt8(GetShadow8(i));
        stream.WriteUInt8(GetGray8(i));
        stream.WriteUInt8(GetHighlight8(i));
    }
    stream.WriteInt16Array(m_colorCorr.data(), kColorCorrCount);
    stream.WriteBool(m_applyCC);
    stream.WriteInt16(m_usmAmount);
    stream.WriteInt16(m_usmDarkLimit);
    stream.WriteInt16(m_usmRadius);
    stream.WriteInt8(m_autoShadow);
    stream.WriteInt8(m_autoHighlight);
    stream.WriteBool(m_removeCastShadow);
    stream.WriteBool(m_removeCastHighlight);
    // Each end takes five bytes: a zero that the reader skips, red, green and blue, and the low
    // byte of the end-point mode. The other four dot entries of each end are not stored.
    for (std::int32_t end = 0; end < 2; ++end) {
        stream.WriteUInt8(0);
        stream.Write(&m_dotColor[end * 7], 3);
        stream.WriteUInt8(static_cast<std::uint8_t>(m_endPoints[end]));
    }
    stream.WriteBool(m_convert);
    stream.WriteString(m_inputProfile.GetName());
    stream.WriteString(m_rgbProfile.GetName());
    stream.WriteBool(m_softProof);
    stream.WriteUInt8(static_cast<std::uint8_t>(m_filmType));
    stream.WriteBool(m_applyUSM);
    // The part that every version shares ends before the mode. From here on the fields follow the
    // version steps in Read: mode, saturation and threshold came with 2, the noise limit and
    // colour factors with 3, and so on up to the grey profile with 11.
    stream.WriteUInt8(static_cast<std::uint8_t>(m_mode));
    stream.WriteInt16(m_saturation);
    stream.WriteUInt16(m_threshold);
    stream.WriteUInt8(m_usmNoiseLimit);
    stream.WriteInt16Array(m_usmColFactor.data(), 3);
    stream.WriteBool(m_enhancedShadow);
    stream.WriteBool(m_embedProfile);
    WriteProfilePlace(stream, m_inputProfile);
    WriteProfilePlace(stream, m_rgbProfile);
    WriteProfilePlace(stream, m_cmykProfile);
    stream.WriteString(m_cmykProfile.GetName());
    stream.WriteInt16(m_lightness);
    stream.Write(m_gradationSliders.data(), 6);
    stream.WriteInt16(m_filmMidpoint);
    stream.WriteInt16(m_filmShadowCompensation);
    stream.WriteInt16(m_filmHighlightCompensation);
    stream.WriteBool(m_optimizeBlackWhite);
    stream.WriteBool(m_applyDust);
    stream.WriteInt16(m_dustLevel);
    stream.WriteString(m_grayProfile.GetName());
    WriteProfilePlace(stream, m_grayProfile);
}

void CImageCorrection::Read(CStream& stream) {
    // The version decides how far the record reaches, so it has to be known before anything else
    // is read. Each step below takes its fields only if the record has them; otherwise it sets a
    // substitute or leaves the present value.
    m_readVersion = stream.ReadUInt8();
    // This form has no place for these three switches, so a correction read from it has them on,
    // whatever the object held before.
    m_applyHistogram = true;
    m_applySliders = true;
    m_applyCurves = true;
    ReadFirstVersion(stream);

    if (m_readVersion >= 2) {
        m_mode = OutputMode{stream.ReadUInt8()};
        m_saturation = stream.ReadInt16();
        m_threshold = stream.ReadUInt16();
    }

    m_usmNoiseLimit = 0;
    if (m_readVersion >= 3) {
        m_usmNoiseLimit = stream.ReadUInt8();
        for (std::uint16_t& factor : m_usmColFactor) {
            factor = stream.ReadUInt16();
        }
    } else {
        // Records before version 3 do contain a radius, and ReadFirstVersion has already taken it
        // from the stream. It is replaced by one pixel here, so this must come after that call.
        m_usmRadius = 10;
    }

    // Older records get true, although a reset sets this to false.
    m_enhancedShadow = m_readVersion >= 4 ? stream.ReadBool() : true;

    if (m_readVersion >= 5) {
        // From version 5 on, CMYK has a profile of its own, which replaces the copy of the RGB
        // profile made by ReadFirstVersion.
        m_embedProfile = stream.ReadBool();
        ReadProfilePlace(stream, m_inputProfile);
        ReadProfilePlace(stream, m_rgbProfile);
        ReadProfilePlace(stream, m_cmykProfile);
        m_cmykProfile.SetName(stream.ReadString());
    } else {
        m_embedProfile = false;
        // The stored switch is overruled for older records: only CMYK output is converted. The
        // mode must be settled by now; in version 1 it is the one that the object already had.
        m_convert = m_mode == kModeCMYK;
    }

    m_lightness = m_readVersion >= 6 ? stream.ReadInt16() : 0;

    m_gradationSliders.fill(0);
    if (m_readVersion >= 7) {
        for (std::int8_t& slider : m_gradationSliders) {
            slider = stream.ReadInt8();
        }
    }

    // There is no substitute for older records; the three values stay as the object had them.
    if (m_readVersion >= 8) {
        m_filmMidpoint = stream.ReadInt16();
        m_filmShadowCompensation = stream.ReadInt16();
        m_filmHighlightCompensation = stream.ReadInt16();
    }

    m_optimizeBlackWhite = m_readVersion >= 9 ? stream.ReadBool() : true;

    m_applyDust = m_readVersion >= 10 ? stream.ReadBool() : false;
    // The level takes 16 bits in the stream but is kept in 8, so only the low byte survives.
    m_dustLevel = m_readVersion >= 10 ? static_cast<std::uint8_t>(stream.ReadInt16()) : 50;

    // The profile is emptied first, so that an older record does not leave the grey profile of an
    // earlier correction in place.
    m_grayProfile.SetName(m_readVersion >= 11 ? stream.ReadString() : "");
    m_grayProfile.SetVRefNum(0);
    m_grayProfile.SetParID(0);
    if (m_readVersion >= 11) ReadProfilePlace(stream, m_grayProfile);
}

// What records of every version begin with.
void CImageCorrection::ReadFirstVersion(CStream& stream) {
    for (CPointCurve& gradation : m_gradations) {
        // WriteWithType puts a 16-bit number before each curve. It is skipped, since the kind of
        // curve is fixed here.
        stream.ReadInt16();
        gradation.Read(stream);
    }
    m_contrast = stream.ReadInt8();
    m_brightness = stream.ReadInt8();
    m_gamma = stream.ReadFloat();
    for (std::int32_t i = 0; i < 4; ++i) {
        SetShadow8(i, stream.ReadUInt8());
        m_gray[i] = stream.ReadUInt8();
        SetHighlight8(i, stream.ReadUInt8());
    }
    for (std::int16_t& amount : m_colorCorr) {
        amount = stream.ReadInt16();
    }
    m_applyCC = stream.ReadBool();
    m_usmAmount = stream.ReadInt16();
    m_usmDarkLimit = stream.ReadInt16();
    m_usmRadius = stream.ReadInt16();
    m_autoShadow = stream.ReadInt8();
    m_autoHighlight = stream.ReadInt8();
    m_removeCastShadow = stream.ReadBool();
    m_removeCastHighlight = stream.ReadBool();
    for (std::int32_t end = 0; end < 2; ++end) {
        stream.ReadUInt8();
        for (std::int32_t channel = 0; channel < 3; ++channel) {
            m_dotColor[end * 7 + channel] = stream.ReadUInt8();
        }
        m_endPoints[end] = stream.ReadUInt8();
    }
    m_convert = stream.ReadBool();
    const std::string inputName = stream.ReadString();
    // One spelling of a name is replaced by another that differs only in a capital letter; other
    // names pass unchanged.
    m_inputProfile.SetName(inputName == "RolvenFax Input" ? "Rolvenfax Input" : inputName);
    m_rgbProfile.SetName(stream.ReadString());
    // Records before version 5 name no CMYK profile, so the one field serves both. Later ones
    // overwrite the copy.
    m_cmykProfile = m_rgbProfile;
    m_softProof = stream.ReadBool();
    m_filmType = FilmType{stream.ReadUInt8()};
    m_applyUSM = stream.ReadBool();
}

// --- The keyed form ---

void CImageCorrection::WriteTaggedGroup(CorrectionGroup group, CKeyCoder& coder) const {
    // Each case has its counterpart in ReadTaggedGroup, and the keys of the two must agree to the
    // letter. A group without a case writes nothing. The threshold goes with the gradations, not
    // with the tone, so copying the tone alone does not carry it along.
    switch (group) {
        case kGroupTone:
            coder.WriteLong("Contrast", m_contrast);
            coder.WriteLong("Brightness", m_brightness);
            coder.WriteDouble("Gamma", m_gamma);
            coder.WriteLong("Lightness", m_lightness);
            break;
        case kGroupGradations: {
            std::array<const CStreamable*, kGradationCount> gradations;
            std::transform(m_gradations.begin(), m_gradations.end(), gradations.begin(),
                           [](const CPointCurve& gradation) { return &gradation; });
            coder.WriteObjectArray("Gradations", gradations.data(), kGradationCount);
            coder.WriteLong("Threshold", m_threshold);
            break;
        }
        case kGroupLevels:
            WriteLongs(coder, "Shadow", m_shadow);
            WriteLongs(coder, "Gray", m_gray);
            WriteLongs(coder, "Highlight", m_highlight);
            WriteLongs(coder, "DotColor", m_dotColor);
            break;
        case kGroupColors:
            WriteLongs(coder, "ColorCorr", m_colorCorr);
            coder.WriteLong("Saturation", m_saturation);
            // Only the three sliders that ResetColorCorrection clears are written. The other three
            // exist in the binary form alone.
            WriteLongs(coder, "GradationSliders", m_gradationSliders, 3);
            break;
        case kGroupSharpening:
            coder.WriteLong("USMAmount", m_usmAmount);
            coder.WriteLong("USMDarkLimit", m_usmDarkLimit);
            coder.WriteLong("USMRadius", m_usmRadius);
            coder.WriteLong("USMNoiseLimit", m_usmNoiseLimit);
            break;
        case kGroupDust:
            coder.WriteLong("DustLevel", m_dustLevel);
            break;
        case kGroupColorNoise:
            coder.WriteLong("ColorNoiseRadius", m_colorNoiseRadius);
            break;
        default:
            break;
    }
}

void CImageCorrection::ReadTaggedGroup(CorrectionGroup group, CKeyCoder& coder) {
    switch (group) {
        case kGroupTone:
            m_contrast = static_cast<std::int8_t>(coder.ReadLong("Contrast"));
            m_brightness = static_cast<std::int8_t>(coder.ReadLong("Brightness"));
            m_gamma = static_cast<float>(coder.ReadDouble("Gamma"));
            m_lightness = static_cast<std::int16_t>(coder.ReadLong("Lightness"));
            break;
        case kGroupGradations: {
            // The array points at the member curves themselves, so they are read in place and need
            // no copying afterwards.
            std::array<CStreamable*, kGradationCount> gradations;
            std::transform(m_gradations.begin(), m_gradations.end(), gradations.begin(),
                           [](CPointCurve& gradation) { return &gradation; });
            std::int32_t count = kGradationCount;
            coder.ReadObjectArray("Gradations", gradations.data(), count);
            m_threshold = static_cast<std::uint16_t>(coder.ReadLong("Threshold"));
            break;
        }
        case kGroupLevels: {
            // The later arrays take as many values as the first one had.
            std::int32_t count = 4;
            // The count is passed on by reference: if three shadow values were stored, grey and
            // highlight also ask for at most three, and their fourth entries stay.
            ReadLongs(coder, "Shadow", m_shadow, count);
            ReadLongs(coder, "Gray", m_gray, count);
            ReadLongs(coder, "Highlight", m_highlight, count);
            ReadAllLongs(coder, "DotColor", m_dotColor);
            break;
        }
        case kGroupColors: {
            ReadAllLongs(coder, "ColorCorr", m_colorCorr);
            m_saturation = static_cast<std::int16_t>(coder.ReadLong("Saturation"));
            // Clearing comes first, so that a record with fewer than three values leaves zeros and
            // not sliders of the previous correction.
            std::fill_n(m_gradationSliders.begin(), 3, std::int8_t{0});
            std::int32_t sliderCount = 3;
            ReadLongs(coder, "GradationSliders", m_gradationSliders, sliderCount);
            break;
        }
        case kGroupSharpening:
            m_usmAmount = static_cast<std::int16_t>(coder.ReadLong("USMAmount"));
            m_usmDarkLimit = static_cast<std::int16_t>(coder.ReadLong("USMDarkLimit"));
            m_usmRadius = static_cast<std::int16_t>(coder.ReadLong("USMRadius"));
            m_usmNoiseLimit = static_cast<std::uint8_t>(coder.ReadLong("USMNoiseLimit"));
            break;
        case kGroupDust:
            m_dustLevel = static_cast<std::uint8_t>(coder.ReadLong("DustLevel"));
            break;
        case kGroupColorNoise:
            m_colorNoiseRadius = coder.ReadLong("ColorNoiseRadius");
            break;
        default:
            break;
    }
}

void CImageCorrection::WriteTagged(CKeyCoder& coder) const {
    CStreamable::WriteTagged(coder);
    // The groups come from the same routine that serves a single group, so a setting added there
    // is part of the full record too. What follows belongs to no group.
    for (std::int32_t group = 0; group < kGroupCount; ++group) {
        WriteTaggedGroup(CorrectionGroup{group}, coder);
    }
    coder.WriteBool("ApplyCC", m_applyCC);
    coder.WriteLong("AutoShadow", m_autoShadow);
    coder.WriteLong("AutoHighlight", m_autoHighlight);
    coder.WriteBool("RemoveCastShadow", m_removeCastShadow);
    coder.WriteBool("RemoveCastHighlight", m_removeCastHighlight);
    // Unlike the binary form, which keeps one byte, this one stores the end-point modes in full.
    WriteLongs(coder, "EndPoints", m_endPoints);
    coder.WriteBool("Convert", m_convert);
    coder.WriteBool("SoftProof", m_softProof);
    coder.WriteObject("InputProfile", &m_inputProfile);
    coder.WriteObject("RGBProfile", &m_rgbProfile);
    coder.WriteObject("CMYKProfile", &m_cmykProfile);
    coder.WriteObject("GrayProfile", &m_grayProfile);
    coder.WriteLong("FilmType", m_filmType);
    coder.WriteBool("ApplyUSM", m_applyUSM);
    coder.WriteLong("Mode", m_mode);
    WriteLongs(coder, "USMColFactor", m_usmColFactor);
    coder.WriteBool("EnhancedShadow", m_enhancedShadow);
    coder.WriteBool("EmbedProfile", m_embedProfile);
    coder.WriteBool("ApplyDust", m_applyDust);
    coder.WriteBool("ApplySliders", m_applySliders);
    coder.WriteBool("ApplyCurves", m_applyCurves);
    coder.WriteBool("ApplyHistogram", m_applyHistogram);
    coder.WriteBool("ApplyCNFilter", m_applyCNFilter);
}

// No version is consulted here. A value is found by its key, so the order of the calls does not
// have to repeat that of WriteTagged.
void CImageCorrection::ReadTagged(CKeyCoder& coder) {
    CStreamable::ReadTagged(coder);
    for (std::int32_t group = 0; group < kGroupCount; ++group) {
        ReadTaggedGroup(CorrectionGroup{group}, coder);
    }
    m_applyCC = coder.ReadBool("ApplyCC");
    m_autoShadow = static_cast<std::int8_t>(coder.ReadLong("AutoShadow"));
    m_autoHighlight = static_cast<std::int8_t>(coder.ReadLong("AutoHighlight"));
    m_removeCastShadow = coder.ReadBool("RemoveCastShadow");
    m_removeCastHighlight = coder.ReadBool("RemoveCastHighlight");
    ReadAllLongs(coder, "EndPoints", m_endPoints);
    m_convert = coder.ReadBool("Convert");
    m_softProof = coder.ReadBool("SoftProof");
    coder.ReadObject("InputProfile", &m_inputProfile);
    coder.ReadObject("RGBProfile", &m_rgbProfile);
    coder.ReadObject("CMYKProfile", &m_cmykProfile);
    coder.ReadObject("GrayProfile", &m_grayProfile);
    m_filmType = FilmType{coder.ReadLong("FilmType")};
    m_applyUSM = coder.ReadBool("ApplyUSM");
    m_mode = OutputMode{coder.ReadLong("Mode")};
    ReadAllLongs(coder, "USMColFactor", m_usmColFactor);
    m_enhancedShadow = coder.ReadBool("EnhancedShadow");
    m_embedProfile = coder.ReadBool("EmbedProfile");
    m_applyDust = coder.ReadBool("ApplyDust");
    // These four are read leniently: a record that lacks them gets the corrections applied, as a
    // fresh object would.
    m_applySliders = ReadSwitch(coder, "ApplySliders");
    m_applyCurves = ReadSwitch(coder, "ApplyCurves");
    m_applyHistogram = ReadSwitch(coder, "ApplyHistogram");
    m_applyCNFilter = ReadSwitch(coder, "ApplyCNFilter");
}
