/*
 * Stores a group's type table as one section of a compiled group, reads it back, and rebuilds
 * virtual tables and instance images after an ancestor changed. The section has a strict order:
 * header, two constant pools, two symbol tables, the declarations of the slots, the class
 * declarations, then the bodies of the slots in use. Writer sets that order, and Reader takes the
 * parts back in the same order, with the counts in the declarations as the only guide to the
 * length of a body. What is read passes ClassCheck before it is used. Classes of the system group
 * may be skipped at first and get their bodies later through ob_read_class, which runs the same
 * reading and checking code.
 */
#include "classes/types/obtypeio.h"

#include "classes/routines/obproto.h"
#include "classes/routines/obroutlist.h"
#include "classes/routines/obvtable.h"
#include "classes/types/obclass.h"
#include "classes/types/obfield.h"
#include "classes/types/obtype.h"
#include "core/symbols/obconst.h"
#include "core/symbols/obsymtab.h"
#include "core/values/otcells.h"
#include "engine/calls/rtargs.h"
#include "groups/loading/obgroupids.h"
#include "groups/loading/obloader.h"
#include "groups/loading/obversions.h"
#include "groups/storage/obentry.h"
#include "kx_log.h"

#include <algorithm>
#include <ranges>
#include <span>
#include <string_view>
#include <unordered_set>
#include <vector>

namespace {

// Goes into the section as raw bytes, so the order and width of these fields are part of the
// stored form. The second count repeats what the declarations say, and read_slots compares the
// two.
struct StoredHeader {
    uint16_t slots;
    uint16_t classes;
};
static_assert(sizeof(StoredHeader) == 4);

// Covers deleted slots too, so whoever needs live types must filter by in_use().
std::span<OB_TYPE_DESCRIPT*> slots_of(const OB_TYPEDEF_TABLE* table) {
    return {table->types->descriptors, table->types->used};
}

bool is_class(const OB_TYPE_DESCRIPT* type) {
    return type->decl->kind() == OB_TYPE_CLASS;
}
// A deleted class still counts for is_class. That matters for the class declarations, which are
// stored for deleted classes as well, while bodies follow only for types in use.
bool is_class_in_use(const OB_TYPE_DESCRIPT* type) {
    return type->decl->in_use() && is_class(type);
}

// --- What has a stored form --------------------------------------------------------------------------------

bool is_storable(const LookSymTable& table) {
    return table.lookup && table.lookup->used <= OB_LOOKUP_MAX_STORED;
}

bool is_storable(const OB_ROUTINE_LIST& list) {
    const std::span routines(list.entries, list.used);
    // A prototype's routine number can carry OB_ROUTINE_MARK as an extra bit, which ClassCheck
    // masks off again, so the indexes themselves must stay below it. Routines no longer in use are
    // not examined and can't prevent the writing.
    return list.used < OB_ROUTINE_MARK && std::ranges::all_of(routines, [](const OB_ROUTINE_ENTRY& routine) {
               return !routine.record->in_use || (is_storable(routine.variables) && routine.pcode &&
                                                  ob_pcode_has_stored_form(routine.pcode));
           });
}

// Initial values are constants by the time a class has its image; an address would be lost.
bool holds_address(const OB_LOOKUP_ENTRY& field) {
    // A null pointer may be stored, as nothing is lost with it, and so may an indirect field,
    // whatever its cell holds.
    return field.is_defined() && field.node.storage() == OB_KIND_POINTER && field.node.value &&
           !(field.declaration & OB_FIELD_INDIRECT);
}

// The order of the conditions matters: is_storable(type->fields) proves that the lookup exists
// before the last condition walks its entries. A class that declares overrides but has no array
// for them is refused, because write_body would otherwise write from a null pointer.
bool is_storable(const OB_TYPE_DESCRIPT* type) {
    return !is_class_in_use(type) ||
           (is_storable(*type->routines) && is_storable(type->modules) && is_storable(type->fields) &&
            (type->overrides || !type->class_decl->overrides) &&
            std::ranges::none_of(std::span(type->fields.lookup->entries, type->fields.lookup->used),
                                 holds_address));
}

bool is_storable(const OB_TYPEDEF_TABLE* table) {
    return is_storable(table->classes) && is_storable(table->enum_values) &&
           std::ranges::all_of(slots_of(table),
                               [](const OB_TYPE_DESCRIPT* type) { return is_storable(type); });
}

// --- Writing -----------------------------------------------------------------------------------------------

class Writer {
public:
    explicit Writer(COB_THIS* ctx) : ctx_(ctx) {}

