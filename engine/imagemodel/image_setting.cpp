/*
 * Stores a setting in two forms, a positional binary record and a keyed archive, and restores it
 * from either. The binary form depends on order, so Read takes the fields exactly as Write puts
 * them. Both readers create an absent correction or description first and then fill the objects in
 * place. The copy constructor goes through the keyed form as well, so a field left out of
 * WriteTagged or ReadTagged is also lost in copies.
 */
#include "engine/imagemodel/image_setting.h"

#include "engine/foundation/archives/key_coder.h"
#include "engine/foundation/streams/stream.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/texts/text_helpers.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"

namespace {

// Records from other hands may hold longer texts.
constexpr std::size_t kMaxTextLength = 255;

// Applies to the binary form alone; ReadTagged takes both texts at their full length.
std::string ReadText(CStream& stream) {
    return CutCharacters(stream.ReadString(), kMaxTextLength);
}

}  // namespace

CImageSetting::CImageSetting() = default;

CImageSetting::CImageSetting(std::unique_ptr<CImageCorrection> correction,
                             std::unique_ptr<CImageDescription> description)
    : m_description(std::move(description)), m_correction(std::move(correction)) {}

// The selection is copied by hand because the keyed form does not carry it. Without a coder the
// copy ends up with empty texts and null parts.
CImageSetting::CImageSetting(const CImageSetting& other) : CStreamable(other), m_selected(other.m_selected) {
    const std::unique_ptr<CKeyCoder> coder = gStreamFactory->CreateKeyCoder(nullptr, 0);
    if (!coder) return;
    other.WriteTagged(*coder);
    ReadTagged(*coder);
}

// Defined here, where both part classes are complete, because the header only declares them and
// unique_ptr needs the full type to delete.
CImageSetting::~CImageSetting() = default;

// Destroys the previous correction, so pointers obtained from GetCorrection before the call must
// not be used afterwards.
void CImageSetting::SetCorrection(std::unique_ptr<CImageCorrection> correction) {
    m_correction = std::move(correction);
}

void CImageSetting::SetDescription(std::unique_ptr<CImageDescription> description) {
    m_description = std::move(description);
}

void CImageSetting::MakeMissingParts() {
    if (!m_correction) m_correction = std::make_unique<CImageCorrection>();
    if (!m_description) m_description = std::make_unique<CImageDescription>();
}

void CImageSetting::Write(CStream& stream) const {
    stream.WriteUInt8(GetVersion());
    stream.WriteString(m_name);
    stream.WriteString(m_info);
    stream.WriteUInt32(m_flags);
    m_created.WriteSized(stream);
    m_modified.WriteSized(stream);
    m_correction->WriteSized(stream);
    m_description->WriteSized(stream);
}

void CImageSetting::Read(CStream& stream) {
    m_readVersion = stream.ReadUInt8();
    m_name = ReadText(stream);
    m_info = ReadText(stream);
    m_flags = stream.ReadUInt32();
    m_created.ReadSized(stream);
    m_modified.ReadSized(stream);
    // Existing parts are reused, which keeps pointers from GetCorrection and GetDescription valid
    // across a read.
    MakeMissingParts();
    m_correction->ReadSized(stream);
    m_description->ReadSized(stream);
}

void CImageSetting::WriteTagged(CKeyCoder& coder) const {
    coder.WriteString("Name", m_name);
    coder.WriteString("Info", m_info);
    // The coder takes signed numbers. The cast back in ReadTagged restores the same bits, even
    // with the top one set: 0x80000000 travels as -2147483648.
    coder.WriteLong("Flags", static_cast<std::int32_t>(m_flags));
    coder.WriteObject("Created", &m_created);
    coder.WriteObject("Modified", &m_modified);
    coder.WriteObject("ImageCorrection", m_correction.get());
    coder.WriteObject("ImageDescription", m_description.get());
}

void CImageSetting::ReadTagged(CKeyCoder& coder) {
    m_name = coder.ReadString("Name");
    m_info = coder.ReadString("Info");
    m_flags = static_cast<std::uint32_t>(coder.ReadLong("Flags"));
    coder.ReadObject("Created", &m_created);
    coder.ReadObject("Modified", &m_modified);
    MakeMissingParts();
    coder.ReadObject("ImageCorrection", m_correction.get());
    coder.ReadObject("ImageDescription", m_description.get());
}
