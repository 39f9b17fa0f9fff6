// The preferences as they are loaded at the program's start, from both forms, and saved at its end.

#include <benchmark/benchmark.h>

#include <filesystem>

#include "Win/Cross/Source/preferences_pc.h"
#include "platform/base/file_system.h"
#include "tests/platform/base/temporary_folder.h"
#include "tests/support/engine/application_stand_in.h"

namespace {

class Settings {
public:
    Settings() {
        CFileSpec::SetPathSeparator('\\');
        GetApplicationStandIn().settingsFolder.SetPath(m_folder.Program("").String());
        GetApplicationStandIn().applicationFolder.SetPath(m_folder.Program("").String());
        CPreferencesPC().SavePreferences();
    }

private:
    TemporaryFolder m_folder;
};

void Load(benchmark::State& state) {
    const Settings settings;
    const bool keyed = state.range(0) != 0;
    if (!keyed) DeleteFile(CPreferencesPC::GetPrefPath(true));
    for (auto step : state) {
        CPreferencesPC preferences;
        benchmark::DoNotOptimize(preferences.GetQvxMaxSize());
    }
}
BENCHMARK(Load)->ArgName("keyed")->Arg(1)->Arg(0)->Unit(benchmark::kMicrosecond);

void Save(benchmark::State& state) {
    const Settings settings;
    CPreferencesPC preferences;
    for (auto step : state)
        benchmark::DoNotOptimize(preferences.SavePreferences());
}
BENCHMARK(Save)->Unit(benchmark::kMicrosecond);

}  // namespace
