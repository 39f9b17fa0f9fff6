#pragma once

#include <string>

#include "Win/Cross/Source/threads/window_message_queue.h"

// Texts on their way from any thread to a window.

// Posted to the target window, which then empties the queue.
constexpr UINT kMessageUITextWaiting = 8937;

struct CUIMessage {
    std::string GetText() const { return text; }

    std::int32_t code = 0;
    std::string text;
};

class CUIMessagePoster : public CWindowMessageQueue<CSafeQueue<CUIMessage>> {
public:
    CUIMessagePoster() { SetMessage(kMessageUITextWaiting); }

    void PostText(const std::string& text, std::int32_t code = 0, bool wake = true) {
        Push({code, text});
        if (wake) Notify();
    }
};
