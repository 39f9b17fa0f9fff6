/*
 * Sends short lines of four pixels through the correction stage and looks at what arrives at the
 * end of the chain. A recorder stands at that end and copies the lines into a list owned by the
 * fixture, which outlives the stages. Settings have to be made before a stage is built, since the
 * tables are prepared at that moment; a later change needs another preparation and a
 * reconfiguration. The stage may hold lines back for sharpening, so tests either switch that off
 * or flush before they count.
 */
#include "engine/pipeline/lines/line_correction.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/foundation/streams/stream_memory.h"
#include "engine/pipeline/filters/sharpen_and_blur.h"
#include "engine/pipeline/lines/line_handler.h"
#include "tests/engine/pipeline/image_fixture.h"

namespace {

using Line = std::vector<std::uint16_t>;

// Keeps the lines that reach the end of the chain.
class LineRecorder : public CLineHandler {
public:
    // The list belongs to the caller and must outlive the recorder. The last argument tells the
    // stage in front whether it may pass on mirrored lines.
    LineRecorder(std::int32_t width, std::vector<Line>& lines, bool acceptsMirroredLines = true)
        : CLineHandler(width, nullptr), m_lines(lines) {
        m_acceptsMirroredLines = acceptsMirroredLines;
    }
    ScanStatus ProcessLine(std::uint16_t* line) override {
        // The copy has to come before the buffer is cleared. Clearing it shows up a stage that
        // still relies on a line it has already handed on.
        m_lines.emplace_back(line, line + 3 * m_width);
        // Handlers may overwrite what they get.
        std::fill_n(line, 3 * m_width, std::uint16_t{0});
        return ScanStatus::kOK;
    }

private:
    std::vector<Line>& m_lines;
};

struct LineCorrectionTest : testing::Test {
    TestImage image{4, 10};
    std::vector<Line> lines;

