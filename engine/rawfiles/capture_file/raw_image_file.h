// One raw capture file (".qvx"): a TIFF file whose first directory holds the main image and, in private tags,
// the raw samples, records, settings, thumbnail and clipping mask. The second directory is an 8-bit preview,
// the third the 16-bit picture from which that is rendered. The class also stands for a DNG file, which is
// only read, and for an image in a camera back's storage.
//
// The file is closed between operations: each opens it for its own time unless it is open already, and the
// outermost open decides whether it can be written. One thread uses an object at a time.
//
// What is written goes to unused places of the file and takes effect all at once, in SaveChanges or when the
// file is closed. So a crash or a full disk leaves the file as it was at the last of these moments. Errors of
// the disk come as exceptions; after one, nothing more is written until the file has been closed. A file that
// is damaged, or comes from a newer version, is never written.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "engine/foundation/streams/file_spec.h"
#include "engine/foundation/time/date_time.h"
#include "engine/imagemodel/image_kinds.h"
#include "engine/pipeline/source/full_image_reader.h"
#include "engine/rawfiles/capture_file/source_info.h"
#include "engine/rawfiles/tiff/iptc_handler.h"

class CBackImageRecord;
class CBitMap32Buffer;
class CColorManager;
class CImageCache;
class CImageCorrection;
class CImageData;
class CImageDescription;
class CImageFileDirectory;
class CImageSetting;
class CNewFile;
class CProgress;
class CWatchedStream;
class CWriteClaim;

enum class [[nodiscard]] RawFileStatus : std::int16_t{
    kOK = 0,
    // Of ReadThumbnail: the pixels came from a back's image record.
    kFromRecord = 1,
    kFailed = -1,
    // Of GetThumbnailImage.
    kNotCached = -2,
};

enum class RawFileKind : std::int32_t { kOwn = 0, kDNG = 1, kBackImage = 2 };
// The second directory, and the third.
enum class PreviewDepth { k8Bit, k16Bit };

// 16-bit RGB.
struct RenderedPreview {
    std::int32_t width = 0;
    std::int32_t height = 0;
    std::vector<std::uint16_t> samples;
};

inline constexpr std::int32_t kThumbnailSide = 300;
// The room that a caller's thumbnail buffer must have.
inline constexpr std::size_t kThumbnailBytes = kThumbnailSide * kThumbnailSide * 3;

// A part of a picture, in fractions of its sides.
struct PicturePart {
    float left = 0;
    float top = 0;
    float right = 1;
    float bottom = 1;
};

// The rendered thumbnails of all files. The browser's model makes and deletes it; null while there is none.
extern CImageCache* gThumbnailCache;

class CRawImageFile : public CRawImageInput {
public:
    static constexpr bool kReadOnly = true;
    static constexpr bool kReadWrite = false;

    // Opens the file for a scope, unless it is open. A scope that an exception ends keeps no changes.
    class CTempOpen {
    public:
        CTempOpen(CRawImageFile& file, bool readOnly);
        ~CTempOpen();
        CTempOpen(const CTempOpen&) = delete;
        CTempOpen& operator=(const CTempOpen&) = delete;
        bool HasOpened() const { return m_hasOpened; }

    private:
        CRawImageFile& m_file;
        bool m_hasOpened;
        int m_exceptionsBefore;
    };

    CRawImageFile();
    // Reads the file's size, texts and source record. A new file is made from an empty or missing one.
    explicit CRawImageFile(const CFileSpec& spec);
    explicit CRawImageFile(std::unique_ptr<CBackImageRecord> record);
    ~CRawImageFile() override;
    CRawImageFile(const CRawImageFile&) = delete;
    CRawImageFile& operator=(const CRawImageFile&) = delete;

    // --- The file ---

    // It was made for a new picture. Until that is there another disk may have come to its place, with a
    // picture of that name, which is then not opened for writing.
    void ExpectEmpty() { m_isNew = true; }
    // Closes it first when it is open in the other mode. False when it cannot be opened.
    bool Open(bool readOnly) override;
    // For a new picture, which a program that collects files would take half done: until KeepNewFile this one
    // is written, and nobody finds it under its name.
    void UseNewFile(std::unique_ptr<CNewFile> file);
    // What belongs into the picture's file before anybody finds it.
    void SetLastStep(std::function<void()> write) { m_lastStep = std::move(write); }
    // Closes the file and gives it its name. Errors come as exceptions.
    void KeepNewFile();
    // Doesn't throw and can only log that changes were lost: call SaveChanges before to know.
    void Close();
    // Closes it without what SaveChanges has not yet made take effect.
    void DiscardChanges() { Release(); }
    bool IsOpen() const { return m_pDirectory != nullptr; }
    // The first directory while the file is open, otherwise null.
    CImageFileDirectory* GetDirectory() const { return m_pDirectory.get(); }
    bool IsKnownRawFile() override;

