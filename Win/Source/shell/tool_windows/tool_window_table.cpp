/*
 * Describes the application's tool windows in one constant table, which CToolWindows walks for its
 * work. Lines are made from top to bottom and destroyed from bottom to top, so a window may refer
 * to those above it. Lookups stop at the first match, so ids and commands other than 0 must be
 * unique. Two lines share the class CIconWindow, which is why windows are found by id and not by
 * type. MakeToolWindow also turns the button column into the window's ToolKind, so a changed
 * button changes how the window is constructed.
 */
#include "Win/Source/shell/tool_windows/tool_window_table.h"

#include "Win/Source/batch/dlg_tool_batch_scan.h"
#include "Win/Source/browser/scan/scan_qvx_window.h"
#include "Win/Source/browser/window/icon_window.h"
#include "Win/Source/setups/frames/frame_window.h"
#include "Win/Source/setups/tasks/task_window.h"
#include "Win/Source/tools/color_correction/color_correction_window.h"
#include "Win/Source/tools/color_info/color_info_window.h"
#include "Win/Source/tools/detail/detail_window.h"
#include "Win/Source/tools/exposure/exposure_window.h"
#include "Win/Source/tools/gradation/gradation_window.h"
#include "Win/Source/tools/histogram/histogram_window.h"
#include "Win/Source/tools/live_video/live_video_detail_window.h"
#include "Win/Source/tools/live_video/live_video_window.h"
#include "Win/Source/tools/texture/texture_window.h"

namespace {

using Id = ToolWindowId;
using enum ToolCreation;

// Flags are single bits that a line may add to: this is 8 + 32 = 40, and Gradation's
// kToolCollapsible makes it 42.
constexpr std::uint32_t kAdjusts = kToolHides | kToolFollowsImage;
// Without kToolHides, so "Hide Tools" leaves these windows open.
constexpr std::uint32_t kList = kToolResizable | kToolRaises;

// Columns: window, maker, when, dialog template, command, button, splash text, flags.
// clang-format off
constexpr ToolWindowEntry kToolWindows[] = {
    {Id::Detail,          MakeToolWindow<TDetailWindow>, AtStart,      2027, 32987, ToolButton::Detail,          41583, kToolHides | kToolResizable | kToolCollapsible},
    {Id::BatchScan,       MakeToolWindow<CDlgToolBatchScan>, AtStart,       137, 32988, ToolButton::BatchScan,           0, kToolHides | kToolResizable | kToolForScanner | kToolWatchesWork},
    {Id::ColorCorrection, MakeToolWindow<CColorCorrectionWindow>, AtStart,       134, 32985, ToolButton::ColorCorrection, 41586, kAdjusts},
    {Id::Gradation,       MakeToolWindow<CGradationWindow>, AtStart,       132, 32984, ToolButton::Gradations,      41585, kAdjusts | kToolCollapsible},
    {Id::Histogram,       MakeToolWindow<CHistogramWindow>, AtStart,       133, 33416, ToolButton::Histogram,       41584, kAdjusts | kToolCollapsible},
    {Id::Texture,         MakeToolWindow<CTextureWindow>, AtStart,       135, 32986, ToolButton::Texture,         41582, kAdjusts},
    {Id::Browser,         MakeToolWindow<CIconWindow>, AtStart,       131, 32990, ToolButton::Thumbnails,      41581, kList},
    {Id::Exposure,        MakeToolWindow<CExposureWindow>, AtStart,       188, 32989, ToolButton::Exposure,        41580, kAdjusts | kToolCollapsible | kToolForCamera | kToolNeedsCapture},
    {Id::ColorInfo,       MakeToolWindow<CColorInfoWindow>, AtStart,       187, 32991, ToolButton::ColorInfo,       41579, kToolHides | kToolCollapsible},
    {Id::CustomFrames,    MakeToolWindow<CFrameWindow>, AtStart,       376,     0, kNoToolButton,               41730, kToolResizable | kToolStartsHidden | kToolForScanner},
    {Id::ScanQvx,         MakeToolWindow<CScanQvxWindow>, AtStart,       502, 33032, ToolButton::ScanToRawFile,   44190, kToolRaises | kToolStartsHidden | kToolForScanner},
    {Id::Tasks,           MakeToolWindow<CTaskWindow>, AtStart,       437, 32992, kNoToolButton,               41872, kList | kToolStartsHidden | kToolWatchesWork},
    {Id::LiveVideo,       MakeToolWindow<CLiveVideoWindow>, InCameraMode,  315,     0, kNoToolButton,               41577, kToolStartsHidden},
    {Id::LiveVideoDetail, MakeToolWindow<CLiveVideoDetailWindow>, InCameraMode,  316,     0, kNoToolButton,                   0, kToolStartsHidden},
    {Id::Import,          MakeToolWindow<CIconWindow>, OnFirstUse,   2028, 33051, ToolButton::Import,              0, kList | kToolForCamera},
};
// clang-format on

}  // namespace

// The entries must keep their addresses while the program runs: CToolWindows notes hidden windows
// by pointers to them, and Toggle removes such a note by comparing the pointers.
std::span<const ToolWindowEntry> GetToolWindowTable() {
    return kToolWindows;
}
