// Assembling a series.
#include "engine/rawprocessing/multishot/multi_shot_image.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>

#include "engine/colour/maths/lab_converter.h"
#include "engine/foundation/threads/parallel_for.h"
#include "engine/foundation/threads/progress.h"
#include "engine/rawprocessing/multishot/series_cleanup.h"
#include "engine/rawprocessing/preference_switches.h"
#include "engine/rawprocessing/raw_processor.h"

namespace {

// 65535 in all channels is kept for saturated pixels.
constexpr std::int32_t kHighestPlaced = 65534;

// False without preferences, so code behind this test may dereference gCameraPreferences, as
// FinishSeries does.
bool ShallMatchAndClean() {
    return gCameraPreferences && (gCameraPreferences->m_nMultiShotFlags & 0x10) != 0;
}

// Rounds to the nearest quarter turn, from 0 to 270. The inner sum makes negative angles positive:
// -90 becomes 270. The last remainder folds a full turn back to 0: 350 gives 395 / 90 = 4, then
// 360, then 0. TargetColumn and TargetRow use the result divided by 90 as a table index, so it has
// to stay below 360.
std::int32_t ToQuarterTurn(std::int32_t degrees) {
    return ((degrees % 360 + 360) % 360 + 45) / 90 * 90 % 360;
}

// Every second sample of a part of a row: all have one colour.
struct SampleRun {
    const std::uint16_t* source;
    std::int32_t count;
    std::uint16_t* target;
    // In samples, not pixels, and signed. PlaceRows derives it from the pixel step of the
    // unrotated view, so a run can go along a row or down a column of the stored image.
    std::ptrdiff_t targetStep;
};

// Returns how many averaged samples differ from the earlier shot's by more than a quarter.
std::int32_t PlaceRun(const SampleRun& run, const SiteGain& gain, std::int32_t highest, bool average) {
    const bool isNeutral = gain.IsNeutral();
    std::int32_t moved = 0;
    for (std::int32_t i = 0; i < run.count; ++i) {
        std::int32_t value = run.source[2 * i];
        // Exact: a double holds the product, and rounds no quotient across a whole number.
        if (!isNeutral)
            value =
                ClampToSample(static_cast<double>(value + gain.offset) * gain.numerator / gain.denominator);
        // The ceiling is applied after the gain, because a brightened sample may reach 65535
        // without having been saturated in the sensor.
        value = std::min(value, highest);
        std::uint16_t& target = run.target[i * run.targetStep];
        // The target still holds the earlier shot's green here, so it is compared before it is
        // overwritten. Both values must exceed 500, which keeps the relative test away from dark
        // samples. With 1000 in the target, 1251 counts as moved (4 * 251 = 1004) and 1250 does
        // not (4 * 250 = 1000). A moved sample is averaged all the same.
        if (average) {
            moved += target > 500 && value > 500 && 4 * std::abs(value - target) > target;
            value = std::min((target + value + 1) / 2, highest);
        }
        target = static_cast<std::uint16_t>(value);
    }
    return moved;
}

}  // namespace

// The default offsets are set here so that GetShotCount is right before there is a target.
// SetTarget may choose another set once the size is known.
CMultiShotImage::CMultiShotImage(MultiShotKind kind, bool strongSharpening)
    : m_Kind(kind),
      m_Step(PixelsPerSample(kind)),
      m_strongSharpening(strongSharpening),
      m_offsets(GetDefaultShotOffsets(kind, false)) {}

// Defined here because the header merely declares CLabConverter, and the unique_ptr to it needs
// the complete type to delete it.
CMultiShotImage::~CMultiShotImage() = default;

// Also chooses the path of the sensor from the size of the image, which discards custom offsets
// set earlier.
void CMultiShotImage::SetTarget(std::span<std::uint16_t> target, std::int32_t stride, std::int32_t width,
                                std::int32_t height) {
    // The last row needs just its 3 * width samples, not a full stride. The stride is tested
    // first, so 3 * width can't overflow when it is reached, and the product is taken in 64 bits.
    // A failed test leaves an empty target, which AddShot and ExtractShot refuse.
    const bool fits = width > 0 && height > 0 && stride / 3 >= width &&
                      std::int64_t{stride} * (height - 1) + 3 * width <= std::ssize(target);
    m_target = fits ? RgbImage{target.data(), width, height, stride} : RgbImage();
    // No sensor is this long: such a target has two pixels for each sample, however it is turned.
    const std::int32_t scale = std::max(width, height) > 6000 ? 2 : 1;
    // The size is brought back to sensor pixels before it is compared. A target of 10000 x 8000
    // counts as 5000 x 4000, or 20 million, and is above the limit; 8000 x 6000 counts as 12
    // million and is not.
    m_offsets = GetDefaultShotOffsets(m_Kind, std::int64_t{width / scale} * (height / scale) > 18000000);
}

