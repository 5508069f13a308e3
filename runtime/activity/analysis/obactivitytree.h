// The activity tree shows a run as it went. Calls, creations, destructions and collections have as children
// what was recorded between their entry and their exit; lines, SQL statements, users' records and errors are
// leaves.
#pragma once

#include "activity/analysis/obactivitymodel.h"

#include <deque>

class ActivityTree;

struct ActivityTreeEntry final : TalvicLevelObject {
    ActivityTreeEntry(ActivityTree& tree, ActivityTreeEntry* parent, ActivityNode&& record)
        : TalvicLevelObject(OB_HOLDER_ROOT), tree(tree), parent(parent), record(std::move(record)) {}

    const char16_t* className() const override;

    ActivityTree& tree;
    ActivityTreeEntry* const parent; // An entry of the top level has none.
    ActivityNode record;
    uint64_t exit_time = 0; // It stays 0 when no exit fits.
    PointerArray<ActivityTreeEntry> children;
};

class ActivityTree final : public ActivityModel {
public:
    const char16_t* className() const override { return u"TraceTree"; }
    const PointerArray<ActivityTreeEntry>& topLevel() const { return top_level_; }

private:
    bool accumulate(COB_THIS* ctx, ActivityNode&& record) override;
    bool finishModel() override;
    void add(ActivityNode&& record);
    bool close_innermost(const ActivityNode& exit);

    std::deque<ActivityTreeEntry> entries_;
    PointerArray<ActivityTreeEntry> top_level_;
    PointerArray<ActivityTreeEntry> open_; // They wait for their exits, the innermost last.
};
