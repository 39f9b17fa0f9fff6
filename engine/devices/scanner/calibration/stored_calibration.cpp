/*
 * Moves a scanner's optics, faulty pixels and identity between the device and memory. Models with
 * mode pages go through one set of helpers, the others through a signed record in a buffer, and
 * both forms exist as a working and a stored copy. Loading tries the working copy and turns to the
 * stored one when the first is readable but invalid. StoreCalibration works only after
 * LoadCalibration has read a header, which m_hasRecord remembers. It writes the working copy first
 * and then, if asked, puts the chosen parts into the stored one.
 */
#include "engine/devices/scanner/calibration/stored_calibration.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <utility>
#include <vector>

#include "engine/devices/scanner/protocol/scanner_link.h"
#include "engine/devices/scanner/scanner_codes.h"
#include "engine/foundation/application/debug_values.h"

namespace {

// Which identification text each field of the configuration page holds.
constexpr std::pair<std::size_t, std::size_t> kConfFields[] = {
    {kConfSerialField, CScannerIdentity::kSerialText}, {2, 0}, {3, 1}};

// The keys of the focus page's records, in their order.
std::vector<std::int32_t> GetFocusPageKeys(ScannerKind kind) {
    // ReadCalibrationPages and StoreCalibrationPages both number the focus records by this list,
    // so its order is the page's layout. An empty list means a page without records.
    if (kind == ScannerKind::kFixedResolution) return {};
    const auto filmKeys = GetStandardKeys(kCategoryFilm);
    std::vector<std::int32_t> keys(filmKeys.begin(), filmKeys.end());
    if (kind == ScannerKind::kFlatbed)
        std::ranges::copy(GetStandardKeys(kCategoryFlatbed), std::back_inserter(keys));
    return keys;
}

}  // namespace

CStoredCalibration::CStoredCalibration(CScannerLink& link, std::int32_t model, std::int32_t sensorKind)
    : m_link(link), m_model(model), m_sensorKind(sensorKind), m_optics(model, sensorKind) {}

// Only the optics are rebuilt. The identity, the pages and m_hasRecord keep what the last loading
// left.
void CStoredCalibration::SetModel(std::int32_t model, std::int32_t sensorKind) {
    m_model = model;
    m_sensorKind = sensorKind;
    m_optics = COpticsTable(model, sensorKind);
}

bool CStoredCalibration::HasWhiteOnFly() const {
    constexpr int whiteOnFlyBit = 2;
    return m_model == kScannerT55 && m_pageRegistry && m_pageRegistry->GetFlag(whiteOnFlyBit);
}

// --- Loading ---

CStoredCalibration::LoadResult CStoredCalibration::LoadCalibration() {
    // Cleared first, so that each early return below leaves StoreCalibration refusing to write.
    m_hasRecord = false;
    m_faultyPixels.reset();
    m_pageCCD.reset();
    m_pageConf.reset();
    if (!ReadFaultyPixelTable(false)) return LoadResult::kUnreadable;
    if (HasModePages()) m_pageRegistry = m_link.ReadPage<CModePageRegistry>();
    if (m_model == kScannerT55) m_pageMotorTable = m_link.ReadPage<CModePageMotorTable>();

    // Cleared once for both reads. The first read that meets a new serial number also puts it into
    // m_identity, so the second may see no difference and must not reset the flag.
    m_isOtherScanner = false;
    OpticsRows rows;
    RecordState state = ReadCalibrationHeader(false, rows);
    // A failed transfer of the working copy ends the loading; it doesn't lead to the stored copy.
    if (state == RecordState::kInvalid) state = ReadCalibrationHeader(true, rows);
    if (state == RecordState::kUnreadable) return LoadResult::kUnreadable;
    // An invalid record counts as read too, so that StoreCalibration may write the defaults in its
    // place.
    m_hasRecord = true;
    if (state == RecordState::kInvalid) {
        ApplyFormatDefaults(true);
        return LoadResult::kMissing;
    }
    // A valid state says only that the signature, the record count or the centre fits. The optics
    // as a whole are checked after the rows were taken over.
    m_optics.CopyMotorPositions(rows);
    if (m_optics.CheckOpticsPlausible()) return LoadResult::kLoaded;
    ApplyFormatDefaults(false);
    return LoadResult::kImplausible;
}

