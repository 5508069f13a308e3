/*
 * Runs script components in the engine on behalf of the test server and lets tests look at what
 * happened. A servant of the script kind is a ScriptObject, which takes an instance from its
 * component's Pool at the first call, dispatches calls to it and gives it back after a vote or at
 * its own end. While an instance runs, a Visit on the same thread offers it transaction, security
 * and logging services. The functions for the modules find the caller and the component through
 * Visit::current, so any step of an instance needs a living Visit around it.
 */
#include "appserver/server/components.h"

#include "appserver/server/modules/entries.h"
#include "shr/services/shr_service.h"
#include "shr/text/shr_text.h"

#include <cstring>

namespace zepd {

namespace {

// --- What the server offers during a call ------------------------------------------------------------------

class Visit final : ShrTransactionService, ShrSecurityService {
public:
    // Visits can nest on a thread. Each remembers the one before it and puts it back at its end,
    // so they must end in reverse order and on the thread that made them.
    Visit(Server& server, const Component& component, const User& user, uint64_t control)
        : server(server), component(component), user(user), control_(control), outer_(current) {
        offer(this);
    }
    // A vote against committing takes effect only now, so a later vote in the same call can still
    // withdraw it. The rollback uses this visit's own control, whatever visit becomes current
    // next.
    ~Visit() {
        if (forbids_commit_)
            roll_back();
        offer(outer_);
    }

    static inline thread_local Visit* current = nullptr;

    Server& server;
    const Component& component;
    const User& user;
    bool is_done = false; // The instance has voted to be deactivated.

private:
    struct Log final : ShrErrorLog {
        int32_t state() override { return 0; }
        void write(const char16_t* text) override {
            std::string line = shr_to_utf8(text);
            // Drops the line breaks at the end: "a\n\n" becomes "a". For a text of nothing but
            // breaks the search gives npos, and npos + 1 is 0, so the line ends up empty.
            line.resize(line.find_last_not_of('\n') + 1);
            zep_library().ZepORB_log(line.c_str());
            current->server.note(line);
        }
    };

    // A null visit withdraws all three services. The log has to go with the others because its
    // write reaches the server through current.
    static void offer(Visit* visit) {
        static Log log;
        current = visit;
        // The two services are different bases of Visit and lie at different addresses, so each
        // cast has to name the base that the service stands for.
        shr_set_component_service(SHR_SERVICE_STATE, static_cast<ShrTransactionService*>(visit));
        shr_set_component_service(SHR_SERVICE_SECURITY, static_cast<ShrSecurityService*>(visit));
        shr_set_component_service(SHR_SERVICE_ERROR_LOG, visit ? &log : nullptr);
    }

    // The last vote counts and replaces both flags. After set_abort, which sets both,
    // enable_commit clears both: the instance stays and the transaction may commit.
    bool vote(bool done, bool forbids_commit) {
        is_done = done;
        forbids_commit_ = forbids_commit;
        return true;
    }

    int32_t state() override { return SHR_HOST_APPLICATION_SERVER; }
    bool set_complete() override { return vote(true, false); }
    bool set_abort() override { return vote(true, true); }
    bool enable_commit() override { return vote(false, false); }
    bool disable_commit() override { return vote(false, true); }
    bool is_in_transaction() override {
        return server.transactions.status(control_) != CosTransactions::Status::NoTransaction;
    }
    bool is_transaction_aborted() override {
        return server.transactions.status(control_) == CosTransactions::Status::MarkedRollback;
    }
    void roll_back() override {
        if (server.transactions.doom(control_))
            zep_library().ZepORB_log("The transaction can only roll back.");
    }

    bool is_caller_in_role(const char16_t* role) override { return user.roles.contains(shr_to_utf8(role)); }
    // These two only keep a flag. They give 1 if the call changed it and -1 if it was already so:
    // a second impersonate_client in a row gives -1, and so does a revert_to_self without one
    // before it.
    int32_t impersonate_client() override { return std::exchange(is_impersonating_, true) ? -1 : 1; }
    int32_t revert_to_self() override { return std::exchange(is_impersonating_, false) ? 1 : -1; }
    bool is_impersonating() override { return is_impersonating_; }
    bool is_security_enabled() override { return true; }

