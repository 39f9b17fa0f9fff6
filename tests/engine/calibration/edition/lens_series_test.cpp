/*
 * Scripted shots drive the lens calibration series from its first prompt to the written table, and
 * the arithmetic under it is checked separately on synthetic readouts. Each prompt answered yes
 * releases one shot, so the number of stored prompts is both the position in the script and the
 * signal to stop. The fixture installs itself as the global message factory, which is how prompts
 * and errors reach the tests, and removes itself again when it is destroyed.
 */
#include "engine/calibration/lens/lens_series.h"

#include "engine/calibration/lens/lens_tables.h"
#include "engine/foundation/texts/message_factory.h"
#include "engine/foundation/threads/progress.h"
#include "simulators/back/edition_back.h"
#include "tests/support/engine/simulated_back_camera.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// The levels in the prompts fit a reference of 27500: log2(25000 / 27500) is -0.1 f-stop and
// log2(13750 / 27500) is -1.0. With greens of 10000, a red of 25000 just passes and 24999 does
// not.
constexpr CalibrationBlock kRed{25000, 10000, 10000, 1000};
constexpr CalibrationBlock kBlue{1000, 2000, 2000, 13750};

LensShot Shot(const CalibrationBlock& block, std::int32_t focalLength, std::int32_t aperture,
              std::int32_t id = 7) {
    LensShot shot{BlockGrid(200), LensSetting{id, focalLength, aperture}};
    shot.grid.blocks.assign(shot.grid.columns * shot.grid.rows, block);
    return shot;
}

class LensSeriesTest : public SimulatedBackTest, public CMessageFactory {
protected:
    LensSeriesTest() { gMessageFactory = this; }
    ~LensSeriesTest() override { gMessageFactory = nullptr; }

    void ShowText(const char* text) override { errors.push_back(text); }
    bool AskYesNo(const char* text) override {
        prompts.push_back(text);
        // The prompt is stored before it is counted, so with two shots the first two prompts get
        // yes and the third ends the series.
        return prompts.size() <= shotCount;
    }
    std::unique_ptr<CProgress> CreateProgress() override { return nullptr; }

    bool RunSeries(const std::vector<LensShot>& shots) {
        shotCount = shots.size();
        // A refused shot is used up as well, and the retry takes the next one. Capturing before
        // any prompt would wrap the index, and at() would throw.
        return RunLensCalibrationSeries([&] { return shots.at(prompts.size() - 1); }, message);
    }
    std::string GetText() {
        const auto& bytes = files.files.at(File("MarloLens_7.txt").GetFullPath())->GetBytes();
        return {bytes.begin(), bytes.end()};
    }

    std::size_t shotCount = 0;
    std::vector<std::string> prompts, errors;
    std::string message;
};

TEST_F(LensSeriesTest, GuidesThroughAperturesAndFocalLengths) {
    // Six of the eleven shots are accepted. Focal length 36 passes where 35 is expected, but 37
    // does not. The level 859 is five f-stops below 27500, so two below the limit of -3.0, and
    // 55001 is just over the limit of +1.0.
    EXPECT_TRUE(RunSeries({Shot({24999, 10000, 10000, 0}, 35, 30), Shot(kRed, 35, 30), Shot(kBlue, 37, 30),
                           Shot(kBlue, 36, 40), Shot({0, 0, 0, 859}, 35, 30), Shot({0, 0, 0, 55001}, 35, 30),
                           Shot(kBlue, 36, 30), Shot(kRed, 35, 50), Shot(kBlue, 35, 50), Shot(kRed, 70, 30),
                           Shot(kBlue, 70, 30)}));
    EXPECT_THAT(errors, ElementsAre("This shot is not red enough", "Invalid focal length 37 (35 expected)",
                                    "Invalid aperture 4.0 (2.8 expected)",
                                    "This shot is about 2 f-stops too dark", "This shot is too light"));
    EXPECT_EQ(prompts[1],
              "Set lens to minimum full f-stop aperture value and minimum focal length. Mount red filter.");
    EXPECT_EQ(prompts[2], "Last shot level -0.1 f-stop (Range: [-3.0 - 1.0]). Mount blue filter.");
    EXPECT_EQ(prompts[3], "Retry. Mount blue filter.");
    EXPECT_EQ(prompts[7],
              "Last shot level -1.0 f-stop (Range: [-3.0 - 1.0]). Set lens to next aperture / focal length. "
              "Mount red filter.");
    constexpr char beginning[] =
        "/*\n\n\nLensID = 7\nShot=0,  lens=7,  focalLength=35,  aperture=2.8(30),  "
        "status=OK\n\tRGB=24999 10000 0\n\tRetry: This";
    // Focal length 70 at 5.6 is never shot, but the table has an entry for each combination, so
    // that one is filled with zeros.
    for (const char* part : {beginning, "\tVignette data(42)=8192, 0, 8192,",
                             "section (\"vignette_data\") INT16 Lens_7[MAX_VIGNETTE_TABLE_SIZE] = {\n\t2,",
                             "\t35, 70,\t\t\t// List of focal lengths\n\t28, 56,\t\t\t// List of apertures\n",
                             "\t// Focal length: 70, Aperature: 2.8\n\t8192, 0,",
                             "\t// Focal length: 70, Aperature: 5.6\n\t0, 0,"}) {
        EXPECT_THAT(GetText(), HasSubstr(part));
    }

    const std::string table = GetText();
    // The script index comes from the number of prompts, so it has to start again from zero.
    prompts.clear();
    EXPECT_TRUE(RunSeries({Shot(kRed, 35, 30)}));
    EXPECT_EQ(GetText(), table) << "nothing was measured that could replace it";
}

