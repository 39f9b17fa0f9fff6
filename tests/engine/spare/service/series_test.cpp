// The measurements beside the run.
#include "engine/rawprocessing/corrections/ccd_calibration_block.h"
#include "engine/spare/service/files/curve_tables.h"
#include "tests/engine/spare/service/light_box_fixture.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Counts for a millisecond of the green lamp, behind the green filter at the middle of an old back's sensor.
constexpr double kGreenResponse = 0.003 * 65535 * 1.5625 / 2.85 * 0.977;

// Each test mounts a simulated back, runs a series on it, and compares the table that the series
// wrote with counts worked out from lamp time, gain and black level. FlickerAt reads the back's
// exposure count, so the back must be mounted before it is called.
class Series : public LightBoxTest {
protected:
    void MountOldBack(int width = 128, int height = 128) {
        Mount(kSensor6M, {.width = width, .height = height});
    }
    // The lamps give too little for that shot, counted from 1.
    CalibrationStep FlickerAt(int shot, float strength) {
        // The count is copied when the step is made, so make the step right before its series.
        // With shot 6 the lamp is weak while five exposures have been added, and the next call of
        // the step after the sixth sets it back to 1. False lets the series go on.
        return {[=, this, before = back->GetExposureCount()](int, const char*) {
            lightBox->SetLampStrength(back->GetExposureCount() == before + shot - 1 ? strength : 1);
            return false;
        }};
    }
    // The rows between the title and the closing title.
    std::vector<std::vector<double>> Numbers(const char* title, const char* closingTitle) const {
        const auto table = Table();
        EXPECT_THAT(table.front(), ElementsAre(title));
        EXPECT_THAT(table.back(), ElementsAre(closingTitle));
        std::vector<std::vector<double>> rows(table.size() - 2);
        // Row i comes from table row i + 1, which leaves both titles out. A cell that holds no
        // number becomes 0, so headings can stay among the rows.
        for (std::size_t i = 0; i < rows.size(); ++i) {
            for (const std::string& cell : table[i + 1])
                rows[i].push_back(std::atof(cell.c_str()));
        }
        return rows;
    }
};

TEST_F(Series, LinearityRaisesOneLampUntilAStepAfterTheSensorIsNearlyFull) {
    MountOldBack();
    ASSERT_TRUE(calibration->MeasureLinearity(1, {}, params));
    const auto rows = Numbers("Linearity", "Linearity done");
    // In this row one lamp alone has a time, 66, and its neighbours stay at 0.
    EXPECT_THAT(std::span(rows[12]).first(5), ElementsAre(12, 0, 3 * 22, 0, 0));
    // 85 codes more make the gain 2.31.
    EXPECT_NEAR(rows[12][6], 66 * kGreenResponse * 2.3096 / 1.5625, 40);
    // The last row but one is the first above 55000, so exactly one more step follows the one that
    // passed the limit.
    EXPECT_GT(rows[rows.size() - 2][6], 55000);
    EXPECT_LT(rows[rows.size() - 3][6], 55000);
    EXPECT_GT(host->FileLength("light12"), 0);
}

TEST_F(Series, Linearity2RepeatsAFrameWhoseLampFlickered) {
    MountOldBack();
    const LightSetting white = Settings().m_Light[kWhiteLight];
    const int before = back->GetExposureCount();
    ASSERT_TRUE(calibration->MeasureLinearity2(FlickerAt(6, 0.9f), Active()));
    const auto rows = Numbers("Linearity2", "Linearity done");
    // The last 1 is the repeat of the weak frame. It costs an exposure but gets no row, so the
    // numbers in the first column still run on without a gap.
    EXPECT_EQ(back->GetExposureCount() - before, 2 + std::ssize(rows) + 1);
    for (std::size_t i = 1; i < rows.size(); ++i) {
        EXPECT_EQ(rows[i][0], i + 1);
        // kGreenResponse is about 105.3, so each step must add about 564 counts. A weak frame left
        // in the table would spoil the differences on both sides of it.
        EXPECT_NEAR(rows[i][2] - rows[i - 1][2], 150 * kGreenResponse / 28, 130);
    }
    EXPECT_GE(rows.back()[2], 20000);
    // The series changes the white light while it runs and must put the caller's setting back.
    EXPECT_EQ(Settings().m_Light[kWhiteLight], white);

    // The empty step doesn't touch the lamp, so it stays dark and the series has to give up.
    lightBox->SetLampStrength(0);
    EXPECT_FALSE(calibration->MeasureLinearity2({}, Active()));
}

