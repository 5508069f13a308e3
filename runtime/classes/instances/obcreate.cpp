/*
 * Makes instances of runtime classes, asked for by key, by handle or by name. The ways in lead to
 * OB_OBJECT_LOCAL::create, which either calls make(), where nobody would notice what that leaves
 * out, or checks the class's image, allocates, sets up the fields and runs the create event.
 * Fields start as copies of the image's cells, and a value that lies out of line is then made anew
 * for the instance. The context carries the state that nested creations share: the list of
 * instances being initialised, the current group, the state of the locked menus and the pending
 * exception.
 */
#include "classes/instances/obcreate.h"

#include "classes/calls/obframe.h"
#include "classes/instances/obobjloc.h"
#include "classes/instances/obrtclass.h"
#include "classes/instances/obspares.h"
#include "classes/instances/obtraits.h"
#include "classes/routines/obgeneration.h"
#include "classes/types/obancest.h"
#include "classes/types/obclass.h"
#include "classes/types/obenum.h"
#include "classes/types/obfield.h"
#include "classes/types/obtype.h"
#include "core/arrays/obarray.h"
#include "core/context/objapi.h"
#include "core/values/otassign.h"
#include "core/values/otcells.h"
#include "engine/calls/rtfind.h"
#include "engine/calls/rtroutine.h"
#include "engine/errors/rterror.h"
#include "engine/loop/rtinstancecells.h"
#include "engine/loop/rtsites.h"
#include "engine/loop/rtstructurecopy.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obversions.h"
#include "h/obactivity.h"
#include "kx_log.h"
#include "numbers/classes.h"
#include "numbers/errors.h"
#include "numbers/fields.h"
#include "numbers/slots.h"
#include "shr/text/shr_names.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <utility>

// --- What a new instance starts with -----------------------------------------------------------------------

namespace {

// Stands in the session's list while an instance gets members that are instances themselves: their events run
// scripts, the collector among them, and only this list knows of the containing instance.
class Initialising {
public:
    // The list is made when the first instance needs it, so a null list means that nothing is
    // being initialised. is_made_quietly relies on that.
    Initialising(COB_THIS* ctx, OB_OBJECT_LOCAL* instance) : ctx_(ctx), instance_(instance) {
        if (!ctx->initialising_instances)
            ctx->initialising_instances = shr_list_create(ctx->heap, ctx->session_subpool);
        // False when there is no list or no entry could be added. initializeFields then gives up
        // before it makes a member that the collector could meet.
        listed_ = ctx->initialising_instances && shr_list_add(ctx->initialising_instances, instance);
    }
    ~Initialising() {
        ShrList*& list = ctx_->initialising_instances;
        // The removal works on the entry that shr_list_find has just found, so nothing may come
        // between the two calls.
        if (listed_ && shr_list_find(list, instance_))
            shr_list_remove_current(list);
        // The last one to leave destroys the list, and so does one whose entry could not be added
        // to a new list. The exchange clears the context's pointer before the list goes.
        if (list && !shr_list_count(list))
            shr_list_destroy(std::exchange(list, nullptr));
    }
    // A copy would take the entry out of the list while the first object still counts on it.
    Initialising(const Initialising&) = delete;
    Initialising& operator=(const Initialising&) = delete;

