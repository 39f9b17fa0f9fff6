// The mode pages of a bank back as text.
#include "engine/camera/diagnostics/camera_diagnostics.h"
#include "engine/camera/pages/bank_pages.h"
#include "engine/camera/pages/page_texts.h"
#include "engine/camera/protocol/byte_order.h"
#include "engine/camera/protocol/camera_back_protocol.h"
#include "engine/foundation/time/date_time.h"

// The calls give the order of the pages in the report. Each dump reads its own page and returns
// early if that fails, so one unreadable page doesn't cost the others. Nothing here asks for a
// cancel; WriteTexts does so after the whole list.
void CCameraDiagnostics::ListModePages() {
    Print("List Mode Pages:\n");
    DumpStatus();
    DumpDeviceId();
    DumpMemory();
    DumpCapture();
    DumpEepromPage();
    DumpCameraBody();
    DumpLiveVideo();
    DumpDisk();
    DumpFat();
    DumpDataSelection();
    DumpLcd();
    DumpDisplaySetup();
}

// Every dump starts here and must return on false, because its page has then not been filled from
// the back.
bool CCameraDiagnostics::ReadPage(const char* name, CBackPage& page) {
    // The back reports each event once, so the protocol has to see the status.
    const bool isStatus = page.GetPageCode() == CModePageStatus::kCode;
    const BackResult result = isStatus ? m_protocol.PollStatusPage(page) : m_protocol.ReadModePage(page);
    // The heading is printed after the read, since it contains the result. A page that failed thus
    // still leaves its name, its code and the number of the error in the report.
    Print("%s (0x%x) %d:\n", name, page.GetPageCode(), static_cast<int>(result));
    return result == BackResult::kOK;
}

// Takes numbers only. Texts, hexadecimal values and fractions need a Print of their own, which is
// why the dumps below break their lists into several calls to keep the order of the fields.
void CCameraDiagnostics::PrintValues(std::initializer_list<std::pair<const char*, std::uint32_t>> values) {
    // The values are unsigned but printed as signed, so 0xFFFFFFFF appears as -1.
    for (const auto& [name, value] : values)
        Print(" %s: %d\n", name, value);
}

// Runs twice in a full report: first in the list of pages, and again after the self-tests, so that
// the two states can be compared.
void CCameraDiagnostics::DumpStatus() {
    CModePageStatus page(true);
    if (!ReadPage("Status", page)) return;
    PrintValues({{"Version", page.Get(page.kVersion)},
                 {"Bank state", page.Get(page.kBankState)},
                 {"Back state", page.Get(page.kBackState)}});
    // Printed in hexadecimal because single bits are of interest here, not the number as a whole.
    Print(" Status bits: 0x%x\n", page.Get(page.kStatusBits));
    const CDateTime date = page.Get(page.kDate);
    Print(" Date: %d/%d/%d %d:%02d:%02d\n", date.GetYear(), date.GetMonth(), date.GetDay(), date.GetHour(),
          date.GetMinute(), date.GetSecond());
    Print(" Orientation: %f\n", page.GetOrientation());
    Print(" BatteryStatus: %d\n", page.Get(page.kBatteryStatus));
    // The readings are in 1/256 of a degree, so 6528 is printed as 25.5. The third figure is a
    // constant that fills the column, not a reading.
    Print(" Temperature: %f %f %f\n", page.Get(page.kTemperature, 0) / 256.0,
          page.Get(page.kTemperature, 1) / 256.0, 0.0);
    // Print takes C-style variable arguments, which can't carry a std::string, so the text is
    // passed as c_str(). The temporary string lives until the call has returned.
    Print(" Adapter: %s\n", GetAdapterText(page.GetAdapter()).c_str());
    // The raw value is in thousandths, so 7200 is printed as 7.2. The range is there for whoever
    // reads the report; nothing compares the value with it, and a low one is not counted as a
    // fault.
    Print(" ADCVoltage: %f - Range >= 6.5\n", page.Get(page.kADCVoltage) / 1000.0);
    // These come from the protocol's record and not from the page. They are fetched after
    // ReadPage, whose poll passes the new status through the protocol.
    const BackEvents& events = m_protocol.GetEvents();
    Print(" Saved:\n");
    // The names begin with two spaces of their own, which PrintValues adds to its one, so the
    // events stand indented below their heading.
    PrintValues({{"  Rebooted", events.rebooted},
                 {"  RemoteExposure", events.remoteExposure},
                 {"  PreviewReady", events.previewReady},
                 {"  LiveVideoReady", events.liveVideoReady},
                 {"  ButtonWasDown", events.buttonWasDown},
                 {"  RemoteSetupChanged", events.remoteSetupChanged}});
}

