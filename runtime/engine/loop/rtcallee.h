// What is decided once for each script: whether calls of it can be unseen (rtactivation.h), and how they then
// take their arguments and make their variables.
#pragma once

#include "classes/calls/obframe.h"
#include "core/values/otcells.h"
#include "engine/calls/rtroutine.h"
#include "engine/loop/rtrun.h"

#include <span>
#include <vector>

struct RT_INNER_CALL;

constexpr uint32_t RT_HELD_INSTANCES = 4; // by an unseen call, at most

// A plain script, with the records of calls that have ended. They are ready but for their variables' values.
struct RT_CALLEE {
    RT_ROUTINE routine;
    const OB_ROUTINE_ENTRY* entry;
    const RT_PROGRAM* program;
    const OB_LOOKUP_ENTRY* declared;
    uint32_t variable_count;
    RT_INNER_CALL* spare = nullptr;

    struct Variable {
        enum Kind : uint16_t { // one bit each, for the sets below
            Word = 1 << 0,
            Double = 1 << 1,
            WideValue = 1 << 2, // a LONGLONG, DEC, or date or time of any kind
            Text = 1 << 3,
            Object = 1 << 4,
            Table = 1 << 5, // a local array that is lent its literals (rttables.h)

            // Parameters alone.
            Reference = 1 << 6,
            Any = 1 << 7,
            Array = 1 << 8, // that the script only reads
            OwnArray = 1 << 9,
            Structure = 1 << 10, // that the script only reads
            OwnStructure = 1 << 11,
            LateStructure = 1 << 12, // Only an entered call can end it.

            DataStructure = 1 << 13, // a local that is mere data (obtraits.h): an unseen call can make it
            Late = 1 << 14           // any other
        };
        // What is true of which kinds.
        static constexpr uint16_t NUMBERS = Word | Double;
        static constexpr uint16_t IN_ROOM = Double | WideValue; // They don't fit the variable's cell.
        // Of a call that has nothing else, only texts have to be freed.
        static constexpr uint16_t SIMPLE = NUMBERS | WideValue | Text | Object | Reference | Any;
        static constexpr uint16_t ARRAYS = Array | OwnArray;
        static constexpr uint16_t STRUCTURES = Structure | OwnStructure;
        static constexpr uint16_t LENT = Array | Structure; // where they lie, without a copy
        static constexpr uint16_t CHANGED = OwnArray | OwnStructure | LateStructure; // by the script, perhaps
        static constexpr uint16_t MADE_LATE = LateStructure | DataStructure | Late;  // See rtactivation.h.
        static constexpr uint16_t FREED = Text | Any | ARRAYS | STRUCTURES | MADE_LATE; // if there is data

        Kind kind;
        bool is_read_only = false;        // as declared
        bool is_bounded = false;          // of an array: one that is passed by value can only be lent
        bool takes_unheld = false;        // an instance or structure that only the argument's slot has
        OB_RUNTIME_CLASS* type = nullptr; // of instances, as far as it's known
        OBDATA first = {};                // what it has when a call begins, but for its argument's value
    };
    std::vector<Variable> variables = {};
    uint32_t parameters = 0;       // so many of them
    uint16_t kinds = 0;            // of all variables but local objects, which begin as numbers do
    uint32_t own_arguments = 0;    // a bit for each array or structure that the script may change
    uint32_t unsure_arguments = 0; // The same with what it might change through its references.
    uint32_t safe_arguments = 0;   // of which nobody changes anything meanwhile, even if others can reach it
    bool leaves_arrays = false;    // While it runs, nothing replaces the items of those in fields.
    bool has_data = false;         // A call may have some to free, whatever its arguments are.
    uint64_t signature = 0;        // rt_with_argument

    bool has(uint16_t some) const { return kinds & some; }
    bool has_only(uint16_t some) const { return !(kinds & ~some); }

    // Of the variable whose cell lies there; null for one that is no object.
    const OB_RUNTIME_CLASS* class_of(size_t offset) const {
        return variables[offset / sizeof(OB_LOOKUP_ENTRY)].type;
    }
};

// False unless the script is plain.
bool rt_prepare_callee(COB_THIS* ctx, RT_CALLEE* callee);

inline std::span<OB_LOOKUP_ENTRY> rt_variables_of(const OB_ROUTINE_ENTRY* routine) {
    return {routine->variables.lookup->entries, routine->variables.lookup->used};
}

// Numbers, dates and times that don't fit a variable's cell.
inline bool rt_is_moment(uint16_t type) {
    return type >= OB_DATE && type <= OB_DATETIME;
}
inline bool rt_needs_room(uint16_t type) {
    return type == OB_DOUBLE || type == OB_LONGLONG || type == OB_DEC || rt_is_moment(type);
}

// The flags that a parameter has from its argument's value.
constexpr uint16_t RT_OF_THE_VALUE = OB_REFERENCE | OB_STORAGE | OB_BORROWED | OB_NULL;
