/*
 * Turns the program's texts into Qt's and typed text back, changing the form of paths on the way.
 */
#include "platform/window/native/qt_convert.h"

#include "platform/base/path.h"
#include "platform/base/string.h"

QString ToQString(std::string_view text) {
    return ToQStringAsItIs(WithHostPaths(std::string(text)).String());
}

QString ToQStringAsItIs(std::string_view text) {
    return QString::fromStdString(ValidUtf8(text).String());
}

std::string FromTypedText(const QString& typed, std::string_view given) {
    const std::string text = FromQString(typed);
    const bool heldPath = WithHostPaths(std::string(given)).String() != given;
    // A field left as it was filled returns `given` itself, so no conversion back can alter it.
    if (heldPath && typed == ToQString(given)) return std::string(given);
    return (heldPath && text.starts_with('/')) || LooksLikeHostPath(text) ? ProgramPath(text).String() : text;
}
