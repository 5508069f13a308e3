#include "native/extensions/kxvisual.h"

#include "classes/types/obtype.h"
#include "h/obhost.h"
#include "host/descriptors/fnactobj.h"
#include "native/extensions/kxnativecall.h"
#include "native/extensions/kxtext.h"
#include "os/os_module.h"
#include "ws/draw/ws_dc.h"
#include "ws/draw/ws_draw.h"
#include "ws/draw/ws_text.h"
#include "ws/ws_input.h"
#include "ws/ws_paint.h"
#include "ws/ws_position.h"
#include "ws/ws_window.h"

// The native object of a module's control, by which its window knows it.
constexpr char16_t OBJECT_PROPERTY[] = u"KXNativeObject";

// --- Visits ------------------------------------------------------------------------------------------------

namespace {

// For calls that make nothing in a session. After a fault the thread's session is as it was before.
bool run_guarded(const char16_t* operation, const auto& body) {
    const COB_THIS* ctx = rt_get_current_this();
    return ctx && ctx->extensions ? ctx->extensions->method->run_on_same_level(operation, body)
                                  : kx_run_guarded(operation, body);
}

// Runs a window's procedure, or what makes the window, like a method: an object whose instance is destroyed
// meanwhile ends afterwards, and nothing that is made in the session stays. But an error of a script that is
// called is told at once, or when the frame closes in which that was.
bool visit(KX_EXTENSION_STATE& state, const ObVexaDll* module, IKX_NativeObject* object,
           const char16_t* operation, const auto& body) {
    COB_THIS* ctx = state.ctx;
    const ContextScope scope(ctx);
    OBNativeMethod method(ctx, module ? module->is_unicode : state.bottom->is_unicode);
    method.object = object;
    const bool returned = method.run_on_same_level(operation, body);
    if (returned)
        method.close_open_frames();
    else
        rt_nested(ctx, [] {}); // The fault has ended the frames.
    method.finish();
    if (method.ends_object)
        kx_end_native_object(ctx, method.group, object);
    return returned;
}

} // namespace

// --- For the window system ---------------------------------------------------------------------------------

std::u16string ObVexaWindowClassName(IKX_NativeObject* object) {
    std::u16string_view name;
    run_guarded(u"ObVexaWindowClassName", [&] {
        if (const char16_t* given = object->WindowClassName())
            name = given;
    });
    return std::u16string(name);
}

kxWindow ObVexaCreateControl(IKX_NativeObject* object, uint32_t ex_style, const char16_t* text,
                             uint32_t style, int32_t x, int32_t y, int32_t width, int32_t height,
                             kxWindow parent, uintptr_t module) {
    COB_THIS* const owner = FN_ActObjContext(parent);
    KX_EXTENSION_STATE& state = kx_extension_state(owner ? owner : rt_get_current_this());
    const void* functions = *reinterpret_cast<const void* const*>(object); // They lie in its module.
    kxWindow window = 0;
    visit(state, state.modules.findModuleByAddress(functions), object, u"ObVexaCreateControl", [&] {
        window = object->CreateControl(ex_style, text, style, x, y, width, height, parent, module);
    });
    ws_set_property(window, OBJECT_PROPERTY, reinterpret_cast<uintptr_t>(object));
    return window;
}

uint16_t ObVexaGetEventID(IKX_NativeObject* object, kxWindow window, uint32_t message, uintptr_t wparam,
                          intptr_t lparam) {
    uint16_t event = KX_NO_INDEX;
    run_guarded(u"ObVexaGetEventID", [&] { event = object->EventId(window, message, wparam, lparam); });
    return event;
}

int32_t DrawVexaObject(COB_THIS* ctx, kxDeviceContext dc, int32_t x, int32_t y, int32_t width, int32_t height,
                       uint16_t group, uint16_t handle, uintptr_t first, uintptr_t second, uintptr_t third,
                       uint32_t first_flag, uint32_t second_flag, uintptr_t last) {
    OB_GROUP* owner = ob_group_data(ctx, group);
    OB_RUNTIME_CLASS* type = owner ? ob_get_runtime_class(ctx, owner, handle) : nullptr;
    const std::optional<RT_ROUTINE> create = kx_native_create_event(ctx, type);
    const ObVexaDll* module = create ? ob_get_vexa_class(ctx, type, *create) : nullptr;
    if (!module || !module->draw)
        return 0;
    const KXModuleText name(ob_declared_name(create->group, create->type->decl->handle), module->is_unicode);
    const KXDrawRecord record = {x,    y,    width, height, first, second, first_flag != 0, second_flag != 0,
                                 last, third};
    int32_t result = 0;
    run_guarded(u"DrawVexaObject", [&] { result = module->draw(dc, name.text(), &record); });
    return result;
}

// --- For modules -------------------------------------------------------------------------------------------

// The object of the control that the window is, or is a part of. It may have ended before its window.
static IKX_NativeObject* object_of(WsWindow window) {
    uintptr_t object = 0;
    for (; window && !object; window = ws_parent(window))
        object = ws_property(window, OBJECT_PROPERTY);
    return reinterpret_cast<IKX_NativeObject*>(object);
}

