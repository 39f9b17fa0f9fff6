// The raw samples, the clipping mask, the main image and the previews of a raw capture file.

#include <algorithm>
#include <stdexcept>

#include "engine/foundation/pixels/bitmap32_buffer.h"
#include "engine/foundation/streams/stream_direct_memory.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/pipeline/image/image_data.h"
#include "engine/pipeline/lines/line_correction.h"
#include "engine/pipeline/lines/output_line_handlers.h"
#include "engine/rawfiles/capture_file/back_image_record.h"
#include "engine/rawfiles/capture_file/capture_file_tags.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "engine/rawfiles/capture_file/stored_records.h"
#include "engine/rawfiles/capture_file/watched_stream.h"
#include "engine/rawfiles/dng/dng_tags.h"
#include "engine/rawfiles/tiff/image_file_directory.h"

namespace {

// Gives a stream another byte order for a scope.
class ByteOrderScope {
public:
    // The order in force is read by the initializer list before the body changes it, and the
    // destructor puts it back on each way out of the scope. The stream goes on being used after
    // the raw samples, so an order left behind would garble the next numbers read or written
    // through it.
    ByteOrderScope(CStream& stream, bool bigEndian) : m_stream(stream), m_wasBigEndian(stream.IsBigEndian()) {
        stream.SetBigEndian(bigEndian);
    }
    ~ByteOrderScope() { m_stream.SetBigEndian(m_wasBigEndian); }

private:
    CStream& m_stream;
    bool m_wasBigEndian;
};

// Null when there is none.
CImageFileDirectory* FindPreview(const CImageFileDirectory& first, PreviewDepth depth) {
    // The place in the chain tells the images apart: main image first, 8-bit preview second,
    // 16-bit preview third. A 16-bit preview can therefore be found only in a file that has a
    // second directory too.
    CImageFileDirectory* const second = first.GetNext();
    return second && depth == PreviewDepth::k16Bit ? second->GetNext() : second;
}

// Describes another image than before. Its pixels will get a place of their own.
void DescribeRGBImage(CImageFileDirectory& directory, std::int32_t width, std::int32_t height,
                      OutputMode mode) {
    // The strips go before the new size and mode are set, so that no strip of the former image is
    // taken for pixels of the new one. The compression tag goes because the callers write plain
    // samples.
    directory.SetStripCount(0, 0);
    directory.SetImageWidth(width);
    directory.SetImageLength(height);
    directory.SetOutputMode(mode, 0);
    directory.RemoveTag(kTagCompression);
}

CStream* PrepareRGBStrip(CImageFileDirectory& directory) {
    // The product is made in 64 bits, since two 32-bit sides can exceed 32 bits.
    const std::uint64_t pixels = std::uint64_t{directory.GetImageWidth()} * directory.GetImageLength();
    // Gives 3 bytes for 8-bit samples and 6 for 16-bit ones. With 1 bit per sample the division
    // yields 0, which the next line refuses before it would divide by it.
    const std::uint32_t pixelBytes = 3 * directory.GetBitsPerSample() / 8;
    // Dividing the limit instead of multiplying the pixels keeps the test free of overflow. With 6
    // bytes per pixel, up to 715827882 pixels pass, and the cast below then loses nothing.
    if (pixelBytes == 0 || pixels > UINT32_MAX / pixelBytes) return nullptr;
    return directory.PrepareStrip(0, static_cast<std::uint32_t>(pixels * pixelBytes));
}

// Converts at most 262144 samples at a time, so a large picture needs no second copy of its full
// size in memory. The last round takes what is left, and an empty span writes nothing.
template <class Output, class Convert>
void WriteConverted(CStream& stream, std::span<const std::uint16_t> samples, Convert convert) {
    std::vector<Output> chunk(std::min<std::size_t>(samples.size(), 1 << 18));
    while (!samples.empty()) {
        const auto count = static_cast<std::int32_t>(std::min(chunk.size(), samples.size()));
        std::ranges::transform(samples.first(count), chunk.begin(),
                               [=](std::uint16_t sample) { return static_cast<Output>(convert(sample)); });
        // Single bytes have no byte order and go out as they are. Wider samples go through
        // WriteInt16Array, which heeds the order set for the stream.
        if constexpr (sizeof(Output) == 1) {
            stream.Write(chunk.data(), count);
        } else {
            stream.WriteInt16Array(chunk.data(), count);
        }
        samples = samples.subspan(count);
    }
}

// This form carries no dimensions, so the word count is the only hint at them. The mask must come
// with a size. It is changed only when the record has fewer words than the mask and the count is
// one of the two known ones.
void ReadOldestMask(CStream& stream, std::size_t wordCount, CBitMap32Buffer& mask) {
    if (wordCount < mask.GetWords().size()) {
        // The two sensors of those files.
        if (wordCount == 522240) mask.SetSize(4080, true, 4080);
        if (wordCount == 196608) mask.SetSize(4080, true, 3072);
    }
    // The span is taken after a possible SetSize, because one taken earlier could refer to the
    // former words.
    const std::span<std::uint32_t> words = mask.GetWords();
    // The smaller count wins: surplus words of the record stay unread, and words of the mask
    // beyond the record keep their content. The bounds are worked out afterwards, since the words
    // were filled behind the mask's back.
    stream.ReadInt32Array(words.data(), static_cast<std::int32_t>(std::min(wordCount, words.size())));
    mask.UpdateBounds();
}

// The result tells whether the tag is there, which lets the callers choose between this form and
// the oldest one. Unlike ReadOldestMask, this needs no size from the caller.
bool ReadMaskRecord(const CImageFileDirectory& directory, CBitMap32Buffer& mask) {
    std::uint32_t size = 0;
    CStream* const stream = directory.SeekTagData(kTagBurnoutMask, size);
    if (stream) mask.ReadSized(*stream);
    return stream != nullptr;
}

}  // namespace

