// The inside of a device context. Only the .cpp files that draw include it.
#pragma once

#include <QPainter>
#include <QRegion>
#include <memory>
#include <vector>

#include "platform/window/drawing/dc.h"
#include "platform/window/drawing/drawing_surface.h"
#include "platform/window/native/qt_convert.h"

struct CDC::State {
    struct Settings {
        // What is drawn with, and the object to return when something else is selected.
        CPen pen = *GetStockPen(BLACK_PEN);
        CPen* penObject = GetStockPen(BLACK_PEN);
        CBrush brush = *GetStockBrush(WHITE_BRUSH);
        CBrush* brushObject = GetStockBrush(WHITE_BRUSH);
        CFont font = *GetStockFont(SYSTEM_FONT);
        CFont* fontObject = GetStockFont(SYSTEM_FONT);

        COLORREF textColour = RGB(0, 0, 0);
        COLORREF backgroundColour = RGB(255, 255, 255);
        int backgroundMode = OPAQUE;
        CPoint origin;
        CPoint position;
        bool hasClip = false;
        QRegion clip;
    };

    QImage* Picture() const { return surface ? surface->GetPicture() : nullptr; }
    QPainter* Page() const { return surface ? surface->GetPage() : nullptr; }
    QFont Font() const;
    // The device's area that drawing can reach, in device units.
    QRegion Reachable() const;

    // Runs `draw` with a painter that counts in logical units and is clipped. `bounds` is all that may
    // change, in logical units. False when there is nothing to draw on.
    template <typename Draw>
    bool Paint(const QRect& bounds, Draw draw) {
        const QPoint origin = ToQPoint(settings.origin);
        const auto drawClipped = [&](QPainter& painter) {
            if (settings.hasClip || hasLimit) painter.setClipRegion(Reachable());
            painter.translate(origin);
            draw(painter);
        };
        if (QPainter* page = Page()) {
            // Qt's PDF writer puts pictures on the page even when all of it is clipped away.
            if (Reachable().isEmpty()) return true;
            page->save();
            drawClipped(*page);
            page->restore();
            return true;
        }
        QImage* picture = Picture();
        if (!picture || picture->isNull()) return false;
        QPainter painter(picture);
        drawClipped(painter);
        painter.end();
        ReportDrawn(bounds);
        return true;
    }
    void ReportDrawn(const QRect& bounds) const {
        if (surface->m_onDrawn) surface->m_onDrawn(bounds.translated(ToQPoint(settings.origin)));
    }

    Settings settings;
    std::vector<Settings> saved;

    bool exists = false;
    // Physical pixels for each one that the program counts.
    double pixelRatio = 1;
    // See DrawingSurface::m_pixelScale.
    double pixelScale = 1;
    std::shared_ptr<DrawingSurface> surface;
    // What the window system lets this context change; everything without a limit.
    bool hasLimit = false;
    QRegion limit;

    CBitmap* bitmapObject = nullptr;
    std::shared_ptr<QImage> bitmap;
    // One bit for a pixel.
    bool isMask = false;
};

// Draw modes 1 to 16 as Qt knows them.
QPainter::CompositionMode ToCompositionMode(int drawMode);
