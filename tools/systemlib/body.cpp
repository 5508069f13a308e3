/*
 * Turns the served_by text of a slot, a form and its numbers, into p-code and puts that into the
 * routine's block. The form picks a method of the assembler, which appends words to one growing
 * vector; calls and field accesses go through records in the group's constant pool. The finished
 * words are then copied to memory of the group. Arguments have to be declared before, since a
 * setter reads its value as local variable 0.
 */
#include "body.h"

#include "engine/instructions/rtopcodes.h"
#include "engine/instructions/rtrecords.h"
#include "numbers/slots.h"

#include <algorithm>

namespace {

constexpr uint16_t TOP = 1;            // as a distance from the top of the stack
constexpr uint16_t AS_PACKET = 1;      // of SM_DOT_LV
constexpr uint16_t RELEASE_PACKET = 2; // of assignments
// Reached by pass, with three pushes in a row: this, this again and the field reference. One limit
// serves all the forms, so a form that pushes more has to raise it.
constexpr uint32_t DEEPEST_STACK = 3;

// Serves one slot: code_ only grows, and the rows are held by reference.
class Assembler {
public:
    Assembler(COB_THIS* ctx, OB_GROUP* group, const ClassRow& owner, const SlotRow& slot)
        : ctx_(ctx), group_(group), owner_(owner), slot_(slot) {}

    // "keep 5 12" becomes the form "keep" and the numbers 5 and 12. A number that a form needs but
    // doesn't get makes at() throw.
    std::vector<uint16_t> assemble() {
        const std::vector<std::u16string> words = split(slot_.served_by, u" ");
        std::vector<uint16_t> numbers;
        for (size_t i = 1; i < words.size(); ++i)
            numbers.push_back(static_cast<uint16_t>(to_number(words[i])));

        const std::u16string& form = words[0];
        // May list several slots, which are called in that order, each with a sequence of its own.
        if (form == u"call")
            std::ranges::for_each(numbers, [this](uint16_t slot) { call(slot); });
        else if (form == u"call_named")
            call_named(numbers.at(0));
        else if (form == u"keep")
            keep(numbers.at(0), numbers.at(1));
        else if (form == u"pass")
            pass(numbers.at(0), numbers.at(1));
        else if (form == u"get")
            get(numbers.at(0));
        else if (form == u"set")
            set(numbers.at(0));
        else
            require(false, "unknown form of a body:", form);
        emit({SM_STORE_RETURN_VAL, form == u"get", SM_RETURN});
        return code_;
    }

private:
    void call(uint16_t slot) {
        emit({SM_PUSH_THIS});
        invoke(slot, 0);
        emit({SM_POP_N_TIMES, 1, SM_LVALUE_EXPR});
    }

    // Of the two copies of this, the upper receives classname, whose result then is the one
    // argument of the call on the lower.
    void call_named(uint16_t slot) {
        emit({SM_PUSH_THIS, SM_PUSH_THIS});
        invoke(slots::korvobject::classname, 0);
        emit({SM_POP_N_TIMES, 1});
        invoke(slot, 1);
        emit({SM_FREE_NODE_N, TOP, SM_POP_N_TIMES, 2, SM_LVALUE_EXPR});
    }

    // The field's packet goes onto the stack before the call, so that it lies beneath the result
    // when the assignment takes both.
    void keep(uint16_t field, uint16_t slot) {
        push_field(field);
        emit({SM_DOT_LV, AS_PACKET, SM_PUSH_THIS});
        invoke(slot, 0);
        emit({SM_POP_N_TIMES, 1, SM_ASSIGN_LONGPTR, RELEASE_PACKET});
    }

    void pass(uint16_t field, uint16_t slot) {
        emit({SM_PUSH_THIS});
        push_field(field);
        emit({SM_DOT_LV, AS_PACKET});
        invoke(slot, 1);
        emit({SM_FREE_REF_PAK_N, TOP, SM_POP_N_TIMES, 2, SM_LVALUE_EXPR});
    }

    void get(uint16_t field) {
        push_field(field);
        emit({slot_.result == u"any" ? SM_DOT_ANY : SM_DOT, 0});
        // Copied here as in set, so that the field and the outside don't share one text.
        if (slot_.result == u"string")
            emit({SM_COPY_LVALUE_STRING, TOP});
    }

    void set(uint16_t field) {
        push_field(field);
        emit({SM_DOT_LV, AS_PACKET});
        // The first word is the type only for an argument passed by value: "string as_text" gives
        // "string".
        const std::u16string type = split(slot_.arguments, u" ")[0];
        if (type == u"any")
            emit({SM_PUSH_LOCAL_VAR_ANY, 0, SM_ASSIGN_ANY, RELEASE_PACKET, OB_ANY});
        else if (type == u"string")
            emit({SM_PUSH_LOCAL_VAR, 0, SM_COPY_LVALUE_STRING, TOP, SM_ASSIGN_STRING, RELEASE_PACKET});
        else if (type == u"unsignedinteger")
            emit({SM_PUSH_LOCAL_VAR, 0, SM_ASSIGN_UINT, RELEASE_PACKET});
        else
            require(false, "no body sets a field of type", type);
    }

    // Bound to no class: the slot is that of the instance's own, so a descendant's function wins.
    void invoke(uint16_t slot, uint16_t argument_count) {
        // The name comes from the owner's own rows, so any slot but classname has to be among
        // them.
        const auto own = std::ranges::find(owner_.slots, slot, &SlotRow::number);
        const char16_t* name = slot == slots::korvobject::classname ? u"classname" : own->name.c_str();
        const uint32_t text = ob_add_const_text(ctx_, group_->pool, name) | OB_GROUP_CONST;
        emit_with(SM_DOTFUNCCALL, RT_CALL_RECORD{slot, OB_NO_CLASS, text});
        emit({argument_count, 0});
    }

    void push_field(uint16_t field) {
        emit({SM_PUSH_THIS});
        emit_with(SM_PUSH_CONST_REF, RT_FIELD_RECORD{OB_NO_CONST, field, OB_VOID});
    }

    template <class Record>
    void emit_with(RT_OPCODE opcode, const Record& record) {
        const uint32_t reference =
            ob_add_const_data(ctx_, group_->pool, &record, Record::KIND, 1, sizeof record) | OB_GROUP_CONST;
        // The low word goes first: 0x00012345 is emitted as 0x2345, 0x0001.
        emit({opcode, static_cast<uint16_t>(reference), static_cast<uint16_t>(reference >> 16)});
    }

    void emit(std::initializer_list<uint16_t> words) { code_.insert(code_.end(), words); }

    COB_THIS* ctx_;
    OB_GROUP* group_;
    const ClassRow& owner_;
    const SlotRow& slot_;
    std::vector<uint16_t> code_;
};

} // namespace

void assemble_body(COB_THIS* ctx, OB_GROUP* group, const ClassRow& owner, const SlotRow& slot,
                   OB_ROUTINE_ENTRY* routine) {
    const std::vector<uint16_t> code = Assembler(ctx, group, owner, slot).assemble();
    OB_PCODE_BLOCK* block = routine->pcode;
    block->code = shr_alloc_array<uint16_t>(ctx->heap, code.size(), group->subpool);
    std::ranges::copy(code, block->code);
    // In bytes, not words: "call 7" makes 12 words, hence 24.
    block->code_size = static_cast<uint32_t>(code.size() * sizeof(uint16_t));
    block->lines = shr_alloc_array<OB_PCODE_LINE>(ctx->heap, 1, group->subpool);
    *block->lines = {1, 0};
    block->line_count = 1;
    block->max_stack = DEEPEST_STACK;
}
