/*
 * Builds the slot tables through which a class's routines are found. A table starts as a copy of
 * the nearest ancestor's; the class's own routines then replace inherited slots or are added at
 * the end. TableBuilder works out the places from the prototypes' signatures, while
 * ob_build_class_vtable puts them back from a list of overrides, which can itself be collected
 * from an existing table. Both need the ancestors' tables first and get them through
 * find_ancestors. Replacing a table starts a new code generation.
 */
#include "classes/routines/obvtable.h"

#include "classes/calls/obsearch.h"
#include "classes/routines/obgeneration.h"
#include "classes/routines/obproto.h"
#include "classes/types/obancest.h"
#include "classes/types/obstatus.h"
#include "classes/types/obtype.h"
#include "classes/types/obtypeio.h"
#include "groups/building/obcompiler.h"
#include "kx_settings.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <ranges>
#include <span>
#include <utility>
#include <vector>

namespace {

constexpr OB_VTABLE_SLOT EMPTY_SLOT = {OB_NO_ID, OB_NO_ID, OB_NO_GROUP, OB_NO_ID};
// Slots are numbered up to 0xFFFD, so that none gets the number OB_NO_ID and the count fits 16
// bits.
constexpr uint32_t MAX_SLOTS = 0xFFFE;

std::span<OB_VTABLE_SLOT> slots_of(const OB_TYPE_DESCRIPT* type) {
    // The empty slot at the end isn't part of the span, as `slots` doesn't count it.
    return {type->vtable, type->vtable ? type->class_decl->slots : 0u};
}

void replace_table(COB_THIS* ctx, OB_TYPE_DESCRIPT* type, OB_VTABLE_SLOT* table) {
    // Only a table that was there before can have been relied on; a first one needs no new
    // generation.
    if (type->vtable)
        ob_next_code_generation();
    shr_subpool_free(ctx->heap, std::exchange(type->vtable, table));
}

bool is_defined_by(const OB_VTABLE_SLOT& slot, const OB_GROUP* group, const OB_TYPE_DESCRIPT* type) {
    // The group is compared too, because a handle counts only within its group.
    return slot.prototype != OB_NO_ID && slot.group == group->id && slot.handle == type->decl->handle;
}

// A copy with the empty slot that ends every table; null without memory.
OB_VTABLE_SLOT* make_table(COB_THIS* ctx, std::span<const OB_VTABLE_SLOT> slots, ShrSubpool subpool) {
    auto* table = shr_alloc_array<OB_VTABLE_SLOT>(ctx->heap, slots.size() + 1, subpool);
    // After the copy, `out` is the one place that is left.
    if (table)
        *std::ranges::copy(slots, table).out = EMPTY_SLOT;
    return table;
}

// --- Ancestors ---------------------------------------------------------------------------------------------

struct ClassParts {
    OB_GROUP* group;
    OB_TYPE_DESCRIPT* type;
};

// The class's ancestors, the nearest first; none when they have no end. Those that were read from a library
// and not used yet get their tables now. False without memory for these.
bool find_ancestors(COB_THIS* ctx, OB_GROUP* group, const OB_TYPE_DESCRIPT* type,
                    std::vector<ClassParts>* ancestors) {
    AncestorWalk walk(ctx, ob_resolve_class(ctx, group, type->class_decl->ancestor));
    do {
        OB_TYPE_DESCRIPT* ancestor = ob_declared_descriptor(walk.at().group, walk.at().handle);
        if (!ancestor || !ancestor->class_decl)
            break;
        ancestors->push_back({walk.at().group, ancestor});
    } while (walk.up());
    // An endless chain is treated as no ancestors at all, so the class inherits nothing.
    if (walk.is_endless())
        ancestors->clear();
    // Farthest first: each build then finds the tables above it ready and doesn't have to go up
    // again to build them.
    for (const ClassParts& ancestor : std::views::reverse(*ancestors)) {
        if (!ancestor.type->vtable && !ob_build_class_vtable(ctx, ancestor.group, ancestor.type, false))
            return false;
    }
    return true;
}

// --- From prototypes ---------------------------------------------------------------------------------------

bool warns_of_missing_declarations() {
    const char* setting = std::getenv(settings::missing_declarations);
    const auto is_setting = [&](const char16_t* value) {
        return shr_names_equal(shr_from_utf8(setting), value);
    };
    // Without the setting the warnings are on.
    return !setting ||
           std::ranges::none_of(std::initializer_list{u"false", u"f", u"no", u"n", u"0"}, is_setting);
}

// Works on its own vectors and touches the class only in install, once all memory is there; build
// has to succeed first. A class that overrides slot 2 of an ancestor's five and declares one new
// routine gets the places 2 and 5, and a table of six slots and the end.
class TableBuilder {
public:
    TableBuilder(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_DESCRIPT* type)
        : ctx_(ctx), group_(group), type_(type) {}

