// Finding out which back is attached, and reading its records.
#include <algorithm>

#include "engine/camera/pages/bank_pages.h"
#include "engine/camera/pages/edition_pages.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/camera/protocol/inquiry.h"
#include "engine/devices/transport/hw_interface.h"

namespace {

constexpr std::uint32_t kSectorSize = 512;
constexpr std::uint32_t kDefaultBankImageBytes = 0x2082800;
constexpr std::uint32_t kEditionImageBytes = 0x131A6C0;

// The backs send a fixed number of blocks for each of their two sensors.
std::uint32_t GetBankImageBytes(const BackInfo& info, std::uint32_t blockSize) {
    if (blockSize == 0) return kDefaultBankImageBytes;
    const std::uint64_t blocks = std::uint64_t{info.ccdWidth} * info.ccdHeight * 2 / blockSize;
    const std::uint64_t bytes = std::uint64_t{blockSize} * (blocks < 22000 ? 16693 : 22189);
    return bytes > UINT32_MAX ? kDefaultBankImageBytes : static_cast<std::uint32_t>(bytes);
}

// The fields that both kinds of EEPROM page have.
template <class Page>
void TakeSensorFields(const Page& page, BackInfo& info) {
    info.layoutVersion = page.Get(Page::kVersion);
    info.hardware = page.Get(Page::kHWType);
    info.modelFlags = page.Get(Page::kModelFlags);
    info.orientation = page.Get(Page::kCCDOrientation);
    info.productionSignature = __builtin_bswap32(page.Get(Page::kProduction));
    info.ccdSerial = page.Get(Page::kCCDSerialNumber);
    info.ccdType = page.Get(Page::kCCDType);
    info.ccdWidth = page.Get(Page::kCCDWidth);
    info.ccdHeight = page.Get(Page::kCCDHeight);
    info.adcOffset = page.Get(Page::kADCOffset);
    info.adcGain = page.Get(Page::kADCGain);
}

}  // namespace

CCameraBackProtocol::CCameraBackProtocol(CCamera* camera) : m_camera(camera) {}

CCameraBackProtocol::~CCameraBackProtocol() = default;

void CCameraBackProtocol::SetInterface(CHWInterface* transport) {
    if (transport == m_pInterface) return;
    const auto isSameDevice = [](const CDeviceID& one, const CDeviceID& other) {
        return one.GetBus() == other.GetBus() && one.GetUnit() == other.GetUnit();
    };
    m_connected = m_connected && transport && m_pInterface &&
                  isSameDevice(transport->GetDeviceID(), m_pInterface->GetDeviceID());
    m_pInterface = transport;
    AbandonCommand(BackResult::kUnavailable);
    if (m_connected) transport->SetBusyMarkerCheck(IsOld());
}

void CCameraBackProtocol::Detach() {
    if (IsConnected()) (void)SetRemoteMode(false);
    SetInterface(nullptr);
}

BackResult CCameraBackProtocol::Disconnect(bool release) {
    if (!m_pInterface) return BackResult::kUnavailable;
    if (release) {
        ReleaseImageDirectory();
        m_remoteMode = false;
        m_pInterface->Disconnect();
        return BackResult::kOK;
    }
    PollTimer attempt;
    const bool found = m_pInterface->IsConnected() || WaitFor(8000, [&] {
                           if (!m_pInterface || !attempt.IsDue(250)) return false;
                           attempt.Note();
                           return m_pInterface->Connect();
                       });
    RefreshIdentification();
    return found ? BackResult::kOK : BackResult::kTimeOut;
}

bool CCameraBackProtocol::Identify(std::span<const std::uint8_t> inquiry, bool keepType) {
    const std::optional<BackType> type = GetBackTypeOfInquiry(inquiry);
    if (type && (!keepType || *type != m_nBackType)) SetBackType(*type);
    return type.has_value();
}

void CCameraBackProtocol::NoteLeftPicture() {
    if (Is(BackType::kEdition) && m_Ident.valid && m_events.remoteExposure)
        m_editionWithPicture = m_Ident.serial;
}

void CCameraBackProtocol::SetBackType(BackType type) {
    NoteLeftPicture();
    ReleaseImageDirectory();
    m_nBackType = type;
    m_Ident.valid = m_Info.valid = false;
    m_statusPoll.Clear();
    if (m_pInterface) m_pInterface->SetBusyMarkerCheck(IsOld());
    if (IsOld()) {
        m_extraShotTime = 0;
        return;
    }
    m_imageByteCount = Is(BackType::kEdition) ? kEditionImageBytes : kDefaultBankImageBytes;
    m_bytesTransferred = 0;
    m_imageIds = {};
    m_selectedSlot = -1;
    m_unwantedIds.clear();
    m_imageHeld = m_liveVideoArmed = m_wasReady = m_remoteMode = false;
    m_bankState = m_backState = 0;
    m_events = {.remoteSetupChanged = HasBankPages()};
    m_Body.code = kBodyNone;
}

