/*
 * Runs the tests with a window system started, while message boxes are recorded for them and
 * answered with OK.
 */
#include <gmock/gmock.h>

#include <cstdlib>

#include "platform/window/application.h"
#include "platform/window/dialogs/message_box.h"
#include "platform/window/window_constants.h"
#include "tests/support/engine/application_stand_in.h"

int main(int argc, char** argv) {
    // The 0 keeps a platform that the environment already names.
    setenv("QT_QPA_PLATFORM", "offscreen", 0);
    testing::InitGoogleMock(&argc, argv);
    StartWindowSystem(argc, argv);
    // Nobody is there to close a message box.
    const MessageBoxAnswers answers([](const MessageBoxRequest& request) {
        GetApplicationStandIn().messages.push_back(request.text.String());
        return static_cast<int>(IDOK);
    });
    return RUN_ALL_TESTS();
}
