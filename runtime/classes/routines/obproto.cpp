/*
 * Makes prototype records of declared functions and events, with their texts and lists in a
 * group's constant pools, and installs them in classes. New prototypes gather in a table of the
 * session, ctx->proto_work, from which process copies them into the class, builds its virtual
 * table and links routines and names to prototypes by index. A class already built is changed in
 * the same way: reload puts its prototypes back into the table, one is added or left out, and
 * process installs the result. The table is shared by these calls, so it must be emptied before it
 * serves another class. Beside this, type names are resolved into argument and throws lists, and
 * prototypes are read and written in their stored form.
 */
#include "classes/routines/obproto.h"

#include "classes/calls/obsearch.h"
#include "classes/routines/obprotoquery.h"
#include "classes/routines/obredeclare.h"
#include "classes/routines/obroutlist.h"
#include "classes/routines/obvtable.h"
#include "classes/types/obclass.h"
#include "classes/types/oblowername.h"
#include "classes/types/obtype.h"
#include "core/context/obcontext.h"
#include "core/context/obmemory.h"
#include "core/context/obroutine.h"
#include "core/symbols/obconst.h"
#include "core/symbols/obsymtab.h"
#include "groups/building/obcompiler.h"
#include "groups/loading/obgrptab.h"
#include "groups/storage/obentry.h"
#include "kx_log.h"
#include "shr/text/shr_format.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <span>
#include <string>
#include <utility>
#include <vector>

// --- What a prototype says ---------------------------------------------------------------------------------

const char16_t* ob_proto_name(const OB_GROUP* group, const OB_PROTOTYPE* prototype) {
    return ob_pool_text(group->types->pool, prototype->name);
}

// Searches ask this of every routine of a class: it ends at the first unit that differs.
bool ob_proto_has_name(const OB_GROUP* group, const OB_PROTOTYPE& prototype, const char16_t* name) {
    // The stored plus is stepped over only if the wanted name has none, so both "clicked" and
    // "+clicked" find "+clicked".
    const char16_t* stored = ob_proto_name(group, &prototype) + (prototype.is_event() && *name != u'+');
    for (; shr_lower_ascii(*stored) == shr_lower_ascii(*name); ++stored, ++name) {
        // The units are equal here, so both names end together; a name that is just the beginning
        // of the other fails at the next comparison.
        if (!*name)
            return true;
    }
    return false;
}

const OB_ARGUMENT* ob_proto_arguments(const OB_GROUP* group, const OB_PROTOTYPE* prototype) {
    // Without arguments the reference is OB_NO_CONST, which must not be looked up in the pool.
    if (!prototype->argument_count())
        return nullptr;
    return reinterpret_cast<const OB_ARGUMENT*>(
        ob_pool_data(group->types->argument_pool, prototype->arguments));
}

const char16_t* ob_proto_library(const OB_GROUP* group, const OB_PROTOTYPE* prototype) {
    // No library is 0, but no alias is OB_NO_CONST; store_constants writes them that way.
    return prototype->library ? ob_pool_text(group->types->pool, prototype->library) : nullptr;
}

const char16_t* ob_proto_alias(const OB_GROUP* group, const OB_PROTOTYPE* prototype) {
    return prototype->alias != OB_NO_CONST ? ob_pool_text(group->types->pool, prototype->alias) : nullptr;
}

namespace {

const char16_t* without_plus(const char16_t* event_name) {
    return *event_name == u'+' ? event_name + 1 : event_name;
}

// --- Prototypes made from declarations ---------------------------------------------------------------------

// Returned and passed types in one text, by which methods of one name are told apart.
class SignatureText {
public:
    SignatureText(COB_THIS* ctx, OB_GROUP* group, const OB_PROTO_DECLARATION& declaration)
        : ctx_(ctx), group_(group) {
        add_type(declaration.return_type);
        for (const OB_ARGUMENT& argument : std::span(declaration.arguments, declaration.argument_count))
            add_argument(argument);
    }
    const char16_t* text() const { return text_.c_str(); }

private:
    void add_type(uint16_t type) {
        // The position of a letter is the number of the built-in type: 0 is Q, 1 is I. A new type
        // needs its letter at the same place, and a changed order would give texts unlike those
        // already in the pools.
        constexpr std::u16string_view LETTERS = u"QILFDMSBANUOYTWJPGHZKE";
        static_assert(LETTERS.size() == OB_VALUE_TYPES);
        if (type < OB_VALUE_TYPES) {
            text_ += LETTERS[type];
            return;
        }
        // Classes go in by name, since a handle counts only within its group. The point ends the
        // name, so that the letters of the next argument aren't read as part of it.
        const char16_t* name = ob_class_name(ctx_, group_->id, type);
        text_.append(u"C").append(name ? name : u"").append(u".");
    }

