#include "typedef/compiled/kxstubframe.h"

#include "classes/instances/obobjloc.h"
#include "core/values/otassign.h"
#include "engine/calls/rtargs.h"
#include "engine/errors/rterror.h"
#include "groups/loading/obgrptab.h"
#include "groups/loading/obprepare.h"
#include "kx_log.h"
#include "numbers/errors.h"
#include "shr/text/shr_text.h"

// --- Groups ------------------------------------------------------------------------------------------------
// Each context has a map of its own from indexes to group ids, and so needs no lock. A group registers with
// the session that reads it; the others, which share it, find it by its entry when they first need it.

namespace {

void note_group(COB_THIS* ctx, uint32_t index, uint16_t id) {
    while (!shr_array_at(ctx->mc_group_map, index)) {
        const uint16_t none = OB_NO_GROUP;
        if (shr_array_append(ctx->mc_group_map, &none) == SHR_ARRAY_FULL)
            return;
    }
    *static_cast<uint16_t*>(shr_array_at(ctx->mc_group_map, index)) = id;
}

bool is_slot_of(const OB_GROUP_SLOT* slot, const OB_COMPILED_GROUP& compiled) {
    return slot && slot->entry_name && shr_names_equal(slot->entry_name, compiled.entry);
}

} // namespace

void ob_register_compiled_group(COB_THIS* ctx, OB_COMPILED_GROUP* compiled, uint32_t id,
                                const OB_VTABLE_INFO** out) {
    *out = &compiled->tables;
    if (int32_t index = compiled->index; index == OB_COMPILED_GROUP::UNREGISTERED)
        compiled->index.compare_exchange_strong(index, static_cast<int32_t>(ob_group_get_next_index(0)));
    note_group(ctx, compiled->index, static_cast<uint16_t>(id));
}

OB_GROUP* ob_compiled_group_data(COB_THIS* ctx, const OB_COMPILED_GROUP* compiled) {
    const int32_t index = compiled->index;
    if (index == OB_COMPILED_GROUP::UNREGISTERED)
        return nullptr;
    const auto* known = static_cast<const uint16_t*>(shr_array_at(ctx->mc_group_map, index));
    if (known && is_slot_of(ob_group_slot(ctx, *known), *compiled))
        return ob_group_data(ctx, *known);
    for (uint16_t id = 0; const OB_GROUP_SLOT* slot = ob_group_slot(ctx, id); ++id) {
        if (is_slot_of(slot, *compiled)) {
            note_group(ctx, index, id);
            return ob_group_data(ctx, id);
        }
    }
    return nullptr;
}

// --- Statements --------------------------------------------------------------------------------------------

uint32_t StatementFrame::run(COB_THIS* ctx, const OB_COMPILED_GROUP& compiled, Statements statements) {
    StatementFrame frame(ctx, compiled);
    OBDATA* const outer_cells = std::exchange(ctx->native_frame, frame.cells_);
    const uint32_t outer_count = std::exchange(ctx->native_call_kind, CELL_COUNT);
    ot_no_return_val(ctx);
    const bool is_done = statements(frame);
    for (OBDATA& cell : frame.cells_)
        frame.free_cell(cell);
    ctx->native_frame = outer_cells;
    ctx->native_call_kind = outer_count;

    const bool is_fatal = !is_done && !ctx->pending_exception;
    if (is_fatal)
        rt_error(ctx, errors::machine_code_failed);
    if (is_fatal || ctx->pending_exception)
        ot_set_return_null(ctx, OB_ANY);
    return !is_fatal;
}

OB_OBJECT* StatementFrame::instance() const {
    if (!ctx->curr_instance)
        rt_error(ctx, errors::null_object);
    return ctx->curr_instance;
}

bool StatementFrame::invoke(uint32_t slot, std::span<OBDATA> arguments, OB_RUNTIME_CLASS* as) {
    constexpr uint32_t LOG_MACHINE_CODE = 31;
    OB_OBJECT* target = instance();
    if (!target)
        return false;
    OBDATA answer = {};
    const int32_t status = ob_invoke_static(target, as, slot, arguments.size(), arguments.data(), &answer);
    std::swap(result(), answer);
    free_cell(answer);
    if (status < 0 && !ctx->pending_exception)
        kx_log(ctx, LOG_MACHINE_CODE, u"*** WE HAVE A PROBLEM HERE. Error = 198 ***");
    return status >= 0 && !ctx->pending_exception;
}

OBDATA* StatementFrame::field_packet(uint32_t field) {
    OBDATA& cell = cells_[PACKET];
    free_cell(cell);
    if (OB_OBJECT* owner = instance())
        ob_instance_fldupdate_refpkt(ctx, &cell, owner, field);
    return cell.packet && !ctx->pending_exception ? &cell : nullptr;
}

void StatementFrame::free_cell(OBDATA& cell) const {
    OBDATA old = std::exchange(cell, {});
    if (old.is_packet())
        ot_free_refpak(ctx, old.packet);
    else if (old.type != OB_VOID && !old.is_object())
        ot_free_out_node(ctx, &old);
}
