// The script sources that a group keeps beside its compiled form, and where each has its holder.
//
// Lengths count the terminator. The texts lie in the group's sub-pool.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

#include <string_view>
#include <vector>

// The text lacks its terminator.
inline std::u16string_view ob_text_of(const OB_SOURCE_TEXT& source) {
    return {source.text, source.text && source.length ? source.length - 1 : 0};
}
inline std::u16string_view ob_text_of(const OB_ROUTINE_ENTRY* routine) {
    return ob_text_of(OB_SOURCE_TEXT{routine->source, routine->source_length});
}

// The routines that a class defines itself, in the order of their names; of native ones those with a script.
struct OB_NAMED_ROUTINE {
    const OB_PROTOTYPE* prototype;
    OB_ROUTINE_ENTRY* routine;
};
std::vector<OB_NAMED_ROUTINE> ob_named_routines(const OB_TYPE_DESCRIPT* type);

// --- For the compiler --------------------------------------------------------------------------------------
// A text is copied as it stands, whole lines without terminator; nothing is stamped or loaded. An
// empty text empties the holder. False without memory.

enum class OB_CLASS_TEXT { Source, Prototypes, InstanceVariables, ForwardPrototypes };
enum class OB_GROUP_TEXT { Namespace, Forward, GlobalVariables, SharedVariables };

struct OB_TEXT_HOLDER {
    OB_SOURCE_TEXT OB_TYPE_DESCRIPT::*text;
    uint16_t flag; // of the type's declaration, which is stored: there is such a text
};
constexpr OB_TEXT_HOLDER ob_text_holder(OB_CLASS_TEXT which) {
    constexpr OB_TEXT_HOLDER HOLDERS[] = {{&OB_TYPE_DESCRIPT::source, OB_DECL_SOURCE_REPLACED},
                                          {&OB_TYPE_DESCRIPT::proto_source, OB_DECL_HAS_PROTO_SOURCE},
                                          {&OB_TYPE_DESCRIPT::variable_source, OB_DECL_HAS_VAR_SOURCE},
                                          {&OB_TYPE_DESCRIPT::proto_section, OB_DECL_HAS_PROTO_SECTION}};
    return HOLDERS[static_cast<int>(which)];
}

// The source is the class's block joined with its continuations. The type's flags tell which texts it has.
KX_API bool ob_keep_class_text(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_DESCRIPT* type, OB_CLASS_TEXT which,
                               std::u16string_view text);
// Declares the holder, a type of the group, when it isn't there yet.
KX_API bool ob_keep_group_text(COB_THIS* ctx, OB_GROUP* group, OB_GROUP_TEXT which, std::u16string_view text);
OB_SOURCE_TEXT ob_group_text(COB_THIS* ctx, OB_GROUP* group, OB_GROUP_TEXT which); // empty for none
// The text reaches from the routine's declaration line to its end line. Routines are written in the order of
// their names in the class's `modules`.
KX_API bool ob_keep_routine_text(COB_THIS* ctx, OB_GROUP* group, OB_ROUTINE_ENTRY* routine,
                                 std::u16string_view text);
