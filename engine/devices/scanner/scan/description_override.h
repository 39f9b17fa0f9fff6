#pragma once

#include <utility>

#include "engine/devices/scanner/scanner_scsi.h"
#include "engine/imagemodel/image_description.h"

// For a scope the scanner works with a copy of its description, at the plain resize level, which a
// calibration or a search may change as it needs.
class CScannerSCSI::DescriptionOverride {
public:
    explicit DescriptionOverride(CScannerSCSI& scanner)
        : m_scanner(scanner),
          m_copy(scanner.Describe()),
          m_previous(std::exchange(scanner.m_description, &m_copy)) {
        m_copy.SetResizeLevel(kResizeQuality);
    }
    DescriptionOverride(CScannerSCSI& scanner, FrameId frameId, std::int32_t variant = -1)
        : DescriptionOverride(scanner) {
        m_copy.SetFrame(frameId, static_cast<std::int8_t>(variant));
    }
    ~DescriptionOverride() { m_scanner.m_description = m_previous; }
    DescriptionOverride(const DescriptionOverride&) = delete;
    DescriptionOverride& operator=(const DescriptionOverride&) = delete;

    CImageDescription* operator->() { return &m_copy; }

private:
    CScannerSCSI& m_scanner;
    CImageDescription m_copy;
    CImageDescription* m_previous;
};
