/*
 * Checks how CCameraPC picks a sensor, treats a virtual back, reads override images from disk and
 * opens or closes the import window. The first three tests need no scripted back and mostly pass
 * null pointers. The last connects a scripted one, and a host that logs window calls as text, so
 * that their order can be compared.
 */
#include "Win/Cross/Source/camera/camera_pc.h"

#include <gtest/gtest.h>

#include "engine/camera/device/planes_lease.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/devices/transport/hw_interface.h"
#include "tests/platform/base/temporary_folder.h"
#include "tests/support/engine/scripted_back.h"
#include "tests/support/test_clock.h"

namespace {

TEST(CameraPC, ChoosesItsSensorByThePixelCount) {
    // The first two counts differ by one pixel and pin down the border between variants 3 and 2.
    for (const auto& [pixels, variant] : {std::pair{16'646'400, 3}, {16'646'399, 2}, {6'291'455, 255}}) {
        EXPECT_EQ(CCameraPC(nullptr, nullptr, pixels).GetSensorVariant(), variant) << pixels;
    }
}

TEST(CameraPC, AVirtualBackCanCaptureAnything) {
    CHWInterfaceVirtual transport({0, 8});
    CCameraPC camera(nullptr, &transport, 1);
    EXPECT_TRUE(camera.IsVirtualBack());
    EXPECT_TRUE(camera.CanCapture(CaptureType::kSixteenShot));
    EXPECT_FALSE(camera.ReconnectDriverBack());
    EXPECT_EQ(camera.PollBackStatus(), BackStatus::kNoBack);
}

TEST(CameraPC, ReadsTheImagesForAnOldBackWholeOrNotAtAll) {
    const TemporaryFolder folder;
    const CString previousFolder = GetCurrentFolder();
    // The camera is given no path and finds the files in the current folder.
    ASSERT_TRUE(SetCurrentFolder(folder.Program("")));
    CCameraPC camera(nullptr, nullptr, 0);
    EXPECT_TRUE(camera.GetFirmwareOverrides().firmware.empty());
    folder.Write("pgacode.bin", "QuibFpga");
    // One byte below a million the file comes whole; at a million it comes back empty, not cut
    // short. The other file is unaffected.
    for (const std::size_t size : {999'999, 1'000'000}) {
        folder.Write("fwcode.bin", std::string(size, 'w'));
        const auto [firmware, fpga] = camera.GetFirmwareOverrides();
        EXPECT_EQ(firmware.size(), size < 1'000'000 ? size : 0);
        EXPECT_EQ(std::string(fpga.begin(), fpga.end()), "QuibFpga");
    }
    // Goes back before the temporary folder is destroyed. The loop uses EXPECT, so a failed check
    // still gets here.
    SetCurrentFolder(previousFolder);
}

struct Host : CCameraHost {
    std::string GetSoftwareVersionText() override { return ""; }
    std::string GetCurrentDeviceSystemName() override { return ""; }
    // A call with false logs "?", which makes the comparisons fail.
    void ShowImportWindow(bool showCurrentDevice) override { events += showCurrentDevice ? "show " : "?"; }
    void CloseImportWindow() override { events += "close "; }
    std::string events;
};

TEST(CameraPC, ShowsTheImagesInABackUntilItLetsGoOfIt) {
    const TestClock clock;
    ScriptedBankBack back;
    back.Put(0x27, 73, 4, 0x4A85300);
    back.Put(0x2A, 68, 4, 200);
    back.Put(0x2A, 92, 4, 2);
    back.Connect();
    Host host;
    CCameraPC camera(nullptr, &back, 0, &host);
    // The constructor alone has opened the window, so the back must be filled and connected before
    // it.
    EXPECT_EQ(host.events, "show ");

    CCameraBackProtocol& protocol = *camera.GetProtocol();
    // Both states start out false, so the checks below prove that PrepareBackForShot set them.
    protocol.SetRebooted(false);
    (void)protocol.SetRemoteMode(false);
    camera.PrepareBackForShot();
    EXPECT_TRUE(protocol.GetEvents().rebooted);
    EXPECT_TRUE(protocol.GetRemoteMode());

    camera.ReleaseCaptureResources();
    EXPECT_EQ(host.events, "show close ");
    // Taking the back again after the release opens the window a second time.
    camera.InitializeBack(CPlanesLease(camera), nullptr);
    EXPECT_EQ(host.events, "show close show ");
}

}  // namespace
