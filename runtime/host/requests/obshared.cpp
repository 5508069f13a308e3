/*
 * Lets scripts register objects under names that a family of sessions shares, and get, list and
 * unregister them. A registration makes the object in a new session, and the directory keeps a
 * counted remote reference to it; getting it by name turns that reference into a proxy in the
 * caller's session. The script functions run through answer_with(), which hands them the directory
 * and makes their outcome the return value. They take the script's arguments one after another, so
 * the order of these reads is part of their interface.
 */
#include "host/requests/obshared.h"

#include "classes/queries/obclassinfo.h"
#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/context/obcontext.h"
#include "core/context/obmemory.h"
#include "core/values/otassign.h"
#include "distrib/obmarshal.h"
#include "distrib/obproxy.h"
#include "engine/calls/rthost.h"
#include "groups/loading/obliblist.h"
#include "h/kxbuiltins.h"
#include "host/descriptors/fntask.h"
#include "host/run/obprocess.h"
#include "numbers/enums.h"
#include "shr/text/shr_text.h"

#include <algorithm>

// Names are compared without regard to case. The entries of objects that have died go when they are met, and
// none under the lock: that takes the lock of a queue.
class OB_SHARED_DIRECTORY {
public:
    struct Entry {
        std::u16string name;
        std::u16string class_name; // as it was asked for
        Counted<OB_REMOTE_REFERENCE> object;
    };
    using Entries = std::vector<Entry>;

    // Gives a copy, which callers can walk without holding the lock. The dead entries that
    // take_if() returns are destroyed at the end of that statement, before the guard below is
    // taken.
    Entries living() {
        take_if([](const Entry& entry) { return !entry.object->session->isPrincipalAlive(); });
        const std::lock_guard guard(lock_);
        return entries_;
    }

    Counted<OB_REMOTE_REFERENCE> find(const std::u16string& name) {
        // Searching the living ones also frees the name of an object that has died.
        const Entries entries = living();
        const auto found = std::ranges::find_if(entries, Named{name});
        return found == entries.end() ? nullptr : found->object;
    }

    // Test and insertion share one lock, so of two threads that bring the same name only one
    // succeeds. Dead entries still count as taken here; ob_SharedObjectRegister() has them removed
    // by calling find() first.
    bool insert(const Entry& entry) { // false when the name is taken
        const std::lock_guard guard(lock_);
        if (std::ranges::any_of(entries_, Named{entry.name}))
            return false;
        entries_.push_back(entry);
        return true;
    }

    bool remove(const std::u16string& name) { return !take_if(Named{name}).empty(); }
    void clear() {
        take_if([](const Entry&) { return true; });
    }

private:
    struct Named {
        const std::u16string& name;
        bool operator()(const Entry& entry) const { return shr_names_equal(entry.name, name); }
    };

    template <class Predicate>
    Entries take_if(Predicate chosen) {
        // The chosen entries are handed to the caller, so their references are dropped only after
        // the guard has gone. Both lists keep the order: of a, b and c with b chosen, b is taken,
        // and a and c stay.
        Entries taken, kept;
        const std::lock_guard guard(lock_);
        for (Entry& entry : entries_)
            (chosen(entry) ? taken : kept).push_back(std::move(entry));
        entries_ = std::move(kept);
        return taken;
    }

    std::mutex lock_;
    Entries entries_;
};

namespace {

// Null for a session without window state.
OB_SHARED_DIRECTORY* directory_of(COB_THIS* ctx) {
    if (!ctx->taskinfo)
        return nullptr;
    // The lock covers the test as well as the creation, so that two threads can't each make a
    // directory. The plain pointer returned is good for as long as the family keeps its shared
    // one.
    const SessionLock lock(ctx);
    std::shared_ptr<OB_SHARED_DIRECTORY>& directory = ctx->taskinfo->family->shared_objects;
    if (!directory)
        directory = std::make_shared<OB_SHARED_DIRECTORY>();
    return directory.get();
}

// --- Creation ----------------------------------------------------------------------------------------------

// The class may have come with a library that the caller has added to its list.
Counted<OB_REMOTE_REFERENCE> create_in_new_session(COB_THIS* ctx, const std::u16string& class_name) {
    Counted<OB_LOCAL_SESSION> session;
    if (ob_process_mgr().CreateSessionLikeMain(&session, ob_library_names(ctx)) < 0)
        return nullptr;
    if (session->activate() >= 0) {
        if (auto object = ob_create_in_session(ctx, *session, class_name, OB_CREATED_AS::Principal))
            return object;
    }
    // A failed activation and a failed creation both end here. After a success the session stays
    // open, for the object lives in it.
    session->close();
    return nullptr;
}

// --- For scripts -------------------------------------------------------------------------------------------

using Outcome = enums::errorreturn;

template <class Function>
uint32_t answer_with(COB_THIS* ctx, Function function) {
    // While building, the function isn't run and no return value is set.
    if (ctx->mode == OB_MODE_BUILD)
        return 1;
    OBDATA result =
        ob_node(static_cast<uint64_t>(function(directory_of(ctx))), OB_NEW_ENUM, type_id(Outcome{}));
    ot_set_return_val(ctx, &result);
    return 1;
}

// Each call moves on to the next argument. A null one gives the empty text, which registration
// refuses.
std::u16string text_argument(COB_THIS* ctx) {
    const OBDATA* argument = ot_get_next_evaled_arg(ctx);
    const void* text = argument && !argument->is_null() ? ot_node_data(ctx, argument) : nullptr;
    return text ? static_cast<const char16_t*>(text) : u"";
}

// Fills the script's next variable with a new array of strings, in which cell i belongs to entry
// i; `text` chooses the member that is copied. Without a variable no array is made.
void assign_texts(COB_THIS* ctx, const OB_SHARED_DIRECTORY::Entries& entries,
                  std::u16string OB_SHARED_DIRECTORY::Entry::*text) {
    OB_REFPAK* variable = ot_arg_packet(ot_get_next_lvalue_arg(ctx));
    const auto count = static_cast<uint32_t>(entries.size());
    OB_NARRAY* array = variable ? ot_array_create_cells(ctx, ob_class_key(OB_NO_GROUP, OB_STRING),
                                                        OB_NEW_POINTER, nullptr, count)
                                : nullptr;
    if (!array)
        return;
    // Each cell gets a duplicate, because the entries are a copy that ends with the calling
    // function.
    for (uint32_t i = 0; i < count; ++i)
        *ob_narray_cell(array, i) =
            ob_node(ob_dup_string(ctx, (entries[i].*text).c_str()), OB_NEW_POINTER, OB_STRING);
    ot_assign_ref_array(ctx, variable, array, 0, OB_STRING);
}

} // namespace

