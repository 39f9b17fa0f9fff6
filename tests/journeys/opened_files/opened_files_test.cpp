// TIFF files that the user opens: how they look, what is refused, and what a save makes of them.
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/preview/controls/form_items.h"
#include "engine/imagemodel/image_correction.h"
#include "platform/colour/profile_files.h"
#include "platform/window/controls/combo_box.h"
#include "simulators/back/bank_back.h"
#include "simulators/scanner/simulated_scanner.h"
#include "tests/support/engine/capture_file_fixture.h"
#include "tests/support/output_of.h"
#include "tests/support/program/studio.h"

namespace {

using testing::HasSubstr;

// Opens TIFF files in the running program, changes and saves them, and compares the results with
// what ImageMagick, exiftool and LittleCMS tools make of the same files. Make writes a source
// file, Open shows it and waits for the picture, and GetPixels reads the bare samples of a file
// for comparison. The tests cover profiles, texts, orientation, undo, files that another program
// rewrites, and devices that take the picture's place. An expected box or file dialog is announced
// before the action that brings it up, since the action needs the answer.
class OpenedFiles : public Studio {
protected:
    // Written by another program: a picture with no symmetry.
    void Make(const std::string& name, const std::string& options) const {
        // The gradient runs from dark at the top to light at the bottom, and the blue rectangle
        // lies off centre, so each turn or mirroring changes the samples. The options follow the
        // defaults and can override them, as a second -density does. An existing file of that name
        // is replaced.
        Run("convert -size 120x80 gradient:'#102030-#f0b040' -fill '#2040e0' -draw 'rectangle 5,8 50,20' "
            "-alpha off -depth 8 -density 300 -units PixelsPerInch -compress None " +
            options + " " + HostInHome(name));
    }
    // Runs a shell command and fails the test unless it exits with 0. It would hide the Run of
    // Studio, which starts the program, without the using declaration below.
    static void Run(const std::string& command) { ASSERT_EQ(std::system(command.c_str()), 0) << command; }
    using Studio::Run;

    // All samples, as the file has them.
    std::string GetPixels(const std::string& name, const std::string& options = "") const {
        // Profiles and texts are stripped, so only the samples count, three bytes for each pixel:
        // 120 x 80 pixels give 28800 bytes. The width is not part of the result. Further options,
        // such as a turn, work on the picture before it is written out.
        return OutputOf("convert " + HostInHome(name) + " -strip " + options + " -depth 8 rgb:-");
    }
    void Open(User& user, const std::string& name) const {
        // The call into the program does not wait for the rendering, so the picture is awaited
        // separately.
        user.Do([&] { Form().OpenTiff(MakeFileSpec(InHome(name))); });
        WaitForPicture(user);
    }
};

TEST_F(OpenedFiles, AreSavedAsTheyAreWithTheirOwnProfile) {
    // A gray profile with a gamma of 1.7, unlike the usual ones, so that a profile the program put
    // in its place would show up.
    const std::string gray = HostInHome("gray.icc");
    {
        cmsToneCurve* const curve = cmsBuildGamma(nullptr, 1.7);
        const cmsHPROFILE profile = cmsCreateGrayProfile(cmsD50_xyY(), curve);
        // The profile has its own copy of the curve, which can be freed before the profile is
        // saved.
        cmsFreeToneCurve(curve);
        cmsSaveProfileToFile(profile, gray.c_str());
        cmsCloseProfile(profile);
    }
    Make("rgb.tif", "");
    // 299.72 pixels per inch.
    Make("metric.tif", "-resize 1500x1100! -density 118 -units PixelsPerCentimeter");
    Make("gray.tif", "-type Grayscale -profile " + gray);
    Run([&](User& user) {
        for (const std::string name : {"rgb.tif", "metric.tif", "gray.tif"}) {
            Open(user, name);
            user.SavePicture("opened_" + name);
            SaveAs(user, "copy.tif");
            // Without corrections a save must keep each sample exactly, at either size and in gray
            // as well.
            EXPECT_EQ(GetPixels("copy.tif"), GetPixels(name)) << name;
        }
        const std::string extract = "exiftool -icc_profile -b " + HostInHome("");
        // The copy is overwritten in each round and now comes from gray.tif, so it must carry the
        // gray profile byte for byte.
        EXPECT_EQ(OutputOf(extract + "copy.tif"), OutputOf("cat " + gray));
    });
}

TEST_F(OpenedFiles, KeepTheirLevelsWithAPlainSetupOfEitherDevice) {
    Make("rgb.tif", "");
    Connect([](SimulatedDevices& devices) {
        devices.Attach<CSimulatedScanner>();
        devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {}});
    });
    Run([&](User& user) {
        // The file is opened anew for each device, and the setup is chosen after that, so that it
        // applies to the opened picture.
        for (const auto& [device, setup] :
             {std::pair{"Film scanner", "Standard Positive"}, {"Camera back", "Standard Camera"}}) {
            ChooseDevice(user, device);
            Open(user, "rgb.tif");
            user.Select(user.Control(Form(), kSetupCombo), setup);
            SaveAs(user, "copy.tif");
            // The dark corner, 16, 32 and 48 before, in the setup's larger colour space.
            EXPECT_EQ(GetPixels("copy.tif", "-crop 1x1+0+0"), "\x1C\x25\x33") << setup;
        }
    });
}

