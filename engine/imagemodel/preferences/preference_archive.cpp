/*
 * Moves the preferences between memory and a binary stream as plain values without tags, so a
 * value is found only by its position, and each writing method has to match the reading method of
 * the same name byte for byte. The reader checks how many bytes are left before it takes a value.
 * After the first shortage m_ended stays set, and the remaining values keep what they had. The
 * image records are read in one step between the first and the other values.
 */
#include "engine/imagemodel/preferences/preference_archive.h"

#include "engine/foundation/texts/text_helpers.h"

void PreferenceWriter::FilePlace(const CFileSpec& file) {
    m_stream.WriteInt16(file.GetVRefNum());
    m_stream.WriteInt32(file.GetParID());
}

void PreferenceWriter::WindowState(const CWindowState& state) {
    m_stream.WriteBool(state.m_open);
    m_stream.WriteInt32(state.m_left);
    m_stream.WriteInt32(state.m_top);
    // The size is stored in place of the right and bottom edges; a window from 100 to 400 is
    // written as 100 and 300, and the reader adds the two again.
    m_stream.WriteInt32(state.Width());
    m_stream.WriteInt32(state.Height());
}

void PreferenceWriter::Device(const CDeviceID& device) {
    m_stream.WriteInt32(device.GetBus());
    m_stream.WriteInt32(device.GetUnit());
}

void PreferenceWriter::ColorAs32(const CRGBPixel& color) {
    m_stream.WriteInt32(color.m_red);
    m_stream.WriteInt32(color.m_green);
    m_stream.WriteInt32(color.m_blue);
}

void PreferenceWriter::ObsoleteSetups() {
    for (std::int32_t n = 0; n < 4; ++n) {
        m_stream.WriteInt8(0);
        m_stream.WriteCString("");
        m_stream.WriteInt16(0);
    }
}

PreferenceReader::PreferenceReader(CStream& stream, std::uint8_t version)
    : m_stream(stream), m_version(version), m_size(stream.GetSize()) {}

bool PreferenceReader::Has(std::int64_t byteCount) {
    // m_ended is never cleared, so with 3 bytes left a refused Int32 also refuses an Int8 after
    // it, which would otherwise take a byte of the wrong value.
    if (m_size - m_stream.Tell() < byteCount) m_ended = true;
    return !m_ended;
}

void PreferenceReader::Skip(std::int64_t byteCount) {
    if (Has(byteCount)) m_stream.Seek(m_stream.Tell() + byteCount);
}

void PreferenceReader::Text(std::string& text, std::size_t maximum) {
    std::string stored;
    // The bytes beyond the maximum are consumed too, which leaves the stream at the next value.
    // Without a closing 0 the caller's text isn't touched.
    while (Has(1)) {
        const char character = static_cast<char>(m_stream.ReadInt8());
        if (character == 0) {
            text = CutCharacters(stored, maximum);
            return;
        }
        stored += character;
    }
}

void PreferenceReader::FilePlace(CFileSpec& file) {
    if (!Has(6)) return;
    file.SetVRefNum(m_stream.ReadInt16());
    file.SetParID(m_stream.ReadInt32());
}

void PreferenceReader::FileName(CFileSpec& file) {
    // Starting from the present name lets a failed read set the same name again.
    std::string name = file.GetName();
    Text(name, 255);
    file.SetName(name);
}

void PreferenceReader::WindowState(CWindowState& state) {
    if (!Has(17)) return;
    state.m_open = m_stream.ReadBool();
    state.m_left = m_stream.ReadInt32();
    state.m_top = m_stream.ReadInt32();
    // Damaged sizes wrap around instead of overflowing.
    state.m_right =
        static_cast<std::int32_t>(static_cast<std::uint32_t>(state.m_left) + m_stream.ReadUInt32());
    state.m_bottom =
        static_cast<std::int32_t>(static_cast<std::uint32_t>(state.m_top) + m_stream.ReadUInt32());
}

void PreferenceReader::Device(CDeviceID& device) {
    if (!Has(8)) return;
    // Read apart, because C++ doesn't fix the order in which two arguments of one call are
    // evaluated.
    const std::int32_t bus = m_stream.ReadInt32();
    device = CDeviceID(bus, m_stream.ReadInt32());
}

void PreferenceReader::ColorAs32(CRGBPixel& color) {
    if (!Has(12)) return;
    // Only the lower 16 bits are kept: 63736 comes back whole, 65536 would become 0.
    color.m_red = static_cast<std::uint16_t>(m_stream.ReadInt32());
    color.m_green = static_cast<std::uint16_t>(m_stream.ReadInt32());
    color.m_blue = static_cast<std::uint16_t>(m_stream.ReadInt32());
}

void PreferenceReader::ObsoleteSetups() {
    std::string name;
    for (std::int32_t n = 0; n < 4; ++n) {
        Skip(1);
        Text(name, 31);
        Skip(2);
    }
}

void PreferenceReader::ObsoleteFrames() {
    std::int16_t count = 0;
    Int16(count);
    std::string name;
    for (std::int32_t n = 0; n < count && !m_ended; ++n) {
        Skip(2 + 4 * 4 + 2);
        Text(name, 31);
    }
}

bool PreferenceReader::ReadImageRecords(std::unique_ptr<CImageCorrection>& correction,
                                        std::unique_ptr<CImageDescription>& description) {
    // Between them and the end of a whole file there are many more values.
    const auto isWhole = [this] { return Has(1); };

    if (!isWhole()) return false;
    std::unique_ptr<CStreamable> record = CStreamable::CreateFromStream(m_stream);
    auto* storedCorrection = dynamic_cast<CImageCorrection*>(record.get());
    if (!storedCorrection || !isWhole()) return false;
    // Ownership moves only after the type is confirmed; a record of another type is destroyed and
    // the caller's correction stays.
    record.release();
    correction.reset(storedCorrection);
    if (correction->GetReadVersion() > correction->GetVersion()) {
        description = std::make_unique<CImageDescription>();
        return false;
    }

    const std::int64_t descriptionStart = m_stream.Tell();
    record = CStreamable::CreateFromStream(m_stream);
    auto* storedDescription = dynamic_cast<CImageDescription*>(record.get());
    if (!storedDescription || !isWhole()) return false;
    record.release();
    description.reset(storedDescription);
    if (description->GetReadVersion() > description->GetVersion()) return false;

    if (correction->GetReadVersion() < 2 && description->GetReadVersion() <= 3) {
        correction->SetMode(OutputMode{ReadLegacyMode(descriptionStart)});
    }
    description->SetCrop(0, 0, 0, 0);
    return true;
}

// Old descriptions carry the output type in one of two bytes after their type, version and frame; the other
// byte is 0.
std::int32_t PreferenceReader::ReadLegacyMode(std::int64_t descriptionStart) {
    const std::int64_t position = m_stream.Tell();
    m_stream.Seek(descriptionStart + 4);
    const std::uint8_t first = m_stream.ReadUInt8();
    const std::uint8_t second = m_stream.ReadUInt8();
    m_stream.Seek(position);
    // Bytes 0 and 2 select 2, and two zeros select 0, before a number above kModeGray16 falls back
    // to RGB.
    const std::int32_t mode = first != 0 ? first : second;
    return mode <= kModeGray16 ? mode : kModeRGB;
}
