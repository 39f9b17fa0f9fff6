// The run and the finish, on small sensors.
#include <climits>

#include "engine/calibration/edition/pixel_correction.h"
#include "engine/rawprocessing/records/ccd_calibration.h"
#include "engine/rawprocessing/records/color_calibration.h"
#include "tests/engine/spare/service/light_box_fixture.h"

namespace {

using testing::HasSubstr;
using testing::IsEmpty;

// Runs calibrations on small simulated sensors and checks the defect map, gains, light levels,
// logs and files they leave. EachSensor repeats its tests for six variants, while EachFamily takes
// three of them and moves a cancel, a failed shot or a full disk through a calibration one
// position at a time. The remaining fixture tests mount a single variant and look at one
// behaviour, often by changing the lamps, the temperature or the back's answers during a run. A
// run collects the frames, ContinueCalibration adds a round, and the finish turns them into
// results. The last test needs no back and exercises the host's file handling.
const SensorTraits kSmall{.width = 640, .height = 480, .flaws = GetUsualFlaws()};
// The edition back's file test looks for this dead pixel by its position, so the two have to
// change together.
const SensorTraits kTiny{.width = 264, .height = 264, .flaws = {SensorFlaw::DeadPixel(150, 140)}};

TEST_P(EachSensor, HasItsFlawsFoundAndItsGainsEvenedOut) {
    Mount(GetParam(), kSmall);
    Settings().m_bAdjustLight = true;
    ASSERT_TRUE(Run()) << Log();
    ASSERT_TRUE(calibration->ContinueCalibration(&params, {}));
    ASSERT_EQ(calibration->GetRoundCount(), 2) << Log();
    EXPECT_THAT(Log(), testing::Not(HasSubstr("Redo shot")));
    EXPECT_NEAR(calibration->GetBlackLevel(), GetParam() == kSensorEdition ? 1000 : 1100, 100);
    // White gets 0.033 on top of this, which makes 0.043 for variants up to kSensorOld16M and
    // 0.063 above.
    const double offset = GetParam() > kSensorOld16M ? 0.03 : 0.01;
    EXPECT_NEAR(calibration->GetLightLevels()[kWhiteLight][1], 0.333, 0.033 + offset);
    EXPECT_NEAR(calibration->GetLightLevels()[kRedLight][0], 0.333, offset);

    ASSERT_TRUE(calibration->FinishCalibration({})) << Log();
    EXPECT_THAT(FindWrongMarks(), IsEmpty()) << Log();
    EXPECT_THAT(Log(), HasSubstr("The sensor is OK"));
    EXPECT_EQ(calibration->GetFailureCode(), CalibrationFailure::kNone);
    // A gain has to be the inverse of the pixel's sensitivity, so their product should be the same
    // all over the sensor, whatever its absolute value.
    const auto evened = [&](int x, int y) {
        return calibration->GetFlatImage().At(x, y) * lightBox->GetSensor().GetSensitivity(x, y);
    };
    // The points run from (84, 60) to (556, 414) and miss the usual flaws. Each x leaves 4 when
    // divided by 8, while the flawed columns 200, 351 and 470 leave 0, 7 and 6; at x = 300 the row
    // is 222, not the dead pixel's 140.
    for (int i = 0; i < 60; ++i)
        ASSERT_NEAR(evened(84 + 8 * i, 60 + 6 * i) / evened(322, 240), 1, 0.012) << i;
    EXPECT_THAT(back->GetMalformedCommands(), IsEmpty());
}

TEST_P(EachSensor, PassesWithTheDefaultSettings) {
    Mount(GetParam(), kSmall);
    // Also discards the four black shots that Reopen has set.
    Settings() = {};
    int last = 0;
    ASSERT_TRUE(Run({[&](int position, const char* title) {
        // Calls without a title are mere polls, so the position is taken from titled steps.
        if (title) last = position;
        return false;
    }})) << Log();
    EXPECT_GT(last, 900);
    ASSERT_TRUE(calibration->FinishCalibration({})) << Log();
    EXPECT_THAT(FindWrongMarks(), IsEmpty()) << Log();
    EXPECT_THAT(Log(), HasSubstr("The sensor is OK"));
}

TEST_P(EachSensor, HasNoOffsetLeftInTheFramesThatMakeItsGains) {
    Mount(GetParam(), kTiny);
    ASSERT_TRUE(Run()) << Log();
    // With the lamps off, the white shot holds nothing but offset. The black level is about a
    // thousand, so means below 50 show that it has been subtracted from the frame.
    lightBox->SetLampStrength(0);
    ASSERT_TRUE(calibration->Shoot(CalibrationShot::kWhite, {}));
    EXPECT_LT(std::ranges::max(RegionPhases(calibration->GetShotImage(), Active())), 50);
}

TEST_P(EachSensor, IsRefusedForTooManyColumns) {
    SensorTraits sensor{.width = 640, .height = 264};
    // A variant added to the suite needs its own entry here, since this number is the divisor for
    // the column spacing below.
    const int allowed = std::map<int, int>{{1, 12}, {2, 12}, {3, 15}, {4, 15}, {6, 20}, {7, 10}}[GetParam()];
    // Makes one column more than is allowed. For 12 the spacing is 520 / 12 = 43, so 13 columns
    // run from 100 to 616, within the width of 640.
    for (int i = 0; i <= allowed; ++i)
        sensor.flaws.push_back(
            {100 + 520 / allowed * i, 0, SensorFlaw::kToTheEnd, GetParam() <= kSensor6M ? 0 : 0.96f});
    Mount(GetParam(), sensor);
    // A refused sensor is still a completed calibration: run and finish succeed, and the refusal
    // shows in the log and the failure code.
    ASSERT_TRUE(RunAndFinish()) << Log();
    EXPECT_EQ(calibration->GetDefects().GetSummary().m_szSummary,
              GetParam() <= kSensor6M ? "Too many row defects" : "Too many defect columns ")
        << Log();
    EXPECT_THAT(Log(), HasSubstr("The sensor is   N O T   OK !!"));
    EXPECT_EQ(calibration->GetFailureCode(), CalibrationFailure::kDefects);
}

TEST_P(EachSensor, GivesUpWhenLightLeaksIn) {
    Mount(GetParam(), kTiny);
    lightBox->SetStrayLight(0.3f);
    EXPECT_FALSE(Run());
    // The run has to stop at its first frames, before it spends time on a whole series.
    EXPECT_LE(back->GetExposureCount(), 2);
}

INSTANTIATE_TEST_SUITE_P(Variants, EachSensor, testing::Values(1, 2, 3, 4, 6, 7));

class EachFamily : public EachSensor {
protected:
    // Calibrates once for each number of a fault, until the fault no longer strikes. Returns that number.
    int Sweep(const std::function<bool(int number)>& calibrate) {
        Mount(GetParam(), {.width = 128, .height = 72});
        // Each number starts with an empty folder and a new host, so a file from the previous
        // attempt cannot pass for a new one, and the host's write count starts at 0.
        for (int number = 0;; ++number) {
            BeginAnew();
            Settings().m_nNumBlackShots = 2;
            Settings().m_bAdjustLight = true;
            const bool isDone = calibrate(number);
            // The gain file has to exist exactly when the calibration reports success; an absent
            // file has length 0.
            EXPECT_EQ(host->FileLength(kGainFile) > 0, isDone) << number;
            EXPECT_EQ(host->FileLength(kPixelFile) > 0, isDone && GetParam() == kSensor6M) << number;
            // The limit ends the sweep if a fault strikes at whatever number. The 201 returned
            // then does not match the caller's count, so the test fails instead of hanging.
            if (isDone || number > 200) return number;
        }
    }
};

TEST_P(EachFamily, ACancelAtAnyTitleOrJustAfterItLeavesNoGainFile) {
    int titles = 0;
    const int end = Sweep([&](int number) {
        titles = 0;
        // Even numbers cancel at a title, odd ones at the call after it. Number 4 cancels at the
        // third title; number 5 lets the third title pass and cancels at the next call, be it a
        // poll or another title.
        const bool waitsForPoll = number % 2 != 0;
        bool isCancelled = false;
        const bool isDone = RunAndFinish({[&](int, const char* title) {
            // Once a step has returned true, it must not be called again.
            EXPECT_FALSE(isCancelled);
            titles += title != nullptr;
            return isCancelled = titles > number / 2 && !(waitsForPoll && title && titles == number / 2 + 1);
        }});
        // A cancelled calibration must not report success, and one that was not cancelled must not
        // fail.
        EXPECT_NE(isDone, isCancelled) << number << Log();
        return isDone;
    });
    // With 10 titles, number 18 cancels at the tenth. Number 19 lets it pass and finds no later
    // call to cancel, so it succeeds: 2 * 10 - 1. A poll after the last title would shift the end.
    EXPECT_EQ(end, 2 * titles - 1);
}

TEST_P(EachFamily, AnyFailedShotLeavesNoGainFile) {
    int shots = 0;
    const int end = Sweep([&](int number) {
        const int before = back->GetExposureCount();
        const bool isDone = RunAndFinish({[&](int, const char*) {
            // The back recovers for the next shot, which must not hide the failure.
            shots = back->GetExposureCount() - before;
            // Number 0 spoils the first exposure, number 1 the second. The fault goes in while
            // that shot is in progress and is cleared as soon as a further exposure is counted.
            if (shots == number + 1)
                back->Inject({.kind = Fault::Kind::SenseError,
                              .count = Fault::kForever,
                              .opcode = GetParam() == kSensor6M ? 0x08 : 0x28});
            if (shots > number + 1) back->ClearFaults();
            return false;
        }});
        // A calibration that gives up at the failed shot does not reach the clearing in the step,
        // so it is done here before the next attempt.
        back->ClearFaults();
        return isDone;
    });
    // If a calibration takes 20 exposures, numbers 0 to 19 each spoil one. Number 20 waits for a
    // 21st that does not come, so the calibration succeeds.
    EXPECT_EQ(end, shots);
}

TEST_P(EachFamily, ADiskThatFillsUpAtAnyFileLeavesNoGainFile) {
    const int end = Sweep([&](int number) {
        // Set after BeginAnew, which has just made a new host without a limit.
        host->possibleWrites = number;
        return RunAndFinish();
    });
    // If a calibration writes 6 files, limits 0 to 5 each refuse one of them and 6 is the first
    // that suffices, so the end equals the writes of the last attempt.
    EXPECT_EQ(end, host->writes);
}

TEST_P(EachFamily, AWriteBackThatBreaksOffOrReadsOtherDataIsNoSuccess) {
    struct Canceller : CProgress {
        // With left at n, the first n checks pass and the next one cancels.
        bool CheckCancel() override { return left-- <= 0; }
        int left = INT_MAX;
    } progress;
    Mount(GetParam(), kTiny);
    ASSERT_TRUE(RunAndFinish()) << Log();
    ASSERT_EQ(calibration->WriteToBack(progress), BackResult::kOK);
    // The difference is the number of checks in a complete write. With 5 checks, left takes the
    // values 4 down to 0, so the write is cancelled at the last check first and at the first check
    // last.
    for (int checks = INT_MAX - progress.left; checks-- > 0; Sleep(1000)) {
        progress.left = checks;
        EXPECT_EQ(calibration->WriteToBack(progress), BackResult::kCancelled) << checks;
    }

    // The cancelled writes have used left up; without a new start the next ones would be cancelled
    // too.
    progress.left = INT_MAX;
    const std::size_t before = back->GetCommandCount();
    ASSERT_EQ(calibration->WriteToBack(progress), BackResult::kOK);
    // Counts the commands of one complete write, then lets ever fewer of them through before the
    // fault sets in, from all but the last down to none.
    for (std::size_t commands = back->GetCommandCount() - before; commands-- > 0; Sleep(1000)) {
        back->Inject({.kind = Fault::Kind::SenseError, .after = commands, .count = Fault::kForever});
        EXPECT_NE(calibration->WriteToBack(progress), BackResult::kOK) << commands;
        back->ClearFaults();
    }

    // Changes one bit in long answers alone, so status answers stay intact and the write itself
    // goes through. Just the comparison with the data read back can notice it.
    back->SetAnswerFilter([](std::uint8_t, std::span<std::uint8_t> answer) {
        if (answer.size() > 10000) answer[5000] ^= 4;
    });
    // The edition back cannot be read back.
    EXPECT_EQ(calibration->WriteToBack(progress),
              GetParam() == kSensorEdition ? BackResult::kOK : BackResult::kFailed);
    EXPECT_THAT(back->GetMalformedCommands(), IsEmpty());
}

INSTANTIATE_TEST_SUITE_P(Variants, EachFamily, testing::Values(2, 4, 7));

TEST_F(LightBoxTest, AnOldBacksGainIsAdjustedAndItsOffsetFollows) {
    Mount(kSensor6M, kTiny);
    // New lamps need a gain of 1.39.
    lightBox->SetLampStrength(0.6f);
    ASSERT_TRUE(Run()) << Log();
    // At 0.6 of the strength the gain has to rise to 1.39 / 0.6, about 2.32.
    EXPECT_NEAR((CCameraBackParams{kSensor6M, calibration->GetAdcCodes()}.DecodeGainOffset().gain),
                1.39 / 0.6, 0.03);
    // The dark level has to stay near 1100 although the gain has changed, which it does if the
    // offset code is adjusted along with it.
    EXPECT_NEAR(calibration->MeasureDarkLevel({}).value(), 1100, 35);

    // No gain can make up for dark lamps, so the run has to fail.
    lightBox->SetLampStrength(0);
    EXPECT_FALSE(Run());
}

TEST_F(LightBoxTest, ALampThatIsTooBrightIsTurnedDown) {
    Mount(kSensor6M, kTiny);
    Settings().m_Light[kRedLight][1] = 250;
    ASSERT_TRUE(calibration->AdjustLight(false, std::array{kRedLight}, {}));
    EXPECT_NEAR(calibration->GetLightLevels()[kRedLight][0], 0.35, 0.02);
    // The adjustment writes its result into the settings: 250 comes down to about 111, or 0.44 of
    // what it was.
    EXPECT_NEAR(Settings().m_Light[kRedLight][1], 111, 5);
}

TEST_F(LightBoxTest, ARoundWithDriftedLightIsShotAgainAndScaled) {
    Mount(kSensor6M, kTiny);
    ASSERT_TRUE(Run());
    const LightLevels first = calibration->GetLightLevels()[kWhiteLight];
    lightBox->SetLampStrength(1.03f);
    const int before = back->GetExposureCount();
    ASSERT_TRUE(calibration->ContinueCalibration(nullptr, {}));
    EXPECT_EQ(back->GetExposureCount() - before, 12);
    // The lamps are 1.03 times as bright, and 1 / 1.03 is 0.97.
    EXPECT_THAT(Log(), HasSubstr("RGGB Scale = 0.97"));
    EXPECT_EQ(calibration->GetRoundCount(), 2);
    // The recorded levels are those after scaling and so match the first round, while the white
    // frame below still shows the brighter light.
    EXPECT_TRUE(IsPatchNear(calibration->GetLightLevels()[kWhiteLight], first, 0.0005));
    EXPECT_NEAR(ToLevels(RegionPhases(calibration->GetShotImage(), Active()))[0], 1.03 * first[0], 0.002)
        << "The white frame is back";

    int frames = 0;
    calibration->VisitSeriesFrames(
        [&](LightColour colour, int round) { frames += host->LoadSeriesFrame(colour, round); });
    // Two rounds of white, red, green and blue, so the repeated shots have replaced frames and
    // added none.
    EXPECT_EQ(frames, 8);
}

TEST_F(LightBoxTest, WithoutAValidRoundOrRoomForTheCellsNothingIsFinished) {
    Mount(kSensor16M, kTiny);
    lightBox->SetLampStrength(0.5f);
    // The run itself succeeds in weak light; that its round is not valid comes out at the finish.
    ASSERT_TRUE(Run());
    EXPECT_FALSE(calibration->FinishCalibration({}));
    EXPECT_EQ(calibration->GetMessage(), "No valid shots !");

    lightBox->SetLampStrength(1);
    ASSERT_TRUE(calibration->ContinueCalibration(nullptr, {}));
    // Without cells the finish fails before it writes a gain file, but the series stays usable:
    // with 7 cells it succeeds and no new shot is needed.
    Settings().m_nCellCount = 0;
    EXPECT_FALSE(calibration->FinishCalibration({}));
    EXPECT_EQ(host->FileLength(kGainFile), 0);
    Settings().m_nCellCount = 7;
    EXPECT_TRUE(calibration->FinishCalibration({}));
    EXPECT_THAT(FindWrongMarks(), IsEmpty());
}

TEST_F(LightBoxTest, ANoisySensorIsOnlyFinishedOnRequest) {
    Mount(kSensor22M, {.width = 320, .height = 320, .darkSpread = 0.9f});
    EXPECT_FALSE(RunAndFinish());
    EXPECT_EQ(calibration->GetMessage(), "Too noisy !");
    // Lengths cannot be negative, so a sum of 0 means that neither file holds anything.
    EXPECT_EQ(host->FileLength(kGainFile) + host->FileLength(kCurvesFileName), 0);
    // The last argument overrides the refusal. It works on the frames already taken, so the
    // refusal must not discard them.
    EXPECT_TRUE(calibration->FinishCalibration({}, false, true));
}

TEST_F(LightBoxTest, LostChargeRefusesAnOldSensorUnlessItsCurvesReturnIt) {
    Mount(kSensor6M, {.width = 640, .height = 480, .transferLoss = 3e-5f});
    Settings().m_bCalculateCurves = false;
    ASSERT_TRUE(RunAndFinish());
    // A loss of 3e-5 leaves an efficiency of 1 - 0.00003 = 0.99997; the pattern also admits
    // 0.99996.
    EXPECT_THAT(Log(), testing::ContainsRegex("Transfer Efficiency: 0.9999[67]. - NOT Accepted"));
    EXPECT_EQ(calibration->GetFailureCode(), CalibrationFailure::kChargeTransferOrBalance);

    // Makes a new calibration with new settings, so the curves switched off above no longer are.
    BeginAnew();
    ASSERT_TRUE(RunAndFinish());
    EXPECT_EQ(calibration->GetFailureCode(), CalibrationFailure::kNone) << Log();
}

TEST_F(LightBoxTest, ABankBacksRecordGetsWhatWasMeasuredOfItsSensor) {
    // Exchanges the sensor but keeps the back and the raw processor's frame from Mount. The
    // sensors passed in therefore need the same 264 x 264 pixels as kTiny.
    const auto measure = [&](const SensorTraits& sensor) {
        lightBox.emplace(*back, sensor);
        BeginAnew();
        EXPECT_TRUE(RunAndFinish()) << Log();
        CY58_ColorCalibration record;
        // It reads all, and then objects to the sensor's size.
        record.Unpack(host->ReadFile(kCurvesFileName).value(), false);
        return record;
    };
    Mount(kSensor16M, kTiny);
    const CY58_ColorCalibration leaking = measure({.width = 264, .height = 264, .diffusion = 0.01f});
    EXPECT_NEAR(leaking.GetD()[1], 0.01, 0.001);
    EXPECT_NEAR(leaking.GetD()[7], 0.01, 0.001);
    EXPECT_EQ(leaking.GetHeader().auxiliary, CSimulatedLightBox::kNumber);
    EXPECT_EQ(leaking.GetSerial(), back->GetSerial());
    EXPECT_NEAR(measure({.width = 264, .height = 264, .transferLoss = 2e-5f}).GetK()[1], 2e-5, 2e-6);
}

TEST_F(LightBoxTest, TheEditionBacksFileUndoesTheDiffusionAndListsTheDefects) {
    Mount(kSensorEdition, {.width = 264, .height = 264, .flaws = kTiny.flaws, .diffusion = 0.01f});
    ASSERT_TRUE(RunAndFinish()) << Log();
    CBackPixelCorrection data;
    // The kernel takes back 0.01 from each of the two vertical neighbours, together -0.02. In
    // units of 1/16384 that is -328.
    ASSERT_TRUE(data.Read(host->ReadFile(kGainFile).value()));
    // Some of it passes for charge that was left behind, so only the sum is right.
    EXPECT_NEAR(data.GetKernels(100)[0].up + data.GetKernels(100)[0].down, -0.02 * 16384, 30);
    // The file counts rows from 44 and columns from 60, so the dead pixel at (150, 140) is found
    // in row 96 at column 90.
    EXPECT_THAT(data.GetDefects(140 - 44), testing::ElementsAre(PixelDefect{150 - 60, 0xFF}));
    EXPECT_EQ(data.GetHeader().temperature, 24 * 256);
    // Two bytes for each of the 264 x 264 samples, 139392 in all.
    EXPECT_EQ(host->FileLength("GDump.raw"), 2 * 264 * 264);
}

TEST_F(LightBoxTest, TheTiltIsWhatChangesSidesWhenTheBackIsTurned) {
    Mount(kSensor6M, {.width = 700, .height = 700});
    int instructions = 0;
    ASSERT_TRUE(calibration->MeasureLightBoxTilt({[&](int position, const char*) {
        instructions += position == CalibrationStep::kInstruction;
        return false;
    }}));
    // The operator is called upon twice, because the tilt needs measurements with the back in two
    // positions.
    EXPECT_EQ(instructions, 2);
    EXPECT_THAT(Settings().m_LightModel.m_fLightSlopes, testing::Each(testing::FloatNear(0, 2e-4f)));

    // Top, left, bottom and right: the sensor is brighter at its top, and the light at first on its left.
    const auto ratios = [](double left) {
        return EdgeRatios{{{1.2, 1.2, 1.2}, {left, 1, 1}, {1, 1, 1}, {2 - left, 1, 1}}};
    };
    // The top's 1.2 is the same in both positions, so it belongs to the sensor and gives no slope.
    // The left falls from 1.04 to 0.96 while the right rises by as much, so it belongs to the
    // light and gives 0.02.
    EXPECT_THAT(ComputeLightSlopes(ratios(1.04), ratios(0.96)),
                testing::ElementsAre(testing::FloatNear(0.02f, 1e-6f), 0, 0, 0, 0, 0));
}

TEST_F(LightBoxTest, ASecondRunAndASecondFinishUseTheStoredFiles) {
    Mount(kSensorOld16M, kSmall);
    ASSERT_TRUE(RunAndFinish());
    // Returns a copy, since Reopen destroys the calibration whose image the row points into.
    const auto getGains = [&] {
        const std::uint16_t* row = calibration->GetFlatImage().Row(240);
        return std::vector(row + 100, row + 540);
    };
    const std::vector<std::uint16_t> gains = getGains();

    Reopen();
    // Clears the gains first, so that the equal ones below can only come from the second finish.
    calibration->ResetFlat();
    ASSERT_TRUE(calibration->LoadStoredResults(kBackName));
    EXPECT_EQ(calibration->GetRoundCount(), 1);
    EXPECT_TRUE(calibration->GetDefects().IsDefect(411, 333));
    ASSERT_TRUE(calibration->FinishCalibration({}));
    EXPECT_EQ(getGains(), gains);

    Reopen();
    Settings().m_bAdjustADC = false;
    const int before = back->GetExposureCount();
    ASSERT_TRUE(Run());
    // With the converter's adjustment switched off and files in the folder, the second run needs
    // no more than 4 exposures.
    EXPECT_EQ(back->GetExposureCount() - before, 4);
    EXPECT_THAT(Log(), HasSubstr("  CalculateCurves  = False"));
    EXPECT_TRUE(calibration->GetDefects().IsDefect(95, 77));
}

TEST_F(LightBoxTest, AListedColumnIsLeftAlone) {
    Mount(kSensor16M,
          {.width = 264,
           .height = 264,
           .flaws = {{120, 0, SensorFlaw::kToTheEnd, 0.97f}, {180, 0, SensorFlaw::kToTheEnd, 0.97f}}});
    // The list is plain text. Columns 120 and 180 have the same flaw, so the entry alone makes the
    // difference between them.
    host->WriteFile("PositiveColumnList.txt", {FileBytes{'1', '2', '0'}});
    ASSERT_TRUE(RunAndFinish());
    EXPECT_THAT(Log(), HasSubstr("Bad Column 120 0 Ignored"));
    EXPECT_EQ(calibration->GetDefects().GetColumnCount(120), 0);
    EXPECT_TRUE(calibration->GetDefects().IsBadColumn(180, 0));
}

TEST_F(LightBoxTest, AStreakMakesTheSeriesStartAgainAndManyHotPixelsAreCountedAnew) {
    // The streak in column 600 lies apart from the bright points, which take columns 50 to 549.
    // Points in neighbouring columns are 7 or 53 rows apart, so no two touch; point 2000 begins a
    // fifth band at (50, 440), still inside the 480 rows.
    SensorTraits sensor{.width = 640, .height = 480, .flaws = {{600, 400, 10, 1, 3000}}};
    // Between the two thresholds for a bright point.
    for (int i = 0; i < 2001; ++i)
        sensor.flaws.push_back({50 + i % 500, 40 + i / 500 * 100 + i % 500 * 7 % 60, 1, 1, 900});
    Mount(kSensor16M, sensor);
    Settings().m_bCalculateCurves = false;
    ASSERT_TRUE(Run());
    EXPECT_THAT(Log(), HasSubstr("RETRY\nBad retry-column 600\n"));
    // The first count finds all 2001 points; the second, with the higher threshold, finds none of
    // them.
    EXPECT_THAT(Log(), HasSubstr("fBPnt250_7 = 2001\nTesting Dark Field Bright Point\n0 points found"));
}

TEST_F(LightBoxTest, AnEditionBackThatHangsIsRestartedOnceAndShootsAgain) {
    Mount(kSensorEdition, kTiny);
    // The filter below looks for the restart in the trace, so tracing has to begin before the
    // shot.
    back->StartTrace();
    back->SetAnswerFilter([&](std::uint8_t opcode, std::span<std::uint8_t> answer) {
        const auto restarts = std::ranges::count(back->GetTrace(), 0xD0,
                                                 [](const TracedCommand& command) { return command.cdb[0]; });
        // The back hangs from its first exposure until the restart command appears in the trace,
        // so the second exposure can succeed.
        if (opcode == 0xDF && back->GetExposureCount() == 1 && restarts == 0) answer[0] = 8;
    });
    EXPECT_TRUE(calibration->Shoot(CalibrationShot::kWhite, {}));
    EXPECT_EQ(back->GetExposureCount(), 2);

    // Two exposures have been made, so this strikes from the third on, and a restart does not end
    // it. The shot has to fail instead of restarting again and again.
    back->SetAnswerFilter([&](std::uint8_t opcode, std::span<std::uint8_t> answer) {
        if (opcode == 0xDF && back->GetExposureCount() > 2) answer[0] = 8;
    });
    EXPECT_FALSE(calibration->Shoot(CalibrationShot::kWhite, {}));
}

TEST_F(LightBoxTest, TheCamerasGainsGoToTheirPlacesInTheReadout) {
    Mount(kSensor16M, kTiny);
    std::ranges::fill(camera.GetRawProcessor()->GetGainPlane(), 0xA000);
    std::ranges::copy(std::array{0x4000, 0}, camera.GetRawProcessor()->GetPlaneRow(RawPlane::kGain, 6) + 3);
    calibration->LoadFlatFromProcessor();
    calibration->InstallFlatGains();
    // Gains are stored as inverses: 0x4000 / 0xA000 is 0.4, and 0.4 * 65536 gives 26214. The
    // 0x4000 would give 65536 and is held at 0xFFFF; a gain of 0 stays 0.
    EXPECT_THAT(std::span(&calibration->GetShotImage().At(36, 28), 4),
                testing::ElementsAre(0x8000, 0xFFFF, 0, 26214));
}

TEST_F(LightBoxTest, AWarmSensorCoolsDownForAQuarterOfAnHour) {
    Mount(kSensor16M, kTiny);
    back->SetTemperature(29);
    std::uint64_t coolSince = 0;
    std::uint64_t lastWait = 0;
    int polls = 0;
    ASSERT_TRUE(Run({[&](int, const char* title) {
        if (!title || title != std::string("Cool down")) return false;
        lastWait = GetTickCount64();
        // The comma joins both actions under the condition, so the time is noted at the tenth poll
        // and not at each one.
        if (++polls == 10) back->SetTemperature(28), coolSince = lastWait;
        return false;
    }}));
    // The 900 000 ms, 15 minutes, count from the moment the sensor is cool, not from the start of
    // the wait.
    EXPECT_NEAR(lastWait - coolSince, 900'000, 1000);
    EXPECT_THAT(Log(), HasSubstr(" Cool down to 28 ("));
}

TEST_F(LightBoxTest, TheWaitForATemperatureLogsEachChangeAndGivesUpWhenNoneComes) {
    Mount(kSensor16M, kTiny);
    back->SetTemperature(31);
    const std::uint64_t start = GetTickCount64();
    const CalibrationStep cooling([&](int, const char*) {
        // One degree is lost every 600 seconds, down to 29 and no further.
        back->SetTemperature(std::max(31 - static_cast<int>((GetTickCount64() - start) / 600'000), 29));
        return false;
    });
    EXPECT_TRUE(calibration->GetRig().WaitForTemperature(29, cooling));
    using Row = std::vector<std::string>;
    EXPECT_THAT(Table(), testing::ElementsAre(Row{"0", "31"}, Row{"600", "30"}, Row{"1200", "29"}));

    EXPECT_FALSE(calibration->GetRig().WaitForTemperature(28, cooling));
    // The temperature last changed 1200 seconds after the start, and the wait gives up 1000
    // seconds later.
    EXPECT_NEAR(GetTickCount64() - start, 2'200'000, 2000);
    EXPECT_EQ(Table().back(), Row{"Timeout"});
    // A cancel wins even though the sensor is already at the temperature asked for.
    EXPECT_FALSE(calibration->GetRig().WaitForTemperature(29, {[](int, const char*) { return true; }}));
}

TEST_F(LightBoxTest, EarlyFirmwareGetsTheLampTimesByteByByte) {
    Mount(kSensor6M, kTiny);
    const auto passForFirmware = [&](std::array<std::uint8_t, 4> digits) {
        // The digits are captured by value because the filter outlives this call. They go into the
        // 126-byte identification, which is then read again so that the protocol takes them over.
        back->SetAnswerFilter([=](std::uint8_t, std::span<std::uint8_t> answer) {
            if (answer.size() == 126) std::ranges::copy(digits, &answer[116]);
        });
        ASSERT_EQ(camera.GetProtocol()->ReadIdentification(), BackResult::kOK);
    };
    passForFirmware({5, 0, 1, 8});
    // 300 and 1025 do not fit into one byte (256 + 44 and 4 * 256 + 1), so the check below also
    // shows that the high bytes arrive.
    EXPECT_TRUE(calibration->GetRig().SetLight({3, 300, 40, 1025, 7, 9}));
    EXPECT_THAT(back->GetBody().timings, testing::ElementsAre(3, 300, 40, 1025, 7));

    passForFirmware({5, 0, 1, 7});
    EXPECT_FALSE(calibration->GetRig().SetLight({})) << "It has no port for the light box";
    EXPECT_THAT(back->GetMalformedCommands(), IsEmpty());
}

TEST_F(LightBoxTest, TheInternalModelGetsItsGainsSwappedAndTheyReadTheSame) {
    Mount(kSensor16M, kTiny);
    ASSERT_TRUE(RunAndFinish());
    CProgress progress;
    ASSERT_EQ(calibration->WriteToBack(progress, {.quorraTarget = true}), BackResult::kOK);
    FileBytes held(2 * 135168);
    ASSERT_EQ(camera.GetProtocol()->ReadMemory(0, kMemoryGainMap, held), BackResult::kOK);
    std::vector<std::uint16_t> gains(calibration->GetLayout().SampleCount());
    CY58_CCDCalibration record;
    // The record unpacks into this buffer, which therefore has to be full-size beforehand and
    // outlive the unpacking.
    record.SetData(gains);
    ASSERT_TRUE(record.UnpackBlock(held, false));
    // The block is held in swapped form, and unpacking has to undo that for the gains to equal the
    // flat image.
    EXPECT_TRUE(record.IsSwapped());
    EXPECT_TRUE(std::ranges::equal(gains, calibration->GetFlatImage().All()));
}

TEST_F(LightBoxTest, ABankBacksShotFailsOnItsErrorBitsAndOnABrokenRowMark) {
    Mount(kSensor16M, kTiny);
    // Spoils a single shot; the one after it has to succeed without a new calibration.
    static_cast<CSimulatedBankBack&>(*back).FailNextShot(1);
    EXPECT_FALSE(calibration->Shoot(CalibrationShot::kWhite, {}));
    EXPECT_THAT(Log(), HasSubstr("Check sum error (ccd 2 link)"));
    EXPECT_TRUE(calibration->Shoot(CalibrationShot::kWhite, {}));

    back->SetAnswerFilter([&](std::uint8_t, std::span<std::uint8_t> answer) {
        // Two bytes a sample make this the first byte of row 7. The high byte comes first, so the
        // mark 0xAA55 reads as 0x1255.
        if (answer.size() > 10000) answer[2 * 7 * calibration->GetLayout().width] = 0x12;
    });
    EXPECT_FALSE(calibration->Shoot(CalibrationShot::kWhite, {}));
    EXPECT_THAT(Log(), HasSubstr("Image (0, 7) 0x1255 != 0xaa55"));
}

TEST_F(LightBoxTest, ADoubleShotFailsWhenTheLightChangesInBetween) {
    Mount(kSensorEdition, kTiny);
    Settings().m_bDoubleShot = true;
    EXPECT_TRUE(calibration->Shoot(CalibrationShot::kWhite, {}));
    // The first double shot took two exposures, so the count reaches 3 within this one. The lamps
    // are brighter while it stands there and normal otherwise, so the two halves get different
    // light.
    EXPECT_FALSE(calibration->Shoot(CalibrationShot::kWhite, {[&](int, const char*) {
                                        lightBox->SetLampStrength(back->GetExposureCount() == 3 ? 1.2f : 1);
                                        return false;
                                    }}));
    EXPECT_TRUE(files.files.contains(File("DoubleShotB.raw").GetFullPath()));
}

TEST(CalibrationHost, KeepsTheOldFileWhenANewOneCannotBeMadeAndStaysInItsFolder) {
    MemoryStreamFactory disk;
    CCalibrationHost host{CFileSpec()};
    ASSERT_TRUE(host.WriteFile("Curves", {FileBytes(100, 1)}));
    disk.lockedFile = "Curves";
    // The failed write must leave the 100 old bytes as they were, neither emptied nor partly
    // replaced.
    EXPECT_FALSE(host.WriteFile("Curves", {FileBytes(200, 2)}));
    disk.lockedFile.clear();
    EXPECT_EQ(host.ReadFile("Curves"), FileBytes(100, 1));
    // A name that leads out of the folder is refused, even when there is nothing to write.
    EXPECT_FALSE(host.WriteFile("Back_../x.ccd", {}));
}

}  // namespace
