// Loading and storing the calibration that the scanner keeps: optics, identity, faulty pixels and white
// tables.

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <utility>

#include "engine/devices/scanner/calibration/faulty_pixels.h"
#include "engine/devices/scanner/scanner_codes.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/catalogue.h"
#include "engine/foundation/debug_values.h"
#include "engine/foundation/stream_factory.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/imagemodel/image_description.h"

namespace {

// Which identification text each field of the configuration page holds.
constexpr std::pair<std::size_t, std::size_t> kConfFields[] = {
    {kConfSerialField, CScannerIdentity::kSerialText}, {2, 0}, {3, 1}};

// The keys of the focus page's records, in their order.
std::vector<std::int32_t> GetFocusPageKeys(ScannerKind kind) {
    if (kind == ScannerKind::kFixedResolution) return {};
    std::vector<std::int32_t> keys(GetStandardKeys(0).begin(), GetStandardKeys(0).end());
    if (kind == ScannerKind::kFlatbed)
        std::ranges::copy(GetStandardKeys(kHolderKindFlatbed), std::back_inserter(keys));
    return keys;
}

bool MayStorePermanently(CalibrationParts parts) {
    return GetDebugValue(DebugValue::kServiceMode) == 1 &&
           (parts.identification || parts.tables || parts.ccd);
}

}  // namespace

// --- Loading ---

void CScannerSCSI::LoadCalibration() {
    if (!IsReady(CalibrationAccess::kLoad)) return;
    m_faultyPixels.reset();
    ReadFaultyPixelTable(false);
    if (HasModePages()) m_link.ReadPage(m_pageRegistry);
    if (m_model == kScannerT55) m_link.ReadPage(m_pageMotorTable);

    // A record that could not be read is not a missing one, and must not be overwritten.
    OpticsRows rows;
    RecordState state = ReadCalibrationHeader(false, rows);
    if (state == RecordState::kInvalid) state = ReadCalibrationHeader(true, rows);
    if (state == RecordState::kUnreadable) return;
    if (state == RecordState::kInvalid) {
        ApplyFormatDefaults(true);
        StoreCalibration({.identification = true, .tables = true});
        return;
    }
    m_optics.CopyMotorPositions(rows);
    if (m_optics.CheckOpticsPlausible()) return;
    ApplyFormatDefaults(false);
    if (!std::exchange(m_replacementReported, true)) {
        ShowCatalogueText(kMessScannerErrors, static_cast<std::int32_t>(ScanStatus::kCalibrationReplaced));
    }
}

void CScannerSCSI::ApplyFormatDefaults(bool reset) {
    m_scanOptionB |= m_optics.ApplyFormatDefaults(reset);
    m_identity.SetPrintOption();
}

CScannerSCSI::RecordState CScannerSCSI::ReadCalibrationHeader(bool stored, OpticsRows& rows) {
    if (HasModePages()) return ReadCalibrationPages(stored ? PageSet::Stored : PageSet::Working, rows);
    CCalibrationRecord record;
    if (!m_link.ReadBufferBytes(stored ? kStoredCalibrationBuffer : kWorkingCalibrationBuffer, 0,
                                record.GetBytes().first(CCalibrationRecord::kHeaderSize))) {
        return RecordState::kUnreadable;
    }
    m_identity = record.GetIdentity();
    if (record.IsSigned()) m_optionMissing = !m_identity.HasPrintOption();
    if (m_scanMode != ScannerKind::kDrum) m_optionMissing = false;
    if (!record.IsSigned()) return RecordState::kInvalid;
    if (!stored) {
        m_scanOptionB = m_identity.HasOptionB();
        m_altProfileFamily = m_identity.HasAltProfileFamily();
    }
    rows = record.GetOpticsRows();
    return RecordState::kValid;
}

