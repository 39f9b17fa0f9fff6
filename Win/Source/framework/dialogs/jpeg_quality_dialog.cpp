/*
 * Lets the user pick one of six JPEG qualities, or skips the question when the answer is settled
 * or unwanted. AskJpegQuality decides whether to ask, and the dialog translates between qualities
 * and list positions through kQualities. The wish to be asked only with Alt is shared by all
 * dialogs of the process and outlives each of them.
 */
#include "Win/Source/framework/dialogs/jpeg_quality_dialog.h"

#include <algorithm>
#include <array>

#include "Win/Cross/Source/windows/main_windows.h"
#include "Win/Cross/Source/windows/window_helpers.h"
#include "Win/Source/framework/controls/dialog_items.h"

namespace {

constexpr UINT kTemplate = 505;
constexpr UINT kQualityList = 2082;
constexpr UINT kOnlyWithAlt = 2095;
constexpr UINT kReplacesInks = 2096;
constexpr std::int32_t kFirstQualityString = 47071;

// In the order of the list.
constexpr std::array kQualities{JpegQuality::kMinimum, JpegQuality::kLow,     JpegQuality::kNormal,
                                JpegQuality::kHigh,    JpegQuality::kMaximum, JpegQuality::kLossless};
// Must stay the position of kNormal in kQualities.
constexpr int kNormalEntry = 2;

bool shownOnlyWithAlt = false;

}  // namespace

CJpegQualityDialog::CJpegQualityDialog(CWnd* parent) : CThemeDialog(kTemplate, parent) {}

bool CJpegQualityDialog::IsShownOnlyWithAlt() {
    return shownOnlyWithAlt;
}

const MessageMap& CJpegQualityDialog::GetMessageMap() const {
    static const MessageMap map(CThemeDialog::GetMessageMap(),
                                {On::Clicked(kOnlyWithAlt, &CJpegQualityDialog::OnOnlyWithAlt)});
    return map;
}

bool CJpegQualityDialog::OnInitDialog() {
    m_qualityList.SubclassDlgItem(kQualityList, this);
    m_qualityList.SyncMenu(kFirstQualityString);
    const auto found = std::ranges::find(kQualities, m_quality);
    // The position found is the list entry: kHigh gives 3. A quality outside the table selects
    // entry 2.
    m_qualityList.SetCurSel(found == kQualities.end() ? kNormalEntry
                                                      : static_cast<int>(found - kQualities.begin()));
    DlgItemSetCheck(this, kOnlyWithAlt, shownOnlyWithAlt);
    if (m_replacesInks) GetDlgItem(kReplacesInks)->ShowWindow(SW_SHOW);
    return CThemeDialog::OnInitDialog();
}

// Takes effect with the click, so the wish remains even if the dialog is then cancelled.
void CJpegQualityDialog::OnOnlyWithAlt() {
    shownOnlyWithAlt = DlgItemGetCheck(this, kOnlyWithAlt);
}

void CJpegQualityDialog::OnOK() {
    // With nothing selected the index is -1, which becomes a huge unsigned number, fails the range
    // test and gives the normal quality.
    const auto entry = static_cast<std::size_t>(m_qualityList.GetCurSel());
    m_quality = entry < kQualities.size() ? kQualities[entry] : JpegQuality::kNormal;
    CThemeDialog::OnOK();
}

std::optional<JpegOptions> AskJpegQuality(const JpegOptions& proposed, bool isCmyk, CWnd* parent) {
    // Two cases skip the dialog: a quality that compares below kNotChosen, or the wish for Alt
    // while the key is up and the image isn't CMYK. A proposal below kMinimum is then replaced by
    // the normal quality.
    if (proposed.quality < JpegQuality::kNotChosen || (shownOnlyWithAlt && !isCmyk && !IsAltKeyDown()))
        return proposed.quality >= JpegQuality::kMinimum ? proposed : JpegOptions{JpegQuality::kNormal};
    CJpegQualityDialog dialog(parent);
    dialog.SetQuality(proposed.quality);
    dialog.SetReplacesInks(isCmyk);
    if (DoModalWithAppDisabled(&dialog) != IDOK) return std::nullopt;
    return JpegOptions{dialog.GetQuality()};
}
