// The tables and headers of a back's storage, and the edition back's pixel correction data.
#include "engine/backstorage/records/image_data.h"
#include "engine/calibration/edition/pixel_correction.h"
#include "engine/calibration/edition/readout_correction.h"
#include "engine/camera/storage/storage_tables.h"
#include "tests/fuzz/fuzzing.h"
#include "tests/support/engine/bank_readout.h"

namespace {

// Decodes damaged storage headers, tables and pixel correction data, and passes on what came out.
// The leading byte picks the reader by its place in this enum, in the seeds as in ReadDamaged. A
// header goes on to the raw corrector, pixel correction data to a dump and a made-up image, and
// table entries to the making of keys and the purge. Some settings that the bytes do not hold come
// from the length of the input.
enum Reader : char { kHeader, kFat, kFileTable, kBadSectors, kPixelCorrection, kReaderCount };

// A string literal arrives as an array, so its zero bytes are kept and its closing zero is added
// too: the sixteen bytes for kFat become seventeen.
std::string Seed(Reader reader, const auto& bytes) {
    return static_cast<char>(reader) + std::string(std::begin(bytes), std::end(bytes));
}

void ReadHeader(std::span<const std::uint8_t> bytes) {
    CY58_ImageCaptureData capture;
    // The length picks the modes: 15 bytes give true and true here and false for Unpack below, 16
    // bytes give false, false and true.
    CY58RawCorrector corrector(bytes.size() % 2 != 0, bytes.size() % 3 == 0);
    if (capture.Unpack(bytes.size() % 5 != 0, bytes)) corrector.Configure(capture);
    CY58_ImageData image;
    if (!image.Unpack(bytes, false)) return;
    std::vector<std::uint8_t> rgb(image.GetThumbnailSize());
    image.CopyRotatedThumbnail(rgb);
    image.ConvertPreview(nullptr);
    if (!corrector.ConfigureForImage(image)) return;
    // Kept between inputs, because the plane alone takes 4090 * 5450 * 2 = 44,581,000 bytes.
    static std::vector<std::uint16_t> readout(40 * 4134), plane(4090 * 5450);
    corrector.AttachImageBuffer(plane);
    corrector.ProcessChunk(readout);
}

void ReadPixelCorrection(std::span<const std::uint8_t> bytes) {
    CBackPixelCorrection data;
    if (!data.Read(bytes)) return;
    CStreamMemory dump;
    data.WriteDumpFile(dump);
    std::vector<std::uint16_t> readout(56 * kEditionReadoutWidth);
    // Only the low 16 bits are kept: 256 gives 0 and 257 gives 513.
    for (std::size_t i = 0; i < readout.size(); ++i)
        readout[i] = static_cast<std::uint16_t>(i * i);
    // The last byte sets the gain, from 1.0 to 256.0.
    CorrectBackRawImage(data, readout, {.gainFactor = 1.0 + bytes.back()});
}

}  // namespace

std::vector<std::string> MakeSeeds() {
    std::vector<std::string> seeds{
        Seed(kHeader, HeaderBytes().bytes), Seed(kHeader, HeaderBytes().Put(196, 1, 3).Put(246, 1, 14).bytes),
        Seed(kFat, "\x80\0\0\0\x90\0\0\0\x80\xA0\x20\0\0\1\xFF\xFF"),
        Seed(kFileTable, std::string(20, '\0') + "DCIM\\100\\IMG_0001.TIF" + std::string(7, '\0')),
        Seed(kBadSectors, " 7\n 90-101\n")};
    const std::vector<std::uint16_t> dark(56 * kEditionReadoutWidth, 1448);
    const std::vector<std::uint32_t> defects(8, 0x84000000);
    // One seed with no flag and one with the lowest four set.
    for (const std::uint32_t flags : {0, 15}) {
        CBackPixelCorrection data;
        data.GetHeader().width = 12;
        data.GetHeader().height = 8;
        data.GetHeader().flags = flags;
        data.SetBlackImage({dark, kEditionReadoutWidth});
        data.SetDefectBitmap(defects, 1, 0, 0);
        seeds.push_back(Seed(kPixelCorrection, data.Write()));
    }
    return seeds;
}

void ReadDamaged(std::string_view data) {
    const std::size_t reader = TakeChoice(data, kReaderCount);
    const std::span bytes(reinterpret_cast<const std::uint8_t*>(data.data()), data.size());
    if (reader == kHeader) ReadHeader(bytes);
    if (reader == kFileTable) DecodeFileTable(bytes);
    if (reader == kBadSectors) CBadSectors(data).Touches(100, 8);
    if (reader == kPixelCorrection) ReadPixelCorrection(bytes);
    if (reader != kFat) return;
    std::vector<StoredImageId> records;
    // The version runs from 0 to 2 with the length; the seed's 17 bytes give 2.
    for (const FatEntry& entry : DecodeFat(bytes, {.entryCount = 64,
                                                  .lastBlock = 1 << 30,
                                                  .version = static_cast<std::uint32_t>(data.size() % 3)}))
        records.push_back(entry.id);
    MakeCalibrationKeys(records);
    PurgeCalibrationRecords(records);
}
