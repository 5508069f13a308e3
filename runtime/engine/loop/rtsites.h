// What a session's instructions have found, so that they needn't look again. Translations are shared
// between sessions and never change; this is the session's own, and good for one generation of the code.
#pragma once

#include "classes/instances/obspares.h"
#include "classes/instances/obtraits.h"
#include "classes/routines/obgeneration.h"
#include "engine/instructions/rtrecords.h"
#include "engine/loop/rtactivation.h"
#include "h/kxpure.h"

#include <map>
#include <string>
#include <vector>

enum class RT_SITE_KIND : uint8_t {
    ByDeclaration, // The compiler has checked the arguments.
    ByTypes,       // Found by name, among others: good for arguments of just the declared types.
    ByName,        // The only routine of that name, so that other arguments are converted for it.
};

struct RT_CALL_SITE {
    const uint16_t* behind;           // the instruction
    const OB_RUNTIME_CLASS* receiver; // the class of the instance; null for a call without one
    RT_CALLEE* callee;                // of a plain script
    RT_ROUTINE routine;               // without an entry: it must be looked for each time
    RT_SITE_KIND kind;
    OB_NATIVE_FUNCTION pure_function = nullptr; // h/kxpure.h
    bool is_silent = false; // An event without parameters or result that nobody has written.
};

struct RT_KNOWN_CLASS {
    const OB_GROUP* group;
    uint64_t generation;
    OB_RUNTIME_CLASS* type;
    uint16_t handle; // as the group knows it
};

// What was found by a name, as the class of the running instance sees it, or as the library list has it.
struct RT_NAMED_CLASS {
    const OB_RUNTIME_CLASS* seen_from;
    uint64_t generation, directories_dropped;
    std::u16string name;
    OB_CLASS_REF found;
};

// The numbers that fields have in the classes of their receivers, where these may be of other versions than
// when the code was compiled (groups/loading/obversions.h). Room for them is never short, since looking for a
// name takes long.
class KnownFields {
public:
    // OB_NO_ID: nobody has looked for it yet.
    uint32_t find(const RT_FIELD_RECORD* record, const OB_RUNTIME_CLASS* receiver) const {
        const Field& field = places_[place_of(record, receiver)];
        return field.record && generation_ == ob_code_generation() ? field.number : OB_NO_ID;
    }
    void remember(const RT_FIELD_RECORD* record, const OB_RUNTIME_CLASS* receiver, uint32_t number);

private:
    struct Field {
        const RT_FIELD_RECORD* record; // null: the place is free
        const OB_RUNTIME_CLASS* receiver;
        uint32_t number;
    };
    static constexpr size_t FIRST_PLACES = 64; // a power of two, as are all sizes

    // Where it is, or would be: half of the places are always free.
    size_t place_of(const RT_FIELD_RECORD* record, const OB_RUNTIME_CLASS* receiver) const {
        const size_t last = places_.size() - 1;
        size_t place =
            (reinterpret_cast<uintptr_t>(record) / 8 ^ reinterpret_cast<uintptr_t>(receiver) / 16) & last;
        while (places_[place].record &&
               (places_[place].record != record || places_[place].receiver != receiver))
            place = (place + 1) & last;
        return place;
    }

    uint64_t generation_ = ob_code_generation();
    uint32_t used_ = 0;
    std::vector<Field> places_ = std::vector<Field>(FIRST_PLACES);
};

class CallSites {
public:
    CallSites() = default;
    ~CallSites() { forget(); }
    CallSites(const CallSites&) = delete;
    CallSites& operator=(const CallSites&) = delete;

    const RT_CALL_SITE* find(const uint16_t* behind, const OB_RUNTIME_CLASS* receiver) const {
        const RT_CALL_SITE* site = sites_[place_of(behind, receiver)];
        const RT_CALL_SITE* const end = site + WAYS;
        while (site->behind != behind || site->receiver != receiver) {
            if (++site == end)
                return nullptr;
        }
        return generation_ == ob_code_generation() ? site : nullptr;
    }
    // The functions that can forget are called only while no call is unseen.
    void remember(COB_THIS* ctx, RT_CALL_SITE site);

