#pragma once

// The commands of the main menu and its shortcuts, beside the standard ones (ID_...). Those that show and
// hide tool windows are in the table of these windows.
enum Command : unsigned {
    kCommandCapture = 32958,
    kCommandSave = 32959,
    kCommandCloseWindow = 33038,
    kCommandDelete = 33050,
    kCommandProperties = 32961,

    kCommandDeselect = 33029,
    kCommandSetup = 32789,
    kCommandPreferences = 32960,

    kCommandApprove = 32962,
    kCommandCreatePreset = 32882,
    kCommandProcess = 32963,
    kCommandUnprocess = 32964,
    kCommandModify = 32965,
    kCommandAutoCorrections = 33420,
    kCommandReloadCorrections = 33421,

    kCommandHideTools = 32966,
    kCommandGrid = 32967,
    kCommandOverlay = 32968,
    kCommandCropMask = 32969,
    kCommandSoftProof = 32970,
    kCommandNextImage = 32971,
    kCommandPreviousImage = 32972,
    kCommandRotateClockwise = 32973,
    kCommandRotateCounterClockwise = 32974,
    kCommandMirror = 32975,
    kCommandZoomOut = 32976,
    kCommandZoomIn = 32977,
    kCommandFitToWindow = 32978,
    kCommandZoom100 = 32979,

    kCommandDevices = 32797,
    kCommandServerSetup = 32993,
    kCommandFocusCalibration = 32980,
    kCommandWhiteCalibration = 32981,
    kCommandSystemUpgrade = 33058,
    kCommandFeeder = 33055,

    kCommandLiveVideo = 32799,
    kCommandImport = 33051,
    kCommandRearrangeAll = 33417,
    kCommandScsiDebug = 32788,

    // The service menu; each is also the number of its text.
    kCommandCcdCalibration = 41665,
    kCommandMonitorWindow = 41666,
    kCommandMotorPositions = 41667,
    kCommandPositions = 41668,
    kCommandScannerInfo = 41669,
    kCommandRamTest = 41670,
    kCommandHardwareTest = 41845,
};
