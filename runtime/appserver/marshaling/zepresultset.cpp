/*
 * Carries tables of results between the engine's IKX_ResultSet and the ResultSet of the protocol.
 * Reading wraps the received table in CZEP_ResultSetImpl, which answers the engine's questions
 * from the columns without converting them beforehand. Writing sends such a wrapped table as it
 * is, and copies any other source cell by cell into a new table first. value_type and column_type
 * translate between the two sets of types, and both the getters and the copying choose their way
 * by value_type. Rows and columns count from 1 in the interface and from 0 in the sequences.
 */
#include "appserver/marshaling/zepresultset.h"

#include "kx_errors.h"
#include "kx_types.h"
#include "shr/text/shr_format.h"
#include "shr/values/shr_interchange.h"

#include <cmath>

using namespace TabularResults;

namespace {

// --- Types -------------------------------------------------------------------------------------------------

constexpr uint32_t MOST_VARCHAR_WIDTH = 255;

// Several column types share one type of the engine, and the getters compare with that type. What
// isn't known here becomes OB_VOID, which they answer with KX_FAIL.
uint16_t value_type(const Column& column) {
    const bool is_unsigned = column.flags & Column::UNSIGNED;
    switch (column.data.type) {
    case ColumnType::Bit: return OB_BOOL;
    case ColumnType::TinyInt:
    case ColumnType::SmallInt: return is_unsigned ? OB_UINT : OB_INT;
    case ColumnType::Integer: return is_unsigned ? OB_ULONG : OB_LONG;
    case ColumnType::BigInt:
    case ColumnType::Numeric:
    case ColumnType::Decimal: return OB_DEC;
    case ColumnType::LongVarBinary:
    case ColumnType::VarBinary:
    case ColumnType::Binary: return OB_BINARY;
    case ColumnType::LongVarChar:
    case ColumnType::Char:
    case ColumnType::VarChar: return OB_STRING;
    case ColumnType::Float:
    case ColumnType::Double: return OB_DOUBLE;
    case ColumnType::Real: return OB_FLOAT;
    case ColumnType::Date: return OB_DATE;
    case ColumnType::Time: return OB_TIME;
    case ColumnType::Timestamp: return OB_DATETIME;
    default: return OB_VOID;
    }
}

// This is no exact inverse of value_type: a TinyInt column reads as OB_INT, which gives SmallInt.
// Whether a number is unsigned isn't told here, so describe puts that into the flags. A type that
// gives None makes copy_cell fail at the first cell, so a table without rows still passes.
ColumnType column_type(uint16_t type, uint32_t width) {
    switch (type) {
    case OB_BOOL: return ColumnType::Bit;
    case OB_INT:
    case OB_UINT: return ColumnType::SmallInt;
    case OB_LONG:
    case OB_ULONG: return ColumnType::Integer;
    case OB_DEC: return ColumnType::Decimal;
    case OB_BINARY: return ColumnType::LongVarBinary;
    // A width of 255 still gives VarChar, and 256 gives LongVarChar.
    case OB_STRING: return width <= MOST_VARCHAR_WIDTH ? ColumnType::VarChar : ColumnType::LongVarChar;
    case OB_DOUBLE: return ColumnType::Double;
    case OB_FLOAT: return ColumnType::Real;
    case OB_DATE: return ColumnType::Date;
    case OB_TIME: return ColumnType::Time;
    case OB_DATETIME: return ColumnType::Timestamp;
    default: return ColumnType::None;
    }
}

// --- A server's table for the engine -----------------------------------------------------------------------

class CZEP_ResultSetImpl final : public KX_COUNTED<IKX_ResultSet> {
public:
    explicit CZEP_ResultSetImpl(ResultSet given) : table(std::move(given)) {}

    int32_t QueryInterface(const KX_GUID& interface, void** out) override {
        if (interface != ID && interface != IID_IUnknown)
            return KX_COUNTED::QueryInterface(interface, out);
        AddRef();
        *out = static_cast<IKX_ResultSet*>(this);
        return KX_OK;
    }

