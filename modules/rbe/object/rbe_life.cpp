// The positions by which objects come and go, their windows, and the bridge's side of notifications.
#include "host/descriptors/fnclassdata.h"
#include "rbe/database/rbe_database.h"
#include "rbe/rbe_operations.h"
#include "rowboard/fnrowboard.h"
#include "rowboard/sql/rtdb_transaction.h"
#include "ws/draw/ws_objects.h"
#include "ws/ws_input.h"
#include "ws/ws_numbers.h"
#include "ws/ws_window.h"

namespace rbe {
namespace {

constexpr char16_t WINDOW_CLASS[] = u"kxrb126";
constexpr uint32_t OBJECT_WORD = 0;
// A window created with this bit gets its object but no view, so its messages go on to the default
// procedure.
constexpr uint32_t DATA_STORE_STYLE = 0x400;

// A window without an object shows nothing that could be scrolled.
void drop_scroll_bars(WsWindow window) {
    constexpr uint32_t BARS = WS_HSCROLL | WS_VSCROLL;
    // Setting a style can bring `WM_STYLECHANGED`, on which `window_procedure` may call this
    // again. The test ends that round, as the bars are gone by then.
    if (const uint32_t style = ws_style(window); style & BARS)
        ws_set_style(window, style & ~BARS);
}

// The creation's parameter is the object, which from then on ends with the window.
intptr_t window_procedure(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    // The object is bound before the lookup below, so that this message already reaches it and its
    // view. `of_window` needs both sides, the window's word and the object's `window`.
    if (number == WM_NCCREATE && !Object::of_window(window)) {
        const auto* creation = ws_record<WsCreation>(lparam);
        if (auto* object = static_cast<Object*>(creation ? creation->parameter : nullptr)) {
            ws_set_window_word(window, OBJECT_WORD, object->handle());
            object->window = window;
            if (!(creation->style & DATA_STORE_STYLE))
                object->view = make_grid(*object);
        }
    }
    // A script may destroy the object during the message; the hold keeps it in memory until the
    // procedure returns.
    const Hold object(Object::of_window(window));
    if (!object) {
        if (number == WM_NCCREATE || number == WM_STYLECHANGED)
            drop_scroll_bars(window);
        return ws_default_proc(window, number, wparam, lparam);
    }
    op::broadcast(*object, 0, number, wparam, lparam);
    const std::optional<intptr_t> answer =
        object->view ? object->view->message({window, number, wparam, lparam}) : std::nullopt;
    // The view has had this last message by now, while the object was still alive.
    if (number == WM_NCDESTROY)
        object->destroy();
    return answer ? *answer : ws_default_proc(window, number, wparam, lparam);
}

// A handle other than 0 decides alone; the window counts just when there is none.
Object* either(RbWindow window, RbHandle object) {
    return object ? Object::of(object) : Object::of_window(window);
}

} // namespace

// --- Windows -----------------------------------------------------------------------------------------------

void register_window_class() {
    ws_register_class({.name = WINDOW_CLASS,
                       .procedure = window_procedure,
                       .words = OBJECT_WORD + 1,
                       .style = CS_DBLCLKS,
                       .brush = ws_system_brush(COLOR_WINDOW)});
}

Object* Object::of_window(RbWindow window) {
    // The object must name the window in return, so a number left over in the word can't lead to
    // an object that belongs elsewhere.
    Object* object = of(static_cast<RbHandle>(ws_window_word(window, OBJECT_WORD)));
    return object && object->window == window ? object : nullptr;
}

WsWindow Object::owner_of_dialogs() const {
    return view ? ws_top_level(window) : ws_active_window();
}

bool Object::reads_right_to_left() const {
    return view && ws_style(window) & FN_ROWBOARD_DATA::RIGHT_TO_LEFT;
}

RbWindow op::make_window(const WsCreation* wanted, RbHandle object) {
    WsCreation creation = *wanted;
    creation.parameter = Object::of(object);
    // Windows refuses a child window without a parent, and a visible one would show up on the
    // desktop by itself.
    if (!creation.parent)
        creation.style &= ~(WS_CHILD | WS_VISIBLE);
    return ws_create_window(creation);
}

// An object works the same with and without a window, so the engine has nothing to prepare.
int32_t op::datastore_windows(bool) {
    return 1;
}

int32_t op::broadcast(Object& object, uint16_t, uint32_t message, uintptr_t, intptr_t lparam) {
    if (message == RTDB_DISCONNECT_NOTICE)
        hear_disconnect(object, reinterpret_cast<const DBI_CONNECTION*>(lparam));
    else if (message == FN_RBM_CANCEL_PRINT)
        cancel_print(object);
    return 0;
}

// --- Objects -----------------------------------------------------------------------------------------------

RbHandle op::create(const char16_t* text, RbErrors* errors, COB_THIS* ctx) {
    // A 0 has two causes. Either there was no handle, and `errors` stays untouched, or the text
    // held a mistake, which is handed over there.
    try {
        Object* made = Object::make(ctx, read_definition(text));
        if (!made)
            return 0;
        made->has_unknown_functions = true;
        return made->handle();
    } catch (const Mistake& mistake) {
        hand_over(mistake.told(), errors);
        return 0;
    }
}

void op::destroy(Object& object) {
    object.destroy();
}

void op::destroy_unused(Object& object) {
    object.destroy();
}

uintptr_t op::attach(Object& object, OB_OBJECT* instance, COB_THIS*) {
    // Without an instance `wants` refuses each event, so none is fired before this. The word for
    // item 0 is the bare handle.
    object.instance = instance;
    return object.member_word(0);
}

void op::set_libraries(Object& object, const char16_t* const* libraries, uint32_t count) {
    // A child that was already asked for isn't looked up again in the new libraries, since
    // `Object::child` keeps its first outcome.
    object.libraries.assign(libraries, libraries + count);
}

// A child has no window of its own, and is known by its parent's.
void op::child(Object& object, const char16_t* column, RbHandle* found, RbWindow* window) {
    // Without such a column or child both results stay unwritten, so the caller has to set them
    // beforehand.
    const RbColumn field = object.definition().number_of(column);
    if (const Object* child = field ? object.child(field) : nullptr) {
        *found = child->handle();
        *window = object.window;
    }
}

bool op::is_child(Object& object, RbWindow window) {
    return object.parent() && object.parent()->window == window;
}

// --- Notifications -----------------------------------------------------------------------------------------

void op::set_notify(Object& object, RbNotify entry) {
    object.notify_entry = entry;
}

void op::event_mask(RbWindow window, RbHandle handle, uint32_t low, uint32_t high) {
    // The high half is widened before the shift, as 32 bits can't be shifted by 32. A `high` of 1
    // and a `low` of 0 set bit 32.
    if (Object* object = either(window, handle))
        object->event_mask = uint64_t{high} << 32 | low;
}

const intptr_t* op::event_arguments(RbWindow window, RbHandle handle) {
    const Object* object = either(window, handle);
    // The arguments lie in a local record of `Object::notify`, so the pointer is good just until
    // that notification ends.
    return object && object->notification ? object->notification->arguments.data() : nullptr;
}

void op::event_result(RbWindow window, RbHandle handle, int32_t value) {
    if (const Object* object = either(window, handle); object && object->notification)
        object->notification->result = value;
}

const char16_t* op::message_text(Object& object) {
    // The pointer holds until the next `say` replaces the text.
    return object.last_message.c_str();
}

} // namespace rbe
