// A function with a stack of its own that takes turns with its caller on one thread. A journey runs in one,
// so that it reads from top to bottom although the program's modal loops come and go beside it.
#pragma once

#include <ucontext.h>

#include <functional>
#include <vector>

class Fiber {
public:
    // The function must not throw.
    explicit Fiber(std::function<void()> function);

    // Runs the function until it yields or ends.
    void Resume();
    // For the function.
    void Yield();

    bool IsRunning() const { return m_isRunning; }
    bool HasEnded() const { return m_hasEnded; }

private:
    // One of the two sides, as the processor and the sanitizers know it.
    struct Side {
        ucontext_t context{};
        const void* stack = nullptr;
        std::size_t stackSize = 0;
        void* threadSanitizerFiber = nullptr;
    };

    static void Enter();
    static void Switch(Side& from, Side& to);

    std::function<void()> m_function;
    std::vector<char> m_stack;
    Side m_own;
    Side m_caller;
    bool m_isRunning = false;
    bool m_hasEnded = false;
};