    int32_t GetRowCount(uint32_t* out) override {
        *out = table.rowCount;
        return KX_OK;
    }
    int32_t GetColumnCount(uint32_t* out) override {
        *out = table.columns.length();
        return KX_OK;
    }
    int32_t DescribeColumn(uint32_t number, KXTextObject** name, KXTextObject** label, uint16_t* type,
                           uint32_t* width, uint32_t* reserved) override {
        // Column 0 is refused too, since 0 - 1 wraps to the greatest uint32_t.
        if (number - 1 >= table.columns.length())
            return KX_WRONG_COLUMN;
        const Column& column = table.columns[number - 1];
        if (type)
            *type = value_type(column);
        if (name)
            *name = KXTextObject::make(column.name.wide());
        if (label)
            *label = KXTextObject::make(column.label.wide());
        // For decimals the width tells the precision, and describe takes it back from there.
        if (width)
            *width = value_type(column) == OB_DEC ? column.precision : column.width;
        if (reserved)
            *reserved = 0;
        return KX_OK;
    }

    int32_t GetDataString(uint32_t row, uint32_t column, KXTextObject** out) override {
        return get(row, column, OB_STRING, &ColumnData::charValues, out,
                   [](const ZepString& text) { return std::optional(text.wide()); });
    }
    int32_t GetDataDateTime(uint32_t row, uint32_t column, KXMomentObject** out) override {
        return get(row, column, OB_DATETIME, &ColumnData::timestampValues, out,
                   [](MJD::Timestamp moment) { return shr_datetime_from_ole(moment.date, moment.time); });
    }
    int32_t GetDataDate(uint32_t row, uint32_t column, KXMomentObject** out) override {
        return get(row, column, OB_DATE, &ColumnData::dateValues, out, shr_date_from_ole);
    }
    int32_t GetDataTime(uint32_t row, uint32_t column, KXMomentObject** out) override {
        return get(row, column, OB_TIME, &ColumnData::timeValues, out, shr_time_from_ole);
    }
    int32_t GetDataDecimal(uint32_t row, uint32_t column, KXDecimalObject** out) override {
        return get(row, column, OB_DEC, &ColumnData::decimalValues, out, [](const BCD::Decimal& bytes) {
            return shr_dec_from_bytes({bytes.begin(), bytes.end()});
        });
    }

    int32_t GetDataDouble(uint32_t row, uint32_t number, double* out, uint32_t* is_null) override {
        const Column* column = find(row, number);
        if (!column)
            return KX_WRONG_COLUMN;
        *is_null = 0;
        const uint16_t type = value_type(*column);
        if (type == OB_VOID) {
            *out = 0;
            return KX_FAIL;
        }
        std::optional<double> value;
        // A number comes only from a sequence whose elements are arithmetic. Strings, decimals and
        // timestamps leave the value unset, which ends in KX_WRONG_COLUMN.
        ColumnData::visit(column->data, [&]<class T>(const ZepSeq<T>& values) {
            if constexpr (std::is_arithmetic_v<T>) {
                // Dates and times are kept as plain doubles, so they have to be shut out by their
                // type. The length is tested because a column may have fewer values than the table
                // has rows.
                if (row <= values.length() && type != OB_DATE && type != OB_TIME)
                    value = as_double(values[row - 1], column->flags & Column::UNSIGNED);
            }
        });
        if (!value)
            return KX_WRONG_COLUMN;
        *is_null = column->is_null(row - 1);
        *out = *is_null ? 0 : *value;
        return KX_OK;
    }

    const ResultSet table;

private:
    template <class T>
    static double as_double(T number, bool is_unsigned) {
        // Unsigned columns may keep their numbers in signed elements. With the flag set, an
        // int16_t of -1 gives 65535.
        if constexpr (std::signed_integral<T>)
            return is_unsigned ? double(static_cast<std::make_unsigned_t<T>>(number)) : double(number);
        else
            return number;
    }

    const Column* find(uint32_t row, uint32_t column) const {
        // Both numbers count from 1; a 0 wraps to the greatest uint32_t and is refused by the same
        // comparison.
        return row - 1 < table.rowCount && column - 1 < table.columns.length() ? &table.columns[column - 1]
                                                                               : nullptr;
    }

