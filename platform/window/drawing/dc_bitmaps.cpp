// Copying of pixels by a device context, and icons.
#include <cstring>

#include "platform/window/drawing/dc_state.h"
#include "platform/window/drawing/pixel_stretch.h"

namespace {

// The codes that only join source and destination repeat their four bits, which number the draw modes.
bool JoinsSourceAndDestination(std::uint32_t operation) {
    // SRCCOPY, 0x00CC0020, gives 0xCC, and both halves are 0xC. PATCOPY gives 0xF0 and fails,
    // since the brush counts there.
    const std::uint32_t code = operation >> 16 & 0xFF;
    return code >> 4 == (code & 0xF);
}
int GetDrawMode(std::uint32_t operation) {
    // The draw modes start at 1: SRCAND has 8 in these four bits and becomes 9, R2_MASKPEN. The
    // result only means something for codes that pass the test above.
    return static_cast<int>(operation >> 16 & 0xF) + 1;
}

bool UsesSource(std::uint32_t operation) {
    // A code that is not listed counts as using the source, so PatBlt turns it down.
    return operation != BLACKNESS && operation != WHITENESS && operation != DSTINVERT &&
           operation != PATCOPY && operation != PATINVERT;
}

// drawImage takes the source part in the image's own pixels. At a ratio of 1.5 an edge at 3 falls
// on 4.5, hence the fractions.
QRectF ToPixels(const CRect& rect, double ratio) {
    return {rect.left * ratio, rect.top * ratio, rect.Width() * ratio, rect.Height() * ratio};
}

void CopyPixels(QPainter& painter, const CRect& to, const QImage& picture, const QRectF& from,
                std::uint32_t operation) {
    painter.setCompositionMode(ToCompositionMode(GetDrawMode(operation)));
    painter.drawImage(QRectF(ToQRect(to)), picture, from);
}

// What a bitmap with one bit for a pixel takes from another: white where the source has its background's
// colour, black elsewhere.
QImage ToMask(const QImage& picture, COLORREF background) {
    QImage mask = picture.convertToFormat(QImage::Format_RGB32);
    const QRgb wanted = ToQColor(background).rgb();
    for (int y = 0; y < mask.height(); ++y) {
        // scanLine detaches shared data, so `picture` stays unchanged even if it was in this
        // format already.
        auto* row = reinterpret_cast<QRgb*>(mask.scanLine(y));
        for (int x = 0; x < mask.width(); ++x)
            row[x] = (row[x] | 0xFF000000) == wanted ? 0xFFFFFFFF : 0xFF000000;
    }
    return mask;
}

// What a mask looks like elsewhere: black in the text's colour, white in the background's.
QImage ColourMask(const QImage& mask, COLORREF text, COLORREF background) {
    // Rows are read as 32-bit pixels, so the mask must be stored that way, in black and white: the
    // low byte alone decides.
    QImage coloured = mask.copy();
    const QRgb white = ToQColor(background).rgb();
    const QRgb black = ToQColor(text).rgb();
    for (int y = 0; y < coloured.height(); ++y) {
        auto* row = reinterpret_cast<QRgb*>(coloured.scanLine(y));
        for (int x = 0; x < coloured.width(); ++x)
            row[x] = row[x] & 0xFF ? white : black;
    }
    return coloured;
}

QImage MakeTransparent(const QImage& picture, COLORREF transparent) {
    QImage result = picture.convertToFormat(QImage::Format_ARGB32_Premultiplied);
    // Opaque pixels look the same when premultiplied, so comparing with an opaque colour works; a
    // partly transparent pixel never matches.
    const QRgb wanted = ToQColor(transparent).rgb();
    for (int y = 0; y < result.height(); ++y) {
        auto* row = reinterpret_cast<QRgb*>(result.scanLine(y));
        for (int x = 0; x < result.width(); ++x)
            if (row[x] == wanted) row[x] = 0;
    }
    return result;
}

// Rows of one size in memory, as an image. Copies only what Qt has no format for.
QImage WrapPixels(const void* bits, const BITMAPINFO& info) {
    const BITMAPINFOHEADER& header = info.bmiHeader;
    const int width = header.biWidth;
    const int height = std::abs(header.biHeight);
    // Rows are padded to 4 bytes: 5 pixels of 24 bits need 15 and take up 16. The cast comes first
    // so that wide rows do not overflow an int.
    const qsizetype rowBytes = (static_cast<qsizetype>(width) * header.biBitCount + 31) / 32 * 4;
    if (!bits || width <= 0 || height <= 0 || header.biCompression != 0) return {};
    const auto* bytes = static_cast<const uchar*>(bits);

    // The image only points at the caller's memory, which must outlast it.
    const auto wrap = [&](QImage::Format format) { return QImage(bytes, width, height, rowBytes, format); };
    const auto colourTable = [&] {
        // Called only for 8 bits or fewer, as a shift by 32 would be undefined. A count of 0
        // stands for a full table, and one larger than the bits can number is cut down to that.
        const std::uint32_t most = 1U << header.biBitCount;
        const std::uint32_t used = header.biClrUsed ? std::min(header.biClrUsed, most) : most;
        // The table begins right behind the header, whose size can vary. Its entries are four
        // bytes each, blue first.
        const auto* table = reinterpret_cast<const std::uint8_t*>(&info) + header.biSize;
        QList<QRgb> colours;
        for (std::uint32_t i = 0; i < used; ++i, table += 4)
            colours.append(qRgb(table[2], table[1], table[0]));
        return colours;
    };
    switch (header.biBitCount) {
        case 32:
            return wrap(QImage::Format_RGB32);
        case 24:
            return wrap(QImage::Format_BGR888);
        case 16:
            return wrap(QImage::Format_RGB555);
        case 8: {
            QImage image = wrap(QImage::Format_Indexed8);
            image.setColorTable(colourTable());
            return image;
        }
        case 4: {
            QImage image(width, height, QImage::Format_Indexed8);
            image.setColorTable(colourTable());
            // The left pixel is in the upper half of each byte: 0xA3 gives the colours 10 and 3.
            for (int y = 0; y < height; ++y)
                for (int x = 0; x < width; ++x)
                    image.scanLine(y)[x] = bytes[y * rowBytes + x / 2] >> (x % 2 ? 0 : 4) & 0xF;
            return image;
        }
        case 1: {
            QImage image = wrap(QImage::Format_Mono);
            image.setColorTable(colourTable());
            return image;
        }
        default:
            return {};
    }
}

SourcePixels GetRows(const QImage& pixels, bool isBottomUp) {
    if (!isBottomUp) return {pixels.constBits(), pixels.bytesPerLine(), pixels.size()};
    // Starts at the last row in memory and steps back, so that the top row is met first. The
    // result points into `pixels`, which has to outlive it.
    return {pixels.constScanLine(pixels.height() - 1), -pixels.bytesPerLine(), pixels.size()};
}

// Rounds each edge by itself, so that neighbours still meet.
QRect ToWholePixels(const QRect& rect, double ratio) {
    // At 1.5, neighbours from 1 to 2 and from 2 to 3 become 2 to 3 and 3 to 5. Rounding the width
    // of 1.5 to 2 instead would make the first overlap the second.
    const auto scale = [ratio](int edge) { return qRound(edge * ratio); };
    return ToQRect(CRect(scale(rect.x()), scale(rect.y()), scale(rect.x() + rect.width()),
                         scale(rect.y() + rect.height())));
}

}  // namespace

