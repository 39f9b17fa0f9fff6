// Measures a lens's light fall-off in a raw capture of an evenly lit surface, takes it out of the capture,
// and writes a report beside the capture's file. The caller makes one for each capture.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "engine/foundation/geometry/xpoint.h"
#include "engine/foundation/streams/file_spec.h"

class CVignettingAnalysis {
public:
    // Without a file no report is written.
    explicit CVignettingAnalysis(const CFileSpec* capture = nullptr);

    // Returns the report. A colour whose centre is black stays as it is.
    std::string Analyse(std::span<std::uint16_t> raw, std::int32_t width);

private:
    // For each ring, the mean in units of 1/256 of the centre's; 0 for a ring without pixels.
    using Profile = std::vector<std::int64_t>;

    std::string MakeReport(const std::array<Profile, 4>& profiles, const CXPoint& middle) const;
    void WriteReport(const std::string& report) const;

    // The optical centre of each colour position.
    std::array<std::int32_t, 4> m_anCenterX{};
    std::array<std::int32_t, 4> m_anCenterY{};
    CFileSpec m_FileSpec;
};

// The middle of the brightest 130 x 130 pixels, by the colour of the first pixel. Null for a smaller capture.
std::optional<CXPoint> FindBrightestWindow(std::span<const std::uint16_t> raw, std::int32_t width);