    // It is 0 for the visits that surround the end of an object or of a pool, which belong to no
    // call.
    const uint64_t control_;
    Visit* const outer_;
    bool forbids_commit_ = false, is_impersonating_ = false;
};

// --- Instances ---------------------------------------------------------------------------------------------

// The steps of an instance's life have no caller, and so get a stream that takes nothing but one boolean.
struct Step : ZepStream {
    // The whole step runs inside the constructor. Afterwards only code and answer are of use, and
    // both can be read from the temporary object.
    Step(ZepInstanceHandle* instance, ZepDispatchCode code, const char* name) : ZepStream{} {
        ZepStreamOps operations = {};
        operations.end_arguments = [](ZepStream*) {
        };
        operations.write_boolean = [](ZepStream* self, bool truth) {
            // The stream that the engine passes back is this Step itself, which makes the cast
            // valid.
            static_cast<Step*>(self)->answer = truth;
        };
        ops = &operations;
        const ZepOperationRecord record = {nullptr, name};
        instance->dispatch(instance, this, &record, code);
        // The table of operations is a local variable, so the pointer to it mustn't outlive the
        // constructor.
        ops = nullptr;
    }

    bool answer = false;
};

// It has a component once that is loaded, and the instances that wait to be used again.
class Pool {
public:
    // Keeps references only, so the server and the component must outlive the pool.
    Pool(Server& server, const Component& component) : server(server), component(component) {}
    // Destroying an instance is a step like the others and needs a Visit, here for a user without
    // a name or roles. Instances go before the component that made them, and the component before
    // its handle is freed. The user is declared first because the visit refers to it.
    ~Pool() {
        const User nobody;
        const Visit visit(server, component, nobody, 0);
        for (ZepInstanceHandle* instance : idle_)
            Step(instance, ZEP_DISPATCH_DESTROY, "$destroy");
        if (loaded_)
            loaded_->component->destroy();
        shr_mem_delete(loaded_);
    }

    // Gives an instance that is active.
    ZepInstanceHandle* take() {
        // Instances from the pool pass through both steps just as new ones do.
        ZepInstanceHandle* instance = find_or_make();
        int32_t code = Step(instance, ZEP_DISPATCH_CREATE, "$create").code;
        if (code == ZEP_OK)
            code = Step(instance, ZEP_DISPATCH_ACTIVATE, "$activate").code;
        // An instance that failed either step is destroyed here, since the caller gets an
        // exception and never sees it.
        if (code != ZEP_OK)
            Step(instance, ZEP_DISPATCH_DESTROY, "$destroy");
        // A user exception from a step has no place in the client's call, so it is turned into a
        // system exception. With ZEP_OK nothing is raised and the instance is returned.
        CORBA_raise_system_exception(code == ZEP_USER_EXCEPTION ? ZEP_OBJ_ADAPTER : code);
        return instance;
    }

    // An instance is pooled only if it deactivates without an error and then says that it can be
    // reused. One that writes no answer leaves the default, false, and is destroyed.
    void give_back(ZepInstanceHandle* instance) {
        if (Step(instance, ZEP_DISPATCH_DEACTIVATE, "$deactivate").code != ZEP_OK ||
            !Step(instance, ZEP_DISPATCH_CAN_REUSE, "$canReuse").answer) {
            Step(instance, ZEP_DISPATCH_DESTROY, "$destroy");
            return;
        }
        // The steps above run without the lock, so a slow script doesn't keep other objects from
        // the pool.
        const std::scoped_lock lock(lock_);
        idle_.push_back(instance);
    }

