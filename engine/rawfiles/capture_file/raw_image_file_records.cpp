// The settings and the source record of a raw capture file.

#include <algorithm>

#include "engine/rawfiles/capture_file/capture_file_tags.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "engine/rawfiles/capture_file/stored_records.h"
#include "engine/rawfiles/tiff/image_file_directory.h"

// --- Settings ---

RawFileStatus CRawImageFile::ReadSettings() {
    // Such a file takes no settings from a directory. The list is left as it is, and that counts
    // as success.
    if (m_pImageRecord) return RawFileStatus::kOK;
    const CTempOpen open(*this, kReadOnly);
    if (!IsOpen()) return RawFileStatus::kFailed;
    std::optional<StoredSettings> stored = ReadStoredSettings(*m_pDirectory);
    // Marked as loaded even if none are stored, since the file has been looked at and an empty
    // list is then the whole truth. A file that could not be opened has returned above, with its
    // list and mark untouched.
    const bool wereLoaded = std::exchange(m_settingsLoaded, true);
    m_settings.clear();
    if (!stored) return RawFileStatus::kFailed;

    m_settings = std::move(stored->settings);
    // The name and dates of a setting in this form are filled in here, from the file's name and
    // the capture date.
    if (stored->isOldestForm) {
        m_settings.front()->SetName(GetBaseName());
        m_settings.front()->SetCreated(m_captureDate);
        m_settings.front()->SetModified(m_captureDate);
    }
    // Without a stored index the present one stays. An index outside the list moves to the last
    // setting: with 3 settings, both 5 and -1 become 2. An empty list keeps the index as it is.
    std::int32_t index = stored->currentIndex.value_or(m_currentIndex);
    if (!m_settings.empty() && (index < 0 || index >= std::ssize(m_settings))) {
        index = static_cast<std::int32_t>(m_settings.size()) - 1;
    }
    // Only a repeated read can show that the setting has changed under a cached picture. On the
    // first read the old index is just a starting value.
    if (wereLoaded && m_thumbnailFromCache && index != m_currentIndex) InvalidateThumbnail();
    m_currentIndex = index;
    return RawFileStatus::kOK;
}

// Whoever edits the list has it whole, or saving would drop the settings that the file has.
void CRawImageFile::LoadSettings() {
    // The result may be ignored: if the file cannot be opened, the mark stays off and the next
    // call tries again.
    if (!m_settingsLoaded) static_cast<void>(ReadSettings());
}

RawFileStatus CRawImageFile::WriteSettings() {
    return Change([this](CImageFileDirectory& directory) {
        // Loads first, because the whole stored list is replaced by the one in memory.
        LoadSettings();
        return WriteStoredSettings(directory, m_settings, m_currentIndex);
    });
}

std::int32_t CRawImageFile::GetSettingCount() {
    LoadSettings();
    return static_cast<std::int32_t>(m_settings.size());
}

CImageSetting* CRawImageFile::GetSetting(std::int32_t index) {
    // The count comes first because it loads the list. The index is then tested against the loaded
    // size.
    return index < GetSettingCount() && index >= 0 ? m_settings[index].get() : nullptr;
}

CImageSetting* CRawImageFile::GetCurrentSetting() {
    // An index without a setting falls back on the last one. Null is left for an empty list.
    CImageSetting* const current = GetSetting(GetCurrentIndex());
    return current ? current : GetSetting(GetSettingCount() - 1);
}

std::int32_t CRawImageFile::GetCurrentIndex() {
    LoadSettings();
    return m_currentIndex;
}

void CRawImageFile::SetCurrentIndex(std::int32_t index) {
    // GetCurrentIndex loads the list first, or a later load would overwrite the index set here.
    // The range is not checked, and GetCurrentSetting copes with an index outside the list.
    if (index != GetCurrentIndex()) InvalidateThumbnail();
    m_currentIndex = index;
}

std::int32_t CRawImageFile::InsertSetting(std::unique_ptr<CImageSetting> setting, std::int32_t index) {
    const std::int32_t count = GetSettingCount();
    // Any index outside the list appends. The caller needs the returned index, as it may differ
    // from the one passed.
    if (index < 0 || index > count) index = count;
    m_settings.insert(m_settings.begin() + index, std::move(setting));
    // The list of a file that cannot be opened just now stays unknown.
    m_settingsLoaded = m_settingsLoaded || !m_hadContents;
    return index;
}

void CRawImageFile::ReplaceSetting(std::int32_t index, std::unique_ptr<CImageSetting> setting) {
    // GetSetting both loads the list and checks the index, so the access below is within range.
    if (!GetSetting(index)) return;
    m_settings[index] = std::move(setting);
    if (index == m_currentIndex) InvalidateThumbnail();
}

bool CRawImageFile::RemoveSetting(std::int32_t index) {
    if (!GetSetting(index)) return false;
    m_settings.erase(m_settings.begin() + index);
    if (index == m_currentIndex) InvalidateThumbnail();
    // Keeps the index on the same setting. With 4 settings and current 2, removing 0 makes it 1.
    // If the current one was the last, index 3 equals the new size 3 and moves to 2. The picture
    // is dropped above, while the index still names the removed setting.
    if (m_currentIndex > index || (m_currentIndex == std::ssize(m_settings) && !m_settings.empty()))
        --m_currentIndex;
    return true;
}

