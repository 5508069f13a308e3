/*
 * Turns the parameters of a window message into the arguments of a script's event, and takes
 * changed arguments back into the message. make() prepares the argument cells and fills them from
 * left to right by the event's number; finish(), after the call, writes back what was passed by
 * reference and then frees the cells. The put functions share one running position and fit each
 * value to the type that the script has declared. Pixels become layout units on the way in and
 * pixels again on the way out, and indices from 0 become numbers from 1.
 */
#include "host/events/fnarguments.h"

#include "engine/calls/fncall.h"
#include "host/descriptors/fnctlclass.h"
#include "host/descriptors/fnunits.h"
#include "host/drag/fndrag.h"
#include "numbers/classes.h"
#include "rowboard/fnrowboard.h"
#include "rtc/rtc.h"
#include "ws/controls/dates/ws_date_picker.h"
#include "ws/controls/lists/ws_combo_box.h"
#include "ws/controls/lists/ws_list_box.h"
#include "ws/controls/tabs/ws_tab.h"
#include "ws/controls/views/ws_list_view.h"
#include "ws/controls/views/ws_tree_view.h"
#include "ws/ws_input.h"
#include "ws/ws_position.h"

using namespace events;
using Source = FN_EVENT_PARAMETERS::Source;

namespace {

// The sides of rectangles are of the type LONG, and aren't cut.
int32_t units_x(int32_t pixels) {
    // The pixels are first cut to 16 bits with their sign, so 65531 counts as -5. The result isn't
    // limited: at 96 pixels to the inch, 10000 pixels give 40000 units, more than a script's
    // integer holds.
    return FN_ConvertUnits(static_cast<int16_t>(pixels), FN_X_PIXELS_TO_UNITS);
}

int32_t units_y(int32_t pixels) {
    return FN_ConvertUnits(static_cast<int16_t>(pixels), FN_Y_PIXELS_TO_UNITS);
}

// Scripts count items from 1, and none is -1.
int32_t from_one(intptr_t index) {
    // Index 0 becomes 1, and every negative index becomes -1.
    return index < 0 ? -1 : index + 1;
}

// A view can't be made from a null pointer. The one without data that stands for it here makes
// put_text() leave the argument as it is, whereas an empty text is put as such.
std::u16string_view if_any(const char16_t* text) {
    return text ? text : std::u16string_view();
}

bool is_between(uint32_t event, uint32_t first, uint32_t last) {
    return event >= first && event <= last;
}

} // namespace

// --- Cells -------------------------------------------------------------------------------------------------

bool FN_EVENT_ARGUMENTS::make(const RT_CALL& target, uint32_t vtable_id) {
    if (!rtRoutineInfo(ctx_, &target, vtable_id, &info_))
        return false;
    // When the second step fails, what the first has obtained is given back here.
    if (!rtInitializeInfoForCall(ctx_, &info_)) {
        rtRoutineInfoFree(ctx_, &info_);
        return false;
    }
    // A standard event is called with its cells as they were initialised. fill() looks at the
    // first cell without a test, so it must not run when there are none.
    if (event_ != FN_STANDARD_EVENT && !cells().empty())
        fill();
    return true;
}

void FN_EVENT_ARGUMENTS::finish() {
    if (cells().empty())
        return;
    // This has to come first, for the answers lie in the cells that are released below.
    write_back();
    for (OBDATA& cell : cells()) {
        // Arguments by reference are passed over here, as are cells that hold their value directly
        // or point to nothing.
        if (cell.is_packet() || cell.storage() != OB_KIND_POINTER || !cell.data)
            continue;
        cell.flags &= ~OB_REFERENCE; // It was read-only, and so has only been lent.
        rtDataFree(ctx_, &cell);
    }
    rtCleanupInfoAfterCall(ctx_, &info_);
    rtRoutineInfoFree(ctx_, &info_);
    // An argument may refer to this object, so it is released after the cells.
    if (pointed_at_)
        FN_RowboardReleaseObject(ctx_, std::move(pointed_at_));
}

