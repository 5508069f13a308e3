/*
 * Carries rows both ways between the runtime's result sets and COM record sets, whose members are
 * called by name through IDispatch. In one direction CADO_ResultSetImpl wraps a record set and
 * answers the getters of IKX_ResultSet by moving the cursor and converting the cell. In the other,
 * KXADO_RecordsetFromResultSet has RDS make an empty record set with matching fields and then adds
 * the rows. The TYPES table serves both directions, and the script functions at the end attach
 * such tables to objects.
 */
#include "ole/results/kxado.h"

#include "classes/instances/obcreate.h"
#include "com/com_array.h"
#include "com/com_records.h"
#include "engine/calls/fncall.h"
#include "numbers/classes.h"
#include "ole/client/kxroidsp.h"
#include "ole/values/kxoleut.h"

#include <algorithm>
#include <cmath>

namespace {

// The first row of a value type tells the field that is made for it.
struct TypePair {
    ComFieldType field;
    uint16_t value;
};
// Searched from the top in both directions, so the order of rows matters. OB_INT becomes
// adSmallInt because that row stands before adTinyInt, while either field type reads back as
// OB_INT.
constexpr TypePair TYPES[] = {
    {adSmallInt, OB_INT},       {adTinyInt, OB_INT},          {adInteger, OB_LONG},
    {adSingle, OB_FLOAT},       {adDouble, OB_DOUBLE},        {adCurrency, OB_DEC},
    {adDecimal, OB_DEC},        {adNumeric, OB_DEC},          {adWChar, OB_STRING},
    {adBSTR, OB_STRING},        {adChar, OB_STRING},          {adVarChar, OB_STRING},
    {adLongVarChar, OB_STRING}, {adVarWChar, OB_STRING},      {adLongVarWChar, OB_STRING},
    {adBoolean, OB_BOOL},       {adUnsignedTinyInt, OB_BYTE}, {adUnsignedSmallInt, OB_UINT},
    {adUnsignedInt, OB_ULONG},  {adBigInt, OB_LONGLONG},      {adBinary, OB_BINARY},
    {adDBDate, OB_DATE},        {adDBTime, OB_TIME},          {adDBTimeStamp, OB_DATETIME},
};

// Wider than TYPES: adGUID, for instance, is known here but has no value type. The ranges lean on
// the numeric order of ADO's type codes. read() uses this to choose between its two error codes.
bool is_known(int32_t type) {
    return type == adEmpty || (type >= adSmallInt && type <= adDecimal) ||
           (type >= adTinyInt && type <= adUnsignedBigInt) || type == adFileTime || type == adGUID ||
           (type >= adBinary && type <= adVarNumeric) || (type >= adVarChar && type <= adLongVarBinary);
}

// All that GetDataDouble reads counts as a double.
uint16_t getter_type(uint16_t type) {
    // Decimals are numbers too, but they have a getter of their own that keeps their digits.
    // Booleans are added by hand, so a boolean column is read with GetDataDouble.
    const bool is_number = ot_type_attr(type) == OT_ATTR_NUMBER && type != OB_DEC;
    return is_number || type == OB_BOOL ? uint16_t{OB_DOUBLE} : type;
}

// The way from an object through its members. After a failure the further steps do nothing.
class Path {
public:
    // A null object is accepted here, and the first step then gives E_POINTER.
    explicit Path(IDispatch* object) : value(com_variant(object)) {}

    // The default flags let one call reach a name whether the object offers it as a method or as a
    // property. A put must pass its own flag.
    Path& step(const char16_t* name, std::initializer_list<ComVariant> arguments = {},
               uint16_t flags = DISPATCH_METHOD | DISPATCH_PROPERTYGET) {
        // The answer goes into a separate value because object() still points into `value` during
        // the call. Moving it over afterwards lets go of the parent object. After a failure `next`
        // is empty, so `value` is emptied as well.
        ComValue next;
        if (result >= 0)
            result = object() ? com_call(object(), name, flags, arguments, &next) : E_POINTER;
        value = std::move(next);
        return *this;
    }
    // Columns count from 1 and the Item index from 0, so column 1 asks for Item(0). The index must
    // go as a signed integer, since a text would be looked up as a field name. The range isn't
    // checked here.
    Path& field(uint32_t column) {
        return step(u"Fields").step(u"Item", {com_variant(static_cast<int32_t>(column - 1))});
    }