    // Reads the settings, the IPTC data and the source kind.
    RawFileStatus LoadInfo();
    // Writes the settings, the IPTC data and the main image's size, and makes all changes take effect.
    RawFileStatus SaveChanges();
    // Runs several changes, which may call SaveChanges, as one: they take effect together at the end, and not
    // at all when the function returns false or throws.
    RawFileStatus ChangeAtOnce(const std::function<bool()>& changes);
    RawFileStatus CompactFile();

    CFileSpec GetFileSpec() const override { return m_fileSpec; }
    // After the closed file was renamed or moved.
    void SetFileSpec(const CFileSpec& spec) { m_fileSpec = spec; }
    RawFileKind GetFileKind() const { return m_fileKind; }
    // Without the extension of raw files.
    std::string GetBaseName() const;
    // Null for a file on the disk that was not given one.
    CBackImageRecord* GetImageRecord() const { return m_pImageRecord.get(); }
    void SetImageRecord(std::unique_ptr<CBackImageRecord> record);
    bool IsImageBankFile() const;
    CDateTime GetFileDate() const { return m_fileDate; }
    void SetFileDate(const CDateTime& date) { m_fileDate = date; }
    CDateTime GetCaptureDate() const { return m_captureDate; }
    void SetCaptureDate(const CDateTime& date) { m_captureDate = date; }

    // --- The browser's marks; not stored ---

    bool IsSelected() const { return m_selected; }
    void SetSelected(bool selected) { m_selected = selected; }
    bool IsPresent() const { return m_present; }
    void SetPresent(bool present) { m_present = present; }
    // A task that reads the thumbnail is queued.
    bool IsThumbnailRequested() const { return m_thumbnailRequested; }
    void SetThumbnailRequested(bool requested) { m_thumbnailRequested = requested; }
    // From 0 to 10; -1 for none.
    std::int16_t GetProcessingProgress() const { return m_processingProgress; }
    void SetProcessingProgress(std::int16_t progress) { m_processingProgress = progress; }

    // --- Settings, oldest first ---
    // The getters read them when they are not loaded; edits wait for SaveChanges.

    RawFileStatus ReadSettings();
    RawFileStatus WriteSettings();
    bool AreSettingsLoaded() const { return m_settingsLoaded; }
    std::int32_t GetSettingCount();
    // Not owned; null when there is none.
    CImageSetting* GetSetting(std::int32_t index);
    CImageSetting* GetCurrentSetting();
    std::int32_t GetCurrentIndex();
    void SetCurrentIndex(std::int32_t index);
    // Before the setting at the index; -1 appends. Returns its index.
    std::int32_t InsertSetting(std::unique_ptr<CImageSetting> setting, std::int32_t index = -1);
    void ReplaceSetting(std::int32_t index, std::unique_ptr<CImageSetting> setting);
    bool RemoveSetting(std::int32_t index);
    std::string MakeUniqueSettingName(const std::string& base);

    // --- The source record ---

    // Nothing when the file has none.
    std::optional<CSourceInfo> ReadSourceInfo();
    RawFileStatus WriteSourceInfo(const CSourceInfo& info);
    // The custom white that the samples are evened out with, by the date of its own capture. An empty date
    // for none.
    CDateTime ReadCustomWhite();
    RawFileStatus WriteCustomWhite(const CDateTime& white);
    RawSourceKind GetSourceKind() const { return m_sourceKind; }
    // 1, 4 or 16; 2 and 3 stand for full RGB.
    std::int16_t GetShotCount() const { return m_shotCount; }
    // 0 one shot, 1 four shots, 2 sixteen shots.
    CaptureType GetShotMode() const;
    // Names the image on its back: the capture value in the low half, the back's serial number in the high
    // one.
    std::uint64_t GetCaptureIdentity() const { return m_captureIdentity; }
    void SetCaptureIdentity(std::uint64_t identity) { m_captureIdentity = identity; }
    bool IsUnprocessedCapture() const;

    // As the source record said when it was last read.
    bool IsApproved() const { return m_approved; }
    // Stored at once in an own file with a source record; false when that fails.
    bool SetApproved(bool approved);
    // Another object has stored it in the file.
    void NoteApproved(bool approved) { m_approved = approved; }

    // --- IPTC ---

