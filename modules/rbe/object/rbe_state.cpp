// State buffers: the changed rows of an object, or all its rows with its definition. Neither holds a login,
// and changes hold no SQL. All numbers are little-endian, and a text is its length and its UTF-16 units.
//
//   head     "KXRS", u16 version, u8 1 for a full state; then of a full state the definition's text
//   fields   u16 count; for each its name and u8 type
//   rows     for each of the three buffers u32 count; for each row u8 state, u8 selected, and its items
//   item     u8 flags; the value, unless it is null; the retrieved value, where that is another
//
// A row is as the database has given it when the flags of all its items say so.
#include "engine/calls/fncall.h"
#include "os/os_file.h"
#include "os/os_path.h"
#include "rbe/database/rbe_database.h"
#include "rbe/rbe_operations.h"
#include "rowboard/fnrowboard.h"
#include "shr/text/shr_text.h"

#include <algorithm>
#include <cstring>
#include <unordered_map>
#include <unordered_set>

namespace rbe {
namespace {

static_assert(std::endian::native == std::endian::little, "numbers are read and written as they are");

constexpr std::string_view TAG = "KXRS";
constexpr uint16_t VERSION = 1;
enum ItemFlag : uint8_t { HAS_VALUE = 1, IS_CHANGED = 2, WAS_OTHER = 4, HAD_VALUE = 8, AS_READ = 16 };

// --- Writing -----------------------------------------------------------------------------------------------

class Writer {
public:
    template <class Number>
    void put(Number number) {
        bytes.append(reinterpret_cast<const char*>(&number), sizeof number);
    }

    void put(const Text& text) {
        put(static_cast<uint32_t>(text.size()));
        bytes.append(reinterpret_cast<const char*>(text.data()), text.size() * sizeof(char16_t));
    }

    void put(const ShrDateTime& moment) { put(pack(moment)); }
    void put(DbNull) {}
    void put(const DbBlob&) {}

    void put_value(const Value& value) {
        std::visit([this](const auto& held) { put(held); }, value);
    }

    void put_row(const Rows& rows, Slot slot) {
        put(static_cast<uint8_t>(rows.state(slot)));
        put(uint8_t{rows.is_selected(slot)});
        for (RbColumn number = 1; number <= rows.column_count(); ++number) {
            const Column& column = rows.column(number);
            const Value value = column.value(slot), retrieved = column.value(slot, true);
            const bool differs = compare(value, retrieved) != 0;
            put(static_cast<uint8_t>((is_null(value) ? 0 : HAS_VALUE) |
                                     (column.is_changed(slot) ? IS_CHANGED : 0) | (differs ? WAS_OTHER : 0) |
                                     (differs && !is_null(retrieved) ? HAD_VALUE : 0) |
                                     (rows.is_as_read(slot) ? AS_READ : 0)));
            put_value(value);
            put_value(differs ? retrieved : Value());
        }
    }

    std::string bytes;
};

RbStatus write_state(Object& object, bool is_full, char** bytes, uint32_t* size) {
    const Definition& definition = object.definition();
    const Rows& rows = object.rows();
    Writer out = {std::string(TAG)};
    out.put(VERSION);
    out.put(uint8_t{is_full});
    if (is_full)
        out.put(write_definition(definition));
    out.put(definition.field_count);
    for (RbColumn number = 1; definition.has_field(number); ++number) {
        out.put(definition.item(number).name);
        out.put(static_cast<uint8_t>(definition.item(number).type));
    }
    for (const RbBuffer buffer : BUFFERS) {
        std::vector<Slot> slots = rows.slots(buffer);
        if (!is_full && buffer != RbBuffer::Deleted)
            std::erase_if(slots, [&](Slot slot) { return !is_modified(rows.state(slot)); });
        out.put(static_cast<uint32_t>(slots.size()));
        for (const Slot slot : slots)
            out.put_row(rows, slot);
    }
    *bytes = out.bytes.size() < INT32_MAX
                 ? shr_alloc_array<char>(object.ctx->heap, out.bytes.size(), SHR_BASE_POOL)
                 : nullptr;
    if (!*bytes)
        return RB_FAILED;
    *size = static_cast<uint32_t>(out.bytes.copy(*bytes, out.bytes.size()));
    return RB_DONE;
}

// --- Reading -----------------------------------------------------------------------------------------------

struct State {
    std::optional<Definition> definition;
    std::vector<std::pair<Text, RbType>> fields;
    std::optional<Rows> rows;

    bool fits(const Definition& other) const {
        const auto same = [](const auto& field, const Item& item) {
            return field.first == item.name && field.second == item.type;
        };
        return std::ranges::equal(fields, std::span(other.items).first(other.field_count), same);
    }
};

// Whatever isn't sound throws a Mistake.
class Reader {
public:
    explicit Reader(std::string_view bytes) : rest_(bytes) {}

