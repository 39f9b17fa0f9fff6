/*
 * Maps an ELF file read-only and finds sections and function names in it. The constructor leaves
 * the object empty when the file can't be opened or mapped, and the lookups then return empty
 * spans or null. Reads of headers, tables and contents go through At, which checks the place and
 * size against the mapping. The results point into the mapping and end with the object.
 */
#include "platform/base/elf_file.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstring>

ElfFile::ElfFile(const char* hostPath) {
    // O_NONBLOCK keeps the opening of a pipe from waiting for a writer; the check for a regular
    // file then turns it away.
    const int file = open(hostPath, O_RDONLY | O_CLOEXEC | O_NONBLOCK);
    if (file == -1) {
        return;
    }
    struct stat status {};
    if (fstat(file, &status) == 0 && S_ISREG(status.st_mode) && status.st_size > 0) {
        const auto size = static_cast<std::size_t>(status.st_size);
        void* mapped = mmap(nullptr, size, PROT_READ, MAP_PRIVATE, file, 0);
        if (mapped != MAP_FAILED) {
            m_data = static_cast<const char*>(mapped);
            m_size = size;
        }
    }
    // The mapping outlives its descriptor.
    close(file);
}

ElfFile::~ElfFile() {
    if (m_data) {
        munmap(const_cast<char*>(m_data), m_size);
    }
}

template <class T>
std::span<const T> ElfFile::At(std::uint64_t offset, std::uint64_t count) const {
    // Dividing the room that is left, instead of multiplying count, can't overflow. With 100
    // bytes, offset 56 and elements of 8 bytes, 44 / 8 allows 5.
    if (offset > m_size || count > (m_size - offset) / sizeof(T) || offset % alignof(T) != 0) {
        return {};
    }
    return {reinterpret_cast<const T*>(m_data + offset), count};
}

std::span<const ElfFile::Section> ElfFile::GetSections() const {
    const auto header = At<ElfW(Ehdr)>(0, 1);
    if (header.empty() || std::memcmp(header[0].e_ident, ELFMAG, SELFMAG) != 0) {
        return {};
    }
    return At<Section>(header[0].e_shoff, header[0].e_shnum);
}

std::span<const char> ElfFile::GetContent(const Section& section) const {
    // Such a section, .bss for instance, has a size but no bytes in the file.
    return section.sh_type == SHT_NOBITS ? std::span<const char>()
                                         : At<char>(section.sh_offset, section.sh_size);
}

std::span<const char> ElfFile::FindSection(std::string_view name) const {
    const std::span<const Section> sections = GetSections();
    if (sections.empty()) {
        return {};
    }
    const std::size_t namesIndex = At<ElfW(Ehdr)>(0, 1)[0].e_shstrndx;
    if (namesIndex >= sections.size()) {
        return {};
    }
    const std::span<const char> names = GetContent(sections[namesIndex]);
    for (const Section& section : sections) {
        // The room left must exceed the name by one for the closing zero, which also keeps .data
        // from matching .data.rel.ro.
        if (section.sh_name < names.size() && names.size() - section.sh_name > name.size() &&
            std::memcmp(&names[section.sh_name], name.data(), name.size()) == 0 &&
            names[section.sh_name + name.size()] == 0) {
            return GetContent(section);
        }
    }
    return {};
}

const char* ElfFile::FindFunction(std::uint64_t address, std::uint64_t& start) const {
    // The full table first: the dynamic one lacks everything that isn't exported.
    for (const std::uint32_t kind : {SHT_SYMTAB, SHT_DYNSYM}) {
        for (const Section& section : GetSections()) {
            if (section.sh_type == kind) {
                if (const char* name = SearchSymbols(section, address, start)) {
                    return name;
                }
            }
        }
    }
    return nullptr;
}

const char* ElfFile::SearchSymbols(const Section& table, std::uint64_t address, std::uint64_t& start) const {
    const std::span<const Section> sections = GetSections();
    if (table.sh_link >= sections.size()) {
        return nullptr;
    }
    const std::span<const char> names = GetContent(sections[table.sh_link]);
    // With a zero as the last byte, a name that begins anywhere in the section also ends inside
    // it.
    if (names.empty() || names.back() != 0) {
        return nullptr;
    }
    // A function at 0x1000 with size 0x20 holds 0x101f but not 0x1020. Undefined symbols are
    // passed over, as their code lies in another file.
    for (const ElfW(Sym) & symbol : At<ElfW(Sym)>(table.sh_offset, table.sh_size / sizeof(ElfW(Sym)))) {
        if (ELF64_ST_TYPE(symbol.st_info) == STT_FUNC && symbol.st_shndx != SHN_UNDEF &&
            address >= symbol.st_value && address - symbol.st_value < symbol.st_size &&
            symbol.st_name < names.size()) {
            start = symbol.st_value;
            return &names[symbol.st_name];
        }
    }
    return nullptr;
}
