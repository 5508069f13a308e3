// The graph control, whose picture the row engine makes. Without that it is an empty, dotted frame.
#pragma once

#include "host/windows/fngraphaccess.h"
#include "ws/ws_records.h"

void FN_GraphCreate(FN_CTLDATA& ctl);
void FN_GraphDraw(FN_CTLDATA& ctl, const WsDrawItem& item);
void FN_GraphDestroy(FN_CTLDATA& ctl);

// Calls an entry for the control's graph, if it has one.
template <class Entry, class... Arguments>
void FN_GraphSet(FN_CTLDATA& ctl, Entry BGR_ENTRIES::*entry, const Arguments&... arguments) {
    const auto& [engine, graph] = ctl.state<FN_GRAPH_STATE>();
    if (graph && engine->*entry)
        (engine->*entry)(graph, arguments...);
}

// What lies behind a transparent graph has changed.
void FN_GraphRenewBackground(FN_CTLDATA& ctl);

// The engine's forms of the fields `backcolor` and `graphtype`.
FN_COLOR FN_GraphBackColor(const FN_CTLDATA& ctl);
constexpr int32_t FN_OwnerGraphType(int32_t type) {
    constexpr int32_t LAST = 16;
    return type >= 1 && type <= LAST ? type : 0;
}