    bool isListed() const { return listed_; }

private:
    COB_THIS* ctx_;
    OB_OBJECT_LOCAL* instance_;
    bool listed_;
};

// Stops a class that contains itself, directly or through others, from being made without end. If
// A has a member B and B has a member A, making A lists A, making B lists B, and the second A is
// found here. Only the very same class matches, not an heir of it. The error is raised here, so
// the caller only has to fail.
bool is_being_initialised(COB_THIS* ctx, const OB_RUNTIME_CLASS* type) {
    const ShrList* list = ctx->initialising_instances;
    const auto class_of = [ctx](const ShrListNode* node) {
        return ob_get_obinst_class_ref(ctx, static_cast<OB_OBJECT_LOCAL*>(node->element));
    };
    for (const ShrListNode* node = list ? list->first : nullptr; node; node = node->next) {
        if (class_of(node) == type) {
            // The message names the class of the list's first instance, which needn't be the one
            // asked for.
            const char16_t* name = class_of(list->first)->name;
            _rt_formatted_error(ctx, errors::object_contains_itself, name ? name : u"");
            return true;
        }
    }
    return false;
}

// In development an ancestor may have been compiled anew since the class's image was built.
bool is_image_stale(COB_THIS* ctx, const OB_RUNTIME_CLASS* type) {
    // An image without a time of its own is taken to be as old as its group. With image_time 0 and
    // the group at 500, an ancestor's group at 600 makes the image stale, and one at 500 doesn't.
    const int64_t built = type->image_time ? type->image_time : type->group->modified_time;
    AncestorWalk walk(ctx, {type->group, type->handle});
    while (walk.up()) {
        // Ancestors in the class's own group are passed over; one newer group among the others is
        // enough.
        if (walk.at().group != type->group && walk.at().group->modified_time > built)
            return true;
    }
    return false;
}

// Whether the cell's value lies out of line: the image has it as a constant, or tells only its type.
bool needs_own_value(const OBDATA& field) {
    // A cell that fits none of these cases has its value in itself, so the plain copy in
    // ob_init_field is all it needs.
    const OB_STORAGE_KIND storage = field.storage();
    return field.is_array() || storage == OB_KIND_POINTER || storage == OB_KIND_CONSTANT ||
           field.type == OB_BINARY;
}

// The commonest values that a field can start with out of line: no text, and 0.
bool make_empty_value(COB_THIS* ctx, OBDATA* field) {
    // Within this mask the cell must have exactly the flags of OB_NEW_POINTER, and no value yet. A
    // cell that brings a constant from the image is left to ot_init_var_node.
    constexpr uint16_t SHAPE = OB_REFERENCE | OB_STORAGE | OB_IS_ARRAY;
    if ((field->flags & SHAPE) != (OB_NEW_POINTER & SHAPE) || field->value)
        return false;
    // A text needs one char16_t for its terminator, and a double its own size. Other types get
    // size 0 and thus no block; the false that follows is no error, but sends the caller the
    // ordinary way.
    const size_t size = field->type == OB_STRING   ? sizeof(char16_t)
                        : field->type == OB_DOUBLE ? sizeof(double)
                                                   : 0;
    void* block = size ? shr_subpool_alloc(ctx->heap, size, ctx->lvalue_subpool) : nullptr;
    if (!block)
        return false;
    // Bytes of 0 are both an empty text and the number 0.0, so one memset serves both types.
    field->data = std::memset(block, 0, size);
    // The cell now has a value and a block of its own, so it may no longer pass for null or
    // borrowed.
    field->flags &= ~(OB_NULL | OB_BORROWED);
    return true;
}

// Replaces what the plain copy from the image left in the cell with a value that belongs to the
// field. False means that the field could not be made, and with it the creation fails.
bool make_own_value(COB_THIS* ctx, OB_GROUP* group, OBDATA* field) {
    if (field->is_array())
        return ob_array_from_const(ctx, field, group->id, true);
    field->flags &= ~OB_DEFINED;
    if (make_empty_value(ctx, field))
        return true;
    return ot_init_var_node(ctx, group, field);
}

} // namespace

// Has to come before the allocation, which takes its size from the class's field_count. The tests
// run from left to right, so the walk up the ancestors is made only in development and for a class
// with fields; a stale image is then built anew, where 0 means success.
bool ob_prepare_instance_image(COB_THIS* ctx, const OB_RUNTIME_CLASS* type) {
    if (is_being_initialised(ctx, type))
        return false;
    return !ob_in_development(ctx) || !type->field_count || !is_image_stale(ctx, type) ||
           ob_build_instance_image(ctx, type->group, type->handle) == 0;
}

