// One stage of the chain that every picture passes line by line. A handler takes a line, does its work and
// may pass it, or a line of its own, to the next handler, which it owns: deleting the first handler deletes
// the chain. A chain serves one image.
//
// A line holds three 16-bit samples for each pixel, red, green and blue, with 14-bit values. Handlers may
// overwrite it; whoever still needs a line passes a copy.
#pragma once

#include <cstdint>
#include <memory>

#include "engine/pipeline/source/scan_status.h"

class CStream;

class CLineHandler {
public:
    // Writes the samples as they are in memory, little-endian, and passes the line on.
    CLineHandler() = default;
    CLineHandler(std::int32_t width, CStream* output) : m_width(width), m_output(output) {}
    virtual ~CLineHandler() = default;
    CLineHandler(const CLineHandler&) = delete;
    CLineHandler& operator=(const CLineHandler&) = delete;

    // A scan stops at the first status other than kOK.
    virtual ScanStatus ProcessLine(std::uint16_t* line);
    // Ends the image, once, after its last line.
    virtual ScanStatus Flush();

    // Whether lines may be mirrored before they come here.
    bool GetFlag() const { return m_acceptsMirroredLines; }

    // Returns the handler that was next before.
    std::unique_ptr<CLineHandler> SetNext(std::unique_ptr<CLineHandler> next);
    CLineHandler* GetNext() const { return m_next.get(); }

protected:
    ScanStatus PassOn(std::uint16_t* line) { return m_next ? m_next->ProcessLine(line) : ScanStatus::kOK; }

    // Pixels for each line.
    std::int32_t m_width = 0;
    // Not owned; null where nothing is written.
    CStream* m_output = nullptr;
    bool m_acceptsMirroredLines = true;

private:
    std::unique_ptr<CLineHandler> m_next;
};
