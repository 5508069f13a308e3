// What hosts do with sessions: make and end them, and ask about their windows. A few functions of kxhosts.h
// are the engine's own. Their headers are included here too, so that the compiler compares the declarations.
#include "api/kxhosts.h"
#include "classes/queries/obclassinfo.h"
#include "classes/types/obancest.h"
#include "core/context/kxthread.h"
#include "core/context/obcontext.h"
#include "core/context/obcurent.h"
#include "core/context/objapi.h"
#include "distrib/obsession.h"
#include "groups/loading/obliblist.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fntask.h"
#include "host/menus/fnmenuitem.h"
#include "host/requests/obdispatch.h"
#include "host/run/fnpump.h"
#include "host/run/fnrun.h"
#include "host/run/fnruntime.h"
#include "mail/mail.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "shr/files/shr_library.h"

// --- Runtimes ----------------------------------------------------------------------------------------------

COB_THIS* FN_RuntimeCreate(OsModule* instance, const char16_t* application, const char16_t* const* libraries,
                           uint32_t count, ShrHeap* heap, uint32_t machine_code, COB_THIS* sharing,
                           uint32_t* ok) {
    // The braces fill the settings by position. The seventh value, which FN_RuntimeCreateMinimum
    // sets to true, keeps its default here.
    COB_THIS* ctx =
        FN_CreateRuntime({instance, application, {libraries, count}, heap, machine_code, sharing});
    *ok = ctx != nullptr;
    return ctx;
}

COB_THIS* FN_RuntimeCreateMinimum(OsModule* instance, const char16_t* application,
                                  const char16_t* const* libraries, uint32_t count, ShrHeap* heap,
                                  uint32_t machine_code, COB_THIS* sharing, uint32_t* ok) {
    COB_THIS* ctx =
        FN_CreateRuntime({instance, application, {libraries, count}, heap, machine_code, sharing, true});
    *ok = ctx != nullptr;
    return ctx;
}

// The global variables lie in the groups. So the groups can't be the parent's: the application's create
// script would put objects of the new heap into the parent's variables.
int32_t FN_RuntimeCreateFromParent(COB_THIS* parent, COB_THIS** out) {
    const OB_SESSION_SETTINGS settings = {FN_ApplicationName(parent), ob_library_names(parent),
                                          parent->code_kind};
    Counted<OB_LOCAL_SESSION> session;
    // On failure `out` isn't written, so the caller has to go by the result.
    if (ob_create_local_session(FN_GetExeInstance(parent), settings, parent, &session) < 0)
        return KX_FAIL;
    *out = session->getContext();
    rt_add_task(*out);
    return KX_OK;
}

// Both kinds of runtime end the same way, so a change to FN_RuntimeDestroy has to suit sessions
// without window state too.
uint32_t FN_RuntimeDestroyMinimum(COB_THIS* ctx) {
    return FN_RuntimeDestroy(ctx);
}

int32_t ob_deactivate_session(COB_THIS* ctx, uint32_t destroy) {
    // A counted reference of its own keeps the queue during the shutdown, since the session may
    // end meanwhile and drop the one it holds.
    const Counted queue(ctx->request_queue);
    return queue ? queue->shutDown(destroy) : KX_FAIL;
}

// --- Windows -----------------------------------------------------------------------------------------------

static FN_HELD_OBJECT* held_by_global_variables(COB_THIS* ctx, uint16_t class_id, auto name_of,
                                                uint32_t* count) {
    // The matches are gathered first, because the block is allocated in one piece and its size is
    // known only after the walk.
    std::vector<FN_HELD_OBJECT> found;
    for (const FN_CTLREF& window : FN_ActObjList(ctx)) {
        // The list also holds controls that aren't windows. These get no instance here, and the
        // null then passes through the next two lines.
        OB_OBJECT* instance = window->is(classes::window) ? window->instance.get() : nullptr;
        const char16_t* name = instance ? name_of(instance) : nullptr;
        // An empty name is treated like a missing one, and no variable is looked up for it.
        const OBDATA* variable = name && *name ? ob_get_global_var_data(ctx, name) : nullptr;
        // The variable must hold an object at this moment. Two open windows of one class give two
        // entries that point to the same variable.
        if (variable && variable->is_object() && !variable->is_null() && variable->instance)
            found.push_back({name, class_id, variable});
    }
    auto* block =
        found.empty() ? nullptr : shr_alloc_array<FN_HELD_OBJECT>(ctx->heap, found.size(), SHR_BASE_POOL);
    *count = block ? found.size() : 0;
    // Nothing found and a failed allocation look alike to the caller: null and a count of 0. With
    // that count the copy doesn't touch the null block.
    std::copy_n(found.begin(), *count, block);
    return block;
}

