/*
 * Writes the steps for instructions that run through their handler in rt_semfun_table, and puts
 * shorter roads for calls, returns, events, constructions and appends in front of them.
 * call_handlers() leads: it adds whatever shortcut fits the instruction at pc_ and then, as a
 * rule, the ordinary handler behind it, where a shortcut that isn't taken can run on. Shortcuts
 * keep counts of the steps they pass over, so the order in which steps are added matters.
 * lend_to_call() and shorten_fetch() work ahead: they leave marks that add_call() and
 * call_handlers() pick up on reaching the call or the FETCH.
 */
#include "engine/loop/rthandlersteps.h"

#include "engine/calls/rtcall.h"
#include "engine/instructions/sfappend.h"
#include "engine/instructions/sfsql.h"
#include "engine/loop/rtreads.h"
#include "engine/loop/rtsignature.h"
#include "numbers/classes.h"
#include "shr/text/shr_text.h"

// How far below the top the instruction finds the slot in which it leaves its result, if it makes numbers of
// numbers; else 0.
static uint16_t number_changed_by(const uint16_t* word) {
    const auto is_number = [](RT_FAMILY family) {
        return family >= RT_FAMILY::Word && family <= RT_FAMILY::LongLong;
    };
    const RT_SIGNATURE& signature = rt_signature(word[0]);
    if (!is_number(signature.takes) || !is_number(signature.gives))
        return 0;
    // A computation that takes two numbers and leaves one has the stack effect -1, which gives 1 -
    // (-1) = 2: the result lands in the slot of the lower operand, second from the top. With a
    // single operand the effect is 0 and the slot is the top one, 1.
    return signature.form == RT_FORM::Changes    ? word[1]
           : signature.form == RT_FORM::Computes ? static_cast<uint16_t>(1 - rt_true_stack_effect(word))
                                                 : uint16_t{0};
}

void HandlerWriter::call_handlers(const uint16_t* word) {
    const bool returns = returns_at(pc_) && size() < RT_FOLLOWED_SLOTS;
    // A returned value is dealt with before cut_here(), because shorten_return() asks where the
    // value is, which may be no more than a promise. A return without a value has nothing to look
    // up and follows after the cut.
    if (returns && word[1])
        shorten_return();
    const std::optional<Call> call = call_at(pc_);
    // On true the steps already end in a replay, so neither the handler nor a new stretch may be
    // added here.
    if (call && pass_values_for_packets(*call))
        return;
    // Has to be asked before the cut, while value(1) can still be known as a literal.
    const bool triggers = call && triggers_event(*call);
    cut_here();
    if (returns && !word[1])
        add(RETURN_NOTHING);
    if (triggers)
        add_trigger(*call);
    else if (call)
        add_call(*call, false);
    else if (word[0] == SM_CREATE_EXT_OBJ)
        add_construction();
    // Comes directly before add_handler(), since the appending shortcut counts the steps it passes
    // over from the handler that is added next.
    shorten_join();
    const bool transfers = instruction(pc_, {SM_GOSUB, SM_RETURN_SUB, SM_JUMPTRUE, SM_JUMPFALSE, SM_JUMP});
    const bool is_aloof = instruction(pc_, {SM_EQ_STRING,
                                            SM_NE_STRING,
                                            SM_LT_STRING,
                                            SM_LE_STRING,
                                            SM_GT_STRING,
                                            SM_GE_STRING,
                                            SM_LT_CHAR,
                                            SM_LE_CHAR,
                                            SM_GT_CHAR,
                                            SM_GE_CHAR,
                                            SM_EQ_DATE,
                                            SM_NE_DATE,
                                            SM_LT_DATE,
                                            SM_LE_DATE,
                                            SM_GT_DATE,
                                            SM_GE_DATE,
                                            SM_EQ_TIME,
                                            SM_NE_TIME,
                                            SM_LT_TIME,
                                            SM_LE_TIME,
                                            SM_GT_TIME,
                                            SM_GE_TIME,
                                            SM_EQ_DATETIME,
                                            SM_NE_DATETIME,
                                            SM_LT_DATETIME,
                                            SM_LE_DATETIME,
                                            SM_GT_DATETIME,
                                            SM_GE_DATETIME,
                                            SM_COPY_CONST_STRING,
                                            SM_COPY_LVALUE_STRING,
                                            SM_CNV_CHAR_TO_STRING,
                                            SM_CNV_STRING_TO_CHAR,
                                            SM_LEN_STRING,
                                            SM_LEN_BINARY,
                                            SM_ASC,
                                            SM_UPPER,
                                            SM_LOWER,
                                            SM_ISNUMBER,
                                            SM_ISDATE,
                                            SM_ISTIME,
                                            SM_MIN_LONG,
                                            SM_MAX_LONG,
                                            SM_ABS_LONG,
                                            SM_MIN_DOUBLE,
                                            SM_MAX_DOUBLE,
                                            SM_ABS_DOUBLE,
                                            SM_ABS_DEC,
                                            SM_CEILING,
                                            SM_RAND_LONG,
                                            SM_INT});
    const uint16_t changed = number_changed_by(word);
    // The order of the cases decides: an instruction from the list above is ALOOF even if
    // number_changed_by() finds a slot for it. The slot goes into b.offset in either case.
    add_handler(transfers  ? TRANSFER
                : is_aloof ? ALOOF
                : changed  ? COMPUTES
                           : HANDLER,
                next_, {rt_semfun_table[word[0]], word + 1})
        .b.offset = changed;
    // The step that shorten_fetch() added learns only now how many steps lie behind it, up to and
    // including this handler. If it is step 5 and the handler step 9, there are 10 steps and the
    // offset is 10 - 5 - 1 = 4. The exchange empties the mark, so that a later FETCH can't change
    // the same step again.
    if (word[0] == SM_DBFETCH && fetch_shortcut_) {
        const size_t shortcut = *std::exchange(fetch_shortcut_, std::nullopt);
        steps_[shortcut].b.offset = static_cast<uint16_t>(steps_.size() - shortcut - 1);
    }
    begin_stretch(next_);
}

