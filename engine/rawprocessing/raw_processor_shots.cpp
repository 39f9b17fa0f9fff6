// The course of a capture: its shots, and what is done with their rows as they arrive.
#include <algorithm>
#include <utility>

#include "engine/foundation/pixels/bitmap32_buffer.h"
#include "engine/rawprocessing/corrections/defect_interpolation.h"
#include "engine/rawprocessing/corrections/line_conversion.h"
#include "engine/rawprocessing/multishot/multi_shot_image.h"
#include "engine/rawprocessing/preference_switches.h"
#include "engine/rawprocessing/raw_processor.h"

namespace {

// The dark signal is estimated anew after each band of rows. Bands are fixed, so that the picture does not
// depend on how the transfer was cut into chunks.
constexpr std::int32_t kBandRows = 256;

DarkCorrection GetDarkCorrection() {
    if (!gCameraPreferences || AreCorrectionsBypassed()) return DarkCorrection::kNone;
    return static_cast<DarkCorrection>(gCameraPreferences->m_nDarkCorrectionMode);
}

bool ShallUseCurves() {
    return IsSwitchedOn(&CCameraPreferences::m_bUseCalibrationCurves) && !AreCorrectionsBypassed();
}

}  // namespace

void CRawProcessor::BeginCapture(std::int32_t shotCount, std::int32_t sensorKind,
                                 const PreviewRequest* preview, double rotation) {
    m_ShotCount = shotCount;
    ApplyCapturePreferences(sensorKind);
    m_rowsDone = 0;
    m_rowsFinished = 0;
    m_ExternalSink = {};
    m_MovedPixels = 0;
    SetRotation(rotation);
    if (preview) SetPreviewSampling(*preview);
}

void CRawProcessor::StartShot(std::int32_t index, RawShotKind kind, std::function<void()> onData) {
    if (m_ExternalSink) return;
    if (index == 0) m_MovedPixels = 0;
    m_ShotKind = kind;
    m_Progress = std::move(onData);
    SetShotIndex(index);
    m_rowsDone = 0;
    m_rowsFinished = 0;
    m_NextPlaceRow = 0;
    SetShotSums(index, {});
}

bool CRawProcessor::AnalyzeImage() {
    if (m_ExternalSink) {
        m_ExternalSink(0);
    } else if (m_ShotIndex == 0) {
        BeginSeries();
    } else if (m_ShotCount > 1 && IsImageShot()) {
        return MergeShot(m_ShotIndex - 1, false);
    }
    return true;
}

void CRawProcessor::BeginSeries() {
    if (m_ClipMap) {
        m_ClipMap->SetSize(OutputWidth(true), true, OutputHeight(true));
        m_ClipMap->SetRotation(m_Rotation);
    }
    m_MotionMap.reset();
    m_Preview.rowsDelivered = 0;
    if (m_ShotCount <= 1) return;
    const MultiShotKind kind = MultiShotKindOf(m_ShotCount);
    m_MultiShot = std::make_unique<CMultiShotImage>(kind, false);
    m_MultiShot->SetTarget(m_RGBBuffer, OutputWidth(true) * 3, OutputWidth(true), OutputHeight(true));
    m_MultiShot->SetShotOffsets(GetShotOffsets(kind));
}

bool CRawProcessor::MergeShot(std::int32_t shot, bool allRows) {
    if (!m_MultiShot) return PlaceShot(shot, allRows);
    if (m_MultiShot->GetCurrentShot() == shot) m_MultiShot->AddShot(*this, &m_ShotSums[shot], nullptr, false);
    m_MovedPixels = m_MultiShot->GetMovedSites();
    return true;
}

