// Run-time errors. Raising one leaves an exception pending in the context and returns; the caller cleans up
// and returns its own failure, and the interpreter finds the exception.
//
// Exceptions are instances of system classes. Until those can be made, the context's `raised_error` and
// `raised_text` stand for the pending one: whoever deals with the error sets `raised_error` back to 0.
#pragma once

#include "kx_context.h"
#include "kx_errors.h"
#include "kx_export.h"
#include "shr/shr_format.h"

#include <span>

// 1, or 0 when nothing was raised because the run is ending.
KX_API uint32_t rt_error(COB_THIS* ctx, uint32_t id);
uint32_t rt_raise(COB_THIS* ctx, uint32_t id, std::span<const ShrValue> values);
template <class... Values>
uint32_t _rt_formatted_error(COB_THIS* ctx, uint32_t id, Values... values) {
    const ShrValue list[] = {ShrValue(values)...};
    return rt_raise(ctx, id, list);
}

KX_API char16_t* rt_load_message(COB_THIS* ctx, uint32_t id, ShrSubpool subpool); // the caller's
void rt_hit_level_0(COB_THIS* ctx); // the work due when calls have returned; runs scripts and the collector
