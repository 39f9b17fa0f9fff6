/*
 * Notes some files in a temporary folder as unfinished, lets RemoveUnfinishedFiles run twice and
 * checks which of them are gone. The configuration folder is set inside the same temporary folder
 * first, so the run does not touch the user's own.
 */
#include "Win/Cross/Source/files/unfinished_files.h"

#include <gtest/gtest.h>

#include "tests/platform/base/temporary_folder.h"

TEST(UnfinishedFiles, TheNextStartRemovesWhatACrashLeft) {
    const TemporaryFolder folder;
    setenv("XDG_CONFIG_HOME", folder.Host("config").c_str(), 1);
    const std::string cutOff = std::string(8, '\0') + "samples";
    folder.Write("Image 001.qvx", cutOff);
    folder.Write("Image 002.qvx", "");
    folder.Write("Image 003.qvx", "MM\0*whole");
    folder.Write("Image 004.qvx", cutOff);
    // Cut off like the first image but not noted in the loop below, so it has to stay.
    folder.Write("Image 005.qvx", cutOff);
    folder.Write(".converted-48.tmp", "MM\0*whole");
    for (const char* name : {"Image 001.qvx", "Image 002.qvx", "Image 003.qvx", "Image 004.qvx",
                             "gone\\a.qvx", ".converted-48.tmp"})
        NoteUnfinishedFile(folder.Program(name));
    ForgetUnfinishedFile(folder.Program("Image 004.qvx"));

    RemoveUnfinishedFiles();
    EXPECT_FALSE(folder.Has("Image 001.qvx") || folder.Has("Image 002.qvx"));
    EXPECT_FALSE(folder.Has(".converted-48.tmp"));
    EXPECT_TRUE(folder.Has("Image 003.qvx") && folder.Has("Image 004.qvx") && folder.Has("Image 005.qvx"));

    // Nothing is known against a new file of an old name. The disk that was away has come back.
    folder.Write("Image 001.qvx", cutOff);
    std::filesystem::create_directory(folder.Host("gone"));
    // This name was noted while its folder was missing, so the first removal had to keep the note
    // for the second.
    folder.Write("gone/a.qvx", cutOff);
    RemoveUnfinishedFiles();
    EXPECT_TRUE(folder.Has("Image 001.qvx"));
    EXPECT_FALSE(folder.Has("gone/a.qvx"));
    unsetenv("XDG_CONFIG_HOME");
}
