#include "ws/dialogs/ws_dialog.h"

#include "os/os_thread.h"
#include "shr/text/shr_text.h"
#include "ws/controls/buttons/ws_button.h"
#include "ws/controls/buttons/ws_static.h"
#include "ws/controls/text/ws_edit.h"
#include "ws/ws_screen.h"

namespace {

constexpr uint32_t DIALOG_STYLE = WS_POPUP | WS_CAPTION | WS_SYSMENU | WS_CLIPCHILDREN;
constexpr uint32_t PUSH_BUTTON_CODES = DLGC_DEFPUSHBUTTON | DLGC_UNDEFPUSHBUTTON;

bool is_of_kind(WsWindow control, uint32_t codes) {
    return ws_send(control, WM_GETDLGCODE) & codes;
}

// A part of a control, such as the field of a combo box, counts as the control.
WsWindow whole_control(WsWindow part, WsWindow dialog) {
    for (WsWindow window = part; window && window != dialog; window = ws_parent(window)) {
        if (ws_style(window) & WS_TABSTOP)
            return window;
    }
    return part;
}

// A text of many lines wants all keys, but has no use for Escape. The editor of an item's label has.
bool ignores_escape(WsWindow control) {
    return ws_is_of_class(control, WS_EDIT_CLASS) && ws_style(control) & WS_TABSTOP;
}

} // namespace

const WsBuiltinClass WsDialog::registration(WS_DIALOG_CLASS, WsDialog::procedure);

thread_local WsDialog* WsDialog::innermost_ = nullptr;

std::vector<WsWindow> ws_waiting_dialogs() {
    std::vector<WsWindow> waiting;
    for (const WsDialog* dialog = WsDialog::innermost_; dialog; dialog = dialog->outer_)
        waiting.push_back(dialog->window_);
    return waiting;
}

void ws_enable_after(WsWindow modal, WsWindow window) {
    WsDialog* over = nullptr; // It has opened over the modal window, and doesn't close with it.
    for (WsDialog* dialog = WsDialog::innermost_; dialog; dialog = dialog->outer_) {
        if (std::ranges::count(dialog->disabled_, window))
            return;
        if (std::ranges::count(dialog->disabled_, modal) && !ws_is_owned_by(dialog->window_, modal))
            over = dialog;
    }
    if (over)
        over->disabled_.push_back(window);
    else
        ws_enable_window(window, true);
}

void ws_disable_for_good(WsWindow window) {
    for (WsDialog* dialog = WsDialog::innermost_; dialog; dialog = dialog->outer_)
        std::erase(dialog->disabled_, window);
    ws_enable_window(window, false);
}

// --- Life --------------------------------------------------------------------------------------------------

WsDialog::~WsDialog() {
    ws_set_user_data(window_, 0);
    ws_destroy_window(window_);
}

WsRect WsDialog::room_near(WsWindow owner) {
    return ws_work_area(ws_is_visible(owner) ? owner : 0);
}

bool WsDialog::create(WsWindow owner, std::u16string_view caption, WsSize client, uint32_t ex_style) {
    owner = ws_top_level(owner);
    const WsRect room = room_near(owner);
    const WsRect below = ws_is_visible(owner) && !ws_is_minimized(owner) ? ws_window_rect(owner) : room;
    const WsSize size = ws_frame_round(WsRect::of(client), DIALOG_STYLE, ex_style).size();
    window_ = ws_create_window({WS_DIALOG_CLASS, std::u16string(caption), nullptr, DIALOG_STYLE, ex_style,
                                below.centered(size).moved_into(room), owner});
    return ws_set_user_data(window_, reinterpret_cast<uintptr_t>(this));
}

WsWindow WsDialog::add(std::u16string_view class_name, uint16_t id, const WsRect& rect, uint32_t style,
                       std::u16string_view text, uint32_t ex_style) {
    const WsWindow control = ws_create_window({std::u16string(class_name), std::u16string(text), nullptr,
                                               style | WS_CHILD | WS_VISIBLE, ex_style, rect, window_, id});
    if (!default_id_ && is_of_kind(control, DLGC_DEFPUSHBUTTON))
        default_id_ = id;
    return control;
}

