#pragma once

#include <vector>

#include "Win/Source/service/service_dialog.h"
#include "engine/devices/scanner/optics/optics_table.h"

// Shows and edits what the focus calibration has stored: the focus and zoom motors' positions, the sensor's
// centre and, on the older scanners, the drum's start positions. Only OK sends changes to the scanner.
class CNewMotorPositionsDialog : public CScannerServiceDialog {
public:
    CNewMotorPositionsDialog(CScannerSCSI& scanner, CWnd* parent);

    bool OnInitDialog() override;
    void OnOK() override;

protected:
    const MessageMap& GetMessageMap() const override;

private:
    void ListKeys();
    CString DescribeKey(std::int32_t key) const;
    void ShowRow(int row);
    void OnSelectionChanged();
    bool TakeFields();
    void OnSet() { TakeFields(); }
    void OnImportCcdLog();

    COpticsTable m_optics;
    bool m_isChanged = false;
    // Of the table's rows.
    std::vector<std::int32_t> m_keys;
    CValueTable m_table;
};
