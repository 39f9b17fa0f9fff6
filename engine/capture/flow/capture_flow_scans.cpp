// The film scanner's previews, and its scans into raw capture files.

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/capture/browser/thumbnail_handler.h"
#include "engine/capture/devices/device_manager.h"
#include "engine/capture/flow/frame_scan.h"
#include "engine/capture/flow/scan_batch.h"
#include "engine/capture/flow/stored_image.h"
#include "engine/colour/color_manager.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/texts/message_factory.h"
#include "engine/foundation/threads/progress.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/imagemodel/preferences/preferences.h"
#include "engine/pipeline/image/image_data.h"

namespace {

// Of the crop as 16-bit RGB.
double GetScanBytes(const CImageDescription& description) {
    // 254 is 2.54 cm per inch times 100 for the zoom in percent. 2540 dpi at zoom 100 gives 1000
    // pixels per centimetre, so a crop of 2.4 by 3.6 cm takes 2400 * 3600 * 6 = 51,840,000 bytes.
    const double pixelsPerCentimetre = description.GetResolution() * description.GetZoom() / 254.0;
    return 6 * description.GetCropWidth() * pixelsPerCentimetre * description.GetCropHeight() *
           pixelsPerCentimetre;
}

bool CanRecognizeFrames(const CScannerSCSI& scanner, const CImageDescription& description) {
    // An unknown frame doesn't rule recognition out; only one of the flatbed category does.
    const FrameFormat* frame = GetFrameManager().FindFrame(description.GetFrame());
    return scanner.IsConnected() && scanner.GetProtocolClass() == kModePageProtocol &&
           scanner.GetModel() != kScannerT20 && (!frame || frame->category != kCategoryFlatbed);
}

// Detection can succeed and still deliver one of these special ids instead of a frame. They become
// a status here, so that none of them gets into the description.
ScanStatus GetStatusOfFrame(FrameId frameId) {
    switch (frameId) {
        case kFrameNoCodeRead:
            return ScanStatus::kUnknownHolder;
        case kFrameNotRecognised:
            return ScanStatus::kFrameNotRecognized;
        case kFrameEmptyPlace:
            return ScanStatus::kInvalidFrame;
        default:
            return ScanStatus::kOK;
    }
}

}  // namespace

// Null both without a scanner and with one of another class, so callers have to check.
CScannerSCSI* CCaptureFlow::GetFilmScanner() const {
    return dynamic_cast<CScannerSCSI*>(m_imageData.GetScanner(kSourceScanner));
}

std::string CCaptureFlow::GetNameOfConnectedScanner(const CScannerSCSI& scanner) const {
    const CDevice* device = m_pDeviceManager ? m_pDeviceManager->GetSelectedDevice() : nullptr;
    return device ? scanner.GetDeviceProfileName(device->GetModelName(), device->GetName().c_str())
                  : std::string();
}

void CCaptureFlow::SelectScannerProfile(CScannerSCSI& scanner) const {
    const CDevice* device = m_pDeviceManager ? m_pDeviceManager->GetSelectedDevice() : nullptr;
    if (device) scanner.SetDeviceProfile(GetNameOfConnectedScanner(scanner), true);
}

// Model and serial number must both agree, so a scan from another unit of the same model doesn't
// count.
bool CCaptureFlow::IsOfConnectedScanner(const CSourceInfo& source) const {
    const CScannerSCSI* scanner = GetFilmScanner();
    const CDevice* device = m_pDeviceManager ? m_pDeviceManager->GetSelectedDevice() : nullptr;
    return scanner && device && !device->IsCamera() && !device->IsVirtual() &&
           source.GetSourceKind() == RawSourceKind::kFilmScan &&
           source.GetDeviceModel() == scanner->GetModel() &&
           source.GetSerialNumber() == scanner->GetSerialText();
}

