/*
 * Moves records between the tags of a TIFF directory and memory. ReadBlock copies a tag's bytes
 * into a memory stream with the file's byte order, and the readers work on that copy. The writers
 * build whole blocks in memory before WriteBlock adds a tag. Settings are written in two forms,
 * keyed and binary, while reading takes the first one present of keyed, binary and oldest.
 * AreRecordsUnderstood uses the same readers to judge whether the records may be written again.
 */
#include "engine/rawfiles/capture_file/stored_records.h"

#include <algorithm>
#include <stdexcept>

#include "engine/foundation/archives/key_coder.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/streams/stream_memory.h"
#include "engine/foundation/streams/stream_strict.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_description.h"
#include "engine/rawfiles/capture_file/capture_file_tags.h"
#include "engine/rawfiles/tiff/image_file_directory.h"

namespace {

constexpr char kSettingsKey[] = "ImageSettings";
constexpr char kCurrentIndexKey[] = "CurrentIx";

// The room for the settings grows in these steps.
constexpr std::uint32_t kKeyedSettingsStep = 400000;
constexpr std::uint32_t kBinarySettingsStep = 200000;

// No setting is shorter in either form. It bounds the memory that a damaged count can take.
constexpr std::int64_t kLeastSettingBytes = 100;
// Of all that a tag may hold of records.
constexpr std::uint32_t kMostRecordBytes = 64 << 20;

// A tag's data in memory, in the file's byte order; null when the tag has none. With `isSized` they begin
// with their length, and only that much is read.
std::unique_ptr<CStreamMemory> ReadBlock(const CImageFileDirectory& directory, std::uint16_t tag,
                                         bool isSized) {
    std::uint32_t size = 0;
    CStream* const file = directory.SeekTagData(tag, size);
    if (!file) return nullptr;
    if (isSized) {
        const std::int64_t start = file->Tell();
        // The length leaves out its own four bytes: 200 in a tag of 400000 bytes makes a block of
        // 204. The sum is taken in 64 bits so that a huge length can't wrap round. One that
        // overruns the tag gives an empty block, not null.
        const std::uint64_t length = std::uint64_t{file->ReadUInt32()} + 4;
        size = length <= size ? static_cast<std::uint32_t>(length) : 0;
        // Back to the start, since the block keeps its length in front.
        file->Seek(start);
    }
    std::vector<std::uint8_t> bytes(std::min(size, kMostRecordBytes));
    // After a short read the block shrinks to the bytes that came.
    bytes.resize(file->Read(bytes.data(), static_cast<std::int32_t>(bytes.size())));
    auto block = std::make_unique<CStreamMemory>(std::move(bytes));
    block->SetBigEndian(file->IsBigEndian());
    return block;
}

// The tag gets `room` bytes, of which only the block's are written here, so `room` must not be
// smaller than the block.
bool WriteBlock(CImageFileDirectory& directory, std::uint16_t tag, const CStreamMemory& block,
                std::uint32_t room) {
    CStream* const file = directory.AddTagBlock(tag, kTiffByte, room);
    if (file) file->Write(block.GetBytes().data(), static_cast<std::int32_t>(block.GetBytes().size()));
    return file != nullptr;
}

// Rounds up to whole steps with at least one byte to spare: with a step of 200000, a block of
// 150000 bytes gets 200000, and one of exactly 200000 gets 400000. Blocks that reach
// kMostRecordBytes are refused, since ReadBlock copies no more than that.
bool WriteRoomyBlock(CImageFileDirectory& directory, std::uint16_t tag, CStreamMemory& block,
                     std::uint32_t step) {
    if (block.GetSize() >= kMostRecordBytes) return false;
    return WriteBlock(directory, tag, block, static_cast<std::uint32_t>(block.GetSize() / step + 1) * step);
}

std::optional<StoredSettings> ReadKeyedSettings(CStream& block) {
    const std::unique_ptr<CKeyCoder> coder = gStreamFactory->CreateKeyCoder(&block, 0);
    if (!coder || !coder->HasKey(kSettingsKey)) return std::nullopt;
    std::int32_t count = 0;
    // The first call has no destination and serves to get the count, which is checked before
    // memory is taken for it: a block of 1000 bytes can have 10 settings at most.
    coder->ReadObjectArray(kSettingsKey, nullptr, count);
    if (count > block.GetSize() / kLeastSettingBytes) return std::nullopt;

    StoredSettings stored;
    std::vector<CStreamable*> records;
    for (std::int32_t i = 0; i < count; ++i) {
        // The plain pointers stay valid while the list grows, since each setting has its own place
        // on the heap.
        records.push_back(stored.settings.emplace_back(std::make_unique<CImageSetting>()).get());
    }
    coder->ReadObjectArray(kSettingsKey, records.data(), count);
    // HasNewerSetting dereferences both parts without a test, so one setting that lacks either
    // fails the whole read.
    const auto isRead = [](const auto& setting) {
        return setting->GetCorrection() && setting->GetDescription();
    };
    if (!std::ranges::all_of(stored.settings, isRead)) return std::nullopt;
    stored.currentIndex = coder->ReadLong(kCurrentIndexKey);
    return stored;
}

// Reads the layout that WriteStoredSettings makes: the current index, the count, then each setting
// behind its size.
std::optional<StoredSettings> ReadBinarySettings(CStream& block) {
    StoredSettings stored;
    stored.currentIndex = block.ReadInt32();
    const std::int32_t count = block.ReadInt32();
    if (count < 0) return std::nullopt;
    for (std::int32_t i = 0; i < count; ++i) {
        const std::int32_t size = block.ReadInt32();
        const std::int64_t end = block.Tell() + size;
        // A count that is too high ends here as soon as a size runs past the block, before that
        // setting is created.
        if (size < kLeastSettingBytes || end > block.GetSize()) return std::nullopt;
        stored.settings.emplace_back(std::make_unique<CImageSetting>())->Read(block);
        // Goes by the stored size and not by what Read took, so anything that a newer version
        // appended is skipped.
        block.Seek(end);
    }
    return stored;
}

// The block holds two bare records, the correction first, with no count, size or index. The index
// 0 is supplied here.
StoredSettings ReadOldestSetting(CStream& block) {
    auto correction = std::make_unique<CImageCorrection>();
    auto description = std::make_unique<CImageDescription>();
    correction->Read(block);
    description->Read(block);
    StoredSettings stored{.settings = {}, .currentIndex = 0, .isOldestForm = true};
    stored.settings.push_back(std::make_unique<CImageSetting>(std::move(correction), std::move(description)));
    return stored;
}

bool IsNewer(const CStreamable& record) {
    return record.GetReadVersion() > record.GetVersion();
}

bool HasNewerSetting(const StoredSettings& stored) {
    return std::ranges::any_of(stored.settings, [](const auto& setting) {
        return IsNewer(*setting) || IsNewer(*setting->GetCorrection()) || IsNewer(*setting->GetDescription());
    });
}

// The nested records have versions of their own, so each level is compared: an outer record of a
// known version may hold a newer inner one.
bool IsNewerSource(const CSourceInfo& info) {
    const CRawCaptureInfo* const capture = info.GetCaptureInfo();
    return IsNewer(info) ||
           (capture &&
            (capture->m_nFormatVersion > CRawCaptureInfo::kFormatVersion ||
             capture->m_BufferInfo.m_nFormatVersion > CRawImageBufferInfo::kFormatVersion ||
             capture->m_BufferInfo.m_ColorInfo.m_nFormatVersion > CRawColorCorrectionInfo::kFormatVersion));
}

}  // namespace