// The program keeps a copy of an embedded profile among the installed ones. Replacing that copy
// while the picture is open must change neither the samples nor the profile of a save.
TEST_F(OpenedFiles, KeepTheirProfileThoughTheInstalledOneIsReplaced) {
    const std::string own = HostInHome("own.icc");
    {
        cmsToneCurve* const curve = cmsBuildGamma(nullptr, 1.7);
        // One gamma curve serves all three channels.
        cmsToneCurve* const curves[] = {curve, curve, curve};
        const cmsCIExyYTRIPLE primaries = {{0.7, 0.3, 1}, {0.2, 0.7, 1}, {0.15, 0.05, 1}};
        const cmsHPROFILE profile = cmsCreateRGBProfile(cmsD50_xyY(), &primaries, curves);
        cmsFreeToneCurve(curve);
        cmsSaveProfileToFile(profile, own.c_str());
        cmsCloseProfile(profile);
    }
    Make("rgb.tif", "-profile " + own);
    Run([&](User& user) {
        Open(user, "rgb.tif");
        const CString name = GetImageCorrection()->GetInputProfile().GetName();
        const std::string installed = HostPath(GetInstalledProfilePath(name));
        // Makes sure that the file about to be replaced really is the embedded profile; otherwise
        // the test would prove nothing.
        ASSERT_EQ(OutputOf("cat '" + installed + "'"), OutputOf("cat " + own));
        // The target exists already, and copy_file refuses that without the overwrite option.
        std::filesystem::copy_file(HostPath(GetInstalledProfilePath("sRGB Profile.icc")), installed,
                                   std::filesystem::copy_options::overwrite_existing);
        SaveAs(user, "copy.tif");
        EXPECT_EQ(GetPixels("copy.tif"), GetPixels("rgb.tif"));
        EXPECT_EQ(OutputOf("exiftool -icc_profile -b " + HostInHome("copy.tif")), OutputOf("cat " + own));
    });
}

