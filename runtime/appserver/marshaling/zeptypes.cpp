/*
 * Turns the declarations of routines, fields and classes into what the encoding goes by.
 * ZEP_SIGNATURE::of looks up a prototype, builds the operation's name and passes the result and
 * parameters through declared(), which ties a type code to its class. zep_form_of says how a class
 * travels, and zep_place_in_memory where an array element belongs. zepDecodeArgTypes reads back
 * the types that escapeOperationName has written into a name.
 */
#include "appserver/marshaling/zeptypes.h"

#include "classes/queries/obclassinfo.h"
#include "classes/routines/obproto.h"
#include "classes/routines/obprotoquery.h"
#include "classes/routines/obslots.h"
#include "core/context/objapi.h"
#include "core/symbols/obconst.h"
#include "groups/loading/obgrptab.h"
#include "numbers/classes.h"
#include "shr/text/shr_text.h"

namespace {

ZEP_TYPE declared(COB_THIS* ctx, uint16_t group, uint16_t code, bool is_array = false,
                  const OB_ARRAYDEF* array = nullptr) {
    ZEP_TYPE type = ZEP_TYPE::simple(code);
    // A class code counts within its group, so the key takes the group and handle of the resolved
    // class. Simple codes keep OB_NO_GROUP.
    if (ob_names_class(code)) {
        const OB_CLASS_REF found = ob_resolve_class(ctx, ob_class_key(group, code));
        type.key = ob_class_key(found.group ? found.group->id : OB_NO_GROUP, found.handle);
    }
    type.is_array = is_array;
    if (is_array && array && array->is_bounded())
        type.bounds.assign(array->bounds(), array->bounds() + array->dimensions());
    return type;
}

bool is_output_only(const OB_GROUP* group, const OB_ARGUMENT& parameter) {
    constexpr std::u16string_view ENDING = u"__out";
    if (parameter.passing() != OB_BY_REFERENCE || parameter.name == OB_NO_CONST)
        return false;
    const std::u16string_view name = ob_pool_text(group->types->pool, parameter.name);
    return name.size() >= ENDING.size() && shr_names_equal(name.substr(name.size() - ENDING.size()), ENDING);
}

bool take(std::u16string_view& text, std::u16string_view beginning) {
    const bool found = text.starts_with(beginning);
    if (found)
        text.remove_prefix(beginning.size());
    return found;
}

} // namespace

ZEP_TYPE ZEP_TYPE::of(COB_THIS* ctx, const OB_FIELD_INFO& field) {
    return declared(ctx, field.type_group, field.value.type, field.value.is_array(), field.array);
}

ZEP_FORM zep_form_of(COB_THIS* ctx, OB_CLASS_KEY key) {
    if (!ob_names_class(ob_key_type(key)))
        return ZEP_FORM::Missing;
    // These two questions come before the system class, so an autoinstantiated class is a
    // structure whatever it descends from.
    if (ob_is_class_enum(ctx, key))
        return ZEP_FORM::Enumeration;
    if (obIsClassAutoinstantiate(ctx, key))
        return ZEP_FORM::Structure;
    switch (ob_get_system_class(ctx, ob_key_group(key), ob_key_type(key))) {
    case classes::resultset:
    case classes::adoresultset: return ZEP_FORM::ResultSet;
    case classes::resultsets: return ZEP_FORM::ResultSets;
    case classes::corbaunion: return ZEP_FORM::Union;
    default: return ZEP_FORM::Reference;
    }
}

std::vector<OB_FIELD_INFO> zep_fields_of(COB_THIS* ctx, OB_CLASS_KEY key) {
    return ob_collect_fields(ctx, ob_resolve_class(ctx, key), true);
}

