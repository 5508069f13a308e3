// Descriptors: fields in, styles and class data out; and the controls that are made from them.
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fngraphdata.h"
#include "host/resources/fncache.h"
#include "host/windows/fnwindow.h"
#include "numbers/fields.h"
#include "support/source_library.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/controls/ranges/ws_track_bar.h"
#include "ws/controls/text/ws_edit.h"
#include "ws/ws_position.h"

namespace {

// Each test writes a class in source, makes an instance of it and lets FN_FieldGetCtl reckon a
// descriptor from the instance's fields. create() then goes on to a real window, describe() stops
// before it. The fixture keeps instances, descriptors and the shared parent window until TearDown,
// so a test may use plain pointers and references to them.
class Descriptors : public SourceLibrary {
protected:
    void SetUp() override { start_application(); }
    // The descriptors go first, while the instances they were made from and their parent window
    // still exist, and the instances go last. A test that only describes controls never calls
    // parent(), so parent_ can still be 0 here.
    void TearDown() override {
        FN_CtlFreeAll(std::move(made_));
        ws_destroy_window(parent_);
        objects_.clear();
    }

    // An object of a class that descends from `ancestor` and has these initial values.
    OB_OBJECT* object(const std::string& ancestor, const std::string& values) {
        // The count of kept instances makes the name unique within a test: u_0, then u_1, and so
        // on. It works because objects_ only grows until TearDown.
        const std::string name = "u_" + std::to_string(objects_.size());
        const std::u16string wide = shr_from_utf8(name);
        compile(
            {{wide + u".udo", "global type " + name + " from " + ancestor + "\n" + values + "\nend type\n"}});
        OB_OBJECT* instance = ob_create_obinst(ctx, key(wide.c_str()));
        // The holder in objects_ owns the instance from here on, and the caller gets a borrowed
        // pointer.
        return objects_.emplace_back(instance).get();
    }

    // The result is kept in made_ for TearDown, so a class that yields no descriptor shouldn't
    // come through here. Its null would be handed to FN_CtlFreeAll.
    FN_CTLREF describe(const std::string& ancestor, const std::string& values = "") {
        return made_.emplace_back(FN_FieldGetCtl(ctx, object(ancestor, values)));
    }

    // A window that can't be made is reported but doesn't stop the test, so the caller gets the
    // descriptor in either case.
    FN_CTLREF create(const std::string& ancestor, const std::string& values = "") {
        const FN_CTLREF ctl = describe(ancestor, values);
        EXPECT_TRUE(FN_CtlCreate(*ctl, parent())) << ancestor;
        return ctl;
    }

