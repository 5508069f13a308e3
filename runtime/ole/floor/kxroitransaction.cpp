// How a script ends the transaction of the objects that its OLETxnObject has made.
#include "com/com_classes.h"
#include "core/context/objapi.h"
#include "engine/calls/fncall.h"
#include "numbers/fields.h"

static uint32_t end_transaction(COB_THIS* ctx, int32_t (ITransactionContextEx::*end)()) {
    return fn_call(ctx, [=](FnThis self) -> int16_t {
        const Counted transaction(reinterpret_cast<ITransactionContextEx*>(
            ob_get_longptr_field(ctx, self.instance, fields::oletxnobject::transactioncontext)));
        return transaction && com_guarded([&] { return (*transaction.*end)(); }) == S_OK ? 1 : -1;
    });
}

uint32_t KXROI_ClientTxnCommit(COB_THIS* ctx, uint32_t) {
    return end_transaction(ctx, &ITransactionContextEx::Commit);
}

uint32_t KXROI_ClientTxnAbort(COB_THIS* ctx, uint32_t) {
    return end_transaction(ctx, &ITransactionContextEx::Abort);
}
