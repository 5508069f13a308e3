// Names for the ids in an activity file. The ids were those of the session that recorded, so a runtime of the
// map's own loads the groups again, by their names, from the libraries that the file lists.
//
// Class keys are the file's. What can't be found has the empty name, or as a routine "<unknown>".
#pragma once

#include "activity/file/obactivityfile.h"

#include <memory>
#include <unordered_map>

struct OB_GROUP;

struct ActivityRoutineName {
    std::u16string signature = u"<unknown>"; // It is like "name(long, Ref string[]) long".
    bool is_event = false;
};

class ActivityGroupMap {
public:
    // A library that isn't where it was is looked for beside the file; when it isn't there either, the result
    // is null. The map must end before the owner does, whose system types it shares.
    static std::unique_ptr<ActivityGroupMap> create(COB_THIS* owner, const ActivityFile& file);
    ~ActivityGroupMap();
    ActivityGroupMap(const ActivityGroupMap&) = delete;
    ActivityGroupMap& operator=(const ActivityGroupMap&) = delete;

    bool lists(OB_CLASS_KEY type) const { return groups_.contains(ob_key_group(type)); }

    std::u16string libraryName(OB_CLASS_KEY type); // The engine's own library has none.
    std::u16string qualifiedClassName(OB_CLASS_KEY type);
    ActivityRoutineName routineName(OB_CLASS_KEY type, uint16_t vtable_id);
    // It is empty for the system functions, which scripts call without a class.
    std::u16string routineClassName(OB_CLASS_KEY type);

private:
    struct ActivityGroupMapGroup {
        uint16_t GetGroupId(COB_THIS* runtime);

        std::u16string name;
        std::optional<uint16_t> id = std::nullopt; // It is the private runtime's, once it was looked for.
    };

    explicit ActivityGroupMap(COB_THIS* runtime) : runtime_(runtime) {}
    OB_GROUP* group_of(OB_CLASS_KEY type);

    COB_THIS* const runtime_;
    std::unordered_map<uint16_t, ActivityGroupMapGroup> groups_;
};
