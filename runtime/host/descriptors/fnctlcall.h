// Built-in functions of live windows and controls. They are written as for fn_call (engine/calls/fncall.h),
// but their first parameter is the descriptor of the object on which they are called:
//
//     uint32_t fnTop(COB_THIS* ctx, uint32_t) {
//         return fn_call_control(ctx, [](FN_CTLDATA& list) -> int16_t { ... });
//     }
//
// The descriptor is held meanwhile. For an object that isn't open the body doesn't run, and the result is -1,
// false or empty.
#pragma once

#include "engine/calls/fncall.h"
#include "host/descriptors/fnactobj.h"

// What most of them answer.
constexpr int16_t fn_status(bool done) {
    return done ? 1 : -1;
}
constexpr int16_t FN_FAILED = fn_status(false);

template <class Result, class... Parameters>
uint32_t fn_run_control(COB_THIS* ctx, const auto& body) {
    return fn_call(ctx, [&](FnThis self, Parameters... arguments) -> FnNullable<Result> {
        if (const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, self.instance))
            return {body(*ctl, arguments...), false};
        if constexpr (std::is_signed_v<Result>)
            return {-1, !self.instance};
        else
            return {Result{}, !self.instance};
    });
}

template <class Result, class... Parameters>
uint32_t fn_call_control(COB_THIS* ctx, Result (*body)(FN_CTLDATA&, Parameters...)) {
    return fn_run_control<Result, Parameters...>(ctx, body);
}

template <class Body>
uint32_t fn_call_control(COB_THIS* ctx, const Body& body) requires std::is_class_v<Body> {
    return [&]<class Result, class... Parameters>(Result (Body::*)(FN_CTLDATA&, Parameters...) const) {
        return fn_run_control<Result, Parameters...>(ctx, body);
    }(&Body::operator());
}
