#pragma once

#include "engine/pipeline/image_converter_offscreen.h"

// The preview's converter. The preview may put replies of its own beside those of the rendering.
class CImageConverterOffscreenPC : public CImageConverterOffscreen {
public:
    using CImageConverterOffscreen::CImageConverterOffscreen;

    // Answers a status, 0 for success or without a reply queue.
    std::int16_t PostReply(const CThreadMessage& message) {
        return m_replies ? m_replies->PutMessage(message) : std::int16_t{0};
    }
};
