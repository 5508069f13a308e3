// The system classes' functions by slot, for sessions that run machine code. Besides the engine's built-in
// functions there are the forms of the bodies, as README.md names them, and the way to the row engine.
#include "classes/instances/obobjloc.h"
#include "core/values/otassign.h"
#include "engine/calls/rtargs.h"
#include "engine/errors/rterror.h"
#include "engine/external/rtexternal.h"
#include "h/kxbuiltins.h"
#include "numbers/errors.h"
#include "numbers/slots.h"
#include "os/os_module.h"
#include "rbe/rbe.h"
#include "typedef/compiled/kxstubframe.h"

#include <array>

namespace {

// Declared ahead because the functions below need the group for their frames, while its definition
// needs the tables that hold those functions.
extern OB_COMPILED_GROUP system_types;

// --- Bodies ------------------------------------------------------------------------------------------------

template <StatementFrame::Statements STATEMENTS>
uint32_t body(COB_THIS* ctx, uint32_t) {
    // The statements are a template argument, so each list gets a plain function of its own whose
    // address can stand in a table row.
    return StatementFrame::run(ctx, system_types, STATEMENTS);
}

template <uint16_t... SLOTS>
bool call(StatementFrame& frame) {
    // The slots run from left to right and the first failure ends the row: in call<3, 7>, slot 7
    // is not invoked when 3 fails.
    return (frame.invoke(SLOTS) && ...);
}

template <uint16_t SLOT>
bool call_named(StatementFrame& frame) {
    // The class name that the first call leaves in the frame's result is the single argument of
    // the second.
    return frame.invoke(slots::korvobject::classname) && frame.invoke(SLOT, {&frame.result(), 1});
}

template <uint16_t FIELD, uint16_t SLOT>
bool keep(StatementFrame& frame) {
    // The field is looked up first, so SLOT does not run when there is nowhere to keep its result.
    // A null result is stored as null.
    const OBDATA* field = frame.field_packet(FIELD);
    return field && frame.invoke(SLOT) &&
           ot_assign_ref_longptr(frame.ctx, field->packet, frame.result().value, frame.result().is_null());
}

template <uint16_t FIELD, uint16_t SLOT>
bool pass(StatementFrame& frame) {
    OBDATA* field = frame.field_packet(FIELD);
    // The field travels as its packet, not as a value read from it.
    return field && frame.invoke(SLOT, {field, 1});
}

template <uint16_t FIELD>
bool get(StatementFrame& frame) {
    COB_THIS* ctx = frame.ctx;
    OB_OBJECT* instance = frame.instance();
    const OBDATA* cell = instance ? ob_instance_lv(ctx, instance, FIELD) : nullptr;
    if (!cell)
        return false;
    OB_VALUE_SLOT lent = {};
    // The slot shares the cell's value. OB_BORROWED marks that the instance still owns it, and
    // without OB_REFERENCE it counts as a value, not as a reference.
    lent.node = ob_node(cell->value, (cell->flags & ~OB_REFERENCE) | OB_BORROWED, cell->type);
    ot_set_return_from_slot(ctx, &lent, ctx->sys_group_id);
    return true;
}

template <uint16_t FIELD>
bool set(StatementFrame& frame) {
    // The argument is taken as it comes, without conversion, and before the field is looked up.
    OBDATA* value = ot_get_next_evaled_arg_no_convert(frame.ctx);
    const OBDATA* field = value ? frame.field_packet(FIELD) : nullptr;
    return field && ot_assign_ref_any(frame.ctx, field->packet, value);
}

// --- The row engine ----------------------------------------------------------------------------------------

// An entry that is found stays good, since its module stays until the process ends.
uint32_t forward(COB_THIS* ctx, uint32_t count, const char16_t* name, std::atomic<void*>& entry) {
    const StubFrame frame(ctx, system_types);
    void* function = entry.load(std::memory_order_acquire);
    // A failed lookup is not remembered, so the next call tries again. Threads that meet here at
    // the same time find the same function, so storing it twice does no harm.
    if (!function && (function = ot_get_dll_funcptr_by_name(ctx, RB_MODULE, name))) {
        // Pinning comes before publishing: another thread may use the address as soon as it is
        // stored.
        os_module_pin(function);
        entry.store(function, std::memory_order_release);
    }
    const uint32_t status = function ? reinterpret_cast<OB_NATIVE_FUNCTION>(function)(ctx, count) : 0;
    // The status counts only if the entry ran and the session was not stopped. Otherwise the
    // answer is 0, with a general error unless an exception is already pending.
    if (function && !ctx->stop)
        return status;
    if (!ctx->pending_exception)
        rt_error(ctx, errors::machine_code_failed);
    return 0;
}

template <size_t SIZE>
struct EntryName {
    // This lets a string literal be a template argument. SIZE includes the terminator, so the copy
    // is a complete C string.
    constexpr EntryName(const char16_t (&name)[SIZE]) { std::ranges::copy(name, text); }

    char16_t text[SIZE];
};

// The rows that name one entry share it.
template <EntryName NAME>
uint32_t forwarder(COB_THIS* ctx, uint32_t count) {
    static std::atomic<void*> entry = nullptr;
    return forward(ctx, count, NAME.text, entry);
}

// --- The tables --------------------------------------------------------------------------------------------

constexpr OB_VTABLE_FUNC FUNCTIONS[] = {
    {0, nullptr}, // belongs to no class
#define KX_CLASS(handle, count)
#define KX_SLOT(slot, ...) {slot, __VA_ARGS__},
#include "typedef/kxbindings.inc"
#undef KX_CLASS
#undef KX_SLOT
};

constexpr auto CLASSES = [] {
    auto classes = std::to_array<OB_VTABLE_CLASS>({
#define KX_CLASS(handle, count) {handle, count, 0},
#define KX_SLOT(slot, ...)
#include "typedef/kxbindings.inc"
#undef KX_CLASS
#undef KX_SLOT
    });
    // Row 0 is the placeholder, so the first class starts at 1; counts of 3 and 2 give first rows
    // 1 and 4. Each count must equal the number of slot rows its class has in the list, or the
    // later classes point at wrong functions.
    uint32_t row = 1;
    for (OB_VTABLE_CLASS& record : classes) {
        record.first = row;
        row += record.count;
    }
    return classes;
}();

// The group is built at compile time, so it is ready before any dynamic initialisation. It points
// into the tables, which last as long as the module.
constinit OB_COMPILED_GROUP system_types = {
    u"_typedef.grp", {FUNCTIONS, std::size(FUNCTIONS), CLASSES.data(), CLASSES.size()}};

} // namespace

KX_API void getVtableInfo__typedef(COB_THIS* ctx, uint32_t id, const OB_VTABLE_INFO** out) {
    ob_register_compiled_group(ctx, &system_types, id, out);
}
