/*
 * Overrides the scanner class's hooks with what the desktop program supplies: the modifier keys'
 * state, message boxes for errors, the profile name, the scaling of raw lines and the attention
 * state of flatbeds.
 */
#include "Win/Cross/Source/devices/scanner_scsi_pc.h"

#include "Win/Cross/Source/colour/device_color_profiles.h"
#include "common/wide_loop.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/desktop.h"
#include "platform/window/messages/virtual_keys.h"

namespace {

WIDE_LOOP void To14Bits(std::span<std::uint16_t> samples) {
    for (std::uint16_t& sample : samples) {
        // Drops the two lowest bits, so that 65535 becomes 16383.
        sample >>= 2;
    }
}

}  // namespace

std::string CScannerSCSIPC::GetDeviceProfileName(const std::string&, const char*) const {
    // Without a system name the result is empty, and the base class isn't asked.
    const std::string name(GetCurrentDeviceSystemName());
    return name.empty() ? name : CScanner::GetDeviceProfileName(name);
}

bool CScannerSCSIPC::IsKeyDown(ScannerKey key) const {
    switch (key) {
        case ScannerKey::kAlt:
            return ::IsKeyDown(VK_MENU);
        case ScannerKey::kCtrl:
            return ::IsKeyDown(VK_CONTROL);
        case ScannerKey::kShift:
            return ::IsKeyDown(VK_SHIFT);
    }
    return false;
}

void CScannerSCSIPC::ConvertRawLine(std::span<std::uint16_t> samples) {
    if (HasModePages()) To14Bits(samples);
}

void CScannerSCSIPC::ShowScannerError(ScanStatus error) {
    const std::string text = GetScanErrorText(error);
    if (!text.empty()) ShowErrorMessage(text.c_str());
}

bool CScannerSCSIPC::IsStatusCondition(ScannerCondition condition, bool refresh) {
    if (GetKind() != ScannerKind::kFlatbed || condition != ScannerCondition::kNeedsAttention) return false;
    // Without a refresh the answer rests on the inquiry data already held; Identify() has to run
    // before GetInquiry() to renew them.
    if (refresh) {
        GetLink().Delay(5);
        Identify();
    }
    return GetInquiry().NeedsAttention();
}
