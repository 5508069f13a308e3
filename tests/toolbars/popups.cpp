// The drop-down grids and the context menu, on bars without a session.
#include "host/toolbars/popups/fntoolgrids.h"
#include "host/toolbars/popups/fntoolpopups.h"
#include "shr/text/shr_text.h"
#include "toolbars/toolbar_test.h"
#include "ws/ws_menu.h"

namespace {

// Opens the pop-ups of drop-down tool items, which are button grids, palettes and colour wells, as
// well as the context menu of the bars, and works them with mouse and keyboard. A test adds a
// drop-down item, fills a create-info record from source and passes it to drop, which returns the
// pop-up. What the frame hears is then read with told, and the choice itself from the item. The
// tests share bars, whose dropdown tells whether a pop-up is open.
class Popups : public ToolbarTest {
protected:
    static constexpr uint16_t DROP = 700;

    FN_TOOLITEMREF add_drop_down(FN_TOOLKIND kind) {
        const FN_TOOLITEMREF item =
            FN_ToolItemAddControl(bars, group->id, {.kind = kind, .id = DROP}, u"Drop");
        settle();
        return item;
    }

    // The result is the pop-up.
    WsWindow drop(const char16_t* class_name, void* info) {
        // The window made here is a child of the frame, but the pop-up is looked for among the
        // desktop's children, of which it is the first. The call of told lets the messages settle
        // and drops what opening has noted. Without an open drop-down the result is 0.
        ws_create_window({class_name, u"", info, WS_CHILD | WS_VISIBLE, 0, {}, frame, DROP});
        told();
        return bars.dropdown ? ws_first_child(0) : 0;
    }

    // Cells are 23 by 22 pixels and the point lies inside the cell: cell(1, 0) is {35, 12}.
    static WsPoint cell(int32_t column, int32_t row) { return {12 + 23 * column, 12 + 22 * row}; }

