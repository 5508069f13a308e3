// The row engine through its positions.
#include "rowboard/fnrbcall.h"
#include "shr/printing/shr_print.h"
#include "shr/text/shr_text.h"
#include "support/running_session.h"
#include "support/test_database.h"
#include "support/working_folder.h"

#include <random>

namespace {

using Text = std::u16string;
using enum RbBuffer;

class RowEngine : public testing::Test, public RunningSession {
protected:
    RowEngine() { EXPECT_TRUE(FN_RowboardEngineLoad()); }
    ~RowEngine() override {
        for (const RbHandle object : objects_)
            fn_rb(rbpos::destroy, object);
    }

    RbHandle create(const Text& text) {
        RbErrors errors = {};
        objects_.push_back(fn_rb(rbpos::create, text.c_str(), &errors, ctx));
        EXPECT_EQ(shr_to_utf8(errors.data()), "");
        return objects_.back();
    }

    std::string full_state(RbHandle object) {
        char* bytes = nullptr;
        uint32_t size = 0;
        EXPECT_EQ(fn_rb(rbpos::full_state, object, &bytes, &size), RB_DONE);
        return {ob_own(ctx, bytes).get(), size};
    }

    static Text text_at(RbHandle object, int32_t row, RbColumn column, RbBuffer buffer = Current) {
        Text text(std::max(fn_rb(rbpos::text_length, object, row, column, buffer, false), 0), 0);
        fn_rb(rbpos::item_text, object, row, column, text.data(), uint32_t(text.size() + 1), buffer, false);
        return text;
    }

private:
    std::vector<RbHandle> objects_;
};

TEST_F(RowEngine, ADefinitionIsWrittenAsItIsRead) {
    const Text text = uR"text(rowboard 1
query "select id, name
from ""Item"" where price > :least"
writes "Item" by id name, check all
order "name, id desc"
keep "f_wanted(price) > least"
page margins 1 2 3 4
parameter least decimal
field id long, stored "id", generated, locked
button drop "Delete", in foot, does delete
field name string, stored "name", title "#1", width 600, tab 5, border box, needed, test "len(name) < 40", else "Long"
field city ulong, choices from d_cities show name store id
field price decimal 2, shown "#,##0.00", starts "1.5", choice "Free" "0"
formula total number, is "sum(price)", in group 1
chart sales pie, category "city", value "sum(price)"
group city, name
)text";
    EXPECT_EQ(shr_to_utf8(fn_rb(rbpos::describe, create(text), u"syntax")), shr_to_utf8(text));

    std::vector<Text> uses;
    ASSERT_EQ(fn_rb(rbpos::save_entry, create(text), library(), u"d_all"), 1);
    ASSERT_EQ(fn_rb(rbpos::uses, ctx, library(), u"d_all", &uses), 1);
    EXPECT_EQ(uses, (std::vector<Text>{u"d_cities.rbo", u"f_wanted.fun"}));
}

TEST_F(RowEngine, MistakesNameTheirLine) {
    constexpr std::pair<const char16_t*, const char*> CASES[] = {
        {u"field a text", "line 3: unknown type 'text'"},
        {u"field id string", "line 3: there is already an item 'id'"},
        {u"query \"two\nlines\"\nwrites t by id", "line 5: the key id isn't stored"},
        {u"keep \"other > 1\"", "line 3: unknown name 'other' in an expression"},
        {u"field a date, starts \"soon\"", "line 3: a can't start as 'soon'"},
        {u"formula f long, is \"1\", in group 1", "line 3: there is no group 1"},
        {u"field a string, title \"open", "line 3: a text has no end"},
    };
    for (const auto& [line, told] : CASES) {
        RbErrors errors = {};
        EXPECT_FALSE(
            fn_rb(rbpos::create, (Text(u"rowboard 1\nfield id long\n") + line).c_str(), &errors, ctx));
        EXPECT_EQ(shr_to_utf8(errors.data()), told);
    }
}

