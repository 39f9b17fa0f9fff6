#pragma once

#include "platform/window/drawing/colours.h"

// The colour in which diagrams and read-outs show a channel on the dark panels: 0 for all channels, then red,
// green, blue, cyan, magenta and yellow.
constexpr COLORREF GetChannelColor(int channel) {
    constexpr COLORREF kColors[] = {RGB(190, 190, 190), RGB(224, 84, 76),  RGB(76, 186, 96),
                                    RGB(86, 140, 240),  RGB(60, 195, 205), RGB(214, 92, 204),
                                    RGB(216, 200, 70)};
    return kColors[channel];
}
