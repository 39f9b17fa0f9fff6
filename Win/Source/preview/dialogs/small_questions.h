#pragma once

// The preview window's small modal dialogs.

#include <vector>

#include "Win/Source/framework/combo_boxes/theme_combo_box.h"
#include "Win/Source/framework/dialogs/recycle_files_dialog.h"

// Asks whether a dropped image is shown, or laid over the current one.
class CDragNDropImage : public CThemeDialog {
public:
    CDragNDropImage(CWnd* parent, bool overlayDefault);

    // After IDOK; otherwise it is to be the overlay.
    bool ShowsImage() const { return m_bShowImage; }

    bool OnInitDialog() override;

protected:
    const MessageMap& GetMessageMap() const override;

private:
    void OnChoiceChanged();

    bool m_bShowImage;
    CThemeComboBox m_choices;
};

// Shows the files that a save would overwrite; the user takes the tick off those that shall stay.
class CDuplicateFiles : public CRecycleFilesDialog {
public:
    CDuplicateFiles(std::vector<CString> paths, CWnd* parent);
    bool OnInitDialog() override;
};

// True for OK; `paths` then holds the files that must not be overwritten. The caller keeps the rectangle, so
// that the dialog comes back where it was.
bool AskDuplicateFiles(CRect& rememberedRect, std::vector<CString>& paths, CWnd* owner);

// Lists the frames that failed in a scan into raw files.
class CQvxBatchErrorDialog : public CThemeDialog {
public:
    CQvxBatchErrorDialog(const CString& errors, CWnd* parent);
    bool OnInitDialog() override;

protected:
    // The end of the session doesn't wait for it.
    void OnTimer(std::uintptr_t id) override;

private:
    const CString m_errors;
};
