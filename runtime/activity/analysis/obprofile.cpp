/*
 * Does the arithmetic of a profile: it adds measured ticks to lines and calls, sums records up and
 * turns the sums into percentages. Lines and calls are created on first use, and a new call is
 * linked to its line, its caller and its callee at once. When reading is over, computeStatistics
 * derives a routine's own figures from its incoming calls. Merged call lists must wait for that,
 * because they are built once, then kept, and take their percentages from those figures.
 */
#include "activity/analysis/obprofile.h"

#include <algorithm>

namespace {

using enum ProfRoutineKind;

// The result is cut, not rounded, to three places: 1 of 3 gives 100000 / 3 = 33333 and so 33.333.
// The product is made in 128 bits, since part times 100000 could overflow 64. A whole of 0 gives 0
// instead of a division by zero.
double percentage(uint64_t part, uint64_t whole) {
    constexpr __uint128_t THOUSANDTHS_IN_WHOLE = 100'000;
    return whole ? static_cast<double>(part * THOUSANDTHS_IN_WHOLE / whole) / 1000 : 0;
}

// Keeps the first call for each routine at the other end, and puts in its place what `merged` gives for it.
PointerArray<ProfCall> one_for_each(const PointerArray<ProfCall>& calls, const auto& merged) {
    PointerArray<ProfCall> list;
    std::unordered_set<ProfCall*> listed;
    for (ProfCall* call : calls) {
        if (ProfCall* record = merged(*call); listed.insert(record).second)
            list.push_back(record);
    }
    return list;
}

} // namespace

// --- Figures -----------------------------------------------------------------------------------------------

void ProfTime::add(const ProfTime& other) {
    sum += other.sum;
    least = std::min(least, other.least);
    most = std::max(most, other.most);
}

// Callees that took longer than the activation itself leave a self time of 0 rather than a huge
// wrapped number. With 100 ticks and 30 of them in callees, self gets 70 and total 100.
void ProfFigures::addHit(uint64_t ticks, uint64_t of_callees) {
    const uint64_t own = ticks - std::min(ticks, of_callees);
    ++hits;
    self.add({own, own, own});
    total.add({ticks, ticks, ticks});
}

void ProfFigures::merge(const ProfFigures& other) {
    hits += other.hits;
    self.add(other.self);
    total.add(other.total);
}

void ProfFigures::computePercentages(uint64_t whole_self, uint64_t whole_total) {
    self.percent = percentage(self.sum, whole_self);
    total.percent = percentage(total.sum, whole_total);
}

ProfCall::ProfCall(ProfRoutine& caller, ProfLine* line, ProfRoutine& callee)
    : ProfFigures(callee.model), caller(caller), line(line), callee(callee) {}

ProfLine::ProfLine(ProfRoutine& routine, uint32_t number)
    : ProfFigures(routine.model), routine(routine), number(number) {}

// --- Classes -----------------------------------------------------------------------------------------------

std::u16string ProfClass::getName() const {
    return type ? model.names().qualifiedClassName(*type) : u"<ESQL>";
}

std::u16string ProfClass::libraryName() const {
    return type ? model.names().libraryName(*type) : u"";
}

PointerArray<ProfRoutine> ProfClass::routineList() const {
    PointerArray<ProfRoutine> list;
    for (const auto& [key, routine] : routines)
        list.push_back(routine);
    return list;
}

// --- Routines ----------------------------------------------------------------------------------------------

ActivityRoutineName ProfRoutine::function_name() const {
    return owner ? model.names().routineName(*owner->type, id_) : ActivityRoutineName();
}

std::u16string ProfRoutine::getName() const {
    switch (kind_) {
    case routineesql: return ob_activity_statement_name(id_);
    case routineroot: return u"<System>";
    case routinegarbagecollection: return u"<Garbage Collect>";
    case routineobjectcreation: return u"<Object Create>";
    case routineobjectdestruction: return u"<Object Destroy>";
    default: return function_name().signature;
    }
}

// The kind is tested first because function_name reads the owner's class key, which the class of
// the SQL statements doesn't have.
ProfRoutineKind ProfRoutine::getKind() const {
    return kind_ == routinefunction && function_name().is_event ? routineevent : kind_;
}

// Nodes of a std::map stay where they are, so the reference stays good while more lines are added.
// calls_from_ relies on that, as the line's address is its key.
ProfLine& ProfRoutine::findLine(uint32_t number) {
    return lines_.try_emplace(number, *this, number).first->second;
}

ProfCall& ProfRoutine::findCall(ProfLine& from) {
    const auto [position, is_new] = calls_from_.try_emplace(&from, from.routine, &from, *this);
    ProfCall& call = position->second;
    if (is_new) {
        from.calls.push_back(&call);
        from.routine.outgoing_.push_back(&call);
        incoming_.push_back(&call);
    }
    return call;
}

// The total time of a recursive routine is that of its outermost activations. Its calls and lines count the
// inner ones too, and so can have more than 100 percent.
void ProfRoutine::computeStatistics(uint64_t model_total) {
    uint64_t outermost_total = 0;
    for (const ProfCall* call : incoming_) {
        // Merging adds to what is there, so a second run would double the hits and times.
        merge(*call);
        outermost_total += call->outermost_total;
    }
    // If an outer activation of 100 ticks holds an inner one of 40, merging gives 140 and this
    // puts back 100. The calls and lines below are then measured against the corrected sum.
    total.sum = outermost_total;
    computePercentages(model_total, model_total);
    for (ProfCall* call : incoming_)
        call->computePercentages(self.sum, total.sum);
    for (ProfCall* call : outgoing_)
        call->percent_of_caller = percentage(call->total.sum, total.sum);
    for (auto& [number, line] : lines_)
        line.computePercentages(self.sum, total.sum);
}

PointerArray<ProfLine> ProfRoutine::lineList() {
    PointerArray<ProfLine> list;
    for (auto& [number, line] : lines_)
        list.push_back(&line);
    return list;
}

const std::unordered_map<const ProfRoutine*, ProfCall*>& ProfRoutine::mergeOutgoingCalls() {
    if (!call_to_.empty())
        return call_to_;
    for (ProfCall* call : outgoing_) {
        // The first call to a callee stands for itself. A second one to the same callee moves both
        // into a merged record, and later ones are added to it: calls with 2, 1 and 4 hits give 2,
        // then 3, then 7.
        ProfCall*& known = call_to_.try_emplace(&call->callee, call).first->second;
        if (known == call)
            continue;
        ProfCall& merged =
            merged_calls_.try_emplace(&call->callee, *this, nullptr, call->callee).first->second;
        if (known != &merged)
            merged.merge(*std::exchange(known, &merged));
        merged.merge(*call);
    }
    for (auto& [callee, call] : merged_calls_) {
        call.computePercentages(callee->self.sum, callee->total.sum);
        call.percent_of_caller = percentage(call.total.sum, total.sum);
    }
    return call_to_;
}

// Each caller is asked for its record of the calls to this routine. The lookup finds one, since
// findCall enters a call with the caller and the callee together.
PointerArray<ProfCall> ProfRoutine::incomingCalls(bool merged) {
    return merged ? one_for_each(incoming_,
                                 [&](ProfCall& call) { return call.caller.mergeOutgoingCalls().at(this); })
                  : incoming_;
}

PointerArray<ProfCall> ProfRoutine::outgoingCalls(bool merged) {
    return merged ? one_for_each(outgoing_,
                                 [&](ProfCall& call) { return mergeOutgoingCalls().at(&call.callee); })
                  : outgoing_;
}
