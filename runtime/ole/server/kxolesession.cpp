/*
 * Implements the session object through which a client sets up a runtime, creates script objects
 * in it and generates registration files. Calls from the client go through the MEMBERS table to
 * small functions that unpack the arguments and turn to the session. The runtime starts on first
 * need and takes the library list and the kind of code as they stand at that moment, so they have
 * to be set before the first object is made. Script errors travel by way of the thread's pending
 * error: the callback stores the number, and KXOLE_CLIENT_CALL::end turns it into the status that
 * the client gets.
 */
#include "ole/server/kxolesession.h"

#include "classes/instances/obcreate.h"
#include "host/descriptors/fntask.h"
#include "host/requests/obrequest.h"
#include "host/run/kxproduct.h"
#include "host/run/obicontext.h"
#include "numbers/texts.h"
#include "ole/floor/kxoledata.h"
#include "ole/floor/kxoleservices.h"
#include "ole/floor/kxtxncontext.h"
#include "ole/server/kxolegenerate.h"
#include "ole/server/kxoleinbound.h"
#include "os/os_module.h"
#include "shr/text/shr_text.h"

#include <ranges>

// --- Errors ------------------------------------------------------------------------------------------------

static std::optional<uint16_t> exchange_error(std::optional<uint16_t> error) {
    // Returns the error that was pending and puts the given one in its place. Without an
    // application there is nowhere to keep it, so the new one is dropped.
    KXOLEAPPLICATIONDATA* data = KXOLE_GetApplicationData();
    return data ? std::exchange(data->pending_error, error) : std::nullopt;
}

// The error of an enclosing call is taken out and kept here, so that a nested call starts with
// none and does not report one that isn't its own.
KXOLE_CLIENT_CALL::KXOLE_CLIENT_CALL(COB_THIS* ctx) : ctx_(ctx), outer_error_(exchange_error({})) {
    rt_host_call_begin(ctx, &frame_, RT_ERRORS_TO_HOST);
}

static std::u16string describe(const RT_ERROR_STRUCT& error) {
    constexpr size_t LONGEST = 511;
    std::u16string text;
    for (const std::u16string& part : {error.text, shr_format(u"%d", error.number), error.object_name,
                                       error.class_name, error.routine_name, shr_format(u"%d", error.line)}) {
        if (!part.empty())
            text += (text.empty() ? u"" : u" : ") + part;
    }
    return text.substr(0, LONGEST);
}

static void tell_client(const std::u16string& description) {
    const ComError error = {.source = kx_message(texts::ole_error_source),
                            .description = description,
                            .interface = IDispatch::IID};
    // The description is left as COM error information on the thread, where a client looks for it
    // after a failed call.
    com_set_error(com_make_error(error).get());
}

void KXOLE_SessionErrorCallback(const RT_ERROR_STRUCT* error, uint32_t* show, uint32_t* action) {
    constexpr uint16_t NUMBER_BITS = 0xFFF;
    *show = 0;
    *action = RT_GO_ON;
    // Only the low 12 bits are kept, which bounds what end can add to its base: 4098 (0x1002) is
    // stored as 2. An error that comes without a record counts as number 1.
    exchange_error(error ? error->number & NUMBER_BITS : 1);
    tell_client(error ? describe(*error) : kx_message(texts::ole_unidentified_error));
}

int32_t KXOLE_CLIENT_CALL::end(int32_t result) {
    constexpr int32_t SCRIPT_ERROR_0 = int32_t(0x80040200);
    // Otherwise the exception would be lost and the client would see success.
    if (ctx_->pending_exception && result >= 0 && !KXOLE_GetApplicationData())
        result = E_FAIL; // A thread without an application has no place for the number.
    rt_host_call_end(ctx_, &frame_);
    // One step takes this call's error and puts the enclosing call's back.
    const std::optional<uint16_t> error = exchange_error(outer_error_);
    // A result that has already failed keeps its own code. Otherwise error 2 becomes 0x80040202.
    return result >= 0 && error ? SCRIPT_ERROR_0 + *error : result;
}

// --- Members -----------------------------------------------------------------------------------------------

