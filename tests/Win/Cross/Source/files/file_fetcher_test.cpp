/*
 * Small trees of files are built in a temporary folder, then listed, counted, copied and removed,
 * with the disk checked afterwards. A fetcher gathers files and folders in FetchFiles, and its
 * getters answer from that result, so the call must come first. Paths go in with backslashes,
 * while the helpers that look at the disk directly take forward slashes.
 */
#include "Win/Cross/Source/files/file_fetcher.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "platform/base/file_system.h"
#include "tests/platform/base/temporary_folder.h"

namespace {

using testing::ElementsAre;

class FileFetcherTest : public testing::Test {
protected:
    // Makes the files, and the folders that they need.
    void Make(const std::vector<std::string>& files) {
        // A name that ends in a slash yields a folder alone. Each file holds its own name as text,
        // which lets the copy test tell where a file came from.
        for (const std::string& file : files) {
            std::filesystem::create_directories(std::filesystem::path(m_folder.Host(file)).parent_path());
            if (!file.ends_with('/')) m_folder.Write(file, file);
        }
    }
    std::string Path(const char* name) const { return m_folder.Program(name).String(); }

    // Names below the test's folder.
    std::vector<std::string> Fetch(CFileFetcher::Extensions extensions, std::int32_t depth) {
        CFileFetcher fetcher(Path("root"), std::move(extensions), depth);
        std::vector<std::string> names;
        for (const std::string& file : fetcher.FetchFiles())
            names.push_back(file.substr(Path("root\\").size()));
        // Kept as a side effect, so a check of m_folderCount refers to the latest Fetch.
        m_folderCount = fetcher.GetFolderCount();
        return names;
    }

