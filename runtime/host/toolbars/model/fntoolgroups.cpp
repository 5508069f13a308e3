// Groups and tool sets: their life, and how they are found.
#include "host/descriptors/fnactobj.h"
#include "host/toolbars/fntool.h"
#include "numbers/fields.h"

namespace {

// The result is a copy that holds each group, in the order of creation. A caller can go on looping
// over it while a script adds groups to the record or destroys some.
FN_TOOLGROUPLIST groups_where(const fn_toolbar& record, auto fits) {
    FN_TOOLGROUPLIST found = record.groups;
    std::erase_if(found, [&](const FN_TOOLGROUPREF& group) { return !fits(*group); });
    return found;
}

// Null when nothing fits. The reference is returned by value, so the group stays alive even if it
// then leaves the record.
FN_TOOLGROUPREF first_where(const fn_toolbar& record, auto fits) {
    const auto found = std::ranges::find_if(record.groups, [&](auto& group) { return fits(*group); });
    return found == record.groups.end() ? nullptr : *found;
}

uint16_t FN_ToolGroupIdAlloc(const fn_toolbar& record) {
    // Takes the lowest free number from 500 to 599, so a record has room for 100 groups. The
    // number of a destroyed group is given out again, and 0 means that none is left.
    for (uint16_t id = FN_FIRST_TOOLGROUP_ID; id <= FN_LAST_TOOLGROUP_ID; id++) {
        if (!FN_ToolGroupLookup(record, id))
            return id;
    }
    return 0;
}

// Bars that begin hidden have no window, and yet each is to have a row of its own.
int32_t new_last_row(const fn_toolbar& record, FN_TOOLSIDE side) {
    if (side == FN_TOOLSIDE::Floating)
        return 0;
    // The new group isn't in the record yet, so it gets the row below those that its side shows
    // now.
    if (const WsWindow bar = FN_ToolBarSideWindow(record, side))
        return FN_ToolBarNextRow(FN_ToolBarGroupsIn(record, bar));
    // With `toolbarvisible` off no side has a window to count in, so the rows of all groups count,
    // whatever their side. Three bars created that way get the rows 0, 1 and 2.
    const FN_CTLREF window = record.ctx ? FN_ActObjFromHwnd(record.notify) : nullptr;
    return window && !window->fields().flag(fields::window::toolbarvisible) ? FN_ToolBarNextRow(record.groups)
                                                                            : 0;
}

void release_items(fn_toolbar& record, fn_toolgroup& group) {
    // Reads the last item anew each time and keeps no iterator, as a release changes the list. The
    // loop ends only because a release takes its item out of the group.
    while (!group.items.empty())
        FN_ToolItemRelease(record, group, group.items.back());
}

// Of the groups that share a place, at most one is on the screen.
FN_TOOLGROUPREF shown_in_place_of(const fn_toolbar& record, const fn_toolgroup& group) {
    // This may be the group itself, or the group of another sheet with the same slot.
    return first_where(record, [&](auto& other) { return other.window && other.place == group.place; });
}

} // namespace

// --- Finding -----------------------------------------------------------------------------------------------

FN_TOOLGROUPREF FN_ToolGroupLookup(const fn_toolbar& record, uint16_t id) {
    return first_where(record, [&](auto& group) { return group.id == id; });
}

FN_TOOLGROUPREF FN_ToolGroupOfSlot(const fn_toolbar& record, WsWindow set_id, int32_t slot) {
    return first_where(record, [&](auto& group) { return group.set_id == set_id && group.slot == slot; });
}

// Compares addresses, since cascades may share an id.
FN_TOOLGROUPREF FN_ToolGroupOfItem(const fn_toolbar& record, const fn_toolitem& item) {
    return first_where(
        record, [&](auto& group) { return std::ranges::count(group.items, &item, &FN_TOOLITEMREF::get); });
}

FN_TOOLGROUPLIST FN_ToolSetGroups(const fn_toolbar& record, WsWindow set_id) {
    return groups_where(record, [&](auto& group) { return group.set_id == set_id; });
}

FN_TOOLGROUPLIST FN_ToolBarActiveGroups(const fn_toolbar& record) {
    return groups_where(record, [](auto& group) { return group.active; });
}

bool FN_ToolGroupComp(const fn_toolgroup& first, const fn_toolgroup& second) {
    // Compares row, then offset, then kind, then slot: row 0 at offset 50 comes before row 1 at
    // offset 0. Kind and slot only decide between bars at the same spot.
    return std::tie(first.place->row, first.place->offset, first.kind, first.slot) <
           std::tie(second.place->row, second.place->offset, second.kind, second.slot);
}

