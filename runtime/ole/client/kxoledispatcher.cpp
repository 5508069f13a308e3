/*
 * Connects a dispatcher to a component object and resolves member names on it. The opening methods
 * turn a class name, file or host into an object, and a successful one ends in connect, which
 * clears the old connection before it stores the identity and dispatch pointers together.
 * LookupName then serves ids and parameter types from a cache, asking the server through
 * GetIDsOfNames for names it doesn't know. Clear drops the pointers but keeps the cache, and
 * check_members decides at the next lookup whether the cache fits the new object.
 */
#include "ole/client/kxoledispatcher.h"

#include "classes/queries/obclassinfo.h"
#include "com/com_hosting.h"
#include "com/com_running.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "ole/client/kxolebrowse.h"
#include "ole/floor/kxoledata.h"
#include "ole/floor/kxoleservices.h"
#include "shr/services/shr_service.h"
#include "shr/text/shr_text.h"

namespace {

constexpr uint32_t ON_THIS_MACHINE = CLSCTX_INPROC_SERVER | CLSCTX_LOCAL_SERVER;

// A registered program id wins over both written forms of a class id. Without the prefix the text
// goes to the parser as it stands. With it, the 36 characters that follow are put in braces,
// making 38, and whatever comes after them is ignored.
std::optional<KX_GUID> class_named(std::u16string_view name) {
    constexpr std::u16string_view PREFIX = u"clsid:";
    constexpr size_t ID_LENGTH = 36;
    if (const std::optional<KX_GUID> registered = com_class_of_prog_id(name))
        return registered;
    if (!shr_names_equal(name.substr(0, PREFIX.size()), PREFIX))
        return com_guid_from_text(name);
    return com_guid_from_text(u'{' + std::u16string(name.substr(PREFIX.size(), ID_LENGTH)) + u'}');
}

template <class Context>
int32_t create_in(Context& context, const KX_GUID& class_id, Counted<KX_UNKNOWN>* out) {
    void** place = com_receive(*out);
    const int32_t result = com_guarded([&] { return context.CreateInstance(class_id, IID_IUnknown, place); });
    return result < 0 ? roi::new_not_created : 0;
}

// A name that can't be parsed gives bad_file_name, while one that parses but leads to no object
// gives cannot_bind.
int32_t open_file(std::u16string_view name, Counted<KX_UNKNOWN>* out) {
    ComMoniker moniker;
    if (ComMoniker::parse(name, &moniker) < 0)
        return roi::bad_file_name;
    return moniker.bind(IID_IUnknown, com_receive(*out)) < 0 ? roi::cannot_bind : 0;
}

// The object is created empty and then told to load the file. When a later step fails, out may
// already hold the object, so callers must go by the code and not by the pointer.
int32_t load_file(const KX_GUID& class_id, const std::u16string& name, Counted<KX_UNKNOWN>* out) {
    if (com_create(class_id, nullptr, ON_THIS_MACHINE, IID_IUnknown, com_receive(*out)) < 0)
        return roi::open_not_created;
    const auto file = com_query<IPersistFile>(out->get());
    if (!file)
        return roi::no_file_support;
    return com_guarded([&] { return file->Load(name.c_str(), 0); }) < 0 ? roi::load_failed : 0;
}

// A server that crashes at its end harms nobody.
void release_guarded(KX_UNKNOWN* object) {
    std::ignore = com_guarded([&] { return object->Release(); });
}

} // namespace

// --- Connecting --------------------------------------------------------------------------------------------

void KXOLEDISPATCHER::Clear() {
    // This makes a repeated or nested Clear harmless, and keeps KXOLE_RemoveActiveObject paired
    // with the one KXOLE_AddActiveObject in connect.
    if (!dispatch_)
        return;
    const KXOLE_KEPT_BINDING binding;
    // The members themselves stay, since the next object may be of the same type. The next
    // LookupName checks that.
    are_members_checked_ = false;
    KXOLE_RemoveActiveObject();
    // Both pointers are detached before the first release, because the list is built before the
    // loop runs. A release that comes back to this dispatcher thus finds it disconnected, and
    // Clear returns at once.
    for (KX_UNKNOWN* object : {static_cast<KX_UNKNOWN*>(dispatch_.detach()), identity_.detach()})
        release_guarded(object);
}

