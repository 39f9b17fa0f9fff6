/*
 * Records are written out as hexadecimal text, turned into bytes and read back through a memory
 * stream, so that the fields can be checked against known numbers. The body builders nest: a
 * capture body embeds a buffer body, which embeds a colour body, and one flag chooses the legacy
 * or the current form at each level. The size, rectangle and correction tests start from a record
 * read in this way and then change single fields before they call the method under test.
 */
#include "engine/colour/raw_records/raw_records.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/colour/raw_correction/raw_color_correction.h"
#include "engine/colour/raw_records/raw_capture_params.h"
#include "engine/foundation/streams/stream_memory.h"
#include "engine/imagemodel/preferences/camera_preferences.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using testing::ElementsAre;

// Spaces go first, so the text can be grouped freely. The digits left must be even in number, or
// the last one becomes a byte on its own.
Bytes FromHex(std::string text) {
    std::erase(text, ' ');
    Bytes bytes;
    for (std::size_t i = 0; i < text.size(); i += 2)
        bytes.push_back(std::stoi(text.substr(i, 2), nullptr, 16));
    return bytes;
}

// Eight digits, high byte first, with spaces around them so that pieces can be joined. The buffer
// also holds a 64-bit value: sixteen digits, two spaces and the terminator take 19 characters.
std::string Word(std::size_t value) {
    char text[20];
    std::snprintf(text, sizeof text, " %08zx ", value);
    return text;
}

// In the current form the length counts the 01 byte as well as the body, so a body of 4 bytes
// becomes 00000005 01 and then the 4 bytes. The legacy form nests the bare body.
std::string Embedded(const std::string& body, bool legacy) {
    return legacy ? body : Word(FromHex(body).size() + 1) + "01" + body;
}

// Gains 1, 2, 4; a diagonal matrix of 2; tone 2, 4, 0.5; limits 0.25 and 0.5, low word first.
std::string ColorBody(int version, bool legacy) {
    std::string body =
        Word(version) + "3f800000 40000000 40800000" +
        "40000000 00000000 00000000 00000000 40000000 00000000 00000000 00000000 40000000 40000000 40800000";
    if (version >= 5) body += "3f000000 00000000 3fd00000 00000000 3fe00000";
    // The legacy form fills up after the single byte, which brings 81 bytes to 84. The filler is
    // ee and not 00, so a reader that takes it for data gets a wrong value instead of a plausible
    // zero.
    if (version >= 6) body += std::string(legacy ? "00 eeeeee" : "00") + "00000000 00000000 00000007";
    return body;
}

// 4092 x 3000 with margins 1, 2, 3, 4; sixteen shots; gains 1, 2, 1; levels 2, 1, 4.
std::string BufferBody(int colorVersion, bool legacy) {
    // Before the colour record stand 94 bytes; the two filler bytes of the legacy form make them
    // 96.
    return "00000005 00000ffc 00000bb8 00000001 00000002 00000003 00000004 0010 000f 00000005 00000006 "
           "00000007"
           "0102030405060708 0000000000000000000000000000 0009 3f800000 40000000 3f800000 40000000 3f800000 "
           "40800000 044c" +
           std::string(legacy ? "eeee" : "") + Embedded(ColorBody(colorVersion, legacy), legacy) +
           (legacy ? "" : "0000 00000000 00000000 00000000");
}

// The rotation, 90 as a float, moves with the version: version 6 has it before the buffer record,
// versions 7 and 8 after it. The body lacks the leading 01 that Write puts out.
std::string CaptureBody(int version, int colorVersion, bool legacy, const std::string& backClass = "06") {
    const std::string pad = legacy ? "eeee" : "";
    const std::string ninety = "42b40000";
    return Word(version) + "83 0c 0a 0d 0900 fffb 0011" + pad + "00000012 0013 0014 00000015 0016" + pad +
           "00000017" + (version >= 5 ? "00000018" + backClass : "") + (version == 6 ? ninety : "") +
           Embedded(BufferBody(colorVersion, legacy), legacy) + (version >= 7 ? ninety : "") +
           (version >= 8 ? "0b 0303 00c8 00000c80" : "");
}

// Reading must end exactly at the end of the stream, so a field of the wrong width shows up in
// each test that uses this helper, even if the values it checks happen to fit.
CRawCaptureInfo ReadCapture(const std::string& body, bool legacy = false) {
    CStreamMemory stream(FromHex(body));
    CRawCaptureInfo info;
    info.ReadFields(stream, legacy ? RecordForm::kLegacy : RecordForm::kCurrent);
    EXPECT_EQ(stream.Tell(), stream.GetSize());
    return info;
}

