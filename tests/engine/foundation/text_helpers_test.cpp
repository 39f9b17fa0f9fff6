#include "engine/foundation/texts/text_helpers.h"

#include <gtest/gtest.h>

#include <cstring>

namespace {

TEST(TextHelpers, SplitsOffExtensionsOfThreeCharacters) {
    struct Case {
        const char *name, *base, *extension;
    };
    for (const Case& example : {Case{"x.tif", "x", "tif"}, Case{".tif", ".tif", ""},
                                Case{"name.jpeg", "name.jpeg", ""}, Case{"Image.TIF", "Image", "TIF"}}) {
        EXPECT_EQ(StripExtension(example.name), example.base);
        EXPECT_EQ(GetExtension(example.name), example.extension);
    }
}

TEST(TextHelpers, NumbersHaveThreeDigitsOrMore) {
    struct Case {
        const char* name;
        std::int32_t highest;
    };
    for (const Case& example :
         {Case{"Scan 012", 12}, Case{"Scan 12", 5}, Case{"Scanner 003", 5}, Case{"Scan 007b", 7},
          Case{"Scan 003", 5}, Case{"Scan", 5}, Case{"Scan 1234.tif", 1234},
          Case{"Scan 99999999999999999999999", INT32_MAX}}) {
        std::int32_t highest = 5;
        UpdateHighestNumber(example.name, "Scan", highest);
        EXPECT_EQ(highest, example.highest) << example.name;
    }
}

TEST(TextHelpers, TrimsFixedTextFields) {
    char field[255] = "Title  ";
    EXPECT_EQ(TrimTrailingBlanks(field), 7);
    EXPECT_STREQ(field, "Title");
    std::memset(field, ' ', sizeof field);
    EXPECT_EQ(TrimTrailingBlanks(field), 255);
    EXPECT_EQ(field[254], ' ');
}

TEST(TextHelpers, NameKeysSortAsPeopleDo) {
    const char* const sorted[] = {"a 2", "A 10", "a 10b", "A 99999999999999999999999",
                                  "a x", "B007", "b8",    "É"};
    for (std::size_t i = 1; i < std::size(sorted); ++i)
        EXPECT_LT(MakeNameKey(sorted[i - 1]), MakeNameKey(sorted[i])) << sorted[i];
    EXPECT_EQ(MakeNameKey("Übung 07"), MakeNameKey("übung 7"));
}

TEST(TextHelpers, FindsAndReplacesInTexts) {
    EXPECT_TRUE(ContainsNoCase("PREVIEW-RAW", "Raw"));
    EXPECT_FALSE(ContainsNoCase("PREVIEW", "Raw"));
    EXPECT_TRUE(ContainsNoCase("Erste Übung", "übUNG"));
    EXPECT_TRUE(ContainsNoCase("Снимок 3", "снимок"));
    std::string text = "Open\xE2\x80\xA6 or\xE2\x80\xA6";
    ReplaceEllipsis(text);
    EXPECT_EQ(text, "Open... or...");
}

}  // namespace