    TemporaryFolder m_folder;
    std::int32_t m_folderCount = 0;
};

TEST_F(FileFetcherTest, ListsByExtensionAndDepth) {
    Make({"root/a.TIF", "root/b.jpg", "root/c", "root/d.tiff", "root/one/e.tif", "root/one/two/f.tif"});
    // Extensions match whole and without regard to case: a.TIF is taken for "tif", d.tiff is not.
    EXPECT_THAT(Fetch({"tif", "jpg"}, 0), ElementsAre("a.TIF", "b.jpg"));
    // At depth 0 the folder "one" is counted although its files aren't listed.
    EXPECT_EQ(m_folderCount, 1);
    // An empty list of extensions takes every file, including c, which has none.
    EXPECT_EQ(Fetch({}, 0).size(), 4u);
    EXPECT_THAT(Fetch({"tif"}, 1), ElementsAre("a.TIF", "one\\e.tif"));
    EXPECT_EQ(Fetch({"*"}, CFileFetcher::kAnyDepth).size(), 6u);
    EXPECT_EQ(m_folderCount, 2);
    EXPECT_EQ(CountFilesInTree(Path("root")), 6);
    EXPECT_EQ(CountFoldersInTree(Path("root")), 2);
    EXPECT_EQ(CountFilesInTree(Path("missing")), 0);
    EXPECT_EQ(CountFilesInTree(""), 0);

    CFileFetcher fetcher(Path("root"));
    fetcher.FetchFiles();
    EXPECT_EQ(fetcher.GetFolder(0), Path("root\\one\\"));
    EXPECT_EQ(fetcher.GetFolder(0, true), "one");
    EXPECT_EQ(fetcher.GetFile(99), "");
}

TEST_F(FileFetcherTest, FindsTheFoldersOfDevices) {
    Make({"root/s 1234/", "root/C 200/", "root/Sx/", "root/Camera/"});
    CLumiVistaDirFetcher fetcher(Path("root"));
    fetcher.FetchFiles();
    // A letter, a space and digits make a device name, in upper or lower case; Sx and Camera don't
    // fit. The result isn't in order of creation.
    ASSERT_EQ(fetcher.GetFolderCount(), 2);
    EXPECT_EQ(fetcher.GetFolder(0, true), "C 200");
    EXPECT_EQ(fetcher.GetFolder(1, true), "s 1234");
}

TEST_F(FileFetcherTest, RemovesATreeButNothingBehindLinks) {
    Make({"root/a.txt", "root/one/two/b.txt", "other/kept.txt"});
    // A read-only file must not stop the removal, and the link must go without being followed into
    // the other folder.
    SetFileReadOnly(Path("root\\a.txt"), true);
    std::filesystem::create_directory_symlink(m_folder.Host("other"), m_folder.Host("root/link"));
    EXPECT_EQ(RemoveFolderTree(Path("root")), 0);
    EXPECT_FALSE(m_folder.Has("root"));
    EXPECT_TRUE(m_folder.Has("other/kept.txt"));
    // The root is gone by now, so a missing folder gives -1, just like an empty path.
    EXPECT_EQ(RemoveFolderTree(Path("root")), -1);
    EXPECT_EQ(RemoveFolderTree(""), -1);
}

TEST_F(FileFetcherTest, RemovesFoldersOfOneName) {
    Make({"cvs/root/a/CVS/Entries", "cvs/root/a/b.txt", "cvs/root/CVS.txt"});
    // The "cvs" above the root and the file CVS.txt are there to be spared. The log names a
    // folder's contents before the folder, the order in which they have to be removed.
    CRemoveDirectoryByName remover(Path("cvs\\root"), "CVS");
    EXPECT_EQ(remover.Remove(), 0);
    EXPECT_FALSE(m_folder.Has("cvs/root/a/CVS"));
    EXPECT_TRUE(m_folder.Has("cvs/root/a/b.txt"));
    EXPECT_TRUE(m_folder.Has("cvs/root/CVS.txt"));
    EXPECT_EQ(remover.GetRemovalLog(), "Removed following CVS directories:\r\n" +
                                           Path("cvs\\root\\a\\CVS\\Entries") + "\r\n" +
                                           Path("cvs\\root\\a\\CVS\\") + "\r\n");
}

TEST_F(FileFetcherTest, KnowsWhatLiesInside) {
    EXPECT_TRUE(IsFolderInside("C:\\Data\\Sub", "C:\\Data"));
    EXPECT_TRUE(IsFolderInside("C:\\Data\\", "C:\\Data"));
    // "C:\Database" begins with the text "C:\Data", so a match must also end at a separator.
    EXPECT_FALSE(IsFolderInside("C:\\Database", "C:\\Data"));
    EXPECT_FALSE(IsFolderInside("C:\\Other\\Data", "C:\\Data"));
}

TEST_F(FileFetcherTest, CopiesWhatIsNotThere) {
    Make({"root/a.txt", "root/one/two/b.txt", "target/a.txt"});
    m_folder.Write("target/a.txt", "old");
    std::vector<double> percents;
    CopyFolderContents(Path("root"), Path("target"), [&](double percent) { percents.push_back(percent); });
    EXPECT_EQ(m_folder.Read("target/a.txt"), "old");
    EXPECT_EQ(m_folder.Read("target/one/two/b.txt"), "root/one/two/b.txt");
    // Two files and two folders make four entries of 25 percent each, after a first call with 0.
    // The file that was already there counts as well, though it isn't copied.
    EXPECT_THAT(percents, ElementsAre(0, 25, 50, 75, 100));

    // A target inside the source would be copied into itself, so it is refused before any folder
    // is made.
    EXPECT_FALSE(CopyFolderContents(Path("root"), Path("root\\one\\copy")));
    EXPECT_FALSE(m_folder.Has("root/one/copy"));
}

TEST_F(FileFetcherTest, TellsWhetherAFolderMayBeRemovedAfterItsCopy) {
    Make({"old/a.txt", "file"});
    EXPECT_TRUE(CopyFolderContents(Path("old"), Path("not\\yet\\there")));
    EXPECT_TRUE(m_folder.Has("not/yet/there/a.txt"));
    // A plain file stands where a folder is needed, so the copy fails and the source has to stay.
    EXPECT_FALSE(CopyFolderContents(Path("old"), Path("file\\there")));
    EXPECT_FALSE(CopyFolderContents(Path("missing"), Path("new")));
    EXPECT_FALSE(m_folder.Has("new"));
}

}  // namespace
