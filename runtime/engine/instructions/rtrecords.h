// The records in constant pools that instructions refer to, as libraries store them. The compiler writes them
// and the handlers read them.
//
// Every `name` is the constant reference of a text, in the routine's pool or with OB_GROUP_CONST in the
// group's.
#pragma once

#include "core/symbols/obconst.h"
#include "kx_group.h"

// For SM_DOT and its kin, which find its reference on the stack. SM_EVENTCALL names its routine by one, whose
// reference is its last two words; 0: it doesn't.
struct RT_FIELD_RECORD {
    static constexpr OB_CONST_KIND KIND = OB_CONST_RECORD_12;
    uint32_t name;  // OB_NO_CONST: the number is known to be right
    uint16_t field; // its number in an instance
    uint16_t type;  // what classes/types/obdigest.h tells of the field, or of a routine's signature
};

// For SM_DOTFUNCCALL and its kin. They and SM_CLASS_CALL have a digest of the routine's signature behind
// their call flags (engine/calls/rtcall.h).
struct RT_CALL_RECORD {
    static constexpr OB_CONST_KIND KIND = OB_CONST_RECORD_13;
    uint16_t routine;
    uint16_t handle; // of a class of the current group, or OB_NO_CLASS
    uint32_t name;
};

// SM_CREATE goes by the name and SM_CREATE_EXT_OBJ by the handle; for SM_CREATE that tells whose versions
// fit.
struct RT_CLASS_RECORD {
    static constexpr OB_CONST_KIND KIND = OB_CONST_RECORD_18;
    uint32_t name;
    uint16_t handle; // of the current group
    uint16_t unused;
};
static_assert(sizeof(RT_FIELD_RECORD) == 8 && sizeof(RT_CALL_RECORD) == 8 && sizeof(RT_CLASS_RECORD) == 8);

enum RT_FETCH_DIRECTION : uint16_t {
    RT_FETCH_NEXT = 1,
    RT_FETCH_FIRST = 2,
    RT_FETCH_LAST = 3,
    RT_FETCH_PRIOR = 4
};

constexpr uint16_t RT_HOST_HAS_INDICATOR = 1; // the next item is this one's
constexpr uint16_t RT_HOST_OWNS_PACKET = 2;

// An SQL statement, or the declaration of a cursor or procedure. It lies in the group's pool with all that it
// refers to.
struct RT_STATEMENT_RECORD {
    static constexpr OB_CONST_KIND KIND = OB_CONST_STATEMENT;
    static constexpr uint32_t DYNAMIC = 0xFFFF;
    static constexpr uint32_t ONLY_READ = 0x52454144;

    uint32_t unused_00 = 0;
    uint32_t flags = OB_NO_CONST; // a word of RT_HOST_ bits for each item, indicators included
    uint32_t inner = OB_NO_CONST; // of a SELECT: the record with its text and inputs; this has the INTO list
    uint32_t name = OB_NO_CONST;  // of the cursor or procedure
    uint32_t positions =
        OB_NO_CONST; // two words for each input: where its ":name" begins and ends in the text
    uint32_t declaration = OB_NO_CONST; // as it was written, for compiling the scripts that use it
    uint32_t text = OB_NO_CONST;        // without INTO and USING
    uint32_t dynamic = 0;               // DYNAMIC: declared on a staging area
    uint32_t access = 0;                // ONLY_READ: no "where current of" names the cursor
    RT_FETCH_DIRECTION direction = RT_FETCH_NEXT;
    uint16_t unused_26[3] = {};
    uint16_t columns = 0; // from the compiler: the variables of an INTO list, without their indicators
    uint16_t unused_2e = 0;
    uint32_t identity[2] = {}; // of a declaration: a hash of its entry's name, its number in the entry
    uint32_t unused_38[2] = {};
};
static_assert(sizeof(RT_STATEMENT_RECORD) == sizeof(OB_STATEMENT::record) &&
              offsetof(RT_STATEMENT_RECORD, columns) == 0x2C);

// For SM_FREE_INV_METH_ARGS, a word for each element of the array.
enum RT_ARGUMENT_RELEASE : uint16_t { RT_FREE_NOTHING = 1, RT_FREE_PACKET = 2, RT_FREE_VALUE = 3 };

// The pool that a reference of the running code leads into; null when there is none.
inline const OB_CONPOOL* rt_pool_of(const COB_THIS* ctx, uint32_t reference) {
    if (reference & OB_GROUP_CONST)
        return ctx->curr_group ? ctx->curr_group->pool : nullptr;
    return ctx->curr_routine ? ctx->curr_routine->pool : nullptr;
}

// Null unless all of it lies in its pool, and at a border of four bytes as the pools put it.
template <class Record>
Record* rt_find_record(const COB_THIS* ctx, uint32_t reference) {
    const OB_CONPOOL* pool = rt_pool_of(ctx, reference);
    const uint32_t offset = reference & ~OB_GROUP_CONST;
    const bool whole = pool && offset % alignof(Record) == 0 && offset + sizeof(Record) <= pool->used;
    return whole ? reinterpret_cast<Record*>(ob_pool_data(pool, reference)) : nullptr;
}

// A record's name; null when it isn't whole.
inline const char16_t* rt_find_text(const COB_THIS* ctx, uint32_t reference) {
    const OB_CONPOOL* pool = rt_pool_of(ctx, reference);
    return pool ? ob_checked_text(pool, reference) : nullptr;
}
