// What the row engine's graph code asks about a control. Each gives 0 for an instance that isn't live.
#pragma once

#include "host/descriptors/fnctldata.h"

// It lies in the class extension of a graph.
struct FN_GRAPH_STATE {
    void* graph = nullptr; // the row engine's object
};

KX_API WsWindow GR_GetHandle(COB_THIS* ctx, OB_OBJECT* instance);
KX_API uint32_t GR_IsRowboard(COB_THIS* ctx, OB_OBJECT* instance); // or a DataStore
KX_API void* GR_GetPGraph(COB_THIS* ctx, OB_OBJECT* instance);
KX_API uint32_t GR_IsGraphTypeScatter(COB_THIS* ctx, OB_OBJECT* instance);
