// What the row engine's graph code asks about a control. Each gives 0 for an instance that isn't live.
#pragma once

#include "rowboard/fngraphentries.h"

// It lies in the class extension of a graph.
struct FN_GRAPH_STATE {
    const BGR_ENTRIES* engine = nullptr; // It is there while the graph is.
    BGR_HANDLE graph = 0;
};

KX_API WsWindow GR_GetHandle(COB_THIS* ctx, OB_OBJECT* instance);
KX_API uint32_t GR_IsRowboard(COB_THIS* ctx, OB_OBJECT* instance); // or a DataStore
KX_API BGR_HANDLE GR_GetPGraph(COB_THIS* ctx, OB_OBJECT* instance);
KX_API uint32_t GR_IsGraphTypeScatter(COB_THIS* ctx, OB_OBJECT* instance);
