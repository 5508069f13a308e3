// What outside code needs in order to use the native interface in few words, and a session over a library
// that the test compiles.
#pragma once

#include "native/values/kxiobject.h"
#include "support/source_library.h"

inline Counted<KXIString> string(const char16_t* text) {
    Counted<KXIString> made;
    CreateKXIString(text, made.receive());
    return made;
}

inline std::string text_of(const Counted<KXIString>& string) {
    const char16_t* text = kxi_text_of(string.get());
    return text ? shr_to_utf8(text) : "(none)";
}

// Gives what a call, which must succeed, hands out through its last parameter. Objects come with their
// holder, and strings as their text.
template <class Out>
auto received(const auto& call) {
    Out out = {};
    EXPECT_GE(call(&out), 0);
    if constexpr (std::is_convertible_v<Out, KXIUnknown*>) {
        Counted<std::remove_pointer_t<Out>> held;
        *held.receive() = out;
        if constexpr (std::same_as<Out, KXIString*>)
            return text_of(held);
        else
            return held;
    } else {
        return out;
    }
}

template <class... Parameters>
using LastTarget =
    std::remove_pointer_t<std::tuple_element_t<sizeof...(Parameters) - 1, std::tuple<Parameters...>>>;

template <class Interface, class... Parameters>
auto ask(const auto& object, KXRESULT (Interface::*operation)(Parameters...), auto... arguments) {
    return received<LastTarget<Parameters...>>(
        [&](auto* out) { return (*object.*operation)(arguments..., out); });
}

template <class... Parameters>
auto make(KXRESULT (*factory)(Parameters...), auto... arguments) {
    return received<LastTarget<Parameters...>>([&](auto* out) { return factory(arguments..., out); });
}

class NativeClient : public SourceLibrary {
protected:
    void open(const Sources& sources = {
                  {u"n_empty.udo", "global type n_empty from nonvisualobject\nend type\n"}}) {
        compile(sources);
        session = new_session();
    }
    Counted<KXISession> new_session() const {
        return make(CreateKXISession, nullptr, string(library()).get(), 1, nullptr);
    }

    Counted<KXIValue> value(KXIValueKind kind) const { return make(CreateKXIValue, kind, session.get()); }
    Counted<KXIValue> number(int32_t number) const {
        const Counted<KXIValue> made = value(KXIValueKind::Long);
        made->SetLong(number);
        return made;
    }
    Counted<KXIValue> text(const char16_t* text) const {
        const Counted<KXIValue> made = value(KXIValueKind::String);
        made->SetString(string(text).get());
        return made;
    }

    Counted<KXISession> session;
};
