// A seeded user who changes a picture at random, and looks whether the program keeps its promises about it:
// kPromises lists them. See `run` in this folder.
#include <tiffio.h>

#include <filesystem>
#include <fstream>
#include <random>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/preview/controls/form_controls.h"
#include "Win/Source/preview/tools/crop_tracker.h"
#include "Win/Source/preview/undo/undo_command.h"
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

ImagePixels ReadInks(TIFF* file) {
    ImagePixels picture;
    TIFFGetField(file, TIFFTAG_IMAGEWIDTH, &picture.width);
    TIFFGetField(file, TIFFTAG_IMAGELENGTH, &picture.height);
    std::uint32_t size = 0;
    const void* profile = nullptr;
    if (!TIFFGetField(file, TIFFTAG_ICCPROFILE, &size, &profile))
        throw std::runtime_error("The inks have no profile.");
    using Handle = std::unique_ptr<void, std::function<void(void*)>>;
    const Handle inks(cmsOpenProfileFromMem(profile, size), cmsCloseProfile);
    const Handle screen(cmsCreate_sRGBProfile(), cmsCloseProfile);
    const Handle transform(
        cmsCreateTransform(inks.get(), TYPE_CMYK_8, screen.get(), TYPE_RGB_8, INTENT_PERCEPTUAL, 0),
        cmsDeleteTransform);
    std::vector<std::uint8_t> line(TIFFScanlineSize(file));
    picture.samples.resize(std::size_t(3) * picture.width * picture.height);
    for (std::int32_t y = 0; y < picture.height; ++y) {
        TIFFReadScanline(file, line.data(), y);
        cmsDoTransform(transform.get(), line.data(), &picture.samples[std::size_t(3) * picture.width * y],
                       picture.width);
    }
    return picture;
}

ImagePixels ReadLineArt(const CString& path) {
    CRasterImage image;
    if (!image.Load(path)) throw std::runtime_error(image.GetLastError());
    ImagePixels picture = image.GetPixels();
    std::vector<std::uint8_t> samples;
    for (std::size_t at = 0; at < picture.samples.size(); at += picture.channels)
        samples.insert(samples.end(), 3, picture.samples[at]);
    picture.samples = std::move(samples);
    return picture;
}

