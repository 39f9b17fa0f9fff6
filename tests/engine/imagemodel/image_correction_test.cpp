/*
 * Checks how CImageCorrection is stored and read back: as a binary record, as keyed XML, as single
 * keyed groups and through the record factory. Binary records are written as hex text, and a
 * record of an older version is a shorter piece of the same text, because each version adds its
 * fields at the end. The tests pin what a reader fills in for fields that are absent. The last
 * test turns measured points into shadow and highlight levels.
 */
#include "engine/imagemodel/image_correction.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>

#include "engine/foundation/archives/xml_key_coder.h"
#include "engine/imagemodel/image_description.h"
#include "tests/engine/imagemodel/record_bytes.h"

namespace {

// A space follows each copy, the last one too, so results can be joined with further hex text
// directly.
std::string Repeat(const std::string& text, int count) {
    std::string result;
    for (int i = 0; i < count; ++i) {
        result += text + " ";
    }
    return result;
}

const std::string kGradation = "00 03 01 00 02 00 00 3F 80 00 00 FF FF 3F 80 00 00 FF FF";

// A new correction, item by item.
std::string GetDefaultRecord() {
    // The record starts with its version, 0B for 11. Numbers have their high byte first, so the
    // gamma 40 0C CC CD is the float 2.2.
    return "0B " + Repeat(kGradation, 7) + "00 00 40 0C CC CD " + Repeat("00 80 FF", 4) +
           Repeat("00 00", 36) +
           // Colour correction on, sharpening, automatic levels, casts, dots, conversion
           "01 00 00 00 0A 00 0A 00 00 00 00 00 00 00 00 01 00 FF FF FF 01 00 "
           // Profile names, soft proof, film, sharpening on, mode, saturation, threshold
           "00 00 00 00 01 00 00 00 00 80 "
           // Noise limit, sharpening of the channels, enhanced shadows, embedded profile
           "00 00 64 00 64 00 64 00 00 "
           // Places of three profiles, CMYK name
           "00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 "
           // Lightness, sliders, film parameters, black and white, dust, grey profile
           "00 00 00 00 00 00 00 00 00 32 00 32 00 32 01 00 00 32 00 00 00 00 00 00 00";
}

TEST(ImageCorrectionTest, WritesTheCurrentVersionByteForByte) {
    CImageCorrection correction;
    EXPECT_EQ(ToHex(WriteRecord(correction)) + " ", GetDefaultRecord() + " ");

    correction.SetSourceKind(kSourceFile);
    correction.SetDefaults();
    EXPECT_EQ(correction.GetGamma(), 2.0f);
    // A file source gets gamma 2.0, which is 40 00 00 00, and a shadow byte of 10. The search
    // covers the first two of the four level triples that follow the gamma.
    EXPECT_NE(ToHex(WriteRecord(correction)).find("40 00 00 00 10 80 FF 10 80 FF"), std::string::npos);
}

// A record of any version, with values that differ from the defaults, and the places where versions end.
struct VersionedRecord {
    std::string text;
    // Entry n - 1 is the length of the text for version n, in characters and without the leading
    // version byte.
    std::vector<std::size_t> ends;
};

VersionedRecord MakeRecord() {
    // Each piece holds just what its version adds and ends with a space. A cut at the end of a
    // piece therefore falls between two bytes. A new version needs a new piece here and a higher
    // limit in the loop that reads them.
    const std::string additions[] = {
        /* 1 */ Repeat(kGradation, 7) + "05 FB 3F 80 00 00 " + Repeat("01 02 03", 4) + Repeat("FF FF", 36) +
            "00 00 07 00 08 00 09 04 05 01 01 00 01 02 03 02 00 04 05 06 00 01 "
            "52 6F 6C 76 65 6E 46 61 78 20 49 6E 70 75 74 00 72 67 62 00 01 02 00 ",
        /* 2 */ "04 FF FE 00 64 ",
        /* 3 */ "0B 00 01 00 02 00 03 ",
        /* 4 */ "00 ",
        /* 5 */ "01 00 01 00 00 00 02 00 03 00 00 00 04 00 05 00 00 00 06 63 6D 00 ",
        /* 6 */ "00 14 ",
        /* 7 */ "01 02 03 04 05 FF ",
        /* 8 */ "00 0A 00 0B 00 0C ",
        /* 9 */ "00 ",
        /* 10 */ "01 00 21 ",
        /* 11 */ "67 00 00 07 00 00 00 08 ",
    };
    VersionedRecord record;
    for (const std::string& addition : additions) {
        record.text += addition;
        record.ends.push_back(record.text.size());
    }
    return record;
}

TEST(ImageCorrectionTest, ReadsEveryVersion) {
    const VersionedRecord record = MakeRecord();
    for (int version = 1; version <= 11; ++version) {
        SCOPED_TRACE(version);
        // The leading 00 only keeps a place for the version number, which is put in next.
        std::vector<std::uint8_t> bytes = FromHex("00 " + record.text.substr(0, record.ends[version - 1]));
        bytes[0] = static_cast<std::uint8_t>(version);

        CImageCorrection correction;
        // The record does not carry this switch. Turning it off first shows that reading turns it
        // on again and does not just leave it as it was.
        correction.SetApplyCurves(false);
        // The reader must use up the whole record of each version, neither stopping early nor
        // asking for more.
        EXPECT_EQ(ReadRecord(correction, bytes), static_cast<std::int64_t>(bytes.size()));
        EXPECT_TRUE(correction.GetApplyCurves());
        EXPECT_EQ(correction.GetContrast(), 5);
        // Contrast and brightness are signed bytes, so FB is -5.
        EXPECT_EQ(correction.GetBrightness(), -5);
        EXPECT_EQ(correction.GetGamma(), 1.0f);
        // Shadow and highlight are stored as 8-bit values and scaled by 64: the triple 01 02 03
        // gives a shadow of 64 and a highlight of 192. The grey point stays 8-bit and reads as 2.
        EXPECT_EQ(correction.GetShadow(3), 64);
        EXPECT_EQ(correction.GetGray(0), 2);
        EXPECT_EQ(correction.GetHighlight(1), 192);
        EXPECT_EQ(correction.GetColorCorr(35), -1);
        EXPECT_EQ(correction.GetUSMDarkLimit(), 8);
        EXPECT_EQ(correction.GetAutoHighlight(), 5);
        EXPECT_EQ(correction.GetDotColor(2), 3);
        EXPECT_EQ(correction.GetDotColor(7), 4);
        EXPECT_EQ(correction.GetEndPoint(0), 2);
        EXPECT_EQ(correction.GetInputProfile().GetName(), "Rolvenfax Input");
        EXPECT_EQ(correction.GetFilmType(), kFilmBlackWhiteNegative);
        EXPECT_FALSE(correction.GetApplyUSM());

        // From here on the expected value depends on the version: the first choice comes from the
        // record, the second is what an older record gets.
        EXPECT_EQ(correction.GetMode(), version >= 2 ? kModeCMYK : kModeRGB);
        EXPECT_EQ(correction.GetSaturation(), version >= 2 ? -2 : 0);
        EXPECT_EQ(correction.GetThreshold(), version >= 2 ? 100 : 128);
        // The bytes of version 1 already contain the 9, but it counts only from version 3 on;
        // before that the radius is 10.
        EXPECT_EQ(correction.GetUSMRadius(), version >= 3 ? 9 : 10);
        EXPECT_EQ(correction.GetUSMNoiseLimit(), version >= 3 ? 11 : 0);
        EXPECT_EQ(correction.GetUSMColFactor(2), version >= 3 ? 3 : 100);
        // Older records turn this on, unlike a new correction, which has it off. From version 4 on
        // the stored 00 decides.
        EXPECT_EQ(correction.GetEnhancedShadow(), version < 4);
        EXPECT_EQ(correction.GetEmbedProfile(), version >= 5);
        EXPECT_EQ(correction.GetConvert(), version >= 2);
        EXPECT_EQ(correction.GetInputProfile().GetParID(), version >= 5 ? 2 : 0);
        EXPECT_EQ(correction.GetRGBProfile().GetVRefNum(), version >= 5 ? 3 : 0);
        // Before version 5 there is no separate CMYK name, and the profile takes the second stored
        // name, rgb.
        EXPECT_EQ(correction.GetCMYKProfile().GetName(), version >= 5 ? "cm" : "rgb");
        EXPECT_EQ(correction.GetLightness(), version >= 6 ? 20 : 0);
        EXPECT_EQ(correction.GetGradationSlider(5), version >= 7 ? -1 : 0);
        EXPECT_EQ(correction.GetFilmHighlightCompensation(), version >= 8 ? 12 : 50);
        EXPECT_EQ(correction.GetOptimizeBlackWhite(), version < 9);
        EXPECT_EQ(correction.GetApplyDust(), version >= 10);
        EXPECT_EQ(correction.GetDustLevel(), version >= 10 ? 33 : 50);
        EXPECT_EQ(correction.GetGrayProfile().GetName(), version >= 11 ? "g" : "");
        EXPECT_EQ(correction.GetGrayProfile().GetParID(), version >= 11 ? 8 : 0);
    }
}

TEST(ImageCorrectionTest, TakesARecordThatIsCutShort) {
    const std::vector<std::uint8_t> whole = FromHex("0B " + MakeRecord().text);
    for (std::size_t length = 0; length < whole.size(); ++length) {
        CImageCorrection correction;
        // Each length from 0 to one byte less than the whole record is tried. The ID of the grey
        // profile is the last field, 00 00 00 08, so a single missing byte must leave it at 0.
        ReadRecord(correction, {whole.begin(), whole.begin() + static_cast<std::ptrdiff_t>(length)});
        // A correction that was filled only in part must still be able to build its tables.
        if (length % 16 == 0) correction.BuildLookupTables();
        EXPECT_EQ(correction.GetGrayProfile().GetParID(), 0) << length;
    }
}

TEST(ImageCorrectionTest, KeepsItsKeyedForm) {
    CImageCorrection correction;
    ReadRecord(correction, FromHex("0B " + MakeRecord().text));
    correction.GetGradation(6).AddPoint(10, 20);
    correction.SetColorNoiseRadius(7);
    correction.SetDotColor(13, 9);
    correction.SetApplyCurves(false);
    correction.SetApplyCNFilter(false);
    CXmlKeyCoder coder;
    correction.WriteTagged(coder);

    CImageCorrection copy;
    // Both sliders start with a value that the record does not have, so it can be told afterwards
    // which one was read: slider 0 becomes 1, slider 4 keeps its 99.
    copy.SetGradationSlider(0, 99);
    copy.SetGradationSlider(4, 99);
    copy.ReadTagged(coder);
    EXPECT_EQ(copy.GetReadVersion(), 11);
    // The point (10, 20) lies between the two end points of the curve and so has index 1.
    EXPECT_EQ(copy.GetGradation(6).GetPoint(1).GetY(), 20);
    EXPECT_EQ(copy.GetColorNoiseRadius(), 7);
    EXPECT_EQ(copy.GetDotColor(13), 9);
    EXPECT_EQ(copy.GetHighlight(3), 192);
    EXPECT_EQ(copy.GetRGBProfile().GetName(), "rgb");
    EXPECT_FALSE(copy.GetApplyCurves());
    EXPECT_FALSE(copy.GetApplyCNFilter());
    // Three of the six sliders are keyed.
    EXPECT_EQ(copy.GetGradationSlider(0), 1);
    EXPECT_EQ(copy.GetGradationSlider(4), 99);

    // Written again, both forms are the same but for what only the binary form carries.
    CXmlKeyCoder second;
    copy.WriteTagged(second);
    CStreamMemory firstText, secondText;
    coder.SaveToStream(firstText, false);
    second.SaveToStream(secondText, false);
    // The copy still differs in slider 4, so equal bytes also confirm that this slider is not part
    // of the keyed form.
    EXPECT_EQ(firstText.GetBytes(), secondText.GetBytes());

    // Absent keys are handled in two ways. The switches for curves and colour noise go back to on,
    // though they were off, while the colour correction switch and the highlight keep what they
    // had.
    CXmlKeyCoder empty;
    copy.ReadTagged(empty);
    EXPECT_TRUE(copy.GetApplyCurves());
    EXPECT_TRUE(copy.GetApplyCNFilter());
    EXPECT_FALSE(copy.GetApplyCC());
    EXPECT_EQ(copy.GetHighlight(3), 192);
}

TEST(ImageCorrectionTest, KeepsGroupsApart) {
    const struct {
        std::int32_t group;
        std::function<void(CImageCorrection&)> change;
    } groups[] = {
        {kGroupTone, [](CImageCorrection& correction) { correction.SetContrast(9); }},
        {kGroupGradations, [](CImageCorrection& correction) { correction.GetGradation(2).AddPoint(7, 8); }},
        {kGroupLevels, [](CImageCorrection& correction) { correction.SetGray(2, 100); }},
        {kGroupColors, [](CImageCorrection& correction) { correction.SetSaturation(9); }},
        {kGroupSharpening, [](CImageCorrection& correction) { correction.SetUSMNoiseLimit(9); }},
        {kGroupDust, [](CImageCorrection& correction) { correction.SetDustLevel(9); }},
        {kGroupColorNoise, [](CImageCorrection& correction) { correction.SetColorNoiseRadius(9); }},
    };
    // A group below 0 stands for the whole keyed form, which is used to compare complete
    // corrections.
    const auto write = [](const CImageCorrection& correction, std::int32_t group) {
        CXmlKeyCoder coder;
        group < 0 ? correction.WriteTagged(coder)
                  : correction.WriteTaggedGroup(CorrectionGroup{group}, coder);
        CStreamMemory stream;
        coder.SaveToStream(stream, false);
        return stream.GetBytes();
    };
    for (const auto& [group, change] : groups) {
        SCOPED_TRACE(group);
        CImageCorrection source;
        // The source has the changes of all groups, so a setting written with the wrong group
        // would show up in the target.
        for (const auto& other : groups) {
            other.change(source);
        }
        CImageCorrection expected;
        change(expected);

        const std::vector<std::uint8_t> part = write(source, group);
        CStreamMemory stream(part);
        CXmlKeyCoder coder(stream, static_cast<std::int32_t>(part.size()));
        CImageCorrection target;
        target.ReadTaggedGroup(CorrectionGroup{group}, coder);
        // The whole forms are compared, so the test fails when a group loses its own setting and
        // also when it brings in one of another group.
        EXPECT_EQ(write(target, -1), write(expected, -1));
    }
}

TEST(RecordFactoryTest, MakesTheRecordsOfTheImageModel) {
    const CImageDescription description;
    const CImageCorrection correction;
    const CPointCurve curve;
    for (const CStreamable* record :
         {static_cast<const CStreamable*>(&description), static_cast<const CStreamable*>(&correction),
          static_cast<const CStreamable*>(&curve)}) {
        CStreamMemory stream;
        record->WriteWithType(stream);
        // Writing leaves the stream at its end, so it goes back to the start, where the type
        // stands that tells the factory what to make.
        stream.Seek(0);
        const std::unique_ptr<CStreamable> made = CStreamable::CreateFromStream(stream);
        ASSERT_TRUE(made);
        EXPECT_EQ(made->GetTypeID(), record->GetTypeID());
        EXPECT_EQ(WriteRecord(*made), WriteRecord(*record));
    }
}

TEST(ImageCorrectionTest, TakesLevelsFromMeasuredPoints) {
    using Levels = CImageCorrection::RGBLevels;
    CImageCorrection correction;
    // The square root of a quarter, a ninth and a whole.
    Levels shadow{1024, 4096, 100};
    Levels highlight{16383, 9216, 9216};
    // Both arguments are also results. Without cast removal all channels share one level: the
    // darkest shadow value, the root of 100 * 16383, cut to 1279, and the brightest highlight
    // value, 16383.
    correction.SetLevelsFromPoints(shadow, highlight);
    EXPECT_EQ(shadow, (Levels{1279, 1279, 1279}));
    EXPECT_EQ(highlight, (Levels{16383, 16383, 16383}));
    EXPECT_EQ(correction.GetShadow(0), 1279);
    EXPECT_EQ(correction.GetHighlight(3), 16383);

    correction.SetRemoveCastHighlight(true);
    correction.SetRemoveCastShadow(true);
    correction.SetAutoHighlight(10);
    correction.SetAutoShadow(127);
    shadow = {0, 0, 0};
    highlight = {16383, 16383, 0};
    // Now each channel goes by its own span. Ten percent of 16383 is 1638, which leaves a
    // highlight of 14745; 127 percent goes past the top and is held at 16383. The third channel
    // has no span and stays at 0.
    correction.SetLevelsFromPoints(shadow, highlight);
    EXPECT_EQ(highlight, (Levels{14745, 14745, 0}));
    EXPECT_EQ(shadow, (Levels{16383, 16383, 0}));

    // On a negative the first point is the brighter one.
    correction.ResetToneSettings();
    correction.SetFilmType(kFilmColorNegative);
    highlight = {0, 0, 65535};
    shadow = {16383, 16383, 16383};
    // The points change places in the call. On a negative the low values of the first point give
    // the highlight of 16383 and the full values of the second give a shadow of 0. The input 65535
    // is beyond the 14-bit range.
    correction.SetLevelsFromPoints(highlight, shadow);
    EXPECT_EQ(correction.GetHighlight(0), 16383);
    EXPECT_EQ(correction.GetShadow(1), 0);
}

}  // namespace
