#include "engine/foundation/devices/camera_bodies.h"

#include <gtest/gtest.h>

TEST(CameraBodies, AreNamedByTheirCode) {
    EXPECT_STREQ(GetCameraBodyName(128), "KorveLunde Z7");
    for (const int code : {127, 0, -1})
        EXPECT_STREQ(GetCameraBodyName(static_cast<std::int16_t>(code)), "") << code;
    EXPECT_STREQ(kCameraBodyNames.back().name, "-1");
}
