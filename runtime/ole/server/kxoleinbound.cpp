/*
 * Presents an instance of a script class to automation clients. GetIDsOfNames turns a name into an
 * index of the member table, which is built on first need, and Invoke takes that index back and
 * makes a Use for the one call. The Use reads or writes a variable or runs a function, converting
 * between variants and OBDATA on the way in and out. All work on the runtime goes through the
 * session's context, which may be gone before the object is. Activate, Deactivate and CanBePooled
 * run events of the instance's script, and the destructor lets the instance go.
 */
#include "ole/server/kxoleinbound.h"

#include "classes/calls/obsearch.h"
#include "classes/instances/obcreate.h"
#include "classes/queries/obclassinfo.h"
#include "classes/types/obancest.h"
#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/values/otassign.h"
#include "core/values/otquery.h"
#include "engine/calls/fncall.h"
#include "groups/loading/obgrptab.h"
#include "h/obhost.h"
#include "h/rtdb.h"
#include "numbers/classes.h"
#include "ole/floor/kxroierror.h"
#include "shr/text/shr_text.h"

#include <memory_resource>
#include <ranges>

using Inbound = KXOLEINBOUNDAUTOMATIONOBJECT;
using Kind = KXOLE_MEMBER::Kind;

// Marks the byte arrays that are meant for a binary parameter, so that they are converted to a
// blob and not to an array. The result is 0 in every case; only the flags tell anything.
int32_t KXOLE_CheckFuncConvertToBlob(COB_THIS* ctx, OB_OBJECT* instance, const char16_t* name,
                                     const ComVariant* arguments, uint32_t count, uint32_t* flags) {
    const auto has_bytes = [](const ComVariant& argument) {
        return com_variant_value(argument).type == (VT_ARRAY | VT_UI1);
    };
    // Cleared first, so that each early return leaves flags that say no.
    std::fill_n(flags, count, 0);
    OB_ROUTINE_LOOKUP found;
    if (std::none_of(arguments, arguments + count, has_bytes) ||
        ob_lookup_routine_by_name(ctx, instance, name, &found) < 0)
        return 0;
    // The flags are set only when a single routine matches with just this number of arguments.
    // Arguments come last first and the types first to last: of 3 arguments, the one at 0 is
    // compared with type 2.
    for (uint32_t at = 0; found.matches == 1 && found.argument_count == count && at < count; ++at)
        flags[at] = has_bytes(arguments[at]) && found.argument_types[count - 1 - at] == OB_BINARY;
    shr_mem_delete(found.argument_types);
    return 0;
}

// --- Calls -------------------------------------------------------------------------------------------------

// One use of a member, inside a client's call. A script's error is left pending, with the result S_OK.
class Inbound::Use {
public:
    Use(Inbound& object, const KXOLE_MEMBER& member, const ComCall& call, ComVariant* result,
        ComException* exception, uint32_t* bad_argument)
        : object_(object), ctx_(object.session_->GetContext()), member_(member),
          given_(call.args, call.count), result_(result), exception_(exception), bad_argument_(bad_argument) {
    }

    // The order matters when a client sets several flags at once. With both DISPATCH_PROPERTYGET
    // and DISPATCH_METHOD, a readable member is read, and a function that isn't readable is
    // called.
    int32_t serve(uint16_t flags) {
        is_called_by_script_ = flags & CALLED_BY_SCRIPT;
        if (flags & DISPATCH_PROPERTYGET && member_.is_readable)
            return get();
        if (flags & DISPATCH_PROPERTYPUT && member_.is_writable)
            return put();
        return flags & DISPATCH_METHOD && member_.kind == Kind::Function ? call() : DISP_E_MEMBERNOTFOUND;
    }

private:
    using enum KXOLE_SERVER_ERROR;

    OB_OBJECT* instance() const { return object_.instance_.get(); }

    // The details go to the client's exception record; the status only says that there are some.
    int32_t fail(KXOLE_SERVER_ERROR code) const {
        KXOLE_FillExcepInfo(exception_, object_.class_name_.c_str(), code);
        return DISP_E_EXCEPTION;
    }

