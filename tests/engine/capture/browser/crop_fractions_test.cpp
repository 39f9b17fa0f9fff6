/*
 * Checks how the crop of one picture is carried over to another whose turn, mirroring, shape or
 * pixel count differs. GetCropFractions takes the crop from a description and its file, and
 * SetCropFractions puts it into another description for another file; AdoptCrop comes between them
 * where the present crop of the other matters. Each test creates the factory that holds the
 * captures in memory before it writes or opens one. Positions are in centimetres, so at 254 to an
 * inch 0.01 is one pixel.
 */
#include "engine/capture/browser/crop_fractions.h"

#include <gmock/gmock.h>

#include "tests/support/engine/capture_file_fixture.h"
#include "tests/support/engine/memory_stream_factory.h"

namespace {

using testing::FloatNear;
using testing::Pointwise;

std::array<float, 4> GetCrop(const CImageDescription& description) {
    return {description.GetCropLeft(), description.GetCropTop(), description.GetCropRight(),
            description.GetCropBottom()};
}

// The main image has 100 x 80 or 80 x 80 pixels, at 254 for an inch 1 cm or 0.8 cm wide.
TEST(CropFractions, APictureThatWasTurnedOtherwiseGetsTheSamePart) {
    const MemoryStreamFactory factory;
    TestCapture(110, 90).Write(NamedFile("one.qvx"));
    TestCapture(90, 90).Write(NamedFile("square.qvx"));
    for (const auto& [name, from, to, isMirrored] : {std::tuple("one.qvx", 0, 90, false),
                                                     {"one.qvx", 0, 270, true},
                                                     {"one.qvx", 90, 0, false},
                                                     {"one.qvx", 270, 180, true},
                                                     {"one.qvx", 0, 0, true},
                                                     {"one.qvx", 0, 180, false},
                                                     {"square.qvx", 0, 90, false},
                                                     {"square.qvx", 270, 180, true}}) {
        CRawImageFile file(NamedFile(name));
        CImageDescription shown;
        shown.SetResolution(254);
        CImageDescription other = shown;
        shown.SetRotation(from);
        // Up to 0.75 the crop fits the 0.8 cm of the shorter side too, so turning the picture cuts
        // nothing off. It lies off the centre, where a wrong turn or mirroring shows.
        shown.SetCrop(0.45f, 0.1f, 0.75f, 0.3f);
        other.SetRotation(to);
        other.SetMirror(isMirrored);
        // The second time it has that crop already.
        for (int time = 0; time < 2; ++time) {
            const CropFractions crop = GetCropFractions(shown, file);
            // AdoptCrop is given the present crop of the other picture as well. When that is right
            // already, as in the second round, it must stay and not be turned once more.
            SetCropFractions(other, AdoptCrop(GetCropFractions(other, file), crop), file);
            EXPECT_THAT(GetCrop(other), Pointwise(FloatNear(0.001f), GetCrop(shown)))
                << name << from << " to " << to;
        }
    }
}

TEST(CropFractions, APictureThatWasTakenUprightGetsALandscapesCropTurnedButAPortraitAsItIs) {
    const MemoryStreamFactory factory;
    TestCapture(110, 90).Write(NamedFile("landscape.qvx"));
    TestCapture(90, 110).Write(NamedFile("upright.qvx"));
    CRawImageFile landscape(NamedFile("landscape.qvx"));
    CRawImageFile upright(NamedFile("upright.qvx"));
    CImageDescription shown;
    shown.SetResolution(254);
    // Width and height of the crop, then what the upright capture must get: 0.6 x 0.5 is wider
    // than high and changes sides, 0.4 x 0.7 is upright already and stays.
    for (const auto& [width, height, turnedWidth, turnedHeight] :
         {std::array{0.6f, 0.5f, 0.5f, 0.6f}, {0.4f, 0.7f, 0.4f, 0.7f}}) {
        shown.SetCrop(0.1f, 0.1f, 0.1f + width, 0.1f + height);
        CImageDescription other;
        other.SetResolution(254);
        SetCropFractions(other, GetCropFractions(shown, landscape), upright);
        EXPECT_NEAR(other.GetCropWidth(), turnedWidth, 0.001) << width;
        EXPECT_NEAR(other.GetCropHeight(), turnedHeight, 0.001) << width;
        EXPECT_EQ(other.GetZoom(), 100);
    }
}

TEST(CropFractions, AMirroredPictureWithACropAtTheSamePlaceShowsAnotherPart) {
    const MemoryStreamFactory factory;
    TestCapture(110, 90).Write(NamedFile("one.qvx"));
    TestCapture(90, 90).Write(NamedFile("square.qvx"));
    CRawImageFile file(NamedFile("one.qvx")), square(NamedFile("square.qvx"));
    CImageDescription shown;
    shown.SetResolution(254);
    CImageDescription mirrored = shown;
    shown.SetCrop(0.1f, 0.1f, 0.4f, 0.3f);
    mirrored.SetMirror(true);
    mirrored.SetCrop(0.6f, 0.1f, 0.9f, 0.3f);
    // 0.6 to 0.9 is 0.1 to 0.4 mirrored, so both show the same part of the scene, yet they count
    // as different: places in the frame are compared.
    EXPECT_TRUE(HasOtherCrop(GetCropFractions(mirrored, file), GetCropFractions(shown, file)));
    mirrored.SetCrop(0.1f, 0.1f, 0.4f, 0.3f);
    EXPECT_FALSE(HasOtherCrop(GetCropFractions(mirrored, file), GetCropFractions(shown, file)));
    // Also on a sensor of another shape.
    SetCropFractions(mirrored, GetCropFractions(shown, file), square);
    EXPECT_NEAR((mirrored.GetCropLeft() + mirrored.GetCropRight()) / 2, 0.25 * 0.8, 0.01);
}

TEST(CropFractions, ATypedSizeIsThatOfAPictureWithMorePixelsToo) {
    const MemoryStreamFactory factory;
    TestCapture(110, 90).Write(NamedFile("one.qvx"));
    TestCapture(210, 170).Write(NamedFile("large.qvx"));
    CRawImageFile one(NamedFile("one.qvx")), large(NamedFile("large.qvx"));
    CImageDescription shown;
    shown.SetResolution(254);
    shown.SetCrop(0.2f, 0.3f, 0.8f, 0.7f);
    CImageDescription next = shown;
    SetCropFractions(next, GetCropFractions(shown, one), large);
    EXPECT_EQ(next.GetZoom(), 100) << "all its pixels";
    // It happens to be that of the crop.
    shown.ChooseZoom(100);
    next = shown;
    SetCropFractions(next, GetCropFractions(shown, one), large);
    // Once a zoom has been chosen, the size after zooming must stay 0.8 - 0.2 = 0.6 cm, although
    // the same part now has 120 pixels across instead of 60.
    EXPECT_NEAR(next.GetCropWidth() * next.GetZoom() / 100, 0.6, 0.001);
}

TEST(CropFractions, ASquareFrameThatWasFoundAPixelHigherIsNoPortrait) {
    const MemoryStreamFactory factory;
    TestCapture(111, 110).Write(NamedFile("one.qvx"));
    TestCapture(110, 111).Write(NamedFile("other.qvx"));
    CRawImageFile one(NamedFile("one.qvx")), other(NamedFile("other.qvx"));
    CImageDescription shown;
    shown.SetResolution(254);
    CImageDescription next = shown;
    shown.SetCrop(0.2f, 0.3f, 0.8f, 0.7f);
    // The images have 101 x 100 and 100 x 101 pixels. Taken for a landscape and a portrait, they
    // would have the crop of 0.6 x 0.4 turned to 0.4 x 0.6, far outside the tolerance of one
    // pixel.
    SetCropFractions(next, GetCropFractions(shown, one), other);
    EXPECT_THAT(GetCrop(next), Pointwise(FloatNear(0.01f), GetCrop(shown)));
}

}  // namespace
