/*
 * Turns fatal signals and unhandled exceptions into a report for the filter that
 * SetCrashHandlerFilter was given. OnTerminate stores the exception's text and aborts, so both
 * ways lead to OnCrash. There the first thread to arrive fills the one static report and calls the
 * filter; then the former signal actions return and the signal takes its former effect. Stack
 * frames are collected as bare addresses, and their names are looked up when the filter asks for
 * the first line. Each thread needs PrepareThreadForCrashHandler to have a stack for the handler.
 */
#include "platform/base/crash_handler.h"

#include <cxxabi.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <link.h>
#include <poll.h>
#include <sys/mman.h>
#include <sys/uio.h>
#include <sys/wait.h>
#include <ucontext.h>
#include <unistd.h>
#include <unwind.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <exception>
#include <string_view>

#include "platform/base/elf_file.h"

// Everything here that runs after a crash works on memory that was there before, since the heap may be what
// is broken. Only the readable form of function names needs the heap: a copy of the process makes it.

namespace {

constexpr std::array kReportedSignals = {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT};
constexpr unsigned kSecondsForReport = 30;
// The longest wait for the next piece of output from the copy, not for all of it.
constexpr int kMillisecondsForNames = 5000;
constexpr std::size_t kSignalStackSize = 256 * 1024;

// Texts that don't fit are cut.
class TextBuffer {
public:
    // The size must be at least 1, for the closing zero.
    TextBuffer(char* text, std::size_t size) : m_text(text), m_size(size) { m_text[0] = 0; }

    TextBuffer& operator<<(std::string_view text) {
        // One byte stays reserved for the closing zero, so m_length is at most m_size - 1 and the
        // subtraction can't wrap.
        const std::size_t count = std::min(text.size(), m_size - 1 - m_length);
        std::memcpy(m_text + m_length, text.data(), count);
        m_length += count;
        m_text[m_length] = 0;
        return *this;
    }
    TextBuffer& Hex(std::uint64_t value, int digits) {
        // Goes from the highest digit down and keeps leading zeros: 0x1f20 with 8 digits gives
        // 00001f20. Digits above the wanted count are dropped.
        for (int shift = 4 * (digits - 1); shift >= 0; shift -= 4) {
            *this << std::string_view(&"0123456789abcdef"[(value >> shift) & 15], 1);
        }
        return *this;
    }
    std::size_t GetLength() const { return m_length; }

private:
    char* m_text;
    std::size_t m_size;
    std::size_t m_length = 0;
};

// The address is either the interrupted instruction itself or, for a caller, the place to which
// the call returns. DescribeFrame treats the two differently.
struct Frame {
    std::uint64_t address;
    bool isReturnAddress;
};

// "0x00005581a3c01f20 lumivista!CPreview::Redraw(bool)+0x2c"
void DescribeFrame(const Frame& frame, bool readableNames, TextBuffer& line) {
    (line << "0x").Hex(frame.address, 16) << " ";
    // A call can be the last instruction of its function; the address after it is the next function's.
    const std::uint64_t inside = frame.address - (frame.isReturnAddress ? 1 : 0);
    dl_find_object module{};
    if (_dl_find_object(reinterpret_cast<void*>(inside), &module) != 0) {
        line << "?";
        return;
    }
    const char* path = module.dlfo_link_map->l_name;
    char program[512] = "";
    // The link map has an empty name for the main program, so its path comes from the system.
    // readlink writes no closing zero and returns -1 on failure, which leaves an empty name.
    if (path[0] == 0) {
        const ssize_t length = readlink("/proc/self/exe", program, sizeof program - 1);
        program[std::max<ssize_t>(length, 0)] = 0;
        path = program;
    }
    const char* slash = std::strrchr(path, '/');
    line << (slash ? slash + 1 : path) << "!";

    const std::uint64_t offset = frame.address - module.dlfo_link_map->l_addr;
    const ElfFile file(path == program ? "/proc/self/exe" : path);
    std::uint64_t start = 0;
    // The search uses the address inside the call, the printed offset the real one. If a function
    // starts at 0x1200 and its last call returns to 0x1240, 0x123f finds it and the line ends in
    // +0x0040.
    const char* name = file.FindFunction(inside - module.dlfo_link_map->l_addr, start);
    if (!name) {
        (line << "0x").Hex(offset, 8);
        return;
    }
    int status = -1;
    // Null for a name that isn't a C++ one, such as main; the name is then printed as it stands.
    char* readable = readableNames ? abi::__cxa_demangle(name, nullptr, nullptr, &status) : nullptr;
    (line << (readable ? readable : name) << "+0x").Hex(offset - start, 4);
    std::free(readable);
}

class SignalReport final : public CCrashReport {
public:
    void Fill(int signal, const siginfo_t* information, ucontext_t* context, const char* exception);

