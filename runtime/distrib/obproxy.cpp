#include "distrib/obproxy.h"

#include "classes/calls/obcallarg.h"
#include "classes/calls/obframe.h"
#include "classes/routines/obprotoquery.h"
#include "classes/types/obancest.h"
#include "classes/types/obclass.h"
#include "classes/types/obdigest.h"
#include "classes/types/obfield.h"
#include "classes/types/obtype.h"
#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/values/otassign.h"
#include "distrib/oborequest.h"
#include "engine/calls/rtargs.h"
#include "engine/calls/rtfind.h"
#include "engine/calls/rtroutine.h"
#include "groups/loading/obcollect.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obversions.h"
#include "h/obactivity.h"
#include "h/obremote.h"
#include "host/requests/obexchange.h"
#include "host/requests/obshared.h"
#include "kx_log.h"
#include "numbers/classes.h"
#include "os/os_thread.h"

// --- Operations --------------------------------------------------------------------------------------------

// Once it has been sent, the proxy may be gone: calls that come in during the wait can destroy it. So an
// operation has all that it needs itself.
class OB_OBJECT_REMOTE::Operation {
public:
    // Members are initialised in the order of their declaration, so home_ has to stay declared
    // before marshaler_, which is made from it. Without a marshaler the operation still exists,
    // but nothing can be sent: callers test for that, and outcome() then reports the failure.
    Operation(OB_OBJECT_REMOTE& proxy, OB_REQUEST_KIND kind, uint32_t member = 0)
        : ctx_(proxy.session), home_(proxy.home_), kind_(kind),
          marshaler_(home_->createMarshaler(*proxy.own_session_)) {
        if (!marshaler_)
            return;
        marshaler_->kind = kind;
        marshaler_->object_id = proxy.object_id_;
        marshaler_->object_handle = proxy.handle;
        marshaler_->object_class = proxy.class_key();
        marshaler_->member = member;
        // A field travels as its index, which can mean another field in another version of the
        // class. So a digest of the field goes along, or 0 if the index lies beyond the fields
        // known here. For routines by_slot sets the digest.
        const bool is_field = kind == OB_REQUEST_KIND::GetProperty || kind == OB_REQUEST_KIND::SetProperty;
        if (is_field && may_differ()) {
            const std::vector<uint32_t> fields = ob_named_fields(ctx_, proxy.class_key());
            marshaler_->member_digest = member < fields.size() ? fields[member] : 0;
        }
    }

    static Operation by_slot(OB_OBJECT_REMOTE& proxy, uint32_t vtable_id, const char16_t* action);
    static Operation by_name(OB_OBJECT_REMOTE& proxy, uint32_t event, const char16_t* name,
                             const char16_t* action);

    OB_IMARSHALING* marshaler() const { return marshaler_.get(); } // null when there is no way any more

    // Whether the object's session may have another version of its class (groups/loading/obversions.h).
    bool may_differ() const {
        // False also when there is no marshaler, so after a true answer marshaler_ may be used
        // without another test.
        return marshaler_ && !marshaler_->is_outside && ctx_->clear_new_data == OB_SEVERAL_FILES;
    }

    // Needs a marshaler; tell_home tests for it. The flag is cleared before the request is
    // created, since the request takes its being synchronous from the marshaler. A failure is
    // returned as it is, without a call to handle() and without another attempt.
    bool post() {
        marshaler_->is_synchronous = false;
        const Counted<OB_OBJECT_REQUEST> request = OB_OBJECT_REQUEST::create(*marshaler_);
        return marshaler_->writeRequest() >= 0 && home_->postRequest(*request) >= 0;
    }

    // The same for a call, whose failure to leave is told. Of what becomes of it later nobody hears.
    bool post_call() {
        marshaler_->is_synchronous = false;
        const Counted<OB_OBJECT_REQUEST> request = OB_OBJECT_REQUEST::create(*marshaler_);
        int32_t status;
        do {
            status = marshaler_->writeRequest();
            // A request that couldn't be posted has no reply, so readReply gets the status with
            // null. What it makes of that goes to handle(), like a failure to write. A result of
            // handle() that isn't negative ends the loop as a success.
            if (status >= 0 && (status = home_->postRequest(*request)) < 0)
                status = marshaler_->readReply(status, nullptr);
            if (status < 0)
                status = handle(status);
        } while (status == OB_SEND_AGAIN);
        return status >= 0;
    }

