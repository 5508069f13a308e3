// The fast copy of the loop: the machine that runs a block's translation (rtprogram.h).
//
// What a step does is a member of the machine, false when the stretch has to be replayed. The loop at the end
// names the steps and threads them together.
#include "classes/obframe.h"
#include "core/obarray.h"
#include "core/obarrayblock.h"
#include "core/obcurent.h"
#include "core/obglbsym.h"
#include "engine/rtrun.h"
#include "engine/sfnumber.h"
#include "engine/sfpush.h"

#define RT_INLINE [[gnu::always_inline]] inline

namespace {

using enum RT_NUMBER;
using enum RT_OPERATION;
using enum RT_SOURCES;

template <RT_NUMBER TYPE>
using Number = std::conditional_t<TYPE == INT, int16_t, std::conditional_t<TYPE == LONG, int32_t, double>>;

// The flags that tell how a cell holds its value. Comparisons go through this mask, so a cell's
// other flags don't disturb them.
constexpr uint16_t SHAPE = OB_NULL | OB_REFERENCE | OB_STORAGE | OB_IS_ARRAY | OB_BORROWED;

// A double that isn't null, in a block or room of the cell's own.
RT_INLINE bool holds_double(const OBDATA* cell) {
    // Flags and type are fetched as one 32-bit word, so a single masked comparison settles both.
    // The type is expected in the upper half, which holds when it follows the flags on a
    // little-endian machine.
    uint32_t flags_and_type;
    std::memcpy(&flags_and_type, &cell->flags, sizeof flags_and_type);
    return (flags_and_type & (0xFFFF0000 | SHAPE)) == (OB_DOUBLE << 16 | (OB_NEW_POINTER & SHAPE)) &&
           cell->data;
}

// For INT and LONG nothing but null is tested here: the step must already name a cell of the right
// type. The number means nothing when the result is false.
template <RT_NUMBER TYPE>
RT_INLINE bool read(const OBDATA* cell, Number<TYPE>* number) {
    if constexpr (TYPE == DOUBLE) {
        if (!holds_double(cell)) [[unlikely]]
            return false;
        *number = *cell->number;
        return true;
    } else {
        *number = static_cast<Number<TYPE>>(cell->value);
        return !cell->is_null();
    }
}

// Stores into a cell that already has the plain form of its type, so flags and type need no
// change. Another form fails before anything is written, which leaves the cell as it was for the
// replay. A double goes into the memory that the cell points to.
template <RT_NUMBER TYPE>
RT_INLINE bool write(OBDATA* cell, Number<TYPE> number) {
    constexpr uint16_t PLAIN = (TYPE == INT ? OB_NEW_WORD : OB_NEW_LONG) & SHAPE;
    if (TYPE == DOUBLE ? !holds_double(cell) : (cell->flags & SHAPE) != PLAIN) [[unlikely]]
        return false;
    if constexpr (TYPE == DOUBLE)
        *cell->number = number;
    else
        cell->value = sf_value_word(number);
    return true;
}

template <RT_OPERATION OPERATION, class T>
RT_INLINE bool compute(T a, T b, T* result) {
    if constexpr (OPERATION != DIV) {
        *result = ot_unchecked < OPERATION == ADD ? OT_ADD : OPERATION == SUB ? OT_SUB : OT_MULT > (a, b);
    } else if constexpr (std::is_integral_v<T>) {
        // A divisor of 0 has no result, and the lowest int32_t with -1 overflows. These go to the
        // replay, together with the other negative divisors.
        if (b <= 0) [[unlikely]]
            return false;
        *result = static_cast<T>(a % b);
    } else {
        *result = a / b;
    }
    // Infinity fails this comparison, and so does NaN, since comparisons with NaN are false. 1.0 /
    // 0.0 therefore ends in a replay and never reaches a cell.
    if constexpr (std::is_integral_v<T>)
        return true;
    else
        return __builtin_fabs(*result) < std::numeric_limits<T>::max();
}

template <RT_OPERATION TEST, class T>
RT_INLINE bool holds(T a, T b) {
    // Both operands have been read by now, so nothing is skipped when the first one decides. A
    // number other than 0 counts as true.
    if constexpr (TEST == AND || TEST == OR)
        return TEST == AND ? a != 0 && b != 0 : a != 0 || b != 0;
    else
        return ot_holds < TEST == LT ? OT_LT : TEST == LE ? OT_LE : TEST == EQ ? OT_EQ : OT_NE > (a, b);
}

// Where operands lie, and the groups in which their classes are read.
struct Bases {
    // An operand is a base and a byte offset from its address. The bases of locals and literals
    // are set once per run and that of the slots at each resume; the FIND steps fill in the base
    // that their operand c names.
    uint8_t* address[RT_BASES];
    uint16_t group[RT_BASES];
};

// All of it lives in registers. A step that succeeds moves on to the next one.
struct Machine {
    COB_THIS* const ctx;
    Bases* const bases;
    const RT_STEP* step = nullptr;
    int32_t whole = 0; // the accumulator for INT and LONG
    double real = 0;

