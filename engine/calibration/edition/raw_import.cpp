/*
 * Reads a raw file or a bare dump into memory, corrects it when it is a readout of the whole
 * sensor, and writes it out as a capture with preview pictures. ReadSensorImage tells the kinds of
 * input apart and leaves the samples and their dimensions in one SensorImage, from which
 * WriteCapture works. The correction data are loaded into the caller's holder at the first readout
 * and used again after that. Failures travel up as false or as exceptions, which ImportBackRawFile
 * turns into false.
 */
#include "engine/calibration/edition/raw_import.h"

#include <exception>
#include <optional>

#include "engine/calibration/edition/readout_correction.h"
#include "engine/camera/files/capture_output.h"
#include "engine/colour/raw_correction/sensor_color_corrections.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/rawfiles/dng/raw_tag_reader.h"
#include "engine/rawprocessing/calibrating/calibration_tables.h"
#include "engine/rawprocessing/dump_file.h"
#include "engine/rawprocessing/previews/bayer_bins.h"

namespace {

constexpr std::int16_t kImageWidth = 3884;
constexpr std::int16_t kImageHeight = 2592;
// A shorter dump is an image that is corrected already.
constexpr std::int64_t kShortestReadoutDump = 21'300'000;
// A preview pixel covers 6 by 6 samples, so 2592 rows give 432.
constexpr std::int32_t kReduction = 6;

// The width and length in params must match the samples once reading is done, as Reduce finds its
// rows by them.
struct SensorImage {
    CRawCaptureParams params;
    std::vector<std::uint16_t> samples;
};

CFileSpec GetFirmwareFileSpec(const char* name) {
    const std::string path = gStreamFactory->GetFirmwarePath(name);
    CFileSpec spec;
    // The folder keeps its last backslash. Without one in the path, npos + 1 is 0 and the folder
    // is empty.
    spec.SetPath(path.substr(0, path.find_last_of('\\') + 1));
    spec.SetName(name);
    return spec;
}

// Null when there is no such file.
std::unique_ptr<CStream> OpenExistingFirmwareFile(const char* name) {
    CFileSpec spec = GetFirmwareFileSpec(name);
    spec.SetReadOnly(true);
    std::unique_ptr<CStream> file =
        gStreamFactory->FileExists(spec) ? gStreamFactory->OpenFileStream(spec) : nullptr;
    // A stream that didn't open well counts as a missing file too.
    return file && file->IsOK() ? std::move(file) : nullptr;
}

bool ReadSamples(CStream& input, SensorImage& image) {
    const std::int32_t count = image.params.m_nRawWidth * image.params.m_nRawLength;
    // Reading starts at the current position, so callers seek first. The size is compared before
    // memory is taken for the samples.
    if (input.GetSize() - input.Tell() < 2 * std::int64_t{count}) return false;
    image.samples.resize(count);
    return input.ReadInt16Array(image.samples.data(), count) == count;
}

// The gain factor of a tagged file is its ISO over 100 in whole numbers, and no less than 1 is
// used: ISO 400 gives 4, ISO 50 gives 0 and so 1.
bool ReadAndCorrect(PixelCorrectionHolder& holder, CStream& input, SensorImage& image,
                    std::int32_t gainFactor) {
    if (image.params.m_nRawWidth != kEditionReadoutWidth || !GetPixelCorrectionData(holder) ||
        !ReadSamples(input, image) ||
        !CorrectBackRawImage(*holder, image.samples, {.gainFactor = 1.0 * std::max(gainFactor, 1)})) {
        return false;
    }
    // The corrected image lies packed at the start of the samples, so the dimensions change to its
    // own and the rest is cut off.
    const PixelCorrectionHeader& header = holder->GetHeader();
    image.params.m_nRawWidth = static_cast<std::int16_t>(header.width);
    image.params.m_nRawLength = static_cast<std::int16_t>(header.height);
    image.samples.resize(header.GetPixelCount());
    return true;
}

// Lets the service compare our correction with the back's own.
void WriteDiagnosis(const CBackPixelCorrection& data, std::span<const std::uint16_t> image) try {
    WriteDumpFile("MarloDump.raw", {reinterpret_cast<const char*>(image.data()), image.size_bytes()});
    if (const std::unique_ptr<CStream> other = OpenExistingFirmwareFile("MarloCompare.raw")) {
        std::vector<std::uint16_t> values(image.size());
        other->ReadInt16Array(values.data(), static_cast<std::int32_t>(values.size()));
        std::string differences(image.size(), 0);
        // Equal samples give 128; differences below -128 or above 127 are cut off there.
        for (std::size_t i = 0; i < image.size(); ++i)
            differences[i] = static_cast<char>(std::clamp(image[i] - values[i] + 128, 0, 255));
        WriteDumpFile("MarloDiff.raw", differences);
    }
    const std::unique_ptr<CStream> dump = gStreamFactory->OpenFirmwareFile("MarloCal.raw");
    // Nothing of an earlier, longer dump may stay behind the new one.
    dump->SetLength(0);
    data.WriteDumpFile(*dump);
} catch (const std::exception&) {
    // The import doesn't need these.
}

bool ReadDump(PixelCorrectionHolder& holder, CStream& input, SensorImage& image) {
    // Without tags the size alone tells the kinds apart: a corrected image takes 3884 * 2592 * 2 =
    // 20,134,656 bytes, which is below the limit.
    const bool isReadout = input.GetSize() >= kShortestReadoutDump;
    image.params.m_nRawWidth = isReadout ? kEditionReadoutWidth : kImageWidth;
    image.params.m_nRawLength = isReadout ? kShortestReadoutDump / (2 * kEditionReadoutWidth) : kImageHeight;
    // The search for tags has read from the stream already.
    input.Seek(0);
    input.SetBigEndian(true);
    if (!isReadout) return ReadSamples(input, image);
    if (!ReadAndCorrect(holder, input, image, 1)) return false;
    WriteDiagnosis(*holder, image.samples);
    return true;
}

bool ReadSensorImage(PixelCorrectionHolder& holder, CStream& input, SensorImage& image) {
    CRawTagReader reader(&input);
    if (!reader.ReadCaptureTags()) return ReadDump(holder, input, image);
    image.params = reader.GetParams();
    // A file with the full readout is corrected or fails; it doesn't fall back on SeekRawImage.
    if (reader.SeekFullRawImage()) return ReadAndCorrect(holder, input, image, image.params.m_nISO / 100);
    return reader.SeekRawImage() && ReadSamples(input, image);
}

void Reduce(const SensorImage& image, const RgbImage& target) {
    CBayerBins bins(0, target.width, kReduction);
    for (std::int32_t y = 0; y < kReduction * target.height; ++y) {
        bins.AddRow(&image.samples[std::size_t(y) * image.params.m_nRawWidth], y);
        // Six rows are gathered for one preview row; row 5 completes preview row 0.
        if ((y + 1) % kReduction != 0) continue;
        for (std::int32_t x = 0; x < target.width; ++x) {
            const CBayerBins::Sums sums = bins.GetSums(x);
            // Each channel is divided by its own count, as a Bayer block holds more green than red
            // or blue.
            for (std::size_t channel = 0; channel < 3; ++channel)
                target.Pixel(x, y / kReduction)[channel] =
                    static_cast<std::uint16_t>(sums[channel] / bins.CountSamples(channel));
        }
        // Otherwise the next preview row would include these samples.
        bins.Clear();
    }
}

bool WriteCapture(const SensorImage& image, CRawImageFile& destination, CProgress* progress) {
    constexpr std::size_t chunkSize = 131072;
    const CRawCaptureParams& params = image.params;
    CSourceInfo info;
    info.SetCaptureInfo(CRawCaptureInfoFromTags(params));
    info.SetDateTime(
        {params.m_nYear, params.m_nMonth, params.m_nDay, params.m_nHour, params.m_nMinute, params.m_nSecond});
    ReportFraction(progress, 0.05);
    CCaptureOutput output(destination, info, std::max(params.m_nRawWidth - 8, 0) / kReduction,
                          params.m_nRawLength / kReduction);
    const std::span samples(image.samples);
    for (std::size_t done = 0; done < samples.size(); done += chunkSize) {
        // A cancel ends the import here, before Commit. An image of 3884 by 2592 samples makes 77
        // chunks, so it is asked for 77 times.
        if (!ReportFraction(progress, 0.1 + 0.7 * done / samples.size())) return false;
        output.AppendSamples(samples.subspan(done, std::min(chunkSize, samples.size() - done)));
    }
    Reduce(image, output.GetPreview());
    CMarloColorCorrection correction(CColorMatrix(), GainsForColorTemperature(params), 2.0);
    correction.BuildToneTable(2.02, 13.1, 0.46);
    ReportFraction(progress, 0.8);
    output.WritePictures(&correction);
    output.Commit();
    return true;
}

}  // namespace

bool GetPixelCorrectionData(PixelCorrectionHolder& holder) {
    if (holder) return true;
    const std::unique_ptr<CStream> file = OpenExistingFirmwareFile("Marlo.ccd");
    auto data = std::make_unique<CBackPixelCorrection>();
    // The holder is filled only after a complete read, so a failure leaves it empty and the next
    // call tries again.
    if (file && data->Read(*file)) holder = std::move(data);
    return holder != nullptr;
}

bool ImportBackRawFile(PixelCorrectionHolder& holder, CRawImageFile& destination, CStream& input,
                       CProgress* progress) try {
    SensorImage image;
    // The destination isn't touched until the input has been read, and corrected where needed.
    return ReadSensorImage(holder, input, image) && WriteCapture(image, destination, progress);
} catch (const std::exception& error) {
    DebugLog(kDebugLogAlways, "A raw file could not be imported: %s", error.what());
    return false;
}
