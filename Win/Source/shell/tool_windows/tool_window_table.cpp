#include "Win/Source/shell/tool_windows/tool_window_table.h"

namespace {

using Id = ToolWindowId;
using enum ToolCreation;

constexpr std::uint32_t kAdjusts = kToolHides | kToolFollowsImage;
constexpr std::uint32_t kList = kToolResizable | kToolRaises;

// PENDING(tools), PENDING(browser), PENDING(setups): a window comes into the program when its line names a
// maker, usually MakeToolWindow<CHistogramWindow>. Until then its command is grey.
// Columns: window, maker, when, dialog template, command, button, splash text, flags.
// clang-format off
constexpr ToolWindowEntry kToolWindows[] = {
    {Id::Detail,          nullptr, AtStart,      2027, 32987, ToolKind::Detail,          41583, kToolHides | kToolResizable | kToolCollapsible},
    {Id::BatchScan,       nullptr, AtStart,       137, 32988, ToolKind::BatchScan,           0, kToolHides | kToolForScanner},
    {Id::ColorCorrection, nullptr, AtStart,       134, 32985, ToolKind::ColorCorrection, 41586, kAdjusts},
    {Id::Gradation,       nullptr, AtStart,       132, 32984, ToolKind::Gradation,       41585, kAdjusts | kToolCollapsible},
    {Id::Histogram,       nullptr, AtStart,       133, 33416, ToolKind::Histogram,       41584, kAdjusts | kToolCollapsible},
    {Id::Texture,         nullptr, AtStart,       135, 32986, ToolKind::Texture,         41582, kAdjusts},
    {Id::Browser,         nullptr, AtStart,       131, 32990, ToolKind::None,            41581, kList},
    {Id::Exposure,        nullptr, AtStart,       188, 32989, ToolKind::Exposure,        41580, kAdjusts | kToolCollapsible | kToolForCamera | kToolNeedsCapture},
    {Id::ColorInfo,       nullptr, AtStart,       187, 32991, ToolKind::ColorInfo,       41579, kToolHides | kToolCollapsible},
    {Id::CustomFrames,    nullptr, AtStart,       376,     0, ToolKind::None,            41730, kToolResizable | kToolStartsHidden | kToolForScanner},
    {Id::ScanQvx,         nullptr, AtStart,       502, 33032, ToolKind::None,            44190, kList | kToolStartsHidden | kToolForScanner},
    {Id::Tasks,           nullptr, AtStart,       437, 32992, ToolKind::None,            41872, kList | kToolStartsHidden},
    {Id::LiveVideo,       nullptr, InCameraMode,  315,     0, ToolKind::None,            41577, kToolStartsHidden},
    {Id::LiveVideoDetail, nullptr, InCameraMode,  316,     0, ToolKind::None,                0, kToolStartsHidden},
    {Id::Import,          nullptr, OnFirstUse,   2028, 33051, ToolKind::None,                0, kList | kToolForCamera},
};
// clang-format on

}  // namespace

std::span<const ToolWindowEntry> GetToolWindowTable() {
    return kToolWindows;
}
