/*
 * Runs small jobs through a CTaskManagerPC and checks which hooks come in which order, how each
 * task ends, and what a cancel or delete does at awkward moments. A job is a task context that
 * carries a function; the server takes it out again in RunTask and notes progress, finish and
 * release in one list shared by both servers. The tests add jobs, poll or wait to get them going,
 * and then compare the list and the task states.
 */
#include <latch>

#include "Win/Cross/Source/threads/task_manager_pc.h"
#include "engine/rawfiles/tasks/task_server.h"
#include "tests/Win/Source/framework/capture/flow_fixture.h"

namespace {

using testing::ElementsAre;

struct Job : CTaskContext {
    using Work = std::function<TaskResult(CTaskServer&)>;
    Job(TaskKind kind, Work work) : CTaskContext(kind), work(std::move(work)) {}
    Work work;
};

// Runs what the job holds, and notes the hooks.
struct Server : CTaskServer {
    Server(TaskKind kind, std::vector<std::string>& hooks) : CTaskServer("Test", kind), hooks(hooks) {}
    // The cast is unchecked, so a task handled by these servers must have a Job as its context.
    // Add sees to that.
    TaskResult RunTask(CTask& client) override { return static_cast<Job&>(client.GetContext()).work(*this); }
    void OnProgress(CTask& client) override { hooks.push_back("progress " + client.GetName()); }
    void FinishTask(CTask& client) override {
        hooks.push_back("finish " + client.GetName());
        // Deletes tasks while "tidy" itself is still being finished, so the manager is entered
        // again from its own hook.
        if (client.GetName() == "tidy") GetManager().DeleteTasks();
    }
    void ReleaseTask(CTask& client) override { hooks.push_back("release " + client.GetName()); }
    std::vector<std::string>& hooks;
};

TaskResult Succeed(CTaskServer&) {
    return TaskResult::kOK;
}

// Returns only after a cancel; waiting for such a job without cancelling it would never end.
TaskResult RunUntilCancelled(CTaskServer& server) {
    while (!server.IsCancelled())
        std::this_thread::yield();
    return TaskResult::kCancelled;
}

class TaskManagerTest : public ProgramFixture {
protected:
    TaskManagerTest() {
        manager->RegisterServer(std::make_unique<Server>(TaskKind::kSave, hooks));
        manager->RegisterServer(std::make_unique<Server>(TaskKind::kReadImageFiles, hooks));
    }
    std::uint32_t Add(const char* name, Job::Work work, TaskKind kind = TaskKind::kSave) {
        return manager->CreateTask(std::make_unique<Job>(kind, std::move(work)), name);
    }
    TaskState GetState(std::uint32_t id) { return manager->FindTask(id)->GetState(); }

