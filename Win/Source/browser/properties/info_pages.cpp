/*
 * Fills the two pages of a properties window and passes the user's commands on to that window,
 * which alone writes to the file. On the general page a text field counts as changed while its
 * text differs from the one remembered when it was last filled or written; leaving a field has the
 * owner write the changed ones. The owner reads the texts, keywords and selected rows back from
 * the pages, so these must be up to date before it is called. OnInitDialog has to attach the
 * controls before they are filled.
 */
#include "Win/Source/browser/properties/info_pages.h"

#include <algorithm>

#include "Win/Source/browser/properties/capture_texts.h"
#include "Win/Source/browser/properties/qvx_info_window.h"
#include "Win/Source/browser/window/tip_texts.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/windows/window_functions.h"
#include "common/scoped_value.h"
#include "engine/foundation/application/application_services.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/user_beside_work.h"

namespace {

enum GeneralControl : UINT {
    kRemoveKeywords = 1001,
    kKeywords = 1043,
    kIso = 1439,
    // The message map takes kByline to kCaption, 1662 to 1664, as one range for the fields that
    // write when they are left. Another control must not get a number between them.
    kByline = 1662,
    kCopyright = 1663,
    kCaption = 1664,
    // Of a scan, or else the exposure time and the aperture.
    kFrame = 1670,
    kResolution = 1672,
    kFrameLabel = 1680,
    kResolutionLabel = 1681,
    kModified = 1671,
    kDevice = 1673,
    kAddKeyword = 1674,
    kIsoLabel = 1959,
};

// The first three form the range that goes to OnButton. That 1001 is also a button of the general
// page does no harm, as each dialog handles its own numbers.
enum HistoryControl : UINT {
    kDeleteSettings = 1001,
    kMakeDefault = 1002,
    kAddCurrent = 1003,
    kSettings = 1675,
    kShowSetting = 1676,
};

constexpr int kLeastCaptionHeight = 14;
constexpr int kButtonGap = 7;

// Empty ones are passed over.
std::vector<std::string> GetKeywords(const CIPTCHandler& texts) {
    // Keeps the order of the file, and duplicates too.
    std::vector<std::string> keywords;
    for (std::int32_t index = 0; index < texts.GetCount(); ++index) {
        std::string keyword = texts.GetTag(CTagIPTC::kKeywords, index).GetText();
        if (!keyword.empty()) keywords.push_back(std::move(keyword));
    }
    return keywords;
}

// Moves only the lower edge. A control at y = 200 with a bottom of 320 becomes 120 high; when less
// than leastHeight is left, it reaches below the bottom instead.
void SetBottom(CWnd& control, int bottom, int leastHeight) {
    const int height = bottom - GetWindowPosInParent(&control).y;
    ResizeWindow(&control, {control.GetWindowRect().Width(), std::max(height, leastHeight)});
}

}  // namespace

// --- The general page ---

CQvxGeneralInfo::CQvxGeneralInfo(CQvxInfoWindow& owner)
    : m_owner(owner),
      m_keywords(owner),
      m_fields{{{m_byline, CTagIPTC::kByline},
                {m_copyright, CTagIPTC::kRightsNotice},
                {m_caption, CTagIPTC::kCaption}}} {}

const MessageMap& CQvxGeneralInfo::GetMessageMap() const {
    // Built at the first call and shared by all pages of this class, so it must hold nothing that
    // belongs to one object.
    static const MessageMap map(
        CDialog::GetMessageMap(),
        {
            On::Clicked(kAddKeyword, &CQvxGeneralInfo::OnAddKeyword),
            On::Clicked(kRemoveKeywords, &CQvxGeneralInfo::OnRemoveKeywords),
            On::Control(LBN_SELCHANGE, kKeywords, &CQvxGeneralInfo::UpdateButtons),
            On::ControlRange(EN_KILLFOCUS, kByline, kCaption, &CQvxGeneralInfo::OnFieldLeft),
            On::Notify(UDM_TOOLTIP_DISPLAY, 0, &CQvxGeneralInfo::OnToolTipText),
        });
    return map;
}

bool CQvxGeneralInfo::OnInitDialog() {
    CDialog::OnInitDialog();
    m_toolTip.Create(this);
    const std::pair<CWnd*, UINT> controls[] = {
        {&m_byline, kByline}, {&m_copyright, kCopyright}, {&m_caption, kCaption}, {&m_keywords, kKeywords}};
    for (const auto& [control, id] : controls) {
        control->SubclassDlgItem(id, this);
        // Only a placeholder: OnToolTipText decides on the text each time a tip is about to
        // appear.
        m_toolTip.AddTool(control, "This text will be changing dynamically");
    }
    m_byline.SetOwnerWindow(&m_owner);
    m_copyright.SetOwnerWindow(&m_owner);
    m_caption.SetOwnerWindow(&m_owner);
    // While shots arrive, somebody describes the former ones.
    for (const Field& field : m_fields)
        LetUserTypeAlways(field.edit);
    // False keeps Windows from giving the focus to the first control.
    return false;
}

