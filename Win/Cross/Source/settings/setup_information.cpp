/*
 * Reads the company's name from the current user's registry and replaces a former name, in
 * whatever case, by the present one. The text is emptied first, so a false result leaves it empty.
 */
#include "Win/Cross/Source/settings/setup_information.h"

#include "platform/base/registry.h"

bool GetSetupCompanyName(CString& name) {
    name.Empty();
    RegistryValue value;
    if (!ReadRegistryValue(HKEY_CURRENT_USER, "Software\\Microsoft\\MS Setup (ACME)\\User Info", "DefCompany",
                           value)) {
        return false;
    }
    name = value.GetText();
    // The company has changed its name.
    if (name.CompareNoCase("tavrin ltd") == 0) name = "Korvelunde Ltd";
    return true;
}
