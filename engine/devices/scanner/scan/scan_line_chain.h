// The way from a source's own lines to the lines that it delivers: through dust repair, then through the
// resizer. Lines are pulled, since both stages take and give different numbers of them. Each source owns one.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "engine/pipeline/filters/resize.h"

class CFilmRepairManager;

struct LineArea {
    std::int32_t pixels = 0;
    std::int32_t lines = 0;
};

class CLineSupply {
public:
    virtual ~CLineSupply() = default;
    // Writes the next line, or the last one again when there are no more. False when the source has failed.
    virtual bool SupplyLine(std::uint16_t* line) = 0;
    virtual bool IsExhausted() const = 0;
};

// Resizes the lines of another supply, which is not owned.
class CResizedLines : public CLineSupply {
public:
    void Start(CLineSupply& source, LineArea from, LineArea to);
    // After the last line it leaves the buffer as it is.
    bool SupplyLine(std::uint16_t* line) override;
    bool IsExhausted() const override { return m_linesLeft == 0; }

private:
    CLineSupply* m_source = nullptr;
    CResize m_resize;
    std::vector<std::uint16_t> m_input;
    bool m_needInput = true;
    std::int32_t m_linesLeft = 0;
};

// Passes the lines of another supply through the repair manager while that is active.
class CRepairedLines : public CLineSupply {
public:
    // The manager is found through the pointer for each line, since a pass may take it away.
    void Start(CLineSupply& source, std::int32_t pixels, CFilmRepairManager* const& repair);
    bool SupplyLine(std::uint16_t* line) override;
    bool IsExhausted() const override { return m_source->IsExhausted(); }

private:
    CLineSupply* m_source = nullptr;
    CFilmRepairManager* const* m_repair = nullptr;
    std::int32_t m_pixels = 0;
    // The manager's width is computed apart from the source's and may differ a little.
    std::vector<std::uint16_t> m_line;
};

class CScanLineChain {
public:
    enum class Route { kUnchanged, kRepair, kRepairAndResize };

    void Start(CLineSupply& source, LineArea from, LineArea to, Route route,
               CFilmRepairManager* const& repair);
    // False when the source has failed.
    bool ReadLine(std::uint16_t* line);
    std::int32_t GetDeliveredPixels() const { return m_deliveredPixels; }

private:
    CRepairedLines m_repaired;
    CResizedLines m_resized;
    CLineSupply* m_last = nullptr;
    std::int32_t m_suppliedPixels = 0;
    std::int32_t m_deliveredPixels = 0;
};

// Fills a line from a pixel on with the pixel before it.
void RepeatLastPixel(std::span<std::uint16_t> line, std::int32_t validPixels);
