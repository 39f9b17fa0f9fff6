// A seeded user who orders files of the pictures in a scanner: at once, in batches, and as raw files. Every
// picture of the film is another one, so each file shows whether the right place was scanned, as it was
// ordered. See `run` in this folder.
#include <filesystem>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Source/batch/batch_items.h"
#include "Win/Source/browser/scan/scan_qvx_items.h"
#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/framework/combo_boxes/separator_combo_box.h"
#include "Win/Source/shell/app.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/preferences/preferences.h"
#include "platform/window/controls/list_control.h"
#include "simulators/scanner/simulated_scanner.h"
#include "tests/fuzz/random_user/numbered_scene.h"
#include "tests/fuzz/random_user/picture_user.h"

namespace {

namespace fs = std::filesystem;

constexpr int kRounds = 14;
constexpr int kScenes = 7;
// The other scanner and the other film begin with these.
constexpr int kOtherScannersScene = 3;
constexpr int kOtherFilmsScene = 4;
constexpr const char* kSerials[] = {"RT1", "RT2"};

struct Material {
    const char* name;
    ScannerSetup scanner;
    // Those that are found in the holder, or the places of a feeder.
    int pictures;
    // Of the next customer, whose film is put in between.
    std::optional<Holder> otherHolder{};
    int otherPictures = 0;
};
const Material kMaterials[] = {
    {"medium format", {}, 2, Holder::Strip24x36x4, 4},
    {"small pictures", {.film = Film::Negative, .holder = Holder::Small24x36}, 2, Holder::Medium60x60, 2},
    {"strip", {.film = Film::Negative, .holder = Holder::Strip24x36x4}, 4, Holder::Small24x36, 2},
    {"feeder", {.holder = Holder::SlideFeeder}, 10},
    {"long feeder", {.holder = Holder::BatchFeeder}, 50},
    {"medium format in a Birch III", {.profile = ScannerProfile::BirchIII}, 2},
};

class RandomLab : public PictureUser {
protected:
    const bool m_hasTwoScanners = GetSeed() / std::size(kMaterials) % 2 != 0;
    void Work(User& user);

    const Material& m_material = kMaterials[GetSeed() % std::size(kMaterials)];
    std::vector<CSimulatedScanner*> m_scanners;

    // Of the film that is put in next.
    static CFilmHolder::Scenes MakeScenes(int scanner, int film) {
        CFilmHolder::Scenes scenes;
        for (int place = 0; place < kScenes; ++place)
            scenes.push_back(std::make_shared<NumberedScene>(GetScene(place, scanner, film)));
        return scenes;
    }

private:
    struct Deed {
        const char* name;
        void (RandomLab::*act)();
    };
    static const Deed kDeeds[];

    struct Order {
        std::string name;
        Picture wanted;
        int tolerance = 0;
        double pixelsPerInch = 0;
        int scanner = 0;
        int film = 0;
        // In a feeder.
        int place = 0;
    };

    struct RawFile {
        std::string name;
        int scene = 0;
    };

    bool HasFeeder() const { return m_material.pictures >= 10; }
    bool ShowsFilm() const { return View().HasImage() && !IsTiffSourceActive(); }

    // ---- Deeds

    void Preview() {
        ChooseStandardSetup();
        if (HasFeeder()) {
            m_place = 1 + Roll(m_material.pictures);
            std::fprintf(stderr, "   place %d\n", m_place);
            m_user->Enter(m_user->Control(OpenBatch(), BatchItem::kPosition), std::to_string(m_place));
        }
        Press(*m_user, kCaptureButton);
        ASSERT_TRUE(ShowsFilm());
        m_shownFilm = m_films[m_scanner];
        if (HasFeeder()) ExpectScene("preview", Look(FindSlide()), GetScene(m_place));
    }

    void ExchangeFilm() {
        if (!m_material.otherHolder) return;
        int& film = m_films[m_scanner];
        film = 1 - film;
        std::fprintf(stderr, "   film %d\n", film);
        m_user->Do([&] {
            m_scanners[m_scanner]->SetScenes(MakeScenes(m_scanner, film));
            m_scanners[m_scanner]->Load(film == 0 ? m_material.scanner.holder : *m_material.otherHolder,
                                        m_material.scanner.film);
        });
        if (Roll(3)) Preview();
    }

    void ChooseFrame() {
        // Others than its own cut the slides of a feeder.
        if (HasFeeder()) return;
        const auto& combo =
            dynamic_cast<const CSeparatorComboBox&>(m_user->Control(Form(), FormItem::kTypeCombo));
        const CFrameManager& frames = GetFrameManager();
        std::vector<std::string> names;
        for (int item = 0; item < combo.GetCount(); ++item) {
            const std::string name = combo.GetLBText(item).String();
            const FrameId frame = frames.FindFrameByName(name);
            if (frame != kNoFrame && !frames.IsReflective(frame)) names.push_back(name);
        }
        Select(FormItem::kTypeCombo, names.at(Roll(static_cast<int>(names.size()))));
        if (Roll(3)) Preview();
    }

