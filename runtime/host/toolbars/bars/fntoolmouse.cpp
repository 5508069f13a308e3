// What the mouse does on a bar window: it lights buttons up, presses them, and takes groups away.
#include "host/menus/fnmenuitem.h"
#include "host/toolbars/bars/fntooldrag.h"
#include "host/toolbars/popups/fntoolpopups.h"
#include "numbers/fields.h"
#include "ws/ws_input.h"
#include "ws/ws_position.h"
#include "ws/ws_screen.h"

namespace {

constexpr uint32_t HOT_TIMER = 13;
constexpr uint32_t HOT_CHECK_MS = 300;

// A drop-down without a part for its arrow goes down as a whole. A button that a script holds down stays so.
void show_pressed(fn_toolbar& record, const FN_TOOLPRESS& press, bool down) {
    fn_toolitem& item = *press.item;
    const uint16_t bit = press.on_arrow && item.placed ? FN_TOOL_ARROW_DOWN : FN_TOOL_DOWN;
    const bool is_held =
        bit == FN_TOOL_DOWN && item.source && item.source->fields().flag(fields::menu::toolbaritemdown);
    // Only a state that differs is painted, so the many moves during a press do not repaint the
    // button each time.
    if (const uint16_t state = FN_ToolStateWith(item.state, bit, down || is_held); state != item.state)
        FN_ToolItemRepaint(record, item, state);
}

// One mouse message.
class Mouse {
public:
    Mouse(fn_toolbar& owner, const WsMessage& taken)
        : record(owner), message(taken), bar(taken.window), point(ws_unpack_point(taken.lparam)) {}

    void run() {
        ws_send(record.tooltip, TTM_RELAYEVENT, 0, ws_address(&message));
        // While a press is held on this bar, only moves and the release count. Hovering, further
        // presses and the context menu wait until it is over.
        if (record.press.bar == bar) {
            if (message.number == WM_MOUSEMOVE)
                move_held();
            else if (message.number == WM_LBUTTONUP)
                release();
            return;
        }
        const FN_TOOLGROUPREF group = group_at_point();
        const FN_TOOLITEMREF item = group ? FN_ToolItemHitTest(*group, point) : nullptr;
        record.current_group = group ? group->id : 0;
        switch (message.number) {
        case WM_MOUSEMOVE: return hover(item);
        case WM_LBUTTONDOWN: return press(group, item);
        case WM_LBUTTONDBLCLK: return double_click(group, item);
        case WM_RBUTTONDOWN: return FN_ToolBarContextMenu(record, message, zone_group());
        }
    }

private:
    WsPoint on_screen() const { return ws_client_to_screen(bar, point); }

    FN_TOOLGROUPREF group_at_point() const {
        for (const FN_TOOLGROUPREF& group : FN_ToolBarGroupsIn(record, bar)) {
            // A group whose items are all off the bar is passed over, even if its rectangle still
            // contains the point.
            if (group->place->dock_rect.contains(point) &&
                std::ranges::any_of(group->items, &fn_toolitem::is_on_bar))
                return group;
        }
        return nullptr;
    }

    // The free space behind a group belongs to it.
    uint16_t zone_group() const {
        uint16_t id = 0;
        for (const FN_TOOLGROUPREF& group : FN_ToolBarGroupsIn(record, bar)) {
            WsRect zone = group->place->dock_rect;
            if (FN_IsVertical(group->side()))
                zone.bottom = INT32_MAX;
            else if (FN_ToolBarIsRightToLeft(record))
                zone.left = 0;
            else
                zone.right = INT32_MAX;
            // The first group is the fallback, and a later one whose stretched zone has the point
            // replaces it. With groups at 0 to 100 and 100 to 200, a point at 300 lies in both
            // zones and goes to the second.
            if (!id || zone.contains(point))
                id = group->id;
        }
        return id;
    }

    // Scripts and notifications can remove an item or move its group, so this is asked again after
    // each step that may run them.
    bool still_shows(const fn_toolitem& item) const {
        const FN_TOOLGROUPREF group = FN_ToolGroupOfItem(record, item);
        return group && group->window == bar;
    }

    // --- With the button up --------------------------------------------------------------------------------

    // Asking whether the item is disabled runs the script of its menu, so that is done when the mouse comes.
    void hover(const FN_TOOLITEMREF& item) {
        // The item that is already hot is left alone, so its menu's script does not run on each
        // move. Without an item the code goes on, to put out the old one.
        if (item && (item == record.hot_item || ws_key_is_down(VK_LBUTTON)))
            return;
        const bool lights_up = item && !FN_ToolItemIsDisabled(record, *item);
        FN_ToolBarForgetHotItem(record);
        if (!item || !still_shows(*item))
            return;
        // A disabled item becomes the hot one as well, only without lighting up; otherwise each
        // move over it would run the script again.
        record.hot_item = item;
        ws_timer_set(bar, HOT_TIMER, HOT_CHECK_MS);
        if (lights_up)
            FN_ToolItemRepaint(record, *item, item->state | FN_TOOL_HOT);
    }

