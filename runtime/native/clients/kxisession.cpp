// Native sessions, which give outside code a runtime, and the contexts that stand for a host's providers.
#include "distrib/obsession.h"
#include "groups/loading/obliblist.h"
#include "host/run/fnruntime.h"
#include "host/run/obicontext.h"
#include "native/values/kxiruntime.h"
#include "ole/kxroi.h"
#include "os/os_module.h"

#include <mutex>
#include <ranges>
#include <vector>

namespace {

using Text = std::u16string;

constexpr char16_t LIBRARY_SEPARATOR = u';';
constexpr uint32_t SECURITY_OPTIONS = 7;

// --- Runtimes ----------------------------------------------------------------------------------------------

struct RuntimePlan {
    Counted<KXIString> application;
    std::vector<Text> libraries;
    bool machine_code = false;
};

// The runtime has a heap of its own, and leaves the thread bound to it.
COB_THIS* create_runtime(const RuntimePlan& plan, COB_THIS* sharing) {
    static OsModule* const engine = os_module_self();
    std::vector<const char16_t*> names;
    for (const Text& library : plan.libraries)
        names.push_back(library.c_str());
    ShrHeap* heap = shr_heap_create(KXI_HEAP_SIZE_HINT);
    COB_THIS* ctx = FN_CreateRuntime({.instance = engine,
                                      .application = kxi_text_of(plan.application.get()),
                                      .libraries = names,
                                      .heap = heap,
                                      .machine_code = plan.machine_code,
                                      .sharing = sharing});
    if (ctx)
        ctx->flags |= OB_FLAG_NATIVE_INTERFACE;
    else
        shr_heap_destroy(heap);
    return ctx;
}

// The process keeps one runtime for each kind of code, which only lends its system types and never ends.
COB_THIS* create_sharing_runtime(const RuntimePlan& plan) {
    static std::mutex lock;
    static COB_THIS* lenders[2];
    COB_THIS* lender;
    {
        const std::lock_guard guard(lock);
        COB_THIS*& cached = lenders[plan.machine_code];
        if (!cached)
            cached = create_runtime({nullptr, {}, plan.machine_code}, nullptr);
        if (cached)
            ob_get_local_session(cached); // Sessions on several threads will all read it.
        lender = cached;
    }
    return create_runtime(plan, lender);
}

// --- Contexts ----------------------------------------------------------------------------------------------

class KXIContextImpl final : public KXIObject<KXIContext, KXIContextRuntime> {
public:
    explicit KXIContextImpl(OB_ICONTEXT* provider) : provider_(provider) {}

    KXRESULT GetContextObject(KXISession* session, KXIString* name, KXIInstance* owner,
                              KXIInstance** out) override {
        KXRESULT result = kxi_refuse(out);
        COB_THIS* ctx = KXIRuntimeLink(session).context();
        const char16_t* service = kxi_text_of(name);
        const Counted<KXIInstanceRuntime> wrapper = kxi_query<KXIInstanceRuntime>(owner);
        OB_OBJECT* asking;
        if (!out || !provider_ || !ctx || !service || !wrapper || wrapper->GetInstance(&asking) < 0)
            return result;
        KXICall::run(ctx, [&] {
            OB_OBJECT* answer = nullptr;
            if (provider_->GetService(ctx, service, asking, &answer) >= 0)
                result = CreateKXIInstanceByID(answer, session, out);
        });
        return result;
    }

    KXRESULT GetProvider(OB_ICONTEXT** out) override { return kxi_give(out, provider_.get(), KXRESULT_OK); }

private:
    const Counted<OB_ICONTEXT> provider_;
};

// --- Sessions ----------------------------------------------------------------------------------------------

enum class Origin { Shared, Alone, Borrowed };

class KXISessionImpl final : public KXIObject<KXISession, KXISessionSecurity, KXISessionRuntime> {
public:
    KXISessionImpl(Origin origin, RuntimePlan plan, KXIString* library_list, KXIContext* host)
        : origin_(origin), plan_(std::move(plan)), library_list_(library_list), host_(host) {}

    KXISessionImpl(COB_THIS* borrowed, KXIString* library_list)
        : origin_(Origin::Borrowed), library_list_(library_list), lender_(kxi_state(borrowed).owner),
          runtime_(borrowed), life_(kxi_state(borrowed).life) {}

    ~KXISessionImpl() override { DestroyRuntime(); }

    KXRESULT CreateInstance(KXIString* class_name, KXIInstance** out) override {
        return CreateKXIInstanceByName(class_name, this, out);
    }
    KXRESULT FindClassDefinition(KXIString* name, KXIClassDef** out) override {
        return find(OBFindClassDefinition, name, out);
    }
    KXRESULT FindTypeDefinition(KXIString* name, KXITypeDef** out) override {
        return find(OBFindTypeDefinition, name, out);
    }
    KXRESULT FindScriptDefinition(KXIString* name, KXIScriptDef** out) override {
        return find(OBFindScriptDefinition, name, out);
    }
    KXRESULT GetContext(KXIContext** out) override {
        return EnsureRuntime() < 0 ? kxi_refuse(out)
                                   : kxi_create<KXIContextImpl>(out, runtime_->host_context);
    }
    KXRESULT GetLibraryList(KXIString** out) override { return kxi_give(out, library_list_.get()); }
    KXRESULT GetRuntimeContext(COB_THIS** out) override {
        return EnsureRuntime() < 0 ? kxi_refuse(out) : kxi_put(out, runtime_);
    }

