// The way from worker threads of this layer to the main thread, whose message loop lives in the window layer.
#pragma once

#include <functional>

// Has the work done on the main thread, in the order of the calls, and returns at once. Before the window
// layer has set its way, the work is done here and now.
void PostToMainThread(std::function<void()> work);

using MainThreadPoster = void (*)(std::function<void()> work);
void SetMainThreadPoster(MainThreadPoster poster);
