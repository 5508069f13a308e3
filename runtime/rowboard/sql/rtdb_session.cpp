/*
 * Keeps a session's record of embedded SQL, finds the connection behind a transaction object, and
 * tells scripts how a statement went. A status comes in through rtdb_report or rtdb_set_status. A
 * failure goes on to tell_failure, which writes the object's status fields, runs dberror, and
 * writes the fields again if the script has caused another status. Driver events come in through
 * rtdb_db_callback, which gets from the connection to its object and runs the matching event
 * there. The record hangs on ctx->sql, is made on first use, and goes at the end of the context.
 */
#include "rowboard/sql/rtdb_session.h"

#include "classes/instances/obcreate.h"
#include "classes/instances/obobjloc.h"
#include "classes/queries/obclassinfo.h"
#include "classes/routines/obgeneration.h"
#include "core/context/obcontext.h"
#include "core/values/ottext.h"
#include "engine/calls/fncall.h"
#include "h/rtdb.h"
#include "numbers/enums.h"
#include "numbers/events.h"
#include "numbers/fields.h"
#include "rowboard/sql/rtdb_pool.h"
#include "rowboard/sql/rtdb_text.h"

namespace {

using Text = std::u16string_view;

// --- Events ------------------------------------------------------------------------------------------------

uint32_t token_of(DBI_EVENT event) {
    if (event == DBI_EVENT::Notification)
        return events::kxm_dbnotification;
    return event == DBI_EVENT::Error ? events::kxm_dberror : events::kxm_sqlpreview;
}

OBDATA code_argument(int32_t code, DBI_EVENT event) {
    if (event == DBI_EVENT::Error)
        return ob_node(static_cast<uint32_t>(code), OB_NEW_LONG, OB_LONG);
    // The code of an error is a 32-bit long, while the other two events take a 16-bit enumerated
    // value, whose type must match the event's declared argument.
    const uint16_t type =
        event == DBI_EVENT::Preview ? type_id(enums::sqlfunction{}) : type_id(enums::dbnotification{});
    return ob_node(static_cast<uint16_t>(code), OB_NEW_ENUM, type);
}

OBDATA text_argument(COB_THIS* ctx, Text text) {
    // The event gets a copy, since the given text is just a view of somebody else's units. If
    // there is no copy, the argument goes in as a null string.
    char16_t* copy = fn_join(ctx, {text}).text;
    return ob_node(copy, OB_NEW_POINTER | (copy ? 0 : OB_NULL), OB_STRING);
}

// Error and notification are looked up by their token at each call. The slot of the preview comes
// from a place in the session that holds one class, so two classes that take turns are looked up
// at each change.
uint32_t slot_of(COB_THIS* ctx, OB_OBJECT* transaction, DBI_EVENT event) {
    const OB_CLASS_KEY type = ob_get_obinst_class_hndl(ctx, transaction);
    if (event != DBI_EVENT::Preview)
        return ob_get_event_id_from_token(ctx, type, token_of(event));
    auto& known = rtdb_session(ctx).preview;
    // Both class and generation must match before the kept slot counts. OB_NO_ID is kept as well,
    // so a class without the event isn't searched again.
    if (const uint64_t present = ob_code_generation(); known.type != type || known.generation != present)
        known = {present, type, ob_get_event_id_from_token(ctx, type, token_of(event))};
    return known.slot;
}

// Gives what the script returned, or 0 when there is no object, no such event, a failed call or a
// pending exception. The exception stays pending for the caller.
int32_t rtdb_fire_db_event(COB_THIS* ctx, OB_OBJECT* transaction, const DBI_EVENT_ARGUMENTS& given,
                           DBI_EVENT event) {
    if (!transaction)
        return 0;
    const uint32_t slot = slot_of(ctx, transaction, event);
    if (slot == OB_NO_ID)
        return 0;
    OBDATA arguments[3] = {code_argument(given.code, event), text_argument(ctx, given.first)};
    uint32_t count = 2;
    // A preview has two arguments, code and text. Error and notification have a third one, the
    // second text.
    if (event != DBI_EVENT::Preview)
        arguments[count++] = text_argument(ctx, given.second);
    OBDATA result = {};
    const bool has_run = transaction->invokeStatic(nullptr, slot, count, arguments, &result) >= 0;
    return has_run && !ctx->pending_exception ? FnValue(ctx, &result).as<int32_t>() : 0;
}

// --- Status fields -----------------------------------------------------------------------------------------

// Gives the text that the cell has, and null for none.
const char16_t* text_in(const OBDATA& cell) {
    return cell.storage() == OB_KIND_POINTER && !cell.is_null() ? cell.text : nullptr;
}

// A null cell doesn't count as empty here. The writers below rely on that: they skip only a cell
// that already holds the empty text, and give a null one a text.
bool is_empty_text(const OBDATA& cell) {
    const char16_t* text = text_in(cell);
    return text && !*text;
}

// The full way, through the object's field setters. It serves objects without local cells, null
// cells, and a text that comes or goes.
[[gnu::noinline]] void set_status_fields(COB_THIS* ctx, OB_OBJECT* transaction, const DBI_STATUS& status,
                                         int32_t rows) {
    ob_set_long_field(ctx, transaction, fields::transaction::sqlcode, status.sql_code);
    ob_set_long_field(ctx, transaction, fields::transaction::sqldbcode, status.db_code);
    ob_set_long_field(ctx, transaction, fields::transaction::sqlnrows, rows);
    rtdb_set_text_field(ctx, transaction, fields::transaction::sqlerrtext, status.text);
}

// The numbers need only their cells, unless a script has made one of them null. Mostly there is no text, and
// was none.
void write_status(COB_THIS* ctx, OB_OBJECT* transaction, const DBI_STATUS& status, int64_t rows) {
    using field = fields::transaction;
    // tell_failure compares this count before and after dberror to learn whether the script has
    // caused another status.
    ++rtdb_session(ctx).statuses_written;
    // The field is 32 bits wide, so 3000000000 rows are shown as 2147483647.
    const auto row_count = static_cast<int32_t>(std::min<int64_t>(rows, INT32_MAX));
    OB_OBJECT_LOCAL* local = ob_as_local(transaction);
    // The text field has the highest index of the four, as asserted below. If it exists, the three
    // numbers lie in the same run of cells from field 0.
    OBDATA* cells = local && local->field(field::sqlerrtext) ? local->field(0) : nullptr;
    // The short way stores values and leaves the flags alone, so a cell marked null would stay
    // null. One null flag among the three, or a text before or after, sends the status the full
    // way.
    if (!cells || !status.text.empty() || !is_empty_text(cells[field::sqlerrtext]) ||
        (cells[field::sqlcode].flags | cells[field::sqldbcode].flags | cells[field::sqlnrows].flags) &
            OB_NULL)
        return set_status_fields(ctx, transaction, status, row_count);
    cells[field::sqlcode].value = static_cast<uint32_t>(status.sql_code);
    cells[field::sqldbcode].value = static_cast<uint32_t>(status.db_code);
    cells[field::sqlnrows].value = static_cast<uint32_t>(row_count);
}
// write_status checks for the text field alone and then indexes the others, which holds only in
// this order.
static_assert(std::max({fields::transaction::sqlcode, fields::transaction::sqldbcode,
                        fields::transaction::sqlnrows}) < fields::transaction::sqlerrtext);

[[gnu::noinline]] void change_text_field(COB_THIS* ctx, OB_OBJECT* object, uint32_t field, OBDATA* cell,
                                         Text text) {
    const char16_t* present = cell ? text_in(*cell) : nullptr;
    // An equal text is left as it is, and one that can be written into the present cell needs no
    // new copy. Without a cell neither test applies, and the field's setter does the work.
    if ((present && rtdb_are_same({present, ot_text_length(ctx, present)}, text)) ||
        (cell && rtdb_overwrite_text(ctx, cell, text)))
        return;
    if (char16_t* copy = fn_join(ctx, {text}).text)
        ob_set_ptr_field(ctx, object, field, copy);
    else
        rt_error(ctx, errors::out_of_memory);
}

// A script that rolls back whenever something fails meets the same failure again when the connection is lost.
// It must not be told of that for ever.
void fire_error(COB_THIS* ctx, OB_OBJECT* transaction, int32_t code, Text text, Text syntax) {
    constexpr size_t MOST_NESTED = 16;
    std::vector<RTDB_TOLD_FAILURE>& told = ctx->sql->told_failures;
    const RTDB_TOLD_FAILURE failure = {transaction, code, text};
    // The same object, code and text are told once at a time, however deep the scripts nest.
    // Failures that differ each time stop at sixteen levels. The status fields have been written
    // by then in either case.
    if (told.size() == MOST_NESTED || std::ranges::count(told, failure) > 0)
        return;
    // The entry holds a view of the text, so the text must live until the entry is taken off
    // again. The status copied in tell_failure sees to that.
    told.push_back(failure);
    rtdb_fire_db_event(ctx, transaction, {code, text, syntax}, DBI_EVENT::Error);
    told.pop_back();
}

// The script may use the connection that the status came from, and end the object.
[[gnu::noinline]] void tell_failure(COB_THIS* ctx, OB_OBJECT* object, const DBI_STATUS& given, int32_t code,
                                    Text syntax) {
    // The weak holder turns null if the script destroys the object, which is tested before the
    // second write.
    const WeakHolder transaction = object;
    const DBI_STATUS status = given;
    write_status(ctx, transaction.get(), status, 0);
    // Read after the first write, so that just the writes made while dberror runs make a
    // difference.
    const uint64_t written = ctx->sql->statuses_written;
    fire_error(ctx, transaction.get(), code, status.text, syntax);
    // Without this, a COMMIT or ROLLBACK in dberror would leave its own status in the fields, and
    // the caller's script would miss the failure.
    if (transaction && ctx->sql->statuses_written != written)
        write_status(ctx, transaction.get(), status, 0);
}

// Gives the code that dberror gets for failures found by the run time. These have no code from a
// database.
int32_t event_code_of(uint32_t message) {
    constexpr int32_t NO_CONNECTION = -1, NO_BLOB = -2, OTHER = -4;
    switch (message) {
    case errors::transaction_not_connected:
    case errors::transaction_pool_exhausted: return NO_CONNECTION;
    case errors::no_blob_variable:
    case errors::empty_blob_variable: return NO_BLOB;
    default: return OTHER;
    }
}

void tell_not_connected(COB_THIS* ctx, OB_OBJECT* transaction) {
    // Only a child runtime asks the pool of its root. There a full pool explains why the object
    // has no connection, so it gets its own message.
    const std::shared_ptr<RTDB_TRANS_POOL> pool = ctx->parent ? rtdb_root_pool(ctx) : nullptr;
    rtdb_set_status(ctx, transaction, DBI_FAILED,
                    pool && pool->is_full() ? errors::transaction_pool_exhausted
                                            : errors::transaction_not_connected);
}

// Destructors that run after the end of the run may have connected again.
void end_session(COB_THIS* ctx, void*) {
    rtdb_disconnect_all(ctx);
    // The pointer is cleared before the record is destroyed, so code reached from the record's
    // destructor doesn't find it half gone.
    delete std::exchange(ctx->sql, nullptr);
}

} // namespace

