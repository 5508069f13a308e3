// Result sets as the server exchanges them, column by column, and the writer to which a component hands its
// own. shr/values/shr_interchange.h tells what the bytes of a decimal and the numbers of a date mean.
#pragma once

#include "appserver/zepcorba.h"

namespace MJD {

using Date = double;
using Time = double;

struct Timestamp {
    Date date = 0;
    Time time = 0;

    static auto members(auto& self) { return std::tie(self.date, self.time); }
};

} // namespace MJD

namespace BCD {

using Binary = OctetSeq;
using Decimal = OctetSeq;

} // namespace BCD

namespace TabularResults {

// The type codes are those of ODBC.
enum class ColumnType : int32_t {
    Bit = -7,
    TinyInt = -6,
    BigInt = -5,
    LongVarBinary = -4,
    VarBinary = -3,
    Binary = -2,
    LongVarChar = -1,
    None = 0,
    Char = 1,
    Numeric = 2,
    Decimal = 3,
    Integer = 4,
    SmallInt = 5,
    Float = 6,
    Real = 7,
    Double = 8,
    VarChar = 12,
    Date = 91,
    Time = 92,
    Timestamp = 93,
};

// The type selects the one member that has the values, that of row 1 first. A peer may send fewer values than
// rows, or a type that selects none.
struct ColumnData {
    ColumnType type = ColumnType::None;
    ZepSeq<bool> bitValues;
    ZepSeq<uint8_t> tinyintValues;
    ZepSeq<int16_t> smallintValues;
    ZepSeq<int32_t> integerValues;
    ZepSeq<float> realValues;
    ZepSeq<double> doubleValues;
    ZepSeq<ZepString> charValues;
    ZepSeq<BCD::Binary> binaryValues;
    ZepSeq<BCD::Decimal> decimalValues;
    ZepSeq<MJD::Date> dateValues;
    ZepSeq<MJD::Time> timeValues;
    ZepSeq<MJD::Timestamp> timestampValues;

    // Calls the function with the selected member, if there is one.
    static void visit(auto& self, const auto& function) {
        switch (self.type) {
        case ColumnType::Bit: return function(self.bitValues);
        case ColumnType::TinyInt: return function(self.tinyintValues);
        case ColumnType::SmallInt: return function(self.smallintValues);
        case ColumnType::Integer: return function(self.integerValues);
        case ColumnType::Real: return function(self.realValues);
        case ColumnType::Float:
        case ColumnType::Double: return function(self.doubleValues);
        case ColumnType::LongVarChar:
        case ColumnType::Char:
        case ColumnType::VarChar: return function(self.charValues);
        case ColumnType::LongVarBinary:
        case ColumnType::VarBinary:
        case ColumnType::Binary: return function(self.binaryValues);
        case ColumnType::BigInt:
        case ColumnType::Numeric:
        case ColumnType::Decimal: return function(self.decimalValues);
        case ColumnType::Date: return function(self.dateValues);
        case ColumnType::Time: return function(self.timeValues);
        case ColumnType::Timestamp: return function(self.timestampValues);
        default: return;
        }
    }

    void read_from(ZepStream* stream);
    void write_to(ZepStream* stream) const;
};

struct Column {
    static constexpr uint32_t UNSIGNED = 0x80; // It is the only flag.

    uint32_t flags = 0, width = 0, precision = 0;
    ZepString name, label;
    ColumnData data;
    BooleanSeq nulls;

    // Rows count from 0 here. Those beyond the indicators aren't null.
    bool is_null(uint32_t row) const { return row < nulls.length() && nulls[row]; }

    static auto members(auto& self) {
        return std::tie(self.flags, self.width, self.precision, self.name, self.label, self.data, self.nulls);
    }
};

struct ResultSet {
    uint32_t rowCount = 0;
    ZepSeq<Column> columns;

    static auto members(auto& self) { return std::tie(self.rowCount, self.columns); }
};
using ResultSets = ZepSeq<ResultSet>;

} // namespace TabularResults

namespace TDS {

struct Writer : ZepProxy<Writer, "TDS::Writer"> {
    void write__ResultSets(const TabularResults::ResultSets& sets) const {
        return call<void>(__func__, sets);
    }
    void write__ResultSet(const TabularResults::ResultSet& set) const { return call<void>(__func__, set); }
};

} // namespace TDS