TEST_F(RowEngine, ADamagedStateChangesNoRow) {
    const RbHandle object = create(u"rowboard 1\nfield a string\nfield b decimal\nfield c time");
    const ShrDecimal amount = shr_dec_from_longlong(INT64_MAX);
    const ShrDateTime noon = shr_datetime_set(0, 0, 0, 12, 0, 0, 5);
    fn_rb(rbpos::insert_row, object, 0);
    fn_rb(rbpos::set_item, object, RbType::String, 1, RbColumn{1}, u"日本");
    fn_rb(rbpos::set_item, object, RbType::Decimal, 1, RbColumn{2}, &amount);
    fn_rb(rbpos::set_item, object, RbType::DateTime, 1, RbColumn{3}, &noon);
    const std::string state = full_state(object);
    RbHandle made = 0;
    for (uint32_t size = 0; size < state.size(); ++size) {
        ASSERT_EQ(fn_rb(rbpos::set_full_state, object, state.data(), size, ctx, &made), RB_DAMAGED);
        ASSERT_EQ(full_state(object), state);
    }
    for (size_t index = 0; index < state.size(); ++index) {
        std::string changed = state;
        changed[index] = ~changed[index];
        fn_rb(rbpos::set_full_state, RbHandle{0}, changed.data(), uint32_t(changed.size()), ctx, &made);
        for (RbColumn column = 1; column <= 3; ++column)
            text_at(made, 1, column);
        fn_rb(rbpos::destroy, made);
    }
    ASSERT_EQ(fn_rb(rbpos::set_full_state, object, state.data(), uint32_t(state.size()), ctx, &made),
              RB_DONE);
    EXPECT_EQ(full_state(object), state);
}

TEST_F(RowEngine, LabelsHaveRoomUnlessMarginsAreSet) {
    constexpr std::pair<const char16_t*, int32_t> CASES[] = {
        {u"", 1}, {u"page margins 750 750 750 740", RB_FAILED}, {u"page margins 0 0 0 0", 1}};
    for (const auto& [margins, result] : CASES) {
        const ShrPrintJob job = shr_print_open({.printer = SHR_PDF_PRINTER, .paper = {2250, 1250}});
        const RbHandle object = create(Text(u"rowboard 1\nfield id long\n") + margins);
        EXPECT_EQ(fn_rb(rbpos::print_into_job, object, job), result) << shr_to_utf8(margins);
        EXPECT_TRUE(shr_print_cancel(job));
    }
}

// --- Against a plain table ---------------------------------------------------------------------------------

struct Row {
    int32_t id;
    int32_t number;
    Text text;
    RbState state;
};

class RandomSteps : public RowEngine, public testing::WithParamInterface<const char*> {
protected:
    int32_t below(size_t limit) { return static_cast<int32_t>(random_() % limit); }

    void set(RbHandle object, int32_t row) {
        Row& model = current[row - 1];
        model.number = below(100);
        model.text = Text(below(60) + 1, u'a' + below(26));
        model.state = model.state >= RbState::New ? RbState::NewModified : RbState::Modified;
        fn_rb(rbpos::set_item, object, RbType::Long, row, RbColumn{2}, &model.number);
        fn_rb(rbpos::set_item, object, RbType::String, row, RbColumn{3}, model.text.c_str());
    }

    void filter(RbHandle object, int32_t least) {
        fn_rb(rbpos::set_sort, object, u"");
        fn_rb(rbpos::set_filter, object, (u"n >= " + db_to_text(int64_t{least})).c_str());
        fn_rb(rbpos::filter, object);
        const auto stays = [&](const Row& row) {
            return row.number >= least;
        };
        const bool some_come_back = std::ranges::any_of(filtered, stays);
        current.insert(current.end(), filtered.begin(), filtered.end());
        const auto hidden = std::ranges::stable_partition(current, stays);
        filtered.assign(hidden.begin(), hidden.end());
        current.erase(hidden.begin(), hidden.end());
        if (some_come_back)
            std::ranges::sort(current, {}, &Row::id);
    }

