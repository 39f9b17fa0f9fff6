// What a properties window does to its file: the name, the IPTC texts and the stored settings.
#include <algorithm>
#include <utility>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/windows/message_boxes.h"
#include "Win/Source/browser/properties/info_pages.h"
#include "Win/Source/browser/properties/qvx_info_window.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "Win/Source/framework/dialogs/get_text.h"
#include "Win/Source/preview/form_access.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/busy.h"
#include "common/scope_exit.h"
#include "engine/capture/browser/crop_fractions.h"
#include "engine/capture/flow/capture_flow.h"
#include "engine/capture/task_servers/task_server_save_from_qvx.h"
#include "engine/foundation/application/application_services.h"
#include "engine/foundation/streams/stream_factory.h"
#include "engine/foundation/threads/mutex.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/pipeline/image/image_data.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/window/desktop.h"

namespace {

// Separates the groups of the setup list, which also shows the names of files.
constexpr char kReservedNameEnding[] = " ===";

// All or nothing. The file is read again first: a background job may have changed it through another object.
bool TryToChange(CRawImageFile& file, const std::function<void(CRawImageFile&)>& change) {
    try {
        const CRawImageFile::CTempOpen open(file, CRawImageFile::kReadWrite);
        if (file.IsOpen() && file.LoadInfo() == RawFileStatus::kOK) {
            change(file);
            if (file.SaveChanges() == RawFileStatus::kOK) return true;
        }
        file.DiscardChanges();
    } catch (const std::exception& failure) {
        DebugLog(kDebugLogAlways, "%s was not changed: %s", file.GetFileSpec().GetName().c_str(),
                 failure.what());
    }
    file.GetIPTCHandler() = {};
    static_cast<void>(file.LoadInfo());
    return false;
}

void ReplaceKeywords(CIPTCHandler& texts, const std::vector<std::string>& keywords) {
    while (texts.RemoveDataSet(CTagIPTC::kKeywords)) {
    }
    for (const std::string& keyword : keywords)
        texts.AddTag({CTagIPTC::kApplicationRecord, CTagIPTC::kKeywords, keyword});
}

}  // namespace

bool CQvxInfoWindow::ChangeFile(const std::function<void(CRawImageFile&)>& change) {
    CCaptureFlow* flow = GetCaptureFlow();
    if (!flow || !m_isActive || m_isReadOnly) return false;
    if (!m_file) {
        ReportNotWritten();
        return false;
    }
    // The end of a hand-over gives this window another file object.
    flow->WaitIfCapturing(GetFileSpec());
    if (!m_file) return false;
    bool isChanged = false;
    {
        const CWaitCursor wait;
        const CMutexProtector lock(flow->GetRawFileLock());
        isChanged = IsPictureInFile() && TryToChange(*m_file, change);
    }
    if (const auto times = m_handler.GetFileTimes(GetFileSpec())) m_file->SetFileDate(times->modified);
    ShowFileInfo();
    if (!isChanged) ReportNotWritten();
    return isChanged;
}

// The box takes the focus from the field, which then tries again.
void CQvxInfoWindow::ReportNotWritten() {
    if (std::exchange(m_isReportingNotWritten, true)) return;
    // Until the message comes, the list may give this window the other picture.
    m_refusal = DescribeRefusal();
    PostMessage(kMessageNotWritten);
}

void CQvxInfoWindow::OnNotWritten() {
    // A client's scans go into a folder of their own, and the picture comes back after them.
    if (!m_file && IsRemoteRequestRunning()) {
        m_isReportingNotWritten = false;
        WriteSoon();
        return;
    }
    // The window may be closed, with its file, while the box is open.
    const HWND window = m_hWnd;
    ShowMessageBox(m_refusal, MB_ICONERROR);
    if (FromHandlePermanent(window)) m_isReportingNotWritten = false;
}

CString CQvxInfoWindow::DescribeRefusal() const {
    if (!m_file)
        return GetLocalizedString(
                   "The picture has been moved or deleted. What you have typed was not stored:", 62234) +
               ("\n" + m_formerFile.GetFullPath());
    if (!IsPictureInFile()) return CPreviewWindow::DescribeReplacedPicture(GetFileSpec());
    const CString text = gStreamFactory->IsMarkedReadOnly(GetFileSpec())
                             ? GetLocalizedString("A write-protected file is not changed.", 64523)
                             : GetLocalizedString("A file read/write operation failed!", 41789);
    return text + "\n" + GetFileSpec().GetFullPath().c_str();
}

