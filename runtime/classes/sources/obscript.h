// The script sources that a group keeps beside its compiled form, and where each has its holder.
//
// Lengths count the terminator. A store takes over the text that it is given, a block of the session's, and
// keeps a copy in the group's sub-pool; only one that answers 0 leaves it with the caller. What the getters
// return is the group's; they load the group's sources first.
#pragma once

#include "kx_export.h"
#include "kx_group.h"

#include <string_view>
#include <vector>

struct OB_ARGUMENT_NAMES;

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
// These copy a text as it stands, whole lines without terminator, and neither stamp nor load anything. An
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
// The text reaches from the routine's declaration line to its end line. Routines are written in the order of
// their names in the class's `modules`.
KX_API bool ob_keep_routine_text(COB_THIS* ctx, OB_GROUP* group, OB_ROUTINE_ENTRY* routine,
                                 std::u16string_view text);

// --- Of the group ------------------------------------------------------------------------------------------

// The text gets the lines "forward" and "end forward" around it, and is taken over even on failure.
KX_API uint32_t ob_init_source(COB_THIS* ctx, uint32_t group, char16_t* text, uint32_t length);
KX_API uint32_t ob_store_global_src(COB_THIS* ctx, uint32_t group, char16_t* text, uint32_t length);
KX_API uint32_t ob_store_shared_src(COB_THIS* ctx, uint32_t group, char16_t* text, uint32_t length);
KX_API uint32_t ob_store_namespace_decl_src(COB_THIS* ctx, uint32_t group, char16_t* text, uint32_t length);
KX_API const char16_t* ob_get_global_src(COB_THIS* ctx, uint32_t group, uint32_t* length);
KX_API const char16_t* ob_get_shared_src(COB_THIS* ctx, uint32_t group, uint32_t* length);
KX_API const char16_t* ob_get_namespace_decl_src(COB_THIS* ctx, uint32_t group, uint32_t* length);

// --- Of a class --------------------------------------------------------------------------------------------

KX_API void ob_store_source(COB_THIS* ctx, OB_CLASS_KEY key, char16_t* text, uint32_t length);
KX_API void ob_store_prototype_source(COB_THIS* ctx, OB_CLASS_KEY key, char16_t* text, uint32_t length);
KX_API void ob_store_instvar_source(COB_THIS* ctx, OB_CLASS_KEY key, char16_t* text, uint32_t length);
KX_API const char16_t* ob_get_prototype_source(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t* length);
KX_API const char16_t* ob_get_instvar_source(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t* length);

// --- Of routines -------------------------------------------------------------------------------------------

// An event's script. The class gets a prototype of its own for an event that it only inherits.
KX_API void ob_store_routine_src(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id, char16_t* text,
                                 uint32_t length);
// The class must declare the function itself. Its forward prototypes are made anew.
KX_API void ob_store_function_src(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id, char16_t* text,
                                  uint32_t length);
// Null unless the class itself has a routine in that slot. The first makes it the current routine.
KX_API const char16_t* ob_get_routine_src(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id);
KX_API const char16_t* ob_get_function_src(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id);

// Declares the event and stores its script; 1 or 0. Without a text the event is deleted.
KX_API uint32_t ob_decl_and_store_routine_src(COB_THIS* ctx, OB_CLASS_KEY key, const char16_t* name,
                                              const char16_t* return_type, uint32_t argument_count,
                                              const OB_ARGUMENT_NAMES* arguments, char16_t* text,
                                              uint32_t length);
KX_API uint32_t ob_store_create_src(COB_THIS* ctx, OB_CLASS_KEY key, char16_t* text, uint32_t length);
KX_API uint32_t ob_store_destroy_src(COB_THIS* ctx, OB_CLASS_KEY key, char16_t* text, uint32_t length);

// The slot, when the class itself defines it, becomes the ancestor's again. The prototype stays.
KX_API void ob_delete_routine(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id);
// 1, or 0; the vtable id itself for a slot without a prototype.
KX_API uint32_t ob_delete_function(COB_THIS* ctx, OB_CLASS_KEY key, uint32_t vtable_id);

// Vtable ids: of the event whose script was last stored or fetched, and of the function declared last.
KX_API uint32_t ob_get_curr_routine(COB_THIS* ctx, OB_CLASS_KEY key);
KX_API uint32_t ob_get_curr_function(COB_THIS* ctx, OB_CLASS_KEY key);
