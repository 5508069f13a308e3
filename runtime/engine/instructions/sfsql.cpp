// Embedded SQL: each opcode hands its operands to the function of its name.
#include "engine/instructions/sfsql.h"

#include "core/values/otcells.h"
#include "core/values/otconstants.h"
#include "engine/loop/rtengine.h"
#include "groups/loading/obgrptab.h"
#include "h/obactivity.h"
#include "h/rtdb.h"

namespace {

// The slots of one statement, taken from the top down. They leave the stack only when it has run.
class Operands {
public:
    // The readers below move only last_ and leave stack_top alone, so the slots stay in use while
    // the function works on them. Operands must be asked for in the reverse of the order in which
    // they were pushed.
    explicit Operands(COB_THIS* ctx) : ctx_(ctx), last_(ctx->stack_top) {}
    Operands(const Operands&) = delete;
    Operands& operator=(const Operands&) = delete;

    // The slot taken last is the deepest one, and so the start of an array in the order of
    // pushing. With a count of 3, last_ goes down by three and points to the variable pushed
    // first. Without variables the result is null, not a pointer to some other operand.
    OB_VALUE_SLOT* variables(uint32_t count) {
        for (uint32_t i = 0; i < count; ++i)
            value();
        return count ? last_ : nullptr;
    }

    OBDATA* value() {
        OBDATA* node = &(--last_)->node;
        // Resolved in the slot itself, so that the readers below and the called function find the
        // data there.
        if (node->storage() == OB_KIND_CONSTANT && !node->is_packet())
            ot_deref_const_node(ctx_, group_of(*node), node);
        return node;
    }

    // Anything but a plain string gives null, and so does a null string. The function gets that
    // null as it is; only a missing cursor makes run() refuse.
    const char16_t* text() {
        const OBDATA* node = value();
        return is_plain(*node) && node->type == OB_STRING ? node->text : nullptr;
    }

    // Its slot keeps the instance.
    OB_OBJECT* object() {
        const OBDATA* node = value();
        return node->is_object() && !node->is_null() ? node->instance : nullptr;
    }

    // The variable's own record, or the session's copy of a constant one.
    OB_STATEMENT* cursor() {
        OBDATA* node = value();
        if (node->type == OB_VOID && node->storage() == OB_KIND_NONE) { // a bare reference
            // value() met no constant here and resolved nothing. Marked as a constant cursor, the
            // node takes the branch below, which finds or makes its record.
            node->type = OB_CURSOR;
            node->flags = ob_with_storage(0, OB_KIND_CONSTANT);
        }
        const bool is_cursor = node->type == OB_CURSOR || node->type == OB_PROC;
        OB_STATEMENT* record = is_cursor && is_plain(*node) ? node->statement : nullptr;
        if (is_cursor && node->storage() == OB_KIND_CONSTANT) {
            // The statement is looked up in the group only if the session has no copy yet. Thus an
            // OPEN and a later FETCH of the same constant can share one record.
            record = rtdb_known_cursor(ctx_, *node);
            if (!record)
                record = rtdb_keep_cursor(ctx_, *node, ot_constant_statement(ctx_, group_of(*node), *node));
        }
        // Each call overwrites the finding of the one before, so a handler may read one cursor at
        // most.
        lacks_cursor_ = !record;
        return record;
    }

    // The arguments are evaluated before the body runs, so an operand taken within the call is
    // already counted in last_. Their order among themselves is unspecified in C++, though: a
    // handler may take one operand there at most and has to read the others into locals first.
    template <class Function, class... Arguments>
    uint32_t run(uint32_t opcode, Function* function, Arguments... arguments) {
        record(OB_ACTIVITY_ENTRY, opcode);
        // A refusal raises the internal error and gives 0, then leaves the same way as a failed
        // function: the exit is recorded and the slots are cut.
        const bool ok = lacks_cursor_ ? sf_refuse(ctx_, nullptr, nullptr) : function(ctx_, arguments...);
        record(OB_ACTIVITY_EXIT, opcode);
        // The new height is the number of slots below the last one taken: of 10 slots with 4
        // taken, 6 stay. An operand that a handler doesn't take would be left on the stack.
        rt_cut_eval_stack(ctx_, static_cast<uint32_t>(last_ - ctx_->stack_base));
        return ok;
    }

private:
    // The pointer members of a node share their place, so text and statement may be read only
    // after this has ruled out nulls, arrays and packets.
    static bool is_plain(const OBDATA& node) {
        return node.storage() == OB_KIND_POINTER && !node.is_null() && !node.is_array() && !node.is_packet();
    }