    // False when a prototype has no place.
    bool build() {
        if (!find_ancestors(ctx_, group_, type_, &ancestors_))
            return false;
        // The nearest ancestor's table already has the slots of the farther ones.
        if (!ancestors_.empty())
            inherit(ancestors_.front().type);
        for (uint32_t i = 0; i < type_->class_decl->prototypes; ++i) {
            if (!place(type_->prototypes[i], static_cast<uint16_t>(i)))
                return false;
        }
        return true;
    }

    bool install() {
        const ShrSubpool subpool = group_->subpool;
        OB_VTABLE_SLOT* table = make_table(ctx_, slots_, subpool);
        OB_EVENT_SLOT* map =
            events_.empty() ? nullptr : shr_alloc_array<OB_EVENT_SLOT>(ctx_->heap, events_.size(), subpool);
        // Without events there is no map to allocate, so a null map is a failure only when there
        // are some.
        if (!table || (!map && !events_.empty())) {
            shr_subpool_free(ctx_->heap, table);
            return false;
        }
        std::ranges::copy(events_, map);
        replace_table(ctx_, type_, table);
        shr_subpool_free(ctx_->heap, std::exchange(type_->event_map, map));
        // An older list of overrides needn't fit the new table.
        ob_free_class_vtable_overrides(ctx_, type_);

        OB_CLASS_DECL* decl = type_->class_decl;
        decl->slots = static_cast<uint16_t>(slots_.size());
        decl->function_slots = function_slots_;
        decl->event_slots = event_slots_;
        decl->event_map_entries = static_cast<uint16_t>(events_.size());
        // places_ has one element for each prototype, in the same order.
        for (uint32_t i = 0; i < places_.size(); ++i) {
            type_->prototypes[i].vtable_id = places_[i].slot;
            type_->prototypes[i].event_id = places_[i].event_id;
        }
        return true;
    }

private:
    void inherit(const OB_TYPE_DESCRIPT* ancestor) {
        const OB_CLASS_DECL& decl = *ancestor->class_decl;
        slots_.assign(slots_of(ancestor).begin(), slots_of(ancestor).end());
        // The border between the inherited slots and those that the class adds.
        inherited_ = slots_.size();
        function_slots_ = decl.function_slots;
        event_slots_ = decl.event_slots;
        if (ancestor->event_map)
            events_.assign(ancestor->event_map, ancestor->event_map + decl.event_map_entries);
    }

    bool place(const OB_PROTOTYPE& prototype, uint16_t index) {
        const OB_PROTOTYPE* overridden = find_overridden(prototype);
        uint16_t event_id = prototype.event_id;
        uint32_t slot;
        if (overridden) {
            slot = overridden->vtable_id;
            // The ancestor's number has to lie in the inherited table; a prototype that has no
            // place there can't be overridden.
            if (slot >= inherited_)
                return false;
            // The ancestor's id wins over the one declared here, so the event stays the same one
            // in the event map.
            if (prototype.is_event() && overridden->event_id != OB_NO_ID)
                event_id = overridden->event_id;
        } else {
            slot = static_cast<uint32_t>(slots_.size());
            if (slot == MAX_SLOTS)
                return false;
            add_slot(prototype);
        }
        // Recorded even when the slot stays as inherited, since the prototype gets its number all
        // the same.
        places_.push_back({static_cast<uint16_t>(slot), event_id});

        // A new slot is always filled; an inherited one may keep the ancestor's routine.
        if (!overridden || !(lost_its_script(prototype) || yields(prototype, slots_[slot])))
            slots_[slot] = {prototype.routine, index, group_->id, type_->decl->handle};
        if (prototype.is_event() && event_id != OB_NO_ID && prototype.routine != OB_NO_ID)
            add_event(event_id, static_cast<uint16_t>(slot));
        return true;
    }