CScannerSCSI::RecordState CScannerSCSI::ReadCalibrationPages(PageSet set, OpticsRows& rows) {
    CModePageFocus focus;
    if (!m_link.ReadPage(m_pageCCD, set) || !m_link.ReadPage(focus, set) ||
        !m_link.ReadPage(m_pageConf, set)) {
        return RecordState::kUnreadable;
    }
    if (m_pageConf.GetField(kConfSerialField) != m_identity.GetText(CScannerIdentity::kSerialText)) {
        m_whiteTables.SetLoaded(std::nullopt);
        m_identity.ClearTexts();
    }
    for (const auto& [field, text] : kConfFields) {
        m_identity.SetText(text, m_pageConf.GetField(field));
    }
    m_optionMissing = m_altProfileFamily = false;

    // These scanners keep no start positions, so the model's own count.
    rows = COpticsTable(m_model, GetSensor().kind).GetRows();
    rows[kSensorCentreKey].value = m_pageCCD.GetCentre();
    const std::vector<std::int32_t> keys = GetFocusPageKeys(m_scanMode);
    for (std::size_t i = 0; i < keys.size(); ++i) {
        const auto [focusPosition, zoom, value] = focus.GetRecord(i);
        rows[keys[i]] = {focusPosition, zoom, value};
    }
    const bool isValid = keys.empty()
                             ? std::abs(m_optics.GetSensorCentreDefault() - m_pageCCD.GetCentre()) < 100
                             : focus.GetCount() == keys.size();
    return isValid ? RecordState::kValid : RecordState::kInvalid;
}

// --- Faulty pixels ---

std::optional<FaultyPixelTable> CScannerSCSI::ReadFaultyPixelBlock(std::uint8_t bufferId) {
    CCalibrationRecord record;
    const auto read = [&](std::size_t size) {
        constexpr std::uint32_t offset = CCalibrationRecord::kHeaderSize;
        return m_link.ReadBufferBytes(bufferId, offset, record.GetBytes().subspan(offset, size));
    };
    if (!read(CCalibrationRecord::kFaultyPixelHeadSize)) return std::nullopt;
    const std::optional<std::size_t> size = record.GetFaultyPixelBlockSize();
    return size && read(*size) ? record.GetFaultyPixels() : std::nullopt;
}

// A table that service staff made stays, even when the factory's is asked for.
const FaultyPixelTable& CScannerSCSI::ReadFaultyPixelTable(bool stored) {
    const Operation operation(m_link);
    if (HasModePages()) {
        if (!m_faultyPixels && m_link.ReadPage(m_pageCCD, stored ? PageSet::Stored : PageSet::Working)) {
            m_faultyPixels = m_pageCCD.GetTable();
        }
    } else if (!m_faultyPixels || (stored && m_faultyPixels->flag == 0)) {
        std::optional<FaultyPixelTable> table =
            stored ? std::nullopt : ReadFaultyPixelBlock(kWorkingCalibrationBuffer);
        if (!table) table = ReadFaultyPixelBlock(kStoredCalibrationBuffer);
        if (table) m_faultyPixels = std::move(table);
    }
    if (!m_faultyPixels) m_faultyPixels.emplace();
    return *m_faultyPixels;
}

FaultyPixelOrigin CScannerSCSI::CheckFaultyPixelTable() {
    const Operation operation(m_link);
    if (ReadFaultyPixelTable(false).flag != 0) return FaultyPixelOrigin::kService;
    const bool hasFactoryTable = !HasModePages() && ReadFaultyPixelBlock(kStoredCalibrationBuffer);
    return hasFactoryTable ? FaultyPixelOrigin::kFactory : FaultyPixelOrigin::kNone;
}

bool CScannerSCSI::ImportFaultyPixelLog(const CFileSpec& file) {
    const std::optional<std::string> log = ReadScannerFile(file);
    if (!log) return false;
    FaultyPixelTable table = ParseFaultyPixelLog(*log);
    // Any other file would wipe the scanner's list. A flawless sensor's log still has its limits.
    const auto isEmpty = [](const FaultyPixelList& list) { return list.pixels.empty(); };
    if (std::ranges::all_of(table.colours, isEmpty) && log->find("limit:") == std::string::npos) return false;
    m_faultyPixels = std::move(table);
    return StoreCalibration({.ccd = true});
}

// --- Storing ---

bool CScannerSCSI::StoreCalibration(CalibrationParts permanent) {
    const Operation operation(m_link);
    ReadFaultyPixelTable(false);
    if (HasModePages()) return StoreCalibrationPages(permanent);
    return !UsesExtendedWindow() || StoreCalibrationRecords(permanent);
}

