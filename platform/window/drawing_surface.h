// What device contexts draw on. A window keeps one for its picture, a bitmap gets one while it is selected,
// a printer one for the job. Several contexts may use one in turn: it has the one painter that Qt allows.
#pragma once

#include <QImage>
#include <QPainter>
#include <QRegion>
#include <functional>

class DrawingSurface {
public:
    // The device stays the owner's and outlives the surface, or is taken away with SetDevice(nullptr).
    explicit DrawingSurface(QPaintDevice* device) : m_device(device) {}
    DrawingSurface(const DrawingSurface&) = delete;
    DrawingSurface& operator=(const DrawingSurface&) = delete;

    // Ends all drawing on the former device. Call it before a window's picture is replaced or resized.
    void SetDevice(QPaintDevice* device);
    QPaintDevice* GetDevice() const { return m_device; }
    // The device's pixels; null for a printer.
    QImage* GetPicture() const;

    // Null without a device. Whoever draws sets the painter up anew when it was not the last one to do so.
    QPainter* GetPainter();
    const void* m_lastUser = nullptr;

    // Called after each drawing with its bounds in device-independent pixels of the picture; a window
    // schedules the update of its widget here.
    std::function<void(const QRect&)> m_onDrawn;

private:
    QPaintDevice* m_device;
    QPainter m_painter;
};