TEST_F(OpenedFiles, KeepTheirTextsWhenSavedOverThemselvesTurnedAndAsJpeg) {
    Make("slide.tif", "");
    // The texts are written as UTF-8, and the umlauts show whether a save keeps the encoding. Two
    // keywords check that a repeated field stays complete.
    Run("exiftool -q -overwrite_original -codedcharacterset=utf8 -charset iptc=utf8 "
        "-iptc:Caption-Abstract='Küste im März' -iptc:By-line=Jörg -iptc:Keywords=Meer -iptc:Keywords=Sand "
        "-iptc:City=Kiel -ImageDescription=Strand -Artist=Anna -Copyright='2026 Anna' "
        "-Model='Field 45' -DateTimeOriginal='2025:03:02 17:04:05' -ExposureTime=1/125 -ISO=64 "
        "-ExifImageWidth=120 -GPSLatitude=54.32 -GPSLatitudeRef=N -GPSLongitude=10.125 -GPSLongitudeRef=E "
        "-GPSMapDatum=WGS-84 " +
        HostInHome("slide.tif"));
    // Prints bare values, one line for each tag, with repeated ones joined by a plus. A missing
    // tag prints no line, so the expected text also proves which tags are absent.
    const std::string list =
        "exiftool -s3 -sep + -charset iptc=utf8 -iptc:Caption-Abstract -iptc:By-line "
        "-iptc:Keywords -iptc:City ";
    const std::string caption = "Küste im März\nJörg\nMeer+Sand\nKiel\n";
    Run([&](User& user) {
        Open(user, "slide.tif");
        user.Choose("Rotate Clockwise");
        WaitForPicture(user);
        // The picture is saved over its own source, so the texts have to be carried over from the
        // file that is being replaced. The program then shows the new version, which the JPEG is
        // made from.
        SaveAs(user, "slide.tif");
        WaitForPicture(user);
        EXPECT_EQ(
            OutputOf(list + "-IFD0:ImageDescription -IFD0:Artist -IFD0:Copyright " + HostInHome("slide.tif")),
            caption + "Strand\nAnna\n2026 Anna\n");
        // The width of 120 is asked for but has no line in the expected text: after the turn the
        // picture is 80 wide, and the old value would be wrong.
        EXPECT_EQ(OutputOf("exiftool -s3 -Model -DateTimeOriginal -ExposureTime -ISO -ExifImageWidth "
                           "-c %.4f -GPSPosition -GPSMapDatum " +
                           HostInHome("slide.tif")),
                  "Field 45\n2025:03:02 17:04:05\n1/125\n64\n54.3200 N, 10.1250 E\nWGS-84\n");
        EXPECT_EQ(OutputOf("identify -format '%wx%h' " + HostInHome("slide.tif")), "80x120");
        SaveAs(user, "web.jpg");
        EXPECT_EQ(OutputOf(list + HostInHome("web.jpg")), caption);
    });
}

TEST_F(OpenedFiles, KeepTextsThatStandInXmpOrTheirOwnTagsOnly) {
    Make("slide.tif", "");
    // Here the texts are in XMP or in plain TIFF tags, with no IPTC block. The option -n makes
    // exiftool take the orientation 8 as a number.
    Run("exiftool -q -overwrite_original -XMP-dc:Description='Küste im März' -XMP-dc:Creator=Jörg "
        "-XMP-dc:Creator=Anna -XMP-dc:Subject=Meer -XMP-dc:Subject=Sand -XMP-photoshop:City=Kiel "
        "-DocumentName='Sheet 3' -XMP-iptcExt:ArtworkSourceInventoryNo=U-17 -XMP-xmpRights:UsageTerms='Ask "
        "first' "
        "-XMP-tiff:Orientation=8 -n -Copyright='2026 Anna' " +
        HostInHome("slide.tif"));
    Run([&](User& user) {
        Open(user, "slide.tif");
        for (const std::string name : {"web.jpg", "slide.tif"}) {
            SaveAs(user, name);
            WaitForPicture(user);
            // The XMP texts must turn up in the IPTC fields as well. Two creators become one
            // by-line, "Jörg; Anna"; two separate ones would be joined by a plus. XMP:Orientation
            // has no line, as a value left behind would make other programs turn the saved
            // picture.
            EXPECT_EQ(OutputOf("exiftool -s3 -sep + -charset iptc=utf8 -iptc:Caption-Abstract -iptc:By-line "
                               "-iptc:Keywords -iptc:City -iptc:CopyrightNotice -XMP:Orientation " +
                               HostInHome(name)),
                      "Küste im März\nJörg; Anna\nMeer+Sand\nKiel\n2026 Anna\n")
                << name;
        }
        // Tags without an IPTC field stay where they were. The subjects are joined by a comma here
        // because -sep is not given.
        EXPECT_EQ(
            OutputOf(
                "exiftool -s3 -DocumentName -XMP:ArtworkSourceInventoryNo -XMP:UsageTerms -XMP:Subject " +
                HostInHome("slide.tif")),
            "Sheet 3\nU-17\nAsk first\nMeer, Sand\n");
    });
}

