/*
 * A picture should bear the name that was complete when the shutter was released, although it is
 * noticed later, perhaps while the next name is being typed. A simulation types random names in
 * several ways, takes pictures meanwhile and compares the results with its own record. The tests
 * after it play single situations in which a name is in doubt or a picture is replaced. In all of
 * them, Follow passes on the text alone, Look adds the number of waiting pictures, and the oldest
 * picture is read and removed first.
 */
#include "Win/Source/preview/capture/shot_names.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <iterator>
#include <random>
#include <vector>

#include "tests/support/test_clock.h"

namespace {

using Texts = std::vector<std::string>;

// Many names begin alike or contain one another, and some differ in a single accent, so a
// half-typed name is often a valid one.
constexpr const char* kNames[] = {"Tim",     "Timo",   "Timothea",    "Ben",        "Benedikt",   "Anna",
                                  "Hanna",   "Bo",     "Inés",        "Ines",       "Karin",      "Kari",
                                  "Ida",     "Otto",   "Anna Müller", "Ben Müller", "Ben Möller", "Jean-René",
                                  "5b Anna", "5b Jon", "Ève",         "Éve"};

// The order counts: the first two ways replace the whole text at once, and kGivenUp must stay last
// because kWays is derived from it.
enum Way { kAnew, kAfterDelete, kPasted, kAfterBackspaces, kWithSlip, kFirstLetterLast, kOnlyPart, kGivenUp };
constexpr int kWays = kGivenUp + 1;

Texts Split(const std::string& text) {
    Texts letters;
    // In UTF-8, bytes of the form 10xxxxxx continue a letter, so "Inés" gives four letters from
    // five bytes. A text must not begin with such a byte, as there would be no letter to add it
    // to.
    for (const char byte : text)
        (byte & 0xC0) == 0x80 ? letters.back() += byte : letters.emplace_back(1, byte);
    return letters;
}

std::string Join(const Texts& letters, std::size_t from, std::size_t to) {
    std::string text;
    for (std::size_t index = from; index < to; ++index)
        text += letters[index];
    return text;
}

// What stands in the field after each change.
Texts ListTexts(const std::string& former, const std::string& next, Way way, std::size_t slip) {
    const Texts old = Split(former);
    const Texts letters = Split(next);
    const std::size_t count = letters.size();
    Texts texts;
    // Adds one text per typed letter, up to but not including end, with fixed text before and
    // after it.
    const auto typeFrom = [&](std::size_t first, const std::string& before, const std::string& after,
                              std::size_t end) {
        for (std::size_t typed = first + 1; typed <= end; ++typed)
            texts.push_back(before + Join(letters, first, typed) + after);
    };
    if (way == kPasted) return {next};
    if (way == kAfterDelete) texts.emplace_back();
    if (way == kAfterBackspaces) {
        // The test comes before the decrement, so the unsigned counter ends properly: "Tim" gives
        // "Ti", "T" and the empty text.
        for (std::size_t left = old.size(); left-- > 0;)
            texts.push_back(Join(old, 0, left));
    }
    if (way == kFirstLetterLast) {
        // "Tim" gives "i", "im" and then "Tim".
        typeFrom(1, "", "", count);
        texts.push_back(next);
        return texts;
    }
    if (way == kOnlyPart) {
        const std::size_t shorter = std::min(old.size(), count);
        const std::size_t start = std::ranges::mismatch(old, letters).in1 - old.begin();
        std::size_t end = 0;
        // The shared end must not reach into the shared start. From "Ben Müller" to "Ben Möller"
        // five letters are shared in front and four behind, so one is typed.
        while (end < shorter - start && old.rbegin()[end] == letters.rbegin()[end])
            ++end;
        // Nothing is left to type when letters were only removed, as from "Timo" to "Tim".
        if (start + end == count) return {next};
        typeFrom(start, Join(letters, 0, start), Join(letters, count - end, count), count - end);
        return texts;
    }
    // The slip is now a place within the word. The word must not be empty, or this would divide by
    // zero.
    slip %= count;
    if (way == kWithSlip || way == kGivenUp) {
        typeFrom(0, "", "", slip);
        const std::string begun = Join(letters, 0, slip);
        // With a slip after one letter, "Tim" gives "T", "Tw", "Twq", "Tw", "T", "Ti", "Tim".
        for (const char* wrong : {"w", "wq", "w", ""})
            texts.push_back(begun + wrong);
        // Who gives up ends with the former name, so the new one is never complete.
        if (way == kGivenUp) texts.back() = former;
        if (way == kGivenUp) return texts;
        for (std::size_t typed = slip + 1; typed <= count; ++typed)
            texts.push_back(Join(letters, 0, typed));
        return texts;
    }
    typeFrom(0, "", "", count);
    return texts;
}

// Somebody types names, and somebody takes pictures meanwhile.
class School {
public:
    explicit School(unsigned seed) : m_random(seed) { m_names.Look({{}, m_name}, 0); }

