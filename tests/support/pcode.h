// A session that runs p-code written as text (support/assembler.h).
//
//     PcodeSession session;
//     Outcome outcome = session.run("long i, string s, dec prices[]", "PUSH_CONST_LONG 5; STORE_RETURN_VAL
//     1"); EXPECT_EQ(outcome.result, "5");
//
// Variables are declared as "type name", with "[]" or "[1 to 5]" behind the name of an array, and "ref" or
// "readonly" before an argument. Values are shown as by support/script_values.h.
#pragma once

#include "api/kxtools.h"
#include "engine/errors/rterror.h"
#include "engine/loop/rtengine.h"
#include "numbers/classes.h"
#include "support/assembler.h"
#include "support/declared_class.h"
#include "support/script_session.h"
#include "support/script_values.h"

// Builds routines from text, runs them and turns what they leave behind into plain values that a
// test can compare. Declarations are split into names and types and entered in the engine's tables
// before the code is assembled against them. A run opens the routine, executes its block, and
// takes the error, the result and the variables while the routine is still open. Heap blocks are
// counted before the opening and after the closing. As an outcome holds only numbers and text, it
// stays valid after the run, and the outcomes of two runs can be compared directly.
struct Outcome {
    int32_t status = 0;
    std::string result; // empty without one
    uint32_t error = 0; // the message number of the error that nobody caught; 1 for any other exception
    std::map<std::string, std::string> variables; // local and shared ones, as the block left them
    int32_t blocks = 0;                           // that the heap has more than before the routine was opened

    bool operator==(const Outcome&) const = default;
    // An unknown name throws instead of giving an empty value, so a misspelt variable can't pass
    // for an empty one.
    const std::string& operator[](const std::string& name) const { return variables.at(name); }
};

inline std::ostream& operator<<(std::ostream& out, const Outcome& outcome) {
    out << "status " << outcome.status << ", result " << outcome.result << ", error " << outcome.error
        << ", blocks " << outcome.blocks;
    for (const auto& [name, value] : outcome.variables)
        out << ", " << name << " = " << value;
    return out;
}

class PcodeSession : public ScriptSession {
public:
    // Owns nothing: the class and the group behind it must outlive the routine.
    struct Routine {
        const ScriptClass* owner;
        uint32_t id;
        OB_ROUTINE_ENTRY* entry;
    };

    OB_GROUP* const group = make_group(u"code");
    Symbols symbols; // operands by name, such as the references of records in the group's pool
    // When false, a run leaves `variables` empty.
    bool notes_variables = true;

    PcodeSession() { ctx->curr_group = group; }
    ~PcodeSession() { ob_looksym_free_var_data(ctx, &group->shared); }

    // Can be called repeatedly. The count of entries taken before the declaration tells the engine
    // where the new ones start, so with two variables already there, initialising begins at index
    // 2.
    void share(const std::string& variables) {
        const uint32_t first = group->shared.lookup->used;
        declare(variables);
        ob_init_global_vars(ctx, group, &group->shared, nullptr, first);
    }

    // A routine of a class that isn't complete yet: "f(long n, ref string s) long", "event ue_paid()".
    Routine define(ScriptClass& owner, const std::string& head, const std::string& locals,
                   const std::string& code) {
        // Cuts the argument list out of the head, because the declaration parser takes types
        // without names. "f(long n, ref string s) long" becomes "f(long , ref string ,) long", and
        // the names return when the arguments are declared as variables below.
        const size_t open = head.find('(');
        const size_t close = head.rfind(')');
        const std::string arguments = head.substr(open + 1, close - open - 1);
        const DeclaredRoutine declared(
            ctx, owner.group, head.substr(0, open + 1) + parse(arguments).types + head.substr(close));
        const std::vector<OB_ARGUMENT> types = parameters(ctx, owner.group, declared);
        // Only points into `declared` and `types`, so both must stay alive until the class has
        // taken the declaration.
        OB_PROTO_DECLARATION prototype;
        prototype.name = declared.name.c_str();
        prototype.event = declared.event;
        prototype.access = declared.access;
        prototype.return_type = declared.return_type;
        prototype.arguments = types.data();
        prototype.argument_count = static_cast<uint32_t>(types.size());
        OB_ROUTINE_ENTRY* entry;
        const uint32_t id = owner.declare(prototype, &entry);

        // While this is set, `declare` fills the routine's table. It must be null again
        // afterwards, or a later `share` would put its variables into this routine instead of the
        // group.
        ctx->curr_routine = entry;
        declare(arguments, owner.group);
        declare(locals, owner.group);
        ctx->curr_routine = nullptr;
        const Routine routine = {&owner, id, entry};
        // Comes last, because the code can name the variables declared above.
        assemble(routine, code);
        return routine;
    }

