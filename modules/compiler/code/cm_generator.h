// Code for checked expressions and assignments.
//
// A value on the stack is either a temporary, whose data the code must hand over or free, or borrowed from a
// variable or a constant. A borrowed one is copied when something computed above it could change its
// variable.
#pragma once

#include "compiler/checking/cm_locals.h"
#include "compiler/code/cm_code.h"

namespace cm {

class Generator {
public:
    Generator(Unit& unit, Code& code, Locals& locals) : unit_(unit), code_(code), locals_(locals) {}

    void push(const Node& value);
    void push_owned(const Node& value);     // with data, or a structure, of its own
    bool push_reference(const Node& place); // true: the packet is new, and the caller's to free
    void perform(const Node& statement);    // an assignment, or a value that nobody wants

    // Computes the value into a hidden variable, until that is released.
    Node hold(const Node& value);
    void release(Node variable);

private:
    enum Mode : uint16_t { DIRECT = 0, THROUGH_PACKET = 1, THROUGH_OWN_PACKET = 2 };
    enum class Use { Value, Target, Reference };

    bool push_lent(const Node& value, Effects later); // true: it is a temporary
    void copy(const Type& type, uint16_t depth);
    void push_literal(const Node& literal);
    void push_variable(const Node& variable, Use use);
    void push_field_name(const Node& field, bool grow);
    void push_place(const Node& place, bool grow);
    void push_item(const Node& item, bool grow, RT_OPCODE fetch);
    void push_position(const Type& array, std::span<const Node> subscripts);
    Mode push_target(const Node& place);

    void push_conversion(const Node& conversion);
    void convert(const Type& from, const Type& to, uint16_t depth, bool temporary);
    void reshape(const Type& from, const Type& to);
    void push_bounds(const Type& array);
    void push_operation(const Node& operation);
    bool insert_target_value(const Node& left);
    void compare_arrays(const Node& comparison);
    void push_intrinsic(const Node& intrinsic);
    void push_list(const Node& list);
    void push_creation(const Node& creation);
    void push_call(const Node& call);
    Wide push_bundle(const Node& list);
    void emit_call(const Callee& callee, const Type& result);

    void assign(const Node& place, const Node& value);
    bool perform_with_held_operand(const Node& statement);

    Unit& unit_;
    Code& code_;
    Locals& locals_;
};

} // namespace cm
