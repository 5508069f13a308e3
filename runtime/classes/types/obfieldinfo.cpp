// Fields as a class has them with those of its ancestors, and their types as its group sees them.
#include "classes/types/obancest.h"
#include "classes/types/obclass.h"
#include "classes/types/obenum.h"
#include "classes/types/obfield.h"
#include "classes/types/obstatus.h"
#include "classes/types/obtype.h"
#include "core/symbols/obconst.h"
#include "core/symbols/obsymtab.h"
#include "core/values/otcells.h"
#include "core/values/otconstants.h"
#include "groups/loading/obgrptab.h"
#include "kx_log.h"
#include "numbers/classes.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <deque>
#include <optional>
#include <ranges>

namespace {

// Status for a name that was found but that the caller may not use. out->id then holds the field's
// entry, though ob_type_field_ref returns OB_NO_ID.
constexpr uint32_t NOT_ACCESSIBLE = 3;

// Goes up from a class and collects the outer names by which types of other groups are known.
class FieldWalk {
public:
    FieldWalk(COB_THIS* ctx, const OB_CLASS_REF& from) : ctx_(ctx), walk_(ctx, from) {}

    const OB_CLASS_REF& at() const { return walk_.at(); }
    // The name pushed last heads the list, and next leads back towards the starting class. Going
    // up from group 1 through 2 to 3 gives the name from 3, then the one from 2, then null.
    const OB_OUTER_NAME* outer_names() const { return outer_names_.empty() ? nullptr : &outer_names_.back(); }
    bool is_broken() const { return walk_.is_broken(); }
    bool up() {
        // Has to be read before the step up, since at() gives the ancestor afterwards.
        const OB_GROUP* last = at().group;
        if (!walk_.up())
            return false;
        OB_GROUP* group = at().group;
        // Several ancestors in one group add a single name, and those in the starting class's own
        // group add none until the walk has left it.
        if (group != last && group != ctx_->sys_group) {
            // The call gets the address of the local group, so the name is looked up in whatever
            // group it leaves there.
            const uint16_t primary = ob_get_primary_class(ctx_, &group, at().handle);
            if (const char16_t* name = ob_declared_name(group, primary))
                outer_names_.push_back({name, outer_names()});
        }
        return true;
    }

private:
    COB_THIS* ctx_;
    AncestorWalk walk_;
    std::deque<OB_OUTER_NAME> outer_names_; // never move
};

// --- Types of other groups ---------------------------------------------------------------------------------

class Promotion {
public:
    // A system handle can come paired with any group, so its name is taken from the system group
    // instead of the one passed in.
    Promotion(COB_THIS* ctx, const OB_CLASS_REF& type, OB_GROUP* target, const OB_OUTER_NAME* outer)
        : ctx_(ctx), group_(type.group), type_(type.handle), target_(target), outer_(outer),
          name_(ob_declared_name(is_system() ? ctx->sys_group : group_, type_)) {}

    // The target group's handle for the type. There is none when the group doesn't know the type, and
    // OB_NO_CLASS when the type isn't there.
    std::optional<uint16_t> find() {
        if (!name_)
            return OB_NO_CLASS;
        // An enumerated value has only its cell's handle to tell its type, and takes it into any group.
        if (is_system() && ob_is_type_enum(ctx_, ctx_->sys_group, type_))
            return type_;
        std::optional<uint16_t> known = find_named(name_, &name_clashes_);
        // Tries the farthest ancestor's name first and works back to the nearest. OB_NO_CLASS
        // counts as an answer too and ends the search.
        for (const OB_OUTER_NAME* outer = outer_; outer && !known; outer = outer->next) {
            // For a type cb_ok and an outer name w_base this looks for w_base`cb_ok.
            const std::u16string name = std::u16string(outer->name) + u'`' + name_;
            known = find_named(name.c_str(), &nested_name_clashes_);
        }
        return known;
    }

