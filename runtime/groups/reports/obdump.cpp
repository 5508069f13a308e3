/*
 * Writes a readable listing of a group, or of one routine, to the log. ob_dump_group prints a
 * heading and then walks the group's tables in a fixed order: global and shared symbols, constant
 * pools, type names, arguments and type details, where a class leads on to its members, prototypes
 * and routines. ob_dump_routine uses the same printing for a single routine. The indentation is
 * state of the log that all methods share, so it is changed only through scoped objects.
 */
#include "groups/reports/obdump.h"

#include "classes/types/obtype.h"
#include "classes/types/obtypeio.h"
#include "core/context/obmemory.h"
#include "core/symbols/obconst.h"
#include "core/symbols/obglbsym.h"
#include "engine/instructions/rtopcodes.h"
#include "kx_log.h"
#include "shr/text/shr_text.h"

#include <iterator>
#include <span>
#include <string>
#include <vector>

namespace {

constexpr char16_t NONE[] = u"<none>";

// Keeps the log one level deeper for as long as it lives, so an early return can't leave the
// indentation raised. A copy would outdent twice for one indent.
class Indented {
public:
    Indented() { shr_log_indent(); }
    ~Indented() { shr_log_outdent(); }
    Indented(const Indented&) = delete;
    Indented& operator=(const Indented&) = delete;
};

// COUNT comes from the array itself, so adding a name widens the range. Numbers beyond the end
// give `other` instead of reading past the array.
template <size_t COUNT>
const char16_t* name_of(const char16_t* const (&names)[COUNT], uint32_t number, const char16_t* other) {
    return number < COUNT ? names[number] : other;
}

const char16_t* global_kind(const OB_GLBSYM_ENTRY& symbol) {
    constexpr const char16_t* NAMES[] = {u"variable", u"class", u"function"};
    return name_of(NAMES, symbol.kind(), u"<unknown>");
}

const char16_t* type_kind(const OB_TYPE_DECL* type) {
    constexpr const char16_t* NAMES[] = {u"Class",    u"Enum",      u"Init_Source",
                                         u"Indirect", u"Var_Block", u"Inherited"};
    return name_of(NAMES, type->kind(), u"<UNKNOWN!!!!>");
}

// OB_REFERENCE has to stay within bits 6 and 7: the shift then gives 0 to 3, one for each name,
// and no range check is needed. With bit 7 set and bit 6 clear the index is 2, an argument
// reference.
const char16_t* reference_kind(const OBDATA& node) {
    constexpr const char16_t* NAMES[] = {u"Direct reference", u"Global reference", u"Argument reference",
                                         u"Argument reference (read-only)"};
    return NAMES[(node.flags & OB_REFERENCE) >> 6];
}

// Types count from 1: 1 is INT and 21 is BYTE. Type 0 wraps round to the largest unsigned number,
// so it falls outside the list and reads CLASS, as do 22 and above.
const char16_t* field_type(uint16_t type) {
    constexpr const char16_t* NAMES[] = {u"INT",    u"LONG",     u"FLOAT",  u"DOUBLE", u"DEC",    u"STRING",
                                         u"BOOL",   u"ANY",      u"UINT",   u"ULONG",  u"BINARY", u"DATE",
                                         u"TIME",   u"DATETIME", u"CURSOR", u"PROC",   u"BASIC",  u"CHAR",
                                         u"HANDLE", u"LONGLONG", u"BYTE"};
    return name_of(NAMES, type - 1u, u"CLASS");
}

// Never gives null, so the result can go straight into a %s. A missing pool, OB_NO_CONST and a
// reference for which ob_checked_text gives null all become an empty text.
const char16_t* text_in(const OB_CONPOOL* pool, uint32_t reference) {
    const char16_t* text = pool && reference != OB_NO_CONST ? ob_checked_text(pool, reference) : nullptr;
    return text ? text : u"";
}

std::span<OB_LOOKUP_ENTRY> entries_of(const LookSymTable& table) {
    return table.lookup ? std::span(table.lookup->entries, table.lookup->used) : std::span<OB_LOOKUP_ENTRY>();
}

std::span<OB_TYPE_DESCRIPT*> types_of(const OB_GROUP* group) {
    return {group->types->types->descriptors, group->types->types->used};
}

// Binds one group to one log category, which all its lines use. To log a part under another
// category, a method makes a second GroupDump for the same group.
class GroupDump {
public:
    GroupDump(COB_THIS* ctx, const OB_GROUP* group, uint32_t category)
        : ctx_(ctx), group_(group), category_(category) {}

