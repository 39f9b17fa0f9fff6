// Which folder and name each picture gets that is released at the camera while somebody types the next name:
// the last name that was whole when the shutter was released, never letters on the way to another one.
// Whether a text was a name only shows in what is typed after it. The preview window owns this.
#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <string>

#include "Win/Cross/Source/windows/device_wait.h"
#include "Win/Source/browser/capture_destination.h"

class CShotNames {
public:
    // The function tells when the program last had to wait for the back.
    explicit CShotNames(std::uint64_t (*getEndOfSilence)() = CDeviceWait::GetEndOfLastSeen)
        : m_getEndOfSilence(getEndOfSilence) {}

    // Another one keeps its shots, with their names, until it is in use again.
    void SelectBack(const std::string& back);
    // The last one may still be noted as selected when there is none any more.
    bool HasShotsOfOthers(bool isBackInUse) const;
    // The back has just been asked how many shots wait in it. The new ones were taken since it was last
    // asked.
    void Look(const CaptureDestination& now, std::int32_t waiting);
    // Another device is in use, so nobody knows what is taken meanwhile.
    void PassBy(const CaptureDestination& now);
    // Without asking the back, which may have no time for that. Called often, for the pauses between the
    // letters.
    void Follow(const CaptureDestination& now, bool isBackBusy = false);
    // What stands there has counted: somebody has entered the field with it, or a picture has got it.
    void Finish();
    // The last whole one before the text that is being typed, which gives way to it when it is given up.
    const std::string& GetFormerName() const { return m_formerName; }
    // The name has not changed since the last look.
    bool IsUpToDate(const std::string& name) const;

    // In the order in which the back hands them over.
    std::int32_t CountShots() const { return static_cast<std::int32_t>(m_shots.size()); }
    CaptureDestination& GetFirst() { return m_shots.front().destination; }
    // It was released while the back didn't answer, and another name came in that time: nobody knows which of
    // the two was first.
    bool IsFirstInDoubt() const { return m_shots.front().isUnseen && m_shots.front().hasOtherName; }
    void RemoveFirst();
    // No picture will have its name: another one has taken its place in the back.
    void DropFirst() {
        if (!m_shots.empty()) m_shots.pop_front();
    }
    void Clear() { m_shots.clear(); }

private:
    struct Shot {
        CaptureDestination destination;
        // Somebody may be in the midst of that name.
        bool isOpen = true;
        bool isUnseen = false;
        bool hasOtherName = false;
    };
    bool WasWhole(const std::string& next) const;

    std::uint64_t (*const m_getEndOfSilence)();
    std::deque<Shot> m_shots;
    std::string m_back;
    std::map<std::string, std::deque<Shot>> m_shotsOfOthers;
    // What one would have got when the back was last asked.
    Shot m_atLook;
    std::uint64_t m_lookTime = 0;
    // Of the first other name since then.
    std::uint64_t m_changeTime = 0;
    bool m_wasBackBusy = false;
    // While another device was in use.
    bool m_hasPassedNames = false;
    int m_nameCount = 0;
    std::map<std::string, int> m_namesWhenLeft;
    std::optional<CaptureDestination> m_now;
    std::uint64_t m_time = 0;
    // Since the last letter.
    std::uint64_t m_pause = 0;
    // At once, as a pasted one.
    bool m_wasPut = false;
    // The last whole one before that which stands there now, or that one itself once it has counted.
    std::string m_formerName;
};