RT_STEP& HandlerWriter::add_handler(RT_ACTION action, uint32_t pc, RT_STEP::Call call) {
    // a.offset is the number of slots in use when the step begins. The pc that callers hand in is
    // the one behind whatever the step runs, not that of the instruction itself.
    RT_STEP& step = add(action, {0, static_cast<uint16_t>(size())});
    step.pc = static_cast<uint16_t>(pc);
    step.call = call;
    return step;
}

// --- Calls -------------------------------------------------------------------------------------------------

std::optional<HandlerWriter::Call> HandlerWriter::call_at(uint32_t pc) {
    struct Opcodes {
        RT_OPCODE of_class, of_object;
        OB_VALUE_TYPE result;
    };
    constexpr Opcodes CALLS[] = {{SM_CLASS_CALL, SM_DOTFUNCCALL, OB_VOID},
                                 {SM_CLASS_CALL_DOUBLE, SM_DOTFUNCCALL_DOUBLE, OB_DOUBLE},
                                 {SM_CLASS_CALL_LONGLONG, SM_DOTFUNCCALL_LONGLONG, OB_LONGLONG},
                                 {SM_CLASS_CALL_DEC, SM_DOTFUNCCALL_DEC, OB_DEC},
                                 {SM_CLASS_CALL_ANY, SM_DOTFUNCCALL_ANY, OB_ANY}};
    // Steps address slots by their offset in bytes, so a call at too great a depth gets no
    // shortcut. The tests for UINT8_MAX below have a similar reason: the call site keeps the
    // number of arguments in one byte.
    if (place(pc).depth * sizeof(OB_VALUE_SLOT) >= MAX_OFFSET)
        return std::nullopt;
    if (const uint16_t* word = instruction(pc, {SM_EVENTCALL}); word && word[2] <= UINT8_MAX)
        return Call{CALL_ANCESTOR, 1, word[2], 0, OB_ANY, behind(pc)};
    // A call of a class's function is a pair of instructions, treated as one call. From here on
    // `pc` is that of the second, while the count of instructions in the result remembers both.
    const bool is_of_class = instruction(pc, {SM_PUSH_FUNC_CLASS}) && joinable(behind(pc));
    if (is_of_class)
        pc = behind(pc);
    for (const auto [of_class, of_object, result] : CALLS) {
        const uint16_t* word = instruction(pc, {is_of_class ? of_class : of_object});
        // The operands of a class call lie one word earlier than those of an object call: the
        // number of arguments is in word[2] instead of word[3], the flags in word[3] instead of
        // word[4].
        if (word && word[3 - is_of_class] <= UINT8_MAX)
            return Call{is_of_class ? CALL_CLASS : CALL_OBJECT,
                        static_cast<uint8_t>(1 + is_of_class),
                        word[3 - is_of_class],
                        static_cast<uint16_t>(word[4 - is_of_class] & RT_CALL_FLAGS),
                        result,
                        behind(pc)};
    }
    return std::nullopt;
}