    void globals() {
        constexpr const char16_t* SCOPES[] = {u"Global Reference to", u"Global Declaration of"};
        line(u"****** Global Symbols ******");
        for (const OB_GLBSYM_ENTRY& symbol : std::span(group_->globals->entries, group_->globals->used))
            line(u"%s %s %s", name_of(SCOPES, symbol.scope(), u"<unknown>"), global_kind(symbol),
                 ob_glbsym_name(group_, &symbol));
    }

    void symbols(const char16_t* title, const LookSymTable& table, const char16_t* pool_title) {
        line(u"****** %s ******", title);
        for (const OB_LOOKUP_ENTRY& entry : entries_of(table))
            line(u"%s to %s", reference_kind(entry.node), text_in(table.pool, entry.name));
        const Indented indented;
        pool(table.pool, pool_title);
    }

    void pool(const OB_CONPOOL* pool, const char16_t* title) { ob_dump_pool(ctx_, pool, title, category_); }

    void type_names() {
        line(u"****** Type symbol table ******");
        const std::span<OB_LOOKUP_ENTRY> entries = entries_of(group_->types->classes);
        if (entries.empty())
            line(NONE);
        for (const OB_LOOKUP_ENTRY& entry : entries) {
            // Rebuilds the handle from the entry's place in the table: the index fills the low 14
            // bits and OB_HANDLE_GROUP stands above them, as << binds tighter than |. So the index
            // has to stay below 16384.
            if (entry.is_defined())
                type_name(entry, static_cast<uint32_t>(&entry - entries.data()) | OB_HANDLE_GROUP << 14);
        }
    }

    void argument_pool() {
        const OB_CONPOOL* pool = group_->types->argument_pool;
        line(u"****** %s ******", u"typedef argument constant pool");
        // mapping_used counts bytes, so it is divided into a number of mappings.
        for (const OB_CONST_MAPPING& mapping :
             std::span(pool->mapping, pool->mapping_used / sizeof *pool->mapping)) {
            const bool arguments = mapping.kind == OB_CONST_RECORD_7;
            line(u"-- %s, %d items --", arguments ? u"function argument" : u"wrong item type", mapping.count);
            // OB_GROUP_CONST is a marker within the offset and has to be cleared before the offset
            // can address the pool.
            uint32_t offset = mapping.offset & ~OB_GROUP_CONST;
            // Mappings of another kind get their heading but no items. A record that can't be read
            // ends its mapping, and the next mapping follows.
            for (uint32_t i = 0; arguments && i < mapping.count && argument(offset); ++i)
                offset += sizeof(OB_ARGUMENT);
        }
    }

    void type_details() {
        line(u"****** Type details ******");
        if (types_of(group_).empty())
            line(NONE);
        for (const OB_TYPE_DESCRIPT* type : types_of(group_)) {
            if (!type->decl->in_use())
                continue;
            if (type->decl->kind() == OB_TYPE_CLASS)
                GroupDump(ctx_, group_, OB_LOG_DUMP_CLASSES).class_details(type);
            else
                line(u"%s %s", type_kind(type->decl), name_of_type(type));
        }
    }

    void routine_listing(const OB_ROUTINE_ENTRY* routine) {
        symbols(u"Routine Symbol Table", routine->variables, u"Routine symbel table constant pool");
        pool(routine->pool, u"Routine Local Constant Pool");
        const OB_PCODE_BLOCK* code = routine->pcode;
        if (!code)
            return;
        line(u"Line Table: (%d)", code->line_count);
        {
            const Indented indented;
            for (const OB_PCODE_LINE& entry : std::span(code->lines, code->line_count))
                line(u"Line %d @%03u", entry.line, entry.offset);
        }
        line(u"Max Stack %u.", code->max_stack);
        // code_size counts bytes and the span counts 16-bit words: 20 bytes make 10 words.
        instructions({code->code, code->code_size / sizeof(uint16_t)});
    }

    void source(const OB_ROUTINE_ENTRY* routine) {
        line(u"Source code:");
        line(u"%s", routine->source ? routine->source : u"Empty");
    }

    const char16_t* name_of_type(const OB_TYPE_DESCRIPT* type) const {
        const char16_t* name = ob_declared_name(group_, type->decl->handle);
        return name ? name : u"";
    }
    const char16_t* name_of_prototype(const OB_PROTOTYPE* prototype) const {
        return text_in(group_->types->pool, prototype->name);
    }