    // The way of passing comes before the type and the bounds after it: an unbounded array of type
    // 1 by reference becomes "RI[]".
    void add_argument(const OB_ARGUMENT& argument) {
        switch (argument.passing()) {
        case OB_BY_VALUE: break;
        case OB_BY_REFERENCE: text_ += u'R'; break;
        case OB_VARIABLE_LIST: text_ += u'V'; break;
        case OB_READ_ONLY: text_ += u'X'; break;
        }
        // A variable list has no type of its own and is a single V.
        if (argument.passing() != OB_VARIABLE_LIST)
            add_type(argument.type);
        if (argument.is_array())
            add_bounds(argument.arraydef);
    }

    // A reference of 0 means an array without a definition, written like an unbounded one as "[]".
    void add_bounds(uint32_t reference) {
        const auto* array =
            reference ? reinterpret_cast<const OB_ARRAYDEF*>(ob_pool_data(group_->types->pool, reference))
                      : nullptr;
        // Serves as a mark too: if it is still the bracket after the loop, no dimension was
        // written. Bounds of 1 to 10 and 0 to 5 give "[10,0TO5]", as a lower bound of 1 is left
        // out.
        const char16_t* separator = u"[";
        for (uint32_t i = 0; array && array->is_bounded() && i < array->dimensions(); ++i) {
            const auto [lower, upper] = array->bounds()[i];
            text_ += separator;
            if (lower != 1)
                text_ += shr_format(u"%ldTO", lower);
            text_ += shr_format(u"%ld", upper);
            separator = u",";
        }
        text_ += *separator == u'[' ? u"[]" : u"]";
    }

    COB_THIS* ctx_;
    OB_GROUP* group_;
    std::u16string text_;
};

// For the other kinds store_constants drops a library that the declaration names.
bool has_library(OB_ROUTINE_KIND kind) {
    return kind == OB_ROUTINE_DLL || kind == OB_ROUTINE_SYSTEM_DLL || kind == OB_ROUTINE_NATIVE;
}

// Puts what the declaration says into the group's pools; false when they can't take it.
bool store_constants(COB_THIS* ctx, OB_GROUP* group, const OB_PROTO_DECLARATION& declaration,
                     OB_PROTOTYPE* prototype) {
    const OB_TYPEDEF_TABLE* types = group->types;
    // An empty list is never offered to the pool. It gives OB_NO_CONST, the same as a refusal; the
    // test at the end tells the two apart.
    const auto add_list = [&](OB_CONPOOL* pool, OB_CONST_KIND kind, const auto* items, uint32_t count) {
        return count ? ob_add_const_data(ctx, pool, items, kind, count, count * sizeof *items) : OB_NO_CONST;
    };
    // The plus is taken off before one is added, so an event is stored with a single plus whether
    // the declaration had it or not.
    const std::u16string event_name = u'+' + std::u16string(without_plus(declaration.name));
    const char16_t* name = declaration.event ? event_name.c_str() : declaration.name;

    prototype->name = ob_add_const_text(ctx, types->pool, name);
    prototype->arguments =
        add_list(types->argument_pool, OB_CONST_RECORD_7, declaration.arguments, declaration.argument_count);
    prototype->throws =
        add_list(types->pool, OB_CONST_U16_SECOND, declaration.throws, declaration.throws_count);
    // Arguments and signature lie in the argument pool, the rest in the other. A reference is just
    // a position, so readers have to use the same pool.
    prototype->signature =
        ob_add_const_text(ctx, types->argument_pool, SignatureText(ctx, group, declaration).text());
    const bool in_library = has_library(declaration.kind) && declaration.library;
    prototype->library = in_library ? ob_add_const_text(ctx, types->pool, declaration.library) : 0;
    prototype->alias =
        declaration.alias ? ob_add_const_text(ctx, types->pool, declaration.alias) : OB_NO_CONST;

    // For what may be absent, OB_NO_CONST is right only if nothing was declared: with 2 arguments
    // it is a failure, with 0 it is expected. Name and signature must be there in any case, and a
    // missing library is 0.
    return prototype->name != OB_NO_CONST && prototype->signature != OB_NO_CONST &&
           prototype->library != OB_NO_CONST &&
           (prototype->arguments == OB_NO_CONST) == !declaration.argument_count &&
           (prototype->throws == OB_NO_CONST) == !declaration.throws_count &&
           (prototype->alias == OB_NO_CONST) == !declaration.alias;
}

} // namespace

