// Menus on the screen. They show what a CMenu holds at the moment when they open.
#include <QActionGroup>
#include <QKeyEvent>
#include <QMenu>
#include <QMenuBar>
#include <QTimer>
#include <algorithm>
#include <functional>
#include <memory>

#include "common/clock.h"
#include "platform/window/drawing/dc.h"
#include "platform/window/menus/menu.h"
#include "platform/window/menus/menu_style.h"
#include "platform/window/native/native_window.h"
#include "platform/window/native/qt_convert.h"

namespace {

using MenuLink = std::shared_ptr<CMenu*>;

bool IsEnabled(const CMenu::Item& item) {
    return !(item.state & (MF_GRAYED | MF_DISABLED));
}

// A barcode reader's text chooses no command: a letter does that when no other one follows. One for all,
// since a letter may open the next menu.
class MenuLetters {
public:
    // Calls back later for a letter that stands alone.
    bool Takes(QMenu& menu, const QKeyEvent& event, const std::function<void(QKeyEvent&)>& press) {
        constexpr std::uint64_t longestPause = 1000;
        constexpr int pauseAfterLetter = 300;
        const std::uint64_t time = GetTickCount64();
        const bool goesOn = time - m_time < longestPause;
        const bool isEnd = event.key() == Qt::Key_Return || event.key() == Qt::Key_Enter;
        const bool isText = !event.text().isEmpty() && event.text()[0].isPrint() &&
                            !(event.modifiers() & (Qt::ControlModifier | Qt::AltModifier));
        if (!isText && !(isEnd && goesOn)) return false;
        if (!goesOn && event.key() == Qt::Key_Space) return false;
        m_time = time;
        const int number = ++m_letters;
        if (goesOn) return true;
        const std::shared_ptr<QKeyEvent> letter(event.clone());
        QTimer::singleShot(pauseAfterLetter, &menu, [this, number, &menu, letter, press] {
            if (number != m_letters || !menu.isVisible()) return;
            m_time = 0;
            press(*letter);
        });
        return true;
    }

private:
    std::uint64_t m_time = 0;
    int m_letters = 0;
};

class MenuWidget : public QMenu {
public:
    MenuWidget(const MenuLink& menu, int index, HWND owner, QWidget* parent)
        : QMenu(parent), m_menu(menu), m_index(index), m_owner(owner) {
        setStyle(MenuStyle::Get());
        setFont(GetStockFont(DEFAULT_GUI_FONT)->ToQFont());
        Fill();
        connect(this, &QMenu::aboutToShow, [this] {
            CallGuarded([this] { Update(); });
            Fill();
        });
        connect(this, &QMenu::aboutToHide, [this] {
            CallGuarded([this] {
                if (*m_menu) SendMessage(m_owner, WM_UNINITMENUPOPUP, reinterpret_cast<WPARAM>(*m_menu));
            });
        });
        connect(this, &QMenu::hovered,
                [this](QAction* action) { CallGuarded([&] { TellSelection(*action); }); });
    }

    bool Shows(const CMenu* menu) const { return menu && m_menu == menu->GetLink(); }

protected:
    void keyPressEvent(QKeyEvent* event) override {
        static MenuLetters letters;
        const auto press = [this](QKeyEvent& letter) { QMenu::keyPressEvent(&letter); };
        if (!letters.Takes(*this, *event, press)) QMenu::keyPressEvent(event);
    }

private:
    // The program may change the menu before it opens.
    void Update() {
        if (*m_menu)
            SendMessage(m_owner, WM_INITMENUPOPUP, reinterpret_cast<WPARAM>(*m_menu), MAKELPARAM(m_index, 0));
    }

    void TellSelection(const QAction& action) {
        const bool isHere = actions().contains(const_cast<QAction*>(&action));
        if (!*m_menu || !isHere) return;
        const auto position = static_cast<std::uint32_t>(actions().indexOf(const_cast<QAction*>(&action)));
        const std::uint32_t state = (*m_menu)->GetMenuState(position, MF_BYPOSITION);
        const auto item = state & MF_POPUP ? position : static_cast<std::uint32_t>(action.data().toInt());
        SendMessage(m_owner, WM_MENUSELECT, MAKEWPARAM(item, state | MF_HILITE), ToParameter(*m_menu));
    }

