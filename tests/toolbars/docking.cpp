// What scripts can't show of docking frames: layouts that come from outside, and a user who works at random.
#include "host/descriptors/fnactobj.h"
#include "host/run/fnpump.h"
#include "host/windows/fnwindow.h"
#include "shr/files/shr_settings.h"
#include "support/source_library.h"
#include "support/working_folder.h"
#include "uis/uis_client.h"
#include "ws/ws_screen.h"
#include "ws/ws_test_door.h"

#include <random>
#include <set>

namespace {

// The extremes are deliberate input for the tests: a pane of 9000, a floating place far off the
// screen, doubled quotes in an id and empty ids. In the right pane active=1 counts from zero and
// means the second sheet.
constexpr std::string_view LAYOUT = R"(docking 1
pane side=left size=9000 active=0
sheet id="a ""b""" class="w_sheet"
pane side=right size=3000 active=1
sheet id="" class="w_sheet"
sheet id="" class="w_sheet"
documents active=0
sheet id="order 17" class="w_sheet"
floating x=-5000 y=9000 width=240 height=180 active=0
sheet id="note" class="w_sheet"
)";

// The timer event loads the layout "test", reopens its sheets by id and commits. A runtime error
// is turned into outcome as its number plus 20500. disturb does nothing until a click clears
// quiet, and it sets quiet again while it works, so events raised by its own changes don't start
// another turn. Turn 47 loads what turn 41 saved.
constexpr char FRAME[] = R"(global type w_frame from window
windowtype windowtype = mdidockhelp!
integer width = 1600
integer height = 1300
end type
type variables
long turns, outcome
boolean quiet = true
end variables
event open; w_frame = this; end event
event timer;
string ids[], classes[]
window sheet
long i
try
    outcome = LoadDockingState("test", ids, classes)
catch (runtimeerror problem)
    outcome = problem.number + 20500
end try
for i = 1 to UpperBound(ids)
    OpenSheetFromDockingState(sheet, classes[i], this, ids[i])
next
CommitDocking()
end event
event clicked; quiet = false; end event
public subroutine disturb (window sheet);
window other
string ids[], classes[]
if quiet then return
quiet = true
turns++
choose case Mod(turns, 53)
case 1, 20
    Close(sheet)
case 5
    if IsValid(GetFirstSheet()) then Close(GetFirstSheet())
case 9, 29
    OpenSheetDocked(other, "w_sheet", this, windowdockbottom!, "")
case 14
    OpenSheetInTabGroup(other, "w_sheet", sheet, "")
case 33
    sheet.Hide()
case 37
    if IsValid(GetFirstSheet()) then GetFirstSheet().Show()
case 41
    SaveDockingState("then")
case 47
    LoadDockingState("then", ids, classes)
    CommitDocking()
end choose
quiet = false
end subroutine
)";

// These three events also arise from docking itself, so disturb can close or hide sheets in the
// middle of a layout change.
constexpr char SHEET[] = R"(global type w_sheet from window
integer width = 500
integer height = 400
end type
event activate; w_frame.disturb(this); end event
event deactivate; w_frame.disturb(this); end event
event resize; w_frame.disturb(this); end event
)";

// Runs one docking frame with scripted sheets. The folder member is constructed before SetUp runs,
// so the application starts with its settings path already pointing into the temporary folder.
class Docking : public SourceLibrary {
protected:
    void SetUp() override {
        SourceLibrary::SetUp();
        start_application();
        compile({{u"w_frame.win", FRAME}, {u"w_sheet.win", SHEET}});
        instance = ob_create_obinst(ctx, key(u"w_frame"));
        ASSERT_TRUE(FN_WindowOpen(ctx, instance.get(), 0));
        frame = FN_ActObjFromInstance(ctx, instance.get())->hwnd;
        client = UisClient::of_frame(frame);
    }
    // The windows go first, then the root on the frame instance. Left to the destructor, the root
    // would outlast SourceLibrary::TearDown.
    void TearDown() override {
        FN_DestroyAllWindows(ctx);
        instance = {};
        SourceLibrary::TearDown();
    }

    // The index follows the order of declaration in the script: 0 is turns, 1 is outcome.
    int32_t variable(uint32_t index) {
        return ob_get_long_field(ctx, instance.get(), ob_get_first_user_field(ctx, instance.get()) + index);
    }
    // The text goes into the setting from which the timer script loads "test". The message is
    // sent, not posted, so outcome is already new when it is read: 1 for success, or the shifted
    // error number.
    int32_t load(std::string_view text) {
        EXPECT_TRUE(shr_settings_set(u"Docking\\test", u"layout", {ShrSettingType::Text, std::string(text)}));
        ws_send(frame, WM_TIMER);
        return variable(1);
    }
    void settle() {
        for (WsMessage message; ws_peek(&message, WsPeek::Remove);)
            FN_DeliverMessage(ctx, message);
    }

    const WorkingFolder folder;
    WsTestDoor door;
    RootHolder instance;
    WsWindow frame = 0;
    std::shared_ptr<UisClient> client;
};

