// Fields, shared and global variables, and their initial values, which lie in the group's pool.
#include "classes/types/obfield.h"
#include "compiler/checking/cm_checker.h"
#include "compiler/code/cm_sql.h"
#include "compiler/declaring/cm_declare.h"
#include "core/context/obcurent.h"
#include "core/symbols/obconst.h"
#include "core/symbols/obglbsym.h"

namespace cm {
namespace {

// --- Initial values ----------------------------------------------------------------------------------------

void put_constant(OBDATA& cell, uint32_t offset) {
    // The cell then holds a place in the pool instead of a value. The mark and the storage kind
    // belong together and are set together.
    cell.value = offset | OB_GROUP_CONST;
    cell.flags = ob_with_storage(cell.flags, OB_KIND_CONSTANT);
}

// The value comes as a copy because a decimal is rounded to the size of its type before it is
// stored: with a size of 2, 1.239 becomes 1.24.
void put_literal(Unit& unit, OBDATA& cell, const Type& type, Constant value) {
    if (type.is(OB_DEC) && type.size)
        shr_dec_round(&std::get<ShrDecimal>(value.value), *type.size);
    // The storage of the cell decides, not the kind of the literal. Words, longs, handles and
    // reals lie in the cell itself; what has no case of its own goes to the pool.
    switch (cell.storage()) {
    // The cast to an unsigned type of the cell's width keeps the sign from spreading into higher
    // bits: -1 is stored as 0xFFFF here and as 0xFFFFFFFF in a long.
    case OB_KIND_WORD: cell.value = static_cast<uint16_t>(value.integer()); break;
    case OB_KIND_LONG: cell.value = static_cast<uint32_t>(value.integer()); break;
    case OB_KIND_HANDLE: cell.value = static_cast<uint64_t>(value.integer()); break;
    // The integer is itself the offset of something in the pool, so nothing is stored again.
    case OB_KIND_CONSTANT: put_constant(cell, static_cast<uint32_t>(value.integer())); break;
    case OB_KIND_REAL: cell.set_real(static_cast<float>(value.real())); break;
    default: put_constant(cell, store_constant(unit, unit.group->pool, value)); break;
    }
}

// Builds the whole array as one constant: header, bounds, then a node for each element. With
// bounds 1 to 5 and the list {1, 2} it has five nodes, the last three zero. Without bounds the
// same list gives two nodes and the bounds 1 to 2.
void put_list(Unit& unit, OBDATA& cell, const Node& list) {
    const Type& type = list.type;
    const bool bounded = !type.bounds.empty();
    const auto count = static_cast<uint32_t>(bounded ? type.element_count() : list.operands.size());
    const std::vector<OB_BOUNDS> bounds =
        bounded ? type.bounds : std::vector{OB_BOUNDS{1, static_cast<int32_t>(count)}};
    const uint16_t flags = unit.flags_of(type.element());
    const OB_STORED_ARRAY header = {ob_class_key(type.group ? unit.group->id : OB_NO_GROUP, cell.type),
                                    bounded ? OB_NARRAY_STATIC : OB_NARRAY_DYNAMIC,
                                    flags,
                                    count,
                                    sizeof(OB_STORED_NODE),
                                    static_cast<uint16_t>(bounds.size()),
                                    {},
                                    true,
                                    0};
    std::string record;
    // Parts are appended as raw bytes, so only plain structures without pointers to owned memory
    // may be passed.
    const auto add = [&](const auto& part) {
        record.append(reinterpret_cast<const char*>(&part), sizeof part);
    };
    add(header);
    std::ranges::for_each(bounds, add);
    for (uint32_t i = 0; i < count; ++i) {
        OBDATA element = ob_node(uint64_t{0}, flags, cell.type);
        // An element that doesn't fit its cell goes to the pool by itself and leaves its offset in
        // the node, so the elements are stored before the record that refers to them.
        if (i < list.operands.size())
            put_literal(unit, element, type.element(), list.operands[i].value);
        add(OB_STORED_NODE{static_cast<uint32_t>(element.value), element.flags, element.type});
    }
    put_constant(cell, store_in_group(unit, OB_CONST_ARRAY, record.data(), 1, record.size()));
}

// Nothing when there is none, or after a mistake: the variable is declared all the same. A constant is so
// only for the time being, when what it needs may still be declared.
std::optional<Node> initial_value(Unit& unit, Checker& checker, const Variable& variable, const Type& type) {
    if (variable.cursor)
        return store_cursor(unit, *variable.cursor);
    std::optional<Node> value;
    // The value is handed over only in the last step, so a failure at any check leaves it empty.
    const auto check = [&] {
        if (variable.constant && type.array)
            fail(Fault::Declaration, variable.at, u"an array can't be a constant");
        if (type.code == OB_ANY || type.code == OB_BINARY || type.family >= Type::Class)
            fail(Fault::Declaration, variable.at, u"only a script can give a value to a variable of type ",
                 unit.name_of(type));
        Node given = checker.constant(*variable.value, type);
        // A list is searched too, since a single null element can't be stored either.
        if (given.is_null() || std::ranges::any_of(given.operands, &Node::is_null))
            fail(Fault::Declaration, given.at, u"only a script can make a variable null");
        value = std::move(given);
    };
    // The order of the conditions matters: the check has to run for plain variables as well. A
    // constant with a bad value fails without a second message in a full run, while with
    // declarations_only it is declared without a value.
    if (variable.value && !unit.member_errors().attempt(check) && variable.constant &&
        !unit.declarations_only)
        fail_silently();
    return value;
}

// A constant that is null has no value yet.
void initialise(Unit& unit, OBDATA& cell, const Variable& variable, const Type& type,
                const std::optional<Node>& value) {
    // A variable without a value, or with an empty list, stays as its declaration left it.
    if (variable.constant && !value)
        cell.flags |= OB_NULL;
    else if (value && value->kind != Node::List)
        put_literal(unit, cell, type, value->value);
    else if (value && !value->operands.empty())
        put_list(unit, cell, *value);
}

template <class Declare>
void declare_each(Unit& unit, const std::vector<Variable>& variables, Declare declare) {
    // Each variable has an attempt of its own, so a mistake in one doesn't keep those after it
    // from being declared.
    for (const Variable& variable : variables) {
        if (!unit.member_errors().attempt([&] { declare(variable); }))
            unit.doubt(variable.name);
    }
}

// --- Fields ------------------------------------------------------------------------------------------------

constexpr TextView HIDDEN = u"\1init_"; // begins the field that holds the first value of a window's property

// Whether a name is another one with a letter too many, too few, wrong or in its neighbour's place. Short
// names are alike by chance.
bool is_slip(TextView typed, TextView meant) {
    constexpr size_t SHORTEST = 5;
    if (std::min(typed.size(), meant.size()) < SHORTEST || typed == meant)
        return false;
    // substr() throws when it starts beyond the end, so the count is cut to the length.
    const auto after = [](TextView text, size_t count) {
        return text.substr(std::min(count, text.size()));
    };
    // Both names are compared from their first difference on. It lies at the end of the shorter
    // name when that begins the longer one.
    const size_t same = std::ranges::mismatch(typed, meant).in1 - typed.begin();
    const TextView rest = after(typed, same), wanted = after(meant, same);
    // The three cases are a letter too many, one too few and a wrong one. For "visble" and
    // "visible" the rests are "ble" and "ible", and dropping the first letter of the latter makes
    // them equal.
    if (after(rest, 1) == wanted || rest == after(wanted, 1) || after(rest, 1) == after(wanted, 1))
        return true;
    // Two neighbours changed places: "titel" and "title" leave "el" and "le". The lengths are
    // tested first because both second letters are read.
    return rest.size() > 1 && wanted.size() > 1 && rest[0] == wanted[1] && rest[1] == wanted[0] &&
           after(rest, 2) == after(wanted, 2);
}

// Serves one class, from its properties through its variables to its nested classes. own_ holds
// what this class has declared, which tells a repetition from a field that an ancestor has.
class FieldDeclarer {
public:
    FieldDeclarer(Unit& unit, const Type& owner)
        : unit_(unit), owner_(owner), checker_(unit, owner, nullptr) {}