    RT_INLINE OBDATA* cell(RT_OPERAND operand) const {
        return reinterpret_cast<OBDATA*>(bases->address[operand.base] + operand.offset);
    }
    RT_INLINE OB_VALUE_SLOT* slot(RT_OPERAND operand) const {
        return reinterpret_cast<OB_VALUE_SLOT*>(cell(operand));
    }
    RT_INLINE OB_VALUE_SLOT* slots() const { return slot({RT_SLOTS, 0}); }
    RT_INLINE uint16_t group(RT_OPERAND operand) const {
        // A slot carries the group of its own value, whereas the cells of another base share one
        // group.
        return operand.base == RT_SLOTS ? cell(operand)->slot.group : bases->group[operand.base];
    }

    // The step pointer moves only on success. After a failure it still names the failed step,
    // whose pc tells where the replay begins.
    RT_INLINE bool next(bool done = true) {
        if (!done) [[unlikely]]
            return false;
        ++step;
        return true;
    }

    // --- Numbers -------------------------------------------------------------------------------------------

    template <RT_NUMBER TYPE>
    RT_INLINE Number<TYPE> accumulator() const {
        if constexpr (TYPE == DOUBLE)
            return real;
        else
            return static_cast<Number<TYPE>>(whole);
    }
    template <class T>
    RT_INLINE bool accumulate(T number) {
        // The bool of a test is integral too, so it lands in `whole` as 0 or 1.
        if constexpr (std::is_integral_v<T>)
            whole = number;
        else
            real = number;
        return next();
    }

    template <RT_NUMBER TYPE>
    RT_INLINE bool load() {
        Number<TYPE> number;
        return read<TYPE>(cell(step->a), &number) && accumulate(number);
    }
    template <RT_NUMBER TYPE>
    RT_INLINE bool store() {
        return next(write<TYPE>(cell(step->c), accumulator<TYPE>()));
    }
    template <RT_NUMBER TYPE>
    RT_INLINE bool move() {
        Number<TYPE> number;
        return next(read<TYPE>(cell(step->a), &number) && write<TYPE>(cell(step->c), number));
    }

    template <RT_OPERATION OPERATION, RT_NUMBER TYPE, RT_SOURCES SOURCES, bool ENDS>
    RT_INLINE bool operate() {
        // Both operands start as the accumulator, and cells then replace them: CELLS replaces
        // both, ACCUMULATOR_AND_CELL only b, CELL_AND_ACCUMULATOR only a. The order matters for
        // SUB, DIV, LT and LE.
        Number<TYPE> a = accumulator<TYPE>(), b = a;
        if ((SOURCES != ACCUMULATOR_AND_CELL && !read<TYPE>(cell(step->a), &a)) ||
            (SOURCES != CELL_AND_ACCUMULATOR && !read<TYPE>(cell(step->b), &b))) [[unlikely]]
            return false;
        // ENDS decides where the result goes. A test that ends takes its branch, and another
        // operation that ends writes to cell c; otherwise the result stays in the accumulator for
        // the next step.
        if constexpr (rt_is_test(OPERATION)) {
            return ENDS ? branch(step, holds<OPERATION>(a, b)) : accumulate(holds<OPERATION>(a, b));
        } else {
            Number<TYPE> result;
            return compute<OPERATION>(a, b, &result) &&
                   (ENDS ? next(write<TYPE>(cell(step->c), result)) : accumulate(result));
        }
    }

