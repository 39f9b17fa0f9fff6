// A seeded user who orders files of the pictures in a scanner: at once, in batches, and as raw files. Every
// picture of the film is another one, so each file shows whether the right place was scanned, as it was
// ordered. Films, scanners and custom frames change in between, the scanner fails, the run is stopped, and
// the program ends: what is missing then must have been told, and the next run delivers it. See `run` in this
// folder.
#include <gtest/gtest-spi.h>

#include <deque>
#include <filesystem>
#include <set>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/windows/progress_pc.h"
#include "Win/Source/batch/batch_items.h"
#include "Win/Source/browser/scan/scan_qvx_items.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/framework/combo_boxes/separator_combo_box.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "engine/capture/browser/thumbnail_job_options.h"
#include "engine/capture/devices/device.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/imagemodel/preferences/preferences.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/window/controls/list_control.h"
#include "platform/window/dialogs/message_box.h"
#include "simulators/scanner/simulated_scanner.h"
#include "simulators/scene/drawing.h"
#include "tests/fuzz/random_user/lab_orders.h"
#include "tests/fuzz/random_user/numbered_scene.h"
#include "tests/support/full_disk.h"

namespace {

namespace fs = std::filesystem;

// The number of sessions. Each but the last ends with an exit inside Work, and the order book is
// carried over in a file. It also spreads the random seeds: seed 3 gives 6 for the first start and
// 7 for the second, so no two sessions share a sequence.
constexpr int kStarts = 2;
constexpr int kRounds = 12;
// The pictures repeat after this many, so in a feeder the places 1 and 8 show the same one.
// JudgeRawFiles therefore needs the order of the files, too, to tell which place was scanned.
constexpr int kScenes = 7;
// The other scanner and the other film begin with these.
constexpr int kOtherScannersScene = 3;
constexpr int kOtherFilmsScene = 4;
constexpr const char* kSerials[] = {"RT1", "RT2"};

// What is in a scanner, and how many pictures are found there, or places of a feeder.
struct LoadedFilm {
    // These defaults are a film by themselves: an entry {} in kMaterials means two medium format
    // slides.
    Holder holder = Holder::Medium60x60;
    Film kind = Film::Slide;
    int pictures = 2;
    // A negative, in a holder of slides.
    bool isBlackAndWhite = false;

    // The flag goes before the kind, because the simulation is still loaded with a slide then. The
    // result is also the index into kStandardSetups and kFilmItems, so both must keep the order of
    // the film types.
    FilmType GetType() const {
        return isBlackAndWhite          ? kFilmBlackWhiteNegative
               : kind == Film::Negative ? kFilmColorNegative
                                        : kFilmPositive;
    }
};
// Where there is no other film, ExchangeFilm does nothing, and the film number of a scanner stays
// as it is. Nothing may ask GetFilm for film 1 of such a material.
struct Material {
    const char* name;
    ScannerProfile profile;
    LoadedFilm film;
    // Of the next customer, whose film is put in between.
    std::optional<LoadedFilm> otherFilm{};
};
// The seed picks the entry by its remainder, and the quotient says whether there are two scanners.
// With these seven, seed 2 is the strip with one scanner, and seed 9 is the strip with two. A new
// entry shifts what the known seeds do.
const Material kMaterials[] = {
    {"medium format", ScannerProfile::T50, {}, LoadedFilm{Holder::Strip24x36x4, Film::Negative, 4}},
    {"small pictures", ScannerProfile::T50, {Holder::Small24x36, Film::Negative, 2}, LoadedFilm{}},
    {"strip",
     ScannerProfile::T50,
     {Holder::Strip24x36x4, Film::Negative, 4},
     LoadedFilm{Holder::Small24x36, Film::Slide, 2}},
    {"feeder", ScannerProfile::T50, {Holder::SlideFeeder, Film::Slide, 10}},
    {"long feeder", ScannerProfile::T50, {Holder::BatchFeeder, Film::Slide, 50}},
    {"medium format in a Birch III", ScannerProfile::BirchIII, {}},
    {"black and white",
     ScannerProfile::T50,
     {.isBlackAndWhite = true},
     LoadedFilm{Holder::Small24x36, Film::Negative, 2}},
};

// By the type of film.
constexpr const char* kStandardSetups[] = {"Standard Positive", "Standard Color Negative",
                                           "Standard B&W Negative"};
constexpr const char* kFilmItems[] = {"Positive", "Color Negative", "B/W Negative"};

// Agrees with all that the program says, and notes it.
class Listener {
public:
    // Finds the part anywhere in any of the noted texts, so a test needs to know only the telling
    // words of a message.
    bool Heard(const char* part) const {
        return std::ranges::any_of(m_texts,
                                   [part](const std::string& text) { return text.find(part) != text.npos; });
    }
    bool HasHeardAny() const { return !m_texts.empty(); }
    void Note(const std::string& text) {
        std::fprintf(stderr, "   told: %s\n", text.c_str());
        m_texts.push_back(text);
    }

private:
    std::vector<std::string> m_texts;
    // The lambda holds this listener's address, so a listener is handed on by reference. It stands
    // behind m_texts and is thus destroyed before the list that it writes to.
    const MessageBoxAnswers m_answers{[this](const MessageBoxRequest& request) {
        // It is.
        if (request.text.Find("Is their film in the scanner?") < 0) Note(request.text.String());
        // The type also carries flags for the icon and the default button, so only the bits of the
        // buttons are compared. A question for yes or no gets yes, anything else OK.
        const UINT buttons = request.type & MB_TYPEMASK;
        return buttons == MB_YESNO || buttons == MB_YESNOCANCEL ? IDYES : IDOK;
    }};
};

// The fixture keeps two accounts: m_book says what was ordered and which film is in which scanner,
// and the m_shown members say where the visible picture came from. Deeds change the program and
// the simulated scanner by the user's hands and bring both accounts up to date. The checks
// afterwards compare files and windows with them, so a deed that forgets an account makes later
// checks fail.
class RandomLab : public PictureUser {
protected:
    const bool m_hasTwoScanners = GetSeed() / std::size(kMaterials) % 2 != 0;
    void Work(User& user, int start);

    const Material& m_material = kMaterials[GetSeed() % std::size(kMaterials)];
    std::vector<CSimulatedScanner*> m_scanners;
    // What the program must remember over its end. It is written to a file before a session exits
    // and read again before the next one, as the members of the ended session don't count.
    OrderBook m_book;

    CFilmHolder::Scenes MakeScenes(int scanner, int film) const;
    // Film 1 is taken from the optional without a look, so it may be asked for only when the
    // material has another film.
    const LoadedFilm& GetFilm(int film) const { return film == 0 ? m_material.film : *m_material.otherFilm; }

private:
    struct Deed {
        const char* name;
        void (RandomLab::*act)();
    };
    static const Deed kDeeds[];

    struct RawFile {
        std::string name;
        int scene = 0;
        // By hand, so that it may have any colours.
        bool isChanged = false;
    };
    struct SeenFile {
        // Points into m_rawFiles. That is a deque, in which adding at the end leaves the addresses
        // of the others valid.
        RawFile* file;
        Fields shown;
        int tolerance;
        std::pair<int, bool> orientation;
    };
    // What goes wrong in a run. `stops` is the user's own Stop.
    struct Accident {
        // An unplugged scanner is also a fault: PickAccident sets both flags for it. That is why
        // Happens needn't ask for isUnplugged, and why IsShort must exclude it.
        bool isFault = false, isUnplugged = false, isDiskFull = false, stops = false;
        bool Happens() const { return isFault || isDiskFull || stops; }
        // It may cost one picture, but not the others.
        bool IsShort() const { return isFault && !isUnplugged; }
    };

