// A pipe's life, its runs and its repairs.
//
// A script may run in every notification and in whatever touches the bad rows. It may cancel, disconnect or
// close the pipe. So a run asks for a `reason_to_stop` after each row, and owns the connections of its
// statements.
#include "db/db_schema.h"
#include "db/db_sqltext.h"
#include "dpl/dpl_bad_rows.h"
#include "kx_log.h"
#include "rowboard/fnrowboard.h"
#include "shr/text/shr_text.h"
#include "shr/text/shr_texts.h"

#include <algorithm>

namespace dpl {
namespace {

using Kind = DP_NOTIFICATION::Kind;

constexpr int32_t USUAL_BLOCK = 100; // Progress is told so often where nothing is committed on the way.

// The entries cast a `DP_PIPE` down to this type, so they can take no pointer but one from
// `DP_RTCreatePipe`. Two fields settle who deletes it: an idle pipe goes when it is closed, and a
// busy one when `while_busy` finds that `notify` is gone.
struct Pipe : DP_PIPE {
    Pipe(COB_THIS* context, DP_NOTIFY entry) : ctx(context), notify(entry) {}

    COB_THIS* const ctx;
    DP_NOTIFY notify; // A closed pipe has none.
    bool is_busy = false;
    // It is cleared when a run or repair begins, so cancelling an idle pipe doesn't touch the next
    // run.
    bool is_cancelled = false;

    // What stays from a run for its repairs:
    Definition definition;
    // A repair builds its insert from these without asking the source again. `find_blobs` corrects
    // their types while the rows are copied.
    DBI_DESCRIPTIONS columns;
    BadRows bad_rows;
};

// Gives a text for each item, parted by commas.
Text listed(const auto& items, const auto& text_of) {
    Text list;
    for (const auto& item : items)
        list.append(list.empty() ? u"" : u", ").append(text_of(item));
    return list;
}

Text name_of(const DBI_DESCRIPTION& column) {
    return db_quote_name(column.name);
}

// One Start or Repair. It ends the destination's transaction if it has changed anything there: by a commit,
// unless a database or a script has failed.
class Run {
public:
    explicit Run(Pipe& pipe) : pipe_(pipe), writer_(shr_dbi_open_statement(pipe.destination.connection)) {}

    DP_RESULT copy(const Definition& wanted, const Statement& query) {
        pipe_.definition = wanted;
        // The field is emptied before the old rows are cleared, as clearing may run scripts. The
        // first bad row of this run then finds no object and makes a new one.
        std::exchange(pipe_.bad_rows, {}).clear();
        tell({Kind::Start});
        return finish(copy_rows(query));
    }

    DP_RESULT repair() {
        tell({Kind::Start});
        return finish(repair_rows());
    }

private:
    const Definition& definition() const { return pipe_.definition; }
    Text table() const { return db_quote_table(definition().table); }

    // --- Copying -------------------------------------------------------------------------------------------

    DP_RESULT copy_rows(const Statement& query) {
        // The script of `Start` may have disconnected or closed the pipe, so this is asked before
        // the source is used.
        if (const DP_RESULT stop = reason_to_stop())
            return stop;
        const DbiConnectionPtr reader = shr_dbi_open_statement(pipe_.source.connection);
        shr_dbi_describe(reader.get(), query_with_nulls(definition()));
        if (reader->status.failed())
            return report(DP_SOURCE_FAILED, reader->status);
        pipe_.columns = reader->description;
        // This has to be settled before `prepare_table`, which may drop the target.
        if (pipe_.columns.empty() || reads_its_target(*reader))
            return DP_BAD_DEFINITION;
        if (!prepare_table())
            return report(DP_DESTINATION_FAILED, writer_->status);

        // The result is not looked at here because the reader's status carries it: a failure skips
        // the loop and is reported below it. The end of the rows is a status that has neither
        // succeeded nor failed, and gives DP_DONE.
        execute(*reader, query);
        while (reader->status.succeeded()) {
            // `prepare_insert` has made one item for each column. They are bound anew for each
            // fetch, with the types that `find_blobs` may have changed on the row before.
            shr_dbi_bind_columns(reader.get(), row_);
            shr_dbi_fetch_next(reader.get());
            find_blobs();
            if (const DP_RESULT stop = reader->status.succeeded() ? copy_row() : DP_DONE)
                return stop;
        }
        return reader->status.failed() ? report(DP_SOURCE_FAILED, reader->status) : DP_DONE;
    }