    // --- Jumps ---------------------------------------------------------------------------------------------

    RT_INLINE bool is_stopped() const { return ctx->stop.load(std::memory_order_relaxed); }

    // As a true branch, which the processor predicts: a conditional move would make the next step wait.
    RT_INLINE void follow(const RT_STEP* test, bool yes) {
        if (yes) {
            step = test->branch.yes;
            // The empty statement can't be removed and makes the two sides differ, which keeps the
            // compiler from merging them into a conditional move.
            asm volatile("");
        } else {
            step = test->branch.no;
        }
    }
    RT_INLINE bool branch(const RT_STEP* test, bool yes) {
        // Jumps, tests that end and count() all look at the stop flag, so a loop made of fast
        // steps alone still notices a stop. It then leaves through the replay with the step
        // unmoved.
        if (is_stopped()) [[unlikely]]
            return false;
        follow(test, yes);
        return true;
    }

    template <RT_NUMBER TYPE>
    RT_INLINE bool count() {
        // One action that uses two steps: this one has the counter in a and the increment in b,
        // and the step after it has the limit in b and both ways to go. With limit 10 and
        // increment 1, a counter of 9 becomes 10 and follows yes; the next round makes it 11 and
        // follows no.
        OBDATA* counter = cell(step->a);
        const OBDATA* limit = cell(step[1].b);
        Number<TYPE> by;
        // These tests must come before the counter is written. If the step failed afterwards, the
        // replay would add the increment a second time.
        if (!read<TYPE>(cell(step->b), &by) || limit->is_null() || is_stopped()) [[unlikely]]
            return false;
        const auto reached = ot_unchecked<OT_ADD>(static_cast<Number<TYPE>>(counter->value), by);
        if (!write<TYPE>(counter, reached)) [[unlikely]]
            return false;
        follow(step + 1, reached <= static_cast<Number<TYPE>>(limit->value));
        return true;
    }

    // --- Slots ---------------------------------------------------------------------------------------------

    RT_INLINE bool push_value() {
        // Constants aren't loaded here but left to the replay.
        if (cell(step->a)->storage() == OB_KIND_CONSTANT) [[unlikely]]
            return false;
        sf_load(slot(step->c), cell(step->a), bases->group[step->a.base]);
        return next();
    }
    RT_INLINE bool push_double() {
        double number;
        // A null, or a double in another form, fails before the slot is touched.
        if (!read<DOUBLE>(cell(step->a), &number)) [[unlikely]]
            return false;
        sf_set_in_room(slot(step->c), number, false, OB_DOUBLE);
        return next();
    }
    RT_INLINE bool push_lvalue() {
        sf_load_lvalue(slot(step->c), cell(step->a), bases->group[step->a.base]);
        return next();
    }
    RT_INLINE bool push_literal() {
        ot_slot_copy(slot(step->c), slot(step->a));
        return next();
    }
    template <RT_NUMBER TYPE>
    RT_INLINE bool spill() {
        // The double is built in the slot's own room and the slot points to it. For whole numbers
        // b isn't an operand: its offset is the type that the slot gets, since `whole` alone
        // doesn't tell it.
        if constexpr (TYPE == DOUBLE)
            sf_set(slot(step->c), new (slot(step->c)->room) double(real), OB_NEW_POINTER, OB_DOUBLE);
        else
            sf_set(slot(step->c), sf_value_word(accumulator<TYPE>()), TYPE == INT ? OB_NEW_WORD : OB_NEW_LONG,
                   step->b.offset);
        return next();
    }

    // --- Cells that have to be found -----------------------------------------------------------------------

    RT_INLINE bool found(OBDATA* cell, uint16_t group) {
        // Later steps reach the cell through this base, until another FIND step sets it again. A
        // null cell is stored as well, but next() then fails, so no fast step follows that would
        // use it.
        bases->address[step->c.base] = reinterpret_cast<uint8_t*>(cell);
        bases->group[step->c.base] = group;
        return next(cell);
    }

