#pragma once

// The states of the image's setup that Undo and Redo step through. The preview owns the history, and the
// history its states.

#include <deque>
#include <memory>
#include <optional>

#include "Win/Source/preview/undo/undo_command.h"
#include "engine/imagemodel/image_description.h"

// The exposure that came with a setup. The photographer's own choices are no steps, so both directions leave
// them alone.
class CExposureOfSetup {
public:
    CExposureOfSetup(const CImageDescription& before, const CImageDescription& after);

    bool IsChange() const;

    // Undo gives the former one back, and Redo brings again what Undo took.
    void StepOver(CImageDescription& description, bool undo);

private:
    CImageDescription m_before;
    CImageDescription m_after;
    bool m_isUndone = false;
};

class CSetupState {
public:
    // Gives the command the next serial number of the process.
    explicit CSetupState(std::unique_ptr<CUndoCommand> command);

    CUndoCommand& GetCommand() const { return *m_command; }

    // Of the change that led to this state.
    std::optional<CExposureOfSetup> exposure;

private:
    std::unique_ptr<CUndoCommand> m_command;
};

// The states that it returns are valid until it changes.
class CSetupStateHistory {
public:
    static constexpr int kUnlimited = -1;

    // How many steps back it keeps.
    explicit CSetupStateHistory(int capacity = kUnlimited) : m_capacity(capacity) {}

    // The current state alone cannot be undone.
    bool CanUndo() const { return m_undo.size() > 1; }
    bool CanRedo() const { return !m_redo.empty(); }
    // Null when there is none.
    const CSetupState* GetCurrent() const { return m_undo.empty() ? nullptr : &m_undo[0]; }
    CSetupState* GetCurrent() { return m_undo.empty() ? nullptr : &m_undo[0]; }
    // What Undo would make current.
    const CSetupState* GetFormer() const { return CanUndo() ? &m_undo[1] : nullptr; }
    // What Redo would make current.
    CSetupState* GetNext() { return m_redo.empty() ? nullptr : &m_redo[0]; }

    // A new change, which discards what could have been redone.
    void PushNew(CSetupState state);
    // The next change takes its place, and keeps its exposure.
    void DropCurrent();
    // Both return the state that has become current, or null when nothing moved.
    const CSetupState* Undo();
    const CSetupState* Redo();
    void Clear();

private:
    void Push(CSetupState state);

    // The newest come first.
    std::deque<CSetupState> m_undo;
    std::deque<CSetupState> m_redo;
    std::optional<CExposureOfSetup> m_droppedExposure;
    const int m_capacity;
};
