// A seeded product photographer, who crops, sizes and turns pictures of several camera backs, looks at older
// ones, and shoots on. A small model says which part of the scene each picture shows and how many pixels its
// file gets. See `run` in this folder.
#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "engine/camera/camera.h"
#include "engine/capture/browser/thumbnail_job_options.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/setups/setup_handler.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/base/path.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/user_beside_work.h"
#include "simulators/back/bank_back.h"
#include "simulators/back/edition_back.h"
#include "simulators/scanner/simulated_scanner.h"
#include "tests/fuzz/random_user/numbered_scene.h"

namespace {

namespace fs = std::filesystem;

// Also the factor of the seed in `Work`, which keeps the random numbers of all starts apart.
constexpr int kStarts = 3;
// Deeds that are skipped for want of a picture count, too.
constexpr int kDeedsOfStart = 30;

// Left, top, right and bottom as fractions.
using Part = std::array<double, 4>;
// HasCrop compares with exactly these numbers, so whoever removes a crop has to put this back and
// not something close to it.
constexpr Part kWhole{0, 0, 1, 1};

// How a picture lies and what is saved of it.
struct Framing {
    // Of the sensor.
    Part part = kWhole;
    // In percent. 100 stands for the full size, and FitTo keeps it when the number of pixels
    // changes.
    double zoom = 100;
    // Before the crop was pulled in its shape, or 0.
    double zoomWithoutCrop = 0;
    // Tells a zoom that came with a setup from one that was typed, even if both are the same
    // number. GiveSetup replaces the first kind and may keep the second. `wasZoomOfSetup` belongs
    // to `zoomWithoutCrop` in the same way.
    bool isZoomOfSetup = false;
    bool wasZoomOfSetup = false;
    int resolution = 300;
    int rotation = 0;
    bool isMirrored = false;
    // A micro step, with twice the pixels on each side.
    bool isLarge = false;

    // Compares every field. `Work` uses it to see whether a deed has changed anything that could
    // be undone.
    bool operator==(const Framing&) const = default;
    bool HasCrop() const { return part != kWhole; }
    // Gives back the zoom from before the first pull: 50 % that became 40 % by pulling is 50 %
    // again. When nothing was pulled, the zoom stays.
    void RemoveCrop() {
        if (zoomWithoutCrop > 0) {
            zoom = zoomWithoutCrop;
            isZoomOfSetup = wasZoomOfSetup;
        }
        zoomWithoutCrop = 0;
        part = kWhole;
    }
    // Forgets the zoom from before a pull, so that a later RemoveCrop keeps the one chosen here.
    void ChooseZoom(double percent, bool isOfSetup = false) {
        zoom = percent;
        isZoomOfSetup = isOfSetup;
        zoomWithoutCrop = 0;
    }
    // Keeps the pixels of the output: 60 % of a single shot 1000 wide are 600, and so are 30 % of
    // the 2000 of a micro step. At 100 % the output doubles instead. Going there and back can lose
    // a zoom: 50 % of a large one becomes 100 %, which then stays 100 %. FitToType makes up for
    // that.
    void FitTo(bool large) {
        if (large == isLarge) return;
        const double scale = large ? 0.5 : 2;
        if (zoom != 100) zoom *= scale;
        if (zoomWithoutCrop != 100) zoomWithoutCrop *= scale;
        isLarge = large;
    }
    void Lie(const Framing& other) {
        rotation = other.rotation;
        isMirrored = other.isMirrored;
    }
    bool LiesAs(const Framing& other) const {
        return rotation == other.rotation && isMirrored == other.isMirrored;
    }
    // Mirrors first and then turns clockwise by quarters. At 90 degrees {0.1, 0.2, 0.5, 0.6}
    // becomes {0.4, 0.1, 0.8, 0.5}; left stays below right, and top below bottom.
    Part ToSeen(Part place) const {
        if (isMirrored) place = {1 - place[2], place[1], 1 - place[0], place[3]};
        for (int turned = 0; turned < rotation; turned += 90)
            place = {1 - place[3], place[0], 1 - place[1], place[2]};
        return place;
    }
    // Undoes ToSeen in the opposite order, turning back before mirroring. The example there, {0.4,
    // 0.1, 0.8, 0.5} at 90 degrees, gives {0.1, 0.2, 0.5, 0.6} again.
    Part ToSensor(Part place) const {
        for (int turned = 0; turned < rotation; turned += 90)
            place = {place[1], 1 - place[2], place[3], 1 - place[0]};
        if (isMirrored) place = {1 - place[2], place[1], 1 - place[0], place[3]};
        return place;
    }
};

// Goes to the notes and back as raw bytes, so it has to stay free of pointers and strings; that is
// why the name is an array.
struct Shot {
    char name[64] = {};
    int scene = 0;
    std::uint32_t serial = 0;
    int width = 0;
    int height = 0;
    Framing look;

    // As it is seen and saved.
    std::array<double, 2> GetOutput() const {
        // The middle half of a sensor 6000 wide gives 1500 pixels at 50 %, or 3000 with a micro
        // step. `part` is of the sensor, so the sides are swapped at the end for a picture that
        // lies at 90 or 270 degrees.
        const double scale = (look.isLarge ? 2 : 1) * look.zoom / 100;
        const double wide = (look.part[2] - look.part[0]) * width * scale;
        const double high = (look.part[3] - look.part[1]) * height * scale;
        return look.rotation % 180 ? std::array{high, wide} : std::array{wide, high};
    }
};

// Each deed does something in the program and the same to the model: to the Framing of the shown
// Shot, or to m_next, from which later shots are predicted. After each deed, Check compares the
// fields and the crop on the screen with the model, and Measure does so for saved files. A new
// deed that changes the picture has to update both sides, or the next Check fails.
class RandomProducts : public PictureUser {
protected:
    void Work(User& user, int start);

