#pragma once

#include <cstdint>

// What the film repair looks for and what it does about it.
class CFilmRepairSettings {
public:
    enum Mode : std::int32_t { kOff = 0, kRepair = 1, kShow = 2 };

    // Between 0 and 1.
    void SetDustLevel(float level);
    void SetSecondLevel(float level);

    std::int32_t GetScratchMode() const;
    void SetScratchMode(std::int32_t mode);
    std::int32_t GetDustMode() const;
    void SetDustMode(std::int32_t mode);
    std::int32_t GetHoleMode() const;
    void SetHoleMode(std::int32_t mode);
    // Turns every mode that is not off into showing defects, or back into repairing them.
    void SetShowMode(bool show);
    bool GetSmoothing() const;
    void SetSmoothing(bool smoothing);
};
