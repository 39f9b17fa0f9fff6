/*
 * Checks a cache that keeps whole pictures in a file and reduced copies in a few memory slots. Put
 * stores a picture under a key, and Get returns either the reduced copy or the full size. The file
 * comes from a factory in memory, so a test can overwrite it or declare the disk full, and so see
 * where a picture was read from and which one had to give way. A counting mutex shows whether
 * locks and unlocks balance.
 */
#include "engine/pipeline/view/image_cache.h"

#include <gtest/gtest.h>

#include "engine/foundation/streams/temporary_file.h"
#include "engine/foundation/threads/mutex.h"
#include "tests/support/engine/memory_stream_factory.h"

namespace {

class CountingMutex : public CXMutex {
public:
    // Nothing is really locked; the depth is counted in a variable of the test, which must outlive
    // the mutex.
    explicit CountingMutex(std::int32_t& depth) : m_depth(depth) {}
    bool Lock(bool) override { return ++m_depth > 0; }
    void Unlock() override { --m_depth; }

private:
    std::int32_t& m_depth;
};

struct ImageCacheTest : testing::Test {
    static constexpr std::int32_t kSlotBytes = 16 * 16 * 3 + 8;

    MemoryStreamFactory factory;
    // Declared before the cache, whose mutex counts in it, and therefore destroyed after it.
    std::int32_t lockDepth = 0;
    // Room for three reduced copies and for pictures of 30 x 30.
    CImageCache cache{3 * kSlotBytes, 30 * 30 * 3 + 8, std::make_unique<CountingMutex>(lockDepth)};
    std::int32_t width = 0;
    std::int32_t height = 0;
    std::vector<std::uint8_t> pixels;

    ImageCacheTest() { cache.SetThumbnailSize(16, 16); }
    ~ImageCacheTest() override { EXPECT_EQ(lockDepth, 0); }

