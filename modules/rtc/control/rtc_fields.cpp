// Input fields. Their names compare without case, and all fields of one name hold the same data.
#include "rtc/control/rtc_control.h"

#include "os/os_module.h"
#include "rbe/rbe.h"
#include "shr/text/shr_text.h"

namespace rtc {

namespace {

// With an empty name, of all fields.
std::vector<size_t> field_positions(const Story& story, std::u16string_view name) {
    std::vector<size_t> positions;
    for (size_t index = 0; index < story.paragraph_count(); index++) {
        size_t position = story.start_of(index);
        for (const Run& run : story.paragraph(index).runs) {
            if (run.field() && (name.empty() || shr_names_equal(run.field()->name, name)))
                positions.push_back(position);
            position += run.text.size();
        }
    }
    return positions;
}

// Whoever has rows to share has loaded the row engine, which then stays.
RbFunctions* row_engine(RbInterface interface) {
    OsModule* module = os_module_find_loaded(RB_MODULE);
    void* create =
        module ? os_module_symbol(module, RB_CREATE_FUNCTIONS[static_cast<size_t>(interface)]) : nullptr;
    os_module_release(module);
    return create ? reinterpret_cast<RbCreateFunctions>(create)() : nullptr;
}

template <class Position>
auto ask_rows(Position, auto... arguments) {
    return Position::call(row_engine(Position::interface), arguments...);
}

// As its column shows it; nothing when there is no such column.
std::optional<std::u16string> item_text(RbHandle rows, int32_t row, const std::u16string& name) {
    const auto column = static_cast<RbColumn>(ask_rows(rbpos::column_named, rows, name.c_str()));
    if (column < 1)
        return std::nullopt;
    const int32_t length = ask_rows(rbpos::formatted_length, rows, row, column, RbBuffer::Current, false);
    std::u16string text(std::max(length, 0) + 1, 0);
    ask_rows(rbpos::formatted_text, rows, row, column, text.data(), static_cast<uint32_t>(text.size()),
             RbBuffer::Current, false);
    return text.c_str();
}

} // namespace

// --- Fields ------------------------------------------------------------------------------------------------

std::optional<size_t> Control::current_field_position() const {
    const auto is_field = [&](size_t position) {
        const Run* run = story().run_at(position);
        return run && run->field();
    };
    const size_t from = selection().from;
    if (is_field(from))
        return from;
    return selection().empty() && from > 0 && is_field(from - 1) ? std::optional(from - 1) : std::nullopt;
}

const Field* Control::current_field() const {
    const std::optional<size_t> position = current_field_position();
    return position ? story().run_at(*position)->field() : nullptr;
}

const Field* Control::field_named(std::u16string_view name) const {
    for (const Story& band : stories_) {
        if (const std::vector<size_t> found = field_positions(band, name); !name.empty() && !found.empty())
            return band.run_at(found.front())->field();
    }
    return nullptr;
}

bool Control::locate_field(RtcLocation location, std::u16string_view name) {
    std::vector<size_t> positions = field_positions(story(), name);
    std::erase_if(positions, [&](size_t position) {
        return location == RtcLocation::Next ? position < selection().to
                                             : location == RtcLocation::Prior && position >= selection().from;
    });
    if (positions.empty())
        return false;
    const size_t found = location == RtcLocation::First || location == RtcLocation::Next ? positions.front()
                                                                                         : positions.back();
    return show_selection({found, found + 1});
}

bool Control::delete_field() {
    const std::optional<size_t> position = current_field_position();
    return position && replace({*position, *position + 1}, passage_of({}, current_style(), current_format()));
}

// A field for which there is no data stays as it is. Nothing when that holds for all of the paragraph's.
std::optional<Paragraph> Control::filled(const Paragraph& paragraph, const FieldData& data_of) {
    std::optional<Paragraph> result;
    for (size_t number = 0; number < paragraph.runs.size(); number++) {
        const Run& run = paragraph.runs[number];
        if (const std::optional<std::u16string> data = run.field() ? data_of(*run.field()) : std::nullopt)
            (result ? *result : result.emplace(paragraph)).runs[number] =
                Run(Field{run.field()->name, *data}, run.style);
    }
    return result;
}

Control::Step Control::filling_fields(const FieldData& data_of) const {
    Step step = {{}, band_, selection()};
    for (const RtcBand band : BANDS) {
        for (size_t index = 0; index < stories_[band].paragraph_count(); index++) {
            if (std::optional<Paragraph> paragraph = filled(stories_[band].paragraph(index), data_of))
                step.splices.emplace_back(band, Splice{index, 1, {std::move(*paragraph)}});
        }
    }
    return step;
}

bool Control::change_field(std::u16string_view name, std::u16string_view data) {
    Step step = filling_fields([&](const Field& field) {
        return shr_names_equal(field.name, name) ? std::optional<std::u16string>(data) : std::nullopt;
    });
    return !step.splices.empty() && change(std::move(step));
}

// --- Rows --------------------------------------------------------------------------------------------------

bool Control::share_rows(OsHandle rowboard_object) {
    if (ask_rows(rbpos::row_count, rowboard_object) < 0)
        return false;
    rows_ = rowboard_object;
    row_ = 0;
    show_row(std::max(ask_rows(rbpos::current_row, rows_), 1));
    return true;
}

// That is no change of the document. What could be undone would bring back another row's data, and so goes.
bool Control::show_row(int32_t row) {
    if (!rows_ || row < 1 || row > ask_rows(rbpos::row_count, rows_))
        return false;
    row_ = row;
    apply(filling_fields([&](const Field& field) { return item_text(rows_, row, field.name); }));
    history_.clear();
    return true;
}

// What comes into a document that shows a row has that row's data, and not what it had elsewhere. But a
// script may have given the document's fields of that name other data, which they share.
void Control::fill_from_row(Passage& passage) const {
    const auto data_of = [&](const Field& field) -> std::optional<std::u16string> {
        if (row_ < 1 || row_ > ask_rows(rbpos::row_count, rows_))
            return std::nullopt;
        const Field* known = field_named(field.name);
        return known ? known->data : item_text(rows_, row_, field.name);
    };
    for (Paragraph& paragraph : passage) {
        if (std::optional<Paragraph> result = rows_ ? filled(paragraph, data_of) : std::nullopt)
            paragraph = std::move(*result);
    }
}

} // namespace rtc
