// The functions behind the system classes by which scripts read definitions. Most of them pass on one
// operation of the definition that their instance mirrors; where that finds nothing, or there is none, the
// result is null.
#include "classes/instances/obobjloc.h"
#include "core/arrays/obarray.h"
#include "core/context/objapi.h"
#include "native/fnlevel.h"
#include "native/reflection/kxcardinality.h"
#include "native/reflection/kxfind.h"
#include "native/reflection/kxscriptdef.h"
#include "native/reflection/kxtypedef.h"
#include "native/reflection/kxvariabledef.h"
#include "numbers/classes.h"
#include "numbers/enums.h"

#include <functional>

// No system class declares these two, but hosts can bind them.
KX_API uint32_t TypeDefinition_GetClassType(COB_THIS* ctx, uint32_t);
KX_API uint32_t VariableDef_GetIsLocallyDefined(COB_THIS* ctx, uint32_t);

namespace {

// --- Definitions as scripts see them -----------------------------------------------------------------------

template <class Interface>
constexpr uint16_t SCRIPT_CLASS = OB_NO_CLASS;
template <>
constexpr uint16_t SCRIPT_CLASS<KXITypeDef> = classes::typedefinition;
template <>
constexpr uint16_t SCRIPT_CLASS<KXIClassDef> = classes::classdefinition;
template <>
constexpr uint16_t SCRIPT_CLASS<KXIScriptDef> = classes::scriptdefinition;
template <>
constexpr uint16_t SCRIPT_CLASS<KXIVariableDef> = classes::variabledefinition;
template <>
constexpr uint16_t SCRIPT_CLASS<KXIVariableCardinalityDef> = classes::variablecardinalitydefinition;
template <>
constexpr uint16_t SCRIPT_CLASS<KXIArrayBounds> = classes::arraybounds;
template <>
constexpr uint16_t SCRIPT_CLASS<KXIEnumerationItemDef> = classes::enumerationitemdefinition;

OB_OBJECT* instance_of(COB_THIS* ctx, KXIUnknown* definition) {
    return definition ? kx_definition_of(definition)->getScriptInstance(ctx) : nullptr;
}

template <class Interface>
uint32_t return_definition(COB_THIS* ctx, const Counted<Interface>& definition) {
    OB_OBJECT* instance = instance_of(ctx, definition.get());
    return fn_return(ctx, FnObject<SCRIPT_CLASS<Interface>>{instance}, !instance);
}

// `operation` is a member of the interface, or a function that takes it first.
template <class Interface>
KXRESULT ask(COB_THIS* ctx, auto operation, auto... arguments) {
    Interface* definition = ob_this_level_object<Interface>(ctx);
    return definition ? std::invoke(operation, definition, arguments...) : KXRESULT_NOT_FOUND;
}

// --- Properties with one value -----------------------------------------------------------------------------

template <class Interface>
uint32_t get_text(COB_THIS* ctx, KXRESULT (Interface::*operation)(KXIString**)) {
    Counted<KXIString> text;
    ask<Interface>(ctx, operation, text.receive());
    return fn_return(ctx, kxi_text_of(text.get()));
}

template <class Result, class Interface, class Value>
uint32_t get_as(COB_THIS* ctx, KXRESULT (Interface::*operation)(Value*)) {
    Value value = {};
    const bool null = ask<Interface>(ctx, operation, &value) == KXRESULT_NOT_FOUND;
    return fn_return(ctx, static_cast<Result>(value), null);
}

template <class Interface, class Related>
uint32_t get_definition(COB_THIS* ctx, KXRESULT (Interface::*operation)(Related**)) {
    Counted<Related> related;
    ask<Interface>(ctx, operation, related.receive());
    return return_definition(ctx, related);
}

// --- Properties that are lists -----------------------------------------------------------------------------

// The bound is what a list has in its only dimension, which an argument may name.
uint32_t return_bound(COB_THIS* ctx, int32_t of_other_dimensions, const auto& bound) {
    return fn_call(ctx, [&](std::optional<int32_t> dimension) -> std::optional<int32_t> {
        return dimension.value_or(1) == 1 ? bound() : of_other_dimensions;
    });
}

template <class Interface, class Element, auto COUNT, auto ELEMENT_AT>
struct List {
    static uint32_t upper_bound(COB_THIS* ctx, int32_t of_other_dimensions = -1) {
        return return_bound(ctx, of_other_dimensions, [&] { return count(ctx); });
    }

