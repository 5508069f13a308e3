// The text of a saved layout. Each group has a line, and its sheets follow; quotes in a text are doubled.
//
//     docking 1
//     pane side=left size=200 active=0
//     sheet id="tree" class="w_tree"
//     documents active=0
//     sheet id="order 17" class="w_order"
//     floating x=300 y=120 width=240 height=180 active=0
//     sheet id="" class="w_note"
#pragma once

#include "uis/uis_places.h"

// What a layout knows a sheet by.
struct UisSheetName {
    std::u16string id;
    std::u16string class_name;
};

struct UisSavedGroup {
    UisPlace place;
    size_t active = 0; // the index of the sheet in front
    std::vector<UisSheetName> sheets = {};
};
using UisSavedLayout = std::vector<UisSavedGroup>;

std::string uis_write_layout(const UisSavedLayout& layout);

// It refuses all that the first wouldn't write: unknown words, numbers that no window can have, a group that
// lacks its active sheet, and a second group of documents.
std::optional<UisSavedLayout> uis_read_layout(std::string_view text);
