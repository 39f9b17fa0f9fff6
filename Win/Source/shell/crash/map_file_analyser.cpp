/*
 * Runs a dialog that looks up a crash address in a map file. OnAnalyze reads the address and the
 * path from the controls, parses the address, has the file searched and hands the result to
 * ShowPlace. The controls hold all the state between clicks, as the class has no fields of its
 * own. Failure travels as an empty optional, both from ParseAddress and from ParseMapFile.
 */
#include "Win/Source/shell/crash/map_file_analyser.h"

#include <charconv>

#include "Win/Cross/Source/diagnostics/exception_report.h"
#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/shell/crash/map_file.h"
#include "engine/foundation/application/application_services.h"
#include "platform/base/file.h"
#include "platform/window/desktop.h"
#include "platform/window/dialogs/file_dialog.h"

namespace {

constexpr UINT kTemplate = 412;
// The values must agree with the control ids in the dialog template.
enum Control : UINT {
    kAnalyze = 1001,
    kBrowse = 1895,
    kAddress = 1897,
    kModule = 1898,
    kLine = 1899,
    kFunction = 1900,
    kHex = 1902,
    kMapPath = 1905,
    kClear = 1906,
    kLoadAddress = 2107,
};

// The whole text must be one number that fits 32 bits. "12G" stops at the G and gives nothing, and
// so do an empty text and hexadecimal "100000000", which overflows.
std::optional<std::uint32_t> ParseAddress(const std::string& text, bool isHex) {
    std::uint32_t address = 0;
    const char* end = text.data() + text.size();
    const auto result = std::from_chars(text.data(), end, address, isHex ? 16 : 10);
    return result.ec == std::errc() && result.ptr == end ? std::optional(address) : std::nullopt;
}

// The handler around the whole body also takes the exception that FindInMapFile throws for a
// malformed number, so the caller sees it as a plain failure.
std::optional<SourcePlace> ParseMapFile(const CString& path, std::uint32_t address) try {
    const CWaitCursor wait;
    CStdioFile file;
    return file.Open(path, CFile::modeRead) ? FindInMapFile(file, address) : std::nullopt;
} catch (...) {
    ReportCurrentException(__FILE__, __LINE__);
    return std::nullopt;
}

}  // namespace

CMapFileAnaLyser::CMapFileAnaLyser(CWnd* parent) : CThemeDialog(kTemplate, parent) {}

const MessageMap& CMapFileAnaLyser::GetMessageMap() const {
    static const MessageMap map(CThemeDialog::GetMessageMap(),
                                {
                                    On::Clicked(kBrowse, &CMapFileAnaLyser::OnBrowse),
                                    On::Clicked(kClear, &CMapFileAnaLyser::OnClear),
                                    On::Clicked(kAnalyze, &CMapFileAnaLyser::OnAnalyze),
                                });
    return map;
}

bool CMapFileAnaLyser::OnInitDialog() {
    SetDlgItemText(kLoadAddress, "0x400000");
    CheckDlgButton(kHex, 1);
    return CThemeDialog::OnInitDialog();
}

void CMapFileAnaLyser::OnBrowse() {
    CFileDialog dialog(true, "map", "LumiVista.map",
                       OFN_HIDEREADONLY | OFN_PATHMUSTEXIST | OFN_EXPLORER | OFN_ENABLESIZING,
                       "Map Files (*.map)|*.map|All Files (*.*)|*.*||", this);
    if (DoModalWithAppDisabled(&dialog) == IDOK) SetDlgItemText(kMapPath, dialog.GetPathName());
}

void CMapFileAnaLyser::OnClear() {
    SetDlgItemText(kAddress, "");
    SetDlgItemText(kMapPath, "");
}

void CMapFileAnaLyser::OnAnalyze() {
    const bool isHex = IsDlgButtonChecked(kHex) != 0;
    CString typed = GetDlgItemText(kAddress);
    typed.MakeUpper();
    std::string text = typed.String();
    // find_first_not_of takes a set of characters, so leading zeros go together with the prefix:
    // "0X0040A1B0" becomes "40A1B0". from_chars would stop at the X.
    if (isHex && text.starts_with("0X")) text.erase(0, text.find_first_not_of("0X"));
    const std::optional<std::uint32_t> address = ParseAddress(text, isHex);
    SetDlgItemText(kAddress, address ? text.c_str() : "");
    // An empty field gets no message here, only the beep below.
    if (!address && !text.empty()) {
        ShowMessageBox(GetLocalizedString("Invalid hex address!", 43006));
        return;
    }
    const CString path = GetDlgItemText(kMapPath);
    if (!address || path.IsEmpty()) return MessageBeep();

    const std::optional<SourcePlace> place = ParseMapFile(path, *address);
    // After a failure the empty place clears the fields, so that no earlier result stays beside
    // the message.
    ShowPlace(place.value_or(SourcePlace()));
    if (!place) ShowMessageBox(GetLocalizedString("Parsing mapfile failed!", 43007));
}

void CMapFileAnaLyser::ShowPlace(const SourcePlace& place) {
    SetDlgItemText(kModule, place.module.c_str());
    SetDlgItemText(kFunction, place.function.c_str());
    SetDlgItemText(kLine, place.line.c_str());
}
