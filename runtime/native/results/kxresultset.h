// Result sets: tables that a script object of the class `resultset` holds, whoever has made them.
//
// Rows and columns count from 1, and a column's type is a value type code. Results are tested by sign. A cell
// comes as an object with one reference, the caller's, or as null for a null cell.
#pragma once

#include "kx_counted.h"
#include "shr/values/shr_datetime.h"
#include "shr/values/shr_decimal.h"

#include <string>

class OB_OBJECT;
struct COB_THIS;
struct IKX_ResultSetAccessor;

constexpr int32_t KX_WRONG_COLUMN = static_cast<int32_t>(0x80070057); // It has another type, or isn't there.

// --- Cells -------------------------------------------------------------------------------------------------

template <class Value>
class KXCell final : public KX_COUNTED<> {
public:
    static KXCell* make(Value value) {
        auto* cell = new KXCell(std::move(value));
        cell->AddRef();
        return cell;
    }

    const Value value;

private:
    explicit KXCell(Value given) : value(std::move(given)) {}
};

using KXTextObject = KXCell<std::u16string>;
using KXMomentObject = KXCell<ShrDateTime>; // It is a date, a time, or both.
using KXDecimalObject = KXCell<ShrDecimal>;

// --- Tables ------------------------------------------------------------------------------------------------

struct IKX_ResultSet : KX_UNKNOWN {
    static constexpr KX_GUID ID = {
        0xD8B27656, 0x393B, 0x11D2, {0x92, 0xD4, 0x08, 0x00, 0x09, 0xDC, 0x1C, 0x95}};

    virtual int32_t GetRowCount(uint32_t* out) = 0;
    virtual int32_t GetColumnCount(uint32_t* out) = 0;
    // Each place for an answer may be null. What a source doesn't know is 0.
    virtual int32_t DescribeColumn(uint32_t column, KXTextObject** name, KXTextObject** second_name,
                                   uint16_t* type, uint32_t* extra, uint32_t* second_extra) = 0;
    virtual int32_t GetDataString(uint32_t row, uint32_t column, KXTextObject** out) = 0;
    virtual int32_t GetDataDateTime(uint32_t row, uint32_t column, KXMomentObject** out) = 0;
    virtual int32_t GetDataDate(uint32_t row, uint32_t column, KXMomentObject** out) = 0;
    virtual int32_t GetDataTime(uint32_t row, uint32_t column, KXMomentObject** out) = 0;
    // `GetDataDouble` reads booleans and all numbers but decimals.
    virtual int32_t GetDataDouble(uint32_t row, uint32_t column, double* out, uint32_t* is_null) = 0;
    virtual int32_t GetDataDecimal(uint32_t row, uint32_t column, KXDecimalObject** out) = 0;
    // Only the table of a record set takes over another's rows, and has the option 1.
    virtual int32_t CopyFrom(IKX_ResultSet* /*source*/) { return 0; }
    virtual int32_t GetOption(uint32_t* /*out*/) { return 0; }
};

// The script object keeps one reference until it ends or gets another table. It has none at first, and
// neither has an instance of another class.
IKX_ResultSet* kx_get_result_set(COB_THIS* ctx, OB_OBJECT* object);
void kx_set_result_set(COB_THIS* ctx, OB_OBJECT* object, IKX_ResultSet* table);

// Extension modules supply and read tables through accessors. Each adapter holds what it reads, and the
// second comes with one reference.
Counted<IKX_ResultSet> kx_result_set_over(IKX_ResultSetAccessor* accessor);
IKX_ResultSetAccessor* kx_open_accessor(IKX_ResultSet* table);
