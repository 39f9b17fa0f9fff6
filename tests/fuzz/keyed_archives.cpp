// Keyed XML archives: every record, and the message catalogue.
#include <array>

#include "engine/foundation/texts/message_factory.h"
#include "engine/foundation/threads/progress.h"
#include "tests/fuzz/fuzzing.h"
#include "tests/fuzz/records.h"
#include "tests/support/engine/memory_stream_factory.h"

namespace {

// Reads damaged XML archives into a record or into the message catalogue. The leading byte is the
// record's place in MakeRecords, and the number after the last record means the catalogue, whose
// text is put into this factory as messages.xml. For a record, the archive is first searched for
// values of every kind under fixed keys; then the record is read and written twice, and both
// written texts must be the same.
MemoryStreamFactory factory;

class Catalogue : public CMessageFactory {
public:
    void ShowText(const char*) override {}
    // Nobody is there to answer, so each question gets a no.
    bool AskYesNo(const char*) override { return false; }
    std::unique_ptr<CProgress> CreateProgress() override { return nullptr; }
};

std::unique_ptr<CKeyCoder> OpenArchive(std::string_view text) {
    CStreamMemory stream = ToStream(text);
    return factory.CreateKeyCoder(&stream, static_cast<std::int32_t>(text.size()));
}

// Every kind of value under the keys that the archive of messages has, and under none.
void ReadValues(CKeyCoder& archive) {
    for (const char* key : {"Messages", "Camera", "Name", ""}) {
        std::array<double, 4> numbers{};
        std::array<bool, 4> switches{};
        std::array<std::int32_t, 4> longs{};
        std::int32_t count = 4;
        archive.ReadLongArray(key, longs.data(), count);
        archive.ReadDoubleArray(key, numbers.data(), count);
        archive.ReadBoolArray(key, switches.data(), count);
        // The count is in bytes here: four longs of four bytes.
        archive.ReadData(key, longs.data(), count = 16);
        // One more than the 4 passed to ReadCString, which leaves room for a closing zero.
        char text[5];
        archive.ReadCString(key, 4, text);
        archive.ReadDouble(key);
    }
}

}  // namespace

std::vector<std::string> MakeSeeds() {
    std::vector<std::string> seeds;
    for (const auto& record : MakeRecords()) {
        CXmlKeyCoder archive;
        archive.WriteObject("Record", record.get());
        seeds.push_back(static_cast<char>(seeds.size()) +
                        WrittenBy([&](CStream& stream) { archive.SaveToStream(stream, false); }));
    }
    // The first byte, 11, means the catalogue when there are eleven records, as 11 % 12 = 11. With
    // another number of records it may pick a record instead.
    seeds.push_back(
        "\x0B<plist><dict><key>Messages</key><dict><key>Camera</key><array><string>One</string>"
        "<string/></array></dict><key>PC Menus</key><dict><key>Titles</key><dict><key>1</key>"
        "<string>&amp;File</string></dict><key>Items</key><dict/></dict></dict></plist>");
    return seeds;
}

void ReadDamaged(std::string_view data) {
    const Records records = MakeRecords();
    const std::size_t choice = TakeChoice(data, records.size() + 1);
    if (choice == records.size()) {
        factory.files["messages.xml"] = std::make_shared<CStreamMemory>(ToStream(data).GetBytes());
        Catalogue messages;
        messages.ReadMessages(CFileSpec());
        messages.GetMessage(kMessCamera, 1);
        messages.GetMenuText(1, true);
        return;
    }
    CStreamable& record = *records[choice];
    const auto readAndWrite = [&record](CKeyCoder& archive) {
        archive.ReadObject("Record", &record);
        CXmlKeyCoder copy;
        copy.WriteObject("Record", &record);
        return WrittenBy([&](CStream& stream) { copy.SaveToStream(stream, false); });
    };
    const auto archive = OpenArchive(data);
    // Damaged text may give no archive at all.
    if (!archive) return;
    ReadValues(*archive);
    const std::string written = readAndWrite(*archive);
    // Compares two texts that the program wrote, not the input, since the first reading may drop
    // or replace damaged values.
    ExpectSame(written, readAndWrite(*OpenArchive(written)));
}