bool ob_make_prototype(COB_THIS* ctx, OB_GROUP* group, const OB_PROTO_DECLARATION& declaration,
                       OB_PROTOTYPE* prototype) {
    // Both counts are kept in 8 bits. An argument count of 256 would set the event bit instead.
    constexpr uint32_t MAX_LIST = 0xFF;
    *prototype = {};
    if (declaration.argument_count > MAX_LIST || declaration.throws_count > MAX_LIST ||
        !store_constants(ctx, group, declaration, prototype))
        return false;
    // The slot and the routine are unknown until the prototype is in a class, so the record starts
    // without them.
    prototype->vtable_id = OB_NO_ID;
    prototype->module = declaration.module;
    prototype->routine = OB_NO_ID;
    prototype->system_function = declaration.system_function;
    prototype->return_type = declaration.return_type;
    // From the low end: 8 bits of argument count, 1 for event, 3 for the kind, 2 for access and 2
    // for origin. An event of kind 0 with 2 arguments, access 1 and origin 0 gives 2 + 0x100 +
    // 0x1000 = 0x1102. The kind isn't masked, so a value above 7 would run into the access.
    prototype->flags =
        static_cast<uint16_t>(declaration.argument_count | declaration.event << 8 | declaration.kind << 9 |
                              (declaration.access & 3) << 12 | (declaration.origin & 3) << 14);
    // A function gets 0 whatever its declaration holds.
    prototype->event_id = declaration.event ? declaration.event_id : 0;
    // The throws count fills the high byte: a local, external prototype that throws one class
    // gives 2 + 8 + 0x100 = 0x10A.
    prototype->flags2 = static_cast<uint16_t>(declaration.obsolete | declaration.local << 1 |
                                              (declaration.supplied ? OB_PROTO_SUPPLIED : 0) |
                                              declaration.external << 3 | declaration.throws_count << 8);
    return true;
}

// --- The declaration table ---------------------------------------------------------------------------------

struct OB_PROTO_WORK {
    ShrArray prototypes; // of OB_PROTOTYPE
    uint32_t last;       // declared or updated last, or OB_NO_ID
};

namespace {

constexpr uint32_t WORK_GROWTH = 10;

void end_work(COB_THIS* ctx, OB_PROTO_WORK* work) {
    // The session may end without a table, since ob_declare_external_event_type frees the one made
    // during its call although its end was registered.
    if (work)
        shr_array_clear(&work->prototypes);
    shr_subpool_free(ctx->heap, work);
}

// Null without memory.
OB_PROTO_WORK* work_of(COB_THIS* ctx) {
    // Made on first use and then kept; what it holds may still be that of an earlier class.
    if (ctx->proto_work)
        return ctx->proto_work;
    auto* work = shr_new_record<OB_PROTO_WORK>(ctx->heap, ctx->session_subpool);
    if (!work)
        return nullptr;
    shr_array_init(&work->prototypes, ctx->heap, ctx->session_subpool, WORK_GROWTH, sizeof(OB_PROTOTYPE));
    work->last = OB_NO_ID;
    ctx->proto_work = work;
    const auto end = [](COB_THIS* ended, void*) {
        // The session loses the pointer before the table is freed, so a second registered end
        // finds null.
        end_work(ended, std::exchange(ended->proto_work, nullptr));
    };
    ob_at_context_end(ctx, end, nullptr);
    return work;
}

OB_PROTOTYPE* declared(const COB_THIS* ctx, uint32_t index) {
    const OB_PROTO_WORK* work = ctx->proto_work;
    return work ? static_cast<OB_PROTOTYPE*>(shr_array_at(&work->prototypes, index)) : nullptr;
}

std::span<const OB_PROTOTYPE> all_declared(const COB_THIS* ctx) {
    return {declared(ctx, 0), ctx->proto_work ? ctx->proto_work->prototypes.count : 0};
}

uint32_t append(COB_THIS* ctx, const OB_PROTOTYPE& prototype) {
    OB_PROTO_WORK* work = work_of(ctx);
    // The next index would be OB_NO_ID itself and couldn't be told from a failure.
    if (!work || work->prototypes.count == OB_NO_ID)
        return OB_NO_ID;
    const uint32_t index = shr_array_append(&work->prototypes, &prototype);
    if (index == SHR_ARRAY_FULL)
        return OB_NO_ID;
    work->last = index;
    return index;
}

// The signature has no access, module or throws list, so a declaration that differs only in these
// counts as known. Events and functions are searched apart, and the first match is taken.
uint32_t find_declared(COB_THIS* ctx, OB_GROUP* group, const OB_PROTO_DECLARATION& declaration) {
    const OB_SIGNATURE signature = {declaration.name,
                                    declaration.event ? OB_EVENTS : OB_FUNCTIONS,
                                    group,
                                    declaration.return_type,
                                    declaration.arguments,
                                    declaration.argument_count};
    uint32_t index = 0;
    for (const OB_PROTOTYPE& prototype : all_declared(ctx)) {
        uint32_t mismatch;
        if (ob_prototype_matches(ctx, group, &prototype, &signature, &mismatch))
            return index;
        ++index;
    }
    return OB_NO_ID;
}

} // namespace

