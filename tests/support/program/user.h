// The person at the running program, in a journey (see journey.h). Each action returns when the program has
// dealt with it as far as it can: it waits for input again, perhaps in a dialog that the action opened, or it
// is in a long step. What cannot be done, such as a click on a disabled button, fails the test and ends the
// journey.
//
// Between actions the journey may read any window or object of the program. What may open a dialog or run
// messages must go through Do.
#pragma once

#include <functional>
#include <memory>
#include <source_location>
#include <string>
#include <vector>

#include "platform/window/window.h"

class User {
public:
    using Here = std::source_location;
    enum Modifier { kShift = 1, kControl = 2, kAlt = 4 };
    // The middle of a window, in place of a point of its client area.
    static constexpr CPoint kMiddle{-32768, -32768};

    // ---- Windows
    CWnd& MainWindow();
    // Waits for a visible top-level window whose title contains the text.
    CWnd& WaitForWindow(const std::string& title, Here here = Here::current());
    // A visible control anywhere inside a window, by number or by text (without "&").
    CWnd& Control(CWnd& window, UINT id, Here here = Here::current());
    CWnd& Control(CWnd& window, const std::string& text, Here here = Here::current());

    // ---- Menus. Texts go without "&", shortcut and "...".
    // "File > Exit", or only the last part. From the main window's menu unless another window is given.
    void Choose(const std::string& path, CWnd* window = nullptr, Here here = Here::current());
    bool CanChoose(const std::string& path, CWnd* window = nullptr, Here here = Here::current());
    // In the context menu that is open.
    void ChooseFromPopup(const std::string& path, Here here = Here::current());

    // ---- Mouse. Points are in the window's client area; the input goes to whatever lies there.
    void Click(CWnd& window, CPoint point = kMiddle, int modifiers = 0, Here here = Here::current());
    void DoubleClick(CWnd& window, CPoint point = kMiddle, Here here = Here::current());
    void RightClick(CWnd& window, CPoint point = kMiddle, Here here = Here::current());
    void Drag(CWnd& window, CPoint from, CPoint to, int modifiers = 0, Here here = Here::current());
    void Drag(CWnd& window, CPoint from, CWnd& target, CPoint to, int modifiers = 0,
              Here here = Here::current());
    // Positive steps turn it away from the user.
    void TurnWheel(CWnd& window, int steps, int modifiers = 0, Here here = Here::current());
    // From the file manager; paths in the program's form.
    void DropFiles(CWnd& window, const std::vector<CString>& paths, Here here = Here::current());

    // ---- Keyboard, to the window that has the focus
    void Press(int virtualKey, int modifiers = 0);
    void Type(const std::string& text);
    // Replaces the text of a field and leaves it with Tab.
    void Enter(CWnd& field, const std::string& text, Here here = Here::current());
    // Opens a combo box and takes the item of that text.
    void Select(CWnd& comboBox, const std::string& item, int modifiers = 0, Here here = Here::current());

    // ---- Message boxes and file dialogs, announced before the action that brings them, in their order. One
    // that comes unannounced fails the test, and so does one that never comes.
    void ExpectBox(const std::string& partOfText, int answer = IDOK);
    // For one that may come at any time, as often as it does.
    void AnswerUsualBox(const std::string& partOfText, int answer);
    // No paths means Cancel.
    void ExpectFileDialog(const std::vector<CString>& paths);

    // Another program has the keyboard for a moment.
    void VisitOtherProgram();

    // ---- Waiting. The program goes on meanwhile.
    void WaitUntil(const std::function<bool()>& done, Here here = Here::current());
    // No command runs, nothing is left to paint, and the message loop waits.
    void WaitUntilIdle(Here here = Here::current());
    // Calls the program directly, from its message loop.
    void Do(std::function<void()> action);

    // ---- Pictures
    // The colour that the screen shows there.
    COLORREF GetPixel(CWnd& window, CPoint point) { return TakeSnapshot(window)(point); }
    // For many points of the window as it is now.
    std::function<COLORREF(CPoint)> TakeSnapshot(CWnd& window);
    // All visible windows as NAME.png, in the folder that JOURNEY_PICTURES names; nothing without it.
    void SavePicture(const std::string& name);

    // ---- For the fixture
    explicit User(std::function<void(User&)> journey);
    ~User();
    // Once the window system is there. The journey begins when start-up has ended; the Exit command follows
    // it.
    void Begin();
    // After the program has ended.
    void Finish();

private:
    struct State;
    void RunJourney();
    [[noreturn]] void Fail(const std::string& text, Here here);
    CPoint Reach(CWnd& window, CPoint point, Here here);
    void Act(std::function<void()> action);
    void Wait(const std::function<bool()>& done, Here here);
    // See letter.h.
    void GoToLetter();
    void ComeBack();

    std::unique_ptr<State> m_state;
};