    // Returns 0 or the first error. No step tests for failure itself, since run() turns the
    // remaining steps into no-ops.
    uint32_t write(const OB_TYPEDEF_TABLE* table) {
        const OB_TYPE_DESCRIPT_TABLE* types = table->types;
        const StoredHeader header = {static_cast<uint16_t>(types->used),
                                     static_cast<uint16_t>(types->classes_used)};
        put(&header, 1);
        run([&] { return ob_const_write(ctx_, table->pool); });
        run([&] { return ob_const_write(ctx_, table->argument_pool); });
        run([&] { return ob_looksym_write(ctx_, &table->classes); });
        run([&] { return ob_looksym_write(ctx_, &table->enum_values); });

        kx_log(ctx_, OB_LOG_ENTRIES, u"Begin class entry loop, no_slots = %d, no_def_slots = %d", types->used,
               types->classes_used);
        // Deleted slots keep their declaration, so that a type has the same slot number after
        // reading. With five slots of which three are classes, five type declarations are followed
        // by three class declarations. The reader needs the kinds from the first group to know how
        // many records the second one has.
        for (const OB_TYPE_DESCRIPT* type : slots_of(table))
            put(type->decl, 1);
        for (const OB_TYPE_DESCRIPT* type : slots_of(table) | std::views::filter(is_class))
            put(type->class_decl, 1);
        uint32_t slot = 0;
        // The counter also advances over deleted slots, so the logged number is the true slot.
        for (const OB_TYPE_DESCRIPT* type : slots_of(table)) {
            if (type->decl->in_use())
                write_body(type, slot);
            ++slot;
        }
        return error_;
    }

private:
    template <class Write>
    void run(Write write) {
        // The first error stays, and nothing more is written after it.
        if (!error_)
            error_ = write();
    }

    template <class T>
    void put(const T* records, uint32_t count) {
        // With a count of zero the pointer isn't touched, so it may be null.
        if (count)
            run([&] { return ob_write(ctx_, records, count * uint32_t{sizeof(T)}); });
    }

    // The order here must stay equal to that in Reader::read_body and Reader::leave_class. A part
    // that is added, moved or dropped in one of the three shifts the position of what follows.
    void write_body(const OB_TYPE_DESCRIPT* type, uint32_t slot) {
        kx_log(ctx_, OB_LOG_ENTRIES, u"Class slot = %d", slot);
        // For an enumeration, target holds the number of its values rather than a reference to
        // another type.
        if (type->decl->kind() == OB_TYPE_ENUM)
            put(type->enum_values, type->decl->target);
        if (!is_class(type))
            return;
        const OB_CLASS_DECL& decl = *type->class_decl;
        run([&] { return ob_routlist_write(ctx_, type->routines); });
        put(type->overrides, decl.overrides);
        put(type->event_map, decl.event_map_entries);
        run([&] { return ob_looksym_write(ctx_, &type->modules); });
        run([&] { return ob_looksym_write(ctx_, &type->fields); });
        // Image cells are converted one by one to OB_STORED_NODE, the form that read_image turns
        // back with ob_load_node. The vector holds the converted cells until put() has written
        // them.
        std::vector<OB_STORED_NODE> image;
        std::ranges::transform(std::span(type->image, decl.image_fields), std::back_inserter(image),
                               ob_store_node);
        put(image.data(), decl.image_fields);
        put(type->indirect_functions, decl.indirect_functions);
        if (decl.prototypes)
            run([&] { return ob_protolist_write(ctx_, type); });
    }

    COB_THIS* ctx_;
    uint32_t error_ = 0;
};

} // namespace

uint32_t ob_typedef_write(COB_THIS* ctx, OB_TYPEDEF_TABLE* table) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_typedef_write");
    // The whole table is tested before the first byte goes out, so a type without a stored form
    // leaves no half-written section.
    const uint32_t error = is_storable(table) ? Writer(ctx).write(table) : ob_refuse_write(ctx);
    // Runs after a refusal or a write error too, so the overrides are released whatever the result
    // is.
    for (OB_TYPE_DESCRIPT* type : slots_of(table) | std::views::filter(is_class_in_use)) {
        if (type->vtable) // else they are all that the class has
            ob_free_class_vtable_overrides(ctx, type);
    }
    return error;
}