void CRawProcessor::ProcessReceivedData(std::size_t bytesReceived, bool final) {
    if (m_ExternalSink) return m_ExternalSink(bytesReceived / 2);
    if (bytesReceived <= 2 * m_frame.RowStart(m_rowsDone)) return;
    if (m_Progress) m_Progress();

    const auto rows =
        static_cast<std::int32_t>(std::min(bytesReceived / 2, m_frame.SampleCount()) / m_frame.width);
    if (IsImageShot() || m_ShotKind == RawShotKind::kCCDCalibration) {
        ReceiveBands(rows, final || rows == m_frame.height);
        return;
    }
    for (; m_rowsDone < rows; ++m_rowsDone) {
        if (m_ShotKind == RawShotKind::kDarkPair) ReceiveDarkPairRow(m_rowsDone);
        if (m_ShotKind == RawShotKind::kServiceAccumulation) AccumulateServiceRow(m_rowsDone);
    }
}

void CRawProcessor::ReceiveBands(std::int32_t rowsReceived, bool flush) {
    // The charge-transfer correction needs the row below.
    const std::int32_t held = IsImageShot() && ShallUseCurves() ? 1 : 0;
    const DarkCorrection mode = GetDarkCorrection();
    for (bool isLast = false; !isLast;) {
        const std::int32_t bandEnd =
            mode == DarkCorrection::kNone ? rowsReceived : ((m_rowsDone + held) / kBandRows + 1) * kBandRows;
        if (bandEnd > rowsReceived && !flush) return;
        const std::int32_t available = std::min(bandEnd, rowsReceived);
        const std::int32_t endRow = available - (available < m_frame.height ? held : 0);
        isLast = available == rowsReceived;
        if (endRow <= m_rowsDone) return;
        if (!EstimateDarkSignal(mode, available)) {
            if (flush) ProcessRows(mode, rowsReceived);
            return;
        }
        ProcessRows(mode, endRow);
    }
}

bool CRawProcessor::EstimateDarkSignal(DarkCorrection mode, std::int32_t rowsReceived) {
    constexpr std::int32_t calibrationKinds = 100;
    if (mode == DarkCorrection::kNone) return true;
    if (m_rowsDone > 0) {
        m_CCDCorrection.UpdateCorrection(rowsReceived);
        return true;
    }
    const std::int32_t kind = static_cast<std::int32_t>(mode) + (IsImageShot() ? 0 : calibrationKinds);
    return m_CCDCorrection.BeginCorrection(static_cast<DarkCorrection>(kind), rowsReceived);
}

void CRawProcessor::ProcessRows(DarkCorrection mode, std::int32_t endRow) {
    const std::int32_t firstRow = std::exchange(m_rowsDone, endRow);
    if (m_ShotKind == RawShotKind::kCCDCalibration) {
        if (mode != DarkCorrection::kScaledBlackShot) return;
        for (std::int32_t row = firstRow; row < std::min(endRow, m_frame.EndRow()); ++row) {
            m_CCDCorrection.CorrectRow(row);
        }
    } else if (m_ShotKind == RawShotKind::kRegionPreview) {
        ProcessRegionRows(mode, firstRow, endRow);
    } else {
        CorrectRows(mode, firstRow, endRow);
        FinishRows(mode, endRow == m_frame.height ? endRow : endRow - kDefectSearchRadius);
        if (m_ShotIndex == 0 && m_Preview.request.sink) ProducePreviewLines(m_rowsFinished);
    }
}

void CRawProcessor::ProcessRegionRows(DarkCorrection mode, std::int32_t firstRow, std::int32_t endRow) {
    const CXRect& region = m_Preview.request.region;
    firstRow = std::max(firstRow, region.m_top);
    endRow = std::min(endRow, region.m_bottom);
    if (m_Preview.request.step != 1) {
        for (std::int32_t row = firstRow; row < endRow; ++row) {
            ReturnLostCharge(row);
        }
        ProduceSampledPreviewLines(endRow);
        return;
    }
    CorrectRows(mode, firstRow, endRow);
    m_rowsFinished = std::max(m_rowsFinished, region.m_top);
    FinishRows(mode, endRow == region.m_bottom ? endRow : endRow - kDefectSearchRadius);
    ProduceRegionPreviewLines(m_rowsFinished);
}