    void double_click(const FN_TOOLGROUPREF& group, const FN_TOOLITEMREF& item) {
        // Set when the first click ended on its item. The second click is then not reported as one
        // on the empty bar, even if the item has gone meanwhile. The flag is cleared either way.
        const bool consumed = std::exchange(record.click_consumed, false);
        const bool on_bars = group || !record.has(FN_TOOLBAR_PAINTER); // The rest is the painter's own.
        if (!consumed && !item && on_bars && record.has(FN_TOOLBAR_OF_TOOLS))
            FN_ToolBarNotify(record, FN_TOOLCODE::DoubleClicked, zone_group(), bar);
    }

    // --- Pressing ------------------------------------------------------------------------------------------

    void press(const FN_TOOLGROUPREF& group, const FN_TOOLITEMREF& item) {
        record.click_consumed = false;
        if (group && group->floats())
            FN_ToolGroupRaise(*group);
        // An item is pressed. Space outside the groups is only reported, under the group whose
        // zone it is in. Space inside a group starts a drag, if the user may move groups.
        if (item) {
            press_item(group, item);
        } else if (!group) {
            FN_ToolBarCloseDropDown(record);
            FN_ToolBarNotify(record, FN_TOOLCODE::DragBegun, zone_group(), bar);
        } else if (FN_ToolBarUserControl(record)) {
            FN_ToolBarCloseDropDown(record);
            FN_ToolBarDragBegin(record, group, on_screen());
        }
    }

    // The menu's scripts may have shown a box, during which the button has come up.
    void press_item(const FN_TOOLGROUPREF& group, const FN_TOOLITEMREF& item) {
        const bool enabled = !FN_ToolItemIsDisabled(record, *item);
        if (!ws_key_is_down(VK_LBUTTON) || !still_shows(*item))
            return;
        FN_TOOLPRESS press = {bar, group, item, enabled && FN_ToolItemArrowHitTest(record, *item, point)};
        // Must be read before the drop-down is closed below. A second click on the same arrow then
        // closes it without opening it again.
        const bool was_open =
            record.dropdown && record.dropdown == ws_focus() && record.dropped_item == item->serial;
        FN_ToolBarCloseDropDown(record);
        if (press.on_arrow) {
            FN_ToolBarForgetHotItem(record);
            show_pressed(record, press, true);
            if (!was_open) {
                record.dropped_item = item->serial;
                FN_ToolItemDropDown(record, group, item);
            }
        } else if (enabled && !(item->state & FN_TOOL_FACE_DISABLED) &&
                   !(item->shown().state & FN_TOOL_DISABLED)) {
            show_pressed(record, press, true);
        } else {
            // A disabled button still takes the press, but with no item, so moves change nothing
            // and the release runs no command.
            press.item = nullptr;
            ws_beep();
        }
        FN_ToolItemNotifySelected(record, *item);
        // Opening the drop-down or telling the host may have outlasted the click. Capturing the
        // mouse then would wait for a release that has already happened, so the button just comes
        // up again.
        if (ws_key_is_down(VK_LBUTTON) && still_shows(*item)) {
            ws_set_capture(bar);
            record.press = std::move(press);
        } else if (press.item) {
            show_pressed(record, press, false);
        }
    }

    // --- With the button held ------------------------------------------------------------------------------

    bool is_over(const FN_TOOLPRESS& press) const {
        // Both the item and its part must match: sliding from the arrow to the face of the same
        // button lifts it.
        return press.group->window == bar && FN_ToolItemHitTest(*press.group, point) == press.item &&
               FN_ToolItemArrowHitTest(record, *press.item, point) == press.on_arrow;
    }

    void move_held() {
        // The copy shares ownership of the drag, which therefore lives through track even if
        // record.press is emptied meanwhile.
        const FN_TOOLPRESS press = record.press;
        if (press.drag)
            press.drag->track(on_screen());
        else if (press.item)
            show_pressed(record, press, is_over(press));
    }