    void LoadIPTC();
    // Also those that other programs keep outside the IPTC data.
    CIPTCHandler ReadAllTexts();
    RawFileStatus SaveIPTC();
    CIPTCHandler& GetIPTCHandler() { return m_iptc; }
    CTagIPTC GetIPTCTag(std::uint8_t dataSet, std::int32_t occurrence = 0) const;
    void SetIPTCTag(std::uint8_t record, std::uint8_t dataSet, const std::string& text);
    // Whether the name, by-line, rights notice, caption or a keyword contains the text, in any letter case.
    bool MatchesText(const std::string& text) const;

    // --- Raw samples and the clipping mask ---
    // Samples are in the machine's byte order on the caller's side.

    RawFileStatus WriteRawData(std::span<const std::uint16_t> samples);
    // For writing them piece by piece into an open file, swapped if IsRawDataSwapped. Null when it fails.
    CStream* PrepareRawData(std::uint32_t byteCount);
    std::size_t GetRawSampleCount();
    // Returns how many were read.
    std::size_t ReadRawData(std::span<std::uint16_t> samples);
    // Whether the file has the high byte of each sample first.
    bool IsRawDataSwapped();

    RawFileStatus WriteBurnoutBuffer(const CBitMap32Buffer& mask);
    // False when the file has none. The masks of the oldest files have no size of their own, but this one's.
    bool ReadBurnoutBuffer(CBitMap32Buffer& mask);
    // Null when the file has none; throws for a mask of the oldest files.
    std::unique_ptr<CBitMap32Buffer> ReadBurnoutBuffer();
    // A part of the mask.
    bool ReadBurnoutMaskInto(const CXRect& bounds, std::span<std::uint32_t> words, std::int32_t wordsPerRow);

    // --- The main image: 16-bit RGB, and only a small one while a capture is not processed ---

    std::int32_t GetWidth() const { return m_width; }
    std::int32_t GetHeight() const { return m_height; }
    // For the next SaveChanges.
    void SetWidth(std::int32_t width);
    void SetHeight(std::int32_t height);
    std::int32_t GetResolution() const { return m_resolution; }
    // One of the correction's output types.
    std::int32_t GetImageType() const { return m_imageType; }
    std::int32_t GetImageWidth() const override { return m_width; }
    std::int32_t GetImageHeight() const override { return m_height; }
    // Gives the main image of the open file this size. Returns whether the file holds raw samples.
    bool SetImageSize(std::int32_t width, std::int32_t height);
    // The open file's stream where the pixels are written, and where they are read. Null when it fails.
    CStream* PrepareImageData();
    CStream* SeekImageData() override;
    // Puts the 16-bit preview in the place of a processed capture's main image.
    RawFileStatus Unprocess();

    // The size that the image has when it is processed.
    void GetImageSize(std::int32_t& width, std::int32_t& height);
    void GetCropSize(std::int32_t& width, std::int32_t& height);
    // In bytes.
    double EstimateOutputSize(const CImageDescription& description, std::int32_t outputType) const;

    // --- Previews, three samples for each pixel. The 16-bit one needs the 8-bit one to be there. ---

    // From 14-bit samples.
    RawFileStatus WriteImageLines(PreviewDepth depth, std::span<const std::uint16_t> samples,
                                  std::int32_t width, std::int32_t height);
    // From 16-bit samples.
    RawFileStatus WriteImageBuffer(PreviewDepth depth, std::span<const std::uint16_t> samples,
                                   std::int32_t width, std::int32_t height);
    // As 14-bit samples. The size comes in as the largest one that is accepted; without room for samples
    // only the size is returned.
    RawFileStatus ReadPreviewImage(std::span<std::uint16_t> samples, PreviewDepth depth, std::int32_t& width,
                                   std::int32_t& height);
    // Renders the 8-bit preview from the 16-bit one. `prepare` builds the correction's tables first.
    RawFileStatus RenderPreview(CImageCorrection& correction, CImageData& imageData, bool prepare);
    // The same without storing it. No samples when that fails.
    RenderedPreview MakePreview(CImageCorrection& correction, CImageData& imageData, bool prepare);

    // --- Thumbnails: 8-bit RGB, read into kThumbnailBytes ---

    RawFileStatus WriteThumbnail(std::int32_t width, std::int32_t height, std::span<const std::uint8_t> rgb);
    // As it is stored.
    RawFileStatus ReadThumbnail(std::int32_t& width, std::int32_t& height, std::span<std::uint8_t> rgb);
    // As the current setting renders it. The size comes in as the one that is wanted; `fromCache` comes in
    // as "only from the cache". The colour manager may be null.
    RawFileStatus GetThumbnailImage(std::int32_t& width, std::int32_t& height, std::span<std::uint8_t> rgb,
                                    bool& fromCache, CColorManager* colorManager);
    static void ApplySettingToThumbnail(std::span<std::uint8_t> rgb, std::int32_t& width,
                                        std::int32_t& height, const CImageDescription& description,
                                        CImageCorrection& correction, CColorManager* colorManager);
    // Takes over what another object of the same file has rendered, and where the crop lies in it.
    void TakeThumbnail(CRawImageFile& reader, const PicturePart& crop);
    // Nothing until a thumbnail was taken over.
    const std::optional<PicturePart>& GetThumbnailCrop() const { return m_thumbnailCrop; }
    // Thumbnail and crop can be shown without reading the file.
    bool IsThumbnailKnown() const { return m_thumbnailCrop && (m_pThumbnail || IsThumbnailCached()); }
    std::string GetCacheKey() const;
    bool IsThumbnailCached() const;
    void InvalidateThumbnail();

