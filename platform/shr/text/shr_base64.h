// Bytes as text of 64 characters, as mail and pages hold them.
#pragma once

#include <string>
#include <string_view>

std::string shr_to_base64(std::string_view bytes);
std::string shr_from_base64(std::string_view text); // What is no digit is passed over.
