/*
 * Decides what a key does in a dialog before the control with the focus gets it.
 * CWnd::IsDialogMessage asks that control with WM_GETDLGCODE which keys it wants, lets LostText
 * hold back typed text that has no field to go to, and turns the rest into moves of the focus,
 * button clicks or WM_COMMAND messages. The searches run over one flat list of the visible,
 * enabled controls, nested dialogs included, so its order is also the order of Tab. One LostText
 * serves all dialogs and keeps its state from message to message.
 */
#include "platform/window/dialogs/dialog_keys.h"

#include <QPushButton>
#include <QTimer>
#include <algorithm>
#include <optional>
#include <utility>

#include "platform/window/controls/combo_box.h"
#include "platform/window/controls/native_button.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/desktop.h"
#include "platform/window/native/qt_convert.h"

namespace {

bool IsDialog(const CWnd& window) {
    return window.GetWindowClass() == "Dialog";
}

// The outermost dialog or form that a control belongs to.
CWnd& GetWholeDialog(const CWnd& window) {
    CWnd* dialog = const_cast<CWnd*>(&window);
    // Climbs only while the parent is a dialog too: a button on a page inside a dialog leads to
    // the page and then to the dialog. A window whose parent is something else is returned itself.
    while (dialog->GetStyle() & WS_CHILD) {
        CWnd* parent = dialog->GetParent();
        if (!parent || !IsDialog(*parent)) break;
        dialog = parent;
    }
    return *dialog;
}

void CollectControls(const CWnd& dialog, std::vector<CWnd*>& controls) {
    for (CWnd* child : dialog.GetChildren()) {
        // This comes before the descent, so a hidden or disabled inner dialog takes all its
        // controls out of the list, whatever their own styles say.
        if ((child->GetStyle() & (WS_VISIBLE | WS_DISABLED)) != WS_VISIBLE) continue;
        if (IsDialog(*child)) {
            CollectControls(*child, controls);
        } else {
            controls.push_back(child);
        }
    }
}

std::vector<CWnd*> GetUsableControls(const CWnd& dialog) {
    std::vector<CWnd*> controls;
    CollectControls(dialog, controls);
    return controls;
}

NativeButton* ToButton(const CWnd* control) {
    return FindControl<NativeButton>(control);
}

bool IsPushButton(const CWnd* control) {
    const NativeButton* button = ToButton(control);
    return button && (button->Type() == BS_PUSHBUTTON || button->Type() == BS_DEFPUSHBUTTON);
}

// Tab goes to the chosen radio button of a group, or to the first one; arrows reach the others.
bool IsRadioStop(CWnd& control) {
    // In a group of three with the second one chosen, only the second is a stop. With none chosen
    // it is the first that can be used; a chosen one that is hidden or disabled doesn't count
    // there.
    if (ToButton(&control)->m_check) return true;
    std::vector<CWnd*> group = GetControlGroup(control);
    std::erase_if(group, [](const CWnd* sibling) {
        return !ToButton(sibling) || !ToButton(sibling)->IsRadio() || !sibling->IsWindowEnabled() ||
               !sibling->IsWindowVisible();
    });
    return !group.empty() && group.front() == &control &&
           std::ranges::none_of(group, [](const CWnd* sibling) { return ToButton(sibling)->m_check != 0; });
}

bool IsTabStop(CWnd& control) {
    const NativeButton* button = ToButton(&control);
    // For a radio button the state of its group decides, and WS_TABSTOP is not looked at.
    return button && button->IsRadio() ? IsRadioStop(control) : (control.GetStyle() & WS_TABSTOP) != 0;
}

void SendCommand(CWnd& dialog, UINT id) {
    // An id without a control is still sent, with a null handle, so Escape works in a dialog that
    // has no Cancel button. A disabled button blocks its command.
    const CWnd* button = dialog.GetDescendantWindow(id);
    if (button && !button->IsWindowEnabled()) return;
    dialog.SendMessage(WM_COMMAND, MAKEWPARAM(id, BN_CLICKED),
                       reinterpret_cast<LPARAM>(button ? button->m_hWnd : nullptr));
}

void PressReturn(CWnd& dialog, CWnd* focus) {
    // A focused push button goes before the default one. FindDefaultButton skips hidden and
    // disabled buttons, so with such a default the dialog gets IDOK, unless the control with that
    // id is disabled.
    CWnd* button = IsPushButton(focus) ? focus : FindDefaultButton(dialog);
    if (!button) {
        SendCommand(dialog, IDOK);
    } else if (button->IsWindowEnabled()) {
        ToButton(button)->Widget().click();
    }
}

// A barcode reader ends each text with it. Somebody who fills in several fields isn't ready yet.
bool IsEndOfOneField(const CWnd& dialog, const MSG& message) {
    const auto isField = [](CWnd* control) {
        return (control->SendMessage(WM_GETDLGCODE) & DLGC_HASSETSEL) != 0;
    };
    return message.lParam & kEndOfReading && FindDefaultButton(dialog) &&
           std::ranges::count_if(GetUsableControls(dialog), isField) > 1;
}

// Moves among the buttons of a group, as in a ring. A radio button is chosen by that.
bool MoveInGroup(CWnd& focus, bool backwards) {
    if (!ToButton(&focus)) return false;
    std::vector<CWnd*> group = GetControlGroup(focus);
    std::erase_if(group, [](const CWnd* control) {
        return !ToButton(control) || !control->IsWindowVisible() || !control->IsWindowEnabled();
    });
    const auto self = std::ranges::find(group, &focus);
    // True although nothing moves: the arrow key is used up, and doesn't reach the button.
    if (group.size() < 2 || self == group.end()) return true;
    const std::size_t place = static_cast<std::size_t>(self - group.begin());
    // Adding size - 1 is a step back without going below zero: from place 0 of 3, (0 + 2) % 3
    // gives 2, the last one.
    CWnd* next = group[(place + (backwards ? group.size() - 1 : 1)) % group.size()];
    next->SetFocus();
    if (ToButton(next)->Type() == BS_AUTORADIOBUTTON) ToButton(next)->Widget().click();
    return true;
}

char32_t GetMnemonic(const CWnd& control) {
    const QString label = ToQString(control.GetWindowText().String());
    // The inner ++i steps over the second character of a pair, so "&&" stays a plain ampersand:
    // "Cut && &Paste" gives 'p'. An ampersand at the very end is never reached as a mark.
    for (qsizetype i = 0; i + 1 < label.size(); ++i)
        if (label[i] == u'&' && label[++i] != u'&') return label[i].toLower().unicode();
    return 0;
}

// The letter must be in lower case already, since GetMnemonic returns it so.
bool HasMnemonic(const CWnd& control, char32_t letter) {
    const bool isLabel = control.GetWindowClass().CompareNoCase("Static") == 0;
    const bool isButton = control.GetWindowClass().CompareNoCase("Button") == 0;
    const bool isPlain = isLabel && control.GetStyle() & SS_NOPREFIX;
    return (isLabel || isButton) && !isPlain && GetMnemonic(control) == letter;
}

bool PressMnemonic(CWnd& dialog, CWnd* focus, char32_t letter) {
    letter = QChar::toLower(letter);
    std::vector<CWnd*> controls = GetUsableControls(dialog);
    // The search goes on after the control with the focus, so that controls can share a letter.
    const auto self = std::ranges::find(controls, focus);
    // Puts the focused control last: A B C D with the focus on B is searched as C D A B. Pressing
    // a shared letter again thus reaches the next control, and the focused one only when no other
    // has it.
    if (self != controls.end()) std::rotate(controls.begin(), self + 1, controls.end());
    const auto found =
        std::ranges::find_if(controls, [&](const CWnd* control) { return HasMnemonic(*control, letter); });
    if (found == controls.end()) return false;

    CWnd* control = *found;
    if (NativeButton* button = ToButton(control)) {
        control->SetFocus();
        button->Widget().click();
        return true;
    }
    // A label or a frame stands for the next control.
    const std::vector<CWnd*> order = GetUsableControls(dialog);
    const std::vector<CWnd*> stops = GetTabStops(dialog);
    // Needs the unrotated order, because a label names what follows it in the dialog. There is no
    // wrap: after a last label without a stop behind it the focus stays, and the letter still
    // counts as used.
    for (auto next = std::ranges::find(order, control); next != order.end(); ++next) {
        if (std::ranges::find(stops, *next) == stops.end()) continue;
        FocusByKey(**next);
        break;
    }
    return true;
}

// A barcode reader sends a text wherever the keyboard is. One that no field takes presses nothing, and
// chooses nothing in a list.
class LostText {
public:
    // For a control that takes no text.
    bool Takes(const CWnd& dialog, const MSG& message) {
        // Takes the waiting letter out first. Return right after it presses its button at once;
        // another character or a space drops it, as the text goes on. Other key messages, such as
        // the release of the letter's own key, put it back.
        const std::optional<Letter> first = std::exchange(m_first, std::nullopt);
        if (first && message.message == WM_KEYDOWN && message.wParam == VK_RETURN) return Press(*first);
        if (first && message.message != WM_CHAR && message.wParam != VK_SPACE) m_first = first;
        const auto key = static_cast<UINT>(message.wParam);
        // In a dialog a first letter may press its button.
        const auto presses = [key](const CWnd* control) {
            return HasMnemonic(*control, QChar::toLower(key));
        };
        // A letter is swallowed when it continues a text, when the dialog is a child form, or when
        // no usable control has it as its mnemonic. Otherwise IsDialogMessage hands it to
        // PressAlone.
        const bool isLetter = message.message == WM_CHAR && key > VK_SPACE &&
                              (GoesOn(message) || dialog.GetStyle() & WS_CHILD ||
                               std::ranges::none_of(GetUsableControls(dialog), presses));
        return (isLetter || TakesEnd(message)) && Note(message);
    }

