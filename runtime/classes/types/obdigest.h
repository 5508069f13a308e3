// What code keeps of the members that it uses, so that it can tell whether another version of a class still
// has these as they were (groups/loading/obversions.h).
#pragma once

#include "classes/types/obfield.h"
#include "kx_export.h"
#include "kx_group.h"

#include <span>
#include <vector>

// How the cells of a type are read: as a built-in type, an enumerated value or an object of any class; and
// whether they are arrays. No type code looks like one. Older libraries know no more of a field.
constexpr uint16_t OB_SHAPE = 0x8000;
uint16_t ob_shape_of(COB_THIS* ctx, OB_GROUP* group, uint16_t type, bool array);

// All that code relies on in a field: a digest of its type, with the class's name, and of an array's bounds.
// No shape looks like one.
constexpr uint32_t OB_FIELD_DIGEST_BITS = 13;
constexpr uint16_t OB_FIELD_DIGEST = OB_SHAPE | 1u << OB_FIELD_DIGEST_BITS;
KX_API uint16_t ob_field_digest(COB_THIS* ctx, const OB_GROUP* group, uint16_t type, bool array,
                                std::span<const OB_BOUNDS> bounds);
// The same for a global variable, which a group's reference to it has as its type. An application can declare
// "sqlca" and others as objects of its own classes, so these all count alike.
KX_API uint16_t ob_variable_digest(COB_THIS* ctx, OB_GROUP* group, uint16_t type, bool array,
                                   std::span<const OB_BOUNDS> bounds);
// Whether code that has noted one of these can use the field.
bool ob_is_field_as_noted(COB_THIS* ctx, const OB_FIELD_REFERENCE& field, uint16_t noted);

// A digest of the name and type of each field, in the order of their numbers.
std::vector<uint32_t> ob_named_fields(COB_THIS* ctx, OB_CLASS_KEY type);

// A digest of a routine's parameters and result, in so many bits. 0: the code doesn't tell.
constexpr uint32_t OB_SIGNATURE_DIGEST_BITS = 13;
constexpr uint16_t OB_NO_DIGEST = 0;
KX_API uint16_t ob_signature_digest(const OB_GROUP* group, const OB_PROTOTYPE& prototype);
