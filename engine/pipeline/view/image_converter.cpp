#include "engine/pipeline/view/image_converter.h"

#include <utility>

void CImageConverter::RunLoop() {
    m_quit = false;
    while (!m_quit) {
        // The command counts and not the answer: once the program quits, the queue tells it without a
        // message.
        CThreadMessage message;
        m_commands->GetMessage(message, true);
        switch (message.GetCommand()) {
            case kThreadCommandCancel:
                if (m_replies) m_replies->PutMessage(message);
                break;
            case kThreadCommandQuit:
                m_quit = true;
                break;
            case kThreadCommandUpdateRect:
                Render(message.GetRect());
                break;
            default:
                break;
        }
    }
}

// While the user scrolls, each rendering is interrupted by the next one.
void CImageConverter::Render(const CXRect& rect) {
    m_nextRect = rect;
    while (m_nextRect && !m_quit) {
        UpdateRect(*std::exchange(m_nextRect, std::nullopt));
    }
}

bool CImageConverter::PollCommand(const CXRect& finished) {
    if (!m_commands) return false;
    CThreadMessage message;
    m_commands->GetMessage(message, false);
    if (message.GetCommand() == kThreadCommandNone) return false;
    Reply(message.GetCommand(), finished);
    if (message.GetCommand() == kThreadCommandQuit) m_quit = true;
    if (message.GetCommand() == kThreadCommandUpdateRect) m_nextRect = message.GetRect();
    return true;
}

void CImageConverter::Reply(ThreadCommand command, const CXRect& rect) {
    if (m_replies) m_replies->PutMessage(CThreadMessage(command, rect));
}
