// The fast copy of the loop: the machine that runs a block's translation (rtprogram.h).
//
// What a step does is a member of the machine, false when the stretch has to be replayed. The loop at the end
// names the steps and threads them together.
#include "classes/instances/obobjloc.h"
#include "core/arrays/obarray.h"
#include "core/context/obcurent.h"
#include "core/context/obmemory.h"
#include "core/symbols/obglbsym.h"
#include "core/values/ottext.h"
#include "engine/calls/rtbyname.h"
#include "engine/calls/rtcall.h"
#include "engine/debugger/rtdbging.h"
#include "engine/errors/rterror.h"
#include "engine/instructions/sfappend.h"
#include "engine/instructions/sfnumber.h"
#include "engine/instructions/sfpush.h"
#include "engine/instructions/sfvalue.h"
#include "engine/loop/rtblobcells.h"
#include "engine/loop/rtdecimals.h"
#include "engine/loop/rtinstancecells.h"
#include "engine/loop/rtsites.h"
#include "engine/loop/rtstructurecopy.h"
#include "h/obhost.h"
#include "numbers/errors.h"
#include "shr/text/shr_short_text.h"
#include "shr/text/shr_text.h"

#include <array>
#include <bit>
#include <cmath>
#include <utility>

// Plain `inline` would leave the choice to the compiler. The steps have to melt into rt_run_fast:
// a member that was really called would need the machine's address, and then `step`, `whole` and
// `real` would have to lie in memory.
#define RT_INLINE [[gnu::always_inline]] inline

// The compiler takes each step for a rare one, and so would call these.
RT_INLINE bool shr_log_global_on();
RT_INLINE bool shr_log_wanted(const ShrLog* log);
RT_INLINE bool rt_is_watched(const COB_THIS* ctx);
RT_INLINE bool rt_holds_text(const OBDATA* cell);
RT_INLINE bool rt_is_reference(const OBDATA* cell);
RT_INLINE bool rt_holds_reference(const OBDATA* cell);
RT_INLINE OB_OBJECT_LOCAL* ob_as_local(OB_OBJECT* instance);
RT_INLINE bool ot_is_any(const OBDATA* cell);
RT_INLINE OB_GROUP_SLOT* ob_group_slot(const COB_THIS* ctx, uint32_t id);
RT_INLINE bool rt_set_fields(RT_BASE_TABLE* bases, OB_OBJECT* running, const RT_PROGRAM* program);

namespace {

using enum RT_NUMBER;
using enum RT_OPERATION;
using enum RT_SOURCES;

// What isn't INT or LONG falls to double, so the alias suits those three types. The steps for ANY
// pick LONG or DOUBLE when they have seen the cells, and decimals, floats and 64-bit numbers have
// functions of their own.
template <RT_NUMBER TYPE>
using Number = std::conditional_t<TYPE == INT, int16_t, std::conditional_t<TYPE == LONG, int32_t, double>>;

// The compiler's own guess is that a guard fails, and it would scatter each step over the whole loop.
RT_INLINE bool mostly(bool holds) {
    return __builtin_expect(holds, true);
}

// The flags that decide where a value lies and who owns it. With all of them in one mask, a single
// comparison with an expected pattern refuses nulls, references, arrays, borrowed data and other
// kinds of storage at once. Flags outside the mask are ignored by these guards.
constexpr uint16_t SHAPE = OB_NULL | OB_REFERENCE | OB_STORAGE | OB_IS_ARRAY | OB_BORROWED;

// The type, and the flags that tell how the value is kept.
RT_INLINE uint32_t form_of(const OBDATA* cell) {
    // Reads the two neighbouring 16-bit members as one word: flags in the low half, type in the
    // high half. The comparisons with `type << 16 | shape` rely on that order in memory, so the
    // members can't be moved apart or swapped.
    uint32_t flags_and_type;
    std::memcpy(&flags_and_type, &cell->flags, sizeof flags_and_type);
    return flags_and_type & (0xFFFF0000 | SHAPE);
}

// A double that isn't null, in a block or room of the cell's own.
RT_INLINE bool holds_double(const OBDATA* cell) {
    // The pointer is tested as well as the form, because callers read through `number` as soon as
    // this says yes. A null double fails by its form, since OB_NULL is part of SHAPE.
    return mostly(form_of(cell) == (OB_DOUBLE << 16 | (OB_NEW_POINTER & SHAPE))) && mostly(cell->data);
}
RT_INLINE bool holds_float(const OBDATA* cell) {
    // The number lies in the cell's word itself, so there is no pointer to test, unlike for a
    // double.
    return mostly(form_of(cell) == (OB_FLOAT << 16 | (OB_NEW_REAL & SHAPE)));
}
RT_INLINE bool holds_long(const OBDATA* cell) {
    return mostly(form_of(cell) == (OB_LONG << 16 | (OB_NEW_LONG & SHAPE)));
}
// A value of 16 or 32 bits that isn't null. A fixed blob's declared length is none.
RT_INLINE bool holds_word(const OBDATA* cell) {
    // The type isn't compared, apart from OB_BINARY in the 32-bit shape. A caller that needs a
    // certain type has to check it itself, as get_byte does.
    const uint16_t shape = cell->flags & SHAPE;
    return mostly(shape == (OB_NEW_LONG & SHAPE) ? cell->type != OB_BINARY : shape == (OB_NEW_WORD & SHAPE));
}

// One that isn't null, or a number that the code converts to one.
RT_INLINE bool read_as_longlong(const OBDATA* cell, int64_t* number) {
    // Reading doesn't care who owns the room, so the borrowed flag is taken out before the
    // comparisons. write_longlong leaves it in, since it changes the room.
    const uint32_t form = form_of(cell) & ~uint32_t{OB_BORROWED};
    // Each type is widened by its own sign: the word 0xFFFFFFFF gives -1 as OB_LONG, but
    // 4294967295 as OB_ULONG. A double loses its fraction.
    if (form == (OB_LONGLONG << 16 | (OB_NEW_POINTER & SHAPE)) && mostly(cell->data))
        std::memcpy(number, cell->data, sizeof *number); // constants lie at any address
    else if (holds_long(cell))
        *number = static_cast<int32_t>(cell->value);
    else if (form == (OB_ULONG << 16 | (OB_NEW_LONG & SHAPE)))
        *number = static_cast<uint32_t>(cell->value);
    else if (form == (OB_INT << 16 | (OB_NEW_WORD & SHAPE)))
        *number = static_cast<int16_t>(cell->value);
    else if (form == (OB_UINT << 16 | (OB_NEW_WORD & SHAPE)))
        *number = static_cast<uint16_t>(cell->value);
    else if (form == (OB_DOUBLE << 16 | (OB_NEW_POINTER & SHAPE)) && mostly(cell->data))
        *number = ot_truncate(*cell->number);
    else
        return false;
    return true;
}
RT_INLINE bool write_longlong(OBDATA* cell, int64_t number) {
    // The whole shape has to match here: a borrowed room belongs to somebody else, and a null
    // target needs its flag cleared, which is left to the handlers. Nothing has been written when
    // this gives false.
    if (form_of(cell) != (OB_LONGLONG << 16 | (OB_NEW_POINTER & SHAPE)) || !cell->data) [[unlikely]]
        return false;
    *cell->longlong = number;
    return true;
}

// Of an ANY, which may hold a long as well.
RT_INLINE bool read_as_double(const OBDATA* cell, double* number) {
    // A long widens without loss, since a double holds any whole number of 32 bits exactly. Other
    // types fail and leave `number` unset, so callers must look at the answer first.
    if (holds_double(cell))
        *number = *cell->number;
    else if (holds_long(cell))
        *number = static_cast<int32_t>(cell->value);
    else
        return false;
    return true;
}

RT_INLINE OB_OBJECT_LOCAL* local_instance(const OBDATA* cell) {
    // Null also stands for a cell that isn't a reference, so callers have one thing to test before
    // they use the instance.
    return mostly(rt_is_reference(cell)) ? ob_as_local(cell->instance) : nullptr;
}

RT_INLINE OB_NARRAY* array_in(const OBDATA* cell) {
    // SHAPE without the borrowed flag: who owns the array doesn't matter for finding its items. A
    // null array differs by OB_NULL and gives a null pointer.
    constexpr uint16_t KIND = OB_NULL | OB_REFERENCE | OB_STORAGE | OB_IS_ARRAY;
    const uint16_t kind = cell->flags & KIND;
    if (kind == (OB_NEW_ARRAY & KIND)) [[likely]]
        return cell->array;
    // The second form is an array that was passed read-only, whose cell leads to the array in the
    // same way. Any other reference gives null and so goes to the handlers.
    return kind == ((OB_NEW_ARRAY & KIND) | OB_REF_READONLY) ? cell->array : nullptr;
}

template <RT_NUMBER TYPE>
RT_INLINE bool read(const OBDATA* cell, Number<TYPE>* number) {
    // A double lies behind a pointer, so the guard has to come first. A word can be copied before
    // anyone knows whether it is null, which costs nothing and lets the null test stand alone at
    // the end.
    if constexpr (TYPE == DOUBLE) {
        if (!holds_double(cell)) [[unlikely]]
            return false;
        *number = *cell->number;
        return true;
    } else {
        *number = static_cast<Number<TYPE>>(cell->value);
        // Just null is tested, not the type or the storage: the translation must have chosen TYPE
        // to suit the cell. When this gives false, `number` has been set but means nothing.
        return mostly(!cell->is_null());
    }
}

// What a target of 16 or 32 bits looks like when it holds a value in its own word. A null target
// differs from it by OB_NULL alone, which is what `write` and `move_null` build on.
template <RT_NUMBER TYPE>
constexpr uint16_t WORD_SHAPE = (TYPE == INT ? OB_NEW_WORD : OB_NEW_LONG) & SHAPE;

template <RT_NUMBER TYPE>
RT_INLINE bool write(OBDATA* cell, Number<TYPE> number) {
    if constexpr (TYPE == DOUBLE) {
        if (!holds_double(cell)) [[unlikely]]
            return false;
        *cell->number = number;
    } else {
        // The usual target matches at the first comparison. The second lets a null variable take a
        // value, and anything else, such as a borrowed cell or a reference, is refused before a
        // change is made, so that the stretch can be replayed.
        if ((cell->flags & SHAPE) != WORD_SHAPE<TYPE>) [[unlikely]] {
            if ((cell->flags & SHAPE) != (WORD_SHAPE<TYPE> | OB_NULL))
                return false;
            // Without this the new value would be stored, but the cell would still count as null.
            cell->flags &= ~OB_NULL;
        }
        cell->value = sf_value_word(number);
    }
    return true;
}

RT_INLINE bool is_null_word(const OBDATA* cell) {
    constexpr uint16_t LITERAL = OB_NULL;
    const uint16_t shape = cell->flags & SHAPE;
    // A null may come from a literal, which has OB_NULL and none of the other shape flags, or from
    // a variable with the storage of an INT or a LONG. The type is tested too, because a bare
    // OB_NULL doesn't say that the value would be a word.
    return (shape == LITERAL || shape == (WORD_SHAPE<INT> | OB_NULL) ||
            shape == (WORD_SHAPE<LONG> | OB_NULL)) &&
           sf_is_word(cell->type);
}

// An ANY that holds another type is the handlers' to change.
RT_INLINE bool write_any(OBDATA* cell, double number) {
    return write<DOUBLE>(cell, number);
}
RT_INLINE bool write_any(OBDATA* cell, int32_t number) {
    // An ANY that holds the long 5 can take the long 7 in place. One that holds a double, a text
    // or null has other storage, and has to be changed with its type.
    if (!holds_long(cell))
        return false;
    cell->value = sf_value_word(number);
    return true;
}

template <class Real>
RT_INLINE bool is_in_range(Real number) {
    // The comparison is strict, so infinities fail, and NaN fails because no comparison with it
    // holds. A result that has overflowed thus replays its stretch, and the handlers decide what
    // becomes of it.
    return mostly(std::fabs(number) < std::numeric_limits<Real>::max());
}

// DIV means two things here: the remainder for whole numbers, the quotient for doubles and floats.
// So 7 and 2 give 1 as longs, and 3.5 as doubles.
template <RT_OPERATION OPERATION, class T>
RT_INLINE bool compute(T a, T b, T* result) {
    if constexpr (OPERATION != DIV) {
        *result = ot_unchecked < OPERATION == ADD ? OT_ADD : OPERATION == SUB ? OT_SUB : OT_MULT > (a, b);
    } else if constexpr (std::is_integral_v<T>) {
        // Zero can't be a divisor of `%`, and the smallest whole number by -1 overflows. One test
        // refuses both, along with the other negative divisors, which the handlers then treat.
        if (b <= 0) [[unlikely]]
            return false;
        *result = static_cast<T>(a % b);
    } else {
        *result = a / b;
    }
    // Whole numbers go on as they come, without a test for overflow. Real ones have to stay within
    // the range of their own type, so a float is measured by the limits of a float.
    if constexpr (std::is_integral_v<T>)
        return true;
    else
        return is_in_range(*result);
}

// AND and OR take any number but zero for true. Of the rest, what isn't LT, LE or EQ is taken for
// NE, so another kind of test would need a place in this chain.
template <RT_OPERATION TEST, class T>
RT_INLINE bool holds(T a, T b) {
    if constexpr (TEST == AND || TEST == OR)
        return TEST == AND ? a != 0 && b != 0 : a != 0 || b != 0;
    else
        return ot_holds < TEST == LT ? OT_LT : TEST == LE ? OT_LE : TEST == EQ ? OT_EQ : OT_NE > (a, b);
}

// All of it lives in registers. A step that succeeds moves on to the next one.
struct Machine {
    COB_THIS* const ctx;
    // The innermost activation. It changes whenever an unseen call begins or ends, and cells are
    // then reached through the new one's bases, so the result of `cell` mustn't be carried over
    // such a change.
    RT_ACTIVATION* block;
    // When a step gives false this still stands where it failed, and `replay` takes the pc from
    // it. So a step moves on only when it has succeeded, or when it leaves the work to the steps
    // that follow.
    const RT_STEP* step = nullptr;
    int32_t whole = 0; // the accumulator for INT and LONG
    // The accumulator for doubles, and also for floats, which widen to it without loss. A step
    // uses this one or `whole` according to its type.
    double real = 0;

