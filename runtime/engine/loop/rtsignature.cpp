// Signatures are read from the opcodes' names, which are regular but for a few.
#include "engine/loop/rtsignature.h"

#include "engine/instructions/rtopcodes.h"

#include <algorithm>
#include <array>
#include <string_view>

namespace {

using Name = std::u16string_view;
using enum RT_FAMILY;
using enum RT_FORM;

constexpr bool is_one_of(Name word, std::initializer_list<Name> words) {
    return std::ranges::find(words, word) != words.end();
}

// The match is exact, so a word that isn't listed, such as ANY, LV or RP, gives Unknown. Callers
// pass in the last part of many names without knowing whether it is a type at all.
constexpr RT_FAMILY family_named(Name type) {
    if (is_one_of(type, {u"INT", u"UINT", u"BYTE", u"LONG", u"ULONG", u"FLOAT", u"BOOL", u"CHAR", u"ENUM",
                         u"LONGPTR", u"HANDLE", u"REF"}))
        return Word;
    return is_one_of(type, {u"DOUBLE", u"DBL"})                   ? Double
           : type == u"DEC"                                       ? Decimal
           : type == u"LONGLONG"                                  ? LongLong
           : type == u"STRING"                                    ? Text
           : is_one_of(type, {u"BINARY", u"BLOB"})                ? Blob
           : is_one_of(type, {u"DATE", u"TIME", u"DATETIME"})     ? Moment
           : is_one_of(type, {u"OBINST", u"ANCESTOR", u"OBJECT"}) ? Object
           : is_one_of(type, {u"ARRAY", u"CHARARRAY"})            ? Array
                                                                  : Unknown;
}

// A flavour LV or RP decides the role and leaves the family Unknown, since neither names a type.
// What the reader takes stays Unknown in each case.
constexpr RT_SIGNATURE of_reader(RT_FORM form, Name flavour) {
    const RT_ROLE role = flavour == u"LV"   ? RT_ROLE::LValue
                         : flavour == u"RP" ? RT_ROLE::Packet
                                            : RT_ROLE::Value;
    const RT_FAMILY gives = family_named(flavour);
    // Only a value whose flavour names no family counts as plain, and ANY is excepted. So flavour
    // INT gives Word and isn't plain, while LV is Unknown but has the role LValue, so it isn't
    // plain either.
    return {form, Unknown, gives, role, role == RT_ROLE::Value && gives == Unknown && flavour != u"ANY"};
}

// The name comes without its SM_ prefix. Its first word tells the form and its last one the type;
// a name without an underscore is both at once, as `find` and `rfind` then yield the whole of it.
// The tests run in order and the first that fits wins.
constexpr RT_SIGNATURE by_name(Name name) {
    const Name first = name.substr(0, name.find(u'_'));
    const Name last = name.substr(name.rfind(u'_') + 1);
    const RT_FAMILY family = family_named(last);
    // This has to be asked before PUSH_LOCAL_, which is a prefix of these names too and would make
    // them Variable instead of Local.
    if (name.starts_with(u"PUSH_LOCAL_VAR"))
        return of_reader(Local, last);
    if (name.starts_with(u"PUSH_LOCAL_") || name.starts_with(u"PUSH_SHARED_"))
        return of_reader(Variable, last);
    if (first == u"INDEX" || first == u"DOT")
        return of_reader(first == u"DOT" ? Computes : Indexes, last);
    if (name.starts_with(u"PUSH_CONST_"))
        return {Computes, Unknown, family};
    // The source type lies between the prefix and _TO_. In CNV_INT_TO_DEC, _TO_ is found at 7, so
    // three characters from 4 on are taken: INT, which is Word, and the last word makes it give
    // Decimal.
    if (first == u"CNV")
        return {Changes, family_named(name.substr(4, name.find(u"_TO_") - 4)), family};
    if (first == u"COPY")
        return {Changes, family, family};
    if (first.ends_with(u"ASSIGN") || first == u"INCR" || first == u"DECR")
        return {Stores, family};
    if (is_one_of(first,
                  {u"ADD", u"SUB", u"MULT", u"DIV", u"POWER", u"NEGATE", u"MOD", u"MIN", u"MAX", u"ABS"}))
        return {Computes, family, family};
    // The family is that of the operands. A comparison or a length leaves a Word whatever it was
    // computed from.
    if (is_one_of(first, {u"EQ", u"NE", u"GT", u"LT", u"GE", u"LE", u"LEN"}))
        return {Computes, family, Word};
    if (first == u"CAT")
        return {Computes, family};
    if (is_one_of(first, {u"GLOBFUNCCALL", u"SYSFUNCCALL", u"DLLFUNCCALL"}))
        return {Refused};
    if (first == u"BUILD" || first == u"TRANSFORM")
        return {Computes, Unknown, Array};
    // What no rule knows is taken to pop values and push one, with both families left Unknown.
    return {name.starts_with(u"DB") ? Queries : Computes};
}

// Entries are placed by their position in the list, not by `number`, so the list must be in the
// order of the opcodes and without gaps, or `rt_signature` would read a neighbour's entry.
constexpr std::array<RT_SIGNATURE, RT_OPCODES> all_signatures() {
    std::array<RT_SIGNATURE, RT_OPCODES> all = {
#define RT_OPCODE(number, name, operands, effect) by_name(Name(u"" #name).substr(Name(u"SM_").size())),
#include "engine/instructions/rtopcodes.inc"
#undef RT_OPCODE
    };
    // Replaces what the names gave, so it must come after the table is filled. SM_DIV_INT, for
    // example, would by its name be Computes with Word in and out.
    const auto set = [&](std::initializer_list<RT_OPCODE> opcodes, RT_SIGNATURE signature) {
        for (const RT_OPCODE opcode : opcodes)
            all[opcode] = signature;
    };
    set({SM_RETURN,
         SM_STORE_RETURN_VAL,
         SM_JUMP,
         SM_JUMPTRUE,
         SM_JUMPFALSE,
         SM_HALT,
         SM_BREAKPOINT,
         SM_FREE,
         SM_LVALUE_EXPR,
         SM_DESTROY,
         SM_THROW_EXCEPTION,
         SM_PUSH_TRY,
         SM_POP_TRY,
         SM_GOSUB,
         SM_RETURN_SUB,
         SM_ENTER_EMBEDDED,
         SM_EXIT_EMBEDDED,
         SM_DIV_INT,
         SM_DIV_UINT,
         SM_DIV_BYTE,
         SM_DIV_LONG,
         SM_DIV_ULONG,
         SM_DIV_LONGLONG},
        {Consumes});
    set({SM_ARRAYLIST, SM_CONV_TO_LVALUE, SM_NOOP, SM_CONV_TO_REFPAK, SM_TRANSFORM_ARRAYLIST_TO_UNBOUNDED,
         SM_TRANSFORM_ARRAYLIST_TO_BOUNDED},
        {Refused});
    set({SM_COS, SM_EXP, SM_LOG, SM_LOGTEN, SM_PI, SM_SIN, SM_SQRT, SM_TAN}, {Computes, Double, Double});
    set({SM_ASC, SM_ISDATE, SM_ISNUMBER, SM_ISTIME}, {Computes, Text, Word});
    set({SM_LOWER, SM_UPPER}, {Computes, Text, Text});
    set({SM_CONV_DBL_RVALUE_TO_PTR}, {Changes, Double, Double});
    set({SM_CONV_DEC_RVALUE_TO_PTR}, {Changes, Decimal, Decimal});
    set({SM_CONV_LONGLONG_RVALUE_TO_PTR}, {Changes, LongLong, LongLong});
    set({SM_COPY_ARRAY_INSTANCE}, {Changes, Array, Array});
    set({SM_FREE_NODE_N}, {Changes});
    set({SM_FREE_INV_METH_ARGS}, {Changes, Array, Array});
    set({SM_DOT_LV}, {Computes, Unknown, Unknown, RT_ROLE::Packet});
    set({SM_PUSH_FUNC_CLASS}, {Computes, Unknown, Unknown, RT_ROLE::Class});
    return all;
}

} // namespace

// The table is built at compile time, so a lookup is a plain index. The opcode must be below
// RT_OPCODES, as it isn't checked here.
const RT_SIGNATURE& rt_signature(uint16_t opcode) {
    static constexpr auto SIGNATURES = all_signatures();
    return SIGNATURES[opcode];
}
