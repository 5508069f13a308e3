// The layer in which built-in functions are written. The types of a body's parameters say how the arguments
// are read, that of its result what is stored:
//
//     uint32_t fnLeft(COB_THIS* ctx, uint32_t) {
//         return fn_call(ctx, [](FnText text, int32_t count) { return text.substr(0, std::max(count, 0)); });
//     }
//
//   in scripts                   parameter                     result
//   byte, integer, long ...      uint8_t, int16_t, uint16_t, int32_t, uint32_t, int64_t, FnLongPtr
//   real, double, decimal        float, double, ShrDecimal
//   boolean, character           bool, char16_t
//   string                       FnText, const char16_t*       the same, std::u16string, FnNewText
//   blob                         FnBytes                       the same, std::string, FnNewBlob
//   date, time, datetime         ShrDateTime                   FnDate, FnTime, FnDateTime
//   an enumeration               any C++ enum                  one of numbers/enums.h, FnEnum<type>
//   an object                    OB_OBJECT*                    FnObject<class>
//   an array                     OB_NARRAY*                    FnNewArray<element type>
//   any                          FnValue
//   ref ...                      FnRef, FnNotNullRef
//   (the function's own object)  FnThis
//   (the context)                COB_THIS*
//   none                                                       void
//
// When an argument is null the body doesn't run, and the result is null. Two wrappers say otherwise:
//
//   std::optional<T>   an argument that some overload lacks      a result that is null when empty
//   FnNullable<T>      one that may be lacking or null           one with its null bit
//
// Arguments are lent: nothing is copied, nothing is to be freed, and all is good until the function returns
// or changes a variable. Results are copied, but for the FnNew... ones. A body raises its errors with
// rt_error and still gives a result. Overloads that differ in more than their last arguments are told apart
// by the argument count, or read step by step with FnArguments and answered with fn_return.
#pragma once

#include "engine/calls/rtargs.h"
#include "engine/errors/rterror.h"
#include "h/kxbuiltins.h"

#include <concepts>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <tuple>

// --- Types -------------------------------------------------------------------------------------------------

// An argument's text has its terminator behind it. As `const char16_t*` it isn't even measured.
using FnText = std::u16string_view;
using FnBytes = std::string_view;

enum class FnLongPtr : intptr_t {};

template <OB_VALUE_TYPE TYPE>
struct FnMoment : ShrDateTime {};
using FnDate = FnMoment<OB_DATE>;
using FnTime = FnMoment<OB_TIME>;
using FnDateTime = FnMoment<OB_DATETIME>;

template <uint16_t TYPE>
struct FnEnum {
    uint16_t value;
};
template <uint16_t CLASS>
struct FnObject {
    OB_OBJECT* instance;
};
struct FnThis {
    OB_OBJECT* instance;
};

// Blocks of the l-value sub-pool, which are taken over. None means that memory ran out: that raises 20608,
// and a text or blob is then empty.
struct FnNewText {
    char16_t* text;
};
struct FnNewBlob {
    OB_BLOB* blob;
};
template <uint16_t ELEMENT>
struct FnNewArray {
    OB_NARRAY* array;
};
FnNewText fn_new_text(COB_THIS* ctx, uint64_t length); // with its terminator, the rest to be written
FnNewText fn_join(COB_THIS* ctx, std::initializer_list<FnText> parts);
FnNewBlob fn_new_blob(COB_THIS* ctx, FnBytes bytes);
FnNewArray<OB_STRING> fn_new_texts(COB_THIS* ctx, std::span<const std::u16string> texts); // an unbounded one

template <class T>
struct FnNullable {
    T value; // of an argument that is null: 0 or empty
    bool null;
};

// The script type of a number; OB_VOID for all else.
template <class T>
constexpr OB_VALUE_TYPE FN_NUMBER_TYPE = std::same_as<T, uint8_t>      ? OB_BYTE
                                         : std::same_as<T, int16_t>    ? OB_INT
                                         : std::same_as<T, uint16_t>   ? OB_UINT
                                         : std::same_as<T, int32_t>    ? OB_LONG
                                         : std::same_as<T, uint32_t>   ? OB_ULONG
                                         : std::same_as<T, int64_t>    ? OB_LONGLONG
                                         : std::same_as<T, FnLongPtr>  ? OB_HANDLE
                                         : std::same_as<T, float>      ? OB_FLOAT
                                         : std::same_as<T, double>     ? OB_DOUBLE
                                         : std::same_as<T, ShrDecimal> ? OB_DEC
                                                                       : OB_VOID;
template <class T>
concept FnNumber = FN_NUMBER_TYPE<T>
!= OB_VOID;

