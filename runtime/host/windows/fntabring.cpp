#include "host/windows/fntabring.h"

#include "host/creation/fncontrol.h"
#include "host/run/fntask.h"
#include "host/windows/fnactobj.h"
#include "host/windows/fnrelatives.h"
#include "numbers/classes.h"
#include "ws/controls/tabs/ws_tab.h"
#include "ws/ws_input.h"

namespace {

// Applications rely on the order that this exchange sort gives to equal values, which no stable sort has.
void sort_by_tab_order(FN_CTLLIST& stops) {
    for (auto first = stops.begin(); first != stops.end(); ++first) {
        for (auto later = first + 1; later != stops.end(); ++later) {
            if ((*later)->tabOrder < (*first)->tabOrder)
                first->swap(*later);
        }
    }
}

// It takes all the container's controls out of the ring.
FN_CTLLIST collect_tab_stops(const FN_CTLDATA& container) {
    FN_CTLLIST stops;
    for (const FN_CTLREF& ctl : container.children) {
        if (!ctl->hwnd || ctl->is(classes::mdiclient))
            continue;
        ctl->nextTabWnd = ctl->prevTabWnd = 0;
        if (ctl->tabOrder && ctl->style & WS_VISIBLE && !(ctl->style & WS_DISABLED))
            stops.push_back(ctl);
    }
    sort_by_tab_order(stops);
    return stops;
}

// A tab is followed by the stops of its selected page, and a user object gives way to its own.
void collect_tab_ring(const FN_CTLDATA& container, FN_CTLLIST& ring) {
    for (const FN_CTLREF& stop : collect_tab_stops(container)) {
        if (stop->is(classes::userobject) && !FN_IsNativeUserObject(*stop)) {
            collect_tab_ring(*stop, ring);
            continue;
        }
        ring.push_back(stop);
        if (stop->is(classes::tab)) {
            const auto page = static_cast<size_t>(stop->send(TCM_GETCURSEL));
            if (page < stop->children.size())
                collect_tab_ring(*FN_CTLREF(stop->children[page]), ring);
        }
    }
}

} // namespace

WsWindow FN_LinkControlGroup(WsWindow window) {
    const FN_CTLREF ctl = FN_ActObjFromHwnd(window);
    if (!ctl)
        return 0;
    FN_CTLLIST ring;
    collect_tab_ring(*ctl, ring);
    for (size_t index = 0; index < ring.size(); ++index) {
        FN_CTLDATA& next = *ring[(index + 1) % ring.size()];
        ring[index]->nextTabWnd = next.hwnd;
        next.prevTabWnd = ring[index]->hwnd;
    }
    const WsWindow first = ring.empty() ? window : ring.front()->hwnd;
    if (FN_WNDINFO* info = FN_WindowInfo(*ctl))
        info->first_in_ring = first;
    return first;
}

void FN_RefocusActiveWindow(FN_CTLDATA& closing) {
    if (ws_focus() != closing.hwnd && !ws_is_descendant(ws_focus(), closing.hwnd))
        return;
    if (const WsWindow first = FN_LinkControlGroup(closing.context->taskinfo->active_window))
        ws_set_focus(first);
}

void FN_SetRememberedControl(WsWindow control) {
    const FN_CTLREF nearest = FN_NearestControl(control);
    if (!nearest)
        return;
    if (FN_WNDINFO* info = FN_ActObjWindowInfo(nearest->owner ? nearest->owner : nearest->hwnd))
        info->remembered_control = control;
}

void FN_WindowRememberFocus(FN_CTLDATA& window) {
    const FN_CTLREF above = FN_ActObjFromHwnd(ws_parent(ws_focus())); // A Rowboard stands for its editor.
    const WsWindow focus = above && above->is(classes::rowboard) ? above->hwnd : ws_focus();
    if (ws_is_descendant(focus, window.hwnd) && FN_ActObjFromHwnd(focus))
        FN_WindowInfo(window)->remembered_control = focus;
}
