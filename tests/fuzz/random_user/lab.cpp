// A seeded user who orders files of the pictures in a scanner: at once, in batches, and as raw files. Every
// picture of the film is another one, so each file shows whether the right place was scanned, as it was ordered.
// See `run` in this folder.
#include <filesystem>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Source/batch/batch_items.h"
#include "Win/Source/browser/scan/scan_qvx_items.h"
#include "engine/imagemodel/image_description.h"
#include "engine/imagemodel/preferences/preferences.h"
#include "platform/window/controls/list_control.h"
#include "simulators/scanner/simulated_scanner.h"
#include "simulators/scene/drawing.h"
#include "tests/fuzz/random_user/picture_user.h"

namespace {

namespace fs = std::filesystem;

constexpr int kRounds = 14;
constexpr int kScenes = 7;

// Fields of strong colours that no other number has, over the drawn scene.
class NumberedScene final : public CScene {
public:
    explicit NumberedScene(int number) : m_number(static_cast<std::uint32_t>(number)) {}

    float GetWidth() const override { return m_drawn->GetWidth(); }
    void Render(ScenePoint first, ScenePoint step, std::span<SceneColour> pixels) const override {
        m_drawn->Render(first, step, pixels);
        for (std::size_t i = 0; i < pixels.size(); ++i) {
            const auto index = static_cast<float>(i);
            pixels[i] =
                Mix(pixels[i], GetColour({first.x + index * step.x, first.y + index * step.y}), 0.75f);
        }
    }
    SceneColour GetColour(ScenePoint point) const {
        constexpr float fieldsInHeight = 5;
        const auto column = static_cast<std::uint32_t>((point.x + 1) * fieldsInHeight);
        const auto row = static_cast<std::uint32_t>((point.y + 1) * fieldsInHeight);
        const std::uint32_t seed = Hash(m_number, 64 * row + column);
        return {0.1f + 0.9f * Random(seed, 1), 0.1f + 0.9f * Random(seed, 2), 0.1f + 0.9f * Random(seed, 3)};
    }

private:
    const std::uint32_t m_number;
    const std::shared_ptr<const CScene> m_drawn = GetDrawnScene();
};

double Correlate(const Fields& first, const Fields& second) {
    double products = 0, firstSquares = 0, secondSquares = 0;
    for (int channel = 0; channel < 3; ++channel) {
        const auto getMean = [channel](const Fields& fields) {
            double sum = 0;
            for (const Rgb& field : fields)
                sum += field[channel];
            return sum / static_cast<double>(fields.size());
        };
        const double firstMean = getMean(first), secondMean = getMean(second);
        for (std::size_t field = 0; field < first.size(); ++field) {
            const double a = first[field][channel] - firstMean, b = second[field][channel] - secondMean;
            products += a * b;
            firstSquares += a * a;
            secondSquares += b * b;
        }
    }
    return products / std::sqrt(firstSquares * secondSquares + 1);
}

// Mirrored for odd ways, then turned by quarters.
Fields Orient(const Fields& fields, int way) {
    Fields oriented;
    for (int row = 0; row < kFields; ++row) {
        for (int column = 0; column < kFields; ++column) {
            int x = way % 2 ? kFields - 1 - column : column, y = row;
            for (int turn = way / 2; turn > 0; --turn)
                std::tie(x, y) = std::pair(y, kFields - 1 - x);
            oriented.push_back(fields[y * kFields + x]);
        }
    }
    return oriented;
}
double CorrelateInAnyOrientation(const Fields& first, const Fields& second) {
    double best = -1;
    for (int way = 0; way < 8; ++way)
        best = std::max(best, Correlate(first, Orient(second, way)));
    return best;
}

// The whole picture, whose longer side is that many times the shorter one.
Fields GetFieldsOfScene(int number, double aspect) {
    const NumberedScene scene(number);
    constexpr int samples = 8;
    Fields fields;
    for (int row = 0; row < kFields; ++row) {
        for (int column = 0; column < kFields; ++column) {
            Rgb sum{};
            for (int sample = 0; sample < samples * samples; ++sample) {
                const double x = (column + (sample % samples + 0.5) / samples) / kFields - 0.5;
                const double y = (row + (sample / samples + 0.5) / samples) / kFields;
                const SceneColour colour = scene.GetColour(
                    {scene.GetWidth() / 2 + static_cast<float>(x * aspect), static_cast<float>(y)});
                for (int channel = 0; channel < 3; ++channel)
                    sum[channel] += static_cast<int>(255 * std::sqrt(colour[channel]));
            }
            for (int& level : sum)
                level /= samples * samples;
            fields.push_back(sum);
        }
    }
    return fields;
}

struct Material {
    const char* name;
    ScannerSetup scanner;
    // Those that are found in the holder, or the places of a feeder.
    int pictures;
};
const Material kMaterials[] = {
    {"medium format", {}, 2},
    {"small pictures", {.film = Film::Negative, .holder = Holder::Small24x36}, 2},
    {"strip", {.film = Film::Negative, .holder = Holder::Strip24x36x4}, 4},
    {"feeder", {.holder = Holder::SlideFeeder}, 10},
    {"long feeder", {.holder = Holder::BatchFeeder}, 50},
    {"medium format in a Birch III", {.profile = ScannerProfile::BirchIII}, 2},
};

class RandomLab : public PictureUser {
protected:
    void Work(User& user);