// A path with another number of shots is ignored. The offsets are copied, so the caller's buffer
// may go away; m_offsets then points into this object.
void CMultiShotImage::SetShotOffsets(std::span<const ShotOffset> offsets) {
    if (offsets.size() != m_offsets.size()) return;
    std::ranges::copy(offsets, m_customOffsets.begin());
    m_offsets = std::span(m_customOffsets).first(offsets.size());
}

// Works in unrotated target pixels first, then picks the formula for the quarter turn. The width
// is that of the rotated image: at 90 degrees, y = 0 lands in the last column. The result is not
// limited to the target.
std::int32_t CMultiShotImage::TargetColumn(std::int32_t shot, std::int32_t rotation, std::int32_t column,
                                           std::int32_t row) const {
    const std::int32_t x = m_offsets[shot].x + m_Step * column;
    const std::int32_t y = m_offsets[shot].y + m_Step * row;
    const std::int32_t columns[] = {x, m_target.width - 1 - y, m_target.width - 1 - x, y};
    return columns[ToQuarterTurn(rotation) / 90];
}

// The table must match the one in TargetColumn entry by entry: at 90 degrees the row is x while
// the column counts down with y.
std::int32_t CMultiShotImage::TargetRow(std::int32_t shot, std::int32_t rotation, std::int32_t column,
                                        std::int32_t row) const {
    const std::int32_t x = m_offsets[shot].x + m_Step * column;
    const std::int32_t y = m_offsets[shot].y + m_Step * row;
    const std::int32_t rows[] = {y, x, m_target.height - 1 - y, m_target.height - 1 - x};
    return rows[ToQuarterTurn(rotation) / 90];
}

// The part of the active area, counted from its corner, that lands inside the unrotated target.
CXRect CMultiShotImage::GetSourceWindow(const RawFrame& frame, const RgbImage& target,
                                        std::int32_t shot) const {
    // Turns an overhang in pixels into samples to leave out. With a step of 2, an offset of 1
    // gives (1 + 1) / 2 = 1 sample. Negative offsets shorten the window at the left or top,
    // positive ones at the right or bottom, so one of the two calls for an axis returns 0.
    const auto samplesFor = [this](std::int32_t pixels) {
        return pixels > 0 ? (pixels + m_Step / 2) / m_Step : 0;
    };
    const ShotOffset offset = m_offsets[shot];
    return {samplesFor(-offset.x), samplesFor(-offset.y),
            std::min(frame.ActiveWidth(), target.width / m_Step) - samplesFor(offset.x),
            std::min(frame.ActiveHeight(), target.height / m_Step) - samplesFor(offset.y)};
}

// The first shot sets the reference for brightness, so the shots must come in the order of
// m_offsets. Nothing sets m_CurrentShot back: one object assembles one series.
bool CMultiShotImage::AddShot(const CRawProcessor& processor, const ChannelLevels* referenceLevels,
                              CProgress* progress, bool matchLevels) {
    if (m_target.IsEmpty() || m_CurrentShot >= GetShotCount()) return false;
    // Not every shot reaches the outer pixels, and the later ones must not find an old picture there.
    if (m_CurrentShot == 0) ClearFrame(m_target, m_Step);
    const bool placed = PlaceRows(processor, MatchLevels(processor, referenceLevels, matchLevels), progress);
    // The shot counts even when it was cancelled, and the increment must stay on the left of the
    // && for that. The clean-up depends on the last shot alone being placed completely.
    // matchLevels also tells it which row carries the column marks.
    if (++m_CurrentShot == GetShotCount() && placed) FinishSeries(processor, matchLevels);
    return placed;
}

