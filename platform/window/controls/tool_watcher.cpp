/*
 * Keeps a list of tools and filters the events of their widgets. When Qt reports a resting mouse,
 * the first tool under it is passed to m_onRest, which the owner must have set by then.
 */
#include "platform/window/controls/tool_watcher.h"

#include <QHelpEvent>
#include <algorithm>

#include "platform/window/native/native_window.h"
#include "platform/window/native/qt_convert.h"

void ToolWatcher::Add(const Tool& tool) {
    const NativeWindow* window = NativeWindow::Find(tool.window);
    if (!window) return;
    // Keeps a window and number unique, so adding a tool again replaces it.
    Remove(tool.window, tool.id);
    m_tools.push_back(tool);
    // The text of a button that the program draws may be the name of its picture.
    if (tool.isWhole && !tool.text.IsEmpty() && window->m_className == "Button" &&
        (window->m_style & BS_TYPEMASK) == BS_OWNERDRAW)
        window->m_widget->setAccessibleName(ToQString(tool.text.String()));
    window->m_widget->installEventFilter(this);
    // The mouse goes through a label that is not interested in clicks.
    if (window->m_widget->testAttribute(Qt::WA_TransparentForMouseEvents) && window->m_widget->parentWidget())
        window->m_widget->parentWidget()->installEventFilter(this);
}

// The event filter stays, as other tools of the same window may need it.
void ToolWatcher::Remove(HWND window, UINT id) {
    std::erase_if(m_tools, [&](const Tool& tool) { return tool.window == window && tool.id == id; });
}

// The pointer holds only until the next Add or Remove, which may move the entries.
ToolWatcher::Tool* ToolWatcher::Find(HWND window, UINT id) {
    const auto found = std::ranges::find_if(
        m_tools, [&](const Tool& tool) { return tool.window == window && tool.id == id; });
    return found == m_tools.end() ? nullptr : &*found;
}

CRect ToolWatcher::GetPlace(const Tool& tool) {
    const NativeWindow* window = NativeWindow::Find(tool.window);
    if (!window || !tool.isWhole) return tool.rect;
    // Measured at each call, so the place follows a window that changes its size.
    return {CPoint(), FromQSize(window->ClientArea().size())};
}

bool ToolWatcher::eventFilter(QObject*, QEvent* event) {
    const bool leaves = event->type() == QEvent::Leave || event->type() == QEvent::Hide;
    if (leaves && m_onLeave) m_onLeave();
    if (event->type() != QEvent::ToolTip) return false;
    const QPoint screen = static_cast<QHelpEvent*>(event)->globalPos();
    // Searched by position and not by the watched object, because a label's events may arrive
    // through its parent.
    for (const Tool& tool : m_tools) {
        const NativeWindow* window = NativeWindow::Find(tool.window);
        if (!window || !window->m_widget->isVisible()) continue;
        if (!GetPlace(tool).PtInRect(window->ToClient(window->m_widget->mapFromGlobal(screen)))) continue;
        // The callback may change m_tools, which would invalidate the reference.
        const Tool copy = tool;
        m_onRest(copy, FromQPoint(screen));
        event->accept();
        // Stops the event here, so that the widget does not handle it as well.
        return true;
    }
    return false;
}
