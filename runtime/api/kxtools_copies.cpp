// A group copied class by class: declared anew under the same names, with sources, prototypes and code. Its
// fields come when the sources are compiled.
#include "api/kxtools.h"

#include "classes/calls/obframe.h"
#include "classes/routines/obproto.h"
#include "classes/routines/obredeclare.h"
#include "classes/routines/obroutlist.h"
#include "classes/sources/obscript.h"
#include "classes/types/obclass.h"
#include "classes/types/obtype.h"
#include "core/context/obentryname.h"
#include "core/context/obroutine.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obloader.h"
#include "groups/storage/obgroupops.h"
#include "groups/storage/obsource.h"
#include "kx_log.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <span>
#include <string>

namespace {

constexpr uint32_t ACCESS = 2; // of references to other groups' classes

// Repeats the classes of one group in another, one pass over the class table. The object owns
// neither group: ob_copy_group creates the target, makes it current before run and frees it when
// run returns false. A failing step can therefore return at once and leave half-filled classes
// behind.
class GroupCopy {
public:
    GroupCopy(COB_THIS* ctx, OB_GROUP* from, OB_GROUP* to) : ctx_(ctx), from_(from), to_(to) {}

    bool run() {
        const OB_LOOKUP* classes = from_->types->classes.lookup;
        for (uint32_t index = 0; index < classes->used; ++index) {
            const uint16_t handle = ob_make_handle(OB_HANDLE_GROUP, index);
            // A table index becomes a handle here because the descriptor and name lookups take
            // handles. An index without a descriptor, a declaration not in use and an inherited
            // type are passed over without failing the copy.
            const OB_TYPE_DESCRIPT* type = ob_declared_descriptor(from_, handle);
            if (type && type->decl->in_use() && type->decl->kind() != OB_TYPE_INHERITED && !copy_type(type))
                return false;
        }
        return true;
    }

private:
    // The class under which the copy knows what the original calls by that handle.
    uint16_t translate(uint16_t type) {
        // Handles of any other kind than OB_HANDLE_GROUP, and those without a declared name, come
        // back unchanged. The rest go by name, since an index in the original's table need not
        // mean the same class in the copy.
        const char16_t* name =
            ob_handle_kind(type) == OB_HANDLE_GROUP ? ob_declared_name(from_, type) : nullptr;
        if (!name)
            return type;
        uint32_t status;
        const std::u16string_view qualified = name;
        // A backquote parts the enclosing class from the nested one. In "w_main`cb_ok" the mark is
        // 6, so outer becomes "w_main" and name + 7 points at "cb_ok". The outer part needs a
        // string of its own to get a terminator; the inner part already ends with the name's.
        const size_t mark = qualified.find(u'`');
        if (mark == qualified.npos)
            return ob_get_local_class(ctx_, to_, name, ACCESS, &status);
        const std::u16string outer(qualified.substr(0, mark));
        return ob_decl_indirect_sec_class(ctx_, to_, outer.c_str(), name + mark + 1, &status);
    }

    bool copy_type(const OB_TYPE_DESCRIPT* type) {
        const OB_TYPE_DECL& decl = *type->decl;
        OB_TYPE_DECLARATION declaration = {ob_declared_name(from_, decl.handle), ob_handle_kind(decl.handle),
                                           decl.kind()};
        if (type->class_decl) {
            // Both handles count in the original's table, so they are translated before the
            // declaration is handed to the target group.
            declaration.ancestor = translate(type->class_decl->ancestor);
            declaration.enclosing = translate(type->class_decl->enclosing);
            declaration.automatic = decl.flags & OB_DECL_AUTOMATIC;
        }
        uint32_t status;
        const uint16_t handle = ob_type_declare(ctx_, to_, &declaration, &status);
        OB_TYPE_DESCRIPT* copy = ob_declared_descriptor(to_, handle);
        // Prototypes are copied when the original has some and the copy has none yet. They must
        // come before the routines, because copy_routines writes into the copy's prototype array.
        return copy && copy_sources(type, copy) &&
               (!type->class_decl || !type->class_decl->prototypes || copy->class_decl->prototypes ||
                (copy_prototypes(type, handle) && copy_routines(type, copy)));
    }

