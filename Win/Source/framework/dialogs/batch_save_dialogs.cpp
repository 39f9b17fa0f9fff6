/*
 * Runs the dialogs that ask how a batch of images is saved, and one for the codes of an export.
 * CSaveThumbnails fills its lists from values set beforehand, lets ApplyMode enable what the
 * chosen mode permits, and reads the controls back in Finish just before closing. The export
 * variant reuses all of this and adds a button with its own result code. The codes dialog instead
 * moves its values through data exchange and stays open until both codes are filled in.
 */
#include "Win/Source/framework/dialogs/batch_save_dialogs.h"

#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/desktop.h"
#include "platform/window/dialogs/data_exchange.h"

namespace {

constexpr UINT kSaveTemplate = 218;
constexpr UINT kExportTemplate = 2031;
constexpr UINT kModeList = 1696;
constexpr UINT kTypeList = 1697;
// The two radio buttons need adjacent ids, because the command range and CheckRadioButton treat
// them as the first and last of a group.
constexpr UINT kIndividualSettings = 1118;
constexpr UINT kCurrentSetting = 1119;
constexpr UINT kSaveButton = 1258;
constexpr UINT kExportButton = 2097;
constexpr std::int32_t kFirstModeString = 47066;

constexpr UINT kCodesTemplate = 529;
constexpr UINT kCustomerId = 2098;
constexpr UINT kJobCode = 1006;
constexpr UINT kDeleteAfterExport = 2099;

}  // namespace

// ---- CSaveThumbnails

CSaveThumbnails::CSaveThumbnails(CWnd* parent) : CSaveThumbnails(kSaveTemplate, parent) {}

// Messages not listed here go on to the map of the base class. One handler serves both radio
// buttons and tells them apart by id.
const MessageMap& CSaveThumbnails::GetMessageMap() const {
    static const MessageMap map(
        CRememberedDialog::GetMessageMap(),
        {
            On::Control(CBN_SELCHANGE, kModeList, &CSaveThumbnails::OnModeChanged),
            On::CommandRange(kIndividualSettings, kCurrentSetting, &CSaveThumbnails::OnSettingsClicked),
            On::Clicked(kSaveButton, &CSaveThumbnails::OnOK),
        });
    return map;
}

bool CSaveThumbnails::OnInitDialog() {
    CRememberedDialog::OnInitDialog();
    ThemeButtons({kIndividualSettings, kCurrentSetting, kSaveButton, kExportButton, IDCANCEL});
    m_modeList.SubclassDlgItem(kModeList, this);
    m_modeList.SyncMenu(kFirstModeString);
    m_modeList.SetModeAllowed(BatchSaveMode::Layers, m_layersAllowed);
    m_modeList.SetModeAllowed(BatchSaveMode::Dng, m_dngAllowed);
    // The allowed modes must be set before this test, or a greyed mode could stay selected. The
    // position in the list is the value of the enum, here and in OnModeChanged.
    if (!m_modeList.IsSelectableItem(static_cast<int>(m_mode))) m_mode = BatchSaveMode::Normal;
    m_modeList.SetCurSel(static_cast<int>(m_mode));
    m_typeList.SubclassDlgItem(kTypeList, this);
    m_typeList.AddString("TIFF");
    m_typeList.AddString("JPEG");
    // The flag serves as the index: false selects entry 0, TIFF, and true entry 1, JPEG. Finish
    // relies on the same order.
    m_typeList.SetCurSel(m_savesJpeg);
    CheckRadioButton(kIndividualSettings, kCurrentSetting,
                     m_individualSettings ? kIndividualSettings : kCurrentSetting);
    // Comes last because it may override the radio buttons just set. The call is virtual, so a
    // derived dialog adjusts its own controls here too.
    ApplyMode();
    return true;
}

