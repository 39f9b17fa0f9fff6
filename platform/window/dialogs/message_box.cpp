/*
 * Shows message boxes and returns the id of the button that answered. RunMessageBox brings a
 * request from whichever thread to the main one, where RunHere gives it either to an installed
 * answer function or to a modal MessageBoxDialog. The dialog's constructor turns the bits of the
 * request's type into a template of controls, and OnInitDialog measures and places them once the
 * windows exist. After that a button, Escape, a polled answer or CloseWaitingNotice ends it.
 * ReportException sends exceptions down the same path.
 */
#include "platform/window/dialogs/message_box.h"

#include <QFontMetrics>
#include <future>

#include "common/clock.h"
#include "platform/base/error.h"
#include "platform/base/main_thread.h"
#include "platform/window/application.h"
#include "platform/window/controls/button.h"
#include "platform/window/controls/static.h"
#include "platform/window/desktop.h"
#include "platform/window/dialogs/dialog.h"
#include "platform/window/dialogs/dialog_window.h"
#include "platform/window/drawing/dc.h"
#include "platform/window/messages/message_queue.h"
#include "platform/window/native/native_window.h"
#include "platform/window/native/qt_convert.h"
#include "platform/window/resources/resource_templates.h"
#include "platform/window/resources/resources.h"
#include "platform/window/user_beside_work.h"

namespace {

// A text id of 0 marks a label that GetLabel leaves without an added letter.
struct ButtonText {
    UINT id;
    int textId;
    const char* text;
};

const std::vector<ButtonText>& GetButtons(UINT type) {
    static const ButtonText ok{IDOK, 0, "OK"}, cancel{IDCANCEL, 0, "Cancel"}, yes{IDYES, 41557, "Yes"},
        no{IDNO, 41556, "No"}, abort{IDABORT, 0, "&Abort"}, retry{IDRETRY, 0, "&Retry"},
        ignore{IDIGNORE, 0, "&Ignore"};
    // The position is the value of the MB_ type, from MB_OK at 0 to MB_RETRYCANCEL at 5, so the
    // order must stay. A type beyond the table gets the lone OK.
    static const std::vector<ButtonText> buttons[] = {
        {ok}, {ok, cancel}, {abort, retry, ignore}, {yes, no, cancel}, {yes, no}, {retry, cancel},
    };
    const UINT kind = type & MB_TYPEMASK;
    return buttons[kind < std::size(buttons) ? kind : 0];
}

// Every answer but OK and Cancel has its letter.
CString GetLabel(const ButtonText& button) {
    // A text from the resources may come without its mark, so "Yes" becomes "&Yes", while one that
    // already has a mark stays as it is.
    const CString label = GetResourceString(button.textId, button.text);
    return button.textId && label.Find('&') < 0 ? '&' + label : label;
}

// Null means that the type asks for no icon. The constructor then adds no icon control, and LayOut
// gives the text its place.
HICON GetStandardIcon(UINT type) {
    switch (type & MB_ICONMASK) {
        case MB_ICONERROR:
            return LoadIcon(IDI_ERROR);
        case MB_ICONQUESTION:
            return LoadIcon(IDI_QUESTION);
        case MB_ICONWARNING:
            return LoadIcon(IDI_WARNING);
        case MB_ICONINFORMATION:
            return LoadIcon(IDI_INFORMATION);
        default:
            return nullptr;
    }
}

constexpr int iconId = 20;
constexpr int textId = 0xFFFF;
constexpr std::uintptr_t answerTimer = 1;
constexpr UINT answerMilliseconds = 100;

// All sizes are pixels.
constexpr int margin = 16;
constexpr int iconSize = 32;
constexpr int longestLine = 460;
// Leaves room for the caption.
constexpr int narrowest = 240;
constexpr CSize buttonSize = {80, 25};
constexpr int buttonGap = 8;

class MessageBoxDialog : public CDialog {
public:
    explicit MessageBoxDialog(const MessageBoxRequest& request) : m_request(request) {
        m_layout.caption = request.caption.String();
        m_layout.style = WS_POPUP | WS_CAPTION | WS_SYSMENU | DS_MODALFRAME;
        if (request.type & (MB_SYSTEMMODAL | MB_TOPMOST)) m_layout.exStyle = WS_EX_TOPMOST;
        if (GetStandardIcon(request.type)) AddControl(iconId, "Static", "", SS_ICON);
        // With SS_NOPREFIX an ampersand in the message is shown as it is and doesn't underline the
        // next letter.
        AddControl(textId, "Static", request.text.String(), SS_NOPREFIX);
        const std::vector<ButtonText>& buttons = GetButtons(request.type);
        // The bits count from 0: MB_DEFBUTTON2 is 0x100, which gives 1, the "No" of a Yes/No box.
        // A number past the last button is held to the last, so MB_DEFBUTTON3 with two buttons
        // also gives 1.
        const std::size_t standard =
            std::min<std::size_t>((request.type & MB_DEFMASK) >> 8, buttons.size() - 1);
        for (const ButtonText& button : buttons) {
            const bool isDefault = &button == &buttons[standard];
            AddControl(static_cast<int>(button.id), "Button", GetLabel(button).String(),
                       WS_TABSTOP | (isDefault ? BS_DEFPUSHBUTTON : BS_PUSHBUTTON));
        }
        InitModalIndirect(m_layout, request.owner);
    }