// The records go but the table stays for the next class. A session that has declared nothing isn't
// given one here.
void ob_reset_proto_work(COB_THIS* ctx) {
    if (OB_PROTO_WORK* work = ctx->proto_work) {
        shr_array_clear(&work->prototypes);
        work->last = OB_NO_ID;
    }
}

uint32_t ob_type_proto_decl(COB_THIS* ctx, OB_GROUP* group, uint16_t, const OB_PROTO_DECLARATION* declaration,
                            uint32_t* status) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_type_proto_decl");
    uint32_t index = find_declared(ctx, group, *declaration);
    *status = OB_PROTO_KNOWN;
    // The known prototype stays as it was first declared; nothing of the new declaration is merged
    // into it.
    if (index != OB_NO_ID)
        return index;
    OB_PROTOTYPE prototype;
    // The index is still OB_NO_ID here, so a prototype that can't be made and one that can't be
    // appended both end as refused.
    if (ob_make_prototype(ctx, group, *declaration, &prototype))
        index = append(ctx, prototype);
    *status = index == OB_NO_ID ? OB_PROTO_REFUSED : OB_PROTO_NEW;
    return index;
}

void ob_update_proto_mod_id(COB_THIS* ctx, uint32_t index, uint16_t module) {
    if (OB_PROTOTYPE* prototype = declared(ctx, index)) {
        prototype->module = module;
        // An update counts as well as a declaration: last decides which function becomes the
        // class's last_function.
        ctx->proto_work->last = index;
    }
}

void ob_update_proto_rout_id(COB_THIS* ctx, uint32_t index, uint16_t routine) {
    if (OB_PROTOTYPE* prototype = declared(ctx, index)) {
        prototype->routine = routine;
        ctx->proto_work->last = index;
    }
}

// --- From the table into a class ---------------------------------------------------------------------------

