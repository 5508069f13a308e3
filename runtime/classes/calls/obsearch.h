// Finding a routine by its name and the arguments given: among overloads the one that costs least to call.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

enum OB_SEARCH_STATUS : uint32_t {
    OB_FOUND = 0,
    OB_NAME_UNKNOWN = 1,
    OB_COUNT_DIFFERS = 2,
    OB_TYPES_DIFFER = 3,
    OB_ACCESS_DENIED = 4,
    OB_NO_LVALUE = 5,
    OB_OLD_GROUP = 6,
    OB_REFERENCE_TYPE_DIFFERS = 7,
    OB_ANCESTOR_CONFLICT = 8,
    OB_REFERENCE_TO_ANCESTOR = 9,
    OB_TIE = 10,
    OB_SEARCH_STATUSES = 11,
};
// Of two failures the one that says more.
KX_API uint32_t ob_proto_error_upgrade(COB_THIS* ctx, uint32_t held, uint32_t status);

// An argument as the caller has it.
struct OB_ACTUAL {
    uint16_t type;
    uint16_t group;
    bool array;
    bool lvalue;
    uint32_t dimensions; // 0 for an unbounded array
    const OB_BOUNDS* bounds;
};

struct OB_SEARCH_RESULT {
    uint32_t prototype; // OB_NO_ID when nothing was found
    uint32_t vtable_id;
    uint32_t module;
    uint16_t return_type;
    OB_ROUTINE_KIND kind;
    const char16_t* library;
    uint32_t status;
};
// On success the pair becomes the class that defines the routine. The access context is an OB_RELATION. With
// `exact_bounds` arrays passed by reference must have the declared bounds, not only as many elements.
KX_API OB_PROTO_ENTRY* ob_type_proto_search(COB_THIS* ctx, OB_GROUP** group, uint16_t* handle,
                                            const char16_t* name, bool event, uint32_t access_context,
                                            const OB_ACTUAL* arguments, uint32_t count, bool exact_bounds,
                                            OB_SEARCH_RESULT* out);
// The same, but a routine that an ancestor declares with another way of passing or return type is a conflict.
// The module id, or OB_NO_ID: routines without a script can have none, so `status` tells whether one was
// found.
KX_API uint32_t ob_type_proto_ref(COB_THIS* ctx, OB_GROUP** group, uint16_t* handle, const char16_t* name,
                                  bool event, uint32_t access_context, const OB_ACTUAL* arguments,
                                  uint32_t count, bool exact_bounds, OB_SEARCH_RESULT* out);

enum OB_SIGNATURE_KIND : uint32_t { OB_FUNCTIONS = 0, OB_EVENTS = 1, OB_FUNCTIONS_AND_EVENTS = 2 };
struct OB_SIGNATURE {
    const char16_t* name;
    OB_SIGNATURE_KIND kind;
    OB_GROUP* types;      // the group in which the types are expressed
    uint32_t return_type; // or OB_NO_ID
    const OB_ARGUMENT* arguments;
    uint32_t argument_count;
};
// Whether name and parameters are the same; events match by their names, unless both kinds are looked for.
// `mismatch` receives 1 when a parameter is passed in another way, 2 when the return type differs, else 0.
bool ob_prototype_matches(COB_THIS* ctx, OB_GROUP* group, const OB_PROTOTYPE* prototype,
                          const OB_SIGNATURE* signature, uint32_t* mismatch);
// One class's own prototypes, without ancestors: the index, or OB_NO_ID.
uint32_t ob_prototype_search(COB_THIS* ctx, OB_GROUP* group, const OB_TYPE_DESCRIPT* descriptor,
                             const OB_SIGNATURE* signature, uint32_t* mismatch);
// The mismatch with the nearest ancestor that declares the routine otherwise, or 0.
KX_API uint32_t ob_proto_overload_search(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                                         const OB_SIGNATURE* signature);

// Methods by name; those of events begin with "+". With a signature text the method must have just that one.
constexpr int32_t OB_NAME_NOT_UNIQUE = static_cast<int32_t>(0x80040C44);
struct OB_METHOD {
    OB_GROUP* group; // that defines it
    OB_PROTO_ENTRY* prototype;
    uint32_t vtable_id;
    uint32_t status;
};
KX_API int32_t ob_find_method_by_name(COB_THIS* ctx, OB_GROUP** group, uint16_t* handle, const char16_t* name,
                                      const char16_t* signature, bool public_only, OB_METHOD* out);
// The same among the functions that aren't public themselves, but are what a script calls when it reads or
// writes a public property of the class, or a member that an OLE or Rowboard object has without declaring it.
int32_t ob_find_accessor(COB_THIS* ctx, const OB_CLASS_REF& type, const char16_t* name,
                         const char16_t* signature, OB_METHOD* out);
class OB_ISESSION;
KX_API int32_t ob_find_method_by_name_ex(OB_ISESSION* session, OB_OBJECT* instance, const char16_t* name,
                                         bool public_only, OB_METHOD* out);

// The first public function or event of that name, and how many there are.
struct OB_ROUTINE_LOOKUP {
    uint32_t vtable_id;
    uint32_t matches;
    bool event;
    uint32_t argument_count;  // without a variable list
    uint16_t* argument_types; // the caller's, from the plain allocator
    bool variable_list;
};
KX_API int32_t ob_lookup_routine_by_name(COB_THIS* ctx, OB_OBJECT* instance, const char16_t* name,
                                         OB_ROUTINE_LOOKUP* out);
