/*
 * Answers questions about types, variables and routines from the engine's symbol tables, and adds
 * to them the references, cells and constants that an entry needs. Class codes mean something only
 * within one group, so lookups go through type_of, which turns such a code into the group and code
 * that declare the class, and code_of goes the other way for the group being compiled. The two
 * describe methods turn stored entries into Member and Prototype values. Tables and constants that
 * run out of room end in fail, while a name that isn't found comes back as an empty result.
 */
#include "compiler/declaring/cm_unit.h"

#include "classes/routines/obproto.h"
#include "classes/types/obancest.h"
#include "classes/types/obdigest.h"
#include "classes/types/obenum.h"
#include "classes/types/obfield.h"
#include "classes/types/obtype.h"
#include "core/arrays/obarray.h"
#include "core/context/obcurent.h"
#include "core/context/obroutine.h"
#include "core/symbols/obconst.h"
#include "core/symbols/obglbsym.h"
#include "core/symbols/obsymtab.h"
#include "core/values/ottypes.h"
#include "engine/calls/rtargs.h"
#include "engine/instructions/rtrecords.h"
#include "groups/loading/obgrptab.h"
#include "numbers/classes.h"

#include <cstring>

namespace cm {
namespace {

constexpr uint32_t REFERENCE_ACCESS = 2; // of a class that is used, but no ancestor

// An array without bounds leaves type.bounds empty, and that is how the rest of the code tells the
// two kinds apart.
void take_bounds(Type& type, const OB_CONPOOL* pool, uint32_t reference) {
    const auto* array = reinterpret_cast<const OB_ARRAYDEF*>(ob_pool_data(pool, reference));
    if (array->is_bounded())
        type.bounds.assign(array->bounds(), array->bounds() + array->dimensions());
}

// Copies the bytes out rather than casting the pointer, so the data needs no alignment. Null data
// gives a zeroed value.
template <class T>
T load(const void* data) {
    T value = {};
    if (data)
        std::memcpy(&value, data, sizeof value);
    return value;
}

// The check has to come before the cast, because the narrowed number could no longer be told from
// a real id.
uint16_t id_or_fail(uint32_t id) {
    if (id == OB_NO_ID)
        fail(Fault::Limit, {}, u"the entry refers to too many names");
    return static_cast<uint16_t>(id);
}

} // namespace

// --- Types -------------------------------------------------------------------------------------------------

OB_TYPE_DESCRIPT* Unit::descriptor(const Type& type) {
    return ob_declared_descriptor(type.group, type.code);
}

Type Unit::type_of(OB_GROUP* seen_from, uint16_t code) {
    if (!ob_is_class_type(code))
        return {code};
    Type type = {code, seen_from};
    // The call replaces group and code in place, so from here on they are those of the declaring
    // group and no longer those of seen_from.
    if (ob_class_indirect(ctx, &type.group, &type.code) != 1 || !descriptor(type))
        return {};
    const OB_TYPE_DECL& decl = *descriptor(type)->decl;
    // Only enumerations go on below. Of the other kinds just classes are accepted, and the rest
    // count as not found.
    if (decl.kind() != OB_TYPE_ENUM) {
        type.family = decl.flags & OB_DECL_AUTOMATIC ? Type::Automatic : Type::Class;
        return decl.kind() == OB_TYPE_CLASS ? type : Type{};
    }
    // find_enum_value searches the groups noted here, so the values of another group's enumeration
    // can be found by bare name only after this has resolved a type from that group.
    type.family = Type::Enumeration;
    if (std::ranges::find(enumerating_groups_, type.group) == enumerating_groups_.end())
        enumerating_groups_.push_back(type.group);
    return type;
}

// Gives a code that is valid within this group. The order decides which class wins: a nested name,
// a system class, a class known to this group, and last one that an ancestor's entry declares.
uint16_t Unit::find_handle(const Text& name) {
    uint32_t status;
    // A name such as w_main`st_row is split at the mark into the outer class w_main and the nested
    // st_row.
    if (const size_t mark = name.find(u'`'); mark != name.npos)
        return ob_decl_indirect_sec_class(ctx, group, name.substr(0, mark).c_str(), name.c_str() + mark + 1,
                                          &status);
    // A system class gives way when the group itself declares a type of the same name.
    const uint16_t system = ob_type_reference(ctx, ctx->sys_group, name.c_str());
    if (system != OB_NO_CLASS && !ob_declared_descriptor(group, ob_type_reference(ctx, group, name.c_str())))
        return system;
    const uint16_t known = ob_get_local_class(ctx, group, name.c_str(), REFERENCE_ACCESS, &status);
    return known != OB_NO_CLASS ? known : find_inherited_handle(name);
}

// An heir's entry can name the structures and enumerations in those of its ancestors.
uint16_t Unit::find_inherited_handle(const Text& name) {
    // The walk starts at the class that bears the group's own name and stops at the first system
    // class, nearest ancestor first. An inner type of a nearer ancestor therefore hides one of the
    // same name further up.
    const Type own = type_of(group, ob_type_reference(ctx, group, group->name_text()));
    for (auto type = ancestor_of(own); type && type->group != ctx->sys_group; type = ancestor_of(*type)) {
        const Type inner = type_of(type->group, ob_type_reference(ctx, type->group, name.c_str()));
        uint32_t status;
        // The group must match because an ancestor's entry can also hold mere references to types
        // declared elsewhere. The handle returned is one made in this group, since the ancestor's
        // code would mean nothing here.
        if (inner.group == type->group && (inner.is_enumeration() || inner.is_automatic()))
            return ob_decl_indirect_sec_class(ctx, group, ob_declared_name(type->group, type->code),
                                              name.c_str(), &status);
    }
    return OB_NO_CLASS;
}

// Value types come first, then the cache, then the search for a class. Unknown names are cached
// too, as nullopt, so a name that was once missing stays missing for this unit.
std::optional<Type> Unit::find_type(const Text& name) {
    if (const uint16_t code = ot_type_srch(name.c_str()); code < OB_VALUE_TYPES) {
        // These four have type codes but can't be named as value types, so such a name goes on to
        // be looked up as a class.
        const bool internal = code == OB_VOID || code == OB_CURSOR || code == OB_PROC || code == OB_BASIC;
        if (!internal)
            return Type{code};
    }
    if (const auto known = types_.find(name); known != types_.end())
        return known->second;
    const uint16_t handle = find_handle(name);
    const Type type = type_of(group, handle);
    if (type.group == group) // what it is can still change while the group's classes are declared
        return type;
    // Keeping the handle lets code_of reuse it instead of declaring a second reference to the same
    // class.
    if (type.group)
        handles_.emplace(std::pair(type.group, type.code), handle);
    return types_[name] = type.group ? std::optional(type) : std::nullopt;
}

// The reverse of type_of: the code by which this group's entry refers to the type. Values, system
// classes and the group's own classes keep their code, and any other class needs a reference in
// the group.
uint16_t Unit::code_of(const Type& type) {
    if (!type.group || type.group == group || type.group == ctx->sys_group)
        return type.code;
    // The slot is made before the reference is declared, so each class is declared at most once.
    // After a failure the slot keeps OB_NO_CLASS, and later calls fail in the same way.
    const auto [known, is_new] = handles_.emplace(std::pair(type.group, type.code), OB_NO_CLASS);
    uint32_t status;
    if (is_new)
        known->second = ob_declare_class_ref_in_group(ctx, type.group->id, type.code, group, &status);
    // The 16-bit mark for no class is turned into the wide one that id_or_fail tests.
    return id_or_fail(known->second == OB_NO_CLASS ? OB_NO_ID : known->second);
}

uint16_t Unit::flags_of(const Type& type) const {
    uint16_t flags =
        ot_type_node_flags(ctx, ob_class_key(type.group ? type.group->id : OB_NO_GROUP, type.code));
    // The size means two things. For a decimal it is the number of decimals and goes into the
    // subkind, so a size of 2 gives subkind 2. For other sized types the flags say only that the
    // length is fixed, and declare_blob_length puts the length into the cell.
    if (type.size && type.code == OB_DEC)
        flags = ob_with_subkind(flags, *type.size);
    else if (type.size)
        flags = ob_with_subkind(ob_with_storage(flags, OB_KIND_LONG), OB_BINARY_FIXED);
    return type.array ? flags | OB_IS_ARRAY : flags;
}

Text Unit::name_of(const Type& type) const {
    if (type.code == OB_VOID)
        return u"no value";
    Text name =
        type.group ? ob_declared_name(type.group, type.code) : ot_get_class_name(ctx, nullptr, type.code);
    if (!type.array)
        return name;
    // A lower bound of 1 is left out. Bounds of 1 to 10 and 0 to 5 give [10, 0 to 5], and an array
    // without bounds gives [].
    name += u'[';
    for (const auto& [lower, upper] : type.bounds)
        name += join(name.back() == u'[' ? u"" : u", ", lower == 1 ? u"" : join(lower, u" to "), upper);
    return name + u']';
}

// The ancestor's code is relative to the group that declares the type, so it is resolved from
// there and not from the group being compiled. Values, enumerations and classes without a
// resolvable ancestor give nullopt.
std::optional<Type> Unit::ancestor_of(const Type& type) {
    const Type ancestor =
        type.is_object() ? type_of(type.group, descriptor(type)->class_decl->ancestor) : Type{};
    return ancestor.group ? std::optional(ancestor) : std::nullopt;
}

std::optional<Type> Unit::enclosing_of(const Type& type) {
    const Type outer =
        type.is_object() ? type_of(type.group, descriptor(type)->class_decl->enclosing) : Type{};
    return outer.group ? std::optional(outer) : std::nullopt;
}

// The comparison relies on the order of the Family enumerators: those below Class have no
// ancestors to search.
bool Unit::descends(const Type& type, const Type& ancestor) const {
    return type.family >= Type::Class && ancestor.family >= Type::Class &&
           ob_is_an_ancestor(ctx, type.group, type.code, ancestor.group, ancestor.code, nullptr);
}

// A class and those nested in it have no secrets from each other.
OB_RELATION Unit::relation(const Type& caller, const Type& type) {
    // Climbs to the class that no other encloses, so that classes nested at different depths can
    // be compared.
    const auto outermost = [this](Type nested) {
        while (const std::optional<Type> outer = enclosing_of(nested))
            nested = *outer;
        return nested;
    };
    if (caller == type || (caller.group == type.group && outermost(caller) == outermost(type)))
        return OB_SAME_CLASS;
    // A nested class also has the rights of the class around it. A button inside w_child counts as
    // a descendant of w_base when w_child descends from w_base, though the button itself doesn't.
    return descends(caller, type) || descends(outermost(caller), type) ? OB_DESCENDANT : OB_OUTSIDE;
}

// --- Values ------------------------------------------------------------------------------------------------

const void* Unit::data_of(OB_GROUP* owner, const OBDATA& cell) const {
    // A cell of constant storage holds an offset, which is good only with the group that owns the
    // cell. Other cells hold the pointer itself.
    return cell.storage() == OB_KIND_CONSTANT ? ob_get_const(ctx, owner, static_cast<uint32_t>(cell.value))
                                              : cell.data;
}

// Reads the value by the declared type and not by the cell's storage. A null cell keeps its type
// but has no value.
Constant Unit::constant_in(OB_GROUP* owner, const OBDATA& cell, const Type& type) const {
    const void* data = data_of(owner, cell);
    if (cell.is_null())
        return {type.code, {}};
    switch (type.code) {
    // A float lies in the cell itself and is widened to a double, unlike the larger types, which
    // are read through data.
    case OB_FLOAT: return {OB_FLOAT, double{cell.real()}};
    case OB_DOUBLE: return {OB_DOUBLE, load<double>(data)};
    case OB_LONGLONG: return {OB_LONGLONG, load<int64_t>(data)};
    case OB_DEC: return {OB_DEC, load<ShrDecimal>(data)};
    case OB_STRING: return {OB_STRING, Text(data ? static_cast<const char16_t*>(data) : u"")};
    case OB_DATE:
    case OB_TIME:
    case OB_DATETIME: return {type.code, load<ShrDateTime>(data)};
    default: break;
    }
    // What is left fits in the cell. Integers go through a conversion to their declared type, so
    // that the constant has that type's range and sign; other types keep the bare bits under their
    // own code.
    const Constant bits = {OB_LONGLONG, static_cast<int64_t>(cell.value)};
    return type.is_integer() ? *fold_conversion(bits, type.code) : Constant{type.code, bits.value};
}

// The caller has resolved the type, and the entry adds what belongs to the variable: array,
// bounds, number of decimals and constant value. An unknown id or a void type gives nullopt.
std::optional<Member> Unit::describe(OB_GROUP* owner, const LookSymTable& table, uint32_t id, Type type) {
    const OB_LOOKUP_ENTRY* entry = ob_looksym_entry(&table, id);
    if (!entry || type.code == OB_VOID)
        return std::nullopt;
    Member member;
    member.type = std::move(type);
    member.number = id;
    member.group = owner;
    member.type.array = entry->node.is_array();
    // The extra word is the offset of the array's definition in the table's pool, and OB_NO_CONST
    // means there is none.
    if (member.type.array && entry->extra != OB_NO_CONST)
        take_bounds(member.type, table.pool, entry->extra);
    if (member.type.code == OB_DEC && ob_subkind(entry->node.flags) != OB_DEC_NO_SCALE)
        member.type.size = ob_subkind(entry->node.flags);
    // No array is a constant. Where one is declared as such, its own entry tells the mistake.
    if (entry->declaration & OB_FIELD_CONSTANT && !member.type.array)
        member.constant = constant_in(owner, entry->node, member.type);
    // The cell holds a statement record, whose declaration is an offset into the owner's pool and
    // is fetched as text.
    if (member.type.is(OB_CURSOR) || member.type.is(OB_PROC))
        member.declaration =
            ob_pool_text(owner->pool, load<RT_STATEMENT_RECORD>(data_of(owner, entry->node)).declaration);
    return member;
}

// The search moves owner and handle to the class that declares the field, perhaps an ancestor. Two
// numbers come out: field.id is the index in that class's own table, while the returned number is
// the one that the Member carries in the end.
std::optional<Member> Unit::find_field(const Type& type, const Text& name, OB_RELATION relation) {
    OB_GROUP* owner = type.group;
    uint16_t handle = type.code;
    OB_FIELD_REFERENCE field;
    const uint32_t number =
        ob_type_field_ref(ctx, &owner, &handle, name.c_str(), nullptr, OB_NO_CLASS, &field);
    if (number == OB_NO_ID)
        return std::nullopt;
    const LookSymTable& fields = ob_declared_descriptor(owner, handle)->fields;
    std::optional<Member> member = describe(owner, fields, field.id, type_of(field.type_group, field.type));
    if (!member)
        return std::nullopt;

    // Level 3 is open only to an unrestricted caller, whatever the engine's own check says.
    const auto allows = [&](uint32_t level) {
        return ob_is_class_member_accessable(ctx, level, relation, field.depth > 0, false) &&
               (level != 3 || relation == OB_UNRESTRICTED);
    };
    // The general access limits the other two: a field that the caller can't see is neither
    // readable nor writable, however its read and write access are declared.
    const bool visible = allows(ob_field_access(fields.lookup->entries[field.id].node.flags));
    member->number = number;
    member->readable = visible && allows(ob_field_read_access(field.declaration));
    member->writable = visible && allows(ob_field_write_access(field.declaration));
    member->indirect = field.declaration & OB_FIELD_INDIRECT;
    if (member->indirect) {
        uint32_t count;
        const OB_INDIRECT_FUNCTION* functions =
            ob_field_get_indattr_funcs(ctx, owner, handle, field.id, &count);
        // Adds a name for each of the ACCESSORS places, empty where no function is given, so that
        // a place in the list keeps its meaning.
        for (uint32_t i = 0; i < ACCESSORS; ++i) {
            const bool named = i < count && functions[i].name != OB_NO_CONST;
            member->accessors.emplace_back(named ? ob_pool_text(fields.pool, functions[i].name) : u"");
        }
    }
    return member;
}

// Answers only for a type whose direct ancestor is the system's structure class; one derived from
// another structure gives nullopt.
std::optional<std::vector<Type>> Unit::field_types(const Type& type) {
    if (ancestor_of(type) != system_class(classes::structure))
        return std::nullopt;
    std::vector<Type> types;
    const LookSymTable& fields = descriptor(type)->fields;
    // A structure without fields may have no lookup table and gives an empty list, which differs
    // from nullopt.
    for (uint32_t id = 0; fields.lookup && id < fields.lookup->used; ++id) {
        const std::optional<Member> field =
            describe(type.group, fields, id, type_of(type.group, fields.lookup->entries[id].node.type));
        // One field that can't be described makes the whole list useless, since a shortened list
        // would put later types in the wrong place.
        if (!field)
            return std::nullopt;
        types.push_back(field->type);
    }
    return types;
}

static std::pair<LookSymTable*, uint32_t> find_variable(COB_THIS* ctx, OB_GROUP* group, const Text& name) {
    LookSymTable* table = group ? ob_group_variables(ctx, group) : nullptr;
    // The table can exist before it has a lookup part, and then there is nothing to search.
    return {table, table && table->lookup ? ob_looksym_reference(ctx, table, name.c_str()) : OB_NO_ID};
}

std::optional<Member> Unit::find_own_variable(const Text& name) {
    const auto [table, id] = find_variable(ctx, group, name);
    const OB_LOOKUP_ENTRY* entry = table ? ob_looksym_entry(table, id) : nullptr;
    return entry ? describe(group, *table, id, type_of(group, entry->node.type)) : std::nullopt;
}

// The empty slot is made first, so a miss is remembered as well and a name is searched for only
// once.
std::optional<Member> Unit::find_global_variable(const Text& name) {
    const auto [known, is_new] = globals_.try_emplace(name);
    if (!is_new)
        return known->second;
    uint16_t owner_id;
    ob_global_decl_search(ctx, name.c_str(), &owner_id); // or a class of that name, which has no cell
    OB_GROUP* owner = ob_group_data(ctx, owner_id);
    const OB_GLBSYM_ENTRY* symbol =
        owner ? ob_glbsym_decl_search(ctx, owner, name.c_str(), OB_GLBSYM_VAR) : nullptr;
    const LookSymTable* table = symbol ? ob_group_variables(ctx, owner) : nullptr;
    if (const OB_LOOKUP_ENTRY* entry = table ? ob_looksym_entry(table, symbol->id) : nullptr) {
        const uint32_t id = symbol->id;
        known->second = describe(owner, *table, id, type_of(owner, entry->node.type));
    }
    return known->second;
}

std::optional<Type> Unit::type_of_local(const LookSymTable& variables, uint32_t id) {
    const OB_LOOKUP_ENTRY* entry = ob_looksym_entry(&variables, id);
    const auto local =
        entry ? describe(group, variables, id, type_of(group, entry->node.type)) : std::nullopt;
    return local ? std::optional(local->type) : std::nullopt;
}

uint16_t Unit::global_reference(const Text& name, const Type& type) {
    // The reference carries a digest of the expected type, array bounds included, where a type
    // code might be expected.
    const uint16_t noted = ob_variable_digest(ctx, type.group, type.code, type.array, type.bounds);
    return id_or_fail(ob_add_glbsym_var(ctx, group, name.c_str(), OB_GLBSYM_REFERENCE, noted, OB_NO_ID));
}

// The group's own enumerations come first, then those of the groups that type_of has noted, in the
// order in which they were met.
std::optional<std::pair<Type, int64_t>> Unit::find_enum_value(const Text& name) {
    int32_t value;
    uint16_t handle;
    uint16_t owner;
    const auto is_in = [&](OB_GROUP* where) {
        return ob_enum_reference(ctx, where, name.c_str(), &value, &handle, &owner);
    };
    // none_of stops at the first hit, so value, handle and owner are still those of the group that
    // has the name.
    if (!is_in(group) && std::ranges::none_of(enumerating_groups_, is_in))
        return std::nullopt;
    // The value is taken as unsigned 16-bit before it is widened, so -1 becomes 65535.
    return std::pair(type_of(ob_group_data(ctx, owner), handle), int64_t{static_cast<uint16_t>(value)});
}

std::optional<int64_t> Unit::enum_value_in(const Type& type, const Text& name) const {
    if (!type.is_enumeration())
        return std::nullopt;
    const OB_TYPE_DESCRIPT& declared = *descriptor(type);
    const OB_CONPOOL* names = type.group->types->enum_values.pool;
    // In an enumeration's declaration, target is the number of its values.
    for (const OB_ENUM_VALUE& value : std::span(declared.enum_values, declared.decl->target)) {
        if (name == ob_pool_text(names, value.name))
            return int64_t{value.value};
    }
    return std::nullopt;
}

// --- Routines ----------------------------------------------------------------------------------------------

Prototype Unit::describe(OB_GROUP* owner, uint16_t handle, const OB_PROTOTYPE& stored) {
    const OB_CONPOOL* pool = owner->types->pool;
    Prototype prototype;
    prototype.event = stored.is_event();
    // An event's stored name begins with a plus sign, and adding the flag to the pointer skips it:
    // +clicked becomes clicked. A function's name is taken whole.
    prototype.name = ob_pool_text(pool, stored.name) + prototype.event;
    prototype.result = type_of(owner, stored.return_type);
    prototype.kind = stored.kind();
    // find_event passes OB_NO_CLASS as the handle, so the owner in its result names no class.
    prototype.owner = type_of(owner, handle);
    prototype.access = stored.access();
    prototype.slot = stored.vtable_id;
    prototype.module = stored.module;
    prototype.digest = ob_signature_digest(owner, stored);
    for (const OB_ARGUMENT& argument :
         std::span(ob_proto_arguments(owner, &stored), stored.argument_count())) {
        // A variable list sets the flag and ends the loop, so it never appears among the
        // parameters.
        if ((prototype.variadic = argument.passing() == OB_VARIABLE_LIST))
            break;
        Parameter parameter = {argument.name == OB_NO_CONST ? u"" : ob_pool_text(pool, argument.name),
                               type_of(owner, argument.type), argument.passing()};
        parameter.type.array = argument.is_array();
        // An array parameter without a definition keeps empty bounds, which makes it an array of
        // any size.
        if (argument.is_array() && argument.arraydef)
            take_bounds(parameter.type, pool, argument.arraydef);
        prototype.parameters.push_back(std::move(parameter));
    }
    return prototype;
}

Unit::Search Unit::find_routine(const Type& type, const Text& name, bool event, OB_RELATION relation,
                                std::span<const OB_ACTUAL> arguments) {
    OB_GROUP* owner = type.group;
    uint16_t handle = type.code;
    OB_SEARCH_RESULT result = {};
    // Set beforehand so that a failed search has a reason to return even if the engine reports
    // none.
    result.status = OB_NAME_UNKNOWN;
    const OB_PROTO_ENTRY* entry =
        ob_type_proto_search(ctx, &owner, &handle, name.c_str(), event, relation, arguments.data(),
                             static_cast<uint32_t>(arguments.size()), true, &result);
    if (!entry)
        return {std::nullopt, result.status};
    // The search has moved owner and handle to the declaring class, so the prototype is read from
    // the right group's pool.
    return {describe(owner, handle, *entry->prototype), OB_FOUND};
}

// Collects all that bear the name, functions and events alike, from the class itself up through
// its ancestors. Neither access nor overriding is considered, so a routine and the one it
// overrides both appear, the nearer first. The type must be a class, as its descriptor is used
// without a check.
std::vector<Prototype> Unit::routines_named(const Type& type, const Text& name) {
    std::vector<Prototype> named;
    for (std::optional owner = type; owner; owner = ancestor_of(*owner)) {
        const OB_TYPE_DESCRIPT& declared = *descriptor(*owner);
        for (const OB_PROTOTYPE& stored : std::span(declared.prototypes, declared.class_decl->prototypes)) {
            if (name == ob_pool_text(owner->group->types->pool, stored.name) + stored.is_event())
                named.push_back(describe(owner->group, owner->code, stored));
        }
    }
    return named;
}

std::optional<Prototype> Unit::find_event(const Type& type, const Text& name) {
    OB_GROUP* owner = type.group;
    uint16_t handle = type.code;
    OB_METHOD method;
    // Events are stored under a leading plus sign, so it is put before the name for the search.
    // Zero means found.
    if (ob_find_method_by_name(ctx, &owner, &handle, (u'+' + name).c_str(), u"", false, &method) != 0)
        return std::nullopt;
    return describe(method.group, OB_NO_CLASS, *method.prototype->prototype);
}

std::optional<Type> Unit::find_function_class(const Text& name) {
    const auto [known, is_new] = function_classes_.try_emplace(name);
    if (!is_new)
        return known->second;
    // Does nothing once a class is known, so the first name that hits wins and the calls below can
    // simply follow each other.
    const auto search = [&](const Text& qualified) {
        uint16_t owner;
        uint16_t handle;
        if (!known->second && ob_global_func_decl_search(ctx, qualified.c_str(), &owner, &handle) != OB_NO_ID)
            known->second = type_of(ob_group_data(ctx, owner), handle);
    };
    const OB_GLBSYM_ENTRY* own = ob_glbsym_decl_search(ctx, group, name.c_str(), OB_GLBSYM_FUNC);
    // A function of this group goes before all others, but only for a bare name; one with a colon
    // is left to the searches below.
    if (own && name.find(u':') == name.npos)
        return known->second = type_of(group, own->type);
    search(name);
    const OB_COMPILER& compiler = *ob_compiler(ctx);
    // The name is tried as written first, then in the current namespace, then in each used one in
    // order. With tools::math as the current namespace, f_sum is tried as tools::math::f_sum.
    if (compiler.current_namespace)
        search(join(compiler.current_namespace, u"::", name));
    for (const char16_t* used : std::span(compiler.used_namespaces, compiler.used_namespace_count))
        search(join(used, u"::", name));
    return known->second;
}

// Within the caller's own class the function's module number is enough. For another class the
// caller gets an indirect routine that refers to a global symbol.
uint16_t Unit::function_reference(const Type& caller, const Prototype& function) {
    if (function.owner == caller)
        return function.module;
    const TextView entry = function.owner.group->entry_name;
    // The part up to the last colon is kept: an entry named tools::math::f_sum gives tools::math::
    // as the prefix. Without a colon rfind gives npos, which plus one is 0, so the prefix is
    // empty.
    const Text full_name = join(entry.substr(0, entry.rfind(u':') + 1), function.name); // with its namespace
    OB_ROUTINE_DECLARATION reference = {};
    reference.name = full_name.c_str();
    reference.indirect = true;
    // The symbol has to exist before the routine is declared, since the declaration carries its
    // id.
    reference.external = id_or_fail(
        ob_add_glbsym_func(ctx, group, full_name.c_str(), OB_GLBSYM_REFERENCE, OB_NO_CLASS, OB_NO_ID));
    uint32_t error;
    return id_or_fail(ob_rout_declare(ctx, group, descriptor(caller), &reference, nullptr, &error));
}

// --- Cells and constants -----------------------------------------------------------------------------------

ArrayDefinition::ArrayDefinition(const Unit& unit, const Type& type) : words_(1 + 2 * type.bounds.size()) {
    // The buffer has one element for the head and two for each dimension, so two dimensions take
    // 5.
    auto* array = reinterpret_cast<OB_ARRAYDEF*>(words_.data());
    ob_set_arraydef(unit.ctx, array, static_cast<uint32_t>(type.bounds.size()), !type.bounds.empty(),
                    type.bounds.data());
    // These are the flags of a single element, so they lack the array mark that the cell's own
    // flags carry.
    array->flags = unit.flags_of(type.element());
}

// Declares a variable or field in the given table and returns its id. The array definition is a
// temporary that lasts only for the call that receives it.
uint32_t declare_cell(Unit& unit, LookSymTable* table, const Text& name, Position at, const Type& type,
                      uint16_t more_flags, uint16_t declaration) {
    const uint16_t flags = unit.flags_of(type) | more_flags;
    const uint16_t code = unit.code_of(type);
    const uint32_t id =
        type.array ? ob_array_declare(unit.ctx, table, name.c_str(), flags, declaration, code,
                                      ArrayDefinition(unit, type).get(), nullptr)
                   : ob_var_declare(unit.ctx, table, name.c_str(), flags, declaration, code, nullptr);
    // The cell whose id equals the limit gets the message, and those after it fail without one, so
    // the user reads it once. OB_NO_ID is kept out of the silent case.
    if (id != OB_NO_ID && id > OB_LOOKUP_MAX_STORED) // told at the first one that is too many
        fail_silently();
    if (id >= OB_LOOKUP_MAX_STORED)
        fail(Fault::Limit, at, u"expected at most ", OB_LOOKUP_MAX_STORED, u" variables");
    // This must follow the checks, as the id is used here as an index.
    declare_blob_length(table->lookup->entries[id].node, type);
    return id;
}

// Completes what flags_of began: the flags mark the binary as fixed, and the cell's value holds
// its length. Other cells are left alone.
void declare_blob_length(OBDATA& cell, const Type& type) {
    if (type.is(OB_BINARY) && type.size)
        cell.value = *type.size;
}

// The returned offset counts within the given pool. Types not named in the switch are stored as a
// moment, so only dates, times and datetimes may reach that branch, and a float must first be made
// a double.
uint32_t store_constant(Unit& unit, OB_CONPOOL* pool, const Constant& constant) {
    const auto add = [&](const auto& value, OB_CONST_KIND kind) {
        return ob_add_const_data(unit.ctx, pool, &value, kind, 1, sizeof value);
    };
    uint32_t offset;
    switch (constant.type) {
    case OB_STRING: offset = ob_add_const_text(unit.ctx, pool, constant.text().c_str()); break;
    case OB_DOUBLE: offset = add(constant.real(), OB_CONST_DOUBLE); break;
    case OB_LONGLONG: offset = add(constant.integer(), OB_CONST_LONGLONG); break;
    case OB_DEC: offset = add(constant.decimal(), OB_CONST_DECIMAL); break;
    default: offset = add(constant.moment(), OB_CONST_DATETIME); break;
    }
    if (offset == OB_NO_CONST)
        fail(Fault::Limit, {}, u"there is no room for the entry's constants");
    return offset;
}

uint32_t store_in_group(Unit& unit, OB_CONST_KIND kind, const void* data, size_t count, size_t size) {
    const uint32_t offset = ob_add_const_data(unit.ctx, unit.group->pool, data, kind,
                                              static_cast<uint32_t>(count), static_cast<uint32_t>(size));
    // The test comes before the mark is added, since a failed offset with the mark set would no
    // longer equal OB_NO_CONST.
    if (offset == OB_NO_CONST)
        fail(Fault::Limit, {}, u"there is no room for the entry's constants");
    // The mark tells that the offset belongs to the group's pool.
    return offset | OB_GROUP_CONST;
}

uint32_t store_in_group(Unit& unit, const Text& text) {
    return store_constant(unit, unit.group->pool, {OB_STRING, text}) | OB_GROUP_CONST;
}

uint32_t store_in_group(Unit& unit, std::span<const uint16_t> words) {
    // No words means no constant, and OB_NO_CONST is returned without the group mark. Otherwise
    // the last argument is the size of the whole, so three words are stored with a count of 3 and
    // a size of 6.
    return words.empty()
               ? OB_NO_CONST
               : store_in_group(unit, OB_CONST_WORDS, words.data(), words.size(), words.size_bytes());
}

} // namespace cm
