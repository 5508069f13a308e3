// Objects, ORBs, and the one routine that every stub runs. A proxy is a value that owns its reference: a new
// one is nil, a copy has a duplicate, and its end releases it. Failures are thrown (zepexceptions.h).
#pragma once

#include "appserver/zepvalues.h"

#include <array>
#include <functional>
#include <span>

class CORBA_Object {
public:
    CORBA_Object() = default;
    explicit CORBA_Object(ZepObjectRef* adopted) : reference_(adopted) {}
    CORBA_Object(const CORBA_Object& other);
    CORBA_Object(CORBA_Object&& other) noexcept : reference_(other.detach()) {}
    CORBA_Object& operator=(CORBA_Object other) noexcept {
        std::swap(reference_, other.reference_);
        return *this;
    }
    ~CORBA_Object();

    bool is_nil() const { return !reference_; }
    const ZepObjectRef* reference() const { return reference_; }
    [[nodiscard]] ZepObjectRef* detach() { return std::exchange(reference_, nullptr); }

    CORBA_Object narrowed_to(const char* repository_id) const; // It is nil when the interface doesn't fit.

    // What is read is taken to have the declared interface.
    void read_from(ZepStream* stream);
    void write_to(ZepStream* stream) const { stream->ops->write_object(stream, reference_); }

private:
    ZepObjectRef* reference_ = nullptr;
};

struct CORBA_ORB {
    ZepORB* handle;

    // Takes the name of a service, the location of a server or the text of a reference.
    CORBA_Object resolve_initial_references(const char* name) const;
    ZepString object_to_string(const CORBA_Object& object) const;
};
CORBA_ORB CORBA_ORB_init(std::span<const char* const> options = {});

// --- Calls -------------------------------------------------------------------------------------------------

struct ZepStreamReleaser {
    void operator()(ZepStream* stream) const { stream->release(stream); }
};
using ZepStreamPtr = std::unique_ptr<ZepStream, ZepStreamReleaser>;
ZepStreamPtr zep_new_request(const CORBA_Object& target, const char* operation, bool one_way = false);

// A user exception that an operation declares. The function reads its members and throws it.
struct ZepRaise {
    const char* name;
    void (*read_and_throw)(ZepStream*);
};

struct ZepOperation {
    const char* interface;
    const char* name;
    std::span<const ZepRaise> raises;
    int attempts; // It is sent at most so often while it fails with TRANSIENT.
};

// An exception that the operation doesn't declare is logged, and thrown as CORBA_UNKNOWN.
void zep_call(const CORBA_Object& target, const ZepOperation& operation,
              const std::function<void(ZepStream*)>& write_arguments,
              const std::function<void(ZepStream*)>& read_results);

// Ends a served call with the exception.
template <class Exception>
void zep_write_exception(ZepStream* stream, const Exception& exception) {
    stream->ops->begin_exception(stream);
    zep_write(stream, zep_repository_id(Exception::NAME).c_str());
    zep_write(stream, exception);
}

constexpr int ZEP_ONCE = 1, ZEP_RETRYING = 10;

// The base of each interface's proxy, whose operations are one line over `call`.
template <class Proxy, ZepName INTERFACE, int ATTEMPTS = ZEP_ONCE>
class ZepProxy : public CORBA_Object {
public:
    static std::string repository_id() { return zep_repository_id(INTERFACE.text); }

    static Proxy _nil() { return {}; }
    static Proxy _narrow(const CORBA_Object& object) {
        return _assume(object.narrowed_to(repository_id().c_str()));
    }
    static Proxy _assume(CORBA_Object object) { // The server isn't asked.
        Proxy proxy;
        static_cast<CORBA_Object&>(proxy) = std::move(object);
        return proxy;
    }

protected:
    template <class T>
    struct Out {
        T& variable;
    };
    template <class T>
    static Out<T> out(T& variable) {
        return {variable};
    }

    // The arguments are written in their order, but for those in `out`, which are read after the result.
    template <class Result, class... Raises>
    Result call(const char* operation, const auto&... arguments) const {
        const std::array<ZepRaise, sizeof...(Raises)> raises = {
            ZepRaise{Raises::NAME, read_and_throw<Raises>}...};
        std::conditional_t<std::is_void_v<Result>, ZepNoMembers, Result> result{};
        zep_call(
            *this, {INTERFACE.text, operation, raises, ATTEMPTS},
            [&]([[maybe_unused]] ZepStream* stream) { (write_argument(stream, arguments), ...); },
            [&](ZepStream* stream) {
                zep_read(stream, result);
                (read_argument(stream, arguments), ...);
            });
        if constexpr (!std::is_void_v<Result>)
            return result;
    }

private:
    static void write_argument(ZepStream* stream, const auto& value) { zep_write(stream, value); }
    template <class T>
    static void write_argument(ZepStream*, const Out<T>&) {}

    static void read_argument(ZepStream*, const auto&) {}
    template <class T>
    static void read_argument(ZepStream* stream, const Out<T>& argument) {
        argument.variable = zep_read<T>(stream);
    }

    template <class Exception>
    static void read_and_throw(ZepStream* stream) {
        Exception exception;
        zep_read(stream, exception);
        CORBA_raise_system_exception(stream->code);
        throw exception;
    }
};