    // A name may begin with the letter of a button. So that is pressed when no other letter follows.
    bool PressAlone(const CWnd& dialog, const CWnd& focus, const MSG& message) {
        constexpr int pause = 300;
        // The number makes older timers void: when a second letter has started its own wait, the
        // timer of the first finds 2 instead of 1 and does nothing. Qt drops the timer if the
        // dialog's widget is destroyed before.
        const int number = ++m_letters;
        m_first = Letter{dialog.m_hWnd, focus.m_hWnd, static_cast<char32_t>(message.wParam)};
        QTimer::singleShot(pause, NativeWindow::WidgetOf(&dialog), [this, number] {
            if (m_first && number == m_letters) Press(*std::exchange(m_first, std::nullopt));
        });
        // From here on the next letters count as a continuation, so Takes swallows them and
        // forgets the waiting one.
        return Note(message);
    }

    // One or two letters choose an item of a closed list, until it shows that none begins with the text.
    bool TakesFromList(CComboBox& list, const MSG& message) {
        if (TakesEnd(message)) return Note(message);
        if (message.message != WM_CHAR || message.wParam < VK_SPACE) return false;
        if (GoesOn(message)) return Note(message);
        // Another list, or a second without a letter, starts a new text. The selection is kept
        // from before its first letter, to be restored if the text turns out not to be meant for
        // the list.
        if (m_list != list.m_hWnd || message.time - m_listTime >= kLongestPause) {
            m_list = list.m_hWnd;
            m_former = list.GetCurSel();
            m_typed.clear();
        }
        m_listTime = message.time;
        const auto letter = static_cast<char32_t>(message.wParam);
        m_typed += QString::fromUcs4(&letter, 1);
        // The same letter repeated, as in "bbb", is left to the list, even if no item begins with
        // that. For "bx" the items are searched.
        const bool isSameLetter = m_typed.count(m_typed[0], Qt::CaseInsensitive) == m_typed.size();
        if (isSameLetter || list.FindString(-1, m_typed.toStdString().c_str()) != CB_ERR) return false;
        if (list.GetCurSel() != m_former) {
            list.SetCurSel(m_former);
            list.GetParent()->SendMessage(WM_COMMAND, MAKEWPARAM(list.GetDlgCtrlID(), CBN_SELCHANGE),
                                          reinterpret_cast<LPARAM>(list.m_hWnd));
        }
        // The list has been given up: the rest of the text, with its spaces and its Return, is
        // swallowed by the checks at the top.
        return Note(message);
    }

