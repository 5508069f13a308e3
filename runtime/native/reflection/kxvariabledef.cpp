/*
 * Builds the objects that describe the variables of a class, the arguments of a prototype and the
 * local variables of a script. Variables are gathered by walks over symbol tables: each accepted
 * entry becomes a Found, whose details are copied into a definition object. Arguments need no walk
 * and are read one after another from the stored prototype. A definition keeps names, flags and
 * ids but no pointer into a table, so an initial value or a property is looked up again through
 * the owner's class key when somebody asks for it.
 */
#include "native/reflection/kxvariabledef.h"

#include "classes/routines/obproto.h"
#include "classes/routines/obprotoquery.h"
#include "classes/routines/obroutlist.h"
#include "classes/types/obancest.h"
#include "classes/types/obfield.h"
#include "classes/types/oblowername.h"
#include "classes/types/obtype.h"
#include "core/arrays/obarray.h"
#include "core/symbols/obconst.h"
#include "core/symbols/obglbsym.h"
#include "kx_log.h"
#include "native/reflection/kxcardinality.h"
#include "native/reflection/kxtypedef.h"
#include "native/values/kxiruntime.h"
#include "numbers/classes.h"

#include <ranges>

namespace {

using Kind = KXIVariableKind;

// --- What variables and arguments have in common -----------------------------------------------------------

struct Declared {
    Kind kind;
    std::u16string name;
    OB_CLASS_KEY owner; // It is the class that declares the variable; the type is read in its group.
    uint16_t type;
    KXShape shape;
};

class KXVariableDefLocal : public KXWithProperties<KXDefinition<KXIVariableDef>> {
public:
    const char16_t* className() const final { return u"VariableDefinition"; }
    KXRESULT GetName(KXIString** out) final { return kxi_give_text(out, declared_.name); }
    KXRESULT GetKind(Kind* out) final { return kxi_put(out, declared_.kind); }
    KXRESULT GetCardinalityKind(KXICardinality* out) final {
        return kxi_put(out, declared_.shape.cardinality);
    }
    KXRESULT GetIsUserDefined(KXBOOL* out) final { return kxi_put(out, is_user_defined_); }

    KXRESULT GetTypeInfo(KXITypeDef** out) final {
        // The type is made at the first request and kept for later ones. Without a runtime nothing
        // new can be made, but a type that is already cached is still given.
        if (!type_ && runtime())
            type_ = kx_cache(kx_new_type_definition(session(), ob_class_key(groupId(), declared_.type)));
        return kxi_give(out, type_.get(), KXRESULT_NOT_FOUND);
    }

    KXRESULT GetCardinality(KXIVariableCardinalityDef** out) final {
        if (!cardinality_)
            cardinality_ = kx_cache(kx_new_cardinality(session(), groupId(), declared_.shape));
        return kxi_give(out, cardinality_.get());
    }

    // Only the kind of the type's handle decides, and only for instance variables. Shared, global
    // and local variables and arguments refuse the question.
    KXRESULT GetIsLocallyDefined(KXBOOL* out) final {
        return declared_.kind == Kind::Instance
                   ? kxi_put(out, ob_handle_kind(declared_.type) == OB_HANDLE_GROUP)
                   : kxi_refuse(out, KXRESULT_NOT_APPLICABLE);
    }

    // A shape without bounds still stores 0 in `out`, but the result is KXRESULT_NOT_APPLICABLE
    // instead of KXRESULT_OK.
    KXRESULT GetDimensionCount(uint32_t* out) final {
        const auto count = static_cast<uint32_t>(declared_.shape.bounds.size());
        return kxi_put(out, count, count ? KXRESULT_OK : KXRESULT_NOT_APPLICABLE);
    }

