#include "engine/foundation/application/window_state.h"

#include "engine/foundation/archives/key_coder.h"

void CWindowState::WriteTagged(CKeyCoder& coder) const {
    CXRect::WriteTagged(coder);
    coder.WriteBool("Open", m_open);
}

void CWindowState::ReadTagged(CKeyCoder& coder) {
    CXRect::ReadTagged(coder);
    m_open = coder.ReadBool("Open");
}
