#include "Win/Source/browser/modify_selected_dialog.h"

#include "Win/Cross/Source/files/stream_factory_pc.h"
#include "Win/Cross/Source/settings/preferences_pc.h"
#include "Win/Source/browser/thumbnail_handler_pc.h"
#include "engine/capture/browser/thumbnail_job_options.h"
#include "engine/rawfiles/capture_file/raw_image_file.h"
#include "platform/window/desktop.h"
#include "tests/support/dialog_user.h"

namespace {

using testing::ElementsAre;

enum : UINT {
    kScope = 2067,
    kCount = 1678,
    kAddSetting = 1815,
    kSettingName = 1818,
    kRenameButton = 1687,
    kRename = 1011,
    kNewName = 1821,
    kIptc = 1014,
    kNeutralize = 1012,
    kNeutralization = 2071,
    kProcess = 1013,
};

class ModifyDialog : public testing::Test {
protected:
    static void SetUpTestSuite() { CreateStreamFactory(); }

    ModifyDialog() {
        for (int i = 0; i < 3; ++i)
            m_handler.AddImage(std::make_unique<CRawImageFile>());
        m_handler.RebuildVisibleList();
        // Presets already in the preferences would shift the list entries that the tests choose by
        // position. Removing index 0 until none is left empties the list.
        while (m_preferences.GetNeutralizationCount() > 0)
            m_preferences.RemoveNeutralization(0);
        m_options.m_bNeutralise = false;
    }

    int Run(std::function<void(CDialog&)> act, bool hasGains = false) {
        CNewModifySelectedDialog dialog({m_handler, m_options, m_preferences, nullptr, hasGains}, nullptr);
        // The callback must be queued first, because DoModal doesn't return until the callback has
        // closed the dialog.
        user::InNextDialog(std::move(act));
        return dialog.DoModal();
    }

