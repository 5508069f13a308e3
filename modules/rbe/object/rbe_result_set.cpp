// Rows as a result set, and an object made from one.
#include "native/results/kxresultset.h"
#include "rbe/rbe_operations.h"

#include <algorithm>

namespace rbe {
namespace {

// The first line of a field's type tells how it is described.
constexpr std::pair<RbType, OB_VALUE_TYPE> VALUE_TYPES[] = {
    {RbType::String, OB_STRING}, {RbType::Number, OB_DOUBLE},   {RbType::DateTime, OB_DATETIME},
    {RbType::Date, OB_DATE},     {RbType::Time, OB_TIME},       {RbType::Decimal, OB_DEC},
    {RbType::Real, OB_FLOAT},    {RbType::Long, OB_LONG},       {RbType::ULong, OB_ULONG},
    {RbType::Long, OB_INT},      {RbType::Long, OB_UINT},       {RbType::Long, OB_BYTE},
    {RbType::Long, OB_BOOL},     {RbType::Number, OB_LONGLONG}, {RbType::String, OB_CHAR},
};
using ValueType = std::pair<RbType, OB_VALUE_TYPE>;

// It is a copy, and so may outlive the object.
class CopiedRows final : public KX_COUNTED<IKX_ResultSet> {
public:
    CopiedRows(const Object& object, RbBuffer buffer)
        : definition_(object.kept_definition()), rows_(object.empty_rows()) {
        std::vector<Slot> slots = object.rows().slots(buffer);
        for (Slot& slot : slots)
            slot = rows_.make_copy(object.rows(), slot);
        rows_.place(slots);
    }

    int32_t GetRowCount(uint32_t* out) override { return answer(out, rows_.count()); }
    int32_t GetColumnCount(uint32_t* out) override { return answer(out, rows_.column_count()); }

    int32_t DescribeColumn(uint32_t column, KXTextObject** name, KXTextObject** second_name, uint16_t* type,
                           uint32_t* extra, uint32_t* second_extra) override {
        if (!has_column(column))
            return KX_WRONG_COLUMN;
        const Item& field = definition_->item(static_cast<RbColumn>(column));
        if (name)
            *name = KXTextObject::make(field.name);
        if (second_name)
            *second_name = KXTextObject::make(field.title);
        answer(type, std::ranges::find(VALUE_TYPES, field.type, &ValueType::first)->second);
        answer(extra, 0);
        return answer(second_extra, 0);
    }

    int32_t GetDataString(uint32_t row, uint32_t column, KXTextObject** out) override {
        return cell(row, column, RbType::String, out);
    }
    int32_t GetDataDateTime(uint32_t row, uint32_t column, KXMomentObject** out) override {
        return cell(row, column, RbType::DateTime, out);
    }
    int32_t GetDataDate(uint32_t row, uint32_t column, KXMomentObject** out) override {
        return cell(row, column, RbType::Date, out);
    }
    int32_t GetDataTime(uint32_t row, uint32_t column, KXMomentObject** out) override {
        return cell(row, column, RbType::Time, out);
    }
    int32_t GetDataDecimal(uint32_t row, uint32_t column, KXDecimalObject** out) override {
        return cell(row, column, RbType::Decimal, out);
    }

    int32_t GetDataDouble(uint32_t row, uint32_t number, double* out, uint32_t* is_null) override {
        const Column* column = column_at(row, number);
        if (!column || !rb_is_number(column->type))
            return KX_WRONG_COLUMN;
        const Slot slot = rows_.slot(row);
        answer(is_null, column->is_null(slot));
        return answer(out, column->is_null(slot) ? 0 : column->number(slot));
    }

private:
    template <class T>
    static int32_t answer(T* out, auto value) {
        if (out)
            *out = static_cast<T>(value);
        return 0;
    }

    bool has_column(uint32_t column) const { return column >= 1 && column <= uint32_t(rows_.column_count()); }

