#pragma once

#include <string>

#include "Win/Source/framework/combo_boxes/theme_combo_box.h"
#include "Win/Source/framework/dialogs/theme_dialog.h"
#include "engine/capture/browser/browser_save_options.h"

// How the selected images of the browser are saved. The dialogs only collect values. Run them with
// DoModalWithAppDisabled().

class CSaveBatchComboBox : public CThemeComboBox {
public:
    // Greys the entry out, or brings it back.
    void SetModeAllowed(BatchSaveMode mode, bool allowed) { SetItemEnabled(static_cast<int>(mode), allowed); }
};

class CSaveThumbnails : public CRememberedDialog {
public:
    // What DoModal returns for "Save...".
    static constexpr int kResultSave = 1001;

    explicit CSaveThumbnails(CWnd* parent = nullptr);

    // A mode that isn't allowed gives way to the normal one.
    void SetMode(BatchSaveMode mode) { m_mode = mode; }
    BatchSaveMode GetMode() const { return m_mode; }
    void SetLayersAllowed(bool allowed) { m_layersAllowed = allowed; }
    void SetDngAllowed(bool allowed) { m_dngAllowed = allowed; }
    // Whether each image keeps its own setting and crop. The user can choose only in the normal mode; the
    // others always use the images' own.
    void SetIndividualSettings(bool individual) { m_individualSettings = individual; }
    bool GetIndividualSettings() const { return m_individualSettings; }
    // JPEG files in place of TIFF. The other modes have a type of their own.
    void SetSavesJpeg(bool jpeg) { m_savesJpeg = jpeg; }
    bool GetSavesJpeg() const { return m_savesJpeg; }

    bool OnInitDialog() override;
    void OnOK() override { Finish(kResultSave); }

protected:
    CSaveThumbnails(UINT templateId, CWnd* parent) : CRememberedDialog(templateId, parent) {}
    const MessageMap& GetMessageMap() const override;
    virtual void ApplyMode();
    void Finish(int result);

private:
    void OnModeChanged();
    void OnSettingsClicked(UINT id);

    BatchSaveMode m_mode = BatchSaveMode::Normal;
    bool m_layersAllowed = true;
    bool m_dngAllowed = true;
    bool m_individualSettings = false;
    bool m_savesJpeg = false;
    CSaveBatchComboBox m_modeList;
    CThemeComboBox m_typeList;
};

// Also offers the export to the order system.
class CSaveToBriselThumbnails : public CSaveThumbnails {
public:
    static constexpr int kResultExport = 2097;

    explicit CSaveToBriselThumbnails(CWnd* parent = nullptr);

protected:
    const MessageMap& GetMessageMap() const override;
    void ApplyMode() override;

private:
    void OnExport() { Finish(kResultExport); }
};

// The codes of such an export. Neither may be empty.
class CBriselCodesDialog : public CRememberedDialog {
public:
    explicit CBriselCodesDialog(CWnd* parent = nullptr);

    void SetCustomerID(const std::string& id) { m_customerId = id; }
    const std::string& GetCustomerID() const { return m_customerId; }
    void SetJobCode(const std::string& code) { m_jobCode = code; }
    const std::string& GetJobCode() const { return m_jobCode; }
    bool GetDeleteAfterExport() const { return m_deleteAfterExport; }

    bool OnInitDialog() override;
    void OnOK() override;

protected:
    void DoDataExchange(CDataExchange* exchange) override;

private:
    void Refuse(UINT editId, const char* message);

    std::string m_customerId;
    std::string m_jobCode;
    bool m_deleteAfterExport = false;
};