    KXRESULT GetDimensionBounds(uint32_t dimension, KXIBounds* out) final {
        const std::vector<OB_BOUNDS>& bounds = declared_.shape.bounds;
        // Dimensions count from 1. For 0 the unsigned subtraction wraps to 4294967295, so this one
        // comparison refuses both ends: with two bounds, 1 and 2 pass, while 0 and 3 are refused.
        if (dimension - 1 >= bounds.size())
            return kxi_refuse(out, KXRESULT_NOT_APPLICABLE);
        return kxi_put(out, {bounds[dimension - 1].lower, bounds[dimension - 1].upper});
    }

    const Declared& declared() const { return declared_; }

protected:
    // `declared_` must stay declared before `is_user_defined_`, because groupId() reads the owner
    // from it during initialization. The group compared with the system group is the owner's,
    // which may differ from the lock group.
    KXVariableDefLocal(const KXSessionRef& session, uint16_t lock_group, Declared declared)
        : KXWithProperties(session, lock_group), declared_(std::move(declared)),
          is_user_defined_(groupId() != runtime()->sys_group_id) {}

    uint16_t groupId() const { return ob_key_group(declared_.owner); }

private:
    const Declared declared_;
    const bool is_user_defined_;
    KXCached<KXITypeDef> type_;
    KXCached<KXIVariableCardinalityDef> cardinality_;
};

// --- Arguments ---------------------------------------------------------------------------------------------

class KXArgDefLocal final : public KXVariableDefLocal {
public:
    // Together with the owner these two values find the properties of an argument. The position
    // counts from 0, as kx_new_arguments numbers the stored arguments.
    struct Place {
        uint16_t vtable_id;
        uint32_t position;
    };

    KXArgDefLocal(const KXSessionRef& session, uint16_t lock_group, Declared declared, Place place,
                  OB_PASSING passing)
        : KXVariableDefLocal(session, lock_group, std::move(declared)), place_(place), passing_(passing) {}

    KXRESULT GetInitialValue(KXIValue** out) override { return kxi_refuse(out, KXRESULT_NOT_SUPPORTED); }
    KXRESULT GetOverridesAncestorValue(KXBOOL* out) override {
        return kxi_refuse(out, KXRESULT_NOT_SUPPORTED);
    }
    KXRESULT GetReadAccess(KXIAccess* out) override { return kxi_refuse(out, KXRESULT_NOT_SUPPORTED); }
    KXRESULT GetWriteAccess(KXIAccess* out) override { return kxi_refuse(out, KXRESULT_NOT_SUPPORTED); }
    KXRESULT GetIsConstant(KXBOOL* out) override { return kxi_refuse(out, KXRESULT_NOT_SUPPORTED); }

    KXRESULT GetArgumentKind(KXIPassing* out) override {
        // The stored passing is the index: 0 is by value, 1 by reference, 2 a variable list and 3
        // read-only. It must stay below 4, and the order here must follow the stored numbers.
        constexpr KXIPassing BY_STORED_PASSING[] = {KXIPassing::ByValue, KXIPassing::ByReference,
                                                    KXIPassing::VariableList, KXIPassing::ReadOnly};
        return kxi_put(out, BY_STORED_PASSING[passing_]);
    }

private:
    const OB_PROPERTY_ENTRY* properties() const override {
        return ob_find_routine_arg_properties(runtime(), resolve(declared().owner), place_.vtable_id,
                                              place_.position);
    }

    const Place place_;
    const OB_PASSING passing_;
};

// --- Variables ---------------------------------------------------------------------------------------------

// An entry of a table of variables, as the walks below find it.
struct Found {
    Kind kind;
    OB_CLASS_REF owner;
    const LookSymTable* table;
    uint32_t id;
    uint16_t routine = OB_NO_ID; // A local variable lies in the table of this routine of the owner.
    const OB_LOOKUP_ENTRY* overridden = nullptr; // the ancestor's entry, when this one gives it another value

    const OB_LOOKUP_ENTRY& entry() const { return table->lookup->entries[id]; }
    // Another value changes neither the access nor whether the variable is constant.
    const OB_LOOKUP_ENTRY& declaring_entry() const { return overridden ? *overridden : entry(); }
    const char16_t* name() const { return ob_looksym_name(table, &entry()); }