    // Makes the target group know a type for which it has no handle.
    uint16_t declare() {
        // Relies on find() having run on this object and returned nothing: it sets the two clash
        // flags, and it has already turned away a type without a name.
        if (is_system() || ob_is_class_indirect(ctx_, group_, type_) || ob_is_type_enum(ctx_, group_, type_))
            return refer_to_global();
        // The target uses one of the names for an unrelated class, so no heir can be declared
        // under it. If a combined name clashes and the type is itself nested, the field falls back
        // to the root class.
        if (name_clashes_ || nested_name_clashes_)
            return nested_name_clashes_ && is_nested() ? root_class() : refer_to_nested();
        return declare_heir();
    }

private:
    bool is_system() const { return ob_handle_kind(type_) == OB_HANDLE_SYSTEM; }
    bool is_nested() const { return ob_get_nested_class(ctx_, group_, type_) != OB_NO_CLASS; }

    // The type that the target group has under that name, if it can stand for the field's: the same class or
    // one that descends from it.
    std::optional<uint16_t> find_named(const char16_t* name, bool* clashes) {
        // An unknown name and a clashing one both give nullopt, but only the clash sets the flag,
        // and declare() chooses by that flag.
        const uint16_t known = ob_type_reference(ctx_, target_, name);
        if (known == OB_NO_CLASS)
            return std::nullopt;
        uint32_t resolved;
        if (ob_is_an_ancestor(ctx_, target_, known, group_, type_, &resolved))
            return known;
        // The ancestry couldn't be settled. OB_NO_CLASS ends the search, so ob_promote_class
        // reports OB_TYPE_NOT_FOUND and declares nothing.
        if (resolved != 1)
            return OB_NO_CLASS;
        *clashes = true;
        return std::nullopt;
    }

    uint16_t refer_to_global() {
        kx_log(ctx_, OB_LOG_TYPES, u"In ob_promote_class, creating global indirect class\n");
        return ob_declare_class_ref_in_group(ctx_, group_->id, type_, target_, &detail_);
    }

    // Declares nothing in the target: the field is simply typed as korvobject.
    uint16_t root_class() {
        kx_log(ctx_, OB_LOG_TYPES, u"In ob_promote_class, creating global indirect class\n");
        return classes::korvobject;
    }

    uint16_t refer_to_nested() {
        kx_log(ctx_, OB_LOG_TYPES, u"In ob_promote_class, creating partial indirect sec class\n");
        return ob_decl_indirect_sec_class(ctx_, target_, outer_name(), name_, &detail_);
    }

    // A class of the target's own that descends from the type, within its own class that stands for the
    // enclosing one. The ancestor that it knows by the same name doesn't. It descends from what the nearest
    // ancestor has for the type.
    uint16_t declare_heir() {
        const uint16_t around = ob_get_nested_class(ctx_, group_, type_);
        const char16_t* name = ob_declared_name(group_, around);
        uint16_t enclosing = name ? ob_type_reference(ctx_, target_, name) : OB_NO_CLASS;
        // An indirect class is only a reference and can't enclose an heir, so the class named like
        // the target group takes its place. Say cb_ok lies in w_base, and w_child knows w_base
        // only indirectly: the heir goes into w_child if that descends from w_base. If it doesn't,
        // a reference is made instead.
        if (enclosing == OB_NO_CLASS || ob_is_class_indirect(ctx_, target_, enclosing)) {
            enclosing = ob_type_reference(ctx_, target_, target_->name_text());
            // A user object that lies in a window brings its own controls.
            if (name && !ob_is_an_ancestor(ctx_, target_, enclosing, group_, around, nullptr))
                return refer_to_nested();
        }
        kx_log(ctx_, OB_LOG_TYPES, u"In ob_promote_class, creating full indirect sec class\n");
        // The last entry of the list was pushed first, so it names the nearest ancestor outside
        // the starting group. outer_name() takes the other end.
        const OB_OUTER_NAME* nearest = outer_;
        while (nearest && nearest->next)
            nearest = nearest->next;
        return ob_declare_actual_inherited_class(ctx_, target_, name_, nearest ? nearest->name : outer_name(),
                                                 enclosing, &detail_);
    }

    // The farthest name collected or, without outer names, the name of the type's own group.
    const char16_t* outer_name() const { return outer_ ? outer_->name : group_->name_text(); }

