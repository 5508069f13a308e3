// What the items of list views and trees have in common: the value that a script keeps with each.
#pragma once

#include "host/descriptors/fnfields.h"
#include "ws/controls/views/ws_view_records.h"

#include <span>

// The value lies in a structure of its own, where the collector finds all that it holds. Without one it is
// null.
class FN_ITEM_DATA {
public:
    FN_ITEM_DATA() = default;
    FN_ITEM_DATA(const FN_FIELDS& structure, uint32_t field); // It keeps a copy.

    // Both can run destructors, and so any script: the item may be gone when they return.
    void copy_to(const FN_FIELDS& structure, uint32_t field) const;
    void release(COB_THIS* ctx) && { RootHolder(std::move(box_)).release(ctx); }

private:
    RootHolder box_;
};

// A bit of an item's state, and the field of the script's structure that stands for it.
struct FN_STATE_FIELD {
    uint32_t bit;
    uint32_t field;
};

uint32_t FN_ItemStateFromFields(const FN_FIELDS& structure, std::span<const FN_STATE_FIELD> table);
void FN_ItemStateToFields(const FN_FIELDS& structure, std::span<const FN_STATE_FIELD> table, uint32_t state);

constexpr uint32_t FN_ALL_ITEM_STATES = 0xFFFF;

// A title or a label, whole: `read` has the control fill a buffer, and is false when that refuses.
std::optional<std::u16string> FN_ReadWholeText(const std::function<bool(WsTextBuffer)>& read);
