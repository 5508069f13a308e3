/*
 * Keeps the descriptors of a session's windows, controls and data stores from registration to
 * release, and answers questions about them. Registering files a descriptor under a growing number
 * and under its instance, and hangs a pointer to it on its window as a property; lookups by handle
 * go through that property, lookups by instance through the map. Lists are copied out in order of
 * registration, so callers may release entries while walking them. Broadcasts, the disabling of
 * windows around a response window, and the closing of everything are built on these lists.
 */
#include "host/windows/fnactobj.h"

#include "classes/instances/obcreate.h"
#include "classes/queries/obclassinfo.h"
#include "controls/menus/fnmenu.h"
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnctlclass.h"
#include "host/descriptors/fngraphdata.h"
#include "host/run/fntask.h"
#include "numbers/classes.h"
#include "numbers/events.h"
#include "numbers/fields.h"
#include "rowboard/fnrowboard.h"
#include "ws/ws_desktop.h"
#include "ws/ws_numbers.h"
#include "ws/ws_position.h"

#include <algorithm>
#include <map>
#include <ranges>
#include <unordered_map>

// The references in `entries` keep the descriptors alive, while `by_instance` has bare pointers to
// them. A pointer must therefore leave `by_instance` no later than its entry is dropped.
struct FN_ACTIVE_OBJECTS {
    struct Entry {
        FN_CTLREF ctl;
        RootHolder kept;
        const OB_OBJECT* key; // It may have ended since.
    };

    std::map<uint64_t, Entry> entries; // by registration
    std::unordered_map<const OB_OBJECT*, FN_CTLDATA*> by_instance;
    uint64_t registrations = 0;
};

namespace {

constexpr char16_t DESCRIPTOR_PROPERTY[] = u"CTLDATA";

// Null for a context without task info and until the first registration; the lists then come out
// empty.
FN_ACTIVE_OBJECTS* objects_of(COB_THIS* ctx) {
    return ctx->taskinfo ? ctx->taskinfo->active_objects.get() : nullptr;
}

// A control accepts dropped files just when its class has an event for the kxm_dropfiles token.
bool takes_files(const FN_CTLDATA& ctl) {
    const uint32_t class_id = ob_get_obinst_class_hndl(ctl.context, ctl.instance.get());
    return ob_get_event_id_from_token(ctl.context, class_id, events::kxm_dropfiles) != OB_NO_ID;
}

template <class Test>
FN_CTLLIST listed(COB_THIS* ctx, Test test) {
    FN_CTLLIST found;
    if (const FN_ACTIVE_OBJECTS* objects = objects_of(ctx)) {
        for (const auto& [registration, entry] : objects->entries) {
            if (test(*entry.ctl))
                found.push_back(entry.ctl);
        }
    }
    return found;
}

FN_CTLLIST listed_of_class(COB_THIS* ctx, uint16_t class_id) {
    return listed(ctx, [&](const FN_CTLDATA& ctl) { return ctl.is(class_id); });
}

FN_CTLLIST controls_owned_by(COB_THIS* ctx, WsWindow window) {
    // Windows can have an owner as well, so they are filtered out; otherwise
    // FN_ActObjReleaseWindow would release them along with the controls of their owner.
    return listed(ctx,
                  [&](const FN_CTLDATA& ctl) { return ctl.owner == window && !ctl.is(classes::window); });
}

// True for the response window itself, and for what it or one of these has opened over it.
bool belongs_to(WsWindow window, WsWindow response) {
    while (window && window != response)
        window = ws_parent(window);
    return window;
}

// The response window that still keeps the user from the others when one has closed, or 0.
WsWindow response_window_below(COB_THIS* ctx, WsWindow closing) {
    WsWindow latest = 0;
    // The list runs in order of registration, so the last match is the newest response window.
    for (const FN_CTLREF& ctl : listed_of_class(ctx, classes::window)) {
        const FN_WNDINFO& info = *FN_WindowInfo(*ctl);
        if (info.kind == FN_WNDKIND::Response && !info.destroying && ctl->hwnd != closing &&
            ws_is_visible(ctl->hwnd))
            latest = ctl->hwnd;
    }
    return latest;
}

} // namespace

