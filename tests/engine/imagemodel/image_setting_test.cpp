/*
 * Checks image settings, neutralizations and the pixel correction. A setting is a name, an info
 * text and some flags around a correction and a description that it owns, and the tests send it
 * through the binary record, the keyed form and the copy constructor. The neutralization tests
 * cover the presets and their keyed form, and the last test copies raw pixels.
 */
#include "engine/imagemodel/image_setting.h"

#include <gtest/gtest.h>

#include "engine/foundation/archives/xml_key_coder.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/neutralization.h"
#include "engine/imagemodel/pixel_correction.h"
#include "tests/engine/imagemodel/record_bytes.h"
#include "tests/support/engine/memory_stream_factory.h"

namespace {

std::unique_ptr<CImageSetting> MakeSetting() {
    return std::make_unique<CImageSetting>(std::make_unique<CImageCorrection>(),
                                           std::make_unique<CImageDescription>());
}

TEST(ImageSettingTest, KeepsItsStoredForm) {
    const auto setting = MakeSetting();
    // ToHex gives two digits and a blank for each byte, so 3 * 33 characters are the first 33
    // bytes.
    EXPECT_EQ(ToHex(WriteRecord(*setting)).substr(0, 3 * 33),
              "01 00 00 00 00 00 00 00 00 00 09 01 00 00 00 00 00 00 00 00 "
              "00 00 00 09 01 00 00 00 00 00 00 00 00 ");

    // Texts of any length leave the fields after them whole.
    setting->SetName(std::string(300, 'n'));
    setting->SetInfo("info");
    setting->SetFlags(0x80000001);
    setting->SetModified(CDateTime(2005, 1, 2, 3, 4, 5));
    setting->GetCorrection()->SetContrast(33);
    setting->GetDescription()->SetFeederPosition(44);
    const std::vector<std::uint8_t> bytes = WriteRecord(*setting);
    CImageSetting copy;
    EXPECT_EQ(ReadRecord(copy, bytes), static_cast<std::int64_t>(bytes.size()));
    // The record cuts the name of 300 characters to 255. The fields checked after it show that the
    // cut length was also the one written.
    EXPECT_EQ(copy.GetName(), std::string(255, 'n'));
    EXPECT_EQ(copy.GetInfo(), "info");
    EXPECT_EQ(copy.GetFlags(), 0x80000001);
    EXPECT_EQ(copy.GetModified().GetSecond(), 5);
    EXPECT_EQ(copy.GetCorrection()->GetContrast(), 33);
    EXPECT_EQ(copy.GetDescription()->GetFeederPosition(), 44);

    // Starts at length 0, where nothing at all can be read. Callers use both parts without asking,
    // so they have to exist even then.
    for (std::size_t length = 0; length < bytes.size(); length += 7) {
        CImageSetting cut;
        ReadRecord(cut, {bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t>(length)});
        EXPECT_TRUE(cut.GetCorrection() && cut.GetDescription());
    }
}

TEST(ImageSettingTest, ReadsAKeyedFormWithoutACorrection) {
    CXmlKeyCoder coder;
    coder.WriteString("Name", "Warm");
    CImageSetting setting;
    setting.ReadTagged(coder);
    EXPECT_EQ(setting.GetName(), "Warm");
    ASSERT_TRUE(setting.GetCorrection());
    // A correction without keys of its own has its highlight at 16383 and not at 0.
    EXPECT_EQ(setting.GetCorrection()->GetHighlight(0), 16383);
}

TEST(ImageSettingTest, CopiesHaveTheirOwnParts) {
    const MemoryStreamFactory factory;
    const auto setting = MakeSetting();
    setting->SetSelected(true);
    setting->SetName("Warm");
    setting->GetCorrection()->SetSaturation(12);
    const CImageSetting copy(*setting);
    EXPECT_TRUE(copy.IsSelected());
    EXPECT_EQ(copy.GetName(), "Warm");
    EXPECT_EQ(copy.GetCorrection()->GetSaturation(), 12);
    // Changes the copy only; if both settings shared one correction, the original's 12 would
    // become 1 as well.
    copy.GetCorrection()->SetSaturation(1);
    EXPECT_EQ(setting->GetCorrection()->GetSaturation(), 12);
}

TEST(NeutralizationTest, HasSixPresets) {
    EXPECT_EQ(CNeutralization::CountPresets(), 6);
    EXPECT_EQ(CNeutralization::GetPreset(0).GetName(), "Flash");
    EXPECT_EQ(CNeutralization::GetPreset(5).GetGain(2), 2.0048);
    // Valid presets are 0 to 5. An index on either side of that range yields a preset without a
    // name.
    for (const int beyond : {6, 7, -1}) {
        EXPECT_EQ(CNeutralization::GetPreset(beyond).GetName(), "");
    }
}

TEST(NeutralizationTest, KeepsItsKeyedForm) {
    CXmlKeyCoder coder;
    CNeutralization::GetPreset(1).WriteTagged(coder);
    CNeutralization copy;
    copy.ReadTagged(coder);
    EXPECT_EQ(copy.GetName(), "Sunshine");
    EXPECT_EQ(copy.GetGain(0), 1.4858);
    EXPECT_TRUE(copy.IsNormalized());

    CXmlKeyCoder two;
    // One gain fewer than the three a neutralization has. The two given replace the first two, and
    // the third keeps 1.2108 from the Sunshine preset read before.
    const double gains[] = {3.0, 4.0};
    two.WriteDoubleArray("Gain", gains, 2);
    copy.ReadTagged(two);
    EXPECT_EQ(copy.GetGain(1), 4.0);
    EXPECT_EQ(copy.GetGain(2), 1.2108);
}

TEST(PixelCorrectionTest, CopiesPixels) {
    const std::vector<std::uint16_t> source(30, 7);
    // One element more than the 10 pixels of three values need, so that writing past the end would
    // show in target[30]. The result counts bytes: 30 values of 2 bytes make 60.
    std::vector<std::uint16_t> target(31, 0);
    CPixelCorrection correction;
    EXPECT_EQ(correction.Convert(source.data(), target.data(), 10), 60);
    EXPECT_EQ(target[29], 7);
    EXPECT_EQ(target[30], 0);
}

}  // namespace
