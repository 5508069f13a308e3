#include "classes/instances/obending.h"

#include "kx_context.h"

#include <algorithm>
#include <iterator>
#include <ranges>

// A depth-first walk notes each instance behind all that it leads to; read backwards, that is the order.
// Begun anywhere else than at those that no other one leads to, it would turn round the order of the lists.
InstancesToEnd::InstancesToEnd(COB_THIS* ctx, Groups order) : ctx_(ctx) {
    for (OB_OBJECT_SYSTEM* start : std::views::reverse(starts(listed(order)))) {
        if (!start->used_)
            noteFrom(start);
    }
    for (const Place& place : places_)
        place.instance->used_ = false;
}

InstancesToEnd::Instances InstancesToEnd::listed(Groups order) const {
    Instances found;
    const uint32_t groups = ctx_->group_slots->count;
    for (uint32_t i = 0; i < groups; ++i) {
        const OB_GROUP_SLOT* slot = ob_group_slot(ctx_, order == Groups::FROM_FIRST ? i : groups - 1 - i);
        uint32_t index = 0;
        while (OB_OBJECT_SYSTEM* instance = ob_next_instance(ctx_, &slot->instances, &index)) {
            if (!instance->used_)
                found.push_back(instance);
        }
    }
    return found;
}

// Those that nothing older leads to, as they are listed. Where instances refer to each other that is the
// oldest one: mostly it has made the others, and its destructor event works with them.
InstancesToEnd::Instances InstancesToEnd::starts(const Instances& listed) {
    Instances by_age = listed;
    std::ranges::sort(by_age, {}, &OB_OBJECT_SYSTEM::serial);
    Instances found, reached;
    for (OB_OBJECT_SYSTEM* start : by_age) {
        if (start->used_)
            continue;
        found.push_back(start);
        start->used_ = true;
        for (Instances to_follow = {start}; !to_follow.empty();) {
            OB_OBJECT_SYSTEM* instance = to_follow.back();
            to_follow.pop_back();
            reached.push_back(instance);
            takeReferences(instance, [&](OB_OBJECT_SYSTEM* other) { to_follow.push_back(other); });
        }
    }
    for (OB_OBJECT_SYSTEM* instance : reached)
        instance->used_ = false;

    for (OB_OBJECT_SYSTEM* start : found)
        start->used_ = true;
    Instances in_order;
    std::ranges::copy_if(listed, std::back_inserter(in_order), &OB_OBJECT_SYSTEM::used_);
    for (OB_OBJECT_SYSTEM* start : found)
        start->used_ = false;
    return in_order;
}

// It isn't recursive, so lists may have any length.
void InstancesToEnd::noteFrom(OB_OBJECT_SYSTEM* start) {
    struct Step {
        OB_OBJECT_SYSTEM* instance;
        bool is_followed;
    };
    std::vector<Step> steps = {{start, false}};
    while (!steps.empty()) {
        const auto [instance, is_followed] = steps.back();
        steps.pop_back();
        if (is_followed) {
            note(instance);
        } else if (!instance->used_) {
            instance->used_ = true;
            steps.push_back({instance, true});
            takeReferences(instance, [&](OB_OBJECT_SYSTEM* other) {
                other->used_ = false; // until its turn comes
                steps.push_back({other, false});
            });
        }
    }
}

void InstancesToEnd::note(OB_OBJECT_SYSTEM* instance) {
    OB_RUNTIME_CLASS* type = nullptr;
    instance->getClassRef(&type);
    places_.push_back(
        {instance, instance->serial, type ? type->group->id : uint32_t{OB_NO_GROUP}, instance->list_index});
}

// Marks what the instance refers to, and visits those that had no mark.
template <class Visit>
void InstancesToEnd::takeReferences(OB_OBJECT_SYSTEM* instance, Visit visit) {
    ctx_->marked = nullptr;
    instance->markReferences();
    while (OB_OBJECT_SYSTEM* other = ctx_->marked) {
        ctx_->marked = other->next_marked_;
        visit(other);
    }
}

OB_OBJECT_SYSTEM* InstancesToEnd::next() {
    while (!places_.empty()) {
        const Place place = places_.back();
        places_.pop_back();
        const OB_GROUP_SLOT* slot = ob_group_slot(ctx_, place.group);
        if (!slot)
            continue;
        OB_OBJECT_SYSTEM* instance = ob_instance_at(ctx_, &slot->instances, place.index);
        if (instance == place.instance && instance->serial == place.serial)
            return instance;
    }
    return nullptr;
}

void ob_end_instances(COB_THIS* ctx, InstancesToEnd::Groups order,
                      bool (*goes)(COB_THIS* ctx, const OB_GROUP* group)) {
    InstancesToEnd instances(ctx, order);
    while (OB_OBJECT_SYSTEM* instance = instances.next()) {
        OB_RUNTIME_CLASS* type = nullptr;
        instance->getClassRef(&type);
        if (type && instance != ctx->appl_instance && goes(ctx, type->group))
            instance->destroy(!instance->is_local, true);
    }
}
