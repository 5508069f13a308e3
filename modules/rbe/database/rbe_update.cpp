// Update. No row's state changes before all have been written, so a failure loses no edit.
#include "db/db_schema.h"
#include "rbe/database/rbe_database.h"
#include "rbe/object/rbe_items.h"
#include "rbe/rbe_operations.h"
#include "shr/text/shr_texts.h"

#include <algorithm>
#include <map>
#include <ranges>

namespace rbe {
namespace {

using Outcome = Work::Outcome;

// What is to be done for one row.
struct Step {
    RowMark mark;
    RbBuffer buffer;
    Statement::Kind kind;
    bool is_done = false;
};

// A value for a new row's field. It is null where the database hasn't told it.
struct Generated {
    const Step* step;
    RbColumn field;
    Value value;
};

std::vector<Step> plan(const Rows& rows) {
    std::vector<Step> steps;
    for (int32_t row = 1; row <= rows.count(RbBuffer::Deleted); ++row)
        steps.push_back({rows.mark(row, RbBuffer::Deleted), RbBuffer::Deleted, Statement::Delete});
    for (const RbState wanted : {RbState::Modified, RbState::NewModified}) {
        for (const RbBuffer buffer : {RbBuffer::Current, RbBuffer::Filtered}) {
            for (int32_t row = 1; row <= rows.count(buffer); ++row) {
                if (rows.state(rows.slot(row, buffer)) == wanted)
                    steps.push_back({rows.mark(row, buffer), buffer,
                                     is_new(wanted) ? Statement::Insert : Statement::Update});
            }
        }
    }
    return steps;
}

// --- Keys that change --------------------------------------------------------------------------------------

using Key = std::vector<Value>;

struct KeyOrder {
    bool operator()(const Key& a, const Key& b) const {
        return std::ranges::lexicographical_compare(
            a, b, [](const Value& left, const Value& right) { return compare(left, right) < 0; });
    }
};

// Rows can move up by a number together: a row that takes another one's key is written after that one. Where
// two rows change places, one of them has to wait for another Update.
void order_by_keys(std::vector<Step>& steps, const Rows& rows, const Definition& definition) {
    const auto slot_of = [&](const Step& step) {
        return rows.slot(rows.find(step.mark, step.buffer), step.buffer);
    };
    const auto key_of = [&](const Step& step, bool retrieved) {
        Key key;
        for (const RbColumn field : definition.key)
            key.push_back(rows.column(field).value(slot_of(step), retrieved));
        return key;
    };
    std::map<Key, size_t, KeyOrder> given_up; // by which step
    for (size_t index = 0; index < steps.size(); ++index) {
        const auto has_changed = [&](RbColumn field) {
            return rows.column(field).is_changed(slot_of(steps[index]));
        };
        if (steps[index].kind == Statement::Update && std::ranges::any_of(definition.key, has_changed))
            given_up.emplace(key_of(steps[index], true), index);
    }
    if (given_up.size() < 2)
        return;

    std::vector<Step> ordered;
    std::vector<bool> is_placed(steps.size());
    for (size_t first = 0; first < steps.size(); ++first) {
        std::vector<size_t> chain; // Each takes the key of the next.
        for (size_t index = first; !is_placed[index];) {
            is_placed[index] = true;
            chain.push_back(index);
            const auto next = steps[index].kind == Statement::Update
                                  ? given_up.find(key_of(steps[index], false))
                                  : given_up.end();
            index = next == given_up.end() ? index : next->second;
        }
        for (const size_t index : chain | std::views::reverse)
            ordered.push_back(steps[index]);
    }
    steps = std::move(ordered);
}

// The order of a dictionary may pass over signs. Of a moment that was written here the column may have left
// out the fraction of its second.
bool is_same(const Value& now, Value before, bool was_written) {
    const auto *left = std::get_if<Text>(&now), *right = std::get_if<Text>(&before);
    const auto* kept = std::get_if<ShrDateTime>(&now);
    auto* written = std::get_if<ShrDateTime>(&before);
    if (was_written && kept && written && kept->microsecond == 0)
        written->microsecond = 0;
    return left && right ? *left == *right : compare(now, before) == 0;
}

// --- Writing -----------------------------------------------------------------------------------------------

class Writer {
public:
    Writer(Object& object, Work& work)
        : object_(object), definition_(object.kept_definition()), work_(work) {}