    // Two that take turns on one cable are one device for the simulation.
    CSimulatedScanner& Scanner() { return *m_scanners[m_hasTwoScanners ? m_book.scanner : 0]; }
    const LoadedFilm& GetLoadedFilm() const { return GetFilm(m_book.films[m_book.scanner]); }
    // Both must agree, because film numbers count for each scanner: film 0 of one isn't film 0 of
    // the other. It turns false when a film or scanner is exchanged without a preview.
    bool IsShownFilmLoaded() const {
        return m_shownFilm == m_book.films[m_book.scanner] && m_shownScanner == m_book.scanner;
    }
    // Belongs after whatever brings a picture of the loaded film to the window. Without it, Save
    // would wait for a refusal that doesn't come.
    void NoteShownFilm() {
        m_shownScanner = m_book.scanner;
        m_shownFilm = m_book.films[m_book.scanner];
    }
    // Told by the number of places: the feeders here have 10 and 50, the other holders 2 or 4.
    bool HasFeeder() const { return m_material.film.pictures >= 10; }
    // Some have no slide.
    bool IsEmpty(int place) const {
        // Computed from the seed and the place instead of rolled, so the scenes in the scanner and
        // the expectations agree, in the next session as well. About a quarter of the places are
        // empty.
        return HasFeeder() && Hash(GetSeed(), static_cast<std::uint32_t>(place)) % 4 == 0;
    }
    // After an accident there may be the beginning of one.
    bool ShowsFilm() const {
        return View().HasImage() && !IsTiffSourceActive() && Form().GetLastCaptureError() == 0;
    }

    // ---- Deeds

    void Preview();
    void PreviewNext();
    void ExchangeFilm();
    void ChooseFrame();
    void MakeFrame();
    void ChangeFrame();
    void LookAtRawFile();
    void SaveFromThumbnails();
    void ModifyFromThumbnails();
    void OpenThumbnails() {
        if (!GetApp()->GetBrowserWindow()->IsWindowVisible()) Choose("Window > Thumbnails");
    }
    void Save();
    void TypeSize();
    void Add();
    void Update();
    void Show();
    void UsePreset();
    void ScanBatch() { ScanBatch(false); }
    void ScanBatchWithAccident() { ScanBatch(true); }
    void ChooseOtherScanner();
    void ExchangeScanner();
    void ScanRawFiles() { ScanRawFiles(false); }
    void ScanRawFilesWithAccident() { ScanRawFiles(true); }

    // ---- What they are made of

    CWnd& OpenBatch() { return Open("Batch Scan"); }
    CWnd& OpenFrames();

    // Only with this one the picture has the colours of the scene.
    void ChooseStandardSetup() {
        // A picture that is shown takes it, too.
        for (RawFile& file : m_rawFiles)
            file.isChanged |=
                IsTiffSourceActive() && file.name.ends_with(Flow().GetCurrentImageSpec().GetName());
        Select(FormItem::kSetupCombo, kStandardSetups[GetLoadedFilm().GetType()]);
    }
    // Waits for the picture after the click, so that whoever looks next sees the result and not
    // the state before it.
    void Push(CWnd& window, UINT button) {
        m_user->Click(m_user->Control(window, button));
        WaitForPicture(*m_user);
    }
    // The preview of a feeder's place shows the mount around it.
    CRect FindSlide();

    Accident PickAccident();
    void Mend(const Accident& accident);
    // Presses the button that begins a run, and returns after its end.
    void Run(CWnd& window, UINT button, const Accident& accident, Listener& listener);

    Order MakeOrder(const std::string& name);
    // The rows of the table and the orders of the book have the same indices: Add appends to both,
    // and ScanBatch removes from both. There must be at least one order. The reference holds until
    // orders are added or removed.
    Order& PickOrder() {
        const int row = Roll(static_cast<int>(m_book.orders.size()));
        std::fprintf(stderr, "   %s\n", m_book.orders[row].name.c_str());
        ClickRow(OpenBatch(), row);
        return m_book.orders[row];
    }
    // The lists of the batch window and of the custom frames have the same number. The cast to a
    // reference throws if the control is something else.
    CListCtrl& Table(CWnd& window) { return dynamic_cast<CListCtrl&>(m_user->Control(window, 1001)); }
    // The row is scrolled into view first, as a click can reach only what is visible. The
    // assertion leaves just this method, and the caller goes on, with a failure noted.
    void ClickRow(CWnd& window, int row) {
        CListCtrl& table = Table(window);
        table.EnsureVisible(row);
        CRect place;
        ASSERT_TRUE(table.GetItemRect(row, &place));
        m_user->Click(table, {place.left + 60, place.CenterPoint().y});
    }
    void ClickFrame(const std::string& name) {
        const CListCtrl& table = Table(OpenFrames());
        int row = 0;
        while (row < table.GetItemCount() && table.GetItemText(row, 0) != name.c_str())
            ++row;
        ClickRow(OpenFrames(), row);
    }

    bool IsOfLoadedFilm(const Order& order) const {
        return order.scanner == m_book.scanner && order.film == m_book.films[m_book.scanner];
    }
    // An order of a preset isn't bound to a scanner or film, only to the holder. One that was made
    // on film 0 of RT1 is thus also scanned from film 0 of RT2, which lies in the same holder, but
    // not from the other film, whose holder differs in each material.
    bool IsMine(const Order& order) const {
        return IsOfLoadedFilm(order) ||
               (order.isOfPreset && GetFilm(order.film).holder == GetLoadedFilm().holder);
    }
    void ChoosePlace();
    std::vector<SeenFile> LookAtSome();
    CWnd& OpenFromThumbnails(const std::vector<SeenFile>& files, const char* button, const char* title);
    void WaitForTasks();
    static std::pair<int, bool> GetOrientation(const CImageDescription& from) {
        return {from.GetRotation(), from.GetMirror()};
    }
    // All but the levels, which are the picture's.
    static auto GetValues(const CImageCorrection& from) {
        return std::tuple(int(from.GetContrast()), int(from.GetBrightness()), from.GetGamma(),
                          from.GetSaturation(), from.GetMode(), from.GetApplyDust());
    }
    void ScanBatch(bool isDisturbed);
    void ScanRawFiles(bool isDisturbed);
    // True when the order needs no further run.
    bool Judge(const Order& order, const std::string& state);
    void ExpectDelivered(const Order& order);

    // A run into raw files: the places in a feeder that have slides, or the numbers of the pictures.
    struct RawRun {
        std::vector<int> places;
        // An empty one gives no file, or a white one where a picture is looked for.
        bool isFullSize = false;
        // How many files without a picture are to be expected. JudgeRawFiles passes over no more
        // than these.
        int whiteFiles = 0;
        // Two empty ones end it, and the rest is told.
        bool endsEarly = false;
        // How the files shall lie, when the preview says it.
        std::optional<std::pair<int, bool>> orientation;
        bool detectsFilm = false;
        bool hasCurrentSetup = false;
        std::unique_ptr<CImageSetting> setup{};
    };
    void ChoosePlaces(CWnd& window, int pictures, RawRun& run);
    void ChooseSetupOfRun(CWnd& window, RawRun& run);
    void JudgeRawFiles(const std::vector<std::string>& files, const RawRun& run, const Accident& accident,
                       const Listener& listener);
    void JudgeSettings(const std::string& file, const RawRun& run);

    // The pictures count from 0, and the places of a feeder from 1.
    static int GetScene(int place, int scanner, int film) {
        // Shifts the sequence for each scanner and film, so that a mix-up shows. Place 2 has scene
        // 2 in the first scanner, (2 + 3) % 7 = 5 in the second, and (2 + 4) % 7 = 6 on the other
        // film of the first.
        return (place + scanner * kOtherScannersScene + film * kOtherFilmsScene) % kScenes;
    }
    int GetScene(int place) const { return GetScene(place, m_book.scanner, m_book.films[m_book.scanner]); }
    // Judges two things apart: the number of the most similar scene says whether the place is
    // right, and the likeness says whether the colours are. The latter holds only with a standard
    // setup, so pictures changed by hand mustn't come here.
    void ExpectScene(const std::string& what, const Fields& fields, int expected) {
        const auto [found, best] = FindScene(fields, kScenes, GetLoadedFilm().isBlackAndWhite);
        m_user->SavePicture("lab" + std::to_string(m_steps));
        EXPECT_EQ(found, expected) << "Broken: " << what << " shows another picture";
        EXPECT_GT(best, 0.85) << "Broken: " << what << " has other colours";
        std::fprintf(stderr, "   %s: %d (%.2f)\n", what.c_str(), found, best);
    }

