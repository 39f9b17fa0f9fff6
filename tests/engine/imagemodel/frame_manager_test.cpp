/*
 * Checks CFrameManager, which knows the film frames, the holder positions they occupy and the
 * frames that a user adds, and then the reading of a holder's code from a scanned line. What the
 * manager answers depends on the connected scanner, so most tests set a Scanner first; a frame id
 * can have several entries, and the model picks the one that counts. The manager holds only a
 * pointer to the scanner and asks it again at each question. Later tests cover custom frames and
 * positions, the stored form, and an image description that uses the shared manager.
 */
#include "engine/imagemodel/frames/frame_manager.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <stdexcept>

#include "engine/imagemodel/frames/frame_scanner.h"
#include "engine/imagemodel/frames/holder_code.h"
#include "engine/imagemodel/image_description.h"
#include "tests/engine/imagemodel/record_bytes.h"

namespace {

// Stands in for a real device and derives its answers from the model number. The holder and the
// optics can be changed while a manager is using it.
class Scanner : public CFrameScanner {
public:
    explicit Scanner(std::int32_t model, InsertedHolder holderType = kHolderNone)
        : model(model), holderType(holderType) {}

    std::int32_t GetModel() const override { return model; }
    // Model 1 has the lowest bit, so model 9 gives 1 << 8 = 0x100. Without a model no bit is set,
    // which also avoids a shift by -1.
    std::int32_t GetModelBit() const override { return model ? 1 << (model - 1) : 0; }
    std::int32_t GetModelOpticsClass() const override { return model >= 3; }
    // Each set bit of the mask is one model: 3, 4, 5, 8, 9, 10, 12 and 13.
    bool HasAlternateOptics() const override { return 0x1B9C & GetModelBit(); }
    std::int32_t GetProtocolClass() const override { return model == 5 || model >= 9 ? 2 : 1; }
    std::int32_t GetOpticsClass() const override { return opticsClass; }
    InsertedHolder GetHolderType() const override { return holderType; }
    FrameCategory GetHolderCategory() const override { return holderCategory; }
    InsertedHolder GetStatusHolderByte() const override { return holderType; }

