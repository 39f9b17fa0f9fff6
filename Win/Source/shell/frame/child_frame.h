#pragma once

#include "platform/window/frames/frame.h"

// Holds the preview window. It has no caption or border and always fills the main frame.
class CChildFrame : public CMDIChildWnd {};