// Null unless that argument is passed by reference.
OBDATA* FN_EVENT_ARGUMENTS::variable(uint32_t index) const {
    return index < cells().size() && cells()[index].is_packet() ? cells()[index].packet->cell : nullptr;
}

OBDATA* FN_EVENT_ARGUMENTS::next() {
    // The position advances even when the cell can't take a value, so a parameter that doesn't fit
    // leaves those after it in their places. Values beyond the last declared argument are dropped,
    // which lets an event declare fewer.
    const uint32_t index = filled_++;
    if (index >= cells().size() || cells()[index].is_array())
        return nullptr;
    return cells()[index].is_packet() ? variable(index) : &cells()[index];
}

// The declared type decides how much is kept: 0x12345 becomes 0x2345 in a word and 0x45 in a byte.
// A boolean looks at the low word only, so 0x10000 is false. Other types are left untouched, with
// their null flag.
void FN_EVENT_ARGUMENTS::put(int64_t number) {
    OBDATA* cell = next();
    if (!cell)
        return;
    if (cell->type == OB_BOOL)
        cell->value = ws_low(number) != 0;
    else if (cell->storage() == OB_KIND_WORD)
        cell->value = cell->type == OB_BYTE ? static_cast<uint8_t>(number) : ws_low(number);
    else if (cell->storage() == OB_KIND_HANDLE)
        cell->value = number;
    else if (cell->type == OB_LONG || cell->type == OB_ULONG)
        cell->value = static_cast<uint32_t>(number);
    else
        return;
    cell->flags &= ~OB_NULL;
}

void FN_EVENT_ARGUMENTS::put(std::initializer_list<int64_t> numbers) {
    for (const int64_t number : numbers)
        put(number);
}

// The position moves on before any test, so a missing text still uses up its argument. The null
// flag goes only when a text has really been made.
void FN_EVENT_ARGUMENTS::put_text(std::u16string_view text) {
    OBDATA* cell = next();
    if (!cell || cell->type != OB_STRING || !text.data())
        return;
    cell->text = fn_join(ctx_, {text}).text;
    if (cell->text)
        cell->flags &= ~OB_NULL;
}

void FN_EVENT_ARGUMENTS::put_object(OB_OBJECT* instance) {
    OBDATA* cell = next();
    if (!cell || !cell->is_object() || !instance)
        return;
    // The value takes over the cell's own type and flags, except that it isn't null.
    const OBDATA value = ob_node(instance, cell->flags & ~OB_NULL, cell->type);
    rtDataCopy(ctx_, cell, &value, false);
}

void FN_EVENT_ARGUMENTS::put_moment(const ShrDateTime& moment) {
    OBDATA* cell = next();
    if (!cell || cell->type != OB_DATETIME)
        return;
    // The cell gets a copy of its own, and stays as it was if none can be made.
    cell->datetime = ob_dup_time(ctx_, &moment);
    if (cell->datetime)
        cell->flags &= ~OB_NULL;
}

// --- What the long parameter leads to ----------------------------------------------------------------------

template <class Record>
Record* FN_EVENT_ARGUMENTS::record() const {
    // The long parameter is taken for an address only when the message is a native one. An event
    // that came in another way may carry any number there; the callers then put zeros or nothing.
    return parameters_.source == Source::Native ? ws_record<Record>(parameters_.lparam) : nullptr;
}

// --- From the message --------------------------------------------------------------------------------------

