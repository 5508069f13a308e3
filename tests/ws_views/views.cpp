/*
 * Works the list view, tree, tab, bars, calendar, date picker and animation with messages, mouse
 * and keys, and checks their state, their notifications and at times their pixels. Two fixtures
 * hold a filled list and a filled tree; the other tests put their controls on the form themselves.
 * `on` answers a notification in the parent's place, whereas `notifications` hands over the codes
 * gathered since it was last called, so some tests call it just to start from nothing. Several
 * tests destroy or change a control from inside its own notification, where it must neither tell
 * twice nor go on with what is gone.
 */
#include "support/working_folder.h"
#include "views_test.h"
#include "ws/controls/lists/ws_list_box.h"

#include <fstream>
#include <set>
#include <tuple>

namespace {

constexpr WsRect PLACE = {10, 10, 310, 230};
// Unsorted on purpose, with "apple" and "Apricot" differing in case, so that a search for "ap" has
// two matches. Item numbers in the tests rely on this order.
const ViewsTest::Texts FRUIT = {u"pear", u"apple", u"fig", u"Apricot"};

// A report with two columns whose items carry their index plus one as data: "pear" has 1 and
// "Apricot" 4. The tests use the data to recognize items after their indexes have changed.
struct ListView : ViewsTest {
    WsWindow list = list_view(PLACE, LVS_REPORT | LVS_EDITLABELS, FRUIT);

