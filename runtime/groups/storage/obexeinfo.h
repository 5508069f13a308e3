// Executables: a launcher program with a library at its end. The library's entry "ob.exe" tells the engine
// how to start the application; the builders (groups/building/obexecutable.h) write it.
#pragma once

#include "kx_context.h"
#include "kx_export.h"

#include <optional>
#include <span>
#include <vector>

constexpr char16_t OB_EXE_INFO_ENTRY[] = u"ob.exe";

// Stored in this order as 16-bit units: the texts with their terminators, each list behind its count.
struct OB_EXE_INFO {
    bool may_record;
    std::u16string application;                    // its entry
    std::vector<std::u16string> dynamic_libraries; // file names
    // Entries by group id. The executable's groups refer to each other by these ids; a session that numbers
    // them otherwise resolves the references anew.
    std::vector<std::u16string> groups;

    bool operator==(const OB_EXE_INFO&) const = default;
};

std::u16string ob_store_exe_info(const OB_EXE_INFO& info);
std::optional<OB_EXE_INFO> ob_load_exe_info(std::u16string_view stored); // nothing when it is cut short

// Gives a new session the executable's library list, group ids, system types and application, whose class is
// the result. After a run-time error it is OB_NO_APPLICATION.
constexpr OB_CLASS_KEY OB_NO_APPLICATION = ob_class_key(OB_NO_GROUP, OB_NO_CLASS);
KX_API OB_CLASS_KEY ob_init_executable(COB_THIS* ctx, const char16_t* path);
