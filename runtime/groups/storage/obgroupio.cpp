#include "groups/storage/obgroupio.h"

#include "classes/routines/obroutlist.h"
#include "classes/routines/obvtable.h"
#include "classes/types/obfield.h"
#include "classes/types/obtypeio.h"
#include "core/context/obcurent.h"
#include "core/symbols/obconst.h"
#include "core/symbols/obglbsym.h"
#include "core/symbols/obsymtab.h"
#include "engine/calls/rtargs.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obloader.h"
#include "groups/loading/obownclasses.h"
#include "groups/loading/obproject.h"
#include "groups/storage/obentry.h"
#include "groups/storage/obstorable.h"
#include "kx_log.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <span>
#include <utility>

namespace {

constexpr uint16_t FORMAT_FLAG = 1;

// Versions at which the stored form changed.
constexpr uint32_t FIRST_VERSION = 0x10000;
constexpr uint32_t WITH_MAPPING = 0x30001; // of constants
constexpr uint32_t WIDE_NAMES = 0x30003;   // offsets of 32 bits
constexpr uint32_t PRESENT_MAPPING = 0x30011;
constexpr uint32_t WIDE_TIMES = 0x3014E;
constexpr uint16_t WIDE_TEXT = 0xC3; // of the low half of a version

constexpr uint32_t GLOBALS_GROWTH = 10;
constexpr uint32_t POOL_GROWTH = 200;
constexpr uint32_t TYPES_GROWTH = 10;

// --- Opening -----------------------------------------------------------------------------------------------

template <class Read>
OB_GROUP* read_from_lib(COB_THIS* ctx, const char16_t* library, const char16_t* entry, uint32_t* error,
                        Read read) {
    const EntryReader reader(ctx, library, entry);
    *error = reader.entry_error;
    if (reader.library_error)
        kx_log(ctx, OB_LOG_ERRORS, u"Error %d opening library %s\n", *error, library);
    else if (reader.entry_error)
        kx_log(ctx, OB_LOG_ENTRIES, u"Error %d opening object entry %s\n", *error, entry);
    return *error ? nullptr : read();
}

// --- Headers -----------------------------------------------------------------------------------------------

struct [[gnu::packed]] HeaderOfNarrowNames {
    uint16_t name;
    int64_t modified_time;
    int64_t ancestor_time;
    uint16_t flags;
};
static_assert(sizeof(HeaderOfNarrowNames) == 20);

struct HeaderOfNarrowTimes {
    uint32_t name;
    int32_t modified_time;
    int32_t ancestor_time;
    uint16_t flags;
    uint16_t reserved;
};
static_assert(sizeof(HeaderOfNarrowTimes) == 16);

template <class Stored>
bool read_header_as(COB_THIS* ctx, OB_STORED_HEADER* out) {
    Stored stored;
    if (!ob_entry_read(ctx, &stored, OB_SECTION_GROUP))
        return false;
    *out = {stored.name, stored.modified_time, stored.ancestor_time, stored.flags, 0};
    return true;
}

bool read_header(COB_THIS* ctx, uint32_t version, OB_STORED_HEADER* out) {
    if (version < WIDE_NAMES)
        return read_header_as<HeaderOfNarrowNames>(ctx, out);
    if (version < WIDE_TIMES)
        return read_header_as<HeaderOfNarrowTimes>(ctx, out);
    return read_header_as<OB_STORED_HEADER>(ctx, out);
}

// --- Groups ------------------------------------------------------------------------------------------------

// A group with nothing but its header, in a sub-pool of its own that takes memory in steps of `growth` bytes.
OB_GROUP* begin_group(COB_THIS* ctx, const OB_STORED_PREAMBLE& preamble, const OB_STORED_HEADER& header,
                      uint32_t growth) {
    ShrHeap* heap = ob_group_heap();
    const ShrSubpool subpool = shr_subpool_create(heap);
    if (subpool == SHR_BASE_POOL)
        return nullptr;
    kx_log(ctx, OB_LOG_MEMORY, u"GetSubPool  : SP = %4ld\n", subpool);
    shr_subpool_set_growth(heap, subpool, growth);
    auto* group = shr_new_record<OB_GROUP>(heap, subpool);
    if (!group) {
        shr_subpool_destroy(heap, subpool);
        return nullptr;
    }
    group->name = header.name;
    group->modified_time = header.modified_time;
    group->ancestor_time = header.ancestor_time;
    group->flags = header.flags;
    group->id = OB_NO_GROUP;
    group->subpool = subpool;
    group->version = preamble.version;
    group->system_class = preamble.system_class;
    return group;
}

// A group's name is followed without tests from here on.
bool read_names(OB_GROUP* group, OB_GLBSYM_TABLE* globals, OB_CONPOOL* pool) {
    group->globals = globals;
    group->pool = pool;
    return globals && pool && ob_checked_text(pool, group->name);
}

bool read_sections(COB_THIS* ctx, OB_GROUP* group) {
    const ShrSubpool subpool = group->subpool;
    OB_GLBSYM_TABLE* globals = ob_glbsym_read(ctx, GLOBALS_GROWTH, subpool);
    if (!read_names(group, globals, globals ? ob_const_read(ctx, POOL_GROWTH, subpool) : nullptr) ||
        ob_looksym_read(ctx, &group->shared, subpool) != 0)
        return false;
    group->types = ob_typedef_read(ctx, TYPES_GROWTH, group, subpool);
    return group->types && ob_has_sound_cells(group->shared);
}

// The name is byte text in the first `stored` bytes of the pool; it gets a wide copy behind them.
void widen_name(COB_THIS* ctx, OB_CONPOOL* pool, uint32_t stored, uint32_t* name) {
    const std::string_view bytes(reinterpret_cast<const char*>(ob_pool_data(pool, 0)), stored);
    const size_t begin = *name & ~OB_GROUP_CONST;
    const size_t end = bytes.find('\0', begin);
    *name = end == bytes.npos
                ? OB_NO_CONST
                : ob_add_const_text(ctx, pool,
                                    shr_to_wide(bytes.substr(begin, end - begin), shr_code_page()).c_str());
}

bool read_old_sections(COB_THIS* ctx, OB_GROUP* group) {
    const ShrSubpool subpool = group->subpool;
    const auto read_globals = group->version < WIDE_NAMES ? ob_old_glbsym_read : ob_glbsym_read;
    const auto read_pool = group->version < WITH_MAPPING      ? ob_old_const_read
                           : group->version < PRESENT_MAPPING ? ob_const_read_chg
                                                              : ob_const_read;
    OB_GLBSYM_TABLE* globals = read_globals(ctx, GLOBALS_GROWTH, subpool);
    OB_CONPOOL* pool = globals ? read_pool(ctx, POOL_GROWTH, subpool) : nullptr;
    if (pool && static_cast<uint16_t>(group->version) < WIDE_TEXT) {
        const uint32_t stored = pool->used;
        widen_name(ctx, pool, stored, &group->name);
        for (OB_GLBSYM_ENTRY& symbol : std::span(globals->entries, globals->used))
            widen_name(ctx, pool, stored, &symbol.name);
    }
    return read_names(group, globals, pool);
}

// The group whole, or nothing of it.
OB_GROUP* finish_group(OB_GROUP* group, bool whole, uint32_t* error) {
    *error = whole ? OB_ERROR_NONE : OB_ERROR_SECTION;
    if (group && !whole)
        shr_subpool_destroy(ob_group_heap(), group->subpool);
    return whole ? group : nullptr;
}

} // namespace

