#include <gmock/gmock.h>

#include <cstdlib>

#include "engine/foundation/streams/file_spec.h"
#include "platform/window/application.h"
#include "tests/platform/base/temporary_folder.h"

// The settings of whoever runs the tests stay as they are.
int main(int argc, char** argv) {
    const TemporaryFolder settings;
    setenv("XDG_CONFIG_HOME", settings.Host("").c_str(), 1);
    setenv("XDG_RUNTIME_DIR", settings.Host("").c_str(), 1);
    setenv("QT_QPA_PLATFORM", "offscreen", 0);
    testing::InitGoogleMock(&argc, argv);
    CFileSpec::SetPathSeparator('\\');
    StartWindowSystem();
    return RUN_ALL_TESTS();
}
