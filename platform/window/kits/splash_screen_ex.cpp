/*
 * Gives a popup window the shape of its bitmap, centres it on the primary screen and shows it
 * without activating it. Create comes first, since SetBitmap needs the window, and then Show. Hide
 * removes the window at once and leaves any fading to a separate label.
 */
#include "platform/window/kits/splash_screen_ex.h"

#include <QBitmap>
#include <QLabel>
#include <QPropertyAnimation>

#include "platform/window/desktop.h"
#include "platform/window/drawing/window_dc.h"
#include "platform/window/native/native_window.h"
#include "platform/window/native/qt_convert.h"

// Starts with the full rectangle, then cuts away the pixels that are transparent by alpha and,
// unless the colour is CLR_NONE, those of that colour.
static QRegion GetShape(const CBitmap& bitmap, COLORREF transparent) {
    QImage picture = bitmap.GetPicture()->scaled(ToQSize(bitmap.GetSize()));
    picture.setDevicePixelRatio(1);
    QRegion shape = picture.rect();
    if (picture.hasAlphaChannel()) shape &= QRegion(QBitmap::fromImage(picture.createAlphaMask()));
    if (transparent != CLR_NONE)
        shape &= QRegion(QPixmap::fromImage(picture).createMaskFromColor(ToQColor(transparent)));
    return shape;
}

bool CSplashScreenEx::Create(CWnd* owner) {
    return CreateEx(WS_EX_TOOLWINDOW, "", "", WS_POPUP, CRect(0, 0, 1, 1), owner);
}

bool CSplashScreenEx::SetBitmap(int resourceId, COLORREF transparent) {
    if (!m_hWnd || !m_bitmap.LoadBitmap(resourceId)) return false;
    const CSize size = m_bitmap.GetSize();
    // Around a centre of (960, 540), a picture of 400 by 300 starts at (760, 390).
    MoveWindow(CRect(GetPrimaryScreenRect().CenterPoint() - CSize(size.cx / 2, size.cy / 2), size));
    NativeWindow::WidgetOf(this)->setMask(GetShape(m_bitmap, transparent));
    Invalidate();
    return true;
}

void CSplashScreenEx::Show() {
    ShowWindow(SW_SHOWNA);
    // Paints now instead of waiting for the message loop.
    UpdateWindow();
}

void CSplashScreenEx::Hide() {
    if (IsWindowVisible() && m_fadeMilliseconds > 0) {
        QWidget* widget = NativeWindow::WidgetOf(this);
        // Without a parent the label outlives this window. It deletes itself when the fade
        // finishes, and the animation, its child, goes with it.
        auto* copy = new QLabel(nullptr, Qt::ToolTip | Qt::WindowTransparentForInput);
        copy->setPixmap(widget->grab());
        copy->setGeometry(widget->geometry());
        copy->setMask(widget->mask());
        copy->show();
        auto* fade = new QPropertyAnimation(copy, "windowOpacity", copy);
        fade->setEndValue(0.0);
        fade->setDuration(m_fadeMilliseconds);
        QObject::connect(fade, &QPropertyAnimation::finished, copy, &QWidget::hide);
        QObject::connect(fade, &QPropertyAnimation::finished, copy, &QObject::deleteLater);
        fade->start();
    }
    ShowWindow(SW_HIDE);
}

void CSplashScreenEx::OnPaint() {
    CPaintDC dc(this);
    dc.DrawBitmap(CPoint(), &m_bitmap);
}