bool CDC::PatBlt(int x, int y, int width, int height, std::uint32_t operation) {
    if (UsesSource(operation)) return false;
    const QRect area(x, y, width, height);
    const CBrush& brush = m_state->settings.brush;
    const bool usesBrush = operation == PATCOPY || operation == PATINVERT;
    if (area.isEmpty() || (usesBrush && brush.IsHollow())) return true;
    return m_state->Paint(area, [&](QPainter& painter) {
        // PATCOPY and PATINVERT do not repeat their four bits, so GetDrawMode would give R2_BLACK
        // and R2_NOP for them.
        const int drawMode = operation == PATCOPY     ? R2_COPYPEN
                             : operation == PATINVERT ? R2_XORPEN
                                                      : GetDrawMode(operation);
        painter.setCompositionMode(ToCompositionMode(drawMode));
        // The codes without a brush lead to modes that ignore the colour, so white is only a
        // filler.
        painter.fillRect(area, usesBrush ? ToQColor(brush.GetColour()) : QColor(Qt::white));
    });
}

bool CDC::BitBlt(int x, int y, int width, int height, const CDC* source, int sourceX, int sourceY,
                 std::uint32_t operation) {
    const CSize size(width, height);
    return StretchBlt(CRect(CPoint(x, y), size), source, CRect(CPoint(sourceX, sourceY), size), operation);
}

