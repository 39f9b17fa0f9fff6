/*
 * Gives each copied item a file name and puts a fixed 64-byte header before its bytes, so that
 * both parts can be told apart again without the back. Open checks that header against the file's
 * length, and the two readers rely on the sizes in it. Each reader seeks to its own part first, so
 * they can be called repeatedly and in either order.
 */
#include "engine/camera/storage/item_file.h"

#include <algorithm>
#include <cstdio>

#include "engine/foundation/streams/stream_factory.h"

void ItemFileHeader::Write(CStream& stream) const {
    // The ten words that get no value are written as zeros and fill the header to 64 bytes. Open
    // reads the six fields in this same order.
    const std::array<std::uint32_t, kSize / 4> words{
        entry.id.image, entry.id.serial, entry.smallLocation, entry.largeLocation, headerBlockSize, dataSize};
    stream.WriteInt32Array(words.data(), words.size());
}

CFileSpec MakeItemFileSpec(const CFileSpec& folder, const StoredImageId& id) {
    char name[32];
    std::snprintf(name, sizeof name, "im%08x%08x.%s", id.serial, id.image,
                  id.image >= kFirstCalibrationId ? "ibc" : "ibi");
    CFileSpec spec = folder;
    spec.AppendToName(name);
    return spec;
}

std::optional<CItemFile> CItemFile::Open(CFileSpec spec) {
    spec.SetReadOnly(true);
    if (!gStreamFactory->FileExists(spec)) return std::nullopt;
    CItemFile file;
    file.m_stream = gStreamFactory->OpenFileStream(spec);
    if (!file.m_stream->IsOK()) return std::nullopt;
    ItemFileHeader& header = file.m_header;
    for (std::uint32_t* field : {&header.entry.id.image, &header.entry.id.serial, &header.entry.smallLocation,
                                 &header.entry.largeLocation, &header.headerBlockSize, &header.dataSize}) {
        *field = file.m_stream->ReadUInt32();
    }
    // Summed in 64 bits, since two sizes near 4 GB would wrap in 32 and let a short file pass.
    const std::int64_t size = std::int64_t{header.kSize} + header.headerBlockSize + header.dataSize;
    if (std::max(header.headerBlockSize, header.dataSize) > header.kLargestData ||
        file.m_stream->GetSize() < size)
        return std::nullopt;
    return file;
}

std::vector<std::uint8_t> CItemFile::ReadHeaderBlock() {
    std::vector<std::uint8_t> block(m_header.headerBlockSize);
    m_stream->Seek(m_header.kSize);
    if (!block.empty()) block.resize(m_stream->Read(block.data(), static_cast<std::int32_t>(block.size())));
    return block;
}

BackResult CItemFile::StreamData(std::uint64_t byteCount, const BlockSink& sink) {
    if (byteCount > m_header.dataSize) return BackResult::kFailed;
    m_stream->Seek(std::int64_t{m_header.kSize} + m_header.headerBlockSize);
    return StreamBytes(*m_stream, byteCount, sink);
}
