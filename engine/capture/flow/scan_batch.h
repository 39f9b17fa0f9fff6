#pragma once

// A run over the positions of a feeder and the frames of a holder, each frame into a raw capture file. It
// lives as long as CCaptureFlow::ScanToRawFiles runs.

#include <optional>
#include <string>

#include "engine/capture/flow/capture_flow.h"
#include "engine/devices/scanner/scanner_types.h"
#include "engine/imagemodel/preferences/preferences.h"

class CImageDescription;
class CScannerSCSI;

class CCaptureFlow::ScanBatch {
public:
    ScanBatch(CCaptureFlow& flow, const ScanEventSink& onEvent);
    ~ScanBatch();

    ScanStatus Run(std::string& errors);

private:
    struct Positions {
        std::int32_t first = 0;
        std::int32_t last = 0;
    };

    InsertedHolder FindFeeder() const;
    // Another one on its cable has other slides.
    bool HasScannerChanged();
    Positions ChoosePositions();
    void ShowFeederRun() const;
    // By the user, since the run began.
    bool IsStopped();
    // False when the scanner has told what was wrong, or the user has stopped it.
    bool FetchSlide(std::int32_t position);
    void Report(ScanStatus status, std::int32_t position);
    // What is left out because of a failure.
    void ListFrom(std::int32_t position);
    // One fault of the scanner shall not cost the rest of the magazine. False when the run ends.
    bool PassesOver(std::int32_t position);
    ScanStatus ScanPosition();
    ScanStatus ScanHolder();
    ScanStatus ScanStrip();
    FrameSearch MakeSearch() const;
    ScanStatus ScanFoundFrame(const FoundFrame& frame);
    ScanStatus ScanCrop();
    // A scanner without film delivers white pictures.
    bool IsFilmGone();
    void ApplySetup(const FoundFrame& frame);
    void Notify(ScanEvent event) const;

    CCaptureFlow& m_flow;
    const ScanEventSink& m_onEvent;
    CImageData& m_imageData;
    CImageDescription& m_description;
    CPreferences& m_preferences;
    // Null for a source that has no holders.
    CScannerSCSI* const m_scanner;
    // Of the first slide's.
    std::optional<std::string> m_serial;
    const InsertedHolder m_feeder;
    // As CCaptureFlow::ReadHolder tells it; 0 when that isn't known.
    std::int32_t m_holder = 0;
    // What the user had set when the batch began.
    const std::unique_ptr<CImageSetting> m_setting;
    const CPreferences::Loan m_loan{m_preferences};
    // Marked when it was no longer the setup's. Nobody changes a setup that the batch chooses.
    const std::string m_nameOfSetting;
    std::string m_nameInFile;
    FrameLimits m_limits;
    Positions m_positions;
    // Of a magazine. A single slide's are told at once.
    bool m_listsErrors = false;
    std::string m_errors;
    std::int32_t m_failuresInARow = 0;
    bool m_isStopped = false;
};
