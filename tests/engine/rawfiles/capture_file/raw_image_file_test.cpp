/*
 * Tests a raw file object on files kept in memory: its samples, source record, settings,
 * thumbnail, previews and masks. The fixture writes one capture before each test. Some tests then
 * change tags directly in its directory, to get the contents of older or damaged files, and build
 * a CRawImageFile afterwards to see what it reads. Calls open and close the file themselves unless
 * a test holds it open. Edited settings stay in the object until SaveChanges writes them, so a
 * second object on the same name shows what has reached the file.
 */
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "common/scoped_value.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>

#include "engine/colour/color_manager.h"
#include "engine/foundation/pixels/bitmap32_buffer.h"
#include "engine/foundation/threads/mutex.h"
#include "engine/pipeline/view/image_cache.h"
#include "engine/rawfiles/capture_file/back_image_record.h"
#include "engine/rawfiles/capture_file/capture_file_tags.h"
#include "engine/rawfiles/tiff/image_file_directory.h"
#include "tests/engine/pipeline/image_fixture.h"
#include "tests/support/engine/capture_file_fixture.h"

namespace {

using Bytes = std::vector<std::uint8_t>;
using testing::ElementsAre;
constexpr RawFileStatus kOK = RawFileStatus::kOK;
constexpr RawFileStatus kFailed = RawFileStatus::kFailed;

class RawImageFileTest : public testing::Test {
protected:
    MemoryStreamFactory factory;
    const CFileSpec name = NamedFile("Shot.qvx");
    TestCapture capture;
    Bytes rgb = Bytes(kThumbnailBytes);
    std::int32_t width = 0;
    std::int32_t height = 0;

    void SetUp() override { capture.Write(name); }
    // Throws if no file of that name has been written.
    CStreamMemory& GetStream() { return *factory.files.at(name.GetFullPath()); }

