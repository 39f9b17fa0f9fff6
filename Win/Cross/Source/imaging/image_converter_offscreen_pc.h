#pragma once

#include "Win/Cross/Source/threads/thread_message_queue_pc.h"
#include "engine/pipeline/view/image_converter_offscreen.h"

// The preview's converter. The preview may put replies of its own beside those of the rendering.
class CImageConverterOffscreenPC : public CImageConverterOffscreen {
public:
    using CImageConverterOffscreen::CImageConverterOffscreen;

    // Does nothing without a reply queue.
    void PostReply(const CThreadMessage& message) {
        if (m_replies) m_replies->PutMessage(message);
    }

    // For queues that hand their messages to a callback: ends its thread.
    void SetQueuesStop(bool stop) {
        for (CThreadMessageQueue* queue : {m_commands, m_replies}) {
            if (auto* notifying = dynamic_cast<CThreadMessageQueuePC*>(queue)) notifying->SetStop(stop);
        }
    }
};
