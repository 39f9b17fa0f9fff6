/*
 * Passes work to the poster that was set, or runs it in the calling thread while there is none.
 */
#include "platform/base/main_thread.h"

#include <atomic>
#include <utility>

namespace {

std::atomic<MainThreadPoster> currentPoster = nullptr;

}  // namespace

void PostToMainThread(std::function<void()> work) {
    // Read once, so that the test and the call see the same poster.
    const MainThreadPoster poster = currentPoster;
    if (poster)
        poster(std::move(work));
    else
        work();
}

void SetMainThreadPoster(MainThreadPoster poster) {
    currentPoster = poster;
}
