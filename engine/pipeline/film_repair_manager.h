// Removes dust, scratches and holes from the lines of a scan. Lines go in at one end and come out repaired at
// the other, some lines later; in between the manager keeps a ring of them for its damage objects.
//
// A pass configures it, calls Setup, puts and gets lines, tells after the last that the input is finished,
// gets lines until kAllDelivered and calls Release. One thread at a time uses it.
#pragma once

#include <cstdint>

#include "engine/pipeline/film_repair_settings.h"

class CFilmRepairManager {
public:
    enum Status : std::int16_t {
        kOK = 0,
        kInvalidParameters = 1,
        kOutOfMemory = 2,
        kNotActive = 3,
        // Take a line out first.
        kRingFull = 4,
        // Put more lines in first.
        kNeedsMoreLines = 5,
        kAllDelivered = 6,
        kNothingPut = 7,
    };

    CFilmRepairManager(std::int16_t inputBits, double gamma);
    ~CFilmRepairManager();
    CFilmRepairManager(const CFilmRepairManager&) = delete;
    CFilmRepairManager& operator=(const CFilmRepairManager&) = delete;

    // --- Before Setup ---

    void SetWidth(std::int32_t pixels);
    void SetFilmType(std::int32_t type);
    void SetGamma(double gamma);
    void SetResolution(double pixelsPerInch);
    void SetInputBits(std::int16_t bits);
    void ResetSettings();
    CFilmRepairSettings& GetSettings();
    // How many lines more than its output a scan has to deliver.
    std::int32_t GetScratchExtraLines();

    // --- A pass ---

    std::int16_t Setup();
    bool IsActive() const;
    std::int16_t PutLine(const std::uint16_t* line);
    void SetInputFinished();
    std::int16_t GetLine(std::uint16_t* line);
    void Release();
};
