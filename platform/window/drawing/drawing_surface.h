// What device contexts draw on: a window's picture, a bitmap while it is selected, or a printer's page.
// Several contexts may use a picture in turn, since each drawing call opens and closes its own painter.
#pragma once

#include <QImage>
#include <functional>

class QPainter;

class DrawingSurface {
public:
    // The picture is not owned and outlives the surface, or is taken away with SetPicture(nullptr). It
    // may be replaced at any time.
    explicit DrawingSurface(QImage* picture) : m_picture(picture) {}

    // A printer has one painter for the whole job. Not owned.
    explicit DrawingSurface(QPainter& page) : m_page(&page) {}

    QPainter* GetPage() const { return m_page; }
    void SetPicture(QImage* picture) { m_picture = picture; }
    QImage* GetPicture() const { return m_picture; }

    // Called after each drawing with its bounds in device-independent pixels of the picture; a window
    // schedules the update of its widget here.
    std::function<void(const QRect&)> m_onDrawn;
    // Above 1 in a window that counts screen pixels: texts and icons are drawn that much larger.
    double m_pixelScale = 1;

private:
    QImage* m_picture = nullptr;
    QPainter* m_page = nullptr;
};
