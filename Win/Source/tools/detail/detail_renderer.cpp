/*
 * Reads a region of the output and takes it through the image's processing into a bitmap. Read
 * fills the raw stream, from the active source or by developing a raw capture, and records the
 * sizes and the resolution that belong to it. Process goes on from there: raw to resized, resized
 * to corrected, corrected to sharpened lines in the picture. The streams keep the result of their
 * stage, so a change that concerns only a later stage can start there, provided that the earlier
 * ones have run since the last Read.
 */
#include "Win/Source/tools/detail/detail_renderer.h"

#include <algorithm>
#include <cmath>

#include "Win/Cross/Source/camera/camera_pc.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Source/framework/bitmaps/image_dib.h"
#include "Win/Source/framework/capture/capture_flow_pc.h"
#include "Win/Source/preview/device_command.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/preview/view/preview_image_dib.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/application_services.h"
#include "engine/pipeline/filters/sharpen_and_blur.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/window/desktop.h"

namespace {

constexpr double kCentimetresPerInch = 2.54;
// Three samples of 16 bits.
constexpr int kPixelBytes = 6;

int Round(double value) {
    return static_cast<int>(std::lround(value));
}

// Makes a region of the whole output the image's crop for a scope, and keeps a film scanner's feeder still.
class CRegionCrop {
public:
    CRegionCrop(CImageDescription& description, const CRect& region)
        : m_description(description),
          m_former(description),
          m_scanner(GetDeviceScanner()),
          m_hadNoFeederMoves(m_scanner && m_scanner->GetNoFeederMoves()) {
        // A little inside the pixel, so that the source's truncation finds this one and not the one before.
        const auto toCentimetres = [&](int pixel) {
            // At 254 pixels per inch, pixel 100 becomes 100.05 * 2.54 / 254 = 1.0005 cm. Exactly 1
            // cm could come back as 99.99 and be cut to 99.
            return static_cast<float>((pixel + 0.05) * kCentimetresPerInch /
                                      description.GetEffectiveResolution());
        };
        description.SetCrop(toCentimetres(region.left), toCentimetres(region.top),
                            toCentimetres(region.right), toCentimetres(region.bottom));
        if (m_scanner) m_scanner->SetNoFeederMoves(true);
    }
    // Runs on each way out of the scope, also when the scan is cancelled or throws, so the user's
    // crop and the feeder setting come back.
    ~CRegionCrop() {
        // A negative left or top edge is put back as 0.
        m_description.SetCrop(std::max(m_former.GetCropLeft(), 0.0f), std::max(m_former.GetCropTop(), 0.0f),
                              m_former.GetCropRight(), m_former.GetCropBottom());
        if (m_scanner) m_scanner->SetNoFeederMoves(m_hadNoFeederMoves);
    }
    // A copy would restore the crop a second time, and possibly too early.
    CRegionCrop(const CRegionCrop&) = delete;
    CRegionCrop& operator=(const CRegionCrop&) = delete;

private:
    CImageDescription& m_description;
    // A full copy, taken before the constructor's body changes the crop, while m_description
    // refers to the image's own description.
    const CImageDescription m_former;
    CScannerSCSI* const m_scanner;
    const bool m_hadNoFeederMoves;
};

// Null unless the image is a capture whose file scanner has only the small picture. The browser's own object
// of the file may be in use by a task.
std::unique_ptr<CRawImageFile> OpenUndevelopedCapture() {
    const CPreviewWindow& form = *GetMainPreviewWindow();
    const CCaptureFlow* flow = form.GetCaptureFlow();
    if (!IsTiffSourceActive() || !form.GetCamera() || !flow ||
        flow->GetDisplayState() != DisplayState::kCapture)
        return nullptr;
    auto file = std::make_unique<CRawImageFile>(flow->GetCurrentImageSpec());
    // A file that can't be opened also gives null, and Read then turns to the active source.
    if (!file->Open(true)) return nullptr;
    (void)file->LoadInfo();
    return file->IsUnprocessedCapture() || flow->IsCurrentUnprocessed() ? std::move(file) : nullptr;
}

}  // namespace

