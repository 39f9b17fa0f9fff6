/*
 * Tests an application with a main frame, a document and a view by sending it messages and then
 * checking what was recorded. The fixture registers a resource script, loads the frame from it and
 * opens one document through a template, so a test starts with a live window and its active view.
 * Handlers, destructors and the exit step append to one shared log, whose order shows who took a
 * command or which object went first. Views record the areas they are asked to draw, and the
 * application records its idle counts. Tests either send messages directly or enter the
 * application's own loop, which they must end themselves.
 */
#include <gmock/gmock.h>

#include <QMenu>
#include <QMenuBar>
#include <QPointer>
#include <QScrollBar>
#include <QTest>
#include <QTimer>

#include "platform/window/application.h"
#include "platform/window/dialogs/data_exchange.h"
#include "platform/window/drawing/window_dc.h"
#include "platform/window/frames/frame.h"
#include "platform/window/frames/status_bar.h"
#include "platform/window/frames/view.h"
#include "platform/window/messages/message_queue.h"
#include "platform/window/native/native_window.h"
#include "platform/window/resources/resources.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr UINT kFrameId = 60001;
constexpr UINT kFormId = 60002;
constexpr UINT kUndo = 40001;
constexpr UINT kUnhandled = 40002;
constexpr UINT kQuit = 40003;
constexpr UINT kAbout = 40004;
constexpr UINT kListed = 40010;