// The keys are the owner's.
bool CQvxGeneralInfo::PreTranslateMessage(MSG* message) {
    // The tip learns of mouse movements only through this call.
    m_toolTip.RelayEvent(message);
    return false;
}

void CQvxGeneralInfo::ShowFacts(const CaptureFacts& facts, const CString& modified) {
    SetDlgItemText(kModified, modified);
    SetDlgItemText(kDevice, facts.device);
    if (!facts.isScan) {
        SetDlgItemText(kFrameLabel, GetLocalizedString("Exp. time", 41681));
        SetDlgItemText(kResolutionLabel, GetLocalizedString("Aperture", 41682));
    }
    SetDlgItemText(kFrame, facts.isScan ? facts.frame : facts.exposureTime);
    SetDlgItemText(kResolution, facts.isScan ? facts.resolution : facts.aperture);
    SetDlgItemText(kIso, facts.iso);
    // Hidden together with its label when there is no value, as with a scan.
    for (const UINT id : {kIso, kIsoLabel})
        DlgItemShow(this, id, !facts.iso.IsEmpty());
}

void CQvxGeneralInfo::ShowTexts(const CIPTCHandler& texts) {
    for (Field& field : m_fields) {
        const CString text = texts.GetTag(field.dataSet).GetText();
        // Setting an equal text again would be harmful too: it would move the caret to the start.
        if (field.IsChanged() || text == field.remembered) continue;
        field.edit.SetWindowText(text);
        // Read back from the control, which may return other line ends than it was given. If the
        // file's own text were remembered, the field would count as changed at once.
        field.remembered = field.edit.GetWindowText();
    }
    m_keywords.SetKeywords(GetKeywords(texts));
}

// The data set must be one of the three in m_fields, since the result of the search is used
// directly.
CString CQvxGeneralInfo::GetText(CTagIPTC::DataSet dataSet) {
    return std::ranges::find(m_fields, dataSet, &Field::dataSet)->edit.GetWindowText();
}

bool CQvxGeneralInfo::HasNewText() const {
    return std::ranges::any_of(m_fields, &Field::IsChanged);
}

void CQvxGeneralInfo::CommitFields() {
    // Writing may let messages run, and these take the focus from a field.
    if (m_isCommitting) return;
    const ScopedValue committing(m_isCommitting, true);
    for (Field& field : m_fields) {
        // What cannot be written stays as it was typed, and is tried again when a field is left.
        const CString text = field.edit.GetWindowText();
        // If "Sea" is remembered and "Lake" was typed, success makes "Lake" the remembered text.
        // After a failure "Lake" is the refused one, "Sea" stays remembered, and the field still
        // counts as changed. Until the owner returns it is changed as well, so a ShowTexts in
        // between leaves it alone.
        if (field.IsChanged())
            (m_owner.WriteIPTCField(field.dataSet) ? field.remembered : field.refused) = text;
    }
}

bool CQvxGeneralInfo::FinishFields() {
    if (m_isCommitting) return false;
    // Must be found out before CommitFields, which enters a failed text as refused. The first
    // attempt with an unwritable "Lake" thus returns false; at the second, "Lake" equals the
    // refused text, so after one more try the field is reset and the window may close.
    const bool hasNewText = std::ranges::any_of(m_fields, [](const Field& field) {
        return field.IsChanged() && field.edit.GetWindowText() != field.refused;
    });
    CommitFields();
    if (hasNewText && std::ranges::any_of(m_fields, &Field::IsChanged)) return false;
    ResetFields();
    return true;
}

void CQvxGeneralInfo::ResetFields() {
    for (Field& field : m_fields) {
        if (field.IsChanged()) field.edit.SetWindowText(field.remembered);
        // The same text, typed again later, counts as new and is reported again.
        field.refused.Empty();
    }
}

void CQvxGeneralInfo::DisableEditing() {
    for (const UINT id : {kByline, kCopyright, kCaption, kKeywords, kAddKeyword, kRemoveKeywords})
        DlgItemEnable(this, id, false);
}