    // A list of rows goes to the one that begins with a letter.
    bool TakesFromRows(const MSG& message) {
        if (TakesEnd(message)) return Note(message);
        if (message.message != WM_CHAR || message.wParam <= VK_SPACE) return false;
        // The letters themselves go on to the list. Two within a second are taken for a text, and
        // only then is a Space or Return soon after swallowed; after a single letter both still
        // work.
        if (message.time - std::exchange(m_listTime, message.time) < kLongestPause) Note(message);
        return false;
    }

private:
    struct Letter {
        HWND dialog;
        HWND focus;
        char32_t letter;
    };
    static constexpr std::uint32_t kLongestPause = 1000;

    bool Press(const Letter& first) {
        // Ends the text before the click, which may run a dialog of its own, so that the keys
        // after it aren't swallowed as a continuation. The windows are looked up again from their
        // handles, since time has passed.
        m_time = 0;
        CWnd* const dialog = CWnd::FromHandle(first.dialog);
        if (dialog) PressMnemonic(*dialog, CWnd::FromHandle(first.focus), first.letter);
        return true;
    }

    bool GoesOn(const MSG& message) const { return message.time - m_time < kLongestPause; }
    bool TakesEnd(const MSG& message) const {
        return message.message == WM_KEYDOWN && (message.wParam == VK_SPACE || message.wParam == VK_RETURN) &&
               GoesOn(message);
    }
    bool Note(const MSG& message) {
        // Each key that is taken moves the limit on, so a long text counts as one while its pauses
        // stay under a second.
        m_time = message.time;
        return true;
    }