    // `take` brings the outcome into this session, and tells whether it could.
    template <class Take>
    bool send(Take take) {
        // An object that has been sent to and fro many times is called through as many proxies, and no script
        // between them would notice how deep that goes.
        if (os_stack_is_low()) {
            rt_error(ctx_, errors::out_of_memory);
            return false;
        }
        // If handle() lets a failure pass, `take` runs all the same, on whatever the marshaler
        // then holds, so that the caller still gets an outcome. As conclude also comes here after
        // `take` itself has failed, `take` can run twice and must bear that.
        const auto fail = [&](int32_t failure) {
            const int32_t handled = handle(failure);
            return handled < 0 ? handled : take() ? KX_OK : KX_FAIL;
        };
        const Counted<OB_OBJECT_REQUEST> request = OB_OBJECT_REQUEST::create(*marshaler_);
        int32_t written;
        // Nothing has been posted yet at this point, so a failure to write is settled here and the
        // request written afresh for as long as handle() asks for it. Any other outcome ends the
        // operation.
        while ((written = marshaler_->writeRequest()) < 0) {
            if (const int32_t handled = fail(written); handled != OB_SEND_AGAIN)
                return handled >= 0;
        }
        // The home session is told that the call is over before the reply is read, and so on
        // failures too. A bad status goes to fail(), and so does a good reply whose outcome `take`
        // couldn't bring in.
        const auto conclude = [&](int32_t status, OB_REQUEST* reply) {
            home_->callCompleted();
            status = marshaler_->readReply(status, reply);
            return status < 0 ? fail(status) : take() ? KX_OK : fail(KX_FAIL);
        };
        return ob_exchange(
                   ctx_, *request, [&] { return home_->postRequest(*request); }, conclude) >= 0;
    }
    bool send() {
        return send([] { return true; });
    }

    // Each call appends an argument, so an operation serves for one value; setItem makes a second
    // operation for its second attempt. Without a marshaler, or when the value can't be marshaled,
    // nothing is sent and the result is false.
    bool send_value(Given value) {
        const uint16_t group = ob_get_value_class_info(ctx_, &value.cell, value.enum_group).group;
        return marshaler_ &&
               ob_marshal(marshaler_->border(ctx_), value.cell, group,
                          &marshaler_->arguments.emplace_back().value) &&
               send();
    }
    int32_t store(const Given& value) { return outcome(send_value(value)); }
    bool can_set_item() const { return marshaler_ && marshaler_->canSetItem(); }
    int32_t call(uint32_t count, OBDATA* arguments, OBDATA* result);
    int32_t call_posted(uint32_t count, OBDATA* arguments);

    // The session's own error stands, if it has one.
    int32_t outcome(bool done) const {
        if (!done)
            ob_raise_refusal(ctx_, KX_FAIL, kind_, marshaler_ ? marshaler_->member_name : routine_);
        return done ? KX_OK : KX_FAIL;
    }

private:
    // With an exception pending the marshaler isn't asked: KX_FAIL ends the attempts, and the
    // exception remains the reason for the failure.
    int32_t handle(int32_t failure) {
        return ctx_->pending_exception ? KX_FAIL : marshaler_->handleFailure(failure);
    }
    void name_routine(const OB_OBJECT_REMOTE& proxy, const char16_t* name, const char16_t* action);
    bool marshal_arguments(const RT_ARGUMENTS& given, bool posted);
    bool wants_variables(const RT_ARGUMENTS& given) const;
    std::vector<OBDATA> open_arguments(const RT_ARGUMENTS& given) const;
    bool assign_back(const RT_ARGUMENTS& given);
    bool take_result(OBDATA* out);

    COB_THIS* const ctx_;
    const Counted<OB_IREMOTE_SESSION> home_;
    const OB_REQUEST_KIND kind_;
    const Counted<OB_IMARSHALING> marshaler_;
    // Held here besides the marshaler's copy, because outcome() needs a name for its message when
    // there is no marshaler.
    std::u16string routine_;
    // Set by by_slot for a routine that returns something. For a call by name it stays empty, as
    // no prototype has been looked up, and take_result then unmarshals without a declared type.
    OB_DECLARED returned_;
};

// --- Its life ----------------------------------------------------------------------------------------------

namespace {

// Null for a key that names no class. Both initialize and changeClass take null as a failure, so
// they need no test of the key.
OB_RUNTIME_CLASS* runtime_class(COB_THIS* ctx, OB_CLASS_KEY key) {
    return ob_names_class(ob_key_type(key))
               ? ob_get_runtime_class(ctx, ob_group_data(ctx, ob_key_group(key)), ob_key_type(key))
               : nullptr;
}

} // namespace

// own_session_ can be null here. The constructor can't report that, so initialize refuses such a
// proxy before it is entered anywhere.
OB_OBJECT_REMOTE::OB_OBJECT_REMOTE(COB_THIS* ctx, OB_IREMOTE_SESSION& home, uint32_t object_id)
    : OB_OBJECT_SYSTEM(ctx), own_session_(ob_get_local_session(ctx)), home_(&home), object_id_(object_id) {}

int32_t OB_OBJECT_REMOTE::create(COB_THIS* ctx, OB_REMOTE_REFERENCE& reference, OB_OBJECT** out) {
    OB_LOCAL_SESSION* own = ob_get_local_session(ctx);
    if (!own)
        return KX_FAIL;
    // An object that comes late, as with a posted call, has gone too. Whoever withdraws the others' proxies
    // either knows this way, or has begun before it was there.
    const Counted<OB_REMOTE_SESSION> home = own->getRemoteSession(*reference.session);
    *out = nullptr;
    // This is success with a null object, not a failure: a caller has to look at *out as well as
    // at the status.
    if (reference.session->hasWithdrawnObjects())
        return KX_OK;
    std::unique_ptr<OB_OBJECT_REMOTE> proxy(new OB_OBJECT_REMOTE(ctx, *home, reference.id));
    // Marks the proxy as one for an object of this process. With the other create it stays null,
    // and tell_home then sends a request for a release instead of relying on the reference.
    proxy->reference_ = &reference;
    proxy->class_name_ = reference.type.name();
    return initialize(std::move(proxy), reference.type.find(ctx), out);
}