bool HandlerWriter::is_part_of(uint32_t index, uint32_t variable) {
    const uint16_t* pushed = nullptr;
    // The last reached instruction before pc_ that began with exactly `index` slots in use is the
    // one that filled slot `index`; later ones began with more. The search runs from the start of
    // the code, as instructions can only be walked forwards by behind().
    for (uint32_t pc = 0; pc < pc_; pc = behind(pc)) {
        if (place(pc).is_reached && place(pc).depth == index)
            pushed = block_->code + pc / 2;
    }
    return pushed && rt_signature(*pushed).form == RT_FORM::Local && pushed[1] == variable;
}

// Looks ahead from the next instruction for the call that takes the text now on top of the stack,
// and marks the argument there as one that needs no copy. It gives up as soon as something on the
// way might change the text before the callee has it. On false no mark has been set.
bool HandlerWriter::lend_to_call(std::optional<uint32_t> variable, bool is_exposed) {
    const uint32_t index = size() - 1;
    bool is_used_meanwhile = false; // perhaps by a method that changes it
    for (uint32_t pc = next_; joinable(pc) && place(pc).is_reached && place(pc).depth > index;
         pc = behind(pc)) {
        const std::optional<Call> call = call_at(pc);
        // True if the call's arguments all lie above the text. With the text in slot 2 and 5 slots
        // in use, a call with 2 arguments takes slots 3 and 4 and is another's; one with 3
        // arguments takes slots 2 to 4, and so the text.
        const bool is_for_another = call && place(pc).depth > index + call->count;
        if (is_for_another && (is_used_meanwhile || is_exposed))
            return false;
        if (call && !is_for_another) {
            const uint32_t argument = index - (place(pc).depth - call->count);
            // The marks have one bit for each argument, which limits the position. An object call
            // is also refused if the slot below its first argument, that of the receiver, was
            // filled from the same variable: the method could then change the text while it is
            // still using it.
            if (call->flags & ~RT_CALL_OPTIONAL || argument >= RT_MARKED_ARGUMENTS ||
                (variable && call->action == CALL_OBJECT && is_part_of(index - argument - 1, *variable)))
                return false;
            // Filed under the pc behind the call, where add_call() looks when it gets there. In
            // the example above the text is argument 2 - (5 - 3) = 0, hence bit 0.
            uncopied_[call->end] |= static_cast<uint8_t>(1 << argument);
            exposed_[call->end] |= static_cast<uint8_t>(is_exposed << argument);
            return true;
        }
        if (is_exposed && !rt_leaves_arrays_alone(block_->code[pc / 2]))
            return false;
        // Whoever gets the variable as a target or by reference may write to it. An empty
        // `variable` equals no operand, so a text without one passes this test.
        const uint16_t* target = instruction(pc, {SM_PUSH_LOCAL_VAR_LV, SM_PUSH_LOCAL_VAR_RP});
        if (target && target[1] == variable)
            return false;
        const uint16_t* use = instruction(pc, {SM_PUSH_LOCAL_VAR});
        is_used_meanwhile |= use && use[1] == variable;
        if (behind(pc) >= block_->code_size || place(behind(pc)).depth <= index + 1) // It has taken the text.
            return false;
    }
    return false;
}

bool HandlerWriter::calls_system_function() const {
    const uint16_t* owner = instruction(pc_, {SM_PUSH_FUNC_CLASS});
    return owner && owner[2] == classes::systemfunctions;
}