bool CCameraBackProtocol::InquireAndIdentify(bool verify) {
    InquiryData inquiry{};
    const bool identified = m_pInterface && m_pInterface->CheckDevice(inquiry) && Identify(inquiry, true);
    if (!verify) return identified;
    m_connected = identified;
    if (m_Ident.valid && !VerifyIdentification()) m_Ident.valid = m_Info.valid = false;
    if (m_Info.valid && !VerifyBackInfo()) m_Info.valid = false;
    if (HasIdentification() && !m_Info.valid) (void)ReadBackInfo();
    return identified;
}

BackResult CCameraBackProtocol::InitializeBack(std::uint32_t minimumFirmware) {
    if (!m_pInterface) return BackResult::kUnavailable;
    if (!m_connected) {
        InquiryData inquiry{};
        m_connected = m_pInterface->CheckDevice(inquiry) && Identify(inquiry, false);
        m_missedIdentification = !m_connected;
        if (!m_connected) return BackResult::kUnavailable;
    }
    const bool known = VerifyIdentification() && VerifyBackInfo();
    if (Is(BackType::kOldBoot)) return minimumFirmware > 0 ? BackResult::kNotSupported : BackResult::kOK;
    if (known) return BackResult::kOK;

    NoteLeftPicture();
    m_Ident.valid = m_Info.valid = false;
    m_events.rebooted = m_events.remoteExposure = false;
    if (Is(BackType::kBankBoot)) return BackResult::kUnavailable;
    return Is(BackType::kOld) ? InitializeOldBack(minimumFirmware) : InitializePageBack();
}

BackResult CCameraBackProtocol::InitializePageBack() {
    m_Body = {.sync = BodySync::kReread, .aperture = m_Body.aperture, .shutter = m_Body.shutter};
    m_events.previewReady = m_events.liveVideoReady = m_events.takeImage = false;
    m_events.remoteSetupChanged = true;
    m_events.editionEvent = Is(BackType::kEdition);
    m_selectedSlot = -1;

    BackResult result = ReadIdentification();
    if (result != BackResult::kOK) {
        m_connected = false;
        m_missedIdentification = true;
    } else {
        result = ReadBackInfo();
        // The sensor unit isn't ready yet; the status poll asks again.
        if (result == BackResult::kUnavailable) result = BackResult::kOK;
    }
    if (Is(BackType::kBank)) m_wasReady = true;
    if (Is(BackType::kEdition) && HasIdentification() && m_editionWithPicture == m_Ident.serial) {
        m_editionWithPicture.reset();
        m_events.remoteExposure = m_events.takeImage = true;
    }
    return result;
}

BackResult CCameraBackProtocol::ReadIdentification() {
    m_Ident.valid = false;
    if (Is(BackType::kOldBoot)) return BackResult::kNotSupported;
    if (Is(BackType::kOld)) return ReadOldIdentification();
    return Is(BackType::kEdition) ? ReadEditionIdentification() : ReadBankIdentification();
}

BackResult CCameraBackProtocol::ReadDeviceIdPage() {
    CModePageDeviceID page;
    if (ReadModePage(page) != BackResult::kOK) return BackResult::kFailed;
    m_Ident.hardware = page.Get(page.kControllerType);
    m_Ident.firmware = page.Get(page.kControllerVersion);
    m_Ident.serial = page.Get(page.kControllerSerialNumber);
    m_Ident.vendor = page.Get(page.kVendor);
    m_Ident.memorySize = page.Get(page.kMemorySize);
    page.GetAll(page.kSerialBufferSize, m_Ident.serialBufferSizes);
    page.GetAll(page.kSavedFPGAVersion, m_Ident.savedFpga);
    page.GetAll(page.kRunningFPGAVersion, m_Ident.runningFpga);
    // The FPGAs of the sensor unit don't run before that is idle.
    if (!IsIdle()) std::copy_n(m_Ident.savedFpga.begin() + 1, 2, m_Ident.runningFpga.begin() + 1);
    return BackResult::kOK;
}

BackResult CCameraBackProtocol::ReadBankIdentification() {
    m_Ident = {.sectorSize = kSectorSize};
    if (ReadDeviceIdPage() != BackResult::kOK) return BackResult::kFailed;
    if (Is(BackType::kBankBoot) && m_Ident.firmware >= kFirstBankFirmware) SetBackType(BackType::kBank);
    m_Ident.valid = true;
    if (!Is(BackType::kBank)) return BackResult::kOK;

    ReadDiskSize();
    ReadMemorySizes();
    return BackResult::kOK;
}

