// Linked into every test program: no display, no printer, no language, no settings, the same few fonts on
// every machine, and what the sanitizers are to overlook in the graphics libraries. Programs that a test
// starts inherit all of it.
#include <cstdlib>
#include <fcntl.h>

#define SANITIZER_HOOK extern "C" __attribute__((visibility("default"), no_sanitize("address", "thread")))

// The sanitizer guesses where the thread data of a loaded module begins, and once in a while reads past all
// memory for it. Without the guess it looks for leaks as well.
SANITIZER_HOOK const char* __lsan_default_options() {
    return "intercept_tls_get_addr=0:print_suppressions=0:suppressions='" KX_ENVIRONMENT "/leaks.txt'";
}

SANITIZER_HOOK const char* __tsan_default_options() {
    return "suppressions='" KX_ENVIRONMENT "/races.txt'";
}

// No test lives to see what a power cut leaves, and many would wait for the disk longer than they work. Tests
// of writing itself have functions of their own, which go before these.
#define ON_DISK extern "C" __attribute__((weak, visibility("default")))

ON_DISK int fsync(int file) {
    return fcntl(file, F_GETFD) < 0 ? -1 : 0;
}

ON_DISK int fdatasync(int file) {
    return fsync(file);
}

namespace {

__attribute__((constructor)) void set_environment() {
    if (const char* desktop = std::getenv("DISPLAY"))
        setenv("KX_DESKTOP", desktop, false); // for a program that is there to be seen
    setenv("DISPLAY", "", true);
    setenv("LC_ALL", "C.UTF-8", true);
    setenv("CUPS_SERVER", "/nonexistent", true);
    setenv("KX_SETTINGS", "/dev/null/settings", true); // Who stores some has a WorkingFolder.
    setenv("FONTCONFIG_FILE", KX_ENVIRONMENT "/fonts.conf", true);
    setenv("G_SLICE", "always-malloc", true); // GLib's own allocator would hide a layout that we leak.
    setenv("LSAN_OPTIONS", __lsan_default_options(), false);
    setenv("TSAN_OPTIONS", __tsan_default_options(), false);
}

} // namespace