// --- Checks of what was read -------------------------------------------------------------------------------

namespace {

// The texts and lists in a pool.
class PoolCheck {
public:
    // Without a pool the end is 0, and has_text then rejects each reference.
    explicit PoolCheck(const OB_CONPOOL* pool) : pool_(pool), texts_end_(pool ? ob_texts_end(pool) : 0) {}

    // The group flag is removed first, and the rest is a byte offset that must fall on a whole
    // character before the end of the texts. If the texts end at 8, offset 6 passes, 7 fails for
    // being odd and 8 fails for lying at the end.
    bool has_text(uint32_t reference) const {
        const uint32_t offset = reference & ~OB_GROUP_CONST;
        return offset % sizeof(char16_t) == 0 && offset < texts_end_;
    }
    // The alignment is tested because the bytes are used in place as T and not copied. A
    // misaligned reference gives null, just like one outside the pool.
    template <class T>
    const T* find(uint32_t reference, uint32_t count) const { // null unless all of them lie in the pool
        return reference % alignof(T) == 0 ? reinterpret_cast<const T*>(ob_checked_const(
                                                 pool_, reference, count * uint32_t{sizeof(T)}))
                                           : nullptr;
    }
    // Works in two steps, because the number of dimensions stands in the record itself. The fixed
    // part must be known to lie in the pool before dimensions() may be read, and only then can the
    // full length be tested. For three dimensions that is the record plus three OB_BOUNDS.
    bool has_arraydef(uint32_t reference) const {
        const auto* array = find<OB_ARRAYDEF>(reference, 1);
        return array && reference % alignof(OB_BOUNDS) == 0 &&
               ob_checked_const(pool_, reference, sizeof *array + array->dimensions() * sizeof(OB_BOUNDS));
    }

private:
    const OB_CONPOOL* pool_;
    const uint32_t texts_end_;
};

bool has_constant_form(const OBDATA& cell) {
    return !ob_is_class_type(cell.type) && ot_type_loc(&cell);
}

// Only the arguments of routines are packets.
bool is_sound_cell(const OBDATA& cell) {
    // A reference that isn't plain is accepted only as a global one, and then neither storage nor
    // type is looked at.
    if ((cell.flags & OB_REFERENCE) != OB_REF_PLAIN)
        return (cell.flags & OB_REFERENCE) == OB_REF_GLOBAL;
    const bool constant = cell.storage() == OB_KIND_CONSTANT;
    // An array must be a constant or a pointer. A single value is tested only when it is a
    // constant, since its type must then be one that has a constant form.
    return cell.is_array() ? constant || cell.storage() == OB_KIND_POINTER
                           : !constant || has_constant_form(cell);
}

// Tests one type at a time against the pools and counts of its table. The constructor takes the
// pools from the table, so the table must have its pools and symbol tables before the check is
// made.
class ClassCheck {
public:
    explicit ClassCheck(const OB_TYPEDEF_TABLE* table)
        : table_(table), names_(table->pool), arguments_(table->argument_pool),
          enum_names_(table->enum_values.pool) {}

    // Needs a type whose body was read. The handle is tested for each kind, because it is used as
    // an index into the class table.
    bool is_sound(const OB_TYPE_DESCRIPT* type) const {
        const uint16_t handle = type->decl->handle;
        if (!ob_names_class(handle) || ob_handle_index(handle) >= table_->classes.lookup->used)
            return false;
        switch (type->decl->kind()) {
        case OB_TYPE_CLASS: return is_sound_class(type);
        case OB_TYPE_ENUM:
            return std::ranges::all_of(
                std::span(type->enum_values, type->decl->target),
                [&](const OB_ENUM_VALUE& value) { return enum_names_.has_text(value.name); });
        // The remaining kinds have no body, so it is enough that the kind is a known one.
        default: return type->decl->kind() <= OB_TYPE_INHERITED;
        }
    }

private:
    // With a count of 0 nothing but OB_NO_ID passes.
    static bool is_none_or_below(uint32_t index, uint32_t count) {
        return index == OB_NO_ID || index < count;
    }