// --- Reading -----------------------------------------------------------------------------------------------

OB_GROUP* ob_group_read(COB_THIS* ctx, const char16_t* entry, const char16_t* library, uint32_t id,
                        uint32_t* error) {
    constexpr uint32_t SYSTEM_GROUP_GROWTH = 65535;
    constexpr uint32_t GROWTH = 8192;
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_group_read");
    kx_log(ctx, OB_LOG_MEMORY, u"Object group subpool:\n");
    const bool counts = ob_io_stat_wanted(ctx);
    if (counts) {
        kx_log(ctx, OB_LOG_ENTRY_BYTES, u"Reading Object Group: %s\n\n", entry);
        ob_io_stat_reset();
    }

    OB_STORED_PREAMBLE preamble;
    if (!ob_entry_read(ctx, &preamble, OB_SECTION_GROUP)) {
        *error = OB_ERROR_SECTION;
        return nullptr;
    }
    if (preamble.version != OB_GROUP_VERSION) { // a newer one is unknown to this engine
        *error = OB_ERROR_VERSION;
        return nullptr;
    }
    if (!(preamble.format_flags & FORMAT_FLAG)) {
        *error = OB_ERROR_FORMAT;
        return nullptr;
    }
    OB_STORED_HEADER header;
    OB_GROUP* group = read_header(ctx, preamble.version, &header)
                          ? begin_group(ctx, preamble, header, id == 0 ? SYSTEM_GROUP_GROWTH : GROWTH)
                          : nullptr;
    if (!group)
        return finish_group(group, false, error);
    shr_subpool_set_label(ob_group_heap(), group->subpool, entry);
    if (group->build_state() == OB_BUILD_PARTIAL && !ob_takes_partial_groups(ctx)) {
        finish_group(group, false, error);
        *error = OB_ERROR_PARTIAL;
        return nullptr;
    }
    if (id == OB_NO_GROUP)
        id = ob_reserve_group_id(ctx, entry, library);
    group->id = static_cast<uint16_t>(id);
    group->shared_copied = true;
    group = finish_group(group, read_sections(ctx, group), error);
    if (counts)
        ob_io_stat_dump(ctx);
    return group;
}