namespace {

// The entries hold the addresses of the prototypes, so the two arrays must be made, exchanged and
// freed together.
OB_PROTO_ENTRY* make_entries(COB_THIS* ctx, OB_PROTOTYPE* prototypes, uint32_t count, ShrSubpool subpool) {
    auto* entries = shr_alloc_array<OB_PROTO_ENTRY>(ctx->heap, count, subpool);
    for (uint32_t i = 0; entries && i < count; ++i)
        new (&entries[i]) OB_PROTO_ENTRY{&prototypes[i], nullptr, 0};
    return entries;
}

// Tells the class's routines and their names which prototype is theirs.
void link_prototypes(const OB_TYPE_DESCRIPT* type) {
    const uint32_t count = type->class_decl->prototypes;
    for (uint32_t i = 0; i < count; ++i) {
        const OB_PROTOTYPE& prototype = type->prototypes[i];
        const auto index = static_cast<uint16_t>(i);
        bool mark;
        // OB_NO_ID means that the prototype has no script, so there is no routine to tell.
        if (prototype.routine != OB_NO_ID) {
            if (OB_ROUTINE_ENTRY* routine = ob_fetch_routine(type, prototype.routine, &mark))
                routine->record->prototype = index;
        }
        if (OB_LOOKUP_ENTRY* module = ob_looksym_entry(&type->modules, prototype.module))
            module->node = ob_node(uint64_t{index}, OB_ENTRY_FLAGS, OB_NO_CLASS);
    }
    // Comes last and with the new count: the table may be shorter than before, and routines and
    // names without a prototype could still hold an index past its end.
    ob_forget_lost_prototypes(type);
}

void count_prototypes(OB_CLASS_DECL* decl, std::span<const OB_PROTOTYPE> prototypes, uint32_t last) {
    const auto count = [&](auto is_counted) {
        return static_cast<uint16_t>(std::ranges::count_if(prototypes, is_counted));
    };
    decl->prototypes = static_cast<uint16_t>(prototypes.size());
    decl->events = count([](const OB_PROTOTYPE& prototype) { return prototype.is_event(); });
    decl->functions = decl->prototypes - decl->events;
    decl->local_events =
        count([](const OB_PROTOTYPE& prototype) { return prototype.is_event() && prototype.is_local(); });
    // Covers three cases: a function at last gives its index, while an event there or a last of
    // OB_NO_ID, which lies past the end, gives OB_NO_ID.
    const bool function = last < prototypes.size() && !prototypes[last].is_event();
    decl->last_function = function ? static_cast<uint16_t>(last) : OB_NO_ID;
}

// False, with the class as it was, when there is no memory or no virtual table for them.
bool install(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_DESCRIPT* type, std::span<const OB_PROTOTYPE> prototypes,
             uint32_t last) {
    const auto count = static_cast<uint32_t>(prototypes.size());
    OB_PROTOTYPE* records = nullptr;
    OB_PROTO_ENTRY* entries = nullptr;
    // Without prototypes both arrays stay null and the class ends with none.
    if (count) {
        // Memory is taken before the class is touched, so running out of it here leaves nothing to
        // undo.
        records = shr_alloc_array<OB_PROTOTYPE>(ctx->heap, count, group->subpool);
        entries = records ? make_entries(ctx, records, count, group->subpool) : nullptr;
        if (!entries) {
            shr_subpool_free(ctx->heap, records);
            return false;
        }
        // A copy, as the session's table is read again afterwards for the external events.
        std::ranges::copy(prototypes, records);
    }

    // Kept whole because count_prototypes writes over the counts, which must match the old arrays
    // if those come back.
    const OB_CLASS_DECL old_decl = *type->class_decl;
    // From here on records and entries hold the old arrays. A failed build exchanges them once
    // more, so the two calls at the end free whichever pair the class doesn't have.
    std::swap(type->prototypes, records);
    std::swap(type->proto_entries, entries);
    count_prototypes(type->class_decl, prototypes, last);
    // Gets only the class to work from, so the new prototypes and counts must be in place before.
    const bool built = ob_build_proto_vtable(ctx, group, type);
    if (built) {
        link_prototypes(type);
    } else {
        std::swap(type->prototypes, records);
        std::swap(type->proto_entries, entries);
        *type->class_decl = old_decl;
    }
    shr_subpool_free(ctx->heap, records);
    shr_subpool_free(ctx->heap, entries);
    return built;
}

// The module id under which the class now has the prototype's name.
uint16_t declare_name(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_DESCRIPT* type, const OB_PROTOTYPE& prototype,
                      uint32_t index) {
    OB_ROUTINE_DECLARATION routine = {};
    // Names of routines have no plus; the kind, 1 for an event and 0 for a function, tells them
    // apart instead.
    routine.name = without_plus(ob_proto_name(group, &prototype));
    routine.kind = prototype.is_event();
    routine.prototype = static_cast<uint16_t>(index);
    uint32_t error;
    return static_cast<uint16_t>(ob_rout_declare(ctx, group, type, &routine, nullptr, &error));
}

// The compiler collects the external events of all classes in one class of its own.
void collect_external_events(COB_THIS* ctx, OB_GROUP* group, std::span<const OB_PROTOTYPE> prototypes) {
    const OB_COMPILER* compiler = ob_compiler(ctx);
    if (!compiler || compiler->external_event_class == OB_NO_CLASS_KEY)
        return;
    const auto [owner, collector] = DeclaredClass(ctx, compiler->external_event_class);
    // Without the collecting class there is nowhere to put the events, and the class being
    // processed isn't affected.
    if (!collector)
        return;

    std::vector<OB_PROTOTYPE> events;
    for (const OB_PROTOTYPE& prototype : prototypes) {
        if (!prototype.is_event() || !prototype.is_external())
            continue;
        // Handles and pool references count only in their group, so the prototype is expressed
        // anew for the owner's group before a record is made of it.
        Redeclaration event(ctx, group, prototype, owner);
        // Cleared in the copy only; the prototype in its own class stays external.
        event.declaration().external = false;
        OB_PROTOTYPE copy;
        // One event that can't be carried over ends the collecting before install, so the
        // collector keeps the table it had.
        if (!event.is_complete() || !ob_make_prototype(ctx, owner, event.declaration(), &copy))
            return;
        // The position in the list is the index that the event will have once the list is
        // installed.
        copy.module = declare_name(ctx, owner, collector, copy, static_cast<uint32_t>(events.size()));
        events.push_back(copy);
    }
    // The list has events only, so there is no last function to pass. An empty list leaves the
    // collector alone.
    if (!events.empty())
        install(ctx, owner, collector, events, OB_NO_ID);
}

bool process(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_DESCRIPT* type) {
    const uint32_t last = ctx->proto_work ? ctx->proto_work->last : OB_NO_ID;
    // The external events are collected only once the class itself has been installed.
    if (!install(ctx, group, type, all_declared(ctx), last))
        return false;
    collect_external_events(ctx, group, all_declared(ctx));
    return true;
}

} // namespace