// --- Records -----------------------------------------------------------------------------------------------

RTDB_SESSION& rtdb_begin_session(COB_THIS* ctx) {
    // Child runtimes walk up to this pointer in rtdb_root_pool under the same lock, so it mustn't
    // change while they read it.
    const SessionLock lock(ctx);
    ctx->sql = new RTDB_SESSION;
    ob_at_context_end(ctx, end_session, nullptr);
    return *ctx->sql;
}

std::shared_ptr<RTDB_TRANS_POOL> rtdb_root_pool(COB_THIS* ctx) {
    const SessionLock lock(ctx);
    const COB_THIS* root = ctx;
    while (root->parent)
        root = root->parent;
    // The shared pointer is copied under the lock, so the pool stays alive for the caller after
    // the lock is let go.
    return root->sql ? root->sql->pool : nullptr;
}

std::shared_ptr<RTDB_TRANS> rtdb_find_shared(COB_THIS* ctx, OB_OBJECT* transaction) {
    // Looks at ctx->sql itself and not through rtdb_session, so that a search doesn't make a
    // record. The caller shares ownership of what it gets.
    if (!ctx->sql || !transaction)
        return nullptr;
    for (const std::shared_ptr<RTDB_TRANS>& trans : ctx->sql->transactions) {
        if (trans->object == transaction)
            return trans;
    }
    return nullptr;
}