    // What SQLite computes is taken for a text until a value shows that it is a blob.
    void find_blobs() {
        for (size_t i = 0; i < row_.size(); ++i) {
            // Both types change: the item's for the insert that follows, and the column's for a
            // repair, where `BadRows::read` turns the hexadecimal digits back into bytes only if
            // the type is DBI_BLOB.
            if (std::holds_alternative<DbBlob>(row_[i].value))
                row_[i].type = pipe_.columns[i].type = DBI_BLOB;
        }
    }

    // It would drop what it is to read, or never come to the end of it.
    bool reads_its_target(const DBI_CONNECTION& reader) const {
        const std::vector<DbToken> query = db_scan(definition().query);
        // The same name on another link is another table, so names count only where both ends
        // share one. A column may name its table otherwise than the target does, so the name is
        // also looked up in the query's tokens.
        return reader.link == writer_->link &&
               std::ranges::any_of(pipe_.columns, [&](const DBI_DESCRIPTION& column) {
                   return shr_names_equal(column.table, definition().table) ||
                          shr_names_equal(db_table_in(query, column.table).value_or(u""), definition().table);
               });
    }

    DP_RESULT copy_row() {
        if (write_row())
            return after_row();
        if (!is_the_rows_fault())
            return report(DP_DESTINATION_FAILED, writer_->status);
        // The object is made at the first bad row, so a run without errors has none. The bridge is
        // told of it before a row goes in.
        if (!pipe_.bad_rows.object()) {
            pipe_.bad_rows = BadRows(pipe_.ctx, pipe_.source.connection, definition().query);
            if (!pipe_.bad_rows.object() ||
                !tell({.kind = Kind::ErrorObject, .error_object = pipe_.bad_rows.object()}))
                return DP_FAILED;
        }
        if (!pipe_.bad_rows.add(row_, writer_->status.text))
            return DP_FAILED;
        const DP_RESULT stop = after_row();
        // A reason to stop comes before the limit. With the usual 100, a hundred bad rows are
        // borne and the 101st ends the run; `finish` still commits what was written.
        return !stop && counts_.in_error > definition().most_errors ? DP_TOO_MANY_ERRORS : stop;
    }

    // --- Repairing -----------------------------------------------------------------------------------------

    DP_RESULT repair_rows() {
        // The ids are fixed before the loop. Accepting the edit may run scripts, so the reason to
        // stop is asked after it.
        const std::optional<std::vector<int32_t>> ids = pipe_.bad_rows.ids();
        if (const DP_RESULT stop = ids ? reason_to_stop() : DP_FAILED)
            return stop;
        if (!prepare_insert())
            return report(DP_DESTINATION_FAILED, writer_->status);
        for (const int32_t id : *ids) {
            if (!pipe_.bad_rows.read(id, row_)) {
                // `write_row` does the counting for the other rows, but is not reached when the
                // values can't be read.
                ++counts_.read;
                ++counts_.in_error;
                pipe_.bad_rows.set_error(id, shr_text(ShrText::ValueUnfit));
            } else if (write_row()) {
                // The bad row is not removed yet, since a rollback would lose its written copy.
                // `end_transaction` removes it after the commit.
                repaired_.push_back(id);
            } else if (is_the_rows_fault()) {
                pipe_.bad_rows.set_error(id, writer_->status.text);
            } else {
                return report(DP_DESTINATION_FAILED, writer_->status);
            }
            if (const DP_RESULT stop = after_row())
                return stop;
        }
        return DP_DONE;
    }

    // --- The destination -----------------------------------------------------------------------------------

    static bool execute(DBI_CONNECTION& connection, Statement statement) {
        shr_dbi_prepare_with(&connection, statement.text, std::move(statement.parameters));
        if (!connection.status.failed())
            shr_dbi_dispatch(&connection, DBI_RUN);
        return !connection.status.failed();
    }