// Reads the holder's code, where that is possible and wanted, and gives the description its frame.
ScanStatus CCaptureFlow::RecognizeFrame(CScannerSCSI& scanner, ScannerMode modeAfterwards) {
    CImageDescription& description = *m_imageData.GetDescription();
    if (!m_preferences.GetAutoFrame() || !CanRecognizeFrames(scanner, description)) return ScanStatus::kOK;
    FrameId frameId = description.GetFrame();
    ScanStatus status = scanner.DetectFrame(frameId, true, m_imageData.GetProgress());
    if (status == ScanStatus::kOK) status = GetStatusOfFrame(frameId);
    if (status == ScanStatus::kOK) {
        if (frameId != description.GetFrame()) description.SetFrame(frameId, -1);
        // The user has been told of a scanner that is lost here.
        if (scanner.SetScannerMode(modeAfterwards)) return ScanStatus::kOK;
        status = ScanStatus::kCancelled;
    }
    m_imageData.GetProgress()->End();
    scanner.SetScannerMode(kModeHome);
    return status;
}

// No holder has the code of a custom frame. So one that the user has chosen stays until there is another
// holder.
void CCaptureFlow::KeepCustomFrame(FrameId chosen) {
    CImageDescription& description = *m_imageData.GetDescription();
    const FrameId recognized = description.GetFrame();
    const FrameFormat* frame = GetFrameManager().FindFrame(chosen);
    const bool fits =
        frame && frame->IsCustom() && frame->reflective == GetFrameManager().IsReflective(recognized);
    const bool keeps = fits && (chosen != m_customFrame || recognized == m_frameOfHolder);
    m_customFrame = keeps ? chosen : kNoFrame;
    m_frameOfHolder = recognized;
    if (keeps) description.SetFrame(chosen, -1);
}

// The slides of a feeder have no codes, but the scanner knows which feeder it is.
std::int32_t CCaptureFlow::DescribeHolder(const CScannerSCSI& scanner, std::int32_t code) const {
    constexpr std::int32_t firstFeeder = -100;
    if (!CanRecognizeFrames(scanner, *m_imageData.GetDescription())) return 0;
    return scanner.GetHolderType() == kHolderNone ? std::max(code, 0) : firstFeeder - scanner.GetHolderType();
}

// An empty result means that reading failed, which is different from 0, where the holder can't be
// known, and from -1, where there is none.
std::optional<std::int32_t> CCaptureFlow::ReadHolder() {
    // No frame was added with it.
    constexpr std::int32_t noHolder = -1;
    CScannerSCSI* scanner = GetFilmScanner();
    if (!scanner) return 0;
    if (const std::int32_t feeder = DescribeHolder(*scanner, 0); feeder != 0) return feeder;
    // The 1 is only a probe. Feeders have been dealt with above, so 0 comes back just when this
    // scanner can't recognize frames.
    if (DescribeHolder(*scanner, 1) == 0) return 0;
    std::int32_t code = 0;
    const ScanStatus status = scanner->ReadHolderCode(code, false, m_imageData.GetProgress());
    // Sent home after a failed reading as well.
    scanner->SetScannerMode(kModeHome);
    m_imageData.GetProgress()->End();
    if (status != ScanStatus::kOK) return std::nullopt;
    return code > 0 ? code : noHolder;
}

// With a holder that is unknown, at the preview or now, the answer is no. A reading that fails is
// tried once more after the connection is restored, and a second failure counts as another holder.
bool CCaptureFlow::HasOtherHolderThanPreview() {
    if (m_holderOfPreview == 0) return false;
    std::optional<std::int32_t> holder = ReadHolder();
    // A scan that follows tells why a scanner that has gone doesn't scan.
    if (!holder && !GetFilmScanner()->EnsureConnected()) return false;
    if (!holder) holder = ReadHolder();
    return !holder || (*holder != 0 && *holder != m_holderOfPreview);
}

// Model and name together identify the scanner, with a line break between them. The text is empty
// for a camera or when no device is selected.
std::string CCaptureFlow::FindScanner() {
    if (!m_pDeviceManager) return {};
    m_pDeviceManager->RefreshSelectedScanner();
    const CDevice* device = m_pDeviceManager->GetSelectedDevice();
    return device && !device->IsCamera() ? device->GetModelName() + "\n" + device->GetName() : std::string();
}

// An empty text on either side means unknown and doesn't count as a change.
bool CCaptureFlow::HasOtherScannerThanPreview() {
    const std::string scanner = FindScanner();
    return !m_scannerOfPreview.empty() && !scanner.empty() && scanner != m_scannerOfPreview;
}

