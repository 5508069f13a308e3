// What the type library of a class says of its members: for lists, and to declare its events to scripts.
#pragma once

#include "com/com_types.h"
#include "kx_context.h"
#include "kx_export.h"
#include "ws/ws_message.h"

#include <functional>

// --- Libraries ---------------------------------------------------------------------------------------------
// They answer 0 or a code.

[[nodiscard]] int32_t KXOLE_LoadRegTypeLibOfClass(const KX_GUID& class_id, Counted<ITypeLib>* out);
[[nodiscard]] int32_t KXOLE_TypeLibPathOfClass(const KX_GUID& class_id, std::u16string* path);
[[nodiscard]] int32_t KXOLE_TypeInfoOfClass(const KX_GUID& class_id, Counted<ITypeInfo>* out);

// --- Members -----------------------------------------------------------------------------------------------
// The types may be null, and what can't be read is left out. Descriptions are good while their type is held.

struct KXOLE_FUNCTION : ComFunction {
    std::vector<std::u16string> names; // its own, then one for each parameter
};
struct KXOLE_VARIABLE : ComVariable {
    std::u16string name;
};
ComTypeAttributes KXOLE_AttributesOf(const Counted<ITypeInfo>& type);
std::vector<KXOLE_FUNCTION> KXOLE_FunctionsOf(const Counted<ITypeInfo>& type);
std::vector<KXOLE_VARIABLE> KXOLE_VariablesOf(const Counted<ITypeInfo>& type);

// The events are those of the class's default source.
enum class KXOLE_SIDE { Calls, Events, Both };
std::vector<Counted<ITypeInfo>> KXOLE_ImplementedTypes(const Counted<ITypeInfo>& coclass, KXOLE_SIDE side);

// Properties with parameters are listed among the methods.
enum class KXOLE_MEMBERS { Methods, Events, Properties };
std::vector<std::u16string> KXOLE_EnumTypeInfoDecls(const Counted<ITypeInfo>& coclass, KXOLE_MEMBERS members,
                                                    std::span<const std::u16string> excluded = {});
// As methods it counts the functions of all kinds and both sides.
uint32_t KXOLE_CountTypeInfoMembers(const Counted<ITypeInfo>& coclass, KXOLE_MEMBERS members);

// --- Lists -------------------------------------------------------------------------------------------------

struct KXOLE_LIST_REQUEST {
    WsWindow list;
    bool is_combo_box;
    KXOLE_MEMBERS members;
};
// A text with which an item begins already isn't added.
void KXOLE_ListTypeInfoMembers(const Counted<ITypeInfo>& coclass, const KXOLE_LIST_REQUEST& request);
void KXOLE_BrowseTypeInfo(const Counted<ITypeInfo>& coclass, WsWindow owner);

// --- Scripts -----------------------------------------------------------------------------------------------

// A name that the language or the container has taken gets the prefix "OCX_".
std::u16string KXROI_ConvertIfKeyWord(COB_THIS* ctx, const std::u16string& name);

// Gives the script's class an event for each of the control's, and tells how many it has taken. No other
// thread may be running the class's group.
KX_API uint32_t KXOLE_DeclareEventsFromTypeInfo(COB_THIS* ctx, OB_CLASS_KEY script_class,
                                                const Counted<ITypeInfo>& coclass);
