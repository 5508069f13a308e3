// The handlers of the typed opcodes, called one by one on a stack made from text.
//
// A value is its type and its content: "long 5", "dec(2) 1.50", "string null", "char[] abc". Texts, blobs,
// dates and arrays are only lent to the stack, unless they are marked "own" or "const"; "&" makes a variable
// and pushes it as a target. A case tells what is left: the stack, the variables, and after "!" the error
// raised.
#include "core/arrays/otarray.h"
#include "core/values/otconstants.h"
#include "core/values/ottext.h"
#include "engine/errors/rterror.h"
#include "engine/instructions/rtrecords.h"
#include "engine/instructions/sfhandler.h"
#include "numbers/classes.h"
#include "shr/values/shr_scan.h"
#include "support/pcode.h"
#include "support/plain_instance.h"
#include "support/typed_values.h"

#include <charconv>
#include <deque>
#include <map>
#include <ranges>

namespace {

using Text = std::string_view;

// The parts are views into the text, so it must outlive them. The separator comes as a Text, which
// leaves out the closing zero that a bare literal would bring into the pattern. A separator at the
// end yields a last empty part.
std::vector<Text> split(Text text, Text separator) {
    std::vector<Text> parts;
    for (const auto part : std::views::split(text, separator))
        parts.emplace_back(part.begin(), part.end());
    return parts;
}

// Cuts the prefix off only if it is there. The caller sees the rest in its own view, so several
// marks can be taken one after the other, in a fixed order.
bool take_prefix(Text& text, Text prefix) {
    const bool found = text.starts_with(prefix);
    text.remove_prefix(found ? prefix.size() : 0);
    return found;
}

// Reads as far as the digits go and ignores the rest: "2)" gives 2. Text that is no number, or one
// too large for the type, leaves 0 and tells nobody.
template <class Number>
Number read(Text digits) {
    Number number{};
    std::from_chars(digits.begin(), digits.end(), number);
    return number;
}

// to_chars writes the shortest form that reads back as the same number, so a fraction in an
// expected outcome must match to the last bit. It adds no closing zero, hence the string is built
// from two pointers.
template <class Number>
std::string written(Number number) {
    char digits[32];
    return {digits, std::to_chars(digits, std::end(digits), number).ptr};
}

// Read in both directions: by name when a value is made, by type when it is told. A type may stand
// here only once, and must stand here before a case can make it or leave it on the stack.
const std::map<Text, OB_VALUE_TYPE> TYPES = {
    {"int", OB_INT},          {"uint", OB_UINT},      {"byte", OB_BYTE},         {"long", OB_LONG},
    {"ulong", OB_ULONG},      {"longptr", OB_HANDLE}, {"longlong", OB_LONGLONG}, {"real", OB_FLOAT},
    {"double", OB_DOUBLE},    {"dec", OB_DEC},        {"bool", OB_BOOL},         {"char", OB_CHAR},
    {"string", OB_STRING},    {"blob", OB_BINARY},    {"date", OB_DATE},         {"time", OB_TIME},
    {"datetime", OB_DATETIME}};

// An array of these types is excluded because its node points to the array and not to a single
// number.
bool lies_in_room(const OBDATA& node) {
    return !node.is_array() && (node.type == OB_DOUBLE || node.type == OB_LONGLONG || node.type == OB_DEC);
}

// Null is asked first, since a null node may have no data to follow. The result has to be the same
// text that a case writes after the type.
std::string content_of(const OBDATA& node) {
    if (node.is_null())
        return "null";
    // Each element is shown as one character, and whatever sorts below '.' becomes '.'. An element
    // of value 0 is thereby visible: "abc" in five elements reads "abc..".
    if (node.is_array()) {
        std::string elements;
        for (uint32_t i = 0; i < node.array->used(); ++i)
            elements += std::max(static_cast<char>(ob_narray_cell(node.array, i)->value), '.');
        return elements;
    }
    // Fractions are written in full here so that the last bit counts. Of a date or time only the
    // year and the hour are told, so "date 2024-01-31" reads "2024 0". The other types take what
    // tell puts after its first space.
    switch (node.type) {
    case OB_FLOAT: return written(node.real());
    case OB_DOUBLE: return written(*node.number);
    case OB_DATE:
    case OB_TIME:
    case OB_DATETIME: return written(node.datetime->year()) + " " + written(node.datetime->hour);
    case OB_CHAR: return written(node.value);
    default: return tell(node).substr(tell(node).find(' ') + 1);
    }
}

// Finds the name by searching the table for the type, which must be in it. The scale of a decimal
// is not told: a "dec(2)" variable comes out as "dec".
std::string told(const OBDATA& node) {
    const auto type = std::ranges::find(TYPES, node.type, [](const auto& entry) { return entry.second; });
    return std::string(type->first) + (node.is_array() ? "[] " : " ") + content_of(node);
}

// How an assignment reaches its target: the bare cell, a packet for a cell, or a packet for a
// field of an instance. The values 0, 1 and 2 are themselves the operand that the handlers get for
// "M", so their order matters.
enum Mode : uint16_t { CELL, CELL_PACKET, FIELD_PACKET };

// Push the values, run the instructions, then ask for the outcome. What a handler left on the
// stack, and what was only lent to it, is freed by the destructor, so a case need not clean up.
class Machine : public BareSession {
public:
    // Static because the update function of a packet is a lambda without captures and cannot reach
    // the machine. Each new machine sets it back to 0, so only one may be in use at a time.
    static inline int updates = 0;