    // A missing text counts as success and leaves the target as it was. The length excludes the
    // terminator, so a text of 5 characters takes room for 6, allocated in the target group's
    // subpool.
    bool copy_text(const OB_SOURCE_TEXT& from, OB_SOURCE_TEXT* to) {
        if (!from.text)
            return true;
        auto* text = shr_alloc_array<char16_t>(ctx_->heap, size_t{from.length} + 1, to_->subpool);
        if (!text)
            return false;
        *std::copy_n(from.text, from.length, text) = u'\0';
        *to = {text, from.length};
        return true;
    }

    bool copy_sources(const OB_TYPE_DESCRIPT* type, OB_TYPE_DESCRIPT* copy) {
        constexpr uint16_t PRESENT =
            OB_DECL_HAS_PROTO_SOURCE | OB_DECL_HAS_VAR_SOURCE | OB_DECL_HAS_PROTO_SECTION;
        // Just the three flags that tell which sources are present are carried over; the copy
        // keeps its other flags from its own declaration.
        copy->decl->flags |= type->decl->flags & PRESENT;
        // A type of kind OB_TYPE_INIT_SOURCE gets this flag even when it has no text.
        if (type->source.text || type->decl->kind() == OB_TYPE_INIT_SOURCE)
            copy->decl->flags |= OB_DECL_SOURCE_REPLACED;
        return copy_text(type->source, &copy->source) &&
               copy_text(type->variable_source, &copy->variable_source) &&
               copy_text(type->proto_source, &copy->proto_source) &&
               copy_text(type->proto_section, &copy->proto_section);
    }

    // --- Prototypes ----------------------------------------------------------------------------------------

    bool copy_prototype(const OB_PROTOTYPE& prototype, uint16_t handle) {
        // The callback turns handles of the original into handles of the copy while the prototype
        // is being redeclared.
        Redeclaration copy(ctx_, from_, prototype, to_, [this](uint16_t type) { return translate(type); });
        if (!copy.is_complete())
            return false;
        copy.declaration().module = OB_NO_ID; // the routine's name is declared with its code
        uint32_t status;
        ob_type_proto_decl(ctx_, to_, handle, &copy.declaration(), &status);
        // Any other status ends the copy. The prototype arrays of both classes must stay in step,
        // as copy_routines uses one index for the two of them.
        return status == OB_PROTO_NEW;
    }

    bool copy_prototypes(const OB_TYPE_DESCRIPT* type, uint16_t handle) {
        // The declarations are made between this reset and ob_type_process_protos, which is
        // reached once all prototypes have been declared.
        ob_reset_proto_work(ctx_);
        for (const OB_PROTOTYPE& prototype : std::span(type->prototypes, type->class_decl->prototypes)) {
            if (!copy_prototype(prototype, handle))
                return false;
        }
        ob_type_process_protos(ctx_, to_, handle);
        return true;
    }

    // --- Routines ------------------------------------------------------------------------------------------