// The option is only added here, not removed: once set, it stays until a signed working record is
// read.
void CStoredCalibration::ApplyFormatDefaults(bool reset) {
    m_scanOptionB |= m_optics.ApplyFormatDefaults(reset);
    m_identity.SetPrintOption();
}

CStoredCalibration::RecordState CStoredCalibration::ReadCalibrationHeader(bool stored, OpticsRows& rows) {
    if (HasModePages()) return ReadCalibrationPages(stored ? PageSet::Stored : PageSet::Working, rows);
    CCalibrationRecord record;
    if (!m_link.ReadBufferBytes(stored ? kStoredCalibrationBuffer : kWorkingCalibrationBuffer, 0,
                                record.GetBytes().first(CCalibrationRecord::kHeaderSize))) {
        return RecordState::kUnreadable;
    }
    // The identity is taken even from an unsigned record, but the options and the rows below need
    // the signature.
    m_identity = record.GetIdentity();
    if (record.IsSigned()) m_hasPrintOption = m_identity.HasPrintOption();
    if (GetScannerKind() != ScannerKind::kDrum) m_hasPrintOption = true;
    if (!record.IsSigned()) return RecordState::kInvalid;
    // The stored copy leaves these two flags as they were.
    if (!stored) {
        m_scanOptionB = m_identity.HasOptionB();
        m_hasAltProfileFamily = m_identity.HasAltProfileFamily();
    }
    rows = record.GetOpticsRows();
    return RecordState::kValid;
}

CStoredCalibration::RecordState CStoredCalibration::ReadCalibrationPages(PageSet set, OpticsRows& rows) {
    // The other two pages stay in members because storing changes and rewrites them. The focus
    // page is built anew then.
    const auto focus = m_link.ReadPage<CModePageFocus>(set);
    m_pageCCD = m_link.ReadPage<CModePageCCD>(set);
    m_pageConf = m_link.ReadPage<CModePageConf>(set);
    if (!focus || !m_pageCCD || !m_pageConf) return RecordState::kUnreadable;
    // This has to come before the loop below, which overwrites the old serial number. Clearing the
    // texts keeps the former scanner's from remaining in fields that the page doesn't fill.
    if (m_pageConf->GetField(kConfSerialField) != m_identity.GetText(CScannerIdentity::kSerialText)) {
        m_isOtherScanner = true;
        m_identity.ClearTexts();
    }
    for (const auto& [field, text] : kConfFields) {
        m_identity.SetText(text, m_pageConf->GetField(field));
    }
    m_hasPrintOption = true;
    m_hasAltProfileFamily = false;

    // These scanners keep no start positions, so the model's own count.
    rows = COpticsTable(m_model, m_sensorKind).GetRows();
    rows[kSensorCentreKey].value = m_pageCCD->GetCentre();
    const std::vector<std::int32_t> keys = GetFocusPageKeys(GetScannerKind());
    // The rows are filled before the count is checked; LoadCalibration uses them only when the
    // state is kValid.
    for (std::size_t i = 0; i < keys.size(); ++i) {
        const auto [focusPosition, zoom, value] = focus->GetRecord(i);
        rows[keys[i]] = {focusPosition, zoom, value};
    }
    // Without focus records the sensor's centre is the check: with a default of 4000, 3901 to 4099
    // pass. Otherwise the page must hold exactly one record for each key.
    const bool isValid = keys.empty()
                             ? std::abs(m_optics.GetSensorCentreDefault() - m_pageCCD->GetCentre()) < 100
                             : focus->GetCount() == keys.size();
    return isValid ? RecordState::kValid : RecordState::kInvalid;
}

// --- Faulty pixels ---

