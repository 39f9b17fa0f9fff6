// Which ways to reach devices this system has: the ASPI library, or the scanner driver's ports. Main thread
// only.
#pragma once

#include <cstdint>

struct AspiRequestBlock;

// The values of the debug option scsiProtocol.
enum ScsiAccessKind : std::int32_t { kScsiAccessAspi = 1, kScsiAccessDriver = 2 };

// Decides by the system's kind, once.
void InitAccessModes();
// For tests: decides anew, as on a system of this kind.
void InitAccessModesFor(std::int32_t systemKind);
std::int32_t GetAccessSystemKind();

bool IsASPIAllowed();
bool IsASPIRequired();
// The driver for SCSI devices, and the driver at all.
bool CanRunIOCTL();
bool CanRunFirewire();

// Notes in the debug options which access is available and is to be used.
void SelectScsiAccessKind();

// A library that isn't required may be missing: that is Ok too.
enum class [[nodiscard]] AspiLoadResult : std::int16_t{Ok = 0, NotLoaded = 1, NotWorking = 2};
AspiLoadResult LoadASPI();
bool IsASPILoaded();
void FreeASPI();
// The first user loads the library where it is required.
void AddASPIUser();
void RemoveASPIUser();
// Returns the number of host adapters. Where that is 0, later calls assume one.
std::int32_t TakeHostAdapterCount();
// Returns the request's status: 0 while the library works on it.
std::uint8_t SendASPICommand(AspiRequestBlock& block);
