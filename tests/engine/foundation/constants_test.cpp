#include "engine/foundation/application/constants.h"

#include <gtest/gtest.h>

TEST(ScsiVendors, AreKnownWithBlanksAndInAnyCase) {
    EXPECT_TRUE(IsAcceptedScsiVendor(" tavrin  "));
    EXPECT_TRUE(IsAcceptedScsiVendor("MARLO"));
    for (const char* vendor : {"TAVRINX", "TAV RIN", "", "   "})
        EXPECT_FALSE(IsAcceptedScsiVendor(vendor)) << vendor;
}