    const Material& m_material = kMaterials[GetSeed() % std::size(kMaterials)];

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
    };

    bool HasFeeder() const { return m_material.pictures >= 10; }
    bool ShowsFilm() const { return View().HasImage() && !IsTiffSourceActive(); }

    // ---- Deeds

    void Preview() {
        if (HasFeeder()) {
            m_place = 1 + Roll(m_material.pictures);
            std::fprintf(stderr, "   place %d\n", m_place);
            m_user->Enter(m_user->Control(OpenBatch(), BatchItem::kPosition), std::to_string(m_place));
        }
        Press(*m_user, kCaptureButton);
        ASSERT_TRUE(ShowsFilm());
        if (HasFeeder()) ExpectNumber("preview", Look().shown, m_place);
    }

    void Save() {
        if (ShowsFilm()) Take();
    }

    void TypeSize() {
        const UINT field = Roll(2) ? FormItem::kWidth : FormItem::kHeight;
        const std::string size = std::to_string(4 + Roll(9)) + "." + std::to_string(Roll(100));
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
        order = MakeOrder(order.name);
        Push(OpenBatch(), BatchItem::kUpdate);
    }

    void Show() {
        if (m_orders.empty()) return;
        const Order& order = PickOrder();
        Push(OpenBatch(), BatchItem::kShow);
        ExpectSame(order.name + " shown", Look(), order.wanted);
    }

    void ScanBatch() {
        if (m_orders.empty()) return;
        const std::string form = ShowsFilm() ? Look().form : "";
        Push(OpenBatch(), BatchItem::kScan);
        if (!form.empty()) {
            EXPECT_EQ(Look().form, form) << "Broken: the form after a batch";
        }
        for (const Order& order : m_orders)
            ExpectDelivered(order);
        m_orders.clear();
        Push(OpenBatch(), BatchItem::kClear);
    }

    void ScanRawFiles();

    // ---- What they are made of

    CWnd& OpenList(const std::string& title) {
        for (CWnd* window : CWnd::GetTopLevelWindows())
            if (window->IsWindowVisible() && window->GetWindowText() == title.c_str()) return *window;
        m_user->Choose(title);
        return m_user->WaitForWindow(title);
    }
    CWnd& OpenBatch() { return OpenList("Batch Scan"); }

    void Push(CWnd& window, UINT button) {
        m_user->Click(m_user->Control(window, button));
        WaitForPicture(*m_user);
    }

    Order MakeOrder(const std::string& name) { return {name, Look(), GetTolerance()}; }
    Order& PickOrder() {
        const int row = Roll(static_cast<int>(m_orders.size()));
        std::fprintf(stderr, "   %s\n", m_orders[row].name.c_str());
        auto& table = dynamic_cast<CListCtrl&>(m_user->Control(OpenBatch(), 1001));
        table.EnsureVisible(row);
        CRect place;
        table.GetItemRect(row, &place);
        m_user->Click(table, {place.left + 60, place.CenterPoint().y});
        return m_orders[row];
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
    }