    // Copies the name, so the result doesn't depend on the table's text. `extra` leads to the
    // array's definition in the table's own pool; for a scalar, or an array without such a
    // definition, the shape is made from a null pointer.
    Declared declared() const {
        const OBDATA& node = entry().node;
        const uint8_t* array = node.is_array() && entry().extra != OB_NO_CONST
                                   ? ob_pool_data(table->pool, entry().extra)
                                   : nullptr;
        return {kind, name(), ob_class_key(owner.group->id, owner.handle), node.type,
                KXShape(node.is_array(), reinterpret_cast<const OB_ARRAYDEF*>(array))};
    }
};

class KXVarDefLocal final : public KXVariableDefLocal {
public:
    // Two entries may contribute here. Name, type, id and `flags_` come from the entry itself,
    // while declaration and access come from the one that first declared the variable. Of
    // `overridden` only the fact that it was set is kept, not the pointer.
    KXVarDefLocal(const KXSessionRef& session, uint16_t lock_group, const Found& found)
        : KXVariableDefLocal(session, lock_group, found.declared()), id_(found.id), routine_(found.routine),
          declaration_(found.declaring_entry().declaration), access_(found.declaring_entry().node.flags),
          flags_(found.entry().node.flags), overrides_(found.overridden) {}

    KXRESULT GetInitialValue(KXIValue** out) override;

    KXRESULT GetOverridesAncestorValue(KXBOOL* out) override {
        return is(Kind::Instance) ? kxi_put(out, overrides_) : kxi_refuse(out, KXRESULT_NOT_APPLICABLE);
    }
    KXRESULT GetReadAccess(KXIAccess* out) override {
        return give_access(ob_field_read_access(declaration_), out);
    }
    KXRESULT GetWriteAccess(KXIAccess* out) override {
        return give_access(ob_field_write_access(declaration_), out);
    }
    KXRESULT GetIsConstant(KXBOOL* out) override {
        return kxi_put(out, (declaration_ & OB_FIELD_CONSTANT) != 0);
    }
    KXRESULT GetArgumentKind(KXIPassing* out) override { return kxi_refuse(out, KXRESULT_NOT_SUPPORTED); }

    // This is only the half of the test that the entry can answer. kx_is_control also asks whether
    // the type is a visual one.
    bool may_be_control() const { return is(Kind::Instance) && !(flags_ & OB_SHARED_KIND); }

private:
    bool is(Kind kind) const { return declared().kind == kind; }

    // A restriction holds in place of the declared level, unless it would widen that.
    KXRESULT give_access(uint32_t restriction, KXIAccess* out) const {
        if (is(Kind::Local))
            return kxi_refuse(out, KXRESULT_NOT_APPLICABLE);
        const KXIAccess level = kx_access(ob_field_access(access_));
        const KXIAccess restricted = kx_access(restriction);
        // A stored restriction of 0 reads as Public and leaves the level as it is. Protected
        // narrows a Public level to Protected, but for a Private level it would widen, so Private
        // stays. A restriction to Private or System is taken over whatever the level is.
        const bool widens = restricted == KXIAccess::Public ||
                            (restricted == KXIAccess::Protected && level != KXIAccess::Public);
        return kxi_put(out, widens ? level : restricted, KXRESULT_TRUE);
    }

    const OB_PROPERTY_ENTRY* properties() const override {
        return is(Kind::Instance) ? ob_find_field_properties(runtime(), resolve(declared().owner), id_)
                                  : nullptr;
    }

