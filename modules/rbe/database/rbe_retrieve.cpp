// Retrieve and ReselectRow.
#include "db/db_schema.h"
#include "db/db_sqltext.h"
#include "rbe/database/rbe_database.h"
#include "rbe/object/rbe_arrange.h"
#include "rbe/rbe_operations.h"
#include "shr/text/shr_names.h"
#include "shr/text/shr_texts.h"

#include <algorithm>
#include <cmath>

namespace rbe {
namespace {

using Outcome = Work::Outcome;

// --- Arguments ---------------------------------------------------------------------------------------------

// Without a declared type a whole number is an integer, which every database takes in the place of one.
std::optional<Value> argument_value(Value value, RbType given, RbType declared) {
    if (auto* moment = std::get_if<ShrDateTime>(&value))
        *moment = marked(*moment, given);
    // A value that can't be converted gives nothing, which `bind` reports as a bad argument.
    if (declared != RbType::None)
        return convert(std::move(value), declared);
    const auto* real = std::get_if<float>(&value);
    const auto* number = std::get_if<double>(&value);
    // 3.0 becomes the integer 3, and 2.5 stays as it is. So does a whole number that the
    // conversion to `Long` refuses.
    const bool is_whole = real ? *real == std::trunc(*real) : number && *number == std::trunc(*number);
    return is_whole ? convert(value, RbType::Long).value_or(value) : value;
}

// Those that only the query names come last, in the order of their first use.
std::vector<Parameter> parameters_of(const Definition& definition) {
    std::vector<Parameter> parameters = definition.parameters;
    Text rest;
    // Only the names matter here, and the text in `rest` is dropped. With a and b declared and a
    // query that uses b, c and c again, the result is a, b, c. Arguments are matched to this list
    // by position.
    db_replace_parameters(definition.query, rest, [&](const Text& name) {
        if (!std::ranges::count(parameters, name, &Parameter::name))
            parameters.push_back({name, RbType::None});
        return true;
    });
    return parameters;
}

// Gives what is wrong, if anything is.
std::optional<Text> bind(Object& object, const RbArguments& arguments, Statement& statement) {
    const Definition& definition = object.definition();
    const std::vector<Parameter> parameters = parameters_of(definition);
    if (definition.query.empty())
        return shr_text(ShrText::NoQuery);
    std::vector<std::vector<Value>> values;
    object.arguments = arguments;
    object.parameters.clear();
    for (size_t index = 0; index < parameters.size(); ++index) {
        // Too few arguments are an error, while surplus ones are left unused.
        if (index == arguments.size())
            return shr_text(ShrText::NoArgument, {parameters[index].name});
        const RbArgument& argument = arguments[index];
        values.emplace_back();
        Value single;
        for (const Value& given : argument.values) {
            std::optional<Value> value = argument_value(given, argument.type, parameters[index].type);
            if (!value)
                return shr_text(ShrText::BadArgument, {parameters[index].name});
            single = *value;
            // A real stays one, whatever the parameter says, and so finds the column that it is from.
            const bool stays_real = type_of(given) == RbType::Real &&
                                    (type_of(*value) == RbType::Number || type_of(*value) == RbType::Decimal);
            values.back().push_back(stays_real ? given : std::move(*value));
        }
        // An array leaves a null in its place, so that the parameters after it keep their
        // positions.
        object.parameters.push_back(argument.is_array ? Value() : std::move(single));
    }
    object.totals.clear();

    // This runs for each use of a name, so a parameter that the query names twice sends its values
    // twice. An array of three values becomes `?, ?, ?`.
    db_replace_parameters(definition.query, statement.text, [&](const Text& name) {
        // The name is always found, since `parameters_of` collected the names from this same
        // query.
        const size_t index = std::ranges::find(parameters, name, &Parameter::name) - parameters.begin();
        const auto& [parameter, declared, is_declared_boolean] = parameters[index];
        const bool is_boolean = declared != RbType::None ? is_declared_boolean : arguments[index].is_boolean;
        for (const Value& value : values[index]) {
            // A null has no type of its own, so it takes that of its argument.
            const RbType own = is_null(value) ? arguments[index].type : type_of(value);
            statement.text += &value == &values[index].front() ? u"" : u", ";
            const bool takes_own = declared == RbType::None || type_of(value) == RbType::Real;
            statement.add(value, takes_own ? own : declared, is_boolean);
            DBI_PARAM& sent = statement.parameters.back();
            const bool is_longlong = declared == RbType::None && arguments[index].is_longlong;
            if (is_longlong && db_convert(sent.value, DBI_LONGLONG))
                sent.type = DBI_LONGLONG; // PostgreSQL finds no integer by its index for a decimal.
        }
        // An empty array becomes `in (null)`, which matches no row, where `in ()` would be an
        // error in many databases.
        statement.text += values[index].empty() ? u"null" : u"";
        return true;
    });
    return std::nullopt;
}

// --- Rows --------------------------------------------------------------------------------------------------

// The choices have no events of their own, so `dberror` of the object that shows them tells why they are
// missing.
void tell_failure_of(const Object& child, Object& object) {
    // These are copies, because the script that hears of the failure may use the child again and
    // so replace both.
    const DBI_STATUS failure = child.database().error;
    const Text statement = child.database().preview;
    object.database().error = failure;
    object.notify(RbEvent::DbError, {failure.db_code, failure.text, statement, RbBuffer::Current, 0});
}

// The empty children that have no database of their own use their parent's. Where that is a login there is no
// connection to lend, and each makes its own. One without a query gets its rows from a script.
void retrieve_children(Object& object, DBI_CONNECTION* connection, bool only_the_first_time) {
    // The conditions are checked anew for each field, since the retrieval of the last child may
    // have run scripts. An object with a parent stops at once, so the Retrieve of a child doesn't
    // go on to children of its own.
    for (RbColumn field = 1; object.can_go_on() && object.definition().has_field(field) && !object.parent();
         ++field) {
        const Hold child(object.child(field));
        // Children that have rows keep them. Those with declared parameters are left out, as
        // nobody gives arguments for them here.
        if (!child || child->rows().count() || child->definition().query.empty() ||
            !child->definition().parameters.empty() ||
            (only_the_first_time && child->database().was_retrieved))
            continue;
        DatabaseState& state = child->database();
        // `read_rows` passes the connection of its running call, even one made with the login.
        // From `retrieve_choices_for_new_rows` it may be null, and then `lender` leads the child
        // to its parent's login.
        const bool borrows = connection && !state.connection && !state.login;
        if (borrows)
            state.connection = shr_dbi_open_statement(connection);
        // `op::retrieve` can return before it makes a `Work`, and an old error would then be
        // reported as new.
        state.error = {};
        op::retrieve(*child, false, nullptr);
        if (borrows)
            state.connection.reset();
        if (state.error.failed() && object.can_go_on())
            tell_failure_of(*child, object);
    }
}

// Reads the rows of a statement that has run. One row of items serves for all rows: each fetch
// fills it, and `load` passes its values on to a new slot.
class Fetcher {
public:
    Fetcher(Object& object, Work& work) : object_(object), work_(work) {
        for (RbColumn number = 1; number <= object.rows().column_count(); ++number)
            row_.push_back(item_for(object.definition().item(number)));
    }

