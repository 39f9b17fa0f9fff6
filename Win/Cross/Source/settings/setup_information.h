#pragma once

#include "platform/base/string.h"

// The name of the user's company, where an administrator has put it into the registry.
bool GetSetupCompanyName(CString& name);
