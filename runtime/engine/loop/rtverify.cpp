// The verifier follows every path through a block with a stack of what it knows about the slots.
#include "engine/loop/rtverify.h"

#include "core/values/otcells.h"
#include "engine/instructions/rtopcodes.h"
#include "engine/loop/rtsignature.h"

#include <algorithm>
#include <map>

namespace {

using enum RT_FAMILY;
using enum RT_ROLE;

// Jump targets are single 16-bit words and may name the end of the code itself, so the size has to
// fit in such a word too. Sizes are in bytes and even.
constexpr uint32_t MAX_CODE_SIZE = 0xFFFE;
constexpr uint32_t MAX_DEPTH_AT_TARGET = 256; // no compiler needs more, and each target keeps a copy
constexpr uint32_t MAX_EMBEDDED = 63;
// Larger than any accepted code size, so it can't be mistaken for the place of an instruction.
constexpr uint32_t NONE = 0xFFFFFFFF;

struct Slot {
    RT_ROLE role = Value;
    RT_FAMILY family = Unknown;
    RT_FAMILY element = Unknown; // of an array

    bool operator==(const Slot&) const = default;
    // Not knowing counts as fitting on either side: an Unknown slot passes where a Decimal is
    // wanted, so a pass doesn't prove the family.
    bool fits(RT_FAMILY wanted) const { return wanted == Unknown || family == Unknown || family == wanted; }
};

// Try statements are named by the place of their SM_PUSH_TRY, subroutines by that of their first instruction.
struct Scope {
    uint32_t statement = NONE;
    uint32_t subroutine = NONE;

    bool operator==(const Scope&) const = default;
};

// The slots are those of the current subroutine alone, as a subroutine starts with none.
// `embedded` counts the SM_ENTER_EMBEDDED still open and is zero in a state kept for a target.
struct State {
    std::vector<Slot> slots;
    Scope scope;
    uint8_t embedded = 0;
};

// A try statement or a subroutine.
struct Construct {
    Scope outer;
    uint32_t depth = 0;     // at which it is entered; of a subroutine the greatest
    uint32_t max_stack = 0; // of a subroutine's own slots
};

RT_FAMILY family_of(uint16_t type, uint16_t flags) {
    switch (type) {
    case OB_DOUBLE: return Double;
    case OB_DEC: return Decimal;
    case OB_LONGLONG: return LongLong;
    case OB_STRING: return Text;
    case OB_BINARY: return Blob;
    case OB_DATE:
    case OB_TIME:
    case OB_DATETIME: return Moment;
    case OB_ANY:
    case OB_CURSOR:
    case OB_PROC: return Unknown;
    default: return ob_is_class_type(type) && ob_subkind(flags) != OB_CLASS_ENUM ? Object : Word;
    }
}

// Whether elements of that type can have those flags.
bool describe_elements(uint16_t type, uint16_t flags) {
    // A known family has to agree with the storage: Word elements may not be kept as pointers, and
    // elements of the other known families must be. Unknown elements may be either.
    const RT_FAMILY family = family_of(type, flags);
    return !(flags & (OB_REFERENCE | OB_BORROWED)) && (type < OB_VALUE_TYPES || ob_names_class(type)) &&
           (family == Unknown || (family == Word) != (ob_storage(flags) == OB_KIND_POINTER));
}

// Works from a list of targets. follow() takes one off and runs straight on from its known state,
// reach() merges what arrives at a target and lists it again if that taught something new. Code
// that no path reaches is only checked for whole instructions and valid targets.
class Verifier {
public:
    Verifier(const OB_PCODE_BLOCK* block, const LookSymTable* variables)
        : block_(block), variables_(variables) {}

    // This ends because a merge can only lose knowledge: a slot known at a target becomes unknown
    // at most once, so a target with 3 slots is followed at most 4 times.
    std::optional<RT_VERIFIED> verify() {
        if (!find_instructions() || !reach(0, {}))
            return std::nullopt;
        while (!waiting_.empty()) {
            const uint32_t pc = waiting_.back();
            waiting_.pop_back();
            if (!follow(pc))
                return std::nullopt;
        }
        // Only now are the depths and stack needs of the subroutines final, since a later path
        // could still have raised them.
        add_subroutines_room();
        return std::move(result_);
    }

private:
    // --- Paths ---------------------------------------------------------------------------------------------

