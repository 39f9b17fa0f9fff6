// Which holder is inserted: its code, and the frame that the code stands for.

#include <algorithm>

#include "engine/devices/scanner/scanner_codes.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/foundation/threads/progress.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/imagemodel/frames/holder_code.h"
#include "engine/imagemodel/image_description.h"

namespace {

// The feeder's own carrier, which shows where there is no holder in it.
constexpr std::int32_t kEmptyPlaceCode = 30486;

}  // namespace

void CScannerSCSI::SendFrameIdWindow(std::int32_t take) {
    // The last scan may have left an exposure in which every aperture is burnt out.
    SendLineWindow(take, m_light.integrationTime);
    SetScannerMode(kModeFrameID);
    m_link.WaitUntilIdle();
}

std::int32_t CScannerSCSI::DecodeHolderLine(std::int32_t take) {
    const std::int64_t lightLevel = std::int64_t{ReadIntegrationTime(false)} * m_light.centreMeans[1] /
                                    std::max(m_light.integrationTime, 1);
    const Samples line = ReadFullLine(take).subspan(3 * GetSensor().GetEdgeMargin(take));
    return DetectHolderCode(static_cast<std::uint32_t>(std::min<std::int64_t>(lightLevel, 0xFFFF)),
                            line.data(), m_opticResolution / take, GetScanWidthAt(m_opticResolution));
}

ScanStatus CScannerSCSI::ReadHolderCode(std::int32_t& code, bool moveFeeder, CProgress* progress) {
    code = -1;
    if (!HasModePages()) return ScanStatus::kOK;
    const Operation operation(m_link, progress);
    if (moveFeeder && MoveFeederToCurrentSlot() != FeederResult::kOK) return ScanStatus::kCancelled;
    if (!m_link.GetProgress().IsActive()) m_link.GetProgress().Start(1000, "P");
    MeasureLight();
    ShowProgressTitle(kTextHolderCode);
    if (m_link.IsStopped() || m_link.HasFailed()) return ReportStop();

    SendFrameIdWindow(m_light.take);
    const std::int32_t position = RequirePosition();
    ReadIntegrationTime(true);
    // A holder that was not pushed in all the way has its code a little further on.
    for (std::int32_t attempt = 0; attempt < 3 && code <= 0 && !m_link.IsStopped(); ++attempt) {
        if (attempt > 0) MovePositionMotor(position + 2500 * attempt);
        code = DecodeHolderLine(m_light.take);
    }
    m_holderCode = code;
    return ReportStop();
}

ScanStatus CScannerSCSI::DetectFrame(FrameId& frameId, bool findVariant, CProgress* progress) {
    const Operation operation(m_link, progress);
    frameId = Describe().GetFrame();
    const bool isOnFlatbed = GetFrameManager().GetCategory(frameId) == kCategoryFlatbed;
    if (!HasModePages() || m_model == kScannerT20 || isOnFlatbed) return ScanStatus::kOK;
    if (IsReflectiveHolder()) SetFrame(frameId, Describe().GetFrameVariant());

    frameId = kFrameNotRecognised;
    std::int32_t code = 0;
    const auto isEmptyPlace = [&] {
        return code == kEmptyPlaceCode && GetHolderType() != kHolderStripFeeder;
    };
    ScanStatus status = ReadHolderCode(code, true, progress);
    if (status == ScanStatus::kOK && isEmptyPlace()) {
        ShowCatalogueText(kMessScanner, kTextEmptyPlace);
        frameId = kFrameEmptyPlace;
        status = ReadHolderCode(code, true, progress);
    }
    if (status != ScanStatus::kOK || isEmptyPlace()) return status;
    if (code < 0 && frameId != kFrameEmptyPlace) frameId = kFrameNoCodeRead;
    if (code <= 0) return ScanStatus::kOK;

    frameId = GetFrameManager().FindFrameForCode(code, 0);
    if (frameId < 0) frameId = GetFrameManager().FindFrameForCode(code, 1);
    return findVariant ? ChooseVariant(frameId) : ScanStatus::kOK;
}

// A holder with several apertures of which only one is in use counts as that aperture's frame.
ScanStatus CScannerSCSI::ChooseVariant(FrameId& frameId) {
    const bool isMixed = frameId == kFrameMixed24x36 || frameId == kFrameMixed60x60;
    if (!isMixed && frameId != kFrame36x24x5 && frameId != kFrame60x60x2) return ScanStatus::kOK;
    std::vector<std::int32_t> used;
    for (std::int32_t variant = 1; variant <= GetFrameManager().CountFrameVariants(frameId, false);
         ++variant) {
        std::int32_t filmType = 0;
        if (FindFramePosition(frameId, variant, filmType)) used.push_back(variant);
        // An aperture that could not be looked at isn't an empty one.
        if (m_link.IsStopped() || m_link.HasFailed()) return ReportStop();
    }
    if (used.size() == 1 && (isMixed || used[0] == 1))
        frameId = GetFrameManager().ResolveFrameId(frameId, used[0]);
    return ScanStatus::kOK;
}
