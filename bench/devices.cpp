// Lines a second from a scanner that has no delay, beside a copy of the same bytes; the device search with
// nothing attached; and the simulators' scene.

#include <benchmark/benchmark.h>

#include <atomic>
#include <cstring>

#include "Win/Cross/Source/devices/driver_devices.h"
#include "Win/Cross/Source/devices/hw_interface_ioctl_pc.h"
#include "Win/Cross/Source/devices/scanner_scsi_pc.h"
#include "engine/imagemodel/image_description.h"
#include "simulators/scanner/simulated_scanner.h"
#include "tests/support/simulated_devices.h"
#include "tests/support/test_clock.h"

namespace {

// Times the reading of scan lines through the transport and the scanner class, with a plain copy
// of lines as the baseline, and also the device search and the drawing of the simulators' scene.
// The operator new at the end of the file counts allocations here, for the whole program, and
// ReadAndComposeLines reports them per line. InstantScanner passes commands on to a simulator
// until its flag is set, and from then on answers the line reads itself.
std::atomic<std::int64_t> allocations = 0;
// The keyboard is asked for keys, which starts the window system.
[[maybe_unused]] const int kOffscreen = setenv("QT_QPA_PLATFORM", "offscreen", 0);

constexpr std::size_t kLineSamples = 3 * 7992;
constexpr std::int32_t kLines = 2000;

// Calibrates like the simulated scanner, and then delivers lines at no cost, as if by DMA.
class InstantScanner : public CPluggableScsiDevice {
public:
    // Off while a scan starts, so that the simulator answers the calibration, and on while lines
    // are timed.
    bool instant = false;

    ScsiResult Execute(const ScsiCommand& command) override {
        // Reports the whole buffer as transferred but leaves its contents alone. Other commands
        // still reach the simulator.
        if (instant && command.cdb[0] == kHwiReadExt) return {.transferred = command.data.size()};
        // What the simulator allocates doesn't count.
        const std::int64_t before = allocations;
        const ScsiResult result = m_scanner.Execute(command);
        allocations = before;
        return result;
    }
    std::optional<ScsiAddress> GetAddress() const override { return m_scanner.GetAddress(); }
    bool ResetBus() override { return true; }
    bool Blocks() const override { return false; }
    std::optional<ScsiIdentity> GetIdentity() const override { return m_scanner.GetIdentity(); }
    void SetTarget(std::uint8_t target) override { m_scanner.SetTarget(target); }

private:
    CSimulatedScanner m_scanner;
};

// Through the driver transport and the port layer.
void ReadAndComposeLines(benchmark::State& state) {
    const TestClock clock;
    SimulatedDevices devices;
    InstantScanner& device = devices.Attach<InstantScanner>();
    CHWInterfaceIOCTLPC transport({0, 1});
    transport.Connect();
    CScannerSCSIPC scanner;
    scanner.AttachTransport(&transport);
    CImageDescription description;
    description.SetResolution(3200);
    description.SetCrop(0, 0, 6.343f, 6);
    scanner.SetDescription(&description);

    std::vector<std::uint16_t> line(kLineSamples + 100);
    std::int64_t allocated = 0;
    for (auto _ : state) {
        // Each pass needs a new scan, and starting one is kept out of the time.
        state.PauseTiming();
        scanner.EndScan();
        device.instant = false;
        // SkipWithError only marks the run as failed; the return is what leaves the loop.
        if (scanner.StartScan({.description = &description}).status != ScanStatus::kOK)
            return state.SkipWithError("no scan");
        device.instant = true;
        std::int32_t count = 0;
        // One line is read ahead, so what the first read costs counts neither as time nor as
        // allocations.
        static_cast<void>(scanner.ReadLine(line.data(), count));
        // Subtracting the counter here and adding it after the loop leaves the difference. If it
        // goes from 500 to 2500, the pass adds 2000, which is one allocation a line.
        allocated -= allocations;
        state.ResumeTiming();
        for (std::int32_t y = 0; y < kLines; ++y) {
            if (scanner.ReadLine(line.data(), count) != ScanStatus::kOK)
                return state.SkipWithError("no line");
        }
        allocated += allocations;
    }
    scanner.EndScan();
    state.SetItemsProcessed(state.iterations() * kLines);
    state.counters["allocations per line"] =
        static_cast<double>(allocated) / static_cast<double>(state.iterations() * kLines);
}

// Into a ring as long as the scanner's.
void CopyLines(benchmark::State& state) {
    constexpr std::int32_t kRingDepth = 25;
    std::vector<std::uint16_t> source(kLineSamples, 77), ring(kLineSamples * kRingDepth);
    for (auto _ : state) {
        for (std::int32_t y = 0; y < kLines; ++y) {
            std::memcpy(&ring[kLineSamples * (y % kRingDepth)], source.data(), 2 * kLineSamples);
            benchmark::ClobberMemory();
        }
    }
    state.SetItemsProcessed(state.iterations() * kLines);
}

// On the machine's own bus.
void SearchForDevices(benchmark::State& state) {
    for (auto _ : state)
        CDriverDevices::Get().FindDevices(65536);
}

void DrawScene(benchmark::State& state) {
    constexpr int kHeight = 400;
    std::vector<SceneColour> row(6000);
    for (auto _ : state) {
        // The row's position runs from 0 to 399 / 400 = 0.9975, while the second pair is the same
        // for all rows.
        for (int y = 0; y < kHeight; ++y)
            GetDrawnScene()->Render({0, static_cast<float>(y) / kHeight}, {0.00025f, 0}, row);
    }
    state.SetItemsProcessed(state.iterations() * kHeight * std::ssize(row));
}

// The number of passes is fixed because the library would otherwise choose it by the measured
// time, which leaves out the restarts.
BENCHMARK(ReadAndComposeLines)->Unit(benchmark::kMillisecond)->Iterations(10);
BENCHMARK(CopyLines)->Unit(benchmark::kMillisecond);
BENCHMARK(SearchForDevices)->Unit(benchmark::kMillisecond);
BENCHMARK(DrawScene)->Unit(benchmark::kMillisecond);

}  // namespace

// Replaces the global operator, which is only possible outside a namespace. The default array form
// calls it too, so arrays are counted.
[[gnu::noinline]] void* operator new(std::size_t size) {
    ++allocations;
    // malloc may return null for a size of zero, which would look like a failure here, so at least
    // one byte is asked for.
    if (void* memory = std::malloc(std::max<std::size_t>(size, 1))) return memory;
    throw std::bad_alloc();
}
// Has to match the malloc above.
[[gnu::noinline]] void operator delete(void* memory) noexcept {
    std::free(memory);
}
// The form the compiler may call when it knows the size; it has to free in the same way.
[[gnu::noinline]] void operator delete(void* memory, std::size_t) noexcept {
    std::free(memory);
}
