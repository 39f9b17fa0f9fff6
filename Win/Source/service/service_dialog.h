#pragma once

#include <initializer_list>
#include <optional>
#include <string>

#include "Win/Source/framework/dialogs/theme_dialog.h"
#include "Win/Source/setups/forms/table_ctrl.h"
#include "engine/pipeline/source/scan_status.h"

class CScannerSCSI;

// The factory's mode, in which calibrations also replace the values in a scanner's permanent memory.
bool IsServiceCalibrationMode();

// A table of a service window, whose columns share its width evenly.
class CValueTable : public CTableCtrl {
public:
    // The first column is `firstWeight` times as wide as the others.
    void Attach(UINT id, CWnd* dialog, std::initializer_list<const char*> headings, double firstWeight = 1);
    void AddRow(std::initializer_list<CString> texts) { SetRow(GetItemCount(), texts); }
};

// The base of the modal windows that work on the film scanner.
class CScannerServiceDialog : public CThemeDialog {
protected:
    CScannerServiceDialog(UINT templateId, CScannerSCSI& scanner, CWnd* parent)
        : CThemeDialog(templateId, parent), m_scanner(scanner) {}

    // Tells the user when the scanner is not there, or isn't the one that the first call has found: what the
    // window shows belongs to that.
    bool RequireScanner();
    // Shows the text of an error; true for kOK.
    bool Succeeded(ScanStatus status);
    void Tell(const char* text);
    // False also when another scanner has come meanwhile, after a message.
    bool Confirm(const char* question);
    // Whether what is to be written shall last. Nothing, after a message, when another scanner has come.
    std::optional<bool> AskForFactoryFlash();
    // False, after a message, when the field holds no number in that range.
    bool ReadNumber(UINT id, std::int32_t lowest, std::int32_t highest, std::int32_t& value);

    // Far beyond any motor's travel.
    static constexpr std::int32_t kFarthestPosition = 10'000'000;

    CScannerSCSI& m_scanner;

private:
    bool Ask(const char* question);

    std::string m_serialNumber;
};
