// Result sets between the server's columns and the engine's tables.
#include "appserver/marshaling/zepresultset.h"
#include "appserver/server_test.h"
#include "kx_errors.h"
#include "kx_types.h"
#include "kxx.h"
#include "shr/text/shr_format.h"
#include "shr/text/shr_text.h"

using namespace TabularResults;

namespace {

// There are three values for three rows, and the middle one is the type's zero or empty value, as
// that row is null. -1 shows whether a sign survives: as an octet it comes out as 255. The
// OctetSeq values serve the decimal columns too, where 1.5 and -2 are expected.
template <class T>
ZepSeq<T> samples() {
    if constexpr (std::same_as<T, ZepString>)
        return {"a", "", "b"};
    else if constexpr (std::same_as<T, OctetSeq>)
        return {{0, 1, 0x15}, {}, {1, 0, 0x02}};
    else if constexpr (std::same_as<T, MJD::Timestamp>)
        return {{2, 0.5}, {}, {3, 0.25}};
    else if constexpr (std::is_floating_point_v<T>)
        return {2.5, 0, 3.25};
    else
        return {T(1), T(0), T(-1)};
}

// The second row is null.
ResultSet table_of(std::initializer_list<int> codes, uint32_t flags = 0) {
    ResultSet table = {3, {}};
    for (const int code : codes) {
        table.columns.set_length(table.columns.length() + 1);
        // There are two null flags for three rows. The third row has none and must count as not
        // null.
        Column& column = table.columns.end()[-1] = {flags, 10, 4, "name", "label", {}, {false, true}};
        // The type must be set first, as visit uses it to choose the sequence that is filled.
        column.data.type = ColumnType(code);
        ColumnData::visit(column.data, []<class T>(ZepSeq<T>& values) { values = samples<T>(); });
    }
    return table;
}

// A cell that can't be read gives "?", which keeps it apart from "null" for one that is there and
// empty.
std::string cell_text(IKX_ResultSet& table, uint32_t row, uint32_t column, uint16_t type) {
    // This serves the getters that hand out an object. A negative result means refused, and
    // success without an object means null. Counted releases the object after its text is made.
    const auto shown = [&]<class Object>(int32_t (IKX_ResultSet::*get)(uint32_t, uint32_t, Object**),
                                         const auto& show) {
        Counted<Object> cell;
        return (table.*get)(row, column, cell.receive()) < 0 ? "?"
               : cell                                        ? shr_to_utf8(show(cell->value))
                                                             : "null";
    };
    const auto day = [](ShrDateTime moment) {
        return shr_format(u"%d", moment.day);
    };
    const auto hour = [](ShrDateTime moment) {
        return shr_format(u"%dh", moment.hour);
    };
    switch (type) {
    case OB_STRING: return shown(&IKX_ResultSet::GetDataString, std::identity());
    case OB_DEC: return shown(&IKX_ResultSet::GetDataDecimal, shr_dec_to_text);
    case OB_DATE: return shown(&IKX_ResultSet::GetDataDate, day);
    case OB_TIME: return shown(&IKX_ResultSet::GetDataTime, hour);
    case OB_DATETIME:
        return shown(&IKX_ResultSet::GetDataDateTime,
                     [&](ShrDateTime moment) { return day(moment) + u'.' + hour(moment); });
    }
    // The remaining types are read as numbers, with a flag for null. Binary columns get here too
    // and are refused.
    double number;
    uint32_t is_null;
    if (table.GetDataDouble(row, column, &number, &is_null) < 0)
        return "?";
    // Ten digits show 4294967295 in full, where the usual six would give 4.29497e+09.
    return is_null ? "null" : (std::ostringstream() << std::setprecision(10) << number).str();
}

// Each column is its value type and its cells.
Texts cells(IKX_ResultSet& table) {
    uint32_t rows, count;
    table.GetRowCount(&rows);
    table.GetColumnCount(&count);
    Texts columns;
    // The engine counts columns and rows from 1, so both loops include the last number.
    for (uint32_t column = 1; column <= count; ++column) {
        uint16_t type;
        table.DescribeColumn(column, nullptr, nullptr, &type, nullptr, nullptr);
        columns.push_back(std::to_string(type) + ':');
        for (uint32_t row = 1; row <= rows; ++row)
            columns.back() += ' ' + cell_text(table, row, column, type);
    }
    return columns;
}

class Tables : public ServerTest {
protected:
    // Gives null when the table that has come back is refused.
    Counted<IKX_ResultSet> echoed(const std::function<void(ZepStream*)>& write) {
        const ZepStreamPtr stream = zep_new_request(echo_, "echo");
        write(stream.get());
        stream->invoke(stream.get());
        // The code is checked after the reading, so a failure while the reply is read also gives
        // null.
        const Counted<IKX_ResultSet> table = obZepResultSetRead(stream.get());
        return stream->code == ZEP_OK ? table : nullptr;
    }
    Counted<IKX_ResultSet> received(const ResultSet& table) {
        return echoed([&](ZepStream* stream) { zep_write(stream, table); });
    }
    // expected is what the writing itself must return, so a test can also ask for a table that
    // can't be written.
    Counted<IKX_ResultSet> sent(IKX_ResultSet& table, int32_t expected = 0) {
        return echoed([&](ZepStream* stream) { EXPECT_EQ(obZepResultSetWrite(table, stream), expected); });
    }

