// A seeded user who changes a picture at random, and looks whether the program keeps its promises about it:
// kPromises lists them. See `run` in this folder.
#include <filesystem>
#include <fstream>
#include <random>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/tools/crop_tracker.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/tools/histogram/histogram_view.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "platform/base/path.h"
#include "tests/support/engine/capture_file_fixture.h"
#include "tests/support/program/studio.h"

namespace {

// So often in each start of the program, some changes are followed by a promise.
constexpr int kRounds = 8;

// The seed picks one, unless LUMIVISTA_SIMULATE names another.
constexpr const char* kDevices[] = {"scanner",        "scanner-negative",
                                    "scanner-35mm",   "scanner-strip",
                                    "scanner-feeder", "scanner-birch",
                                    "back1",          "back3",
                                    "back3-22",       "back5"};

std::string GetVariable(const char* name, const char* otherwise) {
    const char* value = std::getenv(name);
    return value ? value : otherwise;
}

unsigned GetSeed() {
    return static_cast<unsigned>(std::stoul(GetVariable("SEED", "1")));
}

// Pictures are compared by the mean colours of so many fields in each direction.
constexpr int kFields = 8;
constexpr int kSamplesAcrossField = 24;
using Fields = std::vector<Rgb>;

Fields ReadFields(const std::function<Rgb(Fraction)>& read) {
    constexpr int samples = kSamplesAcrossField * kSamplesAcrossField;
    // The frame of the crop lies over the picture's edge.
    const auto locate = [](int field, int sample) {
        return 0.02 + 0.96 * (field + (sample + 0.5) / kSamplesAcrossField) / kFields;
    };
    Fields fields;
    for (int field = 0; field < kFields * kFields; ++field) {
        Rgb mean{};
        for (int sample = 0; sample < samples; ++sample) {
            const Rgb colour = read({locate(field % kFields, sample % kSamplesAcrossField),
                                     locate(field / kFields, sample / kSamplesAcrossField)});
            std::ranges::transform(mean, colour, mean.begin(), std::plus());
        }
        for (int& sum : mean)
            sum /= samples;
        fields.push_back(mean);
    }
    return fields;
}

Fields ReadFields(const ImagePixels& file) {
    return ReadFields([&](Fraction place) {
        const int x = static_cast<int>(place.x * file.width), y = static_cast<int>(place.y * file.height);
        const std::uint8_t* pixel = &file.samples.at(3 * (std::size_t(y) * file.width + x));
        return Rgb{pixel[0], pixel[1], pixel[2]};
    });
}

struct Picture {
    Fields shown;
    Fields saved;
    CSize size;
    std::string form;
};

class RandomPhotographer : public Studio {
protected:
    void TakePictures(User& user, int start);

private:
    struct Deed {
        const char* name;
        void (RandomPhotographer::*act)();
    };
    static const Deed kChanges[];
    static const Deed kPromises[];

    // ---- Changes

    void DrawCrop() {
        const auto pick = [this](double from) { return from + 0.01 * Roll(30); };
        m_user->Drag(View(), ToView({pick(0.05), pick(0.05)}), ToView({pick(0.6), pick(0.6)}));
    }
    void Turn() { Press(*m_user, FormItem::kRotateRight); }
    void Mirror() { Press(*m_user, FormItem::kMirror); }
    void CorrectAutomatically() { Press(*m_user, FormItem::kAutoCorrections); }
    void ChooseSetup() {
        const CSetupComboBox& combo = Form().GetControls().setupCombo;
        int item = 0;
        do
            item = Roll(combo.GetCount());
        while (!combo.IsSelectableItem(item));
        Select(FormItem::kSetupCombo, combo.GetLBText(item).String());
    }
    void ChooseMode() {
        constexpr const char* modes[] = {"RGB", "RGB 16 bit", "Grayscale", "Grayscale 16 bit"};
        Select(FormItem::kModeCombo, Pick(modes));
    }
    void ChooseResolution() {
        constexpr const char* resolutions[] = {"200", "300", "400"};
        Select(FormItem::kResolution, Pick(resolutions));
    }
    void MoveSlider() {
        constexpr UINT sliders[] = {1015, 1017, 1018, 1019};
        CWnd& window = Open("Gradations");
        m_user->Drag(m_user->Control(window, Pick(sliders)), {74, 10}, {40 + Roll(70), 10});
    }
    void BendCurve() {
        CWnd& window = Open("Gradations");
        m_user->Drag(m_user->Control(window, 1001), {70, 78}, {50 + Roll(40), 60 + Roll(40)});
    }
    void MoveLevels() {
        constexpr UINT channels[] = {1033, 1005, 1006, 1007};
        constexpr LevelMark marks[] = {LevelMark::Shadow, LevelMark::Highlight};
        CWnd& window = Open("Histogram");
        auto& view = dynamic_cast<CHistogramView&>(m_user->Control(window, Pick(channels)));
        const CPoint from = view.GetMarkRect(Pick(marks)).TopLeft() + CSize(7, 5);
        m_user->Drag(view, from, from + CSize(Roll(60) - 30, 0));
    }
    void ChangeSaturation() {
        CWnd& window = Open("Color Correction");
        m_user->Drag(m_user->Control(window, 1083), {100, 10}, {50 + Roll(100), 10});
    }