    // The arguments are the number of subscripts and the array of them.
    static uint32_t element(COB_THIS* ctx, uint32_t argument_count) {
        FnArguments arguments(ctx);
        const auto dimensions = arguments.next<uint16_t>();
        const OB_NARRAY* subscripts = arguments.next<OB_NARRAY*>();
        if (argument_count != 2 || arguments.met_null() || !subscripts || !subscripts->used())
            return return_definition(ctx, Counted<Element>());
        const auto first = FnValue(ctx, ob_narray_cell(subscripts, 0)).as<uint32_t>();
        return return_definition(ctx, at(ctx, dimensions == 1 ? first - 1 : 0));
    }

    static uint32_t whole(COB_THIS* ctx) {
        constexpr uint16_t TYPE = SCRIPT_CLASS<Element>;
        const std::optional<int32_t> length = count(ctx);
        if (!length)
            return fn_return(ctx, FnNewArray<TYPE>{}, true);
        return fn_return(ctx, fn_new_instance_array<TYPE>(ctx, std::max(*length, 0), [&](uint32_t index) {
                             return instance_of(ctx, at(ctx, index).get());
                         }));
    }

private:
    static std::optional<int32_t> count(COB_THIS* ctx) {
        int32_t count;
        return ask<Interface>(ctx, COUNT, &count) < 0 ? std::nullopt : std::optional(count);
    }

    static Counted<Element> at(COB_THIS* ctx, uint32_t index) {
        Counted<Element> element;
        ask<Interface>(ctx, ELEMENT_AT, index, element.receive());
        return element;
    }
};

using Variables =
    List<KXIClassDef, KXIVariableDef, &KXIClassDef::GetNumVariables, &KXIClassDef::GetVariableAt>;
using Scripts = List<KXIClassDef, KXIScriptDef, &KXIClassDef::GetNumScripts, &KXIClassDef::GetScriptAt>;
using NestedClasses =
    List<KXIClassDef, KXIClassDef, &KXIClassDef::GetNumNstClasses, &KXIClassDef::GetNestedClassAt>;
using Arguments =
    List<KXIScriptDef, KXIVariableDef, &KXIScriptDef::ArgsUpperBound, &KXIScriptDef::GetArgumentAt>;
using Locals =
    List<KXIScriptDef, KXIVariableDef, &KXIScriptDef::LocsUpperBound, &KXIScriptDef::GetLocalVariableAt>;
using Dimensions = List<KXIVariableCardinalityDef, KXIArrayBounds, &KXIVariableCardinalityDef::GetBoundCount,
                        kx_cardinality_bounds>;
using Items =
    List<KXIEnumerationDef, KXIEnumerationItemDef, &KXIEnumerationDef::GetItemCount, kx_enumeration_item>;

// --- Initial values ----------------------------------------------------------------------------------------

// The value's type is a handle in the variable's group, which may be one of a private runtime. The caller
// gets the enumeration that he knows by the same name, and without one the plain number.
uint32_t return_enumerated(COB_THIS* ctx, OBDATA value) {
    Counted<KXITypeDef> type;
    Counted<KXIString> name;
    ask<KXIVariableDef>(ctx, &KXIVariableDef::GetTypeInfo, type.receive());
    if (type && type->GetName(name.receive()) >= 0) {
        const OB_CLASS_KEY key = kx_find_named_type(ctx, kxi_text_of(name.get()));
        if (ob_names_class(ob_key_type(key)) && ob_is_class_enum(ctx, key)) {
            value.type = ob_key_type(key);
            ot_set_return_val(ctx, &value);
            ctx->return_value->node.slot.group = ob_key_group(key);
            return 1;
        }
    }
    return fn_return(ctx, static_cast<uint16_t>(value.value));
}

// --- Searches ----------------------------------------------------------------------------------------------

// There is no result when an element of the array is null.
std::optional<std::vector<std::u16string>> texts_of(COB_THIS* ctx, const OB_NARRAY* array) {
    std::vector<std::u16string> texts;
    for (uint32_t index = 0; array && index < array->used(); ++index) {
        const FnValue element(ctx, ob_narray_cell(array, index));
        if (element.is_null())
            return std::nullopt;
        texts.emplace_back(element.as<FnText>());
    }
    return texts;
}

template <class Interface>
uint32_t find_by_name(COB_THIS* ctx, Interface* (*find)(const KXSessionRef&, const char16_t*)) {
    FnArguments arguments(ctx);
    const std::u16string name(arguments.next<FnText>());
    const auto libraries = texts_of(ctx, arguments.next<std::optional<OB_NARRAY*>>().value_or(nullptr));
    const KXSessionRef session =
        libraries && !arguments.met_null() ? ob_get_typeinfo_session(ctx, *libraries) : nullptr;
    return return_definition(ctx, Counted<Interface>(session ? find(session, name.c_str()) : nullptr));
}

} // namespace