    COB_THIS* ctx_;
    OB_GROUP* group_;
    const uint16_t type_;
    OB_GROUP* target_;
    const OB_OUTER_NAME* outer_;
    // Has to stay below type_: members are initialized in the order of declaration, and the
    // initializer of name_ reads type_ through is_system().
    const char16_t* name_;
    // Both flags are set by find_named() while find() runs and are read by declare().
    bool name_clashes_ = false;
    bool nested_name_clashes_ = false;
    uint32_t detail_ = 0; // References can be made and yet report something else than 0.
};

// The type as the group knows it, or else as its own group does. Nothing is declared.
OB_CLASS_REF type_seen_from(COB_THIS* ctx, OB_GROUP* group, const OB_CLASS_REF& type,
                            const OB_OUTER_NAME* outer) {
    const bool is_system = ob_handle_kind(type.handle) == OB_HANDLE_SYSTEM; // known to all under its handle
    // value_or covers only nullopt. A system type that the group has no name for keeps its handle
    // and counts as the group's own, while another unknown type becomes OB_NO_CLASS and so comes
    // back with its original group.
    const uint16_t known =
        Promotion(ctx, type, group, outer).find().value_or(is_system ? type.handle : OB_NO_CLASS);
    return known == OB_NO_CLASS ? type : OB_CLASS_REF{group, known};
}

} // namespace

uint16_t ob_promote_class(COB_THIS* ctx, OB_GROUP* group, uint16_t type, OB_GROUP* target,
                          const OB_OUTER_NAME* outer, uint32_t* status) {
    Promotion promotion(ctx, {group, type}, target, outer);
    // find() and declare() have to be called on the same object, because the clash flags pass
    // between them. An answer of OB_NO_CLASS is final and doesn't lead to a declaration.
    const std::optional<uint16_t> known = promotion.find();
    const uint16_t handle = known ? *known : promotion.declare();
    *status = handle == OB_NO_CLASS ? OB_TYPE_NOT_FOUND : 0;
    return handle;
}

// --- One field ---------------------------------------------------------------------------------------------

namespace {

// How the calling class stands to the one whose field it names: in one group, a class and those nested in it
// are one.
OB_RELATION relation(COB_THIS* ctx, const OB_CLASS_REF& type, OB_GROUP* calling_group,
                     uint16_t calling_class) {
    // A call on behalf of no class gets past the access rules.
    if (calling_class == OB_NO_CLASS)
        return OB_UNRESTRICTED;
    const OB_CLASS_REF caller = ob_resolve_class(ctx, calling_group, calling_class);
    if (caller.group != type.group)
        return OB_OUTSIDE;
    // Takes its argument by value, since ob_get_primary_class gets the address of the group and
    // could change it.
    const auto primary = [&](OB_CLASS_REF of) {
        return ob_get_primary_class(ctx, &of.group, of.handle);
    };
    // Comparing bare handles is enough here, as both classes are known to be in one group. With b1
    // and b2 nested in w, b1 and w are the same class in either direction, but b1 and b2 are
    // outside each other.
    return caller == type || caller.handle == primary(type) || type.handle == primary(caller) ? OB_SAME_CLASS
                                                                                              : OB_OUTSIDE;
}

} // namespace

