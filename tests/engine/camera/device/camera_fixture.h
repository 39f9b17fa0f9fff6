// A camera with an old back, whose images are flat.
#pragma once

#include <gmock/gmock.h>

#include "engine/camera/camera.h"
#include "engine/camera/device/planes_lease.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/foundation/threads/progress.h"
#include "engine/imagemodel/preferences/camera_preferences.h"
#include "engine/rawprocessing/raw_processor.h"
#include "tests/support/engine/application_stand_in.h"
#include "tests/support/engine/memory_stream_factory.h"
#include "tests/support/engine/scripted_back.h"
#include "tests/support/test_clock.h"

// Makes two members of CCamera callable from tests and supplies no CCD or pixel file, so the
// camera has to manage with what the scripted back delivers.
class TestCamera : public CCamera {
public:
    TestCamera() : CCamera(nullptr) {}
    using CCamera::ForgetStartUp;
    using CCamera::SetRawSize;

    std::string GetSoftwareVersion() override { return "Test 1.0"; }
    std::unique_ptr<CStream> FetchCCDFile() override { return nullptr; }
    std::unique_ptr<CStream> FetchPixelFile() override { return nullptr; }
};

// Without an onCheck it never cancels. A test may also use the hook to act in the middle of an
// operation.
class HookedProgress : public CProgress {
public:
    std::function<bool()> onCheck;
    std::vector<std::string> titles;
    bool CheckCancel() override { return onCheck && onCheck(); }
    void SetTitle(const char* text) override { titles.push_back(text); }
};

class CameraTest : public testing::Test {
protected:
    // The members, camera included, are constructed before this body runs, so the global
    // preferences are set only after the camera exists.
    CameraTest() {
        ResetApplicationStandIn();
        gCameraPreferences = &preferences;
        // Room for 1030 rows of 3120 16-bit samples, so a frame of 2060 rows takes two blocks.
        back.maxBlockSize = 3120 * 2 * 1030;
        back.onCommand = [this](const Cdb& cdb, std::span<std::uint8_t> data) {
            // The test's hook runs before the level is read, so it can still change the level of
            // the very block being requested.
            const ScsiStatus status = onCommand ? onCommand(cdb) : ScsiStatus::Good;
            if (back.GetOldCode(cdb) == back.kImageData && status == ScsiStatus::Good) {
                WriteBigEndian(data, 0, 2, level);
                // Doubles the filled part until the buffer is full. For 10 bytes it copies 2, 4
                // and then the remaining 2; the minimum keeps the last copy inside the buffer.
                for (std::size_t size = 2; size < data.size(); size *= 2) {
                    std::copy_n(data.begin(), std::min(size, data.size() - size), data.begin() + size);
                }
            }
            return status;
        };
    }
    // The preferences are a member of this fixture, so the global pointer must not outlive it.
    ~CameraTest() override { gCameraPreferences = nullptr; }

    void Start(CHWInterface& transport) {
        camera.SetCameraBodyCode(100);
        camera.AttachInterface(&transport, false);
        // Initialization takes two calls, and the back still asks for it after the first. A failed
        // assertion leaves this helper but not the test that called it.
        for (int phase = 0; phase < 2; ++phase) {
            ASSERT_EQ(camera.PollBackStatus(), BackStatus::kNeedsInitialization);
            camera.InitializeBack(planes, nullptr);
        }
    }
    // Without any black correction, so that the samples are known.
    void StartForCapture() {
        // The reference is merely marked as taken; without that the poll would ask for one instead
        // of being ready. The sent commands are cleared last, so tests count just their own.
        preferences.m_nDarkCorrectionMode = 0;
        preferences.m_bSubtractBlack = false;
        Start(back);
        camera.RecordBlackReference(true);
        ASSERT_EQ(camera.PollBackStatus(), BackStatus::kReady);
        back.sent.clear();
    }
    // Throws when the camera has not written that file.
    CStreamMemory& GetFile(CalibrationFile kind) {
        return *files.files.at(camera.GetCalibrationFileSpec(CCamera::kConnectedBack, kind).GetFullPath());
    }

    TestClock clock;
    MemoryStreamFactory files;
    CCameraPreferences preferences;
    ScriptedOldBack back;
    std::uint16_t level = 0x1234;
    std::function<ScsiStatus(const Cdb&)> onCommand;
    // Declared after the back and the files, so it is destroyed before them; the lease below needs
    // the camera and goes first of all.
    TestCamera camera;
    const CPlanesLease planes{camera};
};