TEST_F(OpenedFiles, WithoutAProfileNameTheOneTheyGetAndSayWhatInkColorsNeed) {
    Make("slide.tif", "");
    Run([&](User& user) {
        Open(user, "slide.tif");
        EXPECT_EQ(GetImageCorrection()->GetInputProfile().GetName(), "sRGB Profile.icc");
        // The last entry of the mode list must tell the user where the ink colors are set up.
        const auto& modes = dynamic_cast<CComboBox&>(user.Control(Form(), FormItem::kModeCombo));
        EXPECT_THAT(modes.GetLBText(modes.GetCount() - 1).String(), HasSubstr("Edit > Setup"));
    });
}

// The option -orient sets only the tag and leaves the samples alone, so the program has to do the
// turning. ImageMagick's -auto-orient gives the expected result for each of the eight values.
TEST_F(OpenedFiles, AreUprightWhateverTheirOrientation) {
    const char* const names[] = {"TopLeft", "TopRight", "BottomRight", "BottomLeft",
                                 "LeftTop", "RightTop", "RightBottom", "LeftBottom"};
    Run([&](User& user) {
        for (const std::string orientation : names) {
            Make("turned.tif", "-orient " + orientation);
            Open(user, "turned.tif");
            SaveAs(user, "upright.tif");
            EXPECT_EQ(GetPixels("upright.tif"), GetPixels("turned.tif", "-auto-orient")) << orientation;
        }
    });
}

TEST_F(OpenedFiles, EndASlideShow) {
    Make("slide.tif", "");
    std::filesystem::create_directory(HostInHome("shoot"));
    Run([&](User& user) {
        // Two captures, so that the folder has something to go on to.
        for (const char* name : {"a.qvx", "b.qvx"})
            TestCapture(250, 190).Write(MakeFileSpec(InHome(std::string("shoot/") + name)));
        user.Do([&] { Form().GetThumbnailHandler()->ShowFolder(MakeFileSpec(InHome("shoot") + "\\")); });
        // The folder is read after ShowFolder returns, and the show needs both images.
        user.WaitUntil([] { return Form().GetThumbnailHandler()->GetImageCount() == 2; });
        user.ExpectBox("Start slide show", IDYES);
        // A middle click with Control and Shift on the button for the next image starts the show,
        // after the box is answered with Yes.
        user.Click(user.Control(Form(), FormItem::kNextImage), User::kMiddle, User::kControl | User::kShift);
        user.WaitUntil([] { return Form().IsFullScreen() && View().HasImage(); });
        // Opening a file must leave the full screen and show the TIFF, and the save below must
        // write that TIFF and no capture of the show.
        user.Do([&] { Form().OpenFiles({InHome("slide.tif")}); });
        WaitForPicture(user);
        EXPECT_TRUE(Form().IsOpenedTiffShown());
        EXPECT_FALSE(Form().IsFullScreen());
        SaveAs(user, "copy.tif");
        EXPECT_EQ(GetPixels("copy.tif"), GetPixels("slide.tif"));
    });
}

