#include "groups/storage/obstorable.h"

#include "classes/calls/obframe.h"
#include "core/arrays/obarray.h"
#include "core/arrays/otarray.h"
#include "core/context/obcurent.h"
#include "core/symbols/obsymtab.h"
#include "core/values/otcells.h"
#include "core/values/otconstants.h"

#include <cstring>
#include <span>
#include <utility>

namespace {

// The value becomes a constant, and stays what it is for its owner.
bool copy_to_constant(COB_THIS* ctx, OB_GROUP* group, OBDATA* node) {
    uint32_t ok = 1;
    if (!node->is_array()) {
        ot_image_node_to_const(ctx, node, &ok);
        return ok;
    }
    node->array = ot_copy_array(ctx, node->array);
    ok = node->array && ob_convert_array_to_const(ctx, group, node);
    if (!ok)
        ot_free_array(ctx, node);
    return ok;
}

bool holds_instances(const OBDATA& node) {
    if (node.is_array())
        return ob_names_class(node.type) && node.array && ob_storage(node.array->flags) == OB_KIND_POINTER;
    return node.is_object();
}

// Whether the cell has a value of its own somewhere else.
bool is_live(const OBDATA& node) {
    return node.storage() == OB_KIND_POINTER && node.value && (node.flags & OB_REFERENCE) == OB_REF_PLAIN;
}

// An instance has none, nor has what an ANY variable was given: its type would become the variable's.
bool has_stored_form(const OBDATA& node) {
    return !(node.declared == OB_DECLARED_ANY && node.type != OB_ANY) &&
           !(is_live(node) && holds_instances(node));
}

OBDATA empty_cell(COB_THIS* ctx, const OBDATA& node) {
    OBDATA empty = node;
    empty.value = 0;
    const uint16_t any_flags = ot_type_node_flags(ctx, ob_class_key(OB_NO_GROUP, OB_ANY));
    if (node.declared == OB_DECLARED_ANY)
        ot_init_data_node(ctx, &empty, OB_ANY, any_flags | OB_DEFINED | OB_NULL);
    return empty;
}

bool same_value(COB_THIS* ctx, const OBDATA& a, const OBDATA& b) {
    if (a.type != b.type || a.flags != b.flags || !a.value != !b.value)
        return false;
    if (!is_live(a))
        return a.value == b.value;
    if (a.is_array()) {
        bool same = a.array->used() == b.array->used();
        for (uint32_t i = 0; same && i < a.array->used(); ++i)
            same = same_value(ctx, *ob_narray_cell(a.array, i), *ob_narray_cell(b.array, i));
        return same;
    }
    const uint32_t size = ot_node_data_size(ctx, &a, nullptr);
    const uint32_t unset = a.type == OB_BINARY; // the byte behind a blob
    return size == ot_node_data_size(ctx, &b, nullptr) && std::memcmp(a.data, b.data, size - unset) == 0;
}

// The variables with the values that they were declared with, made anew. Those that hold instances are left
// out.
class DeclaredValues {
public:
    DeclaredValues(COB_THIS* ctx, OB_GROUP* group) : ctx_(ctx) {
        table_.pool = group->shared.pool;
        table_.lookup = ob_lookup_copy(ctx, group->shared.lookup, ctx->session_subpool);
        if (!table_.lookup)
            return;
        for (OB_LOOKUP_ENTRY& entry : std::span(table_.lookup->entries, table_.lookup->used)) {
            const bool of_class =
                ob_is_class_type(entry.node.type) && ob_subkind(entry.node.flags) != OB_CLASS_ENUM;
            if (of_class || is_live(entry.node))
                entry.node = {};
        }
        ob_init_global_vars(ctx, group, &table_, nullptr);
    }
    ~DeclaredValues() {
        ob_looksym_free_var_data(ctx_, &table_);
        ob_del_lookup(ctx_, table_.lookup);
    }
    DeclaredValues(const DeclaredValues&) = delete;
    DeclaredValues& operator=(const DeclaredValues&) = delete;

    bool has(uint32_t id, const OBDATA& value) const {
        const OB_LOOKUP_ENTRY* entry = ob_looksym_entry(&table_, id);
        return entry && same_value(ctx_, entry->node, value);
    }

private:
    COB_THIS* ctx_;
    LookSymTable table_{};
};

} // namespace

static OB_LOOKUP* make_storable(COB_THIS* ctx, OB_GROUP* group, const LookSymTable* variables) {
    OB_LOOKUP* stored = ob_lookup_copy(ctx, variables->lookup, group->subpool);
    if (!stored)
        return nullptr;
    const DeclaredValues declared(ctx, group);
    for (uint32_t id = 0; id < stored->used; ++id) {
        OBDATA& node = stored->entries[id].node;
        const OB_LOOKUP_ENTRY* old = ob_looksym_entry(&group->shared, id);
        const bool stays = !has_stored_form(node) || declared.has(id, node);
        if (old && !is_live(old->node) && stays) {
            node = old->node;
        } else if (!has_stored_form(node)) {
            node = empty_cell(ctx, node);
        } else if (is_live(node) && !copy_to_constant(ctx, group, &node)) {
            ob_del_lookup(ctx, stored);
            return nullptr;
        }
    }
    return stored;
}

// Constants go to the pool of the current group, unless a routine is open.
OB_LOOKUP* ob_storable_variables(COB_THIS* ctx, OB_GROUP* group, const LookSymTable* variables) {
    OB_ROUTINE_ENTRY* const open = std::exchange(ctx->curr_routine, nullptr);
    ob_push_current_group(ctx, group);
    OB_LOOKUP* stored = make_storable(ctx, group, variables);
    ob_pop_current_group(ctx);
    ctx->curr_routine = open;
    return stored;
}
