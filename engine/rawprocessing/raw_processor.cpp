// The raw processor's frame, planes and geometry.
#include "engine/rawprocessing/raw_processor.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "engine/colour/maths/lab_converter.h"
#include "engine/colour/raw_correction/raw_color_correction.h"
#include "engine/foundation/pixels/bitmap32_buffer.h"
#include "engine/rawprocessing/multishot/multi_shot_image.h"
#include "engine/rawprocessing/records/color_calibration.h"

namespace {

constexpr std::size_t kPlaneAlignment = 16;

// Lays a plane of 16-bit samples into a caller's block and fills it. Aligning skips at most 15
// bytes, which the 16 spare ones in PlaneBlockSize cover, so the plane may start later than the
// block does.
std::span<std::uint16_t> MakePlane(void* block, const RawFrame& frame, std::uint16_t value) {
    std::size_t space = CRawProcessor::PlaneBlockSize(frame.width, frame.height);
    std::align(kPlaneAlignment, 2 * frame.SampleCount(), block, space);
    const std::span plane(static_cast<std::uint16_t*>(block), frame.SampleCount());
    std::ranges::fill(plane, value);
    return plane;
}

}  // namespace

// The planes are sized from m_frame, which therefore has to stay declared before them. The margins
// are zero at first, so the whole frame counts as active until a sensor is set up or a stored
// frame is taken over.
CRawProcessor::CRawProcessor(std::int32_t width, std::int32_t height, void* rawBlock, void* darkBlock,
                             void* gainBlock)
    : m_frame{width, height},
      m_RawPlane(MakePlane(rawBlock, m_frame, 10)),
      m_DarkPlane(MakePlane(darkBlock, m_frame, 0)),
      m_GainPlane(MakePlane(gainBlock, m_frame, kUnityGain)),
      m_DefectMap(width, height) {
    m_ColumnCorrection.SetWidth(width);
    m_CCDCorrection.Setup(m_frame);
    m_CCDCorrection.SetImagePlane(m_RawPlane);
}

// Defined here, where the classes behind the unique_ptr members must be complete; the header only
// declares several of them.
CRawProcessor::~CRawProcessor() = default;

std::size_t CRawProcessor::PlaneBlockSize(std::int32_t width, std::int32_t height) {
    return std::size_t(width) * height * 2 + kPlaneAlignment;
}

void CRawProcessor::SetupSensorKind12(bool shiftedMargins) {
    // The columns on both sides of the seams between the sensor's output taps.
    constexpr std::uint16_t seams[] = {23, 24, 1047, 1048, 2071, 2072, 3095, 3096};
    SetMarginsOfSensorKind12(shiftedMargins);
    m_CCDCorrection.SetColumnRamps(seams);
    // Comes after the margins, because the clip map and the preview rectangle are sized from the
    // active area.
    ResetForSensor(2);
}

void CRawProcessor::SetMarginsOfSensorKind12(bool shiftedMargins) {
    // Both variants take 48 columns in all, so the active width is the same and the picture only
    // moves by two columns.
    SetMargins(shiftedMargins ? 26 : 24, shiftedMargins ? 22 : 24, 6, 6);
    m_CCDCorrection.SetReferenceRegions(
        CXRect(m_frame.leftMargin, shiftedMargins ? 4 : 3, m_frame.EndColumn(), 5),
        CXRect(m_frame.width - (shiftedMargins ? 13 : 19), m_frame.topMargin, m_frame.width,
               m_frame.EndRow()));
}

void CRawProcessor::SetupSensorKind3() {
    SetupSensorKind46(3);
}

void CRawProcessor::SetupSensorKind46(std::int32_t sensorKind) {
    SetMargins(3, 7, 6, 4);
    UseMarginsAsReferences();
    ResetForSensor(sensorKind);
}

void CRawProcessor::SetupSensorKind7(std::int32_t sensorKind) {
    SetMargins(4, 4, 4, 4);
    UseMarginsAsReferences();
    ResetForSensor(sensorKind);
}

