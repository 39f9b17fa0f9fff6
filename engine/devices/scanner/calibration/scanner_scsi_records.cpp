// When the stored calibration and the white tables are loaded and stored.

#include <algorithm>
#include <utility>

#include "engine/devices/scanner/calibration/faulty_pixels.h"
#include "engine/devices/scanner/scanner_codes.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/debug_values.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/texts/catalogue.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/imagemodel/image_description.h"

// --- Optics, identity and faulty pixels ---

void CScannerSCSI::LoadCalibration() {
    if (!IsReady(CalibrationAccess::kLoad)) return;
    using enum CStoredCalibration::LoadResult;
    const CStoredCalibration::LoadResult result = m_calibration.LoadCalibration();
    // If the stored calibration turns out to be another scanner's, the white tables in memory lose
    // their loaded mark, so LoadWhiteTables gets past its early return and fetches them anew.
    if (m_calibration.IsOtherScanner()) m_whiteTables.SetLoaded(std::nullopt);
    // The model's defaults would make a blurred picture.
    if (result == kUnreadable) m_link.Abort();
    // StoreCalibration makes this permanent only in service mode. Otherwise the parts are passed
    // on with isPermanent false.
    if (result == kMissing) StoreCalibration({.identification = true, .tables = true});
    // The exchange runs only for an implausible result and sets the flag, so later implausible
    // loads stay silent while it is set.
    if (result == kImplausible && !std::exchange(m_replacementReported, true)) {
        ShowCatalogueText(kMessScannerErrors, static_cast<std::int32_t>(ScanStatus::kCalibrationReplaced));
    }
}

// True does not prove that something was stored: a scanner without the extended window has nothing
// to store, and its callers go on as after a success.
bool CScannerSCSI::StoreCalibration(CalibrationParts permanent) {
    const Operation operation(m_link);
    if (!UsesExtendedWindow()) return true;
    // IsReady comes last, so the scanner's readiness for storing is asked for only in service mode
    // and with at least one part chosen.
    const bool isPermanent = GetDebugValue(DebugValue::kServiceMode) == 1 &&
                             (permanent.identification || permanent.tables || permanent.ccd) &&
                             IsReady(CalibrationAccess::kStore);
    return m_calibration.StoreCalibration(permanent, isPermanent);
}

const FaultyPixelTable* CScannerSCSI::ReadFaultyPixelTable(bool stored) {
    const Operation operation(m_link);
    return m_calibration.ReadFaultyPixelTable(stored);
}

// No value means that the question could not be answered, which differs from kNone, the answer
// that there is no list.
std::optional<FaultyPixelOrigin> CScannerSCSI::CheckFaultyPixelTable() {
    const Operation operation(m_link);
    const FaultyPixelTable* const table = ReadFaultyPixelTable(false);
    if (!table) return std::nullopt;
    // CalibrateCCD sets this flag to 1 in service mode, so a table found there counts as the
    // service's without asking for the factory's.
    if (table->flag != 0) return FaultyPixelOrigin::kService;
    const std::optional<bool> hasFactorys = m_calibration.HasFactoryFaultyPixels();
    if (!hasFactorys) return std::nullopt;
    return *hasFactorys ? FaultyPixelOrigin::kFactory : FaultyPixelOrigin::kNone;
}

bool CScannerSCSI::ImportFaultyPixelLog(const CFileSpec& file) {
    const std::optional<std::string> log = ReadScannerFile(file);
    if (!log) return false;
    FaultyPixelTable table = ParseFaultyPixelLog(*log);
    // Any other file would wipe the scanner's list. A flawless sensor's log still has its limits.
    const auto isEmpty = [](const FaultyPixelList& list) { return list.pixels.empty(); };
    // One pixel in one colour is enough to accept the log. With no pixels at all, the text
    // "limit:" must occur in it.
    if (std::ranges::all_of(table.colours, isEmpty) && log->find("limit:") == std::string::npos) return false;
    m_calibration.SetFaultyPixels(std::move(table));
    return StoreCalibration({.ccd = true});
}

// --- White tables ---

CFileSpec CScannerSCSI::GetWhiteCalibrationPath(WhiteSet set) const {
    return GetFileInFolder(m_folder, CWhiteTables::GetFileName(set));
}

