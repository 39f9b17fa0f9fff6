// A bar that fills as long work goes on.
#pragma once

#include "platform/window/window.h"

class CProgressCtrl : public CWnd {
public:
    using CWnd::Create;
    bool Create(std::uint32_t style, const CRect& rect, CWnd* parent, UINT id);

    void SetRange(int lower, int upper) { SetRange32(lower, upper); }
    void SetRange32(int lower, int upper);
    void GetRange(int& lower, int& upper) const;
    int GetPos() const;
    // Each returns the former position.
    int SetPos(int position);
    int StepIt();
};