    const uint16_t* instruction(uint32_t pc) const { return block_->code + pc / 2; }
    // Places are byte offsets while code is read in 16-bit words: an instruction at 10 with two
    // arguments is followed by one at 10 + 2 + 4 = 16.
    uint32_t next(uint32_t pc) const { return pc + 2 + 2 * rt_semfun_args_index(*instruction(pc)); }
    RT_PLACE& place(uint32_t pc) { return result_.places[pc / 2]; }

    bool find_instructions() {
        const uint32_t end = block_->code_size;
        if (end > MAX_CODE_SIZE || end % 2)
            return false;
        // One place more than there are words, because the end of the code can be reached and
        // jumped to like an instruction. An empty block therefore passes.
        result_.places.resize(end / 2 + 1);
        std::vector<bool> begins(end + 1);
        std::vector<uint16_t> targets = {0};
        for (uint32_t pc = 0; pc < end; pc = next(pc)) {
            const uint16_t* word = instruction(pc);
            // The opcode is checked first, since next() looks up its argument count. Testing
            // next() against the end keeps an instruction's arguments from being read beyond the
            // code.
            if (word[0] >= RT_OPCODES || next(pc) > end)
                return false;
            begins[pc] = true;
            // The arguments of these instructions are targets throughout, so they are collected up
            // to the next instruction: one for a jump, two for SM_PUSH_TRY.
            if (word[0] == SM_JUMP || word[0] == SM_JUMPTRUE || word[0] == SM_JUMPFALSE ||
                word[0] == SM_GOSUB || word[0] == SM_PUSH_TRY)
                targets.insert(targets.end(), word + 1, instruction(next(pc)));
        }
        begins[end] = true;
        // This waits until the walk is over because a forward target can't be judged before its
        // instruction has been found. A target amid another's arguments is refused.
        for (const uint16_t target : targets) {
            if (target > end || !begins[target])
                return false;
            place(target).is_target = true;
        }
        return true;
    }

    // Where paths meet, what they don't agree on about a value is unknown.
    bool reach(uint32_t pc, const State& state) {
        // No target may lie in an embedded stretch, which is why the merge below needn't compare
        // that count.
        if (state.slots.size() > MAX_DEPTH_AT_TARGET || state.embedded)
            return false;
        const auto [entry, is_new] = states_.try_emplace(pc, state);
        State& known = entry->second;
        // Depths have to agree everywhere, scopes everywhere but at the end of the code, where
        // paths may arrive from different statements.
        if (known.slots.size() != state.slots.size() ||
            (known.scope != state.scope && pc != block_->code_size))
            return false;
        bool changed = is_new;
        for (size_t i = 0; i < state.slots.size(); ++i) {
            // `one` is a reference but `other` is a copy, which is needed to see below whether the
            // known slot has changed.
            const Slot &one = state.slots[i], other = known.slots[i];
            if (one.role != other.role)
                return false;
            // Only the role survives a disagreement. An Array of Text meeting an Array of Word
            // becomes a value of unknown family, not an array of unknown elements.
            if (one != other)
                known.slots[i] = {one.role};
            changed |= known.slots[i] != other;
        }
        if (changed)
            waiting_.push_back(pc);
        return true;
    }

    // Up to the next target, or to where the path ends.
    bool follow(uint32_t pc) {
        // A copy, so that working on the slots leaves the state kept for the target as it is.
        state_ = states_.at(pc);
        for (;;) {
            place(pc).is_reached = true;
            place(pc).depth = static_cast<uint16_t>(depth());
            place(pc).embedded = state_.embedded & MAX_EMBEDDED;
            if (pc == block_->code_size)
                return !state_.embedded;
            const uint16_t* word = instruction(pc);
            // The slots come first, so a target receives them as the instruction leaves them, and
            // SM_PUSH_TRY records the depth after its own effect.
            if (!work_on_slots(word) || !branch(pc, word))
                return false;
            // A subroutine's slots are counted from zero, so its need is kept apart until
            // add_subroutines_room() adds what lies beneath.
            uint32_t& most =
                in_subroutine() ? subroutines_[state_.scope.subroutine].max_stack : result_.max_stack;
            most = std::max(most, depth());
            if (ends_path(word[0]))
                return !state_.embedded;
            pc = next(pc);
            // The path stops here even if it could run on, so that the target is followed only
            // with the merged knowledge.
            if (place(pc).is_target)
                return reach(pc, state_);
        }
    }