    bool is_sound_class(const OB_TYPE_DESCRIPT* type) const {
        const OB_CLASS_DECL& decl = *type->class_decl;
        const std::span prototypes(type->prototypes, decl.prototypes);
        const std::span overrides(type->overrides, decl.overrides);
        const std::span events(type->event_map, decl.event_map_entries);
        const std::span image(type->image, decl.image_fields);
        // Keeping slots below OB_NO_ID means that no real slot number can be mistaken for "none".
        // Functions and events must add up to the prototypes, and the events are also counted one
        // by one: with five prototypes and two events, the declaration must say three functions,
        // and exactly two prototypes must be events.
        return decl.slots < OB_NO_ID && decl.function_slots <= decl.slots && decl.event_slots <= decl.slots &&
               decl.base_image_fields <= decl.image_fields &&
               is_none_or_below(decl.last_function, decl.prototypes) &&
               decl.functions + decl.events == decl.prototypes &&
               std::ranges::count_if(prototypes, &OB_PROTOTYPE::is_event) == decl.events &&
               std::ranges::all_of(
                   prototypes, [&](const OB_PROTOTYPE& prototype) { return is_sound(prototype, type); }) &&
               std::ranges::all_of(overrides,
                                   [&](const OB_OVERRIDE& own) {
                                       // Unlike the references in a prototype, neither number may
                                       // be OB_NO_ID here.
                                       return own.slot < decl.slots && own.prototype < decl.prototypes;
                                   }) &&
               std::ranges::all_of(events,
                                   [&](const OB_EVENT_SLOT& event) { return event.slot < decl.slots; }) &&
               std::ranges::all_of(image,
                                   [](const OBDATA& cell) {
                                       // Stricter than is_sound_cell alone, which would also
                                       // accept an array held by pointer.
                                       return is_sound_cell(cell) &&
                                              (!cell.is_array() || cell.storage() == OB_KIND_CONSTANT);
                                   }) &&
               ob_has_sound_cells(type->fields);
    }

    bool is_sound(const OB_PROTOTYPE& prototype, const OB_TYPE_DESCRIPT* type) const {
        const uint32_t routine = prototype.routine;
        // The name must pass has_text before its first character is compared with "+", so these
        // conditions can't be reordered freely. The alias may be absent, whereas name, signature
        // and library may not. The routine number is compared without its mark, and OB_NO_ID is
        // let through before that.
        if (!names_.has_text(prototype.name) || !arguments_.has_text(prototype.signature) ||
            !names_.has_text(prototype.library) ||
            (prototype.alias != OB_NO_CONST && !names_.has_text(prototype.alias)) ||
            (prototype.is_event() && *ob_pool_text(table_->pool, prototype.name) != u'+') ||
            !is_none_or_below(prototype.vtable_id, type->class_decl->slots) ||
            !is_none_or_below(prototype.module, type->modules.lookup->used) ||
            (routine != OB_NO_ID && (routine & ~OB_ROUTINE_MARK) >= type->routines->used))
            return false;
        // A count of zero means that the reference to the list is not looked at.
        if (prototype.throws_count() && !names_.find<uint16_t>(prototype.throws, prototype.throws_count()))
            return false;
        const uint32_t count = prototype.argument_count();
        const auto* arguments = count ? arguments_.find<OB_ARGUMENT>(prototype.arguments, count) : nullptr;
        // The argument records lie in the argument pool, but their names and array definitions lie
        // in the table's main pool. A name may be OB_NO_CONST, and an arraydef of 0 means that
        // there is none.
        return !count ||
               (arguments && std::all_of(arguments, arguments + count, [&](const OB_ARGUMENT& argument) {
                    return (argument.name == OB_NO_CONST || names_.has_text(argument.name)) &&
                           (!argument.arraydef || names_.has_arraydef(argument.arraydef));
                }));
    }

    const OB_TYPEDEF_TABLE* table_;
    const PoolCheck names_;
    const PoolCheck arguments_;
    const PoolCheck enum_names_;
};

// --- Reading -----------------------------------------------------------------------------------------------

class Reader {
public:
    Reader(COB_THIS* ctx, ShrSubpool subpool) : ctx_(ctx), subpool_(subpool) {}

