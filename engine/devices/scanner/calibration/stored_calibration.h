// The calibration that a film scanner keeps for itself: its optics, its faulty pixels, and who it is and what
// it can. The newer scanners have mode pages for it, the older ones a record in a vendor buffer. The scanner
// owns the one object, and changes the optics and the faulty pixels when it calibrates.
#pragma once

#include <optional>
#include <span>
#include <utility>

#include "engine/devices/pages/scanner_pages.h"
#include "engine/devices/scanner/calibration/calibration_record.h"
#include "engine/devices/scanner/optics/optics_table.h"
#include "engine/devices/scanner/scanner_codes.h"
#include "engine/devices/scanner/scanner_types.h"

class CScannerLink;

class CStoredCalibration {
public:
    CStoredCalibration(CScannerLink& link, std::int32_t model, std::int32_t sensorKind);
    // Gives the optics the model's defaults.
    void SetModel(std::int32_t model, std::int32_t sensorKind);

    // --- In the scanner ---

    enum class LoadResult {
        kLoaded,
        // Nothing changes then, and nothing may be stored.
        kUnreadable,
        // The defaults took its place. A missing one is to be stored, an implausible one stays in the
        // scanner.
        kMissing,
        kImplausible,
    };
    LoadResult LoadCalibration();
    // Into the working memory, and those parts into the permanent one too. False when it did not arrive, and
    // when anything of it could not be read before: the scanner then keeps what it has.
    bool StoreCalibration(CalibrationParts parts, bool permanently);
    // Read once. A table that service staff made stays, even when the factory's is asked for. Null when the
    // scanner doesn't give it.
    [[nodiscard]] const FaultyPixelTable* ReadFaultyPixelTable(bool stored);
    // Null when the scanner doesn't say.
    std::optional<bool> HasFactoryFaultyPixels();

    // --- What it says ---

    const COpticsTable& GetOptics() const { return m_optics; }
    COpticsTable& GetOptics() { return m_optics; }
    void FillDefaultTables(FrameCategory category) { m_scanOptionB |= m_optics.FillDefaultTables(category); }
    // Null before they were read.
    const FaultyPixelTable* GetFaultyPixels() const { return m_faultyPixels ? &*m_faultyPixels : nullptr; }
    void SetFaultyPixels(FaultyPixelTable table) { m_faultyPixels = std::move(table); }

    const CScannerIdentity& GetIdentity() const { return m_identity; }
    // Whether the last loading found another serial number than the one before.
    bool IsOtherScanner() const { return m_isOtherScanner; }
    // Prints can be scanned: there are white tables.
    bool HasPrintOption() const { return m_hasPrintOption; }
    bool HasAltProfileFamily() const { return m_hasAltProfileFamily; }
    bool HasWhiteOnFly() const;

private:
    enum class [[nodiscard]] RecordState{kValid, kInvalid, kUnreadable};

    bool HasModePages() const { return ::HasModePages(m_model); }
    ScannerKind GetScannerKind() const { return GetScannerModel(m_model).kind; }
    void ApplyFormatDefaults(bool reset);
    RecordState ReadCalibrationHeader(bool stored, OpticsRows& rows);
    RecordState ReadCalibrationPages(PageSet set, OpticsRows& rows);
    // Leaves the table as it is unless the state is kValid.
    RecordState ReadFaultyPixelBlock(std::uint8_t bufferId, std::optional<FaultyPixelTable>& table);
    RecordState ReadFaultyPixelBlocks(bool stored);
    bool CompletePages(CalibrationParts parts);
    bool StoreCalibrationPages(CalibrationParts parts, bool permanently);
    bool StoreCcdPagePermanently(bool faultyPixels);
    bool StoreCalibrationRecords(CalibrationParts parts, bool permanently);
    bool WriteVerified(std::uint8_t bufferId, std::span<const std::uint8_t> bytes);

    CScannerLink& m_link;
    std::int32_t m_model;
    std::int32_t m_sensorKind;
    COpticsTable m_optics;
    std::optional<FaultyPixelTable> m_faultyPixels;
    CScannerIdentity m_identity;
    bool m_isOtherScanner = false;
    bool m_scanOptionB = false;
    bool m_hasPrintOption = false;
    bool m_hasAltProfileFamily = false;
    // What is written must have been read. Of the older scanners, the whole record.
    bool m_hasRecord = false;
    std::optional<CModePageCCD> m_pageCCD;
    std::optional<CModePageConf> m_pageConf;
    std::optional<CModePageRegistry> m_pageRegistry;
    std::optional<CModePageMotorTable> m_pageMotorTable;
};