    void declare(const Variable& variable, bool property) {
        const Type type = checker_.type(variable);
        if (type.is_automatic() && contains_owner(type, 0))
            fail(Fault::Declaration, variable.at, u"'", unit_.name_of(owner_), u"' can't contain itself");
        const Text name = property ? stored_name(variable.name) : variable.name;
        if (const std::optional<Member> known = unit_.find_field(owner_, name, OB_UNRESTRICTED)) {
            if (property && type.is_object() && known->type == type && !own_.contains(variable.name))
                return; // a nested class that the ancestor has too
            // Returns only for a property that repeats an inherited one of the same type. The
            // class then gets a field of its own with that name, which can hold another first
            // value.
            check_repetition(variable, type, property, *known, name);
        } else if (property && !unit_.declarations_only) {
            warn_of_slip(variable, type);
        }
        // The value is worked out before the field is added, so that a constant which fails here
        // leaves no field behind.
        const std::optional<Node> value = initial_value(unit_, checker_, variable, type);
        // The accesses lie above the two marks: read_access 2 and write_access 1 give 0x20 and
        // 0x40, together 0x60.
        const uint16_t declaration = static_cast<uint16_t>(
            variable.constant * OB_FIELD_CONSTANT | variable.indirect * OB_FIELD_INDIRECT |
            variable.read_access << 4 | variable.write_access << 6);
        // The access takes the two highest of the 16 bits, so it can't exceed 3. Only variables,
        // not properties, get the shared kind.
        const uint16_t flags = static_cast<uint16_t>(!property * OB_SHARED_KIND | variable.access << 14);
        const uint32_t id = add(name, variable.at, type, flags, declaration);
        initialise(unit_, fields().lookup->entries[id].node, variable, type, value);
        // This comes last because it changes the storage of the cell, by which initialise()
        // chooses how to store the value.
        if (variable.indirect)
            declare_accessors(variable, id);
    }