// Null for a call of anything but a built-in function that has a short road.
KX_SHORT_FUNCTION HandlerWriter::short_function_of(const Call& call, bool is_used_at_once) {
    if (call.flags || !calls_system_function())
        return nullptr;
    // The function's number is the first operand of the call instruction, which follows the one
    // that pushes the class. Code is indexed by words of 16 bits, but a pc counts bytes, hence the
    // division.
    const KX_BUILTIN_FUNCTION function = rt_system_function(ctx_, block_->code[behind(pc_) / 2 + 1]);
    return function ? kx_short_builtin(function, is_used_at_once) : nullptr;
}

// By the instruction at `pc`, or by the next one together with a literal or local variable.
bool HandlerWriter::is_text_used_at_once(uint32_t pc) const {
    const auto takes_two = [this](uint32_t at) {
        return instruction(at, {SM_CAT_STRING, SM_EQ_STRING, SM_NE_STRING, SM_LT_STRING, SM_LE_STRING,
                                SM_GT_STRING, SM_GE_STRING});
    };
    return instruction(pc, {SM_ASSIGN_STRING, SM_LEN_STRING}) || takes_two(pc) ||
           (instruction(pc, {SM_PUSH_CONST_STRING, SM_PUSH_LOCAL_VAR}) && takes_two(behind(pc)));
}

void HandlerWriter::add_call(const Call& call, bool lacks_packets) {
    // An object call has its receiver in one more slot, below the arguments.
    const uint32_t slots = call.count + (call.action == CALL_OBJECT);
    const auto steps = static_cast<uint8_t>(1 + call.instructions);
    // Counts the step of the call, one for each of its instructions, one for each freeing
    // instruction found below and one for the instruction that takes the result. An object call
    // followed by one SM_FREE_NODE_N and SM_POP_N_TIMES comes to 4.
    uint32_t taken = steps + 1, pc = call.end;
    uint8_t temporaries = 0;
    bool frees_receiver = false;
    for (; taken < UINT8_MAX && joinable(pc); pc = behind(pc), ++taken) {
        // Where values were passed in place of packets, the freeing of packets is just passed
        // over, and SM_FREE_NODE_N ends the search.
        const uint16_t* freeing = lacks_packets ? instruction(pc, {SM_FREE_REF_PAK_N})
                                                : instruction(pc, {SM_FREE_NODE_N, SM_FREE_REF_PAK_N});
        if (!freeing)
            break;
        if (lacks_packets)
            continue;
        // The operand counts slots from the top. With 3 arguments, 3 stands for argument 0 and 1
        // for argument 2, while 4 is the receiver of an object call. An operand beyond the
        // arguments wraps round to a huge number, fails the comparison and ends the search.
        if (freeing[1] == slots && call.action == CALL_OBJECT)
            frees_receiver = true;
        else if (uint32_t{call.count} - freeing[1] < RT_MARKED_ARGUMENTS)
            temporaries |= static_cast<uint8_t>(1 << (call.count - freeing[1]));
        else
            break;
    }
    // Only a pop of exactly the call's slots counts as taking the result. A call without any slots
    // has nothing to pop, so there the result is simply pushed.
    const uint16_t* taking =
        joinable(pc) ? instruction(pc, {slots ? SM_POP_N_TIMES : SM_PUSH_RESULT}) : nullptr;
    const bool is_taken = taking && (!slots || taking[1] == slots);
    const bool is_used_at_once = is_taken && is_text_used_at_once(behind(pc));
    const RT_OPERAND first = slot_at(size() - slots);
    // The short function goes in front of the ordinary call, which stays behind it. It therefore
    // passes over one step more, that call.
    if (const KX_SHORT_FUNCTION function = is_taken ? short_function_of(call, is_used_at_once) : nullptr)
        add(CALL_SHORT, first).short_call = {function, static_cast<uint8_t>(call.count), temporaries,
                                             static_cast<uint8_t>(taken + 1)};
    RT_STEP& step = add(call.action, first, slot_at(size()));
    step.pc = static_cast<uint16_t>(call.end);
    step.call_site = {.behind = block_->code + call.end / 2,
                      .count = static_cast<uint8_t>(call.count),
                      .result = static_cast<uint8_t>(call.result),
                      .uncopied = uncopied_[call.end],
                      .exposed = exposed_[call.end],
                      .temporaries = temporaries,
                      .frees_receiver = frees_receiver,
                      .is_used_at_once = is_used_at_once,
                      .steps = steps,
                      .steps_taken = static_cast<uint8_t>(is_taken ? taken : 0)};
    // prepare_call() takes the last step for the call, so nothing may be added between the two.
    if (is_taken && !call.flags && !frees_receiver && call.action != CALL_ANCESTOR &&
        !calls_system_function())
        prepare_call(size() - call.count);
}

