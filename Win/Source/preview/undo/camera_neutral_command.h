#pragma once

#include "Win/Source/preview/undo/undo_command.h"
#include "engine/capture/flow/neutral_gains.h"

class CPreviewWindow;

struct NeutralizeState {
    // Negative while they are unknown.
    NeutralGains formerGains{-1, -1, -1};
    NeutralGains gains{-1, -1, -1};
    // Of the next captures. The picture may have got others since it was taken.
    NeutralGains formerDefault{};
    // The gains also go into the preferences and the camera, for the next captures.
    bool storeAsDefault = false;
    // The colour chart is looked for, and the user is told the result.
    bool detectChart = false;
    // The camera's, before the change.
    std::int16_t colorTemperature = 0;
    // Where the gains are measured, as fractions of the picture; negative when they are given.
    double x = -1;
    double y = -1;
};

// Neutralizes the colours of a camera capture, and brings the former gains back on undo. It is made disabled:
// without a point such a command stands for the state before the change, and brings them back on redo as
// well.
class CCameraNeutralCommand : public CUndoCommand {
public:
    CCameraNeutralCommand(const CImageCorrection* correction, const CImageDescription* description,
                          std::int32_t index);

    void SetState(const NeutralizeState& state) { m_state = state; }
    const NeutralizeState& GetState() const { return m_state; }
    // For the state after the change. Undo arrives at that one from a later change, which alone is undone.
    void KeepGainsOnUndo() { m_keepsGainsOnUndo = true; }

    // False when the picture has the gains that it had.
    bool HasChangedGains() const;

    // Both false without a camera or valid former gains, and while the program quits.
    bool DoIt() override;
    bool UndoIt() override;
    bool IsValid() const override;
    void ClearResult() override { m_state.formerGains = {-1, -1, -1}; }
    void Reset() override;

private:
    // Another back may have been connected since the change.
    bool IsForNextCaptures(const CPreviewWindow& window) const;

    NeutralizeState m_state;
    bool m_keepsGainsOnUndo = false;
};