    std::uint32_t m_time = 0;
    std::optional<Letter> m_first;
    int m_letters = 0;
    HWND m_list = nullptr;
    std::uint32_t m_listTime = 0;
    int m_former = CB_ERR;
    QString m_typed;
};

}  // namespace

std::vector<CWnd*> GetTabStops(const CWnd& dialog) {
    std::vector<CWnd*> stops = GetUsableControls(dialog);
    std::erase_if(stops, [](CWnd* control) { return !IsTabStop(*control); });
    return stops;
}

void FocusByKey(CWnd& control) {
    // Sliders and lists show the focus only to those who use the keyboard.
    if (QWidget* widget = NativeWindow::WidgetOf(&control))
        widget->window()->setAttribute(Qt::WA_KeyboardFocusChange);
    control.SetFocus();
    SelectWholeText(control);
}

void MoveFocus(const CWnd& dialog, bool backwards) {
    const CWnd& whole = GetWholeDialog(dialog);
    const std::vector<CWnd*> stops = GetTabStops(whole);
    if (stops.empty()) return;
    CWnd* focus = CWnd::GetFocus();
    const auto self = std::ranges::find(stops, focus);
    if (self != stops.end()) {
        const std::size_t place = static_cast<std::size_t>(self - stops.begin());
        FocusByKey(*stops[(place + (backwards ? stops.size() - 1 : 1)) % stops.size()]);
        return;
    }
    // From a control that is no stop to the next one that is.
    const std::vector<CWnd*> order = GetUsableControls(whole);
    // When the focus is on nothing in the list, this is the end: forwards then gives the first
    // stop, backwards the last one. The reverse iterator starts at the control before the focused
    // one.
    const auto from = std::ranges::find(order, focus);
    const auto isStop = [&](CWnd* control) { return std::ranges::find(stops, control) != stops.end(); };
    if (backwards) {
        const auto former = std::find_if(std::make_reverse_iterator(from), order.rend(), isStop);
        FocusByKey(former == order.rend() ? *stops.back() : **former);
    } else {
        const auto next = std::find_if(from, order.end(), isStop);
        FocusByKey(next == order.end() ? *stops.front() : **next);
    }
}