// On success *group and *handle become those of the class that owns the field; on failure they
// stay as they were. A missing name gives OB_NO_ID with status 0, so a caller has to test the
// result as well as the status.
uint32_t ob_type_field_ref(COB_THIS* ctx, OB_GROUP** group, uint16_t* handle, const char16_t* name,
                           OB_GROUP* calling_group, uint16_t calling_class, OB_FIELD_REFERENCE* out) {
    *out = {};
    out->status = OB_TYPE_NOT_FOUND;
    const OB_CLASS_REF start = ob_resolve_class(ctx, *group, *handle);
    if (!start.group)
        return OB_NO_ID;
    // Measured against the class asked, not the ancestor that turns out to own the field. That the
    // field is inherited reaches the access check separately, as depth > 0.
    out->access_context = relation(ctx, start, calling_group, calling_class);
    FieldWalk walk(ctx, start);
    uint32_t index;
    // The search starts at the class itself, so a descendant's field hides an ancestor's of the
    // same name.
    while ((out->id = ob_type_field_search(ctx, walk.at().group, walk.at().handle, name, &out->type,
                                           &index)) == OB_NO_ID) {
        // The top was reached without a match, or the chain of ancestors broke off. Only the
        // second counts as an error.
        if (!walk.up()) {
            out->status = walk.is_broken() ? OB_TYPE_NOT_FOUND : 0;
            return OB_NO_ID;
        }
        ++out->depth;
    }

    const OB_CLASS_REF owner = walk.at();
    const LookSymTable* fields = ob_get_field_symtab(ctx, owner.group, owner.handle);
    OB_LOOKUP_ENTRY& field = fields->lookup->entries[out->id];
    if (!ob_is_class_member_accessable(ctx, ob_field_access(field.node.flags), out->access_context,
                                       out->depth > 0, false)) {
        out->status = NOT_ACCESSIBLE;
        return OB_NO_ID;
    }
    out->array = field.node.is_array();
    out->bounds = ob_field_bounds(fields, field);
    out->declaration = field.declaration;
    // Points into the owner's symbol table, not to a copy, so it holds only as long as that table
    // does.
    out->value = &field.node;
    out->status = 0;
    out->type_group = start.group;
    // Handles of classes mean something only within a group. Other types, and fields from the
    // starting group, need no translation.
    if (owner.group != start.group && ob_names_class(out->type)) {
        const OB_CLASS_REF type =
            type_seen_from(ctx, start.group, {owner.group, out->type}, walk.outer_names());
        // Either the starting group or the owner's, depending on whether the starting group knows
        // the type. out->type has to be read together with it.
        out->type_group = type.group;
        out->type = type.handle;
    }
    *group = owner.group;
    *handle = owner.handle;
    return index;
}

// --- All fields --------------------------------------------------------------------------------------------

namespace {

// What becomes of a type for which the group asked has no handle.
enum class UnknownTypes { StayWhereTheyAre, AreDeclared };

// Builds the list level by level. add_fields() has to be called for ancestors before their
// descendants, because a redeclaration changes an entry that is already in the list.
class FieldList {
public:
    FieldList(COB_THIS* ctx, const OB_CLASS_REF& asked, bool instance_only, UnknownTypes unknown)
        : ctx_(ctx), asked_(asked), instance_only_(instance_only), unknown_(unknown) {}

    // 0, or the failure.
    uint32_t add_fields(const OB_CLASS_REF& owner, const OB_OUTER_NAME* outer) {
        const LookSymTable* fields = ob_get_field_symtab(ctx_, owner.group, owner.handle);
        for (uint32_t id = 0; fields && id < fields->lookup->used; ++id) {
            const OB_LOOKUP_ENTRY* field = ob_looksym_entry(fields, id);
            if (!field)
                continue;
            // A redeclared field keeps the place it got from its ancestor and adds no entry, so
            // positions in the list don't shift.
            if (field->declaration & OB_FIELD_REDECLARED) {
                redeclare(owner, fields, *field);
            } else if (!is_left_out(*field)) {
                if (const uint32_t status = add(owner, outer, fields, *field))
                    return status;
            }
        }
        return 0;
    }

    std::vector<OB_FIELD_INFO> take() { return std::move(list_); }

private:
    // Images are built with instance_only set, so indirect fields and constants get no cell in an
    // instance.
    bool is_left_out(const OB_LOOKUP_ENTRY& field) const {
        return instance_only_ && field.declaration & (OB_FIELD_INDIRECT | OB_FIELD_CONSTANT);
    }

