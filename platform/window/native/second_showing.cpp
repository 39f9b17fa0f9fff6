#include "platform/window/native/second_showing.h"

#include <QBackingStore>
#include <QBasicTimer>
#include <QGuiApplication>
#include <QRegion>
#include <QWidget>
#include <utility>

namespace {

constexpr char kName[] = "SecondShowing";

// A child of the top-level window that it serves, which may be one of Qt's own: a file dialog, a menu.
class SecondShowing : public QObject {
public:
    explicit SecondShowing(QWidget& window) : QObject(&window), m_window(window) { setObjectName(kName); }

    void Add(const QRegion& area) {
        // Longer than it takes to compose a frame, also without a graphics card.
        constexpr int restMilliseconds = 250;
        m_area += area;
        m_rest.start(restMilliseconds, this);
    }

protected:
    void timerEvent(QTimerEvent* event) override {
        m_rest.stop();
        const QRegion area = std::exchange(m_area, QRegion()) & m_window.rect();
        const bool isShown = m_window.isWindow() && m_window.isVisible();
        QBackingStore* picture = isShown ? m_window.backingStore() : nullptr;
        if (picture && !area.isEmpty()) picture->flush(area);
    }

private:
    QWidget& m_window;
    QRegion m_area;
    QBasicTimer m_rest;
};

}  // namespace

// GNOME's window manager can miss what is painted while it still composes the painting before: the screen
// then keeps the older one until the same place is painted again (up to Debian 12, in an X11 session). So
// what was painted is handed over once more when the window has come to rest.
void ShowAgainAtRest(const QWidget& painted, const QRegion& area) {
    static const bool isNeeded =
        QGuiApplication::platformName() == "xcb" && qgetenv("XDG_CURRENT_DESKTOP").contains("GNOME");
    if (!isNeeded) return;
    QWidget& window = *painted.window();
    auto* showing =
        static_cast<SecondShowing*>(window.findChild<QObject*>(kName, Qt::FindDirectChildrenOnly));
    if (!showing) showing = new SecondShowing(window);
    showing->Add(area.translated(painted.mapTo(&window, QPoint())));
}