void CCameraDiagnostics::DumpDeviceId() {
    CModePageDeviceID page;
    if (!ReadPage("DeviceID", page)) return;
    PrintValues({{"Version", page.Get(page.kVersion)},
                 {"ControllerType", page.Get(page.kControllerType)},
                 {"ControllerVersion", page.Get(page.kControllerVersion)},
                 {"ControllerSerialNumber", page.Get(page.kControllerSerialNumber)},
                 {"Vendor", page.Get(page.kVendor)}});
    // The first element is printed in decimal and the other two in hexadecimal. The saved and the
    // running version use the same format, so a difference between them is easy to see.
    Print(" Saved FPGAVersion: %d 0x%x 0x%x\n", page.Get(page.kSavedFPGAVersion, 0),
          page.Get(page.kSavedFPGAVersion, 1), page.Get(page.kSavedFPGAVersion, 2));
    Print(" Running FPGAVersion: %d 0x%x 0x%x\n", page.Get(page.kRunningFPGAVersion, 0),
          page.Get(page.kRunningFPGAVersion, 1), page.Get(page.kRunningFPGAVersion, 2));
    PrintValues({{"MemorySize", page.Get(page.kMemorySize)},
                 {"DiskBlockCount", page.Get(page.kDiskBlockCount)},
                 {"DiskBlockSize", page.Get(page.kDiskBlockSize)}});
    // Both elements of the field carry the same label; the first line is element 0, the second
    // element 1.
    Print(" SerialBufferSize: %d\n SerialBufferSize: %d\n", page.Get(page.kSerialBufferSize, 0),
          page.Get(page.kSerialBufferSize, 1));
}

void CCameraDiagnostics::DumpMemory() {
    // The page has to be told the number of slots before it is read, so the count comes from the
    // identification. The page's own count is printed below and can be compared with it.
    CModePageMemory page(m_protocol.GetIdentification().slotCount);
    if (!ReadPage("Memory", page)) return;
    PrintValues({{"Version", page.Get(page.kVersion)},
                 {"HeaderSize", page.Get(page.kHeaderBlockSize)},
                 {"PreviewSize", page.Get(page.kPreviewSize)},
                 {"PictureSize", page.Get(page.kPictureSize)},
                 {"SlotCount", page.Get(page.kSlotCount)}});
    // The index is the slot's position in the page, counted from 0. Each row shows the state as
    // text, followed by the serial and image numbers that identify the picture.
    int index = 0;
    for (const CModePageMemory::Slot& slot : page.GetSlots()) {
        Print("  %d: %s %d %d\n", index++, GetSlotStateText(static_cast<std::int32_t>(slot.state)).c_str(),
              slot.id.serial, slot.id.image);
    }
}

void CCameraDiagnostics::DumpCapture() {
    CModePageCapture page;
    if (!ReadPage("Capture", page)) return;
    PrintValues({{"Version", page.Get(page.kVersion)}, {"ExposureTime", page.Get(page.kExposureTime)}});
    // The sequence type is shown as text, so it stands between two lists of plain numbers.
    Print(" SequenceType: %s\n", GetSequenceTypeText(page.Get(page.kSequenceType)).c_str());
    PrintValues({{"ShotIndex", page.Get(page.kShotIndex)},
                 {"PreDelay", page.Get(page.kPreDelay)},
                 {"PostDelay", page.Get(page.kPostDelay)},
                 {"FlashRechargeTime", page.Get(page.kFlashRechargeTime)},
                 {"PiezoDelay", page.Get(page.kPiezoDelay)}});
    // The elements are printed in the order 0, 2, 1, 3. A crop stored as 10, 20, 30, 40 therefore
    // appears as 10 30 20 40, which matters when the report is compared with the page itself.
    Print(" Crop: %d %d %d %d\n", page.Get(page.kCrop, 0), page.Get(page.kCrop, 2), page.Get(page.kCrop, 1),
          page.Get(page.kCrop, 3));
    PrintValues({{"AdcOffset", page.Get(page.kAdcOffset)},
                 {"AdcGain", page.Get(page.kAdcGain)},
                 {"PreviewScale", page.Get(page.kPreviewScale)},
                 {"GetPiezoCtrl", page.Get(page.kPiezoCtrl)},
                 {"HPiezo", page.Get(page.kHPiezo)},
                 {"VPiezo", page.Get(page.kVPiezo)},
                 {"FanCtrl", page.Get(page.kFanCtrl)},
                 {"StatusLastTakePicture", page.Get(page.kStatusLastTakePicture)}});
}

