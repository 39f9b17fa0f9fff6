/*
 * Splits an image into an even-aligned area for the main pass and the strips around it, and
 * prepares data for that pass. The strips are interpolated here bilinearly, straight from the
 * mosaic to the output. Marked defects that read very bright are raised to saturation in the
 * mosaic itself, after their sensor positions have been mapped through the picture's rotation. The
 * colour matrices are built here too, in floating and in fixed point.
 */
#include "engine/rawprocessing/interpolation/pass_area.h"

#include <bit>

#include "engine/rawprocessing/interpolation/pixel_operations.h"
#include "engine/rawprocessing/raw_image_buffer.h"

namespace {

void InterpolateBorderPixel(const CInterpolationImage& image, std::int32_t x, std::int32_t y) {
    const auto sample = [&](std::int32_t column, std::int32_t row) { return image.Sample(column, row); };
    // Columns are limited to the image, while rows may come from the whole source rectangle above
    // and below it.
    const auto exists = [&](std::int32_t column, std::int32_t row) {
        return column >= image.m_nLeft && column < image.m_nRight && row >= image.m_SourceRect.m_top &&
               row < image.m_SourceRect.m_bottom;
    };
    const auto color = InterpolateBilinearPixel(x, y, sample, exists);
    for (int channel = 0; channel < 3; ++channel) {
        image.OutputPixel(x, y)[channel] = ApplyChannelGain(color[channel], channel, image.m_Gains);
    }
}

struct BufferPlace {
    std::int32_t column;
    std::int32_t row;
};

// The mask is rotated like the picture, and the image rectangle is the part of it that is developed.
BufferPlace MapSensorToImage(const RawImageBuffer& buffer, std::int32_t row, std::int32_t column) {
    // At 90 degrees a sensor row becomes a column and the sensor columns run upwards: with an area
    // of 6000 by 4000 at the origin and no offset, row 10, column 20 lands in column 10, row 5979.
    const CXRect& area = buffer.m_ImageRect;
    const std::int32_t x = buffer.m_DataRect.m_left - buffer.m_BufferRect.m_left;
    const std::int32_t y = buffer.m_DataRect.m_top - buffer.m_BufferRect.m_top;
    switch (buffer.m_nRotation) {
        case 90:
            return {x - area.m_top + row, y + area.m_right - 1 - column};
        case 180:
            return {x + area.m_right - 1 - column, y + area.m_bottom - 1 - row};
        case 270:
            return {x + area.m_bottom - 1 - row, y - area.m_left + column};
        default:
            return {x - area.m_left + column, y - area.m_top + row};
    }
}

}  // namespace

// Rounds inwards to even coordinates, so the range 3 to 11 becomes 4 to 10 and the area keeps the
// phase of the mosaic.
CXRect GetPassArea(const CInterpolationImage& image) {
    return {(image.m_nLeft + 1) & ~1, (image.m_nTop + 1) & ~1, image.m_nRight & ~1, image.m_nBottom & ~1};
}

RgbImage GetPassOutput(const CInterpolationImage& image) {
    const CXRect area = GetPassArea(image);
    return image.m_Output.Part(area.m_left - image.m_nLeft, area.m_top - image.m_nTop, area.Width(),
                               area.Height());
}

void InterpolateBorderStrips(const CInterpolationImage& image,
                             const std::function<void(std::uint16_t* pixel)>& finish) {
    const CXRect area = GetPassArea(image);
    const auto interpolate = [&](std::int32_t y, std::int32_t first, std::int32_t end) {
        for (std::int32_t x = first; x < end; ++x) {
            InterpolateBorderPixel(image, x, y);
            // The pixels are interpolated from the mosaic and not from the output, so finish may
            // change this one without affecting the next.
            if (finish) finish(image.OutputPixel(x, y));
        }
    };
    for (std::int32_t y = image.m_nTop; y < image.m_nBottom; ++y) {
        const bool isStrip = y < area.m_top || y >= area.m_bottom;
        // A row above or below the area is covered in full by the two calls, any other row just to
        // the left and right of it.
        interpolate(y, image.m_nLeft, isStrip ? area.m_right : area.m_left);
        interpolate(y, area.m_right, image.m_nRight);
    }
}

void SaturateBrightDefects(const CInterpolationImage& image) {
    if (!image.m_pBuffer || image.m_nDefectMapPitch <= 0) return;
    constexpr std::uint16_t brightLevel = 50000;
    const RawImageBuffer& buffer = *image.m_pBuffer;
    const CXRect& source = image.m_SourceRect;
    for (std::int32_t i = 0; i < std::ssize(image.m_DefectMap); ++i) {
        // Clearing the lowest set bit each time visits every marked defect once.
        for (std::uint32_t bits = image.m_DefectMap[i]; bits != 0; bits &= bits - 1) {
            // The highest bit of a word is its leftmost column. With a pitch of 10, word 23 with
            // just its top bit set means bit 3 * 32 + 31 - 31 = 96 in row 2.
            const std::int32_t bit = i % image.m_nDefectMapPitch * 32 + 31 - std::countr_zero(bits);
            const auto [x, y] = MapSensorToImage(
                buffer, buffer.m_ImageRect.m_top + i / image.m_nDefectMapPitch, image.m_nDefectMapLeft + bit);
            // The map can mark places outside the source rectangle.
            if (x < 0 || x >= source.Width() || y < 0 || y >= source.Height()) continue;
            std::uint16_t& sample = image.Sample(source.m_left + x, source.m_top + y);
            if (sample > brightLevel) sample = kSaturated;
        }
    }
}

CColorMatrix GetLumaChromaMatrix() {
    const CColorMatrix camera(1.5772, -0.2097, -0.3676, -0.0962, 1.1905, -0.0943, -0.2216, -0.3618, 1.5834);
    // The rows of the first matrix sum to 1 and the two colour difference rows to 0, up to
    // rounding, so grey gets practically no chroma.
    const CColorMatrix lumaChroma(0.299, 0.587, 0.114, -0.16873589164785552, -0.3312641083521444, 0.5, 0.5,
                                  -0.41868758915834514, -0.08131241084165478);
    return lumaChroma.Multiply(camera);
}

FixedMatrix ToFixed12(const CColorMatrix& matrix) {
    FixedMatrix fixed;
    for (std::size_t i = 0; i < fixed.size(); ++i) {
        // Row by row in units of 1/4096, truncated towards zero: 1.5 becomes 6144.
        fixed[i] = static_cast<std::int32_t>(matrix[i / 3][i % 3] * 4096);
    }
    return fixed;
}