    // One or two, attached by the test. `Work` begins with the first.
    std::vector<CSimulatedBack*> m_backs;
    bool m_hasScanner = false;

private:
    enum BrowserControl : UINT {
        kGivesSetting = 1815,
        kSettingMode = 2069,
        kSettingSource = 2070,
        kSaveAll = 1258
    };
    // `isChange` allows an undo afterwards, and `needsPicture` has the deed skipped while nothing
    // is shown. The second follows the first unless it is given, so it has to be declared after
    // it.
    struct Deed {
        std::string name;
        void (RandomProducts::*act)();
        // Of the picture that is shown.
        bool isChange = false;
        bool needsPicture = isChange;
    };
    static const Deed kDeeds[];

    // ---- Changes

    void DrawNewCrop() {
        // The new crop begins between 0.02 and 0.26 and ends between 0.55 and 0.79 in both
        // directions, so it is at least 0.29 wide and high.
        const Part before = Framed().ToSeen(Framed().part);
        const auto pick = [this](double from) { return from + 0.01 * Roll(25); };
        Part drawn{pick(0.02), pick(0.02), pick(0.55), pick(0.55)};
        // One that begins in the former crop would move that.
        if (Framed().HasCrop() && drawn[0] > before[0] - 0.05 && drawn[1] > before[1] - 0.05) {
            Deselect();
            // Deselecting was a step of its own. One undo after the drawing leads back to the
            // picture without a crop, and not to the former crop.
            m_beforeChange = Framed();
        }
        Drag({drawn[0], drawn[1]}, {drawn[2], drawn[3]});
        // A new crop starts from the zoom that a former one had before it was pulled. It was drawn
        // on what is seen, but the model keeps it as a part of the sensor.
        Framed().RemoveCrop();
        Framed().part = Framed().ToSensor(drawn);
    }
    void PullCorner() {
        if (!Framed().HasCrop()) return;
        const bool isLocked = Form().IsSizeLocked();
        const Part before = ReadPart();
        const std::array<double, 2> output = Shown().GetOutput();
        // Doubled below, this pulls the corner to between 0.8 and 1.88 times the crop's width and
        // height. Drag keeps it inside the picture.
        const double end = 0.4 + 0.01 * Roll(55);
        // Where it is gripped lies in the picture, too.
        const CSize size = View().GetImageRect().Size();
        Drag({before[2] - 1.0 / size.cx, before[3] - 1.0 / size.cy},
             {before[0] + (before[2] - before[0]) * 2 * end, before[1] + (before[3] - before[1]) * 2 * end});
        // Where the corner ends up is read from the program; of the edges, just the left and top
        // ones are checked here, which must not move.
        const Part now = ReadPart();
        EXPECT_NEAR(now[0], before[0], kTolerance) << "Broken: pulled corner";
        EXPECT_NEAR(now[1], before[1], kTolerance) << "Broken: pulled corner";
        // With a locked size the zoom makes up for the new width: a crop pulled from 0.4 to 0.5
        // has the factor 0.8, so 50 % becomes 40 %, and 0.4 x 50 equals 0.5 x 40.
        const double factor = (before[2] - before[0]) / (now[2] - now[0]);
        Framed().part = Framed().ToSensor(now);
        if (!isLocked || std::abs(factor - 1) < 0.002) return;
        // The size that it is saved in stays.
        if (Framed().zoomWithoutCrop == 0) {
            // Kept at the first pull; further ones must not replace it, or removing the crop would
            // bring back a zoom from in between.
            Framed().zoomWithoutCrop = Framed().zoom;
            Framed().wasZoomOfSetup = Framed().isZoomOfSetup;
        }
        Framed().isZoomOfSetup = false;
        Framed().zoom *= factor;
        EXPECT_NEAR(Shown().GetOutput()[0], output[0], 0.01 * output[0] + 2)
            << "Broken: output of a pulled crop";
        // The factor comes from the width alone, so this is what tells whether the crop kept its
        // shape.
        EXPECT_NEAR(Shown().GetOutput()[1], output[1], 0.01 * output[1] + 2)
            << "Broken: output of a pulled crop";
    }
    void MoveCrop() {
        if (!Framed().HasCrop()) return;
        Part seen = Framed().ToSeen(Framed().part);
        const Fraction middle{(seen[0] + seen[2]) / 2, (seen[1] + seen[3]) / 2};
        // The first product is the new left edge within the room that the crop leaves, and the
        // last term makes it a distance. A crop from 0.2 to 0.6 has a room of 0.6; half of it puts
        // the left edge at 0.3, which is a move by 0.1. So the crop stays inside the picture.
        const double x = (1 - seen[2] + seen[0]) * 0.01 * Roll(100) - seen[0],
                     y = (1 - seen[3] + seen[1]) * 0.01 * Roll(100) - seen[1];
        Drag(middle, {middle.x + x, middle.y + y});
        seen = {seen[0] + x, seen[1] + y, seen[2] + x, seen[3] + y};
        Framed().part = Framed().ToSensor(seen);
    }
    void Deselect() {
        if (!Framed().HasCrop()) return;
        Choose("Edit > Deselect");
        Framed().RemoveCrop();
    }
    void TypeZoom() {
        const int zoom = 20 + Roll(80);
        Enter(FormItem::kZoom, std::to_string(zoom));
        // Typing the number that the field shows already changes nothing: 36.6 stays 36.6 when 37
        // is typed, and a zoom of the setup stays one.
        if (zoom != std::lround(Framed().zoom)) Framed().ChooseZoom(zoom);
    }
    // Without a locked size, nothing is typed.
    void TypeWidth() {
        if (!Form().IsSizeLocked()) return;
        const std::string width = ChooseWidth();
        Enter(FormItem::kWidth, width);
        FollowWidth(width);
    }
    std::string ChooseWidth() {
        // Read before anything is typed, for FollowWidth.
        m_formerWidth = Form().GetDlgItemText(FormItem::kWidth).String();
        // Output divided by zoom is the width of one percent, so this is the width at 20 to 99 %:
        // 1500 pixels at 50 % are 30 for each, and 40 % are 1200. At 300 dpi that is typed as
        // 10.16 centimetres.
        const double width = Shown().GetOutput()[0] / Framed().zoom * (20 + Roll(80));
        std::array<char, 16> text{};
        std::snprintf(text.data(), text.size(), m_unit == kPixels ? "%.0f" : "%.2f", width * GetUnit());
        return text.data();
    }
    void FollowWidth(const std::string& width) {
        // The same text again is no change, although its rounded number would give a slightly
        // different zoom.
        if (width == m_formerWidth) return;
        // Goes by the typed text, with its rounding, and not by the width that was meant. "10.16"
        // centimetres at 300 dpi are 1200 pixels again, which takes an output of 1500 at 50 % to
        // 40 %.
        Framed().ChooseZoom(Framed().zoom * std::stod(width) / GetUnit() / Shown().GetOutput()[0]);
    }
    // Of a pixel.
    double GetUnit() {
        // At 300 dpi a pixel is 2.54 / 300 centimetres or 1 / 300 inch. Pixels are multiplied by
        // this to fill a field, and what a field holds is divided by it.
        return m_unit == kPixels ? 1 : (m_unit == kCentimetres ? 2.54 : 1) / Framed().resolution;
    }
    void ChooseResolution() {
        constexpr const char* resolutions[] = {"72", "200", "300", "400"};
        const std::string resolution = Pick(resolutions);
        Select(FormItem::kResolution, resolution);
        // Modify may have given it a larger size than the camera's highest.
        if (Framed().resolution != std::stoi(resolution)) Framed().zoom = std::min(Framed().zoom, 200.0);
        // The zoom stays otherwise, so the file keeps its pixels while its size in centimetres or
        // inches changes.
        Framed().resolution = std::stoi(resolution);
    }
    void TurnShown() {
        const int degrees = Roll(2) ? 90 : 270;
        Press(*m_user, degrees == 90 ? FormItem::kRotateRight : FormItem::kRotateLeft);
        FollowTurn((Framed().rotation + degrees) % 360, Framed().isMirrored);
    }
    void MirrorShown() {
        Press(*m_user, FormItem::kMirror);
        // The model mirrors before it turns, but the button mirrors what is seen. At a quarter
        // turn that takes another half turn: 90 becomes 270, while 0 and 180 stay.
        FollowTurn((Framed().rotation + (Framed().rotation % 180 ? 180 : 0)) % 360, !Framed().isMirrored);
    }
    // An older one says nothing of how the camera is held, unless it is put upright that lay as the next
    // ones.
    void FollowTurn(int rotation, bool isMirrored) {
        Framed().rotation = rotation;
        Framed().isMirrored = isMirrored;
        const Framing upright{};
        if (!m_isOpened) m_next.Lie(Framed());
        // An older picture opened at 90 degrees while the next ones lie at 90, too, takes them
        // along when it is turned back to 0. Turned to 180, it leaves them alone.
        if (m_isOpened && Framed().LiesAs(upright) && m_next.LiesAs(m_asOpened)) m_next.Lie(upright);
    }

