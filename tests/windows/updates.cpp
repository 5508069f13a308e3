// An assignment to a field of a live control must leave it as it would have been made with that value.
#include "api/kxpainters.h"
#include "classes/queries/obvarinfo.h"
#include "h/obhost.h"
#include "host/descriptors/fnactobj.h"
#include "host/updates/fnrecreate.h"
#include "host/windows/fnwindow.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "support/source_library.h"
#include "ws/controls/lists/ws_list_box.h"
#include "ws/controls/tips/ws_tooltip.h"
#include "ws/controls/views/ws_list_view.h"
#include "ws/ws_numbers.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"
#include "ws/ws_stored_state.h"
#include "ws/ws_test_door.h"

#include <random>
#include <variant>

namespace {

using Value = std::variant<int32_t, std::u16string>;

// One row of the tables below: a control class, its first values, and the field names that a test
// skips, parted by spaces. The defaults allow a row to give just the class.
struct Subject {
    std::string ancestor;
    std::string values = "";
    // These count only when the control is made, change its size for good, or need a component that it lacks.
    std::string left_out = "";
    std::string changes = ""; // The window's open event does this to the control `it`.
};

// GoogleTest finds this by its name and the argument's type, and then shows a parameter as its
// class and not as raw bytes.
void PrintTo(const Subject& subject, std::ostream* out) {
    *out << subject.ancestor;
}

// All that the user and the window layer can tell of a control.
struct Appearance {
    // The facts are text, so that a failed comparison shows which of them differs. The pictures
    // are only compared for being equal.
    std::string facts;
    WsSurface picture;
};

// The tests compare a live control with a fresh one. declare() compiles the window w_a, make()
// gives a new instance of it and open() shows it. assign() changes a live control, while store()
// before open() gives a fresh one its value from the start. appearance_of() then turns each into
// something that can be compared.
class Updates : public SourceLibrary {
protected:
    // The windows go before the holders of their instances.
    void TearDown() override {
        FN_DestroyAllWindows(ctx);
        windows_.clear();
    }

    void declare(const Subject& subject) {
        start_application();
        // A line has end points where the other classes have a width and a height.
        const std::string place = subject.ancestor == "line" ? "integer endx = 400\ninteger endy = 200\n"
                                                             : "integer width = 400\ninteger height = 288\n";
        // `it` has to be the last control declared, since control_of() takes the last one in the
        // window's list. `first` gives it a sibling that comes before it.
        compile(
            {{u"w_a.win", "global type w_a from window\ninteger width = 600\ninteger height = 500\nend type\n"
                          "event open\n" +
                              subject.changes +
                              "\nend event\n"
                              "type first from listbox within w_a\ninteger taborder = 1\nend type\n"
                              "type it from " +
                              subject.ancestor + " within w_a\n" + place + subject.values + "\nend type\n"}});
    }

    // Instances share the one compiled class, so several windows can be open at once, and a field
    // index found in one is good for all of them.
    OB_OBJECT* make() { return windows_.emplace_back(ob_create_obinst(ctx, key(u"w_a"))).get(); }

    FN_FIELDS control_of(OB_OBJECT* window) {
        return {ctx, FN_FIELDS{ctx, window}.objects(fields::window::control).back().get()};
    }

    OB_OBJECT* open(OB_OBJECT* window) {
        EXPECT_TRUE(FN_WindowOpen(ctx, window, 0));
        settle();
        return window;
    }

    // The descriptor is looked up anew at each call, through the instance, because an update may
    // have given the control another window.
    FN_CTLREF descriptor_of(OB_OBJECT* window) {
        return FN_ActObjFromInstance(ctx, control_of(window).instance);
    }

