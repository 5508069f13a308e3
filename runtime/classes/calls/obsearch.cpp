// Overloads: among the routines of one name, the one that costs least to call with the arguments given.
#include "classes/calls/obsearch.h"

#include "classes/calls/obargcost.h"
#include "classes/routines/obproto.h"
#include "classes/routines/obprotoquery.h"
#include "classes/routines/obslots.h"
#include "classes/types/obclass.h"
#include "classes/types/obtype.h"
#include "kx_log.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <initializer_list>
#include <span>

// Returns one of the two, and the held one when they are equal or either is out of range. Access
// denied (4) replaces types differ (3), as PRIORITY[4][3] is 1, but not the reverse, as
// PRIORITY[3][4] is 0. OB_OLD_GROUP gives way to nothing: its column is all 0.
uint32_t ob_proto_error_upgrade(COB_THIS*, uint32_t held, uint32_t status) {
    // [new][held]: whether the new status is kept.
    static constexpr uint8_t PRIORITY[][OB_SEARCH_STATUSES] = {
        {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}, {1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0},
        {1, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0}, {1, 1, 1, 0, 0, 0, 0, 1, 0, 1, 0},
        {1, 1, 1, 1, 0, 0, 0, 1, 0, 1, 0}, {1, 1, 1, 1, 1, 0, 0, 1, 0, 1, 0},
        {1, 1, 1, 1, 1, 1, 0, 1, 1, 1, 1}, {1, 1, 1, 0, 0, 0, 0, 0, 0, 0, 0},
        {1, 1, 1, 1, 1, 1, 0, 1, 0, 1, 0}, {1, 1, 1, 0, 0, 0, 0, 0, 0, 0, 0},
        {1, 1, 1, 1, 1, 1, 0, 1, 1, 1, 0},
    };
    // Catches a new status without a row. A row that is too short would still compile, with zeros
    // at its end, so each row needs its new column by hand.
    static_assert(std::size(PRIORITY) == OB_SEARCH_STATUSES);
    return held < OB_SEARCH_STATUSES && status < OB_SEARCH_STATUSES && PRIORITY[status][held] ? status : held;
}

namespace {

bool is_one_of(const char16_t* name, std::initializer_list<const char16_t*> names) {
    return std::ranges::any_of(names, [name](const char16_t* other) { return shr_names_equal(name, other); });
}

// One search, used once: add_arguments(), then run() if that succeeded, then the results. Each
// candidate is rated into `costs_` and compared with `best_costs_` argument by argument from the
// left; the first difference decides, not the sum. Meanwhile `status_` gathers the reason to
// report should no candidate be taken.
class OverloadSearch {
public:
    OverloadSearch(COB_THIS* ctx, const OB_CLASS_REF& type, const char16_t* name, bool event,
                   uint32_t relation, bool exact_bounds)
        : ctx_(ctx), type_(type), name_(ob_stored_routine_name(name, event)), relation_(relation) {
        rules_.exact_bounds = exact_bounds;
        rules_.strict = !is_one_of(name, {u"lowerbound", u"upperbound", u"setnull"});
        // The compiler uses these for LowerBound and UpperBound of computed attributes, whoever may call
        // them.
        is_bound_function_ =
            !event && is_one_of(name, {u"get1dlowerbound", u"getindirectarrayupperbound",
                                       u"getindirectarray2upperbound", u"getindirectarray3upperbound"});
    }

    // After false, run() mustn't follow, because the cost vectors haven't got their sizes yet.
    bool add_arguments(std::span<const OB_ACTUAL> arguments) {
        // The buffer resource doesn't reuse what a growing vector leaves behind, so the room is
        // taken in one piece.
        arguments_.reserve(arguments.size());
        for (const OB_ACTUAL& actual : arguments) {
            std::optional<OB_RATED_ACTUAL> rated = ob_classify_actual(ctx_, actual, &memory_);
            if (!rated) {
                status_ = OB_TYPES_DIFFER;
                return false;
            }
            arguments_.push_back(std::move(*rated));
        }
        best_costs_.assign(arguments.size(), OB_COST_NONE_YET);
        costs_.resize(arguments.size());
        return true;
    }

    void run() {
        NamedSlots candidates(ctx_, type_, name_);
        while (candidates.next() && !consider(candidates)) {
        }
        // A routine that was found outweighs the refusals of its overloads. With neither a best
        // one nor a refusal, no routine had the name.
        if (best_)
            status_ = OB_FOUND;
        else if (status_ == OB_FOUND)
            status_ = OB_NAME_UNKNOWN;
    }