    void ChooseSetup() {
        const std::string setup = Roll(2) ? "Standard Camera" : kSetup;
        Select(FormItem::kSetupCombo, setup);
        // With an older picture shown, the setup also goes to what is kept for the next one, which
        // loses its crop. The shown picture keeps its own.
        if (m_isOpened) m_next.RemoveCrop();
        for (Framing* framing : {&Framed(), &m_next}) {
            // For a picture just taken, m_next needs nothing: its zoom and resolution are replaced
            // by KeepOwn or a shot before they count.
            if (framing == &m_next && !m_isOpened) continue;
            framing->ChooseZoom(setup == kSetup ? kZoomOfSetup : 100, true);
            framing->resolution = 300;
        }
    }
    // `Work` calls this only after a change that altered the framing, with m_beforeChange and
    // m_nextBeforeChange as they were before it. Half of the time the change stays undone.
    void UndoChange() {
        const Framing after = Framed(), nextAfter = m_next;
        Choose("Edit > Undo");
        TakeBack(m_beforeChange, m_nextBeforeChange);
        Check();
        if (Roll(2)) return;
        Choose("Edit > Redo");
        TakeBack(after, nextAfter);
        Check();
    }
    // An older one that is turned back has no more to say of the next ones.
    void TakeBack(const Framing& framing, Framing next) {
        Framed() = framing;
        // `next` is a copy, so that its position can be replaced. For an older picture the present
        // position of m_next stays; otherwise it follows the picture that is brought back.
        next.Lie(m_isOpened ? m_next : framing);
        m_next = next;
    }

    // ---- Other deeds

