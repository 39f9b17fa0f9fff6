// The film scanner that the application creates: it reads the keyboard and shows its errors in message boxes.
#pragma once

#include "engine/devices/scanner/scanner_scsi.h"

class CScannerSCSIPC : public CScannerSCSI {
public:
    // Ignores both arguments: the name comes from the system's name for the current device.
    std::string GetDeviceProfileName(const std::string& baseName,
                                     const char* variant = nullptr) const override;

protected:
    bool IsKeyDown(ScannerKey key) const override;
    void ConvertRawLine(std::span<std::uint16_t> samples) override;
    void ShowScannerError(ScanStatus error) override;
    std::uint8_t GetReadDataType() const override { return 40; }
    bool IsStatusCondition(ScannerCondition condition, bool refresh) override;
};
