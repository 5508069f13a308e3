// The exceptions that stubs throw. Whoever calls a stub catches them: none may reach the interpreter or the
// client library.
#pragma once

#include "orb/zpclient.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <tuple>

class CORBA_Exception {
public:
    virtual ~CORBA_Exception() = default;
    virtual void _raise() const {}

    const char* type_name() const { return type_name_; }
    ZepCode completion_code() const { return completion_code_; }

protected:
    CORBA_Exception(const char* type_name, ZepCode code) : type_name_(type_name), completion_code_(code) {}

private:
    const char* type_name_;
    ZepCode completion_code_;
};

// --- System exceptions -------------------------------------------------------------------------------------

class CORBA_SystemException : public CORBA_Exception {
public:
    // What a reply says of these two is never read.
    static constexpr uint32_t minor_code = 0;
    static constexpr uint32_t completion_status = 1; // The call wasn't completed.

protected:
    using CORBA_Exception::CORBA_Exception;
};

#define X(code, name)                                                                                        \
    struct CORBA_##name final : CORBA_SystemException {                                                      \
        CORBA_##name() : CORBA_SystemException("CORBA::" #name, ZEP_##name) {}                               \
        void _raise() const override;                                                                        \
    };
ZEP_SYSTEM_EXCEPTIONS(X)
#undef X

// A text can't be sent, since the code page lacks this character of it.
class ZepMissingCharacter final : public CORBA_SystemException {
public:
    explicit ZepMissingCharacter(std::u16string_view character)
        : CORBA_SystemException("CORBA::DATA_CONVERSION", ZEP_DATA_CONVERSION), character(character) {}

    const std::u16string character;
};

// Returns for 0. Whatever else isn't the code of a system exception is thrown as CORBA_UNKNOWN.
void CORBA_raise_system_exception(int32_t code);

// Scripts know the code 4 as the class "CORBABadParam", and messages name it "CORBA_BAD_PARAM". Codes outside
// 1 to 30, and classes that aren't among those, count as UNKNOWN.
std::u16string zep_exception_class(int32_t code);
std::u16string zep_exception_message_name(int32_t code);
ZepCode zep_code_of_class(std::u16string_view name);

// --- User exceptions ---------------------------------------------------------------------------------------

class CORBA_UserException : public CORBA_Exception {
public:
    explicit CORBA_UserException(const char* type_name = "")
        : CORBA_Exception(type_name, ZEP_USER_EXCEPTION) {}
    void _raise() const override; // Only the type name is kept, not the class.
};

// A qualified IDL name, as the argument of a template.
template <size_t SIZE>
struct ZepName {
    constexpr ZepName(const char (&given)[SIZE]) { std::ranges::copy(given, text); }
    char text[SIZE];
};

// "A::B" has the id "IDL:A/B:1.0". The standard's own modules have "omg.org/" before them.
std::string zep_repository_id(std::string_view qualified_name);

struct ZepNoMembers {
    static auto members(auto&) { return std::tie(); }
};

// `Members` is a structure as zepvalues.h describes it.
template <ZepName QUALIFIED_NAME, class Members = ZepNoMembers>
struct ZepUserException : CORBA_UserException, Members {
    static constexpr const char* NAME = QUALIFIED_NAME.text;
    explicit ZepUserException(Members given = {}) : CORBA_UserException(NAME), Members(std::move(given)) {}
};