    // False without memory, and when calls are nested too deeply: the further ones take the ordinary road.
    bool add_spare(COB_THIS* ctx, RT_CALLEE* callee);
    bool takes_back(RT_INNER_CALL* call); // else it is freed, since its callee has been forgotten

    // What ob_class_traits and rt_known_class have found.
    OB_OPEN_TRAITS open_traits[32] = {};
    RT_KNOWN_CLASS classes[64] = {};
    RT_NAMED_CLASS named_classes[32] = {};

    KnownFields fields;
    OB_CLASS_SPARES spares[256] = {};

private:
    static constexpr uint32_t PLACES = 256;
    static constexpr uint32_t WAYS = 4; // sites that can share a place, the latest first
    static constexpr uint32_t MAX_RECORDS = 10000;

    static uintptr_t place_of(const uint16_t* behind, const OB_RUNTIME_CLASS* receiver) {
        return (reinterpret_cast<uintptr_t>(behind) / 4 ^ reinterpret_cast<uintptr_t>(receiver) / 16) %
               PLACES;
    }
    RT_CALLEE* callee_for(COB_THIS* ctx, const RT_ROUTINE& routine, const OB_ROUTINE_ENTRY* entry);
    void free_spares();
    void forget();

    uint64_t generation_ = ob_code_generation();
    uint32_t era_ = 0;
    uint32_t records_ = 0;
    RT_CALL_SITE sites_[PLACES][WAYS] = {};
    std::map<std::pair<const OB_RUNTIME_CLASS*, uint32_t>, RT_CALLEE> callees_; // by class and slot
};

inline CallSites& rt_call_sites(COB_THIS* ctx) {
    if (!ctx->call_sites) [[unlikely]]
        ctx->call_sites = std::make_shared<CallSites>();
    return *ctx->call_sites;
}

// What `find` gives for the name. It is asked again only when the code or the libraries' directories may have
// changed, and always in development.
template <class Find>
OB_CLASS_REF rt_named_class(COB_THIS* ctx, const OB_RUNTIME_CLASS* seen_from, const char16_t* name,
                            Find find) {
    if (ctx->mode != OB_MODE_DEPLOYED || !name)
        return find();
    const std::u16string_view text = name;
    auto& known = rt_call_sites(ctx).named_classes;
    RT_NAMED_CLASS& place = known[std::hash<std::u16string_view>()(text) % std::size(known)];
    const uint64_t generation = ob_code_generation();
    const uint64_t dropped = ob_directories_dropped.load(std::memory_order_relaxed);
    if (place.name != text || place.seen_from != seen_from || place.generation != generation ||
        place.directories_dropped != dropped || !place.found.group)
        place = {seen_from, generation, dropped, std::u16string(text), find()};
    return place.found;
}

[[gnu::always_inline]] inline void rt_give_back(RT_INNER_CALL* call) {
    call->next = call->callee->spare;
    call->callee->spare = call;
}

// Of the call instruction whose handler is running.
const RT_CALL_SITE* rt_find_call_site(const COB_THIS* ctx, const OB_RUNTIME_CLASS* receiver);
void rt_remember_call_site(COB_THIS* ctx, const OB_RUNTIME_CLASS* receiver, const RT_ROUTINE& routine,
                           RT_SITE_KIND kind);

// Of a call of TriggerEvent, under `key`: the script of the receiver's event of that name, if a plain call of
// it does the same.
void rt_remember_triggered(COB_THIS* ctx, const uint16_t* key, OB_OBJECT* receiver, const char16_t* name);
// The same for a new instance of the class: the script of its create event, if the loop can call that itself.
void rt_remember_constructed(COB_THIS* ctx, const uint16_t* key, OB_RUNTIME_CLASS* type);