    void TypeNext() {
        const std::string next = kNames[m_random() % std::size(kNames)];
        const Way way = static_cast<Way>(Roll(0, kWays - 1));
        if (next == m_name) return;
        // Who goes on with a text at once is still in the midst of it.
        const bool isClear = way <= kAfterDelete && Split(m_name).size() > 2;
        // Pictures taken in this pause still belong to the former name. A pause of 200 ms is
        // enough after a text of three letters or more that is then replaced as a whole; otherwise
        // it takes at least 1600 ms.
        Pass(isClear ? Roll(200, 3000) : Roll(1600, 3000));
        m_story += "\n" + m_name + " > " + next + ", way " + std::to_string(way) + ": ";
        const Texts texts = ListTexts(m_name, next, way, m_random());
        for (std::size_t index = 0; index < texts.size(); ++index) {
            if (index > 0) Pass(Roll(30, 900));
            // The program was busy, and the letter has waited.
            if (index > 0 && Roll(0, 20) == 0) m_clock.Advance(5000);
            m_story += texts[index] + ", ";
            m_text = texts[index];
            const bool isGivenUp = way == kGivenUp && index + 1 == texts.size();
            if (isGivenUp) {
                // The former name must be known before the text returns to it, so this is asked
                // ahead of Look.
                EXPECT_EQ(m_names.GetFormerName(), m_text) << m_story;
            }
            m_names.Look({{}, m_text}, CountWaiting());
            // The restored name counts as complete without a further pause.
            if (isGivenUp) m_names.Finish();
        }
        // Changed only now, so pictures taken during the typing are expected under the former
        // name. After giving up, this is the former name again.
        m_name = texts.back();
    }
    void Fetch() {
        // The pause lets the last name settle. It may bring one more picture, which the next Look
        // then counts.
        Pass(1600);
        m_names.Look({{}, m_name}, CountWaiting());
        for (const std::string& name : m_shots) {
            EXPECT_EQ(m_names.GetFirst().name, name) << m_story;
            m_names.RemoveFirst();
        }
        m_shots.clear();
        m_story.clear();
    }

private:
    int Roll(int low, int high) { return std::uniform_int_distribution(low, high)(m_random); }
    std::int32_t CountWaiting() const { return static_cast<std::int32_t>(m_shots.size()); }
    void Pass(int milliseconds) {
        // One pause in four brings a picture. It is merely recorded here, and the next Look
        // reports it.
        if (Roll(0, 3) == 0) {
            m_shots.push_back(m_name);
            m_story += "[" + m_name + "] ";
        }
        // Time passes in steps of at most 250 ms, with the text followed after each: 900 ms become
        // 250, 250, 250 and 150.
        for (; milliseconds > 0; milliseconds -= 250) {
            m_clock.Advance(std::min(milliseconds, 250));
            m_names.Follow({{}, m_text});
        }
    }