SiteGains CMultiShotImage::MatchLevels(const CRawProcessor& processor, const ChannelLevels* referenceLevels,
                                       bool matchLevels) {
    // The first shot is what later ones are matched to, so it just leaves its histograms or
    // channel means behind and gets default gains.
    if (m_CurrentShot == 0) {
        if (matchLevels && ShallMatchAndClean()) m_pHistograms = std::make_unique<CShotHistograms>(processor);
        if (referenceLevels) m_ReferenceLevels = *referenceLevels;
        return {};
    }
    if (m_pHistograms) {
        if (const std::optional<SiteGains> gains = m_pHistograms->Match(processor)) return *gains;
        // Once the histograms fail to match, they are dropped for the rest of the series, and this
        // shot and the later ones fall back on the channel means.
        m_pHistograms.reset();
    }
    if (!referenceLevels) return {};
    const auto gainOf = [&](int channel) {
        return SiteGain::FromLevels(0, m_ReferenceLevels[channel], (*referenceLevels)[channel]);
    };
    // One gain for each of the four sites of the colour pattern; both green sites share the green
    // mean.
    return {gainOf(kRedChannel), gainOf(kGreenChannel), gainOf(kGreenChannel), gainOf(kBlueChannel)};
}

// Copies the samples of one shot to their places in the target. Bands of sensor rows run in
// parallel without locks, because within one shot no two samples share a target pixel.
bool CMultiShotImage::PlaceRows(const CRawProcessor& processor, const SiteGains& gains, CProgress* progress) {
    constexpr std::int32_t bandRows = 100;
    const RawFrame& frame = processor.GetFrame();
    const RgbImage target = m_target.Unrotated(processor.GetRotation());
    const CXRect window = GetSourceWindow(frame, target, m_CurrentShot);
    const ShotOffset offset = m_offsets[m_CurrentShot];
    const bool averageGreens = RepeatsGreenSites(m_offsets, m_CurrentShot, m_Step);
    // Sideways each sample of a row goes to another row of the target: narrow tiles keep those in the cache.
    const std::int32_t tileWidth = processor.GetRotation() % 180 != 0 ? 32 : frame.width;

    const auto placeRun = [&](std::int32_t y, std::int32_t x, std::int32_t endX) {
        const std::int32_t row = frame.topMargin + y;
        const std::int32_t column = frame.leftMargin + x;
        const int channel = ChannelAt(row, column);
        // Red or blue may keep 65535 just when neither site of the row has a gain. Green always
        // stops at 65534, so placing samples can't make all three channels 65535 by itself.
        const bool isPlainRow = gains[SiteAt(row, 0)].IsNeutral() && gains[SiteAt(row, 1)].IsNeutral();
        // The count rounds up: from x = 0 to endX = 5 it is 3 samples (0, 2, 4), and the second
        // run from x = 1 has 2 (1, 3). The target step is doubled because the source skips every
        // second column.
        const SampleRun run{&processor.GetRawPlane()[frame.RowStart(row) + column], (endX - x + 1) / 2,
                            target.Pixel(m_Step * x + offset.x, m_Step * y + offset.y) + channel,
                            2 * m_Step * target.pixelStep};
        return PlaceRun(run, gains[SiteAt(row, column)],
                        isPlainRow && channel != kGreenChannel ? 65535 : kHighestPlaced,
                        averageGreens && channel == kGreenChannel);
    };
    // Bands add to this from several threads, once each, after counting in a local variable.
    std::atomic<std::int32_t> moved = 0;
    const auto placeBand = [&](std::int32_t firstY, std::int32_t endY) {
        std::int32_t movedInBand = 0;
        for (std::int32_t x = window.m_left; x < window.m_right; x += tileWidth) {
            const std::int32_t endX = std::min(x + tileWidth, window.m_right);
            for (std::int32_t y = firstY; y < endY; ++y) {
                movedInBand += placeRun(y, x, endX);
                // The neighbouring colour of the same row; a tile one column wide has none.
                if (x + 1 < endX) movedInBand += placeRun(y, x + 1, endX);
            }
        }
        moved += movedInBand;
    };
    const bool placed =
        ParallelFor(window.m_top, window.m_bottom, bandRows, placeBand, [&](std::int32_t done) {
            if (progress) progress->SetFraction(static_cast<double>(done) / window.Height());
            return !progress || !progress->CheckCancel();
        });
    // The counts are updated after a cancel too, with what was placed until then.
    m_MovementCount = std::max(m_MovementCount, moved.load());
    m_movedSites += moved;
    return placed;
}