    // A step from anything but an object, such as a number or an empty value, therefore ends in
    // E_POINTER.
    IDispatch* object() const { return value.type == VT_DISPATCH ? value.dispatch : nullptr; }
    // Converts in place and keeps an earlier failure, so a chain needs just one check at its end.
    int32_t as(uint16_t type) {
        return result = result < 0 ? result : com_variant_change(&value, value, type);
    }
    // The output is written in either case, with 0 after a failure.
    int32_t as_number(uint32_t* out) {
        *out = as(VT_I4) < 0 ? 0 : value.ui4;
        return result;
    }

    ComValue value;
    int32_t result = S_OK;
};

// --- A record set as a result set --------------------------------------------------------------------------

class CADO_ResultSetImpl final : public KX_COUNTED<IKX_ResultSet> {
public:
    // An identity for this very class. com_query uses it to tell this table from another
    // implementation of IKX_ResultSet, which is how KXADO_GetRecordSet gets at the record set
    // inside.
    static constexpr KX_GUID IID = {
        0x1304CC7C, 0x3E8A, 0x11D2, {0x97, 0xE3, 0, 0x60, 0xB0, 0x1B, 0x83, 0xCF}};

    // Without a record set the table has 0 rows and 0 columns, and reading a cell gives E_POINTER.
    // CopyFrom can supply one later.
    explicit CADO_ResultSetImpl(IDispatch* records = nullptr) : records_(records) {}

    // The pointer is borrowed: it is good as long as this table keeps its record set.
    IDispatch* GetRecordset() const { return records_.get(); }

    // The temporary Counted takes a reference and detach() passes it on to the caller, as
    // QueryInterface has to.
    int32_t QueryInterface(const KX_GUID& interface, void** out) override {
        if (interface != IID && interface != ID && interface != IID_IUnknown)
            return KX_COUNTED::QueryInterface(interface, out);
        *out = Counted(this).detach();
        return S_OK;
    }

    int32_t GetRowCount(uint32_t* out) override {
        *out = 0;
        return records_ ? path().step(u"RecordCount").as_number(out) : S_OK;
    }
    int32_t GetColumnCount(uint32_t* out) override {
        *out = 0;
        return records_ ? path().step(u"Fields").step(u"Count").as_number(out) : S_OK;
    }

    // Any output may be null, and CreateRecordset does leave some out. The name is cleared at the
    // start, but type and width are written only when every step has succeeded.
    int32_t DescribeColumn(uint32_t column, KXTextObject** name, KXTextObject** second_name, uint16_t* type,
                           uint32_t* width, uint32_t* second_extra) override {
        const auto tell = [](auto* out, auto value) {
            if (out)
                *out = value;
        };
        tell(name, nullptr);
        tell(second_name, nullptr);
        tell(second_extra, 0u);
        uint32_t field_type, size;
        // This path has a name of its own because the text is read from its value at the end. The
        // other two are temporaries that are needed just for a number.
        Path named = path();
        // type_of comes first since it also checks the column's range, on which the steps after it
        // rely.
        int32_t result = type_of(column, &field_type);
        if (result >= 0)
            result = path().field(column).step(u"DefinedSize").as_number(&size);
        if (result >= 0)
            result = named.field(column).step(u"Name").as(VT_BSTR);
        if (result < 0)
            return result;
        // A field type without a counterpart is described as OB_VOID and isn't an error here.
        // Reading a cell of it is.
        tell(type, CADO_AdoTypeToKXType(static_cast<int32_t>(field_type)));
        // Just the low 16 bits are kept. A long text field with a DefinedSize of 0x7FFFFFFF gives
        // a width of 65535.
        tell(width, static_cast<uint16_t>(size));
        if (name)
            *name = KXTextObject::make(std::u16string(com_text_view(named.value.text)));
        return S_OK;
    }