    void Fill() {
        clear();
        qDeleteAll(findChildren<QMenu*>(Qt::FindDirectChildrenOnly));
        qDeleteAll(findChildren<QActionGroup*>(Qt::FindDirectChildrenOnly));
        if (!*m_menu) return;
        int index = 0;
        for (const CMenu::Item& item : (*m_menu)->GetItems())
            addAction(MakeAction(item, index++));
    }

    QAction* MakeAction(const CMenu::Item& item, int index) {
        auto* action = new QAction(ToQString(item.text.String()), this);
        action->setSeparator(item.state & MF_SEPARATOR);
        action->setEnabled(IsEnabled(item));
        action->setData(item.id);
        if (item.icon) action->setIcon(ToQIcon(item.icon.get()));
        if (item.state & MF_CHECKED) {
            action->setCheckable(true);
            action->setChecked(true);
            // Qt marks the members of such a group with a dot.
            if (item.radio) (new QActionGroup(this))->addAction(action);
        }
        if (item.popup) action->setMenu(new MenuWidget(item.popup->GetLink(), index, m_owner, this));
        if (item.state & MF_DEFAULT) setDefaultAction(action);
        return action;
    }

    MenuLink m_menu;
    int m_index;
    HWND m_owner;
};

CPoint AlignMenu(CPoint at, CSize size, std::uint32_t flags) {
    if (flags & TPM_CENTERALIGN) at.x -= size.cx / 2;
    if (flags & TPM_RIGHTALIGN) at.x -= size.cx;
    if (flags & TPM_VCENTERALIGN) at.y -= size.cy / 2;
    if (flags & TPM_BOTTOMALIGN) at.y -= size.cy;
    return at;
}

bool ShowsItem(const QAction& action, const CMenu::Item& item) {
    const auto* popup = dynamic_cast<const MenuWidget*>(action.menu());
    return action.text() == ToQString(item.text.String()) && action.isEnabled() == IsEnabled(item) &&
           action.data().toInt() == item.id && (popup ? popup->Shows(item.popup.get()) : !item.popup);
}

}  // namespace

std::int32_t CMenu::TrackPopupMenu(std::uint32_t flags, int x, int y, CWnd* owner) {
    if (!m_exists) return 0;
    const HWND window = owner ? owner->m_hWnd : nullptr;
    MenuWidget menu(m_link, 0, flags & TPM_NONOTIFY ? nullptr : window, NativeWindow::WidgetOf(owner));
    const CPoint at = AlignMenu(CPoint(x, y), FromQSize(menu.sizeHint()), flags);
    const QAction* chosen = menu.exec(ToQPoint(at));
    const std::int32_t command = chosen ? chosen->data().toInt() : 0;
    if (command && !(flags & TPM_RETURNCMD))
        PostMessage(window, WM_COMMAND, MAKEWPARAM(static_cast<unsigned>(command), 0));
    return command;
}

QMenuBar* MakeMenuBar(CMenu* menu, CWnd* window) {
    auto* bar = new QMenuBar(NativeWindow::WidgetOf(window));
    bar->setNativeMenuBar(false);
    bar->setStyle(MenuStyle::Get());
    bar->setFont(GetStockFont(DEFAULT_GUI_FONT)->ToQFont());
    const HWND owner = window->m_hWnd;
    QObject::connect(bar, &QMenuBar::triggered, [owner](const QAction* action) {
        PostMessage(owner, WM_COMMAND, MAKEWPARAM(static_cast<unsigned>(action->data().toInt()), 0));
    });
    UpdateMenuBar(bar, menu, window);
    return bar;
}

void UpdateMenuBar(QMenuBar* bar, CMenu* menu, CWnd* window) {
    // What is inside the popups shows when they open. One that is open now stays so.
    if (menu && std::ranges::equal(
                    bar->actions(), menu->GetItems(),
                    [](const QAction* action, const CMenu::Item& item) { return ShowsItem(*action, item); }))
        return;
    bar->clear();
    qDeleteAll(bar->findChildren<QMenu*>(Qt::FindDirectChildrenOnly));
    if (!menu) return;
    int index = 0;
    for (const CMenu::Item& item : menu->GetItems()) {
        QAction* action = bar->addAction(ToQString(item.text.String()));
        action->setEnabled(IsEnabled(item));
        action->setData(item.id);
        if (item.popup) action->setMenu(new MenuWidget(item.popup->GetLink(), index, window->m_hWnd, bar));
        ++index;
    }
}
