// The test's side of a module in modules/, which stays loaded as long as this lives.
#pragma once

#include "modules/relay.h"
#include "os/os_module.h"

#include <atomic>
#include <functional>
#include <string>

// One call from a script into the module.
struct Call {
    // These are references into the running call, so a Call mustn't be kept after `invoke`
    // returns.
    IKX_Session& session;
    kxInstance object;
    uint16_t method;
    KXCallRecord& record;

    IKX_Value& operator[](int16_t index) const { return *record.arguments->GetAt(index); }
    IKX_Value& result() const { return *record.result; }
    IKX_SessionA& ansi() const { return reinterpret_cast<IKX_SessionA&>(session); }
    // Returns a copy, which may outlive the call.
    std::u16string text(int16_t index) const { return session.GetString((*this)[index].GetString()); }
};

// Connects itself to the loaded module as its Relay, so the engine's calls arrive in the private
// overrides, which pass them to the functions that a test has set. Calling one that is still empty
// throws std::bad_function_call, so `invoke`, `drawing` and `serving` must be set before they are
// needed.
class TestModule final : Relay {
public:
    explicit TestModule(const char16_t* name) : file(name), handle_(os_module_load(name)) {
        address = reinterpret_cast<const void* (*)(Relay*)>(os_module_symbol(handle_, "connect_relay"))(this);
    }
    ~TestModule() { os_module_release(handle_); }

    const char16_t* const file;
    const void* address;
    const void* description = nullptr;
    std::function<kxResult(const Call&)> invoke;
    std::function<kxResult(IKX_NativeObject**)> creating; // It takes the place of the plain object.
    std::function<kxResult(kxDeviceContext, const KXDrawRecord&)> drawing;
    std::function<void()> serving; // It answers KXW_USER in the windows of the module's own procedure.
    // The window belongs to the module's code: its messages go through `window_procedure` and come
    // back to `serve`.
    kxWindow make_window(const char16_t* class_name) const {
        const auto procedure = reinterpret_cast<KXWindowProc>(os_module_symbol(handle_, "window_procedure"));
        KXW_RegisterClass(class_name, procedure);
        return KXW_CreateWindow(class_name, 0, u"", 0, 0, 0, 0, 0, 0);
    }
    // Counts the plain objects that are alive: up in Object's constructor, down in Destroy. What
    // `creating` makes isn't counted unless it does so itself.
    std::atomic<int> objects = 0;
    std::atomic<int> attached = 0;
    std::atomic<int> detached = 0;

private:
    struct Object final : IKX_NativeObject {
        explicit Object(TestModule& owner) : module(owner) { ++module.objects; }
        kxResult Invoke(IKX_Session* session, kxInstance object, uint16_t method,
                        KXCallRecord* call) override {
            const kxResult result = module.invoke({*session, object, method, *call});
            ++calls; // The sanitizer would notice an object that has ended meanwhile.
            return result;
        }
        void Destroy() override {
            --module.objects;
            delete this;
        }
        TestModule& module;
        int calls = 0;
    };

    const void* describe() override { return description; }
    kxResult create(IKX_Session*, const void*, bool, IKX_NativeObject** out) override {
        if (creating)
            return creating(out);
        *out = new Object(*this);
        return KXNI_OK;
    }
    kxResult call_global(IKX_Session* session, const void*, KXCallRecord* call) override {
        // A global function has neither object nor method number, so `invoke` can tell it by the
        // null object and KX_NO_INDEX.
        return invoke({*session, nullptr, KX_NO_INDEX, *call});
    }
    kxResult draw(kxDeviceContext dc, const KXDrawRecord* record) override { return drawing(dc, *record); }
    // Any notice other than KXN_ATTACH counts as a detach.
    void notify(IKX_Session*, uint32_t notice) override { ++(notice == KXN_ATTACH ? attached : detached); }
    intptr_t serve(kxWindow window, uint32_t message, uintptr_t wparam, intptr_t lparam) override {
        if (message == KXW_USER)
            serving();
        return KXW_DefaultProc(window, message, wparam, lparam);
    }

    OsModule* const handle_;
};

// Reads from an address near zero to cause a real access fault. `volatile` keeps the read from
// being optimized away, and the attribute keeps the sanitizers from reporting it first.
[[gnu::no_sanitize("address", "undefined")]] inline kxResult crash() {
    return *reinterpret_cast<volatile kxResult*>(uintptr_t{16});
}