TEST_F(Series, Linearity3AndItsTwinForChargeTransferGoUpToSaturation) {
    Mount(kSensor6M, {.width = 200, .height = 400, .transferLoss = 5e-5f});
    // A step must give more than the black level, or the second one never fits.
    Settings().m_Light[kWhiteLight] = {0, 100, 400, 200, 200};
    Settings().m_Light[kRedLight][1] = 300;
    ASSERT_TRUE(calibration->MeasureLinearity3(FlickerAt(5, 0.8f), Active()));
    auto rows = Numbers("Linearity3", "Linearity done");
    // The sum in brackets is 160.8, which makes about 16937 counts over five rows. The flicker at
    // the fifth shot must leave no trace in them.
    EXPECT_NEAR(rows[9][2] - rows[4][2], (150 + 25 / 6.0 + 50 / 7.5) * kGreenResponse, 150);
    EXPECT_GE(rows.back()[2], 65000);

    BeginAnew();
    Settings().m_Light[kRedLight][1] = 300;
    ASSERT_TRUE(calibration->MeasureLinearityCte({}));
    rows = Numbers("LinearityCTE", "LinearityCTE done");
    // The transferLoss mounted above, 5e-5, is 50 parts in a million.
    EXPECT_NEAR(rows[5][5], 50, 3);
    EXPECT_GE(rows.back()[1], 60000);
}

TEST_F(Series, ShadingComparesTwoBandsAtTenLevels) {
    MountOldBack(128, 900);
    // That is the lit frame of the second level.
    ASSERT_TRUE(calibration->MeasureShading(FlickerAt(6, 0.85f)));
    const auto rows = Numbers("Measure shading", "Measure shading done");
    ASSERT_EQ(rows.size(), 10);
    for (const std::vector<double>& row : std::span(rows).first(8)) {
        // Where the first column is 2 the line gives 12452 counts. A frame with 0.85 of the light
        // would miss that by nearly 1900, far more than the 250 allowed.
        EXPECT_NEAR(row[2], 6225.8 * row[0], 250);
        EXPECT_NEAR(row[1] / row[2], 1, 0.003);
    }
    lightBox->SetLampStrength(0);
    EXPECT_FALSE(calibration->MeasureShading({}));
}

TEST_F(Series, WhitePatchesGoIntoTheTableAndTheRecord) {
    MountOldBack(3072, 300);
    Settings().m_Light[kWhiteLight] = {0, 0, 200};
    // Room for the first level and one patch of the second.
    std::vector<std::uint16_t> data(4 * 91);
    PatchSeriesRecord record{.data = data};
    ASSERT_TRUE(calibration->ShootWhiteSeries({}, &params, 2, &record));
    EXPECT_EQ(record.shot, 2);
    EXPECT_EQ(record.gain, 1.5625);
    const auto rows = Numbers("White Shots", "White Shots Done");
    // Five rows come first, then twelve for each level: two of headings and ten of patches. The
    // patches of the first level therefore begin at row 7.
    ASSERT_EQ(rows.size(), 5 + 2 * 12);
    EXPECT_EQ(rows[1][1], 300);
    EXPECT_EQ(rows[6][1 + 5 * 8], 24 + 2882 - 150);
    const std::vector<double>& middle = rows[7 + 4];
    // After the leading cell each of the nine patches takes five cells, four values and a gap, but
    // the last patch has no gap behind it.
    ASSERT_EQ(middle.size(), 1 + 9 * 5 - 1);
    EXPECT_EQ(middle[0], 150 - 50);
    EXPECT_NEAR(middle[1 + 5 * 4 + 1], 100 * kGreenResponse + 740, 30);
    // Both sides mean the second value of the fifth patch in the fifth row. The record counts four
    // values a patch, which gives index 161, and the table five cells after a leading one, which
    // gives cell 22.
    EXPECT_EQ(data[4 * (9 * 4 + 4) + 1], middle[1 + 5 * 4 + 1]);
    // Patch 90 is the first of the second level, which gets twice the light. The ratio is 2 only
    // once the offset of 740 is taken from both.
    EXPECT_NEAR((data[4 * 90 + 1] - 740.0) / (data[1] - 740), 2, 0.01);
    EXPECT_THAT(Log(), HasSubstr("Average RGGB(2,1) = ["));
    // The second patch of level two found no room in the record, and the log has no average for
    // it.
    EXPECT_THAT(Log(), testing::Not(HasSubstr("Average RGGB(2,2)")));

    // No shots to take, or no parameters, is refused.
    EXPECT_FALSE(calibration->ShootWhiteSeries({}, &params, 0, nullptr));
    EXPECT_FALSE(calibration->ShootWhiteSeries({}, nullptr, 1, nullptr));
}

