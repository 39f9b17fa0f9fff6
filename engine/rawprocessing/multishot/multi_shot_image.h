#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include "engine/foundation/geometry/xrect.h"
#include "engine/rawprocessing/multishot/shot_histograms.h"
#include "engine/rawprocessing/multishot/shot_offsets.h"
#include "engine/rawprocessing/raw_frame.h"
#include "engine/rawprocessing/rgb_image.h"

class CLabConverter;
class CProgress;
class CRawColorCorrection;
class CRawProcessor;
class CTaskQueues;

// Assembles the 4 or 16 shots of a back that moves its sensor into one RGB image in which every channel was
// measured, and renders that image. Whoever takes or develops a series makes one for it; the target is not
// owned.
class CMultiShotImage {
public:
    // The option concerns the light rendering of 16 shots that are not smoothed.
    CMultiShotImage(MultiShotKind kind, bool strongSharpening);
    ~CMultiShotImage();

    // The size is that of the rotated image; the stride is in samples. A buffer that is too small for it
    // leaves no target.
    void SetTarget(std::span<std::uint16_t> target, std::int32_t stride, std::int32_t width,
                   std::int32_t height);
    // Replaces the path of the sensor, for a back that is mounted upside down. Call it after SetTarget.
    void SetShotOffsets(std::span<const ShotOffset> offsets);
    std::span<const ShotOffset> GetShotOffsets() const { return m_offsets; }

    // Places the processor's raw plane as the next shot, as bright as the first one: by the channel means in
    // referenceLevels, which may be null, or with matchLevels by histograms. The last shot also cleans the
    // image up. False without a target, after the last shot, and on cancel.
    bool AddShot(const CRawProcessor& processor, const ChannelLevels* referenceLevels, CProgress* progress,
                 bool matchLevels);
    // The reverse: fills the active area of the raw plane. Returns the number of rows.
    std::int32_t ExtractShot(CRawProcessor& processor, std::int32_t shot) const;
    std::int32_t GetCurrentShot() const { return m_CurrentShot; }
    std::int32_t GetShotCount() const { return static_cast<std::int32_t>(m_offsets.size()); }
    // The most green sites that differed from an earlier shot's in any one shot.
    std::int32_t GetMovementCount() const { return m_MovementCount; }
    // Their number over all shots: what CRawProcessor::SetMovedPixels wants.
    std::uint32_t GetMovedSites() const { return m_movedSites; }

    // Where a position of the active area lands in the target.
    std::int32_t TargetColumn(std::int32_t shot, std::int32_t rotation, std::int32_t column,
                              std::int32_t row) const;
    std::int32_t TargetRow(std::int32_t shot, std::int32_t rotation, std::int32_t column,
                           std::int32_t row) const;

    // The whole target until it is set.
    void SetRenderRect(const CXRect& rectangle) { m_RenderRect = rectangle; }
    // Null gains keep the present ones. The colour correction is not owned and may be null. False without a
    // target.
    bool PrepareRendering(const ChannelGains* gains, const CRawColorCorrection* colorCorrection);
    // White-balances and sharpens the render rectangle into rows of its width, still in the sensor's colours.
    // The output may be the target when the rectangle is all of it. False on cancel.
    bool Render(bool full, std::span<std::uint16_t> output, CTaskQueues* progress);

private:
    CXRect GetSourceWindow(const RawFrame& frame, const RgbImage& target, std::int32_t shot) const;
    SiteGains MatchLevels(const CRawProcessor& processor, const ChannelLevels* referenceLevels,
                          bool matchLevels);
    bool PlaceRows(const CRawProcessor& processor, const SiteGains& gains, CProgress* progress);
    void FinishSeries(const CRawProcessor& processor, bool marksInFirstRow);
    void RepairBadColumns(const CRawProcessor& processor, bool marksInFirstRow, bool average);
    bool RenderFully(const CXRect& area, const RgbImage& image, CTaskQueues* progress) const;
    bool RenderLightly(const RgbImage& image, CTaskQueues* progress) const;

    MultiShotKind m_Kind;
    // Target pixels for each sensor pixel.
    std::int32_t m_Step;
    bool m_strongSharpening;
    std::span<const ShotOffset> m_offsets;
    std::array<ShotOffset, 16> m_customOffsets;
    RgbImage m_target;
    CXRect m_RenderRect{0, 0, 32767, 32767};

    std::int32_t m_CurrentShot = 0;
    ChannelLevels m_ReferenceLevels{};
    std::unique_ptr<CShotHistograms> m_pHistograms;
    std::int32_t m_MovementCount = 0;
    std::uint32_t m_movedSites = 0;

    ChannelGains m_Gains{1.0, 1.0, 1.0};
    const CRawColorCorrection* m_pColorCorrection = nullptr;
    std::unique_ptr<CLabConverter> m_pLabConversion;
};
