#include "Win/Source/service/calibration/calibration_runs.h"

#include "Win/Cross/Source/devices/device_manager_pc.h"
#include "Win/Cross/Source/imaging/image_data_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/framework/application_state.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/service/calibration/calibration_dialogs.h"
#include "Win/Source/shell/app.h"
#include "common/clock.h"
#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/threads/progress.h"

namespace {

constexpr std::uint32_t kProgressSteps = 1000;

CProgress& GetProgress() {
    return *GetImageData()->GetProgress();
}

// Another scanner may have come while the window was open, and gets the results then.
int Ask(CDialog& dialog) {
    const auto answer = static_cast<int>(DoModalWithAppDisabled(&dialog));
    if (CPreviewWindow* form = GetMainPreviewWindow(); form && !IsAppQuitting())
        form->GetDeviceManager()->RefreshSelectedScanner();
    return answer;
}

bool IsAccepted(CDialog& dialog) {
    return Ask(dialog) == static_cast<int>(IDOK);
}

void ShowResult(const char* text, const char* caption, CWnd* owner, bool succeeded = false) {
    GetProgress().End();
    ShowMessageBoxEx(text, -1, caption, succeeded ? MB_ICONINFORMATION : MB_ICONWARNING, owner);
}

// For the runs that say nothing when they succeed. A failure of the device has been shown already.
void ShowFailure(ScanStatus status, CWnd* owner) {
    if (const std::string text = CScanner::GetScanErrorText(status); !text.empty())
        ShowResult(text.c_str(), nullptr, owner);
}

// Takes some seconds, and handles no messages meanwhile: the window must be drawn before.
bool StoreCalibration(CScannerSCSI& scanner, CalibrationParts permanent = {}) {
    CProgressPC* window = GetApp()->GetProgressWindow();
    GetProgress().Start(kProgressSteps,
                        GetLocalizedString("Updating calibration values. Please wait...", 41651));
    if (window) window->ShowStopButton(false);
    for (int turn = 0; turn < 10; ++turn) {
        GetProgress().CheckCancel();
        Sleep(10);
    }
    const bool isStored = scanner.StoreCalibration(permanent);
    GetProgress().End();
    if (window) window->ShowStopButton(true);
    return isStored;
}

// One run of the focus calibration. Each step returns whether the next may follow.
class CFocusRun {
public:
    CFocusRun(CScannerSCSI& scanner, const FocusChoices& choices)
        : m_scanner(scanner),
          m_choices(choices),
          m_calibrates(!(IsServiceCalibrationMode() && IsAltKeyDown() && IsShiftKeyDown())),
          m_resetsTables(IsServiceCalibrationMode() && choices.evaluates &&
                         scanner.GetProtocolClass() != kModePageProtocol) {}

    bool Run() {
        if (m_choices.drum && !RunUnit(kCategoryFilm, 0)) return false;
        if (m_choices.flatbed && !RunUnit(kCategoryFlatbed, kFocusResultsPerUnit)) return false;
        return !m_calibrates || !IsServiceCalibrationMode() || StoreCalibration(m_scanner, {.tables = true});
    }
    const FocusResults& GetResults() const { return m_results; }

private:
    bool RunUnit(FrameCategory category, std::int32_t firstResult) {
        return (!m_calibrates || Calibrate(category)) &&
               (!m_choices.evaluates || Evaluate(category, firstResult));
    }

    bool Calibrate(FrameCategory category) {
        const COpticsTable former = m_scanner.GetOpticsTable();
        m_scanner.BeginOpticsCalibration();
        bool isDone = std::ranges::all_of(
            GetStandardKeys(category), [&](std::int32_t key) { return RunCalibrationStep(category, key); });
        if (isDone && m_resetsTables) m_scanner.FillDefaultTables(category);
        // Another scanner may have taken the cable while a question was open.
        isDone = isDone && m_scanner.CheckSerialNumber() && StoreCalibration(m_scanner);
        // The lens is fitted to all four rows, so new ones must not stand beside old ones.
        if (!isDone) m_scanner.SetOpticsTable(former);
        m_scanner.StopAndPark();
        return isDone;
    }

    bool RunCalibrationStep(FrameCategory category, std::int32_t key) {
        GetProgress().Start(kProgressSteps, "");
        const ScanStatus status = m_scanner.CalibrateOptics(&GetProgress(), category, key, true);
        GetProgress().End();
        return status == ScanStatus::kOK;
    }

    bool Evaluate(FrameCategory category, std::int32_t firstResult) {
        for (std::int32_t index = 0; index < kFocusResultsPerUnit; ++index) {
            FocusResult& result = m_results[firstResult + index];
            const ScanStatus status = m_scanner.EvaluateFocusAtKey(index, category, result.resolution,
                                                                   result.sharpness, &GetProgress());
            GetProgress().End();
            if (status != ScanStatus::kOK) return false;
        }
        return true;
    }