    bool write(Step& step) {
        const int32_t row = find(step);
        if (!row)
            return false;
        work_.at_row(row, step.buffer);
        const Slot slot = object_.rows().slot(row, step.buffer);
        const bool has_statement = put_together(step, slot);
        object_.rows().mark_sent(slot, Rows::Sent::Going);
        Outcome outcome = has_statement ? work_.preview(statement_) : Outcome::Skipped;
        if (outcome != Outcome::Stopped && !find(step))
            return false;
        if (outcome == Outcome::Done)
            outcome = step.kind == Statement::Insert || work_.was_replaced() ? send(step) : change(step);
        if (outcome == Outcome::Done)
            work_.note_written();
        written[step.kind] += outcome == Outcome::Done;
        step.is_done = outcome == Outcome::Done || outcome == Outcome::Skipped;
        if (find(step)) {
            object_.rows().mark_sent(slot, !step.is_done                    ? Rows::Sent::No
                                           : step.kind == Statement::Delete ? Rows::Sent::Deleted
                                                                            : Rows::Sent::Stored);
        }
        return outcome != Outcome::Stopped;
    }

    std::array<int32_t, Statement::Update + 1> written = {};
    std::vector<Generated> generated;

private:
    // 0 when the row has gone, or when a script has deleted it or taken it back. A filter may have moved it.
    int32_t find(Step& step) const {
        const Rows& rows = object_.rows();
        if (const int32_t row = rows.find(step.mark, step.buffer); row || step.kind == Statement::Delete)
            return row;
        const RbBuffer other = step.buffer == RbBuffer::Current ? RbBuffer::Filtered : RbBuffer::Current;
        const int32_t row = rows.find(step.mark, other);
        step.buffer = row ? other : step.buffer;
        return row;
    }

    // There is no statement for a row of which the database has to hear nothing.
    bool put_together(const Step& step, Slot slot) {
        const Rows& rows = object_.rows();
        next_shape_.clear();
        if (step.kind == Statement::Delete ? is_new(rows.state(slot)) : !mention_fields(step, slot))
            return false;
        if (step.kind != Statement::Insert)
            add_conditions(next_shape_, work_.connection(), *definition_, rows, slot, check_for(step, slot));
        if (step.kind != statement_.kind || next_shape_ != shape_) {
            std::swap(shape_, next_shape_);
            statement_.kind = step.kind;
            statement_.text = text(shape_);
        }
        statement_.parameters = values_for(shape_, work_.connection(), *definition_, rows, slot);
        return true;
    }

    // With a row go all of its values, and with them what others have changed.
    Check check_for(const Step& step, Slot slot) const {
        const Check check = definition_->check;
        const bool takes_all = step.kind == Statement::Delete && object_.rows().is_as_read(slot);
        return takes_all && check == Check::Changed ? Check::All : check;
    }

    // A generated field is left to the database, unless it has been given a value.
    bool mention_fields(const Step& step, Slot slot) {
        const bool is_insert = step.kind == Statement::Insert;
        for (RbColumn number = 1; definition_->has_field(number); ++number) {
            const Item& field = definition_->item(number);
            const Column& column = object_.rows().column(number);
            if (field.stored.empty() || !(is_insert || column.is_changed(slot)))
                continue;
            const bool is_generated =
                is_insert && field.generated && (column.is_null(slot) || !column.is_changed(slot));
            next_shape_.push_back({is_generated ? Mention::Generated : Mention::Written, number});
            if (is_generated)
                generated.push_back({&step, number, Value()});
        }
        return is_insert || !next_shape_.empty();
    }

