// The mode pages of the backs with an image bank.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "engine/camera/pages/back_page.h"
#include "engine/camera/protocol/back_records.h"

// Describes the controller, its memory and its disk. The page length of 39 ends with the last
// field: three words from 33 on.
class CModePageDeviceID : public CBackPage {
public:
    static constexpr Word kControllerType{4};
    static constexpr Word kControllerVersion{6};
    static constexpr Long kControllerSerialNumber{8};
    static constexpr Byte kVendor{12};
    static constexpr Word kSavedFPGAVersion{13, 3};
    static constexpr Long kMemorySize{19};
    static constexpr Long kDiskBlockSize{23};
    // Block size times block count can exceed 32 bits: 512 * 8,388,608 is already 2^32, so
    // multiply in 64 bits.
    static constexpr Long kDiskBlockCount{27};
    static constexpr Byte kSerialBufferSize{31, 2};
    static constexpr Word kRunningFPGAVersion{33, 3};

    CModePageDeviceID() : CBackPage(0x20, 39) {}
};

// The first 8 bytes of the status page, enough for polling the state. The full status derives from
// it and uses the same page code, so the length alone tells the two requests apart.
class CModePageShortStatus : public CBackPage {
public:
    static constexpr std::uint8_t kCode = 0x21;
    // The rest of the status counts only in this bank state.
    static constexpr std::uint8_t kBankReady = 1;
    // The value 4 has no name here, so code that switches over the state needs a default.
    enum BackState : std::uint8_t {
        kOff = 0,
        kStarting = 1,
        kStandBy = 2,
        kReady = 3,
        kStoring = 5,
        kWorking = 6
    };
    // These are masks for the status word and can occur together: 0x101 means rebooted and busy.
    enum StatusBit : std::uint16_t {
        kRebooted = 0x001,
        kRemoteExposure = 0x002,
        kPreviewReady = 0x004,
        kButtonWasDown = 0x008,
        kRemoteSetupChanged = 0x010,
        kLiveVideoReady = 0x020,
        kBusy = 0x100,
    };

    static constexpr Byte kBankState{4};
    static constexpr Byte kBackState{5};
    static constexpr Word kStatusBits{6};

    explicit CModePageShortStatus(std::uint16_t length = 8) : CBackPage(kCode, length) {}
};

// Adds the date, position and sensor readings to the short status. The base fields keep their
// offsets, so code written for the short page also works on this one.
class CModePageStatus : public CModePageShortStatus {
public:
    static constexpr std::uint8_t kDefaultAdapter = 4;

    // Takes bytes 8 to 14, directly before the orientation.
    static constexpr Date kDate{8};
    // Signed, in 1/64 degree.
    static constexpr Word kOrientation{15};
    static constexpr Byte kBatteryStatus{17};
    // In 1/256 degree.
    static constexpr Word kTemperature{19, 2};
    static constexpr Byte kAdapter{23};
    // This word and the voltage lie beyond the default length of 24 and read 0 unless the page was
    // made with voltage.
    static constexpr Word kThirdTemperature{24};
    // In millivolts.
    static constexpr Word kADCVoltage{26};

    explicit CModePageStatus(bool withVoltage = false) : CModePageShortStatus(withVoltage ? 28 : 24) {}

    // In degrees.
    double GetOrientation() const;
    // On version 0 the adapter byte is ignored, whatever it holds, and the default stands in for
    // it.
    std::uint8_t GetAdapter() const { return Get(kVersion) == 0 ? kDefaultAdapter : Get(kAdapter); }
};

// A fixed part of 17 bytes, followed by one 9-byte record for each slot: a state byte, then two
// 32-bit numbers for the image id.
class CModePageMemory : public CBackPage {
public:
    // The values are the raw state bytes, so their order must not change. Free has to be 0,
    // because bytes beyond the page read 0.
    enum class SlotState : std::uint8_t { kFree, kFilling, kHolding, kInUse, kReading, kWriting };
    struct Slot {
        SlotState state;
        StoredImageId id;
        // An image counts from the moment its slot is being filled. Slots in use, reading or
        // writing do not count.
        bool HasImage() const { return state == SlotState::kFilling || state == SlotState::kHolding; }
    };

    static constexpr Long kHeaderBlockSize{4};
    static constexpr Long kPreviewSize{8};
    static constexpr Long kPictureSize{12};
    static constexpr Byte kSlotCount{16};

