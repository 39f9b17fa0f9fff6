/*
 * Shows tool tips through Qt's QToolTip. The inherited ToolWatcher keeps the tools and reports
 * where the mouse rests; Rest then decides whether and when, and Show puts the text up. The
 * watcher is made by the first call that needs it, and until then the queries answer with an empty
 * text or zero.
 */
#include "platform/window/controls/tool_tip.h"

#include <QApplication>
#include <QStyle>
#include <QTimer>
#include <QToolTip>

#include "platform/window/controls/tool_watcher.h"
#include "platform/window/native/native_window.h"
#include "platform/window/native/qt_convert.h"

class CToolTipCtrl::Watcher : public ToolWatcher {
public:
    Watcher() {
        m_onRest = [this](const Tool& tool, CPoint screen) { Rest(tool, ToQPoint(screen)); };
    }

    bool m_isActive = true;
    // Counted from when the mouse comes to rest, including Qt's own delay; 0 adds nothing to that.
    int m_initialDelay = 0;
    // With -1 Qt chooses the time by the length of the text.
    int m_shownTime = -1;
    int m_maxWidth = 0;

private:
    void Rest(const Tool& tool, QPoint screen) {
        if (!m_isActive || tool.text.IsEmpty()) return;
        // Qt has waited some time already.
        const int wait = m_initialDelay - QApplication::style()->styleHint(QStyle::SH_ToolTip_WakeUpDelay);
        // With 1000 asked for and 700 already spent by Qt, 300 are left to wait.
        if (wait <= 0) {
            Show(tool, screen);
        } else {
            // The tool is copied because the list may change during the wait. The timer is bound
            // to this object and does not fire once it is gone. A mouse that has moved at all
            // cancels the text.
            QTimer::singleShot(wait, this, [this, tool, screen] {
                if (QCursor::pos() == screen) Show(tool, screen);
            });
        }
    }

    void Show(const Tool& tool, QPoint screen) {
        // Looked up again, as the window may have been destroyed during the wait.
        QWidget* widget =
            NativeWindow::Find(tool.window) ? NativeWindow::Find(tool.window)->m_widget : nullptr;
        if (!widget) return;
        QString text = ToQString(tool.text.String());
        // Only formatted texts are broken into lines.
        if (m_maxWidth > 0 && widget->fontMetrics().horizontalAdvance(text) > m_maxWidth)
            text =
                QStringLiteral("<p>%1</p>").arg(text.toHtmlEscaped().replace(u'\n', QStringLiteral("<br>")));
        // Qt hides the text when the mouse leaves the rectangle given here.
        QToolTip::showText(screen, text, widget, ToQRect(GetPlace(tool)), m_shownTime);
    }
};

// Defined here because the header only declares Watcher, and deleting it needs the whole type.
CToolTipCtrl::CToolTipCtrl() = default;
CToolTipCtrl::~CToolTipCtrl() = default;

bool CToolTipCtrl::Create(CWnd* parent, std::uint32_t) {
    // A new watcher replaces the old one, together with its tools and times.
    m_watcher = std::make_unique<Watcher>();
    return parent != nullptr;
}

bool CToolTipCtrl::AddTool(CWnd* window, const char* text, const CRect* rect, UINT id) {
    if (!window || !window->m_hWnd) return false;
    if (!m_watcher) m_watcher = std::make_unique<Watcher>();
    m_watcher->Add({window->m_hWnd, id, rect == nullptr, rect ? *rect : CRect(), text});
    return true;
}

void CToolTipCtrl::DelTool(CWnd* window, UINT id) {
    if (m_watcher && window) m_watcher->Remove(window->m_hWnd, id);
}

void CToolTipCtrl::SetToolRect(CWnd* window, UINT id, const CRect& rect) {
    auto* tool = m_watcher && window ? m_watcher->Find(window->m_hWnd, id) : nullptr;
    if (!tool) return;
    // GetPlace ignores the rectangle of a whole tool, so the flag must go too.
    tool->isWhole = false;
    tool->rect = rect;
}

CString CToolTipCtrl::GetText(CWnd* window, UINT id) const {
    const auto* tool = m_watcher && window ? m_watcher->Find(window->m_hWnd, id) : nullptr;
    return tool ? tool->text : CString();
}

int CToolTipCtrl::GetToolCount() const {
    return m_watcher ? m_watcher->GetCount() : 0;
}

void CToolTipCtrl::Activate(bool active) {
    if (!m_watcher) m_watcher = std::make_unique<Watcher>();
    m_watcher->m_isActive = active;
    if (!active) Pop();
}

void CToolTipCtrl::SetDelayTime(UINT kind, int milliseconds) {
    if (!m_watcher) m_watcher = std::make_unique<Watcher>();
    if (kind == TTDT_AUTOPOP) {
        m_watcher->m_shownTime = milliseconds;
    } else if (kind != TTDT_RESHOW) {
        m_watcher->m_initialDelay = milliseconds;
    }
}

void CToolTipCtrl::Pop() {
    // The object may be global and outlive the application. Qt has just one tool tip, so this
    // hides it whoever showed it.
    if (qApp) QToolTip::hideText();
}
