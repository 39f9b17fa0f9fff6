// The whole way from the storage of the simulated backs to raw capture files.
#include <cmath>

#include "engine/camera/storage/image_directory.h"
#include "engine/camera/storage/item_file.h"
#include "engine/camera/storage/stored_calibration.h"
#include "engine/capture/export/back_image_exporter.h"
#include "engine/foundation/pixels/bitmap32_buffer.h"
#include "engine/foundation/threads/progress.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "engine/rawprocessing/raw_processor.h"
#include "simulators/back/bank_back.h"
#include "simulators/back/edition_back.h"
#include "simulators/scene/test_cards.h"
#include "tests/support/engine/edition_raw_file.h"
#include "tests/support/engine/simulated_back_camera.h"

namespace {

using testing::ElementsAre;
using testing::SizeIs;

constexpr std::uint8_t kRead = 0x28;

BackSetup Holding(std::vector<StoredPicture> pictures) {
    BackSetup setup;
    setup.stored = std::move(pictures);
    return setup;
}

// Lets the given number of checks pass and then cancels for good, as the counter keeps falling:
// with 1, the first check compares 1 and says no, the second compares 0 and says yes, and later
// ones go below zero.
struct CancelAfter : CProgress {
    explicit CancelAfter(int checks) : checksLeft(checks) {}
    bool CheckCancel() override { return checksLeft-- <= 0; }
    int checksLeft;
};

// Carries pictures from a simulated back to capture files in memory. A test calls Attach first,
// since the helpers reach the directory through the protocol of the camera; List then gives the
// records that Export and Delete take. The directory outlives single calls, so deletion marks, bad
// sectors and a local copy set in one step still count in the next.
class ExportTest : public SimulatedBackTest {
protected:
    CY58_ImageDirectory& Directory() { return *camera.GetProtocol()->GetImageDirectory(); }
    // Reads the directory anew and asks for the header of each entry. An entry whose header cannot
    // be read is skipped, so an index into the result need not be the index in the directory.
    std::vector<CY58_ImageData> List() {
        CBackImageExporter exporter(&camera);
        EXPECT_TRUE(Directory().Read());
        std::vector<CY58_ImageData> images;
        for (std::int32_t i = 0; i < Directory().GetCount(); ++i) {
            if (CY58_ImageData image; exporter.ReadNextHeader(Directory(), image, i)) images.push_back(image);
        }
        return images;
    }
    // The old file goes first, so samples found afterwards come from this export. The new one is
    // closed on return, before ReadSamples opens it by name.
    ExportResult Export(const CY58_ImageData& image, const char* name, CProgress* progress = nullptr) {
        files.RemoveFile(File(name));
        CRawImageFile file(File(name));
        return CBackImageExporter(&camera).ExportImage(file, image, progress);
    }
    // A capture without a picture has a sample count of 0 and gives an empty vector, which is what
    // the failure tests look for.
    std::vector<std::uint16_t> ReadSamples(const char* name) {
        CRawImageFile file(File(name));
        std::vector<std::uint16_t> samples(file.GetRawSampleCount());
        file.ReadRawData(samples);
        return samples;
    }
    // Returns the position that the image had in the directory, or -1 if it was not found or the
    // back failed. With markOnly the back keeps the image until CommitDeletions.
    std::int32_t Delete(const CY58_ImageData& image, bool markOnly = false) {
        return camera.DeleteStoredImage({static_cast<std::uint32_t>(image.serial), image.imageNumber},
                                        image.name, markOnly);
    }

