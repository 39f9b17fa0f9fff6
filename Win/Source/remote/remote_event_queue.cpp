/*
 * Decides when the next remote request may run, and runs it. RunNext drops requests whose client
 * has left, then asks in turn whether the program, the user, the capture button or the flash makes
 * the front one wait. Most waiting times count from m_nextWaitsSince, which is set when a request
 * enters an empty queue and again after each run. Notices closed meanwhile are kept and shown once
 * the queue is empty.
 */
#include "Win/Source/remote/remote_event_queue.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/preview/form_access.h"

#include <algorithm>

#include "Win/Source/remote/request_execution.h"
#include "Win/Source/remote/server_dialog.h"
#include "common/clock.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/user_beside_work.h"

namespace {

// A camera that has gone may never come back, and the client is owed its response.
constexpr std::uint64_t kLongestBlockMilliseconds = 30'000;

constexpr std::uint64_t kNoticeableMilliseconds = 300;
// After each click or key, but the client doesn't wait longer than that.
constexpr std::uint64_t kTurnMilliseconds = 3000;
constexpr std::uint64_t kLongestTurnMilliseconds = 30'000;
// After each key of a text that isn't finished: a shot would cut it in two.
constexpr std::uint64_t kThinkingMilliseconds = 30'000;

}  // namespace

void CRemoteEventQueue::Add(std::unique_ptr<CEventHeader> request) {
    if (m_requests.empty()) m_nextWaitsSince = GetTickCount64();
    m_requests.push_back(std::move(request));
}

bool CRemoteEventQueue::CanRun() const {
    return !m_requests.empty() && !IsRemoteBusy() && !IsUsersTurn();
}

bool CRemoteEventQueue::IsUsersTurn() const {
    const std::optional<UserPress> press = GetLastPress();
    if (!press) return false;
    const std::uint64_t now = GetTickCount64();
    // Typing has no limit from the waiting request, unlike the clicks below.
    if (press->isTyping) return now - press->time < kThinkingMilliseconds;
    const bool isDuringWork = m_lastWork && press->time >= m_lastWork->begin;
    // A press during noticeable work counts from the end of that work, as the user couldn't go on
    // before. With work from 10000 to 18000 and a click at 12000, the turn lasts until 21000.
    const std::uint64_t begin = isDuringWork ? std::max(press->time, m_lastWork->end) : press->time;
    return now - begin < kTurnMilliseconds && now - m_nextWaitsSince < kLongestTurnMilliseconds;
}

void CRemoteEventQueue::RunNext() {
    const auto isGone = [](const auto& request) {
        return !GetRemoteServerDialog()->IsUserConnected(request->m_nUserId);
    };
    std::erase_if(m_requests, isGone);
    // A later request then gets the full time for a blocked button.
    if (m_requests.empty()) m_blockedSince.reset();
    // The order matters: CanRun ensures that there is a front request, and the button's clock
    // starts only while the program is otherwise free.
    if (!CanRun() || MustWaitForCaptureButton() ||
        MustWaitForFlash(*m_requests.front(), GetTickCount64() - m_nextWaitsSince))
        return;
    const std::unique_ptr<CEventHeader> request = std::move(m_requests.front());
    m_requests.pop_front();
    const std::uint64_t begin = GetTickCount64();
    HandleRemoteRequest(*request);
    const std::uint64_t end = GetTickCount64();
    if (end - begin >= kNoticeableMilliseconds) m_lastWork = {begin, end};
    m_nextWaitsSince = end;
    if (m_requests.empty()) ShowUnreadNotices();
}

void CRemoteEventQueue::ShowUnreadNotices() {
    if (!m_unreadNotices.empty()) m_shownAgain = GetTickCount64();
    const CNoticesForLater notices(ShowNoticesSoon);
    // The list is emptied first, so a notice closed again during the loop goes into a fresh list
    // and not into the one being walked.
    for (const CString& text : std::exchange(m_unreadNotices, {}))
        ShowMessageBox(text);
}

void CRemoteEventQueue::CloseUnreadNotice() {
    const std::uint64_t now = GetTickCount64();
    const std::optional<UserPress> press = GetLastPress();
    // One that came again before anybody was back costs the clients no more time.
    const bool isNobodyBack = m_shownAgain && (!press || press->time < *m_shownAgain);
    // Zero patience still leaves the check for recent presses below.
    const std::uint64_t patience = isNobodyBack ? 0 : kLongestTurnMilliseconds;
    if (m_requests.empty() || now - m_nextWaitsSince < patience ||
        (press && now - press->time < kThinkingMilliseconds))
        return;
    const std::optional<CString> text = CloseWaitingNotice();
    if (!text) return;
    GetRemoteServerDialog()->AppendToLog(text->String());
    if (std::ranges::count(m_unreadNotices, *text) == 0) m_unreadNotices.push_back(*text);
}

bool CRemoteEventQueue::MustWaitForCaptureButton() {
    if (!IsCaptureButtonDisabled()) {
        m_blockedSince.reset();
        return false;
    }
    if (!m_blockedSince) m_blockedSince = GetTickCount64();
    // After the longest block this gives false although the button is still disabled, so the
    // request runs and gets its answer.
    return GetTickCount64() - *m_blockedSince < kLongestBlockMilliseconds;
}
