#pragma once

#include "platform/base/string.h"

// What the system's set-up asked the user for: the company's name. False when there is none.
bool GetSetupCompanyName(CString& name);
