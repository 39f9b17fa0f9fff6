/*
 * Keeps a window's rectangle and then its open flag as tagged values, and reads them in the same
 * order.
 */
#include "engine/foundation/window_state.h"

#include "engine/foundation/key_coder.h"

std::int16_t CWindowState::WriteTagged(CKeyCoder& coder) const {
    CXRect::WriteTagged(coder);
    coder.WriteBool("Open", m_open);
    return 0;
}

std::int16_t CWindowState::ReadTagged(CKeyCoder& coder) {
    CXRect::ReadTagged(coder);
    m_open = coder.ReadBool("Open");
    return 0;
}
