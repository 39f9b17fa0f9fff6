// The commands of the backs with mode pages, besides the standard ones.
#pragma once

#include <cstdint>

enum BackOpcode : std::uint8_t {
    kOpRestart = 0xD0,
    kOpRemoteMode = 0xD1,
    kOpSendBlock = 0xD8,
    kOpBusyStatus = 0xDF,
    kOpArm = 0xE1,
    kOpDeleteImages = 0xE2,
    kOpAbortSeries = 0xE6,
    kOpLiveVideo = 0xE7,
    kOpRelayI2C = 0xEE,
};

// How long a back may stay busy after a page was written or an image deleted, in milliseconds.
constexpr std::uint32_t kReadyTimeOut = 5000;
// The least time between two questions whether it is.
constexpr std::uint32_t kBusyPollInterval = 35;
