// Messages become events: the maps, what counts as processed, and records that native senders get back.
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fntask.h"
#include "host/descriptors/fnunits.h"
#include "host/events/fnfire.h"
#include "host/run/fnpump.h"
#include "host/windows/fnwindow.h"
#include "numbers/fields.h"
#include "support/source_library.h"
#include "ws/controls/dates/ws_date_picker.h"
#include "ws/controls/lists/ws_list_box.h"
#include "ws/controls/views/ws_list_view.h"
#include "ws/ws_input.h"

using namespace events;

namespace {

// The maps are tried at both sides of their limits, where an index that is off by one would show.
// Custom events count from 1 and messages from WM_USER + 0, so WM_USER + 74 is the 75th and last.
// 1346 is WM_USER + 322, far beyond that range, and has a meaning only in the map for Rowboard.
TEST(EventMaps, TheirEdges) {
    EXPECT_EQ(FN_MessageEvent(WM_CREATE), FN_UNMAPPED);
    EXPECT_EQ(FN_MessageEvent(WM_USER + 74), kxm_custom75);
    EXPECT_EQ(FN_MessageEvent(WM_USER + 75), FN_UNMAPPED);
    EXPECT_EQ(FN_MessageEvent(WM_USER, FN_MESSAGE_MAP::ListBox), FN_UNMAPPED);
    EXPECT_EQ(FN_MessageEvent(1346, FN_MESSAGE_MAP::Rowboard), kxm_rbclosedropdown);

    // The same code means different things to different classes, or nothing: 17 is an event for a
    // date picker and none for a month calendar. The error codes are negative numbers in 16 bits,
    // so -1 comes as 0xFFFF and -2 as 0xFFFE.
    const struct {
        uint16_t class_id;
        uint16_t code;
        uint32_t event;
    } COMMANDS[] = {
        {classes::dropdownlistbox, 0xFFFF, kxm_cbnerrspace},
        {classes::dropdownlistbox, 0, FN_UNMAPPED},
        {classes::picturelistbox, 0xFFFE, kxm_lbnerrspace},
        {classes::userobject, 24, kxm_uonexternal25},
        {classes::userobject, 28, kxm_uondragwithin},
        {classes::userobject, 29, FN_UNMAPPED},
        {classes::olecontrol, 16, kxm_bnsetfocus},
        {classes::olecontrol, 41, kxm_omnsaveobject},
        {classes::treeview, 89, FN_UNMAPPED},
        {classes::treeview, 93, kxm_tvndragwithin},
        {classes::datepicker, 17, kxm_bnkillfocus},
        {classes::datepicker, 91, kxm_dragenter},
        {classes::monthcalendar, 17, FN_UNMAPPED},
        {classes::inkedit, 1548, kxm_inkemodified},
        {classes::groupbox, 0, FN_UNMAPPED},
        {classes::transaction, 0, FN_UNMAPPED},
    };
    for (const auto& [class_id, code, event] : COMMANDS)
        EXPECT_EQ(FN_CommandEvent(class_id, code), event) << class_id << ", " << code;
}

// A test compiles a window with one control, sends that control real messages and reads from its
// tag what the scripts saw. open() has to come first, since seen() reads through the control that
// it finds.
class Firing : public SourceLibrary {
protected:
    // The windows are destroyed while their instance is still held, and only then is the instance
    // released.
    void TearDown() override {
        FN_DestroyAllWindows(ctx);
        window_.release(ctx);
    }

    // Opens a window with one control, whose scripts leave what they have seen in its tag.
    FN_CTLDATA& open(const std::string& ancestor, const std::string& members, const std::string& scripts) {
        compile({{u"app.apl", "global type app from application\nend type\n"}});
        ob_set_default_appl(ctx, library(), u"app");
        // `members` lands inside the control's type, where events are declared and tied to message
        // names. `scripts` follows its `end type`.
        compile({{u"w_a.win", "global type w_a from window\nboolean visible = false\nend type\ntype c from " +
                                  ancestor + " within w_a\n" + members + "\nend type\n" + scripts + "\n"}});
        start_application(u"app");
        window_ = ob_create_obinst(ctx, key(u"w_a"));
        EXPECT_TRUE(FN_WindowOpen(ctx, window_.get(), 0));
        // The descriptor comes from the registry, so the window must be open by now. control_
        // keeps hold of it, and the returned reference is good as long as the fixture holds it.
        control_ = FN_ActObjFromInstance(ctx, window_.get())->children.at(0);
        return *control_;
    }