// --- Raw samples ---

// Captures of format version 3 were stored in the other byte order, unless they are of the legacy kind.
bool CRawImageFile::IsRawDataSwapped() {
    // Despite the name, the result is the byte order of the samples themselves, true for
    // big-endian, and the callers hand it straight to ByteOrderScope. It does not say whether that
    // order differs from the file's.
    const CTempOpen open(*this, kReadOnly);
    if (!IsOpen()) return false;
    if (m_pDirectory->FindTag(kTagLegacyCaptureInfo)) return m_pDirectory->IsBigEndian();
    // A caller may be on the way through the raw samples.
    const std::int64_t position = m_pStream->Tell();
    // Reading the record moves the shared stream. ReadRawData and WriteRawData have already placed
    // it at the samples when they call this, so without the Seek below they would go on at the
    // wrong place.
    const std::optional<CSourceInfo> info = ReadStoredSourceInfo(*m_pDirectory);
    m_pStream->Seek(position);
    // A missing record or capture info counts as not inverted. The comparison below then flips the
    // order only for version 3: a big-endian file gives true != true, so its samples are
    // little-endian, and a little-endian file gives false != true, so they are big-endian.
    const bool isInverted = info && info->GetCaptureInfo() && info->GetCaptureInfo()->m_nFormatVersion == 3;
    return m_pDirectory->IsBigEndian() != isInverted;
}

CStream* CRawImageFile::PrepareRawData(std::uint32_t byteCount) {
    // The count is in bytes, not samples. The caller writes the samples to the returned stream
    // itself and has to set their byte order, as WriteRawData does. Null means that the change
    // could not begin or the block could not be added.
    return BeginChange() ? m_pDirectory->AddTagBlock(kTagRawSamples, kTiffByte, byteCount) : nullptr;
}

RawFileStatus CRawImageFile::WriteRawData(std::span<const std::uint16_t> samples) {
    // WriteInt16Array takes a signed 32-bit count. The limit also keeps the byte count within 32
    // bits: 2147483647 samples are 4294967294 bytes.
    if (samples.size() > INT32_MAX) return RawFileStatus::kFailed;
    return Change([&](CImageFileDirectory&) {
        CStream* const stream = PrepareRawData(static_cast<std::uint32_t>(samples.size_bytes()));
        if (!stream) return false;
        const ByteOrderScope order(*stream, IsRawDataSwapped());
        stream->WriteInt16Array(samples.data(), static_cast<std::int32_t>(samples.size()));
        return true;
    });
}