    // Others point into it.
    std::deque<RawFile> m_rawFiles;
    // Stays 0 without a feeder, as ChoosePlace returns at once. All orders then have the same
    // place, and Update may replace any of them.
    int m_place = 0;
    bool m_isLastStart = false;
    // These two follow the picture in the window, whereas the book follows what is loaded. They
    // differ while an old preview is still shown.
    int m_shownFilm = 0;
    int m_shownScanner = 0;
    // Of one picture's scan.
    std::size_t m_commands = 150;
};

const RandomLab::Deed RandomLab::kDeeds[] = {
    {"preview", &RandomLab::Preview},
    {"preview the next slide", &RandomLab::PreviewNext},
    {"choose a frame", &RandomLab::ChooseFrame},
    {"make a custom frame", &RandomLab::MakeFrame},
    {"change a custom frame", &RandomLab::ChangeFrame},
    {"look at a raw file", &RandomLab::LookAtRawFile},
    {"modify from the thumbnails", &RandomLab::ModifyFromThumbnails},
    {"save from the thumbnails", &RandomLab::SaveFromThumbnails},
    {"open the thumbnails", &RandomLab::OpenThumbnails},
    {"save", &RandomLab::Save},
    {"type a size", &RandomLab::TypeSize},
    {"add to the batch", &RandomLab::Add},
    {"add to the batch", &RandomLab::Add},
    {"add to the batch", &RandomLab::Add},
    {"update a frame of the batch", &RandomLab::Update},
    {"show a frame of the batch", &RandomLab::Show},
    {"make a preset of the batch", &RandomLab::UsePreset},
    {"scan the batch", &RandomLab::ScanBatch},
    {"scan the batch with an accident", &RandomLab::ScanBatchWithAccident},
    {"choose the other scanner", &RandomLab::ChooseOtherScanner},
    {"choose the other scanner", &RandomLab::ChooseOtherScanner},
    {"put another scanner on the cable", &RandomLab::ExchangeScanner},
    {"put in the other film", &RandomLab::ExchangeFilm},
    {"put in the other film", &RandomLab::ExchangeFilm},
    {"scan into raw files", &RandomLab::ScanRawFiles},
    {"scan into raw files with an accident", &RandomLab::ScanRawFilesWithAccident},
};

// ---- Films and frames

CFilmHolder::Scenes RandomLab::MakeScenes(int scanner, int film) const {
    const bool isGray = GetFilm(film).isBlackAndWhite;
    CFilmHolder::Scenes scenes;
    // The places of a feeder count from 1, so it gets one scene more than it has places: 11 for
    // 10. Index and place are then the same number.
    for (int place = 0; place < (HasFeeder() ? m_material.film.pictures + 1 : kScenes); ++place) {
        std::shared_ptr<const CScene> scene =
            std::make_shared<NumberedScene>(GetScene(place, scanner, film), isGray);
        if (isGray) scene = std::make_shared<BlackWhiteNegative>(scene);
        // Comes last, as it replaces whatever was made for this place, negative or not.
        if (IsEmpty(place)) scene = std::make_shared<EmptyMount>();
        scenes.push_back(scene);
    }
    return scenes;
}

// Rolls until the place has a slide, so at least one place of the feeder must have one. The number
// goes into the batch window, which the preview then follows.
void RandomLab::ChoosePlace() {
    if (!HasFeeder()) return;
    do
        m_place = 1 + Roll(m_material.film.pictures);
    while (IsEmpty(m_place));
    std::fprintf(stderr, "   place %d\n", m_place);
    // It is disabled until the program talks to the scanner again.
    CWnd& field = m_user->Control(OpenBatch(), BatchItem::kPosition);
    if (!field.IsWindowEnabled()) Press(*m_user, kCaptureButton);
    m_user->Enter(field, std::to_string(m_place));
}

// What was corrected by hand stays, as for a film that was taken under one light. A crop doesn't.
void RandomLab::PreviewNext() {
    // Without a picture of the loaded film there is nothing that the next preview could be
    // compared with.
    if (!ShowsFilm() || !IsShownFilmLoaded()) return;
    // The crop is taken away before the first look, so that both looks are at a whole frame.
    if (View().HasCrop()) Choose("Edit > Deselect");
    const Picture before = Look();
    const auto settings = GetValues(*GetImageCorrection());
    ChoosePlace();
    Press(*m_user, kCaptureButton);
    Picture after = Look();
    // In a feeder the next slide is another picture, so its fields are left out of the comparison
    // by copying them, and only the rest must be the same. In other holders the same film is
    // scanned again, and the picture must agree, too.
    if (HasFeeder()) after.shown = before.shown;
    ExpectSame("of the next preview", after, before);
    EXPECT_EQ(GetValues(*GetImageCorrection()), settings) << "Broken: settings of the next preview";
}

// The setup is chosen before the scan, since scenes are recognised by their standard colours. If
// no picture appears, the assertion returns before the film is noted as shown.
void RandomLab::Preview() {
    ChooseStandardSetup();
    ChoosePlace();
    Press(*m_user, kCaptureButton);
    ASSERT_TRUE(ShowsFilm());
    NoteShownFilm();
    if (HasFeeder()) ExpectScene("preview", Look(FindSlide()), GetScene(m_place));
}

// Goes inwards from the left edge at half the height, and from the top at half the width, until it
// is no longer dark. The mount is taken to be equally wide on opposite sides: with an image of 400
// pixels and a dark tenth, the slide goes from about 40 to 360. It stops at 0.4, so a black
// picture still gives a rectangle.
CRect RandomLab::FindSlide() {
    const auto screen = m_user->TakeSnapshot(View());
    const CPoint scrolled = View().GetScrollPosition();
    const CSize size = View().GetImageRect().Size();
    const auto isDark = [&](double x, double y) {
        // The arguments are parts of the image's size. The snapshot has only the visible part of
        // the image, so the scroll position is subtracted. The colour counts as dark when its
        // three channels add up to less than 60.
        const COLORREF colour = screen({int(x * size.cx) - scrolled.x, int(y * size.cy) - scrolled.y});
        return GetRValue(colour) + GetGValue(colour) + GetBValue(colour) < 60;
    };
    double left = 0, top = 0;
    while (left < 0.4 && isDark(left, 0.5))
        left += 0.005;
    while (top < 0.4 && isDark(0.5, top))
        top += 0.005;
    return {int(left * size.cx), int(top * size.cy), int((1 - left) * size.cx), int((1 - top) * size.cy)};
}

void RandomLab::ExchangeFilm() {
    if (!m_material.otherFilm) return;
    // A reference into the book, so the flip between 0 and 1 is noted there for this scanner, and
    // GetLoadedFilm gives the new film from here on.
    int& film = m_book.films[m_book.scanner];
    film = 1 - film;
    std::fprintf(stderr, "   film %d\n", film);
    // Scenes and holder change within one Do, so the program doesn't meet the new pictures in the
    // old holder.
    m_user->Do([&] {
        Scanner().SetScenes(MakeScenes(m_book.scanner, film));
        Scanner().Load(GetFilm(film).holder, GetFilm(film).kind);
    });
    // In one case of three the old picture stays in the window. Then Save must be refused, and Add
    // previews first.
    if (Roll(3)) Preview();
}

void RandomLab::ChooseFrame() {
    // Others than its own cut the slides of a feeder.
    if (HasFeeder()) return;
    const auto& combo =
        dynamic_cast<const CSeparatorComboBox&>(m_user->Control(Form(), FormItem::kTypeCombo));
    const CFrameManager& frames = GetFrameManager();
    std::vector<std::string> names;
    // The list also has entries that are no frames, such as "Customize...", and frames for
    // reflective material. Both are left out.
    for (int item = 0; item < combo.GetCount(); ++item) {
        const std::string name = combo.GetLBText(item).String();
        const FrameId frame = frames.FindFrameByName(name);
        if (frame != kNoFrame && !frames.IsReflective(frame)) names.push_back(name);
    }
    // Custom frames are preferred in half of the cases, as they would be rare among all the
    // others, and ChangeFrame needs orders that use them.
    if (!m_book.frames.empty() && Roll(2)) names = m_book.frames;
    Select(FormItem::kTypeCombo, names.at(Roll(static_cast<int>(names.size()))));
    if (Roll(3)) Preview();
}

// Gives the window that is already open, or opens it through the last way a user has, the list of
// frames. So it can be called for every single click, and there is no second window.
CWnd& RandomLab::OpenFrames() {
    for (CWnd* window : CWnd::GetTopLevelWindows())
        if (window->IsWindowVisible() && window->GetWindowText() == "Custom Frames") return *window;
    m_user->Select(m_user->Control(Form(), FormItem::kTypeCombo), "Customize...");
    return m_user->WaitForWindow("Custom Frames");
}

// The values without a number count on from the one before: kApply is 1005 and kNew 1006.
enum FrameItem : UINT { kOffset = 1002, kLength = 1004, kApply, kNew, kDelete = 1009 };

void RandomLab::MakeFrame() {
    if (HasFeeder() || m_material.profile == ScannerProfile::BirchIII) return;
    // One counter serves frames, orders, presets and folders, and Work starts it at 1000 in the
    // second session. No name comes twice, not even after a frame was deleted.
    const std::string name = "Frame " + std::to_string(++m_files);
    m_user->Click(m_user->Control(OpenFrames(), kNew));
    CWnd& question = m_user->WaitForWindow("New custom");
    // Selects the name that stands in the field, so that typing replaces it instead of adding to
    // it.
    m_user->Press('A', User::kControl);
    m_user->Type(name);
    m_user->Click(m_user->Control(question, IDOK));
    m_user->WaitUntilIdle();
    m_book.frames.push_back(name);
    ClickFrame(name);
    m_user->Enter(m_user->Control(OpenFrames(), kOffset), "0." + std::to_string(Roll(9)));
    m_user->Enter(m_user->Control(OpenFrames(), kLength), std::to_string(3 + Roll(3)));
    Push(OpenFrames(), kApply);
    Select(FormItem::kTypeCombo, name);
    Preview();
}

void RandomLab::ChangeFrame() {
    if (m_book.frames.empty()) return;
    const int index = Roll(static_cast<int>(m_book.frames.size()));
    const std::string name = m_book.frames[index];
    ClickFrame(name);
    const bool isDeleted = Roll(3) == 0;
    std::fprintf(stderr, "   %s %s\n", isDeleted ? "delete" : "move", name.c_str());
    if (isDeleted) {
        m_user->ExpectBox("Delete the frame", IDYES);
        Push(OpenFrames(), kDelete);
        m_book.frames.erase(m_book.frames.begin() + index);
    } else {
        CWnd& field = m_user->Control(OpenFrames(), kOffset);
        // Moves the frame by one. std::to_string writes six decimals, of which four characters are
        // kept: 0.7 becomes 1.700000 and is typed as 1.70.
        m_user->Enter(field, std::to_string(1 + std::stod(field.GetWindowText().String())).substr(0, 4));
        Push(OpenFrames(), kApply);
    }
    // Orders know their frame by its name. The mark decides what Judge expects later: a deleted
    // frame gives no file, and a moved one gives none for an order with a crop. Orders on the
    // usual frames have an empty name and aren't touched.
    for (Order& order : m_book.orders)
        if (order.frame == name) order.frameState = isDeleted ? FrameState::Deleted : FrameState::Moved;
}

// Acts only if there are two scanners, and ExchangeScanner only if there is one. Work calls them
// in a row at the end, and just one of them does something.
void RandomLab::ChooseOtherScanner() {
    if (!m_hasTwoScanners) return;
    m_book.scanner = 1 - m_book.scanner;
    std::fprintf(stderr, "   %s\n", kSerials[m_book.scanner]);
    ChooseDevice(*m_user, kSerials[m_book.scanner], kDeviceName);
    EXPECT_FALSE(ShowsFilm()) << "Broken: the other scanner's film is shown";
    if (Roll(3)) Preview();
}

// The system tells of no exchange on a SCSI cable.
void RandomLab::ExchangeScanner() {
    if (m_hasTwoScanners) return;
    m_book.scanner = 1 - m_book.scanner;
    const int film = m_book.films[m_book.scanner];
    std::fprintf(stderr, "   %s\n", kSerials[m_book.scanner]);
    // The same simulated device gets the other serial number, scenes and holder, and nothing is
    // announced. The program must find out by itself at its next command.
    m_user->Do([&] {
        Scanner().BecomeAnother(kSerials[m_book.scanner]);
        Scanner().SetScenes(MakeScenes(m_book.scanner, film));
        Scanner().Load(GetFilm(film).holder, GetFilm(film).kind);
    });
    // In the other half of the cases Save comes first. The shown scanner isn't the one of the book
    // now, so Save expects the demand for a preview and no file.
    if (!ShowsFilm() || Roll(2)) return Preview();
    // Before anything else has looked who is there.
    Save();
}

// ---- Accidents

RandomLab::Accident RandomLab::PickAccident() {
    constexpr Fault::Kind kinds[] = {Fault::Kind::Unplug, Fault::Kind::Busy, Fault::Kind::ShortAnswer,
                                     Fault::Kind::SenseError, Fault::Kind::Hang};
    // Two numbers more than there are faults: 0 to 4 are the faults, beginning with the unplugged
    // cable, 5 is the full disk, and 6 is the user's Stop.
    const int kind = Roll(std::size(kinds) + 2);
    Accident accident{.isFault = kind<std::ssize(kinds), .isUnplugged = kind == 0,
                                      .isDiskFull = kind == std::ssize(kinds), .stops = kind>
                          std::ssize(kinds)};
    // Up to twice the commands of one picture, at first 0 to 299. So it may strike in the first
    // picture, in a later one, or not at all when the run is over before.
    const auto after = static_cast<std::size_t>(Roll(static_cast<int>(2 * m_commands)));
    std::fprintf(stderr, "   accident %d after %zu commands\n", kind, after);
    if (accident.isFault) Scanner().Inject({.kind = kinds[kind], .after = after});
    return accident;
}

void RandomLab::Mend(const Accident& accident) {
    if (!accident.isFault) return;
    std::fprintf(stderr, "   %s\n", Scanner().HasFaultStruck() ? "it has struck" : "nothing came of it");
    // Must be asked before the faults are cleared, because afterwards the scanner answers again,
    // and nobody would announce its return.
    const bool wasAway = !Scanner().GetIdentity();
    Scanner().ClearFaults();
    // Nobody is quicker.
    m_clock->Advance(1000);
    if (wasAway) AnnounceDeviceChange(*m_user);
    // The program may have dropped the scanner or taken another one meanwhile. The book's scanner
    // is chosen again, so that the next deed finds what it expects.
    const CDevice* chosen = Form().GetCurrentDevice();
    if (!chosen || chosen->GetName() != std::string(kSerials[m_book.scanner]))
        ChooseDevice(*m_user, kSerials[m_book.scanner], kDeviceName);
}

void RandomLab::Run(CWnd& window, UINT button, const Accident& accident, Listener& listener) {
    std::optional<FullDisk> disk;
    // Lives until this method returns, so the disk is full during the whole run and the report,
    // and has room again when the files are judged.
    if (accident.isDiskFull) disk.emplace(100'000);
    const auto findReport = [] {
        const auto isReport = [](const CWnd* candidate) {
            return candidate->IsWindowVisible() &&
                   candidate->GetWindowText() == "Frames That Were Not Scanned";
        };
        const std::vector<CWnd*> windows = CWnd::GetTopLevelWindows();
        const auto found = std::ranges::find_if(windows, isReport);
        return found == windows.end() ? nullptr : *found;
    };
    // The report waits for its OK, so the run counts as ended when it is open, even while the
    // program is still busy.
    const auto hasEnded = [&] { return findReport() || !CBusyLock::IsBusy(); };
    m_user->Click(m_user->Control(window, button));
    if (accident.stops) {
        // Waits for the scan to begin, so that Stop comes in the middle of it. A run that has
        // ended before isn't waited for any longer, and its progress window is gone, so nothing is
        // pressed.
        m_user->WaitUntil([&] { return hasEnded() || Scanner().IsScanning(); });
        const auto& progress = dynamic_cast<CProgressPC&>(*GetImageData()->GetProgress());
        if (progress.IsWindowVisible())
            m_user->Do([&] { const_cast<CProgressPC&>(progress).PostMessage(WM_COMMAND, IDCANCEL); });
    }
    m_user->WaitUntil(hasEnded);
    // The text is noted before the window is closed. What the report names thus counts as told,
    // like the message boxes.
    if (CWnd* report = findReport()) {
        listener.Note(report->GetDlgItemText(1000).String());
        m_user->Click(m_user->Control(*report, IDOK));
    }
    WaitForPicture(*m_user);
}

// ---- Single files

void RandomLab::Save() {
    if (!ShowsFilm()) return;
    // The picture is of a film that is no longer there. The program must refuse and write nothing,
    // and only after a new preview is a file taken.
    if (!IsShownFilmLoaded()) {
        m_user->ExpectBox("Press Preview first");
        SaveAs(*m_user, "other_film.tif");
        EXPECT_FALSE(fs::exists(HostInHome("other_film.tif"))) << "Broken: a file of another film";
        Preview();
    }
    Take();
}

void RandomLab::TypeSize() {
    const UINT field = Roll(2) ? FormItem::kWidth : FormItem::kHeight;
    const double before = std::stod(Form().GetDlgItemText(field).String());
    // From 0.6 to 1.39 times the present size, cut to four characters: 6 becomes 3.600000 at the
    // least and is typed as 3.60.
    const std::string size = std::to_string(before * (0.6 + 0.01 * Roll(80))).substr(0, 4);
    std::fprintf(stderr, "   %s\n", size.c_str());
    m_user->Enter(m_user->Control(Form(), field), size);
    WaitForPicture(*m_user);
    EXPECT_NEAR(std::stod(Form().GetDlgItemText(field).String()), std::stod(size), 0.03)
        << "Broken: the typed size";
}

void RandomLab::LookAtRawFile() {
    if (m_rawFiles.empty()) return;
    const RawFile& file = m_rawFiles[Roll(static_cast<int>(m_rawFiles.size()))];
    std::fprintf(stderr, "   %s\n", file.name.c_str());
    m_user->Do([&] { Form().ShowImage(MakeFileSpec(InHome(file.name))); });
    WaitForPicture(*m_user);
    // After a change by hand the colours say nothing about the scene any more, so such a file is
    // only opened.
    if (!file.isChanged) ExpectScene(file.name, Look().shown, file.scene);
    if (Roll(2)) Take();
}

// Some of a run, of which a few are changed.
std::vector<RandomLab::SeenFile> RandomLab::LookAtSome() {
    std::vector<SeenFile> seen;
    // This one is taken in any case. When there are no files, the index isn't used, as the loop
    // below has nothing to do, and the callers return at the empty result.
    const int first = m_rawFiles.empty() ? 0 : Roll(static_cast<int>(m_rawFiles.size()));
    for (RawFile& file : m_rawFiles) {
        const std::string folder = file.name.substr(0, file.name.rfind('/') + 1);
        const bool isFirst = &file == &m_rawFiles[first];
        // The thumbnails show one folder at a time, so only files from the folder of the first are
        // taken, and each of the others in half of the cases.
        if (!m_rawFiles[first].name.starts_with(folder) || (!isFirst && Roll(2))) continue;
        m_user->Do([&] { Form().ShowImage(MakeFileSpec(InHome(file.name))); });
        WaitForPicture(*m_user);
        if (Roll(3) == 0) {
            Change();
            file.isChanged = true;
        }
        // Looks after the change, so that the expectation is what the user saw last. The tolerance
        // and the orientation belong to this very look.
        seen.push_back({&file, Look().shown, GetTolerance(), GetOrientation(*GetImageDescription())});
    }
    return seen;
}

CWnd& RandomLab::OpenFromThumbnails(const std::vector<SeenFile>& files, const char* button,
                                    const char* title) {
    CThumbnailHandlerPC& browser = *Form().GetThumbnailHandler();
    OpenThumbnails();
    const auto getSpec = [this](const SeenFile& file) { return MakeFileSpec(InHome(file.file->name)); };
    const std::string& first = files.front().file->name;
    m_user->Do([&] { browser.ShowFolder(MakeFileSpec(InHome(first.substr(0, first.rfind('/') + 1)))); });
    const auto isListed = [&](const SeenFile& file) { return browser.FindImage(getSpec(file)); };
    // The folder is listed bit by bit. All wanted files must be there before the loop below
    // selects them, as it passes the list only once.
    m_user->WaitUntil([&] { return std::ranges::all_of(files, isListed); });
    m_user->WaitUntilIdle();
    m_user->Do([&] {
        // Sets each thumbnail, also to unselected, so that no selection of an earlier deed is
        // saved or modified along.
        for (std::int32_t i = 0; i < browser.GetImageCount(); ++i) {
            const auto isThis = [&](const SeenFile& file) {
                return getSpec(file).IsEqual(browser.GetImage(i)->GetFileSpec());
            };
            browser.SetSelected(i, std::ranges::any_of(files, isThis));
        }
        // The selection was made by calls and not by clicks, so the buttons are brought up to date
        // before one is pressed.
        browser.UpdateControls();
    });
    m_user->Click(m_user->Control(*GetApp()->GetBrowserWindow(), button));
    return m_user->WaitForWindow(title);
}

void RandomLab::WaitForTasks() {
    m_user->WaitUntilIdle();
    m_user->WaitUntil([] { return !Flow().GetTaskManager().HasOpenTasks(); });
    WaitForPicture(*m_user);
}

void RandomLab::SaveFromThumbnails() {
    const std::vector<SeenFile> files = LookAtSome();
    if (files.empty()) return;
    constexpr UINT saveMode = 1696, save = 1258;
    CWnd& dialog = OpenFromThumbnails(files, "Save...", "Batch save");
    m_user->Select(m_user->Control(dialog, saveMode), "Normal");
    // A new folder for each time, so a file found in it can only come from this save. The names
    // keep their stem: raw3/a becomes saved4/a.tif.
    const std::string target = "saved" + std::to_string(++m_files) + "/";
    fs::create_directory(HostInHome(target));
    m_user->ExpectFileDialog({InHome(target)});
    m_user->Click(m_user->Control(dialog, save));
    WaitForTasks();
    for (const SeenFile& file : files) {
        const std::string name = target + fs::path(file.file->name).stem().string() + ".tif";
        std::fprintf(stderr, "   %s\n", name.c_str());
        Picture saved;
        ReadFile(name, saved);
        ExpectAlike(name, saved.saved, file.shown, file.tolerance);
    }
}

// They get the corrections that are shown, but stay as they lie.
void RandomLab::ModifyFromThumbnails() {
    const std::vector<SeenFile> files = LookAtSome();
    if (files.empty()) return;
    // The wanted values come either from a new preview or from the raw file that was looked at
    // last. They are read after this choice and before the dialog opens.
    if (Roll(2)) Preview();
    const auto wanted = GetValues(*GetImageCorrection());
    constexpr UINT changesSettings = 1815, kindOfChange = 2069;
    Form().GetThumbnailHandler()->GetJobOptions().m_GroupOpen.fill(true);
    CWnd& dialog = OpenFromThumbnails(files, "Modify...", "Modify");
    m_user->Click(m_user->Control(dialog, changesSettings));
    m_user->Select(m_user->Control(dialog, kindOfChange), "Add Default Setting");
    m_user->Click(m_user->Control(dialog, IDOK));
    WaitForTasks();
    for (const SeenFile& file : files) {
        std::fprintf(stderr, "   %s\n", file.file->name.c_str());
        SCOPED_TRACE(file.file->name);
        file.file->isChanged = true;
        // Reads the file itself and not the program's view of it, so it shows what was really
        // stored. The corrections must be the wanted ones, and the orientation that of each file
        // before.
        CRawImageFile stored(MakeFileSpec(InHome(file.file->name)));
        const CImageSetting& setting = *stored.GetCurrentSetting();
        EXPECT_EQ(GetValues(*setting.GetCorrection()), wanted) << "Broken: what Modify gives";
        EXPECT_EQ(GetOrientation(*setting.GetDescription()), file.orientation) << "Broken: turned by Modify";
    }
}

// ---- The batch list

Order RandomLab::MakeOrder(const std::string& name) {
    // Everything is read from the form and the view as they are now, so this comes before the
    // button that makes the order. The name of the frame is kept only for custom ones, which alone
    // can be moved or deleted.
    const FrameFormat* frame = GetFrameManager().FindFrame(GetImageDescription()->GetFrame());
    return {.name = name,
            .shown = ShowsFilm() ? Look().shown : Fields(),
            .printed = Look().printed,
            .tolerance = GetTolerance(),
            .pixelsPerInch = std::stod(Form().GetDlgItemText(FormItem::kResolution).String()),
            .scanner = ShowsFilm() ? m_shownScanner : m_book.scanner,
            .film = ShowsFilm() ? m_shownFilm : m_book.films[m_book.scanner],
            .place = m_place,
            .frame = frame && frame->IsCustom() ? frame->name : "",
            .hasCrop = View().HasCrop()};
}

void RandomLab::Add() {
    // Without a picture, the whole frame is meant, of the last film that this scanner has shown.
    const bool isOtherFilm = m_shownScanner == m_book.scanner && !IsShownFilmLoaded();
    if (!ShowsFilm() && (IsTiffSourceActive() || isOtherFilm || Roll(2))) Preview();
    Order order = MakeOrder("order" + std::to_string(++m_files) + ".tif");
    m_user->ExpectFileDialog({InHome(order.name)});
    Push(OpenBatch(), BatchItem::kAdd);
    m_book.orders.push_back(std::move(order));
}

void RandomLab::Update() {
    if (m_book.orders.empty() || !ShowsFilm()) return;
    Order& order = PickOrder();
    // It would keep its own slide, which isn't shown.
    if (order.place != m_place) return;
    // The order is replaced as a whole, except for its name. The marks for a moved frame and for a
    // preset thereby return to their defaults, as it now describes the picture that is shown.
    order = MakeOrder(order.name);
    Push(OpenBatch(), BatchItem::kUpdate);
}

void RandomLab::Show() {
    if (m_book.orders.empty()) return;
    const Order& order = PickOrder();
    // That one would have to be chosen first.
    if (order.scanner != m_book.scanner && !order.isOfPreset) return;
    // There is nothing to show for another film or a deleted frame. The box is announced before
    // the button is pressed, as it appears during the click.
    if (!IsMine(order) || order.frameState == FrameState::Deleted) {
        m_user->ExpectBox("The scanner has no such frame");
        return Push(OpenBatch(), BatchItem::kShow);
    }
    Push(OpenBatch(), BatchItem::kShow);
    NoteShownFilm();
    m_place = order.place;
    // Only an order whose frame has stayed, which had a picture, and which is of this very film
    // can be compared. One of a preset may show the same place of another scanner.
    if (order.frameState == FrameState::AsOrdered && !order.shown.empty() && IsOfLoadedFilm(order))
        ExpectAlike(order.name + " shown", Look().shown, order.shown, 8);
}

// One that is in use isn't kept for the next start.
void RandomLab::UsePreset() {
    if (m_book.orders.empty() || !m_isLastStart) return;
    const std::string name = "Preset " + std::to_string(++m_files);
    m_user->Click(m_user->Control(OpenBatch(), BatchItem::kSavePreset));
    CWnd& question = m_user->WaitForWindow("Save Preset");
    m_user->Press('A', User::kControl);
    m_user->Type(name);
    m_user->Click(m_user->Control(question, IDOK));
    m_user->WaitUntilIdle();
    // The list is emptied first, so the rows that are counted afterwards can only come from the
    // preset.
    Push(OpenBatch(), BatchItem::kClear);
    EXPECT_EQ(Table(OpenBatch()).GetItemCount(), 0);
    m_user->Select(m_user->Control(OpenBatch(), BatchItem::kPresets), name);
    EXPECT_EQ(Table(OpenBatch()).GetItemCount(), std::ssize(m_book.orders)) << "Lost: orders of a preset";
    for (Order& order : m_book.orders)
        order.isOfPreset = true;
}

// Those of the other scanner and film wait for it.
void RandomLab::ScanBatch(bool isDisturbed) {
    const auto isMine = [this](const Order& order) { return IsMine(order); };
    // Also the divisor for the commands per picture below, so the return for none is needed there,
    // too.
    const auto count = std::ranges::count_if(m_book.orders, isMine);
    if (count == 0) return;
    // What the form says before the run. A batch sets its own values for each order, and
    // afterwards the form must be as the user left it. It is empty when no film is shown, and then
    // nothing is compared.
    std::string form = ShowsFilm() ? Look().form : "";
    const std::size_t before = Scanner().GetCommandCount();
    CWnd& batch = OpenBatch();
    const Accident accident = isDisturbed ? PickAccident() : Accident();
    Listener listener;
    // Then the last one is shown afterwards.
    const bool previewsEach = Roll(4) == 0;
    if (previewsEach) m_user->Click(m_user->Control(batch, BatchItem::kPreviewEach));
    Run(batch, BatchItem::kScan, accident, listener);
    if (previewsEach) m_user->Click(m_user->Control(batch, BatchItem::kPreviewEach));
    // The mean of an undisturbed batch, by which PickAccident times the next fault: 600 commands
    // for 4 orders give 150. A disturbed one would give a wrong number.
    if (!accident.Happens()) m_commands = (Scanner().GetCommandCount() - before) / count;
    EXPECT_EQ(accident.Happens() || !listener.HasHeardAny(), true) << "Broken: messages of a usual batch";
    if (previewsEach) form.clear();
    // Nothing was shown before, or each order was previewed. What is in the window now was scanned
    // from the loaded film.
    if (form.empty()) NoteShownFilm();
    EXPECT_TRUE(form.empty() || accident.Happens() || Look().form == form)
        << "Broken: the form after a batch: " << Look().form << " for " << form;

    constexpr int stateColumn = 4;
    int left = 0;
    // From the last row to the first, because removing a row moves those behind it. The rows still
    // to be judged keep their numbers, in the table and in the book.
    for (int row = static_cast<int>(m_book.orders.size()) - 1; row >= 0; --row) {
        const Order& order = m_book.orders[row];
        const std::string state = Table(OpenBatch()).GetItemText(row, stateColumn).String();
        if (!isMine(order)) {
            // An order that had to wait has no file yet, as its name is new. One that exists was
            // scanned from the wrong film.
            EXPECT_FALSE(fs::exists(HostInHome(order.name))) << "Broken: a file of another film";
        } else if (Judge(order, state)) {
            ClickRow(OpenBatch(), row);
            Push(OpenBatch(), BatchItem::kRemove);
            m_book.orders.erase(m_book.orders.begin() + row);
        } else {
            std::fprintf(stderr, "   %s: %s\n", order.name.c_str(), state.c_str());
            EXPECT_FALSE(fs::exists(HostInHome(order.name))) << "Broken: a file that was not scanned";
            ++left;
        }
    }
    EXPECT_TRUE(accident.Happens() || left == 0) << "Lost: orders of a usual batch";
    // After a short fault the scanner answers again, so only the picture in which it struck may be
    // missing. An unplugged scanner, a full disk or a Stop may cost all that were left.
    EXPECT_TRUE(!accident.IsShort() || left <= 1) << "Lost: more than the picture of the accident";
    Mend(accident);
    if (previewsEach) Preview();
}

bool RandomLab::Judge(const Order& order, const std::string& state) {
    SCOPED_TRACE(order.name);
    // A crop lies within the frame, so it would now cut out something else. Without a crop the
    // order is scanned from the new place, and only its state is looked at.
    const bool isCropElsewhere = order.frameState == FrameState::Moved && order.hasCrop;
    if (order.frameState == FrameState::Deleted || isCropElsewhere) {
        EXPECT_NE(state, "Done") << "Broken: scanned from a frame that has changed";
        EXPECT_FALSE(fs::exists(HostInHome(order.name))) << "Broken: a file of another place";
        // True although there is no file: no later run can deliver this order, so it is removed
        // from the list instead of waiting for ever.
        return true;
    }
    if (state != "Done") return false;
    if (order.frameState == FrameState::AsOrdered) ExpectDelivered(order);
    return true;
}

void RandomLab::ExpectDelivered(const Order& order) {
    if (!fs::exists(HostInHome(order.name))) {
        ADD_FAILURE() << "Lost: " << order.name;
        return;
    }
    Picture file;
    ReadFile(order.name, file);
    // That the file exists and can be read was checked for every order. Its look and size are
    // compared only if the order had a picture, and of the film that is loaded.
    if (order.shown.empty() || !IsOfLoadedFilm(order)) return;
    ExpectAlike(order.name, file.saved, order.shown, order.tolerance);
    // The form has a hundredth of a centimetre.
    const double tolerance = 1.5 + 0.005 / 2.54 * order.pixelsPerInch;
    // From centimetres to pixels: 10 cm at 300 pixels per inch are about 1181. The tolerance is
    // about 2.1 pixels there, 1.5 for rounding and 0.6 for the hundredth in the form.
    const auto getPixels = [&](int side) { return order.printed[side] / 2.54 * order.pixelsPerInch; };
    EXPECT_NEAR(file.size.cx, getPixels(0), tolerance) << "Broken: width";
    EXPECT_NEAR(file.size.cy, getPixels(1), tolerance) << "Broken: height";
}

// ---- Raw files

void RandomLab::ChoosePlaces(CWnd& window, int pictures, RawRun& run) {
    int first = 0, last = pictures - 1;
    if (HasFeeder()) {
        // With 10 places the first is 1 to 8, and up to five more follow, but none after the last
        // place.
        first = 1 + Roll(pictures - 2);
        last = std::min(first + Roll(6), pictures);
        // Each limits the other.
        m_user->Enter(m_user->Control(window, ScanQvx::kTo), std::to_string(pictures));
        // The end was opened to the last place before, so that any beginning is accepted. After a
        // run of 2 to 4, the places 7 to 9 need the steps to 10, from 7, to 9.
        m_user->Enter(m_user->Control(window, ScanQvx::kFrom), std::to_string(first));
        m_user->Enter(m_user->Control(window, ScanQvx::kTo), std::to_string(last));
    }
    const bool mayEnd = run.isFullSize && m_material.film.holder == Holder::BatchFeeder;
    int emptyPlaces = 0;
    for (int place = first; place <= last && !run.endsEarly; ++place) {
        // Counts the empty places in a row, so a slide sets it back to 0.
        emptyPlaces = IsEmpty(place) ? emptyPlaces + 1 : 0;
        if (emptyPlaces == 0) run.places.push_back(place);
        if (emptyPlaces > 0 && !run.isFullSize) ++run.whiteFiles;
        // For the places 5 to 9 with 6 and 7 empty, only 5 is expected: at 7 the run ends, and 8
        // and 9 must be told. If 7 were the last place, nothing would be left to tell.
        run.endsEarly = mayEnd && emptyPlaces == 2 && place < last;
    }
    std::fprintf(stderr, "   places %d to %d, %zu pictures%s\n", first, last, run.places.size(),
                 run.endsEarly ? ", and others after a gap" : "");
}

void RandomLab::ChooseSetupOfRun(CWnd& window, RawRun& run) {
    const FilmType type = GetLoadedFilm().GetType();
    // These slides are as pale as black and white negatives.
    run.detectsFilm = m_material.profile == ScannerProfile::T50 && type != kFilmPositive && Roll(2);
    const char* film = run.detectsFilm ? "Auto Detection" : kFilmItems[type];
    std::fprintf(stderr, "   %s\n", film);
    m_user->Select(m_user->Control(window, ScanQvx::kFilmType), film);
    // With detection the window has a second list of setups, and the one for colour negatives is
    // chosen there.
    const bool isInSecondList = run.detectsFilm && type == kFilmColorNegative;
    auto& setups = dynamic_cast<CComboBox&>(
        m_user->Control(window, isInSecondList ? ScanQvx::kSecondSetup : ScanQvx::kFirstSetup));
    // Then there is no list for it.
    const bool isUnlisted = run.detectsFilm && type == kFilmBlackWhiteNegative;
    const bool offersCurrent = !isUnlisted && setups.GetLBText(0) == "Current setup";
    run.hasCurrentSetup = offersCurrent && ShowsFilm() && Roll(2);
    EXPECT_TRUE(!ShowsFilm() || isUnlisted || offersCurrent == (GetImageCorrection()->GetFilmType() == type))
        << "Broken: Current setup";
    const char* name = run.hasCurrentSetup ? "Current setup" : kStandardSetups[type];
    std::fprintf(stderr, "   %s\n", name);
    if (!isUnlisted) m_user->Select(setups, name);
    // The values that the files must have. It starts as a copy of the settings in use, which is
    // already right for the current setup. For a standard setup the program's own list fills in
    // the correction and the description.
    run.setup = GetImageData()->MakeImageSetting();
    if (run.hasCurrentSetup) return;
    CSetupHandler& list = *GetApp()->GetSetups();
    m_user->Do([&] {
        EXPECT_TRUE(list.LoadSettingById(list.FindSetupByName(name, false), *run.setup->GetCorrection(),
                                         *run.setup->GetDescription()));
    });
}

void RandomLab::ScanRawFiles(bool isDisturbed) {
    // In the other cases the run starts beside a picture of another film, which mustn't have any
    // influence on the files.
    if (!IsShownFilmLoaded() && Roll(2)) Preview();
    CWnd& window = Open("Scan Qvx");
    // An older scanner finds none by itself.
    const bool findsPictures =
        m_material.profile == ScannerProfile::T50 && Form().GetCaptureFlow()->GetPreferences().GetAutoFrame();
    const bool takesCrop =
        ShowsFilm() && IsShownFilmLoaded() && View().HasCrop() && !HasFeeder() && (Roll(2) || !findsPictures);
    if (takesCrop) ChooseStandardSetup();
    // The look comes after the standard setup was chosen, as the raw file gets that setup, and the
    // two are compared later.
    const Fields cropped = takesCrop ? Look().shown : Fields();
    std::fprintf(stderr, "   %s\n", takesCrop ? "of the crop" : "of all pictures");
    RawRun run;
    run.isFullSize = HasFeeder() && Roll(3) == 0;
    m_user->Select(m_user->Control(window, ScanQvx::kCrop), takesCrop ? "Current Crop"
                                                            : findsPictures && !run.isFullSize
                                                                ? "Auto Detection"
                                                                : "Full Size");
    ChooseSetupOfRun(window, run);
    // Only a shown preview says how the files shall lie. Without one, JudgeSettings accepts any
    // orientation.
    if (ShowsFilm()) run.orientation = GetOrientation(*GetImageDescription());
    const std::string folder = "raw" + std::to_string(++m_files);
    fs::create_directory(HostInHome(folder));
    m_user->ExpectFileDialog({InHome(folder)});
    m_user->Select(m_user->Control(window, ScanQvx::kDestination), "Choose Location...");
    ChoosePlaces(window, GetLoadedFilm().pictures, run);
    const Accident accident = isDisturbed ? PickAccident() : Accident();
    Listener listener;
    Run(window, ScanQvx::kScan, accident, listener);
    // The scanner is put right before the files are looked at, and also before any of the returns
    // below, so the next deed doesn't inherit the fault.
    Mend(accident);

    std::vector<std::string> files;
    for (const auto& entry : fs::recursive_directory_iterator(HostInHome(folder)))
        if (entry.is_regular_file()) files.push_back(fs::relative(entry.path(), HostInHome("")));
    // A folder is listed in no particular order. JudgeRawFiles relies on the files coming in the
    // order of the places.
    std::ranges::sort(files);
    if (findsPictures && !takesCrop) return JudgeRawFiles(files, run, accident, listener);
    // A crop, or a holder in which no pictures are looked for, gives a single file, whatever the
    // number of pictures.
    EXPECT_TRUE(files.size() == 1 || accident.Happens()) << "Lost or Broken: raw files";
    for (const std::string& file : files) {
        m_user->Do([&] { Form().ShowImage(MakeFileSpec(InHome(file))); });
        WaitForPicture(*m_user);
        if (!takesCrop) continue;
        EXPECT_GT(CorrelateInAnyOrientation(Look().shown, cropped), 0.9)
            << "Broken: the raw file has another crop";
    }
}

void RandomLab::JudgeRawFiles(const std::vector<std::string>& files, const RawRun& run,
                              const Accident& accident, const Listener& listener) {
    int whiteFiles = run.whiteFiles;
    // The places still to be found, in rising order, which the erasing below needs.
    std::set<int> missing(run.places.begin(), run.places.end());
    for (const std::string& file : files) {
        JudgeSettings(file, run);
        // It may show any colours.
        if (run.hasCurrentSetup) continue;
        m_user->Do([&] { Form().ShowImage(MakeFileSpec(InHome(file))); });
        WaitForPicture(*m_user);
        const Fields shown = run.isFullSize ? Look(FindSlide()) : Look().shown;
        const auto [found, likeness] = FindScene(shown, kScenes, GetLoadedFilm().isBlackAndWhite);
        // Like none of the scenes, so it counts as white as long as white files are expected. The
        // number falls only for these. One too many goes on and fails as a wrong picture.
        if (likeness < 0.5 && whiteFiles-- > 0) continue;
        const auto place = std::ranges::find_if(missing, [&](int at) { return GetScene(at) == found; });
        EXPECT_NE(place, missing.end()) << "Broken: " << file << " shows another picture";
        // Takes away the found place and all before it, as later files can't show those. Of 2, 3
        // and 5, a file with the scene of 3 leaves only 5. This also keeps places with the same
        // scene apart.
        if (place != missing.end()) missing.erase(missing.begin(), std::next(place));
        // The scene is the one just found, so here only the colours can fail.
        ExpectScene(file, shown, found);
        // With its mount, the slide can't be found again.
        if (!run.isFullSize) m_rawFiles.push_back({file, found});
    }
    // Counts files and not scenes: 5 slides and 1 white file expected, and 5 files found, make 1
    // lost.
    const int lost = static_cast<int>(std::ssize(run.places) + run.whiteFiles - std::ssize(files));
    EXPECT_TRUE(!run.endsEarly || accident.Happens() || listener.Heard("two places before are empty"))
        << "Lost: places after a gap, in silence";
    if (lost > 0) {
        EXPECT_TRUE(accident.Happens()) << "Lost: raw files of a usual run";
        // Who pressed Stop knows why files are missing. After any other accident the program must
        // have said something.
        EXPECT_TRUE(accident.stops || listener.HasHeardAny()) << "Lost: raw files, in silence";
        EXPECT_TRUE(!accident.IsShort() || !HasFeeder() || lost == 1)
            << "Lost: more than the slide of the accident";
    }
}

void RandomLab::JudgeSettings(const std::string& file, const RawRun& run) {
    SCOPED_TRACE(file);
    CRawImageFile stored(MakeFileSpec(InHome(file)));
    const CImageSetting& setting = *stored.GetCurrentSetting();
    const CImageCorrection& correction = *setting.GetCorrection();
    const FilmType type = GetLoadedFilm().GetType();
    EXPECT_EQ(correction.GetFilmType(), type) << "Broken: film type";
    const std::pair<int, bool> orientation = GetOrientation(*setting.GetDescription());
    // Without an expected orientation the value is compared with itself, and so accepted.
    EXPECT_EQ(orientation, run.orientation.value_or(orientation)) << "Broken: how the file lies";
    EXPECT_EQ(GetValues(correction), GetValues(*run.setup->GetCorrection())) << "Broken: setup";
}

// ---- The day

void RandomLab::Work(User& user, int start) {
    std::fprintf(stderr, "%s, start %d\n", m_material.name, start);
    m_user = &user;
    // A setup that is chosen beside the last raw picture is for the next film.
    m_user->AnswerUsualBox("meant for it, too?", IDNO);
    // Each start has a sequence of its own that depends only on the seed, so a failure can be
    // repeated.
    m_random.seed(kStarts * GetSeed() + start);
    // Orders of the first session are still in the list in the second, so new names begin at 1001
    // there.
    m_files = 1000 * start;
    m_isLastStart = start + 1 == kStarts;
    NoteShownFilm();
    if (Form().GetDlgItem(FormItem::kAutoFocus)->IsWindowVisible() && GetImageDescription()->GetAutoFocus())
        Press(user, FormItem::kAutoFocus);
    Form().GetCaptureFlow()->GetPreferences().SetQvxDPIResize(12);
    // Set only in the first start. The second works with what the preferences hold then, and
    // ScanRawFiles asks them instead of remembering it.
    if (start == 0) Form().GetCaptureFlow()->GetPreferences().SetAutoFrame(HasFeeder() || Roll(3) > 0);
    if (m_hasTwoScanners) ChooseDevice(user, kSerials[m_book.scanner], kDeviceName);
    // The first check after a restart: the list must have all orders that the book brought over.
    EXPECT_EQ(Table(OpenBatch()).GetItemCount(), std::ssize(m_book.orders)) << "Lost: orders";
    Preview();
    for (int round = 0; round < kRounds && !HasFailure(); ++round) {
        for (int changes = ShowsFilm() ? Roll(3) : 0; changes > 0; --changes)
            Change();
        const Deed& deed = Pick(kDeeds);
        Perform(deed.name, [&] { (this->*deed.act)(); });
    }
    if (start + 1 < kStarts) {
        // Must come before the exit, which ends the process without coming back here. What isn't
        // in the file is unknown to the next start.
        m_book.Write(HostInHome("order book"));
        std::fprintf(stderr, "%d: the session ends\n", ++m_steps);
        // As the window system does it when it loses its display.
        user.Do([] { std::exit(EXIT_FAILURE); });
    }
    // At most four batches: both films of both scanners. Each takes the orders that are bound to
    // what is loaded, and when none is left, the rest is skipped. Without another film the second
    // batch of a scanner only tries again.
    for (const bool isOther : {false, true}) {
        if (isOther) Perform("choose the other scanner", [&] { ChooseOtherScanner(), ExchangeScanner(); });
        Perform("scan the last batch", [&] { ScanBatch(); });
        if (m_book.orders.empty()) return;
        Perform("put in the other film", [&] { ExchangeFilm(); });
        Perform("scan its last batch", [&] { ScanBatch(); });
    }
    EXPECT_TRUE(m_book.orders.empty()) << "Lost: orders that no scanner has taken";
}

TEST_F(RandomLab, DeliversWhatWasOrdered) {
    for (int start = 0; start < kStarts && !HasFailure(); ++start) {
        Connect([this](SimulatedDevices& devices) {
            for (int scanner = 0; scanner < (m_hasTwoScanners ? 2 : 1); ++scanner) {
                // With one cable there is one device, which starts as the scanner that the book
                // saw there last. With two, each has its own serial number and film.
                const int serial = m_hasTwoScanners ? scanner : m_book.scanner;
                const int film = m_book.films[serial];
                m_scanners.push_back(
                    &devices.Attach<CSimulatedScanner>(ScannerSetup{.profile = m_material.profile,
                                                                    .film = GetFilm(film).kind,
                                                                    .holder = GetFilm(film).holder,
                                                                    .scenes = MakeScenes(serial, film),
                                                                    .serial = kSerials[serial]}));
            }
        });
        const auto work = [&] { Studio::Run([&](User& user) { Work(user, start); }); };
        // The last start ends normally, so it runs without the expectation of a failure.
        if (start + 1 == kStarts) return work();
        // The exit shows as one failure that names the exit code, and exactly that one is wanted.
        // A second failure, or a session that ends without one, fails the test.
        EXPECT_NONFATAL_FAILURE(work(), "exit code");
        // Takes over the orders, films and frames as they were when the session ended. Connect
        // needs them in the next turn to load the right films.
        m_book.Read(HostInHome("order book"));
    }
}

}  // namespace
