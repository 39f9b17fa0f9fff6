/*
 * Reads and writes single registry texts, and builds on them the registration of a file extension
 * and the check for a changed colour scheme.
 */
#include "Win/Source/framework/system/registry_functions.h"

bool ReadRegistryString(RegistryRoot root, const CString& subKey, const CString& valueName, CString& text) {
    RegistryValue value;
    const bool found = ReadRegistryValue(root, subKey, valueName, value);
    text = value.GetText();
    return found;
}

bool WriteRegistryString(RegistryRoot root, const CString& subKey, const CString& valueName,
                         const CString& text) {
    return WriteRegistryValue(root, subKey, RegistryValue::Text(valueName, text));
}

bool RegisterFileExtension(const CString& extension, const CString& typeName, const CString& description,
                           int iconIndex) {
    if (extension.IsEmpty() || typeName.IsEmpty() || description.IsEmpty() || iconIndex == -1) return false;
    const CString dotted = extension[0] == '.' ? extension : "." + extension;
    // The extension points to the type name, and the type name to its description. The second is
    // written only if the first succeeded. Both "txt" and ".txt" end up as ".txt".
    return WriteRegistryString(HKEY_CLASSES_ROOT, dotted, "", typeName) &&
           WriteRegistryString(HKEY_CLASSES_ROOT, typeName, "", description);
}

bool IsNonStandardAppearance() {
    // Once it was true it stays so until the program ends.
    static bool known = false;
    CString scheme;
    // As long as the answer is false, each call reads the registry again, so a later change is
    // noticed.
    if (!known && ReadRegistryString(HKEY_CURRENT_USER, "Control Panel\\Appearance", "Current", scheme))
        known = scheme != "Windows Standard";
    return known;
}