    // What was read stays in the table, also after a failure. The classes' parts may be left for later.
    bool read(OB_TYPEDEF_TABLE* table, bool leaves_classes) {
        constexpr uint32_t POOL_GROWTH = 100;
        StoredHeader header;
        if (!ob_entry_read(ctx_, &header, OB_SECTION_TYPEDEF))
            return false;
        table->pool = ob_const_view(ctx_, POOL_GROWTH, subpool_);
        table->argument_pool = table->pool ? ob_const_view(ctx_, POOL_GROWTH, subpool_) : nullptr;
        // This one test covers both pools, since argument_pool stays null when the first pool
        // couldn't be read.
        if (!table->argument_pool || ob_looksym_read(ctx_, &table->classes, subpool_) != 0 ||
            ob_looksym_read(ctx_, &table->enum_values, subpool_) != 0 || !read_slots(table->types, header))
            return false;

        const ClassCheck check(table);
        uint32_t slot = 0;
        // Deleted slots are passed over because the writer stored no body for them.
        for (OB_TYPE_DESCRIPT* type : slots_of(table)) {
            if (type->decl->in_use()) {
                kx_log(ctx_, OB_LOG_ENTRIES, u"Class slot = %d", slot);
                // Leaving applies to classes alone. Enumerations are read at once even when
                // classes are left for later.
                if (!(leaves_classes && is_class(type) ? leave_class(type) : read_type(type, check)))
                    return false;
            }
            ++slot;
        }
        return true;
    }

    // Serves both the reading of the whole table and the later reading of a single class. The
    // prototypes are touched only after the check has passed.
    bool read_type(OB_TYPE_DESCRIPT* type, const ClassCheck& check) {
        if (!read_body(type) || !check.is_sound(type))
            return false;
        if (is_class(type))
            ob_forget_lost_prototypes(type);
        return true;
    }

private:
    bool read_slots(OB_TYPE_DESCRIPT_TABLE* types, const StoredHeader& header) {
        for (uint32_t i = 0; i < header.slots; ++i) {
            OB_TYPE_DECL decl;
            if (!ob_entry_read(ctx_, &decl, OB_SECTION_TYPEDEF) || !ob_add_type_slot(ctx_, types, decl))
                return false;
        }
        // Compared before the class declarations are read, as a wrong count would mean that the
        // reader takes the wrong number of them.
        if (types->classes_used != header.classes)
            return false;
        // Needs its own loop, because the class declarations are stored behind the last type
        // declaration.
        for (OB_TYPE_DESCRIPT* type :
             std::span(types->descriptors, types->used) | std::views::filter(is_class)) {
            if (!ob_entry_read(ctx_, type->class_decl, OB_SECTION_TYPEDEF))
                return false;
        }
        return true;
    }

    // A count of zero succeeds and leaves the pointer as it was. For a count above zero, a null
    // result is a failure.
    template <class T>
    bool take(uint32_t count, OB_SECTION section, T** records) {
        if (count)
            *records = ob_entry_read_array<T>(ctx_, count, subpool_, section);
        return !count || *records;
    }

    bool read_body(OB_TYPE_DESCRIPT* type) {
        if (type->decl->kind() == OB_TYPE_ENUM)
            return take(type->decl->target, OB_SECTION_CLASS, &type->enum_values);
        if (!is_class(type))
            return true;
        constexpr uint32_t ROUTINE_GROWTH = 8;
        const OB_CLASS_DECL& decl = *type->class_decl;
        type->routines = ob_routlist_read(ctx_, ROUTINE_GROWTH, subpool_);
        // The chain stops at the first part that fails, so nothing is read from a wrong position.
        // The counts come from the class declaration, which read_slots has filled in before.
        return type->routines && take(decl.overrides, OB_SECTION_VTABLE, &type->overrides) &&
               take(decl.event_map_entries, OB_SECTION_EVENTS, &type->event_map) &&
               ob_looksym_read(ctx_, &type->modules, subpool_) == 0 &&
               ob_looksym_read(ctx_, &type->fields, subpool_) == 0 && read_image(type) &&
               take(decl.indirect_functions, OB_SECTION_CLASS, &type->indirect_functions) &&
               ob_protolist_read(ctx_, type, subpool_) == 1;
    }