    // Without leaving the field.
    void TypeWidthAndShoot() {
        if (!Form().IsSizeLocked()) return;
        const std::string width = ChooseWidth();
        std::fprintf(stderr, "   %s\n", width.c_str());
        m_user->Click(m_user->Control(Form(), FormItem::kWidth));
        m_user->Press('A', User::kControl);
        m_user->Type(width);
        // The width counts for the next shot although the field wasn't left, so the model has it
        // before TakeShot predicts.
        FollowWidth(width);
        // Who is still typing means the next picture.
        const bool isAtCamera = Roll(2);
        m_user->WaitUntil([] { return !IsUserInAMove(700); });
        std::fprintf(stderr, "   at the camera: %d\n", isAtCamera);
        TakeShot(isAtCamera);
    }
    // Gives others the settings of the shown picture, or a setup.
    void Modify() {
        const std::vector<int> chosen = SelectShots(3);
        m_user->Do([] { Form().GetThumbnailHandler()->GetJobOptions().m_GroupOpen.fill(true); });
        CWnd& browser = Open("Thumbnails");
        m_user->Click(m_user->Control(browser, "Modify..."));
        CWnd& dialog = m_user->WaitForWindow("Modify");
        m_user->Click(m_user->Control(dialog, kGivesSetting));
        m_user->Select(m_user->Control(dialog, kSettingMode),
                       Roll(2) ? "Add Default Setting" : "Update Default Setting");
        constexpr const char* sources[] = {"Current", "Current", "Standard Camera", kSetup};
        const std::string source = Pick(sources);
        m_user->Select(m_user->Control(dialog, kSettingSource), source);
        // Has to be set before OK is clicked, because the message boxes that follow are answered
        // by it.
        m_replacesCrops = Roll(2);
        std::fprintf(stderr, "   %s, replaces crops: %d\n", source.c_str(), m_replacesCrops);
        m_user->Click(m_user->Control(dialog, IDOK));
        FinishInBrowser(browser);
        // It is shown anew with its new setting.
        if (std::ranges::count(chosen, m_shown) > 0) {
            // Before m_isOpened is set, as KeepOwn does nothing for an opened picture. Afterwards
            // m_next holds the settings of the picture that was just taken.
            KeepOwn();
            m_beforeShotBetween.reset();
            m_isOpened = true;
            m_asOpened = Framed();
        }
        // The shown picture is where "Current" comes from, and GiveShown passes over it, so the
        // order of the shots doesn't matter.
        for (const int shot : chosen)
            source == "Current" ? GiveShown(m_shots[shot], m_replacesCrops)
                                : GiveSetup(m_shots[shot].look, source);
    }
    void GiveShown(Shot& shot, bool replacesCrop) {
        if (&shot == &Shown()) return;
        const Framing own = shot.look, shown = Framed();
        shot.look = shown;
        // A picture keeps how it lies, whatever settings it is given. The size of the capture can
        // be copied along, as SelectShots leaves only shots that are as large as the shown one.
        shot.look.Lie(own);
        // Whole ones always get a crop. Another size is asked about like another crop.
        if (replacesCrop || (!own.HasCrop() && shown.HasCrop())) return;
        shot.look.part = own.part;
        // The size stays as it was typed.
        const bool isScaled = m_unit != kPixels && (own.HasCrop() || own.zoom != 100);
        // In centimetres or inches the printed size stays: 60 % at 300 dpi becomes 40 % at 200
        // dpi. In pixels the zoom itself stays.
        shot.look.zoom = own.zoom * (isScaled ? 1.0 * shown.resolution / own.resolution : 1);
        shot.look.zoomWithoutCrop = own.zoomWithoutCrop;
    }
    // The size that it was given stays as it is read, in pixels or centimetres, unless the setup has one,
    // too.
    void GiveSetup(Framing& look, const std::string& setup) {
        constexpr int resolution = 300;
        // 40 % at 200 dpi becomes 60 % at 300 dpi, which prints as large as before. The full size
        // isn't scaled.
        if (m_unit != kPixels && look.zoom != 100) look.zoom *= 1.0 * resolution / look.resolution;
        look.resolution = resolution;
        const bool hasOwnSize = look.zoom != 100 && !look.isZoomOfSetup;
        // The size of the setup is taken when the picture has none of its own. Against a typed one
        // it wins only if the setup is kSetup and the question about it is answered with yes.
        if (!hasOwnSize || (setup == kSetup && m_replacesCrops))
            look.ChooseZoom(setup == kSetup ? kZoomOfSetup : 100, true);
        // One that was typed before the crop was pulled is given up.
        if (look.zoomWithoutCrop != 100 && look.zoomWithoutCrop != kZoomOfSetup) look.zoomWithoutCrop = 0;
    }
    static bool IsSame(const Part& one, const Part& other) {
        return std::ranges::equal(one, other, [](double a, double b) { return std::abs(a - b) < 0.004; });
    }