    // The index into the table's entries, by which GetInitialValue finds the entry again. It
    // counts skipped entries too, so it isn't the position in the list of definitions.
    const uint32_t id_;
    const uint16_t routine_;
    const uint16_t declaration_;
    const uint16_t access_;
    const uint16_t flags_;
    const bool overrides_;
};

// The result owns its data. It never has an instance: making one would run scripts. Whatever a damaged
// library says, it is no packet, whose address would be followed.
OBDATA make_initial_value(COB_THIS* ctx, OB_GROUP* group, const OB_LOOKUP_ENTRY& entry) {
    // The node's flags also carry the access level and the kind of reference, which describe the
    // variable and not its value, so both are masked out.
    OBDATA value =
        ob_node(entry.node.value, entry.node.flags & ~(OB_FIELD_ACCESS | OB_REFERENCE), entry.node.type);
    // For an indirect declaration the stored value isn't used. A zero with the flags of the type
    // itself takes its place, and only the array bit is carried over from the entry.
    if (entry.declaration & OB_FIELD_INDIRECT) {
        const uint16_t flags = ot_type_node_flags(ctx, ob_class_key(group->id, value.type));
        value = ob_node(uint64_t{0}, flags | (value.flags & OB_IS_ARRAY), value.type);
    }
    if (value.storage() == OB_KIND_POINTER)
        value.value = 0;

    const bool has_built_in_data = !ob_is_class_type(value.type) && ot_type_loc(&value) &&
                                   value.type != OB_CURSOR && value.type != OB_PROC;
    // A value that isn't stored as a constant needs no further work unless the next step applies.
    // A constant counts as unmade until it has been turned into data of its own.
    bool made = value.storage() != OB_KIND_CONSTANT;
    if (has_built_in_data) {
        made = value.is_array() ? ob_array_from_const(ctx, &value, group->id, true)
                                : ot_init_var_node(ctx, group, &value);
    }
    // An unmade value becomes a null of the same type, so that no reference to a constant leaves
    // this function. This happens to a constant of a class type, which skips the step above, and
    // to built-in data whose making failed.
    if (!made)
        value = ob_node(uint64_t{0}, ob_with_storage(value.flags, OB_KIND_POINTER) | OB_NULL, value.type);
    return value;
}

// Resolves the owner anew, picks the table by the kind of variable, builds a value from the entry
// and hands it over. A missing descriptor or entry gives KXRESULT_NOT_FOUND.
KXRESULT KXVarDefLocal::GetInitialValue(KXIValue** out) {
    COB_THIS* ctx = runtime();
    const OB_CLASS_REF owner = resolve(declared().owner);
    OB_TYPE_DESCRIPT* type = ob_declared_descriptor(owner.group, owner.handle);
    if (!type)
        return kxi_refuse(out, KXRESULT_NOT_FOUND);
    OB_ROUTINE_ENTRY* routine = is(Kind::Local) ? ob_fetch_routine(type, routine_, nullptr) : nullptr;
    // A local variable is looked up in its routine's table and an instance variable among the
    // fields. Shared and global variables lie together in the table of the group.
    const LookSymTable& table = routine              ? routine->variables
                                : is(Kind::Instance) ? type->fields
                                                     : owner.group->shared;
    const OB_LOOKUP_ENTRY* entry = ob_looksym_entry(&table, id_);
    if (!entry)
        return kxi_refuse(out, KXRESULT_NOT_FOUND);

    // The constants of a local variable lie in the pool of the current routine.
    OB_ROUTINE_ENTRY* const running = std::exchange(ctx->curr_routine, routine);
    OBDATA value = make_initial_value(ctx, owner.group, *entry);
    // The caller's routine has to be back before anything else uses the runtime. For a variable
    // that isn't local, `routine` is null, so the value is built with no current routine at all.
    ctx->curr_routine = running;

    Counted<KXISessionRuntime> native_session;
    CreateKXISessionRuntime(ctx, native_session.receive());
    const KXRESULT result = kxi_give_value(out, value, owner.group->id,
                                           KXIRuntimeLink(kxi_query<KXISession>(native_session.get()).get()));
    // The value owns its data and is freed here whether or not handing it over succeeded, which is
    // why the result waits in a variable.
    rtDataFree(ctx, &value);
    return result;
}

// --- Walks over tables -------------------------------------------------------------------------------------

// Calls `visit` for the entries from `first` on that a source has declared.
void for_each_variable(Found first, const auto& visit) {
    // A table may have no lookup at all, in which case nothing is visited.
    const OB_LOOKUP* lookup = first.table->lookup;
    // The id advances over rejected entries as well, so each visited one keeps its true index in
    // the table.
    for (Found found = first; lookup && found.id < lookup->used; ++found.id) {
        const bool is_reference = (found.entry().node.flags & OB_REFERENCE) == OB_REF_GLOBAL;
        if (found.entry().is_defined() && !is_reference && *found.name() && !kx_is_internal(found.name()))
            visit(found);
    }
}

std::vector<OB_CLASS_REF> lineage_of(COB_THIS* ctx, const OB_CLASS_REF& type) {
    std::vector<OB_CLASS_REF> lineage = {type};
    for (AncestorWalk walk(ctx, type); walk.up();)
        lineage.push_back(walk.at());
    // The walk climbs from the type to its ancestors. For C, which inherits from B, which inherits
    // from A, it yields C, B, A, and this turns it into A, B, C. type_field_info relies on that
    // order to meet a declaration before its redeclarations.
    std::ranges::reverse(lineage);
    return lineage;
}

// A control's source may give `imemode` its value under a second name.
std::u16string redeclared_name(const char16_t* name) {
    const std::u16string lowered = LowerName(name).text();
    // `Init_ImeMode` becomes `imemode`; any other name is only lowered, which is the form of the
    // keys in `positions`.
    return lowered == u"init_imemode" ? u"imemode" : lowered;
}

std::vector<Found> type_field_info(COB_THIS* ctx, const OB_CLASS_REF& type) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "KXClassDefLocal::type_field_info");
    std::vector<Found> fields;
    // Maps a lowered name to its index in `fields`. If a descendant declares a new field under a
    // known name, both stay in the list, but the name then leads to the newer one.
    std::unordered_map<std::u16string, size_t> positions;
    const auto add = [&](Found field) {
        const OB_LOOKUP_ENTRY& entry = field.entry();
        // Such a field gets no position either, so a redeclaration further down can't attach to
        // it.
        if (kx_access(ob_field_access(entry.node.flags)) == KXIAccess::Private && field.owner != type)
            return;
        if (entry.declaration & OB_FIELD_REDECLARED) {
            if (const auto known = positions.find(redeclared_name(field.name())); known != positions.end()) {
                // If A declares a field and B and C redeclare it, B's entry points to A's, and C's
                // takes the same pointer over through declaring_entry(), so it always leads to the
                // first declaration. It points into A's table and not into `fields`, so it
                // survives the replacement below and any growth of the vector.
                field.overridden = &fields[known->second].declaring_entry();
                fields[known->second] = field;
            }
        } else if (entry.node.type != OB_NO_CLASS) {
            // The size before the insertion is the index that the new field is about to get, so
            // this must come before push_back.
            positions[LowerName(field.name()).text()] = fields.size();
            fields.push_back(field);
        }
    };
    for (const OB_CLASS_REF& owner : lineage_of(ctx, type)) {
        if (const LookSymTable* table = ob_get_field_symtab(ctx, owner.group, owner.handle))
            for_each_variable({Kind::Instance, owner, table, 0}, add);
    }
    return fields;
}

