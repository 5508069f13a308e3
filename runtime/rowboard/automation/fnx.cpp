/*
 * Answers questions about a window, and carries out commands on it, from nothing but its handle.
 * The window and menu functions look up the session's own records for the handle, while the
 * Rowboard ones call the engine through fn_rb, either with the window itself or with the engine's
 * handle that object_of reads from it. Arguments and column types are checked before the engine is
 * asked for an item, and its answers are then reduced to the plain numbers that the caller
 * expects. Most texts leave through hand_over, which sets the rule for buffers and lengths.
 */
#include "rowboard/automation/fnx.h"

#include "classes/queries/obclassinfo.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnclassdata.h"
#include "host/menus/fnmenuitem.h"
#include "numbers/classes.h"
#include "ole/fnolesettings.h"
#include "os/os_thread.h"
#include "rowboard/fnrbcall.h"

namespace {

// Gives the full length even when the text is cut, so a caller can see that its buffer was too
// small: "Customer" with a length of 4 leaves "Cus" and gives 8. A result of 0 means either an
// empty text or a buffer that can't be used.
int32_t hand_over(std::u16string_view text, char16_t* buffer, int32_t length) {
    if (!buffer || length < 1)
        return 0;
    // The whole buffer is cleared, not just the end of the text, so it must really have room for
    // `length` characters. As at most length - 1 are copied, the last one stays 0 and terminates
    // the text.
    std::fill_n(buffer, length, 0);
    text.copy(buffer, length - 1);
    return static_cast<int32_t>(text.size());
}

// The engine keeps it in its window's first word.
RbHandle object_of(WsWindow window) {
    // The class is checked before the word is read, because in a window of another class that word
    // holds something else.
    return ws_is_of_class(window, FN_ROWBOARD_CLASS) ? static_cast<RbHandle>(ws_window_word(window, 0)) : 0;
}

RbType type_of(WsWindow window, RbColumn column) {
    return fn_rb(rbpos::column_type, object_of(window), column);
}

template <class Position>
int32_t at_pointer(Position position, WsWindow window, char16_t* buffer, int32_t length) {
    // It starts out zeroed, so a call that writes nothing leaves an empty text and a result of 0.
    RbPointerText text = {};
    fn_rb(position, window, &text);
    return hand_over(text.data(), buffer, length);
}

// The records of all the items in that menu's tree; none when it is no menu of a session of this thread.
FN_MENULIST items_round(WsMenu menu) {
    for (const WsWindow window : ws_thread_windows(os_thread_id())) {
        COB_THIS* ctx = FN_ActObjContext(window);
        // A menu is known only within its session, so each window's context is tried until one has
        // items for it. The search then widens from the first item's menu bar to the whole tree,
        // which lets a caller pass a submenu and still reach items elsewhere.
        if (const FN_MENULIST own = ctx && menu ? FN_MenuItemsOfMenu(ctx, menu) : FN_MENULIST(); !own.empty())
            return FN_MenuItemsOfTree(ctx, own.front()->menu_bar);
    }
    return {};
}

} // namespace

// --- Windows and menus -------------------------------------------------------------------------------------

int32_t FNX_IsKorvObject(WsWindow window) {
    return FN_ActObjFromHwnd(window) != nullptr;
}

int32_t FNX_ObjectClassName(WsWindow window, char16_t* buffer, int32_t length) {
    const FN_CTLREF ctl = FN_ActObjFromHwnd(window);
    const char16_t* name =
        ctl && ctl->instance ? ob_get_obinst_class_name(ctl->context, ctl->instance.get()) : nullptr;
    return name ? hand_over(name, buffer, length) : 0;
}

int32_t FNX_ObjectIUnknown(WsWindow window, KX_UNKNOWN** object) {
    const FN_CTLREF ctl = FN_ActObjFromHwnd(window);
    // All checks come before the pointer is written, so after -1 the caller's pointer is as it
    // was.
    if (!object || !ctl || !ctl->is(classes::olecontrol, classes::olecustomcontrol))
        return -1;
    KXROI_ControlGetIUnknown(*ctl, object);
    return 1;
}

int32_t FNX_GetMenuString(WsMenu menu, uint32_t id, char16_t* buffer, int32_t length) {
    for (const FN_MENUREF& item : items_round(menu)) {
        // An id of 0 matches nothing. The first match ends the search, and one with an empty text
        // gives 0, just like an item that isn't found.
        if (id && item->id == id)
            return hand_over(item->text, buffer, length) > 0;
    }
    return 0;
}

// --- Rowboards ---------------------------------------------------------------------------------------------

