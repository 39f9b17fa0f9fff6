/*
 * Gives the name of a thread command as a constant text that the caller need not free. It takes a
 * plain number, so values outside the enumeration are possible and get a text of their own.
 */
#include "engine/foundation/threads/thread_message.h"

const char* GetThreadCommandName(std::int32_t command) {
    switch (command) {
        case kThreadCommandNone:
            return "kThreadCommandNone";
        case kThreadCommandCancel:
            return "kThreadCommandCancel";
        case kThreadCommandQuit:
            return "kThreadCommandQuit";
        case kThreadCommandUpdateRect:
            return "kThreadCommandUpdateRect";
        case kThreadCommandRunTask:
            return "kThreadCommandRunTask";
        case kThreadCommandProgress:
            return "kThreadCommandProgress";
        case kThreadCommandMessageInfo:
            return "kThreadCommandMessageInfo";
    }
    return "Unknown ThreadCommand!";
}
