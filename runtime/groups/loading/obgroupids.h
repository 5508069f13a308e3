// What the group ids stand for. A session that changes its library list takes this along to its next loader,
// so that the ids in its values, instances and loaded groups stay true. It belongs to the loader lock.
#pragma once

#include "core/context/obentryname.h"
#include "kx_group.h"

#include <string>
#include <unordered_map>
#include <vector>

constexpr uint16_t OB_SYSTEM_GROUP = 0; // the id of the system type group, in every loader

struct GroupPlace {
    std::u16string library; // empty: not looked for yet
    std::u16string entry;   // empty: the id names nothing

    bool operator==(const GroupPlace& other) const {
        return shr_names_equal(library, other.library) && shr_names_equal(entry, other.entry);
    }
};

struct GroupPlaceHash {
    size_t operator()(const GroupPlace& place) const {
        return std::hash<std::u16string>()(ob_lowered(place.library + u'\0' + place.entry));
    }
};

class GroupIds {
public:
    const GroupPlace* at(uint32_t id) const { // null for an id that names nothing
        return id < places_.size() && !places_[id].entry.empty() ? &places_[id] : nullptr;
    }

    uint32_t find(const GroupPlace& place) const {
        const auto known = ids_.find(place);
        return known == ids_.end() ? OB_NO_GROUP : known->second;
    }

    // OB_NO_GROUP when all are in use, or the system types come from elsewhere already.
    uint32_t reserve(const GroupPlace& place, bool system) {
        const uint32_t known = find(place);
        if (known != OB_NO_GROUP)
            return system && known != OB_SYSTEM_GROUP ? OB_NO_GROUP : known;
        uint32_t id = find({{}, place.entry});
        if (system)
            id = id != OB_SYSTEM_GROUP && at(OB_SYSTEM_GROUP) ? OB_NO_GROUP : OB_SYSTEM_GROUP;
        else if (id == OB_NO_GROUP)
            id = count();
        if (id != OB_NO_GROUP)
            move(id, place);
        return id;
    }

    void move(uint32_t id, const GroupPlace& place) {
        if (const uint32_t other = find(place); other != id && other != OB_NO_GROUP)
            places_[other] = {}; // the entry there was replaced
        if (id >= places_.size())
            places_.resize(id + 1);
        ids_.erase(places_[id]);
        places_[id] = place;
        ids_.insert_or_assign(place, static_cast<uint16_t>(id));
    }

    void shrink(uint32_t count) {
        for (; places_.size() > count; places_.pop_back())
            ids_.erase(places_.back());
    }
    uint32_t count() const { return static_cast<uint32_t>(places_.size()); }

    std::u16string executable; // whose build gave the ids, if any: the references stored there hold them

private:
    std::vector<GroupPlace> places_{1};
    std::unordered_map<GroupPlace, uint16_t, GroupPlaceHash> ids_;
};
