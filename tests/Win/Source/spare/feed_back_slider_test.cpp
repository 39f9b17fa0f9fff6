/*
 * Checks which calls a slider makes on its page for different indices. The page appends one word
 * per call to a single string, so a comparison covers the calls and their order.
 */
#include "Win/Source/spare/compact_sheet/feed_back_slider_ctrl.h"
#include "tests/support/dialog_user.h"

namespace {

using Index = CFeedBackSliderCtrl::Index;

struct CorrectionsPage : CDialog, CFeedBackSliderCtrl::Page {
    void SetAdjusting(bool adjusting) override { calls += adjusting ? "adjust " : "done "; }
    void BeginCurveChange(Index) override { calls += "curve "; }
    void OnContrastChange() override { calls += "contrast"; }
    void OnBrightnessChange() override { calls += "brightness"; }
    void OnSliderKeyDown(UINT, UINT, UINT) override { calls += "down "; }
    void OnSliderKeyUp(UINT, UINT, UINT) override { calls += "up "; }
    std::string calls;
};

TEST(FeedBackSlider, TellsItsPageWhatItsIndexNeeds) {
    user::AddResources(R"(
        60111 DIALOG 0, 0, 120, 30
        BEGIN
            CONTROL "", 12, "msctls_trackbar32", WS_TABSTOP, 8, 8, 60, 13
        END)");
    // The click gives curve, adjust and done, the key press down and up, and NotifyParentPage the
    // last word. Saturation has no curve and no last word, and None reports only the keys. The
    // blank at the end stays where no last word follows.
    const std::pair<Index, const char*> cases[] = {
        {Index::Contrast, "curve adjust done down up contrast"},
        {Index::Brightness, "curve adjust done down up brightness"},
        {Index::Saturation, "adjust done down up "},
        {Index::None, "down up "}};
    for (const auto& [index, calls] : cases) {
        CorrectionsPage page;
        CFeedBackSliderCtrl slider(index);
        ASSERT_TRUE(page.Create(60111) && slider.SubclassDlgItem(12, &page));
        page.ShowWindow(SW_SHOW);
        user::Click(page, 12);
        user::Press(page, 12, Qt::Key_Right);
        slider.NotifyParentPage();
        EXPECT_EQ(page.calls, calls);
    }
}

}  // namespace
