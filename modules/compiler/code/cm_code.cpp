/*
 * Writes the code of one routine as 16-bit words and looks up the opcodes for it. Each instruction
 * adds its words and moves the running depth of the stack, whose maximum goes along with the code.
 * A jump adds a zero word that waits for its label, and `install` fills those words in at the end,
 * so a label has to be placed before that.
 */
#include "compiler/code/cm_code.h"

#include "classes/routines/obproto.h"
#include "core/symbols/obconst.h"

#include <unordered_map>

namespace cm {
namespace {

// Jumps and line marks hold byte offsets in 16 bits, and 65534 is the largest even number that
// fits.
constexpr size_t MAX_CODE_BYTES = 65534;

constexpr struct {
    std::string_view name;
    uint32_t operands;
    int32_t effect;
} OPCODES[] = {
#define RT_OPCODE(number, name, operands, effect) {#name, operands, effect},
#include "engine/instructions/rtopcodes.inc"
#undef RT_OPCODE
};

} // namespace

// --- Opcodes -----------------------------------------------------------------------------------------------

std::string_view opcode_suffix(const Type& type) {
    constexpr std::string_view VALUES[OB_VALUE_TYPES] = {
        "",    "INT",  "LONG",  "FLOAT",   "DOUBLE",   "DEC",  "STRING",   "BOOL",
        "ANY", "UINT", "ULONG", "BINARY",  "DATE",     "TIME", "DATETIME", "",
        "",    "",     "CHAR",  "LONGPTR", "LONGLONG", "BYTE"};
    // The array test goes first, so an array of objects gives ARRAY and not OBINST.
    return type.array              ? "ARRAY"
           : type.is_object()      ? "OBINST"
           : type.is_enumeration() ? "ENUM"
                                   : VALUES[type.code];
}

std::optional<RT_OPCODE> find_opcode(std::string_view stem, const Type& type) {
    // Built at the first call. The keys are the names without their first three characters, and
    // they point into OPCODES, which outlives the map.
    static const auto by_name = [] {
        std::unordered_map<std::string_view, RT_OPCODE> names;
        for (uint16_t opcode = 0; opcode < RT_OPCODES; ++opcode)
            names.emplace(OPCODES[opcode].name.substr(3), static_cast<RT_OPCODE>(opcode));
        return names;
    }();
    // The stem "ASSIGN" with a DEC type looks for "ASSIGN_DEC".
    const auto found = by_name.find(std::string(stem).append("_").append(opcode_suffix(type)));
    return found == by_name.end() ? std::nullopt : std::optional(found->second);
}

uint32_t Code::operand_count(RT_OPCODE opcode) {
    return OPCODES[opcode].operands;
}

int32_t Code::effect_of(RT_OPCODE opcode) {
    return OPCODES[opcode].effect;
}

// --- Writing -----------------------------------------------------------------------------------------------

void Code::change_depth(int32_t slots) {
    depth_ += slots;
    max_depth_ = std::max(max_depth_, depth_);
}

void Code::add(Wide operand) {
    // The low word goes first: 0x00012345 becomes 0x2345, 0x0001.
    add(operand.value & 0xFFFF);
    add(operand.value >> 16);
}

void Code::add(Label target) {
    jumps_.emplace_back(words_.size(), target);
    words_.push_back(0);
}

Code::Label Code::new_label() {
    places_.push_back(0);
    return static_cast<Label>(places_.size() - 1);
}

void Code::place(Label label) {
    places_[static_cast<size_t>(label)] = words_.size();
}

void Code::mark_line(uint32_t line) {
    const OB_PCODE_LINE mark = {static_cast<uint16_t>(std::min(line, 0xFFFEu)),
                                static_cast<uint16_t>(words_.size() * sizeof words_[0])};
    if (!lines_.empty() && mark.line <= lines_.back().line)
        return;
    // Two lines at one offset mean that the earlier one got no code, so the later one replaces it.
    if (!lines_.empty() && mark.offset == lines_.back().offset)
        lines_.pop_back();
    lines_.push_back(mark);
}

Wide Code::constant(const Constant& value) {
    return {store_constant(unit_, routine_->pool, value)};
}

Wide Code::shared_record(const RecordKey& key) {
    // The kind is part of the key, since records of two kinds can have the same bytes.
    const auto [known, is_new] = records_.try_emplace(key);
    const auto [kind, bytes] = key;
    if (is_new)
        known->second = ob_add_const_data(unit_.ctx, routine_->pool, &bytes, kind, 1, sizeof bytes);
    if (known->second == OB_NO_CONST)
        fail(Fault::Limit, {}, u"there is no room for the entry's constants");
    return {known->second};
}

void Code::install(Position at) {
    const size_t size = words_.size() * sizeof words_[0];
    if (size > MAX_CODE_BYTES)
        fail(Fault::Limit, at, u"expected a routine of at most ", MAX_CODE_BYTES, u" bytes of code, found ",
             size);
    // Labels are kept in words but jumps want bytes: a label at word 10 becomes 20.
    for (const auto& [operand, label] : jumps_)
        words_[operand] = static_cast<uint16_t>(places_[static_cast<size_t>(label)] * sizeof words_[0]);
    if (!ob_set_pcode(unit_.ctx, routine_->pcode, words_, lines_, static_cast<uint32_t>(max_depth_),
                      unit_.group->subpool))
        fail(Fault::Limit, at, u"there is no memory for the routine's code");
}

} // namespace cm