void CRawProcessor::SetMargins(std::int32_t left, std::int32_t right, std::int32_t top, std::int32_t bottom) {
    // The size passed is the present one, so SetFrame can fail only for want of an active area: a
    // width of 48 with margins of 24 and 24 is refused, 49 is not.
    if (!SetFrame({m_frame.width, m_frame.height, left, right, top, bottom})) {
        throw std::invalid_argument("The frame is smaller than the sensor's margins.");
    }
}

void CRawProcessor::UseMarginsAsReferences() {
    // The top margin without its row 0, and the whole right margin. With margins of 4 these are
    // rows 1 to 3 and the last 4 columns.
    m_CCDCorrection.SetReferenceRegions(
        CXRect(m_frame.leftMargin, 1, m_frame.EndColumn(), m_frame.topMargin),
        CXRect(m_frame.EndColumn(), m_frame.topMargin, m_frame.width, m_frame.EndRow()));
    m_CCDCorrection.SetColumnRamps({});
}

void CRawProcessor::ResetForSensor(std::int32_t sensorKind) {
    // Sized for 16 shots whatever the capture will be, as MarkClipped then doubles the
    // coordinates.
    m_ClipMap = std::make_unique<CBitMap32Buffer>(OutputWidth(false, 16), OutputHeight(false, 16));
    m_MotionMap.reset();
    // The sink and step of the last request are kept; only its rectangle is renewed for the new
    // margins.
    SetPreviewSampling({m_Preview.request.sink, m_Preview.request.step, GetActiveRect()});
    SetupColorCorrection(sensorKind);
}

bool CRawProcessor::SetFrame(const RawFrame& frame) {
    // The planes and the defect map were made for one size, so only the margins may differ.
    if (frame.width != m_frame.width || frame.height != m_frame.height || !frame.HasActiveArea())
        return false;
    m_frame = frame;
    m_CCDCorrection.Setup(frame);
    return true;
}

CXRect CRawProcessor::GetActiveRect() const {
    return {m_frame.leftMargin, m_frame.topMargin, m_frame.EndColumn(), m_frame.EndRow()};
}

std::int32_t CRawProcessor::OutputWidth(bool rotated, std::int32_t shotCount) const {
    const std::int32_t side = rotated && IsSideways() ? m_frame.ActiveHeight() : m_frame.ActiveWidth();
    return side * PixelsPerSample(MultiShotKindOf(shotCount != 0 ? shotCount : m_ShotCount));
}

std::int32_t CRawProcessor::OutputHeight(bool rotated, std::int32_t shotCount) const {
    const std::int32_t side = rotated && IsSideways() ? m_frame.ActiveWidth() : m_frame.ActiveHeight();
    return side * PixelsPerSample(MultiShotKindOf(shotCount != 0 ? shotCount : m_ShotCount));
}

// Adding 405, a full turn and half a quarter, keeps the sum positive for negative angles and makes
// the floor round to the nearest quarter. 44 gives 4 quarters and so 0 degrees, 45 gives 5 and so
// 90, and -90 gives 3 and so 270. An angle that is not finite counts as 0.
void CRawProcessor::SetRotation(double degrees) {
    const double quarters = std::isfinite(degrees) ? std::floor((std::fmod(degrees, 360) + 405) / 90) : 0;
    m_Rotation = static_cast<std::int16_t>(static_cast<std::int32_t>(quarters) % 4 * 90);
}

// Expects x and y in frame samples from the top left of the rotated picture. At 90 degrees a step
// to the right in the picture is a step up in the frame: with a left margin of 4 and an EndRow of
// 100, the point (10, 5) lands on column 9, row 90.
CXPoint CRawProcessor::UndoRotation(double x, double y) const {
    const auto at = [](double column, double row) {
        return CXPoint(static_cast<std::int32_t>(column), static_cast<std::int32_t>(row));
    };
    if (m_Rotation == 90) return at(m_frame.leftMargin + y, m_frame.EndRow() - x);
    if (m_Rotation == 180) return at(m_frame.EndColumn() - x, m_frame.EndRow() - y);
    if (m_Rotation == 270) return at(m_frame.EndColumn() - y, m_frame.topMargin + x);
    return at(m_frame.leftMargin + x, m_frame.topMargin + y);
}

