/*
 * Scans one frame into a new raw capture file and derives its thumbnail, large copy and previews
 * from the same stream of lines. Run builds the file: WriteFile stores the settings and source
 * info, BuildChain links the handlers that take the scanned lines, and CompleteFile adds the small
 * pictures and saves. The buffers that the chain fills stay in the object, since MakeCurrentImage
 * shows them afterwards, so it has to follow a whole scan by Run. The large copy belongs to the
 * flow and is overwritten even when the scan fails later.
 */
#include "engine/capture/flow/frame_scan.h"

#include <algorithm>

#include "engine/capture/browser/thumbnail_handler.h"
#include "engine/capture/flow/large_copy.h"
#include "engine/capture/flow/shown_picture.h"
#include "engine/capture/flow/stored_image.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/streams/stream_direct_memory.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/texts/message_factory.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/preferences/preferences.h"
#include "engine/pipeline/image/image_data.h"
#include "engine/pipeline/lines/output_line_handlers.h"
#include "engine/pipeline/lines/stage_line_handlers.h"
#include "engine/pipeline/view/preview_line_handler.h"

namespace {

constexpr std::int32_t kScanningText = 20;

std::unique_ptr<CStream> MakeStream(std::span<std::uint16_t> samples) {
    return std::make_unique<CStreamDirectMemory>(samples.data(),
                                                 static_cast<std::uint32_t>(samples.size_bytes()));
}

}  // namespace

CCaptureFlow::FrameScan::FrameScan(CCaptureFlow& flow, CScanner& scanner, const CFileSpec& target)
    : m_flow(flow),
      m_imageData(flow.m_imageData),
      m_scanner(scanner),
      m_file(target),
      m_width(m_imageData.GetDescription()->GetOutputWidth()),
      m_height(m_imageData.GetDescription()->GetOutputHeight()),
      m_thumbnail(kThumbnailBytes) {}

ScanStatus CCaptureFlow::FrameScan::Run(const std::string& settingName) {
    // The scan goes into a new file first. A scan that is not whole returns before KeepNewFile is
    // reached.
    m_file.UseNewFile(gStreamFactory->MakeNewFile(m_file.GetFileSpec()));
    const ScanStatus status = WriteFile(settingName);
    if (!IsWholeScan(status)) return status;
    // Another program may have used the name since the scan began.
    if (gStreamFactory->FileExists(m_file.GetFileSpec()))
        m_file.SetFileSpec(m_flow.m_pThumbnailHandler->GetNewImageFileSpec());
    m_file.KeepNewFile();
    return status;
}

ScanStatus CCaptureFlow::FrameScan::WriteFile(const std::string& settingName) {
    // Destroyed when this method returns, thus before Run settles the name and keeps the file.
    const CRawImageFile::CTempOpen open(m_file, CRawImageFile::kReadWrite);
    m_flow.AddCaptureSetting(m_file, settingName, false);
    if (m_file.WriteSourceInfo(MakeSourceInfo()) != RawFileStatus::kOK) return ScanStatus::kImageNotOpened;
    m_file.SetImageSize(m_width, m_height);
    // The chain writes its pixels straight to this stream. Null ends the work before a line is
    // scanned.
    CStream* pixels = m_file.PrepareImageData();
    if (!pixels) return ScanStatus::kImageNotOpened;

    const std::string title =
        gMessageFactory->GetMessage(kMessScannerProgress, kScanningText) + (" " + m_file.GetBaseName());
    // A whole scan may have another status than kOK. That status is passed on, unless the file
    // can't be completed.
    const ScanStatus status = m_imageData.ScanToHandler(BuildChain(*pixels), title.c_str());
    if (!IsWholeScan(status)) {
        m_file.DiscardChanges();
        return status;
    }
    return CompleteFile() ? status : ScanStatus::kImageNotOpened;
}

CSourceInfo CCaptureFlow::FrameScan::MakeSourceInfo() const {
    CSourceInfo info;
    info.SetSourceKind(RawSourceKind::kFilmScan);
    info.SetDeviceModel(m_scanner.GetModel());
    info.SetDateTime(m_flow.GetCurrentDateTime());
    info.SetScanValueA(m_imageData.GetDescription()->GetFrame());
    info.SetScanValueB(m_imageData.GetDescription()->GetResolution());
    info.SetNoiseLevel(m_scanner.GetNoiseLevel());
    info.SetSoftware(m_flow.GetSoftwareName());
    // Only this kind of scanner gives a serial number; for others the field is left as it was
    // constructed.
    if (const auto* device = dynamic_cast<const CScannerSCSI*>(&m_scanner))
        info.SetSerialNumber(device->GetSerialText());
    return info;
}