// --- Values that functions give ----------------------------------------------------------------------------

// Makes a cell that owns its data out of any of the result types.
class FnOutput {
public:
    template <class T>
    FnOutput(COB_THIS* ctx, const T& value, bool null) : ctx_(ctx) {
        put(value, null);
    }

    void return_it();
    bool assign_it(OB_REFPAK* packet);

private:
    template <FnNumber T>
    void put(T number, bool null);
    void put(std::same_as<bool> auto truth, bool null) { put_cell(truth, OB_NEW_WORD, OB_BOOL, null); }
    void put(std::same_as<char16_t> auto unit, bool null) { put_cell(unit, OB_NEW_WORD, OB_CHAR, null); }
    void put(FnText text, bool null);
    void put(const char16_t* text, bool null) { put(FnText(text ? text : u""), null || !text); }
    void put(FnNewText text, bool null);
    void put(FnBytes bytes, bool null);
    void put(FnNewBlob blob, bool null);
    template <OB_VALUE_TYPE TYPE>
    void put(const FnMoment<TYPE>& moment, bool null) {
        put_moment(moment, TYPE, null);
    }
    template <uint16_t TYPE>
    void put(FnEnum<TYPE> item, bool null) {
        put_cell(item.value, OB_NEW_ENUM, TYPE, null);
    }
    template <class Enum>
    requires requires { type_id(Enum{}); }
    void put(Enum item, bool null) {
        put_cell(static_cast<uint16_t>(item), OB_NEW_ENUM, type_id(item), null);
    }
    template <uint16_t CLASS>
    void put(FnObject<CLASS> object, bool null) {
        put_cell(reinterpret_cast<uint64_t>(object.instance), OB_NEW_POINTER, CLASS, null);
    }
    template <uint16_t ELEMENT>
    void put(FnNewArray<ELEMENT> made, bool null) {
        put_block(made.array, OB_NEW_ARRAY, ELEMENT, null);
    }
    template <class T>
    void put(const std::optional<T>& value, bool null) {
        value ? put(*value, null) : put(T{}, true);
    }
    template <class T>
    void put(const FnNullable<T>& nullable, bool null) {
        put(nullable.value, null || nullable.null);
    }

    void put_cell(uint64_t value, uint16_t flags, uint16_t type, bool null);
    void put_block(void* block, uint16_t flags, uint16_t type, bool null);
    void put_moment(const ShrDateTime& moment, uint16_t type, bool null);

    COB_THIS* ctx_;
    OB_VALUE_SLOT slot_;
};

// Stores the function's result; always 1.
template <class T>
uint32_t fn_return(COB_THIS* ctx, const T& value, bool null = false) {
    FnOutput(ctx, value, null).return_it();
    return 1;
}

// --- Values that functions are given -----------------------------------------------------------------------

// A cell of any type. Read as what it isn't, or when it is null, it gives 0 or what is empty.
class FnValue {
public:
    FnValue(COB_THIS* ctx, const OBDATA* cell); // no cell is a null value

    const OBDATA& cell() const { return *cell_; }
    bool is_null() const { return cell_->is_null(); }
    uint16_t type() const { return cell_->is_array() ? uint16_t{OB_VOID} : cell_->type; }
    bool is_number() const { return ob_type_info(type()).attribute == OT_ATTR_NUMBER; }
    bool is_moment() const { return type() == OB_DATE || type() == OB_TIME || type() == OB_DATETIME; }

    // As any of the parameter types; numbers are converted.
    template <class T>
    T as() const {
        if constexpr (FnNumber<T>)
            return number<T>();
        else if constexpr (std::is_enum_v<T> || std::same_as<T, bool>)
            return static_cast<T>(is_null() ? uint16_t{0} : static_cast<uint16_t>(cell_->value));
        else if constexpr (std::same_as<T, FnText> || std::same_as<T, const char16_t*>)
            return text<T>();
        else if constexpr (std::same_as<T, char16_t>)
            return *text<const char16_t*>();
        else if constexpr (std::same_as<T, FnBytes>)
            return bytes();
        else if constexpr (std::same_as<T, ShrDateTime>)
            return moment();
        else if constexpr (std::same_as<T, OB_OBJECT*>)
            return cell_->is_object() && !is_null() ? cell_->instance : nullptr;
        else if constexpr (std::same_as<T, OB_NARRAY*>)
            return cell_->is_array() ? cell_->array : nullptr;
        else
            return *this;
    }

private:
    template <class T>
    T number() const;
    template <class T>
    T text() const;
    FnBytes bytes() const;
    ShrDateTime moment() const;