    template <class Values, class Object>
    int32_t get(uint32_t row, uint32_t number, uint16_t type, Values ColumnData::*member, Object** out,
                const auto& convert) const {
        // Four outcomes must stay apart: a column of unknown type gives KX_FAIL; a wrong cell or
        // type gives KX_WRONG_COLUMN and leaves out untouched; a null gives KX_OK without an
        // object; a value that can't be converted gives KX_FAIL.
        const Column* column = find(row, number);
        if (column && value_type(*column) == OB_VOID) {
            *out = nullptr;
            return KX_FAIL;
        }
        // find has compared the row with the row count only. obZepResultSetRead holds that count
        // to the longest column, so a shorter one must be checked here.
        if (!column || value_type(*column) != type || row > (column->data.*member).length())
            return KX_WRONG_COLUMN;
        *out = nullptr;
        if (column->is_null(row - 1))
            return KX_OK;
        if (auto value = convert((column->data.*member)[row - 1]))
            *out = Object::make(std::move(*value));
        return *out ? KX_OK : KX_FAIL;
    }
};

// --- Any table for a server --------------------------------------------------------------------------------

int32_t describe(IKX_ResultSet& source, uint32_t number, uint32_t rows, Column& column) {
    Counted<KXTextObject> name, label;
    uint16_t type = OB_VOID;
    uint32_t reserved;
    const int32_t result =
        source.DescribeColumn(number, name.receive(), label.receive(), &type, &column.width, &reserved);
    if (result < 0)
        return result;
    column.data.type = column_type(type, column.width);
    column.flags = type == OB_UINT || type == OB_ULONG ? Column::UNSIGNED : 0;
    column.precision = type == OB_DEC ? column.width : 0;
    // A column without a name is called by its number, such as col3 for the third. A missing label
    // stays empty.
    column.name = ZepString(name ? name->value : shr_format(u"col%d", number));
    column.label = ZepString(label ? label->value : u"");
    // The sequences get their full length now, because the cells are written by index later.
    column.nulls.set_length(rows);
    ColumnData::visit(column.data, [&](auto& values) { values.set_length(rows); });
    return KX_OK;
}

int32_t copy_number(IKX_ResultSet& source, uint32_t row, uint32_t number, Column& column) {
    constexpr double LONGLONG_LIMIT = 0x1p63;
    // These stand if the source fails without setting them, since the cell is written before the
    // result is looked at.
    double value = 0;
    uint32_t is_null = 0;
    const int32_t result = source.GetDataDouble(row + 1, number, &value, &is_null);
    column.nulls[row] = is_null;
    ColumnData::visit(column.data, [&]<class T>(ZepSeq<T>& values) {
        // Going through int64_t keeps the low bits of unsigned numbers: 4294967295 becomes -1 in
        // an int32_t, and as_double makes 4294967295 of it again by the flag. Numbers from 2^63
        // on, and NaN, which fails the comparison, become 0, as the cast would be undefined for
        // them.
        if constexpr (std::is_integral_v<T>)
            values[row] = static_cast<T>(
                !is_null && std::fabs(value) < LONGLONG_LIMIT ? static_cast<int64_t>(value) : 0);
        else if constexpr (std::is_floating_point_v<T>)
            values[row] = static_cast<T>(is_null ? 0 : value);
    });
    return result;
}

// Rows count from 0 here. No source gives the cells of a binary column, which so stay empty.
int32_t copy_cell(IKX_ResultSet& source, uint32_t row, uint32_t number, Column& column) {
    const auto copy = [&]<class Object>(int32_t (IKX_ResultSet::*get)(uint32_t, uint32_t, Object**),
                                        auto& values, const auto& convert) {
        Counted<Object> cell;
        // A cell without an object counts as null, whether the source said so or failed. The
        // result tells the two apart, and a failure ends the copying.
        const int32_t result = (source.*get)(row + 1, number, cell.receive());
        column.nulls[row] = !cell;
        if (cell)
            values[row] = convert(cell->value);
        return result;
    };
    ColumnData& data = column.data;
    switch (value_type(column)) {
    case OB_VOID: return KX_FAIL;
    case OB_BINARY: return KX_OK;
    case OB_STRING:
        return copy(&IKX_ResultSet::GetDataString, data.charValues,
                    [](const std::u16string& text) { return ZepString(text); });
    case OB_DEC:
        return copy(&IKX_ResultSet::GetDataDecimal, data.decimalValues, [](const ShrDecimal& decimal) {
            const std::vector<uint8_t> bytes = shr_dec_to_bytes(decimal);
            return BCD::Decimal(bytes.data(), static_cast<uint32_t>(bytes.size()));
        });
    case OB_DATE: return copy(&IKX_ResultSet::GetDataDate, data.dateValues, shr_date_to_ole);
    case OB_TIME: return copy(&IKX_ResultSet::GetDataTime, data.timeValues, shr_time_to_ole);
    case OB_DATETIME:
        return copy(&IKX_ResultSet::GetDataDateTime, data.timestampValues, [](const ShrDateTime& moment) {
            // A timestamp is two doubles, the day and the fraction of it, as GetDataDateTime
            // expects them.
            return MJD::Timestamp{shr_date_to_ole(moment), shr_time_to_ole(moment)};
        });
    // What is left are booleans, integers and floating numbers, which a source gives as doubles.
    default: return copy_number(source, row, number, column);
    }
}

// The cells are asked for row by row, as a source with a cursor likes it.
int32_t copy_from(IKX_ResultSet& source, ResultSet& table) {
    uint32_t columns = 0;
    // Failures are negative, so the lesser result is a failure if either call failed. The row
    // count must be known before describe gives the columns their length.
    int32_t result = std::min(source.GetColumnCount(&columns), source.GetRowCount(&table.rowCount));
    table.columns.set_length(columns);
    for (uint32_t i = 0; i < columns && result >= 0; ++i)
        result = describe(source, i + 1, table.rowCount, table.columns[i]);
    for (uint32_t row = 0; row < table.rowCount && result >= 0; ++row) {
        for (uint32_t i = 0; i < columns && result >= 0; ++i)
            result = copy_cell(source, row, i + 1, table.columns[i]);
    }
    return result;
}

void send(const ResultSet& table, ZepStream* stream) {
    // A stream that can't take such values itself gets nothing here; the table goes to the writer
    // that the ORB offers for this.
    if (stream->ops->values_on_stream)
        zep_write(stream, table);
    else
        TDS::Writer::_narrow(CORBA_ORB_init().resolve_initial_references("Zephra/TDS"))
            .write__ResultSet(table);
}

} // namespace