std::string CRawImageFile::MakeUniqueSettingName(const std::string& base) {
    LoadSettings();
    std::string name = base;
    // The base name is tried unchanged, then "base #1", "base #2" and so on until no setting has
    // it.
    for (int number = 1; std::ranges::count(m_settings, name, &CImageSetting::GetName) > 0; ++number) {
        name = base + " #" + std::to_string(number);
    }
    return name;
}

// --- The source record ---

std::optional<CSourceInfo> CRawImageFile::ReadSourceInfo() {
    // Begins with the record held in memory. For the file's own kind the stored record replaces
    // it, even by nothing if none is stored. The one in memory remains only when the file cannot
    // be opened.
    std::optional<CSourceInfo> info = m_pSourceInfo;
    if (m_fileKind == RawFileKind::kOwn) {
        const CTempOpen open(*this, kReadOnly);
        if (IsOpen()) info = ReadStoredSourceInfo(*m_pDirectory);
        if (info) m_approved = info->GetApproved();
    }
    if (!info) return std::nullopt;
    CacheSourceValues(*info);
    m_storedCaptureDate = info->GetDateTime();
    // Year 0 means that no date is recorded, and the capture date known so far is kept. The stored
    // date is taken over regardless, and GetCacheKey builds on it.
    if (m_storedCaptureDate.GetYear() != 0) m_captureDate = m_storedCaptureDate;
    return info;
}

RawFileStatus CRawImageFile::WriteSourceInfo(const CSourceInfo& info) {
    const RawFileStatus status = Change(
        [&](CImageFileDirectory& directory) { return WriteSizedRecord(directory, kTagSourceInfo, info); });
    // The cached values follow only a successful write, so they do not run ahead of the file.
    if (status == RawFileStatus::kOK) CacheSourceValues(info);
    return status;
}

CDateTime CRawImageFile::ReadCustomWhite() {
    CDateTime white;
    const CTempOpen open(*this, kReadOnly);
    // If there is no record, the caller gets a default date. WriteCustomWhite compares with that,
    // so writing a default value to a file without one changes nothing.
    if (IsOpen()) ReadSizedRecord(*m_pDirectory, kTagCustomWhite, white);
    return white;
}

RawFileStatus CRawImageFile::WriteCustomWhite(const CDateTime& white) {
    // Most captures have none, and a commit waits for the disk.
    if (ReadCustomWhite().IsEqual(white)) return RawFileStatus::kOK;
    return Change(
        [&](CImageFileDirectory& directory) { return WriteSizedRecord(directory, kTagCustomWhite, white); });
}

std::uint64_t CRawImageFile::MakeCaptureIdentity(std::int32_t low, std::int32_t high) {
    // The casts to unsigned come first, because a negative low half would otherwise extend its
    // sign over the high one. Low -1 and high 1 give 0x1FFFFFFFF.
    return std::uint64_t{static_cast<std::uint32_t>(high)} << 32 | static_cast<std::uint32_t>(low);
}

void CRawImageFile::CacheSourceValues(const CSourceInfo& info) {
    m_sourceKind = info.GetSourceKind();
    // Without capture info the identity and the shot count keep their earlier values.
    if (const CRawCaptureInfo* const capture = info.GetCaptureInfo()) {
        // A back's file on a memory card has the identity of its record, as the capture that is made of it.
        if (!m_pImageRecord)
            m_captureIdentity = MakeCaptureIdentity(capture->m_nCaptureValue, capture->m_nBackSerial);
        m_shotCount = capture->m_BufferInfo.m_nShotKind;
    }
}

CaptureType CRawImageFile::GetShotMode() const {
    // Any count other than these two is taken as a single shot.
    return m_shotCount == CRawImageBufferInfo::kFourShots      ? CaptureType::kFourShot
           : m_shotCount == CRawImageBufferInfo::kSixteenShots ? CaptureType::kSixteenShot
                                                               : CaptureType::kSingleShot;
}

bool CRawImageFile::IsUnprocessedCapture() const {
    // A capture whose main image is narrower than this still waits for processing, and Unprocess
    // refuses it.
    constexpr std::int32_t leastProcessedWidth = 1000;
    return m_width < leastProcessedWidth && m_sourceKind == RawSourceKind::kCameraCapture;
}

// --- Approval ---

bool CRawImageFile::SetApproved(bool approved) {
    if (m_fileKind == RawFileKind::kOwn) {
        // Keeps the file open for writing through all the steps below, which would otherwise open
        // it one by one.
        const CTempOpen open(*this, kReadWrite);
        if (!BeginChange() || LoadInfo() != RawFileStatus::kOK) return false;
        // The flag is part of the source record, so the whole record is read, changed and written
        // back. Without a record the approval lives in memory only, as it does for files of other
        // kinds.
        if (std::optional<CSourceInfo> info = ReadSourceInfo()) {
            info->SetApproved(approved);
            if (WriteSourceInfo(*info) != RawFileStatus::kOK || SaveChanges() != RawFileStatus::kOK)
                return false;
        }
    }
    // Set last, because ReadSourceInfo puts the stored value into this member on the way, and a
    // failed save must not show the new one.
    m_approved = approved;
    return true;
}
