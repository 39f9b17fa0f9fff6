// The mode pages of a bank back.
#include "simulators/back/bank_back.h"

namespace {

// Sets up the mode pages, brings their changing parts up to date, and acts on what the host has
// written to them. AddPages comes first, because the other methods fetch pages that must exist.
// RefreshPage and OnPageWritten choose a handler by page code, with a Refresh and Take pair for
// the memory and the body. The slots and the body settings live outside the pages, which are
// filled from them, while the ADC codes in use are kept in the capture page itself.
constexpr std::uint8_t kReadyState = 3;
constexpr std::uint8_t kAdapter = 4;
constexpr std::uint8_t kThirdStops = 3;
constexpr std::size_t kFirstSlotOffset = 17;
// One byte of state, then four of the serial and four of the image's id.
constexpr std::size_t kSlotRecordSize = 9;
enum SlotState : std::uint8_t { kFree = 0, kFilling = 1, kHolding = 2 };
// These are bits of one byte, so a single page can set several things: 6 sets the aperture and the
// shutter.
enum BodyAction : std::uint8_t { kSetBody = 1, kSetAperture = 2, kSetShutter = 4 };

constexpr std::uint32_t kWidestAperture = 28;
constexpr std::uint32_t kNarrowestAperture = 320;
constexpr std::uint32_t kFastestShutter = 1000;
constexpr std::uint32_t kSlowestShutter = 30'000'000;

}  // namespace

void CSimulatedBankBack::AddPages() {
    const SensorModel& model = GetSensorModel();
    // Two bytes a sample, rounded up to whole blocks: 10000 bytes would become 10240.
    const std::size_t pictureSize = RoundUp(std::size_t{2} * model.width * model.height, kBlockSize);
    Bytes& identity = AddIdentityPage(39, 2);
    // The FPGA versions: those saved, and those running.
    for (const std::size_t offset : {13, 33}) {
        for (std::size_t i = 0; i < 3; ++i)
            PutLittleEndian(identity, offset + 2 * i, 2, 30 + i);
    }
    PutLittleEndian(identity, 19, 4, 256 << 20);
    PutLittleEndian(identity, 23, 4, 512);
    PutLittleEndian(identity, 27, 4, kDiskSectors);

    // With four slots this is 17 + 4 * 9 = 53 bytes.
    Bytes& memory = AddPage(kMemoryPage, kFirstSlotOffset + kSlotRecordSize * m_slots.size(), 1);
    PutLittleEndian(memory, 4, 4, kBlockSize);
    PutLittleEndian(memory, 12, 4, pictureSize);
    memory[16] = static_cast<std::uint8_t>(m_slots.size());

    Bytes& disk = AddPage(kDiskPage, 80, 1);
    disk[4] = 1;
    PutText(disk, 7, "SIM0001");
    PutText(disk, 27, "Simulated disk");
    PutLittleEndian(disk, 73, 4, kDiskSectors);

    Bytes& display = AddPage(kDisplayPage, 49, 1);
    PutLittleEndian(display, 9, 2, 50);
    PutLittleEndian(display, 31, 2, 80);
    display[37] = kAdapter;

    std::ranges::copy(Bytes{3, 24, 160, 120}, AddPage(kScreenPage, 8, 1).begin() + 4);
    PutLittleEndian(AddPage(kCapturePage, 42, 1), 4, 4, kShortestIntegration);
    AddPage(kStatusPage, 28, 1);
    AddPage(kBodyPage, 34, 2);
    AddPage(kLiveVideoPage, 28, 1);
    AddPage(kFatPage, 96, 1);
    AddPage(kSelectionPage, 12, 1);
    AddPage(kRelayPage, 48, 1);
    AddEepromPage();
    // Needs both the EEPROM page and the capture page, so it comes after they are added. The next
    // call needs the display page in the same way.
    UseStoredAdcCodes();
    ShowBodyOnDisplay();
}

void CSimulatedBankBack::AddEepromPage() {
    const bool isLarge = GetSensorModel().optics.height > GetSensorModel().optics.width;
    Bytes& page = AddPage(kEepromPage, 166, 1);
    // The voltages of the piezo stage; a back without one has zeros here.
    for (int i = 0; i < 16; ++i) {
        // The x values take bytes 4 to 35 and the y values bytes 36 to 67. A shift of 1 in x gives
        // 1400, no shift gives 1000.
        const SensorShift shift = GetShift(16, i);
        PutLittleEndian(page, 4 + 2 * i, 2, 1000 + 400 * shift.x);
        PutLittleEndian(page, 36 + 2 * i, 2, 2000 + 400 * shift.y);
    }
    PutLittleEndian(page, 88, 4, GetSerial());
    page[94] = isLarge ? 3 : 2;
    PutText(page, 95, "SIMU");
    std::ranges::copy(Bytes{2005 & 0xFF, 2005 >> 8, 3, 14, 2}, page.begin() + 99);
    PutLittleEndian(page, 104, 4, 77123);
    PutLittleEndian(page, 108, 1, GetSensorModel().variant);
    PutLittleEndian(page, 109, 2, GetSensorModel().width);
    PutLittleEndian(page, 111, 2, GetSensorModel().height);
    PutLittleEndian(page, 113, 2, 17);
    PutLittleEndian(page, 115, 2, 27);
    for (const std::size_t grey : {119, 121, 123})
        PutLittleEndian(page, grey, 2, 10000);
}

void CSimulatedBankBack::UseStoredAdcCodes() {
    // Bytes 113 to 116 of the EEPROM page hold the two codes, 17 and 27 at first. They land in
    // bytes 26 to 29 of the capture page, where GetAdcCodes reads them.
    std::copy_n(&GetPage(kEepromPage)[113], 4, &GetPage(kCapturePage)[26]);
}