void FN_EVENT_ARGUMENTS::fill() {
    const int64_t word = parameters_.wparam;
    const int64_t value = parameters_.lparam;
    const bool is_native = ctl_ && parameters_.source == Source::Native;
    // A first argument of this type marks a drag event. It is tested before the ranges, so that
    // such an event gets its source whichever of them its number lies in.
    if (cells()[0].type == classes::dragobject)
        return fill_drag();
    // These range tests rely on the numbers of a control's events being consecutive.
    if (is_between(event_, kxm_rbnbacktabout, kxm_rbntreenodeselected) || event_ == kxm_rbnhtmlcontextapplied)
        return fill_from_engine(is_native ? reinterpret_cast<uintptr_t>(FN_RowboardEventRecord(*ctl_)) : 0);
    if (is_between(event_, kxm_lvnbegindrag, kxm_lvnsort) || event_ == kxm_lvnitemactivate)
        return fill_list_view();
    if (is_between(event_, kxm_tvnbegindrag, kxm_tvnsort))
        return fill_tree_view();
    if (is_between(event_, kxm_tcnclicked, kxm_tcnsetfocus))
        return fill_tab();

    switch (event_) {
    // clang-format off
    case kxm_atxambientchanged: case kxm_emsethandle: case kxm_emsetwordbreakproc: case kxm_getminmaxinfo:
    case kxm_nccreate: case kxm_paint:
        return put(value);
    case kxm_cbseteditsel:
        return put({ws_low(value), ws_high(value)});
    case kxm_hscrollclipboard: case kxm_vscrollclipboard: case kxm_initmenupopup: case kxm_lbselitemrange:
    case kxm_mouseactivate: case kxm_setcursor:
        return put({word, ws_low(value), ws_high(value)});
    case kxm_chartoitem: case kxm_vkeytoitem: case kxm_menuchar: case kxm_menuselect: case kxm_hscroll:
    case kxm_vscroll:
        return put({ws_low(word), ws_high(word), value});
    case kxm_command:
        return put({value, ws_low(word), ws_high(word)});
    case kxm_sbnthumbposition: case kxm_sbnthumbtrack:
        return put(ws_high(word));
    case kxm_keydown: case kxm_keyup: case kxm_syskeydown: case kxm_syskeyup:
        return fill_key(word);

    case kxm_mousemove: case kxm_lbuttonclk: case kxm_lbuttondblclk: case kxm_lbuttondown: case kxm_lbuttonup:
    case kxm_mbuttondblclk: case kxm_mbuttondown: case kxm_mbuttonup: case kxm_rbuttondblclk:
    case kxm_rbuttondown: case kxm_rbuttonup: case kxm_ncmousemove: case kxm_nclbuttondblclk:
    case kxm_nclbuttondown: case kxm_nclbuttonup: case kxm_ncmbuttondblclk: case kxm_ncmbuttondown:
    case kxm_ncmbuttonup: case kxm_ncrbuttondblclk: case kxm_ncrbuttondown: case kxm_ncrbuttonup: case kxm_size:
    case kxm_syscommand:
        put(word);
        [[fallthrough]];
    case kxm_move: case kxm_nchittest: case kxm_contextmenu: case kxm_help:
        // The word, where there is one, precedes across and down. These are script integers and
        // are limited: at 96 pixels to the inch, 10000 pixels across would be 40000 units and
        // become 32767.
        return put({fn_units_across(ws_unpack_point(value).x), fn_units_down(ws_unpack_point(value).y)});

    case kxm_cbdir: case kxm_cbfindstring: case kxm_cbfindstringexact: case kxm_cbinsertstring:
    case kxm_cbselectstring: case kxm_lbdir: case kxm_lbfindstring: case kxm_lbfindstringexact:
    case kxm_lbinsertstring: case kxm_lbselectstring: case kxm_emreplacesel:
        put(word);
        [[fallthrough]];
    case kxm_cbaddstring: case kxm_lbaddstring: case kxm_devmodechange: case kxm_settext: case kxm_wininichange:
        // The text is copied into the cell, so the script never works on the sender's memory.
        return put_text(ws_text(value));

    case kxm_cbgetlbtext: case kxm_lbgettext: case kxm_emgetline:
        put(word);
        [[fallthrough]];
    case kxm_askcbformatname: case kxm_gettext:
        // The script may answer in this argument, and write_back() puts its text into the same
        // buffer.
        return fill_buffer();

    case kxm_lbgetitemrect:
        put(word);
        [[fallthrough]];
    case kxm_emsetrect: case kxm_emsetrectnp: case kxm_emgetrect: case kxm_cbgetdroppedcontrolrect:
        return fill_rect();
    case kxm_windowposchanged: case kxm_windowposchanging:
        return fill_window_pos();

    case kxm_cbnselchange:
        // The selection is asked of the control, since the notification doesn't bring it. Without
        // a control the answer is -1, as for no selection.
        return put(ctl_ ? from_one(ctl_->send(CB_GETCURSEL)) : -1);
    case kxm_lbndblclk: case kxm_lbnselchange:
        return put(ctl_ ? from_one(ctl_->send(LB_GETCURSEL)) : -1);
    case kxm_dtpvaluechanged: case kxm_dtpuserstring:
        return fill_date_picker();
    case kxm_renfileexists: case kxm_reninputfieldselected: case kxm_renprintfooter: case kxm_renprintheader:
    case kxm_renkey:
        return fill_from_engine(is_native ? ctl_->ask(RTC_EVENT_RECORD) : 0);
    case kxm_precreatewindow:
        // Putting zeros isn't idle: it also takes the null flags off the three arguments.
        return put({0, 0, 0});
    case kxm_dbnotification: case kxm_dberror: case kxm_sqlpreview: // Their senders bring the arguments.
        return;
    default:
        return put({word, value});
        // clang-format on
    }
}

