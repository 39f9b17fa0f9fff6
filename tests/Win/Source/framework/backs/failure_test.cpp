// Whatever goes wrong, a capture ends in bounded time, is good only when its picture is, and the next one
// works.
#include <fstream>
#include <set>

#include "Win/Cross/Source/windows/progress_pc.h"
#include "engine/camera/diagnostics/camera_diagnostics.h"
#include "engine/devices/transport/hw_interface.h"
#include "engine/rawprocessing/raw_processor.h"
#include "simulators/cable.h"
#include "tests/Win/Source/framework/backs/back_fixture.h"
#include "tests/support/full_disk.h"

namespace {

using testing::AnyOf;

class BackFailure : public BackFixture {
protected:
    // Five minutes in milliseconds, measured on the test's clock.
    static constexpr std::uint64_t kLongestCapture = 5 * 60 * 1000;

    // A failed ASSERT leaves just this function, so callers wrap the call in
    // ASSERT_NO_FATAL_FAILURE. The capture made here counts as the back's first exposure, which is
    // why tests later expect a count of 2 after one press of the shutter.
    void ConnectAndTakeReference(Family family) {
        Attach(family);
        ASSERT_TRUE(Connect());
        ASSERT_EQ(Capture(), CaptureResult::kOK);
        reference = SampleMosaic();
        // Takes the file away, so that the next capture gets the name Image 1.qvx again.
        Forget();
    }
    // Both phases; the second one reads the calibration.
    void StartUp(CProgress& progress) {
        // Does what Connect does, but in separate steps, so that a test can hand its own progress
        // to the second phase, where it may cancel.
        manager->Rescan(false);
        ASSERT_TRUE(manager->SelectFirstCamera());
        camera->InitializeBack(CPlanesLease(*camera), nullptr);
        ASSERT_EQ(camera->PollBackStatus(), BackStatus::kNeedsInitialization);
        camera->InitializeBack(CPlanesLease(*camera), &progress);
        (void)camera->SetCameraBody(preferences.GetCameraType(), false);
        ApplyExposure();
        ASSERT_TRUE(Settle());
    }

    std::vector<int> SampleMosaic() const {
        // The span looks into the processor's own memory, which the next capture fills anew, so
        // the samples are copied. One value in 997 is enough: ten million of them give about ten
        // thousand samples. They are kept as int so that differences can be negative.
        const std::span<const std::uint16_t> plane = camera->GetRawProcessor()->GetRawPlane();
        std::vector<int> samples;
        for (std::size_t i = 0; i < plane.size(); i += 997)
            samples.push_back(plane[i]);
        return samples;
    }

    // Only noise may differ.
    bool ShowsTheReference() const {
        // Planes of different size count as different. The tolerance grows with brightness: a
        // reference value of 0 allows a difference below 150, one of 10,000 allows one below 550.
        return std::ranges::equal(SampleMosaic(), reference,
                                  [](int a, int b) { return std::abs(a - b) < 150 + b / 25; });
    }

    // Clears what a capture leaves behind in the browser, on the disk and among the messages.
    // CaptureAndCheck relies on this state when it looks for the file by name and counts messages.
    void Forget() {
        browser.RemoveImage(File("Image 1.qvx"));
        std::filesystem::remove(folder.Host("Image 1.qvx"));
        messages.clear();
    }

    // Returns the result, after checking that file and messages agree with it.
    CaptureResult CaptureAndCheck(CaptureType type = CaptureType::kSingleShot) {
        // Needs an empty list of messages and no Image 1.qvx at the start, and leaves both that
        // way. Captures that succeed with a message, or that are cancelled without one, must
        // therefore use Capture instead.
        const std::uint64_t start = clock.GetMilliseconds();
        const CaptureResult result = Capture(type);
        EXPECT_LT(clock.GetMilliseconds() - start, kLongestCapture);
        EXPECT_EQ(folder.Has("Image 1.qvx"), result == CaptureResult::kOK);
        // A failure has to be told exactly once, and a success not at all.
        EXPECT_EQ(messages.size(), result == CaptureResult::kOK ? 0u : 1u)
            << testing::PrintToString(messages);
        if (result == CaptureResult::kOK) {
            // Compares against the single shot from ConnectAndTakeReference, so this method needs
            // that call before it and an unchanged light.
            EXPECT_TRUE(ShowsTheReference());
        }
        EXPECT_FALSE(camera->IsBusy());
        Forget();
        return result;
    }

    // The last command may be unanswered until its time limit.
    void Recover() {
        // The faults go first; the time that passes afterwards is enough for a command that was
        // left hanging to run out.
        back->ClearFaults();
        clock.Advance(CHWInterface::kDefaultTimeout);
    }

    // The commands of a capture; of a run of like ones, the first and the last.
    std::vector<std::size_t> ChooseCommands() {
        // Traces one healthy capture and returns positions in it, which callers use as the number
        // of commands to let pass before trouble starts. This holds as long as the next capture
        // sends the same commands in the same order.
        back->StartTrace();
        EXPECT_EQ(CaptureAndCheck(), CaptureResult::kOK);
        const std::vector<TracedCommand> trace = back->GetTrace();
        std::vector<std::size_t> chosen;
        for (std::size_t i = 0; i < trace.size(); ++i) {
            // Commands are alike when their whole descriptor blocks agree, so two reads with
            // different parameters are both tried. For a trace of A B B B C the positions 0, 1, 3
            // and 4 are chosen, and the middle B is left out.
            const auto isSame = [&](const TracedCommand& other) { return other.cdb == trace[i].cdb; };
            const bool isFirst = std::none_of(trace.begin(), trace.begin() + i, isSame);
            if (isFirst || std::none_of(trace.begin() + i + 1, trace.end(), isSame)) chosen.push_back(i);
        }
        return chosen;
    }

