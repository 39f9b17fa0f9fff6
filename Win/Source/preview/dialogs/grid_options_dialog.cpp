/*
 * Runs the grid dialog and keeps its spacing in pixels in the user's ini file. The constructor
 * brings the start values into range and OnInitDialog puts them into the controls. A step is taken
 * over when its field loses the focus, the line count not before OK. OnOK writes to the shared
 * GetGridPixels() once the fields have passed, so a cancelled dialog leaves the spacing as it was.
 * The line count and the colour go back through the getters instead.
 */
#include "Win/Source/preview/dialogs/grid_options_dialog.h"

#include <algorithm>

#include "Win/Cross/Source/settings/ini_file.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/framework/controls/dialog_items.h"
#include "Win/Source/framework/windows/value_checks.h"
#include "Win/Source/preview/view/preview_grid.h"
#include "common/scoped_value.h"
#include "platform/window/controls/notifications.h"
#include "platform/window/dialogs/colour_dialog.h"
#include "platform/window/dialogs/data_exchange.h"
#include "platform/window/drawing/dc.h"

namespace {

constexpr UINT kTemplate = 273;
constexpr UINT kUnit = 2108;
constexpr UINT kLinesLabel = 2109, kLines = 2032, kLinesSpin = 2114;
constexpr UINT kXLabel = 2112, kX = 2110, kXSpin = 2115;
constexpr UINT kYLabel = 2111, kY = 1006, kYSpin = 1052;
constexpr UINT kColorButton = 1297, kSwatch = 1001;
constexpr UINT kNote = 2116;
constexpr std::int32_t kFirstUnitName = 58000;
constexpr int kPixelsItem = 1;
constexpr int kFewestLines = 2;
constexpr int kMostLines = 30;
// Also the base for m_largestStep: the constructor keeps that at 9 or more, so that the range of a
// step is never empty or reversed, even for a tiny picture.
constexpr int kSmallestStep = 8;

struct IniKey {
    const char* section;
    const char* key;
};
constexpr IniKey kUsedKey{"UseXYGridPixelsKeySection", "UseXYGridPixelsKey"};
constexpr IniKey kXKey{"XGridPixelsKeySection", "XGridPixelsKey"};
constexpr IniKey kYKey{"YGridPixelsKeySection", "YGridPixelsKey"};

}  // namespace

CGridOptionsDialog::CGridOptionsDialog(int lines, COLORREF colour, CSize largestStep, CWnd* parent)
    : CThemeDialog(kTemplate, parent),
      m_lines(std::max(lines, kFewestLines)),
      m_colour(colour),
      m_largestStep(std::max(largestStep.cx, kSmallestStep + 1),
                    std::max(largestStep.cy, kSmallestStep + 1)) {
    // The picture may have become smaller since a step was stored.
    const auto firstStep = [this](int stored, int largest) {
        // Without a stored step the lines are spread evenly: 5 lines and a largest step of 600
        // give 600 / 6 = 100. A stored 900 comes down to 600, and a stored 3 goes up to 8.
        return std::clamp(stored > 0 ? stored : largest / (m_lines + 1), kSmallestStep, largest);
    };
    m_step =
        CSize(firstStep(GetGridPixels().x, m_largestStep.cx), firstStep(GetGridPixels().y, m_largestStep.cy));
}

const MessageMap& CGridOptionsDialog::GetMessageMap() const {
    static const MessageMap map(CThemeDialog::GetMessageMap(),
                                {
                                    On::Control(CBN_SELCHANGE, kUnit, &CGridOptionsDialog::OnUnitChanged),
                                    On::Control(EN_KILLFOCUS, kX, &CGridOptionsDialog::CheckStep),
                                    On::Control(EN_KILLFOCUS, kY, &CGridOptionsDialog::CheckStep),
                                    On::Clicked(kColorButton, &CGridOptionsDialog::OnChooseColor),
                                });
    return map;
}

void CGridOptionsDialog::DoDataExchange(CDataExchange* exchange) {
    DDX_Text(exchange, kLines, m_lines);
    DDV_MinMaxInt(exchange, m_lines, kFewestLines, kMostLines);
}

