// Opening, changing and closing a raw capture file, its names and its texts.

#include "engine/rawfiles/capture_file/raw_image_file.h"

#include <algorithm>
#include <exception>

#include "common/scoped_value.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/texts/text_helpers.h"
#include "engine/imagemodel/image_kinds.h"
#include "engine/rawfiles/capture_file/back_image_record.h"
#include "engine/rawfiles/capture_file/capture_file_tags.h"
#include "engine/rawfiles/capture_file/stored_records.h"
#include "engine/rawfiles/capture_file/watched_stream.h"
#include "engine/rawfiles/dng/raw_tag_reader.h"
#include "engine/rawfiles/tiff/image_file_directory.h"
#include "engine/rawfiles/tiff/other_texts.h"

namespace {

// Of the file specs of images in a back's storage.
constexpr std::uint32_t kBackImageCreator = 0x536C766E;  // Slvn
constexpr std::uint32_t kBackImageType = 0x52415730;     // RAW0

}  // namespace

// --- Building ---

CRawImageFile::CRawImageFile() = default;

// The scope keeps one read-only open around all the reads, so the calls below that open the file
// themselves find it open. Opening has already taken the first directory's size, which ReadDNGTags
// then replaces with that of the raw picture.
CRawImageFile::CRawImageFile(const CFileSpec& spec) : m_fileSpec(spec) {
    const CTempOpen open(*this, kReadOnly);
    if (!IsOpen() || !m_pDirectory->IsValid()) return;
    LoadIPTC();
    if (m_pDirectory->FindTag(kTagDNGVersion)) {
        m_fileKind = RawFileKind::kDNG;
        ReadDNGTags();
    }
    ReadSourceInfo();
}

// The record must not be null here, unlike in SetImageRecord. The kind set here makes OpenFile
// refuse, so such an object never gets a stream or a directory.
CRawImageFile::CRawImageFile(std::unique_ptr<CBackImageRecord> record)
    : m_fileKind(RawFileKind::kBackImage),
      m_pImageRecord(std::move(record)),
      m_sourceKind(RawSourceKind::kCameraCapture) {
    const CBackImageRecord::Summary image = m_pImageRecord->GetSummary();
    m_fileSpec = CFileSpec(image.name, static_cast<std::int16_t>(image.volumeNumber), image.folderNumber,
                           true, kBackImageCreator, kBackImageType);
    m_fileDate = m_captureDate = image.date;
    m_outputWidth = m_width = image.width;
    m_outputHeight = m_height = image.height;
    // Capture types 3 and 4 mean four and sixteen shots; every other value counts as one shot.
    m_shotCount = image.captureType == 3   ? CRawImageBufferInfo::kFourShots
                  : image.captureType == 4 ? CRawImageBufferInfo::kSixteenShots
                                           : CRawImageBufferInfo::kOneShot;
    m_captureIdentity = MakeCaptureIdentity(image.folderNumber, image.volumeNumber);
}

void CRawImageFile::SetImageRecord(std::unique_ptr<CBackImageRecord> record) {
    m_pImageRecord = std::move(record);
    // Taking the record away leaves the capture identity as it was.
    if (!m_pImageRecord) return;
    const CBackImageRecord::Summary image = m_pImageRecord->GetSummary();
    m_captureIdentity = MakeCaptureIdentity(image.folderNumber, image.volumeNumber);
}

CRawImageFile::~CRawImageFile() {
    Close();
}

void CRawImageFile::ReadDNGTags() {
    CRawTagReader reader(m_pStream.get());
    // Without these tags the object stays a DNG file, but with the size of its first directory and
    // no source info.
    if (!reader.ReadCaptureTags()) return;
    const CRawCaptureParams& params = reader.GetParams();
    m_pSourceInfo.emplace();
    m_pSourceInfo->SetCaptureInfo(CRawCaptureInfoFromTags(params));
    m_pSourceInfo->SetDateTime(CDateTime(params.m_nYear, params.m_nMonth, params.m_nDay, params.m_nHour,
                                         params.m_nMinute, params.m_nSecond));
    m_outputWidth = m_width = params.m_nRawWidth;
    m_outputHeight = m_height = params.m_nRawLength;
}

// --- Opening and closing ---

CRawImageFile::CTempOpen::CTempOpen(CRawImageFile& file, bool readOnly)
    : m_file(file),
      m_hasOpened(!file.IsOpen() && file.OpenFile(readOnly)),
      m_exceptionsBefore(std::uncaught_exceptions()) {}

