// A seeded photographer at the camera, beside somebody who types the names, looks at older pictures and crops
// them. Every child is another scene, so each file shows whether it has the name of the moment in which it
// was taken. See `run` in this folder.
#include <chrono>
#include <filesystem>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/busy.h"
#include "engine/camera/camera.h"
#include "platform/base/path.h"
#include "simulators/back/bank_back.h"
#include "simulators/back/edition_back.h"
#include "simulators/back/old_back.h"
#include "tests/fuzz/random_user/numbered_scene.h"

namespace {

namespace fs = std::filesystem;

constexpr int kRounds = 16;
// None begins another one.
constexpr const char* kChildren[] = {"Anna", "Ben", "Clara", "David", "Emil", "Frieda", "Greta"};
// ExpectChild also hands this count to FindScene and uses the number found as an index here, so
// the scene numbers and the order of the names have to agree.
constexpr int kChildCount = static_cast<int>(std::size(kChildren));

class RandomClass : public PictureUser {
protected:
    // The seed decides the kind of back: 2 gives an edition back, 3 an old one, 4 a bank back.
    // Seed 11 fits both rules, and the edition back wins. The old back's line reads this member,
    // so this one has to be declared first.
    const bool m_isEditionBack = GetSeed() % 3 == 2;
    const bool m_isOldBack = GetSeed() % 4 == 3 && !m_isEditionBack;
    void Work(User& user);

    // Not owned. It points at the device that Attach returned in the Connect callback, and has to
    // be set before the first Shoot.
    CSimulatedBack* m_back = nullptr;

private:
    enum Control : UINT { kNameField = 1012 };
    struct Deed {
        const char* name;
        void (RandomClass::*act)();
    };
    static const Deed kDeeds[];

    // ---- Deeds

    // Also while the last shots of the child before are fetched.
    void TypeNextName() {
        // One to six steps around seven names lead to another child, so the typing changes the
        // field. From 5 with a roll of 3 it is (5 + 1 + 3) % 7 = 2, Clara.
        m_child = (m_child + 1 + Roll(kChildCount - 1)) % kChildCount;
        std::fprintf(stderr, "   %s\n", kChildren[m_child]);
        const CWnd& field = *GetApp()->GetBrowserWindow()->GetDlgItem(kNameField);
        // Who types during a shot has clicked there before.
        if (CWnd::GetFocus() != &field) {
            WaitForAll();
            m_user->Click(m_user->Control(*GetApp()->GetBrowserWindow(), kNameField));
        }
        Pause();
        // Selecting all first lets the new name replace the old one instead of being added to it.
        m_user->Press('A', User::kControl);
        m_user->Type(kChildren[m_child]);
        if (Roll(2)) m_user->Press(VK_RETURN);
        m_user->WaitUntil([&] { return field.GetWindowText() == kChildren[m_child]; });
        Pause();
    }

    void Shoot() {
        for (int shots = 1 + Roll(3); shots > 0; --shots) {
            // The back's memory is small.
            const int room = m_isEditionBack ? 1 : 3;
            // The difference is the number of shots that have no file yet. With an edition back, 4
            // shots and 3 files give 1, which is not below 1, so the next shot waits. The other
            // backs may have two under way.
            m_user->WaitUntil([&] { return CountShots() - std::ssize(ListFiles()) < room; });
            if (m_isEditionBack) WaitForAll();
            // The scene has to be in place before the shutter is pressed, as it is what tells
            // later whose picture this was.
            m_back->SetScene(std::make_shared<NumberedScene>(m_child));
            m_back->PressShutter();
            // Counted before the wait below, which compares the files with a sum that has to
            // include this shot.
            ++m_shots[m_child];
            // Nobody types a name before the program has seen the shot.
            m_user->WaitUntil([&] {
                return CBusyLock::IsBusy() || std::ssize(ListFiles()) == CountShots() ||
                       Flow().GetCamera()->GetBackStatus() == BackStatus::kImageWaiting;
            });
        }
        std::fprintf(stderr, "   %s has %d\n", kChildren[m_child], m_shots[m_child]);
    }

    // Shoot returns once the program has noticed the last shot, not when its file is there. The
    // name can therefore change while pictures of the child before are still on their way, and
    // those must keep the old name.
    void ShootAndTypeNextName() {
        Shoot();
        TypeNextName();
        Shoot();
    }

    void LookAtOlder() {
        WaitForAll();
        const std::vector<std::string> files = ListFiles();
        if (files.empty()) return;
        ExpectChild(files[Roll(static_cast<int>(files.size()))]);
    }