bool CScannerSCSI::StoreCalibrationPages(CalibrationParts permanent) {
    const std::vector<std::int32_t> keys = GetFocusPageKeys(m_scanMode);
    CModePageFocus focus;
    focus.SetCount(keys.size());
    for (std::size_t i = 0; i < keys.size(); ++i) {
        const OpticsRow& row = m_optics.GetRow(keys[i]);
        focus.SetRecord(i, {row.focus, row.zoom, row.value});
    }
    const auto writeTables = [&](PageSet set) {
        return m_link.WriteModePage(focus, set) &&
               (m_scanMode != ScannerKind::kFlatbed || m_link.WriteModePage(m_pageMotorTable, set));
    };
    const auto writeIdentity = [&](PageSet set) {
        return !permanent.identification || m_link.WriteModePage(m_pageConf, set);
    };
    for (const auto& [field, text] : kConfFields) {
        m_pageConf.SetField(field, m_identity.GetText(text));
    }
    m_pageCCD.SetTable(*m_faultyPixels);
    m_pageCCD.SetCentre(static_cast<std::uint16_t>(m_optics.GetSensorCentre()));

    if (!writeTables(PageSet::Working) || !writeIdentity(PageSet::Working) ||
        !m_link.WriteModePage(m_pageCCD))
        return false;
    if (!MayStorePermanently(permanent) || !IsReady(CalibrationAccess::kStore)) return true;
    if (permanent.tables && !writeTables(PageSet::Stored)) return false;
    if ((permanent.tables || permanent.ccd) && !StoreCcdPagePermanently(permanent.ccd)) return false;
    return writeIdentity(PageSet::Stored);
}

// The page holds the results of two calibrations: either the faulty pixels or the sensor's centre is
// replaced.
bool CScannerSCSI::StoreCcdPagePermanently(bool faultyPixels) {
    CModePageCCD stored;
    if (!m_link.ReadPage(stored, PageSet::Stored)) return false;
    CModePageCCD page = faultyPixels ? m_pageCCD : stored;
    page.SetCentre((faultyPixels ? stored : m_pageCCD).GetCentre());
    return m_link.WriteModePage(page, PageSet::Stored);
}

bool CScannerSCSI::StoreCalibrationRecords(CalibrationParts permanent) {
    const std::uint16_t choice = GetDebugValue(DebugValue::kScanOptionB);
    const bool optionB = (m_scanOptionB || choice == 3) && choice != 2;

    CCalibrationRecord working;
    working.BuildCalibrationHeader(m_identity, optionB);
    working.BuildOpticsRows(m_optics.GetRows(), optionB);
    const std::size_t length = working.BuildFaultyPixelBlock(*m_faultyPixels);
    if (!WriteVerified(kWorkingCalibrationBuffer, working.GetBytes().first(length))) return false;
    if (!MayStorePermanently(permanent) || !IsReady(CalibrationAccess::kStore)) return true;

    CCalibrationRecord stored;
    if (!m_link.ReadBufferBytes(kStoredCalibrationBuffer, 0, stored.GetBytes())) return false;
    stored.Sign();
    if (permanent.identification) stored.BuildCalibrationHeader(m_identity, optionB);
    if (permanent.tables) stored.BuildOpticsRows(m_optics.GetRows(), optionB);
    if (permanent.ccd) stored.BuildFaultyPixelBlock(*m_faultyPixels);
    return WriteVerified(kStoredCalibrationBuffer, stored.GetBytes());
}

