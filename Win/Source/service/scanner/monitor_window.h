#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "Win/Source/framework/combo_boxes/setup_combo_box.h"
#include "Win/Source/service/scanner/line_graph.h"
#include "Win/Source/service/service_dialog.h"
#include "Win/Source/tools/color_info/color_info_view.h"

// Shows what a film scanner's sensor sees, several times a second, while the technician chooses the optics'
// frame and the scanner's mode, switches the light and moves the motors. When it closes, it parks the scanner
// with its light on.
class CNewMonitorWindow : public CScannerServiceDialog {
public:
    CNewMonitorWindow(CScannerSCSI& scanner, CWnd* parent);

    bool OnInitDialog() override;

protected:
    const MessageMap& GetMessageMap() const override;
    void OnTimer(std::uintptr_t id) override;
    void OnDestroy() override;

private:
    void Start();
    void Prepare();
    void EnableControls();
    void ShowMotors();
    void ShowLevels(std::span<const std::uint16_t> line);
    void OnModeChosen();
    void OnLight();
    void OnMoveMotor(UINT id);
    void ShowMotor(UINT id, std::optional<std::int32_t> steps);

    CFrameComboBox m_frames;
    CLineGraph m_graph;
    // The line's highest, mean and lowest levels.
    std::array<CColorInfoView, 3> m_levels;
    bool m_isRunning = false;
    bool m_mustPark = false;
};
