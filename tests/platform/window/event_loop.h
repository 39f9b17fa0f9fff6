// Runs the message loop for a test.
#pragma once

#include <gtest/gtest.h>

#include <QDeadlineTimer>
#include <QTimer>
#include <functional>

#include "platform/window/messages/message_queue.h"

// Lets everything happen that is due.
inline void RunPending() {
    while (MessageQueue::Get().ProcessEvents(false)) {
    }
}

// Gives up after some seconds.
inline void RunUntil(const std::function<bool()>& done) {
    const QDeadlineTimer patience(20'000);
    QTimer alarm;
    alarm.start(1);
    while (!done() && !patience.hasExpired())
        MessageQueue::Get().ProcessEvents(true);
    EXPECT_TRUE(done());
}
