// The mode pages of the edition back. It uses the bank backs' page codes for other layouts.
#pragma once

#include "engine/camera/pages/back_page.h"
#include "engine/camera/protocol/back_records.h"

// Identifies the edition back. The first three fields lie where the bank backs have them, but from
// byte 12 on the layouts differ, so the kind of back must be known before reading further.
class CModePageMarloID : public CBackPage {
public:
    static constexpr Word kControllerType{4};
    static constexpr Word kControllerVersion{6};
    static constexpr Long kControllerSerialNumber{8};
    static constexpr Long kIdentWords{12, 2};
    static constexpr Byte kIdentByte{20};
    static constexpr Word kComponentVersion{21, 4};
    static constexpr Byte kSmallComponentVersion{29, 2};

    CModePageMarloID() : CBackPage(0x20, 31) {}
};

// The status of the edition back. The word at 15 holds a small code here, not an angle as on the
// bank backs.
class CModePageMarloStatus : public CBackPage {
public:
    // Do not mix these with the bank backs' bits: 0x04 asks for an image here and reports a
    // preview there.
    enum StatusBit : std::uint16_t {
        kRemoteExposure = 0x02,
        kTakeImage = 0x04,
        kRemoteSetupChanged = 0x10,
        kFurtherEvent = 0x40,
    };

    static constexpr Byte kBankState{4};
    static constexpr Word kStatusBits{6};
    static constexpr Date kDate{8};
    static constexpr Word kOrientationCode{15};
    static constexpr Byte kBatteryStatus{17};
    // In 1/256 degree.
    static constexpr Word kTemperature{19, 2};
    // In millivolts.
    static constexpr Word kSupplyVoltage{23, 8};

    CModePageMarloStatus() : CBackPage(0x21, 39) {}

    // Takes the value of the orientation code field, and gives 0 for a code it does not know.
    static std::int32_t GetDegrees(std::uint16_t orientationCode);
};

// Serves both ways: RequestShot fills in the order, and GetImageInfo reads the dimensions once the
// page holds the back's answer.
class CModePageMarloCapture : public CBackPage {
public:
    // The top bit of the mode word, kept apart from the mode number in the lower 15 bits.
    static constexpr std::uint16_t kModeFlag = 0x8000;

    static constexpr Word kCaptureMode{4};
    static constexpr Word kPixelsPerLine{6};
    static constexpr Word kImageLines{8};
    static constexpr Long kPictureByteSize{10};
    static constexpr Byte kShotByte{16};
    static constexpr Word kPreviewWidth{18};
    static constexpr Word kPreviewHeight{20};
    static constexpr Long kExposureTime{22};
    static constexpr Long kSecondExposure{26};
    static constexpr Long kBodyTimings{30, 4};
    static constexpr Word kSpeed{46};
    static constexpr Long kWhiteBalance{48};
    static constexpr Flag kShotFlag{52};

    CModePageMarloCapture() : CBackPage(0x23, 53) {}

    // Pass the flag as part of the mode to have the white balance and shot flag set too. Without
    // it both keep their old values.
    void RequestShot(std::uint16_t mode, std::uint32_t exposureTime);
    EditionImageInfo GetImageInfo() const;
};

// Holds the permanent data of the edition back, protected by a check sum that is computed here.
class CModePageMarloEEPROM : public CBackPage {
public:
    static constexpr Word kModelFlags{4};
    static constexpr Byte kCCDOrientation{6};
    static constexpr Text kProductionSignature{7, 4};
    // Overlaps the production signature in bytes 7 to 10.
    static constexpr Long kProduction{7, 2};
    static constexpr Byte kHWType{15};
    static constexpr Long kCCDSerialNumber{16};
    static constexpr Byte kCCDType{20};
    static constexpr Word kCCDWidth{21};
    static constexpr Word kCCDHeight{23};
    static constexpr Word kADCOffset{25};
    static constexpr Word kADCGain{27};
    static constexpr Byte kVendor{29};
    static constexpr Byte kIRFilter{30};
    static constexpr Word kCheckSum{49};
    // Lies behind the summed bytes, so new statistics do not make the check sum invalid.
    static constexpr Long kStatistics{51, 2};

    CModePageMarloEEPROM() : CBackPage(0x24, 59) {}

    // Adds bytes 4 to 48, which end just before the stored sum. After a change to one of them the
    // sum has to be stored again.
    std::uint16_t ComputeCheckSum() const { return SumBytes(4, 48); }
    bool IsCheckSumValid() const { return ComputeCheckSum() == Get(kCheckSum); }
    BackStatistics GetStatistics() const { return {Get(kStatistics, 0), Get(kStatistics, 1)}; }
};

// Reports the settings of the camera body and its lens.
class CModePageMarloBody : public CBackPage {
public:
    // The exposure time in seconds.
    static constexpr Word kExposureNumerator{4};
    // Test it for 0 before dividing, as a short page reads 0. With numerator 1, 125 means 1/125 s.
    static constexpr Word kExposureDenominator{6};
    // The f-number times 10.
    static constexpr Word kAperture{8};
    static constexpr Word kFocalLength{10};
    static constexpr Word kTenths{12};
    static constexpr Word kLensWord{14};
    // 0 for an unknown lens.
    static constexpr Byte kLensID{16};
    static constexpr Byte kCameraBody{17};

    CModePageMarloBody() : CBackPage(0x25, 18) {}
};

// The summary takes bytes 119 to 130 of the 139.
class CModePageMarloFAT : public CBackPage {
public:
    static constexpr Byte kSummary{119, 12};

    CModePageMarloFAT() : CBackPage(0x2A, 139) {}
};

// Uses the page code 0x2B, which selects an image on the bank backs.
class CModePageMarloDisk : public CBackPage {
public:
    static constexpr Word kFileCount{4};
    static constexpr Word kFirstWord{8};
    static constexpr Word kSecondWord{12};
    // In bytes.
    static constexpr Long kStorageSize{16};
    static constexpr Word kThirdWord{20};
    static constexpr Long kDiskWords{24, 2};

    CModePageMarloDisk() : CBackPage(0x2B, 32) {}
};