    const FN_TOOLGROUPREF group = add_group(1, {1000, 1002});
    const FN_DROPSOURCE source = {&bars, frame, DROP, WsRect::at({200, 200}, {35, 22})};
};

TEST_F(Popups, AGridLiesBesideItsItemAndOnTheScreen) {
    const uint16_t ids[8] = {};
    const WsRect corner = WsRect::at({1240, 990}, {35, 22});
    // The grid is 73 by 70. Above the first item it starts at 200 - 70 = 130, left of it at 200 -
    // 73 = 127. At the corner its far edge meets the item's instead: 1240 + 35 - 73 = 1202, and
    // 990 + 22 - 70 = 942.
    const std::tuple<WsRect, FN_DROPSIDE, WsPoint> cases[] = {
        {source.item_rect, FN_DROPSIDE::Below, {200, 222}},
        {source.item_rect, FN_DROPSIDE::Above, {200, 130}},
        {source.item_rect, FN_DROPSIDE::Left, {127, 200}},
        {source.item_rect, FN_DROPSIDE::Right, {235, 200}},
        {corner, FN_DROPSIDE::Above, {1202, 920}},
        {corner, FN_DROPSIDE::Left, {1167, 942}},
    };
    for (const auto& [item, side, place] : cases) {
        // Eight ids in three columns take three rows: 3 * 23 + 4 is 73, and 3 * 22 + 4 is 70.
        ButtonDDCreateInfo info = {.source = {&bars, frame, DROP, item, side}, .columns = 3, .ids = ids};
        EXPECT_EQ(ws_window_rect(drop(FN_BUTTON_GRID_CLASS, &info)), WsRect::at(place, {73, 70}));
    }
}

TEST_F(Popups, APressChoosesWhereItEnds) {
    const FN_TOOLITEMREF item = add_drop_down(FN_TOOLKIND::DropDown);
    const uint16_t ids[] = {1000, 1002, 1004, 1006};
    ButtonDDCreateInfo info = {.source = source, .columns = 2, .ids = ids};
    FN_ToolItemSetState(bars, frame, 1002, FN_TOOL_DISABLED);
    ws_set_focus(client);

    WsWindow grid = drop(FN_BUTTON_GRID_CLASS, &info);
    const WsSurface plain = shown(grid);
    move_to(grid, cell(0, 0));
    EXPECT_NE(shown(grid), plain);
    move_to(client, {400, 200});
    EXPECT_EQ(shown(grid), plain);
    // 1002 is disabled, so the click chooses nothing and leaves the grid open. The earlier
    // hovering over 1000 isn't told either: help comes with a pressed button.
    click(grid, cell(1, 0));
    EXPECT_EQ(told(), "");
    drag(grid, cell(0, 0), cell(1, 1));
    EXPECT_EQ(told(), "help:1000 help:1006 closed do:1006");
    EXPECT_EQ(item->dropdown_id, 1006);
    EXPECT_FALSE(ws_is_window(grid));
    EXPECT_EQ(ws_focus(), client);

    grid = drop(FN_BUTTON_GRID_CLASS, &info);
    // cell(5, 5) lies outside the two by two cells, so the release closes the grid without a
    // command.
    drag(grid, cell(0, 0), cell(5, 5));
    EXPECT_EQ(told(), "help:1000 closed");
    EXPECT_FALSE(bars.dropdown);

    grid = drop(FN_BUTTON_GRID_CLASS, &info);
    press(VK_ESCAPE);
    EXPECT_FALSE(ws_is_window(grid));
    EXPECT_EQ(ws_focus(), client);

    grid = drop(FN_BUTTON_GRID_CLASS, &info);
    ws_set_focus(client);
    EXPECT_FALSE(ws_is_window(grid));
    // The grids must have taken their tools out of the tooltip, or it would count more than the
    // bars have.
    EXPECT_EQ(ws_send(bars.tooltip, TTM_GETTOOLCOUNT), std::ssize(bars.tools));
}

// It is the host's services, store and key in one.
struct Settings final : IKX_Services, IKX_SettingsStore, IKX_SettingsKey {
    uint32_t AddRef() override { return ++references; }
    uint32_t Release() override { return --references; }
    int32_t GetService(const KX_GUID&, void** service) override {
        *service = static_cast<IKX_SettingsStore*>(this);
        // The new count is the result. Being positive it passes for success, while ReadValue's -1
        // is a failure.
        return AddRef();
    }
    int32_t Open(const ShrString*, uint32_t, IKX_SettingsKey** key) override {
        *key = this;
        return AddRef();
    }
    int32_t ReadValue(const ShrString* name, ShrString** value) override {
        const char16_t* text = nullptr;
        name->getText(&text);
        return values.contains(text) ? shr_string_create(values[text].c_str(), value) : -1;
    }