// After this, both comparisons with the preview answer no until the next preview.
void CCaptureFlow::ForgetFilmOfPreview() {
    m_holderOfPreview = 0;
    m_scannerOfPreview.clear();
}

ScanStatus CCaptureFlow::ScanPreview(const RowsDrawn& rowsDrawn, const ScanEventSink& onEvent) {
    // Another scanner may have taken the cable, which nothing tells.
    m_scannerOfPreview = FindScanner();
    ++m_numberOfPreview;
    m_nDisplayState = DisplayState::kScan;
    m_imageData.SelectImageSource(kSourceScanner);
    ScanStatus status = m_imageData.GetActiveSource() ? ScanStatus::kOK : ScanStatus::kNotConnected;
    if (CScannerSCSI* scanner = GetFilmScanner()) {
        SelectScannerProfile(*scanner);
        CImageDescription& description = *m_imageData.GetDescription();
        // Kept from before the recognition, which may replace it; KeepCustomFrame and the event
        // below need the former one.
        const FrameId frame = description.GetFrame();
        // A scanner that answers again right after would scan the former frame.
        const bool isThere = scanner->GetNoFeederMoves() || scanner->EnsureConnected();
        // The next feeder may have fewer places.
        const std::int32_t places = scanner->GetHolderSlotCount();
        // Position 40 in a feeder with 36 places goes back to 1. A count of 0 leaves the position
        // alone.
        if (places > 0 && description.GetFeederPosition() > places) description.SetFeederPosition(1);
        status = isThere ? RecognizeFrame(*scanner, kModeFrameID) : scanner->GetConnectionFailure();
        if (status == ScanStatus::kOK && m_preferences.GetAutoFrame()) KeepCustomFrame(frame);
        // A frame that was chosen by hand is also one of this film.
        m_holderOfPreview = m_preferences.GetAutoFrame() ? DescribeHolder(*scanner, scanner->GetHolderCode())
                            : status == ScanStatus::kOK  ? ReadHolder().value_or(0)
                                                         : 0;
        m_placeOfPreview = description.GetFeederPosition();
        const InsertedHolder holder = scanner->GetHolderType();
        // Stores the new type and compares the former one in a single step. A change of holder is
        // reported even if the frame has stayed the same.
        const bool hasOtherHolder = std::exchange(m_holderTypeOfPreview, holder) != holder;
        if (onEvent && (hasOtherHolder || frame != description.GetFrame())) {
            onEvent(ScanEvent::kFrameChanged, description.GetFrame());
        }
    }
    if (status == ScanStatus::kOK) {
        const CScanSpec spec = m_imageData.MakePreviewScanSpec();
        status = m_imageData.ScanPreview(GetPreviewView(spec.GetWidth(), spec.GetHeight()), rowsDrawn);
        // Set only by a preview that ran to its end. If no scan was started, the former value
        // stays.
        m_bScanImage = status == ScanStatus::kFinished;
    }
    // Relies on the order of ScanStatus: values after kCancelled are shown, and the value itself
    // selects the text. A new status has to fit both.
    if (status > ScanStatus::kCancelled)
        gMessageFactory->ShowMessage(kMessScannerErrors, static_cast<std::int32_t>(status));
    return status;
}