    explicit Machine(Mode mode = CELL) : mode_(mode) {
        make_group(u"constants");
        // Base and top are equal while the stack is empty; the top points one past the last value
        // in use, which is what the loops over the stack rely on.
        ctx->stack_base = ctx->stack_top = stack_;
        ctx->stack_capacity = std::size(stack_);
        ctx->error_policy = RT_ERRORS_TO_CALLER;
        updates = 0;
    }
    // The order counts: first what is left on the stack, then the lent values, then the packets
    // while the instances they point into still exist, and the instances last.
    ~Machine() {
        for (OB_VALUE_SLOT* slot = stack_; slot < ctx->stack_top; ++slot) {
            // A lent value that is still on the stack is passed over here, because the next loop
            // frees it. Without this test it would be freed twice.
            if (std::ranges::count(lent_, slot->node.value, [](const OBDATA& node) { return node.value; }) ==
                0)
                ot_free_out_node(ctx, &slot->node);
        }
        // Lent values are freed here whether or not a handler has taken them off the stack. A
        // handler that frees one although its operand says it is not its own would make this a
        // second free.
        for (OBDATA& value : lent_)
            ot_free_out_node(ctx, &value);
        for (OB_REFPAK* packet : packets_)
            ot_free_refpak(ctx, packet);
        // Taken by reference, since the address of this very element was registered as the holder
        // of the instance.
        for (OB_OBJECT*& holder : holders_)
            holder->destroy(false, true);
        // The members, stack_ among them, die before the base class does, so the context must not
        // go on pointing into them.
        ctx->stack_base = ctx->stack_top = nullptr;
    }

    void push(const OBDATA& value) { sf_set(sf_push(ctx), value.value, value.flags, value.type); }

    // The marks have to be written in the order in which they are taken: "&" alone, or "own "
    // before "const ". A null text is not put among the lent values, as there is nothing to free.
    void push(Text value) {
        if (take_prefix(value, "&"))
            return push_target(value);
        const bool owned = take_prefix(value, "own "), constant = take_prefix(value, "const ");
        OBDATA node = make(value);
        uint32_t stored;
        if (constant)
            ot_node_to_const(ctx, &node, &stored);
        else if (!owned && node.storage() == OB_KIND_POINTER && node.value)
            lent_.push_back(node);
        push(node);
        // A double, longlong or decimal must lie in the room of its slot. memcpy returns its
        // destination, so one statement copies the bytes and turns the pointer to the copy.
        if (OB_VALUE_SLOT* slot = sf_slot(ctx); lies_in_room(node) && node.data)
            slot->node.data = std::memcpy(slot->room, node.data, ob_type_info(node.type).data_size);
    }

    // "M" among the operands is the mode. RESULT stands for the drop of two slots that follows a join.
    void run(Text instruction) {
        // A join leaves its two operands on the stack and its result in scratch_. The upper
        // operand is popped and the result is written over the lower one, so "ab" and "cd" become
        // the single value "abcd".
        if (instruction == "RESULT")
            return sf_pop(ctx), ot_slot_copy(sf_slot(ctx), &scratch_);
        const std::vector<Text> words = split(instruction, " ");
        std::vector<uint16_t> operands;
        // "ASSIGN_ANY M 8" in the mode FIELD_PACKET gives the operands 2 and 8.
        for (const Text operand : words | std::views::drop(1))
            operands.push_back(operand == "M" ? uint16_t{mode_} : read<uint16_t>(operand));
        // The search includes "SM_" so that only a whole name fits: "INT" finds the opcode INT and
        // not ADD_INT. Reaching RT_OPCODES means that no name fits.
        uint32_t opcode = 0;
        while (opcode < RT_OPCODES &&
               !shr_to_utf8(rt_pcode_name_index(opcode)).ends_with("SM_" + std::string(words[0])))
            ++opcode;
        ASSERT_LT(opcode, RT_OPCODES);
        // The handler gets a bare pointer to the operands and no count, so a wrong number of them
        // must stop the instruction before the call. A failed ASSERT leaves only run; the case
        // goes on to its next instruction.
        ASSERT_EQ(operands.size(), rt_semfun_args_index(opcode));
        // The handler has to return 1 even when it raises an error; the error is found later by
        // outcome.
        EXPECT_EQ(handlers()[opcode](ctx, operands.data(), &scratch_), 1u);
    }

    // The stack is told from the bottom up, then the variables, then the error. Every value starts
    // with ", " and the first two characters are cut off at the end, so a case must leave at least
    // one value or variable.
    std::string outcome() {
        std::string text;
        for (const OB_VALUE_SLOT* slot = stack_; slot < ctx->stack_top; ++slot)
            text += ", " + told(slot->node);
        for (OB_OBJECT* holder : holders_) {
            text += ", &" + told(static_cast<PlainInstance*>(holder)->fields[0]);
            // The entry in holders_ must be the only holder left. A handler that keeps the
            // instance of a field, or lets go of it once too often, shows up here.
            EXPECT_EQ(holder->holderCount(), 1u);
        }
        if (const uint32_t error = rt_take_error(ctx))
            text += " !" + written(error);
        return text.substr(2);
    }

    // The table is filled once, on first use, and shared by all machines. An opcode that none of
    // the five functions enters stays empty and cannot be run here.
    static const RT_HANDLERS& handlers() {
        static const RT_HANDLERS table = [] {
            RT_HANDLERS entered = {};
            for (const auto enter :
                 {sf_enter_arithmetic_handlers, sf_enter_compare_handlers, sf_enter_assign_handlers,
                  sf_enter_convert_handlers, sf_enter_function_handlers})
                enter(entered);
            return entered;
        }();
        return table;
    }

private:
    OBDATA make(Text value) {
        // The first space ends the type, and everything after it is content, further spaces
        // included. The space is required even for an empty text: "string " is an empty string,
        // while "string" alone would throw.
        const Text head = value.substr(0, value.find(' ')), content = value.substr(head.size() + 1);
        // Cuts off what follows the bare name, so "dec(2)" looks up "dec" and "char[]" looks up
        // "char". An unknown name throws.
        const OB_VALUE_TYPE type = TYPES.at(head.substr(0, head.find_first_of("([")));
        const std::u16string wide = shr_from_utf8(content);
        // The content "null" is null for every type, so a text that consists of this word cannot
        // be written in a case.
        OBDATA node =
            content == "null" ? null_value(type) : make(type, head.ends_with("[]"), content, wide.c_str());
        // The scale lies in the subkind of the flags and is set on a null as well. For "dec(2)"
        // the text from position 4 is "2)", which reads as 2; a plain "dec" is marked as having no
        // scale.
        if (type == OB_DEC)
            node.flags =
                ob_with_subkind(node.flags, head == "dec" ? OB_DEC_NO_SCALE : read<uint32_t>(head.substr(4)));
        return node;
    }

