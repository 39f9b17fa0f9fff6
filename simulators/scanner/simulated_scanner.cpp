/*
 * Routes each command of the simulated scanner to its handler and keeps the state that the
 * handlers share. Answer takes the opcodes that both protocols have and passes the others on by
 * profile; an opcode without a case there ends in Refuse. The constructor calibrates and then
 * powers up, and each later power-up puts the mechanics, the window and the working pages back to
 * their starting values. The methods for tests hold the lock while they read or change this state.
 */
#include "simulators/scanner/simulated_scanner.h"

#include "simulators/scanner/scanner_facts.h"

namespace {

enum Opcode : std::uint8_t {
    kTestUnitReady = 0x00,
    kScan = 0x1B,
    kSelfTest = 0x1D,
    kSetWindow = 0x24,
    kRead = 0x28,
    kWrite = 0x2A,
    kWriteBuffer = 0x3B,
    kReadBuffer = 0x3C,
    kLogSense = 0x4D,
    kModeSelect = 0x55,
    kModeSense = 0x5A,
    kFeederCommand = 0xCF,
    kRestart = 0xD0,
    kSwitchLight = 0xD4,
    kDownload = 0xD8,
    kStop = 0xDB,
    kStatusWord = 0xDF,
    kMoveMotor = 0xE0,
    kGetMotor = 0xE1,
    kWriteRegisters = 0xE4,
    kResetLog = 0xEE,
    kDebugValues = 0xEF,
    kSetMode = 0xF0,
};

constexpr std::uint8_t kScannerDeviceType = 6;
constexpr std::uint8_t kFirstWhiteTable = 0x81;

constexpr Lens GetLens(ScannerProfile profile) {
    return profile == ScannerProfile::T50 ? Lens{1135500, 1092000} : Lens{1153000, 1100000};
}

const char* GetRevision(ScannerProfile profile) {
    return profile == ScannerProfile::T50 ? "R162" : "83.4";
}

}  // namespace

CSimulatedScanner::CSimulatedScanner(const ScannerSetup& setup)
    : m_setup(setup), m_lens(GetLens(setup.profile)), m_holder(setup.holder, setup.film, setup.scenes) {
    if (m_setup.serial.empty()) m_setup.serial = IsClass2() ? "RT50001234" : "RB30005678";
    if (m_setup.revision.empty()) m_setup.revision = GetRevision(setup.profile);
    // Must come before OnPowerUp, which copies the stored pages over the working ones: at this
    // point nothing has been stored yet.
    CalibrateAtFactory();
    OnPowerUp();
}

void CSimulatedScanner::OnPowerUp() {
    // Changes to working pages that were never stored are lost here.
    m_pages[0] = m_pages[1];
    m_window = {};
    m_position = kHomePosition;
    m_zoom = m_lens.GetZoom(3200);
    m_focus = m_lens.GetFocus(3200);
    m_exposure = kFilmExposure;
    m_lampOn = true;
    m_offsetsAdjusted = m_gainsAdjusted = false;
    m_movingUntil = 0;
    m_upload.reset();
    // Blocks of a transfer that was still under way are dropped; m_uploads keeps the complete
    // ones.
    m_firmwareBlocks.clear();
    ++m_powerUps;
    Show(View::Dark);
}

std::array<std::uint8_t, 96> CSimulatedScanner::GetInquiry() const {
    auto inquiry = MakeInquiry(kScannerDeviceType, "Tavrin", IsClass2() ? "Rolvenfax T50" : "RolvenFax III",
                               m_setup.revision);
    // The sensor with 9 µm pixels.
    inquiry[48] = 1;
    // These fields follow m_nextLine, so the inquiry has to be built anew for each call and can't
    // be cached.
    if (!IsClass2()) {
        // Lines scanned and lines fetched: this scanner never runs ahead.
        PutLittleEndian(inquiry, 37, 3, m_nextLine);
        PutLittleEndian(inquiry, 41, 3, m_nextLine);
    }
    return inquiry;
}

void CSimulatedScanner::Answer(Exchange& exchange) {
    switch (exchange.GetOpcode()) {
        case kTestUnitReady:
        case kDebugValues:
            return exchange.ExpectNoData();
        case kStatusWord:
            return ReportStatusWord(exchange);
        case kSetWindow:
            return SetWindow(exchange);
        case kWriteBuffer:
            return WriteBuffer(exchange);
        default:
            // The class is looked up for each command, because BecomeAnother can change the
            // profile.
            return IsClass2() ? AnswerClass2(exchange) : AnswerClass1(exchange);
    }
}

void CSimulatedScanner::AnswerClass1(Exchange& exchange) {
    constexpr std::uint8_t kLittleEndianLines = 40, kBigEndianLines = 81;
    switch (exchange.GetOpcode()) {
        case kRead:
            Require(exchange.GetField(2, 2) == 0 &&
                    (exchange[4] == kLittleEndianLines || exchange[4] == kBigEndianLines));
            // Set before ReadLines and again by each READ, so one window can be read in either
            // byte order.
            m_window.bigEndian = exchange[4] == kBigEndianLines;
            return ReadLines(exchange);
        case kReadBuffer:
            return ReadBuffer(exchange);
        default:
            Refuse(kSenseInvalidOpcode);
    }
}

