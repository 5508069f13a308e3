// Builds an executable from the sources in a folder: kxbuild FOLDER [PICTURE]... [-o FILE]
// Registers classes for automation: kxbuild --register [FILE.reg]...
//
// Every object of the folder and its subfolders goes in, also those that scripts only name in a text.
// The pictures that classes name go in too, and those of the command line, which only scripts name. They are
// looked for from the folder on. NAME.ico beside NAME.sra is the application's icon.
#include "classes/types/obancest.h"
#include "com/com_classes.h"
#include "core/context/obcontext.h"
#include "core/context/obentryname.h"
#include "groups/building/obcompile.h"
#include "groups/building/obexecutable.h"
#include "groups/loading/obliblist.h"
#include "groups/storage/obexeinfo.h"
#include "host/run/kxproduct.h"
#include "numbers/classes.h"
#include "ole/floor/kxroiregistry.h"
#include "os/os_module.h"
#include "os/os_process.h"
#include "os/os_turn.h"
#include "rowboard/fnrblibrary.h"
#include "shr/files/shr_build.h"
#include "shr/files/shr_library.h"
#include "shr/text/shr_names.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <map>
#include <ranges>
#include <set>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

constexpr char USAGE[] = "usage: kxbuild FOLDER [PICTURE]... [-o FILE]\n"
                         "Builds the application whose sources are in FOLDER into the executable FILE,\n"
                         "or into one named like the application: here, or in FOLDER if that has the name.\n"
                         "The pictures that its classes name go in by themselves. Name those that only its\n"
                         "scripts name, or a folder of such.\n"
                         "\n"
                         "       kxbuild --register [FILE.reg]...\n"
                         "Registers the classes that the files describe, or without one the engine's own.\n"
                         "\n"
                         "       kxbuild --version\n";

using Store = decltype(&FN_RowboardStore);

// What the sources of one extension become. The compiler takes all that have no other way into the library.
struct Kind {
    fs::path entry;
    Store store = nullptr;
};
const std::map<fs::path, Kind> KINDS = {
    {".sra", {".apl"}},
    {".srf", {".fun"}},
    {".srm", {".men"}},
    {".srs", {".str"}},
    {".sru", {".udo"}},
    {".srw", {".win"}},
    {".srx", {".xxy"}},
    {".srd", {".rbo", FN_RowboardStore}},
    {".srp", {".srp", FN_PipelineStore}},
};

constexpr std::string_view SOURCE_BEGINS[] = {"global type ", "global variables", "forward\n",
                                              "forward\r",    "rowboard ",        "pipeline "};

[[noreturn]] void fail(const fs::path& file, const std::string& text) {
    throw std::runtime_error(file.string() + ": " + text);
}

std::u16string wide(const fs::path& path) {
    return shr_from_utf8(path.native());
}

// --- Sources -----------------------------------------------------------------------------------------------

// The text gets the line ends of source entries.
std::u16string read_source(const fs::path& file) {
    std::ifstream in(file, std::ios::binary);
    if (!in)
        fail(file, "can't be read");
    std::u16string text;
    uint32_t number = 0;
    for (std::string line; std::getline(in, line);) {
        if (++number == 1 && line.starts_with("\xEF\xBB\xBF"))
            line.erase(0, 3);
        if (line.ends_with('\r'))
            line.pop_back();
        const std::optional<std::u16string> units = shr_bytes_to_wide(line, SHR_UTF8);
        if (!units || units->find(u'\0') != units->npos)
            fail(file.string() + ":" + std::to_string(number) + ":1", "this is no UTF-8 text");
        text += *units + u"\r\n";
    }
    return text;
}

// Whether a file with another ending looks like a source all the same: by the ending of a library's entry, or
// by how it begins.
bool seems_a_source(const fs::path& file) {
    const auto is_entry = [&](const auto& kind) {
        return kind.second.entry == file.extension();
    };
    if (std::ranges::any_of(KINDS, is_entry))
        return true;
    char begin[32] = {};
    if (fs::is_regular_file(file))
        std::ifstream(file, std::ios::binary).read(begin, sizeof begin);
    return std::ranges::any_of(SOURCE_BEGINS, [&](std::string_view word) {
        return std::string_view(begin, sizeof begin).starts_with(word);
    });
}