// Starts from the scanner's own resolution and lowers it step by step: by the percentage of the
// preferences, by the largest size in megabytes, and by the longest side. Each step works on the
// result of the one before. The resize level is changed only for these calculations and put back
// at the end.
void CCaptureFlow::SetupScanResolution(bool keepCrop) {
    CScanner* scanner = m_imageData.GetScanner(kSourceScanner);
    if (!scanner) return;
    CImageDescription& description = *m_imageData.GetDescription();
    const auto setResolution = [&description](long resolution) {
        // The field has 16 bits, and without the limit 70000 would wrap round to 4464. The lower
        // limit keeps the resolution from becoming 0.
        description.SetResolution(static_cast<std::uint16_t>(std::clamp(resolution, 1L, 65535L)));
    };
    const ResizeLevel resizeLevel = description.GetResizeLevel();
    description.SetResizeLevel(kResizeQuality);
    description.SetZoom(100);
    // A resolution of 4000 at 50 percent gives 2000.
    setResolution(std::lround(scanner->GetTakeResolution(0, &description)) * m_preferences.GetQvxDPIResize() /
                  100);
    if (!keepCrop) description.SetCrop(0, 0, scanner->GetMaxWidth(), scanner->GetMaxHeight());

    const double megabytes = std::floor(GetScanBytes(description) / (1 << 20));
    const std::int32_t limit = m_preferences.GetQvxMaxSize();
    // The size grows with the square of the resolution, hence the root: 400 MB with a limit of 100
    // turn 4000 dpi into 4000 / 2 = 2000. A limit of 0 switches this off.
    if (limit > 0 && megabytes > limit)
        setResolution(std::lround(description.GetResolution() / std::sqrt(megabytes / limit)));
    // A side grows in proportion to the resolution, so no root is needed here. The 64-bit product
    // can't overflow, and the division rounds down, so that the side doesn't end above the limit.
    if (const std::int32_t side = m_imageData.GetLongerOutputSide(); side > CImageData::kLongestOutputSide)
        setResolution(std::int64_t{description.GetResolution()} * CImageData::kLongestOutputSide / side);
    description.SetResizeLevel(resizeLevel);
}

// The frames and places of an earlier batch are cleared even when there is no scanner. The display
// state changes only once a source is there.
ScanStatus CCaptureFlow::ScanToRawFiles(std::string& errors, const ScanEventSink& onEvent) {
    if (m_pDeviceManager) m_pDeviceManager->RefreshSelectedScanner();
    m_imageData.SelectImageSource(kSourceScanner);
    m_FrameSpec.Clear();
    m_placeAfterSlides = m_placeAtExit = 0;
    if (!m_imageData.GetActiveSource()) return ScanStatus::kNotConnected;
    m_nDisplayState = DisplayState::kScan;
    return ScanBatch(*this, onEvent).Run(errors);
}

ScanStatus CCaptureFlow::ScanFrameToRawFile(const std::string& settingName) {
    m_imageData.SelectImageSource(kSourceScanner);
    CScanner* scanner = m_imageData.GetActiveSource();
    if (!scanner) return ScanStatus::kNotConnected;
    CImageDescription& description = *m_imageData.GetDescription();
    // The estimate of the size below is made from the crop, so there must be one.
    if (!description.HasCrop()) m_imageData.ResetCropToFullImage();
    const auto bytes = static_cast<std::int64_t>(GetScanBytes(description));
    if (!HasRoomFor(bytes)) return ScanStatus::kDiskFull;
    // The scan overwrites the large copy, into which the reader may still be writing.
    StopFullImageReader();
    const CFileSpec target = m_pThumbnailHandler->GetNewImageFileSpec();
    if (target.GetName().empty()) return ScanStatus::kImageNotOpened;

    // Raw mode and resize level are changed for this scan only. An exception becomes a status
    // below, so that control still reaches the lines that put them back.
    const bool rawMode = m_imageData.IsRawMode();
    const ResizeLevel resizeLevel = description.GetResizeLevel();
    m_imageData.SetRawMode(true);
    if (scanner->GetVariantFlag()) description.SetResizeLevel(kResizeTrueResolution);
    // Declared outside the try block, because the finished scan is still needed afterwards. If its
    // constructor throws, it stays empty, so it may be used only after a whole scan.
    std::optional<FrameScan> scan;
    ScanStatus status;
    try {
        status = scan.emplace(*this, *scanner, target).Run(settingName);
    } catch (const std::exception& failure) {
        DebugLog(kDebugLogAlways, "A scan was not written: %s", failure.what());
        status =
            gStreamFactory->IsDiskFullError(failure) ? ScanStatus::kDiskFull : ScanStatus::kImageNotOpened;
    }
    m_imageData.SetRawMode(rawMode);
    description.SetResizeLevel(resizeLevel);
    // The crop goes after a failed scan too, so the next frame starts without it.
    description.RemoveCrop();

    if (IsWholeScan(status)) {
        m_pThumbnailHandler->KeepName(scan->GetFileSpec());
        scan->MakeCurrentImage();
    } else {
        // The scan has written over the large copy of the image that was shown.
        if (!m_bScanImage) ClearCurrentImage();
    }
    return status;
}
