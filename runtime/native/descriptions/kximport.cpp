#include "native/descriptions/kximport.h"

#include "classes/types/obancest.h"
#include "core/context/obcontext.h"
#include "engine/calls/rtargs.h"
#include "groups/building/obbuild.h"
#include "groups/loading/obliblist.h"
#include "h/obhost.h"
#include "native/descriptions/kxdescription.h"
#include "native/extensions/kxstate.h"
#include "os/os_path.h"
#include "shr/files/shr_build.h"
#include "shr/files/shr_library.h"
#include "shr/text/shr_text.h"

#include <cstdio>
#include <filesystem>
#include <fnmatch.h>

namespace fs = std::filesystem;

namespace {

// --- Both roads --------------------------------------------------------------------------------------------

OB_CONVERT_STATUS read_description(const char16_t* file, std::u16string* text) {
    const bool fits_a_line = std::u16string_view(file).find_first_of(u"\r\n") == std::u16string_view::npos;
    const std::unique_ptr<ObVexaDll> module = fits_a_line ? ObVexaDll::load(file) : nullptr;
    if (!module)
        return OB_CONVERT_NO_MODULE;
    if (!module->describe)
        return OB_CONVERT_NO_DESCRIPTION;
    std::u16string_view units;
    std::string_view bytes;
    const char16_t* given = nullptr;
    const bool returned = kx_run_guarded(u"KXX_GetDescription", [&] {
        given = module->describe();
        if (given && module->is_unicode)
            units = given;
        else if (given)
            bytes = reinterpret_cast<const char*>(given);
    });
    *text = module->is_unicode ? std::u16string(units) : shr_to_wide(bytes, shr_code_page());
    return returned && given ? OB_CONVERTED : OB_CONVERT_BAD_DESCRIPTION;
}

bool compile(COB_THIS* ctx, const char16_t* library, const ObVexaDllDT& module, const char16_t* file,
             ObVexaDialect dialect) {
    std::vector<OB_ENTRY_SOURCE> sources;
    for (const ObVexaClassDT& type : module.classes)
        sources.push_back(ob_native_class_source(type, file, dialect));
    return ob_compile_sources(ctx, library, sources);
}

// --- The command -------------------------------------------------------------------------------------------

template <class... Values>
void print(const char16_t* format, Values... values) {
    std::fputs(shr_to_utf8(shr_format(format, values...)).c_str(), stdout);
    std::fflush(stdout);
}

constexpr char16_t BUILD_FAULT[] = u"An exception throwed during parsing descriptions or building groups. \n";

// It tells of the first ancestor or type that neither the module nor the library declares.
bool check_names(COB_THIS* ctx, const ObVexaDllDT& module) {
    const auto is_class = [&](const std::u16string& name) {
        return std::ranges::count(module.classes, name, &ObVexaClassDT::name) ||
               ob_key_type(ob_class_by_name(ctx, name.c_str())) != OB_NO_CLASS;
    };
    for (const ObVexaClassDT& type : module.classes) {
        if (!is_class(type.ancestor)) {
            print(u"Can not find parent class:%s\n", type.ancestor.c_str());
            return false;
        }
        for (const ObVexaRoutineDT& routine : type.routines) {
            for (const std::u16string& name : routine.types) {
                if (ot_type_srch(name.c_str()) == OB_NO_ID && !is_class(name)) {
                    print(u"Undeclared type: %s \n%s", name.c_str(), BUILD_FAULT);
                    return false;
                }
            }
        }
    }
    return true;
}

std::u16string full_path(std::u16string_view path) {
    return shr_from_utf8(os_full_path(shr_to_utf8(path)));
}

bool import_module(COB_THIS* ctx, const char16_t* library, const std::u16string& file) {
    std::u16string text;
    switch (read_description(full_path(file).c_str(), &text)) {
    case OB_CONVERTED: break;
    case OB_CONVERT_NO_MODULE: print(u"Can not load Dll: %s!\n", file.c_str()); return false;
    case OB_CONVERT_NO_DESCRIPTION:
        print(u"Can not get function(KXX_GetDescription) entry point.\n");
        return false;
    default: print(BUILD_FAULT); return false;
    }
    const ObVexaDllDT module = ob_parse_description(text, ObVexaDialect::Import);
    if (!module.is_valid) {
        print(u"%s", module.message.c_str());
        return false;
    }
    if (!check_names(ctx, module))
        return false;
    const bool compiled = compile(ctx, library, module, file.c_str(), ObVexaDialect::Import);
    if (!compiled)
        print(u"%s", ob_cm_error_report(ctx).c_str());
    return compiled;
}

// The files are sorted, and have the folder as the pattern spells it.
std::vector<std::u16string> files_matching(std::u16string_view pattern) {
    const std::u16string folder(shr_folder_of(pattern));
    const std::string names = shr_to_utf8(shr_file_name_of(pattern));
    std::vector<std::u16string> files;
    std::error_code error;
    for (fs::directory_iterator at(os_native_path(shr_to_utf8(folder) + "."), error), end;
         !error && at != end; at.increment(error)) {
        const std::string name = at->path().filename();
        if (std::error_code ignored;
            at->is_regular_file(ignored) && fnmatch(names.c_str(), name.c_str(), FNM_CASEFOLD) == 0)
            files.push_back(folder + shr_from_utf8(name));
    }
    std::ranges::sort(files);
    return files;
}

// It is true when a module was imported. The messages name the library as `shown`.
bool import_all(const char16_t* library, const char16_t* shown, std::span<const char16_t* const> patterns) {
    COB_THIS* const callers = rt_get_current_this();
    COB_THIS* ctx = ob_open_build_session();
    bool any = false;
    if (ctx) {
        ob_set_liblist(ctx, &library, 1, false);
        for (const char16_t* pattern : patterns) {
            const std::vector<std::u16string> files = files_matching(pattern);
            if (files.empty())
                print(u"File: %s was not found.\n", pattern);
            for (const std::u16string& file : files) {
                const bool imported = import_module(ctx, library, file);
                print(u"Adding file: %s into KXD:%s ... %s!\n", file.c_str(), shown,
                      imported ? u"Succeeded" : u"Failed");
                any |= imported;
            }
        }
        ob_close_build_session(ctx);
    }
    rt_add_task(callers);
    return any;
}

void report_no_library(const std::u16string& library) {
    rt_show_message(shr_format(u"Can not create library: %s, press OK to exit", library.c_str()).c_str(),
                    u"Error", false);
}

} // namespace

