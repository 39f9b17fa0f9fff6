#pragma once

// The controls of the live video window.
namespace LiveVideoItem {

enum Item : unsigned {
    kGreyPicture = 1007,
    kContrast = 1015,
    kView = 1410,
    kAperture = 1414,
    kLight = 1416,
    kAutoLevels = 1419,
    kLightLabel = 1420,
    kContrastLabel = 1421,
    kPickMode = 1424,
    kDetailMode = 1425,
    kLevelGroup = 1949,
    kGrid = 2032,
    kOpacity = 2075,
    kOverlay = 32927,
};

}  // namespace LiveVideoItem
