// The corrections that come from a back's calibration curves.
#include <algorithm>

#include "engine/rawprocessing/corrections/ccd_calibration_block.h"
#include "engine/rawprocessing/corrections/ccd_correction.h"
#include "engine/rawprocessing/corrections/ccd_model.h"
#include "engine/rawprocessing/corrections/level_table.h"

namespace {

// 0xFFFF stays the mark of a sample that was saturated in the sensor.
constexpr std::int64_t kHighestCorrected = 0xFFFE;

std::unique_ptr<CLevelTable> TakeTable(std::span<const std::uint16_t>& data) {
    const std::optional<std::size_t> size = CLevelTable::PackedSize(data);
    auto table = size ? std::make_unique<CLevelTable>(data) : nullptr;
    data = data.subspan(size.value_or(data.size()));
    return table;
}

// The loss coefficients of one row, from left to right.
class CRowLoss {
public:
    CRowLoss(const CCCDModel& model, std::int32_t row, std::int32_t rowShift)
        : m_sections(model.GetSections()),
          m_row(row),
          m_rowShift(rowShift),
          m_curve(Scaled(model.GetCurve())) {
        if (!m_sections.empty()) EnterSection(0);
    }

    std::int64_t At(std::int64_t level, std::int32_t column) {
        while (HasNextSection() && m_sections[m_section + 1].startColumn <= column) {
            EnterSection(m_section + 1);
        }
        const std::int64_t loss = Evaluate(m_curve, level);
        if (!HasNextSection() || column <= m_sections[m_section].startColumn) return loss;
        const std::int32_t start = m_sections[m_section].startColumn;
        return loss + (Evaluate(m_nextCurve, level) - loss) * (column - start) /
                          (m_sections[m_section + 1].startColumn - start);
    }

private:
    static std::int64_t Evaluate(const LossCurve& curve, std::int64_t level) {
        const std::int64_t first = curve.firstBreakpoint;
        const std::int64_t second = curve.secondBreakpoint;
        if (second == 1) return curve.middle;
        if (level < first) return curve.low * level / first;
        if (level < second)
            return curve.low + (curve.middle - curve.low) * (level - first) / (second - first);
        return curve.middle + (curve.high - curve.middle) * (level - second) / (65536 - second);
    }

    LossCurve Scaled(LossCurve curve) const {
        for (std::int32_t* coefficient : {&curve.low, &curve.middle, &curve.high}) {
            *coefficient = static_cast<std::int32_t>(
                std::min<std::int64_t>(m_row * *coefficient >> m_rowShift, INT32_MAX));
        }
        return curve;
    }

    bool HasNextSection() const { return m_section + 1 < m_sections.size(); }

    void EnterSection(std::size_t section) {
        m_section = section;
        m_curve = Scaled(m_sections[section].curve);
        if (HasNextSection()) m_nextCurve = Scaled(m_sections[section + 1].curve);
    }

    const std::vector<CCCDModel::Section>& m_sections;
    std::int64_t m_row;
    std::int32_t m_rowShift;
    std::size_t m_section = 0;
    LossCurve m_curve;
    LossCurve m_nextCurve;
};

// Returns what could be taken.
std::int64_t TakeCharge(std::uint16_t& sample, std::int64_t amount) {
    amount = std::clamp<std::int64_t>(amount, 0, sample);
    sample -= static_cast<std::uint16_t>(amount);
    return amount;
}

}  // namespace

void CCCDCorrection::SetCalibration(const CCDCalibrationBlock* block, bool fixedSections) {
    m_lostCharge.reset();
    m_movedCharge.reset();
    m_model.reset();
    if (!block) return;

    std::span<const std::uint16_t> data = block->data;
    if (block->version >= 1) m_lostCharge = TakeTable(data);
    if (block->version >= 2) m_movedCharge = TakeTable(data);
    if (m_movedCharge && fixedSections) m_movedCharge->UseFixedSections();
    if (block->version < 3 || block->kind < 4) return;

    m_lostCharge.reset();
    if (!CCCDModel::PackedSize(data, block->kind)) return;
    m_model = std::make_unique<CCCDModel>();
    if (!CCCDModel::HasSections(data)) {
        m_model->BuildModelFromTable(*m_movedCharge);
        m_movedCharge.reset();
    }
    m_model->ReadModelBlock(data, block->kind);
}

bool CCCDCorrection::HasCalibration() const {
    return !m_image.empty() && (m_model || m_lostCharge || m_movedCharge);
}

void CCCDCorrection::CorrectChargeTransfer(std::int32_t row, std::int32_t firstColumn,
                                           std::int32_t columnCount, const ClipReport& reportClipped) {
    if (!HasCalibration()) return;
    const std::int32_t endColumn = firstColumn + columnCount;
    std::uint16_t* below = row + 1 < m_frame.height ? ImageRow(row + 1) : nullptr;
    // Once charge is taken from the row below, nobody can tell that it had overflowed.
    if (below && (m_model || m_movedCharge)) ReportClipped(row + 1, firstColumn, endColumn, reportClipped);
    if (m_model) {
        ReturnChargeByModel(row, firstColumn, endColumn, below);
    } else {
        ReturnChargeByTables(row, firstColumn, endColumn, below);
    }
}

void CCCDCorrection::ReturnChargeByModel(std::int32_t row, std::int32_t firstColumn, std::int32_t endColumn,
                                         std::uint16_t* below) {
    std::uint16_t* samples = ImageRow(row);
    CRowLoss loss(*m_model, row, m_rowShift);
    const std::int64_t crosstalk = m_model->GetCrosstalk(row);
    const std::int64_t horizontalCoefficient = m_model->GetHorizontalCoefficient();
    for (std::int32_t column = firstColumn; column < endColumn; ++column) {
        const std::int64_t level = samples[column];
        std::int64_t own = level;
        std::int64_t lost = std::max<std::int64_t>(level * loss.At(level, column) >> 15, 0);
        if (below) {
            if ((row + column) & 1) own = std::max<std::int64_t>(own - (crosstalk * below[column] >> 16), 0);
            lost = TakeCharge(below[column], lost);
        }
        const std::int64_t lostSideways = column * horizontalCoefficient * level >> 20;
        if (column + 1 < m_frame.width) TakeCharge(samples[column + 1], lostSideways);
        samples[column] = static_cast<std::uint16_t>(std::min(own + lost + lostSideways, kHighestCorrected));
    }
}

void CCCDCorrection::ReturnChargeByTables(std::int32_t row, std::int32_t firstColumn, std::int32_t endColumn,
                                          std::uint16_t* below) {
    std::uint16_t* samples = ImageRow(row);
    for (std::int32_t column = firstColumn; column < endColumn; ++column) {
        const std::int32_t level = samples[column];
        const auto amountOf = [&](const CLevelTable& table) {
            return level * (std::int64_t{row} * table.Lookup(level, column) >> m_rowShift) >> 15;
        };
        std::int64_t corrected = level;
        if (m_movedCharge && below) corrected += TakeCharge(below[column], amountOf(*m_movedCharge));
        if (m_lostCharge) corrected += amountOf(*m_lostCharge);
        samples[column] = static_cast<std::uint16_t>(std::min(corrected, kHighestCorrected));
    }
}

void CCCDCorrection::CorrectGain(std::int32_t row, std::int32_t firstColumn, std::int32_t columnCount) {
    if (!m_model || m_image.empty()) return;
    m_model->CorrectGain({ImageRow(row) + firstColumn, std::size_t(columnCount)}, row, firstColumn);
}