// The arguments are held by value, so they keep their references while Clear lets the old
// connection go, even when old and new are the same object. If either is missing, the failure code
// is returned and the dispatcher stays disconnected.
int32_t KXOLEDISPATCHER::connect(Counted<KX_UNKNOWN> identity, Counted<IDispatch> object, int32_t failure) {
    Clear();
    if (!identity || !object)
        return failure;
    identity_ = std::move(identity);
    dispatch_ = std::move(object);
    // Only an object that answers to KXOLEINBOUND counts as a script's instance. description()
    // then gives no type for it.
    is_own_ = static_cast<bool>(com_query<KXOLEINBOUND>(dispatch_.get()));
    KXOLE_AddActiveObject();
    return 0;
}

int32_t KXOLEDISPATCHER::connect(const Counted<KX_UNKNOWN>& identity, int32_t failure) {
    return connect(identity, com_query<IDispatch>(identity.get()), failure);
}

// A null object, or one that gives no IUnknown, leaves identity empty. connect then still clears
// the old connection and answers no_identity, so the query's own result isn't needed.
int32_t KXOLEDISPATCHER::Assign(IDispatch* object) {
    Counted<KX_UNKNOWN> identity;
    void** place = com_receive(identity);
    if (object)
        std::ignore = com_guarded([&] { return object->QueryInterface(IID_IUnknown, place); });
    return connect(std::move(identity), object, roi::no_identity);
}

bool KXOLEDISPATCHER::is_transactional() const {
    return owner_ && ob_get_obinst_system_class(ctx_, owner_.get()) == classes::oletxnobject;
}

// There are three ways, tried in order: the object context of a transaction server, plain creation
// for an owner that isn't transactional, and the owner's own transaction context. If the server
// offers no IObjectContext, the other two still apply.
int32_t KXOLEDISPATCHER::create(const KX_GUID& class_id, Counted<KX_UNKNOWN>* out) {
    if (KXROI_HostKind() == KXROI_HOST::TransactionServer) {
        KX_UNKNOWN* offered = shr_get_component_service(SHR_SERVICE_STATE)->object_context();
        if (const auto context = com_query<IObjectContext>(offered))
            return create_in(*context, class_id, out);
    }
    if (!is_transactional()) {
        const int32_t result =
            com_create(class_id, nullptr, ON_THIS_MACHINE, IID_IUnknown, com_receive(*out));
        return result < 0 ? roi::new_not_created : 0;
    }
    constexpr uint32_t FIELD = fields::oletxnobject::transactioncontext;
    auto* context = reinterpret_cast<ITransactionContextEx*>(ob_get_longptr_field(ctx_, owner_.get(), FIELD));
    // The context is created at the first use and kept in the owner's field, so that later objects
    // of the same owner are created in the same context.
    if (!context) {
        if (com_create(ITransactionContextEx::CLASS, nullptr, CLSCTX_INPROC_SERVER | CLSCTX_INPROC_HANDLER,
                       ITransactionContextEx::IID, reinterpret_cast<void**>(&context)) < 0)
            return roi::no_transaction_context;
        ob_set_longptr_field(ctx_, owner_.get(), FIELD, reinterpret_cast<uintptr_t>(context));
    }
    return create_in(*Counted(context), class_id, out);
}

int32_t KXOLEDISPATCHER::OpenNew(std::u16string_view class_name) {
    // This stands before Clear, so a refused request leaves the control's connection as it was.
    if (GetControl())
        return roi::attached_to_control;
    const KXOLE_KEPT_BINDING binding;
    Clear();
    const std::optional<KX_GUID> class_id = class_named(class_name);
    Counted<KX_UNKNOWN> object;
    const int32_t code = class_id ? create(*class_id, &object) : roi::new_class_not_found;
    // The object is connected only when creation gave 0. Otherwise the local pointer lets it go
    // and the dispatcher stays cleared.
    return code ? code : connect(object, roi::new_not_dispatchable);
}

int32_t KXOLEDISPATCHER::Open(const KXROI_CONNECTINFO& request) {
    if (GetControl())
        return roi::attached_to_control;
    const KXOLE_KEPT_BINDING binding;
    Clear();
    // The test follows Clear, so a transactional owner loses its old connection even though the
    // request is refused.
    if (is_transactional())
        return roi::not_for_transactions;
    const std::optional<KX_GUID> class_id = class_named(request.class_name);
    // An empty class name is allowed, as the file alone may lead to the object. A name that is
    // given but not found is an error.
    if (!class_id && !request.class_name.empty())
        return roi::open_class_not_found;

    Counted<KX_UNKNOWN> object;
    // This code stands when neither a file nor a class is given. A file with a class is loaded
    // into a new object, a file alone is bound by its name, and a class alone must already be
    // running.
    int32_t code = roi::open_not_created;
    if (!request.file.empty())
        code = class_id ? load_file(*class_id, std::u16string(request.file), &object)
                        : open_file(request.file, &object);
    else if (class_id)
        code = com_running_object(*class_id, &object) < 0 ? roi::not_running : 0;
    return code ? code : connect(object, roi::open_not_dispatchable);
}