    // The class around it has a field of its name.
    void declare_nested(const DeclaredClass& nested) {
        // Runs after the properties and variables, so a field of that name, declared here or
        // inherited, is kept. An automatic class gets none.
        if (!nested.type.is_automatic() && !unit_.find_field(owner_, nested.source->name, OB_UNRESTRICTED))
            add(nested.source->name, nested.source->at, nested.type, 0, 0);
    }

private:
    LookSymTable& fields() const { return Unit::descriptor(owner_)->fields; }

    // Some properties of controls live in their windows, and take their first value from a field of the
    // engine's.
    Text stored_name(const Text& property) {
        // The hidden name is used only where the class has such a field. For "picturesasframe" the
        // search is for the prefix followed by "pictureframe"; if nothing is found, the property
        // keeps its own name.
        const Text field = join(HIDDEN, property == u"picturesasframe" ? u"pictureframe" : property);
        return unit_.find_field(owner_, field, OB_UNRESTRICTED) ? field : property;
    }

    // Who misspells an inherited field declares one that nothing looks at.
    void warn_of_slip(const Variable& variable, const Type& type) {
        // Goes from the nearest ancestor outwards and stops at the first likely name, so a
        // variable gets one warning at most.
        for (std::optional part = unit_.ancestor_of(owner_); part; part = unit_.ancestor_of(*part)) {
            const LookSymTable& inherited = Unit::descriptor(*part)->fields;
            for (const OB_LOOKUP_ENTRY& entry :
                 std::span(inherited.lookup->entries, inherited.lookup->used)) {
                if (!entry.is_defined())
                    continue;
                const Text field = ob_pool_text(inherited.lookup->pool, entry.name);
                // The hidden prefix is left out of the comparison, as nobody types it. The view
                // points into field, which has to live as long.
                const TextView name = TextView(field).substr(field.starts_with(HIDDEN) ? HIDDEN.size() : 0);
                if (!is_slip(variable.name, name))
                    continue;
                const std::optional<Member> meant = unit_.find_field(owner_, field, OB_UNRESTRICTED);
                // A variable of another type is hardly a slip, so the types have to agree as well.
                if (meant && meant->type == type)
                    return unit_.errors.warn(variable.at, u"'", variable.name, u"' is a new variable: is '",
                                             name, u"' meant?");
            }
        }
    }

    // An instance of such a class would never be complete.
    bool contains_owner(const Type& type, uint32_t depth) {
        constexpr uint32_t MAX_DEPTH = 100;
        // A descendant of the owner holds all that the owner holds, so it counts as the owner. A
        // nesting deeper than the limit is refused too.
        if (unit_.descends(type, owner_) || depth > MAX_DEPTH)
            return true;
        // A type that is reached by several ways is searched once, which also ends the search when
        // other types lead back to each other.
        if (!searched_.emplace(type.group, type.code).second)
            return false;
        // Inherited fields are part of an instance, so the ancestors are searched as well. Type
        // codes are read in the group of the class that has the field.
        for (std::optional part = type; part; part = unit_.ancestor_of(*part)) {
            const OB_LOOKUP& table = *Unit::descriptor(*part)->fields.lookup;
            for (const OB_LOOKUP_ENTRY& field : std::span(table.entries, table.used)) {
                // An array counts as holding nothing, so a class may have an array of its own
                // type.
                const Type held =
                    field.node.is_array() ? Type{} : unit_.type_of(part->group, field.node.type);
                if (field.is_defined() && held.is_automatic() && contains_owner(held, depth + 1))
                    return true;
            }
        }
        return false;
    }

    void check_repetition(const Variable& variable, const Type& type, bool property, const Member& known,
                          const Text& name) {
        // Comes first because the search that led here finds fields of this class as well as
        // inherited ones.
        if (own_.contains(name))
            fail(Fault::Declaration, variable.at, u"'", variable.name, u"' is declared already");
        if (property && known.indirect)
            fail(Fault::Declaration, variable.at, u"'", variable.name, u"' gets its value in a script only");
        // After this only a property with a plain value is left, which may repeat an inherited one
        // if the type agrees.
        if (!property || known.constant || variable.constant || variable.indirect)
            fail(Fault::Declaration, variable.at, u"an ancestor declares '", variable.name, u"' already");
        if (known.type != type)
            fail(Fault::Declaration, variable.at, u"expected the type that '", variable.name,
                 u"' has in the ancestor, ", unit_.name_of(known.type));
    }