// The order matters: dark areas are cleaned first, then bad columns are repaired, and FillFrame
// comes last and works on the repaired picture.
void CMultiShotImage::FinishSeries(const CRawProcessor& processor, bool marksInFirstRow) {
    if (ShallMatchAndClean()) {
        // Any red site of the sensor tells where the blocks of pixels begin that one site measures.
        const std::int32_t column = 100 - processor.GetFrame().leftMargin;
        const std::int32_t row = 100 - processor.GetFrame().topMargin;
        std::int32_t firstColumn = INT32_MAX;
        std::int32_t firstRow = INT32_MAX;
        // Which shot lands nearest to the upper left corner depends on the rotation, so the
        // minimum over the shots is taken in rotated coordinates.
        for (std::int32_t shot = 0; shot < GetShotCount(); ++shot) {
            firstColumn = std::min(firstColumn, TargetColumn(shot, processor.GetRotation(), column, row));
            firstRow = std::min(firstRow, TargetRow(shot, processor.GetRotation(), column, row));
        }
        const std::int32_t block = 2 * m_Step;
        // The mask is a remainder that also works for negative positions, but it needs a block
        // that is a power of two. With a step of 2 the block is 4, and a first column of 198 gives
        // 198 & 3 = 2.
        CleanDarkAreas(m_target, gCameraPreferences->m_nDarkLevel, block, firstRow & (block - 1),
                       firstColumn & (block - 1));
    }
    if (gCameraPreferences && ShallInterpolateDefects()) {
        RepairBadColumns(processor, marksInFirstRow,
                         gCameraPreferences->m_nDefectInterpolation == DefectInterpolation::kAverage);
    }
    FillFrame(m_target, m_Step);
}

// A column is bad when it is marked in the first row of the frame, or else in the last 15 of the active area.
void CMultiShotImage::RepairBadColumns(const CRawProcessor& processor, bool marksInFirstRow, bool average) {
    const RawFrame& frame = processor.GetFrame();
    const CDefectMap& defects = processor.GetDefectMap();
    // In the unrotated view a sensor column is upright whatever the rotation, so the repair can
    // work on target columns.
    const RgbImage target = m_target.Unrotated(processor.GetRotation());
    const std::int32_t markedRow = marksInFirstRow ? 0 : frame.EndRow() - 1;
    defects.ForEachInRow(markedRow, frame.leftMargin, frame.EndColumn(), [&](std::int32_t column) {
        std::int32_t topRow = markedRow;
        // Climbs to the top of the unbroken run of marks; the repair starts there.
        while (defects.IsMarked(topRow - 1, column)) {
            --topRow;
        }
        // Leaves out this column, not the remaining ones. With the last active row at 2999, marks
        // up to row 2985 make 15 and are enough; up to 2986 they make 14.
        if (!marksInFirstRow && markedRow - topRow + 1 < 15) return;
        // The sensor moves between shots, so one of its columns covers a range of target columns.
        const CXRect footprint = GetSiteFootprint(m_offsets, m_Step, column - frame.leftMargin, 0);
        RepairColumns(target, footprint.m_left, footprint.m_right, m_Step * (topRow - frame.topMargin),
                      column % 2 == 0 ? kBlueChannel : kRedChannel, average);
    });
}

// Uses the same offsets and rotation as PlaceRows, but brings back the samples as they stand in
// the target: level matching, averaged greens and clean-up are not undone. Without a target or for
// a shot outside the series it returns 0 and leaves the plane alone.
std::int32_t CMultiShotImage::ExtractShot(CRawProcessor& processor, std::int32_t shot) const {
    if (m_target.IsEmpty() || shot < 0 || shot >= GetShotCount()) return 0;
    const RawFrame& frame = processor.GetFrame();
    const RgbImage target = m_target.Unrotated(processor.GetRotation());
    ParallelFor(frame.topMargin, frame.EndRow(), 100, [&](std::int32_t firstRow, std::int32_t endRow) {
        for (std::int32_t row = firstRow; row < endRow; ++row) {
            std::uint16_t* samples = processor.GetPlaneRow(RawPlane::kRaw, row);
            const std::int32_t y = m_Step * (row - frame.topMargin) + m_offsets[shot].y;
            for (std::int32_t column = frame.leftMargin; column < frame.EndColumn(); ++column) {
                const std::int32_t x = m_Step * (column - frame.leftMargin) + m_offsets[shot].x;
                // Positions that the shot's offset moves out of the target become 0, so no old
                // sample stays in the active area.
                samples[column] = target.Holds(x, y) ? target.Pixel(x, y)[ChannelAt(row, column)] : 0;
            }
        }
    });
    return frame.ActiveHeight();
}
