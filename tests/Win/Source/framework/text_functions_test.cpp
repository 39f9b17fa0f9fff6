/*
 * These tests cover small helpers that mostly turn a value into text or back, and they concentrate
 * on limits: zero, empty, null, out of range and cut off. Most cases stand alone. The ones for
 * dates, memory blocks and frames work on state shared by the program, namely the clock, the debug
 * options and the frame manager, so they set it up before the call under test.
 */
#include "Win/Source/framework/texts/text_functions.h"

#include <gmock/gmock.h>

#include "Win/Cross/Source/diagnostics/debug_options.h"
#include "Win/Source/framework/state_vector.h"
#include "Win/Source/framework/system/platform_ptr.h"
#include "Win/Source/framework/texts/code_pages.h"
#include "Win/Source/framework/windows/frame_positions.h"
#include "engine/foundation/time/date_time.h"
#include "engine/imagemodel/frames/frame_manager.h"
#include "engine/imagemodel/frames/frame_scanner.h"
#include "tests/support/test_clock.h"

namespace {

TEST(TextFunctions, WriteNumbersInAnyRadix) {
    // The longest result is 32 binary digits, and the terminator needs one more.
    char digits[33];
    EXPECT_STREQ(IntToRadixString(255, digits, 16), "FF");
    EXPECT_STREQ(IntToRadixString(0xFFFFFFFF, digits, 2), "11111111111111111111111111111111");
    EXPECT_STREQ(IntToRadixString(35, digits, 36), "Z");
    // Zero yields no digits at all, not "0".
    EXPECT_STREQ(IntToRadixString(0, digits, 10), "");
    // A radix must lie between 2 and 36; others give null.
    EXPECT_EQ(IntToRadixString(1, digits, 37), nullptr);
    EXPECT_EQ(IntToRadixString(1, digits, 1), nullptr);
}

TEST(TextFunctions, PutTheDecimalPointInPlace) {
    EXPECT_EQ(LocalizeString("1,5"), "1.5");
    EXPECT_EQ(LocalizeString("1.5", ','), "1,5");
    // A separator other than point or comma leaves the text as it was.
    EXPECT_EQ(LocalizeString("1.5", '\''), "1.5");
}

TEST(TextFunctions, TrimAndCheckTexts) {
    std::string text = "  a b\t ";
    TrimSpaces(text);
    // Only blanks are taken off, so the tab stays and protects nothing but itself: the blank
    // behind it goes.
    EXPECT_EQ(text, "a b\t");
    std::string blanks = "   ";
    TrimSpaces(blanks);
    EXPECT_EQ(blanks, "");
    EXPECT_TRUE(IsDigitsOnly("0123"));
    EXPECT_FALSE(IsDigitsOnly("") || IsDigitsOnly("-1") || IsDigitsOnly("1 "));
}

TEST(TextFunctions, CompareNumbersAsCloselyAsTheyAreStored) {
    // Floats near 0.5 are about 6e-8 apart, so adding 1e-8 gives the same stored number, while
    // 1e-6 gives another one.
    EXPECT_TRUE(FloatsEqual(0.5F, 0.5F + 1e-8F));
    EXPECT_TRUE(FloatsDiffer(0.5F, 0.5F + 1e-6F));
    EXPECT_TRUE(DoublesDiffer(0.5, 0.5 + 1e-15));
}

TEST(TextFunctions, WriteDates) {
    // A year of 105 is written as 2005, a month of 13 as question marks, and a day below 10 is
    // padded with a blank.
    const struct {
        CDateTime date;
        const char* text;
    } cases[] = {
        {{2026, 12, 26, 9, 5, 7}, "Sat, Dec 26 09:05:07 2026"},
        {{2024, 2, 29, 23, 59, 59}, "Thu, Feb 29 23:59:59 2024"},
        {{105, 3, 1, 0, 0, 0}, "Sun, Mar  1 00:00:00 2005"},
        {{2005, 13, 1, 0, 0, 0}, "Sun, ???  1 00:00:00 2005"},
    };
    for (const auto& testCase : cases)
        EXPECT_EQ(FormatRecordDateTime(testCase.date), testCase.text);

    TestClock clock;
    clock.SetUniversalMilliseconds(
        ToUniversalMilliseconds({.year = 2026, .month = 12, .day = 26, .hour = 8}));
    EXPECT_EQ(GetDateTimeText(), "Sat, Dec 26 08:00:00 2026");
}

TEST(TextFunctions, NameStates) {
    EXPECT_STREQ(GetCameraStateName(2), "kBankOnline");
    EXPECT_STREQ(GetCaptureStatusName(14), "kCameraStatusChanged");
    // A number outside the list gives an empty text, not null, so the result can be printed as it
    // is.
    EXPECT_STREQ(GetCaptureStatusName(15), "");
    EXPECT_STREQ(GetCameraStateName(-1), "");
}

TEST(StateVector, Toggles) {
    CStateVector states;
    EXPECT_EQ(states.Toggle(6), 6u);
    states.Clear(4);
    // Bit 2 is still set after 4 was cleared. One set bit is enough for the whole mask to be
    // switched off, where an exclusive or would give 4.
    EXPECT_EQ(states.Toggle(6), 0u);
    EXPECT_TRUE(states.IsEmpty());
}

TEST(PlatformPtr, KeepsItsBlockWhenNothingIsAskedFor) {
    CPlatformPtr block;
    std::uint8_t* data = block.Allocate(8, 3);
    ASSERT_NE(data, nullptr);
    // Asking for nothing returns null but keeps the former block, with its size 8 and tag 3.
    EXPECT_EQ(block.Allocate(0, 7), nullptr);
    EXPECT_TRUE(block.GetData() == data && block.GetSize() == 8 && block.GetTag() == 3);
}

TEST(PlatformPtr, TakesItsBlocksFromWhereTheOptionsSay) {
    CPlatformPtr former;
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(former.Allocate(100)) % 64, 0u);
    GetDebugOptions()->useCppAllocation = false;
    // The option is changed first, because this call is what puts it into effect.
    InitPlatformMemoryMode();
    CPlatformPtr block;
    std::uint8_t* data = block.Allocate(5000);
    ASSERT_NE(data, nullptr);
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(data) % 4096, 0u);
    // Writing the last byte shows that all 5000 can be used.
    data[4999] = 1;
    // Blocks of both kinds can be given back.
    EXPECT_NE(former.Allocate(10), nullptr);
    block.Free();
    EXPECT_EQ(block.GetData(), nullptr);
    ResetDebugOptions();
}

