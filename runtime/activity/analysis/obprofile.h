// The objects of a profile: how often each routine, each of its lines and each call from a line ran, and for
// how long. Times are in ticks. Total time includes what was called meanwhile, and self time doesn't.
#pragma once

#include "activity/analysis/obactivitymodel.h"

#include <deque>
#include <map>

class Profiling;
class ProfRoutine;
struct ProfLine;

using ProfRoutineKind = enums::profileroutinekind;

struct ProfTime {
    void add(const ProfTime& other);

    uint64_t sum = 0;
    uint64_t least = INT64_MAX;
    uint64_t most = 0;
    double percent = 0; // It is the share of the whole that the object is part of, with three places.
};

// A routine's whole is the profile, a line's its routine, and a call's the routine that it calls.
struct ProfFigures : TalvicLevelObject {
    explicit ProfFigures(Profiling& model) : TalvicLevelObject(OB_HOLDER_ROOT), model(model) {}

    void addHit(uint64_t ticks, uint64_t of_callees);
    void merge(const ProfFigures& other);
    void computePercentages(uint64_t whole_self, uint64_t whole_total);

    Profiling& model;
    uint32_t hits = 0;
    ProfTime self;
    ProfTime total;
};

struct ProfCall final : ProfFigures {
    ProfCall(ProfRoutine& caller, ProfLine* line, ProfRoutine& callee);
    const char16_t* className() const override { return u"ProfileCall"; }

    ProfRoutine& caller;
    ProfLine* const line; // A record that merges the calls from several lines has none.
    ProfRoutine& callee;
    uint64_t outermost_total =
        0; // It leaves out the calls that were made while the callee was running already.
    double percent_of_caller = 0;
};

struct ProfLine final : ProfFigures {
    ProfLine(ProfRoutine& routine, uint32_t number);
    const char16_t* className() const override { return u"ProfileLine"; }

    ProfRoutine& routine;
    const uint32_t number; // Line 0 reaches from the routine's entry to its first line record.
    PointerArray<ProfCall> calls;
};

struct ProfClass final : TalvicLevelObject {
    ProfClass(Profiling& model, std::optional<OB_CLASS_KEY> type)
        : TalvicLevelObject(OB_HOLDER_ROOT), model(model), type(type) {}
    const char16_t* className() const override { return u"ProfileClass"; }

    std::u16string getName() const;
    std::u16string libraryName() const;
    // They come by their ids, and then those that stand for creation and destruction.
    PointerArray<ProfRoutine> routineList() const;

    Profiling& model;
    const std::optional<OB_CLASS_KEY> type; // The class of the SQL statements has none.
    std::map<std::pair<ProfRoutineKind, uint16_t>, ProfRoutine*> routines;
};

class ProfRoutine final : public ProfFigures {
public:
    // Events are of the kind of functions. The id is a vtable id or the opcode of an SQL statement.
    ProfRoutine(Profiling& model, ProfRoutineKind kind, ProfClass* owner = nullptr, uint16_t id = 0)
        : ProfFigures(model), owner(owner), kind_(kind), id_(id) {}
    const char16_t* className() const override { return u"ProfileRoutine"; }

    std::u16string getName() const;
    ProfRoutineKind getKind() const;

    ProfLine& findLine(uint32_t number);
    ProfCall& findCall(ProfLine& from);
    void computeStatistics(uint64_t model_total);

    PointerArray<ProfLine> lineList();
    // Merged lists have one record for each routine at the other end, and are for after the statistics.
    PointerArray<ProfCall> incomingCalls(bool merged);
    PointerArray<ProfCall> outgoingCalls(bool merged);

    ProfClass* const owner;
    uint32_t active_depth = 0; // So many of its activations are open while the file is read.

private:
    ActivityRoutineName function_name() const;
    const std::unordered_map<const ProfRoutine*, ProfCall*>& mergeOutgoingCalls();

    const ProfRoutineKind kind_;
    const uint16_t id_;
    std::map<uint32_t, ProfLine> lines_;
    std::map<const ProfLine*, ProfCall> calls_from_;
    PointerArray<ProfCall> incoming_; // Calls are in the order of creation.
    PointerArray<ProfCall> outgoing_;
    std::map<const ProfRoutine*, ProfCall> merged_calls_;
    std::unordered_map<const ProfRoutine*, ProfCall*>
        call_to_; // It has a merged record where there are several.
};

class Profiling final : public ActivityModel {
public:
    Profiling();
    const char16_t* className() const override { return u"Profiling"; }

    // The root stands for the whole recording, and calls what has no other caller.
    ProfRoutine& root() { return routines_.front(); }
    // The root comes first, and then they stand in the order in which the recording names them.
    PointerArray<ProfRoutine> routineList();
    PointerArray<ProfClass> classList();

private:
    struct Activation {
        ProfLine* line;
        uint64_t start;
        uint64_t line_start;
        uint64_t callees = 0;
        uint64_t line_callees = 0;

        void end_line(uint64_t time);
    };

    bool accumulate(COB_THIS* ctx, ActivityNode&& record) override;
    bool finishModel() override;
    void enter(const ActivityNode& entry);
    void pass_line(const ActivityNode& record);
    bool leave(const ActivityNode& exit);

    ProfRoutine& routineForActivity(const ActivityNode& record);
    ProfRoutine& findRoutine(ProfClass& owner, ProfRoutineKind kind, uint16_t id);
    ProfClass& findClass(OB_CLASS_KEY type);

    std::deque<ProfRoutine> routines_;
    // It stands for the pseudo routine of a stretch, and for the routines of groups that the file doesn't
    // list.
    ProfRoutine unattributed_{*this, ProfRoutineKind::routinefunction};
    ProfRoutine* collection_ = nullptr;
    ProfClass statements_{*this, std::nullopt};
    std::map<std::pair<uint16_t, uint16_t>, ProfClass> classes_; // They are found by group and index.
    std::vector<Activation> open_;
    uint64_t total_ = 0;
};
