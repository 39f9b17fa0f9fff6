#pragma once

#include <functional>

#include "Win/Source/service/service_dialog.h"

// Mounts, tests and moves the slide feeder of a T50 or T70.
class CFeederMaintenanceWindow : public CScannerServiceDialog {
public:
    // `deviceChanged` is called whenever the scanner was looked for again.
    CFeederMaintenanceWindow(CScannerSCSI& scanner, std::function<void()> deviceChanged, CWnd* parent);

    bool OnInitDialog() override;

protected:
    const MessageMap& GetMessageMap() const override;

private:
    void ShowState();
    void MoveTo(std::int32_t position);
    void OnDetect();
    void OnMount();
    void OnGo();
    void OnReturnSlide();
    void OnReset();
    void OnTest(UINT id);

    const std::function<void()> m_deviceChanged;
};
