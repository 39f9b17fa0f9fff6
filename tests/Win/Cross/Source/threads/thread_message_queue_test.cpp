/*
 * Tests the queue that carries messages between threads, and the mutex at the end. Messages are
 * either fetched with GetMessage, which can block, or handed to a callback given to
 * CreateNotifyQueue. Until that call has been made the queue doesn't wait at all. The tests check
 * order, the ways a blocked reader is released (a new message, deletion of the queue, a stop
 * request) and that nothing is lost between several producers and consumers.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <fstream>
#include <memory>
#include <thread>
#include <vector>

#include "Win/Cross/Source/imaging/image_converter_offscreen_pc.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/threads/mutex_pc.h"
#include "Win/Cross/Source/threads/thread_message_queue_pc.h"
#include "platform/base/thread.h"
#include "tests/support/engine/application_stand_in.h"

namespace {

class ThreadMessageQueueTest : public testing::Test {
protected:
    ThreadMessageQueueTest() {
        // The quitting flag and the log lines are shared by the tests of the process, so they are
        // cleared before and after each one.
        ResetApplicationStandIn();
        m_queue.CreateNotifyQueue();
    }
    ~ThreadMessageQueueTest() override { ResetApplicationStandIn(); }

    CThreadMessageQueuePC m_queue;
};

TEST_F(ThreadMessageQueueTest, DeliversInOrderThenTellsOnceThatSomethingArrived) {
    CThreadMessage sent(kThreadCommandUpdateRect, CXRect(1, 2, 3, 4));
    m_queue.PutMessage(sent);
    m_queue.PutMessage(CThreadMessage(kThreadCommandProgress, 5000));
    m_queue.PutMessage(CThreadMessage(kThreadCommandMessageInfo, 7, "status"));

    CThreadMessage message;
    ASSERT_TRUE(m_queue.GetMessage(message, true));
    EXPECT_EQ(message.GetCommand(), kThreadCommandUpdateRect);
    EXPECT_TRUE(message.GetRect().IsEqual(sent.GetRect()));
    ASSERT_TRUE(m_queue.GetMessage(message, true));
    EXPECT_EQ(message.GetValue(), 5000);
    ASSERT_TRUE(m_queue.GetMessage(message, true));
    EXPECT_STREQ(message.GetText(), "status");

    // The wake-up of the three is still pending: this doesn't block.
    CThreadMessage none;
    // False with an untouched command means "woken, but nothing there". A caller that waits has to
    // expect this and ask again.
    EXPECT_FALSE(m_queue.GetMessage(none, true));
    EXPECT_EQ(none.GetCommand(), kThreadCommandNone);
}

TEST_F(ThreadMessageQueueTest, AnswersQuitOnceTheApplicationQuits) {
    m_queue.PutMessage(CThreadMessage(kThreadCommandRunTask, 1));
    GetApplicationStandIn().quitting = true;

    CThreadMessage message;
    // The queued task is not delivered: it comes out as Quit. From then on the queue is empty and
    // returns false, but still fills in Quit, and even a waiting call comes back.
    EXPECT_TRUE(m_queue.GetMessage(message, false));
    EXPECT_EQ(message.GetCommand(), kThreadCommandQuit);
    for (const bool wait : {false, true}) {
        CThreadMessage empty;
        EXPECT_FALSE(m_queue.GetMessage(empty, wait));
        EXPECT_EQ(empty.GetCommand(), kThreadCommandQuit);
    }
}

TEST_F(ThreadMessageQueueTest, LogsOnlyTasksAndCancels) {
    m_queue.PutMessage(CThreadMessage(kThreadCommandProgress, 1));
    EXPECT_TRUE(GetApplicationStandIn().logLines.empty());
    m_queue.PutMessage(CThreadMessage(kThreadCommandCancel));
    ASSERT_EQ(GetApplicationStandIn().logLines.size(), 1u);
    // The size is 2 because the progress message, which wasn't logged, is still in the queue.
    EXPECT_NE(GetApplicationStandIn().logLines[0].find("QSz:2 res:TRUE Cmd:kThreadCommandCancel"),
              std::string::npos);
}

void WaitUntilAsleep(pid_t thread) {
    std::string id, name, state;
    while (state != "S") {
        // The third field of a Linux stat file is the thread's state, and S means sleeping. The
        // second is its name in parentheses, which must hold no space for this reading to work.
        std::ifstream("/proc/self/task/" + std::to_string(thread) + "/stat") >> id >> name >> state;
    }
}

TEST_F(ThreadMessageQueueTest, DeletingTheQueueWakesItsReader) {
    // Repeated because the outcome depends on how the two threads happen to interleave.
    for (int round = 0; round < 50; ++round) {
        auto queue = std::make_unique<CThreadMessageQueuePC>();
        queue->CreateNotifyQueue();
        std::atomic<pid_t> reading = 0;
        // The plain pointer is taken before the thread starts. The reader must not touch the
        // unique_ptr, which this thread resets in the meantime.
        std::thread reader([&, borrowed = queue.get()] {
            CThreadMessage message;
            reading = gettid();
            reading.notify_one();
            EXPECT_FALSE(borrowed->GetMessage(message, true));
        });
        reading.wait(0);
        // The ID is set just before GetMessage is entered. Only when the reader sleeps does the
        // reset below meet a blocked reader and not one that is yet to arrive.
        WaitUntilAsleep(reading);
        // The destructor has to wake the reader and let it leave GetMessage, which then returns
        // false.
        queue.reset();
        reader.join();
    }
}

// What the callback and the test share. The callback fills the vector and then stores the count,
// so the test may read the vector once the count has reached the expected number.
struct Received {
    CThreadMessageQueuePC* queue;
    std::vector<std::intptr_t> values;
    std::atomic<std::size_t> count = 0;
};

TEST_F(ThreadMessageQueueTest, ACallbackGetsEveryMessage) {
    constexpr std::size_t messageCount = 1000;
    auto queue = std::make_unique<CThreadMessageQueuePC>();
    CThreadMessage message(kThreadCommandProgress, -1);
    // Without CreateNotifyQueue even a waiting call returns at once, and the message keeps its -1.
    EXPECT_FALSE(queue->GetMessage(message, true));
    EXPECT_EQ(message.GetValue(), -1);

    Received received{queue.get(), {}};
    queue->CreateNotifyQueue(
        [](const CThreadMessage& message, std::intptr_t userValue) {
            auto& received = *reinterpret_cast<Received*>(userValue);
            received.values.push_back(message.GetValue());
            // The callback may answer through the queue itself.
            if (message.GetValue() == 0)
                received.queue->PutMessage(CThreadMessage(kThreadCommandProgress, 1));
            received.count = received.values.size();
            received.count.notify_one();
        },
        reinterpret_cast<std::intptr_t>(&received));
    // 999 messages are put here, and the callback adds one of its own on seeing the 0, which makes
    // 1000. The value 1 can only come from the callback, so it must appear exactly once.
    for (std::size_t n = 0; n < messageCount - 1; ++n)
        queue->PutMessage(CThreadMessage(kThreadCommandProgress, n == 0 ? 0 : 2));
    // Waits only while the count is still the one just read, so a message that arrives between
    // reading and waiting isn't missed.
    for (std::size_t count = received.count; count < messageCount; count = received.count)
        received.count.wait(count);
    EXPECT_EQ(received.values.front(), 0);
    EXPECT_EQ(std::ranges::count(received.values, 1), 1);

    // The queue is declared before the data its callback writes to, so it would otherwise be
    // destroyed after it. The reset ends the callbacks while that data still exists.
    queue.reset();
    EXPECT_EQ(received.count, messageCount);
}

TEST_F(ThreadMessageQueueTest, AConverterStopsTheCallbackOfItsQueues) {
    std::atomic<int> count = 0;
    auto queue = std::make_unique<CThreadMessageQueuePC>();
    queue->CreateNotifyQueue(
        [](const CThreadMessage&, std::intptr_t userValue) {
            ++*reinterpret_cast<std::atomic<int>*>(userValue);
        },
        reinterpret_cast<std::intptr_t>(&count));
    CImageCorrection correction;
    CImageDescription description;
    CImageDataPC image(std::make_unique<CProgress>());
    image.SetCorrection(&correction);
    image.SetDescription(&description);
    CImageConverterOffscreenPC converter(image);
    converter.SetReplyQueue(queue.get());
    // Replies posted after this must not reach the callback of the reply queue.
    converter.SetQueuesStop(true);
    converter.PostReply(CThreadMessage(kThreadCommandCancel));
    // Deleted before the check, so that a callback still under way would have been counted.
    queue.reset();
    EXPECT_EQ(count, 0);
}

TEST_F(ThreadMessageQueueTest, AStopRequestEndsTheWaitWithQuit) {
    std::atomic<bool> reading = false;
    std::atomic<int> command = kThreadCommandNone;
    CThread reader = CThread::Begin("reader", [&] {
        // Set before the wait begins, so the stop request may come shortly before it or in the
        // middle of it. Both have to end in Quit.
        reading = true;
        CThreadMessage message;
        m_queue.GetMessage(message, true);
        command = message.GetCommand();
        return 0u;
    });
    while (!reading)
        std::this_thread::yield();
    reader.RequestStop();
    // The limit turns a reader that never wakes into a failed test. The command is read only after
    // the thread has ended.
    ASSERT_TRUE(reader.Wait(10000));
    EXPECT_EQ(command, kThreadCommandQuit);
}

// Nothing is lost, nothing comes twice, and each producer's messages stay in order.
TEST_F(ThreadMessageQueueTest, ManyProducersAndConsumersLoseNothing) {
    constexpr int producerCount = 4;
    constexpr int consumerCount = 3;
    constexpr int messageCount = 20000;
    std::atomic<int> received = 0;
    std::atomic<int> disordered = 0;

    std::vector<std::thread> consumers;
    for (int n = 0; n < consumerCount; ++n) {
        consumers.emplace_back([&] {
            // The last serial seen from each producer, kept per consumer. Compared across
            // consumers it would prove nothing, since two of them can take messages in order and
            // record them the other way round. Serials start at 1, so the initial 0 is below them
            // all.
            std::array<std::int32_t, producerCount> last{};
            while (true) {
                CThreadMessage message;
                if (!m_queue.GetMessage(message, true)) continue;
                if (message.GetCommand() == kThreadCommandQuit) {
                    // There is one Quit for three consumers, so each puts it back for the next
                    // before it leaves.
                    m_queue.PutMessage(message);
                    return;
                }
                const CXRect& rect = message.GetRect();
                // The rectangle carries the producer's number in m_left and the serial in m_top.
                // An equal serial counts as disorder too, which catches a message that comes
                // twice.
                if (rect.m_top <= last[rect.m_left]) ++disordered;
                last[rect.m_left] = rect.m_top;
                ++received;
            }
        });
    }
    std::vector<std::thread> producers;
    for (int n = 0; n < producerCount; ++n) {
        producers.emplace_back([&, n] {
            for (std::int32_t serial = 1; serial <= messageCount; ++serial) {
                m_queue.PutMessage(CThreadMessage(kThreadCommandUpdateRect, CXRect(n, serial, 0, 0)));
            }
        });
    }
    for (std::thread& producer : producers)
        producer.join();
    // Sent only after all producers have finished, so it stands behind every other message in the
    // queue.
    m_queue.PutMessage(CThreadMessage(kThreadCommandQuit));
    for (std::thread& consumer : consumers)
        consumer.join();
    EXPECT_EQ(received, producerCount * messageCount);
    EXPECT_EQ(disordered, 0);
}

TEST(MutexPCTest, IsReentrantAndExcludesOtherThreads) {
    CMutexPC mutex;
    // Tries the mutex from a new thread, because the owning thread would get it again anyway. The
    // attempt doesn't wait, and the join comes before the result is read.
    const auto isFreeForOthers = [&] {
        bool locked = false;
        std::thread([&] {
            locked = mutex.Lock(false);
            if (locked) mutex.Unlock();
        }).join();
        return locked;
    };
    try {
        const CMutexProtector outer(mutex);
        const CMutexProtector inner(mutex);
        EXPECT_FALSE(isFreeForOthers());
        // Leaves the block by an exception, so both protectors must unlock while the stack
        // unwinds. If one lock were left over, the last check would find the mutex taken.
        throw 1;
    } catch (int) {
    }
    EXPECT_TRUE(isFreeForOthers());
}

}  // namespace