void FN_EVENT_ARGUMENTS::fill_key(uint32_t key) {
    constexpr uint32_t WITH_SHIFT = 1, WITH_CONTROL = 2;
    // The modifiers are read when the arguments are filled, not taken from the message. With both
    // keys down the flags are 3.
    put({key, (ws_key_is_down(VK_SHIFT) ? WITH_SHIFT : 0) | (ws_key_is_down(VK_CONTROL) ? WITH_CONTROL : 0)});
}

void FN_EVENT_ARGUMENTS::fill_rect() {
    const WsRect* given = record<WsRect>();
    // Without a record the four sides are 0, and not null.
    const WsRect rect = given ? *given : WsRect{};
    put({units_x(rect.left), units_y(rect.top), units_x(rect.right), units_y(rect.bottom)});
}

void FN_EVENT_ARGUMENTS::fill_window_pos() {
    const WsWindowPos* given = record<WsWindowPos>();
    const WsWindowPos place = given ? *given : WsWindowPos{};
    // The third and fourth measures are width and height, and not the right and bottom sides.
    put({place.behind, units_x(place.rect.left), units_y(place.rect.top), units_x(place.rect.width()),
         units_y(place.rect.height()), place.flags});
}

void FN_EVENT_ARGUMENTS::fill_buffer() {
    buffer_ = ws_buffer(parameters_.lparam);
    // The length that these messages give in the word parameter limits the buffer. For a line of
    // an edit control it stands in the buffer's first character instead, so it must be read before
    // an answer overwrites it.
    if (event_ == kxm_gettext || event_ == kxm_askcbformatname)
        buffer_ = buffer_.first(std::min<size_t>(parameters_.wparam, buffer_.size()));
    else if (event_ == kxm_emgetline && !buffer_.empty())
        buffer_ = buffer_.first(std::min<size_t>(buffer_[0], buffer_.size()));
    // The script sees the text up to the first zero, or the whole buffer if it has none.
    put_text({buffer_.begin(), std::ranges::find(buffer_, u'\0')});
}

// The record has a word for each argument: a number, or the address of a text or an instance.
void FN_EVENT_ARGUMENTS::fill_from_engine(uintptr_t record) {
    const std::span words = ws_records<const intptr_t>(record);
    // It stops at the shorter of the two, record or argument list. The declared type of each
    // argument decides whether its word is read as a text, an instance or a number.
    for (size_t index = 0; index < std::min(words.size(), cells().size()); ++index) {
        if (cells()[index].type == OB_STRING)
            put_text(ws_text(words[index]));
        else if (cells()[index].is_object())
            put_object(ws_record<OB_OBJECT>(words[index]));
        else
            put(words[index]);
    }
}

