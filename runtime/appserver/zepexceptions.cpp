/*
 * Turns completion codes into typed exceptions, and converts codes and qualified names into the
 * texts by which scripts, messages and the wire know them. The cases and the classes come from one
 * list, ZEP_SYSTEM_EXCEPTIONS.
 */
#include "appserver/zepexceptions.h"

#include "shr/text/shr_text.h"

#define X(code, name)                                                                                        \
    void CORBA_##name::_raise() const {                                                                      \
        throw *this;                                                                                         \
    }
ZEP_SYSTEM_EXCEPTIONS(X)
#undef X

void CORBA_UserException::_raise() const {
    throw *this;
}

void CORBA_raise_system_exception(int32_t code) {
    switch (code) {
    case ZEP_OK: return;
#define X(code, name)                                                                                        \
    case code: throw CORBA_##name();
        ZEP_SYSTEM_EXCEPTIONS(X)
#undef X
    default: throw CORBA_UNKNOWN();
    }
}

std::u16string zep_exception_class(int32_t code) {
    std::u16string name = u"CORBA";
    // Starting with an underscore keeps the first letter a capital. In BAD_PARAM, B and P follow
    // one and stay, while the others become lower case.
    char before = '_';
    for (const char letter : std::string_view(zep_exception_name(code))) {
        if (letter != '_')
            name += before == '_' ? letter : shr_lower_ascii(letter);
        before = letter;
    }
    return name;
}

std::u16string zep_exception_message_name(int32_t code) {
    return u"CORBA_" + shr_from_utf8(zep_exception_name(code));
}

ZepCode zep_code_of_class(std::u16string_view name) {
    int32_t code = ZEP_USER_EXCEPTION;
    // UNKNOWN is the end of the search and isn't compared, so a name without a match ends there.
    while (code < ZEP_UNKNOWN && !shr_names_equal(name, zep_exception_class(code)))
        ++code;
    return static_cast<ZepCode>(code);
}

std::string zep_repository_id(std::string_view qualified_name) {
    std::string path(qualified_name);
    for (size_t at; (at = path.find("::")) != path.npos;)
        path.replace(at, 2, "/");
    // "CosTransactions::Inactive" becomes "IDL:omg.org/CosTransactions/Inactive:1.0".
    return (path.starts_with("Cos") ? "IDL:omg.org/" : "IDL:") + path + ":1.0";
}