TEST_F(OpenedFiles, CorrectionsThatWereSavedIntoTheFileAreNotAppliedAgain) {
    Make("slide.tif", "");
    const std::string original = GetPixels("slide.tif");
    Run([&](User& user) {
        Open(user, "slide.tif");
        user.Do([] {
            // Set directly on the correction, so the preview has to be told to render.
            GetImageCorrection()->SetContrast(40);
            View().UpdatePreview();
        });
        WaitForPicture(user);
        SaveAs(user, "slide.tif");
        WaitForPicture(user);
        EXPECT_NE(GetPixels("slide.tif"), original);
        // The contrast is now part of the samples in the file. Had it stayed at 40, the next save
        // would apply it a second time.
        EXPECT_EQ(GetImageCorrection()->GetContrast(), 0);
        SaveAs(user, "beside.tif");
        EXPECT_EQ(GetPixels("beside.tif"), GetPixels("slide.tif"));

        // Another program writes it, and corrections of the former picture go with that. They can be had
        // back.
        user.Do([] { GetImageCorrection()->SetContrast(40); });
        Make("slide.tif", "-flop");
        // The program notices the rewritten file by itself and drops the corrections that were
        // made for the former picture.
        user.WaitUntil([] { return GetImageCorrection()->GetContrast() == 0; });
        WaitForPicture(user);
        // Some programs write it in two steps.
        Make("slide.tif", "-flip");
        // Asks the program at once to look at the file again, where the step before waited for it
        // to notice.
        user.Do([] { Form().FollowOpenedTiff(); });
        WaitForPicture(user);
        SaveAs(user, "beside.tif");
        EXPECT_EQ(GetPixels("beside.tif"), GetPixels("slide.tif"));
        user.Choose("Edit > Undo");
        WaitForPicture(user);
        // Undo brings back the contrast that the rewritten file had pushed aside.
        EXPECT_EQ(GetImageCorrection()->GetContrast(), 40);

        // Drops the contrast again, so the save must match the file as it is.
        user.Choose("Reload Corrections");
        WaitForPicture(user);
        SaveAs(user, "beside.tif");
        EXPECT_EQ(GetPixels("beside.tif"), GetPixels("slide.tif"));
    });
}

// A save must not combine the turn made for the old version with a file that has changed since. It
// is refused, the new version is shown unturned, and Undo puts the turn on the new version.
TEST_F(OpenedFiles, AreNotSavedWithCorrectionsOfTheirFormerVersion) {
    Make("slide.tif", "");
    Run([&](User& user) {
        Open(user, "slide.tif");
        Press(user, kRotateClockwise);
        {
            // The other program hasn't closed it yet.
            std::ofstream writing(HostInHome("slide.tif"), std::ios::in | std::ios::out);
            // A little-endian TIFF begins with I, so the content stays the same while the file
            // counts as just written. Flushing makes the write happen now, with the stream still
            // open.
            writing.put('I').flush();
            user.ExpectFileDialog({InHome("turned.tif")});
            user.ExpectBox("Another program has just written", IDOK);
            Press(user, kSaveButton);
        }
        // The name was chosen before the box came, but no file may be written under it.
        EXPECT_FALSE(FileOrFolderExists(InHome("turned.tif")));
        user.WaitUntil([] { return GetImageDescription()->GetRotation() == 0; });
        WaitForPicture(user);
        user.Choose("Edit > Undo");
        WaitForPicture(user);
        SaveAs(user, "turned.tif");
        EXPECT_EQ(GetPixels("turned.tif"), GetPixels("slide.tif", "-rotate 90"));
    });
}

TEST_F(OpenedFiles, ChangesThatWaitForTheirUndoAreAskedAboutAtTheEnd) {
    Make("slide.tif", "");
    Run([&](User& user) {
        Open(user, "slide.tif");
        Press(user, kRotateClockwise);
        // Rewriting the file takes the turn away, and it is then left only in the undo steps.
        Make("slide.tif", "-flop");
        user.WaitUntil([] { return GetImageDescription()->GetRotation() == 0; });
        WaitForPicture(user);
        // The box comes when the program is closed, after this function has returned.
        user.ExpectBox("slide.tif", IDYES);
    });
}