    // ---- Promises

    void SavedFileIsWhatIsShown() { Take(); }

    void UndoAndRedoBringBackTheSame() {
        const Picture before = Take();
        Change();
        // It may have chosen what was chosen already.
        if (!m_user->CanChoose("Edit > Undo")) return;
        const Picture after = Look();
        Choose("Edit > Undo");
        const Picture undone = Look();
        ExpectSame("undone", undone, before);
        Choose("Edit > Redo");
        ExpectSame("done again", Look(), after);
        Choose("Edit > Undo");
        ExpectSame("undone again", Take(), undone);
    }

    void SavedSetupBringsBackTheSame() {
        const std::string name = "Setup " + std::to_string(++m_files);
        m_user->Choose("Setup");
        CWnd& sheet = m_user->WaitForWindow("Setup");
        m_user->Click(m_user->Control(sheet, "Save As..."));
        CWnd& question = m_user->WaitForWindow("Name");
        m_user->Press('A', User::kControl);
        m_user->Type(name);
        m_user->Click(m_user->Control(question, "OK"));
        m_user->Click(m_user->Control(sheet, IDOK));
        const Picture before = Take();
        const CSetupHandler& setups = *GetApp()->GetSetups();
        Select(FormItem::kSetupCombo, setups.GetSetupName(setups.GetDefaultSetupId()));
        Select(FormItem::kSetupCombo, name);
        ExpectSame("chosen again", Take(), before);
    }

    void LookAtAnotherImageChangesNothing() {
        ShowAgain();
        const Picture before = Take();
        Show(MakeOtherCapture());
        ShowAgain();
        ExpectSame("shown again", Take(), before);
    }

    // The first start leaves a picture, and the second one looks at it again.
    void LeavePicture() {
        ShowAgain();
        // Each start begins with upright film.
        while (!IsBack() && GetImageDescription()->GetRotation() != 0)
            Turn();
        std::ofstream(HostInHome("last form")) << Take("last.tif").form;
        std::ofstream(HostInHome("last capture")) << m_capture.GetFullPath();
    }
    void RestartBringsBackTheSame() {
        m_capture = MakeFileSpec(ReadLine("last capture"));
        ShowAgain();
        Picture before;
        ReadFile("last.tif", before);
        Picture now = Take();
        before.form = ReadLine("last form");
        before.shown = now.shown;
        ExpectSame("after a restart", now, before);
    }