std::size_t CRawImageFile::GetRawSampleCount() {
    const CTempOpen open(*this, kReadOnly);
    std::uint32_t size = 0;
    // The tag holds bytes, two for each sample. 0 stands for a file that cannot be opened as well
    // as for one without raw samples.
    return IsOpen() && m_pDirectory->SeekTagData(kTagRawSamples, size) ? size / 2 : 0;
}

std::size_t CRawImageFile::ReadRawData(std::span<std::uint16_t> samples) {
    const CTempOpen open(*this, kReadOnly);
    std::uint32_t size = 0;
    CStream* const stream = IsOpen() ? m_pDirectory->SeekTagData(kTagRawSamples, size) : nullptr;
    if (!stream) return 0;
    // SeekTagData has already placed the stream at the first sample, and IsRawDataSwapped brings
    // it back there.
    const ByteOrderScope order(*stream, IsRawDataSwapped());
    // Reads no more than the caller has room for, and no more than is stored. A caller who wants
    // all of them sizes the span with GetRawSampleCount first.
    return stream->ReadInt16Array(samples.data(),
                                  static_cast<std::int32_t>(std::min<std::size_t>(samples.size(), size / 2)));
}

// --- The clipping mask ---

RawFileStatus CRawImageFile::WriteBurnoutBuffer(const CBitMap32Buffer& mask) {
    // Masks are written in the sized form only. ReadBurnoutBuffer tries that tag first, so a new
    // mask takes precedence over one of the oldest form in the same file.
    return Change(
        [&](CImageFileDirectory& directory) { return WriteSizedRecord(directory, kTagBurnoutMask, mask); });
}

bool CRawImageFile::ReadBurnoutBuffer(CBitMap32Buffer& mask) {
    const CTempOpen open(*this, kReadOnly);
    if (!IsOpen()) return false;
    // The size that the caller gave the mask matters only if this fails, because the oldest form
    // is then read into the mask as it stands.
    if (ReadMaskRecord(*m_pDirectory, mask)) return true;
    std::uint32_t size = 0;
    CStream* const stream = m_pDirectory->SeekTagData(kTagOldestBurnoutMask, size);
    if (stream) ReadOldestMask(*stream, size / 4, mask);
    return stream != nullptr;
}

std::unique_ptr<CBitMap32Buffer> CRawImageFile::ReadBurnoutBuffer() {
    const CTempOpen open(*this, kReadOnly);
    if (!IsOpen()) return nullptr;
    // An empty mask will do here, as the sized record brings its own dimensions.
    auto mask = std::make_unique<CBitMap32Buffer>(0, 0);
    if (ReadMaskRecord(*m_pDirectory, *mask)) return mask;
    // Null means that the file has no mask. A mask of the oldest form exists but cannot be sized
    // from its record, so it is reported by an exception and not mistaken for a missing one. Such
    // files need the overload that takes a mask.
    if (!m_pDirectory->FindTag(kTagOldestBurnoutMask)) return nullptr;
    throw std::runtime_error("Reading old format burnout buffer requires preallocated object!");
}

bool CRawImageFile::ReadBurnoutMaskInto(const CXRect& bounds, std::span<std::uint32_t> words,
                                        std::int32_t wordsPerRow) {
    const CTempOpen open(*this, kReadOnly);
    // The window lies over the caller's words, so reading the record into it is what fills them.
    // Only the sized form is tried, and a file with just the oldest form gives false.
    CBitMap32Buffer window(words, bounds, wordsPerRow);
    return IsOpen() && ReadMaskRecord(*m_pDirectory, window);
}

// --- The main image ---

void CRawImageFile::SetWidth(std::int32_t width) {
    // Only notes the size. The directory changes in ApplyImageSize, once a change has begun, and
    // until then the mark shows that the size is pending.
    m_width = width;
    m_sizeChanged = true;
}

void CRawImageFile::SetHeight(std::int32_t height) {
    m_height = height;
    m_sizeChanged = true;
}