void FN_EVENT_ARGUMENTS::put_item_at_pointer() {
    // Not every class can find an item under the pointer; for the others the argument is -1.
    const auto find = ctl_ ? FN_ClassOf(*ctl_).item_at_pointer : nullptr;
    put(find ? find(*ctl_) : -1);
}

void FN_EVENT_ARGUMENTS::fill_drag() {
    const FN_CTLREF source = FN_DragSource(ctx_);
    // This also works in the event of a drop, because the source can be asked for until that has
    // returned.
    put_object(source ? source->instance.get() : nullptr);
    if (!ctl_)
        return;
    switch (event_) {
    // clang-format off
    case kxm_lbndragdrop: case kxm_lbndragwithin: case kxm_lvndragdrop: case kxm_lvndragwithin:
    case kxm_tcndragdrop: case kxm_tcndragwithin: case kxm_tvndragdrop: case kxm_tvndragwithin:
        return put_item_at_pointer();
    case kxm_rbndragdrop: case kxm_rbndragwithin: // clang-format on
        // The call gives the row and sets the object as well, so it must come before the next
        // line. The object is kept in a member because the script uses it until finish().
        put(FN_RowboardGetPointerRowObject(*ctl_, &pointed_at_));
        return put_object(pointed_at_.get());
    }
}

void FN_EVENT_ARGUMENTS::fill_list_view() {
    switch (event_) {
    case kxm_lvnclicked:
    case kxm_lvndoubleclicked:
    case kxm_lvnrclicked:
    case kxm_lvnrdoubleclicked: return put_item_at_pointer();
    case kxm_lvnsort:
        return put({ws_low(parameters_.lparam), ws_high(parameters_.lparam), ws_low(parameters_.wparam)});
    case kxm_lvnkeydown:
        if (const auto* notice = record<WsKeyNotify>())
            fill_key(notice->key);
        return;
    case kxm_lvnbeginlabeledit:
    case kxm_lvnendlabeledit:
        if (const auto* notice = record<WsListItemNotify>()) {
            put(from_one(notice->item.item));
            // A null text passes through as null, so a script can tell it from an empty label.
            put_text(if_any(notice->item.text.text));
        }
        return;
    }

    const auto* notice = record<WsListNotify>();
    if (!notice)
        return;
    put(from_one(event_ == kxm_lvncolumnclick ? notice->sub_item : notice->item));
    // The exclusive or leaves the state bits that have changed. If an item that had the focus (1)
    // is now also selected (3), the difference is 2: the focus hasn't changed and is there, the
    // selection has changed and is there, and nothing else differs.
    const uint32_t differing = notice->new_state ^ notice->old_state;
    put({differing & LVIS_FOCUSED, notice->new_state & LVIS_FOCUSED, differing & LVIS_SELECTED,
         notice->new_state & LVIS_SELECTED,
         notice->changed & ~LVIF_STATE || differing & ~(LVIS_FOCUSED | LVIS_SELECTED)});
}

void FN_EVENT_ARGUMENTS::fill_tree_view() {
    if (!ctl_)
        return;
    const auto put_item = [&](const WsTreeItem& item) {
        const auto number_of = FN_ClassOf(*ctl_).number_of_item;
        // Trees know their items by handles and scripts by numbers, which the class translates.
        // Without such a function the number is 0.
        put(number_of ? number_of(*ctl_, item.item) : 0);
    };
    switch (event_) {
    case kxm_tvnclicked:
    case kxm_tvndoubleclicked:
    case kxm_tvnrclicked:
    case kxm_tvnrdoubleclicked: return put_item_at_pointer();
    case kxm_tvnkeydown:
        if (const auto* notice = record<WsKeyNotify>())
            fill_key(notice->key);
        return;
    case kxm_tvnbeginlabeledit:
    case kxm_tvnendlabeledit:
        if (const auto* notice = record<WsTreeItemNotify>()) {
            put_item(notice->item);
            put_text(if_any(notice->item.text.text));
        }
        return;
    }

    const auto* notice = record<WsTreeNotify>();
    if (!notice)
        return;
    // These four events concern two items, the old one first. The others that come this far get
    // only the new one.
    if (event_ == kxm_tvndeleteitem || event_ == kxm_tvnselchanged || event_ == kxm_tvnselchanging ||
        event_ == kxm_tvnsort)
        put_item(notice->old_item);
    put_item(notice->new_item);
}

