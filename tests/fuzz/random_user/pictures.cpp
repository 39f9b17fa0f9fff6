// A seeded user who changes a picture at random, and looks whether the program keeps its promises about it:
// kPromises lists them. See `run` in this folder.
#include <filesystem>
#include <fstream>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/preview/undo/undo_command.h"
#include "Win/Source/shell/app.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "platform/base/path.h"
#include "tests/fuzz/random_user/picture_user.h"
#include "tests/support/engine/capture_file_fixture.h"

namespace {

// So often in each start of the program, some changes are followed by a promise.
constexpr int kRounds = 8;

// The seed picks one, unless LUMIVISTA_SIMULATE names another.
constexpr const char* kDevices[] = {"scanner",        "scanner-negative",
                                    "scanner-35mm",   "scanner-strip",
                                    "scanner-feeder", "scanner-birch",
                                    "back1",          "back3",
                                    "back3-22",       "back5"};

// In each start TakePictures works with one device: after a few random changes, a method of
// kPromises notes a Picture, does something that must not matter, and compares the two with
// ExpectSame. m_capture, which TakeNext sets, is the picture that ShowAgain goes back to. Files in
// the home folder hand the last picture of the first start to the second one.
class RandomPhotographer : public PictureUser {
protected:
    void TakePictures(User& user, int start);

private:
    // PictureUser keeps a private Deed for its changes; this one points to methods of this class
    // instead.
    struct Deed {
        const char* name;
        void (RandomPhotographer::*act)();
    };
    static const Deed kPromises[];

    // ---- Promises

    void SavedFileIsWhatIsShown() { Take(); }

    // The history is emptied once `before` is saved, and begins with a state of that same picture.
    // So a single Undo after a single Change has to lead back to `before`, whatever was done in
    // earlier rounds.
    void UndoAndRedoBringBackTheSame() {
        const Picture before = Take();
        m_user->Do([] {
            View().ClearHistory();
            View().AddUndoStateOfKind(UndoKind::Setup);
        });
        Change();
        // It may have chosen what was chosen already.
        if (!m_user->CanChoose("Edit > Undo")) return;
        const Picture after = Look();
        Choose("Edit > Undo");
        ExpectSame("undone", Look(), before);
        Choose("Edit > Redo");
        ExpectSame("done again", Look(), after);
        if (Roll(2)) ExpectSame("saved after redo", Take(), after);
        Choose("Edit > Undo");
        ExpectSame("undone again", Take(), before);
    }

    void SavedSetupBringsBackTheSame() {
        // Setups and pictures share the counter, which goes on from 100 in the second start, so
        // that their names don't meet.
        const std::string name = "Setup " + std::to_string(++m_files);
        m_user->Choose("Setup");
        CWnd& sheet = m_user->WaitForWindow("Setup");
        m_user->Click(m_user->Control(sheet, "Save As..."));
        CWnd& question = m_user->WaitForWindow("Name");
        // The typed name replaces whatever the field holds.
        m_user->Press('A', User::kControl);
        m_user->Type(name);
        m_user->Click(m_user->Control(question, "OK"));
        m_user->Click(m_user->Control(sheet, IDOK));
        const Picture before = Take();
        const CSetupHandler& setups = *GetApp()->GetSetups();
        // With the default setup chosen first, choosing `name` has to bring its values back, and
        // isn't a choice of what is there already.
        Select(FormItem::kSetupCombo, setups.GetSetupName(setups.GetDefaultSetupId()));
        Select(FormItem::kSetupCombo, name);
        ExpectSame("chosen again", Take(), before);
    }

    void LookAtAnotherImageChangesNothing() {
        // Done before both looks, so that they follow the same step. For film that is a new scan
        // without the crop.
        ShowAgain();
        const Picture before = Take();
        Show(MakeOtherCapture());
        ShowAgain();
        ExpectSame("shown again", Take(), before);
    }

    // The first start leaves a picture, and the second one looks at it again.
    void LeavePicture() {
        TakeNext();
        // Each start begins with upright pictures, and with the levels of a setup that isn't marked as
        // changed.
        while (GetImageDescription()->GetRotation() != 0)
            Turn();
        // Turned first, mirrored last: in the model of products.cpp, mirroring adds half a turn to
        // a picture that lies at 90 or 270 degrees, but leaves an upright one at 0.
        if (GetImageDescription()->GetMirror()) Mirror();
        while (!GetImageData()->CompareWithSnapshot()) {
            MoveSlider();
            WaitForPicture(*m_user);
        }
        // The names are fixed because the second start counts its files from 100 and couldn't
        // guess a number. The form has to fit in one line, as ReadLine reads no further.
        std::ofstream(HostInHome("last form")) << Take("last.tif").form;
        std::ofstream(HostInHome("last capture")) << m_capture.GetFullPath();
    }
    void RestartBringsBackTheSame() {
        Picture before;
        ReadFile("last.tif", before);
        before.form = ReadLine("last form");
        const auto compare = [&](const char* when) {
            const Picture now = Take();
            // Neither the colours on the screen nor the printed size were kept by the first start.
            // Both are copied from `now` and so agree by themselves; the comparison is about the
            // saved file and the form.
            before.shown = now.shown;
            before.printed = now.printed;
            ExpectSame(when, now, before);
        };
        // Nothing has been changed since the start, so this shot shows which settings the program
        // kept.
        Press(*m_user, kCaptureButton);
        compare("taken after a restart");
        if (!IsBack()) return;
        m_capture = MakeFileSpec(ReadLine("last capture"));
        ShowAgain();
        compare("shown after a restart");
    }

