/*
 * Turns the engine's records of an instance's variables and routines into one flat list that
 * clients address by position. KXOLE_BuildNameTable walks the fields first and the routine slots
 * second, and hands the public ones to add_variable or add_function, which append to the same
 * vector. Since an entry's number is the place where it lands, a change in the order or in what is
 * skipped renumbers the entries after it.
 */
#include "ole/server/kxolemembers.h"

#include "classes/queries/obvarinfo.h"
#include "core/context/obowned.h"
#include "engine/calls/rthost.h"
#include "ole/values/kxoleut.h"
#include "shr/text/shr_text.h"

namespace {

constexpr uint32_t PUBLIC = 0;
using Kind = KXOLE_MEMBER::Kind;

void add_variable(COB_THIS* ctx, const OB_VAR_INFO& field, std::vector<KXOLE_MEMBER>& members) {
    KXOLE_MEMBER member = {Kind::Field, 0, field.name, field.group, field.type, field.index};
    member.is_readable = field.read_access == PUBLIC;
    member.is_writable = field.write_access == PUBLIC;
    if (field.flags & OB_FIELD_IS_CONSTANT) {
        // The value is shared because the member is copied when it is appended. A constant that
        // cannot be converted to a variant gets no entry, as it is not writable either.
        const auto value = std::make_shared<ComValue>();
        member.kind = Kind::Constant;
        member.is_readable &= KXOLE_ObDataToVariant(ctx, &field.value, value.get()) == 0;
        member.is_writable = false;
        member.constant = value;
    } else if (field.flags & OB_FIELD_HAS_FUNCTIONS) {
        member.kind = Kind::Accessor;
        member.setter = field.functions[0];
        member.getter = field.functions[1];
        // A missing or empty function name withdraws that access, even where the variable itself
        // grants it.
        member.is_readable &= member.getter && *member.getter;
        member.is_writable &= member.setter && *member.setter;
    }
    if (member.is_readable)
        members.emplace_back(member).invoke = DISPATCH_PROPERTYGET;
    if (member.is_writable)
        members.emplace_back(member).invoke = DISPATCH_PROPERTYPUT;
}

void add_function(const RT_ROUTINE_INFO& info, uint16_t slot, std::vector<KXOLE_MEMBER>& members) {
    KXOLE_MEMBER member = {Kind::Function, DISPATCH_METHOD, info.name, info.group, info.return_type, slot};
    const OB_ARRAYDEF* const* bounds = info.array_bounds;
    for (int32_t at = 0; at < info.argument_count; ++at) {
        const OBDATA& declared = info.arguments[at];
        const char16_t* name = info.argument_names[at];
        // Bounds are listed for arrays only, so the pointer moves on just for those: of (number,
        // array, number, array), the second takes the first bounds and the fourth the next.
        member.parameters.push_back({name ? name : u"", declared, declared.is_array() ? *bounds++ : nullptr});
    }
    // This comes before the new member is appended, or it would match itself and count as
    // overloaded.
    for (KXOLE_MEMBER& other : members) {
        if (other.kind == Kind::Function && shr_names_equal(other.name, member.name))
            other.is_overloaded = member.is_overloaded = true;
    }
    members.push_back(std::move(member));
}

} // namespace

std::vector<KXOLE_MEMBER> KXOLE_BuildNameTable(COB_THIS* ctx, OB_OBJECT* instance) {
    std::vector<KXOLE_MEMBER> members;
    uint32_t count;
    const auto fields = ob_own(ctx, ob_get_obinst_field_info(ctx, instance, &count, false));
    for (const OB_VAR_INFO& field : std::span(fields.get(), count)) {
        if (field.access == PUBLIC && field.index >= ob_get_first_user_field(ctx, instance))
            add_variable(ctx, field, members);
    }

    const RT_CALL call = {0, instance};
    uint16_t slots, functions, events;
    rtRoutineCount(ctx, &call, &slots, &functions, &events);
    for (uint16_t slot = 0; slot < slots; ++slot) {
        RT_ROUTINE_INFO info;
        if (rtRoutineInfo(ctx, &call, slot, &info) && !info.is_event && info.access == PUBLIC)
            add_function(info, slot, members);
        // The record is freed for skipped slots too. By now add_function has copied the names into
        // strings of its own.
        rtRoutineInfoFree(ctx, &info);
    }
    return members;
}