std::shared_ptr<RTDB_TRANS> rtdb_resolve_shared(COB_THIS* ctx, OB_OBJECT* transaction) {
    // Found before dberror can run. Even if that script connects the object, this call still gives
    // null.
    std::shared_ptr<RTDB_TRANS> trans = rtdb_find_shared(ctx, transaction);
    if (!transaction)
        rt_error(ctx, errors::null_object);
    else if (!trans)
        tell_not_connected(ctx, transaction);
    return trans;
}

// Gives a bare pointer that holds nothing: it is good while the session's list keeps the
// transaction.
RTDB_TRANS* rtdb_transaction_find(COB_THIS* ctx, OB_OBJECT* transaction) {
    return rtdb_find_shared(ctx, transaction).get();
}

// With must_be_connected, a missing connection is told as a failure. Without it, an existing one
// is told as already connected, and a missing one passes silently.
RTDB_TRANS* rtdb_transaction_resolve(COB_THIS* ctx, OB_OBJECT* transaction, bool must_be_connected) {
    const std::shared_ptr<RTDB_TRANS> trans = rtdb_find_shared(ctx, transaction);
    if (!trans && must_be_connected)
        tell_not_connected(ctx, transaction);
    if (trans && !must_be_connected)
        rtdb_set_status(ctx, transaction, DBI_FAILED, errors::already_connected);
    // Read last, since dberror may have run by now and changed the connection. The local shared
    // pointer keeps the record alive for this test.
    return trans && trans->is_connected ? trans.get() : nullptr;
}