// The step that stores a value of the type into a parameter, from its cell or from the accumulator.
std::optional<RT_ACTION> HandlerWriter::passing(uint16_t type, bool is_accumulated) {
    switch (type) {
    case OB_STRING: return PASS_TEXT;
    case OB_INT:
    case OB_UINT:
    case OB_BYTE:
    case OB_BOOL:
    case OB_CHAR: return is_accumulated ? STORE_INT : MOVE_INT;
    case OB_LONG:
    case OB_ULONG: return is_accumulated ? STORE_LONG : MOVE_LONG;
    case OB_DOUBLE: return is_accumulated ? STORE_DOUBLE : MOVE_DOUBLE;
    // Without a step for the type, prepare_call() leaves the whole call as it is.
    default: return std::nullopt;
    }
}

// For a step that finds an element of a local array, which no callee can reach.
static bool finds_local_item(const RT_STEP& step) {
    return (step.action == RT_ACTION::FIND_ITEM || step.action == RT_ACTION::FIND_ITEM_AT_ACCUMULATOR) &&
           step.a.base == RT_LOCALS;
}

// Of the element that the step pushes and one before it has found.
uint16_t HandlerWriter::type_of_item(const RT_STEP& push) const {
    // Searched from the back, since the same operand may have been the target of several steps and
    // the latest one counts. An item that isn't in a local array yields OB_VOID, for which there
    // is no passing step.
    const auto found = std::find_if(steps_.rbegin(), steps_.rend(),
                                    [&push](const RT_STEP& step) { return step.c == push.a; });
    return found != steps_.rend() && finds_local_item(*found) ? plain_type_of(found->a, true)
                                                              : uint16_t{OB_VOID};
}

// What stores the argument that the step pushes into the parameter instead, and adds its type to the
// signature.
std::optional<RT_STEP> HandlerWriter::passing(const RT_STEP& push, uint32_t parameter, uint64_t* signature) {
    const bool is_accumulated =
        push.action == SPILL_INT || push.action == SPILL_LONG || push.action == SPILL_DOUBLE;
    const bool is_packet = push.action == PUSH_PLAIN_PACKET || push.action == PUSH_SAME_PACKET;
    // Where the type is found depends on the step: plain and accumulated values carry it in
    // b.offset, literals have it in their table, and items get it from the step that found them.
    const uint16_t type = push.action == PUSH_DOUBLE ? uint16_t{OB_DOUBLE}
                          : push.action == PUSH_LITERAL
                              ? literals_[push.a.offset / sizeof(OB_VALUE_SLOT)].type
                          : push.action == PUSH_PLAIN || is_accumulated ? push.b.offset
                          : push.action == PUSH_VALUE                   ? type_of_item(push)
                                                                        : uint16_t{OB_VOID};
    const auto action = push.action == PUSH_PLAIN_PACKET  ? PASS_PACKET
                        : push.action == PUSH_SAME_PACKET ? PASS_SAME_PACKET
                                                          : passing(type, is_accumulated);
    if (!action)
        return std::nullopt;
    RT_STEP pass = push;
    pass.action = *action;
    pass.b.base = static_cast<uint16_t>(parameter);
    // The target is no longer a slot but the node of the parameter's own entry among the callee's
    // variables.
    pass.c = {RT_PASSED,
              static_cast<uint16_t>(parameter * sizeof(OB_LOOKUP_ENTRY) + offsetof(OB_LOOKUP_ENTRY, node))};
    *signature =
        rt_with_argument(*signature, parameter, is_packet ? RT_BY_REFERENCE : static_cast<uint8_t>(type));
    return pass;
}

