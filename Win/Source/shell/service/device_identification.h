#pragma once

#include "platform/base/string.h"

// "Number of scans:1234" of the selected film scanner; empty when it does not count them.
CString GetScanCountText();