int32_t OB_OBJECT_REMOTE::create(COB_THIS* ctx, OB_IREMOTE_SESSION& home, uint32_t object_id,
                                 std::u16string class_name, const std::u16string& as_class_name,
                                 OB_OBJECT** out) {
    std::unique_ptr<OB_OBJECT_REMOTE> proxy(new OB_OBJECT_REMOTE(ctx, home, object_id));
    // The lookup has to come before class_name is moved from. If this session doesn't know the
    // actual class, the proxy behaves as the class of as_class_name, while class_name_, and so
    // getClassName, still tells the actual one.
    const OB_CLASS_KEY actual = OB_FOREIGN_CLASS(class_name).findForProxy(ctx);
    proxy->class_name_ = std::move(class_name);
    return initialize(std::move(proxy),
                      actual != OB_NO_CLASS_KEY ? actual : OB_FOREIGN_CLASS(as_class_name).findForProxy(ctx),
                      out);
}

// Owns the proxy until the release at the end, so an early return deletes it. Both failures come
// before the proxy is entered anywhere. A step added after the entry in the instance list that can
// fail would have to take the proxy out again.
int32_t OB_OBJECT_REMOTE::initialize(std::unique_ptr<OB_OBJECT_REMOTE> proxy, OB_CLASS_KEY type,
                                     OB_OBJECT** out) {
    COB_THIS* ctx = proxy->session;
    const LogScope log(ctx, OB_LOG_INSTANCES, "OB_OBJECT_REMOTE::create");
    proxy->class_ = runtime_class(ctx, type);
    if (!proxy->class_ || !proxy->own_session_)
        return KX_FAIL;
    if (!ob_add_to_instance_list(ctx, proxy->class_->group, proxy.get()))
        return KX_OUT_OF_MEMORY;
    if (ob_activity_wanted(ctx, OB_ACTIVITY_CREATE))
        ob_activity_create(ctx, OB_ACTIVITY_ENTRY, type, proxy->serial);
    proxy->home_->addObject(proxy.get());
    // The second name is logged when the proxy goes by another class than the actual one;
    // otherwise it is left empty.
    const char16_t* seen_as = proxy->class_name_ == proxy->class_->name ? u"" : proxy->class_->name;
    kx_log(ctx, OB_LOG_CLASSES,
           u"In OB_OBJECT_REMOTE::initialize, Actual Class:     %s As Class:\t%s\n"
           u"%I                       Obinst id: %#08lX\n",
           proxy->class_name_.c_str(), seen_as, proxy->serial);
    if (ob_activity_wanted(ctx, OB_ACTIVITY_CREATE))
        ob_activity_create(ctx, OB_ACTIVITY_EXIT, type, proxy->serial);
    *out = proxy.release();
    return KX_OK;
}

int32_t OB_OBJECT_REMOTE::destroy(bool release, bool force) {
    // Telling the home can wait, and calls that come in meanwhile may destroy the proxy again. The
    // flag lets such a second call return at once with KX_OK, so deinitialize doesn't run twice.
    if (std::exchange(ending_, true))
        return KX_OK;
    home_->removeObject(this);
    bool ends = true;
    rt_nested(session, [&] {
        // The home is told even under force, which merely overrules its refusal. If the object
        // stays, the flag and the entry with the home session are put back, and the proxy can be
        // used and destroyed again later.
        ends = tell_home(release) || force;
        // This deletes the proxy, so no member may be touched from here on. The return value below
        // comes from a local variable for that reason.
        if (ends)
            return deinitialize();
        ending_ = false;
        home_->addObject(this);
    });
    return ends ? KX_OK : KX_FAIL;
}

// An object of this process is released with its reference. One that can't be reached any more is gone.
bool OB_OBJECT_REMOTE::tell_home(bool release) {
    if (release && reference_)
        return true;
    // A release is posted and not waited for, while a destroy waits, since the other side may
    // refuse it. A release that can't be posted raises no error, but the false result keeps the
    // proxy unless destroy was forced.
    Operation operation(*this, release ? OB_REQUEST_KIND::Release : OB_REQUEST_KIND::Destroy);
    const bool done = !operation.marshaler() || (release ? operation.post() : operation.send());
    if (!done && !release)
        ob_raise_refusal(session, KX_FAIL, OB_REQUEST_KIND::Destroy, u"destroy");
    return done;
}