uint32_t zep_place_in_memory(std::span<const OB_BOUNDS> bounds, uint32_t place_on_stream) {
    uint32_t place = bounds.empty() ? place_on_stream : 0;
    // Takes the subscripts out of the stream's place, last one first, and builds the memory place
    // from them. With bounds 1 to 2 and 1 to 3, place 1 on the stream is subscripts 1, 2: the
    // first turn gives 1 % 3 = 1, the second 1 * 2 + 0 = 2, so it is the third element in memory.
    for (auto dimension = bounds.rbegin(); dimension != bounds.rend(); ++dimension) {
        const auto extent = static_cast<uint32_t>(int64_t{dimension->upper} - dimension->lower + 1);
        place = place * extent + place_on_stream % extent;
        place_on_stream /= extent;
    }
    return place;
}

// --- Routines ----------------------------------------------------------------------------------------------

std::optional<ZEP_SIGNATURE> ZEP_SIGNATURE::of(COB_THIS* ctx, OB_CLASS_KEY type, uint32_t vtable_id) {
    OB_CLASS_REF owner = {ob_group_data(ctx, ob_key_group(type)), ob_key_type(type)};
    const OB_PROTO_ENTRY* entry = ob_get_prototype(ctx, &owner.group, &owner.handle, vtable_id);
    if (!entry)
        return std::nullopt;
    const OB_PROTOTYPE* prototype = entry->prototype;
    // Read after the lookup, which takes the owner's group and handle by address and may change
    // them.
    const OB_GROUP* group = owner.group;

    // The alias of a built-in function is its name within the engine.
    const bool is_built_in = prototype->kind() == OB_ROUTINE_SYSTEM_DLL;
    const char16_t* alias = is_built_in ? nullptr : ob_proto_alias(group, prototype);
    ZEP_SIGNATURE signature = {alias ? alias : ob_proto_name(group, prototype),
                               declared(ctx, group->id, prototype->return_type)};
    if (signature.operation.starts_with(u'+'))
        signature.operation.replace(0, 1, ZEP_EVENT);
    // An alias is the whole name. Otherwise a routine total with the types text N becomes
    // total__N, which the next test takes for one with indicators.
    if (const char16_t* types = alias ? nullptr : ob_get_method_signature(ctx, type, vtable_id))
        signature.operation.append(ZEP_BEFORE_TYPES).append(escapeOperationName(types));
    signature.has_indicators = signature.operation.ends_with(ZEP_INDICATORS);

    for (const OB_ARGUMENT& parameter :
         std::span(ob_proto_arguments(group, prototype), prototype->argument_count())) {
        // The list itself isn't added to the parameters, and nothing after it is looked at.
        signature.has_variable_list = parameter.passing() == OB_VARIABLE_LIST;
        if (signature.has_variable_list)
            break;
        signature.parameters.push_back({declared(ctx, group->id, parameter.type, parameter.is_array(),
                                                 ob_argument_array(group, &parameter)),
                                        parameter.passing() == OB_BY_REFERENCE,
                                        is_output_only(group, parameter)});
    }
    return signature;
}

std::u16string escapeOperationName(std::u16string_view signature) {
    std::u16string escaped;
    for (const char16_t unit : signature) {
        // I[5,3] becomes I__5_3__. Both brackets get the same mark, so the decoder has to know
        // from its place which one is meant.
        switch (unit) {
        case u'.': escaped += u"__C"; break;
        case u'[':
        case u']': escaped += u"__"; break;
        case u',': escaped += u'_'; break;
        default: escaped += unit;
        }
    }
    return escaped;
}

std::u16string zepDecodeArgTypes(std::u16string_view escaped) {
    enum { Types, Class, Bounds } within = Types;
    std::u16string signature;
    while (!escaped.empty()) {
        // Within a class name only __C is a mark, so other double underscores there are copied.
        // Elsewhere __ opens bounds, and within bounds it closes them: I__5_3__ gives I[5,3]
        // again.
        if (take(escaped, within == Class ? u"__C" : u"__")) {
            signature += within == Class ? u'.' : within == Bounds ? u']' : u'[';
            within = within == Types ? Bounds : Types;
            continue;
        }
        // A C among the types begins a class name, which goes on to the dot that __C stands for.
        if (within == Types && escaped.front() == u'C')
            within = Class;
        signature += within == Bounds && escaped.front() == u'_' ? u',' : escaped.front();
        escaped.remove_prefix(1);
    }
    return signature;
}
