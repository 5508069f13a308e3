// Every class of the window layer in its states, in Latin and Japanese. Look at it after each change of the
// look.
//
//   gallery            shows it on the display, to be tried out
//   gallery FILE.png   writes its picture, with a list dropped and a message box open
#include "ws/controls/animation/ws_animate.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/controls/buttons/ws_static.h"
#include "ws/controls/dates/ws_calendar.h"
#include "ws/controls/dates/ws_date_picker.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/controls/lists/ws_list_box.h"
#include "ws/controls/ranges/ws_progress_bar.h"
#include "ws/controls/ranges/ws_track_bar.h"
#include "ws/controls/tabs/ws_tab.h"
#include "ws/controls/text/ws_edit_mask.h"
#include "ws/controls/tips/ws_tooltip.h"
#include "ws/controls/views/ws_list_view.h"
#include "ws/controls/views/ws_tree_view.h"
#include "ws/dialogs/ws_message_box.h"
#include "ws/ws_control.h"
#include "ws/ws_mdi.h"
#include "ws/ws_menu.h"
#include "ws/ws_screen.h"
#include "ws/ws_test_door.h"

#include <cstdio>
#include <cstdlib>

namespace {

// Opens a frame with two MDI sheets full of controls, either for use on the display or to be drawn
// into a PNG. open_gallery() registers the window classes, makes the frame, the client and the
// sheets, and lets the add functions fill them through Column, which keeps the place of the next
// control. The window procedures do what the controls leave to their parent. write_picture()
// drives the same windows through a test door, moving pointer and clock itself, and lays a message
// box over the result.
constexpr char16_t FRAME_CLASS[] = u"GalleryFrame";
constexpr char16_t SHEET_CLASS[] = u"GallerySheet";
constexpr WsSize FRAME_SIZE = {1100, 720};
constexpr uint16_t CLIENT_ID = 2000;
// Goes to the MDI client as the first id for its sheets, clear of the commands 100 and 101.
constexpr uint32_t FIRST_SHEET_ID = 200;
enum Command : uint32_t { ASK = 100, QUIT };

constexpr int32_t MARGIN = 14;
constexpr int32_t GAP = 8;
constexpr int32_t COLUMN_WIDTH = 180;
constexpr int32_t ROW = 22;

constexpr const char16_t* CITIES[] = {u"Amsterdam", u"東京", u"Lisbon", u"大阪", u"Nairobi",
                                      u"札幌",      u"Oslo", u"Quito",  u"福岡"};

// Once false it stays false, since add() joins each result with &=. It counts towards the exit
// code when a picture is written.
bool all_created = true;

void ask(WsWindow owner) {
    ws_message_box(owner, u"The order has been changed. Save it before closing?\n変更を保存しますか?",
                   u"Gallery", MB_YESNOCANCEL | MB_ICONQUESTION);
}

// A menu command has its id in the low word of wparam. Handled or not, each message goes on to the
// default frame procedure, which is given the MDI client as well.
intptr_t frame_procedure(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    if (number == WM_COMMAND && ws_low(wparam) == ASK)
        ask(window);
    if (number == WM_COMMAND && ws_low(wparam) == QUIT)
        ws_destroy_window(window);
    return ws_default_frame_proc(window, ws_child_by_id(window, CLIENT_ID), number, wparam, lparam);
}

// The one field that the parent colours.
constexpr char16_t IS_COLORED[] = u"IsColored";

// The brush is made at the first call and kept until the program ends, because it is needed for
// painting after this function has returned. Callers must not delete it.
WsBrush choose_colors(WsDc dc) {
    static const WsOwned back(ws_create_solid_brush(ws_hex_color(0x14532D)));
    ws_set_text_color(dc, ws_hex_color(0xDCFCE7));
    return back;
}

// Radio buttons leave it to their parent to check them.
intptr_t sheet_procedure(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    // A disabled radio button doesn't count, so By rail is neither checked nor cleared.
    const auto is_radio = [](WsWindow control) {
        return ws_is_enabled(control) && ws_send(control, WM_GETDLGCODE) & DLGC_RADIOBUTTON;
    };
    const auto control = static_cast<WsWindow>(lparam);
    if (number == WM_COMMAND && is_radio(control)) {
        // The enabled radio buttons of a sheet form one group, wherever they stand: the one that
        // sent the command gets 1 for checked, the others 0.
        for (const WsWindow other : ws_children(window)) {
            if (is_radio(other))
                ws_send(other, BM_SETCHECK, other == control);
        }
    }
    if (number == WM_CTLCOLOREDIT && ws_property(control, IS_COLORED))
        return choose_colors(static_cast<WsDc>(wparam));
    // A scroll bar control reports what the user wants and leaves the move to its parent. Track
    // bars send the same messages but move by themselves, so the class is checked.
    if ((number == WM_HSCROLL || number == WM_VSCROLL) && ws_is_of_class(control, WS_SCROLL_BAR_CLASS))
        ws_set_scroll_position(control, WsBar::Control, ws_scroll_target(control, WsBar::Control, wparam));
    return ws_default_sheet_proc(window, number, wparam, lparam);
}

// It puts controls one below the other.
struct Column {
    WsWindow sheet;
    int32_t left;
    int32_t width = COLUMN_WIDTH;
    int32_t top = MARGIN;

