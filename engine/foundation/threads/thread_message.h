#pragma once

#include <cstdint>

#include "engine/foundation/geometry/xrect.h"

// What a message asks of a worker, or tells its owner.
enum ThreadCommand : std::int32_t {
    kThreadCommandNone = 0,
    kThreadCommandCancel = 1,
    kThreadCommandQuit = 2,
    kThreadCommandUpdateRect = 3,
    // As a reply: the task is done, and the value is its result.
    kThreadCommandRunTask = 4,
    // The value is in ten-thousandths.
    kThreadCommandProgress = 5,
    kThreadCommandMessageInfo = 6,
};

// The command's name, for log lines.
const char* GetThreadCommandName(std::int32_t command);

// What workers and the threads that own them tell each other. It is copied into a queue and out of it.
class CThreadMessage {
public:
    CThreadMessage() = default;
    explicit CThreadMessage(ThreadCommand command, std::intptr_t value = 0, const char* text = nullptr)
        : m_command(command), m_value(value), m_text(text) {}
    CThreadMessage(ThreadCommand command, const CXRect& rect) : m_command(command), m_rect(rect) {}

    ThreadCommand GetCommand() const { return m_command; }
    void SetCommand(ThreadCommand command) { m_command = command; }
    const CXRect& GetRect() const { return m_rect; }
    // A result, a status, or the address of a task.
    std::intptr_t GetValue() const { return m_value; }
    void SetValue(std::intptr_t value) { m_value = value; }
    // The sender keeps the text alive until it was read.
    const char* GetText() const { return m_text; }
    void SetText(const char* text) { m_text = text; }
    // From 0 to 1.
    void SetProgress(float fraction) { m_value = static_cast<std::intptr_t>(fraction * 10000); }

private:
    ThreadCommand m_command = kThreadCommandNone;
    CXRect m_rect;
    std::intptr_t m_value = 0;
    const char* m_text = nullptr;
};

// Carries commands to a worker or its replies back. Any thread may put a message in.
class CThreadMessageQueue {
public:
    virtual ~CThreadMessageQueue() = default;

    // True when it took a message. Waiting ends when something may have arrived, also without a message: the
    // caller then asks again. Once the application quits, every answer is the command to quit.
    virtual bool GetMessage(CThreadMessage& message, bool wait) = 0;
    virtual void PutMessage(const CThreadMessage& message) = 0;
};
