// The events that classes declare: prototypes with a leading "+" to their names. One can belong to a system
// event, by which the window system finds it.
#include "classes/instances/obcreate.h"
#include "classes/routines/obproto.h"
#include "classes/routines/obslots.h"
#include "classes/routines/obvtable.h"
#include "classes/sources/obscript.h"
#include "classes/types/obancest.h"
#include "classes/types/oblowername.h"
#include "classes/types/obtype.h"
#include "core/context/obmemory.h"
#include "core/context/obroutine.h"
#include "core/symbols/obsymtab.h"
#include "engine/calls/rtargs.h"
#include "groups/loading/obgrptab.h"
#include "h/obhost.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <span>
#include <vector>

namespace {

// The declaration of an event in terms of its class's group. Without types and arguments of its own it has
// those of the system event.
class Declaration {
public:
    Declaration(COB_THIS* ctx, const DeclaredClass& owner, const OB_EVENT_DECLARATION& event)
        : ctx_(ctx), name_(event.name) {
        // A null token and an empty one both mean that no system event was named.
        if (event.token && *event.token) {
            const uint32_t id = FN_SysEvtSrch(event.token);
            // Ends with is_valid_ still false and both arrays null. Callers must ask isValid()
            // before they use the prototype, which has no name yet.
            if (id == FN_NO_EVENT)
                return;
            prototype_.event_id = static_cast<uint16_t>(id);
        }
        const char16_t* return_type = event.return_type;
        // A copy of the caller's records, so that the list of the system event can take its place.
        std::vector<OB_ARGUMENT_NAMES> names(event.arguments, event.arguments + event.argument_count);
        // Return type and arguments are taken over together or not at all: an event that gives
        // just a return type keeps its empty argument list.
        if (!return_type && names.empty() && prototype_.event_id != OB_NO_ID)
            names = system_arguments(&return_type);

        const uint32_t group = owner.group->id;
        const auto count = static_cast<uint32_t>(names.size());
        // If the arguments fail, the throws list isn't tried and throws_ stays null. What was made
        // belongs to this object and is freed by its destructor.
        is_valid_ = ob_create_proto_args(ctx, group, return_type, count, names.data(),
                                         &prototype_.return_type, &arguments_) &&
                    ob_create_proto_throws_list(ctx, group, event.throws_count, event.throws, &throws_);
        prototype_.name = name_.text();
        prototype_.event = true;
        prototype_.arguments = arguments_;
        prototype_.argument_count = count;
        prototype_.throws = throws_;
        prototype_.throws_count = event.throws_count;
        prototype_.external = event.external;
    }
    ~Declaration() {
        shr_subpool_free(ctx_->heap, arguments_);
        shr_subpool_free(ctx_->heap, throws_);
    }
    // prototype_ points to the text of name_ and to the two arrays. A copy would free the arrays a
    // second time.
    Declaration(const Declaration&) = delete;
    Declaration& operator=(const Declaration&) = delete;

    bool isValid() const { return is_valid_; }
    OB_PROTO_DECLARATION* prototype() { return &prototype_; }

private:
    // Asks first for the event itself, which gives the return type and the number of arguments,
    // and then for each argument by its position from 0.
    std::vector<OB_ARGUMENT_NAMES> system_arguments(const char16_t** return_type) const {
        uint32_t count;
        uint16_t type;
        FN_LookupEventDecl(prototype_.event_id, &count, &type, nullptr, nullptr, FN_EVENT_ITSELF);
        *return_type = ot_get_class_name(ctx_, ctx_->sys_group, type);
        std::vector<OB_ARGUMENT_NAMES> names(count);
        for (uint32_t i = 0; i < count; ++i) {
            uint32_t by_reference;
            FN_LookupEventDecl(prototype_.event_id, nullptr, &type, &names[i].name, &by_reference, i);
            // The handle counts in the system group and can't be used in the owner's. As a name it
            // goes through ob_create_proto_args like a type that the declaration spells out.
            names[i].type = ot_get_class_name(ctx_, ctx_->sys_group, type);
            names[i].passing = by_reference ? OB_BY_REFERENCE : OB_BY_VALUE;
        }
        return names;
    }

    COB_THIS* ctx_;
    const LowerName name_;
    OB_PROTO_DECLARATION prototype_;
    OB_ARGUMENT* arguments_ = nullptr;
    uint16_t* throws_ = nullptr;
    bool is_valid_ = false;
};

} // namespace

// The name may come with or without its plus and in any ASCII case. The result points into the
// class's own table, so it is lost once a new table is installed.
OB_PROTOTYPE* ob_find_event(const DeclaredClass& owner, const char16_t* name) {
    const auto events = owner.prototypes();
    const auto found = std::ranges::find_if(events, [&](const OB_PROTOTYPE& prototype) {
        return prototype.is_event() && ob_proto_has_name(owner.group, prototype, name);
    });
    return found == events.end() ? nullptr : &*found;
}

