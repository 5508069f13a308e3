// The arguments of one event, from the parameters of its message and back.
#pragma once

#include "engine/calls/rthost.h"
#include "host/events/fnfire.h"

#include <span>

// A message yields a row of values, and the routine's own declaration says as what types it gets them. An
// argument for which there is no fitting value is null.
class FN_EVENT_ARGUMENTS {
public:
    // The descriptor is the instance's, or null.
    FN_EVENT_ARGUMENTS(COB_THIS* ctx, FN_CTLDATA* ctl, const FN_EVENT_PARAMETERS& parameters, uint32_t event)
        : ctx_(ctx), ctl_(ctl), parameters_(parameters), event_(event) {}

    [[nodiscard]] bool make(const RT_CALL& target, uint32_t vtable_id);
    std::span<OBDATA> cells() const { return {info_.arguments, static_cast<size_t>(info_.argument_count)}; }

    // Copies what was passed by reference into the sender's record, and frees all. That can run scripts.
    void finish();

private:
    void fill();
    void fill_drag();
    void fill_list_view();
    void fill_tree_view();
    void fill_tab();
    void fill_date_picker();
    void fill_from_engine(uintptr_t record);
    void fill_rect();
    void fill_window_pos();
    void fill_buffer();
    void fill_key(uint32_t key);
    void write_back();

    OBDATA* next();
    OBDATA* variable(uint32_t index) const;
    void put(int64_t number);
    void put_item_at_pointer();
    void put(std::initializer_list<int64_t> numbers);
    void put_text(std::u16string_view text); // one without data is none
    void put_object(OB_OBJECT* instance);
    void put_moment(const ShrDateTime& moment);

    template <class Record>
    Record* record() const;

    COB_THIS* const ctx_;
    FN_CTLDATA* const ctl_;
    const FN_EVENT_PARAMETERS& parameters_;
    const uint32_t event_;
    RT_ROUTINE_INFO info_ = {};
    uint32_t filled_ = 0;
    std::span<char16_t> buffer_; // that the event answers into
    RootHolder pointed_at_;      // the part of a Rowboard over which something is dragged
};
