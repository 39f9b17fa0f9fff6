/*
 * Reads an SVG or pixel picture from the resources and draws it with the number of pixels asked
 * for. Find() keeps a view of the file's bytes, and the other methods parse them anew at each
 * call, so a caller that needs a result often does well to store it. Render() passes an SVG
 * through GetSvgInLook() first, while other formats are decoded and scaled.
 */
#include "platform/window/drawing/picture_file.h"

#include <QPainter>
#include <QSvgRenderer>
#include <cmath>
#include <cstdio>

#include "platform/window/drawing/look.h"
#include "platform/window/native/qt_convert.h"
#include "platform/window/resources/resources.h"

PictureFile PictureFile::Find(std::string_view folder, int id) {
    return Find(folder, std::string_view(std::to_string(id)));
}

PictureFile PictureFile::Find(std::string_view folder, std::string_view name) {
    PictureFile file;
    file.m_content = FindPicture(folder, name);
    file.m_isCursor = folder == "cursors";
    return file;
}

bool PictureFile::IsSvg() const {
    return m_content.find("<svg") != std::string_view::npos;
}

// Shares the bytes without copying them, so they must outlive the result; a change to it, as in
// GetSvgInLook(), makes a copy first.
static QByteArray ToBytes(std::string_view content) {
    return QByteArray::fromRawData(content.data(), static_cast<qsizetype>(content.size()));
}

CSize PictureFile::GetSize() const {
    if (IsEmpty()) return {};
    return FromQSize(IsSvg() ? QSvgRenderer(ToBytes(m_content)).defaultSize()
                             : QImage::fromData(ToBytes(m_content)).size());
}

CPoint PictureFile::GetHotSpot() const {
    constexpr std::string_view attribute = "data-hot-spot=\"";
    const std::size_t start = m_content.find(attribute);
    const CSize size = GetSize();
    CPoint point(size.cx / 2, size.cy / 2);
    // The copied text ends in a zero, which sscanf needs and a view lacks. A value of "4,7" gives
    // that point; a number that cannot be read leaves the centre.
    if (IsSvg() && start != std::string_view::npos)
        std::sscanf(std::string(m_content.substr(start + attribute.size(), 16)).c_str(), "%d,%d", &point.x,
                    &point.y);
    return point;
}

// Pictures are drawn in ink on white; here they get the colours of the look. Those without ink, and cursors,
// which stand on photographs, stay as they are.
QByteArray PictureFile::GetSvgInLook() const {
    static constexpr std::pair<const char*, COLORREF> colours[] = {
        {"#3c4858", Look::kText},  {"#2f7ddb", Look::kAccentLight}, {"#dbe8f8", Look::kButtonHot},
        {"#ffffff", Look::kField}, {"#fff", Look::kField},          {"white", Look::kField}};
    QByteArray svg = ToBytes(m_content);
    if (m_isCursor || !svg.contains(colours[0].first)) return svg;
    // The quotes keep #fff from matching the start of #ffffff. The replacements run one after
    // another, so no shown colour may equal a drawn one further down the list.
    for (const auto& [drawn, shown] : colours)
        svg.replace('"' + QByteArray(drawn) + '"', '"' + ToQColor(shown).name().toLatin1() + '"');
    return svg;
}

QImage PictureFile::Render(CSize size, double pixelRatio) const {
    // Rounds up: 15 units at a ratio of 1.5 make 23 pixels.
    const QSize pixels(static_cast<int>(std::ceil(size.cx * pixelRatio)),
                       static_cast<int>(std::ceil(size.cy * pixelRatio)));
    QImage picture;
    if (IsSvg()) {
        picture = QImage(pixels, QImage::Format_ARGB32_Premultiplied);
        picture.fill(Qt::transparent);
        QPainter painter(&picture);
        QSvgRenderer(GetSvgInLook()).render(&painter);
    } else {
        const QImage original = QImage::fromData(ToBytes(m_content));
        const auto format =
            original.hasAlphaChannel() ? QImage::Format_ARGB32_Premultiplied : QImage::Format_RGB32;
        picture = original.convertToFormat(format);
        if (original.size() != pixels)
            picture = picture.scaled(pixels, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    }
    // Set last, so that the drawing and scaling above count in pixels.
    picture.setDevicePixelRatio(pixelRatio);
    return picture;
}
