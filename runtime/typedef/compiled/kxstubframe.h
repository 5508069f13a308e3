// What the functions of a group in machine code run in, be they the engine's or a module's.
//
// The call that reaches such a function has counted its level already. Its arguments are lent, as those of a
// built-in function are: the call frees what it hasn't taken.
#pragma once

#include "classes/instances/obrtclass.h"
#include "kx_context.h"

#include <atomic>
#include <span>

// Each group has one of these in its module.
struct OB_COMPILED_GROUP {
    static constexpr int32_t UNREGISTERED = -1;

    const char16_t* const entry;
    const OB_VTABLE_INFO tables;
    std::atomic<int32_t> index = UNREGISTERED; // It is the same in all sessions, and never changes again.
};

// All that a registration entry does (OB_GET_VTABLE_INFO).
KX_API void ob_register_compiled_group(COB_THIS* ctx, OB_COMPILED_GROUP* compiled, uint32_t id,
                                       const OB_VTABLE_INFO** out);
// The group as this session has it; null when it has none.
KX_API OB_GROUP* ob_compiled_group_data(COB_THIS* ctx, const OB_COMPILED_GROUP* compiled);

// The function's own group is the current one meanwhile.
class StubFrame {
public:
    StubFrame(COB_THIS* context, const OB_COMPILED_GROUP& compiled) : ctx(context), outer_(ctx->curr_group) {
        ctx->last_error = OB_ERROR_NONE;
        ctx->curr_group = ob_compiled_group_data(ctx, &compiled);
    }
    ~StubFrame() { ctx->curr_group = outer_; }
    StubFrame(const StubFrame&) = delete;
    StubFrame& operator=(const StubFrame&) = delete;

    COB_THIS* const ctx;

private:
    OB_GROUP* const outer_;
};

// For a function with statements of its own. Whatever answers false or null has failed, and the statements
// then end with false.
class [[gnu::visibility("default")]] StatementFrame : public StubFrame {
public:
    using Statements = bool (*)(StatementFrame & frame);

    // Gives the function's status. Without a stored result there is none, and with an exception it is null. A
    // failure that has raised nothing raises 25015.
    static uint32_t run(COB_THIS * ctx, const OB_COMPILED_GROUP& compiled, Statements statements);

    OB_OBJECT* instance() const; // Its lack raises 20502.

    // Calls a slot of the instance's own class, or of the one given. The result takes the place of the last.
    [[nodiscard]] bool invoke(uint32_t slot, std::span<OBDATA> arguments = {},
                              OB_RUNTIME_CLASS* as = nullptr);
    OBDATA& result() {
        return cells_[RESULT];
    }

    // A packet that leads to a field of the instance. It takes the place of the last.
    OBDATA* field_packet(uint32_t field);

private:
    enum { RESULT, PACKET, CELL_COUNT };

    using StubFrame::StubFrame;
    void free_cell(OBDATA & cell) const;

    OBDATA cells_[CELL_COUNT] = {}; // The collector sees them.
};