CRect PlaceDetailRegion(DetailPosition centre, CSize size, CSize picture) {
    // The size is limited first, because std::clamp needs an upper bound that isn't below 0. The
    // region is then centred and pushed back inside: 200 of 1000 pixels around 0.95 would start at
    // 850, and starts at 800.
    size = {std::min(std::max(size.cx, 1), picture.cx), std::min(std::max(size.cy, 1), picture.cy)};
    const CPoint corner(std::clamp(Round(picture.cx * centre.x) - size.cx / 2, 0, picture.cx - size.cx),
                        std::clamp(Round(picture.cy * centre.y) - size.cy / 2, 0, picture.cy - size.cy));
    return {corner, size};
}

CDetailRenderer::CDetailRenderer() = default;
CDetailRenderer::~CDetailRenderer() = default;

CSize CDetailRenderer::GetWholeOutputSize() {
    const CImageData* image = GetImageData();
    CScanner* source = image ? image->GetActiveSource() : nullptr;
    if (!source) return {};
    // Works on a copy, so asking for the size leaves the image's own crop alone.
    CImageDescription whole = *image->GetDescription();
    whole.SetCrop(0, 0, source->GetMaxWidth(), source->GetMaxHeight());
    return whole.HasCrop() ? CSize(whole.GetOutputWidth(), whole.GetOutputHeight()) : CSize();
}

// --- Reading ---

ScanStatus CDetailRenderer::Read(const CRect& region) {
    const CDeviceCommand command;
    Clear();
    m_rawStream.Seek(0);
    m_rawStream.SetLength(0);
    try {
        const std::unique_ptr<CRawImageFile> capture = OpenUndevelopedCapture();
        const ScanStatus status = capture ? RenderFromRawCapture(region, *capture) : ReadFromSource(region);
        // Only a finished read sets the output size, whereas the whole size is renewed after a
        // cancelled one too.
        if (status == ScanStatus::kFinished) m_outputSize = region.Size();
        m_wholeSize = GetWholeOutputSize();
        return status;
    } catch (...) {
        // An exception ends here: it is reported, and the caller sees a cancelled read.
        ReportCommandFailure("Win\\Source\\CDetailView", __LINE__);
        return ScanStatus::kCancelled;
    }
}

ScanStatus CDetailRenderer::ReadFromSource(const CRect& region) {
    CImageData& image = *GetImageData();
    // Has to live until the scan is over, since the scan takes its area from the description.
    const CRegionCrop crop(*image.GetDescription(), region);
    StartedScan scan;
    const ScanStatus status =
        image.ScanToStream(m_rawStream, GetLocalizedString("Detail view", 41711), false, true, &scan);
    if (status != ScanStatus::kFinished) return status;

    m_scanResolution = scan.resolution;
    m_readSizes = scan.sizes;
    // The region in scanned pixels, at least 1 and at most what the margins leave: 300 output
    // pixels at a scale of 1.5 are 200, but a line of 210 with a margin of 16 allows only 194.
    m_rawSize = {std::min(std::max(Round(region.Width() / scan.scale), 1),
                          m_readSizes.linePixels - m_readSizes.marginPixels),
                 std::min(std::max(Round(region.Height() / scan.scale), 1),
                          m_readSizes.lines - m_readSizes.marginLines)};
    // Margins as large as the scan leave nothing to resize, which counts as cancelled.
    return m_rawSize.cx > 0 && m_rawSize.cy > 0 ? status : ScanStatus::kCancelled;
}

ScanStatus CDetailRenderer::RenderFromRawCapture(const CRect& region, CRawImageFile& file) {
    const CWaitCursor wait;
    CSize full;
    file.GetImageSize(full.cx, full.cy);
    // Raw pixels per output pixel, taken from the widths and used in both directions. With 6000
    // raw and 3000 output pixels it is 2, so a region from 100 to 300 reads 200 to 600.
    const double factor = 1.0 * full.cx / GetWholeOutputSize().cx;
    // Rounding can carry an edge past the picture, hence the intersection with its full size.
    const CRect raw = CRect(Round(region.left * factor), Round(region.top * factor),
                            Round(region.right * factor), Round(region.bottom * factor)) &
                      CRect(CPoint(), full);
    if (raw.IsRectEmpty()) return ScanStatus::kCancelled;

    // Starting with std::size_t keeps the product from overflowing an int.
    std::vector<std::uint16_t> samples(std::size_t{3} * raw.Width() * raw.Height());
    if (!GetMainPreviewWindow()->GetCamera()->RenderRawRegion(
            samples, file, CXRect(raw.left, raw.top, raw.right, raw.bottom)))
        return ScanStatus::kCancelled;
    // From 16 to 14 bits.
    for (std::uint16_t& sample : samples)
        sample >>= 2;
    m_rawStream.Write(samples.data(), static_cast<std::int32_t>(2 * samples.size()));
    m_rawSize = raw.Size();
    m_readSizes = {.linePixels = raw.Width(), .lines = raw.Height()};
    // No scan has reported a resolution on this path, so the source is asked for the one it would
    // choose; Resample needs it.
    m_scanResolution = GetImageData()->GetActiveSource()->ChooseScanResolution();
    return ScanStatus::kFinished;
}

