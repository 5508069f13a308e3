/*
 * Keeps a copy of a script's value in a box, an instance of the listviewitem class, and hands it
 * back on request. Both directions go through the same copying step. Item states are translated
 * between bits and flag fields by a table that the caller supplies, and texts of unknown length
 * are read with a growing buffer.
 */
#include "controls/views/fnitemdata.h"

#include "classes/instances/obcreate.h"
#include "engine/calls/rtargs.h"
#include "numbers/classes.h"
#include "numbers/fields.h"

namespace {

constexpr uint32_t BOX_FIELD = fields::listviewitem::data;

void store_copy(const FN_FIELDS& to, uint32_t field, const OBDATA& value) {
    OBDATA copy;
    // If copying fails, the field keeps its old value.
    if (to.instance && rtDataCopy(to.ctx, &copy, &value, true)) {
        ob_set_field(to.ctx, to.instance, field, &copy);
        rtDataFree(to.ctx, &copy);
    }
}

} // namespace

FN_ITEM_DATA::FN_ITEM_DATA(const FN_FIELDS& structure, uint32_t field) {
    COB_THIS* ctx = structure.ctx;
    if (!structure.instance)
        return;
    box_ = ob_create_obinst(ctx, ob_class_key(ctx->sys_group_id, classes::listviewitem));
    store_copy({ctx, box_.get()}, BOX_FIELD, *ob_get_field_data(ctx, structure.instance, field));
}

void FN_ITEM_DATA::copy_to(const FN_FIELDS& structure, uint32_t field) const {
    // A second holder keeps the box alive while the store runs, even if a script then removes this
    // item.
    RootHolder box = box_;
    store_copy(structure, field,
               box ? *ob_get_field_data(structure.ctx, box.get(), BOX_FIELD)
                   : ob_node(uint64_t{0}, OB_NEW_WORD | OB_NULL, OB_ANY));
    box.release(structure.ctx);
}

uint32_t FN_ItemStateFromFields(const FN_FIELDS& structure, std::span<const FN_STATE_FIELD> table) {
    uint32_t state = 0;
    for (const auto& [bit, field] : table)
        state |= structure.flag(field) ? bit : 0;
    return state;
}

void FN_ItemStateToFields(const FN_FIELDS& structure, std::span<const FN_STATE_FIELD> table, uint32_t state) {
    for (const auto& [bit, field] : table)
        structure.set_flag(field, state & bit);
}

std::optional<std::u16string> FN_ReadWholeText(const std::function<bool(WsTextBuffer)>& read) {
    constexpr int32_t FIRST_CAPACITY = 128;
    constexpr size_t SPARE = 2; // A text that was cut leaves at most the terminator and half a pair's room.
    for (int32_t capacity = FIRST_CAPACITY;; capacity *= 2) {
        std::u16string buffer(capacity, u'\0');
        if (!read({buffer.data(), capacity}))
            return std::nullopt;
        // With 128 places, a text of 125 is accepted (127 < 128). One of 126 might have been cut,
        // so it is read again with 256.
        if (std::u16string text = buffer.c_str(); text.size() + SPARE < buffer.size())
            return text;
    }
}