TEST(RawRecordsTest, ReadsAndWritesEveryVersion) {
    for (int version = 3; version <= 8; ++version) {
        for (const bool legacy : {false, true}) {
            SCOPED_TRACE(std::to_string(version) + (legacy ? " legacy" : ""));
            // Gives the colour versions 4, 4, 4, 5, 6, 6 for the capture versions 3 to 8.
            const int colorVersion = std::clamp(version - 1, 4, 6);
            const CRawCaptureInfo c = ReadCapture(CaptureBody(version, colorVersion, legacy), legacy);
            EXPECT_EQ(std::tuple(c.m_nBodyCode, c.m_nShutterCode, c.m_nApertureCode, c.m_nShutterCode2,
                                 c.m_nFlags, c.m_nSensorTemperature),
                      std::tuple(131, 12, 10, 13, 0x900, -5));
            EXPECT_EQ(std::tuple(c.m_nInfoB, c.m_nInfoC, c.m_nCaptureKind, c.m_nInfoD, c.m_nBackSerial,
                                 c.m_nInfoF, c.m_nInfoG),
                      std::tuple(17, 18, 19, 20, 21, 22, 23));
            // Fields that a version lacks must come out as defaults, here 0 and 3, and not stay
            // unset.
            EXPECT_EQ(std::pair(c.m_nCaptureValue, c.m_nBackClass),
                      version >= 5 ? std::pair(24, 6) : std::pair(0, 3));
            EXPECT_EQ(c.m_fRotation, version >= 6 ? 90 : 0);
            // Before version 8: 2 x 50 / 1.1 + 0.4.
            EXPECT_EQ(
                std::tuple(c.m_nModelCode, c.m_nBackRevision, c.m_nExposureIndex, c.m_nColorTemperature),
                version >= 8 ? std::tuple(11, 771, 200, 3200) : std::tuple(6, 0, 91, 5700));
            // A quarter turn swaps the sides: 3000 - 3 - 4 = 2993 lines become the width, against
            // 4092 - 1 - 2 = 4089 without rotation. Both are doubled.
            EXPECT_EQ(c.RawBufferOutputWidth(), version >= 6 ? 2 * 2993 : 2 * 4089);

            const CRawImageBufferInfo& b = c.m_BufferInfo;
            EXPECT_EQ(std::tuple(b.m_nLeft, b.m_nRight, b.m_nTop, b.m_nBottom, b.m_nVariant, b.m_nProcParamB,
                                 b.m_nProcParamA),
                      std::tuple(1, 2, 3, 4, 15, 9, 1100));
            EXPECT_THAT(b.m_fLevel, ElementsAre(2, 1, 4));
            const CRawColorCorrectionInfo& color = b.m_ColorInfo;
            EXPECT_EQ(std::tuple(color.m_fGain[2], color.m_fMatrix[8], color.m_fToneLow, color.m_fToneHigh),
                      std::tuple(4, 2, 2, 4));
            EXPECT_EQ(std::tuple(color.m_fTonePower, color.m_dDesatLow, color.m_dDesatHigh),
                      colorVersion >= 5 ? std::tuple(0.5f, 0.25, 0.5) : std::tuple(1.0f, 0.01, 0.09));
            EXPECT_EQ(color.m_nReserved[2], colorVersion >= 6 ? 7 : 0);

            CStreamMemory written;
            c.Write(written);
            // Writing keeps the version number but uses the current form, even for a record that
            // was read as legacy, so the filler bytes must be gone.
            EXPECT_EQ(written.GetBytes(), FromHex("01" + CaptureBody(version, colorVersion, false)));
        }
    }
    // The body has 261 bytes, and the leading 01 makes 262.
    EXPECT_EQ(ReadCapture(CaptureBody(8, 6, false)).GetSize(false), 262);
    // Version 7 has no model code or exposure index of its own, so both follow from the back
    // class: class 4 gives 8 and 50 where class 6 gave 6 and 91.
    const CRawCaptureInfo class4 = ReadCapture(CaptureBody(7, 6, false, "04"));
    EXPECT_EQ(std::tuple(class4.m_nModelCode, class4.m_nExposureIndex), std::tuple(8, 50));
}

// Checks the matrix after a whole round of init, write and read, so it does not tell which of
// these steps replaces it.
TEST(RawRecordsTest, ReplacesTheRetiredMatrix) {
    CRawColorCorrectionInfo info;
    info.InitFromCapture(GetCameraPreferences().m_aafExtraMatrix[0], nullptr);
    CStreamMemory stream;
    info.Write(stream);
    stream.Seek(0);
    info.Read(stream);
    EXPECT_EQ(info.m_fMatrix[0], 1.5130f);
}

TEST(RawRecordsTest, TellsTheSizeOfTheRawData) {
    CRawImageBufferInfo info = ReadCapture(CaptureBody(8, 6, false)).m_BufferInfo;
    std::int32_t bytes = 0, width = 0, height = 0;
    bool isRGB = false;
    // Kinds 1 and 3 count the full buffer with 2 and 6 bytes a pixel. Kinds 4 and 16 count the
    // area inside the margins, the latter with four times as many bytes. The reported width and
    // height stay those of the full buffer.
    for (const auto& [kind, size] : {std::pair(1, 4092 * 3000 * 2),
                                     {3, 4092 * 3000 * 6},
                                     {4, 4089 * 2993 * 6},
                                     {16, 4089 * 2993 * 24}}) {
        info.m_nShotKind = static_cast<std::int16_t>(kind);
        ASSERT_TRUE(info.GetDataSize(bytes, isRGB, width, height));
        EXPECT_EQ(std::tuple(bytes, isRGB, width, height), std::tuple(size, kind > 1, 4092, 3000));
    }
    // The kind is still 16, so the size would be 4089 x 299993 x 24, about 29 thousand million
    // bytes, far beyond a 32-bit integer.
    info.m_nHeight = 300000;
    EXPECT_FALSE(info.GetDataSize(bytes, isRGB, width, height));
}

