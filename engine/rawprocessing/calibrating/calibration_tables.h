// From the two calibration files of a bank back to the tables that the correction reads. Streams may be null.
// A file of another sensor is refused, and fills nothing.
#pragma once

#include <cstdint>
#include <span>

#include "engine/rawprocessing/raw_frame.h"

class CColumnCorrection;
class CProgress;
class CStream;
class CY58_CCDCalibration;
class CY58_ColorCalibration;

bool ReadGainMap(CStream* stream, const RawFrame& frame, std::span<std::uint16_t> gainMap,
                 CY58_CCDCalibration& record);
// Leaves each pixel's difference from the level of the rows around it, and marks those that are far off as
// defects. The progress may be null; it gets the second half. False on cancel too.
bool ReadDarkTable(CStream* stream, const RawFrame& frame, std::span<std::uint16_t> darkTable,
                   std::span<std::uint16_t> gainMap, CY58_ColorCalibration& record, CProgress* progress);
// Without a readable file the list is emptied, since it may be another back's.
bool ReadColumnList(CStream* stream, std::int32_t width, CColumnCorrection& columns);

// The progress may be null. False on cancel.
bool ReportFraction(CProgress* progress, double fraction);
