/*
 * Checks what the program keeps from one run to the next, how it ends on a signal and what it says
 * about a home it can't write to, and then tests the simulated user itself. The first tests change
 * something in one Run and look at the files or at a second Run. The later ones put up two small
 * windows, Question and Tray, which record what reaches them, so that a single comparison at the
 * end shows which input arrived and in which order.
 */
#include <gtest/gtest-spi.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>

#include "Win/Source/framework/application_state.h"
#include "Win/Source/framework/dialogs/location_manager.h"
#include "platform/base/file_system.h"
#include "platform/window/application.h"
#include "platform/window/controls/combo_box.h"
#include "platform/window/dialogs/dialog.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/drag_and_drop.h"
#include "platform/window/menus/menu.h"
#include "platform/window/resources/resource_templates.h"
#include "platform/window/resources/resources.h"
#include "tests/support/program/journey.h"

namespace {

constexpr const char* kPreferences = ".config/LumiVista/Pref.xml";

TEST_F(Journey, ComesBackWhereTheUserLeftIt) {
    const CRect place(70, 60, 1370, 860);
    constexpr LocationId fileDialog = 7;
    constexpr UINT foldButton = 1187;
    const CString folder = InHome("Films") + "\\";
    std::filesystem::create_directory(HostInHome("Films"));
    Run([&](User& user) {
        CLocationManager::Get().SetLocation(fileDialog, folder);
        user.Do([&] { user.MainWindow().MoveWindow(place); });
        user.SavePicture("main_window");
        user.Choose("Window > Histogram");
        const CWnd& histogram = user.WaitForWindow("Histogram");
        // The height before folding. Over 400 here and under 300 in the next run leaves no doubt
        // that the folded state was restored.
        EXPECT_GT(histogram.GetWindowRect().Height(), 400);
        user.Click(*histogram.GetDlgItem(foldButton));
        user.Choose("File > Exit");
    });
    EXPECT_TRUE(FileOrFolderExists(InHome(kPreferences)));
    Run([&](User& user) {
        EXPECT_EQ(user.MainWindow().GetWindowRect(), place);
        EXPECT_EQ(CLocationManager::Get().GetLocation(fileDialog), folder);
        // Nobody chooses the histogram in this run; it has to come back by itself.
        EXPECT_LT(user.WaitForWindow("Histogram").GetWindowRect().Height(), 300) << "its channels are folded";
    });
}

TEST_F(Journey, SavesItsPreferencesWhenTheSystemEndsIt) {
    for (const int signal : {SIGTERM, SIGINT}) {
        std::filesystem::remove(HostInHome(kPreferences));
        // A process inherits ignored signals, as a shell's background jobs do with SIGINT, so the
        // default is restored to make the result independent of how the tests were launched. The
        // lambda refers to the loop's variable and is therefore set anew in each round.
        m_beforeStart = [&](User&) { std::signal(signal, SIG_DFL); };
        Run([&](User& user) {
            // Removed again once the program is running, so the file found afterwards can't be one
            // that the start has written.
            std::filesystem::remove(HostInHome(kPreferences));
            kill(getpid(), signal);
            user.WaitUntil([] { return AfxGetMainWnd() == nullptr; });
        });
        EXPECT_TRUE(FileOrFolderExists(InHome(kPreferences))) << signal;
    }
}

TEST_F(Journey, SaysOnceThatTheHomeCannotBeWrittenTo) {
    // Files in the folders' places stop even the administrator.
    for (const char* name : {".config", ".local", ".cache", "Pictures"})
        std::ofstream(HostInHome(name)) << "";
    // The box comes up during the start, before the journey's own function runs, so it has to be
    // expected here.
    m_beforeStart = [](User& user) { user.ExpectBox("home folder cannot be written to"); };
    Run([](User&) {
        EXPECT_FALSE(GetSettingsFolder().String().starts_with(GetApplicationFolder().String()));
    });
}

// The other journeys rely on this: a box that they didn't expect makes them fail and names its
// text.
TEST_F(Journey, FailsWithTheTextOfAnUnexpectedBox) {
    const auto surprise = [](User& user) { user.Do([] { AfxMessageBox("Out of film"); }); };
    EXPECT_NONFATAL_FAILURE(Run(surprise), "Out of film");
}

// A modal dialog with an edit, a combo box and a context menu.
class Question : public CDialog {
public:
    static constexpr UINT kName = 10;
    static constexpr UINT kFilm = 11;

    // The controls stand 20 apart and are 14 high, so they don't overlap: the edit takes 10 to 24,
    // the combo box 30 to 44 and the button 50 to 64.
    Question() {
        m_layout.caption = "Question";
        m_layout.style = WS_POPUP | WS_CAPTION;
        m_layout.place = CRect(0, 0, 200, 100);
        Add(kName, "Edit", "", WS_BORDER, 10);
        Add(kFilm, "ComboBox", "", CBS_DROPDOWNLIST, 30);
        Add(IDOK, "Button", "&OK", BS_DEFPUSHBUTTON, 50);
        InitModalIndirect(m_layout);
    }
    bool OnInitDialog() override {
        for (const char* film : {"Slide", "Negative"})
            static_cast<CComboBox*>(GetDlgItem(kFilm))->AddString(film);
        return true;
    }
    void OnOK() override {
        // Read before the base class closes the dialog, because the controls' texts are gone with
        // their windows. The test compares the copy later.
        m_answer = GetDlgItemText(kName) + " " + GetDlgItemText(kFilm);
        CDialog::OnOK();
    }
    void OnContextMenu(CWnd*, CPoint screen) override {
        CMenu menu;
        menu.CreatePopupMenu();
        menu.AppendMenu(MF_STRING, 77, "&Forget...");
        // TPM_RETURNCMD makes the call return the chosen id instead of sending it as a command. It
        // gives 0 if the menu is dismissed.
        m_chosen = menu.TrackPopupMenu(TPM_RETURNCMD, screen.x, screen.y, this);
    }

