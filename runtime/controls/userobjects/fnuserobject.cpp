#include "controls/userobjects/fnuserobject.h"

#include "classes/instances/obcreate.h"
#include "controls/tabs/fntab.h"
#include "core/arrays/otarray.h"
#include "core/values/otassign.h"
#include "host/creation/fncontrol.h"
#include "host/descriptors/fnactobj.h"
#include "host/events/fnfire.h"
#include "host/procedures/fnradio.h"
#include "host/windows/fnrelatives.h"
#include "host/windows/fnwindow.h"
#include "numbers/classes.h"
#include "os/os_module.h"
#include "ws/controls/buttons/ws_static.h"
#include "ws/ws_paint.h"

namespace {

constexpr uint16_t FIRST_OPENED_ID = 2000;

// The class extension has one of both.
struct Closing {
    bool begun = false;
};

struct ExternalModule {
    std::unique_ptr<OsModule, decltype(&os_module_release)> module = {nullptr, os_module_release};
};

// A control that ends with the one in which it lies.
struct Inmate {
    FN_CTLREF ctl;
    WeakHolder instance;
};

// Without their instances the controls hear no event after their destructors. Inner ones are listed first.
void silence_children(FN_CTLDATA& container, std::vector<Inmate>& inmates) {
    for (const FN_CTLREF& child : container.children) {
        silence_children(*child, inmates);
        inmates.push_back({child, std::move(child->instance)});
    }
}

void FN_CtlFreeChildren(const std::vector<Inmate>& inmates) {
    for (const auto& [ctl, instance] : inmates) {
        if (ctl->closeOpened && instance)
            ob_destroy_obinst(ctl->context, instance.get());
        FN_CtlRelease(ctl);
    }
}

void FN_CtlUnlinkChild(FN_CTLDATA& child) {
    if (const FN_CTLREF parent = FN_ActObjFromHwnd(child.parentWnd)) {
        std::erase(parent->children, child.shared_from_this());
        FN_CtlRebuildControlArray(*parent);
    }
}

// The first that no other control has.
uint16_t free_id(WsWindow container) {
    const std::vector<WsWindow> controls = ws_children(container);
    std::vector<bool> taken(controls.size() + 1);
    for (const WsWindow control : controls) {
        const size_t place = ws_window_id(control) - FIRST_OPENED_ID; // beyond all for a lower id
        if (place < taken.size())
            taken[place] = true;
    }
    return static_cast<uint16_t>(FIRST_OPENED_ID + (std::ranges::find(taken, false) - taken.begin()));
}

} // namespace

bool FN_UserObjectAttach(FN_CTLDATA& parent, const FN_CTLREF& ctl) {
    const FN_CTLREF window = FN_ActObjFromHwnd(FN_FindFrameWindow(ctl->hwnd));
    if (!window || !parent.alive() || !ctl->instance) {
        FN_CtlFreeAll({ctl});
        return false;
    }
    FN_ActObjRegister(ctl, window->hwnd);
    ctl->closeOpened = FN_UserObjectClose;
    parent.children.push_back(ctl);
    FN_CtlSubclass(*ctl);
    ws_set_window_id(ctl->hwnd, free_id(parent.hwnd));
    FN_CtlRebuildControlArray(parent);
    FN_WindowInitControl(*window, *ctl);
    if (ctl->is(classes::groupbox, classes::radiobutton))
        FN_AssignRadioGroups(parent.hwnd);
    ws_invalidate(ctl->hwnd);
    return true;
}

void FN_ConstructControl(FN_CTLDATA& ctl) {
    if (FN_FireEventTree(ctl.hwnd, events::kxm_constructor))
        FN_SendTabInit(ctl);
}

bool FN_UserObjectClose(FN_CTLDATA& ctl) {
    if (std::exchange(ctl.state<Closing>().begun, true))
        return true;
    if (ctl.state<FN_USER_OBJECT_STATE>().is_tab_page)
        FN_TabRemovePage(ctl);
    FN_FireEventTree(ctl.hwnd, events::kxm_destructor);
    if (!ctl.alive())
        return true;

    std::vector<Inmate> inmates;
    silence_children(ctl, inmates);
    FN_CtlUnlinkChild(ctl);
    ws_destroy_window(ctl.hwnd);
    if (ctl.instance)
        ob_destroy_obinst(ctl.context, ctl.instance.get());
    FN_CtlFreeChildren(inmates);
    FN_CtlRelease(ctl.shared_from_this());
    return true;
}

void FN_CtlRebuildControlArray(FN_CTLDATA& container) {
    COB_THIS* ctx = container.context;
    const std::optional<uint32_t> field = FN_ControlArrayField(container.classId);
    uint32_t count = 0;
    const OB_NARRAY* before = field && container.instance
                                  ? ob_get_array_field(ctx, container.instance.get(), *field, &count)
                                  : nullptr;
    OB_NARRAY* array = before ? ot_array_create_unbounded(ctx, before->element_type, before->flags) : nullptr;
    if (!array)
        return;
    for (uint32_t index = 0; index < container.children.size(); ++index) {
        if (OBDATA* element = ot_array_index(ctx, array, index))
            ot_assign_lvalue_obinst(ctx, element, container.children[index]->instance.get(), false);
    }
    ob_set_array_field(ctx, container.instance.get(), *field, array);
}

uint32_t FN_ExternalObjectClass(FN_CTLDATA& ctl) {
    const auto& data = ctl.data<FN_USER_OBJECT_DATA>();
    auto& module = ctl.state<ExternalModule>().module;
    module.reset(data.class_name.empty() || data.library_name.empty()
                     ? nullptr
                     : os_module_load(data.library_name.c_str()));
    if (const std::optional<WsClass> found = module ? ws_find_class(data.class_name) : std::nullopt) {
        os_module_pin(reinterpret_cast<const void*>(found->procedure)); // The class outlives the control.
        ctl.className = data.class_name;
        return ctl.style | WS_CHILD;
    }
    ctl.className = WS_STATIC_CLASS;
    return WS_CHILD | WS_CLIPSIBLINGS | WS_BORDER | SS_WHITERECT | (ctl.style & WS_VISIBLE);
}