namespace {

using Session = KXOLEKORVEXSESSION;

std::u16string text_of(const ComVariant& argument) {
    return std::u16string(com_text_view(argument.text));
}

int32_t tell(const ComVariant& owned, ComVariant* result) {
    *result = owned;
    return S_OK;
}

// An argument that points nowhere is passed over.
int32_t fill(ComVariant* arguments, std::initializer_list<ComVariant> values) {
    // Values are matched to arguments by position, so their order has to be that of the parameters
    // in MEMBERS. A value that can't be stored does not fail the call.
    for (const ComVariant& value : values)
        std::ignore = com_variant_store(*arguments++, value);
    return S_OK;
}

int32_t PutLibraryList(void* self, ComVariant* in, ComVariant*) {
    // A runtime that is already running keeps the libraries it was started with, although
    // GetLibraryList tells the new list from now on.
    Session::of(self).library_list = text_of(in[0]);
    return S_OK;
}

int32_t GetLibraryList(void* self, ComVariant*, ComVariant* result) {
    return tell(com_variant(Session::of(self).library_list), result);
}

int32_t PutMachineCode(void* self, ComVariant* in, ComVariant*) {
    Session::of(self).is_machine_code = in[0].i4;
    return S_OK;
}

int32_t GetMachineCode(void* self, ComVariant*, ComVariant* result) {
    return tell(com_variant(int32_t{Session::of(self).is_machine_code}), result);
}

int32_t CreateObject(void* self, ComVariant* in, ComVariant* result) {
    Counted<IDispatch> object;
    // The status can be S_OK with no object, as when the runtime does not start, so a client has
    // to test the object as well.
    const int32_t status = Session::of(self).CreateObject(text_of(in[0]), IID_NULL, &object);
    *result = com_variant(object.get());
    return status;
}

int32_t GenerateGUID(void*, ComVariant* in, ComVariant* result) {
    constexpr int32_t NOT_MADE = -3;
    const std::optional<KX_GUID> id = com_new_guid();
    // The ComValue owns the new text while fill stores it in the client's argument.
    if (id)
        fill(in, {ComValue(com_variant(com_guid_text(*id)))});
    // Failure is told in the method's own result, -3 in place of 0; the call as such succeeds.
    return tell(com_variant(id ? 0 : NOT_MADE), result);
}

int32_t GenerateRegFile(void* self, ComVariant* in, ComVariant* result) {
    const KXOLE_REGISTRATION request = {text_of(in[0]), text_of(in[1]), text_of(in[2]), in[3].i2,
                                        in[4].i2,       text_of(in[5]), text_of(in[6])};
    return tell(com_variant(KXOLE_GenerateRegFile(Session::of(self), request)), result);
}

int32_t GenerateTypeLib(void* self, ComVariant* in, ComVariant* result) {
    // The common part comes first, so the indexes are out of step with the call: Locale (3) and
    // the arguments from HelpContext (7) to LibraryFile (10) follow it, while RegistrationFile
    // (11) belongs to it.
    const KXOLE_TYPE_REGISTRATION request = {
        {text_of(in[0]), text_of(in[1]), text_of(in[2]), in[4].i2, in[5].i2, text_of(in[6]), text_of(in[11])},
        in[3].ui4,
        in[7].ui4,
        text_of(in[8]),
        text_of(in[9]),
        text_of(in[10])};
    return tell(com_variant(KXOLE_GenerateTypeLib(Session::of(self), request)), result);
}

int32_t GetVersion(void*, ComVariant* in, ComVariant*) {
    // Dividing by 10.0 keeps the fraction: major 3 and minor 5 would be told as 3.5.
    return fill(in, {com_variant(KX_MAJOR_VERSION + KX_MINOR_VERSION / 10.0)});
}

int32_t GetVersionInfo(void*, ComVariant* in, ComVariant*) {
    return fill(in,
                {com_variant(KX_MAJOR_VERSION), com_variant(KX_MINOR_VERSION), com_variant(KX_FIXES_VERSION),
                 com_variant(KX_BUILD_NUMBER), com_variant(KX_BUILD_VARIANT)});
}

// The client passes the address of a 32-bit number, which GetVersionInfo fills.
constexpr uint16_t OUT_NUMBER = VT_BYREF | VT_I4;
// clang-format off
const ComMember MEMBERS[] = {
    {1, u"LibraryList", DISPATCH_PROPERTYPUT, VT_VOID, {{u"libraries", VT_BSTR}}, PutLibraryList},
    {1, u"LibraryList", DISPATCH_PROPERTYGET, VT_BSTR, {}, GetLibraryList},
    {2, u"MachineCode", DISPATCH_PROPERTYPUT, VT_VOID, {{u"flag", VT_I4}}, PutMachineCode},
    {2, u"MachineCode", DISPATCH_PROPERTYGET, VT_I4, {}, GetMachineCode},
    {3, u"CreateObject", DISPATCH_METHOD, VT_DISPATCH, {{u"ClassName", VT_BSTR}}, CreateObject},
    {4, u"GenerateGUID", DISPATCH_METHOD, VT_I4, {{u"Guid", VT_BYREF | VT_BSTR}}, GenerateGUID},
    {5, u"GenerateRegFile", DISPATCH_METHOD, VT_I4,
     {{u"ClassId", VT_BSTR}, {u"ClassName", VT_BSTR}, {u"ProgId", VT_BSTR}, {u"Major", VT_I2}, {u"Minor", VT_I2},
      {u"Description", VT_BSTR}, {u"File", VT_BSTR}},
     GenerateRegFile},
    {6, u"GenerateTypeLib", DISPATCH_METHOD, VT_I4,
     {{u"ClassId", VT_BSTR}, {u"ClassName", VT_BSTR}, {u"ProgId", VT_BSTR}, {u"Locale", VT_I4}, {u"Major", VT_I2},
      {u"Minor", VT_I2}, {u"Description", VT_BSTR}, {u"HelpContext", VT_I4}, {u"HelpFile", VT_BSTR},
      {u"LibraryId", VT_BSTR}, {u"LibraryFile", VT_BSTR}, {u"RegistrationFile", VT_BSTR}},
     GenerateTypeLib},
    {7, u"GetVersion", DISPATCH_METHOD, VT_VOID, {{u"Version", VT_BYREF | VT_R4}}, GetVersion},
    {8, u"GetVersionInfo", DISPATCH_METHOD, VT_VOID,
     {{u"Major", OUT_NUMBER}, {u"Minor", OUT_NUMBER}, {u"Fixes", OUT_NUMBER}, {u"Build", OUT_NUMBER},
      {u"Flags", OUT_NUMBER}},
     GetVersionInfo},
};
// clang-format on

} // namespace

