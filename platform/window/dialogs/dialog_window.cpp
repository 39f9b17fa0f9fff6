#include "platform/window/dialogs/dialog_window.h"

#include <QLineEdit>
#include <QRegularExpression>
#include <algorithm>
#include <map>

#include "common/scope_exit.h"
#include "platform/window/application.h"
#include "platform/window/controls/native_control.h"
#include "platform/window/controls/static.h"
#include "platform/window/drawing/dc.h"
#include "platform/window/input_block.h"
#include "platform/window/native/native_window.h"
#include "platform/window/native/qt_convert.h"
#include "platform/window/resources/resource_templates.h"
#include "platform/window/resources/resources.h"

namespace {

// Windows keep only a pointer to their font.
CFont* FindFont(const std::string& name, int size) {
    if (size == 8 && (name == "MS Sans Serif" || name == "MS Shell Dlg"))
        return GetStockFont(DEFAULT_GUI_FONT);
    static std::map<std::pair<std::string, int>, CFont> fonts;
    CFont& font = fonts[{name, size}];
    if (!font) font.CreatePointFont(size * 10, name.c_str());
    return &font;
}

// A label or the text of a tick box. What a push button does, or a sign such as "+", says nothing about
// others.
bool IsLabel(const ControlTemplate& control) {
    const UINT type = control.style & BS_TYPEMASK;
    const bool isPushed = type == BS_PUSHBUTTON || type == BS_DEFPUSHBUTTON || type == BS_OWNERDRAW;
    return (control.windowClass == "Static" || (control.windowClass == "Button" && !isPushed)) &&
           ToQString(control.text).contains(QRegularExpression("\\w"));
}

// What those who listen to the screen hear of a control that has no text: the label before it, which also
// names the slider and the arrows of a field, or for a button that opens a section the label after it.
// Without a label it is what the dialog is for.
std::string FindName(const DialogTemplate& dialog, std::size_t index) {
    if (dialog.controls[index].windowClass == "Button" && index + 1 < dialog.controls.size()) {
        const ControlTemplate& next = dialog.controls[index + 1];
        const bool isBeside = next.place.top < dialog.controls[index].place.bottom;
        if (IsLabel(next) && isBeside && !(next.style & BS_PUSHLIKE)) return next.text;
    }
    while (index-- > 0) {
        const ControlTemplate& before = dialog.controls[index];
        if (IsLabel(before)) return before.text;
        if (before.windowClass == "Button" || (before.windowClass == "Static" && before.text.empty())) break;
    }
    return dialog.caption;
}

void NameControl(QWidget& widget, const DialogTemplate& dialog, std::size_t index) {
    const ControlTemplate& control = dialog.controls[index];
    if (control.windowClass == "Static" || !control.text.empty()) return;
    const QString name = PlainText(ToQString(FindName(dialog, index)));
    widget.setAccessibleName(name);
    // Here Qt says a combo box's value in place of its name.
    if (control.windowClass == "ComboBox") widget.setAccessibleDescription(name);
    if (auto* typed = widget.findChild<QLineEdit*>()) typed->setAccessibleName(name);
}

void MakeTemplateControl(const DialogTemplate& dialog, std::size_t index, CWnd& object, CFont* font) {
    const ControlTemplate& control = dialog.controls[index];
    CREATESTRUCT create{control.windowClass,
                        control.text,
                        control.style | WS_CHILD,
                        control.exStyle,
                        DialogUnitsToPixels(control.place),
                        &object,
                        static_cast<UINT>(control.id),
                        nullptr};
    NativeWindow* window = MakeControlWindow(create, font);
    if (!window) return;
    NameControl(*window->m_widget, dialog, index);
    auto* picture = control.picture ? dynamic_cast<CStatic*>(window->Object()) : nullptr;
    if (!picture) return;
    CBitmap bitmap;
    if ((control.style & SS_TYPEMASK) == SS_BITMAP && bitmap.LoadBitmap(control.picture)) {
        picture->SetBitmap(bitmap);
    } else {
        picture->SetIcon(LoadIcon(control.picture));
    }
}

}  // namespace

