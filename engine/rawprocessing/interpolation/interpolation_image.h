// What every interpolation pass works on: a Bayer mosaic, the rectangle of it that is wanted, and the RGB
// output that this rectangle fills, possibly rotated. Coordinates are the sensor's. It owns nothing.
#pragma once

#include <span>

#include "engine/foundation/geometry/xrect.h"
#include "engine/rawprocessing/raw_frame.h"
#include "engine/rawprocessing/rgb_image.h"

struct RawImageBuffer;

struct CInterpolationImage {
    // The active area of a whole frame, whose margins it fills.
    static CInterpolationImage BuildFromPlane(std::span<std::uint16_t> plane, const RawFrame& frame,
                                              std::int16_t rotation, std::span<std::uint16_t> output,
                                              std::size_t workSize);
    // The data rectangle of a stored capture, with its gains and its mask of clipped pixels.
    static CInterpolationImage BuildFromBuffer(const RawImageBuffer& buffer, std::span<std::uint16_t> output);

    // Narrows the rectangle to that part of the picture; the corners may come in any order. The output keeps
    // its pitch, and must have room for the region.
    void SetRegion(std::int32_t top, std::int32_t left, std::int32_t bottom, std::int32_t right);
    void SetGains(const ChannelGains& gains) { m_Gains = gains; }
    // Of a stored capture: a bit for each pixel of the rotated picture, the leftmost being a word's highest.
    void SetDefectMap(std::span<const std::uint32_t> map, std::int32_t wordsPerRow, std::int32_t firstColumn);

    std::uint16_t& Sample(std::int32_t x, std::int32_t y) const {
        return m_pSamples[(y - m_SourceRect.m_top) * m_nPitch + (x - m_SourceRect.m_left)];
    }
    // Beyond the source's edge the position is mirrored, which keeps its colour.
    std::uint16_t MirroredSample(std::int32_t x, std::int32_t y) const;
    std::uint16_t* OutputPixel(std::int32_t x, std::int32_t y) const {
        return m_Output.Pixel(x - m_nLeft, y - m_nTop);
    }
    bool Holds(std::int32_t x, std::int32_t y) const { return m_Output.Holds(x - m_nLeft, y - m_nTop); }

    // Null for a plane.
    const RawImageBuffer* m_pBuffer = nullptr;
    // All samples that there are, margins included. Some passes change them.
    std::uint16_t* m_pSamples = nullptr;
    std::ptrdiff_t m_nPitch = 0;
    CXRect m_SourceRect;
    // Without the margins.
    CXRect m_PictureRect;
    std::span<const std::uint32_t> m_DefectMap;
    std::int32_t m_nDefectMapPitch = 0;
    std::int32_t m_nDefectMapLeft = 0;

    // The rectangle to interpolate; right and bottom are exclusive.
    std::int32_t m_nTop = 0;
    std::int32_t m_nLeft = 0;
    std::int32_t m_nBottom = 0;
    std::int32_t m_nRight = 0;
    // False where the rectangle cuts through the picture, so that valid samples lie beyond it.
    bool m_bTopEdge = true;
    bool m_bLeftEdge = true;
    bool m_bBottomEdge = true;
    bool m_bRightEdge = true;
    bool m_bRegion = false;

    // The rectangle's pixels as the sensor saw them.
    RgbImage m_Output;
    // For the interpolations that fill the whole frame, unrotated.
    std::span<std::uint16_t> m_OutputBuffer;
    // How the output is stored; the pitch counts samples.
    std::int16_t m_nRotation = 0;
    std::ptrdiff_t m_nOutputPitch = 0;
    ChannelGains m_Gains{1.0, 1.0, 1.0};
    // The bytes of work space that the caller allows. The classic chain leaves out passes when it is small.
    std::size_t m_nWorkSize = 0;
};
