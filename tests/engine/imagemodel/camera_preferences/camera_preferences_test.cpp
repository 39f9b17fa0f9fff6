/*
 * Checks that CCameraPreferences reads its own binary form and forms that end earlier or hold more
 * matrices than it has room for. WriteChanged makes a record with values unlike the defaults, the
 * tests cut or patch it at the offsets below, and Read returns one value from each part of it.
 * Those offsets are sums of the sizes of the groups, so a change to the written form has to be
 * followed here.
 */
#include "engine/imagemodel/preferences/camera_preferences.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/foundation/streams/stream_memory.h"

namespace {

using Bytes = std::vector<std::uint8_t>;

// Places in the binary form, counted by hand.
constexpr std::size_t kGroups = 146;
constexpr std::size_t kRevisionGroup = kGroups + 11 + 9 + 14 + 6 + 2 + 2 + 14 + 5 + 5;
// The sum gives 295. The 361 bytes added next are one count byte and ten matrices of nine
// four-byte floats.
constexpr std::size_t kMatrixGroup = kRevisionGroup + 2 + 2 + 2 + 2 + 5 + 2 + 11 + 2 + 20 + 2 + 3 + 2 + 26;
// The sum gives 676, and the 109 bytes after it are a count byte and three matrices of 36 bytes.
constexpr std::size_t kExtraMatrixGroup = kMatrixGroup + 361 + 9 + 6 + 5;
constexpr std::size_t kTail = kExtraMatrixGroup + 109 + 3 + 2 + 2 + 3 + 2 + 2 + 1;

Bytes WriteChanged() {
    CCameraPreferences preferences;
    preferences.m_nDemosaicOptions = 7;
    preferences.m_bCaptureVariant = true;
    preferences.m_aafColorMatrix[9][8] = 5;
    preferences.m_nPreviewDumpCounter = -3;
    preferences.m_nColumnNoiseLevel = 77;
    CStreamMemory stream;
    preferences.Write(stream);
    return stream.GetBytes();
}

// Of the core, an early and the last group, and the tail.
std::tuple<int, float, int, int> Read(const Bytes& bytes) {
    CStreamMemory stream(bytes);
    CCameraPreferences preferences;
    preferences.Read(stream);
    EXPECT_EQ(preferences.m_bCaptureVariant, preferences.m_nDemosaicOptions == 7);
    EXPECT_LE(preferences.m_nExtraMatrixCount, 6);
    return {preferences.m_nDemosaicOptions, preferences.m_aafColorMatrix[9][8],
            preferences.m_nPreviewDumpCounter, preferences.m_nColumnNoiseLevel};
}

TEST(CameraPreferencesTest, ReadsItsOwnFormAndOlderOnes) {
    const Bytes whole = WriteChanged();
    ASSERT_EQ(whole.size(), kTail + 14);
    EXPECT_EQ(Read(whole), std::tuple(7, 5.0f, -3, 77));

    // The byte before the tail closes the list of groups, so it is copied along with the tail.
    // Without it the reader would take the tail for another group.
    const auto endingAt = [&](std::size_t group) {
        Bytes bytes(whole.begin(), whole.begin() + group);
        bytes.insert(bytes.end(), whole.begin() + kTail - 1, whole.end());
        return bytes;
    };
    // The matrices come before the cut and are kept; the counter belongs to a later group and
    // falls back to 0.
    EXPECT_EQ(Read(endingAt(kExtraMatrixGroup)), std::tuple(7, 5.0f, 0, 77));
    const std::tuple defaultsButTheTail(40, 1.5584f, 0, 77);
    // Without the revision group, or with another revision in it, even the values read before it
    // go back to their defaults, while the tail still counts.
    EXPECT_EQ(Read(endingAt(kRevisionGroup)), defaultsButTheTail);
    Bytes bytes = whole;
    bytes[kRevisionGroup + 1] = 17;
    EXPECT_EQ(Read(bytes), defaultsButTheTail);

    bytes = whole;
    // A tail that breaks off leaves its missing values at their defaults, here 4 for the noise
    // level, and does not touch the groups.
    bytes.resize(kTail + 6);
    EXPECT_EQ(Read(bytes), std::tuple(7, 5.0f, -3, 4));
}

TEST(CameraPreferencesTest, SkipsMatricesThatItHasNoRoomFor) {
    Bytes bytes = WriteChanged();
    // Three extra matrices are stored, so a count of 8 needs five more. This group is patched
    // first because an insertion into the earlier matrix group would move its offset.
    bytes[kExtraMatrixGroup] = 8;
    bytes.insert(bytes.begin() + kExtraMatrixGroup + 109, 5 * 36, 1);
    bytes[kMatrixGroup] = 11;
    bytes.insert(bytes.begin() + kMatrixGroup + 361, 36, 1);
    EXPECT_EQ(Read(bytes), std::tuple(7, 5.0f, -3, 77));
}

}  // namespace