// Overwrites the cell without freeing what it had. Whoever passes a used cell frees its block
// first, as initializeFields and copyFirstFields do.
bool ob_init_field(COB_THIS* ctx, OB_GROUP* group, const OBDATA& initial, OBDATA* field) {
    *field = initial;
    return !needs_own_value(initial) || make_own_value(ctx, group, field);
}

// Makes each field from the image, one by one. The instance enters the session's list only when
// the first member that makes instances comes up, and stays there until this method returns, by
// whichever way.
bool OB_OBJECT_LOCAL::initializeFields() {
    std::optional<Initialising> initialising;
    const bool runs_scripts = !ob_class_traits(session, class_).is_quiet;
    for (uint32_t i = 0; i < field_count_ && i < class_->field_count; ++i) {
        const OBDATA& initial = class_->image[i];
        // An array of a class counts whatever the subkind of that class; a single field counts
        // only if it is automatic, since a mere reference makes no instance.
        const bool makes_instances = runs_scripts && ob_names_class(initial.type) &&
                                     (initial.is_array() || ob_subkind(initial.flags) == OB_CLASS_AUTOMATIC);
        // The order matters: emplace runs once at most, and only for a field that needs it.
        if (makes_instances && !initialising && !initialising.emplace(session, this).isListed())
            return false;
        // A recycled instance may still have short blocks in its fields (can_stay in
        // obdataend.cpp), which the copy would otherwise lose.
        ob_free_block(session, &fields()[i]);
        if (!ob_init_field(session, class_->group, initial, &fields()[i]))
            return false;
    }
    return true;
}

// The quick counterpart of initializeFields, without an entry in the session's list; make() uses
// it for classes that run no scripts.
bool OB_OBJECT_LOCAL::copyFirstFields() {
    for (uint32_t i = 0;; ++i) {
        // Asked for in each round, so that no pointer to these cells is kept across ob_init_field.
        const OBDATA* first = ob_first_fields(session, class_);
        if (!first)
            return false;
        // Copies from field i on and gives the index where it had to stop. With six fields of
        // which field 3 isn't plain, it returns 3, field 3 is made below, and the next round
        // starts at 4 and returns 6, which is the end.
        i = rt_copy_plain_fields(session, fields(), first, i, field_count_);
        if (i == field_count_)
            return true;
        ob_free_block(session, &fields()[i]);
        if (!ob_init_field(session, class_->group, class_->image[i], &fields()[i]))
            return false;
    }
}

// --- Creation ----------------------------------------------------------------------------------------------

static bool is_window(COB_THIS* ctx, OB_OBJECT* instance) {
    OB_RUNTIME_CLASS* type = nullptr;
    // An instance whose class can't be had counts as no window, so that setOwner goes on to its
    // parent.
    return instance->getClassRef(&type) >= 0 && type &&
           ob_is_an_ancestor(ctx, type->group, type->handle, ctx->sys_group, classes::window, nullptr);
}

// It belongs to the window whose script makes it, or in which the user object lies that does.
void OB_OBJECT_LOCAL::setOwner() {
    // Without a running script, or when no window is found on the way up, owner is null and the
    // field is set to null.
    OB_OBJECT* owner = session->curr_instance ? ownerWindow(session->curr_instance) : nullptr;
    while (owner && !is_window(session, owner))
        owner = ob_get_parent_obinst(session, owner);
    ot_assign_lvalue_obinst(session, &fields()[fields::menu::parentwindow], owner, !owner);
}

// The fields come first, because setOwner assigns to one of them as to an l-value. On failure the
// instance is left as it is, and create() discards it.
int32_t OB_OBJECT_LOCAL::initialize(OB_OBJECT* parent) {
    if (!initializeFields())
        return KX_FAIL;
    // A nested class made without a parent gets the instance whose script is running.
    if (!parent && session->curr_instance && ob_class_traits(session, class_).is_nested)
        parent = session->curr_instance;
    if (!link(parent))
        return KX_FAIL;
    if (session->runtime_on && class_->is_menu && fields::menu::parentwindow < field_count_)
        setOwner();
    kx_log(session, OB_LOG_CLASSES,
           u"In OB_OBJECT_LOCAL::initialize, Class:     %s\n%I                       Obinst id: %#08lX Class "
           u"id: %d\n",
           class_->name, this, class_->handle);
    return KX_OK;
}