// Writing back what was read must give the same text, and each shorter beginning must be refused
// or come back as a beginning of the text.
TEST(LayoutText, IsReadBackOrRefused) {
    EXPECT_EQ(uis_write_layout(uis_read_layout(LAYOUT).value()), LAYOUT);
    for (size_t length = 0; length < LAYOUT.size(); length++) {
        if (const auto layout = uis_read_layout(LAYOUT.substr(0, length))) {
            // A cut in front of a quote mark is exempt, because half of a doubled quote looks like
            // the closing one: "a ""b""" can end as "a ".
            EXPECT_TRUE(LAYOUT.starts_with(uis_write_layout(*layout)) || LAYOUT[length] == '"') << length;
        }
    }
    // The same sheet line follows each bad group line, so the refusal comes from the group: an
    // unknown side, a size out of range, an active index past the one sheet, extra words or a
    // second documents group.
    const std::string sheet = "\nsheet id=\"\" class=\"w\"\n";
    for (const std::string& group : std::vector<std::string>{
             "pane side=up size=1 active=0", "pane side=top size=-1 active=0",
             "pane side=top size=99999 active=0", "documents active=1", "documents active=0 more",
             "documents active=0" + sheet + "documents active=0"})
        EXPECT_FALSE(uis_read_layout("docking 1\n" + group + sheet)) << group;
}

TEST_F(Docking, ADamagedLayoutIsRefusedAndALargeOneIsCut) {
    // Without its last three characters the text ends inside the class name. Error 110 plus 20500
    // gives 20610, and no sheet may have been opened.
    EXPECT_EQ(load(LAYOUT.substr(0, LAYOUT.size() - 3)), 20610);
    EXPECT_TRUE(client->sheets().empty());

    EXPECT_EQ(load(LAYOUT), 1);
    ASSERT_EQ(client->groups().size(), 4u);
    // The oversized pane and the far floating group must have been brought within bounds: the work
    // area for a floating group, the frame's client area for the others. The hit test at the
    // centre shows that the front sheet isn't covered.
    for (const UisGroupRef& group : client->groups()) {
        const WsRect rect = ws_window_rect(group->window());
        EXPECT_TRUE((group->floats() ? ws_work_area(frame) : ws_client_screen_rect(frame)).contains(rect));
        EXPECT_GE(rect.width(), UIS_LEAST_SIZE);
        EXPECT_EQ(ws_window_at(ws_window_rect(group->front()->window).center()), group->front()->window);
    }
    EXPECT_EQ(client->groups()[1]->front(), client->groups()[1]->sheets[1]);
}

TEST_F(Docking, GroupsStayWhole) {
    // This runs the frame's clicked event, which clears quiet. Until then disturb returns at once
    // and turns stays 0.
    ws_send(frame, WM_LBUTTONUP);
    std::mt19937 random(20);
    const auto point_in = [&](const WsRect& rect) {
        // The lower limit of 1 keeps the remainder defined for an area with no width or height.
        const int32_t x = random() % std::max(rect.width(), 1);
        return rect.origin() + WsPoint{x, static_cast<int32_t>(random() % std::max(rect.height(), 1))};
    };
    bool held = false;
    std::set<UisDockState> seen;
    for (int step = 0; step < 10000; step++) {
        // The scripts close and hide sheets, so the layout is loaded again until three are
        // visible. That also leaves a group to pick from below.
        while (std::ranges::count_if(client->sheets(), &UisSheet::is_visible) < 3)
            load(LAYOUT);
        // Most moves aim at the rim of a group, where its title, its tabs and its splitter are.
        WsRect area =
            ws_window_rect(client->groups()[random() % client->groups().size()]->window()).inset(-4);
        // Three moves in four are narrowed to a strip along one side, numbered 1 to 4.
        area = random() % 4 ? uis_cut_strip(area, static_cast<UisSide>(1 + random() % 4), UIS_TABS_HEIGHT)
                            : area;
        const WsPoint point = point_in(area);
        // Taken before the pointer moves: a press is held back over the bare frame, but a button
        // that is already held may be released there.
        const bool on_frame = ws_window_at(ws_pointer_position()) == frame;
        if (random() % 50 == 0) {
            // Escape leaves held unchanged, as the mouse button is still physically down and its
            // release comes in a later step.
            door.key(VK_ESCAPE, true);
            door.key(VK_ESCAPE, false);
        } else if (random() % 3 == 0 && (held || !on_frame)) {
            door.forget_click();
            door.button(WsButton::Left, held = !held);
        } else {
            door.move_pointer(point);
        }
        settle();

        ASSERT_FALSE(ctx->pending_exception) << step;
        // These hold between any two steps: no group is empty, its child windows match its sheets
        // in number, and it is visible exactly when it has a front sheet. That sheet lies on top,
        // fills the content area and was last told the state the group now has.
        for (const UisGroupRef& group : client->groups()) {
            ASSERT_FALSE(group->sheets.empty()) << step;
            ASSERT_EQ(ws_children(group->window()).size(), group->sheets.size()) << step;
            ASSERT_EQ(ws_is_visible(group->window()), group->front() != nullptr) << step;
            if (const UisSheetRef front = group->front()) {
                ASSERT_EQ(ws_first_child(group->window()), front->window) << step;
                ASSERT_EQ(ws_rect_in_parent(front->window), group->content()) << step;
                ASSERT_EQ(front->told_state, group->state()) << step;
                seen.insert(group->state());
            }
        }
        // The active sheet can't be hidden behind another tab of its group.
        if (const UisSheetRef active = client->active()) {
            ASSERT_EQ(client->group_of(active)->front(), active) << step;
        }
    }
    // Shows that the run really disturbed something: more than 500 turns is over nine rounds of
    // 53, and groups with a front sheet were met in four different states.
    EXPECT_GT(variable(0), 500);
    EXPECT_EQ(seen.size(), 4u);
}

} // namespace