// --- Coming and going --------------------------------------------------------------------------------------

void FN_ActObjRegister(const FN_CTLREF& ctl, WsWindow owner) {
    KX_ASSERT(!ctl->registration);
    auto& objects = ctl->context->taskinfo->active_objects;
    if (!objects)
        objects = std::make_shared<FN_ACTIVE_OBJECTS>();
    OB_OBJECT* instance = ctl->instance.get();
    // Numbers start at 1, which leaves 0 to mean "not registered", as FN_ActObjRelease tests.
    ctl->registration = ++objects->registrations;
    ctl->kind = FN_ClassOf(*ctl).kind;
    ctl->owner = owner;
    // The new number is the highest, so `end()` is the right hint. For a data store no instance is
    // held, so it can end while the entry stays; `key` then still finds the pointer in
    // `by_instance`.
    objects->entries.try_emplace(
        objects->entries.end(), ctl->registration,
        FN_ACTIVE_OBJECTS::Entry{ctl, ctl->is(classes::datastore) ? nullptr : instance, instance});
    objects->by_instance[instance] = ctl.get();
    FN_ActObjSetWindow(*ctl, ctl->hwnd);
}

void FN_ActObjSetWindow(FN_CTLDATA& ctl, WsWindow window) {
    // The old property goes before the new one is set. FN_ActObjRegister passes the window that
    // the descriptor already has, and in the reverse order the property just set would be removed.
    ws_remove_property(std::exchange(ctl.hwnd, window), DESCRIPTOR_PROPERTY);
    ws_set_property(window, DESCRIPTOR_PROPERTY, reinterpret_cast<uintptr_t>(&ctl));
    if (!ctl.instance || ctl.is(classes::datastore))
        return;
    ob_set_ulong_field(ctl.context, ctl.instance.get(), fields::graphicobject::hwnd, window);
    if (takes_files(ctl))
        ws_take_files(window);
}

// The reference is taken by value, so the descriptor lives until the end even if the entry held
// the only other one.
void FN_ActObjRelease(FN_CTLREF ctl) {
    if (!ctl->registration)
        return;
    FN_ACTIVE_OBJECTS& objects = *objects_of(ctl->context);
    // The number is zeroed first, so a second call, even one made while FN_CtlFree runs, returns
    // at the test above.
    FN_ACTIVE_OBJECTS::Entry entry =
        std::move(objects.entries.extract(std::exchange(ctl->registration, 0)).mapped());
    // A newer object may have been registered at the same address. The map then points to another
    // descriptor, and that must stay.
    if (const auto found = objects.by_instance.find(entry.key);
        found != objects.by_instance.end() && found->second == ctl.get())
        objects.by_instance.erase(found);
    ws_remove_property(ctl->hwnd, DESCRIPTOR_PROPERTY);
    FN_CtlFree(*ctl);
    // This comes last, so that the instance is still held while the descriptor is freed.
    entry.kept.release(ctl->context);
}

// Controls go before their window, and one that a script opened loses its instance, too. True
// means that at most data stores are left, since FN_ActObjCountWindows counts controls as well.
bool FN_ActObjReleaseWindow(COB_THIS* ctx, WsWindow window) {
    FN_MenuReleaseWindowItems(ctx, window);
    for (const FN_CTLREF& ctl : controls_owned_by(ctx, window)) {
        if (ctl->openedByScript && ctl->instance)
            ob_destroy_obinst(ctx, ctl->instance.get());
        FN_ActObjRelease(ctl);
    }
    if (const FN_CTLREF own = FN_ActObjFindByHwnd(ctx, window))
        FN_ActObjRelease(own);
    return !FN_ActObjCountWindows(ctx);
}

