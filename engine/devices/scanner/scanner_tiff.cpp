/*
 * Plays a TIFF file back line by line as if a scanner delivered it. StartScan opens the image,
 * turns the wanted output into a window of file pixels and starts the line chain. ReadLine takes
 * lines from that chain, which fetches its input through SupplyLine, and SupplyLine crops the row
 * that ReadRow has put into m_row. ReadRow can also feed a reduced copy of the whole image, which
 * ReadLine completes after the last line. EndScan closes the file but keeps its name and sizes, so
 * the next scan can open it again.
 */
#include "engine/devices/scanner/scanner_tiff.h"

#include <algorithm>
#include <cmath>

#include "common/saturate.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/imagemodel/image_description.h"
#include "engine/pipeline/lines/sample_levels.h"
#include "engine/rawfiles/tiff/image_file_directory.h"

namespace {

constexpr std::uint16_t kUnitCentimetre = 3;
constexpr std::uint16_t kUncompressed = 1;
constexpr std::uint16_t kWhiteIsZero = 0;
constexpr std::uint16_t kPalette = 3;
constexpr std::uint16_t kInks = 5;
constexpr std::uint16_t kYCbCr = 6;
constexpr std::uint16_t kFirstLab = 8;
constexpr std::uint16_t kLastLab = 10;

// Far beyond any real image: a larger one, or a larger window, comes from damaged tags.
constexpr std::int32_t kLongestSide = 1 << 20;

// Raw captures have a number of their own, above these.
bool IsRGBOrGray(std::uint16_t photometric) {
    // Keeping inks out matters for files of four samples, whose last one ConvertToRGB would drop
    // as if it were alpha.
    return photometric != kPalette && photometric != kInks && photometric != kYCbCr &&
           (photometric < kFirstLab || photometric > kLastLab);
}

bool CanRead(const CImageFileDirectory& image) {
    // The upper limit keeps later 32-bit products such as 3 * left in SupplyLine far from
    // overflowing.
    const auto isSide = [](std::uint32_t side) { return side > 0 && side <= kLongestSide; };
    const std::uint16_t samples = image.GetSamplesPerPixel();
    return image.IsValid() && image.GetCompression() == kUncompressed &&
           IsRGBOrGray(image.GetPhotometric()) &&
           (image.GetBitsPerSample() == 8 || image.GetBitsPerSample() == 16) &&
           (samples == 1 || samples == 3 || samples == 4) && isSide(image.GetImageWidth()) &&
           isSide(image.GetImageLength());
}

// Grey is repeated; of four samples the last, alpha, is dropped.
void ConvertToRGB(std::span<const std::uint16_t> stored, std::size_t samplesPerPixel, bool invert,
                  std::uint16_t* rgb) {
    // Step 0 reads the one grey sample for all three channels. With four samples the second pixel
    // starts at 4 and takes 4, 5 and 6, leaving out 7.
    const std::size_t step = samplesPerPixel == 1 ? 0 : 1;
    for (std::size_t first = 0; first < stored.size(); first += samplesPerPixel) {
        for (std::size_t channel = 0; channel < 3; ++channel) {
            const std::uint16_t level = stored[first + channel * step];
            *rgb++ = static_cast<std::uint16_t>(invert ? kMaxLevel - level : level);
        }
    }
}

}  // namespace

// A small copy of the whole image with 16-bit samples, written into the caller's memory.
class CScannerTIFF::ReducedCopy {
public:
    // The height follows the image's proportions: 3000 by 2000 pixels at width 150 give 100 rows.
    // A very flat image can come to 0 rows and is complete at once, but the resizer still gets a
    // height of 1. The output must hold all rows and stay valid until the copy is complete.
    ReducedCopy(LineArea image, std::uint16_t* output, std::int32_t width)
        : m_output(output),
          m_samplesPerRow(3 * std::size_t(width)),
          m_rowsLeft(SaturateToInt(double(image.lines) / image.pixels * width + 0.5)),
          m_resize(image.pixels, image.lines, width, std::max(m_rowsLeft, 1)) {}

    bool IsComplete() const { return m_rowsLeft == 0; }
    std::int32_t GetNextRow() const { return m_nextRow; }