    RT_INLINE OBDATA* cell(RT_OPERAND operand) const {
        // An operand is a base and an offset in bytes. Steps that find a cell put its address into
        // a base, and later steps of the stretch name that base. Nothing is checked here: the base
        // must have been set.
        return reinterpret_cast<OBDATA*>(block->bases.address[operand.base] + operand.offset);
    }
    RT_INLINE OB_VALUE_SLOT* slot(RT_OPERAND operand) const {
        return reinterpret_cast<OB_VALUE_SLOT*>(cell(operand));
    }
    RT_INLINE OB_VALUE_SLOT* slots() const { return block->slots(); }
    RT_INLINE uint16_t group(RT_OPERAND operand) const {
        // A value in a slot carries its own group. Other cells share the group of the base through
        // which they are reached, which `found` keeps up to date.
        return operand.base == RT_SLOTS ? cell(operand)->slot.group : block->bases.group[operand.base];
    }

    // Holds for blocks that aren't the outermost one, which is a plain RT_ACTIVATION. That one
    // counts as entered, so a block that isn't entered is certain to be an inner call. Elsewhere
    // `caller` has to be tested first.
    RT_INLINE RT_INNER_CALL* inner_call() const { return static_cast<RT_INNER_CALL*>(block); }
    RT_INLINE OB_GROUP* running_group() const {
        // The context knows nothing of an unseen call, and its current group is still that of the
        // last entered one. The result can be null, which callers test.
        return block->is_entered ? ctx->curr_group : inner_call()->group;
    }
    RT_INLINE OB_OBJECT_LOCAL* running_instance() const {
        return ob_as_local(block->is_entered ? ctx->curr_instance : inner_call()->instance);
    }

    // Lets a step be written as `return next(work)`: the work is done first, and `step` moves only
    // if it has succeeded.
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
        // The result of a test is a bool, which counts as integral, so it lands in `whole` as 0 or
        // 1 whatever type was compared.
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
    RT_INLINE bool load_long_as_double() {
        int32_t number;
        return read<LONG>(cell(step->a), &number) && accumulate(static_cast<double>(number));
    }
    template <RT_NUMBER TYPE>
    RT_INLINE bool store() {
        return next(write<TYPE>(cell(step->c), accumulator<TYPE>()));
    }
    template <RT_NUMBER TYPE>
    RT_INLINE bool move() {
        Number<TYPE> number;
        // `read` also fails for a null word, which is then tried once more as a null. A null
        // double has no such way and goes to the handlers.
        if (read<TYPE>(cell(step->a), &number)) [[likely]]
            return next(write<TYPE>(cell(step->c), number));
        if constexpr (TYPE == DOUBLE)
            return false;
        else
            return next(move_null<TYPE>(cell(step->a), cell(step->c)));
    }
    // Into a field, or a variable that is put right when its unseen call ends. Elsewhere may lie one of
    // another such call.
    template <RT_NUMBER TYPE>
    RT_INLINE bool move_null(const OBDATA* from, OBDATA* to) {
        const bool is_local = step->c.base == RT_LOCALS;
        if (!is_null_word(from) || (to->flags & SHAPE & ~OB_NULL) != WORD_SHAPE<TYPE> ||
            !(is_local || step->c.base == RT_FIELDS))
            return false;
        // The call's variables are used again by later calls to the same routine, and they must
        // not keep the null. `has_data` makes end_call put them right before it gives the call
        // back.
        if (is_local && !block->is_entered)
            inner_call()->has_nulls = inner_call()->has_data = true;
        // The value is copied along with the flag, so the target ends up with the same word as its
        // source.
        to->value = sf_value_word(static_cast<Number<TYPE>>(from->value));
        to->flags |= OB_NULL;
        return true;
    }

    template <RT_OPERATION OPERATION, RT_NUMBER TYPE, RT_SOURCES SOURCES, bool ENDS>
    RT_INLINE bool operate() {
        // Both sides start as the accumulator, and the reads below replace those that come from
        // cells. With 10 in the accumulator and 3 in the cell, SUB gives 7 for
        // ACCUMULATOR_AND_CELL, and -7 for CELL_AND_ACCUMULATOR, where the cell is the left side.
        Number<TYPE> a = accumulator<TYPE>(), b = a;
        // Such a test may be the first of a chain, so `choose` takes over and goes through the
        // whole chain without reading the left value again. Doubles are compared one by one below.
        if constexpr (OPERATION == EQ && TYPE != DOUBLE && SOURCES == CELLS && ENDS)
            return read<TYPE>(cell(step->a), &a) &&
                   choose([=](const OBDATA* other) { return static_cast<Number<TYPE>>(other->value) == a; });
        if ((SOURCES != ACCUMULATOR_AND_CELL && !read<TYPE>(cell(step->a), &a)) ||
            (SOURCES != CELL_AND_ACCUMULATOR && !read<TYPE>(cell(step->b), &b))) [[unlikely]]
            return false;
        // ENDS tells whether the step finishes its stretch: a test then jumps and a result goes to
        // cell `c`. Otherwise both stay in the accumulator for the next step.
        if constexpr (rt_is_test(OPERATION)) {
            return ENDS ? branch(step, holds<OPERATION>(a, b)) : accumulate(holds<OPERATION>(a, b));
        } else {
            Number<TYPE> result;
            return compute<OPERATION>(a, b, &result) &&
                   (ENDS ? next(write<TYPE>(cell(step->c), result)) : accumulate(result));
        }
    }

    RT_INLINE bool square() { return is_in_range(real * real) && accumulate(real * real); }
    RT_INLINE bool take_whole_part() {
        // Beyond 32 bits the conversion to int32_t would be undefined. The test is written so that
        // NaN fails it too.
        constexpr double BOUND = 0x1p31;
        if (is_watched() || !(real > -BOUND && real < BOUND)) [[unlikely]]
            return false;
        // The cast cuts towards zero, and the comparison turns that into rounding down: -2.5 is
        // cut to -2, which is greater, so it becomes -3, while 2.5 stays 2. Then the low 16 bits
        // are kept, so 40000.0 gives -25536.
        const auto cut = static_cast<int32_t>(real);
        return accumulate(static_cast<int16_t>(cut - (cut > real)));
    }
    // Negative numbers and NaN both fail the comparison and go to the handlers.
    RT_INLINE bool square_root() { return real >= 0 && accumulate(std::sqrt(real)); }

    // --- Values of any type, as far as they are longs and doubles ------------------------------------------

    // DIV is the remainder of doubles, too.
    template <RT_OPERATION OPERATION, class T>
    RT_INLINE bool compute_any(T a, T b, T* result) {
        // A remainder by zero gives NaN without a trap, so it can be worked out first and refused
        // afterwards. Negative divisors are allowed here, unlike for whole numbers: 7.5 by -2
        // gives 1.5.
        if constexpr (OPERATION == DIV && std::is_floating_point_v<T>) {
            *result = keeping_real([=] { return std::fmod(a, b); });
            return mostly(b != 0);
        } else {
            return compute<OPERATION>(a, b, result);
        }
    }

    template <RT_OPERATION OPERATION, RT_NUMBER TYPE, bool ENDS>
    RT_INLINE bool operate_on_any(Number<TYPE> a, Number<TYPE> b) {
        Number<TYPE> result;
        if constexpr (rt_is_test(OPERATION))
            return ENDS ? branch(step, holds<OPERATION>(a, b)) : accumulate(holds<OPERATION>(a, b));
        else if (!compute_any<OPERATION>(a, b, &result)) [[unlikely]]
            return false;
        else if constexpr (ENDS)
            return next(write_any(cell(step->c), result));
        else
            return sf_set_number < TYPE == LONG ? OB_LONG : OB_DOUBLE > (slot(step->c), result, false),
                   next();
    }
    template <RT_OPERATION OPERATION, bool ENDS>
    RT_INLINE bool operate_on_any() {
        const OBDATA *a = cell(step->a), *b = cell(step->b);
        // Two longs stay longs: 7 and 2 add up to the long 9. As soon as one side is a double both
        // are widened, so 7 and 0.5 give the double 7.5.
        if (holds_long(a) && holds_long(b))
            return operate_on_any<OPERATION, LONG, ENDS>(static_cast<int32_t>(a->value),
                                                         static_cast<int32_t>(b->value));
        double x, y;
        if (read_as_double(a, &x) && read_as_double(b, &y))
            return operate_on_any<OPERATION, DOUBLE, ENDS>(x, y);
        if constexpr (OPERATION == EQ || OPERATION == NE) {
            // Instances are compared by identity, and the outcome is put as a number against 0.
            // For the same instance `a != b` is 0, so EQ holds and NE doesn't.
            if (rt_holds_object(a) && rt_holds_object(b))
                return operate_on_any<OPERATION, LONG, ENDS>(a->instance != b->instance, 0);
        }
        // What is left may be texts, which ADD joins into a slot. Any other operation, or an ADD
        // whose result goes straight into a cell, is left to the handlers.
        return OPERATION == ADD && !ENDS && join_any();
    }

    // The instruction uses up what lies in slots.
    RT_INLINE bool join_any() {
        const RT_TEXT_OPERAND left = {cell(step->a), step->a.base == RT_SLOTS};
        const RT_TEXT_OPERAND right = {cell(step->b), step->b.base == RT_SLOTS};
        return ended(rt_join_texts(ctx, slot(step->c), left, right, false));
    }

    RT_INLINE bool load_any_as_long() { return holds_long(cell(step->a)) && load<LONG>(); }
    RT_INLINE bool load_any_as_double() { return next(read_as_double(cell(step->a), &real)); }

    // Others are the handler's to convert or to refuse.
    RT_INLINE bool expect_type() {
        // Operand `b` names no cell here; its offset is the number of the expected type.
        return next(cell(step->a)->type == step->b.offset && !cell(step->a)->is_array());
    }

    // An instance of the class, or of one below it, stays as it is.
    RT_INLINE bool expect_class() {
        // A null or foreign instance fails as well, so that a handler decides about it. The class
        // is given by the offset of `b` and is looked up in the group of the running block.
        const OB_OBJECT_LOCAL* instance = local_instance(cell(step->a));
        return ended(instance &&
                     rt_is_known_as(ctx, running_group(), step->b.offset, cell(step->a)->instance));
    }

    RT_INLINE bool move_any() {
        const OBDATA* from = cell(step->a);
        OBDATA* to = cell(step->c);
        // The common cases come first: a long over a long, then texts, instances and doubles. What
        // remains below are words of other types, which change the type of the target.
        if (holds_long(from) && write_any(to, static_cast<int32_t>(from->value)))
            return next();
        if (rt_holds_text(from))
            return ended(to->is_object() ? rt_assign_text_over_reference(ctx, instance_target(), text_a())
                                         : rt_assign_text_to_any(ctx, to, text_a(), borrowers()));
        if (from->is_object())
            return ended(rt_assign_reference_to_any(ctx, instance_target(), from, borrowers()));
        if (!holds_word(from))
            return move<DOUBLE>();
        const bool is_enumerated = ob_is_class_type(from->type); // those name their class in an ANY
        // Overwriting the word would lose a block that the target owns, so a target with pointer
        // storage is refused. One not declared as ANY can't change its type.
        if (to->storage() == OB_KIND_POINTER || to->declared != OB_DECLARED_ANY || is_enumerated) [[unlikely]]
            return false;
        to->value = from->value;
        // Some flags belong to the variable and others to the value. The bits in RT_OF_THE_ENTRY
        // stay as the target had them, and the rest come with the new value.
        to->flags = static_cast<uint16_t>((from->flags & ~RT_OF_THE_ENTRY) | (to->flags & RT_OF_THE_ENTRY));
        to->type = from->type;
        return next();
    }

    // --- Single bytes --------------------------------------------------------------------------------------

    RT_INLINE bool expect_unwatched() { return next(!is_watched()); }
    // The result that get_byte and set_byte share: the number 1 of type INT in slot `c`. Failure
    // isn't reported here, as it goes to the handlers.
    RT_INLINE bool tell_success() {
        sf_set_number<OB_INT>(slot(step->c), int16_t{1}, false);
        return next();
    }
    RT_INLINE bool get_byte() {
        const uint8_t* byte = rt_byte_at(*cell(step->a), static_cast<uint32_t>(whole));
        OBDATA* variable = cell(step->b);
        // The tests stand in front of the write, so when one of them fails the variable is still
        // untouched and the handler starts from the same state.
        return !is_watched() && mostly(byte) && variable->type == OB_BYTE && write<INT>(variable, *byte) &&
               tell_success();
    }
    RT_INLINE bool set_byte() {
        const OBDATA* variable = cell(step->b);
        int32_t position;
        // The reverse of get_byte: the position comes from a cell, and the accumulator has the
        // byte to be stored.
        uint8_t* byte = read<LONG>(cell(step->a), &position)
                            ? rt_byte_at(*variable, static_cast<uint32_t>(position))
                            : nullptr;
        // The byte is changed in place, so the blob has to be the variable's own. One that is lent
        // would change for its owner, too.
        if (is_watched() || !mostly(byte) || !rt_owns_data(variable)) [[unlikely]]
            return false;
        *byte = static_cast<uint8_t>(whole);
        return tell_success();
    }

