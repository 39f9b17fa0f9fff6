/*
 * Converts between the gain and offset of an analogue front end and its register codes, and sends
 * such codes to the back. Of takes the present codes, SetGainOffset or EncodeGainOffset turns a
 * wanted setting into new ones, and WriteAdcGainOffset sends them. Conversion goes by the sensor
 * variant in `model` but writing by the back's type, so both must belong to the same back. After a
 * mode page is written, the codes also go into the protocol's BackInfo, where a later Of finds
 * them.
 */
#include "engine/spare/service/adc_codes.h"

#include <algorithm>
#include <cmath>

#include "engine/camera/pages/bank_pages.h"
#include "engine/camera/pages/edition_pages.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/camera/protocol/old_info_block.h"

namespace {

// The edition back's gain rises evenly in decibels.
constexpr double kLowestEditionGain = 1.84;
constexpr double kEditionGainRange = 92.26 / kLowestEditionGain;
// A bank back's offset is a sign and eight bits.
constexpr int kNegativeOffset = 0x100;
constexpr double kMillivoltsPerCode = 300.0 / 255;

bool IsOfBankBack(int model) {
    return model == kSensor16M || model == kSensor22M;
}

// Adding 0.5 before the truncating cast rounds to the nearest code: 37.8 becomes 38. Zero,
// negative values and NaN give 0.
std::uint16_t ToCode(double value, double highest) {
    return static_cast<std::uint16_t>(value > 0 ? std::min(value + 0.5, highest) : 0);
}

template <class Page, class Field>
bool WriteCodes(CCameraBackProtocol& back, const AdcRegisters& codes, Field gain, Field offset) {
    // Reading the page first keeps its other fields as the back has them. BackInfo changes only
    // after a successful write, so a failure leaves the former codes there.
    Page page;
    if (back.ReadModePage(page) != BackResult::kOK) return false;
    page.Set(gain, codes.gain);
    page.Set(offset, codes.offset);
    if (back.WriteModePage(page) != BackResult::kOK) return false;
    BackInfo info = back.GetInfo();
    info.adcGain = codes.gain;
    info.adcOffset = codes.offset;
    back.SetInfo(info);
    return true;
}

// The live-video setup is the one command of an old back that carries the codes. It goes without a window.
bool WriteOldCodes(CCameraBackProtocol& back, const AdcRegisters& codes) {
    enum Place : std::size_t { kGain = 15, kOffset = 17 };
    std::array<std::uint8_t, 32> block{2, 0, 2};
    WriteLittleEndian(block, kGain, 2, codes.gain);
    WriteLittleEndian(block, kOffset, 2, codes.offset);
    return back.SendNumberedCommand(kOldLiveVideoSetup, block) == BackResult::kOK;
}

}  // namespace

CCameraBackParams CCameraBackParams::Of(const CCameraBackProtocol& back) {
    const BackInfo& info = back.GetInfo();
    const auto word = [&](std::size_t place) {
        return static_cast<std::uint16_t>(ReadLittleEndian(info.block, place, 2));
    };
    const bool isOld = back.GetBackType() == BackType::kOld;
    return {back.GetVariantCode(), isOld ? AdcRegisters{word(kInfoLevelWord), word(kInfoOffsetWord)}
                                         : AdcRegisters{info.adcGain, info.adcOffset}};
}

AdcSetting CCameraBackParams::DecodeGainOffset() const {
    if (model == kSensorEdition)
        return {kLowestEditionGain * std::pow(kEditionGainRange, codes.gain / 1023.0),
                static_cast<double>(codes.offset)};
    // The reciprocal of the gain is linear in the code: 0 gives 1, 63 gives 6, and 38 gives 6 / (1
    // + 5 * 25 / 63), about 2.01.
    if (IsOfBankBack(model))
        return {6 / (1 + 5 * (63 - (codes.gain & 63)) / 63.0),
                (codes.offset & 0xFF) *
                    (codes.offset & kNegativeOffset ? -kMillivoltsPerCode : kMillivoltsPerCode)};
    return {DecodeOldGain(codes.gain), DecodeOldOffset(codes.offset)};
}

AdcRegisters CCameraBackParams::EncodeGainOffset(const AdcSetting& setting) const {
    // The floor keeps zero and negative gains out of the logarithm and the division. An edition
    // gain between 1 and 1.84 has a negative logarithm, which ToCode turns into 0.
    const double gain = std::max(setting.gain, 1.0);
    if (model == kSensorEdition)
        return {ToCode(1023 * std::log(gain / kLowestEditionGain) / std::log(kEditionGainRange), 1023),
                ToCode(setting.offset, 255)};
    if (!IsOfBankBack(model))
        return {CCameraBackProtocol::EncodeGain(gain), CCameraBackProtocol::EncodeOffset(setting.offset)};
    // The size is coded apart from the sign: -60 mV is 51 steps, 0x33, and becomes 0x133.
    const int sign = setting.offset < 0 ? kNegativeOffset : 0;
    return {ToCode(63 - (6 / gain - 1) * 63 / 5, 63),
            static_cast<std::uint16_t>(sign | ToCode(std::abs(setting.offset) / kMillivoltsPerCode, 255))};
}

AdcRegisters CCameraBackParams::SetGainOffset(const AdcSetting& setting) {
    const AdcRegisters encoded = EncodeGainOffset(setting);
    // For an old back `codes` stays as it was, so DecodeGainOffset goes on describing the former
    // setting and the caller must use the returned codes.
    if (model == kSensorEdition || IsOfBankBack(model)) codes = encoded;
    return encoded;
}

bool WriteAdcGainOffset(CCameraBackProtocol& back, const AdcRegisters& codes) {
    if (back.GetBackType() == BackType::kBank)
        return WriteCodes<CModePageCapture>(back, codes, CModePageCapture::kAdcGain,
                                            CModePageCapture::kAdcOffset);
    if (back.GetBackType() == BackType::kEdition)
        return WriteCodes<CModePageMarloEEPROM>(back, codes, CModePageMarloEEPROM::kADCGain,
                                                CModePageMarloEEPROM::kADCOffset);
    return WriteOldCodes(back, codes);
}

double OffsetToLevel(const CCameraBackParams& params, double gain) {
    const AdcSetting present = params.DecodeGainOffset();
    return 100.0 / 3 - (440.0 / 9 - present.offset) / present.gain * gain;
}