NativeWindow* MakeControlWindow(CREATESTRUCT& create, CFont* font) {
    NativeWindow* window = MakeWindow(create, nullptr);
    if (!window) {
        // A class of the program: its object comes later and draws.
        create.className.Empty();
        window = MakeWindow(create, nullptr);
    }
    if (window) window->Send(WM_SETFONT, reinterpret_cast<WPARAM>(font));
    return window;
}

bool MakeDialogWindow(const DialogTemplate& dialog, CWnd& object, CWnd* parent) {
    const CRect place = DialogUnitsToPixels(dialog.place);
    const bool isChild = dialog.style & WS_CHILD;
    CREATESTRUCT create{"Dialog", dialog.caption, dialog.style & ~WS_VISIBLE, dialog.exStyle, {}, parent,
                        0,        nullptr};
    if (isChild) create.rect = place;
    if (!object.PreCreateWindow(create)) return false;
    NativeWindow* window = MakeWindow(create, &object);
    if (!window) return false;
    CFont* font = FindFont(dialog.fontName, dialog.fontSize);
    window->Send(WM_SETFONT, reinterpret_cast<WPARAM>(font));
    if (!isChild) window->SetClientSize(place.Size());
    for (std::size_t index = 0; index < dialog.controls.size(); ++index)
        MakeTemplateControl(dialog, index, object, font);
    return object.m_hWnd != nullptr;
}

bool CWnd::CreateFromTemplate(UINT templateId, CWnd* parent) {
    const DialogTemplate* dialog = FindDialogTemplate(static_cast<std::int32_t>(templateId));
    return dialog && MakeDialogWindow(*dialog, *this, parent);
}

namespace {

HWND s_innermostModal = nullptr;

// The main window, for a tool window or a dialog.
CWnd* FindLastOwner(CWnd* window) {
    while (window && window->GetOwner())
        window = window->GetOwner();
    return window;
}

// The window behind a modal dialog: the given one's, or what the user is working in, or worked in last.
CWnd* FindModalOwner(CWnd* given) {
    CWnd* window = given && given->m_hWnd ? given : CWnd::GetActiveWindow();
    if (window) return window->GetTopLevelParent();
    std::vector<CWnd*> windows = CWnd::GetTopLevelWindows();
    std::erase_if(windows, [](const CWnd* other) { return !other->IsWindowVisible(); });
    const auto front = std::ranges::find_if(windows, &CWnd::IsWindowEnabled);
    if (front != windows.end()) return *front;
    // Work that has hidden its progress window keeps all others disabled.
    return windows.empty() ? nullptr : FindLastOwner(windows.front());
}

}  // namespace

bool IsModalDialogRunning() {
    return s_innermostModal != nullptr;
}

HWND GetModalDialog() {
    return s_innermostModal;
}

int RunModalDialog(CWnd* owner, CWnd& dialog, const std::function<bool(CWnd*)>& make) {
    owner = FindModalOwner(owner);
    const HWND outer = s_innermostModal;
    const ScopeExit closing([&] {
        s_innermostModal = outer;
        const bool hadKeyboard = CWnd::GetActiveWindow() == &dialog;
        dialog.DestroyWindow();
        // The desktop may give it to the owner of both.
        if (outer && hadKeyboard) ActivateNativeWindow(outer);
    });
    // Enabled again before the dialog goes: the desktop then brings it back to the front.
    const CInputBlock ownerBlock(owner);
    // The main window's commands could otherwise hide the dialog with its owner, or change what it asks
    // about.
    const CInputBlock mainBlock(FindLastOwner(owner));
    // A tool window can open a dialog while another is open, which cannot end before this one has.
    const CInputBlock outerBlock(CWnd::FromHandle(outer));
    if (!make(owner)) return -1;
    s_innermostModal = dialog.m_hWnd;
    dialog.ShowWindow(SW_SHOW);
    return dialog.RunModalLoop();
}
