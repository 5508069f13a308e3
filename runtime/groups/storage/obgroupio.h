// Compiled groups in library entries: one fixed order of sections behind a preamble and a header.
//
// Errors are OB_LAST_ERRORs. A group that fails to read leaves nothing behind.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

struct OB_STORED_PREAMBLE {
    uint32_t version;
    uint16_t system_class;
    uint16_t format_flags; // bit 0 set
};
static_assert(sizeof(OB_STORED_PREAMBLE) == 8);

struct [[gnu::packed]] OB_STORED_HEADER {
    uint32_t name;
    int64_t modified_time;
    int64_t ancestor_time;
    uint16_t flags;
    uint16_t reserved;
};
static_assert(sizeof(OB_STORED_HEADER) == 24);

// Whether the session is compiling: a group that is only partly built is refused to any other.
inline bool ob_takes_partial_groups(const COB_THIS* ctx) {
    return ctx->mode == OB_MODE_MINIMUM || ctx->mode == OB_MODE_COMPILE_LIST;
}

// A group is read from and written to the open entry. An id of OB_NO_GROUP reserves one.
OB_GROUP* ob_group_read(COB_THIS* ctx, const char16_t* entry, const char16_t* library, uint32_t id,
                        uint32_t* error);
uint32_t ob_group_write(COB_THIS* ctx, OB_GROUP* group);
OB_GROUP* ob_group_read_from_lib(COB_THIS* ctx, const char16_t* library, const char16_t* entry, uint32_t id,
                                 uint32_t* error);

// A `glbsym` read takes only header, global symbols and constants, also from entries in older formats.
OB_GROUP* ob_group_glbsym_read(COB_THIS* ctx, uint32_t* error);
OB_GROUP* ob_group_glbsym_read_from_lib(COB_THIS* ctx, const char16_t* library, const char16_t* entry,
                                        uint32_t* error);

struct OB_GROUP_HEADER {
    uint32_t version;
    uint16_t system_class;
    int64_t modified_time;
    int64_t ancestor_time;
    uint16_t flags;
};
uint32_t ob_group_read_header(COB_THIS* ctx, const char16_t* library, const char16_t* entry,
                              OB_GROUP_HEADER* out);

KX_API void ob_group_clear_pcode(COB_THIS* ctx, OB_GROUP* group);