    // --- Numbers of single precision -----------------------------------------------------------------------

    RT_INLINE bool write_float(float number) {
        OBDATA* target = cell(step->c);
        if (!holds_float(target)) [[unlikely]]
            return false;
        // The number is stored in the cell's word, so the target must hold a float already; a null
        // one has been refused above.
        target->value = sf_value_word(number);
        return next();
    }
    RT_INLINE bool spill_float(float number) {
        sf_set_number<OB_FLOAT>(slot(step->c), number, false);
        return next();
    }
    RT_INLINE bool load_float() {
        const OBDATA* from = cell(step->a);
        return holds_float(from) && accumulate(double{from->real()});
    }
    RT_INLINE bool to_float() {
        // Rounds to single precision and widens again, so that 0.1 goes on as about 0.100000001. A
        // number too large for a float, such as 1e39, becomes infinite and is refused by the range
        // test.
        const auto rounded = static_cast<float>(real);
        return is_in_range(rounded) && accumulate(double{rounded});
    }
    RT_INLINE bool store_float() {
        const auto rounded = static_cast<float>(real);
        return is_in_range(rounded) && write_float(rounded);
    }
    template <RT_OPERATION OPERATION, bool ENDS>
    RT_INLINE bool operate_on_floats() {
        const OBDATA *left = cell(step->a), *right = cell(step->b);
        if (!holds_float(left) || !holds_float(right)) [[unlikely]]
            return false;
        // The operation is done in single precision from start to end. Going through doubles could
        // give another last digit, and would let results pass that a float can't hold.
        const float a = left->real(), b = right->real();
        float result;
        if constexpr (rt_is_test(OPERATION))
            return ENDS ? branch(step, holds<OPERATION>(a, b)) : accumulate(holds<OPERATION>(a, b));
        else if (!compute<OPERATION>(a, b, &result)) [[unlikely]]
            return false;
        else
            return ENDS ? write_float(result) : spill_float(result);
    }

    // --- Whole numbers of 64 bits --------------------------------------------------------------------------

    template <RT_OPERATION OPERATION, bool ENDS>
    RT_INLINE bool operate_on_longlongs() {
        // The two sides needn't have the same type: a long and a 64-bit number both go through
        // read_as_longlong, and the operation has 64 bits. The result isn't tested for overflow.
        int64_t a, b, result;
        if (!read_as_longlong(cell(step->a), &a) || !read_as_longlong(cell(step->b), &b)) [[unlikely]]
            return false;
        if constexpr (rt_is_test(OPERATION))
            return ENDS ? branch(step, holds<OPERATION>(a, b)) : accumulate(holds<OPERATION>(a, b));
        else if (!compute<OPERATION>(a, b, &result)) [[unlikely]]
            return false;
        else if constexpr (ENDS)
            return next(write_longlong(cell(step->c), result));
        else
            return sf_set_in_room(slot(step->c), result, false, OB_LONGLONG), next();
    }
    RT_INLINE bool push_longlong() {
        int64_t number;
        if (!read_as_longlong(cell(step->a), &number)) [[unlikely]]
            return false;
        // The number is put into the slot's own room, so it stays as it is even if the variable
        // changes while the slot is waiting.
        sf_set_in_room(slot(step->c), number, false, OB_LONGLONG);
        return next();
    }
    RT_INLINE bool move_longlong() {
        int64_t number;
        return next(read_as_longlong(cell(step->a), &number) && write_longlong(cell(step->c), number));
    }
    template <class Number>
    RT_INLINE bool load_longlong() {
        int64_t number;
        // Keeps what fits into the type that is asked for: for int32_t, 4294967297 (2 to the 32nd,
        // plus 1) gives 1.
        return read_as_longlong(cell(step->a), &number) && accumulate(static_cast<Number>(number));
    }

    // --- Texts (rttextcells.h) -----------------------------------------------------------------------------

    // The accumulator lies in memory for the call alone, and in a register otherwise.
    RT_INLINE auto keeping_real(auto call) {
        // `volatile` forces a store and a load right around the call, so `real` can keep its
        // register in the rest of the loop. What the call itself would do to `real` is lost, since
        // the old value is put back.
        volatile const double kept = real;
        const auto result = call();
        real = kept;
        return result;
    }

    RT_INLINE bool load_length() {
        const OBDATA* text = cell(step->a);
        // A copy, so that the lambda captures the pointer rather than `this`. If the machine's
        // address were needed, its members could no longer stay in registers. The other lambdas
        // take their cells into locals for the same reason.
        COB_THIS* const session = ctx;
        return rt_holds_text(text) && accumulate(static_cast<int32_t>(
                                          keeping_real([=] { return ot_text_length(session, text->text); })));
    }
    RT_INLINE bool load_first_unit() {
        return rt_holds_text(cell(step->a)) && accumulate(static_cast<int16_t>(*cell(step->a)->text));
    }
    // Most texts that differ do so at once.
    RT_INLINE static bool have_same_text(const OBDATA* a, const OBDATA* b) {
        return *a->text == *b->text && shr_same_text(a->text, b->text);
    }
    template <bool SAME, bool ENDS, bool WITH_LITERAL = false>
    RT_INLINE bool compare_texts() {
        const OBDATA *a = cell(step->a), *b = cell(step->b);
        // With WITH_LITERAL the right side is known to be a text from the translation, and just
        // the left one has to be tested.
        if (!rt_holds_text(a) || (!WITH_LITERAL && !rt_holds_text(b))) [[unlikely]]
            return false;
        const bool holds = have_same_text(a, b) == SAME;
        return ENDS ? branch(step, holds) : accumulate(holds);
    }
    RT_INLINE bool if_same_literal() {
        const OBDATA* text = cell(step->a);
        return rt_holds_text(text) &&
               choose([=](const OBDATA* other) { return have_same_text(text, other); });
    }
    template <bool SAME>
    RT_INLINE bool compare_temporaries() {
        OBDATA *a = cell(step->a), *b = cell(step->b);
        // Every reason to give up is tested here, even the request to stop, because once a text
        // has been freed the stretch can't be replayed. That is why `follow` ends the step and not
        // `branch`, which could still give false.
        if (!rt_holds_text(a) || !rt_holds_text(b) || is_stopped()) [[unlikely]]
            return false;
        const bool holds = have_same_text(a, b) == SAME;
        // Operand `c` is no cell: its base says whether `a` has to be freed, its offset the same
        // for `b`. Even then a text is freed only if its slot owns it.
        if (step->c.base && rt_owns_data(a))
            shr_subpool_free(ctx->heap, a->text);
        if (step->c.offset && rt_owns_data(b))
            shr_subpool_free(ctx->heap, b->text);
        forget();
        follow(step, holds);
        return true;
    }
    RT_INLINE bool load_order() {
        const OBDATA *a = cell(step->a), *b = cell(step->b);
        return rt_holds_text(a) && rt_holds_text(b) &&
               accumulate(keeping_real([=] { return shr_collate(a->text, b->text); }));
    }

    RT_INLINE bool load_moment_order() {
        const OBDATA *a = cell(step->a), *b = cell(step->b);
        // Operand `c` carries plain numbers: the type to compare as in its offset, and two bits in
        // its base for values that the instruction uses up, 1 for `a` and 2 for `b`.
        const uint16_t type = step->c.offset, freed = step->c.base;
        // This step frees nothing. A used-up value that owns its data would be left over, so the
        // handlers take it.
        if ((freed & 1 && rt_owns_data(a)) || (freed & 2 && rt_owns_data(b))) [[unlikely]]
            return false;
        const int32_t order = keeping_real([=] { return rt_compare_moments(type, a, b); });
        // RT_NO_MOMENTS stands for values that couldn't be compared, and must not get into the
        // accumulator as if it were an order.
        return mostly(order != RT_NO_MOMENTS) && accumulate(order);
    }

    RT_INLINE RT_TEXT_OPERAND text_a() const { return {cell(step->a), step->store.consumes_a}; }
    RT_INLINE RT_TEXT_OPERAND text_b() const { return {cell(step->b), step->store.consumes_b}; }
    RT_INLINE bool stores_into_local() const {
        const auto* target = reinterpret_cast<const uint8_t*>(cell(step->c));
        // One comparison tests both ends, because an address below the locals wraps round to a
        // huge number. With 96 bytes of locals, a distance of 48 is inside, and 96 or -8 is not.
        // The address counts, not the base, since a cell that was found may also be a local.
        return static_cast<size_t>(target - block->bases.address[RT_LOCALS]) < step->store.locals_size;
    }
    RT_INLINE RT_BORROWERS borrowers() const {
        const bool is_local = stores_into_local();
        // The slots that might still borrow what the target is about to lose. For a local the
        // search starts at this block's own slots. Anything else may have been borrowed further
        // out, so it starts at the first borrower of an outer call, which is looked for if it
        // isn't known yet.
        OB_VALUE_SLOT* const first = is_local                ? slots()
                                     : block->first_borrower ? block->first_borrower
                                                             : rt_find_first_borrower(ctx, block);
        return {first, slots() + step->store.depth, is_local};
    }
    RT_INLINE bool ended(bool done) {
        forget();
        return next(done);
    }
    RT_INLINE bool join() {
        return ended(rt_join_texts(ctx, slot(step->c), text_a(), text_b(), step->store.is_joined_again));
    }
    RT_INLINE bool take_first_unit() {
        return ended(rt_take_first_unit(ctx, slot(step->c), text_a(), step->b.offset));
    }
    RT_INLINE bool assign_text() {
        // A literal, and a local that has its text merely on loan, stay good until this call ends.
        // A variable of an unseen call can then borrow the text too instead of getting a copy. An
        // entered block takes the full way below.
        const bool outlives_call =
            step->a.base == RT_LITERALS || (step->a.base == RT_LOCALS && !rt_owns_data(cell(step->a)));
        if (outlives_call && !block->is_entered && step->c.base == RT_LOCALS)
            return ended(rt_lend_text(ctx, cell(step->c), cell(step->a), borrowers()));
        return ended(rt_assign_text(ctx, cell(step->c), text_a(), borrowers()));
    }
    RT_INLINE bool assign_moment() {
        return ended(rt_assign_moment(ctx, cell(step->c), text_a(), borrowers()));
    }
    RT_INLINE bool assign_joined() {
        return ended(rt_assign_joined(ctx, cell(step->c), text_a(), text_b(), borrowers()));
    }

    // --- Decimals (rtdecimals.h) ---------------------------------------------------------------------------

    template <RT_OPERATION OPERATION, bool ENDS>
    RT_INLINE bool operate_on_decimals() {
        const OBDATA *a = cell(step->a), *b = cell(step->b);
        if constexpr (rt_is_test(OPERATION)) {
            // The comparison gives an order that is tested against 0, so LT asks for a negative
            // one. RT_NOT_COMPARED is an answer of its own, for operands that the fast way doesn't
            // take, and is checked before the truth is used.
            const int order = keeping_real([=] { return rt_compare_decimals(a, b); });
            const bool truth = holds<OPERATION>(order, 0);
            return mostly(order != RT_NOT_COMPARED) && (ENDS ? branch(step, truth) : accumulate(truth));
        } else {
            constexpr OT_OPERATOR OP = OPERATION == ADD    ? OT_ADD
                                       : OPERATION == SUB  ? OT_SUB
                                       : OPERATION == MULT ? OT_MULT
                                                           : OT_DIV;
            // With ENDS the target is a variable that keeps its own form, otherwise a slot that
            // gets a new value. Both are reached through `c`, and the lambda needs them as locals.
            OBDATA* to = cell(step->c);
            return next(keeping_real([=] {
                return ENDS ? rt_assign_computed_decimal<OP>(to, a, b)
                            : rt_compute_decimal<OP>(reinterpret_cast<OB_VALUE_SLOT*>(to), a, b);
            }));
        }
    }
    RT_INLINE bool push_decimal() {
        const OBDATA* from = cell(step->a);
        OB_VALUE_SLOT* to = slot(step->c);
        return next(keeping_real([=] { return rt_push_decimal(to, from); }));
    }
    RT_INLINE bool square_decimal() {
        const OBDATA* from = cell(step->a);
        OB_VALUE_SLOT* to = slot(step->c);
        return next(keeping_real([=] { return rt_square_decimal(to, from); }));
    }
    RT_INLINE bool round() {
        const OBDATA* from = cell(step->a);
        OB_VALUE_SLOT* to = slot(step->c);
        int16_t places;
        return !is_watched() && read<INT>(cell(step->b), &places) &&
               next(keeping_real([=] { return rt_round_decimal(to, from, places); }));
    }
    RT_INLINE bool round_quotient() {
        const OBDATA *a = cell(step->a), *b = cell(step->b);
        OB_VALUE_SLOT* to = slot(step->c);
        // The number of places is part of the step here, whereas `round` reads it from a cell,
        // which may be null.
        const uint32_t places = step->places;
        return !is_watched() && next(keeping_real([=] { return rt_round_quotient(to, a, b, places); }));
    }
    RT_INLINE bool move_decimal() { return ended(rt_move_decimal(cell(step->c), cell(step->a))); }
    RT_INLINE bool load_decimal_as_long() {
        const OBDATA* from = cell(step->a);
        // The answer has 64 bits so that RT_NO_LONG can lie outside the range of a long. After the
        // test the cast loses nothing.
        const int64_t number = keeping_real([=] { return rt_decimal_as_long(from); });
        return mostly(number != RT_NO_LONG) && accumulate(static_cast<int32_t>(number));
    }
    RT_INLINE bool load_decimal_as_double() {
        // NaN reports that the cell couldn't be converted. `real` is spoiled then, which does no
        // harm, since a replay starts the stretch afresh.
        real = rt_decimal_as_double(cell(step->a));
        return next(!std::isnan(real));
    }

