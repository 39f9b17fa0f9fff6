#include "Win/Source/preview/undo/setup_state_history.h"

CSetupState::CSetupState(std::unique_ptr<CUndoCommand> command) : m_command(std::move(command)) {
    static std::int32_t lastSerialNumber = 0;
    m_command->SetSerialNumber(++lastSerialNumber);
}

void CSetupStateHistory::Push(CSetupState state) {
    if (m_capacity >= 0 && std::ssize(m_undo) > m_capacity) m_undo.pop_back();
    m_undo.push_front(std::move(state));
}

void CSetupStateHistory::PushNew(CSetupState state) {
    Push(std::move(state));
    m_redo.clear();
}

void CSetupStateHistory::DropCurrent() {
    if (!m_undo.empty()) m_undo.pop_front();
}

const CSetupState* CSetupStateHistory::Undo() {
    if (!CanUndo()) return nullptr;
    m_redo.push_front(std::move(m_undo.front()));
    m_undo.pop_front();
    return GetCurrent();
}

const CSetupState* CSetupStateHistory::Redo() {
    if (!CanRedo()) return nullptr;
    Push(std::move(m_redo.front()));
    m_redo.pop_front();
    return GetCurrent();
}

void CSetupStateHistory::Clear() {
    m_undo.clear();
    m_redo.clear();
}
