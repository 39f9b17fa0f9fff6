#pragma once

#include "Win/Source/service/service_dialog.h"

// What one of the newer scanners tells of its boards and of how much it has been used.
class CScannerInfoDialog : public CScannerServiceDialog {
public:
    CScannerInfoDialog(CScannerSCSI& scanner, CWnd* parent);

    bool OnInitDialog() override;

protected:
    const MessageMap& GetMessageMap() const override;

private:
    void Fill();
    void AddNumber(const char* name, std::int32_t stringId, std::int32_t value);
    void AddHardware();
    void AddCounters();
    void OnResetLog();

    CValueTable m_table;
};