    // Without slots the page learns its length from the back.
    explicit CModePageMemory(std::uint8_t slotCount = 0);

    // A slot beyond the page is free.
    Slot GetSlot(std::size_t index) const;
    // Returns as many slots as the count byte says. Records missing from a shorter page appear as
    // free slots.
    std::vector<Slot> GetSlots() const;
    // Leaves the slot count alone, so GetSlots shows the slot only if the count already covers the
    // index.
    void SetSlot(std::size_t index, const Slot& slot);
};

// Holds the settings of a shot, and the result of the last one in its final four bytes.
class CModePageCapture : public CBackPage {
public:
    // The numbers follow from the order, so a new sequence belongs at the end.
    enum Sequence : std::uint8_t { kIdle, kSingleShot, kBlackShot, kFourShot, kSixteenShot, kLiveVideo };

    static constexpr Long kExposureTime{4};
    static constexpr Byte kSequenceType{8};
    static constexpr Byte kShotIndex{9};
    static constexpr Word kPreDelay{10};
    static constexpr Word kPostDelay{12};
    static constexpr Word kFlashRechargeTime{14};
    static constexpr Word kPiezoDelay{16};
    // First column, first line, end column, end line.
    static constexpr Word kCrop{18, 4};
    static constexpr Word kAdcOffset{26};
    static constexpr Word kAdcGain{28};
    static constexpr Byte kPreviewScale{30};
    static constexpr Byte kPiezoCtrl{31};
    static constexpr Word kHPiezo{32};
    static constexpr Word kVPiezo{34};
    static constexpr Word kFanCtrl{36};
    // Bits 0 to 3 report a failed shot.
    static constexpr Long kStatusLastTakePicture{38};

    CModePageCapture() : CBackPage(0x23, 42) {}
};

// Holds the permanent data of a back: the piezo table, its identity, the sensor data and the
// statistics. Offsets of the piezo table and the statistics are kept in the source file, reached
// through the methods below, so check there before giving a free-looking range to a new field.
class CModePageBackEEPROM : public CBackPage {
public:
    static constexpr Long kSerialNumber{88};
    static constexpr Word kModelFlags{92};
    static constexpr Byte kCCDOrientation{94};
    static constexpr Text kProductionSignature{95, 4};
    // Shares its first four bytes with the production signature, so writing one changes the other.
    static constexpr Long kProduction{95, 2};
    static constexpr Byte kHWType{103};
    static constexpr Long kCCDSerialNumber{104};
    static constexpr Byte kCCDType{108};
    static constexpr Word kCCDWidth{109};
    static constexpr Word kCCDHeight{111};
    static constexpr Word kADCOffset{113};
    static constexpr Word kADCGain{115};
    static constexpr Byte kVendor{117};
    static constexpr Byte kIRFilter{118};
    static constexpr Word kReferenceGray{119, 3};
    // The back keeps it up to date.
    static constexpr Word kCheckSum{140};
    static constexpr Long kImageID{162};

    CModePageBackEEPROM() : CBackPage(0x24, 166) {}

    // False means that bytes 8 to 102 are still erased, so the serial number, model flags and
    // sensor orientation read from them mean nothing.
    bool IsProgrammed() const;
    PiezoTable GetPiezoTable() const;
    // Values are rounded and limited to what the page can hold, so reading them back may differ:
    // 0.3 as the first coefficient comes back as 0.25.
    void SetPiezoTable(const PiezoTable& table);
    // The first is the operating time in seconds; setting it to 0 is a reset.
    BackStatistics GetStatistics() const;
    void SetStatistics(const BackStatistics& statistics);
};

// Exchanges aperture, shutter and body type with the camera body. Two layouts share this class,
// told apart by the version byte, which therefore has to be in the page before a version 2 field
// is used.
class CModePageCameraBody : public CBackPage {
public:
    // The low three bits ask for changes, the higher ones for readings. The two read masks cover
    // several bits, so test them with a full comparison: 0x78 contains 0x38.
    enum ActionBit : std::uint16_t {
        kSetBody = 0x01,
        kSetAperture = 0x02,
        kSetShutter = 0x04,
        kReadLimits = 0x38,
        kReadAll = 0x78,
    };
    // Fields from layout version 2 on. On an older page they read 0 and are not written.
    template <class Value>
    struct Version2 {
        // The wrapper is a type of its own, which makes the compiler choose the overloads that
        // check the version. Unwrapping the field by hand would skip that check.
        Field<Value> field;
    };

