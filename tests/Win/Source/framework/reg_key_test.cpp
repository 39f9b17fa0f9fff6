/*
 * The tests write values through one registry object, read them back and compare both the answers
 * and the output variables, which show what a failed call leaves behind. The fixture points
 * XDG_CONFIG_HOME at a temporary folder before a test body runs. Tree listings come back through
 * the two callbacks of a derived class, which turns them into one line of text that shows order
 * and depth.
 */
#include "Win/Source/framework/system/reg_key.h"

#include <gmock/gmock.h>

#include <cstdlib>

#include "tests/platform/base/temporary_folder.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class RegKey : public testing::Test {
protected:
    // The body runs after the members are built, so the folder exists when its path is taken.
    RegKey() { setenv("XDG_CONFIG_HOME", m_folder.Host("").c_str(), 1); }

    TemporaryFolder m_folder;
    CRegKey m_key;
};

TEST_F(RegKey, ReadsWhatItWroteAndOnlyAsThatType) {
    const std::uint8_t data[] = {1, 0, 255};
    // The number lies above the signed 32-bit range, and its value has an empty name.
    ASSERT_TRUE(m_key.SetString("Software\\A", "text", "t\u00E9xt") &&
                m_key.SetDWORD("Software\\A", "", 4000000000) &&
                m_key.SetBinary("Software\\A", "data", data, sizeof data));

    CString text = "kept";
    std::uint32_t number = 0;
    std::uint8_t read[4] = {};
    // One object serves any number of calls.
    EXPECT_TRUE(m_key.GetString("software\\a", "TEXT", text));
    EXPECT_EQ(text, "t\u00E9xt");
    EXPECT_TRUE(m_key.GetDWORD("Software\\A", "", number));
    EXPECT_EQ(number, 4000000000);
    EXPECT_TRUE(m_key.GetBinary("Software\\A", "data", read, 3));
    // Three bytes were asked for, so the fourth keeps its 0.
    EXPECT_THAT(read, ElementsAre(1, 0, 255, 0));

    // Asking for four bytes fails when three are stored.
    EXPECT_FALSE(m_key.GetBinary("Software\\A", "data", read, 4));
    EXPECT_FALSE(m_key.GetDWORD("Software\\A", "text", number));
    EXPECT_FALSE(m_key.GetString("Software\\A", "data", text));
    EXPECT_FALSE(m_key.GetString("Software\\B", "text", text));
    EXPECT_EQ(text, "t\u00E9xt");
}

TEST_F(RegKey, AnswersValuesOfEveryType) {
    RegistryValue value;
    for (std::uint32_t type = REG_NONE; type <= REG_FULL_RESOURCE_DESCRIPTOR; ++type) {
        // The length is given because the text holds a zero byte, at which it would otherwise end.
        const std::string data("a\0\xFF%", 4);
        ASSERT_TRUE(m_key.WriteValue("Types", {"value", static_cast<RegistryType>(type), data}));
        ASSERT_TRUE(m_key.QueryValue("Types", "value", value));
        EXPECT_EQ(value.type, type);
        EXPECT_EQ(value.data, data);
    }
    // A missing value also empties the data left from the last round of the loop.
    EXPECT_FALSE(m_key.QueryValue("Types", "other", value));
    EXPECT_TRUE(value.data.empty());
}

TEST_F(RegKey, KeepsListsOfTexts) {
    // The old entry must be replaced, not added to.
    std::vector<CString> texts = {"left over"};
    ASSERT_TRUE(m_key.SetMultiString("List", "full", {"one", "two"}) &&
                m_key.SetMultiString("List", "none", {}));
    EXPECT_TRUE(m_key.GetMultiString("List", "full", texts));
    EXPECT_THAT(texts, ElementsAre("one", "two"));
    EXPECT_TRUE(m_key.GetMultiString("List", "none", texts));
    EXPECT_THAT(texts, IsEmpty());
}

class Listing : public CRegKey {
public:
    std::string m_text;
    std::string m_last;

private:
    // Returning false ends the listing, so m_last names the value at which to stop.
    bool OnValue(const CString& path, const RegistryValue& value, std::int32_t depth) override {
        m_text += std::to_string(depth) + path.String() + ":" + value.name.String() + " ";
        return value.name != m_last.c_str();
    }
    bool OnKey(const CString& name, std::int32_t depth) override {
        m_text += std::to_string(depth) + "[" + name.String() + "] ";
        return true;
    }
};

TEST_F(RegKey, ListsAndDeletesATree) {
    m_key.SetDWORD("Top", "a", 1);
    m_key.SetDWORD("Top\\Sub\\Deep", "b", 1);
    m_key.SetDWORD("Top\\Zoo", "c", 1);

    Listing all;
    EXPECT_TRUE(all.Enumerate("Top", CRegKey::kValues | CRegKey::kKeys));
    // A key is told with the depth of its parent, and its values one deeper: Sub at 0, Deep at 1,
    // the value in Deep at 2.
    EXPECT_EQ(all.m_text, "0Top:a 0[Sub] 1[Deep] 2Top\\Sub\\Deep:b 0[Zoo] 1Top\\Zoo:c ");
    Listing fromRoot;
    fromRoot.m_last = "b";
    EXPECT_FALSE(fromRoot.Enumerate("", CRegKey::kValues));
    // From the root the depths are one higher.
    EXPECT_THAT(fromRoot.m_text, testing::EndsWith(" 1Top:a 3Top\\Sub\\Deep:b "));

    std::uint32_t values = 9, keys = 9;
    EXPECT_TRUE(m_key.GetKeyInfo("Top", values, keys));
    EXPECT_EQ(values, 1u);
    EXPECT_EQ(keys, 2u);
    EXPECT_TRUE(DeleteRegistryKey("Top", "a", HKEY_CURRENT_USER));
    // Without a value name the key goes with all that is below it.
    EXPECT_TRUE(DeleteRegistryKey("Top", nullptr, HKEY_CURRENT_USER));
    EXPECT_FALSE(m_key.GetKeyInfo("Top", values, keys));
    // A failed call sets both counts to 0, so the old 1 and 2 are gone.
    EXPECT_EQ(values + keys, 0u);
    EXPECT_FALSE(DeleteRegistryKey("Top", nullptr, HKEY_CURRENT_USER));
    EXPECT_FALSE(DeleteRegistryKey("", nullptr, HKEY_CURRENT_USER));
}

TEST_F(RegKey, StaysOnThisComputer) {
    m_key.SetDWORD("Key", "a", 1);
    std::uint32_t value = 0;
    EXPECT_FALSE(m_key.Connect("\\\\another-computer", HKEY_LOCAL_MACHINE));
    // The refused connection leaves the object on the root it had.
    EXPECT_TRUE(m_key.GetDWORD("Key", "a", value));
    EXPECT_TRUE(m_key.Connect("", HKEY_LOCAL_MACHINE));
    EXPECT_FALSE(m_key.GetDWORD("Key", "a", value));
}

}  // namespace