TEST_F(LensSeriesTest, RefusesShotsForAFullTableAndEndsWithAnotherLens) {
    std::vector<LensShot> shots;
    // Ten apertures, 10 to 55, fill the table. Aperture 60 is refused without ending the series;
    // the change to lens 8 ends it, and the ten measured apertures are still written.
    for (std::int32_t aperture = 10; aperture < 60; aperture += 5)
        shots.insert(shots.end(), {Shot(kRed, 35, aperture), Shot(kBlue, 35, aperture)});
    shots.insert(shots.end(), {Shot(kRed, 35, 60), Shot(kRed, 35, 60, 8)});
    EXPECT_FALSE(RunSeries(shots));
    EXPECT_THAT(errors, ElementsAre("The lens table is full"));
    EXPECT_EQ(message, "Lens changed 7 --> 8");
    EXPECT_THAT(GetText(), HasSubstr("\t10,\t\t\t// Number of apertures"));
}

TEST_F(LensSeriesTest, MeasuresTheSimulatedBack) {
    Attach<CSimulatedEditionBack>().SetLens(7, 50);
    shotCount = 1;
    camera.RunLensCalibration(planes, CaptureLensCalibrationSeries);
    EXPECT_THAT(GetText(),
                HasSubstr("Shot=0,  lens=7,  focalLength=50,  aperture=5.6(50),  status=OK\n\tRGB="));
    EXPECT_THAT(back->GetMalformedCommands(), testing::IsEmpty());
}

TEST(LensTables, BlocksAreMeansAboveBlackWithoutHotPixels) {
    std::vector<std::uint16_t> readout(4012 * 2684);
    for (std::int32_t i = 0; i < std::ssize(readout); ++i) {
        const std::int32_t x = i % 4012, y = i / 4012;
        // Columns from 3950 on hold only black and every 97th sample is hot, so including either
        // would shift the means.
        readout[i] = static_cast<std::uint16_t>(1448 + (x >= 3950     ? 0
                                                        : i % 97 == 0 ? 50000
                                                                      : 1000 * (1 + 2 * (y % 2) + x % 2)));
    }
    // The odd size makes neighbouring blocks start on different positions of the 2 x 2 colour
    // cell. The cut between the two Add calls falls 1011 samples into row 249, so unfinished rows
    // and blocks must carry over.
    for (const std::int32_t size : {10, 7}) {
        CBlockReducer reducer(4012, size);
        reducer.Add(std::span(readout).first(999'999));
        reducer.Add(std::span(readout).subspan(999'999));
        const BlockGrid grid = reducer.TakeGrid().value();
        EXPECT_EQ(std::ranges::count(grid.blocks, CalibrationBlock{1000, 2000, 3000, 4000}),
                  (3876 / size) * (2584 / size));
    }
}

TEST(LensTables, FindFallOffAndDiffusion) {
    // A gain of 1.0 is 8192, taken from the first value. 1100 would need less than 1.0 and stays
    // at 8192, 500 doubles it, 0 repeats the gain before it, 800 may not lower it again, and 100
    // would need ten times but stops at four, 32768.
    EXPECT_THAT(VignetteGainsFromProfile(std::array<std::int64_t, 6>{1000, 1100, 500, 0, 800, 100}),
                ElementsAre(8192, 8192, 16384, 16384, 16384, 32768));
    BlockGrid red(10), blue(10);
    for (std::int32_t i = 0; i < 387 * 258; ++i) {
        const std::int32_t x = i % 387 - 193, y = i / 387 - 129;
        // The greens differ by 1/16 of red less, and by 1/32 of blue more.
        const auto level = static_cast<std::uint16_t>(x * x + y * y < 2622 ? 16000 : 8000);
        red.blocks.push_back({32000, 3000, 5000, 0});
        blue.blocks.push_back({0, static_cast<std::uint16_t>(level / 8 + level / 32),
                               static_cast<std::uint16_t>(level / 8), level});
    }
    const std::vector<std::uint16_t> vignetting = ComputeVignetteTable(blue);
    EXPECT_THAT(std::span(vignetting).first(4), ElementsAre(8192, 8192, 16384, 0));

    for (std::int32_t i = 0; i < 387 * 258; ++i)
        red.blocks[i][2] -= i / 387;
    // The result is three pairs of offset and slope: red, the mean of both, and blue. Offsets are
    // scaled by 8192, so 1/16 is about 512 and 1/32 is 256. Slopes are scaled by 2^30, so 1 /
    // 320000 is 3355, negative in 16-bit two's complement.
    const std::vector<std::uint16_t> table = ComputeDiffusionTable(red, blue);
    // A slope of -1 / 320000 in each row of the readout, from row 55 on.
    const std::array expected{513, 65536 - 3355, 384, 65536 - 1677, 256, 0};
    for (std::size_t i = 0; i < 6; ++i)
        EXPECT_NEAR(table[i], expected[i], 1) << i;
    EXPECT_THAT((std::array{ApertureValueToNominalFNumber(2), ApertureValueToNominalFNumber(73),
                            ApertureValueToNominalFNumber(200)}),
                ElementsAre(10, 135, 1070));
}

}  // namespace
