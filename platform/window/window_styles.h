// The style bits of windows and controls (WS_, DS_, BS_, ES_, ...). The list is shared with the reader of
// resource scripts, which knows them by name.
#pragma once

#include <cstdint>

#define STYLE(name, value) constexpr std::uint32_t name = value;
#include "platform/window/window_styles.inc"
#undef STYLE
