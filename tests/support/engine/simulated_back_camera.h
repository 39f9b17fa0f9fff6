// The engine's camera with a simulated back straight under it, and files in memory.
#pragma once

#include <gmock/gmock.h>

#include "engine/camera/camera.h"
#include "engine/camera/device/planes_lease.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/imagemodel/preferences/camera_preferences.h"
#include "simulators/back/simulated_back.h"
#include "tests/support/engine/application_stand_in.h"
#include "tests/support/engine/memory_stream_factory.h"
#include "tests/support/engine/simulated_transport.h"
#include "tests/support/test_clock.h"

// Connects an engine camera to a simulated back, with a clock, files and preferences that belong
// to the one test. Back and transport stay empty until Attach makes them; from then on the
// camera's commands run through Transport on the back. The constructor publishes the preferences
// through a global pointer, which the destructor clears before they go. The order of the members
// matters: the camera is destroyed before the transport and the back beneath it.
class SimulatedBackTest : public testing::Test {
protected:
    struct Camera : CCamera {
        Camera() : CCamera(nullptr) {}
        using CCamera::SetRawSize;
        std::string GetSoftwareVersion() override { return "Test 1.0"; }
        std::unique_ptr<CStream> FetchCCDFile() override { return nullptr; }
        std::unique_ptr<CStream> FetchPixelFile() override { return nullptr; }
    };
    // An asynchronous command for which the device takes a minute stays unfinished until the next command.
    struct Transport : SimulatedTransport {
        using SimulatedTransport::SimulatedTransport;
        // The base call sleeps for as long as the device says it takes, so the clock before and
        // after gives the duration: 59999 ms leaves isStuck false, 60000 ms sets it. Each call
        // decides anew, which is how the next command frees a stuck one.
        ScsiStatus Execute(const Cdb& cdb, std::span<std::uint8_t> data, Completion completion) override {
            const std::uint64_t start = GetTickCount64();
            const ScsiStatus status = SimulatedTransport::Execute(cdb, data, completion);
            isStuck = completion == Completion::Async && GetTickCount64() - start >= 60000;
            return status;
        }
        // The base is asked first, so it takes over its stored result even while the answer here
        // is still false.
        bool DataReady() override { return SimulatedTransport::DataReady() && !isStuck; }
        bool isStuck = false;
    };

    SimulatedBackTest() {
        ResetApplicationStandIn();
        gCameraPreferences = &preferences;
    }
    ~SimulatedBackTest() override { gCameraPreferences = nullptr; }

    template <class Back>
    Back& Attach(const BackSetup& setup = {}) {
        back = std::make_unique<Back>(setup);
        camera.AttachInterface(&transport.emplace(*back), true);
        return static_cast<Back&>(*back);
    }
    static CFileSpec File(const std::string& name) {
        CFileSpec spec;
        spec.SetName(name);
        return spec;
    }

    TestClock clock;
    MemoryStreamFactory files;
    CCameraPreferences preferences;
    std::unique_ptr<CSimulatedBack> back;
    std::optional<Transport> transport;
    Camera camera;
    const CPlanesLease planes{camera};
};
