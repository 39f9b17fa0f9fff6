// The capture's side of what corrects the images of bank backs and of the edition back while they arrive. The
// shot driver makes one for each capture.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "engine/camera/protocol/back_codes.h"
#include "engine/rawprocessing/raw_processor.h"

class CCamera;
class CCameraBackProtocol;
class CFileSpec;
class CY58RawCorrector;

// What the header of a bank back's image says.
struct ShotRecord {
    static constexpr std::uint8_t kUnknown = 255;

    // As the back sent it.
    std::vector<std::uint8_t> header;
    // Of the whole sensor, whose width is the layout's stride.
    std::int32_t rawHeight = 0;
    DarkFrameLayout layout;
    std::uint32_t errorBits = 0;
    // In milliseconds.
    std::uint32_t exposureTime = 0;
    std::uint8_t apertureValue = kUnknown;
    std::uint8_t shutterValue = kUnknown;
    double rotation = 0;
    HardwarePreviewHeader preview;
    // Where the preview's pixels begin in the header.
    std::size_t previewOffset = 0;

    // No more than a back sends for one image.
    std::size_t GetSampleCount(std::size_t imageBytes) const;
};

// False when the header is none.
bool UnpackShotRecord(ShotRecord& record);
// Selects the image of that shot of the series and reads its header.
BackResult ReadShotRecord(CCameraBackProtocol& back, std::int32_t idIndex, ShotRecord& record);
void WriteShotRecordText(const ShotRecord& record, const CFileSpec& file);

class CBackImageCorrector {
public:
    enum class Use { kImage, kBlackFrame, kPositionFrame };

    CBackImageCorrector();
    ~CBackImageCorrector();

    // For all images that follow; not owned.
    void SetBlackShot(std::span<const std::uint16_t> blackShot) { m_blackShot = blackShot; }
    // Prepares for the next image, which goes into the raw plane. The record is null for the edition back.
    // False when the image cannot be corrected.
    bool Begin(CCamera& camera, const ShotRecord* record, Use use, std::int32_t index);
    // Offset 0 starts the image anew.
    void ProcessChunk(std::span<std::uint8_t> bytes, std::size_t offset);
    bool IsComplete() const;
    ChannelLevels GetChannelMeans() const;
    // For a position frame after the first.
    bool MatchesFrameBefore() const;
    // True when the correction has used up the calibration in the raw processor's planes.
    bool HasChangedCalibration() const;
    void SaveBlackShot(const CFileSpec& file) const;

private:
    void PlaceEditionSamples(std::span<const std::uint8_t> bytes, std::size_t offset);

    CRawProcessor* m_processor = nullptr;
    // Null for the edition back.
    std::unique_ptr<CY58RawCorrector> m_corrector;
    std::span<const std::uint16_t> m_blackShot;
    Use m_use = Use::kImage;
    bool m_isBandComplete = false;
    // In an earlier shot of the series.
    bool m_hasChangedCalibration = false;
    std::vector<std::uint16_t> m_oldModePreview;
};
