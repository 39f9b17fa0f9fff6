/*
 * Routes commands and messages through chained tables, a class's own entries before those of its
 * base. OnCmdMsg turns a step into a walk over the target's map: Execute and Update run handlers,
 * Query just looks. CCmdUI::DoUpdate sends Update first, and Query when no handler took the item.
 */
#include "platform/window/messages/command_target.h"

bool MessageMap::Dispatch(CCmdTarget& target, MessageMapEntry::Kind kind,
                          MessageMapEntry::Event& event) const {
    for (const MessageMap* map = this; map; map = map->m_base) {
        for (const MessageMapEntry& entry : map->m_entries) {
            const UINT code = entry.registered ? *entry.registered : entry.code;
            if (entry.kind != kind || code != event.code || event.id < entry.first || event.id > entry.last)
                continue;
            // A handler that returns false lets later entries and then the base maps have the
            // event.
            if (entry.handler(target, event)) return true;
        }
    }
    return false;
}

bool MessageMap::Handles(MessageMapEntry::Kind kind, UINT id, UINT code) const {
    for (const MessageMap* map = this; map; map = map->m_base) {
        for (const MessageMapEntry& entry : map->m_entries)
            if (entry.kind == kind && entry.code == code && id >= entry.first && id <= entry.last)
                return true;
    }
    return false;
}

bool CCmdTarget::OnCmdMsg(UINT id, UINT code, CommandStep step, CCmdUI* item) {
    MessageMapEntry::Event event;
    event.id = id;
    switch (step) {
        case CommandStep::Execute:
            event.code = code;
            return GetMessageMap().Dispatch(*this, MessageMapEntry::Kind::Command, event);
        case CommandStep::Update:
            event.update = item;
            // Cleared first, since a handler that sets it makes this call count as not taken.
            item->m_bContinueRouting = false;
            return GetMessageMap().Dispatch(*this, MessageMapEntry::Kind::Update, event) &&
                   !item->m_bContinueRouting;
        case CommandStep::Query:
            return GetMessageMap().Handles(MessageMapEntry::Kind::Command, id, code);
    }
    return false;
}

const MessageMap& CCmdTarget::GetMessageMap() const {
    // Derived maps keep a pointer to their base, so it must outlive them.
    static const MessageMap empty;
    return empty;
}

bool CCmdUI::DoUpdate(CCmdTarget* target, bool disableIfNoHandler) {
    m_bEnableChanged = false;
    const bool handled = target->OnCmdMsg(m_nID, 0, CommandStep::Update, this);
    if (!handled && disableIfNoHandler && !m_bEnableChanged)
        Enable(target->OnCmdMsg(m_nID, 0, CommandStep::Query));
    return handled;
}