    // --- Instances (rtinstancecells.h) ---------------------------------------------------------------------

    RT_INLINE RT_INSTANCE_TARGET instance_target() const {
        const bool is_holder = can_hold();
        return {cell(step->c), group(step->b), is_holder, step->store.lets_go, slots() + step->store.depth,
                block};
    }

    // What most assignments are: others keep the old instance, and the new one is of the class that the
    // target has had or may have. The variables of an unseen call hold nothing, unless the call does it for
    // them.
    RT_INLINE bool assign_plainly() {
        constexpr uint16_t KIND = OB_NULL | OB_REFERENCE | OB_STORAGE | OB_IS_ARRAY;
        const OBDATA* from = cell(step->a);
        OBDATA* to = cell(step->c);
        // Both cells have to be plain pointers of class types. Nothing is changed until the last
        // of the tests below has passed, so assign_reference can go on with the full assignment
        // after a refusal.
        if (step->store.lets_go || (from->flags & KIND) != (OB_NEW_POINTER & KIND) ||
            (to->flags & KIND) != (OB_NEW_POINTER & KIND) || !ob_names_class(from->type) ||
            !ob_names_class(to->type) || to->declared == OB_DECLARED_ANY) [[unlikely]]
            return false;
        OB_OBJECT *const old = to->instance, *const given = from->instance;
        // An instance that nothing holds yet has just been made, and somebody would have to take
        // charge of it. That is left to rt_assign_reference, as are instances that aren't local
        // ones.
        if ((old && !old->is_local) || (given && !(given->is_local && given->holderCount()))) [[unlikely]]
            return false;
        const OB_RUNTIME_CLASS* type = given ? ob_as_local(given)->runtimeClass() : nullptr;
        if (type && type->is_automatic)
            return false;
        // Assigning the same instance again changes no holder.
        if (old == given)
            return true;
        const bool is_holder = can_hold();
        // A holder lets go of the old instance, which must survive that: with two holders one is
        // left, with one the instance would end here. For a variable of an unseen call it is
        // enough that the call holds no instance at all.
        if (is_holder ? old && old->holderCount() < 2 : inner_call()->held_count != 0)
            return false;
        // Shows without a search that the class is allowed: null always is, and so is the class of
        // the old instance. With an empty target it has to be exactly the declared class, which
        // for an unseen call's variable is found by its distance from the start of the locals.
        const bool is_known =
            !type       ? true
            : old       ? type == ob_as_local(old)->runtimeClass()
            : is_holder ? type->handle == to->type && type->group->id == group(step->b)
                        : type == inner_call()->callee->class_of(reinterpret_cast<const uint8_t*>(to) -
                                                                 block->bases.address[RT_LOCALS]);
        if (!is_known)
            return false;
        // The variables of an unseen call aren't entered as holders, so the bare pointer is
        // enough. The caller's side keeps the instance alive meanwhile.
        if (!is_holder) {
            to->instance = given;
            return true;
        }
        // A holder is known by the address of its pointer. So the old instance has to forget this
        // address before the pointer changes, and the new one learns it afterwards.
        if (old)
            old->removeReference(&to->instance);
        to->instance = given;
        if (given)
            given->insertReference(&to->instance, OB_HOLDER_TRACED);
        return true;
    }
    RT_INLINE bool assign_reference() {
        if (assign_plainly()) [[likely]]
            return ended(true);
        const bool is_done = rt_assign_reference(ctx, instance_target(), cell(step->a));
        // The target may be a field of an instance that a slot was still holding. The slot lets go
        // once the store is done, and not if the handlers have to repeat it.
        if (is_done && step->store.lets_go)
            let_go(slots() + step->store.depth);
        return ended(is_done);
    }
    RT_INLINE bool assign_instance() {
        // A structure is copied into the target where that is possible. Otherwise the assignment
        // goes on as one of a reference, which makes its own tests.
        const bool is_done =
            !is_watched() && rt_assign_structure(ctx, cell(step->c), cell(step->a), borrowers());
        return is_done ? ended(true) : assign_reference();
    }
    // A new instance needs a holder at once, which the variable of an unseen call isn't.
    RT_INLINE bool can_hold() const { return block->is_entered || !stores_into_local(); }
    RT_INLINE bool can_hold_new() const { return can_hold() || inner_call()->can_hold_another(); }
    RT_INLINE bool assign_new() {
        // Read before `step` moves. A failure leaves `step` where it is, and the code at the label
        // ASSIGN_NEW then chooses between a replay and the following steps.
        const uint16_t steps = step->store.steps;
        const bool is_done = !is_watched() && running_group() &&
                             rt_assign_new_instance(ctx, instance_target(),
                                                    rt_known_class(ctx, running_group(), step->a.offset));
        forget();
        step += is_done ? steps : 0;
        return is_done;
    }

    RT_INLINE bool return_new() {
        // Gives true in either case. When the instance couldn't be made straight for the caller,
        // `step` goes on by one, to the steps that do it in the ordinary way.
        const bool is_done = !block->is_entered && !is_watched() && running_group() &&
                             rt_make_returned(ctx, inner_call(), slot(step->c),
                                              rt_known_class(ctx, running_group(), step->a.offset));
        forget();
        step += is_done ? step->store.steps : 1;
        return true;
    }

    // --- Jumps ---------------------------------------------------------------------------------------------

    RT_INLINE bool is_stopped() const { return ctx->stop.load(std::memory_order_relaxed); }

    // As a true branch, which the processor predicts: a conditional move would make the next step wait.
    RT_INLINE void follow(const RT_STEP* test, bool yes) {
        // `test` needn't be the current step: count_to passes the one after it, whose jump it
        // takes over.
        if (mostly(yes)) {
            step = test->branch.yes;
            // The empty statement generates no instruction, but it makes the two ways differ, so
            // the compiler can't fold them into a conditional move.
            asm volatile("");
        } else {
            step = test->branch.no;
        }
    }
    RT_INLINE bool branch(const RT_STEP* test, bool yes) {
        // A loop has to come through a jump, so this is where a request to stop is noticed. The
        // handlers then take it up from the same instruction.
        if (is_stopped()) [[unlikely]]
            return false;
        follow(test, yes);
        return true;
    }

    // The tests of a `choose case` follow each other, so its value is read once for all.
    RT_INLINE bool choose(auto is_case) {
        if (is_stopped()) [[unlikely]]
            return false;
        for (;;) {
            const RT_STEP* const test = step;
            const OBDATA* other = cell(test->b);
            // The value that all tests share has been checked by the caller of `choose`; here it
            // is the other side's turn.
            if (other->is_null()) [[unlikely]] // It may stand for a parameter that steps can't read.
                return false;
            if (is_case(other)) {
                step = test->branch.yes;
                return true;
            }
            step = test->branch.no;
            // The chain goes on as long as the next step has the same action and reads the same
            // cell. For the value 2 and the cases 1 and 2, the first test leads to the second
            // without a dispatch. A step at or before this one ends the chain, so that no loop can
            // run in here without noticing a stop.
            if (step->action != test->action || step->a != test->a || step <= test)
                return true;
        }
    }

    // The limit is read when the counter has changed, since it may be the counter.
    template <RT_NUMBER TYPE>
    RT_INLINE bool count_to(auto limit) {
        OBDATA* counter = cell(step->a);
        Number<TYPE> by;
        if (!read<TYPE>(cell(step->b), &by) || is_stopped()) [[unlikely]]
            return false;
        // Wraps round rather than overflows. The old value is read before its null test, which is
        // harmless because nothing is written until both tests have passed.
        const auto reached = ot_unchecked<OT_ADD>(static_cast<Number<TYPE>>(counter->value), by);
        if (counter->is_null() || !write<TYPE>(counter, reached)) [[unlikely]]
            return false;
        // The step after this one is the comparison of the loop, and its jump is done here as
        // well. A counter of 3 with a step of 1 and a limit of 4 becomes 4 and goes round again;
        // the next time 5 is stored and the loop ends.
        follow(step + 1, reached <= limit());
        return true;
    }
    template <RT_NUMBER TYPE>
    RT_INLINE bool count() {
        // The limit belongs to the comparison in the next step. It has to be known not to be null
        // before the counter changes, because a replay would otherwise count twice.
        const OBDATA* limit = cell(step[1].b);
        return !limit->is_null() && count_to<TYPE>([=] { return static_cast<Number<TYPE>>(limit->value); });
    }
    RT_INLINE bool count_items() {
        const OB_NARRAY* array = array_in(cell(step[1].b));
        // The bound is asked for anew in each round, since the body of the loop may have made the
        // array longer.
        return array && count_to<LONG>([=] { return upper_bound(array); });
    }
    RT_INLINE bool if_within() {
        const OB_NARRAY* array = array_in(cell(step->b));
        int32_t number;
        return array && read<LONG>(cell(step->a), &number) && branch(step, number <= upper_bound(array));
    }

    RT_INLINE bool pass_table() {
        // False is no failure: the code at the label PASS_TABLE then lets the steps that follow
        // make an array. An array that is lent already is passed on, and those steps are left out.
        const bool is_lent = (cell(step->a)->flags & OB_REFERENCE) == OB_REF_READONLY;
        step += is_lent ? step->b.offset : 0;
        return is_lent;
    }

    // --- Slots ---------------------------------------------------------------------------------------------

    RT_INLINE bool push_value() {
        // Tests the kind of storage on the word that was loaded, with the kind shifted to where
        // OB_STORAGE has it. Cells of the kind OB_KIND_CONSTANT are left to the handlers, here and
        // in the other steps that push.
        if ((form_of(cell(step->a)) & OB_STORAGE) == (OB_KIND_CONSTANT << 10)) [[unlikely]]
            return false;
        sf_load(slot(step->c), cell(step->a), group(step->b));
        return next();
    }
    RT_INLINE bool push_plain() {
        const OBDATA* from = cell(step->a);
        uint32_t form;
        std::memcpy(&form, &from->flags, sizeof form);
        if ((form & OB_STORAGE) == (OB_KIND_CONSTANT << 10)) [[unlikely]]
            return false;
        // Flags and type go into the slot as the one word they were read as, together with the
        // marks that the translation has prepared. So nothing has to be taken apart and put
        // together again.
        sf_set_marked(slot(step->c), from->value, form | step->marks);
        return next();
    }
    RT_INLINE bool push_double() {
        double number;
        if (!read<DOUBLE>(cell(step->a), &number)) [[unlikely]]
            return false;
        sf_set_in_room(slot(step->c), number, false, OB_DOUBLE);
        return next();
    }
    RT_INLINE bool push_lvalue() {
        if (cell(step->a)->storage() == OB_KIND_CONSTANT) [[unlikely]]
            return false;
        sf_load_lvalue(slot(step->c), cell(step->a), group(step->b));
        return next();
    }
    RT_INLINE bool push_held_lvalue() {
        OB_OBJECT_LOCAL* instance = local_instance(cell(step->a));
        // The field is looked for as for a store. Null covers both a cell without an instance and
        // a field that needs a handler.
        OBDATA* field = field_of<true>(instance);
        if (!field) [[unlikely]]
            return false;
        OB_VALUE_SLOT* target = slot(step->c);
        sf_load_lvalue(target, field, instance->runtimeClass()->group->id);
        // The slot points into the instance, which might end before the store comes. So the slot
        // becomes a holder itself, and the flag tells find_target and let_go that there is
        // something to release.
        target->node.slot.flags |= SF_SLOT_HOLDS_INSTANCE;
        *sf_held_instance(target) = instance;
        instance->insertReference(sf_held_instance(target), OB_HOLDER_ROOT);
        return ended(true);
    }
    // Who stores an instance through it takes the variable for a holder.
    RT_INLINE bool push_packet() {
        OBDATA* variable = cell(step->a);
        if (variable->storage() == OB_KIND_CONSTANT || (!block->is_entered && variable->is_object()))
            return false;
        sf_refer(slot(step->c), ot_packet_to(variable, group(step->b)));
        return ended(true);
    }
    RT_INLINE bool push_plain_packet() {
        OBDATA* variable = cell(step->a);
        if (variable->storage() == OB_KIND_CONSTANT) [[unlikely]]
            return false;
        // The packet gets its type from the step and its flags from the variable, and has no
        // group. It names the variable itself, so what the callee stores arrives there.
        sf_refer(slot(step->c), {OB_REFPAK_CELL, OB_NO_GROUP, step->b.offset, variable->flags, {variable}});
        return next();
    }
    RT_INLINE bool push_same_packet() {
        const OBDATA* argument = cell(step->a);
        // An argument that was itself passed by reference hands on the packet it has got, so the
        // next callee refers to the original variable and not to this parameter.
        if (!argument->is_packet() || !argument->packet) [[unlikely]]
            return false;
        sf_set_packet(slot(step->c), argument->packet);
        slot(step->c)->node.slot.flags = OB_SLOT_LVALUE;
        return next();
    }
    RT_INLINE bool push_character() {
        const OBDATA* character = cell(step->a);
        if (!holds_word(character)) [[unlikely]]
            return false;
        sf_lend_room(slot(step->c), std::array{static_cast<char16_t>(character->value), u'\0'}, OB_STRING);
        // The unit and its closing zero fit into the slot's own room, so that the text needs no
        // memory from the heap.
        return next();
    }
    // Elements of decimals take the array's scale when they become targets.
    RT_INLINE bool push_item_lvalue() { return cell(step->a)->type != OB_DEC && push_lvalue(); }
    RT_INLINE bool push_any() {
        const OBDATA* value = cell(step->a);
        // Words and texts are copied as they are. Instances need the test below, and the rest is
        // divided by type at the end; a type that has no branch of its own fails at the guard in
        // push_double.
        if (holds_word(value) || rt_holds_text(value))
            return push_value();
        if (const OB_OBJECT_LOCAL* instance = local_instance(value)) {
            if (!instance->holderCount() || instance->runtimeClass()->is_automatic) [[unlikely]]
                return false; // The slot can still have what the handler reads.
            sf_set(slot(step->c), instance, OB_NEW_POINTER, value->type, group(step->b));
            return next();
        }
        return value->type == OB_DEC        ? push_decimal()
               : value->type == OB_LONGLONG ? push_longlong()
                                            : push_double();
    }
    RT_INLINE bool push_this() {
        OB_OBJECT_LOCAL* instance = running_instance();
        if (!instance) [[unlikely]]
            return false;
        const OB_RUNTIME_CLASS* type = instance->runtimeClass();
        sf_set(slot(step->c), instance, OB_NEW_POINTER, type->handle, type->group->id);
        return next();
    }
    RT_INLINE bool push_reference() {
        const OB_GROUP* group = running_group();
        sf_set(slot(step->c), cell(step->a)->value, 0, OB_VOID, group ? group->id : OB_NO_GROUP);
        return next();
    }
    RT_INLINE bool drop() {
        // Nothing is freed here. A value in a block outside the slot's own room may need that, so
        // it is left to the handler.
        return next(cell(step->a)->storage() != OB_KIND_POINTER || ot_in_own_room(cell(step->a)));
    }
    RT_INLINE bool push_literal() {
        ot_slot_copy(slot(step->c), slot(step->a));
        return next();
    }
    template <RT_NUMBER TYPE>
    RT_INLINE bool spill() {
        // The double is built in the slot's room, which the slot then points to. For words the
        // translation gives the type in `b`, since the accumulator doesn't know whether its 16
        // bits were, say, a number or something else.
        if constexpr (TYPE == DOUBLE)
            sf_set(slot(step->c), new (slot(step->c)->room) double(real), OB_NEW_POINTER, OB_DOUBLE);
        else
            sf_set(slot(step->c), sf_value_word(accumulator<TYPE>()), TYPE == INT ? OB_NEW_WORD : OB_NEW_LONG,
                   step->b.offset);
        return next();
    }

