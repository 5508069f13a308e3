// Ancestry, and global objects found by name over the library list.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

constexpr OB_CLASS_REF OB_NO_CLASS_REF = {nullptr, OB_NO_CLASS};
constexpr bool operator==(const OB_CLASS_REF& a, const OB_CLASS_REF& b) {
    return a.group == b.group && a.handle == b.handle;
}
constexpr bool ob_is_system_class(const OB_CLASS_REF& type) {
    return ob_handle_kind(type.handle) == OB_HANDLE_SYSTEM;
}

// The handle and its group resolved; OB_NO_CLASS_REF when the class isn't there.
OB_CLASS_REF ob_resolve_class(COB_THIS* ctx, OB_GROUP* group, uint16_t handle);

// Whether these resolved classes are one, or versions of one that came with different files: what is of the
// one can stand where the other is wanted (groups/loading/obversions.h). A class that has become automatic is
// another one, since that decides who has an instance of his own.
bool ob_is_same_class(COB_THIS* ctx, const OB_CLASS_REF& a, const OB_CLASS_REF& b);

// Goes up from a resolved class through its ancestors. There is a limit, so that cyclic ancestors in stale
// libraries end the walk.
class AncestorWalk {
public:
    AncestorWalk(COB_THIS* ctx, OB_CLASS_REF from) : ctx_(ctx), at_(from) {}

    const OB_CLASS_REF& at() const { return at_; }
    bool up();                                 // false, and `at` stays, at the end
    bool is_broken() const { return broken_; } // ended where a class isn't there, or at the limit
    bool is_endless() const { return steps_ == LIMIT; }

private:
    static constexpr uint32_t LIMIT = 1000;

    COB_THIS* ctx_;
    OB_CLASS_REF at_;
    uint32_t steps_ = 0;
    bool broken_ = false;
};

// --- Ancestry ----------------------------------------------------------------------------------------------

// 1 when B is A or an ancestor of A: just that class, no other version of it. `status` may be null.
KX_API uint32_t ob_is_an_ancestor(COB_THIS* ctx, OB_GROUP* group_a, uint16_t a, OB_GROUP* group_b, uint16_t b,
                                  uint32_t* status);
// 1 when A is B or an ancestor of B: the other way round.
KX_API uint32_t ob_is_class_descendant(COB_THIS* ctx, OB_CLASS_KEY a, OB_CLASS_KEY b, uint32_t* status);
// 1 the same class or A above B, 2 B above A, negative when both are automatic, 0 unrelated. Versions of a
// class count as one (ob_is_same_class).
int32_t ob_find_type_ancestor(COB_THIS* ctx, OB_GROUP* group_a, uint16_t a, OB_GROUP* group_b, uint16_t b);
int32_t ob_classes_match(COB_THIS* ctx, OB_GROUP* group_a, uint16_t a, OB_GROUP* group_b, uint16_t b);
KX_API uint16_t ob_get_ancestor_system_class(COB_THIS* ctx, OB_GROUP** group, uint16_t handle);
// Where the ancestors of a nested class A part from those of its outer class B: the user object that a
// control was made from, for instance. OB_NO_CLASS when that is a system class.
uint16_t ob_walk_sec_class_chain(COB_THIS* ctx, OB_GROUP** group_a, uint16_t a, OB_GROUP* group_b,
                                 uint16_t b);
uint32_t ob_is_ancestor_newer(COB_THIS* ctx, OB_GROUP* group, uint16_t handle);
uint16_t ob_find_inherited_type(COB_THIS* ctx, OB_GROUP** group, uint16_t handle, const char16_t* name);
KX_API uint32_t ob_is_class_inherited(COB_THIS* ctx, uint32_t group, uint16_t handle);

// --- Global objects over the library list ------------------------------------------------------------------
// A key without a class has OB_NO_CLASS, and `group` then receives OB_NO_GROUP.

KX_API OB_CLASS_KEY ob_global_reference(COB_THIS* ctx, const char16_t* name, uint16_t* group);
KX_API OB_CLASS_KEY ob_global_reference_of_class(COB_THIS* ctx, const char16_t* name, uint16_t* group,
                                                 uint16_t system_class);
KX_API OB_CLASS_KEY ob_global_reference_in_lib(COB_THIS* ctx, const char16_t* name, const char16_t* library,
                                               uint16_t* group, uint16_t system_class);
OB_CLASS_KEY ob_class_by_name(COB_THIS* ctx, const char16_t* name); // a system class, or else a global one
OB_CLASS_KEY ob_global_class_search(COB_THIS* ctx, const char16_t* name);
// The class that a name means to a group that runs: one that the group knows by it, or else as above. It is
// resolved; OB_NO_CLASS_REF when there is none.
OB_CLASS_REF ob_find_class(COB_THIS* ctx, OB_GROUP* group, const char16_t* name);
// Only among the library's entries: those of the system class, or of any with 0. `failed` receives 1 when the
// entry is there and can't be loaded.
OB_CLASS_KEY ob_global_srch_in_lib(COB_THIS* ctx, OB_LIBRARY* library, const char16_t* name,
                                   uint16_t system_class, uint32_t* failed);

// A variable's id, or without one of that name a class's handle; and a function's id. OB_NO_ID for none.
KX_API uint32_t ob_global_decl_search(COB_THIS* ctx, const char16_t* name, uint16_t* group);
KX_API uint32_t ob_global_func_decl_search(COB_THIS* ctx, const char16_t* name, uint16_t* group,
                                           uint16_t* handle);

KX_API uint32_t ob_is_a_system_class(COB_THIS* ctx, const char16_t* name);
KX_API uint32_t ob_grp_srch_in_appl(COB_THIS* ctx,
                                    const char16_t* entry); // the library's number from 1, or 0
// The application's group and its main class; null without an application.
KX_API OB_GROUP* ob_get_appl_info(COB_THIS* ctx, uint16_t* handle);
