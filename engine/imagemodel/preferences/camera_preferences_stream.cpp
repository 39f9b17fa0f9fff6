// The binary form of the camera preferences. One list of the fields serves the reader and the writer.

#include <algorithm>

#include "engine/imagemodel/preferences/camera_preferences.h"

namespace {

// Offers the same three operations as FieldReader, so the Transfer functions can take either. A
// change to one class needs its counterpart in the other.
class FieldWriter {
public:
    explicit FieldWriter(CStream& stream) : m_stream(stream) {}

    // The fold runs from left to right, so the order of the arguments is the order in the stream.
    template <class... Field>
    void operator()(const Field&... fields) {
        (Write(fields), ...);
    }
    template <class... Field>
    bool Group(const Field&... fields) {
        (*this)(true, fields...);
        // Always true, so that the chain in TransferGroups goes on to the next group.
        return true;
    }
    // The count doubles as the byte that begins a group: 3 matrices give a 3 and 27 floats. A
    // count of 0 reads as the end of the groups, hence the false.
    template <std::size_t size>
    bool Matrices(const std::array<FloatMatrix, size>& matrices, std::uint16_t count) {
        count = std::min<std::uint16_t>(count, size);
        m_stream.WriteUInt8(static_cast<std::uint8_t>(count));
        std::for_each_n(matrices.begin(), count, [this](const FloatMatrix& matrix) { Write(matrix); });
        return count != 0;
    }

private:
    void Write(bool value) { m_stream.WriteBool(value); }
    void Write(std::int8_t value) { m_stream.WriteInt8(value); }
    void Write(std::uint8_t value) { m_stream.WriteUInt8(value); }
    void Write(std::int16_t value) { m_stream.WriteInt16(value); }
    void Write(std::int32_t value) { m_stream.WriteInt32(value); }
    void Write(float value) { m_stream.WriteFloat(value); }
    // Takes one byte, although the enumeration is 32 bits wide in memory; the reader has to match.
    void Write(DefectInterpolation value) { m_stream.WriteUInt8(static_cast<std::uint8_t>(value)); }
    template <class Value, std::size_t size>
    void Write(const std::array<Value, size>& values) {
        for (const Value& value : values)
            Write(value);
    }

    CStream& m_stream;
};

// Leaves the fields that the stream no longer holds as they are.
class FieldReader {
public:
    explicit FieldReader(CStream& stream) : m_stream(stream), m_size(stream.GetSize()) {}

    template <class... Field>
    void operator()(Field&... fields) {
        (Read(fields), ...);
    }
    // False where the groups end.
    template <class... Field>
    bool Group(Field&... fields) {
        // A 0 ends the chain, and the fields of this group and of those behind it keep their
        // values.
        if (!m_stream.ReadBool()) return false;
        (*this)(fields...);
        return true;
    }
    // Keeps as many as there is room for.
    template <std::size_t size>
    bool Matrices(std::array<FloatMatrix, size>& matrices, std::uint16_t& count) {
        const std::size_t stored = m_stream.ReadUInt8();
        FloatMatrix surplus;
        // Matrices beyond the room are still read, so that the next group starts at the right
        // place: of 8 stored with room for 6, two go into surplus and count becomes 6.
        for (std::size_t i = 0; i < stored; ++i)
            Read(i < size ? matrices[i] : surplus);
        if (stored != 0) count = static_cast<std::uint16_t>(std::min(stored, size));
        return stored != 0;
    }

private:
    // Checks before reading whether the whole value lies within the stream. With a size of 100 and
    // a position of 98 a float would end at 102, so the field keeps its default. Value is the type
    // in the stream, which may be narrower than the field.
    template <class Field, class Value>
    void Take(Field& field, Value (CStream::*read)()) {
        // A negative size switches the check off.
        const bool isThere = m_size < 0 || m_stream.Tell() + std::int64_t{sizeof(Value)} <= m_size;
        const Value value = (m_stream.*read)();
        if (isThere) field = static_cast<Field>(value);
    }
    void Read(bool& field) { Take(field, &CStream::ReadBool); }
    void Read(std::int8_t& field) { Take(field, &CStream::ReadInt8); }
    void Read(std::uint8_t& field) { Take(field, &CStream::ReadUInt8); }
    void Read(std::int16_t& field) { Take(field, &CStream::ReadInt16); }
    void Read(std::int32_t& field) { Take(field, &CStream::ReadInt32); }
    void Read(float& field) { Take(field, &CStream::ReadFloat); }
    void Read(DefectInterpolation& field) { Take(field, &CStream::ReadUInt8); }
    template <class Value, std::size_t size>
    void Read(std::array<Value, size>& values) {
        for (Value& value : values)
            Read(value);
    }