    // A client that wants no result gets S_OK without a conversion, so a value that no variant can
    // hold is no failure then.
    int32_t deliver(const OBDATA* value) const {
        const bool has_failed = result_ && KXOLE_ObDataToVariant(ctx_, value, result_, object_.session_.get(),
                                                                 is_called_by_script_);
        return has_failed ? fail(VariantType) : S_OK;
    }

    // A null fits every variable and parameter.
    static bool take_null(const ComVariant& variant, OBDATA* out) {
        *out = ob_node(uint64_t{0}, OB_NEW_WORD | OB_NULL, OB_ANY);
        // The null is written before the test. After a false the caller must convert into the same
        // place.
        return com_variant_value(variant).type == VT_NULL;
    }

    // --- Variables ---

    // The item counts from 0. One behind the end of an unbounded array can only be written.
    int32_t find_item(const OBDATA& field, std::span<const ComVariant> given, bool may_grow, uint32_t* item) {
        if (!field.is_array() || !field.array)
            return fail(NotAnArray);
        const OB_NARRAY& array = *field.array;
        // An unbounded array has one dimension that begins at 1. With 3 items in use, a read
        // accepts 1 to 3, while a write accepts any larger subscript as well.
        const OB_BOUNDS open = {1, may_grow ? INT32_MAX : static_cast<int32_t>(array.used())};
        const std::span bounds = array.kind == OB_NARRAY_DYNAMIC
                                     ? std::span(&open, 1)
                                     : std::span(array.bounds(), array.dimensions);
        if (given.size() != bounds.size())
            return DISP_E_BADPARAMCOUNT;
        std::vector<int32_t> subscripts;
        for (size_t at = 0; at < given.size(); ++at) {
            ComVariant number;
            // Converted to a number first, so a subscript may come as text or as another numeric
            // type.
            if (com_variant_change(&number, given[at], VT_I4) < 0) {
                if (bad_argument_)
                    *bad_argument_ = static_cast<uint32_t>(&given[at] - given_.data()) + 1;
                return DISP_E_TYPEMISMATCH;
            }
            // Must come before the index is calculated, which relies on subscripts within the
            // bounds.
            if (number.i4 < bounds[at].lower || number.i4 > bounds[at].upper)
                return DISP_E_BADINDEX;
            subscripts.push_back(number.i4);
        }
        *item =
            ob_array_calc_index(ctx_, static_cast<uint32_t>(bounds.size()), bounds.data(), subscripts.data());
        return S_OK;
    }

    int32_t tell_constant() const {
        if (!result_)
            return S_OK;
        // The result is emptied before the copy, so nothing of an earlier value stays in it.
        const int32_t status = com_variant_copy(&(*result_ = {}), *member_.constant);
        if (is_called_by_script_)
            result_->type = KXOLE_WholeVarType(result_->type, member_.type);
        return status;
    }

    int32_t get() {
        // Only a variable can take subscripts when it is read.
        if (member_.kind != Kind::Field && !given_.empty())
            return fail(NotAnArray);
        if (member_.kind == Kind::Constant)
            return tell_constant();
        // Such a member has no storage to read here: its getter runs like any function, and its
        // return value becomes the result.
        if (member_.kind == Kind::Accessor)
            return run(member_.getter, {});
        const OBDATA* field = ob_get_field_data(ctx_, instance(), member_.number);
        // Without subscripts the whole variable is delivered, an array included.
        if (!field || given_.empty())
            return field ? deliver(field) : DISP_E_MEMBERNOTFOUND;
        uint32_t item;
        const int32_t found = find_item(*field, given_, false, &item);
        return found < 0 ? found : deliver(ob_narray_cell(field->array, item));
    }