FN_TOOLGROUPLIST FN_ToolBarGroupsIn(const fn_toolbar& record, WsWindow bar) {
    // Without the test of `bar`, a window of 0 would match all the groups that are hidden or
    // inactive.
    FN_TOOLGROUPLIST groups = groups_where(record, [&](auto& group) { return bar && group.window == bar; });
    std::ranges::stable_sort(
        groups, FN_ToolGroupComp, [](auto& group) -> auto& { return *group; });
    return groups;
}

WsWindow FN_ToolBarSideWindow(const fn_toolbar& record, FN_TOOLSIDE side) {
    // Docked groups of one side share a bar window, so the first one found will do. For `Floating`
    // it is just the window of the first floating group.
    const auto group = first_where(record, [&](auto& each) { return each.window && each.side() == side; });
    return group ? group->window : 0;
}

WsWindow FN_ToolGroupWindowByCaption(const fn_toolbar& record, std::u16string_view caption) {
    const auto group =
        first_where(record, [&](auto& each) { return each.window && each.place->caption == caption; });
    return group ? group->window : 0;
}

int32_t FN_ToolBarNextRow(const FN_TOOLGROUPLIST& groups) {
    int32_t row = 0;
    // Gaps don't matter: rows 0 and 4 give 5, and an empty list gives 0.
    for (const FN_TOOLGROUPREF& group : groups)
        row = std::max(row, group->place->row + 1);
    return row;
}

// --- Life --------------------------------------------------------------------------------------------------

uint16_t FN_ToolGroupCreate(fn_toolbar& record, const fn_toolgroupdef& definition) {
    const uint16_t id = FN_ToolGroupIdAlloc(record);
    // The slot has to be checked before it is used as an index into the places below.
    if (!id || definition.slot >= FN_TOOLBAR_SLOTS || record.closing)
        return 0;
    const bool of_frame = definition.kind == FN_TOOLSET::Frame;
    // With a shared set, groups of both kinds lie in `sheet_places`, so a sheet's bar can take
    // over from the frame's in the same slot.
    auto& places = of_frame && !record.has(FN_TOOLBAR_SHARED_SET) ? record.frame_places : record.sheet_places;
    fn_toolgroupinfo& place = places[definition.slot];
    // A place that another group uses already keeps its values. So a further sheet's bar comes up
    // where the user has left the first one's, and the definition's place is ignored.
    if (!first_where(record, [&](auto& other) { return other.place == &place; })) {
        place = definition.place;
        place.side = std::min(place.side, FN_TOOLSIDE::Floating);
        // A negative row asks for a row of its own.
        if (place.row < 0) {
            place.row = new_last_row(record, place.side);
            place.offset = 0;
        }
    }
    // The group begins inactive, so that the activation below sees it as a change and can give it
    // a window. It points into the record's own array, so the record must outlive it.
    record.groups.push_back(std::make_shared<fn_toolgroup>(
        fn_toolgroup{id, definition.kind, definition.slot, definition.set_id, definition.state, &place, {}}));
    // This switches the whole set on and may switch others off. With a `set_id` of 0 it does
    // nothing, and the group stays inactive.
    FN_ToolSetActivate(record, definition.set_id, of_frame);
    return id;
}

void FN_ToolGroupDestroy(fn_toolbar& record, uint16_t id) {
    const FN_TOOLGROUPREF group = FN_ToolGroupLookup(record, id);
    if (!group)
        return;
    // The order matters: once inactive and off the list, the group can't be found by anything that
    // runs while its window goes. Its items are released last, and the local reference keeps it
    // alive until then.
    group->active = false;
    std::erase(record.groups, group);
    FN_ToolGroupPlace(record, nullptr, group);
    release_items(record, *group);
}

bool FN_ToolGroupRemove(fn_toolbar& record, uint16_t id) {
    const FN_TOOLGROUPREF group = FN_ToolGroupLookup(record, id);
    if (!group)
        return false;
    // Only the items go. The group keeps its id, its place and its window, and can be filled
    // again.
    release_items(record, *group);
    FN_ToolGroupChanged(*group);
    FN_ToolBarAddTools(record, group->window);
    return true;
}