    // SM_RETURN_SUB outside a subroutine doesn't end the path, which goes on with the next
    // instruction. A Refused instruction does end it, without failing the block.
    bool ends_path(uint16_t opcode) const {
        return opcode == SM_JUMP || opcode == SM_RETURN || opcode == SM_THROW_EXCEPTION ||
               (opcode == SM_RETURN_SUB && in_subroutine()) || rt_signature(opcode).form == RT_FORM::Refused;
    }

    bool in_subroutine() const { return state_.scope.subroutine != NONE; }

    // The innermost try statement, unless that lies outside the subroutine.
    const Construct* own_statement() const {
        const auto found = statements_.find(state_.scope.statement);
        const bool is_own =
            found != statements_.end() && found->second.outer.subroutine == state_.scope.subroutine;
        return is_own ? &found->second : nullptr;
    }

    bool branch(uint32_t pc, const uint16_t* word) {
        Scope& scope = state_.scope;
        switch (word[0]) {
        case SM_JUMP:
        case SM_JUMPTRUE:
        case SM_JUMPFALSE: return reach(word[1], state_);
        case SM_PUSH_TRY:
            // Following this place again stores the same values, since paths that meet must agree
            // in depth and scope.
            statements_[pc] = {scope, depth()};
            scope.statement = pc;
            return reach(word[1], state_) && reach(word[2], state_);
        case SM_POP_TRY:
            if (!own_statement())
                return false;
            scope = own_statement()->outer;
            return true;
        case SM_GOSUB: {
            // The first call fixes the scope that later calls must share. Recursion is thereby
            // refused: a call from inside the subroutine has another scope than the one that first
            // entered it.
            Construct& called = subroutines_.try_emplace(word[1], Construct{scope}).first->second;
            called.depth = std::max(called.depth, depth());
            return called.outer == scope && reach(word[1], {{}, {scope.statement, word[1]}, state_.embedded});
        }
        // A subroutine must leave no slots of its own and no try statement open.
        case SM_RETURN_SUB: return !in_subroutine() || (depth() == 0 && !own_statement());
        // The old count is compared, so the 63rd level is accepted and the 64th refused.
        case SM_ENTER_EMBEDDED: result_.changes_group = true; return state_.embedded++ < MAX_EMBEDDED;
        case SM_EXIT_EMBEDDED: return state_.embedded-- > 0;
        default: return true;
        }
    }

    // Adds the depths at the calls, outward to the block. If A needs 5 and is called at depth 3,
    // and calls B, which needs 4, at depth 2, then B takes 4 + 2 + 3 = 9 and A 8. The chain ends
    // because recursion was refused.
    void add_subroutines_room() {
        for (const auto& [entry, subroutine] : subroutines_) {
            uint32_t needed = subroutine.max_stack;
            for (uint32_t at = entry; at != NONE; at = subroutines_.at(at).outer.subroutine)
                needed += subroutines_.at(at).depth;
            result_.max_stack = std::max(result_.max_stack, needed);
        }
    }

    // --- Slots ---------------------------------------------------------------------------------------------

    uint32_t depth() const { return static_cast<uint32_t>(state_.slots.size()); }
    // Slots from before the innermost try statement of this subroutine are out of reach: entered
    // at depth 3 and now at 5, two may be used but not three.
    bool has(uint32_t count) const {
        return count + (own_statement() ? own_statement()->depth : 0) <= depth();
    }
    // The top slot is 1. Callers must have checked has(), and 0 would lie past the end.
    Slot& slot(uint32_t below_top) { return state_.slots[depth() - below_top]; }
    // A zero can come straight from an instruction's argument. It would pass has(), so it is
    // refused separately.
    bool is(uint32_t below_top, RT_ROLE role, RT_FAMILY family = Unknown) {
        return below_top && has(below_top) && slot(below_top).role == role && slot(below_top).fits(family);
    }
    bool are_values(uint32_t count, RT_FAMILY family) {
        for (uint32_t below_top = 1; below_top <= count; ++below_top) {
            if (!is(below_top, Value, family))
                return false;
        }
        return true;
    }
    // Arguments lie below the `above` topmost slots.
    bool are_arguments(uint32_t count, uint32_t above = 0) {
        for (uint32_t below_top = above + 1; below_top <= above + count; ++below_top) {
            if (!is(below_top, Value) && !is(below_top, Packet) && !is(below_top, Bundle))
                return false;
        }
        return true;
    }

