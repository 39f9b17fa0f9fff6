/*
 * By default a line is written as raw samples where there is a stream, and then passed on; Flush
 * runs down to the last handler.
 */
#include "engine/pipeline/lines/line_handler.h"

#include <utility>

#include "engine/foundation/streams/stream.h"

ScanStatus CLineHandler::ProcessLine(std::uint16_t* line) {
    if (m_output) m_output->Write(line, m_width * 6);
    return PassOn(line);
}

ScanStatus CLineHandler::Flush() {
    return m_next ? m_next->Flush() : ScanStatus::kOK;
}

std::unique_ptr<CLineHandler> CLineHandler::SetNext(std::unique_ptr<CLineHandler> next) {
    return std::exchange(m_next, std::move(next));
}
