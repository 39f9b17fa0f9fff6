#pragma once

// Names and texts that several parts of the system must agree on.

// Settings files in the user's settings folder: the debug switches, and the remote-control server's.
inline constexpr const char* kDebugIniFileName = "QZ.ini";
inline constexpr const char* kRemoteServerIniFileName = "QZRPServer.ini";

// A second instance of the program hands its file over to the first one with the message of this name.
inline constexpr const char* kInstanceMessageName = "{7C2E5B10-93D4-4F6A-8A51-2D0B6E94C3F7-QZADV}";

inline constexpr const char* kDefaultRGBProfileName = "adobe rgb (1998)";
inline constexpr const char* kTemporaryFilePattern = "*temp*";
inline constexpr const char* kTemporaryFolderPattern = "*temp*\\";
inline constexpr const char* kSnapshotExtension = "jpg";
inline constexpr const char* kBrowserFileExtension = "ibb";
inline constexpr const char* kMinusInfinityText = "-oo";

// How menus name the keys that call their items.
inline constexpr const char* kCtrlKeyName = "Ctrl";
inline constexpr const char* kAltKeyName = "Alt";
inline constexpr const char* kShiftKeyName = "Shift";
inline constexpr const char* kCtrlShiftLLabel = "\tCtrl+Shift+L";
inline constexpr const char* kCtrlShiftOLabel = "\tCtrl+Shift+O";

// Marks in the thumbnail browser's texts; the first one stands for a flagged image.
inline constexpr const char* kBrowserFlagTexts[] = {"<D!>", "<!-!>", "<D!>==="};

// How far, in pixels, a position in the preview window may lie beside what it means: a border of 7 less 2.
inline constexpr int kPreviewPositionTolerance = 7 - 2;
