// Where the setup list finds the settings that are stored with the current capture. The capture controller
// derives from it.
#pragma once

#include <cstdint>

class CImageSetting;

class CCaptureSettings {
public:
    virtual ~CCaptureSettings() = default;

    // Counts from 0; -1 for the one that the capture is shown with. Null when there is none.
    virtual const CImageSetting* GetCurrentImageSetting(std::int16_t index) const = 0;
};