// They are those of the class that gives the group its name, not of the structures and classes beside it.
void add_shared_variables(COB_THIS* ctx, const OB_CLASS_REF& type, std::vector<Found>* variables) {
    if (!shr_names_equal(ot_get_class_name(ctx, type.group, type.handle), type.group->name_text()))
        return;
    const bool is_application =
        ob_is_an_ancestor(ctx, type.group, type.handle, ctx->sys_group, classes::application, nullptr);
    for_each_variable({Kind::Shared, type, &type.group->shared, 0}, [&](Found variable) {
        // The walk hands over each entry as Shared. One that the group's global symbols also
        // declare is marked Global, in this copy only.
        if (ob_glbsym_decl_search(ctx, type.group, variable.name(), OB_GLBSYM_VAR))
            variable.kind = Kind::Global;
        // An application keeps both kinds, any other class just the shared ones. A variable named
        // like the group itself is left out in either case.
        if ((is_application || variable.kind == Kind::Shared) &&
            !shr_names_equal(variable.name(), type.group->name_text()))
            variables->push_back(variable);
    });
}

} // namespace

// The lock group is that of the class asked about, even for a field inherited from another group;
// the definition still names the ancestor as its owner.
KXNewVariables kx_new_class_variables(const KXSessionRef& session, const OB_CLASS_REF& type) {
    std::vector<Found> found = type_field_info(session->runtime(), type);
    add_shared_variables(session->runtime(), type, &found);
    KXNewVariables variables;
    for (const Found& variable : found)
        variables.push_back(new KXVarDefLocal(session, type.group->id, variable));
    return variables;
}

