// A folder of the host that lasts as long as the test.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

#include "platform/base/path.h"

class TemporaryFolder {
public:
    TemporaryFolder() {
        // mkdtemp replaces the six X in the buffer of name itself, so name has to be a writable
        // string.
        std::string name = std::filesystem::temp_directory_path() / "lumivista-test-XXXXXX";
        // The slash at the end lets Host append a file name directly.
        m_folder = std::string(mkdtemp(name.data())) + "/";
    }
    ~TemporaryFolder() { std::filesystem::remove_all(m_folder); }
    // A copy would remove the folder while the first object still uses it.
    TemporaryFolder(const TemporaryFolder&) = delete;
    TemporaryFolder& operator=(const TemporaryFolder&) = delete;

    std::string Host(const std::string& name) const { return m_folder + name; }
    CString Program(const CString& name) const { return ProgramPath(m_folder) + name; }

    void Write(const std::string& name, const std::string& bytes) const {
        // The temporary stream closes at the end of the statement, so the bytes have left its
        // buffer when Write returns.
        std::ofstream(Host(name), std::ios::binary) << bytes;
    }
    std::string Read(const std::string& name) const {
        std::ifstream file(Host(name), std::ios::binary);
        // A file that cannot be opened gives an empty string, like an empty file.
        return {std::istreambuf_iterator<char>(file), {}};
    }
    bool Has(const std::string& name) const { return std::filesystem::exists(Host(name)); }

private:
    std::string m_folder;
};
