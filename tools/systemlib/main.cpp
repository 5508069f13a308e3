// Makes the engine's own library, and the type library of its automation session:
// make_system_library FOLDER-OF-THE-DEFINITION LIBRARY TYPE-LIBRARY
#include "core/context/obcontext.h"
#include "groups/building/obcompile.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obloader.h"
#include "groups/storage/obgroupops.h"
#include "groups/storage/obsource.h"
#include "ole/server/kxolesession.h"
#include "rowboard/fnrblibrary.h"
#include "shr/files/shr_build.h"
#include "shr/files/shr_resource.h"
#include "shr/text/shr_text.h"
#include "typegroup.h"

#include <fstream>
#include <iostream>
#include <map>
#include <set>

namespace fs = std::filesystem;

namespace {

// Written by the first session and opened by the second, so both have to use this name.
constexpr char16_t TYPES_ENTRY[] = u"_typedef.grp";

// A session for which the library being made is the engine's own.
class Session {
public:
    explicit Session(const std::u16string& library) : ctx(ob_mgr_init_ex(log_, heap_, library.c_str())) {
        ob_set_mode(ctx, OB_MODE_MINIMUM);
    }
    // The context goes first, since it was made from the heap and the log.
    ~Session() {
        ob_mgr_terminate(ctx);
        shr_heap_destroy(heap_);
        shr_log_destroy(log_);
    }
    Session(const Session&) = delete;
    Session& operator=(const Session&) = delete;

private:
    // Members are initialized in the order of their declaration, not of the initializer list. Both
    // of these therefore have to stand above ctx, whose initializer uses them.
    ShrLog* const log_ = shr_log_create();
    ShrHeap* const heap_ = shr_heap_create(0x10000);

public:
    COB_THIS* const ctx;
};

// Builds the group in memory and writes it as an entry of the library, which has to exist already.
// The group becomes the context's system group before anything is declared in it.
void write_system_types(const fs::path& folder, const std::u16string& library) {
    const Session session(library);
    COB_THIS* ctx = session.ctx;
    OB_GROUP* group = ob_create_group_structure(ctx, u"_typedef");
    ob_loader_register(ctx, group, {library.c_str(), TYPES_ENTRY, OB_LOCK_SYSTEM});
    ctx->sys_group = group;
    ctx->sys_group_id = group->id;
    ob_open_group_id(ctx, group->id);
    declare_system_types(ctx, group, Definition(folder));
    // Its times stay 0, before those of every application: making it anew never sends them to be rebuilt.
    group->modified_time = group->ancestor_time = 0;
    // Set before the entry is written, so that the stored group counts as built.
    group->set_build_state(OB_BUILD_COMPLETE);
    require(ob_group_write_entry(ctx, library.c_str(), group->id, false, nullptr) == 0, "can't write",
            TYPES_ENTRY);
    ob_close_group(ctx);
}

// Works in a session of its own, which reads the system types back from the library. They have to
// be written by then.
void compile_objects(const fs::path& folder, const std::u16string& library) {
    // "window.sru" is compiled as the entry "window.udo". An extension that is missing here makes
    // at() throw; .srd files are sorted out before.
    const std::map<fs::path, fs::path> compiled_as = {{".sra", ".apl"}, {".sru", ".udo"}};
    const Session session(library);
    std::vector<OB_ENTRY_SOURCE> sources;
    // A directory is listed in no particular order. The set sorts the paths, so that the same
    // folder gives the same sequence of entries.
    for (const fs::path& file : std::set<fs::path>(fs::directory_iterator(folder), {})) {
        if (file.extension() != ".srd") {
            sources.push_back(
                {file.filename().replace_extension(compiled_as.at(file.extension())).u16string(),
                 read_text(file)});
            continue;
        }
        // Empty on success, else the text of what went wrong.
        const std::u16string mistake =
            FN_RowboardStore(session.ctx, library.c_str(), file.stem().u16string(), read_text(file));
        require(mistake.empty(), "can't store", file.u16string() + u": " + mistake);
    }

    require(ob_open_typedef_group(session.ctx, library.c_str(), TYPES_ENTRY, 0), "can't read", TYPES_ENTRY);
    // Kept in a variable, since arguments are evaluated in no fixed order: within one call of
    // require, the report could be fetched before anything was compiled.
    const bool compiled = ob_compile_sources(session.ctx, library.c_str(), sources);
    require(compiled, "can't compile the objects:", ob_cm_error_report(session.ctx));
}

// The files KIND/NUMBER.*
void store_resources(const fs::path& folder, const std::u16string& library) {
    for (const ShrResourceKind kind : SHR_RESOURCE_KINDS) {
        std::error_code none_of_the_kind;
        // With an error code, a folder that isn't there gives an empty range instead of an
        // exception, so a kind may have no resources.
        for (const fs::path& file :
             fs::directory_iterator(folder / shr_resource_kind_name(kind), none_of_the_kind)) {
            std::ifstream input(file, std::ios::binary);
            const std::string bytes(std::istreambuf_iterator<char>(input), {});
            // "12.png" is stored under 12; a name that doesn't begin with a number throws.
            const auto number = static_cast<uint32_t>(std::stoul(file.stem()));
            // Reading by buffer iterators leaves the state of the stream alone, so reaching the
            // end doesn't count as a failure here, but a file that couldn't be opened does.
            require(input && shr_resource_store(library.c_str(), kind, number, bytes), "can't store",
                    file.u16string());
        }
    }
}

// Each step writes to the draft's path. A failed one throws past complete(), which is thus reached
// only with everything in place. The types precede the objects, which are compiled against them.
void make_library(const fs::path& folder, const fs::path& file) {
    ShrDraft draft(file.u16string().c_str());
    const std::u16string library = draft.path();
    require(shr_lib_create(library.c_str(), nullptr) == 0, "can't create", library);
    write_system_types(folder, library);
    compile_objects(folder / "objects", library);
    store_resources(folder / "resources", library);
    require(draft.complete(), "can't write", file.u16string());
}

} // namespace

// The try covers the whole body: a failure in any step prints its message and ends with 1.
int main(int count, char** arguments) try {
    require(count == 4, "usage: make_system_library", u"FOLDER LIBRARY TYPE-LIBRARY");
    make_library(arguments[1], arguments[2]);
    const std::u16string types = shr_from_utf8(arguments[3]);
    require(KXOLE_SessionTypeLibrary()->save(types.c_str()) >= 0, "can't write", types.c_str());
    ob_destroy_group_loader_factory();
} catch (const std::exception& failure) {
    std::cerr << failure.what() << '\n';
    return 1;
}