OB_OBJECT* rtdb_transaction_reverse_resolve(COB_THIS* ctx, const DBI_CONNECTION* connection) {
    for (const std::shared_ptr<RTDB_TRANS>& trans : rtdb_session(ctx).transactions) {
        // The event may come from a connection made under the transaction's own one, which is then
        // its parent.
        if (trans->connection.get() == connection || trans->connection.get() == connection->parent)
            return trans->object.get();
    }
    return nullptr;
}

void rtdb_stmt_close(RTDB_TRANS& trans, RTDB_STMT& statement) {
    statement.is_open = false;
    shr_dbi_end_statement(statement.own.get());
    // The statement may be missing from the list. It is then ended and marked closed, but not
    // kept.
    const auto listed = std::ranges::find(trans.statements, &statement, &std::shared_ptr<RTDB_STMT>::get);
    if (listed == trans.statements.end())
        return;
    constexpr size_t MOST_CLOSED = 8;
    // Eight closed statements are kept. A ninth pushes out the one that was closed first.
    if (trans.closed.size() == MOST_CLOSED)
        trans.closed.erase(trans.closed.begin());
    trans.closed.push_back(std::move(*listed));
    trans.statements.erase(listed);
}

void rtdb_close_all_statements(RTDB_TRANS& trans) {
    // Each close takes the statement off the list, which is what ends this loop. The latest goes
    // first.
    while (!trans.statements.empty())
        rtdb_stmt_close(trans, *trans.statements.back());
}

// --- Status and events -------------------------------------------------------------------------------------

void rtdb_report(COB_THIS* ctx, OB_OBJECT* transaction, const DBI_STATUS& status, int64_t rows, Text syntax) {
    if (!transaction)
        return;
    // A cancelled statement writes its status but runs no dberror. Rows count only for success, so
    // otherwise the field shows 0.
    if (status.failed() && status.db_code != DBI_CANCELLED)
        tell_failure(ctx, transaction, status, status.db_code, syntax);
    else
        write_status(ctx, transaction, status, status.succeeded() ? rows : 0);
}

void rtdb_set_status(COB_THIS* ctx, OB_OBJECT* transaction, int32_t sql_code, uint32_t message, Text syntax) {
    if (!transaction)
        return;
    // Without a message the text is empty, yet dberror still runs.
    const std::u16string text = message == RTDB_NO_MESSAGE ? u"" : rt_format_message(message, {});
    tell_failure(ctx, transaction, {0, sql_code, text}, event_code_of(message), syntax);
}

int32_t rtdb_db_callback(DBI_CONNECTION* connection, const DBI_EVENT_ARGUMENTS& arguments, DBI_EVENT event) {
    auto* ctx = static_cast<COB_THIS*>(connection->owner);
    if (!ctx)
        return 0;
    return rtdb_fire_db_event(ctx, rtdb_transaction_reverse_resolve(ctx, connection), arguments, event);
}

Text rtdb_text_field(COB_THIS* ctx, OB_OBJECT* object, uint32_t field) {
    return FnValue(ctx, ob_get_field_data(ctx, object, field)).as<FnText>();
}

void rtdb_set_text_field(COB_THIS* ctx, OB_OBJECT* object, uint32_t field, Text text) {
    if (!object)
        return;
    OB_OBJECT_LOCAL* local = ob_as_local(object);
    // A field without a cell, or a null one, goes on to change_text_field. Only writing the empty
    // text over an empty text is skipped.
    OBDATA* cell = local ? local->field(field) : ob_get_field_data(ctx, object, field);
    if (!text.empty() || !cell || !is_empty_text(*cell))
        change_text_field(ctx, object, field, cell, text);
}
