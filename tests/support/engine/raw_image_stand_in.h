/*
 * Plays a raw capture file from a stream that the constructor fills with a four-byte lead and then
 * the lines of samples. With storedLines below the height it reports, the data ends early.
 * SeekImageData lends out the object's own stream, so the object must outlive its use.
 */
#pragma once

#include "engine/foundation/streams/stream_memory.h"
#include "engine/pipeline/source/full_image_reader.h"

// A raw capture file in memory, whose sample in column x, row y and channel c is 100 * y + 3 * x + c.
class RawImageStandIn : public CRawImageInput {
public:
    RawImageStandIn(std::int32_t width, std::int32_t height, std::int32_t storedLines)
        : m_width(width), m_height(height) {
        m_stream.WriteInt32(0);
        for (std::int32_t y = 0; y < storedLines; ++y) {
            for (std::int32_t i = 0; i < 3 * width; ++i) {
                // i stands for 3 * x + c, so row 2, column 5, channel 1 holds 216.
                m_stream.WriteUInt16(static_cast<std::uint16_t>(100 * y + i));
            }
        }
    }

    bool isRawFile = true;

    bool IsKnownRawFile() override { return isRawFile; }
    bool Open(bool) override { return true; }
    std::int32_t GetImageWidth() const override { return m_width; }
    std::int32_t GetImageHeight() const override { return m_height; }
    CStream* SeekImageData() override {
        // Skips the lead, and has to match the four bytes that the constructor writes first.
        m_stream.Seek(4);
        return &m_stream;
    }
    CFileSpec GetFileSpec() const override { return CFileSpec("capture.qvx", 0, 0, false, 0, 0); }

private:
    std::int32_t m_width;
    std::int32_t m_height;
    CStreamMemory m_stream;
};