struct Picture {
    Fields shown;
    Fields saved;
    CSize size;
    std::string form;
    // In centimetres.
    std::array<double, 2> printed{};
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
        const auto draw = [&] {
            m_user->Drag(View(), ToView({pick(0.05), pick(0.05)}), ToView({pick(0.6), pick(0.6)}));
        };
        draw();
        // Dragging a corner of the last crop can leave little more of it than its frame.
        constexpr int smallest = 24;
        const CSize size = View().GetCropTracker()->GetRect().Size();
        if (std::min(size.cx, size.cy) >= smallest) return;
        Choose("Edit > Deselect");
        draw();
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
        constexpr const char* modes[] = {"RGB",     "RGB 16 bit", "Grayscale", "Grayscale 16 bit",
                                         "Lineart", "CMYK"};
        Select(FormItem::kModeCombo, Pick(modes));
    }
    // Line art has none.
    void SwitchSoftProof() {
        if (m_user->CanChoose("Soft Proof")) Choose("Soft Proof");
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
    void Sharpen() {
        constexpr UINT amount = 1063;
        m_user->Enter(m_user->Control(Open("Texture"), amount), std::to_string(20 * Roll(12)));
    }
    void RepairDustOrFilterNoise() {
        constexpr UINT dust = 1724, noise = 1729;
        CWnd& window = Open("Texture");
        const bool isFilm = window.GetDlgItem(dust)->IsWindowEnabled();
        m_user->Enter(m_user->Control(window, isFilm ? dust : noise), std::to_string(Roll(50)));
        if (isFilm && !GetImageCorrection()->GetApplyDust()) PressSwitch("Texture", 2042);
    }
    void SwitchCorrections() {
        constexpr std::pair<const char*, UINT> panels[] = {{"Gradations", 2040},       {"Gradations", 2041},
                                                           {"Histogram", 2040},        {"Texture", 2040},
                                                           {"Color Correction", 2040}, {"Texture", 2042}};
        const auto [title, panel] = Pick(panels);
        PressSwitch(title, panel);
    }
    void PressSwitch(const char* title, UINT panel) {
        constexpr UINT button = 2031;
        CWnd& control = m_user->Control(m_user->Control(Open(title), panel), button);
        if (control.IsWindowEnabled()) m_user->Click(control);
    }

    // ---- Promises

    void SavedFileIsWhatIsShown() { Take(); }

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
        TakeNext();
        // Each start begins with upright pictures, and with the levels of a setup that isn't marked as
        // changed.
        while (GetImageDescription()->GetRotation() != 0)
            Turn();
        if (GetImageDescription()->GetMirror()) Mirror();
        while (!GetImageData()->CompareWithSnapshot()) {
            MoveSlider();
            WaitForPicture(*m_user);
        }
        std::ofstream(HostInHome("last form")) << Take("last.tif").form;
        std::ofstream(HostInHome("last capture")) << m_capture.GetFullPath();
    }
    void RestartBringsBackTheSame() {
        Picture before;
        ReadFile("last.tif", before);
        before.form = ReadLine("last form");
        const auto compare = [&](const char* when) {
            const Picture now = Take();
            before.shown = now.shown;
            before.printed = now.printed;
            ExpectSame(when, now, before);
        };
        Press(*m_user, kCaptureButton);
        compare("taken after a restart");
        if (!IsBack()) return;
        m_capture = MakeFileSpec(ReadLine("last capture"));
        ShowAgain();
        compare("shown after a restart");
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
    void TakeNext() {
        Press(*m_user, kCaptureButton);
        m_capture = Flow().GetCurrentImageSpec();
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
        m_user->ExpectFileDialog({InHome("")});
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
        const auto read = [](UINT item) { return Form().GetDlgItemText(item).String(); };
        for (const UINT item :
             {FormItem::kTypeCombo, FormItem::kModeCombo, FormItem::kZoom, FormItem::kResolution})
            picture.form += read(item) + " | ";
        picture.printed = {std::stod(read(FormItem::kWidth)), std::stod(read(FormItem::kHeight))};
        return picture;
    }

    std::string ReadLine(const std::string& name) const {
        std::string line;
        std::getline(std::ifstream(HostInHome(name)), line);
        return line;
    }
    ImagePixels LoadAnyKind(const std::string& name) const {
        TIFFSetWarningHandler(nullptr);
        const std::unique_ptr<TIFF, void (*)(TIFF*)> file(TIFFOpen(HostInHome(name).c_str(), "r"), TIFFClose);
        if (!file) throw std::runtime_error("Lost: " + name);
        std::uint16_t kind = 0, bits = 0;
        TIFFGetField(file.get(), TIFFTAG_PHOTOMETRIC, &kind);
        TIFFGetField(file.get(), TIFFTAG_BITSPERSAMPLE, &bits);
        if (kind == PHOTOMETRIC_SEPARATED) return ReadInks(file.get());
        return bits == 1 ? ReadLineArt(InHome(name)) : Load(name);
    }
    void ReadFile(const std::string& name, Picture& picture) const {
        const ImagePixels file = LoadAnyKind(name);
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
        ExpectAlike("file and preview", picture.saved, picture.shown, GetTolerance());
        return picture;
    }
    static int GetTolerance() {
        const OutputMode mode = GetImageCorrection()->GetMode();
        // Only a soft proof shows what the inks can't, and this one's deep colours are a little stronger.
        if (mode == kModeCMYK) return Form().IsSoftProofOn() ? 30 : 255;
        // A level near the threshold can fall on either side of it.
        return mode == kModeLineArt ? 90 : 16;
    }

    void ExpectSame(const std::string& when, const Picture& picture, const Picture& before) {
        // The crop can be drawn a pixel further.
        ExpectAlike("preview " + when, picture.shown, before.shown, 8);
        EXPECT_EQ(picture.form, before.form) << "Broken: form " << when;
        // The last digit can be rounded the other way.
        for (const int side : {0, 1})
            EXPECT_NEAR(picture.printed[side], before.printed[side], 0.011) << "Broken: print size " << when;
        if (picture.saved.empty() || before.saved.empty()) return;
        ExpectAlike("file " + when, picture.saved, before.saved, 3);
        EXPECT_NEAR(picture.size.cx, before.size.cx, 1) << "Broken: width " << when;
        EXPECT_NEAR(picture.size.cy, before.size.cy, 1) << "Broken: height " << when;
    }

    // A steep tone curve pulls fine details apart, and they may fill a few fields. It also lifts the noise of
    // the opaque holder, which is another one in each scan.
    void ExpectAlike(const std::string& what, const Fields& fields, const Fields& expected, int tolerance) {
        constexpr int detailedFields = 4, noise = 30;
        std::vector<std::pair<int, std::size_t>> differences;
        for (std::size_t field = 0; field < fields.size(); ++field) {
            int largest = 0;
            for (int colour = 0; colour < 3; ++colour)
                largest = std::max(largest, std::abs(std::max(fields[field][colour], noise) -
                                                     std::max(expected[field][colour], noise)));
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
    {"switch the soft proof", &RandomPhotographer::SwitchSoftProof},
    {"sharpen", &RandomPhotographer::Sharpen},
    {"repair dust or filter noise", &RandomPhotographer::RepairDustOrFilterNoise},
    {"switch corrections on or off", &RandomPhotographer::SwitchCorrections},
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
    // It would tell that a plain crop, such as one of the sky, has nothing to focus on.
    if (Form().GetDlgItem(FormItem::kAutoFocus)->IsWindowVisible() && GetImageDescription()->GetAutoFocus())
        Press(user, FormItem::kAutoFocus);
    if (start == 1)
        KeepPromise({"a restart brings back the same", &RandomPhotographer::RestartBringsBackTheSame});
    TakeNext();
    ASSERT_TRUE(View().HasImage());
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
    // Without what the first start leaves, the second one waits for it in vain.
    for (int start = 0; start < 2 && !HasFailure(); ++start)
        Run([&](User& user) { TakePictures(user, start); });
}

}  // namespace