    // Must stay declared before the manager: members are destroyed in reverse order, and the
    // servers still write release hooks here while the manager goes down.
    std::vector<std::string> hooks;
    std::optional<CTaskManagerPC> manager{std::in_place};
};

TEST_F(TaskManagerTest, RunsJobsInOrderAndGoesOnAfterFailures) {
    const auto first = Add("a", [](CTaskServer& server) {
        // Three reports give two progress hooks, because the repeated 0.25 changes nothing. The
        // last value, 0.99995, is expected back as 0.9999, so a running job does not show as
        // complete.
        for (float fraction : {0.25f, 0.25f, 0.99995f})
            server.SendProgress(fraction);
        // The temporary string dies at the end of this statement, so the text read after the job
        // has ended must be a copy.
        server.SendStatus(std::string("a text that is gone at once").c_str());
        return TaskResult::kOK;
    });
    const auto failing = Add("b", [](CTaskServer&) { return TaskResult::kDiskFull; });
    const auto throwing = Add("c", [](CTaskServer&) -> TaskResult { throw std::runtime_error("broken"); });
    const auto last = Add("d", Succeed);
    // No server is registered for this kind, so no task is made and the id is 0.
    EXPECT_EQ(Add("no server", Succeed, TaskKind::kPreprocess), 0u);

    // Waiting for the last job covers the earlier ones too, as one server takes them in turn. A
    // failure code and an exception both still lead to a finish hook.
    EXPECT_TRUE(manager->WaitForTask(last, true));
    EXPECT_THAT(hooks,
                ElementsAre("progress a", "progress a", "finish a", "finish b", "finish c", "finish d"));
    EXPECT_FLOAT_EQ(manager->FindTask(first)->GetProgress(), 0.9999f);
    EXPECT_EQ(manager->FindTask(first)->GetStatusText(), "a text that is gone at once");
    EXPECT_EQ(manager->FindTask(failing)->GetResultCode(), TaskResult::kDiskFull);
    EXPECT_EQ(manager->FindTask(throwing)->GetStatusText(), "broken");
    EXPECT_THAT((std::vector{GetState(first), GetState(failing), GetState(throwing), GetState(last)}),
                ElementsAre(kTaskSucceeded, kTaskFailed, kTaskFailed, kTaskSucceeded));
}

TEST_F(TaskManagerTest, ACancelAtAnyMomentNeverHitsTheNextJob) {
    for (int round = 0; round < 120; ++round) {
        // The remainders vary the timing from round to round. Round 8, for example, gives the
        // victim 8 % 5 * 20 = 60 steps, polls, yields twice and passes true to CancelTask.
        const auto victim = Add("victim", [round](CTaskServer& server) {
            for (int step = 0; step < round % 5 * 20; ++step) {
                if (server.IsCancelled()) return TaskResult::kCancelled;
            }
            return TaskResult::kOK;
        });
        const auto next = Add("next", [](CTaskServer& server) {
            return server.IsCancelled() ? TaskResult::kCancelled : TaskResult::kOK;
        });
        if (round % 7 != 0) manager->PollTasks();
        for (int turn = 0; turn < round % 3; ++turn)
            std::this_thread::yield();
        manager->CancelTask(victim, round % 2 == 0);
        manager->WaitForTask(next, true);
        // Whether the victim succeeded or was cancelled depends on timing, so only its end is
        // checked. The next job must succeed: a cancel flag left over from the victim would make
        // it return kCancelled.
        ASSERT_TRUE(manager->FindTask(victim)->HasEnded()) << round;
        ASSERT_EQ(GetState(next), kTaskSucceeded) << round;
    }
}

TEST_F(TaskManagerTest, CancelsTheRunningTaskAndDropsTheWaitingOne) {
    const auto running = Add("running", RunUntilCancelled);
    Add("waiting", Succeed);
    // Starts the first job; the second has to wait behind it. That is why one gets a finish hook
    // and the other, which never ran, only a release hook.
    manager->PollTasks();
    EXPECT_EQ(manager->DeleteTask(running), CTaskManager::DeleteResult::kActive);
    manager->CancelAllTasks();
    EXPECT_THAT(hooks, ElementsAre("finish running", "release waiting"));
    EXPECT_EQ(manager->FindTask(running)->GetStatusText(), "Cancelled");
}

TEST_F(TaskManagerTest, NoJobOutlivesAWaitThatTheEndOfTheProgramCutsShort) {
    for (const bool quitting : {false, true}) {
        std::latch started(1);
        bool ended = false;
        const auto id = Add("running", [&](CTaskServer& server) {
            started.count_down();
            const TaskResult result = RunUntilCancelled(server);
            ended = true;
            return result;
        });
        manager->PollTasks();
        // Makes sure the job is really running before the cancel. The job writes to locals of this
        // loop pass, so it must have ended when CancelTask returns, in both passes.
        started.wait();
        SetAppQuitting(quitting);
        manager->CancelTask(id, true);
        EXPECT_TRUE(ended);
    }
}

TEST_F(TaskManagerTest, DeletingTheManagerEndsItsJobs) {
    Add("running", RunUntilCancelled);
    Add("reading", RunUntilCancelled, TaskKind::kReadImageFiles);
    Add("waiting", Succeed);
    manager->PollTasks();
    manager.reset();
    // The two jobs that were running, one on each server, leave no hook at all; only the job still
    // in the queue is released.
    EXPECT_THAT(hooks, ElementsAre("release waiting"));
}

TEST_F(TaskManagerTest, DeletesOnlyReadingTasksAlsoFromTheirOwnHook) {
    const auto save = Add("save", RunUntilCancelled);
    const auto tidy = Add("tidy", Succeed, TaskKind::kReadImageFiles);
    Add("waiting", Succeed, TaskKind::kReadImageFiles);
    manager->WaitForTask(tidy, true);
    // The hook of "tidy" has removed both reading tasks, itself included, and left the save task
    // alone.
    EXPECT_THAT(manager->GetListedTasks(), ElementsAre(manager->FindTask(save)));

    Add("reading", RunUntilCancelled, TaskKind::kReadImageFiles);
    manager->PollTasks();
    EXPECT_EQ(manager->DeleteTasks(), 0) << "it is only asked to stop";
    // With true the running job is ended and counted, where the call before returned 0. The save
    // task is neither counted nor stopped.
    EXPECT_EQ(manager->DeleteTasks(true), 1);
    EXPECT_EQ(GetState(save), kTaskActive);
}

}  // namespace
