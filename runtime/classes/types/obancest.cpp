/*
 * Answers how two classes stand to each other and what lies above one class. Handles are resolved
 * first, and the resolved pair of group and handle is what gets compared; AncestorWalk then climbs
 * one link at a time. The questions differ in what they call equal: ob_is_an_ancestor wants the
 * exact pair, while ob_find_type_ancestor and ob_classes_match go through relation(), where
 * versions of a class from different files count as one.
 */
#include "classes/types/obancest.h"

#include "classes/types/obclass.h"
#include "classes/types/obtype.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obversions.h"
#include "kx_log.h"
#include "shr/text/shr_text.h"

namespace {

const OB_TYPE_DESCRIPT* descriptor_of(const OB_CLASS_REF& type) {
    return ob_declared_descriptor(type.group, type.handle);
}

// Whether a proper ancestor of the resolved class is the wanted one.
template <class IsWanted>
bool has_ancestor(COB_THIS* ctx, const OB_CLASS_REF& type, IsWanted is_wanted) {
    // The walk climbs before the first test, so the class itself isn't asked about; callers
    // compare it beforehand. A chain that breaks off gives false too.
    AncestorWalk walk(ctx, type);
    while (walk.up()) {
        if (is_wanted(walk.at()))
            return true;
    }
    return false;
}

struct Pair {
    OB_CLASS_REF a;
    OB_CLASS_REF b;
    uint32_t status; // 1: both are there
};

// A is resolved first. If that fails, B stays as it was passed in and the status is A's, so the
// pair may be used only with status 1.
Pair resolve(COB_THIS* ctx, OB_GROUP* group_a, uint16_t a, OB_GROUP* group_b, uint16_t b) {
    Pair pair = {{group_a, a}, {group_b, b}, 0};
    pair.status = ob_class_indirect(ctx, &pair.a.group, &pair.a.handle);
    if (pair.status == 1)
        pair.status = ob_class_indirect(ctx, &pair.b.group, &pair.b.handle);
    return pair;
}

// Copies of one group, as when it was loaded again while instances of its classes lived.
bool is_same_group(const OB_GROUP* a, const OB_GROUP* b) {
    return a->id == b->id && shr_names_equal(a->name_text(), b->name_text());
}

// 1 when A stands above B or is the same, 2 when B does, negative between automatic classes.
int32_t relation(COB_THIS* ctx, const Pair& pair) {
    if (pair.status != 1)
        return 0;
    // Decided before the sign for automatic classes is applied: the same automatic class gives 1,
    // not -1.
    if (ob_is_same_class(ctx, pair.a, pair.b))
        return 1;
    const OB_TYPE_DESCRIPT* a = descriptor_of(pair.a);
    const OB_TYPE_DESCRIPT* b = descriptor_of(pair.b);
    // Without a class declaration there is no ancestor link to follow, so such types are
    // unrelated.
    if (!a || !b || !a->class_decl || !b->class_decl)
        return 0;
    const auto is_above = [ctx](const OB_CLASS_REF& upper, const OB_CLASS_REF& lower) {
        return has_ancestor(ctx, lower,
                            [&](const OB_CLASS_REF& at) { return ob_is_same_class(ctx, at, upper); });
    };
    const int32_t found = is_above(pair.a, pair.b) ? 1 : is_above(pair.b, pair.a) ? 2 : 0;
    // The sign turns only when both have the flag: B above A gives -2 for two automatic classes,
    // and 2 if just one of them is.
    return a->decl->flags & b->decl->flags & OB_DECL_AUTOMATIC ? -found : found;
}

} // namespace

OB_CLASS_REF ob_resolve_class(COB_THIS* ctx, OB_GROUP* group, uint16_t handle) {
    // Group and handle are the function's own copies, so the caller's stay as they are. Results
    // above 1 end as "no class" here too.
    return ob_class_indirect(ctx, &group, &handle) == 1 ? OB_CLASS_REF{group, handle} : OB_NO_CLASS_REF;
}

