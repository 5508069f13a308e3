// Initialization files: "[section]" lines, each followed by its "key=value" lines; ";" begins a comment line.
// Names are compared without case, blanks around names and values don't count, and the first match holds. The
// text is ANSI unless it has a byte-order mark. Paths are the system's own.
#pragma once

#include "kx_settings.h"

#include <cstdint>
#include <optional>
#include <string>

using ShrProfileKey = KxSettingName; // a section and a key in it

// Without one pair of quotes around it. Nothing when the key isn't there or the file can't be read.
std::optional<std::u16string> shr_profile_read(const std::string& path, ShrProfileKey name);
// The number with which the value begins, hexadecimal after "0x", else 0; the default for no or an empty
// value.
int32_t shr_profile_read_int(const std::string& path, ShrProfileKey name, int32_t otherwise);

// Into a file that exists; its other lines keep their bytes. It refuses a value with a line end and names
// that wouldn't be found again: both would be read as other entries. So it does with characters that the
// file's encoding lacks.
[[nodiscard]] bool shr_profile_write(const std::string& path, ShrProfileKey name, std::u16string_view value);

// A switch of the engine itself, from the "kx.ini" on the search path.
int32_t shr_profile_get_int(ShrProfileKey name, int32_t otherwise);
std::u16string shr_profile_get_string(ShrProfileKey name, std::u16string_view otherwise);