    RT_INLINE bool find_shared(uint16_t group, uint32_t id) {
        // A group without a place, a place without shared variables, an unknown id and a constant
        // all give false, and the replay then deals with the access.
        const OB_GROUP_SLOT* place = ob_group_slot(ctx, group);
        OB_LOOKUP_ENTRY* entry = place && place->shared ? ob_looksym_entry(place->shared, id) : nullptr;
        return entry && entry->node.storage() != OB_KIND_CONSTANT && found(&entry->node, group);
    }
    RT_INLINE bool find_shared() {
        // Here the operand's offset is the id of a symbol, not a distance in bytes.
        return ctx->curr_group && find_shared(ctx->curr_group->id, step->a.offset);
    }

    RT_INLINE bool find_global() {
        const OB_GLBSYM_TABLE* symbols = ctx->curr_group ? ctx->curr_group->globals : nullptr;
        // The offset is an index into the table of globals, so it has to be below the number of
        // entries in use.
        if (!symbols || step->a.offset >= symbols->used)
            return false;
        OB_GLBSYM_ENTRY* symbol = &symbols->entries[step->a.offset];
        // The flags are loaded once into a local entry, so both questions below are answered from
        // the same value. Group and id are read after that acquire load, and so are those of the
        // resolved symbol.
        OB_GLBSYM_ENTRY state = {};
        state.flags =
            std::atomic_ref(symbol->flags).load(std::memory_order_acquire); // written last when resolved
        return state.is_resolved() && state.kind() == OB_GLBSYM_VAR && find_shared(symbol->group, symbol->id);
    }

    RT_INLINE bool find_argument() {
        // Only a packet that refers directly to a cell is followed. Arguments passed in other ways
        // go to the replay.
        const OBDATA* argument = cell(step->a);
        const OB_REFPAK* packet = argument->is_packet() ? argument->packet : nullptr;
        return packet && packet->kind == OB_REFPAK_CELL && found(packet->cell, packet->group);
    }

    RT_INLINE bool find_target() { return found(cell(step->a)->cell, OB_NO_GROUP); }

    RT_INLINE bool dimension() {
        // Unsigned arithmetic checks both bounds at once. With first 1, count 5 and stride 10,
        // subscript 3 gives 2 steps and accumulates 20; subscript 0 wraps around to 4294967295 and
        // fails.
        const uint32_t steps = static_cast<uint32_t>(whole) - step->range.first;
        return steps < step->range.count && accumulate(static_cast<int32_t>(steps * step->range.stride));
    }

    // Elements of decimals take the array's scale when they become targets: that is left to the handler.
    RT_INLINE bool find_item(int32_t subscript) {
        const OBDATA* node = cell(step->a);
        // A subscript below the first wraps around to a large position, as in dimension(), and
        // fails the comparison with the count.
        const uint32_t position = static_cast<uint32_t>(subscript) - step->range.first;
        constexpr uint16_t KIND = OB_NULL | OB_STORAGE | OB_IS_ARRAY;
        // The node must hold an array directly, neither null nor behind a packet. All of this is
        // tested before the array pointer is followed.
        if ((node->flags & KIND) != (OB_NEW_ARRAY & KIND) || node->is_packet() || node->type == OB_DEC ||
            !node->array || position >= step->range.count) [[unlikely]]
            return false;
        const OB_NARRAY* array = node->array;
        // The position is held against the array's own count too, besides the range in the step,
        // so the cell lies within the array that is really there.
        if (array->kind == OB_NARRAY_STATIC)
            return position < array->count && found(ob_narray_cell(array, position), group(step->a));
        // Positions beyond the used size have no element yet. The array grows first, and the cell
        // is looked up afterwards.
        if (position >= array->dynamic->usedSize && !grow(node, position)) [[unlikely]]
            return false;
        return found(ob_unbounded_cell(array, position), group(step->a));
    }
    // A replay finds the array as it would have made it. Elements that are instances could run scripts.
    RT_INLINE bool grow(const OBDATA* node, uint32_t position) {
        // The step itself says whether this access may enlarge the array; when it may not, the
        // replay decides what happens.
        if (!step->range.grows || ob_is_class_type(ob_key_type(node->array->element_type)))
            return false;
        volatile const double kept = real; // in memory for this call alone, and in a register otherwise
        // Positions count from 0, so position 4 needs 5 elements.
        const bool grown = ob_dynarray_grow(ctx, node->array->dynamic, position + 1, true);
        real = kept;
        return grown;
    }
    RT_INLINE bool find_item() {
        int32_t subscript;
        return read<LONG>(cell(step->b), &subscript) && find_item(subscript);
    }