    Appearance appearance_of(OB_OBJECT* window) {
        const WsWindow frame = FN_ActObjFromInstance(ctx, window)->hwnd;
        const FN_CTLREF ctl = descriptor_of(window);
        // Painting that is still waiting has to happen before anything is measured or pictured.
        settle();
        const WsRect rect = ws_rect_in_parent(ctl->hwnd);
        // Font and pointer are compared as handles. That works between two controls because equal
        // descriptions share one cached object. After std::hex all numbers are hexadecimal, the
        // count of tips too.
        std::ostringstream facts;
        facts << rect.left << ' ' << rect.top << ' ' << rect.width() << ' ' << rect.height() << " style "
              << std::hex << ws_style(ctl->hwnd) << ' ' << ws_ex_style(ctl->hwnd) << " id "
              << ws_window_id(ctl->hwnd) << " font " << ctl->send(WM_GETFONT) << " pointer " << ctl->cursor
              << " key " << ctl->accelerator << " tips "
              << ws_send(FN_ActObjWindowInfo(frame)->tooltip, TTM_GETTOOLCOUNT) << " drags " << ctl->dragAuto;
        // The picture covers the whole window with its frame, and only the client area is kept.
        // With the window at 100, 100 and its client area at 108, 131, copying starts at 8, 31.
        // The siblings of the control are in it too, so harm done to them also shows.
        const WsRect client = ws_client_screen_rect(frame);
        WsSurface inside(client.size());
        inside.copy({}, door_.picture(frame),
                    WsRect::at(client.origin() - ws_window_rect(frame).origin(), client.size()));
        return {facts.str(), std::move(inside)};
    }

    // Switches and choices are read as integers, so a Value needs only two kinds: a number or a
    // text.
    Value read(const FN_FIELDS& in, uint32_t field) {
        const uint32_t type = ob_get_field_type(ctx, in.instance, field);
        return type == OB_STRING ? Value(in.text(field))
               : type == OB_LONG ? in.long_value(field)
                                 : in.integer(field);
    }

    // The kind of the value must suit the field. A number is stored as long or integer by the
    // field's own type, just as read() fetched it.
    void store(const FN_FIELDS& in, uint32_t field, const Value& value) {
        if (const auto* text = std::get_if<std::u16string>(&value))
            in.set_text(field, *text);
        else if (ob_get_field_type(ctx, in.instance, field) == OB_LONG)
            in.set_long(field, std::get<int32_t>(value));
        else
            in.set_integer(field, std::get<int32_t>(value));
    }

    // Storing alone changes only the field. FN_FieldUpdate then carries the change over to the
    // live control, and the tests are about this second step.
    void assign(OB_OBJECT* window, uint32_t field, const Value& value) {
        store(control_of(window), field, value);
        EXPECT_TRUE(FN_FieldUpdate(ctx, control_of(window).instance, field, 0));
    }

    // These are its texts, numbers, switches and choices.
    std::vector<OB_VAR_INFO> fields_of(OB_OBJECT* instance, const std::string& left_out) {
        uint32_t count = 0;
        // The array belongs to the caller. It is copied and then freed through the same context.
        OB_VAR_INFO* all = ob_get_obinst_field_info(ctx, instance, &count, true);
        std::vector<OB_VAR_INFO> found(all, all + count);
        ob_free_memory(ctx, all);
        std::erase_if(found, [&](const OB_VAR_INFO& field) {
            // A choice counts by its enum name, whatever its type is. Arrays are dropped below,
            // since a Value can't hold them.
            const bool plain = field.enum_name || field.type == OB_STRING || field.type == OB_INT ||
                               field.type == OB_LONG || field.type == OB_BOOL;
            // The spaces round both strings make only whole names match. Without them a left-out
            // "maskdatatype" would take "mask" with it.
            return !plain || field.value.is_array() ||
                   (' ' + left_out + ' ').find(' ' + shr_to_utf8(field.name) + ' ') != std::string::npos;
        });
        return found;
    }

