// The compiler driven over library entries: a source entry is read, cut into blocks, compiled into a new
// group, and that is saved. Entries are named as their groups are ("w_main.win"). What went wrong is in the
// session's error list (ob_cm_errors in groups/building/obcompiler.h).
#pragma once

#include "groups/building/obcompiler.h"
#include "groups/storage/obsource.h"

#include <optional>

// --- Sources in, libraries out -----------------------------------------------------------------------------

struct OB_ENTRY_SOURCE {
    std::u16string entry;
    std::u16string text;
};

// Puts the texts into the library, which is created when it isn't there, and compiles them. They may refer to
// each other in any order, and to what the session's library list holds; the library must be on that list
// before anything refers to it. The error list is emptied first. True when every entry was compiled.
KX_API bool ob_compile_sources(COB_THIS* ctx, const char16_t* library,
                               std::span<const OB_ENTRY_SOURCE> sources);

// --- One entry ---------------------------------------------------------------------------------------------

enum OB_COMPILE_RESULT : int32_t {
    OB_COMPILE_AGAIN = -1, // the compiler changed the source, which was saved; nothing is compiled
    OB_COMPILE_FAILED = 0,
    OB_COMPILE_DONE = 1,
};

KX_API OB_COMPILE_RESULT ob_compile_lib_entry(COB_THIS* ctx, const char16_t* library, const char16_t* entry,
                                              bool with_sources);
// Declarations only. The group keeps the modification time of the one that it replaces, unless `new_time`.
KX_API OB_COMPILE_RESULT ob_compile_lib_typedefs(COB_THIS* ctx, const char16_t* library,
                                                 const char16_t* entry, bool new_time);
KX_API OB_COMPILE_RESULT ob_compile_lib_scripts(COB_THIS* ctx, const char16_t* library,
                                                const char16_t* entry);
// Declarations twice, then all. Never OB_COMPILE_AGAIN: a changed source is compiled.
KX_API OB_COMPILE_RESULT ob_compile_lib_entry_3_pass(COB_THIS* ctx, const char16_t* library,
                                                     const char16_t* entry);

// The text with the edits made, each at the place that it names in the text as it was. Nothing when one lies
// outside the text or in another.
std::optional<std::u16string> ob_apply_source_edits(std::u16string text,
                                                    std::span<const OB_SOURCE_BLOCK> blocks,
                                                    std::vector<OB_SOURCE_EDIT> edits);
