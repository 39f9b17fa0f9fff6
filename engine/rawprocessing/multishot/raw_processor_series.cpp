// The raw processor's own part in a series: judging its shots, and placing them without a CMultiShotImage.
#include <algorithm>
#include <cstdlib>

#include "engine/foundation/pixels/bitmap32_buffer.h"
#include "engine/rawprocessing/multishot/multi_shot_filters.h"
#include "engine/rawprocessing/multishot/multi_shot_image.h"
#include "engine/rawprocessing/multishot/series_cleanup.h"
#include "engine/rawprocessing/preference_switches.h"
#include "engine/rawprocessing/raw_processor.h"

// Offsets whose number differs from that of the default ones are ignored, and the earlier ones
// stay.
void CRawProcessor::SetShotOffsets(MultiShotKind kind, std::span<const ShotOffset> offsets) {
    // An empty one brings the usual path back.
    if (!offsets.empty() && offsets.size() != GetDefaultShotOffsets(kind, false).size()) return;
    (kind == MultiShotKind::kFourShots ? m_ShotOffsets4 : m_ShotOffsets16)
        .assign(offsets.begin(), offsets.end());
}

std::span<const ShotOffset> CRawProcessor::GetShotOffsets(MultiShotKind kind) const {
    return kind == MultiShotKind::kFourShots ? m_ShotOffsets4 : m_ShotOffsets16;
}

// The offsets of m_MultiShot come first if its shot count agrees, then those from SetShotOffsets,
// then the defaults. Placing, extracting and repairing all ask here, so that they agree on where a
// site went.
std::span<const ShotOffset> CRawProcessor::GetPlacementOffsets() const {
    const MultiShotKind kind = MultiShotKindOf(m_ShotCount);
    if (m_MultiShot && m_MultiShot->GetShotCount() == m_ShotCount) return m_MultiShot->GetShotOffsets();
    return GetShotOffsets(kind).empty() ? GetDefaultShotOffsets(kind, false) : GetShotOffsets(kind);
}

// Compares each channel sum with that of shot 0, the tolerance being in percent: at 5, a first sum
// of 1000 lets 1050 pass but not 1051. A shot without sums passes.
bool CRawProcessor::CheckShotBrightness(std::int32_t shot) const {
    if (m_ShotCount <= 1 || !GetShotSums(shot)) return true;
    for (std::size_t channel = 0; channel < 3; ++channel) {
        const std::int64_t first = m_ShotSums[0][channel];
        if (std::abs(m_ShotSums[shot][channel] - first) * 100 > m_ShotTolerance * first) return false;
    }
    return true;
}

// Allows one moved sample in 25, taken over all shots: 4 shots of 1000000 samples may have 160000.
// A threshold of 99 or more turns the check off.
bool CRawProcessor::CheckMotionAmount() const {
    return m_ShotCount <= 1 || m_MotionThreshold >= 99 ||
           m_MovedPixels <= m_ShotCount * (m_frame.SampleCount() / 25);
}

// Rescales the raw samples in place, margins included, so it must run just once for a shot. A
// channel whose own sum is 0 keeps its samples.
void CRawProcessor::MatchShotBrightness(std::int32_t shot) {
    for (std::int32_t row = 0; row < m_frame.height; ++row) {
        std::uint16_t* samples = RawRow(row);
        for (std::int32_t column = 0; column < m_frame.width; ++column) {
            const int channel = ChannelAt(row, column);
            const std::int64_t first = m_ShotSums[0][channel];
            const std::int64_t own = m_ShotSums[shot][channel];
            if (own > 0) samples[column] = ClampToSample(samples[column] * first / own);
        }
    }
}

// Returns false while rows remain, so that the caller can go on with the next 512. Placing in
// steps starts when m_NextPlaceRow is 0 and leaves it at the end row, so it must be 0 again before
// the next shot.
bool CRawProcessor::PlaceShot(std::int32_t shot, bool allRows) {
    constexpr std::int32_t rowsPerCall = 512;
    const RgbImage target = GetOutputImage().Unrotated(m_Rotation);
    const std::int32_t step = PixelsPerSample(MultiShotKindOf(m_ShotCount));
    if (target.IsEmpty() || shot < 0 || shot >= std::ssize(GetPlacementOffsets())) return true;

    // Done only at the start of a shot, as later calls would scale the samples again. The stamp
    // follows the matching, which would otherwise alter its value.
    if (allRows || m_NextPlaceRow == 0) {
        m_NextPlaceRow = m_frame.topMargin;
        if (shot == 0) ClearFrame(target, step);
        if (shot > 0 && !AreCorrectionsBypassed()) MatchShotBrightness(shot);
        if (IsSwitchedOn(&CCameraPreferences::m_bShotPlacementCheck)) StampShotIndex(shot);
    }
    const std::int32_t endRow =
        allRows ? m_frame.EndRow() : std::min(m_NextPlaceRow + rowsPerCall, m_frame.EndRow());
    for (; m_NextPlaceRow < endRow; ++m_NextPlaceRow) {
        PlaceRow(target, shot, m_NextPlaceRow);
    }
    if (endRow < m_frame.EndRow()) return false;
    // Border pixels that the offsets leave without samples can be filled only after the last shot.
    if (shot == m_ShotCount - 1) FillFrame(target, step);
    return true;
}

