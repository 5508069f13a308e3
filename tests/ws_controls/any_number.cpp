// Scripts can send any message with any numbers.
#include "shr/text/shr_text.h"
#include "support/window_test.h"
#include "ws/controls/animation/ws_animate.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/controls/buttons/ws_static.h"
#include "ws/controls/dates/ws_date_picker.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/controls/lists/ws_list_box.h"
#include "ws/controls/ranges/ws_progress_bar.h"
#include "ws/controls/ranges/ws_track_bar.h"
#include "ws/controls/tabs/ws_tab.h"
#include "ws/controls/text/ws_edit.h"
#include "ws/controls/text/ws_edit_mask.h"
#include "ws/controls/tips/ws_tooltip.h"
#include "ws/controls/views/ws_list_view.h"
#include "ws/controls/views/ws_tree_view.h"
#include "ws/ws_mdi.h"

namespace {

// Sends almost all message numbers below this bound to the standard controls, with parameters that
// are often no valid index, handle or address. Each control is tried empty and then filled, since
// many messages only get far when there are items. The same window receives the whole series, so
// what one message changes is still in force for the next. Passing means that the process hasn't
// crashed and that the window still exists after its pending work.
constexpr uint32_t END_OF_MESSAGES = 5600;

// Without what creates, closes or ends a window, or asks the user for its place.
bool is_sent(uint32_t number) {
    constexpr uint32_t LEFT_OUT[] = {WM_CREATE,     WM_DESTROY,  WM_CLOSE,     WM_QUIT,
                                     WM_ENDSESSION, WM_NCCREATE, WM_NCDESTROY, WM_SYSCOMMAND};
    return !std::ranges::count(LEFT_OUT, number);
}

class AnyNumber : public WindowTest {
public:
    // Doesn't ask what kind of control it has, but sends the insertions for all of them. A control
    // heeds those that it knows and gets the others as foreign messages.
    void fill(WsWindow control) {
        for (const char16_t* text : {u"one", u"two", u"three"}) {
            const WsTextBuffer label = WsTextBuffer::to_set(text);
            const WsListColumn column = {.mask = LVCF_TEXT | LVCF_WIDTH, .width = 40, .text = label};
            const WsListItem item = {.mask = LVIF_TEXT, .text = label};
            const WsTreeInsert node = {.item = {.mask = TVIF_TEXT, .text = label}};
            const WsTabItem tab = {.mask = TCIF_TEXT, .text = label};
            ws_send(control, LVM_INSERTCOLUMN, 0, ws_address(&column));
            ws_send(control, LVM_INSERTITEM, 0, ws_address(&item));
            ws_send(control, TVM_INSERTITEM, 0, ws_address(&node));
            ws_send(control, TCM_INSERTITEM, 0, ws_address(&tab));
            // Both kinds of box take the text itself, whereas the messages above take the address
            // of a record.
            ws_send(control, LB_ADDSTRING, 0, ws_address(text));
            ws_send(control, CB_ADDSTRING, 0, ws_address(text));
            ws_set_window_text(control, text);
        }
    }
};

TEST_F(AnyNumber, IsSurvivedByEveryControl) {
    const struct {
        const char16_t* class_name;
        uint32_t style = 0;
    } controls[] = {
        {PLAIN_CLASS},
        {WS_ANIMATE_CLASS},
        {WS_BUTTON_CLASS},
        {WS_STATIC_CLASS},
        {WS_CALENDAR_CLASS, MCS_DAYSTATE | MCS_MULTISELECT},
        {WS_DATE_PICKER_CLASS},
        {WS_LIST_BOX_CLASS, LBS_NOTIFY},
        {WS_LIST_BOX_CLASS, LBS_EXTENDEDSEL | LBS_SORT | WS_VSCROLL},
        {WS_LIST_BOX_CLASS, LBS_MULTIPLESEL},
        {WS_COMBO_BOX_CLASS, CBS_DROPDOWNLIST},
        {WS_COMBO_BOX_CLASS, CBS_DROPDOWN},
        {WS_COMBO_BOX_CLASS, CBS_SIMPLE},
        {WS_EDIT_CLASS},
        {WS_EDIT_CLASS, ES_MULTILINE | WS_VSCROLL | WS_HSCROLL},
        {WS_EDIT_MASK_CLASS},
        {WS_LIST_VIEW_CLASS, LVS_REPORT},
        {WS_LIST_VIEW_CLASS, LVS_EDITLABELS},
        {WS_TREE_VIEW_CLASS, TVS_EDITLABELS | TVS_HASBUTTONS},
        {WS_TAB_CLASS},
        {WS_TRACK_BAR_CLASS, TBS_AUTOTICKS},
        {WS_PROGRESS_BAR_CLASS},
        {WS_SCROLL_BAR_CLASS},
        {WS_TOOLTIP_CLASS},
        {WS_MDI_CLIENT_CLASS},
    };
    // As an index, these are the first few, one far too large and -1, which turns into the largest
    // value when unsigned. As an address, none of them leads to a record.
    const std::pair<uintptr_t, intptr_t> parameters[] = {
        {0, 1}, {0, 5}, {0, 12345}, {0, -1}, {1, 0}, {5, 0}, {12345, 0}, {-1, 0}, {1, 1}, {5, 5}, {-1, -1}};
    for (const auto& [class_name, style] : controls) {
        for (const bool filled : {false, true}) {
            // Each round gets a fresh control, so that an empty one never carries items over from
            // the one before.
            const WsWindow control = add(class_name, {10, 10, 200, 100}, style);
            if (filled)
                fill(control);
            // With eight numbers left out, 5591 remain, each with eleven pairs, which makes 61501
            // sends to one control.
            for (uint32_t number = 1; number < END_OF_MESSAGES; ++number) {
                for (const auto& [wparam, lparam] : parameters)
                    is_sent(number) && ws_send(control, number, wparam, lparam);
            }
            // Posted messages and painting wait until here, so damage that shows only in them
            // still counts against this control.
            settle();
            // Names the class and whether it was filled, as the loop alone wouldn't tell which
            // control had ended.
            EXPECT_TRUE(ws_is_window(control)) << shr_to_utf8(class_name) << (filled ? ", filled" : "");
            ws_destroy_window(control);
        }
    }
}

} // namespace
