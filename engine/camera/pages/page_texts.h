// The names of the codes in mode pages, as the diagnostics print them. A code without a name gives its
// number.
#pragma once

#include <cstdint>
#include <string>

std::string GetAdapterText(std::int32_t adapter);
std::string GetCCDTypeText(std::int32_t type);
std::string GetIRFilterText(std::int32_t filter);
std::string GetCameraBodyText(std::int32_t body);
std::string GetSlotStateText(std::int32_t state);
std::string GetSequenceTypeText(std::int32_t type);