// Builds the library in memory. Its interface is made from the same MEMBERS table that names and
// calls are resolved with, so the ids a client reads here are the ones Invoke accepts.
Counted<ComTypeLibrary> KXOLE_SessionTypeLibrary() {
    const Counted library(new ComTypeLibrary);
    library->attributes = {.guid = KXOLE_TYPE_LIBRARY, .major = 1};
    library->documentation = {u"Korvex", u"Korvex Automation Type Library"};
    ComTypeInfo* interface = library->add_type(TKIND_DISPATCH, u"IApplication");
    interface->guid = KXOLE_SESSION_INTERFACE;
    interface->flags = TYPEFLAG_FDUAL;
    interface->implement(ComTypeLibrary::dispatch_type());
    interface->add_members(MEMBERS);
    ComTypeInfo* application = library->add_type(TKIND_COCLASS, u"Application");
    application->guid = KXOLE_SESSION_CLASS;
    // As the default interface, it is what a client gets when it declares a variable of the class.
    application->implement(*interface, IMPLTYPEFLAG_FDEFAULT);
    return library;
}

int32_t Session::GetTypeInfoCount(uint32_t* count) {
    *count = 1;
    return S_OK;
}

int32_t Session::GetTypeInfo(uint32_t, uint32_t, ITypeInfo** out) {
    // The library is built when a client first asks and then kept for the session. The index and
    // the locale make no difference.
    if (!types_)
        types_ = KXOLE_SessionTypeLibrary();
    return types_->GetTypeInfoOfGuid(KXOLE_SESSION_INTERFACE, out);
}

int32_t Session::GetIDsOfNames(const KX_GUID& interface, const char16_t* const* names, uint32_t count,
                               uint32_t, int32_t* ids) {
    return interface == IID_NULL ? com_find_names(MEMBERS, names, count, ids) : DISP_E_UNKNOWNINTERFACE;
}

int32_t Session::Invoke(int32_t id, const KX_GUID& interface, uint32_t locale, uint16_t flags, ComCall* call,
                        ComVariant* result, ComException* exception, uint32_t* bad_argument) {
    // Automation reserves this parameter, and it has to be IID_NULL.
    if (interface != IID_NULL || !call)
        return E_INVALIDARG;
    // A call can run script code or client code that lets go of the last outside reference. This
    // one keeps the session alive until the call has returned.
    const Counted held(this);
    return ComDispatchObject::Invoke(id, interface, locale, flags, call, result, exception, bad_argument);
}

// --- The runtime -------------------------------------------------------------------------------------------

Session::KXOLEKORVEXSESSION() : ComDispatchObject(MEMBERS) {}

Session::~KXOLEKORVEXSESSION() {
    const KXOLE_KEPT_BINDING binding;
    // Without a context there is no runtime to shut down. The session's context object is detached
    // first, since that needs the ctx which belongs to the runtime being closed.
    if (COB_THIS* ctx = GetContext()) {
        ob_set_session_icontext(ctx, nullptr);
        runtime_->close();
    }
}

// Makes what a class factory hands out. For the session's own class that is the session with no
// runtime yet, so that the client can still set its properties. For a script class it is the
// object alone, which holds the session from then on; if a step fails, the result is null and the
// session ends with this function.
Counted<IDispatch> Session::CreateForClass(const KX_GUID& class_id) {
    const Counted session(new Session);
    if (class_id == KXOLE_SESSION_CLASS)
        return session.get();
    const std::optional<std::u16string> name = KXOLE_GetRegisteredSetting(class_id, u"ClassName");
    Counted<IDispatch> object;
    if (name && session->ConfigureFromRegistry(class_id) && session->StartRuntime()) {
        // This is set before the object is created, so that script code run by the creation
        // already finds it.
        session->GetContext()->taskinfo->in_component_server = true;
        session->CreateObject(*name, class_id, &object);
    }
    return object;
}