    // The pictures count from 0, and the places of a feeder from 1.
    void ExpectNumber(const std::string& what, const Fields& fields, int number) {
        double best = -1;
        int found = -1;
        for (int scene = 0; scene < kScenes; ++scene) {
            for (const double aspect : {1.0, 1.34, 1.5}) {
                const double likeness = CorrelateInAnyOrientation(fields, GetFieldsOfScene(scene, aspect));
                if (likeness <= best) continue;
                best = likeness;
                found = scene;
            }
        }
        EXPECT_EQ(found, number % kScenes) << "Broken: " << what << " shows another picture, " << best;
        std::fprintf(stderr, "   %s: %d (%.2f)\n", what.c_str(), found, best);
    }

    std::vector<Order> m_orders;
    int m_place = 0;
};

const RandomLab::Deed RandomLab::kDeeds[] = {
    {"preview", &RandomLab::Preview},
    {"save", &RandomLab::Save},
    {"type a size", &RandomLab::TypeSize},
    {"add to the batch", &RandomLab::Add},
    {"add to the batch", &RandomLab::Add},
    {"update a frame of the batch", &RandomLab::Update},
    {"show a frame of the batch", &RandomLab::Show},
    {"scan the batch", &RandomLab::ScanBatch},
    {"scan into raw files", &RandomLab::ScanRawFiles},
};

void RandomLab::ScanRawFiles() {
    CWnd& window = OpenList("Scan Qvx");
    const bool hasCrop = ShowsFilm() && View().HasCrop();
    const bool takesCrop = hasCrop && Roll(2);
    const Picture before = ShowsFilm() ? Look() : Picture();
    std::fprintf(stderr, "   %s\n", takesCrop ? "of the crop" : "of all pictures");
    m_user->Select(m_user->Control(window, ScanQvx::kCrop), takesCrop ? "Current Crop" : "Auto Detection");

    const std::string folder = "raw" + std::to_string(++m_files);
    fs::create_directory(HostInHome(folder));
    m_user->ExpectFileDialog({InHome(folder)});
    m_user->Select(m_user->Control(window, ScanQvx::kDestination), "Choose Location...");
    int first = 0, count = takesCrop ? 1 : m_material.pictures;
    if (HasFeeder()) {
        first = 1 + Roll(m_material.pictures - 2);
        count = 1 + Roll(3);
        std::fprintf(stderr, "   %d from %d\n", count, first);
        const int last = std::min(first + count - 1, m_material.pictures);
        count = last - first + 1;
        m_user->Enter(m_user->Control(window, ScanQvx::kFrom), "1");
        m_user->Enter(m_user->Control(window, ScanQvx::kTo), std::to_string(last));
        m_user->Enter(m_user->Control(window, ScanQvx::kFrom), std::to_string(first));
    }
    Push(window, ScanQvx::kScan);

    std::vector<std::string> files;
    for (const auto& entry : fs::directory_iterator(HostInHome(folder)))
        files.push_back(entry.path().filename());
    std::ranges::sort(files);
    EXPECT_EQ(files.size(), static_cast<std::size_t>(count)) << "Lost or Broken: raw files";
    for (std::size_t i = 0; i < files.size(); ++i) {
        m_user->Do([&] { Form().ShowImage(MakeFileSpec(InHome(folder + "/" + files[i]))); });
        WaitForPicture(*m_user);
        const Fields shown = Look().shown;
        if (takesCrop) {
            const double likeness = CorrelateInAnyOrientation(shown, before.shown);
            EXPECT_GT(likeness, 0.9) << "Broken: the raw file has another crop";
        } else {
            ExpectNumber(files[i], shown, first + static_cast<int>(i));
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
    Preview();
    for (int round = 0; round < kRounds; ++round) {
        for (int changes = ShowsFilm() ? Roll(3) : 0; changes > 0; --changes)
            Change();
        const Deed& deed = Pick(kDeeds);
        Perform(deed.name, [&] { (this->*deed.act)(); });
    }
    Perform("scan the last batch", [&] { ScanBatch(); });
}

TEST_F(RandomLab, DeliversWhatWasOrdered) {
    Connect([this](SimulatedDevices& devices) {
        ScannerSetup setup = m_material.scanner;
        for (int number = 0; number < kScenes; ++number)
            setup.scenes.push_back(std::make_shared<NumberedScene>(number));
        devices.Attach<CSimulatedScanner>(setup);
    });
    Run([&](User& user) { Work(user); });
}

}  // namespace
