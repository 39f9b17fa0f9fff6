// A single shot of an old back without any delay, from the exposure to the closed raw file, beside a plain
// file of the same bytes. The row corrections have a benchmark of their own and are bypassed here.

#include <benchmark/benchmark.h>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/files/stream_factory_pc.h"
#include "engine/camera/camera.h"
#include "engine/camera/device/planes_lease.h"
#include "engine/imagemodel/preferences/camera_preferences.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/base/known_folders.h"
#include "tests/support/engine/scripted_back.h"
#include "tests/support/test_clock.h"

namespace {

// Times a capture by a scripted back into a raw file against the plain writing of kBytes,
// 12,854,400 bytes. Both benchmarks take their path from MakeTarget and remove the file within
// each pass, so the removal counts in both. The camera is set up once, before the loop, and only
// the capture is repeated.
constexpr std::int32_t kBytes = 3120 * 2060 * 2;

// Has neither a CCD file nor a pixel file to offer: both fetches return null.
class Camera : public CCamera {
public:
    Camera() : CCamera(nullptr) {}
    std::string GetSoftwareVersion() override { return "Benchmark"; }
    std::unique_ptr<CStream> FetchCCDFile() override { return nullptr; }
    std::unique_ptr<CStream> FetchPixelFile() override { return nullptr; }
};

CFileSpec MakeTarget() {
    CFileSpec::SetPathSeparator('\\');
    // Both benchmarks come through here, so a factory that exists already is kept.
    if (!gStreamFactory) CreateStreamFactory();
    return MakeFileSpec(GetTemporaryFolder() + "bench-shot.qvx");
}

void PeerPlainFile(benchmark::State& state) {
    const CFileSpec target = MakeTarget();
    const Bytes bytes(kBytes, 7);
    for (auto _ : state) {
        gStreamFactory->WriteFile(target, bytes);
        gStreamFactory->RemoveFile(target);
    }
    state.SetBytesProcessed(state.iterations() * kBytes);
}

void CaptureIntoFile(benchmark::State& state) {
    const CFileSpec target = MakeTarget();
    TestClock clock;
    CCameraPreferences preferences;
    preferences.m_bBypassCorrections = true;
    // The global points to a local object from here on, and has to be cleared before the function
    // returns.
    gCameraPreferences = &preferences;
    ScriptedOldBack back;
    Camera camera;
    camera.SetCameraBodyCode(100);
    camera.AttachInterface(&back, false);
    // Held to the end of the function, as the initialisation and each capture take it as an
    // argument.
    const CPlanesLease planes(camera);
    camera.InitializeBack(planes, nullptr);
    camera.InitializeBack(planes, nullptr);
    camera.RecordBlackReference(true);
    camera.PollBackStatus();
    for (auto _ : state) {
        CRawImageFile file(target);
        if (camera.Capture(planes, CaptureType::kSingleShot, &file, 12, nullptr) != CaptureResult::kOK) {
            state.SkipWithError("The capture failed.");
        }
        gStreamFactory->RemoveFile(target);
    }
    state.SetBytesProcessed(state.iterations() * kBytes);
    gCameraPreferences = nullptr;
}

// Counts the CPU time of the whole process, so work on other threads is included.
BENCHMARK(PeerPlainFile)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();
BENCHMARK(CaptureIntoFile)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();

}  // namespace