    CThumbnailHandlerPC m_handler{nullptr};
    CThumbnailJobOptions m_options;
    CPreferencesPC m_preferences;
    user::Boxes m_boxes;
};

TEST_F(ModifyDialog, NeedsImagesAndAChangeAndCancelKeepsOnlyTheLayout) {
    m_options.m_bCanProcess = true;
    Run([](CDialog& dialog) {
        user::SavePicture(dialog, "modify_closed");
        // OK needs both a change and at least one image. Here there is a change but the count is
        // 0; scope entry 0 brings 3 images, and clicking the box again takes the change away.
        user::Click(dialog, kProcess);
        EXPECT_EQ(dialog.GetDlgItemText(kCount), "0");
        EXPECT_FALSE(DlgItemIsEnabled(&dialog, IDOK));
        user::Choose(dialog, kScope, 0);
        EXPECT_EQ(dialog.GetDlgItemText(kCount), "3");
        EXPECT_TRUE(DlgItemIsEnabled(&dialog, IDOK));
        user::Click(dialog, kProcess);
        EXPECT_FALSE(DlgItemIsEnabled(&dialog, IDOK));
        user::Click(dialog, kRename);
        // A name made of a space alone counts as no name, so OK goes off again.
        for (const auto& [name, isOne] : {std::pair("Lake", true), {" ", false}}) {
            dialog.SetDlgItemText(kNewName, name);
            EXPECT_EQ(DlgItemIsEnabled(&dialog, IDOK), isOne) << name;
        }
        // The sections have opened by themselves, to show the name that is needed, and the texts of the last
        // job.
        user::Click(dialog, kIptc);
        user::Click(dialog, IDCANCEL);
    });
    EXPECT_FALSE(m_options.m_bRename);
    EXPECT_EQ(m_options.m_JobScope, JobScope::kSelected);
    EXPECT_THAT(m_options.m_GroupOpen, ElementsAre(false, true, true, true, true));
}

TEST_F(ModifyDialog, StaysOnTheScreenWhenASectionOpens) {
    const auto moveToBottom = [](CDialog& dialog) {
        const CRect screen = MonitorFromWindow(&dialog).workArea;
        const CSize size = dialog.GetWindowRect().Size();
        // The dialog is left 5 pixels above the bottom of the work area. The check below that it
        // grows by more than 5 proves that it would have run off the screen had it not moved.
        dialog.MoveWindow(CRect({50, screen.bottom - size.cy - 5}, size));
        return screen.bottom;
    };
    Run([&](CDialog& dialog) {
        const int bottom = moveToBottom(dialog);
        const int height = dialog.GetWindowRect().Height();
        user::Click(dialog, kRenameButton);
        EXPECT_GT(dialog.GetWindowRect().Height(), height + 5);
        EXPECT_LE(dialog.GetWindowRect().bottom, bottom);
        // The first run closes at the bottom with the section shut. The second starts with
        // sections open, so a position carried over from the first would be too low for the taller
        // dialog.
        user::Click(dialog, kRenameButton);
        moveToBottom(dialog);
        user::Click(dialog, IDCANCEL);
    });
    m_options.m_GroupOpen = {true, true, true};
    Run([&](CDialog& dialog) {
        EXPECT_LE(dialog.GetWindowRect().bottom, MonitorFromWindow(&dialog).workArea.bottom);
        user::Click(dialog, IDCANCEL);
    });
}

TEST_F(ModifyDialog, StoresEveryChange) {
    m_preferences.AddNeutralization(CNeutralization("Daylight", true, 2, 1, 1.5));
    m_preferences.AddNeutralization(CNeutralization("Studio", true, 1.25, 1, 3));
    m_options.m_JobScope = JobScope::kNamedFile;
    m_options.m_ScopeFile.SetName("Capture0042.qvx");
    m_options.m_bCanNeutralise = m_options.m_bCanUnprocess = true;
    m_options.m_GroupOpen = {true, true, true};
    m_options.m_Keywords = {"sea", "boat", "harbour"};
    const int result = Run([](CDialog& dialog) {
        // Each change is switched on first, so that its fields count when OK stores them.
        for (const UINT id : {kAddSetting, kRename, kIptc, kNeutralize, kProcess})
            user::Click(dialog, id);
        for (const auto& [id, text] :
             {std::pair(UINT{kNewName}, "Trip"), {1823, "70"}, {1662, "A. Author"}, {1663, "Studio A"}})
            dialog.SetDlgItemText(id, text);
        // Index 1 is "boat". Removing it and adding "dusk" turns sea, boat, harbour into sea,
        // harbour, dusk.
        DlgItemGetAs<CListBox>(&dialog, 1043)->SetSel(1);
        user::Click(dialog, 1865);
        // Queued before the click on 1864, since that click opens the dialog which asks for the
        // new keyword.
        user::InNextDialog([](CDialog& question) {
            question.SetDlgItemText(1005, "dusk");
            user::Click(question, IDOK);
        });
        user::Click(dialog, 1864);
        user::Choose(dialog, 2069, 2);
        // Entry 6 is "Studio", the second preset added. Its third gain of 3 is checked below,
        // where "Daylight" would give 1.5.
        user::Choose(dialog, kNeutralization, 6);
        user::SavePicture(dialog, "modify_open");
        // The first name is refused with a message and the dialog stays open, so the loop can try
        // again. The second holds the same signs in its middle and is accepted, which closes the
        // dialog.
        for (const char* name : {"=== Header ===", "a === b"}) {
            dialog.SetDlgItemText(kSettingName, name);
            user::Click(dialog, IDOK);
        }
    });
    ASSERT_EQ(result, IDOK);
    EXPECT_THAT(m_boxes.texts, ElementsAre("Illegal setting name."));
    EXPECT_TRUE(m_options.m_bApplySetting && m_options.m_bRename && m_options.m_bApplyIPTC &&
                m_options.m_bNeutralise);
    EXPECT_EQ(m_options.m_SettingName, "a === b");
    EXPECT_EQ(m_options.m_SettingMode, JobSettingMode::kUpdateDefault);
    EXPECT_EQ(m_options.m_RenameBase, "Trip");
    EXPECT_EQ(m_options.m_RenameCounter, 70);
    EXPECT_EQ(m_options.m_Byline, "A. Author");
    EXPECT_EQ(m_options.m_RightsNotice, "Studio A");
    EXPECT_THAT(m_options.m_Keywords, ElementsAre("sea", "harbour", "dusk"));
    ASSERT_NE(m_options.m_pNeutralisation, nullptr);
    EXPECT_EQ(m_options.m_pNeutralisation->GetGain(2), 3);
    // The box clicked is the same kProcess as in the first test, but here the options allow
    // unprocessing.
    EXPECT_EQ(m_options.m_Processing, JobProcessing::kUnprocess);
    EXPECT_EQ(m_options.m_JobScope, JobScope::kNamedFile);
}

TEST_F(ModifyDialog, DeletesTheRememberedPresetAfterAsking) {
    m_preferences.AddNeutralization(CNeutralization("Daylight", true, 2, 1, 1.5));
    m_options.m_bNeutralise = m_options.m_bCanNeutralise = true;
    Run([this](CDialog& dialog) {
        // After No the preset must still be there and be selected again, which the second pass
        // checks before it answers Yes.
        for (const int answer : {IDNO, IDYES}) {
            EXPECT_EQ(DlgItemGetSelectedText(&dialog, kNeutralization), "Daylight");
            m_boxes.answer = answer;
            user::Choose(dialog, kNeutralization, 1);
        }
        // With the last preset gone, the selection falls to another entry and the list is
        // disabled.
        EXPECT_EQ(DlgItemGetCurSel(&dialog, kNeutralization), 3);
        EXPECT_FALSE(DlgItemIsEnabled(&dialog, kNeutralization));
        user::Click(dialog, IDCANCEL);
    });
    EXPECT_EQ(m_boxes.texts.back(), "Do you really want to delete neutralization:\nDaylight");
    // The deletion takes effect at once in the preferences, so Cancel doesn't bring the preset
    // back.
    EXPECT_EQ(m_preferences.GetNeutralizationCount(), 0);
}

}  // namespace
