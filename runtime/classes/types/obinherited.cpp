// What a class takes over from an ancestor in another group beside its members: the names of the types that
// these have, and classes of its own for those nested in the ancestor.
#include "classes/types/obancest.h"
#include "classes/types/obclass.h"
#include "classes/types/obenum.h"
#include "classes/types/obfield.h"
#include "classes/types/obstatus.h"
#include "classes/types/obtype.h"
#include "core/context/obmemory.h"
#include "groups/loading/obgrptab.h"
#include "kx_log.h"
#include "numbers/classes.h"
#include "shr/text/shr_text.h"

#include <utility>

namespace {

// A class with the outermost one around it.
struct Nested {
    OB_CLASS_REF type;
    OB_CLASS_REF primary;

    // The order of the fields matters: `type` is resolved first and copied to `primary`, whose
    // group ob_get_primary_class can then change through the pointer. When both references come
    // out equal, the class isn't nested, which is what make_visible asks about the heir.
    Nested(COB_THIS* ctx, OB_GROUP* group, uint16_t handle)
        : type(ob_resolve_class(ctx, group, handle)), primary(type) {
        primary.handle = ob_get_primary_class(ctx, &primary.group, type.handle);
    }
    const char16_t* name() const { return ob_declared_name(type.group, type.handle); }
    const char16_t* primary_name() const { return ob_declared_name(primary.group, primary.handle); }
    // False when the outermost class has no name, so the comparison never sees a null `outer`.
    bool is_named_like_primary() const {
        const char16_t* outer = primary_name();
        return outer && shr_names_equal(name(), outer);
    }
};

bool is_structure(COB_THIS* ctx, OB_GROUP* group, uint16_t handle) {
    return ob_is_an_ancestor(ctx, group, handle, ctx->sys_group, classes::structure, nullptr);
}

// Brings the types of one ancestor to the class `heir`. The functions answer 0, or the failure.
class Inheritance {
public:
    Inheritance(COB_THIS* ctx, OB_GROUP* group, uint16_t heir, uint16_t ancestor)
        : ctx_(ctx), group_(group), heir_(ctx, group, heir),
          ancestor_(ob_resolve_class(ctx, group, ancestor)) {}

    uint32_t field_types() {
        uint32_t count;
        uint32_t status;
        OB_FIELD_INFO* fields =
            ob_get_type_field_info(ctx_, ancestor_.group, ancestor_.handle, &count, &status, false);
        // A failed lookup skips the loop, and the first type that can't be made visible ends it.
        // The array is freed after either.
        for (uint32_t i = 0; i < count && !status; ++i) {
            if (ob_names_class(fields[i].value.type))
                status = make_visible({ob_group_data(ctx_, fields[i].type_group), fields[i].value.type});
        }
        ob_free_memory(ctx_, fields);
        return status;
    }

    // Walks the types declared by the ancestor's whole group and takes the classes that descend
    // from the system group's structure class. The walk stops at the first failure.
    uint32_t structures() {
        uint32_t status = 0;
        uint32_t position = 0;
        uint16_t handle;
        OB_TYPE_KIND kind;
        OB_GROUP* owner = ancestor_.group;
        while (!status && ob_get_next_type(ctx_, owner, &position, &handle, &kind)) {
            if (kind == OB_TYPE_CLASS && is_structure(ctx_, owner, handle))
                status = make_visible({owner, handle});
        }
        return status;
    }

private:
    // The first test that fits decides, so their order matters: system and indirect types are only
    // looked up by name, enumerations and types of unrelated outer classes become references, a
    // name already known is left alone, and only what remains gets a class of its own.
    uint32_t make_visible(const OB_CLASS_REF& type) {
        const auto [owner, handle] = type;
        // The name is enough here: the type counts as visible if the heir's group can find it. The
        // local `status` is dropped, since the handle alone tells the outcome.
        if (ob_handle_kind(handle) == OB_HANDLE_SYSTEM || ob_is_class_indirect(ctx_, owner, handle)) {
            const char16_t* name = ob_declared_name(
                ob_handle_kind(handle) == OB_HANDLE_SYSTEM ? ctx_->sys_group : owner, handle);
            uint32_t status;
            return name && ob_get_local_class(ctx_, group_, name, OB_REFERENCE_ACCESS, &status) != OB_NO_CLASS
                       ? 0
                       : OB_TYPE_NOT_FOUND;
        }

        const Nested inherited(ctx_, owner, handle);
        if (!inherited.type.group)
            return OB_TYPE_NOT_FOUND;
        kx_log(ctx_, OB_LOG_TYPES, u"Processing inherited field type: %s", inherited.name());
        if (ob_is_type_enum(ctx_, inherited.type.group, inherited.type.handle))
            return declare_reference(inherited); // nothing descends from one
        // This concerns a nested heir only. Say it lies in A and the inherited type in B: if A
        // descends from B, the type can still get a class of its own further down; if not, the
        // heir's group just refers to B's.
        if (!(heir_.primary == heir_.type) &&
            !ob_is_an_ancestor(ctx_, heir_.primary.group, heir_.primary.handle, inherited.primary.group,
                               inherited.primary.handle, nullptr))
            return declare_reference(inherited);
        // Several fields can have the same type, and structures() can meet a type that
        // field_types() has already brought over. The second time ends here with success.
        if (ob_type_reference(ctx_, group_, inherited.name()) != OB_NO_CLASS)
            return 0;
        if (inherited.type.group != group_ && !inherited.is_named_like_primary() &&
            is_structure(ctx_, inherited.type.group, inherited.type.handle))
            return declare_reference(inherited);
        return declare_heir(inherited);
    }