CRawImageFile::CTempOpen::~CTempOpen() {
    if (!m_hasOpened) return;
    // The count is compared with the one at construction, not with zero, because a scope may
    // itself start during unwinding. Begun with one exception in flight and ended with one, it
    // closes normally and commits; ended with two, it drops the changes.
    if (std::uncaught_exceptions() > m_exceptionsBefore) {
        m_file.Release();
    } else {
        m_file.Close();
    }
}

bool CRawImageFile::Open(bool readOnly) {
    if (IsOpen() && m_fileSpec.IsReadOnly() == readOnly) return true;
    // Changing the mode commits what is pending, as any Close does.
    Close();
    return OpenFile(readOnly);
}

bool CRawImageFile::CanOpen(bool readOnly) const {
    if (m_newFile) return true;
    // The factory makes a file that is missing.
    if ((readOnly || m_hadContents) && !gStreamFactory->FileExists(m_fileSpec)) return false;
    // A file expected to be new must still be empty when it is first opened for writing.
    if (!readOnly && m_isNew && gStreamFactory->GetFileVersion(m_fileSpec).value_or(FileVersion()).size != 0)
        return false;
    // Opening it would take the user's write protection away.
    return readOnly || !gStreamFactory->IsMarkedReadOnly(m_fileSpec);
}

bool CRawImageFile::OpenFile(bool readOnly) {
    if (m_fileKind == RawFileKind::kBackImage || m_fileSpec.GetCreator() == kBackImageCreator) return false;
    if (m_fileSpec.GetFullPath().empty() || !CanOpen(readOnly)) return false;
    // The claim comes before the stream and then passes into it, so it lasts as long as the file
    // is open for writing. Each early return below gives it up again.
    std::unique_ptr<CWriteClaim> claim = readOnly ? nullptr : CWriteClaim::Take(m_fileSpec.GetFullPath());
    if (!readOnly && !claim) return false;
    // Must precede the opening: the spec is all that the factory gets to know the mode from. Open
    // and BeginChange ask it later, too.
    m_fileSpec.SetReadOnly(readOnly);
    std::shared_ptr<CStream> file;
    // The pointer to a new file's stream owns nothing. m_newFile keeps the stream, so the file has
    // to be closed before m_newFile is replaced or given up.
    if (m_newFile)
        file = {std::shared_ptr<void>(), &m_newFile->GetStream()};
    else
        file = gStreamFactory->OpenFileStream(m_fileSpec);
    if (!file->IsOK()) return false;

    auto stream = std::make_unique<CWatchedStream>(std::move(file), std::move(claim));
    // The directory gets a bare pointer to the stream, which is why Release drops the directory
    // first.
    m_pDirectory = std::make_unique<CImageFileDirectory>(stream.get(), true);
    m_pStream = std::move(stream);
    // The first opening for writing under the file's own name ends the demand that it be empty, as
    // later ones will find contents. Reading, or writing to m_newFile, leaves the flag alone.
    m_isNew &= readOnly || m_newFile;
    TakeImageSize();
    return true;
}

void CRawImageFile::UseNewFile(std::unique_ptr<CNewFile> file) {
    Close();
    m_newFile = std::move(file);
}

void CRawImageFile::KeepNewFile() {
    if (!m_newFile) return;
    // Runs while m_newFile is still set, so whatever it writes through this object goes to the
    // unnamed file.
    if (m_lastStep) m_lastStep();
    Close();
    const std::unique_ptr<CNewFile> file = std::exchange(m_newFile, nullptr);
    file->SetFileSpec(m_fileSpec);
    // Whoever tries again after a failure makes a file under the name itself.
    m_hadContents = false;
    file->Commit();
    m_hadContents = true;
    // Reached only when Commit didn't throw; after a failure a file that was expected to be empty
    // is still checked for that.
    m_isNew = false;
}

void CRawImageFile::TakeImageSize() {
    if (!m_pDirectory->IsValid()) return;
    m_hadContents = true;
    m_resolution = static_cast<std::int32_t>(std::min<double>(m_pDirectory->GetXResolution(), INT32_MAX));
    // A size that waits for SaveChanges must survive a reopening, and so must the raw size of a
    // DNG file.
    m_imageType = m_pDirectory->GetOutputMode();
    // The first image of a DNG file is only its preview.
    if (m_sizeChanged || m_pSourceInfo) return;
    // The file's values are unsigned: 4000000000 becomes 2147483647 instead of turning negative.
    m_width = static_cast<std::int32_t>(std::min<std::uint32_t>(m_pDirectory->GetImageWidth(), INT32_MAX));
    m_height = static_cast<std::int32_t>(std::min<std::uint32_t>(m_pDirectory->GetImageLength(), INT32_MAX));
}

