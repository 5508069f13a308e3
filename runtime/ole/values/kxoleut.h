// Script values as variants, and variants as script values. The operations answer 0 or a code.
//
// A cell that is made here owns its data and is a root holder of its instance, so it stays where it is until
// rtDataFree or a clean-up below ends it. After a failure it is null. Arrays cross element by element, in the
// same order; those of variants count from 0, and a script array that is made takes the bounds it finds.
#pragma once

#include "com/com_types.h"
#include "kx_context.h"
#include "kx_export.h"

class KXROIDISPATCHER;

// A script's instance as the server hands it out. It is recognised when it comes back, and by the scripts
// that call it: it knows its parameters better than any type library, and unsigned numbers go to and fro as
// such.
class KXOLEINBOUND : public IDispatch {
public:
    static constexpr uint16_t CALLED_BY_SCRIPT = 0x4000; // beside the DISPATCH_ flags of Invoke
    using Extends = IDispatch;
    static constexpr KX_GUID IID = {0xDDDD0011, 0xDDDD, 0x1000, {0x80, 0, 8, 0, 9, 0xAC, 0x61, 0xA9}};
    virtual bool BelongsToRuntime(const COB_THIS* ctx) = 0;
    virtual OB_OBJECT* GetInstance() = 0; // It is null once a script has destroyed it.
};

// Without a session only OLE objects and result sets can leave a runtime, and other instances go as VT_NULL.
class KXOLESESSION {
public:
    virtual Counted<IDispatch> WrapInstance(OB_OBJECT* instance) = 0;

protected:
    ~KXOLESESSION() = default;
};

// --- Types -------------------------------------------------------------------------------------------------

uint16_t KXOLE_VarTypeToKXType(uint16_t variant_type); // OB_VOID for one without a counterpart
uint16_t KXOLE_KXTypeToVarType(uint16_t type);         // VT_NULL for one without
uint16_t KXOLE_ObDataVarType(COB_THIS* ctx, const OBDATA& value);
// Of a declaration, in which a class counts as the system class that it descends from.
uint16_t KXOLE_DeclaredVarType(COB_THIS* ctx, uint16_t group, uint16_t type);
// An unsigned number goes out as a signed one of its width. This is its own type, for a place that has room
// for it. What was made of other types stays as it is.
uint16_t KXOLE_WholeVarType(uint16_t made, uint16_t type);

bool KXOLE_IsEnumerated(const OBDATA& declared);

struct KXOLE_DECLARED_TYPE {
    uint16_t type = OB_VOID;
    bool is_reference = false;
    bool is_array = false;
};
KXOLE_DECLARED_TYPE KXOLE_TypeDescToKXType(const ComType& description);

// The type is OB_DATE, OB_TIME or OB_DATETIME. A time alone lies on day 0.
std::optional<ShrDateTime> KXOLE_DateToDateTime(double date, uint16_t type);
std::optional<double> KXOLE_DateTimeToDate(ShrDateTime moment, uint16_t type);

// --- To variants -------------------------------------------------------------------------------------------

// The variant owns its value, also for a packet; what it held before isn't freed. A character beyond
// ASCII becomes a text, and an unsigned number a signed one of its width, unless it is to be kept.
KX_API int32_t KXOLE_ObDataToVariant(COB_THIS* ctx, const OBDATA* value, ComVariant* out,
                                     KXOLESESSION* session = nullptr, bool keeps_unsigned = false);

// How an argument reaches a server: as it is, behind a reference of its own type, or behind one to a variant.
enum class KXOLE_PASSING { Value, Reference, VariantReference };
struct KXOLE_PARAMETER {
    uint16_t type = VT_VARIANT;
    bool is_reference = false;
    bool keeps_unsigned = false;
};
// A value that can't be changed to the parameter's type keeps its own.
int32_t KXOLE_ObDataToTypedVariant(COB_THIS* ctx, const OBDATA* value, ComVariant* out,
                                   KXOLE_PARAMETER parameter, KXOLE_PASSING* passing);

// Gives a caller's reference the value, changed to the type that lies there. A null becomes that type's empty
// value. When a change is impossible the place keeps what it has.
int32_t KXOLE_StoreObDataInVariant(COB_THIS* ctx, const OBDATA& value, const ComVariant& reference,
                                   KXOLESESSION* session, bool keeps_unsigned = false);

// --- From variants -----------------------------------------------------------------------------------------

// References are followed. With `as_blob` an array of bytes becomes a blob.
int32_t KXOLE_ConvertVariantValue(COB_THIS* ctx, const ComVariant& variant, OBDATA* out,
                                  bool as_blob = false);
// Gives the number that was made of an unsigned one that type again.
void KXOLE_KeepUnsigned(const ComVariant& variant, OBDATA* made);

// Makes a value that fits the variable, whose class is read in the group. An OLE object that the variable
// holds is connected anew, and is that value. An unbounded array takes the variant's size; a bounded one
// keeps its own, and resets the elements that are left over.
int32_t KXOLE_CoerceVTypeToKXType(COB_THIS* ctx, const ComVariant& variant, const OBDATA& variable,
                                  uint16_t group, OBDATA* out);

// --- A script's call of a server ---------------------------------------------------------------------------

// An object in the result is linked to the caller's control.
int32_t KXOLE_VariantToReturnValue(COB_THIS* ctx, const ComVariant& result, const KXROIDISPATCHER& caller,
                                   bool keeps_unsigned);
// It does nothing for an argument that is no packet.
int32_t KXOLE_CopyBackReferenceArgument(COB_THIS* ctx, const ComVariant& value, const OBDATA& argument);

// --- A client's call of a script ---------------------------------------------------------------------------

// A reference gives a packet with a variable of its own, which for one to a variant is of the type ANY.
KX_API int32_t KXOLE_VariantToObData(COB_THIS* ctx, const ComVariant* variant, OBDATA* out, uint32_t as_blob);
// It can make a packet of any variant, and an OLEObject of no object.
int32_t KXOLE_VariantToObDataArg(COB_THIS* ctx, const ComVariant& variant, OBDATA* out, bool as_blob,
                                 bool by_reference, bool null_is_ole_object);
// Makes an argument of just the type that the parameter declares, which is read in the group. One passed by
// reference gets a variable of its own.
int32_t KXOLE_VariantToDeclaredArgument(COB_THIS* ctx, const ComVariant& variant, const OBDATA& declared,
                                        const OB_ARRAYDEF* bounds, uint16_t group, OBDATA* out);
// The value moves into the variable of a new packet. Its class is read in the group.
int32_t KXOLE_MakeReferenceArgument(COB_THIS* ctx, OBDATA* argument, bool is_any = false,
                                    uint16_t group = OB_NO_GROUP);

// Ends the argument, which can run scripts. Before that, a packet's value goes back through the caller's
// variant if that is a reference. The result is 0.
KX_API int32_t KXOLE_CleanUpOLEToKXCallArgument(COB_THIS* ctx, const ComVariant* variant, OBDATA* argument,
                                                KXOLESESSION* session, bool keeps_unsigned = false);
