// With no setting neutral, the file and the view must both show every step of the correction.
#include <gmock/gmock.h>

#include "engine/foundation/streams/stream_memory.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/pixel_correction.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "engine/pipeline/filters/sharpen_and_blur.h"
#include "engine/pipeline/image/image_buffer.h"
#include "engine/pipeline/view/preview_snapshot.h"
#include "tests/engine/pipeline/image_fixture.h"

namespace {

using Line = std::vector<std::uint16_t>;
constexpr std::int32_t kWidth = 900;
constexpr std::int32_t kHeight = 4;

// Its output table exchanges red and blue.
class SwappingScanner : public ScriptedScanner {
public:
    SwappingScanner() : ScriptedScanner(kWidth, kHeight) {
        noiseLevel = 9;
        // The levels fit in 14 bits and the row is ignored, so all rows are alike. At the last
        // pixel, x = 899, x * x / 70 is 11545, which gives red 8658, green 11570 and blue 14481.
        // The different slopes and offsets make the exchange of red and blue visible.
        picture = [](std::int32_t x, std::int32_t, std::int32_t channel) {
            return static_cast<std::uint16_t>(x * x / 70 * (3 + channel) / 4 + 25 * channel);
        };
    }
    void ApplyOutputTable(std::uint16_t* line, std::int32_t pixelCount) override {
        for (std::int32_t i = 0; i < pixelCount; ++i) {
            std::swap(line[3 * i], line[3 * i + 2]);
        }
    }
};

class DimmingConverter : public CPixelCorrection {
public:
    // The result is the number of bytes written, three samples of two bytes for each pixel. Source
    // and destination may be the same line, as in WorkOutLine, because each sample depends only on
    // itself.
    std::int32_t Convert(const std::uint16_t* source, std::uint16_t* destination,
                         std::int32_t pixelCount) override {
        std::transform(source, source + 3 * pixelCount, destination,
                       [](std::uint16_t level) { return level * 9 / 10; });
        return 6 * pixelCount;
    }
};

// The image and WorkOutLine both take their settings from here, so the expected bytes and the
// engine's bytes start from equal values. Moving a value towards neutral can make a step
// invisible, and WorkOutLine then fails.
void SetEverything(CImageCorrection& correction) {
    correction.SetGamma(2.6f);
    correction.SetContrast(12);
    correction.SetLightness(40);
    correction.SetSaturation(15);
    correction.SetEnhancedShadow(true);
    correction.SetShadow(1, 300);
    correction.SetHighlight(3, 15000);
    correction.SetGray(1, 118);
    correction.SetGray(3, 137);
    correction.SetApplyUSM(true);
    correction.SetUSMAmount(-120);
}

class CorrectedImage : public TestImage {
public:
    CorrectedImage() : TestImage(kWidth, kHeight) {
        SetDeviceScanner(std::make_unique<SwappingScanner>());
        SelectImageSource(kSourceScanner);
        // The cast holds only because the scanner set above has just been selected as the active
        // source. The tests use this pointer to change the scanner later.
        scanner = static_cast<ScriptedScanner*>(GetActiveSource());
        // The image gets a pointer to a member of this class, which is already constructed when
        // the constructor body runs.
        SetPreConverter(&m_converter);
        SetEverything(correction);
        CreatePreviewBuffer();
    }
    // Notes the strength and leaves the making of the filter to the base class. The method is
    // const, so the list it appends to has to be mutable.
    std::unique_ptr<CSharpenAndBlur> MakeSharpenFilter(const FilterJob& job) const override {
        strengths.push_back(job.strength);
        return TestImage::MakeSharpenFilter(job);
    }