CStoredCalibration::RecordState CStoredCalibration::ReadFaultyPixelBlock(
    std::uint8_t bufferId, std::optional<FaultyPixelTable>& table) {
    CCalibrationRecord record;
    // Both reads start at the same offset: the first fetches the head, which tells the block's
    // size, the second the whole block with its head. The bytes lie in the record where they lie
    // in the device's buffer.
    const auto read = [&](std::size_t size) {
        constexpr std::uint32_t offset = CCalibrationRecord::kHeaderSize;
        return m_link.ReadBufferBytes(bufferId, offset, record.GetBytes().subspan(offset, size));
    };
    if (!read(CCalibrationRecord::kFaultyPixelHeadSize)) return RecordState::kUnreadable;
    const std::optional<std::size_t> size = record.GetFaultyPixelBlockSize();
    if (!size) return RecordState::kInvalid;
    if (!read(*size)) return RecordState::kUnreadable;
    std::optional<FaultyPixelTable> found = record.GetFaultyPixels();
    if (!found) return RecordState::kInvalid;
    table = std::move(found);
    return RecordState::kValid;
}

CStoredCalibration::RecordState CStoredCalibration::ReadFaultyPixelBlocks(bool stored) {
    // Asking for the stored table counts as an invalid working one, which leads straight to the
    // stored buffer.
    const RecordState working =
        stored ? RecordState::kInvalid : ReadFaultyPixelBlock(kWorkingCalibrationBuffer, m_faultyPixels);
    return working == RecordState::kInvalid ? ReadFaultyPixelBlock(kStoredCalibrationBuffer, m_faultyPixels)
                                            : working;
}

const FaultyPixelTable* CStoredCalibration::ReadFaultyPixelTable(bool stored) {
    if (HasModePages()) {
        // With mode pages a table already held is the answer for either copy.
        if (m_faultyPixels) return &*m_faultyPixels;
        m_pageCCD = m_link.ReadPage<CModePageCCD>(stored ? PageSet::Stored : PageSet::Working);
        if (m_pageCCD) m_faultyPixels = m_pageCCD->GetTable();
    } else if (!m_faultyPixels || (stored && m_faultyPixels->flag == 0)) {
        // Also reached with a table in hand, when the stored one is wanted and the held one has
        // flag 0. If no valid block is found, the held table stays.
        if (ReadFaultyPixelBlocks(stored) == RecordState::kUnreadable) return nullptr;
        // An empty table stands for a readable scanner without a valid block, so that null can
        // mean a failed transfer.
        if (!m_faultyPixels) m_faultyPixels.emplace();
    }
    return GetFaultyPixels();
}

std::optional<bool> CStoredCalibration::HasFactoryFaultyPixels() {
    if (HasModePages()) return false;
    // A local table, so that the question doesn't replace the one in use.
    std::optional<FaultyPixelTable> table;
    const RecordState state = ReadFaultyPixelBlock(kStoredCalibrationBuffer, table);
    return state == RecordState::kUnreadable ? std::nullopt : std::optional(state == RecordState::kValid);
}

// --- Storing ---

bool CStoredCalibration::StoreCalibration(CalibrationParts parts, bool permanently) {
    // Once this has passed, m_faultyPixels holds a table, and the store methods below dereference
    // it without asking again.
    if (!m_hasRecord || !ReadFaultyPixelTable(false)) return false;
    return HasModePages() ? CompletePages(parts) && StoreCalibrationPages(parts, permanently)
                          : StoreCalibrationRecords(parts, permanently);
}

// A table that came from elsewhere says nothing of the page's other values.
bool CStoredCalibration::CompletePages(CalibrationParts parts) {
    const auto complete = [this]<class Page>(std::optional<Page>& page) {
        if (!page) page = m_link.ReadPage<Page>();
        return page.has_value();
    };
    return complete(m_pageCCD) && (!parts.identification || complete(m_pageConf)) &&
           (GetScannerKind() != ScannerKind::kFlatbed || complete(m_pageMotorTable));
}