// Whether scripts couldn't tell two sources of the same name apart. They know a class by its name alone. A
// Rowboard object stands in the way only of classes that variables have, and a pipeline in nobody's.
bool hide_each_other(const fs::path& extension, const fs::path& other) {
    const auto either_is = [&](std::string_view kind) {
        return extension == kind || other == kind;
    };
    return !either_is(".srp") && !(either_is(".srd") && (either_is(".sra") || either_is(".srf")));
}

// The source of a Rowboard object or a pipeline.
struct Definition {
    fs::path file;
    std::u16string entry;
    std::u16string text;
    Store store;
};

struct Project {
    explicit Project(const fs::path& source_folder) : folder(source_folder) {
        add_folder(folder);
        if (application.empty())
            fail(folder, "has no application (a file NAME.sra)");
    }

    // Scripts name a picture as it is seen from the project's folder. A folder stands for all that it holds.
    void add_pictures(const fs::path& named) {
        std::error_code error;
        const fs::path found = fs::exists(folder / named, error) ? folder / named : named;
        if (!fs::exists(found, error))
            fail(named, std::strerror(ENOENT));
        if (!fs::is_directory(found)) {
            pictures.push_back(wide(fs::relative(found, folder)));
            return;
        }
        for (const fs::path& file : fs::recursive_directory_iterator(found)) {
            if (fs::is_regular_file(file) && !file.filename().native().starts_with('.'))
                pictures.push_back(wide(fs::relative(file, folder)));
        }
    }

    // Hidden files and folders are passed over. A folder that links lead to again, or back to, is read once.
    void add_folder(const fs::path& searched) {
        std::error_code error;
        if (!folders.insert(fs::canonical(searched, error)).second)
            return;
        const fs::directory_iterator listing(searched, error);
        if (error)
            fail(searched, error.message());
        for (const fs::path& path : std::set<fs::path>(listing, {})) {
            if (path.filename().native().starts_with('.'))
                continue;
            if (fs::is_directory(path, error))
                add_folder(path);
            else
                add(path);
        }
    }

    void add(const fs::path& file) {
        const std::string extension = shr_to_utf8(ob_lowered(wide(file.extension())));
        if (!extension.starts_with(".sr") || extension.size() != 4) {
            if (seems_a_source(file))
                std::cerr << file.string() << ": warning: passed over, since no source ends in \""
                          << extension << "\"\n";
            return;
        }
        if (!KINDS.contains(extension))
            fail(file, "sources of this kind can't be compiled");
        if (extension == ".sra" && !application.empty())
            fail(file, "is a second application beside " + application.string());
        if (extension == ".sra")
            application = file;
        const Kind& kind = KINDS.at(extension);
        const std::u16string entry = wide(file.filename().replace_extension(kind.entry));
        if (const auto [other, is_new] = files.emplace(ob_lowered(entry), file); !is_new)
            fail(file, "is named like " + other->second.string() + ", but for case or folder");
        for (const auto& [other, other_kind] : KINDS) {
            const auto found =
                files.find(ob_lowered(wide(fs::path(entry).replace_extension(other_kind.entry))));
            if (found != files.end() && other != extension && hide_each_other(extension, other))
                fail(file, "has the name of " + found->second.string() + ": scripts can't tell them apart");
        }
        if (kind.store)
            definitions.push_back({file, entry, read_source(file), kind.store});
        else
            sources.push_back({entry, read_source(file)});
    }

    fs::path folder;
    std::set<fs::path> folders; // those that have been read, without links
    fs::path application;       // its source
    std::vector<OB_ENTRY_SOURCE> sources;
    std::vector<Definition> definitions;
    std::vector<std::u16string> pictures;     // that only scripts name
    std::map<std::u16string, fs::path> files; // by entry, lowered
};

// --- Building ----------------------------------------------------------------------------------------------

// The folder for the unfinished library, which is locked while its build runs. One with such a library but no
// lock was left by a build that was killed, and the same user's next build takes it away.
class TemporaryFolder {
public:
    TemporaryFolder() {
        const fs::path parent = fs::absolute(fs::temp_directory_path());
        remove_abandoned(parent);
        std::string name = (parent / PREFIX) += "XXXXXX";
        if (!mkdtemp(name.data()))
            fail(name, std::strerror(errno));
        path = name;
        turn_.emplace(name, 0);
    }
    ~TemporaryFolder() { remove(path); }
    TemporaryFolder(const TemporaryFolder&) = delete;
    TemporaryFolder& operator=(const TemporaryFolder&) = delete;