bool Session::ConfigureFromRegistry(const KX_GUID& class_id) {
    // A class without a BinaryType keeps the session's default, but one that names neither kind is
    // refused.
    if (const std::optional<std::u16string> kind = KXOLE_GetRegisteredSetting(class_id, u"BinaryType")) {
        is_machine_code = shr_names_equal(*kind, kx_message(texts::ole_machine_code));
        if (!is_machine_code && !shr_names_equal(*kind, kx_message(texts::ole_p_code)))
            return false;
    }
    const std::u16string libraries = KXOLE_GetRegisteredSetting(class_id, u"LibraryList").value_or(u"");
    // The fixed library goes in front of the registered ones. A class that registers none is
    // refused, as its own code could not be found.
    library_list = u"kxvm126.dll;" + libraries;
    return !libraries.empty();
}

static std::vector<std::u16string> SplitLibraryList(std::u16string_view list) {
    std::vector<std::u16string> names;
    for (const auto& name : std::views::split(list, u';')) {
        // Doubled or trailing semicolons add no names: "a.dll;;b.dll;" gives two. Spaces are not
        // trimmed and stay part of a name.
        if (!name.empty())
            names.emplace_back(name.begin(), name.end());
    }
    return names;
}

bool Session::StartRuntime() {
    // An existing runtime is never started again. If it has no context, the answer is false.
    if (runtime_)
        return GetContext();
    const KXOLE_KEPT_BINDING binding;
    COB_THIS* master;
    // The order matters: KXOLE_UseApplication provides the thread's application, which then
    // provides the master runtime for the chosen kind of code, from which the local session is
    // made. The first failure stops the chain.
    if (!KXOLE_UseApplication() || KXROI_GetThreadApplication()->GetMasterRuntime(is_machine_code, &master) ||
        ob_create_local_session(os_module_self(),
                                {{}, SplitLibraryList(library_list), is_machine_code, FN_WORKS_FOR::Client},
                                master, &runtime_) < 0)
        return false;
    COB_THIS* ctx = GetContext();
    // The callback is in place before the first object is created, so errors in its script already
    // reach the client.
    ctx->error_callback = KXOLE_SessionErrorCallback;
    if (KXROI_IsServerHosted())
        ctx->taskinfo->in_component_server = true;
    ob_set_session_icontext(ctx, new KXTXN_CONTEXT);
    ob_set_external_message_loop(ctx, true); // What scripts post runs when the client takes messages.
    return true;
}

// --- Objects -----------------------------------------------------------------------------------------------

int32_t Session::AddObjectForClass(std::u16string_view class_name, const KX_GUID& class_id,
                                   Counted<KXOLEINBOUNDAUTOMATIONOBJECT>* out) {
    // A runtime that does not start is no failure in the status; the caller sees it by the object
    // that is missing.
    if (!StartRuntime())
        return S_OK;
    COB_THIS* ctx = GetContext();
    // The engine needs a terminated string, which a view does not promise.
    const std::u16string name(class_name);
    const int32_t result = KXOLE_CLIENT_CALL::run(ctx, [&] {
        if (OB_OBJECT* instance = ob_create_by_name(ctx, name.c_str()))
            *out = new KXOLEINBOUNDAUTOMATIONOBJECT(*this, instance, name, class_id);
        return S_OK;
    });
    // An instance may exist although script code reported an error while it was created. Dropping
    // the wrapper here gives it up, so a failed status never comes with an object.
    if (result < 0)
        *out = nullptr;
    return result;
}

int32_t Session::CreateObject(std::u16string_view class_name, const KX_GUID& class_id,
                              Counted<IDispatch>* out) {
    // A client may pass the session class's own id as text in place of a class name, and gets this
    // session with its runtime started. An ordinary name does not parse as an id and so never
    // matches.
    if (com_guid_from_text(class_name) == KXOLE_SESSION_CLASS) {
        *out = StartRuntime() ? this : nullptr;
        return S_OK;
    }
    Counted<KXOLEINBOUNDAUTOMATIONOBJECT> object;
    const int32_t result = AddObjectForClass(class_name, class_id, &object);
    *out = object.get();
    return result;
}

Counted<IDispatch> Session::WrapInstance(OB_OBJECT* instance) {
    // Each call makes a new wrapper, so wrapping one instance twice gives the client two separate
    // objects. Both keep this session alive.
    return new KXOLEINBOUNDAUTOMATIONOBJECT(*this, instance);
}