    COB_THIS* ctx_;
    const OBDATA* cell_;
};

// A variable, field or array item passed by reference. That it is null doesn't keep a body from running.
class FnRef {
public:
    FnRef(COB_THIS* ctx, OB_REFPAK* packet) : ctx_(ctx), packet_(packet) {}

    OBDATA* cell() const; // null when the variable is gone
    FnValue value() const { return {ctx_, cell()}; }
    std::span<uint8_t> blob_in_place() const; // empty unless it holds a blob
    bool is_copy() const;                     // of another session's variable, which only the next two change
    bool set_null() const;                    // false when it is refused

    // Any of the result types, converted to the variable's; false when it is refused.
    template <class T>
    bool set(const T& value, bool null = false) const {
        return FnOutput(ctx_, value, null).assign_it(packet_);
    }

private:
    COB_THIS* ctx_;
    OB_REFPAK* packet_;
};

// One that counts as a null argument while it is null, for functions that use or fill what it holds.
struct FnNotNullRef : FnRef {};

// The arguments in their order, each as one of the parameter types.
class FnArguments {
public:
    explicit FnArguments(COB_THIS* ctx) : ctx_(ctx) {}

    template <class T>
    T next() {
        return read(std::type_identity<T>());
    }
    FnValue peek() { // while there are more
        const FnValue value = next_value();
        --ctx_->args.next;
        return value;
    }
    bool has_more() const { return ctx_->args.next < ctx_->args.count; }
    bool met_null() const { return met_null_; } // among those read, but for the FnNullable ones

private:
    FnValue next_value() { return {ctx_, ot_get_next_evaled_arg(ctx_)}; }

    template <class T>
    T read(std::type_identity<T>) {
        const FnValue value = next_value();
        met_null_ |= value.is_null();
        return value.as<T>();
    }
    template <class T>
    std::optional<T> read(std::type_identity<std::optional<T>>) {
        return has_more() ? std::optional(next<T>()) : std::nullopt;
    }
    template <class T>
    FnNullable<T> read(std::type_identity<FnNullable<T>>) {
        const FnValue value = next_value();
        return {value.as<T>(), value.is_null()};
    }
    int32_t read(std::type_identity<int32_t>); // Numbers and texts are the commonest, and have a short road.
    FnText read(std::type_identity<FnText>);
    const OBDATA* next_if(uint16_t type, uint16_t flags);
    FnRef read(std::type_identity<FnRef>) { return {ctx_, ot_arg_packet(ot_get_next_lvalue_arg(ctx_))}; }
    FnNotNullRef read(std::type_identity<FnNotNullRef>) {
        const FnRef variable = next<FnRef>();
        met_null_ |= variable.value().is_null();
        return {variable};
    }
    COB_THIS* read(std::type_identity<COB_THIS*>) { return ctx_; }
    FnThis read(std::type_identity<FnThis>) { return {ctx_->curr_instance}; }

    COB_THIS* ctx_;
    bool met_null_ = false;
};

// --- Calls -------------------------------------------------------------------------------------------------

template <class Result, class... Parameters>
uint32_t fn_run(COB_THIS* ctx, const auto& body) {
    FnArguments arguments(ctx);
    const std::tuple<Parameters...> values{arguments.next<Parameters>()...}; // braces keep the order
    if constexpr (std::is_void_v<Result>) {
        if (!arguments.met_null())
            std::apply(body, values);
        ot_no_return_val(ctx);
        return 1;
    } else {
        return arguments.met_null() ? fn_return(ctx, Result{}, true)
                                    : fn_return(ctx, std::apply(body, values));
    }
}

// The body is a lambda, or when it has more than a few lines a function.
template <class Result, class... Parameters>
uint32_t fn_call(COB_THIS* ctx, Result (*body)(Parameters...)) {
    return fn_run<Result, std::remove_cvref_t<Parameters>...>(ctx, body);
}
template <class Body>
uint32_t fn_call(COB_THIS* ctx, const Body& body) requires std::is_class_v<Body> {
    return [&]<class Result, class... Parameters>(Result (Body::*)(Parameters...) const) {
        return fn_run<Result, std::remove_cvref_t<Parameters>...>(ctx, body);
    }(&Body::operator());
}

// For functions that reach outside the application: true, with 20569 raised, in a protected session.
bool fn_is_forbidden(COB_THIS* ctx, const char16_t* display_name);
uint32_t fn_call_outside(COB_THIS* ctx, const char16_t* display_name, const auto& body) {
    return fn_is_forbidden(ctx, display_name) ? 1 : fn_call(ctx, body);
}
