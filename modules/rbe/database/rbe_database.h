// How an object reaches its database: what it keeps between its calls, and one call's work.
#pragma once

#include "db/dbi.h"
#include "rbe/object/rbe_object.h"

namespace rbe {

// What the scripts that a call runs can ask of it.
struct CallState {
    DBI_STATUS error;
    Text preview; // the statement that runs, or ran last
    bool is_busy = false;
    bool is_writing = false; // the rows, which others may share
    bool is_previewing = false;
    bool was_changed = false; // the preview, by the script
    bool is_cancelled = false;
    bool may_reselect = false; // `dberror` runs for a row of an Update.
    int32_t row = 0;           // that is being written
    RbBuffer buffer = RbBuffer::Current;
};

struct DatabaseState : CallState {
    // A statement connection of the script's, which can still be asked when that has gone. Without one the
    // object connects by itself with the login, for each call anew.
    std::shared_ptr<DBI_CONNECTION> connection;
    std::optional<DBI_LOGIN> login;
    bool was_retrieved = false; // or at least asked for
};

// The connection is about to go: the object and its children forget it.
void hear_disconnect(Object& object, const DBI_CONNECTION* connection);

// Whoever adds rows needs the choices too, though nothing may have been retrieved yet. With a connection of
// the script's each child is asked for once.
void retrieve_choices_for_new_rows(Object& object);

// The room for a field's item. A fraction that the field would leave out is an error: since the column was
// made for whole numbers, it has got another type.
DBI_COLUMN item_for(const Item& field);

struct Statement {
    // `Kind` has the values of the scripts' `sqlpreviewtype`.
    enum Kind : uint8_t { Select, Insert, Delete, Update };

    Kind kind;
    Text text;
    DBI_PARAMS parameters = {};

    void add(Value value, RbType type, bool is_boolean = false); // a marker with its value
};

// What a row's statement says of one of the stored fields.
struct Mention {
    enum Role : uint8_t {
        Written,   // It gets its value.
        Generated, // The database gives its value to a new row.
        WasNull,   // From here on: the row is found by what was retrieved.
        WasValue,
        WasNumber, // The same for a column that may hold the number as a text.
    };

    Role role;
    RbColumn field;

    bool operator==(const Mention&) const = default;
};

// All that a row's statement says. Rows of one shape have the same text, and differ in its parameters.
using Shape = std::vector<Mention>;

// The row will be found as it was retrieved, by these conditions.
void add_conditions(Shape& shape, DBI_CONNECTION* connection, const Definition& definition, const Rows& rows,
                    Slot slot, Check check);
Text where_clause(const Shape& shape, const Definition& definition);
// The room of the values that the connection has no more use for is used again.
DBI_PARAMS values_for(const Shape& shape, DBI_CONNECTION* connection, const Definition& definition,
                      const Rows& rows, Slot slot);

// What the database has now for a row, by its key: the stored fields, with room for their items.
struct StoredRow {
    StoredRow(DBI_CONNECTION* connection, const Definition& definition, const Rows& rows, Slot slot);

    Statement select = {Statement::Select, u"select "};
    std::vector<RbColumn> fields;
    DBI_COLUMNS items;
};

// One Retrieve, Update or ReselectRow. The object is busy meanwhile. Only a ReselectRow may come within
// another call, an Update whose failure is being told. That goes on with its own state.
class Work {
public:
    // `Purpose` has the values of the scripts' `sqlpreviewfunction`.
    enum Purpose { Retrieve, Update, Reselect };

    enum class Outcome {
        Done,
        Skipped,   // by `sqlpreview`
        Tolerated, // It failed, and `dberror` wants the work to go on.
        Stopped,
    };

    Work(Object& object, Purpose purpose);
    ~Work(); // On a connection of its own, what isn't committed is rolled back.
    Work(const Work&) = delete;
    Work& operator=(const Work&) = delete;

    bool connect();
    bool commit(); // It leaves a script's connection alone.
    // The object lives, and still has this connection, on which nobody has taken back what was written.
    bool can_go_on() const;
    void note_written();
    DBI_CONNECTION* connection() const { return statement_.get(); }

    // The row, if there is one, is what the events are told. `preview` lets the script see and change the
    // text that `run` then sends with the statement's parameters, which it takes.
    void at_row(int32_t row, RbBuffer buffer);
    Outcome preview(Statement& statement);
    Outcome run(Statement& statement);
    bool ask(const Text& text, DBI_PARAMS parameters);       // Scripts hear nothing of it.
    bool was_replaced() const { return state_.was_changed; } // the statement's text, by the script
    // False at the end of the rows, and after an error, which the connection's status tells.
    bool fetch(std::span<DBI_COLUMN> row);

    // A failure is reported by `dberror`.
    Outcome fail(const DBI_STATUS& status);
    Outcome fail(Text text) { return fail({DBI_OWN_ERROR, DBI_FAILED, std::move(text)}); }

private:
    Object& object_;
    DatabaseState& state_;
    const Purpose purpose_;
    const CallState outer_; // It is busy when this call comes within another.
    std::shared_ptr<DBI_CONNECTION> lent_;
    DbiConnectionPtr own_;
    DbiConnectionPtr statement_;
    std::optional<uint32_t> rollbacks_; // So many there had been when a row was first written.
};

} // namespace rbe