    KXRESULT IsOptionSet(uint32_t option, KXBOOL* out) override {
        if (option >= SECURITY_OPTIONS || EnsureRuntime() < 0)
            return kxi_refuse(out);
        return kxi_put(out, runtime_->service_flags >> option & 1);
    }
    KXRESULT SetOption(uint32_t option, KXBOOL on) override {
        if (option >= SECURITY_OPTIONS || EnsureRuntime() < 0)
            return KXRESULT_FAIL;
        const uint32_t bit = 1u << option;
        runtime_->service_flags = on ? runtime_->service_flags | bit : runtime_->service_flags & ~bit;
        return KXRESULT_OK;
    }

    KXRESULT WrapInstance(OB_OBJECT* instance, KXIInstance** out) override {
        return CreateKXIInstanceByID(instance, this, out);
    }
    KXRESULT EnsureRuntime() override;
    KXRESULT DestroyRuntime() override;

private:
    template <class Definition>
    KXRESULT find(KXRESULT (*look_up)(COB_THIS*, KXISession*, const char16_t*, Definition**), KXIString* name,
                  Definition** out) {
        KXRESULT result = kxi_refuse(out);
        const char16_t* text = kxi_text_of(name);
        if (!out || !text || EnsureRuntime() < 0)
            return result;
        Definition* found = nullptr;
        KXICall::run(runtime_, [&] { result = look_up(runtime_, this, text, &found); });
        return kxi_give(out, found, result);
    }

    const Origin origin_;
    const RuntimePlan plan_;
    const Counted<KXIString> library_list_;
    const Counted<KXIContext> host_;
    const Counted<KXISession> lender_; // It owns the runtime that this session has borrowed.
    COB_THIS* runtime_ = nullptr;
    std::weak_ptr<void> life_;
};

KXRESULT KXISessionImpl::EnsureRuntime() {
    if (!life_.expired())
        return KXRESULT_OK;
    if (origin_ == Origin::Borrowed)
        return KXRESULT_FAIL;
    kxi_keeping_binding([&] {
        runtime_ = origin_ == Origin::Shared ? create_sharing_runtime(plan_) : create_runtime(plan_, nullptr);
    });
    if (!runtime_)
        return KXRESULT_FAIL;

    kxi_state(runtime_).owner = this;
    life_ = kxi_state(runtime_).life;
    runtime_->error_callback = KXICall::recordError;
    if (const Counted<KXIContextRuntime> host = kxi_query<KXIContextRuntime>(host_.get())) {
        Counted<OB_ICONTEXT> provider;
        host->GetProvider(provider.receive());
        ob_set_session_icontext(runtime_, provider.get());
    }
    KXROI_Init();
    return KXRESULT_OK;
}

KXRESULT KXISessionImpl::DestroyRuntime() {
    if (origin_ == Origin::Borrowed || life_.expired())
        return KXRESULT_OK;
    if (kxi_state(runtime_).call)
        return KXRESULT_FAIL; // The runtime is working for the caller's caller.
    kxi_state(runtime_).owner = nullptr;
    kxi_destroy_runtime(runtime_);
    KXROI_Term();
    return KXRESULT_OK;
}

KXRESULT create_session(Origin origin, KXIString* application, KXIString* libraries, KXBOOL interpreted,
                        KXIContext* context, KXISession** out) {
    const char16_t* list = kxi_text_of(libraries);
    if (!list || !*list)
        return kxi_refuse(out);
    RuntimePlan plan = {application, {}, !interpreted};
    for (const auto library : std::views::split(std::u16string_view(list), LIBRARY_SEPARATOR))
        plan.libraries.emplace_back(library.begin(), library.end());
    return kxi_create<KXISessionImpl>(out, origin, std::move(plan), libraries, context);
}

// The definition keeps the session for as long as it needs it.
template <class Definition>
KXRESULT find_in_new_session(KXRESULT (KXISession::*find)(KXIString*, Definition**), KXIString* name,
                             KXIString* libraries, Definition** out) {
    Counted<KXISession> session;
    if (CreateKXISession(nullptr, libraries, 1, nullptr, session.receive()) < 0)
        return kxi_refuse(out);
    return (session.get()->*find)(name, out);
}

} // namespace

// --- Factories ---------------------------------------------------------------------------------------------

KXRESULT CreateKXISession(KXIString* application, KXIString* libraries, KXBOOL interpreted,
                          KXIContext* context, KXISession** out) {
    return create_session(Origin::Shared, application, libraries, interpreted, context, out);
}

KXRESULT CreateKXISessionEx(KXIString* application, KXIString* libraries, KXBOOL interpreted,
                            KXIContext* context, KXISession** out) {
    return create_session(Origin::Alone, application, libraries, interpreted, context, out);
}

KXRESULT CreateKXISessionRuntime(COB_THIS* runtime, KXISessionRuntime** out) {
    Text list;
    for (const Text& library : runtime ? ob_library_names(runtime) : std::vector<Text>())
        list += list.empty() ? library : LIBRARY_SEPARATOR + library;
    if (list.empty())
        return kxi_refuse(out);
    Counted<KXIString> library_list;
    kxi_give_text(library_list.receive(), list);
    return kxi_create<KXISessionImpl>(out, runtime, library_list.get());
}

KXRESULT CreateKXIContextRuntime(OB_ICONTEXT* provider, KXIContextRuntime** out) {
    return kxi_create<KXIContextImpl>(out, provider);
}

KXRESULT CreateKXIClassDef(KXIString* name, KXIString* libraries, KXIClassDef** out) {
    return find_in_new_session(&KXISession::FindClassDefinition, name, libraries, out);
}

KXRESULT CreateKXIScriptDef(KXIString* name, KXIString* libraries, KXIScriptDef** out) {
    return find_in_new_session(&KXISession::FindScriptDefinition, name, libraries, out);
}

KXRESULT CreateKXITypeDef(KXIString* name, KXIString* libraries, KXITypeDef** out) {
    return find_in_new_session(&KXISession::FindTypeDefinition, name, libraries, out);
}
