/*
 * Owner-drawn list boxes whose rows are added as empty strings: the control keeps the number of
 * rows and their selection, and what a row shows is looked up by its number when it is painted.
 * Keywords come from a vector in the list itself, settings from the owner window's file. The row
 * count therefore has to follow the data, or rows stay blank. Keys that act on a setting go to the
 * owner window, which does the work on the file.
 */
#include "Win/Source/browser/properties/info_lists.h"

#include <algorithm>
#include <cmath>

#include "Win/Cross/Source/files/path_functions.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/browser/properties/qvx_info_window.h"
#include "Win/Source/framework/texts/text_functions.h"
#include "Win/Source/framework/windows/drawing_functions.h"
#include "engine/imagemodel/image_correction.h"
#include "engine/imagemodel/image_setting.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/window/drawing/look.h"

namespace {

constexpr COLORREF kStripe = Look::Grey(45);
// DT_VCENTER works only together with DT_SINGLELINE. Without DT_NOPREFIX, an "&" in a name would
// vanish and underline the next letter.
constexpr std::uint32_t kCellFormat = DT_SINGLELINE | DT_VCENTER | DT_END_ELLIPSIS | DT_NOPREFIX;

enum Icon {
    kIconDefault = 164,
    kIconLoaded = 165,
    kIconCMYK = 351,
    kIconRGB = 352,
    kIconGray = 544,
    kIconLineArt = 545
};

// The columns of a setting's row, in pixels from its left edge.
constexpr int kLoadedMarkLeft = 16;
// The name has the room from 36 to 143 less the cell margin of 4, so 103 pixels; a longer one ends
// in an ellipsis.
constexpr int kNameLeft = 36;
constexpr int kDateLeft = 143;
constexpr int kDateWidth = 160;
constexpr int kCellMargin = 4;
constexpr CSize kMarkSize(16, 16);
constexpr CSize kModeIconSize(21, 7);

void DrawCell(CDC& dc, const CString& text, CRect row, int left, int right,
              std::uint32_t alignment = DT_LEFT) {
    row.left = left;
    row.right = right - kCellMargin;
    dc.DrawText(text, &row, kCellFormat | alignment);
}

// A name may be the path of a setup file. Other names keep their dots.
CString GetShownName(const CImageSetting& setting) {
    const CString name = setting.GetName();
    if (name.IsEmpty()) return setting.GetInfo().empty() ? "No name" : setting.GetInfo();
    // "Dusk 1.5" has neither a backslash nor one of the two endings, so it is shown whole.
    const bool isFileName =
        name.Find('\\') >= 0 || EndsWithNoCase(name, ".xml") || EndsWithNoCase(name, ".set");
    return isFileName ? GetFileNameFromPath(name, false) : name;
}

Icon GetModeIcon(OutputMode mode) {
    if (mode == kModeGray || mode == kModeGray16) return kIconGray;
    return mode == kModeLineArt ? kIconLineArt : mode == kModeCMYK ? kIconCMYK : kIconRGB;
}

}  // namespace

// --- CInfoListBox ---

int CInfoListBox::GetFirstSelected() const {
    // The smallest row is searched for, so the order of the items does not matter. The test for an
    // empty vector must come first, as an empty range has no minimum.
    const std::vector<int> rows = GetSelItems();
    return rows.empty() ? -1 : std::ranges::min(rows);
}

void CInfoListBox::SetRowCount(int count) {
    ResetContent();
    for (int row = 0; row < count; ++row)
        AddString("");
}

void CInfoListBox::MeasureItem(MEASUREITEMSTRUCT* item) {
    item->itemHeight = kRowHeight;
}

void CInfoListBox::DrawItem(DRAWITEMSTRUCT* item) {
    // Windows also asks for drawing when the list is empty, with an item number of -1.
    const int row = static_cast<int>(item->itemID);
    if (row < 0) return;
    CDC& dc = *item->pDC;
    const bool isSelected = item->itemState & ODS_SELECTED;
    dc.FillSolidRect(item->rcItem, isSelected     ? GetSelectedRowColor()
                                   : row % 2 == 0 ? kStripe
                                                  : Look::kField);
    // The text colour and the background mode count for this row only, and are taken back before
    // the selection frame is drawn.
    const int saved = dc.SaveDC();
    dc.SetBkMode(TRANSPARENT);
    dc.SetTextColor(IsWindowEnabled() ? Look::kText : Look::kTextDisabled);
    DrawRow(dc, row, item->rcItem);
    dc.RestoreDC(saved);
    DrawItemSelectionFrame(item);
}

