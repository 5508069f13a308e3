// The names of library entries, and what the entries of the library list declare.
//
// Texts and lists returned are the caller's and live in the session's sub-pools; null means that the memory
// can't be had, or what is said.
#pragma once

#include "kx_context.h"
#include "kx_export.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

// Names of entries and libraries are the same whatever the case of their ASCII letters: this is their form in
// keys.
inline std::u16string ob_lowered(std::u16string_view name) {
    std::u16string lowered(name);
    std::ranges::transform(lowered, lowered.begin(), shr_lower_ascii);
    return lowered;
}

// The two parts of w_main.win; the extension has its dot, or is empty.
constexpr std::u16string_view ob_object_name_of(std::u16string_view entry) {
    return entry.substr(0, entry.rfind(u'.'));
}
constexpr std::u16string_view ob_extension_of(std::u16string_view entry) {
    return entry.substr(ob_object_name_of(entry).size());
}
// The letter that tells an entry's kind: the first of its extension, in lower case; 0 without one.
char16_t ob_kind_of(std::u16string_view entry);
std::u16string ob_source_entry_of(std::u16string_view entry);                   // w_main.srw
const char16_t* ob_extension_of_class(uint32_t class_id);                       // .win
bool ob_extension_begins(std::u16string_view entry, std::u16string_view start); // given with its dot

KX_API char16_t* ob_get_qualified_name(COB_THIS* ctx, const char16_t* name, uint32_t class_id); // w_main.win

// --- The entries of a library ------------------------------------------------------------------------------

struct ShrLibEntry;
struct OB_FOUND_ENTRIES {
    COB_THIS* ctx;
    ShrList* names;
};
using OB_ENTRY_CALLBACK = bool (*)(const ShrLibEntry& entry, void* found); // OB_FOUND_ENTRIES
// Calls back for each entry whose name holds the pattern, with `result` as the list of names; 0 when the
// library can't be read.
uint32_t ob_enum_lib_entries(COB_THIS* ctx, const char16_t* library, ShrList* result, const char16_t* pattern,
                             OB_ENTRY_CALLBACK callback);
bool ob_get_group_in_list(const ShrLibEntry& entry, void* found); // adds the entry's name

// The names of the compiled objects; null when the library can't be read.
KX_API ShrList* ob_list_lib_entries_by_type(COB_THIS* ctx, const char16_t* library, uint32_t applications,
                                            uint32_t rowboards);
void ob_free_names(COB_THIS* ctx, ShrList* list); // a list of blocks
KX_API void ob_free_block_list(COB_THIS* ctx, ShrList* list);

// The entries of compiled objects whose names begin so; none of a library that can't be read. They are looked
// up in the file, unless its names are in the record.
std::vector<std::u16string> ob_compiled_entries(const COB_THIS* ctx, const OB_LIBRARY* library,
                                                std::u16string_view beginning);
bool ob_has_compiled_entry(const COB_THIS* ctx, const OB_LIBRARY* library, std::u16string_view entry);

// Calls `visit` for each compiled object in the library, until it returns false; then the result is false.
// The names are read once and kept in the record until ob_liblist_clear_dirs, which `visit` must not cause.
using OB_LIB_ENTRY_VISIT = bool (*)(COB_THIS* ctx, const char16_t* library, const char16_t* entry,
                                    void* data);
bool ob_for_each_lib_entry(COB_THIS* ctx, OB_LIBRARY* library, OB_LIB_ENTRY_VISIT visit, void* data);

// --- Global declarations by name ---------------------------------------------------------------------------

struct OB_GLOBDECL_ENTRY {
    const char16_t* name; // the entry's in lower case, without its extension
    const char16_t* entry;
    const char16_t* library;
};
// One hash table for each library of the list. Names are found without ASCII case, in the order of the list.
ShrList* ob_build_globdecl_hash_list(COB_THIS* ctx, ShrSubpool subpool);
void ob_free_globdecl_hash_list(COB_THIS* ctx, ShrList* list);
const OB_GLOBDECL_ENTRY* ob_search_globdecl_hash_list(const ShrList* list, const char16_t* name);

// --- The objects of a class --------------------------------------------------------------------------------

// The class that an entry of the library declares under its own name; OB_NO_CLASS in the key when there is
// none.
OB_CLASS_KEY ob_global_class_reference_in_lib(COB_THIS* ctx, const char16_t* library, const char16_t* entry);