TEST_F(OpenedFiles, AreNotLeftWithUnsavedChangesWithoutAQuestion) {
    const std::string question = "lost unless you save";
    Make("slide.tif", "");
    Make("other.tif", "-flop");
    const auto turn = [](User& user) { Press(user, kRotateClockwise); };
    Run([&](User& user) {
        Open(user, "other.tif");
        // Nothing was changed in the first file, so no question may come here.
        Open(user, "slide.tif");
        turn(user);
        // With No the turned picture stays open and Open has no effect, which is why the save
        // below writes slide.tif turned by 90 degrees.
        user.ExpectBox(question, IDNO);
        Open(user, "other.tif");
        SaveAs(user, "turned.tif");
        EXPECT_EQ(GetPixels("turned.tif"), GetPixels("slide.tif", "-rotate 90"));
        // The save has settled the changes, so this opens without a question.
        Open(user, "other.tif");
        EXPECT_EQ(GetImageDescription()->GetRotation(), 0);
        // A wrong answer can be put right.
        turn(user);
        // With Yes the turn is given up and the other file opens. It is not lost for good: Undo
        // brings it back even after a further file was opened.
        user.ExpectBox(question, IDYES);
        Open(user, "slide.tif");
        Open(user, "other.tif");
        user.Choose("Edit > Undo");
        EXPECT_EQ(GetImageDescription()->GetRotation(), 90);

        // The save covers only the state at that moment. The turn after it counts as unsaved again
        // and brings the question at Exit.
        turn(user);
        SaveAs(user, "turned.tif");
        turn(user);
        // The journey ends with the Exit command.
        user.ExpectBox(question, IDYES);
    });
}

TEST_F(OpenedFiles, GiveTheScannerTheirSetupOnlyWhileItIsNotUndone) {
    Make("slide.tif", "");
    Connect([](SimulatedDevices& devices) { devices.Attach<CSimulatedScanner>(); });
    Run([&](User& user) {
        // Scans, sets a contrast of 22, opens a file, chooses a setup for it, gives the commands
        // and scans again. The contrast in force after the second scan tells whether the scanner
        // took over the setup.
        const auto contrastOfScan = [&](const std::vector<const char*>& commands) {
            Press(user, kCaptureButton);
            user.Do([] { GetImageCorrection()->SetContrast(22); });
            Open(user, "slide.tif");
            user.Select(user.Control(Form(), kSetupCombo), "Standard Color Negative");
            for (const char* command : commands)
                user.Choose(command);
            Press(user, kCaptureButton);
            return GetImageCorrection()->GetContrast();
        };
        // The setup was undone, so the scanner keeps its own 22. With a redo, or with no undo at
        // all, it takes the -20 of the setup.
        EXPECT_EQ(contrastOfScan({"Edit > Undo"}), 22);
        constexpr int ofSetup = -20;
        EXPECT_EQ(contrastOfScan({"Edit > Undo", "Edit > Redo"}), ofSetup);
        EXPECT_EQ(contrastOfScan({}), ofSetup);
    });
}

TEST_F(OpenedFiles, LeaveTheDevicesTheirSettingsWhenTheyTakeTurns) {
    Make("slide.tif", "");
    Connect([](SimulatedDevices& devices) {
        devices.Attach<CSimulatedScanner>();
        devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {}});
    });
    Run([&](User& user) {
        ChooseDevice(user, "Film scanner");
        // A setting of the scanner itself, made before the file is opened.
        user.Do([] { GetImageDescription()->SetMirror(true); });
        Open(user, "slide.tif");
        user.Select(user.Control(Form(), kSetupCombo), "Standard Color Negative");
        ChooseDevice(user, "Camera back");
        // The back must not inherit the scanner's mirroring.
        EXPECT_FALSE(GetImageDescription()->GetMirror());
        ChooseDevice(user, "Film scanner");
        // On its return the scanner has the setup chosen for the opened file, with its contrast of
        // -20, and still its own mirroring.
        EXPECT_EQ(Form().GetCurrentSetupName(), "Standard Color Negative");
        EXPECT_EQ(GetImageCorrection()->GetContrast(), -20);
        EXPECT_TRUE(GetImageDescription()->GetMirror());
    });
}

