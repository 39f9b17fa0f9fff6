#pragma once

#include <cstdint>
#include <functional>

// Calls work(first, end) for consecutive pieces of [begin, end), each of `grain` indices but the last, on all
// cores, and returns when all are done. The pieces are the same on any machine, so work that writes only
// what belongs to its piece gives the same bytes as on one thread. The first exception is thrown again here.
//
// keepGoing, if given, is called on the caller's thread only, between its pieces, with the number of indices
// done: the place to report progress. Once it returns false no further piece begins and the result is false.
bool ParallelFor(std::int32_t begin, std::int32_t end, std::int32_t grain,
                 const std::function<void(std::int32_t, std::int32_t)>& work,
                 const std::function<bool(std::int32_t)>& keepGoing = {});

// While it lives, the ParallelFor calls of this thread use at most so many threads. For tests and benchmarks.
class CThreadLimit {
public:
    explicit CThreadLimit(std::int32_t threads);
    ~CThreadLimit();
    CThreadLimit(const CThreadLimit&) = delete;
    CThreadLimit& operator=(const CThreadLimit&) = delete;

private:
    std::int32_t m_previous;
};