// Where the steps before the call do nothing but push its arguments, they are preceded by others that store
// these into the callee's variables. That pays as soon as one is no number.
void HandlerWriter::prepare_call(uint32_t first_argument) {
    RT_STEP call = steps_.back();
    const size_t end = steps_.size() - 1;
    size_t begin = end;
    uint64_t signature = 0;
    // One bit for each argument whose push hasn't been met yet: 3 arguments give (1 << 3) - 1,
    // binary 111. With no arguments or too many for the marks it is 0, the loop is skipped and, as
    // nothing pays, the call is left alone.
    uint32_t missing = call.call_site.count < RT_MARKED_ARGUMENTS ? (1u << call.call_site.count) - 1 : 0;
    bool pays = false;
    std::vector<RT_STEP> storing, others; // backwards
    while (missing) {
        // A step that reads a slot may depend on a push that would no longer come before it.
        if (begin-- == 0 || steps_[begin].a.base == RT_SLOTS || steps_[begin].b.base == RT_SLOTS)
            return;
        const RT_STEP& step = steps_[begin];
        const uint32_t index = step.c.offset / sizeof(OB_VALUE_SLOT);
        if (rt_only_accumulates(step.action) || finds_local_item(step)) {
            storing.push_back(step);
        } else if (step.c.base != RT_SLOTS) {
            return;
        } else if (index >= first_argument) {
            const uint32_t argument = index - first_argument;
            // Each argument must be pushed just once. A second push finds its bit cleared and ends
            // the attempt.
            const auto pass = missing >> argument & 1 ? passing(step, argument, &signature) : std::nullopt;
            if (!pass)
                return;
            pays |=
                pass->action == PASS_TEXT || pass->action == PASS_PACKET || pass->action == PASS_SAME_PACKET;
            storing.push_back(*pass);
            missing &= ~(1u << argument);
        } else if (index >= place(step.pc).depth && // Else a replay needs what lies there.
                   std::ranges::count(std::initializer_list{PUSH_VALUE, PUSH_PLAIN, PUSH_LVALUE, PUSH_THIS},
                                      step.action)) {
            others.push_back(step);
        } else {
            return;
        }
    }
    // Counted from the prepared call, which will stand right before the original steps: these, the
    // original call and all that the call would pass over are skipped. With begin 10, end 13 and 3
    // steps taken by the call that makes 13 - 10 + 1 + 3 = 7.
    const size_t taken = end - begin + 1 + call.call_site.steps_taken;
    if (!pays || taken > UINT8_MAX)
        return;
    // Its c.offset counts the storing steps and the prepared call, the steps that are of use only
    // if the preparation succeeds. Behind them the original pushes and the original call are still
    // in place.
    RT_STEP prepare = {call.action == CALL_CLASS ? PREPARE_CLASS : PREPARE_OBJECT,
                       steps_[begin].pc,
                       call.a,
                       {},
                       {0, static_cast<uint16_t>(storing.size() + 1)},
                       {}};
    prepare.signature = signature;
    call.action = CALL_PREPARED;
    call.b = slot_at(first_argument);
    // The arguments are in the callee's variables now, so the site must not count, mark or free
    // any in the slots.
    call.call_site.count = call.call_site.uncopied = call.call_site.exposed = call.call_site.temporaries = 0;
    call.call_site.steps_taken = static_cast<uint8_t>(taken);
    std::vector<RT_STEP> steps = {call};
    steps.insert(steps.end(), storing.begin(), storing.end());
    steps.push_back(prepare);
    steps.insert(steps.end(), others.begin(), others.end());
    for (size_t i = 1; i < steps.size(); ++i) // No slot of the arguments is there for a later stretch.
        steps[i].pc = prepare.pc;
    // The list was built backwards, so inserting it in reverse gives the order of execution: the
    // other pushes, the preparation, the storing steps, the prepared call.
    steps_.insert(steps_.begin() + static_cast<ptrdiff_t>(begin), steps.rbegin(), steps.rend());
    // The steps behind the insertion have moved, and the places that refer to them must follow. A
    // place at `begin` itself stays, so that it leads to the new steps.
    for (uint32_t pc = prepare.pc; pc <= pc_; pc = behind(pc)) {
        if (place(pc).step != RT_PLACE::NO_STEP && place(pc).step > begin)
            place(pc).step += static_cast<uint32_t>(steps.size());
    }
}