FN_HELD_OBJECT* FN_RtWndInfo(COB_THIS* ctx, uint32_t* count) {
    return held_by_global_variables(
        ctx, classes::window, [=](OB_OBJECT* window) { return ob_get_obinst_class_name(ctx, window); },
        count);
}

// This walks over the windows as well, not over menus. Each window is judged by the text in its
// menuname field, and the entry gets the global variable of that name.
FN_HELD_OBJECT* FN_RtMenuInfo(COB_THIS* ctx, uint32_t* count) {
    const auto menu_name = [=](OB_OBJECT* window) {
        return static_cast<const char16_t*>(ob_get_ptr_field(ctx, window, fields::window::menuname));
    };
    return held_by_global_variables(ctx, classes::menu, menu_name, count);
}

uint32_t FN_RtHandle(COB_THIS* ctx, WsWindow window) {
    return FN_ActObjFindByHwnd(ctx, window) != nullptr;
}

uintptr_t FN_RtWndProp(WsWindow window, uint32_t selector) {
    // The enumerators count from 0: selectors 0 and 1 give the session, 2 the task record, 3 and 4
    // the window's own record, and 5 or more give 0.
    enum Selector { CONTEXT, CONTEXT_TOO, TASK, RECORD, RECORD_TOO };
    switch (selector) {
    case CONTEXT:
    case CONTEXT_TOO: return reinterpret_cast<uintptr_t>(FN_ActObjContext(window));
    case TASK: return reinterpret_cast<uintptr_t>(FN_ActObjTaskInfo(window));
    case RECORD:
    // The result is a bare address, which doesn't keep the record alive once the temporary
    // reference is gone.
    case RECORD_TOO: return reinterpret_cast<uintptr_t>(FN_ActObjFromHwnd(window).get());
    default: return 0;
    }
}

// A window without a record gives 0, just as one without accelerators does, so the caller can't
// tell the two apart.
uint32_t FN_RtWndAccel(WsWindow window) {
    const FN_WNDINFO* info = FN_ActObjWindowInfo(window);
    return info ? info->accelerators : 0;
}

WsMenu FN_RtWndMenu(WsWindow window) {
    const FN_WNDINFO* info = FN_ActObjWindowInfo(window);
    return info ? info->menu : 0;
}

const char16_t* FN_RtWndMenuSelect(WsWindow window, uintptr_t wparam, WsMenu menu) {
    const FN_MENUREF item = FN_MenuItemFromSelection(FN_ActObjContext(window), window, wparam, menu);
    // A selection may have no item, or an item without a menu object that could hold a text. Both
    // give null.
    if (!item || !item->menu_object)
        return nullptr;
    return static_cast<const char16_t*>(
        ob_get_ptr_field(item->context, item->menu_object.get(), fields::menu::microhelp));
}

uint32_t FN_PostedRoutine(COB_THIS* ctx, OB_OBJECT* instance, intptr_t value) {
    // A session without window state has no active window to fall back on, so nothing is posted
    // for it.
    if (!ctx || !ctx->taskinfo)
        return 0;
    const FN_CTLREF ctl = FN_ActObjFromInstance(ctx, instance);
    // A window uses its own handle, and any other control, such as a button, that of the window
    // that owns it. An instance without a record gives 0, and the active window is taken instead.
    const WsWindow own = !ctl ? 0 : ctl->is(classes::window) ? ctl->hwnd : ctl->owner;
    ws_post(own ? own : ctx->taskinfo->active_window, FN_WM_POSTED_ROUTINE, 0, value);
    // The 1 tells only that there was a session with window state, as the outcome of the posting
    // isn't looked at.
    return 1;
}

// --- What scripts use --------------------------------------------------------------------------------------

uint32_t FN_MailWithAttachment(COB_THIS* ctx, WsWindow parent, const char16_t* path) {
    // The semicolon is the separator for lists of files, though this list has a single entry. The
    // file's name without its folders goes along as the name to show.
    const MailResult result = ctx->taskinfo
                                  ? shr_mail_send_documents(parent, u";", path, shr_file_name_of(path))
                                  : MailResult::Failure;
    return static_cast<uint32_t>(result);
}

intptr_t FN_FileDlgHook(WsWindow, uint32_t, uintptr_t, intptr_t) {
    // A hook that gives 0 lets the dialog's own procedure handle the message.
    return 0;
}
