#pragma once

// The floating windows that the application owns, one line of a table each. The line is all that CToolWindows
// needs to create, show, arrange and store a window.

#include <cstdint>
#include <memory>
#include <span>

#include "Win/Source/preview/controls/tool_buttons.h"
#include "Win/Source/tools/tool_kind.h"

class CPreview;
class CToolManager;
class CToolWindow;

// The values are the numbers under which the preferences keep the windows' states.
enum class ToolWindowId : std::int32_t {
    Gradation = 1,
    Histogram = 2,
    ColorCorrection = 3,
    Texture = 4,
    Detail = 5,
    BatchScan = 6,
    Exposure = 7,
    Browser = 8,
    ColorInfo = 9,
    LiveVideo = 10,
    LiveVideoDetail = 11,
    Import = 14,
    Tasks = 16,
    CustomFrames = 18,
    ScanQvx = 20,
};

enum ToolWindowFlag : std::uint32_t {
    // Its size is restored with its place.
    kToolResizable = 1 << 0,
    // It has a lower part that the user can fold away.
    kToolCollapsible = 1 << 1,
    // It is closed at every start, and closed before its state is stored.
    kToolStartsHidden = 1 << 2,
    // "Hide Tools" hides it.
    kToolHides = 1 << 3,
    // Its command brings it to the front when another tool window is there, in place of hiding it.
    kToolRaises = 1 << 4,
    // It shows the current correction, and is told when that changes.
    kToolFollowsImage = 1 << 5,
    // It belongs to the work with one kind of device.
    kToolForScanner = 1 << 6,
    kToolForCamera = 1 << 7,
    // It is there while the next or the shown picture is a capture, and returns with it.
    kToolNeedsCapture = 1 << 8,
    // It shows running work and can stop it, and so stays enabled meanwhile.
    kToolWatchesWork = 1 << 9,
};

enum class ToolCreation { AtStart, InCameraMode, OnFirstUse };

constexpr ToolButton kNoToolButton{-1};

struct ToolWindowEntry {
    // Returns the object with its window created from the entry's template, and tied to what it shows.
    using Maker = std::unique_ptr<CToolWindow> (*)(const ToolWindowEntry&, CToolManager*, CPreview*);

    ToolWindowId id;
    // Null while the window's class does not exist.
    Maker make;
    ToolCreation creation;
    unsigned templateId;
    // Shows and hides it; 0 for none.
    unsigned command;
    // The form's button that is checked while the window is open.
    ToolButton button;
    // The splash window's text while it is created; 0 for none.
    std::int32_t splashText;
    std::uint32_t flags;

    bool Has(ToolWindowFlag flag) const { return (flags & flag) != 0; }
};

// The maker for a window that is constructed like CToolWindow and finds all else through the application.
template <class Window>
std::unique_ptr<CToolWindow> MakeToolWindow(const ToolWindowEntry& entry, CToolManager* tools,
                                            CPreview* view) {
    auto window = std::make_unique<Window>(tools, view, static_cast<ToolKind>(entry.button));
    window->Create(entry.templateId, nullptr);
    return window;
}

// In the order of creation.
std::span<const ToolWindowEntry> GetToolWindowTable();