    // --- Handlers ------------------------------------------------------------------------------------------

    RT_INLINE uint32_t call_handler(const RT_RUN* run) {
        // Fast steps keep neither pc nor top of the stack up to date in the context, so both are
        // set before a handler can read them. The offset in a counts slots here, not bytes.
        ctx->pc = step->pc;
        ctx->stack_top = slots() + step->a.offset;
        const uint32_t result = step->call.handler(ctx, step->call.operands, run->scratch);
        forget();
        return result;
    }
    // Nothing is accumulated between stretches; saying so spares saving it around calls.
    RT_INLINE void forget() {
        whole = 0;
        real = 0;
    }
};

} // namespace

#pragma GCC diagnostic ignored "-Wpedantic" // addresses of labels

// clang-format off
#define VARIANTS_OF_TYPE(X, TYPE)                                                                                \
    RT_OPERATIONS(X, TYPE, CELLS, 0) RT_OPERATIONS(X, TYPE, CELLS, 1)                                            \
    RT_OPERATIONS(X, TYPE, ACCUMULATOR_AND_CELL, 0) RT_OPERATIONS(X, TYPE, ACCUMULATOR_AND_CELL, 1)              \
    RT_OPERATIONS(X, TYPE, CELL_AND_ACCUMULATOR, 0) RT_OPERATIONS(X, TYPE, CELL_AND_ACCUMULATOR, 1)
// The expansion order has to agree with the numbering of the actions, because the table of labels
// is indexed by action.
#define VARIANTS(X) VARIANTS_OF_TYPE(X, INT) VARIANTS_OF_TYPE(X, LONG) VARIANTS_OF_TYPE(X, DOUBLE)

