#pragma once

#include "engine/foundation/geometry/xrect.h"

// Where a window stood and whether it was open, kept with the preferences.
class CWindowState : public CXRect {
public:
    void WriteTagged(CKeyCoder& coder) const override;
    void ReadTagged(CKeyCoder& coder) override;

    bool m_open = false;
};
