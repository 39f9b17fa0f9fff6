// Takes a picture with the simulated DEVICE and leaves it as picture.tif in the folder OUT. The device is one
// of the system's, or the program's own when LUMIVISTA_SIMULATE names it too.
#include <atomic>
#include <filesystem>

#include "tests/support/program/studio.h"

namespace {

std::string GetVariable(const char* name) {
    const char* value = std::getenv(name);
    return value ? value : "";
}

// A scanner trims its lamp again after a minute, which a busy machine's guest may need between the preview
// and the scan. The trim takes lines, and with them other noise. So the minute is over in both places.
class LeapingClock : public CClock {
public:
    LeapingClock() { Replace(this); }

    void Leap() { m_skipped = 100'000; }
    std::uint64_t GetMilliseconds() override { return m_real.GetMilliseconds() + m_skipped; }
    std::int64_t GetUniversalMilliseconds() override { return m_real.GetUniversalMilliseconds(); }
    bool Sleep(std::uint32_t milliseconds, std::stop_token stop) override {
        return m_real.Sleep(milliseconds, stop);
    }

private:
    CClock& m_real = CClock::Get();
    std::atomic<std::uint64_t> m_skipped = 0;
};

class Hardware : public Studio {
protected:
    const std::string m_device = GetVariable("DEVICE");
};

TEST_F(Hardware, TakesAPicture) {
    m_devices = GetVariable("LUMIVISTA_SIMULATE");
    const bool isBack = m_device.starts_with("back");
    LeapingClock* clock = nullptr;
    // It lasts as long as the program's process.
    if (!isBack) m_beforeStart = [&](User&) { clock = new LeapingClock; };
    Run([&](User& user) {
        if (isBack) PrepareBack(user, m_device == "back1");
        Press(user, kCaptureButton);
        ASSERT_TRUE(View().HasImage());
        user.Drag(View(), ToView({0.3, 0.5}), ToView({0.7, 0.9}));
        WaitForPicture(user);
        if (!isBack) {
            clock->Leap();
            user.Select(user.Control(Form(), kResolutionCombo), "600");
        }
        SaveAs(user, "picture.tif");
    });
    std::filesystem::copy_file(HostInHome("picture.tif"), GetVariable("OUT") + "/picture.tif");
}

}  // namespace