AdcCodes CSimulatedBankBack::GetAdcCodes() {
    // Read from the capture page each time, so a change to its bytes 26 to 29 takes effect without
    // touching the stored codes.
    const Bytes& page = GetPage(kCapturePage);
    return {GetLittleEndian(page, 26, 2), GetLittleEndian(page, 28, 2)};
}

void CSimulatedBankBack::RefreshPage(std::uint8_t code, Bytes& page) {
    switch (code) {
        case kStatusPage:
            // No timer announces the live frame: it happens at the first refresh of the status
            // page at or after its time. The reset keeps it from being announced twice.
            if (m_liveFrameAt && GetNow() >= *m_liveFrameAt) {
                Announce(kLiveFrameReady);
                m_liveFrameAt.reset();
            }
            RefreshStatus(page);
            // Set after RefreshStatus, so these values stand whatever it puts in the same bytes.
            page[5] = kReadyState;
            // Each step of rotation counts 64, so a rotation of 2 is reported as 128.
            PutLittleEndian(page, 15, 2, 64 * GetRotation());
            page[23] = kAdapter;
            return PutLittleEndian(page, 26, 2, 5000);
        case kMemoryPage:
            return RefreshMemoryPage(page);
        case kEepromPage:
            // Computed at each refresh, so the sum follows the page's present contents.
            return PutByteSum(page, 3, 140);
        case kBodyPage:
            return RefreshBodyPage(page);
        case kFatPage:
            return RefreshFatPage(page);
    }
}

void CSimulatedBankBack::OnPageWritten(std::uint8_t code, Bytes& page) {
    switch (code) {
        case kStatusPage:
            return SetClock(page);
        case kMemoryPage:
            return TakeMemoryPage(page);
        case kCapturePage:
            m_shotIndex = page[9];
            // Of a failed shot only the header was of any use.
            for (std::optional<HeldImage>& slot : m_slots) {
                // Images without error bits stay, so earlier good shots can still be read after
                // the capture page is written.
                if (slot && slot->facts.errorBits) slot.reset();
            }
            return;
        case kBodyPage:
            return TakeBodyPage(page);
        case kLiveVideoPage:
            return TakeLiveVideoPage(page);
    }
}

void CSimulatedBankBack::RefreshMemoryPage(Bytes& page) const {
    for (std::size_t i = 0; i < m_slots.size(); ++i) {
        const std::optional<HeldImage>& slot = m_slots[i];
        const std::size_t offset = kFirstSlotOffset + kSlotRecordSize * i;
        // Only the newest image can be filling. With m_lastId at 101 and the back busy, the slot
        // of 101 reports 1 and that of 100 reports 2; once the back is idle both report 2.
        page[offset] = !slot ? kFree : IsBusy() && slot->facts.id == m_lastId ? kFilling : kHolding;
        PutLittleEndian(page, offset + 1, 4, slot ? GetSerial() : 0);
        PutLittleEndian(page, offset + 5, 4, slot ? slot->facts.id : 0);
    }
}

void CSimulatedBankBack::TakeMemoryPage(const Bytes& page) {
    for (std::size_t i = 0; i < m_slots.size(); ++i) {
        // The host frees a slot by writing state 0 into its record. Other states, the serial and
        // the id are ignored, so a held image stays if its record comes back as it was read.
        if (page[kFirstSlotOffset + kSlotRecordSize * i] == kFree) m_slots[i].reset();
    }
}

void CSimulatedBankBack::RefreshBodyPage(Bytes& page) {
    constexpr std::uint8_t batteryFull = 100;
    // Clears the action bits, so a page that is read and written back unchanged asks for nothing.
    PutLittleEndian(page, 4, 2, 0);
    page[6] = Body().code;
    // The present values are in bytes 13 and 20, apart from the wishes that TakeBodyPage reads at
    // 7 and 9.
    PutLittleEndian(page, 13, 2, Body().aperture);
    PutLittleEndian(page, 15, 2, kWidestAperture);
    PutLittleEndian(page, 17, 2, kNarrowestAperture);
    page[19] = page[32] = kThirdStops;
    PutLittleEndian(page, 20, 4, Body().shutterMicroseconds);
    PutLittleEndian(page, 24, 4, kFastestShutter);
    PutLittleEndian(page, 28, 4, kSlowestShutter);
    page[33] = batteryFull;
}

// An aperture or a time of 0 leaves it to the body's own dial.
void CSimulatedBankBack::TakeBodyPage(Bytes& page) {
    const std::uint32_t aperture = GetLittleEndian(page, 7, 2);
    const std::uint32_t shutter = GetLittleEndian(page, 9, 4);
    if (page[4] & kSetBody) Body().code = page[6];
    // A value counts only if its bit is set, and is brought into the range the page reports: 400
    // becomes 320, and 10 becomes 28.
    if (page[4] & kSetAperture && aperture)
        Body().aperture = std::clamp(aperture, kWidestAperture, kNarrowestAperture);
    // Limited in the same way: 500 microseconds become 1000.
    if (page[4] & kSetShutter && shutter)
        Body().shutterMicroseconds = std::clamp(shutter, kFastestShutter, kSlowestShutter);
    // The display page has its own copy of the settings, so it is filled again after each change.
    ShowBodyOnDisplay();
}

void CSimulatedBankBack::ShowBodyOnDisplay() {
    // Not part of RefreshPage, so code that changes the body has to call this to keep the display
    // page in step.
    Bytes& display = GetPage(kDisplayPage);
    display[4] = Body().code;
    display[5] = static_cast<std::uint8_t>(ToApertureValue(Body().aperture));
    display[6] = static_cast<std::uint8_t>(ToShutterValue(Body().shutterMicroseconds));
}