    static Value another_value(const OB_VAR_INFO& field, const Value& now) {
        // These two border styles are swapped for each other, so a change of border is one that
        // can be seen.
        constexpr int32_t BOX = 2, RAISED = 6;
        const std::string name = shr_to_utf8(field.name);
        // facename is asked for before the general ending "name", which it has as well. Otherwise
        // it would get the name of a picture.
        if (field.type == OB_STRING)
            return name == "pointer"        ? u"Cross!"
                   : name == "facename"     ? u"Serif"
                   : name.ends_with("name") ? u"Save!"
                                            : u"12";
        const int32_t number = std::get<int32_t>(now);
        // Other choices go from 1 to 2 and from anything else to 1, so they stay among the first
        // values of their type.
        if (field.enum_name)
            return name == "borderstyle" ? (number == BOX ? RAISED : BOX) : number == 1 ? 2 : 1;
        // A switch is turned round, and a long, which is mostly a colour here, gets a fixed value
        // whatever it was.
        if (field.type != OB_INT)
            return field.type == OB_BOOL ? !number : 0x3060C0;
        // 24 units are 6 pixels across, enough to see a move or a change of size. A weight of 700
        // is bold.
        return name == "textsize" ? -13 : name.ends_with("weight") ? 700 : number + 24;
    }

    static void settle() {
        // This empties the queue, including the messages that the dispatched ones add to it.
        for (WsMessage message; ws_peek(&message, WsPeek::Remove);)
            ws_dispatch(message);
    }