    // Measured from the corner of the item, not from its center, so that the point falls on the
    // text in the first column.
    WsPoint on_item(int32_t item) { return rect_of(list, LVM_GETITEMRECT, item).origin() + WsPoint{15, 8}; }
    // The buffer starts zeroed, so an item without text gives an empty string. Up to 39 characters
    // fit before the terminator.
    std::u16string label(int32_t item) {
        char16_t buffer[40] = {};
        tell(list, LVM_GETITEMTEXT, item, WsListItem{.text = {buffer, 40}});
        return buffer;
    }
    // The search begins behind the given item, so -1 lets item 0 take part. A negative answer ends
    // it.
    Codes selected() {
        Codes items;
        for (intptr_t item = -1; (item = ws_send(list, LVM_GETNEXTITEM, item, LVNI_SELECTED)) >= 0;)
            items.push_back(item);
        return items;
    }
};

// The first click and the one with Shift select 1 to 3, and the one with Ctrl takes 2 out again.
TEST_F(ListView, IsSelectedByMouseKeysAndBand) {
    click(list, on_item(1));
    click(list, on_item(3), SHIFT);
    click(list, on_item(2), CTRL);
    EXPECT_EQ(selected(), (Codes{1, 3}));
    // A typed letter goes to the item that begins with it and drops the former selection.
    type(u"p");
    EXPECT_EQ(selected(), Codes{0});
    // The drag starts on the free ground below the last row, so it draws a band, which reaches up
    // over items 3 and 2.
    drag(list, {250, 180}, on_item(2));
    EXPECT_EQ(selected(), (Codes{2, 3}));
    // Answering 1 forbids the change. End would otherwise leave item 3 alone selected.
    on<WsListNotify>(LVN_ITEMCHANGING, [](auto&) { return 1; });
    press(VK_END);
    EXPECT_EQ(selected(), (Codes{2, 3}));
}

TEST_F(ListView, EditsALabel) {
    // Answering 1 accepts the new text; it would be dropped without that.
    on<WsListItemNotify>(LVN_ENDLABELEDIT, [](auto&) { return 1; });
    click(list, on_item(1));
    click(list, on_item(1));
    // The second click, on an item already selected, asks for the editor. It opens only when the
    // time for a double click has run out, hence the wait before typing.
    wait(WS_DOUBLE_CLICK_MS);
    type(u"林檎");
    save_picture("editing", ws_window_rect(form()));
    press(VK_RETURN);
    EXPECT_EQ(label(1), u"林檎");
    ASSERT_TRUE(ws_send(list, LVM_EDITLABEL, 0));
    type(u"x");
    // Escape discards "x", and the focus must return to the list as the editor goes away.
    press(VK_ESCAPE);
    EXPECT_EQ(label(0), u"pear");
    EXPECT_EQ(ws_focus(), list);
}

// Mirroring turns the horizontal axis around, so the point told, the hit test and the place of the
// editor must all use the same client coordinates.
TEST_F(ListView, EditorsStayWithTheirItemsAlsoInAMirroredView) {
    ws_set_ex_style(list, ws_ex_style(list) | WS_EX_LAYOUTRTL);
    WsListHit hit;
    on<WsListNotify>(NM_CLICK, [&](auto& told) {
        hit.point = told.point;
        return tell(list, LVM_HITTEST, 0, hit);
    });
    click(list, on_item(2));
    EXPECT_EQ(hit.item, 2);
    EXPECT_EQ(hit.point, ws_screen_to_client(list, ws_message_position()));

    const WsWindow edit = ws_send(list, LVM_EDITLABEL, 2);
    // Computed anew at each use, because the row moves when an item above it is deleted.
    const auto label_place = [&](int32_t item) {
        return on_item(item) + ws_client_screen_rect(list).origin();
    };
    EXPECT_TRUE(ws_window_rect(edit).contains(label_place(2)));
    ws_send(list, LVM_DELETEITEM, 0);
    settle();
    // Item 2 has become item 1, and its editor has to move up with it.
    EXPECT_TRUE(ws_window_rect(edit).contains(label_place(1)));
}

TEST_F(ListView, FindsTextsThatTheParentKeeps) {
    // From here on the list holds no text for item 2 and must ask the parent, also while it
    // searches.
    tell(list, LVM_SETITEMTEXT, 2, WsListItem{.text = {LPSTR_TEXTCALLBACK}});
    on<WsListItemNotify>(LVN_GETDISPINFO, [](auto& asked) {
        // The item is recognized by its data, 3, which belongs to index 2.
        return asked.item.text.receive(asked.item.data == 3 ? u"kiwi" : u"");
    });
    EXPECT_EQ(tell(list, LVM_FINDITEM, -1, WsListFind{LVFI_STRING, u"KIWI"}), 2);
    // The search starts behind item 1, so "apple" itself is passed over and "Apricot" is found,
    // whatever its case.
    EXPECT_EQ(tell(list, LVM_FINDITEM, 1, WsListFind{LVFI_PARTIAL, u"ap"}), 3);
    EXPECT_EQ(tell(list, LVM_FINDITEM, 3, WsListFind{LVFI_PARTIAL, u"ap"}), -1);
    // Nothing follows item 3, which gave -1 above; with LVFI_WRAP the search goes on from the top
    // and meets "apple".
    EXPECT_EQ(tell(list, LVM_FINDITEM, 3, WsListFind{LVFI_PARTIAL | LVFI_WRAP, u"ap"}), 1);
}

TEST_F(ListView, SortsWithSelectionAndPositions) {
    click(list, on_item(0));
    // Clearing the type bits leaves LVS_ICON, the view in which an item has a position of its own.
    ws_set_style(list, ws_style(list) & ~LVS_TYPEMASK);
    ws_send(list, LVM_SETITEMPOSITION, 0, ws_pack({100, 120}));
    // Puts larger data first. For a = 1 and b = 4 the result is 3, so 4 goes ahead; the other way
    // round the unsigned difference wraps, and the cast makes it -3.
    const WsItemCompare falling = [](uintptr_t a, uintptr_t b, uintptr_t) {
        return int32_t(b - a);
    };
    ASSERT_TRUE(tell(list, LVM_SORTITEMS, 0, WsListSort{falling}));
    // "pear" has the smallest data and ends last. Its selection and its position must travel with
    // it and not stay with index 0.
    EXPECT_EQ(label(3), u"pear");
    EXPECT_EQ(selected(), Codes{3});
    EXPECT_EQ(rect_of(list, LVM_GETITEMRECT, 3).origin(), (WsPoint{100, 120}));
    // Piles the items nearly on top of each other, a pixel apart, so that only LVM_ARRANGE can
    // bring them side by side.
    for (int32_t item = 0; item < 4; ++item)
        ws_send(list, LVM_SETITEMPOSITION, item, ws_pack({item, item}));
    ws_send(list, LVM_ARRANGE);
    EXPECT_EQ(ws_send(list, LVM_GETNEXTITEM, 0, LVNI_TORIGHT), 1);
    EXPECT_EQ(rect_of(list, LVM_GETITEMRECT, 1).left, rect_of(list, LVM_GETITEMRECT, 0).right);

    // Deletes an item of the very list that is being sorted. The sort has to report failure, and
    // just one deletion may take effect: 3 of the 4 items remain.
    const WsItemCompare wrecking = [](uintptr_t, uintptr_t, uintptr_t view) {
        return int32_t(ws_send(view, LVM_DELETEITEM, 0));
    };
    EXPECT_FALSE(tell(list, LVM_SORTITEMS, 0, WsListSort{wrecking, list}));
    EXPECT_EQ(ws_send(list, LVM_GETITEMCOUNT), 3);
}

TEST_F(ListView, TellsOfEachItemOnceWhenDestroyedInsideADeletion) {
    Codes gone;
    on<WsListNotify>(LVN_DELETEITEM, [&](auto& told) {
        gone.push_back(told.data);
        // This runs for each deletion told, so the list is asked to go again while it is already
        // going. Item 2 by its data is told first, the remaining ones follow from the last to the
        // first, and none appears twice.
        return ws_destroy_window(list);
    });
    ws_send(list, LVM_DELETEITEM, 1);
    EXPECT_EQ(gone, (Codes{2, 4, 3, 1}));
}

TEST_F(ListView, HeaderIsClickedAndSized) {
    const WsWindow header = ws_send(list, LVM_GETHEADER);
    // Empties the record, so that the next check sees only what the click on the header causes.
    notifications();
    click(header, {160, 8});
    EXPECT_EQ(notifications(), Codes{LVN_COLUMNCLICK});
    // The border of the first column lies at 130; pulling it to 90 makes the column 90 wide.
    drag(header, {130, 8}, {90, 8});
    EXPECT_EQ(ws_send(list, LVM_GETCOLUMNWIDTH, 0), 90);
    // The columns are 0 and 1, so asking for 2 must fail.
    EXPECT_FALSE(tell(list, LVM_GETCOLUMN, 2, WsListColumn{LVCF_SUBITEM}));
}

TEST_F(ListView, ColumnsAreFittedMovedAndScrolled) {
    const WsWindow header = ws_send(list, LVM_GETHEADER);
    // A double click on the border fits the column to its contents, which are narrower than 130.
    double_click(header, {130, 8});
    const int32_t fitted = ws_send(list, LVM_GETCOLUMNWIDTH, 0);
    EXPECT_LT(fitted, 130);
    ws_send(list, LVM_SETEXTENDEDLISTVIEWSTYLE, 0, LVS_EX_HEADERDRAGDROP);
    // Takes hold of column 1, 20 pixels past the border, and drops it in front of column 0. From
    // then on the place in the header and the number of the column differ.
    drag(header, {fitted + 20, 8}, {10, 8});
    click(header, {10, 8});
    int32_t clicked = -1;
    // The comma stores the number and still answers 0.
    on<WsListNotify>(LVN_COLUMNCLICK, [&](auto& told) { return clicked = told.sub_item, 0; });
    click(header, {10, 8});
    // The notification names the column by its number, 1, although it now stands first.
    EXPECT_EQ(clicked, 1);

    // Makes the row wider than the view, so that the header has to scroll with it. At the far
    // right its left end still shows the wide column 1, and column 0 comes into sight only at its
    // right end.
    ws_send(list, LVM_SETCOLUMNWIDTH, 1, 1000);
    settle();
    ws_send(list, WM_HSCROLL, SB_BOTTOM);
    click(header, {10, 8});
    EXPECT_EQ(clicked, 1);
    click(header, {ws_client_rect(header).right - 20, 8});
    EXPECT_EQ(clicked, 0);
    ws_set_focus(list);
    press('A', CTRL);
    EXPECT_EQ(ws_send(list, LVM_GETSELECTEDCOUNT), ws_send(list, LVM_GETITEMCOUNT));
}

// Two roots, "top" and "other", where "top" holds "child" and that holds "leaf". The data runs
// from 1 to 4 in the order of creation. Members are initialized in order, so a parent has to be
// declared above its children.
struct TreeView : ViewsTest {
    WsWindow tree = add(WS_TREE_VIEW_CLASS, PLACE, TVS_HASBUTTONS | TVS_LINESATROOT | TVS_EDITLABELS);
    WsTreeHandle top = tree_item(tree, TVI_ROOT, u"top", 1);
    WsTreeHandle child = tree_item(tree, top, u"child", 2);
    WsTreeHandle leaf = tree_item(tree, child, u"leaf", 3);
    WsTreeHandle other = tree_item(tree, TVI_ROOT, u"other", 4);