    int32_t put() {
        // The new value is the last argument and so lies at 0, with subscripts behind it. Setting
        // item 2 to 5 gives 5 at 0 and 2 at 1.
        if (given_.empty())
            return DISP_E_BADPARAMCOUNT;
        if (member_.kind == Kind::Field)
            return put_field();
        if (given_.size() > 1)
            return fail(NotAnArray);
        // The function's parameter is declared like the variable.
        const OB_CLASS_KEY type = ob_class_key(member_.group, member_.type);
        // Describing the value as a parameter lets the setter's argument take the same way through
        // take_argument as that of a function.
        const KXOLE_MEMBER::Parameter parameter = {
            {}, ob_node(uint64_t{0}, ot_type_node_flags(ctx_, type), member_.type), nullptr};
        OBDATA value = {};
        const int32_t status =
            take_argument(com_variant_value(given_[0]), &parameter, member_.group, false, &value)
                ? run(member_.setter, {&value, 1})
                : fail(VariantType);
        // The client's value isn't a variable to be changed, so the clean-up gets an empty variant
        // in place of it.
        const ComVariant nowhere = {};
        KXOLE_CleanUpOLEToKXCallArgument(ctx_, &nowhere, &value, nullptr);
        return status;
    }

    int32_t put_field() {
        const bool is_item = given_.size() > 1;
        const OBDATA* cell = ob_get_field_data(ctx_, instance(), member_.number);
        // An array can't be replaced as a whole, only item by item, unless the variable is of type
        // any.
        if (!cell || (!is_item && cell->is_array() && !ot_is_any(cell)))
            return DISP_E_MEMBERNOTFOUND;
        uint32_t item = 0;
        if (const int32_t found = is_item ? find_item(*cell, given_.subspan(1), true, &item) : S_OK;
            found < 0)
            return found;
        // A class number means something only within its group. An item's type is read in the
        // group of the array's element type, a plain variable's in that of the instance.
        const uint16_t group = is_item ? ob_key_group(cell->array->element_type)
                                       : static_cast<uint16_t>(ob_get_obinst_group_hndl(ctx_, instance()));
        if (is_item && !(cell = ot_array_index(ctx_, cell->array, item)))
            return fail(NoMemory);

        // The value replaces what the variable holds: others may share an OLE object that lies there.
        OBDATA like = ot_is_any(cell) ? ob_node(uint64_t{0}, OB_NEW_WORD, OB_ANY) : *cell, value;
        // Only the type and flags of the variable serve as the model for the conversion.
        like.value = 0;
        if (!take_null(given_[0], &value) && KXOLE_CoerceVTypeToKXType(ctx_, given_[0], like, group, &value))
            return fail(VariantType);
        // The item counts from 0 here, but ot_set_obinst_array_item counts from 1: item 0 is
        // passed as 1.
        const bool is_stored =
            is_item ? ot_set_obinst_array_item(ctx_, instance(), member_.number, item + 1, &value)
                    : ot_set_obinst_var(ctx_, instance(), member_.number, &value);
        rtDataFree(ctx_, &value);
        // If storing raised a script error, that error stays pending and the client's status is
        // S_OK, as for a function.
        return is_stored || ctx_->pending_exception ? S_OK : fail(VariantType);
    }

    // --- Functions ---

    int32_t conclude(uint32_t outcome) {
        // The runtime's own error is taken off, so that the client gets NoMethod and no script
        // error stays pending beside it.
        if (outcome == RT_UNFIT_ARGUMENTS) {
            rt_take_error(ctx_);
            return fail(NoMethod);
        }
        // A pending error explains the failure by itself. Without one, the client has to be told
        // that the script failed.
        if (outcome != RT_RAN)
            return ctx_->pending_exception ? S_OK : fail(ScriptFailed);
        const OB_VALUE_SLOT* value = rtReturnValGet(ctx_);
        // The value must be delivered before it is freed below. A function that returns nothing
        // leaves the result as it is.
        const int32_t status = value && value->node.type != OB_VOID ? deliver(&value->node) : S_OK;
        rtReturnValFree(ctx_);
        return status;
    }