    CString m_answer;
    int m_chosen = 0;

private:
    void Add(UINT id, const char* windowClass, const char* text, std::uint32_t style, int top) {
        // The reference holds only until the next control is added, as the vector may then move
        // its elements.
        ControlTemplate& control = m_layout.controls.emplace_back();
        control.id = static_cast<int>(id);
        control.windowClass = windowClass;
        control.text = text;
        control.style = style | WS_VISIBLE | WS_TABSTOP;
        control.place = CRect(10, top, 150, top + 14);
    }

    DialogTemplate m_layout;
};

TEST_F(Journey, KeepsTheMainMenusShortcutsOutOfADialog) {
    Run([](User& user) {
        Question question;
        // The dialog stays open while the journey goes on, so the question has to outlive it; the
        // journey closes it with OK before it reads the answers.
        user.Do([&] { question.DoModal(); });
        CWnd& dialog = user.WaitForWindow("Question");
        EXPECT_FALSE(user.CanChoose("Exit"));
        user.Enter(user.Control(dialog, Question::kName), "Réglage");
        user.Click(user.Control(dialog, Question::kName));
        // A selects "Réglage", C copies it, the first V replaces the selection with the same word
        // and the second adds it again, which gives "RéglageRéglage". Q must neither change the
        // text nor reach the main menu.
        for (const int key : {'A', 'C', 'V', 'V', 'Q'})
            user.Press(key, User::kControl);
        user.Select(user.Control(dialog, Question::kFilm), "Negative");
        user.RightClick(dialog, {280, 150});
        user.SavePicture("dialog");
        user.ChooseFromPopup("Forget");
        user.Click(user.Control(dialog, "OK"));
        EXPECT_EQ(question.m_answer, "RéglageRéglage Negative");
        EXPECT_EQ(question.m_chosen, 77);
        EXPECT_TRUE(user.CanChoose("Exit"));
    });
}

// Drags a name when it is pressed, and takes those of others.
class Tray : public CWnd, public COleDropTarget {
public:
    static constexpr UINT kFormat = 0xC123;

    // The window is its own drop target. Trays at 300 and 500 are 100 wide each and leave a gap
    // between them.
    explicit Tray(int left) {
        CreateEx(WS_EX_ACCEPTFILES, "", "Tray", WS_POPUP | WS_VISIBLE, CRect(left, 300, left + 100, 400),
                 AfxGetMainWnd());
        Register(this);
    }
    void OnLButtonDown(UINT, CPoint) override {
        COleDataSource source;
        source.CacheGlobalData(kFormat, "one.qvx");
        // DoDragDrop returns when the drag is over, and the button's release belongs to it. That
        // is why no "up" follows a real drag, while a mere click still gets one.
        m_events += source.DoDragDrop(this) == DROPEFFECT_COPY ? "copied " : "kept ";
    }
    void OnLButtonUp(UINT, CPoint) override { m_events += "up "; }
    void OnLButtonDblClk(UINT, CPoint) override { m_events += "twice "; }
    void OnDropFiles(const DroppedFiles& files) override { m_events += files.paths.at(0).String() + " "; }
    // Refuses a drag that began in this same window, so a drag within one tray ends as "kept".
    DROPEFFECT OnDragOver(CWnd*, COleDataObject* data, UINT, CPoint) override {
        return data->IsDataAvailable(kFormat) && COleDataSource::GetDragSource() != this ? DROPEFFECT_COPY
                                                                                         : DROPEFFECT_NONE;
    }
    bool OnDrop(CWnd*, COleDataObject* data, DROPEFFECT, CPoint point) override {
        m_events += *data->GetGlobalData(kFormat) + "@" + std::to_string(point.x) + " ";
        return true;
    }

    std::string m_events;
};

TEST_F(Journey, DragsFromWindowToWindowAndStillClicks) {
    Run([](User& user) {
        Tray left(300);
        Tray right(500);
        user.Drag(left, {10, 10}, right, {33, 20});
        user.Drag(left, {10, 10}, {80, 80});
        user.DoubleClick(left);
        user.DropFiles(right, {"C:\\tmp\\two.png"});
        // "copied" is the drag to the other tray and the first "kept" the one inside its own. The
        // double click gives the rest: a press without a drag, its release, the second press as
        // "twice" and its release.
        EXPECT_EQ(left.m_events, "copied kept kept up twice up ");
        EXPECT_EQ(right.m_events, "one.qvx@33 C:\\tmp\\two.png ");
    });
}

}  // namespace