// Shows the same kinds of values that FixBackValues writes, among them the serial numbers, the
// production record, the ADC settings and the piezo table, so a report made afterwards shows what
// the back now holds.
void CCameraDiagnostics::DumpEepromPage() {
    CModePageBackEEPROM page;
    if (!ReadPage("EEPROM", page)) return;
    PrintValues({{"Version", page.Get(page.kVersion)}});
    const PiezoTable piezo = page.GetPiezoTable();
    Print(" PiezoStuff: %f %f %d %d\n", piezo.stuff[0], piezo.stuff[1], piezo.flags[0], piezo.flags[1]);
    // One index runs through three arrays, so the second and the coefficients must be at least as
    // long as the first. Each row joins the two integers and the coefficient that belong together.
    for (std::size_t i = 0; i < piezo.first.size(); ++i)
        Print("  %zu: %d %d %f\n", i, piezo.first[i], piezo.second[i], piezo.coefficients[i]);
    PrintValues(
        {{"SerialNumber", page.Get(page.kSerialNumber)}, {"CCDOrientation", page.Get(page.kCCDOrientation)}});
    // Element 1 is the packed production date: the year in the low 16 bits, the month in the next
    // byte and the day in the highest. 0x0C0307D9 is printed as 2009/3/12.
    const std::uint32_t date = page.Get(page.kProduction, 1);
    Print(" ProductionSignature: %s %d/%d/%d\n", page.Get(page.kProductionSignature).c_str(), date & 0xFFFF,
          ByteOf(date, 2), ByteOf(date, 3));
    PrintValues({{"HWType", page.Get(page.kHWType)}, {"CCDSerialNumber", page.Get(page.kCCDSerialNumber)}});
    // The sensor type is translated into text, while the hardware type above stays a bare number.
    Print(" CCDType: %s\n", GetCCDTypeText(page.Get(page.kCCDType)).c_str());
    PrintValues({{"CCDWidth", page.Get(page.kCCDWidth)},
                 {"CCDHeight", page.Get(page.kCCDHeight)},
                 {"ADCOffset", page.Get(page.kADCOffset)},
                 {"ADCGain", page.Get(page.kADCGain)},
                 {"Vendor", page.Get(page.kVendor)}});
    Print(" IRFilter: %s\n", GetIRFilterText(page.Get(page.kIRFilter)).c_str());
    Print(" ReferenceGray: %d %d %d\n", page.Get(page.kReferenceGray, 0), page.Get(page.kReferenceGray, 1),
          page.Get(page.kReferenceGray, 2));
    // The checksum is printed as the page gives it; it is not compared with the contents here.
    PrintValues({{"CheckSum", page.Get(page.kCheckSum)}});
    const BackStatistics counts = page.GetStatistics();
    // The format names five counters one by one, so a change in their number has to be made here
    // as well.
    Print(" Statistics: %d %d %d %d %d\n", counts[0], counts[1], counts[2], counts[3], counts[4]);
    PrintValues({{"ImageID", page.Get(page.kImageID)}});
}

void CCameraDiagnostics::DumpCameraBody() {
    CModePageCameraBody page;
    if (!ReadPage("CameraBody", page)) return;
    PrintValues({{"Version", page.Get(page.kVersion)}});
    // The action is printed in hexadecimal, which PrintValues can't do.
    Print(" Action: 0x%x\n", page.Get(page.kAction));
    Print(" CameraBody: %s\n", GetCameraBodyText(page.Get(page.kCameraBody)).c_str());
    // None of these is scaled or translated, unlike the temperature and the voltage in DumpStatus.
    // The types of aperture and shutter are also bare numbers.
    PrintValues({{"Aperture", page.Get(page.kAperture)},
                 {"ShutterMicroSecs", page.Get(page.kShutterMicroSecs)},
                 {"CurrentAperture", page.Get(page.kCurrentAperture)},
                 {"MaxAperture", page.Get(page.kMaxAperture)},
                 {"MinAperture", page.Get(page.kMinAperture)},
                 {"ApertureType", page.Get(page.kApertureType)},
                 {"CurrentShutterMicroSecs", page.Get(page.kCurrentShutterMicroSecs)},
                 {"MaxShutterMicroSecs", page.Get(page.kMaxShutterMicroSecs)},
                 {"MinShutterMicroSecs", page.Get(page.kMinShutterMicroSecs)},
                 {"ShutterType", page.Get(page.kShutterType)},
                 {"BatteryStatus", page.Get(page.kBatteryStatus)}});
}

void CCameraDiagnostics::DumpLiveVideo() {
    CModePageLiveVideo page;
    if (!ReadPage("LiveVideo", page)) return;
    // The crop is a single number on this page, whereas DumpCapture prints four elements.
    PrintValues({{"ImageType", page.Get(page.kImageType)},
                 {"Crop", page.Get(page.kCrop)},
                 {"SubsamplingCount", page.Get(page.kSubsamplingCount)},
                 {"ExposureTime", page.Get(page.kExposureTime)},
                 {"PictuteByteSize", page.Get(page.kPictuteByteSize)},
                 {"PixelsPerLine", page.Get(page.kPixelsPerLine)},
                 {"ImageLines", page.Get(page.kImageLines)},
                 {"DarkLines", page.Get(page.kDarkLines)}});
}