CWnd* FindDefaultButton(const CWnd& dialog) {
    const std::vector<CWnd*> controls = GetUsableControls(dialog);
    const auto found = std::ranges::find_if(controls, [](const CWnd* control) {
        return ToButton(control) && ToButton(control)->Type() == BS_DEFPUSHBUTTON;
    });
    return found == controls.end() ? nullptr : *found;
}

void ShowDefaultButton(CWnd& control) {
    CWnd* parent = control.GetParent();
    if (!parent || !IsDialog(*parent)) return;
    const CWnd& dialog = GetWholeDialog(*parent);
    const CWnd* focus = CWnd::GetFocus();
    // The same choice as in PressReturn, so the button that is marked is the one that Return
    // presses.
    const CWnd* standard = IsPushButton(focus) && dialog.IsChild(focus) ? focus : FindDefaultButton(dialog);
    for (const CWnd* button : GetUsableControls(dialog))
        if (IsPushButton(button)) ToButton(button)->Widget().setDefault(button == standard);
    // A button that is disabled loses the focus, and is no longer among those.
    if (IsPushButton(&control) && &control != standard) ToButton(&control)->Widget().setDefault(false);
}

bool CWnd::IsDialogMessage(MSG* message) {
    if (message->message < WM_KEYFIRST || message->message > WM_KEYLAST) return false;
    CWnd* focus = FromHandle(message->hwnd);
    if (!focus || (focus != this && !IsChild(focus))) return false;
    CWnd& dialog = GetWholeDialog(*this);
    const LRESULT wanted = focus->SendMessage(WM_GETDLGCODE, message->wParam, ToParameter(message));
    const auto key = static_cast<UINT>(message->wParam);
    // Comes before the test for DLGC_WANTALLKEYS, so Alt with a letter works from a control that
    // keeps all other keys.
    if (message->message == WM_SYSCHAR) return PressMnemonic(dialog, focus, key);
    if (wanted & DLGC_WANTALLKEYS) return false;
    const bool takesText = wanted & DLGC_WANTCHARS;
    static LostText lostText;
    auto* const list = wanted & DLGC_HASSETSEL ? nullptr : dynamic_cast<CComboBox*>(focus);
    const bool isField = takesText && wanted & DLGC_HASSETSEL;
    // A closed list, a control that wants characters but is no field, and one that takes no text
    // each have their own rule. A field keeps its text, so LostText doesn't see its keys.
    const bool isLost = list        ? lostText.TakesFromList(*list, *message)
                        : takesText ? !isField && lostText.TakesFromRows(*message)
                                    : lostText.Takes(dialog, *message);
    if (isLost) return true;
    // Space presses the button that has the focus.
    if (message->message == WM_CHAR)
        return !takesText && key > VK_SPACE && lostText.PressAlone(dialog, *focus, *message);
    if (message->message != WM_KEYDOWN) return false;
    switch (key) {
        case VK_TAB:
            if (wanted & DLGC_WANTTAB || IsKeyDown(VK_CONTROL)) return false;
            MoveFocus(dialog, IsKeyDown(VK_SHIFT));
            return true;
        case VK_RETURN:
            if (IsKeyDown(VK_CONTROL)) return false;
            // Return at the end of a reading is used up without pressing anything when there are
            // several fields.
            if (!isField || !IsEndOfOneField(dialog, *message)) PressReturn(dialog, focus);
            return true;
        case VK_ESCAPE:
            // Who pulls a slider means that, and not the window around it.
            if (!IsPrimaryButtonDown()) SendCommand(dialog, IDCANCEL);
            return true;
        case VK_LEFT:
        case VK_UP:
        case VK_RIGHT:
        case VK_DOWN:
            return !(wanted & DLGC_WANTARROWS) && MoveInGroup(*focus, key == VK_LEFT || key == VK_UP);
        default:
            return false;
    }
}