    // No script sees the rows before they are all there. A lost connection may run one, so they are made
    // aside. After a failure the old ones stay.
    bool fetch_all(bool appends) {
        Rows aside = object_.empty_rows();
        std::vector<Slot> made;
        while (!object_.database().is_cancelled && work_.fetch(row_))
            made.push_back(load(aside));
        if (!ended_well())
            return false;
        Rows& rows = object_.rows();
        if (!appends)
            rows.reset();
        // If no buffer has rows, the new set takes over as a whole. Otherwise each row is copied
        // in behind what is there.
        if (std::ranges::none_of(BUFFERS, [&](RbBuffer buffer) { return rows.count(buffer); })) {
            aside.place(made);
            rows.replace_by(std::move(aside));
            return true;
        }
        for (Slot& slot : made)
            slot = rows.make_copy(aside, slot);
        rows.place(made);
        return true;
    }

    bool fetch_each(bool appends) {
        constexpr int32_t STOP = 1;
        // The old rows go before the first fetch, so a later failure leaves only the rows that
        // came until then, unlike in `fetch_all`.
        if (!appends)
            object_.rows().reset();
        // The epoch is taken after the reset above, so that only what a script does to the rows
        // counts as a change.
        const uint32_t epoch = object_.rows().epoch();
        while (!object_.database().is_cancelled && work_.fetch(row_)) {
            const Slot slot = load(object_.rows());
            const int32_t answer = object_.notify(RbEvent::RetrieveRow, {object_.rows().place({&slot, 1})});
            // This comes before the answer is looked at: once the object, its connection or its
            // rows have changed, there is nothing to go on with.
            if (!work_.can_go_on() || object_.rows().epoch() != epoch)
                return false;
            // The row just placed stays, and the call goes on to the commit and `RetrieveEnd` as
            // after the last row.
            if (answer == STOP)
                break;
        }
        return ended_well();
    }

private:
    Slot load(Rows& rows) const {
        const Slot slot = rows.make(RbState::Unchanged);
        for (RbColumn number = 1; const DBI_COLUMN& item : row_)
            rows.load(slot, number++, item.value);
        // The values have to be loaded first, since they are to count as those that were
        // retrieved.
        rows.mark_as_read(slot);
        return slot;
    }