    OB_SEARCH_STATUS status() const { return status_; }
    OB_PROTO_ENTRY* best() const { return best_; }
    uint32_t best_slot() const { return best_slot_; }
    const OB_CLASS_REF& best_owner() const { return best_owner_; }

private:
    // Once a bound function of the system group has been met, the lifted restriction holds for the
    // candidates after it too.
    bool may_call(const NamedSlots& candidate) {
        if (is_bound_function_ && candidate.owner().group == ctx_->sys_group)
            relation_ = OB_UNRESTRICTED;
        return ob_is_class_member_accessable(ctx_, candidate.prototype().access(), relation_,
                                             candidate.owner().group != type_.group, false);
    }

    // Keeps the status unless one stands that says more.
    void refuse(OB_SEARCH_STATUS status, std::initializer_list<OB_SEARCH_STATUS> weaker) {
        if (status_ == OB_FOUND || std::ranges::find(weaker, status_) != weaker.end())
            status_ = status;
    }

    // True when the candidate can't be outdone.
    bool consider(const NamedSlots& candidate) {
        if (!may_call(candidate)) {
            refuse(OB_ACCESS_DENIED, {});
            return false;
        }
        const OB_PROTOTYPE& prototype = candidate.prototype();
        // Of a system function's forms, those that scripts can't call give way to the others.
        if (best_ && prototype.access() && candidate.owner().group == ctx_->sys_group)
            return false;
        const std::span parameters(ob_proto_arguments(candidate.owner().group, &prototype),
                                   prototype.argument_count());
        // One parameter may be left over, since a variable list can be empty. With two arguments,
        // four parameters are refused here, while three go on to rate(), which accepts them only
        // if the third is a list.
        if (arguments_.size() + 1 < parameters.size()) {
            refuse(OB_COUNT_DIFFERS, {OB_ACCESS_DENIED});
            return false;
        }
        const Rating rating = rate(candidate.owner().group, parameters);
        if (!rating.fits)
            return false;
        // Without arguments no cost can be lower, so an empty parameter list needs a rule of its
        // own. For a call f(), a form with just a variable list is taken if it comes first, but
        // the search goes on, and a form without parameters then replaces it and ends the search.
        const bool no_arguments = parameters.empty() && arguments_.empty();
        // On a tie the earlier candidate stays. One that isn't better gets in only through a
        // variable list while there is no best one yet.
        if (!rating.better && !no_arguments && (best_ || !rating.list))
            return false;
        best_ = candidate.entry();
        best_slot_ = candidate.slot();
        best_owner_ = candidate.owner();
        // The old best costs land in `costs_`, which rate() fills anew for the next candidate, so
        // nothing needs copying.
        best_costs_.swap(costs_);
        return rating.exact && (rating.better || no_arguments);
    }

    struct Rating {
        bool fits = false;
        bool better = false; // than the best one, at the first argument where they differ
        bool exact = true;
        bool list = false; // the last parameter takes any number of arguments
    };

    Rating rate(OB_GROUP* group, std::span<const OB_ARGUMENT> parameters) {
        Rating rating;
        // Arguments beyond the last parameter keep this cost, since the loop below doesn't reach
        // them.
        std::ranges::fill(costs_, OB_COST_LIST);
        const size_t common = std::min(parameters.size(), arguments_.size());
        for (size_t i = 0; i < common; ++i) {
            const auto [cost, refusal] = ob_rate_argument(ctx_, arguments_[i], group, parameters[i], rules_);
            // Against best costs {2, 1}, a candidate with {0, 3} wins at the first argument, and
            // its 3 no longer matters. One with {2, 4} ties there and is outdone at the second.
            const bool outdone = !rating.better && cost > best_costs_[i];
            if (cost == OB_COST_NO_MATCH || outdone) {
                refuse_argument(outdone ? OB_TYPES_DIFFER : refusal);
                return rating;
            }
            costs_[i] = cost;
            rating.better |= cost < best_costs_[i];
            rating.exact &= cost == 0;
            rating.list |= parameters[i].passing() == OB_VARIABLE_LIST;
        }
        // Here consider() has made sure that at most one parameter is left without an argument, so
        // this is the last one.
        if (common < parameters.size())
            rating.list |= parameters[common].passing() == OB_VARIABLE_LIST;
        rating.fits = rating.list || parameters.size() == arguments_.size();
        // Set directly, not through refuse(), so it replaces whatever reason stood before.
        if (!rating.fits)
            status_ = OB_COUNT_DIFFERS;
        return rating;
    }

