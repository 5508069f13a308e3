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
        enum Kind : uint8_t {
            Word,
            Double,
            Text,
            WideValue, // a LONGLONG, DEC, or date or time of any kind
            Object,
            Structure,
            OwnStructure,
            Reference,
            Array,
            Any,
            Table,
            Late
        };

        Kind kind;
        bool is_read_only = false;             // as declared
        bool is_only_read = false;             // also by value, so that an array or structure can be lent
        OB_RUNTIME_CLASS* type = nullptr;      // of one that is an object, as far as it's known
        OB_RUNTIME_CLASS* structure = nullptr; // of a late local that is mere data (obtraits.h)
        OB_NARRAY* table = nullptr;            // which a local array is lent (rttables.h)
        uint32_t form = 0; // The flags and type that it has with a text of its own, or with any reference.
        bool takes_unheld = false; // an instance or structure that only the argument's slot has
        bool is_bounded = false;   // of an Array: one that is passed by value can only be lent
        bool takes_items = false;  // of arrays in fields, by reference: nothing replaces them meanwhile
    };
    std::vector<Variable> variables = {};
    uint32_t parameters = 0;       // so many of them
    uint32_t own_arguments = 0;    // a bit for each array or structure that the script may change
    uint32_t unsure_arguments = 0; // The same with what it might change through its references.
    uint32_t safe_arguments = 0;   // of which nobody changes anything meanwhile, even if others can reach it
    bool has_references = false;
    bool has_late_structures = false; // Only an entered call can end these.
    bool has_late_variables = false;
    bool has_local_structures = false; // that an unseen call can make
    bool has_only_numbers = true;      // Objects that are no parameters count as such.
    bool has_only_texts = true;        // and numbers, objects, references and parameters of type ANY
    bool may_own_data = false;         // Some variable may have a block, an array or a structure to free.
    bool stores_texts = false;         // into its variables, which then may have some of their own
    uint64_t signature = 0;            // rt_with_argument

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
