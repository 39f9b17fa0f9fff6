// Who the scanner is: identification, firmware, serial number, options and colour profile.

#include "engine/devices/scanner/scanner_scsi.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/colour/color_manager.h"
#include "engine/devices/scanner/protocol/scanner_firmware.h"
#include "engine/devices/scanner/scanner_codes.h"
#include "engine/devices/transport/device_name.h"
#include "engine/devices/transport/hw_interface.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/application/debug_values.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/foundation/threads/progress.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/pipeline/film_detection/film_detector.h"
#include "engine/pipeline/lines/sample_levels.h"

namespace {

// Gamma 2: the sensor is linear, and the pipeline works on square roots.
std::vector<std::uint16_t> MakeOutputTable() {
    const CFileSpec switchFile = GetFileInFolder(GetSettingsFolderSpec(), "NoScannerGamma");
    if (gStreamFactory && gStreamFactory->FileExists(switchFile)) return {};
    std::vector<std::uint16_t> table(kMaxLevel + 1);
    for (std::int32_t level = 0; level <= kMaxLevel; ++level) {
        table[level] = static_cast<std::uint16_t>(kMaxLevel * std::sqrt(double(level) / kMaxLevel));
    }
    return table;
}

std::optional<std::string> ReadSerialNumber(CScannerLink& link, bool hasModePages, PageSet set) {
    if (hasModePages) {
        const auto page = link.ReadPage<CModePageConf>(set);
        return page ? std::optional(MakeSafeDeviceName(page->GetField(kConfSerialField))) : std::nullopt;
    }
    std::array<std::uint8_t, CCalibrationRecord::kSerialSize> text;
    if (!link.ReadBufferBytes(kStoredCalibrationBuffer, CCalibrationRecord::kSerialOffset, text))
        return std::nullopt;
    return MakeSafeDeviceName(std::string(text.begin(), std::ranges::find(text, 0)));
}

}  // namespace

CScannerSCSI::CScannerSCSI()
    : m_link([this](ScannerCondition condition) {
          return (condition != ScannerCondition::kStalled || m_scanArmed) &&
                 IsStatusCondition(condition, true);
      }),
      m_whiteReference(3 * kMaxRawPixels),
      m_lineRing(2 * CSensorWindow::kLongestRowOffset + 1, std::vector<std::uint16_t>(3 * kMaxRawPixels)),
      m_rawLine(3 * kMaxRawPixels),
      m_singleLine(3 * kMaxRawPixels),
      m_outputTable(MakeOutputTable()) {
    m_model = kScannerBirchII;
    m_takeCount = 4;
    GetFrameManager().SetScanner(this);
}

CScannerSCSI::~CScannerSCSI() {
    if (GetFrameManager().GetScanner() == this) GetFrameManager().SetScanner(nullptr);
    // Nobody is left to be told of a scan that failed.
    m_link.Resume();
}

bool CScannerSCSI::IsModel(std::initializer_list<ScannerModelCode> models) const {
    return std::ranges::find(models, m_model) != models.end();
}

ScanStatus CScannerSCSI::ReportStop() {
    return m_link.ReportTransportErrors() ? ScanStatus::kCancelled : GetStopStatus();
}

void CScannerSCSI::ShowProgressTitle(std::int32_t text) {
    m_link.GetProgress().SetTitle(GetCatalogueText(kMessScannerProgress, text).c_str());
}

CScannerLog CScannerSCSI::OpenDebugFile(std::string_view name) const {
    return CScannerLog(GetFileInFolder(m_folder, name));
}

// --- Identification ---