    CStream& m_stream;
    std::int64_t m_size;
};

void TransferCore(auto& io, auto& p) {
    // Written as a leading 1; on reading, the stored number lands here and is ignored.
    std::int32_t one = 1;
    // Holds only the first colour matrix. TransferGroups transfers the whole set, the first
    // included, and on reading its values replace this one.
    io(one, p.m_afChannelScale, p.m_aafColorMatrix[0], p.m_fGammaLow, p.m_afXYZMatrix, p.m_afWhitePoint,
       p.m_bSubtractBlack, p.m_bApplyGainMap, p.m_nDefectInterpolation, p.m_bSimulateBack, p.m_fToneParam1,
       p.m_fToneParam2, p.m_afSpare1, p.m_afSpare2, p.m_nSpare, p.m_nDemosaicOptions, p.m_bCaptureVariant,
       p.m_bBypassCorrections, p.m_bFixedXYZMatrix);
}

// Each group begins with a byte that isn't 0; older records end theirs early with a 0.
void TransferGroups(auto& io, auto& p) {
    // The number to write; on reading, the stored number ends here and isn't kept. The && chain
    // stops at the first group that is missing. Groups are known only by their place, so a new one
    // belongs at the end of the chain.
    auto matrixCount = static_cast<std::uint16_t>(p.m_aafColorMatrix.size());
    // Fills the place of a value that the record no longer has: 5700 is written, and what is read
    // is dropped.
    float formerTemperature = 5700;
    // clang-format off
    const bool hasAllGroups =
        io.Group(p.m_fShotTolerance, p.m_fMotionThreshold, p.m_bUseXYZMatrix, p.m_nHighlightRepairRadius) &&
        io.Group(p.m_fGammaHigh, p.m_fSpareFloat) &&
        io.Group(p.m_bSpare1, p.m_afLumaWeights) &&
        io.Group(p.m_bSpare2, p.m_fGammaGamma) &&
        io.Group(p.m_nKneeMode) &&
        io.Group(p.m_bSharpenMultiShot) &&
        io.Group(p.m_bSpare3, p.m_afSpare3) &&
        io.Group(p.m_fKneeLevel) &&
        io.Group(p.m_fColorParam) &&
        io.Group(p.m_nRevision) &&
        io.Group(p.m_bSpare4) &&
        io.Group(p.m_bUseCalibrationCurves) &&
        io.Group(p.m_nDarkCorrectionMode) &&
        io.Group(p.m_fSpare4) &&
        io.Group(p.m_bShotPlacementCheck) &&
        io.Group(p.m_anSpare, p.m_bSpare5, p.m_bSpare6) &&
        io.Group(p.m_bSixteenShotPositionCorrection) &&
        io.Group(p.m_bSpare7, p.m_anBackParams) &&
        io.Group(p.m_bShotOption) &&
        io.Group(p.m_bSpare8, p.m_bVirtualBackKind3) &&
        io.Group(p.m_bMultiShotOption) &&
        io.Group(p.m_bAutoBodyDetection, p.m_afShotParams) &&
        io.Matrices(p.m_aafColorMatrix, matrixCount) &&
        io.Group(formerTemperature, p.m_fDefaultColorTemperature) &&
        io.Group(p.m_abColorSwitches) &&
        io.Group(p.m_fColorScale) &&
        io.Matrices(p.m_aafExtraMatrix, p.m_nExtraMatrixCount) &&
        io.Group(p.m_nSpare3) &&
        io.Group(p.m_nSixteenShotSmoothing) &&
        io.Group(p.m_bColorDebug) &&
        io.Group(p.m_bAlwaysReload, p.m_bReuseUGain) &&
        io.Group(p.m_bSimpleColorCorrection) &&
        io.Group(p.m_nPreviewDumpCounter);
    // clang-format on
    std::uint8_t end = 0;
    // Closes a full chain with its 0. If the chain stopped early, that 0 has already been
    // transferred, and another would put the tail out of step.
    if (hasAllGroups) io(end);
}

// Has no group bytes, so its place depends on the groups having ended exactly. Because it comes
// last, a short stream leaves these fields at their defaults.
void TransferTail(auto& io, auto& p) {
    io(p.m_nBlackNoiseLevel, p.m_nColumnNoiseLevel, p.m_bBlackCalibrationCheck, p.m_bUseBlackShot,
       p.m_bSaveBlackShot, p.m_bSaveRawData, p.m_bScaleBlackByExposure, p.m_bSpareFlag);
}

}  // namespace

// The sequence must match that of Read. Fields outside the three lists, such as the file names,
// m_nOutputColors and m_nDarkLevel, aren't stored.
void CCameraPreferences::Write(CStream& stream) const {
    CStreamable::Write(stream);
    FieldWriter writer(stream);
    TransferCore(writer, *this);
    TransferGroups(writer, *this);
    TransferTail(writer, *this);
}

void CCameraPreferences::Read(CStream& stream) {
    CStreamable::Read(stream);
    // Gives a value to what the stream lacks, and also to the fields that are never stored.
    SetDefaults();
    FieldReader reader(stream);
    TransferCore(reader, *this);
    // SetDefaults has just set the current revision. Clearing it makes a record whose groups end
    // before the revision count as an old one.
    m_nRevision = 0;
    TransferGroups(reader, *this);
    // An older record is read to the end of its groups only to reach the tail. With revision 17
    // the core and the groups go back to the defaults, while the noise levels and switches of the
    // tail still come from the stream.
    if (m_nRevision < kRevision) SetDefaults();
    TransferTail(reader, *this);
}