    // A row may finish no row of the copy, or several when the copy is larger than the image, so
    // the resizer is called until it has taken the row or has nothing ready. Stopping at
    // completion keeps it from writing past the caller's memory.
    void AddRow(const std::uint16_t* row) {
        ++m_nextRow;
        bool taken = false;
        for (bool ready = true; ready && !taken && !IsComplete();) {
            m_resize.ProcessLine(row, m_output, taken, ready);
            if (ready) FinishRow();
        }
    }

private:
    void FinishRow() {
        // Spreads 14-bit levels over 16 bits, so 0x3FFF becomes 0xFFFC. It has to happen before
        // m_output moves on to the next row.
        for (std::uint16_t& sample : std::span(m_output, m_samplesPerRow)) {
            sample <<= 2;
        }
        m_output += m_samplesPerRow;
        --m_rowsLeft;
    }

    std::uint16_t* m_output;
    std::size_t m_samplesPerRow;
    std::int32_t m_rowsLeft;
    std::int32_t m_nextRow = 0;
    // Must stay declared after m_rowsLeft: members are initialised in this order, and the
    // resizer's height is taken from it.
    CResize m_resize;
};

CScannerTIFF::CScannerTIFF() {
    m_kind = ScannerKind::kFile;
    m_previewBase = 768;
}

// Defined here because the header only declares ReducedCopy, the stream and the directory, and a
// unique_ptr needs the whole type to delete it.
CScannerTIFF::~CScannerTIFF() = default;

// --- The file ---

bool CScannerTIFF::OpenFile(const CFileSpec& file) {
    // Without this, OpenImage would find the former image still open and report success without
    // looking at the new file.
    ReleaseImage();
    m_fileSpec = file;
    m_realWidth = m_realHeight = 0;
    return OpenImage() == OpenResult::kOK;
}

CScannerTIFF::OpenResult CScannerTIFF::OpenImage() {
    if (IsImageOpen()) return OpenResult::kOK;
    // Opening a missing file would create it.
    if (!gStreamFactory || !(m_fileSpec.IsTempFile() || gStreamFactory->FileExists(m_fileSpec))) {
        return OpenResult::kNoFile;
    }
    // A copy is marked, so that m_fileSpec keeps the caller's own setting.
    CFileSpec readOnly = m_fileSpec;
    readOnly.SetReadOnly(true);
    std::unique_ptr<CStream> stream = gStreamFactory->OpenFileStream(readOnly);
    if (!stream->IsOK()) return OpenResult::kNoFile;
    return OpenStream(stream) ? OpenResult::kOK : OpenResult::kNotAnImage;
}

bool CScannerTIFF::OpenStream(std::unique_ptr<CStream>& stream) {
    // The directory is built on the stream's address, which stays the same when ownership moves to
    // m_stream. On failure the directory is gone before the caller gets its stream back.
    auto directory = std::make_unique<CImageFileDirectory>(stream.get(), true);
    if (!CanRead(*directory)) return false;

    m_directory = std::move(directory);
    m_stream = std::move(stream);
    m_imageWidth = m_directory->GetImageWidth();
    m_imageHeight = m_directory->GetImageLength();
    m_fileResolution = m_directory->GetXResolution();
    m_resolutionUnit = m_directory->GetResolutionUnit();
    m_row.assign(3 * std::size_t(m_imageWidth), 0);
    const std::size_t samples = m_directory->GetSamplesPerPixel();
    // Left empty for three samples, which tells ReadRow to read straight into m_row and skip the
    // conversion.
    m_storedRow.assign(samples == 3 ? 0 : samples * m_imageWidth, 0);
    return true;
}

void CScannerTIFF::ReleaseImage() {
    // Goes before the stream it was built on. Sizes and resolution are kept, so they can be asked
    // for between scans.
    m_directory.reset();
    m_stream.reset();
}

void CScannerTIFF::ForgetFile() {
    ReleaseImage();
    m_fileSpec.Clear();
    m_imageWidth = m_imageHeight = kDefaultSide;
    m_realWidth = m_realHeight = 0;
    // Makes HasResolution false, so the old m_fileResolution no longer counts although it is not
    // reset.
    m_resolutionUnit = kUnitNone;
}

// --- Sizes and resolutions ---

void CScannerTIFF::SetRealSize(std::int32_t width, std::int32_t height) {
    m_realWidth = static_cast<std::uint32_t>(std::max(width, 0));
    m_realHeight = static_cast<std::uint32_t>(std::max(height, 0));
}

bool CScannerTIFF::HasResolution() const {
    return m_resolutionUnit != kUnitNone && m_fileResolution > 0;
}

