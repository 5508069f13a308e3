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
    Statement::Kind kind;
    RbBuffer buffer;
    RowMark mark;
    std::vector<std::pair<RbColumn, Value>> generated = {};
    bool is_done = false;
};

std::vector<Step> plan(const Rows& rows) {
    std::vector<Step> steps;
    for (int32_t row = 1; row <= rows.count(RbBuffer::Deleted); ++row)
        steps.push_back({Statement::Delete, RbBuffer::Deleted, rows.mark(row, RbBuffer::Deleted)});
    for (const RbState wanted : {RbState::Modified, RbState::NewModified}) {
        for (const RbBuffer buffer : {RbBuffer::Current, RbBuffer::Filtered}) {
            for (int32_t row = 1; row <= rows.count(buffer); ++row) {
                if (rows.state(rows.slot(row, buffer)) == wanted)
                    steps.push_back({is_new(wanted) ? Statement::Insert : Statement::Update, buffer,
                                     rows.mark(row, buffer)});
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
        std::optional<Statement> statement = statement_for(step, object_.rows().slot(row, step.buffer));
        Outcome outcome = statement ? work_.preview(*statement) : Outcome::Skipped;
        if (outcome != Outcome::Stopped && !object_.rows().find(step.mark, step.buffer))
            return false;
        if (outcome == Outcome::Done)
            outcome = work_.run(std::move(*statement));
        if (outcome == Outcome::Done)
            outcome = take_result(step);
        written[step.kind] += outcome == Outcome::Done;
        step.is_done = outcome == Outcome::Done || outcome == Outcome::Skipped;
        return outcome != Outcome::Stopped;
    }

    std::array<int32_t, Statement::Update + 1> written = {};

private:
    // There is none for a row of which the database has to hear nothing.
    std::optional<Statement> statement_for(Step& step, Slot slot) const {
        const Text table = db_quote_table(definition_->table);
        if (step.kind == Statement::Insert)
            return insert(step, slot, table);
        if (step.kind == Statement::Update)
            return update(slot, table);
        if (is_new(object_.rows().state(slot)))
            return std::nullopt;
        Statement statement = {Statement::Delete, u"delete from " + table};
        add_where(statement, work_.connection(), *definition_, object_.rows(), slot, definition_->check);
        return statement;
    }

    std::optional<Statement> update(Slot slot, const Text& table) const {
        Statement statement = {Statement::Update, u"update " + table + u" set "};
        for (RbColumn number = 1; definition_->has_field(number); ++number) {
            const Item& field = definition_->item(number);
            const Column& column = object_.rows().column(number);
            if (field.stored.empty() || !column.is_changed(slot))
                continue;
            statement.text +=
                (statement.parameters.empty() ? u"" : u", ") + db_quote_name(field.stored) + u" = ";
            statement.add(column.value(slot), field.type, field.is_boolean);
        }
        if (statement.parameters.empty())
            return std::nullopt;
        add_where(statement, work_.connection(), *definition_, object_.rows(), slot, definition_->check);
        return statement;
    }

    // A generated field is left to the database, unless it has been given a value.
    Statement insert(Step& step, Slot slot, const Text& table) const {
        Statement statement = {Statement::Insert, {}};
        Text names, returned;
        for (RbColumn number = 1; definition_->has_field(number); ++number) {
            const Item& field = definition_->item(number);
            const Column& column = object_.rows().column(number);
            if (field.stored.empty())
                continue;
            if (field.generated && (column.is_null(slot) || !column.is_changed(slot))) {
                returned += (returned.empty() ? u" returning " : u", ") + db_quote_name(field.stored);
                step.generated.emplace_back(number, Value());
                continue;
            }
            statement.text += names.empty() ? u"" : u", ";
            statement.add(column.value(slot), field.type, field.is_boolean);
            names += (names.empty() ? u"" : u", ") + db_quote_name(field.stored);
        }
        statement.text =
            u"insert into " + table +
            (names.empty() ? u" default values" : u" (" + names + u") values (" + statement.text + u")") +
            (db_can_return(work_.connection()) ? returned : u"");
        return statement;
    }

    Outcome take_result(Step& step) {
        DBI_CONNECTION* connection = work_.connection();
        if (step.kind != Statement::Insert)
            return shr_dbi_row_count(connection) == 0 ? work_.fail(shr_text(ShrText::RowChanged))
                                                      : Outcome::Done;
        if (step.generated.empty() || shr_dbi_column_count(connection) != step.generated.size())
            return Outcome::Done;
        DBI_COLUMNS items;
        for (const auto& [number, value] : step.generated)
            items.push_back({database_type(definition_->item(number).type), {}});
        if (!work_.fetch(items))
            return connection->status.failed() ? work_.fail(connection->status) : Outcome::Done;
        for (size_t index = 0; index < items.size(); ++index)
            step.generated[index].second = std::move(items[index].value);
        shr_dbi_end_statement(connection);
        return Outcome::Done;
    }

    Object& object_;
    const DefinitionPtr definition_;
    Work& work_;
};

// From the end, so that the deleted rows still stand where they stood.
void finish(Rows& rows, std::span<const Step> steps, bool keep_states) {
    for (const Step& step : steps | std::views::reverse) {
        const int32_t row = step.is_done ? rows.find(step.mark, step.buffer) : 0;
        if (!row)
            continue;
        const Slot slot = rows.slot(row, step.buffer);
        for (const auto& [number, value] : step.generated)
            rows.load_item(slot, number, value, value, false);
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
    finish(object.rows(), steps, keep_states);
    work.at_row(0, RbBuffer::Current);

    const int32_t inserted = writer.written[Statement::Insert], updated = writer.written[Statement::Update];
    const int32_t deleted = writer.written[Statement::Delete];
    object.notify(RbEvent::UpdateEnd, {inserted, updated, deleted});
    object.say(shr_text(ShrText::RowsWritten, {number_text(inserted + updated + deleted)}));
    return 1;
}

} // namespace rbe
