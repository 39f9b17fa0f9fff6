// What the journeys through the sheets and the list windows share.
#pragma once

#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/shell/app.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/imagemodel/image_setting.h"
#include "platform/base/file_system.h"
#include "platform/window/controls/tab_control.h"
#include "platform/window/dialogs/property_sheet.h"
#include "simulators/scanner/simulated_scanner.h"
#include "tests/support/program/studio.h"

// Drives the program as a user would, by opening sheets through menu commands, turning to pages,
// pushing buttons and reading list tables. The constructor plugs in a scanner with default
// settings, so a journey needs its own Insert just for a different one. Helpers that open
// something wait for the window first, and Close waits for the picture afterwards, so the next
// step finds the program settled.
class SetupsJourney : public Studio {
protected:
    static constexpr UINT kTable = 1001;

    SetupsJourney() { Insert({}); }

    void Insert(const ScannerSetup& setup) {
        // The setup is captured by value, so the callback doesn't depend on the caller's object,
        // which may be a temporary as in the constructor.
        Connect([this, setup](SimulatedDevices& devices) {
            m_scanner = &devices.Attach<CSimulatedScanner>(setup);
        });
    }

    static CPreferencesPC& Preferences() { return *GetApp()->GetPreferences(); }

    // The command is "Setup" or "Preferences".
    static CWnd& OpenSheet(User& user, const std::string& command, const std::string& page) {
        user.Choose(command);
        // The command doubles as the title of the window that it opens.
        CWnd& sheet = user.WaitForWindow(command);
        TurnTo(user, sheet, page);
        return sheet;
    }

    static void TurnTo(User& user, CWnd& sheet, const std::string& page) {
        CTabCtrl& tabs = *dynamic_cast<CPropertySheet&>(sheet).GetTabControl();
        int index = 0;
        // For an unknown page the index ends at the item count, where no rectangle is found. The
        // assertion then names the page, but leaves just this function: the caller goes on.
        while (index < tabs.GetItemCount() && tabs.GetItemText(index) != page.c_str())
            ++index;
        CRect tab;
        ASSERT_TRUE(tabs.GetItemRect(index, &tab)) << page;
        user.Click(tabs, tab.CenterPoint());
    }

    static void Push(User& user, CWnd& window, const std::string& button) {
        user.Click(user.Control(window, button));
    }

    static void Close(User& user, CWnd& sheet, UINT button) {
        user.Click(user.Control(sheet, button));
        WaitForPicture(user);
    }

    static void Dismiss(User& user, const std::string& title, const std::string& button) {
        Push(user, user.WaitForWindow(title), button);
    }

    // In a dialog that has just opened with its text selected.
    static void Answer(User& user, const std::string& title, const std::string& text) {
        user.WaitForWindow(title);
        // Selecting all makes the typed text replace the suggested name instead of joining it.
        user.Press('A', User::kControl);
        user.Type(text);
        Dismiss(user, title, "OK");
    }

    static CListCtrl& Table(User& user, CWnd& window) {
        return dynamic_cast<CListCtrl&>(user.Control(window, kTable));
    }

    static std::vector<std::string> Column(User& user, CWnd& window, int column) {
        std::vector<std::string> texts;
        for (int row = 0; row < Table(user, window).GetItemCount(); ++row)
            texts.push_back(Table(user, window).GetItemText(row, column).String());
        return texts;
    }

    // The check box of a row is at its very left.
    static void ClickRow(User& user, CWnd& window, const std::string& name, int x = 60) {
        const std::vector<std::string> names = Column(user, window, 0);
        // A missing name gives the row after the last, so the assertion below fails with that
        // name. Of equal names the first is taken.
        const auto row = static_cast<int>(std::ranges::find(names, name) - names.begin());
        CRect place;
        // Scrolls first, as the rectangle of a row out of sight would put the click outside the
        // table.
        Table(user, window).EnsureVisible(row);
        ASSERT_TRUE(Table(user, window).GetItemRect(row, &place)) << name;
        user.Click(Table(user, window), {place.left + x, place.CenterPoint().y});
    }

    // Null until the callback of Insert has run.
    CSimulatedScanner* m_scanner = nullptr;
};