    CScannerSCSI& m_scanner;
    const FocusChoices m_choices;
    const bool m_calibrates;
    const bool m_resetsTables;
    FocusResults m_results{};
};

bool ConfirmCcdChange(const char* question, std::int32_t stringId, CWnd* owner) {
    return ShowMessageBoxEx(GetLocalizedString(question, stringId), -1, nullptr, MB_OKCANCEL, owner) ==
           static_cast<int>(IDOK);
}

void UseFactoryCcdCalibration(CScannerSCSI& scanner, CWnd* owner) {
    if (!ConfirmCcdChange(
            "Do you want to overwrite the current CCD calibration with the factory calibration?", 41544,
            owner))
        return;
    const CWaitCursor wait;
    if (!scanner.ReadFaultyPixelTable(true) || !StoreCalibration(scanner))
        ShowResult(GetLocalizedString("The scanner has not taken the values.", 61004), nullptr, owner);
}

// False when there is no new calibration.
bool CalibrateCcd(CScannerSCSI& scanner, FaultyPixelOrigin origin, CWnd* owner) {
    if (origin == FaultyPixelOrigin::kService &&
        !ConfirmCcdChange("The scanner contains a CCD calibration from factory - do you want to recalibrate?",
                          41543, owner))
        return false;
    const ScanStatus status = scanner.CalibrateCCD(&GetProgress());
    ShowFailure(status, owner);
    if (status != ScanStatus::kOK) return false;
    ShowResult(GetLocalizedString("CCD calibration was successfully finished", 61005), nullptr, owner, true);
    return true;
}

}  // namespace

void RunFocusCalibration(CScannerSCSI& scanner, CWnd* owner) {
    // Another model may have taken the cable.
    (void)scanner.EnsureConnected();
    const bool hasFlatbed = scanner.GetKind() == ScannerKind::kFlatbed;
    FocusChoices choices{.evaluates = IsServiceCalibrationMode(), .flatbed = hasFlatbed};
    const std::unique_ptr<CFocusCaliDlg> dialog = hasFlatbed
                                                      ? std::make_unique<CCedarFocusCaliDlg>(choices, owner)
                                                      : std::make_unique<CFocusCaliDlg>(choices, owner);
    if (!IsAccepted(*dialog)) return;
    // The scanner of now is the one that must stay until the end.
    (void)scanner.CheckSerialNumber();

    CFocusRun run(scanner, choices);
    const bool succeeded = run.Run();
    if (succeeded && choices.evaluates) {
        CFocusInfoDlg results(run.GetResults(), choices.flatbed, owner);
        DoModalWithAppDisabled(&results);
    }
    CString text = succeeded ? GetLocalizedString("Focus calibration was successfully finished", 46060)
                             : GetLocalizedString("Focus calibration failed!", 46061);
    // Only the factory writes the scanner's permanent memory.
    if (succeeded && !IsServiceCalibrationMode()) text += "\nIt holds until the scanner is switched off.";
    ShowResult(text, GetLocalizedString("Focus calibration", 46062), owner, succeeded);
}

void RunCCDCalibration(CScannerSCSI& scanner, CWnd* owner) {
    CPreferences& preferences = *GetApp()->GetPreferences();
    const std::optional<FaultyPixelOrigin> origin = scanner.CheckFaultyPixelTable();
    // It could be the factory's, which is not to be replaced without a question.
    if (!origin) return ShowFailure(scanner.GetConnectionFailure(), owner);
    CCCDImprintCaliDlg dialog(preferences.GetUseCCDCalibration(), origin == FaultyPixelOrigin::kFactory,
                              owner);
    const int choice = Ask(dialog);
    if (choice == CCCDImprintCaliDlg::kUseFactory) {
        UseFactoryCcdCalibration(scanner, owner);
        preferences.SetUseCCDCalibration(dialog.UsesCalibration());
    } else if (choice == CCCDImprintCaliDlg::kCalibrate) {
        if (CalibrateCcd(scanner, *origin, owner)) preferences.SetUseCCDCalibration(true);
    } else if (choice == static_cast<int>(IDOK)) {
        preferences.SetUseCCDCalibration(dialog.UsesCalibration());
    }
    scanner.SetFixFaultyPixels(preferences.GetUseCCDCalibration());
}

void RunExternalWhiteCalibration(CScannerSCSI& scanner, CWnd* owner) {
    CExternWhiteCaliDlg dialog(scanner.GetKind() == ScannerKind::kFlatbed, owner);
    if (!IsAccepted(dialog)) return;
    const ScanStatus status = scanner.CalibrateWhiteAllFormats(&GetProgress());
    CString text = status == ScanStatus::kOK
                       ? GetLocalizedString("White calibration was successfully finished", 46057)
                       : GetLocalizedString("White calibration failed!", 46058);
    if (const std::string reason = CScanner::GetScanErrorText(status); !reason.empty())
        text += "\n" + CString(reason);
    ShowResult(text, GetLocalizedString("White calibration", 46059), owner, status == ScanStatus::kOK);
}

void RunSelectiveWhiteCalibration(CScannerSCSI& scanner, CWnd* owner) {
    CSelWhiteCaliDlg dialog(owner);
    if (IsAccepted(dialog))
        ShowFailure(scanner.CalibrateWhiteOneFormat(dialog.GetFormat(), dialog.GetTake(), &GetProgress()),
                    owner);
}
