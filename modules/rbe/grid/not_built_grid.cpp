/*
 * Weak definitions of the grid's view and operations, with which a program links that has no grid:
 * the linker prefers a strong definition of the same function where there is one. Here make_grid
 * gives no view, operations without a result do nothing, and the others answer null or hand
 * RB_FAILED to the notice.
 */
#include "kx_trace.h"
#include "rbe/rbe_operations.h"

namespace rbe {

[[gnu::weak]] std::unique_ptr<View> make_grid(Object&) {
    KX_NOT_BUILT_SILENT("the grid");
    return nullptr;
}

[[gnu::weak]] void op::set_style(Object&, uint32_t) {}
[[gnu::weak]] void op::set_transparency(Object&, int32_t) {}
[[gnu::weak]] void op::band_at_pointer(Object&, RbPointerText*) {}
[[gnu::weak]] void op::item_at_pointer(Object&, RbPointerText*) {}
[[gnu::weak]] OB_OBJECT* op::at_point(Object&, int32_t, int32_t, int32_t*) {
    return nullptr;
}

// The comma comes only with further types, so `expand_all` takes the object alone and
// `expand_level` also an int32_t.
#define NOT_BUILT(name, ...)                                                                                 \
    [[gnu::weak]] int32_t op::name(Object& object __VA_OPT__(, ) __VA_ARGS__) {                              \
        return KX_NOT_BUILT(object.ctx, #name, RB_FAILED);                                                   \
    }
NOT_BUILT(crosstab_dialog)
NOT_BUILT(set_detail_height, int32_t, int32_t, int32_t)
NOT_BUILT(set_row_indicator, uintptr_t, uint32_t)
NOT_BUILT(expand, int32_t, int32_t)
NOT_BUILT(collapse, int32_t, int32_t)
NOT_BUILT(expand_all)
NOT_BUILT(collapse_all)
NOT_BUILT(expand_children, int32_t, int32_t)
NOT_BUILT(collapse_children, int32_t, int32_t)
NOT_BUILT(expand_level, int32_t)
NOT_BUILT(collapse_level, int32_t)
NOT_BUILT(is_expanded, int32_t, int32_t, bool*)
NOT_BUILT(select_tree_node, int32_t, int32_t, bool)

} // namespace rbe