void OB_OBJECT_REMOTE::deinitialize() {
    COB_THIS* ctx = session;
    const LogScope log(ctx, OB_LOG_INSTANCES, "OB_OBJECT_REMOTE::deinitialize");
    const OB_CLASS_KEY key = class_key();
    if (ob_activity_wanted(ctx, OB_ACTIVITY_DESTROY))
        ob_activity_destroy(ctx, OB_ACTIVITY_ENTRY, key, serial);
    kx_log(ctx, OB_LOG_CLASSES,
           u"In OB_OBJECT_REMOTE::deinitialize, Class:     %s\n%I                      Obinst id: %#08lX\n",
           class_name_.c_str(), serial);
    // Whatever may still point to the proxy is cleared while it exists: holders, the stack, the
    // instance list and the evaluation stack. The final activity event also reads its serial
    // number, so the deletion has to stay last.
    releaseHolders();
    ob_forget_rtinst_in_stack(ctx, this);
    ob_remove_from_instance_list(ctx, class_->group, this);
    ob_forget_in_eval_stack(ctx, this, {});
    // getFieldLvalue hands out the addresses of these copies, so the evaluation stack may hold
    // one. Each is forgotten there before its data is freed.
    for (auto& [field, copy] : copies_) {
        ob_forget_in_eval_stack(ctx, this, {&copy, 1});
        ot_free_out_node(ctx, &copy);
    }
    if (ob_activity_wanted(ctx, OB_ACTIVITY_DESTROY))
        ob_activity_destroy(ctx, OB_ACTIVITY_EXIT, key, serial);
    delete this;
}

// Objects that the kept copies refer to are reported here, as keep_copy takes them in with
// OB_HOLDER_TRACED. The home session is marked too, for it is needed as long as the proxy is.
void OB_OBJECT_REMOTE::markReferences() {
    home_->markUsed();
    for (const auto& [field, copy] : copies_)
        ob_mark_value_references(session, &copy);
}

// --- Its class ---------------------------------------------------------------------------------------------

int32_t OB_OBJECT_REMOTE::changeClass(const char16_t* class_name) {
    OB_RUNTIME_CLASS* type = runtime_class(session, OB_FOREIGN_CLASS(class_name).findForProxy(session));
    if (!type || type == class_)
        return type ? KX_OK : KX_FAIL;
    // The removal needs the group of the old class and the entry that of the new one, so class_
    // changes between the two. class_name_ stays as it was. An unknown class has already returned
    // KX_FAIL with nothing changed.
    ob_remove_from_instance_list(session, class_->group, this);
    class_ = type;
    return ob_add_to_instance_list(session, class_->group, this) ? KX_OK : KX_OUT_OF_MEMORY;
}

int32_t OB_OBJECT_REMOTE::getClassRef(OB_RUNTIME_CLASS** out) {
    *out = class_;
    return KX_OK;
}

int32_t OB_OBJECT_REMOTE::getClassName(const char16_t** out) {
    *out = class_name_.c_str();
    return KX_OK;
}

int32_t OB_OBJECT_REMOTE::getParent(OB_OBJECT** out) {
    *out = nullptr;
    return KX_OK;
}

// Counts the fields of the class that the proxy goes by in this session. If the actual class isn't
// known here, that can be fewer than the object has.
int32_t OB_OBJECT_REMOTE::getFieldCount(uint32_t* out) {
    *out = class_->field_count;
    return KX_OK;
}

int32_t OB_OBJECT_REMOTE::getBaseFieldCount(uint32_t* out) {
    const OB_TYPE_DESCRIPT* type = ob_declared_descriptor(class_->group, class_->handle);
    *out = type && type->class_decl ? type->class_decl->base_image_fields : 0u;
    return KX_OK;
}

// --- Fields ------------------------------------------------------------------------------------------------

// A failed reading that the error event has let pass brings no array, but a variable that takes this one is
// to keep its bounds.
static bool give_bounds(COB_THIS* ctx, const OB_CLASS_REF& type, uint32_t field, OBDATA* array) {
    const OB_ARRAYDEF* declared = ob_collect_fields(ctx, type, true)[field].array;
    if (!declared || !declared->is_bounded())
        return true;
    // Read before the array is freed, since the new one takes its element type from the old. With
    // bounds of 1 to 3 and 1 to 4, count is 12. The result is false if the new array couldn't be
    // made.
    const OB_CLASS_KEY element = array->array->element_type;
    const uint32_t count = ob_count_elements(declared->dimensions(), declared->bounds());
    ot_free_array(ctx, array);
    array->array = ot_array_create_bounded(ctx, count, element, declared->flags, declared->dimensions(),
                                           declared->bounds());
    return array->array;
}

// Like a field of an instance here, the copy has its declared class as the proxy's group knows it.
OBDATA* OB_OBJECT_REMOTE::keep_copy(OB_BORDER border, uint32_t field, const OB_MARSHALED& value) {
    // The collector walks over copies_ through markReferences, so it is held off while the old
    // copy is freed and the new one is still being filled.
    const CollectorPause pause(session);
    // Null for an index beyond the fields of the class known here. The value is then taken in as
    // it came, without a declared type.
    const OBDATA* declaration =
        class_->image && field < class_->field_count ? &class_->image[field] : nullptr;
    OB_DECLARED declared;
    if (declaration)
        declared = ob_declared_field(session, this, *declaration);
    // A field has one copy, which every further reading frees and fills again. What a caller has
    // taken from its old contents doesn't outlast that.
    OBDATA* copy = &copies_[field];
    ot_free_out_node(session, copy);
    if (uint16_t group; !ob_unmarshal(border, value, declared, copy, &group, OB_HOLDER_TRACED))
        return nullptr;
    if (declared.array && value.isNull() && !give_bounds(session, *class_, field, copy))
        return nullptr;
    if (ob_names_class(ob_key_type(declared.type)))
        copy->type = declaration->type;
    // Otherwise a routine that gets it by reference could only store values of its present type.
    if (declaration && ot_is_any(declaration))
        copy->declared = OB_DECLARED_ANY;
    return copy;
}

