// A program or library file, mapped to look into its sections. Uses no heap, so that it also works after a
// crash. Whatever the file says is checked against its size.
#pragma once

#include <link.h>

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

class ElfFile {
public:
    using Section = ElfW(Shdr);

    explicit ElfFile(const char* hostPath);
    ~ElfFile();
    ElfFile(const ElfFile&) = delete;
    ElfFile& operator=(const ElfFile&) = delete;

    std::span<const char> GetBytes() const { return {m_data, m_size}; }
    // Empty when the file is something else.
    std::span<const Section> GetSections() const;
    std::span<const char> GetContent(const Section& section) const;
    std::span<const char> FindSection(std::string_view name) const;

    // The name of the function that holds an address, counted from where the file is loaded, and where it
    // begins. Valid as long as this object; null when unknown.
    const char* FindFunction(std::uint64_t address, std::uint64_t& start) const;

private:
    template <class T>
    std::span<const T> At(std::uint64_t offset, std::uint64_t count) const;
    const char* SearchSymbols(const Section& table, std::uint64_t address, std::uint64_t& start) const;

    const char* m_data = nullptr;
    std::size_t m_size = 0;
};