    std::map<std::u16string, std::u16string> values;
    uint32_t references = 0;
};

TEST_F(Popups, APaletteShowsTheHostsEntries) {
    const FN_TOOLITEMREF item = add_drop_down(FN_TOOLKIND::DropDown);
    CPaletteCreateInfo info = {source};
    // Without a context there are no entries, and four columns without a row remain: 4 * 23 + 4 by
    // 4.
    EXPECT_EQ(ws_window_rect(drop(FN_PALETTE_CLASS, &info)).size(), (WsSize{96, 4}));

    Settings settings;
    settings.values = {{u"000", u"0,,1000,One"},
                       {u"001", u"0,x,1002,Two,Tip, too"},
                       {u"002", u"no commas"},
                       {u"003", u"2,end"},
                       {u"004", u"0,,1004,Unread"}};
    info.context = &settings;
    const WsWindow grid = drop(FN_PALETTE_CLASS, &info);
    EXPECT_EQ(ws_window_rect(grid).size(), (WsSize{96, 26}));
    // By now the palette has given back the store and the key.
    EXPECT_EQ(settings.references, 0u);
    click(grid, cell(1, 0));
    EXPECT_EQ(told(), "help:1002 closed do:1002");
    // Three commas part an entry. What follows them is the text, along with any commas of its own.
    EXPECT_EQ(shr_to_utf8(item->text), "Two,Tip, too");
}

TEST_F(Popups, TheWellGivesItsItemAColour) {
    const FN_TOOLITEMREF item = add_drop_down(FN_TOOLKIND::ColorDropDown);
    FN_ToolItemSetColor(bars, frame, DROP, 0x08000012);
    WellCreateInfo info = {source};
    WsWindow well = drop(FN_WELL_CLASS, &info);
    const int32_t pitch = (ws_window_rect(well).width() - 4) / 10;
    const auto swatch = [=](int32_t index) {
        return WsPoint{6 + pitch * (index % 10), 6 + pitch * (index / 10)};
    };
    EXPECT_EQ(info.colour, 0x08000012u);
    EXPECT_EQ(ws_window_rect(well).height(), 7 * pitch + 4);
    EXPECT_EQ(color_at(well, swatch(2)), 0x0000FFu);
    // The swatch of the current colour is marked at its edge, since its middle shows the colour.
    EXPECT_EQ(color_at(well, swatch(54) + WsPoint{4, -3}), ws_color(COLOR_ACCENT));
    move_to(well, swatch(12));
    save_picture("colour_well", ws_window_rect(well).inset(-20));
    drag(well, swatch(2), swatch(20));
    EXPECT_EQ(notifications(), (Codes{FN_WELL_OPENS, FN_TOOL_COLOR_NOTIFY::CODE}));
    EXPECT_EQ(item->color, 0x01FFFFFFu);

    click(drop(FN_WELL_CLASS, &info), swatch(65));
    EXPECT_EQ(item->color, 0x20FFFFFFu);
    handler = [](const WsMessage& message) {
        return message.number == WM_NOTIFY ? std::optional<intptr_t>(1) : std::nullopt;
    };
    well = drop(FN_WELL_CLASS, &info);
    drag(well, swatch(2), swatch(65));
    EXPECT_EQ(item->color, 0x20FFFFFFu);
    EXPECT_FALSE(ws_is_window(well));
}

TEST_F(Popups, WithoutASessionTheArrowOnlyTells) {
    const FN_TOOLITEMREF item = add_drop_down(FN_TOOLKIND::DropDown);
    WsRect told_rect;
    handler = [&](const WsMessage& message) {
        if (message.number == WM_NOTIFY)
            told_rect = ws_record<FN_TOOL_DROP_NOTIFY>(message.lparam)->item_rect;
        return std::nullopt;
    };
    // Three pixels from the right edge is the arrow's part of the item.
    click(group->window, {item->rect.right - 3, item->rect.center().y});
    EXPECT_EQ(told_rect, ws_map_rect(group->window, 0, item->rect));
    EXPECT_FALSE(bars.dropdown);
}

TEST_F(Popups, TheContextMenuWorksOnTheGroupUnderThePointer) {
    const FN_TOOLGROUPREF second = add_group(2, {1004});
    const auto choose = [&](const FN_TOOLGROUPREF& on, uint32_t key) {
        told();
        // The menu holds up the click until it closes, so the key press is arranged beforehand.
        meanwhile([=, this] { press(key); });
        mouse_down(on->window, on->place->dock_rect.center(), WsButton::Right);
        mouse_up(WsButton::Right);
        return told();
    };
    choose(second, 'F');
    EXPECT_TRUE(second->floats() && !group->floats());
    EXPECT_TRUE(choose(group, 'X').starts_with("111:4 111:0") && FN_ToolBarTextMode(bars));
    EXPECT_EQ(choose(group, 'N'), "111:0");
    FN_ToolBarSetFlags(bars, FN_TOOLBAR_OF_TOOLS);
    // N has this effect only with FN_TOOLBAR_OF_TOOLS; without it no 111:5 is told.
    EXPECT_EQ(choose(group, 'N'), "111:5 111:0 114:0");
    second->place->user_data = 1;
    EXPECT_EQ(choose(group, 'C').find("109:"), std::string::npos);

    // Down comes before Return and selects the first entry, which hides the first group although
    // the menu opened on the second.
    meanwhile([&] { press(VK_DOWN); });
    EXPECT_EQ(choose(second, VK_RETURN), "111:1 111:0 101:500");
    EXPECT_FALSE(group->place->visible);
}

TEST_F(Popups, ATipShowsItsMicrohelp) {
    FN_ToolBarShowTips(bars, true);
    told();
    move_to(group->window, group->items[1]->rect.center());
    wait(1000);
    move_to(client, {300, 200});
    wait(200);
    EXPECT_EQ(told(), "help:1002 closed");
}

} // namespace
