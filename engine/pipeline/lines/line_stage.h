// What a pass feeds with the lines of one image.
#pragma once

#include <cstdint>
#include <optional>

#include "engine/pipeline/source/scan_status.h"

class CLineStage {
public:
    virtual ~CLineStage() = default;

    // Returns a status when finished lines came out, and nothing while it holds lines back.
    virtual std::optional<ScanStatus> ProcessLine(const std::uint16_t* source) = 0;
    // Passes the held lines on, after the image's last line.
    virtual ScanStatus Flush() = 0;
};