    // A routine without arguments in a class of its own.
    Routine define(const std::string& locals, const std::string& code) {
        // The number of classes so far makes the name unique: block_0, then block_1. This holds as
        // long as none is removed from the list.
        const std::u16string name = shr_format(u"block_%u", static_cast<uint32_t>(classes_.size()));
        ScriptClass& owner = classes_.emplace_back(*this, group, name.c_str(), classes::korvobject);
        const Routine routine = define(owner, "run() any", locals, code);
        owner.complete();
        return routine;
    }

    // Gives the routine other code.
    void assemble(const Routine& routine, const std::string& code) {
        const Assembler text(ctx, routine.owner->group, routine.entry, symbols, code);
        install(routine, text.code, text.lines);
    }
    // Replaces the block's code and lines with copies in the group's memory, so the caller's
    // vectors may go afterwards. The code size is in bytes: three words give 6.
    void install(const Routine& routine, const Words& code, const std::vector<OB_PCODE_LINE>& lines = {}) {
        OB_PCODE_BLOCK* block = routine.entry->pcode;
        ob_clear_pcode_blk(ctx, block);
        block->code = copy_into(routine.owner->group, code);
        block->code_size = static_cast<uint32_t>(code.size() * sizeof(uint16_t));
        block->lines = copy_into(routine.owner->group, lines);
        block->line_count = static_cast<uint32_t>(lines.size());
        block->max_stack = 64;
    }

    Outcome run(const std::string& locals, const std::string& code, OB_OBJECT* self = nullptr) {
        return run(define(locals, code), self);
    }

    // An empty list of watchpoints chooses the slow copy of the loop, and does nothing else.
    Outcome run_slowly(const Routine& routine, OB_OBJECT* self = nullptr) {
        ShrList none = {};
        ctx->watchpoints = &none;
        const Outcome outcome = run(routine, self);
        // The list lives in this call's frame, so the context must let go of it before the return.
        ctx->watchpoints = nullptr;
        return outcome;
    }

    Outcome run(const Routine& routine, OB_OBJECT* self = nullptr) {
        const ScriptClass& owner = *routine.owner;
        OB_PCODE_BLOCK* block = routine.entry->pcode;
        enter(routine, self); // what the first call of a session allocates is there to stay
        leave();
        // The prepared form of the code stays with the block after the run and is no leak, so it
        // is left out. If 100 blocks become 101 because the first run prepared the code, the
        // outcome is -100 + (101 - 1) = 0.
        const auto blocks = [&] {
            return static_cast<int32_t>(live_blocks()) - (block->prepared != nullptr);
        };
        Outcome outcome;
        outcome.blocks = -blocks();
        enter(routine, self);
        const uint32_t depth = rt_stack_depth(ctx); // another run may be waiting
        outcome.status = rt_run_pcode(ctx, owner.type, block);
        // A run that ends in an error can leave operands behind. They are cut down to the earlier
        // depth and not to zero, which would take those of a waiting run.
        rt_cut_eval_stack(ctx, depth);
        outcome.error = take_error();
        OBDATA& result = ctx->return_value->node;
        // A result counts only if the routine returned one and no error ended it; otherwise the
        // text stays empty.
        if (result.slot.flags & RT_SLOT_RETURNED && !outcome.error && result.type != OB_VOID) {
            outcome.result = describe(result);
            if (!result.is_object())
                ot_free_out_node(ctx, &result);
        }
        // Has to happen before `leave`, while the current routine is still this one. Locals come
        // second, so a local hides a shared variable of the same name.
        if (notes_variables) {
            note(&group->shared, &outcome);
            note(&ctx->curr_routine->variables, &outcome);
        }
        leave();
        outcome.blocks += blocks();
        return outcome;
    }

    // Objects appear as their class name, and bools and enumerated values as numbers. Types
    // between OB_ULONG and OB_CHAR, and OB_ANY, give just the name of the type.
    std::string describe(const OBDATA& value) {
        if (value.is_object())
            return value.instance ? shr_to_utf8(ob_get_obinst_class_ref(ctx, value.instance)->name) : "null";
        if (value.is_null() || value.is_array())
            return show(ctx, value);
        if (value.type == OB_BOOL || ob_is_class_type(value.type))
            return std::to_string(static_cast<int16_t>(value.value));
        const bool is_shown = value.type <= OB_ULONG || value.type >= OB_CHAR;
        return is_shown && value.type != OB_ANY ? show(ctx, value)
                                                : shr_to_utf8(ob_type_info(value.type).name);
    }

private:
    struct Declarations {
        std::vector<std::u16string> names;
        std::string types; // as support/declared_class.h takes them
    };