    std::string seen() const { return shr_to_utf8(control_->fields().text(fields::graphicobject::tag)); }

private:
    RootHolder window_;
    FN_CTLREF control_;
};

TEST_F(Firing, AProcessedKeyGetsNoDefaultProcessing) {
    FN_CTLDATA& list =
        open("listbox", "string item[] = {\"a\", \"b\", \"c\"}\nevent key kxm_keydown",
             "event key;\ntag += String(keyflags)\nmessage.processed = keyflags = 1\nend event");
    // The script marks the key as processed only when keyflags is 1, which is with Shift. The
    // selection then stays at 0, and without Shift it moves on to 1. The tag gathers both values
    // as "10". The round without Shift comes last, so the key isn't left down.
    for (const bool with_shift : {true, false}) {
        list.send(LB_SETCURSEL, 0);
        ws_set_key_down(VK_SHIFT, with_shift);
        // The key is posted and taken from the queue again because FN_DeliverMessage is what is
        // tried here. It must skip the default processing of a processed key.
        ws_post(list.hwnd, WM_KEYDOWN, VK_DOWN);
        for (WsMessage message; ws_peek(&message, WsPeek::Remove);)
            FN_DeliverMessage(ctx, message);
        EXPECT_EQ(list.send(LB_GETCURSEL), with_shift ? 0 : 1);
    }
    EXPECT_EQ(seen(), "10");
}

TEST_F(Firing, OtherGetsWhatHasNoScriptUnlessEventsAreSuspended) {
    // 258 is WM_CHAR. All other messages also reach this script, and it returns early so that they
    // don't overwrite the tag.
    FN_CTLDATA& edit = open("singlelineedit", "",
                            "event other;\nif message.messagenumber <> 258 then return 0\n"
                            "tag = String(wparam) + \" \" + String(lparam)\nreturn -7\nend event");
    EXPECT_EQ(edit.send(WM_CHAR, u'a', 1), -7);
    EXPECT_EQ(seen(), "97 1");
    ctx->taskinfo->suspended = true;
    edit.send(WM_CHAR, u'b', 1);
    // Only "b" is there, so the suspended event let the edit do its own work, and the earlier "a"
    // never reached it.
    EXPECT_EQ(ws_window_text(edit.hwnd), u"b");
    EXPECT_EQ(FN_CtlTriggerEvent(edit, kxm_other).status, RT_FAILED);
    ctx->taskinfo->suspended = false;
    // Triggering an event that has no script reports just that. It doesn't fall through to
    // `other`, though this control has a script for it.
    EXPECT_EQ(FN_CtlTriggerEvent(edit, kxm_char).status, RT_NOT_OPENED);
}

TEST_F(Firing, RecordsAndBuffersGoBackToTheirSender) {
    FN_CTLDATA& list =
        open("listbox",
             "string item[] = {\"abc\"}\nevent area kxm_lbgetitemrect\n"
             "event whole kxm_gettext\nevent one kxm_lbgettext",
             "event area;\nleft += 40; top += 80; right += 120; bottom += 160\nreturn 1\nend event\n"
             "event whole;\nbuffer = \"0123456789\"\nreturn 1\nend event\n"
             "event one;\nbuffer = \"0123456789\"\nreturn 1\nend event");
    // These are numbers counted from WM_USER and not the LB_GETITEMRECT and LB_GETTEXT of Win32.
    constexpr uint32_t GET_ITEM_RECT = WM_USER + 25, GET_TEXT = WM_USER + 10;
    WsRect rect = {10, 9, 30, 90};
    list.send(GET_ITEM_RECT, 0, &rect);
    // The script works in units and the sender in pixels: 10 pixels plus 40 units is 20, and 30
    // plus 120 units is 60. The vertical checks allow one pixel for rounding.
    EXPECT_EQ(rect.left, 20);
    EXPECT_EQ(rect.right, 60);
    EXPECT_NEAR(rect.top, 9 + fn_pixels_down(80), 1);
    EXPECT_NEAR(rect.bottom, 90 + fn_pixels_down(160), 1);
    // The event must still run and return 1, but 12345 may not be read or written as an address.
    EXPECT_EQ(list.send(GET_ITEM_RECT, 0, intptr_t{12345}), 1) << "a number is no rectangle";

    std::u16string buffer = u"........";
    list.send(WM_GETTEXT, 5, ws_address(buffer));
    // WM_GETTEXT brings its size, 5, so five characters are written, and the dots after them stay
    // as they were.
    EXPECT_EQ(buffer, u"01234...");
    buffer = u"........";
    list.send(GET_TEXT, 0, ws_address(buffer));
    // This message has no size, so the text already in the buffer sets the limit: eight dots make
    // room for eight digits.
    EXPECT_EQ(buffer, u"01234567");
}

TEST_F(Firing, AListViewTellsWhatHasChanged) {
    FN_CTLDATA& view =
        open("listview", "",
             "event itemchanging;\ntag = String(index) + String(focuschange) + String(hasfocus) + &\n"
             "String(selectionchange) + String(selected) + String(otherchange)\nreturn 1\nend event");
    // Item 4 counts from 0 and is index 5 in the script. The focus is in the old state only, so it
    // has changed and is gone. The selection is in the new state only, so it has changed and is
    // there.
    WsListNotify notice = {.head = {view.hwnd, 0, LVN_ITEMCHANGING},
                           .item = 4,
                           .new_state = LVIS_SELECTED,
                           .old_state = LVIS_FOCUSED,
                           .changed = LVIF_STATE};
    EXPECT_EQ(ws_send(view.owner, WM_NOTIFY, 0, ws_address(&notice)), 1);
    EXPECT_EQ(seen(), "5truefalsetruetruefalse");
    notice.new_state = ws_state_image_bits(WS_ITEM_CHECKED);
    // The script returns 1 whenever it runs, but a change of the state image, here to checked,
    // gets 0 back.
    EXPECT_EQ(ws_send(view.owner, WM_NOTIFY, 0, ws_address(&notice)), 0);
}

TEST_F(Firing, AScriptReadsTheTextThatWasTypedIntoADatePicker) {
    FN_CTLDATA& picker =
        open("datepicker", "",
             "event userstring;\ntag = userstr\ndtm = DateTime(2031-02-03, 04:05:06)\nend event");
    // The notice starts with GDT_NONE. The time that the script assigns has to come back in the
    // same record, marked as GDT_VALID.
    WsDateTextNotify notice = {.head = {picker.hwnd, 0, DTN_USERSTRING}, .text = u"soon", .flags = GDT_NONE};
    ws_send(picker.owner, WM_NOTIFY, 0, ws_address(&notice));
    EXPECT_EQ(seen(), "soon");
    EXPECT_EQ(notice.flags, GDT_VALID);
    // The day of the week is cleared, so that only the date and time from the script are compared.
    notice.time.day_of_week = 0;
    EXPECT_EQ(notice.time, (WsSystemTime{2031, 2, 0, 3, 4, 5, 6}));
}

} // namespace
