// What scripts and people have made of an object's looks beyond its definition: folded groups, the heights of
// rows and the mark of the current one. It lies with the object, so that a DataStore has it too.
#pragma once

#include "rbe/object/rbe_object.h"
#include "ws/draw/ws_picture.h"

#include <set>
#include <unordered_map>

namespace rbe {

// The group of that level in which the row lies.
struct Group {
    int32_t row;
    int32_t level;
};

// It tells a group by its level and its values, and so outlasts sorting and retrieving.
using GroupKey = std::vector<Text>;
GroupKey key_of(Object& object, Group group);

struct Indicator {
    std::optional<WsPicture> picture; // Without one it is an arrow.
    std::optional<WsPoint> offset;    // Without one it stands in the middle of its place.

    WsSize size() const;
    int32_t room() const; // that it needs before the first column
};

struct Presentation {
    std::set<GroupKey> folded;
    GroupKey selected; // It is empty for none.
    std::optional<Indicator> indicator;

    // In pixels, by the ids of the rows of that epoch.
    std::unordered_map<int32_t, int32_t> heights;
    uint32_t heights_epoch = 0;
};

inline Presentation& presentation(Object& object) {
    return object.state<Presentation>();
}

bool is_folded(Object& object, Group group);
bool is_selected(Object& object, Group group);

// Both fire their two events, and are false when the first refuses or takes the group away.
bool fold(Object& object, Group group, bool folded);
bool select(Object& object, Group group, bool selected);

// Opens the groups that hide a row, without events. False when there were none.
bool uncover(Object& object, int32_t row);

} // namespace rbe
