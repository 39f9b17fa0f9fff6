/*
 * Fills in the description of a mosaic and its output that the interpolation passes share, from a
 * plain plane or a stored capture. Both builders first record samples and rectangles, then the
 * output's buffer, rotation and pitch, and only then the bounds, because the view of the output is
 * made from all of these. Narrowing the region later makes a new view at the start of the same
 * buffer with the same pitch.
 */
#include "engine/rawprocessing/interpolation/interpolation_image.h"

#include "engine/rawprocessing/margins.h"
#include "engine/rawprocessing/raw_image_buffer.h"

namespace {

// The rectangle fills the output from its first sample on.
void SetBounds(CInterpolationImage& image, const CXRect& bounds) {
    image.m_nTop = bounds.m_top;
    image.m_nLeft = bounds.m_left;
    image.m_nBottom = bounds.m_bottom;
    image.m_nRight = bounds.m_right;
    const bool isUpright = image.m_nRotation % 180 == 0;
    // At 90 or 270 degrees width and height change places: a rectangle of 300 x 200 is stored as
    // 200 x 300. Unrotated then gives a view that is addressed in the sensor's orientation.
    const RgbImage stored{image.m_OutputBuffer.data(), isUpright ? bounds.Width() : bounds.Height(),
                          isUpright ? bounds.Height() : bounds.Width(), image.m_nOutputPitch};
    image.m_Output = stored.Unrotated(image.m_nRotation);
}

// The output's rows are as long as the rectangle needs them.
void SetOutput(CInterpolationImage& image, std::span<std::uint16_t> output, std::int16_t rotation,
               const CXRect& rectangle) {
    image.m_OutputBuffer = output;
    image.m_nRotation = rotation;
    image.m_nOutputPitch = std::ptrdiff_t{3} * (rotation % 180 == 0 ? rectangle.Width() : rectangle.Height());
}

// Reflects about the edge sample without repeating it, so a position moves by an even distance and
// keeps its Bayer colour: with first 0, -1 becomes 1. The clamp catches positions too far out for
// one reflection on each side, where the colour may change: with first 0 and end 3, -5 becomes 5,
// then -1, then 0.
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
    FillMargins(plane, frame);
    CInterpolationImage image;
    image.m_pSamples = plane.data();
    image.m_nPitch = frame.width;
    image.m_SourceRect = CXRect(0, 0, frame.width, frame.height);
    image.m_PictureRect = CXRect(frame.leftMargin, frame.topMargin, frame.EndColumn(), frame.EndRow());
    SetOutput(image, output, rotation, image.m_PictureRect);
    // The bounds are set without SetRegion, so m_bRegion stays false and the edge flags keep their
    // true defaults, which fits the whole picture.
    SetBounds(image, image.m_PictureRect);
    image.m_nWorkSize = workSize;
    return image;
}

CInterpolationImage CInterpolationImage::BuildFromBuffer(const RawImageBuffer& buffer,
                                                         std::span<std::uint16_t> output) {
    CInterpolationImage image;
    image.m_pBuffer = &buffer;
    image.m_pSamples = buffer.m_Samples.data();
    image.m_nPitch = buffer.m_nPitch;
    image.m_SourceRect = buffer.m_BufferRect;
    image.m_PictureRect = buffer.m_PictureRect;
    const CXRect& data = buffer.m_DataRect;
    SetOutput(image, output, buffer.m_nRotation, data);
    image.SetRegion(data.m_top, data.m_left, data.m_bottom, data.m_right);
    image.SetGains(buffer.m_Gains);
    image.SetDefectMap(buffer.m_ClipMask, buffer.m_nClipMaskPitch, buffer.m_nClipMaskLeft);
    // Above the classic chain's thresholds of 135 and 60 bytes per column, so none of its passes
    // is skipped.
    image.m_nWorkSize = std::size_t{140} * image.m_SourceRect.Width();
    return image;
}

void CInterpolationImage::SetRegion(std::int32_t top, std::int32_t left, std::int32_t bottom,
                                    std::int32_t right) {
    const CXRect& picture = m_PictureRect;
    const auto row = [&](std::int32_t y) { return std::clamp(y, picture.m_top, picture.m_bottom); };
    const auto column = [&](std::int32_t x) { return std::clamp(x, picture.m_left, picture.m_right); };
    // A corner outside the picture moves to its border: with columns 0 to 100, left 120 and right
    // 40 give 40 to 100, and the right edge flag is set. A rectangle wholly outside collapses to
    // zero width or height.
    SetBounds(*this, CXRect(column(std::min(left, right)), row(std::min(top, bottom)),
                            column(std::max(left, right)), row(std::max(top, bottom))));
    m_bTopEdge = m_nTop == picture.m_top;
    m_bLeftEdge = m_nLeft == picture.m_left;
    m_bBottomEdge = m_nBottom == picture.m_bottom;
    m_bRightEdge = m_nRight == picture.m_right;
    m_bRegion = true;
}

void CInterpolationImage::SetDefectMap(std::span<const std::uint32_t> map, std::int32_t wordsPerRow,
                                       std::int32_t firstColumn) {
    m_DefectMap = map;
    m_nDefectMapPitch = wordsPerRow;
    m_nDefectMapLeft = firstColumn;
}

std::uint16_t CInterpolationImage::MirroredSample(std::int32_t x, std::int32_t y) const {
    return Sample(Mirror(x, m_SourceRect.m_left, m_SourceRect.m_right),
                  Mirror(y, m_SourceRect.m_top, m_SourceRect.m_bottom));
}
