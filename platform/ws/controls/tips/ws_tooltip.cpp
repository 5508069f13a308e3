/*
 * Shows one pop-up for a list of tools and decides when it comes and goes. Mouse messages arrive
 * by TTM_RELAYEVENT, either from the program or from watching_procedure, which watch puts before a
 * window's own. on_relayed picks the tool and starts the timer; on_timer checks the pointer, calls
 * show once for a tool and hide when the time is up. current_, spent_ and shown_ hold how far the
 * present tool has come, and leave clears all three. Notifications run other code on the way, so
 * show checks the state again after them.
 */
#include "ws/controls/tips/ws_tooltip.h"

#include "os/os_thread.h"
#include "ws/controls/common/ws_drop_down.h"
#include "ws/ws_control.h"

namespace {

// One timer serves the wait, the checks and show_text: setting it again replaces what was pending.
constexpr uint32_t TIMER = 1;
constexpr uint32_t REST_MS = 500;   // before a tip appears
constexpr uint32_t FOLLOW_MS = 100; // before the next, when the pointer comes straight from a tip's tool
constexpr uint32_t CHECK_MS = 100;  // between two looks at whether the pointer is still there
constexpr uint32_t SHOWN_MS = 5000;
constexpr WsSize TIP_PADDING = {7, 4};
constexpr int32_t POINTER_HEIGHT = 20;

// --- Watching a tool's window ------------------------------------------------------------------------------
// A window is watched once, for all tips, and until its end: others may have replaced its procedure since.

constexpr std::u16string_view WATCHED_PROCEDURE = u"KXTooltips.Watched";

intptr_t watching_procedure(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    // Read before the relaying, which may end the window and its properties with it; hence also
    // the test before the call below.
    const auto watched = reinterpret_cast<WsWindowProc>(ws_property(window, WATCHED_PROCEDURE));
    if (number >= WM_MOUSEFIRST && number < WM_MOUSEWHEEL) {
        const WsMessage message = {window, number, wparam, lparam};
        for (const WsWindow other : ws_thread_windows(os_thread_id())) {
            if (ws_is_of_class(other, WS_TOOLTIP_CLASS))
                ws_send(other, TTM_RELAYEVENT, 0, ws_address(&message));
        }
    }
    return watched && ws_is_window(window) ? watched(window, number, wparam, lparam) : 0;
}

void watch(WsWindow window) {
    // The old procedure is stored first, because watching_procedure looks it up from its first
    // message on. A second round would store watching_procedure as its own predecessor, and it
    // would call itself without end.
    if (!ws_property(window, WATCHED_PROCEDURE) &&
        ws_set_property(window, WATCHED_PROCEDURE, reinterpret_cast<uintptr_t>(ws_window_proc(window))))
        ws_set_window_proc(window, watching_procedure);
}

// --- The tip -----------------------------------------------------------------------------------------------

struct ToolKey {
    WsWindow window = 0;
    uint32_t id = 0;

    bool operator==(const ToolKey&) const = default;
};

struct Tool {
    ToolKey key;
    uint32_t flags;
    WsRect rect;
    std::optional<std::u16string> text; // Without one the window is asked.

    WsWindow place() const { return flags & TTF_IDISHWND ? key.id : key.window; }
    bool is_at(WsWindow window, WsPoint point) const {
        return window == place() && (flags & TTF_IDISHWND || rect.contains(point));
    }
};

std::optional<std::u16string> text_of(const WsToolInfo& info) {
    // Compared first, as this marker is no readable address. A null text becomes an empty one, for
    // which no tip is shown.
    if (info.text == WS_ASK_FOR_TIP)
        return std::nullopt;
    return info.text ? info.text : u"";
}

class Tooltip : public WsControl {
    bool on_create(const WsCreation&) override {
        ws_set_style(window(), (style() & ~(WS_CAPTION | WS_THICKFRAME)) | WS_POPUP);
        ws_set_ex_style(window(), ws_ex_style(window()) | WS_DROP_DOWN_EX_STYLE);
        ws_frame_changed(window());
        return true;
    }

    // --- Tools ---------------------------------------------------------------------------------------------

    Tool* find(ToolKey key) {
        const auto tool = std::ranges::find(tools_, key, &Tool::key);
        return tool == tools_.end() ? nullptr : &*tool;
    }