    mutable std::vector<float> strengths;

private:
    DimmingConverter m_converter;
};

// The 8-bit samples of a line, made step by step. Every step must be visible in them.
std::vector<std::uint8_t> WorkOutLine() {
    SwappingScanner scanner;
    CImageCorrection correction;
    SetEverything(correction);
    // The steps below work with what these calls prepare, so all settings must be in place before
    // them. A setting changed afterwards would need the calls again.
    correction.UpdateGrayBalance(nullptr);
    correction.BuildLookupTables();
    correction.PrepareColorCorrection();
    Line line(3 * kWidth);
    for (std::int32_t i = 0; i < 3 * kWidth; ++i) {
        // Samples are interleaved: i = 7 is pixel 2, channel 1. Row 0 stands for every row.
        line[i] = scanner.picture(i / 3, 0, i % 3);
    }
    const auto toBytes = [&] {
        std::vector<std::uint8_t> bytes;
        for (const std::uint16_t level : line) {
            // Takes 14-bit levels down to 8 bits, so 16383 becomes 255. A step that moves levels
            // by less than 64 may leave no trace here.
            bytes.push_back(static_cast<std::uint8_t>(level >> 6));
        }
        return bytes;
    };
    // The order is part of the expectation. Each step changes the line in place and takes the
    // result of the one before, so exchanging two steps can give other bytes even with the same
    // settings.
    const std::function<void()> steps[] = {
        [&] { scanner.ApplyOutputTable(line.data(), kWidth); },
        [&] { DimmingConverter().Convert(line.data(), line.data(), kWidth); },
        [&] { correction.SuppressShadowNoise(line.data(), 3 * kWidth, scanner.noiseLevel); },
        [&] {
            for (std::int32_t i = 0; i < 3 * kWidth; ++i) {
                // The tables of the three channels are numbered from 1, while i % 3 counts from 0:
                // sample 5, a blue one, goes through table 3.
                line[i] = correction.GetChannelTable(1 + i % 3)[line[i]];
            }
        },
        [&] { correction.ApplyColorCorrection(line.data(), 3 * kWidth, line.data()); },
        [&] { correction.ApplyLightness(line.data(), kWidth); }};
    for (const auto& step : steps) {
        const auto before = toBytes();
        step();
        // A step without visible effect could be missing from the engine and the comparison would
        // still pass, so each must change the bytes. The number in the message counts from 0; step
        // 3 is the channel tables.
        EXPECT_NE(toBytes(), before) << "step " << &step - steps;
    }
    return toBytes();
}

TEST(AllCorrectionsTest, ReachTheFile) {
    CorrectedImage image;
    CStreamMemory file;
    ASSERT_EQ(image.WriteProcessedImage(file, nullptr), ScanStatus::kFinished);
    // Compares the last 2700 bytes, the final row, which avoids depending on what precedes the
    // samples. The parentheses matter: braces would make a vector of two iterators instead of
    // copying the range.
    EXPECT_EQ(std::vector(file.GetBytes().end() - 3 * kWidth, file.GetBytes().end()), WorkOutLine());
}

TEST(AllCorrectionsTest, ReachTheView) {
    CorrectedImage image;
    // A preview has half the resolution of the file, and half its sharpening radius.
    image.description.SetResolution(600);
    std::vector<std::uint32_t> view(kWidth * kHeight);
    const ViewBits bits{reinterpret_cast<std::uint8_t*>(view.data()), 4 * kWidth, kWidth, kHeight};
    const auto takeFirstLine = [&] {
        std::vector<std::uint8_t> bytes;
        for (std::int32_t i = 0; i < 3 * kWidth; ++i) {
            // Red sits in bits 16 to 23, green in 8 to 15 and blue in 0 to 7. For i = 4, pixel 1
            // is shifted by 8 and the cast keeps its green.
            bytes.push_back(static_cast<std::uint8_t>(view[i / 3] >> (16 - i % 3 * 8)));
        }
        // Wiping the view makes the next drawing prove itself; otherwise the pixels of the
        // previous one would satisfy the comparison.
        std::ranges::fill(view, 0);
        return bytes;
    };
    const std::vector<std::uint8_t> expected = WorkOutLine();
    ASSERT_EQ(image.ScanPreview(bits, {}), ScanStatus::kFinished);
    EXPECT_EQ(takeFirstLine(), expected);
    ASSERT_TRUE(image.RenderPreview(bits.bits, bits.rowBytes, false));
    EXPECT_EQ(takeFirstLine(), expected);
    ASSERT_EQ(image.ApplyCorrectionsToPreview(bits.bits, bits.rowBytes, {}), ScanStatus::kFinished);
    EXPECT_EQ(takeFirstLine(), expected);
    // Scanning, rendering and applying the corrections each ask for one filter. A missing or
    // additional request fails here as well as a wrong strength.
    EXPECT_THAT(image.strengths, testing::ElementsAre(0.5f, 0.5f, 0.5f));

    // A worker goes on with what it began with.
    const CPreviewSnapshot snapshot(image);
    // Everything the drawing could depend on is changed after the snapshot was taken: settings,
    // prepared corrections, rotation, scanner and picture. If the snapshot still looked at the
    // image for one of them, the line below could differ.
    image.correction.SetDefaults();
    image.correction.SetMode(kModeLineArt);
    image.description.SetRotation(180);
    image.PrepareCorrections();
    image.scanner->MakePreviewScanSpec(2);
    image.scanner->noiseLevel = 0;
    image.GetPreviewBuffer()->Clear();
    ASSERT_TRUE(snapshot.Draw(bits.bits, bits.rowBytes, false, [](std::int32_t) { return false; }));
    EXPECT_EQ(takeFirstLine(), expected);
    // The callback is asked with a row number, and true stops the drawing. Stopping at row 2 of 4
    // makes Draw return false, whereas the callback above never stops it.
    EXPECT_FALSE(snapshot.Draw(bits.bits, bits.rowBytes, false, [](std::int32_t row) { return row == 2; }));
}

class RecordedProfiles : public PlainColors {
public:
    void SetConvert(bool convert) override { converts = convert; }
    bool SetProfileByName(ProfileKind kind, const std::string& name) override {
        // The assignment binds tighter than the comma, so the name is stored first and the result
        // is always true.
        return names[kind] = name, true;
    }
    // The overrides that take a file pass its name on to SetProfileByName, so one array shows the
    // profiles however they arrive.
    bool SetRGBProfile(const CFileSpec& file) override {
        return SetProfileByName(kProfileRGB, file.GetName());
    }
    bool SetCMYKProfile(const CFileSpec& file) override {
        return SetProfileByName(kProfileCMYK, file.GetName());
    }
    bool SetGrayProfile(const CFileSpec& file) override {
        return SetProfileByName(kProfileGray, file.GetName());
    }

    bool converts = false;
    std::array<std::string, 4> names;
};

TEST(AllCorrectionsTest, ProfilesOfCopiedSettingsReachTheColorManager) {
    const MemoryStreamFactory factory;
    TestImage image(4, 4);
    RecordedProfiles colors;
    image.SetColorManager(&colors);
    const auto named = [](const char* name) { return CFileSpec(name, 0, 0, false, 0, 0); };
    CImageCorrection correction;
    correction.SetConvert(true);
    correction.SetInputProfile(named("scan"));
    correction.SetRGBProfile(named("wide"));
    correction.SetCMYKProfile(named("press"));
    correction.SetGrayProfile(named("tone"));
    // The setting is a temporary that lives until the end of this statement, so the copy must be
    // complete by then. The names come from four separate setters, and the order in the array
    // shows whether two were mixed up.
    image.CopySettingsFrom(*CSetupHandler::MakeImageSetting(&correction, &image.description));
    EXPECT_TRUE(colors.converts);
    EXPECT_THAT(colors.names, testing::ElementsAre("scan", "wide", "press", "tone"));
}

}  // namespace
