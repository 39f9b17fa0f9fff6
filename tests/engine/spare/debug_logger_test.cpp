/*
 * Checks that a log starts its file afresh and writes times as the distance from its first entry,
 * so 1250 after 1000 becomes 250.
 */
#include "engine/spare/debug_logger.h"

#include <gtest/gtest.h>

#include "tests/support/engine/memory_stream_factory.h"

TEST(DebugLogger, CountsFromItsFirstEntry) {
    MemoryStreamFactory files;
    // These 100 old bytes must be gone once the logger has written its entries.
    files.OpenFirmwareFile("times.txt")->Write(std::string(100, 'x').data(), 100);
    {
        CDebugLogger log("times.txt");
        log.AddEntry("start", 1000);
        log.AddEntry("read", 1250);
        log.AddEntry("done", 1900);
    }
    const std::vector<std::uint8_t>& bytes = files.files.begin()->second->GetBytes();
    EXPECT_EQ(std::string(bytes.begin(), bytes.end()), "start: 0\r\nread: 250\r\ndone: 900\r\n");

    // A folder that can't be written must not stop the work.
    files.lockedFile = files.files.begin()->first;
    CDebugLogger("times.txt").AddEntry("start", 1000);
}
