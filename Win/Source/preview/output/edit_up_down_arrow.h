#pragma once

#include <functional>

#include "Win/Source/framework/controls/accel_aware_edit.h"

// A field whose number the Up and Down keys step, with Shift ten times as far.
class CEditUpDownArrow : public CAccelAwareEdit {
public:
    // `commit` gets the new number and shows it.
    CEditUpDownArrow(std::function<float()> getStep, std::function<void(float)> commit)
        : m_getStep(std::move(getStep)), m_commit(std::move(commit)) {}

    bool IsShortcutCandidate(const MSG* message) const override;

protected:
    bool OnCtrlUp() override { return Step(m_getStep()); }
    bool OnCtrlDown() override { return Step(-m_getStep()); }
    // A number has no words to move by, so these show another picture, as elsewhere.
    bool OnCtrlLeft() override { return false; }
    bool OnCtrlRight() override { return false; }

private:
    bool Step(float by);

    const std::function<float()> m_getStep;
    const std::function<void(float)> m_commit;
};

// With a full stop or a comma; 0 for a text that doesn't begin with a number.
float ReadFieldNumber(const CString& text);
