// A small picture in memory to draw on, whose pixels a test reads as letters.
#pragma once

#include <QImage>
#include <map>
#include <string>

#include "platform/window/drawing/dc.h"

class Canvas : public CDC {
public:
    Canvas(int width, int height, COLORREF background = RGB(255, 255, 255)) {
        m_bitmap.CreateBitmap(width, height, 32);
        CreateCompatibleDC(nullptr);
        SelectObject(&m_bitmap);
        FillSolidRect(CRect(0, 0, width, height), background);
        SetBkMode(TRANSPARENT);
    }

    // One letter for each pixel, a line for each row: . white, # black, r g b the pure colours, ? others.
    std::string Read() const {
        static const std::map<COLORREF, char> letters = {
            {RGB(255, 255, 255), '.'}, {RGB(0, 0, 0), '#'},   {RGB(255, 0, 0), 'r'},
            {RGB(0, 255, 0), 'g'},     {RGB(0, 0, 255), 'b'}, {RGB(128, 128, 128), '+'},
        };
        std::string rows;
        const CSize size = m_bitmap.GetSize();
        for (int y = 0; y < size.cy; ++y) {
            for (int x = 0; x < size.cx; ++x) {
                const QColor pixel = m_bitmap.GetPicture()->pixelColor(x, y);
                const auto letter = letters.find(RGB(pixel.red(), pixel.green(), pixel.blue()));
                rows += letter == letters.end() ? '?' : letter->second;
            }
            rows += '\n';
        }
        return rows;
    }

    void Save(const char* path) const { m_bitmap.GetPicture()->save(path); }

    CBitmap m_bitmap;
};