    // The parent is made at the first call and then reused, so all controls of one test are
    // siblings.
    WsWindow parent() {
        return parent_ =
                   parent_ ? parent_
                           : ws_create_window({.class_name = FN_USER_OBJECT_CLASS, .rect = {0, 0, 300, 200}});
    }

private:
    std::vector<RootHolder> objects_;
    FN_CTLLIST made_;
    WsWindow parent_ = 0;
};

TEST_F(Descriptors, ControlsShareTheirResourcesAndGiveThemAllBack) {
    const std::string values =
        "integer textsize = -9\nstring pointer = \"Cross!\"\nstring picturename[] = {\"Save!\", \"Window!\"}";
    const FN_CTLREF first = create("picturelistbox", values);
    const FN_CTLREF second = create("picturelistbox", values);
    EXPECT_TRUE(first->font && first->backBrush && first->cursor);
    // Both controls were given the same values, so the second finds the first one's entries and
    // adds none of its own.
    EXPECT_EQ(FN_ResCache(ctx).entries.size(), 3u);
    // The first descriptor also stays in made_, so TearDown passes it to FN_CtlFreeAll once more.
    // Freeing has to bear the repetition.
    FN_CtlFreeAll({first});
    // The second control still refers to the shared entries, so none may go yet. They go with it
    // below.
    EXPECT_EQ(FN_ResCache(ctx).entries.size(), 3u);
    FN_CtlFreeAll({second});
    EXPECT_TRUE(FN_ResCache(ctx).entries.empty());
}

TEST_F(Descriptors, FieldsBecomeStyles) {
    const struct {
        const char* ancestor;
        const char* values;
        // The mask picks the style bits that a row is about, and the others may be anything. For
        // the disabled, hidden radio button it takes in the whole top byte: 0x4C000004 has
        // WS_CHILD, WS_DISABLED and WS_CLIPSIBLINGS, and so proves that WS_VISIBLE is absent.
        uint32_t mask, style, ex_style;
    } CASES[] = {
        {"checkbox", "boolean automatic = true\nboolean threestate = true", 0xF, 6, 0},
        {"checkbox", "boolean automatic = false\nboolean righttoleft = true", 0x20F, 0x202, 0x2000},
        {"radiobutton", "boolean enabled = false\nboolean visible = false", 0xFF00000F, 0x4C000004, 0},
        {"commandbutton", "boolean default = true", 0xF, 1, 0},
        {"commandbutton", "boolean default = true\nboolean flatstyle = true", 0xF, 0xB, 0},
        {"statictext", "boolean border = true\nborderstyle borderstyle = stylelowered!", 0x80000F, 0xB,
         0x200},
        {"singlelineedit",
         "boolean border = true\nborderstyle borderstyle = stylebox!\ntextcase textcase = upper!", 0x800018,
         0x800008, 0},
        {"multilineedit", "boolean border = false\nboolean righttoleft = true", 0x6, 0x6, 0x7000},
        {"dropdownlistbox", "boolean border = false\nboolean allowedit = true", 0x403, 0x402, 0},
        {"listbox", "boolean border = false\nboolean righttoleft = true", 0x181, 0x101, 0x7000},
        {"hscrollbar", "integer transparency = 1", 0x08000001, 0x08000000, 0},
        {"vtrackbar", "vtickmarks tickmarks = vticksonleft!\nboolean slider = false", 0xFF, 0xA7, 0},
        {"richtextedit", "boolean resizable = true", 0x840000, 0x040000, 0},
        {"rowboard", "boolean border = false\nboolean titlebar = true\nboolean livescroll = true", 0xC00002,
         0xC00002, 0},
    };
    // Descriptors are enough here, and no window is made. Fields can act on each other: a default
    // button has type 1, BS_DEFPUSHBUTTON, but with flatstyle it becomes 0xB, BS_OWNERDRAW.
    for (const auto& each : CASES) {
        const FN_CTLREF ctl = describe(each.ancestor, each.values);
        EXPECT_EQ(ctl->style & each.mask, each.style) << each.ancestor << ": " << each.values;
        // The extended style is compared without a mask, so a new bit there breaks a row. Right to
        // left gives the multi-line edit 0x7000, which is WS_EX_RIGHT, WS_EX_RTLREADING and
        // WS_EX_LEFTSCROLLBAR together.
        EXPECT_EQ(ctl->exStyle, each.ex_style) << each.ancestor << ": " << each.values;
    }
}

TEST_F(Descriptors, FieldsAreCorrectedWhereScriptsSeeIt) {
    const FN_CTLREF text =
        describe("statictext", "integer x = 101\ninteger width = 3\nalignment alignment = justify!");
    // Four horizontal units make a pixel, so 101 becomes 25 pixels, and the field is set back to
    // 25 * 4 = 100. A width of 3 would be no pixel at all and is raised to 4, which is one.
    EXPECT_EQ(text->x, 25);
    EXPECT_EQ(text->fields().integer(fields::statictext::x), 100);
    EXPECT_EQ(text->fields().integer(fields::statictext::width), 4);
    EXPECT_EQ(text->fields().integer(fields::statictext::alignment), 0);

    // The two switches exclude each other, and spin wins.
    const FN_CTLREF mask = describe("editmask", "boolean spin = true\nboolean dropdowncalendar = true");
    EXPECT_FALSE(mask->fields().flag(fields::editmask::dropdowncalendar));
}

TEST_F(Descriptors, RefreshKeepsTheExtensionAndAnAssignedDate) {
    const FN_CTLREF picker = describe("datepicker", "boolean valueset = false");
    // Without a set value the picker starts from the present moment, and that is written into the
    // field too.
    EXPECT_EQ(picker->fields().moment(fields::datepicker::value).year(), shr_datetime_now().year());
    picker->state<FN_USER_OBJECT_STATE>().is_tab_page = true;
    // This reference is taken before the refresh and read after it, so the refresh has to renew
    // the data in place and not replace it.
    const auto& data = picker->data<FN_DATE_PICKER_DATA>();

    // valueset is still false here. A refresh that looked only at it would put the present moment
    // over the assigned date.
    picker->fields().set_moment(fields::datepicker::value, shr_datetime_set(2001, 2, 3, 0, 0, 0, 0));
    ASSERT_TRUE(FN_FieldGetRefresh(*picker));
    EXPECT_EQ(data.value.year(), 2001);
    EXPECT_TRUE(picker->state<FN_USER_OBJECT_STATE>().is_tab_page);
}

TEST_F(Descriptors, EveryClassBecomesAWindow) {
    for (const char* ancestor : {"picture",
                                 "picturehyperlink",
                                 "statictext",
                                 "statichyperlink",
                                 "checkbox",
                                 "commandbutton",
                                 "picturebutton",
                                 "radiobutton",
                                 "groupbox",
                                 "dropdownlistbox",
                                 "dropdownpicturelistbox",
                                 "listbox",
                                 "picturelistbox",
                                 "singlelineedit",
                                 "multilineedit",
                                 "editmask",
                                 "richtextedit",
                                 "listview",
                                 "treeview",
                                 "tab",
                                 "hprogressbar",
                                 "vprogressbar",
                                 "hscrollbar",
                                 "vscrollbar",
                                 "htrackbar",
                                 "vtrackbar",
                                 "monthcalendar",
                                 "datepicker",
                                 "animation",
                                 "graph",
                                 "rowboard",
                                 "userobject",
                                 "olecontrol",
                                 "inkedit",
                                 "inkpicture"}) {
        const FN_CTLREF ctl = create(ancestor, "integer x = 40\ninteger width = 400\ninteger height = 100");
        // An x of 40 units is 10 pixels. The check also fails for a class whose window was made at
        // some default place.
        EXPECT_EQ(ws_rect_in_parent(ctl->hwnd).left, 10) << ancestor;
    }
    // An oval is created with success, as create() expects, and yet has no window of its own.
    EXPECT_FALSE(create("oval")->hwnd);
    // This goes round describe(), so that the expected null doesn't land in made_.
    EXPECT_FALSE(FN_FieldGetCtl(ctx, object("nonvisualobject", "")));
}

TEST_F(Descriptors, ControlsBeginWithTheirContents) {
    // The third state wins over checked: 2 is BST_INDETERMINATE, where checked alone would give 1.
    EXPECT_EQ(
        create("checkbox", "boolean checked = true\nboolean threestate = true\nboolean thirdstate = true")
            ->send(BM_GETCHECK),
        2);
    EXPECT_EQ(create("multilineedit", "integer limit = -1")->send(EM_GETLIMITTEXT), 32768);
    // A position of -2 is valid only once the range reaches down to -5, so the range has to be in
    // place before the position counts.
    EXPECT_EQ(create("htrackbar", "integer minposition = -5\ninteger maxposition = 9\ninteger position = -2")
                  ->send(TBM_GETPOS),
              -2);
    // "1" is also the beginning of "10", which stands first because the list isn't sorted. A
    // search by prefix would select index 0, so the match must be exact.
    const FN_CTLREF list = create(
        "dropdownlistbox", "boolean sorted = false\nstring text = \"1\"\nstring item[] = {\"10\", \"1\"}");
    EXPECT_EQ(list->send(CB_GETCURSEL), 1);
}

TEST_F(Descriptors, TheRegistryFindsAndReleases) {
    const FN_CTLREF button = create("commandbutton");
    const FN_CTLREF line = create("line");
    const WsWindow window = button->hwnd;
    // The procedure is noted before FN_CtlSubclass replaces it, to be compared again after the
    // release.
    const WsWindowProc own = ws_window_proc(window);
    FN_ActObjRegister(button, parent());
    FN_ActObjRegister(line, parent());
    FN_CtlSubclass(*button);
    EXPECT_NE(ws_window_proc(window), own);
    EXPECT_EQ(FN_ActObjFromHwnd(window), button);
    // The line is looked up by its instance, the button by its window, so both ways into the
    // registry are tried.
    EXPECT_EQ(FN_ActObjFromInstance(ctx, line->instance.get()), line);
    EXPECT_EQ(FN_ActObjCountOwned(ctx, parent()), 2u);

    EXPECT_TRUE(FN_WindowRelease(ctx, parent()));
    EXPECT_FALSE(button->alive());
    EXPECT_FALSE(FN_ActObjFromHwnd(window));
    // The release has also undone the subclassing, so the window answers with the procedure it had
    // at first.
    EXPECT_EQ(ws_window_proc(window), own);
}

TEST(WindowSizes, AStoredSizeKeepsItsClientArea) {
    for (const uint32_t style : {WS_OVERLAPPEDWINDOW, WS_CAPTION, WS_BORDER, 0u}) {
        const WsSize reckoned = FN_NormalizeWindowSize(style, WS_EX_CLIENTEDGE, true);
        // What FN_NormalizeWindowSize reckons is taken off the stored 400 by 300, and the rest is
        // the client area. If it reckoned a width of 10, the client would be 390 wide. The real
        // frame put round that client must then give the same size as FN_RealWindowSize, so all
        // three calls need the same styles.
        const WsRect client = {0, 0, 400 - reckoned.width, 300 - reckoned.height};
        EXPECT_TRUE(FN_RealWindowSize({400, 300}, style, WS_EX_CLIENTEDGE, true) ==
                    ws_frame_round(client, style, WS_EX_CLIENTEDGE, true).size())
            << style;
    }
}

} // namespace
