// Marks a file as open for writing, in the whole process, while it lives. Two writers would put their new
// blocks into the same unused places, and each would cut off those of the other.
#pragma once

#include <memory>
#include <string>

class CWriteClaim {
public:
    // Null when the file is claimed already. It never waits: the other writer may be on the caller's thread.
    static std::unique_ptr<CWriteClaim> Take(const std::string& path);
    ~CWriteClaim();
    CWriteClaim(const CWriteClaim&) = delete;
    CWriteClaim& operator=(const CWriteClaim&) = delete;

private:
    explicit CWriteClaim(std::string path) : m_path(std::move(path)) {}

    std::string m_path;
};