    const char* GetFaultReason() override { return m_reason; }
    const char* GetRegisterString() override { return m_registers; }
    // Must be called before GetNextStackTraceString, which has no lines until then. Each call
    // describes the frames anew and overwrites the lines handed out earlier.
    const char* GetFirstStackTraceString() override {
        DescribeFrames();
        m_next = m_lines;
        return GetNextStackTraceString();
    }
    const char* GetNextStackTraceString() override {
        if (!m_next || *m_next == 0) {
            return nullptr;
        }
        const char* line = m_next;
        m_next += std::strlen(line) + 1;
        return line;
    }

private:
    void DescribeReason(int signal, const siginfo_t* information, const char* exception);
    void DescribeRegisters(const ucontext_t* context);
    void CollectFrames(ucontext_t* context);
    void DescribeFrames();
    std::size_t ReadNamesFromCopy();

    static constexpr std::size_t kMaximumFrames = 128;
    static constexpr std::size_t kMaximumLine = 1024;

    char m_reason[640];
    char m_registers[1024];
    Frame m_frames[kMaximumFrames];
    std::size_t m_frameCount;
    // Each line ends in a zero, the last one in two.
    char m_lines[kMaximumFrames * kMaximumLine + 1];
    char* m_next;
};

struct SignalText {
    int signal;
    const char* text;
};
constexpr SignalText kSignalTexts[] = {
    {SIGSEGV, "Access to invalid memory (SIGSEGV)"},
    {SIGBUS, "Access to memory that cannot be read (SIGBUS)"},
    {SIGFPE, "Arithmetic error (SIGFPE)"},
    {SIGILL, "Illegal instruction (SIGILL)"},
    {SIGABRT, "Program aborted (SIGABRT)"},
};

void SignalReport::Fill(int signal, const siginfo_t* information, ucontext_t* context,
                        const char* exception) {
    DescribeReason(signal, information, exception);
    DescribeRegisters(context);
    CollectFrames(context);
}

void SignalReport::DescribeReason(int signal, const siginfo_t* information, const char* exception) {
    TextBuffer text(m_reason, sizeof m_reason);
    // Text is here only if OnTerminate ran before. It says more than the SIGABRT that follows from
    // it.
    if (exception[0] != 0) {
        text << exception;
        return;
    }
    for (const SignalText& known : kSignalTexts) {
        if (known.signal == signal) {
            text << known.text;
        }
    }
    // An abort is sent and not caused by an access, so it has no address.
    if (signal != SIGABRT) {
        (text << " at address 0x").Hex(reinterpret_cast<std::uint64_t>(information->si_addr), 16);
    }
}

#if defined(__x86_64__)

struct RegisterName {
    int index;
    const char* name;
};
constexpr RegisterName kRegisterNames[] = {
    {REG_RIP, "rip"}, {REG_RSP, "rsp"}, {REG_RBP, "rbp"}, {REG_EFL, "efl"}, {REG_RAX, "rax"},
    {REG_RBX, "rbx"}, {REG_RCX, "rcx"}, {REG_RDX, "rdx"}, {REG_RSI, "rsi"}, {REG_RDI, "rdi"},
    {REG_R8, "r8 "},  {REG_R9, "r9 "},  {REG_R10, "r10"}, {REG_R11, "r11"}, {REG_R12, "r12"},
    {REG_R13, "r13"}, {REG_R14, "r14"}, {REG_R15, "r15"},
};

void SignalReport::DescribeRegisters(const ucontext_t* context) {
    TextBuffer text(m_registers, sizeof m_registers);
    int column = 0;
    for (const RegisterName& entry : kRegisterNames) {
        // Four registers to a row: a line break before columns 4, 8, 12 and 16, two spaces before
        // the others.
        text << (column == 0 ? "" : column % 4 == 0 ? "\n" : "  ") << entry.name << "=";
        text.Hex(static_cast<std::uint64_t>(context->uc_mcontext.gregs[entry.index]), 16);
        ++column;
    }
}

std::uint64_t GetInstruction(const ucontext_t* context) {
    return static_cast<std::uint64_t>(context->uc_mcontext.gregs[REG_RIP]);
}

// A call through a bad pointer leaves no function to unwind from. For the time of its life this undoes the
// call: the stack then begins with the caller.
class CallUndone {
public:
    explicit CallUndone(ucontext_t* context) : m_registers(context->uc_mcontext.gregs) {
        dl_find_object module{};
        std::uint64_t caller = 0;
        // The stack pointer may be bad as well. process_vm_readv then returns an error, where a
        // plain read would crash again.
        const iovec from{reinterpret_cast<void*>(m_registers[REG_RSP]), sizeof caller};
        const iovec to{&caller, sizeof caller};
        if (_dl_find_object(reinterpret_cast<void*>(m_registers[REG_RIP]), &module) != 0 &&
            process_vm_readv(getpid(), &to, 1, &from, 1, 0) == sizeof caller) {
            m_called = m_registers[REG_RIP];
            // Right after a call the return address is on top of the stack. Taking it as the
            // instruction and moving the stack pointer up by 8 bytes has the effect of a return.
            m_registers[REG_RIP] = static_cast<greg_t>(caller);
            m_registers[REG_RSP] += sizeof caller;
            m_undone = true;
        }
    }
    // The system resumes the thread from these registers when the handler returns. Left changed,
    // they would let the program run on in the caller instead of repeating the fault.
    ~CallUndone() {
        if (m_undone) {
            m_registers[REG_RIP] = m_called;
            m_registers[REG_RSP] -= sizeof(std::uint64_t);
        }
    }
    CallUndone(const CallUndone&) = delete;
    CallUndone& operator=(const CallUndone&) = delete;

private:
    greg_t* m_registers;
    greg_t m_called = 0;
    bool m_undone = false;
};

#else

void SignalReport::DescribeRegisters(const ucontext_t*) {
    m_registers[0] = 0;
}

std::uint64_t GetInstruction(const ucontext_t*) {
    // VisitFrame ends at address 0 before it compares, so this never matches and the handler's own
    // frames stay in the report.
    return 0;
}

struct CallUndone {
    explicit CallUndone(ucontext_t*) {}
    ~CallUndone() {}
};

#endif

struct Walk {
    Frame* frames;
    std::size_t capacity;
    std::size_t count;
    std::uint64_t crashedAt;
    std::size_t crashedIndex;
};

_Unwind_Reason_Code VisitFrame(_Unwind_Context* context, void* data) {
    Walk& walk = *static_cast<Walk*>(data);
    int beforeInstruction = 0;
    const std::uint64_t address = _Unwind_GetIPInfo(context, &beforeInstruction);
    if (address == 0 || walk.count == walk.capacity) {
        return _URC_END_OF_STACK;
    }
    if (address == walk.crashedAt) {
        walk.crashedIndex = walk.count;
    }
    // beforeInstruction is set for a frame that a signal interrupted: its address is the
    // instruction itself and needs no step back.
    walk.frames[walk.count++] = {address, beforeInstruction == 0};
    return _URC_NO_REASON;
}

// The innermost frames are this handler's own: the report begins with the instruction that crashed.
void SignalReport::CollectFrames(ucontext_t* context) {
    const CallUndone undone(context);
    Walk walk{m_frames, kMaximumFrames, 0, GetInstruction(context), 0};
    _Unwind_Backtrace(VisitFrame, &walk);
    // With 5 frames of the handler and 20 of the program, crashedIndex is 5 and the last 20 move
    // to the front. The ranges can overlap, hence memmove.
    m_frameCount = walk.count - walk.crashedIndex;
    std::memmove(m_frames, m_frames + walk.crashedIndex, m_frameCount * sizeof(Frame));
}

void SignalReport::DescribeFrames() {
    std::size_t used = ReadNamesFromCopy();
    // Each complete line has one zero, so this is the number of frames that the copy managed. If
    // it wrote 7 of 20, the loop describes the frames from index 7 on, with their raw names.
    const auto described = static_cast<std::size_t>(std::count(m_lines, m_lines + used, '\0'));
    for (std::size_t i = described; i < m_frameCount; ++i) {
        TextBuffer line(m_lines + used, kMaximumLine);
        DescribeFrame(m_frames[i], false, line);
        used += line.GetLength() + 1;
    }
    m_lines[used] = 0;
}

// The copy of the process may hang or crash over the heap; what it wrote until then counts.
std::size_t SignalReport::ReadNamesFromCopy() {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) {
        return 0;
    }
    // Unlike fork, _Fork runs no registered fork handlers, which could wait for a lock that the
    // crashed thread holds.
    const pid_t copy = _Fork();
    if (copy == 0) {
        // A crash in the copy must end it and not start a second report.
        for (const int signal : kReportedSignals) {
            std::signal(signal, SIG_DFL);
        }
        for (std::size_t i = 0; i < m_frameCount; ++i) {
            // After the fork this memory is the copy's own, so it can use the start of m_lines for
            // every line without touching the original's.
            TextBuffer line(m_lines, kMaximumLine);
            DescribeFrame(m_frames[i], true, line);
            if (write(ends[1], m_lines, line.GetLength() + 1) < 0) {
                break;
            }
        }
        _exit(0);
    }
    // The reader sees the end of the data only when no process has the writing end open any more.
    close(ends[1]);
    std::size_t used = 0;
    pollfd readable{ends[0], POLLIN, 0};
    while (copy > 0 && used < sizeof m_lines - 1 && poll(&readable, 1, kMillisecondsForNames) > 0) {
        const ssize_t count = read(ends[0], m_lines + used, sizeof m_lines - 1 - used);
        if (count <= 0) {
            break;
        }
        used += static_cast<std::size_t>(count);
    }
    close(ends[0]);
    if (copy > 0) {
        // Until waitpid the number still belongs to the copy, even if it has ended, so the signal
        // can't hit another process.
        kill(copy, SIGKILL);
        waitpid(copy, nullptr, 0);
    }
    // Drops a line that was cut off in the middle; DescribeFrames then writes it again.
    while (used > 0 && m_lines[used - 1] != 0) {
        --used;
    }
    return used;
}

