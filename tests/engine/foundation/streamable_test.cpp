#include "engine/foundation/streams/streamable.h"

#include <gmock/gmock.h>

#include "engine/foundation/archives/xml_key_coder.h"
#include "engine/foundation/streams/stream_memory.h"
#include "engine/foundation/time/date_time.h"

using testing::ElementsAre;

namespace {

struct BareRecord : CStreamable {};

struct NumberedRecord : CStreamable {
    std::int16_t GetTypeID() const override { return 0x0123; }
    void Write(CStream& stream) const override {
        CStreamable::Write(stream);
        stream.WriteInt32(value);
    }
    void Read(CStream& stream) override {
        CStreamable::Read(stream);
        value = stream.ReadInt32();
    }
    std::int32_t value = 0;
};

const RegisteredRecord<NumberedRecord> numberedRecord(0x0123);

TEST(Streamable, ARecordWithoutFieldsIsItsVersion) {
    const BareRecord record;
    EXPECT_EQ(record.GetSize(false), 1);
    EXPECT_EQ(record.GetSize(true), 5);
    CStreamMemory stream;
    record.WriteSized(stream);
    EXPECT_THAT(stream.GetBytes(), ElementsAre(0, 0, 0, 1, 1));
}

TEST(Streamable, ASizedRecordEndsWhereItsSizeSays) {
    struct Case {
        std::int32_t size;
        std::int64_t end;
    };
    // Longer than what is read, as from a newer version; shorter; and what only a damaged file holds.
    for (const Case& example : {Case{12, 16}, Case{2, 6}, Case{0, 4}, Case{-400, 4}}) {
        CStreamMemory stream;
        stream.WriteInt32(example.size);
        stream.WriteUInt8(1);
        stream.WriteInt32(77);
        stream.SetLength(40);
        stream.Seek(0);
        NumberedRecord record;
        record.ReadSized(stream);
        EXPECT_EQ(record.value, 77);
        EXPECT_EQ(stream.Tell(), example.end);
    }
}

TEST(Streamable, TheFactoryMakesRegisteredRecordsOnly) {
    CStreamMemory stream;
    NumberedRecord record;
    record.value = 5;
    record.WriteWithType(stream);
    EXPECT_THAT(stream.GetBytes(), ElementsAre(0x01, 0x23, 1, 0, 0, 0, 5));

    stream.Seek(0);
    const std::unique_ptr<CStreamable> made = CStreamable::CreateFromStream(stream);
    ASSERT_NE(dynamic_cast<NumberedRecord*>(made.get()), nullptr);
    EXPECT_EQ(static_cast<NumberedRecord&>(*made).value, 5);
    EXPECT_EQ(made->GetReadVersion(), 1);

    CStreamMemory unknown({0, 9, 1, 2, 3});
    EXPECT_EQ(CStreamable::CreateFromStream(unknown), nullptr);
    EXPECT_EQ(unknown.Tell(), 2);
}

TEST(Streamable, TheKeyedFormHoldsTheVersion) {
    CXmlKeyCoder coder;
    BareRecord record;
    record.WriteTagged(coder);
    EXPECT_EQ(coder.ReadLong("streamableVersion"), 1);
    record.ReadTagged(coder);
    EXPECT_EQ(record.GetReadVersion(), 1);
    CXmlKeyCoder empty;
    record.ReadTagged(empty);
    EXPECT_EQ(record.GetReadVersion(), 0);
}

TEST(DateTime, HasABinaryFormOfNineBytes) {
    CStreamMemory stream;
    CDateTime(2005, 1, 2, 3, 4, 5).WriteSized(stream);
    EXPECT_THAT(stream.GetBytes(), ElementsAre(0, 0, 0, 9, 1, 0x07, 0xD5, 1, 2, 3, 4, 5, 0));

    stream.Seek(0);
    CDateTime read;
    read.ReadSized(stream);
    EXPECT_TRUE(read.IsEqual(CDateTime(2005, 1, 2, 3, 4, 5)));
    EXPECT_EQ(stream.Tell(), 13);

    // Version 2 makes the reader take the ninth byte too.
    CStreamMemory newer({2, 0x07, 0xD5, 1, 2, 3, 4, 5, 0, 99});
    read.Read(newer);
    EXPECT_EQ(newer.Tell(), 9);
    CStreamMemory older({1, 0x07, 0xD5, 1, 2, 3, 4, 5, 0, 99});
    read.Read(older);
    EXPECT_EQ(older.Tell(), 8);
}

}  // namespace
