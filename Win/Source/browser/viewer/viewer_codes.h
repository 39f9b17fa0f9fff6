#pragma once

// The numbers through which a thumbnail viewer and the window around it talk.

#include <cstdint>

#include "platform/window/messages/message.h"

// The icon size, and the sort order; the numbers are those of the preferences.
enum class IconSize : std::int32_t { kSmall = 0, kMedium = 1, kLarge = 2 };
enum class IconSortType : std::int32_t {
    kDateAscending = 0,
    kDateDescending = 1,
    kNameAscending = 2,
    kNameDescending = 3,
};
enum class PrintScope : std::int32_t { kSelected = -1, kAll = -2 };

namespace Viewer {

// Sent to the window. wParam is the viewer, lParam the icon for the direction button.
constexpr UINT kMessageSortChanged = 30315;
// Sent to the window before the context menu opens. wParam is the CMenu, lParam the clicked index. The chosen
// command then comes as WM_RBUTTONDOWN, with the viewer as wParam and the command as lParam.
constexpr UINT kMessageUpdateContextMenu = 30330;
// The window posts this to itself.
constexpr UINT kMessageSearch = 30335;
constexpr UINT kMessageAskForFolder = 30336;
// Sent to the window after a shot.
constexpr UINT kMessageLateLocation = 30337;
// The field for names posts this to itself.
constexpr UINT kMessageNameRead = 30334;
// The viewer posts these to itself.
constexpr UINT kMessageListUpdated = 38217;
constexpr UINT kMessageLateClicks = 38218;

// The window's controls that the viewer reads or sets. A window need not have them all.
enum Control : UINT {
    kDeleteButton = 1004,
    kShowButton = 1005,
    kSaveOrLoadButton = 1006,
    kUpdateButton = 1008,
    kNewImageNameEdit = 1012,
    kSortCombo = 1018,
    kApprovalSortCheck = 1020,
    kSizeCombo = 1021,
    kApproveButton = 1382,
    kModifyButton = 1731,
    kPropertiesButton = 1825,
    kIncludeTransferredCheck = 1856,
    kLocationCombo = 1969,
    kPrintButton = 32811,
};

// The commands of the context menus.
enum Command : std::int32_t {
    kFirstPreset = 13525,
    kLastPreset = 16024,
    kPrintAll = 32814,
    kPrintSelected = 32815,
    kDelete = 32878,
    kCreatePreset = 32882,
    kProperties = 32961,
    kApprove = 32962,
    kProcess = 32963,
    kUnprocess = 32964,
    kModify = 32965,
    kSave = 32999,
    kShow = 33500,
    kLoad = 33501,
    kUpdate = 33503,
    kPrintSetup = 57606,
};

}  // namespace Viewer