std::atomic<CrashFilter> filter = nullptr;
// In the order of kReportedSignals, and valid only while a filter is set.
std::array<struct sigaction, kReportedSignals.size()> formerActions;
std::terminate_handler formerTerminate = nullptr;
// 0 stands for no thread. It is never reset, so a process makes at most one report.
std::atomic<std::uint32_t> reportingThread = 0;
SignalReport report;
char exceptionText[512];

void RestoreSignals() {
    for (std::size_t i = 0; i < kReportedSignals.size(); ++i) {
        sigaction(kReportedSignals[i], &formerActions[i], nullptr);
    }
}

// A report that hangs must not leave a dead window on the screen for ever.
void LimitTimeForReport() {
    std::signal(SIGALRM, SIG_DFL);
    sigset_t alarmSignal;
    sigemptyset(&alarmSignal);
    sigaddset(&alarmSignal, SIGALRM);
    // The crashed thread may have blocked the alarm, and a blocked one wouldn't end the process.
    pthread_sigmask(SIG_UNBLOCK, &alarmSignal, nullptr);
    alarm(kSecondsForReport);
}

void OnCrash(int signal, siginfo_t* information, void* context) {
    std::uint32_t nobody = 0;
    const auto thisThread = static_cast<std::uint32_t>(gettid());
    // On failure nobody receives the number of the thread that came first.
    if (!reportingThread.compare_exchange_strong(nobody, thisThread)) {
        if (nobody != thisThread) {
            // Another thread writes its report; the process ends with it.
            while (true) {
                pause();
            }
        }
        // This thread has crashed again after it began its report. With the former actions back,
        // the repeated fault ends the matter without another report.
        RestoreSignals();
        return;
    }
    LimitTimeForReport();
    if (const CrashFilter call = filter.load()) {
        report.Fill(signal, information, static_cast<ucontext_t*>(context), exceptionText);
        call(report);
    }
    alarm(0);
    RestoreSignals();
    // A fault comes again by itself when the instruction is repeated; a signal that was sent does not.
    if (information->si_code <= 0) {
        // The signal is blocked while its handler runs, so it arrives when OnCrash returns and
        // then meets the former action.
        raise(signal);
    }
}