    // The samples of the undisturbed capture. While it is empty, ShowsTheReference is false for a
    // plane that has samples.
    std::vector<int> reference;
};

// The name ends up in the test's name and must be made of letters and digits. The count says how
// many times the fault strikes.
struct Trouble {
    const char* name;
    Fault::Kind kind;
    std::size_t count;
};
void PrintTo(const Trouble& trouble, std::ostream* out) {
    *out << trouble.name;
}

class BackSweep : public BackFailure, public testing::WithParamInterface<std::tuple<Family, Trouble>> {};

TEST_P(BackSweep, EachCommandOfACaptureMayFail) {
    const auto [family, trouble] = GetParam();
    ASSERT_NO_FATAL_FAILURE(ConnectAndTakeReference(family));
    int failures = 0;
    // The list is made once, before the first fault, by a capture that has to succeed.
    for (const std::size_t command : ChooseCommands()) {
        SCOPED_TRACE("command " + std::to_string(command));
        // The capture may save itself by trying again, so success is allowed too. What
        // CaptureAndCheck insists on is that result, file, messages and samples agree.
        back->Inject({.kind = trouble.kind, .after = command, .count = trouble.count});
        const CaptureResult result = CaptureAndCheck();
        EXPECT_THAT(result, AnyOf(CaptureResult::kOK, CaptureResult::kFailed, CaptureResult::kBackBusy));
        failures += result != CaptureResult::kOK;

        Recover();
        // A picture whose number the host never learnt is fetched by the next capture.
        ASSERT_TRUE(PollUntil(BackStatus::kReady) || camera->GetBackStatus() == BackStatus::kImageWaiting);
        // After a failure the next capture must succeed with no new connection. When the picture
        // is still waiting in the back, this capture is the one that fetches it.
        if (result != CaptureResult::kOK) {
            ASSERT_EQ(CaptureAndCheck(), CaptureResult::kOK);
        }
        if (family == Family::Bank) {
            // A picture still held here would have been left behind in the back by the failed
            // capture or by the one after it.
            EXPECT_EQ(BankBack().CountHeldImages(), 0);
        }
    }
    // Guards the sweep itself: if the faults struck nothing, the captures would succeed and the
    // checks above would prove little.
    EXPECT_GE(failures, 3);
}

// Busy and Silent last until Recover clears them, so trying again does not help. Short and Error
// strike a single time, and a repeated command can get through.
const Trouble kTroubles[] = {{"Cable", Fault::Kind::Unplug, 1},
                             {"Busy", Fault::Kind::Busy, Fault::kForever},
                             {"Short", Fault::Kind::ShortAnswer, 1},
                             {"Error", Fault::Kind::SenseError, 1},
                             {"Silent", Fault::Kind::Hang, Fault::kForever}};
// Three families with five troubles give 15 tests, with names such as OldCable and EditionSilent.
INSTANTIATE_TEST_SUITE_P(Backs, BackSweep,
                         testing::Combine(testing::Values(Family::Old, Family::Bank, Family::Edition),
                                          testing::ValuesIn(kTroubles)),
                         [](const auto& test) {
                             return testing::PrintToString(std::get<0>(test.param)) +
                                    std::get<1>(test.param).name;
                         });

// The classes derived from this one carry their own tests for a choice of families. GoogleTest
// binds a TEST_P to the class it names, so the tests of EachBack are not repeated for them.
class EachBack : public BackFailure, public testing::WithParamInterface<Family> {
protected:
    // A position counted from the start of a capture, meant for the fault's number of commands to
    // let pass. It has to follow when the commands before the samples change.
    static std::size_t GetCommandAmidTheSamples() { return GetParam() == Family::Old ? 100 : 20; }
};

TEST_P(EachBack, IsFoundLaterWhenItWasSilentAsItWasChosen) {
    Attach(GetParam());
    manager->Rescan(false);
    // Injected after the search, so that the back is in the list, and the inquiry made on choosing
    // it is the one left without an answer.
    back->Inject({.kind = Fault::Kind::Hang, .opcode = 0x12});
    ASSERT_TRUE(manager->SelectFirstCamera());
    // Shows that the fault was really met; otherwise the test would pass without testing anything.
    ASSERT_TRUE(back->HasFaultStruck());
    ApplyExposure();
    EXPECT_FALSE(flow->IsCameraReady());
    clock.Advance(5000);
    // The polls alone must bring the back up, as the device is not chosen a second time.
    ASSERT_TRUE(Settle());
    EXPECT_EQ(Capture(), CaptureResult::kOK);
}

// The poll follows a restart and a change at the back's display with some twenty commands.
TEST_P(EachBack, HoldsNobodyUpWhileTheProgramIsIdle) {
    constexpr std::uint64_t longestPoll = 1500, longestOfAll = 3000;
    // The user sees that a black reference is taken, and one command of it may use up its time.
    constexpr std::uint64_t longestCommand = 20'000;
    ASSERT_NO_FATAL_FAILURE(ConnectAndTakeReference(GetParam()));
    // The program must have seen the back go before it returns, or the polls would not meet a
    // restart. For the bank back the ISO changes too, so that the polls also have a new setting to
    // take over.
    const auto restart = [this] {
        back->Unplug();
        ASSERT_TRUE(PollUntil(BackStatus::kNoBack));
        back->Plug();
        if (GetParam() == Family::Bank) BankBack().SetIso(200);
    };
    back->StartTrace();
    restart();
    ASSERT_TRUE(Settle());
    // A healthy restart shows which commands the polls send. The set keeps each opcode once.
    std::set<std::uint8_t> opcodes;
    for (const TracedCommand& command : back->GetTrace())
        opcodes.insert(command.cdb[0]);

    for (const std::uint8_t opcode : opcodes) {
        for (const std::size_t after : {std::size_t{0}, std::size_t{2}, std::size_t{5}}) {
            SCOPED_TRACE(std::to_string(opcode) + " after " + std::to_string(after));
            restart();
            // Comes after the restart, because the wait for the back's absence must not use up the
            // fault.
            back->Inject(
                {.kind = Fault::Kind::Busy, .after = after, .count = Fault::kForever, .opcode = opcode});
            std::uint64_t sum = 0;
            // Polls by hand instead of with PollUntil, as the time of each call is wanted. The 250
            // ms between the polls pass before the measurement begins.
            for (int tick = 0; tick < 12; ++tick) {
                clock.Advance(250);
                const std::uint64_t start = clock.GetMilliseconds();
                const bool takesReference = flow->PollCameraStatus() == BackStatus::kNeedsBlackReference;
                const std::uint64_t duration = clock.GetMilliseconds() - start;
                // A poll may take less than 1.5 seconds, or less than 21.5 when it reports that a
                // black reference is needed.
                EXPECT_LT(duration, takesReference ? longestPoll + longestCommand : longestPoll);
                // Leaves out the long poll of a black reference, which alone would break the limit
                // of 3 seconds. Two short polls of 1400 ms are within the limit, three are not.
                if (duration < longestPoll) sum += duration;
            }
            EXPECT_LT(sum, longestOfAll);
            Recover();
            // The next fault must start from a back that works, so that its times are not those of
            // the trouble before.
            ASSERT_TRUE(Settle());
        }
    }
}

TEST_P(EachBack, AFullDiskLeavesNoFile) {
    ASSERT_NO_FATAL_FAILURE(ConnectAndTakeReference(GetParam()));
    // The limits stop the writing at different lengths of the file. The limit ends with the object
    // at the end of each turn, and CaptureAndCheck sees to it that no partial file is left.
    for (const rlim_t size : {100, 300'000, 9'000'000}) {
        const FullDisk full(size);
        EXPECT_EQ(CaptureAndCheck(), CaptureResult::kNoDiskSpace) << size;
    }
    EXPECT_EQ(CaptureAndCheck(), CaptureResult::kOK);
}

TEST_F(BackFailure, AFullDiskIsNamedAsTheReasonForAMissingCalibration) {
    Attach(Family::Bank);
    {
        // The disk is full from before the connection, so the calibration cannot be stored.
        // Connecting succeeds all the same, and it is the capture that names the reason.
        const FullDisk full(9'000'000);
        ASSERT_TRUE(Connect());
        EXPECT_EQ(Capture(), CaptureResult::kNoDiskSpace);
    }
    // The room has come back with the end of the block. The capture has to make up for the
    // calibration without a new connection.
    EXPECT_EQ(Capture(), CaptureResult::kOK);
}

TEST_P(EachBack, StopEndsTheWaitInTheMiddleOfAPicture) {
    ASSERT_NO_FATAL_FAILURE(ConnectAndTakeReference(GetParam()));
    constexpr std::uint64_t longestStop = 9000;
    // The back stays silent from here on, so without the cancel the capture would have to wait for
    // its time limits.
    back->Inject({.kind = Fault::Kind::Hang, .after = GetCommandAmidTheSamples(), .count = Fault::kForever});
    {
        CProgressPC progress;
        progress.Start(10, "R");
        // Posted before the capture begins, so the click on Cancel already lies in the window's
        // queue when the capture comes to look.
        progress.PostMessage(WM_COMMAND, IDCANCEL);
        const std::uint64_t start = clock.GetMilliseconds();
        EXPECT_EQ(Capture(), CaptureResult::kCancelled);
        EXPECT_LT(clock.GetMilliseconds() - start, longestStop);
    }
    // The user has stopped the capture and needs no message about it. CaptureAndCheck expects one
    // for a result other than kOK and cannot be used here.
    EXPECT_THAT(messages, testing::IsEmpty());
    EXPECT_FALSE(folder.Has("Image 1.qvx"));
    Recover();
    EXPECT_EQ(CaptureAndCheck(), CaptureResult::kOK);
}

TEST_P(EachBack, AWaitingPictureStaysInTheBackUntilThereIsRoom) {
    ASSERT_NO_FATAL_FAILURE(ConnectAndTakeReference(GetParam()));
    // Leaves 5000 KB according to the browser and keeps the former value, which is put back below.
    const std::int64_t room = std::exchange(browser.freeKB, 5000);
    back->PressShutter();
    ASSERT_TRUE(PollUntil(BackStatus::kImageWaiting));
    EXPECT_EQ(CaptureAndCheck(), CaptureResult::kNoDiskSpace);
    // After the refusal the picture must not be announced again while the room is the same, or the
    // program would try without end.
    EXPECT_FALSE(PollUntil(BackStatus::kImageWaiting));

    browser.freeKB = room;
    ASSERT_TRUE(PollUntil(BackStatus::kImageWaiting));
    EXPECT_EQ(CaptureAndCheck(), CaptureResult::kOK);
    // One exposure for the reference and one for the press. A third would mean that the capture
    // took a new picture instead of fetching the waiting one.
    EXPECT_EQ(back->GetExposureCount(), 2);
    EXPECT_FALSE(PollUntil(BackStatus::kImageWaiting));
}

TEST_P(EachBack, ListedWhileItIsAwayItKeepsItsFamily) {
    Attach(GetParam());
    manager->Rescan(false);
    ASSERT_TRUE(manager->SelectFirstCamera());
    // Copied as strings, because the search below may replace the entry they come from.
    const std::string name = manager->GetSelectedDevice()->GetName();
    const std::string family = manager->GetSelectedDevice()->GetModelName();
    back->Unplug();
    manager->Rescan(false);
    const CDevice& remembered = *manager->GetDevice(0);
    // The entry stays in the list without a connection, and its names must come from what was
    // learnt before.
    EXPECT_EQ(remembered.GetTransport(), nullptr);
    EXPECT_EQ(remembered.GetName(), name);
    EXPECT_EQ(remembered.GetModelName(), family);
}

// Developing the capture of another back takes the planes that held this one's calibration.
TEST_P(EachBack, AWaitingPictureGetsItsCalibrationBack) {
    ASSERT_NO_FATAL_FAILURE(ConnectAndTakeReference(GetParam()));
    ASSERT_TRUE(camera->SetSensorVariant(CPlanesLease(*camera), kSensor22M, true));
    back->PressShutter();
    ASSERT_TRUE(PollUntil(BackStatus::kImageWaiting));
    // The comparison with the reference inside CaptureAndCheck is what would show samples
    // corrected with the wrong calibration or with none.
    EXPECT_EQ(CaptureAndCheck(), CaptureResult::kOK);
    EXPECT_EQ(back->GetExposureCount(), 2);
}

TEST_P(EachBack, APictureTakenWhileAnotherOneIsChosenArrives) {
    ASSERT_NO_FATAL_FAILURE(ConnectAndTakeReference(GetParam()));
    // Attached directly and not through the fixture's Attach, so that the pointer to the first
    // back and the camera type stay as they are.
    devices.Attach<CSimulatedBankBack>(BackSetup{.largeSensor = true});
    manager->Rescan(false);
    const std::int32_t chosen = manager->GetSelectedIndex();
    for (const bool searches : {false, true}) {
        SCOPED_TRACE(searches);
        // With two devices in the list, at 0 and 1, this gives the other one: for 0 it is 1, for 1
        // it is 0.
        manager->Select(1 - chosen);
        camera->InitializeBack(CPlanesLease(*camera), nullptr);
        ASSERT_TRUE(Settle());
        // Pressed at the first back while the second is chosen, so no poll sees it happen. The
        // picture must still be found when the first back is chosen again.
        back->PressShutter();
        clock.Advance(20'000);
        // As the list of devices does when it opens.
        if (searches) manager->Rescan(false);
        manager->Select(chosen);
        camera->InitializeBack(CPlanesLease(*camera), nullptr);
        ASSERT_TRUE(PollUntil(BackStatus::kImageWaiting));
        EXPECT_EQ(CaptureAndCheck(), CaptureResult::kOK);
    }
}

TEST_F(BackFailure, ABankBackKeepsAWaitingPictureUntilItsFileIsWhole) {
    ASSERT_NO_FATAL_FAILURE(ConnectAndTakeReference(Family::Bank));
    back->PressShutter();
    ASSERT_TRUE(PollUntil(BackStatus::kImageWaiting));
    {
        const FullDisk full(9'000'000);
        // The download gets as far as the limit of the file. The back may give up its copy only
        // after the file is complete, so the picture has to be announced again below.
        EXPECT_NE(CaptureAndCheck(), CaptureResult::kOK);
    }
    ASSERT_TRUE(PollUntil(BackStatus::kImageWaiting));
    EXPECT_EQ(CaptureAndCheck(), CaptureResult::kOK);
    // Now that the file is written, the back must have been told to let the picture go.
    EXPECT_EQ(BankBack().CountHeldImages(), 0);
    EXPECT_EQ(back->GetMalformedCommands().size(), 0u);
}

class BackThatKeepsPictures : public EachBack {};

TEST_P(BackThatKeepsPictures, WaitingPicturesOutlastAFailedDownload) {
    ASSERT_NO_FATAL_FAILURE(ConnectAndTakeReference(GetParam()));
    for (const Fault::Kind kind : {Fault::Kind::SenseError, Fault::Kind::Busy}) {
        back->PressShutter();
        back->PressShutter();
        ASSERT_TRUE(PollUntil(BackStatus::kImageWaiting));
        // Two pictures wait, and the fault strikes amid the samples of the fetch. The failure may
        // cost neither of them, so exactly two must arrive after the recovery.
        back->Inject({.kind = kind, .after = GetCommandAmidTheSamples(), .count = Fault::kForever});
        EXPECT_NE(CaptureAndCheck(), CaptureResult::kOK);
        Recover();
        for (int picture = 0; picture < 2; ++picture) {
            ASSERT_TRUE(PollUntil(BackStatus::kImageWaiting));
            EXPECT_EQ(CaptureAndCheck(), CaptureResult::kOK);
        }
        EXPECT_FALSE(PollUntil(BackStatus::kImageWaiting));
    }
}

TEST_P(BackThatKeepsPictures, APictureTakenAtTheCameraDuringACaptureArrivesToo) {
    ASSERT_NO_FATAL_FAILURE(ConnectAndTakeReference(GetParam()));
    for (const std::size_t command : {8, 18}) {
        // Counts from the commands sent so far, so the shutter is pressed when the capture has
        // sent about 8 or 18 of its own.
        const std::size_t moment = back->GetCommandCount() + command;
        bool isPressed = false;
        back->SetAnswerFilter([&](auto&&...) {
            // The filter runs for every answer; the exchange makes sure that the shutter is
            // pressed once.
            if (back->GetCommandCount() >= moment && !std::exchange(isPressed, true)) back->PressShutter();
        });
        EXPECT_EQ(CaptureAndCheck(), CaptureResult::kOK);
        // The filter refers to variables of this turn of the loop and must be gone before they
        // are.
        back->SetAnswerFilter({});
        // The press during the capture may not replace or spoil its picture; it has to wait for a
        // fetch of its own.
        ASSERT_TRUE(PollUntil(BackStatus::kImageWaiting)) << command;
        EXPECT_EQ(CaptureAndCheck(), CaptureResult::kOK);
        EXPECT_FALSE(PollUntil(BackStatus::kImageWaiting));
    }
}

INSTANTIATE_TEST_SUITE_P(Backs, BackThatKeepsPictures, testing::Values(Family::Old, Family::Bank),
                         testing::PrintToStringParamName());

// The dark frame before a series is no picture, even when it could not be read.
TEST_F(BackFailure, ADarkFrameThatFailsIsNotFetchedAsAPicture) {
    cameraPreferences.m_bUseBlackShot = true;
    ASSERT_NO_FATAL_FAILURE(ConnectAndTakeReference(Family::Bank));
    // Positions of the commands in a capture that starts with a dark frame. They have to be found
    // anew when the order of the commands changes.
    const std::size_t itsExposure = 5, itsHeader = 16;
    const std::uint8_t arm = 0xE1;
    const Fault withoutItsNumber = {.kind = Fault::Kind::ShortAnswer, .opcode = arm};
    for (const Fault& fault :
         {Fault{.kind = Fault::Kind::SenseError, .after = itsExposure},
          Fault{.kind = Fault::Kind::SenseError, .after = itsHeader}, withoutItsNumber}) {
        back->Inject(fault);
        // The series must succeed even without its dark frame. Capture is used because the
        // reference is a single shot and cannot be compared with a series.
        EXPECT_EQ(Capture(CaptureType::kFourShot), CaptureResult::kOK);
        Forget();
        // A dark frame still lying in the back would show up here as a waiting picture, and below
        // as a held one.
        EXPECT_FALSE(PollUntil(BackStatus::kImageWaiting)) << fault.after;
        EXPECT_EQ(BankBack().CountHeldImages(), 0);
    }
}

TEST_F(BackFailure, ABlackReferenceThatFailsIsTakenByTheNextCapture) {
    ASSERT_NO_FATAL_FAILURE(ConnectAndTakeReference(Family::Old));
    // The stored reference is emptied and the camera is told that it has none, so that neither the
    // file nor the camera's own mark can supply it.
    camera
        ->OpenCalibrationFile(CCamera::kConnectedBack, CalibrationFile::kBlackReference,
                              CalibrationFileUse::kWrite)
        ->SetLength(0);
    camera->RecordBlackReference(false);
    back->Inject({.kind = Fault::Kind::SenseError, .count = Fault::kForever, .opcode = 0x0A});
    // The reference fails for as long as the fault lasts, yet the poll must get to ready and leave
    // the next attempt to the capture.
    EXPECT_TRUE(PollUntil(BackStatus::kReady)) << "The poll tries it without end.";
    EXPECT_EQ(CaptureAndCheck(), CaptureResult::kFailed);
    back->ClearFaults();
    EXPECT_EQ(CaptureAndCheck(), CaptureResult::kOK);
    EXPECT_TRUE(camera->HasBlackReference());
}

// Linux changes the commands to a back that claims SCSI-2.
TEST_F(BackFailure, TheUserLearnsWhyABackThatGetsChangedCommandsIsNotFound) {
    constexpr std::uint8_t inquiry = 0x12, read = 0x08;
    Attach(Family::Old);
    // Reading fails in both turns, so Connect does as well. What differs is the version in byte 2
    // of the inquiry's answer.
    back->Inject({.kind = Fault::Kind::SenseError, .count = Fault::kForever, .opcode = read});
    for (const std::uint8_t version : {0, 2}) {
        back->SetAnswerFilter([=](std::uint8_t opcode, std::span<std::uint8_t> answer) {
            if (opcode == inquiry) answer[2] = version;
        });
        EXPECT_FALSE(Connect());
        // The messages are not cleared between the turns, so version 0 has to come first: it must
        // add none, and version 2 then adds the single one.
        EXPECT_EQ(messages.size(), version == 0 ? 0u : 1u) << testing::PrintToString(messages);
    }
    EXPECT_THAT(messages,
                testing::Contains(testing::HasSubstr("\"Brantvek Vardelle 6190CPU\" cannot be used")));
}

TEST_F(BackFailure, ALastingFailureToFetchIsReportedOnce) {
    ASSERT_NO_FATAL_FAILURE(ConnectAndTakeReference(Family::Bank));
    // Does what the program does, fetching whenever a picture is announced. The bound of five ends
    // the loop when the announcements do not stop.
    const auto countFetches = [&] {
        int fetches = 0;
        for (; fetches < 5 && PollUntil(BackStatus::kImageWaiting); ++fetches)
            (void)Capture();
        return fetches;
    };
    back->PressShutter();
    {
        const FullDisk full(300'000);
        // Two attempts are made and one message is shown, so the repeated failure stays silent and
        // a third attempt is not made.
        EXPECT_EQ(countFetches(), 2);
        EXPECT_EQ(messages.size(), 1u);
        // The user's own attempt is made, and answered.
        EXPECT_NE(Capture(), CaptureResult::kOK);
        EXPECT_EQ(messages.size(), 2u);
        // The user's own failed attempt must not set off the automatic ones again.
        EXPECT_EQ(countFetches(), 0);
    }
    back->PressShutter();
    // The new press brings back the announcements, and this time both the old picture and the new
    // one are fetched.
    EXPECT_EQ(countFetches(), 2);
    EXPECT_TRUE(folder.Has("Image 1.qvx") && folder.Has("Image 2.qvx"));
}

TEST_P(EachBack, AWaitingPictureOutlastsAFailureBeforeItsDownload) {
    ASSERT_NO_FATAL_FAILURE(ConnectAndTakeReference(GetParam()));
    back->PressShutter();
    ASSERT_TRUE(PollUntil(BackStatus::kImageWaiting));
    // Another LumiVista takes a picture with the name that the browser has chosen.
    browser.forcedName = "Theirs.qvx";
    // The hidden file marks the name as taken, so the capture fails before the download, while the
    // picture is still untouched in the back.
    folder.Write(".Theirs.qvx", "");
    EXPECT_EQ(Capture(), CaptureResult::kFailed);

    browser.forcedName.clear();
    // The failure has left its message, and CaptureAndCheck below counts from an empty list.
    messages.clear();
    ASSERT_TRUE(PollUntil(BackStatus::kImageWaiting));
    EXPECT_EQ(CaptureAndCheck(), CaptureResult::kOK);
    EXPECT_EQ(back->GetExposureCount(), 2);
}

// An old back counts as absent without a camera model.
class BackThatNeedsNoModel : public EachBack {};

TEST_P(BackThatNeedsNoModel, APictureThatWaitsForACameraModelIsAnnouncedOnce) {
    ASSERT_NO_FATAL_FAILURE(ConnectAndTakeReference(GetParam()));
    preferences.SetCameraType(kBodyNone);
    back->PressShutter();
    ASSERT_TRUE(PollUntil(BackStatus::kImageWaiting));
    // Nothing has changed since the announcement, so it is not repeated. Choosing a camera model
    // below is what brings it back.
    EXPECT_FALSE(PollUntil(BackStatus::kImageWaiting));

    preferences.SetCameraType(back->GetBody().code);
    ASSERT_TRUE(PollUntil(BackStatus::kImageWaiting));
    EXPECT_EQ(CaptureAndCheck(), CaptureResult::kOK);
}

INSTANTIATE_TEST_SUITE_P(Backs, BackThatNeedsNoModel, testing::Values(Family::Bank, Family::Edition),
                         testing::PrintToStringParamName());

class BackThatKeepsNothing : public EachBack {};

TEST_P(BackThatKeepsNothing, AWaitingPictureIsWrittenAgainWhenTheUserHasMadeRoom) {
    Attach(GetParam());
    ASSERT_TRUE(Connect());
    back->PressShutter();
    ASSERT_TRUE(PollUntil(BackStatus::kImageWaiting));
    {
        // Held in an optional so that the answer to the question can make room while the capture
        // is still running.
        std::optional<FullDisk> full(9'000'000);
        int questions = 0;
        const MessageBoxAnswers makeRoom([&](const MessageBoxRequest& request) {
            EXPECT_THAT(request.text.String(), testing::HasSubstr("try again"));
            // The first question is answered with yes while the disk is still full, so the writing
            // fails a second time. The second yes comes with room made and succeeds. Were there a
            // third question, it would get a no and the capture would end instead of asking on.
            if (++questions == 2) full.reset();
            return static_cast<int>(questions <= 2 ? IDYES : IDNO);
        });
        ASSERT_EQ(Capture(), CaptureResult::kOK);
        EXPECT_EQ(questions, 2);
    }
    ExpectChart(SaveCards(File("Image 1.qvx"), "cards.tif"));

    back->PressShutter();
    ASSERT_TRUE(PollUntil(BackStatus::kImageWaiting));
    // Now the user declines to try again, so the capture has to end with an error and without a
    // file.
    saysYes = false;
    const FullDisk full(9'000'000);
    EXPECT_NE(Capture(), CaptureResult::kOK);
    EXPECT_FALSE(folder.Has("Image 2.qvx"));
}

TEST_P(BackThatKeepsNothing, AWaitingPictureIsWrittenAgainWhenItsFolderIsBack) {
    Attach(GetParam());
    ASSERT_TRUE(Connect());
    back->PressShutter();
    ASSERT_TRUE(PollUntil(BackStatus::kImageWaiting));
    back->SetAnswerFilter([&](std::uint8_t, std::span<std::uint8_t> answer) {
        // An answer of more than 10,000 bytes is taken for samples. Together with the file being
        // there, this means that the folder vanishes in the middle of the download.
        const bool isPicture = answer.size() > 10'000 && folder.Has("Image 1.qvx");
        if (isPicture) std::filesystem::remove_all(folder.Host(""));
    });
    const MessageBoxAnswers makeFolder([&](const MessageBoxRequest& request) {
        EXPECT_THAT(request.text.String(), testing::HasSubstr("try again"));
        // Without this the next large answer would remove the folder again.
        back->SetAnswerFilter({});
        // The result is true when a folder was really created, so the capture is told to try again
        // only if the folder had been gone.
        return static_cast<int>(std::filesystem::create_directories(folder.Host("")) ? IDYES : IDNO);
    });
    ASSERT_EQ(Capture(), CaptureResult::kOK);
    ExpectChart(SaveCards(File("Image 1.qvx"), "cards.tif"));
}

INSTANTIATE_TEST_SUITE_P(Backs, BackThatKeepsNothing, testing::Values(Family::Old, Family::Edition),
                         testing::PrintToStringParamName());

TEST_F(BackFailure, TheEditionBackRefusesAFlatField) {
    ASSERT_NO_FATAL_FAILURE(ConnectAndTakeReference(Family::Edition));
    EXPECT_EQ(camera->ApplyCustomWhite(CPlanesLease(*camera), {}, nullptr), WhiteResult::kNotDone);
}

TEST_F(BackFailure, ASpoiltShotOfABankBackDoesNotHoldUpTheNext) {
    ASSERT_NO_FATAL_FAILURE(ConnectAndTakeReference(Family::Bank));
    BankBack().FailNextShot(1);
    EXPECT_EQ(Capture(), CaptureResult::kShotError0);
    // Strikes the first of the two shots that follow. The second must arrive although the spoilt
    // one lies before it.
    BankBack().FailNextShot(8);
    back->PressShutter();
    back->PressShutter();
    // Three turns are enough for two shots, and the bound keeps a spoilt shot that is announced
    // again and again from holding the test.
    for (int fetch = 0; fetch < 3 && PollUntil(BackStatus::kImageWaiting); ++fetch)
        (void)Capture();
    // Neither the failed capture above nor the spoilt shot may have used up a name or left a file.
    EXPECT_TRUE(folder.Has("Image 1.qvx") && !folder.Has("Image 2.qvx"));
    EXPECT_EQ(BankBack().CountHeldImages(), 0);
}

// The controller makes its own progress window, so this one goes straight to the camera.
TEST_P(EachBack, ACancelAtAnyStageEndsTheCapture) {
    ASSERT_NO_FATAL_FAILURE(ConnectAndTakeReference(GetParam()));
    // Lets each turn of the loop decide anew when to cancel, without a new progress.
    struct : CProgress {
        std::function<bool()> isCancelled;
        bool CheckCancel() override { return isCancelled(); }
    } progress;
    for (const std::size_t command : ChooseCommands()) {
        SCOPED_TRACE("command " + std::to_string(command));
        const std::size_t limit = back->GetCommandCount() + command;
        bool wasCancelled = false;
        // Keeps the last answer given to the camera. The number of commands does not fall, so once
        // the limit is reached the answer remains true. If the camera does not ask again after the
        // limit, the capture counts as finished and must be kOK.
        progress.isCancelled = [&] { return wasCancelled = back->GetCommandCount() >= limit; };
        const CaptureResult result =
            camera->Capture(CPlanesLease(*camera), CaptureType::kSingleShot, nullptr, 12, &progress);
        EXPECT_EQ(result, wasCancelled ? CaptureResult::kCancelled : CaptureResult::kOK);
        if (GetParam() == Family::Bank) {
            EXPECT_EQ(BankBack().CountHeldImages(), 0);
        }
        // The camera must be usable after a cancel at this point, with no new connection and no
        // pause for recovery.
        ASSERT_TRUE(PollUntil(BackStatus::kReady));
    }
    EXPECT_EQ(CaptureAndCheck(), CaptureResult::kOK);
    EXPECT_EQ(back->GetMalformedCommands().size(), 0u);
}

// A start-up that fails half-way must not leave half a calibration that later counts as whole.
TEST_P(EachBack, TheStartUpMayLoseItsCable) {
    Attach(GetParam());
    manager->Rescan(false);
    ASSERT_TRUE(manager->SelectFirstCamera());
    ApplyExposure();
    // The cable is lost after 1, 3, 7, 15 and so on up to 511 commands, nine times in all, close
    // together at the start and further apart later.
    for (std::size_t command = 1; command < 1000; command = 2 * command + 1) {
        back->Inject({.kind = Fault::Kind::Unplug, .after = command});
        // The result is ignored, since the lost cable may keep the back from getting ready. The
        // next turn goes on with whatever calibration this one has left.
        PollUntil(BackStatus::kReady);
        back->ClearFaults();
    }
    ASSERT_TRUE(Settle());
    ApplyExposure();
    ASSERT_EQ(Capture(), CaptureResult::kOK);
    const ScenePicture picture = SaveCards(File("Image 1.qvx"), "cards.tif");
    ExpectChart(picture);
    // Half a calibration would leave marks of the sensor's defects in the picture.
    ExpectNoDefects(picture, *back, 0);
}

INSTANTIATE_TEST_SUITE_P(Backs, EachBack, testing::Values(Family::Old, Family::Bank, Family::Edition),
                         testing::PrintToStringParamName());

TEST_F(BackFailure, ASecondCaptureAndTheEndMayComeWhileTheFirstIsDeveloped) {
    Attach(Family::Old);
    ASSERT_TRUE(Connect());
    ASSERT_EQ(flow->Capture(true), CaptureResult::kOK);
    // Taken now, because the next capture becomes the active one.
    const CFileSpec temporary = flow->GetActiveCapture()->GetFileSpec();
    // A quarter of the light tells the two pictures apart, so mixed-up samples would fail one of
    // the two charts below.
    back->SetLight(0.25f);
    ASSERT_EQ(Capture(), CaptureResult::kOK);

    // The first is taken up again, with its own samples.
    flow->PollBackgroundCaptures();
    // The first capture was left undeveloped when the second one came, and the poll has to start
    // on it again.
    ASSERT_EQ(WaitForPending(), PendingStatus::kImageReady);
    ExpectChart(SaveCards(temporary, "first.tif"));
    ExpectChart(SaveCards(File("Image 1.qvx"), "second.tif"), 0.25);

    ASSERT_EQ(flow->Capture(true), CaptureResult::kOK);
    SetAppQuitting(true);
    // Ends the flow with a capture still to be developed. It must come out of this as an
    // unprocessed file and not be lost.
    flow.reset();
    EXPECT_TRUE(CRawImageFile(File("Image 1.qvx")).IsUnprocessedCapture());
}

TEST_F(BackFailure, ADamagedBlockOfAnOldBackIsReadAgain) {
    ASSERT_NO_FATAL_FAILURE(ConnectAndTakeReference(Family::Old));
    // The comparison in CaptureAndCheck would show the damaged block, so success means that good
    // samples took its place.
    dynamic_cast<CSimulatedOldBack&>(*back).DamageVerifiedBlock(2);
    EXPECT_EQ(CaptureAndCheck(), CaptureResult::kOK);
}

TEST_F(BackFailure, OneFailedReadCostsAnOldBackNoCalibration) {
    constexpr std::uint8_t read = 0x08;
    Attach(Family::Old);
    // The gain map comes in some 390 reads.
    back->Inject({.kind = Fault::Kind::ShortAnswer, .after = 200, .opcode = read});
    ASSERT_TRUE(Connect());
    EXPECT_TRUE(back->HasFaultStruck());
    // A single failed read is made up for quietly; the user hears nothing, and the map must still
    // be whole.
    EXPECT_THAT(messages, testing::IsEmpty());
    ASSERT_EQ(Capture(), CaptureResult::kOK);
    const ScenePicture picture = SaveCards(File("Image 1.qvx"), "cards.tif");
    ExpectChart(picture);
    ExpectNoDefects(picture, *back, 0);
}

// Its memory holds one picture.
TEST_F(BackFailure, AShotAtTheCameraDuringATransferFromAnEditionBackIsTold) {
    constexpr std::uint8_t read = 0x28;
    ASSERT_NO_FATAL_FAILURE(ConnectAndTakeReference(Family::Edition));
    back->SetAnswerFilter([this, reads = 0](std::uint8_t opcode, std::span<std::uint8_t>) mutable {
        // Pressed once, at the twentieth read after the filter was set, while the samples are on
        // their way.
        if (opcode == read && ++reads == 20) back->PressShutter();
    });
    EXPECT_EQ(Capture(), CaptureResult::kOK);
    // The capture succeeds and there is a message nevertheless, so CaptureAndCheck cannot be used
    // for it.
    EXPECT_THAT(messages, testing::ElementsAre(testing::HasSubstr("taken at the camera")));
    EXPECT_TRUE(PollUntil(BackStatus::kReady)) << "what is left of the other one is no picture";
    Forget();
    EXPECT_EQ(CaptureAndCheck(), CaptureResult::kOK);
}

TEST_F(BackFailure, AShotThatTakesThePlaceOfAWaitingOneIsToldOnce) {
    ASSERT_NO_FATAL_FAILURE(ConnectAndTakeReference(Family::Edition));
    const std::int64_t room = std::exchange(browser.freeKB, 5000);
    back->PressShutter();
    ASSERT_TRUE(PollUntil(BackStatus::kImageWaiting));
    EXPECT_EQ(CaptureAndCheck(), CaptureResult::kNoDiskSpace);
    EXPECT_FALSE(PollUntil(BackStatus::kImageWaiting));
    // CaptureAndCheck has cleared its own message, so what comes below stems from the second
    // press.
    EXPECT_THAT(messages, testing::IsEmpty());
    back->PressShutter();
    // There is still no room, so the new picture is not announced as waiting. The user is told
    // that it has taken the place of the former one.
    EXPECT_FALSE(PollUntil(BackStatus::kImageWaiting));
    EXPECT_THAT(messages, testing::ElementsAre(testing::HasSubstr("the former one again")));
    // Asking takes the mark away, so the second call says no.
    EXPECT_TRUE(flow->TakeReplacedShot());
    EXPECT_FALSE(flow->TakeReplacedShot());
    messages.clear();
    browser.freeKB = room;
    ASSERT_TRUE(PollUntil(BackStatus::kImageWaiting));
    EXPECT_EQ(CaptureAndCheck(), CaptureResult::kOK);

    // Before the program gets to the first one.
    back->PressShutter();
    ASSERT_TRUE(PollUntil(BackStatus::kImageWaiting));
    // This time the first picture has been announced but not fetched. The capture gets the later
    // one, and the loss of the earlier is told along with the success.
    back->PressShutter();
    EXPECT_EQ(flow->Capture(false), CaptureResult::kOK);
    EXPECT_THAT(messages, testing::ElementsAre(testing::HasSubstr("the former one again")));
    messages.clear();
    back->PressShutter();
    ASSERT_TRUE(PollUntil(BackStatus::kImageWaiting));
    EXPECT_EQ(CaptureAndCheck(), CaptureResult::kOK);
}

// Such a back announces its picture once.
TEST_F(BackFailure, APictureThatWaitsInAnEditionBackOutlastsAnotherBackAndASearch) {
    ASSERT_NO_FATAL_FAILURE(ConnectAndTakeReference(Family::Edition));
    const std::int32_t edition = manager->GetSelectedIndex();
    const std::int64_t room = std::exchange(browser.freeKB, 5000);
    back->PressShutter();
    ASSERT_TRUE(PollUntil(BackStatus::kImageWaiting));
    EXPECT_EQ(CaptureAndCheck(), CaptureResult::kNoDiskSpace);

    devices.Attach<CSimulatedBankBack>(BackSetup{.stored = {}});
    manager->Rescan(false);
    // The new back stands right behind the edition back in the list.
    manager->Select(edition + 1);
    camera->InitializeBack(CPlanesLease(*camera), nullptr);
    EXPECT_FALSE(PollUntil(BackStatus::kImageWaiting));
    browser.freeKB = room;
    manager->Select(edition);
    camera->InitializeBack(CPlanesLease(*camera), nullptr);
    // The back itself says nothing a second time, so the program must have remembered the picture
    // through the search and the change of device.
    ASSERT_TRUE(PollUntil(BackStatus::kImageWaiting));
    EXPECT_EQ(CaptureAndCheck(), CaptureResult::kOK);
    EXPECT_FALSE(PollUntil(BackStatus::kImageWaiting));
}

TEST_F(BackFailure, WhatAnEditionBackHasNoRoomForIsNotFetchedAsAPicture) {
    ASSERT_NO_FATAL_FAILURE(ConnectAndTakeReference(Family::Edition));
    // Moves the press at the back through the first 23 commands of a capture, one further in each
    // turn.
    for (std::size_t command = 1; command < 24; ++command) {
        const std::size_t moment = back->GetCommandCount() + command;
        bool isPressed = false;
        back->SetAnswerFilter([&](auto&&...) {
            if (back->GetCommandCount() >= moment && !std::exchange(isPressed, true)) back->PressShutter();
        });
        const CaptureResult result = Capture();
        back->SetAnswerFilter({});
        Forget();
        const bool isWaiting = PollUntil(BackStatus::kImageWaiting);
        // No exposure takes the place of one that was there before.
        EXPECT_TRUE(result == CaptureResult::kOK || (result == CaptureResult::kBackBusy && isWaiting))
            << command;
        // If a picture is announced, it must be possible to fetch it; anything else would be a
        // leftover taken for a picture.
        EXPECT_TRUE(!isWaiting || CaptureAndCheck() == CaptureResult::kOK) << command;
    }
}

TEST_F(BackFailure, ACancelledCopyOfTheCalibrationIsMadeUpForAtTheNextCapture) {
    struct : CProgress {
        bool CheckCancel() override { return true; }
    } cancelling;
    Attach(Family::Bank);
    // The progress cancels at once, yet the back has to get ready without its full calibration.
    ASSERT_NO_FATAL_FAILURE(StartUp(cancelling));
    EXPECT_EQ(camera->Capture(CPlanesLease(*camera), CaptureType::kSingleShot, nullptr,
                              description.GetExposure(), &cancelling),
              CaptureResult::kCancelled);

    // The picture is taken at the back while the calibration is still incomplete, so the fetch has
    // to supply it before developing.
    back->PressShutter();
    ASSERT_TRUE(PollUntil(BackStatus::kImageWaiting));
    ASSERT_EQ(Capture(), CaptureResult::kOK);
    const ScenePicture picture = SaveCards(File("Image 1.qvx"), "cards.tif");
    ExpectChart(picture);
    ExpectNoDefects(picture, *back, 0);
}

TEST_F(BackFailure, AnotherBankBackOnTheCableBringsItsOwnCalibration) {
    ASSERT_NO_FATAL_FAILURE(ConnectAndTakeReference(Family::Bank));
    ASSERT_NE(camera->GetProtocol()->GetImageDirectory(), nullptr);
    back->Unplug();
    ASSERT_TRUE(PollUntil(BackStatus::kNoBack));
    // Changes its identity while the cable is out. There is no new search; the polls alone must
    // notice the other serial number and take that back's calibration.
    back->BecomeAnother(4711);
    ASSERT_TRUE(Settle());
    EXPECT_EQ(camera->GetProtocol()->GetSerialNumber(), 4711U);
    EXPECT_EQ(CaptureAndCheck(), CaptureResult::kOK);
}

TEST_F(BackFailure, ABackOfAnotherFamilyOnTheCableIsUsedAtOnce) {
    const std::string orders = folder.Host("cable");
    devices.Attach<CCable>(orders, std::make_shared<CSimulatedBankBack>());
    preferences.SetCameraType(CSimulatedBankBack().GetBody().code);
    ASSERT_TRUE(Connect());
    for (const char* order : {"plug back5 travel", "plug back3 studio", "plug back5 travel", "plug first"}) {
        // The temporary stream is closed at the end of the statement, so the order is in the file
        // before the next poll. Appending keeps the earlier orders in front of it.
        std::ofstream(orders, std::ios::app) << "unplug\n";
        PollUntil(BackStatus::kNoBack);
        std::ofstream(orders, std::ios::app) << order << '\n';
        // The new back may be of another family, and it has to get ready without a new search and
        // without choosing the device again.
        EXPECT_TRUE(Settle()) << order;
        std::ofstream(orders, std::ios::app) << "shoot\n";
        EXPECT_TRUE(PollUntil(BackStatus::kImageWaiting)) << order;
        EXPECT_EQ(Capture(), CaptureResult::kOK) << order;
    }
}

TEST_F(BackFailure, APictureTakenAtTheCameraBeforeTheFirstCaptureArrivesToo) {
    Attach(Family::Bank);
    ASSERT_TRUE(Connect());
    back->PressShutter();
    EXPECT_EQ(Capture(), CaptureResult::kOK);
    // The capture takes its own picture, and the one from before it must still be there
    // afterwards.
    ASSERT_TRUE(PollUntil(BackStatus::kImageWaiting));
    EXPECT_EQ(Capture(), CaptureResult::kOK);
    EXPECT_FALSE(PollUntil(BackStatus::kImageWaiting));
}

TEST_F(BackFailure, EachOldBackOnTheCableGetsItsOwnGainMap) {
    const std::string orders = folder.Host("cable");
    const auto give = [&](const char* order) { std::ofstream(orders, std::ios::app) << order << '\n'; };
    devices.Attach<CCable>(orders, std::make_shared<CSimulatedOldBack>());
    preferences.SetCameraType(CSimulatedOldBack().GetBody().code);
    // Sizes of the stored .ccd files in ascending order, so that with two of them the first is the
    // smaller, whichever back it belongs to.
    const auto getSizes = [&] {
        std::vector<std::uintmax_t> sizes;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(settings.Host("Devices")))
            if (entry.path().extension() == ".ccd") sizes.push_back(entry.file_size());
        std::ranges::sort(sizes);
        return sizes;
    };
    struct : CProgress {
        // Swaps the backs at the fortieth check and lets the start-up go on, since the result is
        // false on both paths.
        bool CheckCancel() override { return ++calls == 40 ? plug() : void(), false; }
        int calls = 0;
        std::function<void()> plug;
    } progress;
    progress.plug = [&] { give("plug back1 other"); };

    manager->Rescan(false);
    ASSERT_TRUE(manager->SelectFirstCamera());
    camera->InitializeBack(CPlanesLease(*camera), nullptr);
    camera->InitializeBack(CPlanesLease(*camera), &progress);
    // The start-up went on after the swap, so it had the chance to write into the wrong file.
    EXPECT_GT(progress.calls, 40);
    EXPECT_TRUE(Settle());
    std::vector<std::uintmax_t> sizes = getSizes();
    ASSERT_EQ(sizes.size(), 2u);
    // The first back's map was broken off and is the shorter one. Had the second back's data been
    // added to it, or no file of its own been made, the sizes or their number would differ.
    EXPECT_LT(sizes[0], sizes[1]) << "one back's map went on in the other's file";
    give("plug first");
    EXPECT_TRUE(PollUntil(BackStatus::kNeedsInitialization));
    EXPECT_TRUE(Settle());
    sizes = getSizes();
    // With the first back in place again its map has been completed, so both files have the same
    // length.
    EXPECT_EQ(sizes[0], sizes[1]);
}

TEST_F(BackFailure, AStoppedCopyOfAnOldBacksGainMapIsMadeUpForAtTheNextCapture) {
    struct : CProgress {
        bool CheckCancel() override { return isStopped; }
        // Stops the copy during the start-up. The test turns it off before the capture, which does
        // not use this progress.
        bool isStopped = true;
    } progress;
    Attach(Family::Old);
    ASSERT_NO_FATAL_FAILURE(StartUp(progress));

    progress.isStopped = false;
    ASSERT_EQ(Capture(), CaptureResult::kOK);
    const ScenePicture picture = SaveCards(File("Image 1.qvx"), "cards.tif");
    ExpectChart(picture);
    // A gain map that was left incomplete would show as defects here.
    ExpectNoDefects(picture, *back, 0);
}

TEST_F(BackFailure, AStartUpEndsItsProgressWhenTheUserChoosesAnotherDeviceMeanwhile) {
    struct Interruption : CProgress {
        explicit Interruption(CCamera& camera) : camera(camera) {}
        bool CheckCancel() override {
            EXPECT_TRUE(IsActive());
            // Takes the resources away in the middle of the start-up, as choosing another device
            // does, but does not ask for a cancel.
            camera.ReleaseCaptureResources();
            return false;
        }
        CCamera& camera;
    } progress(*camera);
    Attach(Family::Bank);
    manager->Rescan(false);
    ASSERT_TRUE(manager->SelectFirstCamera());
    camera->InitializeBack(CPlanesLease(*camera), nullptr);
    ASSERT_EQ(camera->PollBackStatus(), BackStatus::kNeedsInitialization);
    camera->InitializeBack(CPlanesLease(*camera), &progress);
    // The interrupted start-up must not count as done; the back still asks for it.
    EXPECT_EQ(camera->PollBackStatus(), BackStatus::kNeedsInitialization);
    // The progress was active at each check, so the start-up has to end it on this way out as
    // well.
    EXPECT_FALSE(progress.IsActive());
}

// The search of the device list would take it away in the midst of its dark frame.
TEST_F(BackFailure, ABackStartsOnlyWhenTheUserHasChosenADevice) {
    Attach(Family::Bank);
    manager->Rescan(false);
    ASSERT_TRUE(manager->SelectFirstCamera());
    flow->HoldStartOfBack(true);
    // While the start is held, three seconds of polls may not bring the back to ready. Letting go
    // is enough to start it.
    EXPECT_FALSE(PollUntil(BackStatus::kReady));
    flow->HoldStartOfBack(false);
    EXPECT_TRUE(Settle());
}

TEST_F(BackFailure, ABankBackReportsItsErrorsAndMayHoldItsImages) {
    ASSERT_NO_FATAL_FAILURE(ConnectAndTakeReference(Family::Bank));
    // The value is a bit and the result is named by its position: 1 is bit 0, 4 is bit 2 and 8 is
    // bit 3.
    for (const auto& [errorBit, result] : {std::pair(1, CaptureResult::kShotError0),
                                           {4, CaptureResult::kShotError2},
                                           {8, CaptureResult::kShotError3}}) {
        BankBack().FailNextShot(errorBit);
        EXPECT_EQ(CaptureAndCheck(), result);
    }
    constexpr std::int32_t unknownBody = 102;
    const std::int32_t body = preferences.GetCameraType();
    preferences.SetCameraType(unknownBody);
    EXPECT_EQ(camera->SetCameraBody(unknownBody, false), BackResult::kBodyRefused);
    // The refusal must be given both to the direct call above and to a capture, which has to tell
    // it to the user.
    EXPECT_EQ(CaptureAndCheck(), CaptureResult::kBodyRefused);
    preferences.SetCameraType(body);
    // The earlier body is set again directly, so that the captures below do not start from the
    // refused one.
    ASSERT_EQ(camera->SetCameraBody(body, false), BackResult::kOK);
    BankBack().SetHoldsImages(true);
    EXPECT_EQ(CaptureAndCheck(), CaptureResult::kOK);
    // Checked by its chart, because the samples of a series are not compared with those of a
    // single shot.
    ASSERT_EQ(Capture(CaptureType::kFourShot), CaptureResult::kOK);
    ExpectChart(SaveCards(File("Image 1.qvx"), "cards.tif"));
    EXPECT_EQ(BankBack().CountHeldImages(), 0);
}

TEST_F(BackFailure, TheHardwareTestLeavesTheStoredPicturesWhole) {
    Attach(Family::Bank);
    ASSERT_TRUE(Connect());
    CCameraDiagnostics test(*camera->GetProtocol(), nullptr, nullptr);
    EXPECT_TRUE(test.TestGigaDataFlow());
    EXPECT_TRUE(test.TestDiskDataFlow());
    // Selects the first stored picture and reads its beginning. The read is tried only if the
    // selection has worked.
    const auto readPicture = [this] {
        CCameraBackProtocol& protocol = *camera->GetProtocol();
        Bytes start(2048);
        return protocol.WriteDataSelection(BankBack().GetStoredIds()[0], protocol.GetSerialNumber()) ==
                   BackResult::kOK &&
               protocol.ReadMemory(0, 8, start) == BackResult::kOK;
    };
    EXPECT_TRUE(readPicture());
}

TEST_F(BackFailure, ABackThatWasUnpluggedDuringItsHardwareTestComesBackByItself) {
    ASSERT_NO_FATAL_FAILURE(ConnectAndTakeReference(Family::Bank));
    back->Inject({.kind = Fault::Kind::Unplug, .after = 30});
    CCameraDiagnostics test(*camera->GetProtocol(), nullptr, nullptr);
    // The cable goes after 30 commands, and the report has to end with this result instead of
    // running through its remaining tests.
    EXPECT_EQ(test.WriteFullReport(), DiagnosticsResult::kBackGone);
    EXPECT_FALSE(PollUntil(BackStatus::kReady));
    back->Plug();
    // Neither a search nor a new choice of the device is made here; plugging in has to be enough.
    ASSERT_TRUE(Settle());
    EXPECT_EQ(CaptureAndCheck(), CaptureResult::kOK);
}

class EachSeriesBack : public EachBack {};

TEST_P(EachSeriesBack, ASeriesTellsWhenItsSubjectHasMoved) {
    ASSERT_NO_FATAL_FAILURE(ConnectAndTakeReference(GetParam()));
    back->SetShotFilter([&](Shot& shot, auto&&...) {
        // Moves the subject in every second exposure, so that neighbouring shots of the series do
        // not match.
        if (back->GetExposureCount() % 2) shot.shift.x += 600;
    });
    // A moved subject does not fail the capture. The picture is kept, and the state and a single
    // message tell what happened.
    ASSERT_EQ(Capture(CaptureType::kFourShot), CaptureResult::kOK);
    EXPECT_EQ(camera->GetCaptureInfo().GetState(), CaptureState::kMoved);
    EXPECT_THAT(messages, testing::ElementsAre(testing::HasSubstr("moved")));
}

TEST_P(EachSeriesBack, ASeriesMayLoseItsLightOrItsCable) {
    ASSERT_NO_FATAL_FAILURE(ConnectAndTakeReference(GetParam()));
    // The reference and its preparation have already been counted, so the shots below are numbered
    // from here.
    const int first = back->GetExposureCount();
    back->SetShotFilter([&](Shot& shot, auto&&...) {
        if (back->GetExposureCount() == first + 3) shot.exposure /= 2;
        // The 4 stands for the series of four before it, and the 6 leads into the middle of the
        // series of sixteen.
        if (back->GetExposureCount() == first + 4 + 6) back->Unplug();
    });
    ASSERT_EQ(Capture(CaptureType::kFourShot), CaptureResult::kOK);
    EXPECT_EQ(camera->GetCaptureInfo().GetState(), CaptureState::kLightChanged);
    EXPECT_EQ(messages.size(), 1u);
    // The message about the light must be gone before CaptureAndCheck counts the one for the lost
    // cable.
    Forget();

    EXPECT_EQ(CaptureAndCheck(CaptureType::kSixteenShot), CaptureResult::kFailed);
    back->Plug();
    ASSERT_TRUE(PollUntil(BackStatus::kReady));
    // The broken series may leave nothing behind that spoils a single shot; the comparison with
    // the reference would show it.
    EXPECT_EQ(CaptureAndCheck(), CaptureResult::kOK);
}

INSTANTIATE_TEST_SUITE_P(Backs, EachSeriesBack, testing::Values(Family::Old, Family::Bank),
                         testing::PrintToStringParamName());

}  // namespace
