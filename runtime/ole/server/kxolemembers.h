// What clients see of a script's instance: its public variables, then its public functions. The position in
// this list is a member's id, in calls as in generated type libraries.
#pragma once

#include "com/com_types.h"
#include "kx_context.h"

// A variable stands in the list once for reading and once for writing, as far as it allows those. Either
// entry serves both.
struct KXOLE_MEMBER {
    enum class Kind { Field, Constant, Accessor, Function };
    struct Parameter {
        std::u16string name;
        OBDATA declared; // It has the type and the way of passing, and no value.
        const OB_ARRAYDEF* bounds;
    };

    Kind kind;
    uint16_t invoke; // one of the DISPATCH_ flags
    std::u16string name;
    uint16_t group;  // in which its types are read
    uint16_t type;   // of the variable, or of the result
    uint16_t number; // the field, or the slot

    bool is_readable = false;
    bool is_writable = false;
    const char16_t* getter = nullptr;
    const char16_t* setter = nullptr;
    std::shared_ptr<const ComValue> constant = {};

    bool is_overloaded = false;
    std::vector<Parameter> parameters = {};
};

// Its pointers are good while the instance lives.
std::vector<KXOLE_MEMBER> KXOLE_BuildNameTable(COB_THIS* ctx, OB_OBJECT* instance);