    const Column* column_at(uint32_t row, uint32_t column) const {
        return has_column(column) && rows_.has(row) ? &rows_.column(static_cast<RbColumn>(column)) : nullptr;
    }

    template <class T>
    int32_t cell(uint32_t row, uint32_t number, RbType type, KXCell<T>** out) const {
        const Column* column = column_at(row, number);
        if (!column || column->type != type)
            return KX_WRONG_COLUMN;
        Value value = column->value(rows_.slot(row));
        if (auto* moment = std::get_if<ShrDateTime>(&value))
            *moment = unmarked(*moment);
        *out = is_null(value) ? nullptr : KXCell<T>::make(std::get<T>(value));
        return 0;
    }

    DefinitionPtr definition_;
    Rows rows_;
};

void check(int32_t result) {
    if (result < 0)
        throw Mistake{};
}

Value read_cell(IKX_ResultSet& table, uint32_t row, uint32_t column, RbType type) {
    const auto through = [&]<class T>(int32_t (IKX_ResultSet::*get)(uint32_t, uint32_t, KXCell<T>**)) {
        Counted<KXCell<T>> cell;
        check((table.*get)(row, column, cell.receive()));
        return cell ? Value(cell->value) : Value();
    };
    switch (type) {
    case RbType::String: return through(&IKX_ResultSet::GetDataString);
    case RbType::DateTime: return through(&IKX_ResultSet::GetDataDateTime);
    case RbType::Date: return through(&IKX_ResultSet::GetDataDate);
    case RbType::Time: return through(&IKX_ResultSet::GetDataTime);
    case RbType::Decimal: return through(&IKX_ResultSet::GetDataDecimal);
    default: break;
    }
    double number = 0;
    uint32_t is_absent = 0;
    check(table.GetDataDouble(row, column, &number, &is_absent));
    const std::optional<Value> value = is_absent ? Value() : convert(number, type);
    check(outcome(value.has_value()));
    return *value;
}

Definition definition_of(IKX_ResultSet& table) {
    Definition definition;
    uint32_t count = 0;
    check(table.GetColumnCount(&count));
    for (uint32_t column = 1; column <= count; ++column) {
        Counted<KXTextObject> name;
        uint16_t type = 0;
        check(table.DescribeColumn(column, name.receive(), nullptr, &type, nullptr, nullptr));
        const ValueType* known = std::ranges::find(VALUE_TYPES, type, &ValueType::second);
        check(outcome(known != std::end(VALUE_TYPES)));
        add_field(definition, name ? name->value : Text(), known->first);
    }
    return definition;
}

Rows rows_of(IKX_ResultSet& table, const Definition& definition) {
    Rows rows = rows_for(definition);
    uint32_t count = 0;
    check(table.GetRowCount(&count));
    std::vector<Slot> slots;
    while (slots.size() < count) {
        slots.push_back(rows.make(RbState::Unchanged));
        for (RbColumn number = 1; definition.has_field(number); ++number)
            rows.load(slots.back(), number,
                      read_cell(table, slots.size(), number, definition.item(number).type));
    }
    rows.place(slots);
    return rows;
}

} // namespace

RbStatus op::make_result_set(Object& object, RbBuffer buffer, IKX_ResultSet** table) {
    if (buffer > RbBuffer::Filtered)
        return RB_FAILED;
    *table = Counted<IKX_ResultSet>(new CopiedRows(object, buffer)).detach();
    return RB_DONE;
}

RbStatus op::from_result_set(COB_THIS* ctx, IKX_ResultSet* table, RbHandle* made) {
    try {
        Definition definition = definition_of(*table);
        Rows rows = rows_of(*table, definition);
        Object* object = Object::make(ctx, std::move(definition));
        check(outcome(object));
        object->rows().replace_by(std::move(rows));
        *made = object->handle();
        return RB_DONE;
    } catch (const Mistake&) {
        return RB_FAILED;
    }
}

} // namespace rbe
