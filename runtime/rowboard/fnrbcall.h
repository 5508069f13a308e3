// How the script functions of Rowboards, DataStores and child Rowboards are written. When the instance or an
// argument is null, so is the result; without an engine object it is the function's default; and else the
// engine is asked.
//
// Where the script's arguments are those of a position, a function is one line:
//
//     return fn_rb_forward<int16_t>(ctx, rbpos::delete_row, fn_rb_neg);
//
// Any other has a body as for fn_call, which gets the engine object first:
//
//     return fn_rb_call(ctx, false, [](RbHandle object, int32_t row) { return fn_rb(..., object, row) > 0;
//     });
//
// In both an RbColumn is given by number or by name, so other integers are int32_t. An argument that the
// script leaves out is 0.
#pragma once

#include "engine/calls/fncall.h"
#include "numbers/enums.h"
#include "rbe/rbe.h"
#include "rowboard/fnrowboard.h"

KX_API RbFunctions* FN_RowboardFunctions(RbInterface interface); // null until the engine is loaded

template <class Position, class... Arguments>
auto fn_rb(Position, Arguments... arguments) {
    return Position::call(FN_RowboardFunctions(Position::interface), arguments...);
}

// Makes it what FN_RowboardEngineObject finds.
void FN_RowboardSetEngineObject(COB_THIS* ctx, OB_OBJECT* instance, RbHandle object);

// --- What a script gets of the engine's answer -------------------------------------------------------------

using FN_RB_MAPPING = int32_t (*)(int32_t answer);

constexpr int32_t fn_rb_as_is(int32_t answer) {
    return answer;
}
constexpr int32_t fn_rb_sign(int32_t answer) {
    return answer < 0 ? -1 : 1;
}
constexpr int32_t fn_rb_neg(int32_t answer) {
    return answer < 0 ? -1 : answer;
}
constexpr int32_t fn_rb_done(RbStatus status) {
    return status == RB_DONE ? 1 : -1;
}

// A text that the engine first measures and then writes with `fetch(buffer, size)`. It is empty when the
// length or the answer is negative.
template <class Fetch>
FnNewText fn_rb_text(COB_THIS* ctx, int32_t length, Fetch fetch) {
    const FnNewText made = fn_new_text(ctx, std::max(length, 0));
    if (made.text && length > 0 && fetch(made.text, static_cast<uint32_t>(length) + 1) < 0)
        made.text[0] = 0;
    return made;
}

// The same where both positions take the same arguments, and the second then the buffer.
template <class Measure, class Fetch, class... Arguments>
FnNewText fn_rb_text(COB_THIS* ctx, Measure measure, Fetch fetch, RbHandle object, Arguments... arguments) {
    return fn_rb_text(ctx, fn_rb(measure, object, arguments...), [&](char16_t* text, uint32_t size) {
        return fn_rb(fetch, object, arguments..., text, size);
    });
}

inline FnText fn_rb_lent(const char16_t* text) {
    return text ? text : u"";
}

// --- Arguments ---------------------------------------------------------------------------------------------

// Nothing for a null, without an object, and for an unknown name, which also raises its error.
std::optional<RbColumn> FN_RowboardColumnArg(COB_THIS* ctx, RbHandle object, FnValue argument);

inline RbEncoding fn_rb_encoding(std::optional<enums::encoding> encoding) {
    switch (encoding.value_or(enums::encoding::encodingansi)) {
    case enums::encoding::encodingutf16le: return RbEncoding::Utf16Le;
    case enums::encoding::encodingutf8: return RbEncoding::Utf8;
    case enums::encoding::encodingutf16be: return RbEncoding::Utf16Be;
    default: return RbEncoding::Ansi;
    }
}

class FnRbArguments {
public:
    explicit FnRbArguments(COB_THIS* ctx)
        : object(FN_RowboardEngineObject(ctx, ctx->curr_instance)), ctx_(ctx), arguments_(ctx),
          failed_(!ctx->curr_instance) {}

