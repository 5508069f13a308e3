#include "rowboard/fnrowboard.h"

#include "kx_trace.h"
#include "numbers/classes.h"

[[gnu::weak]] bool FN_RowboardCreateControl(FN_CTLDATA& ctl, const WsCreation&) {
    KX_NOT_BUILT_SILENT("the row engine object of a control");
    return ctl.is(classes::datastore);
}

[[gnu::weak]] void FN_RowboardDataStoreMessage(FN_CTLDATA&, const WsMessage&) {
    KX_NOT_BUILT_SILENT("messages to DataStores");
}
