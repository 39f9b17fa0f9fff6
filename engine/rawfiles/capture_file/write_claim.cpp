/*
 * Keeps the claimed paths of the process in one set behind a mutex. Take adds a path, and
 * destroying the claim removes it.
 */
#include "engine/rawfiles/capture_file/write_claim.h"

#include <mutex>
#include <set>

namespace {

struct Claims {
    std::mutex guard;
    std::set<std::string> paths;
};

// Never destroyed: a global object may close its file at exit.
Claims& GetClaims() {
    static Claims& claims = *new Claims;
    return claims;
}

}  // namespace

std::unique_ptr<CWriteClaim> CWriteClaim::Take(const std::string& path) {
    const std::lock_guard lock(GetClaims().guard);
    // Insertion and test are one step under the lock, so two threads can't both succeed.
    if (!GetClaims().paths.insert(path).second) return nullptr;
    return std::unique_ptr<CWriteClaim>(new CWriteClaim(path));
}

CWriteClaim::~CWriteClaim() {
    const std::lock_guard lock(GetClaims().guard);
    GetClaims().paths.erase(m_path);
}
