// How a test uses automation objects as a native client does.
#pragma once

#include "com/com_classes.h"
#include "com/com_dispatch.h"
#include "shr/text/shr_text.h"

// Calls an object's members by name through com_call and gives the outcome as text, so that a test
// can compare a result or a failure with one string. By default a name is tried as a method and as
// a property to read; `put` passes the flag for writing instead.
constexpr uint16_t USE = DISPATCH_METHOD | DISPATCH_PROPERTYGET;

inline ComValue text(std::u16string_view value) {
    return ComValue(com_variant(value));
}

inline Counted<IDispatch> create(const char16_t* prog_id) {
    Counted<IDispatch> object;
    std::ignore = com_create(com_class_of_prog_id(prog_id).value(), nullptr, CLSCTX_INPROC_SERVER,
                             IDispatch::IID, com_receive(object));
    return object;
}

// The result as text; else the failure, with the code of an exception.
inline std::string use(const Counted<IDispatch>& object, const char16_t* name,
                       std::initializer_list<ComVariant> arguments = {}, uint16_t flags = USE) {
    ComValue result;
    ComException exception;
    const int32_t status = com_call(object.get(), name, flags, arguments, &result, &exception);
    // Taken before the exception is cleared. A failure with a code reads "exception 5", for
    // instance; one without gives its status in hexadecimal, such as 80020003 for an unknown
    // member.
    const uint16_t code = exception.code;
    com_exception_clear(&exception);
    if (status < 0)
        return shr_to_utf8(code ? shr_format(u"exception %d", code) : shr_format(u"%X", status));
    // The result is converted in place; "?" stands for a value that has no text form.
    return com_variant_change(&result, result, VT_BSTR) < 0 ? "?" : shr_to_utf8(com_text_view(result.text));
}

inline std::string put(const Counted<IDispatch>& object, const char16_t* name,
                       std::initializer_list<ComVariant> arguments) {
    return use(object, name, arguments, DISPATCH_PROPERTYPUT);
}
