// Lists the images in a back's storage, and turns them into raw capture files. One lives for a listing or a
// transfer, on the thread that drives the back, and keeps the camera busy from its first use to its end.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

#include "engine/backstorage/records/image_data.h"
#include "engine/camera/device/planes_lease.h"
#include "engine/camera/storage/storage_transfer.h"
#include "engine/foundation/streams/file_spec.h"

class CCamera;
class CHeaderScan;
class CProgress;
class CRawColorCorrection;
class CRawImageFile;
class CSourceInfo;
class CY58RawCorrector;
class CY58_ImageDirectory;

// The numbers are those of CaptureResult's messages.
enum class [[nodiscard]] ExportResult : std::int16_t{
    kOK = 0,
    // The file is whole, but the image showed a new bad column and there is no dark frame to examine it in.
    kNewBadColumn = 2,
    kFailed = -1,
    kCancelled = -2,
    kNoDiskSpace = -9,
    kNoCalibration = -14,
};

class CBackImageExporter {
public:
    // The camera is not owned. Without one, images come from the folder of SetOfflineFolder.
    explicit CBackImageExporter(CCamera* camera);
    ~CBackImageExporter();
    CBackImageExporter(const CBackImageExporter&) = delete;
    CBackImageExporter& operator=(const CBackImageExporter&) = delete;

    // It holds a local copy's item files and the back's calibration files.
    void SetOfflineFolder(const CFileSpec& folder) { m_offlineFolder = folder; }
    // For the thumbnails of the edition back's files: their colour profile, and what applies it.
    void SetSourceFile(const CFileSpec& profile, CY58_ImageData::DisplayConversion owner);

    // Call it once for each entry of the directory. A bank back's headers come in the order of its disk,
    // whatever the index. False for an entry that is no usable image.
    bool ReadNextHeader(CY58_ImageDirectory& directory, CY58_ImageData& image, std::int32_t index);
    // How many of them the back has not given.
    std::int32_t GetUnreadCount() const;

    // After any other result than kOK and kNewBadColumn the file is closed, and holds what it held before.
    // Each of sixteen shots is an export of its own into that file. The progress may be null.
    ExportResult ExportImage(CRawImageFile& file, const CY58_ImageData& image, CProgress* progress);
    // The same for a file of the edition back that is on the computer's disk; ReadImageRecord gives its
    // record.
    ExportResult ConvertRawFile(const CFileSpec& source, const CY58_ImageData& image, CRawImageFile& file,
                                CProgress* progress);
    // Null unless the file holds a plain raw image.
    static std::unique_ptr<CY58_ImageData> ReadImageRecord(const CFileSpec& source);

    // Null for an unknown sensor.
    static std::unique_ptr<CRawColorCorrection> CreateColorCorrection(const CY58_ImageData& image);

private:
    // Gives the first bytes of an item to the sink.
    using Source = std::function<BackResult(std::uint64_t byteCount, const BlockSink&)>;

    // False while live video runs.
    bool TakeCamera();
    ExportResult Guard(const std::function<ExportResult()>& work);
    CSourceInfo DescribeSource(const CY58_ImageData& image, const CRawColorCorrection* correction) const;

    // back_image_exporter_headers.cpp
    bool ReadFileHeader(CY58_ImageDirectory& directory, CY58_ImageData& image, std::int32_t index);
    bool AcceptHeader(CY58_ImageDirectory& directory, CY58_ImageData& image,
                      std::span<const std::uint8_t> header);

    ExportResult ExportShot(CRawImageFile& file, CY58_ImageData image, bool refresh, CProgress* progress);
    ExportResult ExportOffline(CRawImageFile& file, CY58_ImageData image, CProgress* progress);
    ExportResult ExportStoredFile(CRawImageFile& file, const CY58_ImageData& image, CProgress* progress);
    bool IsBeforeCustomWhite(const CY58_ImageData& image) const;
    ExportResult PrepareCalibration(const CY58_ImageData& image, CProgress* progress);
    ExportResult WriteCorrected(CRawImageFile& file, CY58_ImageData& image, CY58RawCorrector& corrector,
                                const Source& source, CProgress* progress);
    ExportResult WriteUnchanged(CRawImageFile& file, const CY58_ImageData& image, const Source& source,
                                CProgress* progress);
    ExportResult FollowUpColumns(std::int32_t serial);

    CCamera* m_camera;
    // Not before they are needed: a mere listing leaves the development of a capture alone.
    std::optional<CPlanesLease> m_planes;
    bool m_hasMadeBusy = false;
    std::unique_ptr<CHeaderScan> m_scan;
    std::int32_t m_unreadFiles = 0;
    CFileSpec m_profile;
    CY58_ImageData::DisplayConversion m_toDisplay;
    CFileSpec m_offlineFolder;
};
