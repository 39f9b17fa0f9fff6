// The whole way with full-size sensors: a back without any calibration gets one, and then takes a normal
// picture of a flat field on another computer.
#include "engine/rawprocessing/records/ccd_calibration.h"
#include "engine/rawprocessing/sample_codes.h"
#include "tests/engine/spare/service/light_box_fixture.h"

namespace {

class WholeSensor : public EachSensor {
protected:
    void CalibrateAndWriteBack() {
        Mount(GetParam(), {.flaws = GetUsualFlaws()});
        // The small sensors have shown the rest; these frames are many megabytes each.
        Settings().m_nNumBlackShots = GetParam() == kSensor6M ? 4 : 2;
        Settings().m_bShootRed = Settings().m_bShootGreen = Settings().m_bShootBlue = false;
        ASSERT_TRUE(RunAndFinish()) << Log();
        EXPECT_THAT(FindWrongMarks(), testing::IsEmpty());
        EXPECT_EQ(calibration->GetFailureCode(), CalibrationFailure::kNone) << Log();
        CProgress progress;
        ASSERT_EQ(calibration->WriteToBack(progress), BackResult::kOK);
    }

    void CheckStoredReadout();

    void CaptureFlatField(CCamera& customer) {
        calibration.reset();
        camera.AttachInterface(nullptr, false);
        back->Unplug();
        back->Plug();
        preferences = CCameraPreferences();
        lightBox->SetEvenLight(true);
        const CPlanesLease planes(customer);
        ASSERT_TRUE(customer.SetSensorVariant(planes, GetParam(), false));
        customer.AttachInterface(&*transport, true);
        for (int poll = 0; poll < 10; ++poll, Sleep(500)) {
            const BackStatus status = customer.PollBackStatus();
            if (status == BackStatus::kNeedsInitialization) customer.InitializeBack(planes, nullptr);
            if (status == BackStatus::kNeedsBlackReference) customer.PrepareBlackCalibration(planes, nullptr);
        }
        ASSERT_EQ(customer.SetCameraBody(kBodyDigital, true), BackResult::kOK);
        // The others send the preferences' lamp times with each shot.
        if (GetParam() == kSensorEdition) {
            ASSERT_EQ(customer.GetProtocol()->WriteBodyTimings(
                          std::span(preferences.m_afShotParams).first<5>(), false),
                      BackResult::kOK);
        }
        ASSERT_TRUE(customer.PrepareCapture(planes, CaptureType::kSingleShot));
        ASSERT_EQ(customer.Capture(planes, CaptureType::kSingleShot, nullptr, 12, nullptr),
                  CaptureResult::kOK);
    }
};

// The largest deviation from the level at the centre, of blocks of that size.
double MeasureUnevenness(const SensorPlane& image, const SensorRect& area, int size) {
    const PhaseMeans centre = RegionPhases(image, area.Inset(area.Width() / 2 - 50, area.Height() / 2 - 50));
    EXPECT_GT(std::ranges::min(centre), 8000);
    double worst = 0;
    for (int y = area.top; y + size <= area.bottom; y += size) {
        for (int x = area.left; x + size <= area.right; x += size) {
            const int site = SiteAt(y, x);
            const int level =
                size == 1 ? image.At(x, y) : RegionPhases(image, {x, y, x + size, y + size})[site];
            worst = std::max(worst, std::abs(static_cast<double>(level) / centre[site] - 1));
        }
    }
    return worst;
}

// The import's correction takes the same data as the edition back.
void WholeSensor::CheckStoredReadout() {
    lightBox->SetEvenLight(true);
    ASSERT_TRUE(calibration->ShootLight(Settings().m_Light[kWhiteLight], 300, {}));
    ByteSwapInt16Array(calibration->GetShotImage().All());
    files.WriteFile(File("dump2.raw"), calibration->GetShotImage().Bytes());
    files.WriteFile(File("Marlo.ccd"), host->ReadFile(kGainFile).value());
    calibration->TestCalibration({[](int, const char*) { return true; }});

    std::vector<std::uint16_t> image(3884 * 2592);
    const std::unique_ptr<CStream> corrected = files.OpenFirmwareFile("corr2.raw");
    ASSERT_EQ(corrected->Read(image.data(), 2 * 3884 * 2592), 2 * 3884 * 2592);
    ByteSwapInt16Array(image);
    EXPECT_LT(MeasureUnevenness({image.data(), 3884, 2592}, {6, 6, 3878, 2586}, 1), 0.02);
}

TEST_P(WholeSensor, IsFlatAndWithoutDefectsAfterItsCalibration) {
    ASSERT_NO_FATAL_FAILURE(CalibrateAndWriteBack());
    ASSERT_LT(lightBox->GetSensor().GetSensitivity(Active().left, Active().top), 0.98);
    if (CY58_CCDCalibration record; GetParam() == kSensor16M) {
        ASSERT_EQ(ReadCcdHeaderFromBack(camera, CalibrationFile::kGainMap, record), BackResult::kOK);
        EXPECT_EQ(record.GetHeader().width, 4138);
        ASSERT_TRUE(calibration->LoadStoredResults(kBackName));
        EXPECT_TRUE(calibration->GetDefects().IsDefect(411, 333));
    }
    if (GetParam() == kSensorEdition) CheckStoredReadout();

    Camera customer;
    ASSERT_NO_FATAL_FAILURE(CaptureFlatField(customer));
    CRawProcessor& processor = *customer.GetRawProcessor();
    const RawFrame& frame = processor.GetFrame();
    const SensorPlane image{processor.GetRawPlane().data(), frame.width, frame.height};
    const SensorRect active{frame.leftMargin, frame.topMargin, frame.EndColumn(), frame.EndRow()};
    // Single pixels keep the noise of the calibration's frame and of this one.
    EXPECT_LT(MeasureUnevenness(image, active, 1), 0.02);
    EXPECT_LT(MeasureUnevenness(image, active, 32), 0.003);
    EXPECT_THAT(back->GetMalformedCommands(), testing::IsEmpty());
}

INSTANTIATE_TEST_SUITE_P(Variants, WholeSensor, testing::Values(2, 3, 4, 7));

// Its circle is that of the smaller bank back, but for the end of a frame, which fills no block.
TEST_F(LightBoxTest, TheLargestSensorDeliversAWholeFrame) {
    Mount(kSensor22M, {});
    ASSERT_TRUE(calibration->ShootLight({0, 0, 100}, 200, {}));
    EXPECT_NEAR(calibration->GetShotImage().At(2001, Active().bottom - 2), 9600, 400);
}

}  // namespace
