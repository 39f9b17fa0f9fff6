/*
 * Fills one combo with either capture types or frames and translates between its items and those
 * values. A flag set by the listing calls decides how item 0 is read, so a list must be chosen
 * before anything is shown or asked. Showing a value also accepts it, which gives CheckChoice an
 * item to return to.
 */
#include "Win/Source/preview/setups/type_combo_box.h"

#include <algorithm>

#include "Win/Source/preview/setups/device_combos.h"
#include "engine/camera/camera.h"

namespace {

// The capture into the temporary file among capture types, "Customize..." among frames. Each further capture
// type stands one below its number.
constexpr int kFirstItem = 0;

}  // namespace

void CTypeComboBox::ListCaptureTypes() {
    m_listsCaptureTypes = true;
    FillCaptureTypeComboBox(*this);
}

void CTypeComboBox::OfferCaptureTypes(CCamera* camera) {
    // While frames are listed, the loop ends before its first item.
    for (int item = 0; m_listsCaptureTypes && item < GetCount(); ++item)
        SetItemEnabled(item, !camera || camera->CanCapture(GetCaptureTypeAt(item)));
}

void CTypeComboBox::ListFrames() {
    m_listsCaptureTypes = false;
    FillFrameComboBox(*this, true);
}

void CTypeComboBox::ShowCaptureType(CaptureType type, bool temporary) {
    const CaptureType listed = IsSeries(type) ? type : CaptureType::kSingleShot;
    // Type 2 stands at item 3, and GetCaptureTypeAt takes the 1 off again.
    SetCurSel(temporary ? kFirstItem : static_cast<int>(listed) + 1);
    AcceptChoice();
}

CaptureType CTypeComboBox::GetCaptureTypeAt(int item) {
    return static_cast<CaptureType>(std::max(item - 1, 0));
}

bool CTypeComboBox::IsTemporaryCapture() const {
    return m_listsCaptureTypes && GetCurSel() == kFirstItem;
}

void CTypeComboBox::ShowFrame(FrameId frameId) {
    SetCurSel(FindFrameComboIndex(*this, frameId));
    AcceptChoice();
}

FrameId CTypeComboBox::GetFrame() const {
    return static_cast<FrameId>(GetItemData(GetCurSel()));
}

bool CTypeComboBox::IsCustomizeSelected() const {
    return !m_listsCaptureTypes && GetCurSel() == kFirstItem;
}

// Accepting a valid choice is left to the caller.
bool CTypeComboBox::CheckChoice() {
    if (IsSelectableItem(GetCurSel()) && !IsCustomizeSelected()) return true;
    SetCurSel(m_nLastTypeSelection);
    return false;
}