    // Only new rows are discarded, so that the database ends with just the rows of the model.
    void step(RbHandle object) {
        const int32_t kind = current.empty() ? 0 : below(12);
        const int32_t row = below(std::max<size_t>(current.size(), 1)) + 1;
        const auto place = current.begin() + row - 1;
        if (kind < 3) {
            current.insert(place, {++last_id, 0, {}, RbState::New});
            set(object, fn_rb(rbpos::insert_row, object, row));
        } else if (kind < 5) {
            if (place->state < RbState::New)
                deleted.push_back(*place);
            current.erase(place);
            fn_rb(rbpos::delete_row, object, row);
        } else if (kind == 5 && place->state >= RbState::New) {
            current.erase(place);
            fn_rb(rbpos::discard_rows, object, row, row, Current);
        } else if (kind == 6) {
            std::rotate(current.begin(), place, current.end());
            fn_rb(rbpos::transfer_rows, object, row, INT32_MAX, Current, object, 1, Current,
                  RbTransfer::Move);
        } else if (kind == 7) {
            std::ranges::stable_sort(current, std::greater(), &Row::number);
            fn_rb(rbpos::set_sort, object, u"n desc");
            fn_rb(rbpos::sort, object);
        } else if (kind == 8) {
            filter(object, below(60));
        } else {
            set(object, row);
        }
    }

    void compare(RbHandle object, const std::vector<Row>& rows, RbBuffer buffer) {
        ASSERT_FALSE(fn_rb(rbpos::row_id, object, int32_t(rows.size() + 1), buffer));
        for (int32_t row = 1; const Row& model : rows) {
            ASSERT_EQ(fn_rb(rbpos::row_id, object, row, buffer), model.id);
            ASSERT_EQ(fn_rb(rbpos::item_status, object, row, RbColumn{0}, buffer), int32_t(model.state));
            ASSERT_EQ(text_at(object, row++, 3, buffer), model.text);
        }
    }

    std::vector<Row> current, filtered, deleted;
    int32_t last_id = 0;

private:
    std::minstd_rand random_{19};
};

TEST_P(RandomSteps, TwoObjectsThatShareTheirRowsAgreeWithIt) {
    constexpr int ROUNDS = 10, STEPS = 300;
    const WorkingFolder folder;
    const DbiConnectionPtr connection = connect_to(empty_database(GetParam()));
    const Text key = GetParam() == std::string_view("sqlite") ? u"integer" : u"serial";
    shr_dbi_execute(connection.get(), false,
                    u"create table t (id " + key + u" primary key, n integer, s text)");
    shr_dbi_begin_transaction(connection.get());
    const PoolPtr<char16_t> syntax = ob_own(ctx, fn_rb(rbpos::syntax_from_sql, ctx, connection.get(),
                                                       u"select id, n, s from t order by s", u"", nullptr));
    ASSERT_TRUE(syntax);
    const RbHandle objects[] = {create(syntax.get()), create(syntax.get()), create(syntax.get())};
    for (const RbHandle object : objects)
        fn_rb(rbpos::set_connection, object, connection.get());
    ASSERT_EQ(fn_rb(rbpos::share, objects[0], objects[1]), RB_DONE);

    for (int round = 0; round < ROUNDS && !HasFailure(); ++round) {
        for (int count = 0; count < STEPS; ++count)
            step(objects[below(2)]);
        compare(objects[0], current, Current);
        compare(objects[1], filtered, Filtered);
        compare(objects[1], deleted, Deleted);

        ASSERT_EQ(fn_rb(rbpos::update, objects[round % 2], false, false), 1);
        deleted.clear();
        std::vector<Text> expected, stored;
        for (std::vector<Row>* rows : {&current, &filtered}) {
            for (Row& row : *rows) {
                row.state = RbState::Unchanged;
                expected.push_back(row.text);
            }
        }
        for (int32_t row = fn_rb(rbpos::retrieve, objects[2], false, nullptr); row > 0; --row)
            stored.push_back(text_at(objects[2], row, 3));
        EXPECT_TRUE(std::ranges::is_permutation(expected, stored));
    }
}

INSTANTIATE_TEST_SUITE_P(Drivers, RandomSteps, testing::Values("sqlite", "server"));

} // namespace
