// The built-in functions that have an opcode. The result takes the place of the first argument, and is null
// when an argument is. The first operand of those that read a text or blob says whether to free it.
#include "core/context/obmemory.h"
#include "core/context/otcontrol.h"
#include "core/values/ottext.h"
#include "engine/instructions/sfnumber.h"
#include "engine/loop/rtengine.h"
#include "engine/operators/otmath.h"
#include "kx_log.h"
#include "shr/values/shr_scan.h"

namespace {

// --- Numbers -----------------------------------------------------------------------------------------------

double cosine(double x) {
    return std::cos(x);
}

double sine(double x) {
    return std::sin(x);
}

OT_RESULT<double> tangent(double x) {
    return {std::tan(x)};
}

// A null argument stays as it is.
template <OT_RESULT<double> (*FUNCTION)(double)>
uint32_t apply_unless_null(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* slot = sf_slot(ctx);
    if (slot->node.is_null())
        return 1;
    const auto [value, error] = FUNCTION(sf_number<OB_DOUBLE>(slot));
    sf_set_number<OB_DOUBLE>(slot, value, false);
    return error ? rt_error(ctx, error) : 1;
}

uint32_t ceiling(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT* scratch) {
    return sf_slot(ctx)->node.type == OB_DEC
               ? sf_apply<OB_DEC, ot_ceiling<ShrDecimal>>(ctx, operands, scratch)
               : sf_apply<OB_DOUBLE, ot_ceiling<double>>(ctx, operands, scratch);
}

uint32_t factorial(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* slot = sf_slot(ctx);
    const auto product = slot->node.is_null() ? std::nullopt : ot_factorial(sf_number<OB_INT>(slot));
    sf_set_number<OB_DOUBLE>(slot, product.value_or(0), !product);
    return 1;
}

// 0 for what no INT can hold.
uint32_t round_down(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* slot = sf_slot(ctx);
    const double whole = std::floor(sf_number<OB_DOUBLE>(slot));
    const bool fits = whole >= INT16_MIN && whole <= INT16_MAX;
    sf_set_number<OB_INT>(slot, static_cast<int16_t>(fits ? whole : 0), slot->node.is_null());
    return 1;
}

template <uint32_t SHIFT>
uint32_t half_of_long(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* slot = sf_slot(ctx);
    const bool null = slot->node.is_null();
    sf_set_number<OB_INT>(slot, null ? int16_t{-1} : static_cast<int16_t>(sf_number<OB_ULONG>(slot) >> SHIFT),
                          null);
    return 1;
}

uint32_t random_long(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* slot = sf_slot(ctx);
    if (!slot->node.is_null())
        sf_set_number<OB_LONG>(slot, ot_rand(ctx, sf_number<OB_LONG>(slot)), false);
    return 1;
}

uint32_t random_double(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    kx_internal_error(ctx, u"RAND_DOUBLE should not be generated");
    return 1;
}

uint32_t random_longlong(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    kx_internal_error(ctx, u"RAND_LONGLONG should not be generated");
    return 1;
}

// --- Texts and blobs ---------------------------------------------------------------------------------------

// Frees the argument when the instruction says so, and tells whether it was null.
bool finish_with(COB_THIS* ctx, OB_VALUE_SLOT* argument, const uint16_t* operands) {
    if (operands[0])
        ot_free_val_ptr(ctx, &argument->node);
    return argument->node.is_null();
}

uint32_t first_unit(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* slot = sf_slot(ctx);
    const auto unit = static_cast<int16_t>(*sf_text(ctx, slot));
    const bool null = finish_with(ctx, slot, operands);
    sf_set_number<OB_INT>(slot, null ? int16_t{-1} : unit, null);
    return 1;
}

size_t length_of(COB_THIS* ctx, const char16_t* text) {
    return ot_text_length(ctx, text);
}
size_t length_of(COB_THIS*, const OB_BLOB* blob) {
    return blob->size;
}

template <class Data>
uint32_t length(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* slot = sf_slot(ctx);
    const auto* data = sf_data<Data>(ctx, slot);
    const int32_t count = data ? static_cast<int32_t>(length_of(ctx, data)) : -1;
    sf_set_number<OB_LONG>(slot, count, finish_with(ctx, slot, operands));
    return 1;
}

template <char16_t* (*CHANGE)(char16_t*)>
uint32_t change_case(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* slot = sf_slot(ctx);
    char16_t* text = slot->node.is_null() ? nullptr : ob_dup_string(ctx, sf_text(ctx, slot));
    return sf_set_new_data(ctx, slot, text ? CHANGE(text) : nullptr, finish_with(ctx, slot, operands),
                           OB_STRING);
}

// The second operand counts the arguments: a text or an array of bytes, or a text and its encoding.
uint32_t make_blob(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    const OB_VALUE_SLOT* encoding = operands[1] == 2 ? sf_pop(ctx) : nullptr;
    OB_VALUE_SLOT* slot = sf_slot(ctx);
    const bool null = slot->node.is_null() || (encoding && encoding->node.is_null());
    const bool is_text = encoding || slot->node.type == OB_STRING;
    const bool has_bytes = !null && (is_text || (slot->node.is_array() && slot->node.array));

    const OB_BLOB* blob = nullptr;
    if (has_bytes && is_text)
        blob = ot_string_to_binary(ctx, sf_text(ctx, slot),
                                   encoding ? sf_number<OB_UINT>(encoding) : uint32_t{OT_UTF16LE}, 0);
    else if (has_bytes)
        blob = ot_bytearray_to_binary(ctx, slot->node.array);
    finish_with(ctx, slot, operands);
    if (has_bytes)
        return sf_set_new_data(ctx, slot, blob, false, OB_BINARY);
    sf_set(slot, blob, OB_NEW_POINTER | null, OB_BINARY);
    return 1;
}

// --- Tests -------------------------------------------------------------------------------------------------

template <ShrMomentKind KIND>
bool is_moment(std::u16string_view text) {
    return shr_is_moment_text(text, KIND);
}

template <bool (*TEST)(std::u16string_view)>
uint32_t test_text(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* slot = sf_slot(ctx);
    const bool truth = TEST(sf_text(ctx, slot));
    sf_set_truth(slot, truth, finish_with(ctx, slot, operands));
    return 1;
}

uint32_t is_null(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* slot = sf_slot(ctx);
    const bool null = slot->node.is_null();
    rt_discard_if_unheld(ctx, slot);
    if (operands[0]) // also a null array, which is an array all the same
        ot_free_out_node(ctx, &slot->node);
    sf_set_truth(slot, null, false);
    return 1;
}

uint32_t is_valid(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    OB_VALUE_SLOT* slot = sf_slot(ctx);
    const OBDATA node = slot->node;
    const bool is_there = ob_is_class_type(node.type) && node.storage() == OB_KIND_POINTER && node.value;
    rt_discard_if_unheld(ctx, slot);
    sf_set_truth(slot, is_there && !node.is_null(), node.is_null());
    return 1;
}

} // namespace

