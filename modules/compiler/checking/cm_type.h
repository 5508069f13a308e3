// Types and prototypes as the compiler compares them: a class is named by the group that defines it.
#pragma once

#include "classes/types/obdigest.h"
#include "compiler/checking/cm_constant.h"
#include "kx_group.h"

#include <algorithm>

namespace cm {

struct Type {
    enum Family : uint8_t { Value, Enumeration, Class, Automatic };

    uint16_t code = OB_VOID; // a value type, or a handle in `group`
    OB_GROUP* group = nullptr;
    Family family = Value;
    bool array = false;
    std::vector<OB_BOUNDS> bounds = {}; // none: unbounded
    std::optional<uint32_t> size = {};  // decimal places, or the length of a fixed blob

    // An array is of none of the kinds that follow.
    bool is(uint16_t value_type) const { return code == value_type && !array; }
    bool is_number() const { return is_number_type(code) && !array; }
    bool is_integer() const { return is_integer_type(code) && !array; }
    bool is_text() const { return is(OB_STRING) || is(OB_CHAR); }
    bool is_enumeration() const { return family == Enumeration && !array; }
    bool is_object() const { return family >= Class && !array; }
    bool is_automatic() const { return family == Automatic && !array; }

    bool is_array_of(uint16_t value_type) const { return code == value_type && array; }
    // Whether a value on the stack may lead to a block that somebody has to free.
    bool has_data() const {
        return array || code == OB_STRING || code == OB_BINARY || code == OB_ANY || code == OB_DATE ||
               code == OB_TIME || code == OB_DATETIME;
    }

    Type element() const { return {code, group, family, false, {}, size}; }
    Type unbounded() const { return {code, group, family, true, {}, size}; }
    uint32_t element_count() const { // of a bounded array
        uint32_t count = 1;
        for (const OB_BOUNDS& pair : bounds)
            count *= static_cast<uint32_t>(pair.upper - pair.lower + 1);
        return count;
    }

    bool operator==(const Type& other) const {
        const auto same = [](const OB_BOUNDS& a, const OB_BOUNDS& b) {
            return a.lower == b.lower && a.upper == b.upper;
        };
        return code == other.code && group == other.group && array == other.array &&
               std::ranges::equal(bounds, other.bounds, same);
    }
};

struct Parameter {
    Text name;
    Type type;
    OB_PASSING passing = OB_BY_VALUE;

    bool operator==(const Parameter& other) const { return type == other.type && passing == other.passing; }
};

struct Prototype {
    Text name; // without the "+" of an event
    bool event = false;
    Type result;
    std::vector<Parameter> parameters;
    bool variadic = false;
    OB_ROUTINE_KIND kind = OB_ROUTINE_SCRIPT;

    // Only a member of a class has these.
    Type owner;
    uint32_t access = 0; // as an Access
    uint16_t slot = OB_NO_ID;
    uint16_t module = OB_NO_ID;
    uint16_t digest = OB_NO_DIGEST; // of the signature

    bool has_signature_of(const Prototype& other) const {
        return result == other.result && parameters == other.parameters && variadic == other.variadic;
    }
};

} // namespace cm