    // A plain type mismatch doesn't hide a more precise reason: after OB_NO_LVALUE from one
    // overload, OB_TYPES_DIFFER from the next is dropped. Other refusals replace what stands.
    void refuse_argument(OB_SEARCH_STATUS refusal) {
        const bool is_told = status_ == OB_NO_LVALUE || status_ == OB_REFERENCE_TYPE_DIFFERS ||
                             status_ == OB_REFERENCE_TO_ANCESTOR;
        if (refusal != OB_TYPES_DIFFER || !is_told)
            status_ = refusal;
    }

    COB_THIS* ctx_;
    const OB_CLASS_REF type_;
    const std::u16string name_;
    uint32_t relation_;
    OB_RATING_RULES rules_;
    bool is_bound_function_;

    std::byte room_[1024]; // most searches need no more memory than this
    // The order of these members matters: the resource needs `room_` before it, and the vectors
    // need the resource, which must also outlive them.
    std::pmr::monotonic_buffer_resource memory_{room_, sizeof room_};
    std::pmr::vector<OB_RATED_ACTUAL> arguments_{&memory_};
    std::pmr::vector<uint16_t> costs_{&memory_};
    std::pmr::vector<uint16_t> best_costs_{&memory_};

    // Until run() ends, OB_FOUND means only that nothing has been refused so far.
    OB_SEARCH_STATUS status_ = OB_FOUND;
    OB_PROTO_ENTRY* best_ = nullptr;
    uint32_t best_slot_ = OB_NO_ID;
    OB_CLASS_REF best_owner_ = OB_NO_CLASS_REF;
};

} // namespace

// On failure the caller's pair stays as it was, and `out->status` gives the reason.
OB_PROTO_ENTRY* ob_type_proto_search(COB_THIS* ctx, OB_GROUP** group, uint16_t* handle, const char16_t* name,
                                     bool event, uint32_t access_context, const OB_ACTUAL* arguments,
                                     uint32_t count, bool exact_bounds, OB_SEARCH_RESULT* out) {
    const LogScope log(ctx, OB_LOG_DECLARATIONS, "ob_type_proto_search");
    *out = {OB_NO_ID, OB_NO_ID, OB_NO_ID, OB_VOID, OB_ROUTINE_SCRIPT, nullptr, OB_NAME_UNKNOWN};
    const OB_CLASS_REF type = ob_resolve_class(ctx, *group, *handle);
    if (type == OB_NO_CLASS_REF)
        return nullptr;

    OverloadSearch search(ctx, type, ob_without_namespace(name), event, access_context, exact_bounds);
    if (search.add_arguments({arguments, count}))
        search.run();
    out->status = search.status();
    OB_PROTO_ENTRY* found = search.best();
    if (!found)
        return nullptr;
    const OB_PROTOTYPE* prototype = found->prototype;
    const OB_CLASS_REF& owner = search.best_owner();
    // The slot number counts in the table of the class searched, not in that of the class that
    // defines the routine, so `type` must be used here and not `owner`.
    const OB_VTABLE_SLOT& slot = ob_class_slots(ctx, type)[search.best_slot()];
    out->prototype = slot.prototype;
    out->vtable_id = search.best_slot();
    out->module = prototype->module;
    out->return_type = prototype->return_type;
    out->kind = prototype->kind();
    if (out->kind == OB_ROUTINE_DLL || out->kind == OB_ROUTINE_SYSTEM_DLL)
        out->library = ob_proto_library(owner.group, prototype);
    *group = owner.group;
    *handle = owner.handle;
    return found;
}

// By now the search has moved the pair to the defining class, so the types are read in its group
// and the check of the ancestors starts from there.
uint32_t ob_type_proto_ref(COB_THIS* ctx, OB_GROUP** group, uint16_t* handle, const char16_t* name,
                           bool event, uint32_t access_context, const OB_ACTUAL* arguments, uint32_t count,
                           bool exact_bounds, OB_SEARCH_RESULT* out) {
    const OB_PROTO_ENTRY* found = ob_type_proto_search(ctx, group, handle, name, event, access_context,
                                                       arguments, count, exact_bounds, out);
    if (!found)
        return OB_NO_ID;
    const OB_PROTOTYPE* prototype = found->prototype;
    const OB_SIGNATURE signature = {
        ob_proto_name(*group, prototype), event ? OB_EVENTS : OB_FUNCTIONS,      *group,
        prototype->return_type,           ob_proto_arguments(*group, prototype), prototype->argument_count()};
    if (ob_proto_overload_search(ctx, *group, *handle, &signature)) {
        out->status = OB_ANCESTOR_CONFLICT;
        // The caller gets OB_NO_ID on a conflict, but `out->prototype` and the pair still tell
        // which routine it was.
        out->vtable_id = out->module = OB_NO_ID;
    }
    return out->module;
}
