// Tells a stored capture from another one under its name, and from itself with other neutral gains.
#pragma once

#include <array>
#include <cstdint>
#include <utility>

class CRawImageFile;

struct CaptureMark {
    explicit CaptureMark(CRawImageFile& file);
    bool operator==(const CaptureMark&) const = default;

    std::pair<std::int32_t, std::int32_t> date;
    std::array<std::uint32_t, 3> gainBits{};
    std::array<std::uint16_t, 1024> firstSamples{};
};
