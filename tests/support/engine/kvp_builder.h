// Makes firmware packages for camera bodies.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "engine/camera/protocol/byte_order.h"

// Assembles a firmware package: a 36-byte head, then texts, data and records in the order they are
// added, which refer to each other by offset from the start. The tables of tests and files grow
// apart, each with its count in the first byte. Build appends both to a copy and enters their
// offsets in the head, so a builder can go on being used after it.
class KvpBuilder {
public:
    using Bytes = std::vector<std::uint8_t>;
    struct Block {
        std::uint32_t address;
        Bytes data;
    };

    KvpBuilder() {
        // Keeps the 17 preset bytes and adds zeros, so the first text lies at offset 36 and the
        // second at 43, after "Spring" and its closing zero.
        m_file.resize(36);
        const std::uint32_t name = AddText("Spring");
        const std::uint32_t description = AddText("100%s faster");
        WriteLittleEndian(m_file, 20, 4, name);
        WriteLittleEndian(m_file, 24, 4, description);
    }

    KvpBuilder& TestValue(std::uint8_t command, std::uint32_t value, std::uint32_t mask,
                          std::uint8_t comparator, std::uint8_t action) {
        Bytes test{0x84, command, 1, 2, 3};
        Append(test, {value, mask});
        test.insert(test.end(), {comparator, action});
        return AddTest(0, test);
    }
    KvpBuilder& TestAttached(std::uint8_t value, std::uint8_t mask, std::uint8_t action) {
        return AddTest(2, {value, mask, action});
    }
    KvpBuilder& AddTest(std::uint8_t kind, Bytes test) {
        // The text goes into the file before the record that ends with its offset. A table entry
        // is then five bytes: the kind and the record's offset.
        Append(test, {AddText("Unfit")});
        ++m_tests[0];
        m_tests.push_back(kind);
        Append(m_tests, {Add(test)});
        return *this;
    }
    KvpBuilder& AddFile(std::uint8_t module, std::uint8_t kind, const std::vector<Block>& blocks) {
        std::uint32_t next = 0;
        std::uint32_t total = 0;
        // Goes backwards because a record holds the offset of its successor, which must already be
        // in the file. Of two blocks the second is written first, with 0 as the end of the chain.
        // Without blocks next stays 0, and firstBlockOfLastFile keeps its earlier value.
        for (auto block = blocks.rbegin(); block != blocks.rend(); ++block) {
            const auto size = static_cast<std::uint32_t>(block->data.size());
            Bytes record;
            Append(record, {block->address, size, Add(block->data), next});
            next = firstBlockOfLastFile = Add(record);
            total += size;
        }
        ++m_files[0];
        m_files.insert(m_files.end(), {module, kind});
        Append(m_files, {total, AddText("Part"), next});
        return *this;
    }
    Bytes Build() const {
        KvpBuilder whole = *this;
        // The tests start where m_file ends and the files follow them, so the two Add calls below
        // must keep this order.
        WriteLittleEndian(whole.m_file, 28, 4, static_cast<std::uint32_t>(m_file.size()));
        WriteLittleEndian(whole.m_file, 32, 4, static_cast<std::uint32_t>(m_file.size() + m_tests.size()));
        whole.Add(m_tests);
        whole.Add(m_files);
        return whole.m_file;
    }

    std::uint32_t firstBlockOfLastFile = 0;

private:
    static void Append(Bytes& bytes, std::initializer_list<std::uint32_t> values) {
        for (const std::uint32_t value : values) {
            for (std::size_t i = 0; i < 4; ++i)
                bytes.push_back(ByteOf(value, i));
        }
    }
    std::uint32_t Add(const Bytes& bytes) {
        m_file.insert(m_file.end(), bytes.begin(), bytes.end());
        return static_cast<std::uint32_t>(m_file.size() - bytes.size());
    }
    // Takes one byte beyond the view as the closing zero, so the text must be a literal or
    // otherwise end in one.
    std::uint32_t AddText(std::string_view text) { return Add({text.data(), text.data() + text.size() + 1}); }

    // Version 2, made on 9 March 2004 at 14:05, number 7, version 3.
    Bytes m_file{'Z', 'Q', 'X', 'W', 2, 0, 0xD4, 7, 3, 9, 14, 5, 7, 0, 0, 0, 3};
    Bytes m_tests{0};
    Bytes m_files{0};
};