    // --- Cells that have to be found -----------------------------------------------------------------------

    // An item's group is that of its array, which the steps that push it know.
    RT_INLINE bool found(OBDATA* cell) {
        // From here on the steps reach the cell through the base that `c` names, until another
        // step sets that base.
        block->bases.address[step->c.base] = reinterpret_cast<uint8_t*>(cell);
        return next();
    }
    RT_INLINE bool found(OBDATA* cell, uint16_t group) {
        block->bases.group[step->c.base] = group;
        return mostly(cell) && found(cell);
    }

    RT_INLINE bool find_shared(uint16_t group, uint32_t id) {
        // Follows the way from the group to its shared variables, and each link may be missing.
        // The number is held against `used` before the entry is touched, and an entry that isn't
        // defined is refused.
        const OB_GROUP_SLOT* place = ob_group_slot(ctx, group);
        const OB_LOOKUP* variables = place && place->shared ? place->shared->lookup : nullptr;
        OB_LOOKUP_ENTRY* entry = variables && id < variables->used ? &variables->entries[id] : nullptr;
        return entry && entry->is_defined() && entry->node.storage() != OB_KIND_CONSTANT &&
               found(&entry->node, group);
    }
    RT_INLINE bool find_shared() {
        return running_group() && find_shared(running_group()->id, step->a.offset);
    }

    RT_INLINE bool find_global() {
        const OB_GLBSYM_TABLE* symbols = running_group() ? running_group()->globals : nullptr;
        if (!symbols || step->a.offset >= symbols->used)
            return false;
        OB_GLBSYM_ENTRY* symbol = &symbols->entries[step->a.offset];
        // The state is taken once into a copy, so that both questions are put to the same state. A
        // symbol that isn't resolved yet, or isn't a variable, goes to the handlers.
        const OB_GLBSYM_ENTRY state = ob_glbsym_state(*symbol);
        return state.is_resolved() && state.kind() == OB_GLBSYM_VAR && find_shared(symbol->group, symbol->id);
    }

    RT_INLINE bool find_target() {
        OB_VALUE_SLOT* target = slot(step->a);
        if (target->node.is_packet() || !can_let_go(target))
            return false;
        // With an offset in `b` the slot holds on to its instance, and the step that stores lets
        // go later. Otherwise this happens now, which can_let_go has allowed.
        if (!step->b.offset)
            let_go(target);
        return found(target->node.cell, OB_NO_GROUP);
    }
    // Of the instance that the slot holds, whose field the rest of the stretch changes. Others must hold it.
    RT_INLINE static bool can_let_go(OB_VALUE_SLOT* target) {
        if (!(target->node.slot.flags & SF_SLOT_HOLDS_INSTANCE)) [[likely]]
            return true;
        const OB_OBJECT* instance = *sf_held_instance(target); // Scripts may have destroyed it.
        // The slot is one of the holders, so a second one must be there for the instance to
        // outlive the slot's letting go.
        return instance && instance->holderCount() > 1;
    }
    RT_INLINE static void let_go(OB_VALUE_SLOT* target) {
        if (!(target->node.slot.flags & SF_SLOT_HOLDS_INSTANCE)) [[likely]]
            return;
        (*sf_held_instance(target))->removeReference(sf_held_instance(target));
        // With the flag gone the same holder can't be taken out twice.
        target->node.slot.flags &= static_cast<uint8_t>(~SF_SLOT_HOLDS_INSTANCE);
    }

    // Not inlined: else the compiler would merge both ways into one that waits for the number.
    template <bool STORES>
    [[gnu::noinline]] static OBDATA* member_of(OB_OBJECT_LOCAL* instance, uint32_t number) {
        return STORES ? instance->quietField(number) : instance->field(number);
    }
    // Null where a handler has to see to it: to an instance that lives on the stack alone, and to a field
    // that has to be looked for.
    template <bool STORES>
    RT_INLINE OBDATA* field_of(OB_OBJECT_LOCAL* instance) const {
        if (!instance || !instance->holderCount() || (!STORES && ctx->eval_expr_instance)) [[unlikely]]
            return nullptr;
        // The number of the field as the translation knows it, which is used directly unless the
        // branch below finds that the class has another one.
        const uint32_t number = step->field->field;
        if (ctx->clear_new_data) [[unlikely]] {
            // It's a good guess: the processor goes on with that while it looks for the class's own number.
            const uint32_t known = ctx->call_sites
                                       ? ctx->call_sites->fields.find(step->field, instance->runtimeClass())
                                       : OB_NO_ID;
            // Without a table of call sites `known` is OB_NO_ID, and goes the same way as a number
            // that differs from the expected one.
            if (known != number) [[unlikely]]
                return member_of<STORES>(instance, known);
        }
        return STORES ? instance->quietField(number) : instance->field(number);
    }
    template <bool STORES>
    RT_INLINE bool find_field() {
        OB_OBJECT_LOCAL* instance = local_instance(cell(step->a));
        OBDATA* field = field_of<STORES>(instance);
        // The instance may be null, but then the field is as well, and the group isn't asked for.
        return mostly(field) && found(field, instance->runtimeClass()->group->id);
    }
    // A handler may have ended the running instance, or left another one for the next that reads a field to
    // end.
    template <bool STORES>
    RT_INLINE bool see_fields() {
        return next((!block->is_entered || ctx->curr_instance) && (STORES || !ctx->eval_expr_instance));
    }

    RT_INLINE static int32_t upper_bound(const OB_NARRAY* array) {
        // For an array that grows, the number of items in use is also the last subscript, so three
        // items give 3. For a fixed one the upper bound of the first dimension counts.
        return array->kind == OB_NARRAY_DYNAMIC ? static_cast<int32_t>(array->used())
                                                : array->bounds()[0].upper;
    }
    RT_INLINE bool load_upper_bound() {
        const OB_NARRAY* array = array_in(cell(step->a));
        return array && accumulate(upper_bound(array));
    }

    // The handler ends an instance that nothing else holds.
    RT_INLINE bool load_is_valid() {
        const OBDATA* object = cell(step->a);
        return rt_holds_reference(object) && accumulate(object->instance != nullptr);
    }

    RT_INLINE bool load_is_other() {
        const OBDATA *a = cell(step->a), *b = cell(step->b);
        return rt_holds_object(a) && rt_holds_object(b) && accumulate(a->instance != b->instance);
    }

    RT_INLINE bool load_is_null() {
        const OBDATA* value = cell(step->a);
        return value->storage() != OB_KIND_CONSTANT && !value->is_packet() &&
               !ob_is_class_type(value->type) && accumulate(value->is_null());
    }

    RT_INLINE bool dimension(int32_t subscript, uint32_t position) {
        // One comparison tests both bounds, since a subscript that is too small wraps round to a
        // huge number. With first 1, count 10 and stride 3, subscript 4 adds 9 to the position,
        // and subscript 0 fails. The sum stays in the accumulator for the next dimension.
        const uint32_t steps = static_cast<uint32_t>(subscript) - step->range.first;
        return steps < step->range.count &&
               accumulate(static_cast<int32_t>(position + steps * step->range.stride));
    }
    RT_INLINE bool dimension_of_cell(uint32_t position) {
        int32_t subscript;
        return read<LONG>(cell(step->a), &subscript) && dimension(subscript, position);
    }

    RT_INLINE OBDATA* item_at(const OB_NARRAY* array, int32_t subscript) {
        // Counted from the first subscript and without a sign, so one that is too small fails the
        // same test as one that is too large.
        const uint32_t position = static_cast<uint32_t>(subscript) - step->range.first;
        if (!array || position >= step->range.count) [[unlikely]]
            return nullptr;
        // The range in the step comes from the translation. A fixed array is measured by its own
        // count as well, before the address is used.
        if (!mostly(array->kind == OB_NARRAY_DYNAMIC))
            return mostly(position < array->count) ? reinterpret_cast<OBDATA*>(array->elements) + position
                                                   : nullptr;
        // Behind the last item in use a store may lengthen the array, if the step allows it.
        // `grow` has to succeed before the cell is asked for.
        if (!mostly(position < array->dynamic->usedSize) && !grow(array, position))
            return nullptr;
        return ob_unbounded_cell(array, position);
    }
    RT_INLINE bool find_item(int32_t subscript) {
        const OB_NARRAY* array = array_in(cell(step->a));
        OBDATA* item = item_at(array, subscript);
        // The order of the tests matters: a null array has given a null item, and so its element
        // type isn't read.
        return mostly(item) && found(item, ob_key_group(array->element_type));
    }
    RT_INLINE OBDATA* item_at(int32_t subscript) { return item_at(array_in(cell(step->a)), subscript); }
    RT_INLINE OBDATA* item_at_cell() {
        int32_t subscript;
        return read<LONG>(cell(step->b), &subscript) ? item_at(subscript) : nullptr;
    }
    template <RT_NUMBER TYPE>
    RT_INLINE bool load_item(const OBDATA* item) {
        Number<TYPE> number;
        return mostly(item) && read<TYPE>(item, &number) && accumulate(number);
    }
    // A replay finds the array as it would have made it.
    RT_INLINE bool grow(const OB_NARRAY* array, uint32_t position) {
        if (!step->range.grows)
            return false;
        // The usual growth is by one item right behind the last, which is tried without a full
        // call. If that doesn't work, rt_grow_array gets the size that is needed: with 3 items in
        // use, subscript 4 has position 3 and asks for 4.
        if (position == array->dynamic->usedSize && ob_append_word_element(array))
            return true;
        COB_THIS* const session = ctx;
        const bool is_silent = !is_watched();
        return keeping_real([=] { return rt_grow_array(session, array, position + 1, is_silent); });
    }
    RT_INLINE bool append() {
        // Looks ahead to the step that would find the item, because the range and the action are
        // kept there.
        const RT_STEP& find = step[1];
        const OB_NARRAY* array = array_in(cell(step->a));
        int32_t subscript = whole;
        // A refusal isn't a failure: the next step finds the item in the ordinary way. The call
        // that changes the array stands last, after the test that the subscript lies right behind
        // the end: with 3 items counted from 1, that is 4.
        if (!array || array->kind != OB_NARRAY_DYNAMIC || is_watched() ||
            (find.action == RT_ACTION::FIND_ITEM && !read<LONG>(cell(step->b), &subscript)) ||
            static_cast<uint32_t>(subscript) - find.range.first != array->dynamic->usedSize ||
            !rt_append_structure(ctx, array, cell(step->c), step->store.consumes_a))
            return next();
        // Passes over the steps that would have found the item and filled it.
        step += step->store.steps;
        forget();
        return true;
    }
    RT_INLINE bool find_item() {
        int32_t subscript;
        return read<LONG>(cell(step->b), &subscript) && find_item(subscript);
    }
    template <RT_NUMBER TYPE>
    RT_INLINE bool move_item() {
        const OBDATA* item = item_at_cell();
        Number<TYPE> number;
        return next(mostly(item) && read<TYPE>(item, &number) && write<TYPE>(cell(step->c), number));
    }
    template <RT_NUMBER TYPE>
    RT_INLINE bool set_item() {
        // Here `c` is the source and the item the target, the other way round than in move_item.
        // An array that has grown before the number turns out to be null does no harm to a replay.
        OBDATA* item = item_at_cell();
        Number<TYPE> number;
        return next(mostly(item) && read<TYPE>(cell(step->c), &number) && write<TYPE>(item, number));
    }
    RT_INLINE bool find_decimal(auto... subscript) {
        const OBDATA* array = cell(step->a);
        // All three are read before the item is looked for. find_item moves `step` on, so
        // `step->c` would then belong to the next step, and it sets a base that the array's own
        // cell may have been reached through.
        const uint16_t type = array->type, scale = ob_subkind(array->flags);
        const RT_OPERAND item = step->c;
        if (!find_item(subscript...))
            return false;
        // The item gets the scale of its array, which an element by itself needn't have. Items of
        // other types keep their flags.
        if (type == OB_DEC && cell(item)->type == OB_DEC)
            cell(item)->flags = ob_with_subkind(cell(item)->flags, scale);
        return true;
    }

