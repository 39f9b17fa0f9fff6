/*
 * Finds the top-level widget to put a desktop dialog in front of, counts the DialogOwner objects
 * alive so that others can ask whether one is open, and activates that widget's window at the end.
 */
#include "platform/window/dialogs/dialog_owner.h"

#include "platform/window/application.h"
#include "platform/window/native/native_window.h"
#include "platform/window/user_beside_work.h"

static int s_owners = 0;

bool IsDesktopDialogOpen() {
    return s_owners > 0;
}

static QWidget* FindOwnerWidget(const CWnd* owner) {
    if (!owner) owner = CWnd::GetActiveWindow();
    if (!owner) owner = AfxGetMainWnd();
    const QWidget* widget = NativeWindow::WidgetOf(owner);
    return widget ? widget->window() : nullptr;
}

DialogOwner::DialogOwner(const CWnd* owner) : m_widget(FindOwnerWidget(owner)) {
    ++s_owners;
}

DialogOwner::~DialogOwner() {
    --s_owners;
    // The QPointer is null if the widget was destroyed meanwhile.
    if (const NativeWindow* window = m_widget ? NativeWindow::FromWidget(m_widget) : nullptr)
        ActivateNativeWindow(window->m_handle);
}
