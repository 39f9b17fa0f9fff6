#pragma once

#include <optional>
#include <vector>

#include "Win/Source/service/service_dialog.h"
#include "engine/devices/pages/scanner_pages.h"

// The named positions of a scanner's drum: edits them, drives there, and searches the home position. Only OK
// sends changes to the scanner. The older scanners have no such positions, and can only be parked for
// cleaning.
class CServicePositionT50Dialog : public CScannerServiceDialog {
public:
    CServicePositionT50Dialog(CScannerSCSI& scanner, CWnd* parent)
        : CServicePositionT50Dialog(scanner, false, parent) {}

    bool OnInitDialog() override;
    void OnOK() override;

protected:
    CServicePositionT50Dialog(CScannerSCSI& scanner, bool hasFlatbed, CWnd* parent);
    const MessageMap& GetMessageMap() const override;
    void OnDestroy() override;

private:
    struct NamedPosition {
        DrumPosition position;
        const char* name;
    };

    void ListPositions();
    void ShowPositions();
    void OnSelectionChanged();
    bool TakeField();
    void OnSet() { TakeField(); }
    void OnMoveThere();
    void OnFindHome(UINT id);
    DrumPosition GetHomeOfDrum() const;
    void OnParkRail();

    const bool m_hasFlatbed;
    // Null when the scanner has none, or has not given it: then there are no positions.
    std::optional<CModePageDrum> m_page;
    // Of the table's rows.
    std::vector<NamedPosition> m_positions;
    CValueTable m_table;
    bool m_isChanged = false;
    bool m_mustPark = false;
};

// The same with the flatbed's positions.
class CServicePositionDialog : public CServicePositionT50Dialog {
public:
    CServicePositionDialog(CScannerSCSI& scanner, CWnd* parent)
        : CServicePositionT50Dialog(scanner, true, parent) {}
};
