/*
 * Changes files in temporary folders and compares what a directory watcher tells its handler with
 * an expected list. The watcher's calls arrive as work for the main thread; WorkQueue collects
 * that work and RunUntil does it on the test's own thread. RecordingHandler turns each call into a
 * short text such as "+name" or "old>new". The queue is static, so only one WorkQueue may exist at
 * a time.
 */
#include "platform/base/directory_change_watcher.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <condition_variable>
#include <functional>

#include "platform/base/main_thread.h"
#include "tests/platform/base/temporary_folder.h"

namespace {

// Stands for the main thread: does the posted work when the test says so.
class WorkQueue {
public:
    // The poster may be called from another thread, so it adds the work under the lock and wakes
    // RunUntil. It captures nothing because the queue is static.
    WorkQueue() {
        SetMainThreadPoster([](std::function<void()> work) {
            const std::lock_guard lock(s_guard);
            s_work.push_back(std::move(work));
            s_arrived.notify_all();
        });
    }
    // The poster goes first so that no more work is sent here. What is left is dropped undone,
    // since it would otherwise stay in the static queue for the next test and could refer to
    // objects that are gone.
    ~WorkQueue() {
        SetMainThreadPoster(nullptr);
        s_work.clear();
    }

    // Until the condition holds, or for three seconds.
    void RunUntil(const std::function<bool()>& condition) {
        // A single end time for the whole call; work that keeps coming does not extend it.
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(3);
        std::unique_lock lock(s_guard);
        // The condition is asked before each piece of work, with the lock held. The loop also ends
        // when the time is up and the queue is still empty.
        while (!condition() && s_arrived.wait_until(lock, end, [] { return !s_work.empty(); })) {
            const std::function<void()> work = std::move(s_work.front());
            s_work.erase(s_work.begin());
            // The work may post more work, which takes the same lock and would wait forever if it
            // were still held here.
            lock.unlock();
            work();
            lock.lock();
        }
    }

private:
    static inline std::mutex s_guard;
    static inline std::condition_variable s_arrived;
    static inline std::vector<std::function<void()>> s_work;
};

class RecordingHandler : public CDirectoryChangeHandler {
public:
    // The folder is passed with its final backslash, so cutting off this many characters leaves
    // the bare name.
    explicit RecordingHandler(const CString& folder) : m_folderLength(folder.GetLength()) {}

    void On_FileAdded(const CString& name) override { Record("+", name); }
    void On_FileRemoved(const CString& name) override { Record("-", name); }
    void On_FileModified(const CString& name) override { Record("*", name); }
    // Record cuts the folder from the front of the joined text, which covers the old name only;
    // the new name has to be cut here.
    void On_FileNameChanged(const CString& oldName, const CString& newName) override {
        Record("", oldName + ">" + newName.Mid(m_folderLength));
    }
    void On_ReadDirectoryChangesError(std::uint32_t error, const CString&) override {
        events.push_back("error " + std::to_string(error));
    }
    void On_WatchStopped(const CString&) override { events.push_back("stopped"); }

    std::vector<std::string> events;

private:
    void Record(const char* kind, const CString& name) {
        events.push_back((kind + name.Mid(m_folderLength)).String());
    }
    int m_folderLength;
};

}  // namespace

TEST(DirectoryChangeWatcher, TellsWhatHappensToNames) {
    const TemporaryFolder folder;
    const TemporaryFolder elsewhere;
    folder.Write("old.qvx", "x");
    elsewhere.Write("in.qvx", "x");
    // Made before the handler and the watcher, and so destroyed after both. The watcher ends
    // first, while its handler still exists.
    WorkQueue mainThread;
    RecordingHandler handler(folder.Program(""));
    CDirectoryChangeWatcher watcher;
    ASSERT_EQ(
        watcher.WatchDirectory(folder.Program(""), CDirectoryChangeWatcher::FileNames, &handler, "*.qvx"),
        0u);

    const auto move = [](const std::string& from, const std::string& to) {
        std::filesystem::rename(from, to);
    };
    folder.Write("new.qvx", "x");
    // Does not match the pattern, so its creation is not told. Its later renaming to image.qvx is,
    // because the new name matches.
    folder.Write("other.txt", "x");
    move(folder.Host("new.qvx"), folder.Host("NEW.qvx"));
    move(folder.Host("other.txt"), folder.Host("image.qvx"));
    // A move from or to a folder that is not watched has only one half here: arriving counts as
    // added, leaving as removed.
    move(elsewhere.Host("in.qvx"), folder.Host("in.qvx"));
    move(folder.Host("old.qvx"), elsewhere.Host("out.qvx"));
    folder.Write("old.qvx", "x");
    std::filesystem::remove(folder.Host("old.qvx"));
    // The name matches, but only file names are watched, so no event may come from this folder.
    std::filesystem::create_directory(folder.Host("folder.qvx"));
    move(folder.Host("in.qvx"), elsewhere.Host("last.qvx"));

    // The move just before is the eighth event. A wrong event from an earlier step would push it
    // out of the list.
    mainThread.RunUntil([&] { return handler.events.size() >= 8; });
    EXPECT_THAT(handler.events,
                testing::ElementsAre("+new.qvx", "new.qvx>NEW.qvx", "other.txt>image.qvx", "+in.qvx",
                                     "-old.qvx", "+old.qvx", "-old.qvx", "-in.qvx"));
}

TEST(DirectoryChangeWatcher, IsSilentAfterItsEnd) {
    const TemporaryFolder folder;
    WorkQueue mainThread;
    RecordingHandler handler(folder.Program(""));
    CDirectoryChangeWatcher watcher;
    watcher.WatchDirectory(folder.Program(""), CDirectoryChangeWatcher::FileNames, &handler);
    folder.Write("a", "x");
    // Leaves time for the change to be noticed and posted before the watch ends. Such waiting work
    // must no longer reach the handler.
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_TRUE(watcher.UnwatchDirectory(folder.Program("")));
    EXPECT_FALSE(watcher.UnwatchDirectory(folder.Program("")));
    folder.Write("b", "x");
    int calls = 0;
    // True when asked the second time, so at most one piece of work is done; if none comes, the
    // three seconds run out.
    mainThread.RunUntil([&] { return ++calls > 1; });
    EXPECT_THAT(handler.events, testing::ElementsAre("stopped"));
}

TEST(DirectoryChangeWatcher, FolderThatIsMissingOrVanishes) {
    const TemporaryFolder folder;
    std::filesystem::create_directory(folder.Host("sub"));
    WorkQueue mainThread;
    RecordingHandler handler(folder.Program(""));
    CDirectoryChangeWatcher watcher;
    EXPECT_EQ(watcher.WatchDirectory(folder.Program("none"), CDirectoryChangeWatcher::FileNames, &handler),
              2u);
    // The folder exists when the watch begins and is then removed. That gives error 3, path not
    // found, and ends the watch, so there is nothing left to unwatch.
    watcher.WatchDirectory(folder.Program("sub"), CDirectoryChangeWatcher::FileNames, &handler);
    std::filesystem::remove(folder.Host("sub"));
    mainThread.RunUntil([&] { return !handler.events.empty(); });
    EXPECT_THAT(handler.events, testing::ElementsAre("error 3"));
    EXPECT_FALSE(watcher.UnwatchDirectory(folder.Program("sub")));
}
