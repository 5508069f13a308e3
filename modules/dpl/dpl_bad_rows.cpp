/*
 * Keeps the refused rows in an object of the row engine, and turns values from the query's types
 * into those of the fields and back. The constructor lets the engine derive the fields from the
 * query's SQL, and `add` then fills a new row by position, with the error text in the column after
 * the last value. For a repair, `ids` lists the rows, and `read` finds one of them again by its id
 * and converts its fields to the types that the caller has set in the items. All methods work
 * through the one handle, `object_`.
 */
#include "dpl/dpl_bad_rows.h"

#include "rowboard/fnrbcall.h"
#include "shr/text/shr_texts.h"

#include <charconv>

namespace dpl {
namespace {

constexpr char16_t ERROR_FIELD[] = u"pipe_error";

// A blob stands in its field as hexadecimal digits.
std::optional<DbValue> blob_of(TextView text) {
    constexpr int HEXADECIMAL = 16;
    const std::string digits(text.begin(), text.end());
    // Halving the size leaves out an odd last digit, so no pair reaches past the end; the length
    // itself is judged after the loop. "4A6" makes the one byte 0x4A and is then turned down, and
    // "4G" fails since the reading stops after one digit.
    DbBlob bytes(digits.size() / 2, '\0');
    for (size_t index = 0; index < bytes.size(); ++index) {
        const char* pair = &digits[2 * index];
        if (std::from_chars(pair, pair + 2, reinterpret_cast<uint8_t&>(bytes[index]), HEXADECIMAL).ptr !=
            pair + 2)
            return std::nullopt;
    }
    return digits.size() % 2 ? std::nullopt : std::optional<DbValue>(bytes);
}

} // namespace

// The row engine makes the fields as for any query. The object then forgets where they came from.
BadRows::BadRows(COB_THIS* ctx, DBI_CONNECTION* source, const Text& query) {
    const Text error_line =
        u"field pipe_error string, title \"" + Text(shr_text(ShrText::BadRowsError)) + u"\", locked";
    const PoolPtr<char16_t> text =
        ob_own(ctx, fn_rb(rbpos::syntax_from_sql, ctx, source, query.c_str(), error_line.c_str(), nullptr));
    object_ = text ? fn_rb(rbpos::create, text.get(), nullptr, ctx) : 0;
    fn_rb(rbpos::modify, object_, u"query = \"\"; writes = \"\"");
    fn_rb(rbpos::set_position, object_, ERROR_FIELD, u"", 1);
}

// The column number counts on from the values to the error, so after three values the text goes to
// column 4. The first value that its field refuses ends the work with false.
bool BadRows::add(std::span<const DBI_COLUMN> row, const Text& error) const {
    const int32_t number = fn_rb(rbpos::insert_row, object_, 0);
    RbColumn column = 0;
    return std::ranges::all_of(row,
                               [&](const DBI_COLUMN& item) { return put(number, ++column, item.value); }) &&
           put(number, ++column, error);
}

void BadRows::clear() const {
    fn_rb(rbpos::reset, object_);
}

// Nothing means that the edit was not accepted, while an empty list means that there are no rows.
// A repair fails on the first and has nothing to do on the second.
std::optional<std::vector<int32_t>> BadRows::ids() const {
    if (fn_rb(rbpos::accept, object_) < 0)
        return std::nullopt;
    std::vector<int32_t> ids;
    for (int32_t row = 1; row <= fn_rb(rbpos::row_count, object_); ++row)
        ids.push_back(fn_rb(rbpos::row_id, object_, row, RbBuffer::Current));
    return ids;
}

bool BadRows::read(int32_t id, std::span<DBI_COLUMN> row) const {
    const int32_t number = row_of(id);
    for (RbColumn column = 1; DBI_COLUMN & item : row) {
        std::optional<DbValue> value = get(number, column++);
        // The field gives a blob's digits as text, so they must become bytes before the conversion
        // to the item's type.
        if (value && item.type == DBI_BLOB && !db_is_null(*value))
            value = blob_of(db_to_text(*value));
        // A moment is taken as it is, without `db_convert`. When a later column fails, the items
        // before it already hold their new values.
        if (!value || (!std::holds_alternative<ShrDateTime>(*value) && !db_convert(*value, item.type)))
            return false;
        item.value = std::move(*value);
    }
    return true;
}

void BadRows::set_error(int32_t id, const Text& error) const {
    put(row_of(id), static_cast<RbColumn>(fn_rb(rbpos::column_named, object_, ERROR_FIELD)), error);
}

void BadRows::remove(int32_t id) const {
    if (const int32_t row = row_of(id); row > 0)
        fn_rb(rbpos::discard_rows, object_, row, row, RbBuffer::Current);
}

int32_t BadRows::row_of(int32_t id) const {
    return fn_rb(rbpos::row_of_id, object_, id, RbBuffer::Current);
}

// The engine gets a bare address, so what lies there must have the layout of the field's type. A
// null address stands for a null value.
bool BadRows::put(int32_t row, RbColumn column, DbValue value) const {
    const RbType type = fn_rb(rbpos::column_type, object_, column);
    const auto set = [&](const void* address) {
        return fn_rb(rbpos::set_item, object_, rb_is_moment(type) ? RbType::DateTime : type, row, column,
                     address) > 0;
    };
    if (db_is_null(value))
        return set(nullptr);
    switch (type) {
    case RbType::String: return set(db_to_text(value).c_str());
    case RbType::Decimal: return db_convert(value, DBI_DECIMAL) && set(std::get_if<ShrDecimal>(&value));
    case RbType::Number: return set(std::get_if<double>(&value));
    case RbType::Real: return set(std::get_if<float>(&value));
    case RbType::Long:
    case RbType::ULong: {
        const auto* integer = std::get_if<int64_t>(&value);
        // Long and ULong share these 32 bits: -1 and 4294967295 both become 0xFFFFFFFF, and the
        // field's type tells them apart. Without the test of `integer`, a value of another kind
        // would be stored as 0.
        const auto word = static_cast<uint32_t>(integer ? *integer : 0);
        return integer && set(&word);
    }
    default: return set(std::get_if<ShrDateTime>(&value));
    }
}

std::optional<DbValue> BadRows::get(int32_t row, RbColumn column) const {
    // The type of the start value chooses what the engine writes into. A null item gives an empty
    // `DbValue`, and any other failure gives nothing, so that the caller can tell the two apart.
    const auto fetch = [&](auto position, auto value) -> std::optional<DbValue> {
        const RbStatus status = fn_rb(position, object_, row, column, &value, RbBuffer::Current, false);
        return status == RB_DONE        ? std::optional<DbValue>(value)
               : status == RB_NULL_ITEM ? std::optional(DbValue())
                                        : std::nullopt;
    };
    const RbType type = fn_rb(rbpos::column_type, object_, column);
    if (rb_is_moment(type))
        return fetch(rbpos::item_moment, ShrDateTime());
    // Integers come through a double as well, which holds every 32-bit number exactly; `read` then
    // converts them to the item's type.
    if (type != RbType::String)
        return type == RbType::Decimal ? fetch(rbpos::item_decimal, ShrDecimal())
                                       : fetch(rbpos::item_number, 0.0);

    const int32_t length = fn_rb(rbpos::text_length, object_, row, column, RbBuffer::Current, false);
    if (length < 0)
        return length == RB_NULL_ITEM ? std::optional(DbValue()) : std::nullopt;
    Text text(length, u'\0');
    // The size counts the closing zero: a text of 3 characters is fetched with 4, and the string
    // has room for that one behind its end.
    fn_rb(rbpos::item_text, object_, row, column, text.data(), length + 1u, RbBuffer::Current, false);
    return text;
}

} // namespace dpl