bool HandlerWriter::triggers_event(const Call& call) {
    if (call.action != CALL_OBJECT || call.count != 1 || call.flags || size() >= RT_FOLLOWED_SLOTS ||
        value(1).where != Value::LITERAL)
        return false;
    const uint32_t reference = sf_long_operand(block_->code + pc_ / 2 + 1);
    // The record is relied on only if the code doesn't change its group. Without a record there is
    // no name, and the call counts as an ordinary one.
    const auto* record = verified_.changes_group ? nullptr : rt_find_record<RT_CALL_RECORD>(ctx_, reference);
    const char16_t* name = record ? rt_find_text(ctx_, record->name) : nullptr;
    return name && shr_names_equal(name, u"triggerevent");
}

// The event is called through a site of its own. Where that can't be, the call behind takes the ordinary
// road.
void HandlerWriter::add_trigger(const Call& call) {
    // Adds three steps: the call of the event, the step that receives its result, and the ordinary
    // call. The first is a placeholder until add_call() has worked out the site it is to copy. The
    // second gets the receiver's slot, two below the top, under the single argument.
    const auto first = steps_.size();
    add(TRIGGER_EVENT);
    add(TRIGGERED, slot_at(size() - 2));
    add_call(call, false);
    const RT_STEP ordinary = steps_.back();
    const RT_STEP::CallSite& site = ordinary.call_site;
    // Both extra steps go again if the instructions behind the call don't simply take the result,
    // or have something to free. The ordinary call, the last step, is kept.
    if (!site.steps_taken || site.temporaries || site.frees_receiver) {
        steps_.erase(steps_.begin() + static_cast<ptrdiff_t>(first), steps_.end() - 1);
        return;
    }
    RT_STEP& trigger = steps_[first];
    trigger = ordinary;
    trigger.action = TRIGGER_EVENT;
    // One word before the ordinary site's address, which keeps the two sites apart. With a count
    // of 1 for its steps, the event's call is followed by TRIGGERED.
    trigger.call_site.behind = ordinary.call_site.behind - 1;
    trigger.call_site.count = 0;
    trigger.call_site.result = OB_ANY;
    trigger.call_site.steps = trigger.call_site.steps_taken = 1;
    // Lets TRIGGERED pass over the ordinary call and the steps that one would have taken. `site`
    // refers to the copy in `ordinary`, so it is unaffected by the changes to steps_.
    steps_[first + 1].b.offset = site.steps_taken;
}

void HandlerWriter::add_construction() {
    const uint32_t reference = sf_long_operand(block_->code + pc_ / 2 + 1);
    const auto* record = verified_.changes_group || size() >= RT_FOLLOWED_SLOTS
                             ? nullptr
                             : rt_find_record<RT_CLASS_RECORD>(ctx_, reference);
    // Without a record only the handler is added, and it does the construction.
    if (!record)
        return;
    const RT_OPERAND result = slot_at(size() + 1);
    RT_STEP& step = add(CONSTRUCT, result, result, {0, record->handle});
    step.pc = static_cast<uint16_t>(next_);
    step.call_site = {};
    step.call_site.behind = block_->code + next_ / 2;
    step.call_site.result = OB_ANY;
    // The two are this step and the handler that call_handlers() adds right after it.
    step.call_site.steps = step.call_site.steps_taken = 2;
}

// A dynamic call gets its variables by reference, and mostly wants their values. Where the shortcut can't
// make it so, the replay makes the packets.
bool HandlerWriter::pass_values_for_packets(const Call& call) {
    if (call.action != CALL_OBJECT || !(call.flags & RT_CALL_DYNAMIC) || size() >= RT_FOLLOWED_SLOTS)
        return false;
    const uint32_t first = size() - call.count;
    const auto is_packet = [](const Value& value) {
        return value.mode != DIRECT;
    };
    // The arguments must all have been pushed within this stretch, as nothing is known here of the
    // modes of older ones. Without a packet among them the usual road will do.
    if (first < start_depth_ || std::none_of(stack_.begin() + first, stack_.end(), is_packet))
        return false;
    make_way(start_depth_, size());
    for (uint32_t index = size(); index-- > 0;) {
        // The packet's variable is pushed by value from its cell. Promises are then kept for all
        // slots, the receiver and whatever lies below it included, since the call needs them in
        // place.
        if (index >= first && is_packet(stack_[index]))
            stack_[index] = {Value::IN_CELL, stack_[index].cell, PUSH_ANY};
        keep_promise(index);
    }
    add_call(call, true);
    add(REPLAY);
    return finish();
}

