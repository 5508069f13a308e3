// The order in which many instances end at once: what the collector has found, or all at the end of a run.
#pragma once

#include "classes/instances/obobjloc.h"

#include <vector>

// The session's instances that aren't marked as used. They come as their groups list them, but one that
// refers to another comes before it: its destructor event still has all that it works with. Only where
// instances refer to each other one has to do without the rule, and the oldest comes first.
class InstancesToEnd {
public:
    enum class Groups { FROM_FIRST, FROM_LAST };
    InstancesToEnd(COB_THIS* ctx, Groups order);

    // The next one that hasn't ended meanwhile; null at the end.
    OB_OBJECT_SYSTEM* next();

private:
    using Instances = std::vector<OB_OBJECT_SYSTEM*>;
    struct Place { // in the group's list, where another instance can follow
        OB_OBJECT_SYSTEM* instance;
        uint32_t serial;
        uint32_t group;
        uint32_t index;
    };

    Instances listed(Groups order) const;
    Instances starts(const Instances& listed);
    void noteFrom(OB_OBJECT_SYSTEM* start);
    void note(OB_OBJECT_SYSTEM* instance);
    template <class Visit>
    void takeReferences(OB_OBJECT_SYSTEM* instance, Visit visit);

    COB_THIS* const ctx_;
    std::vector<Place> places_; // the next one is the last
};

// Ends those whose class lies in a group that `goes`, but for the application's own object: its destroy
// script ends variables such as sqlca, which the others' can need.
void ob_end_instances(COB_THIS* ctx, InstancesToEnd::Groups order,
                      bool (*goes)(COB_THIS* ctx, const OB_GROUP* group));