OB_GROUP* ob_group_read_from_lib(COB_THIS* ctx, const char16_t* library, const char16_t* entry, uint32_t id,
                                 uint32_t* error) {
    return read_from_lib(ctx, library, entry, error,
                         [&] { return ob_group_read(ctx, entry, library, id, error); });
}

OB_GROUP* ob_group_glbsym_read(COB_THIS* ctx, uint32_t* error) {
    constexpr uint32_t GROWTH = 0; // as the heap sees fit
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_group_glbsym_read");
    kx_log(ctx, OB_LOG_MEMORY, u"Object group subpool:\n");
    OB_STORED_PREAMBLE preamble;
    if (!ob_entry_read(ctx, &preamble, OB_SECTION_GROUP)) {
        *error = OB_ERROR_SECTION;
        return nullptr;
    }
    if (preamble.version < FIRST_VERSION) {
        *error = OB_ERROR_VERSION;
        return nullptr;
    }
    OB_STORED_HEADER header;
    OB_GROUP* group =
        read_header(ctx, preamble.version, &header) ? begin_group(ctx, preamble, header, GROWTH) : nullptr;
    return finish_group(group, group && read_old_sections(ctx, group), error);
}

OB_GROUP* ob_group_glbsym_read_from_lib(COB_THIS* ctx, const char16_t* library, const char16_t* entry,
                                        uint32_t* error) {
    OB_GROUP* group =
        read_from_lib(ctx, library, entry, error, [&] { return ob_group_glbsym_read(ctx, error); });
    if (group)
        shr_subpool_set_label(ob_group_heap(), group->subpool, entry);
    return group;
}

uint32_t ob_group_read_header(COB_THIS* ctx, const char16_t* library, const char16_t* entry,
                              OB_GROUP_HEADER* out) {
    *out = {};
    const EntryReader reader(ctx, library, entry);
    if (reader.entry_error)
        return reader.entry_error;
    OB_STORED_PREAMBLE preamble;
    OB_STORED_HEADER header = {};
    if (!ob_entry_read(ctx, &preamble, OB_SECTION_GROUP) ||
        (preamble.version >= FIRST_VERSION && !read_header(ctx, preamble.version, &header)))
        return OB_ERROR_SECTION;
    *out = {preamble.version, preamble.system_class, header.modified_time, header.ancestor_time,
            header.flags};
    return OB_ERROR_NONE;
}

// --- Writing -----------------------------------------------------------------------------------------------

// Whoever uses the group next starts with these values. They stand in for the session's own while the group
// copies them.
static void take_over(COB_THIS* ctx, OB_GROUP* group, LookSymTable* own, OB_LOOKUP* stored) {
    if (!own || own == &group->shared)
        return;
    OB_LOOKUP* live = std::exchange(own->lookup, stored);
    ob_copy_group_shrsym_data(ctx, group);
    own->lookup = live;
}

uint32_t ob_group_write(COB_THIS* ctx, OB_GROUP* group) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_group_write");
    if (!group->types)
        return ob_refuse_write(ctx); // only its names were read
    ob_read_all_classes(group);
    if (ctx->mode != OB_MODE_BUILD)
        ob_forget_resolutions(ctx, group);
    for (OB_TYPE_DESCRIPT* type : ob_own_classes(group))
        ob_convert_fields_to_const(ctx, group, type->decl->handle);
    LookSymTable* own = ob_group_variables(ctx, group);
    const LookSymTable* variables = own && own->lookup ? own : &group->shared;
    OB_LOOKUP* stored = ob_storable_variables(ctx, group, variables);
    if (!stored)
        return ob_refuse_write(ctx);

    const OB_STORED_PREAMBLE preamble = {group->version, group->system_class, FORMAT_FLAG};
    const OB_STORED_HEADER header = {group->name, group->modified_time, group->ancestor_time, group->flags,
                                     0};
    const LookSymTable shared = {variables->lookup_growth, variables->pool_growth,
                                 variables->buckets,       stored,
                                 variables->pool,          nullptr};
    uint32_t error = ob_write(ctx, &preamble, sizeof preamble);
    if (!error)
        error = ob_write(ctx, &header, sizeof header);
    if (!error)
        error = ob_glbsym_write(ctx, group->globals);
    if (!error)
        error = ob_const_write(ctx, group->pool);
    if (!error)
        error = ob_looksym_write(ctx, &shared);
    if (!error) {
        for (OB_TYPE_DESCRIPT* type : ob_own_classes(group))
            ob_collect_class_vtable_overrides(ctx, group, type);
        error = ob_typedef_write(ctx, group->types); // frees them again
    }
    if (!error)
        take_over(ctx, group, own, stored);
    ob_del_lookup(ctx, stored);
    return error;
}

void ob_group_clear_pcode(COB_THIS* ctx, OB_GROUP* group) {
    ob_read_all_classes(group);
    for (OB_TYPE_DESCRIPT* type : ob_own_classes(group))
        ob_routlist_clear_pcode(ctx, type->routines);
}