// A debugger looks at fields whenever it likes, so while one is attached they read as null, unless the
// application has shared objects.
int32_t OB_OBJECT_REMOTE::getFieldLvalue(uint32_t index, OBDATA** out) {
    COB_THIS* ctx = session;
    *out = nullptr;
    if (ctx->debugger && !ob_has_shared_directory(ctx)) {
        // An empty marshaled value makes the copy null, with the declared bounds if the field is a
        // bounded array. No request is sent, and an error goes into the unused record.
        SMI_ERROR unused;
        *out = keep_copy({ctx, &unused}, index, {});
        return *out != nullptr;
    }
    // The proxy may be destroyed during the wait. Then there is no copies_ to keep the value in,
    // and the reading fails. The result is 1 when *out has been set and 0 otherwise, which
    // getProperty uses as a condition.
    const WeakHolder alive = this;
    Operation operation(*this, OB_REQUEST_KIND::GetProperty, index);
    OB_IMARSHALING* read = operation.marshaler();
    operation.outcome(read && operation.send([&] {
        *out = alive ? keep_copy(read->border(ctx), index, read->result) : nullptr;
        return *out != nullptr;
    }));
    return *out != nullptr;
}

int32_t OB_OBJECT_REMOTE::getProperty(uint32_t index, OBDATA* out) {
    OBDATA* copy;
    *out = getFieldLvalue(index, &copy) ? *copy : ob_node(uint64_t{0}, OB_NULL, OB_VOID);
    // copy is null exactly when the reading failed, and the caller then has a null cell without a
    // type. Otherwise the cell's data still belongs to the kept copy, and lasts until the field is
    // read again or the proxy goes.
    return copy ? KX_OK : KX_FAIL;
}

// An assignment calls every moment a time, and gives an enumerated value by a handle of the script's own
// group. What the engine stores itself comes without a type. The field, or its item, knows what they are.
OB_OBJECT_REMOTE::Given OB_OBJECT_REMOTE::as_declared(uint32_t field, const OBDATA& value) const {
    Given given = {value};
    const uint16_t declared = field < class_->field_count ? class_->image[field].type : uint16_t{OB_VOID};
    // A value of type OB_TIME for a field declared OB_DATE is sent as OB_DATE; for a field
    // declared OB_TIME it stays as it is. An index beyond the known fields counts as OB_VOID, so
    // no moment or enumerated value is changed for it.
    const bool is_moment = value.type == OB_TIME && (declared == OB_DATE || declared == OB_DATETIME);
    const bool is_enumerated = ob_names_class(value.type) && !value.is_object() && ob_names_class(declared);
    if (!value.is_array() && (is_moment || is_enumerated || value.type == OB_VOID))
        given.cell.type = declared;
    // The declared type is a handle in the group of the proxy's class, so the value has to be
    // looked up there and not in the script's group.
    if (is_enumerated)
        given.enum_group = class_->group->id;
    return given;
}

// What comes without a type is handed over for good.
int32_t OB_OBJECT_REMOTE::setProperty(uint32_t index, OBDATA* value) {
    COB_THIS* ctx = session;
    const int32_t status =
        Operation(*this, OB_REQUEST_KIND::SetProperty, index).store(as_declared(index, *value));
    // Freed after the store, which reads it, and whether or not that succeeded. The value is then
    // zeroed so that the caller keeps no pointer to freed memory. ctx was fetched beforehand
    // because the proxy may be gone by now.
    if (value->type == OB_VOID) {
        if (value->is_array())
            ot_free_out_node(ctx, value);
        else if (value->storage() == OB_KIND_POINTER)
            ob_free_memory(ctx, value->data);
        value->value = 0;
    }
    return status;
}

// Where the transport can't, or the peer won't, the whole array is read and written back.
bool OB_OBJECT_REMOTE::setItem(uint32_t field, uint32_t item, OBDATA* value) {
    COB_THIS* ctx = session;
    const WeakHolder alive = this;
    // For one item of an array of 100 this sends a single value, the way below all 100. Any
    // failure other than a refused item is final, so the array isn't sent after an error of
    // another kind.
    if (Operation single(*this, OB_REQUEST_KIND::SetProperty, field); single.can_set_item()) {
        single.marshaler()->item = item;
        if (const bool is_set = single.send_value(as_declared(field, *value));
            is_set || !single.marshaler()->is_item_refused)
            return single.outcome(is_set) >= 0;
        if (!alive)
            return single.outcome(false) >= 0;
    }
    // Made before the array is read, while the proxy is sure to exist, so that a failure can still
    // be reported if the proxy goes meanwhile.
    Operation operation(*this, OB_REQUEST_KIND::SetProperty, field);
    OBDATA* element = ot_get_field_item_lv(ctx, this, field, item);
    // The proxy is looked at after the reading and once more after the assignment, because the
    // next line takes the whole array from its copies_.
    const bool is_set =
        element && alive && ot_set_lvalue(ctx, class_->group->id, element, value, false) && alive;
    return (is_set ? operation.store({copies_[field]}) : operation.outcome(false)) >= 0;
}