    fs::path library() const { return path / LIBRARY; }

private:
    static constexpr char PREFIX[] = "kxbuild-";
    static constexpr char LIBRARY[] = "application.kxl";

    static std::vector<fs::path> files_in(const fs::path& folder) {
        std::error_code ignored;
        const fs::directory_iterator listing(folder, ignored);
        return {begin(listing), end(listing)};
    }

    // Whatever else somebody has put there stays, and the folder with it.
    static void remove(const fs::path& folder) {
        std::error_code ignored;
        for (const fs::path& file : files_in(folder)) {
            if (is_draft(file))
                fs::remove(file, ignored);
        }
        fs::remove(folder, ignored);
    }

    static bool is_draft(const fs::path& file) {
        return file.filename().native().starts_with(LIBRARY) && file.extension() == ".new";
    }

    // A new folder is empty until it is locked.
    static bool is_from_a_build(const fs::path& folder) {
        struct stat status;
        if (!folder.filename().native().starts_with(PREFIX) || lstat(folder.c_str(), &status) != 0 ||
            !S_ISDIR(status.st_mode) || status.st_uid != geteuid())
            return false;
        const std::vector<fs::path> files = files_in(folder);
        return !files.empty() && std::ranges::all_of(files, is_draft);
    }

    static void remove_abandoned(const fs::path& parent) {
        for (const fs::path& folder : files_in(parent)) {
            if (is_from_a_build(folder) && OsTurn(folder, 0).state() == OsLockState::Held)
                remove(folder);
        }
    }

    fs::path path;
    std::optional<OsTurn> turn_;
};

// The source of an entry. One that has none was made for the `proxyname` of a class.
std::string origin_of(const Project& project, const std::u16string& entry) {
    if (const auto file = project.files.find(ob_lowered(entry)); file != project.files.end())
        return file->second.string();
    const std::string folder = project.folder.string();
    return entry.empty() ? folder : folder + ": proxy " + shr_to_utf8(ob_object_name_of(entry));
}

// The library lies in a new folder of the build's own, so nothing else can be wrong with it.
[[noreturn]] void fail_for_room(const char16_t* library) {
    fail(fs::path(library).parent_path().parent_path(),
         "can't take what is built: is the disk full? TMPDIR names another folder");
}

// Scripts would always get the system's class. A function has a name of another kind, and nobody has to name
// the application.
void refuse_names_of_the_system(COB_THIS* ctx, const Project& project) {
    for (const OB_ENTRY_SOURCE& source : project.sources) {
        const bool is_class = !source.entry.ends_with(u".fun") && !source.entry.ends_with(u".apl");
        if (is_class && ob_is_a_system_class(ctx, std::u16string(ob_object_name_of(source.entry)).c_str()))
            fail(project.files.at(ob_lowered(source.entry)),
                 "has the name of a type of the system's: scripts can't tell them apart");
    }
}

bool compile(COB_THIS* ctx, const Project& project, const char16_t* library) {
    ob_set_liblist(ctx, &library, 1, false);
    refuse_names_of_the_system(ctx, project);
    ob_set_default_appl(ctx, library, wide(project.application.stem()).c_str());
    const bool compiled = ob_compile_sources(ctx, library, project.sources);
    for (const OB_COMPILE_ERROR& error : ob_cm_errors(ctx)) {
        if (error.number == OB_CM_SOURCE_UNUSABLE)
            fail_for_room(library);
        std::cerr << origin_of(project, error.entry);
        if (error.line)
            std::cerr << ':' << error.line << ':' << error.column;
        std::cerr << ": " << (error.warning ? "warning: " : "") << shr_to_utf8(error.text) << '\n';
    }
    return compiled;
}

bool store_definitions(COB_THIS* ctx, const Project& project, const char16_t* library) {
    constexpr std::string_view LINE = "line ";
    bool stored = true;
    for (const auto& [file, entry, text, store] : project.definitions) {
        std::string mistake = shr_to_utf8(store(ctx, library, wide(file.stem()), text));
        if (mistake.empty())
            continue;
        if (mistake == shr_to_utf8(FN_LIBRARY_NOT_WRITTEN))
            fail_for_room(library);
        stored = false;
        if (mistake.starts_with(LINE))
            mistake.insert(mistake.find(':'), ":1").erase(0, LINE.size());
        else
            mistake.insert(0, " ");
        std::cerr << file.string() << ':' << mistake << '\n';
    }
    return stored;
}