void ob_forget_lost_prototypes(const OB_TYPE_DESCRIPT* type) {
    const uint32_t count = type->class_decl->prototypes;
    for (OB_ROUTINE_RECORD& record : std::span(type->routines->records, type->routines->used)) {
        // With 3 prototypes the valid indexes are 0 to 2, so a 3 is already lost.
        if (record.prototype >= count)
            record.prototype = OB_NO_ID;
    }
    for (OB_LOOKUP_ENTRY& module : std::span(type->modules.lookup->entries, type->modules.lookup->used)) {
        const bool own = ob_subkind(module.node.flags) == 0; // else a function of another group
        if (module.is_defined() && own && module.node.value >= count)
            module.node.value = OB_NO_ID;
    }
}

// Installs whatever the table holds and doesn't empty it. Without ob_reset_proto_work before the
// next class, that one would get these prototypes too.
void ob_type_process_protos(COB_THIS* ctx, OB_GROUP* group, uint16_t handle) {
    if (const DeclaredClass own(ctx, group, handle); own.type)
        process(ctx, own.group, own.type);
}

// --- Changes of a class already built ----------------------------------------------------------------------

namespace {

// Empties the session's table and fills it with the class's prototypes, expressed in terms of the
// given group. Only OB_PROTO_NEW means that all of those wanted are in it; after another result
// the table is filled in part and must not be installed.
uint32_t reload(COB_THIS* ctx, const DeclaredClass& own, OB_GROUP* group, uint32_t skipped,
                bool skip_origin_1) {
    ob_reset_proto_work(ctx);
    uint32_t index = 0;
    for (const OB_PROTOTYPE& prototype : own.prototypes()) {
        // The index counts left-out prototypes too, so skipped is a position in the class's table.
        // OB_NO_ID leaves none out.
        if (index++ == skipped || (skip_origin_1 && prototype.origin() == 1))
            continue;
        uint32_t status = OB_PROTO_NEW;
        // In the same group the record is copied whole, with its routine, module and slot. For
        // another group its texts and types have to be declared again.
        if (own.group == group) {
            if (append(ctx, prototype) == OB_NO_ID)
                status = OB_PROTO_REFUSED;
        } else {
            Redeclaration again(ctx, own.group, prototype, group);
            if (again.is_complete())
                ob_type_proto_decl(ctx, group, own.type->decl->handle, &again.declaration(), &status);
            else
                status = OB_PROTO_REFUSED;
        }
        // A prototype found as known stops this too: two that come out alike in the other group
        // would share one index and move those behind them.
        if (status != OB_PROTO_NEW)
            return status;
    }
    return OB_PROTO_NEW;
}

uint32_t reload(COB_THIS* ctx, const DeclaredClass& own) {
    return reload(ctx, own, own.group, OB_NO_ID, false);
}

} // namespace

// Only fills the table; the class isn't changed until the table is processed.
uint32_t ob_type_reprocess_protos(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                                  const OB_PROTO_SKIP* skip) {
    const DeclaredClass own(ctx, group, handle);
    if (!own.type)
        return OB_PROTO_REFUSED;
    uint32_t skipped = OB_NO_ID;
    if (skip && skip->name) {
        // OB_NO_ID stands in the place of the return type, which the caller doesn't give.
        const OB_SIGNATURE signature = {skip->name,      skip->event ? OB_EVENTS : OB_FUNCTIONS,
                                        group,           OB_NO_ID,
                                        skip->arguments, skip->argument_count};
        uint32_t mismatch;
        skipped = ob_prototype_search(ctx, own.group, own.type, &signature, &mismatch);
    }
    // The class may turn out to lie in another group than the one asked for; its prototypes are
    // then translated into the latter.
    return reload(ctx, own, group, skipped, skip && skip->origin_1);
}