    uint32_t add(const Text& name, Position at, const Type& type, uint16_t flags, uint16_t declaration) {
        // The declaration below holds a pointer from this object, so it must live until the call
        // is done.
        const ArrayDefinition array(unit_, type);
        const OB_FIELD_DECLARATION field = {name.c_str(), static_cast<uint16_t>(unit_.flags_of(type) | flags),
                                            declaration, unit_.code_of(type), array.get()};
        uint32_t has_value;
        uint32_t status;
        // The limit is compared with the fields this class adds, without the inherited ones.
        const uint32_t id =
            own_.size() < OB_LOOKUP_MAX_STORED
                ? ob_type_field_decl(unit_.ctx, unit_.group, owner_.code, &field, &has_value, &status)
                : OB_NO_ID;
        if (id == OB_NO_ID)
            fail(Fault::Limit, at, u"there is no room for '", name, u"' in its class");
        // Noted only after success, under the name it is stored by, which for some properties is
        // the hidden one.
        own_.insert(name);
        declare_blob_length(fields().lookup->entries[id].node, type);
        return id;
    }

    void declare_accessors(const Variable& variable, uint32_t id) {
        const auto named = [&](const Text& name) {
            // An absent accessor is passed as OB_NO_CONST. The names go to the pool of the class's
            // fields, not to that of the group, and their offsets hold only there.
            return OB_INDIRECT_FUNCTION{
                name.empty() ? OB_NO_CONST : store_constant(unit_, fields().pool, {OB_STRING, name}), 0, {}};
        };
        // The order is fixed: setter first, then getter.
        const OB_INDIRECT_FUNCTION functions[] = {named(variable.setter), named(variable.getter)};
        OBDATA& cell = fields().lookup->entries[id].node;
        cell.flags = ob_with_storage(cell.flags, OB_KIND_TABLE);
        ob_field_decl_indattr_funcs(unit_.ctx, unit_.group, owner_.code, id, functions, std::size(functions));
    }

    Unit& unit_;
    // A reference, so the type that was passed in has to outlive the declarer.
    const Type& owner_;
    Checker checker_;
    std::set<Text> own_;
    std::set<std::pair<OB_GROUP*, uint16_t>> searched_;
};

} // namespace

// Properties come before variables, so a variable that repeats a property is the one that is
// refused. Nested classes come last and take only names that are still free.
void declare_fields(Unit& unit, const DeclaredClass& owner, std::span<const DeclaredClass> all) {
    FieldDeclarer declarer(unit, owner.type);
    declare_each(unit, owner.source->properties,
                 [&](const Variable& field) { declarer.declare(field, true); });
    declare_each(unit, owner.source->variables,
                 [&](const Variable& field) { declarer.declare(field, false); });
    for (const DeclaredClass& other : all) {
        if (other.source->enclosing && other.source->enclosing->name == owner.source->name)
            unit.member_errors().attempt([&] { declarer.declare_nested(other); });
    }
}

void declare_group_variables(Unit& unit, const Source& source) {
    Checker checker(unit, {}, nullptr);
    LookSymTable* table = ob_group_variables(unit.ctx, unit.group);
    const auto declare = [&](const Variable& variable, uint16_t flags) {
        const Type type = checker.type(variable);
        // Globals and shared variables lie in one table, so a name can be used for only one of
        // them.
        if (unit.find_own_variable(variable.name))
            fail(Fault::Declaration, variable.at, u"'", variable.name, u"' is declared already");
        const std::optional<Node> value = initial_value(unit, checker, variable, type);
        const uint32_t id = declare_cell(unit, table, variable.name, variable.at, type, flags,
                                         variable.constant * OB_FIELD_CONSTANT);
        // The cell is reached through its index, which declare_cell() returns, and filled in
        // place.
        initialise(unit, table->lookup->entries[id].node, variable, type, value);
        return static_cast<uint16_t>(id);
    };
    // A global also needs a symbol, which ties its name to the index of its cell. Shared variables
    // get no symbol, just the flag.
    declare_each(unit, source.globals, [&](const Variable& variable) {
        const uint16_t id = declare(variable, 0);
        if (ob_add_glbsym_var(unit.ctx, unit.group, variable.name.c_str(), OB_GLBSYM_DECLARATION,
                              table->lookup->entries[id].node.type, id) == OB_NO_ID)
            fail(Fault::Limit, variable.at, u"there is no room for '", variable.name, u"'");
    });
    // They follow the globals, so when both have the same name the shared one is told as the
    // repetition.
    declare_each(unit, source.shared, [&](const Variable& variable) { declare(variable, OB_SHARED_KIND); });
}

} // namespace cm
