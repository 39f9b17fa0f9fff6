/*
 * Splits an index range into pieces that threads draw from one shared counter until none is left.
 * The caller draws pieces too, and between them it alone asks whether to go on. A stop or an
 * exception on one thread sets a shared flag that the others read before their next piece; a piece
 * under way is finished.
 */
#include "engine/foundation/threads/parallel_for.h"

#include <algorithm>
#include <atomic>
#include <exception>
#include <mutex>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

namespace {

// 0 for as many as there are cores.
thread_local std::int32_t tThreadLimit = 0;

// The limit belongs to the calling thread, so it is read before any helper starts.
std::int64_t CountThreads() {
    return tThreadLimit > 0 ? tThreadLimit : std::max(std::thread::hardware_concurrency(), 1U);
}

}  // namespace

bool ParallelFor(std::int32_t begin, std::int32_t end, std::int32_t grain,
                 const std::function<void(std::int32_t, std::int32_t)>& work,
                 const std::function<bool(std::int32_t)>& keepGoing) {
    if (begin >= end) return true;
    grain = std::max(grain, 1);
    // Never more threads than pieces: 10 indices with a grain of 4 make (10 + 3) / 4 = 3.
    const std::int64_t threadCount =
        std::min(CountThreads(), (std::int64_t{end} - begin + grain - 1) / grain);
    // Each thread may step past the end once; 64 bits keep that from overflowing.
    std::atomic<std::int64_t> next = begin;
    std::atomic<std::int32_t> done = 0;
    std::atomic<bool> stopped = false;
    std::exception_ptr failure;
    std::once_flag failed;

    const auto takePieces = [&](bool isCaller) {
        try {
            while (!stopped) {
                if (isCaller && keepGoing && !keepGoing(done)) {
                    stopped = true;
                    return;
                }
                const std::int64_t first = next.fetch_add(grain);
                if (first >= end) return;
                const auto last = static_cast<std::int32_t>(std::min<std::int64_t>(first + grain, end));
                // The cores are taken: a loop inside the work stays on its thread.
                const CThreadLimit limit(1);
                work(static_cast<std::int32_t>(first), last);
                done += last - static_cast<std::int32_t>(first);
            }
        } catch (...) {
            stopped = true;
            std::call_once(failed, [&] { failure = std::current_exception(); });
        }
    };
    {
        std::vector<std::jthread> helpers;
        try {
            for (std::int64_t i = 1; i < threadCount; ++i) {
                helpers.emplace_back(takePieces, false);
            }
        } catch (const std::system_error&) {
            // The threads that there are do the work.
        }
        // The helpers join when this scope closes, so the failure is read below only after the
        // last of them has ended.
        takePieces(true);
    }
    if (failure) std::rethrow_exception(failure);
    return !stopped;
}

CThreadLimit::CThreadLimit(std::int32_t threads) : m_previous(std::exchange(tThreadLimit, threads)) {}

CThreadLimit::~CThreadLimit() {
    tThreadLimit = m_previous;
}
