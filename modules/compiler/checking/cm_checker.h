// The checker: from what a script says to what it means, as seen from one class and one routine. Every
// function throws the first mistake that it meets.
#pragma once

#include "compiler/checking/cm_locals.h"
#include "compiler/syntax/cm_syntax.h"
#include "engine/operators/otoperandtype.h"

namespace cm {

constexpr int64_t MOST_EXACT_REAL = int64_t{1} << 53; // A double holds all whole numbers up to this one.

class Checker {
public:
    // Outside routines there are no locals, and outside classes `self` is void.
    Checker(Unit& unit, Type self, Locals* locals);

    // --- Names and types (cm_check_name.cpp) ---

    Type type(const TypeName& name);
    Type type(const Variable& variable);
    Node value(const Expression& expression);
    Node value(const Expression& expression, const Type& wanted) {
        return convert(operand(expression), wanted);
    }
    Node operand(const Expression& expression); // a value that what it meets may still decide
    Node constant(const Expression& expression, const Type& wanted); // a literal, or a list of them
    int32_t whole_constant(const Expression& expression, int32_t least, int32_t most);
    Node target(const Expression& expression); // of an assignment
    Node read(Node place);
    std::optional<Node> find_name(const Expression& name);
    Node instance_of(const Expression& expression, const Type& wanted);

    // --- Conversions, operators and assignments (cm_check_operator.cpp) ---

    Node convert(Node from, const Type& to);
    Node binary(Operator op, Node left, Node right, Position at);
    Node assignment(Node target, Node value);
    Node update(Node target, Operator op, std::optional<Node> operand); // without one by 1

    // --- Calls (cm_check_call.cpp) ---

    Node call_statement(const Expression& call);
    Node ancestor_script(const Text& ancestor, const Text& event, std::vector<Node> arguments, Position at);

private:
    struct Request {
        Text name;
        Position at;
        CallStyle style = {};
        std::vector<Node> arguments = {};
        std::vector<bool> marked = {}; // with "ref"
        uint32_t status = OB_NAME_UNKNOWN;
        std::vector<Type> searched = {}; // in vain
        TextView spelling = {};
        bool wants_result = true;
        bool adapts = false; // undecided values and lists count as what each overload expects
    };

    template <class... Parts>
    [[noreturn]] void unknown(const Text& name, Position at, const Parts&... parts);
    [[noreturn]] void mismatch(const Node& found, TextView expected, TextView hint = {});

    Node expression(const Expression& expression); // also a property, a place that is only written, or void
    Node enumerated(const Expression& name);
    void decide(Node& value, const Type& wanted);
    void warn_of_wrapping(const Node& written, const Constant& stored);
    void require_known(const Node& value);
    Node self(uint32_t parents_up, Position at);
    std::optional<Node> find_field(Node object, const Text& name, Position at);
    Node variable(const Member& member, const Text& name, Position at);
    Node member(const Expression& member);
    Node item(const Expression& index);
    Node list(const Expression& list);
    Node create(const Expression& create);

    bool converts(const Type& from, const Type& to) const;
    Node convert_list(Node list, const Type& to);
    Node unary(Operator op, Node operand, Position at);
    std::optional<Type> operand_type(Operator op, const Node& left, const Node& right) const;

    Node call(const Expression& call, bool wants_result = true);
    Node resolve(std::optional<Node> object, Request& request, const std::optional<Text>& scope);
    void meet_types_of(const Type& type, const Text& routine);
    std::optional<Node> free_call(Request& request, const std::optional<Text>& scope);
    std::optional<Node> member_call(Node& object, Request& request); // takes the object when it succeeds
    Node accessor_call(Node property, Accessor accessor, std::vector<Node> arguments);
    std::optional<Type> find_ancestor(const Text& name);
    std::optional<Node> ancestor_call(const Type& ancestor, Request& request);
    std::optional<Prototype> search(const Type& type, Request& request, OB_RELATION relation);
    std::optional<Prototype> search(const Type& type, Request& request, OB_RELATION relation,
                                    std::span<const Parameter> expected);
    bool fits(const Node& argument, const Type& expected);
    TextView hint_for(const std::vector<Node>& arguments, const Prototype& routine);
    Node bind(Callee callee, const Prototype& prototype, std::optional<Node> object, Request& request);
    bool awaits_value(const Prototype& chosen, const Request& request);
    Node bind_dynamic(Node object, Request& request);
    [[noreturn]] void refuse(const Request& request, const Node* object = nullptr);

    // --- Members that only the object knows (cm_check_open.cpp) ---

    std::optional<Type> open_root(const Type& type);
    Node owner(const Expression& before_dot);
    Node open_property(Node object, const Expression& member);
    Node open_item(Node property, const Expression& index);
    Node open_call(Node object, Request& request);

    // --- Built-in functions that have opcodes (cm_check_intrinsic.cpp) ---

    std::optional<Node> intrinsic(Request& request);
    std::optional<Node> array_bound(Request& request);
    std::optional<Node> numeric_intrinsic(Request& request);
    std::optional<Node> new_blob(Request& request);

    Unit& unit_;
    const Type self_;
    Locals* const locals_;
    const bool has_instance_;
};

// A name is reported once in a routine, and not at all when its declaration was.
template <class... Parts>
void Checker::unknown(const Text& name, Position at, const Parts&... parts) {
    if (unit_.is_doubtful(name) || (locals_ && locals_->is_doubtful(name)))
        fail_silently();
    if (locals_)
        locals_->doubt(name);
    fail_unknown(name, at, parts...);
}

Node make_call(Callee callee, Type result, Position at, std::optional<Node> object,
               std::vector<Node> arguments);
bool is_variable(const Node& node);
const Node* find_unknown(const Node& value); // an enumerated one without a type; also within a list
bool is_whole_number(const Node& node);      // an integer, or a decimal that was one a moment ago
// What to tell who forgets to convert a value: "; ...", or nothing where no function would help.
TextView conversion_hint(const Node& value, const Type& to);
Node as_whole_number(Node number); // such a decimal as the integer; all else as it is
// In which the operator computes numbers of these types.
Type number_type(OT_OPERATOR op, const Type& left, const Type& right);

// The type in which a built-in function takes an argument. Some read more types than their parameter's, and
// the conversion would lose the value.
Type taken_type(TextView built_in, const Type& parameter, const Type& argument);

} // namespace cm
