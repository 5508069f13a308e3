#include "groups/storage/obsource.h"

#include "classes/routines/obproto.h"
#include "classes/routines/obroutlist.h"
#include "classes/sources/obproperty.h"
#include "classes/sources/obscript.h"
#include "classes/types/obancest.h"
#include "classes/types/obtype.h"
#include "core/context/obentryname.h"
#include "core/context/obmemory.h"
#include "groups/building/obscan.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obliblist.h"
#include "groups/loading/obloader.h"
#include "groups/reports/obdump.h"
#include "groups/storage/obentry.h"
#include "groups/storage/obgroupio.h"
#include "kx_log.h"
#include "numbers/classes.h"
#include "numbers/slots.h"
#include "shr/text/shr_text.h"

namespace {

// --- The order of the source entry -------------------------------------------------------------------------

std::vector<OB_TYPE_DESCRIPT*> declared_types(COB_THIS* ctx, OB_GROUP* group) {
    std::vector<OB_TYPE_DESCRIPT*> types;
    uint16_t handle;
    OB_TYPE_KIND kind;
    for (uint32_t position = 0; ob_get_next_type(ctx, group, &position, &handle, &kind);)
        types.push_back(ob_declared_descriptor(group, handle));
    return types;
}

bool is_structure(COB_THIS* ctx, OB_GROUP* group, const OB_TYPE_DESCRIPT* type) {
    return type->class_decl &&
           ob_resolve_class(ctx, group, type->class_decl->ancestor).handle == classes::structure;
}

void add_class_places(OB_TYPE_DESCRIPT* type, std::vector<OB_SOURCE_PLACE>* places) {
    places->push_back({OB_BLOCK_CLASS, type});
    if (!type->class_decl)
        return;
    places->push_back({OB_BLOCK_PROTOTYPES, type, OB_CLASS_TEXT::Prototypes});
    places->push_back({OB_BLOCK_INSTANCE_VARIABLES, type, OB_CLASS_TEXT::InstanceVariables});
    places->push_back({OB_BLOCK_FORWARD_PROTOTYPES, type, OB_CLASS_TEXT::ForwardPrototypes});
    for (const OB_NAMED_ROUTINE& named : ob_named_routines(type)) {
        const bool event = named.prototype->routine & OB_ROUTINE_MARK;
        places->push_back({event ? OB_BLOCK_EVENT : OB_BLOCK_FUNCTION, type, {}, named});
    }
}

} // namespace

std::vector<OB_SOURCE_PLACE> ob_source_places(COB_THIS* ctx, OB_GROUP* group) {
    std::vector<OB_SOURCE_PLACE> head, structures, variables, classes;
    for (OB_TYPE_DESCRIPT* type : declared_types(ctx, group)) {
        const OB_TYPE_KIND kind = type->decl->kind();
        if (kind == OB_TYPE_INIT_SOURCE && head.empty())
            head = {{OB_BLOCK_NAMESPACE, type, OB_CLASS_TEXT::InstanceVariables}, {OB_BLOCK_FORWARD, type}};
        else if (kind == OB_TYPE_VAR_BLOCK)
            variables.push_back({OB_BLOCK_VARIABLES, type});
        else if (is_structure(ctx, group, type))
            structures.push_back({OB_BLOCK_CLASS, type});
        else if (kind == OB_TYPE_CLASS || kind == OB_TYPE_ENUM)
            add_class_places(type, &classes);
    }
    for (const std::vector<OB_SOURCE_PLACE>* part : {&structures, &variables, &classes})
        head.insert(head.end(), part->begin(), part->end());
    return head;
}

namespace {

// --- Reading -----------------------------------------------------------------------------------------------

bool is_routine(OB_BLOCK_KIND kind) {
    return kind == OB_BLOCK_EVENT || kind == OB_BLOCK_FUNCTION;
}

// Hands the blocks of a source entry to the places that had a text when it was written.
class SourceReader {
public:
    SourceReader(COB_THIS* ctx, OB_GROUP* group, const OB_SCANNED_SOURCE& source)
        : ctx_(ctx), group_(group), source_(source) {}