    State read() {
        State state;
        require(take(TAG.size()) == TAG && get<uint16_t>() == VERSION);
        if (get<uint8_t>()) {
            state.definition = read_definition(text());
            state.definition->is_foreign = true;
        }
        std::vector<Column> columns;
        for (auto left = get<RbColumn>(); left > 0; --left) {
            Text name = text();
            const auto type = static_cast<RbType>(get<uint8_t>());
            require(field_type(database_type(type)) == type);
            state.fields.emplace_back(std::move(name), type);
            columns.emplace_back(type, std::nullopt);
        }
        require(!state.definition || state.fits(*state.definition));
        Rows& rows = state.rows.emplace(std::move(columns));
        for (const RbBuffer buffer : BUFFERS) {
            std::vector<Slot> slots;
            for (auto left = get<uint32_t>(); left > 0; --left)
                slots.push_back(row(rows));
            rows.place(slots, buffer);
        }
        require(rest_.empty());
        return state;
    }

private:
    static void require(bool condition) {
        if (!condition)
            throw Mistake{};
    }

    std::string_view take(uint64_t count) {
        require(count <= rest_.size());
        return std::exchange(rest_, rest_.substr(count)).substr(0, count);
    }

    template <class Number>
    Number get() {
        Number number;
        std::memcpy(&number, take(sizeof number).data(), sizeof number);
        return number;
    }

    Text text() {
        const std::string_view bytes = take(uint64_t{get<uint32_t>()} * sizeof(char16_t));
        Text units(bytes.size() / sizeof(char16_t), 0);
        std::memcpy(units.data(), bytes.data(), bytes.size());
        require(units.find(u'\0') == Text::npos);
        return units;
    }

    Value value(RbType type) {
        switch (type) {
        case RbType::String: return text();
        case RbType::Number: return get<double>();
        case RbType::Real: return get<float>();
        case RbType::Decimal: return get<ShrDecimal>();
        case RbType::Long:
        case RbType::ULong: {
            const std::optional<Value> integer = convert(get<int64_t>(), type);
            require(integer.has_value());
            return *integer;
        }
        default: return marked(unpack(get<uint64_t>()), type);
        }
    }

    Slot row(Rows& rows) {
        const auto state = static_cast<RbState>(get<uint8_t>());
        require(state <= RbState::NewModified);
        const Slot slot = rows.make(state);
        rows.load_selection(slot, get<uint8_t>());
        bool as_read = true;
        for (RbColumn number = 1; number <= rows.column_count(); ++number) {
            const auto flags = get<uint8_t>();
            const RbType type = rows.column(number).type;
            const Value now = flags & HAS_VALUE ? value(type) : Value();
            const Value retrieved = flags & HAD_VALUE ? value(type) : flags & WAS_OTHER ? Value() : now;
            rows.load_item(slot, number, retrieved, now, flags & IS_CHANGED);
            as_read = as_read && flags & AS_READ;
        }
        if (as_read)
            rows.mark_as_read(slot);
        return slot;
    }

