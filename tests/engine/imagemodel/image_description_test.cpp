/*
 * Checks how an image description is stored and how its geometry is worked out. The storage tests
 * take two routes: the versioned binary record, largely through WriteRecord and ReadRecord, and
 * the keyed form, through WriteTagged and ReadTagged on a CXmlKeyCoder. The rest set up fresh
 * descriptions and compare getters, sizes or mapped coordinates with expected values. The tests
 * share nothing but the constant kDefaultRecord.
 */
#include "engine/imagemodel/image_description.h"

#include <gtest/gtest.h>

#include <tuple>

#include "engine/foundation/archives/xml_key_coder.h"
#include "tests/engine/imagemodel/record_bytes.h"

namespace {

// Version 0B, frame 01, mirror 00, resolution 01 2C (300), descreen 00, metric 01, adaptive light
// 00 00 and zoom 42 C8 00 00 (100.0f), high bytes first. After the four crop floats come stored
// flag 01, rotation 00 00, capture type 00, exposure 00 0C (12), aperture 00 09, resize level 01,
// ISO 42 48 00 00 (50.0f), auto focus 01 and feeder position 00 01.
const std::string kDefaultRecord =
    "0B 01 00 01 2C 00 01 00 00 42 C8 00 00 "
    "00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 "
    "01 00 00 00 00 0C 00 09 01 42 48 00 00 01 00 01";

TEST(ImageDescriptionTest, WritesTheCurrentVersionByteForByte) {
    CImageDescription description;
    EXPECT_EQ(ToHex(WriteRecord(description)), kDefaultRecord);

    // Each value set here differs from its default. The record keeps only the low byte 2F of the
    // frame and the low 16 bits 02 03 of the exposure, and it does not hold the frame variant 3.
    description.SetFrame(FrameId{0x12F}, 3);
    description.SetMirror(true);
    description.SetResolution(0x1234);
    description.SetDescreen(-2);
    description.SetMetric(false);
    description.SetAdaptiveLight(200);
    description.SetZoom(50.0f);
    description.SetCrop(1.0f, 2.0f, 3.0f, 4.0f);
    description.SetStoredFlag(false);
    description.SetRotation(270);
    description.SetCaptureType(CaptureType::kSixteenShot);
    description.SetExposure(0x10203);
    description.SetAperture(-1);
    description.SetResizeLevel(kResizeTrueResolution);
    description.SetISO(100.0f);
    description.SetAutoFocus(false);
    description.SetFeederPosition(-3);
    EXPECT_EQ(ToHex(WriteRecord(description)),
              "0B 2F 01 12 34 FE 00 00 C8 42 48 00 00 "
              "3F 80 00 00 40 00 00 00 40 40 00 00 40 80 00 00 "
              "00 01 0E 02 02 03 FF FF 03 42 C8 00 00 00 FF FD");
}

TEST(ImageDescriptionTest, TheDeviceStaysAsItIsSet) {
    const auto set = [](CImageDescription& description, std::int16_t n) {
        description.SetCaptureType(static_cast<CaptureType>(n));
        description.SetExposure(10 + n);
        description.SetAperture(20 + n);
        description.SetISO(static_cast<float>(50 * n));
        description.SetAutoFocus(n == 1);
        description.SetFeederPosition(n);
    };
    CImageDescription stored;
    stored.SetFrame(kFrameFeederHiRes, 3);
    stored.SetMirror(true);
    stored.SetResolution(1234);
    stored.SetDescreen(5);
    stored.SetAdaptiveLight(200);
    stored.SetZoom(50);
    stored.SetCrop(1, 2, 3, 4);
    stored.SetRotation(270);
    stored.SetResizeLevel(kResizeTrueResolution);
    // Copied before the device values are set: expected ends up with the picture values of stored
    // and, through set(expected, 1), the device values of description. That mix is what TakeOver
    // has to yield.
    CImageDescription expected = stored;
    CImageDescription description;
    set(stored, 2);
    set(description, 1);
    set(expected, 1);
    description.TakeOver(stored);
    EXPECT_EQ(WriteRecord(description), WriteRecord(expected));

    // TakeOverExposure brings over exposure, aperture and ISO from n = 2; capture type, auto focus
    // and feeder position stay at n = 1.
    expected.SetExposure(12);
    expected.SetAperture(22);
    expected.SetISO(100);
    description.TakeOverExposure(stored);
    EXPECT_EQ(WriteRecord(description), WriteRecord(expected));
}

// Each version adds to the one before it; what a record lacks keeps its default.
TEST(ImageDescriptionTest, ReadsEveryVersion) {
    // Indexed by version - 2. Version 2 adds zoom 50 and the crop 1, 2, 3, 4, version 5 rotation
    // 90, version 7 exposure -2 and aperture 7. Version 4 adds nothing, but from then on the two
    // bytes AA BB after the frame are gone.
    const std::string additions[] = {
        /* 2 */ "42 48 00 00 3F 80 00 00 40 00 00 00 40 40 00 00 40 80 00 00",
        /* 3 */ "00",
        /* 4 */ "",
        /* 5 */ "00 5A",
        /* 6 */ "02",
        /* 7 */ "FF FE 00 07",
        /* 8 */ "02",
        /* 9 */ "43 48 00 00",
        /* 10 */ "00",
        /* 11 */ "00 05",
    };
    std::string added;
    for (int version = 1; version <= 11; ++version) {
        SCOPED_TRACE(version);
        if (version > 1) added += " " + additions[version - 2];
        // The leading 00 is overwritten with the version below. F0 is frame 240, 04 B0 resolution
        // 1200 and FF descreen -1. Of 77 32 only the low byte counts, since adaptive light has to
        // read 50 (0x32).
        std::vector<std::uint8_t> bytes =
            FromHex((version <= 3 ? "00 F0 AA BB " : "00 F0 ") + std::string("01 04 B0 FF 00 77 32") + added);
        bytes[0] = static_cast<std::uint8_t>(version);

        CImageDescription description;
        // Set beforehand so that the read must replace both: the frame becomes 240, and the
        // variant, which the record does not hold, becomes -1 instead of staying 5.
        description.SetFrame(FrameId{7}, 5);
        EXPECT_EQ(ReadRecord(description, bytes), static_cast<std::int64_t>(bytes.size()));
        EXPECT_EQ(description.GetReadVersion(), version);
        EXPECT_EQ(description.GetFrame(), 240);
        EXPECT_EQ(description.GetFrameVariant(), -1);
        EXPECT_TRUE(description.GetMirror());
        EXPECT_EQ(description.GetResolution(), 1200);
        EXPECT_EQ(description.GetDescreen(), -1);
        EXPECT_FALSE(description.GetMetric());
        EXPECT_EQ(description.GetAdaptiveLight(), 50);
        EXPECT_EQ(description.GetZoom(), version >= 2 ? 50.0f : 100.0f);
        EXPECT_EQ(description.GetCropTop(), version >= 2 ? 2.0f : 0.0f);
        EXPECT_EQ(description.GetCropRight(), version >= 2 ? 3.0f : 0.0f);
        EXPECT_EQ(description.GetStoredFlag(), version < 3);
        EXPECT_EQ(description.GetRotation(), version >= 5 ? 90 : 0);
        EXPECT_EQ(description.GetCaptureType(),
                  version >= 6 ? CaptureType::kSixteenShot : CaptureType::kSingleShot);
        EXPECT_EQ(description.GetExposure(), version >= 7 ? -2 : 12);
        EXPECT_EQ(description.GetAperture(), version >= 7 ? 7 : 9);
        EXPECT_EQ(description.GetResizeLevel(), version >= 8 ? kResizeSpeed : kResizeQuality);
        EXPECT_EQ(description.GetISO(), version >= 9 ? 200.0f : 50.0f);
        EXPECT_EQ(description.GetAutoFocus(), version < 10);
        EXPECT_EQ(description.GetFeederPosition(), version >= 11 ? 5 : 1);
    }
}

TEST(ImageDescriptionTest, TakesARecordThatIsCutShort) {
    const std::vector<std::uint8_t> whole = FromHex(kDefaultRecord);
    // Length 0 lacks even the version byte. The crop in the record is empty, so no cut may produce
    // an area: the width stays at its minimum of 1 and the byte size at 0.
    for (std::size_t length = 0; length < whole.size(); ++length) {
        CImageDescription description;
        ReadRecord(description, {whole.begin(), whole.begin() + static_cast<std::ptrdiff_t>(length)});
        EXPECT_EQ(description.GetOutputWidth(), 1) << length;
        EXPECT_EQ(description.GetByteSize(0), 0) << length;
    }
}

TEST(ImageDescriptionTest, KeepsItsKeyedForm) {
    CImageDescription description;
    description.SetFrame(FrameId{123}, 2);
    description.SetRotation(90);
    description.SetDescreen(-5);
    description.SetExposure(100000);
    description.SetCrop(0.5f, 1.5f, 2.5f, 3.5f);
    CXmlKeyCoder coder;
    description.WriteTagged(coder);

    CImageDescription copy;
    copy.SetFrameVariant(9);
    copy.SetMetric(false);
    copy.ReadTagged(coder);
    EXPECT_EQ(copy.GetFrame(), 123);
    EXPECT_EQ(copy.GetRotation(), 90);
    EXPECT_EQ(copy.GetDescreen(), -5);
    EXPECT_EQ(copy.GetExposure(), 100000);
    EXPECT_EQ(copy.GetCropBottom(), 3.5f);
    // Neither of these is part of the keyed form.
    EXPECT_EQ(copy.GetFrameVariant(), 9);
    EXPECT_FALSE(copy.GetMetric());

    // A rotation of 1 is no quarter turn and reads as 0. The resolution has no key here and also
    // reads as 0, not as the default 300.
    CXmlKeyCoder oldSetup;
    oldSetup.WriteLong("Rotation", 1);
    copy.ReadTagged(oldSetup);
    EXPECT_EQ(copy.GetRotation(), 0);
    EXPECT_EQ(copy.GetResolution(), 0);
}

TEST(ImageDescriptionTest, APulledCropTakesItsZoomAlong) {
    CImageDescription shown;
    shown.SetZoom(80);
    shown.SetCrop(0.5f, 1.5f, 2.5f, 3.5f);
    // PullZoom changes the zoom but remembers the one from before. The second call must not
    // replace the remembered 80 with 61.3, or RemoveCrop would lead back to the wrong zoom.
    shown.PullZoom(61.3f);
    shown.PullZoom(47.9f);
    CXmlKeyCoder coder;
    shown.WriteTagged(coder);
    CImageDescription opened;
    opened.ReadTagged(coder);
    EXPECT_FLOAT_EQ(opened.GetZoom(), 47.9f);

    // SetZoom after a pull replaces the remembered zoom too, so typed stays at 55 when its crop is
    // removed.
    CImageDescription typed = opened;
    typed.SetZoom(55);
    CImageDescription film;
    film.SetZoom(80);
    film.TakeCropOf(opened);
    EXPECT_FLOAT_EQ(film.GetZoom(), 47.9f);
    for (CImageDescription* description : {&opened, &typed, &film}) {
        description->RemoveCrop();
        EXPECT_FALSE(description->HasCrop());
        EXPECT_EQ(description->GetZoom(), description == &typed ? 55 : 80);
    }

    CImageDescription sized;
    sized.ChooseZoom(42);
    sized.SetCrop(0.5f, 1.5f, 2.5f, 3.5f);
    sized.PullZoom(61.3f);
    sized.RemoveCrop();
    EXPECT_EQ(sized.GetZoom(), 42);
    EXPECT_TRUE(sized.IsZoomChosen());
}

TEST(ImageDescriptionTest, TellsTheOutputSize) {
    // The width is resolution * cropWidth / 2.54 * zoom / 100, held between 1 and 65535. So 300
    // over 2.54 at 50 per cent gives 150, while 8000 over 30 at 400 per cent would give about
    // 377953 and ends at 65535. Empty and negative crops give 1.
    const struct {
        std::uint16_t resolution;
        float zoom;
        float cropWidth;
        std::uint16_t width;
    } cases[] = {
        {300, 100.0f, 2.54f, 300},    {300, 50.0f, 2.54f, 150},      {300, 100.0f, 0.0f, 1},
        {300, 100.0f, -2.54f, 1},     {65535, 100.0f, 2.54f, 65535}, {65535, 100.0f, 2.55f, 65535},
        {8000, 400.0f, 30.0f, 65535}, {1, 1.0f, 0.001f, 1},
    };
    for (const auto& test : cases) {
        CImageDescription description;
        description.SetResolution(test.resolution);
        description.SetZoom(test.zoom);
        description.SetCrop(0.0f, 0.0f, test.cropWidth, test.cropWidth);
        EXPECT_EQ(description.GetOutputWidth(), test.width) << test.resolution << " " << test.cropWidth;
        EXPECT_EQ(description.GetOutputHeight(), test.width);
    }

    CImageDescription description;
    description.SetCrop(0.0f, 0.0f, 2.54f, 2.54f);
    // Modes 0 to 5 expect one byte less than 90000 pixels times 3, 6, 1, 1/8, 4 and 2; mode 6
    // gives 0. As 2.54f lies slightly below 2.54, the size cannot come from the rounded output
    // size of 300 by 300.
    const std::int64_t sizes[] = {269999, 539999, 89999, 11249, 359999, 179999, 0};
    for (int mode = 0; mode < 7; ++mode) {
        EXPECT_EQ(description.GetByteSize(mode), sizes[mode]) << mode;
    }
}

// A small picture is turned pixel by pixel; a pixel must be where its mapped rectangle says.
TEST(ImageDescriptionTest, MapsRectanglesAsPicturesAreTurned) {
    for (const int rotation : {0, 90, 180, 270}) {
        for (const bool mirror : {false, true}) {
            for (const auto& [width, height] :
                 {std::pair(1, 1), std::pair(7, 4), std::pair(65535, 65535), std::pair(65535, 1)}) {
                SCOPED_TRACE(testing::Message() << rotation << (mirror ? " mirrored " : " ") << width);
                CImageDescription description;
                description.SetRotation(static_cast<std::int16_t>(rotation));
                description.SetMirror(mirror);
                std::int32_t viewWidth = width;
                std::int32_t viewHeight = height;
                description.SwapForRotation(viewWidth, viewHeight);

                for (const auto& [x, y] :
                     {std::pair(0, 0), std::pair(width - 1, 0), std::pair(width / 3, height - 1)}) {
                    // Turned by quarters, clockwise: the column becomes the row.
                    std::int32_t turnedX = mirror ? width - 1 - x : x;
                    std::int32_t turnedY = y;
                    std::int32_t turnedHeight = height;
                    std::int32_t turnedWidth = width;
                    for (int quarter = 0; quarter < rotation / 90; ++quarter) {
                        // The pair is built from the old coordinates before tie assigns them, so
                        // neither is overwritten too early. In a 7 by 4 picture the pixel (6, 0)
                        // moves to (4 - 1 - 0, 6) = (3, 6).
                        std::tie(turnedX, turnedY) = std::pair(turnedHeight - 1 - turnedY, turnedX);
                        std::swap(turnedWidth, turnedHeight);
                    }

                    std::int32_t left = x, top = y, right = x + 1, bottom = y + 1;
                    // MapRect changes the four edges in place. With false it goes from picture to
                    // view and takes the picture's size; the call with true below starts from that
                    // result and takes the view's size.
                    description.MapRect(false, left, top, right, bottom, width, height);
                    EXPECT_EQ(std::tuple(left, top, right, bottom),
                              std::tuple(turnedX, turnedY, turnedX + 1, turnedY + 1));
                    EXPECT_LE(right, viewWidth);
                    EXPECT_LE(bottom, viewHeight);

                    description.MapRect(true, left, top, right, bottom, viewWidth, viewHeight);
                    EXPECT_EQ(std::tuple(left, top, right, bottom), std::tuple(x, y, x + 1, y + 1));
                }
            }
        }
    }

    CImageDescription description;
    description.SetRotation(90);
    float x = 10.0f, y = 20.0f;
    description.MapPoint(x, y, 400.0f, 600.0f, false);
    // x becomes 400 - 20 = 380 and y becomes 10. Unlike for pixels in the loop above, no 1 is
    // taken off.
    EXPECT_EQ(std::pair(x, y), std::pair(380.0f, 10.0f));
}

TEST(ImageDescriptionTest, FitsTheCropToAnOutputLength) {
    // The crop needs a length of size * 100 / zoom. In the first case that is 6 * 100 / 200 = 3,
    // laid around the centre 9: 7.5 to 10.5. In the second, 10 around 3 would begin at -2 and is
    // shifted to 0. In the third, 50 exceeds the area of 20, so the whole area is taken and the
    // zoom rises to 50 / 20 * 100 = 250.
    const struct {
        const char* what;
        float start, end, size, full, zoom;
        bool changesZoom;
        float newStart, newEnd, newZoom;
    } cases[] = {
        {"a crop keeps its centre", 8, 10, 6, 20, 200, false, 7.5f, 10.5f, 200},
        {"a crop stays inside the area", 2, 4, 10, 20, 100, false, 0, 10, 100},
        {"the whole area is too small", 2, 4, 50, 20, 100, true, 0, 20, 250},
        {"the whole area is large enough", 0, 20, 10, 20, 100, false, 5, 15, 100},
        {"there is no area", 0, 0, 10, 0, 100, false, 0, 0, 100},
        {"the crop has no length", 5, 5, 10, 20, 100, false, 5, 5, 100},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        CImageDescription description;
        description.SetZoom(test.zoom);
        description.SetCrop(test.start, 4, test.end, 9);
        EXPECT_EQ(description.FitCropWidth(test.size, test.full), test.changesZoom);
        EXPECT_FLOAT_EQ(description.GetCropLeft(), test.newStart);
        EXPECT_FLOAT_EQ(description.GetCropRight(), test.newEnd);
        EXPECT_FLOAT_EQ(description.GetZoom(), test.newZoom);
        // The height keeps its output length when the zoom changes: in the third case 5 at 100
        // becomes 2 at 250. Top and bottom still add up to 13, so the centre stays.
        EXPECT_FLOAT_EQ(description.GetCropHeight() * test.newZoom, 5 * test.zoom);
        EXPECT_FLOAT_EQ(description.GetCropTop() + description.GetCropBottom(), 13);
    }
}

TEST(ImageDescriptionRotationTest, StoredAnglesBecomeQuarterTurns) {
    // Angle set, then angle read back: 450 - 360 = 90 and -90 + 360 = 270, while 1 falls to 0.
    const std::pair<std::int16_t, std::int16_t> cases[] = {
        {360, 0}, {1, 0}, {-90, 270}, {450, 90}, {180, 180}};
    for (const auto& [stored, read] : cases) {
        CImageDescription description;
        description.SetRotation(stored);
        CStreamMemory stream;
        description.Write(stream);
        stream.Seek(0);
        description.Read(stream);
        EXPECT_EQ(description.GetRotation(), read) << stored;
    }
}

}  // namespace
