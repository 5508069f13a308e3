// The views, tabs, ranges and dates in their states. With `KX_PICTURES` set, the page is written there.
#include "views_test.h"

namespace {

// Makes one square for each of three colors on a clear ground. The margin is an eighth of the
// side: 4 pixels at 32, which leaves a square of 24, and 2 at 16, which leaves 12.
WsOwned images(int32_t side) {
    WsOwned list(ws_create_image_list({side, side}));
    for (const uint32_t color : {0xF59E0B, 0x10B981, 0x8B5CF6}) {
        WsSurface image({side, side}, WS_CLEAR_PIXEL);
        image.fill(image.bounds().inset(side / 8), ws_pixel(ws_hex_color(color)));
        ws_image_list_add(list, image);
    }
    return list;
}

// Lays the controls out on one form, saves a single picture of them all, and then holds what each
// child prints against what it shows.
TEST_F(ViewsTest, GalleryPrintsAsItShows) {
    ws_move_window(form(), {10, 10, 1110, 790});
    const WsOwned large = images(32);
    const WsOwned small = images(16);
    const Texts names = {u"Invoices",  u"見積書",   u"Quarterly report of sales",
                         u"Customers", u"在庫一覧", u"Orders",
                         u"Notes",     u"Archive"};
    for (const uint32_t view : {LVS_ICON, LVS_SMALLICON, LVS_LIST, LVS_REPORT}) {
        // The value of the view style serves as the column: LVS_ICON is 0, LVS_REPORT 1,
        // LVS_SMALLICON 2 and LVS_LIST 3. The views thus stand at x = 10, 280, 550 and 820, with
        // the report second although it is made last.
        const WsWindow list = list_view(WsRect::at({10 + int32_t(view) * 270, 10}, {260, 160}),
                                        view | LVS_SHOWSELALWAYS, names);
        ws_send(list, LVM_SETIMAGELIST, LVSIL_NORMAL, large);
        ws_send(list, LVM_SETIMAGELIST, LVSIL_SMALL, small);
        // State 3 joins LVIS_FOCUSED and LVIS_SELECTED. Item 2 is the longest name, so its
        // selected look is drawn in all four views.
        tell(list, LVM_SETITEMSTATE, 2, WsListItem{.state = 3, .state_mask = 3});
        if (view != LVS_REPORT)
            continue;
        ws_send(list, LVM_SETEXTENDEDLISTVIEWSTYLE, 0,
                LVS_EX_CHECKBOXES | LVS_EX_GRIDLINES | LVS_EX_FULLROWSELECT);
        // The mask 9 is LVIF_TEXT with LVIF_STATE. Column 1 gets its text, and the state images
        // alternate between 1 for even items and 2 for odd ones.
        for (int32_t item = 0; item < 8; ++item)
            tell(list, LVM_SETITEM, 0,
                 WsListItem{9, item, 1, ws_state_image_bits(1 + item % 2), WS_STATE_IMAGE_MASK,
                            WsTextBuffer::to_set(u"1,280")});
        ws_set_focus(list);
    }
    for (int32_t x = 10; const uint32_t style : {TVS_HASLINES, TVS_CHECKBOXES | TVS_FULLROWSELECT}) {
        const WsWindow tree =
            add(WS_TREE_VIEW_CLASS, WsRect::at({x, 180}, {200, 200}),
                style | TVS_HASBUTTONS | TVS_LINESATROOT | TVS_SHOWSELALWAYS, {}, WS_EX_CLIENTEDGE);
        ws_send(tree, TVM_SETIMAGELIST, TVSIL_NORMAL, small);
        const WsTreeHandle top = tree_item(tree, TVI_ROOT, u"Company");
        const WsTreeHandle sales = tree_item(tree, top, u"営業部", 0, 1);
        tree_item(tree, sales, u"North", 0, 2);
        // The inner call adds "South" and returns its handle, which becomes the caret.
        ws_send(tree, TVM_SELECTITEM, TVGN_CARET, tree_item(tree, sales, u"South", 0, 2));
        tree_item(tree, tree_item(tree, top, u"Research", 0, 1), u"Laboratory");
        tell(tree, TVM_SETITEM, 0,
             WsTreeItem{TVIF_STATE, tree_item(tree, TVI_ROOT, u"Partners"), TVIS_BOLD, TVIS_BOLD});
        x += 210;
    }
    for (const auto& [rect, style] :
         {std::pair{WsRect{430, 180, 650, 380}, MCS_WEEKNUMBERS}, {{660, 180, 1080, 380}, MCS_NOTODAY}}) {
        const WsWindow calendar = add(WS_CALENDAR_CLASS, rect, style | MCS_MULTISELECT | WS_BORDER);
        // Bit n - 1 stands for day n, so 0x4002 makes the 2nd and the 15th bold. The first entry
        // is for the month whose last days lead into the first full one. The number of months
        // comes from the calendar itself and must not exceed the four entries here.
        const WsDayState bold[] = {0, 0x4002, 0, 0};
        // The third number is the day of the week, left at 0; the date is 22 May 2024. Fixing it
        // keeps the picture the same on whatever day the test runs.
        tell(calendar, MCM_SETTODAY, 0, WsSystemTime{2024, 5, 0, 22});
        tell(calendar, MCM_SETSELRANGE, 0, WsTimeRange{{2024, 5, 0, 7}, {2024, 5, 0, 9}});
        tell(calendar, MCM_SETDAYSTATE, ws_send(calendar, MCM_GETMONTHRANGE, GMR_DAYSTATE), bold);
    }
    for (int32_t x = 10;
         const uint32_t style :
         {TCS_BOLD_SELECTION, TCS_MULTILINE, TCS_ON_LEFT | TCS_MULTILINE,
          TCS_ON_RIGHT | TCS_PERPENDICULAR_TEXT | TCS_FORCELABELLEFT, TCS_ON_TOP_AND_BOTTOM}) {
        const WsWindow tab = tab_control(WsRect::at({x, 390}, {205, 170}), style,
                                         {u"General", u"詳細", u"Options", u"Locked", u"About"});
        ws_send(tab, TCM_SETIMAGELIST, 0, small);
        tell(tab, TCM_SETITEM, 0, WsTabItem{.mask = TCIF_IMAGE, .image = 1});
        // Tab 3 is "Locked", shown disabled, while tab 1 is the current one.
        tell(tab, TCM_SETITEM, 3, WsTabItem{.mask = TCIF_DISABLED, .disabled = true});
        ws_send(tab, TCM_SETCURSEL, 1);
        x += 216;
    }
    for (int32_t y = 575; const uint32_t style : {0u, TBS_BOTH, TBS_NOTICKS | WS_DISABLED, TBS_VERT}) {
        // The vertical bar has a place of its own beside the others and takes no part in the steps
        // of `y`.
        const WsWindow track = add(
            WS_TRACK_BAR_CLASS, style == TBS_VERT ? WsRect{230, 575, 262, 720} : WsRect{10, y, 210, y + 32},
            style | TBS_AUTOTICKS);
        ws_send(track, TBM_SETTICFREQ, 10);
        ws_send(track, TBM_SETPOS, true, 40);
        y += 45;
    }
    for (const auto& [rect, style] : {std::pair{WsRect{290, 580, 490, 596}, PBS_SMOOTH},
                                      {{290, 620, 490, 636}, 0},
                                      {{510, 575, 526, 720}, PBS_VERTICAL | PBS_SMOOTH}})
        ws_send(add(WS_PROGRESS_BAR_CLASS, rect, style), PBM_SETPOS, 60);
    // `std::exchange` hands out the present `y` and moves it on, which puts the pickers at 575,
    // 611, 647 and 683. WS_DISABLED alone leaves the format at the short date.
    for (int32_t y = 575;
         const uint32_t style : {DTS_SHORTDATEFORMAT, DTS_LONGDATEFORMAT, DTS_TIMEFORMAT, WS_DISABLED})
        add(WS_DATE_PICKER_CLASS, WsRect::at({560, std::exchange(y, y + 36)}, {170, 24}), style, {},
            WS_EX_CLIENTEDGE);
    ws_send(add(WS_ANIMATE_CLASS, {760, 575, 800, 615}, ACS_CENTER), ACM_OPEN);

    save_picture("views", ws_window_rect(form()));
    for (const WsWindow control : ws_children(form())) {
        // The pixels on screen have to be taken first. With redrawing then switched off, the
        // control must still print itself completely, and the two surfaces must agree in every
        // pixel.
        const WsSurface on_screen = shown(control);
        ws_send(control, WM_SETREDRAW, false);
        EXPECT_TRUE(printed(control) == on_screen) << "control " << ws_window_id(control);
    }
}

} // namespace