#define SIMPLE_LABEL(name) &&name,
#define VARIANT_LABEL(name, TYPE, SOURCES, ENDS) &&name##_##TYPE##_##SOURCES##_##ENDS,
#define DISPATCH goto* LABELS[static_cast<uint16_t>(machine.step->action)]
// A step that succeeds has already moved the step pointer, so DISPATCH goes straight to the label
// of the following one. A failed step falls through to the replay.
#define STEP(label, ...) label: if (machine.__VA_ARGS__) [[likely]] DISPATCH; goto replay;
#define VARIANT_STEP(name, TYPE, SOURCES, ENDS) \
    STEP(name##_##TYPE##_##SOURCES##_##ENDS, operate<name, TYPE, SOURCES, ENDS>())

// Runs a block by switching between its steps and its plain instructions. Resume finds the step
// for the context's pc, and steps then thread from label to label. A failed step goes to replay,
// which executes one instruction the ordinary way and resumes. Handlers that don't simply go on
// are settled first. The function returns at END, or as soon as an instruction yields a flow other
// than GoesOn.
RT_FLOW rt_run_fast(COB_THIS* ctx, const RT_RUN* run) {
    // The simple steps come first and the variants after them. An action's number is its position
    // here, so a new action needs its label at the same place.
    static const void* const LABELS[] = {RT_SIMPLE_STEPS(SIMPLE_LABEL) VARIANTS(VARIANT_LABEL)};

    const RT_PROGRAM& program = *run->program;
    Bases bases;
    // The address is taken once, so the entries of the local variables must stay where they are
    // until this function returns.
    bases.address[RT_LOCALS] = reinterpret_cast<uint8_t*>(ctx->curr_routine->variables.lookup->entries);
    bases.group[RT_LOCALS] = ctx->curr_frame->group;
    bases.address[RT_LITERALS] = reinterpret_cast<uint8_t*>(const_cast<OB_VALUE_SLOT*>(program.literals));
    Machine machine = {ctx, &bases};
    RT_FLOW flow;
    uint32_t result;

resume: // at the context's pc and top; handlers do what lies before the next stretch
    // Where no step begins at the pc, instructions run one by one until the pc reaches a place
    // that has one.
    while (program.place(ctx->pc).step == RT_PLACE::NO_STEP) {
        if ((flow = rt_run_instruction(ctx, run)) != RT_FLOW::GoesOn)
            return flow;
    }
    // The depth is the number of slots in use at this pc. With a depth of 2 the base lies two
    // slots below the top, and slot operands count up from there.
    bases.address[RT_SLOTS] = reinterpret_cast<uint8_t*>(ctx->stack_top - program.place(ctx->pc).depth);
    machine.step = program.steps + program.place(ctx->pc).step;
    machine.forget();
    DISPATCH;

replay:
    // The pc comes first, because the depth is looked up by it. The top has to be rebuilt from the
    // depth, as fast steps write to slots without moving it.
    ctx->pc = machine.step->pc;
    ctx->stack_top = machine.slots() + program.place(ctx->pc).depth;
    if ((flow = rt_run_instruction(ctx, run)) != RT_FLOW::GoesOn)
        return flow;
    goto resume;

HANDLER:
    result = machine.call_handler(run);
    // The step moves on only when the handler's result needs no further care. Otherwise the result
    // is settled, and resume finds the next step by the pc.
    if (machine.next(rt_simply_goes_on(ctx, result))) [[likely]]
        DISPATCH;
    goto settle;

TRANSFER:
    // Unlike HANDLER, this doesn't continue with the following step: the pc that settling leaves
    // decides where to resume.
    result = machine.call_handler(run);
settle:
    if ((flow = rt_settle_instruction(ctx, run, result)) != RT_FLOW::GoesOn)
        return flow;
    goto resume;

END:
    // The caller reads the top from the context, so it is written back before leaving.
    ctx->stack_top = machine.slots() + machine.step->a.offset;
    return RT_FLOW::Ended;

    // An unconditional jump goes through branch() as well, and so looks at the stop flag.
    STEP(JUMP,          branch(machine.step, true))
    STEP(COUNT_INT,     count<INT>())
    STEP(COUNT_LONG,    count<LONG>())
    STEP(PUSH_VALUE,    push_value())
    STEP(PUSH_DOUBLE,   push_double())
    STEP(PUSH_LVALUE,   push_lvalue())
    STEP(PUSH_LITERAL,  push_literal())
    STEP(SPILL_INT,     spill<INT>())
    STEP(SPILL_LONG,    spill<LONG>())
    STEP(SPILL_DOUBLE,  spill<DOUBLE>())
    STEP(LOAD_INT,      load<INT>())
    STEP(LOAD_LONG,     load<LONG>())
    STEP(LOAD_DOUBLE,   load<DOUBLE>())
    STEP(STORE_INT,     store<INT>())
    STEP(STORE_LONG,    store<LONG>())
    STEP(STORE_DOUBLE,  store<DOUBLE>())
    STEP(MOVE_INT,      move<INT>())
    STEP(MOVE_LONG,     move<LONG>())
    STEP(MOVE_DOUBLE,   move<DOUBLE>())
    STEP(NARROW,        accumulate(static_cast<int16_t>(machine.whole)))
    STEP(TO_DOUBLE,     accumulate(static_cast<double>(machine.whole)))
    STEP(TRUNCATE,      accumulate(ot_truncate_32(machine.real)))
    STEP(DIMENSION,     dimension())
    STEP(FIND_SHARED,   find_shared())
    STEP(FIND_GLOBAL,   find_global())
    STEP(FIND_ARGUMENT, find_argument())
    STEP(FIND_TARGET,   find_target())
    STEP(FIND_ITEM,     find_item())
    STEP(FIND_ITEM_AT_ACCUMULATOR, find_item(machine.whole))
    VARIANTS(VARIANT_STEP)
}
// clang-format on
