// The names of library entries, and what the entries of the library list declare.
//
// Texts and lists returned are the caller's and live in the session's sub-pools.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

KX_API char16_t* ob_get_qualified_name(COB_THIS* ctx, const char16_t* name, uint32_t class_id); // w_main.win
KX_API char16_t* ob_get_source_entry_name(COB_THIS* ctx, const char16_t* entry);                // w_main.srw

struct ShrLibEntry;
using OB_ENTRY_CALLBACK = bool (*)(const ShrLibEntry& entry, void* ctx);
uint32_t ob_enum_lib_entries(COB_THIS* ctx, const char16_t* library, ShrList* result, const char16_t* pattern,
                             OB_ENTRY_CALLBACK callback);
bool ob_get_group_in_list(const ShrLibEntry& entry, void* ctx); // adds the entry's name to enum_result
KX_API ShrList* ob_list_lib_entries_by_type(COB_THIS* ctx, const char16_t* library, uint32_t applications,
                                            uint32_t rowboards);
KX_API void ob_free_block_list(COB_THIS* ctx, ShrList* list);

// The entry names of every library of the list, one hash table each, keyed by the name without its extension.
struct OB_GLOBDECL_ENTRY {
    char16_t* name;      // cut at its extension
    char16_t* extension; // where it was cut
    char16_t* library;
};
ShrList* ob_build_globdecl_hash_list(COB_THIS* ctx, ShrSubpool subpool);
bool ob_add_global_decl_hash_entry(COB_THIS* ctx, const char16_t* library, const char16_t* entry,
                                   ShrHash* table);
void ob_free_globdecl_hash_list(COB_THIS* ctx, ShrList* list);
OB_GLOBDECL_ENTRY* ob_search_globdecl_hash_list(COB_THIS* ctx, ShrList* list, const char16_t* name);

// The class that an entry of the library declares under its own name; OB_NO_CLASS in the key when there is
// none.
OB_CLASS_KEY ob_global_class_reference_in_lib(COB_THIS* ctx, const char16_t* library, const char16_t* entry);

// All objects of a class in the library list: pointers followed by the names, in one block.
KX_API char16_t** ob_get_objnames_of_class(COB_THIS* ctx, uint32_t class_id, uint32_t* count);
KX_API char16_t** ob_get_objnames_of_class_in_lib(COB_THIS* ctx, uint32_t class_id, uint32_t* count,
                                                  const char16_t* library);
KX_API uint32_t ob_has_object_of_class(COB_THIS* ctx, uint32_t class_id);
KX_API OB_CLASS_KEY* ob_get_obj_classhndls_of_class(COB_THIS* ctx, uint32_t class_id, uint32_t* count);
