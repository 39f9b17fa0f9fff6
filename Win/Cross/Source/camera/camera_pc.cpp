/*
 * Fits the camera engine to a desktop application, answering its overrides with local files,
 * dialogs, the system clock and requests to an optional host. The constructor attaches the
 * transport, picks a sensor variant from the pixel count and only then initializes the back.
 * Without a transport, or with a virtual one, the back counts as virtual: it may capture at any
 * time and is not searched for again. The host may be null, so it is tested before each use.
 */
#include "Win/Cross/Source/camera/camera_pc.h"

#include "Win/Cross/Source/windows/main_windows.h"
#include "engine/camera/device/camera_switches.h"
#include "engine/camera/device/planes_lease.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/devices/transport/hw_interface.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/time/local_date_time.h"
#include "engine/rawprocessing/raw_processor.h"
#include "engine/rawprocessing/sample_codes.h"
#include "platform/base/file.h"
#include "platform/base/system_memory.h"
#include "platform/window/desktop.h"
#include "platform/window/dialogs/file_dialog.h"
#include "platform/window/messages/message.h"

namespace {

constexpr std::int32_t kFpgaFileText = 41568;
constexpr std::int32_t kFirmwareFileText = 41569;
constexpr std::int32_t kRawDumpTitleText = 46150;
constexpr std::int32_t kRawDumpFilterText = 46151;

// The limits are tested from the largest down, so the first one reached decides. 17,000,000 pixels
// miss 22,195,200 but reach 16,646,400 and give kSensorOld16M. 5,000,000 miss 6,291,456 as well
// and give no value; the constructor then sets no variant.
std::optional<std::int32_t> GetVariantForPixels(std::int32_t pixels) {
    if (pixels == 0) return IsSwitchOn(&CCameraPreferences::m_bVirtualBackKind3) ? kSensorOld16M : kSensor6M;
    if (pixels >= CCameraPC::kLargestSensorPixels) return kSensor22M;
    if (pixels >= 4080 * 4080) return kSensorOld16M;
    return pixels >= 3072 * 2048 ? std::optional<std::int32_t>(kSensor6M) : std::nullopt;
}

// Empty for a file that is missing, cannot be read or is too large.
std::vector<std::uint8_t> ReadFirmwareImage(const std::string& path) try {
    constexpr std::uint64_t sizeLimit = 1'000'000;
    CFile file;
    // The limit itself is refused: 999,999 bytes pass, 1,000,000 do not.
    if (path.empty() || !file.Open(path.c_str(), CFile::modeRead) ||
        std::uint64_t(file.GetLength()) >= sizeLimit)
        return {};
    std::vector<std::uint8_t> image(file.GetLength());
    // A short read counts as a failure, so a caller gets a whole image or an empty one.
    if (file.Read(image.data(), image.size()) != image.size()) return {};
    return image;
} catch (const CFileException&) {
    return {};
}

}  // namespace

CCameraPC::CCameraPC(CImageData* context, CHWInterface* transport, std::int32_t sensorPixels,
                     CCameraHost* host)
    : CCamera(context),
      m_host(host),
      m_strFpgaFile(GetLocalizedString("pgacode.bin", kFpgaFileText)),
      m_strFirmwareFile(GetLocalizedString("fwcode.bin", kFirmwareFileText)) {
    AttachInterface(transport, false);
    // Both the variant and the initialization take this lease, so it must outlive the two calls.
    const CPlanesLease planes(*this);
    if (const auto variant = GetVariantForPixels(sensorPixels)) SetSensorVariant(planes, *variant, true);
    InitializeBack(planes, nullptr);
}

CCamera::Block CCameraPC::AllocateBlock(std::size_t samples) {
    Block block = CCamera::AllocateBlock(samples);
    // The size is given in bytes, two for each 16-bit sample.
    PreferHugePages(block.get(), samples * sizeof(std::uint16_t));
    return block;
}

bool CCameraPC::IsVirtualBack() const {
    return !GetTransport() || GetTransport()->IsVirtual();
}

bool CCameraPC::CanCapture(CaptureType type) {
    return IsVirtualBack() || CCamera::CanCapture(type);
}

bool CCameraPC::ReconnectDriverBack() {
    CHWInterface* const transport = GetTransport();
    // A null transport already counts as virtual, so the search is reached only with a real one.
    if (IsVirtualBack() || !transport->SearchDevices()) return false;
    // The local pointer keeps the transport at hand while it is detached. The result of the wait
    // below is dropped, so true means that the device was found, not that the back is ready.
    AttachInterface(nullptr, false);
    AttachInterface(transport, true);
    (void)GetProtocol()->WaitUntilReady(5000);
    return true;
}

