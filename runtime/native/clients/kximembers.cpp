#include "native/clients/kximembers.h"

#include "classes/queries/obvarinfo.h"
#include "classes/types/obfield.h"
#include "classes/types/oblowername.h"
#include "core/context/obowned.h"
#include "engine/calls/rthost.h"

#include <algorithm>

namespace {

constexpr uint32_t PUBLIC = 0;
constexpr size_t SETTER = 0;
constexpr size_t FIELD_GETTER = 1;

bool has_accessors(const OB_VAR_INFO& field) {
    return field.flags & OB_FIELD_HAS_FUNCTIONS;
}

bool is_open_to_all(const OB_VAR_INFO& field) {
    return field.access == PUBLIC && field.read_access == PUBLIC && field.write_access == PUBLIC &&
           !(field.flags & OB_FIELD_OF_SYSTEM_TYPE);
}

} // namespace

KXIMemberTable::KXIMemberTable(COB_THIS* ctx, OB_OBJECT* instance) {
    add_properties(ctx, instance);
    add_methods(ctx, instance);
}

const KXIMember* KXIMemberTable::find(uint32_t id) const {
    return id && id <= members_.size() && members_[id - 1].id ? &members_[id - 1] : nullptr;
}

const KXIMember* KXIMemberTable::find(const char16_t* name) const {
    const auto found = ids_.find(LowerName(name).text());
    return found == ids_.end() ? nullptr : find(found->second);
}

void KXIMemberTable::add_properties(COB_THIS* ctx, OB_OBJECT* instance) {
    uint32_t count;
    const PoolPtr<OB_VAR_INFO> list = ob_own(ctx, ob_get_obinst_all_field_info(ctx, instance, &count, false));
    uint32_t accessor_id = count;
    for (const OB_VAR_INFO& field : std::span(list.get(), count)) {
        if (!is_open_to_all(field))
            continue;
        if (has_accessors(field)) {
            KXIMember& member = add(field.name, accessor_id--);
            member.property = KXIMember::Property::Accessors;
            member.getter = field.functions[FIELD_GETTER] ? field.functions[FIELD_GETTER] : u"";
            member.setter = field.functions[SETTER] ? field.functions[SETTER] : u"";
        } else if (field.index != OB_NO_ID) {
            add(field.name, field.index + 1u).property = KXIMember::Property::Field;
        }
    }
}

void KXIMemberTable::add_methods(COB_THIS* ctx, OB_OBJECT* instance) {
    const RT_CALL call = {0, instance};
    uint16_t slots = 0;
    uint16_t functions;
    uint16_t events;
    rtRoutineCount(ctx, &call, &slots, &functions, &events);
    for (uint32_t slot = 0; slot < slots; ++slot) {
        RT_ROUTINE_INFO routine;
        if (!rtRoutineInfo(ctx, &call, slot, &routine))
            continue;
        if (!routine.is_event && routine.access == PUBLIC) {
            const KXIMember* known = find(routine.name);
            add(routine.name, known ? known->id : static_cast<uint32_t>(members_.size()) + 1).is_method =
                true;
        }
        rtRoutineInfoFree(ctx, &routine);
    }
}

KXIMember& KXIMemberTable::add(const char16_t* name, uint32_t id) {
    members_.resize(std::max<size_t>(members_.size(), id));
    KXIMember& member = members_[id - 1];
    member.name = LowerName(name).text();
    member.id = id;
    ids_[member.name] = id;
    return member;
}