// A build makes instances only to see what their controls name (groups/building/obresource.h). Those without
// controls neither begin nor end with a script there: it would miss the application's variables.
static bool is_without_scripts(COB_THIS* ctx, const OB_RUNTIME_CLASS* type) {
    return ctx->build_names && !ob_is_an_ancestor(ctx, type->group, type->handle, ctx->sys_group,
                                                  classes::graphicobject, nullptr);
}

// The result of creating an instance that has ended itself in its create event.
constexpr int32_t OB_ENDED_ITSELF = static_cast<int32_t>(0x80040C4E);

// Runs the create event.
int32_t OB_OBJECT_LOCAL::construct(OB_OBJECT_LOCAL* instance, OB_OBJECT** out) {
    // The event may end its own instance. This word is a weak holder: it doesn't keep the instance
    // alive, but reads null once it has ended.
    OB_OBJECT* word = instance;
    int32_t result = KX_OK;
    // Set before the event, so that an instance which begins without a script also ends without
    // one.
    instance->skip_destructor_ = is_without_scripts(instance->session, instance->class_);
    if (!instance->session->stop && !instance->skip_destructor_ &&
        !instance->class_->ignoresEvent(instance->session, slots::korvobject::on_create)) {
        instance->insertReference(&word, OB_HOLDER_WEAK);
        result = instance->invokeStatic(nullptr, slots::korvobject::on_create, 0, nullptr, nullptr);
        // From here on the instance may no longer be touched, not even to remove the holder. A
        // failure of the event itself goes before OB_ENDED_ITSELF, and *out stays null as create()
        // has set it.
        if (!word)
            return result < 0 ? result : OB_ENDED_ITSELF;
        instance->removeReference(&word);
    }
    if (result < 0)
        instance->failConstruction(result == OB_LEFT_EXCEPTION);
    // An instance whose event left an exception is handed out with KX_OK, and the exception stays
    // pending. After other failures failConstruction has destroyed it, so *out must not get it.
    if (result < 0 && result != OB_LEFT_EXCEPTION)
        return result;
    *out = instance;
    return KX_OK;
}

// With an exception left behind the instance lives on, but its destructor event is not to run, as
// its constructor never came to an end. Otherwise it is destroyed at once.
void OB_OBJECT_LOCAL::failConstruction(bool left_exception) {
    if (left_exception)
        skip_destructor_ = true;
    else
        destroy(false, true);
}

// Refuses a menu only while the session says so and its group is locked, for reading or for
// writing. A group without a slot refuses nothing.
static bool is_refused(const COB_THIS* ctx, const OB_RUNTIME_CLASS* type) {
    if (ctx->locked_menus != OB_LOCKED_MENUS::Refused || !type->is_menu)
        return false;
    const OB_GROUP_SLOT* slot = ob_group_slot(ctx, type->group->id);
    return slot && (slot->lock_state == OB_LOCK_READ || slot->lock_state == OB_LOCK_WRITE);
}

// Whether nobody hears of the making of an instance, and of the structures that are made with it.
static bool is_made_quietly(COB_THIS* ctx, OB_RUNTIME_CLASS* type) {
    // make() checks no image, writes no log or activity and runs no create event. Each condition
    // rules out a case in which one of these would be missed; a filled list, for one, calls for
    // the test in is_being_initialised.
    return !ob_in_development(ctx) && !ctx->initialising_instances && !ctx->records_activities &&
           ctx->code_kind != RT_MACHINE_CODE && !shr_log_wanted(ctx->log) &&
           ob_class_traits(ctx, type).is_quiet;
}