void check_application(COB_THIS* ctx, const Project& project) {
    uint16_t handle;
    OB_GROUP* group = ob_get_appl_info(ctx, &handle);
    if (!group || ob_get_ancestor_system_class(ctx, &group, handle) != classes::application)
        fail(project.application, "its type doesn't descend from application, or lies in a namespace");
}

// Where the text has the name as a word, if it can in a line that has the field too: ":LINE:COLUMN".
std::string place_in(std::u16string text, const OB_RESOURCE_PROBLEM& problem) {
    const auto is_part_of_name = [&](size_t at) {
        return at < text.size() && shr_is_script_name_unit(text[at]);
    };
    text = ob_lowered(text);
    const std::u16string name = ob_lowered(problem.name);
    const std::u16string field = ob_lowered(problem.field);
    std::string place;
    for (size_t at = 0; !name.empty() && (at = text.find(name, at)) != text.npos; at += name.size()) {
        if (is_part_of_name(at - 1) || is_part_of_name(at + name.size()))
            continue;
        const size_t line = text.rfind(u'\n', at) + 1;
        const bool has_field = std::u16string_view(text).substr(line, at - line).find(field) != text.npos;
        if (place.empty() || has_field)
            place = ':' + std::to_string(std::ranges::count(text.substr(0, at), u'\n') + 1) + ':' +
                    std::to_string(at - line + 1);
        if (has_field)
            break;
    }
    return place;
}

// The line of a script; the class is told only in the older of the two ways to begin an event.
std::string place_of_script(const std::u16string& text, const OB_RESOURCE_PROBLEM& problem) {
    const std::u16string class_event = u"on " + problem.field + u"." + problem.name;
    const std::u16string event = u"event " + problem.name;
    uint32_t number = 0;
    for (const auto units : std::views::split(text, u'\n')) {
        const std::u16string line = ob_lowered({units.begin(), units.end()});
        if (++number; line.starts_with(ob_lowered(class_event)) || line.starts_with(ob_lowered(event)))
            return ':' + std::to_string(number + problem.script_line - 1) + ":1";
    }
    return {};
}

// A name that an entry has inherited stands in another source.
std::string place_of(const Project& project, const OB_RESOURCE_PROBLEM& problem) {
    std::vector<std::pair<std::u16string, const std::u16string*>> texts;
    for (const OB_ENTRY_SOURCE& source : project.sources)
        texts.emplace_back(ob_lowered(source.entry), &source.text);
    for (const Definition& definition : project.definitions)
        texts.emplace_back(ob_lowered(definition.entry), &definition.text);
    const auto is_named = [&](const auto& text) {
        return shr_names_equal(ob_object_name_of(text.first), ob_object_name_of(problem.entry));
    };
    const size_t others = std::ranges::stable_partition(texts, is_named).size();
    for (const auto& [name, text] : texts) {
        const std::string place =
            problem.script_line ? place_of_script(*text, problem) : place_in(*text, problem);
        if (!place.empty())
            return project.files.at(name).string() + place;
    }
    return (others < texts.size() ? project.files.at(texts.front().first) : project.folder).string();
}