    WsWindow add(const char16_t* name, int32_t height, uint32_t style = 0, const char16_t* text = u"",
                 uint32_t ex_style = 0, void* parameter = nullptr) {
        const WsWindow control =
            ws_create_window({name, text, parameter, WS_CHILD | WS_VISIBLE | style, ex_style,
                              WsRect::at({left, top}, {width, height}), sheet});
        if (!control)
            std::fprintf(stderr, "The control at %d, %d was refused.\n", left, top);
        all_created &= control != 0;
        // Uses the height that the window really has, not the one asked for: a drop-down combo box
        // is created with room for its open list but takes up less when closed. A control 26 high
        // at 14 puts the next one at 48.
        top += ws_window_rect(control).height() + GAP;
        return control;
    }

    // Unlike add(), it has no place for an extended style, so the creation parameter is the fifth
    // argument.
    WsWindow field(const char16_t* name, int32_t height, uint32_t style = 0, const char16_t* text = u"",
                   void* parameter = nullptr) {
        return add(name, height, style, text, WS_EX_CLIENTEDGE, parameter);
    }

    void heading(const char16_t* text) {
        ws_send(add(WS_STATIC_CLASS, 15, 0, text), WM_SETFONT, ws_bold_font());
    }

    // The new column starts at the top again, whatever this one holds, so it can be taken before
    // this one is filled. From 14 with a width of 180, the next begins at 208.
    Column next(int32_t next_width = COLUMN_WIDTH) const {
        return {sheet, left + width + MARGIN, next_width};
    }
};

// The message is a parameter because list boxes and combo boxes have different ones. The list is
// returned so that calls can be nested.
WsWindow with_cities(WsWindow list, uint32_t add) {
    for (const char16_t* city : CITIES)
        ws_send(list, add, 0, ws_address(city));
    return list;
}

void add_buttons(Column& column) {
    constexpr int32_t BUTTON = 26;
    constexpr int32_t BOX = 16;
    column.heading(u"Buttons");
    column.add(WS_BUTTON_CLASS, BUTTON, BS_DEFPUSHBUTTON, u"&Default");
    column.add(WS_BUTTON_CLASS, BUTTON, BS_PUSHBUTTON, u"保存(&S)");
    ws_send(column.add(WS_BUTTON_CLASS, BUTTON, BS_PUSHBUTTON, u"Pressed"), BM_SETSTATE, true);
    column.add(WS_BUTTON_CLASS, BUTTON, WS_DISABLED, u"Disabled");
    const struct {
        uint32_t style;
        const char16_t* text;
        uint32_t check;
    } boxes[] = {
        {BS_AUTOCHECKBOX, u"&Unchecked", BST_UNCHECKED},
        {BS_AUTOCHECKBOX, u"チェック済み", BST_CHECKED},
        {BS_AUTO3STATE, u"Undecided", BST_INDETERMINATE},
        {BS_AUTOCHECKBOX | WS_DISABLED, u"Disabled", BST_CHECKED},
        {BS_AUTOCHECKBOX | BS_LEFTTEXT, u"Text on the left", BST_CHECKED},
    };
    for (const auto& box : boxes)
        ws_send(column.add(WS_BUTTON_CLASS, BOX, box.style, box.text), BM_SETCHECK, box.check);

    // The radio buttons come first, in a narrower column that starts 22 lower to leave room for
    // the caption.
    Column inside = {column.sheet, column.left + MARGIN, column.width - 2 * MARGIN, column.top + ROW};
    ws_send(inside.add(WS_BUTTON_CLASS, BOX, BS_RADIOBUTTON, u"By air"), BM_SETCHECK, BST_CHECKED);
    inside.add(WS_BUTTON_CLASS, BOX, BS_RADIOBUTTON, u"船便");
    inside.add(WS_BUTTON_CLASS, BOX, BS_RADIOBUTTON | WS_DISABLED, u"By rail");
    // Made after its contents, when their height is known: 22 + 3 * 24 + 4 = 98. It lies behind
    // the radio buttons, and WS_CLIPSIBLINGS keeps it from painting over them. Adding it moves the
    // outer column below the whole group.
    column.add(WS_BUTTON_CLASS, inside.top - column.top + GAP / 2, BS_GROUPBOX | WS_CLIPSIBLINGS,
               u"Delivery 配送");
    ws_set_property(column.field(WS_EDIT_CLASS, ROW, ES_AUTOHSCROLL, u"Own colours 色"), IS_COLORED, true);
}

void add_edits(Column& column) {
    column.heading(u"Edits");
    // Selects the word "text", from 5 up to but not including 9; ES_NOHIDESEL shows it without the
    // focus.
    ws_send(column.field(WS_EDIT_CLASS, ROW, ES_AUTOHSCROLL | ES_NOHIDESEL, u"Some text, 日本語も"),
            EM_SETSEL, 5, 9);
    column.field(WS_EDIT_CLASS, ROW, ES_PASSWORD, u"secret");
    column.field(WS_EDIT_CLASS, ROW, ES_READONLY, u"Read only");
    column.field(WS_EDIT_CLASS, ROW, WS_DISABLED, u"Disabled");
    column.field(
        WS_EDIT_CLASS, 92, ES_MULTILINE | WS_VSCROLL,
        u"A long text is broken between its "
        u"words.\r\n長い文章は、行の終わりで折り返されます。\r\n\r\none\ttwo\r\nthree\tfour\r\nThe end");
    column.heading(u"Masks");
    // The controls get these by address as their creation parameter, so they are named variables
    // that live through the calls below.
    WsEditMaskCreation code = {.mask = u"〒###-####"};
    WsEditMaskCreation amount = {
        .mask = u"¥#,###,##0", .kind = WS_MASK_NUMBER, .increment = 100, .flags = WS_MASK_SPIN};
    WsEditMaskCreation day = {.mask = u"yyyy年mm月dd日", .kind = WS_MASK_DATE, .flags = WS_MASK_CALENDAR};
    // The seven digits match the seven # places; the text leaves out the other characters of the
    // mask.
    column.field(WS_EDIT_MASK_CLASS, ROW, ES_AUTOHSCROLL, u"1000001", &code);
    column.field(WS_EDIT_MASK_CLASS, ROW, ES_AUTOHSCROLL | ES_RIGHT, u"128000", &amount);
    column.field(WS_EDIT_MASK_CLASS, ROW, ES_AUTOHSCROLL, u"2024-02-29", &day);
    column.add(WS_STATIC_CLASS, 30, SS_CENTER, u"A label, centred, that takes more than one line");
}

// The result is a combo box whose list has room to drop.
WsWindow add_lists(Column& column) {
    constexpr int32_t DROPPED = 124;
    column.heading(u"Lists");
    ws_send(with_cities(column.field(WS_LIST_BOX_CLASS, 84, WS_VSCROLL), LB_ADDSTRING), LB_SETCURSEL, 1);
    const WsWindow several = with_cities(
        column.field(WS_LIST_BOX_CLASS, 68, WS_VSCROLL | LBS_EXTENDEDSEL | LBS_SORT), LB_ADDSTRING);
    // The positions count in the sorted list. Leaving out 1 shows a selection with a gap.
    for (const int32_t item : {0, 2, 3})
        ws_send(several, LB_SETSEL, true, item);
    column.heading(u"Combo boxes");
    WsWindow last = 0;
    // The last box is the one returned and later dropped open, so an enabled drop-down style has
    // to stay at the end.
    for (const auto& [style, height] : {std::pair{CBS_SIMPLE, 74},
                                        {CBS_DROPDOWNLIST | WS_DISABLED, DROPPED},
                                        {CBS_DROPDOWNLIST, DROPPED},
                                        {CBS_DROPDOWN | CBS_AUTOHSCROLL, DROPPED}}) {
        last = with_cities(column.field(WS_COMBO_BOX_CLASS, height, style | WS_VSCROLL), CB_ADDSTRING);
        ws_send(last, CB_SETCURSEL, 2);
    }
    return last;
}

// The text type takes no const, but the messages used here only read it. A message that writes to
// its buffer must not be given one of these, as they point to literals.
WsTextBuffer lent(const char16_t* text) {
    return {const_cast<char16_t*>(text)};
}

void add_views(Column& column) {
    column.heading(u"Views");
    const WsWindow list = column.field(WS_LIST_VIEW_CLASS, 130, LVS_REPORT | LVS_SHOWSELALWAYS);
    ws_send(list, LVM_SETEXTENDEDLISTVIEWSTYLE, 0, LVS_EX_FULLROWSELECT);
    int32_t index = 0;
    for (const char16_t* title : {u"City", u"状態"}) {
        WsListColumn head = {.mask = LVCF_TEXT | LVCF_WIDTH, .width = 86, .text = lent(title)};
        ws_send(list, LVM_INSERTCOLUMN, index++, ws_address(&head));
    }
    index = 0;
    for (const char16_t* city : CITIES) {
        WsListItem item = {LVIF_TEXT | LVIF_STATE,         index,         0,
                           index == 1 ? LVIS_SELECTED : 0, LVIS_SELECTED, lent(city)};
        WsListItem state = {.mask = LVIF_TEXT,
                            .item = index,
                            .sub_item = 1,
                            .text = lent(index % 2 ? u"出荷済み" : u"Ordered")};
        // The row has to exist before the text of its second column can be set.
        ws_send(list, LVM_INSERTITEM, 0, ws_address(&item));
        ws_send(list, LVM_SETITEM, 0, ws_address(&state));
        index++;
    }

    const WsWindow tree = column.field(WS_TREE_VIEW_CLASS, 130,
                                       TVS_HASBUTTONS | TVS_HASLINES | TVS_LINESATROOT | TVS_CHECKBOXES);
    const auto insert = [&](WsTreeHandle parent, const char16_t* text) {
        WsTreeInsert item = {.parent = parent, .item = {.mask = TVIF_TEXT, .text = lent(text)}};
        return static_cast<WsTreeHandle>(ws_send(tree, TVM_INSERTITEM, 0, ws_address(&item)));
    };
    const WsTreeHandle japan = insert(TVI_ROOT, u"日本");
    insert(japan, u"東京");
    insert(insert(japan, u"北海道"), u"札幌");
    insert(insert(TVI_ROOT, u"Europe"), u"Oslo");
    // Expanded only now that it has children; 北海道 and Europe stay closed, so both states can be
    // seen.
    ws_send(tree, TVM_EXPAND, TVE_EXPAND, japan);

    const WsWindow tab = column.add(WS_TAB_CLASS, 90);
    index = 0;
    for (const char16_t* title : {u"General", u"詳細", u"Disabled"}) {
        WsTabItem item = {.mask = TCIF_TEXT | TCIF_DISABLED, .text = lent(title), .disabled = index == 2};
        ws_send(tab, TCM_INSERTITEM, index++, ws_address(&item));
    }
    ws_send(tab, TCM_SETCURSEL, 0);
}

void add_dates_and_ranges(Column& column) {
    column.heading(u"Dates");
    column.field(WS_CALENDAR_CLASS, 196);
    column.field(WS_DATE_PICKER_CLASS, ROW, DTS_LONGDATEFORMAT);
    column.field(WS_DATE_PICKER_CLASS, ROW, DTS_TIMEFORMAT);
    column.heading(u"Ranges");
    const WsWindow track = column.add(WS_TRACK_BAR_CLASS, 30, TBS_AUTOTICKS);
    ws_send(track, TBM_SETRANGE, true, ws_pack(0, 10));
    ws_send(track, TBM_SETPOS, true, 3);
    ws_send(column.add(WS_PROGRESS_BAR_CLASS, 12), PBM_SETPOS, 65);
    ws_send(column.add(WS_PROGRESS_BAR_CLASS, 12, PBS_SMOOTH), PBM_SETPOS, 40);
    ws_set_scroll_state(column.add(WS_SCROLL_BAR_CLASS, WS_SCROLL_BAR_WIDTH, SBS_HORZ), WsBar::Control,
                        {0, 100, 25, 30});
    column.add(WS_ANIMATE_CLASS, 0);
}

void add_tip(WsWindow control, const char16_t* text) {
    const WsWindow tip = ws_create_window(
        {.class_name = WS_TOOLTIP_CLASS, .style = WS_POPUP | TTS_ALWAYSTIP, .parent = control});
    // TTF_IDISHWND says that the id is a window, here the control. TTF_SUBCLASS lets the tip watch
    // the control's mouse messages without help from the parent.
    WsToolInfo tool = {TTF_IDISHWND | TTF_SUBCLASS, ws_parent(control), control, {}, text};
    ws_send(tip, TTM_ADDTOOL, 0, ws_address(&tool));
}

WsMenu menu_of(std::initializer_list<WsMenuItem> items) {
    const WsMenu menu = ws_create_menu();
    for (const WsMenuItem& item : items)
        ws_append_menu_item(menu, item);
    return menu;
}

struct Gallery {
    WsWindow frame;
    WsWindow combo;
    WsWindow with_tip;
};

Gallery open_gallery() {
    ws_register_class({.name = FRAME_CLASS, .procedure = frame_procedure});
    ws_register_class(
        {.name = SHEET_CLASS, .procedure = sheet_procedure, .brush = ws_system_brush(COLOR_BTNFACE)});
    // The same menu goes to the client and into the menu bar, so that the client can list its
    // sheets there.
    WsMdiClientCreation sheets = {ws_create_menu(), FIRST_SHEET_ID};
    const WsMenu file = menu_of({{ASK, u"&Message box..."},
                                 {.text = u"Greyed", .state = MF_GRAYED},
                                 {.text = u"チェック", .state = MF_CHECKED},
                                 {.type = MF_SEPARATOR},
                                 {QUIT, u"E&xit\tAlt+F4"}});
    const WsWindow frame = ws_create_window(
        {.class_name = FRAME_CLASS,
         .title = u"Gallery ギャラリー",
         .style = WS_OVERLAPPEDWINDOW | WS_CLIPCHILDREN,
         .rect = WsRect::of(FRAME_SIZE),
         .menu = menu_of({{0, u"&File", file}, {0, u"ウィンドウ(&W)", sheets.window_menu}})});
    const WsWindow client = ws_create_window({WS_MDI_CLIENT_CLASS,
                                              {},
                                              &sheets,
                                              WS_CHILD | WS_VISIBLE | WS_CLIPCHILDREN,
                                              0,
                                              ws_client_rect(frame),
                                              frame,
                                              CLIENT_ID});
    // An MDI client creates its sheets itself, so it is asked by message rather than through
    // ws_create_window().
    const auto first_column = [&](const char16_t* title, const WsRect& rect, int32_t width) {
        WsCreation sheet = {.class_name = SHEET_CLASS, .title = title, .style = WS_VISIBLE, .rect = rect};
        return Column{static_cast<WsWindow>(ws_send(client, WM_MDICREATE, 0, ws_address(&sheet))), MARGIN,
                      width};
    };

    Column views = first_column(u"Views, dates and ranges", {624, 10, 1082, 470}, 200);
    Column dates = views.next(208);
    add_views(views);
    add_dates_and_ranges(dates);

    // Created second, so this sheet is the active one when the gallery opens.
    Column buttons = first_column(u"Standard controls", {10, 10, 614, 470}, COLUMN_WIDTH);
    Column edits = buttons.next();
    Column lists = edits.next();
    add_buttons(buttons);
    add_edits(edits);
    const WsWindow combo = add_lists(lists);
    // The first child is the heading, so the next one is the Default button. This depends on the
    // order in add_buttons().
    const WsWindow with_tip = ws_next_sibling(ws_first_child(buttons.sheet));
    add_tip(with_tip, u"A tip ヒント");
    ws_show_window(frame, SW_SHOW);
    return {frame, combo, with_tip};
}

// Works off what is in the queue and returns when it is empty, without waiting for more.
void settle() {
    for (WsMessage message; ws_peek(&message, WsPeek::Remove);)
        ws_dispatch(message);
}

// What can't be open at the same time is taken by itself and laid over the picture.
bool write_picture(const std::string& path) {
    WsTestDoor door;
    const auto [frame, combo, with_tip] = open_gallery();
    const WsOffscreen picture(FRAME_SIZE);
    const auto take = [&](WsWindow window, WsPoint at) {
        settle();
        ws_draw_surface(picture.dc(), WsRect::at(at, ws_window_rect(window).size()), door.picture(window));
    };

    // The focus comes first because a combo box closes its list when it loses the focus.
    ws_set_focus(combo);
    door.move_pointer(ws_window_rect(with_tip).center() + WsPoint{30, 0});
    settle();
    // A tip appears after the pointer has rested for a while; the clock is moved on instead of
    // waiting.
    door.advance_clock(1000);
    settle();
    ws_send(combo, CB_SHOWDROPDOWN, true);
    settle();
    // Taken from the screen, since the open list and the tip are windows of their own and not part
    // of the frame's picture.
    ws_draw_surface(picture.dc(), WsRect::of(FRAME_SIZE), door.screen().part(WsRect::of(FRAME_SIZE)));

    // Set before ask(), which doesn't return while the box is open; at that time the box is the
    // active window.
    door.when_waiting([&] { take(ws_active_window(), {660, 545}); });
    ask(frame);
    ws_destroy_window(frame);
    return ws_write_png(picture.surface(), path);
}

} // namespace

int main(int count, char** arguments) {
    // write_picture() has to stand on the left: all_created has its final value only after the
    // controls have been made.
    if (count > 1)
        return write_picture(arguments[1]) && all_created ? EXIT_SUCCESS : EXIT_FAILURE;
    // Done before the first window is made. Without KX_DESKTOP, the DISPLAY of the environment
    // stays.
    if (const char* desktop = std::getenv("KX_DESKTOP"))
        setenv("DISPLAY", desktop, true);
    const WsWindow frame = open_gallery().frame;
    return ws_run_until([&] { return !ws_is_window(frame); }) ? EXIT_SUCCESS : EXIT_FAILURE;
}