    OBDATA make(OB_VALUE_TYPE type, bool array, Text content, const char16_t* wide) {
        // Every array is made as one of characters, an element for each character of the content,
        // and only the type in the node is changed afterwards. That is how "byte[] ab" gets its
        // two elements.
        if (array) {
            OBDATA node = ob_node(nullptr, 0, 0);
            ot_create_chararray_from_string(ctx, wide, &node);
            node.type = type;
            return node;
        }
        switch (type) {
        case OB_FLOAT: return real(read<float>(content));
        case OB_DOUBLE: return number(ctx, read<double>(content));
        case OB_LONGLONG: return longlong(ctx, read<int64_t>(content));
        case OB_DEC: return decimal(ctx, wide);
        case OB_STRING: return text(ctx, wide);
        case OB_BINARY: return blob(ctx, content);
        case OB_DATE:
        case OB_TIME:
        case OB_DATETIME: {
            // The moment is a local, so the node gets a duplicate of it. A content that cannot be
            // parsed throws from value() and fails the test.
            const ShrDateTime moment =
                shr_datetime_parse(wide, type == OB_TIME ? SHR_TIME : SHR_DATETIME).value();
            return data(type, ob_dup_time(ctx, &moment));
        }
        // Whole numbers are read in 64 bits whatever their type, so that "ulong 4294967295" and
        // "longptr 140737488355328" keep all their digits.
        default: return word(type, read<int64_t>(content));
        }
    }

    // Every variable is the field of an instance, whether the mode reaches it as one or not.
    void push_target(Text value) {
        auto* instance = new PlainInstance(ctx, {OB_INT});
        // The address of the new element is registered as the holder, so the element must never
        // move. The instance is therefore held before any handler sees it.
        instance->insertReference(&holders_.emplace_back(instance), OB_HOLDER_ROOT);
        OBDATA* cell = &instance->fields[0];
        const bool any = take_prefix(value, "any "), constant = take_prefix(value, "const ");
        *cell = make(value);
        // A variable declared as any may take the type of what is assigned to it; others keep
        // their own.
        cell->declared = any ? OB_DECLARED_ANY : 0;
        if (uint32_t stored; constant)
            ot_node_to_const(ctx, cell, &stored);

        void* target = cell;
        // This packet stays the machine's own and is freed by the destructor; the handler only
        // borrows it.
        if (mode_ == CELL_PACKET) {
            target = packets_.emplace_back(ot_build_simple_refpak(ctx, cell, OB_NO_GROUP));
        } else if (mode_ == FIELD_PACKET) {
            auto* packet =
                static_cast<OB_MEMBER_REFPAK*>(ot_build_field_refpak(ctx, OB_NO_GROUP, instance, 0, false));
            // Stands in for the update of the field and only counts its calls, which check
            // compares with the number in the case.
            packet->update = [](COB_THIS*, OB_OBJECT*, uint32_t, uint32_t) {
                return ++updates;
            };
            target = packet;
        }
        push(data(cell->type, target));
        // A packet for a field belongs to its slot, which is why it is not listed in packets_. In
        // the other modes the slot owns nothing.
        sf_slot(ctx)->node.slot.flags = mode_ == FIELD_PACKET ? OB_SLOT_OWNS_PACKET : 0;
    }

    Mode mode_;
    // Eight slots are all a case may fill. scratch_ receives the result of a join until RESULT
    // fetches it.
    OB_VALUE_SLOT stack_[8] = {}, scratch_ = {};
    std::vector<OBDATA> lent_;
    std::vector<OB_REFPAK*> packets_;
    // A deque, because emplace_back leaves its elements where they are. In a vector a second
    // variable could move the first entry, whose address is registered as a holder.
    std::deque<OB_OBJECT*> holders_;
};

// Values on the stack are separated by ", " with the top one last, instructions by "; ". The
// content of a value can therefore not contain a comma followed by a space.
struct Case {
    Text stack;
    Text instructions;
    Text outcome;
    int updates = 1; // of a field that is the target
};

// Every case gets a new machine, so no value, error or count passes from one to the next. The
// trace names the case in a failure, which would otherwise only show a line of this loop.
void check(std::initializer_list<Case> cases, Mode mode = CELL) {
    for (const Case& c : cases) {
        SCOPED_TRACE(std::string(c.stack) + " | " + std::string(c.instructions) + " | mode " +
                     written(+mode));
        Machine machine(mode);
        for (const Text value : split(c.stack, ", "))
            machine.push(value);
        for (const Text instruction : split(c.instructions, "; "))
            machine.run(instruction);
        EXPECT_EQ(machine.outcome(), c.outcome);
        // Only a packet for a field has an update function; in the other modes the count must stay
        // 0.
        EXPECT_EQ(Machine::updates, mode == FIELD_PACKET ? c.updates : 0);
    }
}

void check_in_every_mode(std::initializer_list<Case> cases) {
    for (const Mode mode : {CELL, CELL_PACKET, FIELD_PACKET})
        check(cases, mode);
}

} // namespace

TEST(Operators, IntegersWrapAndRaiseNothing) {
    // Results keep the low bits: 10 to the power 5 is 100000, less 131072 gives -31072, and 3 to
    // the power 21 keeps 1870418611. A negative exponent rounds away from zero, so 2 and -2 to the
    // power -1 give 1 and -1. DIV_LONG leaves both operands where they are.
    check({
        {"int 32767, int 1", "ADD_INT", "int -32768"},
        {"byte 255, byte 1", "ADD_BYTE", "byte 0"},
        {"uint 0, uint 1", "SUB_UINT", "uint 65535"},
        {"uint 65535, uint 65535", "MULT_UINT", "uint 1"},
        {"long 65536, long 32768", "MULT_LONG", "long -2147483648"},
        {"ulong 1, ulong 2", "SUB_ULONG", "ulong 4294967295"},
        {"longlong 9223372036854775807, longlong 1", "ADD_LONGLONG", "longlong -9223372036854775808"},
        {"longptr 4294967295, longptr 1", "ADD_LONGPTR", "longptr 4294967296"},
        {"long null, long 1", "ADD_LONG", "long null"},
        {"uint 1", "NEGATE_UINT", "uint 65535"},
        {"long -2147483648", "NEGATE_LONG", "long -2147483648"},
        {"int 2, int -1", "POWER_INT", "int 1"},
        {"int -2, int -1", "POWER_INT", "int -1"},
        {"int -2, int 3", "POWER_INT", "int -8"},
        {"int 10, int 5", "POWER_INT", "int -31072"},
        {"long 0, long -1", "POWER_LONG", "long -2147483648"},
        {"ulong 3, ulong 21", "POWER_ULONG", "ulong 1870418611"},
        {"long 2, long null", "POWER_LONG", "long null"},
        {"long 6, long 3", "DIV_LONG", "long 6, long 3"},
    });
}

