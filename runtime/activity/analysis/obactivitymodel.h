// What the activity tree and the profile have in common. A model is given the name of an activity file, reads
// it once, and is then a whole of objects that scripts see as instances.
#pragma once

#include "activity/analysis/obgroupmap.h"
#include "core/context/obowned.h"
#include "native/kxlevel.h"
#include "shr/values/shr_decimal.h"

#include <unordered_set>

// The result has six places, and what is less is cut off. Without ticks per second it is 0.
ShrDecimal ob_activity_ticks_to_seconds(uint64_t ticks, uint64_t ticks_per_second);

// Tells an object of a script how many records were read, by an event such as
// `boolean progress (long count, long total)`. Its answer doesn't count.
class ProgressTracker {
public:
    // The event runs whenever so many percent more are read and at the end; with 0 for every record, and with
    // more than 100 never. A tracker that wasn't started tells nobody.
    ActivityResult start(COB_THIS* ctx, const ActivityFile& file, OB_OBJECT* object, const char16_t* event,
                         int32_t percent);
    void step(COB_THIS* ctx);

private:
    RootHolder object_;
    uint32_t event_ = OB_NO_ID;
    uint32_t total_ = 0;
    uint32_t interval_ = 0;
    uint32_t count_ = 0;
};

// The lists of a model point to objects that are owned elsewhere in it.
template <class Object>
using PointerArray = std::vector<Object*>;

class ActivityModel : public TalvicLevelObject, public std::enable_shared_from_this<ActivityModel> {
public:
    ActivityResult setFileName(const std::u16string& name);
    // Faults in the order of the records cut the model short, but are no failure. The file is open only
    // meanwhile.
    ActivityResult buildModel(COB_THIS* ctx, ProgressTracker& progress);
    // Destroys the instances of the model's objects, and then has the model deleted.
    void deleteModel(COB_THIS* ctx);

    bool isBuilt() const { return built_; }
    const ActivityFile& file() const { return file_; }
    ActivityGroupMap& names() const { return *names_; } // They are there from the first record on.
    ShrDecimal seconds(uint64_t ticks) const {
        return ob_activity_ticks_to_seconds(ticks, file_.header().ticks_per_second);
    }

    // The object is one of the model's, or null.
    OB_OBJECT* instanceOf(COB_THIS* ctx, TalvicLevelObject* object);

protected:
    ActivityModel() : TalvicLevelObject(OB_HOLDER_WEAK) {}

    static constexpr uint32_t LOG_RECORDS = 400; // the categories of its lines in the log
    static constexpr uint32_t LOG_ACCUMULATION = 401;

    // The answer is false for an exit that doesn't fit; the model has then given up all that was open.
    virtual bool accumulate(COB_THIS* ctx, ActivityNode&& record) = 0;
    // The answer is false when an entry was still open.
    virtual bool finishModel() = 0;

private:
    ActivityFile file_;
    std::unique_ptr<ActivityGroupMap> names_;
    bool built_ = false;
    std::unordered_set<TalvicLevelObject*> mirrored_;
};
