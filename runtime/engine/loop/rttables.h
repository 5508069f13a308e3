// Tables: the local arrays that a script fills with a list of literals where it begins and only reads from
// then on, such as `string days[] = {"Monday", "Tuesday"}`. One with bounds has to be filled completely.
//
// The code makes such an array anew in each call. A translation has one of its own for each list, and a call
// that begins unseen is lent that; the step before the list then passes over it. The texts are those in the
// code's own pool, so a table never changes, and lives as long as the translation that sessions share.
#pragma once

#include "engine/loop/rtverify.h"

#include <vector>

struct RT_TABLE {
    uint32_t variable;
    uint32_t pc; // of the instruction that names the variable, with which the list begins
    OB_NARRAY* array;
};

struct RT_LITERAL_LIST {
    uint32_t variable;
    uint32_t pc, end; // in the code
    std::vector<OBDATA> items;
    bool is_bounded = false; // from 1
};

// The lists that every call of the block comes through, and comes through once.
std::vector<RT_LITERAL_LIST> rt_find_literal_lists(const COB_THIS* ctx, const OB_PCODE_BLOCK& block,
                                                   const RT_VERIFIED& verified);

// The place has to be aligned as any block is. The size keeps what lies behind it so.
size_t rt_table_size(const RT_LITERAL_LIST& list);
OB_NARRAY* rt_place_table(const RT_LITERAL_LIST& list, void* place);