// An image that keeps its size keeps its pixels, of whatever type they are.
void CRawImageFile::ApplyImageSize() {
    // The mark is cleared even when the size is not positive and nothing is applied.
    m_sizeChanged = false;
    if (m_width <= 0 || m_height <= 0) return;
    // The directory's sizes are unsigned and the members signed, hence the comparison by value.
    if (std::cmp_equal(m_width, m_pDirectory->GetImageWidth()) &&
        std::cmp_equal(m_height, m_pDirectory->GetImageLength())) {
        return;
    }
    // A new size drops the old strips and makes the image 16-bit RGB, whatever it was. It has no
    // pixels until PrepareImageData makes room and the caller writes them.
    DescribeRGBImage(*m_pDirectory, m_width, m_height, kModeRGB16);
    m_imageType = kModeRGB16;
}

bool CRawImageFile::SetImageSize(std::int32_t width, std::int32_t height) {
    SetWidth(width);
    SetHeight(height);
    // If the change cannot begin, the size stays pending in the members.
    if (BeginChange()) ApplyImageSize();
    // The result says whether the file has raw samples, not whether the size was taken.
    return IsOpen() && m_pDirectory->FindTag(kTagRawSamples);
}

CStream* CRawImageFile::PrepareImageData() {
    if (!BeginChange() || m_width <= 0 || m_height <= 0) return nullptr;
    ApplyImageSize();
    // ApplyImageSize leaves an image of unchanged size alone, whatever its mode. The caller is
    // about to write 16-bit RGB into a single strip, so an image of another mode or with several
    // strips is described anew here.
    if (m_pDirectory->GetOutputMode() != kModeRGB16 || m_pDirectory->GetStripCount() > 1) {
        DescribeRGBImage(*m_pDirectory, m_width, m_height, kModeRGB16);
    }
    return PrepareRGBStrip(*m_pDirectory);
}

CStream* CRawImageFile::SeekImageData() {
    // The file must be open already. A CTempOpen here could close it on return, and the caller
    // would be left with a stream that no longer works.
    if (!IsOpen() || m_fileKind != RawFileKind::kOwn || m_pDirectory->GetOutputMode() != kModeRGB16)
        return nullptr;
    std::uint32_t byteCount = 0;
    return m_pDirectory->SeekStrip(0, byteCount);
}

RawFileStatus CRawImageFile::Unprocess() {
    if (m_fileKind != RawFileKind::kOwn) return RawFileStatus::kFailed;
    const CTempOpen open(*this, kReadWrite);
    if (!IsOpen() || m_sourceKind != RawSourceKind::kCameraCapture || IsUnprocessedCapture())
        return RawFileStatus::kFailed;
    // Without raw samples the main image could not be made again.
    CImageFileDirectory* const preview = FindPreview(*m_pDirectory, PreviewDepth::k16Bit);
    if (!preview || !m_pDirectory->FindTag(kTagRawSamples)) return RawFileStatus::kFailed;
    return Change([&](CImageFileDirectory& directory) {
        // The old strips go first, then the preview is copied and committed. Only after that do
        // the members follow: a size set earlier but not applied is dropped, and TakeImageSize
        // runs on the new image. CompactUpdate comes last and is left out while commits are
        // deferred.
        directory.SetStripCount(0, 0);
        if (!directory.CopyImageFrom(*preview, false) || !Commit()) return false;
        m_sizeChanged = false;
        TakeImageSize();
        return m_defersCommits || directory.CompactUpdate();
    });
}

void CRawImageFile::GetImageSize(std::int32_t& width, std::int32_t& height) {
    // Camera captures report the output size of their raw buffer, other files the size of the main
    // image. The output size is also kept in members, which EstimateOutputSize prefers as soon as
    // they are set.
    const std::optional<CSourceInfo> info = ReadSourceInfo();
    width = m_width;
    height = m_height;
    if (!info || info->GetSourceKind() != RawSourceKind::kCameraCapture) return;
    width = m_outputWidth = info->GetCaptureInfo()->RawBufferOutputWidth();
    height = m_outputHeight = info->GetCaptureInfo()->RawBufferOutputHeight();
}

void CRawImageFile::GetCropSize(std::int32_t& width, std::int32_t& height) {
    // Only files of this kind have a crop in their record. The others report the full size.
    if (m_fileKind != RawFileKind::kBackImage) return GetImageSize(width, height);
    const CXRect crop = m_pImageRecord->GetSummary().crop;
    width = crop.Width();
    height = crop.Height();
}

