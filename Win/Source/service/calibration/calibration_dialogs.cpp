/*
 * Fills the calibration dialogs and carries the user's choices back to their callers. Tick boxes
 * and list positions travel through DoDataExchange, while buttons that are answers in themselves
 * close their dialog with their own number. Formats and takes come from fixed tables, whose order
 * is also the order of the lists on the screen.
 */
#include "Win/Source/service/calibration/calibration_dialogs.h"

#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "engine/devices/scanner/scanner_codes.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/dialogs/data_exchange.h"

namespace {

// These have to match the numbers in the dialog templates. kDrum and kFlatbed must stay
// neighbours, because one command range covers both.
enum Item : UINT {
    kEvaluation = 1000,
    kDrum,
    kFlatbed,
    kResults,
    kUseCalibration,
    kProcedure,
    kSecondStep,
    kFrameCombo = 1312,
    kTakeCombo = 1313,
};

struct WhiteFormat {
    const char* name;
    FrameId frame;
};
// The position in this table is the position in the list, so GetFormat can use the selected index
// directly. The list must therefore not be sorted.
constexpr WhiteFormat kWhiteFormats[] = {
    {"4 x 5\"", kFrame4x6Print}, {"A4", kFrameA4Print}, {"A3", kFrameFlatbedA3Print}, {"", kFrame4x5}};
constexpr std::int32_t kTakes[] = {1, 2, 3, 4, 6, 12};

}  // namespace

// --- Focus ---

void CFocusCaliDlg::DoDataExchange(CDataExchange* exchange) {
    CThemeDialog::DoDataExchange(exchange);
    // Writes straight into the caller's FocusChoices through the reference.
    DDX_Check(exchange, kEvaluation, m_choices.evaluates);
}

const MessageMap& CCedarFocusCaliDlg::GetMessageMap() const {
    static const MessageMap map(CFocusCaliDlg::GetMessageMap(),
                                {On::CommandRange(kDrum, kFlatbed, &CCedarFocusCaliDlg::OnUnitChosen)});
    return map;
}

void CCedarFocusCaliDlg::DoDataExchange(CDataExchange* exchange) {
    CFocusCaliDlg::DoDataExchange(exchange);
    DDX_Check(exchange, kDrum, m_choices.drum);
    DDX_Check(exchange, kFlatbed, m_choices.flatbed);
}

void CCedarFocusCaliDlg::OnUnitChosen() {
    // At least one unit has to be ticked, or there would be nothing to focus; OK is disabled until
    // then.
    DlgItemEnable(this, IDOK, DlgItemGetCheck(this, kDrum) || DlgItemGetCheck(this, kFlatbed));
}

bool CFocusInfoDlg::OnInitDialog() {
    CThemeDialog::OnInitDialog();
    m_table.Attach(kResults, this,
                   {GetLocalizedString("Resolution", 61000), GetLocalizedString("Whole", 61001), "1/4", "2/4",
                    "3/4", "4/4"},
                   2.4);
    // Four rows for the drum, or eight with the flatbed: index 3 is the drum's last result and
    // index 4 the flatbed's first.
    for (std::int32_t index = 0; index < (m_withFlatbed ? 2 : 1) * kFocusResultsPerUnit; ++index) {
        const FocusResult& result = m_results[index];
        const char* unit = index < kFocusResultsPerUnit ? GetLocalizedString("Drum", 61002)
                                                        : GetLocalizedString("Flatbed", 61003);
        // The unit and resolution fill the first column; the sharpness values follow in the order
        // of the headings, the whole before the quarters.
        std::vector<CString> texts{FormatCString("%s, %d ppi", unit, result.resolution)};
        for (const std::int32_t sharpness : result.sharpness)
            texts.push_back(IntToString(sharpness));
        m_table.SetRow(index, texts);
    }
    return true;
}

// --- The CCD ---

const MessageMap& CCCDImprintCaliDlg::GetMessageMap() const {
    static const MessageMap map(CThemeDialog::GetMessageMap(),
                                {On::CommandRange(kUseFactory, kCalibrate, &CCCDImprintCaliDlg::OnChoice)});
    return map;
}

bool CCCDImprintCaliDlg::OnInitDialog() {
    CThemeDialog::OnInitDialog();
    // Without a factory calibration its button can't be pressed, so the dialog can't end with that
    // choice.
    DlgItemEnable(this, kUseFactory, m_hasFactoryCalibration);
    return true;
}

void CCCDImprintCaliDlg::DoDataExchange(CDataExchange* exchange) {
    CThemeDialog::DoDataExchange(exchange);
    DDX_Check(exchange, kUseCalibration, m_usesCalibration);
}

void CCCDImprintCaliDlg::OnChoice(UINT id) {
    // Fetches the tick before the dialog closes, so that UsesCalibration is right after either
    // button. The button's number then becomes the result of the modal run.
    UpdateData();
    EndDialog(static_cast<int>(id));
}

// --- White ---

bool CSelWhiteCaliDlg::OnInitDialog() {
    // Both lists are filled before the base class runs, because its first data exchange selects an
    // entry by index, and that entry has to exist by then.
    for (const WhiteFormat& format : kWhiteFormats)
        DlgItemAddString(this, kFrameCombo, format.name);
    for (const std::int32_t take : kTakes)
        DlgItemAddString(this, kTakeCombo, IntToString(take));
    return CThemeDialog::OnInitDialog();
}

void CSelWhiteCaliDlg::DoDataExchange(CDataExchange* exchange) {
    CThemeDialog::DoDataExchange(exchange);
    DDX_CBIndex(exchange, kFrameCombo, m_frameIndex);
    DDX_CBIndex(exchange, kTakeCombo, m_takeIndex);
}

FrameId CSelWhiteCaliDlg::GetFormat() const {
    // An index of -1, for no selection, is raised to 0 and gives the first format.
    return kWhiteFormats[std::max(m_frameIndex, 0)].frame;
}

std::int32_t CSelWhiteCaliDlg::GetTake() const {
    // Returns the number of the entry, not its position: index 4 gives 6. No selection gives 1.
    return kTakes[std::max(m_takeIndex, 0)];
}

bool CExternWhiteCaliDlg::OnInitDialog() {
    CThemeDialog::OnInitDialog();
    CString procedure = GetLocalizedString("", 119);
    // The text holds two placeholders: ^0 becomes the name of the holder and ^1 a number, 300 with
    // a flatbed and 210 without.
    procedure.Replace("^0", m_hasFlatbed ? GetLocalizedString("flatbed", 117)
                                         : GetLocalizedString("A4 original holder", 115));
    procedure.Replace("^1", m_hasFlatbed ? "300" : "210");
    SetDlgItemText(kProcedure, procedure);
    SetDlgItemText(kSecondStep, GetLocalizedString("", m_hasFlatbed ? 118 : 120));
    return true;
}
