/*
 * Drives CCaptureQueue with captures that do no work: two flags decide whether a start succeeds
 * and when processing counts as finished. The main path adds two captures, starts and stops both,
 * then starts one again and takes it out once it has finished. The other tests cover a shot, which
 * the queue holds apart from its started captures, and the lookup of captures by file.
 */
#include "engine/capture/flow/capture_queue.h"

#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "tests/support/engine/simulated_back_camera.h"

namespace {

struct PlainCapture : CActiveCapture {
    using CActiveCapture::CActiveCapture;
    bool Start() override {
        if (canStart) m_nState = State::kStarted;
        return canStart;
    }
    void Stop() override {}
    bool IsFinished() override { return isFinished; }

    bool canStart = true;
    bool isFinished = false;
};

class CaptureQueueTest : public SimulatedBackTest {
protected:
    std::shared_ptr<PlainCapture> Make(const char* name) {
        return std::make_shared<PlainCapture>(queue.MakeId(), camera, File(name), CaptureKind::kNormal, true);
    }
    std::shared_ptr<PlainCapture> Add(const char* name) {
        const auto capture = Make(name);
        queue.Add(capture);
        return capture;
    }

    CCaptureQueue queue;
};

TEST_F(CaptureQueueTest, ACaptureWaitsUntilItsProcessingHasEnded) {
    const auto first = Add("first"), second = Add("second");
    for (const auto& capture : {second, first}) {
        ASSERT_TRUE(queue.Start(planes, capture));
        // The running capture is not offered. While second runs nothing has stopped yet; while
        // first runs, second is waiting.
        EXPECT_EQ(queue.GetNextStopped(), capture == first ? second : nullptr);
        EXPECT_EQ(queue.Stop(), capture);
    }
    // First was stopped last but comes out ahead, so the order is that of adding.
    EXPECT_EQ(queue.GetNextStopped(), first);

    ASSERT_TRUE(queue.Start(planes, first));
    EXPECT_EQ(queue.TakeFinished(), nullptr);
    first->isFinished = true;
    EXPECT_EQ(queue.TakeFinished(), first);
    EXPECT_EQ(queue.GetActive(), nullptr);
    EXPECT_EQ(queue.Find(File("first")), nullptr);

    // A failed start also takes the capture out of the waiting ones, so it is not offered again
    // and again.
    second->canStart = false;
    EXPECT_FALSE(queue.Start(planes, second));
    EXPECT_EQ(queue.GetNextStopped(), nullptr);
}

TEST_F(CaptureQueueTest, AShotIsNotStopped) {
    const auto shot = Make("shot");
    queue.BeginShot(shot);
    EXPECT_EQ(queue.Stop(), nullptr);
    EXPECT_EQ(queue.EndShot(), shot);
}

TEST_F(CaptureQueueTest, TemporaryCapturesShareOneFile) {
    CFileSpec elsewhere = File("*temp*");
    elsewhere.SetPath("/another/folder");
    Add("*temp*");
    Add("kept");
    EXPECT_EQ(queue.Find(elsewhere), nullptr);
    // Find respects the folder, but removing a temporary capture goes by its name alone.
    queue.Remove(elsewhere);
    EXPECT_EQ(queue.Find(File("*temp*")), nullptr);
    EXPECT_NE(queue.Find(File("kept")), nullptr);
}

}  // namespace
