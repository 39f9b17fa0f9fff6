/*
 * Synthetic calibration frames are written to the correction file format, read back and applied to
 * readouts whose corrected values are known beforehand. The first tests cover the value coding and
 * the file itself, the middle ones the correction of a readout in memory, and the last ones the
 * import of whole files, which finds its correction data by file name. The Calibration helper
 * supplies the frames: a test changes them first and then calls Write or Reread, since only then
 * do they go into the file.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <cstring>

#include "engine/calibration/edition/raw_import.h"
#include "engine/calibration/edition/readout_correction.h"
#include "engine/calibration/edition/value_code.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/foundation/threads/progress.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "tests/support/engine/edition_raw_file.h"
#include "tests/support/engine/memory_stream_factory.h"

namespace {

using testing::ElementsAre;
using Samples = std::vector<std::uint16_t>;

constexpr std::int32_t kStride = kEditionReadoutWidth;
constexpr std::uint16_t kBlack = 1448;

// The frames of a calibration run, for an image of the full width.
struct Calibration {
    // The writer refers to these vectors and does not copy them, so changes a test makes later
    // still reach the file. The vectors must therefore keep their size and stay alive as long as
    // the writer is used.
    explicit Calibration(std::uint16_t height = 20)
        : dark(kStride * (44 + height), kBlack), flat(dark.size(), kUnityGain), defects(122 * height) {
        writer.GetHeader().height = height;
        writer.SetBlackImage({dark, kStride});
        writer.SetGainImage({flat, kStride});
        writer.SetDefectBitmap(defects, 122, 0, 0);
    }
    // The image starts 44 rows down and 60 columns in; the samples around it belong to the margins
    // of the readout.
    static std::size_t At(std::int32_t x, std::int32_t y) { return (44 + y) * kStride + 60 + x; }
    // The leftmost pixel is the highest bit of a word: x = 100 is bit 0x08000000 of word 3. A row
    // takes 122 words, or 3904 bits, enough for 3884 pixels.
    void MarkDefect(std::int32_t x, std::int32_t y) { defects[122 * y + x / 32] |= 0x80000000 >> x % 32; }
    CBackPixelCorrection Reread() {
        CBackPixelCorrection data;
        EXPECT_TRUE(data.Read(writer.Write()));
        return data;
    }

    // The order of these members matters, because the constructor sizes flat by dark.size().
    Samples dark;
    Samples flat;
    std::vector<std::uint32_t> defects;
    CBackPixelCorrection writer;
};

TEST(PixelCorrection, CodesValuesInAsFewBitsAsHoldThem) {
    // A code is four bits for the width and then the value in two's complement: -1 fits in one
    // bit, 1 needs two, and 1111 announces 17 bits. The four codes take 36 bits, and Finish pads
    // them to eight bytes.
    CValueWriter writer(PixelCorrectionHeader::kVariableLength);
    CPredictor predictor;
    for (const std::int32_t value : {0, -1, 1, 20000})
        writer.Write(value, predictor);
    // 0000, 0001 1, 0010 01, 1111 0 0100 1110 0010 0000
    EXPECT_THAT(writer.Finish(), ElementsAre(0x01, 0x93, 0xE4, 0xE2, 0, 0, 0, 0));
}

TEST(PixelCorrection, IsWrittenAndReadInEveryForm) {
    for (const std::uint32_t flags : {0, 9, 15}) {
        Calibration run;
        run.writer.GetHeader().flags = flags;
        run.dark[6 * kStride + 60] = 65000;
        run.dark[run.At(0, 3)] = kBlack + 999;
        run.dark[run.At(1, 3)] = kBlack - 1000;
        run.flat[run.At(3883, 19)] = 40010;
        // The code of a defect depends on its surroundings, so the checks below look at the middle
        // and the last row of this five-row run and at a single defect in the image corner.
        for (std::int32_t y = 4; y < 9; ++y)
            run.MarkDefect(100, y);
        run.MarkDefect(0, 0);
        run.writer.SetCrosstalkModel({1.0 / 4096,
                                      1.0 / 128,
                                      {{0.01, 0.02, 0.0625, 0.03125}},
                                      {},
                                      {{{0.125, 0.25, 0.015625, 0.5}, {}}}});
        run.writer.SetRangeEntry(300, 7);
        const std::vector<std::uint8_t> file = run.writer.Write();
        const auto word = [&](std::size_t offset, std::size_t size) {
            return ReadLittleEndian(file, offset, size);
        };
        EXPECT_TRUE(HasTextAt(file, 0, "GAIN"));
        EXPECT_THAT((std::array{word(4, 4), word(41, 1), word(44, 2), word(56, 2), word(86, 2), word(88, 2),
                                word(104, 4), word(116, 4)}),
                    ElementsAre(file.size(), 14, 3884, 16, 9631, 3, 512, 7 << 16 | 300));
        std::array<std::int16_t, 10> record;
        // The record interleaves two kernels of five weights, and the second is checked again
        // after reading. Weights are scaled by 16384, so 0.5 becomes -8192. The centre makes up
        // for the others: 16384 + 520 + 4224 + 8192 + 512 = 29832, which leaves an even area
        // unchanged.
        std::memcpy(record.data(), &file[word(100, 4) + 2 * 20], 20);
        EXPECT_THAT(record, ElementsAre(-1032, -520, 20872, -4224, -256, 29832, -1024, -512, -2176, -8192));

        const CBackPixelCorrection data = run.Reread();
        // With flags 15 the low bits are lost: 499 comes back as 496 and 20005 as 20000, while
        // -1000 and 16384, both multiples of eight, survive.
        const bool isCoarse = flags == 15;
        // The sample is 63552 above black, more than a signed 16-bit value holds, and comes back
        // limited to 32700.
        EXPECT_THAT(data.GetBlackRow(0).first(2), ElementsAre(32700, 0));
        EXPECT_THAT(data.GetOffsetRow(3).first(3), ElementsAre(isCoarse ? 496 : 499, -1000, 0));
        // Gains are stored halved to fit signed 16 bits, so 40010 becomes 20005 and a gain of 1.0
        // becomes 16384.
        EXPECT_THAT(data.GetGainRow(19).last(2), ElementsAre(16384, isCoarse ? 20000 : 20005));
        EXPECT_EQ(data.GetKernels(2)[1], (RowKernel{-520, -4224, 29832, -8192, -512}));
        EXPECT_THAT(data.GetDefects(0), ElementsAre(PixelDefect{0, 0xD0}));
        EXPECT_THAT(data.GetDefects(6), ElementsAre(PixelDefect{100, 0x100}));
        EXPECT_THAT(data.GetDefects(8), ElementsAre(PixelDefect{100, 0xFD}));
    }
}

TEST(PixelCorrection, RefusesDamagedFiles) {
    Calibration run;
    run.writer.GetHeader().flags = 9;
    const std::vector<std::uint8_t> good = run.writer.Write();
    const auto length = static_cast<std::uint32_t>(good.size());
    // Offset, size and value; the last is the count of the last row's defects.
    for (const auto& [offset, size, value] : {std::array{4u, 4u, length + 1},
                                              {4, 4, length - 8},
                                              {32, 2, 4},
                                              {44, 2, 60000},
                                              {46, 2, 21},
                                              {56, 2, 65535},
                                              {88, 2, 11},
                                              {96, 4, 0xFFFFFFFF},
                                              {512 + 38, 2, 1}}) {
        // Each case starts from an intact copy, so a single field is wrong and must be enough to
        // have the file refused.
        std::vector<std::uint8_t> file = good;
        WriteLittleEndian(file, offset, size, value);
        CBackPixelCorrection data;
        EXPECT_FALSE(data.Read(file)) << offset;
        EXPECT_FALSE(data.IsLoaded());
    }
}

TEST(ReadoutCorrection, UndoesBlackOffsetsGainsDefectsAndSpikes) {
    Calibration run;
    // The black rows are as noisy as in the calibration, so the stored offsets count once.
    for (std::int32_t i = 6 * kStride; i < 22 * kStride; ++i)
        run.dark[i] += i % kStride / 1024 == 1 ? i % 5 * 4 : 0;
    run.dark[run.At(200, 9)] += 3000;
    // 0xA000 is a gain of 1.25. The readout below gets its signal divided by the same gain, so the
    // correction has to bring it back to the level of its neighbours.
    run.flat[run.At(301, 9)] = 0xA000;
    run.MarkDefect(400, 9);
    for (std::int32_t y = 0; y < 20; ++y)
        run.MarkDefect(500, y);
    Samples readout = run.dark;
    for (std::int32_t y = 0; y < 20; ++y) {
        for (std::int32_t x = 0; x < 3884; ++x) {
            const bool isDead = x == 500 || (x == 400 && y == 9);
            readout[run.At(x, y)] +=
                isDead ? 0 : (4000 + 2000 * ChannelAt(y, x)) * 0x8000 / run.flat[run.At(x, y)];
        }
    }
    // A lone 30000 is a spike and must be replaced from its surroundings. The samples at 65532 are
    // just as isolated but saturated, and must stay white instead.
    readout[run.At(600, 9)] = 30000;
    readout[run.At(700, 9)] = readout[run.At(0, 0)] = 65532;

    const CBackPixelCorrection data = run.Reread();
    // One sample too few is refused, and the readout has to remain untouched because the next call
    // corrects it.
    EXPECT_FALSE(CorrectBackRawImage(data, std::span(readout).subspan(1)));
    ASSERT_TRUE(CorrectBackRawImage(data, readout, {.whiteBalance = {1.5, 1, 0.5}, .gainFactor = 2}));
    for (std::int32_t y = 0; y < 20; ++y) {
        for (std::int32_t x = 2; x < 3882; ++x) {
            // With white balance and the factor 2, red is 4000 x 1.5 x 2 = 12000, green 6000 x 2 =
            // 12000 and blue, on odd rows and columns, 8000 x 0.5 x 2 = 8000. The corrected image
            // lies packed at the start of the buffer, 3884 samples to a row.
            const std::int32_t expected = x == 700 && y == 9 ? 65535 : (x & y & 1) ? 8000 : 12000;
            ASSERT_NEAR(readout[y * 3884 + x], expected, 6) << x << ", " << y;
        }
    }
    EXPECT_EQ(readout[0], 65535);
}

TEST(ReadoutCorrection, RemovesCrosstalkSmoothsShadowsAndDoesNotOverflow) {
    Calibration run;
    run.writer.SetCrosstalkModel({.verticalTable = {{0.0625, 0.0625, 0.0625, 0.0625}}});
    const auto correct = [&](std::uint16_t even, std::uint16_t odd, std::uint16_t darkSignal,
                             double gainFactor) {
        Samples readout = run.dark;
        // These 24 columns right of the image tell the correction how much dark signal built up;
        // at 4000 it smooths the shadows, at 0 it does not.
        for (std::int32_t row = 6; row < 22; ++row)
            std::fill_n(&readout[row * kStride + 3959], 24, kBlack + darkSignal);
        for (std::int32_t y = 0; y < 20; ++y)
            std::fill_n(&readout[run.At(0, y)], 3884, kBlack + (y % 2 == 0 ? even : odd));
        EXPECT_TRUE(CorrectBackRawImage(run.Reread(), readout, {.gainFactor = gainFactor}));
        return std::array{readout[10 * 3884 + 10], readout[10 * 3884 + 11]};
    };
    // The centre weight is 1 + 2/16 and each vertical neighbour takes 1/16: 9000 x 1.125 - 2 x
    // 1000 / 16 = 10000.
    EXPECT_THAT(correct(9000, 1000, 0, 1), ElementsAre(10000, 10000));
    // At half size: red (0.8 x 4 x 0.2 + 0.2) x 80, green 0.8 x 0.2 x (2 x 160 + 2 x 80) + 16; then the
    // kernel.
    EXPECT_THAT(correct(160, 320, 4000, 1), ElementsAre(2 * 67 * 9 / 8 - 40, 2 * 92 * 9 / 8 - 40));
    // The product would be 960000; it has to stop at 65532 and not wrap around.
    EXPECT_THAT(correct(60000, 60000, 0, 16), ElementsAre(65532, 65532));
}

// Slanted edges with noise, spikes and bad columns. The figure was recorded, not derived: it changes when any
// step does.
TEST(ReadoutCorrection, GivesTheSameImageAsEver) {
    Calibration run;
    run.writer.SetCrosstalkModel(
        {.verticalTable = {{0.01, 0.02, 0.03, 0.04}}, .horizontal = {0.05, 0.06, 0.07, 0.08}});
    const auto scene = [](std::int32_t x, std::int32_t y) {
        // The noise comes from the coordinates by wrapping unsigned arithmetic, so it is the same
        // in each run, which a recorded figure needs.
        const std::uint32_t hash = (x * 7919u + y * 104729u) * 2654435761u;
        const std::int32_t noise = (hash ^ hash >> 15) * 2246822519u >> 24;
        return noise + ((x + 3 * y) % 50 < 25 ? x : 3 * x) + 300 * ChannelAt(y, x) +
               (hash % 97 == 0 ? 900 : 0);
    };
    Samples readout = run.dark;
    // A long exposure, whose shadows are smoothed.
    for (std::int32_t row = 6; row < 22; ++row)
        std::fill_n(&readout[row * kStride + 3959], 24, kBlack + 4000);
    for (std::int32_t y = 0; y < 20; ++y) {
        for (std::int32_t x = 0; x < 3884; ++x)
            readout[run.At(x, y)] += scene(x, y);
        for (std::int32_t x = 100; x < 3800; x += 37)
            run.MarkDefect(x, y);
    }
    ASSERT_TRUE(CorrectBackRawImage(run.Reread(), readout));
    double squares = 0;
    for (std::int32_t i = 0; i < 20 * 3884; ++i)
        squares += std::pow(readout[i] - scene(i % 3884, i / 3884), 2);
    EXPECT_NEAR(std::sqrt(squares / (20 * 3884)), 1115.539, 0.01);
}

class RawImportTest : public testing::Test {
protected:
    static CFileSpec File(const char* name) {
        CFileSpec spec;
        spec.SetName(name);
        return spec;
    }
    Samples Import(CStreamMemory& input, CProgress* progress = nullptr) {
        // The old result is removed first, so a failed import cannot pass by leaving an earlier
        // image behind. A failure yields an empty vector.
        files.RemoveFile(File("a.qvx"));
        CRawImageFile destination(File("a.qvx"));
        const bool succeeded = ImportBackRawFile(holder, destination, input, progress);
        CRawImageFile file(File("a.qvx"));
        Samples samples(file.GetRawSampleCount());
        EXPECT_EQ(file.ReadRawData(samples) > 0, succeeded);
        return samples;
    }

    MemoryStreamFactory files;
    PixelCorrectionHolder holder;
};

TEST_F(RawImportTest, TakesCorrectedImagesAsTheyAre) {
    CStreamMemory tiff(MakeEditionRawFile(8, 4));
    EXPECT_EQ(Import(tiff), Samples(200, 0x1234));
    CStreamMemory dump;
    dump.WriteInt16Array(Samples(3884 * 2592, 0x2345).data(), 3884 * 2592);
    EXPECT_TRUE(Import(dump) == Samples(3884 * 2592, 0x2345));
    const CRawImageFile file(File("a.qvx"));
    EXPECT_THAT((std::array{file.GetWidth(), file.GetHeight()}), ElementsAre(646, 432));

    struct : CProgress {
        bool CheckCancel() override { return true; }
    } cancel;
    EXPECT_TRUE(Import(dump, &cancel).empty());
    // A dump is accepted by its exact size, so one byte less is enough to refuse it.
    dump.SetLength(dump.GetSize() - 1);
    EXPECT_TRUE(Import(dump).empty());
}

TEST_F(RawImportTest, CorrectsAReadoutWithTheBacksData) {
    Calibration run(2592);
    Samples readout(kStride * kEditionReadoutHeight, kBlack);
    for (std::int32_t y = 0; y < 2592; ++y)
        std::fill_n(&readout[run.At(0, y)], 3884, kBlack + 5000);
    CStreamMemory dump;
    dump.WriteInt16Array(readout.data(), readout.size());
    // A full readout cannot be imported without correction data. The same holder is used again
    // below, so this failure must not keep it from finding the file once it exists.
    EXPECT_TRUE(Import(dump).empty());

    std::ranges::fill(run.flat, 0xC000);
    run.writer.GetHeader().flags = 15;
    files.WriteFile(File("Marlo.ccd"), run.writer.Write());
    files.WriteFile(File("MarloCompare.raw"), std::vector<std::uint8_t>{7510 >> 8, 7510 & 0xFF});
    // The gain 0xC000 is 1.5, which turns 5000 above black into 7500.
    EXPECT_TRUE(Import(dump) == Samples(3884 * 2592, 7500));
    // Differences are stored around 128: 7500 - 7510 = -10 gives 118.
    EXPECT_EQ(files.OpenFileStream(File("MarloDiff.raw"))->ReadUInt8(), 118);
    EXPECT_EQ(files.OpenFileStream(File("MarloCal.raw"))->GetSize(), 2 * 3884 * (16 + 3 * 2592));
}

TEST_F(RawImportTest, CorrectsTheReadoutInATiffFileByItsIsoSpeed) {
    Calibration run(2592);
    std::ranges::fill(run.flat, 0xC000);
    files.WriteFile(File("Marlo.ccd"), run.writer.Write());
    Samples readout(kStride * kEditionReadoutHeight, kBlack);
    for (std::int32_t y = 0; y < 2592; ++y)
        std::fill_n(&readout[run.At(0, y)], 3884, kBlack + 5000);
    const auto import = [&](std::uint32_t width, std::uint32_t height, std::uint32_t iso) {
        CStreamMemory tiff(MakeEditionRawFile(8, 4, [&](EditionDirectories directories) {
            directories.maker.AddValueTag(1, 0, kTiffShort);
            directories.exif.AddValueTag(kTagISOSpeedRatings, iso, kTiffShort);
            CImageFileDirectory& raw = *directories.first.GetSubIFD(0);
            raw.SetImageWidth(width);
            raw.SetImageLength(height);
            raw.PrepareStrip(0, 2 * width * height)->WriteInt16Array(readout.data(), width * height);
        }));
        return Import(tiff);
    };
    // ISO 250 doubles the 7500 that the gain of 1.5 yields, while ISO 50 leaves it as it is. 2636
    // rows are the 44 above the image plus its 2592, so one row less is refused, as is a narrower
    // readout.
    EXPECT_TRUE(import(kStride, 2684, 250) == Samples(3884 * 2592, 15000));
    EXPECT_TRUE(import(kStride, 2636, 50) == Samples(3884 * 2592, 7500));
    EXPECT_TRUE(import(kStride, 2635, 100).empty());
    EXPECT_TRUE(import(kStride - 2, 2684, 100).empty());
}

}  // namespace
