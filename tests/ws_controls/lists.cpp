/*
 * Fills list boxes, combo boxes and a folder list, works them by messages, keys, mouse and wheel,
 * and checks selection, order, drawing and notifications. Most tests start from one shared set of
 * six unsorted words, and the expected indexes follow from their order or from sorting them. The
 * fixture's field names the window that its helpers read, so it must be filled before they are
 * used. As reading the notifications empties them, each check covers only what came since the last
 * one.
 */
#include "support/window_test.h"
#include "support/working_folder.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/controls/lists/ws_directory_list.h"
#include "ws/controls/lists/ws_list_box.h"

#include <fstream>

namespace {

class Lists : public WindowTest {
public:
    using Items = std::vector<int32_t>;

    // Without a sorting style the indexes are pear 0, Apple 1, plum 2, fig 3, apricot 4, lime 5.
    // An earlier list is not destroyed and stays at the same place. Pending work is settled before
    // the notifications are dropped, so none of it reaches the test.
    WsWindow filled(std::u16string_view class_name, uint32_t style, int32_t height = 66) {
        list = add(class_name, {10, 10, 160, 10 + height}, style);
        for (const char16_t* text : {u"pear", u"Apple", u"plum", u"fig", u"apricot", u"lime"})
            ws_send(list, class_name == WS_LIST_BOX_CLASS ? uint32_t{LB_ADDSTRING} : CB_ADDSTRING, 0,
                    ws_address(text));
        ws_set_focus(list);
        settle();
        notifications();
        return list;
    }

    // Clicks the middle of the item's rectangle, so the item has to be scrolled into view.
    void click_item(WsWindow window, int32_t item, WsModifiers with = {}) {
        WsRect rect;
        ws_send(window, LB_GETITEMRECT, item, ws_address(&rect));
        click(window, rect.center(), with);
    }

    // Has room for the six items of filled and shrinks to the count returned. It needs a list with
    // multiple selection, as others answer LB_ERR.
    Items selected() const {
        Items items(6);
        items.resize(ws_send(list, LB_GETSELITEMS, items.size(), ws_address(std::span(items))));
        return items;
    }

    // Reads until the index is past the end, which answers LB_ERR. Each text has to fit into 40
    // units with its terminator.
    std::u16string all_texts() const {
        std::u16string all;
        char16_t text[40];
        for (int32_t item = 0; ws_send(list, LB_GETTEXT, item, ws_address(std::span(text))) != LB_ERR; item++)
            all.append(text).append(u" ");
        return all;
    }

