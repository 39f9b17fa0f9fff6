/*
 * Gives a function its own stack and passes control between it and its caller with ucontext.
 * Resume enters the function and Yield leaves it, both through Switch, which also tells the
 * sanitizers; Enter is the first code on the new stack.
 */
#include "tests/support/program/fiber.h"

// Defined only in sanitizer builds, which must be told of each change of stack.
extern "C" {
// Weak symbols that are not linked have a null address, hence the test before each call.
[[gnu::weak]] void __sanitizer_start_switch_fiber(void** fakeStack, const void* stack, std::size_t size);
[[gnu::weak]] void __sanitizer_finish_switch_fiber(void* fakeStack, const void** stack, std::size_t* size);
[[gnu::weak]] void* __tsan_get_current_fiber();
[[gnu::weak]] void* __tsan_create_fiber(unsigned flags);
[[gnu::weak]] void __tsan_switch_to_fiber(void* fiber, unsigned flags);
}

namespace {

constexpr std::size_t kStackBytes = 4 << 20;
// Carries the object to Enter, since makecontext can only portably pass int arguments.
Fiber* s_entering = nullptr;

}  // namespace

Fiber::Fiber(std::function<void()> function) : m_function(std::move(function)), m_stack(kStackBytes) {
    getcontext(&m_own.context);
    m_own.stack = m_own.context.uc_stack.ss_sp = m_stack.data();
    m_own.stackSize = m_own.context.uc_stack.ss_size = m_stack.size();
    makecontext(&m_own.context, Enter, 0);
    if (!__tsan_create_fiber) return;
    // The constructing thread is recorded as the caller, so Resume belongs on that same thread.
    m_caller.threadSanitizerFiber = __tsan_get_current_fiber();
    m_own.threadSanitizerFiber = __tsan_create_fiber(0);
}

void Fiber::Enter() {
    Fiber& fiber = *s_entering;
    if (__sanitizer_finish_switch_fiber)
        __sanitizer_finish_switch_fiber(nullptr, &fiber.m_caller.stack, &fiber.m_caller.stackSize);
    fiber.m_function();
    fiber.m_hasEnded = true;
    // Enter must not return, as no context is set to follow it. With m_hasEnded set, Resume never
    // comes back here.
    fiber.Yield();
}

void Fiber::Switch(Side& from, Side& to) {
    void* fakeStack = nullptr;
    if (__sanitizer_start_switch_fiber) __sanitizer_start_switch_fiber(&fakeStack, to.stack, to.stackSize);
    if (__tsan_switch_to_fiber) __tsan_switch_to_fiber(to.threadSanitizerFiber, 0);
    swapcontext(&from.context, &to.context);
    // Runs only when this side gets control again; fakeStack has waited on its own stack.
    if (__sanitizer_finish_switch_fiber) __sanitizer_finish_switch_fiber(fakeStack, nullptr, nullptr);
}

void Fiber::Resume() {
    if (m_isRunning || m_hasEnded) return;
    s_entering = this;
    m_isRunning = true;
    Switch(m_caller, m_own);
    m_isRunning = false;
}

void Fiber::Yield() {
    Switch(m_own, m_caller);
}