bool CDC::StretchBlt(const CRect& to, const CDC* source, const CRect& from, std::uint32_t operation) {
    // Comes before the check of `source`, since these codes work without one.
    if (!UsesSource(operation)) return PatBlt(to.left, to.top, to.Width(), to.Height(), operation);
    const QImage* picture = source ? source->m_state->Picture() : nullptr;
    if (!picture || !JoinsSourceAndDestination(operation)) return false;
    const double ratio = picture->devicePixelRatio();
    QRectF part = ToPixels(from + source->GetViewportOrg(), ratio);

    const State::Settings& settings = m_state->settings;
    const bool toMask = m_state->isMask && !source->m_state->isMask;
    // Black on white is how a mask looks already, so colouring it would only cost a copy.
    const bool fromMask =
        !m_state->isMask && source->m_state->isMask &&
        (settings.textColour != RGB(0, 0, 0) || settings.backgroundColour != RGB(255, 255, 255));
    QImage changed;
    // A context that draws on itself needs a copy, or it could read pixels that it has just
    // written. toAlignedRect rounds outwards, and the translation keeps the fraction: 4.5 becomes
    // 0.5 in a copy that starts at 4.
    if (toMask || fromMask || picture == m_state->Picture()) {
        const QRect pixels = part.toAlignedRect();
        changed = picture->copy(pixels);
        // `part` counts pixels already, so the ratio must not apply a second time.
        changed.setDevicePixelRatio(1);
        part.translate(-pixels.topLeft());
        if (toMask) changed = ToMask(changed, source->GetBkColor());
        if (fromMask) changed = ColourMask(changed, settings.textColour, settings.backgroundColour);
        picture = &changed;
    }
    return m_state->Paint(ToQRect(to),
                          [&](QPainter& painter) { CopyPixels(painter, to, *picture, part, operation); });
}

bool CDC::AlphaBlend(const CRect& to, const CDC* source, const CRect& from, int opacity) {
    const QImage* picture = source ? source->m_state->Picture() : nullptr;
    if (!picture) return false;
    const QRectF part = ToPixels(from + source->GetViewportOrg(), picture->devicePixelRatio());
    return m_state->Paint(ToQRect(to), [&](QPainter& painter) {
        painter.setOpacity(opacity / 255.0);
        // SRCCOPY leads to SourceOver, which is what makes the alpha channel count.
        CopyPixels(painter, to, *picture, part, SRCCOPY);
    });
}

bool CDC::DrawBitmap(CPoint at, const CBitmap* bitmap, COLORREF transparent) {
    if (!bitmap || !*bitmap) return false;
    const QImage picture =
        transparent == CLR_NONE ? *bitmap->GetPicture() : MakeTransparent(*bitmap->GetPicture(), transparent);
    if (picture.isNull()) return false;
    return m_state->Paint(ToQRect(CRect(at, bitmap->GetSize())),
                          [&](QPainter& painter) { painter.drawImage(ToQPoint(at), picture); });
}

int CDC::StretchDIBits(int x, int y, int width, int height, int sourceX, int sourceY, int sourceWidth,
                       int sourceHeight, const void* bits, const BITMAPINFO* header, std::uint32_t operation,
                       const CropMask* mask) {
    if (!header || !JoinsSourceAndDestination(operation)) return -1;
    // A layout that WrapPixels refuses comes back null and stays null through the conversion.
    const QImage pixels = WrapPixels(bits, *header).convertToFormat(QImage::Format_RGB32);
    if (pixels.isNull()) return -1;
    const SourcePixels source = GetRows(pixels, header->bmiHeader.biHeight > 0);
    // Turns the count from the lower edge into one from the top: in a picture 100 high, 30 rows
    // from sourceY 10 begin at 60.
    const QRect from(sourceX, pixels.height() - sourceY - sourceHeight, sourceWidth, sourceHeight);
    const QRect to(x, y, width, height);
    if (from.isEmpty() || to.isEmpty()) return 0;

    QImage* picture = m_state->Picture();
    // Writes straight into the picture without Paint, so the origin, the clipping and the report
    // are handled here.
    if (picture && picture->depth() == 32 && operation == SRCCOPY) {
        const double ratio = picture->devicePixelRatio();
        const QRect place = ToWholePixels(to.translated(ToQPoint(GetViewportOrg())), ratio);
        // `place` stays whole while the clip varies, so the pieces fit together.
        for (const QRect& clip : m_state->Reachable())
            StretchPixels(*picture, place, ToWholePixels(clip, ratio), source, from, mask);
        m_state->ReportDrawn(to);
        return sourceHeight;
    }
    // Printers and raster operations are left to Qt.
    QImage part(from.size(), QImage::Format_RGB32);
    if (part.isNull()) return -1;
    part.fill(Qt::white);
    // Cut out at the source's own size, with the mask applied; CopyPixels then does the scaling.
    StretchPixels(part, part.rect(), part.rect(), source, from, mask);
    const bool drawn = m_state->Paint(
        to, [&](QPainter& painter) { CopyPixels(painter, FromQRect(to), part, part.rect(), operation); });
    return drawn ? sourceHeight : -1;
}

bool CDC::DrawIcon(CPoint at, HICON icon, CSize size) {
    if (!icon) return false;
    // Only the icon's own size is scaled; a given one is taken as it is.
    if (size == CSize()) size = FromQSize(ToQSize(GetIconSize(icon)) * m_state->pixelScale);
    const QImage picture = RenderIcon(icon, size, m_state->pixelRatio);
    return m_state->Paint(ToQRect(CRect(at, size)),
                          [&](QPainter& painter) { painter.drawImage(ToQPoint(at), picture); });
}