void FN_EVENT_ARGUMENTS::fill_tab() {
    if (event_ == kxm_tcnkeydown) {
        if (const auto* notice = record<WsKeyNotify>())
            fill_key(notice->key);
    } else if (event_ == kxm_tcnselchanged || event_ == kxm_tcnselchanging) {
        // Both indices are counted from 1 for the script: a change from tab 0 to tab 2 arrives as
        // 1 and 3.
        if (const auto* notice = record<WsTabNotify>())
            put({from_one(notice->current), from_one(notice->requested)});
    } else {
        put_item_at_pointer();
    }
}

void FN_EVENT_ARGUMENTS::fill_date_picker() {
    if (event_ == kxm_dtpvaluechanged) {
        if (const auto* notice = record<WsDateNotify>()) {
            put(notice->flags);
            put_moment(ws_date_time(notice->time));
        }
    } else if (const auto* notice = record<WsDateTextNotify>()) {
        put(GDT_VALID);
        put_text(if_any(notice->text));
        // The typed text need not have been understood as a date. The third argument then keeps
        // its null, which write_back() takes as no answer unless the script sets it.
        if (ws_time_is_valid(notice->time))
            put_moment(ws_date_time(notice->time));
    }
}

// --- Back into the message ---------------------------------------------------------------------------------

void FN_EVENT_ARGUMENTS::write_back() {
    const auto result = [&](uint32_t index) {
        return FnValue(ctx_, variable(index));
    };
    const auto write_rect = [&](uint32_t first) {
        const auto units = [&](uint32_t side) {
            return result(first + side).as<int32_t>();
        };
        // Nothing is written unless the first side is passed by reference and the message is
        // native. The sides are turned back into pixels by the same scale that fill_rect() used.
        if (WsRect* rect = variable(first) ? record<WsRect>() : nullptr) {
            *rect = {fn_pixels_across(units(0)), fn_pixels_down(units(1)), fn_pixels_across(units(2)),
                     fn_pixels_down(units(3))};
        }
    };
    switch (event_) {
    case kxm_cbgetlbtext:
    case kxm_lbgettext:
    case kxm_emgetline:
        // The text is the second argument, after the index. One character is kept for the
        // terminator, so a buffer of 10 takes 9 characters and a zero.
        if (!buffer_.empty() && variable(1)) {
            const FnText answer = result(1).as<FnText>().substr(0, buffer_.size() - 1);
            *std::ranges::copy(answer, buffer_.begin()).out = 0;
        }
        break;
    case kxm_askcbformatname:
    case kxm_gettext: // A text that fills the buffer has no terminator.
        if (variable(0)) {
            const FnText answer = result(0).as<FnText>().substr(0, buffer_.size());
            // What the answer leaves over is filled with zeros, so no rest of the former text
            // remains behind a shorter one.
            std::fill(std::ranges::copy(answer, buffer_.begin()).out, buffer_.end(), 0);
        }
        break;
    case kxm_emgetrect:
    case kxm_cbgetdroppedcontrolrect: return write_rect(0);
    // The item's number is argument 0, so the sides begin at 1.
    case kxm_lbgetitemrect: return write_rect(1);
    case kxm_dtpuserstring:
        if (auto* notice = record<WsDateTextNotify>()) {
            // Any value but 0 in the first argument rejects the text. The time is replaced only
            // when the script has left a date in the third; otherwise the control's own stays.
            notice->flags = result(0).as<uint32_t>() ? GDT_NONE : GDT_VALID;
            if (!result(2).is_null())
                notice->time = ws_system_time(result(2).as<ShrDateTime>());
        }
        break;
    }
}