    bool OnInitDialog() override {
        SetIcon(m_request.captionIcon ? m_request.captionIcon : LoadIcon(110), false);
        if (auto* picture = dynamic_cast<CStatic*>(GetDlgItem(iconId)))
            picture->SetIcon(m_request.icon ? m_request.icon : GetStandardIcon(m_request.type));
        // KDE numbers windows of the same title. A character that cannot be seen tells this one from the main
        // window, which would otherwise make it "LumiVista <2>".
        QWidget* widget = NativeWindow::WidgetOf(this);
        widget->setWindowTitle(widget->windowTitle() + QChar(0x034F));
        LayOut();
        MessageBeep(m_request.type & MB_ICONMASK);
        if ((m_request.type & MB_TYPEMASK) == MB_OK) KeepTextFromNotice(*this, m_formerFocus);
        GotoDlgCtrl(GetDlgItem(GetDefID()));
        // The box also asks the request for an answer every 100 ms, so that it can end without the
        // user. OnTimer takes 0 as "none yet" and any other value as the id to return.
        if (m_request.findAnswer) SetTimer(answerTimer, answerMilliseconds);
        // False tells the dialog code that the focus is already set, so that it doesn't move it
        // from the default button.
        return false;
    }

    void OnTimer(std::uintptr_t id) override {
        if (id != answerTimer) return CDialog::OnTimer(id);
        if (const int answer = m_request.findAnswer()) EndDialog(answer);
    }

    bool PreTranslateMessage(MSG* message) override {
        const bool isKey = message->message >= WM_KEYFIRST && message->message <= WM_KEYLAST;
        // This comes before everything else, so that a swallowed key reaches neither the copying
        // below nor the buttons.
        if (isKey && IsRestOfText()) return true;
        if (message->message == WM_KEYDOWN && message->wParam == 'C' && IsKeyDown(VK_CONTROL)) {
            Clipboard::SetText(m_request.text);
            return true;
        }
        return CDialog::PreTranslateMessage(message);
    }

    // Escape and the close box.
    void OnCancel() override {
        // A box with neither Cancel, a lone OK, nor a Yes/No that may be declined stays open:
        // Abort/Retry/Ignore, or Yes/No with MB_NEEDSANSWER, has no answer that Escape could stand
        // for.
        const UINT buttons = m_request.type & MB_TYPEMASK;
        if (GetDlgItem(IDCANCEL))
            EndDialog(IDCANCEL);
        else if (buttons == MB_OK)
            EndDialog(IDOK);
        else if (buttons == MB_YESNO && !(m_request.type & MB_NEEDSANSWER))
            EndDialog(IDNO);
    }
    void OnOK() override { EndDialog(IDOK); }

    // Only a box with a lone OK can be closed for the user, since no choice is lost. The text goes
    // back to the caller; for other boxes the result is empty and they stay open.
    std::optional<CString> CloseIfNotice() {
        if ((m_request.type & MB_TYPEMASK) != MB_OK) return std::nullopt;
        EndDialog(IDOK);
        return m_request.text;
    }

protected:
    bool OnCommand(WPARAM wParam, LPARAM lParam) override {
        const UINT id = LOWORD(wParam);
        // OK and Cancel go through the base class, which leads to OnOK and OnCancel. The other
        // buttons end the box here with their own id, on notification code 0, a click.
        if (!lParam || id == IDOK || id == IDCANCEL) return CDialog::OnCommand(wParam, lParam);
        if (HIWORD(wParam) == 0 && id != textId) EndDialog(static_cast<int>(id));
        return true;
    }

private:
    // A box that comes by itself takes the keyboard in the middle of a text, whose letters are no answers. A
    // pause says that the user has seen it.
    bool IsRestOfText() {
        constexpr std::uint64_t pause = 1000;
        if (!m_isInText) return false;
        const std::uint64_t now = GetTickCount64();
        // Each key message is measured from the one before, not from the opening. With keys 300
        // and 900 ms after the opening, both are swallowed; one at 2000 ms comes 1100 ms after the
        // last, so it gets through, and the flag stays false from then on.
        m_isInText = now - std::exchange(m_lastKey, now) < pause;
        return m_isInText;
    }

    void AddControl(int id, const char* windowClass, const std::string& text, std::uint32_t style) {
        ControlTemplate& control = m_layout.controls.emplace_back();
        control.id = id;
        control.windowClass = windowClass;
        control.text = text;
        control.style = style | WS_CHILD | WS_VISIBLE;
    }