    // Goes past what read_body takes.
    bool leave_class(OB_TYPE_DESCRIPT* type) {
        const OB_CLASS_DECL& decl = *type->class_decl;
        // Taking zero bytes gives the current position without moving it. The same call after the
        // skipping gives the end, and the two enclose the bytes of this class.
        const uint8_t* begin = ob_entry_take(ctx_, 0, OB_SECTION_CLASS);
        // Follows the order of read_body, where the two symbol tables are the modules and the
        // fields. Only lengths matter at this point; the contents are checked when ob_read_class
        // reads them.
        const bool whole =
            ob_routlist_skip(ctx_) &&
            ob_entry_take(ctx_, decl.overrides * sizeof(OB_OVERRIDE), OB_SECTION_VTABLE) &&
            ob_entry_take(ctx_, decl.event_map_entries * sizeof(OB_EVENT_SLOT), OB_SECTION_EVENTS) &&
            ob_looksym_skip(ctx_) && ob_looksym_skip(ctx_) &&
            ob_entry_take(ctx_, decl.image_fields * sizeof(OB_STORED_NODE), OB_SECTION_IMAGE) &&
            ob_entry_take(ctx_, decl.indirect_functions * sizeof(OB_INDIRECT_FUNCTION), OB_SECTION_CLASS) &&
            ob_entry_take(ctx_, decl.prototypes * sizeof(OB_PROTOTYPE), OB_SECTION_CLASS);
        if (whole)
            ob_leave_unread(type, {begin, ob_entry_take(ctx_, 0, OB_SECTION_CLASS)});
        return whole;
    }

    bool read_image(OB_TYPE_DESCRIPT* type) {
        const uint32_t count = type->class_decl->image_fields;
        const uint8_t* bytes =
            ob_entry_take(ctx_, uint64_t{count} * sizeof(OB_STORED_NODE), OB_SECTION_IMAGE);
        // A class without image fields succeeds with no image allocated, while bytes that couldn't
        // be taken are a failure.
        if (!bytes || !count)
            return bytes;
        type->image = shr_alloc_array<OBDATA>(ctx_->heap, count, subpool_);
        for (uint32_t i = 0; type->image && i < count; ++i) {
            OB_STORED_NODE stored;
            // Copied out first, because the bytes in the entry need not be aligned for
            // OB_STORED_NODE.
            __builtin_memcpy(&stored, bytes + i * sizeof stored, sizeof stored);
            type->image[i] = ob_load_node(stored);
            // The access bits of a field are dropped from its cell in the image.
            type->image[i].flags &= ~OB_FIELD_ACCESS;
        }
        return type->image;
    }

    COB_THIS* ctx_;
    const ShrSubpool subpool_;
};

} // namespace

OB_TYPEDEF_TABLE* ob_typedef_read(COB_THIS* ctx, uint32_t growth, OB_GROUP* group, ShrSubpool subpool) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_typedef_read");
    auto* table = shr_new_record<OB_TYPEDEF_TABLE>(ctx->heap, subpool);
    if (!table)
        return nullptr;
    table->types = ob_init_type_descript(ctx, growth, subpool);
    // The skipped bytes are read later from where they lie, so classes may be left only when the
    // entry stays in memory.
    const bool leaves_classes = group->id == OB_SYSTEM_GROUP && ob_entry_stays(ctx);
    // A failed read leaves a partly filled table, which is deleted here as a whole. The group gets
    // its table only after full success.
    if (!table->types || !Reader(ctx, subpool).read(table, leaves_classes)) {
        ob_del_typedef(ctx, table);
        return nullptr;
    }
    group->types = table;
    return table;
}

bool ob_has_sound_cells(const LookSymTable& table) {
    // Indirect fields pass without a look at their cell. The lookup must exist, as it is used
    // untested.
    return std::ranges::all_of(std::span(table.lookup->entries, table.lookup->used),
                               [](const OB_LOOKUP_ENTRY& entry) {
                                   return entry.declaration & OB_FIELD_INDIRECT || is_sound_cell(entry.node);
                               });
}