    std::int32_t model;
    InsertedHolder holderType;
    FrameCategory holderCategory = kCategoryFilm;
    std::int32_t opticsClass = 0;
};

std::vector<std::int32_t> GetFrameList(CFrameManager& frames) {
    // The list is a snapshot, so it must be rebuilt before it is read or a changed scanner or
    // selection would not show.
    frames.RebuildFrameList(true);
    std::vector<std::int32_t> list;
    for (std::int32_t n = 0; frames.GetCustomFrameId(n) != CFrameManager::kEndOfFrames; ++n) {
        list.push_back(frames.GetCustomFrameId(n));
    }
    return list;
}

TEST(FrameManagerTest, KnowsTheBuiltInFrames) {
    const CFrameManager frames;
    ASSERT_EQ(frames.GetFrames().size(), 60u);
    ASSERT_EQ(frames.GetPositions().size(), 94u);
    const FrameFormat& standard = *frames.FindFrame(kFrame60x60);
    // FindFrame gives the entry in the manager's own table and not a copy. An entry's place, here
    // 24, is not its id.
    EXPECT_EQ(&standard, &frames.GetFrames()[24]);
    EXPECT_EQ(standard.name, "60x60");
    EXPECT_EQ(standard.widthA, 6.333f);
    EXPECT_EQ(standard.length, 6.45f);
    const FrameFormat& reflective = frames.GetFrames()[46];
    EXPECT_EQ(reflective.name, "4\"x6\" Reflective");
    EXPECT_TRUE(reflective.reflective);
    EXPECT_EQ(reflective.modelMask, 0xA1F);
    EXPECT_EQ(reflective.enabledMask, 0);
    const HolderPosition& position = frames.GetPositions()[36];
    EXPECT_EQ(position.holderCode, 0x7706);
    EXPECT_EQ(position.scanStart, 14.7f);
    EXPECT_TRUE(frames.GetPositions()[93].alias);
    // The largest ratio of length to width among the frames, about 6.58.
    EXPECT_NEAR(frames.GetMaxAspectRatio(), 23.2 / 3.524, 1e-4);
}

TEST(FrameManagerTest, AnswersForTheConnectedScanner) {
    CFrameManager frames;
    // With no scanner connected there is still a usable default.
    EXPECT_EQ(frames.GetDefaultFrame(), 1);
    Scanner first(1);
    frames.SetScanner(&first);
    EXPECT_EQ(frames.GetMaxResolution(kFrame24x36, -1), 3.1665f);
    EXPECT_EQ(frames.FindFrame(kFrame24x36)->modelMask, 0xADF);
    EXPECT_EQ(frames.GetHolderType(kFrame24x36), 0);
    // An unknown id is no error: it gives a width of 0 and a kind of -1.
    EXPECT_EQ(frames.GetMaxResolution(FrameId{999}, -1), 0.0f);
    EXPECT_EQ(frames.GetHolderKind(FrameId{999}), -1);
    // A place and the kind at that place are inverse to each other, and a place past the end gives
    // -1.
    EXPECT_EQ(frames.GetHolderKindPlace(kFrame120x170), 4);
    EXPECT_EQ(frames.GetHolderKindAt(4), 12);
    EXPECT_EQ(frames.GetHolderKindAt(7), -1);

    Scanner ninth(9);
    ninth.opticsClass = 1;
    frames.SetScanner(&ninth);
    // The same id now leads to another entry. The mask 0xADF of the first one lacks the bit 0x100
    // of model 9, so that model has an entry of its own with its own holder type and width.
    EXPECT_EQ(frames.FindFrame(kFrame24x36)->modelMask, 0x100);
    EXPECT_EQ(frames.GetHolderType(kFrame24x36), 14);
    EXPECT_EQ(frames.GetMaxResolution(kFrame24x36, -1), 2.9852f);
    float width = 2.95f;
    // The width is changed in place, from 2.95 to the nearby 2.9852 that a frame really has.
    EXPECT_TRUE(frames.SnapWidth(width));
    EXPECT_EQ(width, 2.9852f);

    EXPECT_EQ(frames.GetHolderType(kFrameFlatbed60x180), 15) << "a flatbed's frame";

    Scanner sixth(6);
    frames.SetScanner(&sixth);
    EXPECT_EQ(frames.GetHolderType(kFrame60x60), 16);
    EXPECT_EQ(frames.GetHolderType(FrameId{27}), 27);
    EXPECT_EQ(frames.FindFrameByName("36x24"), 29) << "and not frame 8 of other scanners";

    Scanner feeder(5, kHolderStripFeeder);
    frames.SetScanner(&feeder);
    EXPECT_EQ(frames.GetDefaultFrame(), 44);
    // With a strip feeder inserted only its own frames can be found, even one as common as 60x60
    // is not.
    EXPECT_TRUE(frames.FindFrame(kFrameFeederHiRes));
    EXPECT_FALSE(frames.FindFrame(kFrame60x60));

    Scanner last(13);
    frames.SetScanner(&last);
    for (const auto& [category, frame] :
         {std::pair(kCategoryStrip, 45), std::pair(kCategoryMediumFormat, 50), std::pair(kCategoryFilm, 1)}) {
        // The holder is changed without a new call of SetScanner, and the default frame must
        // follow at once.
        last.holderCategory = category;
        EXPECT_EQ(frames.GetDefaultFrame(), frame);
    }
}

TEST(FrameManagerTest, ListsTheFramesThatTheUserShows) {
    CFrameManager frames;
    Scanner ninth(9);
    frames.SetScanner(&ninth);
    EXPECT_EQ(GetFrameList(frames),
              (std::vector<std::int32_t>{0, 35, 8, 26, 1, 3, 2, -2, 17, 18, 19, 20, -2, 21, 22, 23, 24}));
    EXPECT_EQ(frames.GetCustomFrameId(18), -1);
    EXPECT_EQ(frames.GetCustomFrameId(-1), -1);
    // Building the list alone must not count as a change by the user.
    EXPECT_FALSE(frames.IsChanged());

    frames.EnableFrame(FrameId{35}, false);
    EXPECT_TRUE(frames.IsChanged());
    EXPECT_EQ(GetFrameList(frames)[1], 8);
    frames.RestoreEnabledFrames();
    EXPECT_EQ(GetFrameList(frames)[1], 35);

    Scanner feeder(5, kHolderStripFeeder);
    frames.SetScanner(&feeder);
    EXPECT_EQ(GetFrameList(frames), (std::vector<std::int32_t>{47, 48, 49, 44}));
    Scanner sixth(6);
    frames.SetScanner(&sixth);
    EXPECT_EQ(GetFrameList(frames), (std::vector<std::int32_t>{25, 46, 29, 26, 56, 1, 3}));
    for (const auto& [id, shown] : frames.GetFrameSelection(CFrameManager::kSortForDisplay)) {
        EXPECT_NE(id, 16);
    }
    // Mounted slides stand among the other film, by their width.
    Scanner fifth(5);
    frames.SetScanner(&fifth);
    const auto byCategory = frames.GetFrameSelection(CFrameManager::kSortByCategory);
    // An id that is not in the list gives the list's length, so a missing slide frame would fail
    // the comparison below.
    const auto placeOf = [&](FrameId id) {
        return std::ranges::find(byCategory, id, &std::pair<FrameId, bool>::first) - byCategory.begin();
    };
    EXPECT_LT(placeOf(kFrameSlide), placeOf(kFrame60x60));
}

TEST(FrameManagerTest, EveryFrameInTheListsHasAWidth) {
    for (std::int32_t model = 1; model <= 13; ++model) {
        CFrameManager frames;
        Scanner scanner(model);
        scanner.opticsClass = scanner.GetModelOpticsClass();
        frames.SetScanner(&scanner);
        for (const std::int32_t frame : GetFrameList(frames)) {
            // Separators stand in the list too, and looking up a width for them would make no
            // sense.
            if (frame == CFrameManager::kFrameSeparator) continue;
            EXPECT_GT(frames.GetMaxResolution(FrameId{frame}, -1), 2.4f) << frame << " of model " << model;
        }
    }
}

TEST(FrameManagerTest, KeepsCustomFramesOnTheHolder) {
    CFrameManager frames;
    Scanner fifth(5);
    frames.SetScanner(&fifth);
    // kNoFrame asks for a new id, and 100 is the first one for custom frames.
    EXPECT_EQ(frames.SetCustomFrame(kFrameTransmission, kNoFrame, 20, 5, 10, "Strip"), 100);
    const FrameFormat* strip = frames.FindFrame(kFirstCustomFrame);
    ASSERT_TRUE(strip);
    // The holder is 28 cm long, so a frame of 10 that starts at 20 is moved back to 18.
    EXPECT_EQ(strip->offset, 18.0f);
    EXPECT_EQ(strip->length, 10.0f);
    EXPECT_EQ(strip->widthD, 5.0f);
    EXPECT_EQ(strip->enabledMask, 0xA1C);
    // A new size doesn't bring a hidden frame back into the lists.
    frames.EnableFrame(kFirstCustomFrame, false);
    frames.SetCustomFrame(kFrameTransmission, kFirstCustomFrame, 20, 5, 10, "Strip");
    // Hiding the frame cleared the bit of model 5, which is 0x10: 0xA1C becomes 0xA0C. Setting the
    // frame again must keep that.
    EXPECT_EQ(frames.FindFrame(kFirstCustomFrame)->enabledMask, 0xA0C);
    EXPECT_EQ(frames.SetCustomFrame(kFrameTransmission, FrameId{102}, 2, 5, 30, "alpha"), 102);
    // A frame of 30 does not fit anywhere, so it starts at 0 and is cut to 28.
    EXPECT_EQ(frames.FindFrame(FrameId{102})->offset, 0.0f);
    EXPECT_EQ(frames.FindFrame(FrameId{102})->length, 28.0f);
    // Ids 100 and 102 are taken, so the gap between them is used first.
    EXPECT_EQ(frames.NextFreeCustomFrameId(), 101);
    EXPECT_EQ(frames.SetCustomFrame(kFrame4x6Print, FrameId{7}, 0, 5, 5, "not a custom id"), -1);

    // Custom frames are numbered from 1 by name, without regard to case: alpha comes before Strip,
    // although a capital S sorts first as a byte. Built-in frames have number 0. The new name zeta
    // then moves Strip to the front.
    EXPECT_EQ(frames.GetCustomFrameNumber(kFirstCustomFrame), 2);
    EXPECT_EQ(frames.GetCustomFrameByNumber(1), 102);
    EXPECT_EQ(frames.GetCustomFrameNumber(kFrame60x60), 0);
    EXPECT_EQ(frames.FindFrameByName("ALPHA"), 102);
    frames.RenameCustomFrame(FrameId{102}, "zeta");
    EXPECT_EQ(frames.GetCustomFrameNumber(kFirstCustomFrame), 1);

    frames.CopyAsCustomFrame(FrameId{101}, kFrame4x5, "4x5 copy");
    EXPECT_EQ(frames.FindFrame(FrameId{101})->holderKind, 13);
    EXPECT_EQ(frames.FindFrame(FrameId{101})->widthC, 11.278f);
    frames.DeleteCustomFrame(FrameId{101});
    EXPECT_FALSE(frames.FindFrame(FrameId{101}));
    // A built-in frame cannot be deleted this way, so the call has no effect.
    frames.DeleteCustomFrame(kFrame60x60);
    EXPECT_TRUE(frames.FindFrame(kFrame60x60));
}

TEST(FrameManagerTest, FindsHolderPositions) {
    CFrameManager frames;
    Scanner first(1);
    frames.SetScanner(&first);
    EXPECT_EQ(frames.ResolveFrameId(kFrameMixed24x36, 1), 8);
    EXPECT_EQ(frames.ResolveFrameId(kFrameMixed24x36, 2), 0);
    // There is no position 9, so the frame itself comes back.
    EXPECT_EQ(frames.ResolveFrameId(kFrameMixed24x36, 9), 41);
    // The factor is where the position begins: the same 4.5 comes back as the offset of the holder
    // code below.
    EXPECT_EQ(frames.GetFrameFactor(kFrameMixed24x36, 2), 4.5f);
    EXPECT_EQ(frames.CountFrameVariants(kFrameMixed24x36, false), 2);
    EXPECT_EQ(frames.CountFrameVariants(kFrameMixed24x36, true), 3);
    EXPECT_EQ(frames.CountFrameVariants(FrameId{999}, false), 1);
    EXPECT_EQ(frames.GetVariantMaxResolution(kFrameMixed24x36, 1), 3.5f);
    EXPECT_EQ(frames.GetVariantMaxResolution(kFrameMixed24x36, 0), 3.5f);
    // Frame 0 is the second position of frame 41.
    EXPECT_EQ(frames.GetVariantMaxResolution(kFrame24x36, -1), 2.4f);
    EXPECT_EQ(frames.GetEffectiveMaxResolution(kFrame24x36, -1), 1.1f * 2.4f);
    EXPECT_EQ(frames.GetPositionScanStart(kFrame36x24x5, 3), 7.5f);
    // This frame has positions but no measurements for them, which gives a length of 0.
    EXPECT_EQ(frames.GetPositionLength(kFrame24x36x4, 1), 0.0f);
    EXPECT_EQ(frames.GetDefaultVariant(kFrame24x36x4), 0);
    EXPECT_TRUE(frames.HasVariantPosition(kFrameMixed24x36, FrameId{8}));

    EXPECT_EQ(frames.FindFrameForCode(0x7601, 2), 41);
    // The two failures differ: here the code is known but has no such position, while the next
    // code is not known at all.
    EXPECT_EQ(frames.FindFrameForCode(0x7601, 7), CFrameManager::kNoFrameForScanner);
    EXPECT_EQ(frames.FindFrameForCode(0x1234, 1), CFrameManager::kUnknownHolderCode);
    float offset = -1;
    EXPECT_EQ(frames.GetFrameForCode(0x7601, 2, offset), 41);
    EXPECT_EQ(offset, 4.5f);
    EXPECT_TRUE(frames.IsTargetCode(0x1234));
    EXPECT_FALSE(frames.IsTargetCode(0x4810));
    EXPECT_EQ(frames.GetFrameOfCustomCode(0x4810), 6);

    std::vector<CFrameManager::FramePosition> positions;
    // The vector is filled anew by each call, so one can serve them all.
    EXPECT_EQ(frames.ListFramePositions(kFrame36x24x5, kFrame36x24x5, CFrameManager::kPositionsWithGeometry,
                                        positions),
              5);
    EXPECT_EQ(positions.front(), std::pair(kFrame36x24x5, 1));
    EXPECT_EQ(positions.back(), std::pair(kFrame36x24x5, 5));
    // Asks which positions of the mixed holder take frame 0, and only the second does.
    EXPECT_EQ(frames.ListFramePositions(kFrameMixed24x36, kFrame24x36, CFrameManager::kPositionsOfVariant,
                                        positions),
              1);
    EXPECT_EQ(positions.front(), std::pair(kFrameMixed24x36, 2));
    // Its four positions have no geometry, so the frame counts as one place. Asked for all
    // positions, the same frame gives four.
    EXPECT_EQ(frames.ListFramePositions(kFrame24x36x4, kFrame24x36x4, CFrameManager::kPositionsWithGeometry,
                                        positions),
              1);
    EXPECT_EQ(
        frames.ListFramePositions(kFrame24x36x4, kFrame24x36x4, CFrameManager::kAllPositions, positions), 4);
    EXPECT_EQ(frames.ListFramePositions(FrameId{999}, FrameId{999}, CFrameManager::kPositionsWithGeometry,
                                        positions),
              1);
    // Even an unknown frame gives one entry, with -1 for the position, so a caller always has
    // something to go through.
    EXPECT_EQ(positions.front(), std::pair(FrameId{999}, -1));
}

TEST(FrameManagerTest, KeepsCustomPositionsInOrder) {
    CFrameManager frames;
    EXPECT_EQ(frames.NextFreeHolderCode(), 2048);
    frames.AddPosition(2048, 1, kFirstCustomFrame, FrameId{101}, 1.5f, 0x1);
    frames.AddPosition(2050, 1, kFirstCustomFrame, FrameId{101}, 1.5f, 0x1);
    // 2048 and 2050 are in use, and the gap between them comes first.
    EXPECT_EQ(frames.NextFreeHolderCode(), 2049);
    frames.DeleteCode(2050);

    const auto getIndexes = [&] {
        std::vector<int> indexes;
        for (const HolderPosition& position : frames.GetPositions()) {
            if (position.holderCode == 2048) indexes.push_back(position.index);
        }
        return indexes;
    };
    const std::size_t count = frames.GetPositions().size();
    // Code and position are already taken, so the entry is replaced and the table does not grow.
    frames.AddPosition(2048, 1, kFirstCustomFrame, FrameId{102}, 2.5f, 0x1);
    EXPECT_EQ(frames.GetPositions().size(), count);
    EXPECT_EQ(getIndexes(), (std::vector<int>{0}));
    frames.RenumberPositions(2048);
    // A position that is alone under its code gets number 1. As soon as there are several, they
    // count from 0 without gaps, whatever numbers they were added with.
    EXPECT_EQ(getIndexes(), (std::vector<int>{1}));
    frames.AddOrUpdatePosition(2048, 5, true, kFirstCustomFrame, FrameId{102}, 0.0f, 0x1);
    frames.AddOrUpdatePosition(2048, 9, true, kFirstCustomFrame, FrameId{103}, 0.0f, 0x1);
    frames.RenumberPositions(2048);
    EXPECT_EQ(getIndexes(), (std::vector<int>{0, 1, 2}));
    EXPECT_EQ(frames.NextFreeHolderCode(), 2051);
    frames.DeleteVariant(FrameId{102});
    // Deleting closes the gap as well, so the two that are left count from 0 again.
    EXPECT_EQ(getIndexes(), (std::vector<int>{0, 1}));
    frames.DeleteFramePositions(kFirstCustomFrame);
    EXPECT_TRUE(getIndexes().empty());
}

TEST(FrameManagerTest, KeepsItsStoredForm) {
    CFrameManager frames;
    const std::vector<std::uint8_t> fresh = WriteRecord(frames);
    ASSERT_EQ(fresh.size(), 369u);
    // After the leading 02 comes the count, 60, and then for each built-in frame its id and two
    // masks. Id 0 appears twice, with 0ADF and with 0100, the entry for model 9. That makes 3 + 60
    // * 6 = 363 bytes, and the last six are the counts of three empty lists.
    EXPECT_EQ(ToHex({fresh.begin(), fresh.begin() + 15}), "02 00 3C 00 00 0A DF 0A DF 00 00 01 00 01 00");
    EXPECT_EQ(ToHex({fresh.end() - 6, fresh.end()}), "00 00 00 00 00 00");
    CFrameManager copy;
    EXPECT_EQ(ReadRecord(copy, fresh), 369);
    EXPECT_EQ(WriteRecord(copy), fresh);

    frames.SetCustomFrame(kFrame60x60, kFirstCustomFrame, 1.0f, 2.0f, 4.0f,
                          "A name that is longer than thirty-one characters");
    frames.SetCustomFrame(kFrame60x60, FrameId{101}, 1.0f, 2.0f, 4.0f, "Part");
    frames.AddOrUpdatePosition(2048, 1, true, kFirstCustomFrame, FrameId{101}, 0.5f, 0x43);
    frames.SetPositionGeometry(2048, 1, 0.25f, 1.0f, 2.0f);
    frames.SetEnabledMask(kFrameMixed24x36, 0xBDF, 0x1);
    const std::vector<std::uint8_t> stored = WriteRecord(frames);
    // After the name Part and its closing zero come one position, with code 0800 and frames 64 and
    // 65 in hexadecimal, and one geometry with the floats 0.25, 1 and 2.
    EXPECT_NE(ToHex(stored).find("50 61 72 74 00 00 01 08 00 01 01 3F 00 00 00 00 64 00 65 00 43 "
                                 "00 01 08 00 01 3E 80 00 00 3F 80 00 00 40 00 00 00"),
              std::string::npos);

    EXPECT_EQ(ReadRecord(copy, stored), static_cast<std::int64_t>(stored.size()));
    // A name keeps at most 31 characters.
    EXPECT_EQ(copy.FindFrame(kFirstCustomFrame)->name, "A name that is longer than thir");
    EXPECT_EQ(copy.FindFrame(kFirstCustomFrame)->widthA, 6.333f);
    // The position ties frame 101 to frame 100, and reading sets up the link by name and number
    // again.
    EXPECT_EQ(copy.FindFrame(FrameId{101})->linkName, "A name that is longer than thir");
    EXPECT_EQ(copy.FindFrame(FrameId{101})->linkPosition, 1);
    EXPECT_EQ(copy.FindFrame(kFrameMixed24x36)->enabledMask, 0x1);
    EXPECT_EQ(copy.GetPositions().back().length, 2.0f);

    // A frame for no scanner is one for all that take its holder.
    std::string withoutScanners = ToHex(stored);
    // Looks for the two masks of 0043 right before the name Part. Their four bytes take 11
    // characters as text, which are then replaced by zeros.
    const std::size_t masks = withoutScanners.find("00 43 00 43 50 61 72 74");
    ASSERT_NE(masks, std::string::npos);
    CFrameManager other;
    ReadRecord(other, FromHex(withoutScanners.replace(masks, 11, "00 00 00 00")));
    EXPECT_EQ(other.FindFrame(FrameId{101})->modelMask, 0x43);

    for (std::size_t length = 0; length < stored.size(); ++length) {
        CFrameManager cut;
        EXPECT_THROW(ReadRecord(cut, {stored.begin(), stored.begin() + length}), std::runtime_error)
            << length;
        // A record that breaks off must change nothing: the manager still writes the same bytes as
        // a new one, whichever byte was the last.
        ASSERT_EQ(WriteRecord(cut), fresh) << length;
    }
}

TEST(FrameManagerTest, DescriptionTakesAFrameThatTheScannerHas) {
    CImageDescription description;
    Scanner feeder(5, kHolderStripFeeder);
    GetFrameManager().SetScanner(&feeder);
    // False means that the frame was not available and has been replaced, here by the default of
    // the feeder. The second call finds nothing left to change.
    EXPECT_FALSE(description.ValidateFrame());
    EXPECT_EQ(description.GetFrame(), 44);
    EXPECT_TRUE(description.ValidateFrame());
    // The shared manager outlives this test, while the scanner is a local, so it has to be let go
    // before the test ends.
    GetFrameManager().SetScanner(nullptr);
    EXPECT_TRUE(description.ValidateFrame());
}

// A line across a holder: apertures every 0.1125 cm, bright at both ends and for each bit that is set.
std::vector<std::uint16_t> MakeHolderLine(int code, double resolution, double width) {
    const auto toPixel = [&](double centimetres) {
        return static_cast<int>(centimetres * resolution / 2.54);
    };
    // Three values for each pixel, all dark. Only the middle one of them is lit later.
    std::vector<std::uint16_t> line(3 * toPixel(width), 100);
    const double pitch = 0.1;
    // Sixteen steps to the left of the centre, so a line of 6 cm has its apertures between 1.4 and
    // 4.6 cm.
    const double first = width / 2 - 16 * pitch;
    const auto lightAperture = [&](int step) {
        const double centre = first + step * pitch;
        for (int pixel = toPixel(centre - pitch / 2); pixel < toPixel(centre + pitch / 2); ++pixel) {
            line[3 * pixel + 1] = 15000;
        }
    };
    lightAperture(0);
    lightAperture(32);
    // The bits stand on the even steps between the two end marks, from bit 14 at step 2 to bit 0
    // at step 30. The odd steps stay dark, so that neighbouring bits can be told apart.
    for (int bit = 0; bit < 15; ++bit) {
        if (code >> bit & 1) lightAperture(30 - 2 * bit);
    }
    return line;
}

TEST(HolderCodeTest, ReadsTheAperturesOfAHolder) {
    const float resolution = 1200, width = 6;
    for (const int code : {1, 0x7601, 0x7FFF, 0x2AAA, 0x4810}) {
        const std::vector<std::uint16_t> line = MakeHolderLine(code, resolution, width);
        EXPECT_EQ(DetectHolderCode(0, line.data(), resolution, width), code);
        // The first argument is a level of brightness. 14000 lies between the dark 100 and the
        // bright 15000, so the code is found as before, while 40000 is above both.
        EXPECT_EQ(DetectHolderCode(14000, line.data(), resolution, width), code);
        // In this light the apertures are dark.
        EXPECT_EQ(DetectHolderCode(40000, line.data(), resolution, width), 0);
    }
    const std::vector<std::uint16_t> empty(3 * 2834, 16000);
    // A line that is bright all over has no holder in it and gives -1; a dark one has something in
    // the way but no code, and gives 0.
    EXPECT_EQ(DetectHolderCode(0, empty.data(), resolution, width), -1);
    const std::vector<std::uint16_t> film(3 * 2834, 500);
    EXPECT_EQ(DetectHolderCode(0, film.data(), resolution, width), 0);
    // Lines that are too short for a code.
    for (const float narrow : {0.0f, 0.01f, 1.0f, 3.0f}) {
        DetectHolderCode(0, film.data(), resolution, narrow);
        DetectHolderCode(0, empty.data(), resolution, narrow);
    }
}

TEST(FilmStripTest, TellsPitchAndGap) {
    EXPECT_EQ(GetStripPitch('5'), 7.0f);
    EXPECT_EQ(GetStripGap('5'), 0.5f);
    EXPECT_EQ(GetStripGap('-'), 0.15f);
    // An unknown letter has no pitch, but still gets a small gap.
    EXPECT_EQ(GetStripPitch('x'), 0.0f);
    EXPECT_EQ(GetStripGap('x'), 0.1f);
}

}  // namespace