// Shows in the corner of the picture where each shot went.
void CRawProcessor::StampShotIndex(std::int32_t shot) {
    for (std::int32_t row = m_frame.topMargin; row < std::min(m_frame.topMargin + 4, m_frame.EndRow());
         ++row) {
        // The factor 257 puts the index in both bytes of a sample: shot 3 gives 771, which is
        // 0x0303.
        std::fill_n(RawRow(row) + m_frame.leftMargin, std::min(4, m_frame.ActiveWidth()), shot * 257);
    }
}

void CRawProcessor::PlaceRow(const RgbImage& target, std::int32_t shot, std::int32_t row) {
    const std::span<const ShotOffset> offsets = GetPlacementOffsets();
    const std::int32_t step = PixelsPerSample(MultiShotKindOf(m_ShotCount));
    const bool averageGreens = RepeatsGreenSites(offsets, shot, step);
    const std::int32_t y = step * (row - m_frame.topMargin) + offsets[shot].y;
    const std::uint16_t* samples = RawRow(row);
    for (std::int32_t column = m_frame.leftMargin; column < m_frame.EndColumn(); ++column) {
        const std::int32_t x = step * (column - m_frame.leftMargin) + offsets[shot].x;
        if (!target.Holds(x, y)) continue;
        const int channel = ChannelAt(row, column);
        std::uint16_t& placed = target.Pixel(x, y)[channel];
        if (averageGreens && channel == kGreenChannel) {
            // Needs the earlier green value, so it comes before the average replaces it.
            CountMovement(row, column, placed, samples[column]);
            placed = static_cast<std::uint16_t>((placed + samples[column] + 1) / 2);
        } else {
            placed = samples[column];
        }
    }
}

// Darker samples are noisier, and may differ twice as much.
void CRawProcessor::CountMovement(std::int32_t row, std::int32_t column, std::int32_t earlier,
                                  std::int32_t later) {
    const std::int32_t darker = std::min(earlier, later);
    const std::int32_t percent = darker > 1000 ? 100 : 50;
    // With a threshold of 10, 2000 followed by 2300 counts as moved, since 20000 < 30000, but 800
    // followed by 950 does not, since 8000 >= 7500. Pairs whose darker sample is 400 or less are
    // not judged.
    if (darker <= 400 || std::int64_t{earlier} * m_MotionThreshold >= std::abs(later - earlier) * percent)
        return;
    ++m_MovedPixels;
    if (!m_MotionMap) {
        m_MotionMap = std::make_unique<CBitMap32Buffer>((m_frame.ActiveWidth() + 1) / 2,
                                                        (m_frame.ActiveHeight() + 1) / 2);
    }
    m_MotionMap->SetBit((column - m_frame.leftMargin) / 2, (row - m_frame.topMargin) / 2);
}

void CRawProcessor::ExtractShot(std::int32_t shot) {
    const RgbImage image = GetOutputImage();
    CMultiShotImage series(MultiShotKindOf(m_ShotCount), false);
    series.SetTarget(m_RGBBuffer, 3 * image.width, image.width, image.height);
    series.SetShotOffsets(GetPlacementOffsets());
    if (series.ExtractShot(*this, shot) < 2) return;
    // The side margins come first, so that the rows copied below are already complete. Copying
    // from two rows away keeps the alternation of the colour rows, and going outwards lets farther
    // rows copy ones just filled.
    for (std::int32_t row = m_frame.topMargin; row < m_frame.EndRow(); ++row) {
        FillSideMargins(row);
    }
    for (std::int32_t row = m_frame.EndRow(); row < m_frame.height; ++row) {
        CopyRow(row - 2, row);
    }
    for (std::int32_t row = m_frame.topMargin - 1; row >= 0; --row) {
        CopyRow(row + 2, row);
    }
}

void CRawProcessor::RepairMultiShotDefects() {
    RepairDefectiveSites(GetOutputImage().Unrotated(m_Rotation), m_frame, m_DefectMap, GetPlacementOffsets(),
                         PixelsPerSample(MultiShotKindOf(m_ShotCount)));
}

void CRawProcessor::ApplyGains(const ChannelGains& gains, bool markClipped) {
    for (std::int32_t row = m_frame.topMargin; row < m_frame.EndRow(); ++row) {
        std::uint16_t* samples = RawRow(row);
        for (std::int32_t column = m_frame.leftMargin; column < m_frame.EndColumn(); ++column) {
            // A full sample stays full, even where a gain below 1 would make it look unclipped.
            if (samples[column] == 65535) continue;
            const double value = samples[column] * gains[ChannelAt(row, column)];
            if (markClipped && value >= 65535) MarkClipped(row, column);
            samples[column] = ClampToSample(value + 0.5);
        }
    }
    // The composed image holds its own copies of the samples, so it needs the gains as well.
    if (m_ShotCount > 1) ApplyWhiteBalance(GetOutputImage(), gains, {});
}