void CCameraBackProtocol::ReadDiskSize() {
    if (CModePageDisk disk; ReadModePage(disk) == BackResult::kOK)
        m_Ident.diskSectors = disk.Get(disk.kNoOfSectors);
}

void CCameraBackProtocol::ReadMemorySizes() {
    CModePageMemory memory;
    if (ReadModePage(memory) != BackResult::kOK) return;
    m_Ident.slotCount = memory.Get(memory.kSlotCount);
    m_Ident.headerSize = memory.Get(memory.kHeaderBlockSize);
    m_Ident.previewSize = memory.Get(memory.kPreviewSize);
    m_Ident.pictureSize = memory.Get(memory.kPictureSize);
}

BackResult CCameraBackProtocol::ReadEditionIdentification() {
    CModePageMarloID page;
    if (ReadModePage(page) != BackResult::kOK) return BackResult::kFailed;
    m_Ident = {.valid = true,
               .serial = page.Get(page.kControllerSerialNumber),
               .hardware = page.Get(page.kControllerType),
               .firmware = page.Get(page.kControllerVersion),
               .sectorSize = kSectorSize,
               .editionByte = page.Get(page.kIdentByte)};
    page.GetAll(page.kIdentWords, m_Ident.editionWords);
    page.GetAll(page.kComponentVersion, m_Ident.componentVersions);
    for (std::size_t i = 0; i < 2; ++i)
        m_Ident.componentVersions[4 + i] = page.Get(page.kSmallComponentVersion, i);

    if (CModePageMarloDisk disk; ReadModePage(disk) == BackResult::kOK) {
        m_Ident.editionFileCount = disk.Get(disk.kFileCount);
        m_Ident.diskSectors = disk.Get(disk.kStorageSize) / kSectorSize;
        disk.GetAll(disk.kDiskWords, m_Ident.editionDiskWords);
    }
    return BackResult::kOK;
}

void CCameraBackProtocol::RefreshIdentification() {
    if (!m_Ident.valid) {
        (void)ReadIdentification();
        return;
    }
    if (!HasBankPages() || ReadDeviceIdPage() != BackResult::kOK) return;
    const bool hasLeftBootMode = Is(BackType::kBankBoot) && m_Ident.firmware >= kFirstBankFirmware;
    if (hasLeftBootMode && ReadIdentification() == BackResult::kOK) (void)ReadBackInfo();
}

std::optional<CCameraBackProtocol::Identity> CCameraBackProtocol::ReadIdentity(bool ofSensorUnit) {
    if (Is(BackType::kOld)) {
        Identity identity{};
        const bool isRead =
            ReadOldIdentity(ofSensorUnit ? kOldInfoIdentity : kOldIdentity, identity) == BackResult::kOK;
        if (isRead && (identity.hardware != 0 || identity.serial != 0)) return identity;
    } else if (Is(BackType::kBank) && ofSensorUnit) {
        CModePageBackEEPROM page;
        if (ReadModePage(page) == BackResult::kOK) {
            return Identity{page.Get(page.kHWType), page.Get(page.kSerialNumber) & INT32_MAX};
        }
    } else if (Is(BackType::kBank) || Is(BackType::kEdition)) {
        // Both pages begin alike.
        using Page = CModePageDeviceID;
        CBackPage page = Is(BackType::kBank) ? CBackPage(Page()) : CBackPage(CModePageMarloID());
        if (ReadModePage(page) == BackResult::kOK) {
            return Identity{page.Get(Page::kControllerType), page.Get(Page::kControllerSerialNumber)};
        }
    }
    return std::nullopt;
}

std::optional<bool> CCameraBackProtocol::IsSameBack() {
    const std::optional<Identity> identity = ReadIdentity(Is(BackType::kOld));
    if (!identity) return std::nullopt;
    const bool isFirst = Is(BackType::kOld) && !HasInfo();
    return isFirst || identity->serial == GetSerialNumber();
}

bool CCameraBackProtocol::VerifyIdentification() {
    const std::optional<Identity> identity = ReadIdentity(false);
    return identity && m_Ident.valid && identity->serial == m_Ident.serial &&
           ByteOf(identity->hardware, 0) == ByteOf(m_Ident.hardware, 0);
}

bool CCameraBackProtocol::VerifyBackInfo() {
    // The edition back is one unit.
    if (Is(BackType::kEdition)) return VerifyIdentification() && m_Info.valid;
    const std::optional<Identity> identity = ReadIdentity(true);
    return identity && m_Info.valid && identity->serial == m_Info.serial &&
           identity->hardware == m_Info.hardware;
}

