// What the objects of the native interface have in common: counting, the answer to QueryInterface, and the
// ways in which results pass through out-parameters.
#pragma once

#include "kx_counted.h"
#include "kxi.h"

#include <atomic>
#include <string>
#include <type_traits>

// --- Out-parameters ----------------------------------------------------------------------------------------
// Each of these fails when there is no out-parameter.

template <class Out>
KXRESULT kxi_put(Out* out, std::type_identity_t<Out> value, KXRESULT result = KXRESULT_OK) {
    if (!out)
        return KXRESULT_FAIL;
    *out = value;
    return result;
}

template <class Out>
KXRESULT kxi_refuse(Out* out, KXRESULT failure = KXRESULT_FAIL) {
    return kxi_put(out, Out{}, failure);
}

// Hands the object out with a new reference; the third argument is the result when there is no object.
template <class Interface>
KXRESULT kxi_give(Interface** out, std::type_identity_t<Interface>* object,
                  KXRESULT without = KXRESULT_FAIL) {
    if (out && object)
        object->AddRef();
    return kxi_put(out, object, object ? KXRESULT_OK : without);
}

template <class Object, class Interface, class... Arguments>
KXRESULT kxi_create(Interface** out, Arguments&&... arguments) {
    return out ? kxi_give(out, new Object(std::forward<Arguments>(arguments)...)) : KXRESULT_FAIL;
}

KXRESULT kxi_give_text(KXIString** out, std::u16string_view text);

// --- Objects that callers give -----------------------------------------------------------------------------
// They may be null, and may be implemented by outside code.

template <class Interface>
Counted<Interface> kxi_query(KXIUnknown* object) {
    Counted<Interface> found;
    if (object)
        object->QueryInterface(Interface::ID, reinterpret_cast<void**>(found.receive()));
    return found;
}

// Reads the datum that a runtime companion shows, which is null for a null value.
template <class Companion, class Datum>
bool kxi_read_datum(KXIUnknown* object, Datum** datum) {
    const Counted<Companion> companion = kxi_query<Companion>(object);
    return companion && companion->GetData(datum) >= 0;
}

// The result is null for a string without text, too.
const char16_t* kxi_text_of(KXIString* string);

// --- Objects -----------------------------------------------------------------------------------------------

// An object starts without a reference. It answers the base id, and those of its interfaces that have one.
template <class Primary, class... Companions>
class KXIObject : public Primary, public Companions... {
public:
    KXIObject(const KXIObject&) = delete;
    KXIObject& operator=(const KXIObject&) = delete;

    KXRESULT QueryInterface(const KXIID& id, void** out) override {
        const bool known = out && (offer<Primary>(id == KXIUnknown::ID ? Primary::ID : id, out) || ... ||
                                   offer<Companions>(id, out));
        return known ? KXRESULT_OK : KXRESULT_FAIL;
    }
    uint32_t AddRef() final { return ++references_; }
    uint32_t Release() final {
        const uint32_t left = --references_;
        if (!left)
            delete this;
        return left;
    }

protected:
    KXIObject() = default;
    virtual ~KXIObject() = default;

private:
    template <class Interface>
    bool offer(const KXIID& id, void** out) {
        if (id != Interface::ID)
            return false;
        AddRef();
        *out = static_cast<Interface*>(this);
        return true;
    }

    std::atomic<uint32_t> references_ = 0;
};