    // --- Calls (rtactivation.h) ----------------------------------------------------------------------------

    RT_INLINE const RT_CALL_SITE* find_site(const OB_RUNTIME_CLASS* receiver) const {
        return ctx->call_sites ? ctx->call_sites->find(step->call_site.behind, receiver) : nullptr;
    }

    RT_INLINE bool is_watched() const { return rt_is_watched(ctx); }

    // It is rt_set_variables for a callee that has only numbers.
    RT_INLINE static bool set_variables(OB_LOOKUP_ENTRY* variable, const RT_CALLEE* callee,
                                        const OB_VALUE_SLOT* argument, uint32_t count) {
        // The variables come from a call that has ended, so they still have old values. The first
        // loop writes the parameters and the second the rest, so that none is left over.
        const OB_LOOKUP_ENTRY* const end = variable + callee->variable_count;
        for (const OB_VALUE_SLOT* last = argument + count; argument != last; ++argument, ++variable) {
            // A failure halfway leaves some parameters set. The call hasn't begun, and its
            // variables are written again at the next attempt.
            if (!rt_take_number(&variable->node, argument->node)) [[unlikely]]
                return false;
        }
        for (const OB_LOOKUP_ENTRY* declared = callee->declared + count; variable != end;
             ++declared, ++variable) {
            // Words get their declared starting value. A double lies in a room of its own, and
            // that room is set to 0; copying the word would replace the pointer.
            if (variable->node.type != OB_DOUBLE)
                variable->node.value = declared->node.value;
            else
                *variable->node.number = 0;
        }
        return true;
    }

    RT_INLINE bool call_unseen(const RT_CALL_SITE* site, OB_OBJECT* instance) {
        RT_CALLEE* callee = site ? site->callee : nullptr;
        // Whatever speaks against an unseen call is found out while `block` and `step` are still
        // those of the caller, so that the label can take another way. The order counts: a spare
        // must exist before its bases are set.
        if (!callee || !step->call_site.steps_taken || is_watched() ||
            (step->call_site.frees_receiver && !rt_can_take_receiver(*callee, instance)) ||
            (!callee->spare && !ctx->call_sites->add_spare(ctx, callee)) ||
            !rt_set_fields(&callee->spare->bases, instance, callee->program)) [[unlikely]]
            return false;
        RT_INNER_CALL* call = callee->spare;
        OB_VALUE_SLOT* scratch = slot(step->b);
        const uint32_t count = step->call_site.count;
        // Both masks have one bit for each argument. A bit in both means that the argument was
        // passed without a copy and the callee isn't sure to do without one; exposed arguments
        // need one in any case.
        if ((step->call_site.uncopied & callee->unsure_arguments || step->call_site.exposed) &&
            !rt_copy_unlent(ctx, *callee, block, step)) [[unlikely]]
            return false;
        // The callee's slots have to fit on the stack together with the scratch slot. The
        // arguments lie right below that: with 2 of them and the scratch at slot 10, they are 8
        // and 9.
        if (scratch + callee->program->max_stack >= ctx->stack_base + ctx->stack_capacity ||
            !(mostly(callee->has_only(RT_CALLEE::Variable::NUMBERS))
                  ? set_variables(call->variables(), callee, scratch - count, count)
                  : rt_set_variables(call, scratch - count))) [[unlikely]]
            return false;
        call->instance = instance;
        // A receiver that nothing else holds would have no holder during its own call, so the call
        // holds it.
        if (instance && step->call_site.frees_receiver && !instance->holderCount())
            rt_hold_in_call(call, instance);
        begin(call, callee, scratch);
        return true;
    }
    RT_INLINE void begin(RT_INNER_CALL* call, RT_CALLEE* callee, OB_VALUE_SLOT* scratch) {
        forget();
        sf_set(scratch, uint64_t{0}, OB_NULL, OB_VOID); // Others may look at all slots below the top.
        // Takes the call out of the spares, so that a routine that calls itself gets another one
        // with variables of its own.
        callee->spare = call->next;
        // The callee's slots begin behind the scratch slot, which has just been made an empty
        // value.
        call->bases.address[RT_SLOTS] = reinterpret_cast<uint8_t*>(scratch + 1);
        call->caller = block;
        // The step of the call is kept, because the end needs it to find the slot for the result
        // and the steps to pass over.
        call->step = step;
        call->first_borrower = nullptr;
        block = call;
        step = callee->program->steps;
    }

    RT_INLINE bool prepare(const OB_RUNTIME_CLASS* receiver, OB_OBJECT* instance) {
        // The call itself lies further on, behind the steps that pass its arguments. Its step says
        // which site is meant and where the slots end.
        const RT_STEP* const prepared = step + step->c.offset;
        const RT_CALL_SITE* site =
            ctx->call_sites ? ctx->call_sites->find(prepared->call_site.behind, receiver) : nullptr;
        RT_CALLEE* callee = site ? site->callee : nullptr;
        // The steps that follow write straight into the callee's variables, so its signature has
        // to be the one they were made for. The other tests are those of any unseen call, done
        // before the first argument is passed.
        if (!callee || callee->signature != step->signature || is_watched() ||
            (!callee->spare && !ctx->call_sites->add_spare(ctx, callee)) ||
            !rt_set_fields(&callee->spare->bases, instance, callee->program) ||
            slot(prepared->b) + callee->program->max_stack >= ctx->stack_base + ctx->stack_capacity)
            [[unlikely]] {
            // Not a failure: behind the prepared call begins the ordinary way, which puts the
            // arguments into slots.
            step = prepared + 1;
            return true;
        }
        RT_INNER_CALL* call = callee->spare;
        call->instance = instance;
        // The two bases let the next steps reach the call and its variables like any other cells.
        // The call isn't running yet, and `block` stays the caller's.
        block->bases.address[RT_CALLED] = reinterpret_cast<uint8_t*>(call);
        block->bases.address[RT_PASSED] = call->bases.address[RT_LOCALS];
        return next();
    }
    RT_INLINE RT_INNER_CALL* called() const {
        return reinterpret_cast<RT_INNER_CALL*>(block->bases.address[RT_CALLED]);
    }
    RT_INLINE bool call_prepared() {
        RT_INNER_CALL* call = called();
        RT_CALLEE* callee = call->callee;
        // The parameters have been written by the steps before. Variables beyond them still have
        // what an earlier call left, and are cleared.
        if (callee->variable_count != callee->parameters)
            rt_clear_locals(call);
        call->has_data = callee->has_data;
        begin(call, callee, slot(step->b));
        return true;
    }
    RT_INLINE bool pass_text() {
        const OBDATA* text = cell(step->a);
        OBDATA* parameter = cell(step->c);
        if (!rt_holds_text(text)) [[unlikely]]
            return false;
        // The parameter borrows the caller's text, and the flag says so: the end of the call must
        // not free it. A null is cleared at the same time, since there is a text now.
        parameter->text = text->text;
        rt_set_flags(parameter, (parameter->flags & ~OB_NULL) | OB_BORROWED);
        return next();
    }
    RT_INLINE void pass_packet(OB_REFPAK* packet) {
        constexpr uint16_t OF_THE_PACKET = OB_REFERENCE | OB_STORAGE | OB_BORROWED;
        OBDATA* parameter = cell(step->c);
        parameter->packet = packet;
        // How the value is kept comes from the packet, and the remaining flags of the parameter
        // stay. The old bits have to be cleared first, because the parameter may have been used
        // for another kind of variable before.
        rt_set_flags(parameter,
                     (parameter->flags & ~OF_THE_PACKET) | OB_REF_PACKET | (packet->flags & OB_STORAGE));
        // One of the callee's bases is pointed at the variable itself, so that its steps needn't
        // go through the packet.
        rt_set_reference(&called()->bases, step->b.base, packet->cell, packet->group);
    }
    RT_INLINE bool pass_packet() {
        OBDATA* variable = cell(step->a);
        if (variable->storage() == OB_KIND_CONSTANT) [[unlikely]]
            return false;
        // The packet lies in the call and so lasts as long as the parameter that points to it. Its
        // place is that of the base it is for.
        OB_REFPAK* packet = &called()->packets[step->b.base];
        *packet = {OB_REFPAK_CELL,
                   OB_NO_GROUP,
                   step->b.offset,
                   static_cast<uint16_t>(variable->flags & ~OB_BORROWED),
                   {variable}};
        pass_packet(packet);
        return next();
    }
    RT_INLINE bool pass_same_packet() {
        const OBDATA* argument = cell(step->a);
        // A packet of another kind has no cell that a base could point to.
        if (!argument->is_packet() || !argument->packet || argument->packet->kind != OB_REFPAK_CELL)
            [[unlikely]]
            return false;
        pass_packet(argument->packet);
        return next();
    }

    RT_INLINE OB_RUNTIME_CLASS* class_to_construct() const {
        return running_group() ? rt_known_class(ctx, running_group(), step->c.offset) : nullptr;
    }
    RT_INLINE bool construct_unseen(const RT_CALL_SITE* site, OB_RUNTIME_CLASS* type) {
        // call_unseen changes both `block` and `step`, so the place is kept for the case that the
        // construction is refused.
        const RT_STEP* const at = step;
        if (is_stopped() || ctx->initialising_instances || !call_unseen(site, nullptr))
            return false;
        if (rt_construct_in(ctx, inner_call(), type)) [[likely]]
            return true;
        // Undoes the beginning of the call: the call goes back to the spares, and block and step
        // are again the caller's, as if nothing had been tried.
        rt_give_back(inner_call());
        block = block->caller;
        step = at;
        return false;
    }

    // An ancestor's event that nobody has written, such as most scripts of create events call first.
    RT_INLINE bool pass_over_silent(const RT_CALL_SITE* site) {
        if (!site || !site->is_silent || !step->call_site.steps_taken || is_watched())
            return false;
        // The instruction leaves a result even though nothing has run: a null goes into the slot,
        // and then the steps that would have made the call are passed over.
        sf_set(slot(step->a), uint64_t{0}, OB_NEW_LONG | OB_NULL, OB_VOID);
        step += step->call_site.steps_taken;
        return true;
    }

    // Of a dynamic call, which may meet others than the routine declares.
    RT_INLINE bool fit_arguments(const RT_CALL_SITE* site) {
        const uint32_t count = step->call_site.count;
        // There is nothing to fit without a callee, or when the call isn't one by name. True then
        // lets call_unseen decide.
        return !site || site->kind != RT_SITE_KIND::ByName || !site->callee ||
               rt_fit_arguments(ctx, *site, slot(step->b) - count, count);
    }

    // The function's result says that the event has run.
    RT_INLINE bool triggered() {
        sf_set(slot(step->a), uint64_t{1}, OB_NEW_WORD, OB_INT);
        step += step->b.offset;
        return next();
    }

    RT_INLINE bool call_short() {
        const RT_STEP::ShortCall& call = step->short_call;
        OB_VALUE_SLOT* const arguments = slot(step->a);
        // The first argument's slot also takes the result. Temporaries have to be freed after the
        // function, so calls that have some go through rt_try_short_call.
        const bool is_done =
            !is_watched() && (mostly(!call.temporaries) ? call.function(ctx, arguments, call.count, arguments)
                                                        : rt_try_short_call(ctx, call.function, arguments,
                                                                            call.count, call.temporaries));
        forget();
        // When the function has done its work the whole call is passed over. Otherwise `step` goes
        // on by one, to the ordinary call, and this is why the member gives true either way.
        step += is_done ? call.steps : 1;
        return true;
    }