    bool on_tool_message(uint32_t number, WsToolInfo& info) {
        const ToolKey key = {info.window, info.id};
        if (number == TTM_ADDTOOL || number == TTM_DELTOOL) {
            // Adding begins by removing the old entry, so the tool moves to the end of the list;
            // on_relayed takes the earlier one where rectangles overlap.
            const bool known = std::erase_if(tools_, [&](const Tool& tool) { return tool.key == key; });
            if (number == TTM_ADDTOOL) {
                tools_.push_back({key, info.flags, info.rect, text_of(info)});
                if (info.flags & TTF_SUBCLASS)
                    watch(tools_.back().place());
            } else if (current_ == key) {
                leave();
            }
            return known || number == TTM_ADDTOOL;
        }
        Tool* tool = find(key);
        if (!tool)
            return false;
        if (number == TTM_GETTOOLINFO) {
            info.flags = tool->flags;
            info.rect = tool->rect;
        } else if (number == TTM_NEWTOOLRECT) {
            tool->rect = info.rect;
        } else {
            tool->text = text_of(info);
            // A tip on show takes the new text at once. If the window is to be asked instead, the
            // old text stays until the next showing.
            if (shown_ && current_ == key && tool->text && tool->text->empty())
                hide();
            else if (shown_ && current_ == key && tool->text)
                display(*tool->text);
        }
        return true;
    }

    std::optional<intptr_t> on_message(const WsMessage& message) override {
        switch (message.number) {
        case TTM_ADDTOOL:
        case TTM_DELTOOL:
        case TTM_NEWTOOLRECT:
        case TTM_GETTOOLINFO:
        case TTM_UPDATETIPTEXT:
            return ws_take<WsToolInfo>(message.lparam,
                                       [&](auto& tool) { return on_tool_message(message.number, tool); });
        case TTM_SHOWTEXT:
            return ws_take<WsToolInfo>(message.lparam, [&](auto& tool) { return show_text(tool); });
        case TTM_GETTOOLCOUNT: return tools_.size();
        case TTM_SETMAXTIPWIDTH: return std::exchange(max_width_, static_cast<int32_t>(message.lparam));
        case TTM_POP: hide(); return 0;
        case TTM_ACTIVATE:
            active_ = message.wparam;
            leave();
            return 0;
        case TTM_RELAYEVENT:
            if (const auto* relayed = ws_record<const WsMessage>(message.lparam))
                on_relayed(*relayed);
            return 0;
        // The pointer passes through the tip to the window below it.
        case WM_NCHITTEST: return HTTRANSPARENT;
        default: return std::nullopt;
        }
    }

    // --- Coming and going ----------------------------------------------------------------------------------

    void on_relayed(const WsMessage& message) {
        if (!active_ || message.number < WM_MOUSEFIRST || message.number >= WM_MOUSEWHEEL)
            return;
        if (message.number != WM_MOUSEMOVE)
            return hide();
        const auto tool = std::ranges::find_if(tools_, [&](const Tool& candidate) {
            return candidate.is_at(message.window, ws_unpack_point(message.lparam));
        });
        if (tool == tools_.end() || message.wparam & MK_LBUTTON)
            return leave();
        const ToolKey key = tool->key;
        // Moves within a tool don't restart the delay, which runs from the first move onto it.
        // After the tool's turn, a move only asks for a look at whether the pointer has left.
        if (current_ == key) {
            if (spent_ && !shown_)
                ws_timer_set(window(), TIMER, CHECK_MS);
            return;
        }
        // Taken before leave(), which clears shown_.
        const uint32_t delay = shown_ ? FOLLOW_MS : REST_MS;
        leave();
        current_ = key;
        ws_timer_set(window(), TIMER, delay);
    }

    bool pointer_is_on(const Tool& tool) const {
        const WsPoint point = ws_pointer_position();
        const WsWindow place = tool.place();
        const WsWindow under = ws_window_at(point);
        // A parent or child of the tool's window may be what lies under the pointer; an unrelated
        // window that covers the tool makes this false.
        return (under == place || ws_is_descendant(place, under) || ws_is_descendant(under, place)) &&
               ws_window_rect(place).contains(point) && tool.is_at(place, ws_screen_to_client(place, point));
    }

    // Nobody need tell that the pointer has left a tool. So the timer looks while the tip is shown, and
    // afterwards once after each move.
    void on_timer(uint32_t) override {
        const Tool* tool = current_ ? find(*current_) : nullptr;
        if (!tool || !pointer_is_on(*tool))
            return leave();
        // Set before show, whose messages may lead to leave(): set afterwards, the timer would run
        // again with no tool.
        if (shown_ || !spent_)
            ws_timer_set(window(), TIMER, CHECK_MS);
        else
            ws_timer_kill(window(), TIMER);
        // The time is only tested at a check, so a tip shown at 1000 goes at the first one from
        // 6000 on.
        if (!shown_ && !spent_)
            show(*tool);
        else if (shown_ && ws_tick_ms() - shown_at_ >= SHOWN_MS)
            hide();
    }

