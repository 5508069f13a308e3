// A driver's library is loaded when the first connection needs it, and then stays.
#pragma once

#include "db/db_driver.h"
#include "os/os_library.h"
#include "shr/text/shr_texts.h"

// Declares a member that points to the function of its name, found through a member called `library`.
#define DB_FUNCTION_POINTER(name) decltype(&::name) name = library.find<decltype(&::name)>(#name);

class DbLibrary {
public:
    explicit DbLibrary(const char16_t* name) : name_(name), module_(os_library_load(name, "The database")) {
        if (!module_)
            refuse();
    }

    template <class Function>
    Function find(const char* symbol) const {
        void* address = os_module_symbol(module_, symbol);
        if (!address)
            refuse();
        return reinterpret_cast<Function>(address);
    }

private:
    [[noreturn]] void refuse() const { throw DbError(shr_text(ShrText::DbNoLibrary, {name_})); }

    const char16_t* name_;
    OsModule* module_;
};