TEST(Operators, FractionsRaiseErrorsAndGoOn) {
    // Null wins over every error: null divided by 0 is null and raises nothing. The largest finite
    // double or real as a result raises 20525 just as infinity does. A failing decimal leaves
    // 0.00, while a double or real that overflows keeps its infinity.
    check({
        {"double 1, double 4", "DIV_DOUBLE", "double 0.25"},
        {"double 1, double -0", "DIV_DOUBLE", "double 0 !20501"},
        {"double 1, double null", "DIV_DOUBLE", "double null"},
        {"double 1e308, double 1e308", "ADD_DOUBLE", "double inf !20525"},
        {"double 1.7976931348623157e308, double 0", "SUB_DOUBLE", "double 1.7976931348623157e+308 !20525"},
        {"double inf, double null", "MULT_DOUBLE", "double null"},
        {"double -8, double 0.3333", "POWER_DOUBLE", "double 0 !20527"},
        {"double -1, double 4294967296", "POWER_DOUBLE", "double 0 !20527"},
        {"double -8, double 3", "POWER_DOUBLE", "double -512"},
        {"real 3e38, real 3e38", "ADD_FLOAT", "real inf !20525"},
        {"real -3e38, real 2", "MULT_FLOAT", "real -inf !20525"},
        {"real 3.4028235e38, real 1", "DIV_FLOAT", "real 3.4028235e+38 !20525"},
        {"real 1, real 0", "DIV_FLOAT", "real 0 !20501"},
        {"real 10, real 39", "POWER_FLOAT", "real inf !20525"},
        {"real 0", "NEGATE_FLOAT", "real -0"},
        {"dec 1.10, dec 2.2", "SUB_DEC", "dec -1.10"},
        {"dec 1.5, dec 1.5", "MULT_DEC; NEGATE_DEC", "dec -2.25"},
        {"dec 1, dec 8", "DIV_DEC", "dec 0.125"},
        {"dec 1, dec 0.0", "DIV_DEC", "dec 0.00 !20501"},
        {"dec null, dec 0", "DIV_DEC; NEGATE_DEC", "dec null"},
        {"dec 1e20, dec 1e20", "MULT_DEC", "dec 0.00 !20525"},
        {"dec 1.5, dec 2", "POWER_DEC", "dec 2.25"},
        {"dec -2, dec 0.5", "POWER_DEC", "dec 0.00 !20527"},
        {"dec 0, dec -1", "POWER_DEC", "dec 0.00 !20501"},
    });
}

TEST(Operators, LogicAndJoins) {
    // A bool of 2 counts as true, so 2 AND 1 is 1, where joining the bits would give 0. The two
    // operators treat null differently: AND with a null is null even beside 0, while OR takes a
    // null for false unless both sides are null.
    check({
        {"bool 2, bool 1", "AND", "bool 1"},
        {"bool null, bool 0", "AND", "bool null"},
        {"bool null, bool 1", "OR", "bool 1"},
        {"bool 0, bool null", "OR", "bool 0"},
        {"bool null, bool null", "OR", "bool null"},
        {"bool 2", "NOT", "bool 0"},
        {"bool null", "NOT", "bool null"},
        {"const string ab, string cd", "CAT_STRING; RESULT", "string abcd"},
        {"string ab, string null", "CAT_STRING; RESULT", "string null"},
        {"blob abc, const blob de", "CAT_BINARY; RESULT", "blob abcde"},
        {"blob null, blob de", "CAT_BINARY; RESULT", "blob null"},
    });
}

// The truth of =, <>, >, <, >= and <= in turn; "n" for null.
TEST(Operators, Comparisons) {
    // The first number after a type goes with the upper value and the second with the lower, and
    // it is 1 where that value is to be freed: "own string b, string A" has "0 1". Dates compare
    // by day alone, so 10:00 and 11:00 of one day are equal. With a nan only <> is true.
    const struct {
        Text stack;
        std::string opcode;
        Text truths;
    } cases[] = {
        {"int -1, int 1", "INT", "010101"},
        {"uint 65535, uint 1", "UINT", "011010"},
        {"byte 200, byte 200", "BYTE", "100011"},
        {"long null, long 1", "LONG", "nnnnnn"},
        {"ulong 2147483648, ulong 2147483647", "ULONG", "011010"},
        {"longptr 4294967296, longptr 0", "LONGPTR", "011010"},
        {"longlong -4294967296, longlong 0", "LONGLONG", "010101"},
        {"real 0, real -0", "FLOAT", "100011"},
        {"double nan, double nan", "DOUBLE", "010000"},
        {"dec 1.50, dec 1.5", "DEC", "100011"},
        {"dec -2, dec 1.5", "DEC", "010101"},
        {"char 97, char 66", "CHAR", "010101"},
        {"bool 1, bool 0", "BOOL", "01"},
        {"string abc, const string ABC", "STRING 0 0", "010101"},
        {"own string b, string A", "STRING 0 1", "011010"},
        {"string a, own string a", "STRING 1 0", "100011"},
        {"string null, own string a", "STRING 1 1", "nnnnnn"},
        {"own blob abc, own blob abcd", "BINARY 1 1", "01"},
        {"blob , blob ", "BINARY 0 0", "10"},
        {"own date 2024-01-31 10:00, const date 2024-01-31 11:00", "DATE 0 1", "100011"},
        {"date 2023-12-31, date 2024-01-01", "DATE 0 0", "010101"},
        {"time 10:00:00.7, time 10:00:00.2", "TIME 0 0", "011010"},
        {"datetime 2024-01-31 10:00:00.7, datetime 2024-01-31 10:00:00.2", "DATETIME 0 0", "011010"},
        {"datetime 2024-01-30 23:00, datetime 2024-01-31 10:00", "DATETIME 0 0", "010101"},
        {"char[] abc, char[] abc", "ARRAY", "10"},
        {"char[] abc, char[] abd", "ARRAY", "01"},
    };
    for (const auto& [stack, opcode, truths] : cases) {
        // In the same order as the truths. Types that only know = and <> give two truths, and the
        // loop stops after them.
        const char* const relations[] = {"EQ_", "NE_", "GT_", "LT_", "GE_", "LE_"};
        // The joined strings are temporaries that a Case merely views; they live until the call of
        // check ends. Each relation starts from newly made operands, because a handler may have
        // freed the earlier ones.
        for (size_t i = 0; i < truths.size(); ++i)
            check({{stack, relations[i] + opcode,
                    truths[i] == 'n' ? "bool null" : std::string("bool ") + truths[i]}});
    }
}