float CScannerTIFF::GetFileResolution(const CImageDescription* description) const {
    if (!HasResolution()) return Describe(description).GetResolution();
    // A description has whole pixels per inch, and 118 per centimetre are 299.72: the picture would be scaled
    // to 300 when it is saved as it is.
    const double perInch = m_fileResolution * (m_resolutionUnit == kUnitCentimetre ? kCentimetresPerInch : 1);
    // At least 1, because the sizes and the scale are divided by this.
    return static_cast<float>(std::max(std::round(perInch), 1.0));
}

float CScannerTIFF::GetTakeResolution(std::int32_t index, const CImageDescription* description) {
    return index < m_takeCount ? GetFileResolution(description) : 0.0f;
}

float CScannerTIFF::GetMaxHeight() {
    // 3000 rows at 300 per inch are 25.4 cm. When SetRealSize has named a taller image, its height
    // counts instead.
    return static_cast<float>(GetRealHeight() * kCentimetresPerInch / GetFileResolution());
}

float CScannerTIFF::GetMaxWidth(bool, const CImageDescription* description) {
    return static_cast<float>(GetRealWidth() * kCentimetresPerInch / GetFileResolution(description));
}

float CScannerTIFF::GetScanResolution() {
    // The resolution at which the preview shows the real image: 300 per inch, 3072 pixels wide and
    // shown in 768, give 75.
    return GetFileResolution() * m_previewBase / static_cast<float>(GetRealWidth());
}

float CScannerTIFF::ChooseScanResolution() {
    return m_forcedResolution != 0 ? m_forcedResolution : GetFileResolution();
}

float CScannerTIFF::GetScanScale() {
    if (m_noOffsets) return static_cast<float>(m_previewBase) / m_imageWidth;
    // Output pixels per file pixel: a zoom of 50 with both resolutions at 300 gives 0.5. In
    // double, equal resolutions at 100 give exactly 1, which StartScan compares with to do without
    // resizing.
    return static_cast<float>(double{Describe().GetZoom()} * Describe().GetResolution() /
                              (GetFileResolution() * 100.0));
}

bool CScannerTIFF::IsTakeResolution(std::int32_t resolution) {
    return HasResolution() && CScanner::IsTakeResolution(resolution);
}

std::int32_t CScannerTIFF::GetMaxResolution(const CImageDescription* description) {
    return HasResolution() ? CScanner::GetMaxResolution(description) : 10000;
}

// --- A scan ---

StartedScan CScannerTIFF::StartScan(const ScanRequest& request) {
    // A start that fails below then leaves no lines for ReadLine to deliver.
    m_linesLeft = 0;
    if (OpenImage() != OpenResult::kOK) return {ScanStatus::kImageNotOpened};
    if (request.description) m_description = request.description;
    // Has to be set before PlaceWindow, since GetScanScale depends on it.
    m_noOffsets = request.wholeArea;

    const float scale = PlaceWindow(request);
    // Checked before the border and the sums of offset and size, which could overflow with
    // saturated values.
    if (std::max({m_sizes.linePixels, m_sizes.lines, m_windowLeft, m_windowTop}) > kLongestSide) {
        return {ScanStatus::kImageNotOpened};
    }
    const double resolution = ChooseScanResolution();
    if (request.unscaled && request.border) AddBorder(request.border(resolution));

    using enum CScanLineChain::Route;
    const auto route = request.unscaled ? kUnchanged : scale == 1.0f ? kRepair : kRepairAndResize;
    m_chain.Start(*this, {m_sizes.linePixels, m_sizes.lines}, m_output, route, m_repair);
    m_linesRead = m_windowTop;
    // Unscaled lines come out as the window has them, border included; otherwise the chain makes
    // as many as the output needs.
    m_linesLeft = request.unscaled ? m_sizes.lines : m_output.lines;

    m_reduced.reset();
    if (request.reducedImage && request.reducedWidth > 0) {
        const LineArea image{static_cast<std::int32_t>(m_imageWidth),
                             static_cast<std::int32_t>(m_imageHeight)};
        m_reduced = std::make_unique<ReducedCopy>(image, request.reducedImage, request.reducedWidth);
    }
    return {.status = ScanStatus::kOK,
            .sizes = m_sizes,
            .resolution = resolution,
            .scale = scale,
            .lineCount = static_cast<std::uint32_t>(m_output.lines)};
}