void CCameraDiagnostics::DumpDisk() {
    CModePageDisk page;
    if (!ReadPage("Disk", page)) return;
    PrintValues({{"Version", page.Get(page.kVersion)},
                 {"InUse", page.Get(page.kInUse)},
                 {"DriveClassification", page.Get(page.kDriveClassification)}});
    // The serial and model numbers of the disk are texts, not numbers, and need the string format.
    Print(" SerialNumber: %s\n", page.Get(page.kSerialNumber).c_str());
    Print(" ModelNumber: %s\n", page.Get(page.kModelNumber).c_str());
    // The temperature is printed as it is here, while DumpStatus divides its readings by 256.
    PrintValues({{"NoOfCylinders", page.Get(page.kNoOfCylinders)},
                 {"NoOfHeads", page.Get(page.kNoOfHeads)},
                 {"NoOfSectorsPerTrack", page.Get(page.kNoOfSectorsPerTrack)},
                 {"NoOfSectors", page.Get(page.kNoOfSectors)},
                 {"HWResetResults", page.Get(page.kHWResetResults)},
                 {"Temperature", page.Get(page.kTemperature)}});
}

void CCameraDiagnostics::DumpFat() {
    CModePageFAT page;
    if (!ReadPage("FAT", page)) return;
    PrintValues({{"Version", page.Get(page.kVersion)}});
    Print(" Identification: %s\n", page.Get(page.kIdentification).c_str());
    // WriteFatAreas uses the same maximum file count to decide how much of each area to show, so
    // this figure explains the length of those dumps.
    PrintValues({{"MaximumFileCount", page.Get(page.kMaximumFileCount)},
                 {"FileCount", page.Get(page.kFileCount)},
                 {"SmallSize", page.Get(page.kSmallSize)},
                 {"LargeSize", page.Get(page.kLargeSize)},
                 {"FirstBlock", page.Get(page.kFirstBlock)},
                 {"LastBlock", page.Get(page.kLastBlock)},
                 {"FATVersion", page.Get(page.kFATVersion)}});
}

void CCameraDiagnostics::DumpDataSelection() {
    CModePageDataSelection page;
    if (!ReadPage("DataSelection", page)) return;
    PrintValues({{"Version", page.Get(page.kVersion)},
                 {"BackID", page.Get(page.kBackID)},
                 {"FileID", page.Get(page.kFileID)}});
}

void CCameraDiagnostics::DumpLcd() {
    CModePageLCD page;
    if (!ReadPage("LCD", page)) return;
    PrintValues({{"Version", page.Get(page.kVersion)},
                 {"SamplesPerPixel", page.Get(page.kSamplesPerPixel)},
                 {"BitsPerPixel", page.Get(page.kBitsPerPixel)},
                 {"Width", page.Get(page.kWidth)},
                 {"Height", page.Get(page.kHeight)}});
}

void CCameraDiagnostics::DumpDisplaySetup() {
    CModePageDisplaySetup page;
    if (!ReadPage("DisplaySetup", page)) return;
    // The camera body is a bare number here, though DumpCameraBody gives a text for the same kind
    // of value; the adapter below likewise has a text only in DumpStatus.
    PrintValues({{"Version", page.Get(page.kVersion)},
                 {"CameraBody", page.Get(page.kCameraBody)},
                 {"ApertureIndex", page.Get(page.kApertureIndex)},
                 {"ShutterIndex", page.Get(page.kShutterIndex)},
                 {"WhiteBalance", page.Get(page.kWhiteBalance)},
                 {"ISO", page.Get(page.kISO)}});
    // The name is a text and stands between the two lists, so that the report keeps the order
    // chosen for the fields.
    Print(" Name: %s\n", page.Get(page.kName).c_str());
    PrintValues({{"CameraDelay", page.Get(page.kCameraDelay)},
                 {"Invert", page.Get(page.kInvert)},
                 {"Orientation", page.Get(page.kOrientation)},
                 {"Sound", page.Get(page.kSound)},
                 {"ExposeFromBack", page.Get(page.kExposeFromBack)},
                 {"Adapter", page.Get(page.kAdapter)},
                 {"LightOffDelay", page.Get(page.kLightOffDelay)},
                 {"Splash", page.Get(page.kSplash)},
                 {"PostDelay", page.Get(page.kPostDelay)},
                 {"FastCameraExpose", page.Get(page.kFastCameraExpose)},
                 {"ReadFromCamera", page.Get(page.kReadFromCamera)},
                 {"FlashSync", page.Get(page.kFlashSync)},
                 {"ContinuousFlushTimeout", page.Get(page.kContinuousFlushTimeout)},
                 {"WriteToCamera", page.Get(page.kWriteToCamera)}});
}
