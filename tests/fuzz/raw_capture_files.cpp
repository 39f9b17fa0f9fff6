// Raw capture files and the edition back's DNG files: reads damaged ones, and changes those that let it. No
// change may touch the raw samples.
#include <stdexcept>

#include "engine/foundation/pixels/bitmap32_buffer.h"
#include "engine/rawfiles/capture_file/capture_file_tags.h"
#include "engine/rawfiles/dng/raw_tag_reader.h"
#include "tests/fuzz/fuzzing.h"
#include "tests/support/engine/capture_file_fixture.h"
#include "tests/support/engine/edition_raw_file.h"
#include "tests/support/engine/memory_stream_factory.h"

namespace {

// A MemoryStreamFactory keeps the file under this name, so one has to exist before the file is
// written or opened.
const CFileSpec kFile = NamedFile("damaged.qvx");

// Without the spare room of the settings, and with only one of their forms, so that the fuzzer finds the
// rest.
std::string MakeSmallCapture(std::uint16_t settingsTag) {
    MemoryStreamFactory factory;
    TestCapture(20, 16).Write(kFile);
    static_cast<void>(CRawImageFile(kFile).WriteBurnoutBuffer(CBitMap32Buffer(10, 6)));
    CStreamMemory& file = *factory.files.at(kFile.GetFullPath());
    CImageFileDirectory directory(&file, true);
    // The tag's value is the offset of its data in the file. The data is copied out before the
    // directory is changed, because the changes may move the bytes that the iterators point to.
    const auto start = file.GetBytes().begin() + directory.GetTagValue(settingsTag);
    std::vector<std::uint8_t> settings(start, start + directory.GetTagDataSize(settingsTag));
    // Shortens the run of zeros at the end to seven. With 20 bytes, of which the last that is not
    // zero is at index 4, it stops at a size of 12, where 12 - 8 = 4.
    while (settings[settings.size() - 8] == 0)
        settings.pop_back();
    // Both forms go, and the shortened one comes back, so the seed has exactly one.
    directory.RemoveTag(kTagKeyedSettings);
    directory.RemoveTag(kTagBinarySettings);
    directory.AddTagData(settingsTag, kTiffByte, static_cast<std::uint32_t>(settings.size()),
                         settings.data());
    directory.Compact();
    return {file.GetBytes().begin(), file.GetBytes().end()};
}

// Opens the file anew, so the samples come from the stored bytes and not from the state of another
// object that is open on them.
std::vector<std::uint16_t> ReadSamples() {
    CRawImageFile file(kFile);
    std::vector<std::uint16_t> samples(file.GetRawSampleCount());
    file.ReadRawData(samples);
    return samples;
}

// Most results are dropped: damaged data may give any answer, as long as each call comes to an
// end.
void ReadEverything(CRawImageFile& file) {
    const CRawImageFile::CTempOpen open(file, CRawImageFile::kReadOnly);
    file.IsKnownRawFile();
    static_cast<void>(file.LoadInfo());
    file.MatchesText("sea");
    std::int32_t width = 300, height = 300;
    std::vector<std::uint8_t> rgb(kThumbnailBytes);
    bool fromCache = false;
    static_cast<void>(file.GetThumbnailImage(width, height, rgb, fromCache, nullptr));
    // Three values for each of 50 x 50 pixels, 7500 in all. The call below sets width and height
    // again, because both have served the thumbnail before.
    std::vector<std::uint16_t> preview(3 * 50 * 50);
    static_cast<void>(file.ReadPreviewImage(preview, PreviewDepth::k16Bit, width = 50, height = 50));
    file.GetImageSize(width, height);
    if (const std::optional<CSourceInfo> source = file.ReadSourceInfo(); source && source->GetCaptureInfo()) {
        std::int32_t bytes = 0;
        bool isRGB = false;
        source->GetCaptureInfo()->m_BufferInfo.GetDataSize(bytes, isRGB, width, height);
        source->GetCaptureInfo()->GetRawRect(CXRect(1, 2, 30, 40), 5);
    }
    CBitMap32Buffer mask(10, 6);
    file.ReadBurnoutBuffer(mask);
    static_cast<void>(file.ExportDNG(NamedFile("exported.dng"), {}, CImageCorrection(), nullptr));
}

}  // namespace

std::vector<std::string> MakeSeeds() {
    const std::vector<std::uint8_t> edition = MakeEditionRawFile(4, 2);
    return {MakeSmallCapture(kTagKeyedSettings),
            MakeSmallCapture(kTagBinarySettings),
            {edition.begin(), edition.end()}};
}

void ReadDamaged(std::string_view data) {
    CStreamMemory stream = ToStream(data);
    CRawTagReader reader(&stream);
    if (reader.ReadCaptureTags()) {
        // Only after the tags were read, since the image and the parameters are found through
        // them.
        reader.SeekRawImage();
        reader.ReadPreviewImage();
        GainsForColorTemperature(reader.GetParams());
    }

    MemoryStreamFactory factory;
    factory.WriteFile(kFile, stream.GetBytes());
    CRawImageFile file(kFile);
    ReadEverything(file);
    // Taken before the first change. The samples of a damaged file may be nonsense, but they have
    // to be the same nonsense after it.
    const std::vector<std::uint16_t> samples = ReadSamples();
    if (file.SetApproved(true)) static_cast<void>(file.CompactFile());
    // Ends the process, which the fuzzer reports as a crash together with the input.
    if (ReadSamples() != samples) std::abort();
}
