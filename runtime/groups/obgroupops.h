// Groups made, found, copied, renamed, moved, saved and deleted.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

// A group is named either by its id, which belongs to the session's own table, or by library and
// entry name. The three calls that return an OB_GROUP pointer take names, not ids; the others give
// a number or nothing. Libraries and names are all plain char16_t pointers, so the compiler can't
// notice two of them swapped, and their order differs from call to call.
OB_GROUP* ob_new_group(COB_THIS* ctx, const char16_t* library, const char16_t* entry,
                       OB_LOCK_STATE lock_state, OB_LOAD_STATE load_state);
KX_API uint32_t ob_group_declare(COB_THIS* ctx, const char16_t* library, const char16_t* name,
                                 uint32_t class_id);
KX_API uint32_t ob_group_reference(COB_THIS* ctx, const char16_t* library, const char16_t* name,
                                   uint32_t class_id);
KX_API uint32_t ob_load_appl_group(COB_THIS* ctx);
KX_API OB_GROUP* ob_group_load_by_name(COB_THIS* ctx, const char16_t* library, const char16_t* entry,
                                       OB_LOCK_STATE lock_state, bool create);
KX_API OB_GROUP* ob_group_open_by_name(COB_THIS* ctx, const char16_t* library, const char16_t* entry);
KX_API uint32_t ob_load_group_source(COB_THIS* ctx, uint32_t id);

// `name` comes before `library` here, the reverse of ob_group_declare and ob_group_load_by_name.
KX_API uint32_t ob_copy_group(COB_THIS* ctx, uint32_t id, const char16_t* name, const char16_t* library);
KX_API uint32_t ob_copy_group_with_name(COB_THIS* ctx, const char16_t* name, const char16_t* from,
                                        const char16_t* to);
// Takes its three strings in the order of ob_copy_group_with_name: the name, then `from`, then
// `to`.
KX_API uint32_t ob_move_group_with_name(COB_THIS* ctx, const char16_t* name, const char16_t* from,
                                        const char16_t* to);
KX_API uint32_t ob_move_group(COB_THIS* ctx, uint32_t id, const char16_t* library);
KX_API uint32_t ob_rename_group(COB_THIS* ctx, uint32_t id, const char16_t* name);
KX_API uint32_t ob_replace_group(COB_THIS* ctx, uint32_t id, OB_GROUP* group);
KX_API uint32_t ob_delete_group(COB_THIS* ctx, uint32_t id);
// The library comes first here, unlike in the copying and moving calls that also end in with_name.
KX_API uint32_t ob_delete_group_with_name(COB_THIS* ctx, const char16_t* library, const char16_t* name,
                                          uint32_t class_id);
KX_API uint32_t ob_group_save(COB_THIS* ctx, uint32_t id, const char16_t* library, uint32_t flag);
// Has the parameters of ob_group_save, with a window after them.
KX_API uint32_t ob_group_save_win(COB_THIS* ctx, uint32_t id, const char16_t* library, uint32_t flag,
                                  uint32_t window);
KX_API uint32_t ob_restore_group(COB_THIS* ctx, uint32_t id);
KX_API uint32_t ob_save_working_group(COB_THIS* ctx, uint32_t id);
KX_API void ob_delete_working_group(COB_THIS* ctx);
KX_API uint32_t ob_restore_working_group(COB_THIS* ctx);

KX_API uint32_t ob_open_typedef_group(COB_THIS* ctx, const char16_t* library, const char16_t* entry,
                                      uint32_t flags);
KX_API uint32_t ob_share_typedef_group(COB_THIS* ctx, COB_THIS* other);
KX_API uint32_t ob_unshare_typedef_group(COB_THIS* ctx);
KX_API void ob_close_typedef_group(COB_THIS* ctx);