// --- Finding definitions -----------------------------------------------------------------------------------

uint32_t fnFindClass(COB_THIS* ctx, uint32_t) {
    return find_by_name(ctx, ob_find_class_definition);
}

uint32_t fnFindFunctionDefinition(COB_THIS* ctx, uint32_t) {
    return find_by_name(ctx, ob_find_script_definition);
}

uint32_t fnFindType(COB_THIS* ctx, uint32_t) {
    return find_by_name(ctx, ob_find_type_definition);
}

uint32_t KorvObject_getClassDefinition(COB_THIS* ctx, uint32_t) {
    Counted<KXIClassDef> definition;
    if (const OB_RUNTIME_CLASS* type =
            ctx->curr_instance ? ob_get_obinst_class_ref(ctx, ctx->curr_instance) : nullptr)
        definition = kx_new_class_definition(ob_get_typeinfo_session(ctx),
                                             ob_class_key(type->group->id, type->handle));
    return return_definition(ctx, definition);
}

uint32_t ClassDefinitionObject_destroyObject(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&] {
        if (auto* definition = ob_this_level_object<KXLocalDef>(ctx))
            definition->releaseScriptInstance(ctx);
    });
}

uint32_t fn1DLowerBound(COB_THIS* ctx, uint32_t) {
    return return_bound(ctx, -1, [] { return 1; });
}

// --- Functions with a body of their own --------------------------------------------------------------------

// The result is the definition of the system class or built-in type that the type stands on.
uint32_t TypeDefinition_GetClassType(COB_THIS* ctx, uint32_t) {
    Counted<KXIString> name;
    Counted<KXITypeDef> type;
    if (ask<KXITypeDef>(ctx, &KXITypeDef::GetDataTypeOf, name.receive()) >= 0) {
        const KXSessionRef& session = ob_this_level_object<KXLocalDef>(ctx)->session();
        type = ob_find_type_definition(session, kxi_text_of(name.get()));
        if (!type)
            type = kx_new_class_definition(session, ob_class_key(OB_NO_GROUP, OB_NO_CLASS));
    }
    return return_definition(ctx, type);
}

uint32_t ClassDef_FindMatchingFunction(COB_THIS* ctx, uint32_t) {
    FnArguments arguments(ctx);
    Counted<KXIString> name;
    kxi_give_text(name.receive(), arguments.next<FnText>());
    const auto texts = texts_of(ctx, arguments.next<OB_NARRAY*>());

    Counted<KXIScriptDef> script;
    if (texts && !arguments.met_null()) {
        std::vector<Counted<KXIString>> held(texts->size());
        std::vector<KXIString*> types;
        for (size_t index = 0; index < held.size(); ++index) {
            kxi_give_text(held[index].receive(), (*texts)[index]);
            types.push_back(held[index].get());
        }
        ask<KXIClassDef>(ctx, &KXIClassDef::FindMatchingFunction, name.get(), types.data(),
                         static_cast<uint32_t>(types.size()), script.receive());
    }
    return return_definition(ctx, script);
}

// Without a definition the result is an invalid reference, but not null.
uint32_t ScriptDef_GetReturnType(COB_THIS* ctx, uint32_t) {
    Counted<KXITypeDef> type;
    ask<KXIScriptDef>(ctx, &KXIScriptDef::GetReturnType, type.receive());
    return fn_return(ctx, FnObject<classes::typedefinition>{instance_of(ctx, type.get())});
}

// The value may be one of a private runtime, so it is copied into this one. That of an array is null.
uint32_t VariableDef_GetInitialValue(COB_THIS* ctx, uint32_t) {
    KXICardinality cardinality = KXICardinality::Scalar;
    ask<KXIVariableDef>(ctx, &KXIVariableDef::GetCardinalityKind, &cardinality);
    Counted<KXIValue> value;
    if (cardinality == KXICardinality::Scalar)
        ask<KXIVariableDef>(ctx, &KXIVariableDef::GetInitialValue, value.receive());
    OBDATA* cell;
    OBDATA copy;
    if (!kxi_read_datum<KXIValueRuntime>(value.get(), &cell) || cell->type == OB_VOID ||
        !rtDataCopy(ctx, &copy, cell, true))
        return fn_return(ctx, int16_t{0}, true);
    if (ob_is_class_type(copy.type) && !copy.is_object() && ob_handle_kind(copy.type) != OB_HANDLE_SYSTEM)
        return return_enumerated(ctx, copy);
    // The handle of an application's class means nothing to the caller, and there is no instance to tell
    // more.
    if (copy.is_object() && ob_handle_kind(copy.type) != OB_HANDLE_SYSTEM)
        copy = ob_node(uint64_t{0}, OB_NEW_POINTER, classes::korvobject);
    ot_set_return_val(ctx, &copy);
    return 1;
}