bool CScannerSCSI::WriteVerified(std::uint8_t bufferId, std::span<const std::uint8_t> bytes) {
    const auto pause = [this](bool useTestUnitReady) {
        m_link.Delay(30, true);
        m_link.WaitUntilReady(useTestUnitReady);
        m_link.Delay(30, true);
    };
    const CScannerLink::BufferBlock block{
        .code = 0x30,
        .address = static_cast<std::uint16_t>(bufferId << 8),
        .kind = static_cast<std::uint8_t>(bufferId == kStoredCalibrationBuffer ? 4 : 5)};
    std::vector<std::uint8_t> readBack(bytes.size());
    for (std::int32_t attempt = 0; attempt < 6 && !m_link.IsAborted(); ++attempt) {
        pause(false);
        m_link.WriteBufferBlock(block, bytes);
        pause(true);
        if (m_link.ReadBufferBytes(bufferId, 0, readBack) && std::ranges::equal(readBack, bytes)) return true;
    }
    return false;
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
    if (m_scanMode != ScannerKind::kFlatbed) return false;
    if (!HasModePages()) return m_inquiry.IsGlassWhiteInUse();
    m_link.ReadPage(m_pageStatus);
    return m_pageStatus.UsesOtherWhiteTables();
}

WhiteSet CScannerSCSI::ChooseWhiteSet(std::int32_t frameId) {
    const bool isBehindGlass = m_scanMode == ScannerKind::kFlatbed && !IsGlassWhiteInUse() &&
                               GetFrameManager().IsReflective(frameId);
    return isBehindGlass ? WhiteSet::kGlass : WhiteSet::kNormal;
}

bool CScannerSCSI::LoadWhiteTables(WhiteSet set) {
    if (m_whiteTables.GetLoadedSet() == set) return true;
    m_whiteTables.SetLoaded(std::nullopt);
    if (HasModePages() && ReadWhiteTableFromScanner(set, 0) && ReadWhiteTableFromScanner(set, 1)) {
        if (m_scanMode == ScannerKind::kFlatbed) ReadWhiteTableFromScanner(set, 2);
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
    if (!m_link.ReadData(GetReadAddress(type, 1), bytes.first(2)) || bytes[0] < firstStoredVersion)
        return false;

    const std::size_t half = (size + 6) / 4 * 2;
    if (!m_link.ReadData(GetReadAddress(type, 1), bytes.first(half)) ||
        !m_link.ReadData(GetReadAddress(type + secondHalf, 1), bytes.subspan(half))) {
        return false;
    }
    const bool hasShortHeader = bytes[0] == firstStoredVersion && m_model == kScannerT50;
    m_whiteTables.SetVersion(bytes[0]);
    m_whiteTables.Unpack(set, table, bytes.subspan(hasShortHeader ? 1 : CWhiteTables::kDeviceHeaderSize));
    return true;
}

bool CScannerSCSI::SaveWhiteTables(WhiteSet set) {
    m_whiteTables.SetLoaded(set);
    m_whiteTables.SetVersion(HasOption(ScannerOption::kWhiteOnFly) ? CWhiteTables::kVersionOnTheFly
                                                                   : CWhiteTables::kVersionPlain);
    bool isSaved = true;
    const std::size_t tablesInDevice = !HasModePages() ? 0 : m_scanMode == ScannerKind::kFlatbed ? 3 : 2;
    for (std::size_t table = 0; table < tablesInDevice; ++table) {
        // The scanner takes one byte more than a table has; the two that are cut off belong to no pixel.
        std::vector<std::uint8_t> bytes = m_whiteTables.Pack(set, table);
        bytes.resize(m_whiteTables.WhiteTableByteSize(set) + 1);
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

CScannerSCSI::Samples CScannerSCSI::GetWhiteTableSection() {
    const std::int32_t holder = GetFrameManager().GetHolderType(Describe().GetFrame());
    return m_whiteTables.GetSection(CWhiteTables::GetTableOfHolder(holder), m_window.GetTake());
}

// Only the flatbed's prints have a lamp value.
std::optional<std::size_t> CScannerSCSI::FindLampTable(std::int32_t frameId) const {
    const std::int32_t holder = GetFrameManager().GetHolderType(frameId);
    const bool hasLamp = holder >= kFrameFlatbed4x6Print && holder <= kFrameFlatbedA3Print;
    return hasLamp ? std::optional(CWhiteTables::GetTableOfHolder(holder)) : std::nullopt;
}

// A print is scanned with the exposure that its white table was measured with.
std::int32_t CScannerSCSI::GetWhiteWindowIntegration(std::int32_t frameId) const {
    if (!HasModePages()) {
        const std::optional<std::size_t> table = FindLampTable(frameId);
        return table ? m_whiteTables.GetLamp(*table) : 0;
    }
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