    void BatchWritesTheSame() {
        const Picture direct = Take();
        // Begins as what is on the screen; ReadFile then puts in what the batch wrote.
        Picture batch = Look();
        std::string name = "batch" + std::to_string(++m_files) + ".tif";
        if (IsBack()) {
            // The file of a back is named after its capture, so the numbered name serves the
            // scanners alone.
            name = SaveInBrowser();
        } else {
            CWnd& window = Open("Batch Scan");
            m_user->ExpectFileDialog({InHome(name)});
            m_user->Click(m_user->Control(window, "Add..."));
            m_user->Click(m_user->Control(window, "Scan"));
            WaitForPicture(*m_user);
        }
        ReadFile(name, batch);
        ExpectSame("batch", batch, direct);
    }

    void NextShotShowsTheSame() {
        if (!IsBack()) return;
        ShowAgain();
        const auto isUpright = [] {
            const CImageDescription& description = *GetImageDescription();
            return description.GetRotation() == 0 && !description.GetMirror();
        };
        // The shots below may lie differently from the picture that is shown, so only an upright
        // one can be compared with upright ones.
        if (!isUpright()) return;
        const Picture before = Take();
        // A capture ends it.
        if (Roll(2) && m_user->CanChoose("Window > Live Video")) Open("Live Video");
        for (int shots = 1 + Roll(3); shots > 0; --shots)
            TakeNext();
        // How it lies is the last capture's, and not that of the settings that are shown.
        if (isUpright()) ExpectSame("shot again", Take(), before);
    }

    // Pulling it changes the zoom, and the next pictures take it over.
    void ACropThatIsRemovedLeavesNothing() {
        const auto remove = [this] {
            if (View().HasCrop()) Choose("Edit > Deselect");
        };
        // A crop left by earlier changes would otherwise count as part of `before`.
        remove();
        const Picture before = Look();
        for (int crops = 1 + Roll(2); crops > 0; --crops) {
            DrawCrop();
            const CPoint corner = View().GetCropTracker()->GetRect().BottomRight();
            // The tracker counts from the corner of the whole picture, the mouse from that of the
            // visible part: a corner at 900 in a picture scrolled by 300 is gripped at 600.
            const CPoint scrolled = View().GetScrollPosition();
            m_user->Drag(View(), {corner.x - scrolled.x, corner.y - scrolled.y},
                         ToView({0.5 + 0.01 * Roll(45), 0.5 + 0.01 * Roll(45)}));
            WaitForPicture(*m_user);
            // Carries the pulled crop and its zoom into a new picture, from which it has to be
            // removed as well.
            if (IsBack() && Roll(2)) TakeNext();
        }
        if (Roll(2)) {
            Show(MakeOtherCapture());
            ShowAgain();
        }
        remove();
        const Picture after = Look();
        EXPECT_EQ(after.form, before.form) << "Broken: form without the crop";
        // The next capture may lie otherwise.
        const double longer = std::ranges::max(after.printed);
        // A quarter turn swaps width and height, so the longer sides are compared: 10 x 15 and 15
        // x 10 both give 15. A hundredth of a centimetre may be lost in rounding.
        EXPECT_NEAR(longer, std::ranges::max(before.printed), 0.011) << "Broken: size without the crop";
    }

    // ---- What they are made of

    bool IsBack() const { return m_devices.starts_with("back"); }

    void KeepPromise(const Deed& promise);

