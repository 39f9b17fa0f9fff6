#pragma once

#include <cstdint>
#include <span>

#include "engine/foundation/geometry/xrect.h"
#include "engine/rawprocessing/raw_frame.h"

class CRawColorCorrection;

// A stored capture, read into memory, and the rectangle of it that CRawProcessor::ProcessRawBuffer is to
// develop. It owns nothing. One shot has a sample for each pixel and its rectangles are in frame coordinates;
// 4 or 16 shots have three, and theirs are in the coordinates of the assembled image, which is rotated
// already.
struct RawImageBuffer {
    enum Option : std::uint8_t {
        kStrongSharpening = 0x02,
        kNoCrosstalkEstimate = 0x04,
        // Also leaves out the crosstalk estimate.
        kRemoveChromaSpikes = 0x08,
    };

    // The first sample is the top left one of m_BufferRect. Developing may change them.
    std::span<std::uint16_t> m_Samples;
    // Samples from one row to the next.
    std::int32_t m_nPitch = 0;
    // What is to be developed, in the coordinates of the rotated picture, which the mask has too.
    CXRect m_ImageRect;
    // The part of the frame that the samples cover, the picture in it, over all of which its statistics are
    // taken, and the part of that to be developed.
    CXRect m_BufferRect;
    CXRect m_PictureRect;
    CXRect m_DataRect;
    std::int16_t m_nRotation = 0;

    // A window of the stored mask of clipped pixels, 32 pixels in a word; empty without one.
    std::span<const std::uint32_t> m_ClipMask;
    std::int32_t m_nClipMaskPitch = 0;
    // The mask's column at the first bit of each row, a multiple of 32.
    std::int32_t m_nClipMaskLeft = 0;

    std::int32_t m_nShotCount = 1;
    std::uint8_t m_nOptions = 0;
    std::int32_t m_nSensorKind = 0;
    ChannelGains m_Gains{1.0, 1.0, 1.0};
    // Null leaves the colours as the sensor saw them.
    CRawColorCorrection* m_pColorCorrection = nullptr;
};