// The ids tie this script to the constants above: 60001 names the title, menu and accelerators
// that belong to kFrameId, and 60002 is the template of TestForm. Control 1032 is only a
// placeholder, which TestForm later takes over with a view.
constexpr ResourceFile kResources[] = {{"frame_test.rc", R"(
STRINGTABLE
{
 60001, "Test frame"
}
60001 MENU
{
 POPUP "&Edit"
 {
  MENUITEM "&Undo\tCtrl+Z", 40001
  MENUITEM SEPARATOR
  MENUITEM "Unhandled", 40002
 }
}
60002 DIALOG 0, 0, 200, 100
STYLE WS_POPUP | WS_CAPTION
{
 EDITTEXT 1008, 10, 10, 40, 12
 LTEXT "Preview", 1032, 60, 10, 100, 80
 PUSHBUTTON "Fit", 1025, 10, 30, 40, 14
}
60001 ACCELERATORS
{
 "Z", 40001, VIRTKEY, CONTROL
 "B", 40004, VIRTKEY, CONTROL
}
)"}};

// Shared by the whole process and cleared in SetUp, because the windows destroyed in TearDown
// still write to it after a test has checked its entries.
std::vector<std::string> s_log;

void RunPending() {
    while (MessageQueue::Get().ProcessEvents(false)) {
    }
}

class TestDocument : public CDocument {
public:
    ~TestDocument() override { s_log.push_back("document gone"); }
    // Returning false for a modified document refuses the close, so WM_CLOSE leaves the frame
    // open.
    bool SaveModified() override { return !IsModified(); }

private:
    const MessageMap& GetMessageMap() const override {
        // The static map is built on the first call and shared by later ones. It is given the base
        // class map, so commands not listed here can still find the base handlers.
        static const MessageMap map(CDocument::GetMessageMap(),
                                    {
                                        On::Command(kUndo, &TestDocument::OnUndo),
                                        On::CommandRange(kListed, kListed + 5, &TestDocument::OnListed),
                                    });
        return map;
    }
    void OnUndo() { s_log.push_back("document undoes"); }
    // The range covers 40010 to 40015, and one handler receives the id that was sent. For 40012 it
    // logs 40012 - 40010, which is "listed 2".
    void OnListed(UINT id) { s_log.push_back("listed " + std::to_string(id - kListed)); }
};

class TestView : public CScrollView {
public:
    ~TestView() override { s_log.push_back("view gone"); }
    // Draws nothing and keeps the clip box instead, so a test can tell how often and for which
    // part of the content a repaint was asked.
    void OnDraw(CDC* dc) override {
        CRect box;
        dc->GetClipBox(&box);
        m_drawn.push_back(box);
    }

    std::vector<CRect> m_drawn;
    bool m_undoes = true;
    bool m_mayUndo = true;

private:
    const MessageMap& GetMessageMap() const override {
        static const MessageMap map(CScrollView::GetMessageMap(),
                                    {
                                        On::Command(kUndo, &TestView::OnUndo),
                                        On::Update(kUndo, &TestView::OnUpdateUndo),
                                    });
        return map;
    }
    // The result says whether the command was taken. On false the search goes on, and the document
    // gets its turn.
    bool OnUndo() {
        if (m_undoes) s_log.push_back("view undoes");
        return m_undoes;
    }
    // Runs when the menu opens and also decides whether a command sent to the frame is carried out
    // at all. The check mark is set whatever m_mayUndo says, so it shows that this handler ran
    // even while the item is disabled.
    void OnUpdateUndo(CCmdUI* item) {
        item->Enable(m_mayUndo);
        item->SetCheck(1);
    }
};

class TestForm : public CFormView {
public:
    TestForm() : CFormView(kFormId) {}
    // The base class goes first, and the placeholder control must exist before the picture can
    // attach to it. A failed ASSERT_TRUE leaves only this function, not the test that caused the
    // call.
    void OnInitialUpdate() override {
        CFormView::OnInitialUpdate();
        ASSERT_TRUE(m_picture.SubclassDlgItem(1032, this));
    }
    // One function serves both directions: the form starts by showing 100 from m_zoom, and
    // UpdateData() later brings the edited text back as a number.
    void DoDataExchange(CDataExchange* exchange) override {
        CFormView::DoDataExchange(exchange);
        DDX_Text(exchange, 1008, m_zoom);
    }

    class Picture : public TestView {
    public:
        // The picture is a member of the form and its memory goes with the form, so it must not
        // delete itself when its window is destroyed.
        Picture() { m_bAutoDelete = false; }
        void OnLButtonDown(UINT, CPoint point) override { s_log.push_back("at " + std::to_string(point.x)); }
    } m_picture;
    int m_zoom = 100;
};

class TestFrame : public CMDIFrameWnd {};
class TestChild : public CMDIChildWnd {};

class TestApplication : public CWinApp {
public:
    TestApplication() : CWinApp("Test") {}
    int ExitInstance() override {
        s_log.push_back("exit");
        return CWinApp::ExitInstance();
    }
    // The base class does its idle work first, and m_onIdle is asked only once that returns false.
    // True from either asks for another round. The count is stored beforehand, so m_idleCounts can
    // hold more entries than m_onIdle had calls.
    bool OnIdle(long count) override {
        m_idleCounts.push_back(count);
        return CWinApp::OnIdle(count) || (m_onIdle && m_onIdle(count));
    }
    std::vector<long> m_idleCounts;
    std::function<bool(long)> m_onIdle;

private:
    const MessageMap& GetMessageMap() const override {
        static const MessageMap map(CWinApp::GetMessageMap(),
                                    {
                                        On::Command(kQuit, &TestApplication::OnQuit),
                                        On::Command(kAbout, &TestApplication::OnAbout),
                                        On::ThreadMessage(30334, &TestApplication::OnDamagedFiles),
                                    });
        return map;
    }
    // Closing by message leaves an unsaved document the chance to refuse, and the frame is already
    // gone when SendMessage returns if none does.
    void OnQuit() { m_pMainWnd->SendMessage(WM_CLOSE); }
    void OnAbout() { s_log.push_back("about"); }
    void OnDamagedFiles(WPARAM count) { s_log.push_back("files " + std::to_string(count)); }
};

class FrameTest : public testing::Test {
protected:
    // The order matters: LoadFrame needs the registered resources, and OnFileNew needs the
    // template and the main frame. The frame is created with new but not deleted by the fixture,
    // since destroying its window disposes of it. A failed assertion here keeps the test body from
    // running.
    void SetUp() override {
        s_log.clear();
        AddResourceFiles(kResources);
        m_application.AddDocTemplate(new CMultiDocTemplate(
            kFrameId, RuntimeClass<TestDocument>(), RuntimeClass<TestChild>(), RuntimeClass<TestView>()));
        m_frame = new TestFrame;
        ASSERT_TRUE(m_frame->LoadFrame(kFrameId, WS_OVERLAPPEDWINDOW));
        m_application.m_pMainWnd = m_frame;
        m_frame->MoveWindow(0, 0, 500, 400);
        m_application.OnFileNew();
        m_frame->ShowWindow(SW_SHOW);
        RunPending();
        m_view = dynamic_cast<TestView*>(m_frame->GetActiveFrame()->GetActiveView());
        ASSERT_NE(m_view, nullptr);
    }
    void TearDown() override {
        // The pointer is null when the test has already closed the main window, as
        // EndsWithItsMainWindow does.
        if (m_application.m_pMainWnd) m_application.m_pMainWnd->DestroyWindow();
        RunPending();
        // The queue outlives the test, so a quit code left in it could end the loop of the next
        // one.
        MessageQueue::Get().TakeQuitCode();
    }
    // popup() returns at once, unlike exec(), so the caller can inspect the open menu and has to
    // close it. Undo is action 0, the separator 1 and Unhandled 2.
    QMenu* OpenEditMenu() {
        auto* bar = NativeWindow::WidgetOf(m_frame)->findChild<QMenuBar*>();
        QMenu* menu = bar->actions().front()->menu();
        menu->popup({0, 0});
        return menu;
    }

    TestApplication m_application;
    TestFrame* m_frame = nullptr;
    TestView* m_view = nullptr;
};

TEST_F(FrameTest, FillsTheMainFrameWithTheView) {
    const CRect client = m_frame->GetClientRect();
    EXPECT_EQ(m_view->GetClientRect(), client);
    EXPECT_GT(client.Width(), 490);
    EXPECT_GT(m_frame->GetWindowRect().Height(), client.Height() + 10);
    EXPECT_EQ(m_frame->GetWindowText(), "Test frame");
    EXPECT_EQ(m_view->GetParentFrame(), m_frame->MDIGetActive());
    EXPECT_EQ(m_view->GetTopLevelFrame(), m_frame);

    CStatusBar bar;
    ASSERT_TRUE(bar.Create(m_frame));
    ASSERT_TRUE(bar.SetIndicators({ID_SEPARATOR, ID_SEPARATOR}));
    bar.SetPaneInfo(1, ID_SEPARATOR, SBPS_OWNERDRAW, 40);
    // The view gives up room for the bar only when the layout is redone. The variable client still
    // holds the size from before, so the difference must be the height of the bar.
    m_frame->RecalcLayout();
    EXPECT_EQ(m_view->GetClientRect().Height(), client.Height() - bar.GetIdealHeight());
    EXPECT_EQ(bar.GetItemRect(1).right, client.right);
    EXPECT_GT(bar.GetItemRect(0).Width(), 400);
}

// The first undo stops at the view. With m_undoes false the second passes on to the document, as
// does the listed command, and kUnhandled finds no handler. The last undo logs nothing although
// the document could take it, because the update handler has disabled the command.
TEST_F(FrameTest, AsksViewThenDocumentThenApplication) {
    m_frame->SendMessage(WM_COMMAND, kUndo);
    m_view->m_undoes = false;
    m_frame->SendMessage(WM_COMMAND, kUndo);
    m_frame->SendMessage(WM_COMMAND, kListed + 2);
    m_frame->SendMessage(WM_COMMAND, kUnhandled);
    m_view->m_mayUndo = false;
    m_frame->SendMessage(WM_COMMAND, kUndo);
    EXPECT_THAT(s_log, ElementsAre("view undoes", "document undoes", "listed 2"));
}

// Both keys go to the focused widget but become commands through the accelerator table. Ctrl+Z
// ends at the view, while Ctrl+B is handled by neither view nor document and reaches the
// application.
TEST_F(FrameTest, TakesShortcutsBeforeTheFocusedWindow) {
    m_view->SetFocus();
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Z, Qt::ControlModifier);
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_B, Qt::ControlModifier);
    EXPECT_THAT(s_log, ElementsAre("view undoes", "about"));
}