double CRawImageFile::EstimateOutputSize(const CImageDescription& description,
                                         std::int32_t outputType) const {
    // A description with a crop can work out its own size, so the file's dimensions play no part.
    if (description.HasCrop())
        return static_cast<double>(description.GetByteSize(static_cast<OutputMode>(outputType)));
    // Bytes per pixel, indexed by the output type. A type outside the table counts as 1 byte.
    constexpr double pixelBytesOfType[] = {3, 6, 1, 0.125, 4, 2};
    const double pixelBytes =
        outputType >= 0 && outputType < std::ssize(pixelBytesOfType) ? pixelBytesOfType[outputType] : 1;
    const double pixels =
        m_outputWidth > 0 ? double(m_outputWidth) * m_outputHeight : double(m_width) * m_height;
    // The zoom is in percent and applies to both sides, hence the factor 1/10000. For 4000 x 3000
    // pixels at zoom 50 and type 0, this gives 12000000 * 2500 * 0.0001 * 3 = 9000000 bytes.
    return pixels * description.GetZoom() * description.GetZoom() * 0.0001 * pixelBytes;
}

// --- Previews ---

RawFileStatus CRawImageFile::WriteImageLines(PreviewDepth depth, std::span<const std::uint16_t> samples,
                                             std::int32_t width, std::int32_t height) {
    // These samples have 14 bits, those of WriteImageBuffer 16. WritePreview scales by that
    // number, so the wrong entry point would make the preview too dark or overflow it.
    return WritePreview(depth, samples, width, height, 14);
}

RawFileStatus CRawImageFile::WriteImageBuffer(PreviewDepth depth, std::span<const std::uint16_t> samples,
                                              std::int32_t width, std::int32_t height) {
    return WritePreview(depth, samples, width, height, 16);
}

RawFileStatus CRawImageFile::WritePreview(PreviewDepth depth, std::span<const std::uint16_t> samples,
                                          std::int32_t width, std::int32_t height, std::int32_t sampleBits) {
    // Dividing the sample count avoids an overflow of 3 * width * height. For 10 x 10 pixels, 299
    // samples give 299 / 3 / 10 = 9 rows and fail. Samples beyond the picture are cut off below.
    if (width <= 0 || height <= 0 || samples.size() / 3 / width < std::size_t(height))
        return RawFileStatus::kFailed;
    samples = samples.first(std::size_t{3} * width * height);
    const bool is8Bit = depth == PreviewDepth::k8Bit;
    const CTempOpen open(*this, kReadWrite);
    // A 16-bit preview needs the second directory to be there. Otherwise AppendDirectory would put
    // it in second place, where FindPreview takes it for the 8-bit one.
    if (!IsOpen() || (!is8Bit && !m_pDirectory->GetNext())) return RawFileStatus::kFailed;

    return Change([&](CImageFileDirectory& first) {
        CImageFileDirectory* preview = FindPreview(first, depth);
        if (!preview) preview = first.AppendDirectory();
        if (is8Bit) preview->SetSubfileType(kReducedResolution);
        DescribeRGBImage(*preview, width, height, is8Bit ? kModeRGB : kModeRGB16);
        preview->SetResolution(kNominalResolution);
        preview->SetResolutionUnit(kNoResolutionUnit);
        CStream* const stream = PrepareRGBStrip(*preview);
        if (!stream) return false;
        if (is8Bit) {
            WriteConverted<std::uint8_t>(*stream, samples,
                                         [=](int sample) { return sample >> (sampleBits - 8); });
        } else {
            // The highest bits fill the lowest, so that white stays white.
            WriteConverted<std::uint16_t>(*stream, samples, [=](int sample) {
                // For 14 bits, 16383 becomes 65532 | 3 = 65535 and 0 stays 0. A plain shift would
                // end at 65532.
                return sampleBits == 16 ? sample : sample << 2 | sample >> 12;
            });
        }
        // If the file was opened just for this call, the preview must be committed before it
        // closes. If it was open before, the commit is left to whoever opened it.
        return !open.HasOpened() || Commit();
    });
}

