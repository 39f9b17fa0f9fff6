#include "platform/window/drawing/colours.h"

#include <QGuiApplication>
#include <QPalette>

#include "platform/window/native/qt_convert.h"

static QPalette::ColorRole GetRole(int systemColour) {
    switch (systemColour) {
        case COLOR_SCROLLBAR:
        case COLOR_MENU:
        case COLOR_ACTIVEBORDER:
        case COLOR_INACTIVEBORDER:
        case COLOR_3DFACE:
        case COLOR_INACTIVECAPTION:
        case COLOR_GRADIENTINACTIVECAPTION:
        case COLOR_MENUBAR:
            return QPalette::Button;
        case COLOR_APPWORKSPACE:
        case COLOR_BACKGROUND:
            return QPalette::Dark;
        case COLOR_WINDOW:
            return QPalette::Base;
        case COLOR_WINDOWTEXT:
            return QPalette::Text;
        case COLOR_BTNTEXT:
        case COLOR_MENUTEXT:
        case COLOR_INACTIVECAPTIONTEXT:
            return QPalette::ButtonText;
        case COLOR_ACTIVECAPTION:
        case COLOR_GRADIENTACTIVECAPTION:
        case COLOR_MENUHILIGHT:
        case COLOR_HIGHLIGHT:
            return QPalette::Highlight;
        case COLOR_CAPTIONTEXT:
        case COLOR_HIGHLIGHTTEXT:
            return QPalette::HighlightedText;
        case COLOR_3DSHADOW:
            return QPalette::Dark;
        case COLOR_3DDKSHADOW:
            return QPalette::Shadow;
        case COLOR_3DHIGHLIGHT:
            return QPalette::Light;
        case COLOR_3DLIGHT:
            return QPalette::Midlight;
        case COLOR_INFOTEXT:
            return QPalette::ToolTipText;
        case COLOR_INFOBK:
            return QPalette::ToolTipBase;
        case COLOR_HOTLIGHT:
            return QPalette::Link;
        default:
            return QPalette::WindowText;
    }
}

COLORREF GetSysColor(int systemColour) {
    const QPalette palette = QGuiApplication::palette();
    if (systemColour == COLOR_GRAYTEXT) return FromQColor(palette.color(QPalette::Disabled, QPalette::Text));
    return FromQColor(palette.color(GetRole(systemColour)));
}