std::string read_icon(const Project& project) {
    std::ifstream in(fs::path(project.application).replace_extension(".ico"), std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
}

bool link(COB_THIS* ctx, const Project& project, const char16_t* library, const fs::path& output) {
    const std::u16string output_file = wide(fs::absolute(output));
    const std::string icon = read_icon(project);
    fs::current_path(project.folder);
    ShrList* objects = ob_list_lib_entries_by_type(ctx, library, 0, 0);
    std::vector<const char16_t*> entries;
    for (const char16_t* entry : ShrElements<char16_t>(objects))
        entries.push_back(entry);
    for (const Definition& definition : project.definitions)
        entries.push_back(definition.entry.c_str());
    std::vector<const char16_t*> pictures;
    for (const std::u16string& picture : project.pictures)
        pictures.push_back(picture.c_str());
    std::vector<OB_RESOURCE_PROBLEM> problems;
    OB_BUILD_RECORD record = {.output_file = output_file.c_str(),
                              .more_entries = entries,
                              .more_files = pictures,
                              .icon = icon,
                              .problems = &problems};
    const bool built = ob_create_executable(ctx, &record, nullptr, 0);
    ob_free_block_list(ctx, objects);
    std::set<std::string> told; // Heirs have the problems of their ancestors again.
    for (const OB_RESOURCE_PROBLEM& problem : problems) {
        const std::string line = place_of(project, problem) + (problem.is_warning ? ": warning: " : ": ") +
                                 shr_to_utf8(problem.text);
        if (told.insert(line).second)
            std::cerr << line << '\n';
    }
    for (const char16_t* message : ShrElements<char16_t>(ob_get_link_error_list(ctx)))
        std::cerr << output.string() << ": " << (built ? "warning: " : "") << shr_to_utf8(message) << '\n';
    return built;
}

fs::path default_output(const Project& project) {
    const fs::path name = project.application.stem();
    if (std::error_code error; !fs::equivalent(name, project.folder, error))
        return name;
    std::cout << "The executable is " << (name / name).string() << '\n';
    return name / name;
}

// Whether a build has made the file.
bool is_own_executable(const fs::path& file) {
    const std::unique_ptr<ShrLibrary, void (*)(ShrLibrary*)> library(
        shr_lib_open(wide(fs::absolute(file)).c_str(), ShrLibMode::Read), shr_lib_close);
    ShrLibEntry entry;
    return library && shr_lib_entry_info(library.get(), OB_EXE_INFO_ENTRY, &entry) == 0;
}

void build(const Project& project, fs::path output) {
    const bool is_named = !output.empty();
    if (!is_named)
        output = default_output(project);
    if (fs::is_directory(output))
        fail(output, "is a folder: name the executable with -o");
    if (!is_named && fs::exists(fs::symlink_status(output)) && !is_own_executable(output))
        fail(output, "is there, and wasn't built by kxbuild: name the executable with -o");
    if (access(fs::absolute(output).parent_path().c_str(), W_OK) != 0)
        fail(output, std::string("can't be written: ") + std::strerror(errno));
    for (const auto& [entry, source] : project.files) {
        if (std::error_code error; fs::equivalent(source, output, error))
            fail(output, "is a source and would be overwritten");
    }
    const TemporaryFolder temporary;
    const ShrDraft library(wide(temporary.library()).c_str()); // never completed
    const std::unique_ptr<COB_THIS, void (*)(COB_THIS*)> session(ob_open_build_session(),
                                                                 ob_close_build_session);
    if (!session)
        fail("kxbuild", "the engine's library kxvm126.kxl is missing or damaged");
    const bool compiled = compile(session.get(), project, library.path());
    if (!store_definitions(session.get(), project, library.path()) || !compiled)
        fail(output, "not built");
    check_application(session.get(), project);
    if (!link(session.get(), project, library.path(), output))
        fail(output, "not built");
}

} // namespace

static void register_classes(std::span<const std::string> files) {
    OsModule* engine = os_module_self();
    if (files.empty() && KXROI_OLEUpdateRegistry(nullptr, nullptr, engine, engine, false))
        throw std::runtime_error("the engine's folder isn't known");
    for (const std::string& file : files) {
        if (com_import_registration(wide(file).c_str()) < 0)
            fail(file, "is no registration file that can be read");
    }
}

int main(int count, char** arguments) try {
    constexpr int WRONG_USE = 2;
    os_open_standard_descriptors();
    std::vector<std::string> words(arguments + 1, arguments + count);
    if (words == std::vector<std::string>{"--version"}) {
        std::cout << "kxbuild " << KX_MAJOR_VERSION << '.' << KX_MINOR_VERSION << '.' << KX_FIXES_VERSION
                  << '.' << KX_BUILD_NUMBER << '\n';
        return EXIT_SUCCESS;
    }
    if (!words.empty() && words[0] == "--register") {
        register_classes(std::span(words).subspan(1));
        return EXIT_SUCCESS;
    }
    fs::path output;
    if (const auto option = std::ranges::find(words, "-o"); words.end() - option >= 2) {
        output = option[1];
        words.erase(option, option + 2);
    }
    if (words.empty() || std::ranges::any_of(words, [](auto& word) { return word.starts_with('-'); })) {
        std::cerr << USAGE;
        return WRONG_USE;
    }
    Project project(words[0]);
    for (const std::string& picture : std::span(words).subspan(1))
        project.add_pictures(picture);
    build(project, output);
    return EXIT_SUCCESS;
} catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return EXIT_FAILURE;
}
