// Texts of a device context.
#include <QFontMetrics>

#include "platform/window/drawing/dc_state.h"

namespace {

// Large enough that no text meets the border, yet far enough below the limit of int to add a usual
// coordinate.
constexpr int unlimited = 1 << 24;

int ToQtFlags(std::uint32_t format) {
    int flags = format & DT_CENTER ? Qt::AlignHCenter : format & DT_RIGHT ? Qt::AlignRight : Qt::AlignLeft;
    const bool isSingleLine = format & DT_SINGLELINE;
    // Vertical alignment counts for single lines only; text with several lines starts at the top.
    // Centring wins if both flags are set.
    flags |= isSingleLine && format & DT_VCENTER  ? Qt::AlignVCenter
             : isSingleLine && format & DT_BOTTOM ? Qt::AlignBottom
                                                  : Qt::AlignTop;
    if (isSingleLine) flags |= Qt::TextSingleLine;
    if (format & DT_WORDBREAK && !isSingleLine) flags |= Qt::TextWordWrap;
    if (format & DT_EXPANDTABS) flags |= Qt::TextExpandTabs;
    // Both choices take the "&" out of the text, but only one underlines the letter after it.
    if (!(format & DT_NOPREFIX))
        flags |= format & DT_HIDEPREFIX ? Qt::TextHideMnemonic : Qt::TextShowMnemonic;
    if (format & DT_NOCLIP) flags |= Qt::TextDontClip;
    return flags;
}

// Cuts what is too wide for one line.
QString ShortenText(const QString& text, const QFontMetrics& metrics, int width, std::uint32_t format) {
    const bool hasPrefix = !(format & DT_NOPREFIX);
    // A path loses its middle, so that its beginning and the file name can stay. This flag wins
    // over the other two.
    if (format & DT_PATH_ELLIPSIS)
        return metrics.elidedText(text, Qt::ElideMiddle, width, hasPrefix ? Qt::TextShowMnemonic : 0);
    if (format & (DT_END_ELLIPSIS | DT_WORD_ELLIPSIS))
        return metrics.elidedText(text, Qt::ElideRight, width, hasPrefix ? Qt::TextShowMnemonic : 0);
    return text;
}

// "&" marks the letter that is underlined, "&&" stands for one.
QString WithoutPrefix(const QString& text, std::uint32_t format) {
    if (format & DT_NOPREFIX) return text;
    QString result;
    for (qsizetype i = 0; i < text.size(); ++i) {
        // Steps over the mark and keeps the next character, whatever it is: "&Save && exit"
        // becomes "Save & exit". A lone "&" at the end is dropped.
        if (text[i] == '&' && ++i == text.size()) break;
        result += text[i];
    }
    return result;
}

}  // namespace

// Measures first, then either returns the size in the rectangle or places the text by hand and
// paints it. The result is the height of the text, even when there is nothing to draw on.
int CDC::DrawText(const char* text, CRect* rect, std::uint32_t format) {
    const State::Settings& settings = m_state->settings;
    const QFont font = m_state->Font();
    const QFontMetrics metrics(font);
    const int flags = ToQtFlags(format);
    QString shown = ToQString(text);
    const bool isOneLine = format & DT_SINGLELINE || (!(format & DT_WORDBREAK) && !shown.contains('\n'));
    // While measuring, the width of the rectangle is a result and must not shorten the text.
    if (isOneLine && !(format & DT_CALCRECT)) shown = ShortenText(shown, metrics, rect->Width(), format);

    const bool breaksWords = flags & Qt::TextWordWrap;
    const QRect room(rect->left, rect->top, breaksWords ? rect->Width() : unlimited, unlimited);
    const int sizeFlags =
        (flags & ~(Qt::AlignHorizontal_Mask | Qt::AlignVertical_Mask)) | Qt::AlignLeft | Qt::AlignTop;
    QSize size = metrics.boundingRect(room, sizeFlags, shown).size();
    // One line takes its advance width and the height of the font, so its size does not depend on
    // how far the letters reach up or down.
    if (isOneLine) size = QSize(metrics.horizontalAdvance(WithoutPrefix(shown, format)), metrics.height());
    if (format & DT_CALCRECT) {
        // Left and top stay as the caller set them.
        rect->right = rect->left + size.width();
        rect->bottom = rect->top + size.height();
        return size.height();
    }

    const QRect area = ToQRect(*rect);
    QRect place(area.topLeft(), size);
    // In an area 100 wide that starts at 10, a text 40 wide starts at 10 + 30 = 40. A wider text
    // gets a negative offset and sticks out equally on both sides.
    if (flags & Qt::AlignHCenter) place.moveLeft(area.left() + (area.width() - size.width()) / 2);
    if (flags & Qt::AlignRight) place.moveLeft(area.left() + area.width() - size.width());
    if (flags & Qt::AlignVCenter) place.moveTop(area.top() + (area.height() - size.height()) / 2);
    if (flags & Qt::AlignBottom) place.moveTop(area.top() + area.height() - size.height());
    // Unclipped text may leave the rectangle, so the bounds include both.
    m_state->Paint(place.united(area), [&](QPainter& painter) {
        // Intersecting keeps the clip that Paint has set; replacing it would let text escape from
        // it.
        if (!(format & DT_NOCLIP)) painter.setClipRect(area, Qt::IntersectClip);
        if (settings.backgroundMode == OPAQUE) painter.fillRect(place, ToQColor(settings.backgroundColour));
        painter.setFont(font);
        painter.setPen(ToQColor(settings.textColour));
        // The place is exactly as large as the text; a line that reaches out by a fraction must not break.
        const QRect wide =
            breaksWords ? QRect(area.left(), place.top(), area.width(), place.height()) : place;
        // Wrapped lines differ in length, so Qt has to align each of them within the full width of
        // the area.
        const int horizontal = flags & Qt::AlignHorizontal_Mask;
        painter.drawText(wide, (sizeFlags & ~Qt::AlignHorizontal_Mask) | horizontal | Qt::TextDontClip,
                         shown);
    });
    return size.height();
}

bool CDC::TextOut(int x, int y, const char* text) {
    // The empty rectangle grows to the size of the text in the first call, and the second draws at
    // exactly that place.
    CRect rect(x, y, x, y);
    DrawText(text, &rect, DT_CALCRECT | DT_NOPREFIX | DT_SINGLELINE);
    return DrawText(text, &rect, DT_NOCLIP | DT_NOPREFIX | DT_SINGLELINE) > 0;
}

CSize CDC::GetTextExtent(const char* text) const {
    const QFontMetrics metrics(m_state->Font());
    return {metrics.horizontalAdvance(ToQString(text)), metrics.height()};
}

// The copy provides the final zero that the other overload relies on. `length` counts bytes, must
// not be negative and must not exceed what `text` holds.
CSize CDC::GetTextExtent(const char* text, int length) const {
    return GetTextExtent(std::string(text, static_cast<std::size_t>(length)).c_str());
}
