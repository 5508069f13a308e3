// Types, names, fields and items.
#include "compiler/checking/cm_checker.h"
#include "compiler/syntax/cm_scanner.h"
#include "numbers/classes.h"

namespace cm {

// Compared with the product over the dimensions of an array, not with each one: 67108864 elements
// in total.
constexpr uint32_t MAX_ELEMENTS = 1 << 26;
constexpr size_t MAX_DIMENSIONS = 64;

// A function object counts as having no instance, so This, Parent and plain fields are refused in
// it. The test reads the member self_, as the parameter has been moved from, and so self_ must be
// declared before has_instance_.
Checker::Checker(Unit& unit, Type self, Locals* locals)
    : unit_(unit), self_(std::move(self)), locals_(locals),
      has_instance_(self_.is_object() && !unit.descends(self_, unit.system_class(classes::function_object))) {
}

// An enumerated value that no enumeration has would show here as a value without a type. Asking
// require_known() first reports the unknown name, which is the real cause.
void Checker::mismatch(const Node& found, TextView expected, TextView hint) {
    require_known(found);
    fail(Fault::Type, found.at, u"expected ", expected, u", found ",
         found.kind == Node::List ? u"a list" : unit_.name_of(found.type), hint);
}

// --- Types -------------------------------------------------------------------------------------------------

Type Checker::type(const TypeName& name) {
    std::optional<Type> found = unit_.find_type(name.name);
    const auto refuse = [&] {
        unknown(name.name, name.at, u"expected a type, found '", name.name, u"'",
                foreign_word_hint(name.name));
    };
    // While only declarations are read, an unknown type is recorded among the member errors and
    // the work goes on, so one bad declaration doesn't stop the others.
    if (!found && unit_.declarations_only) {
        unit_.member_errors().attempt(refuse);
        return unit_.system_class(classes::korvobject); // keeps the place of what has that type
    }
    if (!found)
        refuse();
    if (name.size && !found->is(OB_DEC) && !found->is(OB_BINARY))
        fail(Fault::Declaration, name.size->at, u"only decimals and blobs have a size");
    // For a decimal the size is its number of places, at most SHR_DEC_MAX_SCALE; for a blob it is
    // a length.
    if (name.size)
        found->size = whole_constant(*name.size, 0, found->is(OB_DEC) ? SHR_DEC_MAX_SCALE : INT32_MAX);
    return *found;
}

Type Checker::type(const Variable& variable) {
    if (variable.invalid)
        fail_silently();
    // A cursor variable has no type name to look up; the verb of its statement tells a cursor from
    // a procedure.
    if (variable.cursor)
        return {variable.cursor->verb == Sql::DeclareCursor ? OB_CURSOR : OB_PROC};
    Type declared = type(variable.type);
    declared.array = variable.array;
    if (declared.array && declared.code == OB_BINARY && declared.size)
        fail(Fault::Declaration, variable.at, u"the blobs in an array can't have a fixed length");
    uint64_t elements = 1;
    for (const Dimension& dimension : variable.dimensions) {
        // Without a lower bound an array starts at 1, so [5] means 1 to 5. The lower bound is the
        // least value allowed for the upper one, so [3 to 2] is refused and no dimension is empty.
        const int32_t lower = dimension.lower ? whole_constant(*dimension.lower, INT32_MIN, INT32_MAX) : 1;
        const int32_t upper = whole_constant(dimension.upper, lower, INT32_MAX);
        // Computed in 64 bits, since INT32_MIN to INT32_MAX spans 4294967296 elements. The limit
        // is tested after each factor: at most 2^26 so far times 2^32 is 2^58, so the product
        // can't overflow before it is refused.
        elements *= static_cast<uint64_t>(int64_t{upper} - lower + 1);
        if (elements > MAX_ELEMENTS || declared.bounds.size() == MAX_DIMENSIONS)
            fail(Fault::Limit, variable.at, u"expected at most ", MAX_ELEMENTS, u" elements in ",
                 MAX_DIMENSIONS, u" dimensions");
        declared.bounds.push_back({lower, upper});
    }
    return declared;
}

Node Checker::constant(const Expression& expression, const Type& wanted) {
    Node node = value(expression, wanted);
    const auto require_literal = [](const Node& part) {
        if (part.kind != Node::Literal)
            fail(Fault::Type, part.at, u"expected a constant value");
    };
    // A list is no literal itself, but its parts must be. A list within a list is therefore
    // refused.
    if (node.kind != Node::List)
        require_literal(node);
    std::ranges::for_each(node.operands, require_literal);
    // Rounds to the declared number of places: 3.14159 for a decimal with size 2 is kept with two.
    // A null has no digits to round and is skipped.
    if (node.type.is(OB_DEC) && wanted.size && !node.is_null())
        shr_dec_round(&std::get<ShrDecimal>(node.value.value), *wanted.size);
    return node;
}

// Both limits are included. The value is taken as an OB_LONGLONG, so one beyond 32 bits is
// compared as it is and reported; after the test the cast to int32_t loses nothing. Null is
// refused before integer() is read.
int32_t Checker::whole_constant(const Expression& expression, int32_t least, int32_t most) {
    const Node node = constant(expression, {OB_LONGLONG});
    if (node.is_null() || node.value.integer() < least || node.value.integer() > most)
        fail(Fault::Type, node.at, u"expected a number from ", least, u" to ", most);
    return static_cast<int32_t>(node.value.integer());
}

// --- Expressions -------------------------------------------------------------------------------------------

Node Checker::expression(const Expression& e) {
    // Gives a place or a value still unread: operand() also reads it, and value() also settles an
    // enumerated value. Callers that write or take a subscript need the unread form.
    switch (e.kind) {
    case Expression::Invalid: break;
    case Expression::Literal: return make_literal(e.value, e.at);
    case Expression::EnumValue: return enumerated(e);
    case Expression::Name:
        if (std::optional<Node> found = find_name(e))
            return std::move(*found);
        // The hints are tried in order. A name may contain '-', so a-b arrives here as a single
        // undeclared name.
        unknown(e.name, e.at, u"'", e.name, u"' is not declared",
                e.name.find(u'-') != e.name.npos ? u"; a subtraction needs blanks around its '-'"
                : unit_.find_enum_value(e.name)  ? join(u"; the enumerated value is '", e.name, u"!'")
                                                 : Text(foreign_word_hint(e.name)));
    case Expression::This: return self(0, e.at);
    case Expression::Parent: return self(1, e.at);
    case Expression::Member: return member(e);
    case Expression::Index: return item(e);
    case Expression::Call:
    case Expression::MemberCall: return call(e);
    case Expression::Reference: return expression(e.operands[0]);
    case Expression::Unary: return unary(e.op, value(e.operands[0]), e.at);
    // The left side gets a variable of its own because C++ doesn't fix the order in which
    // arguments are evaluated. Both sides may still be undecided, so that binary() can settle an
    // enumerated value by the other side.
    case Expression::Binary: {
        Node left = operand(e.operands[0]);
        return binary(e.op, std::move(left), operand(e.operands[1]), e.at);
    }
    case Expression::List: return list(e);
    case Expression::Create:
    case Expression::CreateUsing: return create(e);
    }
    fail_silently();
}

// For places where no type is wanted: an enumerated value then keeps the first enumeration that
// has its name, or fails if there is none.
Node Checker::value(const Expression& e) {
    Node known = operand(e);
    decide(known, {});
    return known;
}

Node Checker::operand(const Expression& e) {
    return read(expression(e));
}

// A field that may not be read is a property without a getter.
Node Checker::read(Node place) {
    if (place.kind == Node::Property)
        return accessor_call(std::move(place), GETTER, {});
    // An undecided value with type OB_VOID is an enumerated name not found so far, not a call
    // without a result. decide() or require_known() deals with it later.
    if (place.type.is(OB_VOID) && !place.undecided)
        fail(Fault::Type, place.at, u"expected a value, but this call gives none");
    return place;
}

// The place isn't read, so a property stays a property and can be set. A constant is a literal and
// no place, so unwritable is tested first to give the more exact message.
Node Checker::target(const Expression& e) {
    Node place = expression(e);
    if (place.unwritable)
        fail(Fault::Access, place.at, u"'", place.name, u"' ", place.unwritable);
    if (!place.is_place() && place.kind != Node::Property)
        fail(Fault::Type, place.at, u"expected a variable");
    return place;
}

Node Checker::instance_of(const Expression& e, const Type& wanted) {
    Node object = value(e);
    if (!object.type.is(OB_ANY) && !(object.type.is_object() && unit_.descends(object.type, wanted)))
        mismatch(object, wanted.code == classes::korvobject ? u"an object" : unit_.name_of(wanted));
    // What an ANY holds isn't known here, so it gets a conversion to the wanted class; an object
    // has passed the test of its class above.
    return object.type.is(OB_ANY) ? convert(std::move(object), wanted) : object;
}

// --- Enumerated values -------------------------------------------------------------------------------------
//
// Several enumerations may have a value of one name. It is that of the enumeration which is wanted, or else
// of the first that the entry knows. Until that is decided the node has the latter's type, or none.

Node Checker::enumerated(const Expression& e) {
    const auto first = unit_.find_enum_value(e.name);
    Node value = first ? make_literal({first->first.code, first->second}, first->first, e.at)
                       : make_literal({OB_VOID, {}}, e.at);
    // The name stays with the literal, as decide() looks it up again in the enumeration that is
    // wanted.
    value.name = e.name;
    value.undecided = true;
    return value;
}

void Checker::decide(Node& value, const Type& wanted) {
    if (!value.undecided)
        return;
    // Say the first enumeration with the name is A and B is wanted: the number is looked up in B,
    // and the node is made anew with B's type. If B hasn't the name, A's value stays.
    const auto number = value.type == wanted ? std::nullopt : unit_.enum_value_in(wanted, value.name);
    if (number)
        value = make_literal({wanted.code, *number}, wanted, value.at);
    // Must come before undecided is cleared, because find_unknown() goes by that flag.
    require_known(value);
    value.undecided = false;
}

// Searches lists to any depth and gives the first unknown value in order of writing. The pointer
// leads into value and is valid no longer than it.
const Node* find_unknown(const Node& value) {
    if (value.undecided && value.type.is(OB_VOID))
        return &value;
    if (value.kind != Node::List)
        return nullptr;
    for (const Node& part : value.operands) {
        if (const Node* found = find_unknown(part))
            return found;
    }
    return nullptr;
}

void Checker::require_known(const Node& value) {
    if (const Node* found = find_unknown(value))
        unknown(found->name, found->at, u"'", found->name,
                u"!' is no value of an enumeration that is known here");
}

// --- Names -------------------------------------------------------------------------------------------------

Node Checker::self(uint32_t parents_up, Position at) {
    if (!has_instance_)
        fail(Fault::Type, at, u"there is no object here");
    std::optional<Type> type = self_;
    // Goes outwards one class at a time; type becomes empty when there is no further enclosing
    // class, which ends the loop early and leads to the failure below.
    for (uint32_t i = 0; type && i < parents_up; ++i)
        type = unit_.enclosing_of(*type);
    if (!type)
        fail(Fault::Type, at, u"'", unit_.name_of(self_),
             u"' is nested in no class, so it has no parent; GetParent() tells where an object is placed");
    Node node = make_node(Node::Self, *type, at);
    node.number = parents_up;
    return node;
}

// A constant without a value has a mistake in its own entry, or needs itself. Only the declarations that need
// it tell.
Node Checker::variable(const Member& member, const Text& name, Position at) {
    // With locals a null constant passes without a message here; without them, as in a
    // declaration, it is an error.
    if (member.constant && member.constant->is_null() && !locals_)
        fail(Fault::Declaration, at, u"the value of '", name, u"' isn't known");
    Node node = member.constant ? make_literal(*member.constant, member.type, at)
                                : make_node(Node::Shared, member.type, at);
    if (!member.declaration.empty())
        node.value = {OB_STRING, member.declaration};
    node.name = name;
    node.number = member.number;
    // The text is the end of a message that target() begins with the name. Null means that the
    // variable may be changed.
    node.unwritable = member.constant    ? u"is a constant"
                      : !member.writable ? u"can't be changed from here"
                                         : nullptr;
    return node;
}

std::optional<Node> Checker::find_field(Node object, const Text& name, Position at) {
    const std::optional<Member> field =
        unit_.find_field(object.type, name, unit_.relation(self_, object.type));
    if (!field)
        return std::nullopt;
    // A field that can be written but not read goes on: it becomes a property below, which
    // target() accepts. A constant that can't be read has no use left and fails.
    if (!field->readable && (!field->writable || field->constant))
        fail(Fault::Access, at, u"'", name, u"' can't be reached from here");
    Node node = variable(*field, name, at);
    // A constant is returned without its object. member() and find_name() recognise it by its kind
    // Literal and allow it where there is no instance.
    if (field->constant)
        return node;
    node.kind = field->indirect || !field->readable ? Node::Property : Node::Field;
    node.accessors = field->accessors;
    if (field->indirect && !field->readable)
        node.accessors.resize(SETTER + 1);
    if (field->indirect && field->accessors[SETTER].empty())
        node.unwritable = u"is read-only";
    // The object becomes the first operand, where member() looks for it.
    return std::move(node.add(std::move(object)));
}

// The same order as in ob_symbol_search: tools and scripts mean the same variable.
std::optional<Node> Checker::find_name(const Expression& e) {
    // A name with a scope, even an empty one as in ::x, passes over the locals. The node found is
    // copied and gets the position of this use.
    if (const Node* local = locals_ && !e.scope ? locals_->find(e.name) : nullptr) {
        Node node = *local;
        node.at = e.at;
        return node;
    }
    // Ends the search here, so that a doubtful name isn't taken for a shared or global variable of
    // the same name.
    if (locals_ && locals_->is_doubtful(e.name))
        return std::nullopt;

    const Text name = e.scope && !e.scope->empty() ? join(*e.scope, u"::", e.name) : e.name;
    if (const std::optional<Member> own = unit_.find_own_variable(name))
        return variable(*own, name, e.at);
    if (const std::optional<Member> global = unit_.find_global_variable(name)) {
        Node node = variable(*global, name, e.at);
        // A global constant stays a literal. For a variable the number given by variable() is
        // replaced by that of this unit's reference to the global.
        if (!global->constant) {
            node.kind = Node::Global;
            node.number = unit_.global_reference(name, global->type);
        }
        return node;
    }

    uint32_t parents_up = 0;
    // parents_up grows in step with type: 0 for the object itself, 1 for its enclosing class.
    // Without an instance a field that is no constant is passed over and the search goes on
    // outwards.
    for (std::optional type = self_; !e.scope && type && type->is_object();
         type = unit_.enclosing_of(*type)) {
        Node object = make_node(Node::Self, *type, e.at);
        object.number = parents_up++;
        std::optional<Node> field = find_field(std::move(object), e.name, e.at);
        if (field && (has_instance_ || field->kind == Node::Literal))
            return field;
    }
    return std::nullopt;
}

Node Checker::member(const Expression& e) {
    const Expression& before = e.operands[0];
    std::optional<Type> class_only;
    // A variable hides a class of the same name, so the type is looked up only if find_name()
    // gives nothing.
    if (before.kind == Expression::Name && !find_name(before))
        class_only = unit_.find_type(before.scope ? join(*before.scope, u"::", before.name) : before.name);
    Node object = class_only ? make_node(Node::Self, *class_only, e.at) : owner(before);
    if (!object.type.is_object())
        mismatch(object, u"an object before the '.'");

    const Type type = object.type;
    // Searched without access limits, so a declared field that can't be reached from here gives
    // the access error of find_field() instead of passing as an open property.
    if (!class_only && open_root(type) && !unit_.find_field(type, e.name, OB_UNRESTRICTED))
        return open_property(std::move(object), e);
    std::optional<Node> field = find_field(std::move(object), e.name, e.at);
    if (!field)
        unknown(e.name, e.at, u"'", unit_.name_of(type), u"' has no variable '", e.name, u"'");
    if (class_only && field->kind != Node::Literal)
        fail(Fault::Type, e.at, u"expected a constant of the class, but '", e.name, u"' needs an object");
    // A variable of an automatic type contains its fields, so what forbids changing the whole
    // forbids changing the part. Other objects are left out.
    if (field->kind == Node::Field && type.is_automatic() && field->operands[0].unwritable)
        field->unwritable = u"is part of something that can't be changed";
    return std::move(*field);
}

// --- Arrays and objects ------------------------------------------------------------------------------------

Node Checker::item(const Expression& e) {
    Node array = expression(e.operands[0]);
    // A property from find_field() has one operand, its object; one with two operands belongs to
    // open_item().
    if (array.kind == Node::Property && array.operands.size() == 2)
        return open_item(std::move(array), e);
    if (!array.type.array || array.kind == Node::List)
        mismatch(array, u"an array before the '['",
                 array.type.is_text() ? u"; 'Mid(text, n, 1)' is one character" : u"");
    // An array without bounds takes one subscript. The array itself is the first operand, so one
    // with two dimensions needs three operands in total.
    const size_t dimensions = std::max<size_t>(array.type.bounds.size(), 1);
    if (e.operands.size() != 1 + dimensions)
        fail(Fault::Type, e.at, u"expected ", dimensions, dimensions == 1 ? u" subscript" : u" subscripts",
             u", found ", e.operands.size() - 1);

    Node node = make_node(Node::Item, array.type.element(), array.at);
    node.name = array.name;
    node.unwritable = array.unwritable;
    const bool computed = array.kind == Node::Property;
    node.add(std::move(array));
    for (const Expression& subscript : std::span(e.operands).subspan(1))
        node.add(value(subscript, {OB_LONG}));
    if (!computed)
        return node;
    // The element of a property comes from its accessor, which gets the count 1 and a list with
    // the subscript, so the whole array isn't fetched.
    Node subscripts = make_node(Node::List, Type{OB_LONG}.unbounded(), e.at, std::move(node.operands[1]));
    return accessor_call(std::move(node.operands[0]), ELEMENT_GETTER,
                         {make_literal(whole_number(1), e.at), subscripts});
}

// Its type serves to choose among overloads; where it is used it gets the type wanted there.
Node Checker::list(const Expression& e) {
    constexpr size_t MAX_VALUES = 10000;
    if (e.operands.size() > MAX_VALUES)
        fail(Fault::Limit, e.at, u"expected a list of at most ", MAX_VALUES, u" values");
    Node node = make_node(Node::List, {OB_ANY}, e.at);
    for (const Expression& part : e.operands) {
        Node element = operand(part);
        // The first element sets the type and later ones widen it: {1, 2.5} gets the common number
        // type, {1, "a"} becomes ANY and stays so. An empty list, or one that begins with an
        // array, has ANY from the start.
        if (node.operands.empty() && !element.type.array)
            node.type = element.type;
        else if (node.type.is_number() && element.type.is_number())
            node.type = number_type(OT_ADD, node.type, element.type);
        else if (node.type != element.type)
            node.type = {OB_ANY};
        node.add(std::move(element));
    }
    // Set last, as the loop compares the type of a single element.
    node.type.array = true;
    return node;
}

Node Checker::create(const Expression& e) {
    // With CreateUsing the class is a text known only at run time, so the result is typed as a
    // korvobject. Create replaces kind and type below; the mark for calls holds for both.
    Node node = make_node(Node::CreateUsing, unit_.system_class(classes::korvobject), e.at);
    node.effects.calls = true;
    if (e.kind == Expression::CreateUsing)
        return std::move(node.add(value(e.operands[0], {OB_STRING})));
    node.kind = Node::Create;
    node.type = type(TypeName{e.name, e.at});
    if (node.type.is_automatic())
        fail(Fault::Type, e.at, u"'", e.name, u"' is made with its variables and can't be created");
    if (!node.type.is_object())
        mismatch(node, u"a class");
    // A nested class needs its enclosing class as parent, so the creator must be that class or
    // descend from it. A class nested in none can be created from anywhere.
    if (const std::optional<Type> outer = unit_.enclosing_of(node.type);
        outer && !unit_.descends(self_, *outer))
        fail(Fault::Access, e.at, u"only '", unit_.name_of(*outer), u"' can create '", e.name,
             u"': who does becomes its parent");
    return node;
}

} // namespace cm