    // Blocks that are left over would be lost with the next save, so they fail it as missing ones do.
    bool run() {
        const std::vector<OB_SOURCE_PLACE> places = ob_source_places(ctx_, group_);
        const auto lock = ob_lock_first_use(ctx_, group_);
        for (const OB_SOURCE_PLACE& place : places) {
            if (had_text(place) && !(is_next(place.kind) && take(place)))
                return false;
        }
        return next_ == source_.blocks.size();
    }

private:
    bool is_next(OB_BLOCK_KIND kind) const {
        if (next_ == source_.blocks.size())
            return false;
        const OB_BLOCK_KIND found = source_.blocks[next_].kind;
        return found == kind || (is_routine(found) && is_routine(kind));
    }

    bool had_text(const OB_SOURCE_PLACE& place) const {
        if (place.kind == OB_BLOCK_NAMESPACE || place.kind == OB_BLOCK_FORWARD)
            return is_next(place.kind);
        if (!is_routine(place.kind))
            return place.type->decl->flags & ob_text_holder(place.which).flag;
        // No flag tells it of a routine. One without code may be a declaration alone, and the compiler
        // supplies create and destroy scripts without a text.
        const auto [prototype, routine] = place.named;
        const bool may_be_supplied = prototype->vtable_id == slots::korvobject::on_create ||
                                     prototype->vtable_id == slots::korvobject::on_destroy;
        return (routine->pcode && routine->pcode->code_size && !may_be_supplied) ||
               (is_next(place.kind) &&
                ob_text_declares(source_.texts[next_],
                                 ob_proto_name(group_, prototype) + prototype->is_event()));
    }

    // A text that is there already stays where it is, since other sessions may be reading it.
    bool take(const OB_SOURCE_PLACE& place) {
        std::u16string text = source_.texts[next_++];
        while (place.kind == OB_BLOCK_CLASS && is_next(OB_BLOCK_CONTINUATION))
            text += source_.texts[next_++];
        return text == place.text() || place.keep(ctx_, group_, text);
    }

    COB_THIS* ctx_;
    OB_GROUP* group_;
    const OB_SCANNED_SOURCE& source_;
    size_t next_ = 0;
};

// --- Writing -----------------------------------------------------------------------------------------------

// While it lives, the library is changed by the session itself.
class OwnChange {
public:
    OwnChange(COB_THIS* ctx, const char16_t* library)
        : ctx_(ctx), library_(library), was_known_(ob_loader_knows_file(ctx, library)) {}
    ~OwnChange() {
        if (was_known_)
            ob_loader_note_file(ctx_, library_);
    }
    OwnChange(const OwnChange&) = delete;
    OwnChange& operator=(const OwnChange&) = delete;

private:
    COB_THIS* const ctx_;
    const char16_t* const library_;
    const bool was_known_;
};

// Writes one entry of the open library.
template <class Write>
uint32_t write_entry(COB_THIS* ctx, const char16_t* what, const std::u16string& entry,
                     const char16_t* comment, Write write) {
    uint32_t error = ob_open_entry_for_write(ctx, entry.c_str(), comment);
    if (error) {
        kx_log(ctx, OB_LOG_ERRORS, u"Error %d opening %s entry %s\n", error, what, entry.c_str());
        return error;
    }
    error = write();
    const uint32_t closed = ob_close_entry(ctx);
    if (!error)
        error = closed;
    if (error)
        kx_log(ctx, OB_LOG_ERRORS, u"Error %d writing %s entry %s\n", error, what, entry.c_str());
    return error;
}

uint32_t write_text(COB_THIS* ctx, std::u16string_view text) {
    const size_t bytes = text.size() * sizeof(char16_t);
    if (bytes > UINT32_MAX)
        return ob_refuse_write(ctx);
    return bytes ? ob_write(ctx, text.data(), static_cast<uint32_t>(bytes)) : OB_ERROR_NONE;
}

// The compiled entry is written first and tells which blocks there are, so this comes before either.
bool settle_sources(COB_THIS* ctx, OB_GROUP* group, const std::vector<OB_SOURCE_PLACE>& places) {
    for (const OB_SOURCE_PLACE& place : places) {
        if (is_routine(place.kind) || !place.text().empty())
            continue;
        const bool settled = place.kind == OB_BLOCK_FORWARD_PROTOTYPES
                                 ? ob_build_prototype_section(ctx, group, place.type)
                                 : place.keep(ctx, group, {});
        if (!settled)
            return false;
    }
    return true;
}

uint32_t ob_group_src_write(COB_THIS* ctx, const std::vector<OB_SOURCE_PLACE>& places) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_group_src_write");
    std::u16string text;
    for (const OB_SOURCE_PLACE& place : places) {
        if (!place.text().empty())
            text.append(place.text()).append(u"\r\n");
    }
    return write_text(ctx, text);
}

