/*
 * Checks what the progress sends to a task reporter, and how long it remembers a request to
 * cancel.
 */
#include "engine/pipeline/tasks/progress_background.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

class TaskServer : public CTaskReporter {
public:
    std::vector<float> fractions;
    std::vector<std::string> texts;
    bool cancelRequest = false;

    void SendProgress(float fraction) override { fractions.push_back(fraction); }
    void SendStatus(const char* text) override { texts.push_back(text); }
    // Answers a request just once, so a second true has to come from the progress itself.
    bool IsCancelled() override { return std::exchange(cancelRequest, false); }
};

TEST(ProgressBackgroundTest, TellsTheTaskServer) {
    TaskServer server;
    CProgressBackground progress(&server);
    progress.Start(1000, "P");
    // Later fractions are mapped into this range: 0.5 + 0.5 x (1.0 - 0.5) = 0.75.
    progress.SetSubRange(0.5, 1.0);
    progress.SetFraction(0.5);
    progress.SetTitle("Saving");
    EXPECT_THAT(server.fractions, testing::ElementsAre(0.75f));
    EXPECT_THAT(server.texts, testing::ElementsAre("Saving"));
    // With a total of 0 a position has no fraction, so nothing is sent.
    progress.Start(0, "P");
    progress.SetPosition(3);
    EXPECT_EQ(server.fractions.size(), 1u);
    // Works without a reporter too.
    CProgressBackground(nullptr).SetPosition(1);
}

TEST(ProgressBackgroundTest, StaysCancelledUntilTheNextStart) {
    TaskServer server;
    CProgressBackground progress(&server);
    EXPECT_FALSE(progress.CheckCancel());
    server.cancelRequest = true;
    EXPECT_TRUE(progress.CheckCancel());
    EXPECT_TRUE(progress.CheckCancel());
    progress.Start(10, "P");
    EXPECT_FALSE(progress.CheckCancel());
}

}  // namespace
