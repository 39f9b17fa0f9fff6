#include "engine/foundation/constants.h"

#include <gtest/gtest.h>

#include "engine/foundation/camera_bodies.h"

TEST(CameraBodies, AreNamedByTheirCode) {
    EXPECT_STREQ(GetCameraBodyName(128), "KorveLunde Z7");
    for (const int code : {127, 0, -1})
        EXPECT_STREQ(GetCameraBodyName(static_cast<std::int16_t>(code)), "") << code;
    EXPECT_STREQ(kCameraBodyNames.back().name, "-1");
}

TEST(ScsiVendors, AreKnownWithBlanksAndInAnyCase) {
    EXPECT_TRUE(IsAcceptedScsiVendor(" tavrin  "));
    EXPECT_TRUE(IsAcceptedScsiVendor("MARLO"));
    for (const char* vendor : {"TAVRINX", "TAV RIN", "", "   "})
        EXPECT_FALSE(IsAcceptedScsiVendor(vendor)) << vendor;
}
