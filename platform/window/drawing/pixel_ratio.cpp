/*
 * Asks Qt for the ratio, or gives 1 while there is no application object.
 */
#include "platform/window/drawing/pixel_ratio.h"

#include <QGuiApplication>

double GetScreenPixelRatio() {
    return qGuiApp ? qGuiApp->devicePixelRatio() : 1;
}
