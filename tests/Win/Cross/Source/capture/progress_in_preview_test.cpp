/*
 * Records what a progress display hands to its callback, the text in one test and the fraction in
 * the other.
 */
#include <gmock/gmock.h>

#include "Win/Cross/Source/capture/progress_in_preview_pc.h"
#include "tests/support/engine/application_stand_in.h"

TEST(ProgressInPreviewTest, SaysWhatTheCaptureWaitsFor) {
    std::vector<std::string> shown;
    CProgressInPreviewPC progress([&](const char* text, double) { shown.push_back(text); });
    progress.Start(100, nullptr);
    progress.SetText("Wait");
    progress.SetPosition(50);
    progress.SetText("Done");
    // The four calls show three texts, and the last is the one from the start again, not "Done".
    EXPECT_THAT(shown, testing::ElementsAre(testing::_, "Wait", shown.front()));
}

TEST(ProgressInPreviewTest, ShowsEachPositionOnceAndNothingWhileQuitting) {
    std::vector<double> shown;
    CProgressInPreviewPC progress([&](const char*, double fraction) { shown.push_back(fraction); });
    progress.Start(500, nullptr);
    progress.SetPosition(250);
    progress.SetPosition(250);
    progress.End();
    progress.Start(0, nullptr);
    GetApplicationStandIn().quitting = true;
    progress.SetPosition(3);
    progress.End();
    ResetApplicationStandIn();
    // Start shows 0, 250 of 500 shows 0.5, the repeated position nothing, and End -1. The second
    // Start shows 0 again; after that quitting silences both the position and the end.
    EXPECT_THAT(shown, testing::ElementsAre(0, 0.5, -1, 0));
    EXPECT_FALSE(progress.IsActive());
}