    // The slot is that of the first ancestor ever to declare the routine.
    const OB_PROTOTYPE* find_overridden(const OB_PROTOTYPE& prototype) {
        // No return type is given, and a mismatch in passing is ignored below: either way the
        // routine overrides.
        const OB_SIGNATURE signature = {ob_proto_name(group_, &prototype),
                                        prototype.is_event() ? OB_EVENTS : OB_FUNCTIONS,
                                        group_,
                                        OB_NO_ID,
                                        ob_proto_arguments(group_, &prototype),
                                        prototype.argument_count()};
        for (const auto& [group, type] : std::views::reverse(ancestors_)) {
            uint32_t mismatch;
            const uint32_t found = ob_prototype_search(ctx_, group, type, &signature, &mismatch);
            if (found != OB_NO_ID)
                return &type->prototypes[found];
        }
        return nullptr;
    }

    // An inherited event that was scripted here once: its slot is the ancestor's again.
    static bool lost_its_script(const OB_PROTOTYPE& prototype) {
        return prototype.is_event() && !prototype.is_local() && prototype.routine == OB_NO_ID &&
               prototype.module == OB_NO_ID;
    }

    // A script that the compiler supplied leaves the slot to any that an ancestor has.
    bool yields(const OB_PROTOTYPE& prototype, const OB_VTABLE_SLOT& inherited) const {
        // A slot whose routine comes from the group `sys_group_id` is taken over all the same.
        return prototype.flags2 & OB_PROTO_SUPPLIED && inherited.group != ctx_->sys_group_id;
    }

    void add_slot(const OB_PROTOTYPE& prototype) {
        constexpr uint32_t NOT_DECLARED = 814;
        // Only a placeholder: place fills it in right after the call.
        slots_.push_back(EMPTY_SLOT);
        ++(prototype.is_event() ? event_slots_ : function_slots_);
        // Adding is_event() to the name skips the "+" of an event, so "+clicked" is told as
        // "clicked".
        if (!prototype.is_local() && warns_of_missing_declarations())
            ob_tell_compiler(ctx_, NOT_DECLARED, ob_proto_name(group_, &prototype) + prototype.is_event());
    }

    void add_event(uint16_t event_id, uint16_t slot) {
        // Keeps the map sorted by id: 5 goes between 3 and 7. An id that is there already keeps
        // its slot.
        const auto at = std::ranges::lower_bound(events_, event_id, {}, &OB_EVENT_SLOT::event_id);
        if (at == events_.end() || at->event_id != event_id)
            events_.insert(at, {event_id, slot});
    }

    struct Place {
        uint16_t slot;
        uint16_t event_id;
    };

    COB_THIS* ctx_;
    OB_GROUP* group_;
    OB_TYPE_DESCRIPT* type_;
    std::vector<ClassParts> ancestors_;
    std::vector<OB_VTABLE_SLOT> slots_;
    size_t inherited_ = 0;
    uint16_t function_slots_ = 0;
    uint16_t event_slots_ = 0;
    std::vector<OB_EVENT_SLOT> events_; // by id
    std::vector<Place> places_;         // of the prototypes
};

} // namespace

uint32_t ob_build_proto_vtable(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_DESCRIPT* type) {
    TableBuilder builder(ctx, group, type);
    return builder.build() && builder.install();
}