    bool change(Statement statement) {
        // The flag falls back to false at the end of each transaction, so the first change after a
        // commit begins the next one. As long as no change has succeeded, each try begins again.
        if (!has_changed_)
            shr_dbi_begin_transaction(writer_.get());
        has_begun_ = true;
        const bool done = execute(*writer_, std::move(statement));
        // The count is noted once, after the first change that succeeds, as the mark that
        // `was_taken_back` compares with.
        if (done && !std::exchange(has_changed_, true))
            rollbacks_ = shr_dbi_rollback_count(writer_.get());
        return done;
    }

    // Before a change there is nothing to lose, so a rollback doesn't matter. If the count was 2
    // at the first change and is 3 now, rows that were counted as written are gone.
    bool was_taken_back() const {
        return has_changed_ && rollbacks_ != shr_dbi_rollback_count(writer_.get());
    }

    bool prepare_table() {
        const std::vector<Text>& key = definition().key;
        Text parts = listed(pipe_.columns, [&](const DBI_DESCRIPTION& column) {
            // A key column asks for its type with the number of key columns, the others with 0. A
            // scale of 0 is passed on as no scale.
            const bool is_key = std::ranges::any_of(
                key, [&](const Text& name) { return shr_names_equal(name, column.name); });
            return name_of(column) + u' ' +
                   db_column_type(writer_.get(), column.type,
                                  column.scale.value_or(0) ? column.scale : std::nullopt,
                                  is_key ? key.size() : 0);
        });
        if (!key.empty())
            parts += u", primary key (" + listed(key, db_quote_name) + u')';
        // Replace drops, creates and prepares; Create leaves out the drop; Append only prepares.
        // The first step that fails ends the chain, and the writer's status tells why.
        return (definition().mode != Mode::Replace || change({u"drop table if exists " + table(), {}})) &&
               (definition().mode == Mode::Append ||
                change({u"create table " + table() + u" (" + parts + u')', {}})) &&
               prepare_insert();
    }

    // A table or a column that is missing is found here, and not taken for the fault of each row.
    bool prepare_insert() {
        const Text names = listed(pipe_.columns, name_of);
        insert_ = u"insert into " + table() + u" (" + names + u") values (" +
                  listed(pipe_.columns, [](const DBI_DESCRIPTION&) { return u"?"; }) + u')';
        // The items are appended, so this may run only once for a `Run`; a second call would
        // double the row.
        for (const DBI_DESCRIPTION& column : pipe_.columns)
            row_.push_back({.type = column.type, .value = {}, .exact = true});
        // The prefix makes every name a column. SQLite takes an unknown name in double quotes for
        // a text when it stands alone, and a missing column would then go unnoticed.
        const Text qualified =
            listed(pipe_.columns, [](const DBI_DESCRIPTION& column) { return u"t." + name_of(column); });
        shr_dbi_describe(writer_.get(), u"select " + qualified + u" from " + table() + u" t");
        // The select lists the columns in the source's order, so `target_[i]` describes the place
        // of `row_[i]`.
        target_ = writer_->description;
        return !writer_->status.failed();
    }

    // SQLite would round a larger number without a word.
    static bool has_room(const DBI_DESCRIPTION& column, const DbValue& value) {
        const auto* decimal = std::get_if<ShrDecimal>(&value);
        if (!decimal || !column.keeps_doubles || !column.scale)
            return true;
        // What counts is the number after rounding to the column's scale: with a scale of 2,
        // 12.346 is tested as 12.35. The row itself keeps its value.
        ShrDecimal stored = *decimal;
        shr_dec_round(&stored, *column.scale);
        return db_fits_double(stored);
    }

    bool insert_row() {
        for (size_t i = 0; i < target_.size(); ++i) {
            if (!has_room(target_[i], row_[i].value)) {
                // The row is refused here without asking the database. The status is filled as if
                // it had been, so that the callers treat it like any other refused insert.
                writer_->status = {DBI_OWN_ERROR, DBI_FAILED, shr_text(ShrText::ValueUnfit)};
                return false;
            }
        }
        Statement insert = {insert_, {}};
        // The values are copied, as a refused row is still needed for the bad rows.
        for (const DBI_COLUMN& item : row_)
            insert.parameters.push_back(parameter_of(item.value, item.type));
        return change(std::move(insert));
    }