TEST(RawRecordsTest, MapsARectangleBackIntoTheRawBuffer) {
    CRawCaptureInfo info = ReadCapture(CaptureBody(8, 6, false));
    const auto map = [&](std::int16_t kind, float rotation, std::int32_t expand) {
        info.m_BufferInfo.m_nShotKind = kind;
        info.m_fRotation = rotation;
        const CXRect raw = info.GetRawRect(CXRect(10, 20, 40, 80), expand);
        return std::array{raw.m_left, raw.m_top, raw.m_right, raw.m_bottom};
    };
    // The active area is 1, 3, 4090, 2996.
    EXPECT_THAT(map(1, 0, 15), ElementsAre(-4, 8, 56, 98));
    // At 90 degrees x comes from the old y, 1 + 20 to 1 + 80, and y runs back from the bottom,
    // 2996 - 40 to 2996 - 10.
    EXPECT_THAT(map(1, 90, 0), ElementsAre(21, 2956, 81, 2986));
    EXPECT_THAT(map(1, 180, 0), ElementsAre(4050, 2916, 4080, 2976));
    EXPECT_THAT(map(1, 270, 0), ElementsAre(4010, 13, 4070, 43));
    // Kind 4 ignores both margins and rotation: the rectangle only grows by 15, and its left side,
    // -5, is cut to 0. For kind 1 above, -4 was kept.
    EXPECT_THAT(map(4, 90, 15), ElementsAre(0, 5, 55, 95));
}

// Two shots share a byte, the even one in the high half, with y in the low two bits of each half.
// The values fit rounded steps of 200 above 100: 700 gives 3, 310 gives 1 and 480 gives 2.
TEST(RawRecordsTest, PacksShotPositionsInFourSteps) {
    std::array<CRawImageBufferInfo::ShotPosition, 16> positions;
    positions.fill({500, 100});
    positions[1].y = 700;
    positions[2].y = 310;
    positions[15].y = 480;
    CRawImageBufferInfo info;
    info.SetShotPositions(positions);
    EXPECT_THAT(info.m_ShotPositions, ElementsAre(0x03, 0x10, 0, 0, 0, 0, 0, 0x02));
}

TEST(RawRecordsTest, PutsACorrectionBackIntoItsState) {
    CRawColorCorrectionInfo info = ReadCapture(CaptureBody(5, 4, false)).m_BufferInfo.m_ColorInfo;
    CRawColorCorrection correction(CColorMatrix(), 1.8);
    ASSERT_TRUE(info.ApplyTo(correction, true));
    EXPECT_EQ(correction.GetMatrix(), CColorMatrix::Diagonal(2, 2, 2));
    EXPECT_EQ(std::tuple(correction.GetToneHigh(), correction.GetChromaLimits().desatHigh),
              std::tuple(4, 0.09));

    // With true, this matrix from the preferences is not taken over, though the call succeeds: the
    // 2 checked next is left from the first ApplyTo. With false it replaces the old one.
    info.m_fMatrix = GetCameraPreferences().m_aafColorMatrix[0];
    ASSERT_TRUE(info.ApplyTo(correction, true));
    EXPECT_EQ(correction.GetMatrix()[0][0], 2);
    ASSERT_TRUE(info.ApplyTo(correction, false));
    EXPECT_EQ(correction.GetMatrix()[0][0], 1.6405f);
    info.m_nFormatVersion = 3;
    EXPECT_FALSE(info.ApplyTo(correction, false));
}

TEST(RawCaptureParamsTest, GivesTheGainsOfAWhiteBalanceCode) {
    const struct {
        std::uint16_t code;
        double red, green, blue;
    } cases[] = {{0xA000, 1.22214, 1, 1.48114}, {0xA003, 1.45, 1, 1.28},       {5400, 1.45, 1, 1.28},
                 {1000, 1.16, 1, 1.536},        {0xC000, 1.62136, 1, 1.12873}, {12000, 1.74, 1, 1.024}};
    for (const auto& [code, red, green, blue] : cases) {
        CRawCaptureParams params;
        params.m_nMaker5 = code;
        // The same in each case, so the differences between the results come from the code alone.
        params.m_nColorTemperature = 8000;
        EXPECT_THAT(GainsForColorTemperature(params).GetValues(),
                    testing::Pointwise(testing::DoubleNear(1e-5), {red, green, blue}))
            << code;
    }
}

}  // namespace