TEST_F(OpenedFiles, KeepTheirChangesWhenAShotReleasedAtTheCameraTakesTheirPlace) {
    Make("slide.tif", "");
    // Filled when the devices are connected, so that the test can press the shutter on the
    // simulated back later.
    CSimulatedBankBack* back = nullptr;
    Connect([&](SimulatedDevices& devices) {
        back = &devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {}});
    });
    Run([&](User& user) {
        PrepareBack(user, false);
        Open(user, "slide.tif");
        Press(user, kRotateClockwise);
        // Nobody may be at the screen to answer a question.
        back->PressShutter();
        // Waits until the shot has taken the place of the opened file. No box is announced, since
        // none may come.
        user.WaitUntil([] { return Flow().IsCurrentImageReal(); });
        WaitForPicture(user);
        user.WaitUntilIdle();
        Open(user, "slide.tif");
        // The turn was set aside when the shot came and is still there to be had once the file is
        // open again.
        user.Choose("Edit > Undo");
        WaitForPicture(user);
        SaveAs(user, "turned.tif");
        EXPECT_EQ(GetPixels("turned.tif"), GetPixels("slide.tif", "-rotate 90"));
    });
}

TEST_F(OpenedFiles, KeepTheirOtherPagesAndMasksUnlessTheUserAgrees) {
    Make("page.tif", "");
    const std::string page = HostInHome("page.tif");
    // One file with two pages and one with an alpha channel: a save of the shown picture alone
    // would lose either.
    Run("tiffcp " + page + " " + page + " " + HostInHome("book.tif"));
    Run("convert " + page + " -alpha set -channel A -evaluate set 60% " + HostInHome("mask.tif"));
    // The shell lists the files in a fixed order, so the sums change if one is altered and also if
    // a new TIFF appears.
    const std::string sums = OutputOf("md5sum " + HostInHome("*.tif"));
    Run([&](User& user) {
        for (const char* name : {"book.tif", "mask.tif"}) {
            Open(user, name);
            user.ExpectFileDialog({InHome(name)});
            // The dialog names the opened file itself as the target, and No must leave it
            // untouched.
            user.ExpectBox("other pages, layers, masks", IDNO);
            Press(user, kSaveButton);
        }
    });
    EXPECT_EQ(OutputOf("md5sum " + HostInHome("*.tif")), sums);
}

TEST_F(OpenedFiles, CanBeSavedBeforeTheFirstDeviceTakesTheirPlace) {
    Make("slide.tif", "");
    CSimulatedScanner* scanner = nullptr;
    Connect([&](SimulatedDevices& devices) {
        scanner = &devices.Attach<CSimulatedScanner>();
        // Unplugged before the program starts, so the file is opened with no device present.
        scanner->Unplug();
    });
    Run([&](User& user) {
        Open(user, "slide.tif");
        Press(user, kRotateClockwise);
        // The box comes when the scanner is announced. With No the turned picture is given up and
        // its place is empty.
        user.ExpectBox("save it now", IDNO);
        scanner->Plug();
        AnnounceDeviceChange(user);
        EXPECT_FALSE(View().HasImage());
    });
}

TEST_F(OpenedFiles, ThatWereSavedOverThemselvesWithInkColorsAreClosedWithAWord) {
    Make("slide.tif", "");
    Run([&](User& user) {
        // Read before the file is opened, because opening brings the corrections of that picture;
        // it is set again below.
        const CFileSpec inks = GetImageCorrection()->GetCMYKProfile();
        Open(user, "slide.tif");
        // As on the Setup sheet.
        user.Do([&] {
            GetImageCorrection()->SetCMYKProfile(inks);
            GetImageCorrection()->SetConvert(true);
            GetImageCorrection()->SetMode(kModeCMYK);
        });
        // A CMYK file cannot be opened, so after the save the program has no picture to go on
        // with. The file itself must still be written, as the color space below shows.
        user.ExpectBox("was written, but its new version cannot be shown");
        SaveAs(user, "slide.tif");
        EXPECT_EQ(OutputOf("identify -format %[colorspace] " + HostInHome("slide.tif")), "CMYK");
        EXPECT_FALSE(View().HasImage());
    });
}

TEST_F(OpenedFiles, ThatWouldLookWrongAreRefusedWithTheReason) {
    // ColorSeparation makes a CMYK file, which must be refused with a reason and leave no picture
    // behind.
    Make("print.tif", "-type ColorSeparation");
    Run([&](User& user) {
        user.ExpectBox("RGB or gray");
        Open(user, "print.tif");
        EXPECT_FALSE(View().HasImage());
    });
}

}  // namespace
