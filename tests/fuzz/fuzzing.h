// What the fuzzers in this folder share. Each one feeds a family of readers with damaged data: the fuzzer
// changes what the program itself wrote, and keeps what leads it to new places in the code. A fuzzer says
// what to begin with and how to read; a crash, a report of the sanitizers, or too much time or memory ends
// it.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <string_view>
#include <vector>

#include "engine/foundation/streams/stream_memory.h"

// Files as the program writes them.
std::vector<std::string> MakeSeeds();
// Reads the data as the program would, and uses what came out of it.
void ReadDamaged(std::string_view data);

inline CStreamMemory ToStream(std::string_view data) {
    return CStreamMemory({data.begin(), data.end()});
}

template <class Write>
std::string WrittenBy(const Write& write) {
    CStreamMemory stream;
    write(stream);
    return {stream.GetBytes().begin(), stream.GetBytes().end()};
}

// What was read and written once must not change when it is read and written again.
inline void ExpectSame(const std::string& written, const std::string& writtenAgain) {
    if (written == writtenAgain) return;
    std::ofstream("written") << written;
    std::ofstream("written-again") << writtenAgain;
    std::abort();
}

// The first byte of the data says which of several readers gets the rest.
inline std::size_t TakeChoice(std::string_view& data, std::size_t count) {
    if (data.empty()) return 0;
    const auto choice = static_cast<std::uint8_t>(data[0]) % count;
    data.remove_prefix(1);
    return choice;
}

// The last argument is the folder in which the fuzzer keeps its data.
extern "C" int LLVMFuzzerInitialize(int* argumentCount, char*** arguments) {
    const std::filesystem::path folder = (*arguments)[*argumentCount - 1];
    const std::vector<std::string> seeds = MakeSeeds();
    if (*argumentCount < 2 || !std::filesystem::is_directory(folder)) return 0;
    for (std::size_t i = 0; i < seeds.size(); ++i) {
        std::ofstream(folder / ("seed-" + std::to_string(i)), std::ios::binary) << seeds[i];
    }
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    ReadDamaged({reinterpret_cast<const char*>(data), size});
    return 0;
}