    // The grey patches of the chart, in the thumbnail and developed from the samples.
    void ExpectScene(const char* name) {
        CRawImageFile file(File(name));
        const CRawCaptureInfo record = *file.ReadSourceInfo().value().GetCaptureInfo();
        std::vector<std::uint8_t> thumbnail(kThumbnailBytes);
        std::int32_t width = 0, height = 0;
        ASSERT_EQ(file.ReadThumbnail(width, height, thumbnail), RawFileStatus::kOK);
        for (const int index : {kFirstGreyPatch + 1, kFirstGreyPatch + 3}) {
            const ScenePatch patch = GetChartPatch(index);
            // The centre of the chart, 0.75 and 0.5, falls on the middle of the picture, and the
            // shorter side is the unit. In 400 x 300 a patch at 1.0 and 0.5 lies at 200 + 0.25 x
            // 300 = 275 and 150, so this fits wide and upright pictures alike.
            const auto locate = [&](double w, double h) {
                return std::pair(int(w / 2 + (patch.centre.x - 0.75) * std::min(w, h)),
                                 int(h / 2 + (patch.centre.y - 0.5) * std::min(w, h)));
            };
            const auto [red, green, blue] = patch.colour;
            // A grey patch has one expected value for the three channels, worked out from green.
            // At 0.5 the light is 0.275, the exponent 1 / (2.02 + 3.047), about 0.197, and the
            // result about 198 of 255.
            const double light = 0.55 * green;
            const double expected = 255 * std::pow(light, 1 / (2.02 + 11.08 * light));
            const auto [column, row] = locate(width, height);
            const auto [x, y] = locate(record.RawBufferOutputWidth(), record.RawBufferOutputHeight());
            std::vector<std::uint16_t> region(3 * 16 * 16);
            ASSERT_TRUE(camera.RenderRawRegion(region, file, CXRect(x, y, x + 16, y + 16)));
            for (int channel = 0; channel < 3; ++channel) {
                EXPECT_NEAR(thumbnail[3 * (row * width + column) + channel], expected, 5)
                    << index << "RGB"[channel];
                // Dividing by 257 brings 16 bits to the range of the thumbnail, as 65535 / 257 =
                // 255. The pixel at 8, 8 of the region lies just off the centre of the patch.
                EXPECT_NEAR(region[3 * (8 * 16 + 8) + channel] / 257.0, expected, 5)
                    << index << "RGB"[channel];
            }
        }
    }
};

class RotationTest : public ExportTest, public testing::WithParamInterface<int> {};
// Each TEST_P below runs once for each of these angles, which the stored pictures get as their
// second value.
INSTANTIATE_TEST_SUITE_P(, RotationTest, testing::Values(0, 90, 180, 270));

TEST_P(RotationTest, ABankBacksImageDevelopsToTheScene) {
    Attach<CSimulatedBankBack>(Holding({{"Lake", GetParam()}}));
    const std::vector<CY58_ImageData> images = List();
    ASSERT_THAT(images, SizeIs(1));
    ASSERT_EQ(Export(images[0], "a.qvx"), ExportResult::kOK);
    ExpectScene("a.qvx");
    EXPECT_TRUE(CRawImageFile(File("a.qvx")).ReadBurnoutBuffer());
    EXPECT_EQ(CRawImageFile(File("a.qvx")).GetCaptureIdentity(),
              CRawImageFile(std::make_unique<CY58_ImageData>(images[0])).GetCaptureIdentity());
    EXPECT_THAT(back->GetMalformedCommands(), SizeIs(0));
    EXPECT_FALSE(camera.IsBusy());
}

TEST_P(RotationTest, AnEditionBacksFileDevelopsToTheScene) {
    Attach<CSimulatedEditionBack>(Holding({{"Dng", GetParam()}, {"Tiff", GetParam()}}));
    const std::vector<CY58_ImageData> images = List();
    ASSERT_THAT(images, SizeIs(2));
    // Integer division: 0 and 90 give 0, the first picture, while 180 and 270 give 1, the second,
    // so each kind of file is tried at two angles.
    ASSERT_EQ(Export(images[GetParam() / 180], "a.qvx"), ExportResult::kOK);
    ExpectScene("a.qvx");
    EXPECT_THAT(back->GetMalformedCommands(), SizeIs(0));
}

TEST_F(ExportTest, DeletesExactlyTheImagesThatAreNamed) {
    auto& bank = Attach<CSimulatedBankBack>(Holding({{"A", 0, 16}, {"B", 0, 16}, {"C", 0, 4}, {"D"}}));
    const std::vector<std::uint32_t> ids = bank.GetStoredIds();
    const std::vector<CY58_ImageData> images = List();
    // The third value is the number of shots, and each shot is listed on its own: 16 + 16 + 4 + 1
    // = 37.
    ASSERT_THAT(images, SizeIs(37));
    EXPECT_EQ(Delete(images[1]), 1);
    EXPECT_EQ(Delete(images[1]), -1);
    for (std::size_t i = 3; i < 36; ++i)
        Delete(images[i], true);
    EXPECT_THAT(bank.GetStoredIds(), SizeIs(36));
    // Of 37 images one was deleted and 33 are marked, indices 3 to 35, so 3 are left.
    // CommitDeletions returns what remains, not what went.
    EXPECT_EQ(Directory().CommitDeletions(), 3);
    EXPECT_THAT(bank.GetStoredIds(), ElementsAre(ids[0], ids[2], ids[36]));
    ASSERT_THAT(List(), SizeIs(3));
    EXPECT_EQ(List()[2].name, "D");

    bank.Inject({Fault::Kind::SenseError});
    EXPECT_EQ(Delete(images[0]), -1);
    EXPECT_EQ(Directory().GetCount(), 3);
    // A deletion that has failed is not made up for by the next one.
    Delete(images[0], true);
    bank.Inject({Fault::Kind::SenseError});
    EXPECT_EQ(Directory().CommitDeletions(), 3);
    // The failed commit has dropped the mark on images[0]; were it still there, the next commit
    // would remove ids[0] along with ids[2].
    Delete(images[2], true);
    Directory().CommitDeletions();
    EXPECT_THAT(bank.GetStoredIds(), ElementsAre(ids[0], ids[36]));
    EXPECT_TRUE(Directory().DeleteAll());
    EXPECT_THAT(List(), SizeIs(0));
}

TEST_F(ExportTest, DeletesExactlyTheFilesThatAreNamed) {
    auto& edition = Attach<CSimulatedEditionBack>(Holding({{"A"}, {"B"}, {"C"}, {"D"}}));
    const std::vector<std::string> names = edition.GetFileNames();
    const std::vector<CY58_ImageData> images = List();
    ASSERT_THAT(images, SizeIs(4));
    EXPECT_EQ(Delete(images[0]), 0);
    // C has moved from 2 to 1 since A was deleted, and the position at the time of the call is
    // what counts.
    EXPECT_EQ(Delete(images[2]), 1);
    EXPECT_EQ(Delete(images[2]), -1);
    EXPECT_EQ(camera.DeleteStoredImage({}, images[1].name.substr(0, images[1].name.size() - 1), false), -1);
    // The back holds two files that are not listed, at 0 and 1, so A to D are files 2 to 5 and the
    // deletions have taken 2 and 4.
    EXPECT_THAT(edition.GetFileNames(), ElementsAre(names[0], names[1], names[3], names[5]));
}

TEST_F(ExportTest, AFileIsFoundAfterTheCardHasChanged) {
    auto& edition = Attach<CSimulatedEditionBack>(Holding({{"A"}, {"B", 180}, {"C", 180}}));
    const std::vector<CY58_ImageData> images = List();
    ASSERT_EQ(Export(images.at(0), "before.qvx"), ExportResult::kOK);
    // The photographer deletes the JPEG file on the back, so that B takes the place of A.
    ASSERT_EQ(camera.GetProtocol()->DeleteImageId({.image = 1}, false), BackResult::kOK);
    ASSERT_EQ(Export(images[0], "after.qvx"), ExportResult::kOK);
    // Had the file been taken by its old position, the export could still succeed, but with B; the
    // status alone would not tell.
    EXPECT_TRUE(ReadSamples("after.qvx") == ReadSamples("before.qvx"));

    // A stands at 1 since the JPEG file went, so the same call now deletes A itself.
    ASSERT_EQ(camera.GetProtocol()->DeleteImageId({.image = 1}, false), BackResult::kOK);
    EXPECT_EQ(Export(images[0], "gone.qvx"), ExportResult::kFailed);
    edition.Inject({.kind = Fault::Kind::SenseError, .count = 2, .opcode = kRead});
    EXPECT_EQ(Delete(images[1]), -1);
    EXPECT_EQ(Directory().GetCount(), 2);
}

// The listing makes single images of a series' shots; only a record that keeps its kind goes through all.
TEST_F(ExportTest, SixteenShotsAreReadInTurnUntilOneFails) {
    auto& bank = Attach<CSimulatedBankBack>(Holding({{"A", 0, 16}}));
    const std::vector<CY58_ImageData> shots = List();
    ASSERT_THAT(shots, SizeIs(16));
    EXPECT_EQ(shots[15].kind, BackImageKind::kSingleShot);
    // A copy of the first shot with its kind put back stands for the whole series. Four shots do
    // not fit the sixteen on the back, so that kind is refused.
    CY58_ImageData series = shots[0];
    series.kind = BackImageKind::kFourShots;
    EXPECT_EQ(Export(series, "series.qvx"), ExportResult::kFailed);

    series.kind = BackImageKind::kSixteenShots;
    ASSERT_EQ(Export(series, "series.qvx"), ExportResult::kOK);
    ASSERT_EQ(Export(shots[15], "last.qvx"), ExportResult::kOK);
    EXPECT_TRUE(ReadSamples("series.qvx") == ReadSamples("last.qvx"));
    // The series ends up with the samples of its last shot, yet damage to the second one must fail
    // it too, as the shots are read in turn.
    bank.DamageStoredImage(shots[1].imageNumber);
    EXPECT_EQ(Export(series, "series.qvx"), ExportResult::kFailed);
}

TEST_F(ExportTest, TheNextBlockIsOnItsWayWhileOneIsWorkedOn) {
    auto& bank = Attach<CSimulatedBankBack>(Holding({{"A"}}));
    CCameraBackProtocol& protocol = *camera.GetProtocol();
    ASSERT_EQ(protocol.WriteDataSelection(List().at(0).imageNumber, bank.GetSerial()), BackResult::kOK);
    // Counted after the selection has been written, so that command is not among those noted
    // below.
    const std::size_t before = bank.GetCommandCount();
    std::vector<std::pair<std::size_t, std::size_t>> readsAndSizes;
    const auto note = [&](std::span<std::uint8_t> bytes) {
        readsAndSizes.emplace_back(bank.GetCommandCount() - before, bytes.size());
        return true;
    };
    EXPECT_EQ(StreamItem(protocol, {.byteCount = 1'024'808}, note), BackResult::kOK);
    // 1,024,808 bytes are two blocks of 512,000 and one of 808. When the first is handed over, two
    // commands have gone out, at the second three, and at the last still three, as nothing more is
    // to come.
    EXPECT_THAT(readsAndSizes, ElementsAre(std::pair(2, 512'000), std::pair(3, 512'000), std::pair(3, 808)));
}

TEST_F(ExportTest, OneHeaderThatCannotBeReadHidesNoOther) {
    auto& bank = Attach<CSimulatedBankBack>(Holding({{"A", 0, 16}, {"B", 0, 16}, {"C", 0, 4}}));
    bank.SilenceHeaderSlot(bank.GetStoredIds()[1]);
    EXPECT_THAT(List(), SizeIs(35));
    EXPECT_THAT(List(), SizeIs(35)) << "it may answer next time, and is asked again";
}

TEST_F(ExportTest, OnlyWhatTheBackCallsUnreadableIsLeftOutFromThenOn) {
    constexpr std::uint16_t unreadable = 0x0311;
    auto& bank = Attach<CSimulatedBankBack>(Holding({{"A", 0, 4}}));
    // The list comes first, and the first header is asked for twice.
    const Fault fault{.kind = Fault::Kind::SenseError, .after = 1, .count = 2, .opcode = kRead};
    bank.Inject(fault);
    // Two plain errors do not cost the image its place, unlike the same two with the unreadable
    // sense below.
    EXPECT_THAT(List(), SizeIs(4));
    Fault damage = fault;
    damage.sense = unreadable;
    bank.Inject(damage);
    EXPECT_THAT(List(), SizeIs(3));
    EXPECT_TRUE(Directory().IsBadSectorRange(bank.GetHeaderSector(bank.GetStoredIds()[0]), 1));
    EXPECT_FALSE(Directory().IsBadSectorRange(bank.GetHeaderSector(bank.GetStoredIds()[1]), 1));
    // No new fault is injected for this listing; the image stays away because its header sector
    // was noted as bad, until ForgetBadSectors clears the notes.
    EXPECT_THAT(List(), SizeIs(3));
    EXPECT_EQ(Directory().GetHiddenCount(), 1);
    Directory().ForgetBadSectors();
    EXPECT_THAT(List(), SizeIs(4));
}

TEST_F(ExportTest, ABadSectorUnderItsSamplesHidesAnImage) {
    auto& bank = Attach<CSimulatedBankBack>(Holding({{"A"}, {"B"}, {"C"}}));
    // The range starts 90,000 sectors into the samples of B, so checking the header sector alone
    // would not find it.
    Directory().AddBadSectorRange(bank.GetImageSector(bank.GetStoredIds()[1]) + 90'000, 1);
    const std::vector<CY58_ImageData> images = List();
    ASSERT_THAT(images, SizeIs(2));
    EXPECT_EQ(images[0].name + images[1].name, "AC");
    // The service tests find the calibration by these.
    EXPECT_TRUE(camera.GetProtocol()->FindCalibrationKey(bank.GetSerial()));
}

TEST_F(ExportTest, TellsOfANewBadColumnThatNoDarkFrameCanConfirm) {
    Attach<CSimulatedBankBack>(Holding({{"A"}}));
    const CY58_ImageData image = List().at(0);
    ASSERT_EQ(Export(image, "a.qvx"), ExportResult::kOK);
    ASSERT_TRUE(camera.GetRawProcessor()->GetColumnCorrection().AddColumn(500));
    // The warning does not stop the export: the file has its samples all the same.
    EXPECT_EQ(Export(image, "a.qvx"), ExportResult::kNewBadColumn);
    EXPECT_GT(ReadSamples("a.qvx").size(), 0U);
}

TEST_F(ExportTest, AColumnThatIsBadInOneImageIsUsedInTheNext) {
    auto& bank = Attach<CSimulatedBankBack>(Holding({{"Streaked"}}));
    ASSERT_TRUE(Directory().CopyToFolder(std::nullopt, true, {}, nullptr));
    const CY58_ImageData image = List().at(0);
    ASSERT_EQ(Export(image, "a.qvx"), ExportResult::kOK);

    // The masked rows show that a column is bad, and only a listed one counts.
    {
        const std::unique_ptr<CStream> item =
            files.OpenFileStream(MakeItemFileSpec({}, {bank.GetSerial(), image.imageNumber}));
        const std::int64_t start = item->GetSize() - static_cast<std::int64_t>(2 * image.GetSampleCount());
        for (std::int32_t line = 0; line < 17; ++line) {
            item->Seek(start + 2 * (line * image.width + 34 + 500));
            item->Write("\xFF\xFF", 2);
        }
    }
    CRawProcessor& processor = *camera.GetRawProcessor();
    processor.GetColumnCorrection().AddColumn(500);
    EXPECT_EQ(Export(image, "a.qvx"), ExportResult::kOK);
    // The gain of column 500 in row 1000 of the 4090 wide plane must survive the export; a zero
    // there would take the column away from later images too.
    EXPECT_NE(processor.GetGainPlane()[1000 * 4090 + 500], 0);
}

TEST_F(ExportTest, AFailureOrCancelLeavesNoPicture) {
    Attach<CSimulatedEditionBack>(Holding({{"A"}}));
    const CY58_ImageData image = List().at(0);
    for (const std::size_t after : {0, 1, 2, 9, 20}) {
        for (const Fault::Kind kind : {Fault::Kind::SenseError, Fault::Kind::ShortAnswer}) {
            // The list of files is asked for twice.
            back->Inject({.kind = kind, .after = after, .count = 2, .opcode = kRead});
            EXPECT_EQ(Export(image, "a.qvx"), ExportResult::kFailed) << after;
            EXPECT_THAT(ReadSamples("a.qvx"), SizeIs(0));
        }
        // The first after + 1 checks pass, so with 20 the export must ask at least 22 times to be
        // cancelled at all.
        CancelAfter cancel(after + 1);
        EXPECT_EQ(Export(image, "a.qvx", &cancel), ExportResult::kCancelled) << after;
        EXPECT_THAT(ReadSamples("a.qvx"), SizeIs(0));
    }
}

TEST_F(ExportTest, APulledCableLeavesNeitherPictureNorHalfACalibration) {
    Attach<CSimulatedBankBack>(Holding({{"A"}}));
    const CY58_ImageData image = List().at(0);
    // 80 reads are enough for the gain map but not for the dark reference, so the one file counts
    // as current afterwards and the other does not.
    back->Inject({.kind = Fault::Kind::SenseError, .after = 80, .opcode = kRead});
    EXPECT_EQ(Export(image, "a.qvx"), ExportResult::kNoCalibration);
    const auto isCurrent = [&](CalibrationFile kind) {
        return IsCalibrationFileCurrent(*camera.GetProtocol(), -1,
                                        *camera.OpenCalibrationFile(-1, kind, CalibrationFileUse::kWrite),
                                        kind);
    };
    EXPECT_TRUE(isCurrent(CalibrationFile::kGainMap));
    EXPECT_FALSE(isCurrent(CalibrationFile::kDarkReference));

    bool isTextShown = true;
    // With the calibration complete, the next fault hits the reading of the picture, and the
    // result is kFailed instead of kNoCalibration.
    ASSERT_EQ(camera.CopyCalibrationFilesFromBack(-1, nullptr, isTextShown), CaptureResult::kOK);
    back->Inject({.kind = Fault::Kind::Unplug, .after = 16, .opcode = kRead});
    EXPECT_EQ(Export(image, "a.qvx"), ExportResult::kFailed);
    EXPECT_THAT(ReadSamples("a.qvx"), SizeIs(0));
}

TEST_F(ExportTest, WhatAnotherBackOnTheCableAnswersIsNoPicture) {
    Attach<CSimulatedBankBack>(Holding({{"A"}}));
    const CY58_ImageData image = List().at(0);
    ASSERT_EQ(Export(image, "a.qvx"), ExportResult::kOK);
    CSimulatedEditionBack another(Holding({{"B"}}));
    transport.emplace(another);
    EXPECT_EQ(Export(image, "a.qvx"), ExportResult::kFailed);
    EXPECT_THAT(ReadSamples("a.qvx"), SizeIs(0));
}

TEST_F(ExportTest, ALocalCopyGivesTheSamePictureAndLeavesOutWhatFailed) {
    auto& bank = Attach<CSimulatedBankBack>(Holding({{"Good", 90}, {"Damaged"}}));
    const std::vector<CY58_ImageData> stored = List();
    bank.DamageStoredImage(stored.at(1).imageNumber);
    // One damaged image makes the call return false, but the good one is kept and listed from the
    // folder.
    EXPECT_FALSE(Directory().CopyToFolder(std::nullopt, true, {}, nullptr));
    EXPECT_FALSE(files.FileExists(MakeItemFileSpec({}, {bank.GetSerial(), stored[1].imageNumber})));

    // The calibration comes from the copy too.
    const std::size_t commands = bank.GetCommandCount();
    const std::vector<CY58_ImageData> copied = List();
    ASSERT_THAT(copied, SizeIs(1));
    EXPECT_EQ(copied[0].thumbnail, stored[0].thumbnail);
    ASSERT_EQ(Export(copied[0], "copy.qvx"), ExportResult::kOK);
    EXPECT_EQ(bank.GetCommandCount(), commands);

    CRawImageFile offline(File("offline.qvx"));
    EXPECT_EQ(CBackImageExporter(nullptr).ExportImage(offline, copied[0], nullptr), ExportResult::kOK);
    EXPECT_TRUE(ReadSamples("offline.qvx") == ReadSamples("copy.qvx"));

    files.OpenFileStream(MakeItemFileSpec({}, {bank.GetSerial(), stored[0].imageNumber}))
        ->SetLength(30'000'000);
    EXPECT_EQ(Export(copied[0], "short.qvx"), ExportResult::kFailed);
    // An empty file name ends the use of the copy, and Read lists the back again. stored[0] was
    // listed before the copy was made, so its samples come from the back.
    Directory().SetLocalCopy({});
    EXPECT_TRUE(Directory().Read());
    ASSERT_EQ(Export(stored[0], "back.qvx"), ExportResult::kOK);
    EXPECT_TRUE(ReadSamples("back.qvx") == ReadSamples("copy.qvx"));
}

TEST_F(ExportTest, AnIndexNamesOnlyFilesOfItsFolder) {
    Attach<CSimulatedBankBack>();
    // Both files get the same header, so ..\other.ibi is left out for lying outside the folder,
    // while missing.ibi is left out for not being there.
    for (const char* name : {"good.ibi", "..\\other.ibi"})
        ItemFileHeader{{5, 6, {7, 8}}}.Write(*files.OpenFileStream(File(name)));
    const std::string index =
        "DEVICE=3000123\r\nNAME=..\\other.ibi\r\nNAME=missing.ibi\r\nNAME=good.ibi\r\n\r\n";
    files.OpenFileStream(File("fat.ibb"))->Write(index.data(), index.size());
    Directory().SetLocalCopy(File("fat.ibb"));
    EXPECT_TRUE(Directory().Read());
    EXPECT_EQ(Directory().GetSerial(), 3000123);
    ASSERT_EQ(Directory().GetCount(), 1);
    EXPECT_EQ(Directory().GetImages()[0].localFile.GetName(), "good.ibi");
}

TEST_F(ExportTest, ConvertsAFileOnTheDisk) {
    const auto turn = [](EditionDirectories directories) {
        directories.first.AddValueTag(kTagOrientation, 6, kTiffShort);
    };
    for (const bool bigEndian : {false, true}) {
        files.WriteFile(File("L1.DNG"), MakeEditionRawFile(8, 4, turn, bigEndian));
        const std::unique_ptr<CY58_ImageData> image = CBackImageExporter::ReadImageRecord(File("L1.DNG"));
        ASSERT_TRUE(image);
        files.RemoveFile(File("a.qvx"));
        CRawImageFile file(File("a.qvx"));
        ASSERT_EQ(CBackImageExporter(&camera).ConvertRawFile(File("L1.DNG"), *image, file, nullptr),
                  ExportResult::kOK);
        // Both byte orders must give 0x1234; samples read in the wrong order would be 0x3412.
        EXPECT_EQ(ReadSamples("a.qvx"), std::vector<std::uint16_t>(200, 0x1234)) << bigEndian;
        EXPECT_THAT((std::array{file.GetWidth(), file.GetHeight()}), ElementsAre(1, 6));
    }
}

}  // namespace
