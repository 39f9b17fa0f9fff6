/*
 * Gives records their shared binary and keyed forms around the virtual Read and Write. Sizes are
 * found by a trial Write into a counting stream, and types by a map from number to maker, which
 * must be filled before CreateFromStream looks there.
 */
#include "engine/foundation/streams/streamable.h"

#include <algorithm>
#include <map>

#include "engine/foundation/archives/key_coder.h"
#include "engine/foundation/streams/stream.h"
#include "engine/foundation/streams/stream_null.h"

namespace {

constexpr char kVersionKey[] = "streamableVersion";

// Filled while the program loads, and only read from then on.
std::map<std::int16_t, CStreamable::Maker>& RecordMakers() {
    // Being local, the map is made at its first use, so constants in other source files can
    // register whatever the order of their construction.
    static std::map<std::int16_t, CStreamable::Maker> makers;
    return makers;
}

}  // namespace

void CStreamable::Read(CStream& stream) {
    m_readVersion = stream.ReadUInt8();
}

void CStreamable::Write(CStream& stream) const {
    stream.WriteUInt8(GetVersion());
}

void CStreamable::WriteTagged(CKeyCoder& coder) const {
    // A version above 127 is stored as a negative number, 200 as -56; the cast in ReadTagged
    // brings 200 back.
    coder.WriteLong(kVersionKey, static_cast<std::int8_t>(GetVersion()));
}

void CStreamable::ReadTagged(CKeyCoder& coder) {
    m_readVersion = static_cast<std::uint8_t>(coder.ReadLong(kVersionKey));
}

std::int32_t CStreamable::GetSize(bool withPrefix) const {
    CStreamNull counter;
    Write(counter);
    return static_cast<std::int32_t>(counter.GetSize()) + (withPrefix ? 4 : 0);
}

void CStreamable::WriteSized(CStream& stream) const {
    // Write runs twice, first to be counted, and must produce the same number of bytes both times.
    stream.WriteInt32(GetSize(false));
    Write(stream);
}

void CStreamable::ReadSized(CStream& stream) {
    // A negative size comes from a damaged file and must not lead back to records that were read already.
    const std::int32_t size = std::max(stream.ReadInt32(), 0);
    const std::int64_t start = stream.Tell();
    Read(stream);
    // With the record at 104 and a size of 20, the stream goes on at 124, even if Read took only
    // 12 bytes.
    stream.Seek(start + size);
}

void CStreamable::WriteWithType(CStream& stream) const {
    stream.WriteInt16(GetTypeID());
    Write(stream);
}

std::unique_ptr<CStreamable> CStreamable::CreateFromStream(CStream& stream) {
    const auto maker = RecordMakers().find(stream.ReadInt16());
    if (maker == RecordMakers().end()) return nullptr;
    std::unique_ptr<CStreamable> record = maker->second();
    record->Read(stream);
    return record;
}

void CStreamable::RegisterType(std::int16_t typeID, Maker maker) {
    // A number registered again replaces the earlier maker.
    RecordMakers()[typeID] = maker;
}
