// Bytes a second through a file stream, value by value and in blocks, with and without a buffer in front of
// it, beside the C library's buffered file doing the same.

#include <benchmark/benchmark.h>

#include <cstdio>
#include <memory>
#include <vector>

#include "Win/Cross/Source/files/stream_pc.h"
#include "engine/foundation/streams/stream_buffer.h"

namespace {

// Each kind of access is timed against the same 4 MiB, written or read value by value or as one
// array. WriteValues and ReadValues take any CStream, so the same loops serve the bare file and
// the buffer in front of it. The bare file gets only a sixteenth of the values, and CountBytes
// must be given that smaller number. Every pass returns to the start of the file, so the file does
// not grow.
constexpr std::int32_t kValueCount = 1 << 20;
constexpr std::int32_t kBufferSize = 1 << 20;

std::unique_ptr<CStream> OpenTemporaryStream() {
    return std::make_unique<CStreamPC>(CFileSpec("*tempinc*", 0, 0, false, 0, 0));
}

// Takes the number of values in one pass, at 4 bytes each: 65536 values of the bare file make
// 262144 bytes.
void CountBytes(benchmark::State& state, std::int64_t valueCount) {
    state.SetBytesProcessed(state.iterations() * valueCount * 4);
}

void WriteValues(CStream& stream, std::int32_t count) {
    for (std::int32_t i = 0; i < count; ++i)
        stream.WriteInt32(i);
}

// Returning the sum gives every read a use, so none can be left out. It has 64 bits because the
// numbers from 0 to 2^20 - 1 add up to about 5.5e11.
std::int64_t ReadValues(CStream& stream, std::int32_t count) {
    std::int64_t sum = 0;
    for (std::int32_t i = 0; i < count; ++i)
        sum += stream.ReadInt32();
    return sum;
}

void ValuesToFile(benchmark::State& state) {
    const auto file = OpenTemporaryStream();
    for (auto step : state) {
        file->Seek(0);
        WriteValues(*file, kValueCount / 16);
    }
    CountBytes(state, kValueCount / 16);
}

void ValuesToBufferedFile(benchmark::State& state) {
    const auto file = OpenTemporaryStream();
    for (auto step : state) {
        file->Seek(0);
        // Made after the seek and destroyed at the end of the pass, so setting up and closing the
        // buffer count in the time.
        CStreamBuffer buffer(kBufferSize, file.get());
        WriteValues(buffer, kValueCount);
    }
    CountBytes(state, kValueCount);
}

void ValuesToLibraryFile(benchmark::State& state) {
    std::FILE* file = std::tmpfile();
    // Must come before any other operation on the file. With a null pointer the library allocates
    // the buffer itself; 1 MiB holds 262144 values, a quarter of a pass.
    std::setvbuf(file, nullptr, _IOFBF, kBufferSize);
    for (auto step : state) {
        std::rewind(file);
        for (std::int32_t i = 0; i < kValueCount; ++i)
            std::fwrite(&i, 4, 1, file);
        // Hands the rest of the buffer to the system within the timed pass.
        std::fflush(file);
    }
    std::fclose(file);
    CountBytes(state, kValueCount);
}

void ValuesFromFile(benchmark::State& state) {
    const auto file = OpenTemporaryStream();
    // Filled before the timing with exactly as many values as each pass reads.
    WriteValues(*file, kValueCount / 16);
    for (auto step : state) {
        file->Seek(0);
        benchmark::DoNotOptimize(ReadValues(*file, kValueCount / 16));
    }
    CountBytes(state, kValueCount / 16);
}

void ValuesFromBufferedFile(benchmark::State& state) {
    const auto file = OpenTemporaryStream();
    // The temporary buffer and the vector last until the end of this statement, so the buffer is
    // gone before the loop seeks in the file.
    CStreamBuffer(kBufferSize, file.get())
        .WriteInt32Array(std::vector<std::int32_t>(kValueCount).data(), kValueCount);
    for (auto step : state) {
        file->Seek(0);
        // A new buffer in each pass, so no values are left in it from the pass before.
        CStreamBuffer buffer(kBufferSize, file.get());
        benchmark::DoNotOptimize(ReadValues(buffer, kValueCount));
    }
    CountBytes(state, kValueCount);
}

void ValuesFromLibraryFile(benchmark::State& state) {
    std::FILE* file = std::tmpfile();
    std::setvbuf(file, nullptr, _IOFBF, kBufferSize);
    const std::vector<std::int32_t> values(kValueCount);
    std::fwrite(values.data(), 4, kValueCount, file);
    for (auto step : state) {
        // Besides going back to the start, this is the repositioning that C demands between
        // writing to a file and reading from it.
        std::rewind(file);
        std::int64_t sum = 0;
        for (std::int32_t i = 0, value = 0; i < kValueCount; ++i) {
            // A failed read adds 0 instead of counting the previous value again.
            sum += std::fread(&value, 4, 1, file) == 1 ? value : 0;
        }
        benchmark::DoNotOptimize(sum);
    }
    std::fclose(file);
    CountBytes(state, kValueCount);
}

// One call passes all 4 MiB, so the cost of a call for each value falls away; compare with
// ValuesToFile.
void ArrayToFile(benchmark::State& state) {
    const auto file = OpenTemporaryStream();
    const std::vector<std::int32_t> values(kValueCount, 7);
    for (auto step : state) {
        file->Seek(0);
        file->WriteInt32Array(values.data(), kValueCount);
    }
    CountBytes(state, kValueCount);
}

void ArrayFromFile(benchmark::State& state) {
    const auto file = OpenTemporaryStream();
    // First the source that fills the file, then the target of every read.
    std::vector<std::int32_t> values(kValueCount, 7);
    file->WriteInt32Array(values.data(), kValueCount);
    for (auto step : state) {
        file->Seek(0);
        file->ReadInt32Array(values.data(), kValueCount);
    }
    CountBytes(state, kValueCount);
}

BENCHMARK(ValuesToFile);
BENCHMARK(ValuesToBufferedFile);
BENCHMARK(ValuesToLibraryFile);
BENCHMARK(ValuesFromFile);
BENCHMARK(ValuesFromBufferedFile);
BENCHMARK(ValuesFromLibraryFile);
BENCHMARK(ArrayToFile);
BENCHMARK(ArrayFromFile);

}  // namespace