    static constexpr Version2<std::uint16_t> kAction{4};
    // A plain field, so unlike the action word it is also written on an older page.
    static constexpr Byte kCameraBody{6};
    // Apertures are f-numbers times 10.
    static constexpr Version2<std::uint16_t> kAperture{7};
    static constexpr Version2<std::uint32_t> kShutterMicroSecs{9};
    static constexpr Version2<std::uint16_t> kCurrentAperture{13};
    static constexpr Version2<std::uint16_t> kMinAperture{15};
    static constexpr Version2<std::uint16_t> kMaxAperture{17};
    // Both types: 0 cannot be set, 2 half stops, 3 to 7 third stops, else whole stops.
    static constexpr Byte kApertureType{19};
    static constexpr Version2<std::uint32_t> kCurrentShutterMicroSecs{20};
    static constexpr Version2<std::uint32_t> kMinShutterMicroSecs{24};
    static constexpr Version2<std::uint32_t> kMaxShutterMicroSecs{28};
    static constexpr Byte kShutterType{32};
    static constexpr Byte kBatteryStatus{33};

    CModePageCameraBody() : CBackPage(0x25, 34) {}

    using CBackPage::Get;
    using CBackPage::Set;
    // The using declarations above keep the inherited overloads visible. Without them these two
    // would hide the plain Get and Set that they call themselves.
    template <class Value>
    Value Get(Version2<Value> newer) const {
        return Get(kVersion) >= 2 ? Get(newer.field) : 0;
    }
    template <class Value>
    void Set(Version2<Value> newer, std::uint32_t value) {
        // Below version 2 the value is dropped without notice. Callers that must know have to look
        // at the version.
        if (Get(kVersion) >= 2) Set(newer.field, value);
    }

    // These three also note in the action word what was changed.
    void SetCameraBody(std::uint8_t body);
    // Expects the f-number times 10, 56 for f/5.6. The aperture type must have been read first,
    // since type 0 makes the call do nothing.
    void SetAperture(std::uint16_t fNumber10);
    // Works like SetAperture, with the shutter type deciding.
    void SetShutterMicroSecs(std::uint32_t time);

    // The indices count tenths of a stop, from f/1 and from 1/8000 s.
    static std::uint16_t FNumberToIndex(std::uint16_t fNumber10);
    // Uses the aperture type in the page. With whole stops the last digit is ignored, so 65 gives
    // 80, the same as 60.
    std::uint16_t IndexToFNumber(std::uint16_t index) const;
    // Uses the shutter type in the page. Times up to 125 give 0, and those from 30 seconds on give
    // 180.
    std::uint16_t MicroSecsToIndex(std::uint32_t time) const;
};

// Sets up the live picture. Its crop names lines before columns, the reverse of the capture page,
// so the four words cannot be copied across in order.
class CModePageLiveVideo : public CBackPage {
public:
    // The raw values have gaps, so do not count through them.
    enum ImageType : std::uint8_t { kFullResolution = 1, kSubsampled = 3, kSubsampledCells = 7 };

    static constexpr Byte kImageType{4};
    // First line, last line, first column, last column.
    static constexpr Word kCrop{5, 4};
    static constexpr Byte kSubsamplingCount{13};
    static constexpr Long kExposureTime{14};
    // The back fills in the rest.
    static constexpr Long kPictuteByteSize{18};
    static constexpr Word kPixelsPerLine{22};
    static constexpr Word kImageLines{24};
    static constexpr Word kDarkLines{26};

    CModePageLiveVideo() : CBackPage(0x26, 28) {}
};

// Describes the built-in disk. The two texts have fixed sizes and fill bytes 7 to 66 without a
// gap, so resizing one would shift what follows.
class CModePageDisk : public CBackPage {
public:
    static constexpr Flag kInUse{4};
    static constexpr Word kDriveClassification{5};
    static constexpr Text kSerialNumber{7, 20};
    static constexpr Text kModelNumber{27, 40};
    static constexpr Word kNoOfCylinders{67};
    static constexpr Word kNoOfHeads{69};
    static constexpr Word kNoOfSectorsPerTrack{71};
    static constexpr Long kNoOfSectors{73};
    static constexpr Word kHWResetResults{77};
    static constexpr Byte kTemperature{79};

