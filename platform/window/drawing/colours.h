// Colour values (0x00BBGGRR) and the colours of the user interface.
#pragma once

#include <cstdint>

using COLORREF = std::uint32_t;

// The top byte sets both special values apart from real colours: RGB leaves it 0, so even white,
// 0x00FFFFFF, is neither of them.
constexpr COLORREF CLR_NONE = 0xFFFFFFFF;
constexpr COLORREF CLR_DEFAULT = 0xFF000000;

// Red is the lowest byte: RGB(1, 2, 3) is 0x030201. The masks keep a part from spilling into its
// neighbour, so 256 becomes 0 rather than 255.
constexpr COLORREF RGB(int red, int green, int blue) {
    return static_cast<COLORREF>((red & 0xFF) | (green & 0xFF) << 8 | (blue & 0xFF) << 16);
}
constexpr std::uint8_t GetRValue(COLORREF colour) {
    return colour & 0xFF;
}
// The shift binds tighter than the mask: 0x030201 >> 8 is 0x0302, and its low byte is 2.
constexpr std::uint8_t GetGValue(COLORREF colour) {
    return colour >> 8 & 0xFF;
}
constexpr std::uint8_t GetBValue(COLORREF colour) {
    return colour >> 16 & 0xFF;
}

// Names with equal numbers are the same colour, so a switch can list just one of them.
enum SystemColour : int {
    COLOR_SCROLLBAR = 0,
    COLOR_BACKGROUND = 1,
    COLOR_ACTIVECAPTION = 2,
    COLOR_INACTIVECAPTION = 3,
    COLOR_MENU = 4,
    COLOR_WINDOW = 5,
    COLOR_WINDOWFRAME = 6,
    COLOR_MENUTEXT = 7,
    COLOR_WINDOWTEXT = 8,
    COLOR_CAPTIONTEXT = 9,
    COLOR_ACTIVEBORDER = 10,
    COLOR_INACTIVEBORDER = 11,
    COLOR_APPWORKSPACE = 12,
    COLOR_HIGHLIGHT = 13,
    COLOR_HIGHLIGHTTEXT = 14,
    COLOR_3DFACE = 15,
    COLOR_BTNFACE = 15,
    COLOR_3DSHADOW = 16,
    COLOR_BTNSHADOW = 16,
    COLOR_GRAYTEXT = 17,
    COLOR_BTNTEXT = 18,
    COLOR_INACTIVECAPTIONTEXT = 19,
    COLOR_3DHIGHLIGHT = 20,
    COLOR_3DHILIGHT = 20,
    COLOR_BTNHIGHLIGHT = 20,
    COLOR_3DDKSHADOW = 21,
    COLOR_3DLIGHT = 22,
    COLOR_INFOTEXT = 23,
    COLOR_INFOBK = 24,
    COLOR_HOTLIGHT = 26,
    COLOR_GRADIENTACTIVECAPTION = 27,
    COLOR_GRADIENTINACTIVECAPTION = 28,
    COLOR_MENUHILIGHT = 29,
    COLOR_MENUBAR = 30,
};

// From look.h; an unknown number is the colour of texts.
COLORREF GetSysColor(int systemColour);
