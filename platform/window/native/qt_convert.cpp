#include "platform/window/native/qt_convert.h"

#include "platform/base/string.h"

QString ToQString(std::string_view text) {
    return QString::fromStdString(ValidUtf8(text).String());
}