void CRawProcessor::ReturnLostCharge(std::int32_t row) {
    if (!ShallUseCurves() || !m_frame.IsActiveRow(row)) return;
    m_CCDCorrection.CorrectChargeTransfer(row, m_frame.leftMargin, m_frame.ActiveWidth(), GetClipReport());
}

void CRawProcessor::ApplyRowCorrections(std::int32_t firstRow, std::int32_t endRow) {
    for (std::int32_t row = std::max(firstRow, m_frame.topMargin); row < std::min(endRow, m_frame.EndRow());
         ++row) {
        m_CCDCorrection.CorrectChargeTransfer(row, m_frame.leftMargin, m_frame.ActiveWidth(),
                                              GetClipReport());
        m_CCDCorrection.CorrectGain(row, m_frame.leftMargin, m_frame.ActiveWidth());
    }
}

bool CRawProcessor::ConvertsWithBlackShot(DarkCorrection mode) const {
    return mode == DarkCorrection::kScaledBlackShot && m_ShotKind == RawShotKind::kImage &&
           IsSwitchedOn(&CCameraPreferences::m_bSubtractBlack) &&
           IsSwitchedOn(&CCameraPreferences::m_bApplyGainMap);
}

void CRawProcessor::CorrectRows(DarkCorrection mode, std::int32_t firstRow, std::int32_t endRow) {
    if (AreCorrectionsBypassed()) return;
    const bool withBlackShot = ConvertsWithBlackShot(mode);
    for (std::int32_t row = firstRow; row < std::min(endRow, m_frame.EndRow()); ++row) {
        if (row < m_frame.topMargin) {
            if (mode == DarkCorrection::kScaledBlackShot) m_CCDCorrection.CorrectRow(row);
            continue;
        }
        ReturnLostCharge(row);
        const ParityMeans means = withBlackShot ? ConvertRowWithBlackShot(row) : ConvertRow(mode, row);
        m_ShotSums[m_ShotIndex][ChannelAt(row, 0)] += means[0];
        m_ShotSums[m_ShotIndex][ChannelAt(row, 1)] += means[1];
    }
}

ParityMeans CRawProcessor::ConvertRowWithBlackShot(std::int32_t row) {
    const auto fixedGain = [&](std::int32_t column) {
        return static_cast<std::uint32_t>(
            std::min(std::max(0.0, m_Gains[ChannelAt(row, column)]), 1000.0) * 8192 + 0.5);
    };
    const auto sums =
        m_CCDCorrection.CorrectRowWithBlackShot(row, {fixedGain(0), fixedGain(1)}, GetClipReport());
    const std::uint32_t count = (m_frame.ActiveWidth() + 1) / 2;
    return {sums[0] / count, sums[1] / count};
}

ParityMeans CRawProcessor::ConvertRow(DarkCorrection mode, std::int32_t row) {
    m_CCDCorrection.ReportClipped(row, m_frame.leftMargin, m_frame.EndColumn(), GetClipReport());
    LineConversion conversion;
    if (mode != DarkCorrection::kNone) {
        m_CCDCorrection.CorrectRow(row);
        conversion.signedSamples = mode == DarkCorrection::kScaledBlackShot;
    } else if (IsSwitchedOn(&CCameraPreferences::m_bSubtractBlack)) {
        conversion.dark = DarkRow(row);
    }
    if (IsSwitchedOn(&CCameraPreferences::m_bApplyGainMap)) conversion.gainMap = GainRow(row);
    if (gCameraPreferences && gCameraPreferences->m_nKneeMode == CCameraPreferences::kKneeOn) {
        conversion.knee = gCameraPreferences->m_fKneeLevel * 257.0;
    }
    conversion.gains = {m_Gains[ChannelAt(row, 0)], m_Gains[ChannelAt(row, 1)]};

    const ParityMeans means = conversion.Convert(RawRow(row), m_frame.leftMargin, m_frame.EndColumn());
    if (mode == DarkCorrection::kNone && ShallUseCurves()) {
        m_CCDCorrection.CorrectGain(row, m_frame.leftMargin, m_frame.ActiveWidth());
    }
    return means;
}