    // It has the same cells, but is of another make.
    static Counted<IKX_ResultSet> foreign(IKX_ResultSet& table) {
        // A table of another make can't be sent back as it came, so its cells have to be converted
        // again from what the engine shows.
        IKX_ResultSetAccessor* accessor = kx_open_accessor(&table);
        const Counted<IKX_ResultSet> copy = kx_result_set_over(accessor);
        accessor->Release();
        return copy;
    }

    // The server stores the last table it has read here, so a test can look at the columns as they
    // were sent.
    ResultSet seen;

private:
    const AnyObject echo_ =
        served_by([this](ZepCall& call) { zep_write(call.stream, seen = zep_read<ResultSet>(call.stream)); });
};

TEST_F(Tables, AllColumnCodesGoThereAndBack) {
    // The codes are in the order of the texts in expected. In the date columns day 2 shows as 1
    // and day 3 as 2, and the fractions 0.5 and 0.25 are 12h and 6h.
    const Counted<IKX_ResultSet> table =
        received(table_of({-7, -6, -5, -4, -3, -2, -1, 1, 2, 3, 4, 5, 6, 7, 8, 12, 91, 92, 93}));
    const Texts expected = {"7: 1 null 1",      "1: 1 null 255",    "5: 1.5 null -2",     "11: ? ? ?",
                            "11: ? ? ?",        "11: ? ? ?",        "6: a null b",        "6: a null b",
                            "5: 1.5 null -2",   "5: 1.5 null -2",   "2: 1 null -1",       "1: 1 null -1",
                            "4: 2.5 null 3.25", "3: 2.5 null 3.25", "4: 2.5 null 3.25",   "6: a null b",
                            "12: 1 null 2",     "13: 12h null 6h",  "14: 1.12h null 2.6h"};
    EXPECT_EQ(cells(*table), expected);
    EXPECT_EQ(cells(*sent(*table)), expected);
    EXPECT_EQ(seen.columns[3].data.binaryValues[0].length(), 3u); // It has gone back as it came.
    EXPECT_EQ(cells(*sent(*foreign(*table))), expected);
    // This column was given with the code -5. The engine holds it as a decimal, so it goes back as
    // one, with the precision 4 from table_of.
    EXPECT_EQ(seen.columns[2].data.type, ColumnType::Decimal);
    EXPECT_EQ(seen.columns[2].precision, 4u);
}

TEST_F(Tables, UnsignedColumnsKeepTheirTopBit) {
    // The samples end with -1, which has all bits set: 4294967295 in 32 bits and 65535 in 16. The
    // value types 10 and 9 take the place of the signed 2 and 1.
    const Counted<IKX_ResultSet> table = received(table_of({4, 5}, Column::UNSIGNED));
    EXPECT_EQ(cells(*sent(*foreign(*table))), Texts({"10: 1 null 4294967295", "9: 1 null 65535"}));
}

TEST_F(Tables, WhatIsNotThereIsRefused) {
    // Code 9 has no values to read, so its column gets the type 0 and its cells are refused.
    ResultSet given = table_of({4, 9, 12});
    // One value is left for three rows. Even the null row is refused then, because its place in
    // the values is missing.
    given.columns[2].data.charValues.set_length(1);
    const Counted<IKX_ResultSet> table = received(given);
    EXPECT_EQ(cells(*table), Texts({"2: 1 null -1", "0: ? ? ?", "6: a ? ?"}));
    // Rows and columns run from 1 to 3, so these are the nearest positions outside on each side.
    for (const auto& [row, column] : {std::pair(0u, 1u), {4u, 1u}, {1u, 0u}, {1u, 4u}})
        EXPECT_EQ(cell_text(*table, row, column, OB_LONG), "?");
    EXPECT_FALSE(sent(*foreign(*table), KX_FAIL));

    // The number fits in the uint32_t but is more than an int32_t can hold, and the table must be
    // refused as a whole.
    given.rowCount = 4'000'000'000;
    EXPECT_FALSE(received(given));
}

} // namespace