void ob_type_declare_vtab(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint16_t ancestor,
                          uint32_t* status) {
    // ob_get_class_entry gets its own copy of the group pointer, as ob_set_inherited_types below
    // is given the original group.
    OB_GROUP* owner = group;
    OB_TYPE_DESCRIPT* type = ob_get_class_entry(ctx, &owner, handle);
    *status = type && type->class_decl && ob_build_proto_vtable(ctx, owner, type) ? 0 : OB_TYPE_REFUSED;
    if (*status == 0 && ancestor != OB_NO_CLASS)
        *status = ob_set_inherited_types(ctx, group, handle, ancestor);
}

// --- From overrides ----------------------------------------------------------------------------------------

uint32_t ob_build_class_vtable(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_DESCRIPT* type, bool free_list) {
    // The list is saved from the table before that is replaced below.
    if (type->vtable && !type->overrides)
        ob_collect_class_vtable_overrides(ctx, group, type);
    OB_CLASS_DECL* decl = type->class_decl;
    std::vector<ClassParts> ancestors;
    // A count without a list means that there was no memory to collect it; building on would lose
    // the class's own routines.
    if ((decl->overrides && !type->overrides) || !find_ancestors(ctx, group, type, &ancestors))
        return 0;
    std::vector<OB_VTABLE_SLOT> slots;
    if (!ancestors.empty())
        std::ranges::copy(slots_of(ancestors.front().type), std::back_inserter(slots));
    // Makes room for the slots that the class adds: five inherited ones and a count of seven give
    // two empty ones, to be filled from the list.
    slots.resize(std::max<size_t>(slots.size(), decl->slots), EMPTY_SLOT);

    // The list holds no routine, so that comes from the prototype as it is now.
    for (const auto& [slot, prototype, handle] : std::span(type->overrides, decl->overrides)) {
        slots[slot] = {type->prototypes[prototype].routine, prototype, group->id, type->decl->handle};
        type->prototypes[prototype].vtable_id = slot;
    }
    OB_VTABLE_SLOT* table = make_table(ctx, slots, group->subpool);
    if (!table)
        return 0;
    replace_table(ctx, type, table);
    decl->slots = static_cast<uint16_t>(slots.size());
    if (free_list)
        ob_free_class_vtable_overrides(ctx, type);
    return 1;
}

uint32_t ob_build_class_vtables(COB_THIS* ctx, OB_GROUP* group, bool free_list) {
    const OB_TYPE_DESCRIPT_TABLE* types = group->types->types;
    // One failure doesn't end the loop: the remaining classes still get their tables, and the
    // result tells that one is lacking.
    bool built = true;
    for (OB_TYPE_DESCRIPT* type : std::span(types->descriptors, types->used)) {
        if (!type->decl->in_use() || type->decl->kind() != OB_TYPE_CLASS || ob_is_unread(type))
            continue;
        if (!type->vtable)
            built &= ob_build_class_vtable(ctx, group, type, free_list) != 0;
        else if (free_list)
            ob_free_class_vtable_overrides(ctx, type);
    }
    return built;
}

void ob_collect_class_vtable_overrides(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_DESCRIPT* type) {
    if (!type->vtable)
        return; // it still has those that it was read with
    std::vector<OB_OVERRIDE> own;
    uint16_t index = 0;
    for (const OB_VTABLE_SLOT& slot : slots_of(type)) {
        if (is_defined_by(slot, group, type))
            own.push_back({index, slot.prototype, slot.handle});
        ++index;
    }
    ob_free_class_vtable_overrides(ctx, type);
    if (own.empty())
        return;
    // Set before the memory is asked for, so that a failure shows as a count without a list, which
    // ob_build_class_vtable refuses.
    type->class_decl->overrides = static_cast<uint16_t>(own.size());
    // The list is kept in the session's subpool, while the table goes to the group's.
    type->overrides = shr_alloc_array<OB_OVERRIDE>(ctx->heap, own.size(), ctx->session_subpool);
    if (type->overrides)
        std::ranges::copy(own, type->overrides);
}

// Meant for a class that has its table. Without one, the list is all that ob_build_class_vtable
// can fill the class's own slots from.
void ob_free_class_vtable_overrides(COB_THIS* ctx, OB_TYPE_DESCRIPT* type) {
    shr_subpool_free(ctx->heap, std::exchange(type->overrides, nullptr));
    type->class_decl->overrides = 0;
}
