// The binary form of every record, in every version.
#include <stdexcept>

#include "tests/fuzz/fuzzing.h"
#include "tests/fuzz/records.h"

std::vector<std::string> MakeSeeds() {
    std::vector<std::string> seeds;
    for (const auto& record : MakeRecords()) {
        seeds.push_back(static_cast<char>(seeds.size()) +
                        WrittenBy([&](CStream& stream) { record->Write(stream); }));
    }
    return seeds;
}

void ReadDamaged(std::string_view data) {
    const Records records = MakeRecords();
    CStreamable& record = *records[TakeChoice(data, records.size())];
    const auto readAndWrite = [&record](CStreamMemory stream) {
        try {
            record.Read(stream);
        } catch (const std::runtime_error&) {
            // The record refuses the data.
        }
        return WrittenBy([&](CStream& output) { record.Write(output); });
    };
    // Preferences forget the image's crop when they are read whole.
    const std::string written = readAndWrite(ToStream(readAndWrite(ToStream(data))));
    ExpectSame(written, readAndWrite(ToStream(written)));
}