// --- Processing ---

bool CDetailRenderer::Process(Stage first, CImageDIB& picture) {
    if (!HasLines() || !GetPreview()) return false;
    m_line.resize(std::size_t{3} * m_outputSize.cx);
    m_sharpenedLine.resize(m_line.size());
    // The stages fall through in order: starting with kConvert skips the resampling and uses the
    // resized stream kept from before, and Display runs in each case.
    if (first <= Stage::kResample) Resample();
    if (first <= Stage::kConvert) Convert();
    return Display(picture);
}

void CDetailRenderer::Resample() {
    m_rawStream.Seek(0);
    m_resizedStream.Seek(0);
    // Emptied as well as rewound, or the end of a larger former picture would remain behind the
    // new lines.
    m_resizedStream.SetLength(0);
    GetImageData()->ResizeLines({.source = &m_rawStream,
                                 .output = &m_resizedStream,
                                 .read = m_readSizes,
                                 .sourceWidth = m_rawSize.cx,
                                 .sourceHeight = m_rawSize.cy,
                                 .outputWidth = m_outputSize.cx,
                                 .outputHeight = m_outputSize.cy,
                                 .resolution = m_scanResolution});
}

void CDetailRenderer::Convert() {
    m_resizedStream.Seek(0);
    m_correctedStream.Seek(0);
    m_correctedStream.SetLength(0);
    GetImageData()->PrepareCorrections();
    GetImageData()->ConvertLines(m_resizedStream, m_correctedStream,
                                 std::int64_t{m_outputSize.cx} * m_outputSize.cy);
}

void CDetailRenderer::PrepareFilter() {
    CImageData& image = *GetImageData();
    // The filter is kept between runs and only set up again, as the width, the correction and the
    // noise level may have changed since.
    if (m_filter) {
        m_filter->Setup(image.GetColorManager(), m_outputSize.cx, image.GetCorrection(), &image,
                        image.GetNoiseLevel(), 1);
    } else {
        m_filter = image.CreateSharpenFilter(m_outputSize.cx, image.GetNoiseLevel(), 1);
    }
}

bool CDetailRenderer::Display(CImageDIB& picture) {
    CImageData& image = *GetImageData();
    const auto [width, height] = m_outputSize;
    // The bitmap gets the turned size, while the view below carries the unturned width and height
    // in which the lines are counted.
    const CSize turned = Orientation::Current().Turn(m_outputSize);
    PrepareFilter();
    if (!m_filter || !picture.SetSize(turned.cx, turned.cy)) return false;

    const ViewBits view{picture.GetBits(), static_cast<std::int32_t>(picture.GetRowBytes()), width, height};
    m_correctedStream.Seek(0);
    // After the last line, that line is passed again to bring out those that the filter holds.
    for (int input = 0, row = 0; input < height + m_filter->GetDelayLines(); ++input) {
        // Lightness is applied in place and only to a line just read. Past the end of the stream
        // the buffer still holds the last line with its lightness, which must not be applied
        // twice.
        if (m_correctedStream.Read(m_line.data(), width * kPixelBytes) == width * kPixelBytes)
            image.GetCorrection()->ApplyLightness(m_line.data(), width);
        if (m_filter->ProcessLine(m_line.data(), m_sharpenedLine.data()))
            image.PutViewLine(m_sharpenedLine.data(), view, 0, row++, width);
    }
    return true;
}
