/*
 * Writes a group's entries into a library one after another, and finds out whether a library has a
 * source entry for a group. ob_group_write_entry gets the group by its id, opens the library,
 * writes the compiled entry, then the source entry if asked for, and last deals with the
 * properties; the first error skips the steps after it. The open library is state of the context:
 * write_entry opens and closes single entries in it, but leaves the library itself to its caller.
 */
#include "groups/obsource.h"

#include "core/obentryname.h"
#include "core/obmemory.h"
#include "groups/obdump.h"
#include "groups/obentry.h"
#include "groups/obgroupio.h"
#include "groups/obgrptab.h"
#include "groups/obownclasses.h"
#include "kx_trace.h"
#include "shr/shr_library.h"

#include <algorithm>
#include <string>

namespace {

// A text of length zero counts as no text.
bool has_text(const OB_SOURCE_TEXT& source) {
    return source.text && source.length;
}

// Looks at the texts of the types first, then at the routines of the group's own classes; one hit
// is enough.
bool has_sources(const OB_GROUP* group) {
    const OB_TYPE_DESCRIPT_TABLE* types = group->types->types;
    for (const OB_TYPE_DESCRIPT* type : std::span(types->descriptors, types->used)) {
        if (has_text(type->source) || has_text(type->variable_source) || has_text(type->proto_source) ||
            has_text(type->proto_section))
            return true;
    }
    for (const OB_TYPE_DESCRIPT* type : ob_own_classes(group)) {
        const auto scripted = [](const OB_ROUTINE_ENTRY& routine) {
            return routine.source && routine.source_length;
        };
        if (type->routines &&
            std::ranges::any_of(std::span(type->routines->entries, type->routines->used), scripted))
            return true;
    }
    return false;
}

uint32_t write_sources(COB_THIS* ctx, const OB_GROUP* group) {
    // Having no sources isn't an error: nothing is written, and ob_group_read_source takes an
    // entry of size 0 as success.
    if (!has_sources(group))
        return OB_ERROR_NONE;
    KX_NOT_BUILT(ctx, "writing script sources");
    return ob_refuse_write(ctx);
}

// Writes one entry of the open library.
template <class Write>
uint32_t write_entry(COB_THIS* ctx, const char16_t* what, const char16_t* entry, const char16_t* comment,
                     Write write) {
    uint32_t error = ob_open_entry_for_write(ctx, entry, comment);
    if (error) {
        kx_trace(ctx, OB_TRACE_ERRORS, u"Error %d opening %s entry %s\n", error, what, entry);
        return error;
    }
    error = write();
    // Closed even after a failed write, so that no entry stays open; the error of the write is
    // then the one returned.
    const uint32_t closed = ob_close_entry(ctx);
    if (!error)
        error = closed;
    if (error)
        kx_trace(ctx, OB_TRACE_ERRORS, u"Error %d writing %s entry %s\n", error, what, entry);
    return error;
}

uint32_t write_source_entry(COB_THIS* ctx, const OB_GROUP* group, const char16_t* entry,
                            const char16_t* comment) {
    char16_t* name = ob_get_source_entry_name(ctx, entry);
    if (!name)
        return OB_ERROR_WRITE;
    const uint32_t error =
        write_entry(ctx, u"source", name, comment, [&] { return write_sources(ctx, group); });
    ob_free_memory(ctx, name);
    return error;
}

// A group that was compiled anew has numbered its classes and members anew: older properties would be those
// of others. One that was loaded keeps its entry until somebody asks for the properties.
uint32_t write_properties(COB_THIS* ctx, const OB_GROUP* group, bool compiled_anew) {
    // Neither null nor UINTPTR_MAX points to a set of properties, so with both the code goes on to
    // the deletion below.
    const auto set = reinterpret_cast<uintptr_t>(group->properties.load());
    if (set != 0 && set != UINTPTR_MAX) {
        KX_NOT_BUILT(ctx, "writing properties");
        return OB_ERROR_WRITE;
    }
    // A group named w_main loses the entry w_main.prp.
    if (compiled_anew)
        ob_lib_entry_delete(ctx, (std::u16string(group->name_text()) + u".prp").c_str());
    return OB_ERROR_NONE;
}

} // namespace

uint32_t ob_group_read_source(COB_THIS* ctx, const char16_t* library, const char16_t* entry, OB_GROUP*) {
    ShrLibrary* file = shr_lib_open(library, ShrLibMode::Read);
    if (!file) {
        kx_trace(ctx, OB_TRACE_ERRORS, u"Error %d opening library %s\n", OB_ERROR_OPEN, library);
        return OB_ERROR_OPEN;
    }
    char16_t* name = ob_get_source_entry_name(ctx, entry);
    ShrLibEntry info;
    const bool exists = name && shr_lib_entry_info(file, name, &info) == 0;
    ob_free_memory(ctx, name);
    shr_lib_close(file);
    // A name that couldn't be made and an entry that isn't there give the same answer.
    if (!exists)
        return OB_NO_SOURCES;
    if (info.size == 0)
        return OB_ERROR_NONE;
    constexpr uint32_t NOT_SCANNED = 4;
    return KX_NOT_BUILT(ctx, "reading script sources"), NOT_SCANNED;
}

uint32_t ob_group_write_entry(COB_THIS* ctx, const char16_t* library, uint32_t id, bool with_sources,
                              const char16_t* comment) {
    ctx->last_error = OB_ERROR_NONE;
    OB_GROUP* group = ob_group_data(ctx, id);
    if (!group)
        return OB_ERROR_OPEN;
    const bool building = ctx->mode == OB_MODE_BUILD;
    const bool compiled_anew = !group->shared_copied;
    // During a build the library is neither opened nor closed here, and the properties are left
    // alone.
    if (!building && ob_open_lib_for_write(ctx, library) != OB_ERROR_NONE)
        return OB_ERROR_OPEN;

    const char16_t* entry = group->entry_name;
    uint32_t error = write_entry(ctx, u"group", entry, nullptr, [&] { return ob_group_write(ctx, group); });
    if (!error && with_sources)
        error = write_source_entry(ctx, group, entry, comment);
    if (!error && !building)
        error = write_properties(ctx, group, compiled_anew);
    // Reached after an error too, so that the library doesn't stay open.
    if (!building)
        ob_close_lib(ctx);
    if (!error && shr_trace_category_on(ctx->trace, OB_TRACE_DUMP_SAVED))
        ob_dump_group(ctx, group);
    return error;
}