void CSimulatedScanner::AnswerClass2(Exchange& exchange) {
    switch (exchange.GetOpcode()) {
        case kRead:
            // Tested first, since the check below accepts no type but 1 and would turn white
            // tables away.
            if (exchange[2] >= kFirstWhiteTable) return ReadWhiteTable(exchange);
            Require(exchange[2] == 1 && exchange[3] == 0 && exchange[5] <= 1);
            return ReadLines(exchange);
        case kScan:
            return StartScan(exchange);
        case kStop:
            exchange.ExpectNoData();
            return Show(View::Still);
        case kSetMode:
            return SetMode(exchange);
        case kMoveMotor:
            return MoveMotor(exchange);
        case kGetMotor:
            return ReportMotor(exchange);
        case kModeSense:
            return SenseMode(exchange);
        case kModeSelect:
            return SelectMode(exchange);
        case kLogSense:
            return SenseLog(exchange);
        case kWrite:
            return WriteTypedData(exchange);
        case kDownload:
            return DownloadArea(exchange);
        case kRestart:
            exchange.ExpectNoData();
            Require(exchange[3] == 6);
            return Restart();
        case kSwitchLight:
            exchange.ExpectNoData();
            // Zero switches the lamp on, and any other value switches it off.
            m_lampOn = exchange[3] == 0;
            return;
        case kWriteRegisters:
            // The registers are received and dropped; what counts is that their length is a
            // multiple of 4, so 8 bytes pass and 10 don't.
            Require(exchange.Receive(exchange.GetField(6, 3)).size() % 4 == 0);
            return;
        case kResetLog:
            exchange.ExpectNoData();
            m_scanCounts[0] = m_scanCounts[1] = m_powerUps = 0;
            return;
        // Accepted without any effect on the scanner's state.
        case kSelfTest:
        case kFeederCommand:
            return exchange.ExpectNoData();
        default:
            Refuse(kSenseInvalidOpcode);
    }
}

void CSimulatedScanner::BecomeAnother(const std::string& serial, std::optional<ScannerProfile> profile) {
    const auto lock = Lock();
    // The identity and memory change between Unplug and Plug, so the host doesn't see one device
    // turn into another while connected.
    Unplug();
    m_setup.serial = serial;
    if (profile) {
        m_setup.profile = *profile;
        // The revision and lens follow from the profile and must change with it, before the
        // calibration below. A revision given in the setup is replaced too; without a new profile
        // it stays.
        m_setup.revision = GetRevision(*profile);
        m_lens = GetLens(*profile);
    }
    m_uploads.clear();
    CalibrateAtFactory();
    Plug();
}

void CSimulatedScanner::Load(Holder holder, Film film) {
    const auto lock = Lock();
    m_holder = CFilmHolder(holder, film, m_setup.scenes);
    // A new holder starts at its first place, and Show then runs again for the current view with
    // the new film.
    m_place = 0;
    Show(m_view);
}

void CSimulatedScanner::SetScenes(const CFilmHolder::Scenes& scenes) {
    // Takes effect when Load builds the next holder from m_setup; m_holder isn't touched.
    const auto lock = Lock();
    m_setup.scenes = scenes;
}

CFilmHolder CSimulatedScanner::GetHolder() const {
    const auto lock = Lock();
    return m_holder;
}

bool CSimulatedScanner::IsScanning() const {
    const auto lock = Lock();
    return m_view == View::Picture || m_view == View::FocusSweep || m_view == View::AutofocusSweep;
}

double CSimulatedScanner::GetFocusError() const {
    const auto lock = Lock();
    return m_focusError;
}

Bytes CSimulatedScanner::GetPage(std::uint8_t code, bool stored) const {
    const auto lock = Lock();
    // The flag is the index: false gives the working pages, true the stored ones. A code that has
    // no page throws std::out_of_range.
    return m_pages[stored].at(code);
}

void CSimulatedScanner::SetPage(bool stored, const Bytes& page) {
    const auto lock = Lock();
    // The first byte of a page is its code and so its key. A page set as working lasts until the
    // next power-up.
    m_pages[stored][page.at(0)] = page;
}

Bytes CSimulatedScanner::GetBuffer(std::uint8_t id) const {
    const auto lock = Lock();
    return m_buffers.at(id);
}

Bytes CSimulatedScanner::GetUpload(std::uint8_t type) const {
    const auto lock = Lock();
    return m_uploads.contains(type) ? m_uploads.at(type) : Bytes();
}

int CSimulatedScanner::GetRestartCount() const {
    const auto lock = Lock();
    return m_restarts;
}

bool CSimulatedScanner::IsBricked() const {
    const auto lock = Lock();
    return m_bricked;
}
