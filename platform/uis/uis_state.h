// The places of a loaded layout, from its loading until it is committed.
#pragma once

#include "uis/uis_group.h"

class UisLoadedPlaces {
public:
    UisLoadedPlaces() = default;
    explicit UisLoadedPlaces(const UisSavedLayout& layout);

    // Gives the sheet the first free place with its name. The result is that place's group, or null.
    UisGroupRef take_place(UisClient& client, const UisSheetRef& sheet);

    // It changes the client's lists, and leaves the windows to be arranged.
    void commit(UisClient& client);

private:
    struct Group {
        UisSavedGroup saved;
        UisSheets takers; // of its places; null for a free one
        UisGroupRef made = {};
    };
    std::vector<Group> groups_;
};