    bool pop(uint32_t count) {
        if (!has(count))
            return false;
        state_.slots.resize(depth() - count);
        return true;
    }
    // Returns true so that it can stand in a chain of conditions. Depth is limited in reach(), not
    // here.
    bool push(Slot pushed = {}) {
        state_.slots.push_back(pushed);
        return true;
    }

    bool work_on_slots(const uint16_t* word) {
        switch (word[0]) {
        case SM_POP: return pop(1);
        // This and the next few cases take two slots and leave one unknown value. They differ in
        // which of the two has to be a Value.
        case SM_POP_POP: return pop(2) && push();
        case SM_POP_FREE: return is(2, Value) && pop(2) && push();
        case SM_FREE_POP: return is(1, Value) && pop(2) && push();
        case SM_FREE_FREE: return are_values(2, Unknown) && pop(2) && push();
        case SM_PUSH_CONST_ENUM: return ob_is_class_type(word[2]) && push({Value, Word});
        case SM_POP_N_TIMES: return pop(word[1]) && push();
        case SM_FREE_REF_PAK_N: return is(word[1], Packet);
        case SM_FREE_INV_METH_ARGS: return is(word[1], Bundle) || work_by_signature(word);
        case SM_CATCH_EXCEPTION: return is(1, Packet) && pop(1) && push({Value, Word});
        case SM_DUP_STACKED_LVALUE: return insert_target_value();
        case SM_ARRAY_BOUND_INFO: return push({Value, Word}) && push({Value, Word});
        case SM_CAT_STRING:
        // Nothing is popped here: the operands stay, as do the arguments in the call cases below.
        case SM_CAT_BINARY: return are_values(2, rt_signature(word[0]).takes);
        case SM_EVENTCALL: return are_arguments(word[2]);
        case SM_DOTFUNCCALL:
        case SM_DOTFUNCCALL_DOUBLE:
        case SM_DOTFUNCCALL_DEC:
        case SM_DOTFUNCCALL_LONGLONG:
        // The object lies just beneath the arguments, so with none it is the top slot.
        case SM_DOTFUNCCALL_ANY: return are_arguments(word[3]) && is(word[3] + 1u, Value, Object);
        case SM_CLASS_CALL:
        case SM_CLASS_CALL_DOUBLE:
        case SM_CLASS_CALL_DEC:
        case SM_CLASS_CALL_LONGLONG:
        case SM_CLASS_CALL_ANY: return is(1, Class) && are_arguments(word[2], 1) && pop(1);
        case SM_BUILD_UNBOUNDED_ARRAYLIST:
            if (is_bundle(word))
                return describe_elements(word[1], word[2]) && are_arguments(word[3]) && pop(word[3]) &&
                       push({Bundle, Array});
            [[fallthrough]];
        case SM_BUILD_BOUNDED_ARRAYLIST:
            return describe_elements(word[1], word[2]) && work_by_signature(word);
        case SM_DOT_LV: return word[1] ? work_by_signature(word) : are_values(2, Unknown) && pop(2);
        case SM_CNV_STRING_TO_BOUNDED_CHARARRAY: return word[1] > 2 && work_by_signature(word) && pop(2);
        default: return work_by_signature(word);
        }
    }

    bool is_bundle(const uint16_t* word) {
        // The count must be nonzero and present before slot() is used to form the range, which
        // runs from the lowest argument to the top. A single Packet among them makes a bundle.
        return word[1] == OB_ANY && word[3] && has(word[3]) &&
               std::any_of(&slot(word[3]), &slot(1) + 1, [](const Slot& one) { return one.role == Packet; });
    }