void CSaveThumbnails::ApplyMode() {
    const bool isNormal = m_mode == BatchSaveMode::Normal;
    // Moves the buttons only. m_individualSettings keeps the user's earlier choice, so outside the
    // normal mode it can differ from what the dialog shows.
    if (!isNormal) CheckRadioButton(kIndividualSettings, kCurrentSetting, kIndividualSettings);
    DlgItemEnable(this, kIndividualSettings, isNormal);
    DlgItemEnable(this, kCurrentSetting, isNormal);
    DlgItemEnable(this, kTypeList, isNormal || m_mode == BatchSaveMode::Preview);
}

void CSaveThumbnails::OnModeChanged() {
    // The arrow keys step over a greyed entry; a click on it changes nothing.
    const bool isStepping = IsKeyDown(VK_UP) || IsKeyDown(VK_DOWN);
    if (!isStepping) m_modeList.CheckCurrentSelection();
    // After a refused selection m_mode remains the last accepted mode, and the controls stay as
    // they were.
    if (!m_modeList.ValidateSelection()) return;
    m_mode = static_cast<BatchSaveMode>(m_modeList.GetCurSel());
    ApplyMode();
}

void CSaveThumbnails::OnSettingsClicked(UINT id) {
    m_individualSettings = id == kIndividualSettings;
}

// Shared by saving and exporting, which differ only in the result. The controls are read before
// EndDialog, while they still exist.
void CSaveThumbnails::Finish(int result) {
    // A visit to another mode has moved the radio buttons: what the user sees counts.
    if (m_mode == BatchSaveMode::Normal) m_individualSettings = DlgItemGetCheck(this, kIndividualSettings);
    m_savesJpeg = m_typeList.GetCurSel() == 1;
    EndDialog(result);
}

// ---- CSaveToBriselThumbnails

CSaveToBriselThumbnails::CSaveToBriselThumbnails(CWnd* parent) : CSaveThumbnails(kExportTemplate, parent) {}

const MessageMap& CSaveToBriselThumbnails::GetMessageMap() const {
    static const MessageMap map(CSaveThumbnails::GetMessageMap(),
                                {On::Clicked(kExportButton, &CSaveToBriselThumbnails::OnExport)});
    return map;
}

// The base class calls this at the start and after each accepted change of mode, so the export
// button follows the list without a handler of its own.
void CSaveToBriselThumbnails::ApplyMode() {
    CSaveThumbnails::ApplyMode();
    DlgItemEnable(this, kExportButton, GetMode() == BatchSaveMode::Normal);
}

// ---- CBriselCodesDialog

CBriselCodesDialog::CBriselCodesDialog(CWnd* parent) : CRememberedDialog(kCodesTemplate, parent) {}

bool CBriselCodesDialog::OnInitDialog() {
    ThemeButtons({IDOK, IDCANCEL, kDeleteAfterExport});
    return CRememberedDialog::OnInitDialog();
}

void CBriselCodesDialog::DoDataExchange(CDataExchange* exchange) {
    DDX_Text(exchange, kCustomerId, m_customerId);
    DDX_Text(exchange, kJobCode, m_jobCode);
    DDX_Check(exchange, kDeleteAfterExport, m_deleteAfterExport);
}

// The members must be refreshed from the controls before they are tested. The job code comes
// first: with both fields empty, only its message appears.
void CBriselCodesDialog::OnOK() {
    UpdateData(true);
    if (m_jobCode.empty())
        Refuse(kJobCode, GetLocalizedString("Invalid code", 46053));
    else if (m_customerId.empty())
        Refuse(kCustomerId, GetLocalizedString("Invalid customer ID!", 46052));
    else
        EndDialog(IDOK);
}

// Doesn't end the dialog, so the user can correct the entry, which is already selected for typing
// over.
void CBriselCodesDialog::Refuse(UINT editId, const char* message) {
    DlgItemFocusSelectAll(this, editId);
    ShowMessageBoxEx(message, -1, GetLocalizedString("Error", 46054), MB_ICONERROR, this);
}