    bool ended_well() {
        // The loops end alike after the last row, a cancel and an error, and only the status tells
        // the error. Even if `dberror` tolerates it, the Retrieve fails.
        if (!work_.connection()->status.failed())
            return true;
        work_.fail(work_.connection()->status);
        return false;
    }

    Object& object_;
    Work& work_;
    DBI_COLUMNS row_;
};

// "select * from TABLE" gives the columns that the table has by now. When one has gone and another has come,
// their number is the same, and the fields after it would get their neighbours' values. The first column that
// stands in the place of another is given.
std::optional<Text> misplaced_column(const Definition& definition, DBI_CONNECTION* connection) {
    const std::vector<DbToken> query = db_scan(definition.query);
    constexpr size_t FROM = 2;
    // Any other query is left unchecked.
    if (query.size() <= FROM || !query[0].is(u"select") || !query[1].is(u"*") || !query[FROM].is(u"from"))
        return std::nullopt;
    const DbTokens rest = DbTokens(query).subspan(FROM + 1);
    const size_t name_length = db_name_length(rest);
    // For "dbo.orders" this is "orders". Without a dot `rfind` gives `npos`, and adding 1 makes
    // that 0, so the whole name is taken.
    const TextView table = TextView(definition.table).substr(definition.table.rfind(u'.') + 1);
    if (name_length == 0 || table.empty() ||
        !(rest[name_length - 1].is(table) || rest[name_length - 1].is(db_quote_name(table))))
        return std::nullopt;
    const auto is_stored_in = [](const Text& name) {
        return [&](const Item& item) {
            return shr_names_equal(item.stored, name);
        };
    };
    for (RbColumn field = 1; Text & name : db_result_names(connection)) {
        // A new name alone may be that of the same column.
        if (!is_stored_in(name)(definition.item(field++)) &&
            std::ranges::any_of(definition.items, is_stored_in(name)))
            return std::move(name);
    }
    return std::nullopt;
}

// Each early return leaves it to the destructor of `work` to roll back a connection of its own and
// to end the busy state.
bool read_rows(Object& object, bool row_events, const RbArguments& arguments) {
    constexpr int32_t STOP = 1, APPEND = 2;
    Work work(object, Work::Retrieve);
    if (!work.connect())
        return false;
    const int32_t start = object.notify(RbEvent::RetrieveStart);
    if (start == STOP || !work.can_go_on())
        return false;
    retrieve_children(object, work.connection(), false);
    if (!work.can_go_on())
        return false;

    Statement select = {Statement::Select, {}};
    if (const std::optional<Text> problem = bind(object, arguments, select)) {
        work.fail(*problem);
        return false;
    }
    // A skipped statement counts as a success and leaves the rows as they were, without a
    // `RetrieveEnd`.
    if (const Outcome previewed = work.preview(select); previewed != Outcome::Done)
        return previewed == Outcome::Skipped;
    if (work.run(select) != Outcome::Done)
        return false;
    const int32_t columns = shr_dbi_column_count(work.connection()), fields = object.rows().column_count();
    // `Fetcher` has one item for each field and binds them by position, so the numbers have to
    // agree before it is made.
    if (columns != fields) {
        work.fail(shr_text(ShrText::ColumnsDiffer, {number_text(columns), number_text(fields)}));
        return false;
    }
    if (const std::optional<Text> column = misplaced_column(object.definition(), work.connection())) {
        work.fail(shr_text(ShrText::ColumnMisplaced, {*column}));
        return false;
    }
    const bool appends = start == APPEND;
    Fetcher fetcher(object, work);
    if (!(row_events ? fetcher.fetch_each(appends) : fetcher.fetch_all(appends)) || !work.commit())
        return false;
    // On a script's connection `commit` does nothing, so the statement is ended here, before
    // `RetrieveEnd` runs.
    shr_dbi_end_statement(work.connection());
    object.notify(RbEvent::RetrieveEnd, {object.rows().count()});
    return object.can_go_on();
}

} // namespace

void retrieve_choices_for_new_rows(Object& object) {
    const DatabaseState& database = object.database();
    // This copy keeps the connection open even if a script drops it while the children are
    // retrieved.
    const std::shared_ptr<DBI_CONNECTION> connection = database.connection;
    if ((connection || database.login) && !database.is_busy)
        retrieve_children(object, connection.get(), true);
}

int32_t op::retrieve(Object& object, bool row_events, const RbArguments* arguments) {
    if (object.database().is_busy || object.rows_are_written())
        return RB_FAILED;
    // Set before anything is read, so a failed attempt counts as well, and
    // `retrieve_choices_for_new_rows` won't repeat it.
    object.database().was_retrieved = true;
    const RowMark current = object.rows().mark(object.cursor().row);
    if (!read_rows(object, row_events, arguments ? *arguments : RbArguments())) {
        object.announce_current_row();
        return RB_FAILED;
    }
    // Counted before the filter: if 10 rows came and it leaves 4, the message says 10 and the
    // result is 4.
    const int32_t retrieved = object.rows().count();
    if (object.definition().keep)
        apply_filter(object, true);
    apply_sort(object);
    // All who share new rows begin at the first one, but for who has worked in them while they came. Rows
    // that are appended leave everybody in place.
    if (!object.rows().find(current)) {
        for (const Hold& each : object.sharers()) {
            // The cursor goes to row 1, or to 0 if there are no rows.
            if (!each->has_chosen_row())
                each->put_cursor({std::min(object.rows().count(), 1), each->cursor().column});
        }
    }
    object.announce_current_row();
    object.say(shr_text(ShrText::RowsRetrieved, {number_text(retrieved)}));
    return object.alive() ? object.rows().count() : RB_FAILED;
}

int32_t op::reselect_row(Object& object, int32_t row) {
    row = row ? row : object.cursor().row;
    const DefinitionPtr definition = object.kept_definition();
    const DatabaseState& state = object.database();
    // A new row isn't in the database yet, so there is nothing to read again. A busy object is
    // accepted only while `dberror` runs for an Update.
    if ((state.is_busy && !state.may_reselect) || definition->table.empty() || !object.rows().has(row) ||
        is_new(object.rows().state(object.rows().slot(row))))
        return RB_FAILED;

    // The events below may move or remove the row, so it is found again by this mark and not by
    // its number.
    const RowMark mark = object.rows().mark(row);
    Work work(object, Work::Reselect);
    work.at_row(row, RbBuffer::Current);
    if (!work.connect())
        return RB_FAILED;
    StoredRow stored(work.connection(), *definition, object.rows(), object.rows().slot(row));
    // A skipped statement is a failure here, unlike in a Retrieve, since the row wouldn't have
    // been read.
    if (work.preview(stored.select) != Outcome::Done || work.run(stored.select) != Outcome::Done)
        return RB_FAILED;
    if (!work.fetch(stored.items)) {
        const DBI_STATUS& status = work.connection()->status;
        // A fetch without a row and without an error means that no row has this key any more, and
        // that gets a message of its own.
        work.fail(status.failed() ? status
                                  : DBI_STATUS{DBI_OWN_ERROR, DBI_FAILED, shr_text(ShrText::RowNotFound)});
        return RB_FAILED;
    }
    Rows& rows = object.rows();
    row = rows.find(mark);
    if (!row)
        return RB_FAILED;
    // Fields that aren't stored keep their values, since `StoredRow` doesn't select them.
    for (size_t index = 0; index < stored.fields.size(); ++index)
        rows.load(rows.slot(row), stored.fields[index], stored.items[index].value);
    // With this and `mark_as_read` the values just loaded count as the retrieved ones, so the
    // conditions of a later Update are built from them.
    rows.set_state(rows.slot(row), RbState::Unchanged);
    rows.mark_as_read(rows.slot(row));
    if (row == object.cursor().row)
        object.set_edit(std::nullopt);
    rows.tell({RowChange::Values, row, 1});
    return 1;
}

} // namespace rbe