    uint32_t add(const OB_CLASS_REF& owner, const OB_OUTER_NAME* outer, const LookSymTable* fields,
                 const OB_LOOKUP_ENTRY& field) {
        OB_FIELD_INFO info = {};
        info.name = ob_looksym_name(fields, &field);
        info.value = field.node;
        // The access bits are taken out of the copy only; info.access is read from the untouched
        // field.node.
        info.value.flags &= ~OB_FIELD_ACCESS;
        // Holds unless translate_type() finds that the type has to stay with another group.
        info.type_group = asked_.group->id;
        if (field.node.is_array() && field.extra != OB_NO_CONST)
            info.array = reinterpret_cast<const OB_ARRAYDEF*>(ob_pool_data(fields->pool, field.extra));
        info.access = ob_field_access(field.node.flags);
        info.read_access = ob_field_read_access(field.declaration);
        info.write_access = ob_field_write_access(field.declaration);
        info.flags = field.declaration & OB_FIELD_CONSTANT ? OB_FIELD_IS_CONSTANT | OB_FIELD_CAN_GET
                                                           : OB_FIELD_CAN_SET | OB_FIELD_CAN_GET;
        if (!(owner == asked_))
            info.flags |= OB_FIELD_INHERITED;
        if (owner.group == ctx_->sys_group)
            info.flags |= OB_FIELD_OF_SYSTEM_TYPE;
        // Has to follow the assignments to flags: for an indirect field it replaces the rights to
        // get and set.
        set_owner(&info, owner, fields, field);

        uint32_t status = 0;
        if (owner.group != asked_.group && ob_names_class(info.value.type))
            status = translate_type(owner.group, outer, &info);
        if (!status)
            list_.push_back(info);
        return status;
    }

    // When types are declared, the new handle belongs to the group asked and type_group can stay.
    // Otherwise group and handle change together, as the type may remain in the owner's group.
    uint32_t translate_type(OB_GROUP* owner, const OB_OUTER_NAME* outer, OB_FIELD_INFO* info) {
        uint32_t status = 0;
        if (unknown_ == UnknownTypes::AreDeclared) {
            info->value.type = ob_promote_class(ctx_, owner, info->value.type, asked_.group, outer, &status);
            return status;
        }
        const OB_CLASS_REF type = type_seen_from(ctx_, asked_.group, {owner, info->value.type}, outer);
        info->type_group = type.group->id;
        info->value.type = type.handle;
        return 0;
    }

    // An inherited field gets another initial value.
    void redeclare(const OB_CLASS_REF& owner, const LookSymTable* fields, const OB_LOOKUP_ENTRY& field) {
        // The flag bits that describe the value itself. They come from the redeclaration, while
        // the rest, as well as the type, stay as the ancestor declared them.
        constexpr uint16_t OF_THE_VALUE = OB_STORAGE | OB_NULL;
        const std::u16string_view name = ob_looksym_name(fields, &field);
        const auto known = std::ranges::find_if(
            list_, [&](const OB_FIELD_INFO& info) { return shr_names_equal(info.name, name); });
        // Happens, for one, when the ancestor's field was left out as indirect or constant.
        if (known == list_.end())
            return;
        if (!is_left_out(field)) {
            known->value.value = field.node.value;
            known->value.flags = static_cast<uint16_t>((known->value.flags & ~OF_THE_VALUE) |
                                                       (field.node.flags & OF_THE_VALUE));
        }
        // The owner changes along with the value, since a constant is later looked up in the pool
        // of info->group. OB_FIELD_INHERITED stays set even if the class asked is the one that
        // redeclares.
        set_owner(&*known, owner, fields, field);
    }

    void set_owner(OB_FIELD_INFO* info, const OB_CLASS_REF& owner, const LookSymTable* fields,
                   const OB_LOOKUP_ENTRY& field) {
        info->group = owner.group->id;
        info->handle = owner.handle;
        if (!(field.declaration & OB_FIELD_INDIRECT))
            return;
        info->value.value = 0;
        // A redeclared field may still carry the functions of its ancestor's declaration.
        std::ranges::fill(info->functions, nullptr);
        const auto functions = ob_indirect_functions(fields, field);
        for (size_t i = 0; i < std::min(functions.size(), std::size(info->functions)); ++i) {
            if (functions[i].name != OB_NO_CONST)
                info->functions[i] = ob_checked_text(fields->pool, functions[i].name);
        }
        // An indirect field can be set or read only through its functions: the first sets, the
        // second gets. With only the second named, it ends up readable but not writable.
        info->flags &= ~(OB_FIELD_CAN_SET | OB_FIELD_CAN_GET);
        info->flags |= OB_FIELD_HAS_FUNCTIONS;
        if (info->functions[0])
            info->flags |= OB_FIELD_CAN_SET;
        if (info->functions[1])
            info->flags |= OB_FIELD_CAN_GET;
    }

