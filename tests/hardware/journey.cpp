// Takes a picture with the simulated DEVICE and leaves it as picture.tif in the folder OUT. The device is one
// of the system's, or the program's own when LUMIVISTA_SIMULATE names it too.
#include <filesystem>

#include "tests/support/program/studio.h"

namespace {

std::string GetVariable(const char* name) {
    const char* value = std::getenv(name);
    return value ? value : "";
}

class Hardware : public Studio {
protected:
    const std::string m_device = GetVariable("DEVICE");
};

TEST_F(Hardware, TakesAPicture) {
    m_devices = GetVariable("LUMIVISTA_SIMULATE");
    Run([&](User& user) {
        const bool isBack = m_device.starts_with("back");
        if (isBack) PrepareBack(user, m_device == "back1");
        Press(user, kCaptureButton);
        ASSERT_TRUE(View().HasImage());
        user.Drag(View(), ToView({0.3, 0.5}), ToView({0.7, 0.9}));
        WaitForPicture(user);
        if (!isBack) user.Select(user.Control(Form(), kResolutionCombo), "600");
        SaveAs(user, "picture.tif");
    });
    std::filesystem::copy_file(HostInHome("picture.tif"), GetVariable("OUT") + "/picture.tif");
}

}  // namespace
