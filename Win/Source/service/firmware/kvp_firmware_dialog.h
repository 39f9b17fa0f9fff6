#pragma once

#include "Win/Source/framework/dialogs/theme_dialog.h"
#include "engine/foundation/threads/progress.h"
#include "platform/window/controls/edit.h"
#include "platform/window/controls/progress_bar.h"

class CCamera;

// Installs a firmware package on the camera body, and shows the download's progress and log. A download can
// neither be stopped nor its window closed: half a firmware would leave the body in boot mode.
class CKVPFirmwareDialog : public CThemeDialog, private CProgress {
public:
    CKVPFirmwareDialog(CCamera& camera, CWnd* parent);

    bool OnInitDialog() override;
    // Starts the download.
    void OnOK() override;
    void OnCancel() override;

protected:
    const MessageMap& GetMessageMap() const override;
    void DoDataExchange(CDataExchange* exchange) override;

private:
    void OnBrowse();
    void EnableControls();
    bool Download();
    void AppendToLog(const std::string& line);

    void Start(std::uint32_t total, const char* title) override;
    void SetPosition(std::uint32_t position) override;
    bool CheckCancel() override;

    CCamera& m_camera;
    CEdit m_log;
    CProgressCtrl m_bar;
    bool m_isDownloading = false;
};
