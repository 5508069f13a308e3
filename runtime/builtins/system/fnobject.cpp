// What every object can be asked, and the functions that system classes call when their instances begin and
// end.
#include "classes/queries/obclassinfo.h"
#include "classes/types/obenum.h"
#include "classes/types/obtype.h"
#include "core/context/objapi.h"
#include "core/context/obmemory.h"
#include "core/values/otassign.h"
#include "engine/calls/fncall.h"
#include "kx_log.h"
#include "numbers/classes.h"
#include "numbers/enums.h"
#include "numbers/fields.h"

#include <algorithm>

namespace {

// The value of the enumeration `object` that is named like the system class; false for those that have none.
bool object_kind(COB_THIS* ctx, uint16_t system_class, int32_t* value) {
    constexpr std::u16string_view WITHOUT_KIND[] = {u"adoresultset", u"resultset", u"resultsets",
                                                    u"wsconnection"};
    const char16_t* name = system_class == classes::function_object
                               ? u"functionobject"
                               : ob_declared_name(ctx->sys_group, system_class);
    uint16_t type, group;
    return name && !std::ranges::count(WITHOUT_KIND, name) &&
           ob_enum_reference(ctx, ctx->sys_group, name, value, &type, &group) &&
           type == type_id(enums::object{});
}

void set_text_field(COB_THIS* ctx, OB_OBJECT* instance, uint32_t field, const std::u16string& text) {
    if (char16_t* copy = ob_dup_string(ctx, text.c_str()))
        ob_set_ptr_field(ctx, instance, field, copy);
}

} // namespace

// --- Questions ---------------------------------------------------------------------------------------------

uint32_t fnObjClassName(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](FnThis self) -> FnNullable<const char16_t*> {
        const char16_t* name = ob_get_obinst_class_name(ctx, self.instance);
        return {name ? name : u"", !self.instance};
    });
}

uint32_t fnClassName(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](FnNullable<FnValue> variable) -> FnNullable<const char16_t*> {
        const OBDATA& cell = variable.value.cell();
        const char16_t* name = nullptr;
        if (!ob_is_class_type(cell.type))
            name = ot_get_class_name(ctx, ctx->sys_group, cell.type);
        else if (cell.is_object() && !variable.null && !cell.instance)
            rt_error(ctx, errors::null_object);
        else if (cell.is_object() && !variable.null)
            name = ob_get_obinst_class_name(ctx, cell.instance);
        return {name ? name : u"", variable.null};
    });
}

uint32_t fnTypeOf(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](FnThis self) -> FnNullable<enums::object> {
        int32_t value;
        const bool known = object_kind(ctx, ob_get_obinst_system_class(ctx, self.instance), &value);
        return {known ? static_cast<enums::object>(value) : enums::object::checkbox, !known};
    });
}

uint32_t fnGetParent(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](FnThis self) -> FnNullable<FnObject<classes::korvobject>> {
        return {{self.instance ? ob_get_parent_obinst(ctx, self.instance) : nullptr}, !self.instance};
    });
}

uint32_t fnIsValid(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [](FnNullable<FnValue> object) -> FnNullable<bool> {
        return {object.value.as<OB_OBJECT*>() != nullptr, object.null && object.value.cell().is_object()};
    });
}

// --- The life of instances ---------------------------------------------------------------------------------

uint32_t fnSetNull(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](FnRef variable) -> int16_t {
        if (variable.is_copy())
            return variable.set_null() ? 1 : -1;
        OBDATA* cell = variable.cell();
        if (!cell)
            return -1;
        if (cell->is_array() && cell->array)
            ot_assign_lvalue_array(ctx, cell, nullptr, 1);
        else
            rtDataFree(ctx, cell);
        if ((cell = variable.cell())) // a destructor can have taken it away
            cell->flags |= OB_NULL;
        return 1;
    });
}

uint32_t fnRuntimeErrorCreate(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](FnThis exception) {
        if (!exception.instance)
            return;
        RT_ERROR_STRUCT place;
        rt_fill_error_struct_at_frame(ctx, &place, nullptr, 0);
        set_text_field(ctx, exception.instance, fields::runtimeerror::objectname, place.object_name);
        set_text_field(ctx, exception.instance, fields::runtimeerror::classname, place.class_name);
        set_text_field(ctx, exception.instance, fields::runtimeerror::routinename, place.routine_name);
        ob_set_int_field(ctx, exception.instance, fields::runtimeerror::line, place.line);
    });
}
