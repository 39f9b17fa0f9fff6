// Between the class library's values and Qt's. Only .cpp files of this folder include it.
#pragma once

#include <QColor>
#include <QPoint>
#include <QRect>
#include <QSize>
#include <QString>
#include <string>
#include <string_view>

#include "platform/window/drawing/colours.h"
#include "platform/window/geometry.h"

// Texts are UTF-8; bytes that are not are older texts in Windows-1252.
// Whatever is shown passes here, and its paths get the host's form on the way.
QString ToQString(std::string_view text);
// For free text that the user edits, and that must come back unharmed.
QString ToQStringAsItIs(std::string_view text);
// The text of a field that the program had filled with `given`; a typed path gets the program's form.
std::string FromTypedText(const QString& typed, std::string_view given);
// Items of lists keep their text as the program gave it under this role.
constexpr int kGivenTextRole = Qt::UserRole + 100;
inline std::string FromQString(const QString& text) {
    return text.toStdString();
}

inline QPoint ToQPoint(CPoint point) {
    return {point.x, point.y};
}
inline CPoint FromQPoint(QPoint point) {
    return {point.x(), point.y()};
}
inline QSize ToQSize(CSize size) {
    return {size.cx, size.cy};
}
inline CSize FromQSize(QSize size) {
    return {size.width(), size.height()};
}
inline QRect ToQRect(const CRect& rect) {
    return {rect.left, rect.top, rect.Width(), rect.Height()};
}
inline CRect FromQRect(const QRect& rect) {
    return {rect.x(), rect.y(), rect.x() + rect.width(), rect.y() + rect.height()};
}
inline QColor ToQColor(COLORREF colour) {
    return {GetRValue(colour), GetGValue(colour), GetBValue(colour)};
}
inline COLORREF FromQColor(const QColor& colour) {
    return RGB(colour.red(), colour.green(), colour.blue());
}