    COB_THIS* ctx_;
    const OB_CLASS_REF asked_;
    const bool instance_only_;
    const UnknownTypes unknown_;
    std::vector<OB_FIELD_INFO> list_;
};

std::vector<OB_FIELD_INFO> collect(COB_THIS* ctx, const OB_CLASS_REF& type, bool instance_only,
                                   UnknownTypes unknown, uint32_t* status) {
    const OB_CLASS_REF asked = ob_resolve_class(ctx, type.group, type.handle);
    *status = asked.group ? 0 : OB_TYPE_NOT_FOUND;
    if (*status)
        return {};

    struct Level {
        OB_CLASS_REF owner;
        // Points into the walk's deque, so the walk has to outlive the levels. Later names are
        // linked in front of this one, so each level still sees only the names collected up to it.
        const OB_OUTER_NAME* outer;
    };
    FieldWalk walk(ctx, asked);
    std::vector<Level> levels = {{asked, nullptr}};
    while (walk.up())
        levels.push_back({walk.at(), walk.outer_names()});
    if (walk.is_broken()) {
        *status = OB_TYPE_NOT_FOUND;
        return {};
    }
    FieldList list(ctx, asked, instance_only, unknown);
    // The topmost ancestor comes first. If A has x, and its heir B adds y and redeclares x, the
    // list is x, y, with B as the owner of both. Inherited fields thus keep the same positions in
    // each descendant's list.
    for (const auto& [owner, outer] : std::views::reverse(levels)) {
        *status = list.add_fields(owner, outer);
        if (*status)
            return {};
    }
    return list.take();
}

} // namespace

// The status is dropped: a class that can't be resolved looks like one without fields.
std::vector<OB_FIELD_INFO> ob_collect_fields(COB_THIS* ctx, const OB_CLASS_REF& type, bool instance_only) {
    uint32_t status;
    return collect(ctx, type, instance_only, UnknownTypes::StayWhereTheyAre, &status);
}

// Unlike the other collectors this can add types to the class's group. A type that can't be
// promoted fails the whole list.
std::vector<OB_FIELD_INFO> ob_declare_image_fields(COB_THIS* ctx, const OB_CLASS_REF& type,
                                                   uint32_t* status) {
    return collect(ctx, type, true, UnknownTypes::AreDeclared, status);
}

// A handle from another group would name something else here, so such a type is given as
// korvobject.
uint16_t ob_field_type_within(const OB_GROUP* group, const OB_FIELD_INFO& field) {
    return field.type_group == group->id ? field.value.type : uint16_t{classes::korvobject};
}

// The array comes from the session's subpool. Null with status 0 means that there are no fields; a
// failed allocation reports OB_TYPE_NOT_FOUND.
OB_FIELD_INFO* ob_get_type_field_info(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint32_t* count,
                                      uint32_t* status, bool instance_only) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_type_field_info");
    std::vector<OB_FIELD_INFO> fields =
        collect(ctx, {group, handle}, instance_only, UnknownTypes::StayWhereTheyAre, status);
    *count = 0;
    if (fields.empty())
        return nullptr;
    auto* list = shr_alloc_array<OB_FIELD_INFO>(ctx->heap, fields.size(), ctx->session_subpool);
    if (!list) {
        *status = OB_TYPE_NOT_FOUND;
        return nullptr;
    }
    for (OB_FIELD_INFO& field : fields) {
        // Constants are resolved in the pool of the group that last declared the value, which for
        // a redeclared field isn't the ancestor's. Arrays are handed out as they are.
        if (!field.value.is_array())
            ot_deref_const_node(ctx, ob_group_data(ctx, field.group), &field.value);
        list[(*count)++] = field;
    }
    return list;
}