    // Finds the routine by name at the time of the call. This serves getters, setters and the
    // functions of a proxy.
    int32_t run(const char16_t* name, std::span<OBDATA> arguments) {
        const RT_CALL call = {0, instance(), true};
        return conclude(rtRoutineExecByName(ctx_, name, &call, arguments.data(),
                                            static_cast<uint32_t>(arguments.size()), false, true));
    }

    // What a variant can mean. An enumerated value travels as a number.
    enum class Meaning { Number, Text, Truth, Moment };
    // Types with one meaning are taken as interchangeable: a VT_I2 and a VT_R8 are both numbers. A
    // VT_I1 stands for a character and counts as text.
    static Meaning meaning_of(uint16_t type) {
        switch (type) {
        case VT_BSTR:
        case VT_I1: return Meaning::Text;
        case VT_BOOL: return Meaning::Truth;
        case VT_DATE: return Meaning::Moment;
        default: return Meaning::Number;
        }
    }

    // Tells whether the variant is plausible for the declared type. It only chooses between
    // overloads; the real conversion comes later and may still fail.
    bool may_mean(const ComVariant& variant, const OBDATA& declared, uint16_t group) const {
        const ComVariant value = com_variant_value(variant);
        if (value.type == VT_EMPTY || value.type == VT_NULL || declared.type == OB_ANY)
            return true;
        // An array fits an array or a blob. A single value never fits an array parameter.
        if (value.type & VT_ARRAY || declared.is_array())
            return value.type & VT_ARRAY && (declared.is_array() || declared.type == OB_BINARY);
        // An enumerated type is named like a class but travels as a number, so it is left to the
        // comparison of meanings.
        const bool takes_object =
            ob_names_class(declared.type) && !ob_is_class_enum(ctx_, ob_class_key(group, declared.type));
        if (takes_object != (value.type == VT_DISPATCH || value.type == VT_UNKNOWN))
            return false;
        if (!takes_object)
            return meaning_of(value.type) == meaning_of(KXOLE_DeclaredVarType(ctx_, group, declared.type));
        // For objects only a trial conversion shows whether the class fits. What it makes is freed
        // at once.
        OBDATA made;
        const OBDATA variable = ob_node(uint64_t{0}, OB_NEW_POINTER | OB_NULL, declared.type);
        const bool is_fit = !KXOLE_CoerceVTypeToKXType(ctx_, value, variable, group, &made);
        rtDataFree(ctx_, &made);
        return is_fit;
    }

    // Among overloads the number of arguments may tell which one is meant, or else what they can mean. When
    // that doesn't either, it is null.
    const KXOLE_MEMBER* find_function() const {
        // Gives the one function of this name and number of arguments that passes the test. A
        // second one makes the answer null, since the order in the table must not decide.
        const auto find_only = [this](const auto& fits) {
            const KXOLE_MEMBER* found = nullptr;
            for (const KXOLE_MEMBER& each : object_.members_) {
                if (each.kind != Kind::Function || each.parameters.size() != given_.size() ||
                    !shr_names_equal(each.name, member_.name) || !fits(each))
                    continue;
                if (found)
                    return static_cast<const KXOLE_MEMBER*>(nullptr);
                found = &each;
            }
            return found;
        };
        // The number of arguments isn't compared here, so the function that is found may have
        // fewer parameters than were given.
        if (!member_.is_overloaded)
            return &member_;
        const KXOLE_MEMBER* found = find_only([](const KXOLE_MEMBER&) { return true; });
        return found ? found : find_only([this](const KXOLE_MEMBER& each) {
            // The arguments are turned round to stand beside their parameters. If one overload
            // takes a number and another a text, a VT_BSTR leaves only the second.
            return std::ranges::equal(
                each.parameters, std::views::reverse(given_),
                [&](const KXOLE_MEMBER::Parameter& parameter, const ComVariant& variant) {
                    return may_mean(variant, parameter.declared, each.group);
                });
        });
    }

