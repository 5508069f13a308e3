#include "activity/analysis/obactivitytree.h"

#include "kx_log.h"

namespace {

bool is_pseudo_routine(const ActivityNode& record) {
    return record.kind == OB_ACTIVITY_CALL && ob_key_group(record.type()) == OB_NO_GROUP;
}

// A stretch is begun and ended by calls, one side of which lies outside it. The pseudo routine stands in for
// that side, and so fits any call.
bool matches(const ActivityNode& entry, const ActivityNode& exit) {
    if (entry.kind != exit.kind)
        return false;
    return entry.kind != OB_ACTIVITY_CALL || is_pseudo_routine(entry) || is_pseudo_routine(exit) ||
           (entry.type() == exit.type() && entry.routine() == exit.routine());
}

bool has_exit(OB_ACTIVITY kind) {
    return kind != OB_ACTIVITY_LINE && kind != OB_ACTIVITY_USER && kind != OB_ACTIVITY_ERROR;
}

} // namespace

const char16_t* ActivityTreeEntry::className() const {
    switch (record.kind) {
    case OB_ACTIVITY_CALL: return u"TraceTreeRoutine";
    case OB_ACTIVITY_LINE: return u"TraceTreeLine";
    case OB_ACTIVITY_SQL: return u"TraceTreeESQL";
    case OB_ACTIVITY_USER: return u"TraceTreeUser";
    case OB_ACTIVITY_ERROR: return u"TraceTreeError";
    case OB_ACTIVITY_COLLECT: return u"TraceTreeGarbageCollect";
    default: return u"TraceTreeObject";
    }
}

bool ActivityTree::accumulate(COB_THIS* ctx, ActivityNode&& record) {
    const LogScope log(ctx, LOG_ACCUMULATION, "TraceTree::accumulateTreeData");
    if (record.category == OB_ACTIVITY_EXIT)
        return open_.empty() || close_innermost(record);
    if (record.kind != OB_ACTIVITY_BEGIN)
        add(std::move(record));
    return true;
}

// An SQL statement is a leaf, so what happens while it runs goes to its parent.
void ActivityTree::add(ActivityNode&& record) {
    ActivityTreeEntry* parent = open_.empty() ? nullptr : open_.back();
    if (parent && parent->record.kind == OB_ACTIVITY_SQL)
        parent = parent->parent;
    ActivityTreeEntry& entry = entries_.emplace_back(*this, parent, std::move(record));
    (parent ? parent->children : top_level_).push_back(&entry);
    if (entry.record.category == OB_ACTIVITY_ENTRY && has_exit(entry.record.kind))
        open_.push_back(&entry);
}

bool ActivityTree::close_innermost(const ActivityNode& exit) {
    ActivityTreeEntry& entry = *open_.back();
    if (!matches(entry.record, exit)) {
        open_.clear();
        return false;
    }
    if (is_pseudo_routine(entry.record))
        entry.record.words = exit.words;
    entry.exit_time = exit.time;
    open_.pop_back();
    return true;
}

bool ActivityTree::finishModel() {
    return std::exchange(open_, {}).empty();
}