    template <class... Values>
    void line(const char16_t* format, Values... values) {
        kx_log(ctx_, category_, format, values...);
    }

private:
    // Prints declared and external entries; one of another kind gives no line. An external entry
    // leads to a global symbol instead of a descriptor: the low 16 bits of its value are the index
    // of that symbol.
    void type_name(const OB_LOOKUP_ENTRY& entry, uint32_t handle) {
        const char16_t* name = text_in(group_->types->classes.pool, entry.name);
        const uint16_t kind = entry.node.flags & OB_ENTRY_KIND;
        if (kind == OB_ENTRY_DECLARED) {
            const OB_TYPE_DESCRIPT* type = ob_declared_descriptor(group_, static_cast<uint16_t>(handle));
            if (type && type->decl->in_use())
                line(u"(%x)  %s %s", type->decl->handle, name, type_kind(type->decl));
            else
                line(u"(%04x) Unused class entry.", handle);
        } else if (kind == OB_ENTRY_EXTERNAL) {
            const auto index = static_cast<uint16_t>(entry.node.value);
            const OB_GLBSYM_ENTRY* symbol = ob_glbsym_entry(group_->globals, index);
            line(u"(%04x)* Indirect through %d for %s %s", handle, index,
                 symbol ? global_kind(*symbol) : u"<unknown>", symbol ? ob_glbsym_name(group_, symbol) : u"");
        }
    }

    bool argument(uint32_t offset) {
        OB_ARGUMENT argument;
        const uint8_t* bytes = ob_checked_const(group_->types->argument_pool, offset, sizeof argument);
        if (!bytes)
            return false;
        // Copied out, so the bytes in the pool need not be aligned for OB_ARGUMENT.
        __builtin_memcpy(&argument, bytes, sizeof argument);
        const char16_t* name = text_in(group_->types->pool, argument.name);
        // An arraydef of 0 means no array definition. A reference that the pool can't serve is
        // printed the same way, without dimensions.
        const uint8_t* definition =
            argument.arraydef ? ob_checked_const(group_->types->pool, argument.arraydef, sizeof(OB_ARRAYDEF))
                              : nullptr;
        if (definition)
            line(u"offset: %d, size: %d, name: %s, %d dimension array", offset, sizeof argument, name,
                 reinterpret_cast<const OB_ARRAYDEF*>(definition)->dimensions());
        else
            line(u"offset: %d, size: %d, name: %s", offset, sizeof argument, name);
        return true;
    }

    // --- Classes -------------------------------------------------------------------------------------------

    void class_details(const OB_TYPE_DESCRIPT* type) {
        constexpr size_t MAX_LENGTH = 256;
        const OB_CLASS_DECL* declaration = type->class_decl;
        std::u16string title = shr_format(u"Class %s Super(%x) Nested(%x) ", name_of_type(type),
                                          declaration->ancestor, declaration->enclosing);
        if (type->decl->flags & OB_DECL_AUTOMATIC)
            title += u"Autoinstantiate";
        // The title goes in as a value, not as the format, so a percent sign in it has no effect.
        // It is cut to 256 characters.
        line(u"%s", title.substr(0, MAX_LENGTH).c_str());
        const Indented indented;
        line(u"Num instance Image\t: %d", declaration->image_fields);
        line(u"Num vtab routs\t\t: %d", declaration->slots);
        line(u"Num prototypes\t\t: %d", declaration->prototypes);
        line(u"Num functions\t\t: %d", declaration->functions);
        line(u"Num events\t\t\t: %d", declaration->events);
        image(type);
        members(u"Fields", type->fields, u"%s to %s, field id: %d", u"Field symbol table constant pool");
        members(u"Modules", type->modules, u"%s to %s, module id: %d", u"Module symbol table constant pool");
        prototypes(type);
        routines(type);
    }

    void image(const OB_TYPE_DESCRIPT* type) {
        line(u"****** Instance Image ******");
        const Indented indented;
        for (uint32_t i = 0; type->image && i < type->class_decl->image_fields; ++i)
            line(u"%i: %s", i, field_type(type->image[i].type));
    }

    void members(const char16_t* title, const LookSymTable& table, const char16_t* format,
                 const char16_t* pool_title) {
        line(u"****** %s ******", title);
        const Indented indented;
        const std::span<OB_LOOKUP_ENTRY> entries = entries_of(table);
        for (const OB_LOOKUP_ENTRY& entry : entries) {
            // The id printed is the position in the whole table, so an entry of the wrong kind
            // still counts: with one at 1, its neighbours show 0 and 2.
            if ((entry.node.flags & OB_REFERENCE) == OB_REF_PLAIN)
                line(format, reference_kind(entry.node), text_in(table.pool, entry.name),
                     &entry - entries.data());
            else
                line(u"Wrong symbol type");
        }
        pool(table.pool, pool_title);
    }

