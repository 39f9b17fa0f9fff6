#pragma once

#include <memory>

#include "Win/Source/framework/dialogs/location_manager.h"
#include "platform/window/kits/ks_file_dialog.h"

// File and folder dialogs that start where they were last used. The caller runs them with
// DoModalWithAppDisabled().

// With CKSFileDialog::kFolderSelection as the file name it chooses a folder.
std::unique_ptr<CKSFileDialog> CreateFileDialog(UINT flags, const char* fileName, bool open,
                                                const char* defaultExtension, const char* filter,
                                                CWnd* parent, LocationId location = kNoLocation,
                                                const char* title = nullptr);

// `initialFolder` counts while none is remembered.
std::unique_ptr<CKSFileDialog> CreateFolderDialog(LocationId location, CWnd* parent, const char* title,
                                                  const char* initialFolder = nullptr,
                                                  const char* filter = nullptr);
