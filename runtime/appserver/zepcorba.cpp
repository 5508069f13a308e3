/*
 * Runs the calls of the proxies and manages the references they hold. For each attempt zep_call
 * makes a request, lets the caller's functions write the arguments and read the results, and then
 * turns the stream's code into a return or an exception. Entries that report through a code
 * pointer go through raising instead.
 */
#include "appserver/zepcorba.h"

namespace {

// Calls an entry that takes a completion code first, and raises that.
template <class Entry>
auto raising(Entry ZepClientLibrary::*entry, const auto&... arguments) {
    int32_t code;
    const auto result = (zep_library().*entry)(&code, arguments...);
    CORBA_raise_system_exception(code);
    return result;
}

[[noreturn]] void raise_user_exception(ZepStream* stream, const ZepOperation& operation) {
    constexpr size_t LOGGED_LENGTH = 100;
    // The stream still has the code ZEP_USER_EXCEPTION here. Sequences are read only while the
    // code is ZEP_OK, so without this the members of the exception would stay empty.
    stream->code = ZEP_OK;
    const auto id = zep_read<ZepString>(stream);
    CORBA_raise_system_exception(stream->code);
    // A match doesn't return, since read_and_throw always throws. Reaching the end of the loop
    // therefore means that the id isn't declared.
    for (const ZepRaise& declared : operation.raises) {
        if (id.view() == zep_repository_id(declared.name))
            declared.read_and_throw(stream);
    }
    const std::string line = std::string(operation.interface) + "::" + operation.name +
                             " -- unknown user exception '" +
                             std::string(id.view().substr(0, LOGGED_LENGTH)) + "'";
    zep_library().ZepORB_log(line.c_str());
    throw CORBA_UNKNOWN();
}

} // namespace

CORBA_Object::CORBA_Object(const CORBA_Object& other)
    : reference_(other.is_nil() ? nullptr : raising(&ZepClientLibrary::ZepObjectRef_dup, other.reference_)) {}

CORBA_Object::~CORBA_Object() {
    if (reference_)
        zep_library().delete_ZepObjectRef(reference_);
}

CORBA_Object CORBA_Object::narrowed_to(const char* repository_id) const {
    return CORBA_Object(raising(&ZepClientLibrary::ZepObjectRef_narrow, reference_, repository_id));
}

// The old reference is released first, since read_object writes straight over the pointer.
void CORBA_Object::read_from(ZepStream* stream) {
    *this = {};
    stream->ops->read_object(stream, &reference_);
}

CORBA_Object CORBA_ORB::resolve_initial_references(const char* name) const {
    return CORBA_Object(raising(&ZepClientLibrary::ZepORB_string_to_object, handle, name));
}

ZepString CORBA_ORB::object_to_string(const CORBA_Object& object) const {
    return ZepString::adopt(raising(&ZepClientLibrary::ZepORB_object_to_string, handle, object.reference()));
}

CORBA_ORB CORBA_ORB_init(std::span<const char* const> options) {
    const auto count = static_cast<int32_t>(options.size());
    return {raising(&ZepClientLibrary::new_ZepORB, &count, options.data())};
}

ZepStreamPtr zep_new_request(const CORBA_Object& target, const char* operation, bool one_way) {
    return ZepStreamPtr(
        raising(&ZepClientLibrary::new_ZepStream, target.reference(), uint32_t{one_way}, operation));
}

void zep_call(const CORBA_Object& target, const ZepOperation& operation,
              const std::function<void(ZepStream*)>& write_arguments,
              const std::function<void(ZepStream*)>& read_results) {
    // Each attempt has a new stream, so write_arguments runs again and must give the same
    // arguments every time. With one attempt, TRANSIENT is thrown at once.
    for (int attempt = 1;; ++attempt) {
        const ZepStreamPtr stream = zep_new_request(target, operation.name);
        write_arguments(stream.get());
        stream->invoke(stream.get());
        // This runs before the code is looked at, so that a failure while reading the reply is
        // raised as well. It also runs after a failed call.
        read_results(stream.get());
        if (stream->code == ZEP_USER_EXCEPTION)
            raise_user_exception(stream.get(), operation);
        if (stream->code != ZEP_TRANSIENT || attempt == operation.attempts)
            return CORBA_raise_system_exception(stream->code);
    }
}
