// Messages between the programs of one user, by which a second instance of the program reaches the first.
#pragma once

#include "platform/window/messages/message.h"

// From now on the messages below are posted to this program's top-level windows. False when there is no safe
// place to listen at. Main thread.
bool ReceiveBroadcasts();

// Posts a registered message to all programs of this user that receive broadcasts, except this one. The
// parameters arrive as they are: a pointer means nothing there. False when there is no such program.
bool BroadcastSystemMessage(UINT message, WPARAM wParam = 0, LPARAM lParam = 0);
