// How a profile is made of the records of a recording: each exit is paired with its entry, and the time
// between them is charged to the routine's lines and to the call.
#include "activity/analysis/obprofile.h"
#include "kx_log.h"

#include <algorithm>

namespace {

using enum ProfRoutineKind;

// Only in a damaged file, or with the timer of a thread that the session has left, does time go backwards.
uint64_t elapsed(uint64_t from, uint64_t to) {
    return to - std::min(from, to);
}

} // namespace

Profiling::Profiling() {
    routines_.emplace_back(*this, routineroot).findLine(0);
}

// --- Routines and classes ----------------------------------------------------------------------------------

PointerArray<ProfRoutine> Profiling::routineList() {
    PointerArray<ProfRoutine> list;
    for (ProfRoutine& routine : routines_)
        list.push_back(&routine);
    return list;
}

PointerArray<ProfClass> Profiling::classList() {
    PointerArray<ProfClass> list;
    if (!statements_.routines.empty())
        list.push_back(&statements_);
    for (auto& [key, type] : classes_)
        list.push_back(&type);
    return list;
}

ProfClass& Profiling::findClass(OB_CLASS_KEY type) {
    return classes_.try_emplace({ob_key_group(type), ob_handle_index(ob_key_type(type))}, *this, type)
        .first->second;
}

ProfRoutine& Profiling::findRoutine(ProfClass& owner, ProfRoutineKind kind, uint16_t id) {
    ProfRoutine*& routine = owner.routines[{kind, id}];
    if (!routine)
        routine = &routines_.emplace_back(*this, kind, &owner, id);
    return *routine;
}

// Being named by a record enters a routine in the profile.
ProfRoutine& Profiling::routineForActivity(const ActivityNode& record) {
    if (record.kind == OB_ACTIVITY_SQL)
        return findRoutine(statements_, routineesql, static_cast<uint16_t>(record.value()));
    if (record.kind == OB_ACTIVITY_COLLECT) {
        if (!collection_)
            collection_ = &routines_.emplace_back(*this, routinegarbagecollection);
        return *collection_;
    }
    if (!names().lists(record.type()))
        return unattributed_;
    ProfClass& owner = findClass(record.type());
    if (record.kind == OB_ACTIVITY_CALL)
        return findRoutine(owner, routinefunction, record.routine());
    return findRoutine(
        owner, record.kind == OB_ACTIVITY_CREATE ? routineobjectcreation : routineobjectdestruction, 0);
}

// --- Reading -----------------------------------------------------------------------------------------------

void Profiling::Activation::end_line(uint64_t time) {
    line->addHit(elapsed(std::exchange(line_start, time), time), std::exchange(line_callees, 0));
}

bool Profiling::accumulate(COB_THIS* ctx, ActivityNode&& record) {
    const LogScope log(ctx, LOG_ACCUMULATION, "Profiling::accumulateProfileData");
    if (record.kind == OB_ACTIVITY_USER || record.kind == OB_ACTIVITY_ERROR ||
        record.kind == OB_ACTIVITY_BEGIN)
        return true;
    if (record.kind == OB_ACTIVITY_LINE)
        pass_line(record);
    else if (record.category == OB_ACTIVITY_ENTRY)
        enter(record);
    else if (!open_.empty())
        return leave(record);
    return true;
}

void Profiling::enter(const ActivityNode& entry) {
    ProfRoutine& routine = routineForActivity(entry);
    ++routine.active_depth;
    open_.push_back({&routine.findLine(0), entry.time, entry.time});
}

void Profiling::pass_line(const ActivityNode& record) {
    if (open_.empty() || open_.back().line->number == record.value())
        return;
    Activation& running = open_.back();
    running.end_line(record.time);
    running.line = &running.line->routine.findLine(record.value());
}

// The unattributed routine fits any other one, at both ends. Activations that are given up leave their
// routines' depths raised.
bool Profiling::leave(const ActivityNode& exit) {
    Activation ending = open_.back();
    ProfRoutine& routine = ending.line->routine;
    const bool is_attributed = &routine != &unattributed_;
    if (const ProfRoutine* named = is_attributed ? &routineForActivity(exit) : &routine;
        named != &routine && named != &unattributed_) {
        open_.clear();
        return false;
    }
    open_.pop_back();
    ending.end_line(exit.time);
    --routine.active_depth;

    const uint64_t ticks = std::max(elapsed(ending.start, exit.time), ending.callees);
    if (is_attributed) {
        ProfCall& call = routine.findCall(open_.empty() ? root().findLine(0) : *open_.back().line);
        call.addHit(ticks, ending.callees);
        call.outermost_total += routine.active_depth ? 0 : ticks;
    }
    if (open_.empty()) {
        total_ += ticks;
    } else {
        open_.back().callees += ticks;
        open_.back().line_callees += ticks;
    }
    return true;
}

// The root gets its figures last, so its calls have no share of them.
bool Profiling::finishModel() {
    for (ProfRoutine& routine : routines_)
        routine.computeStatistics(total_);
    root().addHit(total_, total_);
    root().total.percent = 100;
    return std::exchange(open_, {}).empty();
}
