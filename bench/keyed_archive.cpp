// A setup of a few hundred keys, written to memory and read back, beside the bare parser on the same text.

#include <benchmark/benchmark.h>

#include <pugixml.hpp>
#include <string>
#include <vector>

#include "engine/foundation/archives/xml_key_coder.h"
#include "engine/foundation/streams/stream_memory.h"

namespace {

// Times the archive in both directions on 400 numbers under different keys. WriteSetup fills a
// coder and saves it to a stream in memory; WriteArchive times just that, while ReadArchive and
// ParseOnly prepare such a stream once and then read it again and again. The gap between those two
// is what the coder adds to the parsing.
constexpr std::int32_t kKeyCount = 400;

std::vector<std::string> MakeKeys() {
    std::vector<std::string> keys;
    for (std::int32_t i = 0; i < kKeyCount; ++i)
        keys.push_back("SettingWithNumber" + std::to_string(i));
    return keys;
}

void WriteSetup(CStream& stream, const std::vector<std::string>& keys) {
    CXmlKeyCoder coder;
    for (const std::string& key : keys)
        coder.WriteDouble(key, 0.25);
    coder.SaveToStream(stream, true);
}

void WriteArchive(benchmark::State& state) {
    const std::vector<std::string> keys = MakeKeys();
    for (auto step : state) {
        CStreamMemory stream;
        WriteSetup(stream, keys);
        benchmark::DoNotOptimize(stream.GetSize());
    }
}

void ReadArchive(benchmark::State& state) {
    const std::vector<std::string> keys = MakeKeys();
    CStreamMemory stream;
    WriteSetup(stream, keys);
    for (auto step : state) {
        // Writing leaves the stream at its end, and so may the pass before, so each pass starts by
        // going back.
        stream.Seek(0);
        CXmlKeyCoder coder(stream, 0);
        // The values are added up and the sum is used, so that the compiler cannot drop the reads.
        double sum = 0;
        for (const std::string& key : keys)
            sum += coder.ReadDouble(key);
        benchmark::DoNotOptimize(sum);
    }
}

void ParseOnly(benchmark::State& state) {
    CStreamMemory stream;
    WriteSetup(stream, MakeKeys());
    for (auto step : state) {
        pugi::xml_document document;
        // The parser starts behind the first four bytes that SaveToStream wrote, and the length
        // shrinks by as many so that it ends with the data. The call works on a copy of the text,
        // which leaves the stream intact for the next pass.
        benchmark::DoNotOptimize(document.load_buffer(stream.GetBytes().data() + 4, stream.GetSize() - 4));
    }
}

BENCHMARK(WriteArchive);
BENCHMARK(ReadArchive);
BENCHMARK(ParseOnly);

}  // namespace
