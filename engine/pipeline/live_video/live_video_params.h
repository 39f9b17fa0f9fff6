#pragma once

#include <array>
#include <cstdint>

// What a camera back was asked to send as its live picture, and how that is to be shown. The camera keeps one
// for the whole picture and one for a detail.
struct CLiveVideoParams {
    // Kinds 0 to 2 are frames of 8-bit samples, kind 3 has 16-bit samples.
    static constexpr std::int32_t kSmearCorrected = 0;
    static constexpr std::int32_t kPlain = 1;
    static constexpr std::int32_t kReferenceRow = 2;
    static constexpr std::int32_t kSixteenBit = 3;

    // The frame's place on the sensor and its size.
    std::int16_t rowOrigin = 0;
    std::int16_t columnOrigin = 0;
    std::int16_t rows = 0;
    std::int16_t columns = 0;
    std::uint8_t subsampleFactor = 1;
    std::int32_t kind = kPlain;

    // --- Kind 3 ---

    std::int32_t frameBytes = 0;
    std::uint16_t rowStride = 0;
    // A row that got no light, in the same frame.
    std::uint16_t referenceRow = 0;
    bool hasReferenceRow = false;
    // Each pixel of the picture is one cell of four samples.
    bool binned = false;

    // --- The other kinds ---

    double levelValue = 57.0;
    double exposure = 4.0;
    bool automaticExposure = true;
    std::int32_t smear = 10000;
    struct Margins {
        std::int32_t top = 0;
        std::int32_t left = 0;
        std::int32_t bottom = 0;
        std::int32_t right = 0;
    };
    Margins margins;

    bool color = true;
    // How long the back exposes each frame.
    std::uint16_t integrationTime = 100;
    // 0, 90, 180 or 270 degrees.
    std::int16_t rotation = 0;
    // Of the first channel, green and the third channel.
    std::array<float, 3> gains{1.0f, 1.0f, 1.0f};
};

// The position of the exposure control between 0 and 1 and its level. Returns whether the exposure is
// automatic.
bool GetLiveVideoLevels(const CLiveVideoParams& params, double& position, double& level);