    // Splits at commas outside brackets; the one added at the end closes the last declaration.
    // "long a[1 to 2, 1 to 3], int b" gives the names a and b and the types "long [1 to 2, 1 to
    // 3], int ,". Empty pieces are skipped, so an empty text declares nothing.
    static Declarations parse(const std::string& text) {
        Declarations all;
        std::string one;
        int depth = 0;
        for (const char c : text + ',') {
            depth += c == '[' ? 1 : c == ']' ? -1 : 0;
            if (c != ',' || depth) {
                one += c == '\n' ? ' ' : c;
            } else if (!one.empty()) {
                const size_t end = std::min(one.find('['), one.size());
                // The search runs backwards from the bracket, so spaces within the bounds don't
                // matter. The name must touch its bracket.
                const size_t start = one.rfind(' ', end) + 1;
                all.names.push_back(shr_from_utf8(one.substr(start, end - start)));
                all.types += one.substr(0, start) + one.substr(end) + ',';
                one.clear();
            }
        }
        return all;
    }

    // Into the open routine, or without one into the group.
    void declare(const std::string& variables, OB_GROUP* owner = nullptr) {
        owner = owner ? owner : group;
        const Declarations all = parse(variables);
        // The types are read as the arguments of a made-up routine. Both lists keep the order of
        // the text, so argument i belongs to name i.
        const DeclaredRoutine list(ctx, owner, "list(" + all.types + ")");
        for (size_t i = 0; i < all.names.size(); ++i) {
            const DeclaredType& type = list.arguments[i];
            const uint16_t flags = ot_type_node_flags(ctx, ob_class_key(owner->id, type.type)) |
                                   (type.passing == OB_BY_REFERENCE ? OB_REF_PACKET : 0);
            if (!type.array) {
                ob_local_var_declare(ctx, owner, all.names[i].c_str(), flags, 0, type.type, nullptr);
                continue;
            }
            // The definition has a variable length: one word, and two more for each dimension. "[1
            // to 5]" takes three words and "[]" takes one.
            std::vector<uint32_t> record(1 + 2 * type.bounds.size());
            auto* definition = reinterpret_cast<OB_ARRAYDEF*>(record.data());
            ob_set_arraydef(ctx, definition, static_cast<uint32_t>(type.bounds.size()), !type.bounds.empty(),
                            type.bounds.data());
            definition->flags = flags & ~OB_REFERENCE;
            ob_local_array_declare(ctx, owner, all.names[i].c_str(), flags | OB_IS_ARRAY, 0, type.type,
                                   definition, nullptr);
        }
    }

    // The copy belongs to the group's subpool and isn't freed singly. An empty list gives null,
    // which goes with a count of 0.
    template <class T>
    T* copy_into(const OB_GROUP* owner, const std::vector<T>& items) {
        if (items.empty())
            return nullptr;
        auto* copy = static_cast<T*>(shr_subpool_alloc(ctx->heap, items.size() * sizeof(T), owner->subpool));
        std::ranges::copy(items, copy);
        return copy;
    }

    // Each call needs one `leave`, which undoes these three steps in reverse order.
    void enter(const Routine& routine, OB_OBJECT* self) {
        ob_set_curr_rtinst_and_return(ctx, self);
        ob_push_current_group(ctx, routine.owner->group);
        EXPECT_TRUE(ob_open_routine_inst(ctx, routine.owner->group, routine.owner->type, routine.id, nullptr,
                                         sizeof(OBDATA), 0, 0));
    }

    void leave() {
        ob_close_routine_inst(ctx);
        ob_pop_current_group(ctx);
        ob_unset_curr_rtinst_and_return(ctx);
    }

    uint32_t take_error() {
        const uint32_t id = rt_take_error(ctx);
        return id == RT_NO_RUNTIME_ERROR ? 1 : id;
    }

    // Not every id has an entry, so gaps are skipped. Values are kept as text, because the locals
    // end with the routine.
    void note(const LookSymTable* table, Outcome* outcome) {
        for (uint32_t id = 0; id < table->lookup->used; ++id) {
            if (const OB_LOOKUP_ENTRY* entry = ob_looksym_entry(table, id))
                outcome->variables[shr_to_utf8(ob_looksym_name(table, entry))] = describe(entry->node);
        }
    }

    // A deque, because adding to it doesn't move the classes that `Routine::owner` points to. A
    // vector would.
    std::deque<ScriptClass> classes_;
};
