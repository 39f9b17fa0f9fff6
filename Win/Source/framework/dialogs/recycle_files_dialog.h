#pragma once

#include <vector>

#include "Win/Source/framework/dialogs/theme_dialog.h"
#include "platform/window/kits/x_list_ctrl.h"

// Asks which of some files shall go, and whether into the recycle bin or for good. It deletes nothing itself
// (RecycleFiles does).

enum class DeleteMode : std::int32_t { Recycle = 2, Permanent = 8 };

// With Shift the user isn't asked, unless the files would go for good.
bool MayDeleteUnasked(DeleteMode mode);

class CRecycleFilesDialog : public CRememberedDialog {
public:
    // Where the user isn't offered the choice, the files go for good.
    CRecycleFilesDialog(std::vector<CString> paths, DeleteMode mode, bool choiceOffered, CWnd* parent);

    DeleteMode GetMode() const { return m_mode; }
    // After IDOK.
    const std::vector<CString>& GetTickedPaths() const { return m_tickedPaths; }

    bool OnInitDialog() override;
    void OnOK() override;

protected:
    const MessageMap& GetMessageMap() const override;
    // For a question about files that deletes nothing: what it is called, and what becomes of the ticked
    // ones.
    void SetWording(const char* title, const char* verb);
    void HideDeleteChoice();

private:
    void FillList();
    void OnModeChanged();
    bool ConfirmPermanentDeletion();

    const std::vector<CString> m_paths;
    std::vector<CString> m_tickedPaths;
    DeleteMode m_mode;
    const bool m_choiceOffered;
    CImageList m_headerImages;
    CXListCtrl m_list;
};

// For a deletion that has left some of the images where they were.
void ReportUndeletedImages(DeleteMode mode);
// They were left, since jobs have yet to read them.
void ReportImagesInUse();

// What the dialog needs of a thumbnail view, which implements it.
class CRecycleView {
public:
    virtual ~CRecycleView() = default;
    // The files of the images that the current job works on.
    virtual std::vector<CString> GetJobPaths() const = 0;
    // Ignores a file that the view doesn't hold.
    virtual void SetFileSelected(const CString& path, bool selected) = 0;
};

// Both return whether the user confirmed, and update the rectangle and the mode.

// Afterwards just the ticked files are selected in the view.
bool RunRecycleFilesDialogForView(CRect& rememberedRect, CRecycleView* view, CWnd* parent, DeleteMode& mode,
                                  bool choiceOffered);
// When confirmed, only the ticked paths are left; none ticked counts as not confirmed.
bool RunRecycleFilesDialog(CRect& rememberedRect, std::vector<CString>& paths, CWnd* parent,
                           DeleteMode& mode);
