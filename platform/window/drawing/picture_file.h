// A picture of the resources, SVG or PNG, drawn at any size.
#pragma once

#include <QImage>
#include <string_view>

#include "platform/window/geometry.h"

class PictureFile {
public:
    PictureFile() = default;
    // The file with this number in one of the folders "icons", "bitmaps" and "cursors"; empty without one.
    static PictureFile Find(std::string_view folder, int id);
    // The same for a file that has a name instead.
    static PictureFile Find(std::string_view folder, std::string_view name);

    bool IsEmpty() const { return m_content.empty(); }
    // The size that the picture was drawn for.
    CSize GetSize() const;
    // Where a cursor points at: the attribute data-hot-spot="x,y" of an SVG file, else the centre.
    CPoint GetHotSpot() const;
    // With `pixelRatio` physical pixels for each one of the size.
    QImage Render(CSize size, double pixelRatio) const;

private:
    bool IsSvg() const;
    QByteArray GetSvgInLook() const;

    std::string_view m_content;
    bool m_isCursor = false;
};
