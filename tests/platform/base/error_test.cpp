/*
 * Checks that the last error belongs to its thread, that host errors become the program's codes
 * and texts, and that exceptions are reported through a replaceable function.
 */
#include "platform/base/error.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <thread>

TEST(Error, EachThreadHasItsOwn) {
    SetLastError(ERROR_ACCESS_DENIED);
    std::thread([] {
        // A new thread starts with 0, not with the 5 set by the thread that made it.
        EXPECT_EQ(GetLastError(), 0u);
        SetLastError(ERROR_DISK_FULL);
    }).join();
    EXPECT_EQ(GetLastError(), 5u);
    EXPECT_FALSE(SystemErrorText(5).IsEmpty());
    EXPECT_TRUE(SystemErrorText(99999).IsEmpty());
}

TEST(Error, FileExceptionNamesCauseAndFile) {
    const CFileException error(ErrorFromHost(ENOSPC), "C:\\scan.tif");
    EXPECT_EQ(error.m_cause, CFileException::diskFull);
    EXPECT_EQ(error.m_lOsError, 112u);
    EXPECT_EQ(error.GetErrorMessage(), "C:\\scan.tif: There is not enough space on the disk.");
}

TEST(Error, ReportsThroughTheWindowLayer) {
    const CException error("It failed.");
    EXPECT_EQ(error.ReportError(), 0);
    CException::SetReporter([](const CString& message, std::uint32_t) { return message.GetLength(); });
    // The reporter's own result comes back: "It failed." has 10 characters. Without a reporter the
    // result is 0.
    EXPECT_EQ(error.ReportError(), 10);
    CException::SetReporter(nullptr);
}
