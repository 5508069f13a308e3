// The value of an expression in a row.
#include "classes/types/obancest.h"
#include "engine/calls/fncall.h"
#include "engine/calls/rtroutine.h"
#include "numbers/classes.h"
#include "rbe/definition/rbe_expression.h"
#include "rbe/object/rbe_items.h"

namespace rbe {
namespace {

using Result = std::optional<Value>;

// --- Global functions --------------------------------------------------------------------------------------

// The cell borrows the value, which is made ready for that.
OBDATA cell_for(Value& value) {
    // The node points into the value itself, so the value must stay where it is, unchanged, until
    // the call is over.
    const auto lend = [](const void* data, OB_VALUE_TYPE type) {
        return ob_node(data, OB_NEW_POINTER | OB_BORROWED, type);
    };
    const RbType type = type_of(value);
    // A Long within 32 bits travels in the node; a larger one, such as 3000000000, is lent below
    // as OB_LONGLONG.
    if (type == RbType::Long && std::in_range<int32_t>(std::get<int64_t>(value))) {
        // Going through uint32_t leaves the upper half of the word clear: -1 becomes 0xFFFFFFFF,
        // not 64 set bits.
        const uint64_t word = static_cast<uint32_t>(std::get<int64_t>(value));
        return ob_node(word, ob_with_storage(OB_DEFINED, ob_type_info(OB_LONG).storage), OB_LONG);
    }
    // The double replaces the float in the value, so the switch below asks for the type again and
    // finds Number.
    if (type == RbType::Real)
        value = double{std::get<float>(value)};
    if (auto* moment = std::get_if<ShrDateTime>(&value)) {
        *moment = unmarked(*moment);
        return lend(moment, type == RbType::Date ? OB_DATE : type == RbType::Time ? OB_TIME : OB_DATETIME);
    }
    switch (type_of(value)) {
    case RbType::String: return lend(std::get<Text>(value).c_str(), OB_STRING);
    case RbType::Long: return lend(&std::get<int64_t>(value), OB_LONGLONG);
    case RbType::Number: return lend(&std::get<double>(value), OB_DOUBLE);
    case RbType::Decimal: return lend(&std::get<ShrDecimal>(value), OB_DEC);
    default: return ob_node(uint64_t{0}, OB_NEW_POINTER | OB_NULL, OB_ANY);
    }
}

OB_CLASS_KEY find_global(COB_THIS* ctx, const Text& name) {
    uint16_t group;
    return ob_global_reference_of_class(ctx, name.c_str(), &group, classes::function_object);
}

// Gives nothing if the function isn't found, doesn't run or leaves no return value.
Result call_global(COB_THIS* ctx, const Text& name, std::span<Value> arguments) {
    const OB_CLASS_KEY key = find_global(ctx, name);
    if (ob_key_type(key) == OB_NO_CLASS)
        return std::nullopt;
    std::vector<OBDATA> cells;
    for (Value& argument : arguments)
        cells.push_back(cell_for(argument));
    const RT_CALL call = {key, nullptr};
    if (rtRoutineExecByName(ctx, name.c_str(), &call, cells.data(), cells.size(), false, true) != RT_RAN)
        return std::nullopt;
    // The value is read out before rtReturnValFree gives up the slot it stands in.
    const OB_VALUE_SLOT* returned = rtReturnValGet(ctx);
    Result result = returned ? value_of(FnValue(ctx, &returned->node)) : std::nullopt;
    rtReturnValFree(ctx);
    return result;
}

// --- Trees -------------------------------------------------------------------------------------------------

// Takes the values of a sum or its like one by one. Nulls don't count.
class Total {
public:
    explicit Total(Node::Kind kind) : kind_(kind) {}

    // False means that the whole total fails. A sum or an average takes numbers only: plus would
    // join texts, but the check at the end refuses the first one already.
    bool add(Value value) {
        static const Function* const plus = find_function(u"+");
        if (is_null(value))
            return true;
        if (count_++ == 0 || kind_ == Node::Count) {
            so_far_ = std::move(value);
        } else if (kind_ == Node::Min || kind_ == Node::Max) {
            // Max takes 7 after 3, as compare is positive; Min turns the sign round and keeps 3.
            // Where compare gives nothing, the earlier value stays.
            if (compare(value, so_far_).value_or(0) * (kind_ == Node::Min ? -1 : 1) > 0)
                so_far_ = std::move(value);
        } else {
            const Value both[] = {std::move(so_far_), std::move(value)};
            so_far_ = plus->apply(std::span(both)).value_or(Value());
        }
        return kind_ == Node::Min || kind_ == Node::Max || kind_ == Node::Count ||
               rb_is_number(type_of(so_far_));
    }

    Value result() const {
        // No values give 0 for a count or a sum, but null for the others. An average of 1 and 2
        // divides 3 by 2 and becomes the decimal 1.5.
        if (kind_ == Node::Count || (kind_ == Node::Sum && count_ == 0))
            return count_;
        const Value both[] = {so_far_, count_};
        return kind_ == Node::Average ? find_function(u"/")->apply(std::span(both)).value_or(Value())
                                      : so_far_;
    }

private:
    Node::Kind kind_;
    int64_t count_ = 0;
    Value so_far_;
};

// Walks a tree recursively. An empty Result is a failure and ends the evaluation of whatever
// encloses it, whereas a null Value is an ordinary result that operators may still use.
class Evaluator {
public:
    Evaluator(Object& object, const Scope& scope) : object_(object), scope_(scope) {}

