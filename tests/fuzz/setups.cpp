// Setups from other hands, in both forms: what they set must not harm the image that is made with them.
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "tests/engine/pipeline/image_fixture.h"
#include "tests/fuzz/fuzzing.h"

namespace {

// Outlives the single run; each run writes its file before reading it.
MemoryStreamFactory factory;

// The extension tells the two forms apart, and the choice is the first character of each seed.
CFileSpec SetupFile(std::size_t choice) {
    return CFileSpec(choice == 0 ? "a.xml" : "a.set", 0, 0, true, 0, 0);
}

// A fuzzer would spend its time on large images, which are no fault.
void DevelopImage(TestImage& image) {
    // These two still meet the values of the setup as they were read, before the size is limited.
    image.GetOutputByteSize();
    image.FindZoomForSize(1);
    CImageDescription& description = image.description;
    // Multiplied in 64 bits: 65536 x 65536 would not fit in 32. The crop is in centimetres, so 24
    // * 2.54 / 300 is 24 pixels at 300 to the inch, and the output has 24 x 16 = 384.
    if (std::int64_t{description.GetOutputWidth()} * description.GetOutputHeight() > 2000) {
        description.SetResolution(300);
        description.SetZoom(100);
        description.SetCrop(0, 0, 24 * 2.54f / 300, 16 * 2.54f / 300);
    }
    std::vector<std::uint8_t> view(24 * 16 * 4);
    image.ApplyCorrectionsToPreview(view.data(), 24 * 4, [](std::int32_t, std::int32_t) {});
    // The simulated scanner has to deliver the size that the description now asks for.
    image.scanner->width = description.GetOutputWidth();
    image.scanner->height = description.GetOutputHeight();
    CStreamMemory output;
    image.WriteProcessedImage(output, nullptr);
}

}  // namespace

std::vector<std::string> MakeSeeds() {
    const CImageCorrection correction;
    const CImageDescription description;
    CXmlKeyCoder archive;
    archive.WriteObject("ImageSetting", CSetupHandler::MakeImageSetting(&correction, &description).get());
    return {'\0' + WrittenBy([&](CStream& stream) { archive.SaveToStream(stream, false); }),
            '\1' + WrittenBy([&](CStream& stream) {
                correction.Write(stream);
                description.Write(stream);
            })};
}

void ReadDamaged(std::string_view data) {
    const CFileSpec file = SetupFile(TakeChoice(data, 2));
    factory.WriteFile(file, {reinterpret_cast<const std::uint8_t*>(data.data()), data.size()});
    TestImage image(24, 16);
    if (CSetupHandler().ReadSetupFile(file, image.correction, image.description)) DevelopImage(image);
}
