/*
 * Turns the reserved file name into folder mode, and records a folder only after IDOK.
 */
#include "platform/window/kits/ks_file_dialog.h"

int CKSFileDialog::DoModal() {
    m_chosenFolder.Empty();
    if (m_fileName == kFolderSelection) {
        m_chooseFolder = true;
        m_fileName.Empty();
    }
    const int result = CFileDialog::DoModal();
    if (result == IDOK) m_chosenFolder = GetFolderPath();
    return result;
}
