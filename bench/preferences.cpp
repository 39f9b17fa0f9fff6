// The preferences as they are loaded at the program's start, from both forms, and saved at its end.

#include <benchmark/benchmark.h>

#include <cstdlib>

#include "Win/Cross/Source/settings/preferences_pc.h"
#include "platform/base/file_system.h"
#include "tests/platform/base/temporary_folder.h"

namespace {

// A user of our own, whose settings lie in a temporary folder.
class Settings {
public:
    Settings() {
        setenv("HOME", m_folder.Host("").c_str(), 1);
        setenv("XDG_CONFIG_HOME", m_folder.Host("config").c_str(), 1);
        CFileSpec::SetPathSeparator('\\');
        CPreferencesPC().SavePreferences();
    }

private:
    TemporaryFolder m_folder;
};

void UseSettings() {
    static const Settings settings;
}

void Load(benchmark::State& state) {
    UseSettings();
    const bool keyed = state.range(0) != 0;
    if (!keyed) DeleteFile(CPreferencesPC::GetPrefPath(true));
    for (auto step : state) {
        CPreferencesPC preferences;
        benchmark::DoNotOptimize(preferences.GetQvxMaxSize());
    }
}
BENCHMARK(Load)->ArgName("keyed")->Arg(1)->Arg(0)->Unit(benchmark::kMicrosecond);

void Save(benchmark::State& state) {
    UseSettings();
    CPreferencesPC preferences;
    for (auto step : state)
        benchmark::DoNotOptimize(preferences.SavePreferences());
}
BENCHMARK(Save)->Unit(benchmark::kMicrosecond);

}  // namespace