    RT_INLINE bool call_pure(const RT_CALL_SITE* site) {
        const RT_STEP::CallSite& call = step->call_site;
        const bool is_done =
            site && site->pure_function && call.steps_taken && !is_watched() &&
            rt_try_pure_call(ctx, *site, slot(step->a), call.count, call.temporaries, call.result);
        forget();
        // False leaves `step` in place, since the label then goes on to call the same site through
        // the context.
        step += is_done ? call.steps_taken : 0;
        return is_done;
    }

    // Any other callee gets its arguments as the code would have made them.
    RT_INLINE bool copy_arguments() {
        const RT_STEP::CallSite& site = step->call_site;
        return !site.uncopied || rt_copy_arguments(ctx, slot(step->b) - site.count, site.uncopied);
    }

    // Of a call that has ended well in the context.
    RT_INLINE bool take_result() {
        const RT_STEP::CallSite& site = step->call_site;
        OB_VALUE_SLOT* const scratch = block->run->scratch;
        if (!rt_simply_goes_on(ctx, sf_take_result(ctx, scratch, site.result))) [[unlikely]]
            return false;
        // The short way leaves out the steps that clean up after a call. So if there are
        // temporaries or a receiver to free, the result stays in the scratch slot and those steps
        // run.
        if (!site.steps_taken || site.temporaries || site.frees_receiver) {
            step += site.steps;
            return true;
        }
        sf_move(slot(step->a), scratch);
        sf_clear(scratch);
        step += site.steps_taken;
        return true;
    }

    // Ends the call and gives the caller's slot for the result, which may be an instance that only the call
    // has. Null when the call has failed in the end: then the next step tells it.
    RT_INLINE OB_VALUE_SLOT* end_call(OB_OBJECT* result = nullptr) {
        RT_INNER_CALL* call = inner_call();
        // An entered call is known to the context, too, and has to be taken back there. An unseen
        // one is just given back to its callee.
        if (call->is_entered)
            return leave_call(call, result);
        if (call->has_data) [[unlikely]]
            rt_free_variables(ctx, call, result);
        forget();
        // The call becomes a spare again, but the lines below still read its caller and step. So
        // nothing that could start another call may come in between.
        rt_give_back(call);
        block = call->caller;
        step = call->step + call->step->call_site.steps_taken;
        return slot(call->step->a);
    }
    RT_INLINE OB_VALUE_SLOT* leave_call(RT_INNER_CALL* call, OB_OBJECT* result) {
        // A step that belongs to no program. When leaving has failed it becomes the next step, so
        // that the dispatch goes to FAIL without a test in each kind of return.
        static constexpr RT_STEP FAILED = {RT_ACTION::FAIL, 0, {}, {}, {}, {}};
        const RT_STEP* at = call->step;
        ctx->stack_top = slots();
        block = call->caller;
        const bool is_done = rt_return_from_call(ctx, call, result);
        forget();
        find_fields_again();
        step = is_done ? at + at->call_site.steps_taken : &FAILED;
        return is_done ? slot(at->a) : nullptr;
    }

    RT_INLINE bool returns_as(OB_VALUE_TYPE suffix, const OB_OBJECT* instance = nullptr) const {
        // The outermost block has no caller among the steps, so its return goes on to the
        // following step. Callers of this member answer a no with `next`, not with a replay.
        if (!block->caller)
            return false;
        const RT_INNER_CALL* call = inner_call();
        const uint8_t result = call->step->call_site.result;
        // An unseen call without data can simply end. If it holds instances, has late structures
        // or refers to fields, rt_can_end_unseen has to agree, and gets the instance that is being
        // returned.
        return (result == suffix || result == OB_ANY) &&
               (call->is_entered || !call->has_data ||
                !(call->held_count || call->callee->has(RT_CALLEE::Variable::LateStructure) ||
                  call->refers_to_fields) ||
                rt_can_end_unseen(ctx, call, instance));
    }
    RT_INLINE bool return_word(uint64_t value, uint16_t flags, uint16_t type, uint16_t group = OB_NO_GROUP) {
        if (!returns_as(OB_VOID))
            return next();
        OB_VALUE_SLOT* const result = end_call();
        // After end_call `step` is the caller's. A call whose result is dropped at once then needs
        // no value in the slot, and the drop is passed over as well.
        if (step->action == RT_ACTION::DROP) // The call is a statement by itself.
            return next();
        if (result)
            sf_set(result, value, flags, type, group);
        return true;
    }
    RT_INLINE bool return_reference(const OBDATA* reference) {
        // Copied out first: ending the call frees its variables, and `group` would then answer for
        // the caller's block.
        const uint16_t flags = reference->flags, type = reference->type, class_group = group(step->b);
        OB_OBJECT* instance = reference->instance;
        if (!returns_as(OB_VOID, instance))
            return next();
        if (OB_VALUE_SLOT* result = end_call(instance))
            sf_set(result, instance, flags, type, class_group);
        return true;
    }
    // What only the ending call has needn't be copied.
    RT_INLINE bool return_structure() {
        OBDATA* variable = cell(step->a);
        OB_OBJECT_LOCAL* instance = local_instance(variable);
        const uint16_t flags = variable->flags, type = variable->type, class_group = group(step->b);
        // The variable has to be the one holder of the structure. Removing it as such comes last
        // among the tests, because it changes something; from then on the result is in charge of
        // the instance.
        if (!returns_as(OB_VOID) || !instance || instance->holderCount() != 1 ||
            variable->flags & OB_REFERENCE ||
            instance->removeReference(&variable->instance) !=
                KX_OK) // One that is lent has its holder elsewhere.
            return next();
        if (OB_VALUE_SLOT* result = end_call(instance))
            sf_set(result, instance, flags, type, class_group);
        return true;
    }
    // A text that would end with the call moves to the caller. One that outlives it is copied, or only lent.
    RT_INLINE bool return_text(OBDATA* result) {
        if (!returns_as(OB_VOID))
            return next();
        // There are three ways. A text that the ending call owns is marked as borrowed, so that
        // the call's end doesn't free it, and the result takes it over. One that stays good and is
        // used at once is lent. Anything else is copied.
        const bool is_own = step->a.base == RT_SLOTS || step->a.base == RT_LOCALS;
        char16_t* text = result->text;
        uint16_t flags = OB_NEW_POINTER;
        if (is_own && rt_owns_data(result))
            result->flags |= OB_BORROWED;
        else if (step->a.base != RT_SLOTS && !(result->flags & OB_REFERENCE) && !block->is_entered &&
                 inner_call()->step->call_site.is_used_at_once &&
                 ((step->a.base == RT_FIELDS && !inner_call()->held_count) || step->a.base == RT_LITERALS ||
                  !rt_ends_text(inner_call(), text, !is_own)))
            flags |= OB_BORROWED;
        else if (!(text = ob_dup_string(ctx, text)))
            return ended(true);
        // If the end of the call has failed there is no slot, and a text that was moved or copied
        // would have no owner. One that was merely lent isn't freed.
        if (OB_VALUE_SLOT* taken = end_call())
            sf_set(taken, text, flags, OB_STRING);
        else if (!(flags & OB_BORROWED))
            ob_free_memory(ctx, text);
        return true;
    }
    // The number may be in a variable that ends with the call.
    RT_INLINE bool return_wide_number(const OBDATA* result) {
        const uint16_t type = result->type;
        if (!returns_as(static_cast<OB_VALUE_TYPE>(type)) || !result->data)
            return next();
        // The bytes are taken into locals before the call ends, since its variables may be used
        // again. A decimal has 16 bytes and a 64-bit number 8, for which the upper half stays 0.
        const auto* halves = static_cast<const char*>(result->data);
        uint64_t low, high = 0;
        std::memcpy(&low, halves, sizeof low);
        if (type == OB_DEC)
            std::memcpy(&high, halves + sizeof low, sizeof high);
        if (OB_VALUE_SLOT* taken = end_call()) {
            std::memcpy(taken->room, &low, sizeof low);
            std::memcpy(taken->room + sizeof low, &high, sizeof high);
            sf_set(taken, taken->room, OB_NEW_POINTER, type);
        }
        return true;
    }
    RT_INLINE bool return_moment(const OBDATA* result) {
        // A temporary that owns its moment would have to be freed as well, so it takes the
        // ordinary way.
        if (!returns_as(OB_VOID) || (step->a.base == RT_SLOTS && rt_owns_data(result)))
            return next();
        const uint16_t type = result->type;
        ShrDateTime moment;
        std::memcpy(&moment, result->data, sizeof moment);
        if (OB_VALUE_SLOT* taken = end_call())
            sf_lend_room(taken, moment, type);
        return true;
    }
    RT_INLINE bool return_cell() {
        OBDATA* result = cell(step->a);
        // Goes from the most frequent forms to the rare ones, and each branch settles the matter:
        // a branch that can't end the call goes on to the next step, where the ordinary return
        // stands.
        if (holds_word(result))
            return return_word(result->value, result->flags, result->type, group(step->b));
        if (result->is_object() && !ob_subkind(result->flags) &&
            (rt_holds_reference(result) || // or another call has given it
             (step->a.base == RT_SLOTS && local_instance(result))))
            return return_reference(result);
        if (rt_holds_text(result))
            return return_text(result);
        if (rt_holds_moment(result))
            return return_moment(result);
        // Nulls of words and texts have nothing behind them, so the word and its flags are all
        // there is to hand over.
        if (is_null_word(result) || rt_is_null_text(result))
            return return_word(result->value, result->flags, result->type, group(step->b));
        const uint32_t form = form_of(result) & ~uint32_t{OB_BORROWED};
        constexpr uint32_t WIDE = OB_NEW_POINTER & SHAPE;
        if (form == (OB_DEC << 16 | WIDE) || form == (OB_LONGLONG << 16 | WIDE))
            return return_wide_number(result);
        double number;
        // Infinite numbers and NaN aren't returned here, just as the arithmetic doesn't let them
        // through.
        if (!returns_as(OB_DOUBLE) || !read<DOUBLE>(result, &number) || !is_in_range(number))
            return next();
        if (OB_VALUE_SLOT* taken = end_call())
            sf_set_in_room(taken, number, false, OB_DOUBLE);
        return true;
    }

    // --- Handlers ------------------------------------------------------------------------------------------

    // Before anything but a step runs. False when a call has failed instead, and its caller is the block.
    RT_INLINE bool enter() {
        if (block->is_entered) [[likely]]
            return true;
        // Entering starts with the outer calls, and any of them may fail. If the block that comes
        // back isn't the one that was asked for, `block` is already the one where the error is to
        // be settled.
        RT_ACTIVATION* const innermost = block;
        block = rt_enter_calls(ctx, innermost);
        return block == innermost;
    }

    // Late variables get their values, and an instance can end where it is let go of.
    RT_INLINE bool does_more_when_entered() const {
        return inner_call()->callee->has(RT_CALLEE::Variable::MADE_LATE) ||
               step->action == RT_ACTION::ASSIGN_NEW || step->action == RT_ACTION::ASSIGN_REFERENCE ||
               step->action == RT_ACTION::ASSIGN_INSTANCE;
    }

    // An unseen call has its structures only once a step asks for them. Then the stretch begins again.
    RT_INLINE bool make_structures() {
        const RT_PROGRAM* program = inner_call()->callee->program;
        // The failed step may stand in the middle of its stretch, with values in the accumulator.
        // The pc leads back to the first step of the stretch, where nothing is accumulated.
        const uint32_t first = program->place(step->pc).step;
        if (!inner_call()->callee->has(RT_CALLEE::Variable::DataStructure) || is_watched() ||
            first == RT_PLACE::NO_STEP || !rt_make_local_structures(ctx, inner_call()))
            return false;
        step = program->steps + first;
        forget();
        return true;
    }