    Text text(const Shape& shape) const {
        const Text table = db_quote_table(definition_->table);
        if (statement_.kind == Statement::Delete)
            return u"delete from " + table + where_clause(shape, *definition_);
        Text names, changes, markers, returned;
        for (const auto& [role, field] : shape) {
            const Text name = db_quote_name(definition_->item(field).stored);
            if (role == Mention::Generated)
                returned += (returned.empty() ? u" returning " : u", ") + name;
            if (role != Mention::Written)
                continue;
            const TextView joint = names.empty() ? u"" : u", ";
            names.append(joint).append(name);
            changes.append(joint).append(name).append(u" = ?");
            markers.append(joint).append(u"?");
        }
        if (statement_.kind == Statement::Update)
            return u"update " + table + u" set " + changes + where_clause(shape, *definition_);
        return u"insert into " + table +
               (names.empty() ? Text(u" ").append(db_empty_row(work_.connection()))
                              : u" (" + names + u") values (" + markers + u")") +
               (db_can_return(work_.connection()) ? returned : u"");
    }

    // An INSERT, or a script's own statement, which may change as many rows as it likes.
    Outcome send(const Step& step) {
        if (const Outcome outcome = work_.run(statement_); outcome != Outcome::Done)
            return outcome;
        DBI_CONNECTION* connection = work_.connection();
        if (step.kind != Statement::Insert)
            return shr_dbi_row_count(connection) == 0 ? work_.fail(shr_text(ShrText::RowChanged))
                                                      : Outcome::Done;
        const size_t count = std::ranges::count(shape_, Mention::Generated, &Mention::role);
        if (count == 0 || shr_dbi_column_count(connection) != count)
            return Outcome::Done;
        const std::span<Generated> wanted = std::span(generated).last(count);
        DBI_COLUMNS items;
        for (const Generated& each : wanted)
            items.push_back(item_for(definition_->item(each.field)));
        if (!work_.fetch(items))
            return connection->status.failed() ? work_.fail(connection->status) : Outcome::Done;
        for (size_t index = 0; index < count; ++index)
            wanted[index].value = std::move(items[index].value);
        shr_dbi_end_statement(connection);
        return Outcome::Done;
    }

    // Some values aren't found again by a condition, as a date that another program has written in its own
    // form, or can't be asked for, as JSON on a server. Then the row is read, and known by its key.
    Outcome change(const Step& step) {
        DBI_CONNECTION* connection = work_.connection();
        const bool has_checks =
            std::ranges::any_of(shape_, [&](const Mention& mention) { return is_check(mention); });
        bool has_run = work_.ask(statement_.text, std::move(statement_.parameters));
        if (has_checks &&
            (has_run ? shr_dbi_row_count(connection) == 0 : db_has_refused_statement(connection->status))) {
            const DBI_STATUS refusal = connection->status;
            const std::optional<bool> reads_the_same = compare_with_database(step);
            // Who holds the row, or a lost connection, says nothing of a change.
            if (!reads_the_same && !db_has_refused_statement(connection->status))
                return work_.fail(connection->status);
            if (!has_run && !reads_the_same)
                return work_.fail(refusal);
            if (!reads_the_same.value_or(false))
                return work_.fail(shr_text(ShrText::RowChanged));
            Shape by_key = shape_;
            std::erase_if(by_key, [&](const Mention& mention) { return is_check(mention); });
            has_run = work_.ask(text(by_key),
                                values_for(by_key, connection, *definition_, object_.rows(), slot_of(step)));
        }
        if (!has_run)
            return work_.fail(connection->status);
        const int64_t count = shr_dbi_row_count(connection);
        return count == 0  ? work_.fail(shr_text(ShrText::RowChanged))
               : count > 1 ? work_.fail(shr_text(ShrText::KeyNotUnique))
                           : Outcome::Done;
    }