TEST(Operators, StructuresAreEqualByTheirFieldsAndOtherInstancesByIdentity) {
    Machine machine;
    // Declared after the machine, so they end before the session that they were made in.
    PlainInstance a(machine.ctx, {OB_LONG}), b(machine.ctx, {OB_LONG});
    OB_OBJECT* variables[] = {&a, &b}; // a comparison ends what nothing holds
    for (OB_OBJECT*& variable : variables)
        variable->insertReference(&variable, OB_HOLDER_ROOT);
    // Leaves the stack empty again: the two instances go in, the bool comes out. Only the subkind
    // given to the upper operand decides whether fields or identity are compared.
    const auto equal = [&](PlainInstance& other, uint32_t subkind) {
        machine.push(data(classes::korvobject, &a));
        machine.push(ob_node(&other, ob_with_subkind(OB_NEW_POINTER, subkind), classes::korvobject));
        machine.run("EQ_OBINST");
        return told(sf_pop(machine.ctx)->node);
    };
    EXPECT_EQ(equal(a, 0), "bool 1");
    EXPECT_EQ(equal(b, 0), "bool 0");
    EXPECT_EQ(equal(b, OB_CLASS_AUTOMATIC), "bool 1");
    // A null field makes the whole comparison of structures null, as it does for single values.
    b.fields[0].flags |= OB_NULL;
    EXPECT_EQ(equal(b, OB_CLASS_AUTOMATIC), "bool null");
}

TEST(Conversions, EveryNumberBecomesEveryOther) {
    const std::map<std::string, std::string> names = {
        {"INT", "int"},       {"UINT", "uint"},       {"BYTE", "byte"},         {"LONG", "long"},
        {"ULONG", "ulong"},   {"LONGPTR", "longptr"}, {"LONGLONG", "longlong"}, {"FLOAT", "real"},
        {"DOUBLE", "double"}, {"DEC", "dec"}};
    // 200 fits into all ten types, even a byte, so it must arrive unchanged. The operand is the
    // place counted from the top: with 2 the number below the bool is converted and the bool has
    // to stay as it was.
    for (const auto& [from, source] : names) {
        for (const auto& [to, target] : names) {
            const std::string opcode = "CNV_" + from + "_TO_" + to;
            if (from != to)
                check({{source + " 200, bool 1", opcode + " 2", target + " 200, bool 1"},
                       {source + " null", opcode + " 1", target + " null"}});
        }
    }
}

TEST(Conversions, NumbersKeepTheirLowBits) {
    // 70000 less 65536 leaves 4464, and 258 leaves 2 in a byte. Fractions are cut towards zero, so
    // -2.9 becomes -2. An unsigned long goes into a longptr with its sign bit spread, hence
    // -2147483648, and comes back unchanged. A double too large for a long gives the lowest long,
    // yet an unsigned long keeps its low bits.
    check({
        {"int -1", "CNV_INT_TO_ULONG 1", "ulong 4294967295"},
        {"uint 65535", "CNV_UINT_TO_LONG 1", "long 65535"},
        {"long 70000", "CNV_LONG_TO_INT 1", "int 4464"},
        {"longlong 4294967297", "CNV_LONGLONG_TO_LONG 1", "long 1"},
        {"ulong 4294967295", "CNV_ULONG_TO_DOUBLE 1", "double 4294967295"},
        {"ulong 2147483648", "CNV_ULONG_TO_LONGPTR 1", "longptr -2147483648"},
        {"ulong 2147483648", "CNV_ULONG_TO_LONGPTR 1; CNV_LONGPTR_TO_ULONG 1", "ulong 2147483648"},
        {"longptr 140737488355328", "CNV_LONGPTR_TO_DEC 1; CNV_DEC_TO_LONGPTR 1", "longptr 140737488355328"},
        {"double -2.9", "CNV_DOUBLE_TO_INT 1", "int -2"},
        {"double 65536.5", "CNV_DOUBLE_TO_UINT 1", "uint 0"},
        {"real 258", "CNV_FLOAT_TO_BYTE 1", "byte 2"},
        {"double 4294967297", "CNV_DOUBLE_TO_LONG 1", "long -2147483648"},
        {"double 4294967297", "CNV_DOUBLE_TO_ULONG 1", "ulong 1"},
        {"double nan", "CNV_DOUBLE_TO_LONGLONG 1", "longlong -9223372036854775808"},
        {"double 1e300", "CNV_DOUBLE_TO_FLOAT 1", "real inf"},
        {"real 0.1", "CNV_FLOAT_TO_DEC 1; CONV_DEC_RVALUE_TO_PTR 1", "dec 0.1"},
    });
}

