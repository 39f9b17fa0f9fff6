/*
 * Checks how preferences are stored and how they keep settings apart by device. For the binary
 * form, MakeItems describes the record piece by piece; StoredRecord builds the bytes of a given
 * version from it, and NewestRecordAfterReading the bytes that must be written once they were
 * read. For the keyed form, ToXml and FromXml carry preferences through XML text. The remaining
 * tests work on live objects: flash delays, the settings of each back, input profiles,
 * neutralizations and recent places.
 */
#include "engine/imagemodel/preferences/preferences.h"

#include <gtest/gtest.h>

#include <regex>
#include <set>

#include "engine/foundation/archives/xml_key_coder.h"
#include "engine/imagemodel/color_services.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/image_setting.h"
#include "tests/engine/imagemodel/record_bytes.h"

namespace {

// Goes through the stream itself, so the byte order is the one the records use. The blank at the
// end lets the pieces be joined by plain concatenation.
std::string Int32Hex(std::int32_t value) {
    CStreamMemory stream;
    stream.WriteInt32(value);
    return ToHex(stream.GetBytes()) + " ";
}

// One window takes 17 bytes: the open flag and four integers. The record holds width and height,
// while the object in memory offers the right edge.
std::string WindowHex(bool open, std::int32_t left, std::int32_t top, std::int32_t width,
                      std::int32_t height) {
    return (open ? "01 " : "00 ") + Int32Hex(left) + Int32Hex(top) + Int32Hex(width) + Int32Hex(height);
}

// Each window gets numbers of its own, so a window read into the wrong slot shows. Number 2, for
// instance, has left 2, top -2, width 102 and height 52.
std::string SampleWindowsHex(std::int32_t first, std::int32_t last) {
    std::string hex;
    for (std::int32_t n = first; n <= last; ++n)
        hex += WindowHex(true, n, -n, 100 + n, 50 + n);
    return hex;
}

// Three integers for each position. The first is the one GetCCDPos returns, so position 3 reads as
// 1003; the others are 2000 + n and -n, which tells the three apart.
std::string SamplePositionsHex(std::int32_t first, std::int32_t last) {
    std::string hex;
    for (std::int32_t n = first; n <= last; ++n)
        hex += Int32Hex(1000 + n) + Int32Hex(2000 + n) + Int32Hex(-n);
    return hex;
}

std::string Repeated(const std::string& hex, int count) {
    std::string all;
    for (int n = 0; n < count; ++n)
        all += hex;
    return all;
}

// The two bytes in front belong to the preferences' record and not to the correction. Whoever
// looks for the correction's version byte has to skip them.
std::string CorrectionHex(std::int8_t contrast) {
    CImageCorrection correction;
    correction.SetContrast(contrast);
    return "00 02 " + ToHex(WriteRecord(correction)) + " ";
}

std::string DescriptionHex(float zoom, float cropRight) {
    CImageDescription description;
    description.SetZoom(zoom);
    description.SetCropRight(cropRight);
    return "00 01 " + ToHex(WriteRecord(description)) + " ";
}

// One item of the binary form. Versions above `since` hold it.
struct Item {
    // Version 0 already holds the items with -1, and version since + 1 is the first to hold the
    // others.
    int since;
    std::string sample;
    // What is written after a version without it was read.
    std::string initial;
    // Where an earlier item holds the same value.
    int valueSince = since;
};

// A closed window without position or size, 17 zero bytes.
const std::string kNoWindow = WindowHex(false, 0, 0, 0, 0);

// The items stand in the order of the record, and tests change or measure items 0 to 4 by index,
// so new ones belong at the end. Each text ends in a blank, because the pieces are simply joined.
// Items with -1 need no initial bytes, since no version lacks them. A new vector is returned on
// each call, so a test may alter its own.
std::vector<Item> MakeItems() {
    return {
        {-1, "01 02 03 04 05 06 61 70 70 00 01 ", ""},  // application, whether it is used
        {-1, SampleWindowsHex(0, 6), ""},
        {-1, "4E 65 67 00 ", ""},  // current setup
        {-1, CorrectionHex(5), ""},
        {-1, DescriptionHex(50, 0), ""},
        {-1, SamplePositionsHex(0, 5), ""},
        {-1, "FF FE 00 0A ", ""},  // power off, light off
        {1, "01 ", "00 "},         // preview batch
        {2, Repeated("00 00 00 00 ", 4), Repeated("00 00 00 00 ", 4)},
        {3, "00 ", "01 "},  // external white calibration
        {4, SamplePositionsHex(6, 9), Repeated("00 ", 48)},
        {5, "FD ", "02 "},  // picker size
        {6, SamplePositionsHex(10, 19), Repeated("00 ", 120)},
        {7, "01 ", "00 "},                     // auto auto
        {8, "00 ", "01 "},                     // CCD calibration
        {9, "FF F0 ", "00 00 "},               // last scanner value
        {10, "00 6E 00 07 ", "00 63 00 0A "},  // camera type, flash delay
        {11, SampleWindowsHex(7, 8), WindowHex(false, 815, 528, 1, 0) + WindowHex(false, 645, 44, 376, 675)},
        {12, "3F 80 00 00 40 00 00 00 BF 00 00 00 ", Repeated("00 ", 12)},                 // camera gains
        {13, "00 02 00 03 49 6D 67 00 00 01 00 00 00 02 66 00 00 ", Repeated("00 ", 13)},  // icons
        {14, SampleWindowsHex(9, 9), WindowHex(false, 815, 474, 1, 0)},
        {15, "00 64 ", "FF FF "},  // flash delays
        {16, Repeated("00 65 ", 24), Repeated("FF FF ", 24)},
        {17, "00 00 ", "00 00 "},
        // grid lines, grid colour, device
        {18, "00 05 00 00 00 01 00 00 00 02 00 00 FF FF 00 00 00 03 00 00 00 04 ",
         "00 08 00 00 0C 80 00 00 0C 80 00 00 0C 80 00 00 00 00 00 00 00 00 "},
        {19, "00 02 01 ", "00 01 00 "},  // workflow, sort by approval
        {20, "00 ", "01 "},              // auto frame
        {21, "15 7C ", "FF FF "},        // colour temperature
        {22, SampleWindowsHex(9, 9), WindowHex(false, 815, 474, 1, 0), 14},
        {23, SampleWindowsHex(10, 11), kNoWindow + kNoWindow},
        {24, "00 32 00 00 01 00 ", "00 64 00 00 03 E8 "},  // raw scans: per cent, size
        {25, "63 00 62 79 00 ", "00 00 "},                 // copyright, byline
        {26, "00 0B ", "00 09 "},                          // live video aperture
        {27, "00 00 00 07 00 00 00 08 00 00 00 09 ", "00 00 F8 F8 00 00 F8 F8 00 00 F8 F8 "},
        {28, "00 00 00 00 ", "00 00 00 00 "},
        {29, "01 ", "00 "},  // monitor feedback
        {30, SampleWindowsHex(12, 20), Repeated(kNoWindow, 8) + WindowHex(false, 50, 50, 1, 0)},
        {31, "00 01 ", "00 00 "},  // measure unit
        {32, "00 01 00 02 00 00 01 ", "00 00 00 00 00 01 00 "},
        {33, "00 ", "01 "},  // control camera
        {34, "00 41 00 00 01 00 00 00 02 42 00 00 03 00 00 00 04 43 00 00 05 00 00 00 06 ",
         "00 2E 64 66 52 3A 00 00 00 00 00 00 00 2E 64 66 43 3A 00 00 00 00 00 00 00 "
         "2E 64 66 47 3A 00 00 00 00 00 00 00 "},
    };
}

// Joins the samples that the version holds and puts the version byte in front. No item begins with
// version 1 or 36, so these have the same content as 0 and 35.
std::vector<std::uint8_t> StoredRecord(int version) {
    std::string hex;
    for (const Item& item : MakeItems()) {
        if (version > item.since) hex += item.sample;
    }
    std::vector<std::uint8_t> bytes = FromHex(hex);
    bytes.insert(bytes.begin(), static_cast<std::uint8_t>(version));
    return bytes;
}

// Uses valueSince where StoredRecord uses since. The window added with version 15 is repeated by
// version 23: after version 20 was read, the repeated item is written with the sample too,
// although the record read held it only once.
std::string NewestRecordAfterReading(int version) {
    std::string hex = "24 ";
    for (const Item& item : MakeItems())
        hex += version > item.valueSince ? item.sample : item.initial;
    // ToHex puts no blank after the last byte, so the one from the last item has to go.
    hex.pop_back();
    return hex;
}

TEST(PreferencesTest, ReadsEveryVersionAndWritesTheNewest) {
    for (int version = 0; version <= 36; ++version) {
        SCOPED_TRACE(version);
        CPreferences preferences;
        const std::vector<std::uint8_t> stored = StoredRecord(version);
        // Comparing with the full size shows that reading a version neither stops early nor runs
        // on.
        EXPECT_EQ(ReadRecord(preferences, stored), static_cast<std::int64_t>(stored.size()));
        EXPECT_EQ(preferences.GetReadVersion(), version);
        EXPECT_EQ(ToHex(WriteRecord(preferences)), NewestRecordAfterReading(version));
    }
}

TEST(PreferencesTest, ARecordCutShortInventsNothing) {
    // Version 36 holds the complete list of items; the lower versions end earlier and so cut other
    // items at their end.
    for (const int version : {1, 9, 18, 36}) {
        const std::vector<std::uint8_t> whole = StoredRecord(version);
        for (std::size_t length = 0; length < whole.size(); ++length) {
            CPreferences preferences;
            ReadRecord(preferences, {whole.begin(), whole.begin() + static_cast<std::ptrdiff_t>(length)});
            // Every value is the stored one or the default.
            for (std::int32_t n = 0; n < kMotorPositionCount; ++n) {
                // An integer cut in the middle must not count. Position 3 is stored as 00 00 03 EB
                // (1003); its first three bytes alone could give 3, which is neither the stored
                // value nor the default 0.
                const std::int32_t position = preferences.GetCCDPos(n);
                EXPECT_TRUE(position == 0 || position == 1000 + n) << version << " " << length;
            }
            EXPECT_TRUE(preferences.GetGridLines() == 8 || preferences.GetGridLines() == 5) << length;
            // The text is stored as 62 79 00. A cut after 62 must give an empty byline and not
            // "b".
            EXPECT_TRUE(preferences.GetByline().empty() || preferences.GetByline() == "by") << length;
            // The sample stores 0 as the left edge of window 0, so a 1 can only be the default.
            const std::int32_t left = preferences.GetWindowState(0).m_left;
            EXPECT_TRUE(left == 1 || left == 0) << length;
            const float zoom = preferences.GetImageDescription()->GetZoom();
            EXPECT_TRUE(zoom == 100 || zoom == 50) << length;
            EXPECT_GT(preferences.GetImageCorrection()->GetGamma(), 1.9f) << length;
        }
    }
}

TEST(PreferencesTest, ReadsTextsThatAreLongerThanTheirFields) {
    CPreferences preferences;
    // The field holds 32 characters. The last one that fits is the letter after the 31 plain ones,
    // which takes two bytes in UTF-8, so the limit must not be counted in bytes of the text in
    // memory.
    preferences.SetCurrentSetup(std::string(31, 'a') + "ä longer", false);
    preferences.SetByline(std::string(300, 'b'));
    CPreferences copy;
    ReadRecord(copy, WriteRecord(preferences));
    EXPECT_EQ(copy.GetCurrentSetup(), std::string(31, 'a') + "ä");
    EXPECT_EQ(copy.GetByline(), std::string(255, 'b'));
    // This name stands behind both shortened texts in the record and would be garbled if either
    // had been written with a wrong length.
    EXPECT_EQ(copy.GetDefaultOutProfile(3).GetName(), ".dfG:");
}

TEST(PreferencesTest, RecordsOfANewerProgramEndTheReading) {
    std::vector<std::uint8_t> stored = StoredRecord(36);
    // Skips the version byte of the preferences, the first three items and the two bytes in front
    // of the correction. The assertion below makes sure that the version 11 of the correction is
    // really found there.
    const std::size_t correctionVersion =
        1 + FromHex(MakeItems()[0].sample + MakeItems()[1].sample + MakeItems()[2].sample).size() + 2;
    ASSERT_EQ(stored[correctionVersion], 11);
    stored[correctionVersion] = 12;
    CPreferences preferences;
    ReadRecord(preferences, stored);
    // The known part of the newer correction is still used. Where its unknown part ends cannot be
    // told, so nothing behind it is read: the zoom stays at 100 and the position at 0, while the
    // setup in front of it has arrived.
    EXPECT_EQ(preferences.GetImageCorrection()->GetContrast(), 5);
    EXPECT_EQ(preferences.GetImageDescription()->GetZoom(), 100);
    EXPECT_EQ(preferences.GetCCDPos(0), 0);
    EXPECT_EQ(preferences.GetCurrentSetup(), "Neg");
}

TEST(PreferencesTest, OldDescriptionsNameTheOutputTypeOfOldCorrections) {
    // The two bytes after the frame, which descriptions have up to version 3. A 4 in either of
    // them has to make the correction CMYK.
    for (const std::string legacyMode : {"04 00", "00 04"}) {
        std::vector<Item> items = MakeItems();
        std::vector<std::uint8_t> correction = WriteRecord(CImageCorrection());
        // Turns a current correction record into one of version 1: the version byte is changed and
        // the 58 bytes at the end are dropped.
        correction[0] = 1;
        correction.erase(correction.end() - 58, correction.end());  // what later versions added
        items[3].sample = "00 02 " + ToHex(correction) + " ";
        items[4].sample =
            "00 01 03 01 " + legacyMode + " 00 01 2C 00 01 00 00 42 C8 00 00 " + Repeated("00 ", 16) + "01 ";
        std::string hex = "09 ";
        for (const Item& item : items) {
            if (9 > item.since) hex += item.sample;
        }
        CPreferences preferences;
        ReadRecord(preferences, FromHex(hex));
        EXPECT_EQ(preferences.GetImageCorrection()->GetMode(), kModeCMYK);
        // The positions follow the description, so this fails if either old record was read with a
        // wrong length.
        EXPECT_EQ(preferences.GetCCDPos(0), 1000);
    }
}

// Starts from the newest binary record and adds values that this record lacks, so that the keyed
// form has to carry both kinds.
void SetSample(CPreferences& preferences) {
    ReadRecord(preferences, StoredRecord(36));
    preferences.SetCustomSetup(0, "Portrait", true);
    preferences.AddNeutralization(CNeutralization("Studio", true, 1.5, 1.0, 2.25));
    // The ampersand and the angle brackets have a meaning in XML and must come back unchanged.
    preferences.SetJobName("Job & <more>");
    preferences.SetFeederToPosition(200);
    preferences.SetGradationLines(10);
    preferences.GetImageDescription()->SetAutoFocus(false);
    preferences.SetJpegOptions({static_cast<JpegQuality>(-7)});
    preferences.SetSettingsOwner(SettingsOwner::kCamera);
    auto film = std::make_unique<CImageSetting>(std::make_unique<CImageCorrection>(),
                                                std::make_unique<CImageDescription>());
    film->SetName("Negative");
    film->GetCorrection()->SetContrast(20);
    // The setting is handed over and belongs to the preferences until TakeBack returns it. The
    // flag false stands for the scanner's side.
    preferences.SetAside(false, std::move(film));
}

std::string ToXml(const CPreferences& preferences) {
    CXmlKeyCoder coder;
    preferences.WriteTagged(coder);
    CStreamMemory stream;
    coder.SaveToStream(stream, false);
    return {stream.GetBytes().begin(), stream.GetBytes().end()};
}

void FromXml(CPreferences& preferences, const std::string& xml) {
    CStreamMemory stream({xml.begin(), xml.end()});
    CXmlKeyCoder coder(stream, static_cast<std::int32_t>(xml.size()));
    preferences.ReadTagged(coder);
}

// Cuts from the key up to the next one and so takes the value along. The key has to be present,
// since erase throws when find returned npos, and its value must not contain keys, or only its
// beginning is removed.
std::string WithoutKey(std::string xml, const std::string& key) {
    const std::size_t start = xml.find("<key>" + key + "</key>");
    const std::size_t next = xml.find("<key>", start + 1);
    return xml.erase(start, next - start);
}

TEST(PreferencesTest, TheKeyedFormKeepsEverything) {
    CPreferences preferences;
    SetSample(preferences);
    const std::string xml = ToXml(preferences);
    CPreferences copy;
    FromXml(copy, xml);
    // Comparing the whole text also covers values without a check of their own below.
    EXPECT_EQ(ToXml(copy), xml);
    EXPECT_EQ(copy.GetReadVersion(), 36);
    EXPECT_EQ(copy.GetCustomSetup(0), "Portrait");
    EXPECT_TRUE(copy.IsCustomSetupUserDefined(0));
    ASSERT_EQ(copy.GetNeutralizationCount(), 1);
    EXPECT_EQ(copy.GetNeutralization(0)->GetGain(2), 2.25);
    // Window 20 is stored with left 20 and width 120, which makes the right edge 140.
    EXPECT_EQ(copy.GetWindowState(20).m_right, 140);
    // Only the side false was set aside, so the other one has nothing to give back.
    EXPECT_EQ(copy.TakeBack(true), nullptr);
    EXPECT_EQ(copy.TakeBack(false)->GetCorrection()->GetContrast(), 20);
}

TEST(PreferencesTest, TheKeyedFormHasItsKeysInOrder) {
    const char* keys[] = {
        "streamableVersion",
        "LinkToApp",
        "UseLink",
        "WindowStates",
        "CurrentSetup",
        "OpticPos",
        "CCDPos",
        "DrumPos",
        "ImageCorrection",
        "ImageDescription",
        "PowerOff",
        "LightOff",
        "PreviewBatch",
        "PickerSize",
        "AutoAuto",
        "CameraType",
        "FlashDelay",
        "CameraGainRed",
        "CameraGainGreen",
        "CameraGainBlue",
        "IconSize",
        "IconOrdering",
        "IconFileName",
        "IconFolder",
        "GridLines",
        "GridColor",
        "SelectedBus",
        "SelectedUnit",
        "ProcessWorkflow",
        "SortByApproval",
        "AutoFrame",
        "ColorTemperature",
        "QvxDPIResize",
        "QvxMaxSize",
        "Byline",
        "Copyright",
        "LiveVideoAperture",
        "CropMaskColor",
        "UseMonitorFeedback",
        "MeasureUnit",
        "HWIconSize",
        "HWIconOrdering",
        "HWSortByApproval",
        "ControlCamera",
        "DefaultOutProfiles",
        "SaveProcessedData",
        "Neutralizations",
        "LastRecent",
        "LastRecentImport",
        "CustomSetups",
        "CustomSetupIsUserDefined",
        "CropOption",
        "FilmTypeOption",
        "FeederFromPosition",
        "FeederToPosition",
        "FeederStickToCurrPos",
        "AutoLevels",
        "UseCurrentSetupForQvx",
        "GradationLines",
        "AutoFocus",
        "ShowAllOutputProfiles",
        "JPEGQuality",
        "BriselCustomerID",
        "BriselJobID",
        "JobFolder",
        "JobName",
    };
    CPreferences preferences;
    preferences.AddNeutralization(CNeutralization());
    const std::string xml = ToXml(preferences);
    std::size_t position = 0;
    for (const char* key : keys) {
        // Each search begins at the previous hit, so a key that exists but stands too early is
        // reported like a missing one. Other keys may lie in between; only the relative order of
        // those listed is fixed.
        const std::size_t found = xml.find("<key>" + std::string(key) + "</key>", position);
        ASSERT_NE(found, std::string::npos) << key;
        position = found;
    }
}

TEST(PreferencesTest, ScansMayHaveAnotherAuthor) {
    CPreferences preferences;
    preferences.SetByline("Anna Weiss");
    preferences.SetCopyright("Museum");
    CPreferences copy;
    FromXml(copy, ToXml(preferences));
    // Nothing was set for scans yet, so they take the general credits.
    EXPECT_EQ(copy.GetCreditsOfScans(), (Credits{"Anna Weiss", "Museum"}));
    preferences.SetCreditsOfScans({"Karl Gross", ""});
    FromXml(copy, ToXml(preferences));
    EXPECT_EQ(copy.GetCreditsOfScans(), (Credits{"Karl Gross", ""}));
    EXPECT_EQ(copy.GetCredits(), (Credits{"Anna Weiss", "Museum"}));
}

TEST(PreferencesTest, MissingKeysReadAsNothingExceptThree) {
    CPreferences preferences;
    std::string xml = ToXml(preferences);
    for (const char* key : {"AutoAuto", "AutoFrame", "JPEGQuality", "QvxMaxSize", "GradationLines"})
        xml = WithoutKey(xml, key);
    CPreferences copy;
    FromXml(copy, xml);
    // A missing key does not bring back the default: auto frame starts as true but reads as false,
    // and the largest size starts as 1000 but reads as 0. JPEG quality and gradation lines are
    // exceptions, with "not chosen" and 4.
    EXPECT_EQ(copy.GetJpegOptions().quality, JpegQuality::kNotChosen);
    EXPECT_FALSE(copy.GetAutoFrame());
    EXPECT_EQ(copy.GetQvxMaxSize(), 0);
    EXPECT_EQ(copy.GetGradationLines(), 4);
}

TEST(PreferencesTest, FlashDelaysBelongToCameraTypes) {
    CPreferences preferences;
    preferences.SetFlashDelay(110, 11);
    preferences.SetFlashDelay(255, 3);
    preferences.SetFlashDelay(50, 1);
    preferences.SetFlashDelay(124, 1);
    // Types 255 and 99 share one delay, so both read 3. Type 123 has a delay that nobody set,
    // which gives -1. Types 50 and 124 lie outside the range: setting 1 has no effect and they
    // read as 150.
    const std::pair<int, int> delays[] = {{110, 11}, {99, 3}, {255, 3}, {123, -1}, {50, 150}, {124, 150}};
    for (const auto& [type, delay] : delays)
        EXPECT_EQ(preferences.GetFlashDelay(type), delay) << type;
    preferences.SetCameraType(110);
    EXPECT_EQ(preferences.GetCurrentFlashDelay(), 11);
}

TEST(PreferencesTest, EachBackHasItsWhiteBalanceAndItsCamera) {
    const auto balance = [](const CPreferences& preferences) {
        float red, green, blue;
        preferences.GetNeutralGains(red, green, blue);
        return std::vector<float>{red, green, blue, static_cast<float>(preferences.GetColorTemperature())};
    };
    // As an older version has left it, it goes to the first back.
    CPreferences preferences;
    preferences.SetNeutralGains(1.5f, 1, 2);
    preferences.SetColorTemperature(3200);
    preferences.SetCameraType(104);
    const auto setExposure = [](CPreferences& preferences, std::int32_t exposure) {
        preferences.GetImageDescription()->SetExposure(exposure);
    };
    setExposure(preferences, 17);
    preferences.UseSettingsOfBack(2009017);
    // A back number of 0 changes nothing; the balance stays that of the back before.
    preferences.UseSettingsOfBack(0);
    EXPECT_EQ(balance(preferences), (std::vector<float>{1.5f, 1, 2, 3200}));

    preferences.UseSettingsOfBack(3100572);
    // A back that was not used before starts with the default balance and camera type, and not
    // with those of the previous back.
    EXPECT_EQ(balance(preferences), balance(CPreferences()));
    EXPECT_EQ(preferences.GetCameraType(), CPreferences().GetCameraType());
    preferences.SetNeutralGains(1, 1.25f, 3);
    preferences.SetCameraType(117);
    // The exposure is treated differently: the new back takes over the 17 that was last set, until
    // it gets its own.
    EXPECT_EQ(preferences.GetImageDescription()->GetExposure(), 17);
    setExposure(preferences, 21);
    CPreferences copy;
    FromXml(copy, ToXml(preferences));
    // Asks for the camera type of a back that is not the current one, without switching to it.
    EXPECT_EQ(copy.GetCameraTypeOf(2009017), 104);
    // The copy was stored while the second back was in use. Going to the first and back again
    // shows that the values of both came through the keyed form and that switching files away the
    // current ones.
    copy.UseSettingsOfBack(2009017);
    EXPECT_EQ(balance(copy), (std::vector<float>{1.5f, 1, 2, 3200}));
    EXPECT_EQ(copy.GetCameraType(), 104);
    EXPECT_EQ(copy.GetImageDescription()->GetExposure(), 17);
    copy.UseSettingsOfBack(3100572);
    EXPECT_EQ(copy.GetImageDescription()->GetExposure(), 21);
    EXPECT_EQ(copy.GetCameraType(), 117);
    // The colour temperature was never set for this back, so it is the default -1 and not the 3200
    // of the other.
    EXPECT_EQ(balance(copy), (std::vector<float>{1, 1.25f, 3, -1}));
}

TEST(PreferencesTest, AnInputProfileBelongsToOneDevice) {
    const auto name = [](CPreferences& preferences) {
        return preferences.GetImageCorrection()->GetInputProfile().GetName();
    };
    const auto choose = [](CPreferences& preferences, const char* profile) {
        CFileSpec chosen;
        chosen.SetName(profile);
        preferences.GetImageCorrection()->SetInputProfile(chosen);
    };
    // As an older version has left it, it goes to the first device.
    CPreferences preferences;
    preferences.SetSettingsOwner(SettingsOwner::kScanner);
    preferences.SetCurrentSetup("Dia", true);
    choose(preferences, "T50 measured");
    // The first named scanner adopts the profile that is already there. An empty name changes
    // nothing, and naming a camera back does not touch the profile while the scanner owns the
    // settings.
    preferences.UseInputProfileOfDevice(false, "T50");
    preferences.UseInputProfileOfDevice(false, "");
    preferences.UseInputProfileOfDevice(true, "Back 702");
    EXPECT_EQ(name(preferences), "T50 measured");

    // The second scanner has no profile yet and gets kDeviceProfileKey, while "T50 measured" is
    // kept for the first.
    preferences.UseInputProfileOfDevice(false, "Birch");
    EXPECT_EQ(name(preferences), kDeviceProfileKey);
    choose(preferences, "Birch measured");
    // While a stored picture is open, the scanner's settings wait.
    auto own = std::make_unique<CImageSetting>(std::make_unique<CImageCorrection>(),
                                               std::make_unique<CImageDescription>());
    // The scanner's settings are set aside with the Birch profile, as that was the last scanner in
    // use.
    own->GetCorrection()->SetInputProfile(preferences.GetImageCorrection()->GetInputProfile());
    own->SetName("Dia");
    preferences.SetAside(false, std::move(own));
    preferences.SetSettingsOwner(SettingsOwner::kStoredImage);
    choose(preferences, "of the picture");
    CPreferences copy;
    FromXml(copy, ToXml(preferences));
    // The live correction belongs to the stored picture now, so the change of scanner has to reach
    // the settings set aside and leave the live ones alone.
    copy.UseInputProfileOfDevice(false, "T50");
    EXPECT_EQ(name(copy), "of the picture");
    EXPECT_EQ(copy.TakeBack(false)->GetCorrection()->GetInputProfile().GetName(), "T50 measured");

    // A setup that is chosen on one says nothing of the others.
    preferences.SetSettingsOwner(SettingsOwner::kScanner);
    choose(preferences, "Birch measured");
    preferences.UseInputProfileOfDevice(false, "T50");
    // The new setup is chosen while the T50 is in use. Only its profile goes back to
    // kDeviceProfileKey; the Birch has to keep its own.
    preferences.SetCurrentSetup("Standard", false);
    choose(preferences, kDeviceProfileKey);
    preferences.UseInputProfileOfDevice(false, "Birch");
    EXPECT_EQ(name(preferences), "Birch measured");
    preferences.UseInputProfileOfDevice(false, "T50");
    EXPECT_EQ(name(preferences), kDeviceProfileKey);
    // The next one was chosen when the Birch had taken the cable, though the last picture was the T50's.
    const CFileSpec former = preferences.GetImageCorrection()->GetInputProfile();
    choose(preferences, "Birch newly measured");
    // Files the live profile under the Birch and gives former back to the T50, which is still the
    // current scanner. Without former, the T50 would keep a profile measured for the other one.
    preferences.GiveInputProfileToDevice(false, "Birch", former);
    preferences.UseInputProfileOfDevice(false, "Birch");
    EXPECT_EQ(name(preferences), "Birch newly measured");
    preferences.UseInputProfileOfDevice(false, "T50");
    EXPECT_EQ(name(preferences), kDeviceProfileKey);
}

TEST(PreferencesTest, TheNeutralizationListGrowsAndShrinks) {
    CPreferences preferences;
    // Setting index 2 in an empty list fills it up to three entries.
    preferences.SetNeutralization(2, CNeutralization("third", true, 1, 1, 1));
    EXPECT_EQ(preferences.GetNeutralizationCount(), 3);
    preferences.RemoveNeutralization(3);
    preferences.RemoveNeutralization(-1);
    // Indices 3 and -1 above lie outside the list and change nothing. Removing 0 moves the rest
    // down, so "third" goes from index 2 to 1 and index 2 is no longer there.
    preferences.RemoveNeutralization(0);
    EXPECT_EQ(preferences.GetNeutralizationCount(), 2);
    EXPECT_EQ(preferences.GetNeutralization(1)->GetName(), "third");
    EXPECT_EQ(preferences.GetNeutralization(2), nullptr);
}

// Covers the correction and the description too, which are part of the preferences.
TEST(PreferenceKeysTest, EachValueIsReadFromItsOwnKey) {
    // Reads the text into new preferences and writes them again; an empty text stands for the
    // defaults. A text that comes back unchanged was understood completely.
    const auto rewrite = [](const std::string& xml) {
        CPreferences preferences;
        if (!xml.empty()) {
            CStreamMemory stream({xml.begin(), xml.end()});
            CXmlKeyCoder reader(stream, static_cast<std::int32_t>(xml.size()));
            preferences.ReadTagged(reader);
        }
        CXmlKeyCoder writer;
        preferences.WriteTagged(writer);
        CStreamMemory stream;
        writer.SaveToStream(stream, false);
        return std::string(stream.GetBytes().begin(), stream.GetBytes().end());
    };
    // An empty string is written as a single tag that the expression below does not match, so it
    // gets a text first. Writing the result once more brings it into the form that rewrite
    // produces, without which the comparisons would fail for unrelated reasons.
    const std::string defaults =
        rewrite(std::regex_replace(rewrite(""), std::regex("<string/>"), "<string>text</string>"));
    // Group 1 is the key, group 2 a boolean, 3 a number and 4 a string. Keys that are followed by
    // something else, such as a nested dictionary, do not match and are passed over.
    const std::regex entry(
        R"(<key>(\w+)</key>\s*<(?:(true|false)|(?:integer|real)>(-?[\d.]+)|string>([^<]*)))");
    std::set<std::string> notKept;
    for (auto match = std::sregex_iterator(defaults.begin(), defaults.end(), entry);
         match != std::sregex_iterator(); ++match) {
        const std::size_t value = (*match)[2].matched ? 2 : (*match)[3].matched ? 3 : 4;
        const std::string old = match->str(value);
        // Booleans are flipped and strings get an x. Numbers lose their fraction in stoi before 1
        // is added, so 2.5 would become 3, which still differs from the old value.
        const std::string other = old == "true"    ? "false"
                                  : old == "false" ? "true"
                                  : value == 3     ? std::to_string(std::stoi(old) + 1)
                                                   : old + "x";
        // Works on a copy, because the iterator still points into defaults. The position counts
        // from the start of the text, so exactly this one value is replaced even if its key occurs
        // several times.
        const std::string changed = std::string(defaults).replace(match->position(value), old.size(), other);
        // Differs if the new value was lost, adjusted or also landed in another key. The set holds
        // names, so a key that fails in several places is listed once.
        if (rewrite(changed) != changed) notKept.insert(match->str(1));
    }
    // CurrentSetup and the preferences' own AutoFocus are only there for older versions, X and Y are the
    // fixed ends of curves, and the others take only certain values.
    EXPECT_EQ(notKept, (std::set<std::string>{"AutoFocus", "CurrentSetup", "GradationLines", "Rotation",
                                              "UseCurrentSetupForQvx", "X", "Y", "streamableVersion"}));
}

TEST(RecentPlacesTest, OnlyTheFirstListOfAKindDropsItsOldest) {
    const auto place = [](std::int32_t n) {
        return CFileSpec("Roll " + std::to_string(n), 1, 2, false, 0, 0);
    };
    CPreferences preferences;
    for (std::int32_t n = 0; n <= 10; ++n) {
        // The result is the index of the place. List 0 holds ten, so adding number 10 drops number
        // 0 and returns 9 again; list 1 goes on to index 10.
        EXPECT_EQ(preferences.AddRecent(1, 0, place(n)), std::min(n, 9));
        EXPECT_EQ(preferences.AddRecent(1, 1, place(n)), n);
    }
    EXPECT_EQ(preferences.FindRecent(1, 0, place(0)), -1);
    // With number 0 gone the rest moved down by one, so number 4 is at index 3.
    EXPECT_EQ(preferences.FindRecent(1, 0, place(4)), 3);
    EXPECT_EQ(preferences.FindRecent(0, 1, place(4)), -1);

    // Index 2 is number 3 by now. Nine entries remain, so index 9 in the next line does not exist
    // and changes nothing, which leaves number 10 at index 8.
    preferences.RemoveRecent(1, 0, 2);
    preferences.RemoveRecent(1, 0, 9);
    EXPECT_EQ(preferences.FindRecent(1, 0, place(3)), -1);
    EXPECT_EQ(preferences.FindRecent(1, 0, place(10)), 8);
    // Here -1 is not ignored as it is for neutralizations: number 10 is gone afterwards. The other
    // list of the same kind is not affected.
    preferences.RemoveRecent(1, 0, -1);
    EXPECT_EQ(preferences.FindRecent(1, 0, place(10)), -1);
    EXPECT_EQ(preferences.FindRecent(1, 1, place(10)), 10);
}

}  // namespace
