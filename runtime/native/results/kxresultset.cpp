/*
 * Translates between two forms of a result table: an accessor, which pushes each cell into a
 * receiver, and an IKX_ResultSet, whose getters return typed values. CRsltSet puts the second form
 * over an accessor, and CRsltSetAccessor puts the first over any result set. Both read the column
 * types once, when they are made, and judge every later request for a cell by them. The functions
 * at the start tie a table to a script object, which holds a counted pointer to it in one of its
 * fields.
 */
#include "native/results/kxresultset.h"

#include "classes/instances/obobjloc.h"
#include "classes/types/obancest.h"
#include "engine/calls/fncall.h"
#include "native/extensions/kxstate.h"
#include "numbers/classes.h"
#include "numbers/fields.h"

#include <cmath>
#include <cstring>

// --- The script object -------------------------------------------------------------------------------------

IKX_ResultSet* kx_get_result_set(COB_THIS* ctx, OB_OBJECT* object) {
    // The field is read only after the class has proved to be the result set class or a
    // descendant. A null object or one of another class gives null.
    const OB_RUNTIME_CLASS* type = object ? ob_get_obinst_class_ref(ctx, object) : nullptr;
    if (!type ||
        !ob_is_an_ancestor(ctx, type->group, type->handle, ctx->sys_group, classes::resultset, nullptr))
        return nullptr;
    // No reference is added here, so the caller borrows the one that the object holds.
    return reinterpret_cast<IKX_ResultSet*>(ob_get_longptr_field(ctx, object, fields::resultset::resultset_));
}

void kx_set_result_set(COB_THIS* ctx, OB_OBJECT* object, IKX_ResultSet* table) {
    IKX_ResultSet* before = kx_get_result_set(ctx, object);
    // The new table gains its reference before the old one loses its own. If both are the same
    // table with a single reference, the other order would destroy it in between.
    if (table)
        table->AddRef();
    ob_set_longptr_field(ctx, object, fields::resultset::resultset_, reinterpret_cast<uintptr_t>(table));
    // Released last, when the field no longer points to it.
    if (before)
        before->Release();
}

// Storing null gives up the object's reference. If the field is empty already, nothing is
// released.
uint32_t KXADO_Destroy_Object(COB_THIS* ctx, uint32_t) {
    kx_set_result_set(ctx, ctx->curr_instance, nullptr);
    ot_no_return_val(ctx);
    return 1;
}

namespace {

// These types travel as a double, which holds each of them exactly, since the integers among them
// have at most 32 bits.
bool is_read_as_double(uint16_t type) {
    return type == OB_INT || type == OB_LONG || type == OB_FLOAT || type == OB_DOUBLE || type == OB_BOOL ||
           type == OB_UINT || type == OB_ULONG;
}

struct ColumnTypes : std::vector<uint16_t> {
    // Columns count from 1. With three columns, 0 and 4 both give 0 instead of an exception from
    // at().
    uint16_t of(uint32_t column) const { return column >= 1 && column <= size() ? at(column - 1) : 0; }
};

// --- A module's table for the engine -----------------------------------------------------------------------

// It keeps one cell of a column. What isn't delivered in the column's form is null.
class Receiver final : public IKX_RSItemData {
public:
    explicit Receiver(uint16_t type) : type_(type) {}

    void SetNull() override { is_null = true; }
    void SetData(uint32_t length, const void* data) override { is_null = !data || !read(length, data); }

    // Starts as true, so a cell that is never delivered reads as null.
    bool is_null = true;
    std::u16string text;
    ShrDateTime moment = {};
    double number = 0;

private:
    template <class Cell>
    static Cell load(const void* data) {
        Cell cell;
        // The data needn't be aligned for the cell's type, so its bytes are copied instead of
        // being read through a cast pointer.
        std::memcpy(&cell, data, sizeof cell);
        return cell;
    }

    // A date comes with an empty time and a time with an empty date, so the missing half is set to
    // zeros. The constant result lets the call follow a length check in one expression.
    bool set_moment(const KXDateCell& date, const KXTimeCell& time) {
        moment = shr_datetime_set(date.year, date.month, date.day, time.hour, time.minute, time.second,
                                  time.microsecond);
        return true;
    }

