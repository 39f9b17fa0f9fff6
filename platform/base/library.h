// Libraries that are loaded while the program runs, and the functions looked up in them.
#pragma once

#include <map>
#include <string>

#include "platform/base/string.h"

class CLibrary {
public:
    using Entries = std::map<std::string, void*>;

    CLibrary() = default;
    ~CLibrary() { Free(); }
    CLibrary(const CLibrary&) = delete;
    CLibrary& operator=(const CLibrary&) = delete;

    // Our own libraries are named by their full path (for Name.dll the file may also be Name.so). A name
    // without a folder is looked for only among the libraries that were supplied.
    // False when it cannot be loaded; the last error tells why.
    bool Load(const CString& path);
    // What was looked up must not be called any more.
    void Free();
    bool IsLoaded() const { return m_handle || m_supplied; }

    // Null when the library has no such function.
    template <class Function>
    Function* GetEntry(const char* name) const {
        return reinterpret_cast<Function*>(FindEntry(name));
    }

    // From now on loading this path or name gives these functions: a test stands in for a driver's library.
    // No entries take it away.
    static void Supply(const CString& path, Entries entries);

private:
    void* FindEntry(const char* name) const;

    void* m_handle = nullptr;
    const Entries* m_supplied = nullptr;
};
