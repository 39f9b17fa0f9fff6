#pragma once

// The controls of the window that scans into raw capture files.

#include "platform/window/window.h"

namespace ScanQvx {

enum Item : UINT {
    kFrame = 2074,
    kCrop = 2043,
    kFilmType = 2038,
    kFirstSetupLabel = 2064,
    kFirstSetup = 2039,
    kSecondSetupLabel = 2065,
    kSecondSetup = 2040,
    kAutoLevels = 2044,
    kAutoFocus = 1011,
    kDestination = 2067,
    kJob = 2071,
    kPercentage = 1007,
    kMaximumSize = 1008,
    kByline = 2041,
    kCopyright = 2042,
    kFeederGroupButton = 2045,
    kUseFeeder = 2046,
    kFromLabel = 2047,
    kFrom = 2051,
    kFromSpin = 2052,
    kToLabel = 2048,
    kTo = 1006,
    kToSpin = 2053,
    kMaintenance = 2141,
    kRollFilmHeader = 2069,
    kForward = 2133,
    kStop = 32928,
    kRewind = 32929,
    kScan = 2142,
};

enum Group : int { kDestinationGroup, kSizeGroup, kIptcGroup, kFeederGroup, kRollFilmGroup, kButtonsGroup };

// The items of two combo boxes. In both a separator follows the first.
enum CropItem : int { kDetectCrop = 0, kCurrentCrop = 2, kFullSize = 3 };
enum FilmItem : int { kDetectFilm = 0, kPositiveFilm = 2, kLastFilm = 4 };

}  // namespace ScanQvx