uint32_t ob_type_proto_add(COB_THIS* ctx, OB_GROUP* group, uint16_t handle,
                           const OB_PROTO_DECLARATION* declaration, uint32_t* status) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_type_proto_add");
    const DeclaredClass own(ctx, group, handle);
    *status = own.type ? reload(ctx, own) : OB_PROTO_REFUSED;
    if (*status != OB_PROTO_NEW)
        return OB_NO_ID;
    // The new prototype goes behind those of the class: with 4 of them it gets index 4 and theirs
    // don't change. One that matches is given back by its own index, and the class is installed
    // all the same.
    const uint32_t index = ob_type_proto_decl(ctx, own.group, handle, declaration, status);
    if (index != OB_NO_ID && process(ctx, own.group, own.type))
        return index;
    *status = OB_PROTO_REFUSED;
    return OB_NO_ID;
}

uint32_t ob_type_proto_clone(COB_THIS* ctx, OB_GROUP* source, uint16_t source_handle, uint32_t vtable_id,
                             OB_GROUP* target, uint16_t target_handle, uint32_t* status) {
    *status = OB_PROTO_REFUSED;
    const DeclaredClass from(ctx, source, source_handle);
    const DeclaredClass to(ctx, target, target_handle);
    if (!from.type || !to.type || !from.type->vtable || vtable_id >= from.type->class_decl->slots)
        return OB_NO_ID;
    const OB_VTABLE_SLOT& slot = from.type->vtable[vtable_id];
    // The slot has to be the source class's own, since its prototype index counts in the table of
    // the class that the slot names. Reloading stands last because it empties the session's table,
    // which a refused slot shouldn't cost.
    if (slot.group != from.group->id || slot.handle != from.type->decl->handle ||
        slot.prototype >= from.prototypes().size() || reload(ctx, to) != OB_PROTO_NEW)
        return OB_NO_ID;

    Redeclaration inherited(ctx, from.group, from.prototypes()[slot.prototype], to.group);
    // The module id counts in the source class; declare_name finds the one for the target.
    inherited.declaration().module = OB_NO_ID;
    inherited.declaration().local = false; // the ancestor declares it
    if (!inherited.is_complete())
        return OB_NO_ID;
    const uint32_t index = ob_type_proto_decl(ctx, to.group, target_handle, &inherited.declaration(), status);
    if (index == OB_NO_ID)
        return OB_NO_ID;

    // One that is there already may have lost its name with its script.
    const uint16_t module = declare_name(ctx, to.group, to.type, *declared(ctx, index), index);
    // Must come before process, as link_prototypes finds the entry of the name by the prototype's
    // module.
    ob_update_proto_mod_id(ctx, index, module);
    if (module != OB_NO_ID && process(ctx, to.group, to.type))
        return index;
    // Only for a new prototype is the name taken back. A known one was the class's before this
    // call and keeps its name.
    if (*status == OB_PROTO_NEW)
        ob_looksym_delete(ctx, &to.type->modules, module);
    *status = OB_PROTO_REFUSED;
    return OB_NO_ID;
}

// Deleting is a reload without the one prototype. Those behind it move down: without 1, the former
// 2 and 3 become 1 and 2, so an index kept from before the call may mean another prototype.
uint32_t ob_type_proto_delete(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint32_t index) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_type_proto_delete");
    const DeclaredClass own(ctx, group, handle);
    return own.type && index < own.prototypes().size() &&
           reload(ctx, own, own.group, index, false) == OB_PROTO_NEW && process(ctx, own.group, own.type);
}

void ob_declare_external_event_type(COB_THIS* ctx, OB_GROUP* group, uint16_t handle, uint16_t ancestor,
                                    uint32_t* status) {
    // The table of the class being declared is set aside, so that what the call declares goes into
    // a table of its own and doesn't mix with it.
    OB_PROTO_WORK* interrupted = std::exchange(ctx->proto_work, nullptr);
    ob_type_declare_vtab(ctx, group, handle, ancestor, status);
    // The interrupted table is back in place before the temporary one, if there is one, is freed.
    end_work(ctx, std::exchange(ctx->proto_work, interrupted));
}

// --- Lists made from names ---------------------------------------------------------------------------------

