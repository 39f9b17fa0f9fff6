// Turns a readout of the edition back's sensor into the corrected Bayer image.
#pragma once

#include <cstdint>
#include <span>

#include "engine/rawprocessing/raw_frame.h"

class CBackPixelCorrection;

constexpr std::int32_t kEditionReadoutWidth = 4012;
constexpr std::int32_t kEditionReadoutHeight = 2684;

struct ReadoutCorrection {
    bool usesRowBlackLevel = true;
    bool usesOffsets = true;
    bool usesGains = true;
    bool repairsDefects = true;
    ChannelGains whiteBalance{1, 1, 1};
    // 1 for ISO 100.
    double gainFactor = 1;
    // The bytes of each sample are exchanged before, and after.
    bool swapsInput = false;
    bool swapsOutput = false;
};

// Works in place: afterwards the samples begin with the image, whose size is that in the data's header. 65535
// marks a saturated pixel. False, and no change, when the data are not loaded or the readout doesn't hold
// their image.
bool CorrectBackRawImage(const CBackPixelCorrection& data, std::span<std::uint16_t> samples,
                         const ReadoutCorrection& options = {});