    RT_INLINE uint32_t call_handler() {
        // The steps don't write down the pc or the top of the stack, so both are set just before a
        // handler reads them. The depth at this instruction is in the offset of `a`.
        ctx->pc = step->pc;
        ctx->stack_top = slots() + step->a.offset;
        const uint32_t result = step->call.handler(ctx, step->call.operands, block->run->scratch);
        forget();
        // A handler can run scripts, and an instance whose fields the bases point to may be gone
        // or changed afterwards.
        find_fields_again();
        return result;
    }
    RT_INLINE uint32_t call_aloof() {
        ctx->pc = step->pc;
        ctx->stack_top = slots() + step->a.offset;
        // The handler gets no scratch slot, and the fields aren't looked for again: it runs while
        // the call may still be unseen.
        const uint32_t result = step->call.handler(ctx, step->call.operands, nullptr);
        forget();
        return result;
    }
    // After what may have run scripts, and so destroyed an instance.
    RT_INLINE void find_fields_again() {
        if (block->refers_to_fields) [[unlikely]]
            rt_find_references(&block->bases, *block->run->program);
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
// The names that these lists make, such as ADD_INT_CELLS_1, are also those of the actions. A
// variant that is added here needs its counterpart there, in the same place.
#define VARIANTS(X) VARIANTS_OF_TYPE(X, INT) VARIANTS_OF_TYPE(X, LONG) VARIANTS_OF_TYPE(X, DOUBLE)
#define VARIANTS_OF_ANY(X) RT_OPERATIONS(X, ANY, CELLS, 0) RT_OPERATIONS(X, ANY, CELLS, 1)
#define VARIANTS_OF_DEC(X) RT_OPERATIONS(X, DEC, CELLS, 0) RT_OPERATIONS(X, DEC, CELLS, 1)
#define VARIANTS_OF_LONGLONG(X) RT_OPERATIONS(X, LONGLONG, CELLS, 0) RT_OPERATIONS(X, LONGLONG, CELLS, 1)
#define VARIANTS_OF_FLOAT(X) RT_OPERATIONS(X, FLOAT, CELLS, 0) RT_OPERATIONS(X, FLOAT, CELLS, 1)

#define SIMPLE_LABEL(name, ...) &&name,
// A step without an expression makes nothing here. Its label is written out by hand in
// rt_run_fast, as for CALL_CLASS, where more than one way goes on.
#define SIMPLE_STEP(name, ...) __VA_OPT__(STEP(name, __VA_ARGS__))
#define VARIANT_LABEL(name, TYPE, SOURCES, ENDS) &&name##_##TYPE##_##SOURCES##_##ENDS,
// Each use is a jump of its own, so the processor can learn for each step what tends to follow it,
// which one common `switch` would not allow.
#define DISPATCH goto* LABELS[static_cast<uint16_t>(machine.step->action)]
// The expression is the call of a member. True goes straight to the label of the next step, and
// false to `replay`, so a step has to give true even when it has merely chosen another way.
#define STEP(label, ...) label: if (machine.__VA_ARGS__) [[likely]] DISPATCH; goto replay;
#define VARIANT_STEP(name, TYPE, SOURCES, ENDS) \
    STEP(name##_##TYPE##_##SOURCES##_##ENDS, operate<name, TYPE, SOURCES, ENDS>())
#define ANY_STEP(name, TYPE, SOURCES, ENDS) STEP(name##_ANY_CELLS_##ENDS, operate_on_any<name, ENDS>())
#define DEC_STEP(name, TYPE, SOURCES, ENDS) STEP(name##_DEC_CELLS_##ENDS, operate_on_decimals<name, ENDS>())
#define LONGLONG_STEP(name, TYPE, SOURCES, ENDS) \
    STEP(name##_LONGLONG_CELLS_##ENDS, operate_on_longlongs<name, ENDS>())
#define FLOAT_STEP(name, TYPE, SOURCES, ENDS) STEP(name##_FLOAT_CELLS_##ENDS, operate_on_floats<name, ENDS>())

// A label in capitals is a step of the translation, and DISPATCH jumps to that of the machine's next step. The
// labels in small letters are the roads between the steps and the handlers. Steps keep the place and the stack's
// top to themselves, and the context learns of them, and of the calls in progress, only before a handler runs.
//
//   resume   The context says where to go on. Handlers run up to the next stretch, where the steps take over.
//   replay   A step's guard has failed, so the handlers run its stretch again from the first instruction. If the
//            call gets more by being entered than the handlers need, the steps try once more.
//   fail     An error is pending. It is settled as a handler's failure would be.
//   settle   A handler has given `result`: an exception finds its catch here, or the block ends or stops.
//   leave    The block is over, as `flow` says. One that the loop has called itself returns to its caller's step.
//   called   A call has come back with `result`, and its step takes the value.
//   call     The callee can't be run unseen, so it is called through its site, or else by the handler that follows.
RT_FLOW rt_run_fast(COB_THIS* ctx, const RT_RUN* run) {
    // Indexed by the number of the action, so the order has to be that of RT_ACTION: the simple
    // steps, then the numbers, ANY, decimals, 64-bit numbers and floats.
    static const void* const LABELS[] = {
        RT_SIMPLE_STEPS(SIMPLE_LABEL) VARIANTS(VARIANT_LABEL) VARIANTS_OF_ANY(VARIANT_LABEL)
        VARIANTS_OF_DEC(VARIANT_LABEL) VARIANTS_OF_LONGLONG(VARIANT_LABEL) VARIANTS_OF_FLOAT(VARIANT_LABEL)};

    // Stands for the routine that the context is running already. So it counts as entered from the
    // start, and without a caller it is the one whose end leaves the function.
    RT_ACTIVATION given;
    if (!rt_set_fields(&given.bases, ctx->curr_instance, run->program))
        return rt_run_slow(ctx, run);
    rt_set_bases(&given.bases, ctx->curr_routine, ctx->curr_frame->group, run->program);
    given.refers_to_fields = rt_find_references(&given.bases, *run->program);
    given.is_entered = true;
    given.caller = nullptr;
    given.first_borrower = nullptr;
    given.run = run;
    Machine machine = {ctx, &given};
    // Declared up here without values, because the labels are jumped to from everywhere, and C++
    // doesn't allow a jump past an initialisation.
    RT_FLOW flow;
    uint32_t result;
    const RT_CALL_SITE* site;
    OB_OBJECT_LOCAL* receiver;
    OB_RUNTIME_CLASS* type;
    OB_VALUE_SLOT* top;
    bool tries_again;

resume:
    // The block may be an inner call by now, with a program of its own.
    run = machine.block->run;
    // Not every pc has a step: between stretches the handlers run one instruction after the other.
    // Anything but GoesOn ends the block.
    while (run->program->place(ctx->pc).step == RT_PLACE::NO_STEP) {
        if ((flow = rt_run_instruction(ctx, run)) != RT_FLOW::GoesOn)
            goto leave;
    }
    // The slots are found from the top of the stack, less the depth that the program gives for
    // this pc. With a depth of 3 they begin three slots below the top.
    machine.block->bases.address[RT_SLOTS] =
        reinterpret_cast<uint8_t*>(ctx->stack_top - run->program->place(ctx->pc).depth);
    machine.step = run->program->steps + run->program->place(ctx->pc).step;
    machine.forget();
    machine.find_fields_again();
    DISPATCH;

REPLAY:
replay:
    if (!machine.block->is_entered && machine.make_structures())
        DISPATCH;
    // Asked before entering, because afterwards the block counts as entered and the answer would
    // be lost.
    tries_again = !machine.block->is_entered && machine.does_more_when_entered();
    if (!machine.enter())
        goto fail;
    // After entering, the context gets the place of the failed step and the depth that belongs to
    // it, so the handler finds the stack as if the steps had never run.
    ctx->pc = machine.step->pc;
    ctx->stack_top = machine.slots() + machine.block->run->program->place(ctx->pc).depth;
    if (tries_again)
        goto resume;
    // At least one instruction has to run in a handler here. Going straight to `resume` would lead
    // to the same step, whose guard would fail again without end.
    if ((flow = rt_run_instruction(ctx, machine.block->run)) != RT_FLOW::GoesOn)
        goto leave;
    goto resume;

FAIL:
fail:
    result = 0;
settle:
    if ((flow = rt_settle_instruction(ctx, machine.block->run, result)) == RT_FLOW::GoesOn)
        goto resume;
leave:
    if (!machine.block->caller)
        return flow;
    // The step is taken from the call before it is given up. It is the caller's own step, from
    // which `called` goes on to take the result.
    machine.step = machine.inner_call()->step;
    result = rt_leave_call(ctx, static_cast<RT_INNER_CALL*>(std::exchange(machine.block, machine.block->caller)), flow);
called:
    machine.forget();
    machine.find_fields_again();
    if (result && machine.take_result()) [[likely]]
        DISPATCH;
    goto fail;

COMPUTES:
    // Tries the instruction without entering the calls. If that isn't possible the code runs on
    // into HANDLER, which enters first.
    if (!machine.block->is_entered && rt_compute_unseen(ctx, machine.step, machine.slots() + machine.step->a.offset)) {
        machine.forget();
        machine.next();
        DISPATCH;
    }
HANDLER:
    if (!machine.enter())
        goto fail;
    result = machine.call_handler();
    // `next` moves on only after a plain success. Otherwise `step` still names the instruction,
    // and `settle` sorts out the result.
    if (machine.next(rt_simply_goes_on(ctx, result))) [[likely]]
        DISPATCH;
    goto settle;

TRANSFER:
    if (!machine.enter())
        goto fail;
    result = machine.call_handler();
    // Such a handler may have moved the pc, so the next step can't be taken for granted. The
    // result is settled each time, and `resume` looks for the place anew.
    goto settle;

ALOOF:
    result = machine.call_aloof();
    if (machine.next(mostly(result) && !ctx->pending_exception))
        DISPATCH;
    // Entering gives the context its own idea of the stack's top. The handler has left the one
    // that counts, so it is kept over the call and put back with the pc.
    top = ctx->stack_top;
    if (!machine.enter())
        goto fail;
    ctx->pc = machine.step->pc;
    ctx->stack_top = top;
    goto settle;

SHORTCUT:
    if (!machine.enter())
        goto fail;
    // Zero is an answer here and not a failure, so only other results are examined.
    if ((result = machine.call_handler()) && !rt_simply_goes_on(ctx, result))
        goto settle;
    // With 3 in `b`, a result of 0 goes on by one step and a result of 1 by four, over the steps
    // that are no longer needed.
    machine.step += 1 + result * machine.step->b.offset;
    DISPATCH;

END:
    if (!machine.enter())
        goto fail;
    ctx->stack_top = machine.slots() + machine.step->a.offset;
    flow = RT_FLOW::Ended;
    goto leave;

TRIGGER_EVENT:
    machine.forget();
    receiver = local_instance(machine.cell(machine.step->a));
    site = receiver ? machine.find_site(receiver->runtimeClass()) : nullptr;
    if (site && site->callee && !FN_RtSuspended(ctx) && machine.call_unseen(site, receiver)) [[likely]]
        DISPATCH;
    if (!machine.enter())
        goto fail;
    // A class that is met here for the first time has no site yet. It is remembered with the
    // event's name, which lies in the slot below `b`, so a later trigger can find it.
    if (receiver && !site)
        rt_remember_triggered(ctx, machine.step->call_site.behind, receiver, (machine.slot(machine.step->b) - 1)->node.text);
    machine.forget();
    // The ordinary way to trigger the event begins two steps on.
    machine.step += 2;
    DISPATCH;

CALL_CLASS:
    machine.forget();
    // `site` and `receiver` are set within the call because the code at `call` uses both,
    // whichever of the three labels has led there.
    if (machine.call_unseen(site = machine.find_site(nullptr), receiver = nullptr)) [[likely]]
        DISPATCH;
    if (machine.call_pure(site))
        DISPATCH;
    goto call;

CALL_ANCESTOR:
    machine.forget();
    receiver = machine.running_instance();
    site = machine.find_site(nullptr);
    if (machine.call_unseen(site, receiver) || machine.pass_over_silent(site)) [[likely]]
        DISPATCH;
    goto call;

CALL_OBJECT:
    machine.forget();
    receiver = local_instance(machine.cell(machine.step->a));
    site = receiver ? machine.find_site(receiver->runtimeClass()) : nullptr;
    // The arguments are fitted first, since the callee takes them from the slots as they are. If
    // that fails, the call goes on through the context.
    if (machine.fit_arguments(site) && machine.call_unseen(site, receiver)) [[likely]]
        DISPATCH;
call:
    if (!machine.enter())
        goto fail;
    ctx->pc = machine.step->pc;
    ctx->stack_top = machine.slot(machine.step->b);
    if (!machine.copy_arguments() || ctx->pending_exception)
        goto fail;
    machine.forget();
    // Without a suitable site the step after this one takes over, which is the handler. `step`
    // then has to move, while for a call through the site it stays, because take_result reads it.
    if (machine.next(!site || !rt_suits_site(ctx, *site, machine.step->call_site.count)))
        DISPATCH;
    result = rt_call_site(ctx, *site, receiver, machine.step->call_site.count);
    goto called;

PREPARE_CLASS:
    if (machine.prepare(nullptr, nullptr)) [[likely]]
        DISPATCH;

PREPARE_OBJECT:
    receiver = local_instance(machine.cell(machine.step->a));
    if (machine.prepare(receiver ? receiver->runtimeClass() : nullptr, receiver)) [[likely]]
        DISPATCH;

PASS_TABLE:
    if (machine.pass_table())
        DISPATCH;
    // Entered before the step moves on, so that the array is made in a call that the context
    // knows.
    if (!machine.enter()) // Only a handler makes an array.
        goto fail;
    machine.next();
    DISPATCH;

ASSIGN_NEW:
    // A new instance has no other holder. If neither the target nor the unseen call can take it,
    // the call is entered, which turns its variables into holders.
    if (!machine.can_hold_new() && !machine.enter())
        goto fail;
    if (machine.assign_new()) [[likely]]
        DISPATCH;
    // An unseen block is replayed, and so is a step that has no longer way behind it. Otherwise
    // the next steps make the instance and assign it one after the other.
    if (!machine.block->is_entered || machine.step->store.steps == 1)
        goto replay;
    machine.next();
    DISPATCH;

CONSTRUCT:
    machine.forget();
    // The block is entered before its class is looked up, so the running group comes from the
    // context from here on.
    if (!machine.enter())
        goto fail;
    type = machine.class_to_construct();
    site = type ? machine.find_site(type) : nullptr;
    if (site && machine.construct_unseen(site, type)) [[likely]]
        DISPATCH;
    // Remembers the class for this place, so that the next construction can find a site. This one
    // goes on with the step that follows.
    if (type && !site)
        rt_remember_constructed(ctx, machine.step->call_site.behind, type);
    machine.forget();
    machine.next();
    DISPATCH;

    RT_SIMPLE_STEPS(SIMPLE_STEP)
    VARIANTS(VARIANT_STEP)
    VARIANTS_OF_ANY(ANY_STEP)
    VARIANTS_OF_DEC(DEC_STEP)
    VARIANTS_OF_LONGLONG(LONGLONG_STEP)
    VARIANTS_OF_FLOAT(FLOAT_STEP)
}
// clang-format on