OB_CONVERT_STATUS ob_convert_kxx_to_native_groups(COB_THIS* ctx, const char16_t* library,
                                                  const char16_t* module) {
    std::u16string text;
    if (const OB_CONVERT_STATUS failure = read_description(module, &text))
        return failure;
    const ObVexaDllDT described = ob_parse_description(text, ObVexaDialect::Conversion);
    if (!described.is_valid)
        return OB_CONVERT_BAD_DESCRIPTION;
    return compile(ctx, library, described, module, ObVexaDialect::Conversion) ? OB_CONVERTED
                                                                               : OB_CONVERT_NOT_COMPILED;
}

void ob_save_dll_to_kxd(int32_t count, const char16_t* const* arguments) {
    const bool adds = count > 1 && std::u16string_view(arguments[1]) == u"+";
    const int32_t first_pattern = adds ? 3 : 2;
    if (count < first_pattern)
        return;
    const std::u16string library = full_path(arguments[first_pattern - 1]);
    const std::span patterns(arguments + first_pattern, arguments + count);
    if (adds) {
        std::ignore = shr_lib_create(library.c_str(), nullptr); // One that is there stays.
        import_all(library.c_str(), library.c_str(), patterns);
        return;
    }

    ShrDraft draft(library.c_str());
    if (shr_lib_create(draft.path(), nullptr) < 0)
        return report_no_library(library);
    const bool imported = import_all(draft.path(), library.c_str(), patterns);
    if ((imported || !shr_lib_exists(library.c_str())) && !draft.complete())
        report_no_library(library);
}
