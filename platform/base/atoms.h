// Numbers that stand for names, the same in all processes of a user, from 0xC000 to 0xFFFF. Letter case does
// not count.
#pragma once

#include <cstdint>

#include "platform/base/string.h"

// The message number that belongs to a name for as long as the user is logged in. 0 on failure.
std::uint32_t RegisterWindowMessage(const CString& name);

// Atoms are counted: one lasts until it was deleted as often as it was added. 0 on failure, or when there is
// no such atom.
std::uint16_t GlobalAddAtom(const CString& name);
std::uint16_t GlobalFindAtom(const CString& name);
CString GlobalGetAtomName(std::uint16_t atom);
bool GlobalDeleteAtom(std::uint16_t atom);