void CQvxGeneralInfo::UpdateButtons() {
    // A disabled list may still have a selection; the first condition keeps the button grey after
    // DisableEditing.
    DlgItemEnable(this, kRemoveKeywords, m_keywords.IsWindowEnabled() && m_keywords.GetSelCount() > 0);
}

void CQvxGeneralInfo::LayOut() {
    // The caption takes what is left of the page below its upper edge.
    SetBottom(m_caption, GetClientRect().bottom, kLeastCaptionHeight);
}

void CQvxGeneralInfo::OnFieldLeft() {
    // Writes all changed fields, not just the one that was left. PostponeWriting is asked only
    // when there is something to write.
    if (HasNewText() && !m_owner.PostponeWriting()) CommitFields();
}

void CQvxGeneralInfo::OnAddKeyword() {
    m_owner.AddKeyword();
}

void CQvxGeneralInfo::OnRemoveKeywords() {
    // First, because the owner replaces all keywords of the file with those that are left in the
    // list.
    m_keywords.DeleteSelected();
    m_owner.WriteIPTCField(CTagIPTC::kKeywords);
}

void CQvxGeneralInfo::OnToolTipText(NMHDR* notification) {
    auto& display = *reinterpret_cast<NM_PPTOOLTIP_DISPLAY*>(notification);
    // A text field shows its whole text as the tip if that does not fit.
    if (display.tool != &m_keywords)
        return ShowTipIfTruncated(display, display.tool->GetWindowText(), display.tool->GetClientRect());
    bool isOutside = true;
    const int row = m_keywords.ItemFromPoint(display.point, isOutside);
    CRect area;
    // Below the last row and in an empty list there is no row to show. The text is then empty, and
    // the vector is not accessed with a row it lacks.
    const bool hasRow = !isOutside && m_keywords.GetItemRect(row, &area) != LB_ERR;
    ShowTipIfTruncated(display, hasRow ? m_keywords.GetKeywords().at(row) : "", area);
}

// --- The history page ---

const MessageMap& CQvxHistoryInfo::GetMessageMap() const {
    static const MessageMap map(
        CDialog::GetMessageMap(),
        {
            On::CommandRange(kDeleteSettings, kAddCurrent, &CQvxHistoryInfo::OnButton),
            On::Clicked(kShowSetting, &CQvxHistoryInfo::OnShow),
            On::Control(LBN_DBLCLK, kSettings, &CQvxHistoryInfo::OnShow),
            On::Control(LBN_SELCHANGE, kSettings, &CQvxHistoryInfo::UpdateButtons),
        });
    return map;
}

bool CQvxHistoryInfo::OnInitDialog() {
    CDialog::OnInitDialog();
    m_settings.SubclassDlgItem(kSettings, this);
    return false;
}

// The button may turn grey, and the focus must not go on to "Delete..." then.
void CQvxHistoryInfo::OnButton(UINT id) {
    m_settings.SetFocus();
    if (id == kDeleteSettings) m_owner.DeleteSelectedSettings();
    if (id == kMakeDefault) m_owner.MakeSelectedDefault();
    if (id == kAddCurrent) m_owner.AddCurrentSetting();
}

// The focus is set before the call, because the window may be gone when ShowStoredSetting returns.
void CQvxHistoryInfo::OnShow() {
    m_settings.SetFocus();
    m_owner.ShowStoredSetting();
}

void CQvxHistoryInfo::UpdateButtons() {
    CRawImageFile* file = m_owner.GetFile();
    // Without a file the row is -1, which also keeps the conditions below from using the null
    // pointer.
    const int row = file ? m_settings.GetFirstSelected() : -1;
    DlgItemEnable(this, kShowSetting, row >= 0 && row != m_owner.GetLoadedSetting());
    // The default setting can be neither deleted nor made the default again.
    for (const UINT id : {kMakeDefault, kDeleteSettings})
        DlgItemEnable(this, id, row >= 0 && row != file->GetCurrentIndex());
}

void CQvxHistoryInfo::LayOut() {
    // The buttons keep their x and move to the lower edge, all by the height of the first. In a
    // page 300 high with buttons of 23 they start at 277, and the list ends at 270.
    const int top = GetClientRect().bottom - GetDlgItem(kShowSetting)->GetWindowRect().Height();
    for (const UINT id : {kShowSetting, kDeleteSettings, kMakeDefault, kAddCurrent})
        MoveWindowTo(GetDlgItem(id), {GetWindowPosInParent(GetDlgItem(id)).x, top});
    // The least height of 0 keeps a very low page from giving the list a negative one.
    SetBottom(m_settings, top - kButtonGap, 0);
}