    Server& server;
    const Component& component;

private:
    ZepInstanceHandle* find_or_make() {
        const std::scoped_lock lock(lock_);
        // The first need loads the component, under the lock so that this happens once. A failed
        // load leaves the pointer null, and so the next call tries again.
        if (!loaded_)
            loaded_ = new_ZepComponent(shr_from_utf8(component.name).c_str());
        if (!loaded_)
            throw CORBA_OBJECT_NOT_EXIST();
        if (idle_.empty())
            return loaded_->create(loaded_);
        // The instance that came back last goes out first.
        ZepInstanceHandle* instance = idle_.back();
        idle_.pop_back();
        return instance;
    }

    std::mutex lock_;
    ZepComponentHandle* loaded_ = nullptr;
    std::vector<ZepInstanceHandle*> idle_;
};

// This is what a client's reference leads to. It serves one call at a time.
class ScriptObject {
public:
    ScriptObject(Pool& pool, const User& user) : pool_(pool), user_(user) {}
    // The object may end between calls, so it brings its own Visit, which has to last until
    // give_back is done.
    ~ScriptObject() {
        const Visit visit(pool_.server, pool_.component, user_, 0);
        if (instance_)
            pool_.give_back(instance_);
    }

    void serve(ZepCall& call) {
        // Names with "$" are the steps of an instance's life, which belong to the pool and not to
        // clients.
        if (call.operation.starts_with('$'))
            throw CORBA_BAD_OPERATION();
        // This comes before the lock because the outer call holds that lock until it ends. A
        // script whose call leads back to its own object would otherwise wait forever.
        if (would_wait_for_itself(call))
            throw CORBA_BAD_INV_ORDER();
        const std::scoped_lock lock(lock_);
        set_served(&call);
        // A guard: a shared_ptr runs its deleter even for a null pointer. Being declared after the
        // lock it runs before the unlocking, also when something throws, so served_ never points
        // to a call that has ended.
        const std::shared_ptr<void> leaving(nullptr, [this](void*) { set_served(nullptr); });
        // With this property the result sets are written whenever the call asks for them, instead
        // of after the dispatch.
        if (pool_.component.property("results") == "writer")
            call.divert_result_sets([&] { announce_results(call); });

        const Visit visit(pool_.server, pool_.component, user_, call.control);
        // Empty at the first call, and again after a call that gave the instance back or destroyed
        // it.
        if (!instance_)
            instance_ = pool_.take();
        const ZepOperationRecord record = {nullptr, call.operation.c_str()};
        instance_->dispatch(instance_, call.stream, &record, ZEP_DISPATCH_CALL);
        // After these two codes the instance is destroyed without being deactivated, and its vote
        // no longer matters. The exchange empties instance_ first, so the next call takes another.
        if (call.stream->code == ZEP_INTERNAL || call.stream->code == ZEP_OBJECT_NOT_EXIST)
            Step(std::exchange(instance_, nullptr), ZEP_DISPATCH_DESTROY, "$destroy");
        else if (visit.is_done)
            pool_.give_back(std::exchange(instance_, nullptr));
        if (!call.stream->ops->values_on_stream)
            announce_results(call);
    }

private:
    // A caller who has given up may call again at once, and then only waits for the end of his first call.
    bool would_wait_for_itself(const ZepCall& call) {
        // A second lock is needed because lock_ is held for the whole of a call: waiting for it
        // here would be the very wait that this check must prevent.
        const std::scoped_lock lock(served_lock_);
        return served_ && served_->control == call.control && served_->is_awaited();
    }
    void set_served(ZepCall* call) {
        const std::scoped_lock lock(served_lock_);
        served_ = call;
    }

    void announce_results(ZepCall& call) {
        for (const TabularResults::ResultSet& table : pool_.server.take_result_sets(call.control))
            zep_write(call.stream, table);
    }