bool ob_is_same_class(COB_THIS* ctx, const OB_CLASS_REF& a, const OB_CLASS_REF& b) {
    if (a == b)
        return true;
    // Two different handles in one group are never versions of each other; only classes of
    // different groups are compared by name.
    if (ctx->clear_new_data != OB_SEVERAL_FILES || a.group == b.group)
        return false;
    const OB_TYPE_DESCRIPT *one = descriptor_of(a), *other = descriptor_of(b);
    // Kind and automatic flag must agree as well as both names, that of the group and that of the
    // class.
    return one && other && one->decl->kind() == other->decl->kind() &&
           !((one->decl->flags ^ other->decl->flags) & OB_DECL_AUTOMATIC) &&
           shr_names_equal(a.group->name_text(), b.group->name_text()) &&
           shr_names_equal(ob_declared_name(a.group, a.handle), ob_declared_name(b.group, b.handle));
}

bool AncestorWalk::up() {
    const OB_TYPE_DESCRIPT* type = descriptor_of(at_);
    // The regular end: the chain stops here without counting as broken. It is tested before the
    // limit, so a chain of exactly 1000 steps that ends there is still whole.
    if (type && (!type->class_decl || type->class_decl->ancestor == OB_NO_CLASS))
        return false;
    // The ancestor's handle belongs to the group of the class reached so far, not to the one where
    // the walk began; this is how a chain crosses groups.
    const OB_CLASS_REF ancestor = type && !is_endless()
                                      ? ob_resolve_class(ctx_, at_.group, type->class_decl->ancestor)
                                      : OB_NO_CLASS_REF;
    if (ancestor == OB_NO_CLASS_REF) {
        broken_ = true;
        return false;
    }
    at_ = ancestor;
    ++steps_;
    return true;
}

// --- Is one class an ancestor of another? ------------------------------------------------------------------

uint32_t ob_is_an_ancestor(COB_THIS* ctx, OB_GROUP* group_a, uint16_t a, OB_GROUP* group_b, uint16_t b,
                           uint32_t* status) {
    const Pair pair = resolve(ctx, group_a, a, group_b, b);
    if (status)
        *status = pair.status;
    // The class itself counts, so it is compared before the walk, which starts one step above it.
    return pair.status == 1 && (pair.a == pair.b || has_ancestor(ctx, pair.a, [&](const OB_CLASS_REF& at) {
                                    return at == pair.b;
                                }));
}

uint32_t ob_is_class_descendant(COB_THIS* ctx, OB_CLASS_KEY a, OB_CLASS_KEY b, uint32_t* status) {
    // The arguments change places: the other function looks for its second class above its first.
    return ob_is_an_ancestor(ctx, ob_group_data(ctx, ob_key_group(b)), ob_key_type(b),
                             ob_group_data(ctx, ob_key_group(a)), ob_key_type(a), status);
}

int32_t ob_find_type_ancestor(COB_THIS* ctx, OB_GROUP* group_a, uint16_t a, OB_GROUP* group_b, uint16_t b) {
    return relation(ctx, resolve(ctx, group_a, a, group_b, b));
}

int32_t ob_classes_match(COB_THIS* ctx, OB_GROUP* group_a, uint16_t a, OB_GROUP* group_b, uint16_t b) {
    const Pair pair = resolve(ctx, group_a, a, group_b, b);
    // Settled before relation(), which would tell copies of a group apart by their address unless
    // several files are in use. The handles must agree both as given and as resolved.
    if (pair.status == 1 && a == b && pair.a.handle == pair.b.handle &&
        is_same_group(pair.a.group, pair.b.group))
        return 1;
    return relation(ctx, pair);
}

// --- Up the chain ------------------------------------------------------------------------------------------

