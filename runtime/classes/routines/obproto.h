// Prototypes: the declared signatures of a class's routines; and p-code blocks, the code behind them.
//
// The compiler declares a class's prototypes one by one into the session's declaration table, then moves them
// into the class at once. Arguments, return types and THROWS lists are expressed in the terms of the class's
// own group.
//
// A class whose prototypes change gets all of them anew: addresses and indexes of prototypes are good until
// then, vtable ids and routines stay.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

#include <span>

enum OB_PROTO_STATUS : uint32_t {
    OB_PROTO_NEW = 0,
    OB_PROTO_KNOWN = 1,   // declared already, its index returned
    OB_PROTO_REFUSED = 2, // a pool can't take it
};

// In OB_PROTOTYPE::flags2: the compiler has supplied the script, and one that an ancestor has comes first.
constexpr uint16_t OB_PROTO_SUPPLIED = 0x0004;

struct OB_PROTO_DECLARATION {
    const char16_t* name;
    bool event = false;
    uint16_t return_type = OB_VOID;
    uint16_t module = OB_NO_ID;
    const OB_ARGUMENT* arguments = nullptr;
    uint32_t argument_count = 0;
    OB_ROUTINE_KIND kind = OB_ROUTINE_SCRIPT;
    const char16_t* library = nullptr;
    const char16_t* alias = nullptr;
    uint16_t system_function = 0;
    uint32_t origin = 0;
    uint32_t access = 0;
    bool obsolete = false;
    bool local = true;
    uint16_t event_id = OB_NO_ID;
    bool external = false;
    bool supplied = false;
    const uint16_t* throws = nullptr;
    uint32_t throws_count = 0;
};

// The index in the declaration table, or OB_NO_ID; `status` is an OB_PROTO_STATUS.
KX_API uint32_t ob_type_proto_decl(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                                   const OB_PROTO_DECLARATION* declaration, uint32_t* status);
// One that belongs to no table yet; false when a pool refuses.
bool ob_make_prototype(COB_THIS* ctx, OB_GROUP* group, const OB_PROTO_DECLARATION& declaration,
                       OB_PROTOTYPE* prototype);
KX_API void ob_update_proto_mod_id(COB_THIS* ctx, uint32_t index, uint16_t module);
KX_API void ob_update_proto_rout_id(COB_THIS* ctx, uint32_t index, uint16_t routine);
// Gives the class the declared prototypes, and the virtual table that goes with them; a class that can't get
// both stays as it is.
KX_API void ob_type_process_protos(COB_THIS* ctx, OB_GROUP* group, uint16_t handle);
void ob_reset_proto_work(COB_THIS* ctx); // empties the declaration table

// The table gets the class's prototypes again, in the terms of the group given. Left out are the one named
// here, and those of origin 1 when asked. The first one that can't be declared ends it with its status.
struct OB_PROTO_SKIP {
    const char16_t* name = nullptr;
    bool event = false;
    const OB_ARGUMENT* arguments = nullptr;
    uint32_t argument_count = 0;
    bool origin_1 = false;
};
uint32_t ob_type_reprocess_protos(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, const OB_PROTO_SKIP* skip);

// Changes of a class already built give the prototype's index, or OB_NO_ID with the class as it was.
KX_API uint32_t ob_type_proto_add(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                                  const OB_PROTO_DECLARATION* declaration, uint32_t* status);
// The target gets a prototype of its own for an event inherited in that slot, so that it can script it. The
// slot must be one that the source class itself defines.
KX_API uint32_t ob_type_proto_clone(COB_THIS* ctx, OB_GROUP* source, uint16_t source_handle,
                                    uint32_t vtable_id, OB_GROUP* target, uint16_t target_handle,
                                    uint32_t* status);
KX_API uint32_t ob_type_proto_delete(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                                     uint32_t index); // 1, or 0

// ob_type_declare_vtab for the type of an external event, in the midst of another class's declarations.
KX_API void ob_declare_external_event_type(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint16_t ancestor,
                                           uint32_t* status);

struct OB_ARGUMENT_NAMES {
    const char16_t* type;
    const char16_t* name; // or null
    OB_PASSING passing;
    bool array;
};
// An argument list made from names, in the group's sub-pool; 0 when one of the types isn't known.
KX_API uint32_t ob_create_proto_args(COB_THIS* ctx, uint32_t group, const char16_t* return_type,
                                     uint32_t count, const OB_ARGUMENT_NAMES* names, uint16_t* out_type,
                                     OB_ARGUMENT** out);
// The caller frees the list.
KX_API uint32_t ob_create_proto_throws_list(COB_THIS* ctx, uint32_t group, uint32_t count,
                                            const char16_t* const* names, uint16_t** out);

uint32_t ob_protolist_write(COB_THIS* ctx, const OB_TYPE_DESCRIPT* descriptor); // 0 or an OB_LAST_ERROR
uint32_t ob_protolist_read(COB_THIS* ctx, OB_TYPE_DESCRIPT* descriptor,
                           ShrSubpool subpool); // 1, or 0 when the entry is too short

// The class's routines and their names that lead to a prototype which isn't there lead to OB_NO_ID from now
// on.
void ob_forget_lost_prototypes(const OB_TYPE_DESCRIPT* descriptor);

// What a prototype says, read from its group's pools; null for what it hasn't got.
const char16_t* ob_proto_name(const OB_GROUP* group, const OB_PROTOTYPE* prototype); // events with their "+"
bool ob_proto_has_name(const OB_GROUP* group, const OB_PROTOTYPE& prototype,
                       const char16_t* name); // in any case; an event's with or without it
KX_API const OB_ARGUMENT* ob_proto_arguments(const OB_GROUP* group, const OB_PROTOTYPE* prototype);
const char16_t* ob_proto_library(const OB_GROUP* group, const OB_PROTOTYPE* prototype);
const char16_t* ob_proto_alias(const OB_GROUP* group, const OB_PROTOTYPE* prototype);

// --- P-code blocks -----------------------------------------------------------------------------------------

// Both growth values are the compiler's, kept for it.
OB_PCODE_BLOCK* ob_init_pcode_blk(COB_THIS* ctx, uint32_t code_growth, uint32_t line_growth,
                                  ShrSubpool subpool);
// The block gets copies of the code and its lines; false, and it is empty, without memory.
KX_API bool ob_set_pcode(COB_THIS* ctx, OB_PCODE_BLOCK* block, std::span<const uint16_t> code,
                         std::span<const OB_PCODE_LINE> lines, uint32_t max_stack, ShrSubpool subpool);
void ob_del_pcode_blk(COB_THIS* ctx, OB_PCODE_BLOCK* block);
void ob_clear_pcode_blk(COB_THIS* ctx, OB_PCODE_BLOCK* block);
bool ob_pcode_has_stored_form(const OB_PCODE_BLOCK* block);          // its sizes have 16 bits there
uint32_t ob_pcode_write(COB_THIS* ctx, const OB_PCODE_BLOCK* block); // 0 or an OB_LAST_ERROR
OB_PCODE_BLOCK* ob_pcode_read(COB_THIS* ctx, uint32_t code_growth, uint32_t line_growth, ShrSubpool subpool);
bool ob_pcode_skip(COB_THIS* ctx); // false when the entry is cut short