    std::mt19937 m_random;
    // The clock is declared before the names, so it is already in place when they are built.
    TestClock m_clock;
    CShotNames m_names;
    std::string m_name = "Start";
    std::string m_text = m_name;
    // As they must be called.
    Texts m_shots;
    // Printed when a check fails, to show what was typed and when pictures were taken.
    std::string m_story;
};

TEST(ShotNames, AreThoseThatWereWholeWhenTheShutterWasReleased) {
    // Seeds are fixed, so a failure can be repeated, and the first one ends the loop.
    for (unsigned seed = 0; seed < 300 && !testing::Test::HasFailure(); ++seed) {
        School school(seed);
        for (int names = 0; names < 40; ++names) {
            school.TypeNext();
            // Pictures pile up over three names before they are fetched.
            if (names % 3 == 2) school.Fetch();
        }
    }
}

TEST(ShotNames, AreInDoubtWhenAnotherOneCameWhileTheBackWasSilent) {
    // Being static, it can be read by the lambda without a capture.
    static std::uint64_t endOfSilence;
    for (const bool wasSilent : {false, true}) {
        TestClock clock;
        endOfSilence = 0;
        CShotNames names([] { return endOfSilence; });
        names.Look({{}, "Anna"}, 0);
        clock.Advance(14000);
        // The silence ends 20 ms before the picture is seen, so the picture may be much older than
        // it looks.
        if (wasSilent) endOfSilence = clock.GetMilliseconds();
        clock.Advance(20);
        names.Look({{}, "Anna"}, 1);
        // Only one name is known so far, so there is nothing to confuse it with.
        EXPECT_FALSE(names.IsFirstInDoubt());
        // What was typed meanwhile arrives now.
        for (const char* text : {"P", "Pa", "Paul"})
            names.Follow({{}, text});
        EXPECT_EQ(names.GetFirst().name, "Anna");
        // The name stays the same; what the silence adds is the doubt.
        EXPECT_EQ(names.IsFirstInDoubt(), wasSilent);
        names.RemoveFirst();
        // The next one is clear again.
        clock.Advance(5000);
        names.Look({{}, "Paul"}, 0);
        names.Look({{}, "Paul"}, 1);
        names.Follow({{}, "Rosa"});
        EXPECT_FALSE(names.IsFirstInDoubt());
        names.RemoveFirst();
        // The back may also be silent while the program goes on. A long transfer before the name is none.
        names.Look({{}, "Rosa"}, 0);
        clock.Advance(9000);
        names.Follow({{}, "Tim"});
        // Here the gap after the new name decides: three seconds count as silence, one does not.
        clock.Advance(wasSilent ? 3000 : 1000);
        names.Look({{}, "Tim"}, 1);
        EXPECT_EQ(names.GetFirst().name, "Rosa");
        EXPECT_EQ(names.IsFirstInDoubt(), wasSilent);
        names.RemoveFirst();
        // Nor does anybody ask it while it hands out old pictures.
        clock.Advance(5000);
        names.Look({{}, "Tim"}, 0);
        // With true as the last argument, even 400 ms are enough for doubt.
        names.Follow({{}, "Vera"}, wasSilent);
        clock.Advance(400);
        names.Look({{}, "Vera"}, 1);
        EXPECT_EQ(names.IsFirstInDoubt(), wasSilent);
    }
}

TEST(ShotNames, AreInDoubtWhenOthersCameWhileAnotherDeviceWasUsed) {
    for (const bool hasOthers : {false, true}) {
        TestClock clock;
        CShotNames names([] { return std::uint64_t{0}; });
        names.Look({{}, "Eva"}, 0);
        clock.Advance(3000);
        for (const char* name : {"Eva", "Tom", "Tom"}) {
            // Notes the text while the pictures of this device cannot be counted.
            names.PassBy({{}, hasOthers ? name : "Eva"});
            clock.Advance(3000);
        }
        // Both pictures turn up at once, and nobody can tell which name was there when they were
        // taken.
        names.Look({{}, hasOthers ? "Tom" : "Eva"}, 2);
        for (int shot = 0; shot < 2; ++shot) {
            EXPECT_EQ(names.IsFirstInDoubt(), hasOthers);
            names.RemoveFirst();
        }
        names.Look({{}, "Tom"}, 1);
        EXPECT_FALSE(names.IsFirstInDoubt());
    }
}

TEST(ShotNames, AreInDoubtWhenOthersCameWhileAnotherBackWasUsed) {
    for (const char* next : {"Rosa", "Sven"}) {
        TestClock clock;
        CShotNames names([] { return std::uint64_t{0}; });
        names.SelectBack("Solvane");
        names.Look({{}, "Rosa"}, 0);
        clock.Advance(3000);
        names.SelectBack("MarloRuk");
        // The name changes while the other back is selected, so the first one has not seen it.
        names.Look({{}, next}, 0);
        clock.Advance(3000);
        names.SelectBack("Solvane");
        names.Look({{}, next}, 1);
        // The comparison with a std::string is one of contents, not of pointers.
        EXPECT_EQ(names.IsFirstInDoubt(), next != std::string("Rosa"));
    }
}

// A back may have room for one picture only.
TEST(ShotNames, GoWithThePictureWhosePlaceAnotherOneTakes) {
    TestClock clock;
    CShotNames names([] { return std::uint64_t{0}; });
    names.Look({{}, "Swim"}, 0);
    clock.Advance(3000);
    // On a full disk it has to wait.
    names.Look({{}, "Swim"}, 1);
    names.Follow({{}, "Chess"});
    // The count is still 1, so this is no new picture.
    names.Look({{}, "Chess"}, 1);
    clock.Advance(3000);
    // Without this call the unchanged count of 1 would hide that another picture has taken the
    // place.
    names.DropFirst();
    names.Look({{}, "Chess"}, 1);
    EXPECT_EQ(names.GetFirst().name, "Chess");
}

// Its cable was pulled, and nobody looked while the name was typed.
TEST(ShotNames, AreNotThoseFromBeforeAnotherBackWasChosen) {
    TestClock clock;
    CShotNames names([] { return std::uint64_t{0}; });
    names.SelectBack("Solvane");
    names.Look({{}, "Ruth"}, 0);
    clock.Advance(3000);
    names.Follow({{}, "Klara"});
    clock.Advance(3000);
    names.SelectBack("MarloRuk");
    // The picture is new to this back and must not get "Ruth", the last name seen by Look.
    names.Look({{}, "Klara"}, 1);
    EXPECT_EQ(names.GetFirst().name, "Klara");
}

}  // namespace
