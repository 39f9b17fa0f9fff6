// What follows from a back's records.
#include "engine/camera/pages/bank_pages.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/camera/protocol/model_codes.h"
#include "engine/camera/protocol/old_info_block.h"

bool CCameraBackProtocol::HasFirmware(std::uint32_t lowest, std::uint32_t highest) const {
    return m_Ident.valid && m_Ident.firmware >= lowest && m_Ident.firmware <= highest;
}

std::uint16_t CCameraBackProtocol::GetInfoWord(std::size_t offset) const {
    return m_Info.valid ? static_cast<std::uint16_t>(ReadLittleEndian(m_Info.block, offset, 2)) : 0;
}

std::uint32_t CCameraBackProtocol::GetSerialNumber() const {
    if (Is(BackType::kEdition)) return GetControllerSerial();
    return HasInfo() ? m_Info.serial : 0;
}

std::uint16_t CCameraBackProtocol::GetFirmwareVersion() const {
    if (!m_Info.valid) return 0;
    return Is(BackType::kOld) ? GetInfoWord(kInfoVersionWord) : m_Info.layoutVersion;
}

std::int32_t CCameraBackProtocol::GetVariantCode() const {
    if (Is(BackType::kOld) && m_Info.valid) return GetInfoWord(kInfoVariant);
    if (Is(BackType::kBank)) return m_Info.valid ? std::int32_t{m_Info.ccdType} : kSensor16M;
    return Is(BackType::kEdition) ? kSensorEdition : kSensor6M;
}

std::int32_t CCameraBackProtocol::GetFirmwareClass() const {
    if (Is(BackType::kBank) || Is(BackType::kEdition)) return 0;
    if (!Is(BackType::kOld) || !m_Info.valid) return 660;
    const std::uint32_t series = m_Info.serial / 10000;
    const bool isFixed = HasFixedSensor();
    if (GetVariantCode() == kSensorOld16M) return series == 1 ? 691 : isFixed ? 695 : 690;
    if (series == 2) return isFixed ? 666 : 662;
    return series == 1 ? 661 : isFixed ? 650 : 660;
}

std::int32_t CCameraBackProtocol::GetBackModel() const {
    if (!m_Info.valid) return kModelUnknown;
    if (Is(BackType::kEdition)) return kModelEdition;
    if (Is(BackType::kBank)) {
        if (GetVariantCode() == kSensor16M) return IsInternalModel() ? kModelQuorra : kModelSolvane40;
        return GetVariantCode() == kSensor22M ? kModelSolvane50C : kModelUnknown;
    }
    if (!Is(BackType::kOld)) return kModelUnknown;
    switch (GetFirmwareClass()) {
        case 650:
        case 666:
            return kModelSkarnvold6190S;
        case 690:
        case 691:
            return kModelSkarnvold8150;
        case 695:
            return kModelSkarnvold8150S;
        default:
            return kModelSkarnvold6190;
    }
}

std::uint16_t CCameraBackProtocol::GetModelFlags() const {
    if (Is(BackType::kOld)) return GetInfoWord(kInfoFlagWord);
    if (Is(BackType::kBank)) return IsNoBodySerial() ? 0xFFFF : m_Info.valid ? m_Info.modelFlags : 0;
    return Is(BackType::kEdition) ? 1 : 0;
}

std::uint16_t CCameraBackProtocol::GetHardwareRevision() {
    if (Is(BackType::kEdition)) return 0x303;
    if (Is(BackType::kOld)) {
        const std::int32_t firmwareClass = GetFirmwareClass();
        if (firmwareClass == 661 || firmwareClass == 691) return 1;
        return firmwareClass == 662 || firmwareClass == 666 ? 2 : 0;
    }
    if (!Is(BackType::kBank) || !m_Ident.valid) return 0;
    CModePageBackEEPROM page;
    const bool isRead = IsIdle() && ReadModePage(page) == BackResult::kOK;
    return static_cast<std::uint16_t>(m_Ident.vendor << 8 | (isRead ? page.Get(page.kVendor) : 0));
}

double CCameraBackProtocol::GetLevelFactor() const {
    if (Is(BackType::kOld)) return DecodeOldGain(GetInfoWord(kInfoLevelWord));
    return Is(BackType::kBank) ? 1.56 : Is(BackType::kEdition) ? 2.85 : 1.0;
}

double CCameraBackProtocol::GetLevelScale() const {
    const double fullScaleVolts = Is(BackType::kBank) || Is(BackType::kEdition) ? 2.0 : 3.0;
    return fullScaleVolts / 65536 / GetLevelFactor();
}

double CCameraBackProtocol::DecodeOffset() const {
    return DecodeOldOffset(Is(BackType::kOld) ? GetInfoWord(kInfoOffsetWord) : 0);
}

std::int32_t CCameraBackProtocol::GetSensorWidth(std::int32_t variant) {
    if (variant == kSensorOld16M || variant == kSensor16M || variant == kSensor22M) return 4090;
    return variant == kSensorEdition ? 3884 : 3120;
}

std::int32_t CCameraBackProtocol::GetSensorHeight(std::int32_t variant) {
    if (variant == kSensorOld16M || variant == kSensor16M) return 4090;
    return variant == kSensor22M ? 5450 : variant == kSensorEdition ? 2592 : 2060;
}

std::int32_t CCameraBackProtocol::GetOrientationAngle() const {
    if (!m_Info.valid) return 0;
    return ((Is(BackType::kOld) ? GetInfoWord(kInfoOrientation) : m_Info.orientation) - 2) * 90;
}

std::uint32_t CCameraBackProtocol::GetImageByteCount() const {
    if (Is(BackType::kOld)) {
        const std::int32_t variant = GetVariantCode();
        return static_cast<std::uint32_t>(GetSensorWidth(variant) * GetSensorHeight(variant) * 2);
    }
    return HasNoImageDirectory() ? 0 : m_imageByteCount;
}

bool CCameraBackProtocol::IsNoBodySerial() const {
    return HasBankPages() && m_Info.valid && IsTestSerial(m_Info.serial);
}

bool CCameraBackProtocol::IsInternalModel() const {
    return Is(BackType::kBank) && m_Info.valid && GetVariantCode() == kSensor16M &&
           m_Info.serial / 1000 % 10 == 3;
}

bool CCameraBackProtocol::HasNoImageDirectory() const {
    return Is(BackType::kOldBoot) || Is(BackType::kBankBoot);
}

bool CCameraBackProtocol::HasFixedSensor() const {
    if (!m_Info.valid) return false;
    if (Is(BackType::kOld)) return GetInfoWord(kInfoChannels) == 0;
    return Is(BackType::kEdition) || m_Info.piezo.first[0] == 0;
}

bool CCameraBackProtocol::CanTakePictures() const {
    return Is(BackType::kOld) || Is(BackType::kEdition) || (Is(BackType::kBank) && m_Info.holdsFullPicture);
}

bool CCameraBackProtocol::CanTakeSeries() const {
    return m_Info.valid && !HasFixedSensor();
}

bool CCameraBackProtocol::HasLiveVideo() const {
    return m_Info.valid &&
           (Is(BackType::kOld) ? m_Info.version >= 4500 : Is(BackType::kBank) && HasFirmware(136));
}

std::uint16_t CCameraBackProtocol::GetLiveVideoCapabilities() const {
    return !HasLiveVideo() ? 0 : Is(BackType::kOld) ? 65 : 385;
}