// Returns the scale.
float CScannerTIFF::PlaceWindow(const ScanRequest& request) {
    float scale = GetScanScale();
    if (!m_noOffsets) {
        m_output = {Describe().GetOutputWidth(), Describe().GetOutputHeight()};
    } else if (const CScanSpec* spec = request.previewSpec) {
        // The caller's lines are as wide as this, which a limit may have made narrower than the usual
        // preview.
        m_output = {static_cast<std::int32_t>(spec->GetWidth()),
                    static_cast<std::int32_t>(spec->GetHeight())};
        scale = static_cast<float>(m_output.pixels) / m_imageWidth;
    } else {
        m_output = {GetSpecPixels(), GetSpecLines()};
    }
    m_output = {std::max(m_output.pixels, 1), std::max(m_output.lines, 1)};
    // Offsets are in output pixels and become file pixels here: 100 at a scale of 0.25 is column
    // 400. Negative ones start at the edge.
    m_windowLeft = std::max(SaturateToInt(GetLeftOffset() / scale), 0);
    m_windowTop = std::max(SaturateToInt(GetTopOffset() / scale), 0);
    m_sizes = {.linePixels = std::max(SaturateToInt(m_output.pixels / scale + 0.5), 1),
               .lines = std::max(SaturateToInt(m_output.lines / scale), 1)};
    return scale;
}

void CScannerTIFF::AddBorder(std::int32_t border) {
    // The left and top margins end at the image's edge, while the right and bottom get the full
    // border. With a border of 10 and a window at column 4, the margin is 4, the window starts at
    // 0 and the line grows by 14.
    m_sizes.marginPixels = std::min(border, m_windowLeft);
    m_sizes.marginLines = std::min(border, m_windowTop);
    m_windowLeft -= m_sizes.marginPixels;
    m_windowTop -= m_sizes.marginLines;
    m_sizes.linePixels += border + m_sizes.marginPixels;
    m_sizes.lines += border + m_sizes.marginLines;
}

// A row below the image leaves the last one in the buffer. False when the file does not hold the row.
bool CScannerTIFF::ReadRow(std::int32_t row) {
    const auto number = static_cast<std::uint32_t>(row);
    if (number < m_imageHeight) {
        if (!m_directory->ReadRow(number, m_storedRow.empty() ? m_row.data() : m_storedRow.data()))
            return false;
        if (!m_storedRow.empty()) {
            ConvertToRGB(m_storedRow, m_directory->GetSamplesPerPixel(),
                         m_directory->GetPhotometric() == kWhiteIsZero, m_row.data());
        }
    }
    // The copy needs every row once and in order from 0. If the window starts at row 500, none of
    // its rows match, and ReadLine reads the image from the top afterwards.
    if (m_reduced && m_reduced->GetNextRow() == row) m_reduced->AddRow(m_row.data());
    return true;
}

bool CScannerTIFF::SupplyLine(std::uint16_t* line) {
    if (!IsImageOpen()) return false;
    // m_linesRead is a row number in the file, starting at m_windowTop. Once the window is used
    // up, the chain gets the last row again.
    if (!IsExhausted() && !ReadRow(m_linesRead++)) return false;
    const auto width = static_cast<std::int32_t>(m_imageWidth);
    // At least one pixel remains to be repeated, even for a window right of the image. In a width
    // of 3000, a window of 200 pixels at 2900 copies 100 and repeats the last one 100 times.
    const std::int32_t left = std::min(m_windowLeft, width - 1);
    const std::int32_t pixels = std::min(m_sizes.linePixels, width - left);
    std::copy_n(m_row.data() + 3 * left, 3 * pixels, line);
    RepeatLastPixel({line, 3 * std::size_t(m_sizes.linePixels)}, pixels);
    return true;
}

ScanStatus CScannerTIFF::ReadLine(std::uint16_t* line, std::int32_t& sampleCount) {
    if (m_linesLeft == 0) {
        // The window may have ended a few rows before the image does.
        while (m_reduced && IsImageOpen() && !m_reduced->IsComplete()) {
            // A failure here returns without EndScan, so the file stays open until the caller ends
            // the scan.
            if (!ReadRow(m_reduced->GetNextRow())) return ScanStatus::kImageIncomplete;
        }
        EndScan();
        return ScanStatus::kFinished;
    }
    --m_linesLeft;
    if (!m_chain.ReadLine(line)) {
        return IsImageOpen() ? ScanStatus::kImageIncomplete : ScanStatus::kImageNotOpened;
    }
    // Added to the caller's count, not assigned, so it runs on over several lines.
    sampleCount += 3 * m_chain.GetDeliveredPixels();
    return ScanStatus::kOK;
}

void CScannerTIFF::EndScan() {
    ReleaseImage();
    m_reduced.reset();
    // The repair holds for one scan and has to be set again before the next.
    m_repair = nullptr;
    m_linesLeft = 0;
    m_noOffsets = false;
}
