/*
 * A line goes first to the optional stream, six bytes for each pixel, then to the next handler; a
 * nonzero write status ends its way there.
 */
#include "engine/pipeline/line_handler.h"

#include <utility>

#include "engine/foundation/stream.h"

std::int16_t CLineHandler::ProcessLine(std::uint16_t* line) {
    if (m_output) {
        const std::int16_t status = m_output->Write(line, m_width * 6);
        if (status != 0) return status;
    }
    return PassOn(line);
}

std::int16_t CLineHandler::Flush() {
    return m_next ? m_next->Flush() : 0;
}

std::unique_ptr<CLineHandler> CLineHandler::SetNext(std::unique_ptr<CLineHandler> next) {
    return std::exchange(m_next, std::move(next));
}