void CQvxInfoWindow::OnIllegalName() {
    ShowMessageBox(GetLocalizedString("Illegal setting name.", 41918));
}

// --- The name ---

void CQvxInfoWindow::RenameFile() {
    const CString name = m_nameEdit.GetWindowText();
    const bool isClosed = !IsWindowVisible() && !m_renamesLater;
    if (!m_file || !m_isActive || isClosed || name == m_shownName || PostponeWriting()) return;
    m_renamesLater = false;
    int start = 0;
    int end = 0;
    m_nameEdit.GetSel(start, end);
    // The user may only have looked at another window, and goes on with the name.
    const ScopeExit keepCaret([&] {
        if (m_nameEdit.GetWindowText() == name) m_nameEdit.SetSel(start, end);
    });
    // First, so that the window follows the file when it is told the new name.
    ResetName();
    if (EndsWithNoCase(name, kReservedNameEnding))
        PostMessage(kMessageIllegalName);
    else if (!name.IsEmpty() && !MoveFileTo(name + GetPathExtension(GetFileSpec().GetName()))) {
        if (IsPictureInFile())
            PostMessage(kMessageNotRenamed);
        else
            ReportNotWritten();
    }
}

void CQvxInfoWindow::OnNotRenamed() {
    ShowMessageBox(GetLocalizedString("The file could not be renamed. Please check that the name is allowed, "
                                      "and that no other file in the folder has it.",
                                      64517),
                   MB_ICONERROR);
}

bool CQvxInfoWindow::MoveFileTo(const CString& newName) {
    CCaptureFlow* flow = GetCaptureFlow();
    const CFileSpec from = GetFileSpec();
    if (!flow || !IsPictureInFile() || newName.GetLength() >= CFileSpec::GetMaxNameLength()) return false;
    flow->WaitIfCapturing(from);
    WaitForConversions(flow->GetTaskManager(), from);
    if (!m_file) return false;
    {
        const CMutexProtector lock(flow->GetRawFileLock());
        if (!m_handler.RenameFile(from, newName.String())) return false;
    }
    // A development that still runs would write its result under the former name.
    if (flow->GetActiveCapture() && flow->GetActiveCapture()->GetFileSpec().IsEqual(from))
        flow->DeleteActiveCapture();
    const std::string formerBaseName = m_file->GetBaseName();
    CFileSpec to = from;
    to.SetName(newName.String());
    m_file->InvalidateThumbnail();
    m_file->SetFileSpec(to);
    // Another file may have had the name.
    m_file->InvalidateThumbnail();
    m_handler.OnFileRenamed(from, to);
    if (m_handler.UpdateCaption(to, formerBaseName)) m_handler.UpdateInfoWindowImage(to);
    ShowName();
    m_handler.RebuildVisibleList();
    if (IsCurrentImage()) m_handler.SetViewCurrentFile(to);
    m_handler.UpdateControls();
    m_handler.InvalidateIcon(to);
    return true;
}

// --- IPTC ---

void CQvxInfoWindow::AddKeyword() {
    // The window may be closed, with its file, while the question is open.
    const HWND window = m_hWnd;
    const std::string keyword = CGetText(GetLocalizedString("Add keyword:", 41683), this).AskStdText();
    if (keyword.empty() || !FromHandlePermanent(window)) return;
    m_generalPage->GetKeywordList().Add(keyword);
    WriteIPTCField(CTagIPTC::kKeywords);
}

bool CQvxInfoWindow::WriteIPTCField(CTagIPTC::DataSet dataSet) {
    if (dataSet == CTagIPTC::kKeywords) {
        const std::vector<std::string> keywords = m_generalPage->GetKeywordList().GetKeywords();
        return ChangeFile([&](CRawImageFile& file) { ReplaceKeywords(file.GetIPTCHandler(), keywords); });
    }
    const std::string text = m_generalPage->GetText(dataSet).String();
    return ChangeFile(
        [&](CRawImageFile& file) { file.SetIPTCTag(CTagIPTC::kApplicationRecord, dataSet, text); });
}

