#include "Win/Source/framework/controls/id_type_map.h"

UINT CIDTypeMap::GetID(IDType code) const {
    const auto found = m_ids.find(code);
    return found != m_ids.end() && found->second != 0 ? found->second : code.value;
}

void CIDTypeMap::SetSpinRange(CWnd* dialog, IDType code, int low, int high) const {
    CWnd* spinButton = GetItem(dialog, code);
    if (!spinButton) return;
    int formerLow = -1;
    int formerHigh = -1;
    GetSpinRange(dialog, code, formerLow, formerHigh);
    SetSpinRangeQuiet(dialog, code, low, high);
    const bool changed = low != formerLow || high != formerHigh;
    if (changed && (low >= high || formerLow == formerHigh)) spinButton->Invalidate();
}
