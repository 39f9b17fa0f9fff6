#include "engine/rawprocessing/interpolation/interpolation_image.h"

#include "engine/rawprocessing/raw_image_buffer.h"

namespace {

void SetBounds(CInterpolationImage& image, const CXRect& bounds, std::int16_t rotation,
               std::span<std::uint16_t> output) {
    image.m_nTop = bounds.m_top;
    image.m_nLeft = bounds.m_left;
    image.m_nBottom = bounds.m_bottom;
    image.m_nRight = bounds.m_right;
    const RgbImage stored = rotation % 180 == 0
                                ? RgbImage::Packed(output.data(), bounds.Width(), bounds.Height())
                                : RgbImage::Packed(output.data(), bounds.Height(), bounds.Width());
    image.m_Output = stored.Unrotated(rotation);
    image.m_OutputBuffer = output;
}

std::int32_t Mirror(std::int32_t position, std::int32_t first, std::int32_t end) {
    if (position < first) position = 2 * first - position;
    if (position >= end) position = 2 * (end - 1) - position;
    return std::clamp(position, first, end - 1);
}

}  // namespace

CInterpolationImage CInterpolationImage::BuildFromPlane(std::span<std::uint16_t> plane, const RawFrame& frame,
                                                        std::int16_t rotation,
                                                        std::span<std::uint16_t> output,
                                                        std::size_t workSize) {
    CInterpolationImage image;
    image.m_pSamples = plane.data();
    image.m_nPitch = frame.width;
    image.m_SourceRect = CXRect(0, 0, frame.width, frame.height);
    SetBounds(image, CXRect(frame.leftMargin, frame.topMargin, frame.EndColumn(), frame.EndRow()), rotation,
              output);
    image.m_nWorkSize = workSize;
    return image;
}

CInterpolationImage CInterpolationImage::BuildFromBuffer(const RawImageBuffer& buffer,
                                                         std::span<std::uint16_t> output) {
    const CXRect& source = buffer.m_BufferRect;
    CInterpolationImage image;
    image.m_pBuffer = &buffer;
    image.m_pSamples = buffer.m_Samples.data();
    image.m_nPitch = buffer.m_nPitch;
    image.m_SourceRect = source;
    SetBounds(image, buffer.m_DataRect, buffer.m_nRotation, output);
    image.m_bTopEdge = image.m_nTop == source.m_top;
    image.m_bLeftEdge = image.m_nLeft == source.m_left;
    image.m_bBottomEdge = image.m_nBottom == source.m_bottom;
    image.m_bRightEdge = image.m_nRight == source.m_right;
    image.m_Gains = buffer.m_Gains;
    image.m_nWorkSize = std::size_t{140} * source.Width();
    return image;
}

std::uint16_t CInterpolationImage::MirroredSample(std::int32_t x, std::int32_t y) const {
    return Sample(Mirror(x, m_SourceRect.m_left, m_SourceRect.m_right),
                  Mirror(y, m_SourceRect.m_top, m_SourceRect.m_bottom));
}
