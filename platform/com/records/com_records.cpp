#include "com/com_records.h"

#include "com/com_array.h"
#include "com/com_dispatch.h"
#include "shr/text/shr_text.h"

#include <algorithm>

namespace {

constexpr uint16_t GET = DISPATCH_PROPERTYGET;

template <class Object>
int32_t give(Object* object, ComVariant* result) {
    *result = com_variant(static_cast<IDispatch*>(object));
    return S_OK;
}

int32_t tell(const ComVariant& owned, ComVariant* result) {
    *result = owned;
    return S_OK;
}

// --- Record sets -------------------------------------------------------------------------------------------

struct Column {
    std::u16string name;
    int32_t type;
    int32_t size;

    uint16_t variant_type() const {
        if (type == adChar || type == adWChar || (type >= adVarChar && type <= adLongVarWChar))
            return VT_BSTR;
        if (type >= adDBDate && type <= adDBTimeStamp)
            return VT_DATE;
        if (type == adNumeric)
            return VT_DECIMAL;
        // The low numbers are those of the variant types.
        return type >= adSmallInt && type <= adUnsignedBigInt ? static_cast<uint16_t>(type) : VT_VARIANT;
    }
};

class RecordSet final : public ComDispatchObject<RecordSet> {
public:
    RecordSet();

    int32_t count() const { return static_cast<int32_t>(rows_.size()); }
    bool is_before_first() const { return rows_.empty() || position_ < 0; }
    bool is_behind_last() const { return rows_.empty() || position_ >= count(); }

    // A move that leaves the records stops just outside them, and none goes further from there.
    int32_t move(int64_t by, int32_t from) {
        if (rows_.empty() ||
            (from == adBookmarkCurrent && by && (by < 0 ? is_before_first() : is_behind_last())))
            return COM_NO_CURRENT_RECORD;
        const int64_t start = from == adBookmarkFirst ? 0 : from == adBookmarkLast ? count() - 1 : position_;
        position_ = static_cast<int32_t>(std::clamp<int64_t>(start + by, -1, count()));
        return S_OK;
    }

    void add() {
        position_ = count();
        for (ComValue& value : rows_.emplace_back(columns.size()))
            value.type = VT_NULL;
    }

    ComValue* cell(size_t column) {
        return is_before_first() || is_behind_last() ? nullptr : &rows_[position_][column];
    }

    std::vector<Column> columns;

private:
    std::vector<std::vector<ComValue>> rows_;
    int32_t position_ = 0;
};

class Field final : public ComDispatchObject<Field> {
public:
    Field(RecordSet& records, size_t index);

    const Column& column() const { return records_->columns[index_]; }

    int32_t get(ComVariant* result) const {
        const ComValue* cell = records_->cell(index_);
        return cell ? com_variant_copy(result, *cell) : COM_NO_CURRENT_RECORD;
    }

    int32_t put(const ComVariant& given) const {
        ComValue value({.type = VT_NULL, .ui8 = 0});
        if (given.type != VT_EMPTY && given.type != VT_NULL) {
            if (const int32_t result = com_variant_change(&value, given, column().variant_type()); result < 0)
                return result;
        }
        ComValue* cell = records_->cell(index_);
        if (cell)
            *cell = std::move(value);
        return cell ? S_OK : COM_NO_CURRENT_RECORD;
    }

private:
    const Counted<RecordSet> records_;
    const size_t index_;
};

int32_t find_field(RecordSet& records, const ComVariant& key, ComVariant* result) {
    const std::vector<Column>& columns = records.columns;
    size_t index = columns.size();
    if (key.type == VT_BSTR) {
        const auto is_named = [&](const Column& each) {
            return shr_names_equal(each.name, com_text_view(key.text));
        };
        index = std::ranges::find_if(columns, is_named) - columns.begin();
    } else if (ComValue number; com_variant_change(&number, key, VT_UI4) >= 0) {
        index = number.ui4;
    }
    return index < columns.size() ? give(new Field(records, index), result) : COM_NO_SUCH_FIELD;
}

class Fields final : public ComDispatchObject<Fields> {
public:
    explicit Fields(RecordSet& of);