void CInfoListBox::OnKeyDown(UINT key, UINT repeatCount, UINT flags) {
    if (key != 'A' || !IsControlKeyDown()) return CListBox::OnKeyDown(key, repeatCount, flags);
    // Row -1 stands for all rows. A selection made by code sends no LBN_SELCHANGE, so the owner
    // has to be told to update its buttons.
    SetSel(-1);
    m_owner.UpdateButtons();
}

// --- CKeywordList ---

void CKeywordList::SetKeywords(std::vector<std::string> keywords) {
    if (keywords == m_keywords) return;
    m_keywords = std::move(keywords);
    SetRowCount(static_cast<int>(m_keywords.size()));
}

void CKeywordList::Add(const std::string& keyword) {
    m_keywords.push_back(keyword);
    AddString("");
}

void CKeywordList::DeleteSelected() {
    // From the last row up, because a deletion renumbers the rows below it. With rows 1 and 3
    // selected, 3 goes first and 1 keeps its number.
    for (int row = GetCount() - 1; row >= 0; --row) {
        if (GetSel(row) <= 0) continue;
        DeleteString(row);
        m_keywords.erase(m_keywords.begin() + row);
    }
}

void CKeywordList::DrawRow(CDC& dc, int row, const CRect& rect) {
    // The vector may already be shorter than the list while SetKeywords exchanges the contents;
    // such a row stays blank.
    if (row < std::ssize(m_keywords))
        DrawCell(dc, m_keywords[row], rect, rect.left + kCellMargin, rect.right);
}

// --- CSettingsList ---

void CSettingsList::Refill() {
    const int count = m_owner.GetFile() ? m_owner.GetFile()->GetSettingCount() : 0;
    if (count != GetCount()) SetRowCount(count);
    // Also needed when the count is the same, since names, dates and the two marks may have
    // changed.
    Invalidate();
}

void CSettingsList::SelectRow(int row) {
    // Without this test a row of -1 would select all rows.
    if (row < 0 || row >= GetCount()) return;
    SetSel(-1, false);
    SetSel(row);
    SetCaretIndex(row);
}

void CSettingsList::DrawRow(CDC& dc, int row, const CRect& rect) {
    CRawImageFile* file = m_owner.GetFile();
    const CImageSetting* setting = file ? file->GetSetting(row) : nullptr;
    if (!setting) return;
    const int left = rect.left;
    // The default and the loaded setting may be the same one, so their marks have separate places,
    // at 0 and at 16 pixels.
    if (row == file->GetCurrentIndex()) dc.DrawIcon({left, rect.top + 1}, LoadIcon(kIconDefault), kMarkSize);
    if (row == m_owner.GetLoadedSetting())
        dc.DrawIcon({left + kLoadedMarkLeft, rect.top + 1}, LoadIcon(kIconLoaded), kMarkSize);
    DrawCell(dc, GetShownName(*setting), rect, left + kNameLeft, left + kDateLeft);

    // A month of 0 means that there is no date.
    const CString date =
        setting->GetCreated().GetMonth() != 0 ? FormatRecordDateTime(setting->GetCreated()) : "";
    DrawCell(dc, date, rect, left + kDateLeft, rect.right);
    if (!setting->GetCorrection() || !setting->GetDescription()) return;

    const auto mode = static_cast<OutputMode>(setting->GetCorrection()->GetMode());
    // The icon normally starts at 143 + 160 = 303. Only a date that is wider with its margin
    // pushes it on: 170 pixels of text put it at 143 + 174 = 317.
    const int iconLeft = left + kDateLeft + std::max(GetTextWidth(date, &dc) + kCellMargin, kDateWidth);
    dc.DrawIcon({iconLeft, rect.top + 5}, LoadIcon(GetModeIcon(mode)), kModeIconSize);
    const long megabytes =
        std::lround(file->EstimateOutputSize(*setting->GetDescription(), mode) / (1 << 20));
    // An estimate that comes out as 0 is shown as 1 MB.
    DrawCell(dc, FormatCString("%d MB", std::max(megabytes, 1L)), rect, iconLeft + kModeIconSize.cx,
             rect.right, DT_RIGHT);
}

// These keys work whatever state the buttons are in; the owner's methods return by themselves when
// no suitable row is selected. Nothing may follow the calls here, since the window can be closed
// while one of them runs.
void CSettingsList::OnKeyDown(UINT key, UINT repeatCount, UINT flags) {
    if (key == VK_BACK || key == VK_DELETE)
        m_owner.DeleteSelectedSettings();
    else if (key == 'M' && !IsControlKeyDown())
        m_owner.MakeSelectedDefault();
    else if (key == VK_SPACE)
        m_owner.ShowStoredSetting();
    else
        CInfoListBox::OnKeyDown(key, repeatCount, flags);
}
