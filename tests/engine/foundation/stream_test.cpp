#include "engine/foundation/streams/stream.h"

#include <gmock/gmock.h>

#include <numeric>
#include <stdexcept>

#include "engine/foundation/streams/stream_buffer.h"
#include "engine/foundation/streams/stream_direct_memory.h"
#include "engine/foundation/streams/stream_memory.h"
#include "engine/foundation/streams/stream_null.h"

using testing::ElementsAre;
using testing::ElementsAreArray;

namespace {

using Bytes = std::vector<std::uint8_t>;

Bytes CountingBytes(std::size_t count) {
    Bytes bytes(count);
    std::iota(bytes.begin(), bytes.end(), std::uint8_t{0});
    return bytes;
}

void WriteOneOfEach(CStream& stream) {
    stream.WriteBool(true);
    stream.WriteInt8(-2);
    stream.WriteInt16(0x0102);
    stream.WriteInt32(0x01020304);
    stream.WriteFloat(1.5F);
    stream.WriteDouble(2.0);
    stream.WriteCString("AB");
    stream.WriteString("");
}

void ExpectOneOfEach(CStream& stream) {
    EXPECT_TRUE(stream.ReadBool());
    EXPECT_EQ(stream.ReadInt8(), -2);
    EXPECT_EQ(stream.ReadInt16(), 0x0102);
    EXPECT_EQ(stream.ReadInt32(), 0x01020304);
    EXPECT_EQ(stream.ReadFloat(), 1.5F);
    EXPECT_EQ(stream.ReadDouble(), 2.0);
    EXPECT_EQ(stream.ReadString(), "AB");
    EXPECT_EQ(stream.ReadString(), "");
}

TEST(Stream, WritesMostSignificantBytesFirstButTheLowWordOfADoubleFirst) {
    CStreamMemory stream;
    WriteOneOfEach(stream);
    EXPECT_THAT(stream.GetBytes(), ElementsAre(1, 0xFE, 1, 2, 1, 2, 3, 4, 0x3F, 0xC0, 0, 0, 0, 0, 0, 0, 0x40,
                                               0, 0, 0, 'A', 'B', 0, 0));
    stream.Seek(0);
    ExpectOneOfEach(stream);
}

TEST(Stream, LittleEndianPutsTheHighWordOfADoubleFirst) {
    CStreamMemory stream;
    stream.SetLittleEndian();
    WriteOneOfEach(stream);
    EXPECT_THAT(stream.GetBytes(), ElementsAre(1, 0xFE, 2, 1, 4, 3, 2, 1, 0, 0, 0xC0, 0x3F, 0, 0, 0, 0x40, 0,
                                               0, 0, 0, 'A', 'B', 0, 0));
    stream.Seek(0);
    ExpectOneOfEach(stream);
}

// A value that the data hold in part only must not be made up from that part.
TEST(Stream, DataThatEndTooEarlyReadAsZero) {
    CStreamMemory whole;
    whole.WriteDouble(-1.25);
    for (std::size_t length = 0; length < 8; ++length) {
        Bytes bytes(whole.GetBytes().begin(), whole.GetBytes().begin() + length);
        EXPECT_EQ(CStreamMemory(bytes).ReadDouble(), 0) << length;
    }
    EXPECT_EQ(CStreamMemory(Bytes(3, 7)).ReadInt32(), 0);
    EXPECT_EQ(CStreamMemory(Bytes(1, 7)).ReadInt16(), 0);
    EXPECT_EQ(CStreamMemory(Bytes{'A', 'B'}).ReadString(), "AB");
}

TEST(Stream, TextOfAFixedLengthHasNoZeroWhenItIsFull) {
    CStreamMemory stream(Bytes{'A', 'B', 'C', 'D', 'E', 'F', 0, 'G'});
    char text[6] = "-----";
    stream.ReadCString(text, 4);
    EXPECT_STREQ(text, "ABCD-");
    stream.ReadCString(text, 5);
    EXPECT_STREQ(text, "EF");
    EXPECT_EQ(stream.Tell(), 7);
}

struct CountingStream : CStreamMemory {
    void Write(const void* source, std::int32_t count) override {
        writes.push_back(count);
        return CStreamMemory::Write(source, count);
    }
    std::int32_t Read(void* destination, std::int32_t count) override {
        ++reads;
        return CStreamMemory::Read(destination, count);
    }
    std::vector<std::int32_t> writes;
    int reads = 0;
};

TEST(Stream, ArraysMoveInPieces) {
    std::vector<std::uint16_t> values(10241);
    std::iota(values.begin(), values.end(), std::uint16_t{0});
    CountingStream stream;
    stream.WriteInt16Array(values.data(), 10241);
    EXPECT_THAT(stream.writes, ElementsAre(20480, 2));
    EXPECT_EQ(stream.GetBytes()[2 * 0x0203], 2);
    EXPECT_EQ(stream.GetBytes()[2 * 0x0203 + 1], 3);

    std::vector<std::uint16_t> read(10243, 9);
    stream.Seek(0);
    EXPECT_EQ(stream.ReadInt16Array(read.data(), 10243), 10241);
    values.resize(10243);
    EXPECT_EQ(read, values);
}

TEST(StreamNull, CountsWhatIsWritten) {
    CStreamNull stream;
    WriteOneOfEach(stream);
    EXPECT_EQ(stream.Tell(), 24);
    EXPECT_EQ(stream.GetSize(), 24);
}

TEST(StreamDirectMemory, StaysInsideItsBlock) {
    Bytes block(100);
    CStreamDirectMemory stream(block.data(), 100);
    EXPECT_FALSE(stream.IsBigEndian());

    stream.Seek(95);
    Bytes ten(10, 7);
    EXPECT_THROW(stream.Write(ten.data(), 10), std::runtime_error);
    EXPECT_EQ(stream.Read(ten.data(), 10), 0);
    EXPECT_THAT(ten, ElementsAreArray(Bytes(10, 7)));
    EXPECT_EQ(stream.Tell(), 95);
    // Position and count together need more than 32 bits.
    EXPECT_EQ(stream.Read(ten.data(), INT32_MAX), 0);

    stream.Write(ten.data(), 5);
    EXPECT_EQ(block[99], 7);
    stream.Seek(200);
    EXPECT_EQ(stream.Tell(), 100);
}

TEST(StreamBuffer, ReadsWhatTheInnerStreamHoldsWhateverTheSizes) {
    const Bytes bytes = CountingBytes(100);
    for (const std::int32_t bufferSize : {0, 1, 7, 16, 100, 200}) {
        CStreamMemory inner(bytes);
        CStreamBuffer stream(bufferSize, &inner);
        Bytes read;
        for (std::int32_t count = 1; read.size() < bytes.size(); ++count) {
            Bytes part(count);
            part.resize(stream.Read(part.data(), count));
            read.insert(read.end(), part.begin(), part.end());
            EXPECT_EQ(stream.Tell(), static_cast<std::int64_t>(read.size()));
        }
        EXPECT_EQ(read, bytes) << bufferSize;
        EXPECT_EQ(stream.ReadUInt8(), 0);

        stream.Seek(42);
        EXPECT_EQ(stream.ReadUInt8(), 42);
        stream.Seek(40);
        EXPECT_EQ(stream.ReadUInt8(), 40);
    }
}

TEST(StreamBuffer, SavesCallsOfTheInnerStream) {
    CountingStream inner;
    {
        CStreamBuffer stream(64, &inner);
        for (int i = 0; i < 40; ++i)
            stream.WriteInt32(i);
        EXPECT_EQ(inner.writes.size(), 2U);
    }
    EXPECT_EQ(inner.GetSize(), 160);
    inner.Seek(0);
    CStreamBuffer stream(64, &inner);
    for (int i = 0; i < 40; ++i)
        EXPECT_EQ(stream.ReadInt32(), i);
    EXPECT_EQ(inner.reads, 3);
}

TEST(StreamBuffer, ReadsOnWhereAWriteEnded) {
    CStreamMemory inner(CountingBytes(10));
    CStreamBuffer stream(64, &inner);
    stream.WriteUInt8(100);
    EXPECT_EQ(stream.ReadUInt8(), 1);
    EXPECT_EQ(inner.GetBytes()[0], 100);
}

TEST(StreamBuffer, ReadsAMemoryBlockToItsLastByte) {
    Bytes block = CountingBytes(10);
    CStreamDirectMemory inner(block.data(), 10);
    CStreamBuffer stream(64, &inner);
    EXPECT_FALSE(stream.IsBigEndian());
    for (int i = 0; i < 10; ++i)
        EXPECT_EQ(stream.ReadUInt8(), i);
}

struct FullDisk : CStreamMemory {
    void Write(const void* source, std::int32_t count) override { throw std::runtime_error("disk full"); }
};

TEST(StreamBuffer, LetsTheErrorsOfTheInnerStreamThroughButNotOutOfItsDestructor) {
    FullDisk inner;
    CStreamBuffer stream(64, &inner);
    stream.WriteInt32(1);
    EXPECT_THROW(stream.Flush(), std::runtime_error);
    stream.WriteInt32(1);
}

}  // namespace