bool ob_can_refer_to(COB_THIS* ctx, const OB_REFPAK& variable, OB_OBJECT* object) {
    OB_GROUP* group;
    const uint16_t handle = ob_get_obinst_class(ctx, object, &group);
    // A variable whose type names no class takes any object. Otherwise the variable's class has to
    // be the object's own or an ancestor of it, each looked up in its own group.
    return !ob_names_class(variable.type) ||
           ob_is_an_ancestor(ctx, group, handle, ob_group_data(ctx, variable.group), variable.type, nullptr);
}

bool ob_is_remote_instance(OB_OBJECT* instance) {
    return dynamic_cast<OB_OBJECT_REMOTE*>(instance);
}

bool ob_get_remote_declaration(OB_OBJECT* instance, uint32_t field, OBDATA* out) {
    if (!ob_is_remote_instance(instance))
        return instance->getProperty(field, out) >= 0;
    OB_RUNTIME_CLASS* type;
    instance->getClassRef(&type);
    // For a proxy the answer comes from the class known here, without a request to the other
    // session. A field that this class lacks gives a null cell without a type, and false.
    const bool is_declared = type->image && field < type->field_count;
    *out = is_declared ? type->image[field] : ob_node(uint64_t{0}, OB_NULL, OB_VOID);
    return is_declared;
}

bool ob_stand_for_one_object(OB_OBJECT* a, OB_OBJECT* b) {
    // Two proxies are compared by session and object id. If either is null or an ordinary instance
    // the answer is false, even for the same pointer twice, so callers compare the pointers
    // themselves.
    const auto *one = dynamic_cast<OB_OBJECT_REMOTE*>(a), *other = dynamic_cast<OB_OBJECT_REMOTE*>(b);
    return one && other && &one->getSession() == &other->getSession() &&
           one->getObjectId() == other->getObjectId();
}

bool ob_store_remote_item(OB_OBJECT* proxy, uint32_t field, uint32_t item, OBDATA* value) {
    // The cast isn't checked: the caller must know that this is a proxy, as ob_is_remote_instance
    // tells.
    return static_cast<OB_OBJECT_REMOTE*>(proxy)->setItem(field, item, value);
}

// --- Calls -------------------------------------------------------------------------------------------------

namespace {

constexpr char16_t CALLING[] = u"Executing remote function";
constexpr char16_t POSTING[] = u"Executing POSTED remote function";

// Result sets and the objects of a request broker descend from that class too.
bool may_travel(COB_THIS* ctx, const OBDATA& argument) {
    // Plain values and null references pass. A real object passes if it is autoinstantiated or
    // descends from nonvisualobject; any other makes marshal_arguments raise an error before
    // anything is sent.
    if (!argument.is_object() || argument.is_null() || !argument.instance)
        return true;
    OB_GROUP* group;
    const uint16_t handle = ob_get_obinst_class(ctx, argument.instance, &group);
    return ob_is_rtinst_autoinstantiate(ctx, argument.instance) ||
           ob_is_an_ancestor(ctx, group, handle, ctx->sys_group, classes::nonvisualobject, nullptr);
}

RT_ARGUMENTS given_arguments(COB_THIS* ctx, uint32_t count, OBDATA* arguments) {
    // Null doesn't mean that there are no arguments, but that they lie on the evaluation stack.
    return arguments ? RT_ARGUMENTS{arguments, sizeof(OBDATA), count} : rt_stacked_arguments(ctx, count);
}

} // namespace

void OB_OBJECT_REMOTE::Operation::name_routine(const OB_OBJECT_REMOTE& proxy, const char16_t* name,
                                               const char16_t* action) {
    routine_ = name ? name : u"";
    if (marshaler_)
        marshaler_->member_name = routine_;
    ot_dbg_funccall(ctx_, action, proxy.class_->group, proxy.class_->handle, routine_.c_str());
}

auto OB_OBJECT_REMOTE::Operation::by_slot(OB_OBJECT_REMOTE& proxy, uint32_t vtable_id, const char16_t* action)
    -> Operation {
    Operation call(proxy, OB_REQUEST_KIND::Invoke, vtable_id);
    call.name_routine(proxy, ob_get_routine_name(call.ctx_, proxy.class_key(), vtable_id), action);
    // A copy, because the lookup gets the addresses of group and handle and may move them to the
    // ancestor that declares the routine. The return type and the signature's digest are then read
    // in that group.
    OB_CLASS_REF owner = *proxy.class_;
    const OB_PROTO_ENTRY* entry = ob_get_prototype(call.ctx_, &owner.group, &owner.handle, vtable_id);
    if (entry && entry->prototype->return_type != OB_VOID)
        call.returned_ = {ob_class_key(owner.group->id, entry->prototype->return_type)};
    // The slot number can stand for another routine in another version of the class, so the digest
    // of the signature goes with it for comparison.
    if (entry && call.may_differ()) {
        call.marshaler_->is_event = entry->prototype->is_event();
        call.marshaler_->member_digest = ob_signature_digest(owner.group, *entry->prototype);
    }
    return call;
}

