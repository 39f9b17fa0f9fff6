#include "platform/window/kits/ks_file_dialog.h"

#include <algorithm>

#include "platform/base/file_system.h"

int CKSFileDialog::DoModal() {
    m_chosenFolder.Empty();
    if (m_fileName == kFolderSelection) return ChooseFolderAndType();
    const int result = CFileDialog::DoModal();
    if (result == IDOK) m_chosenFolder = GetFolderPath();
    return result;
}

int CKSFileDialog::ChooseFolderAndType() {
    // The desktop's folder dialog has no list of types. Where there is a choice, its save dialog is used,
    // with a file name that doesn't count.
    const auto isType = [](const Filter& filter) { return filter.patterns != "*.*"; };
    m_chooseFolder = std::ranges::count_if(m_filters, isType) < 2;
    m_open = false;
    m_flags &= ~OFN_OVERWRITEPROMPT;
    if (m_chooseFolder) m_fileName.Empty();
    const int result = CFileDialog::DoModal();
    m_fileName = kFolderSelection;
    if (result != IDOK) return result;

    m_chosenFolder = FolderExists(GetPathName()) ? GetPathName() : GetFolderPath();
    m_chooseFolder = false;
    CString path = m_chosenFolder;
    m_paths = {path.TrimRight('\\') + "\\" + kFolderSelection + GetExtensionOfFilter()};
    return result;
}

CString CKSFileDialog::GetExtensionOfFilter() const {
    const auto chosen = static_cast<std::size_t>(m_filterIndex - 1);
    const CString pattern = chosen < m_filters.size() ? m_filters[chosen].patterns.SpanExcluding(";") : "*.*";
    if (pattern != "*.*") return pattern.Mid(1);
    return m_defaultExtension.IsEmpty() ? m_defaultExtension : "." + m_defaultExtension;
}