    uint32_t declare_reference(const Nested& inherited) {
        // A nested type is referred to through the name of its outermost class. An outermost class
        // has no such name around it, so the name of its group stands in.
        const char16_t* outer =
            inherited.is_named_like_primary() ? inherited.type.group->name_text() : inherited.primary_name();
        // Preset, so that a missing outer name is reported as a failure too.
        uint32_t status = OB_TYPE_NOT_FOUND;
        if (outer &&
            ob_decl_indirect_sec_class(ctx_, group_, outer, inherited.name(), &status) != OB_NO_CLASS)
            return 0;
        return status;
    }

    uint32_t declare_heir(const Nested& inherited) {
        if (!inherited.primary.group)
            return OB_TYPE_NOT_FOUND;
        // The qualified name is allocated for the caller, hence the release below, which is
        // reached whether or not the declaration worked.
        char16_t* outer =
            ob_get_full_qualified_typename(ctx_, inherited.primary.group->id, inherited.primary.handle);
        uint32_t status = OB_TYPE_NOT_FOUND;
        if (outer)
            ob_declare_actual_inherited_class(ctx_, group_, inherited.name(), outer, heir_.type.handle,
                                              &status);
        ob_free_memory(ctx_, outer);
        return status;
    }

    COB_THIS* ctx_;
    OB_GROUP* group_;
    const Nested heir_;
    const OB_CLASS_REF ancestor_;
};

} // namespace

uint32_t ob_set_inherited_types(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint16_t ancestor) {
    Inheritance inheritance(ctx, group, handle, ancestor);
    // Field types come first, and a failure there leaves the structures undone. What was declared
    // before a failure stays.
    const uint32_t status = inheritance.field_types();
    return status ? status : inheritance.structures();
}

uint16_t ob_declare_actual_inherited_class(COB_THIS* ctx, OB_GROUP* group, const char16_t* name,
                                           const char16_t* outer, uint16_t enclosing, uint32_t* status) {
    kx_log(ctx, OB_LOG_TYPES, u"Declaring actual inherited class \"%s\" in group %s", name,
           group->name_text());
    // The reference to the ancestor's nested class has to exist first, because its handle becomes
    // the ancestor of the class declared below.
    const uint16_t ancestor = ob_decl_indirect_sec_class(ctx, group, outer, name, status);
    if (ancestor == OB_NO_CLASS)
        return OB_NO_CLASS;
    const OB_TYPE_DECLARATION declaration = {name, OB_HANDLE_GROUP, OB_TYPE_CLASS, ancestor, enclosing};
    const uint16_t handle = ob_type_declare(ctx, group, &declaration, status);
    if (OB_TYPE_DESCRIPT* type = ob_declared_descriptor(group, handle)) {
        type->decl->flags &= ~OB_DECL_SOURCE_REPLACED;
        // The image is built only if the declaration, virtual table included, reported no failure.
        // The handle is returned even when `status` isn't 0, so callers must look at both.
        if (*status == 0)
            *status = ob_build_instance_image(ctx, group, handle);
    }
    return handle;
}