// The first tag found decides: a damaged keyed form gives nothing, and the binary one isn't tried
// instead. A file with none of the three gives an empty list without an index, which is a valid
// result.
std::optional<StoredSettings> ReadStoredSettings(const CImageFileDirectory& directory) {
    if (const auto block = ReadBlock(directory, kTagKeyedSettings, true)) return ReadKeyedSettings(*block);
    if (const auto block = ReadBlock(directory, kTagBinarySettings, false)) return ReadBinarySettings(*block);
    if (const auto block = ReadBlock(directory, kTagOldestSetting, false)) return ReadOldestSetting(*block);
    return StoredSettings();
}

// Both forms are complete in memory before a tag is added, so a setting without its correction or
// description leaves the directory untouched. The binary tag is added only once the keyed one has
// succeeded.
bool WriteStoredSettings(CImageFileDirectory& directory, const SettingList& settings,
                         std::int32_t currentIndex) {
    const auto count = static_cast<std::int32_t>(settings.size());
    CStreamMemory binary;
    binary.SetBigEndian(directory.IsBigEndian());
    binary.WriteInt32(currentIndex);
    binary.WriteInt32(count);
    std::vector<const CStreamable*> records;
    for (const auto& setting : settings) {
        if (!setting->GetCorrection() || !setting->GetDescription()) return false;
        setting->WriteSized(binary);
        records.push_back(setting.get());
    }

    const std::unique_ptr<CKeyCoder> coder = gStreamFactory->CreateKeyCoder(nullptr, 0);
    if (!coder) return false;
    coder->WriteObjectArray(kSettingsKey, records.data(), count);
    coder->WriteLong(kCurrentIndexKey, currentIndex);
    CStreamMemory keyed;
    keyed.SetBigEndian(directory.IsBigEndian());
    return coder->SaveToStream(keyed, true) &&
           WriteRoomyBlock(directory, kTagKeyedSettings, keyed, kKeyedSettingsStep) &&
           WriteRoomyBlock(directory, kTagBinarySettings, binary, kBinarySettingsStep);
}

