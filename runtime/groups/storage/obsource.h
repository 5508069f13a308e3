// A group written whole into its library: the compiled entry, the entry with its scripts' sources beside it,
// and that of its properties.
//
// A source entry is UTF-16 text without a mark: the texts of the group's holders (classes/sources/obscript.h)
// in one fixed order, each followed by CR LF. Nothing in it says whose a block is: that follows from the same
// order, and from the flags by which the compiled entry tells which texts there are.
#pragma once

#include "classes/sources/obscript.h"
#include "groups/building/obcompiler.h"
#include "kx_group.h"

// What ob_group_read_source gives when the library has no sources of that group, and when they can't be
// scanned or aren't those of the group's holders.
constexpr uint32_t OB_NO_SOURCES = 2;
constexpr uint32_t OB_WRONG_SOURCES = 4;

// Where one block of the entry is kept: with a type, or with a routine of it.
struct OB_SOURCE_PLACE {
    OB_BLOCK_KIND kind;
    OB_TYPE_DESCRIPT* type;
    OB_CLASS_TEXT which = OB_CLASS_TEXT::Source;
    OB_NAMED_ROUTINE named = {};

    std::u16string_view text() const {
        return named.routine ? ob_text_of(named.routine) : ob_text_of(type->*ob_text_holder(which).text);
    }
    bool keep(COB_THIS* ctx, OB_GROUP* group, std::u16string_view block) const {
        return named.routine ? ob_keep_routine_text(ctx, group, named.routine, block)
                             : ob_keep_class_text(ctx, group, type, which, block);
    }
};
// Namespace and forward declarations, structures, variables, then the other types.
std::vector<OB_SOURCE_PLACE> ob_source_places(COB_THIS* ctx, OB_GROUP* group);

// Reads the sources into the group; 0 or an error.
uint32_t ob_group_read_source(COB_THIS* ctx, const char16_t* library, const char16_t* entry, OB_GROUP* group);

// 0 or an OB_LAST_ERROR. Each entry takes effect when it is complete; none does after the first failure.
// While a build runs its output takes the place of the library.
uint32_t ob_group_write_entry(COB_THIS* ctx, const char16_t* library, uint32_t group, bool with_sources,
                              const char16_t* comment);
// The group is written with its sources, under a new entry name. The old entries go when the new ones are
// there.
uint32_t ob_group_write_renamed(COB_THIS* ctx, const char16_t* library, uint32_t group,
                                const char16_t* entry);

// The source entry of a group's entry ("w_main.win") as it stands in the library; 0 or an OB_LAST_ERROR.
KX_API uint32_t ob_import_source(COB_THIS* ctx, const char16_t* library, const char16_t* entry,
                                 std::u16string_view text);
KX_API uint32_t ob_export_source(COB_THIS* ctx, const char16_t* library, const char16_t* entry,
                                 std::u16string* text);

// --- For the development environment -----------------------------------------------------------------------

// "space::w_main.win"; the caller's. The namespace may be null.
KX_API char16_t* ob_get_qualified_name_with_namespace(COB_THIS* ctx, const OB_GROUP* group,
                                                      const char16_t* name_space);