bool CScannerSCSI::IdentifyDevice(CHWInterface& transport, const InquiryData& data, std::string& serial,
                                  std::string& modelName) const {
    const CScannerInquiry inquiry(data);
    const std::int32_t model = inquiry.DetectModel();
    if (!inquiry.HasScannerVendor() || model == kScannerUnknown) return false;
    if (m_acceptedModels != 0 && !(m_acceptedModels & GetScannerModelBit(model))) return false;

    CScannerLink link([](ScannerCondition) { return false; });
    link.SetTransport(&transport);
    if (GetScannerModel(model).protocolClass == kModePageProtocol) {
        const std::optional<std::string> number = ReadSerialNumber(link, true, PageSet::Any);
        if (!number) return false;
        serial = *number;
    } else {
        CCalibrationRecord record;
        if (!link.ReadBufferBytes(kStoredCalibrationBuffer, 0,
                                  record.GetBytes().first(CCalibrationRecord::kIdentitySize)))
            return false;
        serial = record.IsSigned()
                     ? MakeSafeDeviceName(record.GetIdentity().GetText(CScannerIdentity::kSerialText))
                     : std::string();
    }
    modelName = GetModelName(model);
    return model != kScannerT10;
}

void CScannerSCSI::AttachTransport(CHWInterface* transport) {
    if (transport != GetTransport()) {
        ForgetMeasurements();
        m_darkLamp.reset();
        m_lampTimer = {};
    }
    m_link.SetTransport(transport);
    m_connected = false;
    const Operation operation(m_link);
    m_link.Resume();
    if (!Identify()) return m_link.Resume();

    m_holderConfiguration = m_model != kScannerTQ                        ? kNoCategory
                            : m_pageStatus.GetHolderConfiguration() == 2 ? kCategoryMediumFormat
                                                                         : kCategoryStrip;
    m_connected = true;
    ReadFirmwareRevision();
    if (m_keepScanner && CheckSerialNumber()) return;
    const std::optional<std::string> serial = ReadSerialNumber(m_link, HasModePages(), PageSet::Working);
    // The next job attaches it again.
    if (!serial || m_link.IsSilent()) SetOffline();
    m_serialText = serial.value_or("NotOK");
}

// They hold neither for another scanner nor after a restart, which ends its exposure and gains.
void CScannerSCSI::ForgetMeasurements() {
    m_lightTest = {};
    m_light = {};
    m_shading = CShading();
    m_whiteTables.SetLoaded(std::nullopt);
}

bool CScannerSCSI::Identify() {
    InquiryData data;
    if (!m_link.Inquire(data)) return false;
    const CScannerInquiry inquiry(data);
    const std::int32_t model = inquiry.DetectModel();
    if (!inquiry.HasScannerVendor() || model == kScannerUnknown) return false;
    m_inquiry = inquiry;
    SetModelDefaults(model, inquiry.GetSensorKind());
    if (HasModePages()) m_link.RefreshPage(m_pageStatus);
    return true;
}

void CScannerSCSI::Reidentify() {
    if (!m_connected) return;
    const Operation operation(m_link);
    if (Identify()) return ReadFirmwareRevision();
    SetOffline();
    m_link.Resume();
}

bool CScannerSCSI::EnsureConnected() {
    const Operation operation(m_link);
    const bool wasConnected = m_connected;
    Reidentify();
    if (!m_connected && !(wasConnected && m_link.IsSilent())) AttachTransport(GetTransport());
    if (GetTransport() && GetTransport()->TakeRestart()) {
        ForgetMeasurements();
        m_hasRestarted = true;
    }
    if (!m_link.IsSilent()) return m_connected;
    SetOffline();
    // The caller tells the user.
    m_link.Resume();
    return false;
}

void CScannerSCSI::AssumeModel(std::int32_t model) {
    if (m_connected || GetScannerModelBit(model) == 0) return;
    SetModelDefaults(model, GetScannerModel(model).opticsClass);
}

void CScannerSCSI::SetModelDefaults(std::int32_t model, std::int32_t sensorKind) {
    if (GetScannerModel(model).protocolClass == kModePageProtocol) sensorKind = 1;
    const bool isOtherModel = model != m_model || sensorKind != GetSensor().kind;
    if (isOtherModel) {
        m_calibration.SetModel(model, sensorKind);
        m_whiteTables = CWhiteTables(model, sensorKind);
        m_window = CSensorWindow(GetSensorLayout(model, sensorKind));
        m_pageStatus = {};
        GetFrameManager().SetChanged();
    }
    m_model = model;
    m_kind = GetScannerModel(model).kind;
    m_takeCount = sensorKind == 1 && !HasModePages() ? 6 : 4;
    m_previewBase = sensorKind == 1 ? 666 : 748;
}