    // The search for an overload sees the private ones too.
    int32_t run_function(std::span<OBDATA> arguments) {
        const RT_CALL call = {0, instance(), true};
        const auto count = static_cast<uint32_t>(arguments.size());
        uint16_t slot = function_ ? function_->number : member_.number;
        // The choice is left to the runtime when the variants couldn't decide. Its slot is
        // accepted only if it belongs to a function in the member table.
        if (!function_) {
            rtRoutineSearch(ctx_, &call, member_.name.c_str(), arguments.data(), count, false, &slot);
            const auto is_found = [slot](const KXOLE_MEMBER& each) {
                return each.kind == Kind::Function && each.number == slot;
            };
            if (std::ranges::none_of(object_.members_, is_found))
                return fail(NoMethod);
        }
        // The slot isn't used for a proxy, whose function is called by name.
        if (instance()->isProxy())
            return run(member_.name.c_str(), arguments);
        return conclude(rtRoutineExec(ctx_, &call, arguments.data(), count, slot, false, true));
    }

    // A variable passed by reference must have just the parameter's type, which no variant can tell. By value
    // the same holds for arrays, whose subscripts begin elsewhere, for dates and times, which have one type
    // there, and for enumerated values, which have none. An object of this runtime is told from an OLE object
    // that stands for it.
    bool is_told_by_declaration(const ComVariant& variant, const OBDATA& declared, uint16_t group) const {
        const uint16_t given = com_variant_value(variant).type;
        if (declared.is_packet())
            return variant.type & VT_BYREF;
        if (declared.is_array() || given & VT_ARRAY)
            return declared.is_array() && given & VT_ARRAY;
        if (declared.is_object())
            return given == VT_DISPATCH &&
                   ob_is_class_descendant(ctx_, ob_class_key(ctx_->sys_group_id, classes::oleobject),
                                          ob_class_key(group, declared.type), nullptr);
        return declared.type == OB_DATE || declared.type == OB_TIME || KXOLE_IsEnumerated(declared);
    }

    // The parameter's type is read in the group. Without a parameter the value alone decides.
    bool take_argument(const ComVariant& variant, const KXOLE_MEMBER::Parameter* parameter, uint16_t group,
                       bool as_blob, OBDATA* out) {
        // These types need the declaration, and with it the bounds. For the rest, the variant's
        // own type decides what the cell becomes.
        if (parameter && is_told_by_declaration(variant, parameter->declared, group))
            return !KXOLE_VariantToDeclaredArgument(ctx_, variant, parameter->declared, parameter->bounds,
                                                    group, out);
        if (variant.type == VT_NULL)
            return take_null(variant, out);
        const bool is_taken = !KXOLE_VariantToObData(ctx_, &variant, out, as_blob);
        KXOLE_KeepUnsigned(variant, out);
        return is_taken;
    }

    // Only a function that has run changes the client's variables.
    int32_t call() {
        // Room for the cells and flags of a short call without using the heap. It must be declared
        // before the two vectors, which have to be gone before it is.
        std::byte room[256];
        std::pmr::monotonic_buffer_resource memory(room, sizeof room);
        const size_t count = given_.size();
        // Must come before the conversion, which reads the declared parameters. It may be null,
        // and then the values alone decide.
        function_ = find_function();
        std::pmr::vector<OBDATA> arguments(count, &memory);
        std::pmr::vector<uint32_t> as_blob(count, &memory);
        KXOLE_CheckFuncConvertToBlob(ctx_, instance(), member_.name.c_str(), given_.data(),
                                     static_cast<uint32_t>(count), as_blob.data());
        bool are_taken = true;
        // Works from the first parameter to the last, while the client's arguments and the flags
        // lie in reverse: of 3 arguments, position 0 takes the one at 2. It stops at the first
        // that can't be converted.
        for (size_t position = 0; are_taken && position < count; ++position) {
            const bool is_known = function_ && position < function_->parameters.size();
            are_taken = take_argument(
                given_.rbegin()[position], is_known ? &function_->parameters[position] : nullptr,
                is_known ? function_->group : OB_NO_GROUP, as_blob.rbegin()[position], &arguments[position]);
        }

        // The function never runs with only a part of its arguments.
        const int32_t status = are_taken && instance() ? run_function(arguments) : fail(VariantType);
        const ComVariant nowhere = {};
        // Goes over every cell, also those behind a failed conversion, which are still as the
        // vector made them.
        for (size_t position = 0; position < count; ++position)
            KXOLE_CleanUpOLEToKXCallArgument(ctx_, status < 0 ? &nowhere : &given_.rbegin()[position],
                                             &arguments[position], object_.session_.get(),
                                             is_called_by_script_);
        return status;
    }