// Fixed answers are enough to build a frame list. The overrides can be private because they are
// reached through the base class.
class FirstScanner : public CFrameScanner {
    std::int32_t GetModel() const override { return 1; }
    std::int32_t GetModelBit() const override { return 1; }
    std::int32_t GetModelOpticsClass() const override { return 0; }
    bool HasAlternateOptics() const override { return false; }
    std::int32_t GetProtocolClass() const override { return 1; }
    std::int32_t GetOpticsClass() const override { return 0; }
    InsertedHolder GetHolderType() const override { return kHolderNone; }
    FrameCategory GetHolderCategory() const override { return kCategoryFilm; }
    InsertedHolder GetStatusHolderByte() const override { return kHolderNone; }
};

TEST(FramePositions, FindTheirWayBack) {
    const FirstScanner scanner;
    GetFrameManager().SetScanner(&scanner);
    GetFrameManager().RebuildFrameList(true);
    // The scanner is a local object, so the manager must let go of it. The list that was built
    // remains usable.
    GetFrameManager().SetScanner(nullptr);
    const FrameId third = GetFrameIdAt(3);
    EXPECT_GE(third, 0);
    EXPECT_EQ(GetFramePosition(third), 3);
    // An unknown frame falls back to position 1, whereas a position outside the list, which starts
    // at 1, gives -1.
    EXPECT_EQ(GetFramePosition(FrameId{99999}), 1);
    EXPECT_EQ(GetFrameIdAt(0), -1);
    EXPECT_EQ(GetFrameIdAt(100000), -1);
}

TEST(CodePages, ConvertAndTellWhatIsLost) {
    const wchar_t mixed[] = L"a\u00E9\u20AC\u4E2D\U0001F600";
    bool lost = false;
    // The accented letter and the euro sign have a byte in this code page. The last two characters
    // have none, and each becomes one question mark.
    EXPECT_EQ(WideToMultiByteString(mixed, CP_WESTERN, '?', &lost), "a\xE9\x80??");
    EXPECT_TRUE(lost);
    const std::string utf8 = WideToMultiByteString(mixed, CP_UTF8, '?', &lost);
    EXPECT_EQ(utf8, "a\u00E9\u20AC\u4E2D\U0001F600");
    // The flag was true from the call before, so success must reset it.
    EXPECT_FALSE(lost);
    EXPECT_EQ(Utf8ToWide(utf8.c_str()), mixed);
    EXPECT_EQ(MultiByteToWideString("a\xE9\x80", CP_WESTERN), L"a\u00E9\u20AC");
    // Malformed input, null and a code page that is not supported all give an empty text.
    EXPECT_EQ(Utf8ToWide("\xE9"), L"");
    EXPECT_EQ(Utf8ToWide(nullptr), L"");
    EXPECT_EQ(MultiByteToWideString("a", 932), L"");
}

TEST(CodePages, DecodeUtf8ToSingleBytes) {
    EXPECT_EQ(DecodeUtf8("a\xC3\xA9z").String(), "a\xE9z");
    // A sequence cut off at the end is dropped, and what came before it is kept.
    EXPECT_EQ(DecodeUtf8("a\xC3").String(), "a");
    EXPECT_EQ(DecodeUtf8("a\xE2\x82").String(), "a");
    EXPECT_EQ(DecodeUtf8("\x7F\x80z\xFF").String(), "z");
    char buffer[5] = "xxxx";
    // The size of 4 includes the terminator, so three digits fit.
    DecodeUtf8("0123456789", buffer, 4);
    EXPECT_STREQ(buffer, "012");
    EXPECT_EQ(buffer[4], 0);
}

}  // namespace