    WsTreeHandle caret() { return ws_send(tree, TVM_GETNEXTITEM, TVGN_CARET); }
};

TEST_F(TreeView, TellsACallerOnlyOfTheFirstExpansion) {
    // All three actions succeed, yet the parent hears of the first expansion alone. The second one
    // finds the item already expanded once before.
    for (const uint32_t action : {TVE_EXPAND, TVE_COLLAPSE, TVE_EXPAND})
        EXPECT_TRUE(ws_send(tree, TVM_EXPAND, action, top));
    EXPECT_EQ(notifications(), (Codes{TVN_ITEMEXPANDING, TVN_ITEMEXPANDED}));
    // Roots have depth 0, so "leaf" lies at 2.
    EXPECT_EQ(shr_treeview_item_depth(tree, leaf), 2);
}

TEST_F(TreeView, IsWorkedByKeysAndMouse) {
    click(tree, rect_of(tree, TVM_GETITEMRECT, top).center());
    // The presses open "top", go to "child", open that and go to "leaf".
    for (int presses = 0; presses < 4; ++presses)
        press(VK_RIGHT);
    EXPECT_EQ(caret(), leaf);
    // This is the button of "top". Closing the branch hides the caret, which must move to the
    // closed item; Down then goes straight to "other", past the hidden ones.
    click(tree, {10, 8});
    EXPECT_EQ(caret(), top);
    press(VK_DOWN);
    EXPECT_EQ(caret(), other);
    ws_send(tree, TVM_DELETEITEM, 0, other);
    // The deleted item held the caret, which passes to a neighbor. The old handle must be refused
    // from now on.
    EXPECT_EQ(caret(), top);
    EXPECT_FALSE(tell(tree, TVM_GETITEM, 0, WsTreeItem{TVIF_PARAM, other}));
}

TEST_F(TreeView, ChecksFindsAndRenames) {
    // The check boxes are switched on when the items already exist, so these must get them as
    // well.
    ws_set_style(tree, ws_style(tree) | TVS_CHECKBOXES);
    const auto checked = [&](WsTreeHandle item) {
        WsTreeItem read = {.mask = TVIF_STATE | TVIF_HANDLE, .item = item, .state_mask = WS_STATE_IMAGE_MASK};
        tell(tree, TVM_GETITEM, 0, read);
        return ws_state_image_of(read.state) == WS_ITEM_CHECKED;
    };
    ws_set_focus(tree);
    ws_send(tree, TVM_SELECTITEM, TVGN_CARET, top);
    press(VK_SPACE);
    EXPECT_TRUE(checked(top));
    type(u"o");
    EXPECT_EQ(caret(), other);

    const WsPoint label = rect_of(tree, TVM_GETITEMRECT, other).center();
    click(tree, label);
    // The click falls on the item that already has the caret, so it asks for the editor, which
    // opens after a delay.
    wait(1000);
    EXPECT_TRUE(ws_send(tree, TVM_GETEDITCONTROL));
}

TEST_F(TreeView, IsFilledAsItOpens) {
    // Claims a child that does not exist yet, so that "leaf" can be expanded and the parent is
    // asked to fill it.
    tell(tree, TVM_SETITEM, 0, WsTreeItem{.mask = TVIF_CHILDREN, .item = leaf, .children = 1});
    on<WsTreeNotify>(TVN_ITEMEXPANDING, [&](auto& told) {
        // Answers false to let the expansion go on: for other items the comparison is already
        // false, and for "leaf" the new handle is not null. True would forbid it.
        return told.new_item.item == leaf && !tree_item(tree, leaf, u"late");
    });
    shr_treeview_expand_all(tree, top);
    // The item just above "other" must be the new child, which shows that the branch stands open
    // down to its end.
    EXPECT_EQ(ws_send(tree, TVM_GETNEXTITEM, TVGN_PREVIOUSVISIBLE, other),
              ws_send(tree, TVM_GETNEXTITEM, TVGN_CHILD, leaf));
    // Four items and "late": the parent was asked to fill "leaf" once only.
    EXPECT_EQ(ws_send(tree, TVM_GETCOUNT), 5);
}

TEST_F(TreeView, TellsOfEachItemOnceWhenDestroyedInsideADeletion) {
    Codes gone;
    on<WsTreeNotify>(TVN_DELETEITEM, [&](auto& told) {
        gone.push_back(told.old_item.data);
        return ws_destroy_window(tree);
    });
    // Deleting "child" tells of "leaf" first, as children go before their parent, and the tree is
    // destroyed inside that call. The rest follows as 2, 1 and 4, without repeating 3.
    ws_send(tree, TVM_DELETEITEM, 0, child);
    EXPECT_EQ(gone, (Codes{3, 2, 1, 4}));
}

// The label is read rightwards, upwards or downwards, and where it ends its padding stays free.
TEST_F(ViewsTest, TextsAreReadAsTheControlIs) {
    // Takes a picture, changes the reading order alone, and takes another once the repainting is
    // done.
    const auto looks_the_same = [&](WsWindow view) {
        const WsSurface before = shown(view);
        ws_set_ex_style(view, ws_ex_style(view) | WS_EX_RTLREADING);
        ws_invalidate(view);
        settle();
        return before == shown(view);
    };
    for (const char16_t* text : {u"ab.", u"ab"}) {
        const WsWindow tree = add(WS_TREE_VIEW_CLASS, {0, 0, 100, 60}, 0);
        tree_item(tree, TVI_ROOT, text);
        // In right-to-left reading a full stop at the end moves to the other side of Latin
        // letters, while plain letters look the same. "ab." must therefore change the picture and
        // "ab" must not.
        const bool has_no_sign = std::u16string_view(text) == u"ab";
        EXPECT_EQ(looks_the_same(tree), has_no_sign);
        EXPECT_EQ(looks_the_same(list_view({110, 0, 300, 90}, LVS_REPORT, {text})), has_no_sign);
    }
}

TEST_F(ViewsTest, ALargerFontLeavesTheSelectionInSight) {
    constexpr int32_t CHOSEN = 14;
    const Texts labels(20, u"row");
    const WsWindow box = add(WS_LIST_BOX_CLASS, PLACE, WS_VSCROLL);
    const WsWindow list = list_view(PLACE, LVS_REPORT, labels);
    const WsWindow tree = add(WS_TREE_VIEW_CLASS, PLACE);
    WsTreeHandle chosen = 0;
    for (int32_t row = 0; const char16_t* label : labels) {
        ws_send(box, LB_ADDSTRING, 0, ws_address(label));
        const WsTreeHandle item = tree_item(tree, TVI_ROOT, label);
        // Keeps the handle of row 14; a tree finds its items by handle, where the two lists use
        // the index.
        chosen = row++ == CHOSEN ? item : chosen;
    }
    ws_send(box, LB_SETCURSEL, CHOSEN);
    // Gives the item the focus without selecting it; that has to be enough to keep it in sight.
    tell(list, LVM_SETITEMSTATE, CHOSEN, WsListItem{.state = LVIS_FOCUSED, .state_mask = LVIS_FOCUSED});
    ws_send(list, LVM_ENSUREVISIBLE, CHOSEN);
    ws_send(tree, TVM_SELECTITEM, TVGN_CARET, chosen);

    WsLogFont description = ws_font_description(0);
    // Doubling works for either sign of the height, which may be negative in a font description.
    description.height *= 2;
    const WsOwned large(ws_create_font(description));
    // The first tuple fixes the types for the whole list, so its values name theirs; an index and
    // a tree handle both pass as the handle type.
    for (const auto& [control, number, item] :
         {std::tuple{box, uint32_t{LB_GETITEMRECT}, WsTreeHandle{CHOSEN}},
          {list, LVM_GETITEMRECT, CHOSEN},
          {tree, TVM_GETITEMRECT, chosen}}) {
        const WsRect room = ws_client_rect(control);
        const WsRect before = rect_of(control, number, item);
        ws_send(control, WM_SETFONT, large);
        const WsRect after = rect_of(control, number, item);
        EXPECT_GT(after.height(), before.height());
        // The chosen row has to be whole before the change as well, or its place afterwards would
        // prove nothing. The top is checked too, since scrolling too far would push the row out
        // there.
        EXPECT_TRUE(before.bottom <= room.bottom && after.top >= 0 && after.bottom <= room.bottom) << control;
        ws_destroy_window(control);
    }
}

// The release and a second press have to mean the same item as the press.
TEST_F(ViewsTest, AnItemThatIsCutStaysUnderThePointerThatClicksIt) {
    constexpr int32_t COUNT = 40;
    // Twelve pixels more than PLACE, so that the lower edge runs through a row and not between
    // two.
    constexpr WsRect CUTTING = {PLACE.left, PLACE.top, PLACE.right, PLACE.bottom + 12};
    const WsWindow list = list_view(CUTTING, LVS_REPORT, Texts(COUNT, u"row"));
    const WsWindow tree = add(WS_TREE_VIEW_CLASS, CUTTING);
    // A list names its rows by index and a tree by handle; kept as the same type, both can go
    // through one loop.
    std::vector<uintptr_t> rows, items;
    for (int32_t row = 0; row < COUNT; ++row) {
        rows.push_back(row);
        items.push_back(tree_item(tree, TVI_ROOT, u"row"));
    }
    for (const auto& [view, number, keys] :
         {std::tuple{list, uint32_t{LVM_GETITEMRECT}, rows}, {tree, TVM_GETITEMRECT, items}}) {
        const int32_t bottom = ws_client_rect(view).bottom;
        // The first row that ends below the client area is the cut one. Forty rows are far more
        // than fit, so the search finds one.
        const auto cut = std::ranges::find_if(
            keys, [&](uintptr_t key) { return rect_of(view, number, key).bottom > bottom; });
        const WsRect before = rect_of(view, number, *cut);
        // The click goes two pixels below the top of the row, so that much of it must be in sight.
        ASSERT_LT(before.top + 2, bottom);
        click(view, {before.left + 15, before.top + 2});
        EXPECT_EQ(rect_of(view, number, *cut), before);
        press(VK_DOWN);
        // The click left the row where it was, but a key may scroll: Down goes to the next row and
        // lifts this one.
        EXPECT_LT(rect_of(view, number, *cut).top, before.top);
        ws_destroy_window(view); // It covers the next one.
    }
}

TEST_F(ViewsTest, TabShortensALabelThatIsTooLong) {
    // The label begins and ends 9 pixels inside the tab. Cutting 3 off for the edge leaves a strip
    // of 6 that has to stay free.
    constexpr int32_t EDGE = 3, PADDING = 9;
    for (const uint32_t side : {0u, TCS_ON_LEFT, TCS_ON_RIGHT}) {
        const WsWindow tab =
            tab_control({20, 20, 100, 100}, side, {u"MMMMMMMMMMMMMMMMMMMMMMMMMMMMMMMMMMMMMMMM"});
        save_picture("tab_" + std::to_string(side), ws_window_rect(form()));
        const WsSurface picture = shown(tab);
        WsRect label = rect_of(tab, TCM_GETITEMRECT, 0).inset(EDGE);
        // Counts the different colors in a part of the picture; a part without text or border has
        // one.
        const auto colors_in = [&](const WsRect& part) {
            std::set<uint32_t> colors;
            for (int32_t y = part.top; y < part.bottom; y++)
                colors.insert(&picture.row(y)[part.left], &picture.row(y)[part.right]);
            return colors.size();
        };
        // Makes sure that text is there at all, as an empty tab would pass the next check.
        EXPECT_GT(colors_in(label), 1) << side;
        // Narrows the rectangle to the strip where the text ends: at the top when it reads
        // upwards, at the bottom when it reads downwards, otherwise at the right.
        if (side == TCS_ON_LEFT)
            label.bottom = label.top + PADDING - EDGE;
        else if (side == TCS_ON_RIGHT)
            label.top = label.bottom - (PADDING - EDGE);
        else
            label.left = label.right - (PADDING - EDGE);
        EXPECT_EQ(colors_in(label), 1) << side;
        ws_destroy_window(tab);
    }
}

TEST_F(ViewsTest, TabAsksBeforeItChanges) {
    const WsWindow tab = tab_control(PLACE, TCS_FOCUSONBUTTONDOWN, FRUIT);
    tell(tab, TCM_SETITEM, 1, WsTabItem{.mask = TCIF_VISIBLE, .visible = false});
    tell(tab, TCM_SETITEM, 2, WsTabItem{.mask = TCIF_DISABLED, .disabled = true});
    Codes asked;
    on<WsTabNotify>(TCN_SELCHANGING, [&](auto& told) {
        asked.insert(asked.end(), {told.current, told.requested});
        // True refuses the change. After the first question two numbers are recorded, so that one
        // is refused; after the second there are four, and the change goes through.
        return asked.size() == 2;
    });
    // A disabled tab causes no question, so nothing is recorded here.
    click(tab, rect_of(tab, TCM_GETITEMRECT, 2).center());
    click(tab, rect_of(tab, TCM_GETITEMRECT, 3).center());
    EXPECT_EQ(ws_send(tab, TCM_GETCURSEL), 0);
    // Right passes over the hidden tab 1 and the disabled tab 2 and asks for 3 again.
    press(VK_RIGHT);
    EXPECT_EQ(asked, (Codes{0, 3, 0, 3}));
    ws_send(tab, TCM_DELETEITEM, 3);
    // Deleting the current tab leaves none chosen; no neighbor takes its place.
    EXPECT_EQ(ws_send(tab, TCM_GETCURSEL), -1);
}

TEST_F(ViewsTest, BarsKeepToTheirRanges) {
    const WsWindow track = add(WS_TRACK_BAR_CLASS, {10, 10, 210, 40});
    ws_send(track, TBM_SETRANGE, true, ws_pack(-10, 10));
    // The click pages from 0 to 4, a fifth of the range of 20, and Left takes one step back to 3.
    click(track, {190, 12});
    press(VK_LEFT);
    EXPECT_EQ(ws_send(track, TBM_GETPOS), 3);
    // The pointer ends far outside the bar, and the position stops at the lower limit.
    drag(track, rect_of(track, TBM_GETTHUMBRECT, 0).center(), {-50, 12});
    EXPECT_EQ(ws_send(track, TBM_GETPOS), -10);

    const WsWindow progress = add(WS_PROGRESS_BAR_CLASS, {10, 50, 210, 66}, PBS_SMOOTH);
    ws_send(progress, PBM_SETPOS, 500);
    // PBM_STEPIT returns the position before the step, here 500 cut to 100. The default step of 10
    // then starts again from the bottom and arrives at 10, which fills 20 of the 200 pixels: x =
    // 15 is colored and x = 25 is not.
    EXPECT_EQ(ws_send(progress, PBM_STEPIT), 100);
    EXPECT_EQ(color_at(progress, {15, 8}), ws_color(COLOR_ACCENT));
    EXPECT_NE(color_at(progress, {25, 8}), ws_color(COLOR_ACCENT));
    // From 10 the step leads to -5, which comes in again from the top as 95.
    ws_send(progress, PBM_SETSTEP, -15);
    ws_send(progress, PBM_STEPIT);
    EXPECT_EQ(ws_send(progress, PBM_GETPOS), 95);
}

TEST_F(ViewsTest, TheWheelStepsAndAHeldChannelPagesToThePointer) {
    const WsWindow track = add(WS_TRACK_BAR_CLASS, {10, 10, 210, 40});
    ws_send(track, TBM_SETRANGE, true, ws_pack(0, 100));
    mouse_down(track, {100, 12});
    wait(3000);
    mouse_up();
    // The held button pages again and again but has to stop at the pointer, in the middle of the
    // bar, instead of running to 100. The margin allows for the size of a page.
    EXPECT_NEAR(ws_send(track, TBM_GETPOS), 50, 20);
    const intptr_t before = ws_send(track, TBM_GETPOS);
    wheel(track, 1);
    EXPECT_NE(ws_send(track, TBM_GETPOS), before);

    const WsWindow calendar = add(WS_CALENDAR_CLASS, PLACE);
    tell(calendar, MCM_SETCURSEL, 0, WsSystemTime{2024, 1, 0, 31});
    ws_set_focus(calendar);
    wheel(calendar, -1);
    WsSystemTime day;
    tell(calendar, MCM_GETCURSEL, 0, day);
    // One month on from 31 January there is no such day, so the last of February is taken, the
    // 29th in 2024.
    EXPECT_EQ((Codes{day.month, day.day}), (Codes{2, 29}));

    const WsWindow picker = add(WS_DATE_PICKER_CLASS, {10, 240, 210, 264});
    tell(picker, DTM_SETSYSTEMTIME, GDT_VALID, WsSystemTime{2024, 1, 0, 31});
    ws_set_focus(picker);
    wheel(picker, 1);
    // The wheel turns the field that has the focus, at first the year, and leaves month and day
    // alone.
    EXPECT_EQ(ws_window_text(picker), u"2025/01/31");
}

TEST_F(ViewsTest, CalendarRefusesWhatItsLimitsForbid) {
    const WsWindow calendar = add(WS_CALENDAR_CLASS, PLACE, MCS_MULTISELECT | MCS_DAYSTATE);
    // The 3 says that both the lower and the upper limit are given.
    tell(calendar, MCM_SETRANGE, 3, WsTimeRange{{2024, 1, 0, 1}, {2024, 3, 0, 5}});
    EXPECT_TRUE(tell(calendar, MCM_SETCURSEL, 0, WsSystemTime{2024, 1, 0, 31}));
    // Within the limits, but there is no 30 February.
    EXPECT_FALSE(tell(calendar, MCM_SETCURSEL, 0, WsSystemTime{2024, 2, 0, 30}));
    EXPECT_FALSE(tell(calendar, MCM_SETCURSEL, 0, WsSystemTime{2024, 3, 0, 6}));
    // Eight days are one more than a selection may have by default.
    EXPECT_FALSE(tell(calendar, MCM_SETSELRANGE, 0, WsTimeRange{{2024, 1, 0, 1}, {2024, 1, 0, 8}}));
    ws_set_focus(calendar);
    notifications();
    press(VK_NEXT);
    // Page Down goes from 31 January to 29 February. The newly shown months make the calendar ask
    // for their bold days before it tells of the selection.
    EXPECT_EQ(notifications(), (Codes{MCN_GETDAYSTATE, MCN_SELCHANGE}));
    press(VK_DOWN, SHIFT);
    WsTimeRange range;
    tell(calendar, MCM_GETSELRANGE, 0, range);
    // A week after 29 February would be 7 March; the upper limit holds the end at the 5th.
    EXPECT_EQ((Codes{range.first.day, range.last.day}), (Codes{29, 5}));
}

TEST_F(ViewsTest, CalendarSelectsAcrossMonthsWhileShiftIsHeld) {
    const WsWindow calendar = add(WS_CALENDAR_CLASS, PLACE, MCS_MULTISELECT);
    // The selection will span 39 days, far beyond the default limit of a week.
    ws_send(calendar, MCM_SETMAXSELCOUNT, 60);
    tell(calendar, MCM_SETCURSEL, 0, WsSystemTime{2026, 12, 0, 20});
    ws_set_focus(calendar);
    press(VK_NEXT, SHIFT);
    press(VK_DOWN, SHIFT);
    WsTimeRange range;
    tell(calendar, MCM_GETSELRANGE, 0, range);
    // Shift keeps 20 December in place while the other end goes a month on, into the next year,
    // and then a week further to 27 January.
    EXPECT_EQ((Codes{range.first.month, range.first.day, range.last.month, range.last.day}),
              (Codes{12, 20, 1, 27}));
}

TEST_F(ViewsTest, DatePickerIsTypedIntoAndDropsDown) {
    const WsWindow picker = add(WS_DATE_PICKER_CLASS, {10, 10, 210, 34});
    tell(picker, DTM_SETSYSTEMTIME, GDT_VALID, WsSystemTime{2024, 1, 0, 31, 15, 4});
    tell(picker, DTM_SETRANGE, 3, WsTimeRange{{2000, 1, 0, 1}, {2030, 1, 0, 1}});
    EXPECT_FALSE(tell(picker, DTM_SETSYSTEMTIME, GDT_VALID, WsSystemTime{1999, 1, 0, 1}));
    ws_set_focus(picker);
    type(u"2023/2");
    // The slash moves on from the year to the month. The 31st does not exist in February 2023, so
    // the day falls back to the 28th.
    EXPECT_EQ(ws_window_text(picker), u"2023/02/28");
    notifications();
    click(picker, {190, 10});
    press(VK_RIGHT);
    press(VK_ESCAPE);
    // The arrow key changes the date at once and Escape puts the old one back, so two changes are
    // told between opening and closing.
    EXPECT_EQ(notifications(), (Codes{DTN_DROPDOWN, DTN_DATETIMECHANGE, DTN_DATETIMECHANGE, DTN_CLOSEUP}));
    EXPECT_EQ(ws_window_text(picker), u"2023/02/28");
    press(VK_F4);
    const WsWindow calendar = ws_send(picker, DTM_GETMONTHCAL);
    save_picture("dropped", ws_window_rect(form()));
    // Clicks the middle of the calendar, which picks a day and closes it. The format below shows
    // that the day has become the 16th while the time of 15:04 has been kept.
    click(calendar);
    EXPECT_FALSE(ws_is_window(calendar));
    ws_send(picker, DTM_SETFORMAT, 0, ws_address(u"ddd d MMM 'at' h:mm tt"));
    EXPECT_EQ(ws_window_text(picker), u"Thu 16 Feb at 3:04 PM");
}

TEST_F(ViewsTest, TimePickerSpinsWhileItsArrowIsHeld) {
    const WsWindow picker = add(WS_DATE_PICKER_CLASS, {10, 10, 210, 34}, DTS_TIMEFORMAT);
    tell(picker, DTM_SETSYSTEMTIME, GDT_VALID, WsSystemTime{2024, 1, 0, 31, 22, 4, 5});
    mouse_down(picker, {190, 4});
    // Long enough for the held arrow to step three times, past midnight: 22, 23, 0, 1. Minutes and
    // seconds stay as they were.
    wait(500);
    mouse_up();
    // After the release the value must stand still, so a second wait comes before the check.
    wait(500);
    EXPECT_EQ(ws_window_text(picker), u"01:04:05");
}

TEST_F(ViewsTest, AnimationPlaysThePicturesFrames) {
    using namespace std::string_literals;
    const WorkingFolder working;
    // One pixel, which is red for a tenth of a second and then blue.
    const std::string frame = "\x21\xF9\4\0\12\0\0\0\x2C\0\0\0\0\1\0\1\0\0\2\2"s;
    std::ofstream("clip.gif") << "GIF89a\1\0\1\0\x80\0\0\xFF\0\0\0\0\xFF"s << frame << "\x44\1\0"s << frame
                              << "\x4C\1\0\x3B"s;
    std::ofstream("clip.avi") << "RIFF";
    const WsWindow clip = add(WS_ANIMATE_CLASS, PLACE);
    // The file has no more than the first four letters of its format, so opening must fail and
    // leave the control usable.
    EXPECT_FALSE(ws_send(clip, ACM_OPEN, 0, ws_address(u"clip.avi")));
    ASSERT_TRUE(ws_send(clip, ACM_OPEN, 0, ws_address(u"clip.gif")));
    // Opening a clip shrinks the control from PLACE to the size of the picture.
    EXPECT_EQ(ws_client_rect(clip).size(), (WsSize{1, 1}));
    // Plays once, from frame 0 to the last, which -1 stands for.
    ASSERT_TRUE(ws_send(clip, ACM_PLAY, 1, ws_pack(0, -1)));
    EXPECT_EQ(color_at(clip, {}), ws_rgb(255, 0, 0));
    // Outlasts both frames; after a single round the last one has to stay in sight.
    wait(400);
    EXPECT_EQ(color_at(clip, {}), ws_rgb(0, 0, 255));
    EXPECT_EQ(notifications(), (Codes{ACN_START, ACN_STOP}));
    ws_send(clip, ACM_PLAY, -1, ws_pack(0, -1));
    ws_send(clip, ACM_PLAY, 1, ws_pack(0, 0)); // To show a single frame ends the playing.
    EXPECT_EQ(notifications(), (Codes{ACN_START, ACN_STOP}));
}

// Each class is worked by mouse and keys again and again, and destroyed one notification later each time.
TEST_F(ViewsTest, EveryClassSurvivesItsEndInsideANotification) {
    const std::function<WsWindow()> makers[] = {
        [&] { return list_view(PLACE, LVS_REPORT | LVS_EDITLABELS, FRUIT); },
        [&] {
            const WsWindow tree =
                add(WS_TREE_VIEW_CLASS, PLACE, TVS_EDITLABELS | TVS_FULLROWSELECT | TVS_SINGLEEXPAND);
            for (const char16_t* label : {u"a", u"b"})
                tree_item(tree, tree_item(tree, TVI_ROOT, label), label);
            return tree;
        },
        [&] { return tab_control(PLACE, TCS_FOCUSONBUTTONDOWN, FRUIT); },
        [&] { return add(WS_TRACK_BAR_CLASS, PLACE); },
        [&] { return add(WS_CALENDAR_CLASS, PLACE, MCS_DAYSTATE); },
        [&] { return add(WS_DATE_PICKER_CLASS, PLACE, DTS_APPCANPARSE); },
    };
    for (const auto& make : makers) {
        // `fatal` is the notification at which the control dies, and `seen` counts those of the
        // latest run. If the script causes five, runs 1 to 5 end in a destruction; run 6 sees
        // five, the control survives, and the loop stops as 5 is less than 7 - 1. The start value
        // of `seen` only lets the first run begin.
        for (int32_t fatal = 1, seen = 1; seen >= fatal - 1; ++fatal) {
            const WsWindow control = make();
            seen = 0;
            handler = [&](const WsMessage& message) {
                // A track bar tells its parent by WM_HSCROLL, so that counts as well. Comparing
                // for equality destroys the control once, although more messages may arrive while
                // it goes.
                if ((message.number == WM_NOTIFY || message.number == WM_HSCROLL) && ++seen == fatal)
                    ws_destroy_window(control);
                return std::nullopt;
            };
            ws_set_focus(control);
            click(control, {60, 32});
            for (const uint32_t key : {VK_RIGHT, VK_NEXT, VK_F2, VK_RETURN, VK_F4, VK_LEFT, VK_RETURN}) {
                // The control may have died at an earlier click or key, and the rest of the keys
                // would then go elsewhere.
                if (ws_is_window(control))
                    press(key);
            }
            // Taken away before the control is destroyed below, so that its last notifications are
            // not counted and the handler does not outlive the locals it refers to.
            handler = nullptr;
            // Succeeds just when the control is still there, that is, when the script ended before
            // the fatal notification.
            EXPECT_EQ(ws_destroy_window(control), seen < fatal);
            // A control that died during a press must not leave the mouse captured.
            EXPECT_EQ(ws_capture(), 0u);
        }
    }
}

} // namespace
