#include "Win/Cross/Source/camera/camera_pc.h"

#include <gtest/gtest.h>

#include "engine/devices/transport/hw_interface.h"

namespace {

TEST(CameraPC, ChoosesItsSensorByThePixelCount) {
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

}  // namespace
