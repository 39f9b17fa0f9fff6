/*
 * Turns the system colour numbers into the program's own palette in Look, so code written against
 * GetSysColor follows one look. Several numbers share one colour, and the desktop's settings play
 * no part.
 */
#include "platform/window/drawing/colours.h"

#include "platform/window/drawing/look.h"

COLORREF GetSysColor(int systemColour) {
    switch (systemColour) {
        case COLOR_ACTIVEBORDER:
        case COLOR_INACTIVEBORDER:
        // COLOR_BTNFACE has the same number and lands here too; a case of its own would not
        // compile. The same holds for the other BTN names.
        case COLOR_3DFACE:
        case COLOR_INACTIVECAPTION:
        case COLOR_GRADIENTINACTIVECAPTION:
        case COLOR_MENUBAR:
            return Look::kPanel;
        case COLOR_APPWORKSPACE:
        case COLOR_BACKGROUND:
            return Look::kPhotoSurround;
        case COLOR_SCROLLBAR:
        case COLOR_MENU:
        case COLOR_WINDOW:
            return Look::kField;
        case COLOR_ACTIVECAPTION:
        case COLOR_GRADIENTACTIVECAPTION:
        case COLOR_MENUHILIGHT:
        case COLOR_HIGHLIGHT:
            return Look::kAccent;
        case COLOR_CAPTIONTEXT:
        case COLOR_HIGHLIGHTTEXT:
            return Look::kTextOnAccent;
        // Light and shadow are alike, which makes every raised or sunken frame a flat one.
        case COLOR_3DSHADOW:
        case COLOR_3DDKSHADOW:
        case COLOR_3DHIGHLIGHT:
        case COLOR_3DLIGHT:
        case COLOR_WINDOWFRAME:
            return Look::kLine;
        case COLOR_GRAYTEXT:
            return Look::kTextDisabled;
        case COLOR_INFOTEXT:
            return Look::kTipText;
        case COLOR_INFOBK:
            return Look::kTip;
        case COLOR_HOTLIGHT:
            return Look::kAccentLight;
        // Menu, window, button and inactive caption texts come here, as does the unused number 25.
        default:
            return Look::kText;
    }
}