TEST_F(Series, LongDarkFramesGiveTheDarkCurrentOfEachCell) {
    MountOldBack(200, 130);
    std::vector<std::uint16_t> data(100);
    PatchSeriesRecord record{.data = data};
    // False doesn't mean here that nothing was shot: the record and the table checked below come
    // from this very call.
    EXPECT_FALSE(calibration->ShootLongDarkSeries({}, params, &record));
    EXPECT_EQ(record.columns, 3);
    EXPECT_EQ(record.rows, 2);
    // 86 counts a second, until 33000.
    EXPECT_EQ(record.shot, 16);
    // The last cell of the second shot, after 50 seconds: 50 * 55 * 1.5625 is about 4297.
    EXPECT_NEAR(data[6 + 5], 50 * 55 * 1.5625, 30);
    const auto rows = Numbers("Long Dark Shots", "Long Dark Shots Done");
    EXPECT_THAT(rows[2], ElementsAre(25000));
    EXPECT_THAT(rows[3], ElementsAre(0, 30, 0, 94, 0, 158, 0, 0));
    // Each place takes two cells in the table, and the record keeps their difference. Index 3 is
    // the first place of the second row, as there are three columns.
    EXPECT_EQ(rows[5][1] - rows[5][2], data[3]);
}

TEST_F(Series, TheLongDarkSeriesWithAdcFindsItsGainAndGivesTheCodesBack) {
    MountOldBack(200, 130);
    PatchSeriesRecord record;
    ASSERT_TRUE(calibration->ShootLongDarkSeriesWithAdc({}, params, record));
    // The gain is chosen so that 300 seconds of dark current, 55 a second before the gain, reach
    // 36000 counts. That makes about 2.18.
    EXPECT_NEAR(record.gain, 36000.0 / 300 / 55, 0.02);
    EXPECT_EQ(record.shot, 11);
    EXPECT_THAT(Log(), testing::ContainsRegex("ADC Level\\(300\\) = 3[56]... Zero = [5-9]..\n"));
    // About 730 counts, which holds at the usual gain of 1.5625. With the gain of the series left
    // in place it would be over 1000.
    EXPECT_NEAR(calibration->MeasureDarkLevel({}).value(), 22.5 * 20 * 1.5625 + 10 + 17, 3);
}

TEST_F(Series, EachEndsOnACancelAndOnAFailedShotWithItsClosingTitle) {
    MountOldBack(200, 800);
    PatchSeriesRecord record;
    const std::function<bool(const CalibrationStep&)> series[] = {
        [&](auto& step) { return calibration->MeasureLinearity(-1, step, params); },
        [&](auto& step) { return calibration->MeasureLinearity2(step, Active()); },
        [&](auto& step) { return calibration->MeasureLinearity3(step, Active()); },
        [&](auto& step) { return calibration->MeasureLinearityCte(step); },
        [&](auto& step) { return calibration->MeasureShading(step); },
        [&](auto& step) { return calibration->ShootWhiteSeries(step, &params, 3, nullptr); },
        [&](auto& step) { return calibration->ShootLongDarkSeries(step, params, nullptr); },
        [&](auto& step) { return calibration->ShootLongDarkSeriesWithAdc(step, params, record); }};
    // Each series runs twice: an even i cancels it after three exposures, an odd i lets it go on
    // into a shot that fails.
    for (std::size_t i = 0; i < 2 * std::size(series); ++i) {
        const int last = back->GetExposureCount() + 3;
        EXPECT_FALSE(series[i / 2]({[&](int, const char*) {
            if (back->GetExposureCount() < last) return false;
            // The fault lasts, so that a repeated shot can't rescue the series.
            if (i % 2) back->Inject({.kind = Fault::Kind::SenseError, .count = Fault::kForever});
            return i % 2 == 0;
        }})) << i;
        back->ClearFaults();
        // No exposure may follow the cancel or the failure.
        EXPECT_EQ(back->GetExposureCount(), last) << i;
        EXPECT_THAT(Table().back().front(), testing::ContainsRegex(" [dD]one$")) << i;
        // Each series changes the lights, and must restore them on these early ways out, too.
        EXPECT_EQ(Settings().m_Light, CalibrationSettings().m_Light) << i;
    }
}

TEST_F(Series, TheTimingFrameShowsAFlashDuringTheReadout) {
    MountOldBack(3072, 988);
    ASSERT_TRUE(calibration->RecordTiming({}));
    // The lamp burns from row 200 to row 300 of 1000.
    EXPECT_THAT(Log(), HasSubstr(" Timing               = -199.6ms -99.8ms"));
    EXPECT_THAT(calibration->GetRecordedTiming()->m_nTimingMs, ElementsAre(-200, -100));
    // The product is 6240000000, beyond 32 bits, hence the ll on its first factor.
    EXPECT_EQ(calibration->GetRecordedTiming()->m_nDataRate,
              2000ll * 3120 * 1000 / calibration->GetRig().GetTransferTime());
    const FlashTiming flash = FindFlashTiming(calibration->GetShotImage(), Active()).value();
    // A row takes 2 microseconds, so row 200 comes after 0.4 ms. With the offsets of -0.2 and
    // 0.00002 seconds the start is -0.19958, the -199.6ms of the log.
    EXPECT_NEAR((flash.start + 0.2 - 0.00002) / 2e-6, 200, 3);
    EXPECT_NEAR((flash.length + 0.1) / 2e-6, 100, 4);
}

