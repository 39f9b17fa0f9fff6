// The black reference file of a back: a header of 256 bytes, then the dark plane, all in the host's byte
// order.
#pragma once

#include <array>
#include <cstdint>

#include "engine/foundation/time/date_time.h"
#include "engine/rawprocessing/raw_processor.h"

constexpr std::size_t kBlackHeaderSize = 256;
using BlackHeaderBytes = std::array<std::uint8_t, kBlackHeaderSize>;

// What a file is good for.
struct BlackFileKey {
    // kBlackShotWithSmear or kScaledBlackShot.
    DarkCorrection mode;
    std::uint32_t serial;
    std::uint32_t version;
};

BlackHeaderBytes MakeBlackHeader(const BlackFileKey& key, const CDateTime& time, const RawFrame& frame,
                                 const BlackShotRecord& record);
// False for a file with another key.
bool ParseBlackHeader(const BlackHeaderBytes& header, const BlackFileKey& key, BlackShotRecord& record);