    WsTestDoor door_;

private:
    std::vector<RootHolder> windows_;
};

class EveryField : public Updates, public testing::WithParamInterface<Subject> {
protected:
    std::vector<OB_VAR_INFO> assignable_fields(OB_OBJECT* instance) {
        return fields_of(instance, GetParam().left_out);
    }
};

// Each field in turn gets another value in a live control, which must then equal a fresh control
// that was opened with that value. After that the old value goes back, and the control must look
// as it did at first. So an update is checked in both directions.
TEST_P(EveryField, IsShownAsInAFreshControl) {
    declare(GetParam());
    OB_OBJECT* live = open(make());
    const Appearance at_first = appearance_of(live);
    const std::vector<OB_VAR_INFO> fields = assignable_fields(control_of(live).instance);
    // A list of fields that came out empty or too short would let the test pass without trying
    // anything.
    ASSERT_GE(fields.size(), 9u);
    for (const OB_VAR_INFO& field : fields) {
        SCOPED_TRACE(shr_to_utf8(field.name));
        const Value before = read(control_of(live), field.index);
        const Value value = another_value(field, before);
        assign(live, field.index, value);
        const Appearance updated = appearance_of(live);

        OB_OBJECT* fresh = make();
        // The value goes in before the window is opened, so the control is made with it and no
        // update takes part.
        store(control_of(fresh), field.index, value);
        const Appearance made = appearance_of(open(fresh));
        EXPECT_EQ(updated.facts, made.facts);
        EXPECT_TRUE(updated.picture == made.picture);
        // The fresh window is closed at once, so that it isn't there when the live one is looked
        // at again.
        ws_send(FN_ActObjFromInstance(ctx, fresh)->hwnd, WM_CLOSE);

        assign(live, field.index, before);
        const Appearance restored = appearance_of(live);
        // These stop the test, unlike the two checks above, because every later field starts from
        // this state and would fail with it.
        ASSERT_EQ(restored.facts, at_first.facts);
        ASSERT_TRUE(restored.picture == at_first.picture);
    }
}

// What one update leaves behind can show only after others.
TEST_P(EveryField, AreShownTogetherAsInAFreshControl) {
    // A round makes eight assignments before it compares, so 48 are made in all. The live control
    // is never set back between rounds.
    constexpr int32_t ROUNDS = 6;
    constexpr int32_t ASSIGNMENTS = 8;
    // With others these mean one thing when the control is made, and another when they are assigned.
    const std::string not_together = " resizable hsplitscroll showlist";
    declare(GetParam());
    OB_OBJECT* live = open(make());
    const std::vector<OB_VAR_INFO> fields =
        fields_of(control_of(live).instance, GetParam().left_out + not_together);
    // Each pair holds the first value and the other one. Choosing between two fixed values keeps
    // numbers from growing with each round.
    std::vector<std::pair<Value, Value>> values;
    for (const OB_VAR_INFO& field : fields) {
        const Value now = read(control_of(live), field.index);
        values.emplace_back(now, another_value(field, now));
    }

    // The generator gives the same numbers on every platform, and the remainder is taken from them
    // directly, so a seed repeats the same run anywhere.
    std::mt19937 random(GTEST_FLAG_GET(random_seed)); // --gtest_random_seed=N tries others.
    std::string history;
    for (int32_t round = 0; round < ROUNDS; ++round) {
        for (int32_t step = 0; step < ASSIGNMENTS; ++step) {
            const size_t which = random() % fields.size();
            // Two of three assignments take the other value, and the third goes back to the first
            // one.
            const bool other = random() % 3;
            assign(live, fields[which].index, other ? values[which].second : values[which].first);
            // The history is what a failure prints: a mark after a name means the other value, and
            // a bar ends a round. It gives the assignments in order, to be repeated by hand.
            history += ' ' + shr_to_utf8(fields[which].name) + (other ? "'" : "");
        }
        assign(live, fields::dragobject::visible, true); // A hidden control hasn't painted itself yet.
        OB_OBJECT* fresh = make();
        // The fresh control gets what the live one's fields say now, read back from it. A value
        // that an update has corrected is therefore passed on as corrected.
        for (const OB_VAR_INFO& field : fields)
            store(control_of(fresh), field.index, read(control_of(live), field.index));
        const Appearance updated = appearance_of(live);
        const Appearance made = appearance_of(open(fresh));
        // A mismatch ends the test, since the following rounds would only carry it further.
        ASSERT_EQ(updated.facts, made.facts) << history;
        ASSERT_TRUE(updated.picture == made.picture) << history;
        ws_send(FN_ActObjFromInstance(ctx, fresh)->hwnd, WM_CLOSE);
        history += " |";
    }
}

// Strings in one file are initialised from top to bottom, so these have to stand above the tables
// that are built from them.
const std::string WORDS = "string text = \"345\"\nlong backcolor = 16777215\n";
// The first item is the very text that another_value() gives to a text field, so a drop-down list
// can find and select it.
const std::string ITEMS = "string item[] = {\"12\", \"one\", \"two\"}\nlong backcolor = 16777215\n";
// The numbers leave room for a step of 24: the position goes to 74, which is still inside the
// range.
const std::string RANGE = "integer maxposition = 100\ninteger position = 50\n";
const std::string PICTURES = "picturewidth pictureheight picturemaskcolor";

// Each class stands here once, since it also names its test. The third part lists the fields that
// the tests must not assign.
const Subject SUBJECTS[] = {
    {"checkbox", WORDS + "boolean threestate = true"},
    {"radiobutton", WORDS},
    {"commandbutton", "string text = \"Press\""},
    {"picturebutton", "string text = \"Press\"\nstring picturename = \"Open!\"", "originalsize"},
    {"groupbox", WORDS},
    {"statictext", WORDS + "boolean border = true", "righttoleft"},
    {"statichyperlink", WORDS, "righttoleft"},
    {"picture", "string picturename = \"Open!\"\nboolean border = true", "originalsize"},
    {"picturehyperlink", "string picturename = \"Open!\"", "originalsize"},
    {"animation"},
    {"singlelineedit", WORDS},
    {"multilineedit", WORDS},
    {"editmask", "string mask = \"###\"\nlong backcolor = 16777215\nmaskdatatype maskdatatype = numericmask!",
     "mask maskdatatype hscrollbar vscrollbar autohscroll autovscroll"},
    {"richtextedit"},
    {"listbox", ITEMS},
    {"picturelistbox", ITEMS + "string picturename[] = {\"Open!\"}\ninteger itempictureindex[] = {1, 1, 1}",
     PICTURES},
    {"dropdownlistbox", ITEMS + "string text = \"two\"", "border showlist"},
    {"dropdownpicturelistbox", ITEMS + "boolean allowedit = true", "border " + PICTURES},
    {"listview", "long backcolor = 16777215"},
    {"treeview", "long backcolor = 16777215"},
    {"tab"},
    {"userobject", "boolean border = true", "objecttype"},
    {"hscrollbar", RANGE, "height stdheight"},
    {"vscrollbar", RANGE, "width stdwidth"},
    {"htrackbar", RANGE},
    {"vtrackbar", RANGE},
    {"hprogressbar", RANGE},
    {"vprogressbar", RANGE},
    {"monthcalendar", "boolean autosize = true", "autosize"},
    {"datepicker", "", "showupdown valueset"},
    {"rowboard"},
    {"graph"},
    {"olecontrol", "", "visible resizable"},
    {"olecustomcontrol", "",
     "visible textsize weight fontcharset fontpitch fontfamily facename italic underline"},
    {"inkedit"},
    {"inkpicture"},
    {"line"},
    {"oval"},
    {"rectangle"},
    {"roundrectangle"},
};

// GoogleTest needs names that differ, made of letters, digits and underscores. With no prefix
// given, a single class can be picked by its name in a filter.
INSTANTIATE_TEST_SUITE_P(, EveryField, testing::ValuesIn(SUBJECTS),
                         [](const auto& tested) { return tested.param.ancestor; });

class ChangedControl : public Updates, public testing::WithParamInterface<Subject> {};

// What functions and the user have done to a control stands in no field, or only in some.
TEST_P(ChangedControl, StaysAsItIsWhenItsFieldsGetTheValuesThatTheyHave) {
    declare(GetParam());
    OB_OBJECT* live = open(make());
    const Appearance before = appearance_of(live);
    for (const OB_VAR_INFO& field : fields_of(control_of(live).instance, GetParam().left_out)) {
        SCOPED_TRACE(shr_to_utf8(field.name));
        const Value value = read(control_of(live), field.index);
        assign(live, field.index, another_value(field, value));
        assign(live, field.index, value);
        const Appearance after = appearance_of(live);
        EXPECT_EQ(after.facts, before.facts);
        EXPECT_TRUE(after.picture == before.picture);
    }
}

// This picture comes from memory and not from a name, so the rows that use it leave out
// picturename. Assigning that field would load another picture over it.
const std::string RED_PICTURE =
    "byte red[] = {71,73,70,56,57,97,1,0,1,0,128,0,0,255,0,0,0,0,255,44,0,0,0,0,1,0,1,0,0,2,2,68,1,0,59}\n"
    "it.SetPicture(Blob(red))";
// With the three items of ITEMS this makes 23, more than fit, so the place that a list is scrolled
// to matters as well.
const std::string LONGER_LIST =
    "integer item\nfor item = 1 to 20\nit.AddItem(\"added \" + String(item))\nnext\nit.SelectItem(9)";
// The picture is added first, because both items refer to it as number 1.
const std::string PICTURED_LIST =
    "it.AddPicture(\"Open!\")\nit.AddItem(\"added\", 1)\nit.AddItem(\"last\", 1)\nit.SelectItem(2)";

// The fields left out are those whose assignment replaces what the script did. The progress bar is
// at 200 in a range up to 500, so setting maxposition or position would undo that. In the
// single-line edit, "345" has its second character replaced and becomes "3typed5".
const Subject CHANGED[] = {
    {"picture", "string picturename = \"Open!\"", "picturename originalsize", RED_PICTURE},
    {"singlelineedit", WORDS, "textcase", "it.SelectText(2, 1)\nit.ReplaceText(\"typed\")"},
    {"multilineedit", WORDS, "text textcase",
     "it.ReplaceText(\"a~r~nb~r~nc~r~nd~r~ne~r~nf~r~ng~r~nh\")\nit.Scroll(2)"},
    {"editmask", "long backcolor = 16777215", "hscrollbar vscrollbar autohscroll autovscroll",
     "it.SetMask(numericmask!, \"#,##0\")\nit.text = \"1234\""},
    {"listbox", ITEMS, "sorted", LONGER_LIST + "\nit.SetTop(7)"},
    {"picturelistbox", "", "", PICTURED_LIST},
    {"dropdownlistbox", ITEMS, "", LONGER_LIST},
    {"dropdownpicturelistbox", "", "", PICTURED_LIST},
    {"listview", "long backcolor = 16777215\nlistviewview view = listviewreport!", "sorttype",
     "it.AddSmallPicture(\"Open!\")\nit.AddColumn(\"one\", left!, 150)\nit.AddColumn(\"two\", right!, 100)\n"
     "it.AddItem(\"b\", 1)\nit.AddItem(\"a\", 1)"},
    {"treeview", "long backcolor = 16777215", "sorttype",
     "long root\nit.AddPicture(\"Open!\")\nroot = it.InsertItemLast(0, \"root\", 1)\n"
     "it.InsertItemLast(root, \"b\", 1)\nit.InsertItemLast(root, \"a\", 1)\nit.ExpandItem(root)"},
    {"monthcalendar", "integer maxselectcount = 7", "autosize",
     "it.SetDateLimits(2003-01-01, 2005-12-31)\nit.SetToday(2004-02-02)\n"
     "it.SetSelectedRange(2004-02-10, 2004-02-12)\nit.SetBoldDate(2004-02-20, true)"},
    {"datepicker", "", "valueset", "it.SetValue(2004-02-01, 12:00:00)"},
    {"hprogressbar", "integer maxposition = 100", "maxposition position",
     "it.SetRange(0, 500)\nit.OffsetPos(200)"},
    {"htrackbar", RANGE, "", "it.SetSelectionRange(20, 40)"},
    {"graph", "", "", "it.AddSeries(\"s\")\nit.AddData(1, 5, \"a\")\nit.AddData(1, 3, \"b\")"},
    {"richtextedit", "", "", "it.ReplaceText(\"typed\")"},
    {"picturehyperlink", "string picturename = \"Open!\"", "picturename originalsize", RED_PICTURE},
};

INSTANTIATE_TEST_SUITE_P(, ChangedControl, testing::ValuesIn(CHANGED),
                         [](const auto& tested) { return tested.param.ancestor; });

// Whatever can be seen through a control has to follow what lies behind it.
TEST_F(Updates, ControlsInAPileAreShownAsInAFreshWindow) {
    constexpr int32_t ASSIGNMENTS = 40;
    // The comparison comes at steps 0, 4, 8 and so on, so changes pile up between two of them.
    constexpr int32_t AT_ONCE = 4;
    // 536870912 is 0x20000000, the colour that stands for transparent, so what lies behind these
    // controls shows through.
    const std::string clear = "long backcolor = 536870912\n";
    const std::pair<std::string, std::string> PILE[] = {
        {"picture", "string picturename = \"Open!\""},
        {"statictext", clear + "string text = \"Static\""},
        {"checkbox", clear + "string text = \"Check\""},
        {"rectangle", "long fillcolor = 255"},
        {"singlelineedit", clear + "string text = \"Edit\""},
        {"htrackbar", "integer transparency = 40"},
        {"picturebutton", clear + "integer transparency = 40\nstring picturename = \"Save!\""},
        {"multilineedit", clear + "string text = \"Lines\""},
    };
    // These change which control lies on top, or has the focus, or keeps its image's size.
    const std::string left_out = "visible bringtotop taborder originalsize";

    start_application();
    std::string source =
        "global type w_a from window\ninteger width = 1600\ninteger height = 1200\nend type\n";
    // Every control is set 60 units further right and down than the one before. At 600 by 300
    // units it overlaps the next four at the start.
    for (int32_t place = 40; const auto& [ancestor, values] : PILE) {
        source += "type it_" + std::to_string(place) + " from " + ancestor +
                  " within w_a\ninteger x = " + std::to_string(place) +
                  "\ninteger y = " + std::to_string(place) + "\ninteger width = 600\ninteger height = 300\n" +
                  values + "\nend type\n";
        place += 60;
    }
    compile({{u"w_a.win", source}});

    std::mt19937 random(GTEST_FLAG_GET(random_seed));
    OB_OBJECT* live = open(make());
    std::string history;
    for (int32_t step = 0; step < ASSIGNMENTS; ++step) {
        const std::vector<WeakHolder> controls = FN_FIELDS{ctx, live}.objects(fields::window::control);
        // The window lists its controls in the order of their declaration, so the same index also
        // finds the row in PILE.
        const size_t which = random() % controls.size();
        const FN_FIELDS in = {ctx, controls[which].get()};
        const std::vector<OB_VAR_INFO> choice = fields_of(in.instance, left_out);
        const OB_VAR_INFO& field = choice[random() % choice.size()];
        // assign() reaches only the last control of a window, so its two steps are done here for
        // the chosen one.
        store(in, field.index, another_value(field, read(in, field.index)));
        EXPECT_TRUE(FN_FieldUpdate(ctx, in.instance, field.index, 0));
        history += ' ' + PILE[which].first + '.' + shr_to_utf8(field.name);
        if (step % AT_ONCE)
            continue;

        OB_OBJECT* fresh = make();
        const std::vector<WeakHolder> copies = FN_FIELDS{ctx, fresh}.objects(fields::window::control);
        for (size_t each = 0; each < controls.size(); ++each) {
            // All fields of all controls are copied, and not only those that were assigned, since
            // an update may also have corrected others.
            for (const OB_VAR_INFO& same : fields_of(controls[each].get(), left_out))
                store({ctx, copies[each].get()}, same.index, read({ctx, controls[each].get()}, same.index));
        }
        const Appearance updated = appearance_of(live);
        // Only the pictures count here. The facts would describe just the last control of the
        // pile.
        ASSERT_TRUE(updated.picture == appearance_of(open(fresh)).picture) << history;
        ws_send(FN_ActObjFromInstance(ctx, fresh)->hwnd, WM_CLOSE);
    }
}

// They would vanish until the next painting, which others' updates can show too early.
TEST_F(Updates, AListViewIsPaintedRoundItsTitles) {
    declare({"listview", "listviewview view = listviewreport!", "",
             "it.AddColumn(\"one\", left!, 150)\nit.AddItem(\"a\", 0)"});
    const FN_CTLREF view = descriptor_of(open(make()));
    const WsWindow titles = view->send(LVM_GETHEADER);
    // Painting that is due from opening is done first, so what is found below comes from the one
    // invalidation after it.
    ws_update_window(view->hwnd);
    ws_invalidate(view->hwnd);
    EXPECT_FALSE(ws_update_rect(view->hwnd).empty());
    // The titles are a window of their own inside the view. They must not be drawn into it when
    // the view is painted, and so they stay out of its invalid area.
    EXPECT_TRUE(ws_update_rect(titles).empty());
}

TEST_F(Updates, ANewListHasTheItemsAndTheRankOfTheOld) {
    declare({"listbox", "boolean sorted = false\nstring item[] = {\"gone\", \"b\"}"});
    OB_OBJECT* window = open(make());
    const FN_CTLREF list = descriptor_of(window);
    // The window's list now differs from the item field: "gone" is deleted, and "a" is added at
    // the end with 7 as its data. No field knows of that 7, so a list that was refilled from the
    // field would lose it.
    list->send(LB_DELETESTRING, 0);
    list->send(LB_SETITEMDATA, list->send(LB_ADDSTRING, 0, u"a"), 7);
    const WsWindow old = list->hwnd, in_front = ws_previous_sibling(old);
    // This sibling is made outside the descriptors and lies behind the list. It shows whether the
    // new window takes the old one's rank or goes to an end.
    const WsWindow behind =
        ws_create_window({.class_name = WS_LIST_BOX_CLASS, .style = WS_CHILD, .parent = list->parentWnd});
    // The scrolling moves the list to -5 while its y field still says 0. The new window has to go
    // where the old one was and not where the field puts it.
    ws_scroll_window(list->parentWnd, {0, -5});

    assign(window, fields::listbox::sorted, true);
    // Sorting is settled when a list box is made, so the assignment replaces the window. The
    // descriptor stays the same and now has the new handle.
    EXPECT_FALSE(ws_is_window(old));
    EXPECT_EQ(ws_children(list->parentWnd), (std::vector{in_front, list->hwnd, behind}));
    EXPECT_EQ(ws_rect_in_parent(list->hwnd).top, -5);
    EXPECT_EQ(list->send(LB_GETCOUNT), 2);
    // The list is sorted now, so "a" has moved from 1 to 0, and its data must have moved along.
    EXPECT_EQ(list->send(LB_FINDSTRINGEXACT, -1, u"a"), 0);
    EXPECT_EQ(list->send(LB_GETITEMDATA, 0), 7);
}

TEST_F(Updates, AListGivesUpABarThatItWasNotShowing) {
    declare({"listbox", "boolean vscrollbar = true"});
    OB_OBJECT* window = open(make());
    // The list is empty and needs no bar, so nothing of it can be seen at this moment. The update
    // still has to take it away for good, or it would appear once the items below overflow the
    // list.
    assign(window, fields::listbox::vscrollbar, false);
    const FN_CTLREF list = descriptor_of(window);
    for (int32_t item = 0; item < 50; ++item)
        list->send(LB_ADDSTRING, 0, u"item");
    EXPECT_FALSE(ws_style(list->hwnd) & WS_VSCROLL);
}

TEST_F(Updates, AControlStaysWhenItsNewWindowCannotBeMade) {
    // The user object wraps a window of the native class that classname names, so a wrong name is
    // a simple way to make a creation fail.
    declare({"userobject", "userobjects objecttype = vbxvisual!\nstring classname = \"edit\""});
    OB_OBJECT* window = open(make());
    const FN_CTLREF object = descriptor_of(window);
    const WsWindow old = object->hwnd;
    const WsWindowProc procedure = ws_window_proc(old);
    // The name is only stored, without an update, so that the call below is the first to meet it.
    store(control_of(window), fields::userobject::classname, u"no such class");
    FN_CtlRecreate(ctx, old);
    // After the failure the old window must still be fully in use: registered, with the same
    // procedure, and named by the object's hwnd field.
    EXPECT_EQ(FN_ActObjFromHwnd(old), object);
    EXPECT_EQ(ws_window_proc(old), procedure);
    EXPECT_EQ(static_cast<WsWindow>(control_of(window).long_value(fields::userobject::hwnd)), old);
}

TEST_F(Updates, AssistiveProgramsHearOfNamesAndKeys) {
    using Edit = fields::singlelineedit;
    declare({"singlelineedit"});
    OB_OBJECT* window = open(make());
    // This takes away the events that opening the window has raised, so only those of the three
    // assignments are left to compare.
    ws_take_accessible_events();
    assign(window, Edit::accessiblename, u"Name");
    assign(window, Edit::accessibledescription, u"Yours");
    assign(window, Edit::accelerator, 'n');
    const WsWindow edit = descriptor_of(window)->hwnd;
    // The numbers are the Windows events for a changed name, description and accelerator. Each
    // assignment raises one of them, in that order, and nothing else.
    EXPECT_EQ(ws_take_accessible_events(),
              (std::vector<WsAccessibleEvent>{{0x800C, edit, 0}, {0x800D, edit, 0}, {0x8012, edit, 0}}));
}

} // namespace
