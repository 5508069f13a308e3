// The script functions that ask for and set the places of a window's bars. Scripts count bars, rows and
// offsets from 1.
#include "host/descriptors/fnctlcall.h"
#include "host/toolbars/scripts/fntoolowners.h"

namespace {

// Only frames that have no docking, and their sheets, answer questions.
FN_TOOLGROUPREF FN_ToolBarGetInfo(FN_CTLDATA& window, int16_t bar) {
    // A window without such a record, or of another kind, gives null, and the functions that ask
    // then return the status for false without touching the script's variables.
    const FN_WNDINFO* info = FN_WindowInfo(window);
    const bool answers = info && (info->kind == FN_WNDKIND::Frame || info->kind == FN_WNDKIND::Sheet);
    return answers ? FN_ToolBarOfSlot(window, bar - 1).group : nullptr;
}

int16_t get_toolbar(FN_CTLDATA& window, int16_t bar, FnRef visible, std::optional<FnRef> alignment,
                    std::optional<FnRef> title) {
    const FN_TOOLGROUPREF group = FN_ToolBarGetInfo(window, bar);
    if (!group)
        return fn_status(false);
    // The place is copied, so all the values come from one moment, whatever the setting of the
    // script's variables does to the group.
    const fn_toolgroupinfo place = *group->place;
    visible.set(place.visible);
    // The alignment and the title are set only if the script gave variables for them.
    if (alignment)
        alignment->set(static_cast<enums::toolbaralignment>(place.side));
    if (title)
        title->set(FnText(place.caption));
    return fn_status(true);
}

int16_t get_fixed_position(FN_CTLDATA& window, int16_t bar, FnRef row, FnRef offset) {
    const FN_TOOLGROUPREF group = FN_ToolBarGetInfo(window, bar);
    if (!group)
        return fn_status(false);
    const fn_toolgroupinfo place = *group->place;
    // Rows and offsets are kept from 0, so the first row, 0, is reported as 1.
    row.set<int16_t>(place.row + 1);
    offset.set<int16_t>(place.offset + 1);
    return fn_status(true);
}

int16_t get_floating_position(FN_CTLDATA& window, int16_t bar, FnRef x, FnRef y, FnRef width, FnRef height) {
    const FN_TOOLGROUPREF group = FN_ToolBarGetInfo(window, bar);
    if (!group)
        return fn_status(false);
    // The rectangle has edges, but scripts get a position and a size, each as a 16-bit integer.
    const WsRect units = FN_ToolBarGetFloatPos(*group);
    x.set<int16_t>(units.left);
    y.set<int16_t>(units.top);
    width.set<int16_t>(units.width());
    height.set<int16_t>(units.height());
    return fn_status(true);
}

int16_t set_toolbar(FN_CTLDATA& window, int16_t bar, bool visible, std::optional<FN_TOOLSIDE> side,
                    std::optional<FnText> title) {
    // The functions that set do not go through FN_ToolBarGetInfo, so they are not limited to its
    // two kinds of window. What counts is that the slot has a group.
    const auto [record, group] = FN_ToolBarOfSlot(window, bar - 1);
    if (!group)
        return fn_status(false);
    const std::u16string caption(title.value_or(u"")); // The events below may change the variable.
    // The visibility is always set, but the side and the caption only if they are given. The group
    // is named by its id in each step.
    FN_ToolGroupShow(*record, group->id, visible);
    if (side)
        FN_ToolGroupMove(*record, group->id, *side);
    if (title)
        FN_ToolGroupSetCaption(*record, group->id, caption);
    // Storing comes last, so that it sees the outcome of all the steps above.
    FN_ToolBarStorePlacement(*record, *group);
    return fn_status(true);
}

int16_t set_fixed_position(FN_CTLDATA& window, int16_t bar, int16_t row, int16_t offset, bool insert) {
    const auto [record, group] = FN_ToolBarOfSlot(window, bar - 1);
    // Row 1 and offset 1 become 0 and 0. A missing group changes nothing and gives the status for
    // false.
    if (group)
        FN_ToolGroupSetRow(*record, group->id, row - 1, offset - 1, insert);
    return fn_status(group != nullptr);
}

int16_t set_floating_position(FN_CTLDATA& window, int16_t bar, int16_t x, int16_t y, int16_t width,
                              int16_t height) {
    const auto [record, group] = FN_ToolBarOfSlot(window, bar - 1);
    if (!group)
        return fn_status(false);
    // The script's position and size become edges: 10, 20, 300, 40 gives a right edge of 310 and a
    // bottom edge of 60.
    FN_ToolBarSetFloatPos(*record, group->id, WsRect::at({x, y}, {width, height}));
    FN_ToolBarStorePlacement(*record, *group);
    return fn_status(true);
}

} // namespace

// The six entry points differ only in the function they hand over, and each returns what
// fn_call_control returns.
uint32_t fnGetToolbar(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, get_toolbar);
}

uint32_t fnGetToolbarFixedPos(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, get_fixed_position);
}

uint32_t fnGetToolbarFloatPos(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, get_floating_position);
}

uint32_t fnSetToolbar(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, set_toolbar);
}

uint32_t fnSetToolbarFixedPos(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, set_fixed_position);
}

uint32_t fnSetToolbarFloatPos(COB_THIS* ctx, uint32_t) {
    return fn_call_control(ctx, set_floating_position);
}