void FN_ToolSetActivate(fn_toolbar& record, WsWindow set_id, bool of_frame) {
    if (!set_id)
        return;
    struct Change {
        FN_TOOLGROUPREF incoming;
        FN_TOOLGROUPREF outgoing;
    };
    // Changes are collected by slot, so that the bar that goes and the one that comes reach
    // FN_ToolGroupPlace in one call. Frame and sheet may both use slot 0, hence two tables.
    Change frame_changes[FN_TOOLBAR_SLOTS];
    Change sheet_changes[FN_TOOLBAR_SLOTS];
    for (const FN_TOOLGROUPREF& group : record.groups) {
        const bool has_frame_place = group->place == &record.frame_places[group->slot];
        Change& change = (has_frame_place ? frame_changes : sheet_changes)[group->slot];
        if (group->set_id == set_id) {
            // A group that was active already is no change. One whose place is hidden becomes
            // active too, but gets no window.
            if (!std::exchange(group->active, true) && group->place->visible)
                change.incoming = group;
        } else if (record.has(FN_TOOLBAR_SHARED_SET) || of_frame == (group->kind == FN_TOOLSET::Frame)) {
            // Only sets of the same kind give way, unless the set is shared: activating a sheet
            // leaves the frame's own bars alone. The flag is cleared even where there is no window
            // to take away.
            if (std::exchange(group->active, false) && group->window)
                change.outgoing = group;
        }
    }
    // Placing waits until the loop over the live list is done, because it can run scripts that
    // change that list. Slots without a change pass two nulls.
    for (const auto& changes : {std::span(frame_changes), std::span(sheet_changes)}) {
        for (const Change& change : changes)
            FN_ToolGroupPlace(record, change.incoming, change.outgoing);
    }
}

void FN_ToolSetDestroy(fn_toolbar& record, WsWindow set_id) {
    for (const FN_TOOLGROUPREF& group : FN_ToolSetGroups(record, set_id)) {
        // Destroying one group can run a script that destroys the next, whose id may then belong
        // to a new group. So the group itself is compared, and not just its id.
        if (FN_ToolGroupLookup(record, group->id) == group)
            FN_ToolGroupDestroy(record, group->id);
    }
}

// --- Changes -----------------------------------------------------------------------------------------------

void FN_ToolGroupShow(fn_toolbar& record, uint16_t id, bool visible, bool notify) {
    // Visibility belongs to the place, so this counts for all groups that share it.
    if (const FN_TOOLGROUPREF group = FN_ToolGroupLookup(record, id);
        group && group->place->visible != visible)
        FN_ToolGroupToggle(record, group, {.resize = true, .change = notify});
}

void FN_ToolGroupMove(fn_toolbar& record, uint16_t id, FN_TOOLSIDE side) {
    const FN_TOOLGROUPREF group = FN_ToolGroupLookup(record, id);
    if (!group || group->side() == side || side > FN_TOOLSIDE::Floating)
        return;
    const FN_TOOLGROUPREF shown = shown_in_place_of(record, *group);
    // With nothing on the screen it is enough to note the side, and row and offset stay as they
    // are. A docked side is remembered in `last_side` before it is overwritten.
    if (!shown && (!group->place->visible || side == FN_TOOLSIDE::Floating)) {
        if (!group->floats())
            group->place->last_side = group->side();
        group->place->side = side;
    } else if (side == FN_TOOLSIDE::Floating) {
        FN_ToolBarFloatAttach(record, shown);
    } else {
        // The bar goes below the last row of the new side, or into row 0 if that side has no
        // window yet.
        const int32_t row = FN_ToolBarNextRow(FN_ToolBarGroupsIn(record, FN_ToolBarSideWindow(record, side)));
        FN_ToolGroupDock(record, shown ? shown : group, side, row, 0);
    }
}

void FN_ToolGroupSetRow(fn_toolbar& record, uint16_t id, int32_t row, int32_t offset, bool insert) {
    const FN_TOOLGROUPREF group = FN_ToolGroupLookup(record, id);
    if (!group)
        return;
    row = std::max(row, 0);
    // Inserting at row 1 turns the rows 0, 1, 2 into 0, 2, 3 and leaves row 1 free. The group's
    // own row may shift as well, but is set right after. Without `insert` the group joins the bars
    // of that row.
    for (const FN_TOOLGROUPREF& other : FN_ToolBarGroupsIn(record, group->window))
        other->place->row += insert && other->place->row >= row;
    group->place->row = row;
    group->place->offset = offset;
    if (!shown_in_place_of(record, *group))
        return;
    FN_ToolBarInvalidate(record);
    FN_ToolBarShiftChildren(record);
}

void FN_ToolGroupSetCaption(fn_toolbar& record, uint16_t id, const std::u16string& caption) {
    const FN_TOOLGROUPREF group = FN_ToolGroupLookup(record, id);
    if (!group)
        return;
    group->place->caption = caption;
    // A docked bar only stores its caption. The window to change may be that of another group in
    // the same place.
    if (const FN_TOOLGROUPREF shown = shown_in_place_of(record, *group); shown && shown->floats()) {
        ws_set_window_text(shown->window, caption);
        FN_ToolBarSizeFloat(record, shown->id);
    }
}