[[noreturn]] void OnTerminate() {
    TextBuffer text(exceptionText, sizeof exceptionText);
    text << "Unhandled exception";
    // Null if terminate was called without an exception; the text then stays general.
    if (const std::type_info* type = abi::__cxa_current_exception_type()) {
        int status = -1;
        char* readable = abi::__cxa_demangle(type->name(), nullptr, nullptr, &status);
        text << " " << (readable ? readable : type->name());
        std::free(readable);
        try {
            // Throwing the current exception again is the way to reach its text. One that isn't a
            // std::exception adds just its type.
            throw;
        } catch (const std::exception& exception) {
            text << ": " << exception.what();
        } catch (...) {
        }
    }
    std::abort();
}

// Gives a thread a separate stack for signal handlers. After a stack overflow the normal one has
// no room left for OnCrash.
class SignalStack {
public:
    SignalStack() {
        stack_t present{};
        // A stack that the thread already has is kept; m_memory then stays null and the destructor
        // leaves that stack alone.
        if (sigaltstack(nullptr, &present) != 0 || (present.ss_flags & SS_DISABLE) == 0) {
            return;
        }
        void* memory =
            mmap(nullptr, kSignalStackSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        if (memory != MAP_FAILED) {
            m_memory = memory;
            Use(0);
        }
    }
    ~SignalStack() {
        if (m_memory) {
            // The stack must be switched off before its memory goes, or a later signal would run
            // on unmapped memory.
            Use(SS_DISABLE);
            munmap(m_memory, kSignalStackSize);
        }
    }
    SignalStack(const SignalStack&) = delete;
    SignalStack& operator=(const SignalStack&) = delete;

private:
    void Use(int flags) {
        stack_t stack{};
        stack.ss_sp = m_memory;
        stack.ss_size = kSignalStackSize;
        stack.ss_flags = flags;
        sigaltstack(&stack, nullptr);
    }

    void* m_memory = nullptr;
};

}  // namespace

bool SetCrashHandlerFilter(CrashFilter newFilter) {
    const CrashFilter oldFilter = filter.exchange(newFilter);
    if (!newFilter) {
        // Without an earlier filter nothing was saved, and restoring would overwrite the program's
        // actions with empty ones.
        if (oldFilter) {
            RestoreSignals();
            std::set_terminate(formerTerminate);
        }
        return true;
    }
    // The handlers are in place and only the filter changes. Installing again would save OnCrash
    // as its own former action.
    if (oldFilter) {
        return true;
    }
    PrepareThreadForCrashHandler();
    struct sigaction action {};
    action.sa_sigaction = OnCrash;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    sigemptyset(&action.sa_mask);
    bool installed = true;
    for (std::size_t i = 0; i < kReportedSignals.size(); ++i) {
        // The call stands before the && so that one failure doesn't keep the remaining signals
        // from being installed.
        installed = sigaction(kReportedSignals[i], &action, &formerActions[i]) == 0 && installed;
    }
    formerTerminate = std::set_terminate(OnTerminate);
    return installed;
}

void PrepareThreadForCrashHandler() {
    // Made at a thread's first call and destroyed when that thread ends; further calls do nothing.
    static thread_local const SignalStack stack;
}