// On entry width and height are the largest size that the caller accepts, on return the preview's
// own. An empty span asks for the size alone, which is how MakePreview learns how much memory to
// get.
RawFileStatus CRawImageFile::ReadPreviewImage(std::span<std::uint16_t> samples, PreviewDepth depth,
                                              std::int32_t& width, std::int32_t& height) {
    const CTempOpen open(*this, kReadOnly);
    CImageFileDirectory* const preview = IsOpen() ? FindPreview(*m_pDirectory, depth) : nullptr;
    if (!preview || (preview->GetOutputMode() != kModeRGB && preview->GetOutputMode() != kModeRGB16)) {
        return RawFileStatus::kFailed;
    }
    if (std::cmp_greater(preview->GetImageWidth(), width) ||
        std::cmp_greater(preview->GetImageLength(), height)) {
        return RawFileStatus::kFailed;
    }
    width = static_cast<std::int32_t>(preview->GetImageWidth());
    height = static_cast<std::int32_t>(preview->GetImageLength());
    if (samples.empty()) return RawFileStatus::kOK;
    const std::size_t rowSamples = std::size_t{3} * width;
    // The size has been handed out by now, so a caller whose span is too short still learns what
    // is needed.
    if (samples.size() / rowSamples < std::size_t(height)) return RawFileStatus::kFailed;
    for (std::int32_t row = 0; row < height; ++row) {
        if (!preview->ReadRow(row, &samples[row * rowSamples])) return RawFileStatus::kFailed;
    }
    return RawFileStatus::kOK;
}

RawFileStatus CRawImageFile::RenderPreview(CImageCorrection& correction, CImageData& imageData,
                                           bool prepare) {
    const RenderedPreview preview = MakePreview(correction, imageData, prepare);
    // A preview that could not be made has no samples, and WritePreview refuses it before the file
    // is touched.
    return WriteImageBuffer(PreviewDepth::k8Bit, preview.samples, preview.width, preview.height);
}

RenderedPreview CRawImageFile::MakePreview(CImageCorrection& correction, CImageData& imageData,
                                           bool prepare) {
    constexpr std::int32_t largestSide = 2000;
    std::int32_t width = largestSide;
    std::int32_t height = largestSide;
    // The first call only asks for the size and fails if a side exceeds 2000 pixels. The second
    // reads into a buffer of exactly that size.
    if (ReadPreviewImage({}, PreviewDepth::k16Bit, width, height) != RawFileStatus::kOK) return {};
    std::vector<std::uint16_t> input(std::size_t{3} * width * height);
    if (ReadPreviewImage(input, PreviewDepth::k16Bit, width, height) != RawFileStatus::kOK) return {};

    CColorServices* const colors = imageData.GetColorManager();
    // A caller whose correction already has its gray balance and tables passes false. The colour
    // correction is prepared in either case.
    if (prepare) {
        correction.UpdateGrayBalance(colors);
        correction.BuildLookupTables();
    }
    correction.PrepareColorCorrection();

    std::vector<std::uint16_t> output(input.size());
    // The stage writes straight into the output vector, two bytes per sample. At the largest size
    // that is 24000000 bytes, so the cast is exact. The vector must not be resized while the stage
    // is in use.
    CStreamDirectMemory stream(output.data(), static_cast<std::uint32_t>(2 * output.size()));
    // The last argument is the scale of the preview against the main image: 500 of 4000 pixels
    // give 0.125. The maximum guards against a width of 0.
    CLineCorrection stage(colors, correction, width, imageData,
                          std::make_unique<CRGB16LineHandler>(width, colors, &stream, false),
                          imageData.GetNoiseLevel(),
                          static_cast<float>(width) / static_cast<float>(std::max(m_width, 1)));
    // The preview lies as the main image does, and the image data may show another picture.
    stage.SetMirrorAllowed(false);
    for (std::int32_t row = 0; row < height; ++row) {
        // A line for which the stage returns no status counts as good. Any other status gives up
        // the whole preview, so no half-made picture is returned.
        if (stage.ProcessLine(&input[std::size_t{3} * width * row]).value_or(ScanStatus::kOK) !=
            ScanStatus::kOK) {
            return {};
        }
    }
    // Lines that the stage still holds reach the output only here, so the vector is moved out
    // after it.
    if (stage.Flush() != ScanStatus::kOK) return {};
    return {width, height, std::move(output)};
}