// Hidden ones too: they may be shown while the dialog waits.
std::vector<WsWindow> WsDialog::disable_others(WsModality modality) const {
    std::vector<WsWindow> others =
        modality == WsModality::Thread ? ws_thread_windows(os_thread_id()) : std::vector<WsWindow>();
    std::erase_if(others, [](WsWindow other) { return ws_ex_style(other) & WS_EX_NOACTIVATE; });
    others.push_back(ws_owner(window_));

    std::vector<WsWindow> disabled;
    for (const WsWindow other : others) {
        if (other != window_ && ws_is_enabled(other)) {
            ws_enable_window(other, false);
            disabled.push_back(other);
        }
    }
    return disabled;
}

std::optional<uint16_t> WsDialog::run(uint16_t focus_id, WsModality modality,
                                      const std::function<void()>& work) {
    if (!ws_is_window(window_) || !ws_user_is_present())
        return std::nullopt;
    const WsWindow was_active = ws_active_window();
    const WsWindow had_focus = ws_focus();
    ws_send(ws_capture(), WM_CANCELMODE);
    ws_release_capture();
    disabled_ = disable_others(modality);
    outer_ = std::exchange(innermost_, this);

    last_focus_ = item(focus_id);
    ws_mark_modal(window_);
    ws_show_window(window_, SW_SHOW);
    give_focus(item(focus_id));
    const auto is_over = [&] {
        return result_ || !ws_is_window(window_);
    };
    const auto work_until_message = [&] {
        for (WsMessage waiting; work && !is_over() && !ws_peek(&waiting, WsPeek::Keep);)
            work();
        return is_over();
    };
    ws_run_until(work_until_message, [&](const WsMessage& message) { return takes(message); });

    // The others are enabled first, so that one of them can become active when the dialog goes.
    innermost_ = outer_;
    for (const WsWindow other : disabled_)
        ws_enable_window(other, true);
    if (ws_active_window() == window_ && ws_is_visible(was_active)) {
        ws_set_active_window(was_active);
        // Another sheet may be the active one by now. A window that hasn't chosen one of its controls, or
        // only knows what lies round this one, leaves the choice to the dialog.
        if (ws_is_descendant(had_focus, ws_focus()))
            ws_set_focus(had_focus);
    }
    ws_destroy_window(window_);
    return result_;
}

// --- Messages ----------------------------------------------------------------------------------------------

intptr_t WsDialog::procedure(WsWindow window, uint32_t number, uintptr_t wparam, intptr_t lparam) {
    WsDialog* dialog = reinterpret_cast<WsDialog*>(ws_user_data(window));
    return dialog ? dialog->handle({window, number, wparam, lparam})
                  : ws_default_proc(window, number, wparam, lparam);
}

intptr_t WsDialog::handle(const WsMessage& message) {
    if (const std::optional<intptr_t> answer = on_message(message))
        return *answer;
    const auto paint_into = [&](WsDc dc) {
        WsPainter painter(dc);
        const WsSavedDc saved(dc);
        painter.fill(ws_client_rect(window_), ws_color(COLOR_BTNFACE));
        paint(painter);
    };
    switch (message.number) {
    case WM_COMMAND: on_command(ws_low(message.wparam), ws_high(message.wparam)); return 0;
    case WM_CLOSE: on_command(IDCANCEL, BN_CLICKED); return 0;
    case WM_ERASEBKGND: return true;
    case WM_PAINT: paint_into(WsPaint(window_).dc()); return 0;
    case WM_PRINTCLIENT: paint_into(static_cast<WsDc>(message.wparam)); return 0;
    case WM_CHOOSEFOCUS:
        return ws_is_descendant(message.wparam, window_) ? stop_after(message.wparam, false) : last_focus_;
    case WM_ACTIVATE:
        if (ws_low(message.wparam) == WA_INACTIVE && ws_is_descendant(ws_focus(), window_))
            last_focus_ = ws_focus();
        break;
    }
    return ws_default_proc(message.window, message.number, message.wparam, message.lparam);
}

void WsDialog::on_command(uint16_t id, uint16_t code) {
    if (code == BN_CLICKED && id >= IDOK && id <= IDNO)
        end(id);
}