void sf_enter_function_handlers(RT_HANDLERS& table) {
#define PAIRS(NAME, TYPE)                                                                                    \
    table[SM_MOD_##NAME] = sf_operate<OT_MOD, TYPE>;                                                         \
    table[SM_MIN_##NAME] = sf_operate<OT_MIN, TYPE>;                                                         \
    table[SM_MAX_##NAME] = sf_operate<OT_MAX, TYPE>;
    PAIRS(LONG, OB_LONG)
    PAIRS(ULONG, OB_ULONG)
    PAIRS(LONGLONG, OB_LONGLONG)
    PAIRS(DOUBLE, OB_DOUBLE)
    PAIRS(DEC, OB_DEC)

    table[SM_ABS_LONG] = sf_apply<OB_LONG, ot_abs<int32_t>>;
    table[SM_ABS_LONGLONG] = sf_apply<OB_LONGLONG, ot_abs<int64_t>>;
    table[SM_ABS_DOUBLE] = sf_apply<OB_DOUBLE, ot_abs<double>>;
    table[SM_ABS_DEC] = sf_apply<OB_DEC, ot_abs<ShrDecimal>>;
    table[SM_CEILING] = ceiling;
    table[SM_COS] = sf_apply<OB_DOUBLE, cosine>;
    table[SM_SIN] = sf_apply<OB_DOUBLE, sine>;
    table[SM_EXP] = sf_apply<OB_DOUBLE, ot_exp>;
    table[SM_PI] = sf_apply<OB_DOUBLE, ot_times_pi>;
    table[SM_TAN] = apply_unless_null<tangent>;
    table[SM_LOG] = apply_unless_null<ot_log>;
    table[SM_LOGTEN] = apply_unless_null<ot_log_ten>;
    table[SM_SQRT] = apply_unless_null<ot_sqrt>;
    table[SM_FACT] = factorial;
    table[SM_INT] = round_down;
    table[SM_INTHIGH] = half_of_long<16>;
    table[SM_INTLOW] = half_of_long<0>;
    table[SM_RAND_LONG] = random_long;
    table[SM_RAND_DOUBLE] = random_double;
    table[SM_RAND_LONGLONG] = random_longlong;

    table[SM_ASC] = first_unit;
    table[SM_LEN_STRING] = length<char16_t>;
    table[SM_LEN_BINARY] = length<OB_BLOB>;
    table[SM_LOWER] = change_case<rt_wcs_lower>;
    table[SM_UPPER] = change_case<rt_wcs_upper>;
    table[SM_BLOB] = make_blob;

    table[SM_ISDATE] = test_text<is_moment<SHR_DATE>>;
    table[SM_ISTIME] = test_text<is_moment<SHR_TIME>>;
    table[SM_ISNUMBER] = test_text<shr_is_number_text>;
    table[SM_ISNULL] = is_null;
    table[SM_ISVALID] = is_valid;
}