    std::string_view rest_;
};

std::optional<State> read_state(std::string_view bytes) {
    try {
        return Reader(bytes).read();
    } catch (const Mistake&) {
        return std::nullopt;
    }
}

std::optional<State> read_report(const char16_t* path) {
    OsFile file;
    std::string bytes;
    if (file.open(os_native_path(shr_to_utf8(path)), OS_READ) != OsError::None || !file.read(bytes))
        return std::nullopt;
    std::optional<State> state = read_state(bytes);
    return state && state->definition ? std::move(state) : std::nullopt;
}

// --- Applying ----------------------------------------------------------------------------------------------

void take_rows(Object& object, const Rows& from) {
    Rows rows = object.empty_rows();
    for (const RbBuffer buffer : BUFFERS) {
        std::vector<Slot> slots;
        for (const Slot original : from.slots(buffer)) {
            slots.push_back(rows.make_copy(from, original));
            rows.load_selection(slots.back(), from.is_selected(original));
        }
        rows.place(slots, buffer);
    }
    object.rows().replace_by(std::move(rows));
}

// 5.00 is the key 5, and a null isn't an empty text.
Text key_text(const Value& value) {
    if (is_null(value))
        return {};
    Text text = u'=' + db_to_text(value);
    if (std::holds_alternative<ShrDecimal>(value) && text.find(u'.') != Text::npos) {
        text.erase(text.find_last_not_of(u'0') + 1);
        text.erase(text.find_last_not_of(u'.') + 1);
    }
    return text;
}

// It is the same for a row here and there: what was retrieved of its key, or without a key of all its fields.
Text identity(const Definition& definition, const Rows& rows, Slot slot) {
    Text text;
    for (RbColumn number = 1; definition.has_field(number); ++number) {
        if (definition.key.empty() || std::ranges::count(definition.key, number))
            text += key_text(rows.column(number).value(slot, true)) + u'\0';
    }
    return text;
}

// A row that the object has too gets the change, and any other is added. What has been deleted on one side
// and changed on the other is as the change has it.
void merge_rows(Object& object, const Rows& from) {
    Rows& rows = object.rows();
    std::unordered_multimap<Text, Slot> known;
    for (const RbBuffer buffer : BUFFERS) {
        for (const Slot slot : rows.slots(buffer)) {
            if (!is_new(rows.state(slot)))
                known.emplace(identity(object.definition(), rows, slot), slot);
        }
    }
    std::vector<Slot> deleted = rows.slots(RbBuffer::Deleted), added;
    std::unordered_set<Slot> gone(deleted.begin(), deleted.end());
    for (const RbBuffer buffer : BUFFERS) {
        for (const Slot original : from.slots(buffer)) {
            const auto found = is_new(from.state(original))
                                   ? known.end()
                                   : known.find(identity(object.definition(), from, original));
            const bool is_known = found != known.end();
            const Slot slot = is_known ? known.extract(found).mapped() : rows.make(RbState::New);
            if (is_known && buffer != RbBuffer::Deleted)
                rows.merge_over(slot, from, original);
            else
                rows.copy_over(slot, from, original);
            if (buffer == RbBuffer::Deleted) {
                if (gone.insert(slot).second)
                    deleted.push_back(slot);
            } else if (gone.erase(slot) || !is_known) {
                added.push_back(slot);
            }
        }
    }
    std::erase_if(deleted, [&](Slot slot) { return !gone.contains(slot); });
    rows.take(1, rows.count(RbBuffer::Deleted), RbBuffer::Deleted);
    rows.place(deleted, RbBuffer::Deleted);
    const auto standing = [&](RbBuffer buffer) {
        std::vector<Slot> slots = rows.slots(buffer);
        std::erase_if(slots, [&](Slot slot) { return gone.contains(slot); });
        return slots;
    };
    rows.arrange(standing(RbBuffer::Current), standing(RbBuffer::Filtered));
    rows.place(added);
}

} // namespace

RbStatus op::changes(Object& object, char** bytes, uint32_t* size, const char16_t*) {
    return write_state(object, false, bytes, size);
}

RbStatus op::full_state(Object& object, char** bytes, uint32_t* size) {
    return write_state(object, true, bytes, size);
}

RbStatus op::set_changes(Object& object, const char* bytes, uint32_t size, int32_t) {
    const std::optional<State> state = read_state({bytes, size});
    if (!state || state->definition)
        return RB_DAMAGED;
    retrieve_choices_for_new_rows(object);
    if (!object.alive() || !state->fits(object.definition()))
        return RB_FAILED;
    merge_rows(object, *state->rows);
    object.announce_current_row();
    return RB_DONE;
}

// A peer must not choose the SQL that an application runs. So an object with a definition of its own takes
// only the rows.
RbStatus op::set_full_state(RbHandle handle, const char* bytes, uint32_t size, COB_THIS* ctx,
                            RbHandle* made) {
    std::optional<State> state = read_state({bytes, size});
    if (!state || !state->definition)
        return RB_DAMAGED;
    Hold object(Object::of(handle));
    if (object)
        retrieve_choices_for_new_rows(*object);
    if (object && !object->alive())
        return RB_FAILED;
    if (!object || !state->fits(object->definition())) {
        if (object && !object->definition().is_foreign)
            return RB_FAILED;
        object = Hold(Object::make(ctx, std::move(*state->definition)));
        if (!object)
            return RB_FAILED;
        *made = object->handle();
    }
    take_rows(*object, *state->rows);
    object->announce_current_row();
    return RB_DONE;
}

RbHandle op::from_report(const char16_t* file, COB_THIS* ctx) {
    std::optional<State> state = ctx->service_flags ? std::nullopt : read_report(file);
    const Object* made = state ? Object::make(ctx, std::move(*state->definition)) : nullptr;
    return made ? made->handle() : 0;
}

void op::report_rows(Object& object, const char16_t* file) {
    if (const std::optional<State> state = read_report(file); state && state->fits(object.definition()))
        take_rows(object, *state->rows);
}

} // namespace rbe

KX_API uint32_t RB_GetStateStatus(COB_THIS* ctx, uint32_t) {
    return fn_call(ctx, [&](FnThis self, FnNotNullRef buffer) {
        const rbe::Object* object = rbe::Object::of(FN_RowboardEngineObject(ctx, self.instance));
        const std::optional<rbe::State> state = rbe::read_state(buffer.value().as<FnBytes>());
        return static_cast<int32_t>(rbe::outcome(object && state && state->fits(object->definition())));
    });
}
