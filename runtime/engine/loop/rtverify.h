// What is checked before a block runs for the first time, so that nothing needs to look while it runs.
//
// Of a block that passes, this is certain:
// - It consists of whole instructions, and every jump and try statement leads to one of them or to its end.
// - Each instruction is reached with one depth of the stack, inside the same try statements and the same
//   subroutine. None reaches below the block's slots, nor below those of its try statement or subroutine.
// - Values, l-values, packets and class slots are never taken for one another.
// - Local variables exist. Where a slot's type follows from the code and their declarations, it is of the
//   family that the instruction is for.
// - What SM_ENTER_EMBEDDED enters is left again before the code branches or ends.
//
// The rest only the run shows, and is the handlers' to check: the types of fields, results, ANY and variables
// outside the routine (data of another kind reads as none, and isn't stored), references of constants, and
// who owns a slot's data (sfhandler.h).
//
// So damaged code can compute nonsense, and leak until its session ends, but not reach memory that isn't its
// own. What sound scripts can do too isn't found out: loops without end and arrays of 2 GB, both of which the
// stop flag breaks off, and harm done through the functions that the code calls, external ones above all.
#pragma once

#include "kx_class.h"

#include <optional>
#include <vector>

// What is known of the instruction that begins at a word of the code. Depths count from the block's first
// slot, inside a subroutine from the subroutine's.
struct RT_PLACE {
    static constexpr uint32_t NO_STEP = 0xFFFFFFFF;

    uint16_t depth = 0;
    uint8_t embedded : 6 = 0; // groups that SM_ENTER_EMBEDDED has made current
    bool is_reached : 1 = false;
    bool is_target : 1 = false; // reached otherwise than from the instruction before
    uint32_t step = NO_STEP;    // of the translation, where that can be entered here
};

struct RT_VERIFIED {
    std::vector<RT_PLACE> places; // one for each word, and one for the end
    uint32_t max_stack = 0;       // whatever the block declares
    uint32_t locals = 0;          // one more than the highest that it uses
    bool changes_group = false;
};

// `variables` are those of the block's routine. Without them, locals are left to the handlers too.
std::optional<RT_VERIFIED> rt_verify(const OB_PCODE_BLOCK* block, const LookSymTable* variables);
