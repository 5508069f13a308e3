// Source texts cut into blocks, and the little that the engine itself reads of them: names and the
// declaration lines of routines.
#pragma once

#include "groups/building/obcompiler.h"
#include "kx_group.h"

#include <string_view>

struct OB_SCANNED_SOURCE {
    std::vector<OB_SOURCE_BLOCK> blocks;
    std::vector<std::u16string> texts; // one for each block
};

// The result has no blocks when the text has none, or when the scan fails.
OB_SCANNED_SOURCE ob_scan_source_blocks(COB_THIS* ctx, std::u16string_view text);
// Fills in where the blocks start. No texts when a block has no line of the text to itself.
std::vector<std::u16string> ob_split_source_blocks(std::span<OB_SOURCE_BLOCK> blocks,
                                                   std::u16string_view text);

// Makes the class's "forward prototypes" anew from the texts of its script functions; false without memory.
bool ob_build_prototype_section(COB_THIS* ctx, OB_GROUP* group, OB_TYPE_DESCRIPT* type);

// Whether a routine's text declares that name, in any case.
bool ob_text_declares(std::u16string_view routine, std::u16string_view name);

// Scanning moves the position over what the function names.
char16_t ob_skip_blanks(std::u16string_view text, size_t* position); // the character reached; 0 at the end
void ob_scan_identifier(std::u16string_view text, size_t* position);
void ob_scan_qualified_name(std::u16string_view text, size_t* position); // outer`inner, with blanks around it
bool ob_is_ident_char(char16_t character);
