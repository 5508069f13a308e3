/*
 * Keeps an engine object consistent while its definition, rows and cursor change and scripts run
 * in between. The handle says whether the object is alive and the `Hold`s how long it stays in
 * memory, so it can be dead and still be read. Objects that share a set of rows are its observers:
 * each hears of a change in `rows_changed`, which drops cached results, moves the cursor and tells
 * the view, but fires no event. Whoever added, removed or moved rows therefore calls
 * `announce_current_row` afterwards. Events leave through `notify`, and since a script may change
 * anything there, the state is settled before it is called.
 */
#include "rbe/object/rbe_object.h"

#include "kx_log.h"
#include "os/os_module_handle.h"
#include "rbe/database/rbe_database.h"
#include "rbe/definition/rbe_expression.h"
#include "rbe/object/rbe_items.h"
#include "rbe/rbe_operations.h"
#include "ws/ws_numbers.h"
#include "ws/ws_window.h"

#include <algorithm>

namespace rbe {

// --- Life --------------------------------------------------------------------------------------------------

Object::Object(COB_THIS* ctx, Definition definition)
    : ctx(ctx), culture(&user_culture()),
      definition_(std::make_shared<const Definition>(std::move(definition))), cursor_{0, first_editable(
                                                                                             *definition_)},
      database_(std::make_unique<DatabaseState>()) {
    // `empty_rows` reads the definition, which is set by now. The set has no rows, so
    // `rows_changed` leaves the cursor at row 0.
    use_rows(std::make_shared<Rows>(empty_rows()));
}

Object::~Object() {
    // The view goes first, while the rows and the definition it may look at still exist. The
    // observers are bare pointers, so this one has to be taken out.
    view.reset();
    std::erase(rows_->observers, static_cast<RowObserver*>(this));
}

Object* Object::make(COB_THIS* ctx, Definition definition) {
    // The hold cleans up after a failure: without a handle the object isn't alive, and the end of
    // the last hold deletes it. With a handle it stays, though nobody holds it.
    const Hold made(new Object(ctx, std::move(definition)));
    made->handle_ = os_handle_open(OS_ROW_OBJECT_HANDLE, &*made);
    return made->alive() ? &*made : nullptr;
}

Object* Object::of(RbHandle handle) {
    return static_cast<Object*>(os_module_handle_object(handle, OS_ROW_OBJECT_HANDLE));
}

// The rows stay with the object until it leaves memory, since those who hold it may still be reading them.
void Object::destroy() {
    // When nobody else holds the object, the end of this hold deletes it. So nothing may touch it
    // after this call without a hold of one's own.
    const Hold held(this);
    os_handle_close(std::exchange(handle_, 0), OS_ROW_OBJECT_HANDLE);
    ++revision_;
    // The map is emptied before the loop, so that nothing finds a child that is on its way out.
    // Each child loses its parent first and can't reach back to it.
    for (const auto& [field, child] : std::exchange(children_, {})) {
        if (child) {
            child->parent_ = nullptr;
            child->destroy();
        }
    }
    instance.reset();
    members_.clear();
    op::forget_connection(*this);
}

std::optional<Mistake> Object::change_definition(const std::function<void(Definition&)>& change) {
    // All work is done on a copy. A mistake in any of the three steps leaves the object as it was,
    // and `has_unknown_functions` too, so the next change looks for all functions again.
    Definition changed = definition();
    try {
        change(changed);
        complete(changed);
        check_functions(ctx, changed,
                        has_unknown_functions ? std::vector<Text>() : entries_used(definition()));
        has_unknown_functions = false;
    } catch (const Mistake& mistake) {
        log_failure(ctx, mistake.text);
        return mistake;
    }
    // The old definition is kept for the comparisons below. Others who share it go on reading it
    // unchanged.
    const DefinitionPtr old =
        std::exchange(definition_, std::make_shared<const Definition>(std::move(changed)));
    ++revision_;
    totals.clear();
    // A child goes when its field has no source any more or names another object. The old source
    // needs no test, since `child` makes an entry only for a field that has one. An entry of a
    // failed lookup goes likewise, and the new name gets its own try.
    std::erase_if(children_, [&](const auto& entry) {
        const auto& [field, child] = entry;
        const std::optional<ChoiceSource>& source = definition().item(field).source;
        const bool goes = !source || source->object != old->item(field).source->object;
        if (goes && child) {
            child->parent_ = nullptr;
            child->destroy();
        }
        return goes;
    });
    if (view)
        view->definition_changed();
    // The event comes last, because its script may change the definition again.
    if (old->margins != definition().margins)
        notify(RbEvent::PrintMarginChange);
    return std::nullopt;
}

// --- Rows --------------------------------------------------------------------------------------------------

Rows rows_for(const Definition& definition) {
    // Fields have the lowest numbers without a gap, and the first number that is no field ends the
    // loop. With three fields it stops at 4.
    std::vector<Column> columns;
    for (RbColumn number = 1; definition.has_field(number); ++number)
        columns.emplace_back(definition.item(number).type, definition.item(number).places);
    return Rows(std::move(columns));
}

Rows Object::empty_rows() const {
    return rows_for(definition());
}

void Object::use_rows(std::shared_ptr<Rows> rows) {
    // The old set must forget this object before it is let go, or it would go on reporting to it.
    // At the first call there is none.
    if (rows_)
        std::erase(rows_->observers, static_cast<RowObserver*>(this));
    rows_ = std::move(rows);
    rows_->observers.push_back(this);
    // The new set's version may happen to equal the old one's, so the revision has to make the
    // stamp differ.
    ++revision_;
    rows_changed({RowChange::Rearranged});
}

// All observers of a set of rows are objects.
std::vector<Hold> Object::sharers() const {
    // The holds are a copy, so callers can loop over them while scripts join or leave the set.
    std::vector<Hold> all;
    for (RowObserver* observer : rows_->observers)
        all.emplace_back(static_cast<Object*>(observer));
    return all;
}

bool Object::rows_are_written() const {
    return std::ranges::any_of(sharers(), [](const Hold& each) { return each->database().is_writing; });
}

void Object::share_with(Object& secondary) {
    // This also covers an object that is to share with itself, which would otherwise be marked as
    // secondary.
    if (secondary.rows_ == rows_)
        return;
    secondary.use_rows(rows_);
    secondary.is_secondary_ = true;
}

void Object::stop_sharing() {
    // A secondary leaves alone, while a primary sends away all the secondaries and keeps its rows.
    const std::vector<Hold> leaving = is_secondary_ ? std::vector{Hold(this)} : sharers();
    for (const Hold& each : leaving) {
        if (std::exchange(each->is_secondary_, false))
            each->use_rows(std::make_shared<Rows>(each->empty_rows()));
    }
    // The events wait for a second loop, so that no script runs before everyone has the rows he is
    // to keep.
    for (const Hold& each : leaving)
        each->announce_current_row();
}

// The cursor stays with its row. When that has gone it keeps its place, whatever row a sort that follows at
// once puts there, and `announce_current_row` binds it to that one.
void Object::rows_changed(const RowChange& change) {
    if (change.kind != RowChange::Selection)
        totals.clear();
    if (change.kind != RowChange::Values && change.kind != RowChange::Selection) {
        group_starts_.clear();
        int32_t row = cursor_.row;
        bool has_gone = false;
        // The mark finds the row wherever it went. If it is gone, the old number is kept within
        // the same epoch, and otherwise row 1 is taken.
        if (change.kind == RowChange::Rearranged) {
            row = rows_->find(cursor_mark_);
            has_gone = !row;
            row = row ? row : cursor_mark_.epoch == rows_->epoch() ? cursor_.row : 1;
        } else if (change.kind == RowChange::Inserted) {
            // With the cursor on row 5, two rows inserted at 3 move it to 7, and two at 6 leave
            // it.
            row += row >= change.first ? change.count : 0;
        } else if (row >= change.first) {
            // When rows 3 and 4 go, a cursor on 4 has lost its row and lands on 3; one on 5 moves
            // to 3 with its row.
            has_gone = row < change.first + change.count;
            row = has_gone ? change.first : row - change.count;
        }
        // The lower bound is applied first, so that an empty set gives row 0. `std::clamp` doesn't
        // allow a lower bound above the upper one.
        cursor_.row = std::min(std::max(row, 1), rows_->count());
        // A mark whose row went in a rearrangement is left as it is, until `announce_current_row`
        // binds it anew.
        if (!has_gone || change.kind != RowChange::Rearranged)
            cursor_mark_ = rows_->mark(cursor_.row);
        if (view)
            view->rows_changed(change);
        if (has_gone)
            set_edit(std::nullopt);
    } else if (view) {
        view->rows_changed(change);
    }
    // The child's rows are the choices its parent shows, so the parent's view has to hear of them.
    if (parent_ && parent_->view)
        parent_->view->definition_changed();
}

Object* Object::child(RbColumn field) {
    const std::optional<ChoiceSource>& source = definition().item(field).source;
    if (!source || !alive())
        return nullptr;
    // A failed lookup stays in the map as an empty hold, so the libraries aren't searched at each
    // call.
    const auto [entry, is_new] = children_.try_emplace(field);
    Hold& found = entry->second;
    if (is_new) {
        std::vector<const char16_t*> names;
        for (const Text& library : libraries)
            names.push_back(library.c_str());
        found = Hold(of(op::by_name(names.data(), names.size(), source->object.c_str(), ctx)));
        if (found)
            found->parent_ = this;
    }
    return found ? &*found : nullptr;
}

// --- Groups ------------------------------------------------------------------------------------------------

const std::vector<int32_t>& Object::group_starts(int32_t level) {
    const std::vector<std::vector<RbColumn>>& groups = definition().groups;
    if (group_starts_.empty()) {
        group_starts_.resize(groups.size());
        for (int32_t row = 1; row <= rows_->count(); ++row) {
            const auto differs = [&](RbColumn field) {
                return rows_->column(field).compare(rows_->slot(row - 1), rows_->slot(row)) != 0;
            };
            // `begins` stays set from an outer level to the inner ones, since a new outer group
            // also starts a new inner one. For row 1 it is true from the start, which also keeps
            // `differs` from asking for a row 0.
            bool begins = row == 1;
            for (size_t index = 0; index < groups.size(); ++index) {
                begins = begins || std::ranges::any_of(groups[index], differs);
                if (begins)
                    group_starts_[index].push_back(row);
            }
        }
    }
    return group_starts_[level - 1];
}

RowRange Object::group_of(int32_t row, int32_t level) {
    if (level == 0 || !rows_->has(row))
        return {1, rows_->count()};
    const std::vector<int32_t>& starts = group_starts(level);
    // This is the first start after the row. The one before it exists, as the starts begin with 1.
    // With starts 1, 4 and 9, row 5 gives 4 to 8.
    const auto next = std::ranges::upper_bound(starts, row);
    return {next[-1], next == starts.end() ? rows_->count() : *next - 1};
}

void Object::count_groups_anew() {
    // Changed values leave the starts as they were, so this is what makes them count for the
    // groups.
    for (const Hold& each : sharers()) {
        each->group_starts_.clear();
        each->totals.clear();
        if (each->view)
            each->view->groups_changed();
    }
}

// --- The current cell --------------------------------------------------------------------------------------

void Object::put_cursor(Cell cell) {
    // The edit goes while the cursor is still on its cell, so the view hears of it for the right
    // one.
    set_edit(std::nullopt);
    cursor_ = cell;
    cursor_mark_ = rows_->mark(cell.row);
    if (view)
        view->cursor_moved();
}

void Object::set_edit(std::optional<Text> text) {
    if (!edit && !text)
        return;
    edit = std::move(text);
    if (view)
        view->edit_changed();
}

void Object::announce_current_row() {
    for (const Hold& each : sharers()) {
        each->cursor_mark_ = each->rows_->mark(each->cursor_.row);
        // Marks are compared, not numbers: a row pushed from 5 to 7 fires nothing, but another row
        // at 5 does. The new mark is stored before the event, so a nested call from its script
        // doesn't announce the same row twice.
        if (!std::exchange(each->announced_, each->cursor_mark_).is_same_row(each->cursor_mark_))
            each->notify(RbEvent::RowFocusChanged, {each->cursor_.row});
    }
}

// --- Notifications -----------------------------------------------------------------------------------------

bool Object::wants(RbEvent event) const {
    if (!alive() || !instance)
        return false;
    // Events from the list ask their bit of the mask; those outside it can't be switched off.
    switch (event) {
#define RB_EVENT(name, code, bit)                                                                            \
    case RbEvent::name: return event_mask >> bit & 1;
        RB_MASKED_EVENTS(RB_EVENT)
#undef RB_EVENT
    default: return true;
    }
}

bool Object::can_go_on() const {
    return alive() && !ctx->pending_exception && !ctx->stop;
}

int32_t Object::notify(RbEvent event, std::initializer_list<EventArgument> arguments) {
    if (!wants(event))
        return 0;
    const Hold held(this);
    Notification record;
    RootHolder named;              // No event has more than one item
    const char16_t* texts[2] = {}; // or more than two texts.
    for (size_t index = 0; const EventArgument& argument : arguments) {
        if (argument.is_member)
            named.reset(member(static_cast<RbColumn>(argument.word)));
        record.arguments[index++] =
            argument.is_member ? reinterpret_cast<intptr_t>(named.get()) : argument.word;
        // The index is 0 for the first text and 1 for the second.
        if (argument.text)
            texts[texts[0] != nullptr] = argument.text;
    }
    const WsLoan lent[] = {ws_address(std::span(record.arguments)), ws_address(named.get()),
                           ws_address(texts[0]), ws_address(texts[1])};
    // A script may cause another event inside this one. The outer record is put back afterwards,
    // and none is left pointing to this local one.
    Notification* const outer = std::exchange(notification, &record);
    const uintptr_t command = ws_pack(ws_window_id(window), static_cast<uint16_t>(event));
    if (notify_entry)
        notify_entry(window, WM_COMMAND, command, 0, ctx, instance.get());
    else
        ws_send(ws_parent(window), WM_COMMAND, command, window);
    notification = outer;
    // A new `rbobject` belongs to nobody, so the reference is given up once the event is over. A
    // script that kept the object still has it.
    if (named)
        named.release(ctx);
    return record.result;
}

void log_failure(COB_THIS* ctx, const Text& text) {
    kx_log(ctx, OB_LOG_ERRORS, u"Rowboard or DataStore: %s\n", text.c_str());
}

void Object::say(Text message) {
    // The text is stored first, for `op::message_text` to find during the event. The event lends
    // the parameter, which a nested `say` doesn't replace.
    last_message = message;
    notify(RbEvent::MessageText, {message});
}

} // namespace rbe
