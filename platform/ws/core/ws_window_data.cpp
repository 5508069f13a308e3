// What a window keeps: styles, words, properties, attachments and its text.
#include "shr/text/shr_text.h"
#include "ws/core/ws_core.h"
#include "ws/screen/ws_compositor.h"
#include "ws/ws_desktop.h"
#include "ws/ws_records.h"

namespace {

using Record = WsWindowRecord;

// The bits in `fixed` keep their old value, whatever the caller passes. With 101 before, 010 as
// the value and 100 fixed, the word becomes 110. For a dead window both words of the change are 0.
uint32_t change_style(WsWindow window, uint32_t Record::*word, int32_t name, uint32_t value, uint32_t fixed) {
    const WsStyleChange change = ws_with(window, [=](Record& record) {
        const uint32_t before = record.*word;
        record.*word = (value & ~fixed) | (before & fixed);
        ws_tell_display(record);
        return WsStyleChange{before, record.*word};
    });
    // Sent only now, since no procedure may run under the lock. `change` is still alive while the
    // message is served.
    ws_send(window, WM_STYLECHANGED, name, ws_address(&change));
    ws_settle_focus(window);
    return change.before;
}

auto find_property(Record& record, std::u16string_view name) {
    return std::ranges::find_if(record.properties,
                                [=](const auto& property) { return shr_names_equal(property.first, name); });
}

// The caller gets a share of its own, so the object can be used after the lock is released.
std::shared_ptr<void> find_attachment(const Record& record, std::type_index type) {
    for (const auto& [its_type, object] : record.attachments) {
        if (its_type == type)
            return object;
    }
    return nullptr;
}

} // namespace

// --- Styles ------------------------------------------------------------------------------------------------

uint32_t ws_style(WsWindow window) {
    return ws_with(window, &Record::style);
}

uint32_t ws_set_style(WsWindow window, uint32_t style) {
    // WS_CHILD must agree with the record's parent, so it is left to ws_set_parent, which changes
    // both together.
    return change_style(window, &Record::style, WS_WORD_STYLE, style, WS_CHILD);
}

uint32_t ws_ex_style(WsWindow window) {
    return ws_with(window, &Record::ex_style);
}

uint32_t ws_set_ex_style(WsWindow window, uint32_t ex_style) {
    // The topmost bit decides the place among the top-level windows, so it is left to ws_restack,
    // which sorts them as well.
    return change_style(window, &Record::ex_style, WS_WORD_EX_STYLE, ex_style, WS_EX_TOPMOST);
}

void ws_set_style_bits(WsWindow window, uint32_t bits, bool on) {
    // Changes the bits and nothing more: no message is sent and the display isn't told, so the
    // caller sees to what follows.
    ws_with(window, [=](Record& record) { record.style = on ? record.style | bits : record.style & ~bits; });
}

bool ws_is_enabled(WsWindow window) {
    // A dead handle counts as disabled.
    return ws_with(window, [](const Record& record) { return !record.has(WS_DISABLED); });
}

void ws_enable_window(WsWindow window, bool enabled) {
    if (ws_is_enabled(window) == enabled)
        return;
    // The capture may belong to a descendant, which is cut off from input along with the window,
    // so the test covers the whole subtree.
    if (!enabled && ws_is_within(ws_capture(), window))
        ws_cancel_capture();
    ws_set_style_bits(window, WS_DISABLED, !enabled);
    ws_invalidate_frame(window);
    // The style is changed already, so a procedure that asks ws_is_enabled while it serves this
    // gets the new state.
    ws_send(window, WM_ENABLE, enabled);
    ws_settle_focus(window);
}

// --- Words -------------------------------------------------------------------------------------------------

uint16_t ws_window_id(WsWindow window) {
    return ws_with(window, &Record::id);
}

bool ws_set_window_id(WsWindow window, uint16_t id) {
    return ws_store(window, &Record::id, id);
}

WsWindowProc ws_window_proc(WsWindow window) {
    return ws_with(window, &Record::procedure);
}

WsWindowProc ws_set_window_proc(WsWindow window, WsWindowProc procedure) {
    // Null is refused, so that the record keeps a procedure to call.
    if (!procedure)
        return nullptr;
    // The caller gets the previous procedure, and can pass on to it what the new one doesn't
    // handle.
    return ws_with(window, [=](Record& record) { return std::exchange(record.procedure, procedure); });
}

uintptr_t ws_window_instance(WsWindow window) {
    return ws_with(window, &Record::instance);
}

uintptr_t ws_user_data(WsWindow window) {
    return ws_with(window, &Record::user_data);
}

bool ws_set_user_data(WsWindow window, uintptr_t data) {
    return ws_store(window, &Record::user_data, data);
}

uintptr_t ws_window_word(WsWindow window, uint32_t index) {
    // An index beyond the words gives 0, just like a dead window or a word that holds 0.
    return ws_with(
        window, [=](const Record& record) { return index < record.words.size() ? record.words[index] : 0; });
}