    bool Put(const std::string& key, std::int32_t pictureWidth, std::int32_t pictureHeight,
             std::uint8_t level) {
        const std::vector<std::uint8_t> picture(3 * pictureWidth * pictureHeight, level);
        return cache.Put(key, pictureWidth, pictureHeight, picture.data());
    }
    bool Get(const std::string& key, bool fullSize = false) {
        // The buffer is cleared first, so bytes that Get did not write read as 0 and no earlier
        // result can pass for a new one.
        pixels.assign(30 * 30 * 3, 0);
        return cache.Get(key, width, height, pixels.data(), fullSize);
    }
};

TEST_F(ImageCacheTest, ReducesPicturesByWholeFactors) {
    ASSERT_TRUE(Put("large", 30, 20, 200));
    ASSERT_TRUE(Get("large"));
    // 30 is too wide for 16, and a whole factor of 2 gives 15 x 10. The picture is not stretched
    // to the full 16, and the byte after its last one stays 0.
    EXPECT_EQ(width, 15);
    EXPECT_EQ(height, 10);
    EXPECT_EQ(pixels[0], 200);
    EXPECT_EQ(pixels[15 * 10 * 3 - 1], 200);
    EXPECT_EQ(pixels[15 * 10 * 3], 0);

    ASSERT_TRUE(Get("large", true));
    EXPECT_EQ(width, 30);
    EXPECT_EQ(pixels[30 * 20 * 3 - 1], 200);

    ASSERT_TRUE(Put("small", 10, 8, 100));
    ASSERT_TRUE(Get("small"));
    EXPECT_EQ(width, 10);
    EXPECT_EQ(height, 8);
}

TEST_F(ImageCacheTest, KeepsThePicturesUsedLast) {
    EXPECT_EQ(cache.GetSlotCount(), 3);
    for (const std::uint8_t level : {1, 2, 3, 4}) {
        Put(std::to_string(level), 10, 10, level);
    }
    // These reads leave 2 as the one unused for longest, since 1 is read twice. Reading 4 next
    // therefore takes the slot of 2.
    Get("1");
    Get("2");
    Get("3");
    Get("1");
    // From now on the file cannot tell: it gives other pictures than memory does.
    const auto spoilFile = [this] {
        for (const auto& [path, file] : factory.files) {
            std::vector<std::uint8_t> record(30 * 30 * 3 + 8, 99);
            // There are four records, one per picture. The first 8 bytes of each stay as they are
            // and only the pixels become 99.
            for (std::int32_t i = 0; i < 4; ++i) {
                file->Seek(i * std::int64_t(record.size()) + 8);
                file->Write(record.data(), 30 * 30 * 3);
            }
        }
    };
    Get("4");
    spoilFile();
    for (const std::uint8_t level : {1, 3, 4}) {
        ASSERT_TRUE(Get(std::to_string(level)));
        EXPECT_EQ(pixels[0], level);
    }
    // 2 lost its slot and comes from the spoilt file. It takes the slot of 1, which was read
    // before 3 and 4.
    Get("2");
    EXPECT_EQ(pixels[0], 99);
    // A removed picture's place is taken first.
    cache.Remove("4");
    EXPECT_FALSE(cache.Contains("4"));
    Put("5", 10, 10, 5);
    Get("5");
    // 3 is now the one unused for longest. It is still in memory only because 5 went into the slot
    // that 4 left free.
    Get("3");
    EXPECT_EQ(pixels[0], 3);
    cache.Clear();
    // Clear empties the memory but not the file, so 3 is still found, now with the spoilt pixels.
    Get("3");
    EXPECT_EQ(pixels[0], 99);
}

TEST_F(ImageCacheTest, TheOneNotUsedForLongestMakesRoomForANewOne) {
    CImageCache small(3 * kSlotBytes, 30 * 30 * 3 + 8, std::make_unique<CountingMutex>(lockDepth), {3, 2});
    const auto put = [&](const std::string& key, std::uint8_t level) {
        const std::vector<std::uint8_t> picture(3 * 10 * 10, level);
        ASSERT_TRUE(small.Put(key, 10, 10, picture.data()));
    };
    // Reading counts as use, so the order of the keys matters: after "cad" it is c that has gone
    // unused for longest. The level of a picture is the character code of its key, which shows
    // that the right one came back.
    const auto expectHeld = [&](const std::string& keys, const std::string& gone) {
        pixels.assign(30 * 30 * 3, 0);
        for (const char key : keys) {
            ASSERT_TRUE(small.Get({key}, width, height, pixels.data(), true)) << key;
            EXPECT_EQ(pixels[0], key);
        }
        for (const char key : gone)
            EXPECT_FALSE(small.Contains({key}) || small.Get({key}, width, height, pixels.data(), false))
                << key;
    };
    small.SetThumbnailSize(16, 16);
    for (const char key : {'a', 'b', 'c'})
        put({key}, key);
    // Reading a makes b the next to go.
    expectHeld("a", "");
    put("d", 'd');
    expectHeld("cad", "b");
    // A picture that is removed leaves its room.
    small.Remove("a");
    // Without the room left by a, this would push out c, which is expected to be held below.
    put("e", 'e');
    expectHeld("cde", "ab");

    // The disk is full: the cache goes on in memory, with less.
    factory.fullFile = GetTemporaryBeside({}).GetFullPath();
    put("f", 'f');
    // The picture that meets the full disk is still accepted, but from here on there is room for
    // two instead of three. So g and h together push out f.
    EXPECT_EQ(small.GetCapacity(), 2);
    put("g", 'g');
    put("h", 'h');
    expectHeld("gh", "cdef");
}

TEST_F(ImageCacheTest, RefusesWhatHasNoRoom) {
    // One column more than the 30 x 30 a record has room for.
    EXPECT_FALSE(Put("huge", 31, 30, 1));
    EXPECT_FALSE(cache.Contains("huge"));
    EXPECT_FALSE(Get("huge"));
    cache.Remove("huge");
    // A picture that is put again takes the place of the old one, also when it is smaller.
    Put("a", 30, 30, 1);
    Put("b", 30, 30, 2);
    Put("a", 2, 2, 3);
    Get("a", true);
    EXPECT_EQ(width, 2);
    // 2 x 2 pixels take 12 bytes, so this is the last of them. That b still reads 2 shows that the
    // smaller picture did not disturb its neighbour.
    EXPECT_EQ(pixels[11], 3);
    Get("b", true);
    EXPECT_EQ(pixels[0], 2);
}

}  // namespace
