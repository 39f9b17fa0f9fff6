// Between Qt's names of keys and the virtual-key codes of the program.
#pragma once

#include "platform/window/messages/message.h"

class QKeyEvent;

// 0 for a key without a code.
UINT VirtualKeyOf(const QKeyEvent& event);
int QtKeyOf(UINT virtualKey);