    bool read(uint32_t length, const void* data) {
        // A date or time cell of the wrong length yields false, which SetData turns into null.
        switch (type_) {
        case OB_DATE: return length == sizeof(KXDateCell) && set_moment(load<KXDateCell>(data), {});
        case OB_TIME: return length == sizeof(KXTimeCell) && set_moment({}, load<KXTimeCell>(data));
        case OB_DATETIME:
            return length == sizeof(KXDateTimeCell) &&
                   set_moment(load<KXDateTimeCell>(data).date, load<KXDateTimeCell>(data).time);
        case OB_INT: number = load<int16_t>(data); break;
        case OB_UINT: number = load<uint16_t>(data); break;
        case OB_LONG:
        case OB_BOOL: number = load<int32_t>(data); break;
        case OB_ULONG: number = load<uint32_t>(data); break;
        case OB_FLOAT: number = load<float>(data); break;
        case OB_DOUBLE: number = load<double>(data); break;
        default: {
            // Here the length counts UTF-16 units and not bytes. The text ends at the first zero:
            // four units `abc` and a zero give `abc`, and without a zero all units are taken.
            // Decimals arrive this way too.
            const std::u16string_view units(static_cast<const char16_t*>(data), length);
            text = units.substr(0, units.find(u'\0'));
        }
        }
        return true;
    }

    const uint16_t type_;
};

// A fault in the module makes the operation fail.
class CRsltSet final : public KX_COUNTED<IKX_ResultSet> {
public:
    explicit CRsltSet(IKX_ResultSetAccessor* accessor) : accessor_(accessor) {
        ask([&] { accessor_->AddRef(); });
        // Stays 0 if the module fails to count, and the table then has no columns.
        uint32_t columns = 0;
        GetColumnCount(&columns);
        // The size of `types_` is also the counter: at sizes 0, 1 and 2 the columns 1, 2 and 3 are
        // described. A column whose description fails still gets an entry, so the later ones keep
        // their places.
        for (uint16_t type; types_.size() < columns; types_.push_back(type))
            describe(static_cast<uint32_t>(types_.size() + 1), nullptr, &type, nullptr);
    }
    ~CRsltSet() override {
        ask([&] { accessor_->Release(); });
    }

    int32_t QueryInterface(const KX_GUID& interface, void** out) override {
        // Any other interface is left to the base class. For these two the caller receives a
        // reference of its own.
        if (interface != ID && interface != IID_IUnknown)
            return KX_COUNTED::QueryInterface(interface, out);
        AddRef();
        *out = static_cast<IKX_ResultSet*>(this);
        return KX_OK;
    }

    int32_t GetRowCount(uint32_t* out) override {
        *out = 0;
        return ask([&] { *out = accessor_->GetRowCount(); });
    }
    int32_t GetColumnCount(uint32_t* out) override {
        *out = 0;
        return ask([&] { *out = accessor_->GetColumnCount(); });
    }
    int32_t DescribeColumn(uint32_t column, KXTextObject** name, KXTextObject** second_name, uint16_t* type,
                           uint32_t* extra, uint32_t* second_extra) override {
        // The optional results are cleared before the column is checked, so they hold no stale
        // pointer after a failure. The second name and second extra value stay empty, because an
        // accessor has neither.
        if (second_name)
            *second_name = nullptr;
        if (second_extra)
            *second_extra = 0;
        if (name)
            *name = nullptr;
        if (column < 1 || column > types_.size())
            return KX_WRONG_COLUMN;
        // One unit longer than the longest name and filled with zeros, so a name that uses the
        // full size is still terminated.
        char16_t buffer[KX_COLUMN_NAME_SIZE + 1] = {};
        const int32_t result = describe(column, buffer, type, extra);
        if (name && result >= 0)
            *name = KXTextObject::make(buffer);
        return result;
    }