    void BatchWritesTheSame() {
        const Picture direct = Take();
        Picture batch = Look();
        std::string name = "batch" + std::to_string(++m_files) + ".tif";
        if (IsBack()) {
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

    // ---- What they are made of

    bool IsBack() const { return m_devices.starts_with("back"); }

    int Roll(int sides) { return static_cast<int>(m_random() % static_cast<unsigned>(sides)); }
    template <class Item, std::size_t count>
    const Item& Pick(const Item (&list)[count]) {
        return list[Roll(count)];
    }
    void Perform(const Deed& deed) {
        std::fprintf(stderr, "%d: %s\n", ++m_steps, deed.name);
        (this->*deed.act)();
        WaitForPicture(*m_user);
    }
    void Change();
    void KeepPromise(const Deed& promise);

    void Choose(const char* command) {
        m_user->Choose(command);
        WaitForPicture(*m_user);
    }
    void Select(UINT combo, const std::string& item) {
        std::fprintf(stderr, "   %s\n", item.c_str());
        m_user->Select(m_user->Control(Form(), combo), item);
        WaitForPicture(*m_user);
    }
    // A tool window, which its command would close again.
    CWnd& Open(const std::string& title) {
        for (CWnd* window : CWnd::GetTopLevelWindows())
            if (window->IsWindowVisible() && window->GetWindowText() == title.c_str()) return *window;
        m_user->Choose("Window > " + title);
        return m_user->WaitForWindow(title);
    }

    void Show(const CFileSpec& capture) {
        m_user->Do([&] { Form().ShowImage(capture); });
        WaitForPicture(*m_user);
    }
    // The device's picture. Film has to be scanned again, which ends the crop.
    void ShowAgain() { IsBack() ? Show(m_capture) : Press(*m_user, kCaptureButton); }
    CFileSpec MakeOtherCapture() {
        const CFileSpec file = MakeFileSpec(InHome("other.qvx"));
        if (!std::filesystem::exists(HostInHome("other.qvx"))) TestCapture().Write(file);
        return file;
    }
    std::string SaveInBrowser() {
        CThumbnailHandlerPC& folder = *Form().GetThumbnailHandler();
        for (std::int32_t image = 0; image < folder.GetImageCount(); ++image)
            folder.SetSelected(image, folder.GetImage(image)->GetFileSpec().IsEqual(m_capture));
        folder.UpdateControls();
        m_user->Click(m_user->Control(Open("Thumbnails"), "Save..."));
        CWnd& dialog = m_user->WaitForWindow("Batch save");
        const std::string name = std::filesystem::path(HostPath(m_capture.GetFullPath())).stem();
        std::filesystem::remove(HostInHome(name + ".tif"));
        m_user->ExpectFileDialog({InHome("any")});
        m_user->Click(m_user->Control(dialog, 1258));
        m_user->WaitUntilIdle();
        m_user->WaitUntil([] { return !Flow().GetTaskManager().HasOpenTasks(); });
        return name + ".tif";
    }

    // ---- Looking

    Picture Look() {
        const auto screen = m_user->TakeSnapshot(View());
        const CRect whole(CPoint(), View().GetImageRect().Size());
        const CRect crop = View().HasCrop() ? View().GetCropTracker()->GetRect() : whole;
        const CPoint scrolled = View().GetScrollPosition();
        Picture picture;
        picture.shown = ReadFields([&](Fraction place) {
            const COLORREF colour = screen({crop.left - scrolled.x + int(place.x * crop.Width()),
                                            crop.top - scrolled.y + int(place.y * crop.Height())});
            return Rgb{GetRValue(colour), GetGValue(colour), GetBValue(colour)};
        });
        for (const UINT item : {FormItem::kTypeCombo, FormItem::kModeCombo, FormItem::kWidth,
                                FormItem::kHeight, FormItem::kZoom, FormItem::kResolution})
            picture.form += Form().GetDlgItemText(item).String() + " | ";
        return picture;
    }

    std::string ReadLine(const std::string& name) const {
        std::string line;
        std::getline(std::ifstream(HostInHome(name)), line);
        return line;
    }
    void ReadFile(const std::string& name, Picture& picture) const {
        const ImagePixels file = Load(name);
        picture.saved = ReadFields(file);
        picture.size = {file.width, file.height};
    }

    // Saves the picture as well, which must not change it.
    Picture Take() { return Take("picture" + std::to_string(++m_files) + ".tif"); }
    Picture Take(const std::string& name) {
        const Picture before = Look();
        SaveAs(*m_user, name);
        Picture picture = Look();
        ExpectSame("after the save", picture, before);
        ReadFile(name, picture);
        ExpectAlike("file and preview", picture.saved, picture.shown, 12);
        return picture;
    }

    void ExpectSame(const std::string& when, const Picture& picture, const Picture& before) {
        ExpectAlike("preview " + when, picture.shown, before.shown, 4);
        EXPECT_EQ(picture.form, before.form) << "Broken: form " << when;
        if (picture.saved.empty() || before.saved.empty()) return;
        ExpectAlike("file " + when, picture.saved, before.saved, 3);
        EXPECT_NEAR(picture.size.cx, before.size.cx, 1) << "Broken: width " << when;
        EXPECT_NEAR(picture.size.cy, before.size.cy, 1) << "Broken: height " << when;
    }

    // A steep tone curve pulls fine details apart, and they may fill a few fields.
    void ExpectAlike(const std::string& what, const Fields& fields, const Fields& expected, int tolerance) {
        constexpr int detailedFields = 4;
        std::vector<std::pair<int, std::size_t>> differences;
        for (std::size_t field = 0; field < fields.size(); ++field) {
            int largest = 0;
            for (int colour = 0; colour < 3; ++colour)
                largest = std::max(largest, std::abs(fields[field][colour] - expected[field][colour]));
            differences.emplace_back(largest, field);
        }
        std::ranges::sort(differences, std::greater());
        const auto [difference, field] = differences[detailedFields];
        EXPECT_LE(difference, tolerance)
            << "Broken: " << what << " at column " << field % kFields << ", row " << field / kFields << ": "
            << testing::PrintToString(fields[field]) << " for " << testing::PrintToString(expected[field]);
        if (difference > tolerance) m_user->SavePicture("broken" + std::to_string(m_steps));
    }

    User* m_user = nullptr;
    std::mt19937 m_random;
    CFileSpec m_capture;
    int m_steps = 0;
    int m_files = 0;
};

const RandomPhotographer::Deed RandomPhotographer::kChanges[] = {
    {"draw a crop", &RandomPhotographer::DrawCrop},
    {"turn", &RandomPhotographer::Turn},
    {"mirror", &RandomPhotographer::Mirror},
    {"correct automatically", &RandomPhotographer::CorrectAutomatically},
    {"choose a setup", &RandomPhotographer::ChooseSetup},
    {"choose a mode", &RandomPhotographer::ChooseMode},
    {"choose a resolution", &RandomPhotographer::ChooseResolution},
    {"move a slider", &RandomPhotographer::MoveSlider},
    {"bend a curve", &RandomPhotographer::BendCurve},
    {"move the levels", &RandomPhotographer::MoveLevels},
    {"change the saturation", &RandomPhotographer::ChangeSaturation},
};

const RandomPhotographer::Deed RandomPhotographer::kPromises[] = {
    {"the saved file is what is shown", &RandomPhotographer::SavedFileIsWhatIsShown},
    {"undo and redo bring back the same", &RandomPhotographer::UndoAndRedoBringBackTheSame},
    {"a saved setup brings back the same", &RandomPhotographer::SavedSetupBringsBackTheSame},
    {"a look at another image changes nothing", &RandomPhotographer::LookAtAnotherImageChangesNothing},
    {"a batch writes the same", &RandomPhotographer::BatchWritesTheSame},
};

void RandomPhotographer::Change() {
    Perform(Pick(kChanges));
}

void RandomPhotographer::KeepPromise(const Deed& promise) {
    SCOPED_TRACE(std::to_string(m_steps + 1) + ": " + promise.name);
    Perform(promise);
}

void RandomPhotographer::TakePictures(User& user, int start) {
    std::fprintf(stderr, "start %d with %s\n", start, m_devices.c_str());
    m_user = &user;
    m_files = 100 * start;
    m_random.seed(2 * GetSeed() + start);
    if (IsBack()) PrepareBack(user, m_devices == "back1" && start == 0);
    if (start == 1)
        KeepPromise({"a restart brings back the same", &RandomPhotographer::RestartBringsBackTheSame});
    Press(user, kCaptureButton);
    ASSERT_TRUE(View().HasImage());
    m_capture = Flow().GetCurrentImageSpec();
    for (int round = 0; round < kRounds; ++round) {
        for (int changes = Roll(5); changes > 0; --changes)
            Change();
        KeepPromise(Pick(kPromises));
    }
    if (start == 0) KeepPromise({"leave a picture", &RandomPhotographer::LeavePicture});
}

TEST_F(RandomPhotographer, FindsEachPromiseKept) {
    m_devices = GetVariable("LUMIVISTA_SIMULATE", kDevices[GetSeed() % std::size(kDevices)]);
    m_beforeStart = [](User&) { m_clock = new HurriedClock; };
    for (const int start : {0, 1})
        Run([&](User& user) { TakePictures(user, start); });
}

}  // namespace
