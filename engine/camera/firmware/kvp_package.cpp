#include "engine/camera/firmware/kvp_package.h"

#include <algorithm>

#include "engine/camera/protocol/byte_order.h"

namespace {

constexpr std::uint16_t kHighestFormatVersion = 2;
constexpr std::size_t kBlockSize = 16;

struct Damaged {};

// Reads little-endian fields in a row, and throws Damaged instead of leaving the file.
class Cursor {
public:
    Cursor(std::span<const std::uint8_t> file, std::size_t offset) : m_file(file), m_offset(offset) {}

    std::span<const std::uint8_t> Bytes(std::size_t count) {
        if (m_offset > m_file.size() || count > m_file.size() - m_offset) throw Damaged();
        m_offset += count;
        return m_file.subspan(m_offset - count, count);
    }
    std::uint8_t Byte() { return Bytes(1)[0]; }
    std::uint16_t Word() { return static_cast<std::uint16_t>(ReadLittleEndian(Bytes(2), 0, 2)); }
    std::uint32_t Long() { return ReadLittleEndian(Bytes(4), 0, 4); }
    Cursor At(std::size_t offset) const { return {m_file, offset}; }
    // These two read an offset and go where it points.
    Cursor Follow() { return At(Long()); }
    std::string_view Text() {
        const std::string_view all(reinterpret_cast<const char*>(m_file.data()), m_file.size());
        const std::size_t start = Long();
        const std::size_t end = all.find('\0', start);
        if (end == all.npos) throw Damaged();
        return all.substr(start, end - start);
    }

private:
    std::span<const std::uint8_t> m_file;
    std::size_t m_offset;
};

KvpTest ReadTest(Cursor& entry) {
    KvpTest test;
    test.kind = KvpTest::Kind{entry.Byte()};
    Cursor data = entry.Follow();
    if (test.kind == KvpTest::Kind::kModuleValue) {
        test.module = data.Byte();
        test.request = {data.Byte(), {data.Byte(), data.Byte(), data.Byte()}};
        test.value = data.Long();
        test.mask = data.Long();
        test.comparator = KvpTest::Comparator{data.Byte()};
    } else if (test.kind == KvpTest::Kind::kAttachedModule) {
        test.value = data.Byte();
        test.mask = data.Byte();
    } else {
        return test;
    }
    test.action = KvpTest::Action{data.Byte()};
    test.failureText = data.Text();
    return test;
}

// An image whose chain ends early, or whose addresses wrap around, would leave the body with half a program.
void CheckImage(const KvpFile& file) {
    const std::uint64_t addressLimit = std::uint64_t{1} << (file.kind == KvpFile::Kind::kFlash ? 32 : 24);
    std::uint64_t size = 0;
    for (const KvpBlock& block : file.blocks) {
        if (block.address + block.data.size() > addressLimit) throw Damaged();
        size += block.data.size();
    }
    if (size < file.totalSize) throw Damaged();
}

// A chain that runs in a circle uses up the blocks that the file has room for.
KvpFile ReadFile(Cursor& entry, std::size_t& blocksLeft) {
    KvpFile file{entry.Byte(), KvpFile::Kind{entry.Byte()}, entry.Long(), entry.Text(), {}};
    std::uint32_t offset = entry.Long();
    if (file.kind > KvpFile::Kind::kTestCommands) return file;
    for (; offset != 0; offset = file.blocks.back().next) {
        if (blocksLeft-- == 0) throw Damaged();
        Cursor block = entry.At(offset);
        const std::uint32_t address = block.Long();
        const std::uint32_t size = block.Long();
        file.blocks.push_back({address, block.Follow().Bytes(size), block.Long()});
    }
    if (file.kind != KvpFile::Kind::kTestCommands) CheckImage(file);
    return file;
}

}  // namespace

KvpParseResult ParseKvpPackage(std::span<const std::uint8_t> file, KvpPackage& package) try {
    if (!HasTextAt(file, 0, "ZQXW")) return KvpParseResult::kWrongIdentifier;
    Cursor header(file, 4);
    if (header.Word() > kHighestFormatVersion) return KvpParseResult::kWrongVersion;
    KvpPackage parsed;
    parsed.year = header.Word();
    for (std::uint8_t* field : {&parsed.month, &parsed.day, &parsed.hour, &parsed.minute})
        *field = header.Byte();
    parsed.number = static_cast<std::int32_t>(header.Long());
    parsed.version = static_cast<std::int32_t>(header.Long());
    parsed.name = header.Text();
    parsed.description = header.Text();

    Cursor tests = header.Follow();
    parsed.tests.resize(tests.Byte());
    std::ranges::generate(parsed.tests, [&] { return ReadTest(tests); });

    Cursor files = header.Follow();
    std::size_t blocksLeft = file.size() / kBlockSize;
    parsed.files.resize(files.Byte());
    std::ranges::generate(parsed.files, [&] { return ReadFile(files, blocksLeft); });
    package = std::move(parsed);
    return KvpParseResult::kOK;
} catch (const Damaged&) {
    return KvpParseResult::kDamaged;
}
