// Passwords as they are stored: PBKDF2 with HMAC-SHA-256 and a random salt, as "iterations:salt:hash".
#pragma once

#include <string>
#include <string_view>

std::string HashPassword(std::string_view password);
// False for a stored text that is empty or damaged. The time it takes does not tell how much was right.
bool IsPasswordRight(std::string_view password, std::string_view stored);
