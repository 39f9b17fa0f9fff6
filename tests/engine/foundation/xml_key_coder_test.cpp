/*
 * Checks CXmlKeyCoder from both sides: the text that its Write calls produce, and what its Read
 * calls make of text from itself or from another program. The helpers at the top move text in and
 * out through a CStreamMemory, so the tests can compare plain strings. Saving with true puts four
 * bytes of length ahead of the text, saving with false leaves them out, and a reader that is given
 * size 0 takes the length from them. The log writer belongs to the class and not to one coder, so
 * the last test has to take its own away again.
 */
#include "engine/foundation/archives/xml_key_coder.h"

#include <gmock/gmock.h>

#include <stdexcept>

#include "engine/foundation/geometry/xpoint.h"
#include "engine/foundation/streams/stream_memory.h"

using testing::ElementsAre;

namespace {

// Gives the text without the four bytes of length, so that it can be compared with a literal.
std::string SavedText(CKeyCoder& coder) {
    CStreamMemory stream;
    coder.SaveToStream(stream, false);
    return {stream.GetBytes().begin(), stream.GetBytes().end()};
}

std::vector<std::uint8_t> BytesOf(std::string_view text) {
    return {text.begin(), text.end()};
}

// The text has no length ahead of it, so its size is passed in; with 0 the coder would take the
// first four characters for the length.
CXmlKeyCoder ReadArchive(std::string_view text) {
    CStreamMemory stream(BytesOf(text));
    return {stream, static_cast<std::int32_t>(text.size())};
}

CXmlKeyCoder ReadEntries(const std::string& entries) {
    return ReadArchive("<plist version=\"1.0\"><dict>" + entries + "</dict></plist>");
}

TEST(XmlKeyCoder, WritesOneElementOnEachLine) {
    CXmlKeyCoder coder;
    const CXPoint point(3, -4);
    const std::int32_t numbers[] = {1, -2};
    const bool flags[] = {true, false};
    const char* texts[] = {"a", ""};
    const CStreamable* points[] = {&point, nullptr};
    coder.WriteLong("Width", 1200);
    coder.WriteBool("Open", true);
    coder.WriteDouble("Gamma", 0.1);
    // Six significant digits are kept, so 1234567 comes out as 1.23457e+06.
    coder.WriteDouble("Large", 1234567.0);
    coder.WriteString("Name", "a < b & c > d");
    // Three bytes go in, but the text ends at the zero byte and only the A is written.
    coder.WriteData("Data", "A\0B", 3);
    coder.WriteObject("Point", &point);
    // A null object leaves neither a key nor a value. In the array of objects below, a null
    // element is left out too, so two pointers give one dict.
    coder.WriteObject("None", nullptr);
    coder.WriteLongArray("Numbers", numbers, 2);
    coder.WriteBoolArray("Flags", flags, 2);
    coder.WriteCStringArray("Texts", texts, 2);
    coder.WriteObjectArray("Points", points, 2);

    std::string expected =
        "<plist version=\"1.0\">\n<dict>\n"
        "<key>Width</key>\n<integer>1200</integer>\n"
        "<key>Open</key>\n<true/>\n"
        "<key>Gamma</key>\n<real>0.1</real>\n"
        "<key>Large</key>\n<real>1.23457e+06</real>\n"
        "<key>Name</key>\n<string>a &lt; b &amp; c &gt; d</string>\n"
        "<key>Data</key>\n<data>A</data>\n"
        "<key>Point</key>\n<dict>\n<key>streamableVersion</key>\n<integer>1</integer>\n"
        "<key>PointX</key>\n<integer>3</integer>\n<key>PointY</key>\n<integer>-4</integer>\n</dict>\n"
        "<key>Numbers</key>\n<array>\n<integer>1</integer>\n<integer>-2</integer>\n</array>\n"
        "<key>Flags</key>\n<array>\n<true/>\n<false/>\n</array>\n"
        "<key>Texts</key>\n<array>\n<string>a</string>\n<string/>\n</array>\n"
        "<key>Points</key>\n<array>\n<dict>\n<key>streamableVersion</key>\n<integer>1</integer>\n"
        "<key>PointX</key>\n<integer>3</integer>\n<key>PointY</key>\n<integer>-4</integer>\n</dict>\n</"
        "array>\n"
        "</dict>\n</plist>\n";
    // The coder ends its lines with CR LF. After the insertion the line feed stands at at + 1, so
    // the search goes on from at + 2; from at + 1 it would find the same one for ever.
    for (std::size_t at = expected.find('\n'); at != std::string::npos; at = expected.find('\n', at + 2)) {
        expected.insert(at, "\r");
    }
    EXPECT_EQ(SavedText(coder), expected);
    EXPECT_EQ(coder.GetStreamSize(), static_cast<std::int32_t>(expected.size()) + 4);
}

TEST(XmlKeyCoder, ReadsBackWhatItWrote) {
    CXmlKeyCoder written;
    const double numbers[] = {0.5, -1e-7, 3};
    // Blanks at both ends, a line end, a tab and a control character must all survive, though XML
    // readers often trim or fold them.
    const std::string text = " \xC3\xA9 \"two\"\r\nlines\t\x01 ";
    written.WriteString("Text", text);
    written.WriteString("Blank", "  ");
    // These bytes are not valid UTF-8, and still have to come back byte for byte.
    written.WriteString("Old", "\xE9t\xE9");
    written.WriteDoubleArray("Numbers", numbers, 3);
    CStreamMemory stream;
    written.SaveToStream(stream, true);

    stream.Seek(0);
    CXmlKeyCoder coder(stream, 0);
    // The key was written as Text: keys are compared without regard to case.
    EXPECT_EQ(coder.ReadString("text"), text);
    EXPECT_EQ(coder.ReadString("Blank"), "  ");
    EXPECT_EQ(coder.ReadString("Old"), "\xE9t\xE9");
    std::int32_t count = 0;
    // Without a buffer the call only tells the count, here 3, which then serves as the room for
    // the second call.
    EXPECT_TRUE(coder.ReadDoubleArray("Numbers", nullptr, count));
    EXPECT_EQ(count, 3);
    double read[3] = {};
    EXPECT_TRUE(coder.ReadDoubleArray("Numbers", read, count));
    EXPECT_THAT(read, ElementsAre(0.5, -1e-7, 3));
}

TEST(XmlKeyCoder, ReadsEachValueAsTheTypeThatIsAskedFor) {
    // The entries hold a blank before a number, a number beyond 32 bits, two keys that differ only
    // in case, and a key without a value.
    CXmlKeyCoder coder = ReadEntries(
        "<key>Half</key><real> 2.5</real><key>Huge</key><integer>99999999999</integer>"
        "<key>Word</key><string>TRUE</string><key>One</key><integer>1</integer>"
        "<key>one</key><integer>2</integer><key>Lost</key><key>Last</key><false/>");
    EXPECT_EQ(coder.ReadLong("half"), 2);
    EXPECT_EQ(coder.ReadDouble("HALF"), 2.5);
    // 99999999999 is held at the largest 32-bit value instead of wrapping round.
    EXPECT_EQ(coder.ReadLong("Huge"), INT32_MAX);
    EXPECT_TRUE(coder.ReadBool("Word"));
    EXPECT_EQ(coder.ReadLong("Word"), 0);
    // Only a truth value or its word counts as true here; the integer 1 does not.
    EXPECT_FALSE(coder.ReadBool("One"));
    // Both One and one match this name, and the first in the text wins.
    EXPECT_EQ(coder.ReadLong("ONE"), 1);
    // Another key follows Lost directly, so it has no value and reads as empty. The reader must
    // not take the next key for that value, or Last would be lost as well.
    EXPECT_EQ(coder.ReadString("Lost"), "");
    EXPECT_FALSE(coder.ReadBool("Last"));
    EXPECT_TRUE(coder.HasKey("Last"));
}

TEST(XmlKeyCoder, AMissingKeyGivesTheDefault) {
    CXmlKeyCoder coder = ReadEntries("");
    EXPECT_EQ(coder.ReadLong("x"), 0);
    EXPECT_EQ(coder.ReadDouble("x"), 0);
    EXPECT_FALSE(coder.ReadBool("x"));
    EXPECT_EQ(coder.ReadString("x"), "");
    EXPECT_FALSE(coder.HasKey("x"));
    EXPECT_EQ(coder.OpenChild("x"), nullptr);
    // The 5 must be overwritten, or a caller that ignores the result would go on with five
    // elements that do not exist.
    std::int32_t count = 5;
    EXPECT_FALSE(coder.ReadLongArray("x", nullptr, count));
    EXPECT_EQ(count, 0);
    CXPoint point(1, 2);
    coder.ReadObject("x", &point);
    // The key exists here, but its value is a string and not a dict, so the point keeps its old
    // coordinates just as it does for a missing key.
    ReadEntries("<key>x</key><string>no record</string>").ReadObject("x", &point);
    EXPECT_EQ(point.m_x, 1);
}

TEST(XmlKeyCoder, FillsNoMoreOfAnArrayThanThereIsRoomFor) {
    CXmlKeyCoder coder = ReadEntries(
        "<key>Numbers</key><array><integer>1</integer><integer/><integer>3</integer></array>"
        "<key>Data</key><data>ABCDE</data>");
    std::int32_t numbers[] = {7, 8, 9, 10};
    // On entry count is the room in the buffer, on return the number of elements covered. An empty
    // element is counted but not stored, which is why the 8 stays in its place.
    std::int32_t count = 2;
    coder.ReadLongArray("Numbers", numbers, count);
    EXPECT_EQ(count, 2);
    EXPECT_THAT(numbers, ElementsAre(1, 8, 9, 10));
    count = 4;
    coder.ReadLongArray("Numbers", numbers, count);
    EXPECT_EQ(count, 3);
    EXPECT_THAT(numbers, ElementsAre(1, 8, 3, 10));

    char data[] = "----";
    // Unlike the arrays, the data call returns the full size of 5 even though it copies only the
    // two bytes that fit, so a caller can see that something was left out.
    count = 2;
    coder.ReadData("Data", data, count);
    EXPECT_EQ(count, 5);
    EXPECT_STREQ(data, "AB--");
    char text[] = "----";
    // The length of 3 does not include the closing zero: text[3] is overwritten as well, so the
    // buffer needs one byte more.
    coder.ReadCString("Data", 3, text);
    EXPECT_STREQ(text, "ABC");
}

TEST(XmlKeyCoder, OpensNestedDictionaries) {
    CXmlKeyCoder coder = ReadEntries(
        "<key>Menus</key><dict><key>Titles</key><dict><key>1</key><string>File</string></dict></dict>"
        "<key>1</key><string>outside</string>"
        "<key>List</key><array><string>inside</string></array>");
    const std::unique_ptr<CKeyCoder> menus = coder.OpenChild("menus");
    const std::unique_ptr<CKeyCoder> titles = menus->OpenChild("Titles");
    EXPECT_EQ(titles->ReadString("1"), "File");
    // Reading does not use an entry up, so the same key gives the same answer again.
    EXPECT_EQ(titles->ReadString("1"), "File");
    // The 1 inside Titles stands earlier in the text, but a plain read stays on its own level.
    // OpenChild does look deeper and finds Titles within Menus.
    EXPECT_EQ(coder.ReadString("1"), "outside");
    EXPECT_EQ(coder.OpenChild("Titles")->ReadString("1"), "File");
    // With true the search goes through the nested levels in the order of the text, so the inner 1
    // is met first. It also finds a string in an array by its own words.
    EXPECT_EQ(coder.FindString("1", true), "File");
    EXPECT_EQ(coder.FindString("INSIDE", true), "inside");
    EXPECT_EQ(coder.FindString("inside", false), "");
}

TEST(XmlKeyCoder, AChildIsNotChangedByWhatItsParentWritesLater) {
    CXmlKeyCoder coder;
    const CXPoint point(3, 4);
    coder.WriteObject("Point", &point);
    // The child keeps the content of the moment when it was opened. A key that the parent appends
    // afterwards must not show up in it.
    const std::unique_ptr<CKeyCoder> child = coder.OpenChild("Point");
    coder.WriteLong("PointZ", 5);
    EXPECT_EQ(child->ReadLong("PointX"), 3);
    EXPECT_FALSE(child->HasKey("PointZ"));
}

TEST(XmlKeyCoder, ReadsDocumentsOfOtherPrograms) {
    const std::string text =
        "<?xml version=\"1.0\"?>\n<!DOCTYPE plist>\n<plist>\n <dict>\n  <key>A</key>\n  "
        "<string>caf\xC3\xA9</string>\n"
        " </dict>\n</plist>\n";
    EXPECT_EQ(ReadArchive(text).ReadString("A"), "caf\xC3\xA9");

    // The same kind of document in UTF-16, low byte first, announced by its byte order mark. The
    // reader has to turn it into UTF-8.
    std::string wide = "\xFF\xFE";
    for (const char character : std::string("<plist><dict><key>A</key><string>x"))
        wide += {character, '\0'};
    wide += "\xE9";
    wide += '\0';
    // A surrogate pair, D83D DE00, stands for U+1F600 and becomes the four bytes F0 9F 98 80. The
    // length is given because the literal contains a zero byte.
    wide += std::string("\x3D\xD8\x00\xDE", 4);
    for (const char character : std::string("</string></dict></plist>"))
        wide += {character, '\0'};
    EXPECT_EQ(ReadArchive(wide).ReadString("A"), "x\xC3\xA9\xF0\x9F\x98\x80");
}

// No part of an archive passes for the whole. The line end after it is no loss.
TEST(XmlKeyCoder, RefusesAnArchiveThatIsCutShortAnywhere) {
    CXmlKeyCoder written;
    const CXPoint point(3, 4);
    written.WriteObject("Point", &point);
    CStreamMemory whole;
    written.SaveToStream(whole, true);
    const std::vector<std::uint8_t>& bytes = whole.GetBytes();
    // The last two bytes are the line end, so the loop stops before a cut that would take nothing
    // else.
    for (std::size_t length = 0; length < bytes.size() - 2; ++length) {
        CStreamMemory part({bytes.begin(), bytes.begin() + length});
        // One to three bytes cannot hold the length, and are taken as an archive without entries
        // instead of an error.
        if (length > 0 && length < 4) {
            EXPECT_FALSE(CXmlKeyCoder(part, 0).HasKey("Point"));
        } else {
            EXPECT_THROW(CXmlKeyCoder(part, 0), std::runtime_error) << length;
        }
        // Here the length ahead is skipped and the exact size of the rest is passed, so only the
        // XML itself can show that the end is missing. A length of 4 would pass 0, which asks for
        // the length again.
        if (length > 4) {
            part.Seek(4);
            EXPECT_THROW(CXmlKeyCoder(part, static_cast<std::int32_t>(length - 4)), std::runtime_error)
                << length;
        }
    }
}

std::vector<std::string>& LogLines() {
    // A static in a function can be reached by the log writer below without a capture.
    static std::vector<std::string> lines;
    return lines;
}

TEST(XmlKeyCoder, LogsKeysWhenAsked) {
    CXmlKeyCoder::SetLogWriter([](const std::string& line) { LogLines().push_back(line); });
    CXmlKeyCoder coder;
    coder.WriteLong("A", 1);
    coder.WriteBool("B", true);
    coder.ReadLong("A");
    CXmlKeyCoder::SetLogWriter(nullptr);
    // The writer is gone by now, so this read must not add a fourth line.
    coder.ReadLong("A");
    EXPECT_THAT(LogLines(), ElementsAre("WriteKeyEntry (<key>A</key>\n<integer>1</integer>)\n",
                                        "WriteKeyEntry (<key>B</key>\n</true>)\n",
                                        "ReadKeyEntry: Now searching for XML key:A...\n"));
}

}  // namespace