// Properties that nobody has asked for stay as the library has them.
uint32_t write_properties(COB_THIS* ctx, const OB_GROUP* group) {
    const OB_PROPERTY_SET* set = group->properties;
    const std::u16string entry = ob_property_entry_name(group);
    if (set && set->classes)
        return write_entry(ctx, u"property", entry, nullptr,
                           [&] { return ob_group_properties_write(ctx, group); });
    if (set)
        ob_lib_entry_delete(ctx, entry.c_str());
    return OB_ERROR_NONE;
}

// Gives an entry of the open library another name, if it is there.
uint32_t rename_entry(COB_THIS* ctx, const char16_t* library, const std::u16string& from,
                      const std::u16string& to) {
    std::vector<uint8_t> bytes;
    {
        const EntryReader reader(ctx, library, from.c_str());
        if (reader.entry_error)
            return reader.entry_error == OB_ERROR_NO_ENTRY ? OB_ERROR_NONE : reader.entry_error;
        bytes.assign(ctx->io_buffer, ctx->io_buffer + ctx->io_size);
    }
    const uint32_t error = write_entry(ctx, u"binary", to, nullptr, [&] {
        return bytes.empty() ? OB_ERROR_NONE
                             : ob_write(ctx, bytes.data(), static_cast<uint32_t>(bytes.size()));
    });
    if (!error)
        ob_lib_entry_delete(ctx, from.c_str());
    return error;
}

// What the library has under a group's old name goes, or follows it to the new one.
uint32_t leave_old_name(COB_THIS* ctx, const char16_t* library, const char16_t* from, const char16_t* to) {
    const OwnChange change(ctx, library);
    if (ob_open_lib_for_write(ctx, library) != OB_ERROR_NONE)
        return OB_ERROR_OPEN;
    const std::u16string extension = shr_names_equal(ob_extension_of(from), u".apl") ? u".pra" : u".bin";
    const uint32_t error = rename_entry(ctx, library, std::u16string(ob_object_name_of(from)) + extension,
                                        std::u16string(ob_object_name_of(to)) + extension);
    if (!error) {
        for (const std::u16string& left : {std::u16string(from), ob_source_entry_of(from),
                                           std::u16string(ob_object_name_of(from)) + u".prp"})
            ob_lib_entry_delete(ctx, left.c_str());
    }
    ob_close_lib(ctx);
    return error;
}

} // namespace

// --- Source entries ----------------------------------------------------------------------------------------

uint32_t ob_import_source(COB_THIS* ctx, const char16_t* library, const char16_t* entry,
                          std::u16string_view text) {
    const OwnChange change(ctx, library);
    if (ob_open_lib_for_write(ctx, library) != OB_ERROR_NONE)
        return OB_ERROR_OPEN;
    const uint32_t error = write_entry(ctx, u"source", ob_source_entry_of(entry), nullptr,
                                       [&] { return write_text(ctx, text); });
    ob_close_lib(ctx);
    return error;
}

uint32_t ob_export_source(COB_THIS* ctx, const char16_t* library, const char16_t* entry,
                          std::u16string* text) {
    const std::u16string name = ob_source_entry_of(entry);
    const EntryReader reader(ctx, library, name.c_str());
    const uint32_t error = reader.entry_error;
    if (reader.library_error)
        kx_log(ctx, OB_LOG_ENTRIES, u"Error %d opening lib %s for source entry %s\n", error, library,
               name.c_str());
    else if (error == OB_ERROR_NO_ENTRY)
        kx_log(ctx, OB_LOG_ENTRIES, u"Error %d accessing info on source entry %s\n", error, name.c_str());
    else if (error) // Opening an entry reads all of it.
        kx_log(ctx, OB_LOG_ENTRIES, u"Error %d opening source entry %s\nError %d reading source\n", error,
               name.c_str(), error);
    text->resize(error ? 0 : ctx->io_size / sizeof(char16_t));
    if (const size_t bytes = text->size() * sizeof(char16_t))
        __builtin_memcpy(text->data(), ob_entry_take(ctx, bytes, OB_SECTION_NONE), bytes);
    return error;
}

