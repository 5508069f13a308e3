/*
 * Sorts a container's radio buttons into groups by the group boxes they lie in, and finds and
 * checks buttons within a group. FN_AssignRadioGroups must come first: it puts the buttons in
 * order and stores the outcome in their window ids and FN_RADIO_GROUP states. The other functions
 * read those back: they collect a group from the container's children, sort it by id, and then
 * check, step through or pick one of its buttons.
 */
#include "host/procedures/fnradio.h"

#include "host/descriptors/fnactobj.h"
#include "numbers/classes.h"
#include "numbers/fields.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/ws_input.h"
#include "ws/ws_position.h"

#include <ranges>

namespace {

struct Radio {
    FN_CTLREF ctl;
    WsWindow box;
    WsPoint corner;
};

bool is_automatic(const FN_CTLDATA& radio) {
    return radio.fields().flag(fields::radiobutton::automatic);
}

// Of boxes that lie in one another it is the one whose left edge is nearest.
WsWindow box_round(const FN_CTLDATA& container, WsPoint corner) {
    WsWindow nearest = 0;
    // A corner at x 50 in boxes with left edges at 10 and 40 lies 40 and 10 away, so the second
    // box wins. A distance of INT16_MAX or more doesn't count.
    int32_t least_distance = INT16_MAX;
    for (const FN_CTLREF& box : container.children) {
        const WsRect rect = box->is(classes::groupbox) ? ws_window_rect(box->hwnd) : WsRect{};
        if (rect.contains(corner) && corner.x - rect.left < least_distance) {
            nearest = box->hwnd;
            least_distance = corner.x - rect.left;
        }
    }
    return nearest;
}

// The last of the rules below is no strict order, so the outcome depends on these very loops.
template <class Rule>
void exchange_where(std::vector<Radio>& radios, Rule is_due) {
    for (size_t i = 0; i < radios.size(); ++i) {
        for (size_t j = i + 1; j < radios.size(); ++j) {
            if (is_due(radios[i], radios[j]))
                std::swap(radios[i], radios[j]);
        }
    }
}

// The buttons come out by their boxes, and in each box as the arrow keys go: downwards, then to the right.
std::vector<Radio> radios_in_order(const FN_CTLDATA& container) {
    std::vector<Radio> radios;
    for (const FN_CTLREF& child : container.children) {
        if (child->is(classes::radiobutton) && child->hwnd) {
            const WsPoint corner = ws_window_rect(child->hwnd).origin();
            radios.push_back({child, box_round(container, corner), corner});
        }
    }
    // The passes sort backwards and the list is then reversed. Buttons at (10,10), (10,30),
    // (100,10) and (100,30) in one box, given in that order, stand as fourth, third, second, first
    // after the last pass, and so come out as given. Box 0 then leads, and the partition moves its
    // buttons to the end.
    exchange_where(radios, [](const Radio& a, const Radio& b) { return a.box < b.box; });
    exchange_where(radios,
                   [](const Radio& a, const Radio& b) { return a.box == b.box && a.corner.x < b.corner.x; });
    exchange_where(radios, [](const Radio& a, const Radio& b) {
        return a.box == b.box && a.corner.y < b.corner.y && a.corner.x <= b.corner.x;
    });
    std::ranges::reverse(radios);
    std::ranges::stable_partition(radios, [](const Radio& radio) { return radio.box != 0; });
    return radios;
}

// In the order of their ids.
FN_CTLLIST members(WsWindow container_window, const auto& belongs) {
    FN_CTLLIST found;
    if (const FN_CTLREF container = FN_ActObjFromHwnd(container_window)) {
        for (const FN_CTLREF& child : container->children) {
            if (child->is(classes::radiobutton) && belongs(child->state<FN_RADIO_GROUP>()))
                found.push_back(child);
        }
    }
    std::ranges::sort(found, {}, [](const FN_CTLREF& radio) { return ws_window_id(radio->hwnd); });
    return found;
}

FN_CTLLIST group_of(FN_CTLDATA& radio) {
    const int32_t first_id = radio.state<FN_RADIO_GROUP>().first_id;
    return members(ws_parent(radio.hwnd), [&](const FN_RADIO_GROUP& group) {
        // Unnumbered buttons belong to no group, not even with one another.
        return first_id != FN_RADIO_GROUP::UNNUMBERED && group.first_id == first_id;
    });
}

} // namespace

void FN_AssignRadioGroups(WsWindow container_window) {
    const FN_CTLREF container = FN_ActObjFromHwnd(container_window);
    if (!container)
        return;
    const std::vector<Radio> radios = radios_in_order(*container);
    for (size_t first = 0, end; first < radios.size(); first = end) {
        // This relies on buttons of one box lying side by side. With three in a box and two in
        // none, the ids are 1 to 5, and the states hold 1 and 3 for the first group, 4 and 5 for
        // the second.
        for (end = first; end < radios.size() && radios[end].box == radios[first].box;)
            ++end;
        for (size_t index = first; index < end; ++index) {
            ws_set_window_id(radios[index].ctl->hwnd, index + 1);
            radios[index].ctl->state<FN_RADIO_GROUP>() = {radios[first].box, static_cast<int32_t>(first + 1),
                                                          static_cast<int32_t>(end)};
        }
    }
}

bool FN_RadioGroupCheck(FN_CTLDATA& radio) {
    // For a button that isn't automatic the group stays empty, so nothing is changed and the
    // result is false.
    const FN_CTLLIST group = is_automatic(radio) ? group_of(radio) : FN_CTLLIST{};
    for (const FN_CTLREF& member : group) {
        if (is_automatic(*member))
            member->send(BM_SETCHECK, member.get() == &radio);
    }
    return !group.empty();
}

WsWindow FN_RadioGroupNext(FN_CTLDATA& radio, uintptr_t key) {
    FN_CTLLIST group = group_of(radio);
    if (key != VK_DOWN && key != VK_RIGHT)
        std::ranges::reverse(group);
    // With ids 1 to 4 and the focus on 3, Right gives 3, 4, 1, 2 and Left gives 3, 2, 1, 4. The
    // button itself now stands first and is skipped, so the search wraps round.
    std::ranges::rotate(group, std::ranges::find(group, &radio, &FN_CTLREF::get));
    for (const FN_CTLREF& next : group | std::views::drop(1)) {
        if (ws_can_focus(next->hwnd))
            return next->hwnd;
    }
    return 0;
}

WsWindow FN_RadioOfGroupBox(const FN_CTLDATA& box) {
    FN_CTLLIST group = members(ws_parent(box.hwnd),
                               [&](const FN_RADIO_GROUP& radio) { return radio.group_box == box.hwnd; });
    // Buttons that can't have the focus are dropped before the checked one is looked for, so a
    // checked but unusable button gives way to the first usable one.
    std::erase_if(group, [](const FN_CTLREF& radio) { return !ws_can_focus(radio->hwnd); });
    if (group.empty())
        return 0;
    const auto checked =
        std::ranges::find_if(group, [](const FN_CTLREF& radio) { return radio->send(BM_GETCHECK); });
    return (checked == group.end() ? group.front() : *checked)->hwnd;
}

void FN_GroupBoxFocusRadio(const FN_CTLDATA& box) {
    if (const WsWindow radio = FN_RadioOfGroupBox(box))
        ws_focus_is_passed() ? ws_pass_focus(radio) : ws_set_focus(radio);
}
