// One file of a local copy of a bank back's storage: a header of 64 bytes, then an image's header block and
// readout, or a calibration record, with their bytes as the back sent them.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "engine/camera/storage/storage_tables.h"
#include "engine/camera/storage/storage_transfer.h"
#include "engine/foundation/streams/file_spec.h"
#include "engine/foundation/streams/stream.h"

struct ItemFileHeader {
    static constexpr std::int32_t kSize = 64;
    static constexpr std::uint32_t kLargestData = 64 << 20;

    void Write(CStream& stream) const;

    FatEntry entry;
    std::uint32_t headerBlockSize = 0;
    std::uint32_t dataSize = 0;
};

CFileSpec MakeItemFileSpec(const CFileSpec& folder, const StoredImageId& id);

// Reads such a file.
class CItemFile {
public:
    // Null for a file that is missing, or shorter than its header says.
    static std::optional<CItemFile> Open(CFileSpec spec);

    const ItemFileHeader& GetHeader() const { return m_header; }
    std::vector<std::uint8_t> ReadHeaderBlock();
    // The first bytes of the data; fails when there are fewer.
    BackResult StreamData(std::uint64_t byteCount, const BlockSink& sink);

private:
    std::unique_ptr<CStream> m_stream;
    ItemFileHeader m_header;
};