// Gives the file the type codes of settings, where the file system keeps such.
void CScannerSCSI::OpenWhiteCalibrationFile(WhiteSet set) {
    constexpr std::uint32_t settingsType = 0x76507265;     // 'vPre'
    constexpr std::uint32_t settingsCreator = 0x634C4D56;  // 'cLMV'
    CFileSpec file = GetWhiteCalibrationPath(set);
    file.SetType(settingsType);
    file.SetCreator(settingsCreator);
    if (gStreamFactory) gStreamFactory->OpenFileStream(file);
}

bool CScannerSCSI::IsGlassWhiteInUse() {
    if (m_kind != ScannerKind::kFlatbed) return false;
    // Without mode pages the inquiry data has to answer. Otherwise the status page is read again
    // first, because the copy in memory may be older than the scanner's present state.
    if (!HasModePages()) return m_inquiry.IsGlassWhiteInUse();
    m_link.RefreshPage(m_pageStatus);
    return m_pageStatus.UsesOtherWhiteTables();
}

WhiteSet CScannerSCSI::ChooseWhiteSet(FrameId frameId) {
    // The glass set needs all three: a flatbed, a scanner that does not already use its glass
    // white, and a reflective frame. The order keeps film scanners from being asked.
    const bool isBehindGlass =
        m_kind == ScannerKind::kFlatbed && !IsGlassWhiteInUse() && GetFrameManager().IsReflective(frameId);
    return isBehindGlass ? WhiteSet::kGlass : WhiteSet::kNormal;
}

// Success can leave the other set loaded, when only that one's file could be read. Callers that
// save afterwards must therefore ask GetLoadedSet, as CalibrateWhiteOneFormat does.
bool CScannerSCSI::LoadWhiteTables(WhiteSet set) {
    if (m_whiteTables.GetLoadedSet() == set) return true;
    // Reading overwrites the tables piece by piece, so the mark goes first: a failure halfway must
    // not leave a mixture that counts as loaded.
    m_whiteTables.SetLoaded(std::nullopt);
    if (HasModePages() && ReadWhiteTableFromScanner(set, 0) && ReadWhiteTableFromScanner(set, 1)) {
        // The third table exists for flatbeds only, and the set counts as loaded without it unless
        // the link was aborted.
        if (m_kind == ScannerKind::kFlatbed) ReadWhiteTableFromScanner(set, 2);
        if (!m_link.IsAborted()) m_whiteTables.SetLoaded(set);
        return !m_link.IsAborted();
    }
    if (m_link.IsAborted()) return false;
    return LoadWhiteTableFile(set) ||
           LoadWhiteTableFile(set == WhiteSet::kGlass ? WhiteSet::kNormal : WhiteSet::kGlass);
}

bool CScannerSCSI::LoadWhiteTableFile(WhiteSet set) {
    const std::optional<std::string> text = ReadScannerFile(GetWhiteCalibrationPath(set));
    if (!text || !m_whiteTables.FromText(*text)) return false;
    m_whiteTables.SetLoaded(set);
    return true;
}

// A table is longer than one transfer, so its second half has a data type of its own.
bool CScannerSCSI::ReadWhiteTableFromScanner(WhiteSet set, std::size_t table) {
    constexpr std::uint8_t secondHalf = 16;
    constexpr std::uint8_t firstStoredVersion = 3;
    const std::uint8_t type = m_whiteTables.GetDataType(set, table);
    const std::size_t size = m_whiteTables.WhiteTableByteSize(set);
    std::vector<std::uint8_t> buffer(CWhiteTables::kDeviceHeaderSize + size);
    const std::span<std::uint8_t> bytes = buffer;
    // Two bytes are read first, just to see the version in byte 0. Below 3, the scanner holds no
    // table that can be used, and LoadWhiteTables turns to the file.
    if (!m_link.ReadData(GetReadAddress(type, 1), bytes.first(2)) || bytes[0] < firstStoredVersion)
        return false;

    // Dividing before multiplying keeps the first transfer even: a size of 48000 gives 48006 / 4 =
    // 12001, so 24002 bytes. The second transfer fills the rest of the same buffer, so Unpack sees
    // one continuous table.
    const std::size_t half = (size + 6) / 4 * 2;
    if (!m_link.ReadData(GetReadAddress(type, 1), bytes.first(half)) ||
        !m_link.ReadData(GetReadAddress(type + secondHalf, 1), bytes.subspan(half))) {
        return false;
    }
    // In version 3 this model puts only the version byte before the samples. Skipping the full
    // header would shift its whole table.
    const bool hasShortHeader = bytes[0] == firstStoredVersion && m_model == kScannerT50;
    m_whiteTables.SetVersion(bytes[0]);
    m_whiteTables.Unpack(set, table, bytes.subspan(hasShortHeader ? 1 : CWhiteTables::kDeviceHeaderSize));
    return true;
}