    CModePageDisk() : CBackPage(0x27, 80) {}
};

// Describes the display of the back. Width and height are single bytes and end at 255.
class CModePageLCD : public CBackPage {
public:
    static constexpr Byte kSamplesPerPixel{4};
    static constexpr Byte kBitsPerPixel{5};
    static constexpr Byte kWidth{6};
    static constexpr Byte kHeight{7};

    CModePageLCD() : CBackPage(0x28, 8) {}
};

// Describes the file table on the disk. Prefer GetSummary to the single fields, as it checks the
// entry count and version before handing out numbers.
class CModePageFAT : public CBackPage {
public:
    static constexpr Text kIdentification{4, 64};
    static constexpr Long kMaximumFileCount{68};
    static constexpr Long kFileCount{72};
    static constexpr Long kSmallSize{76};
    static constexpr Long kLargeSize{80};
    static constexpr Long kFirstBlock{84};
    static constexpr Long kLastBlock{88};
    static constexpr Long kFATVersion{92};

    CModePageFAT() : CBackPage(0x2A, 96) {}

    // All 0 for a table that cannot be used.
    FatSummary GetSummary() const;
};

// Chooses the image that the next memory read delivers.
class CModePageDataSelection : public CBackPage {
public:
    // Together with the file ID this names the image, so set both before sending the page.
    static constexpr Long kBackID{4};
    static constexpr Long kFileID{8};

    CModePageDataSelection() : CBackPage(0x2B, 12) {}
};

// Holds the settings of the back's own display and menus, from the exposure shown to the camera
// options.
class CModePageDisplaySetup : public CBackPage {
public:
    static constexpr Byte kCameraBody{4};
    // A byte is enough for the indices of the camera body page, which end at 130 for apertures and
    // 180 for shutter times.
    static constexpr Byte kApertureIndex{5};
    static constexpr Byte kShutterIndex{6};
    static constexpr Word kWhiteBalance{7};
    static constexpr Word kISO{9};
    static constexpr Text kName{11, 20};
    static constexpr Word kCameraDelay{31};
    // A flag takes one byte. It is written as 0 or 1, and any other value than 0 reads as true.
    static constexpr Flag kInvert{33};
    static constexpr Byte kOrientation{34};
    static constexpr Flag kSound{35};
    static constexpr Flag kExposeFromBack{36};
    static constexpr Byte kAdapter{37};
    static constexpr Word kLightOffDelay{38};
    static constexpr Flag kSplash{40};
    static constexpr Word kPostDelay{41};
    static constexpr Flag kFastCameraExpose{43};
    static constexpr Flag kReadFromCamera{44};
    static constexpr Flag kFlashSync{45};
    static constexpr Word kContinuousFlushTimeout{46};
    static constexpr Flag kWriteToCamera{48};

    CModePageDisplaySetup() : CBackPage(0x2C, 49) {}
};

// Carries messages to and from the controller of the camera body.
class CModePageI2Crelay : public CBackPage {
public:
    static constexpr std::uint8_t kCode = 0x2D;

    static constexpr Flag kRelayEnable{4};
    static constexpr Flag kRelayStart{5};
    static constexpr Flag kRelayReady{6};
    // 1 wakes the body up, 2 lets it sleep.
    static constexpr Byte kRelayMode{7};
    static constexpr Byte kRelayStatus{8, 2};
    // SetMessage sets this along with the data and the length. The relay flags at 4 to 7 are left
    // to the caller.
    static constexpr Flag kTransmitRequest{10};
    static constexpr Byte kTransmitLength{11};
    static constexpr Flag kTransmitFlag{12};
    static constexpr Flag kReceiveReady{13};
    static constexpr Byte kReceiveLength{14};
    static constexpr Byte kReceiveStatus{15};
    // One buffer serves both directions, so SetMessage overwrites a received message. Fetch that
    // with GetReceivedMessage first.
    static constexpr Byte kRelayData{16, 32};

    CModePageI2Crelay() : CBackPage(kCode, 48) {}

    // Both take at most 32 bytes.
    std::vector<std::uint8_t> GetReceivedMessage() const;
    void SetMessage(std::span<const std::uint8_t> message);
};