// Only for a class that is_made_quietly has let through. A null from allocate is returned as it
// is, while an instance whose fields or link fail is discarded.
OB_OBJECT_LOCAL* OB_OBJECT_LOCAL::make(COB_THIS* ctx, OB_RUNTIME_CLASS* type, OB_OBJECT* parent) {
    OB_OBJECT_LOCAL* made = allocate(ctx, type, type->field_count);
    if (!made || (made->copyFirstFields() && made->link(parent)))
        return made;
    made->discard();
    return nullptr;
}

int32_t OB_OBJECT_LOCAL::create(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, OB_OBJECT* parent,
                                OB_OBJECT** out) {
    // The class that rt_known_class gives is taken first, and ob_get_runtime_class is asked only
    // without one. The group may be null, and then the first step is left out.
    OB_RUNTIME_CLASS* type = group ? rt_known_class(ctx, group, handle) : nullptr;
    if (!type)
        type = ob_get_runtime_class(ctx, group, handle);
    *out = nullptr;
    return type ? create(ctx, type, parent, out) : KX_FAIL;
}

int32_t OB_OBJECT_LOCAL::create(COB_THIS* ctx, OB_RUNTIME_CLASS* type, OB_OBJECT* parent, OB_OBJECT** out) {
    *out = nullptr;
    if (is_refused(ctx, type))
        return KX_FAIL;
    if (is_made_quietly(ctx, type)) {
        *out = make(ctx, type, parent);
        return *out ? KX_OK : KX_FAIL;
    }

    const LogScope log(ctx, OB_LOG_INSTANCES, "OB_OBJECT_LOCAL::create");
    // Under RefusedByNext this instance itself is let through, since is_refused has already been
    // asked. The state turns to Refused only for what is made in the course of it, such as its
    // members.
    const bool refuses_locked_menus = ctx->locked_menus == OB_LOCKED_MENUS::RefusedByNext;
    if (refuses_locked_menus)
        ctx->locked_menus = OB_LOCKED_MENUS::Refused;
    // The class's group is the current one only while the image is checked and the fields are
    // made. It is popped before the create event, and also when there is no instance.
    ob_push_current_group(ctx, type->group);
    OB_OBJECT_LOCAL* instance =
        ob_prepare_instance_image(ctx, type) ? allocate(ctx, type, type->field_count) : nullptr;
    const OB_CLASS_KEY key = ob_class_key(type->group->id, type->handle);
    // Noted now, because the instance may have ended itself by the time the exit is recorded.
    // Without an instance both records have serial 0.
    const uint32_t serial = instance ? instance->serial : 0;
    if (ob_activity_wanted(ctx, OB_ACTIVITY_CREATE))
        ob_activity_create(ctx, OB_ACTIVITY_ENTRY, key, serial);
    int32_t result = instance ? instance->initialize(parent) : KX_FAIL;
    ob_pop_current_group(ctx);
    // An instance that was never whole is discarded here, while construct() deals with its own
    // failures. So an instance must not be touched after construct().
    if (result >= 0)
        result = construct(instance, out);
    else if (instance)
        instance->discard();
    if (ob_activity_wanted(ctx, OB_ACTIVITY_CREATE))
        ob_activity_create(ctx, OB_ACTIVITY_EXIT, key, serial);
    // Only the call that found RefusedByNext sets the state back, and to Allowed, so the refusal
    // lasts for one creation. Nested calls find Refused and leave it.
    if (refuses_locked_menus)
        ctx->locked_menus = OB_LOCKED_MENUS::Allowed;
    return result;
}

OB_OBJECT* ob_create_obinst(COB_THIS* ctx, OB_CLASS_KEY key) {
    const LogScope log(ctx, OB_LOG_CLASSES, "ob_create_obinst");
    if (shr_log_wanted(ctx->log)) [[unlikely]]
        kx_log(ctx, OB_LOG_CLASSES, u"In ob_create_obinst, Class: %s\n",
               ob_class_name(ctx, ob_key_group(key), ob_key_type(key)));
    OB_OBJECT* instance = nullptr;
    // The result code is dropped, as a null instance tells enough: it stands for a failure as well
    // as for an instance that has ended itself.
    OB_OBJECT_LOCAL::create(ctx, ob_group_data(ctx, ob_key_group(key)), ob_key_type(key), nullptr, &instance);
    return instance;
}