std::string CCameraPC::GetSoftwareVersion() {
    return m_host ? m_host->GetSoftwareVersionText() : "";
}

CDateTime CCameraPC::GetHostDateTime() {
    return GetLocalDateTime();
}

void CCameraPC::Idle() {
    KeepWindowsAlive();
    CCamera::Idle();
}

void CCameraPC::OnBackInitialized() {
    if (GetProtocol()->GetImageDirectory() && m_host) m_host->ShowImportWindow(true);
}

// Old backs are left alone. The type is read once, so a kBankBoot back still takes the later steps
// by its first type, whatever its identification brings. Apart from that identification, which
// decides whether the info is read, results are ignored and the shot goes on.
void CCameraPC::PrepareBackForShot() {
    CCameraBackProtocol& back = *GetProtocol();
    const BackType type = back.GetBackType();
    if (type == BackType::kOld || type == BackType::kOldBoot) return;
    if (type == BackType::kBankBoot && back.ReadIdentification() == BackResult::kOK)
        (void)back.ReadBackInfo();
    // The status poll then sends the camera body again.
    if (type != BackType::kEdition) back.SetRebooted(true);
    (void)back.SetRemoteMode(true);
}

void CCameraPC::ReleaseCaptureResources() {
    ForgetStartUp();
    GetProtocol()->ReleaseImageDirectory();
    if (m_bRefreshOnRelease && m_host) m_host->CloseImportWindow();
}

CCamera::FirmwareOverrides CCameraPC::GetFirmwareOverrides() {
    // Both files are read anew at each call. A file that cannot be used leaves an empty image.
    m_firmwareImage = ReadFirmwareImage(m_strFirmwareFile);
    m_fpgaImage = ReadFirmwareImage(m_strFpgaFile);
    return {m_firmwareImage, m_fpgaImage};
}

// The system associates profiles with its own name for a device.
std::string CCameraPC::ComposeBackName(bool isBack, std::string_view name, const char* extra) {
    // The system's name replaces the given name and drops the extra text as well.
    const std::string systemName = m_host ? m_host->GetCurrentDeviceSystemName() : "";
    return systemName.empty() ? CCamera::ComposeBackName(isBack, name, extra)
                              : CCamera::ComposeBackName(isBack, systemName, nullptr);
}

std::unique_ptr<CStream> CCameraPC::FetchCCDFile() {
    return nullptr;
}

std::unique_ptr<CStream> CCameraPC::FetchPixelFile() {
    return nullptr;
}

SimulationResult CCameraPC::LoadSimulatedShot(CRawProcessor& processor, CProgressRange&) try {
    constexpr std::size_t dumpSamples = 3120 * 2060;
    CFileDialog dialog(
        true, "raw", nullptr, OFN_HIDEREADONLY | OFN_FILEMUSTEXIST,
        GetLocalizedString("Raw dumps (*.raw)|*.raw|All files (*.*)|*.*||", kRawDumpFilterText));
    dialog.m_title = GetLocalizedString("Open raw dump", kRawDumpTitleText);
    if (DoModalWithAppDisabled(&dialog) != IDOK) return SimulationResult::kNotAvailable;
    CFile file;
    if (!file.Open(dialog.GetPathName(), CFile::modeRead)) return SimulationResult::kFailed;

    const std::span<std::uint16_t> plane = processor.GetRawPlane();
    // At most 6,427,200 samples are read, and never more than the plane holds. A shorter dump
    // isn't a failure: the rest of the plane stays as it was.
    const std::size_t bytes = file.Read(plane.data(), 2 * std::min(plane.size(), dumpSamples));
    // The dump has the opposite byte order. Only samples read in full are swapped, so 7 bytes give
    // 3 samples.
    ByteSwapInt16Array(plane.first(bytes / 2));
    processor.StartShot(0, RawShotKind::kImage);
    processor.AnalyzeImage();
    return SimulationResult::kOK;
} catch (const CFileException&) {
    return SimulationResult::kFailed;
}

std::shared_ptr<void> CCameraPC::ShowWaitCursor() {
    // The shared pointer remembers the real type, so releasing the last copy ends the wait cursor
    // despite the void.
    return std::make_shared<CWaitCursor>();
}
