/*
 * Runs buffer handlers against a small converter whose UpdateRect answers through Reply, at once
 * or, while held, with only a part of the region. The tests queue rectangles, let the handler's
 * worker render them, and fetch what is finished by polling on their own thread. Regions added
 * before StartWorker stay in the queue, so their bounds can be checked without racing the worker.
 * The last test links two handlers instead and starts no worker at all.
 */
#include <gmock/gmock.h>

#include <atomic>
#include <thread>

#include "Win/Cross/Source/imaging/buffer_handler_pc.h"
#include "engine/pipeline/view/image_converter.h"

namespace {

const CXRect kWhole(0, 0, 100, 80);

MATCHER_P(IsRect, expected, "") {
    return arg.IsEqual(expected);
}

// Renders at once, or, while it is held, the upper ten rows and then nothing more.
struct Converter : CImageConverter {
    explicit Converter(double zoom = 1) {
        m_zoom = zoom;
        m_imageRect = kWhole.Scaled(zoom);
    }
    // While held, each turn offers the top ten rows to PollCommand, and a true answer abandons the
    // region without a Reply. So {10, 20, 50, 60} leaves only {10, 20, 50, 30} done. Once held is
    // cleared, the loop ends and the whole rectangle is answered.
    void UpdateRect(const CXRect& rect) override {
        for (; held; std::this_thread::yield()) {
            if (PollCommand({rect.m_left, rect.m_top, rect.m_right, rect.m_top + 10})) return;
        }
        Reply(kThreadCommandUpdateRect, rect);
    }
    // Atomic because the test's thread changes it while the worker may be looping on it.
    std::atomic<bool> held = false;
};

// There is no time limit: a result that never comes hangs the test instead of failing it.
CXRect WaitForResult(CBufferHandler& handler) {
    for (;; std::this_thread::yield()) {
        if (const CXRect finished = handler.PollResults(); !finished.IsEmpty()) return finished;
    }
}

TEST(BufferHandlerTest, RendersInOrderJoinsOverlapsAndEndsWithTheWholeImage) {
    Converter converter;
    CBufferHandlerPC handler(converter);
    // Five regions give three results: {2, 2, 5, 5} lies inside the first, and {25, 25, 40, 35}
    // overlaps {20, 20, 30, 30}, which joins them to {20, 20, 40, 35}.
    for (const CXRect& rect :
         {CXRect(0, 0, 10, 10), {2, 2, 5, 5}, {20, 20, 30, 30}, {60, 0, 70, 5}, {25, 25, 40, 35}}) {
        EXPECT_FALSE(handler.AddRegion(rect, true));
    }
    EXPECT_THAT(handler.GetPendingBounds(), IsRect(CXRect(0, 0, 70, 35)));
    handler.StartWorker();
    for (const CXRect& expected : {CXRect(0, 0, 10, 10), {20, 20, 40, 35}, {60, 0, 70, 5}}) {
        EXPECT_THAT(WaitForResult(handler), IsRect(expected));
    }
    // The argument decides whether the whole image, still to be rendered after the single regions,
    // counts as pending.
    EXPECT_FALSE(handler.HasPendingRegions(false));
    EXPECT_TRUE(handler.HasPendingRegions(true));
    EXPECT_THAT(WaitForResult(handler), IsRect(kWhole));
    // With the whole image finished, a part of it is answered with true, where the same call gave
    // false before.
    EXPECT_TRUE(handler.AddRegion({5, 5, 90, 70}, true));
    EXPECT_FALSE(handler.NeedsWholeImage());
}

TEST(BufferHandlerTest, DrainingReturnsWithOrWithoutAWorker) {
    Converter converter;
    CBufferHandlerPC handler(converter);
    handler.Reset(true);
    handler.DrainQueue(true);
    EXPECT_FALSE(handler.HasPendingRegions(true));

    converter.held = true;
    handler.StartWorker();
    handler.QueueRegion({10, 20, 50, 60});
    // The held converter never finishes this region, so the drain has to break it off; the ten
    // rows already done remain as the region's bounds.
    handler.DrainQueue(true);
    EXPECT_THAT(handler.GetRegionBounds(), IsRect(CXRect(10, 20, 50, 30)));

    handler.Reset(true);
    EXPECT_TRUE(handler.GetRegionBounds().IsEmpty());
    handler.StopWorker();
    handler.DrainQueue(false);
    EXPECT_FALSE(handler.IsWorkerRunning());
}

TEST(BufferHandlerTest, GoesOnAfterAPauseForgetsAllAtAResetAndLetsTheWholeImageInterrupt) {
    Converter converter;
    CBufferHandlerPC handler(converter);
    handler.StartWorker();
    const CXRect first(10, 20, 50, 60);
    const CXRect second(60, 0, 70, 5);
    // The converter is held before anything is queued, so the first region cannot be finished
    // before the action has run.
    const auto interrupt = [&](const auto& action) {
        converter.held = true;
        handler.QueueRegion(first);
        handler.QueueRegion(second);
        action();
        converter.held = false;
    };
    interrupt([&] { handler.DrainQueue(false); });
    EXPECT_THAT(WaitForResult(handler), IsRect(second));

    interrupt([&] { handler.Reset(false); });
    EXPECT_FALSE(handler.HasPendingRegions(true));

    // The first region is given up for the whole image, but its finished rows still show in the
    // bounds.
    interrupt([&] { handler.QueueRegion(kWhole); });
    EXPECT_THAT(handler.GetRegionBounds(), IsRect(CXRect(10, 20, 50, 30)));
    EXPECT_THAT(WaitForResult(handler), IsRect(kWhole));
}

TEST(BufferHandlerTest, SharesItsWorkWithTheHandlerOfACoarserPicture) {
    Converter coarse;
    Converter fine(2);
    CBufferHandlerPC parent(coarse);
    CBufferHandlerPC handler(fine, &parent);
    handler.QueueRegion({20, 40, 60, 80});
    EXPECT_THAT(parent.GetPendingBounds(), IsRect(CXRect(10, 20, 30, 40)));
    // The reset empties only this handler. Polling takes the region back from the parent, doubled
    // again from {10, 20, 30, 40} because the zoom here is 2.
    handler.Reset(false);
    handler.PollResults();
    EXPECT_THAT(handler.GetPendingBounds(), IsRect(CXRect(20, 40, 60, 80)));
}

}  // namespace
