/*
 * Shows that a box needing no answer returns IDOK at once and is held back until the outermost
 * CNoticesForLater ends, while a question is asked immediately.
 */
#include "Win/Cross/Source/windows/message_boxes.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using testing::ElementsAre;

// Work goes on whether or not somebody sits at the computer.
TEST(MessageBoxes, WhatNeedsNoAnswerWaitsForTheEndOfTheWork) {
    std::vector<std::string> shown;
    const MessageBoxAnswers answers([&](const MessageBoxRequest& request) {
        shown.push_back(request.text.String());
        return request.type == MB_YESNO ? IDNO : IDOK;
    });
    {
        const CNoticesForLater night(CNoticesForLater::Show);
        // Both frames report the same failure, yet it is shown a single time at the end.
        for (int frame = 0; frame < 2; ++frame) {
            const CNoticesForLater scan([] { FAIL() << "the night's work isn't over"; });
            EXPECT_EQ(ShowMessageBox("The scanner failed."), IDOK);
            EXPECT_EQ(CNoticesForLater::TakeLastText(), "The scanner failed.");
        }
        EXPECT_EQ(CNoticesForLater::TakeLastText(), "");
        EXPECT_EQ(ShowMessageBox("Go on?", MB_YESNO), IDNO);
        // Inside the outer scope even a direct call shows nothing; the notice waits for the scope
        // to close.
        CNoticesForLater::Show();
        EXPECT_THAT(shown, ElementsAre("Go on?"));
    }
    EXPECT_THAT(shown, ElementsAre("Go on?", "The scanner failed."));
}