// --- Finding -----------------------------------------------------------------------------------------------

FN_CTLREF FN_ActObjFromHwnd(WsWindow window) {
    // The property is a bare pointer, so it is followed only on the thread that owns the window.
    // The reference made from it keeps the descriptor alive through a later release.
    if (ws_window_thread(window) != os_thread_id())
        return nullptr;
    auto* ctl = reinterpret_cast<FN_CTLDATA*>(ws_property(window, DESCRIPTOR_PROPERTY));
    return ctl ? ctl->shared_from_this() : nullptr;
}

FN_CTLREF FN_ActObjFromInstance(COB_THIS* ctx, OB_OBJECT* instance) {
    const FN_ACTIVE_OBJECTS* objects = objects_of(ctx);
    if (!objects || !instance)
        return nullptr;
    const auto found = objects->by_instance.find(instance);
    // A key can outlast its object, so the descriptor must still hold this very instance; a new
    // object at an old address finds nothing.
    return found != objects->by_instance.end() && found->second->instance == instance
               ? found->second->shared_from_this()
               : nullptr;
}

FN_CTLREF FN_ActObjFindByHwnd(COB_THIS* ctx, WsWindow window) {
    const FN_CTLREF ctl = FN_ActObjFromHwnd(window);
    return ctl && ctl->context == ctx ? ctl : nullptr;
}

COB_THIS* FN_ActObjContext(WsWindow window) {
    const FN_CTLREF ctl = FN_ActObjFromHwnd(window);
    return ctl ? ctl->context : nullptr;
}

FN_TASKINFO* FN_ActObjTaskInfo(WsWindow window) {
    const COB_THIS* ctx = FN_ActObjContext(window);
    return ctx ? ctx->taskinfo : nullptr;
}

FN_WNDINFO* FN_WindowInfo(FN_CTLDATA& ctl) {
    return ctl.is(classes::window) ? &ctl.state<FN_WNDINFO>() : nullptr;
}

FN_WNDINFO* FN_ActObjWindowInfo(WsWindow window) {
    const FN_CTLREF ctl = FN_ActObjFromHwnd(window);
    return ctl ? FN_WindowInfo(*ctl) : nullptr;
}

// `part` means something only with a result. After a vain search it holds FN_GRAPH_PART_COUNT, or
// is untouched if there is no graph.
FN_CTLREF FN_ActObjFindGraphOwner(COB_THIS* ctx, OB_OBJECT* object, uint32_t* part) {
    for (const FN_CTLREF& graph : listed_of_class(ctx, classes::graph)) {
        for (*part = 0; *part < FN_GRAPH_PART_COUNT; ++*part) {
            if (graph->data<FN_GRAPH_PARTS>().objects[*part] == object)
                return graph;
        }
    }
    return nullptr;
}

// --- All of them -------------------------------------------------------------------------------------------

FN_CTLLIST FN_ActObjList(COB_THIS* ctx) {
    return listed(ctx, [](const FN_CTLDATA&) { return true; });
}

uint32_t FN_ActObjCountWindows(COB_THIS* ctx) {
    return listed(ctx, [](const FN_CTLDATA& ctl) { return !ctl.is(classes::datastore); }).size();
}

uint32_t FN_ActObjCountOwned(COB_THIS* ctx, WsWindow window) {
    // The comparison adds the window itself: a registered window with three controls gives 4.
    return controls_owned_by(ctx, window).size() + (FN_ActObjFindByHwnd(ctx, window) != nullptr);
}

std::vector<WsWindow> FN_CollectWindows(COB_THIS* ctx, WsWindow owner) {
    std::vector<WsWindow> windows;
    for (const FN_CTLREF& ctl : listed_of_class(ctx, classes::window)) {
        if (!owner || ctl->owner == owner)
            windows.push_back(ctl->hwnd);
    }
    return windows;
}

