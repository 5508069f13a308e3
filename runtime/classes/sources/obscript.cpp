/*
 * Keeps source texts with the types and routines of a group, and lists a class's routines for
 * those who need them by name. Every text goes through replace_text, which holds a terminated copy
 * in the group's sub-pool. Texts of the group as a whole have no class of their own, so they are
 * kept in holder types that group_holder picks and that are declared when a text is first kept.
 */
#include "classes/sources/obscript.h"

#include "classes/routines/obroutlist.h"
#include "classes/routines/obslots.h"
#include "classes/types/obtype.h"
#include "core/context/obroutine.h"

#include <algorithm>
#include <utility>

namespace {

// The length counts the terminator: "ab" is held with length 3. An empty text is held as null with
// length 0.
bool replace_text(COB_THIS* ctx, const OB_GROUP* group, char16_t** held, uint32_t* length,
                  std::u16string_view text) {
    char16_t* copy = nullptr;
    if (!text.empty()) {
        copy = shr_alloc_array<char16_t>(ctx->heap, text.size() + 1, group->subpool);
        if (!copy)
            return false;
        *std::ranges::copy(text, copy).out = u'\0';
    }
    // The old text goes only once the copy exists, so a failure leaves it in place, and the new
    // text may be a view of the old one.
    shr_subpool_free(ctx->heap, std::exchange(*held, copy));
    *length = copy ? static_cast<uint32_t>(text.size() + 1) : 0;
    return true;
}

// The types that stand in a group only to hold a text.
struct GroupHolder {
    const char16_t* name;
    OB_TYPE_KIND kind;
    OB_CLASS_TEXT text;
};
// The rows stand in the order of OB_GROUP_TEXT, whose value is the index. The first two share one
// type and differ only in which of its texts they use.
constexpr GroupHolder group_holder(OB_GROUP_TEXT which) {
    constexpr GroupHolder HOLDERS[] = {{u"_initsrc", OB_TYPE_INIT_SOURCE, OB_CLASS_TEXT::InstanceVariables},
                                       {u"_initsrc", OB_TYPE_INIT_SOURCE, OB_CLASS_TEXT::Source},
                                       {u"_globsrc", OB_TYPE_VAR_BLOCK, OB_CLASS_TEXT::Source},
                                       {u"_sharsrc", OB_TYPE_VAR_BLOCK, OB_CLASS_TEXT::Source}};
    return HOLDERS[static_cast<int>(which)];
}

} // namespace

std::vector<OB_NAMED_ROUTINE> ob_named_routines(const OB_TYPE_DESCRIPT* type) {
    std::vector<OB_NAMED_ROUTINE> routines;
    const uint32_t names = type->class_decl && type->modules.lookup ? type->modules.lookup->used : 0;
    // The ids run over the class's name table, so the result is in that order. Names without a
    // prototype or without a routine are passed over, and a routine of kind OB_ROUTINE_NATIVE
    // counts only if it has pcode that isn't empty.
    for (uint32_t id = 0; id < names; ++id) {
        const OB_PROTOTYPE* prototype = ob_routine_prototype(type, id);
        if (!prototype || prototype->routine == OB_NO_ID)
            continue;
        OB_ROUTINE_ENTRY* routine = ob_fetch_routine(type, prototype->routine, nullptr);
        if (routine && routine->record->in_use &&
            (prototype->kind() != OB_ROUTINE_NATIVE || (routine->pcode && routine->pcode->code_size)))
            routines.push_back({prototype, routine});
    }
    return routines;
}

// --- For the compiler --------------------------------------------------------------------------------------

bool ob_keep_class_text(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_DESCRIPT* type, OB_CLASS_TEXT which,
                        std::u16string_view text) {
    const OB_TEXT_HOLDER holder = ob_text_holder(which);
    OB_SOURCE_TEXT& held = type->*holder.text;
    if (!replace_text(ctx, group, &held.text, &held.length, text))
        return false;
    // Flips the flag when it disagrees with the text: a text with the flag clear sets it, no text
    // with the flag set clears it.
    if (!held.text != !(type->decl->flags & holder.flag)) // written only then: sessions share the flags
        type->decl->flags ^= holder.flag;
    return true;
}

bool ob_keep_group_text(COB_THIS* ctx, OB_GROUP* group, OB_GROUP_TEXT which, std::u16string_view text) {
    const GroupHolder holder = group_holder(which);
    const OB_TYPE_DECLARATION declaration = {holder.name, OB_HANDLE_GROUP, holder.kind};
    uint32_t status;
    OB_TYPE_DESCRIPT* type =
        ob_declared_descriptor(group, ob_type_declare(ctx, group, &declaration, &status));
    return type && ob_keep_class_text(ctx, group, type, holder.text, text);
}

OB_SOURCE_TEXT ob_group_text(COB_THIS* ctx, OB_GROUP* group, OB_GROUP_TEXT which) {
    const GroupHolder holder = group_holder(which);
    const OB_TYPE_DESCRIPT* type = ob_declared_descriptor(group, ob_type_reference(ctx, group, holder.name));
    // The result points to the held text itself, which the next ob_keep_group_text for it frees.
    return type ? type->*ob_text_holder(holder.text).text : OB_SOURCE_TEXT();
}

bool ob_keep_routine_text(COB_THIS* ctx, OB_GROUP* group, OB_ROUTINE_ENTRY* routine,
                          std::u16string_view text) {
    return replace_text(ctx, group, &routine->source, &routine->source_length, text);
}
