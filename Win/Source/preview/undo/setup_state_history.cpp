/*
 * Steps through setup states held in two deques, with the current state at the front of m_undo.
 * Undo moves that front over to m_redo, and Redo moves it back through Push, which keeps to the
 * capacity. An exposure set aside by DropCurrent waits for the next PushNew.
 */
#include "Win/Source/preview/undo/setup_state_history.h"

#include <tuple>
#include <utility>

static auto GetExposure(const CImageDescription& description) {
    return std::tuple(description.GetExposure(), description.GetAperture(), description.GetISO());
}

CExposureOfSetup::CExposureOfSetup(const CImageDescription& before, const CImageDescription& after)
    : m_before(before), m_after(after) {}

bool CExposureOfSetup::IsChange() const {
    return GetExposure(m_before) != GetExposure(m_after);
}

// Moves only if the description still has the exposure at which this step left it. If the ISO went
// from 100 to 200 and was then set to 400 by hand, undo changes nothing, and m_isUndone stays
// false.
void CExposureOfSetup::StepOver(CImageDescription& description, bool undo) {
    const CImageDescription& from = undo ? m_after : m_before;
    if (m_isUndone == undo || GetExposure(description) != GetExposure(from)) return;
    description.TakeOverExposure(undo ? m_before : m_after);
    m_isUndone = undo;
}

CSetupState::CSetupState(std::unique_ptr<CUndoCommand> command) : m_command(std::move(command)) {
    static std::int32_t lastSerialNumber = 0;
    m_command->SetSerialNumber(++lastSerialNumber);
}

void CSetupStateHistory::Push(CSetupState state) {
    // The current state is no step back, so one entry more than the capacity is kept: with 3, a
    // fourth push finds 3 entries and drops none, a fifth finds 4 and drops the oldest.
    if (m_capacity >= 0 && std::ssize(m_undo) > m_capacity) m_undo.pop_back();
    m_undo.push_front(std::move(state));
}

void CSetupStateHistory::PushNew(CSetupState state) {
    state.exposure = std::exchange(m_droppedExposure, std::nullopt);
    Push(std::move(state));
    m_redo.clear();
}

void CSetupStateHistory::DropCurrent() {
    if (m_undo.empty()) return;
    m_droppedExposure = m_undo.front().exposure;
    m_undo.pop_front();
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
    m_droppedExposure.reset();
}