TEST(Conversions, TextsCharactersAndCopies) {
    // For a bounded array the two bounds lie on top, the upper one first: 4 and 0 ask for five
    // elements, and "abc" fills three of them. The place counts the bounds too, so 4 reaches the
    // text below the int 7. A null text gives an empty array and not a null.
    check({
        {"own string AB", "CNV_STRING_TO_CHAR 1 1", "char 65"},
        {"const string ", "CNV_STRING_TO_CHAR 1 0; CNV_CHAR_TO_STRING 1", "string "},
        {"string null", "CNV_STRING_TO_CHAR 1 1; CNV_CHAR_TO_STRING 1", "string null"},
        {"own string abc", "CNV_STRING_TO_CHARARRAY 1 1", "char[] abc"},
        {"string null", "CNV_STRING_TO_CHARARRAY 1 1", "char[] "},
        {"own string abcdefg, long 5, long 1", "CNV_STRING_TO_BOUNDED_CHARARRAY 3 1", "char[] abcde"},
        {"string abc, int 7, long 4, long 0", "CNV_STRING_TO_BOUNDED_CHARARRAY 4 0", "char[] abc.., int 7"},
        {"char[] abc", "CNV_CHARARRAY_TO_STRING 1", "string abc"},
        // What is copied may be freed.
        {"const string ab, int 1", "COPY_CONST_STRING 2", "string ab, int 1"},
        {"string ab", "COPY_LVALUE_STRING 1; LEN_STRING 1", "long 2"},
        {"string null", "COPY_LVALUE_STRING 1", "string null"},
        {"blob ", "COPY_LVALUE_BINARY 1; LEN_BINARY 1", "long 0"},
        {"const date 2024-01-31", "COPY_CONST_DATE 1", "date 2024 0"},
        {"time 10:00", "COPY_LVALUE_TIME 1; ISNULL 1", "bool 0"},
        {"string ab", "COPY_LVALUE_ANY 1; ISNULL 1", "bool 0"},
        {"dec 1.25", "COPY_EXPR_DEC 1", "dec 1.25"},
        {"double null", "COPY_EXPR_DOUBLE 1", "double null"},
    });

    // The outcome cannot show where a number lies. The push put it into the room of the slot, and
    // after the copy the node must own its data.
    Machine machine;
    machine.push("double 1.5");
    machine.run("COPY_EXPR_DOUBLE 1");
    EXPECT_TRUE(ot_owns_data(machine.ctx, &sf_slot(machine.ctx)->node));
}

TEST(Assignments, ReachCellsAndFieldsAlike) {
    // The variable's scale rounds what is stored: 1.005 becomes 1.01 in a "dec(2)" and stays 1.005
    // in a plain "dec". A variable declared as any changes its type, while the plain long takes 2
    // from 2.5. An array is replaced without an update of the field.
    check_in_every_mode({
        {"&int 1, int -5", "ASSIGN_INT M", "&int -5"},
        {"&long 1, long null", "ASSIGN_LONG M", "&long null"},
        {"&real null, real 1.5", "ASSIGN_FLOAT M", "&real 1.5"},
        {"&longptr 0, longptr 140737488355328", "ASSIGN_LONGPTR M", "&longptr 140737488355328"},
        {"&bool 0, bool 1", "ASSIGN_ENUM M", "&bool 1"},
        {"&char null, char 65", "ASSIGN_ENUM M", "&char 65"},
        {"&double 1, double null", "ASSIGN_DOUBLE M", "&double null"},
        {"&longlong null, longlong 7", "ASSIGN_LONGLONG M", "&longlong 7"},
        {"&dec(2) 0, dec 1.005", "ASSIGN_DEC M", "&dec 1.01"},
        {"&dec 0, dec 1.005", "ASSIGN_DEC M", "&dec 1.005"},
        {"&string old, own string new", "ASSIGN_STRING M", "&string new"},
        {"&string null, const string new", "ASSIGN_STRING M", "&string new"},
        {"&string old, string null", "ASSIGN_STRING M", "&string null"},
        {"&date 2000-01-01, own date 2024-01-31", "ASSIGN_TIME M", "&date 2024 0"},
        {"&blob old, own blob newer", "ASSIGN_BLOB M", "&blob newer"},
        {"&char[] old, own char[] newer", "ASSIGN_ARRAY M", "&char[] newer", 0},
        {"&any string old, double 1.5", "ASSIGN_ANY M 8", "&double 1.5"},
        {"&any dec 1.5, own string new", "ASSIGN_ANY M 8", "&string new"},
        {"&long 1, dec 2.5", "ASSIGN_ANY M 2", "&long 2"},
    });
}

TEST(Assignments, CompoundOnesAndSteps) {
    // A decimal that overflows keeps its old value and updates nothing, while a real or double
    // stores its infinity and does update. Unlike in plain arithmetic, the largest real plus 0
    // raises nothing here. A step on a null double updates nothing, though one on a null long
    // does. In the "dec(2)" case 1.005 and 0.001 make 1.006, stored as 1.01.
    check_in_every_mode({
        {"&int 32767", "INCR_INT M 0", "&int -32768"},
        {"&byte 0", "DECR_BYTE M 0", "&byte 255"},
        {"&long null", "INCR_LONG M 0", "&long null"},
        {"&real 1.5", "DECR_FLOAT M 0", "&real 0.5"},
        {"&double null", "INCR_DOUBLE M 0", "&double null", 0},
        {"&const dec 1.50", "INCR_DEC M 0", "&dec 2.50"},
        {"&const longlong -9223372036854775808", "DECR_LONGLONG M 0", "&longlong 9223372036854775807"},
        {"&any double 1.5", "INCR_ANY M 0", "&double 2.5"},
        {"&any long 1", "DECR_ANY M 0", "&long 0"},
        {"&any string a", "INCR_ANY M 0", "&string a !20541", 0},
        {"&int 1, int null", "ADDASSIGN_INT M 0", "&int null"},
        {"&ulong 1, ulong 2", "SUBASSIGN_ULONG M 0", "&ulong 4294967295"},
        {"&const longlong 3, longlong -4", "MULTASSIGN_LONGLONG M 0", "&longlong -12"},
        {"&dec(2) 1.005, dec 0.001", "ADDASSIGN_DEC M 0", "&dec 1.01"},
        {"&dec(2) 1, dec null", "MULTASSIGN_DEC M 0", "&dec null"},
        {"&dec 1e20, dec 1e20", "MULTASSIGN_DEC M 0", "&dec 100000000000000000000 !20525", 0},
        {"&real 3e38, real 3e38", "ADDASSIGN_FLOAT M 0", "&real inf !20525"},
        {"&real 3.4028235e38, real 0", "ADDASSIGN_FLOAT M 0", "&real 3.4028235e+38"},
        {"&double 1e308, double 10", "MULTASSIGN_DOUBLE M 0", "&double inf !20525"},
        {"&double inf, double 1", "SUBASSIGN_DOUBLE M 0", "&double inf"},
        {"&double null, double 1", "ADDASSIGN_DOUBLE M 0", "&double null"},
    });
}