std::vector<WsWindow> FN_CollectWindowsOfType(COB_THIS* ctx, FN_WNDKIND kind) {
    std::vector<WsWindow> windows;
    for (const FN_CTLREF& ctl : listed_of_class(ctx, classes::window)) {
        if (FN_WindowInfo(*ctl)->kind == kind)
            windows.push_back(ctl->hwnd);
    }
    return windows;
}

WsWindow FN_RtActiveWnd(COB_THIS* ctx) {
    return FN_ActObjCountWindows(ctx) ? ctx->taskinfo->active_window : 0;
}

void FN_ActObjBroadcast(COB_THIS* ctx, uint16_t system_class, const WsMessage& message) {
    for (const FN_CTLREF& ctl : listed_of_class(ctx, system_class)) {
        // A data store without a window can't be sent a message, so it is handed over directly,
        // provided it is still alive.
        if (ctl->hwnd)
            ctl->send(message.number, message.wparam, message.lparam);
        else if (ctl->is(classes::datastore) && ctl->alive())
            FN_RowboardDataStoreMessage(*ctl, message);
    }
}

void FN_RtBroadcast(COB_THIS* ctx, uint16_t system_class, uint32_t number, uintptr_t wparam,
                    intptr_t lparam) {
    FN_ActObjBroadcast(ctx, system_class, {0, number, wparam, lparam});
}

void FN_EnableOtherWindows(COB_THIS* ctx, WsWindow window, bool enable) {
    // Say main window M opened response window A, and A opened B. When B closes, `below` is A: A
    // is enabled again, while M and the helper window stay disabled until A closes.
    const WsWindow below = enable ? response_window_below(ctx, window) : 0;
    for (const FN_CTLREF& other : listed_of_class(ctx, classes::window)) {
        if (!other->instance || belongs_to(other->hwnd, window) ||
            FN_WindowInfo(*other)->kind == FN_WNDKIND::Sheet || (below && !belongs_to(other->hwnd, below)))
            continue;
        // A window whose `enabled` field is false stays disabled when the others come back.
        if (!enable || other->fields().flag(fields::window::enabled))
            ws_enable_window(other->hwnd, enable);
    }
    if (below)
        return;
    ws_enable_window(ctx->taskinfo->helper_window, enable);
}

void FN_ModalDisableOthers(WsWindow window) {
    const FN_WNDINFO* info = FN_ActObjWindowInfo(window);
    if (info && info->kind == FN_WNDKIND::Response)
        FN_EnableOtherWindows(FN_ActObjContext(window), window, false);
}

void FN_CloseAllWindows(COB_THIS* ctx, bool silently) {
    ctx->stop = 1;
    if (FN_TASKINFO* task = ctx->taskinfo) {
        // `running` can only be cleared here, never set: closing with events leaves it as it was.
        task->running &= !silently;
        task->suspended = silently;
    }
    const FN_CTLLIST windows = listed_of_class(ctx, classes::window);
    // The newest comes first, so what was opened later is asked to close before what it may lie
    // over. WM_CLOSE is posted, so the closing waits until messages are pumped.
    for (const FN_CTLREF& ctl : windows | std::views::reverse) {
        FN_WindowInfo(*ctl)->open_complete = true;
        ws_post(ctl->hwnd, WM_CLOSE);
    }
}

void FN_DestroyAllWindows(COB_THIS* ctx) {
    if (!objects_of(ctx))
        return;
    const bool was_suspended = std::exchange(ctx->taskinfo->suspended, true);
    const std::vector<WsWindow> windows = FN_CollectWindows(ctx);
    for (const WsWindow window : windows | std::views::reverse)
        ws_destroy_window(window);
    // This takes what the destroyed windows haven't released. The list holds references, so an
    // entry that went with an earlier one is still valid, and FN_ActObjRelease simply returns for
    // it.
    for (const FN_CTLREF& ctl : FN_ActObjList(ctx)) {
        ws_destroy_window(ctl->hwnd);
        FN_ActObjRelease(ctl);
    }
    ctx->taskinfo->suspended = was_suspended;
}