// Each handler owns the next one, and the caller gets the first. The resizing stages get bare
// pointers to streams and buffers which are members here, so this object must outlive the chain.
std::unique_ptr<CLineHandler> CCaptureFlow::FrameScan::BuildChain(CStream& pixels) {
    CLargeCopy& copy = *m_flow.m_pLargeCopy;
    // Stops a reader that may still write into the copy, and fixes the size that GetPixels and
    // GetSize give below.
    copy.MakeRoomFor({m_width, m_height});
    m_previewWidth = m_flow.GetPreviewWidth();
    m_previewHeight = m_flow.GetPreviewHeight();
    // Three samples for each pixel: a preview of 750 x 500 takes 1,125,000 of them.
    m_preview.resize(3 * std::size_t(m_previewWidth) * m_previewHeight);
    m_correctedPreview.resize(m_preview.size());

    auto chain = std::make_unique<CRGB16LineHandler>(m_width, m_imageData.GetColorManager(), &pixels, false);
    CLineHandler* last = chain.get();
    const auto append = [&last](std::unique_ptr<CLineHandler> handler) {
        last->SetNext(std::move(handler));
        last = last->GetNext();
    };
    append(std::make_unique<CLineHandlerThumbnail>(kThumbnailSide, m_width, m_height, m_thumbnail.data()));

    std::int32_t width = m_width;
    std::int32_t height = m_height;
    // The preview is reduced from the large copy if there is one. Without room for it this stage
    // is left out, and width and height remain those of the scan.
    if (!copy.GetPixels().empty()) {
        m_bufferStream = MakeStream(copy.GetPixels());
        width = copy.GetSize().width;
        height = copy.GetSize().height;
        append(std::make_unique<CLineHandlerResize>(m_bufferStream.get(), m_width, m_height, width, height));
    }
    // The plain preview is taken before the correction stage and the corrected one after it, as
    // the file stores both.
    m_previewStream = MakeStream(m_preview);
    append(std::make_unique<CLineHandlerResize>(m_previewStream.get(), width, height, m_previewWidth,
                                                m_previewHeight));
    m_imageData.PrepareCorrections();
    append(std::make_unique<CLineHandlerCorrection>(m_imageData, MakeStream(m_correctedPreview),
                                                    m_previewWidth));
    auto shown = std::make_unique<CPreviewLineHandler>(
        m_previewWidth, m_imageData, m_flow.GetPreviewView(m_previewWidth, m_previewHeight));
    m_flow.AttachPreviewCallback(*shown);
    append(std::move(shown));
    return chain;
}

bool CCaptureFlow::FrameScan::CompleteFile() {
    const auto [width, height] = CLineHandlerThumbnail::GetThumbnailSize(kThumbnailSide, m_width, m_height);
    m_flow.StampIPTC(m_file, m_flow.GetCurrentDateTime(), m_flow.m_preferences.GetCreditsOfScans());
    // The order counts: the changes are saved only after both previews and the thumbnail have been
    // written.
    return WritePreviewPair(m_file, m_correctedPreview, m_preview, m_previewWidth, m_previewHeight) &&
           m_file.WriteThumbnail(width, height, m_thumbnail) == RawFileStatus::kOK &&
           m_file.SaveChanges() == RawFileStatus::kOK;
}

// To be called once for a scan, as the levels are shifted in place: 16383 becomes 65532, and a
// second shift would spoil it.
void CCaptureFlow::FrameScan::MakeCurrentImage() {
    // The large copy has 16 bits, as it would when read from the file.
    std::ranges::for_each(m_flow.m_pLargeCopy->GetPixels(), [](std::uint16_t& level) { level <<= 2; });
    // Also gives the mask the size that BuildChain has set for the large copy.
    m_flow.m_pLargeCopy->ClearMask();
    m_flow.SetPreview(m_preview, m_previewWidth, m_previewHeight);

    // Read only now, because Run may have given the file another name than the target.
    const CFileSpec file = m_file.GetFileSpec();
    m_flow.m_FrameSpec = m_flow.m_LoadedImageSpec = file;
    m_flow.m_bHasCapture = m_flow.m_bCurrentUnprocessed = false;
    m_flow.m_bLoadedProcessed = m_flow.OpenInFileScanner(file, false);
    // The next frame brings other settings, and the last one is opened from its file.
    m_flow.m_pShown->Enter(file, -1, nullptr);
    DescribeSource(m_flow.GetFileScanner(), m_file.ReadSourceInfo());
    m_flow.RefreshInBrowser(file, false);
    m_flow.SelectCurrentImage();
}