    // A slot without a group of its own belongs to the group that is running.
    OB_GROUP* group_of(const OBDATA& node) const {
        return node.slot.group == OB_NO_GROUP ? ctx_->curr_group : ob_group_data(ctx_, node.slot.group);
    }

    void record(OB_ACTIVITY_SIDE side, uint32_t opcode) const {
        if (ob_activity_wanted(ctx_, OB_ACTIVITY_SQL))
            ob_activity_sql(ctx_, side, opcode);
    }

    COB_THIS* ctx_;
    OB_VALUE_SLOT* last_;
    bool lacks_cursor_ = false;
};

// The opcode is a template argument because a handler isn't told which one called it, and the
// activity record needs it.
template <uint32_t OPCODE, auto FUNCTION>
uint32_t sf_transaction(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    Operands stack(ctx);
    return stack.run(OPCODE, FUNCTION, stack.object());
}

// --- Single statements -------------------------------------------------------------------------------------

template <uint32_t OPCODE, auto FUNCTION>
uint32_t sf_change(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    Operands stack(ctx);
    // The transaction lies on top and the variables below it. The long operand comes first in the
    // instruction, which is why their number is operands[2].
    OB_OBJECT* transaction = stack.object();
    OB_VALUE_SLOT* variables = stack.variables(operands[2]);
    return stack.run(OPCODE, FUNCTION, sf_long_operand(operands), operands[2], variables, transaction);
}

template <uint32_t OPCODE, auto FUNCTION>
uint32_t sf_select(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    Operands stack(ctx);
    OB_OBJECT* transaction = stack.object();
    OB_VALUE_SLOT* inputs = stack.variables(operands[2]);
    // The targets lie below the inputs. With 2 inputs and 3 targets, the transaction is the
    // topmost slot, the inputs are the next two and the targets the three below; run() cuts all
    // six.
    OB_VALUE_SLOT* into = stack.variables(operands[3]);
    return stack.run(OPCODE, FUNCTION, sf_long_operand(operands), operands[2], operands[3], inputs, into,
                     transaction);
}

uint32_t sf_update_blob(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    Operands stack(ctx);
    OB_OBJECT* transaction = stack.object();
    OB_VALUE_SLOT* variables = stack.variables(operands[2]);
    // Handed over as a node, since value() checks neither its type nor whether it is null.
    const OBDATA* blob = stack.value();
    return stack.run(SM_DBUPDATEBLOB, rtdb_updateblob, sf_long_operand(operands), operands[2], 0u, variables,
                     transaction, blob);
}

uint32_t sf_execute_immediate(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    Operands stack(ctx);
    OB_OBJECT* transaction = stack.object();
    return stack.run(SM_DBEXECUTEIMMED, rtdb_executeimmed, stack.text(), transaction);
}

// --- Cursors and procedures --------------------------------------------------------------------------------

template <uint32_t OPCODE, auto FUNCTION>
uint32_t sf_open(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    Operands stack(ctx);
    // The order differs from sf_change: the variables are on top, then come the transaction and
    // the cursor. There is no long operand, so their number is operands[0].
    OB_VALUE_SLOT* variables = stack.variables(operands[0]);
    OB_OBJECT* transaction = stack.object();
    return stack.run(OPCODE, FUNCTION, operands[0], variables, transaction, stack.cursor());
}

template <uint32_t OPCODE, auto FUNCTION>
uint32_t sf_at_cursor(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    Operands stack(ctx);
    OB_OBJECT* source = stack.object();
    // The cursor lies between the source and the variables, so it has to be read before them.
    OB_STATEMENT* cursor = stack.cursor();
    OB_VALUE_SLOT* variables = stack.variables(operands[2]);
    return stack.run(OPCODE, FUNCTION, sf_long_operand(operands), operands[2], variables, source, cursor);
}

uint32_t sf_close(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    Operands stack(ctx);
    OB_OBJECT* source = stack.object();
    return stack.run(SM_DBCLOSE, rtdb_close, source, stack.cursor());
}

// --- Staging and description areas -------------------------------------------------------------------------

uint32_t sf_prepare(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    Operands stack(ctx);
    OB_OBJECT* transaction = stack.object();
    // Must be read before the object that lies below it, which is taken in the call.
    const char16_t* text = stack.text();
    return stack.run(SM_DBPREPARE, rtdb_prepare, stack.object(), text, transaction);
}

uint32_t sf_describe(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    Operands stack(ctx);
    OB_OBJECT* description = stack.object();
    return stack.run(SM_DBDESCRIBE, rtdb_describe, stack.object(), description);
}

uint32_t sf_execute_prepared(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    Operands stack(ctx);
    OB_VALUE_SLOT* variables = stack.variables(operands[2]);
    return stack.run(SM_DBEXECUTEDYN, rtdb_executedyn, sf_long_operand(operands), operands[2], variables,
                     stack.object());
}

template <uint32_t OPCODE, auto FUNCTION>
uint32_t sf_described(COB_THIS* ctx, const uint16_t* operands, OB_VALUE_SLOT*) {
    Operands stack(ctx);
    // The slots are read as staging, cursor and second object, but passed with the cursor last.
    // The order of a function's parameters doesn't tell the order on the stack.
    OB_OBJECT* staging = stack.object();
    OB_STATEMENT* cursor = stack.cursor();
    return stack.run(OPCODE, FUNCTION, sf_long_operand(operands), staging, stack.object(), cursor);
}

} // namespace

