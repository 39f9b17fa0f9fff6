#include "Win/Source/preview/capture/shot_names.h"

#include <algorithm>
#include <utility>

#include "common/clock.h"
#include "common/utf8.h"

namespace {

// After so long a pause a text counts as a name, though more may follow.
constexpr std::uint64_t kPauseAfterName = 1500;
// The program follows more often, unless it is busy. Then the next letters may have been typed long ago.
constexpr std::uint64_t kLongestStep = 400;
// What was typed while the program waited for the back arrives within it.
constexpr std::uint64_t kLateKeys = 3000;
// The back is asked right after each name that comes, unless it doesn't answer.
constexpr std::uint64_t kLongestUntilLook = 2000;
constexpr std::uint64_t kLongestBesideWork = 150;

std::u32string Decode(const std::string& text) {
    std::u32string letters;
    for (std::size_t position = 0; position < text.size();) {
        const Utf8Character letter = DecodeUtf8At(text, position);
        letters += letter.code;
        position += letter.length;
    }
    return letters;
}

// Letters are put in or taken back at one place. Another name is begun anew: it may share a letter by chance.
bool IsTypingOn(const std::string& text, const std::string& next) {
    const std::u32string before = Decode(text);
    const std::u32string after = Decode(next);
    const std::size_t shorter = std::min(before.size(), after.size());
    const std::size_t start = std::ranges::mismatch(before, after).in1 - before.begin();
    std::size_t end = 0;
    while (end < shorter - start && before.rbegin()[end] == after.rbegin()[end])
        ++end;
    const std::size_t kept = start + end;
    const bool isOneTakenBack = kept == after.size() && before.size() == kept + 1;
    return kept == before.size() || isOneTakenBack || kept > 1;
}

}  // namespace

void CShotNames::SelectBack(const std::string& back) {
    if (back == m_back) return;
    m_namesWhenLeft[m_back] = m_nameCount;
    const auto left = m_namesWhenLeft.find(back);
    m_hasPassedNames |= left != m_namesWhenLeft.end() && left->second != m_nameCount;
    m_shotsOfOthers[std::exchange(m_back, back)] = std::exchange(m_shots, std::move(m_shotsOfOthers[back]));
    // The last look was one at the other back, which may have been away since.
    if (m_now) m_atLook = {*m_now};
}

bool CShotNames::HasShotsOfOthers(bool isBackInUse) const {
    return (!isBackInUse && !m_shots.empty()) ||
           std::ranges::any_of(m_shotsOfOthers, [](const auto& other) { return !other.second.empty(); });
}

void CShotNames::Look(const CaptureDestination& now, std::int32_t waiting) {
    if (!m_now) {
        m_atLook = {now};
        m_pause = kPauseAfterName;
    }
    m_atLook.destination.folder = now.folder;
    const std::uint64_t time = GetTickCount64();
    const std::uint64_t longest =
        std::exchange(m_wasBackBusy, false) ? kLongestBesideWork : kLongestUntilLook;
    const bool isAskedLate = m_atLook.hasOtherName && time - m_changeTime > longest;
    const bool hasPassedNames = std::exchange(m_hasPassedNames, false);
    m_atLook.isUnseen = m_getEndOfSilence() > m_lookTime || isAskedLate || hasPassedNames;
    m_atLook.hasOtherName |= hasPassedNames;
    m_lookTime = time;
    while (CountShots() < waiting)
        m_shots.push_back(m_atLook);
    Follow(now);
    m_atLook = {now};
}

void CShotNames::PassBy(const CaptureDestination& now) {
    const bool hasPassedNames = m_hasPassedNames || (m_now && m_now->name != now.name);
    Look(now, 0);
    m_hasPassedNames = hasPassedNames;
}

void CShotNames::Follow(const CaptureDestination& now, bool isBackBusy) {
    const std::uint64_t time = GetTickCount64();
    m_pause += std::min(time - std::exchange(m_time, time), kLongestStep);
    const bool isOtherName = m_now && m_now->name != now.name;
    m_nameCount += isOtherName;
    if (isOtherName) {
        const bool wasWhole = WasWhole(now.name);
        if (wasWhole) m_formerName = m_now->name;
        if (!m_atLook.hasOtherName) m_changeTime = time;
        m_wasBackBusy |= isBackBusy;
        const bool isLate = time - m_getEndOfSilence() < kLateKeys;
        const auto settle = [&](Shot& shot) {
            shot.hasOtherName |= wasWhole && (isLate || &shot == &m_atLook);
            if (std::exchange(shot.isOpen, false) && !wasWhole) shot.destination.name = m_formerName;
        };
        std::ranges::for_each(m_shots, settle);
        settle(m_atLook);
        m_wasPut = !IsTypingOn(m_now->name, now.name) && Decode(now.name).size() > 1;
        m_pause = 0;
    }
    m_now = now;
}

void CShotNames::Finish() {
    if (m_now) m_formerName = m_now->name;
}

void CShotNames::RemoveFirst() {
    // A picture has got it.
    if (m_now && m_now->name == GetFirst().name) Finish();
    m_shots.pop_front();
}

bool CShotNames::IsUpToDate(const std::string& name) const {
    return m_now && m_atLook.isOpen && m_atLook.destination.name == name;
}

bool CShotNames::WasWhole(const std::string& next) const {
    // Who has emptied the field is looking for the next one.
    if (m_now->name.empty()) return false;
    if (m_pause >= kPauseAfterName) return true;
    const bool wasGivenUp = next == m_formerName && !m_wasPut;
    return !wasGivenUp && !IsTypingOn(m_now->name, next);
}