// The file is written whatever became of the transfers, but its failure counts only for scanners
// without mode pages. A failed transfer makes the result false in either case.
bool CScannerSCSI::SaveWhiteTables(WhiteSet set) {
    m_whiteTables.SetLoaded(set);
    m_whiteTables.SetVersion(HasOption(ScannerOption::kWhiteOnFly) ? CWhiteTables::kVersionOnTheFly
                                                                   : CWhiteTables::kVersionPlain);
    bool isSaved = true;
    const std::size_t tablesInDevice = !HasModePages() ? 0 : m_kind == ScannerKind::kFlatbed ? 3 : 2;
    for (std::size_t table = 0; table < tablesInDevice; ++table) {
        // The scanner takes one byte more than a table has; the two that are cut off belong to no pixel.
        std::vector<std::uint8_t> bytes = m_whiteTables.Pack(set, table);
        bytes.resize(m_whiteTables.WhiteTableByteSize(set) + 1);
        // A failure is remembered but does not end the loop, so the remaining tables are still
        // sent.
        isSaved &= m_link.WriteTypedData(bytes, m_whiteTables.GetDataType(set, table));
        m_link.WaitUntilReady();
    }
    isSaved &= !m_link.ReportTransportErrors();
    // The older scanners have only the file.
    return (WriteWhiteTableFile(set) || HasModePages()) && isSaved;
}

bool CScannerSCSI::WriteWhiteTableFile(WhiteSet set) {
    return WriteScannerFile(GetWhiteCalibrationPath(set), m_whiteTables.ToText());
}

// The section is chosen by the description's present frame and the window's take, so both must be
// set first. MeasureWhiteSheet writes its result through it into the tables.
CScannerSCSI::Samples CScannerSCSI::GetWhiteTableSection() {
    const FrameId holder = GetFrameManager().GetHolderType(Describe().GetFrame());
    return m_whiteTables.GetSection(CWhiteTables::GetTableOfHolder(holder), m_window.GetTake());
}

// Only the flatbed's prints have a lamp value.
std::optional<std::size_t> CScannerSCSI::FindLampTable(FrameId frameId) const {
    // The comparison relies on the flatbed print frames standing next to each other in the
    // enumeration, from 4x6 to A3.
    const FrameId holder = GetFrameManager().GetHolderType(frameId);
    const bool hasLamp = holder >= kFrameFlatbed4x6Print && holder <= kFrameFlatbedA3Print;
    return hasLamp ? std::optional(CWhiteTables::GetTableOfHolder(holder)) : std::nullopt;
}

// A print is scanned with the exposure that its white table was measured with.
std::int32_t CScannerSCSI::GetWhiteWindowIntegration(FrameId frameId) const {
    // Here the exposure is the lamp value that MeasureReflectiveLamp stored, or 0 for a frame
    // without one.
    if (!HasModePages()) {
        const std::optional<std::size_t> table = FindLampTable(frameId);
        return table ? m_whiteTables.GetLamp(*table) : 0;
    }
    // The fixed times shrink with the take: an A4 print gets 39000 at take 1 and 19500 at take 2.
    // Frames that are no prints get 0.
    switch (GetFrameManager().GetHolderType(frameId)) {
        case kFrameA4Print:
        case kFrameFlatbedA4Print:
            return 39000 / m_window.GetTake();
        case kFrame4x6Print:
        case kFrameFlatbed4x6Print:
            return 55000 / m_window.GetTake();
        case kFrameFlatbedA3Print:
            return 36000 / m_window.GetTake();
        default:
            return 0;
    }
}