    int32_t GetDataString(uint32_t row, uint32_t column, KXTextObject** out) override {
        ComValue value;
        // A null cell gives success with a null object. After a failure the object is null too, so
        // the caller must look at the result to tell the two apart.
        const int32_t result = read(row, column, OB_STRING, VT_BSTR, &value);
        *out =
            value.type == VT_BSTR ? KXTextObject::make(std::u16string(com_text_view(value.text))) : nullptr;
        return result;
    }
    int32_t GetDataDateTime(uint32_t row, uint32_t column, KXMomentObject** out) override {
        return read_moment(row, column, OB_DATETIME, out);
    }
    int32_t GetDataDate(uint32_t row, uint32_t column, KXMomentObject** out) override {
        return read_moment(row, column, OB_DATE, out);
    }
    int32_t GetDataTime(uint32_t row, uint32_t column, KXMomentObject** out) override {
        return read_moment(row, column, OB_TIME, out);
    }
    int32_t GetDataDouble(uint32_t row, uint32_t column, double* out, uint32_t* is_null) override {
        ComValue value;
        // Numbers of every width and booleans come this way, converted to VT_R8. If the value is
        // still empty, the cell was null or the read failed; both set is_null and give 0.
        const int32_t result = read(row, column, OB_DOUBLE, VT_R8, &value);
        *is_null = value.type != VT_R8;
        *out = *is_null ? 0 : value.r8;
        return result;
    }
    int32_t GetDataDecimal(uint32_t row, uint32_t column, KXDecimalObject** out) override {
        ComValue value;
        const int32_t result = read(row, column, OB_DEC, VT_DECIMAL, &value);
        *out = value.type == VT_DECIMAL ? KXDecimalObject::make(com_decimal_of(value)) : nullptr;
        return result;
    }

    int32_t CopyFrom(IKX_ResultSet* source) override {
        // A failed copy writes null into records_, which leaves this table without rows or
        // columns.
        return KXADO_RecordsetFromResultSet(source, records_.receive());
    }
    int32_t GetOption(uint32_t* out) override {
        *out = 1;
        return S_OK;
    }

private:
    // Each chain starts again from the record set, because a step replaces the object it came
    // from.
    Path path() const { return Path(records_.get()); }

    int32_t type_of(uint32_t column, uint32_t* out) {
        uint32_t columns;
        if (const int32_t result = GetColumnCount(&columns); result < 0)
            return result;
        // The subtraction is unsigned, so one comparison covers both ends: column 0 wraps to
        // 4294967295 and is refused like a column beyond the last.
        return column - 1 < columns ? path().field(column).step(u"Type").as_number(out) : E_INVALIDARG;
    }

    // The value stays empty for a null cell.
    int32_t read(uint32_t row, uint32_t column, uint16_t wanted, uint16_t variant_type, ComValue* out) {
        uint32_t rows, type;
        // GetRowCount would report success with 0 rows when there is no record set, so that case
        // is told apart here.
        int32_t result = records_ ? GetRowCount(&rows) : E_POINTER;
        // Row 0 wraps round and is refused, in the same way as column 0 in type_of. `type` is set
        // only if this succeeds.
        if (result >= 0)
            result = row - 1 < rows ? type_of(column, &type) : E_INVALIDARG;
        if (result < 0)
            return result;
        // The getter has to suit the column: an adInteger column answers GetDataDouble and refuses
        // GetDataString with E_INVALIDARG. E_FAIL is left for codes that is_known doesn't list.
        if (getter_type(CADO_AdoTypeToKXType(static_cast<int32_t>(type))) != wanted)
            return is_known(static_cast<int32_t>(type)) ? E_INVALIDARG : E_FAIL;
        // The move runs on a path of its own, since its empty answer would replace the record set
        // in `cell`. Its result is copied over, so a failed move stops the steps that follow.
        // Moving is relative to the first record: row 3 is Move(2, adBookmarkFirst). The record
        // set's current row is changed by this, also for others who hold it.
        Path cell = path();
        cell.result =
            path().step(u"Move", {com_variant(int32_t(row - 1)), com_variant(adBookmarkFirst)}).result;
        cell.field(column).step(u"Value");
        // A null is left out of the conversion, which would fail on it. The call then succeeds and
        // `out` stays empty.
        if (cell.value.type != VT_NULL && cell.as(variant_type) >= 0)
            *out = std::move(cell.value);
        return cell.result;
    }

