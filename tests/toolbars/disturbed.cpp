// A user who works the mouse at random, while scripts change menus and close sheets under it.
#include "host/descriptors/fnactobj.h"
#include "host/run/fnpump.h"
#include "host/toolbars/fntool.h"
#include "host/windows/fnwindow.h"
#include "support/source_library.h"
#include "ws/ws_position.h"
#include "ws/ws_test_door.h"

#include <random>

namespace {

// The handlers pass the menu whose first item f_disturb may change: m_file passes itself, m_one
// passes m_file, and m_two passes the cascade m_list.
constexpr char MENU[] = R"(global type m_bar from menu
end type
type m_file from menu within m_bar
string text = "File"
end type
event clicked; f_disturb(this); end event
type m_one from menu within m_file
string toolbaritemname = "New!"
string toolbaritemtext = "One"
end type
event clicked; f_disturb(parent); end event
event selected; f_disturb(parent); end event
type m_list from menucascade within m_file
boolean dropdown = true
end type
type m_two from menu within m_list
string toolbaritemname = "Open!"
end type
event selected; f_disturb(parent); end event
type m_three from menu within m_file
string toolbaritemname = "Help!"
integer toolbaritembarindex = 2
end type
)";

// Turns without a case do nothing. Turn 42 has remainder 1 and closes a sheet again. As 41 is odd,
// the toolbar number alternates between rounds: turn 13 picks toolbar 2, turn 54 toolbar 1.
constexpr char DISTURB[] = R"(global type f_disturb from function_object
end type
global subroutine f_disturb (menu cascade);
window sheet
m_bar other
sheet = w_frame.GetActiveSheet()
w_frame.turns++
choose case Mod(w_frame.turns, 41)
case 1, 2
    if IsValid(sheet) then Close(sheet)
case 5, 15, 25
    if not IsValid(sheet) then OpenSheet(sheet, "w_sheet", w_frame)
case 7, 17
    w_frame.ChangeMenu(other)
case 9, 19
    if IsValid(sheet) then sheet.ChangeMenu(other)
case 11, 21
    cascade.item[1].toolbaritembarindex = 1 + Mod(w_frame.turns, 3)
case 13, 23, 33
    w_frame.SetToolbar(1 + Mod(w_frame.turns, 2), true, alignattop!)
case 30
    w_frame.toolbarvisible = false
    w_frame.toolbarvisible = true
end choose
end subroutine
)";

// The open event has to set the global w_frame before f_disturb can count turns in it. A move at
// turn 10 has remainder 3 and starts turn 11, whose remainder 4 keeps a further move from starting
// another.
constexpr char FRAME[] = R"(global type w_frame from window
windowtype windowtype = mdihelp!
integer width = 900
integer height = 800
string menuname = "m_bar"
end type
type variables
long turns
end variables
event open; w_frame = this; end event
event toolbarmoved; if Mod(turns, 7) = 3 and IsValid(menuid) then f_disturb(menuid.item[1])
end event
)";

using Disturbed = SourceLibrary;

TEST_F(Disturbed, BarsStayWhole) {
    WsTestDoor door;
    start_application();
    compile({{u"m_bar.men", MENU},
             {u"f_disturb.fun", DISTURB},
             {u"w_frame.win", FRAME},
             {u"w_sheet.win", "global type w_sheet from window\nstring menuname = \"m_bar\"\nend type\n"}});
    const RootHolder instance = ob_create_obinst(ctx, key(u"w_frame"));
    ASSERT_TRUE(FN_WindowOpen(ctx, instance.get(), 0));
    const WsWindow frame = FN_ActObjFromInstance(ctx, instance.get())->hwnd;
    const FN_TOOLBARREF record = FN_ToolBarFromWindow(frame);

    // The fixed seed repeats the same run, so a step number in a failure can be found again.
    std::mt19937 random(20);
    bool held = false;
    for (int step = 0; step < 10000; step++) {
        // Most moves aim at a group.
        const FN_TOOLGROUPREF group = record->groups[random() % record->groups.size()];
        // With a window, seven draws in eight pick the group's docked area; a group without one
        // falls back to the frame.
        const WsRect area = group->window && random() % 8
                                ? ws_map_rect(group->window, 0, group->place->dock_rect)
                                : ws_client_screen_rect(frame);
        if (random() % 3 == 0) {
            door.forget_click();
            // Toggling held makes presses and releases alternate, with moves between them that
            // become drags.
            door.button(WsButton::Left, held = !held);
        } else if (const WsRect inside = area.intersected(ws_client_screen_rect(frame)); !inside.empty()) {
            const int32_t x = random() % inside.width();
            door.move_pointer(inside.origin() + WsPoint{x, static_cast<int32_t>(random() % inside.height())});
        }
        // The queue is emptied first, so the checks see the bars after the scripts have run.
        for (WsMessage message; ws_peek(&message, WsPeek::Remove);)
            FN_DeliverMessage(ctx, message);
        ASSERT_FALSE(ctx->pending_exception) << step;
        // A group has a window exactly when it is active and visible, whatever was closed or
        // replaced during the step.
        for (const FN_TOOLGROUPREF& each : record->groups)
            ASSERT_EQ(ws_is_window(each->window), each->active && each->place->visible) << step;
    }
    // The first user field is turns. Without this count the test could pass with hardly any script
    // run.
    EXPECT_GT(ob_get_long_field(ctx, instance.get(), ob_get_first_user_field(ctx, instance.get())), 1000);
    FN_DestroyAllWindows(ctx);
    EXPECT_TRUE(record->groups.empty());
}

} // namespace
