// Records from the headers in a back's storage, and from the tags of the edition back's files.
#include "engine/camera/camera.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/camera/storage/image_directory.h"
#include "engine/camera/storage/item_file.h"
#include "engine/capture/export/back_image_exporter.h"
#include "engine/capture/export/header_scan.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/streams/stream_memory.h"
#include "engine/rawfiles/dng/raw_tag_reader.h"
#include "engine/rawprocessing/raw_processor.h"

namespace {

// False leaves the image unusable: the capture tags are missing, or there is neither a plain nor a
// full raw image. The fallback number goes to the record along with the name.
bool ReadTags(CStream& stream, const std::string& fileName, std::uint32_t fallbackNumber,
              CY58_ImageData& image) {
    CRawTagReader reader(&stream);
    if (!reader.ReadCaptureTags()) return false;
    const bool isPlain = reader.SeekRawImage();
    if (!isPlain && !reader.SeekFullRawImage()) return false;
    // Only the last extension is cut off, so "a.b.dng" becomes "a.b", and a name without a dot
    // stays whole.
    image.FromRawTags(&reader, fileName.substr(0, fileName.rfind('.')), fallbackNumber);
    // Only a plain raw image gets a thumbnail here.
    if (isPlain) image.thumbnail = reader.ReadPreviewImage();
    return true;
}

// The correction is looked up at each call and not stored, so a record follows later changes of
// the raw processor. The camera must outlive the records that hold this function.
std::function<CRawColorCorrection*()> GetCorrectionOf(const CCamera& camera) {
    return [&camera]() -> CRawColorCorrection* {
        const CRawProcessor* processor = camera.GetRawProcessor();
        return processor ? processor->GetColorCorrection() : nullptr;
    };
}

}  // namespace

void CBackImageExporter::SetSourceFile(const CFileSpec& profile, CY58_ImageData::DisplayConversion owner) {
    m_profile = profile;
    m_toDisplay = std::move(owner);
}

bool CBackImageExporter::ReadNextHeader(CY58_ImageDirectory& directory, CY58_ImageData& image,
                                        std::int32_t index) try {
    // This also turns away a missing camera, so the code below may use m_camera unchecked.
    if (!TakeCamera()) return false;
    if (directory.HasFileSpec()) {
        const std::optional<CY58_ImageEntry> entry = directory.GetImageEntry(index);
        std::optional<CItemFile> file = entry ? CItemFile::Open(entry->localFile) : std::nullopt;
        return file && AcceptHeader(directory, image, file->ReadHeaderBlock());
    }
    CCameraBackProtocol& back = *m_camera->GetProtocol();
    if (back.GetBackType() == BackType::kEdition) return ReadFileHeader(directory, image, index);
    // The scan is kept between calls, as it reads ahead and remembers how far it has come.
    if (!m_scan) m_scan = std::make_unique<CHeaderScan>(back);
    return AcceptHeader(directory, image, m_scan->Next(directory));
} catch (const std::exception&) {
    return false;
}

std::int32_t CBackImageExporter::GetUnreadCount() const {
    // Files of the edition back are counted here and headers of other backs by the scan, so the
    // sum holds for both.
    return m_unreadFiles + (m_scan ? m_scan->GetFailureCount() : 0);
}

bool CBackImageExporter::AcceptHeader(CY58_ImageDirectory& directory, CY58_ImageData& image,
                                      std::span<const std::uint8_t> header) {
    if (!image.Unpack(header, false)) return false;
    // The camera knows its limit only once it has memory.
    const std::int64_t mostPixels = m_camera->GetMaxRawPixels();
    // The product is taken in 64 bits: 50,000 by 50,000 pixels would overflow 32. A limit of zero
    // means that none is known yet.
    if (mostPixels > 0 && std::int64_t{image.crop.Width()} * image.crop.Height() > mostPixels) return false;
    // The header decides which entry it belongs to, because the scan follows the disk and not the
    // caller's index.
    const std::int32_t index =
        directory.FindOrAddImage({static_cast<std::uint32_t>(image.serial), image.imageNumber});
    if (index == directory.kNotFound) return false;
    // Each shot of a series is an image of its own.
    if (image.kind != BackImageKind::kListedOnly) image.kind = BackImageKind::kSingleShot;
    directory.SetImageLocation(index, image.GetHeaderBlockSize(), image.kind, 2 * image.GetSampleCount());
    image.getCorrection = GetCorrectionOf(*m_camera);
    return true;
}

bool CBackImageExporter::ReadFileHeader(CY58_ImageDirectory& directory, CY58_ImageData& image,
                                        std::int32_t index) {
    if (index < 0 || index >= std::ssize(directory.GetFiles())) return false;
    CCameraBackProtocol& back = *m_camera->GetProtocol();
    // Only the start of the file is fetched, enough for its tags and preview, in whole sectors.
    // The sum is widened first so that it can't wrap.
    const std::uint64_t size =
        RoundUpTo(std::uint64_t{back.GetIdentification().editionWords[0]} + 1024, kEditionSectorSize);
    std::vector<std::uint8_t> bytes =
        ReadStorage(back, directory.GetFiles()[index].tableIndex, kDiskFileStart, size);
    // Nothing received counts as unread. A file that arrives but has unusable tags is refused
    // below without being counted.
    if (bytes.empty()) ++m_unreadFiles;
    CStreamMemory start(std::move(bytes));
    // The clock gives a fallback number that changes every 200 milliseconds: 1000 gives 5.
    if (!ReadTags(start, directory.GetFileShortName(index), m_camera->GetMilliseconds() / 200, image))
        return false;
    if (image.kind == BackImageKind::kSingleShot && image.thumbnail.empty()) return false;
    // The keys let ExportStoredFile find this file again by serial and number.
    directory.SetFileKeys(index, {static_cast<std::uint32_t>(image.serial), image.imageNumber});
    image.getCorrection = GetCorrectionOf(*m_camera);
    image.SetSourceFile(m_profile, m_toDisplay);
    return true;
}

std::unique_ptr<CY58_ImageData> CBackImageExporter::ReadImageRecord(const CFileSpec& source) try {
    CFileSpec spec = source;
    spec.SetReadOnly(true);
    if (!gStreamFactory->FileExists(spec)) return nullptr;
    auto image = std::make_unique<CY58_ImageData>();
    // The stream is a temporary that lives to the end of this statement, so everything needed from
    // it must be read within ReadTags.
    const bool isRead = ReadTags(*gStreamFactory->OpenFileStream(spec), spec.GetName(), 0, *image);
    return isRead && image->kind == BackImageKind::kSingleShot ? std::move(image) : nullptr;
} catch (const std::exception&) {
    return nullptr;
}