    // --- DNG ---

    // Readers will turn and mirror the picture as the description says; nothing else of it counts. Of the
    // correction only the mode does, for the preview. An older file of that name stays until the new one is
    // whole. The progress may be null.
    RawFileStatus ExportDNG(CFileSpec destination, const CImageDescription& description,
                            const CImageCorrection& correction, CProgress* progress);
    // Gives another file the exposure values and the camera's names of a capture; nothing for a scan. That
    // file's first directory is still to be written.
    void WriteExifDirectory(CImageFileDirectory& first);

private:
    struct RenderedThumbnail {
        std::int32_t width = 0;
        std::int32_t height = 0;
        std::vector<std::uint8_t> rgb;
    };

    static std::uint64_t MakeCaptureIdentity(std::int32_t low, std::int32_t high);

    bool OpenFile(bool readOnly);
    bool CanOpen(bool readOnly) const;
    void Release();
    void TakeImageSize();
    void ReadDNGTags();
    void ApplyImageSize();
    // Runs a change on the file, opened for writing. It takes effect at once unless the file was open before.
    RawFileStatus Change(const std::function<bool(CImageFileDirectory&)>& change);
    bool BeginChange();
    bool IsSound();
    bool Commit();

    void LoadSettings();
    void CacheSourceValues(const CSourceInfo& info);
    RawFileStatus WritePreview(PreviewDepth depth, std::span<const std::uint16_t> samples, std::int32_t width,
                               std::int32_t height, std::int32_t sampleBits);
    bool GetKeptThumbnail(std::int32_t& width, std::int32_t& height, std::span<std::uint8_t> rgb,
                          bool& fromCache);
    void KeepThumbnail(std::int32_t width, std::int32_t height, std::span<const std::uint8_t> rgb);

    CFileSpec m_fileSpec;
    RawFileKind m_fileKind = RawFileKind::kOwn;
    std::unique_ptr<CBackImageRecord> m_pImageRecord;
    std::unique_ptr<CNewFile> m_newFile;
    std::function<void()> m_lastStep;
    // Both are null while the file is closed.
    std::unique_ptr<CWatchedStream> m_pStream;
    std::unique_ptr<CImageFileDirectory> m_pDirectory;
    // Of the file that is open for writing: not yet checked, being changed, damaged or too new, or a change
    // has gone wrong.
    enum class Writing { kNotBegun, kBegun, kRefused, kFailed };
    Writing m_writing = Writing::kNotBegun;
    bool m_defersCommits = false;
    // Such a file is not made anew when it has vanished.
    bool m_hadContents = false;
    bool m_isNew = false;

    std::vector<std::unique_ptr<CImageSetting>> m_settings;
    std::int32_t m_currentIndex = 0;
    bool m_settingsLoaded = false;
    CIPTCHandler m_iptc;

    std::int32_t m_width = 0;
    std::int32_t m_height = 0;
    // The size was set and waits for SaveChanges.
    bool m_sizeChanged = false;
    std::int32_t m_resolution = 72;
    std::int32_t m_imageType = 1;
    std::int32_t m_outputWidth = 0;
    std::int32_t m_outputHeight = 0;

    // Of a DNG file, built from its tags.
    std::optional<CSourceInfo> m_pSourceInfo;
    RawSourceKind m_sourceKind = RawSourceKind::kUnknown;
    std::int16_t m_shotCount = 0;
    std::uint64_t m_captureIdentity = 0;
    bool m_approved = false;
    CDateTime m_fileDate;
    CDateTime m_captureDate;
    // The same as the file itself has it.
    CDateTime m_storedCaptureDate;

    bool m_selected = false;
    bool m_present = true;
    bool m_thumbnailRequested = false;
    std::int16_t m_processingProgress = -1;
    // Of a file whose thumbnail the cache doesn't take.
    std::optional<RenderedThumbnail> m_pThumbnail;
    bool m_thumbnailFromCache = false;
    std::optional<PicturePart> m_thumbnailCrop;
};