    // Are the checked values still those that were retrieved? There is no answer when the row can't be read,
    // and the connection's status tells why. A value that no longer fits its field has changed.
    std::optional<bool> compare_with_database(const Step& step) {
        const Slot slot = slot_of(step);
        StoredRow stored(work_.connection(), *definition_, object_.rows(), slot);
        stored.select.text += db_locking_clause(work_.connection());
        if (!work_.ask(stored.select.text, std::move(stored.select.parameters)))
            return std::nullopt;
        if (!work_.fetch(stored.items)) {
            const DBI_STATUS& status = work_.connection()->status;
            return status.failed() && status.db_code != DBI_OWN_ERROR ? std::nullopt : std::optional(false);
        }
        shr_dbi_end_statement(work_.connection());
        return std::ranges::all_of(shape_, [&](const Mention& mention) {
            if (!is_check(mention))
                return true;
            const Column& column = object_.rows().column(mention.field);
            const size_t place = std::ranges::find(stored.fields, mention.field) - stored.fields.begin();
            const std::optional<Value> now = convert(stored.items[place].value, column.type, column.places);
            return now && is_same(*now, column.value(slot, true), !object_.rows().is_as_read(slot));
        });
    }

    bool is_check(const Mention& mention) const {
        return mention.role >= Mention::WasNull && !std::ranges::count(definition_->key, mention.field);
    }

    Slot slot_of(const Step& step) const {
        return object_.rows().slot(object_.rows().find(step.mark, step.buffer), step.buffer);
    }

    Object& object_;
    const DefinitionPtr definition_;
    Work& work_;
    Statement statement_ = {Statement::Select, {}}; // It is none yet.
    Shape shape_, next_shape_;                      // The first is the statement's.
};

// The rows know what was sent only if all of it was.
struct Sending {
    explicit Sending(Object& object) : rows(object.kept_rows()) {
        rows->begin_sending();
        object.database().is_writing = true;
    }
    ~Sending() {
        if (!is_complete)
            rows->forget_sent();
    }
    Sending(const Sending&) = delete;
    Sending& operator=(const Sending&) = delete;

    const std::shared_ptr<Rows> rows;
    bool is_complete = false;
};

// Scripts may have moved the rows to any buffer.
void take_generated(Rows& rows, std::span<const Generated> generated) {
    for (const auto& [step, field, value] : generated) {
        for (const RbBuffer buffer : BUFFERS) {
            if (const int32_t row = step->is_done ? rows.find(step->mark, buffer) : 0) {
                rows.load_item(rows.slot(row, buffer), field, value, value, false);
                break;
            }
        }
    }
}

} // namespace

int32_t op::update(Object& object, bool no_accept, bool keep_states) {
    constexpr int32_t STOP = 1;
    if (object.database().is_busy || object.rows_are_written() || (!no_accept && !accept_edit(object)) ||
        !object.can_go_on())
        return RB_FAILED;
    Work work(object, Work::Update);
    if (object.definition().table.empty()) {
        work.fail(shr_text(ShrText::NoTable));
        return RB_FAILED;
    }
    if (!work.connect() || object.notify(RbEvent::UpdateStart) == STOP || !work.can_go_on())
        return RB_FAILED;

    std::vector<Step> steps = plan(object.rows());
    order_by_keys(steps, object.rows(), object.definition());
    Sending sending(object);
    Writer writer(object, work);
    if (!std::ranges::all_of(steps, [&](Step& step) { return writer.write(step); }) || !work.commit())
        return RB_FAILED;
    Rows& rows = *sending.rows;
    take_generated(rows, writer.generated);
    if (!keep_states)
        rows.settle_sent();
    sending.is_complete = true;
    object.database().is_writing = false;
    rows.tell({RowChange::Values, 1, rows.count()});
    work.at_row(0, RbBuffer::Current);

    const int32_t inserted = writer.written[Statement::Insert], updated = writer.written[Statement::Update];
    const int32_t deleted = writer.written[Statement::Delete];
    object.notify(RbEvent::UpdateEnd, {inserted, updated, deleted});
    object.say(shr_text(ShrText::RowsWritten, {number_text(inserted + updated + deleted)}));
    return 1;
}

} // namespace rbe
