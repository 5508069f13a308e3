// Libraries such as curl read texts as the locale says. Without a display that of the process is "C", which
// has no umlauts, so a server with one in its name isn't found.
#pragma once

#include <locale.h>
#include <strings.h>

constexpr char OS_PLAIN_LOCALE[] = "C.UTF-8";

// The process takes over the user's letters, and no other category. Turkish has another capital for `i`, and
// then libraries such as the database drivers' manager don't find their own words. False where the user's
// locale isn't installed.
inline bool os_take_users_letters() {
    return setlocale(LC_CTYPE, "") && (strcasecmp("i", "I") == 0 || setlocale(LC_CTYPE, OS_PLAIN_LOCALE));
}

// Texts are UTF-8 for the libraries that this thread calls meanwhile. All else is as in the locale "C".
class OsUtf8Locale {
public:
    OsUtf8Locale() = default;
    OsUtf8Locale(const OsUtf8Locale&) = delete;
    OsUtf8Locale& operator=(const OsUtf8Locale&) = delete;
    ~OsUtf8Locale() {
        uselocale(before_);
        if (own_)
            freelocale(own_);
    }

private:
    const locale_t own_ = newlocale(LC_CTYPE_MASK, OS_PLAIN_LOCALE, nullptr);
    const locale_t before_ = uselocale(own_); // With none of its own, the thread's stays.
};