uint32_t VariableDef_GetIsControl(COB_THIS* ctx, uint32_t) {
    KXBOOL is_control = 0;
    const bool null = ask<KXIVariableDef>(ctx, kx_is_control, &is_control) == KXRESULT_NOT_FOUND;
    return fn_return(ctx, is_control != 0, null);
}

// --- Functions that pass one operation on ------------------------------------------------------------------

// clang-format off
KX_PASS_ON(TypeDefinition_GetName,              get_text(ctx, &KXITypeDef::GetName))
KX_PASS_ON(TypeDefinition_GetLibraryName,       get_text(ctx, &KXITypeDef::GetLibraryName))
KX_PASS_ON(TypeDefinition_GetDataTypeOf,        get_text(ctx, &KXITypeDef::GetDataTypeOf))
KX_PASS_ON(TypeDefinition_GetCategory,          get_as<enums::typecategory>(ctx, &KXITypeDef::GetCategory))
KX_PASS_ON(TypeDefinition_GetIsVariableLength,  get_as<bool>(ctx, &KXITypeDef::GetIsVariableLength))
KX_PASS_ON(TypeDefinition_GetIsSystemType,      get_as<bool>(ctx, &KXITypeDef::GetIsSystemType))
KX_PASS_ON(TypeDefinition_GetIsVisualType,      get_as<bool>(ctx, &KXITypeDef::GetIsVisualType))
KX_PASS_ON(TypeDefinition_GetIsStructure,       get_as<bool>(ctx, &KXITypeDef::GetIsStructure))

KX_PASS_ON(ClassDef_GetAncestor,                get_definition(ctx, &KXIClassDef::GetAncestor))
KX_PASS_ON(ClassDef_GetWithInClass,             get_definition(ctx, &KXIClassDef::GetWithInClass))
KX_PASS_ON(ClassDef_GetIsAutoinstantiate,       get_as<bool>(ctx, &KXIClassDef::GetIsAutoinstantiate))
KX_PASS_ON(ClassDef_GetNumVariables,            Variables::upper_bound(ctx, 0))
KX_PASS_ON(ClassDef_GetVariable,                Variables::element(ctx, count))
KX_PASS_ON(ClassDef_GetVariableList,            Variables::whole(ctx))
KX_PASS_ON(ClassDef_GetNumScripts,              Scripts::upper_bound(ctx))
KX_PASS_ON(ClassDef_GetRoutine,                 Scripts::element(ctx, count))
KX_PASS_ON(ClassDef_GetRoutineList,             Scripts::whole(ctx))
KX_PASS_ON(ClassDef_GetNumNstClasses,           NestedClasses::upper_bound(ctx))
KX_PASS_ON(ClassDef_GetNestedClass,             NestedClasses::element(ctx, count))
KX_PASS_ON(ClassDef_GetNestedClassList,         NestedClasses::whole(ctx))

