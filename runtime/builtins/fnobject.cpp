// What every object can be asked, and the functions that system classes call when their instances begin and
// end.
#include "classes/obclassinfo.h"
#include "classes/obenum.h"
#include "classes/obtype.h"
#include "core/obarray.h"
#include "core/objapi.h"
#include "core/obmemory.h"
#include "core/otassign.h"
#include "engine/rtargs.h"
#include "engine/rterror.h"
#include "kx_trace.h"
#include "typedef/kxbuiltins.h"

#include <algorithm>

namespace {

// The type number that answers of TypeOf carry, and that object_kind demands of a value it looks
// up.
constexpr uint16_t OBJECT_ENUM = 16458;

// The null indicator isn't passed on, so callers go by the pointer, which stays null when no
// object is set.
OB_OBJECT* current_object(COB_THIS* ctx) {
    OB_OBJECT* instance = nullptr;
    uint32_t null;
    ot_get_curr_obinst_expr(ctx, &instance, &null);
    return instance;
}

// Takes the cell by value, marks it null if asked, and makes it the return value. The 1 is what
// the script functions below hand back to their caller.
uint32_t answer(COB_THIS* ctx, OBDATA value, bool null = false) {
    value.flags |= null ? OB_NULL : 0;
    ot_set_return_val(ctx, &value);
    return 1;
}

// The value of the enumeration `object` that is named like the system class; false for those that have none.
bool object_kind(COB_THIS* ctx, uint16_t system_class, int32_t* value) {
    constexpr std::u16string_view WITHOUT_KIND[] = {u"adoresultset", u"resultset", u"resultsets",
                                                    u"wsconnection"};
    const char16_t* name = system_class == OB_CLASS_FUNCTION_OBJECT
                               ? u"functionobject"
                               : ob_declared_name(ctx->sys_group, system_class);
    uint16_t type, group;
    // The same name could belong to another enumeration, so the type found is compared as well.
    // `value` is to be used only when this gives true.
    return name && !std::ranges::count(WITHOUT_KIND, name) &&
           ob_enum_reference(ctx, ctx->sys_group, name, value, &type, &group) && type == OBJECT_ENUM;
}

// The field gets a copy, since the texts passed here live in a local structure of the caller. If
// the copy can't be made, the field keeps what it had.
void set_text_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, const std::u16string& text) {
    if (char16_t* copy = ob_dup_string(ctx, text.c_str()))
        ob_set_ptr_field(ctx, instance, field, copy);
}

} // namespace

// --- Questions ---------------------------------------------------------------------------------------------

uint32_t fnObjClassName(COB_THIS* ctx, uint32_t) {
    OB_OBJECT* instance = current_object(ctx);
    const char16_t* name = ob_get_obinst_class_name(ctx, instance);
    // An object whose class has no name gives an empty text. The answer is null only without a
    // current object or when the copy fails.
    char16_t* text = ob_dup_string(ctx, name ? name : u"");
    return answer(ctx, ob_node(text, OB_NEW_POINTER, OB_STRING), !instance || !text);
}

uint32_t fnTypeOf(COB_THIS* ctx, uint32_t) {
    constexpr uint64_t OF_NULL = 4;
    int32_t value;
    const bool known = object_kind(ctx, ob_get_obinst_system_class(ctx, current_object(ctx)), &value);
    // `value` is read only if object_kind has succeeded; otherwise the cell holds 4 and is marked
    // null.
    return answer(ctx, ob_node(known ? static_cast<uint16_t>(value) : OF_NULL, OB_NEW_ENUM, OBJECT_ENUM),
                  !known);
}

uint32_t fnGetParent(COB_THIS* ctx, uint32_t) {
    OB_OBJECT* instance = current_object(ctx);
    OB_OBJECT* parent = instance ? ob_get_parent_obinst(ctx, instance) : nullptr;
    // Null is answered only when there is no current object. An object without a parent gives a
    // reference to nothing, for which IsValid answers false rather than null.
    return answer(ctx, ob_node(parent, OB_NEW_POINTER, OB_CLASS_KORVOBJECT), !instance);
}

uint32_t fnIsValid(COB_THIS* ctx, uint32_t) {
    OB_OBJECT* instance = nullptr;
    uint32_t null;
    ot_get_obinstarg(ctx, &instance, &null);
    // A null argument gives null, and a reference that holds no object gives false.
    return answer(ctx, ob_node(uint64_t{!null && instance}, OB_NEW_WORD, OB_BOOL), null);
}

// --- The life of instances ---------------------------------------------------------------------------------

uint32_t fnSetNull(COB_THIS* ctx, uint32_t) {
    OBDATA* argument = ot_get_next_lvalue_arg(ctx);
    const OB_REFPAK* packet = argument ? ot_arg_packet(argument) : nullptr;
    OBDATA* cell = packet ? ot_packet_cell(ctx, packet) : nullptr;
    // An argument that leads to no cell answers 0xFFFF, which is -1 as a 16-bit integer.
    if (!cell)
        return answer(ctx, ob_node(uint64_t{0xFFFF}, OB_NEW_WORD, OB_INT));
    // The old contents are released before the cell is marked as null; the data of an array has
    // its own way of being removed.
    if (cell->is_array() && cell->array)
        ob_remove_array_data(ctx, cell->array, 1);
    else
        rtDataFree(ctx, cell);
    if ((cell = ot_packet_cell(ctx, packet))) // a destructor can have taken it away
        cell->flags |= OB_NULL;
    return answer(ctx, ob_node(uint64_t{1}, OB_NEW_WORD, OB_INT));
}

// Notes in the exception where it was raised: the object, class, routine and line are read from
// the frame and copied into its fields. Without a current object nothing is filled in, and the
// call still succeeds.
uint32_t fnRuntimeErrorCreate(COB_THIS* ctx, uint32_t) {
    if (OB_OBJECT* exception = current_object(ctx)) {
        RT_ERROR_STRUCT place;
        rt_fill_error_struct_at_frame(ctx, &place, nullptr, 0);
        set_text_field(ctx, exception, RT_FIELD_OBJECT, place.object_name);
        set_text_field(ctx, exception, RT_FIELD_CLASS, place.class_name);
        set_text_field(ctx, exception, RT_FIELD_ROUTINE, place.routine_name);
        ob_set_int_field(ctx, exception, RT_FIELD_LINE, place.line);
    }
    ot_no_return_val(ctx);
    return 1;
}

uint32_t fnDestroyTrans(COB_THIS* ctx, uint32_t) {
    if (ctx->db_transactions) // made with the session's first connection
        return KX_NOT_BUILT(ctx, "disconnecting a transaction that is destroyed"), 0;
    ot_no_return_val(ctx);
    return 1;
}
