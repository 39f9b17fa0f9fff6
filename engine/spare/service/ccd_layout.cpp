/*
 * Describes which rows and columns of a sensor readout are image, which are dark or overscan, and
 * where the lit area lies. Of picks a layout by the type of back; the bank and edition layouts
 * start from Plain and then replace its segments and areas. The segment lists drive
 * ReorderReadout, which packs the image to the front of the same samples. Ranges are half open,
 * and segments must ascend without overlap for that packing to work.
 */
#include "engine/spare/service/ccd_layout.h"

#include <stdexcept>

#include "engine/camera/camera.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/rawprocessing/raw_processor.h"

namespace {

std::vector<int> Concatenate(const std::vector<CCDLayout::Segment>& segments) {
    std::vector<int> places;
    for (const auto& [first, end] : segments) {
        for (int place = first; place < end; ++place)
            places.push_back(place);
    }
    return places;
}

void DefineAreas(CCDLayout& layout, const SensorRect& lit, CCDLayout::Segment darkRows,
                 CCDLayout::Segment darkColumns) {
    const SensorRect& active = layout.active;
    // Divides before doubling, so the offset is even and both halves start on the same row parity:
    // a height of 4082 gives 1020 * 2 = 2040.
    const int middle = active.top + active.Height() / 4 * 2;
    layout.areas = {{SensorArea::kDarkRows, active.Rows(darkRows.first, darkRows.end)},
                    {SensorArea::kCrosstalk, lit},
                    {SensorArea::kHorizontalOverscan, active.Columns(lit.right, layout.width)},
                    {SensorArea::kVerticalOverscan, active.Rows(lit.bottom, layout.height)},
                    {SensorArea::kNear, active.Rows(active.top, middle)},
                    {SensorArea::kAway, active.Rows(middle, active.bottom)},
                    {SensorArea::kDarkColumns, active.Columns(darkColumns.first, darkColumns.end)}};
}

}  // namespace

CCDLayout CCDLayout::Of(const CCamera& camera) {
    if (!camera.GetRawProcessor()) throw std::invalid_argument("The camera has no sensor yet.");
    const RawFrame& frame = camera.GetRawProcessor()->GetFrame();
    const CCameraBackProtocol& back = *camera.GetProtocol();
    if (back.GetBackType() == BackType::kEdition)
        return OfEditionBack(frame.ActiveWidth(), frame.ActiveHeight());
    if (back.GetBackType() == BackType::kBank) return OfBankBack(frame.ActiveWidth(), frame.ActiveHeight());
    CCDLayout layout = Plain(frame.width, frame.height,
                             {frame.leftMargin, frame.topMargin, frame.EndColumn(), frame.EndRow()});
    // The one variant excepted here keeps the default pitch of 0.009.
    if (back.GetVariantCode() != kSensorOld16M) layout.pixelPitch = 0.012;
    return layout;
}

// Row 0 is left out of the dark rows. One segment per direction covers the whole readout, so
// reordering leaves every sample in place.
CCDLayout CCDLayout::Plain(int width, int height, const SensorRect& active) {
    return {.width = width,
            .height = height,
            .active = active,
            .areas = {{SensorArea::kDarkRows, active.Rows(1, active.top)}},
            .rowSegments = {{0, height}},
            .columnSegments = {{0, width}}};
}

CCDLayout CCDLayout::OfBankBack(int activeWidth, int activeHeight) {
    const SensorRect active{37, 28, 37 + activeWidth, 28 + activeHeight};
    CCDLayout layout =
        Plain(active.right + 21, active.bottom + (activeHeight > activeWidth ? 23 : 22), active);
    // Six dark rows go ahead of the active ones and 4 more rows follow them, so an active height
    // of 4080 gives 4090 image rows.
    layout.rowSegments = {{10, 16}, {active.top, active.bottom + 4}};
    layout.columnSegments = {{24, 27}, {active.left, active.right}, {active.right + 10, active.right + 17}};
    DefineAreas(layout, active, layout.rowSegments.front(), layout.columnSegments.back());
    return layout;
}

CCDLayout CCDLayout::OfEditionBack(int activeWidth, int activeHeight) {
    const SensorRect active{64, 48, 64 + activeWidth, 48 + activeHeight};
    CCDLayout layout = Plain(active.right + 72, active.bottom + 52, active);
    layout.rowSegments = {{active.top - 4, active.bottom + 4}};
    layout.columnSegments = {{active.left - 4, active.right + 4}};
    layout.pixelPitch = 0.0068;
    // Light counts as reaching 4 pixels beyond the active area, so the overscans start there and
    // not at its edge.
    DefineAreas(layout, active.Inset(-4, -4), {6, 22}, {active.right + 25, active.right + 44});
    return layout;
}

SensorRect CCDLayout::GetSensorAreaRect(SensorArea area) const {
    const auto found = areas.find(area);
    return found != areas.end() ? found->second : active;
}

std::vector<int> CCDLayout::GetImageRows() const {
    return Concatenate(rowSegments);
}

std::vector<int> CCDLayout::GetImageColumns() const {
    return Concatenate(columnSegments);
}

SensorPlane CCDLayout::ReorderReadout(const SensorPlane& readout) const {
    const std::vector<int> rows = GetImageRows();
    const std::vector<int> columns = GetImageColumns();
    // Writes in place: with ascending segments, the n-th sample written comes from position n or
    // later, so nothing is overwritten before it is read. The readout's own arrangement is lost.
    std::uint16_t* next = readout.samples;
    for (const int y : rows) {
        for (const int x : columns)
            *next++ = readout.At(x, y);
    }
    return {readout.samples, static_cast<int>(columns.size()), static_cast<int>(rows.size())};
}
