/*
 * Sends a capture's progress to a pane callback and lets windows repaint from within CheckCancel,
 * which the working code has to call regularly. Nothing is shown or pumped once the application is
 * quitting.
 */
#include "Win/Cross/Source/capture/progress_in_preview_pc.h"

#include "common/clock.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/messages/message.h"

namespace {

constexpr std::int32_t kCapturingText = 41820;
constexpr std::uint32_t kPaintInterval = 85;
constexpr int kMessagesAtOnce = 5;

}  // namespace

void CProgressInPreviewPC::Start(std::uint32_t total, const char* title) {
    if (IsAppQuitting()) return;
    CProgress::Start(total, title);
    // Without this, a new run would skip its first 0 if the last one had ended there.
    m_shownPosition.reset();
    SetPosition(0);
}

void CProgressInPreviewPC::SetPosition(std::uint32_t position) {
    if (IsAppQuitting() || !m_pane || position == m_shownPosition) return;
    m_pane(GetLocalizedString("Capturing image...", kCapturingText),
           m_rangeEnd > 0 ? static_cast<double>(position) / m_rangeEnd : 0);
    m_shownPosition = position;
}

void CProgressInPreviewPC::SetText(const char* text) {
    // The shown position stays 0, so another SetPosition(0) does not overwrite this text.
    if (!IsAppQuitting() && m_pane && m_shownPosition == 0) m_pane(text, 0);
}

void CProgressInPreviewPC::End() {
    if (!IsAppQuitting() && m_pane) m_pane("", -1);
    CProgress::End();
}

bool CProgressInPreviewPC::CheckCancel() {
    const std::uint32_t now = GetTickCount();
    // The unsigned difference stays right when the tick count wraps to 0.
    if (!IsAppQuitting() && now - m_lastPaintTime > kPaintInterval) {
        Pump();
        m_lastPaintTime = now;
    }
    return false;
}

void CProgressInPreviewPC::Pump() const {
    DispatchPaintMessages();
    if (m_pumpFlags == PumpFlags::kPaintOnly) {
        if (m_serveFreeWindows) m_serveFreeWindows();
        return;
    }
    MSG message;
    // The limit lets the capture go on even if messages keep coming.
    for (int count = 0; count < kMessagesAtOnce && PeekMessage(message); ++count)
        DispatchMessage(message);
}
