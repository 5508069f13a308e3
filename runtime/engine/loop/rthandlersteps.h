// The steps of the instructions that are left to their handlers, and the shortcuts that stand before them.
#pragma once

#include "engine/loop/rtstretch.h"

#include <map>

class HandlerWriter : public StretchWriter {
public:
    using StretchWriter::StretchWriter;

protected:
    void call_handlers(const uint16_t* word);

    // Whether the instruction there stores the result, and nothing follows it.
    bool returns_at(uint32_t pc) const {
        return instruction(pc, {SM_STORE_RETURN_VAL}) &&
               (behind(pc) == block_->code_size || instruction(behind(pc), {SM_RETURN}));
    }

    // A shortcut counts the steps that it passes over, so each instruction there must have exactly one.
    bool is_passed_over() const { return pc_ < shortened_until_; }

    // True when the topmost value is an argument of the very next call, which is then told that it is no
    // copy. Of an array or structure the variable is given, which nothing before the call may refer to as a
    // target, and whose own method may not be called. An exposed one lies elsewhere, where nothing before the
    // call may change one.
    bool lend_to_call(std::optional<uint32_t> variable = std::nullopt, bool is_exposed = false);

    // Is called before the packet of a local variable is pushed.
    void shorten_fetch();

private:
    struct Call {
        RT_ACTION action;
        uint8_t instructions;
        uint16_t count;
        uint16_t flags;
        OB_VALUE_TYPE result;
        uint32_t end;
    };

    std::optional<Call> call_at(uint32_t pc);
    // Whether the slot at `index` has the local variable, or something that lies in it.
    bool is_part_of(uint32_t index, uint32_t variable);
    RT_STEP& add_handler(RT_ACTION action, uint32_t pc, RT_STEP::Call call);
    bool calls_system_function() const; // at `pc_`
    KX_SHORT_FUNCTION short_function_of(const Call& call, bool is_used_at_once);
    bool is_text_used_at_once(uint32_t pc) const;
    void add_call(const Call& call, bool lacks_packets);
    void prepare_call(uint32_t first_argument);
    uint16_t type_of_item(const RT_STEP& push) const;
    static std::optional<RT_ACTION> passing(uint16_t type, bool is_accumulated);
    std::optional<RT_STEP> passing(const RT_STEP& push, uint32_t parameter, uint64_t* signature);
    bool triggers_event(const Call& call);
    void add_trigger(const Call& call);
    void add_construction();
    bool pass_values_for_packets(const Call& call);
    void shorten_return();
    void shorten_join();

    uint32_t shortened_until_ = 0;
    std::optional<size_t> fetch_shortcut_;           // the step, until the FETCH has its own
    std::map<uint32_t, uint8_t> uncopied_, exposed_; // by the end of the call
};
