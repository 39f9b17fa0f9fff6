// The service's writes into a bank back's EEPROM.
#include "engine/camera/pages/bank_pages.h"
#include "engine/camera/protocol/camera_back_protocol.h"

namespace {

void SetSensorType(CModePageBackEEPROM& page, std::uint8_t ccdType) {
    page.Set(page.kCCDType, ccdType);
    if (ccdType != kSensor16M && ccdType != kSensor22M) return;
    page.Set(page.kCCDOrientation, ccdType == kSensor16M ? 2 : 3);
    page.Set(page.kCCDWidth, 4138);
    page.Set(page.kCCDHeight, ccdType == kSensor16M ? 4130 : 5491);
}

}  // namespace

BackResult CCameraBackProtocol::WriteBackEeprom(std::uint8_t hardwareType, std::uint8_t ccdType, bool reset,
                                                const ProductionRecord* production) {
    CModePageBackEEPROM page;
    if (!Is(BackType::kBank) || ReadModePage(page) != BackResult::kOK) return BackResult::kUnavailable;
    if (reset && m_Info.adcGain == 0) {
        m_Info.adcOffset = kDefaultAdcOffset;
        m_Info.adcGain = kDefaultAdcGain;
    }
    m_Info.referenceGray.fill(10000);
    page.Set(page.kSerialNumber, m_Info.serial);
    page.Set(page.kCCDSerialNumber, m_Info.ccdSerial);
    page.Set(page.kADCOffset, m_Info.adcOffset);
    page.Set(page.kADCGain, m_Info.adcGain);
    page.SetAll(page.kReferenceGray, m_Info.referenceGray);
    if (production) page.SetAll(page.kProduction, std::array{production->signature, production->date});
    if (reset) {
        page.SetStatistics({});
        page.Set(page.kImageID, 0);
    }
    page.SetPiezoTable(page.GetPiezoTable());
    const bool needsRestart = page.Get(page.kHWType) != hardwareType || page.Get(page.kCCDType) != ccdType;
    page.Set(page.kHWType, hardwareType);
    SetSensorType(page, ccdType);
    page.Set(page.kVendor, 0);
    page.Set(page.kIRFilter, 0);

    BackResult result = WriteModePage(page);
    if (result == BackResult::kOK && needsRestart) {
        result = RestartBack(0);
        Wait(5000);
    }
    return result;
}

BackResult CCameraBackProtocol::WriteEepromCalibration(const BackStatistics& statistics,
                                                       const PiezoTable& piezo, std::uint32_t imageId) {
    CModePageBackEEPROM page;
    if (!Is(BackType::kBank) || ReadModePage(page) != BackResult::kOK) return BackResult::kUnavailable;
    page.SetStatistics(statistics);
    page.SetPiezoTable(piezo);
    page.Set(page.kImageID, imageId);
    return WriteModePage(page);
}