    int32_t read_moment(uint32_t row, uint32_t column, uint16_t type, KXMomentObject** out) {
        *out = nullptr;
        ComValue value;
        const int32_t result = read(row, column, type, VT_DATE, &value);
        // Covers a null cell, where the result is a success, as well as a failed read.
        if (value.type != VT_DATE)
            return result;
        // A VT_DATE is a double that counts days, hence r8. A value that can't be expressed as a
        // moment is reported as an overflow.
        const std::optional<ShrDateTime> moment = KXOLE_DateToDateTime(value.r8, type);
        *out = moment ? KXMomentObject::make(*moment) : nullptr;
        return moment ? S_OK : DISP_E_OVERFLOW;
    }

    Counted<IDispatch> records_;
};

// --- A result set into a new record set --------------------------------------------------------------------

// The array takes the values over.
ComValue array_of(std::span<ComValue> values) {
    // One dimension with lower bound 0. release() gives up each value as it enters the array, so
    // that it isn't freed twice.
    const ComBounds bounds[] = {{static_cast<uint32_t>(values.size()), 0}};
    ComArray* array = com_array_make(VT_VARIANT, bounds);
    for (size_t at = 0; array && at < values.size(); ++at)
        *com_array_element(array, at).variant = values[at].release();
    return ComValue(com_variant(array));
}

// RDS wants an array with one entry for each field, and each entry is itself an array of name,
// type, size and nullability in that order. `types` gets one element per column, and FillRows
// later relies on that order.
int32_t CreateRecordset(IKX_ResultSet& source, std::vector<uint16_t>& types, Counted<IDispatch>* out) {
    uint32_t count;
    if (const int32_t result = source.GetColumnCount(&count); result < 0)
        return result;
    std::vector<ComValue> fields;
    for (uint32_t column = 1; column <= count; ++column) {
        Counted<KXTextObject> name;
        uint32_t width = 0;
        // The address of the new element is good for this call alone, as a later emplace_back may
        // move the vector's storage.
        const int32_t result =
            source.DescribeColumn(column, name.receive(), nullptr, &types.emplace_back(), &width, nullptr);
        if (result < 0)
            return result;
        // Types and widths go as VT_I2, so a width of 65535 is passed as -1.
        const auto word = [](auto number) {
            return ComValue({.type = VT_I2, .i2 = static_cast<int16_t>(number)});
        };
        // A column without a name is called after its number, such as "col2". Every field is
        // nullable, because any cell of the source may be null.
        ComValue parts[] = {ComValue(com_variant(name ? name->value : shr_format(u"col%d", column))),
                            word(CADO_KXTypeToAdoType(types.back())), word(width),
                            ComValue(com_variant_bool(true))};
        fields.push_back(array_of(parts));
    }

    Counted<IDispatch> space;
    // When the name isn't registered, the null class goes to com_create and the failure comes from
    // there.
    const KX_GUID space_class = com_class_of_prog_id(u"RDS.DataSpace").value_or(IID_NULL);
    const int32_t created =
        com_create(space_class, nullptr, CLSCTX_INPROC_SERVER, IDispatch::IID, com_receive(space));
    Path path(space.get());
    // Taking over the result of com_create makes the next steps do nothing when there is no data
    // space.
    path.result = created;
    path.step(u"CreateObject", {ComValue(com_variant(u"RDSServer.DataFactory")), ComValue(com_variant(u""))})
        .step(u"CreateRecordSet", {array_of(fields)});
    *out = path.object();
    // A call that succeeds without giving an object is turned into a failure, so callers may use
    // `out` after any success.
    return path.result < 0 || *out ? path.result : E_NOINTERFACE;
}

// One body for texts, decimals and moments: `get` picks the getter and `variant_of` the
// conversion, which may return a plain variant or an optional. An empty optional means that the
// value doesn't fit and gives DISP_E_OVERFLOW. With a null cell `out` keeps the null it came with.
template <class Cell>
int32_t fetch_cell(IKX_ResultSet& source, int32_t (IKX_ResultSet::*get)(uint32_t, uint32_t, Cell**),
                   uint32_t row, uint32_t column, ComVariant* out, const auto& variant_of) {
    Counted<Cell> cell;
    const int32_t result = (source.*get)(row, column, cell.receive());
    if (!cell)
        return result;
    const std::optional<ComVariant> value = variant_of(cell->value);
    *out = value.value_or(*out);
    return value ? S_OK : DISP_E_OVERFLOW;
}

// The field changes a number to its own type. `out` is null before.
int32_t fetch(IKX_ResultSet& source, uint32_t row, uint32_t column, uint16_t type, ComVariant* out) {
    const auto date = [type](const ShrDateTime& moment) {
        const std::optional<double> days = KXOLE_DateTimeToDate(moment, type);
        return days ? std::optional(com_variant(*days)) : std::nullopt;
    };
    // Choosing by getter rather than by type brings booleans and all numbers but decimals into one
    // case.
    switch (getter_type(type)) {
    case OB_DOUBLE: {
        double number;
        uint32_t is_null;
        const int32_t result = source.GetDataDouble(row, column, &number, &is_null);
        // Whole-number types are cut toward zero before the field converts the double: 2.7 in an
        // OB_LONG column goes out as 2, and -2.7 as -2.
        if (result >= 0 && !is_null)
            *out = type == OB_BOOL
                       ? com_variant_bool(number != 0)
                       : com_variant(type == OB_FLOAT || type == OB_DOUBLE ? number : std::trunc(number));
        return result;
    }
    // The field for a decimal was made as adDouble, so the value is sent as a double.
    case OB_DEC:
        return fetch_cell(source, &IKX_ResultSet::GetDataDecimal, row, column, out,
                          [](const ShrDecimal& number) { return com_variant(shr_dec_to_double(number)); });
    case OB_STRING:
        return fetch_cell(source, &IKX_ResultSet::GetDataString, row, column, out,
                          [](const std::u16string& text) { return com_variant(text); });
    case OB_DATE: return fetch_cell(source, &IKX_ResultSet::GetDataDate, row, column, out, date);
    case OB_TIME: return fetch_cell(source, &IKX_ResultSet::GetDataTime, row, column, out, date);
    case OB_DATETIME: return fetch_cell(source, &IKX_ResultSet::GetDataDateTime, row, column, out, date);
    case OB_BINARY: *out = {}; return S_OK;
    // Reached for a type such as OB_VOID. It ends the whole copy at the first row, though a source
    // without rows gets through.
    default: return E_FAIL;
    }
}

int32_t PutItem(IKX_ResultSet& source, uint32_t row, uint32_t column, uint16_t type, IDispatch* records) {
    // Starting from VT_NULL makes a null cell a database null in the field. An empty variant would
    // be a different value.
    ComValue value({.type = VT_NULL, .ui8 = 0});
    const int32_t result = fetch(source, row, column, type, &value);
    return result < 0 ? result
                      : Path(records).field(column).step(u"Value", {value}, DISPATCH_PROPERTYPUT).result;
}

// The first row is the current one then, as in a record set that has just been opened: whoever reads on until
// EOF sees all rows.
int32_t FillRows(IKX_ResultSet& source, std::span<const uint16_t> types, IDispatch* records) {
    // Stays unset if GetRowCount fails, which is why the loop and the last line test `result`
    // before they read it.
    uint32_t rows;
    int32_t result = source.GetRowCount(&rows);
    for (uint32_t row = 0; result >= 0 && row < rows; ++row) {
        // No Update is called: in ADO a further AddNew, or the MoveFirst at the end, saves the row
        // that is being edited.
        result = Path(records).step(u"AddNew").result;
        for (uint32_t column = 0; result >= 0 && column < types.size(); ++column)
            result = PutItem(source, row + 1, column + 1, types[column], records);
    }
    // MoveFirst is an error on an empty record set, so a source without rows skips it.
    return result < 0 || rows == 0 ? result : Path(records).step(u"MoveFirst").result;
}

int16_t script_result(bool has_succeeded) {
    return has_succeeded ? 1 : -1;
}

// A null argument fails the call.
uint32_t call_with_object(COB_THIS* ctx, bool (*body)(COB_THIS*, OB_OBJECT* self, OB_OBJECT* argument)) {
    // Takes the script's one argument. `body` is a plain function pointer, so the lambdas given to
    // it can't capture anything and receive the context as a parameter.
    const FnValue argument(ctx, ot_get_next_evaled_arg_no_convert(ctx));
    return !argument.is_null() &&
           fn_return(ctx, script_result(body(ctx, ctx->curr_instance, argument.as<OB_OBJECT*>())));
}

} // namespace

