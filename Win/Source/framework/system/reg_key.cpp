/*
 * Reads and writes typed registry values below m_root and walks through whole keys. The typed
 * getters go through QueryValueOfType into a local value and copy to the caller only once type and
 * size fit; the setters pack their bytes and pass them to WriteValue. Enumerate walks the tree
 * recursively and reports to the virtual OnValue and OnKey, either of which can stop it.
 */
#include "Win/Source/framework/system/reg_key.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "platform/base/system_info.h"

bool CRegKey::QueryValue(const CString& subKey, const CString& name, RegistryValue& value) const {
    value = {};
    return ReadRegistryValue(m_root, subKey, name, value);
}

bool CRegKey::WriteValue(const CString& subKey, const RegistryValue& value) {
    return WriteRegistryValue(m_root, subKey, value);
}

// The value is filled even when its type is not in the list, so callers should look at the result
// first.
bool CRegKey::QueryValueOfType(const CString& subKey, const CString& name,
                               std::initializer_list<RegistryType> types, RegistryValue& value) const {
    return QueryValue(subKey, name, value) &&
           std::find(types.begin(), types.end(), value.type) != types.end();
}

bool CRegKey::GetString(const CString& subKey, const CString& name, CString& text) const {
    RegistryValue value;
    if (!QueryValueOfType(subKey, name, {REG_SZ, REG_EXPAND_SZ, REG_LINK}, value)) return false;
    text = value.GetText();
    return true;
}

bool CRegKey::GetDWORD(const CString& subKey, const CString& name, std::uint32_t& number) const {
    RegistryValue value;
    if (!QueryValueOfType(subKey, name, {REG_DWORD, REG_DWORD_BIG_ENDIAN}, value)) return false;
    // Stored data of another length would make the copy below read too much or too little.
    if (value.data.size() != sizeof number) return false;
    std::memcpy(&number, value.data.data(), sizeof number);
    return true;
}

bool CRegKey::GetBinary(const CString& subKey, const CString& name, void* data, std::size_t size) const {
    RegistryValue value;
    if (!QueryValueOfType(subKey, name, {REG_BINARY, REG_RESOURCE_LIST, REG_FULL_RESOURCE_DESCRIPTOR},
                          value) ||
        value.data.size() != size)
        return false;
    std::memcpy(data, value.data.data(), size);
    return true;
}

bool CRegKey::GetMultiString(const CString& subKey, const CString& name, std::vector<CString>& texts) const {
    RegistryValue value;
    if (!QueryValueOfType(subKey, name, {REG_MULTI_SZ}, value)) return false;
    texts.clear();
    // An empty text ends the list.
    std::string_view rest = value.data;
    while (!rest.empty() && rest[0] != 0) {
        // A last text without its closing zero is kept whole, because find then yields a huge
        // number and the size wins. The bytes "ab", 0, "c", 0, 0 give "ab" and "c".
        const std::size_t length = std::min(rest.find('\0'), rest.size());
        texts.emplace_back(rest.substr(0, length));
        rest.remove_prefix(std::min(length + 1, rest.size()));
    }
    return true;
}

bool CRegKey::SetString(const CString& subKey, const CString& name, const CString& text) {
    return WriteValue(subKey, RegistryValue::Text(name, text));
}

bool CRegKey::SetDWORD(const CString& subKey, const CString& name, std::uint32_t value) {
    // The length is given explicitly, since the bytes of a number may be zero and would otherwise
    // end the text early.
    return WriteValue(subKey, {name, REG_DWORD, {reinterpret_cast<const char*>(&value), sizeof value}});
}

bool CRegKey::SetBinary(const CString& subKey, const CString& name, const void* data, std::size_t size) {
    return WriteValue(subKey, {name, REG_BINARY, {static_cast<const char*>(data), size}});
}

// Each text gets a closing zero and the list one more: "ab" and "c" take six bytes, an empty list
// two. An empty text in the middle would end the list for GetMultiString.
bool CRegKey::SetMultiString(const CString& subKey, const CString& name, const std::vector<CString>& texts) {
    std::string data;
    for (const CString& text : texts)
        data += text.String() + '\0';
    data += '\0';
    if (texts.empty()) data += '\0';
    return WriteValue(subKey, {name, REG_MULTI_SZ, data});
}

bool CRegKey::GetKeyInfo(const CString& subKey, std::uint32_t& valueCount, std::uint32_t& keyCount) const {
    RegistryKeyContents contents;
    ReadRegistryKey(m_root, subKey, contents);
    valueCount = static_cast<std::uint32_t>(contents.values.size());
    keyCount = static_cast<std::uint32_t>(contents.keys.size());
    // A key that exists but holds nothing answers false as well.
    return valueCount + keyCount > 0;
}

bool CRegKey::Connect(const CString& computer, RegistryRoot root) {
    CString name = computer;
    // A name such as "\\PC" is compared as "PC", in any case of letters; an empty one means this
    // computer.
    name.TrimLeft('\\');
    if (!name.IsEmpty() && name.CompareNoCase(GetComputerName()) != 0) return false;
    m_root = root;
    return true;
}

bool CRegKey::Enumerate(const CString& subKey, std::uint32_t flags) {
    return EnumerateKey(subKey, flags, 0);
}

// Reports a key's values first, then each sub-key followed directly by everything below it. Depth
// is 0 for the starting key's values and its direct sub-keys. A sub-key that can't be read ends
// the whole walk with false.
bool CRegKey::EnumerateKey(const CString& path, std::uint32_t flags, std::int32_t depth) {
    RegistryKeyContents contents;
    if (!ReadRegistryKey(m_root, path, contents)) return false;
    if (flags & kValues) {
        for (const RegistryValue& value : contents.values)
            if (!OnValue(path, value, depth)) return false;
    }
    for (const CString& key : contents.keys) {
        if ((flags & kKeys) && !OnKey(key, depth)) return false;
        // Below the root the path has no leading backslash: "A" first, then "A\B". The descent
        // happens without kKeys too.
        if (!EnumerateKey(path.IsEmpty() ? key : path + "\\" + key, flags, depth + 1)) return false;
    }
    return true;
}

bool DeleteRegistryKey(const CString& subKey, const char* name, RegistryRoot root) {
    // Null and empty differ here: an empty name stands for the default value, null for the whole
    // key.
    if (name) return RemoveRegistryValue(root, subKey, name);
    // Without a key it would be all that the user ever set.
    return !subKey.IsEmpty() && RemoveRegistryKey(root, subKey);
}
