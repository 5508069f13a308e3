#include "engine/calls/fncall.h"

#include "classes/queries/obvarinfo.h"
#include "core/context/obowned.h"

// The compiler has instructions for the bounds; these two serve calls that are resolved at run time.
template <int32_t OB_ARRAY_INFO::Dimension::*BOUND>
static int32_t bound_of(COB_THIS* ctx, FnNotNullRef array, std::optional<int16_t> dimension) {
    const PoolPtr<OB_ARRAY_INFO> info = ob_own(ctx, ob_get_array_info(ctx, &array.value().cell()));
    const auto index = static_cast<uint32_t>(dimension.value_or(1) - 1);
    return info && index < info->dimensions ? info->bounds()[index].*BOUND : -1;
}

uint32_t fnLowerBound(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, bound_of<&OB_ARRAY_INFO::Dimension::lower>);
}

uint32_t fnUpperBound(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, bound_of<&OB_ARRAY_INFO::Dimension::upper>);
}
