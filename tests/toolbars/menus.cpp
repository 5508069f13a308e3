// Menus that hosts build without a window.
#include "api/kxpainters.h"
#include "host/menus/fnmenu.h"
#include "host/menus/fnmenuitem.h"
#include "support/source_library.h"
#include "ws/ws_test_door.h"

namespace {

// Compiles a small menu and creates a bar from it without a window, then reads the bar back
// through the ws calls to see which entries and states it has and whether records were kept.
constexpr char MENU[] = R"(global type m_bar from menu
end type
type m_file from menu within m_bar
string text = "File"
menustyle menustyle = menucontemporary!
end type
type m_new from menu within m_file
string text = "New"
boolean checked = true
end type
type m_gone from menu within m_bar
string text = "Gone"
boolean visible = false
end type
type m_lost from menu within m_gone
string text = "Lost"
end type
type m_go from menu within m_bar
string text = "Go"
boolean enabled = false
end type
)";

using Menus = SourceLibrary;

TEST_F(Menus, ABarWithoutAWindowIsPlainAndKeepsNoRecords) {
    WsTestDoor door;
    start_application();
    compile({{u"m_bar.men", MENU}});
    const RootHolder object = ob_create_obinst(ctx, key(u"m_bar"));
    const WsMenu bar = FN_MenuBarCreate(ctx, object.get(), 0, true);
    const std::vector<WsMenuItem> items = ws_menu_items(bar);
    // Three menus lie in m_bar, but m_gone is invisible and is left out together with its child,
    // so File and Go remain.
    ASSERT_EQ(items.size(), 2u);
    EXPECT_EQ(items[0].text + items[1].text, u"FileGo");
    // A bar without a window gets no owner drawing, although its script asks for
    // menucontemporary!.
    EXPECT_EQ(items[0].type & (MF_OWNERDRAW | MF_RIGHTORDER), MF_RIGHTORDER);
    EXPECT_TRUE(items[1].state & MF_GRAYED);
    ASSERT_EQ(ws_menu_count(items[0].submenu), 1);
    EXPECT_TRUE(ws_menu_items(items[0].submenu)[0].state & MF_CHECKED);
    // The predicate accepts whatever it is shown, so an empty result means that no item has a
    // record.
    EXPECT_TRUE(FN_MenuItemFind(ctx, [](const rtmen&) { return true; }).empty());
    ws_destroy_menu(bar);
}

} // namespace
