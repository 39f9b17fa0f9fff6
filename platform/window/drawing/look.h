// The program's look. The greys have no colour and are dark, so that nothing around a photograph sways the
// eye; one accent marks what is chosen or has the focus. Controls, system colours and icons all follow these
// values, and so should whatever a window draws by itself.
#pragma once

#include "platform/window/drawing/colours.h"

namespace Look {

constexpr COLORREF Grey(int level) {
    return RGB(level, level, level);
}

constexpr COLORREF kPanel = Grey(54);          // dialogs, forms, bars
constexpr COLORREF kField = Grey(38);          // what is typed into, lists, menus, diagrams
constexpr COLORREF kPhotoSurround = Grey(30);  // behind photographs
constexpr COLORREF kLine = Grey(78);           // frames and separators
constexpr COLORREF kButton = Grey(76);
constexpr COLORREF kButtonHot = Grey(92);
constexpr COLORREF kButtonDisabled = Grey(62);
constexpr COLORREF kHandle = Grey(200);  // what is dragged: the knobs of sliders, the marks of diagrams
constexpr COLORREF kText = Grey(230);
constexpr COLORREF kTextDisabled = Grey(148);
constexpr COLORREF kTextOnAccent = Grey(255);
constexpr COLORREF kAccent = RGB(46, 116, 204);        // areas
constexpr COLORREF kAccentLight = RGB(106, 170, 245);  // lines and texts
// Tips are light: their texts bring colours of their own.
constexpr COLORREF kTip = Grey(244);
constexpr COLORREF kTipText = Grey(24);

constexpr double kCornerRadius = 3;

}  // namespace Look
