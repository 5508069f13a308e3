// What all components stand on: objects and their interfaces, texts, the thread's entry and its last error.
//
// In-arguments are borrowed. Outs are the caller's; they are cleared first, and are empty after a failure.
#pragma once

#include "com/com_results.h"
#include "kx_counted.h"
#include "os/os_guard.h"

#include <memory>
#include <string>

// --- Threads -----------------------------------------------------------------------------------------------

// Entering nests: the result is S_OK the first time, then S_FALSE. The last leaving, or else the end of the
// thread, renders the clipboard and drops the thread's factories and running objects.
int32_t com_enter();
void com_leave(); // Leaving what was never entered does nothing.
bool com_is_entered();

class OleThreadScope {
public:
    OleThreadScope() { com_enter(); }
    ~OleThreadScope() { com_leave(); }
    OleThreadScope(const OleThreadScope&) = delete;
    OleThreadScope& operator=(const OleThreadScope&) = delete;
};

// Every call into a module's code goes through here; a fault or an exception there gives DISP_E_EXCEPTION.
// The body must own nothing.
template <class Body>
[[nodiscard]] int32_t com_guarded(const Body& body) {
    int32_t result = S_OK;
    return os_run_guarded([&] { result = body(); }) ? DISP_E_EXCEPTION : result;
}

// --- Objects -----------------------------------------------------------------------------------------------
// An interface has its id as `IID`, and names one that it continues, other than KX_UNKNOWN, as `Extends`.

constexpr KX_GUID IID_NULL = {};

constexpr KX_GUID com_standard_id(uint32_t number) {
    return {number, 0, 0, IID_IUnknown.data4};
}

// It is empty when the object is null or lacks the interface.
template <class Interface>
Counted<Interface> com_query(KX_UNKNOWN* object) {
    void* found = nullptr;
    if (!object || com_guarded([&] { return object->QueryInterface(Interface::IID, &found); }) < 0)
        return nullptr;
    return Counted<Interface>::adopt(static_cast<Interface*>(found));
}

// The place for an interface that is asked for by its id.
template <class Interface>
void** com_receive(Counted<Interface>& holder) {
    return reinterpret_cast<void**>(holder.receive());
}

// Hands an object out with a reference. The result is S_OK.
template <class Interface>
int32_t com_give(std::type_identity_t<Interface>* object, Interface** out) {
    *out = Counted<Interface>(object).detach();
    return S_OK;
}

// The object as the interface that is wanted, if that is this one or one that it continues; else null.
template <class Interface>
void* com_offer(Interface* self, const KX_GUID& wanted) {
    if (wanted == Interface::IID)
        return self;
    if constexpr (requires { typename Interface::Extends; })
        return com_offer<typename Interface::Extends>(self, wanted);
    return nullptr;
}

// The base of an object that answers for the listed interfaces. It is made with `new` and without a
// reference, and the last one that is released ends it.
template <class First, class... Others>
class ComObject : public First, public Others... {
public:
    ComObject(const ComObject&) = delete;
    ComObject& operator=(const ComObject&) = delete;

    int32_t QueryInterface(const KX_GUID& interface, void** out) override {
        *out = interface == IID_IUnknown ? static_cast<First*>(this) : com_offer<First>(this, interface);
        ((*out = *out ? *out : com_offer<Others>(this, interface)), ...);
        if (!*out)
            return E_NOINTERFACE;
        AddRef();
        return S_OK;
    }
    uint32_t AddRef() override { return ++references_; }
    uint32_t Release() override {
        const uint32_t left = --references_;
        if (!left)
            delete this;
        return left;
    }

protected:
    ComObject() = default;
    virtual ~ComObject() = default;

private:
    std::atomic<uint32_t> references_ = 0;
};

// The base of an object that answers for more interfaces than the ComObject from which it derives.
template <class Base, class... More>
class ComExtended : public Base, public More... {
public:
    using Base::Base;

    int32_t QueryInterface(const KX_GUID& interface, void** out) override {
        *out = nullptr;
        ((*out = *out ? *out : com_offer<More>(this, interface)), ...);
        if (!*out)
            return Base::QueryInterface(interface, out);
        AddRef();
        return S_OK;
    }
    uint32_t AddRef() override { return Base::AddRef(); }
    uint32_t Release() override { return Base::Release(); }
};

