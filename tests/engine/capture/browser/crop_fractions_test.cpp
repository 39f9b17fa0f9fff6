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

// The main image has 100 x 80 pixels, at 254 for an inch 1 x 0.8 cm.
TEST(CropFractions, APictureThatWasTurnedOtherwiseGetsTheSamePart) {
    const MemoryStreamFactory factory;
    TestCapture(110, 90).Write(NamedFile("one.qvx"));
    CRawImageFile file(NamedFile("one.qvx"));
    for (const auto& [from, to, isMirrored] :
         {std::tuple(0, 90, false), {0, 270, true}, {90, 0, false}, {270, 180, true}}) {
        CImageDescription shown;
        shown.SetResolution(254);
        CImageDescription other = shown;
        shown.SetRotation(from);
        shown.SetCrop(0.6f, 0.1f, 0.9f, 0.3f);
        other.SetRotation(to);
        other.SetMirror(isMirrored);
        SetCropFractions(other, GetCropFractions(shown, file), file);
        EXPECT_THAT(GetCrop(other), Pointwise(FloatNear(0.001f), GetCrop(shown))) << from << " to " << to;
    }
}

}  // namespace
