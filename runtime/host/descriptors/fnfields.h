// The fields of a system object, read and written by number. Without an instance every field is empty and
// stores do nothing; so is a field that is null. Stores are plain: no update follows.
#pragma once

#include "core/context/obowned.h"
#include "numbers/enums.h"
#include "shr/values/shr_datetime.h"

#include <string>
#include <vector>

// It doesn't hold the instance, and so is not kept across anything that runs a script.
struct FN_FIELDS {
    COB_THIS* ctx;
    OB_OBJECT* instance;

    int32_t integer(uint32_t field) const;    // of 16 bits
    int32_t long_value(uint32_t field) const; // of 32 bits
    uint32_t color(uint32_t field) const { return long_value(field); }
    bool flag(uint32_t field) const { return integer(field); }
    double real(uint32_t field) const;
    std::u16string text(uint32_t field) const;
    ShrDateTime moment(uint32_t field) const;
    OB_OBJECT* object(uint32_t field) const;
    FN_FIELDS fields_of(uint32_t field) const { return {ctx, object(field)}; }

    template <class Enum>
    Enum choice(uint32_t field) const {
        return static_cast<Enum>(integer(field));
    }

    std::vector<int32_t> integers(uint32_t field) const;
    std::vector<std::u16string> texts(uint32_t field) const;
    std::vector<WeakHolder> objects(uint32_t field) const;

    void set_integer(uint32_t field, int32_t value) const;
    void set_long(uint32_t field, int32_t value) const;
    void set_flag(uint32_t field, bool value) const { set_integer(field, value); }
    void set_text(uint32_t field, const std::u16string& value) const;
    void append_text(uint32_t field,
                     const std::u16string& suffix) const; // It takes no longer for a long text.
    void set_moment(uint32_t field, const ShrDateTime& value) const;

    template <class Enum>
    void set_choice(uint32_t field, Enum value) const {
        set_integer(field, static_cast<int32_t>(value));
    }

    // A choice that lies beyond `last` is corrected to the first one, in the field too.
    template <class Enum>
    Enum choice_up_to(uint32_t field, Enum last) const {
        if (choice<Enum>(field) > last)
            set_integer(field, 0);
        return choice<Enum>(field);
    }
};