TEST_F(FrameTest, UpdatesAMenuWhenItOpens) {
    m_view->m_mayUndo = false;
    QMenu* menu = OpenEditMenu();
    EXPECT_FALSE(menu->actions().at(0)->isEnabled());
    EXPECT_TRUE(menu->actions().at(0)->isChecked());
    EXPECT_FALSE(menu->actions().at(2)->isEnabled());
    menu->close();
    // Changing the flag does not touch the menu by itself; it has to be opened again for the
    // update handler to run.
    m_view->m_mayUndo = true;
    menu = OpenEditMenu();
    ASSERT_TRUE(menu->actions().at(0)->isEnabled());
    menu->actions().at(0)->trigger();
    menu->close();
    RunPending();
    EXPECT_THAT(s_log, ElementsAre("view undoes"));
}

// The thread message is queued before the loop starts, and the timer asks to quit from inside it.
// The log then fixes the order of the end: view, document, and ExitInstance last.
TEST_F(FrameTest, EndsWithItsMainWindow) {
    m_application.PostThreadMessage(30334, 3);
    QTimer::singleShot(30, [&] { m_frame->PostMessage(WM_COMMAND, kQuit); });
    EXPECT_EQ(m_application.Run(), 0);
    EXPECT_THAT(s_log, ElementsAre("files 3", "view gone", "document gone", "exit"));
    EXPECT_EQ(m_application.m_pMainWnd, nullptr);
}

TEST_F(FrameTest, StaysOpenWithAnUnsavedDocument) {
    m_view->GetDocument()->SetModifiedFlag();
    m_frame->SendMessage(WM_CLOSE);
    EXPECT_THAT(s_log, IsEmpty());
    EXPECT_NE(m_application.m_pMainWnd, nullptr);
}

// Idle work that keeps returning true must be called again without a new message arriving. The
// twentieth round posts the quit code, and the exact count shows that no further round follows it.
TEST_F(FrameTest, GoesOnWithIdleWorkWhileItAsksForMore) {
    int rounds = 0;
    m_application.m_onIdle = [&](long) {
        if (++rounds == 20) PostQuitMessage(4);
        return true;
    };
    EXPECT_EQ(m_application.Run(), 4);
    EXPECT_EQ(m_application.m_idleCounts.front(), 0);
    EXPECT_EQ(rounds, 19 + 1);
}

