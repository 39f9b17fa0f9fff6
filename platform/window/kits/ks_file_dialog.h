// The file dialog kit: a file dialog that can also choose a folder.
#pragma once

#include "platform/window/dialogs/file_dialog.h"

class CKSFileDialog : public CFileDialog {
public:
    // As the file name it makes the dialog choose a folder.
    static constexpr char kFolderSelection[] = "Save in this folder";

    using CFileDialog::CFileDialog;

    int DoModal() override;
    // After IDOK: the folder, or that of the chosen file; without the last separator.
    const CString& GetChosenFolder() const { return m_chosenFolder; }

private:
    CString m_chosenFolder;
};