// The failure code also tells which operation is asking: OpenRemote passes not_running and
// OpenNewRemote passes new_not_created.
template <class Activate>
int32_t KXOLEDISPATCHER::connect_remotely(int32_t failure, const Activate& activate) {
    const KXOLE_KEPT_BINDING binding;
    ComWantedInterface wanted[] = {{&IID_IUnknown}, {&IDispatch::IID}};
    const int32_t result = com_guarded([&] { return activate(std::span(wanted)); });
    // Both pointers are adopted before the result is looked at, so an interface that came with a
    // partial answer is released on every path. The order must match wanted, as the cast below
    // relies on the second entry being IDispatch.
    auto identity = Counted<KX_UNKNOWN>::adopt(wanted[0].object);
    auto object = Counted<IDispatch>::adopt(static_cast<IDispatch*>(wanted[1].object));
    switch (result) {
    case S_OK: return connect(std::move(identity), std::move(object), roi::interfaces_missing);
    // This is a success code, though at least one of the two interfaces is missing, so a test for
    // negative results would let it through.
    case CO_S_NOTALLINTERFACES: return roi::interfaces_missing;
    case E_ACCESSDENIED: return roi::remote_denied;
    case RPC_S_SERVER_UNAVAILABLE: return roi::host_unavailable;
    // A file that can't be opened becomes cannot_bind for OpenRemote, and stays new_not_created
    // for OpenNewRemote.
    case MK_E_CANTOPENFILE: return failure == roi::not_running ? roi::cannot_bind : failure;
    default: return failure;
    }
}

int32_t KXOLEDISPATCHER::OpenNewRemote(const KXROI_CONNECTINFO& request) {
    const ComRemoteActivation& remote = com_remote_activation();
    if (!remote.create)
        return roi::no_remote_activation;
    if (is_transactional())
        return roi::not_for_transactions;
    if (GetControl())
        return roi::attached_to_control;
    if (request.host.empty())
        return roi::no_host;
    // The checks above leave an existing connection alone. From here on it is gone, even if the
    // class isn't found.
    Clear();
    const std::optional<KX_GUID> class_id = class_named(request.class_name);
    if (!class_id)
        return roi::new_class_not_found;
    // The activation takes text that ends in a null, which a view doesn't promise, so the host is
    // copied.
    const std::u16string host(request.host);
    return connect_remotely(roi::new_not_created, [&](std::span<ComWantedInterface> wanted) {
        return remote.create(host.c_str(), *class_id, wanted);
    });
}

int32_t KXOLEDISPATCHER::OpenRemote(const KXROI_CONNECTINFO& request) {
    const ComRemoteActivation& remote = com_remote_activation();
    if (!remote.create || !remote.open)
        return roi::no_remote_activation;
    if (is_transactional())
        return roi::not_for_transactions;
    if (GetControl())
        return roi::attached_to_control;
    if (request.file.empty())
        return roi::bad_file_name;
    if (request.host.empty())
        return roi::no_host;
    Clear();
    const std::optional<KX_GUID> class_id = class_named(request.class_name);
    if (!class_id && !request.class_name.empty())
        return roi::open_class_not_found;
    const std::u16string host(request.host), file(request.file);
    return connect_remotely(roi::not_running, [&](std::span<ComWantedInterface> wanted) {
        // A null class leaves the choice of the class to the file.
        return remote.open(host.c_str(), class_id ? &*class_id : nullptr, file.c_str(), wanted);
    });
}

// --- Members -----------------------------------------------------------------------------------------------

size_t KXOLEDISPATCHER::NameRules::operator()(std::u16string_view name) const {
    size_t hash = 0;
    for (const char16_t unit : name)
        hash = hash * 31 + shr_lower_ascii(unit);
    return hash;
}

bool KXOLEDISPATCHER::NameRules::operator()(std::u16string_view a, std::u16string_view b) const {
    return shr_names_equal(a, b);
}

static Counted<ITypeInfo> type_of(IDispatch* object, uint32_t locale) {
    ITypeInfo* type = nullptr;
    if (!object || com_guarded([&] { return object->GetTypeInfo(0, locale, &type); }) < 0)
        return nullptr;
    return Counted<ITypeInfo>::adopt(type);
}

Counted<ITypeInfo> KXOLEDISPATCHER::description() const {
    return is_own_ ? nullptr : type_of(dispatch_.get(), locale_);
}

