#include "host/descriptors/fnactobj.h"

#include "classes/instances/obcreate.h"
#include "classes/queries/obclassinfo.h"
#include "host/descriptors/fnctlclass.h"
#include "host/descriptors/fngraphdata.h"
#include "host/descriptors/fntask.h"
#include "numbers/classes.h"
#include "numbers/events.h"
#include "numbers/fields.h"
#include "ws/ws_desktop.h"
#include "ws/ws_numbers.h"
#include "ws/ws_position.h"

#include <algorithm>
#include <map>
#include <ranges>
#include <unordered_map>

struct FN_ACTIVE_OBJECTS {
    struct Entry {
        FN_CTLREF ctl;
        RootHolder kept;
        const OB_OBJECT* key; // It may have ended since.
    };

    std::map<uint64_t, Entry> entries; // by registration
    std::unordered_map<const OB_OBJECT*, FN_CTLDATA*> by_instance;
    uint64_t registrations = 0;
    uint32_t data_stores = 0; // among the entries
};

namespace {

constexpr char16_t DESCRIPTOR_PROPERTY[] = u"CTLDATA";

FN_ACTIVE_OBJECTS* objects_of(COB_THIS* ctx) {
    return ctx->taskinfo ? ctx->taskinfo->active_objects.get() : nullptr;
}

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

} // namespace

// --- Coming and going --------------------------------------------------------------------------------------

void FN_ActObjRegister(const FN_CTLREF& ctl, WsWindow owner) {
    KX_ASSERT(!ctl->registration);
    auto& objects = ctl->context->taskinfo->active_objects;
    if (!objects)
        objects = std::make_shared<FN_ACTIVE_OBJECTS>();
    OB_OBJECT* instance = ctl->instance.get();
    ctl->registration = ++objects->registrations;
    ctl->kind = FN_ClassOf(*ctl).kind;
    ctl->owner = owner;
    objects->entries.try_emplace(
        objects->entries.end(), ctl->registration,
        FN_ACTIVE_OBJECTS::Entry{ctl, ctl->is(classes::datastore) ? nullptr : instance, instance});
    objects->by_instance[instance] = ctl.get();
    objects->data_stores += ctl->is(classes::datastore);
    FN_ActObjSetWindow(*ctl, ctl->hwnd);
}

void FN_ActObjSetWindow(FN_CTLDATA& ctl, WsWindow window) {
    ws_remove_property(std::exchange(ctl.hwnd, window), DESCRIPTOR_PROPERTY);
    ws_set_property(window, DESCRIPTOR_PROPERTY, reinterpret_cast<uintptr_t>(&ctl));
    if (!ctl.instance || ctl.is(classes::datastore))
        return;
    ob_set_ulong_field(ctl.context, ctl.instance.get(), fields::graphicobject::hwnd, window);
    if (takes_files(ctl))
        ws_take_files(window);
}

RootHolder FN_ActObjUnregister(FN_CTLDATA& ctl) {
    FN_ACTIVE_OBJECTS& objects = *objects_of(ctl.context);
    FN_ACTIVE_OBJECTS::Entry entry =
        std::move(objects.entries.extract(std::exchange(ctl.registration, 0)).mapped());
    objects.data_stores -= ctl.is(classes::datastore);
    if (const auto found = objects.by_instance.find(entry.key);
        found != objects.by_instance.end() && found->second == &ctl)
        objects.by_instance.erase(found);
    ws_remove_property(ctl.hwnd, DESCRIPTOR_PROPERTY);
    return std::move(entry.kept);
}

// --- Finding -----------------------------------------------------------------------------------------------

FN_CTLREF FN_ActObjFromHwnd(WsWindow window) {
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

FN_CTLREF FN_ActObjFindGraphOwner(COB_THIS* ctx, OB_OBJECT* object, uint32_t* part) {
    for (const FN_CTLREF& graph : FN_ActObjListClass(ctx, classes::graph)) {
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

FN_CTLLIST FN_ActObjListClass(COB_THIS* ctx, uint16_t system_class) {
    return listed(ctx, [&](const FN_CTLDATA& ctl) { return ctl.is(system_class); });
}

FN_CTLLIST FN_ActObjListOwned(COB_THIS* ctx, WsWindow window) {
    return listed(ctx,
                  [&](const FN_CTLDATA& ctl) { return ctl.owner == window && !ctl.is(classes::window); });
}

uint32_t FN_ActObjCountWindows(COB_THIS* ctx) {
    const FN_ACTIVE_OBJECTS* objects = objects_of(ctx);
    return objects ? static_cast<uint32_t>(objects->entries.size()) - objects->data_stores : 0;
}

uint32_t FN_ActObjCountOwned(COB_THIS* ctx, WsWindow window) {
    return FN_ActObjListOwned(ctx, window).size() + (FN_ActObjFindByHwnd(ctx, window) != nullptr);
}

std::vector<WsWindow> FN_CollectWindows(COB_THIS* ctx, WsWindow owner) {
    std::vector<WsWindow> windows;
    for (const FN_CTLREF& ctl : FN_ActObjListClass(ctx, classes::window)) {
        if (!owner || ctl->owner == owner)
            windows.push_back(ctl->hwnd);
    }
    return windows;
}

std::vector<WsWindow> FN_CollectWindowsOfType(COB_THIS* ctx, FN_WNDKIND kind) {
    std::vector<WsWindow> windows;
    for (const FN_CTLREF& ctl : FN_ActObjListClass(ctx, classes::window)) {
        if (FN_WindowInfo(*ctl)->kind == kind)
            windows.push_back(ctl->hwnd);
    }
    return windows;
}

WsWindow FN_RtActiveWnd(COB_THIS* ctx) {
    return FN_ActObjCountWindows(ctx) ? ctx->taskinfo->active_window : 0;
}

void FN_ActObjBroadcast(COB_THIS* ctx, uint16_t system_class, const WsMessage& message) {
    for (const FN_CTLREF& ctl : FN_ActObjListClass(ctx, system_class)) {
        if (ctl->hwnd)
            ctl->send(message.number, message.wparam, message.lparam);
        else if (const auto receive = FN_ClassOf(*ctl).receive; receive && ctl->alive())
            receive(*ctl, message);
    }
}

void FN_RtBroadcast(COB_THIS* ctx, uint16_t system_class, uint32_t number, uintptr_t wparam,
                    intptr_t lparam) {
    FN_ActObjBroadcast(ctx, system_class, {0, number, wparam, lparam});
}