uint16_t ob_get_ancestor_system_class(COB_THIS* ctx, OB_GROUP** group, uint16_t handle) {
    const OB_CLASS_REF type = ob_resolve_class(ctx, *group, handle);
    AncestorWalk walk(ctx, type);
    // Tested before climbing, so a system class is its own answer. The caller's group is changed
    // only on success.
    while (!ob_is_system_class(walk.at())) {
        if (!walk.up())
            return OB_NO_CLASS;
    }
    *group = walk.at().group;
    return walk.at().handle;
}

uint16_t ob_walk_sec_class_chain(COB_THIS* ctx, OB_GROUP** group_a, uint16_t a, OB_GROUP* group_b,
                                 uint16_t b) {
    const Pair pair = resolve(ctx, *group_a, a, group_b, b);
    if (pair.status != 1)
        return OB_NO_CLASS;
    AncestorWalk nested(ctx, pair.a);
    AncestorWalk primary(ctx, pair.b);
    // Both chains climb in step as long as they share a group. If a control and its window both
    // inherit from group 2, and the control there from a user object in group 3, the second step
    // parts them and the user object is the answer.
    while (nested.at().group == primary.at().group && !ob_is_system_class(nested.at())) {
        if (!nested.up())
            return OB_NO_CLASS;
        // The outer chain has ended, but the nested class has already gone up one step, and that
        // class is judged below.
        if (!primary.up())
            break;
    }
    *group_a = nested.at().group;
    return ob_is_system_class(nested.at()) ? OB_NO_CLASS : nested.at().handle;
}

uint32_t ob_is_ancestor_newer(COB_THIS* ctx, OB_GROUP* group, uint16_t handle) {
    AncestorWalk walk(ctx, ob_resolve_class(ctx, group, handle));
    while (walk.up()) {
        if (ob_is_system_class(walk.at()))
            return 0;
        // The group as passed in is the measure, not the one that its class resolves to.
        if (walk.at().group->modified_time > group->ancestor_time)
            return 1;
    }
    // An ancestor that can't be reached counts as newer.
    return walk.is_broken();
}

uint16_t ob_find_inherited_type(COB_THIS* ctx, OB_GROUP** group, uint16_t handle, const char16_t* name) {
    AncestorWalk walk(ctx, ob_resolve_class(ctx, *group, handle));
    do {
        OB_GROUP* owner = walk.at().group;
        if (!owner || owner == ctx->sys_group)
            break;
        const uint16_t found = ob_type_reference(ctx, owner, name);
        // A name that the group knows only indirectly doesn't count; the search goes on in the
        // group of the next ancestor.
        if (found != OB_NO_CLASS && !ob_is_class_indirect(ctx, owner, found)) {
            *group = owner;
            return found;
        }
    } while (walk.up());
    return OB_NO_CLASS;
}

uint32_t ob_is_class_inherited(COB_THIS* ctx, uint32_t group, uint16_t handle) {
    const LogScope log(ctx, OB_LOG_CLASSES, "ob_is_class_inherited");
    const OB_CLASS_REF type = ob_resolve_class(ctx, ob_group_data(ctx, group), handle);
    const OB_TYPE_DESCRIPT* descriptor = descriptor_of(type);
    if (!descriptor || !descriptor->class_decl)
        return 0;
    // A nested class is judged by its ancestor's entry in its own group. The walk would resolve
    // that entry and so lose sight of its being an inherited one.
    if (descriptor->class_decl->enclosing != OB_NO_CLASS) {
        const OB_TYPE_DESCRIPT* ancestor =
            ob_declared_descriptor(type.group, descriptor->class_decl->ancestor);
        return ancestor && ancestor->decl->kind() == OB_TYPE_INHERITED;
    }
    AncestorWalk walk(ctx, type);
    const OB_TYPE_DESCRIPT* ancestor = walk.up() ? descriptor_of(walk.at()) : nullptr;
    // For an outer class it is enough that the direct ancestor is defined in a group and isn't a
    // system class.
    return ancestor && ob_handle_kind(ancestor->decl->handle) == OB_HANDLE_GROUP;
}