bool CStoredCalibration::StoreCalibrationPages(CalibrationParts parts, bool permanently) {
    const std::vector<std::int32_t> keys = GetFocusPageKeys(GetScannerKind());
    CModePageFocus focus;
    focus.SetCount(keys.size());
    for (std::size_t i = 0; i < keys.size(); ++i) {
        const OpticsRow& row = m_optics.GetRow(keys[i]);
        focus.SetRecord(i, {row.focus, row.zoom, row.value});
    }
    const auto writeTables = [&](PageSet set) {
        return m_link.WriteModePage(focus, set) &&
               (GetScannerKind() != ScannerKind::kFlatbed || m_link.WriteModePage(*m_pageMotorTable, set));
    };
    const auto writeIdentity = [&](PageSet set) {
        return !parts.identification || m_link.WriteModePage(*m_pageConf, set);
    };
    for (const auto& [field, text] : kConfFields) {
        // CompletePages vouches for the configuration page only when the identification is to be
        // stored.
        if (parts.identification) m_pageConf->SetField(field, m_identity.GetText(text));
    }
    m_pageCCD->SetTable(*m_faultyPixels);
    m_pageCCD->SetCentre(static_cast<std::uint16_t>(m_optics.GetSensorCentre()));

    // The working set gets the tables and the CCD page whatever the parts say. A failure returns
    // before the stored set is touched.
    if (!writeTables(PageSet::Working) || !writeIdentity(PageSet::Working) ||
        !m_link.WriteModePage(*m_pageCCD))
        return false;
    if (!permanently) return true;
    if (parts.tables && !writeTables(PageSet::Stored)) return false;
    // The CCD page serves both parts: its centre goes with the tables, its faulty pixels with ccd.
    if ((parts.tables || parts.ccd) && !StoreCcdPagePermanently(parts.ccd)) return false;
    return writeIdentity(PageSet::Stored);
}

// The page holds the results of two calibrations: either the faulty pixels or the sensor's centre is
// replaced.
bool CStoredCalibration::StoreCcdPagePermanently(bool faultyPixels) {
    // Read back first, to keep the half that isn't replaced. For faulty pixels the new page takes
    // over the stored centre; otherwise the stored page gets the new centre.
    const auto stored = m_link.ReadPage<CModePageCCD>(PageSet::Stored);
    if (!stored) return false;
    CModePageCCD page = faultyPixels ? *m_pageCCD : *stored;
    page.SetCentre((faultyPixels ? *stored : *m_pageCCD).GetCentre());
    return m_link.WriteModePage(page, PageSet::Stored);
}

bool CStoredCalibration::StoreCalibrationRecords(CalibrationParts parts, bool permanently) {
    // A debug value of 3 turns the option on and 2 turns it off; with others m_scanOptionB
    // decides.
    const std::uint16_t choice = GetDebugValue(DebugValue::kScanOptionB);
    const bool optionB = (m_scanOptionB || choice == 3) && choice != 2;

    CCalibrationRecord working;
    working.BuildCalibrationHeader(m_identity, optionB);
    working.BuildOpticsRows(m_optics.GetRows(), optionB);
    const std::size_t length = working.BuildFaultyPixelBlock(*m_faultyPixels);
    if (!WriteVerified(kWorkingCalibrationBuffer, working.GetBytes().first(length))) return false;
    if (!permanently) return true;

    CCalibrationRecord stored;
    // The whole record is written back below, so it must be read whole first, or the parts that
    // weren't chosen would be lost.
    if (!m_link.ReadBufferBytes(kStoredCalibrationBuffer, 0, stored.GetBytes())) return false;
    stored.Sign();
    if (parts.identification) stored.BuildCalibrationHeader(m_identity, optionB);
    if (parts.tables) stored.BuildOpticsRows(m_optics.GetRows(), optionB);
    if (parts.ccd) stored.BuildFaultyPixelBlock(*m_faultyPixels);
    return WriteVerified(kStoredCalibrationBuffer, stored.GetBytes());
}

// Success means that the bytes read back equal those sent. It makes up to six attempts, and an
// abort ends it with false before the next one.
bool CStoredCalibration::WriteVerified(std::uint8_t bufferId, std::span<const std::uint8_t> bytes) {
    const auto pause = [this](bool useTestUnitReady) {
        m_link.Delay(30, true);
        m_link.WaitUntilReady(useTestUnitReady);
        m_link.Delay(30, true);
    };
    // The buffer's number goes into the upper byte of the address: 2 becomes 0x0200.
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