    void LookAtRawFile() {
        if (m_rawFiles.empty()) return;
        const RawFile& file = m_rawFiles[Roll(static_cast<int>(m_rawFiles.size()))];
        std::fprintf(stderr, "   %s\n", file.name.c_str());
        m_user->Do([&] { Form().ShowImage(MakeFileSpec(InHome(file.name))); });
        WaitForPicture(*m_user);
        ExpectScene(file.name, Look().shown, file.scene);
    }

    void OpenThumbnails() {
        if (!GetApp()->GetBrowserWindow()->IsWindowVisible()) Choose("Window > Thumbnails");
    }

    // The preview of a feeder's place shows the mount around it.
    CRect FindSlide() {
        const auto screen = m_user->TakeSnapshot(View());
        const CPoint scrolled = View().GetScrollPosition();
        const CSize size = View().GetImageRect().Size();
        const auto isDark = [&](double x, double y) {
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

    void Save() {
        if (!ShowsFilm()) return;
        if (m_shownFilm != m_films[m_scanner]) {
            m_user->ExpectBox("Another holder is in the scanner");
            SaveAs(*m_user, "other_film.tif");
            EXPECT_FALSE(fs::exists(HostInHome("other_film.tif"))) << "Broken: a file of another film";
            Preview();
        }
        Take();
    }

    void TypeSize() {
        const UINT field = Roll(2) ? FormItem::kWidth : FormItem::kHeight;
        const double before = std::stod(Form().GetDlgItemText(field).String());
        const std::string size = std::to_string(before * (0.6 + 0.01 * Roll(80))).substr(0, 4);
        std::fprintf(stderr, "   %s\n", size.c_str());
        m_user->Enter(m_user->Control(Form(), field), size);
        WaitForPicture(*m_user);
        EXPECT_NEAR(std::stod(Form().GetDlgItemText(field).String()), std::stod(size), 0.03)
            << "Broken: the typed size";
    }

    void Add() {
        if (!ShowsFilm()) Preview();
        Order order = MakeOrder("order" + std::to_string(++m_files) + ".tif");
        m_user->ExpectFileDialog({InHome(order.name)});
        Push(OpenBatch(), BatchItem::kAdd);
        m_orders.push_back(std::move(order));
    }

    void Update() {
        if (m_orders.empty() || !ShowsFilm()) return;
        Order& order = PickOrder();
        // It would keep its own slide, which isn't shown.
        if (order.place != m_place) return;
        order = MakeOrder(order.name);
        Push(OpenBatch(), BatchItem::kUpdate);
    }

    void Show() {
        if (m_orders.empty()) return;
        const Order& order = PickOrder();
        // That one would have to be chosen first.
        if (order.scanner != m_scanner) return;
        if (order.film != m_films[m_scanner]) {
            m_user->ExpectBox("The scanner has no such frame");
            return Push(OpenBatch(), BatchItem::kShow);
        }
        Push(OpenBatch(), BatchItem::kShow);
        m_shownFilm = order.film;
        m_place = order.place;
        ExpectSame(order.name + " shown", Look(), order.wanted);
    }

    void ChooseOtherScanner() {
        if (!m_hasTwoScanners) return;
        m_scanner = 1 - m_scanner;
        std::fprintf(stderr, "   %s\n", kSerials[m_scanner]);
        ChooseDevice(*m_user, kSerials[m_scanner], kDeviceName);
        Preview();
    }

    // Those of the other scanner and film wait for it.
    void ScanBatch() {
        const auto isMine = [this](const Order& order) {
            return order.scanner == m_scanner && order.film == m_films[m_scanner];
        };
        if (std::ranges::none_of(m_orders, isMine)) return;
        const std::string form = ShowsFilm() ? Look().form : "";
        Push(OpenBatch(), BatchItem::kScan);
        if (!form.empty()) {
            EXPECT_EQ(Look().form, form) << "Broken: the form after a batch";
        } else {
            m_shownFilm = m_films[m_scanner];
        }
        for (int row = static_cast<int>(m_orders.size()) - 1; row >= 0; --row) {
            if (!isMine(m_orders[row])) continue;
            ExpectDelivered(m_orders[row]);
            ClickRow(row);
            Push(OpenBatch(), BatchItem::kRemove);
            m_orders.erase(m_orders.begin() + row);
        }
    }

    void ScanRawFiles();

    // ---- What they are made of

    CWnd& OpenBatch() { return Open("Batch Scan"); }

    bool IsNegative() const { return m_material.scanner.film == Film::Negative; }
    // Only with this one the picture has the colours of the scene.
    void ChooseStandardSetup() {
        Select(FormItem::kSetupCombo, IsNegative() ? "Standard Color Negative" : "Standard Positive");
    }

    void Push(CWnd& window, UINT button) {
        m_user->Click(m_user->Control(window, button));
        WaitForPicture(*m_user);
    }

    Order MakeOrder(const std::string& name) {
        return {name,           Look(),
                GetTolerance(), std::stod(Form().GetDlgItemText(FormItem::kResolution).String()),
                m_scanner,      m_shownFilm,
                m_place};
    }
    Order& PickOrder() {
        const int row = Roll(static_cast<int>(m_orders.size()));
        std::fprintf(stderr, "   %s\n", m_orders[row].name.c_str());
        ClickRow(row);
        return m_orders[row];
    }
    void ClickRow(int row) {
        auto& table = dynamic_cast<CListCtrl&>(m_user->Control(OpenBatch(), 1001));
        table.EnsureVisible(row);
        CRect place;
        table.GetItemRect(row, &place);
        m_user->Click(table, {place.left + 60, place.CenterPoint().y});
    }

    void ExpectDelivered(const Order& order) {
        SCOPED_TRACE(order.name);
        if (!fs::exists(HostInHome(order.name))) {
            ADD_FAILURE() << "Lost: " << order.name;
            return;
        }
        Picture file;
        ReadFile(order.name, file);
        ExpectAlike(order.name, file.saved, order.wanted.shown, order.tolerance);
        // The form has a hundredth of a centimetre.
        const double tolerance = 1.5 + 0.005 / 2.54 * order.pixelsPerInch;
        const auto getPixels = [&](int side) {
            return order.wanted.printed[side] / 2.54 * order.pixelsPerInch;
        };
        EXPECT_NEAR(file.size.cx, getPixels(0), tolerance) << "Broken: width";
        EXPECT_NEAR(file.size.cy, getPixels(1), tolerance) << "Broken: height";
    }

    // The pictures count from 0, and the places of a feeder from 1.
    static int GetScene(int place, int scanner, int film) {
        return (place + scanner * kOtherScannersScene + film * kOtherFilmsScene) % kScenes;
    }
    int GetScene(int place) const { return GetScene(place, m_scanner, m_films[m_scanner]); }
    void ExpectScene(const std::string& what, const Fields& fields, int expected) {
        const auto [found, best] = FindScene(fields, kScenes);
        m_user->SavePicture("lab" + std::to_string(m_steps));
        EXPECT_EQ(found, expected) << "Broken: " << what << " shows another picture";
        EXPECT_GT(best, 0.85) << "Broken: " << what << " has other colours";
        std::fprintf(stderr, "   %s: %d (%.2f)\n", what.c_str(), found, best);
    }

    std::vector<Order> m_orders;
    std::vector<RawFile> m_rawFiles;
    int m_place = 0;
    int m_scanner = 0;
    // In each scanner.
    int m_films[std::size(kSerials)] = {};
    int m_shownFilm = 0;
};

const RandomLab::Deed RandomLab::kDeeds[] = {
    {"preview", &RandomLab::Preview},
    {"choose a frame", &RandomLab::ChooseFrame},
    {"look at a raw file", &RandomLab::LookAtRawFile},
    {"open the thumbnails", &RandomLab::OpenThumbnails},
    {"save", &RandomLab::Save},
    {"type a size", &RandomLab::TypeSize},
    {"add to the batch", &RandomLab::Add},
    {"add to the batch", &RandomLab::Add},
    {"update a frame of the batch", &RandomLab::Update},
    {"show a frame of the batch", &RandomLab::Show},
    {"scan the batch", &RandomLab::ScanBatch},
    {"choose the other scanner", &RandomLab::ChooseOtherScanner},
    {"put in the other film", &RandomLab::ExchangeFilm},
    {"put in the other film", &RandomLab::ExchangeFilm},
    {"scan into raw files", &RandomLab::ScanRawFiles},
};

void RandomLab::ScanRawFiles() {
    if (m_shownFilm != m_films[m_scanner]) Preview();
    CWnd& window = Open("Scan Qvx");
    // An older scanner finds none by itself.
    const bool findsPictures = m_material.scanner.profile == ScannerProfile::T50 &&
                               Form().GetCaptureFlow()->GetPreferences().GetAutoFrame();
    const bool takesCrop = ShowsFilm() && View().HasCrop() && !HasFeeder() && (Roll(2) || !findsPictures);
    if (takesCrop) ChooseStandardSetup();
    const Picture before = ShowsFilm() ? Look() : Picture();
    std::fprintf(stderr, "   %s\n", takesCrop ? "of the crop" : "of all pictures");
    m_user->Select(m_user->Control(window, ScanQvx::kCrop), takesCrop       ? "Current Crop"
                                                            : findsPictures ? "Auto Detection"
                                                                            : "Full Size");

    // Its recognition is made for photographs.
    m_user->Select(m_user->Control(window, ScanQvx::kFilmType), IsNegative() ? "Color Negative" : "Positive");

    const std::string folder = "raw" + std::to_string(++m_files);
    fs::create_directory(HostInHome(folder));
    m_user->ExpectFileDialog({InHome(folder)});
    m_user->Select(m_user->Control(window, ScanQvx::kDestination), "Choose Location...");
    const int pictures = m_films[m_scanner] == 0 ? m_material.pictures : m_material.otherPictures;
    int first = 0, count = takesCrop || !findsPictures ? 1 : pictures;
    if (HasFeeder()) {
        first = 1 + Roll(m_material.pictures - 2);
        count = 1 + Roll(3);
        std::fprintf(stderr, "   %d from %d\n", count, first);
        const int last = std::min(first + count - 1, m_material.pictures);
        count = last - first + 1;
        // Each limits the other.
        m_user->Enter(m_user->Control(window, ScanQvx::kTo), std::to_string(m_material.pictures));
        m_user->Enter(m_user->Control(window, ScanQvx::kFrom), std::to_string(first));
        m_user->Enter(m_user->Control(window, ScanQvx::kTo), std::to_string(last));
    }
    Push(window, ScanQvx::kScan);

    std::vector<std::string> files;
    for (const auto& entry : fs::recursive_directory_iterator(HostInHome(folder)))
        if (entry.is_regular_file()) files.push_back(fs::relative(entry.path(), HostInHome("")));
    std::ranges::sort(files);
    EXPECT_EQ(files.size(), static_cast<std::size_t>(count)) << "Lost or Broken: raw files";
    for (std::size_t i = 0; i < files.size(); ++i) {
        m_user->Do([&] { Form().ShowImage(MakeFileSpec(InHome(files[i]))); });
        WaitForPicture(*m_user);
        const Fields shown = Look().shown;
        if (takesCrop) {
            const double likeness = CorrelateInAnyOrientation(shown, before.shown);
            EXPECT_GT(likeness, 0.9) << "Broken: the raw file has another crop";
        } else if (findsPictures) {
            m_rawFiles.push_back({files[i], GetScene(first + static_cast<int>(i))});
            ExpectScene(files[i], shown, m_rawFiles.back().scene);
        }
    }
}

void RandomLab::Work(User& user) {
    std::fprintf(stderr, "%s\n", m_material.name);
    m_user = &user;
    m_random.seed(GetSeed());
    if (Form().GetDlgItem(FormItem::kAutoFocus)->IsWindowVisible() && GetImageDescription()->GetAutoFocus())
        Press(user, FormItem::kAutoFocus);
    Form().GetCaptureFlow()->GetPreferences().SetQvxDPIResize(12);
    Form().GetCaptureFlow()->GetPreferences().SetAutoFrame(HasFeeder() || Roll(3) > 0);
    Preview();
    for (int round = 0; round < kRounds; ++round) {
        for (int changes = ShowsFilm() ? Roll(3) : 0; changes > 0; --changes)
            Change();
        const Deed& deed = Pick(kDeeds);
        Perform(deed.name, [&] { (this->*deed.act)(); });
    }
    for (int scanner = 0; scanner < std::ssize(m_scanners); ++scanner) {
        if (scanner > 0) Perform("choose the other scanner", [&] { ChooseOtherScanner(); });
        Perform("scan the last batch", [&] { ScanBatch(); });
        if (m_orders.empty()) return;
        Perform("put in the other film", [&] { ExchangeFilm(); });
        Perform("scan its last batch", [&] { ScanBatch(); });
    }
    EXPECT_TRUE(m_orders.empty()) << "Lost: orders that no scanner has taken";
}

TEST_F(RandomLab, DeliversWhatWasOrdered) {
    Connect([this](SimulatedDevices& devices) {
        for (int scanner = 0; scanner < (m_hasTwoScanners ? 2 : 1); ++scanner) {
            ScannerSetup setup = m_material.scanner;
            setup.serial = kSerials[scanner];
            setup.scenes = MakeScenes(scanner, 0);
            m_scanners.push_back(&devices.Attach<CSimulatedScanner>(setup));
        }
    });
    Run([&](User& user) { Work(user); });
}

}  // namespace