uint16_t CADO_AdoTypeToKXType(int32_t field_type) {
    const auto* found = std::ranges::find(TYPES, field_type, &TypePair::field);
    return found == std::end(TYPES) ? uint16_t{OB_VOID} : found->value;
}

int32_t CADO_KXTypeToAdoType(uint16_t value_type) {
    // These two are settled before the table, which would give adSingle and adCurrency. The fields
    // then match the doubles that fetch() sends.
    if (value_type == OB_FLOAT || value_type == OB_DEC)
        return adDouble;
    const auto* found = std::ranges::find(TYPES, value_type, &TypePair::value);
    return found == std::end(TYPES) ? adEmpty : found->field;
}

OB_OBJECT* KXADO_CreateResultSetFromDISPATCH(COB_THIS* ctx, IDispatch* record_set) {
    OB_OBJECT* instance = nullptr;
    if (ob_instantiate_system_object(ctx, classes::resultset, &instance) && instance)
        kx_set_result_set(ctx, instance, new CADO_ResultSetImpl(record_set));
    return instance;
}

int32_t KXADO_RecordsetFromResultSet(IKX_ResultSet* source, IDispatch** out) {
    // Declared first so that it is destroyed last, when the objects below have already been
    // released.
    const OleThreadScope entered;
    std::vector<uint16_t> types;
    Counted<IDispatch> records;
    // A failure in either stage gives null: a record set that is partly filled is released and
    // never handed out.
    int32_t result = source ? CreateRecordset(*source, types, &records) : E_POINTER;
    if (result >= 0)
        result = FillRows(*source, types, records.get());
    *out = result < 0 ? nullptr : records.detach();
    return result;
}

