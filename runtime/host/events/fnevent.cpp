#include "host/events/fnevent.h"

#include "kx_types.h"
#include "numbers/classes.h"
#include "numbers/enums.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <span>
#include <string_view>

namespace {

// A row for each event, followed by one for each of its arguments.
struct EventRow {
    const char16_t* name;
    uint16_t type; // OB_VOID: an event
    bool by_reference;
};
constexpr EventRow ROWS[] = {
#define FN_EVENT(name) {name, OB_VOID, false},
#define FN_ARGUMENT(type, name) {name, type, false},
#define FN_REFERENCE(type, name) {name, type, true},
#include "host/events/fnevents.inc"
#undef FN_EVENT
#undef FN_ARGUMENT
#undef FN_REFERENCE
    {nullptr, OB_VOID, false},
};
constexpr bool is_event(const EventRow& row) {
    return row.type == OB_VOID;
}
static_assert(std::ranges::count_if(ROWS, is_event) == FN_SYSTEM_EVENTS + 1);

// Where each event's row is, with the end behind the last one.
constexpr auto FIRST_ROWS = [] {
    std::array<uint16_t, FN_SYSTEM_EVENTS + 1> rows{};
    uint32_t event = 0;
    for (uint16_t i = 0; i < std::size(ROWS); ++i) {
        if (is_event(ROWS[i]))
            rows[event++] = i;
    }
    return rows;
}();

constexpr const char16_t* name_of(uint16_t event) {
    return ROWS[FIRST_ROWS[event]].name;
}

constexpr auto BY_NAME = [] {
    std::array<uint16_t, FN_SYSTEM_EVENTS> events{};
    std::iota(events.begin(), events.end(), uint16_t{0});
    std::ranges::sort(events, {}, [](uint16_t event) { return std::u16string_view(name_of(event)); });
    return events;
}();

} // namespace

uint32_t FN_SysEvtSrch(const char16_t* name) {
    const auto found = std::ranges::lower_bound(BY_NAME, std::u16string_view(name), {}, [](uint16_t event) {
        return std::u16string_view(name_of(event));
    });
    return found != BY_NAME.end() && name_of(*found) == std::u16string_view(name) ? *found : FN_NO_EVENT;
}

const char16_t* FN_SysEvtName(uint32_t event) {
    return event < FN_SYSTEM_EVENTS ? name_of(static_cast<uint16_t>(event)) : nullptr;
}

const char16_t* FN_SysEvtNameSorted(uint32_t position) {
    return position < FN_SYSTEM_EVENTS ? name_of(BY_NAME[position]) : nullptr;
}

uint32_t FN_LookupEventDecl(uint32_t event, uint32_t* count, uint16_t* type, const char16_t** name,
                            uint32_t* by_reference, uint32_t index) {
    if (event >= FN_SYSTEM_EVENTS)
        return 0;
    const std::span arguments(ROWS + FIRST_ROWS[event] + 1, ROWS + FIRST_ROWS[event + 1]);
    if (index == FN_EVENT_ITSELF) {
        *count = static_cast<uint32_t>(arguments.size());
        *type = OB_LONG;
        return 1;
    }
    if (index >= arguments.size())
        return 0;
    *type = arguments[index].type;
    *name = arguments[index].name;
    *by_reference = arguments[index].by_reference;
    return 1;
}
