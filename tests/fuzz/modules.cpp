// Version blocks and function names of libraries, which plug-ins bring too.
#include <algorithm>

#include "platform/base/elf_file.h"
#include "platform/base/version_resource.h"
#include "tests/fuzz/fuzzing.h"
#include "tests/platform/base/temporary_folder.h"

namespace {

// Hands damaged bytes to two readers, the one for version resources and the one that looks up
// functions in ELF files, both by way of a single file in a temporary folder. The seeds are a bare
// version block and the same block inside a tiny ELF library, so that damage starts from both
// forms. Each round overwrites the file of the last one.
const TemporaryFolder folder;

// A library of two sections: the block and the names.
std::string MakeLibrary(const std::string& block) {
    // The length is given because the text begins with a zero: one zero, 14 characters and a
    // closing zero make 16. sh_name 1 skips the first.
    const std::string names("\0.version_block\0", 16);
    ElfFile::Section sections[3] = {};
    ElfW(Ehdr) header = {};
    std::copy_n(ELFMAG, SELFMAG, header.e_ident);
    header.e_shoff = sizeof header;
    header.e_shnum = 3;
    header.e_shstrndx = 2;
    sections[1].sh_name = 1;
    sections[1].sh_offset = sizeof header + sizeof sections;
    sections[1].sh_size = block.size();
    // These bytes serve as section names, symbols and symbol names at once, since e_shstrndx and
    // sh_link both lead here.
    sections[2].sh_type = SHT_DYNSYM;
    sections[2].sh_link = 2;
    sections[2].sh_offset = sections[1].sh_offset + block.size();
    sections[2].sh_size = names.size();
    return std::string(reinterpret_cast<char*>(&header), sizeof header) +
           std::string(reinterpret_cast<char*>(sections), sizeof sections) + block + names;
}

}  // namespace

std::vector<std::string> MakeSeeds() {
    const VersionBlock block(VersionDescription{.fileVersion = {1, 2, 3, 4}, .companyName = "Company"});
    const std::string bytes(reinterpret_cast<const char*>(&block), sizeof block);
    return {bytes, MakeLibrary(bytes)};
}

void ReadDamaged(std::string_view data) {
    folder.Write("library", std::string(data));
    CVersionResource resource;
    if (resource.Read(folder.Program("library"))) resource.GetText(1033, 1200, "CompanyName");
    std::uint64_t start = 0;
    ElfFile(folder.Host("library").c_str()).FindFunction(0x1000, start);
}
