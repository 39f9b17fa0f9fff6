/*
 * Three readers turn stored streams into a gain map, a dark table and a column list, and answer
 * false for input they can't use. The two table readers first check a header through IsRecordFor
 * and then read the whole record into the caller's buffer. The gain map has to be read before the
 * dark table, because levelling skips pixels of too low a gain and writes new zeros into the same
 * map. The column list takes its own path and is left empty, at the right width, when no coder can
 * be made.
 */
#include "engine/rawprocessing/calibrating/calibration_tables.h"

#include <exception>

#include "engine/foundation/archives/key_coder.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/threads/progress.h"
#include "engine/rawprocessing/corrections/column_correction.h"
#include "engine/rawprocessing/moments.h"
#include "engine/rawprocessing/records/ccd_calibration.h"
#include "engine/rawprocessing/records/color_calibration.h"

namespace {

constexpr std::int64_t kShortestRecordFile = 20000000;

// Reads the header alone.
template <class Record>
bool IsRecordFor(CStream* stream, const RawFrame& frame) {
    if (!stream || !stream->IsOK() || stream->GetSize() < kShortestRecordFile) return false;
    Record record;
    stream->Seek(0);
    const bool valid = record.Read(*stream);
    // Rewinds, since the callers read the same stream again from the header on.
    stream->Seek(0);
    return valid && record.GetHeader().width == frame.width && record.GetHeader().height == frame.height;
}

// The level is the mean of the good pixels in the last five rows.
bool LevelDarkTable(const RawFrame& frame, std::span<std::uint16_t> darkTable,
                    std::span<std::uint16_t> gainMap, CProgress* progress) {
    constexpr std::int32_t hotLevel = 5500;
    // The picture of the short sensor ends early, but its tables don't.
    const std::int32_t endRow = frame.height - std::min(frame.bottomMargin, 6);
    // A ring: row % 5 overwrites the oldest entry, so row 12 replaces row 7. The first rows have
    // fewer than five entries to go by.
    std::array<Moments, 5> rows;
    std::int32_t mean = 0;
    for (std::int32_t row = frame.topMargin; row < endRow; ++row) {
        if (row % 100 == 0 && !ReportFraction(progress, 0.5 + 0.5 * row / frame.height)) return false;
        std::uint16_t* dark = &darkTable[frame.RowStart(row)];
        std::uint16_t* gains = &gainMap[frame.RowStart(row)];
        Moments own;
        for (std::int32_t column = frame.leftMargin; column < frame.EndColumn(); ++column) {
            // This row's pixels are measured before the loop below can zero their gains, so an
            // outlier found now still counts in its own mean.
            if (gains[column] >= CY58_CCDCalibration::kLowestGain) own.Add(dark[column]);
        }
        rows[row % rows.size()] = own;
        Moments window;
        for (const Moments& part : rows) {
            window.Add(part);
        }
        // With no good pixel in the window, the mean of the row before stays in use.
        if (window.count > 0) mean = static_cast<std::int32_t>(window.Mean());

        for (std::int32_t column = frame.leftMargin; column < frame.EndColumn(); ++column) {
            const std::int32_t difference = dark[column] - mean;
            // Negative differences are kept in two's complement: 1197 under a mean of 1200 is
            // stored as 65533 and must be read back as signed.
            dark[column] = static_cast<std::uint16_t>(std::clamp(difference, -32768, 32767));
            if (std::abs(difference) >= hotLevel) gains[column] = 0;
        }
    }
    return true;
}

}  // namespace

bool ReportFraction(CProgress* progress, double fraction) {
    if (!progress) return true;
    progress->SetFraction(fraction);
    return !progress->CheckCancel();
}

bool ReadGainMap(CStream* stream, const RawFrame& frame, std::span<std::uint16_t> gainMap,
                 CY58_CCDCalibration& record) {
    record.SetData(gainMap);
    return IsRecordFor<CY58_CCDCalibration>(stream, frame) && record.Read(*stream);
}

bool ReadDarkTable(CStream* stream, const RawFrame& frame, std::span<std::uint16_t> darkTable,
                   std::span<std::uint16_t> gainMap, CY58_ColorCalibration& record, CProgress* progress) {
    record.SetTableBuffer(darkTable);
    if (!IsRecordFor<CY58_ColorCalibration>(stream, frame) || !record.Read(*stream)) return false;
    if (!record.ExpandTable() || !ReportFraction(progress, 0.5)) return false;
    // A table flagged as levelled is taken as it is, and then the gain map gets no new defects.
    return record.GetHeader().flags & CY58_ColorCalibration::kTableLevelled ||
           LevelDarkTable(frame, darkTable, gainMap, progress);
}

bool ReadColumnList(CStream* stream, std::int32_t width, CColumnCorrection& columns) {
    std::unique_ptr<CKeyCoder> coder;
    try {
        const std::int64_t size = stream && stream->IsOK() ? stream->GetSize() : 0;
        if (size > 0 && size <= INT32_MAX) {
            stream->Seek(0);
            coder = gStreamFactory->CreateKeyCoder(stream, static_cast<std::int32_t>(size));
        }
    } catch (const std::exception&) {
        // The list is learnt anew.
    }
    // The order matters: old entries go first, then the width is set, and the stored list is read
    // last.
    if (!coder) columns.Reset();
    if (columns.GetWidth() != width) columns.SetWidth(width);
    if (coder) columns.ReadTagged(*coder);
    return coder != nullptr;
}
