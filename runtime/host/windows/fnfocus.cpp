#include "host/windows/fnfocus.h"

#include "host/creation/fncontrol.h"
#include "host/descriptors/fnactobj.h"
#include "host/descriptors/fnctlclass.h"
#include "host/descriptors/fntask.h"
#include "host/procedures/fnradio.h"
#include "host/windows/fnrelatives.h"
#include "numbers/classes.h"
#include "ole/fninplace.h"
#include "ws/controls/tabs/ws_tab.h"
#include "ws/ws_input.h"

#include <algorithm>

using namespace classes;

namespace {

// What a frame remembers may lie in a sheet that isn't the active one any more.
bool lies_in_other_sheet(WsWindow control, FN_CTLDATA& frame) {
    const WsWindow sheet = FN_ActiveSheet(frame.hwnd);
    return ws_is_descendant(control, FN_FrameClient(frame.hwnd)) && control != sheet &&
           !ws_is_descendant(control, sheet);
}

// --- The tab order -----------------------------------------------------------------------------------------

// Applications rely on the order that this exchange sort gives to equal values, which no stable sort has.
void sort_by_tab_order(FN_CTLLIST& stops) {
    for (auto first = stops.begin(); first != stops.end(); ++first) {
        for (auto later = first + 1; later != stops.end(); ++later) {
            if ((*later)->tabOrder < (*first)->tabOrder)
                first->swap(*later);
        }
    }
}

FN_CTLLIST collect_tab_stops(const FN_CTLDATA& container) {
    FN_CTLLIST stops = container.children;
    std::erase_if(stops, [](const FN_CTLREF& ctl) { return !ctl->tabOrder || !ws_can_focus(ctl->hwnd); });
    sort_by_tab_order(stops);
    return stops;
}

// A tab is followed by the stops of its selected page, and a user object gives way to its own. Only one whose
// window is a module's can be a stop itself.
void collect_tab_ring(const FN_CTLDATA& container, FN_CTLLIST& ring) {
    for (const FN_CTLREF& stop : collect_tab_stops(container)) {
        if (stop->is(userobject) && !FN_IsNativeUserObject(*stop)) {
            collect_tab_ring(*stop, ring);
            continue;
        }
        ring.push_back(stop);
        if (stop->is(userobject)) {
            collect_tab_ring(*stop, ring);
        } else if (stop->is(tab)) {
            const auto page = static_cast<size_t>(stop->send(TCM_GETCURSEL));
            if (page < stop->children.size())
                collect_tab_ring(*FN_CTLREF(stop->children[page]), ring);
        }
    }
}

FN_CTLREF window_of(const FN_CTLDATA& ctl) {
    return FN_ActObjFromHwnd(ctl.is(window) ? ctl.hwnd : ctl.owner);
}

FN_CTLLIST tab_ring_round(const FN_CTLDATA& ctl) {
    FN_CTLLIST ring;
    if (const FN_CTLREF holder = window_of(ctl))
        collect_tab_ring(*holder, ring);
    return ring;
}

// --- Labels ------------------------------------------------------------------------------------------------

void collect_as_declared(const FN_CTLDATA& container, FN_CTLLIST& controls) {
    for (const FN_CTLREF& ctl : container.children) {
        controls.push_back(ctl);
        collect_as_declared(*ctl, controls);
    }
}

// A group box stands for its radio buttons, and a user object is followed by what it holds.
bool is_worked_by_keys(FN_CTLDATA& ctl) {
    if (ctl.is(groupbox) ? !FN_RadioOfGroupBox(ctl) : ctl.is(userobject) && !FN_IsNativeUserObject(ctl))
        return false;
    return FN_ClassOf(ctl).worked_by_keys && ws_can_focus(ctl.hwnd);
}

} // namespace

WsWindow FN_ChooseFocus(FN_CTLDATA& window) {
    for (const WsWindow control : {ws_next_to_focus(), FN_WindowInfo(window)->remembered_control}) {
        if (ws_is_descendant(control, window.hwnd) && ws_can_focus(control) &&
            !lies_in_other_sheet(control, window))
            return FN_OleFocusTarget(control);
    }
    const WsWindow client = FN_FrameClient(window.hwnd);
    return client ? client : FN_LinkControlGroup(window.hwnd);
}

void FN_RestoreFocus(FN_CTLDATA& window) {
    const WsWindow control = FN_ChooseFocus(window);
    if (!control || ws_focus_is_within(control))
        return;
    if (FN_IsHosted(window.hwnd))
        ws_post(window.hwnd, FN_WM_SET_FOCUS, control);
    else
        ws_pass_focus(control);
}

void FN_RefocusActiveWindow(const FN_CTLDATA& closing) {
    if (ws_focus_is_within(closing.hwnd))
        ws_pass_focus(FN_LinkControlGroup(closing.context->taskinfo->active_window));
}

void FN_SetRememberedControl(WsWindow control) {
    for (WsWindow inner = control; ws_style(inner) & WS_CHILD; inner = ws_parent(inner)) {
        if (FN_WNDINFO* info = FN_ActObjWindowInfo(ws_parent(inner)))
            info->remembered_control = control;
    }
}

WsWindow FN_LinkControlGroup(WsWindow window) {
    const FN_CTLREF ctl = FN_ActObjFromHwnd(window);
    const FN_CTLLIST ring = ctl ? tab_ring_round(*ctl) : FN_CTLLIST{};
    return ring.empty() ? window : ring.front()->hwnd;
}

WsWindow FN_NextTabStop(const FN_CTLDATA& ctl, bool backwards) {
    FN_CTLLIST ring = tab_ring_round(ctl);
    if (ring.empty())
        return 0;
    if (backwards)
        std::ranges::reverse(ring);
    const auto found = std::ranges::find(ring, &ctl, &FN_CTLREF::get);
    if (found == ring.end())
        return (backwards ? ring.back() : ring.front())->hwnd;
    return (found + 1 == ring.end() ? ring.front() : found[1])->hwnd;
}

// A label that has no tab order itself stands where it is declared. Controls without one come last.
WsWindow FN_ControlBehindLabel(const FN_CTLDATA& label) {
    FN_CTLLIST order;
    if (label.tabOrder)
        order = tab_ring_round(label);
    else if (const FN_CTLREF holder = window_of(label))
        collect_as_declared(*holder, order);
    std::ranges::rotate(order, std::ranges::find(order, &label, &FN_CTLREF::get));
    std::ranges::stable_partition(order, [](const FN_CTLREF& ctl) { return ctl->tabOrder != 0; });
    const auto next = std::ranges::find_if(
        order, [&](const FN_CTLREF& ctl) { return ctl.get() != &label && is_worked_by_keys(*ctl); });
    return next == order.end() ? 0 : (*next)->hwnd;
}
