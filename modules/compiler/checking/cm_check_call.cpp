// Calls: which routine is meant, and how each argument gets there.
#include "compiler/checking/cm_checker.h"
#include "engine/calls/rtcall.h"
#include "numbers/classes.h"

namespace cm {
namespace {

constexpr size_t MAX_ARGUMENTS = 255;

Callee by_route(Callee::Route route) {
    Callee callee;
    callee.route = route;
    return callee;
}

// Writes a parameter list as messages show it, such as "(ref A, B)" for a reference to an A and a
// B by value. refuse() uses it both for the forms a routine has and for the arguments that were
// found, so that the two can be compared.
Text parameters_text(const Unit& unit, const std::vector<Parameter>& parameters, bool variadic) {
    Text text;
    for (const Parameter& parameter : parameters)
        text += join(text.empty() ? u"" : u", ", parameter.passing == OB_BY_REFERENCE ? u"ref " : u"",
                     unit.name_of(parameter.type));
    return join(u"(", text, variadic ? u", ...)" : u")");
}

} // namespace

Node make_call(Callee callee, Type result, Position at, std::optional<Node> object,
               std::vector<Node> arguments) {
    // The type, the effects and the reference count are all taken from the callee before it is
    // moved into the shared pointer below. A posted call gets an empty type instead of the
    // routine's result.
    Node call = make_node(Node::Call, callee.posted ? Type{} : std::move(result), at);
    call.effects = {true, std::ranges::count(callee.arguments, Callee::Reference) > 0};
    call.callee = std::make_shared<const Callee>(std::move(callee));
    // The object, if there is one, becomes the first operand. With it, argument i is operand i +
    // 1, while its entry in callee.arguments stays at i.
    if (object)
        call.add(std::move(*object));
    for (Node& argument : arguments)
        call.add(std::move(argument));
    return call;
}

// Decides what counts as a variable for a reference: search() reports it to the lookup for each
// argument, and bind_dynamic() passes such arguments by reference.
bool is_variable(const Node& node) {
    return node.is_place() && !node.unwritable;
}

// --- Finding the routine -----------------------------------------------------------------------------------

// Whether an enumerated value, or a list with all that it holds, can be what a parameter expects.
bool Checker::fits(const Node& argument, const Type& expected) {
    // An undecided value fits any type that has a value of its name. If the expected type has
    // none, the value is still judged below by the type it has itself.
    if (argument.undecided && unit_.enum_value_in(expected, argument.name))
        return true;
    if (argument.kind != Node::List)
        return !find_unknown(argument) && converts(argument.type, expected);
    // Lists are compared item by item, to any depth. For an array each item must fit the element
    // type, so an empty list fits every array.
    if (expected.array)
        return std::ranges::all_of(argument.operands,
                                   [&](const Node& item) { return fits(item, expected.element()); });
    // Otherwise the list has to match the fields in order and in number: two items never fit three
    // fields. A type without known fields takes no list.
    const auto fields = expected.is_automatic() ? unit_.field_types(expected) : std::nullopt;
    return fields &&
           std::ranges::equal(argument.operands, *fields,
                              [this](const Node& item, const Type& field) { return fits(item, field); });
}

// The parameters are those that enumerated values and lists are to adapt to; without them none does.
std::optional<Prototype> Checker::search(const Type& type, Request& request, OB_RELATION relation,
                                         std::span<const Parameter> expected) {
    std::vector<OB_ACTUAL> actuals;
    bool all_known = true;
    for (size_t i = 0; i < request.arguments.size(); ++i) {
        const Node& argument = request.arguments[i];
        const bool is_list = argument.kind == Node::List;
        const bool empty_list = is_list && argument.operands.empty();
        // An argument that adapts is presented to the lookup with the parameter's type instead of
        // its own. An empty list never adapts, and is presented as no array even if its type says
        // so.
        const bool adapts = i < expected.size() && !empty_list && (is_list || argument.undecided) &&
                            fits(argument, expected[i].type);
        const Type& given = adapts ? expected[i].type : argument.type;
        all_known &= adapts || !find_unknown(argument);
        // The lookup gets a pointer to the bounds, not a copy. That holds because `given` refers
        // to the type in the request or in the expected parameters, and both outlive the call
        // below.
        actuals.push_back({given.code, given.group ? given.group->id : OB_NO_GROUP,
                           given.array && !empty_list, is_variable(argument),
                           static_cast<uint32_t>(given.bounds.size()), given.bounds.data()});
    }
    Unit::Search search = unit_.find_routine(type, request.name, request.style.event, relation, actuals);
    // A match that rests on an argument of unknown type doesn't count. It is turned into a
    // difference of types, so that resolve() can go on to its second round, in which arguments
    // adapt.
    if (search.found && !all_known)
        search = {std::nullopt, OB_TYPES_DIFFER};
    // A failure is added to what earlier searches left in the request: the status is combined with
    // the old one, and the type is kept for refuse() to list its routines. A success leaves both
    // alone.
    if (!search.found) {
        request.status = ob_proto_error_upgrade(unit_.ctx, request.status, search.status);
        request.searched.push_back(type);
    }
    return std::move(search.found);
}

std::optional<Prototype> Checker::search(const Type& type, Request& request, OB_RELATION relation) {
    if (!request.adapts)
        return search(type, request, relation, {});
    // Each overload in turn lends its parameter types to the arguments that can adapt, and the
    // first that leads to a match wins. The order of routines_named therefore matters. A type may
    // be recorded as searched once for each overload that fails.
    for (const Prototype& overload : unit_.routines_named(type, request.name)) {
        if (auto found = search(type, request, relation, overload.parameters))
            return found;
    }
    return std::nullopt;
}

// What would make all arguments fit; empty when something else is wrong too.
TextView Checker::hint_for(const std::vector<Node>& arguments, const Prototype& routine) {
    TextView hint;
    if (arguments.size() != routine.parameters.size())
        return hint;
    for (size_t i = 0; i < arguments.size(); ++i) {
        const Type& wanted = routine.parameters[i].type;
        if (fits(arguments[i], wanted))
            continue;
        // One misfit without a hint clears those found before and ends the search. If arguments 1
        // and 3 don't fit and both have a hint, that of argument 3 is returned; if argument 3 has
        // none, nothing is.
        hint = wanted.is_text() ? conversion_hint(arguments[i], wanted) : u"";
        if (hint.empty())
            break;
    }
    return hint;
}

// Turns a failed search into an error. It must not return: the callers go on to use the routine or
// call that wasn't found. The request has to be the one that was searched with, since its status
// and searched types choose the message.
void Checker::refuse(const Request& request, const Node* object) {
    constexpr size_t MOST_SHOWN = 6;
    // Arguments that are unknown themselves come first, before anything is said about the routine
    // they were meant for.
    std::ranges::for_each(request.arguments, [this](const Node& argument) { require_known(argument); });
    std::vector<Text> forms;
    TextView hint;
    bool has_other_kind = false;
    for (const Type& type : request.searched) {
        for (const Prototype& candidate : unit_.routines_named(type, request.name)) {
            const Text form = parameters_text(unit_, candidate.parameters, candidate.variadic);
            has_other_kind |= candidate.event != request.style.event;
            // The same type can have been searched several times, and several types can have equal
            // forms, so each form is listed once. Routines of the other kind, event or function,
            // aren't listed but change the advice given below.
            if (candidate.event == request.style.event && std::ranges::count(forms, form) == 0)
                forms.push_back(form);
            if (hint.empty())
                hint = hint_for(request.arguments, candidate);
        }
    }
    const Text routine = join(request.style.event ? u"event '" : u"function '", request.name, u"'");
    if (request.status == OB_NAME_UNKNOWN || unit_.is_doubtful(request.name)) {
        // The same name is looked up as a variable too, so that `list(1)` with an array `list`
        // leads to the advice about '[ ]'. A routine of the other kind goes before this advice,
        // and a type of that name comes last.
        const std::optional<Node> variable = find_name({Expression::Name, request.at, request.name});
        unknown(request.name, request.at,
                object ? join(u"'", unit_.name_of(object->type), u"' has no ") : u"there is no ", routine,
                has_other_kind
                    ? (request.style.event ? u", but a function" : u"; an event is called with 'event'")
                : variable && variable->type.array         ? u"; subscripts stand in '[ ]'"
                : !object && unit_.find_type(request.name) ? u"; objects are made by 'create'"
                                                           : u"");
    }
    if (request.status == OB_ACCESS_DENIED)
        fail(Fault::Access, request.at, routine, u" can't be called from here");
    // With several forms it isn't clear which 'ref' parameter was meant, so that case goes on to
    // the general message with all forms.
    if (request.status == OB_NO_LVALUE && forms.size() == 1)
        fail(Fault::Type, request.at, routine, u" expects a variable for a 'ref' parameter");

    Text expected;
    // Of eight forms, the first six are joined by "or", and "or the like" stands for the other
    // two.
    for (size_t i = 0; i < std::min(forms.size(), MOST_SHOWN); ++i)
        expected += join(i ? u" or " : u"", forms[i]);
    std::vector<Parameter> given;
    for (const Node& argument : request.arguments)
        given.push_back({{}, argument.type});
    fail(Fault::Type, request.at, routine, u" expects ", expected,
         forms.size() > MOST_SHOWN ? u" or the like" : u"", u", found ", parameters_text(unit_, given, false),
         hint);
}

// What is given to an "any" has to be known by itself: a global enumeration's value is, once its type was
// met.
void Checker::meet_types_of(const Type& type, const Text& routine) {
    for (const std::optional<Type>& owner : {std::optional(type), unit_.find_function_class(routine)}) {
        // The routines are asked for only because that makes their parameter types known; the
        // result is dropped. Both the given type and the class of a global function with this name
        // are tried, as it isn't settled yet which one is called.
        if (owner && owner->is_object())
            unit_.routines_named(*owner, routine);
    }
}

Node Checker::call(const Expression& e, bool wants_result) {
    std::optional<Node> object;
    if (e.kind == Expression::MemberCall)
        object = owner(e.operands[0]);
    // The request carries the call through all searches. They read its arguments and style, and
    // write back the status and the searched types.
    Request request = {
        .name = e.name, .at = e.at, .style = e.style, .spelling = e.spelling, .wants_result = wants_result};
    const bool asks_bounds = !object && (e.name == u"upperbound" || e.name == u"lowerbound");
    if (e.operands.size() > MAX_ARGUMENTS)
        fail(Fault::Limit, e.at, u"expected at most ", MAX_ARGUMENTS, u" arguments");
    // In a member call operand 0 is the object, so `o.f(a, b)` has three operands and the
    // arguments start at index 1. In other calls they start at 0.
    for (const Expression& argument : std::span(e.operands).subspan(object.has_value())) {
        // This has to happen before the argument is checked below, because the value can be found
        // only after its enumeration was met.
        if (argument.kind == Expression::EnumValue && !unit_.find_enum_value(argument.name))
            meet_types_of(object ? object->type : self_, e.name);
        const bool marked = argument.kind == Expression::Reference;
        request.arguments.push_back(marked        ? read(target(argument))
                                    : asks_bounds ? expression(argument)
                                                  : operand(argument));
        request.marked.push_back(marked);
    }
    // array_bound gets its chance before the arguments are read as values. When it gives nothing,
    // they are read below and the name is resolved like any other.
    if (std::optional<Node> bound = asks_bounds ? array_bound(request) : std::nullopt)
        return std::move(*bound);
    for (Node& argument : request.arguments)
        argument = read(std::move(argument));
    return resolve(std::move(object), request, e.scope);
}

// Enumerated values and lists count as what they are by themselves, unless no routine takes that.
Node Checker::resolve(std::optional<Node> object, Request& request, const std::optional<Text>& scope) {
    const auto find = [&] {
        return object ? member_call(*object, request) : free_call(request, scope);
    };
    const bool may_adapt = std::ranges::any_of(request.arguments, [](const Node& argument) {
        return argument.undecided || argument.kind == Node::List;
    });
    // The copy is made before the first round, since a search changes the status and the searched
    // types. The second round starts from this copy, so a refusal tells only what that round
    // found.
    std::optional<Request> adapting = may_adapt ? std::optional(request) : std::nullopt;
    std::optional<Node> found = find();
    if (!found && adapting) {
        request = std::move(*adapting);
        request.adapts = true;
        found = find();
    }
    if (!found)
        refuse(request, object ? &*object : nullptr);
    return std::move(*found);
}

Node Checker::call_statement(const Expression& e) {
    // A plain `setnull(x)` becomes an assignment of an empty literal. Arrays, `any` variables and
    // automatic types take the ordinary call instead, as do calls with a scope or another number
    // of arguments.
    if (e.kind == Expression::Call && e.name == u"setnull" && !e.scope && e.operands.size() == 1) {
        Node variable = target(e.operands[0]);
        if (!variable.type.array && !variable.type.is(OB_ANY) && !variable.type.is_automatic())
            return assignment(std::move(variable), make_literal({}, e.at));
    }
    return call(e, false);
}

std::optional<Node> Checker::member_call(Node& object, Request& request) {
    const bool open = object.type.is(OB_ANY);
    // An `any` doesn't tell its class, so it is converted to the general object class and the
    // routine is always bound dynamically, even if the call doesn't ask for that.
    if (open)
        object = convert(std::move(object), unit_.system_class(classes::korvobject));
    if (!object.type.is_object())
        mismatch(object, u"an object before the '.'",
                 object.type.array       ? u"; 'list[UpperBound(list) + 1] = item' appends to a list"
                 : object.type.is_text() ? u"; functions take the text as an argument"
                                         : u"");
    if (open || request.style.dynamic)
        return bind_dynamic(std::move(object), request);
    const std::optional<Prototype> found = search(object.type, request, unit_.relation(self_, object.type));
    // Only an unknown function name leads to an open call. If the name exists but the arguments
    // don't fit, or access is denied, the request is left for refusal.
    if (!found && request.status == OB_NAME_UNKNOWN && !request.style.event && open_root(object.type))
        return open_call(std::move(object), request);
    return found ? std::optional(bind({}, *found, std::move(object), request)) : std::nullopt;
}

// The class's own routines come first, then those of the classes around it, global functions, built-in ones,
// and last "f(object, ...)" for "object.f(...)". Nothing when none of them takes the arguments.
std::optional<Node> Checker::free_call(Request& request, const std::optional<Text>& scope) {
    // There are three cases: no scope, an empty one as in `::f()`, and a named one. An ancestor's
    // name settles the call here, without a fallback. Another type's name is an error, and any
    // other name becomes part of the function's name further down.
    if (scope && !scope->empty()) {
        if (const std::optional<Type> ancestor = find_ancestor(*scope))
            return ancestor_call(*ancestor, request);
        if (unit_.find_type(*scope) || *scope == u"super")
            fail(Fault::Type, request.at, u"expected an ancestor before the '::', found '", *scope, u"'");
    }
    if (request.style.dynamic)
        return bind_dynamic(self(0, request.at), request);

    // Counts the steps outwards: 0 is the object itself, 1 the one around it. self() gets this
    // count, so that the call goes to the object whose class has the routine. Any scope, even an
    // empty one, skips the loop.
    uint32_t parents_up = 0;
    for (std::optional type = self_; has_instance_ && !scope && type;
         type = unit_.enclosing_of(*type), ++parents_up) {
        if (const std::optional<Prototype> found = search(*type, request, OB_SAME_CLASS))
            return bind({}, *found, self(parents_up, request.at), request);
    }
    if (request.style.event)
        return std::nullopt;

    const Text name = scope && !scope->empty() ? join(*scope, u"::", request.name) : request.name;
    // Code without an instance that belongs to an object type tries that type first, and then the
    // class found under the function's name.
    for (const std::optional<Type>& type :
         {has_instance_ || !self_.is_object() ? std::nullopt : std::optional(self_),
          unit_.find_function_class(name)}) {
        const std::optional<Prototype> found =
            type ? search(*type, request, unit_.relation(self_, *type)) : std::nullopt;
        // A routine that the class merely inherits is not the global function, so only one that it
        // owns itself is taken.
        if (!found || found->owner != *type)
            continue;
        Callee callee = by_route(Callee::Function);
        callee.reference = locals_ ? unit_.function_reference(self_, *found) : 0;
        return bind(std::move(callee), *found, {}, request);
    }

    // A posted call is never replaced by inline code; it goes on to the system functions as a real
    // call.
    if (std::optional<Node> inlined = request.style.posted ? std::nullopt : intrinsic(request))
        return std::move(*inlined);
    if (const std::optional<Prototype> found =
            search(unit_.system_class(classes::systemfunctions), request, OB_OUTSIDE))
        return bind(by_route(Callee::System), *found, {}, request);

    if (request.arguments.empty() || !request.arguments[0].type.is_object())
        return std::nullopt;
    // `f(o, x)` is tried as `o.f(x)`. This works on a copy, so the original arguments are still
    // there for the message if the attempt fails. Arguments and marks both lose their first entry,
    // or each mark would belong to the wrong argument.
    Request shifted = request;
    shifted.arguments.erase(shifted.arguments.begin());
    shifted.marked.erase(shifted.marked.begin());
    const Node& object = request.arguments[0];
    const std::optional<Prototype> found = search(object.type, shifted, unit_.relation(self_, object.type));
    if (found)
        return bind({}, *found, object, shifted);
    if (request.status == OB_NAME_UNKNOWN)
        request = std::move(shifted); // a refusal tells what the object's class has
    return std::nullopt;
}

std::optional<Type> Checker::find_ancestor(const Text& name) {
    // `super` means the direct ancestor, any other name a type that self_ descends from. Without
    // an instance there is no ancestor to call, not even by `super`.
    if (!has_instance_)
        return std::nullopt;
    const std::optional<Type> named = name == u"super" ? unit_.ancestor_of(self_) : unit_.find_type(name);
    return named && unit_.descends(self_, *named) ? named : std::nullopt;
}

std::optional<Node> Checker::ancestor_call(const Type& ancestor, Request& request) {
    const std::optional<Prototype> found = search(ancestor, request, unit_.relation(self_, ancestor));
    if (!found)
        return std::nullopt;
    // A posted call goes through the object, so it is given self; a direct one uses the ancestor
    // route without an object. In both cases `as` names the ancestor that is meant.
    Callee callee = by_route(request.style.posted ? Callee::Object : Callee::Ancestor);
    callee.as = ancestor;
    return bind(std::move(callee), *found,
                request.style.posted ? std::optional(self(0, request.at)) : std::nullopt, request);
}

Node Checker::ancestor_script(const Text& name, const Text& event, std::vector<Node> arguments, Position at) {
    const std::optional<Type> ancestor = find_ancestor(name);
    if (!ancestor)
        fail(Fault::Type, at, u"expected an ancestor before the '::', found '", name, u"'");
    // An ancestor's event without parameters is called without arguments, so a caller may hand
    // over its own. For an event with parameters they stay, and must fit.
    if (const std::optional<Prototype> called = unit_.find_event(*ancestor, event);
        called && called->parameters.empty())
        arguments.clear();
    Request request = {event, at, {.event = true}, std::move(arguments)};
    std::optional<Node> call = ancestor_call(*ancestor, request);
    if (!call)
        refuse(request);
    return std::move(*call);
}

Node Checker::accessor_call(Node property, Accessor accessor, std::vector<Node> arguments) {
    // The list of accessors may be too short or hold an empty name; both mean that there is none.
    const auto has = [&](Accessor which) {
        return property.accessors.size() > which && !property.accessors[which].empty();
    };
    if (!has(accessor) && accessor >= ELEMENT_GETTER && has(GETTER))
        fail(Fault::Access, property.at, u"'", property.name,
             u"' is read and written as a whole: assign it to an array first");
    if (!has(accessor))
        fail(Fault::Access, property.at, u"'", property.name, u"' can't be read from here");
    // Operand 0 of the property is its object, the others are its subscripts. These go before the
    // given arguments: subscript 2 and a value v become (2, v).
    arguments.insert(arguments.begin(), property.operands.begin() + 1, property.operands.end());
    Request request = {property.accessors[accessor], property.at, {}, std::move(arguments)};
    const std::optional<Prototype> found = search(property.operands[0].type, request, OB_UNRESTRICTED);
    if (!found)
        refuse(request);
    Node call = bind({}, *found, std::move(property.operands[0]), request);
    if (accessor != GETTER)
        return call;
    if (!property.type.array || call.type.is(OB_ANY))
        return convert(read(std::move(call)), property.type);
    // Only the type is replaced here, without a conversion. An `any` result doesn't get here, as
    // it was converted above.
    call.type = property.type; // a prototype can't say that it returns an array
    return call;
}

// --- Passing the arguments ---------------------------------------------------------------------------------

// Tells whether an `any` stands where the built-in method has overloads for several types, so that only its
// value can choose among them.
bool Checker::awaits_value(const Prototype& chosen, const Request& request) {
    if (chosen.kind != OB_ROUTINE_SYSTEM_DLL || chosen.event)
        return false;
    std::vector<Prototype> overloads;
    for (size_t i = 0; i < std::min(request.arguments.size(), chosen.parameters.size()); ++i) {
        if (!request.arguments[i].type.is(OB_ANY) || request.arguments[i].is_null())
            continue;
        // The overloads are fetched once, and only when the first `any` that isn't null turns up.
        if (overloads.empty())
            overloads = unit_.routines_named(chosen.owner, request.name);
        // Only overloads with as many parameters as there are arguments compete, which also keeps
        // index i in range. If f(long) was chosen and there is an f(string), an `any` has to wait
        // for its value; an f(string, long) doesn't matter.
        if (std::ranges::any_of(overloads, [&](const Prototype& other) {
                return other.parameters.size() == request.arguments.size() &&
                       other.parameters[i].type != chosen.parameters[i].type;
            }))
            return true;
    }
    return false;
}

Node Checker::bind(Callee callee, const Prototype& prototype, std::optional<Node> object, Request& request) {
    // The prototype found is then only one of several candidates, so the call is bound
    // dynamically. Its result type is still used to convert the `any` that comes back, if a result
    // is wanted.
    if (callee.route == Callee::Object && object && awaits_value(prototype, request)) {
        Node call = bind_dynamic(std::move(*object), request);
        return request.wants_result ? convert(std::move(call), prototype.result) : std::move(call);
    }
    callee.name = prototype.name;
    callee.slot = prototype.slot;
    callee.event = prototype.event;
    callee.posted = request.style.posted;
    callee.built_in = prototype.kind == OB_ROUTINE_SYSTEM_DLL;
    if (!callee.built_in)
        callee.digest = prototype.digest;
    // A script may override a built-in method, and would take its arguments.
    const Callee::Argument by_value =
        callee.built_in && callee.route != Callee::Object ? Callee::Lent : Callee::Owned;
    // Requests for accessors and ancestor scripts come without marks; this fills them up with
    // false.
    request.marked.resize(request.arguments.size());

    for (size_t i = 0; i < request.arguments.size(); ++i) {
        Node& argument = request.arguments[i];
        // Arguments beyond the declared parameters count as `any`, by reference if they are marked
        // and by value otherwise.
        const Parameter parameter =
            i < prototype.parameters.size()
                ? prototype.parameters[i]
                : Parameter{{}, {OB_ANY}, request.marked[i] ? OB_BY_REFERENCE : OB_BY_VALUE};
        // A reference argument stays unconverted, because a conversion would put a value in the
        // place of the variable.
        if (parameter.passing == OB_BY_REFERENCE) {
            callee.arguments.push_back(Callee::Reference);
            continue;
        }
        if (request.marked[i])
            fail(Fault::Type, argument.at, u"'", prototype.name,
                 u"' doesn't take this argument by reference");
        // For system functions the type to convert to can also depend on the argument's own type;
        // elsewhere the parameter alone decides.
        argument =
            convert(std::move(argument), callee.route == Callee::System
                                             ? taken_type(prototype.name, parameter.type, argument.type)
                                             : parameter.type);
        callee.arguments.push_back(parameter.passing == OB_READ_ONLY ? Callee::Lent : by_value);
    }
    return make_call(std::move(callee), prototype.result, request.at, std::move(object),
                     std::move(request.arguments));
}

// Nobody knows the parameters yet, so variables go by reference: the engine copies those that are wanted by
// value.
Node Checker::bind_dynamic(Node object, Request& request) {
    Callee callee;
    callee.name = request.spelling.empty() ? request.name : Text(request.spelling);
    callee.event = request.style.event;
    callee.posted = request.style.posted;
    callee.dynamic = true;
    request.marked.resize(request.arguments.size());
    for (size_t i = 0; i < request.arguments.size(); ++i) {
        Node& argument = request.arguments[i];
        const bool by_reference = is_variable(argument);
        callee.arguments.push_back(by_reference ? Callee::Reference : Callee::Owned);
        // The marks are bits, the lowest for argument 0: with arguments 0 and 2 marked, the first
        // mark and the same shifted by 2 are set. Arguments from RT_CALL_MARKS on have no bit, so
        // their marks aren't passed on.
        if (request.marked[i] && i < RT_CALL_MARKS)
            callee.marks |= RT_CALL_FIRST_MARK << i;
        if (!by_reference)
            argument = convert(std::move(argument), {OB_ANY});
    }
    return make_call(std::move(callee), {OB_ANY}, request.at, std::move(object),
                     std::move(request.arguments));
}

} // namespace cm
