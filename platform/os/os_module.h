// Code modules loaded by name. Scripts and libraries name modules as "name.dll"; the one table in
// os_module.cpp tells which file stands for such a name here. A name without a folder is looked for beside
// the program, then beside the engine, then among the system's libraries, never in the working directory. One
// with a relative folder is a file of the application (os/os_application.h).
#pragma once

#include <string>

struct OsModule;

// Null when there is no such module; each load is ended by os_module_release.
OsModule* os_module_load(const char16_t* name);
// The same for a name from a setting, which must stand for a file beside the engine or be a path from the
// root.
OsModule* os_module_load_placed(const char16_t* name);
bool os_module_is_beside_engine(const char16_t* name); // It loads nothing.

// The module when it is loaded already, else null. Counts as a load.
OsModule* os_module_find_loaded(const char16_t* name);

// The engine's own module, and the running program, which is the same when the engine is linked into it. Both
// count as a load.
OsModule* os_module_self();
OsModule* os_module_program();

void os_module_release(OsModule* module); // null is allowed

// The address of a name that the module itself defines, not one that it only depends on; else null.
void* os_module_symbol(OsModule* module, const char* name);
bool os_module_contains(OsModule* module, const void* address);
// The module in which the address lies stays loaded from now on.
void os_module_pin(const void* address);

// Whether it is one of the names of the engine itself, and the file beside the engine with its own library.
bool os_is_engine_module(const char16_t* name);
std::string os_engine_library();

// Full path of the module's file, and of the running program, for which a null module stands too. The
// program's is the one with which it was started, also when that file has been replaced or deleted.
std::u16string os_module_path(OsModule* module);
std::u16string os_program_path();
std::string os_program_file(); // the same as the system has it: a name that isn't UTF-8 has no text
constexpr char OS_RUNNING_PROGRAM[] = "/proc/self/exe"; // opens its file, whatever has become of the path
