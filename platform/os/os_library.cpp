#include "os/os_library.h"

#include <cstdio>
#include <dlfcn.h>
#include <mutex>
#include <set>

OsModule* os_library_load(const char16_t* name, const char* part) {
    dlerror(); // An earlier message must not pass for this one's.
    OsModule* library = os_module_load(name);
    if (library)
        return library;
    const char* reason = dlerror(); // There is none when the load has told it already.
    static std::mutex lock;
    static std::set<std::u16string> told;
    const std::lock_guard guard(lock);
    if (told.insert(name).second)
        std::fprintf(stderr, "%s can't be used%s%s\n", part, reason ? ": " : ".", reason ? reason : "");
    return nullptr;
}