KXNewVariables kx_new_arguments(const KXSessionRef& session, const OB_CLASS_REF& type,
                                const OB_PROTOTYPE& prototype, uint16_t lock_group) {
    const OB_ARGUMENT* stored = ob_proto_arguments(type.group, &prototype);
    KXNewVariables arguments;
    for (uint32_t position = 0; stored && position < prototype.argument_count(); ++position) {
        const OB_ARGUMENT& argument = stored[position];
        // An argument without a stored name is listed with an empty one, so the positions of the
        // others don't shift.
        const char16_t* name =
            argument.name == OB_NO_CONST ? nullptr : ob_checked_text(type.group->types->pool, argument.name);
        Declared declared = {Kind::Argument, name ? name : u"", ob_class_key(type.group->id, type.handle),
                             argument.type,
                             KXShape(argument.is_array(), ob_argument_array(type.group, &argument))};
        arguments.push_back(new KXArgDefLocal(session, lock_group, std::move(declared),
                                              {prototype.vtable_id, position}, argument.passing()));
    }
    return arguments;
}

// The arguments come first in a routine's table.
KXNewVariables kx_new_local_variables(const KXSessionRef& session, const OB_CLASS_REF& type,
                                      const OB_PROTOTYPE& prototype, uint16_t lock_group) {
    KXNewVariables locals;
    // With two arguments the walk starts at id 2, after entries 0 and 1. The routine's number
    // travels along so that GetInitialValue can find the same table later. Without a script the
    // list stays empty.
    if (const OB_ROUTINE_ENTRY* routine = kx_script_of(type, prototype)) {
        for_each_variable(
            {Kind::Local, type, &routine->variables, prototype.argument_count(), prototype.routine},
            [&](const Found& local) { locals.push_back(new KXVarDefLocal(session, lock_group, local)); });
    }
    return locals;
}

const OB_ROUTINE_ENTRY* kx_script_of(const OB_CLASS_REF& type, const OB_PROTOTYPE& prototype) {
    return ob_fetch_routine(ob_declared_descriptor(type.group, type.handle), prototype.routine, nullptr);
}

KXIAccess kx_access(uint32_t stored) {
    // The stored level is the index, from 0 for Public to 3 for System, and has to stay below 4.
    constexpr KXIAccess BY_STORED_LEVEL[] = {KXIAccess::Public, KXIAccess::Private, KXIAccess::Protected,
                                             KXIAccess::System};
    return BY_STORED_LEVEL[stored];
}

KXRESULT kx_is_control(KXIVariableDef* variable, KXBOOL* out) {
    // The cast sorts out arguments, definitions of other classes and a null pointer, all of which
    // are refused.
    const auto* stored = dynamic_cast<KXVarDefLocal*>(variable);
    if (!stored)
        return kxi_refuse(out, KXRESULT_NOT_SUPPORTED);
    Counted<KXITypeDef> type;
    // A variable that can't be a control, or whose type can't be had, is answered with 0 rather
    // than with an error.
    return stored->may_be_control() && variable->GetTypeInfo(type.receive()) >= 0 ? type->GetIsVisualType(out)
                                                                                  : kxi_put(out, 0);
}