    const Counted<RecordSet> records;
};

template <int BY, ComBookmark FROM>
int32_t move(void* self, ComVariant*, ComVariant*) {
    return RecordSet::of(self).move(BY, FROM);
}

// clang-format off
const ComMember FIELD_MEMBERS[] = {
    {DISPID_VALUE, u"Value", GET, VT_VARIANT, {},
     [](void* self, ComVariant*, ComVariant* out) { return Field::of(self).get(out); }},
    {DISPID_VALUE, u"Value", DISPATCH_PROPERTYPUT, VT_VOID, {{u"value", VT_VARIANT}},
     [](void* self, ComVariant* in, ComVariant*) { return Field::of(self).put(in[0]); }},
    {1, u"Name", GET, VT_BSTR, {},
     [](void* self, ComVariant*, ComVariant* out) { return tell(com_variant(Field::of(self).column().name), out); }},
    {2, u"Type", GET, VT_I4, {},
     [](void* self, ComVariant*, ComVariant* out) { return tell(com_variant(Field::of(self).column().type), out); }},
    {3, u"DefinedSize", GET, VT_I4, {},
     [](void* self, ComVariant*, ComVariant* out) { return tell(com_variant(Field::of(self).column().size), out); }},
};

const ComMember FIELDS_MEMBERS[] = {
    {DISPID_VALUE, u"Item", GET, VT_DISPATCH, {{u"index", VT_VARIANT}},
     [](void* self, ComVariant* in, ComVariant* out) { return find_field(*Fields::of(self).records, in[0], out); }},
    {1, u"Count", GET, VT_I4, {},
     [](void* self, ComVariant*, ComVariant* out) {
         return tell(com_variant(static_cast<int32_t>(Fields::of(self).records->columns.size())), out);
     }},
};

const ComMember RECORD_SET_MEMBERS[] = {
    {DISPID_VALUE, u"Fields", GET, VT_DISPATCH, {{u"index", VT_VARIANT, true}},
     [](void* self, ComVariant* in, ComVariant* out) {
         RecordSet& records = RecordSet::of(self);
         return in[0].type == VT_ERROR ? give(new Fields(records), out) : find_field(records, in[0], out);
     }},
    {1, u"RecordCount", GET, VT_I4, {},
     [](void* self, ComVariant*, ComVariant* out) { return tell(com_variant(RecordSet::of(self).count()), out); }},
    {2, u"BOF", GET, VT_BOOL, {},
     [](void* self, ComVariant*, ComVariant* out) {
         return tell(com_variant_bool(RecordSet::of(self).is_before_first()), out);
     }},
    {3, u"EOF", GET, VT_BOOL, {},
     [](void* self, ComVariant*, ComVariant* out) {
         return tell(com_variant_bool(RecordSet::of(self).is_behind_last()), out);
     }},
    {4, u"Move", DISPATCH_METHOD, VT_VOID, {{u"records", VT_I4}, {u"start", VT_I4, true}},
     [](void* self, ComVariant* in, ComVariant*) {
         return RecordSet::of(self).move(in[0].i4, in[1].type == VT_ERROR ? adBookmarkCurrent : in[1].i4);
     }},
    {5, u"MoveFirst", DISPATCH_METHOD, VT_VOID, {}, move<0, adBookmarkFirst>},
    {6, u"MoveLast", DISPATCH_METHOD, VT_VOID, {}, move<0, adBookmarkLast>},
    {7, u"MoveNext", DISPATCH_METHOD, VT_VOID, {}, move<1, adBookmarkCurrent>},
    {8, u"MovePrevious", DISPATCH_METHOD, VT_VOID, {}, move<-1, adBookmarkCurrent>},
    {9, u"AddNew", DISPATCH_METHOD, VT_VOID, {},
     [](void* self, ComVariant*, ComVariant*) {
         RecordSet::of(self).add();
         return S_OK;
     }},
    {10, u"Update", DISPATCH_METHOD, VT_VOID, {}, [](void*, ComVariant*, ComVariant*) { return S_OK; }},
};
// clang-format on

RecordSet::RecordSet() : ComDispatchObject(RECORD_SET_MEMBERS) {}
Fields::Fields(RecordSet& of) : ComDispatchObject(FIELDS_MEMBERS), records(&of) {}
Field::Field(RecordSet& records, size_t index)
    : ComDispatchObject(FIELD_MEMBERS), records_(&records), index_(index) {}

// --- Their makers ------------------------------------------------------------------------------------------

bool is_array(const ComVariant& value) {
    return value.type & VT_ARRAY && value.array;
}

std::optional<Column> read_column(const ComVariant& description) {
    constexpr uint16_t TYPES[] = {VT_BSTR, VT_I4, VT_I4};
    ComValue parts[std::size(TYPES)];
    if (!is_array(description) || com_array_count(description.array) < std::size(TYPES))
        return std::nullopt;
    for (size_t at = 0; at < std::size(TYPES); ++at) {
        if (com_variant_change(&parts[at], com_array_element(description.array, at), TYPES[at]) < 0)
            return std::nullopt;
    }
    return Column{std::u16string(com_text_view(parts[0].text)), parts[1].i4, parts[2].i4};
}

int32_t create_record_set(void*, ComVariant* in, ComVariant* result) {
    if (!is_array(in[0]))
        return DISP_E_TYPEMISMATCH;
    const Counted records(new RecordSet);
    for (size_t at = 0; at < com_array_count(in[0].array); ++at) {
        const std::optional<Column> column =
            read_column(com_variant_value(com_array_element(in[0].array, at)));
        if (!column)
            return E_INVALIDARG;
        records->columns.push_back(*column);
    }
    return give(records.get(), result);
}

const ComMember FACTORY_MEMBERS[] = {
    {1, u"CreateRecordSet", DISPATCH_METHOD, VT_DISPATCH, {{u"fields", VT_VARIANT}}, create_record_set}};

struct DataFactory final : ComDispatchObject<DataFactory> {
    DataFactory() : ComDispatchObject(FACTORY_MEMBERS) {}
};

// A connection would name another machine.
int32_t create_object(void*, ComVariant* in, ComVariant* result) {
    const bool is_known =
        shr_names_equal(com_text_view(in[0].text), u"RDSServer.DataFactory") && !com_text_length(in[1].text);
    return is_known ? give(new DataFactory, result) : REGDB_E_CLASSNOTREG;
}

const ComMember SPACE_MEMBERS[] = {{1,
                                    u"CreateObject",
                                    DISPATCH_METHOD,
                                    VT_DISPATCH,
                                    {{u"name", VT_BSTR}, {u"connection", VT_BSTR}},
                                    create_object}};

struct DataSpace final : ComDispatchObject<DataSpace> {
    DataSpace() : ComDispatchObject(SPACE_MEMBERS) {}
};

} // namespace

Counted<IClassFactory> com_record_set_factory() {
    return ComFactory<RecordSet>::make();
}

Counted<IClassFactory> com_data_space_factory() {
    return ComFactory<DataSpace>::make();
}