// QPointer becomes null when its widget is deleted, so the check passes only if the widget has
// really been freed by the end of Run, although the idle work never stops asking for more.
TEST_F(FrameTest, FreesTheWindowsThatIdleWorkDestroys) {
    CWnd window;
    window.CreateEx(0, "", "", WS_POPUP, CRect(0, 0, 30, 20), nullptr);
    const QPointer<QWidget> widget = NativeWindow::WidgetOf(&window);
    int rounds = 0;
    m_application.m_onIdle = [&](long) {
        window.DestroyWindow();
        if (++rounds == 3) PostQuitMessage(0);
        return true;
    };
    m_application.Run();
    EXPECT_FALSE(widget);
}

TEST_F(FrameTest, ScrollsAndDrawsWhatComesIntoView) {
    const CSize room = m_view->GetClientRect().Size();
    // The content is 50 pixels narrower than the room, which leaves space for a vertical bar
    // without needing a horizontal one. So the width shrinks and the height stays.
    m_view->SetScrollSizes(MM_TEXT, CSize(room.cx - 50, 5000), CSize(), CSize(0, 10));
    const CSize left = m_view->GetClientRect().Size();
    EXPECT_LT(left.cx, room.cx);
    EXPECT_EQ(left.cy, room.cy);
    m_view->UpdateWindow();
    m_view->m_drawn.clear();

    m_view->SendMessage(WM_VSCROLL, SB_LINEDOWN);
    m_view->UpdateWindow();
    EXPECT_EQ(m_view->GetScrollPosition(), CPoint(0, 10));
    // Only the uncovered strip is redrawn, and its box is in content coordinates. With a client
    // height of 300, scrolling by 10 asks for rows 300 to 310.
    EXPECT_THAT(m_view->m_drawn, ElementsAre(CRect(0, left.cy, left.cx, left.cy + 10)));
    m_view->ScrollToPosition({0, 100000});
    // Positions past the end are cut to the last one that still fills the window: a height of 300
    // would give 5000 - 300 = 4700.
    EXPECT_EQ(m_view->GetScrollPosition().y, 5000 - left.cy);

    // The view follows the thumb while it is held, and stays when it is let go.
    auto* bar = NativeWindow::Find(m_view)->m_widget->findChild<QScrollBar*>();
    for (const int position : {700, 1500}) {
        bar->setSliderDown(true);
        bar->setSliderPosition(position);
        EXPECT_EQ(m_view->GetScrollPosition().y, position);
    }
    bar->setSliderDown(false);
    EXPECT_EQ(m_view->GetScrollPosition().y, 1500);
    EXPECT_EQ(bar->value(), 1500);

    // Everything fits again: the bars go, and the picture starts at its corner.
    m_view->SetScrollSizes(MM_TEXT, CSize(10, 10));
    EXPECT_EQ(m_view->GetClientRect().Size(), room);
    EXPECT_EQ(m_view->GetScrollPosition(), CPoint());
}

TEST_F(FrameTest, ShowsAFormWithAViewInAPlaceOfItsTemplate) {
    CMultiDocTemplate forms(kFrameId, RuntimeClass<TestDocument>(), RuntimeClass<TestChild>(),
                            RuntimeClass<TestForm>());
    ASSERT_NE(forms.OpenDocumentFile(nullptr), nullptr);
    auto* form = dynamic_cast<TestForm*>(m_frame->GetActiveFrame()->GetActiveView());
    ASSERT_NE(form, nullptr);
    EXPECT_EQ(form->GetClientRect(), m_frame->GetClientRect());
    EXPECT_EQ(form->GetDlgItemText(1008), "100");
    form->SetDlgItemText(1008, "25");
    ASSERT_EQ(form->GetDlgItemText(1008), "25");
    // The new text has only reached the control so far; this call copies it into m_zoom.
    EXPECT_TRUE(form->UpdateData());
    EXPECT_EQ(form->m_zoom, 25);

    CRect place = form->m_picture.GetWindowRect();
    form->ScreenToClient(&place);
    // The template gives left, top, width and height, so 60, 10, 100, 80 becomes the corners 60,
    // 10 and 160, 90 before the conversion to pixels.
    EXPECT_EQ(place, DialogUnitsToPixels(CRect(60, 10, 160, 90)));
    EXPECT_EQ(form->GetDlgItem(1032), &form->m_picture);
    QTest::mousePress(NativeWindow::WidgetOf(&form->m_picture), Qt::LeftButton, {}, {7, 8});
    EXPECT_THAT(s_log, ElementsAre("at 7"));
    form->m_picture.UpdateWindow();
    EXPECT_EQ(form->m_picture.m_drawn.size(), 1U);
}

}  // namespace
