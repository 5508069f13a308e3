// OLE objects and those of Rowboards have members that no class declares. They are reached by name, in the
// script's own spelling, through five hidden functions of the root class.
#include "compiler/checking/cm_checker.h"

namespace cm {
namespace {

Node name_literal(TextView spelling, Position at) {
    return make_literal({OB_STRING, Text(spelling)}, at);
}

Node count_of(const Node& list) {
    return make_literal({OB_UINT, static_cast<int64_t>(list.operands.size())}, list.at);
}

} // namespace

// Looks for the root among the ancestors of an object type; empty for all other types, which then
// have no open members. A root that the unit can't find is skipped.
std::optional<Type> Checker::open_root(const Type& type) {
    for (const char16_t* name : {u"omobject", u"rbobject"}) {
        if (const std::optional<Type> root = unit_.find_type(name);
            root && type.is_object() && unit_.descends(type, *root))
            return root;
    }
    return std::nullopt;
}

// What an open member gives is taken for an object of the same family, when a '.' follows.
Node Checker::owner(const Expression& before_dot) {
    Node object = value(before_dot);
    // The route is tested before the operands are read: the first operand of a call on an object
    // is that object.
    if (object.kind != Node::Call || object.callee->route != Callee::Object || !object.type.is(OB_ANY))
        return object;
    const Text& called = object.callee->name;
    const std::optional<Type> root = open_root(object.operands[0].type);
    const bool is_open =
        called == u"get_property" || called == u"get_property_item" || called == u"invoke_method";
    // The conversion lets the next '.' be checked like the first. A call of the same name on an
    // object outside both families keeps its plain OB_ANY.
    return root && is_open ? convert(std::move(object), *root) : object;
}

Node Checker::open_property(Node object, const Expression& member) {
    Node property = make_node(Node::Property, {OB_ANY}, member.at, std::move(object),
                              name_literal(member.spelling, member.at));
    // The checker goes on with `name`, while the literal above hands the object the script's own
    // spelling.
    property.name = member.name;
    property.accessors = {u"set_property", u"get_property"};
    return property;
}

// Extends what open_property built, so the operands become object, name, count and subscripts, and
// the accessors change to the pair for items. With `x.cells[2, 3]` they are x, "cells", 2 and the
// list {2, 3}.
Node Checker::open_item(Node property, const Expression& index) {
    Node subscripts = make_node(Node::List, Type{OB_ANY}.unbounded(), index.at);
    // The first operand of an index expression is what is indexed, so the subscripts start at the
    // second.
    for (const Expression& subscript : std::span(index.operands).subspan(1))
        subscripts.add(value(subscript, {OB_LONG}));
    // The count has to be taken before the list is moved away.
    property.add(count_of(subscripts));
    property.add(std::move(subscripts));
    property.accessors = {u"set_property_item", u"get_property_item"};
    return property;
}

// The root's own function is called, since no script could take an array with packets in it.
Node Checker::open_call(Node object, Request& request) {
    if (request.style.posted)
        fail(Fault::Type, request.at, u"'", unit_.name_of(object.type), u"' doesn't declare '", request.name,
             u"', so it can't be posted");
    Node bundle = make_node(Node::List, Type{OB_ANY}.unbounded(), request.at);
    for (size_t i = 0; i < request.arguments.size(); ++i) {
        Node& argument = request.arguments[i];
        // An argument without 'ref' is passed as a value of OB_ANY. One with 'ref' stays a
        // reference, which needs a variable behind it.
        if (!request.marked[i]) {
            bundle.add(convert(std::move(argument), {OB_ANY}));
            continue;
        }
        if (!is_variable(argument))
            fail(Fault::Type, argument.at, u"expected a variable after 'ref'");
        bundle.add(make_node(Node::Reference, {OB_ANY}, request.at, std::move(argument)));
        bundle.effects.references = true;
    }
    // The mark goes into the bundle before count_of runs, so it is counted too: a statement with
    // two arguments passes 3.
    if (!request.wants_result)
        bundle.add(value({Expression::EnumValue, request.at, u"noresultwanted"}));

    // The caller must have made sure that open_root finds a root for this object, since nothing is
    // tested here.
    const Type root = *open_root(object.type);
    Request invocation = {u"invoke_method",
                          request.at,
                          {},
                          {name_literal(request.spelling, request.at), count_of(bundle), bundle}};
    Callee callee;
    callee.name = invocation.name;
    // The search gives just the slot. The root is relied on to declare a function that takes a
    // name, a count and a list.
    callee.slot = search(root, invocation, OB_UNRESTRICTED)->slot;
    callee.as = root;
    callee.built_in = true;
    // These stand in the order of the invocation's arguments: name, count, bundle.
    callee.arguments = {Callee::Lent, Callee::Lent, Callee::Bundle};
    return make_call(std::move(callee), {OB_ANY}, request.at, std::move(object),
                     std::move(invocation.arguments));
}

} // namespace cm
