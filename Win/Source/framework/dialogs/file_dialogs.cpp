/*
 * Builds file and folder dialogs that take their starting folder from CLocationManager and store
 * the chosen one there. Both functions return the same derived dialog through a base pointer, and
 * its DoModal override does the storing. A folder dialog is a file dialog with a special file
 * name.
 */
#include "Win/Source/framework/dialogs/file_dialogs.h"

#include "Win/Cross/Source/files/path_functions.h"

namespace {

class CRememberingFileDialog : public CKSFileDialog {
public:
    using CKSFileDialog::CKSFileDialog;

    void UseLocation(LocationId location) {
        m_location = location;
        m_initialFolder = CLocationManager::Get().GetLocation(location);
    }

    // Only OK updates the remembered folder: a cancelled dialog leaves it alone, and so does one
    // without a location.
    int DoModal() override {
        const int result = CKSFileDialog::DoModal();
        if (result == IDOK && m_location != kNoLocation)
            CLocationManager::Get().SetLocation(m_location, JoinFolder(GetChosenFolder()));
        return result;
    }

private:
    LocationId m_location = kNoLocation;
};

}  // namespace

std::unique_ptr<CKSFileDialog> CreateFileDialog(UINT flags, const char* fileName, bool open,
                                                const char* defaultExtension, const char* filter,
                                                CWnd* parent, LocationId location, const char* title) {
    auto dialog =
        std::make_unique<CRememberingFileDialog>(open, defaultExtension, fileName, flags, filter, parent);
    dialog->UseLocation(location);
    dialog->m_title = title;
    return dialog;
}

std::unique_ptr<CKSFileDialog> CreateFolderDialog(LocationId location, CWnd* parent, const char* title,
                                                  const char* initialFolder, const char* filter) {
    auto dialog = CreateFileDialog(OFN_HIDEREADONLY | OFN_PATHMUSTEXIST, CKSFileDialog::kFolderSelection,
                                   true, nullptr, filter, parent, location, title);
    // Must follow CreateFileDialog, which has already filled in the remembered folder. That one
    // wins over the caller's proposal.
    if (dialog->m_initialFolder.IsEmpty()) dialog->m_initialFolder = initialFolder;
    return dialog;
}