    bool write_row() {
        const bool written = insert_row();
        ++counts_.read;
        ++(written ? counts_.written : counts_.in_error);
        return written;
    }

    // A row is blamed only if the error is not one that would meet every row, the connection is
    // still usable and the earlier changes still stand. Otherwise the run ends, since going on
    // would mark good rows as bad.
    bool is_the_rows_fault() const {
        return !db_refuses_all(writer_.get()) && shr_dbi_dispatch(writer_.get(), DBI_ASK_USABLE) &&
               !was_taken_back();
    }

    // A script's connection without AutoCommit is always inside a transaction.
    bool end_transaction(bool keeps) {
        // With AutoCommit the transaction is the run's own and must be ended even if its one
        // change failed. Without it the transaction is the script's, and is left alone until the
        // run has changed something.
        const bool has_own = pipe_.destination.autocommit ? has_begun_ : has_changed_;
        const std::vector<int32_t> repaired = std::exchange(repaired_, {});
        has_begun_ = has_changed_ = false;
        // Nothing to end counts as success, so a block of refused rows doesn't stop the run.
        if (!has_own)
            return true;
        bool kept = false;
        // A script may have disconnected. Then nothing is sent to the database, and the changes
        // count as not kept.
        if (pipe_.destination.connection) {
            // The writer's own statement is ended before the commit, so a second one on the same
            // connection has to carry it out.
            const DbiConnectionPtr ender = shr_dbi_open_statement(writer_.get());
            shr_dbi_end_statement(writer_.get());
            if (keeps)
                shr_dbi_commit(ender.get());
            // It is copied before the rollback, which could otherwise hide why the commit failed.
            writer_->status = ender->status;
            kept = keeps && !ender->status.failed();
            if (!kept)
                shr_dbi_rollback(ender.get());
            if (!pipe_.destination.autocommit)
                shr_dbi_begin_transaction(ender.get());
        }
        // After a rollback the count returns to the last commit. With blocks of 100 and a failure
        // after 250 written rows, 200 remain; without blocks, 0.
        committed_ = counts_.written = kept ? counts_.written : committed_;
        for (const int32_t id : kept ? repaired : std::vector<int32_t>())
            pipe_.bad_rows.remove(id);
        return kept;
    }

    // --- Notifications -------------------------------------------------------------------------------------

    bool tell(const DP_NOTIFICATION& notification) {
        // `notify` is tested again after the call because the script may have closed the pipe, and
        // a yes from it is then worth nothing. The pipe itself is still there, being busy.
        return pipe_.notify && pipe_.notify(notification, pipe_.context) && pipe_.notify;
    }

    void tell_progress() {
        // Nothing has been told at first, so the first call tells even counts of 0. Later calls
        // are silent unless the counts have changed, and `finish` doesn't repeat the last
        // progress.
        if (std::exchange(told_, counts_) != counts_)
            tell({Kind::Progress, counts_});
    }

    DP_RESULT report(DP_RESULT side, const DBI_STATUS& status) {
        tell({.kind = Kind::DatabaseError, .side = side, .status = status});
        return side;
    }

    DP_RESULT reason_to_stop() {
        // A failure goes before a cancellation because `finish` commits after DP_CANCELLED and
        // rolls back after DP_FAILED.
        if (!tell({Kind::Question}) || was_taken_back())
            return DP_FAILED;
        return pipe_.is_cancelled ? DP_CANCELLED : DP_DONE;
    }

    DP_RESULT after_row() {
        if (const DP_RESULT stop = reason_to_stop();
            stop || counts_.read % definition().block.value_or(USUAL_BLOCK) != 0)
            return stop;
        if (definition().block && !end_transaction(true))
            return report(DP_DESTINATION_FAILED, writer_->status);
        tell_progress();
        // Removing repaired rows and telling the progress may both have run scripts since the last
        // question.
        return reason_to_stop();
    }

