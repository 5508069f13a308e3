// The classes that a group itself defines, in the order of their slots.
#pragma once

#include "kx_group.h"

#include <ranges>
#include <span>

inline auto ob_own_classes(const OB_GROUP* group) {
    const OB_TYPE_DESCRIPT_TABLE* types = group->types->types;
    return std::span(types->descriptors, types->used) | std::views::filter([](const OB_TYPE_DESCRIPT* type) {
               return type->decl->in_use() && type->decl->kind() == OB_TYPE_CLASS;
           });
}
