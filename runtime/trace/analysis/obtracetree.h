// The trace tree shows a run as it went. Calls, creations, destructions and collections have as children what
// was recorded between their entry and their exit; lines, SQL statements, users' records and errors are
// leaves.
#pragma once

#include "trace/analysis/obtracemodel.h"

#include <deque>

class TraceTree;

struct TraceTreeEntry final : TalvicLevelObject {
    TraceTreeEntry(TraceTree& tree, TraceTreeEntry* parent, TraceActivityNode&& record)
        : TalvicLevelObject(OB_HOLDER_ROOT), tree(tree), parent(parent), record(std::move(record)) {}

    const char16_t* className() const override;

    TraceTree& tree;
    TraceTreeEntry* const parent; // An entry of the top level has none.
    TraceActivityNode record;
    uint64_t exit_time = 0; // It stays 0 when no exit fits.
    PointerArray<TraceTreeEntry> children;
};

class TraceTree final : public TraceModel {
public:
    const char16_t* className() const override { return u"TraceTree"; }
    const PointerArray<TraceTreeEntry>& topLevel() const { return top_level_; }

private:
    bool accumulate(COB_THIS* ctx, TraceActivityNode&& record) override;
    bool finishModel() override;
    void add(TraceActivityNode&& record);
    bool close_innermost(const TraceActivityNode& exit);

    std::deque<TraceTreeEntry> entries_;
    PointerArray<TraceTreeEntry> top_level_;
    PointerArray<TraceTreeEntry> open_; // These wait for their exits, the innermost last.
};