    std::unique_ptr<CLineCorrection> MakeStage(bool acceptsMirroredLines = true) {
        // Has to come first, so that the stage works with tables that match the current settings.
        image.PrepareCorrections();
        return std::make_unique<CLineCorrection>(
            4, image, std::make_unique<LineRecorder>(4, lines, acceptsMirroredLines), nullptr, 0.0f, 1.0f,
            false);
    }
    // The negative amount cancels sharpening. No line is then held back, and tests can look at the
    // result right after passing one in.
    void SwitchSharpeningOff() {
        image.correction.SetApplyUSM(true);
        image.correction.SetUSMAmount(-120);
    }
    static Line MakeGray(std::uint16_t level) { return Line(12, level); }
};

TEST_F(LineCorrectionTest, BringsEveryLineOutInOrder) {
    const std::int32_t delay = image.CreateSharpenFilter(4, 0, 1)->GetDelayLines();
    // Short pictures matter because they may end before the filter has taken in as many lines as
    // it delays.
    for (const std::int32_t count : {1, 2, 10}) {
        lines.clear();
        const auto stage = MakeStage();
        std::int32_t held = 0;
        for (std::int32_t i = 0; i < count; ++i) {
            const Line line = MakeGray(static_cast<std::uint16_t>(5000 + 500 * i));
            // The result is empty while a line is held back, so this counts the lines that brought
            // nothing out.
            held += !stage->ProcessLine(line.data());
        }
        EXPECT_EQ(held, std::min(delay, count));
        EXPECT_EQ(stage->Flush(), ScanStatus::kOK);
        ASSERT_EQ(lines.size(), static_cast<std::size_t>(count));
        for (std::int32_t i = 0; i < count; ++i) {
            // Sharpening moves the levels of such a ramp at its ends only.
            EXPECT_NEAR(lines[i][0], 5000 + 500 * i, 300);
        }
    }
}

TEST_F(LineCorrectionTest, AppliesItsStepsInOrder) {
    SwitchSharpeningOff();
    image.correction.SetGamma(3.0f);
    image.correction.SetLightness(50);
    image.correction.SetSaturation(10);
    const auto stage = MakeStage();
    const Line source{4096, 2000, 100, 16383, 0, 8000, 300, 301, 302, 12000, 12000, 1000};
    EXPECT_EQ(stage->ProcessLine(source.data()), ScanStatus::kOK);

    Line expected = source;
    for (std::size_t i = 0; i < expected.size(); ++i) {
        // The tables for the single colours start at index 1, in the order of the values in a
        // pixel.
        expected[i] = image.correction.GetChannelTable(1 + i % 3)[expected[i]];
    }
    image.correction.ApplyColorCorrection(expected.data(), 12, expected.data());
    // Lightness is told the number of pixels, 4, while the colour correction above is told the
    // number of values, 12.
    image.correction.ApplyLightness(expected.data(), 4);
    // Guards against settings that change nothing, with which the comparison below would prove
    // little.
    EXPECT_NE(expected, source);
    EXPECT_THAT(lines, testing::ElementsAre(expected));
}

TEST_F(LineCorrectionTest, MirrorsWhereTheEndAllowsIt) {
    SwitchSharpeningOff();
    image.description.SetMirror(true);
    const Line source{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12};
    // The pixels change places, but the three values within a pixel keep their order.
    const Line mirrored{10, 11, 12, 7, 8, 9, 4, 5, 6, 1, 2, 3};
    MakeStage()->ProcessLine(source.data());
    MakeStage(false)->ProcessLine(source.data());
    const auto stage = MakeStage();
    // Mirroring needs three things: the setting, an end that accepts it, and permission on the
    // stage. The three lines recorded here have all of them, lack the second, and lack the third.
    stage->SetMirrorAllowed(false);
    stage->ProcessLine(source.data());
    EXPECT_THAT(lines, testing::ElementsAre(mirrored, source, source));
}

TEST_F(LineCorrectionTest, FollowsTheSettingsWhenItIsConfiguredAgain) {
    SwitchSharpeningOff();
    const auto stage = MakeStage();
    const Line line = MakeGray(4096);
    EXPECT_EQ(stage->ProcessLine(line.data()), ScanStatus::kOK);
    CImageCorrection other;
    other.SetGamma(3.0f);
    // These settings take the place of the earlier ones, so sharpening has to be switched off
    // again or the next line could be held back.
    other.SetApplyUSM(true);
    other.SetUSMAmount(-120);
    image.SetCorrection(&other);
    // The tables must be prepared before the stage is configured again, as it takes up the new
    // curve from there.
    image.PrepareCorrections();
    stage->Reconfigure(4, 0, 1);
    EXPECT_EQ(stage->ProcessLine(line.data()), ScanStatus::kOK);
    EXPECT_EQ(lines[0][0], 4096);
    // A quarter of the 14-bit range becomes a half, so this gamma acts as a square root, while the
    // line before it passed unchanged.
    EXPECT_NEAR(lines[1][0], 8192, 2);
}

// Scanners may deliver more than 14 bits.
TEST_F(LineCorrectionTest, LimitsWhatTheSourceDelivers) {
    SwitchSharpeningOff();
    const auto stage = MakeStage();
    Line line = MakeGray(65535);
    line[0] = 100;
    EXPECT_EQ(stage->ProcessLine(line.data()), ScanStatus::kOK);
    EXPECT_EQ(lines[0][0], 100);
    // The largest value of 14 bits is 16383. The limit applies to each value by itself, so the 100
    // beside it stays.
    EXPECT_EQ(lines[0][1], 16383);
}

TEST_F(LineCorrectionTest, GivesRawDataACurveOnly) {
    image.correction.SetGamma(4.0f);
    image.PrepareCorrections();
    CLineCorrection stage(4, image, std::make_unique<LineRecorder>(4, lines), nullptr, 0, 1, true);
    for (std::int32_t i = 0; i < 3; ++i) {
        // An empty result is accepted too, since a line may be held back. The temporary line ends
        // with this statement, so the stage can't go on using its memory.
        EXPECT_EQ(stage.ProcessLine(MakeGray(8000).data()).value_or(ScanStatus::kOK), ScanStatus::kOK);
    }
    EXPECT_EQ(stage.Flush(), ScanStatus::kOK);
    // Despite the gamma of 4 the level stays at 8000.
    EXPECT_THAT(lines, testing::Each(MakeGray(8000)));
    // Needed because the check above would also pass for an empty list.
    EXPECT_EQ(lines.size(), 3u);
}

}  // namespace