auto OB_OBJECT_REMOTE::Operation::by_name(OB_OBJECT_REMOTE& proxy, uint32_t event, const char16_t* name,
                                          const char16_t* action) -> Operation {
    Operation call(proxy, OB_REQUEST_KIND::Invoke, OB_BY_NAME);
    call.name_routine(proxy, name, action);
    if (call.marshaler_)
        call.marshaler_->is_event = event;
    return call;
}

// Whether the routine of that name takes arguments by reference. A posted call brings it only their values,
// which it would refuse when nobody hears of it any more.
bool OB_OBJECT_REMOTE::Operation::wants_variables(const RT_ARGUMENTS& given) const {
    // The search runs on the class known here, with each argument described as a plain value. For
    // a routine with a reference parameter it fails with OB_REFERENCE_ARGUMENT, and the answer is
    // true. If a routine is found, or the search fails otherwise, it is false. Needs a marshaler.
    std::vector<OB_ACTUAL> values = rt_describe_arguments(ctx_, given);
    for (OB_ACTUAL& value : values)
        value.lvalue = false;
    const OB_CLASS_KEY type = marshaler_->object_class;
    OB_GROUP* group = ob_group_data(ctx_, ob_key_group(type));
    uint16_t handle = ob_key_type(type);
    RT_FOUND_ROUTINE found;
    return !rt_find_routine_for_args(ctx_, &group, &handle, routine_.c_str(), marshaler_->is_event,
                                     values.data(), given.count, &found) &&
           ob_search_failure(found.search.status) == OB_REFERENCE_ARGUMENT;
}

bool OB_OBJECT_REMOTE::Operation::marshal_arguments(const RT_ARGUMENTS& given, bool posted) {
    if (posted && marshaler_ && marshaler_->member == OB_BY_NAME && wants_variables(given)) {
        rt_error(ctx_, errors::reference_in_posted_call);
        return false;
    }
    for (uint32_t i = 0; marshaler_ && i < given.count; ++i) {
        OBDATA& argument = *rt_argument(given, i);
        auto& [value, by_reference] = marshaler_->arguments.emplace_back();
        // By name, all variables come as packets: the routine isn't known yet.
        const bool by_name = marshaler_->member == OB_BY_NAME;
        // In a waiting call a variable goes by reference. In a posted call by name it goes as a
        // plain value, and in a posted call by slot it is refused just below, since nothing would
        // come back to assign.
        by_reference = argument.is_packet() && !(posted && by_name);
        if (by_reference && posted) {
            rt_error(ctx_, errors::reference_in_posted_call);
            return false;
        }
        // The field of a proxy isn't fetched for this.
        const bool is_variable = by_name && argument.is_packet() && !ob_is_remote(*argument.packet);
        const OBDATA* passed = is_variable ? ot_packet_cell(ctx_, argument.packet) : &argument;
        if (passed && !may_travel(ctx_, *passed)) {
            rt_error(ctx_, errors::not_nonvisual);
            return false;
        }
        const OB_BORDER border = marshaler_->border(ctx_);
        if (!(argument.is_packet()
                  ? ob_marshal_variable(border, *argument.packet, &value)
                  : ob_marshal_passed(border, &argument, rt_argument_group(given, i), &value)))
            return false;
    }
    return bool(marshaler_);
}

bool OB_OBJECT_REMOTE::Operation::assign_back(const RT_ARGUMENTS& given) {
    // The marshaler's arguments stand in the same order as those given, one for one, so one index
    // serves both. The first failure ends the loop, and variables assigned before it keep their
    // new values.
    for (uint32_t i = 0; i < given.count; ++i) {
        if (!marshaler_->arguments[i].by_reference)
            continue;
        OB_REFPAK* variable = rt_argument(given, i)->packet;
        // A variable of type any isn't declared as an array even while it holds one, since it may
        // take back something else.
        const OB_DECLARED declared = {ob_class_key(variable->group, variable->type),
                                      variable->type != OB_ANY && variable->flags & OB_IS_ARRAY};
        ArrivedValue value(marshaler_->border(ctx_));
        if (!value.receive(marshaler_->arguments[i].value, declared) ||
            !ot_assign_ref_any(ctx_, variable, &value.cell))
            return false;
    }
    return true;
}

// As the result of a call that has just come back, or else into `out`.
bool OB_OBJECT_REMOTE::Operation::take_result(OBDATA* out) {
    OB_VALUE_SLOT slot;
    uint16_t group;
    if (!ob_unmarshal(marshaler_->border(ctx_), marshaler_->result, returned_, &slot.node, &group,
                      OB_HOLDER_WEAK)) {
        rtDataFree(ctx_, &slot.node);
        return false;
    }
    // The slot was filled as a weak holder of the object, but it is a local that soon goes. So its
    // reference is cleared without deleting the object, and the saved value then puts the bare
    // pointer back.
    const OBDATA value = slot.node;
    if (value.is_object())
        ob_clear_instance_ref_no_del(ctx_, &slot.node.instance);
    slot.node = value;
    if (out) {
        *out = value;
        return true;
    }
    if (!ob_set_curr_rtinst_and_return(ctx_, nullptr)) {
        rtDataFree(ctx_, &slot.node);
        return false;
    }
    ot_set_return_from_slot(ctx_, &slot, group);
    ob_unset_curr_rtinst_and_return(ctx_);
    return true;
}

