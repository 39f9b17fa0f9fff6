#pragma once

#include "engine/foundation/xrect.h"

// Where a window stood and whether it was open, kept with the preferences.
class CWindowState : public CXRect {
public:
    std::int16_t WriteTagged(CKeyCoder& coder) const override;
    std::int16_t ReadTagged(CKeyCoder& coder) override;

    bool m_open = false;
};