namespace {

// What each window has for the engine: a KXSessionLink and an ObVexaDll. Both are null for one that was made
// without a session, and the module for one whose procedure lies in none, such as a host program's.
enum WindowWord : uint32_t { SESSION, MODULE, WINDOW_WORDS };

KXWindowProc procedure_of(WsWindow window) {
    const std::optional<WsClass> window_class = ws_window_class(window);
    return window_class ? reinterpret_cast<KXWindowProc>(window_class->instance) : nullptr;
}

// The window is that of the session whose code is making it.
void remember_owner(WsWindow window, KXWindowProc procedure) {
    const COB_THIS* ctx = rt_get_current_this();
    if (!ctx || !ctx->extensions)
        return;
    const ObVexaDll* module =
        ctx->extensions->modules.findModuleByAddress(reinterpret_cast<const void*>(procedure));
    ws_set_window_word(window, SESSION, reinterpret_cast<uintptr_t>(Counted(ctx->extensions->link).detach()));
    ws_set_window_word(window, MODULE, reinterpret_cast<uintptr_t>(module));
}

KXSessionLink* session_of(WsWindow window) {
    return reinterpret_cast<KXSessionLink*>(ws_window_word(window, SESSION));
}

void forget_owner(WsWindow window) {
    const auto last = Counted<KXSessionLink>::adopt(session_of(window));
    ws_set_window_word(window, SESSION, 0);
}

// It serves the windows of all modules. Their class has the module's own procedure as its instance word.
intptr_t guarded_procedure(WsWindow window, uint32_t message, uintptr_t wparam, intptr_t lparam) {
    const KXWindowProc procedure = procedure_of(window);
    if (!procedure)
        return ws_default_proc(window, message, wparam, lparam);
    if (message == WM_NCCREATE)
        remember_owner(window, procedure);
    intptr_t answer = 0;
    const auto run = [&] {
        answer = procedure(window, message, wparam, lparam);
    };
    const KXSessionLink* session = session_of(window);
    const auto* module = reinterpret_cast<const ObVexaDll*>(ws_window_word(window, MODULE));
    IKX_NativeObject* object = object_of(window);
    const bool is_module = session && session->state && (module || object);
    const bool returned = is_module ? visit(*session->state, module, object, u"KXWindowProc", run)
                                    : run_guarded(u"KXWindowProc", run);
    if (message == WM_NCDESTROY)
        forget_owner(window);
    return returned ? answer : ws_default_proc(window, message, wparam, lparam);
}

} // namespace

uint32_t KXW_RegisterClass(const char16_t* name, KXWindowProc procedure) {
    if (!name || !procedure)
        return 0;
    os_module_pin(reinterpret_cast<const void*>(procedure));
    WsClass wanted = {name, guarded_procedure, WINDOW_WORDS};
    wanted.instance = reinterpret_cast<uintptr_t>(procedure);
    ws_register_class(wanted);
    const std::optional<WsClass> registered = ws_find_class(name);
    return registered && registered->instance == wanted.instance;
}

kxWindow KXW_CreateWindow(const char16_t* class_name, uint32_t ex_style, const char16_t* text, uint32_t style,
                          int32_t x, int32_t y, int32_t width, int32_t height, kxWindow parent) {
    return ws_create_window({.class_name = class_name ? class_name : u"",
                             .title = text ? text : u"",
                             .style = style,
                             .ex_style = ex_style,
                             .rect = WsRect::at({x, y}, {width, height}),
                             .parent = parent});
}

intptr_t KXW_DefaultProc(kxWindow window, uint32_t message, uintptr_t wparam, intptr_t lparam) {
    return ws_default_proc(window, message, wparam, lparam);
}

intptr_t KXW_Send(kxWindow window, uint32_t message, uintptr_t wparam, intptr_t lparam) {
    return ws_send(window, message, wparam, lparam);
}

void KXW_Post(kxWindow window, uint32_t message, uintptr_t wparam, intptr_t lparam) {
    ws_post(window, message, wparam, lparam);
}

void KXW_DestroyWindow(kxWindow window) {
    ws_destroy_window(window);
}

void KXW_SetFocus(kxWindow window) {
    ws_set_focus(window);
}

void KXW_SetCapture(kxWindow window) {
    if (window)
        ws_set_capture(window);
    else
        ws_release_capture();
}

// The window's user data is the engine's.
constexpr char16_t DATA_PROPERTY[] = u"KXModuleData";

void KXW_SetData(kxWindow window, void* data) {
    ws_set_property(window, DATA_PROPERTY, reinterpret_cast<uintptr_t>(data));
}

void* KXW_GetData(kxWindow window) {
    return reinterpret_cast<void*>(ws_property(window, DATA_PROPERTY));
}

void KXW_GetClientRect(kxWindow window, KXRect* out) {
    const WsRect rect = ws_client_rect(window);
    *out = {rect.left, rect.top, rect.right, rect.bottom};
}

void KXW_Invalidate(kxWindow window) {
    ws_invalidate(window);
}

uint16_t KXW_FindEvent(const char16_t* system_event) {
    return system_event ? static_cast<uint16_t>(FN_SysEvtSrch(system_event)) : KX_NO_INDEX;
}

void KXW_Paint(kxWindow window, void (*draw)(kxWindow window, kxDeviceContext dc)) {
    const WsPaint paint(window);
    run_guarded(u"KXW_Paint", [&] { draw(window, paint.dc()); });
}

void KXW_FillRect(kxDeviceContext dc, const KXRect* rect, uint32_t color) {
    ws_fill_color(dc, {rect->left, rect->top, rect->right, rect->bottom}, color);
}

void KXW_DrawText(kxDeviceContext dc, int32_t x, int32_t y, const char16_t* text, uint32_t color) {
    const WsColor old_color = ws_set_text_color(dc, color);
    const WsBackMode old_mode = ws_set_back_mode(dc, WsBackMode::Transparent);
    ws_text_out(dc, {x, y}, text ? text : u"");
    ws_set_back_mode(dc, old_mode);
    ws_set_text_color(dc, old_color);
}
