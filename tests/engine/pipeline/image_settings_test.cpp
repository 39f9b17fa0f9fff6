/*
 * Checks how an image takes over, compares and copies its correction and description settings, and
 * what sizes and sharpening values it works out from them. A fake capture source holds a single
 * setting, which the setup handler finds by id and hands to the image. Once applied, that setting
 * is the snapshot against which later edits are compared. The fixture builds this chain anew for
 * each test, so edits to its objects don't leak from one test into the next.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/imagemodel/capture_settings.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/keyed_settings.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "engine/pipeline/image/image_buffer.h"
#include "tests/engine/pipeline/image_fixture.h"

namespace {

constexpr std::int32_t kWarmSetup = CSetupHandler::kFirstCaptureId + 1;
// The capture below has a setting at index 0 and gives null for the index after it, so the id
// after the warm one leads to no setting.
constexpr std::int32_t kUnknownSetup = kWarmSetup + 1;

class CaptureWithOneSetting : public CCaptureSettings {
public:
    CaptureWithOneSetting() {
        m_setting.SetName("Warm");
        m_setting.GetCorrection()->SetContrast(12);
        m_setting.GetDescription()->SetResolution(1200);
    }
    // The setting stays owned by this object, so the pointer is valid only as long as the capture
    // lives.
    const CImageSetting* GetCurrentImageSetting(std::int16_t index) const override {
        return index == 0 ? &m_setting : nullptr;
    }

private:
    CImageSetting m_setting{std::make_unique<CImageCorrection>(), std::make_unique<CImageDescription>()};
};

struct SettingsTest : testing::Test {
    MemoryStreamFactory factory;
    // The handler points to the capture and the image to the handler. Declared in this order, they
    // are destroyed in reverse, and no pointer outlives its target.
    CaptureWithOneSetting capture;
    CSetupHandler setups{&capture};
    TestImage image{40, 30};

    SettingsTest() { image.SetSetups(&setups); }
};

TEST_F(SettingsTest, KnowsWhetherASetupWasChanged) {
    // True means that the image differs from its snapshot. An image that has had no setup applied
    // counts as changed too.
    EXPECT_TRUE(image.CompareWithSnapshot());
    ASSERT_TRUE(image.ApplySetupById(kWarmSetup));
    EXPECT_EQ(image.GetName(), "Warm");
    EXPECT_EQ(image.correction.GetContrast(), 12);
    EXPECT_FALSE(image.CompareWithSnapshot());

    // What belongs to an image and not to a setup.
    image.description.SetCrop(1, 2, 3, 4);
    image.description.SetRotation(90);
    image.description.SetMirror(true);
    image.description.SetFrame(kFrame4x6Print, 2);
    image.description.SetFeederPosition(4);
    image.description.SetAutoFocus(false);
    image.description.SetCaptureType(CaptureType::kFourShot);
    image.description.SetExposure(7);
    image.description.SetAperture(3);
    image.description.SetISO(100);
    image.correction.SetHighlight(1, 9000);
    image.correction.GetGradation(0).SetSelectedPoint(0);
    EXPECT_FALSE(image.CompareWithSnapshot());
    EXPECT_EQ(image.description.GetRotation(), 90);
    EXPECT_EQ(image.correction.GetHighlight(1), 9000);

    // A single step away from the 12 of the setup is enough to count as a change, unlike the edits
    // above.
    image.correction.SetContrast(13);
    EXPECT_TRUE(image.CompareWithSnapshot());
    // A setup that cannot be read leaves everything as it is.
    EXPECT_FALSE(image.ApplySetupById(kUnknownSetup));
    EXPECT_FALSE(image.LoadSetup(kUnknownSetup, nullptr, nullptr));
    EXPECT_EQ(image.GetName(), "Warm");
    EXPECT_EQ(image.correction.GetContrast(), 13);
    // With two null arguments the setup is found but not applied. Otherwise the contrast would be
    // 12 again and the comparison below would be false.
    ASSERT_TRUE(image.LoadSetup(kWarmSetup, nullptr, nullptr));
    EXPECT_TRUE(image.CompareWithSnapshot());
}

TEST_F(SettingsTest, CopiesSettingsWithTheirName) {
    ASSERT_TRUE(image.ApplySetupById(kWarmSetup));
    image.correction.SetContrast(-7);
    image.description.SetResolution(777);
    const std::unique_ptr<CImageSetting> setting = image.MakeImageSetting();
    ASSERT_TRUE(setting);
    EXPECT_EQ(setting->GetCorrection()->GetContrast(), -7);
    EXPECT_EQ(setting->GetDescription()->GetResolution(), 777);

    TestImage other(40, 30);
    // The temporary setting is gone after this statement, so the checks below also show that its
    // values were copied.
    other.CopySettingsFrom(*image.MakeImageSetting(*setting));
    EXPECT_EQ(other.GetName(), "Warm");
    EXPECT_EQ(other.correction.GetContrast(), -7);
    EXPECT_EQ(other.description.GetResolution(), 777);
}

TEST_F(SettingsTest, OnlyAnImageWithAFilmScannerLooksAtTheFrames) {
    TestImage job(40, 30);
    job.SetDeviceScanner(nullptr);
    constexpr std::int32_t unknownFrame = 4321;
    image.description.SetFrame(FrameId{unknownFrame}, 2);
    const std::unique_ptr<CImageSetting> setting = image.MakeImageSetting();
    TestImage scan(40, 30);
    scan.description.SetFrame(kFrame4x6Print, 2);
    scan.CopySettingsFrom(*setting);
    // With a scanner the unknown frame 4321 is replaced, while the job without one takes the
    // number as it is.
    EXPECT_EQ(scan.description.GetFrame(), 5);
    job.CopySettingsFrom(*setting);
    EXPECT_EQ(job.description.GetFrame(), unknownFrame);
}

TEST_F(SettingsTest, ReadingWhatIsNoArchiveChangesNothing) {
    CStreamMemory stream(std::vector<std::uint8_t>(100, 'x'));
    image.correction.SetContrast(5);
    ReadSettingsFromKeyCoder(&stream, &image.correction, &image.description);
    EXPECT_EQ(image.correction.GetContrast(), 5);
    // Nothing is compared afterwards: the call merely has to return although there is no stream.
    ReadSettingsFromKeyCoder(nullptr, &image.correction, &image.description);
}

TEST_F(SettingsTest, TellsSizes) {
    const std::int32_t bits[] = {24, 48, 8, 1, 32, 16, 0};
    for (std::int32_t mode = 0; mode < 7; ++mode) {
        image.correction.SetMode(OutputMode{mode});
        EXPECT_EQ(image.GetBitsPerPixel(), bits[mode]);
    }
    image.correction.SetMode(kModeRGB);
    const std::int64_t whole = image.GetOutputByteSize();
    EXPECT_NEAR(whole, 40 * 30 * 3, 3);
    // Four zeros count as no crop, so size and width are those of the whole image: 40 pixels at
    // 300 per inch are about 0.34 cm.
    image.description.SetCrop(0, 0, 0, 0);
    EXPECT_EQ(image.GetOutputByteSize(), whole);
    EXPECT_FLOAT_EQ(image.GetCropWidthOrFull(), 40 * 2.54f / 300);
    EXPECT_FALSE(image.description.HasCrop());
    image.ResetCropToFullImage();
    EXPECT_TRUE(image.description.HasCrop());

    // The search returns a zoom without setting it. Going from about 3600 bytes to 1048576 takes a
    // factor of 291, which is about 17 for each side.
    const float zoom = image.FindZoomForSize(1.0);
    EXPECT_EQ(image.description.GetZoom(), 100);
    image.description.SetZoom(zoom);
    EXPECT_NEAR(image.GetOutputByteSize(), 1 << 20, 100);
}

TEST_F(SettingsTest, PreviewHasRoomForTheLongestFrame) {
    image.CreatePreviewBuffer();
    // The limit is checked as a range: 900 * 748 = 673200 pixels have to fit, but no more than
    // 1800000 may be reserved.
    EXPECT_LE(image.GetPreviewBuffer()->GetPixelLimit(), 1800000u);
    EXPECT_GE(image.GetPreviewBuffer()->GetPixelLimit(), 900u * 748);
}

TEST_F(SettingsTest, SharpensByTheOutputResolution) {
    CImageData::AutoSharpening sharpening;
    EXPECT_FALSE(image.GetAutoSharpening(1, sharpening));
    image.SetSharpeningMode(1);
    image.description.SetResolution(2000);
    ASSERT_TRUE(image.GetAutoSharpening(0.5f, sharpening));
    EXPECT_FLOAT_EQ(sharpening.sigma, 0.75f);
    EXPECT_EQ(sharpening.amount, 200);
    image.correction.SetFilmType(kFilmColorNegative);
    // For negative film the debug value at index 43 decides the amount, in place of the 200 seen
    // above.
    GetApplicationStandIn().debugValues[43] = 90;
    image.GetAutoSharpening(1, sharpening);
    EXPECT_EQ(sharpening.amount, 90);
}

}  // namespace
