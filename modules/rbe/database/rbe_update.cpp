// Update. No row's state changes before all have been written, so a failure loses no edit.
#include "db/db_schema.h"
#include "rbe/database/rbe_database.h"
#include "rbe/object/rbe_items.h"
#include "rbe/rbe_operations.h"
#include "shr/text/shr_texts.h"

#include <algorithm>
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

class Writer {
public:
    Writer(Object& object, Work& work)
        : object_(object), definition_(object.kept_definition()), work_(work) {}

    bool write(Step& step) {
        const int32_t row = object_.rows().find(step.mark, step.buffer);
        if (!row)
            return false;
        work_.at_row(row, step.buffer);
        const bool has_statement = put_together(step, object_.rows().slot(row, step.buffer));
        Outcome outcome = has_statement ? work_.preview(statement_) : Outcome::Skipped;
        if (outcome != Outcome::Stopped && !object_.rows().find(step.mark, step.buffer))
            return false;
        if (outcome == Outcome::Done)
            outcome = work_.run(statement_);
        if (outcome == Outcome::Done)
            outcome = take_result(step);
        written[step.kind] += outcome == Outcome::Done;
        step.is_done = outcome == Outcome::Done || outcome == Outcome::Skipped;
        return outcome != Outcome::Stopped;
    }

    std::array<int32_t, Statement::Update + 1> written = {};
    std::vector<Generated> generated;

private:
    // There is no statement for a row of which the database has to hear nothing.
    bool put_together(const Step& step, Slot slot) {
        const Rows& rows = object_.rows();
        next_shape_.clear();
        if (step.kind == Statement::Delete ? is_new(rows.state(slot)) : !mention_fields(step, slot))
            return false;
        if (step.kind != Statement::Insert)
            add_conditions(next_shape_, work_.connection(), *definition_, rows, slot, definition_->check);
        if (step.kind != statement_.kind || next_shape_ != shape_) {
            std::swap(shape_, next_shape_);
            statement_.kind = step.kind;
            statement_.text = text();
        }
        statement_.parameters = values_for(shape_, work_.connection(), *definition_, rows, slot);
        return true;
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

    Text text() const {
        const Text table = db_quote_table(definition_->table);
        if (statement_.kind == Statement::Delete)
            return u"delete from " + table + where_clause(shape_, *definition_);
        Text names, changes, markers, returned;
        for (const auto& [role, field] : shape_) {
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
            return u"update " + table + u" set " + changes + where_clause(shape_, *definition_);
        return u"insert into " + table +
               (names.empty() ? u" default values" : u" (" + names + u") values (" + markers + u")") +
               (db_can_return(work_.connection()) ? returned : u"");
    }

    Outcome take_result(const Step& step) {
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
            items.push_back({database_type(definition_->item(each.field).type), {}});
        if (!work_.fetch(items))
            return connection->status.failed() ? work_.fail(connection->status) : Outcome::Done;
        for (size_t index = 0; index < count; ++index)
            wanted[index].value = std::move(items[index].value);
        shr_dbi_end_statement(connection);
        return Outcome::Done;
    }

    Object& object_;
    const DefinitionPtr definition_;
    Work& work_;
    Statement statement_ = {Statement::Select, {}}; // It is none yet.
    Shape shape_, next_shape_;                      // The first is the statement's.
};

// From the end, so that the deleted rows still stand where they stood.
void finish(Rows& rows, std::span<const Step> steps, std::span<const Generated> generated, bool keep_states) {
    for (const auto& [step, field, value] : generated) {
        if (const int32_t row = step->is_done ? rows.find(step->mark, step->buffer) : 0)
            rows.load_item(rows.slot(row, step->buffer), field, value, value, false);
    }
    for (const Step& step : steps | std::views::reverse) {
        const int32_t row = step.is_done ? rows.find(step.mark, step.buffer) : 0;
        if (!row)
            continue;
        const Slot slot = rows.slot(row, step.buffer);
        if (!keep_states && step.kind == Statement::Delete)
            rows.drop(rows.take(row, row, step.buffer));
        else if (!keep_states)
            rows.settle(slot);
    }
    rows.tell({RowChange::Values, 1, rows.count()});
}

} // namespace

int32_t op::update(Object& object, bool no_accept, bool keep_states) {
    constexpr int32_t STOP = 1;
    if (object.database().is_busy || (!no_accept && !accept_edit(object)) || !object.can_go_on())
        return RB_FAILED;
    Work work(object, Work::Update);
    if (object.definition().table.empty()) {
        work.fail(shr_text(ShrText::NoTable));
        return RB_FAILED;
    }
    if (!work.connect() || object.notify(RbEvent::UpdateStart) == STOP || !work.can_go_on())
        return RB_FAILED;

    std::vector<Step> steps = plan(object.rows());
    Writer writer(object, work);
    if (!std::ranges::all_of(steps, [&](Step& step) { return writer.write(step); }) || !work.commit())
        return RB_FAILED;
    finish(object.rows(), steps, writer.generated, keep_states);
    work.at_row(0, RbBuffer::Current);

    const int32_t inserted = writer.written[Statement::Insert], updated = writer.written[Statement::Update];
    const int32_t deleted = writer.written[Statement::Delete];
    object.notify(RbEvent::UpdateEnd, {inserted, updated, deleted});
    object.say(shr_text(ShrText::RowsWritten, {number_text(inserted + updated + deleted)}));
    return 1;
}

} // namespace rbe