KX_PASS_ON(ScriptDef_GetName,                   get_text(ctx, &KXIScriptDef::GetName))
KX_PASS_ON(ScriptDef_GetSource,                 get_text(ctx, &KXIScriptDef::GetSource))
KX_PASS_ON(ScriptDef_GetExternalUserFunction,   get_text(ctx, &KXIScriptDef::GetExternalUserFunction))
KX_PASS_ON(ScriptDef_GetSystemFunction,         get_text(ctx, &KXIScriptDef::GetSystemFunction))
KX_PASS_ON(ScriptDef_GetAliasName,              get_text(ctx, &KXIScriptDef::GetAliasName))
KX_PASS_ON(ScriptDef_GetEventIdName,            get_text(ctx, &KXIScriptDef::GetEventIdName))
KX_PASS_ON(ScriptDef_GetEventId,                get_as<int32_t>(ctx, &KXIScriptDef::GetEventId))
KX_PASS_ON(ScriptDef_GetKind,                   get_as<uint32_t>(ctx, &KXIScriptDef::GetKind))
KX_PASS_ON(ScriptDef_GetAccess,                 get_as<enums::varaccess>(ctx, &KXIScriptDef::GetAccess))
KX_PASS_ON(ScriptDef_GetIsScripted,             get_as<bool>(ctx, &KXIScriptDef::GetIsScripted))
KX_PASS_ON(ScriptDef_GetIsLocallyDefined,       get_as<bool>(ctx, &KXIScriptDef::GetIsLocallyDefined))
KX_PASS_ON(ScriptDef_GetIsLocallyScripted,      get_as<bool>(ctx, &KXIScriptDef::GetIsLocallyScripted))
KX_PASS_ON(ScriptDef_GetIsRPCFunction,          get_as<bool>(ctx, &KXIScriptDef::GetIsRPCFunction))
KX_PASS_ON(ScriptDef_GetIsExternalEvent,        get_as<bool>(ctx, &KXIScriptDef::GetIsExternalEvent))
KX_PASS_ON(ScriptDef_ArgsUpperBound,            Arguments::upper_bound(ctx))
KX_PASS_ON(ScriptDef_GetArgument,               Arguments::element(ctx, count))
KX_PASS_ON(ScriptDef_GetArgumentList,           Arguments::whole(ctx))
KX_PASS_ON(ScriptDef_LocsUpperBound,            Locals::upper_bound(ctx))
KX_PASS_ON(ScriptDef_GetLocalVariable,          Locals::element(ctx, count))
KX_PASS_ON(ScriptDef_GetLocalVariableList,      Locals::whole(ctx))

KX_PASS_ON(VariableDef_GetName,                 get_text(ctx, &KXIVariableDef::GetName))
KX_PASS_ON(VariableDef_GetTypeInfo,             get_definition(ctx, &KXIVariableDef::GetTypeInfo))
KX_PASS_ON(VariableDef_GetCardinality,          get_definition(ctx, &KXIVariableDef::GetCardinality))
KX_PASS_ON(VariableDef_GetKind,                 get_as<enums::variablekind>(ctx, &KXIVariableDef::GetKind))
KX_PASS_ON(VariableDef_GetReadAccess,           get_as<enums::varaccess>(ctx, &KXIVariableDef::GetReadAccess))
KX_PASS_ON(VariableDef_GetWriteAccess,          get_as<enums::varaccess>(ctx, &KXIVariableDef::GetWriteAccess))
KX_PASS_ON(VariableDef_GetIsConstant,           get_as<bool>(ctx, &KXIVariableDef::GetIsConstant))
KX_PASS_ON(VariableDef_GetIsLocallyDefined,     get_as<bool>(ctx, &KXIVariableDef::GetIsLocallyDefined))
KX_PASS_ON(VariableDef_GetIsUserDefined,        get_as<bool>(ctx, &KXIVariableDef::GetIsUserDefined))
KX_PASS_ON(VariableDef_GetOverridesAncestorValue, get_as<bool>(ctx, &KXIVariableDef::GetOverridesAncestorValue))
KX_PASS_ON(VariableDef_GetArgumentKind,
           get_as<enums::argcallingconvention>(ctx, &KXIVariableDef::GetArgumentKind))

KX_PASS_ON(VariableCardinalityDef_GetCardinality,
           get_as<enums::variablecardinalitytype>(ctx, &KXIVariableCardinalityDef::GetCardinality))
KX_PASS_ON(VariableCardinalityDef_UpperBound,   Dimensions::upper_bound(ctx))
KX_PASS_ON(VariableCardinalityDef_GetArrayDefn, Dimensions::element(ctx, count))
KX_PASS_ON(VariableCardinalityDef_GetArrayDefns, Dimensions::whole(ctx))
KX_PASS_ON(ArrayBounds_getLowerbound,           get_as<int32_t>(ctx, &KXIArrayBounds::GetLowerBound))
KX_PASS_ON(ArrayBounds_getUpperbound,           get_as<int32_t>(ctx, &KXIArrayBounds::GetUpperBound))

KX_PASS_ON(EnumerationDefinition_EnumUpperBound, Items::upper_bound(ctx))
KX_PASS_ON(EnumerationDefinition_GetEnumeration, Items::element(ctx, count))
KX_PASS_ON(EnumerationDefinition_GetEnumerationList, Items::whole(ctx))
KX_PASS_ON(EnumerationItemDefinition_getName,   get_text(ctx, &KXIEnumerationItemDef::GetName))
KX_PASS_ON(EnumerationItemDefinition_getValue,  get_as<uint32_t>(ctx, &KXIEnumerationItemDef::GetValue))
// clang-format on
