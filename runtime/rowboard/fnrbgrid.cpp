// The script functions for how rows are shown: what lies under the pointer, heights, the mark of the current
// row, and groups that fold.
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnclassdata.h"
#include "host/descriptors/fnunits.h"
#include "rowboard/fnrbcall.h"

namespace {

// The window of the instance whose function is being called.
WsWindow own_window(COB_THIS* ctx) {
    return FN_RBGetHandle(ctx, ctx->curr_instance);
}

// These questions go to the engine by window, not by object, so the handle is left unused.
template <class Position>
uint32_t at_pointer(COB_THIS* ctx, Position position) {
    return fn_rb_call(ctx, std::u16string(), [&](RbHandle) {
        // Zeroed first, so that the result is an empty text if the engine writes nothing.
        RbPointerText text = {};
        fn_rb(position, own_window(ctx), &text);
        return std::u16string(text.data());
    });
}

// A control without a picture gives none.
uintptr_t indicator_of(COB_THIS* ctx, FnValue given) {
    // A value that isn't an object is passed as a number cut to 16 bits, so 65537 would arrive as
    // 1.
    if (!given.cell().is_object())
        return static_cast<uint16_t>(given.cell().value);
    const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, given.as<OB_OBJECT*>());
    const std::optional<WsPicture>* image = ctl ? &ctl->state<FN_PICTURE_STATE>().image : nullptr;
    // This is the address of the picture inside the control's state, not a copy, so it holds only
    // as long as the control keeps that picture.
    return image && *image ? reinterpret_cast<uintptr_t>(&**image) : 0;
}

} // namespace

// clang-format off
FN_RB_FORWARD(fnrbSetDetailHeight,     int16_t, set_detail_height, sign,  -1)
FN_RB_FORWARD(fnrbExpand,              int32_t, expand,            as_is, -1)
FN_RB_FORWARD(fnrbCollapse,            int32_t, collapse,          as_is, -1)
FN_RB_FORWARD(fnrbExpandAll,           int32_t, expand_all,        as_is, -1)
FN_RB_FORWARD(fnrbCollapseAll,         int32_t, collapse_all,      as_is, -1)
FN_RB_FORWARD(fnrbExpandAllChildren,   int32_t, expand_children,   as_is, -1)
FN_RB_FORWARD(fnrbCollapseAllChildren, int32_t, collapse_children, as_is, -1)
FN_RB_FORWARD(fnrbExpandLevel,         int32_t, expand_level,      as_is, -1)
FN_RB_FORWARD(fnrbCollapseLevel,       int32_t, collapse_level,    as_is, -1)
FN_RB_FORWARD(fnrbSelectTreeNode,      int32_t, select_tree_node,  as_is, -1)
// clang-format on

uint32_t fnrbIsExpanded(COB_THIS* ctx, uint32_t) {
    return fn_rb_call(ctx, false, [](RbHandle object, int32_t row, int32_t level) {
        // The engine answers through this variable and its status is ignored, so a call that
        // writes nothing counts as not expanded.
        bool expanded = false;
        fn_rb(rbpos::is_expanded, object, row, level, &expanded);
        return expanded;
    });
}

uint32_t fnrbGetBandAtPointer(COB_THIS* ctx, uint32_t) {
    return at_pointer(ctx, rbpos::band_at_pointer);
}

uint32_t fnrbGetObjectAtPointer(COB_THIS* ctx, uint32_t) {
    return at_pointer(ctx, rbpos::item_at_pointer);
}

uint32_t fnrbCrosstabDialog(COB_THIS* ctx, uint32_t) {
    return fn_rb_call(ctx, -1, [&](RbHandle) -> int16_t {
        // Only an answer above 0 is a success; 0 becomes -1 like the negative ones.
        return fn_rb(rbpos::crosstab_dialog, own_window(ctx)) > 0 ? 1 : -1;
    });
}

// The argument count is needed because the values of x and y can't tell offsets left out from
// offsets of 0.
uint32_t fnSetRowFocusIndicator(COB_THIS* ctx, uint32_t count) {
    return fn_rb_call(ctx, -1, [&](RbHandle object, FnValue indicator, int32_t x, int32_t y) -> int16_t {
        // With the indicator alone, RB_NO_OFFSETS is sent. Otherwise x and y are turned into
        // pixels, each by the scale of its own direction, and packed into one number.
        const uint32_t offsets = count < 2 ? RB_NO_OFFSETS : ws_pack(fn_pixels_across(x), fn_pixels_down(y));
        // Without a window the result is -1, and neither the picture nor the engine is asked.
        return own_window(ctx) ? fn_rb_sign(fn_rb(rbpos::set_row_indicator, object,
                                                  indicator_of(ctx, indicator), offsets))
                               : -1;
    });
}
