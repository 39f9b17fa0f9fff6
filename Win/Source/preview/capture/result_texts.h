#pragma once

// What the user and remote clients are told of the result of a capture or a scan.

#include <cstdint>

#include "platform/base/string.h"

// Negative codes are a camera's, 1 to 17 a scanner's, and those from 100 on the remote-control protocol's.
CString GetResultCodeText(std::int32_t code);
// The same for the form's present mode; empty without the form.
CString GetCaptureResultText(std::int32_t code);
// "Error!. Reason: ...", or the reason alone during a remote request. The title is a string's number.
CString BuildErrorReasonText(std::int32_t code, std::int32_t titleId);
