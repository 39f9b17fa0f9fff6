#pragma once

#include <cstdint>
#include <functional>

class CICMColorManager;

// A worker's procedure: looks every ten seconds which colour profile the system has for the current device,
// and tells when it is another one. It runs until its thread shall stop or the program ends. While isIdle
// returns no, it leaves the system alone.
std::uint32_t PollDeviceProfile(CICMColorManager& colorManager, const std::function<bool()>& isIdle,
                                const std::function<void()>& profileChanged);
