#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <vector>

// The order in which files of one folder take their new names, so that each name is free by then. Of files
// that only swap their names, the first finds its own taken. No two new names are the same.
std::vector<std::size_t> GetRenameOrder(std::span<const std::string> formerNames,
                                        std::span<const std::string> newNames);
