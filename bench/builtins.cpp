// Built-in functions as the call opcode runs them, on a short text and on one of a megabyte.
#include "classes/calls/obframe.h"
#include "core/context/obcontext.h"
#include "engine/calls/fncall.h"

#include <benchmark/benchmark.h>
#include <vector>

namespace {

const std::u16string LONG_TEXT = std::u16string(500000, u'あ') + u"針";
const ShrDecimal AMOUNT = shr_dec_from_double(1234567.891);

OBDATA text(const char16_t* units) {
    return ob_node(units, OB_NEW_POINTER | OB_REF_READONLY, OB_STRING);
}
OBDATA number(uint32_t value) {
    return ob_node(value, OB_NEW_LONG, OB_LONG);
}

void call(benchmark::State& state, KX_BUILTIN_FUNCTION function, std::vector<OBDATA> arguments) {
    ShrHeap* heap = shr_heap_create(0x10000);
    COB_THIS* ctx = ob_mgr_init(nullptr, heap);
    const auto count = static_cast<uint32_t>(arguments.size());
    for (auto _ : state) {
        ob_set_curr_rtinst_and_return(ctx, nullptr);
        const ArgumentScope scope(ctx, {arguments.data(), sizeof(OBDATA), count});
        function(ctx, count);
        ob_unset_curr_rtinst_and_return(ctx);
        rtReturnValFree(ctx);
    }
    ob_mgr_terminate(ctx);
    shr_heap_destroy(heap);
}

BENCHMARK_CAPTURE(call, mid_short, fnMid, {text(u"some words"), number(6), number(3)});
BENCHMARK_CAPTURE(call, mid_long_start, fnMid, {text(LONG_TEXT.c_str()), number(6), number(3)});
BENCHMARK_CAPTURE(call, mid_long_end, fnMid, {text(LONG_TEXT.c_str()), number(499999), number(3)});
BENCHMARK_CAPTURE(call, pos_long_end, fnPos, {text(LONG_TEXT.c_str()), text(u"針")});
BENCHMARK_CAPTURE(call, match, fnMatch, {text(u"order 42"), text(u"^[a-z]+ [0-9]+$")});
BENCHMARK_CAPTURE(call, string_of_long, fnString, {number(1234567)});
BENCHMARK_CAPTURE(call, string_with_mask, fnString,
                  {ob_node(&AMOUNT, OB_NEW_POINTER | OB_REF_READONLY, OB_DEC), text(u"#,##0.00")});
BENCHMARK_CAPTURE(call, long_of_text, fnLong, {text(u"1234567")});

} // namespace