    int32_t GetDataString(uint32_t row, uint32_t column, KXTextObject** out) override {
        return fetch_object(row, column, OB_STRING, out, [](const Receiver& cell) { return cell.text; });
    }
    int32_t GetDataDateTime(uint32_t row, uint32_t column, KXMomentObject** out) override {
        return fetch_object(row, column, OB_DATETIME, out, std::mem_fn(&Receiver::moment));
    }
    int32_t GetDataDate(uint32_t row, uint32_t column, KXMomentObject** out) override {
        return fetch_object(row, column, OB_DATE, out, std::mem_fn(&Receiver::moment));
    }
    int32_t GetDataTime(uint32_t row, uint32_t column, KXMomentObject** out) override {
        return fetch_object(row, column, OB_TIME, out, std::mem_fn(&Receiver::moment));
    }
    int32_t GetDataDecimal(uint32_t row, uint32_t column, KXDecimalObject** out) override {
        // A decimal arrives as text. Text that can't be parsed gives an object holding
        // SHR_DEC_NULL, whereas a null cell gives no object at all.
        return fetch_object(row, column, OB_DEC, out, [](const Receiver& cell) {
            ShrDecimal number;
            return shr_dec_from_text(&number, cell.text.c_str()) ? number : SHR_DEC_NULL;
        });
    }
    int32_t GetDataDouble(uint32_t row, uint32_t column, double* out, uint32_t* is_null) override {
        Receiver cell(types_.of(column));
        // For a column of another type the module isn't asked. The cell then stays null, and the
        // caller gets 0 and the null mark along with the error.
        const int32_t result =
            is_read_as_double(types_.of(column)) ? fetch(row, column, &cell) : KX_WRONG_COLUMN;
        *is_null = cell.is_null;
        *out = cell.is_null ? 0 : cell.number;
        return result;
    }

private:
    static int32_t ask(const auto& question) {
        // Calls into the accessor go through here, so a fault in one becomes KX_FAIL, even in the
        // constructor and destructor, which can't return a result.
        return kx_run_guarded(u"CRsltSet", question) ? KX_OK : KX_FAIL;
    }

    int32_t describe(uint32_t column, char16_t* name, uint16_t* type, uint32_t* extra) const {
        // Remains the column's type if the module sets none.
        uint32_t code = OB_VOID;
        const int32_t result = ask([&] { accessor_->DescribeColumn(column, name, &code, extra); });
        if (type)
            *type = static_cast<uint16_t>(code);
        return result;
    }

    int32_t fetch(uint32_t row, uint32_t column, Receiver* cell) const {
        // Only a fault counts as a failure; a cell that the accessor doesn't deliver is a null.
        return ask([&] { accessor_->FetchItem(row, column, cell); });
    }

    template <class Object>
    int32_t fetch_object(uint32_t row, uint32_t column, uint16_t type, Object** out,
                         const auto& value_of) const {
        Receiver cell(type);
        // The type must match exactly, as nothing is converted: asking for a string from a date
        // column gives KX_WRONG_COLUMN. A null cell is a success with a null object.
        const int32_t result = types_.of(column) == type ? fetch(row, column, &cell) : KX_WRONG_COLUMN;
        *out = result < 0 || cell.is_null ? nullptr : Object::make(value_of(cell));
        return result;
    }

    // Holds one reference, added in the constructor and released in the destructor.
    IKX_ResultSetAccessor* const accessor_;
    ColumnTypes types_;
};

// --- Any table for a module --------------------------------------------------------------------------------

class CRsltSetAccessor final : public IKX_ResultSetAccessor {
public:
    explicit CRsltSetAccessor(IKX_ResultSet* table) : table_(table) {
        const uint32_t columns = GetColumnCount();
        for (uint32_t type; types_.size() < columns; types_.push_back(static_cast<uint16_t>(type)))
            DescribeColumn(static_cast<uint32_t>(types_.size() + 1), nullptr, &type, nullptr);
    }

    uint32_t AddRef() override { return ++references_; }
    uint32_t Release() override {
        // The count is kept in a local variable, because the member is gone once the object has
        // deleted itself.
        const uint32_t left = --references_;
        if (!left)
            delete this;
        return left;
    }

    uint32_t GetRowCount() override {
        uint32_t rows;
        // `rows` is read only if the call succeeded; a failing table counts as empty.
        return table_->GetRowCount(&rows) < 0 ? 0 : rows;
    }
    uint32_t GetColumnCount() override {
        uint32_t columns;
        return table_->GetColumnCount(&columns) < 0 ? 0 : columns;
    }
    void DescribeColumn(uint32_t column, char16_t* name, uint32_t* type, uint32_t* extra) override {
        Counted<KXTextObject> text;
        uint16_t code = OB_VOID;
        table_->DescribeColumn(column, name ? text.receive() : nullptr, nullptr, &code, extra, nullptr);
        // The caller's buffer needs room for KX_COLUMN_NAME_SIZE units. At most one fewer is
        // copied, and the number copied is where the zero goes: `id` puts it at index 2, and a
        // missing name at index 0.
        if (name)
            name[text ? text->value.copy(name, KX_COLUMN_NAME_SIZE - 1) : 0] = u'\0';
        if (type)
            *type = code;
    }

