#include "Win/Source/preview/devices/device_watch.h"

#include <gtest/gtest.h>

#include "engine/camera/camera_codes.h"

namespace {

// As the form does at idle time: the answer is followed first, and then remembered.
BackStart Poll(CDeviceWatch& watch, BackStatus answer, bool isControllerReady) {
    const BackStart start = watch.FollowStart(answer, isControllerReady);
    watch.SetStatus(answer);
    return start;
}

TEST(DeviceWatch, TellsEachStepOfABackThatStartsOnce) {
    using enum BackStatus;
    using enum BackStart;
    const struct {
        BackStatus answer;
        bool isControllerReady;
        BackStart start;
    } polls[] = {
        {kNoBack, false, kNothingNew},
        {kNotReady, false, kControllerAnswers},
        {kNotReady, false, kNothingNew},
        // Ready by itself, but the capture controller has yet to set it up.
        {kReady, false, kNothingNew},
        {kReadyWithFeature, true, kStarted},
        {kReady, true, kNothingNew},
        {kNotReady, true, kNothingNew},
        {kNeedsInitialization, true, kNothingNew},
        {kReady, true, kStarted},
    };
    CDeviceWatch watch;
    for (const auto& poll : polls) {
        SCOPED_TRACE(&poll - polls);
        EXPECT_EQ(Poll(watch, poll.answer, poll.isControllerReady), poll.start);
    }
    EXPECT_FALSE(watch.IsBackAwaited());
    watch.AwaitBack();
    // Its first picture is taken with its own settings.
    EXPECT_EQ(Poll(watch, kImageWaiting, true), kStarted);
}

}  // namespace