CXPoint CRawProcessor::ToRawPosition(double x, double y) const {
    // Scaled to the size of a single shot even during a series, because UndoRotation adds the
    // result to frame margins.
    return UndoRotation(x * OutputWidth(true, 1), y * OutputHeight(true, 1));
}

CXPoint CRawProcessor::ToRawPosition(const CXPoint& point) const {
    return UndoRotation(point.m_x, point.m_y);
}

std::uint16_t* CRawProcessor::GetPlaneRow(RawPlane plane, std::int32_t row) {
    // Handled before the range check below, since its rows are those of the rotated output and may
    // outnumber the frame's.
    if (plane == RawPlane::kMultiShot) {
        const RgbImage image = GetOutputImage();
        return image.Holds(0, row) ? image.Row(row) : nullptr;
    }
    if (row < 0 || row >= m_frame.height) return nullptr;
    switch (plane) {
        case RawPlane::kRaw:
            return RawRow(row);
        case RawPlane::kDark:
            return DarkRow(row);
        case RawPlane::kGain:
            return GainRow(row);
        case RawPlane::kDefectMap:
            // These are the map's words, GetWordsPerRow of them to a row, and not one value for
            // each sample.
            return &m_DefectMap.GetWords()[std::size_t(row) * m_DefectMap.GetWordsPerRow()];
        default:
            return nullptr;
    }
}

void CRawProcessor::SetOutputBuffer(std::span<std::uint16_t> buffer) {
    m_RGBBuffer = buffer;
}

// Built anew on each call from the present rotation, margins and shot count, so an image obtained
// earlier does not follow a change of these.
RgbImage CRawProcessor::GetOutputImage() const {
    const RgbImage image = RgbImage::Packed(m_RGBBuffer.data(), OutputWidth(true), OutputHeight(true));
    return m_RGBBuffer.size() >= image.SampleCount() ? image : RgbImage();
}

void CRawProcessor::MarkClipped(std::int32_t row, std::int32_t column) {
    if (!m_ClipMap || m_DefectMap.IsMarked(row, column)) return;
    // The bits of the shot index tell where the shot's samples fall in the assembled image.
    const auto indexBit = [this](std::int32_t bit) { return m_ShotIndex >> bit & 1; };
    const std::int32_t x = column - m_frame.leftMargin;
    const std::int32_t y = row - m_frame.topMargin;
    if (m_ShotCount <= 1) {
        m_ClipMap->SetBit(x, y);
    } else if (MultiShotKindOf(m_ShotCount) == MultiShotKind::kFourShots) {
        // Bit 1 moves the mark one column right and bit 0 one row up: shot 2 marks (x + 1, y),
        // shot 1 marks (x, y - 1).
        m_ClipMap->SetBit(x + indexBit(1), y - indexBit(0));
    } else {
        // Each sample spans 2 x 2 output pixels here. Bits 3 and 1 each move right, bits 2 and 0
        // each move up: shot 0 marks (2x, 2y + 1), shot 10 marks (2x + 2, 2y + 1) and shot 5 marks
        // (2x, 2y - 1).
        m_ClipMap->SetBit(2 * x + indexBit(3) + indexBit(1), 2 * y + 1 - indexBit(0) - indexBit(2));
    }
}

CCCDCorrection::ClipReport CRawProcessor::GetClipReport() {
    // Holds a pointer to this processor and must not outlive it. The shot index is read when a
    // pixel is reported, not when the report is made.
    return [this](std::int32_t row, std::int32_t column) { MarkClipped(row, column); };
}

void CRawProcessor::SetShotIndex(std::int32_t index) {
    // Clamping keeps m_ShotIndex a valid index into m_ShotSums.
    m_ShotIndex = std::clamp(index, 0, static_cast<std::int32_t>(m_ShotSums.size()) - 1);
}

const ChannelLevels* CRawProcessor::GetShotSums(std::int32_t shot) const {
    return shot >= 0 && shot < std::ssize(m_ShotSums) ? &m_ShotSums[shot] : nullptr;
}

void CRawProcessor::SetShotSums(std::int32_t shot, const ChannelLevels& means) {
    // An index outside the table is ignored without notice.
    if (GetShotSums(shot)) m_ShotSums[shot] = means;
}