int32_t FNX_RowboardDescribe(WsWindow window, const char16_t* paths, char16_t* buffer, int32_t length) {
    if (!paths)
        return 0;
    // The text is only lent by the engine, so it has to be copied before free_window_answer ends
    // it. The length is kept in a variable for that reason.
    const int32_t full = hand_over(fn_rb_lent(fn_rb(rbpos::window_describe, window, paths)), buffer, length);
    fn_rb(rbpos::free_window_answer, window);
    return full;
}

int32_t FNX_RowboardGetBandAtPointer(WsWindow window, char16_t* buffer, int32_t length) {
    return at_pointer(rbpos::band_at_pointer, window, buffer, length);
}

int32_t FNX_RowboardGetObjectAtPointer(WsWindow window, char16_t* buffer, int32_t length) {
    return at_pointer(rbpos::item_at_pointer, window, buffer, length);
}

WsWindow FNX_RowboardGetChild(WsWindow window, const char16_t* column) {
    // Both start at 0, so a null column, or a call that fills in nothing, gives no window.
    RbHandle child = 0;
    RbWindow childs_window = 0;
    if (column)
        fn_rb(rbpos::child, object_of(window), column, &child, &childs_window);
    return childs_window;
}

int16_t FNX_RowboardGetCurrentColumn(WsWindow window) {
    // Negative answers are raised to 0, so a caller can't tell a failure from having no current
    // column.
    return static_cast<int16_t>(std::max(fn_rb(rbpos::window_column, window), 0));
}

int32_t FNX_RowboardGetCurrentRow(WsWindow window) {
    return std::max(fn_rb(rbpos::current_row, object_of(window)), 0);
}

int32_t FNX_RowboardGetRowCount(WsWindow window) {
    return std::max(fn_rb(rbpos::row_count, object_of(window)), 0);
}

int32_t FNX_RowboardGetItemString(WsWindow window, int32_t row, int16_t column, char16_t* buffer,
                                  int16_t length) {
    // The column's type is asked first, so on a mismatch the buffer is left untouched. Unlike the
    // functions that use hand_over, this one gives no length.
    if (!buffer || length < 1 || type_of(window, column) != RbType::String)
        return -1;
    return fn_rb_done(
        fn_rb(rbpos::window_text, window, row, column, buffer, length, RbBuffer::Current, false));
}

int32_t FNX_RowboardGetItemDateTime(WsWindow window, int32_t row, int16_t column, ShrDateTime* value) {
    if (!value || !rb_is_moment(type_of(window, column)))
        return -1;
    return fn_rb_done(fn_rb(rbpos::window_moment, window, row, column, value, RbBuffer::Current, false));
}

int32_t FNX_RowboardGetItemNumber(WsWindow window, int32_t row, int16_t column, double* value) {
    if (!value || !rb_is_number(type_of(window, column)))
        return -1;
    return fn_rb_done(
        fn_rb(rbpos::item_number, object_of(window), row, column, value, RbBuffer::Current, false));
}

// The engine's types are one more than these formats, and any other format means tab text.
int32_t FNX_RowboardSaveAs(WsWindow window, int32_t format, const char16_t* file, int32_t with_titles) {
    constexpr int32_t LAST_FORMAT = 12;
    // Formats 0 to 12 become types 1 to 13. As no type is 0, the sign is free to carry the titles:
    // format 0 with titles goes out as -1.
    const int32_t type = format >= 0 && format <= LAST_FORMAT ? format + 1 : RB_SAVE_TEXT;
    return fn_rb_sign(
        fn_rb(rbpos::save_as, object_of(window), with_titles ? -type : type, file, RbEncoding::Utf16Le));
}

int32_t FNX_RowboardSelectRow(WsWindow window, int32_t row, int32_t selected) {
    return fn_rb_sign(fn_rb(rbpos::select_row, object_of(window), row, selected != 0));
}

int32_t FNX_RowboardSetAllEvents(WsWindow window) {
    constexpr uint32_t LOW = 0xFFFFFFFF, HIGH = 0xFF800000;
    fn_rb(rbpos::event_mask, window, RbHandle{0}, LOW, HIGH);
    // The result depends on the handle alone, not on the engine's answer.
    return window ? 1 : -1;
}

int32_t FNX_RowboardSetCurrentColumn(WsWindow window, int16_t column) {
    return fn_rb_sign(fn_rb(rbpos::set_window_column, window, column));
}

int32_t FNX_RowboardSetCurrentRow(WsWindow window, int32_t row) {
    // The window itself is passed, so object_of's class check doesn't take place here, though it
    // does when the current row is read.
    return fn_rb_sign(fn_rb(rbpos::set_window_row, window, row));
}