// Whoever reads a table makes room for its rows, so it may have no more than its columns really bring.
Counted<IKX_ResultSet> obZepResultSetRead(ZepStream* stream) {
    auto table = zep_read<ResultSet>(stream);
    uint32_t longest = 0;
    for (const Column& column : table.columns) {
        // The null flags count as well as the values. A table that claims a million rows while its
        // longest column has 3 entries is refused, and so is one that has rows but no columns.
        longest = std::max(longest, column.nulls.length());
        ColumnData::visit(column.data,
                          [&](const auto& values) { longest = std::max(longest, values.length()); });
    }
    // An earlier error of the stream is kept. The table is returned in either case, so the caller
    // has to look at the stream's code, as ZEP_VALUE_READER does through is_sound().
    if (table.rowCount > longest && stream->code == ZEP_OK)
        stream->code = ZEP_MARSHAL;
    return new CZEP_ResultSetImpl(std::move(table));
}

int32_t obZepResultSetWrite(IKX_ResultSet& source, ZepStream* stream) {
    // A table that came from a server goes on unchanged. Copying it would lose the cells of binary
    // columns and turn TinyInt into SmallInt.
    if (const auto* own = dynamic_cast<CZEP_ResultSetImpl*>(&source)) {
        send(own->table, stream);
        return KX_OK;
    }
    ResultSet copy;
    const int32_t result = copy_from(source, copy);
    // The copy is complete before anything is sent, so a source that fails midway leaves the
    // stream untouched.
    if (result >= 0)
        send(copy, stream);
    return result;
}