OB_OBJECT* ob_create_by_name(COB_THIS* ctx, const char16_t* class_name) {
    const DepthGuard level(ctx);
    const OB_CLASS_KEY key = ob_class_by_name(ctx, class_name);
    // create() reports success for an instance whose event left an exception, so the pending
    // exception is what decides below, and not the pointer.
    OB_OBJECT* instance = ob_key_type(key) == OB_NO_CLASS ? nullptr : ob_create_obinst(ctx, key);
    return ctx->pending_exception ? nullptr : instance; // The collector takes one that is not whole.
}

uint32_t ob_create_object(COB_THIS* ctx, OBDATA* out, OB_GROUP* group, uint16_t handle) {
    // May replace both group and handle by those of the class that is really meant. Any answer but
    // 1 goes to the caller as it is, with *out untouched.
    const uint32_t resolved = ob_class_indirect(ctx, &group, &handle);
    if (resolved != 1)
        return resolved;
    OB_OBJECT* instance = nullptr;
    const int32_t result = OB_OBJECT_LOCAL::create(ctx, group, handle, nullptr, &instance);
    // An instance that has ended itself counts as made: the script gets a node with a null
    // instance. After any other failure *out is left alone.
    if (result < 0 && result != OB_ENDED_ITSELF)
        return 0;
    *out = ob_node(instance, OB_NEW_POINTER, handle);
    out->slot.group = group->id;
    return 1;
}

// --- Creation by name --------------------------------------------------------------------------------------

// The class of that name as the instance's class sees it, or else of the library list.
static OB_CLASS_REF find_class(COB_THIS* ctx, OB_OBJECT* seen_from, const char16_t* name) {
    OB_CLASS_REF found = OB_NO_CLASS_REF;
    if (seen_from) {
        OB_GROUP* group;
        const uint16_t handle = ob_get_obinst_class(ctx, seen_from, &group);
        ot_find_new_class(ctx, group, handle, name, &found.group, &found.handle);
    }
    // Asked only if the instance's class doesn't see the name or there is no instance, so a nearer
    // class hides a global one of the same name.
    if (found.handle == OB_NO_CLASS) {
        const OB_CLASS_KEY key = ob_global_class_search(ctx, name);
        if (ob_key_type(key) != OB_NO_CLASS)
            found = {ob_group_data(ctx, ob_key_group(key)), ob_key_type(key)};
    }
    return found;
}

// Hands the search over as a function, for rt_named_class to call when it needs it. What is found
// depends on the class and the name, not on the single instance.
static OB_CLASS_REF find_class_again(COB_THIS* ctx, OB_OBJECT* seen_from, const char16_t* name) {
    const OB_RUNTIME_CLASS* type = seen_from ? ob_get_obinst_class_ref(ctx, seen_from) : nullptr;
    return rt_named_class(ctx, type, name, [&] { return find_class(ctx, seen_from, name); });
}

static int32_t create_found(COB_THIS* ctx, const OB_CLASS_REF& type, OB_OBJECT** out) {
    if (ob_handle_kind(type.handle) == OB_HANDLE_NONE || !type.group)
        return OB_UNKNOWN_NAME;
    const OB_RUNTIME_CLASS* known = rt_known_class(ctx, type.group, type.handle);
    // A known class with an ancestor that isn't automatic can be neither of the two kinds refused
    // below, which saves both lookups.
    const bool is_plain = known && known->ancestor && !known->is_automatic; // An enumeration has no ancestor.
    if (!is_plain && ob_is_type_enum(ctx, type.group, type.handle))
        return OB_CLASS_IS_ENUM;
    if (!is_plain && obIsClassAutoinstantiate(ctx, ob_class_key(type.group->id, type.handle)))
        return OB_CLASS_IS_AUTOMATIC;
    const int32_t result = OB_OBJECT_LOCAL::create(ctx, type.group, type.handle, nullptr, out);
    // Ending itself is no failure here either: the result is KX_OK and *out stays null. Other
    // failures become the one code OB_NOT_CREATED.
    return result >= 0 || result == OB_ENDED_ITSELF ? KX_OK : OB_NOT_CREATED;
}