uint32_t ob_group_read_source(COB_THIS* ctx, const char16_t* library, const char16_t* entry,
                              OB_GROUP* group) {
    std::u16string text;
    const uint32_t error = library ? ob_export_source(ctx, library, entry, &text) : OB_ERROR_OPEN;
    if (error == OB_ERROR_OPEN)
        kx_log(ctx, OB_LOG_ERRORS, u"Error %d opening library %s\n", error, library ? library : u"");
    if (error)
        return error == OB_ERROR_NO_ENTRY ? OB_NO_SOURCES : error;
    if (text.empty()) // of a group that was saved without having any
        return OB_ERROR_NONE;
    const OB_SCANNED_SOURCE source = ob_scan_source_blocks(ctx, text);
    return !source.blocks.empty() && SourceReader(ctx, group, source).run() ? OB_ERROR_NONE
                                                                            : OB_WRONG_SOURCES;
}

// --- Whole groups ------------------------------------------------------------------------------------------

uint32_t ob_group_write_entry(COB_THIS* ctx, const char16_t* library, uint32_t id, bool with_sources,
                              const char16_t* comment) {
    ctx->last_error = OB_ERROR_NONE;
    OB_GROUP* group = ob_group_data(ctx, id);
    if (!group)
        return OB_ERROR_OPEN;
    const bool building = ctx->mode == OB_MODE_BUILD;
    const OwnChange change(ctx, library);
    const char16_t* home = ob_get_group_lib(ctx, id);
    if (!building && home && !shr_names_equal(home, library))
        ob_group_properties(ctx, group); // they go along
    const std::vector<OB_SOURCE_PLACE> places =
        with_sources ? ob_source_places(ctx, group) : std::vector<OB_SOURCE_PLACE>();
    if (!settle_sources(ctx, group, places))
        return OB_ERROR_WRITE;
    if (!building && ob_open_lib_for_write(ctx, library) != OB_ERROR_NONE)
        return OB_ERROR_OPEN;

    const char16_t* entry = group->entry_name;
    uint32_t error = write_entry(ctx, u"group", entry, nullptr, [&] { return ob_group_write(ctx, group); });
    if (!error && with_sources)
        error = write_entry(ctx, u"source", ob_source_entry_of(entry), comment,
                            [&] { return ob_group_src_write(ctx, places); });
    if (!error && !building)
        error = write_properties(ctx, group);
    if (!building) {
        ob_close_lib(ctx);
        ob_liblist_clear_dirs(ctx);
    }
    if (!error && shr_log_category_on(ctx->log, OB_LOG_DUMP_SAVED))
        ob_dump_group(ctx, group);
    return error;
}

uint32_t ob_group_write_renamed(COB_THIS* ctx, const char16_t* library, uint32_t id, const char16_t* entry) {
    const std::u16string old_entry = ob_group_slot(ctx, id)->entry_name;
    if (!ob_free_group_slot(ctx, ob_is_group_in_memory(ctx, library, entry)))
        return OB_ERROR_NO_GROUP;
    ob_loader_move(ctx, id, library, entry);
    const uint32_t error = ob_group_write_entry(ctx, library, id, true, nullptr);
    return error ? error : leave_old_name(ctx, library, old_entry.c_str(), entry);
}

// --- For the development environment -----------------------------------------------------------------------

char16_t* ob_get_qualified_name_with_namespace(COB_THIS* ctx, const OB_GROUP* group,
                                               const char16_t* name_space) {
    std::u16string name = name_space && *name_space ? name_space + std::u16string(u"::") : u"";
    name.append(group->name_text()).append(ob_extension_of(group->entry_name));
    return ob_dup_string_in_subpool(ctx, name.c_str(), SHR_BASE_POOL);
}