    DP_RESULT finish(DP_RESULT result) {
        // A cancelled run and one with too many errors keep their rows. If that commit fails, the
        // result becomes DP_DESTINATION_FAILED; after a rollback the earlier result stands.
        const bool keeps = result == DP_DONE || result == DP_CANCELLED || result == DP_TOO_MANY_ERRORS;
        if (!end_transaction(keeps) && keeps)
            result = report(DP_DESTINATION_FAILED, writer_->status);
        tell_progress();
        tell({Kind::End});
        return result;
    }

    Pipe& pipe_;
    const DbiConnectionPtr writer_;
    Text insert_;
    DBI_COLUMNS row_;
    DBI_DESCRIPTIONS target_; // the destination's columns for them
    DP_COUNTS counts_;
    std::optional<DP_COUNTS> told_;
    int32_t committed_ = 0;
    std::vector<int32_t> repaired_; // the bad rows that are written, and go when that is committed
    bool has_begun_ = false, has_changed_ = false;
    uint32_t rollbacks_ = 0; // So many there had been when it first changed something.
};

// No exception leaves the module.
int32_t while_busy(DP_PIPE* given, const auto& work) {
    auto* pipe = static_cast<Pipe*>(given);
    // A script that starts the same pipe from a notification is turned away here, and the flag
    // stays set for the run outside.
    if (std::exchange(pipe->is_busy, true))
        return DP_FAILED;
    pipe->is_cancelled = false;
    DP_RESULT result = DP_FAILED;
    try {
        result = work(*pipe);
    } catch (const Mistake& mistake) {
        kx_log(pipe->ctx, OB_LOG_ERRORS, u"Pipeline definition: %s", mistake.told().c_str());
        result = DP_BAD_DEFINITION;
    } catch (const std::bad_alloc&) {
    }
    pipe->is_busy = false;
    // The pipe was closed during the work, and deleting it was left to this place. The `Run` is
    // gone by now, and with it the last reference to the pipe.
    if (!pipe->notify)
        delete pipe;
    return result;
}

} // namespace
} // namespace dpl

void DP_RTRBRegister(uintptr_t) {
    FN_RowboardEngineLoad();
}

DP_PIPE* DP_RTCreatePipe(COB_THIS* ctx, DP_NOTIFY notify) {
    return new (std::nothrow) dpl::Pipe(ctx, notify);
}

int32_t DP_RTRunPipe(DP_PIPE* given, const char16_t* definition) {
    return dpl::while_busy(given, [&](dpl::Pipe& pipe) {
        // Text and arguments are judged before a `Run` exists, so a mistake in them reaches no
        // database and sends no `Start` or `End`.
        const dpl::Definition wanted = dpl::read_definition(definition);
        const auto query = dpl::bound_query(wanted, pipe.arguments ? *pipe.arguments : RbArguments());
        return query ? dpl::Run(pipe).copy(wanted, *query) : DP_BAD_ARGUMENTS;
    });
}

int32_t DP_RTRepairPipe(DP_PIPE* given, DBI_CONNECTION* destination, bool autocommit) {
    return dpl::while_busy(given, [&](dpl::Pipe& pipe) {
        // A repair may go to another connection than the run did. It needs no source, as the
        // columns and the bad rows are kept in the pipe.
        pipe.destination = {destination, autocommit};
        return pipe.bad_rows.object() ? dpl::Run(pipe).repair() : DP_FAILED;
    });
}

int32_t DP_RTCancelPipe(DP_PIPE* given) {
    auto* pipe = static_cast<dpl::Pipe*>(given);
    // This only leaves a mark, which the run finds when it next asks for a reason to stop.
    pipe->is_cancelled = true;
    return pipe->is_busy ? DP_DONE : DP_FAILED;
}

int32_t DP_RTClosePipe(DP_PIPE* given) {
    auto* pipe = static_cast<dpl::Pipe*>(given);
    // Both are taken out of the pipe before the call, so that nothing can be told after `Closed`.
    // A pipe can be closed only once, for no handler is left to call.
    std::exchange(pipe->notify, nullptr)({DP_NOTIFICATION::Closed}, std::exchange(pipe->context, nullptr));
    if (!pipe->is_busy)
        delete pipe;
    return DP_DONE;
}
