/*
 * Switches service mode on from marker files or typed letters, and extends a menu with the service
 * commands. Reading the markers sets the mode but leaves the menu alone, so AddServiceMenu has to
 * be called separately once there is a window; the typed letters do both at once. The expected
 * letters may be replaced by the settings, so these should be read before keys arrive.
 */
#include "Win/Source/shell/service/service_mode.h"

#include <functional>

#include "Win/Cross/Source/files/file_spec_pc.h"
#include "Win/Source/framework/application_state.h"
#include "Win/Source/framework/windows/menu_functions.h"
#include "Win/Source/preview/preview_window.h"
#include "Win/Source/shell/app.h"
#include "Win/Source/shell/commands/command_ids.h"
#include "Win/Source/shell/services.h"
#include "engine/foundation/application/application_services.h"

namespace {

constexpr const char* kSection = "Service";
constexpr Command kServiceCommands[] = {kCommandCcdCalibration, kCommandMonitorWindow, kCommandMotorPositions,
                                        kCommandPositions,      kCommandScannerInfo,   kCommandRamTest,
                                        kCommandHardwareTest};

// In capitals, which are also the codes of their keys.
std::string keySequence = "LVSM";
std::string typedKeys;

}  // namespace

void ReadServiceMarkers() {
    const auto read = std::bind_front(GetDiagnosticSetting, kSection);
    CString keys = read("Keys", keySequence.c_str());
    keys.MakeUpper();
    // Only a replacement of the same length is taken, so a missing or shortened entry can't leave
    // an empty sequence.
    if (keys.String().size() == keySequence.size()) keySequence = keys.String();

    const auto isMarked = [&](const char* key, const char* usualName) {
        const CString marker = read(key, usualName);
        // An empty name would otherwise test the settings folder itself rather than a marker in
        // it.
        return !marker.IsEmpty() && ExistsPath(GetSettingsFolder() + marker);
    };
    const bool isFactory = isMarked("FactoryMarker", "Factory.on");
    // A factory marker is enough for service mode; the ordinary marker is then not looked for.
    if (isFactory || isMarked("Marker", "Service.on")) SetServiceMode(true);
    if (!isFactory) return;
    // Calibrations then also replace the values in a scanner's permanent memory, and a scanner keeps the FPGA
    // code that it was given.
    SetDebugValue(DebugValue::kServiceMode, 1);
    SetDebugValue(DebugValue::kScannerService, 1);
}

void ServiceKeySequence(unsigned virtualKey) {
    // Shift is passed over so that typing capitals doesn't clear the letters collected so far.
    if (IsServiceMode() || virtualKey == VK_SHIFT) return;
    const char letter = virtualKey >= 'A' && virtualKey <= 'Z' ? static_cast<char>(virtualKey) : '\0';
    // Keys other than letters became '\0', which is not in the sequence, so they start it afresh
    // just as a foreign letter does.
    if (keySequence.find(letter) == std::string::npos) return typedKeys.clear();
    typedKeys += letter;
    // The exchange empties the collected letters whether they match or not. After "XLVSM" the X
    // has cleared the list and LVSM matches; "VLSM" is dropped whole.
    if (typedKeys.size() < keySequence.size() || std::exchange(typedKeys, {}) != keySequence) return;
    SetServiceMode(true);
    AddServiceMenu();
}

void AddServiceMenu() {
    CMenu* menu = FindTopPopupOfCommand(nullptr, kCommandFocusCalibration);
    // Finding the first service command already there prevents a second set of items.
    if (!menu || MenuFindCommandPos(menu, kCommandCcdCalibration) >= 0) return;
    if (CPreviewWindow* form = GetApp()->GetPreviewWindow())
        form->UpdateUpgradeMenuItem(form->IsCameraMode());
    MenuAppendItem(MF_SEPARATOR, menu, 0, nullptr);
    for (const Command command : kServiceCommands)
        MenuAppendItem(MF_STRING | MF_GRAYED, menu, command, GetLocalizedString("", command));
    AfxGetMainWnd()->DrawMenuBar();
}
