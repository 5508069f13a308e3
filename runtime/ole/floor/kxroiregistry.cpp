#include "ole/floor/kxroiregistry.h"

#include "os/os_module.h"
#include "shr/files/shr_settings.h"
#include "shr/text/shr_text.h"

#include <span>

namespace {

#define SESSION_ID u"{DDDD0001-DDDD-1000-8000-080009AC61A9}"
#define LIBRARY_ID u"{DDDD0002-DDDD-1000-8000-080009AC61A9}"
#define SESSION_KEY u"CLSID\\" SESSION_ID
#define LIBRARY_KEY u"TYPELIB\\" LIBRARY_ID u"\\1.0"
#define PROGRAMS_KEY u"Software\\Microsoft\\Windows\\CurrentVersion\\App Paths"

constexpr char16_t CLASSES[] = u"HKEY_CLASSES_ROOT";
constexpr char16_t MACHINE[] = u"HKEY_LOCAL_MACHINE";

constexpr KXROI_RegistryEntry SERVER_ENTRIES[] = {
    {CLASSES, u"Korvex.Application", u"", u"Korvex Automation"},
    {CLASSES, u"Korvex.Application\\CLSID", u"", SESSION_ID},
    {CLASSES, u"Korvex.Application\\CurVer", u"", u"Korvex.Application.12.6"},
    {CLASSES, u"Korvex.Application\\NotInsertable", u"", u""},
    {CLASSES, u"Korvex.Application.12.6", u"", u"Korvex 12.6 Automation"},
    {CLASSES, u"Korvex.Application.12.6\\CLSID", u"", SESSION_ID},
    {CLASSES, u"Korvex.Application.12.6\\NotInsertable", u"", u""},
    {CLASSES, SESSION_KEY, u"", u"Korvex Automation"},
    {CLASSES, SESSION_KEY u"\\ProgID", u"", u"Korvex.Application.12.6"},
    {CLASSES, SESSION_KEY u"\\VersionIndependentProgID", u"", u"Korvex.Application"},
    {CLASSES, SESSION_KEY u"\\InProcServer32", u"", u"%2\\kxvm126.dll"},
    {CLASSES, SESSION_KEY u"\\InProcServer32", u"ThreadingModel", u"Apartment"},
    {CLASSES, SESSION_KEY u"\\NotInsertable", u"", u""},
    {CLASSES, SESSION_KEY u"\\Programmable", u"", u""},
    {CLASSES, SESSION_KEY u"\\TypeLib", u"", LIBRARY_ID},
    {CLASSES, LIBRARY_KEY, u"", u"Korvex Automation Type Library"},
    {CLASSES, LIBRARY_KEY u"\\0\\Win32", u"", u"%2\\KXAEN126.TLB"},
    {CLASSES, LIBRARY_KEY u"\\9\\Win32", u"", u"%2\\KXAEN126.TLB"},
    {MACHINE, PROGRAMS_KEY u"\\KX260.EXE", u"", u"%1\\KX260.EXE"},
};

constexpr KXROI_RegistryEntry REPORT_ENTRIES[] = {
    {CLASSES, u".hvr", u"", u"Halvorn.Report.12.6"},
    {CLASSES, u"Halvorn.Report", u"", u"Halvorn Report"},
    {CLASSES, u"Halvorn.Report\\CurVer", u"", u"Halvorn.Report.12.6"},
    {CLASSES, u"Halvorn.Report.12.6", u"", u"Halvorn Report"},
    {CLASSES, u"Halvorn.Report.12.6\\Shell\\Open\\command", u"", u"\"%1\\TY126.EXE\" %%1"},
    {MACHINE, PROGRAMS_KEY u"\\TY126.EXE", u"", u"%1\\TY126.EXE"},
};

std::optional<std::u16string> folder_of(const char16_t* given, OsModule* module) {
    if (given || !module)
        return given ? std::optional(given) : std::nullopt;
    const std::u16string path = os_module_path(module);
    return path.substr(0, path.rfind(u'/'));
}

} // namespace

int32_t KXROI_WriteRegistryEntry(const char16_t* program_folder, const char16_t* engine_folder,
                                 const KXROI_RegistryEntry& entry) {
    std::u16string data;
    for (const char16_t* next = entry.data; *next; ++next) {
        const bool is_escaped = *next == u'%' && next[1];
        next += is_escaped;
        if (is_escaped && (*next == u'1' || *next == u'2'))
            data += *next == u'1' ? program_folder : engine_folder;
        else
            data += *next;
    }
    const std::u16string key = std::u16string(entry.root) + u'\\' + entry.key;
    return shr_settings_set(key, entry.value_name, {ShrSettingType::Text, shr_to_utf8(data)}) ? 0 : -1;
}

int32_t KXROI_OLEUpdateRegistry(const char16_t* program_folder, const char16_t* engine_folder,
                                OsModule* program, OsModule* engine, uint32_t reports) {
    using Entries = std::span<const KXROI_RegistryEntry>;
    const auto first = folder_of(program_folder, program), second = folder_of(engine_folder, engine);
    if (!first || !second)
        return -1;
    for (const KXROI_RegistryEntry& entry : reports ? Entries(REPORT_ENTRIES) : Entries(SERVER_ENTRIES))
        KXROI_WriteRegistryEntry(first->c_str(), second->c_str(), entry);
    return 0;
}
