#include <gmock/gmock.h>

#include <cstdlib>

#include "platform/window/application.h"

int main(int argc, char** argv) {
    setenv("QT_QPA_PLATFORM", "offscreen", 0);
    testing::InitGoogleMock(&argc, argv);
    StartWindowSystem(argc, argv);
    return RUN_ALL_TESTS();
}
