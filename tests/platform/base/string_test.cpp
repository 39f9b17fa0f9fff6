/*
 * Checks the string class and its UTF-8 helpers: searching and cutting, comparing without case,
 * repairing texts in an older encoding, and formatting. Lengths and positions count bytes, but a
 * cut moves so that no character is split.
 */
#include "platform/base/string.h"
#include "common/utf8.h"

#include <gtest/gtest.h>

#include <clocale>

TEST(String, PartsAndSearches) {
    CString path = "C:\\Scans\\film.tif";
    EXPECT_EQ(path.Mid(path.ReverseFind('\\') + 1), "film.tif");
    EXPECT_EQ(path.Left(path.Find(':')), "C");
    EXPECT_EQ(path.Right(3), "tif");
    EXPECT_EQ(path.Mid(3, 5), "Scans");
    EXPECT_EQ(path.Mid(100), "");
    EXPECT_EQ(path.Find("none"), -1);
    EXPECT_EQ(path.Replace("\\", "\\\\"), 2);
    EXPECT_EQ(path, "C:\\\\Scans\\\\film.tif");

    // Tokenize moves start along and skips the empty part between the two semicolons. At the end
    // it returns an empty text and sets start to -1.
    int start = 0;
    const CString list = "a;;b";
    EXPECT_EQ(list.Tokenize(";", start), "a");
    EXPECT_EQ(list.Tokenize(";", start), "b");
    EXPECT_EQ(list.Tokenize(";", start), "");
    EXPECT_EQ(start, -1);
}

TEST(String, ConcatenatesAndCompares) {
    const CString name = "b";
    EXPECT_EQ("a" + name + 'c' + CString("d"), "abcd");
    EXPECT_TRUE(name < "c" && "a" < name && name != "a" && "b" == name);
    EXPECT_EQ(CString("  x ").Trim(), "x");
    EXPECT_EQ(CString("GRÖSSE Ž").CompareNoCase("grösse ž"), 0);
    EXPECT_LT(CString("abc").CompareNoCase("ABD"), 0);
    EXPECT_EQ(CString("naïve").MakeUpper(), "NAÏVE");
}

TEST(String, NeverCutsACharacter) {
    const CString text = "aé€";  // 1, 2 and 3 bytes
    EXPECT_EQ(text.Left(2), "a");
    EXPECT_EQ(text.Left(5), "aé");
    EXPECT_EQ(text.Right(4), "€");
    EXPECT_EQ(text.Right(2), "");
    // Left(2) stops at byte 1, before the é, so Mid(2) must go back to byte 1 as well or the é
    // would be lost.
    EXPECT_EQ(text.Left(2) + text.Mid(2), text);
    // Four bytes and the closing zero: aé takes three, and the € would need three more.
    char field[5];
    CopyText(field, text.String());
    EXPECT_STREQ(field, "aé");
    CString formatted;
    formatted.Format("%.2s|%-4s|", text, "x");
    EXPECT_EQ(formatted, "a|x   |");
    // Bytes that are no UTF-8 are characters of their own.
    EXPECT_EQ(CString("\xE9\xE9").Left(1), "\xE9");
}

TEST(String, RecognisesOlderTexts) {
    EXPECT_EQ(ValidUtf8("Größe"), "Größe");
    EXPECT_EQ(ValidUtf8("Gr\xF6\xDF"
                        "e \x80"),
              "Größe €");
    EXPECT_FALSE(IsValidUtf8("\xC0\x80"));      // an overlong zero
    EXPECT_FALSE(IsValidUtf8("\xED\xA0\x80"));  // half a surrogate pair
    EXPECT_FALSE(IsValidUtf8("cut \xE2\x82"));
}

TEST(String, FormatsWhatItIsGiven) {
    // The locale of a user who writes 1,5 must not reach numbers; it is not installed everywhere.
    std::setlocale(LC_ALL, "de_DE.UTF-8");
    CString text;
    text.Format("%5.2f %ld %I64d %u %08X %c%% %s", 1.5, -7, std::int64_t(5000000000), -1, -2, 'x',
                CString("end"));
    // The locale belongs to the whole process and would otherwise reach later tests.
    std::setlocale(LC_ALL, "C");
    EXPECT_EQ(text, " 1.50 -7 5000000000 4294967295 FFFFFFFE x% end");
}

TEST(String, WrongFormatsAreHarmless) {
    CString text;
    // The number fits %s and prints as 5, the text gives 0 for %d, and the third conversion finds
    // no argument and prints nothing. %n and the lone percent sign stay as text.
    text.Format("%s %d %s %n %", 5, "word");
    EXPECT_EQ(text, "5 0  %n %");
    // The stars take 4 as the width of 7 and 1 as the precision of 0.25.
    text.Format("%*d|%.*f", 4, 7, 1, 0.25);
    EXPECT_EQ(text, "   7|0.2");
}