// The arguments of an open member one by one, if some are passed by reference; else there are none.
std::vector<OBDATA> OB_OBJECT_REMOTE::Operation::open_arguments(const RT_ARGUMENTS& given) const {
    // A call in list form has exactly three arguments: the name, the count and the list. Anything
    // else returns nothing, and `call` then marshals the arguments as given.
    if (!marshaler_ || given.count != OB_OPEN_MEMBER_HEAD + 1 ||
        !ob_is_open_member_call(ctx_, marshaler_->object_class, *marshaler_))
        return {};
    const OB_NARRAY* list = rt_argument(given, OB_OPEN_MEMBER_HEAD)->array;
    // For a call with variable a by reference and the value 5, the list holds two cells, and the
    // result is four: name, 2, a, 5. Had 5 been passed alone, the result would be empty and the
    // list would travel whole.
    std::vector<OBDATA> cells = {*rt_argument(given, 0), *rt_argument(given, 1)};
    bool has_reference = false;
    for (uint32_t i = 0; list && i < list->used(); ++i) {
        cells.push_back(*ob_narray_cell(list, i));
        if (cells.back().is_packet())
            has_reference = true;
        else
            cells.back().flags |= OB_REF_READONLY; // The list keeps its data.
    }
    return has_reference ? cells : std::vector<OBDATA>();
}

int32_t OB_OBJECT_REMOTE::Operation::call(uint32_t count, OBDATA* arguments, OBDATA* result) {
    const RT_ARGUMENTS taken = given_arguments(ctx_, count, arguments);
    std::vector<OBDATA> open = open_arguments(taken);
    // The cells in `open` borrow their data from the list in `taken`, so it is `taken` that gets
    // dropped below, once the marshaling is over.
    const RT_ARGUMENTS given =
        open.empty() ? taken : RT_ARGUMENTS{open.data(), sizeof(OBDATA), static_cast<uint32_t>(open.size())};
    // Stands if the nested work ends before it has set a status.
    int32_t status = KX_FAIL;
    rt_nested(ctx_, [&] {
        OuterException outer(ctx_);
        const bool marshaled = marshal_arguments(given, false);
        ob_drop_arguments(ctx_, taken);
        status = outcome(marshaled && send([&] {
                             // Objects that have just arrived may not be held by anything until
                             // they are assigned, so no collection may run in between. The
                             // variables come first, and if one can't be assigned the result isn't
                             // taken.
                             const CollectorPause pause(ctx_);
                             return assign_back(given) && take_result(result);
                         }));
        outer.restore();
    });
    return status;
}

int32_t OB_OBJECT_REMOTE::Operation::call_posted(uint32_t count, OBDATA* arguments) {
    const RT_ARGUMENTS given = given_arguments(ctx_, count, arguments);
    int32_t status = KX_FAIL;
    rt_nested(ctx_, [&] {
        const bool marshaled = marshal_arguments(given, true);
        // The arguments are dropped even if marshaling failed. The request doesn't need them, as
        // it has its own form of them in the marshaler.
        ob_drop_arguments(ctx_, given);
        status = outcome(marshaled && post_call());
    });
    if (status >= 0)
        rt_skip_call(ctx_, OB_VOID);
    return status;
}

// The class passed in is ignored here and in the three methods below: the proxy's own class
// decides. The temporary Operation lives to the end of the statement, so the call can finish even
// if the proxy is destroyed during the wait.
int32_t OB_OBJECT_REMOTE::invokeStatic(OB_RUNTIME_CLASS*, uint32_t vtable_id, uint32_t count,
                                       OBDATA* arguments, OBDATA* result) {
    return Operation::by_slot(*this, vtable_id, CALLING).call(count, arguments, result);
}

int32_t OB_OBJECT_REMOTE::invokeDynamic(OB_RUNTIME_CLASS*, uint32_t event, const char16_t* name,
                                        uint32_t count, OBDATA* arguments, OBDATA* result) {
    return Operation::by_name(*this, event, name, CALLING).call(count, arguments, result);
}

int32_t OB_OBJECT_REMOTE::invokeStaticAsync(OB_RUNTIME_CLASS*, uint32_t vtable_id, uint32_t count,
                                            OBDATA* arguments) {
    return Operation::by_slot(*this, vtable_id, POSTING).call_posted(count, arguments);
}

int32_t OB_OBJECT_REMOTE::invokeDynamicAsync(OB_RUNTIME_CLASS*, uint32_t event, const char16_t* name,
                                             uint32_t count, OBDATA* arguments) {
    return Operation::by_name(*this, event, name, POSTING).call_posted(count, arguments);
}