    void LayOut() {
        const QFontMetrics metrics(GetStockFont(DEFAULT_GUI_FONT)->ToQFont());
        const QRect text = metrics.boundingRect(QRect(0, 0, longestLine, 10000), Qt::TextWordWrap,
                                                ToQString(m_request.text.String()));
        const bool hasIcon = GetDlgItem(iconId) != nullptr;
        const int textLeft = margin + (hasIcon ? iconSize + margin : 0);
        const int contentHeight = std::max(text.height() + 2, hasIcon ? iconSize : 0);
        const int count = static_cast<int>(GetButtons(m_request.type).size());
        // There is one gap fewer than buttons: two take 2 * 88 - 8 = 168 pixels. With a short text
        // the client width is then 240 + 16 = 256, and the buttons start at 72 and 160, ending at
        // the right margin.
        const int buttonsWidth = count * (buttonSize.cx + buttonGap) - buttonGap;
        const CSize client(std::max({textLeft + text.width() + 4, margin + buttonsWidth, narrowest}) + margin,
                           margin + contentHeight + margin + buttonSize.cy + margin);

        NativeWindow::Find(this)->SetClientSize(client);
        if (hasIcon) GetDlgItem(iconId)->MoveWindow(margin, margin, iconSize, iconSize);
        // Centres a short text beside the icon: a height of 15 in a content height of 32 puts it
        // (32 - 15 - 2) / 2 = 7 pixels below the margin. A text taller than the icon starts at the
        // margin.
        GetDlgItem(textId)->MoveWindow(textLeft, margin + (contentHeight - text.height() - 2) / 2,
                                       text.width() + 4, text.height() + 2);
        int x = client.cx - margin - buttonsWidth;
        for (const ButtonText& button : GetButtons(m_request.type)) {
            GetDlgItem(button.id)->MoveWindow(x, client.cy - margin - buttonSize.cy, buttonSize.cx,
                                              buttonSize.cy);
            x += buttonSize.cx + buttonGap;
        }
    }

    // Only a reference, so the request must live until DoModal has returned. RunHere's own copy
    // does.
    const MessageBoxRequest& m_request;
    DialogTemplate m_layout;
    // Taken while the object is being built, before the box has a window that could take the
    // focus.
    const HWND m_formerFocus = CWnd::GetFocus() ? CWnd::GetFocus()->m_hWnd : nullptr;
    bool m_isInText = GetLastPress() && GetLastPress()->isTyping;
    std::uint64_t m_lastKey = GetTickCount64();
};

// A static inside a function exists from its first use, whatever the order in which other globals
// are set up. Empty means that real boxes are shown.
MessageBoxAnswers::Answer& TestAnswer() {
    static MessageBoxAnswers::Answer answer;
    return answer;
}

// Takes a copy, so that the application's name can fill an empty caption without changing the
// caller's request. An answer function sees the caption already filled in.
int RunHere(MessageBoxRequest request) {
    if (request.caption.IsEmpty() && AfxGetApp()) request.caption = AfxGetApp()->m_strAppName;
    if (TestAnswer()) return TestAnswer()(request);
    return MessageBoxDialog(request).DoModal();
}

int ReportException(const CString& message, std::uint32_t type) {
    return AfxMessageBox(message, type ? type : MB_ICONEXCLAMATION);
}

// Exceptions can show themselves from the moment that the library is loaded.
[[maybe_unused]] const bool reporterIsSet = (CException::SetReporter(ReportException), true);

}  // namespace

// Null if the current modal dialog is of another kind. The dialog's class is private to these
// functions, so callers get it as a CWnd and CloseWaitingNotice casts it back.
CWnd* GetWaitingMessageBox() {
    return dynamic_cast<MessageBoxDialog*>(CWnd::FromHandle(GetModalDialog()));
}

std::optional<CString> CloseWaitingNotice() {
    auto* box = dynamic_cast<MessageBoxDialog*>(GetWaitingMessageBox());
    return box ? box->CloseIfNotice() : std::nullopt;
}

int RunMessageBox(const MessageBoxRequest& request) {
    if (MessageQueue::Get().IsMainThread()) return RunHere(request);
    std::promise<int> answer;
    // The caller blocks in get() until the box is answered, which keeps the captured references
    // valid. It must not hold a lock that the main thread needs, or neither would go on.
    PostToMainThread([&] {
        try {
            answer.set_value(RunHere(request));
        } catch (...) {
            // Hands the exception to the waiting thread, which throws it again from get(). Without
            // this the promise would stay unset and that thread would wait forever.
            answer.set_exception(std::current_exception());
        }
    });
    return answer.get_future().get();
}

int AfxMessageBox(const char* text, UINT type, UINT) {
    MessageBoxRequest request;
    request.text = text;
    request.type = type;
    return RunMessageBox(request);
}

int AfxMessageBox(UINT textId, UINT type, UINT helpContext) {
    return AfxMessageBox(GetResourceString(static_cast<std::int32_t>(textId)), type, helpContext);
}

// Keeps the former function, so that these objects can be nested. They must end in the reverse
// order of their making, because each puts back what it found.
MessageBoxAnswers::MessageBoxAnswers(Answer answer)
    : m_former(std::exchange(TestAnswer(), std::move(answer))) {}

MessageBoxAnswers::~MessageBoxAnswers() {
    TestAnswer() = std::move(m_former);
}