// Defects are repaired from converted neighbours only, and margins are filled from repaired rows.
void CRawProcessor::FinishRows(DarkCorrection mode, std::int32_t endRow) {
    const std::int32_t firstRow = std::exchange(m_rowsFinished, std::max(m_rowsFinished, endRow));
    if (AreCorrectionsBypassed()) return;
    if (ShallInterpolateDefects()) InterpolateDefects(m_RawPlane, m_frame, m_DefectMap, firstRow, endRow);
    for (std::int32_t row = std::max(firstRow, m_frame.topMargin); row < endRow; ++row) {
        if (row >= m_frame.EndRow() + 2) CopyRow(row - 2, row);
        if (row >= m_frame.EndRow()) continue;
        if (!ConvertsWithBlackShot(mode)) FillSideMargins(row);
        for (std::int32_t above = row - 2; row < m_frame.topMargin + 2 && above >= 0; above -= 2) {
            CopyRow(row, above);
        }
    }
}

void CRawProcessor::CopyRow(std::int32_t from, std::int32_t to) {
    std::copy_n(RawRow(from), m_frame.width, RawRow(to));
}

// From two columns further in, which have the same colour.
void CRawProcessor::FillSideMargins(std::int32_t row) {
    if (m_frame.ActiveWidth() < 2) return;
    std::uint16_t* samples = RawRow(row);
    for (std::int32_t column = m_frame.EndColumn(); column < m_frame.width; ++column) {
        samples[column] = samples[column - 2];
    }
    for (std::int32_t column = m_frame.leftMargin - 1; column >= 0; --column) {
        samples[column] = samples[column + 2];
    }
}

bool CRawProcessor::FinishShot() {
    if (m_ExternalSink) return true;
    ProcessReceivedData(2 * m_frame.SampleCount(), true);
    m_rowsDone = 0;
    m_rowsFinished = 0;
    if (IsImageShot()) return FinishImageShot();
    if (m_ShotKind == RawShotKind::kLooseDarkTest || m_ShotKind == RawShotKind::kStrictDarkTest) {
        DarkStatistics(true);
        return CheckDarkStripe(m_ShotKind == RawShotKind::kLooseDarkTest);
    }
    if (m_ShotKind == RawShotKind::kDarkPair && m_ShotIndex % 2 == 1) AccumulateDarkPair();
    return true;
}

bool CRawProcessor::FinishImageShot() {
    if (m_ShotIndex == 0 && m_Preview.request.sink)
        m_Preview.request.sink(m_Preview.rowsDelivered, 0, 0, nullptr);
    const std::uint32_t rows = m_frame.ActiveHeight();
    ChannelLevels& means = m_ShotSums[m_ShotIndex];
    means[kRedChannel] /= std::max(rows / 2, 1U);
    means[kGreenChannel] /= rows;
    means[kBlueChannel] /= std::max(rows / 2, 1U);
    if (m_ShotCount < 2) return true;

    if (m_ShotIndex == m_ShotCount - 1) {
        MergeShot(m_ShotIndex, true);
        if (ShallInterpolateDefects()) RepairMultiShotDefects();
    }
    return AreCorrectionsBypassed() || IsShotBrightEnough();
}

// A flash that did not fire leaves a dark shot.
bool CRawProcessor::IsShotBrightEnough() const {
    for (std::size_t channel = 0; channel < 3; ++channel) {
        const std::uint32_t limit = m_ShotIndex == 0 ? 50 : m_ShotSums[0][channel] / 4;
        if (m_ShotSums[m_ShotIndex][channel] <= limit) return false;
    }
    return true;
}
