#include "Win/Source/framework/dialogs/recycle_files_dialog.h"

#include <algorithm>

#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "engine/foundation/application/application_services.h"
#include "platform/base/path.h"

namespace {

constexpr UINT kTemplate = 473;
constexpr UINT kFileList = 2013;
constexpr UINT kDeletePermanently = 2012;

constexpr int kTickColumn = 0;
constexpr int kPathColumn = 1;

constexpr int kHeaderBitmap = 474;
constexpr int kFileImage = 0;
constexpr int kBinImage = 2;

bool Run(CRecycleFilesDialog& dialog, CRect& rememberedRect, DeleteMode& mode) {
    dialog.SetRememberedRect(rememberedRect);
    const bool confirmed = DoModalWithAppDisabled(&dialog) == IDOK;
    rememberedRect = dialog.GetRememberedRect();
    mode = dialog.GetMode();
    return confirmed;
}

}  // namespace

bool MayDeleteUnasked(DeleteMode mode) {
    return mode == DeleteMode::Recycle && IsShiftKeyDown();
}

CRecycleFilesDialog::CRecycleFilesDialog(std::vector<CString> paths, DeleteMode mode, bool choiceOffered,
                                         CWnd* parent)
    : CRememberedDialog(kTemplate, parent),
      m_paths(std::move(paths)),
      m_mode(mode),
      m_choiceOffered(choiceOffered) {}

const MessageMap& CRecycleFilesDialog::GetMessageMap() const {
    static const MessageMap map(CRememberedDialog::GetMessageMap(),
                                {On::Clicked(kDeletePermanently, &CRecycleFilesDialog::OnModeChanged)});
    return map;
}

bool CRecycleFilesDialog::OnInitDialog() {
    CRememberedDialog::OnInitDialog();
    FillList();
    DlgItemSetCheck(this, kDeletePermanently, !m_choiceOffered || m_mode == DeleteMode::Permanent);
    DlgItemShow(this, kDeletePermanently, m_choiceOffered);
    OnModeChanged();
    DlgItemSetFocus(this, IDOK);
    return false;
}

void CRecycleFilesDialog::FillList() {
    m_list.SubclassDlgItem(kFileList, this);
    m_list.SetExtendedStyle(LVS_EX_FULLROWSELECT);
    const int width = m_list.GetClientRect().Width() - GetScrollBarWidth() - 4;
    m_list.InsertColumn(kTickColumn, "", LVCFMT_LEFT, width / 6);
    m_list.InsertColumn(kPathColumn, GetLocalizedString("File", 44137), LVCFMT_LEFT, width - width / 6);
    m_headerImages.Create(kHeaderBitmap, 16, RGB(255, 0, 255));
    m_list.SetHeaderImage(kTickColumn, m_headerImages, kBinImage);
    m_list.SetHeaderImage(kPathColumn, m_headerImages, kFileImage);
    for (const CString& path : m_paths) {
        const int row = m_list.InsertItem(m_list.GetItemCount(), "");
        m_list.SetCheckbox(row, true);
        m_list.SetItemText(row, kPathColumn, HostPath(path).c_str());
    }
}

void CRecycleFilesDialog::OnModeChanged() {
    const bool permanent = DlgItemGetCheck(this, kDeletePermanently);
    m_mode = permanent ? DeleteMode::Permanent : DeleteMode::Recycle;
    if (permanent)
        SetWording(GetLocalizedString("Delete Files", 44131), GetLocalizedString("Delete", 44135));
    else
        SetWording(GetLocalizedString("Recycle Files", 44132), GetLocalizedString("Recycle", 44134));
}

void CRecycleFilesDialog::SetWording(const char* title, const char* verb) {
    SetWindowText(title);
    SetDlgItemText(IDOK, verb);
    m_list.SetColumnText(kTickColumn, verb);
}

void CRecycleFilesDialog::HideDeleteChoice() {
    DlgItemShow(this, kDeletePermanently, false);
    m_list.SetHeaderImage(kTickColumn, m_headerImages, kFileImage);
}

void CRecycleFilesDialog::OnOK() {
    m_tickedPaths.clear();
    for (std::size_t row = 0; row < m_paths.size(); ++row)
        if (m_list.GetCheckbox(static_cast<int>(row))) m_tickedPaths.push_back(m_paths[row]);
    const bool needsWarning = m_mode == DeleteMode::Permanent && !m_tickedPaths.empty() && !IsShiftKeyDown();
    if (!needsWarning || ConfirmPermanentDeletion()) EndDialog(IDOK);
}

bool CRecycleFilesDialog::ConfirmPermanentDeletion() {
    const char* question = GetLocalizedString(
        "Are you sure you want to permanently delete the selected images? To skip this warning, hold Shift "
        "while you press Delete.",
        41685);
    return ShowMessageBoxEx(question, -1, GetLocalizedString("Delete", 41686), MB_OKCANCEL, this) == IDOK;
}

void ReportUndeletedImages(DeleteMode mode) {
    const char* const text =
        mode == DeleteMode::Permanent
            ? GetLocalizedString(
                  "Not all images could be deleted. Please check that their folder can be written.", 64514)
            : GetLocalizedString(
                  "Not all images could be moved to the recycle bin. Please check that their folder can be "
                  "written. Where there is no bin, they can only be deleted permanently.",
                  64515);
    ShowMessageBox(text, MB_OK | MB_ICONERROR);
}

void ReportImagesInUse() {
    ShowMessageBox(
        "Images that are still to be saved were not deleted. Please wait for their jobs, which the "
        "Tasks window shows, or cancel them.",
        MB_OK | MB_ICONERROR);
}

bool RunRecycleFilesDialogForView(CRect& rememberedRect, CRecycleView* view, CWnd* parent, DeleteMode& mode,
                                  bool choiceOffered) {
    if (!view) return false;
    std::vector<CString> paths = view->GetJobPaths();
    std::erase(paths, CString());
    CRecycleFilesDialog dialog(paths, mode, choiceOffered, parent);
    if (!Run(dialog, rememberedRect, mode)) return false;
    const std::vector<CString>& ticked = dialog.GetTickedPaths();
    for (const CString& path : paths)
        view->SetFileSelected(path, std::ranges::find(ticked, path) != ticked.end());
    return true;
}

bool RunRecycleFilesDialog(CRect& rememberedRect, std::vector<CString>& paths, CWnd* parent,
                           DeleteMode& mode) {
    CRecycleFilesDialog dialog(paths, mode, true, parent);
    if (!Run(dialog, rememberedRect, mode) || dialog.GetTickedPaths().empty()) return false;
    paths = dialog.GetTickedPaths();
    return true;
}
