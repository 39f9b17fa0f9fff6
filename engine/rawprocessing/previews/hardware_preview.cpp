// The preview that a back has made itself.
#include <algorithm>
#include <string>
#include <utility>

#include "engine/colour/raw_correction/raw_color_correction.h"
#include "engine/imagemodel/preferences/camera_preferences.h"
#include "engine/rawprocessing/dump_file.h"
#include "engine/rawprocessing/raw_processor.h"
#include "engine/rawprocessing/sample_codes.h"

namespace {

// A counter of 0 means no dump. Its last digit names the file, and it then moves on within 11 to
// 20: from 1 to 12, from 19 to 20, from 20 to 11. So it never returns to 0, and ten file names are
// reused in turn.
void DumpWhenAsked(std::span<const std::uint8_t> bytes, const HardwarePreviewHeader& header) {
    if (!gCameraPreferences || gCameraPreferences->m_nPreviewDumpCounter == 0) return;
    const std::int32_t digit = std::abs(gCameraPreferences->m_nPreviewDumpCounter % 10);
    const std::size_t count = std::min(bytes.size(), std::size_t{6} * header.width * header.height);
    WriteDumpFile("HWPreview" + std::to_string(digit), {reinterpret_cast<const char*>(bytes.data()), count});
    gCameraPreferences->m_nPreviewDumpCounter = static_cast<std::int8_t>(digit + 11);
}

std::int16_t ToQuarterTurn(float angle) {
    // Also catches NaN, which fails the comparisons. Of the other angles, 134 gives 90, 135 gives
    // 180 and 314 gives 270, so 360 can't arise.
    if (!(angle >= 45 && angle < 315)) return 0;
    return static_cast<std::int16_t>((static_cast<std::int32_t>(angle) + 45) / 90 * 90);
}

struct StoredPreview {
    std::span<const std::uint8_t> bytes;
    const HardwarePreviewHeader& header;

    bool HasWords() const { return header.format == HardwarePreviewHeader::kBigEndianWords; }
    // Counts samples, not bytes. When every second row is stored, rows 0 and 1 both read the first
    // one.
    std::size_t RowStart(std::int32_t y) const {
        return std::size_t{3} * header.width *
               (header.format == HardwarePreviewHeader::kEverySecondRow ? y / 2 : y);
    }
    bool IsWhole() const {
        // The sizes are tested first, since a height of 0 would ask for row -1. A height of 5 with
        // every second row stored needs three rows.
        return header.width > 0 && header.height > 0 &&
               (RowStart(header.height - 1) + 3 * header.width) * (HasWords() ? 2 : 1) <= bytes.size();
    }
    std::uint16_t Sample(std::int32_t x, std::int32_t y, std::int32_t channel) const {
        const std::size_t index = RowStart(y) + 3 * x + channel;
        if (!HasWords()) return DecodeCompandedSample(bytes[index]);
        return static_cast<std::uint16_t>(bytes[2 * index] << 8 | bytes[2 * index + 1]);
    }
};

}  // namespace

bool CRawProcessor::ProcessHardwarePreview(std::span<const std::uint8_t> bytes,
                                           const HardwarePreviewHeader& header, std::int32_t shift,
                                           bool crop) {
    // Runs before the checks, so a preview that is then rejected is dumped too.
    DumpWhenAsked(bytes, header);
    const StoredPreview stored{bytes, header};
    if (!m_Preview.request.sink || !stored.IsWhole()) return false;

    const std::int16_t rotation = ToQuarterTurn(header.angle);
    // An eighth goes on each side: a width of 640 starts at column 80 and keeps 480.
    const std::int32_t firstColumn = crop ? header.width / 8 : 0;
    PreviewSize size{header.width - 2 * firstColumn, header.height};
    if (rotation % 180 != 0) std::swap(size.width, size.height);
    std::vector<std::uint16_t> pixels(std::size_t{3} * size.width * size.height);
    const RgbImage unrotated = RgbImage::Packed(pixels.data(), size.width, size.height).Unrotated(rotation);
    for (std::int32_t y = 0; y < unrotated.height; ++y) {
        for (std::int32_t x = 0; x < unrotated.width; ++x) {
            for (std::int32_t channel = 0; channel < 3; ++channel) {
                const std::int64_t level =
                    ClampToSample(stored.Sample(firstColumn + x, y, channel) * m_PreviewGains[channel]);
                // Clamped before the shift and again after it; 64 bits hold even 65535 shifted by
                // 16.
                unrotated.Pixel(x, y)[channel] = ClampToSample(level << std::clamp(shift, 0, 16));
            }
        }
    }
    if (m_ColorCorrection) m_ColorCorrection->CorrectLine(pixels, pixels);

    // The sink may ask for the rotation.
    const std::int16_t ownRotation = std::exchange(m_Rotation, rotation);
    m_Preview.request.sink(0, size.height, size.width, pixels.data());
    m_Preview.request.sink(0, size.height, size.width, nullptr);
    m_Rotation = ownRotation;
    m_Preview.rowsDelivered = size.height;
    // The pixels were only in the local buffer for the sink, so GetPreviewPixels has none to give
    // after this.
    m_Preview.pixels.clear();
    return true;
}
