// Nothing on a stream says which type follows, so both sides go by their declarations. Here are the
// declarations as the encoding needs them, and the names under which routines travel.
#pragma once

#include "classes/types/obfield.h"

#include <optional>
#include <string>

struct ZEP_TYPE {
    OB_CLASS_KEY key = ob_class_key(OB_NO_GROUP, OB_VOID); // For an array it is that of the elements.
    bool is_array = false;
    std::vector<OB_BOUNDS> bounds = {}; // An unbounded array has none.

    static ZEP_TYPE simple(uint16_t code) { return {ob_class_key(OB_NO_GROUP, code)}; }
    static ZEP_TYPE of(COB_THIS* ctx, const OB_FIELD_INFO& field);

    uint16_t code() const { return ob_key_type(key); }
    ZEP_TYPE element() const { return {key}; }
};

// What the values of a class travel as.
enum class ZEP_FORM { Missing, Enumeration, Structure, ResultSet, ResultSets, Union, Reference };
ZEP_FORM zep_form_of(COB_THIS* ctx, OB_CLASS_KEY key);

// The fields that an instance has, in their order.
std::vector<OB_FIELD_INFO> zep_fields_of(COB_THIS* ctx, OB_CLASS_KEY key);

// On the stream the last subscript runs fastest, and in memory the first.
uint32_t zep_place_in_memory(std::span<const OB_BOUNDS> bounds, uint32_t place_on_stream);

// --- Routines ----------------------------------------------------------------------------------------------

struct ZEP_ARG_DESC {
    ZEP_TYPE type;
    bool by_reference = false;
    bool is_output_only = false; // Its name ends in "__out": it comes back, but isn't sent.
};

struct ZEP_SIGNATURE {
    static std::optional<ZEP_SIGNATURE> of(COB_THIS* ctx, OB_CLASS_KEY type, uint32_t vtable_id);

    std::u16string operation = {};
    ZEP_TYPE result = {};
    std::vector<ZEP_ARG_DESC> parameters = {};
    bool has_variable_list = false;
    // A name that ends in "__N" says so, even where that is the end of a signature with the type UINT.
    bool has_indicators = false;
};

constexpr std::u16string_view ZEP_GETTER = u"_get_", ZEP_SETTER = u"_set_", ZEP_EVENT = u"KXEVT_";
constexpr std::u16string_view ZEP_BEFORE_TYPES = u"__", ZEP_INDICATORS = u"__N";

// Between a routine's signature text and the form that it has in an operation's name.
std::u16string escapeOperationName(std::u16string_view signature);
std::u16string zepDecodeArgTypes(std::u16string_view escaped);