bool ws_set_window_word(WsWindow window, uint32_t index, uintptr_t value) {
    return ws_with(window, [=](Record& record) {
        // The words don't grow here; an index beyond them is refused.
        if (index >= record.words.size())
            return false;
        record.words[index] = value;
        return true;
    });
}

// --- Properties and attachments ----------------------------------------------------------------------------

uintptr_t ws_property(WsWindow window, std::u16string_view name) {
    return ws_with(window, [=](Record& record) {
        const auto found = find_property(record, name);
        return found == record.properties.end() ? 0 : found->second;
    });
}

bool ws_set_property(WsWindow window, std::u16string_view name, uintptr_t value) {
    // An empty name is refused. A known one has its value replaced, so there is one entry for each
    // name.
    return !name.empty() && ws_with(window, [=](Record& record) {
        if (const auto found = find_property(record, name); found != record.properties.end())
            found->second = value;
        else
            record.properties.emplace_back(name, value);
        return true;
    });
}

uintptr_t ws_remove_property(WsWindow window, std::u16string_view name) {
    return ws_with(window, [=](Record& record) -> uintptr_t {
        const auto found = find_property(record, name);
        if (found == record.properties.end())
            return 0;
        // Read before the erasure, which invalidates `found`.
        const uintptr_t value = found->second;
        record.properties.erase(found);
        return value;
    });
}

// The object is made outside the lock, since its constructor may call the layer.
std::shared_ptr<void> ws_attachment(WsWindow window, std::type_index type, std::shared_ptr<void> (*make)()) {
    // A first look under the lock, so that in the usual case nothing is made.
    const auto known = ws_with(window, [=](const Record& record) { return find_attachment(record, type); });
    // Without `make` this is a mere lookup, and for a dead window no object is made in vain.
    if (known || !make || !ws_is_window(window))
        return known;
    // This share lasts until the function returns. If the object isn't taken, it therefore ends
    // after the lock is released, as the layer's rule about attachments demands.
    const std::shared_ptr<void> made = make();
    return ws_with(window, [&](Record& record) {
        // Another thread may have attached its own object in the meantime. The first one stays,
        // and both callers get that one. If the window has died since, the result is null.
        if (!find_attachment(record, type))
            record.attachments.emplace_back(type, made);
        return find_attachment(record, type);
    });
}

// --- Text --------------------------------------------------------------------------------------------------

std::u16string ws_window_text(WsWindow window) {
    // The procedure answers both messages, so neither number is relied on: a negative length
    // counts as 0.
    std::u16string text(std::max<intptr_t>(ws_send(window, WM_GETTEXTLENGTH), 0), u'\0');
    // The capacity includes the terminating null, for which a string has room behind its last
    // character.
    const intptr_t copied = ws_send(window, WM_GETTEXT, text.size() + 1, ws_address(text));
    // The text can be shorter than the length announced: with 10 announced and 7 copied, 7
    // characters remain. An answer beyond the string is cut to its size.
    text.resize(std::clamp<intptr_t>(copied, 0, std::ssize(text)));
    return text;
}

bool ws_set_window_text(WsWindow window, std::u16string_view text) {
    // A view needn't end with a null, so the message gets a terminated copy, which lives until it
    // is answered.
    const std::u16string terminated(text);
    return ws_send(window, WM_SETTEXT, 0, ws_address(terminated.c_str())) > 0;
}

std::u16string ws_stored_text(WsWindow window) {
    // Reads the record without asking the procedure, unlike ws_window_text.
    return ws_with(window, &Record::title);
}

intptr_t ws_copy_text(std::u16string_view text, std::span<char16_t> room) {
    constexpr char16_t SURROGATE_MASK = 0xFC00;
    constexpr char16_t SECOND_OF_PAIR = 0xDC00;
    if (room.empty())
        return 0;
    // One place is kept for the terminating null, which the result doesn't count.
    size_t count = std::min(text.size(), room.size() - 1);
    // A cut must not split a surrogate pair. With four units of text, the last two a pair, and
    // room for four, the count is 3; text[3] is the pair's second half, so only 2 are copied. Text
    // that fits whole skips the test, as text[count] would lie past its end.
    if (count > 0 && count < text.size() && (text[count] & SURROGATE_MASK) == SECOND_OF_PAIR)
        count--;
    text.copy(room.data(), count);
    room[count] = u'\0';
    return static_cast<intptr_t>(count);
}

void ws_take_files(WsWindow window) {
    ws_store(window, &Record::takes_files, true);
}

intptr_t ws_answer_text(std::u16string_view text, uintptr_t capacity, intptr_t buffer) {
    const std::span<char16_t> room = ws_buffer(buffer);
    // The capacity is only what the message claims, so the buffer's real size limits it too.
    return ws_copy_text(text, room.first(std::min<size_t>(capacity, room.size())));
}

WsIcon ws_caption_icon(WsWindow window) {
    return ws_with(window, [](const Record& record) {
        // The window's small icon comes first, then its big one, then that of its class.
        return record.small_icon ? record.small_icon : record.big_icon ? record.big_icon : record.type->icon;
    });
}
