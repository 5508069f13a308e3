/*
 * Weak definitions that only report graph work as not built; a strong definition linked into the
 * program replaces each one.
 */
#include "rowboard/fngraphdraw.h"

#include "kx_trace.h"

[[gnu::weak]] void FN_GraphCreate(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("creating a graph");
}

[[gnu::weak]] void FN_GraphDraw(FN_CTLDATA&, const WsDrawItem&) {
    KX_NOT_BUILT_SILENT("drawing a graph");
}

[[gnu::weak]] void FN_GraphDestroy(FN_CTLDATA&) {
    KX_NOT_BUILT_SILENT("destroying a graph");
}
