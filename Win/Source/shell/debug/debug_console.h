#pragma once

#include <cstdint>

class CUIMessagePoster;

// The window that shows the debug log's lines as they come. For the main thread; lines of other threads wait
// in a queue. Lines that are written while it is hidden are not kept.

// The first call makes it, also when it stays hidden. Unless `levels` is -1 the ticks of its level list are
// brought up to date.
void ShowDebugConsole(bool show, std::int32_t levels = -1);
// At the program's end.
void DestroyDebugConsole();

// The main frame is the queue's target, and flushes it when it is woken.
CUIMessagePoster& GetDebugLineQueue();
void FlushDebugConsole();