    Pool& pool_;
    const User& user_;
    std::mutex lock_, served_lock_;
    ZepCall* served_ = nullptr;
    ZepInstanceHandle* instance_ = nullptr;
};

std::string lines(const std::vector<std::string>& texts) {
    std::string joined;
    for (const std::string& text : texts)
        joined += text + '\n';
    return joined;
}

} // namespace

// The engine only finds the dispatcher, so the server loads it. A component's name becomes part of a path.
Kind new_script_kind() {
    // ScriptObjects hold references to pools, and a map's entries stay where they are when others
    // are added.
    struct Pools {
        std::mutex lock;
        std::map<std::string, Pool> by_name;
    };
    // Copies of this function share one set of pools. A servant refers to its pool without owning
    // it, so servants must be gone before the last copy is.
    return [pools = std::make_shared<Pools>()](Server& server, const Component& component,
                                               const User& user) -> Servant {
        // Loaded when the first servant is made, and kept from then on.
        [[maybe_unused]] static OsModule* const dispatcher = os_module_load_placed(u"libzdispatch.dll");
        // "shop/n_cart" passes, while "/shop" and "shop/../x" are refused before a pool is made
        // for them.
        if (component.name.starts_with('/') || component.name.find("..") != component.name.npos)
            throw CORBA_BAD_PARAM();
        const std::scoped_lock lock(pools->lock);
        // Builds a pool only for a new name. Objects of the same component share it, and with it
        // the idle instances.
        Pool& pool = pools->by_name.try_emplace(component.name, server, component).first->second;
        // The servant owns the ScriptObject, whose destructor gives the instance back once the
        // last copy of the servant is gone.
        return std::bind_front(&ScriptObject::serve, std::make_shared<ScriptObject>(pool, user));
    };
}

// Only the beginning of the operation's name is compared, and a name that fits neither "objects"
// nor "notes" gives the outcomes.
Servant new_journal(Server& server, const Component&, const User&) {
    return [&server](ZepCall& call) {
        if (call.operation.starts_with("objects"))
            return zep_write(call.stream, static_cast<int32_t>(server.client_objects()));
        const std::string text =
            lines(call.operation.starts_with("notes") ? server.take_notes() : server.transactions.outcomes());
        zep_write(call.stream, ZepString::message(shr_from_utf8(text)));
    };
}

} // namespace zepd

// --- For the modules ---------------------------------------------------------------------------------------

using zepd::Visit;

// The password is a ticket, since the server has none to tell.
int32_t zepd_tell_caller(bool password, char* buffer, uint32_t size, uint32_t* length) {
    // The result that reports success. On failure the result is 0, and buffer and length are left
    // as they were.
    constexpr int32_t DONE = 1000;
    const Visit* visit = Visit::current;
    if (!visit)
        return 0;
    const std::string text = password ? visit->server.issue_ticket(visit->user) : visit->user.name;
    // The terminating zero needs room too: a buffer of 8 takes at most 7 characters.
    if (text.size() >= size)
        return 0;
    std::strcpy(buffer, text.c_str());
    *length = static_cast<uint32_t>(text.size());
    return DONE;
}

// Must be called during a visit, since it reads current without a check. The array and its strings
// are newly allocated and pass to the caller.
int32_t zepd_tell_properties(ZepRepositoryProperty** properties, uint32_t* count) {
    const std::string prefix = "com.vantrel.zephra.component.";
    // A copy, so that adding the name doesn't change the component itself.
    std::map all = Visit::current->component.properties;
    all[prefix + "name"] = Visit::current->component.name;
    *properties = static_cast<ZepRepositoryProperty*>(shr_mem_new(all.size() * sizeof **properties));
    *count = 0;
    // "kx.class" gets the long prefix, while a name such as "results" goes out unchanged.
    for (const auto& [name, value] : all) {
        (*properties)[(*count)++] = {
            shr_str_dup_plain(shr_from_utf8(name.starts_with("kx.") ? prefix + name : name).c_str()),
            shr_str_dup_plain(shr_from_utf8(value).c_str())};
    }
    return 0;
}

// The debugger of a component with the property "fatal" breaks down.
void zepd_note_debugging(const char* what) {
    // Throws before the note is made, so the step that breaks down leaves no trace in the notes.
    if (Visit::current->component.property("fatal") == what)
        throw std::runtime_error("the debugger has broken down");
    Visit::current->server.note(std::string("debugger: ") + what);
}
