#include "platform/window/dialogs/dialog_owner.h"

#include "platform/window/application.h"
#include "platform/window/native/native_window.h"

static QWidget* FindOwnerWidget(const CWnd* owner) {
    if (!owner) owner = CWnd::GetActiveWindow();
    if (!owner) owner = AfxGetMainWnd();
    const QWidget* widget = NativeWindow::WidgetOf(owner);
    return widget ? widget->window() : nullptr;
}

DialogOwner::DialogOwner(const CWnd* owner) : m_widget(FindOwnerWidget(owner)) {}

DialogOwner::~DialogOwner() {
    if (const NativeWindow* window = m_widget ? NativeWindow::FromWidget(m_widget) : nullptr)
        ActivateNativeWindow(window->m_handle);
}