    void ChooseType() {
        // Other backs have no choice of type.
        if (!dynamic_cast<const CSimulatedBankBack*>(m_back)) return;
        m_takesLarge = !m_takesLarge;
        Select(kTypeCombo, m_takesLarge ? "Micro Step" : "Single Shot");
        // With a picture shown, nothing is done here: TakeShot fits the prediction to the type.
        if (m_shown < 0) m_next.FitTo(m_takesLarge);
    }
    void Shoot() { TakeShot(false); }
    void ShootAtCamera() { TakeShot(true); }
    void LookAtOlder() {
        if (m_shots.empty()) return;
        Show(Roll(static_cast<int>(m_shots.size())));
    }
    void TakeOtherBack() {
        if (m_backs.size() < 2) return;
        // Comes first, as the name, the preparation and FollowDevice all go by m_back.
        m_back = m_backs[m_back == m_backs[0] ? 1 : 0];
        ChooseDevice(*m_user, GetName(*m_back), kDeviceModel);
        PrepareBack(*m_user, false);
        FollowDevice();
    }
    // The model takes no note of what is done with the scanner. Back at the camera, FollowDevice
    // looks whether a picture is left and goes on from there.
    void ScanBetween() {
        if (!m_hasScanner) return;
        ChooseDevice(*m_user, "Film scanner");
        if (Roll(2)) Press(*m_user, kCaptureButton);
        if (Roll(2) && View().HasImage()) DrawCrop();
        ChooseDevice(*m_user, GetName(*m_back), kDeviceModel);
        PrepareBack(*m_user, false);
        FollowDevice();
    }
    void Save() {
        // It takes long.
        if (Framed().isLarge) return;
        const std::string name = "saved" + std::to_string(++m_files) + ".tif";
        SaveAs(*m_user, name);
        Measure(name, Shown());
    }
    void SaveFromThumbnails() {
        if (m_shown >= 0 && Framed().isLarge) return;
        const std::vector<int> chosen = SelectShots(2);
        // Without a shown picture there are no other settings to give, and Shown() would throw
        // below.
        const bool hasOwnSettings = Roll(3) || m_shown < 0;
        std::fprintf(stderr, "   own settings: %d\n", hasOwnSettings);
        m_user->Do(
            [&] { Form().GetThumbnailHandler()->GetSaveOptions().m_bIndividualSettings = hasOwnSettings; });
        CWnd& browser = Open("Thumbnails");
        m_user->Click(m_user->Control(browser, "Save..."));
        CWnd& dialog = m_user->WaitForWindow("Batch save");
        // Each batch gets a folder, because its files are named after the shots and would meet
        // those of an earlier one.
        const std::string place = "batch" + std::to_string(++m_files);
        fs::create_directory(HostInHome(place));
        m_user->ExpectFileDialog({InHome(place)});
        m_user->Click(m_user->Control(dialog, kSaveAll));
        FinishInBrowser(browser);
        for (const int index : chosen) {
            // A copy, since the settings are lent for this file and the shot keeps its own.
            // GiveShown knows the shown picture by its address, which a copy doesn't have, so the
            // index is compared here.
            Shot shot = m_shots[index];
            if (!hasOwnSettings && index != m_shown) GiveShown(shot, true);
            Measure(place + "/" + fs::path(shot.name).stem().string() + ".tif", shot);
        }
    }
    // All of one size.
    std::vector<int> SelectShots(int most) {
        // Needs at least one shot, as Roll divides by their number; `Work` takes one before any
        // deed.
        std::vector<int> chosen{m_shown >= 0 && Roll(2) ? m_shown : Roll(static_cast<int>(m_shots.size()))};
        // Copied before the sorting below, which may put another shot in front.
        const Shot first = m_shots[m_shown >= 0 ? m_shown : chosen[0]];
        for (int count = 0; count < most; ++count)
            chosen.push_back(Roll(static_cast<int>(m_shots.size())));
        // `unique` removes equal neighbours only, so the list has to be sorted.
        std::ranges::sort(chosen);
        chosen.erase(std::unique(chosen.begin(), chosen.end()), chosen.end());
        std::erase_if(chosen, [&](int shot) {
            return m_shots[shot].width != first.width || m_shots[shot].look.isLarge != first.look.isLarge;
        });
        // Happens only while a picture is shown, so the index is valid: otherwise `first` came
        // from the list and is still in it.
        if (chosen.empty()) chosen.push_back(m_shown);
        CThumbnailHandlerPC& folder = *Form().GetThumbnailHandler();
        for (std::int32_t image = 0; image < folder.GetImageCount(); ++image) {
            const std::string name = folder.GetImage(image)->GetFileSpec().GetName();
            // Found by name, as the folder needn't have the order of m_shots. The others are
            // deselected by the same call.
            folder.SetSelected(
                image, std::ranges::any_of(chosen, [&](int shot) { return name == m_shots[shot].name; }));
        }
        folder.UpdateControls();
        for (const int shot : chosen)
            std::fprintf(stderr, "   %s\n", m_shots[shot].name);
        return chosen;
    }
    void FinishInBrowser(CWnd& browser) {
        m_user->WaitUntilIdle();
        // The tasks have to end before the window is closed and the files are measured.
        m_user->WaitUntil([] { return !Flow().GetTaskManager().HasOpenTasks(); });
        m_user->Do([&browser] { browser.SendMessage(WM_CLOSE); });
        WaitForPicture(*m_user);
    }

    // ---- What they are made of

    static constexpr double kTolerance = 0.008;

    // Throws while m_shown is -1, so deeds that can run without a picture have to ask first.
    Shot& Shown() { return m_shots.at(m_shown); }
    // A reference into m_shots: what is changed here stays with the shot when another one is
    // shown.
    Framing& Framed() { return Shown().look; }

    static const char* GetName(const CSimulatedBack& back) {
        return dynamic_cast<const CSimulatedBankBack*>(&back) ? "Solvane" : "MarloRuk";
    }

    // Takes fractions of the whole picture as it is seen. In one 1000 wide and scrolled by 200,
    // 0.5 is at 300 in the view. Points outside are moved to its edge.
    void Drag(Fraction from, Fraction to) {
        const CSize size = View().GetImageRect().Size();
        const CPoint scrolled = View().GetScrollPosition();
        const auto place = [&](Fraction point) {
            return CPoint(
                static_cast<int>(std::lround(std::clamp(point.x, 0.0, 0.999) * size.cx)) - scrolled.x,
                static_cast<int>(std::lround(std::clamp(point.y, 0.0, 0.999) * size.cy)) - scrolled.y);
        };
        m_user->Drag(View(), place(from), place(to));
        WaitForPicture(*m_user);
    }
    void Enter(UINT field, const std::string& number) {
        std::fprintf(stderr, "   %s\n", number.c_str());
        m_user->Enter(m_user->Control(Form(), field), number);
        WaitForPicture(*m_user);
    }

    void Show(int shot) {
        std::fprintf(stderr, "   %s\n", m_shots[shot].name);
        const CFileSpec file = MakeFileSpec(InHome("Pictures") + "\\Scratchpad\\" + m_shots[shot].name);
        m_user->Do([&] { EXPECT_TRUE(Form().ShowImage(file)); });
        WaitForPicture(*m_user);
        // Has to come before m_shown changes, as it reads the picture that is being left. It may
        // still use m_beforeShotBetween, which is therefore dropped afterwards.
        KeepOwn();
        m_beforeShotBetween.reset();
        m_shown = shot;
        m_isOpened = true;
        m_asOpened = Framed();
    }
    // What the next picture has when none is shown.
    void KeepOwn() {
        // An opened picture doesn't replace what was kept from the last one taken.
        if (m_shown < 0 || m_isOpened) return;
        m_next = Framed();
        FitToType(m_next, m_takesLarge, false);
    }
    // What a shot at the camera has no room for comes back with the next one of the chosen type.
    void FitToType(Framing& next, bool isLarge, bool isBetween) {
        const Framing before = next;
        next.FitTo(isLarge);
        const bool hasOtherSize = before.isLarge != isLarge;
        // Applies when nothing was changed since the shot at the camera. A micro step at 50 %
        // leads to a single shot at 100 %, and FitTo alone would make the next micro step 100 % as
        // well; this brings back the 50 %.
        if (hasOtherSize && m_beforeShotBetween && before.part == m_beforeShotBetween->part &&
            before.zoom == m_zoomBetween && before.resolution == m_beforeShotBetween->resolution) {
            next = *m_beforeShotBetween;
            next.Lie(before);
        }
        // The first shot at the camera of another size keeps what it replaces. Further ones of the
        // same size leave that alone, and any other shot drops it.
        if (isBetween && hasOtherSize && !m_beforeShotBetween) {
            m_beforeShotBetween = before;
            m_zoomBetween = next.zoom;
        } else if (!isBetween || hasOtherSize) {
            m_beforeShotBetween.reset();
        }
    }

