/*
 * Shows a row of tabs as a QTabBar on top of a widget that paints the frame around the content. A
 * choice by the user comes from the bar's signal to Chosen, which asks the parent, then either
 * takes the change over or turns it back. Inserting, deleting and selecting by the program run
 * through ChangeByProgram, which keeps that signal quiet, so the parent hears nothing of them.
 * Both ways keep m_current, the selection that the program sees, in step with the bar.
 */
#include "platform/window/controls/tab_control.h"

#include <QStyleOptionTabWidgetFrame>
#include <QTabBar>

#include "platform/window/controls/native_control.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/native/qt_convert.h"

namespace {

constexpr int contentMargin = 4;

// The tabs stand on the frame around the content.
class TabWidget : public QWidget {
public:
    explicit TabWidget(QWidget* parent) : QWidget(parent), m_tabs(new QTabBar(this)) {
        // The bar draws no base line of its own, because paintEvent draws the frame there.
        m_tabs->setDrawBase(false);
        m_tabs->setExpanding(false);
        // Focus given to the outer widget passes to the bar, which handles the arrow keys.
        setFocusProxy(m_tabs);
    }

    int TabHeight() const { return m_tabs->sizeHint().height(); }

    QTabBar* const m_tabs;

protected:
    void resizeEvent(QResizeEvent*) override { m_tabs->setGeometry(0, 0, width(), TabHeight()); }
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        QStyleOptionTabWidgetFrame option;
        option.initFrom(this);
        option.lineWidth = 1;
        // The frame begins on the last row of the tabs: with a bar 24 high it starts at 23.
        // AdjustRect counts on the same overlap.
        option.rect = rect().adjusted(0, TabHeight() - 1, 0, 0);
        option.tabBarSize = m_tabs->size();
        option.tabBarRect = m_tabs->geometry();
        option.selectedTabRect = m_tabs->tabRect(m_tabs->currentIndex());
        style()->drawPrimitive(QStyle::PE_FrameTabWidget, &option, &painter, this);
    }
};

class NativeTabControl : public NativeWindow {
public:
    explicit NativeTabControl(QWidget* parent) : NativeWindow(new TabWidget(parent), Kind::Control) {
        QObject::connect(&Tabs(), &QTabBar::currentChanged, &Tabs(), [this](int index) { Chosen(index); });
    }

    std::unique_ptr<CWnd> MakeObject() const override { return std::make_unique<CTabCtrl>(); }

    LRESULT Procedure(UINT message, WPARAM wParam, LPARAM lParam) override {
        // Keeps the dialog from using the arrow keys to move between controls, so that they reach
        // the tabs.
        if (message == WM_GETDLGCODE) return DLGC_WANTARROWS;
        return NativeWindow::Procedure(message, wParam, lParam);
    }

    TabWidget& Widget() const { return static_cast<TabWidget&>(*m_widget); }
    QTabBar& Tabs() const { return *Widget().m_tabs; }

    // Each change that can move the selection or alter the bar's height belongs in here. With
    // signals on, the bar would call Chosen and the parent would be told of a change that the
    // program made itself. The index is read back afterwards because the bar may select by itself,
    // as it does with the first tab or when the current one is removed.
    template <typename Change>
    void ChangeByProgram(Change change) {
        const QSignalBlocker silence(&Tabs());
        change(Tabs());
        m_current = Tabs().currentIndex();
        m_widget->update();
        // The first tab gives the bar its height.
        Tabs().setGeometry(0, 0, m_widget->width(), Widget().TabHeight());
    }

    int m_current = -1;

private:
    // The bar has already moved when this runs, while m_current still holds the former tab. If the
    // user goes from 0 to 2, GetCurSel gives 0 during TCN_SELCHANGING and 2 during TCN_SELCHANGE.
    // Without a former tab there is nothing to refuse.
    void Chosen(int index) {
        const HWND handle = m_handle;
        NMHDR notification;
        const bool refused = m_current >= 0 && NotifyParent(notification, TCN_SELCHANGING) != 0;
        // The parent may have destroyed the control while it handled the notification. Only the
        // local copy of the handle may be used until this test has passed.
        if (!Find(handle)) return;
        if (refused) {
            ChangeByProgram([this](QTabBar& tabs) { tabs.setCurrentIndex(m_current); });
            return;
        }
        m_current = index;
        m_widget->update();
        NotifyParent(notification, TCN_SELCHANGE);
    }
};

NativeTabControl* Find(const CTabCtrl* tabControl) {
    return FindControl<NativeTabControl>(tabControl);
}

}  // namespace

std::unique_ptr<NativeWindow> MakeTabControl(const CREATESTRUCT&, QWidget* parent) {
    return std::make_unique<NativeTabControl>(parent);
}

bool CTabCtrl::Create(std::uint32_t style, const CRect& rect, CWnd* parent, UINT id) {
    return Create("SysTabControl32", "", style, rect, parent, id);
}

int CTabCtrl::InsertItem(int index, const char* text, HICON icon) {
    NativeTabControl* native = Find(this);
    if (!native) return -1;
    native->ChangeByProgram([&](QTabBar& tabs) {
        // Qt appends when the index is out of range, so the real position is taken over and
        // returned: 9 with two tabs present gives 2.
        index = tabs.insertTab(index, ToQIcon(icon), ToQString(text));
        // The keys belong to the dialog.
        tabs.setTabText(index, QString(ToQString(text)).replace(u'&', QString()));
    });
    return index;
}

bool CTabCtrl::DeleteItem(int index) {
    NativeTabControl* native = Find(this);
    if (!native || index < 0 || index >= GetItemCount()) return false;
    native->ChangeByProgram([&](QTabBar& tabs) { tabs.removeTab(index); });
    return true;
}

int CTabCtrl::GetItemCount() const {
    const NativeTabControl* native = Find(this);
    return native ? native->Tabs().count() : 0;
}

CString CTabCtrl::GetItemText(int index) const {
    const NativeTabControl* native = Find(this);
    return native ? CString(FromQString(native->Tabs().tabText(index))) : CString();
}

void CTabCtrl::SetItemText(int index, const char* text) {
    if (NativeTabControl* native = Find(this)) native->Tabs().setTabText(index, ToQString(text));
}

int CTabCtrl::GetCurSel() const {
    const NativeTabControl* native = Find(this);
    return native ? native->m_current : -1;
}

int CTabCtrl::SetCurSel(int index) {
    // Read before the change, which overwrites m_current. An index out of range leaves the
    // selection as it was.
    const int former = GetCurSel();
    if (NativeTabControl* native = Find(this))
        native->ChangeByProgram([&](QTabBar& tabs) { tabs.setCurrentIndex(index); });
    return former;
}

bool CTabCtrl::GetItemRect(int index, CRect* rect) const {
    // The bar sits at the widget's origin, so its coordinates are also those of the control.
    const NativeTabControl* native = Find(this);
    if (!native || index < 0 || index >= GetItemCount()) return false;
    *rect = FromQRect(native->Tabs().tabRect(index));
    return true;
}

void CTabCtrl::AdjustRect(bool larger, CRect* rect) const {
    const NativeTabControl* native = Find(this);
    const int tabs = native ? native->Widget().TabHeight() : 0;
    // With tabs 24 high the margins are 4, 27, 4 and 4, so a control of 0, 0, 200, 100 has its
    // content at 4, 27, 196, 96.
    const CRect frame(contentMargin, contentMargin + tabs - 1, contentMargin, contentMargin);
    if (larger) {
        rect->InflateRect(frame);
    } else {
        rect->DeflateRect(frame);
    }
}