// --- Keys --------------------------------------------------------------------------------------------------

bool WsDialog::takes(const WsMessage& message) {
    if (message.window != window_ && !ws_is_descendant(message.window, window_))
        return false;
    mark_default_button();
    const auto typed = static_cast<char16_t>(message.wparam);
    switch (message.number) {
    case WM_KEYDOWN: return on_key(message) || takes_key(message);
    case WM_SYSKEYDOWN: return on_key(message);
    case WM_SYSCHAR: return takes_letter(typed);
    case WM_CHAR: return !is_of_kind(message.window, DLGC_WANTCHARS) && takes_letter(typed);
    default: return false;
    }
}

bool WsDialog::takes_key(const WsMessage& message) {
    const WsWindow control = message.window;
    switch (message.wparam) {
    case VK_TAB:
        if (is_of_kind(control, DLGC_WANTTAB))
            return false;
        give_focus(stop_after(control, ws_modifiers().shift));
        return true;
    case VK_LEFT:
    case VK_UP:
    case VK_RIGHT:
    case VK_DOWN:
        if (!is_of_kind(control, DLGC_BUTTON))
            return false;
        give_focus(stop_after(control, message.wparam == VK_LEFT || message.wparam == VK_UP));
        return true;
    case VK_RETURN:
    case VK_ESCAPE:
        if (is_of_kind(control, DLGC_WANTALLKEYS) &&
            !(message.wparam == VK_ESCAPE && ignores_escape(control)))
            return false;
        if (message.wparam == VK_ESCAPE)
            ws_send(window_, WM_CLOSE);
        else
            ws_send(is_of_kind(control, PUSH_BUTTON_CODES) ? control : item(default_id_), BM_CLICK);
        return true;
    default: return false;
    }
}

bool WsDialog::takes_letter(char16_t typed) {
    const char16_t latin = ws_latin_letter(typed);
    return takes_mnemonic(typed) || (latin && takes_mnemonic(latin));
}

bool WsDialog::takes_mnemonic(char16_t letter) {
    for (const WsWindow control : ws_descendants(window_)) {
        const bool has_label = is_of_kind(control, DLGC_BUTTON | DLGC_STATIC) &&
                               !(ws_is_of_class(control, WS_STATIC_CLASS) && ws_style(control) & SS_NOPREFIX);
        const char16_t mnemonic =
            has_label && ws_can_focus(control) ? ws_mnemonic(ws_stored_text(control)) : 0;
        if (!mnemonic || shr_lower_unit(mnemonic) != shr_lower_unit(letter))
            continue;
        if (is_of_kind(control, DLGC_STATIC)) {
            give_focus(stop_after(control, false));
        } else {
            give_focus(control);
            ws_send(control, BM_CLICK);
        }
        return true;
    }
    return false;
}

WsWindow WsDialog::stop_after(WsWindow from, bool backwards) const {
    std::vector<WsWindow> ring = ws_descendants(window_);
    if (backwards)
        std::ranges::reverse(ring);
    const auto here = std::ranges::find(ring, whole_control(from, window_));
    if (here != ring.end())
        std::ranges::rotate(ring, here + 1);
    const auto next = std::ranges::find_if(
        ring, [](WsWindow control) { return ws_style(control) & WS_TABSTOP && ws_can_focus(control); });
    return next == ring.end() ? 0 : *next;
}

void WsDialog::give_focus(WsWindow control) {
    if (!control)
        return;
    if (is_of_kind(control, DLGC_HASSETSEL))
        ws_send(control, EM_SETSEL, 0, -1);
    ws_set_focus(control);
    mark_default_button();
}

// The mark shows which button Enter would press.
void WsDialog::mark_default_button() {
    const WsWindow marked = is_of_kind(ws_focus(), PUSH_BUTTON_CODES) ? ws_focus() : item(default_id_);
    for (const WsWindow control : ws_descendants(window_)) {
        if (is_of_kind(control, control == marked ? DLGC_UNDEFPUSHBUTTON : DLGC_DEFPUSHBUTTON))
            ws_send(control, BM_SETSTYLE, control == marked ? BS_DEFPUSHBUTTON : BS_PUSHBUTTON);
    }
}