namespace {

// The lowest bit tells an array and the way of passing lies above it: an array with passing 1
// gives 3. The definition stays 0, so an array made from names has no bounds.
bool make_argument(COB_THIS* ctx, OB_GROUP* group, const OB_ARGUMENT_NAMES& names, OB_ARGUMENT* argument) {
    *argument = {OB_NO_CONST, 0, ob_resolve_type_name(ctx, group, names.type),
                 static_cast<uint16_t>(names.passing << 1 | names.array)};
    if (argument->type == OB_NO_CLASS)
        return false;
    // An argument may go without a name, and OB_NO_CONST stays in its place. Below, the same value
    // means that the pool refused the name.
    if (!names.name)
        return true;
    argument->name = ob_add_const_text(ctx, group->types->pool, LowerName(names.name).text());
    return argument->name != OB_NO_CONST;
}

} // namespace

uint32_t ob_create_proto_args(COB_THIS* ctx, uint32_t group_id, const char16_t* return_type, uint32_t count,
                              const OB_ARGUMENT_NAMES* names, uint16_t* out_type, OB_ARGUMENT** out) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_create_proto_args");
    *out = nullptr;
    *out_type = OB_VOID;
    OB_GROUP* group = ob_group_data(ctx, group_id);
    if (!group)
        return 0;
    // A null or an empty return type leaves OB_VOID.
    if (return_type && *return_type)
        *out_type = ob_resolve_type_name(ctx, group, return_type);
    if (*out_type == OB_NO_CLASS)
        return 0;
    // Succeeds with a null list, so callers have to go by the result and not by the pointer.
    if (!count)
        return 1;

    // On success the array is the caller's to free, as the event declaration does once the
    // prototype has its own copy in the pool.
    auto* arguments = shr_alloc_array<OB_ARGUMENT>(ctx->heap, count, group->subpool);
    bool made = arguments;
    for (uint32_t i = 0; made && i < count; ++i)
        made = make_argument(ctx, group, names[i], &arguments[i]);
    // One argument that can't be made discards the whole list; the constants already added stay in
    // the pool.
    if (!made) {
        shr_subpool_free(ctx->heap, arguments);
        return 0;
    }
    *out = arguments;
    return 1;
}

uint32_t ob_create_proto_throws_list(COB_THIS* ctx, uint32_t group_id, uint32_t count,
                                     const char16_t* const* names, uint16_t** out) {
    *out = nullptr;
    OB_GROUP* group = ob_group_data(ctx, group_id);
    if (!group)
        return 0;
    if (!count)
        return 1;
    // Taken from the session's sub-pool, unlike the arguments, which lie in that of the group.
    auto* classes = shr_alloc_array<uint16_t>(ctx->heap, count, ctx->session_subpool);
    bool made = classes;
    for (uint32_t i = 0; made && i < count; ++i) {
        uint32_t status;
        classes[i] = ob_get_local_class(ctx, group, names[i], OB_REFERENCE_ACCESS, &status);
        // A single name without a class fails the list, so a caller never sees one with gaps.
        made = classes[i] != OB_NO_CLASS;
    }
    if (!made) {
        shr_subpool_free(ctx->heap, classes);
        return 0;
    }
    *out = classes;
    return 1;
}

// --- Stored form -------------------------------------------------------------------------------------------

uint32_t ob_protolist_write(COB_THIS* ctx, const OB_TYPE_DESCRIPT* type) {
    // The count isn't written here; the reader takes it from the class declaration. The result is
    // an error, 0 for success, while ob_protolist_read returns 1 for success.
    return ob_write(ctx, type->prototypes, type->class_decl->prototypes * uint32_t{sizeof(OB_PROTOTYPE)});
}

uint32_t ob_protolist_read(COB_THIS* ctx, OB_TYPE_DESCRIPT* type, ShrSubpool subpool) {
    // The class declaration has to be read before this, as it alone tells how many records follow.
    const uint32_t count = type->class_decl->prototypes;
    // Cleared first, so that a class without prototypes or one that fails to be read has no stray
    // pointers.
    type->prototypes = nullptr;
    type->proto_entries = nullptr;
    if (!count)
        return 1;
    type->prototypes = ob_entry_read_array<OB_PROTOTYPE>(ctx, count, subpool, OB_SECTION_CLASS);
    // The entries hold addresses and so aren't stored; they are made anew for the records just
    // read.
    if (type->prototypes)
        type->proto_entries = make_entries(ctx, type->prototypes, count, subpool);
    // The entries are null as well if the prototypes couldn't be read, so one test covers both.
    return type->proto_entries != nullptr;
}