    Result of(const Node& node) {
        switch (node.kind) {
        case Node::Literal: return node.value;
        case Node::Item: return item(node.number);
        case Node::Parameter: return parameter(node.number);
        case Node::RowNumber: return int64_t{scope_.row};
        case Node::And: return until(node, false);
        case Node::Or: return until(node, true);
        case Node::If: return choose(node);
        case Node::Call:
        case Node::Global: return call(node);
        default: return total(node);
        }
    }

private:
    Result item(RbColumn number) {
        // The index is unsigned: with first_proposed 3 and two values, 3 and 4 give 0 and 1, while
        // 2 wraps to a huge index and is read from the row.
        if (const size_t index = number - scope_.first_proposed; index < scope_.proposed.size())
            return scope_.proposed[index];
        return item_value(object_, scope_.row, number, scope_.buffer);
    }

    Value parameter(size_t index) const {
        return index < object_.parameters.size() ? object_.parameters[index] : Value();
    }

    // deciding is the truth that settles the matter: false for And, true for Or. Operands after
    // that aren't evaluated, so their global functions don't run. A null counts as false, and the
    // result is 0 or 1 unless an operand fails first.
    Result until(const Node& node, bool deciding) {
        for (const Node& operand : node.operands) {
            const Result value = of(operand);
            if (!value || is_true(*value) == deciding)
                return value ? Result(int64_t{deciding}) : std::nullopt;
        }
        return int64_t{!deciding};
    }

    Result choose(const Node& node) {
        const Result condition = of(node.operands[0]);
        return condition ? of(node.operands[is_true(*condition) ? 1 : 2]) : std::nullopt;
    }

    Result call(const Node& node) {
        std::array<Value, 2> few; // Operators need no block of memory.
        std::vector<Value> many(node.operands.size() > few.size() ? node.operands.size() : 0);
        const std::span<Value> arguments(many.empty() ? few.data() : many.data(), node.operands.size());
        for (size_t index = 0; index < arguments.size(); ++index) {
            Result value = of(node.operands[index]);
            if (!value)
                return std::nullopt;
            arguments[index] = std::move(*value);
        }
        if (node.kind == Node::Call) {
            const bool is_void = !node.function->takes_nulls && std::ranges::any_of(arguments, is_null);
            return is_void ? Value() : node.function->apply(arguments);
        }
        // Asked after the arguments are evaluated, since one of them may itself have called a
        // global function.
        if (object_.definition().is_foreign || !object_.can_go_on())
            return std::nullopt;
        return call_global(object_.ctx, std::get<Text>(node.value), arguments);
    }

    Result total(const Node& node) {
        Total total(node.kind);
        const auto add = [&](int32_t row) {
            // Inside a sum only the row is handed on: proposed values, the buffer and the level
            // fall back to their defaults.
            const Scope inner = {row};
            Result value = Evaluator(object_, inner).of(node.operands[0]);
            return value && total.add(std::move(*value));
        };
        if (!scope_.rows.empty())
            return std::ranges::all_of(scope_.rows, add) ? Result(total.result()) : std::nullopt;

        const RowRange range = object_.group_of(scope_.row, scope_.level);
        const std::tuple key(&node, range.first, range.last);
        // The rows of a group share one key, so 1000 rows that show their sum cost 1000 additions,
        // not a million. The key holds the node's address, so the tree must stay in place.
        if (const auto known = object_.totals.find(key); known != object_.totals.end())
            return known->second;
        const Object::Stamp before = object_.stamp();
        for (int32_t row = range.first; row <= range.last; ++row) {
            if (!add(row))
                return std::nullopt;
        }
        // A global function in the operand may have changed the object; such a total is returned
        // but not kept.
        if (object_.stamp() == before)
            object_.totals[key] = total.result();
        return total.result();
    }

    Object& object_;
    const Scope& scope_;
};

} // namespace

// Needs the definition compiled already, as entries_used reads its trees.
void check_functions(COB_THIS* ctx, const Definition& changed, const std::vector<Text>& used_before) {
    constexpr TextView KIND = u".fun";
    for (const Text& entry : entries_used(changed)) {
        if (!entry.ends_with(KIND) || std::ranges::count(used_before, entry))
            continue;
        if (changed.is_foreign)
            throw Mistake{u"a definition from elsewhere calls no functions"};
        const Text name = entry.substr(0, entry.size() - KIND.size());
        if (ob_key_type(find_global(ctx, name)) == OB_NO_CLASS)
            throw Mistake{u"there is no function \"" + name + u"\""};
    }
}

std::optional<Value> evaluate(Object& object, const Expression& expression, const Scope& scope) {
    // An expression without a tree gives null, which is not the failure of an empty Result.
    return expression ? Evaluator(object, scope).of(*expression.tree) : Value();
}

} // namespace rbe
