// Libraries such as curl read texts as the locale says. Without a display that of the process is "C", which
// has no umlauts, so a server with one in its name isn't found.
#pragma once

#include <locale.h>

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
    const locale_t own_ = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    const locale_t before_ = uselocale(own_); // With none of its own, the thread's stays.
};
