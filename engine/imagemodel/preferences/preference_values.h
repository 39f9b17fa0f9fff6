#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "engine/foundation/application/window_state.h"
#include "engine/foundation/devices/device_id.h"
#include "engine/foundation/pixels/rgb_pixel.h"
#include "engine/foundation/streams/file_spec.h"
#include "engine/imagemodel/color_services.h"
#include "engine/imagemodel/neutralization.h"

inline constexpr std::int32_t kWindowStateCount = 22;
inline constexpr std::int32_t kMotorPositionCount = 20;
// Of RGB, CMYK and grey.
inline constexpr const char* kDefaultProfileKeys[] = {kDefaultRGBKey, kDefaultCMYKKey, kDefaultGrayKey};

// Whose the current image's correction and description are. Files of older versions don't tell.
enum class SettingsOwner : std::int32_t { kUnknown = 0, kScanner = 1, kCamera = 2, kStoredImage = 3 };

// For the texts of a new picture.
struct Credits {
    std::string byline;
    std::string copyright;
    bool operator==(const Credits&) const = default;
};

// The user's settings as they are stored, each with the value that it has before anybody chose another one.
struct PreferenceValues {
    std::array<CWindowState, kWindowStateCount> windowStates = DefaultWindowStates();

    // The application that opens saved images.
    CFileSpec linkToApp;
    bool useLink = false;

    SettingsOwner settingsOwner = SettingsOwner::kUnknown;

    // The current setup, then the three custom ones.
    std::array<std::string, 4> setupNames;
    std::array<bool, 4> setupIsUserDefined{};

    // Positions of the scanner's motors.
    std::array<std::int32_t, kMotorPositionCount> opticPos{};
    std::array<std::int32_t, kMotorPositionCount> ccdPos{};
    std::array<std::int32_t, kMotorPositionCount> drumPos{};
    std::uint16_t powerOff = 0;
    std::uint16_t lightOff = 0;
    bool useExternalWhiteCalibration = true;
    bool useCCDCalibration = true;
    std::int32_t lastScannerValue = 0;

    bool previewBatch = false;
    // Half the side of the square that a read-out of pixels averages.
    std::int8_t pickerSize = 2;
    bool autoAuto = false;

    // 99 stands for no camera body.
    std::int32_t cameraType = 99;
    std::uint16_t flashDelay = 5;
    // For the camera types from 99 on; -1 where none was set.
    std::array<std::int16_t, 25> flashDelays = DefaultFlashDelays();
    CBackSettings ofBack;
    std::vector<CBackSettings> ofOtherBacks;
    // By the serial number of the back.
    std::map<std::int32_t, std::int32_t> isoOfDisplays;
    // Those which the input profiles in use are for: a scanner, and a camera back.
    std::array<std::string, 2> devicesOfProfiles;
    // What other devices had last, by their names.
    std::map<std::string, std::string> profilesOfDevices;
    std::int32_t liveVideoAperture = 9;
    bool controlCamera = true;
    bool saveProcessedData = false;
    std::vector<CNeutralization> neutralizations;

    // The thumbnail browser; "HW" stands for its window onto the images inside a camera back.
    std::int32_t iconSize = 0;
    std::int32_t hwIconSize = 0;
    std::int32_t iconOrdering = 0;
    std::int32_t hwIconOrdering = 0;
    std::int32_t hwIconFlag = 1;
    bool sortByApproval = false;
    bool hwSortByApproval = false;
    std::string iconFileName;
    CFileSpec iconFolder;

    CDeviceID selectedDevice;

    CRGBPixel gridColor{3200, 3200, 3200};
    std::int16_t gridLines = 8;
    CRGBPixel cropMaskColor{63736, 63736, 63736};
    std::int16_t gradationLines = 4;
    // 0 for inches.
    std::int32_t measureUnit = 0;
    // A typed width or height then scales the output, and keeps its shape.
    bool sizeLocked = true;
    std::int32_t processWorkflow = 1;
    bool useMonitorFeedback = false;

    // RGB, CMYK, grey.
    std::array<CFileSpec, 3> defaultOutProfiles = DefaultOutProfiles();
    // Of all three kinds.
    std::vector<CFileSpec> formerOutProfiles;
    bool showAllOutputProfiles = false;
    std::int16_t jpegQuality = -1;

    std::string byline;
    std::string copyright;
    // Old slides have another author than what is photographed beside them.
    std::optional<Credits> creditsOfScans;

    std::int16_t lastRecent = -1;
    std::int16_t lastRecentImport = -1;

    // Scans into raw files and batches.
    bool autoFrame = true;
    std::int16_t qvxDPIResize = 100;
    std::int32_t qvxMaxSize = 1000;
    std::int32_t cropOption = 0;
    std::int32_t filmTypeOption = 0;
    std::uint8_t feederFromPosition = 1;
    std::uint8_t feederToPosition = 0;
    bool feederStickToCurrPos = false;
    bool autoLevels = true;
    // 255 for none.
    std::uint8_t useCurrentSetupForQvx = 255;
    CFileSpec jobFolder;
    std::string jobName;

    // The order system.
    std::string briselCustomerID;
    std::int32_t briselJobID = 0;

private:
    static std::array<CWindowState, kWindowStateCount> DefaultWindowStates();
    static std::array<std::int16_t, 25> DefaultFlashDelays();
    static std::array<CFileSpec, 3> DefaultOutProfiles();
};