    // A plain reference: Invoke holds the object for as long as the Use lives.
    Inbound& object_;
    COB_THIS* const ctx_;
    const KXOLE_MEMBER& member_;
    const KXOLE_MEMBER* function_ = nullptr;  // that is being called
    const std::span<const ComVariant> given_; // The last one comes first.
    ComVariant* const result_;
    ComException* const exception_;
    uint32_t* const bad_argument_;
    // Set by serve before anything else, since the conversion of results and the clean-up of
    // arguments depend on it.
    bool is_called_by_script_ = false;
};

int32_t Inbound::Invoke(int32_t id, const KX_GUID& interface, uint32_t, uint16_t flags, ComCall* call,
                        ComVariant* result, ComException* exception, uint32_t* bad_argument) {
    if (interface != IID_NULL || !call)
        return E_INVALIDARG;
    // Checked before the table is asked for, because the table is built from the instance.
    if (!instance_)
        return OLE_E_NOTRUNNING;
    // The id is an index into the table, so this check guards the access below.
    if (id < 0 || id >= std::ssize(GetMembers()))
        return DISP_E_MEMBERNOTFOUND;
    // The script may make the client drop its last reference to this object. This one keeps the
    // object and its member table alive until the call is over.
    const Counted held(this);
    // Owns the result during the call, so that what was delivered before a failure is freed and
    // the client gets an empty variant with the error.
    ComValue value;
    Use use(*this, members_[id], *call, result ? &value : nullptr, exception, bad_argument);
    const int32_t status = KXOLE_CLIENT_CALL::run(session_->GetContext(), [&] { return use.serve(flags); });
    if (result)
        *result = status < 0 ? ComVariant() : value.release();
    return status;
}

// --- Names and types ---------------------------------------------------------------------------------------

const std::vector<KXOLE_MEMBER>& Inbound::GetMembers() {
    // A table with members is never rebuilt, so ids that clients have stay valid, and so does the
    // member that a running call refers to.
    if (members_.empty() && instance_) {
        const ContextScope scope(session_->GetContext());
        members_ = KXOLE_BuildNameTable(session_->GetContext(), instance_.get());
    }
    return members_;
}

int32_t Inbound::GetIDsOfNames(const KX_GUID& interface, const char16_t* const* names, uint32_t count,
                               uint32_t, int32_t* ids) {
    constexpr int32_t BEFORE_FIRST_PARAMETER = 2;
    if (interface != IID_NULL)
        return DISP_E_UNKNOWNINTERFACE;
    // Overloads share a name, and the first of them gives the id. Which one is meant is decided in
    // the call. With a count of 0 no name is read and nothing is found.
    const auto found = std::ranges::find_if(GetMembers(), [&](const KXOLE_MEMBER& each) {
        return count && shr_names_equal(each.name, names[0]);
    });
    if (found == members_.end())
        return DISP_E_MEMBERNOTFOUND;
    ids[0] = static_cast<int32_t>(found - members_.begin());
    // The names behind the first one get numbers by their place: 3 for the one at 1, 4 for the one
    // at 2.
    for (uint32_t at = 1; at < count; ++at)
        ids[at] = static_cast<int32_t>(at) + BEFORE_FIRST_PARAMETER;
    return S_OK;
}

int32_t Inbound::GetTypeInfoCount(uint32_t* count) {
    *count = 1;
    return S_OK;
}