    uint32_t FetchItem(uint32_t row, uint32_t column, IKX_RSItemData* receiver) override {
        const auto fetch = [&]<class Object>(int32_t (IKX_ResultSet::*get)(uint32_t, uint32_t, Object**),
                                             const auto& cell_of) {
            // Released when this call ends, so the receiver has to copy what it is given during
            // SetData.
            Counted<Object> object;
            if ((*table_.*get)(row, column, object.receive()) < 0)
                return false;
            if (object)
                deliver(receiver, cell_of(object->value));
            else
                receiver->SetNull();
            return true;
        };
        const uint16_t type = types_.of(column);
        switch (type) {
        case OB_STRING: return fetch(&IKX_ResultSet::GetDataString, std::identity());
        case OB_DEC: return fetch(&IKX_ResultSet::GetDataDecimal, shr_dec_to_text);
        case OB_DATE: return fetch(&IKX_ResultSet::GetDataDate, date_cell);
        case OB_TIME: return fetch(&IKX_ResultSet::GetDataTime, time_cell);
        case OB_DATETIME: return fetch(&IKX_ResultSet::GetDataDateTime, date_time_cell);
        case OB_BINARY: return true;
        default: return is_read_as_double(type) && fetch_number(row, column, receiver);
        }
    }

private:
    static KXDateCell date_cell(const ShrDateTime& date) {
        return {static_cast<uint16_t>(date.year()), static_cast<uint16_t>(date.month()), date.day, 0};
    }
    static KXTimeCell time_cell(const ShrDateTime& time) {
        return {time.hour, time.minute, time.second, 0, time.microsecond};
    }
    static KXDateTimeCell date_time_cell(const ShrDateTime& moment) {
        return {date_cell(moment), time_cell(moment)};
    }

    static void deliver(IKX_RSItemData* receiver, const std::u16string& text) {
        // The length includes the closing zero, so `abc` is delivered as 4 units.
        receiver->SetData(static_cast<uint32_t>(text.size() + 1), text.c_str());
    }
    template <class Cell>
    static void deliver(IKX_RSItemData* receiver, const Cell& cell, uint32_t length = sizeof(Cell)) {
        receiver->SetData(length, &cell);
    }

    bool fetch_number(uint32_t row, uint32_t column, IKX_RSItemData* receiver) const {
        constexpr double LONGLONG_LIMIT = 0x1p63;
        double number;
        uint32_t is_null;
        if (table_->GetDataDouble(row, column, &number, &is_null) < 0)
            return false;
        // Converting a double outside the range of int64_t is undefined, so such numbers and NaN
        // become 0. Fractions are cut off: 2.9 gives 2.
        const int64_t whole =
            !is_null && std::fabs(number) < LONGLONG_LIMIT ? static_cast<int64_t>(number) : 0;
        const uint16_t type = types_.of(column);
        // Integers are delivered as bit patterns, so signed and unsigned types share a branch. An
        // OB_INT of -1 becomes 65535, whose two bytes read as int16_t are -1 again. It is passed
        // as 32 bits with a length of 2, which relies on the low half coming first in memory.
        if (is_null)
            receiver->SetNull();
        else if (type == OB_DOUBLE)
            deliver(receiver, number);
        else if (type == OB_FLOAT)
            deliver(receiver, static_cast<float>(number));
        else if (type == OB_INT || type == OB_UINT)
            deliver(receiver, uint32_t{static_cast<uint16_t>(whole)}, sizeof(uint16_t));
        else
            deliver(receiver, static_cast<uint32_t>(whole));
        return true;
    }

    const Counted<IKX_ResultSet> table_;
    ColumnTypes types_;
    std::atomic<uint32_t> references_ = 1;
};

} // namespace

Counted<IKX_ResultSet> kx_result_set_over(IKX_ResultSetAccessor* accessor) {
    return new CRsltSet(accessor);
}

// The accessor starts with one reference, which belongs to the caller; it is deleted when the last
// one is released.
IKX_ResultSetAccessor* kx_open_accessor(IKX_ResultSet* table) {
    return new CRsltSetAccessor(table);
}