    void CropShown() {
        WaitForAll();
        if (View().HasImage()) DrawCrop();
        if (View().HasCrop() && Roll(2)) Choose("Edit > Deselect");
    }

    // ---- What they are made of

    // Nobody types faster, and the program looks at the back meanwhile.
    void Pause() {
        const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(600);
        m_user->WaitUntil([&] { return std::chrono::steady_clock::now() > end; });
    }

    int CountShots() const {
        int count = 0;
        for (const int shots : m_shots)
            count += shots;
        return count;
    }
    // Empty files are left out, so one that has only been created doesn't count as a picture. A
    // directory is listed in no particular order; sorting makes a roll depend on the names alone.
    std::vector<std::string> ListFiles() const {
        std::vector<std::string> files;
        for (const auto& entry : fs::directory_iterator(HostInHome("Pictures/Scratchpad")))
            if (entry.path().extension() == ".qvx" && fs::file_size(entry.path()) > 0)
                files.push_back(entry.path().filename());
        std::ranges::sort(files);
        return files;
    }
    void WaitForAll() {
        // More files than shots end this wait as well. The comparison at the end of Work then
        // reports the surplus, where a test for equality here would go on waiting.
        m_user->WaitUntil([this] { return std::ssize(ListFiles()) >= CountShots() && !CBusyLock::IsBusy(); });
        WaitForPicture(*m_user);
    }
    // Shows the file in the program and recognises the scene from the whole image, so the check
    // rests on the picture's content and not on any note about it. A negative number means that no
    // scene was recognised; it becomes "nobody", which fails against a file named after a child.
    void ExpectChild(const std::string& file) {
        const CFileSpec picture = MakeFileSpec(InHome("Pictures") + "\\Scratchpad\\" + file.c_str());
        m_user->Do([&] { Form().ShowImage(picture); });
        WaitForPicture(*m_user);
        const CRect whole(CPoint(), View().GetImageRect().Size());
        const FoundScene found = FindScene(Look(whole), kChildCount);
        const std::string child = found.number < 0 ? "nobody" : kChildren[found.number];
        std::fprintf(stderr, "   %s: %s (%.2f)\n", file.c_str(), child.c_str(), found.likeness);
        EXPECT_TRUE(file.starts_with(child)) << "Broken: " << file << " shows " << child;
    }

    int m_child = 0;
    int m_shots[kChildCount] = {};
};

// A deed that is listed twice has two chances to be picked. Five of the seven entries go through
// Shoot or TypeNextName, the two whose order matters here.
const RandomClass::Deed RandomClass::kDeeds[] = {
    {"type the next name", &RandomClass::TypeNextName},
    {"shoot", &RandomClass::Shoot},
    {"shoot", &RandomClass::Shoot},
    {"shoot and type the next name", &RandomClass::ShootAndTypeNextName},
    {"shoot and type the next name", &RandomClass::ShootAndTypeNextName},
    {"look at an older picture", &RandomClass::LookAtOlder},
    {"crop the shown picture", &RandomClass::CropShown},
};

void RandomClass::Work(User& user) {
    m_user = &user;
    // Has to come before the first roll, so that the same seed leads to the same deeds.
    m_random.seed(GetSeed());
    PrepareBack(user, m_isOldBack);
    if (!GetApp()->GetBrowserWindow()->IsWindowVisible()) Choose("Window > Thumbnails");
    // Gives the first shots a child's name. As m_child starts at 0 and moves at least one step,
    // Anna is not the first.
    TypeNextName();
    for (int round = 0; round < kRounds; ++round) {
        const Deed& deed = Pick(kDeeds);
        std::fprintf(stderr, "%d: %s\n", ++m_steps, deed.name);
        (this->*deed.act)();
    }
    // The count is only fair once the last shots have their files. After it each file is looked at
    // again, also those that LookAtOlder has shown already.
    WaitForAll();
    const std::vector<std::string> files = ListFiles();
    EXPECT_EQ(std::ssize(files), CountShots()) << "Lost or Broken: pictures";
    for (const std::string& file : files)
        ExpectChild(file);
}

TEST_F(RandomClass, GivesEachChildItsPictures) {
    Connect([this](SimulatedDevices& devices) {
        const BackSetup setup{.stored = {}};
        if (m_isEditionBack)
            m_back = &devices.Attach<CSimulatedEditionBack>(setup);
        else if (m_isOldBack)
            m_back = &devices.Attach<CSimulatedOldBack>(setup);
        else
            m_back = &devices.Attach<CSimulatedBankBack>(setup);
    });
    Run([&](User& user) { Work(user); });
}

}  // namespace
