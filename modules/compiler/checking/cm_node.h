// Checked expressions: every name is resolved, every conversion a node of its own, and what is constant is
// folded. The generator finds no mistake in them.
#pragma once

#include "compiler/checking/cm_type.h"
#include "engine/instructions/rtopcodes.h"

#include <memory>

namespace cm {

// What computing a value may do to those that wait on the stack.
struct Effects {
    bool calls = false;      // any variable but a local one may change
    bool references = false; // those too

    Effects& operator|=(const Effects& other) {
        calls |= other.calls;
        references |= other.references;
        return *this;
    }
};

struct Callee {
    enum Route : uint8_t {
        Object,   // the first operand
        Ancestor, // the version that the class `as` has, on this
        Function, // a global or external one, through `reference`
        System,
    };
    enum Argument : uint8_t {
        Reference,
        Owned,
        Lent,
        Bundle, // a list of the arguments of an open member
    };

    Route route = Object;
    Text name;
    uint16_t slot = OB_NO_ID;
    uint16_t reference = 0;
    uint16_t digest = OB_NO_DIGEST; // of its signature
    std::optional<Type> as;
    bool event = false;
    bool posted = false;
    bool dynamic = false;
    bool built_in = false;
    std::vector<Argument> arguments;
    uint16_t marks = 0; // RT_CALL_FIRST_MARK and those behind it
};

struct Node {
    enum Kind : uint8_t {
        Literal,
        // Places; `number` is the variable's or field's.
        Local,
        ByReference, // a parameter
        Shared,
        Global, // of another group
        Field,  // object
        Item,   // array, subscripts

        Property,  // object, first arguments of its accessors; only the checker has these, and makes calls of
                   // them
        Reference, // place; in a bundle
        Self,      // `number` parents up
        Target,    // the value that the target of an update has
        Conversion,
        Operation, // on operands of one type
        Intrinsic,
        Call,
        List,
        Create,
        CreateUsing,

        // Statements.
        Assignment, // place, value
        Update,     // place, value with a Target as its leftmost operand
        InPlace,    // place and, unless `opcode` counts by one, operand
    };
    Kind kind = Literal;
    Type type = {};
    Position at = {};
    std::vector<Node> operands = {};
    Constant value = {};
    uint32_t number = 0;
    Text name = {};
    RT_OPCODE opcode = SM_NOOP;
    std::shared_ptr<const Callee> callee = {};
    std::vector<Text> accessors = {};
    const char16_t* unwritable = nullptr; // why a place is
    bool undecided = false; // an enumerated value that may still become that of another enumeration
    Effects effects = {};

    bool is_place() const { return kind >= Local && kind <= Item; }
    bool is_null() const { return kind == Literal && value.is_null(); }

    Node& add(Node operand) {
        effects |= operand.effects;
        operands.push_back(std::move(operand));
        return *this;
    }
};

template <class... Operands>
Node make_node(Node::Kind kind, Type type, Position at, Operands&&... operands) {
    Node node = {kind, std::move(type), at};
    (node.add(std::forward<Operands>(operands)), ...);
    return node;
}

inline Node make_literal(Constant value, Type type, Position at) {
    return {Node::Literal, std::move(type), at, {}, std::move(value)};
}
inline Node make_literal(Constant value, Position at) {
    const uint16_t type = value.type;
    return make_literal(std::move(value), {type}, at);
}

// The opcode SM_<stem>_<type>, where there is one.
std::optional<RT_OPCODE> find_opcode(std::string_view stem, const Type& type);
std::string_view opcode_suffix(const Type& type);

} // namespace cm