// Fills the node in every case. After a failure it is flagged OB_NULL, with OB_NO_GROUP if no
// class was found.
static int32_t create_named(COB_THIS* ctx, OBDATA* out, const OB_CLASS_REF& type,
                            const char16_t* class_name) {
    OB_OBJECT* instance = nullptr;
    const int32_t result = create_found(ctx, type, &instance);
    *out = ob_node(instance, OB_NEW_POINTER | (result < 0 ? OB_NULL : 0), type.handle);
    out->slot.group = type.group ? type.group->id : OB_NO_GROUP;
    // An exception that is already pending tells more than the general error and must not be
    // covered by it.
    if (result < 0 && !ctx->pending_exception)
        _rt_formatted_error(
            ctx, result == OB_CLASS_IS_AUTOMATIC ? errors::create_of_automatic : errors::no_such_type,
            class_name);
    return result;
}

int32_t ob_create_object_using(COB_THIS* ctx, OBDATA* out, OB_OBJECT* seen_from, const char16_t* class_name) {
    const LogScope log(ctx, OB_LOG_INSTANCES, "ob_create_object_using");
    return create_named(ctx, out, find_class_again(ctx, seen_from, class_name), class_name);
}

int32_t ob_create_nested_object(COB_THIS* ctx, OBDATA* out, OB_OBJECT* seen_from, OB_CLASS_REF declared,
                                const char16_t* class_name) {
    const LogScope log(ctx, OB_LOG_INSTANCES, "ob_create_nested_object");
    OB_CLASS_REF type = find_class_again(ctx, seen_from, class_name);
    // Say that a window declares a part p and its heir has a p too. If the heir's p descends from
    // the declared one, or lies in the same group, it is made in its place; an unrelated p is not.
    const bool takes_its_place = type.group == declared.group ||
                                 (type.group && ob_is_an_ancestor(ctx, type.group, type.handle,
                                                                  declared.group, declared.handle, nullptr));
    // The declared class is taken only if it can be resolved. Otherwise the class found by name
    // stays, and create_named reports it if that can't be made either.
    if (!takes_its_place && ob_resolve_class(ctx, declared.group, declared.handle).group)
        type = declared;
    return create_named(ctx, out, type, class_name);
}

// --- System instances --------------------------------------------------------------------------------------

uint32_t ob_instantiate_system_object(COB_THIS* ctx, uint16_t system_class, OB_OBJECT** out) {
    *out = ob_create_obinst(ctx, ob_class_key(ctx->sys_group_id, system_class));
    return *out != nullptr;
}

uint32_t ob_instantiate_child_object(COB_THIS* ctx, OB_OBJECT* parent, uint16_t system_class, uint32_t field,
                                     OB_OBJECT** out) {
    if (!ob_instantiate_system_object(ctx, system_class, out))
        return 0;
    // Reached only with an instance, so after a failure the parent's field keeps what it had.
    ob_set_obinst_field(ctx, parent, field, *out);
    return 1;
}

uint32_t ob_destroy_obinst(COB_THIS* ctx, OB_OBJECT* instance) {
    // A null instance counts as destroyed and gives 1.
    return !instance || ob_destroy_rtinst(ctx, instance);
}

// --- Classes -----------------------------------------------------------------------------------------------

uint32_t ob_is_ident_start_char(uint32_t character) {
    // The range is tested before the cast, which would cut off the upper bits: 0x10041 would
    // become 0x0041 and pass for the letter A.
    return character <= UINT16_MAX && shr_begins_script_name(static_cast<char16_t>(character));
}