    bool copy_routines(const OB_TYPE_DESCRIPT* type, OB_TYPE_DESCRIPT* copy) {
        for (uint32_t id = 0; id < type->modules.lookup->used; ++id) {
            const OB_PROTOTYPE* prototype = ob_routine_prototype(type, id);
            const OB_ROUTINE_ENTRY* routine = prototype && prototype->routine != OB_NO_ID
                                                  ? ob_fetch_routine(type, prototype->routine, nullptr)
                                                  : nullptr;
            const bool has_code = routine && routine->pcode && routine->pcode->code;
            // A routine is worth copying if it has code or text; one with neither is skipped, and
            // its prototype stays in the copy without a routine.
            if (!has_code && (!routine || ob_text_of(routine).empty()))
                continue;
            // The distance from the start of the array is the index: the third prototype gives 2.
            // It is valid in the copy too, because the prototypes were declared in the same order.
            const auto index = static_cast<uint16_t>(prototype - type->prototypes);
            const char16_t* name = ob_looksym_name(&type->modules, &type->modules.lookup->entries[id]);
            OB_ROUTINE_DECLARATION declaration = {};
            // Event names carry one extra leading character in the symbol table, which the
            // declaration must not have.
            declaration.name = prototype->is_event() ? name + 1 : name;
            declaration.kind = prototype->is_event();
            declaration.prototype = index;
            declaration.list_flag = prototype->routine & OB_ROUTINE_MARK;
            uint16_t number;
            uint32_t error;
            const uint32_t module = ob_rout_declare(ctx_, to_, copy, &declaration, &number, &error);
            if (module == OB_NO_ID || number == OB_NO_ID)
                return false;
            // Joins prototype and routine in the copy, where copy_prototype had left the module as
            // OB_NO_ID.
            copy->prototypes[index].module = static_cast<uint16_t>(module);
            copy->prototypes[index].routine = number;
            OB_ROUTINE_ENTRY* twin = ob_fetch_routine(copy, number, nullptr);
            if (!ob_keep_routine_text(ctx_, to_, twin, ob_text_of(routine)) ||
                (has_code && !copy_code(*routine->pcode, twin->pcode)))
                return false;
        }
        return true;
    }

    template <class T>
    T* copy_array(const T* from, uint32_t count) {
        T* copy = shr_alloc_array<T>(ctx_->heap, count, to_->subpool);
        if (copy)
            std::copy_n(from, count, copy);
        return copy;
    }

    bool copy_code(const OB_PCODE_BLOCK& from, OB_PCODE_BLOCK* to) {
        // The size is in bytes but the code is copied in 16-bit units, so 24 bytes make 12
        // elements.
        to->code = copy_array(from.code, from.code_size / sizeof(uint16_t));
        to->lines = from.line_count ? copy_array(from.lines, from.line_count) : nullptr;
        if (!to->code || (from.line_count && !to->lines))
            return false;
        // The sizes are set last, so a failed allocation never leaves a block that claims more
        // than it holds.
        to->code_size = from.code_size;
        to->line_count = from.line_count;
        to->max_stack = from.max_stack;
        return true;
    }

    COB_THIS* ctx_;
    OB_GROUP* from_;
    OB_GROUP* to_;
};

} // namespace

uint32_t ob_copy_group(COB_THIS* ctx, uint32_t id, const char16_t* name, const char16_t* library) {
    const LogScope log(ctx, OB_LOG_GROUPS, "ob_copy_group");
    // A group that merely has no sources is still copied; any other loading error ends the call.
    if (!ob_load_group_source(ctx, id) && ctx->last_error != OB_NO_SOURCES)
        return 0;
    OB_GROUP* from = ob_group_data(ctx, id);
    if (!from || !from->types)
        return 0;
    kx_log(ctx, OB_LOG_GROUPS, u"Old Group : %s, NewGroup : %s", from->name_text(), name);
    const std::u16string_view old_entry = from->entry_name;
    const std::u16string entry = name + std::u16string(ob_extension_of(old_entry));
    const OB_GROUP_SLOT* slot = ob_group_slot(ctx, id);
    // Both the entry name and the library must match for a refusal. The same name in another
    // library, or a new name in the same one, goes through.
    if (shr_names_equal(entry, old_entry) &&
        shr_names_equal(library, slot->library ? slot->library->name : u""))
        return 0; // the copy would take the place of the original
    const OB_LOAD_STATE state = slot->reference->load_state;
    OB_GROUP* to = ob_loader_new_group(ctx, {library, entry.c_str(), OB_LOCK_NONE, state});
    if (!to)
        return 0;
    to->system_class = from->system_class;
    // The new group is current while its classes are declared. It is popped before it may be
    // freed, so that the context does not go on naming a freed group.
    ob_push_current_group(ctx, to);
    const bool copied = GroupCopy(ctx, from, to).run();
    ob_pop_current_group(ctx);
    if (!copied)
        ob_free_group_slot(ctx, to->id);
    return copied;
}
