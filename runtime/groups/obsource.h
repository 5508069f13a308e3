// A group written whole into its library: the compiled entry, the entry with its scripts' sources beside it,
// and that of its properties.
#pragma once

#include "kx_group.h"

// What ob_group_read_source gives when the library has no sources of that group.
constexpr uint32_t OB_NO_SOURCES = 2;

// Reads the sources into the group; 0 or an error.
uint32_t ob_group_read_source(COB_THIS* ctx, const char16_t* library, const char16_t* entry, OB_GROUP* group);

// 0 or an OB_LAST_ERROR. Each entry takes effect when it is complete; none does after the first failure.
// While a build runs its output takes the place of the library.
uint32_t ob_group_write_entry(COB_THIS* ctx, const char16_t* library, uint32_t group, bool with_sources,
                              const char16_t* comment);
