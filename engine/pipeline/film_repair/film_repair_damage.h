// A kind of damage of the film: an object of this family finds it in a band of lines that the repair manager
// holds, labels its pixels in a mask, and replaces them from their surroundings. The manager owns the objects
// of a pass and calls them; CFilmRepairManager::Setup tells in which order.
#pragma once

#include <cstdint>
#include <vector>

#include "engine/pipeline/film_repair/defect_mask.h"

class CFilmRepairManager;

class CFilmRepairDamage {
public:
    // With the show flag the labels are painted into the picture and nothing is repaired.
    CFilmRepairDamage(CFilmRepairManager& manager, bool shows);
    virtual ~CFilmRepairDamage() = default;
    CFilmRepairDamage(const CFilmRepairDamage&) = delete;
    CFilmRepairDamage& operator=(const CFilmRepairDamage&) = delete;

    // --- What the object asks of the manager's ring ---

    virtual std::int32_t GetExtraLines() const { return 0; }
    virtual std::int32_t GetEarlyLag() const { return 0; }
    virtual std::int32_t GetLookAhead() const { return 0; }
    virtual std::int32_t GetRingLines() const = 0;

    // --- A pass, in this order ---

    virtual bool WantsEarlyExamination() const { return false; }
    virtual void ExamineLine(std::int32_t line) {}
    // Labels a band. The mask's first row belongs to GetFirstOpenLine(). Returns the last line whose labels
    // are final.
    virtual std::int32_t Detect(std::uint8_t* mask, std::int32_t lastLine) = 0;
    // The mask's first row belongs to GetFirstUnrepairedLine().
    virtual void Repair(std::uint8_t* mask, std::int32_t lastLine);
    // The last line that the object will not change any more.
    virtual std::int32_t GetFinishedLine();

    bool Shows() const { return m_shows; }
    std::int32_t GetFirstOpenLine() const { return m_lastFinalLine > 0 ? m_lastFinalLine + 1 : 0; }
    std::int32_t GetFirstUnrepairedLine() const {
        return m_lastRepairedLine > 0 ? m_lastRepairedLine + 1 : 0;
    }

protected:
    DefectMask MakeMask(std::uint8_t* labels, std::int32_t firstLine, std::int32_t lastLine) const {
        return {labels, m_width, firstLine, lastLine};
    }
    // Remembers the band and clears its labels.
    DefectMask BeginBand(std::uint8_t* mask, std::int32_t lastLine);
    // How far the nearest pixel without a label is, looked for in growing squares.
    std::int32_t DistanceToClean(const DefectMask& mask, std::int32_t x, std::int32_t line) const;

    // Which pixels of the band a repair has dealt with.
    void ClearDone(const DefectMask& mask) { m_done.assign(mask.GetPixelCount(), 0); }
    bool IsDone(const DefectMask& mask, std::int32_t x, std::int32_t line) const {
        return mask.Contains(x, line) && m_done[&mask.At(x, line) - mask.labels] != 0;
    }
    void SetDone(const DefectMask& mask, std::int32_t x, std::int32_t line) {
        m_done[&mask.At(x, line) - mask.labels] = 1;
    }

    CFilmRepairManager& m_manager;
    const bool m_shows;
    const std::int32_t m_width;
    std::int32_t m_bandFirstLine = 0;
    std::int32_t m_bandLastLine = 0;
    std::int32_t m_lastFinalLine = 0;
    std::int32_t m_lastRepairedLine = 0;

private:
    struct Region;
    class Crossing;

    bool RepairRegions(const DefectMask& mask);
    Region FloodRegion(const DefectMask& mask, std::int32_t x, std::int32_t line);
    void FillByDistance(const DefectMask& mask, const Region& region);
    bool FillByInterpolation(const DefectMask& mask, const Region& region);

    std::vector<std::uint8_t> m_done;
};