void CRawImageFile::Close() {
    bool isSaved = false;
    try {
        // Only kBegun can hold changes to commit. After kFailed nothing is logged here, since
        // Change has already told its caller.
        isSaved = m_writing != Writing::kBegun || Commit();
    } catch (...) {
        // Logged below: destructors call this.
    }
    if (!isSaved)
        DebugLog(kDebugLogAlways, "The last changes of %s could not be saved.", m_fileSpec.GetName().c_str());
    Release();
}

// Closes the file without what was not committed.
void CRawImageFile::Release() {
    try {
        // A commit leaves the state at kBegun, so this also runs after a successful one and then
        // must find only what came later.
        if (m_writing == Writing::kBegun || m_writing == Writing::kFailed) m_pDirectory->AbandonUpdate();
    } catch (...) {
        // The file is whole all the same, only longer than it need be.
    }
    m_writing = Writing::kNotBegun;
    m_pDirectory.reset();
    m_pStream.reset();
}

bool CRawImageFile::IsKnownRawFile() {
    if (m_fileKind == RawFileKind::kBackImage) return m_pImageRecord->GetSummary().hasImage;
    const CTempOpen open(*this, kReadOnly);
    if (!IsOpen() || !m_pDirectory->IsValid()) return false;
    // The thumbnail tag alone is enough. Without it the file must be a DNG whose make matches one
    // of these names exactly, letter case included.
    if (m_pDirectory->FindTag(kTagThumbnail)) return true;
    const std::string& make = m_pDirectory->GetMake();
    return m_pDirectory->FindTag(kTagDNGVersion) &&
           (make == "Marlo Digital Back Ruk" || make == "Digital Back Ruk" || make == "Marlo Camera AG");
}

// --- Changing ---

bool CRawImageFile::IsSound() {
    // An empty file is a new one, with nothing in it that could be damaged.
    if (m_pStream->GetSize() == 0) return true;
    // Samples whose offset is lost would count as free space.
    const CTag* const samples = m_pDirectory->FindTag(kTagRawSamples);
    if (samples && samples->IsOutOfLine() && samples->m_nValue == 0) return false;
    constexpr std::uint16_t roomyTags[] = {kTagBinarySettings, kTagKeyedSettings};
    return m_pDirectory->IsWhole(roomyTags) && !m_pDirectory->FindTag(kTagDNGVersion) &&
           AreRecordsUnderstood(*m_pDirectory);
}

bool CRawImageFile::BeginChange() {
    if (!IsOpen() || m_fileSpec.IsReadOnly()) return false;
    if (m_writing == Writing::kNotBegun) {
        // Set before the check, so that a file found unsound, or one whose check throws, stays
        // refused until it is closed. The check runs once for each opening.
        m_writing = Writing::kRefused;
        if (!IsSound()) return false;
        m_pDirectory->BeginUpdate();
        m_writing = Writing::kBegun;
    }
    // Asked at every change, so an error of the stream since the last one stops all further
    // writing.
    if (m_pStream->HasFailed()) m_writing = Writing::kFailed;
    return m_writing == Writing::kBegun;
}

// Calls may nest, as SaveIPTC does within SaveChanges. The inner one finds the file open and
// leaves the commit to the outer one.
RawFileStatus CRawImageFile::Change(const std::function<bool(CImageFileDirectory&)>& change) {
    if (m_fileKind != RawFileKind::kOwn) return RawFileStatus::kFailed;
    const CTempOpen open(*this, kReadWrite);
    if (!BeginChange()) return RawFileStatus::kFailed;
    try {
        // Commits here although closing would do it as well, because Close can only log a failure
        // and this can return it.
        if (change(*m_pDirectory) && (!open.HasOpened() || Commit())) return RawFileStatus::kOK;
    } catch (...) {
        m_writing = Writing::kFailed;
        throw;
    }
    // One failed change spoils the others too: everything since the last commit is dropped when
    // the file is closed.
    m_writing = Writing::kFailed;
    return RawFileStatus::kFailed;
}

bool CRawImageFile::Commit() {
    if (!BeginChange()) return false;
    // Within ChangeAtOnce a commit only reports that writing is still possible.
    if (m_defersCommits) return true;
    // A directory cannot be written without an image, and what a new file has got so far must not wait for
    // it.
    if (m_pDirectory->GetImageLength() == 0) {
        // A new file that has got nothing yet counts as saved without being written. With tags but
        // no image it gets one of 1 by 1 pixel.
        if (m_pDirectory->GetTagCount() == 0 && !m_pDirectory->GetNext()) return true;
        if (!m_pDirectory->SetImage(1, 1, kModeRGB16, kNominalResolution, kNoResolutionUnit)) return false;
    }
    if (!m_pDirectory->CommitUpdate()) return false;
    m_hadContents = true;
    return true;
}

