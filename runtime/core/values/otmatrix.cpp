// The conversion matrix: each number type converts to every other, and a few types to what they are or nearly
// are.
#include "core/context/obmemory.h"
#include "core/values/otnumber.h"
#include "core/values/ottext.h"
#include "engine/errors/rterror.h"
#include "engine/operators/otoperator.h"
#include "numbers/errors.h"

namespace {

void put(OBDATA* node, uint64_t value, uint16_t flags, uint16_t type) {
    node->value = value;
    // Of the old flags only the null bit survives, so a null cell stays null in its new type; the
    // kind of storage comes from `flags` alone.
    node->flags = flags | (node->flags & OB_NULL);
    node->type = type;
}

uint32_t fail(COB_THIS* ctx, uint32_t error) {
    rt_error(ctx, error);
    return 0;
}

// A value that isn't null needs a block.
uint32_t put_block(COB_THIS* ctx, OBDATA* node, const void* block, uint16_t type) {
    // Tested before the cell is written, so that after a failed allocation the node still has its
    // old type and value.
    if (!block && !node->is_null())
        return fail(ctx, errors::out_of_memory);
    put(node, reinterpret_cast<uint64_t>(block), OB_NEW_POINTER, type);
    return 1;
}

void* new_block(COB_THIS* ctx, const double& number) {
    return ob_dup_double(ctx, &number);
}
void* new_block(COB_THIS* ctx, const int64_t& number) {
    return ob_dup_longlong(ctx, &number);
}
void* new_block(COB_THIS* ctx, const ShrDecimal& number) {
    return ob_dup_dec(ctx, &number);
}

// A null value owns nothing, so it gets no block. A number that the cell itself holds stays beneath the null
// bit; only null DOUBLEs and LONGLONGs become 0.
template <OB_VALUE_TYPE FROM, OB_VALUE_TYPE TO>
uint32_t convert(COB_THIS* ctx, OBDATA* node) {
    constexpr bool null_is_zero = FROM == OB_DOUBLE || FROM == OB_LONGLONG;
    OT_NUMBER<TO> number{};
    if (!null_is_zero || !node->is_null()) {
        const OT_NUMBER<FROM> given = ot_read_number<FROM>(ctx, node);
        number = ot_cast<TO, FROM>(given);
        if constexpr (TO == OB_DEC && std::is_floating_point_v<OT_NUMBER<FROM>>) {
            // A real of 1e30 whose decimal comes out as 0 has overflowed and raises the error; one
            // below 1e18 passes whatever its decimal is.
            if (!node->is_null() && !ot_has_size_of(number, given))
                return fail(ctx, errors::real_overflow);
        }
    }

    // A whole number goes through the unsigned type of its own width, so that the bits above it
    // are 0: an INT of -1 is stored as 0xFFFF. Widened directly, its sign would fill the whole
    // cell.
    if constexpr (TO == OB_DOUBLE || TO == OB_LONGLONG || TO == OB_DEC)
        return put_block(ctx, node, node->is_null() ? nullptr : new_block(ctx, number), TO);
    else if constexpr (TO == OB_FLOAT)
        put(node, std::bit_cast<uint32_t>(number), OB_NEW_REAL, TO);
    else
        put(node, std::make_unsigned_t<OT_NUMBER<TO>>(number), sizeof number == 4 ? OB_NEW_LONG : OB_NEW_WORD,
            TO);
    return 1;
}

uint32_t string_to_char(COB_THIS* ctx, OBDATA* node) {
    // The text is read before put overwrites the cell that leads to it. A null string becomes
    // character 0 beneath the null bit.
    put(node, node->is_null() ? 0 : ot_get_char_value(ctx, node), OB_NEW_WORD, OB_CHAR);
    return 1;
}

uint32_t char_to_string(COB_THIS* ctx, OBDATA* node) {
    const auto character = static_cast<char16_t>(node->value);
    return put_block(ctx, node, node->is_null() ? nullptr : ot_get_string_from_char(ctx, character),
                     OB_STRING);
}

uint32_t keep(COB_THIS*, OBDATA*) {
    return 1;
}

template <OB_VALUE_TYPE... NUMBERS>
constexpr void add_numbers(OT_CONVERSION_TABLE& table) {
    // One call fills the row of one source type. The nine types passed below give 72 conversions,
    // and nullptr in the nine places where a number would become its own type.
    const auto add_row = [&]<OB_VALUE_TYPE FROM>() {
        ((table[FROM][NUMBERS] = FROM == NUMBERS ? nullptr : convert<FROM, NUMBERS>), ...);
    };
    (add_row.template operator()<NUMBERS>(), ...);
}

constexpr OT_CONVERSION_TABLE make_table() {
    // Pairs that aren't set stay nullptr, just like a number and its own type, so nullptr alone
    // doesn't tell "nothing to do" from "no conversion".
    OT_CONVERSION_TABLE table{};
    add_numbers<OB_INT, OB_LONG, OB_FLOAT, OB_DOUBLE, OB_DEC, OB_UINT, OB_ULONG, OB_LONGLONG, OB_BYTE>(table);
    table[OB_STRING][OB_CHAR] = string_to_char;
    table[OB_CHAR][OB_STRING] = char_to_string;
    for (const OB_VALUE_TYPE same :
         {OB_BINARY, OB_DATE, OB_TIME, OB_DATETIME, OB_CURSOR, OB_PROC, OB_BASIC, OB_HANDLE})
        table[same][same] = keep;
    return table;
}

} // namespace

constinit const OT_CONVERSION_TABLE ot_conversions = make_table();

uint32_t ot_chararray_node_from_string(COB_THIS* ctx, OBDATA* node) {
    OBDATA array;
    // The array is built in a cell of its own, so that the node keeps its string when none can be
    // made. On success the flags are replaced whole, null bit included.
    ot_create_chararray_from_string(ctx, static_cast<const char16_t*>(ot_node_data(ctx, node)), &array);
    if (!array.array)
        return 0;
    node->array = array.array;
    node->flags = array.flags;
    node->type = array.type;
    return 1;
}

uint32_t ot_string_node_from_chararray(COB_THIS* ctx, OBDATA* node) {
    return put_block(ctx, node, node->is_null() ? nullptr : ot_get_string_from_chararray(ctx, node->array),
                     OB_STRING);
}