    // The next picture has what is shown, if that is of the same back, and lies as the last one of this back.
    Framing PredictNext() {
        // On a back other than the last one, the picture is expected upright and not mirrored.
        const bool isSameBack = m_lastBack == m_back->GetSerial();
        Framing next = m_shown < 0 ? m_next : Framed();
        next.Lie(isSameBack ? m_next : Framing());
        if (m_shown < 0 ? isSameBack : Shown().serial == m_back->GetSerial()) return next;
        // A crop doesn't go to another back, nor does the zoom that came with it: a crop at 60 %
        // becomes the whole at 100 %. A whole picture at 60 % keeps its 60 %.
        if (next.HasCrop()) next.ChooseZoom(100);
        next.part = kWhole;
        return next;
    }
    void TakeShot(bool isAtCamera) {
        // Predicted before the shot, while the former picture and m_next still tell what it will
        // get.
        Shot shot{.scene = Roll(6), .serial = m_back->GetSerial(), .look = PredictNext()};
        shot.width = m_back->GetSensorModel().optics.width;
        shot.height = m_back->GetSensorModel().optics.height;
        // The button on the camera gives a single shot, whatever type is chosen.
        FitToType(shot.look, m_takesLarge && !isAtCamera, isAtCamera);
        m_back->SetScene(std::make_shared<NumberedScene>(shot.scene));
        // The shutter is pressed outside the program, so a new picture is known by a name that
        // differs from this one.
        const CFileSpec before = Flow().GetCurrentImageSpec();
        if (isAtCamera) {
            m_back->PressShutter();
            m_user->WaitUntil([&] {
                return !CBusyLock::IsBusy() && View().HasImage() &&
                       !Flow().GetCurrentImageSpec().IsEqual(before);
            });
            // Nobody sees it and clicks for it in less.
            const std::uint64_t shown = GetTickCount64();
            m_user->WaitUntil([shown] { return GetTickCount64() - shown > 350; });
            WaitForPicture(*m_user);
        } else {
            Press(*m_user, kCaptureButton);
        }
        // The array is filled with zeros and its last place is left out, so the name ends properly
        // even if it is cut.
        std::strncpy(shot.name, Flow().GetCurrentImageSpec().GetName().c_str(), sizeof shot.name - 1);
        std::fprintf(stderr, "   %s\n", shot.name);
        m_shots.push_back(shot);
        m_shown = static_cast<int>(m_shots.size()) - 1;
        m_isOpened = false;
        // From here on, the next ones lie as this one, until it is turned or another back is used.
        m_next = shot.look;
        m_lastBack = shot.serial;
    }
    // The picture may be gone.
    void FollowDevice() {
        if (!View().HasImage()) {
            std::fprintf(stderr, "   no picture\n");
            // Reads the picture's framing, so it has to come before m_shown is cleared.
            KeepOwn();
            m_shown = -1;
        }
        // `PrepareBack` chooses that type.
        m_takesLarge = false;
        if (m_shown < 0) m_next.FitTo(false);
        // A back begins anew when another one was used.
        if (m_shown >= 0) return;
        // Compares with the back used last, so m_lastBack may change only afterwards.
        m_next = PredictNext();
        m_lastBack = m_back->GetSerial();
    }

