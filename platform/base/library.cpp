/*
 * Loads shared libraries by program path, with a table of supplied functions that comes before the
 * files on disk. Load asks that table first and opens a file only when it has no entries for the
 * path. Afterwards either m_supplied or m_handle is set, and FindEntry searches the one that is.
 * Free clears both.
 */
#include "platform/base/library.h"

#include <dlfcn.h>
#include <unistd.h>

#include <memory>
#include <mutex>
#include <vector>

#include "platform/base/error.h"
#include "platform/base/path.h"

namespace {

// Entries stay in memory, since a loaded library may still point to them.
class SuppliedLibraries {
public:
    // Never destroyed, so it can still be used while other static objects are being taken down.
    static SuppliedLibraries& Get() {
        static auto& libraries = *new SuppliedLibraries;
        return libraries;
    }
    void Set(CString path, CLibrary::Entries entries) {
        const std::lock_guard lock(m_guard);
        // Lower-case keys make the lookup ignore case. Replaced entries stay in m_all. An empty
        // set stores null, which Find returns for unknown paths as well, so loading goes back to
        // the file.
        m_current[path.MakeLower()] =
            entries.empty() ? nullptr : m_all.emplace_back(new CLibrary::Entries(std::move(entries))).get();
    }
    const CLibrary::Entries* Find(CString path) {
        const std::lock_guard lock(m_guard);
        const auto found = m_current.find(path.MakeLower());
        return found == m_current.end() ? nullptr : found->second;
    }

private:
    std::mutex m_guard;
    std::map<CString, const CLibrary::Entries*> m_current;
    std::vector<std::unique_ptr<CLibrary::Entries>> m_all;
};

std::string FindLibraryFile(const CString& path) {
    const std::string file = HostPath(path);
    // An existing file is taken under its own name. Otherwise "C:\Drv\Scan.dll" becomes
    // "/Drv/Scan.so"; Load checks whether that exists.
    if (access(file.c_str(), F_OK) == 0 || path.Right(4).CompareNoCase(".dll") != 0) {
        return file;
    }
    return HostPath(path.Left(path.GetLength() - 4) + ".so");
}

}  // namespace

bool CLibrary::Load(const CString& path) {
    // Comes first, so after a failed Load nothing is loaded, not even the previous library.
    Free();
    m_supplied = SuppliedLibraries::Get().Find(path);
    if (m_supplied) {
        return true;
    }
    // Only a full path says for certain whose code will run.
    const std::string file = SplitPath(path).drive.IsEmpty() ? std::string() : FindLibraryFile(path);
    // A path without a drive left file empty, and "C:Name.dll" gives a relative one. Both end
    // here, before dlopen could search its own folders for a bare name.
    if (!file.starts_with('/') || access(file.c_str(), F_OK) != 0) {
        SetLastError(ERROR_MOD_NOT_FOUND);
        return false;
    }
    // RTLD_NOW makes a library with unresolved functions fail here and not at a later call.
    // RTLD_LOCAL keeps its symbols from serving libraries loaded later.
    m_handle = dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!m_handle) {
        constexpr std::uint32_t kBadExecutable = 193;
        SetLastError(kBadExecutable);
    }
    return m_handle != nullptr;
}

void CLibrary::Free() {
    if (m_handle) {
        dlclose(m_handle);
    }
    m_handle = nullptr;
    // The entries belong to SuppliedLibraries, so only the pointer is dropped.
    m_supplied = nullptr;
}

void* CLibrary::FindEntry(const char* name) const {
    void* entry = nullptr;
    if (m_supplied) {
        const auto found = m_supplied->find(name);
        entry = found == m_supplied->end() ? nullptr : found->second;
    } else if (m_handle) {
        entry = dlsym(m_handle, name);
    }
    if (!entry) {
        SetLastError(ERROR_PROC_NOT_FOUND);
    }
    return entry;
}

void CLibrary::Supply(const CString& path, Entries entries) {
    SuppliedLibraries::Get().Set(path, std::move(entries));
}