BackResult CCameraBackProtocol::EnsureBackInfo() {
    return VerifyBackInfo() ? BackResult::kOK : ReadBackInfo();
}

BackResult CCameraBackProtocol::ReadBackInfo() {
    m_Info = {};
    if (HasNoImageDirectory()) return BackResult::kUnavailable;
    if (Is(BackType::kOld)) return ReadOldInfo();
    const BackResult result = Is(BackType::kBank) ? ReadBankInfo() : ReadEditionInfo();
    if (result == BackResult::kOK) (void)SetRemoteMode(true);
    return result;
}

BackResult CCameraBackProtocol::ReadBankInfo() {
    if (!IsIdle()) return BackResult::kUnavailable;
    CModePageBackEEPROM page;
    if (const BackResult result = ReadModePage(page); result != BackResult::kOK) return result;
    if (!page.IsProgrammed()) return BackResult::kUnavailable;

    // They go with the sensor, and another back may have come to the cable.
    ReadMemorySizes();
    TakeSensorFields(page, m_Info);
    m_Info.version = m_Ident.runningFpga[1];
    m_Info.serial = page.Get(page.kSerialNumber) & INT32_MAX;
    m_Info.piezo = page.GetPiezoTable();
    page.GetAll(page.kReferenceGray, m_Info.referenceGray);
    if (m_Info.adcOffset == 0 && m_Info.adcGain == 1) {
        m_Info.adcOffset = kDefaultAdcOffset;
        m_Info.adcGain = kDefaultAdcGain;
    }
    m_imageByteCount = GetBankImageBytes(m_Info, m_Ident.headerSize);
    m_Info.holdsFullPicture =
        m_Ident.pictureSize >= std::int64_t{m_Info.ccdWidth} * (m_Info.ccdHeight - 50) * 2;
    m_Info.valid = true;
    return BackResult::kOK;
}

BackResult CCameraBackProtocol::ReadEditionInfo() {
    CModePageMarloEEPROM page;
    if (const BackResult result = ReadModePage(page); result != BackResult::kOK) return result;
    // A damaged page reads like an empty one, which gets the defaults.
    TakeSensorFields(page.IsCheckSumValid() ? page : CModePageMarloEEPROM(), m_Info);
    if (m_Info.ccdWidth == 0) m_Info.ccdWidth = 4012;
    if (m_Info.adcOffset == 0) m_Info.adcOffset = 50;
    if (m_Info.adcGain == 0) m_Info.adcGain = 165;
    m_Info.version = m_Info.layoutVersion;
    m_Info.serial = m_Ident.serial;
    m_imageByteCount = kEditionImageBytes;
    m_Info.valid = true;

    if (CModePageMarloBody body; ReadModePage(body) == BackResult::kOK) {
        const std::int32_t code = body.Get(body.kCameraBody);
        m_Body.code = code == kBodyEdition || code == kBodyDigital ? code : kBodyEdition5;
        if (code == kBodyDigital) m_digitalBody = {};
    }
    return BackResult::kOK;
}

std::uint32_t CCameraBackProtocol::GetIdentValue(bool adjusted, std::int32_t kind) const {
    if (Is(BackType::kOld)) {
        if (kind == kIdentOldFirmware) return GetControllerFirmware();
        return kind == kIdentOldFpga || kind == kIdentOldSecondFpga ? m_Info.version : 0;
    }
    if (!m_Ident.valid) return 0;
    if (HasBankPages()) {
        if (kind == kIdentFirmware) return m_Ident.firmware;
        if (kind < kIdentFirstFpga || kind > kIdentLastFpga) return 0;
        return (adjusted ? m_Ident.savedFpga : m_Ident.runningFpga)[kind - kIdentFirstFpga];
    }
    if (!Is(BackType::kEdition)) return 0;
    if (kind == kIdentEditionFirmware) return m_Ident.firmware;
    if (kind < kIdentFirstEditionComponent || kind > kIdentLastEditionComponent) return 0;
    return m_Ident.componentVersions[kind - kIdentFirstEditionComponent];
}

BackResult CCameraBackProtocol::SetIdentValue(std::int32_t kind, std::uint16_t value) {
    if (!HasBankPages() || !m_Ident.valid || kind < kIdentFirstFpga || kind > kIdentLastFpga) {
        return BackResult::kUnavailable;
    }
    m_Ident.savedFpga[kind - kIdentFirstFpga] = value;
    CModePageDeviceID page;
    if (const BackResult result = ReadModePage(page); result != BackResult::kOK) return result;
    page.Set(page.kSavedFPGAVersion, value, kind - kIdentFirstFpga);
    return WriteModePage(page);
}