    // Of the picture, as it is seen.
    static Part ReadPart() {
        // Gives exactly kWhole without a crop, which is also what the model has then.
        if (!View().HasCrop()) return kWhole;
        const CRect crop = View().GetCropTracker()->GetRect();
        const CSize whole = View().GetImageRect().Size();
        return {1.0 * crop.left / whole.cx, 1.0 * crop.top / whole.cy, 1.0 * crop.right / whole.cx,
                1.0 * crop.bottom / whole.cy};
    }
    void Check() {
        if (m_shown < 0) return;
        const std::array<double, 2> expected = Shown().GetOutput();
        const Part seen = Framed().ToSeen(Framed().part), now = ReadPart();
        const auto read = [](UINT item) { return std::stod(Form().GetDlgItemText(item).String()); };
        // The fields are in the chosen unit and are turned into pixels for the comparison with
        // GetOutput.
        const std::array size{read(FormItem::kWidth) / GetUnit(), read(FormItem::kHeight) / GetUnit()};
        const Framing shown{.zoom = read(FormItem::kZoom),
                            .resolution = static_cast<int>(read(FormItem::kResolution)),
                            .rotation = GetImageDescription()->GetRotation(),
                            .isMirrored = GetImageDescription()->GetMirror()};
        const auto isNear = [](double one, double other, double tolerance) {
            return std::abs(one - other) <= tolerance;
        };
        // The field tells no more than the camera's highest.
        bool isRight =
            isNear(shown.zoom, std::min(Framed().zoom, 200.0), 1) && shown.resolution == Framed().resolution;
        for (int edge = 0; edge < 4; ++edge)
            isRight &= isNear(seen[edge], now[edge], kTolerance);
        // Of 1000 pixels, 24 may be missing, as the fields and the crop on the screen are rounded.
        for (int side = 0; side < 2; ++side)
            isRight &= isNear(size[side], expected[side], 4 + 0.02 * expected[side]);
        isRight &= shown.LiesAs(Framed());
        // Ends the deeds of this start, since each later check would fail for the same reason.
        m_isRight &= isRight;
        const auto describe = [](const Part& part, const std::array<double, 2>& pixels, const Framing& look) {
            return testing::PrintToString(part) + " in " + testing::PrintToString(pixels) + " at " +
                   std::to_string(look.zoom) + " %, " + std::to_string(look.resolution) + " dpi, turned by " +
                   std::to_string(look.rotation) + (look.isMirrored ? ", mirrored" : "");
        };
        EXPECT_TRUE(isRight) << "Broken: " << Shown().name << " shows " << describe(now, size, shown)
                             << "; expected " << describe(seen, expected, Framed());
    }
    static double Compare(const Fields& saved, const Shot& shot, const Part& part) {
        const double width = shot.width, height = shot.height;
        // The scene fills the sensor.
        const double unit = std::max({std::min(width, height), width / 1.5, height});
        // The file lies as the picture is seen, so its fields are placed there and each point is
        // then taken back to the sensor.
        const Part seen = shot.look.ToSeen(part);
        return Correlate(saved, GetFieldsOfScene(shot.scene, [&](Fraction point) {
                             // The fields of a file leave its edge out, too.
                             const double x = seen[0] + (0.02 + 0.96 * point.x) * (seen[2] - seen[0]);
                             const double y = seen[1] + (0.02 + 0.96 * point.y) * (seen[3] - seen[1]);
                             // A point is passed as a part without extent, whose first two numbers
                             // are the point again.
                             const Part place = shot.look.ToSensor({x, y, x, y});
                             return ScenePoint{static_cast<float>(0.75 + (place[0] - 0.5) * width / unit),
                                               static_cast<float>(0.5 + (place[1] - 0.5) * height / unit)};
                         }));
    }
    // A part of the scene fits a file best when it is the right one.
    void Measure(const std::string& name, const Shot& shot) {
        Picture picture;
        ReadFile(name, picture);
        const std::array<double, 2> expected = shot.GetOutput();
        EXPECT_NEAR(picture.size.cx, expected[0], 3 + 0.01 * expected[0]) << "Broken: width of " << name;
        EXPECT_NEAR(picture.size.cy, expected[1], 3 + 0.01 * expected[1]) << "Broken: height of " << name;
        const auto rate = [&](const Part& part) { return Compare(picture.saved, shot, part); };
        // Tries to improve the expected part by moving one edge at a time, with smaller and
        // smaller steps, and keeps each move that fits better. An edge gets as far as 0.07 from
        // where it was. If that helps by 0.04 or more, the file shows another part than the model
        // says.
        Part best = shot.look.part;
        double likeness = rate(best);
        const double first = likeness;
        for (const double step : {0.04, 0.02, 0.01}) {
            for (int edge = 0; edge < 4; ++edge) {
                for (const double move : {-step, step}) {
                    Part other = best;
                    other[edge] += move;
                    const double now = rate(other);
                    if (now > likeness) likeness = now, best = other;
                }
            }
        }
        std::fprintf(stderr, "   %s: %.3f, %.3f\n", name.c_str(), first, likeness);
        EXPECT_GT(first, 0.85) << "Broken: " << name << " of " << shot.name;
        EXPECT_LT(likeness - first, 0.04) << "Broken: " << name << " shows " << testing::PrintToString(best)
                                          << " for " << testing::PrintToString(shot.look.part);
    }

    // Without notes, as in the first start, the reads fail and everything keeps its initial value.
    // The order is that of WriteNotes, and the shots go on to the end of the file.
    void ReadNotes() {
        std::ifstream notes(HostInHome("notes"), std::ios::binary);
        notes.read(reinterpret_cast<char*>(&m_next), sizeof m_next);
        notes.read(reinterpret_cast<char*>(&m_lastBack), sizeof m_lastBack);
        for (Shot shot; notes.read(reinterpret_cast<char*>(&shot), sizeof shot);)
            m_shots.push_back(shot);
    }
    // Writes bytes as they lie in memory, so they can be read only by a program with the same
    // Framing and Shot.
    void WriteNotes() {
        std::ofstream notes(HostInHome("notes"), std::ios::binary);
        Framing next = PredictNext();
        // After a restart the next picture lies upright, whatever the last one did.
        next.Lie({});
        FitToType(next, m_takesLarge, false);
        notes.write(reinterpret_cast<const char*>(&next), sizeof next);
        // The back in use now, and not m_lastBack, as PredictNext has already allowed for a change
        // of backs.
        const std::uint32_t back = m_back->GetSerial();
        notes.write(reinterpret_cast<const char*>(&back), sizeof back);
        notes.write(reinterpret_cast<const char*>(m_shots.data()),
                    std::ssize(m_shots) * std::streamsize(sizeof(Shot)));
    }