    const RbHandle object;

    template <class T>
    T next() {
        if constexpr (std::is_scalar_v<T> && !std::same_as<T, COB_THIS*>) {
            if (!has_more())
                return T{};
        }
        if constexpr (std::same_as<T, RbColumn>) {
            const auto column = FN_RowboardColumnArg(ctx_, object, arguments_.next<FnValue>());
            failed_ |= !column;
            return column.value_or(0);
        } else {
            return arguments_.next<T>();
        }
    }
    FnValue peek() { return arguments_.peek(); }
    bool has_more() const { return arguments_.has_more(); }
    bool met_null() const { return failed_ || arguments_.met_null(); }

private:
    COB_THIS* ctx_;
    FnArguments arguments_;
    bool failed_;
};

// --- Calls -------------------------------------------------------------------------------------------------

template <class Result, class... Parameters>
uint32_t fn_rb_run(COB_THIS* ctx, const Result& without_object, const auto& body) {
    FnRbArguments arguments(ctx);
    const std::tuple<RbHandle, Parameters...> values{arguments.object, arguments.next<Parameters>()...};
    if (arguments.object && !arguments.met_null())
        return fn_return(ctx, std::apply(body, values));
    if constexpr (std::same_as<Result, FnNewText>)
        return fn_return(ctx, u"", arguments.met_null());
    else
        return fn_return(ctx, without_object, arguments.met_null());
}

// A text's default, FnNewText{}, is the empty text.
template <class Result, class... Parameters>
uint32_t fn_rb_call(COB_THIS* ctx, std::type_identity_t<Result> without_object,
                    Result (*body)(RbHandle, Parameters...)) {
    return fn_rb_run<Result, std::remove_cvref_t<Parameters>...>(ctx, without_object, body);
}
template <class Default, class Body>
uint32_t fn_rb_call(COB_THIS* ctx, Default without_object, const Body& body) requires std::is_class_v<Body> {
    return [&]<class Result, class... Parameters>(Result (Body::*)(RbHandle, Parameters...) const) {
        return fn_rb_run<Result, std::remove_cvref_t<Parameters>...>(ctx, Result(without_object), body);
    }(&Body::operator());
}

// The result is an integer or a long.
template <class Result, RbInterface INTERFACE, uint32_t NUMBER, class... Parameters>
uint32_t fn_rb_forward(COB_THIS* ctx,
                       RbPosition<INTERFACE, NUMBER, RbSubject::Object, int32_t(Parameters...)> position,
                       FN_RB_MAPPING mapping, Result without_object = -1) {
    return fn_rb_run<Result, Parameters...>(ctx, without_object, [&](RbHandle object, Parameters... values) {
        return static_cast<Result>(mapping(fn_rb(position, object, values...)));
    });
}

// A whole function of that kind, as a line of a table.
#define FN_RB_FORWARD(function, Result, position, mapping, without_object)                                   \
    uint32_t function(COB_THIS* ctx, uint32_t) {                                                             \
        return fn_rb_forward<Result>(ctx, rbpos::position, fn_rb_##mapping, without_object);                 \
    }

// --- Protected sessions ------------------------------------------------------------------------------------

constexpr uint32_t FN_RB_NO_OUTPUT = 0x04; // Bits of `service_flags`: this one bars databases and printing.
constexpr uint32_t FN_RB_NO_PRINT_CANCEL = 0x40;

// As fn_is_forbidden, for those bits alone.
inline bool fn_rb_is_forbidden(COB_THIS* ctx, uint32_t bits, const char16_t* display_name) {
    return ctx->service_flags & bits && fn_is_forbidden(ctx, display_name);
}

// --- Retrieval arguments -----------------------------------------------------------------------------------

// Nothing for an array of ANY whose items differ in type. The pipeline takes its arguments this way too.
std::optional<RbArgument> FN_RowboardArgument(COB_THIS* ctx, FnValue value);
