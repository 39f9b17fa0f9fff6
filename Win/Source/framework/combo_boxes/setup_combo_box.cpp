/*
 * Adds caption rows to the separator test of the themed boxes, and recognises a chosen command by
 * comparing its text with the localized one.
 */
#include "Win/Source/framework/combo_boxes/setup_combo_box.h"

#include "engine/foundation/application/application_services.h"

constexpr char kCaptionMark[] = "<D!>===";

void CFrameComboBox::SetIconColumnForFirstItem(bool on) {
    m_iconColumnForFirstItem = on;
    Invalidate();
}

bool CSetupComboBox::IsSeparatorText(const CString& text, bool* asCaption) const {
    if (text.Find(kCaptionMark) < 0) return CFrameComboBox::IsSeparatorText(text, asCaption);
    if (asCaption) *asCaption = true;
    return true;
}

bool CSetupComboBox::IsSelected(const char* defaultText, std::int32_t stringId) const {
    const CString text = GetLBText(GetCurSel());
    // Case is ignored, and an empty text never matches, even if the localized string is empty.
    return !text.IsEmpty() && text.CompareNoCase(GetLocalizedString(defaultText, stringId)) == 0;
}