RawFileStatus CRawImageFile::LoadInfo() {
    const CTempOpen open(*this, kReadOnly);
    const RawFileStatus status = ReadSettings();
    LoadIPTC();
    // A file without a source record counts as a camera capture. The returned status tells of the
    // settings alone.
    if (!ReadSourceInfo()) m_sourceKind = RawSourceKind::kCameraCapture;
    return status;
}

RawFileStatus CRawImageFile::SaveChanges() {
    return Change([this](CImageFileDirectory& directory) {
        // Settings that were never loaded are left alone; writing them would put an empty list in
        // the place of the stored ones.
        if (m_settingsLoaded && WriteSettings() != RawFileStatus::kOK) return false;
        if (SaveIPTC() != RawFileStatus::kOK) return false;
        ApplyImageSize();
        directory.SetResolution(kNominalResolution);
        directory.SetResolutionUnit(kNoResolutionUnit);
        // Needed when the file was open before, as Change then doesn't commit by itself.
        return Commit();
    });
}

RawFileStatus CRawImageFile::ChangeAtOnce(const std::function<bool()>& changes) {
    const auto runDeferred = [&] {
        // The flag must be back before the Commit below, which would otherwise return true without
        // writing. Change keeps the file open throughout, so inner scopes neither close nor commit
        // it.
        const ScopedValue defer(m_defersCommits, true);
        return changes();
    };
    return Change([&](CImageFileDirectory&) { return runDeferred() && Commit(); });
}

RawFileStatus CRawImageFile::CompactFile() {
    return Change([this](CImageFileDirectory& directory) {
        // What is pending is committed first, and nothing is compacted if that fails.
        return Commit() && directory.IsValid() && directory.CompactUpdate();
    });
}

// --- Names and texts ---

std::string CRawImageFile::GetBaseName() const {
    const std::string& name = m_fileSpec.GetName();
    if (m_fileKind == RawFileKind::kBackImage) return name;
    for (const std::string_view extension : {".qvx", ".dng", ".DNG"}) {
        // A name that is nothing but an extension stays whole. Only one extension goes:
        // "a.qvx.dng" gives "a.qvx", while "a.QVX" is returned unchanged.
        if (name.size() > extension.size() && name.ends_with(extension))
            return name.substr(0, name.size() - extension.size());
    }
    return name;
}

bool CRawImageFile::IsImageBankFile() const {
    return m_pImageRecord && m_fileSpec.GetName().find("ibi") != std::string::npos;
}

void CRawImageFile::LoadIPTC() {
    const CTempOpen open(*this, kReadOnly);
    // When the file cannot be opened, the texts in memory stay as they are.
    if (IsOpen()) m_iptc.Read(*m_pDirectory);
}

CIPTCHandler CRawImageFile::ReadAllTexts() {
    const CTempOpen open(*this, kReadOnly);
    if (IsOpen()) {
        m_iptc.Read(*m_pDirectory);
        // The other programs' texts go into m_iptc itself, not into a copy, so a later SaveIPTC
        // works with them too.
        AddOtherTexts(*m_pDirectory, m_iptc);
    }
    return m_iptc;
}

RawFileStatus CRawImageFile::SaveIPTC() {
    // Write returns 0 for success. Called alone on a closed file, this takes effect at once.
    return Change([this](CImageFileDirectory& directory) { return m_iptc.Write(directory) == 0; });
}

CTagIPTC CRawImageFile::GetIPTCTag(std::uint8_t dataSet, std::int32_t occurrence) const {
    return m_iptc.GetTag(dataSet, occurrence);
}

void CRawImageFile::SetIPTCTag(std::uint8_t record, std::uint8_t dataSet, const std::string& text) {
    // Changes the texts in memory only, until SaveIPTC or SaveChanges.
    m_iptc.AddTag(CTagIPTC(record, dataSet, text));
}

// Searches the texts in memory and doesn't open the file, so they must have been loaded before.
bool CRawImageFile::MatchesText(const std::string& text) const {
    if (ContainsNoCase(GetBaseName(), text)) return true;
    for (const std::uint8_t dataSet : {CTagIPTC::kByline, CTagIPTC::kRightsNotice, CTagIPTC::kCaption}) {
        if (ContainsNoCase(m_iptc.GetTag(dataSet).GetText(), text)) return true;
    }
    for (std::int32_t i = 0; i < m_iptc.GetCount(); ++i) {
        if (ContainsNoCase(m_iptc.GetTag(CTagIPTC::kKeywords, i).GetText(), text)) return true;
    }
    return false;
}