// It is null when the type doesn't describe such a function.
static std::shared_ptr<std::vector<KXOLE_PARAMETER>> KXOLE_EnumTypeInfo(ITypeInfo& type, int32_t id,
                                                                        uint16_t invoke) {
    uint32_t index;
    const ComFunction* function;
    if (type.GetFuncIndexOfMemId(id, invoke, &index) < 0 || type.GetFuncDesc(index, &function) < 0)
        return nullptr;
    auto parameters = std::make_shared<std::vector<KXOLE_PARAMETER>>();
    for (const auto& [declared, flags] : function->params) {
        // A pointer is described by what it points to. Both a VT_PTR to VT_I4 and a VT_I4 with
        // VT_BYREF become plain VT_I4 with the flag set. An output parameter sets the flag too.
        const bool is_pointer = declared.type == VT_PTR && declared.to;
        parameters->push_back(
            {static_cast<uint16_t>(is_pointer ? declared.to->type : declared.type & ~VT_BYREF),
             is_pointer || declared.type & VT_BYREF || flags & PARAMFLAG_FOUT});
    }
    return parameters;
}

// An object that tells no type may be of any.
void KXOLEDISPATCHER::check_members() {
    ComTypeAttributes attributes;
    const Counted<ITypeInfo> type = description();
    const bool is_told = type && type->GetTypeAttr(&attributes) >= 0 && attributes.guid != IID_NULL;
    // The cache survives only when the new object tells the same type id as the last one. An empty
    // members_type_ equals no id, so the cache is also cleared after an object that told none.
    if (!is_told || members_type_ != attributes.guid)
        members_.clear();
    members_type_ = is_told ? std::optional(attributes.guid) : std::nullopt;
    are_members_checked_ = true;
}

int32_t KXOLEDISPATCHER::GetIDsOfNames(const char16_t* name, int32_t* id) {
    constexpr uint32_t NEUTRAL = 0, ENGLISH = 9;
    const auto ask = [&](uint32_t locale) {
        // The copy keeps the object alive if the connection is cleared during the call.
        const Counted object = dispatch_;
        return object ? com_guarded([&] { return object->GetIDsOfNames(IID_NULL, &name, 1, locale, id); })
                      : OLE_E_NOTRUNNING;
    };
    int32_t result = ask(locale_);
    // A control can restore a lost connection: Connection() has it update the dispatcher, and the
    // name is asked for once more.
    if ((result == RPC_E_FAULT || result == OLE_E_NOTRUNNING) && GetControl()) {
        Clear();
        if (Connection())
            result = ask(locale_);
    }
    // After a failure the other locales are tried in turn. The first that works stays in locale_,
    // so later lookups and type descriptions start with it, and the rest of the loop does nothing.
    for (const uint32_t locale : {COM_SYSTEM_LOCALE, NEUTRAL, ENGLISH}) {
        if (result < 0 && locale != locale_ && (result = ask(locale)) >= 0)
            locale_ = locale;
    }
    return result;
}

int32_t KXOLEDISPATCHER::LookupName(const char16_t* name, Member* out) {
    if (!are_members_checked_)
        check_members();
    if (const auto known = members_.find(std::u16string_view(name)); known != members_.end()) {
        *out = known->second;
        return S_OK;
    }
    if (const int32_t result = GetIDsOfNames(name, &out->id); result < 0)
        return result;
    if (const Counted<ITypeInfo> type = description()) {
        out->parameters = KXOLE_EnumTypeInfo(*type, out->id, DISPATCH_METHOD);
        const auto setter = KXOLE_EnumTypeInfo(*type, out->id, DISPATCH_PROPERTYPUT);
        // The value to be set is the last parameter of a setter, after any indexes. With an index
        // of VT_I4 and a value of VT_BSTR, the property takes VT_BSTR.
        if (setter && !setter->empty())
            out->property_type = setter->back().type;
    }
    // Only names that were found are kept, so a failed one is asked for again next time.
    members_.emplace(name, *out);
    return S_OK;
}

int32_t KXOLEDISPATCHER::EnumMethods(const KXROI_LISTBOXINFO& request) {
    if (!dispatch_)
        return roi::nothing_to_list;
    if (!request.list)
        return roi::no_list_box;
    // This goes past description(), so a script's own instance can be listed too. An object
    // without type information adds nothing, and the answer is still 0.
    if (const Counted<ITypeInfo> type = type_of(dispatch_.get(), COM_SYSTEM_LOCALE))
        KXOLE_ListMembers(*type, request);
    return 0;
}
