// The named settings of a connection or listener, in the order of their coming. The case of a name doesn't
// count. Any thread may use them, and gets copies.
#pragma once

#include "distrib/state/smisettings.h"

#include <cstdint>
#include <mutex>
#include <optional>

class SMI_JOURNAL;

// The properties that a Connection object has as fields.
constexpr const char16_t* SMI_DRIVER_NAME = u"__DriverName";
constexpr const char16_t* SMI_LOCATION = u"__Location";
constexpr const char16_t* SMI_APPLICATION_NAME = u"__ApplicationName";
constexpr const char16_t* SMI_USER_ID = u"__UserId";
constexpr const char16_t* SMI_PASSWORD = u"__Password";
constexpr const char16_t* SMI_CONNECT_STRING = u"__ConnectString";
constexpr const char16_t* SMI_OPTIONS = u"__Options";

class SMI_PROPERTY {
public:
    std::optional<std::u16string> getProperty(const char16_t* name) const;
    int32_t getPropertyLong(const char16_t* name, int32_t absent = 0) const; // by its leading digits

    void putProperty(const char16_t* name, const char16_t* value); // null removes it
    // The same for a value that is a list of settings: each becomes a property too, and those that the old
    // value listed are removed.
    void setProperty(const char16_t* name, const char16_t* value);

    // One line each, but none for what is or carries a password or connect string.
    void printProperties(SMI_JOURNAL& journal) const;

    // The properties whose names begin with "ORB", as a command line has them: "-ORBPort", "1", ...
    std::vector<std::u16string> getPropertyArray() const;

private:
    mutable std::recursive_mutex lock_;
    std::vector<SMI_SETTING> entries_;
};