    WsWindow list = 0;
};

TEST_F(Lists, SortsFindsAndRefusesWrongIndexes) {
    filled(WS_LIST_BOX_CLASS, LBS_SORT | WS_VSCROLL);
    EXPECT_EQ(all_texts(), u"Apple apricot fig lime pear plum ");
    // The search starts after item 1, wraps round and ignores case, so it finds Apple at 0 and not
    // apricot at 1.
    EXPECT_EQ(ws_send(list, LB_FINDSTRING, 1, ws_address(u"AP")), 0);
    EXPECT_EQ(ws_send(list, LB_SELECTSTRING, -1, ws_address(u"pl")), 5);
    EXPECT_EQ(ws_send(list, LB_GETTOPINDEX), 2);
    // The new word is sorted in at 3, and the selected plum moves from 5 to 6 with its selection.
    EXPECT_EQ(ws_send(list, LB_ADDSTRING, 0, ws_address(u"grape")), 3);
    EXPECT_EQ(ws_send(list, LB_GETCURSEL), 6);
    // With seven items, 7 would still be a place to insert at, so 8 is wrong for all of these
    // messages.
    for (const uint32_t message : {LB_INSERTSTRING, LB_DELETESTRING, LB_SETCURSEL, LB_GETSEL, LB_GETTEXTLEN,
                                   LB_SETTOPINDEX, LB_SETITEMDATA})
        EXPECT_EQ(ws_send(list, message, 8), LB_ERR) << message;
    EXPECT_EQ(notifications(), Codes{});

    EXPECT_TRUE(ws_style(list) & WS_VSCROLL);
    ws_send(list, LB_RESETCONTENT);
    EXPECT_FALSE(ws_style(list) & WS_VSCROLL);
}

TEST_F(Lists, KeysAndClicksSelect) {
    filled(WS_LIST_BOX_CLASS, LBS_NOTIFY);
    press(VK_DOWN);
    // The letters are searched for together: pl finds plum at 2, whereas an l by itself would find
    // lime at 5.
    type(u"pl");
    EXPECT_EQ(ws_send(list, LB_GETCURSEL), 2);
    notifications();
    double_click(list, {20, 20});
    EXPECT_EQ(notifications(), (Codes{LBN_SELCHANGE, LBN_DBLCLK}));

    filled(WS_LIST_BOX_CLASS, LBS_EXTENDEDSEL, 200);
    // The first list still covers the same place and would get the clicks.
    ws_bring_to_top(list);
    click_item(list, 1);
    click_item(list, 3, SHIFT);
    click_item(list, 2, CTRL);
    EXPECT_EQ(selected(), (Items{1, 3}));

    filled(WS_LIST_BOX_CLASS, LBS_MULTIPLESEL);
    press(VK_SPACE);
    press(VK_END);
    press(VK_SPACE);
    // Items 0 and 5 are selected. Deleting 2 moves the latter to 4, and its selection must move
    // along.
    ws_send(list, LB_DELETESTRING, 2);
    EXPECT_EQ(selected(), (Items{0, 4}));
}

TEST_F(Lists, TheOwnerOfAComboBoxDrawsAndHearsOfEveryItem) {
    std::vector<uintptr_t> drawn;
    int deleted = 0;
    handler = [&](const WsMessage& message) -> std::optional<intptr_t> {
        deleted += message.number == WM_DELETEITEM;
        // The number is tested before the record is used, because other messages carry something
        // else there.
        if (const auto* item = ws_record<WsDrawItem>(message.lparam);
            message.number == WM_DRAWITEM && item->source == list)
            drawn.push_back(item->data);
        return std::nullopt;
    };
    filled(WS_COMBO_BOX_CLASS, CBS_DROPDOWNLIST | CBS_OWNERDRAWFIXED | CBS_HASSTRINGS);
    ws_send(list, CB_SETITEMDATA, 1, 77);
    ws_send(list, CB_SETCURSEL, 1);
    settle();
    EXPECT_EQ(drawn.back(), 77u);
    ws_destroy_window(list);
    EXPECT_EQ(deleted, 6);
    // The handler refers to local variables, so it must not outlive them.
    handler = nullptr;
}

TEST_F(Lists, ChoosingInADroppedList) {
    // The height of 100 includes the dropped list; closed, the box stays under 30.
    filled(WS_COMBO_BOX_CLASS, CBS_DROPDOWN | WS_VSCROLL | WS_BORDER, 100);
    const WsComboParts parts = *ws_combo_parts(list);
    EXPECT_LT(ws_window_rect(list).height(), 30);
    EXPECT_EQ(ws_focus(), parts.edit);
    EXPECT_EQ(ws_combo_of_list(parts.list), list);

    click(list, parts.button.center());
    EXPECT_TRUE(ws_is_visible(parts.list));
    EXPECT_LE(ws_window_rect(parts.list).bottom, ws_window_rect(list).top + 100);
    click_item(parts.list, 2);
    EXPECT_EQ(notifications(), (Codes{CBN_DROPDOWN, CBN_SELENDOK, CBN_CLOSEUP, CBN_SELCHANGE}));
    EXPECT_EQ(ws_window_text(list), u"plum");
    EXPECT_EQ(ws_focus(), parts.edit);

    press(VK_F4);
    const intptr_t top = ws_send(parts.list, LB_GETTOPINDEX);
    // Eight pixels right of the client area is the scroll bar's upper arrow. It scrolls by one
    // line and must not close the list.
    click(parts.list, {ws_client_rect(parts.list).right + 8, 8});
    EXPECT_EQ(ws_send(parts.list, LB_GETTOPINDEX), top - 1);
    EXPECT_TRUE(ws_is_visible(parts.list));
    click(form(), {300, 250});
    EXPECT_EQ(notifications(), (Codes{CBN_DROPDOWN, CBN_SELENDCANCEL, CBN_CLOSEUP}));
    type(u"x");
    EXPECT_EQ(notifications(), (Codes{CBN_EDITUPDATE, CBN_EDITCHANGE}));
    EXPECT_EQ(ws_send(list, CB_GETCURSEL), CB_ERR);

    // The text matches Apple at 1. Down arrives there, Up at pear above it.
    ws_set_window_text(list, u"ap");
    press(VK_DOWN);
    EXPECT_EQ(ws_window_text(list), u"Apple");
    ws_set_window_text(list, u"ap");
    press(VK_UP);
    EXPECT_EQ(ws_window_text(list), u"pear");
}

TEST_F(Lists, KeysWorkADropDownList) {
    filled(WS_COMBO_BOX_CLASS, CBS_DROPDOWNLIST | CBS_SORT, 200);
    EXPECT_EQ(ws_send(list, CB_GETEDITSEL), CB_ERR);
    // Sorted, l finds lime at 3, and Up goes to fig at 2.
    type(u"l");
    press(VK_UP);
    EXPECT_EQ(ws_window_text(list), u"fig");
    press(VK_DOWN, ALT);
    EXPECT_TRUE(ws_send(list, CB_GETDROPPEDSTATE));
    press(VK_END);
    press(VK_RETURN);
    EXPECT_FALSE(ws_send(list, CB_GETDROPPEDSTATE));
    EXPECT_EQ(ws_window_text(list), u"plum");
    notifications();
    // Clearing the selection answers CB_ERR although it works.
    EXPECT_EQ(ws_send(list, CB_SETCURSEL, -1), CB_ERR);
    EXPECT_EQ(ws_window_text(list), u"");
    EXPECT_EQ(notifications(), Codes{});
}

TEST_F(Lists, TheWheelAndADragSelect) {
    const WsWindow combo = add(WS_COMBO_BOX_CLASS, {10, 10, 110, 130}, CBS_DROPDOWNLIST);
    for (const char16_t* text : {u"a", u"b", u"c", u"d"})
        ws_send(combo, CB_ADDSTRING, 0, ws_address(text));
    // Without the focus the wheel changes nothing. With it, the notches go from no selection to 0,
    // 1 and back to 0.
    wheel(combo, -1);
    EXPECT_EQ(ws_send(combo, CB_GETCURSEL), CB_ERR);
    ws_set_focus(combo);
    wheel(combo, -1);
    wheel(combo, -1);
    wheel(combo, 1);
    EXPECT_EQ(ws_send(combo, CB_GETCURSEL), 0);

    const WsWindow list = add(WS_LIST_BOX_CLASS, {130, 10, 230, 130}, LBS_EXTENDEDSEL | LBS_NOTIFY);
    for (const char16_t* text : {u"a", u"b", u"c", u"d"})
        ws_send(list, LB_ADDSTRING, 0, ws_address(text));
    const int32_t height = ws_send(list, LB_GETITEMHEIGHT);
    notifications();
    // The drag runs from item 1 to item 3, so three are selected and item 0 is not.
    drag(list, {5, height + 2}, {5, 3 * height + 2});
    EXPECT_EQ(ws_send(list, LB_GETSELCOUNT), 3);
    EXPECT_FALSE(ws_send(list, LB_GETSEL, 0));
    EXPECT_EQ(notifications().back(), LBN_SELCHANGE);
}

TEST_F(Lists, ShowsAFolder) {
    const WorkingFolder folder;
    std::filesystem::create_directories("top/sub");
    for (const char* name : {"top/b.TXT", "top/a.txt", "top/plain", "top/.hidden.txt"})
        std::ofstream{name};
    filled(WS_LIST_BOX_CLASS, LBS_SORT);
    const WsWindow label = add(u"static", {});
    // Folder and pattern match whatever their case. The hidden file is left out, and the pattern
    // does not limit the folders.
    std::u16string spec = u"t:\\TOP\\*.txt";
    ASSERT_TRUE(shr_dirlist_fill_list(form(), spec, ws_window_id(list), ws_window_id(label), DDL_DIRECTORY));
    EXPECT_EQ(all_texts(), u"a.txt b.TXT [..] [sub] ");
    EXPECT_TRUE(ws_window_text(label).ends_with(u"/top"));
    ws_send(list, LB_SETCURSEL, 3);
    EXPECT_EQ(ws_directory_choice(list)->name, u"sub\\");

    spec = u"nowhere\\*";
    EXPECT_FALSE(shr_dirlist_fill_list(form(), spec, ws_window_id(list), 0, 0));
    // A name without a dot matches too. It is found without naming its folder, so the first call
    // has made top the current one and the failed call has not changed that.
    spec = u"p*.*";
    ASSERT_TRUE(shr_dirlist_fill_list(form(), spec, ws_window_id(list), 0, DDL_DRIVES));
    EXPECT_EQ(all_texts(), u"plain [-c-] [-t-] ");
    ws_send(list, LB_SETCURSEL, 0);
    EXPECT_EQ(ws_directory_choice(list)->name, u"plain.");
}

} // namespace
