/*
 * Writes, lists and removes registry values that are kept in files below XDG_CONFIG_HOME, which
 * the fixture points into a temporary folder. Each test therefore starts with no stored values of
 * its own. Besides plain round trips, the tests cover two processes writing at once, folder values
 * that follow the environment, and a file with damaged text at its end.
 */
#include "platform/base/registry.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/base/error.h"
#include "tests/platform/base/temporary_folder.h"

class Settings : public testing::Test {
protected:
    Settings() { setenv("XDG_CONFIG_HOME", folder.Host("config").c_str(), 1); }
    ~Settings() override { unsetenv("XDG_CONFIG_HOME"); }

    TemporaryFolder folder;
};

using Registry = Settings;

TEST_F(Registry, KeepsEveryValueAsItWasWritten) {
    // Text without its closing zero, empty data and embedded zeros must come back byte for byte;
    // the explicit lengths keep the zeros in the strings. The odd name holds the brackets, quotes
    // and equals sign that the file itself uses as syntax.
    const RegistryValue values[] = {
        RegistryValue::Text("", "default"),
        RegistryValue::Text("Text", "C:\\a \"b\"\nü\xE9 ="),
        RegistryValue::Text("Lines", "a\r\nb"),
        {"No zero", REG_SZ, "abc"},
        {"Empty", REG_SZ, ""},
        {"Position", REG_BINARY, std::string("\0\xFF\x2C", 3)},
        {"Number", REG_DWORD, std::string("\1\0\0\0", 4)},
        {"List", REG_MULTI_SZ, std::string("a\0b\0\0", 5)},
        {"[odd] = \"name\"", REG_EXPAND_SZ, std::string("%HOME%\0", 7)},
    };
    for (const RegistryValue& value : values)
        ASSERT_TRUE(WriteRegistryValue(HKEY_CURRENT_USER, "Software\\Own Key\\", value)) << value.name;
    // Looks up with other case and without the trailing backslash, yet expects the name as it was
    // first spelled.
    for (const RegistryValue& value : values) {
        RegistryValue read;
        ASSERT_TRUE(
            ReadRegistryValue(HKEY_CURRENT_USER, "SOFTWARE\\own key", CString(value.name).MakeUpper(), read));
        EXPECT_EQ(read.name, value.name);
        EXPECT_EQ(read.type, value.type) << value.name;
        EXPECT_EQ(read.data, value.data) << value.name;
    }
    RegistryValue value;
    EXPECT_FALSE(ReadRegistryValue(HKEY_LOCAL_MACHINE, "Software\\Own Key", "Text", value));
    EXPECT_EQ(GetLastError(), 2u);
}

TEST_F(Registry, ListsAndRemovesTrees) {
    // A and B are never written themselves and exist through their subkeys. The last key joins the
    // first one's B despite its small b, so A lists just B and B 2.
    for (const char* key : {"A\\B\\C", "A\\B 2", "AB", "A\\b\\D"})
        WriteRegistryValue(HKEY_CLASSES_ROOT, key, RegistryValue::Text("v", "x"));
    RegistryKeyContents contents;
    EXPECT_TRUE(ReadRegistryKey(HKEY_CLASSES_ROOT, "", contents));
    EXPECT_THAT(contents.keys, testing::UnorderedElementsAre("A", "AB"));
    // The same object is used again: a listing must replace the earlier names, not add to them.
    EXPECT_TRUE(ReadRegistryKey(HKEY_CLASSES_ROOT, "a", contents));
    EXPECT_THAT(contents.keys, testing::UnorderedElementsAre("B", "B 2"));
    EXPECT_TRUE(contents.values.empty());

    // Takes C and D along, but must spare B 2, which merely begins with the same letters.
    EXPECT_TRUE(RemoveRegistryKey(HKEY_CLASSES_ROOT, "A\\B"));
    EXPECT_FALSE(RemoveRegistryKey(HKEY_CLASSES_ROOT, "A\\B"));
    EXPECT_FALSE(ReadRegistryKey(HKEY_CLASSES_ROOT, "A\\B\\C", contents));
    EXPECT_TRUE(ReadRegistryKey(HKEY_CLASSES_ROOT, "A\\B 2", contents));
    EXPECT_TRUE(RemoveRegistryValue(HKEY_CLASSES_ROOT, "A\\B 2", "V"));
    EXPECT_FALSE(RemoveRegistryValue(HKEY_CLASSES_ROOT, "A\\B 2", "V"));
}

TEST_F(Registry, TwoProcessesLoseNothing) {
    constexpr int count = 50;
    const auto write = [](const std::string& prefix) {
        for (int number = 0; number < count; ++number)
            WriteRegistryValue(HKEY_CURRENT_USER, "Shared",
                               RegistryValue::Text(prefix + std::to_string(number), "x"));
    };
    // Both processes change the same key. If one wrote back a state read before the other's
    // change, fewer than 50 + 50 values would remain.
    const pid_t child = fork();
    if (child == 0) {
        write("child");
        // Leaves without destructors, so the child neither removes the shared folder nor runs on
        // through the test.
        _exit(0);
    }
    write("parent");
    waitpid(child, nullptr, 0);
    RegistryKeyContents contents;
    ReadRegistryKey(HKEY_CURRENT_USER, "Shared", contents);
    EXPECT_EQ(contents.values.size(), 2u * count);
}

TEST_F(Registry, KnowsTheUsersFoldersWhereverTheyAre) {
    constexpr const char* key = "Software\\MicroSoft\\Windows\\CurrentVersion\\Explorer\\Shell Folders";
    RegistryValue value;
    ASSERT_TRUE(ReadRegistryValue(HKEY_CURRENT_USER, key, "AppData", value));
    EXPECT_EQ(value.GetText(), folder.Program("config"));
    // Storing a neighbouring value in this key must not freeze AppData, which has to follow the
    // variable after the move. The stored value moves along with the folder.
    WriteRegistryValue(HKEY_CURRENT_USER, key, RegistryValue::Text("My Pictures", "C:\\Own"));
    std::filesystem::rename(folder.Host("config"), folder.Host("moved"));
    setenv("XDG_CONFIG_HOME", folder.Host("moved").c_str(), 1);
    ASSERT_TRUE(ReadRegistryValue(HKEY_CURRENT_USER, key, "AppData", value));
    EXPECT_EQ(value.GetText(), folder.Program("moved"));
    ASSERT_TRUE(ReadRegistryValue(HKEY_CURRENT_USER, key, "My Pictures", value));
    EXPECT_EQ(value.GetText(), "C:\\Own");
}

TEST_F(Registry, DamagedFileIsSetAside) {
    WriteRegistryValue(HKEY_CURRENT_USER, "A", RegistryValue::Text("v", "x"));
    const std::string file = "config/lumivista-registry/current_user";
    // Adds a key path of 20,001 names, which would strain code that recurses for each level, and a
    // last value with no closing quote. The sound part before it must stay readable.
    std::string damaged = folder.Read(file) + "[A";
    for (int level = 0; level < 20000; ++level)
        damaged += "\\A";
    damaged += "]\n\"v\"=\"deep\"\n\"w\"=\"cut";
    folder.Write(file, damaged);
    RegistryValue value;
    EXPECT_TRUE(ReadRegistryValue(HKEY_CURRENT_USER, "A", "v", value));
    WriteRegistryValue(HKEY_CURRENT_USER, "A", RegistryValue::Text("v", "y"));
    // After the next write, the damaged text must be found unchanged under the second name.
    EXPECT_EQ(folder.Read(file + "-damaged"), damaged);
}
