#pragma once

// The panel of information that a thumbnail shows while Alt is held.

#include <cstdint>

#include "platform/window/kits/pp_tool_tip.h"

class CRawImageFile;

// Stays while Alt is down, and goes when it comes up.
class CPPIconViewerToolTip : public CPPToolTip {
protected:
    bool KeepsTipOn(const MSG& message) override;
};

// With the tip's tags. Widths are measured in the window's font.
CString BuildIconInfoText(CRawImageFile& file, std::uint64_t fileBytes, bool hasCamera, const CWnd& window);
