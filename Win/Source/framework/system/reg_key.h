#pragma once

#include <cstdint>
#include <initializer_list>
#include <vector>

#include "platform/base/registry.h"

// Typed values of the registry below one root. Sub-keys are paths; an empty name means a key's default value.
// All operations return false when something fails or is of another type, and change nothing of the caller's
// then.
class CRegKey {
public:
    explicit CRegKey(RegistryRoot root = HKEY_CURRENT_USER) : m_root(root) {}
    virtual ~CRegKey() = default;

    // Any type, as it was written. Reading leaves the value empty when there is none.
    bool QueryValue(const CString& subKey, const CString& name, RegistryValue& value) const;
    bool WriteValue(const CString& subKey, const RegistryValue& value);

    // References to environment variables in a text are not expanded.
    bool GetString(const CString& subKey, const CString& name, CString& text) const;
    bool GetDWORD(const CString& subKey, const CString& name, std::uint32_t& value) const;
    // Only a value of exactly this size.
    bool GetBinary(const CString& subKey, const CString& name, void* data, std::size_t size) const;
    bool GetMultiString(const CString& subKey, const CString& name, std::vector<CString>& texts) const;

    bool SetString(const CString& subKey, const CString& name, const CString& text);
    bool SetDWORD(const CString& subKey, const CString& name, std::uint32_t value);
    bool SetBinary(const CString& subKey, const CString& name, const void* data, std::size_t size);
    bool SetMultiString(const CString& subKey, const CString& name, const std::vector<CString>& texts);

    // True when the key holds anything.
    bool GetKeyInfo(const CString& subKey, std::uint32_t& valueCount, std::uint32_t& keyCount) const;

    // Takes another root, on this computer: other computers' registries cannot be reached, which leaves the
    // old root in place.
    bool Connect(const CString& computer, RegistryRoot root);

    enum EnumerateFlag : std::uint32_t { kValues = 1, kKeys = 2 };
    // Tells OnValue and OnKey about everything below a key, or below the root. False when one of them ended
    // it.
    bool Enumerate(const CString& subKey, std::uint32_t flags);

protected:
    // A listing overrides what it asks for. False ends the enumeration.
    virtual bool OnValue(const CString& path, const RegistryValue& value, std::int32_t depth) {
        return false;
    }
    virtual bool OnKey(const CString& name, std::int32_t depth) { return false; }

private:
    bool QueryValueOfType(const CString& subKey, const CString& name,
                          std::initializer_list<RegistryType> types, RegistryValue& value) const;
    bool EnumerateKey(const CString& path, std::uint32_t flags, std::int32_t depth);

    RegistryRoot m_root;
};

// With a name that value, without one the key and everything below it. False when something could not be
// deleted.
bool DeleteRegistryKey(const CString& subKey, const char* name, RegistryRoot root);