    void prototypes(const OB_TYPE_DESCRIPT* type) {
        line(u"****** Prototypes ******");
        if (type->class_decl->prototypes == 0)
            line(NONE);
        const Indented indented;
        for (uint32_t i = 0; type->prototypes && i < type->class_decl->prototypes; ++i)
            line(u"%s", describe(type->prototypes[i], i).c_str());
    }

    std::u16string describe(const OB_PROTOTYPE& prototype, uint32_t index) const {
        const char16_t* library = text_in(group_->types->pool, prototype.library);
        // Bit 15 is no part of the number printed: 0x8005 shows as 5. OB_NO_ID is kept whole, so
        // it can still be told from a number.
        const uint32_t routine = prototype.routine == OB_NO_ID ? OB_NO_ID : prototype.routine & 0x7FFF;
        std::u16string text = name_of_prototype(&prototype);
        // Adds a part whole or not at all, up to 255 characters. A later, shorter part may still
        // fit: at 248, "Obsolete " would make 257 and is dropped, then "Local " makes 254. The
        // name at the start isn't measured.
        const auto add = [&text](const std::u16string& part) {
            constexpr size_t MAX_LENGTH = 255;
            if (text.size() + part.size() <= MAX_LENGTH)
                text += part;
        };
        add(prototype.alias == OB_NO_CONST
                ? u" "
                : shr_format(u"(%s) ", text_in(group_->types->pool, prototype.alias)));
        switch (prototype.kind()) {
        case OB_ROUTINE_SCRIPT: add(shr_format(u"RoutId(%d) ", routine)); break;
        case OB_ROUTINE_SCRIPT_EVENT: break;
        case OB_ROUTINE_DLL: add(shr_format(u"Dll(%s) ", library)); break;
        case OB_ROUTINE_SYSTEM_DEFINITION: add(shr_format(u"System(%d) ", prototype.system_function)); break;
        case OB_ROUTINE_REMOTE_PROCEDURE: add(u"Rpc "); break;
        case OB_ROUTINE_SYSTEM_DLL: add(shr_format(u"SysDll(%s) ", library)); break;
        case OB_ROUTINE_NATIVE: add(shr_format(u"Vexa(%s) ", library)); break;
        }
        // The event id is passed either way; the second format has no place for it.
        add(shr_format(prototype.is_event() ? u"vtab(%d) mod(%d) proto(%d) args(%d) eventID(%d) "
                                            : u"vtab(%d) mod(%d) proto(%d) args(%d) ",
                       prototype.vtable_id, prototype.module, index, prototype.argument_count(),
                       prototype.event_id));
        if (prototype.is_obsolete())
            add(u"Obsolete ");
        if (prototype.is_local())
            add(u"Local ");
        if (prototype.is_external())
            add(u"External ");
        add(text_in(group_->types->argument_pool, prototype.signature));
        return text;
    }

    // --- Routines ------------------------------------------------------------------------------------------

    void routines(const OB_TYPE_DESCRIPT* type) {
        line(u"****** Routines ******");
        const OB_ROUTINE_LIST* list = type->routines;
        if (!list || list->used == 0)
            return line(NONE);
        const Indented indented;
        for (uint32_t i = 0; i < list->used; ++i) {
            const OB_ROUTINE_ENTRY* routine = &list->entries[i];
            // Skipped routines still count, as routId is the position in the list.
            if (routine->record->in_use != 1)
                continue;
            const uint32_t index = routine->record->prototype;
            // When the record's prototype number lies outside the class's table, the name is empty
            // and modId is OB_NO_ID, while protoId shows the number as stored.
            const bool has_prototype = type->prototypes && index < type->class_decl->prototypes;
            const OB_PROTOTYPE* prototype = has_prototype ? &type->prototypes[index] : nullptr;
            line(u"%s routId(%d) protoId(%d) modId(%d)", prototype ? name_of_prototype(prototype) : u"", i,
                 index, prototype ? prototype->module : OB_NO_ID);
            // The source and instructions need OB_LOG_DUMP_ROUTINES on as well, and are logged
            // under it.
            if (shr_log_category_on(ctx_->log, OB_LOG_DUMP_ROUTINES))
                GroupDump(ctx_, group_, OB_LOG_DUMP_ROUTINES).routine_text(routine);
        }
    }