std::optional<CSourceInfo> ReadStoredSourceInfo(const CImageFileDirectory& directory) {
    std::unique_ptr<CStreamMemory> block = ReadBlock(directory, kTagSourceInfo, true);
    // The legacy tag holds a bare capture record, so the source kind and the approval have to be
    // derived from it.
    const bool isLegacy = !block;
    if (isLegacy) block = ReadBlock(directory, kTagLegacyCaptureInfo, false);
    if (!block) return std::nullopt;

    CSourceInfo info;
    CStreamStrict whole(*block);
    try {
        if (isLegacy) {
            // Must come first: it creates the capture record that the next line dereferences.
            info.SetSourceKind(RawSourceKind::kCameraCapture);
            info.GetCaptureInfo()->ReadFields(whole, RecordForm::kLegacy);
            info.SetApproved(info.GetCaptureInfo()->m_nFlags & CRawCaptureInfo::kApprovedFlag);
        } else {
            info.ReadSized(whole);
        }
    } catch (const std::runtime_error&) {
        // The caller gets the same empty result for a record that fails to read as for a missing
        // one.
        return std::nullopt;
    }
    return info;
}

void ReadSizedRecord(const CImageFileDirectory& directory, std::uint16_t tag, CStreamable& record) {
    if (const std::unique_ptr<CStreamMemory> block = ReadBlock(directory, tag, true))
        record.ReadSized(*block);
}

// The room is exactly the block's size, so unlike the settings such a record has no spare bytes.
bool WriteSizedRecord(CImageFileDirectory& directory, std::uint16_t tag, const CStreamable& record) {
    CStreamMemory block;
    block.SetBigEndian(directory.IsBigEndian());
    record.WriteSized(block);
    return WriteBlock(directory, tag, block, static_cast<std::uint32_t>(block.GetSize()));
}

bool AreRecordsUnderstood(const CImageFileDirectory& directory) {
    if (directory.FindTag(kTagNewerThumbnail)) return false;
    // An empty result from ReadStoredSourceInfo can mean absent or damaged. Looking for the tags
    // first tells the two apart, so a file without a source record can still pass.
    if (directory.FindTag(kTagSourceInfo) || directory.FindTag(kTagLegacyCaptureInfo)) {
        const std::optional<CSourceInfo> info = ReadStoredSourceInfo(directory);
        if (!info || IsNewerSource(*info)) return false;
    }
    const std::optional<StoredSettings> stored = ReadStoredSettings(directory);
    if (!stored || HasNewerSetting(*stored)) return false;
    // Only the binary form tells the versions of all its records.
    const auto binary = ReadBlock(directory, kTagBinarySettings, false);
    // Without a binary tag an empty list takes its place, which has nothing newer in it and
    // passes.
    const std::optional<StoredSettings> copy = binary ? ReadBinarySettings(*binary) : StoredSettings();
    return copy && !HasNewerSetting(*copy);
}
