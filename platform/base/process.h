// Starts other programs. No shell is involved: an argument reaches the program as it is, whatever it
// contains.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/base/string.h"

// Hidden programs have nowhere to write to.
enum class ProgramWindow { Normal, Hidden };

// Results above 31 mean that the program runs.
constexpr std::uint32_t kProgramStarted = 33;

// A program is named by its path or, without one, looked for among the system's programs; "WordPad" and
// "NotePad" are whatever the desktop shows texts with. Give file names among the arguments in the host's
// form. On failure the result is the error code (2, 3, 5, 11), which is also the last error.
std::uint32_t StartProgram(const CString& program, const std::vector<std::string>& arguments,
                           ProgramWindow window = ProgramWindow::Normal);
// Whether it can be started.
bool IsProgram(const CString& program);
