// Two arrows that step a number up and down, mostly the one in the edit beside them, their buddy.
#pragma once

#include "platform/window/window.h"

class CSpinButtonCtrl : public CWnd {
public:
    using CWnd::Create;
    bool Create(std::uint32_t style, const CRect& rect, CWnd* parent, UINT id);

    // Read from the buddy's text when it shows the number.
    int GetPos() const;
    int SetPos(int position);  // returns the former one
    // The arrow up counts towards `upper`, also when that is the smaller number.
    void SetRange(int lower, int upper) { SetRange32(lower, upper); }
    void SetRange32(int lower, int upper);
    void GetRange(int& lower, int& upper) const;
    void GetRange32(int& lower, int& upper) const { GetRange(lower, upper); }
    CWnd* SetBuddy(CWnd* buddy);
    CWnd* GetBuddy() const;
    // How far one step goes, once the arrow has been held for `seconds`.
    struct Acceleration {
        int seconds = 0;
        int step = 1;
    };
};
