// What code keeps of the members that it uses, so that it can tell whether another version of a class still
// has these as they were (groups/loading/obversions.h).
#pragma once

#include "kx_export.h"
#include "kx_group.h"

// How the cells of a type are read: as a built-in type, an enumerated value or an object of any class; and
// whether they are arrays. No type code looks like one.
constexpr uint16_t OB_SHAPE = 0x8000;
KX_API uint16_t ob_shape_of(COB_THIS* ctx, OB_GROUP* group, uint16_t type, bool array);

// A digest of a routine's parameters and result, in so many bits. 0: the code doesn't tell.
constexpr uint32_t OB_SIGNATURE_DIGEST_BITS = 13;
constexpr uint16_t OB_NO_DIGEST = 0;
KX_API uint16_t ob_signature_digest(const OB_GROUP* group, const OB_PROTOTYPE& prototype);
