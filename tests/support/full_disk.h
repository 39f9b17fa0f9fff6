// Makes every write of this process beyond a size fail, as on a full disk, as long as the object lives.
#pragma once

#include <sys/resource.h>

class FullDisk {
public:
    explicit FullDisk(rlim_t sizeLimit) {
        getrlimit(RLIMIT_FSIZE, &m_before);
        const rlimit limit = {sizeLimit, m_before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~FullDisk() { setrlimit(RLIMIT_FSIZE, &m_before); }
    FullDisk(const FullDisk&) = delete;
    FullDisk& operator=(const FullDisk&) = delete;

private:
    rlimit m_before{};
};