    // Added by the first start. The later ones choose it, too, and count on the program having
    // kept it.
    static constexpr const char* kSetup = "Catalogue";
    // A zoom of 37 can also be typed, so it alone doesn't tell that it is the setup's.
    static constexpr int kZoomOfSetup = 37;
    // `Work` makes one from a remainder of three, so the values have to stay 0 to 2.
    enum Unit : std::int8_t { kCentimetres, kInches, kPixels };
    // Static, because the function that answers the message boxes captures nothing.
    static inline bool m_replacesCrops = false;
    // Set to false by Check, and ends the loop in `Work`.
    bool m_isRight = true;
    Unit m_unit = kPixels;
    std::string m_formerWidth;
    // The type that is chosen in the program. Shots at the camera pass over it.
    bool m_takesLarge = false;
    // The framing that a shot at the camera of another size replaced, with m_zoomBetween as the
    // zoom which that shot got instead. FitToType sets and uses both.
    std::optional<Framing> m_beforeShotBetween;
    double m_zoomBetween = 0;
    // Set before each deed while a picture is shown, and again by DrawNewCrop when it deselects
    // first.
    Framing m_beforeChange;
    Framing m_nextBeforeChange;
    CSimulatedBack* m_back = nullptr;
    std::vector<Shot> m_shots;
    // An index into m_shots, or -1 while the view has no picture.
    int m_shown = -1;
    // Not just taken.
    bool m_isOpened = false;
    // Only how it lies is used, by FollowTurn.
    Framing m_asOpened;
    // How it lies, and the rest while no picture is shown.
    Framing m_next;
    std::uint32_t m_lastBack = 0;
};

// Deeds that are listed more than once are picked more often: "shoot" has three of the 25 places.
// A deed that changes something beside the picture's framing isn't marked as a change, as
// UndoChange couldn't follow it.
const RandomProducts::Deed RandomProducts::kDeeds[] = {
    {"draw a crop", &RandomProducts::DrawNewCrop, true},
    {"draw a crop", &RandomProducts::DrawNewCrop, true},
    {"pull a corner", &RandomProducts::PullCorner, true},
    {"move the crop", &RandomProducts::MoveCrop, true},
    {"deselect", &RandomProducts::Deselect, true},
    {"type a zoom", &RandomProducts::TypeZoom, true},
    {"type a width", &RandomProducts::TypeWidth, true},
    {"choose a resolution", &RandomProducts::ChooseResolution, true},
    {"turn", &RandomProducts::TurnShown, true},
    {"mirror", &RandomProducts::MirrorShown, true},
    {"choose a setup", &RandomProducts::ChooseSetup, true},
    {"shoot", &RandomProducts::Shoot},
    {"shoot", &RandomProducts::Shoot},
    {"shoot", &RandomProducts::Shoot},
    {"type a width and shoot", &RandomProducts::TypeWidthAndShoot, false, true},
    {"modify", &RandomProducts::Modify, false, true},
    {"modify", &RandomProducts::Modify, false, true},
    {"shoot at the camera", &RandomProducts::ShootAtCamera},
    {"choose a type", &RandomProducts::ChooseType},
    {"look at an older picture", &RandomProducts::LookAtOlder},
    {"look at an older picture", &RandomProducts::LookAtOlder},
    {"take the other back", &RandomProducts::TakeOtherBack},
    {"use the scanner", &RandomProducts::ScanBetween},
    {"save", &RandomProducts::Save, false, true},
    {"save from the thumbnails", &RandomProducts::SaveFromThumbnails},
};

void RandomProducts::Work(User& user, int start) {
    m_user = &user;
    // Seed 5 gives 15, 16 and 17, and seed 6 goes on with 18.
    m_random.seed(kStarts * GetSeed() + start);
    m_files = 100 * start;
    m_back = m_backs[0];
    ReadNotes();
    // PrepareBack chooses the single shot, so what the last start noted for a micro step has to be
    // fitted.
    m_next.FitTo(false);
    // Made once and kept for later calls. Boxes without a choice of yes and no get OK; questions
    // about replacing a crop or a size go by what Modify rolled.
    static const MessageBoxAnswers answers([](const MessageBoxRequest& request) {
        std::fprintf(stderr, "   box %s\n", request.text.String().c_str());
        const UINT buttons = request.type & MB_TYPEMASK;
        if (buttons != MB_YESNO && buttons != MB_YESNOCANCEL) return int(IDOK);
        if (request.text.Find("in full size") >= 0) return int(IDNO);
        return m_replacesCrops || request.text.Find("without a crop") >= 0 ? int(IDYES) : int(IDNO);
    });
    // Three starts go through all units: seed 4 gives inches, pixels and centimetres.
    m_unit = static_cast<Unit>((GetSeed() + start) % 3);
    user.Do([this] {
        GetApp()->GetPreferences()->SetMeasureUnit(m_unit);
        Form().UpdateFromImageSetting(true);
    });
    ChooseDevice(user, GetName(*m_back), kDeviceModel);
    PrepareBack(user, false);
    if (start == 0) {
        user.Do([] {
            CImageDescription description;
            description.SetZoom(kZoomOfSetup);
            std::int32_t id = -1;
            GetApp()->GetSetups()->AddSetup(kSetup, *GetImageCorrection(), description, id);
            Form().ReloadSetupList(false);
        });
    }
    // Gives the deeds a picture to work on and m_shots its first entry.
    Shoot();
    Check();
    // Those that are named, to find out which of them a fault needs.
    const std::string names = GetVariable("PLAN", "");
    // PLAN holds names from kDeeds, written exactly as there and separated by commas. Picking uses
    // up a random number and a plan doesn't, so the same deeds roll other numbers than in the run
    // they were taken from.
    std::istringstream plan(names);
    for (int count = 0; count < kDeedsOfStart && m_isRight; ++count) {
        std::string name;
        if (!names.empty() && !std::getline(plan, name, ',')) break;
        const Deed& deed = names.empty() ? Pick(kDeeds) : *std::ranges::find(kDeeds, name, &Deed::name);
        if (m_shown < 0 && deed.needsPicture) continue;
        SCOPED_TRACE(std::to_string(m_steps + 1) + ": " + deed.name);
        // Has to be noted before the deed, for the comparison below and for the undo.
        if (m_shown >= 0) m_beforeChange = Framed();
        m_nextBeforeChange = m_next;
        Perform(deed.name.c_str(), [&] { (this->*deed.act)(); });
        Check();
        // Without a real change, Undo would take back an earlier step that the model has no record
        // of. One in four changes is undone.
        if (deed.isChange && Framed() != m_beforeChange && Roll(4) == 0)
            Perform("undo", [this] { UndoChange(); });
    }
    WriteNotes();
}

TEST_F(RandomProducts, EachPictureHasTheRightPartAndSize) {
    // The seed chooses the devices: an odd one adds the scanner, and its remainder by three gives
    // the bank back, the edition back or both, so there is at least one. Seed 5 has the scanner
    // and both backs, the bank back with the large sensor.
    Connect([this](SimulatedDevices& devices) {
        const BackSetup back{.stored = {}};
        const unsigned seed = GetSeed();
        m_hasScanner = seed % 2;
        if (m_hasScanner) devices.Attach<CSimulatedScanner>();
        // Pointers from an earlier call must not stay in the list.
        m_backs.clear();
        if (seed % 3 != 0) m_backs.push_back(&devices.Attach<CSimulatedEditionBack>(back));
        if (seed % 3 != 1)
            m_backs.push_back(
                &devices.Attach<CSimulatedBankBack>(BackSetup{.largeSensor = seed % 4 < 2, .stored = {}}));
    });
    // Each start goes on from the notes of the one before, so after a failure the next ones would
    // tell nothing new.
    for (int start = 0; start < kStarts && !HasFailure(); ++start)
        Run([&](User& user) { Work(user, start); });
}

}  // namespace