uint32_t ob_SharedObjectRegister(COB_THIS* ctx, uint32_t) {
    return answer_with(ctx, [=](OB_SHARED_DIRECTORY* directory) {
        // Two statements fix the order of reading: the class comes first, then the name.
        const std::u16string class_name = text_argument(ctx);
        const std::u16string name = text_argument(ctx);
        if (class_name.empty() || name.empty() || !directory)
            return Outcome::sharedobjectargumenterror;
        // Spares the start of a whole session when the name is in use already.
        if (directory->find(name))
            return Outcome::sharedobjectexistserror;
        const Counted<OB_REMOTE_REFERENCE> object = create_in_new_session(ctx, class_name);
        if (!object)
            return Outcome::sharedobjectcreateerror;
        // Another session may have taken the name while the new one was starting, so insert() has
        // the last word. If it refuses, the reference held here is dropped on return.
        return directory->insert({name, class_name, object}) ? Outcome::success
                                                             : Outcome::sharedobjectexistserror;
    });
}

uint32_t ob_SharedObjectGet(COB_THIS* ctx, uint32_t) {
    return answer_with(ctx, [=](OB_SHARED_DIRECTORY* directory) {
        OB_MARSHALED object;
        object.form = OB_MARSHALED::OBJECT;
        object.flags = OB_NEW_POINTER;
        object.reference = directory ? directory->find(text_argument(ctx)) : nullptr;
        if (!object.reference)
            return Outcome::sharedobjectnotfounderror;
        OB_REFPAK* variable = ot_arg_packet(ot_get_next_lvalue_arg(ctx));
        ArrivedValue proxy(ctx);
        // The order matters: the variable must exist, then the reference becomes an instance of
        // this session, and only one that the variable's type admits is assigned. The first step
        // that fails ends the chain.
        const bool assigned = variable && proxy.receive(object) &&
                              ob_can_refer_to(ctx, *variable, proxy.cell.instance) &&
                              ot_assign_ref_obinst(ctx, variable, proxy.cell.instance, 0, proxy.cell.type);
        return assigned ? Outcome::success : Outcome::sharedobjectargumenterror;
    });
}

uint32_t ob_SharedObjectUnregister(COB_THIS* ctx, uint32_t) {
    return answer_with(ctx, [=](OB_SHARED_DIRECTORY* directory) {
        return directory && directory->remove(text_argument(ctx)) ? Outcome::success
                                                                  : Outcome::sharedobjectnotfounderror;
    });
}

uint32_t ob_SharedObjectDirectory(COB_THIS* ctx, uint32_t count) {
    return answer_with(ctx, [=](OB_SHARED_DIRECTORY* directory) {
        // One snapshot serves both arrays, so the same index means the same object in each, even
        // if other sessions register or unregister meanwhile.
        const auto entries = directory ? directory->living() : OB_SHARED_DIRECTORY::Entries();
        assign_texts(ctx, entries, &OB_SHARED_DIRECTORY::Entry::name);
        // The second variable, for the class names, is optional.
        if (count > 1)
            assign_texts(ctx, entries, &OB_SHARED_DIRECTORY::Entry::class_name);
        return Outcome::success;
    });
}

// What their destructors would say to this session's objects nobody hears any more.
void ob_clear_shared_objects(COB_THIS* ctx) {
    OB_LOCAL_SESSION* session = ob_find_local_session(ctx);
    // One whose start has failed, as for want of a descriptor, may know its parent only here.
    const bool is_child = ctx->parent || (session && session->parent);
    // A child has the directory in common with its parent, and clearing it would take the names
    // from sessions that still run.
    OB_SHARED_DIRECTORY* directory = is_child ? nullptr : directory_of(ctx);
    if (!directory)
        return;
    if (session)
        session->withdrawObjects();
    // Comes after the withdrawal, because dropping the references can end the shared objects.
    directory->clear();
}

bool ob_has_shared_directory(COB_THIS* ctx) {
    // Only looks, where directory_of() would create. The lock is the one under which the directory
    // is set.
    const SessionLock lock(ctx);
    return ctx->taskinfo && ctx->taskinfo->family->shared_objects;
}
