/*
 * Compares the version that a record was read with to the one it knows, both as signed bytes. For
 * a newer one it beeps, shows the message, if any, for two seconds, and only then begins anew.
 */
#include "Win/Cross/Source/settings/preferences_version_check.h"

#include "common/clock.h"
#include "engine/foundation/application/application_services.h"
#include "platform/window/desktop.h"

bool CPreferencesVersionCheck::Check() const {
    const auto known = static_cast<std::int8_t>(m_record.GetVersion());
    if (static_cast<std::int8_t>(m_record.GetReadVersion()) <= known) return true;
    MessageBeep();
    if (!m_message.IsEmpty()) {
        ShowStartupStatus(m_message);
        Sleep(2000);
    }
    m_beginAnew();
    return false;
}