    void routine_text(const OB_ROUTINE_ENTRY* routine) {
        const Indented once;
        const Indented twice;
        source(routine);
        routine_listing(routine);
    }

    // Decodes a stream of 16-bit words: an opcode, then as many operands as rt_semfun_args_index
    // gives for it. An instruction at word 4 with two operands is followed by one at word 7, which
    // is shown by its byte offset as @014.
    void instructions(std::span<const uint16_t> code) {
        constexpr const char16_t* FORMATS[] = {
            u"@%03u (%s), opcode: %u",
            u"@%03u (%s %d), opcode: %u",
            u"@%03u (%s %d %d), opcode: %u",
            u"@%03u (%s %d %d %d), opcode: %u",
            u"@%03u (%s %d %d %d %d), opcode: %u",
            u"@%03u (%s %d %d %d %d %d), opcode: %u",
        };
        for (uint32_t at = 0; at < code.size();) {
            const uint16_t opcode = code[at];
            const uint32_t offset = at * sizeof(uint16_t);
            // rt_semfun_args_index is asked only about opcodes below RT_OPCODES; for others the 0
            // is never used, as the next test refuses them.
            const uint32_t operands = opcode < RT_OPCODES ? rt_semfun_args_index(opcode) : 0;
            // The words left include the opcode, so the operands must be fewer: with 10 words and
            // an opcode at 8, one operand fits and two don't. Without a known length the next
            // instruction can't be found, so the listing ends.
            if (opcode >= RT_OPCODES || operands >= code.size() - at)
                return line(u"(dumpRoutine) bad opcode: %u at offset: %u.", opcode, offset);
            std::vector<ShrValue> values = {offset, rt_pcode_name_index(opcode)};
            const bool shown = operands < std::size(FORMATS);
            // When there are more operands than the formats cover, none is shown, but the position
            // still moves past them all.
            for (const uint16_t operand : code.subspan(at + 1, shown ? operands : 0))
                values.push_back(operand);
            values.push_back(opcode);
            const char16_t* format = shown ? FORMATS[operands] : u"@%u\t(%s Invalid args), opcode: %u";
            line(u"%s", shr_format_values(format, values).c_str());
            at += 1 + operands;
        }
    }

    COB_THIS* ctx_;
    const OB_GROUP* group_;
    uint32_t category_;
};

} // namespace

void ob_dump_group(COB_THIS* ctx, const OB_GROUP* group) {
    if (!shr_log_wanted(ctx->log))
        return;
    const OB_GROUP_SLOT* slot = ob_group_slot(ctx, group->id);
    // The name in the session's slot goes before the group's own, which serves when the slot has
    // none.
    const char16_t* entry = slot && slot->entry_name ? slot->entry_name : group->entry_name;
    GroupDump dump(ctx, group, OB_LOG_DUMP_GROUP);
    dump.line(u"Group %s(%s): %d", entry, slot && slot->library ? slot->library->name : nullptr, group->id);
    const Indented indented;
    // Without types, or with OB_LOG_DUMP_CLASSES off, the heading is the whole dump.
    if (!group->types || !shr_log_category_on(ctx->log, OB_LOG_DUMP_CLASSES))
        return;
    ob_read_all_classes(group);
    dump.globals();
    dump.symbols(u"Shared Symbol Table", group->shared, u"Shared symbel table constant pool");
    dump.pool(group->pool, u"group constant pool");
    dump.type_names();
    dump.pool(group->types->pool, u"typedef constant pool");
    dump.argument_pool();
    dump.type_details();
}

// Prints one routine under the category the caller chose, without asking first whether the log
// wants it. The type, the prototype and the routine are followed without a test, so none may be
// null.
void ob_dump_routine(COB_THIS* ctx, const OB_GROUP* group, const OB_TYPE_DESCRIPT* type,
                     const OB_PROTO_ENTRY* prototype, const OB_ROUTINE_ENTRY* routine, uint32_t category) {
    GroupDump dump(ctx, group, category);
    const char16_t* kind = prototype->prototype->is_event() ? u"Event" : u"Function";
    const char16_t* class_name = dump.name_of_type(type);
    const char16_t* name = dump.name_of_prototype(prototype->prototype);
    dump.line(u"%s %s::%s()", kind, class_name, name);
    {
        const Indented indented;
        dump.source(routine);
        dump.routine_listing(routine);
    }
    // Stands outside the block, so it is back at the level of the heading.
    dump.line(u"End of %s %s::%s()", kind, class_name, name);
}
