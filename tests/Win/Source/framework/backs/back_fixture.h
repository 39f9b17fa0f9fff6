// The capture controller without windows, with a simulated back behind the real transport.
#pragma once

#include "Win/Cross/Source/camera/camera_pc.h"
#include "Win/Cross/Source/devices/device_manager_pc.h"
#include "Win/Cross/Source/devices/driver_devices.h"
#include "Win/Cross/Source/devices/scsi_access.h"
#include "engine/camera/device/planes_lease.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/foundation/threads/progress.h"
#include "engine/imagemodel/preferences/camera_preferences.h"
#include "platform/image/raster_image.h"
#include "simulators/back/bank_back.h"
#include "simulators/back/edition_back.h"
#include "simulators/back/old_back.h"
#include "tests/Win/Source/framework/backs/scene_checks.h"
#include "tests/Win/Source/framework/capture/flow_fixture.h"
#include "tests/support/simulated_devices.h"
#include "tests/support/test_clock.h"

enum class Family { Old, Bank, Edition };

// GoogleTest prints a parameter with this function, and PrintToStringParamName builds the test's
// name from it. The words may therefore hold just letters, digits and underscores.
inline void PrintTo(Family family, std::ostream* out) {
    *out << (family == Family::Old ? "Old" : family == Family::Bank ? "Bank" : "Edition");
}

class BackFixture : public FlowFixture {
protected:
    // Keeps the calibration files in a folder of the test's own.
    struct Manager : CDeviceManagerPC {
        // The base is built before the folder is set, and a virtual call from its constructor
        // would not reach the override below. The folder counts only from the end of this
        // constructor.
        Manager(CCamera& camera, const CFileSpec& folder)
            : CDeviceManagerPC(nullptr, &camera, nullptr), folder(folder) {}
        CFileSpec GetDevicesFolder() override { return folder; }
        CFileSpec folder;
    };

    // The order matters: the preferences are in place before the camera is made, the manager needs
    // the camera, and the flow takes plain pointers to both. Attach and Connect come afterwards,
    // in the test itself.
    void SetUp() override {
        SelectScsiAccessKind();
        // Leaves the levels as they are, and is a camera's default.
        correction.SetGamma(2.0f);
        gCameraPreferences = &cameraPreferences;
        camera.emplace(&imageData, nullptr, CCameraPC::kLargestSensorPixels);
        camera->SetPreferences(&preferences);
        camera->SetColorManager(&colors);
        manager.emplace(*camera, MakeFileSpec(settings.Program("Devices")));
        MakeFlow(&*camera, &*manager);
    }
    // Takes things down in the reverse order, since the flow points to the manager and the camera,
    // and the manager to the camera. A test may call this and SetUp in its middle to start with a
    // fresh camera while the simulated back stays attached.
    void TearDown() override {
        flow.reset();
        manager.reset();
        camera.reset();
        CDriverDevices::Get().ReleaseAllDevices();
        gCameraPreferences = nullptr;
    }

    // Call this before Connect, which reads the camera type set here. The pointer does not own the
    // back, and a second call would turn it to the newer one.
    void Attach(Family family, const BackSetup& setup = {}) {
        if (family == Family::Old) back = &devices.Attach<CSimulatedOldBack>(setup);
        if (family == Family::Bank) back = &devices.Attach<CSimulatedBankBack>(setup);
        if (family == Family::Edition) back = &devices.Attach<CSimulatedEditionBack>(setup);
        preferences.SetCameraType(back->GetBody().code);
    }
    // Throws std::bad_cast when the attached back is of another family.
    CSimulatedBankBack& BankBack() { return dynamic_cast<CSimulatedBankBack&>(*back); }