    void release() {
        // Emptied before the capture is released, so that a call of FN_ToolBarCancelMode during
        // the release finds no press to undo.
        const FN_TOOLPRESS press = std::exchange(record.press, {});
        FN_ToolBarForgetHotItem(record);
        ws_release_capture();
        // The group may have left this window during the drag, and then nothing is dropped or
        // reported.
        if (press.drag && press.group->window == bar) {
            press.drag->drop(record, press.group, on_screen());
            FN_ToolBarNotify(record, FN_TOOLCODE::DragEnded, press.group->id, bar);
        }
        if (press.drag)
            return;
        record.click_consumed = press.item && is_over(press);
        const bool clicked = record.click_consumed && !press.on_arrow;
        // The button comes up if it was not clicked, belongs to a group that pops up, or is a
        // colour drop-down. Other clicked buttons keep their pressed look past this point.
        if (press.item && (!clicked || press.group->state & FN_TOOLGROUP_POPS_UP ||
                           press.item->kind == FN_TOOLKIND::ColorDropDown))
            show_pressed(record, press, false);
        if (clicked)
            activate(*press.item);
        else
            FN_ToolBarNotifyMenuClosed(record); // No command will end the item's help.
    }

    void activate(const fn_toolitem& item) const {
        if (item.kind == FN_TOOLKIND::TextDropDown) {
            FN_TOOL_TEXT_NOTIFY told = {{bar, item.id, FN_TOOL_TEXT_NOTIFY::CODE}, {}, item.drop_value};
            // The copy stops one short of the array, whose zeros then end the text; longer text is
            // cut off.
            item.drop_text.copy(told.text, std::size(told.text) - 1);
            // Sent and not posted, because the structure lives only on this stack. The commands
            // below are posted and so run after this mouse message is done.
            ws_send(record.notify, WM_NOTIFY, item.id, ws_address(&told));
            return;
        }
        if (item.kind == FN_TOOLKIND::ColorDropDown) {
            // Unlike the text drop-down this one does not return, so the command with the item's
            // id follows the colour.
            FN_TOOL_COLOR_NOTIFY told = {{bar, item.id, FN_TOOL_COLOR_NOTIFY::CODE}, item.color};
            ws_send(record.notify, WM_NOTIFY, item.id, ws_address(&told));
        }
        if (item.kind == FN_TOOLKIND::DropDown) {
            ws_post(record.notify, WM_COMMAND, item.dropdown_id);
        } else if (item.source && item.source->is_cascade()) {
            const WsMessage opening = FN_ToolBarOpeningMessage(record, *item.source);
            ws_post(opening.window, opening.number, opening.wparam, opening.lparam);
        } else {
            ws_post(record.notify, WM_COMMAND, item.id);
        }
    }

    fn_toolbar& record;
    const WsMessage& message;
    const WsWindow bar;
    const WsPoint point;
};

void check_hot_item(fn_toolbar& record) {
    const FN_TOOLGROUPREF group = record.hot_item ? FN_ToolGroupOfItem(record, *record.hot_item) : nullptr;
    // Compares windows only. Moving to another item of the same bar is the business of hover.
    if (group && ws_window_at(ws_pointer_position()) != group->window)
        FN_ToolBarForgetHotItem(record);
}

} // namespace

void FN_ToolBarMouse(const WsMessage& message) {
    const FN_TOOLBARREF record = FN_ToolBarOfBar(message.window);
    if (!record)
        return;
    if (message.number == WM_TIMER)
        ws_timer_kill(message.window, HOT_TIMER);
    if (message.number == WM_TIMER || message.number == WM_MOUSELEAVE)
        check_hot_item(*record);
    else
        Mouse(*record, message).run();
}

void FN_ToolBarDragBegin(fn_toolbar& record, const FN_TOOLGROUPREF& group, WsPoint on_screen) {
    FN_ToolBarNotify(record, FN_TOOLCODE::DragBegun, group->id, group->window);
    // The host has just been told and may have taken the window or the frame away.
    if (!group->window || !record.frame)
        return;
    ws_set_capture(group->window);
    record.current_group = group->id;
    record.press = {.bar = group->window,
                    .group = group,
                    .drag = std::make_shared<FN_TOOLDRAG>(record, *group, on_screen)};
}

void FN_ToolBarCancelMode(WsWindow bar) {
    const FN_TOOLBARREF record = FN_ToolBarOfBar(bar);
    if (!record || record->press.bar != bar)
        return;
    // As in release, the press is taken out first. A drag is not dropped: the group stays where it
    // was, and the outline goes with the last reference to the drag.
    const FN_TOOLPRESS press = std::exchange(record->press, {});
    record->current_group = 0;
    // The capture may already belong to another window, which must keep it.
    if (ws_capture() == bar)
        ws_release_capture();
    if (press.item) {
        show_pressed(*record, press, false);
        FN_ToolBarNotifyMenuClosed(*record);
    }
}
