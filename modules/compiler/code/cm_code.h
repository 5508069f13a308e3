// The p-code of one routine while it is written: instructions, jumps, lines, and the depth of the stack.
#pragma once

#include "compiler/checking/cm_node.h"
#include "compiler/declaring/cm_unit.h"

#include <cstring>

namespace cm {

// An operand of two words.
struct Wide {
    uint32_t value;
};

class Code {
public:
    enum class Label : uint32_t {};

    Code(Unit& unit, OB_ROUTINE_ENTRY* routine) : unit_(unit), routine_(routine) {}

    // The opcode's effect on the stack is its own; when it varies, `emit_varying` is told.
    template <class... Operands>
    void emit(RT_OPCODE opcode, Operands... operands) {
        emit_varying(effect_of(opcode), opcode, operands...);
    }
    template <class... Operands>
    void emit_varying(int32_t effect, RT_OPCODE opcode, Operands... operands) {
        words_.push_back(opcode);
        (add(operands), ...);
        change_depth(effect);
    }
    static uint32_t operand_count(RT_OPCODE opcode);
    void change_depth(int32_t slots);

    Label new_label();
    void place(Label label);
    void mark_line(uint32_t line); // of the routine, for what follows; one that doesn't rise is passed over

    // References into the routine's pool.
    Wide constant(const Constant& value);
    uint32_t text(const Text& value) { return constant({OB_STRING, value}).value; }
    template <class Record>
    Wide record(const Record& record) { // Equal ones are one.
        return shared_record({Record::KIND, std::bit_cast<uint64_t>(record)});
    }

    void install(Position at); // gives the routine its code

private:
    static int32_t effect_of(RT_OPCODE opcode);
    void add(size_t word) { words_.push_back(static_cast<uint16_t>(word)); }
    void add(Wide operand);
    void add(Label target);
    using RecordKey = std::pair<OB_CONST_KIND, uint64_t>;
    Wide shared_record(const RecordKey& key);

    Unit& unit_;
    OB_ROUTINE_ENTRY* routine_;
    std::vector<uint16_t> words_;
    std::vector<size_t> places_;                  // of the labels, in words
    std::vector<std::pair<size_t, Label>> jumps_; // operands that wait for their label
    std::vector<OB_PCODE_LINE> lines_;
    std::map<RecordKey, uint32_t> records_;
    int32_t depth_ = 0;
    int32_t max_depth_ = 0;
};

} // namespace cm