    // What the preview window does when it has found a back, or found it again.
    bool Connect() {
        manager->Rescan(false);
        if (!manager->SelectFirstCamera()) return false;
        // Without a progress; what is left of the start-up happens in the polls of Settle.
        camera->InitializeBack(CPlanesLease(*camera), nullptr);
        (void)camera->SetCameraBody(preferences.GetCameraType(), false);
        ApplyExposure();
        return Settle();
    }
    // The settings on a back's display are taken over only after it has been ready once.
    bool Settle() { return PollUntil(BackStatus::kReady) && PollUntil(BackStatus::kReady); }
    void ApplyExposure() {
        camera->SetAperture(description.GetAperture());
        camera->SetShutterIndex(description.GetExposure());
        camera->SetExposureScaleAndDisplay(description.GetISO());
    }
    // As the preview's timer does.
    bool PollUntil(BackStatus wanted) {
        // Twelve ticks of 250 ms make 3 seconds on the test's clock. A test that expects false
        // here says that the status did not show up within that time. The clock moves before each
        // poll, so even an immediate hit costs 250 ms.
        for (int tick = 0; tick < 12; ++tick) {
            clock.Advance(250);
            if (flow->PollCameraStatus() == wanted) return true;
        }
        return false;
    }

    CaptureResult Capture(CaptureType type = CaptureType::kSingleShot) {
        description.SetCaptureType(type);
        return flow->Capture(false);
    }
    ProcessResult Develop(const CFileSpec& file) {
        struct : CProgress {
            // The comma operator yields to other threads first and then gives false, so this
            // progress is not cancelled.
            bool CheckCancel() override { return std::this_thread::yield(), false; }
        } progress;
        return flow->ProcessFileNow(progress, file);
    }
    // With the current settings; without pixels when that fails.
    ImagePixels Save(const CFileSpec& file, const char* name) {
        const CTask& task = Finish(flow->QueueSaveTask(file, File(name), nullptr));
        EXPECT_EQ(task.GetState(), kTaskSucceeded) << task.GetStatusText();
        CRasterImage image;
        EXPECT_TRUE(image.Load(folder.Program(name))) << image.GetLastError();
        if (const char* pictures = std::getenv("JOURNEY_PICTURES")) {
            std::string test = testing::UnitTest::GetInstance()->current_test_info()->name();
            // The name of a parameterized test contains a slash, which would be taken for a
            // folder. TheStartUpMayLoseItsCable/Old with cards.tif becomes
            // TheStartUpMayLoseItsCable-Old-cards.tif.
            std::ranges::replace(test, '/', '-');
            std::filesystem::copy_file(folder.Host(name), std::string(pictures) + "/" + test + "-" + name,
                                       std::filesystem::copy_options::overwrite_existing);
        }
        return image.GetPixels();
    }
    // The whole picture would take long to save and read: the test cards and their surroundings. Without a
    // size the picture is an unturned single shot.
    ScenePicture SaveCards(const CFileSpec& file, const char* name, std::optional<ImageSize> size = {}) {
        if (!size) size = camera->GetCaptureBufferSize(CaptureType::kSingleShot);
        ScenePicture picture({});
        picture.width = size->width;
        picture.height = size->height;
        const auto [left, top] = picture.Locate({0.3f, 0.55f});
        const auto [right, bottom] = picture.Locate({0.9f, 0.98f});
        // Centimetres per pixel at 300 pixels per inch: a corner at pixel 600 becomes 5.08 cm.
        constexpr float centimetres = 2.54f / 300;
        description.SetCrop(left * centimetres, top * centimetres, right * centimetres, bottom * centimetres);
        picture.pixels = Save(file, name);
        // The pixels now begin at the crop's corner, so the picture has to know where that lies in
        // the whole.
        picture.left = left;
        picture.top = top;
        // The crop belongs to the shared description and would otherwise cut the next picture that
        // is saved.
        description.SetCrop(0, 0, 0, 0);
        return picture;
    }

    TestClock clock;
    TemporaryFolder settings;
    SimulatedDevices devices;
    CSimulatedBack* back = nullptr;
    CCameraPreferences cameraPreferences;
    std::optional<CCameraPC> camera;
    // Declared after the camera and so destroyed before it, as it holds a pointer to it.
    std::optional<Manager> manager;
};
