/*
 * Keeps a table of control class rows, indexed by how far a system class lies from the first one.
 * Constructing an FN_CONTROL_CLASS enters its row, FN_ClassOf finds it, and the owner functions
 * call what it names, if anything. A class without a row gets an empty one, so callers needn't
 * test for null.
 */
#include "host/descriptors/fnctlclass.h"

#include "os/os_assert.h"
#include "ws/draw/ws_dc.h"

namespace {

constexpr size_t MOST_SYSTEM_CLASSES = 256;
constexpr FN_CTLCLASS NO_CONTROL = {.kind = FN_CTLKIND::None};

// By the distance from the first system class. It is filled while the engine is being loaded.
constinit const FN_CTLCLASS* rows[MOST_SYSTEM_CLASSES] = {};

size_t place_of(uint16_t class_id) {
    // The cast wraps an id below the first class round to a large number, 65535 for the one just
    // below, so a single comparison rejects both sides.
    return static_cast<uint16_t>(class_id - classes::korvobject);
}

} // namespace

FN_CONTROL_CLASS::FN_CONTROL_CLASS(const FN_CTLCLASS& row) : row_(row) {
    // The table points into this object, so it must outlive every lookup. A zero fills an unused
    // place in `ids`.
    for (const uint16_t id : row_.ids) {
        KX_ASSERT(!id || place_of(id) < MOST_SYSTEM_CLASSES);
        if (id)
            rows[place_of(id)] = &row_;
    }
}

const FN_CTLCLASS& FN_ClassOf(uint16_t class_id) {
    const size_t place = place_of(class_id);
    const FN_CTLCLASS* row = place < MOST_SYSTEM_CLASSES ? rows[place] : nullptr;
    return row ? *row : NO_CONTROL;
}

void FN_OwnerInit(FN_CTLDATA& ctl) {
    if (const auto load = FN_ClassOf(ctl).load)
        load(ctl);
}

void FN_OwnerFree(FN_CTLDATA& ctl) {
    if (const auto unload = FN_ClassOf(ctl).unload)
        unload(ctl);
}

bool FN_OwnerDraw(FN_CTLDATA& ctl, const WsDrawItem& item) {
    const auto draw = FN_ClassOf(ctl).draw;
    const WsSavedDc saved(item.dc);
    return draw && draw(ctl, item);
}