    void tell(ToolKey key, int32_t code) const {
        const WsNotify head = {window(), key.id, code};
        ws_send(key.window, WM_NOTIFY, key.id, ws_address(&head));
    }

    std::u16string ask_for_text(ToolKey key) const {
        WsTipText request = {.head = {window(), key.id, TTN_NEEDTEXT}};
        ws_send(key.window, WM_NOTIFY, key.id, ws_address(&request));
        // Ends the text even if the receiver has filled the whole buffer.
        request.buffer[std::size(request.buffer) - 1] = 0;
        return request.text ? request.text : request.buffer;
    }

    // The tool is passed as a copy, since the window asked may add or remove tools and so move
    // those in tools_.
    void show(Tool tool) {
        // Set first, so that a refusal or an empty text also uses up the tool's turn.
        spent_ = true;
        if (!has_style(TTS_ALWAYSTIP) && ws_top_level(tool.place()) != ws_active_window())
            return;
        const std::u16string text = tool.text ? *tool.text : ask_for_text(tool.key);
        // While the window answered, the tool may have been left or replaced.
        if (text.empty() || current_ != tool.key)
            return;
        shown_ = true;
        shown_at_ = ws_tick_ms();
        pointer_ = ws_pointer_position();
        tell(tool.key, TTN_SHOW);
        // The receiver of TTN_SHOW may already have hidden the tip.
        if (shown_)
            display(text);
    }

    bool show_text(const WsToolInfo& info) {
        const std::u16string text = text_of(info).value_or(u"");
        leave();
        if (text.empty())
            return false;
        shown_ = true;
        // The strip of POINTER_HEIGHT below pointer_ then ends at the rectangle's bottom: with a
        // bottom of 300 it spans 280 to 300.
        pointer_ = {info.rect.center().x, info.rect.bottom - POINTER_HEIGHT};
        // No tool is current, so the first tick finds none and on_timer takes the tip away by
        // leave().
        ws_timer_set(window(), TIMER, SHOWN_MS);
        display(text);
        return true;
    }

    // The tool stays the current one, so its tip doesn't come again before the pointer has been elsewhere.
    void hide() {
        spent_ = true;
        // Cleared before TTN_POP goes out, so that a hide from its receiver does nothing and the
        // notice comes once.
        if (!std::exchange(shown_, false))
            return;
        const ToolKey key = current_.value_or(ToolKey{});
        ws_show_window(window(), SW_HIDE);
        tell(key, TTN_POP);
    }

    void leave() {
        ws_timer_kill(window(), TIMER);
        // hide still needs current_ for TTN_POP and sets spent_, so both are reset after it.
        hide();
        current_.reset();
        spent_ = false;
    }

    // --- Painting ------------------------------------------------------------------------------------------

    uint32_t format() const {
        // Measuring and painting share these bits, or the lines could break differently.
        uint32_t bits = DT_EXPANDTABS | (has_style(TTS_NOPREFIX) ? DT_NOPREFIX : DT_HIDEPREFIX);
        if (max_width_ > 0)
            bits |= DT_WORDBREAK;
        if (has_ex_style(WS_EX_RIGHT))
            bits |= DT_RIGHT;
        return has_ex_style(WS_EX_RTLREADING) ? bits | DT_RTLREADING : bits;
    }

    void display(const std::u16string& text) {
        text_ = text;
        const WsRect room = WsRect::of(ws_measure_text(font(), text_, format(), max_width_));
        invalidate();
        // The padding goes round the measured text, so 100 by 16 becomes 114 by 24, and paint
        // takes it off again.
        ws_drop_down(window(), WsRect::at(pointer_, {0, POINTER_HEIGHT}),
                     room.inset(-TIP_PADDING.width, -TIP_PADDING.height).size());
    }

    void paint(WsPainter& painter) override {
        painter.fill(client_rect(), ws_color(COLOR_INFOBK));
        painter.frame(client_rect(), ws_color(COLOR_BTNSHADOW));
        painter.text(text_, client_rect().inset(TIP_PADDING.width, TIP_PADDING.height),
                     ws_color(COLOR_INFOTEXT), format());
    }

    std::vector<Tool> tools_;
    std::optional<ToolKey> current_; // the tool under the pointer
    bool active_ = true;
    bool spent_ = false; // The current tool has had its turn.
    bool shown_ = false;
    uint32_t shown_at_ = 0;
    WsPoint pointer_;
    std::u16string text_;
    // Zero or less means that lines aren't broken to a width.
    int32_t max_width_ = -1;
};

const WsBuiltinClass registration(WS_TOOLTIP_CLASS, ws_control_proc<Tooltip>, CS_SAVEBITS);

} // namespace