// No session reads it for itself, so the context is one that has just what readers need.
bool ob_read_class(OB_GROUP* group, OB_TYPE_DESCRIPT* type, std::span<const uint8_t> parts) {
    COB_THIS ctx;
    ctx.heap = ob_group_heap();
    ctx.sys_group = group;
    ctx.io_buffer = const_cast<uint8_t*>(parts.data()); // which nobody writes to
    ctx.io_size = static_cast<uint32_t>(parts.size());
    // The virtual table is built only from parts that passed the check. The check uses the group's
    // table, so that must be attached already.
    return Reader(&ctx, group->subpool).read_type(type, ClassCheck(group->types)) &&
           ob_build_class_vtable(&ctx, group, type, true) != 0;
}

// --- After an ancestor changed -----------------------------------------------------------------------------

namespace {

// The group's classes, each behind those of its ancestors that the group declares too.
std::vector<OB_TYPE_DESCRIPT*> classes_by_ancestry(const OB_GROUP* group) {
    std::vector<OB_TYPE_DESCRIPT*> sorted;
    std::unordered_set<const OB_TYPE_DESCRIPT*> seen;
    // Each round climbs from one class to its ancestors, then reverses what it added. If C
    // descends from B and B from A, starting at C adds C, B, A, which becomes A, B, C. A later D
    // below B adds just D, because B was seen and already stands further ahead. The set also ends
    // the climb if a chain leads back to itself.
    for (OB_TYPE_DESCRIPT* first : slots_of(group->types) | std::views::filter(is_class_in_use)) {
        // An index and not an iterator, which push_back could invalidate.
        const auto begin = static_cast<std::ptrdiff_t>(sorted.size());
        for (OB_TYPE_DESCRIPT* type = first; type && is_class(type) && seen.insert(type).second;
             type = ob_declared_descriptor(group, type->class_decl->ancestor))
            sorted.push_back(type);
        std::reverse(sorted.begin() + begin, sorted.end());
    }
    return sorted;
}

// Finds the nested class of another group again, whose handle may have changed.
void resolve_inherited(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_DESCRIPT* type) {
    const char16_t* name = ob_declared_name(group, type->decl->handle);
    // The part behind the quote is the name to look for. In "w_main`tab_1" the quote is at 6, so
    // the search is for "tab_1". A name without a quote leaves the target unchanged.
    const size_t quote = name ? std::u16string_view(name).find(u'`') : std::u16string_view::npos;
    if (quote == std::u16string_view::npos)
        return;
    OB_GROUP* owner = group;
    uint16_t outer = type->decl->target_group;
    // Owner is passed by address, and the search then runs in the group that the call leaves
    // there. If either step finds nothing, the old target is not kept but becomes OB_NO_CLASS.
    const bool found = ob_class_indirect(ctx, &owner, &outer) == 1;
    type->decl->target = found ? ob_type_reference(ctx, owner, name + quote + 1) : OB_NO_CLASS;
}

// The two calls report success differently: the first by a true value, the second by 0. In minimum
// mode no image is built.
bool build_tables(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_DESCRIPT* type) {
    return ob_build_proto_vtable(ctx, group, type) &&
           (ctx->mode == OB_MODE_MINIMUM || ob_build_instance_image(ctx, group, type->decl->handle) == 0);
}

} // namespace

uint32_t ob_build_typedef_tables(COB_THIS* ctx, OB_GROUP* group) {
    const LogScope log(ctx, OB_LOG_ENTRIES, "ob_build_typedef_tables");
    // Done in a pass of its own, so the nested classes have their new targets before the first
    // table is built.
    for (OB_TYPE_DESCRIPT* type : slots_of(group->types)) {
        if (type->decl->in_use() && type->decl->kind() == OB_TYPE_INHERITED)
            resolve_inherited(ctx, group, type);
    }
    for (OB_TYPE_DESCRIPT* type : classes_by_ancestry(group)) {
        // In development an ancestor that is being compiled may have no members yet.
        const bool may_fail = ob_in_development(ctx) && !ctx->runtime_on;
        // A tolerated failure doesn't end the loop, so the classes behind it still get their turn.
        // Any other failure returns at once and leaves those classes as they are.
        if (!build_tables(ctx, group, type) && !may_fail && ctx->mode != OB_MODE_MINIMUM)
            return 0;
    }
    return 1;
}