    // Leaves m_capture alone, so that ShowAgain still finds the user's own picture.
    void Show(const CFileSpec& capture) {
        m_user->Do([&] { Form().ShowImage(capture); });
        WaitForPicture(*m_user);
    }
    void TakeNext() {
        Press(*m_user, kCaptureButton);
        m_capture = Flow().GetCurrentImageSpec();
    }
    // The device's picture. Film has to be scanned again, which ends the crop.
    void ShowAgain() { IsBack() ? Show(m_capture) : Press(*m_user, kCaptureButton); }
    // Written at the first call, and used again by later ones in the same home folder.
    CFileSpec MakeOtherCapture() {
        const CFileSpec file = MakeFileSpec(InHome("other.qvx"));
        if (!std::filesystem::exists(HostInHome("other.qvx"))) TestCapture().Write(file);
        return file;
    }
    // Gives an empty string when there is no such file.
    std::string ReadLine(const std::string& name) const {
        std::string line;
        std::getline(std::ifstream(HostInHome(name)), line);
        return line;
    }
    std::string SaveInBrowser() {
        CThumbnailHandlerPC& folder = *Form().GetThumbnailHandler();
        // Sets every image and not just the wanted one, which clears an earlier choice.
        for (std::int32_t image = 0; image < folder.GetImageCount(); ++image)
            folder.SetSelected(image, folder.GetImage(image)->GetFileSpec().IsEqual(m_capture));
        folder.UpdateControls();
        m_user->Click(m_user->Control(Open("Thumbnails"), "Save..."));
        CWnd& dialog = m_user->WaitForWindow("Batch save");
        const std::string name = std::filesystem::path(HostPath(m_capture.GetFullPath())).stem();
        // A second batch of the same capture has the same name. Without the old file, ReadFile
        // can't take that for the new one.
        std::filesystem::remove(HostInHome(name + ".tif"));
        m_user->ExpectFileDialog({InHome("")});
        m_user->Click(m_user->Control(dialog, 1258));
        m_user->WaitUntilIdle();
        m_user->WaitUntil([] { return !Flow().GetTaskManager().HasOpenTasks(); });
        return name + ".tif";
    }

    CFileSpec m_capture;
};

// Each has the same chance. Leaving a picture and looking at it after a restart are missing here,
// because TakePictures gives them fixed places.
const RandomPhotographer::Deed RandomPhotographer::kPromises[] = {
    {"the saved file is what is shown", &RandomPhotographer::SavedFileIsWhatIsShown},
    {"undo and redo bring back the same", &RandomPhotographer::UndoAndRedoBringBackTheSame},
    {"a saved setup brings back the same", &RandomPhotographer::SavedSetupBringsBackTheSame},
    {"a look at another image changes nothing", &RandomPhotographer::LookAtAnotherImageChangesNothing},
    {"a batch writes the same", &RandomPhotographer::BatchWritesTheSame},
    {"the next shot shows the same", &RandomPhotographer::NextShotShowsTheSame},
    {"a crop that is removed leaves nothing", &RandomPhotographer::ACropThatIsRemovedLeavesNothing},
};

void RandomPhotographer::KeepPromise(const Deed& promise) {
    // Adds the step and the promise to the message of any check that fails inside.
    SCOPED_TRACE(std::to_string(m_steps + 1) + ": " + promise.name);
    Perform(promise.name, [&] { (this->*promise.act)(); });
}

void RandomPhotographer::TakePictures(User& user, int start) {
    std::fprintf(stderr, "start %d with %s\n", start, m_devices.c_str());
    m_user = &user;
    // The first start counts from picture1.tif, the second from picture101.tif, so neither writes
    // over the other's files.
    m_files = 100 * start;
    // No two seeds share a sequence: 7 gives 14 and 15, 8 gives 16 and 17.
    m_random.seed(2 * GetSeed() + start);
    if (IsBack()) PrepareBack(user, m_devices == "back1" && start == 0);
    // It would tell that a plain crop, such as one of the sky, has nothing to focus on.
    if (Form().GetDlgItem(FormItem::kAutoFocus)->IsWindowVisible() && GetImageDescription()->GetAutoFocus())
        Press(user, FormItem::kAutoFocus);
    // Has to come before the first picture and the first change, which would replace the settings
    // that the restart should have kept.
    if (start == 1)
        KeepPromise({"a restart brings back the same", &RandomPhotographer::RestartBringsBackTheSame});
    TakeNext();
    ASSERT_TRUE(View().HasImage());
    for (int round = 0; round < kRounds; ++round) {
        for (int changes = Roll(5); changes > 0; --changes)
            Change();
        KeepPromise(Pick(kPromises));
    }
    // Comes last, so that no later change gets between this picture and the next start.
    if (start == 0) KeepPromise({"leave a picture", &RandomPhotographer::LeavePicture});
}

TEST_F(RandomPhotographer, FindsEachPromiseKept) {
    // Both starts get the same device, as the seed stays: 23 gives kDevices[3], "scanner-strip".
    m_devices = GetVariable("LUMIVISTA_SIMULATE", kDevices[GetSeed() % std::size(kDevices)]);
    m_beforeStart = [](User&) { m_clock = new HurriedClock; };
    // Without what the first start leaves, the second one waits for it in vain.
    for (int start = 0; start < 2 && !HasFailure(); ++start)
        Run([&](User& user) { TakePictures(user, start); });
}

}  // namespace