uint32_t sf_fetch_again(COB_THIS* ctx, const uint16_t*, OB_VALUE_SLOT*) {
    // The shortcut passes by run() and would leave no trace in the activity record. While SQL is
    // recorded it gives 0, and the ordinary instructions do the work.
    return !ob_activity_wanted(ctx, OB_ACTIVITY_SQL) && rtdb_fetch_again(ctx, sf_slot(ctx)->node);
}

// Where an opcode stands both as index and as template argument, the two must agree, or the record
// would name another statement.
void sf_enter_sql_handlers(RT_HANDLERS& table) {
    table[SM_DBSTART] = sf_transaction<SM_DBSTART, rtdb_start>;
    table[SM_DBCOMMIT] = sf_transaction<SM_DBCOMMIT, rtdb_commit>;
    table[SM_DBROLLBACK] = sf_transaction<SM_DBROLLBACK, rtdb_rollback>;
    table[SM_DBSTOP] = sf_transaction<SM_DBSTOP, rtdb_stop>;
    table[SM_DBINSERT] = sf_change<SM_DBINSERT, rtdb_insert>;
    table[SM_DBUPDATE] = sf_change<SM_DBUPDATE, rtdb_update>;
    table[SM_DBDELETE] = sf_change<SM_DBDELETE, rtdb_delete>;
    table[SM_DBSELECT] = sf_select<SM_DBSELECT, rtdb_select>;
    table[SM_DBSELECTBLOB] = sf_select<SM_DBSELECTBLOB, rtdb_selectblob>;
    table[SM_DBOPEN] = sf_open<SM_DBOPEN, rtdb_open>;
    table[SM_DBEXECUTE] = sf_open<SM_DBEXECUTE, rtdb_execute>;
    table[SM_DBFETCH] = sf_at_cursor<SM_DBFETCH, rtdb_fetch>;
    table[SM_DBUPDATEWITHCURS] = sf_at_cursor<SM_DBUPDATEWITHCURS, rtdb_updatewithcurs>;
    table[SM_DBDELETEWITHCURS] = sf_at_cursor<SM_DBDELETEWITHCURS, rtdb_deletewithcurs>;
    table[SM_DBOPENDYN] = sf_at_cursor<SM_DBOPENDYN, rtdb_opendyn>;
    table[SM_DBEXECDYNPROC] = sf_at_cursor<SM_DBEXECDYNPROC, rtdb_execdynproc>;
    table[SM_DBOPENDYNWITHDESC] = sf_described<SM_DBOPENDYNWITHDESC, rtdb_opendynwithdesc>;
    table[SM_DBEXECDYNWITHDESC] = sf_described<SM_DBEXECDYNWITHDESC, rtdb_execdynwithdesc>;
    table[SM_DBFETCHWITHDESC] = sf_described<SM_DBFETCHWITHDESC, rtdb_fetchwithdesc>;
    table[SM_DBUPDATEBLOB] = sf_update_blob;
    table[SM_DBEXECUTEIMMED] = sf_execute_immediate;
    table[SM_DBCLOSE] = sf_close;
    table[SM_DBPREPARE] = sf_prepare;
    table[SM_DBDESCRIBE] = sf_describe;
    table[SM_DBEXECUTEDYN] = sf_execute_prepared;
    // These raise the internal error and take no operands from the stack.
    table[SM_DBSELECTCLOB] = table[SM_DBUPDATECLOB] = sf_refuse;
}