// --- Declaring ---------------------------------------------------------------------------------------------

uint32_t ob_new_event(COB_THIS* ctx, OB_CLASS_KEY key, const OB_EVENT_DECLARATION* event) {
    const DeclaredClass owner(ctx, key);
    if (!owner.type)
        return OB_NO_ID;
    Declaration declaration(ctx, owner, *event);
    if (!declaration.isValid())
        return OB_NO_ID;
    // Not handed on to the caller: an event that matches one already declared ends with the slot
    // of that one.
    uint32_t status;
    const uint32_t index =
        ob_type_proto_add(ctx, owner.group, owner.type->decl->handle, declaration.prototype(), &status);
    // The class has its new table by now, and the index counts in that one. Callers get the slot
    // in the virtual table instead.
    return index == OB_NO_ID ? uint32_t{OB_NO_ID} : owner.type->prototypes[index].vtable_id;
}

// The event keeps its place among the class's prototypes, its script and how it was declared otherwise.
uint32_t ob_update_event(COB_THIS* ctx, OB_CLASS_KEY key, const char16_t* name,
                         const OB_EVENT_DECLARATION* event) {
    const DeclaredClass owner(ctx, key);
    OB_PROTOTYPE* known = ob_find_event(owner, name);
    // The event may be given its own name again, which finds the same prototype. The name of
    // another event of the class is refused.
    const OB_PROTOTYPE* namesake = ob_find_event(owner, event->name);
    if (!known || (namesake && namesake != known))
        return 0;
    Declaration declaration(ctx, owner, *event);
    OB_PROTOTYPE updated;
    // ob_make_prototype starts from an empty record, so what is to survive goes in through the
    // declaration. The routine and the slot, which it sets to OB_NO_ID, are put back afterwards.
    // Signature, system event and the external mark come from the new declaration.
    declaration.prototype()->module = known->module;
    declaration.prototype()->origin = known->origin();
    declaration.prototype()->access = known->access();
    declaration.prototype()->obsolete = known->is_obsolete();
    declaration.prototype()->local = known->is_local();
    if (!declaration.isValid() || !ob_make_prototype(ctx, owner.group, *declaration.prototype(), &updated))
        return 0;
    updated.routine = known->routine;
    updated.vtable_id = known->vtable_id;

    const char16_t* old_name = ob_proto_name(owner.group, known);
    const char16_t* new_name = ob_proto_name(owner.group, &updated);
    // Renaming comes before the prototype is overwritten, so a refused name leaves the prototype
    // as it was. Without a module there is no symbol to rename.
    if (!shr_names_equal(old_name, new_name) && known->module != OB_NO_ID &&
        ob_looksym_rename(ctx, &owner.type->modules, old_name, new_name) != OB_SYMBOL_OK)
        return 0;
    *known = updated;
    return ob_build_proto_vtable(ctx, owner.group, owner.type);
}

// --- Finding -----------------------------------------------------------------------------------------------

uint32_t ob_get_event_token_id(COB_THIS* ctx, OB_CLASS_KEY key, const char16_t* name, uint32_t* vtable_id) {
    *vtable_id = OB_NO_ID;
    // The walk starts at the class itself and ends at the first match, so a redeclared event hides
    // that of an ancestor.
    AncestorWalk walk(ctx, ob_resolve_class(ctx, key));
    do {
        if (const OB_PROTOTYPE* event = ob_find_event({ctx, walk.at().group, walk.at().handle}, name)) {
            *vtable_id = event->vtable_id;
            // An event that was declared with OB_NO_ID as its event id returns the same as one
            // that isn't found; the slot in vtable_id tells them apart.
            return event->event_id;
        }
    } while (walk.up());
    return OB_NO_ID;
}

// What only declares the event handles nothing: the window system asks in order to know whether to tell it.
uint32_t ob_get_event_id_from_token(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t event_id) {
    const DeclaredClass owner(ctx, key);
    if (!owner.type || !owner.type->event_map)
        return OB_NO_ID;
    const std::span events(owner.type->event_map, owner.type->class_decl->event_map_entries);
    // The map must be sorted by event id. The search ends at the first entry that isn't smaller,
    // so the id is compared again: among 3, 7 and 9, a search for 5 lands on 7 and is refused.
    const auto found = std::ranges::lower_bound(events, event_id, {}, &OB_EVENT_SLOT::event_id);
    if (found == events.end() || found->event_id != event_id || !ob_is_event_scripted(ctx, key, found->slot))
        return OB_NO_ID;
    return found->slot;
}