std::int32_t CScannerSCSI::GetDeviceName(std::string& name) {
    name = EnsureConnected() ? m_inquiry.GetName() : GetScanErrorText(GetConnectionFailure());
    return GetTransport() ? GetTransport()->GetDeviceID().GetUnit() : -1;
}

InsertedHolder CScannerSCSI::GetHolderType() const {
    return IsModel({kScannerT50, kScannerT70}) ? GetStatusHolderByte() : kHolderNone;
}

// --- Firmware ---

bool CScannerSCSI::UsesExtendedWindow() const {
    return m_firmwareVersion >= 30 || m_kind != ScannerKind::kDrum || HasModePages();
}

void CScannerSCSI::TakeFirmwareVersion() {
    m_firmwareVersion = m_inquiry.GetFirmwareVersion();
    m_lineDelay = UsesExtendedWindow() ? 180 : 60;
    if (m_model == kScannerT10 && m_firmwareVersion <= 12) m_lineDelay = 30;
    m_link.SetCheckConditionMeansBusy(!UsesExtendedWindow());
}

bool CScannerSCSI::CheckFirmware() {
    return m_inquiry.RunsFirmware() &&
           !(HasModePages() &&
             CScannerFirmware(m_link, m_model).IsRevisionOutdated(m_inquiry.GetRevisionNumber()));
}

bool CScannerSCSI::IsFirmwareFileNewer() {
    return !CScannerFirmware(m_link, m_model).ReadFirmwareFile(FirmwareKind::kOperatingCode).empty();
}

// Brings the firmware up to date, and loads the calibration of a scanner whose firmware is.
void CScannerSCSI::ReadFirmwareRevision() {
    TakeFirmwareVersion();
    CScannerFirmware firmware(m_link, m_model);
    const bool isForced = IsUpdateForced();
    if (HasModePages() && GetDebugValue(DebugValue::kScannerService) != 1) {
        firmware.UpdateFpga(FirmwareKind::kMainFpga, isForced);
        firmware.UpdateFpga(FirmwareKind::kCcdFpga, isForced);
    }
    if (isForced || !CheckFirmware()) {
        firmware.UpdateFirmware(m_inquiry.GetRevisionNumber());
        m_link.WaitUntilReady();
        if (!Identify()) return SetOffline();
        TakeFirmwareVersion();
        if (!CheckFirmware()) return;
    }
    if (UsesExtendedWindow()) LoadCalibration();
}

// --- Serial number and options ---

bool CScannerSCSI::CheckSerialNumber() {
    const Operation operation(m_link);
    const std::optional<std::string> serial = ReadSerialNumber(m_link, HasModePages(), PageSet::Stored);
    return serial && std::exchange(m_serialText, *serial) == *serial;
}

bool CScannerSCSI::HasOption(ScannerOption option) const {
    if (option == ScannerOption::kWhiteOnFly) return m_calibration.HasWhiteOnFly();
    return HasModePages() || m_calibration.GetIdentity().HasSignedSerialRecord();
}

// --- The colour profile ---

std::string CScannerSCSI::GetProfileFamilyName(std::int32_t model) const {
    if (model == kScannerUnknown) model = m_model;
    if (model == kScannerAlder && m_calibration.HasAltProfileFamily()) model = kScannerT20;
    const std::int32_t family = GetScannerModel(model).profileFamily;
    return family != 0 ? GetCatalogueText(kMessScannerProfiles, family) : std::string();
}

std::int32_t CScannerSCSI::SetDeviceProfile(const std::string& deviceProfileName, bool force) {
    if (!m_colorManager) return 0;
    const std::string family = deviceProfileName.empty() ? std::string() : GetProfileFamilyName();
    return m_colorManager->SelectDevice(family, deviceProfileName, force);
}