    // As another program would.
    void Edit(const std::function<void(CImageFileDirectory&)>& edit) {
        // Works on the stream directly, past any CRawImageFile, so the tests build their file
        // object after the edit.
        CImageFileDirectory directory(&GetStream(), true);
        edit(directory);
        ASSERT_TRUE(directory.Write());
    }
    void SetTag(std::uint16_t tag, const Bytes& bytes) {
        // The tag gets plain bytes, whatever its usual type, so the caller has to lay out numbers
        // in the right byte order.
        Edit([&](auto& directory) { directory.AddTagData(tag, kTiffByte, bytes.size(), bytes.data()); });
    }
    void RemoveTag(std::uint16_t tag) {
        Edit([&](auto& directory) { directory.RemoveTag(tag); });
    }
    // Returns the first bytes as they lie in the file, so that checks can see the byte order. The
    // tag has to exist.
    Bytes GetTag(std::uint16_t tag, std::size_t count) {
        std::uint32_t size = 0;
        Bytes bytes(count);
        CImageFileDirectory(&GetStream(), true).SeekTagData(tag, size)->Read(bytes.data(), count);
        return bytes;
    }
    std::vector<std::uint16_t> ReadSamples() {
        // A new object reads the samples, so they come from the file and not from the memory of an
        // object used before.
        CRawImageFile file(name);
        std::vector<std::uint16_t> samples(file.GetRawSampleCount());
        EXPECT_EQ(file.ReadRawData(samples), samples.size());
        return samples;
    }
};

TEST_F(RawImageFileTest, ReadsWhatWasWritten) {
    CRawImageFile file(name);
    EXPECT_TRUE(file.IsKnownRawFile());
    EXPECT_TRUE(file.IsUnprocessedCapture());
    EXPECT_EQ(file.GetBaseName(), "Shot");
    EXPECT_EQ(file.GetCaptureDate().DateValue(), 20051130);
    // The upper 32 bits hold 2001234 and the lower ones 77, so two captures differ if either
    // number does.
    EXPECT_EQ(file.GetCaptureIdentity(), (std::uint64_t{2001234} << 32) + 77);
    EXPECT_EQ(file.GetCurrentSetting()->GetCorrection()->GetContrast(), 20);
    // The search also covers text other than the name Shot, but it leaves out the extension.
    EXPECT_TRUE(file.MatchesText("EBO"));
    EXPECT_FALSE(file.MatchesText("qvx"));
    file.GetImageSize(width, height);
    EXPECT_EQ(std::pair(width, height), std::pair(40, 30));
    CImageDescription half;
    half.SetZoom(50);
    // The zoom counts on both sides, so half of 40 by 30 leaves a quarter of the pixels, with 6
    // bytes each.
    EXPECT_DOUBLE_EQ(file.EstimateOutputSize(half, kModeRGB16), 20 * 15 * 6);
    EXPECT_EQ(ReadSamples(), capture.samples);
    // The calls above opened the file for themselves and have closed it again.
    EXPECT_FALSE(file.IsOpen());

    // Samples are big-endian here: 0, 1 is level 1, and 1, 4 is level 260.
    EXPECT_THAT(GetTag(kTagRawSamples, 4), ElementsAre(0, 1, 1, 4));
    // Three 16-bit numbers lead, a 2 and then the size of 4 by 3, and the pixels follow at once.
    // The whole block has 26 bytes besides the 36 of the pixels.
    EXPECT_THAT(GetTag(kTagThumbnail, 8), ElementsAre(0, 2, 0, 4, 0, 3, 100, 101));
    EXPECT_THAT(GetTag(kTagBinarySettings, 8), ElementsAre(0, 0, 0, 1, 0, 0, 0, 2));
    const CImageFileDirectory directory(&GetStream(), true);
    EXPECT_EQ(directory.GetTagDataSize(kTagThumbnail), 26u + 36);
    EXPECT_EQ(directory.GetTagDataSize(kTagBinarySettings), 200000u);
    EXPECT_EQ(directory.GetTagDataSize(kTagKeyedSettings), 400000u);
    EXPECT_EQ(directory.GetXResolution(), 72);
    // Subfile type 1 marks a reduced image in TIFF, so the second directory is not the capture
    // itself.
    EXPECT_EQ(directory.GetNext()->GetSubfileType(), 1u);
}

TEST_F(RawImageFileTest, EditsItsListOfSettings) {
    CRawImageFile file(name);
    // The list is read first, so nothing is dropped.
    EXPECT_EQ(file.InsertSetting(MakeSetting("First #1")), 2);
    EXPECT_EQ(file.MakeUniqueSettingName("First"), "First #2");
    EXPECT_EQ(file.MakeUniqueSettingName("Other"), "Other");
    // Removing the first setting moves the others down. Three become two, so index 2 no longer
    // exists, and the current setting is still Second.
    EXPECT_TRUE(file.RemoveSetting(0));
    EXPECT_FALSE(file.RemoveSetting(2));
    EXPECT_EQ(file.GetCurrentSetting()->GetName(), "Second");
    file.ReplaceSetting(1, MakeSetting("Last"));
    // This lies past the end. The file read again shows 1, the last index there is.
    file.SetCurrentIndex(7);
    {
        // While the file is held open for reading it cannot be saved. The changes stay in the
        // object, and saving works once the scope has closed it.
        const CRawImageFile::CTempOpen open(file, CRawImageFile::kReadOnly);
        EXPECT_EQ(file.SaveChanges(), kFailed);
    }
    ASSERT_EQ(file.SaveChanges(), kOK);
    CRawImageFile again(name);
    EXPECT_EQ(again.GetCurrentIndex(), 1);
    EXPECT_EQ(again.GetCurrentSetting()->GetName(), "Last");
}

TEST_F(RawImageFileTest, ANewFileKeepsWhatItGetsBeforeItHasAnImage) {
    CRawImageFile file(NamedFile("New.qvx"));
    file.InsertSetting(MakeSetting("Initial"));
    // Saving works without an image, and the setting must survive the samples that are written
    // later.
    ASSERT_EQ(file.SaveChanges(), kOK);
    file.SetWidth(5);
    file.SetHeight(2);
    ASSERT_EQ(file.WriteRawData(capture.samples), kOK);
    ASSERT_EQ(file.SaveChanges(), kOK);
    CRawImageFile again(NamedFile("New.qvx"));
    EXPECT_EQ(again.GetSettingCount(), 1);
    EXPECT_EQ(again.GetWidth(), 5);
    // The count comes from the samples that were written, not from the size of 5 by 2.
    EXPECT_EQ(again.GetRawSampleCount(), 2000u);
    // Without a source record only the object remembers.
    EXPECT_TRUE(again.SetApproved(true));
    EXPECT_TRUE(again.IsApproved());
    EXPECT_FALSE(again.ReadSourceInfo());
}

TEST_F(RawImageFileTest, ReadsTheSettingsOfOlderFiles) {
    // Without the keyed tag the binary one serves, and without both the oldest, which holds a
    // single setting.
    RemoveTag(kTagKeyedSettings);
    EXPECT_EQ(CRawImageFile(name).GetCurrentSetting()->GetCorrection()->GetContrast(), 20);

    RemoveTag(kTagBinarySettings);
    CStreamMemory oldest;
    const auto setting = MakeSetting("", 33);
    setting->GetDescription()->SetRotation(270);
    // The oldest tag holds a correction followed by its description, so the order of these two
    // writes matters. The setting's name and date come from the file instead: its base name and
    // the day of the capture.
    setting->GetCorrection()->Write(oldest);
    setting->GetDescription()->Write(oldest);
    SetTag(kTagOldestSetting, oldest.GetBytes());
    CRawImageFile file(name);
    ASSERT_EQ(file.GetSettingCount(), 1);
    EXPECT_EQ(file.GetSetting(0)->GetName(), "Shot");
    EXPECT_EQ(file.GetSetting(0)->GetCreated().DateValue(), 20051130);
    EXPECT_EQ(file.GetSetting(0)->GetCorrection()->GetContrast(), 33);
    EXPECT_EQ(file.GetSetting(0)->GetDescription()->GetRotation(), 270);
}

TEST_F(RawImageFileTest, SamplesOfVersion3StayInTheirByteOrderThroughAnApproval) {
    capture.GetCapture().m_nFormatVersion = 3;
    // SetUp has already written this name in the usual version, so that file has to go first.
    factory.files.clear();
    capture.Write(name);
    // These are levels 1 and 260 once more, now little-endian. The approval writes to the file and
    // must neither turn the bytes around nor change how they are read.
    EXPECT_THAT(GetTag(kTagRawSamples, 4), ElementsAre(1, 0, 4, 1));
    ASSERT_TRUE(CRawImageFile(name).SetApproved(true));
    EXPECT_EQ(ReadSamples(), capture.samples);
}

TEST_F(RawImageFileTest, TakesTheApprovalOfALegacyFileFromItsFlags) {
    Bytes record(200);
    record[3] = 3;
    record[8] = 0x09;
    RemoveTag(kTagSourceInfo);
    SetTag(kTagLegacyCaptureInfo, record);
    // A new object for each step makes sure that the approval is read from the file and not just
    // remembered.
    EXPECT_TRUE(CRawImageFile(name).IsApproved());
    ASSERT_TRUE(CRawImageFile(name).SetApproved(false));
    EXPECT_FALSE(CRawImageFile(name).IsApproved());
    EXPECT_EQ(ReadSamples(), capture.samples);
}

TEST(SourceInfoTest, HasTheBytesOfEachVersion) {
    CSourceInfo scan;
    scan.SetSourceKind(RawSourceKind::kFilmScan);
    scan.SetApproved(true);
    scan.SetDeviceModel(5);
    scan.SetNoiseLevel(2);
    scan.SetScanValueA(-2);
    scan.SetScanValueB(300);
    scan.SetSoftware("S");
    scan.SetSerialNumber("12");
    CStreamMemory written;
    scan.Write(written);
    Bytes bytes = written.GetBytes();
    EXPECT_THAT(Bytes(bytes.begin(), bytes.begin() + 10), ElementsAre(3, 1, 0, 0, 0, 5, 0x40, 0, 0, 0));
    // Numbers are big-endian and texts end with a zero: 1, 44 is 300 and 255, 254 is -2, so value
    // B lies before value A.
    EXPECT_THAT(Bytes(bytes.end() - 10, bytes.end()), ElementsAre(1, 44, 255, 254, 0, 'S', 0, '1', '2', 0));

    bytes[1] = 7;
    // The same bytes are read as each version in turn, since the first byte decides how much is
    // taken. Value A counts from version 2 on and is -1 before; the serial number counts from
    // version 3 on and is empty before.
    for (const std::uint8_t version : {1, 2, 3}) {
        bytes[0] = version;
        CStreamMemory stream(bytes);
        CSourceInfo read;
        read.Read(stream);
        EXPECT_TRUE(read.GetApproved());
        EXPECT_EQ(read.GetShotMode(), 5);
        EXPECT_EQ(read.GetScanValueA(), version >= 2 ? -2 : -1);
        EXPECT_EQ(read.GetSerialNumber(), version >= 3 ? "12" : "");
    }
}

TEST_F(RawImageFileTest, KeepsMasksOfBothForms) {
    EXPECT_EQ(CRawImageFile(name).ReadBurnoutBuffer(), nullptr);
    // 522240 words of 32 bits are 4096 * 4080 pixels, so a row has 128 words. Word 128 begins row
    // 1, and 0x40 in its first byte is the second bit from the top, which makes the pixel 1, 1.
    Bytes words(522240 * 4);
    words[128 * 4] = 0x40;
    SetTag(kTagOldestBurnoutMask, words);
    CRawImageFile file(name);
    // The oldest form needs a buffer that the caller brings. The call that returns a buffer of its
    // own throws, though it gives null when there is no mask.
    EXPECT_THROW(file.ReadBurnoutBuffer(), std::runtime_error);
    CBitMap32Buffer old(4090, 5450);
    ASSERT_TRUE(file.ReadBurnoutBuffer(old));
    EXPECT_EQ(old.GetHeight(), 4080);
    EXPECT_EQ(std::pair(old.GetMaxX(), old.GetMaxY()), std::pair(1, 1));

    CBitMap32Buffer mask(70, 5);
    mask.SetBit(33, 2);
    ASSERT_EQ(file.WriteBurnoutBuffer(mask), kOK);
    EXPECT_TRUE(file.ReadBurnoutBuffer()->GetBit(33, 2));
    std::uint32_t window[2];
    // The rectangle covers rows 1 and 2 and columns 32 to 63, with one word per row. Column 33 is
    // the second one in it and so the second highest bit of the second word.
    ASSERT_TRUE(file.ReadBurnoutMaskInto(CXRect(32, 1, 64, 3), window, 1));
    EXPECT_THAT(window, ElementsAre(0, 0x40000000));
}

TEST_F(RawImageFileTest, StoresAndRendersPreviews) {
    CRawImageFile file(name);
    const std::vector<std::uint16_t> pixels = {16383, 8192, 64, 0, 1000, 3000};
    ASSERT_EQ(file.WriteImageLines(PreviewDepth::k16Bit, pixels, 2, 1), kOK);
    const CImageFileDirectory directory(&GetStream(), true);
    GetStream().Seek(directory.GetNext()->GetNext()->GetStripOffset(0));
    // Levels of 14 bits are stored stretched to 16: 16383 becomes 65535 and 8192 becomes 32770.
    // Reading has to give the old levels back exactly.
    EXPECT_EQ(GetStream().ReadUInt32(), 0xFFFF8002);
    std::vector<std::uint16_t> read(6);
    // Width and height go in as the room there is and come back as the size of the preview, so
    // they are set anew for each call. A room 1 wide is too narrow for 2 pixels.
    EXPECT_EQ(file.ReadPreviewImage(read, PreviewDepth::k16Bit, width = 1, height = 9), kFailed);
    ASSERT_EQ(file.ReadPreviewImage(read, PreviewDepth::k16Bit, width = 9, height = 9), kOK);
    EXPECT_EQ(read, pixels);

    TestImage image(2, 1);
    CImageCorrection correction;
    // Sharpening would mix neighbouring pixels, and the comparison with the channel table below
    // would no longer hold.
    correction.SetApplyUSM(false);
    correction.SetBrightness(30);
    correction.SetSourceKind(kSourceFile);
    // The shown picture's, which may be another one.
    image.description.SetMirror(true);
    ASSERT_EQ(file.RenderPreview(correction, image, true), kOK);
    ASSERT_EQ(file.ReadPreviewImage(read, PreviewDepth::k8Bit, width = 9, height = 9), kOK);
    EXPECT_EQ(width, 2);
    EXPECT_NE(read[1], pixels[1]);
    // The 8-bit preview keeps the upper 8 of 14 bits, so only these are compared. Sample 1 is the
    // green of the first pixel; in a mirrored preview it would come from the 1000 of the second.
    EXPECT_EQ(read[1] >> 6, correction.GetChannelTable(2)[8192] >> 6);
}

TEST_F(RawImageFileTest, RendersAPreviewThatIsNotSavedYet) {
    CRawImageFile file(name);
    file.Open(CRawImageFile::kReadWrite);
    // The lines are written and rendered within one opening of the file, so rendering has to find
    // them before Close has run.
    ASSERT_EQ(file.WriteImageLines(PreviewDepth::k16Bit, MakeSamples(3 * 5 * 2), 5, 2), kOK);
    TestImage image(5, 2);
    CImageCorrection correction;
    ASSERT_EQ(file.RenderPreview(correction, image, true), kOK);
    file.Close();
    // With no room for pixels, the call gives the size alone.
    ASSERT_EQ(file.ReadPreviewImage({}, PreviewDepth::k8Bit, width = 9, height = 9), kOK);
    EXPECT_EQ(std::pair(width, height), std::pair(5, 2));
}

TEST_F(RawImageFileTest, RefusesAThumbnailThatDoesNotFit) {
    // The first header claims 301 by 300 pixels and the last a width of 0. The block is longer
    // than the 270900 bytes the first one needs, so it is the size that is refused and not a lack
    // of data.
    for (const Bytes& header :
         {Bytes{0, 2, 1, 45, 1, 44}, Bytes{0, 2, 255, 255, 255, 255}, Bytes{0, 2, 0, 0, 0, 3}}) {
        Bytes block = header;
        block.resize(300000);
        SetTag(kTagThumbnail, block);
        EXPECT_EQ(CRawImageFile(name).ReadThumbnail(width, height, rgb), kFailed);
    }
}

TEST(ThumbnailRenderingTest, MirrorsRotatesAndFollowsTheOutputType) {
    const struct {
        std::int16_t rotation;
        bool mirror;
        Bytes order;
    } cases[] = {{0, true, {2, 1, 0, 5, 4, 3}},
                 {90, false, {3, 0, 4, 1, 5, 2}},
                 {90, true, {5, 2, 4, 1, 3, 0}},
                 {180, false, {5, 4, 3, 2, 1, 0}},
                 {270, false, {2, 5, 1, 4, 0, 3}}};
    CImageCorrection correction;
    correction.SetBrightness(20);
    std::uint8_t tables[3][256];
    correction.UpdateGrayBalance(nullptr);
    correction.BuildPreviewTables(&tables[0][0]);
    // The order names, for each pixel of the result, the one it comes from. Mirroring comes before
    // rotation: 2 1 0 over 5 4 3, turned clockwise by 90, gives 5 2, then 4 1, then 3 0.
    for (const auto& [rotation, mirror, order] : cases) {
        Bytes rgb(18);
        // The 18 samples all have different levels, so a check can tell both a wrong pixel and a
        // wrong channel.
        for (std::size_t i = 0; i < rgb.size(); ++i)
            rgb[i] = static_cast<std::uint8_t>(30 * (i / 3) + 5 * (i % 3));
        CImageDescription description;
        description.SetRotation(rotation);
        description.SetMirror(mirror);
        std::int32_t width = 3, height = 2;
        CRawImageFile::ApplySettingToThumbnail(rgb, width, height, description, correction, nullptr);
        EXPECT_EQ(width, rotation % 180 ? 2 : 3);
        for (std::size_t i = 0; i < rgb.size(); ++i)
            EXPECT_EQ(rgb[i], tables[i % 3][30 * order[i / 3] + 5 * (i % 3)]);
    }

    // Mode and threshold stay in the shared correction after a call, so each call sets both.
    const auto render = [&](OutputMode mode, int threshold) {
        Bytes pixel = {200, 100, 50};
        std::int32_t side = 1;
        correction.SetMode(mode);
        correction.SetThreshold(static_cast<std::uint16_t>(threshold));
        CRawImageFile::ApplySettingToThumbnail(pixel, side, side, CImageDescription(), correction, nullptr);
        return pixel;
    };
    // The tables are applied to each channel before the gray is mixed, and the sum is cut off.
    const auto gray =
        static_cast<std::uint8_t>(0.2125 * tables[0][200] + 0.7154 * tables[1][100] + 0.0721 * tables[2][50]);
    EXPECT_EQ(render(kModeGray16, 0), Bytes(3, gray));
    // A gray equal to the threshold is still black; one level above it is white.
    EXPECT_EQ(render(kModeLineArt, gray), Bytes(3, 0));
    EXPECT_EQ(render(kModeLineArt, gray - 1), Bytes(3, 255));
    const Bytes uncorrected = render(kModeRGB, 0);
    correction.SetApplyCC(true);
    correction.SetSaturation(-50);
    // Less saturation draws the channels together, so blue, the weakest of them, rises.
    EXPECT_GT(render(kModeRGB, 0)[2], uncorrected[2]);
}

TEST(ThumbnailRenderingTest, GoesFromTheDevicesColorsToTheMonitors) {
    struct : CColorManager {
        // The world has to lead from the input profile straight to the monitor, and the Narrow
        // profile set below has no part in it. The sevens show that the pixels handed in here are
        // the ones returned.
        void ApplyColorWorld8(const CColorWorld& world, std::uint8_t* pixels, std::int32_t count) override {
            EXPECT_EQ(world.GetProfileAt(0).GetName(), "Wide");
            EXPECT_EQ(world.GetProfileAt(1).GetName(), kMonitorProfileKey);
            std::fill_n(pixels, 3 * count, std::uint8_t{7});
        }
    } colors;
    CImageCorrection correction;
    correction.SetInputProfile(NamedFile("Wide"));
    correction.SetRGBProfile(NamedFile("Narrow"));
    Bytes rgb(6, 100);
    std::int32_t width = 2, height = 1;
    CRawImageFile::ApplySettingToThumbnail(rgb, width, height, CImageDescription(), correction, &colors);
    EXPECT_EQ(rgb, Bytes(6, 7));
}

// Grants each lock at once, which will do because the cache tests run in one thread.
struct NoMutex : CXMutex {
    bool Lock(bool) override { return true; }
    void Unlock() override {}
};

TEST_F(RawImageFileTest, KeepsRenderedThumbnailsUntilTheSettingChanges) {
    CImageCache cache(3000, 270008, std::make_unique<NoMutex>());
    cache.SetThumbnailSize(2, 2);
    // The turn with null comes last, so the global pointer does not point to the local cache after
    // the test.
    for (CImageCache* const used : {&cache, static_cast<CImageCache*>(nullptr)}) {
        gThumbnailCache = used;
        CRawImageFile file(name);
        bool fromCache = true;
        // A true fromCache asks the cache alone, so a picture not rendered yet gives kNotCached,
        // while false allows rendering. On return it tells whether the picture came from the
        // cache.
        EXPECT_EQ(file.GetThumbnailImage(width, height, rgb, fromCache, nullptr), RawFileStatus::kNotCached);
        const auto getWidth = [&](std::int32_t wanted) {
            EXPECT_EQ(
                file.GetThumbnailImage(width = wanted, height = wanted, rgb, fromCache = false, nullptr),
                kOK);
            return width;
        };
        EXPECT_EQ(getWidth(300), 4);
        EXPECT_FALSE(fromCache);
        EXPECT_EQ(getWidth(300), 4);
        EXPECT_EQ(fromCache, used != nullptr);
        // The thumbnail is 4 by 3. With a cache there is also a version in the cache's small size
        // of 2 by 2; without one the picture comes whole, though less was wanted.
        EXPECT_EQ(getWidth(2), used ? 2 : 4);
        auto rotated = MakeSetting("Rotated");
        rotated->GetDescription()->SetRotation(90);
        // Setting 1 is the current one, so its kept thumbnail is out of date, and turned by 90 it
        // is 3 wide. The change is not saved, so the next turn of the loop starts with 4 again.
        file.ReplaceSetting(1, std::move(rotated));
        EXPECT_EQ(getWidth(300), 3);
    }
}

// The next stick under the same path may have another picture of that name.
TEST_F(RawImageFileTest, AKeptThumbnailIsNotThatOfAnotherPictureInItsPlace) {
    CImageCache cache(3000, 270008, std::make_unique<NoMutex>());
    // Declared after the cache, so that the old pointer is back before the cache is destroyed.
    const ScopedValue used(gThumbnailCache, &cache);
    CRawImageFile file(name);
    bool fromCache = false;
    EXPECT_EQ(file.GetThumbnailImage(width = 300, height = 300, rgb, fromCache, nullptr), kOK);
    EXPECT_TRUE(CRawImageFile(name).IsThumbnailCached());
    std::optional<CSourceInfo> info = file.ReadSourceInfo();
    ASSERT_TRUE(info);
    // The path stays the same and only the date in the source record changes, which is enough to
    // tell the pictures apart.
    info->SetDateTime(CDateTime(2007, 6, 5, 4, 3, 2));
    ASSERT_EQ(file.WriteSourceInfo(*info), kOK);
    ASSERT_EQ(file.SaveChanges(), kOK);
    EXPECT_FALSE(CRawImageFile(name).IsThumbnailCached());
}

TEST_F(RawImageFileTest, StandsForAnImageInABack) {
    struct Record : CBackImageRecord {
        Summary GetSummary() const override {
            return {"a.qvx", 2, 9, {}, 4000, 3000, 4, 90, CXRect(1, 2, 11, 22), 2, 1, true};
        }
        void GetThumbnailPixels(std::span<std::uint8_t> pixels) const override { pixels[5] = 42; }
    };
    // SetUp has written a file, so without this the last check would fail.
    factory.files.clear();
    CRawImageFile file(std::make_unique<Record>());
    EXPECT_TRUE(file.IsKnownRawFile());
    EXPECT_EQ(file.GetBaseName(), "a.qvx");
    EXPECT_EQ(file.GetShotMode(), CaptureType::kSixteenShot);
    // The 2 and the 9 of the summary, in the upper and the lower 32 bits.
    EXPECT_EQ(file.GetCaptureIdentity(), 0x200000009u);
    EXPECT_EQ(file.ReadThumbnail(width, height, rgb), RawFileStatus::kFromRecord);
    // The summary has 2 by 1, and the size comes back turned, as 1 by 2, while the crop from 1, 2
    // to 11, 22 stays 10 by 20.
    EXPECT_EQ(std::tuple(width, height, rgb[5]), std::tuple(1, 2, 42));
    file.GetCropSize(width, height);
    EXPECT_EQ(std::pair(width, height), std::pair(10, 20));
    // No file stands behind a record, so saving fails and must not create one.
    EXPECT_EQ(file.SaveChanges(), kFailed);
    EXPECT_TRUE(factory.files.empty());
}

}  // namespace
