/*
 * Saves a frame's docking layout in the settings and brings it back in two steps.
 * uis_dock_load_state only puts the stored places into client->loaded and reports the sheets they
 * name. take_place matches sheets to those places, and uis_dock_commit matches the sheets that
 * still have none, moves the takers into their groups and ends the loading. The match is by id and
 * class name, so a sheet's id has to be set before it is matched.
 */
#include "uis/uis_state.h"

#include "shr/files/shr_settings.h"
#include "shr/text/shr_text.h"
#include "uis/uis_client.h"

#include <ranges>

namespace {

constexpr char16_t VALUE_NAME[] = u"layout";

std::u16string key_of(std::u16string_view name) {
    return u"Docking\\" + std::u16string(name);
}

UisSavedLayout layout_of(const UisClient& client) {
    UisSavedLayout layout;
    for (const UisGroupRef& group : client.groups()) {
        UisSavedGroup saved = {group->place};
        // The saved rectangle is where the window is now, whatever the group's own place holds.
        saved.place.rect = ws_window_rect(group->window());
        for (const UisSheetRef& sheet : group->sheets) {
            // The count before the push is the index that this sheet is about to get.
            if (sheet == group->front())
                saved.active = saved.sheets.size();
            saved.sheets.push_back(sheet->name);
        }
        if (!saved.sheets.empty())
            layout.push_back(std::move(saved));
    }
    return layout;
}

} // namespace

UisLoadedPlaces::UisLoadedPlaces(const UisSavedLayout& layout) {
    for (const UisSavedGroup& saved : layout)
        groups_.push_back({saved, UisSheets(saved.sheets.size())});
}

// A place whose sheet has closed again is free.
UisGroupRef UisLoadedPlaces::take_place(UisClient& client, const UisSheetRef& sheet) {
    for (Group& group : groups_) {
        for (size_t index = 0; const UisSheetName& name : group.saved.sheets) {
            // The index advances before the continue below, which keeps the takers in step with
            // the saved names. Of two sheets with the same name, the second gets the next such
            // place, because the first one's taker is still in a group.
            UisSheetRef& taker = group.takers[index++];
            if (name.id != sheet->name.id || !shr_names_equal(name.class_name, sheet->name.class_name) ||
                client.group_of(taker))
                continue;
            taker = sheet;
            // The first taker causes the group to be made and later ones share it. If it has
            // closed in the meantime, it is made anew.
            if (!group.made || !group.made->alive())
                group.made = client.group_for(group.saved.place);
            return group.made;
        }
    }
    return nullptr;
}

void UisLoadedPlaces::commit(UisClient& client) {
    // Sheets without a place try for one now. The returned group can be ignored, as the next loop
    // moves the takers.
    for (const UisSheetRef& sheet : client.sheets()) {
        if (std::ranges::none_of(groups_,
                                 [&](auto& group) { return std::ranges::count(group.takers, sheet); }))
            take_place(client, sheet);
    }
    // Each group is made outermost in turn, so going backwards leaves the first saved group
    // outermost.
    for (const Group& group : groups_ | std::views::reverse) {
        if (!group.made || !group.made->alive())
            continue;
        client.move_sheets(group.takers, group.made, 0);
        client.make_outermost(group.made);
        // The place that was in front may have found no taker.
        if (const UisSheetRef& front = group.takers[group.saved.active])
            client.raise(*front);
    }
    // From here on take_place finds no place, and another commit moves nothing until a layout is
    // loaded again.
    groups_.clear();
}

void uis_dock_set_sheet_id(WsWindow window, std::u16string_view id) {
    const auto client = UisClient::of_sheet(window);
    if (const UisSheetRef sheet = client ? client->sheet_of(window) : nullptr)
        sheet->name.id = id;
}

bool uis_dock_save_state(WsWindow frame, std::u16string_view name) {
    const auto client = UisClient::of_frame(frame);
    if (!client || name.empty())
        return false;
    client->catch_up();
    return shr_settings_set(key_of(name), VALUE_NAME,
                            {ShrSettingType::Text, uis_write_layout(layout_of(*client))});
}

UisLoadedState uis_dock_load_state(WsWindow frame, std::u16string_view name) {
    const auto client = UisClient::of_frame(frame);
    const auto stored = client && !name.empty() ? shr_settings_get(key_of(name), VALUE_NAME) : std::nullopt;
    if (!stored)
        return {};
    // A value of another type counts as damaged, just like text that can't be read. Both leave
    // client->loaded as it was.
    const auto layout = stored->type == ShrSettingType::Text ? uis_read_layout(stored->bytes) : std::nullopt;
    if (!layout)
        return {UisLoadedState::Status::Damaged};

    // This drops the places of an earlier load that was never committed.
    client->loaded = UisLoadedPlaces(*layout);
    UisLoadedState state = {UisLoadedState::Status::Loaded};
    // The two lists run in parallel: the same index in ids and class_names means the same sheet.
    for (const UisSavedGroup& group : *layout) {
        for (const UisSheetName& sheet : group.sheets) {
            state.ids.push_back(sheet.id);
            state.class_names.push_back(sheet.class_name);
        }
    }
    return state;
}

// An active sheet that has gone behind another hands the activation to that one.
void uis_dock_commit(WsWindow frame) {
    const auto client = UisClient::of_frame(frame);
    if (!client)
        return;
    client->catch_up();
    client->loaded.commit(*client);
    if (const UisGroupRef group = client->group_of(client->active()))
        client->activate(group->front());
    else
        client->arrange();
}