    bool work_by_signature(const uint16_t* word) {
        const RT_SIGNATURE& signature = rt_signature(word[0]);
        // The number of slots the instruction loses on balance. A Computes form also gives a
        // result, so it takes one more: an effect of -1 means two operands popped and one value
        // pushed.
        const auto lost = static_cast<uint32_t>(-rt_true_stack_effect(word));
        switch (signature.form) {
        case RT_FORM::Computes:
            return are_values(lost + 1, signature.takes) && pop(lost + 1) &&
                   push({signature.role, signature.gives});
        case RT_FORM::Consumes: return are_values(lost, signature.takes) && pop(lost);
        case RT_FORM::Changes: return change(word[1], signature);
        case RT_FORM::Stores:
            // The target lies beneath the values to be stored. If nothing is lost, is() refuses
            // the zero before `lost - 1` can wrap around.
            return word[1] <= 2 && is(lost, word[1] ? Packet : LValue, signature.takes) &&
                   are_values(lost - 1, word[0] == SM_ASSIGN_ARRAY ? Unknown : signature.takes) && pop(lost);
        case RT_FORM::Local: return push_local(word[1], signature);
        case RT_FORM::Variable:
            return push({word[0] == SM_PUSH_LOCAL_ARGREF_LV ? Packet : signature.role, signature.gives});
        case RT_FORM::Indexes: {
            if (!is(1, Value) || !is(2, Value, Array))
                return false;
            // Read before the pop, which removes the array. If the array's family is unknown, so
            // is the element's.
            const Slot element = {Value, slot(2).element};
            return pop(2) && push_cell(element, signature);
        }
        case RT_FORM::Queries: return are_arguments(lost) && pop(lost);
        case RT_FORM::Refused: return true;
        }
        return false;
    }

    bool change(uint32_t below_top, const RT_SIGNATURE& signature) {
        if (!is(below_top, Value, signature.takes))
            return false;
        // What was known about array elements is dropped along with the old family.
        slot(below_top) = {Value, signature.gives};
        return true;
    }

    bool push_cell(Slot cell, const RT_SIGNATURE& signature) {
        // A typed read needs a cell that fits and yields the instruction's own family, even if the
        // cell's was unknown. Otherwise the cell's knowledge passes through under the signature's
        // role.
        if (signature.role == Value && !signature.is_plain)
            return cell.fits(signature.gives) && push({Value, signature.gives});
        cell.role = signature.role;
        return push(cell);
    }

    bool push_local(uint32_t id, const RT_SIGNATURE& signature) {
        // Without a table nothing is known of the variable, and it isn't counted in `locals`.
        if (!variables_)
            return push_cell({}, signature);
        const OB_LOOKUP_ENTRY* variable = ob_looksym_entry(variables_, id);
        if (!variable)
            return false;
        // Ids start at zero, so using id 4 means that 5 locals are needed.
        result_.locals = std::max(result_.locals, id + 1);
        const OBDATA& cell = variable->node;
        // What such a variable holds now proves nothing for later, so its present type and even
        // its being an array are ignored.
        const bool is_any = cell.declared == OB_DECLARED_ANY;
        if (cell.is_packet() || (cell.flags & OB_REFERENCE) == OB_REF_GLOBAL)
            return false;
        const RT_FAMILY family = is_any ? Unknown : family_of(cell.type, cell.flags);
        return push_cell(cell.is_array() && !is_any ? Slot{Value, Array, family} : Slot{Value, family},
                         signature);
    }

    bool insert_target_value() {
        if (!is(1, Value) || !(is(2, LValue) || is(2, Packet)))
            return false;
        // Both are copied before the stack changes. With a Decimal LValue beneath a Word operand
        // the result is, from below, the LValue, a Decimal value and the Word.
        const Slot operand = slot(1), target = slot(2);
        return pop(1) && push({Value, target.family, target.element}) && push(operand);
    }

    const OB_PCODE_BLOCK* block_;
    const LookSymTable* variables_;
    RT_VERIFIED result_;
    std::map<uint32_t, State> states_; // at targets
    // A target may stand here twice, which only costs a second pass over it.
    std::vector<uint32_t> waiting_;    // targets from which to follow
    std::map<uint32_t, Construct> statements_;
    std::map<uint32_t, Construct> subroutines_;
    State state_; // on the path being followed
};

} // namespace

// Without a value the block was refused. `variables` may be null, and then locals are treated as
// unknown.
std::optional<RT_VERIFIED> rt_verify(const OB_PCODE_BLOCK* block, const LookSymTable* variables) {
    return Verifier(block, variables).verify();
}