TEST_F(Series, SingleFramesTakeTheirOwnLight) {
    MountOldBack(200, 128);
    EXPECT_NEAR(calibration->MeasureFastBlackLevel().value(), 22.5 * 20 * 1.5625, 3);
    ASSERT_TRUE(calibration->MeasureColourLevels(kGreenLight, {}));
    // The level is a share of full scale: 200 * 105.3 + 740 is about 21802 counts, or 0.333.
    EXPECT_NEAR(calibration->GetLightLevels()[kGreenLight][1], (200 * kGreenResponse + 740) / 65535, 0.002);
    EXPECT_FALSE(files.files.empty()) << "The frame is dumped";

    // Without control a black frame still switches the lamps off, but a white one doesn't switch them on.
    ASSERT_TRUE(calibration->ShootBlackWithoutLightBox({}));
    // This turns the control off and checks in the same step that the black frame had left it on.
    EXPECT_TRUE(std::exchange(Settings().m_bLightBoxControl, false));
    ASSERT_TRUE(calibration->Shoot(CalibrationShot::kWhite, {}));
    EXPECT_THAT(back->GetBody().timings, testing::Each(0));

    const int before = back->GetExposureCount();
    EXPECT_TRUE(calibration->ShootBlankFrame({}));
    EXPECT_TRUE(calibration->Shoot(static_cast<CalibrationShot>(-12), {}));
    // The two calls take four frames between them.
    EXPECT_EQ(back->GetExposureCount() - before, 4);
}

TEST_F(Series, ExtraCurvesAddTheGainModelAndCurvesCanFollowAnOldBacksDefectList) {
    MountOldBack(264, 264);
    ASSERT_TRUE(RunAndFinish());
    CProgress progress;
    ASSERT_EQ(calibration->WriteToBack(progress), BackResult::kOK);
    CCameraBackProtocol& protocol = *camera.GetProtocol();
    // The info is read again after each writing, so that the checks see what the back holds now.
    ASSERT_EQ(protocol.ReadBackInfo(), BackResult::kOK);
    EXPECT_EQ(protocol.GetInfo().curves.values,
              UnpackCurvesFile(host->ReadFile(kCurvesFileName).value())->data);

    ASSERT_TRUE(WriteCurvesToBack(camera, *host, {Active()}, progress));
    ASSERT_EQ(protocol.ReadBackInfo(), BackResult::kOK);
    EXPECT_THAT(protocol.GetInfo().curves.words, ElementsAre(1, 2));

    ASSERT_TRUE(WriteCurvesV2(camera, *host, "Second", {Active()}));
    EXPECT_EQ(UnpackCurvesFile(host->ReadFile("Second").value()).value().kind, 2);

    ASSERT_TRUE(calibration->CalculateCurves({}, true));
    FileBytes curves = host->ReadFile(kCurvesFileName).value();
    EXPECT_EQ(UnpackCurvesFile(curves)->kind, 7);
    // One byte less makes the file unusable, and the writing must fail rather than send it.
    curves.pop_back();
    host->WriteFile(kCurvesFileName, {curves});
    EXPECT_EQ(calibration->WriteToBack(progress), BackResult::kFailed);
}

TEST_F(Series, TheEditionBacksTestLogsEightFramesAndComparesTheGreens) {
    Mount(kSensorEdition, {.width = 200, .height = 200});
    EXPECT_TRUE(calibration->TestCalibration({}));
    const auto table = Table();
    ASSERT_EQ(table.size(), 8);
    EXPECT_THAT(std::span(table[2]).first(2), ElementsAre("Raw", "Green light"));
    // Four raw frames come first, then four Bayer ones in the same order of lights, so rows 2 and
    // 6 are both green.
    EXPECT_THAT(std::span(table[7]).first(2), ElementsAre("Bayer", "Blue light"));
    // The back's own image has no black level.
    EXPECT_NEAR(std::stod(table[6][3]) - std::stod(table[2][3]), 1300, 30);

    // The new light box replaces the first one. Its sensor loses a thousandth of the charge at
    // each transfer, enough to drive the two greens apart.
    lightBox.emplace(*back, SensorTraits{.width = 200, .height = 200, .transferLoss = 1e-3f});
    EXPECT_FALSE(calibration->TestCalibration({})) << "The greens differ";
}

}  // namespace
