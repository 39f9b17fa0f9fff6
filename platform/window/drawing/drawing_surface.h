// What device contexts draw on: a window's picture, or a bitmap while it is selected. Several contexts may
// use one in turn, since each drawing call opens and closes its own painter.
#pragma once

#include <QImage>
#include <functional>

class DrawingSurface {
public:
    // The picture stays the owner's and outlives the surface, or is taken away with SetPicture(nullptr). It
    // may be replaced at any time.
    explicit DrawingSurface(QImage* picture) : m_picture(picture) {}

    void SetPicture(QImage* picture) { m_picture = picture; }
    QImage* GetPicture() const { return m_picture; }

    // Called after each drawing with its bounds in device-independent pixels of the picture; a window
    // schedules the update of its widget here.
    std::function<void(const QRect&)> m_onDrawn;

private:
    QImage* m_picture;
};