TEST(Assignments, AnInstanceThatIsReplacedEndsWhileTheOperandsAreStillOnTheStack) {
    Machine machine;
    COB_THIS* const ctx = machine.ctx;
    OBDATA variable = data(classes::korvobject, nullptr);
    // Pushes the address of the variable itself, which is what mode 0 expects, and then the
    // instance.
    const auto assign = [&](OB_OBJECT* instance) {
        machine.push(data(classes::korvobject, &variable));
        machine.push(data(classes::korvobject, instance));
        machine.run("ASSIGN_OBINST 0");
    };
    auto* first = new PlainInstance(ctx, {});
    ptrdiff_t depth = 0;
    // Runs when the instance ends and notes how many values are on the stack then. The start value
    // 0 also tells if it never ran.
    first->on_destroy = [&] {
        depth = ctx->stack_top - ctx->stack_base;
    };
    assign(first);
    // Assigning the instance that the variable already holds must not end it on the way, nor count
    // it twice.
    assign(first);
    EXPECT_EQ(first->holderCount(), 1u);
    // Ends the instance, so it may not be touched from here on. Both operands must still be there
    // at that moment and be gone once the handler returns.
    assign(nullptr);
    EXPECT_EQ(depth, 2);
    EXPECT_EQ(ctx->stack_top, ctx->stack_base);
}

TEST(InlineFunctions, Numbers) {
    // CEILING goes up, so -2.3 gives -2, while INT goes down, so -0.5 gives -1. 171 is the first
    // factorial too large for a double and gives null without an error. The lowest long modulo -1
    // must give 0, although the division behind it overflows. After a modulo by 0 a long keeps its
    // 7, but a decimal becomes 0.00.
    check({
        {"long -2147483648", "ABS_LONG", "long -2147483648"},
        {"longlong -5", "ABS_LONGLONG", "longlong 5"},
        {"dec -1.50", "ABS_DEC", "dec 1.50"},
        {"double -1.5", "CEILING; ABS_DOUBLE", "double 1"},
        {"dec 2.3", "CEILING", "dec 3"},
        {"dec -2.3", "CEILING", "dec -2"},
        {"dec 0.4", "CEILING", "dec 1"},
        {"dec -0.4", "CEILING", "dec 0"},
        {"dec 5.00", "CEILING", "dec 5"},
        {"dec 100000000000000000000.5", "CEILING", "dec 100000000000000000001"},
        {"double 0.5", "PI; SIN", "double 1"},
        {"double 0", "TAN; COS; EXP; LOG", "double 1"},
        {"double 0", "LOG", "double 0 !20505"},
        {"double 0", "LOGTEN", "double 0"},
        {"double 1000", "LOGTEN", "double 3"},
        {"double nan", "LOGTEN", "double nan !20505"},
        {"double -4", "SQRT", "double -4 !20505"},
        {"double null", "LOG; SQRT", "double null"},
        {"int -3", "FACT", "double 1"},
        {"int 5", "FACT", "double 120"},
        {"int 170", "FACT; LOGTEN; INT", "int 306"},
        {"int 171", "FACT", "double null"},
        {"double 32767.9", "INT", "int 32767"},
        {"double 32768", "INT", "int 0"},
        {"double -0.5", "INT", "int -1"},
        {"long -65535", "INTHIGH", "int -1"},
        {"long -65535", "INTLOW", "int 1"},
        {"long 1", "RAND_LONG", "long 1"},
        {"long 0", "RAND_LONG", "long 0"},
        {"long -7, long 3", "MOD_LONG", "long -1"},
        {"long 7, long 0", "MOD_LONG", "long 7 !20501"},
        {"long null, long 0", "MOD_LONG", "long null"},
        {"long -2147483648, long -1", "MOD_LONG", "long 0"},
        {"longlong -9223372036854775808, longlong -1", "MOD_LONGLONG", "longlong 0"},
        {"ulong 7, ulong 4294967295", "MOD_ULONG", "ulong 7"},
        {"double -7.5, double 2", "MOD_DOUBLE", "double -1.5"},
        {"dec 7.5, dec 0", "MOD_DEC", "dec 0.00 !20501"},
        {"long 1, long -1", "MIN_LONG", "long -1"},
        {"ulong 1, ulong 4294967295", "MAX_ULONG", "ulong 4294967295"},
        {"double nan, double 1", "MIN_DOUBLE", "double 1"},
        {"double 1, double nan", "MAX_DOUBLE", "double nan"},
        {"dec 1.5, dec 2", "MAX_DEC", "dec 2"},
        {"long 1, long null", "MIN_LONG", "long null"},
    });
}

TEST(InlineFunctions, TextsBlobsAndTests) {
    // An int holds the code of a character in 16 bits, so 龍, 40845, reads -24691. LOWER and UPPER
    // change only the plain letters and leave É and é alone. A string becomes a blob with two
    // bytes for each of these characters, "a.b.", whereas a byte array gives one byte for each
    // element.
    check({
        {"own string A", "ASC 1", "int 65"},
        {"string ", "ASC 0", "int 0"},
        {"string 龍", "ASC 0", "int -24691"},
        {"string null", "ASC 1", "int null"},
        {"const string 日本語", "LEN_STRING 0", "long 3"},
        {"blob null", "LEN_BINARY 1", "long null"},
        {"own string aÉB", "LOWER 1", "string aÉb"},
        {"const string aéB", "UPPER 0", "string AéB"},
        {"string null", "UPPER 1", "string null"},
        {"own string ab", "BLOB 1 1", "blob a.b."},
        {"own byte[] ab", "BLOB 1 1", "blob ab"},
        {"string é, int 2", "BLOB 0 2", "blob é"},
        {"own string ab, int null", "BLOB 1 2", "blob null"},
        {"own string 31 Jan 2024", "ISDATE 1", "bool 1"},
        {"string 2023-02-29", "ISDATE 0", "bool 0"},
        {"string 23:59", "ISTIME 0", "bool 1"},
        {"string null", "ISTIME 1", "bool null"},
        {"own string -1.5e3", "ISNUMBER 1", "bool 1"},
        {"string ", "ISNUMBER 0", "bool 0"},
        {"dec null", "ISNULL 1", "bool 1"},
        {"own char[] ab", "ISNULL 1", "bool 0"},
        {"string ab", "ISVALID", "bool 0"},
        {"long null", "ISVALID", "bool null"},
    });
}

