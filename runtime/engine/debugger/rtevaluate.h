// Expressions of the debugger's, evaluated where the session stands. The compiler makes each into a routine
// of its own, whose parameters are the variables of the running one, all by reference and in their order.
#pragma once

#include "kx_class.h"

class [[gnu::visibility("default")]] ExpressionRoutine {
public:
    explicit ExpressionRoutine(COB_THIS * ctx);
    ~ExpressionRoutine();
    ExpressionRoutine(const ExpressionRoutine&) = delete;
    ExpressionRoutine& operator=(const ExpressionRoutine&) = delete;

    // Still empty; null when no script is running, or without memory.
    OB_ROUTINE_ENTRY* routine = nullptr;
    // The running routine's class, and its variables as they are declared.
    OB_CLASS_REF owner = {};
    const LookSymTable* variables = nullptr;

    // The code leaves a value of its own on the stack, which becomes the caller's. No exception stays
    // pending.
    bool run(OBDATA * out);

private:
    COB_THIS* ctx_;
    OB_ROUTINE_LIST* list_ = nullptr;
};