void HandlerWriter::shorten_return() {
    if (value(1).is_promised(SPILL_LONG) && value(1).type == OB_LONG) {
        add(RETURN_LONG);
    } else {
        // RETURN_CELL reads the value from a cell. Anything neither plain nor promised from one by
        // PUSH_ANY must be settled by the cut first, and value(1) is asked again afterwards.
        if (!value(1).is_plain() && !value(1).is_promised(PUSH_ANY))
            cut_here();
        add(RETURN_CELL, value(1).cell, value(1).group);
    }
}

// --- Appending ---------------------------------------------------------------------------------------------

void HandlerWriter::shorten_join() {
    const bool updates = instruction(pc_, {SM_DUP_STACKED_LVALUE});
    // Two sequences fit: join, drop, assign, and the same with SM_DUP_STACKED_LVALUE in front.
    // `join` is the concatenation in both.
    const uint32_t join = updates ? next_ : pc_;
    const bool of_blobs = instruction(join, {SM_CAT_BINARY});
    const uint16_t* drop = of_blobs || instruction(join, {SM_CAT_STRING})
                               ? instruction(behind(join), {SM_POP_POP, SM_FREE_POP})
                               : nullptr;
    if (!drop || !instruction(behind(behind(join)), {of_blobs ? SM_ASSIGN_BLOB : SM_ASSIGN_STRING}) ||
        is_passed_over())
        return;
    shortened_until_ = behind(behind(behind(join)));
    // Passes over the handlers of the join, the drop and the assignment, 3 steps, or 4 with the
    // duplication. The function is given the drop instruction with its opcode, not just its
    // operands, as either of two opcodes may stand there.
    add_handler(SHORTCUT, shortened_until_, {updates ? sf_append_to_target : sf_append_to_itself, drop})
        .b.offset = static_cast<uint16_t>(3 + updates);
}

// A FETCH in a loop has the same cursor each time and, if they are local, the same variables. So its shortcut
// needs only the transaction.
void HandlerWriter::shorten_fetch() {
    uint32_t pc = pc_;
    uint16_t variables = 0;
    // Expects the local variables by reference, then the cursor, then the transaction, then the
    // FETCH, with no other instruction in between. The number of variables must equal the FETCH's
    // own, or some were pushed in another way.
    for (; joinable(pc) && instruction(pc, {SM_PUSH_LOCAL_VAR_RP}); pc = behind(pc))
        ++variables;
    if (!joinable(pc) || !instruction(pc, {SM_PUSH_CONST_REF}))
        return;
    pc = behind(pc);
    const uint16_t* transaction = joinable(pc) ? instruction(pc, {SM_PUSH_SHARED_GLOBREF}) : nullptr;
    const uint32_t end = transaction ? behind(pc) : block_->code_size;
    const uint16_t* fetch = joinable(end) ? instruction(end, {SM_DBFETCH}) : nullptr;
    if (!fetch || fetch[3] != variables || size() >= RT_FOLLOWED_SLOTS)
        return;
    add(FIND_GLOBAL, {0, transaction[1]}, {}, found_at(size()));
    add(PUSH_VALUE, found_at(size()), found_at(size()), slot_at(size()));
    // Noted before the step is added, so this is its index. call_handlers() fills in the distance
    // once it has reached the FETCH.
    fetch_shortcut_ = steps_.size();
    // One slot more than size() is in use, because the transaction has just been pushed by a step
    // that the tracked stack doesn't know of.
    ++add_handler(SHORTCUT, behind(end), {sf_fetch_again, fetch + 1}).a.offset;
}