int32_t KXADO_GetObInstRecordsetDispatch(COB_THIS* ctx, OB_OBJECT* instance, IDispatch** out) {
    // An instance without a result set needs no test of its own, as the null source fails the call
    // below.
    const Counted table(kx_get_result_set(ctx, instance));
    return KXADO_RecordsetFromResultSet(table.get(), out) < 0 ? E_FAIL : S_OK;
}

// --- The functions of ADOResultSet -------------------------------------------------------------------------

uint32_t KXADO_SetRecordSet(COB_THIS* context, uint32_t) {
    return call_with_object(context, [](COB_THIS* ctx, OB_OBJECT* self, OB_OBJECT* object) {
        IDispatch* records = KXROI_ConnectedObject(ctx, object);
        // The table is replaced even if the argument has no connected object. It is then empty,
        // and the script gets -1.
        kx_set_result_set(ctx, self, new CADO_ResultSetImpl(records));
        return records != nullptr;
    });
}

uint32_t KXADO_GetRecordSet(COB_THIS* context, uint32_t) {
    return call_with_object(context, [](COB_THIS* ctx, OB_OBJECT* self, OB_OBJECT* object) {
        // Null when the object's table isn't a CADO_ResultSetImpl, for there is no record set to
        // hand out then.
        const auto table = com_query<CADO_ResultSetImpl>(kx_get_result_set(ctx, self));
        KXROIDISPATCHER* dispatcher = KXROI_DispatcherOfInstance(ctx, object);
        // Assign gives 0 on success, hence the negation.
        return table && table->GetRecordset() && dispatcher && !dispatcher->Assign(table->GetRecordset());
    });
}

uint32_t KXADO_SetResultSet(COB_THIS* context, uint32_t) {
    return call_with_object(context, [](COB_THIS* ctx, OB_OBJECT* self, OB_OBJECT* object) {
        // Held before the table of `self` is replaced, so the old rows are still there when an
        // object is given as its own argument.
        const Counted source(kx_get_result_set(ctx, object));
        const Counted table(new CADO_ResultSetImpl);
        // Set before the copying, so a failed copy leaves `self` with an empty table in place of
        // its former one.
        kx_set_result_set(ctx, self, table.get());
        return table->CopyFrom(source.get()) >= 0;
    });
}
