#pragma once

// The numbers of the controls on the preview window's form. Its two large buttons are in form_codes.h.

namespace FormItem {

enum : unsigned {
    kSetupCombo = 1014,
    kSetupChanged = 1378,
    kTypeLabel = 1311,
    kTypeCombo = 1004,
    kAutoFrame = 1376,

    kViewHeading = 1444,
    kCropTool = 2020,
    kRotateLeft = 1067,
    kRotateRight = 32921,
    kMirror = 1078,
    kOrientation = 1227,
    kPreviousImage = 32925,
    kNextImage = 32924,
    kZoomOut = 1023,
    kZoomIn = 1024,
    kFitToWindow = 1025,
    kZoomLabel = 2027,
    kMaximize = 1379,
    kLockPanel = 2008,
    kGrid = 2032,
    kCropMask = 32923,
    kOverlay = 32927,
    kOverlayOpacity = 2075,

    kCorrectionsHeading = 1445,
    kAutoCorrections = 1003,
    kReloadCorrections = 1045,
    kNeutralPicker = 1735,

    kOutputHeading = 1446,
    kModeCombo = 1006,
    kWidth = 1015,
    kWidthUnit = 1050,
    kHeight = 1007,
    kHeightUnit = 1051,
    kSizeLock = 2019,
    kZoom = 1008,
    kResolution = 1009,
    kFileSize = 1150,
    kAutoFocus = 1373,
    kFocusMeter = 1375,
    kFocusLabel = 1377,

    kExposureMeter = 1259,
    kColorReadout = 1277,
    kPicture = 1032,

    // Hidden; they stand for commands.
    kCustomFrames = 1752,
    kImport = 32928,
};

}  // namespace FormItem