// Calls a method under the guard, and holds the object meanwhile. The object is asked for the method's
// interface if need be; one that lacks it, or is null, gives E_NOINTERFACE.
template <class Held, class Interface, class... Parameters>
int32_t com_invoke(Counted<Held> object, int32_t (Interface::*method)(Parameters...),
                   std::type_identity_t<Parameters>... arguments) {
    Counted<Interface> callee;
    if constexpr (std::derived_from<Held, Interface>)
        callee = object.get();
    else
        callee = com_query<Interface>(object.get());
    return callee ? com_guarded([&] { return (callee.get()->*method)(arguments...); }) : E_NOINTERFACE;
}

// --- Memory and texts --------------------------------------------------------------------------------------

// The memory of the names that interfaces hand out. Null stands for none.
void* com_alloc(size_t size);
void com_free(void* block);
char16_t* com_alloc_name(std::u16string_view name);
struct ComNameDeleter {
    void operator()(char16_t* name) const { com_free(name); }
};
using ComOwnedName = std::unique_ptr<char16_t, ComNameDeleter>;

// A text with its length in bytes in the four bytes before it, and a terminator behind it. Null is the empty
// text, and zeros inside it count.
using ComText = char16_t*;
ComText com_text_make(std::u16string_view text); // It is null without memory.
uint32_t com_text_length(const char16_t* text);
void com_text_free(ComText text);
inline std::u16string_view com_text_view(const char16_t* text) {
    return {text ? text : u"", com_text_length(text)};
}

class ComOwnedText {
public:
    explicit ComOwnedText(ComText text = nullptr) : text_(text) {}
    ComOwnedText(ComOwnedText&& other) noexcept : text_(std::exchange(other.text_, nullptr)) {}
    ~ComOwnedText() { com_text_free(text_); }

    ComText get() const { return text_; }
    std::u16string_view view() const { return com_text_view(text_); }
    ComText* receive() {
        com_text_free(std::exchange(text_, nullptr));
        return &text_;
    }

private:
    ComText text_;
};

// --- Errors ------------------------------------------------------------------------------------------------

class IErrorInfo : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = {0x1CF2B120, 0x547D, 0x101B, {0x8E, 0x65, 8, 0, 0x2B, 0x2B, 0xD1, 0x19}};
    virtual int32_t GetGUID(KX_GUID* interface) = 0;
    virtual int32_t GetSource(ComText* out) = 0;
    virtual int32_t GetDescription(ComText* out) = 0;
    virtual int32_t GetHelpFile(ComText* out) = 0;
    virtual int32_t GetHelpContext(uint32_t* out) = 0;
};

class ISupportErrorInfo : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = {0xDF0B3D60, 0x548F, 0x101B, {0x8E, 0x65, 8, 0, 0x2B, 0x2B, 0xD1, 0x19}};
    virtual int32_t InterfaceSupportsErrorInfo(const KX_GUID& interface) = 0;
};

struct ComError {
    std::u16string source;
    std::u16string description;
    std::u16string help_file = {};
    uint32_t help_context = 0;
    KX_GUID interface = {};
};
Counted<IErrorInfo> com_make_error(ComError error);

// Each thread has one error, which taking clears.
void com_set_error(IErrorInfo* error);
Counted<IErrorInfo> com_take_error();

// --- Busy servers ------------------------------------------------------------------------------------------

enum ComPendingType : uint32_t { PENDINGTYPE_TOPLEVEL = 1, PENDINGTYPE_NESTED };
enum ComPendingAnswer : uint32_t {
    PENDINGMSG_CANCELCALL,
    PENDINGMSG_WAITNOPROCESS,
    PENDINGMSG_WAITDEFPROCESS
};
constexpr uint32_t SERVERCALL_ISHANDLED = 0;

// It says what a thread does while it waits for a server. All calls are direct here, so none is ever asked.
class IMessageFilter : public KX_UNKNOWN {
public:
    static constexpr KX_GUID IID = com_standard_id(0x16);
    virtual uint32_t HandleInComingCall(uint32_t kind, uint32_t caller, uint32_t elapsed_ms, void* call) = 0;
    // The milliseconds after which to try again; -1 gives up.
    virtual int32_t RetryRejectedCall(uint32_t callee, uint32_t elapsed_ms, uint32_t reason) = 0;
    virtual ComPendingAnswer MessagePending(uint32_t callee, uint32_t elapsed_ms, ComPendingType type) = 0;
};

// Gives the thread's previous one. Neither is counted, and either may be null.
IMessageFilter* com_register_message_filter(IMessageFilter* filter);