bool CGridOptionsDialog::OnInitDialog() {
    DlgItemSetSpinRange(this, kLinesSpin, kFewestLines, kMostLines);
    DlgItemSetSpinRange(this, kXSpin, kSmallestStep, m_largestStep.cx);
    DlgItemSetSpinRange(this, kYSpin, kSmallestStep, m_largestStep.cy);
    CThemeDialog::OnInitDialog();
    m_unit.SubclassDlgItem(kUnit, this);
    m_unit.SyncMenu(kFirstUnitName);
    m_unit.SetCurSel(GetGridPixels().used ? kPixelsItem : 0);
    DlgItemSetIntText(this, kX, m_step.cx);
    DlgItemSetIntText(this, kY, m_step.cy);
    // SetCurSel sends no CBN_SELCHANGE, so the fields must be switched by hand here.
    OnUnitChanged();
    // Comes last, so that a loss of focus while the dialog is being set up checks nothing.
    m_checksSteps = true;
    return true;
}

void CGridOptionsDialog::OnUnitChanged() {
    const bool inPixels = m_unit.GetCurSel() == kPixelsItem;
    for (const UINT id : {kLinesLabel, kLines, kLinesSpin})
        DlgItemEnable(this, id, !inPixels);
    for (const UINT id : {kXLabel, kX, kXSpin, kYLabel, kY, kYSpin})
        DlgItemEnable(this, id, inPixels);
    DlgItemShow(this, kNote, inPixels);
}

bool CGridOptionsDialog::CheckStep(UINT id) {
    if (!m_checksSteps) return true;
    // A message about a wrong number takes the focus and so can send EN_KILLFOCUS again. The
    // nested call finds the flag off and returns true at once, instead of telling the user twice.
    const ScopedValue once(m_checksSteps, false);
    int& step = id == kX ? m_step.cx : m_step.cy;
    const int typed = DlgItemGetInt(this, id);
    const bool isValid =
        CheckValueRange(typed, kSmallestStep, id == kX ? m_largestStep.cx : m_largestStep.cy);
    if (isValid) step = typed;
    // Written back in both cases. With a range of 8 to 600, a typed 700 gives way to the former
    // step, which m_step still holds.
    DlgItemSetIntText(this, id, step);
    return isValid;
}

void CGridOptionsDialog::OnChooseColor() {
    CColorDialog::GetSavedCustomColors().fill(0);
    CColorDialog dialog(m_colour, CC_RGBINIT, this);
    if (dialog.DoModal() != IDOK) return;
    m_colour = dialog.GetColor();
    GetDlgItem(kSwatch)->Invalidate();
}

void CGridOptionsDialog::OnDrawItem(int id, DRAWITEMSTRUCT* item) {
    if (id == kSwatch) return item->pDC->FillSolidRect(item->rcItem, m_colour);
    CThemeDialog::OnDrawItem(id, item);
}

void CGridOptionsDialog::OnOK() {
    // Enter leaves the focus in its field, so the last typed number may not have been checked yet.
    // Both steps are checked in either unit, as both are stored; the first failure keeps the
    // dialog open.
    if (!CheckStep(kX) || !CheckStep(kY) || !UpdateData(true)) return;
    GetGridPixels() = {m_unit.GetCurSel() == kPixelsItem, m_step.cx, m_step.cy};
    EndDialog(IDOK);
}

void LoadGridSettings() {
    // Declared before the file object, so it is released after that one is destroyed.
    const CSingleLock lock(&IniFileLock, true);
    LTCIniFile file(CPreferencesPC::GetUserLinksIniPath().String());
    file.Load();
    // A missing key reads as 0. For a step the constructor takes that as nothing stored and
    // derives one from the line count.
    const auto read = [&](const IniKey& key) { return file.GetInt(key.section, key.key, 0); };
    GetGridPixels() = {read(kUsedKey) == 1, read(kXKey), read(kYKey)};
}

void SaveGridSettings() {
    const CSingleLock lock(&IniFileLock, true);
    LTCIniFile file(CPreferencesPC::GetUserLinksIniPath().String(), true);
    if (!file.Load()) return;
    file.SetInt(kUsedKey.section, kUsedKey.key, GetGridPixels().used);
    file.SetInt(kXKey.section, kXKey.key, GetGridPixels().x);
    file.SetInt(kYKey.section, kYKey.key, GetGridPixels().y);
}