// Whole blocks, as the compiler writes them.
class Invoice : public testing::Test {
protected:
    Invoice() {
        invoice.complete();
        uint16_t number = 0;
        // The number in the record must be the place of the field in the class, so both are
        // counted in the same loop: total is 0 and text is 1.
        for (const auto& [name, type] : {std::pair{u"total", OB_DEC}, {u"text", OB_STRING}}) {
            declare_field(session.ctx, invoice, name, type);
            add_record(shr_to_utf8(name), RT_FIELD_RECORD{OB_NO_CONST, number++, type});
        }
        // Comes after all fields are declared, since the image of an instance has to contain them.
        EXPECT_EQ(ob_build_instance_image(session.ctx, session.group, invoice.handle), 0u);
        add_record("an_invoice", RT_CLASS_RECORD{OB_NO_CONST, invoice.handle, 0});
        other.complete();
        // Made and ended once so that this first-time memory does not appear in the count of
        // blocks that a test checks.
        ob_destroy_obinst(session.ctx, session.create(invoice)); // what a class's first instance makes stays
    }

    // Puts the record among the constants of the group and enters its place under a name, so that
    // the code of a test can write "an_invoice" or "total" as an operand.
    template <class Record>
    void add_record(const std::string& symbol, const Record& record) {
        session.symbols[symbol] =
            two_words(ob_set_const(session.ctx, session.group, &record, Record::KIND, 1, sizeof record));
    }

    // Must stay the first member: the classes are built with it and end before it.
    PcodeSession session;
    ScriptClass invoice{session, session.group, u"invoice", classes::korvobject};
    ScriptClass other{session, session.group, u"other", classes::korvobject};
};

TEST_F(Invoice, IsSummedToldAndStored) {
    std::string code = "PUSH_LOCAL_VAR_LV o; CREATE_EXT_OBJ an_invoice; ASSIGN_OBINST 0;";
    // Pen makes 3 times 1.115, 3.345, which a sum with two decimals stores as 3.35. Ink has no
    // quantity, so its amount is null and the row is skipped. Pad adds 1.004, and 4.354 is stored
    // as 4.35.
    const char* const rows[][3] = {{"pen", "PUSH_CONST_LONG 3", "1.115"},
                                   {"ink", "PUSH_NULL long", "9.99"},
                                   {"pad", "PUSH_CONST_LONG 2", "0.502"}};
    for (const auto& [item, quantity, price] : rows) {
        // The item is part of the label, because each row needs a jump target of its own. The
        // place 2 converts the quantity, which lies below the price. ISNULL then jumps over both
        // the sum and the text, so a null amount cannot turn the sum into null.
        code += std::string("PUSH_LOCAL_VAR_LV item; PUSH_CONST_STRING \"") + item + "\";" +
                "COPY_CONST_STRING 1; ASSIGN_STRING 0; PUSH_LOCAL_VAR_LV amount;" + quantity +
                "; PUSH_CONST_DEC " + price + "; CNV_LONG_TO_DEC 2; MULT_DEC; ASSIGN_DEC 0;" +
                "PUSH_LOCAL_VAR_DEC amount; ISNULL 0; JUMPTRUE after_" + item + R"(
                PUSH_LOCAL_VAR_LV sum; PUSH_LOCAL_VAR_DEC amount; ADDASSIGN_DEC 0 0
                PUSH_LOCAL_VAR o; PUSH_CONST_REF text; DOT_LV 2
                PUSH_LOCAL_VAR item; UPPER 0; PUSH_CONST_STRING "."; CAT_STRING; POP_FREE
                DUP_STACKED_LVALUE 0; CAT_STRING; FREE_POP; ASSIGN_STRING 2
                after_)" +
                item + ":";
    }
    // The routine checks itself: it returns 1 only if the stored total is 4.35 and the text is
    // "PEN.PAD.", with no trace of the skipped row.
    code += R"(
        PUSH_LOCAL_VAR o; PUSH_CONST_REF total; DOT_LV 2; PUSH_LOCAL_VAR_DEC sum; ASSIGN_DEC 2
        PUSH_LOCAL_VAR o; PUSH_CONST_REF total; DOT_DEC 0; PUSH_CONST_DEC 4.35; EQ_DEC
        PUSH_LOCAL_VAR o; PUSH_CONST_REF text; DOT 0; PUSH_CONST_STRING "PEN.PAD."; EQ_STRING 0 0
        AND; STORE_RETURN_VAL 1; RETURN)";
    const PcodeSession::Routine routine = session.define("dec sum, dec amount, string item, invoice o", code);
    // Entry 0 is sum because it is declared first; the two must be kept in step. The declaration
    // gives no scale, so the two decimals are set here, before the first run.
    OBDATA& sum = routine.entry->variables.lookup->entries[0].node;
    sum.flags = ob_with_subkind(sum.flags, 2);

    session.run(routine); // what a session allocates on first use stays
    // Only this second run is judged. It must end with no block more than it began with, which the
    // first run could not promise.
    const Outcome outcome = session.run(routine);
    EXPECT_EQ(outcome["sum"], "4.35") << outcome;
    EXPECT_EQ(outcome.result, "1");
    EXPECT_EQ(outcome.blocks, 0);
}

TEST_F(Invoice, FitsNoVariableOfAnotherClass) {
    // The first assignment fits the class and the second does not. The error must leave x null and
    // o still holding its invoice.
    const Outcome outcome = session.run("invoice o, other x", R"(
        PUSH_LOCAL_VAR_LV o; CREATE_EXT_OBJ an_invoice; ASSIGN_ANCESTOR 0
        PUSH_LOCAL_VAR_LV x; PUSH_LOCAL_VAR o; ASSIGN_ANCESTOR 0; RETURN)");
    EXPECT_EQ(outcome.error, 20523u);
    EXPECT_EQ(outcome["o"], "invoice");
    EXPECT_EQ(outcome["x"], "null");
}