// --- The stored settings ---

void CQvxInfoWindow::ShowStoredSetting() {
    const int row = m_historyPage->GetSettingsList().GetFirstSelected();
    CPreviewWindow* form = GetMainPreviewWindow();
    if (!m_file || row < 0 || !form || CBusyLock::IsBusy()) return;
    const HWND window = m_hWnd;
    {
        const CFormStateScope keepView(*form, kStateKeepView, IsCurrentImage());
        // The form tells the user of a failure.
        form->ShowImage(GetFileSpec(), static_cast<std::int16_t>(row));
    }
    if (!FromHandlePermanent(window)) return;
    m_historyPage->GetSettingsList().Refill();
    UpdateButtons();
}

void CQvxInfoWindow::MakeSelectedDefault() {
    const int row = m_historyPage->GetSettingsList().GetFirstSelected();
    if (!m_file || row < 0 || row == m_file->GetCurrentIndex()) return;
    // Stored later, the changes of the shown picture would become the default.
    if (IsCurrentImage()) GetCaptureFlow()->StoreChangedSettingsIfPossible();
    ChangeFile([&](CRawImageFile& file) {
        const CImageSetting* setting = file.GetSetting(row);
        if (!setting || !setting->GetCorrection()) return;
        file.SetCurrentIndex(row);
        file.InvalidateThumbnail();
        // The oldest files have no preview to render from.
        static_cast<void>(
            file.RenderPreview(*setting->GetCorrection(), GetCaptureFlow()->GetImageData(), true));
    });
    m_handler.InvalidateIcon(GetFileSpec());
    ReloadThumbnail();
}

void CQvxInfoWindow::DeleteSelectedSettings() {
    CSettingsList& list = m_historyPage->GetSettingsList();
    std::vector<int> rows = list.GetSelItems();
    if (!m_file) return;
    std::erase(rows, m_file->GetCurrentIndex());
    if (rows.empty()) return;
    // There is no Undo.
    const CString question = GetLocalizedString("Do you want to delete the selected settings?", 62261);
    if (ShowMessageBox(question, MB_YESNO) != IDYES) return;
    std::ranges::sort(rows, std::greater());
    const bool isChanged = ChangeFile([&](CRawImageFile& file) {
        for (const int row : rows) {
            if (row != file.GetCurrentIndex()) file.RemoveSetting(row);
        }
    });
    if (!isChanged) return;
    if (const int loaded = GetLoadedSetting(); loaded >= 0) {
        const auto before = std::ranges::count_if(rows, [loaded](int row) { return row < loaded; });
        const bool isGone = std::ranges::count(rows, loaded) > 0;
        GetCaptureFlow()->RenumberSetting(static_cast<std::int16_t>(isGone ? -1 : loaded - before));
    }
    list.SelectRow(std::max(rows.back() - 1, 0));
    OnSettingsChanged();
}

void CQvxInfoWindow::AddCurrentSetting() {
    const bool isChanged = ChangeFile([this](CRawImageFile& file) {
        const CCaptureFlow::ShownSettings shown = GetCaptureFlow()->CopyShownSettings();
        std::unique_ptr<CImageSetting> setting = GetCaptureFlow()->MakeSettingFor(file, shown);
        if (!IsCurrentImage()) SetCropFractions(*setting->GetDescription(), shown.crop, file);
        setting->SetName(file.MakeUniqueSettingName("* " + file.GetBaseName()));
        setting->SetCreated(GetCaptureFlow()->GetCurrentDateTime());
        setting->SetModified(setting->GetCreated());
        file.InsertSetting(std::move(setting));
    });
    if (!isChanged) return;
    if (IsCurrentImage()) GetCaptureFlow()->KeepOwnSettingBesideChanges();
    SelectLastSetting();
    OnSettingsChanged();
}

void CQvxInfoWindow::OnSettingsChanged() {
    UpdateButtons();
    if (IsCurrentImage())
        GetMainPreviewWindow()->PostMessage(kMessageSettingsChanged, reinterpret_cast<WPARAM>(m_hWnd));
}