static Counted<ITypeInfo> registered_type(const KX_GUID& class_id, uint32_t locale) {
    Counted<ITypeLib> library;
    // A class id equal to IID_NULL isn't looked up, and neither that nor a class without a
    // registered library has a type.
    if (class_id == IID_NULL || com_types_of_class(class_id, locale, &library) < 0)
        return nullptr;
    Counted<ITypeInfo> type;
    // Stops at the first dispatch interface that the library lists.
    for (uint32_t index = 0; library->GetTypeInfo(index, type.receive()) >= 0; ++index) {
        if (ComTypeAttributes attributes;
            type->GetTypeAttr(&attributes) >= 0 && attributes.kind == TKIND_DISPATCH)
            break;
    }
    return type;
}

int32_t Inbound::GetTypeInfo(uint32_t, uint32_t locale, ITypeInfo** out) {
    // The type that was found is kept, and the locale counts only until then. A search that found
    // nothing is repeated on the next call.
    if (!type_)
        type_ = registered_type(class_id_, locale);
    com_give(type_.get(), out);
    return type_ ? S_OK : E_NOTIMPL;
}

// --- Life --------------------------------------------------------------------------------------------------

Inbound::KXOLEINBOUNDAUTOMATIONOBJECT(KXOLEKORVEXSESSION& session, OB_OBJECT* instance,
                                      std::u16string class_name, const KX_GUID& class_id)
    : session_(&session), instance_(instance), class_name_(std::move(class_name)), class_id_(class_id) {}

Inbound::~KXOLEINBOUNDAUTOMATIONOBJECT() {
    COB_THIS* ctx = session_->GetContext();
    // When the context is already gone, there is nothing left through which the instance could be
    // released.
    if (!ctx || !instance_)
        return;
    KXOLE_CLIENT_CALL::run(ctx, [&] {
        // Only an object with a class name destroys its instance. Otherwise it just gives up its
        // reference. The destruction comes first, while the instance is still held.
        if (!class_name_.empty())
            ob_destroy_obinst(ctx, instance_.get());
        instance_.release(ctx);
        return S_OK;
    });
}

// It gives what the event's script returns, or else 0.
int16_t Inbound::fire(const char16_t* system_event) {
    COB_THIS* ctx = session_->GetContext();
    int16_t answer = 0;
    if (!instance_)
        return answer;
    // The event's script may release the last outside reference to this object.
    const Counted held(this);
    KXOLE_CLIENT_CALL::run(ctx, [&] {
        const RT_CALL call = {0, instance_.get(), true};
        const uint32_t slot = ob_get_event_id_from_token(ctx, ob_get_obinst_class_hndl(ctx, call.instance),
                                                         FN_SysEvtSrch(system_event));
        // An event without a valid slot isn't run, and the answer stays 0.
        if (slot < OB_NO_ID && rtRoutineExec(ctx, &call, nullptr, 0, slot, true, true) == RT_RAN) {
            const FnValue value(ctx, &rtReturnValGet(ctx)->node);
            // A boolean true becomes 1 and false 0; anything else is read as a 16-bit number. The
            // value must be read before it is freed.
            answer = value.type() == OB_BOOL ? value.as<bool>() : value.as<int16_t>();
            rtReturnValFree(ctx);
        }
        return S_OK;
    });
    return answer;
}

int32_t Inbound::Activate() {
    // What the event returns is dropped, so a script can't refuse the activation this way.
    fire(u"kxm_component_activate");
    return S_OK;
}

void Inbound::Deactivate() {
    // fire holds the object only for its own duration, but the session is needed after it.
    const Counted held(this);
    fire(u"kxm_component_deactivate");
    // Asked for again after the event, since the context may be null. The disconnection comes
    // last, so that the event's script runs before it.
    if (COB_THIS* ctx = session_->GetContext()) {
        KXOLE_CLIENT_CALL::run(ctx, [ctx] {
            rtdb_disconnect_all(ctx);
            return S_OK;
        });
    }
}

int32_t Inbound::CanBePooled() {
    // The script's answer is the result: 1 for true, and 0 for false, for no such event or for no
    // instance.
    return fire(u"kxm_component_canbepooled");
}
