#pragma once

// The messages, states and small records that the preview window exchanges with its neighbours.

#include <cstdint>

constexpr unsigned kSaveButton = 2023;
constexpr unsigned kCaptureButton = 2024;

// Posted or sent to the preview window.
enum FormMessage : unsigned {
    // From the browser: show its first selected image.
    kMessageOpenSelection = 30300,
    // Delete the files of the browser's work list for good; with lParam not 0 they are gone already.
    kMessageDeleteFiles = 30302,
    kMessageProcessFiles = 30303,
    // wParam is the window that owns the dialogs.
    kMessageSaveFiles = 30304,
    kMessageImagesModified = 30306,
    kMessageFileRenamed = 30307,
    kMessageRefreshCurrentIcon = 30308,
    // For both, lParam is the index of a setting.
    kMessageNewImage = 30309,
    kMessageFollowSetup = 30310,
    kMessageSettingsChanged = 30311,
    kMessageRefreshBrowser = 30313,
    // wParam is the browser window.
    kMessagePurgeMissingImages = 30314,
    kMessagePropertiesClosed = 30316,
    // The system has another colour profile for the current device.
    kMessageDeviceProfileChanged = 30317,
    kMessageBringToFront = 30319,
    // wParam not 0: also the resolution.
    kMessageOutputPageChanged = 30320,
    kMessageRecycleFiles = 30321,
    // Those of the work that is done between messages.
    kMessageShowNotices = 30322,
    // wParam is the slider.
    kMessageOverlayOpacity = 30331,
    // Open the file that waits in GetPendingFilePath().
    kMessageOpenPendingFile = 30332,
};

enum FormState : std::uint32_t {
    // No status messages and no decorations in the picture.
    kStateScanningToRawFiles = 1 << 16,
    // An image or a setup list is being switched: no preview updates.
    kStateSwitching = 1 << 23,
    kStateKeepCrop = 1 << 24,
    // The setup combo must be refilled at the next reload of the setup list.
    kStateRefillSetups = 1 << 27,
    // No refit, no preview updates and no high-resolution regions.
    kStateKeepView = 1 << 28,
};

// Where the last image came from.
enum class ScanKind : std::int32_t {
    kNone = 0,
    kRawFiles = 0x10000,
    kPreview = 0x20000,
    kFinalScan = 0x40000,
    kOpenedFile = 0x400000,
};

// Setup ids from here on are the settings of the current capture, in their order.
constexpr std::int32_t kFirstControllerSetupId = 501;

// What remote clients are told of a capture or scan. A scanner's status is added to the last one.
constexpr std::int32_t kCaptureErrorFailed = 132;
constexpr std::int32_t kCaptureErrorNoCameraModel = 133;
constexpr std::int32_t kCaptureErrorScanner = 809;

struct CameraBackState {
    bool controllerIdentified = false;
    bool bodyConnected = false;
};

struct CameraLinkState {
    std::int32_t status = 1;
    std::int32_t linkKind = 0;
    std::int32_t bodyCode = 99;
};
