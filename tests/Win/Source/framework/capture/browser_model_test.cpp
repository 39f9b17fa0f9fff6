#include <filesystem>

#include "tests/Win/Source/framework/capture/flow_fixture.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class BrowserModelTest : public FlowFixture {
protected:
    void MakeFiles(std::initializer_list<const char*> names) {
        const CFileSpec scan = Scan();
        for (const char* name : names)
            std::filesystem::copy_file(folder.Host(scan.GetName()), folder.Host(name));
        flow->RemoveFile(scan);
    }
    void ReadFolder() {
        browser.ClearPresentFlags();
        Finish(flow->QueueReadDirectory(browser.GetCurrentFolder(), browser));
    }
    static std::vector<std::string> GetNames(const CThumbnailHandler& model) {
        std::vector<std::string> names;
        for (int i = 0; const CRawImageFile* image = model.GetImage(i); ++i)
            names.push_back(image->GetBaseName());
        return names;
    }
};

TEST_F(BrowserModelTest, ReadingAgainKeepsWhatHasNotChanged) {
    MakeFiles({"kept.qvx", "changed.qvx", "gone.qvx", "other.tif"});
    folder.Write("junk.qvx", "no picture");
    folder.Write("empty.qvx", "");
    ReadFolder();
    ASSERT_THAT(GetNames(browser), ElementsAre("changed", "gone", "kept"));

    browser.SetSelected(CThumbnailHandler::kAllImages, true);
    browser.BuildWorkList(JobScope::kSelected);
    browser.infoWindowUpdates.clear();
    std::filesystem::rename(folder.Host("gone.qvx"), folder.Host("new.qvx"));
    std::filesystem::last_write_time(folder.Host("changed.qvx"),
                                     std::filesystem::file_time_type::clock::now() + std::chrono::hours(1));
    ReadFolder();
    EXPECT_THAT(GetNames(browser), ElementsAre("changed", "kept", "new"));
    EXPECT_EQ(browser.CountSelected(), 1);
    EXPECT_EQ(browser.GetFirstSelectedIndex(), 1);
    EXPECT_THAT(browser.GetWorkList(), IsEmpty());
    EXPECT_THAT(browser.infoWindowUpdates, testing::UnorderedElementsAre("changed.qvx", "gone.qvx"));
}

TEST_F(BrowserModelTest, TheModelMayChangeWhileItsFolderIsRead) {
    MakeFiles({"a.qvx", "b.qvx"});
    const std::uint32_t read = flow->QueueReadDirectory(browser.GetCurrentFolder(), browser);
    flow->GetTaskManager().PollTasks();
    browser.RefreshFile(File("a.qvx"), false, false);
    Finish(read);
    EXPECT_THAT(GetNames(browser), ElementsAre("a", "b"));

    browser.DeleteAllImages();
    const std::uint32_t outdated = flow->QueueReadDirectory(browser.GetCurrentFolder(), browser);
    browser.SetCurrentFolder(File("elsewhere\\"));
    Finish(outdated);
    EXPECT_THAT(GetNames(browser), IsEmpty());
}

TEST_F(BrowserModelTest, SortsStablyAndFilters) {
    MakeFiles({"b.qvx", "A.qvx", "a.qvx", "c.qvx"});
    int day = 20;
    for (const char* name : {"b.qvx", "A.qvx", "a.qvx", "c.qvx"}) {
        browser.AddFile(File(name), {});
        browser.FindImage(File(name))->SetCaptureDate(CDateTime(2030, 1, day--, 0, 0, 0));
    }
    EXPECT_TRUE(browser.SortList());
    EXPECT_FALSE(browser.SortList());
    EXPECT_THAT(GetNames(browser), ElementsAre("A", "a", "b", "c"));
    browser.SetSortDescending(true);
    browser.SortList();
    EXPECT_THAT(GetNames(browser), ElementsAre("c", "b", "A", "a"));
    browser.SetSortKey(SortKey::kDate);
    browser.SortList();
    EXPECT_THAT(GetNames(browser), ElementsAre("b", "A", "a", "c"));

    ASSERT_TRUE(flow->OpenImage(File("c.qvx")));
    browser.SetSelected(3, true);
    EXPECT_EQ(browser.ToggleApproval(), 1);
    EXPECT_THAT(events, ElementsAre(CaptureEvent::kApprovalChanged));
    EXPECT_TRUE(CRawImageFile(File("c.qvx")).IsApproved());
    browser.SetApprovedFirst(true);
    browser.SortList();
    EXPECT_EQ(GetNames(browser).front(), "c");

    browser.StepCurrentImage(true);
    EXPECT_TRUE(flow->IsCurrentImage(File("b.qvx")));
    browser.SetFilterText("B");
    EXPECT_THAT(GetNames(browser), ElementsAre("b"));
}

TEST_F(BrowserModelTest, TheBankHidesWhatTheFolderHolds) {
    MakeFiles({"here.qvx", "there.qvx"});
    PlainBrowser bank;
    bank.SetBankHandler(true);
    bank.SetCaptureFlow(&*flow);
    bank.AddFile(File("here.qvx"), {});
    bank.AddFile(File("there.qvx"), {});
    browser.AddFile(File("here.qvx"), {});
    bank.GetImage(0)->SetCaptureIdentity(77);
    browser.GetImage(0)->SetCaptureIdentity(77);
    bank.RebuildVisibleList();
    EXPECT_THAT(GetNames(bank), ElementsAre("there"));
    bank.SetShowAllBankImages(true);
    bank.RebuildVisibleList();
    EXPECT_EQ(bank.GetImageCount(), 2);
}

TEST_F(BrowserModelTest, IdleTimeFillsTheThumbnailCache) {
    MakeFiles({"1.qvx", "2.qvx", "3.qvx", "4.qvx", "5.qvx", "6.qvx", "7.qvx"});
    ReadFolder();
    folder.Write("2.qvx", "damaged since");
    EXPECT_TRUE(browser.QueueThumbnailReads(2));
    do {
        flow->PollTasks();
    } while (flow->GetTaskManager().HasOpenTasks());
    for (int i = 0; i < 7; ++i) {
        EXPECT_EQ(browser.GetImage(i)->IsThumbnailCached(), i != 1) << i;
        EXPECT_EQ(browser.GetImage(i)->IsThumbnailRequested(), i == 1) << i;
    }
    EXPECT_EQ(browser.DeleteTasks(), 8);
}

}  // namespace
