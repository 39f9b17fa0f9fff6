/*
 * Describes a file by two numbers, a name and a path, and builds, compares and stores such
 * descriptions. Names and paths enter through SetName and SetPath, also when they are read from a
 * coder, so their length limits hold everywhere. One path separator serves all objects, and
 * joining or displaying names depends on its present value.
 */
#include "engine/foundation/streams/file_spec.h"

#include <tuple>

#include "engine/foundation/application/constants.h"
#include "engine/foundation/archives/key_coder.h"
#include "engine/foundation/texts/text_helpers.h"

namespace {

// Shared by all objects: a change affects later joins, but texts already stored keep the
// separators they have.
char pathSeparator = ':';

}  // namespace

CFileSpec::CFileSpec(std::string_view name, std::int16_t vRefNum, std::int32_t parID, bool readOnly,
                     std::uint32_t creator, std::uint32_t type)
    : m_vRefNum(vRefNum), m_parID(parID), m_readOnly(readOnly), m_creator(creator), m_type(type) {
    SetName(name);
}

void CFileSpec::WriteTagged(CKeyCoder& coder) const {
    CStreamable::WriteTagged(coder);
    coder.WriteLong("VRefNum", m_vRefNum);
    coder.WriteLong("ParID", m_parID);
    coder.WriteString("Name", m_name);
    coder.WriteString("Path", m_path);
    coder.WriteBool("ReadOnly", m_readOnly);
    // The casts to signed and back in ReadTagged keep all 32 bits.
    coder.WriteLong("Type", static_cast<std::int32_t>(m_type));
    coder.WriteLong("Creator", static_cast<std::int32_t>(m_creator));
}

void CFileSpec::ReadTagged(CKeyCoder& coder) {
    CStreamable::ReadTagged(coder);
    m_vRefNum = static_cast<std::int16_t>(coder.ReadLong("VRefNum"));
    m_parID = coder.ReadLong("ParID");
    SetName(coder.ReadString("Name"));
    SetPath(coder.ReadString("Path"));
    m_readOnly = coder.ReadBool("ReadOnly");
    m_type = static_cast<std::uint32_t>(coder.ReadLong("Type"));
    m_creator = static_cast<std::uint32_t>(coder.ReadLong("Creator"));
}

void CFileSpec::Clear() {
    // The assignment resets every field, and the read version has to survive it.
    const std::uint8_t readVersion = m_readVersion;
    *this = CFileSpec();
    m_readVersion = readVersion;
}

void CFileSpec::SetName(std::string_view name) {
    m_name = CutCharacters(name, GetMaxNameLength() - 1);
}

void CFileSpec::SetPath(std::string_view path) {
    m_path = CutCharacters(path, GetMaxPathLength() - 1);
}

// An empty path gives the name alone; "disk" and "a.tif" give "disk:a.tif" with a colon as
// separator, and a path that ends in one gets no second.
std::string CFileSpec::GetFullPath() const {
    std::string fullPath = m_path;
    if (!fullPath.empty() && fullPath.back() != pathSeparator) fullPath += pathSeparator;
    return fullPath + m_name;
}

void CFileSpec::AppendToName(std::string_view component) {
    if (component.empty()) return;
    std::string name = m_name;
    // With colons, a leading separator marks a relative path, so appending "b" to an empty name
    // gives ":b". With any other separator it gives "b", since a leading one could mean the root.
    const bool wantsSeparator = !name.empty() || pathSeparator == ':';
    if (wantsSeparator && !name.ends_with(pathSeparator)) name += pathSeparator;
    SetName(name.append(component));
}

std::string CFileSpec::GetDisplayName(bool keepExtension) const {
    std::string name = keepExtension ? m_name : StripExtension(m_name);
    // Without a colon rfind returns npos, and npos + 1 is 0, so nothing is erased. Otherwise
    // ":scans:a.tif" becomes "a.tif".
    if (pathSeparator == ':') name.erase(0, name.rfind(':') + 1);
    return name;
}

// The read-only flag, type and creator don't count.
bool CFileSpec::IsEqual(const CFileSpec& other) const {
    return m_vRefNum == other.m_vRefNum && m_parID == other.m_parID && m_name == other.m_name &&
           m_path == other.m_path;
}

bool CFileSpec::IsEqualNoCase(const CFileSpec& other) const {
    return m_vRefNum == other.m_vRefNum && m_parID == other.m_parID &&
           LowerCase(m_name) == LowerCase(other.m_name) && LowerCase(m_path) == LowerCase(other.m_path);
}

// Orders by path first and uses the same four fields as IsEqual, so two specs of which neither is
// less are equal. IsEqualNoCase doesn't fit this order.
bool CFileSpec::IsLess(const CFileSpec& other) const {
    return std::tie(m_path, m_name, m_vRefNum, m_parID) <
           std::tie(other.m_path, other.m_name, other.m_vRefNum, other.m_parID);
}

bool CFileSpec::IsTempFile() const {
    // Compares the whole text; the asterisks are plain characters here, not wildcards.
    return m_name == kTemporaryFilePattern || m_name == "*tempinc*";
}

void CFileSpec::SetPathSeparator(char separator) {
    pathSeparator = separator;
}
